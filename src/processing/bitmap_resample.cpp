// Copies of an image at other sizes.
#include "bitmap/pxxBitmaps.h"
#include "foundation/fitting.h"
#include "platform/bitmap.h"
#include "processing/resampling.h"

namespace pixolan {

// The result is this bitmap itself if it already matches, otherwise a copy owned by this bitmap. A
// later call may replace that copy, so don't hold on to the reference.
TPXBitmap& TPXBitmap::GetAtSize(int width, int height, TPXPixelFormat format, bool recreate,
                                bool applyFilter) {
    if (IsSize(width, height, format))
        return *this;
    if (!recreate && fTempPXBitmap && fTempPXBitmap->IsSize(width, height, format))
        return *fTempPXBitmap;
    fTempPXBitmap = std::make_unique<TPXBitmap>(*this);
    if (format != pxNull)
        fTempPXBitmap->SetPixelFormat(format);
    TResampleFilter filter = fTempPXBitmap->PixelFormat() == px8g ? rfBicubic : rfFastLinear;
    fTempPXBitmap->Resample(width, height, applyFilter ? filter : rfNone);
    return *fTempPXBitmap;
}

// The scaled size is used while it is narrower than the fitted one. A 4000 x 3000 image with
// limits of 800 x 600 gives 400 x 300 at scale 0.1, but 800 x 600 at scale 0.5.
TBitmap& TPXBitmap::GetAsTempBitmap(int id, int maxWidth, int maxHeight, double scale) {
    TSize fit{Width(), Height()};
    if (maxWidth > 0 && maxHeight > 0)
        fit = CalcFitSize(fit, {maxWidth, maxHeight}, false, false);
    TSize size{RoundCoordinate(Width() * scale), RoundCoordinate(Height() * scale)};
    if (size.Width >= fit.Width)
        size = fit;
    // The kept bitmap is reused as long as both the id and the size match.
    if (!fTempBitmap || id != fTempBitmapID || fTempBitmap->Width() != size.Width ||
        fTempBitmap->Height() != size.Height) {
        fTempBitmap = std::make_shared<TBitmap>();
        fTempBitmapID = id;
        AssignTo(*fTempBitmap, -size.Width, -size.Height);
    }
    return *fTempBitmap;
}

void TPXBitmap::Resample(int newWidth, int newHeight, TResampleFilter filter, bool maintainAspectRatio,
                         bool shrinkOnly) {
    if (IsEmpty() || (newWidth == Width() && newHeight == Height()))
        return;
    TSize size = CalcResampleSize({newWidth, newHeight}, {Width(), Height()}, maintainAspectRatio);
    // With `shrinkOnly` both sides must get smaller: an 800 x 600 image with a computed size of
    // 400 x 600 is not resampled. `Changed` is still called then.
    if (!shrinkOnly || (size.Width < Width() && size.Height < Height())) {
        // Holds the colour profile during the resampling, so that it can be put back whatever
        // happens to the field meanwhile.
        std::shared_ptr<TPXICC> profile = fColorProfile;
        auto report = [this](int percent) { OnProgress(this, percent); };
        ResampleBitmapInPlace(*this, size, filter, OnProgress ? TPercentEvent(report) : TPercentEvent());
        fColorProfile = profile;
    }
    Changed();
}

void TPXBitmap::Resample(double scaleBy, TResampleFilter filter) {
    if (!IsEmpty() && scaleBy != 0)
        Resample(RoundCoordinate(Width() * scaleBy), RoundCoordinate(Height() * scaleBy), filter);
}

}
