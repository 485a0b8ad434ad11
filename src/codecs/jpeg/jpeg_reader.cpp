/*
 * Decodes a JPEG picture through an engine object into a bitmap and fills the parameters with its
 * size, resolution, colour profile and metadata. TJpegReader makes one pass: Read takes what the
 * header and the markers tell, chooses colours and scale and then decodes row by row, while Finish
 * hands over the profile and the warnings and frees the engine. The steps pass their results on
 * through the shared parameters, so their order matters. Without a bitmap, the pass ends after the
 * headers. A request for a thumbnail makes such a pass first and decodes a reduced picture only if
 * the file has no thumbnail and the options allow it.
 */
#include <algorithm>
#include <array>
#include <chrono>

#include "bitmap/color_profile/icc.h"
#include "bitmap/metadata/meta_lists.h"
#include "bitmap/metadata/pixolan_annot.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/color_conversion.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/jpeg/jpeg_engine.h"
#include "codecs/jpeg/jpeg_markers.h"
#include "codecs/jpeg/jpeg_resources.h"
#include "codecs/metadata_blocks.h"
#include "codecs/row_progress.h"
#include "foundation/definitions/orientation.h"
#include "foundation/geometry/measuring.h"
#include "foundation/pxsettings.h"
#include "params/exif/resolution_unit.h"
#include "params/io_params.h"
#include "platform/text/text.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

namespace {

// Serves a single pass, as the row count and the flags are never reset. It keeps references to its
// arguments, the options included, so they must outlive it.
class TJpegReader {
public:
    TJpegReader(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                const TJpegReadOptions& options)
        : fStream(stream), fBitmap(bitmap), fParams(params), fProgress(progress), fOptions(options) {}

    void Read();
    // Must also be called after a failure.
    void Finish(bool isComplete);
    // After a failure, this still tells how many rows were finished before it.
    int RowsDone() const { return fRowsDone; }
    bool TurnsUpright() const { return fTurnsUpright; }

private:
    void OpenEngine();
    void CheckSize(const TImageData& data) const;
    void ReadMarkers();
    void ReadResolution();
    void ReadMetadata();
    void ReadExif(TDPoint headerDpi, int headerUnit);
    static constexpr int PerCentimetre = 2; // unit of the density
    static constexpr double CentimetresPerInch = 2.54;
    // A density of 1 x 1 describes the shape of the pixels, not a resolution. Some programs write 0 x 0.
    bool SaysOnlySquare() const {
        return std::max(fEngine->Decomp_GetXDensity(), fEngine->Decomp_GetYDensity()) <= 1;
    }
    void AssumeColorProfile();
    void ChooseColors();
    void ChooseScale();
    TPXPixelFormat BitmapFormat() const;
    void ReadRows();
    void ReadRow(uint8_t* target, int width);
    void Convert(TPXCMSColorSpace space, uint8_t* target, int width);
    void FinishColorManagement();

    TStream& fStream;
    TPXBitmap* fBitmap;
    TIOParams& fParams;
    TProgressRec& fProgress;
    const TJpegReadOptions& fOptions;
    std::unique_ptr<TPXGenericJPEG> fEngine;
    // The colours stored in the file. Those in which the engine delivers the rows, in fRowColors,
    // may differ: a YCbCr file usually gives RGB rows.
    PXJ_COLOR_SPACE fFileColors = PXJCS_UNKNOWN;
    PXJ_COLOR_SPACE fRowColors = PXJCS_UNKNOWN;
    bool fConvertsColors = false; // with the file's profile
    bool fTurnsUpright = false;
    // Holds a row that has to be converted on its way to the bitmap.
    std::vector<uint8_t> fRow;
    int fRowsDone = 0;
};

}

