// Provides pictures to compare, and a function that counts their differences.
#pragma once

#include "layers/layer_samples.h"

namespace pixolan {

// Returns a picture without fine patterns: even at the smallest zoom, neighbouring pixels differ little
// except at edges.
inline std::unique_ptr<TPXBitmap> Ramp(int width, int height, TPXPixelFormat format) {
    auto picture = std::make_unique<TPXBitmap>(width, height, px24RGB);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            picture->SetPixels(x, y,
                               TRGB{uint8_t(60 + 100 * x / width), uint8_t(40 + 150 * y / height),
                                    uint8_t(x < width / 3 ? 220 : 90)});
    picture->SetPixelFormat(format);
    return picture;
}

// Returns a picture with the means of `factor` x `factor` pixels.
inline std::unique_ptr<TPXBitmap> Reduced(const TPXBitmap& picture, int factor) {
    auto reduced = std::make_unique<TPXBitmap>(picture.Width() / factor, picture.Height() / factor, px24RGB);
    for (int y = 0; y < reduced->Height(); ++y)
        for (int x = 0; x < reduced->Width(); ++x) {
            TRGB mean;
            for (uint8_t TRGB::*channel : {&TRGB::r, &TRGB::g, &TRGB::b}) {
                int sum = 0;
                for (int i = 0; i < factor * factor; ++i)
                    sum += picture.Row<TRGB>(y * factor + i / factor)[x * factor + i % factor].*channel;
                mean.*channel = uint8_t((sum + factor * factor / 2) / (factor * factor));
            }
            reduced->Row<TRGB>(y)[x] = mean;
        }
    return reduced;
}

// Counts the pixels of `shown` that lie more than `tolerance` levels outside the range that `expected` has
// around the same place.
inline int CountDifferent(const TPXBitmap& shown, const TPXBitmap& expected, int tolerance = 2) {
    int count = 0;
    for (int y = 0; y < shown.Height(); ++y)
        for (int x = 0; x < shown.Width(); ++x) {
            int excess = 0;
            for (uint8_t TRGB::*channel : {&TRGB::r, &TRGB::g, &TRGB::b}) {
                int least = 255, most = 0;
                for (int row = std::max(y - 1, 0); row <= std::min(y + 1, expected.Height() - 1); ++row)
                    for (int column = std::max(x - 1, 0); column <= std::min(x + 1, expected.Width() - 1);
                         ++column) {
                        const int near = expected.Row<TRGB>(row)[column].*channel;
                        least = std::min(least, near);
                        most = std::max(most, near);
                    }
                const int value = shown.Row<TRGB>(y)[x].*channel;
                excess = std::max({excess, least - value, value - most});
            }
            count += excess > tolerance;
        }
    return count;
}

}
