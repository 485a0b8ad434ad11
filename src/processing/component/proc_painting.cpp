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
    TOperation operation = BeginWholeImageProcessing({}, LookupMsgWord(PXMsg_Clear), pxopClear);
    if (!operation)
        return;
    FillRegion(operation.Bitmap(), operation.Region(), ColorToTRGB(Background()));
    operation.Commit();
}

void TPixolanProc::ClearSel(bool clearAlpha, uint8_t alpha) {
    CheckActiveLayerBitmap();
    const TPXMask* mask = GetReSel().Mask;
    if (!mask || mask->IsEmpty())
        return DoFinishWork();
    TOperation operation = BeginWholeImageProcessing({}, LookupMsgWord(PXMsg_ClearSelection), pxopClearSel);
    if (!operation)
        return;
    TPXBitmap& image = operation.Bitmap();
    ClearMasked(image, *mask, ColorToTRGB(Background()));
    if (clearAlpha) {
        image.SetAlphaLocation(iaAlphaChannel);
        ClearMasked(*image.AlphaChannel(), *mask, alpha);
        image.AlphaChannel()->SyncFull();
    }
    operation.Commit();
}

void TPixolanProc::Fill(TRGB color, double opacity) {
    TOperation operation = BeginImageProcessing({}, LookupMsgWord(PXMsg_Fill), pxopFill);
    if (!operation)
        return;
    if (opacity < 1)
        BlendRegion(operation.Bitmap(), operation.Region(), color, ClampByte(RoundCoordinate(opacity * 255)));
    else
        FillRegion(operation.Bitmap(), operation.Region(), color, OnPercent());
    operation.Commit();
}

void TPixolanProc::Fill(TColor color, double opacity) {
    Fill(ColorToTRGB(color), opacity);
}

void TPixolanProc::GradientFill(TColor startColor, TColor endColor, TPXGradientDir direction) {
    GradientFill(startColor, endColor, direction == gdHorizontal ? gpgHorizontal : gpgVertical);
}

void TPixolanProc::GradientFill(TColor startColor, TColor endColor, TPXGDIPlusGradient direction) {
    TOperation operation = BeginImageProcessing({}, LookupMsgWord(PXMsg_Fill), pxopFill);
    if (!operation)
        return;
    GradientFillRegion(operation.Bitmap(), operation.Region(), startColor, endColor, direction);
    operation.Commit();
}

void TPixolanProc::AlphaFill(uint8_t value) {
    AlphaFill(value, value, gdVertical);
}

void TPixolanProc::AlphaFill(uint8_t startValue, uint8_t endValue, TPXGradientDir direction) {
    TOperation operation = BeginImageProcessing({}, LookupMsgWord(PXMsg_Fill), pxopFill);
    if (!operation)
        return;
    const TRect& r = operation.Region();
    operation.Bitmap().SetAlphaLocation(iaAlphaChannel);
    operation.Bitmap().AlphaFillRect(r.Left, r.Top, r.Right - 1, r.Bottom - 1, startValue, endValue,
                                     direction);
    operation.Commit();
}

// ---- Merging ----

void TPixolanProc::Merge(const TPXBitmap& source, int percentage) {
    if (source.IsEmpty())
        return DoFinishWork();
    const QString caption = LookupMsgWord(PXMsg_Merge) + u' ' + QString::number(percentage) + u'%';
    TOperation operation = BeginImageProcessing({px24RGB}, caption, pxopMerge);
    if (!operation)
        return;
    MergeByPercentage(operation.Bitmap(), operation.Region(), source, percentage, OnPercent());
    operation.Commit();
}

void TPixolanProc::Merge(TBitmap& source, int percentage) {
    TPXBitmap wrapper;
    wrapper.EncapsulateTBitmap(&source);
    Merge(wrapper, percentage);
    DoFinishWork();
}

void TPixolanProc::Merge(const TPXBitmap& source, const TPXBitmap& mask) {
    const auto [width, height] = WorkingSize();
    if (!source.IsSize(width, height, px24RGB) || !mask.IsSize(width, height, px8g))
        return DoFinishWork();
    TOperation operation =
        BeginImageProcessing({px24RGB}, LookupMsgWord(PXMsg_MergeWithMask), pxopMergeWithMask);
    if (!operation)
        return;
    MergeByWeights(operation.Bitmap(), operation.Region(), source, mask);
    operation.Commit();
}

// ---- Marks ----

void TPixolanProc::PaintMark(int frequency, TRGB color) {
    TOperation operation = BeginImageProcessing({px24RGB}, LookupMsgWord(PXMsg_PaintMark), pxopPaintMark);
    if (!operation)
        return;
    PaintDotGrid(operation.Bitmap(), operation.Region(), frequency, color, OnPercent());
    operation.Commit();
}

void TPixolanProc::PaintPenMarker(int x, int y, int width, TColor color, TColor background, int tolerance) {
    CheckActiveLayerBitmap();
    if (!WholeBitmap(*fPXBitmap).Contains({x, y}) || !PrepareProcBitmap({px24RGB}))
        return;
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
    if (!IsInside({x, y}, WorkingSize()))
        return DoFinishWork();
    TOperation operation =
        BeginImageProcessing({px24RGB, px32RGB}, LookupMsgWord(PXMsg_FloodFill), pxopCastColor);
    if (!operation)
        return;
    FloodFillBitmap(operation.Bitmap(), {{x, y}, tolerance, sampleSize, maxFilter}, newColor, newAlpha,
                    OnPercent());
    operation.Commit();
}

void TPixolanProc::CastAlpha(int x, int y, int newAlpha, int tolerance, int sampleSize, bool maxFilter,
                             TColor colorFill) {
    if (!IsInside({x, y}, WorkingSize()))
        return DoFinishWork();
    TOperation operation = BeginImageProcessing({px24RGB}, LookupMsgWord(PXMsg_AlphaFill), pxopCastAlpha);
    if (!operation)
        return;
    operation.Bitmap().AlphaChannel();
    FloodFillBitmap(operation.Bitmap(), {{x, y}, tolerance, sampleSize, maxFilter}, colorFill, newAlpha,
                    OnPercent());
    operation.Commit();
}

}
