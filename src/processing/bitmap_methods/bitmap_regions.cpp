// TPXBitmap: regions that take back what was drawn on them, and shapes in place of the image.

#include <algorithm>

#include "bitmap/pxgdiplus.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/colors/color_spaces.h"

namespace pixolan {

std::unique_ptr<TPXBitmap> TPXBitmap::CreateROIBitmap(TRect rect, TPXPixelFormat format,
                                                      bool performAlphaCompositing) {
    rect = {std::min(rect.Left, rect.Right), std::min(rect.Top, rect.Bottom), std::max(rect.Left, rect.Right),
            std::max(rect.Top, rect.Bottom)};
    std::unique_ptr<TPXBitmap> region;
    if (performAlphaCompositing) {
        region =
            std::make_unique<TPXBitmap>(rect.Right - rect.Left + 1, rect.Bottom - rect.Top + 1, px32RGB, 0);
    } else {
        region = std::make_unique<TPXBitmap>(*this, rect);
        if (format != pxNull)
            region->SetPixelFormat(format);
    }
    if (!fSelf)
        fSelf = std::shared_ptr<TPXBitmap>(this, [](TPXBitmap*) {});
    region->fWriteBack = [bitmap = std::weak_ptr<TPXBitmap>(fSelf), rect](TPXBitmap& drawn) {
        std::shared_ptr<TPXBitmap> target = bitmap.lock();
        if (!target)
            return;
        if (drawn.PixelFormat() == px32RGB) {
            bool hadAlpha = target->HasAlphaChannel();
            target->MergeWithAlpha(drawn, rect.Left, rect.Top, -1, -1, 255, rfNone, pxlNormal, false);
            if (!hadAlpha)
                target->RemoveAlphaChannel();
        } else {
            drawn.SetPixelFormat(target->PixelFormat());
            drawn.CopyRectTo(*target, std::max(0, -rect.Left), std::max(0, -rect.Top), std::max(0, rect.Left),
                             std::max(0, rect.Top), drawn.Width(), drawn.Height(), true);
        }
    };
    return region;
}

std::unique_ptr<TPXCanvas> TPXBitmap::CreateROICanvas(const TRect& rect, bool antiAlias, bool useGDIPlus,
                                                      bool performAlphaCompositing) {
    std::shared_ptr<TPXBitmap> region = CreateROIBitmap(rect, px24RGB, performAlphaCompositing);
    auto canvas = std::make_unique<TPXCanvas>(region->Canvas(), antiAlias, useGDIPlus);
    canvas->SetOwner(region.get());
    canvas->SetROIBitmap(region);
    canvas->Translate(-std::min(rect.Left, rect.Right), -std::min(rect.Top, rect.Bottom));
    if (performAlphaCompositing)
        canvas->SetCompositingMode(pxCompositingModeSourceCopy, pxCompositingQualityHighQuality);
    return canvas;
}

std::unique_ptr<TPXCanvas> TPXBitmap::CreateROICanvas(bool antiAlias, bool useGDIPlus,
                                                      bool performAlphaCompositing) {
    return CreateROICanvas({0, 0, Width() - 1, Height() - 1}, antiAlias, useGDIPlus, performAlphaCompositing);
}

void TPXBitmap::SetCanvasCurrentAlpha(int value) {
    if (fCanvasCurrentAlpha == -1) {
        SetPixelFormat(px8g);
        SetLocation(pxTBitmap);
    }
    if (value != -1) {
        TColor gray = RGB(value, value, value);
        Canvas().Pen().SetColor(gray);
        Canvas().Brush().SetColor(gray);
    }
    fCanvasCurrentAlpha = value;
    Changed();
}

void TPXBitmap::FillWithShape(TPXShape shape, int width, int height, TColor borderColor, int borderWidth,
                              TColor fillColor, bool alphaFill, bool usePreferedAR, int margins,
                              double opacity) {
    constexpr TColor randomColor = TColor(-1), cutOut = TColor(-2);
    if (width <= 0)
        width = Width();
    if (height <= 0)
        height = Height();
    if (width <= 0 || height <= 0)
        return;
    if (fillColor == cutOut && !fIsAlpha) {
        TPXBitmap& alpha = *AlphaChannel();
        alpha.Fill(0);
        alpha.FillWithShape(shape, 0, 0, clNone, 0, clWhite, false, usePreferedAR, margins, opacity);
        alpha.SetPixelFormat(px8g);
        SyncAlphaChannel();
        return;
    }
    if (alphaFill)
        Allocate(width, height, px32RGB, 0xFFFFFF);
    else
        Allocate(width, height, px24RGB, fIsAlpha ? clBlack : clWhite);
    if (alphaFill)
        PXCanvas().SetCompositingMode(pxCompositingModeSourceOver);

    TPXFrameStyle figure;
    figure.Shape = shape;
    figure.Border.Color = borderColor == randomColor ? RandomColor(true) : borderColor;
    figure.Border.Width = borderWidth;
    figure.Border.Opacity = opacity;
    figure.Fill.Color = fillColor == randomColor ? RandomColor(true) : fillColor;
    figure.Fill.Opacity = opacity;
    PXCanvas().AdvancedDrawShape(margins, margins, width - 2 * margins, height - 2 * margins, figure,
                                 usePreferedAR);
    if (alphaFill)
        SynchronizeRGBA(true, true);
    else if (!fIsAlpha)
        RemoveAlphaChannel();
    Changed();
    UpdateOwner(pxurImageEdited);
}

}
