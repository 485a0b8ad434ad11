#include "processing/convert/button_images.h"

#include <map>

#include <QFile>
#include <QImageReader>

#include "bitmap/pxxBitmaps.h"
#include "platform/events.h"
#include "processing/tone/hue_saturation.h"

// This must be outside the namespace, like the function that the resource compiler generates.
static void LinkDrawings() {
    Q_INIT_RESOURCE(buttons);
}

namespace pixolan {

namespace {

constexpr int AllHues = -997;

THSLChange TintChange(int tint) {
    switch (tint) {
    case -999:
        return {0, -100, -5};
    case -998:
        return {0, -100, -20};
    case -990:
        return {0, -100, 10};
    default:
        return {tint, 0, 0};
    }
}

// Begins with -160 and goes on in steps of 27, within -179 to 180.
int RainbowHue(int place) {
    return (19 + 27 * place) % 360 - 179;
}

// Makes each drawing once per size.
QImage OwnDrawing(const QString& name, bool dark, int size) {
    static std::map<std::pair<QString, int>, QImage> drawn;
    if (drawn.empty())
        LinkDrawings();
    const QString resource = QStringLiteral(":/pixolan/buttons/%1%2.svg").arg(name, dark ? "-dark" : "");
    const auto [entry, isNew] = drawn.try_emplace({resource, size});
    if (isNew) {
        QImageReader reader(resource, "svg");
        reader.setScaledSize({size, size});
        entry->second = reader.read();
    }
    return entry->second;
}

void SetSize(TPXBitmap& bitmap, int size, bool resample) {
    if (bitmap.Width() == size && bitmap.Height() == size)
        return;
    if (resample)
        bitmap.Resample(size, size, PXGlobalSettings().DefaultResampleFilter());
    else
        bitmap.Resize(size, size, 0, 255, pxhCenter, pxvCenter);
}

}

QImage LoadButtonImage(int number, int place, const TPXImageListOptions& options) {
    const int size = options.Size > 0 ? options.Size : options.BaseSize;
    const QString name = options.NamePrefix + QString::number(number);
    const QString fileName = QStringLiteral("buttons:%1.png").arg(name);
    const QImage file = QFile::exists(fileName) ? QImage(fileName) : QImage();
    const QImage picture = file.isNull() ? OwnDrawing(name, options.Dark, size) : file;
    TPXBitmap bitmap;
    if (!picture.isNull()) {
        bitmap.AssignEx(picture.convertToFormat(QImage::Format_ARGB32));
        if (!file.isNull() && size != options.BaseSize)
            SetSize(bitmap, size, options.Resample);
        const int tint = options.Tint == AllHues ? RainbowHue(place) : options.Tint;
        if (tint != 0)
            AdjustHSLBitmap(bitmap, Bounds(0, 0, bitmap.Width(), bitmap.Height()), TintChange(tint));
    }
    CallHandler(options.OnAddImage, options.Sender, number, bitmap);
    for (const TPXAddButtonImageEvent& draw :
         TPXGlobalSettings::HandlersOf(&TPXGlobalSettings::OnAddToolbarButtonImage))
        CallHandler(draw, options.Sender, number, bitmap);
    TPXImageList list;
    bitmap.AddToImageList(list);
    return list.back();
}

TPXImageList LoadImageListFromResources(int first, int last, const TPXImageListOptions& options) {
    TPXImageList images;
    for (int number = first; number <= last; ++number)
        images.push_back(LoadButtonImage(number, number - first, options));
    return images;
}

const TPXImageList* PopupMenuImageList() {
    static TPXImageList images;
    static int hue = NoMenuImages;
    const int wanted = PXGlobalSettings().PopupMenuImageHue();
    if (wanted != hue) {
        images.clear();
        if (wanted != NoMenuImages)
            images = LoadImageListFromResources(2000, 2142, {.Size = 22, .Resample = false, .Tint = wanted});
        hue = wanted;
    }
    return hue == NoMenuImages ? nullptr : &images;
}

}
