#include "viewer/layout/coordinate_tables.h"

#include <algorithm>
#include <cmath>

namespace pixolan {

namespace {

// The smallest number whose multiple of `step`, cut to an integer, reaches `value`. `step` is at most 1, so
// that no value is left out.
int64_t FirstReaching(int64_t value, double step) {
    int64_t i = int64_t(double(value) / step);
    while (i > 0 && int64_t(double(i - 1) * step) >= value)
        --i;
    while (int64_t(double(i) * step) < value)
        ++i;
    return i;
}

}

int TZoomedAxis::PixelAt(int64_t position) const {
    const int64_t pixel = Scale > 1 ? int64_t(double(position) * Inverse) : FirstReaching(position, Scale);
    return int(std::min<int64_t>(pixel, std::max(Pixels - 1, 0)));
}

int64_t TZoomedAxis::PositionOf(int64_t pixel) const {
    return Scale > 1 ? FirstReaching(pixel, Inverse) : int64_t(double(pixel) * Scale);
}

int TZoomedAxis::Snap(int view) const {
    if (view < 0)
        return 0;
    return view < Zoomed && Pixels > 0 ? int(PositionOf(PixelAt(view))) : view;
}

void TCoordinateWindow::Build(const TZoomedAxis& axis, int view, int firstPixel, int rendered, int visible) {
    const int start = axis.Snap(view);
    fPixels.resize(size_t(std::max(std::min(rendered, visible), 0)));
    for (size_t i = 0; i < fPixels.size(); ++i)
        fPixels[i] = axis.PixelAt(int64_t(start) + int64_t(i));
    const int64_t offset = std::max(axis.PixelAt(start) - firstPixel, 0);
    fPositions.resize(size_t(std::max(rendered, 0) * axis.Inverse));
    for (size_t i = 0; i < fPositions.size(); ++i)
        fPositions[i] = int(axis.PositionOf(offset + int64_t(i)));
}

void TCoordinateWindow::Clear() {
    fPixels.clear();
    fPositions.clear();
}

}