void TJpegReader::Read() {
    if (!fOptions.WhateverEngine && PXGlobalSettings().ActiveJPEGEngine() == pxenNone)
        throw EImageDataError("JPEG", "no engine is selected in the settings");
    // Finish only writes these when there are warnings, so those of an earlier picture must go
    // first.
    fParams.JPEG_WarningTot = fParams.JPEG_WarningCode = 0;
    const int64_t start = FindJpegStart(fStream);
    if (start < 0)
        throw EImageDataError("JPEG", "there is no start marker");
    fStream.SetPosition(start);
    // Must be measured before the engine starts to read, since the size checks compare the picture
    // with all of its data.
    const int64_t dataBytes = BytesLeft(fStream);

    OpenEngine();
    // ReadMetadata needs both the header's resolution and the stored markers, so these two calls
    // come first. AssumeColorProfile has to follow them all: it looks at the EXIF data and at
    // whether a profile was found.
    ReadResolution();
    ReadMarkers();
    if (fOptions.ReadMetadata && fParams.GetMetaData)
        ReadMetadata();
    AssumeColorProfile();
    fConvertsColors = fParams.InputICCProfile_Assigned() && PXGlobalSettings().EnableCMS();

    fParams.SetImageCount(1);
    fParams.BitsPerSample = 8;
    ChooseColors();
    fParams.FreeColorMap();
    fParams.JPEG_Progressive = fEngine->Decomp_GetProgressiveMode();
    fParams.Width = fParams.OriginalWidth = int(fEngine->Decomp_GetImageWidth());
    fParams.Height = fParams.OriginalHeight = int(fEngine->Decomp_GetImageHeight());
    ChooseScale();
    // A caller without a bitmap gets the parameters even if the kind of colours is unknown, which
    // is an error only for decoding.
    if (!fBitmap)
        return;

    if (fFileColors == PXJCS_UNKNOWN)
        throw EImageDataError("JPEG", "the kind of colours isn't known");
    // Arithmetic coding can shrink an even picture to almost nothing, so the ratio of pixels to
    // data isn't limited for it.
    const TImageData data(dataBytes, 8,
                          fEngine->Decomp_GetArithmeticCode() ? ExpansionUnlimited : ExpansionJPEG);
    CheckSize(data);
    // The first rows only come when all scans of a progressive picture were read.
    constexpr auto Pause = std::chrono::milliseconds(50);
    // Kept outside the callback, so that the pause is measured from one call to the next and
    // progress isn't reported more often than every 50 ms.
    auto told = std::chrono::steady_clock::now();
    fEngine->Decomp_StartDecompress([&] {
        if (const auto now = std::chrono::steady_clock::now(); now - told > Pause) {
            told = now;
            NotifyProgress(fProgress, 0);
        }
    });
    // The size at the chosen scale replaces the full one: 1000 x 600 pixels with a divisor of 4
    // become 250 x 150. OriginalWidth and OriginalHeight keep the full size.
    fParams.Width = fEngine->Decomp_GetOutputWidth();
    fParams.Height = fEngine->Decomp_GetOutputHeight();
    AllocateImage(*fBitmap, "JPEG", fParams.Width, fParams.Height, BitmapFormat(), data);
    ReadRows();
}

// The full size counts at any scale, as pictures in several scans take the memory for it as soon as decoding
// starts.
void TJpegReader::CheckSize(const TImageData& data) const {
    const int width = fParams.OriginalWidth, height = fParams.OriginalHeight;
    if (fOptions.LongestSide > 0 && std::max(width, height) > fOptions.LongestSide)
        throw EImageDataError("JPEG",
                              FormatTextDot("the picture has %d x %d pixels, but each side can only have %d",
                                            width, height, fOptions.LongestSide));
    CheckImageSize("JPEG", width, height, px24RGB, data);
}

void TJpegReader::OpenEngine() {
    fEngine = CreateNativeJPEG();
    fEngine->CreateErrorManager(fProgress.Aborting);
    fEngine->Decomp_CreateDecompress();
    fEngine->Decomp_SetupReadStream(fStream, fProgress.Aborting);
    // Markers must be requested before the header is read, or the engine would skip them. The loop
    // covers APP0 to APP15, 0xE0 to 0xEF.
    fEngine->Decomp_SaveMarkers(jmCOM);
    for (int marker = jmAPP0; marker <= jmAPP0 + 15; ++marker)
        fEngine->Decomp_SaveMarkers(marker);
    fEngine->Decomp_ReadHeader(true);
}

