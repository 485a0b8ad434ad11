// TPixolanProc: resampling and the size of the canvas.

#include "foundation/pxwords.h"
#include "platform/text/text.h"
#include "processing/pixolanproc.h"
#include "processing/resample/resampling.h"

namespace pixolan {

void TPixolanProc::Resample(int newWidth, int newHeight, TResampleFilter filter, bool maintainAspectRatio) {
    if (!PrepareProcBitmap({}) || fPXBitmap->IsEmpty() || (newWidth < 0 && newHeight < 0))
        return;
    TSize old{fPXBitmap->Width(), fPXBitmap->Height()};
    TSize size = CalcResampleSize({newWidth, newHeight}, old, maintainAspectRatio);
    if (size == old)
        return;
    SaveImageUndo(LookupMsgWord(PXMsg_ResizeImage), pxopResample);
    SetProgressTask(pxtResampling);
    ResampleBitmapInPlace(*fPXBitmap, size, filter, OnPercent());
    FinishImage();
}

void TPixolanProc::Resample(double scaleBy, TResampleFilter filter) {
    CheckActiveLayerBitmap();
    if (!fPXBitmap->IsEmpty() && scaleBy > 0)
        Resample(RoundCoordinate(fPXBitmap->Width() * scaleBy),
                 RoundCoordinate(fPXBitmap->Height() * scaleBy), filter);
}

void TPixolanProc::ResampleTo(TPXBitmap& target, int targetWidth, int targetHeight, TResampleFilter filter,
                              bool maintainAspectRatio) {
    if (!PrepareProcBitmap({}) || fPXBitmap->IsEmpty() || (targetWidth < 0 && targetHeight < 0))
        return;
    SetProgressTask(pxtResampling);
    TSize size = CalcResampleSize({targetWidth, targetHeight}, {fPXBitmap->Width(), fPXBitmap->Height()},
                                  maintainAspectRatio);
    if (!target.Allocate(size.Width, size.Height, fPXBitmap->PixelFormat()))
        throw std::bad_alloc();
    ResampleBitmap(*fPXBitmap, target, filter, OnPercent());
    DoFinishWork();
}

void TPixolanProc::ImageResize(int newWidth, int newHeight, TPXHAlign horizAlign, TPXVAlign vertAlign,
                               int fillAlpha, TColor background) {
    if (newWidth <= 0 || newHeight <= 0 || !PrepareProcBitmap({}) ||
        (newWidth == fPXBitmap->Width() && newHeight == fPXBitmap->Height()))
        return;
    SaveImageUndo(FormatText(LookupMsgWord(PXMsg_ResizeCanvasXX), newWidth, newHeight), pxopImageResize);
    if (background == pxBackgroundColor)
        background = Background();
    if (fPXBitmap->Width() < 2 && fPXBitmap->Height() < 2) {
        // A new canvas: what the empty image held doesn't show on it.
        TPXPixelFormat format = fPXBitmap->PixelFormat() == pxNull ? px24RGB : fPXBitmap->PixelFormat();
        if (!fPXBitmap->Allocate(newWidth, newHeight, format, background, fillAlpha))
            throw std::bad_alloc();
    } else {
        fPXBitmap->Resize(newWidth, newHeight, background, fillAlpha, horizAlign, vertAlign);
    }
    FinishImage();
}

void TPixolanProc::ImageResizeBorders(int addLeft, int addTop, int addRight, int addBottom, int fillAlpha,
                                      TColor background) {
    if (!PrepareProcBitmap({}) || (addLeft == 0 && addTop == 0 && addRight == 0 && addBottom == 0))
        return;
    int width = addLeft + fPXBitmap->Width() + addRight, height = addTop + fPXBitmap->Height() + addBottom;
    if (fPXBitmap->Width() < 2 && fPXBitmap->Height() < 2) {
        ImageResize(width, height, pxhLeft, pxvTop, fillAlpha, background);
        return;
    }
    SaveImageUndo(FormatText(LookupMsgWord(PXMsg_ResizeCanvasXX), width, height), pxopImageResize);
    fPXBitmap->ResizeBorders(addLeft, addTop, addRight, addBottom,
                             background == pxBackgroundColor ? Background() : background, fillAlpha);
    FinishImage();
}

}
