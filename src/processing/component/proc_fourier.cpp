// TPixolanProc: the Fourier transform.

#include <algorithm>

#include "foundation/pxwords.h"
#include "processing/pixolanproc.h"
#include "processing/pxfft.h"
#include "processing/resample/resampling.h"
#include "processing/rows/allocation.h"

namespace pixolan {

// Returns a transform that the caller owns, or null if the analysis can't begin. The picture is
// only read: a new size is applied to a copy.
std::unique_ptr<TPXFtImage> TPixolanProc::FTCreateImage(TPXFtImageType imageType, int newWidth,
                                                        int newHeight) {
    TAnalysis analysis = BeginWholeImageAnalysis({px24RGB});
    if (!analysis)
        return nullptr;
    const TPXBitmap& image = analysis.Bitmap();
    TPXBitmap stretched;
    // A negative side means "not given". With both negative the picture is used as it is; 256 and
    // -5 are passed on as 256 and -1, which leaves the height to CalcResampleSize.
    if ((newWidth >= 0 || newHeight >= 0) && !image.IsEmpty()) {
        const TSize size = CalcResampleSize({std::max(newWidth, -1), std::max(newHeight, -1)},
                                            {image.Width(), image.Height()}, false);
        AllocateBitmap(stretched, size.Width, size.Height, px24RGB);
        ResampleNearest(image, stretched);
    }
    auto transform = std::make_unique<TPXFtImage>();
    // The returned transform outlives this call, so it is given the event itself, or an empty one
    // if OwnProgress() is unset.
    transform->OnProgress = OwnProgress() ? OnProgress : TPXProgressEvent();
    // The copy is still empty if no size was asked for, and then the picture itself is
    // transformed.
    transform->BuildFT(stretched.IsEmpty() ? image : stretched, imageType);
    // Comes after BuildFT, which may still be reading the analysed bitmap.
    analysis.Commit();
    return transform;
}

void TPixolanProc::FTConvertFrom(TPXFtImage& transform) {
    ProcessWholeImage({}, {}, pxopNoUndo, [&](TPXBitmap& bitmap) { transform.BuildBitmap(bitmap); });
}

void TPixolanProc::FTDisplayFrom(TPXFtImage& transform) {
    ProcessWholeImage({}, {}, pxopNoUndo, [&](TPXBitmap& bitmap) { transform.GetFTImage(bitmap); });
}

void TPixolanProc::FTClearZone(int x1, int y1, int x2, int y2, bool grayScale) {
    Process({px24RGB}, PXMsg_FtClearZone, pxopFTClearZone, [&](TPXBitmap& image, const TRect&) {
        TPXFtImage transform;
        transform.OnProgress = OwnProgress();
        transform.BuildFT(image, grayScale ? pxitGrayscale : pxitRGB);
        const int side = transform.ComplexWidth();
        // The corners are given in the coordinates of the displayed transform, whose side is
        // worked out from the picture's size and can differ from the transform's own side.
        const int shownSide =
            TPXFtImage::CalcFFTImageSize(TPXFtImage::CalcSuitableSourceSize({image.Width(), image.Height()}));
        // With a side of 512 and a shown side of 256, 100 becomes 200, and 300 becomes 600, which
        // is cut to 511. The product is formed in 64 bits so that large coordinates don't
        // overflow.
        auto scaled = [&](int64_t shown) {
            return int(std::clamp<int64_t>(shown * side / shownSide, 0, side - 1));
        };
        transform.ClearZone(scaled(x1), scaled(y1), scaled(x2), scaled(y2));
        transform.BuildBitmap(image);
    });
}

}