void TJpegReader::ReadResolution() {
    constexpr int None = 0, LeastDpi = 72;
    const int unit = fEngine->Decomp_GetDensityUnit();
    const double x = fEngine->Decomp_GetXDensity(), y = fEngine->Decomp_GetYDensity(), most = std::max(x, y);
    // In a frame from a film, the numbers only give the ratio of a pixel's sides, such as 4 to 3.
    const bool isAspect = unit == None && x != y && std::min(x, y) > 0 && most < LeastDpi;
    // The larger side of a ratio gets the default resolution: with a default of 96, a ratio of 4
    // to 3 is scaled by 24 and becomes 96 x 72. A density of 118 per centimetre gives 299.72,
    // which is cut to 299 below.
    const double scale = isAspect                ? PXGlobalSettings().DefaultDpiX() / most
                         : unit == PerCentimetre ? CentimetresPerInch
                                                 : 1;
    fParams.UpdateDpi(std::trunc(x * scale), std::trunc(y * scale));
    if (isAspect)
        fParams.EXIF_ResolutionUnit = ruNone;
    // If one direction is 0, it takes the value of the other.
    if (unit == PerCentimetre && most > 1) { // keeps the decimals
        fParams.SetEXIF_XResolution((x > 0 ? x : y) * scale);
        fParams.SetEXIF_YResolution((y > 0 ? y : x) * scale);
    }
}

void TJpegReader::ReadMarkers() {
    TPXMarkerList& markers = fParams.JPEG_MarkerList();
    markers.Clear();
    TICCSegments profile;
    bool isFirstAPP0 = true; // the file's own header, which every writer creates itself
    for (fEngine->Decomp_GetMarkerList(); fEngine->HasMarkers(); fEngine->GetMarkerNext()) {
        const uint8_t marker = fEngine->GetMarkerID();
        const QByteArray data(reinterpret_cast<const char*>(fEngine->GetMarkerData()),
                              fEngine->GetMarkerLength());
        // The profile's segments are collected here but also stay in the marker list, until
        // FinishColorManagement removes them after a conversion.
        if (marker == jmAPP2)
            profile.Add(data);
        // The exchange is only reached for an APP0 marker, so the first of these is dropped
        // wherever it stands, and later ones, such as thumbnail extensions, are kept.
        if (marker != jmAPP0 || !std::exchange(isFirstAPP0, false))
            markers.AddMarker(marker, data);
    }
    if (fOptions.ReadICC && !profile.Profile().isEmpty())
        fParams.InputICCProfile().LoadFromBuffer(profile.Profile());
}

// Finds the first marker of this type that `read` accepts.
template <typename F>
static bool ReadFirst(const TPXMarkerList& markers, uint8_t type, F&& read) {
    // `read` may change the parameters even when it refuses a marker. Once it accepts one, the
    // rest aren't tried.
    for (int i = 0; i < markers.Count(); ++i)
        if (markers.GetMarkerType(i) == type && read(markers.GetMarkerData(i)))
            return true;
    return false;
}

void TJpegReader::ReadMetadata() {
    const TPXMarkerList& markers = fParams.JPEG_MarkerList();
    // Saved now because parsing the EXIF block writes to the same parameters.
    const TDPoint headerDpi(fParams.ExactDpiX(), fParams.ExactDpiY());
    const int headerUnit = fParams.EXIF_ResolutionUnit;
    ReadIPTCResource(markers.DataOfAll(jmAPP13), fParams.IPTC_Info());
    if (ReadFirst(markers, jmAPP1,
                  [&](const QByteArray& data) { return ParseExifBlock(data, fParams, true); })) {
        ReadExif(headerDpi, headerUnit);
    } else if (SaysOnlySquare()) {
        // Without EXIF data, the resolution in the APP13 resources counts, but only if the header
        // has no real one.
        const TDPoint resolution = ReadResolutionResource(markers.DataOfAll(jmAPP13));
        fParams.UpdateDpi(std::trunc(resolution.X), std::trunc(resolution.Y));
    }
    ReadXmpMarkers(markers.DataOfAll(jmAPP1), fParams);
    // APP1 markers also carry EXIF and XMP data, so each is tried until one yields annotations.
    ReadFirst(markers, jmAPP1, [&](const QByteArray& data) {
        fParams.PixolanAnnot().LoadFromBuffer(data);
        return !fParams.PixolanAnnot().IsEmpty();
    });
}

