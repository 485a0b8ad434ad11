// Finds the dark part of a picture.
#pragma once

#include <QImage>
#include <QRect>

namespace pixolan {

// Returns the smallest box around all pixels that are darker than `paper`, or a null rectangle if there are
// none.
inline QRect InkOf(const QImage& picture, int paper = 128) {
    QRect box;
    for (int y = 0; y < picture.height(); ++y)
        for (int x = 0; x < picture.width(); ++x)
            if (qGray(picture.pixel(x, y)) < paper)
                box |= QRect(x, y, 1, 1);
    return box;
}

}
