/*
 * Keeps a layer of its own beside the window, with an alpha channel that records how far each
 * pixel is covered. CoverRow adds a row to the layer and hands back blended colours, ReadRow gives
 * the layer's colours while respecting what was drawn on the window directly, and TakeFromWindow
 * adopts a part of the window as opaque. Pane and window have the same size, so one position
 * serves for both.
 */
#include "bitmap/pixels/pane.h"

#include <algorithm>
#include <cstdlib>
#include <new>

#include "foundation/colors/compositing.h"

namespace pixolan {

TPXPane::TPXPane(TPXBitmap& window) : fWindow(window) {
    if (window.PixelFormat() != px24RGB)
        throw EPXException("Dest bitmap must be px24RGB");
    if (!Allocate(window.Width(), window.Height(), px24RGB))
        throw std::bad_alloc();
    // Nothing is covered at the start.
    AlphaChannel()->Fill(0.0);
}

TPXBitmap& TPXPane::WindowOf(TPXBitmap& dest) {
    auto* pane = dynamic_cast<TPXPane*>(&dest);
    return pane ? pane->fWindow : dest;
}

// An opaque pane pixel should look like the window. A difference above 3 levels shows that
// something else has drawn there, and the window's colour is used: 100 against 102 stays 100, 100
// against 110 gives 110. Partly covered pixels aren't compared.
void TPXPane::ReadRow(TPoint at, TRGB* colors, int count) const {
    const TRGB *own = Row<TRGB>(at.Y) + at.X, *shown = fWindow.Row<TRGB>(at.Y) + at.X;
    const uint8_t* covered = AlphaChannelOpt()->Scanline(at.Y) + at.X;
    // The window rounds differently, and some operations would amplify that.
    const auto isDrawnOver = [](TRGB now, TRGB before) {
        return std::max(
                   {std::abs(now.r - before.r), std::abs(now.g - before.g), std::abs(now.b - before.b)}) > 3;
    };
    for (int x = 0; x < count; ++x)
        colors[x] = covered[x] == 255 && isDrawnOver(shown[x], own[x]) ? shown[x] : own[x];
}

void TPXPane::CoverRow(TPoint at, const TRGB* pixels, TRGB* blended, const uint8_t* weights, int count) {
    TRGB* colors = Row<TRGB>(at.Y) + at.X;
    uint8_t* covered = AlphaChannelOpt()->Scanline(at.Y) + at.X;
    // Without weights, the pixels count as opaque. Otherwise there are three weights per pixel,
    // and the first serves as its alpha.
    std::vector<uint8_t> alphas(static_cast<size_t>(count), 255);
    for (size_t x = 0; weights && x < alphas.size(); ++x)
        alphas[x] = weights[3 * x];
    // The same pointer for both means that no blend operation is involved.
    const bool isBlended = blended != pixels;
    // Receives the blended colour where the pane is covered and the plain one where it isn't, in
    // proportion to the coverage.
    std::vector<TRGB> seen(pixels, pixels + (isBlended ? count : 0));
    if (isBlended) {
        std::vector<uint8_t> opaque(alphas.size(), 255);
        CompositeRow({pixels, opaque.data(), PlainShares}, {blended, covered, PlainShares}, blended, count,
                     seen.data(), opaque.data());
    }
    // Over opaque pixels the pane rounds as the window does. Otherwise a picture would change its colours as
    // soon as a layer reaches over its edge, because a few operations amplify the difference of a single
    // level.
    std::vector<TRGB> mixed(colors, colors + (weights ? count : 0));
    if (weights)
        MixRow(isBlended ? seen.data() : pixels, weights, mixed.data(), count);
    for (size_t x = 0; x < mixed.size(); ++x)
        if (covered[x] == 255) {
            colors[x] = mixed[x];
            // With an alpha of 0, the CompositeRow call below adds nothing more to this pixel.
            alphas[x] = 0; // done
        }
    CompositeRow({colors, covered, PlainShares}, {pixels, alphas.data(), PlainShares}, blended, count, colors,
                 covered);
    // Comes last, because CompositeRow still reads the original `blended`. Without a blend
    // operation `seen` is empty and nothing is copied.
    std::ranges::copy(seen, blended);
}

void TPXPane::TakeFromWindow(const TRect& part) {
    // Right and Bottom belong to the part: from 10 to 19 there are 10 pixels.
    const int count = part.Right - part.Left + 1;
    for (int y = part.Top; y <= part.Bottom; ++y) {
        std::copy_n(fWindow.Row<TRGB>(y) + part.Left, count, Row<TRGB>(y) + part.Left);
        std::fill_n(AlphaChannelOpt()->Scanline(y) + part.Left, count, 255);
    }
}

}