void TJpegReader::ReadExif(TDPoint headerDpi, int headerUnit) {
    const int unit = fParams.EXIF_ResolutionUnit;
    // The header is vague if it counts dots per centimetre, where 300 dpi become 299, or if it has no unit.
    // The EXIF data is then preferred, provided that it has a unit.
    const int headerIn = fEngine->Decomp_GetDensityUnit();
    // One step in dots per centimetre is 2.54 dpi, so a smaller difference is mere rounding: 300
    // in the EXIF data against 299.72 in the header lets the EXIF value win. Without a unit, only
    // equal numbers are vague; unequal ones give the shape of the pixels and are kept.
    const bool isVague =
        unit != ruNone &&
        (headerIn == PerCentimetre ? std::abs(fParams.EXIF_XResolution() - headerDpi.X) < CentimetresPerInch
                                   : headerIn == 0 && headerDpi.X == headerDpi.Y);
    if (SaysOnlySquare() || isVague)
        fParams.SetFileDpi(std::trunc(fParams.EXIF_XResolution()), std::trunc(fParams.EXIF_YResolution()));
    else
        fParams.SetFileDpi(headerDpi.X, headerDpi.Y);
    // Comes after SetFileDpi, so that the unit set here is the one that remains.
    if (SaysOnlySquare() || isVague || headerUnit == ruNone)
        fParams.EXIF_ResolutionUnit = unit; // which may be none
    // Only set when there is an EXIF block, as the orientation comes from it. ReadPicture turns
    // the bitmap after the last row.
    fTurnsUpright = fParams.JPEG_EnableAdjustOrientation;
}

// Cameras refer to this profile by a code instead of storing it.
void TJpegReader::AssumeColorProfile() {
    // A profile stored in the file takes precedence over the code.
    const auto usage = PXGlobalSettings().EXIFInteroperabilityIndexUsage();
    if (fParams.EXIF_InteropIndex == "R03" && usage != pxiiNone && !fParams.InputICCProfile_Assigned())
        fParams.InputICCProfile().Assign_AdobeRGB1998();
}

void TJpegReader::ChooseColors() {
    struct TColors {
        TIOJPEGColorspace Name;
        int Samples;
        PXJ_COLOR_SPACE Rows;
    };
    const bool isManaged = fConvertsColors && fParams.InputICCProfile().CheckTransform(pxcmsGray8);
    // Grey rows stay grey if the bitmap is to be grey or if the profile can convert them, which
    // ReadRow then does. Otherwise the engine itself expands them to RGB.
    const PXJ_COLOR_SPACE gray = fOptions.NativePixelFormat || isManaged ? PXJCS_GRAYSCALE : PXJCS_RGB;
    const PXJ_COLOR_SPACE ycc = fOptions.RawYCbCr ? PXJCS_YCbCr : PXJCS_RGB;
    // Indexed by the engine's colour code, so the order must match the values of PXJ_COLOR_SPACE.
    // Codes beyond the table are treated as unknown below.
    const std::array<TColors, 6> colors = {{{ioJPEG_RGB, 3, PXJCS_UNKNOWN},
                                            {ioJPEG_GRAYLEV, 1, gray},
                                            {ioJPEG_RGB, 3, PXJCS_RGB},
                                            {ioJPEG_YCbCr, 3, ycc},
                                            {ioJPEG_CMYK, 4, PXJCS_CMYK},
                                            {ioJPEG_YCbCrK, 4, PXJCS_CMYK}}};
    fFileColors = fEngine->Decomp_GetJpegColorSpace();
    if (fFileColors >= colors.size())
        fFileColors = PXJCS_UNKNOWN;
    if (fFileColors == PXJCS_UNKNOWN)
        return;
    const TColors& found = colors[fFileColors];
    fParams.JPEG_ColorSpace = found.Name;
    fParams.SamplesPerPixel = found.Samples;
    fRowColors = found.Rows;
    fEngine->Decomp_SetOutColorSpace(fRowColors);
    fEngine->Decomp_SetDCTMethod(PXJ_DCT_METHOD(fParams.JPEG_DCTMethod));
}

