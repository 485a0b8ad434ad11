// TPixolanProc: fewer colours, black and white.

#include <algorithm>

#include "bitmap/neurquant.h"
#include "foundation/pxwords.h"
#include "platform/text/text.h"
#include "processing/component/selection_box.h"
#include "processing/convert/bilevel.h"
#include "processing/convert/color_reduction.h"
#include "processing/filters/hidden_colors.h"
#include "processing/pixolanproc.h"
#include "processing/rows/bands.h"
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
    const QString caption = FormatText(LookupMsgWord(PXMsg_ConvertToXColors), colorCount);
    ProcessWholeImage({px24RGB}, caption, pxopConvertToColors, [&](TPXBitmap& bitmap) {
        SpreadVisibleColors(bitmap);
        if (colorCount < 3) {
            ConvertToBlackAndWhite(bitmap, method, OnPercent());
        } else if (method == pxDithering && colorCount <= 256) {
            TPXBitmap dithered;
            DitherToPalette(bitmap, dithered, colorCount);
            if (bitmap.Location() == pxTBitmap)
                dithered.SetPixelFormat(px24RGB);
            bitmap.AssignImage(std::as_const(dithered));
        } else {
            QuantizeInPlace(bitmap, colorCount, {}, OnPercent());
        }
    });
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
    // A view can give up its TBitmap. A caller's TBitmap stays attached and can't hold these formats.
    const bool outgrowsBitmap = !fView && fPXBitmap->EncapsulatedFromTBitmap() &&
                                (format == px16g || format == pxCMYK || format == px48RGB);
    const bool possible = AcceptsFormat(allowed) && format != pxNull && format != px32f &&
                          format != pxCIELab && !outgrowsBitmap;
    if (!possible || checkOnly || fPXBitmap->IsEmpty())
        return possible;
    TOperation operation = BeginWholeImageProcessing(allowed, PXMsg_ConvertToPalette, code);
    if (!operation)
        return false;
    TPXBitmap converted;
    ConvertWithPalette(*fPXBitmap, converted, format, palette, dither, OnPercent());
    CheckLegacyBitmap(format);
    CurrentBitmap()->AssignImage(std::as_const(converted));
    fPXBitmap->SetBlackValue(0); // the pixels now look as they did through the window
    fPXBitmap->SetWhiteValue(0);
    operation.Commit();
    return true;
}

void TPixolanProc::ConvertToPalette(int colorCount, std::span<TRGB> palette, TPXDitherMethod method) {
    if (colorCount <= 0 || colorCount > MaxPaletteColors)
        return;
    ProcessWholeImage({px24RGB}, PXMsg_ConvertToPalette, pxopConvertToPalette, [&](TPXBitmap& bitmap) {
        SpreadVisibleColors(bitmap);
        if (colorCount < 3) {
            ConvertToBlackAndWhite(bitmap, method, OnPercent());
            constexpr std::array<TRGB, 2> blackAndWhite{TRGB{0, 0, 0}, TRGB{255, 255, 255}};
            std::copy_n(blackAndWhite.begin(), std::min<size_t>(2, palette.size()), palette.begin());
        } else {
            QuantizeInPlace(bitmap, colorCount, palette, OnPercent());
        }
    });
}

void TPixolanProc::ConvertTo24Bit() {
    CheckActiveLayerBitmap();
    if (fPXBitmap->PixelFormat() != px1g)
        return;
    ProcessWholeImage({px1g}, PXMsg_ConvertTo24bit, pxopConvertTo24Bit, [&](TPXBitmap& bitmap) {
        TPXBitmap expanded;
        Expand1BitTo24(bitmap, expanded, OnPercent());
        bitmap.TakePixels(expanded);
    });
}

int TPixolanProc::CalcImagePalette(std::span<TRGB> palette) {
    const TAnalysis analysis = BeginImageAnalysis({px24RGB});
    if (!analysis)
        return -1;
    const TPXBitmap& bitmap = analysis.Bitmap();
    if (palette.empty() || bitmap.IsEmpty())
        return 0;
    std::unique_ptr<TPXBitmap> part;
    if (analysis.Region() != WholeBitmap(bitmap))
        part = CopyOfBox(bitmap, analysis.Region());
    int found = TPXQuantizer(*WithVisibleColors(part ? *part : bitmap), palette, true).FoundColors();
    for (size_t i = size_t(std::max(0, found)); i < palette.size(); ++i)
        palette[i] = {255, 255, 255};
    return found;
}

void TPixolanProc::ConvertToBWOrdered() {
    ProcessWholeImage({px24RGB}, PXMsg_Monochrome, pxopConvertToBWOrdered,
                      [&](TPXBitmap& bitmap) { DitherToBWOrdered(bitmap, OnPercent()); });
}

int TPixolanProc::ConvertToBWThreshold(int threshold) {
    int used = -1;
    ProcessWholeImage({px24RGB}, PXMsg_Monochrome, pxopConvertToBWThreshold, [&](TPXBitmap& bitmap) {
        used = ConvertToBilevelThreshold(bitmap, threshold, OnPercent());
    });
    return used;
}

void TPixolanProc::ConvertToBW_FloydSteinberg() {
    ProcessWholeImage({px24RGB}, PXMsg_Monochrome, pxopConvertToBW_FloydSteinberg,
                      [&](TPXBitmap& bitmap) { FloydSteinbergTo1Bit(bitmap, OnPercent()); });
}

void TPixolanProc::ConvertToBWLocalThreshold(int windowSize, TPXThreshMode mode, int offset) {
    ProcessWholeImage({px24RGB}, PXMsg_Monochrome, pxopConvertToBWLocalThreshold, [&](TPXBitmap& bitmap) {
        SpreadVisibleColors(bitmap);
        LocalThresholdTo1Bit(bitmap, bitmap, windowSize, mode, offset, OnPercent());
    });
}

}
