// Selecting by the content of the picture, and soft edges. The result is a mask without polygons, except for
// the outline that the inclusive wand finds.
#include <algorithm>

#include "bitmap/mask/mask.h"
#include "foundation/colors/color_spaces.h"
#include "processing/analysis/regions.h"
#include "processing/rows/pixel_rows.h"
#include "processing/transparency/transparency.h"
#include "viewer/pixolanview.h"
#include "viewer/selection/vectorized_selection.h"

namespace pixolan {

namespace {

// Turns a flood fill, a colour range, a palette index, the alpha channel or a chroma key into
// pixels of the selection mask. Each of these operations hands a marking function to SelectInMask,
// which readies the mask, runs the function and ends in SelectCustom, where the polygons are
// dropped so that the mask alone describes the selection. The inclusive wand goes the other way:
// it feeds an outline to the polygon selection and finishes with EndSelect. Feathering and
// anti-aliasing work on a selection that exists already and end in SelectCustom too.
bool IsPixelOf(const TPXBitmap& bitmap, TPoint point) {
    return TRect{0, 0, bitmap.Width(), bitmap.Height()}.Contains(point);
}

// Smooths the edges of what is new. Older edges stay as they are, except where the new part touches them.
void SmoothNewEdges(TPXMask& mask, TPXMask& before) {
    constexpr TResampleFilter filter = rfBilinear;
    if (before.IsEmpty())
        return mask.ApplyAntiAliasing(filter);
    // Works on a copy that is first cut to 0 or 255, so that edges which are soft already are not
    // softened a second time.
    const auto smoothed = [](TPXMask& selected) {
        auto smooth = std::make_unique<TPXMask>();
        smooth->Assign(&selected);
        for (int y = 0; y < smooth->Height(); ++y)
            for (uint8_t& value : std::span(smooth->GetScanline(y), size_t(smooth->Width())))
                value = value < 128 ? 0 : 255;
        smooth->SyncRect();
        smooth->ApplyAntiAliasing(filter);
        return smooth;
    };
    const auto now = smoothed(mask), then = smoothed(before);
    for (int y = 0; y < mask.Height(); ++y) {
        const uint8_t *newRow = now->GetScanline(y), *oldRow = then->GetScanline(y),
                      *kept = before.GetScanline(y);
        uint8_t* row = mask.GetScanline(y);
        // Where both smoothed copies agree, the operation changed nothing nearby and the older
        // value stays. A feathered pixel of 90 far from the new part counts as 0 in both copies
        // and so keeps its 90.
        for (int x = 0; x < mask.Width(); ++x)
            row[x] = newRow[x] != oldRow[x] ? newRow[x] : kept[x];
    }
}
}

// `mark` writes its value into the mask wherever the operation acts.
void TPixolanView::SelectInMask(TPXSelOp op, const std::function<void(int value)>& mark) {
    try {
        // Adding and subtracting need the old selection in the mask. If only polygons describe it,
        // they are drawn into the mask now, because SelectCustom clears them at the end.
        if (op == pxspReplace)
            fSelectionMask->Empty();
        else if (fSelectionMask->IsEmpty())
            fVectorizedSelection->RasterizeTo(*fSelectionMask);
        mark(op == pxspSubtract ? 0 : fSelectionIntensity);
    } catch (const std::bad_alloc&) { // the mask is only half done
        Deselect();
        throw;
    }
    // The marks may have written or erased pixels anywhere, so the state derived from them is
    // refreshed before SelectCustom asks whether the mask is empty.
    fSelectionMask->SyncRect();
    fSelectionMask->SyncFull();
    SelectCustom();
}

// Call this after changing the mask by hand. The polygons would no longer match it and are
// cleared, and a mask from which everything was subtracted ends as no selection.
void TPixolanView::SelectCustom() {
    fVectorizedSelection->Clear();
    fPolygonsArePartial = false;
    fSelected = !fSelectionMask->IsEmpty();
    RenderAgain();
    fInteractionList.SelectionChanged(true);
}

void TPixolanView::SelectMagicWand(int x, int y, TPXSelOp op, bool checkAlpha) {
    if (!PrepareSelecting())
        return;
    const TWandSeed seed{ToSelectedPixel(x, y), MagicWandTolerance, MagicWandSize, MagicWandMaxFilter,
                         checkAlpha};
    if (!IsPixelOf(*fPXBitmap, seed.Point))
        return;
    if (MagicWandMode != pxwInclusive) {
        const auto mark = MagicWandMode == pxwExclusive ? MagicWandFloodMask : SelectColorRangeMask;
        SelectInMask(op, [&](int value) {
            TPXMask before;
            // The copy has to be made here, after SelectInMask has emptied or filled the mask and
            // before the marks change it. For a replacement it is therefore empty, and the whole
            // mask is smoothed. Masks of other depths skip the smoothing.
            if (fSelectionMaskDepth == 8)
                before.Assign(fSelectionMask.get());
            mark(*fPXBitmap, seed, *fSelectionMask, value);
            if (fSelectionMaskDepth == 8)
                SmoothNewEdges(*fSelectionMask, before);
        });
        return;
    }
    const std::vector<TPoint> outline = MagicWandOutline(*fPXBitmap, seed);
    // StartSelectionPolygon has not run yet, so a wand that finds nothing leaves the old selection
    // alone.
    if (outline.empty())
        return;
    StartSelectionPolygon(op);
    // Polygon points lie on the corners of pixels, not on their centres. In a picture 100 wide, x
    // = 100 is the right edge of the last column, hence the limit Width and not Width - 1.
    for (const TPoint point : outline)
        fVectorizedSelection->AddPt(std::clamp(point.X, 0, fPXBitmap->Width()),
                                    std::clamp(point.Y, 0, fPXBitmap->Height()));
    EndSelect();
    RenderAgain();
    fInteractionList.SelectionChanged(true);
}

// Both limits are included, and each channel is tested by itself. If a start channel is greater
// than its end channel, no pixel matches, and a replacement then leaves nothing selected.
void TPixolanView::SelectColors(TRGB startColor, TRGB endColor, TPXSelOp op) {
    if (!PrepareSelecting())
        return;
    SelectInMask(op, [&](int value) {
        TColorRows rows(*fPXBitmap);
        for (int y = 0; y < fPXBitmap->Height(); ++y) {
            const TRGB* pixel = rows[y];
            for (int x = 0, width = fPXBitmap->Width(); x < width; ++x, ++pixel)
                if (pixel->r >= startColor.r && pixel->r <= endColor.r && pixel->g >= startColor.g &&
                    pixel->g <= endColor.g && pixel->b >= startColor.b && pixel->b <= endColor.b)
                    fSelectionMask->SetPixel(x, y, value);
        }
    });
}

void TPixolanView::SelectColors(TRGB color, TPXSelOp op) {
    SelectColors(color, color, op);
}

// Works only on pictures with a palette, where a byte of the row is the index itself. For other
// formats the selection stays as it was.
void TPixolanView::SelectColorIndex(int colorIndex, TPXSelOp op) {
    if (!PrepareSelecting() || fPXBitmap->PixelFormat() != px8p)
        return;
    SelectInMask(op, [&](int value) {
        for (int y = 0; y < fPXBitmap->Height(); ++y) {
            const uint8_t* indexes = fPXBitmap->Scanline(y);
            for (int x = 0, width = fPXBitmap->Width(); x < width; ++x)
                if (indexes[x] == colorIndex)
                    fSelectionMask->SetPixel(x, y, value);
        }
    });
}

void TPixolanView::SelectNonAlpha(TPXSelOp op) {
    if (!PrepareSelecting() || !fEnableAlphaChannel)
        return;
    SelectInMask(op, [&](int value) {
        // A picture without any alpha counts as fully opaque, so all of it is marked.
        const bool opaque = !fPXBitmap->HasAlphaChannel() && fPXBitmap->AlphaLocation() != iaRGBA;
        for (int y = 0; y < fPXBitmap->Height(); ++y)
            for (int x = 0, width = fPXBitmap->Width(); x < width; ++x) {
                const int alpha = opaque ? 255 : fPXBitmap->Alpha(x, y);
                // The alpha becomes the mask value, but never lowers one that is there: 100 over
                // 60 gives 100, over 200 it stays 200. When subtracting, even an alpha of 1 clears
                // the pixel completely.
                if (alpha != 0)
                    fSelectionMask->SetPixel(
                        x, y, value == 0 ? 0 : std::max(alpha, fSelectionMask->GetPixel(x, y)));
            }
    });
}

void TPixolanView::SelectChromaKey(TPXSelOp op) {
    if (!PrepareSelecting() || !fEnableAlphaChannel || fPXBitmap->IsEmpty())
        return;
    // The keying gets 24-bit RGB. Other formats are converted once, and `converted` must live
    // until SelectInMask returns, as `image` refers to it.
    std::optional<TPXBitmap> converted;
    if (fPXBitmap->PixelFormat() != px24RGB) {
        converted.emplace(fPXBitmap->Width(), fPXBitmap->Height(), px24RGB);
        converted->CopyAndConvertFormat(*fPXBitmap);
    }
    const TPXBitmap& image = converted ? *converted : *fPXBitmap;
    const TChromaKey key{.Color = ChromaKeyOptions.KeyColor == clNone
                                      ? DetectChromaKeyColor(image, false).Color
                                      : ColorToTRGB(ChromaKeyOptions.KeyColor),
                         .Tolerance = ChromaKeyOptions.Tolerance,
                         .Saturation = ChromaKeyOptions.Saturation};
    SelectInMask(op, [&](int value) {
        ChromaKeyToMask(image, key, *fSelectionMask, value, ChromaKeyOptions.Mode == pxcSubject);
    });
}

void TPixolanView::SelectChromaKey(int keyPixelX, int keyPixelY, TPXSelOp op) {
    if (!PrepareSelecting())
        return;
    // A coordinate of -1 asks for a detected key colour. Either way the choice is stored in
    // ChromaKeyOptions and stays in force for later calls without a point. A point outside the
    // picture changes nothing.
    if (keyPixelX == -1 || keyPixelY == -1) {
        ChromaKeyOptions.KeyColor = clNone;
    } else {
        const TPoint point = ToSelectedPixel(keyPixelX, keyPixelY);
        if (!IsPixelOf(*fPXBitmap, point))
            return;
        ChromaKeyOptions.KeyColor = TRGBToColor(fPXBitmap->Pixels(point.X, point.Y));
    }
    SelectChromaKey(op);
}

// Soft edges

void TPixolanView::MakeSelectionFeather(double radius) {
    // Written as a negation so that a radius that is not a number is turned away as well.
    if (!fSelected || !(radius > 0))
        return;
    // The depth must change first, since a mask of one bit has no room for values between selected
    // and not selected.
    SetSelectionMaskDepth(8);
    fSelectionMask->ApplyFeathering(radius);
    SelectCustom();
}

void TPixolanView::MakeSelectionAntiAliased(TResampleFilter filter) {
    if (!fSelected)
        return;
    SetSelectionMaskDepth(8);
    fSelectionMask->ApplyAntiAliasing(filter);
    SelectCustom();
}

}