// The automatic choice compares the full size with the size to load, so OriginalWidth and
// OriginalHeight must be set before the call.
int JpegScaleDivisor(const TIOParams& params) {
    switch (params.JPEG_Scale) {
    case ioJPEG_AUTOCALC:
        return CalcScaleDownFactor({params.OriginalWidth, params.OriginalHeight},
                                   {params.LoadToWidth, params.LoadToHeight});
    case ioJPEG_HALF:
        return 2;
    case ioJPEG_QUARTER:
        return 4;
    case ioJPEG_EIGHTH:
        return 8;
    default:
        return 1;
    }
}

void TJpegReader::ChooseScale() {
    fParams.JPEG_Scale_Used = JpegScaleDivisor(fParams);
    fEngine->Decomp_SetScale(1, uint32_t(fParams.JPEG_Scale_Used));
}

TPXPixelFormat TJpegReader::BitmapFormat() const {
    if (!fOptions.NativePixelFormat)
        return px24RGB;
    // Only the native format can be grey or CMYK. In all other cases ReadRow has to deliver 24-bit
    // colour.
    return fRowColors == PXJCS_GRAYSCALE ? px8g : fRowColors == PXJCS_CMYK ? pxCMYK : px24RGB;
}

void TJpegReader::ReadRows() {
    const int width = fBitmap->Width(), height = fBitmap->Height();
    // Four bytes for a pixel are enough for CMYK, the widest kind of row.
    fRow.resize(size_t(width) * 4);
    TRowProgress done(fProgress, height);
    for (; fRowsDone < height; ++fRowsDone) {
        ReadRow(fBitmap->Scanline(fRowsDone), width);
        if (!done.Advance())
            return;
    }
}

void TJpegReader::ReadRow(uint8_t* target, int width) {
    const bool becomesRGB = fBitmap->PixelFormat() == px24RGB;
    const bool isInk = fRowColors == PXJCS_CMYK && becomesRGB;
    const bool isGray = fRowColors == PXJCS_GRAYSCALE && becomesRGB;
    // Rows in RGB from a grey file are left out: they only exist because the profile can't convert
    // grey, so it must not be applied to them as colours.
    const bool isManaged = fConvertsColors && fRowColors == PXJCS_RGB && fFileColors != PXJCS_GRAYSCALE;
    // Rows to be converted go through fRow, as a pixel there may have 1 or 4 bytes but has 3 in
    // the bitmap. Others are read straight into the bitmap.
    uint8_t* row = isInk || isGray || isManaged ? fRow.data() : target;
    fEngine->Decomp_ReadScanlines(&row, 1);
    if (isInk || isGray) {
        Convert(isInk ? pxcmsCMYK : pxcmsGray8, target, width);
    } else if (isManaged) {
        Convert(pxcmsBGR, target, width);
    } else if (fRowColors == PXJCS_YCbCr) {
        // Raw components arrive in the order of the file. The swap puts the first one in the place
        // of red, which is the last byte of a pixel.
        SwapRedBlue24(target, width);
    }
}

void TJpegReader::Convert(TPXCMSColorSpace space, uint8_t* target, int width) {
    ConvertColorRow(fRow.data(), space, target, pxcmsBGR, width, &fParams);
}

void TJpegReader::Finish(bool isComplete) {
    FinishColorManagement();
    // There is no engine if Read failed before creating it, for instance when no start marker was
    // found.
    if (!fEngine)
        return;
    if (isComplete && fBitmap) {
        // The picture is complete, whatever follows it.
        fEngine->DisableAbortings();
        try {
            fEngine->Decomp_FinishDecompress();
        } catch (const EPXJpegException&) {
        }
    }
    // Asked after decoding has finished, so that warnings from the end of the data count too, and
    // before the engine is freed.
    if (fEngine->GetNumWarnings() != 0) {
        fParams.JPEG_WarningTot = fEngine->GetNumWarnings();
        fParams.JPEG_WarningCode = fEngine->GetErrMsgCode();
    }
    fEngine.reset();
}

