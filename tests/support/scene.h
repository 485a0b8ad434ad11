// A picture with slopes, edges and all hues, which looks the same at any size
#pragma once

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

inline TPXBitmap Scene(int width, int height) {
    TPXBitmap picture(width, height, px24RGB);
    for (int y = 0; y < height; ++y) {
        TRGB* row = picture.Row<TRGB>(y);
        for (int x = 0; x < width; ++x) {
            const int tile = (x * 8 / width + y * 5 / height) % 2 * 70;
            row[x] = {uint8_t(30 + tile + 120 * x / width), uint8_t(40 + tile + 100 * y / height),
                      uint8_t(150 + tile - 130 * x / width)};
        }
    }
    return TPXBitmap(picture);
}

}
