// Loads pictures from files, and measures how much two of them differ.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <random>

#include <QImage>

#include <gtest/gtest.h>

#include "bitmap/pxxBitmaps.h"
#include "support/test_data.h"

namespace pixolan {

inline void LoadPicture(const QString& name, TPXBitmap& bitmap) {
    QImage image(TestData("processing/" + name));
    ASSERT_FALSE(image.isNull()) << name.toStdString();
    image = image.convertToFormat(QImage::Format_BGR888);
    ASSERT_TRUE(bitmap.Allocate(image.width(), image.height(), px24RGB));
    for (int y = 0; y < image.height(); ++y)
        std::memcpy(bitmap.Scanline(y), image.constScanLine(y), size_t(image.width()) * 3);
}

// Returns the largest difference of any channel, without `border` pixels on every side, or 999 if the sizes
// differ.
inline int LargestDifference(const TPXBitmap& a, const TPXBitmap& b, int border = 0) {
    if (a.Width() != b.Width() || a.Height() != b.Height())
        return 999;
    int largest = 0;
    for (int y = border; y < a.Height() - border; ++y)
        for (int x = border; x < a.Width() - border; ++x) {
            TRGB p = a.Pixels(x, y), q = b.Pixels(x, y);
            largest = std::max({largest, std::abs(p.r - q.r), std::abs(p.g - q.g), std::abs(p.b - q.b)});
        }
    return largest;
}

inline void FillRandomly(TPXBitmap& bitmap, unsigned seed) {
    std::mt19937 random(seed);
    for (int y = 0; y < bitmap.Height(); ++y)
        for (int64_t i = 0; i < bitmap.RowLen(); ++i)
            bitmap.Scanline(y)[i] = uint8_t(random());
}

// Returns the text of the EPXException that `work` raises, or an empty text if it raises none.
template <typename Work>
QString ErrorOf(Work work) {
    try {
        work();
        return {};
    } catch (const EPXException& error) {
        return error.Text();
    }
}

}