void TJpegReader::FinishColorManagement() {
    if (!fBitmap || !fParams.InputICCProfile_Assigned())
        return;
    TPXICC& profile = fParams.InputICCProfile();
    // After a conversion, the pixels no longer have the file's colours, so the profile's markers
    // are deleted: kept, they would describe the pixels wrongly. Otherwise the pixels are as
    // stored, and the bitmap gets the profile to go with them.
    if (fOptions.FinishCMS && profile.IsTransforming()) {
        profile.FreeTransform();
        fParams.JPEG_MarkerList().DeleteMarkerInstances(jmAPP2);
        if (PXGlobalSettings().EXIFInteroperabilityIndexUsage() == pxiiApplyAndReset) {
            fParams.EXIF_InteropIndex.clear();
            fParams.EXIF_InteropVersion.clear();
        }
    } else {
        fBitmap->ColorProfile().Assign(profile);
    }
}

static int ReadPicture(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                       const TJpegReadOptions& options) {
    TJpegReader reader(stream, bitmap, params, progress, options);
    bool isComplete = RunCodec(progress, [&] { reader.Read(); });
    // A second run, so that Finish is called even if reading failed. The bitmap is only turned
    // when it's complete.
    RunCodec(progress, [&] {
        reader.Finish(isComplete);
        if (bitmap && isComplete && reader.TurnsUpright())
            TurnUpright(*bitmap, params.EXIF_Orientation(), params);
    });
    return reader.RowsDone();
}

// Reads the thumbnail in the file, or quickly decodes a small picture. Returns false when there is no
// thumbnail and none is to be made, or when the parameters ask for a scale of their own.
static bool ReadThumbnail(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                          TJpegReadOptions options) {
    const int64_t start = stream.Position();
    // The options are a copy, so the caller's stay as they are.
    options.ReadICC = false;
    options.ReadMetadata = true;
    // Removes the thumbnail of an earlier file, which the test below would take for this one's.
    params.SetEXIF_Bitmap(nullptr);
    params.SetJPEG_GetExifThumbnail(false);
    // Without a bitmap, this only reads the headers and the metadata, where a thumbnail would be
    // found.
    ReadPicture(stream, nullptr, params, progress, options);
    // Whatever comes next, the reduced picture or the caller's full reading, has to start at the
    // same place.
    stream.SetPosition(start);

    const bool hasThumbnail = params.EXIF_Bitmap() && !params.EXIF_Bitmap()->IsEmpty();
    const bool decodesSmall = !hasThumbnail && options.MakesThumbnail && params.JPEG_Scale == ioJPEG_FULLSIZE;
    if (hasThumbnail) {
        // The thumbnail gets the orientation that the whole picture would have.
        bitmap.AssignEx(*params.EXIF_Bitmap());
        if (params.JPEG_EnableAdjustOrientation)
            TellUpright(params, {});
        else
            UndoExifOrientation(bitmap, params.EXIF_Orientation());
    } else if (decodesSmall) {
        // The automatic scale aims at 300 x 300 pixels. The caller's size is put back afterwards,
        // and the scale can simply return to full size, since decodesSmall requires it.
        const int width = std::exchange(params.LoadToWidth, 300),
                  height = std::exchange(params.LoadToHeight, 300);
        params.JPEG_Scale = ioJPEG_AUTOCALC;
        ReadPicture(stream, &bitmap, params, progress, options);
        params.JPEG_Scale = ioJPEG_FULLSIZE;
        params.LoadToWidth = width;
        params.LoadToHeight = height;
    }
    // The parameters report the size of the whole picture, not that of the small bitmap.
    const TSize whole = params.UprightSize();
    params.Width = whole.Width;
    params.Height = whole.Height;
    params.SetJPEG_GetExifThumbnail(true);
    return hasThumbnail || decodesSmall;
}

int JpegReadStreamEx(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                     const TJpegReadOptions& options) {
    // A result of 0 doesn't mean an empty bitmap, as it's also returned when a thumbnail was
    // delivered. If there is none, the picture is read as usual.
    if (bitmap && params.JPEG_GetExifThumbnail() && ReadThumbnail(stream, *bitmap, params, progress, options))
        return 0;
    return ReadPicture(stream, bitmap, params, progress, options);
}

// Reads with profile, conversion and metadata switched on and leaves the other options at their
// defaults. The number of rows isn't passed on.
void JpegReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress) {
    TJpegReadOptions options;
    options.NativePixelFormat = params.NativePixelFormat;
    options.ReadICC = options.FinishCMS = options.ReadMetadata = true;
    JpegReadStreamEx(stream, bitmap, params, progress, options);
}

}
