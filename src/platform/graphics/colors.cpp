/*
 * Resolves stored colours for painting: `ToQColor` handles clNone itself and leaves the rest to
 * `ColorToRGB`, which looks system colours up in a table.
 */
#include "platform/graphics/colors.h"

#include <iterator>

namespace pixolan {

namespace {

// System colours by their numbers, as red, green, blue.
constexpr QRgb SystemColors[] = {
    0xC8C8C8, 0x000000, 0x99B4D1, 0xBFCDDB, 0xF0F0F0, 0xFFFFFF, 0x646464, 0x000000,
    0x000000, 0x000000, 0xB4B4B4, 0xF4F7FC, 0xABABAB, 0x0078D7, 0xFFFFFF, 0xF0F0F0,
    0xA0A0A0, 0x6D6D6D, 0x000000, 0x000000, 0xFFFFFF, 0x696969, 0xE3E3E3, 0x000000,
    0xFFFFE1, 0x000000, 0x0066CC, 0xB9D1EA, 0xD7E4F2, 0x3399FF, 0xF0F0F0,
};

}

TColor ColorToRGB(TColor color) {
    if (color < clSystemColor)
        return color & 0xFFFFFF;
    // The low byte is the index: clBtnFace gives 15, hence 0xF0F0F0.
    TColor number = color - clSystemColor;
    return number < std::size(SystemColors) ? FromQRgb(SystemColors[number]) : clBlack;
}

QColor ToQColor(TColor color, int alpha) {
    // Must come first, as `ColorToRGB` would make clNone opaque white.
    if (color == clNone)
        return QColor(255, 255, 255, 0);
    TColor rgb = ColorToRGB(color);
    return QColor(rgb & 255, rgb >> 8 & 255, rgb >> 16 & 255, alpha);
}

}
