/*
 * Fills bitmaps with grey textures whose brightness follows a bell curve. GaussianProfile supplies
 * the curve, which the paper repeats down its rows and the metal stretches once across its width.
 */
#include "foundation/geometry/fitting.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>
#include <random>

#include "platform/graphics/bitmap.h"

namespace pixolan {

std::vector<double> GaussianProfile(int count, int low, int high, double sigma) {
    std::vector<double> values(size_t(std::max(count, 0)));
    if (values.empty())
        return values;
    for (int i = 0; i < count; ++i) {
        // Runs from -1 to just below 1, so the peak is at index count / 2. A larger `sigma` makes
        // the curve narrower here.
        double t = 2.0 * i / count - 1;
        values[i] = std::exp(-0.5 * sigma * sigma * t * t) / (sigma * std::sqrt(2 * std::numbers::pi));
    }
    // Scaling by the largest value puts the peak at `high` and cancels the constant divisor above.
    double largest = *std::max_element(values.begin(), values.end());
    for (double& value : values)
        value = low + value / largest * (high - low);
    return values;
}

void DrawPaperBackground(TBitmap& bitmap, int width, int height) {
    bitmap.SetPixelFormat(pf24bit);
    bitmap.SetSize(width, height);
    // Gives the greys 240, 251, 255 and 251, repeated every four rows.
    const auto greys = GaussianProfile(4, 130, 255, 0.5);
    for (int y = 0; y < bitmap.Height(); ++y)
        std::memset(bitmap.ScanLine(y), int(greys[y % 4]), size_t(bitmap.Width()) * 3);
}

void DrawMetalBackground(TBitmap& bitmap, int width, int height) {
    bitmap.SetPixelFormat(pf24bit);
    bitmap.SetSize(width, height);
    const auto columns = GaussianProfile(bitmap.Width(), 160, 208, 3);
    // A fixed seed: the metal looks the same each time it is drawn.
    std::minstd_rand generator(123);
    auto random = [&generator](int limit) { return int(generator() % unsigned(limit)); };
    // Carries over from row to row, while `run` starts again. The brightest grey is 208 + 10 =
    // 218, which fits a byte.
    int offset = 0;
    for (int y = 0; y < bitmap.Height(); ++y) {
        uint8_t* row = bitmap.ScanLine(y);
        int run = 0;
        for (int x = 0; x < bitmap.Width(); ++x) {
            std::memset(row + 3 * x, offset + int(columns[x]), 3);
            ++run;
            // The limit is drawn anew at each pixel and is at least 100, so the brightness can't
            // change before the 101st pixel of a run.
            if (random(bitmap.Width()) + 100 < run) {
                offset = random(11);
                run = 0;
            }
        }
    }
}

}
