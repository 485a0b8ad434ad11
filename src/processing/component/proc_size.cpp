// TPixolanProc: resampling and the size of the canvas.

#include "foundation/pxwords.h"
#include "platform/text/text.h"
#include "processing/component/processed_view.h"
#include "processing/geometry/cropping.h"
#include "processing/pixolanproc.h"
#include "processing/resample/resampling.h"
#include "processing/rows/allocation.h"

namespace pixolan {

// Changes the number of pixels, either by resampling the picture or by enlarging or cropping the
// canvas around it. Each method first works out the new size and gives up early where nothing
// would change, before a snapshot is taken. The changes then run through ProcessAmongLayers, which
// also lets the view place the picture anew. ResampleTo is the exception: it only reads the image,
// as an analysis, and writes into the caller's bitmap.
void TPixolanProc::Resample(int newWidth, int newHeight, TResampleFilter filter, bool maintainAspectRatio) {
    if (!PrepareProcBitmap({}) || fPXBitmap->IsEmpty() || (newWidth < 0 && newHeight < 0))
        return;
    TSize old{fPXBitmap->Width(), fPXBitmap->Height()};
    TSize size = CalcResampleSize({newWidth, newHeight}, old, maintainAspectRatio);
    // An unchanged size ends here, without an undo step or events.
    if (size == old)
        return;
    ProcessAmongLayers(
        PXMsg_ResizeImage, pxopResample,
        [&](TPXBitmap& bitmap) { ResampleBitmapInPlace(bitmap, size, filter, OnPercent()); }, Resized(),
        pxtResampling);
}

void TPixolanProc::Resample(double scaleBy, TResampleFilter filter) {
    CheckActiveLayerBitmap();
    // An image of 100 by 60 scaled by 1.5 is resampled to 150 by 90. Factors of 0 or less are
    // ignored.
    if (!fPXBitmap->IsEmpty() && scaleBy > 0)
        Resample(RoundCoordinate(fPXBitmap->Width() * scaleBy),
                 RoundCoordinate(fPXBitmap->Height() * scaleBy), filter);
}

void TPixolanProc::ResampleTo(TPXBitmap& target, int targetWidth, int targetHeight, TResampleFilter filter,
                              bool maintainAspectRatio) {
    // One negative size is let through to CalcResampleSize, but not two, as nothing would then
    // determine the result.
    if (!PrepareProcBitmap({}) || fPXBitmap->IsEmpty() || (targetWidth < 0 && targetHeight < 0))
        return;
    // Measures the whole image, whatever the selection, and takes no undo snapshot.
    TAnalysis analysis = BeginWholeImageAnalysis({}, pxtResampling);
    const TPXBitmap& image = analysis.Bitmap();
    TSize size =
        CalcResampleSize({targetWidth, targetHeight}, {image.Width(), image.Height()}, maintainAspectRatio);
    // The target gets its final size and the image's format first, as ResampleBitmap is given no
    // size of its own.
    AllocateBitmap(target, size.Width, size.Height, image.PixelFormat());
    ResampleBitmap(image, target, filter, OnPercent());
    // Comes after the last use of image, because Commit gives up the operation's bitmap. It fires
    // OnFinishWork but doesn't report an edit.
    analysis.Commit();
}

void TPixolanProc::ImageResize(int newWidth, int newHeight, TPXHAlign horizAlign, TPXVAlign vertAlign,
                               int fillAlpha, TColor background) {
    if (newWidth <= 0 || newHeight <= 0 || !PrepareProcBitmap({}) ||
        (newWidth == fPXBitmap->Width() && newHeight == fPXBitmap->Height()))
        return;
    // An image of 1 by 1 counts as empty, one of 1 by 5 doesn't.
    const bool isEmpty = fPXBitmap->Width() < 2 && fPXBitmap->Height() < 2;
    // Worked out before the operation, while the image still has its old size. If the picture
    // lands at 20, 10 on the new canvas, FramedAt gets -20, -10, the canvas's corner as seen from
    // the picture.
    const TPoint place =
        isEmpty ? TPoint() : PlaceOnCanvas(*fPXBitmap, {newWidth, newHeight}, horizAlign, vertAlign);
    ProcessAmongLayers(
        FormatText(LookupMsgWord(PXMsg_ResizeCanvasXX), newWidth, newHeight), pxopImageResize,
        [&](TPXBitmap& bitmap) {
            if (background == pxBackgroundColor)
                background = Background();
            if (isEmpty) {
                // An empty image gives way to a new canvas, so its own pixel doesn't show.
                TPXPixelFormat format = bitmap.PixelFormat() == pxNull ? px24RGB : bitmap.PixelFormat();
                AllocateBitmap(bitmap, newWidth, newHeight, format, background, fillAlpha);
            } else {
                bitmap.Resize(newWidth, newHeight, background, fillAlpha, horizAlign, vertAlign);
            }
        },
        FramedAt({double(-place.X), double(-place.Y)}));
}

void TPixolanProc::ImageResizeBorders(int addLeft, int addTop, int addRight, int addBottom, int fillAlpha,
                                      TColor background) {
    if (!PrepareProcBitmap({}) || (addLeft == 0 && addTop == 0 && addRight == 0 && addBottom == 0))
        return;
    // Negative amounts crop: a width of 100 with 10 on the left and 20 on the right becomes 130,
    // with -10 and -20 it becomes 70.
    int width = addLeft + fPXBitmap->Width() + addRight, height = addTop + fPXBitmap->Height() + addBottom;
    // ImageResize replaces such an image by a new canvas. Its own pixel still counts in the size,
    // so 1 with 10 on both sides gives 21.
    if (fPXBitmap->Width() < 2 && fPXBitmap->Height() < 2) {
        ImageResize(width, height, pxhLeft, pxvTop, fillAlpha, background);
        return;
    }
    // Adding 10 on the left puts the new corner at -10 as seen from the old picture, so the
    // picture keeps its place among the layers.
    ProcessAmongLayers(
        FormatText(LookupMsgWord(PXMsg_ResizeCanvasXX), width, height), pxopImageResize,
        [&](TPXBitmap& bitmap) {
            bitmap.ResizeBorders(addLeft, addTop, addRight, addBottom,
                                 background == pxBackgroundColor ? Background() : background, fillAlpha);
        },
        FramedAt({double(-addLeft), double(-addTop)}));
}

}
