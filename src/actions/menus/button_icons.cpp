#include "actions/menus/button_icons.h"

#include <algorithm>
#include <map>
#include <tuple>

#include <QCoreApplication>
#include <QPainter>
#include <QPixmap>
#include <QWidget>

namespace pixolan {

namespace {

// They lead to the first, the last, the previous and the next picture.
constexpr int FirstArrow = ImageIndexOf(2020), LastArrow = ImageIndexOf(2023);
static_assert(FirstArrow % 2 == 0);

// Icons by index, size in pixels, hue and darkness. Pixmaps must be freed before the application object.
std::map<std::tuple<int, int, int, bool>, QIcon>& KeptIcons() {
    static std::map<std::tuple<int, int, int, bool>, QIcon> icons;
    return icons;
}

// Qt brightens disabled icons, which would make them stand out on a dark background.
QPixmap Faded(const QImage& picture) {
    QImage faded(picture.size(), QImage::Format_ARGB32_Premultiplied);
    faded.fill(Qt::transparent);
    QPainter painter(&faded);
    painter.setOpacity(0.35);
    painter.drawImage(0, 0, picture);
    painter.end();
    return QPixmap::fromImage(faded);
}

bool SettingsChangeImages() {
    return !TPXGlobalSettings::HandlersOf(&TPXGlobalSettings::OnAddToolbarButtonImage).empty();
}

}

bool HasDarkBackground(const QWidget& widget) {
    return widget.palette().color(QPalette::Window).lightness() < 128;
}

int IndexInWindow(int imageIndex, const QWidget& widget) {
    const bool isArrow = imageIndex >= FirstArrow && imageIndex <= LastArrow;
    return isArrow && widget.isRightToLeft() ? imageIndex ^ 1 : imageIndex;
}

QIcon ButtonIcon(int imageIndex, const QWidget& widget, int size, int hue,
                 const TPXAddButtonImageEvent& onAddImage, void* sender) {
    imageIndex = IndexInWindow(imageIndex, widget);
    if (imageIndex < 0 || imageIndex > LastIcon - FirstIcon)
        return {};
    const TPXImageListOptions options{.Size = qRound(size * widget.devicePixelRatioF()),
                                      .Tint = hue,
                                      .Dark = HasDarkBackground(widget),
                                      .OnAddImage = onAddImage,
                                      .Sender = sender};
    const auto load = [&] {
        const QImage picture = LoadButtonImage(FirstIcon + imageIndex, imageIndex, options);
        QIcon icon(QPixmap::fromImage(picture));
        if (options.Dark)
            icon.addPixmap(Faded(picture), QIcon::Disabled);
        return icon;
    };
    // A handler may change a picture differently each time.
    if (onAddImage || SettingsChangeImages())
        return load();
    if (KeptIcons().empty())
        qAddPostRoutine([] { KeptIcons().clear(); });
    const auto [kept, isNew] = KeptIcons().try_emplace({imageIndex, options.Size, hue, options.Dark});
    if (isNew)
        kept->second = load();
    return kept->second;
}

}
