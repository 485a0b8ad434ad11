/*
 * Makes pixels transparent by colour, blends the bitmap over a background and softens the edges of
 * its alpha channel. The colour overloads lead to the `TRGB` range version, which leaves a bitmap
 * that is itself an alpha channel untouched.
 */
#include "bitmap/pxxBitmaps.h"
#include "foundation/colors/color_spaces.h"
#include "processing/geometry/mixing.h"
#include "processing/transparency/transparency.h"

namespace pixolan {

void TPXBitmap::SetTransparentColors(TRGB minColor, TRGB maxColor, int alpha) {
    if (!fIsAlpha)
        SetTransparentColorRange(*this, {0, 0, Width(), Height()}, minColor, maxColor, alpha);
}

void TPXBitmap::SetTransparentColors(TColor minColor, TColor maxColor, int alpha) {
    SetTransparentColors(ColorToTRGB(minColor), ColorToTRGB(maxColor), alpha);
}

void TPXBitmap::SetTransparentColorsAround(TRGB color, int tolerance, int alpha) {
    SetTransparentColors(OffsetTRGB(color, -tolerance), OffsetTRGB(color, tolerance), alpha);
}

void TPXBitmap::ComposeOnto(TColor backgroundColor) {
    // Without a fitted alpha channel there is nothing to blend, so the pixels stay as they are.
    if (const auto alpha = FittedAlphaChannel())
        BlendOver(*this, *alpha, backgroundColor);
}

void TPXBitmap::FeatherAlphaEdges(int featherDepth, bool quick) {
    if (fIsAlpha)
        return;
    FeatherAlphaEdgesRect(*this, {0, 0, Width(), Height()}, featherDepth, !quick);
    Changed();
}

}
