/*
 * Translates between TIOParams and the structures of the camera engine, in both directions.
 * RawRequestOf and LegacyRawRequestOf both start from BasicSettings and add what is particular to
 * their engine, the latter by applying the words of RAW_ExtraParams one after another. For the
 * results, ReadRawMetadata takes EXIF, IPTC and the thumbnail from the file itself, and
 * RawFactsToExif then merges in what the engine has found. This order matters, because the merging
 * looks at which fields are still unset.
 */
#include "codecs/camera_raw/raw_params.h"

#include <cmath>

#include <QDateTime>

#include "bitmap/metadata/meta_lists.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/camera_raw/camera_raw.h"
#include "codecs/guard.h"
#include "codecs/metadata_blocks.h"
#include "codecs/tiff/tiff.h"
#include "foundation/desktop/file_names.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"

namespace pixolan {

// ---- Settings ----

// Returns the settings that both engines know.
static TRawSettings BasicSettings(const TIOParams& params) {
    TRawSettings settings;
    settings.Bits = params.NativePixelFormat ? 16 : 8;
    settings.HalfSize = params.RAW_HalfSize;
    // Without the quick mode, the interpolation keeps the default of TRawSettings.
    if (params.RAW_QuickInterpolate)
        settings.Interpolation = pxRAWInterpolationLinear;
    settings.FourColors = params.RAW_FourColorRGB;
    settings.AutoWhiteBalance = params.RAW_UseAutoWB;
    settings.CameraWhiteBalance = params.RAW_UseCameraWB;
    for (int i = 0; i < 4; ++i)
        settings.Multipliers[i] = params.RAW_UserWhiteBalance(i);
    settings.Brightness = params.RAW_Bright;
    settings.Gamma = params.RAW_Gamma;
    settings.RedScale = params.RAW_RedScale;
    settings.BlueScale = params.RAW_BlueScale;
    settings.ColorSpace = params.RAW_OutputColorSpace;
    // A Flip of 0 asks for the picture as it was stored. Otherwise the default of TRawSettings
    // stays.
    if (!params.EnableAdjustOrientation())
        settings.Flip = 0;
    return settings;
}

TRawRequest RawRequestOf(const TIOParams& params) {
    TRawSettings settings = BasicSettings(params);
    settings.ImageIndex = params.ImageIndex();
    // Any other method wins over RAW_QuickInterpolate. If the parameter is linear, the choice made
    // in BasicSettings stays, which is linear only in the quick mode.
    if (params.RAW_Interpolation != pxRAWInterpolationLinear)
        settings.Interpolation = params.RAW_Interpolation;
    settings.AutoBrightness = params.RAW_AutoBright;
    settings.ToeSlope = params.RAW_GammaToeSlope;
    settings.Highlight = params.RAW_Highlight;
    return {settings, params.GetThumbnail()};
}

// Applies a word, and removes the numbers that belong to it from the front of `rest`.
static void ApplyWord(const QByteArray& word, QByteArrayList& rest, TRawRequest& request) {
    TRawSettings& settings = request.Settings;
    // Takes the next word only if it is a finite number. Otherwise the word stays in the list and
    // is applied in its own right: in "-b -W", the brightness becomes 1 and -W still takes effect.
    const auto number = [&](double otherwise) {
        bool isNumber = false;
        const double value = rest.value(0).toDouble(&isNumber);
        if (!isNumber || !std::isfinite(value))
            return otherwise;
        rest.removeFirst();
        // The range keeps the conversions to int below defined, since a double that doesn't fit
        // into an int has no defined result.
        return std::clamp(value, -1e6, 1e6);
    };
    // A word that isn't a minus sign with one character gives 0, which matches no case, so it is
    // ignored.
    switch (word.size() == 2 && word[0] == '-' ? word[1] : 0) {
    case 'e':
        request.WantsPreview = true;
        break;
    case '6':
        settings.Bits = 16;
        break;
    case '4': // linear
        settings.Bits = 16;
        settings.AutoBrightness = false;
        settings.Gamma = settings.ToeSlope = 1;
        break;
    case 'h':
        settings.HalfSize = true;
        break;
    case 'f':
        settings.FourColors = true;
        break;
    case 'a':
        settings.AutoWhiteBalance = true;
        break;
    case 'w':
        settings.CameraWhiteBalance = true;
        break;
    case 'W':
        settings.AutoBrightness = false;
        break;
    case 'b':
        settings.Brightness = number(1);
        break;
    case 'q':
        settings.Interpolation = int(number(0));
        break;
    case 'o':
        settings.ColorSpace = int(number(settings.ColorSpace));
        break;
    case 'H':
        settings.Highlight = int(number(0));
        break;
    case 't':
        settings.Flip = int(number(0));
        break;
    case 's':
        settings.ImageIndex = int(number(0));
        break;
    case 'k':
        settings.BlackLevel = int(number(-1));
        break;
    case 'S':
        settings.SaturationLevel = int(number(-1));
        break;
    case 'n':
        settings.NoiseThreshold = number(0);
        break;
    case 'm':
        settings.MedianPasses = int(number(0));
        break;
    case 'g':
        // Both numbers are optional, and a missing one leaves its value alone: "-g 2.2" changes
        // Gamma but not ToeSlope.
        settings.Gamma = number(settings.Gamma);
        settings.ToeSlope = number(settings.ToeSlope);
        break;
    case 'C':
        settings.RedScale = number(1);
        settings.BlueScale = number(1);
        break;
    case 'r':
        // Missing numbers count as 0, so "-r 2 1 1.5" sets the multipliers to 2, 1, 1.5 and 0.
        for (double& multiplier : settings.Multipliers)
            multiplier = number(0);
        break;
    }
}

TRawRequest LegacyRawRequestOf(const TIOParams& params) {
    // The preview is requested when the caller wants the EXIF thumbnail, and so can replace one
    // that the metadata lacks.
    TRawRequest request{BasicSettings(params), params.RAW_GetExifThumbnail};
    // ApplyWord removes the numbers it uses from the same list, so the loop continues with the
    // next word. Words are applied in order, and a later one overrides an earlier one.
    for (QByteArrayList words = params.RAW_ExtraParams.simplified().split(' '); !words.isEmpty();)
        ApplyWord(words.takeFirst(), words, request);
    return request;
}

// ---- Metadata ----

static void ReadTiffMetadata(TStream& file, TIOParams& params) {
    TSilentProgress progress;
    // Separate parameters receive everything that the TIFF reader sets, so that only IPTC and, if
    // needed, EXIF fields reach the caller's.
    TIOParams tiff;
    int pageCount = 0;
    TiffReadStream(file, nullptr, tiff, progress, pageCount);
    params.IPTC_Info().Assign(tiff.IPTC_Info());
    // EXIF data that was found before takes precedence over that of the TIFF structure.
    if (!params.EXIF_HasEXIFData && tiff.EXIF_HasEXIFData)
        CopyExifFields(tiff, params, true);
}

void ReadRawMetadata(TStream& file, TIOParams& params) {
    // Removes the thumbnail of a previous file, which could otherwise be delivered as this one's
    // or serve as the reference for colours.
    params.SetEXIF_Bitmap(nullptr);
    file.SetPosition(0);
    // The value is -1 if there is no EXIF block or if GetMetaData is off. Both cases lead to
    // CrwReadMetadata, which does nothing for files of another kind.
    const int64_t block = params.GetMetaData ? FindExifInStream(file) : -1;
    if (block < 0) {
        CrwReadMetadata(file, params);
    } else {
        file.SetPosition(block);
        // Takes the resolution of the EXIF data, whose reader has converted centimetres to inches.
        if (ReadExifTiffBlock(file, params, true))
            params.SetFileDpi(0, 0);
    }
    // The readers above have moved the position, and the test for TIFF has to see the beginning of
    // the file.
    file.SetPosition(0);
    if (IsTIFFStream(file))
        ReadTiffMetadata(file, params);
}

static void PlaceToExif(const TRawFacts::TPlace& place, TIOParams& params) {
    // A reference of zero means that it is unknown and gives an empty text instead of one with a
    // zero character.
    const auto letter = [](char reference) { return QByteArray(reference ? 1 : 0, reference); };
    std::tie(params.EXIF_GPSLatitudeDegrees, params.EXIF_GPSLatitudeMinutes, params.EXIF_GPSLatitudeSeconds) =
        std::tuple_cat(place.Latitude);
    std::tie(params.EXIF_GPSLongitudeDegrees, params.EXIF_GPSLongitudeMinutes,
             params.EXIF_GPSLongitudeSeconds) = std::tuple_cat(place.Longitude);
    std::tie(params.EXIF_GPSTimeStampHour, params.EXIF_GPSTimeStampMinute, params.EXIF_GPSTimeStampSecond) =
        std::tuple_cat(place.Time);
    params.EXIF_GPSAltitude = place.Altitude;
    params.EXIF_GPSAltitudeRef = place.IsBelowSea ? "1" : "0";
    params.EXIF_GPSLatitudeRef = letter(place.LatitudeRef);
    params.EXIF_GPSLongitudeRef = letter(place.LongitudeRef);
    if (params.EXIF_GPSLatitude() != 0)
        params.EXIF_GPSVersionID = "2.2.0.0";
}

// Where the engine knows nothing, the file's own EXIF data stays.
void RawFactsToExif(const TRawFacts& facts, TIOParams& params) {
    // For these three fields the file's own text wins, and the engine only fills empty ones. For
    // the lens and the artist below it is the other way round: any text from the engine replaces
    // the file's.
    for (const auto& [field, text] : {std::pair(&params.EXIF_Make, facts.Make),
                                      {&params.EXIF_Model, facts.Model},
                                      {&params.EXIF_Software, facts.Software}})
        if (field->isEmpty())
            *field = text;
    for (const auto& [field, text] : {std::pair(&params.EXIF_LensMake, facts.LensMake),
                                      {&params.EXIF_LensModel, facts.LensModel},
                                      {&params.EXIF_LensSerialNumber, facts.LensSerialNumber},
                                      {&params.EXIF_Artist, facts.Artist}})
        if (!text.isEmpty())
            *field = text;

    // EXIF stores apertures and exposure times in stops, as logarithms to the base 2.
    const auto isKnown = [](double value) { return value > 0 && std::isfinite(value); };
    // An aperture of f/4 is stored as 2 * log2(4) = 4. Zero, negative and infinite values are
    // skipped, as they have no usable logarithm.
    if (isKnown(facts.MaxAperture))
        params.SetEXIF_MaxApertureValue(2 * std::log2(facts.MaxAperture));
    if (isKnown(facts.Aperture))
        params.SetEXIF_ApertureValue(2 * std::log2(facts.Aperture));
    // The sign makes short times positive: 1/125 s is stored as about 6.97.
    if (isKnown(facts.Shutter))
        params.SetEXIF_ShutterSpeedValue(-std::log2(facts.Shutter));
    if (isKnown(facts.FocalLength))
        params.SetEXIF_FocalLength(facts.FocalLength);
    if (isKnown(facts.IsoSpeed))
        params.EXIF_ISOSpeedRatings[0] = RoundCoordinate(facts.IsoSpeed);
    if (facts.FocalLengthIn35mmFilm > 0)
        params.EXIF_FocalLengthIn35mmFilm = facts.FocalLengthIn35mmFilm;
    // The engine returns modes with the maker's own numbers, so those of the EXIF block are preferred.
    if (params.EXIF_MeteringMode() < 0)
        params.SetEXIF_MeteringMode(facts.MeteringMode);
    if (params.EXIF_ExposureMode < 0)
        params.EXIF_ExposureMode = facts.ExposureMode;
    if (facts.ExposureProgram != -1)
        params.SetEXIF_ExposureProgram(facts.ExposureProgram);
    if (facts.Timestamp > 0) {
        params.SetEXIF_DateTime2(DateTimeToDays(QDateTime::fromSecsSinceEpoch(facts.Timestamp)));
        // The other two dates are copied from EXIF_DateTime, so that one has to be set first.
        params.EXIF_DateTimeOriginal = params.EXIF_DateTimeDigitized = params.EXIF_DateTime;
    }
    // A latitude of exactly 0 counts as no position in the file, and only then is the engine's
    // used.
    if (facts.Place && params.EXIF_GPSLatitude() == 0)
        PlaceToExif(*facts.Place, params);
    // This comes last, so that it takes the fields filled above into account.
    params.CheckHasEXIFData();
}

}
