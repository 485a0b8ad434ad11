#include "bitmap/pixels/pane.h"

#include <algorithm>
#include <new>

#include "foundation/colors/compositing.h"
#include "foundation/tasks/thread_pool.h"

namespace pixolan {

TPXPane::TPXPane(int width, int height) {
    if (!Allocate(width, height, px24RGB))
        throw std::bad_alloc();
    AlphaChannel()->Fill(0.0);
}

void TPXPane::CoverRow(TPoint at, const TRGB* pixels, const TRGB* blended, const uint8_t* weights,
                       int count) {
    TRGB* colors = Row<TRGB>(at.Y) + at.X;
    uint8_t* covered = AlphaChannelOpt()->Scanline(at.Y) + at.X;
    if (pixels == colors) { // they are opaque, and there already
        std::fill_n(covered, count, 255);
        return;
    }
    std::vector<uint8_t> alphas(static_cast<size_t>(count));
    for (size_t x = 0; x < alphas.size(); ++x)
        alphas[x] = weights[3 * x];
    CompositeRow({colors, covered, PlainShares}, {pixels, alphas.data(), PlainShares}, blended, count, colors,
                 covered);
}

void TPXPane::LayOver(TPXBitmap& dest, const TRect& part) const {
    const int left = std::max(part.Left, 0), top = std::max(part.Top, 0);
    const int width = std::min({part.Right + 1, Width(), dest.Width()}) - left;
    const int height = std::min({part.Bottom + 1, Height(), dest.Height()}) - top;
    if (width <= 0 || height <= 0)
        return;
    RunInBands(width, height, [&](int, int first, int end) {
        std::vector<uint8_t> opaque(size_t(width), 255);
        for (int y = top + first; y < top + end; ++y) {
            TRGB* below = dest.Row<TRGB>(y) + left;
            const TRGB* colors = Row<TRGB>(y) + left;
            CompositeRow({below, opaque.data(), PlainShares},
                         {colors, AlphaChannelOpt()->Scanline(y) + left, PlainShares}, colors, width, below,
                         opaque.data());
        }
    });
    dest.Changed();
}

}
