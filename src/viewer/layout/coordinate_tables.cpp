/*
 * Maps in one direction by rounding a product down, and in the other by searching for the first
 * number whose rounded product reaches the target, so the two directions agree. Both use the
 * factor that is at most 1, which is why magnified and reduced axes swap the two methods.
 */
#include "viewer/layout/coordinate_tables.h"

#include <algorithm>
#include <cmath>

namespace pixolan {

namespace {

// Returns the smallest number whose product with `step`, rounded down, reaches `value`. `step` is at most 1,
// so the products skip no integer.
int64_t FirstReaching(int64_t value, double step) {
    const auto reached = [step](int64_t i) { return std::floor(double(i) * step); };
    // The quotient is only a start. For value 1 and step 0.4 it is 2, whose product 0.8 falls
    // short, so the search ends at 3.
    int64_t i = int64_t(std::floor(double(value) / step));
    while (reached(i - 1) >= double(value))
        --i;
    while (reached(i) < double(value))
        ++i;
    return i;
}

}

int64_t TZoomedAxis::PixelAt(int64_t position) const {
    return Scale > 1 ? int64_t(std::floor(double(position) * Inverse)) : FirstReaching(position, Scale);
}

int64_t TZoomedAxis::PositionOf(int64_t pixel) const {
    return Scale > 1 ? FirstReaching(pixel, Inverse) : int64_t(std::floor(double(pixel) * Scale));
}

int TZoomedAxis::Snap(int view) const {
    if (view < 0)
        return 0;
    return view < Zoomed && Pixels > 0 ? int(PositionOf(std::min<int64_t>(PixelAt(view), Pixels - 1))) : view;
}

std::vector<int> ShownPixels(const TZoomedAxis& axis, int view, int count) {
    const int start = axis.Snap(view);
    const int64_t last = std::max(axis.Pixels - 1, 0);
    std::vector<int> pixels(size_t(std::max(count, 0)));
    for (size_t i = 0; i < pixels.size(); ++i)
        pixels[i] = int(std::min(axis.PixelAt(int64_t(start) + int64_t(i)), last));
    return pixels;
}

}
