// Whole bitmaps in another profile.
#include <optional>

#include "bitmap/color_profile/icc.h"
#include "bitmap/pxxBitmaps.h"

namespace pixolan {

namespace {

// The default covers pxcmsRGB, pxcmsBGR, pxcmsYCBCR and pxcmsCIELab, which take 24 bits a pixel.
constexpr int BitsOf(TPXCMSColorSpace format) {
    switch (format) {
    case pxcmsGray8:
        return 8;
    case pxcmsGray16:
        return 16;
    case pxcmsCMYK:
        return 32;
    case pxcmsCMYK6:
    case pxcmsRGB48:
    case pxcmsRGB48_SE:
        return 48;
    default:
        return 24;
    }
}

std::optional<TPXCMSColorSpace> FormatOf(TPXPixelFormat format) {
    switch (format) {
    case px8g:
        return pxcmsGray8;
    case px16g:
        return pxcmsGray16;
    case px24RGB:
        return pxcmsBGR;
    case pxCMYK:
        return pxcmsCMYK;
    case px48RGB:
        return pxcmsRGB48;
    case pxCIELab:
        return pxcmsCIELab;
    default:
        return std::nullopt;
    }
}

// Returns pxNull for a format that no bitmap has.
TPXPixelFormat PixelFormatOf(TPXCMSColorSpace format) {
    // Searching through FormatOf keeps both directions in step. A pixel format added there has to
    // join this list as well.
    for (const TPXPixelFormat candidate : {px8g, px16g, px24RGB, pxCMYK, px48RGB, pxCIELab})
        if (FormatOf(candidate) == format)
            return candidate;
    return pxNull;
}

}

bool TPXICC::Apply(TPXBaseBitmap& source, TPXCMSColorSpace sourceFormat, TPXBaseBitmap& destination,
                   TPXCMSColorSpace destinationFormat, const TPXICC& destinationProfile) {
    // The cheap test of the pixel size comes first, so a bitmap that doesn't fit its format costs
    // no transform.
    if (source.BitCount() != BitsOf(sourceFormat) ||
        !InitTransform(destinationProfile, sourceFormat, destinationFormat))
        return false;
    const bool isEmpty = destination.Width() == 0 || destination.Height() == 0;
    // InitTransform has already refused formats that IsOutput doesn't list, and the rest all have
    // a pixel format, so pxNull is not passed here.
    if (isEmpty && !destination.Allocate(source.Width(), source.Height(), PixelFormatOf(destinationFormat)))
        return false;
    if (destination.BitCount() != BitsOf(destinationFormat))
        return false;
    if (&source != &destination) {
        destination.SetWidth(source.Width());
        destination.SetHeight(source.Height());
    }
    // A source without rows leaves this false, so the result is true only when at least one row
    // was converted.
    bool isDone = false;
    for (int y = 0; y < source.Height(); ++y) {
        isDone = Transform(destinationProfile, sourceFormat, destinationFormat, source.GetScanline(y),
                           destination.GetScanline(y), source.Width());
        if (!isDone)
            break;
    }
    return isDone;
}

bool TPXICC::Apply2(TPXBaseBitmap& bitmap, TPXCMSColorSpace sourceFormat, TPXCMSColorSpace destinationFormat,
                    const TPXICC& destinationProfile) {
    // A bitmap with pixels keeps its pixel size here, so both formats need the same number of
    // bits. BGR to Lab is 24 to 24 and can work, while BGR to CMYK is 24 to 32 and gives false.
    return Apply(bitmap, sourceFormat, bitmap, destinationFormat, destinationProfile);
}

bool TPXICC::ConvertBitmap(TPXBaseBitmap& bitmap, TPXPixelFormat destPixelFormat, const TPXICC& destProfile) {
    std::optional<TPXCMSColorSpace> from = FormatOf(bitmap.PixelFormat()), to = FormatOf(destPixelFormat);
    if (!from || !to)
        return false;
    // The rows go to a second bitmap, so the formats may differ in size and a failure leaves the
    // given bitmap as it was.
    TPXBitmap converted;
    bool isDone = converted.Allocate(bitmap.Width(), bitmap.Height(), destPixelFormat);
    for (int y = 0; isDone && y < bitmap.Height(); ++y)
        isDone = Transform(destProfile, *from, *to, bitmap.GetScanline(y), converted.GetScanline(y),
                           bitmap.Width());
    if (isDone)
        bitmap.AssignImage(converted);
    // This comes after the last row, since each call of Transform in the loop reuses what the
    // first one made.
    FreeTransform();
    return isDone;
}

}
