#include "actions/menus/button_icons.h"

#include <algorithm>
#include <map>
#include <tuple>

#include <QCoreApplication>
#include <QPixmap>
#include <QWidget>

namespace pixolan {

namespace {

// By index, pixels, hue and darkness. Pixmaps must go before the application does.
std::map<std::tuple<int, int, int, bool>, QIcon>& KeptIcons() {
    static std::map<std::tuple<int, int, int, bool>, QIcon> icons;
    return icons;
}

bool SettingsChangeImages() {
    return !TPXGlobalSettings::HandlersOf(&TPXGlobalSettings::OnAddToolbarButtonImage).empty();
}

}

bool HasDarkBackground(const QWidget& widget) {
    return widget.palette().color(QPalette::Window).lightness() < 128;
}

QIcon ButtonIcon(int imageIndex, const QWidget& widget, int size, int hue,
                 const TPXAddButtonImageEvent& onAddImage, void* sender) {
    if (imageIndex < 0 || imageIndex > LastIcon - FirstIcon)
        return {};
    const TPXImageListOptions options{.Size = qRound(size * widget.devicePixelRatioF()),
                                      .Tint = hue,
                                      .Dark = HasDarkBackground(widget),
                                      .OnAddImage = onAddImage,
                                      .Sender = sender};
    const auto load = [&] {
        return QIcon(QPixmap::fromImage(LoadButtonImage(FirstIcon + imageIndex, imageIndex, options)));
    };
    // What a handler makes of a picture may be different each time.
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
