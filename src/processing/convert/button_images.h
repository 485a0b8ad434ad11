// The pictures of buttons and menu items. They are PNG files, named by a prefix and a number such as
// "PXTB_2000.png", in the folders of Qt's search path "buttons". If there is no file, the library's own
// drawing is used (cmake/button_images.cmake). A missing picture leaves its place empty.
#pragma once

#include <vector>

#include <QImage>
#include <QString>

#include "foundation/pxsettings.h"

namespace pixolan {

using TPXImageList = std::vector<QImage>;

struct TPXImageListOptions {
    QString NamePrefix = QStringLiteral("PXTB_");
    int BaseSize = 24;    // side of the pictures in the files, in pixels
    int Size = 0;         // side of the pictures in the list; 0: `BaseSize`
    bool Resample = true; // else larger pictures are cropped, and smaller ones get a border
    // Degrees by which the hue is turned, or one of -999 (grey, darker), -998 (grey, much darker), -990
    // (grey, brighter), -997 (all hues in turn).
    int Tint = 0;
    bool Dark = false; // for a dark background
    // This handler and those of the settings may change each picture, or provide a missing one.
    TPXAddButtonImageEvent OnAddImage;
    void* Sender = nullptr;
};

// Returns the pictures `first` to `last`.
TPXImageList LoadImageListFromResources(int first, int last, const TPXImageListOptions& options);

// Returns one picture. `place` is its index in the list, which decides on the hue if all hues come in turn.
QImage LoadButtonImage(int number, int place, const TPXImageListOptions& options);

// The hue in the settings that stands for popup menus without pictures.
inline constexpr int NoMenuImages = -900;
// Returns the pictures of the popup menus: picture n has the index n - 2000. They are loaded again when the
// hue in the settings has changed, which invalidates the former list. Returns nullptr if the settings ask for
// menus without pictures.
const TPXImageList* PopupMenuImageList();

}
