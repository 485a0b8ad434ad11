// TPixolanProc: fills, merges, marks and flood fills.

#include "bitmap/mask/mask.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/pxwords.h"
#include "processing/component/processed_view.h"
#include "processing/painting/painting.h"
#include "processing/pixolanproc.h"
#include "processing/rows/bands.h"

namespace pixolan {

// ---- Fills ----

void TPixolanProc::Clear() {
    // The empty format list allows every format, so nothing is converted. A selection is ignored,
    // as ProcessWholeImage doesn't narrow the operation to it.
    ProcessWholeImage({}, PXMsg_Clear, pxopClear, [&](TPXBitmap& bitmap) {
        FillRegion(bitmap, WholeBitmap(bitmap), ColorToTRGB(Background()));
    });
}

void TPixolanProc::ClearSel(bool clearAlpha, uint8_t alpha) {
    // Ends a selection that is still being drawn in the view, so that GetReSel below reads the
    // finished one.
    PrepareProcBitmap({});
    // Holding the shared pointer keeps the mask alive while the operation runs, even if the
    // selection is replaced meanwhile.
    const std::shared_ptr<TPXMask> mask = GetReSel().Mask;
    // Without a mask nothing is cleared, but OnProgress with 100 and OnFinishWork are still fired
    // for callers that wait for them.
    if (!mask)
        return DoFinishWork();
    // ClearMasked applies the mask itself, in coordinates of the image. The whole image is
    // therefore passed, and not a copy of the selection's box.
    ProcessWholeImage({}, PXMsg_ClearSelection, pxopClearSel, [&](TPXBitmap& bitmap) {
        if (!clearAlpha)
            return ClearMasked(bitmap, *mask, ColorToTRGB(Background()));
        // The alpha location is set before clearing, so that the alpha value goes into the
        // separate channel. Without clearAlpha the parameter alpha is not used.
        bitmap.SetAlphaLocation(iaAlphaChannel);
        ClearMasked(bitmap, *mask, ColorToTRGB(Background()), alpha);
    });
}

void TPixolanProc::Fill(TRGB color, double opacity) {
    Process({}, PXMsg_Fill, pxopFill, [&](TPXBitmap& bitmap, const TRect& region) {
        // An opacity of 0.2 becomes the weight 51 of 255. From 1 upwards the colour replaces the
        // pixels, and only that path reports progress.
        if (opacity < 1)
            BlendRegion(bitmap, region, color, ClampByte(RoundCoordinate(opacity * 255)));
        else
            FillRegion(bitmap, region, color, OnPercent());
    });
}

void TPixolanProc::Fill(TColor color, double opacity) {
    Fill(ColorToTRGB(color), opacity);
}

void TPixolanProc::GradientFill(TColor startColor, TColor endColor, TPXGradientDir direction) {
    // Any direction other than gdHorizontal is drawn as vertical.
    GradientFill(startColor, endColor, direction == gdHorizontal ? gpgHorizontal : gpgVertical);
}

void TPixolanProc::GradientFill(TColor startColor, TColor endColor, TPXGDIPlusGradient direction) {
    Process({}, PXMsg_Fill, pxopFill, [&](TPXBitmap& bitmap, const TRect& region) {
        GradientFillRegion(bitmap, region, startColor, endColor, direction);
    });
}

void TPixolanProc::AlphaFill(uint8_t value) {
    // Start and end are equal, so the direction has no effect on the result.
    AlphaFill(value, value, gdVertical);
}

void TPixolanProc::AlphaFill(uint8_t startValue, uint8_t endValue, TPXGradientDir direction) {
    Process({}, PXMsg_Fill, pxopFill, [&](TPXBitmap& bitmap, const TRect& r) {
        bitmap.SetAlphaLocation(iaAlphaChannel);
        // AlphaFillRect takes the last column and row inclusively, while the region excludes its
        // right and bottom edge: a region from 0 to 100 is passed as 0 to 99.
        bitmap.AlphaFillRect(r.Left, r.Top, r.Right - 1, r.Bottom - 1, startValue, endValue, direction);
    });
}

// ---- Merging ----

void TPixolanProc::Merge(const TPXBitmap& source, int percentage) {
    if (source.IsEmpty())
        return DoFinishWork();
    // The percentage is part of the undo caption, so 30 gives the translated word followed by
    // "30%".
    const QString caption = LookupMsgWord(PXMsg_Merge) + u' ' + QString::number(percentage) + u'%';
    Process({px24RGB}, caption, pxopMerge, [&](TPXBitmap& bitmap, const TRect& region) {
        MergeByPercentage(bitmap, region, source, percentage, OnPercent());
    });
}

void TPixolanProc::Merge(TBitmap& source, int percentage) {
    TPXBitmap wrapper;
    wrapper.EncapsulateTBitmap(&source);
    Merge(wrapper, percentage);
    DoFinishWork();
}

void TPixolanProc::Merge(const TPXBitmap& source, const TPXBitmap& mask) {
    const auto [width, height] = WorkingSize();
    // Neither bitmap is scaled or converted, so size and format must match exactly. With a
    // selection the size is that of the mask's box: columns 10 to 19 and rows 5 to 9 call for
    // bitmaps of 10 by 5.
    if (!source.IsSize(width, height, px24RGB) || !mask.IsSize(width, height, px8g))
        return DoFinishWork();
    Process({px24RGB}, PXMsg_MergeWithMask, pxopMergeWithMask,
            [&](TPXBitmap& bitmap, const TRect& region) { MergeByWeights(bitmap, region, source, mask); });
}

// ---- Marks ----

void TPixolanProc::PaintMark(int frequency, TRGB color) {
    Process({px24RGB}, PXMsg_PaintMark, pxopPaintMark, [&](TPXBitmap& bitmap, const TRect& region) {
        PaintDotGrid(bitmap, region, frequency, color, OnPercent());
    });
}

void TPixolanProc::PaintPenMarker(int x, int y, int width, TColor color, TColor background, int tolerance) {
    // fPXBitmap is dereferenced in the next line, so the check that it exists has to come first.
    CheckActiveLayerBitmap();
    // The point is tested before PrepareProcBitmap, so a click outside the image doesn't convert
    // its format. Here x and y count from the corner of the image, even if there is a selection.
    if (!WholeBitmap(*fPXBitmap).Contains({x, y}) || !PrepareProcBitmap({px24RGB}))
        return;
    // Paints directly, without Process: a dot makes no undo step and fires neither OnProgress nor
    // OnFinishWork. The radius is halved as an integer, so a width of 5 gives 2.
    PaintMarkerDot(*fPXBitmap, {{x, y}, width / 2, ColorToTRGB(color), ColorToTRGB(background), tolerance});
    if (fView)
        fView->RepaintAround({x, y}, width / 2);
}

// ---- Flood fills ----

static bool IsInside(TPoint point, TSize size) {
    return TRect{0, 0, size.Width, size.Height}.Contains(point);
}

void TPixolanProc::CastColor(int x, int y, TRGB newColor, int tolerance, int sampleSize, bool maxFilter,
                             int newAlpha) {
    CastColor(x, y, newColor.ToColor(), tolerance, sampleSize, maxFilter, newAlpha);
}

void TPixolanProc::CastColor(int x, int y, TColor newColor, int tolerance, int sampleSize, bool maxFilter,
                             int newAlpha) {
    // The start point counts within the working size, which is the mask's box if there is a
    // selection. A point outside changes nothing but still reports the end of the work.
    if (!IsInside({x, y}, WorkingSize()))
        return DoFinishWork();
    Process({}, PXMsg_FloodFill, pxopCastColor, [&](TPXBitmap& bitmap, const TRect&) {
        FloodFillBitmap(bitmap, {{x, y}, tolerance, sampleSize, maxFilter}, newColor, newAlpha);
    });
}

void TPixolanProc::CastAlpha(int x, int y, int newAlpha, int tolerance, int sampleSize, bool maxFilter,
                             TColor colorFill) {
    if (!IsInside({x, y}, WorkingSize()))
        return DoFinishWork();
    Process({}, PXMsg_AlphaFill, pxopCastAlpha, [&](TPXBitmap& bitmap, const TRect&) {
        // The result is dropped: the call is made for its effect on the bitmap, ahead of the fill
        // that writes alpha. Alpha stored within the pixels, iaRGBA, is left where it is.
        if (bitmap.AlphaLocation() != iaRGBA)
            bitmap.AlphaChannel();
        // FloodFillBitmap takes the colour before the alpha value, the reverse of this method's
        // parameters.
        FloodFillBitmap(bitmap, {{x, y}, tolerance, sampleSize, maxFilter}, colorFill, newAlpha);
    });
}

}
