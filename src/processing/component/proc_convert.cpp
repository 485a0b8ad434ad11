// TPixolanProc: fewer colours, black and white.

#include <algorithm>

#include "bitmap/neurquant.h"
#include "foundation/pxwords.h"
#include "platform/text/text.h"
#include "processing/convert/bilevel.h"
#include "processing/convert/color_reduction.h"
#include "processing/pixolanproc.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

namespace {

constexpr int MaxPaletteColors = 1024;

void ConvertToBlackAndWhite(TPXBitmap& bitmap, TPXDitherMethod method, const TPercentEvent& onPercent) {
    if (method == pxOrdered)
        DitherToBWOrdered(bitmap, onPercent);
    else
        ConvertToBilevelThreshold(bitmap, ThresholdMeanGray, onPercent);
}

}

void TPixolanProc::ConvertTo(int colorCount, TPXDitherMethod method) {
    if (colorCount > MaxPaletteColors)
        return;
    TOperation operation = BeginWholeImageProcessing(
        {px24RGB}, FormatText(LookupMsgWord(PXMsg_ConvertToXColors), colorCount), pxopConvertToColors);
    if (!operation)
        return;
    if (colorCount < 3) {
        ConvertToBlackAndWhite(*fPXBitmap, method, OnPercent());
    } else if (method == pxDithering && colorCount <= 256) {
        TPXBitmap dithered;
        DitherToPalette(*fPXBitmap, dithered, colorCount);
        if (fPXBitmap->Location() == pxTBitmap)
            dithered.SetPixelFormat(px24RGB);
        fPXBitmap->AssignImage(std::as_const(dithered));
    } else {
        QuantizeInPlace(*fPXBitmap, colorCount, {}, OnPercent());
    }
    operation.Commit();
}

bool TPixolanProc::ConvertTo(TPXPixelFormat format, TPXPaletteType palette, TPXDitherType dither,
                             bool checkOnly) {
    return ConvertToFormat(format, FixedPalette(palette), dither, checkOnly, pxopConvertToPaletteType);
}

bool TPixolanProc::ConvertTo(TPXPixelFormat format, std::span<const TRGB> palette, TPXDitherType dither,
                             bool checkOnly) {
    return ConvertToFormat(format, palette, dither, checkOnly, pxopConvertToGivenPalette);
}

bool TPixolanProc::ConvertToFormat(TPXPixelFormat format, std::span<const TRGB> palette, TPXDitherType dither,
                                   bool checkOnly, int code) {
    constexpr TPXPixelFormats allowed{px1g, px8p, px8g, px16g, px24RGB, pxCMYK, px48RGB};
    CheckActiveLayerBitmap();
    // A view lets go of its TBitmap; a caller's own stays, and has no room for these.
    const bool outgrowsBitmap = !fView && fPXBitmap->EncapsulatedFromTBitmap() &&
                                (format == px16g || format == pxCMYK || format == px48RGB);
    const bool possible = AcceptsFormat(allowed) && format != pxNull && format != px32f &&
                          format != pxCIELab && !outgrowsBitmap;
    if (!possible || checkOnly || fPXBitmap->IsEmpty())
        return possible;
    TOperation operation = BeginWholeImageProcessing(allowed, LookupMsgWord(PXMsg_ConvertToPalette), code);
    if (!operation)
        return false;
    TPXBitmap converted;
    ConvertWithPalette(*fPXBitmap, converted, format, palette, dither, OnPercent());
    CheckLegacyBitmap(format);
    CurrentBitmap()->AssignImage(std::as_const(converted));
    operation.Commit();
    return true;
}

void TPixolanProc::ConvertToPalette(int colorCount, std::span<TRGB> palette, TPXDitherMethod method) {
    if (colorCount <= 0 || colorCount > MaxPaletteColors)
        return;
    TOperation operation =
        BeginWholeImageProcessing({px24RGB}, LookupMsgWord(PXMsg_ConvertToPalette), pxopConvertToPalette);
    if (!operation)
        return;
    if (colorCount < 3) {
        ConvertToBlackAndWhite(*fPXBitmap, method, OnPercent());
        constexpr std::array<TRGB, 2> blackAndWhite{TRGB{0, 0, 0}, TRGB{255, 255, 255}};
        std::copy_n(blackAndWhite.begin(), std::min<size_t>(2, palette.size()), palette.begin());
    } else {
        QuantizeInPlace(*fPXBitmap, colorCount, palette, OnPercent());
    }
    operation.Commit();
}

void TPixolanProc::ConvertTo24Bit() {
    CheckActiveLayerBitmap();
    if (fPXBitmap->PixelFormat() != px1g)
        return;
    TOperation operation =
        BeginWholeImageProcessing({px1g}, LookupMsgWord(PXMsg_ConvertTo24bit), pxopConvertTo24Bit);
    if (!operation)
        return;
    TPXBitmap expanded;
    Expand1BitTo24(*fPXBitmap, expanded, OnPercent());
    fPXBitmap->TakePixels(expanded);
    operation.Commit();
}

int TPixolanProc::CalcImagePalette(std::span<TRGB> palette) {
    if (!PrepareProcBitmap({px24RGB}))
        return -1;
    if (palette.empty() || fPXBitmap->IsEmpty())
        return 0;
    TSelection selection = GetReSel();
    std::unique_ptr<TPXBitmap> part;
    if (selection.Active) {
        TRect r = selection.Rect;
        part = std::make_unique<TPXBitmap>(*fPXBitmap, TRect{r.Left, r.Top, r.Right - 1, r.Bottom - 1});
    }
    int found = TPXQuantizer(part ? *part : *fPXBitmap, palette, true).FoundColors();
    for (size_t i = size_t(std::max(0, found)); i < palette.size(); ++i)
        palette[i] = {255, 255, 255};
    return found;
}

void TPixolanProc::ConvertToBWOrdered() {
    TOperation operation =
        BeginWholeImageProcessing({px24RGB}, LookupMsgWord(PXMsg_Monochrome), pxopConvertToBWOrdered);
    if (!operation)
        return;
    DitherToBWOrdered(*fPXBitmap, OnPercent());
    operation.Commit();
}

int TPixolanProc::ConvertToBWThreshold(int threshold) {
    TOperation operation =
        BeginWholeImageProcessing({px24RGB}, LookupMsgWord(PXMsg_Monochrome), pxopConvertToBWThreshold);
    if (!operation)
        return -1;
    threshold = ConvertToBilevelThreshold(*fPXBitmap, threshold, OnPercent());
    operation.Commit();
    return threshold;
}

void TPixolanProc::ConvertToBW_FloydSteinberg() {
    TOperation operation =
        BeginWholeImageProcessing({px24RGB}, LookupMsgWord(PXMsg_Monochrome), pxopConvertToBW_FloydSteinberg);
    if (!operation)
        return;
    FloydSteinbergTo1Bit(*fPXBitmap, OnPercent());
    operation.Commit();
}

void TPixolanProc::ConvertToBWLocalThreshold(int windowSize, TPXThreshMode mode, int offset) {
    TOperation operation =
        BeginWholeImageProcessing({px24RGB}, LookupMsgWord(PXMsg_Monochrome), pxopConvertToBWLocalThreshold);
    if (!operation)
        return;
    LocalThresholdTo1Bit(*fPXBitmap, *fPXBitmap, windowSize, mode, offset, OnPercent());
    operation.Commit();
}

}
