// The pictures of buttons and menu items: PNG files that are named by a prefix and a number, as
// "PXTB_2000.png", in the folders of Qt's search path "buttons"; where there is none, the library's own
// drawing (cmake/button_images.cmake). A picture that is missing leaves its place empty.
#pragma once

#include <vector>

#include <QImage>
#include <QString>

#include "foundation/pxsettings.h"

namespace pixolan {

using TPXImageList = std::vector<QImage>;

struct TPXImageListOptions {
    QString NamePrefix = QStringLiteral("PXTB_");
    int BaseSize = 24;    // pixels of the files' pictures
    int Size = 0;         // pixels of the list's; 0: `BaseSize`
    bool Resample = true; // else larger and smaller pictures get or lose a border
    // Degrees by which the hue turns; or one of -999 (grey, darker), -998 (grey, much darker), -990 (grey,
    // brighter), -997 (all hues in turn).
    int Tint = 0;
    bool Dark = false; // for a dark background
    // Both this and the settings' handlers may change each picture, or give one that is missing.
    TPXAddButtonImageEvent OnAddImage;
    void* Sender = nullptr;
};

// The pictures `first` to `last`.
TPXImageList LoadImageListFromResources(int first, int last, const TPXImageListOptions& options);

// One of them. `place` is its index in the list, by which all hues come in turn.
QImage LoadButtonImage(int number, int place, const TPXImageListOptions& options);

// As the settings' hue of the popup menus: they have no pictures.
inline constexpr int NoMenuImages = -900;
// For the popup menus: picture n has the index n - 2000. Made anew when the settings' hue has changed, which
// ends the list before; null when the settings want menus without pictures.
const TPXImageList* PopupMenuImageList();

}
