/*
 * Encodes a bitmap as a JPEG file through an engine that follows libjpeg's order of calls.
 * JpegWriteStreamEx flattens the picture if necessary, then sets colours and encoding, and writes
 * markers and rows. ChooseColors has to come before ChooseEncoding, because it loads defaults that
 * the latter changes, and markers belong between the start of compression and the first row.
 * WriteMarkers and WriteRows both ask ProfileOfInks, so that the embedded profile is the one used
 * for converting the inks. Writing also changes the marker list in params.
 */
#include <algorithm>
#include <limits>

#include "bitmap/metadata/meta_lists.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/color_conversion.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/jpeg/jpeg_engine.h"
#include "codecs/jpeg/jpeg_markers.h"
#include "codecs/picture_form.h"
#include "codecs/row_progress.h"
#include "foundation/pxsettings.h"
#include "params/exif/resolution_unit.h"
#include "params/io_params.h"

namespace pixolan {

static void ChooseColors(TPXGenericJPEG& engine, TIOJPEGColorspace colorSpace) {
    struct TColors {
        PXJ_COLOR_SPACE Rows;
        int Components;
        PXJ_COLOR_SPACE File;
    };
    // Indexed by TIOJPEGColorspace, so the order must follow that enumeration. Larger values are
    // written as YCbCr.
    static constexpr TColors colors[] = {{PXJCS_RGB, 3, PXJCS_RGB},
                                         {PXJCS_RGB, 3, PXJCS_GRAYSCALE},
                                         {PXJCS_RGB, 3, PXJCS_YCbCr},
                                         {PXJCS_CMYK, 4, PXJCS_CMYK},
                                         {PXJCS_CMYK, 4, PXJCS_YCCK}};
    const TColors& chosen = colors[colorSpace <= ioJPEG_YCbCrK ? colorSpace : ioJPEG_YCbCr];
    engine.Comp_SetInColorSpace(chosen.Rows);
    engine.Comp_SetInputComponents(chosen.Components);
    // As in libjpeg, the defaults depend on the colour space of the input and include one for the
    // file, so this call has to stand between the two.
    engine.Comp_SetDefaults();
    engine.Comp_SetColorSpace(chosen.File);
}

static bool Fits(int dpi) {
    return dpi <= std::numeric_limits<uint16_t>::max();
}

// The header has whole numbers, which are close enough to 299.72, but too far from 72.5.
static bool IsNearlyWhole(double dpi) {
    // 299.72 is 0.28 away from 300, which is less than 299.72 / 500 = 0.6. 72.5 is 0.5 away from
    // 73, which is more than 0.145.
    return std::abs(dpi - std::round(dpi)) < dpi / 500;
}

// An RGB file gets no JFIF header that could hold the resolution: libjpeg adds one by itself for
// gray and YCbCr, and ChooseEncoding requests it for inks. A mere shape needn't be whole, since
// WriteResolution scales it.
bool JpegHeaderTellsDpi(const TIOParams& params) {
    const bool isOnlyShape = params.EXIF_ResolutionUnit == ruNone;
    return params.JPEG_ColorSpace != ioJPEG_RGB && Fits(std::max(params.DpiX(), params.DpiY())) &&
           (isOnlyShape || (IsNearlyWhole(params.ExactDpiX()) && IsNearlyWhole(params.ExactDpiY())));
}

static void WriteResolution(TPXGenericJPEG& engine, const TIOParams& params) {
    constexpr uint8_t OnlyShape = 0, DotsPerInch = 1;
    constexpr double MostOfShape = 60; // larger numbers would be taken for a resolution
    const double x = params.ExactDpiX(), y = params.ExactDpiY(), most = std::max(x, y);
    // A resolution that doesn't fit into 16 bits is written as the shape 1 : 1. Without a unit,
    // 300 x 150 becomes 60 x 30. Equal values, even two zeros, count as square and so avoid the
    // division by most.
    const bool fits = Fits(int(most)), isTold = fits && params.EXIF_ResolutionUnit != ruNone,
               isSquare = !fits || x == y;
    const auto density = [&](double dpi) {
        return uint16_t(std::lround(isTold ? dpi : isSquare ? 1 : dpi * MostOfShape / most));
    };
    engine.Comp_SetDensityUnit(isTold ? DotsPerInch : OnlyShape);
    engine.Comp_SetXDensity(density(x));
    engine.Comp_SetYDensity(density(y));
}

static void ChooseEncoding(TPXGenericJPEG& engine, const TIOParams& params) {
    WriteResolution(engine, params);
    engine.Comp_SetDCTMethod(PXJ_DCT_METHOD(params.JPEG_DCTMethod));
    engine.Comp_SetOptimizeCoding(params.JPEG_OptimalHuffman);
    engine.Comp_SetSmoothingFactor(params.JPEG_Smooth);
    // In libjpeg, true limits the quantization steps to 255, as baseline files require.
    engine.Comp_SetQuality(params.JPEG_Quality, true);
    if (params.JPEG_ColorSpace == ioJPEG_YCbCr) {
        // The factors tell how many brightness samples share a colour sample.
        engine.Comp_SetSampleFactor(0, params.JPEG_CromaSubsampling == ioJPEG_NONE ? 1 : 2,
                                    params.JPEG_CromaSubsampling == ioJPEG_HIGH ? 2 : 1);
        engine.Comp_SetSampleFactor(1, 1, 1);
        engine.Comp_SetSampleFactor(2, 1, 1);
    }
    if (HasInks(params.JPEG_ColorSpace))
        engine.Comp_SetWriteJFIFHeader(true); // nothing else tells the resolution
    // The script of scans depends on the components and the colour space of the file, which must
    // be set by now.
    if (params.JPEG_Progressive)
        engine.Comp_SimpleProgression();
}

// Returns the profile by which inks were converted to screen colours, for converting them back.
static const TPXICC* ProfileOfInks(TIOParams& params) {
    if (!HasInks(params.JPEG_ColorSpace) || !params.InputICCProfile_Assigned())
        return nullptr;
    const TPXICC& profile = params.InputICCProfile();
    return profile.IsValid() && profile.IsApplied() && profile.InputColorSpace() == "CMYK" ? &profile
                                                                                           : nullptr;
}

static void WriteMarkers(TPXGenericJPEG& engine, TIOParams& params) {
    TPXMarkerList& markers = params.JPEG_MarkerList();
    auto drop = [&](QByteArrayView identifier) {
        // Goes backwards, so that a deletion doesn't shift the markers that are still to be
        // checked.
        for (int i = markers.Count() - 1; i >= 0; --i)
            if (markers.GetMarkerType(i) == jmAPP2 && markers.GetMarkerData(i).startsWith(identifier))
                markers.DeleteMarker(i);
    };
    drop("MPF"); // the index of pictures that followed this one in its old file
    // Removes the old profile before the new one is added; otherwise the file would have segments
    // of both. An APP2 segment holds less than 64 KB, so a larger profile takes several.
    drop("ICC_PROFILE");
    const TPXICC* const inks = ProfileOfInks(params);
    for (const QByteArray& segment : TICCSegments::Split(
             inks ? inks->Raw() : ProfileToWrite(params, ProfileColorsOf(params.JPEG_ColorSpace))))
        markers.AddMarker(jmAPP2, segment);
    markers.Sort();
    // The engine itself writes APP14, which tells the colour space.
    for (int i = 0; i < markers.Count(); ++i)
        if (const QByteArray& data = markers.GetMarkerData(i); markers.GetMarkerType(i) != jmAPP14)
            engine.Comp_WriteMarker(markers.GetMarkerType(i),
                                    reinterpret_cast<const uint8_t*>(data.constData()),
                                    uint32_t(data.size()));
}

static void WriteRows(TPXGenericJPEG& engine, TPXBitmap& bitmap, TIOParams& params, TJpegInk inkForm,
                      TProgressRec& progress) {
    const bool hasInks = HasInks(params.JPEG_ColorSpace);
    const TPXICC* const profile = ProfileOfInks(params);
    // Inks go through this buffer, because inverting them in place would change the caller's
    // bitmap, which FlattenedPicture may have returned as it is.
    std::vector<uint8_t> ink(hasInks ? size_t(bitmap.Width()) * 4 : 0);
    TRowProgress done(progress, bitmap.Height());
    for (int y = 0; y < bitmap.Height(); ++y) {
        uint8_t* row = bitmap.Scanline(y);
        if (hasInks) {
            // CMYK pixels are taken unchanged. Others are converted with the profile of the inks,
            // or by ConvertColorRow if there is no such profile or the transform fails.
            if (bitmap.PixelFormat() == pxCMYK)
                std::copy_n(row, ink.size(), ink.data());
            else if (!profile || !params.OutputICCProfile().Transform(*profile, pxcmsBGR, pxcmsCMYK, row,
                                                                      ink.data(), bitmap.Width()))
                ConvertColorRow(row, pxcmsBGR, ink.data(), pxcmsCMYK, bitmap.Width(), nullptr);
            if (inkForm == jiPlain)
                std::ranges::transform(ink, ink.begin(), [](uint8_t value) { return uint8_t(~value); });
            row = ink.data();
        }
        engine.Comp_WriteScanlines(&row, 1);
        // Leaves without Comp_FinishCompress, so the file remains without its end.
        if (!done.Advance())
            return;
    }
    engine.Comp_FinishCompress();
}

// JPEG has no transparency, so the picture is laid over white. Inks aren't converted if the file has inks.
static TPXBitmap& FlattenedPicture(TPXBitmap& bitmap, TIOJPEGColorspace colorSpace,
                                   std::unique_ptr<TPXBitmap>& copy) {
    const TPXPixelFormat format = HasInks(colorSpace) && bitmap.PixelFormat() == pxCMYK ? pxCMYK : px24RGB;
    // The caller's bitmap itself is returned if it already fits. Otherwise `copy` owns the result
    // and has to live as long as the reference is used.
    if (bitmap.PixelFormat() == format && !bitmap.HasAlphaChannel())
        return bitmap;
    copy = std::make_unique<TPXBitmap>(bitmap);
    copy->SetPixelFormat(format);
    LayOverWhite(*copy);
    return *copy;
}

void JpegWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress) {
    JpegWriteStreamEx(stream, bitmap, params, progress, jiInverted);
}

void JpegWriteStreamEx(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                       TJpegInk inkForm) {
    RunCodec(progress, [&] {
        if (bitmap.IsEmpty())
            throw EImageDataError("JPEG", "there is no picture to write");
        if (PXGlobalSettings().ActiveJPEGEngine() == pxenNone)
            throw EImageDataError("JPEG", "no engine is selected in the settings");
        std::unique_ptr<TPXBitmap> copy;
        TPXBitmap& picture = FlattenedPicture(bitmap, params.JPEG_ColorSpace, copy);

        std::unique_ptr<TPXGenericJPEG> engine = CreateNativeJPEG();
        engine->CreateErrorManager(progress.Aborting);
        engine->Comp_CreateCompress();
        engine->Comp_SetupWriteStream(stream, progress.Aborting);
        engine->Comp_SetImageWidth(picture.Width());
        engine->Comp_SetImageHeight(picture.Height());
        ChooseColors(*engine, params.JPEG_ColorSpace);
        ChooseEncoding(*engine, params);
        // In libjpeg, true writes all tables, so that the file can be decoded on its own.
        engine->Comp_StartCompress(true);
        WriteMarkers(*engine, params);
        WriteRows(*engine, picture, params, inkForm, progress);
    });
}

}
