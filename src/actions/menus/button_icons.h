// The icons of buttons and menu items, by the numbers of their pictures.
#pragma once

#include <QIcon>

#include "processing/convert/button_images.h"

class QWidget;

namespace pixolan {

inline constexpr int FirstIcon = 2000;
inline constexpr int LastIcon = 2142;

// The program names a picture by its number or by its index in the list.
constexpr int ImageIndexOf(int imageID) {
    return imageID >= FirstIcon && imageID <= LastIcon ? imageID - FirstIcon : imageID;
}

// For a square of `size` in the widget's units, and light where its background is dark. Null for an index
// outside the list.
QIcon ButtonIcon(int imageIndex, const QWidget& widget, int size, int hue,
                 const TPXAddButtonImageEvent& onAddImage = {}, void* sender = nullptr);

bool HasDarkBackground(const QWidget& widget);

}
