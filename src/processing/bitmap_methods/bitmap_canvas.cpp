// Drawing images onto canvases and platform bitmaps.
#include <algorithm>
#include <cmath>

#include "bitmap/pxgdiplus.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/geometry/fitting.h"
#include "platform/graphics/bitmap.h"
#include "platform/graphics/canvas.h"

namespace pixolan {

// The wrapper stands for the memory of `dest`, so the rendering lands there and nothing is copied
// back.
void TPXBitmap::RenderToTBitmap(TBitmap& dest, const TPXRectangle& dst, const TPXRectangle& src,
                                const TPXRenderOptions& options) const {
    TPXBitmap wrapper;
    wrapper.EncapsulateTBitmap(&dest);
    RenderToTPXBitmap(wrapper, dst, src, options);
}

void TPXBitmap::RenderToTBitmapEx(TBitmap& dest, const TPXRectangle& dst, const TPXRectangle& src,
                                  int transparency, TResampleFilter filter, TPXRenderOperation operation,
                                  double opacity) const {
    RenderToTBitmap(
        dest, dst, src,
        {.Transparency = transparency, .Filter = filter, .RenderOperation = operation, .Opacity = opacity});
}

// Works on every byte of a row as one sample, so the bitmap must have 24 bits per pixel; the order
// of the channels doesn't matter. A gamma above 1 brightens: at 2, the value 64 becomes 255 *
// sqrt(64 / 255), rounded to 128, while 0 and 255 stay.
static void CorrectGamma(TBitmap& bitmap, double gamma) {
    std::array<uint8_t, 256> table;
    for (int i = 0; i < 256; ++i)
        table[i] = uint8_t(std::clamp(std::nearbyint(255 * std::pow(i / 255.0, 1 / gamma)), 0.0, 255.0));
    for (int y = 0; y < bitmap.Height(); ++y) {
        uint8_t* row = bitmap.ScanLine(y);
        for (int i = 0; i < bitmap.Width() * 3; ++i)
            row[i] = table[row[i]];
    }
}

// Renders into a temporary bitmap as large as the visible part of the box, and then draws that.
// Transparent places show `backgroundColor`, not what the canvas held before.
void TPXBitmap::RenderToCanvas(TCanvas& dest, int x, int y, int width, int height, TResampleFilter filter,
                               double gamma, TColor backgroundColor, bool maintainAspectRatio) const {
    if (IsEmpty() || width <= 0 || height <= 0)
        return;
    TRect box = Bounds(x, y, width, height);
    if (maintainAspectRatio)
        box = CalcFitRectInBox({Width(), Height()}, box, {.CenterH = true, .CenterV = true});

    // Limiting the work to the clipping area keeps memory and time small when a strongly enlarged
    // image is mostly out of view.
    const TRect seen = Intersection(box, dest.ClipRect());
    if (seen.IsEmpty())
        return;
    TBitmap area(seen.Width(), seen.Height(), pf24bit);
    TPXBitmap page;
    page.EncapsulateTBitmap(&area);
    page.Fill(backgroundColor);
    // The target keeps the full size of the box, so that clipping doesn't change the scale. It is
    // shifted instead: a box at 100 with a visible part from 150 begins at -50.
    RenderToTPXBitmap(page, {box.Left - seen.Left, box.Top - seen.Top, box.Width(), box.Height()},
                      {0, 0, Width(), Height()}, {.Filter = filter});
    // Zero and negative values are skipped, as the exponent is 1 / gamma. The correction comes
    // after rendering and so changes the background colour too.
    if (gamma > 0 && gamma != 1)
        CorrectGamma(area, gamma);
    dest.Draw(seen.Left, seen.Top, area);
}

void TPXBitmap::RenderToCanvas(TCanvas& dest, const TRect& rect, TResampleFilter filter, double gamma,
                               TColor backgroundColor, bool maintainAspectRatio) const {
    RenderToCanvas(dest, rect.Left, rect.Top, rect.Width(), rect.Height(), filter, gamma, backgroundColor,
                   maintainAspectRatio);
}

void TPXBitmap::DrawToCanvas(TCanvas& dest, int x, int y) const {
    RenderToCanvas(dest, x, y, Width(), Height());
}

// Blends with what is on the canvas: its pixels are fetched into a temporary bitmap, the image is
// rendered over them, and the result is drawn back to the same place.
void TPXBitmap::RenderToCanvasWithAlpha(TCanvas& dest, const TPXRectangle& dst, const TPXRectangle& src,
                                        int transparency, TResampleFilter filter,
                                        TPXRenderOperation operation, double opacity) const {
    if (dst.width <= 0 || dst.height <= 0)
        return;
    TBitmap area(dst.width, dst.height, pf24bit);
    TRect whole = Bounds(0, 0, dst.width, dst.height);
    // This must come before the rendering, or transparent places would show the new bitmap's own
    // content instead of the canvas.
    area.Canvas().CopyRect(whole, dest, Bounds(dst.x, dst.y, dst.width, dst.height));
    RenderToTBitmapEx(area, {0, 0, dst.width, dst.height}, src, transparency, filter, operation, opacity);
    dest.Draw(dst.x, dst.y, area);
}

// Source and target have the same size, so no resampling filter is needed.
void TPXBitmap::DrawToCanvasWithAlpha(TCanvas& dest, int x, int y, int transparency, double opacity) const {
    RenderToCanvasWithAlpha(dest, {x, y, Width(), Height()}, {0, 0, Width(), Height()}, transparency, rfNone,
                            pxlNormal, opacity);
}

// Returns null without an owner. The bitmap belongs to the owner, which may overwrite or replace
// it on the next call, so callers mustn't delete it.
TBitmap* TPXCanvas::GetAsTempBitmap(int id, int maxWidth, int maxHeight, double scale) {
    return fOwner ? &fOwner->GetAsTempBitmap(id, maxWidth, maxHeight, scale) : nullptr;
}

}
