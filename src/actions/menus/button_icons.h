// The icons of buttons and menu items, by the numbers of their pictures.
#pragma once

#include <QIcon>

#include "processing/convert/button_images.h"

class QWidget;

namespace pixolan {

inline constexpr int FirstIcon = 2000;
inline constexpr int LastIcon = 2142;

// Returns the index of a picture in the list. Programs may name a picture by its number or by this index.
constexpr int ImageIndexOf(int imageID) {
    return imageID >= FirstIcon && imageID <= LastIcon ? imageID - FirstIcon : imageID;
}

// Returns the index of the picture that stands for this one in the widget. In a window that runs from right
// to left, the arrows to the first and the last, and to the previous and the next picture are exchanged.
int IndexInWindow(int imageIndex, const QWidget& widget);

// Returns an icon of `size` in the widget's units, which is light if the widget's background is dark. The
// icon is null for an index outside the list.
QIcon ButtonIcon(int imageIndex, const QWidget& widget, int size, int hue,
                 const TPXAddButtonImageEvent& onAddImage = {}, void* sender = nullptr);

bool HasDarkBackground(const QWidget& widget);

}
