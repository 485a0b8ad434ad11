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

// The whole image in px24RGB, after an undo entry; false when the format is refused.
bool TPixolanProc::BeginConversion(TMsgLanguageWords caption, int operation) {
    return BeginConversion(LookupMsgWord(caption), operation);
}

bool TPixolanProc::BeginConversion(const QString& caption, int operation) {
    CheckActiveLayerBitmap();
    if (!AcceptsFormat({px24RGB}))
        return false;
    SaveImageUndo(caption, operation);
    SetProgressTask(pxtProcessing);
    return PrepareProcBitmap({px24RGB});
}

void TPixolanProc::ConvertTo(int colorCount, TPXDitherMethod method) {
    if (colorCount > MaxPaletteColors ||
        !BeginConversion(FormatText(LookupMsgWord(PXMsg_ConvertToXColors), colorCount), pxopConvertToColors))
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
    FinishImage();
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
                                   bool checkOnly, int operation) {
    constexpr TPXPixelFormats allowed{px1g, px8p, px8g, px16g, px24RGB, pxCMYK, px48RGB};
    CheckActiveLayerBitmap();
    bool possible = AcceptsFormat(allowed) && format != pxNull && format != px32f && format != pxCIELab;
    if (!possible || checkOnly || fPXBitmap->IsEmpty())
        return possible;
    SaveImageUndo(LookupMsgWord(PXMsg_ConvertToPalette), operation);
    SetProgressTask(pxtProcessing);
    PrepareProcBitmap(allowed);
    TPXBitmap converted;
    ConvertWithPalette(*fPXBitmap, converted, format, palette, dither, OnPercent());
    CheckLegacyBitmap(format);
    CurrentBitmap()->AssignImage(std::as_const(converted));
    FinishImage();
    return true;
}

void TPixolanProc::ConvertToPalette(int colorCount, std::span<TRGB> palette, TPXDitherMethod method) {
    if (colorCount <= 0 || colorCount > MaxPaletteColors ||
        !BeginConversion(PXMsg_ConvertToPalette, pxopConvertToPalette))
        return;
    if (colorCount < 3) {
        ConvertToBlackAndWhite(*fPXBitmap, method, OnPercent());
        constexpr std::array<TRGB, 2> blackAndWhite{TRGB{0, 0, 0}, TRGB{255, 255, 255}};
        std::copy_n(blackAndWhite.begin(), std::min<size_t>(2, palette.size()), palette.begin());
    } else {
        QuantizeInPlace(*fPXBitmap, colorCount, palette, OnPercent());
    }
    FinishImage();
}

void TPixolanProc::ConvertTo24Bit() {
    CheckActiveLayerBitmap();
    if (fPXBitmap->PixelFormat() != px1g)
        return;
    SaveImageUndo(LookupMsgWord(PXMsg_ConvertTo24bit), pxopConvertTo24Bit);
    SetProgressTask(pxtProcessing);
    TPXBitmap expanded;
    Expand1BitTo24(*fPXBitmap, expanded, OnPercent());
    fPXBitmap->TakePixels(expanded);
    FinishImage();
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
    if (!BeginConversion(PXMsg_Monochrome, pxopConvertToBWOrdered))
        return;
    DitherToBWOrdered(*fPXBitmap, OnPercent());
    FinishImage();
}

int TPixolanProc::ConvertToBWThreshold(int threshold) {
    if (!BeginConversion(PXMsg_Monochrome, pxopConvertToBWThreshold))
        return -1;
    threshold = ConvertToBilevelThreshold(*fPXBitmap, threshold, OnPercent());
    FinishImage();
    return threshold;
}

void TPixolanProc::ConvertToBW_FloydSteinberg() {
    if (!BeginConversion(PXMsg_Monochrome, pxopConvertToBW_FloydSteinberg))
        return;
    FloydSteinbergTo1Bit(*fPXBitmap, OnPercent());
    FinishImage();
}

void TPixolanProc::ConvertToBWLocalThreshold(int windowSize, TPXThreshMode mode, int offset) {
    if (!BeginConversion(PXMsg_Monochrome, pxopConvertToBWLocalThreshold))
        return;
    LocalThresholdTo1Bit(*fPXBitmap, *fPXBitmap, windowSize, mode, offset, OnPercent());
    FinishImage();
}

}
