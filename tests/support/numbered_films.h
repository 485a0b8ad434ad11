// The films of data/video/, whose pictures show their number as eight fields
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "support/test_data.h"

inline QString Film(const QString& name) {
    return TestData("video/" + name);
}

// Returns -1 for an empty bitmap.
inline int NumberShown(const pixolan::TPXBitmap& picture) {
    if (picture.IsEmpty())
        return -1;
    int number = 0;
    for (int field = 0; field < 8; ++field)
        number = number * 2 +
                 (picture.Pixels(picture.Width() * (2 * field + 1) / 16, picture.Height() * 3 / 4).g > 128);
    return number;
}
