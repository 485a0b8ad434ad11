#include "processing/convert/button_images.h"

#include "bitmap/pxxBitmaps.h"
#include "processing/tone/hue_saturation.h"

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

void SetSize(TPXBitmap& bitmap, int size, bool resample) {
    if (bitmap.Width() == size && bitmap.Height() == size)
        return;
    if (resample)
        bitmap.Resample(size, size, PXGlobalSettings().DefaultResampleFilter());
    else
        bitmap.Resize(size, size, 0, 255, pxhCenter, pxvCenter);
}

}

TPXImageList LoadImageListFromResources(int first, int last, const TPXImageListOptions& options) {
    const int size = options.Size > 0 ? options.Size : options.BaseSize;
    int rainbowHue = -160;
    TPXImageList images;
    for (int number = first; number <= last; ++number) {
        TPXBitmap bitmap;
        const QImage file(QStringLiteral("buttons:%1%2.png").arg(options.NamePrefix).arg(number));
        const int tint = options.Tint == AllHues ? rainbowHue : options.Tint;
        if (!file.isNull()) {
            bitmap.AssignEx(file.convertToFormat(QImage::Format_ARGB32));
            if (size != options.BaseSize)
                SetSize(bitmap, size, options.Resample);
            if (tint != 0)
                AdjustHSLBitmap(bitmap, Bounds(0, 0, bitmap.Width(), bitmap.Height()), TintChange(tint));
        }
        rainbowHue += rainbowHue + 27 > 180 ? 27 - 360 : 27;
        if (options.OnAddImage)
            options.OnAddImage(options.Sender, number, bitmap);
        for (TPXGlobalSettings* settings : TPXGlobalSettings::Instances())
            if (settings->OnAddToolbarButtonImage)
                settings->OnAddToolbarButtonImage(options.Sender, number, bitmap);
        bitmap.AddToImageList(images);
    }
    return images;
}

const TPXImageList* PopupMenuImageList() {
    constexpr int NoImages = -900;
    static TPXImageList images;
    static int hue = NoImages;
    const int wanted = PXGlobalSettings().PopupMenuImageHue();
    if (wanted != hue) {
        images.clear();
        if (wanted != NoImages)
            images = LoadImageListFromResources(2000, 2142, {.Size = 22, .Resample = false, .Tint = wanted});
        hue = wanted;
    }
    return hue == NoImages ? nullptr : &images;
}

}
