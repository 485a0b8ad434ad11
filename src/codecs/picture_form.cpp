#include "codecs/picture_form.h"

#include <algorithm>
#include <limits>
#include <span>

#include "bitmap/color_profile/icc.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/color_conversion.h"
#include "codecs/exact_colors.h"
#include "codecs/png/png_engine.h"
#include "foundation/definitions/pixel_formats.h"
#include "foundation/pxsettings.h"
#include "processing/convert/color_reduction.h"
#include "processing/rows/pixel_rows.h"

namespace pixolan {

TPictureForm::TPictureForm(TPXBitmap& picture, TIOParams& params, TIOFileType fileType)
    : fRow(FormatRow(fileType)), fParams(params), fFormBefore(params), fBitmap(&picture) {
    // The picture's own profile is used when the parameters have none, as they were made for this save. It is
    // also used for a CMYK picture that has got its inks back after the parameters' profile was applied.
    const TPXICC* const own = picture.ColorProfileOpt();
    const bool hasOther = params.InputICCProfile_Assigned();
    fIsProfileLent = own && own->IsValid() && !own->IsApplied() &&
                     (!hasOther || (picture.PixelFormat() == pxCMYK && params.InputICCProfile().IsApplied()));
    if (fIsProfileLent && hasOther)
        (fProfileBefore = std::make_unique<TPXICC>())->Assign(params.InputICCProfile());
    if (fIsProfileLent)
        params.InputICCProfile().Assign(*own);
    if (picture.IsEmpty()) // the options of a file can be chosen before there is a picture
        return;
    if (fRow.Pixels.IsEmpty()) {
        ConvertToSRGB();
        return;
    }
    // These fields are only valid for the last file itself.
    const auto forget = [&](auto... fields) { ((params.*fields = params.WantedByCaller(fields)), ...); };
    forget(&TIOFileForm::GIF_XPos, &TIOFileForm::GIF_YPos, &TIOFileForm::GIF_FlagTranspColor,
           &TIOFileForm::GIF_TranspColor, &TIOFileForm::ICO_Sizes, &TIOFileForm::ICO_BitCount);

    // Changing the pixel format moves the alpha from the fourth bytes into a channel. Inks must be converted
    // before they are mixed with white, or the colours would look different on a screen.
    const TPXPixelFormat format = fBitmap->PixelFormat();
    const bool takesInks =
        fRow.Pixels.Has(pxCMYK) && (fRow.FileType != ioJPEG || HasInks(params.JPEG_ColorSpace));
    if (format == px32RGB || (format == pxCMYK && !takesInks))
        Copy().SetPixelFormat(px24RGB);
    AdjustAlpha();
    UseFewColors();
    UseGreysWithAlpha();
    ConvertForWriter();
    ChooseDepth();
    ChooseCompression();
    ConvertToSRGB();
}

TPictureForm::~TPictureForm() {
    if (fProfileBefore)
        fParams.InputICCProfile().Assign(*fProfileBefore);
    else if (fIsProfileLent)
        fParams.ResetInfo({pxrICC});
    else if (fIsConverted)
        fParams.InputICCProfile().SetApplied(false);
    static_cast<TIOFileForm&>(fParams) = fFormBefore;
}

void TPictureForm::Replace(std::unique_ptr<TPXBitmap> picture) {
    picture->SetDefaultDitherMethod(fBitmap->DefaultDitherMethod());
    fCopy = std::move(picture);
    fBitmap = fCopy.get();
}

TPXBitmap& TPictureForm::Copy() {
    if (!fCopy)
        Replace(std::make_unique<TPXBitmap>(*fBitmap));
    return *fCopy;
}

// ---- Colours ----

// Whether the file has a place for the profile, and colours that match it.
bool TPictureForm::CarriesProfile() const {
    if (!fRow.Is(ftColorProfile))
        return false;
    const TIOTIFFCompression coding = fParams.TIFF_Compression;
    const TIOTIFFPhotometInterpret tiffColors = fParams.TIFF_PhotometInterpret;
    const char* colors = ProfileColorsOf(fBitmap->PixelFormat());
    if (fRow.FileType == ioJPEG)
        colors = ProfileColorsOf(fParams.JPEG_ColorSpace);
    else if (fRow.FileType == ioTIFF && IsJpegCoding(coding))
        colors = ProfileColorsOf(fParams.TIFF_JPEGColorSpace);
    else if (fRow.FileType == ioTIFF && (tiffColors == ioTIFF_CMYK || tiffColors == ioTIFF_CIELAB))
        colors = tiffColors == ioTIFF_CMYK ? "CMYK" : "Lab ";
    else if (fRow.FileType == ioJP2 && fParams.J2000_ColorSpace == ioJ2000_YCbCr)
        colors = "YCbr";
    const QByteArray profile = ProfileToWrite(fParams, colors);
    return !(fRow.FileType == ioPNG ? ProfileForPNG(profile, GreyFormats.Has(fBitmap->PixelFormat()))
                                    : profile)
                .isEmpty();
}

// Readers take the colours of a file without a profile for sRGB.
void TPictureForm::ConvertToSRGB() {
    if (!fParams.InputICCProfile_Assigned())
        return;
    TPXICC& profile = fParams.InputICCProfile();
    if (!DescribesScreenColors(profile) || CarriesProfile())
        return;
    TPXICC sRGB;
    sRGB.Assign_sRGBProfile();
    if (profile.LooksLike(sRGB))
        return;
    TPXBitmap& picture = Copy();
    fIsConverted = ConvertColors(picture, profile, sRGB);
    // An SVG document holds the picture as a file of its own, which would get the old profile.
    if (picture.ParamsEnabled())
        picture.Params().ResetInfo({pxrICC});
    picture.ColorProfile().Clear();
}

// ---- Transparency ----

template <typename T>
static void LayRowsOverWhite(TPXBitmap& picture, const TPXBitmap& alpha) {
    constexpr int64_t White = std::numeric_limits<T>::max(), Opaque = 255;
    const int channels = picture.ChannelCount();
    for (int y = 0; y < picture.Height(); ++y) {
        T* sample = picture.Row<T>(y);
        for (const uint8_t opacity : std::span(alpha.Scanline(y), size_t(picture.Width())))
            for (int channel = 0; channel < channels; ++channel, ++sample)
                *sample = T(White - ((White - *sample) * opacity + Opaque / 2) / Opaque);
    }
}

void LayOverWhite(TPXBitmap& picture) {
    if (!TPXPixelFormats{px8g, px16g, px24RGB, px48RGB, pxCMYK}.Has(picture.PixelFormat()))
        picture.SetPixelFormat(px24RGB);
    if (const std::shared_ptr<const TPXBitmap> alpha = picture.FittedAlphaChannel()) {
        const bool isDeep = picture.PixelFormat() == px16g || picture.PixelFormat() == px48RGB;
        (isDeep ? LayRowsOverWhite<uint16_t> : LayRowsOverWhite<uint8_t>)(picture, *alpha);
    }
    picture.RemoveAlphaChannel();
}

bool KeepsTransparency(const TFormatRow& format, const TIOParams& params, const TPXBitmap& picture) {
    const TIOTIFFCompression coding = params.TIFF_Compression;
    const bool isCallers = coding == params.WantedByCaller(&TIOFileForm::TIFF_Compression);
    const bool asksForBilevel =
        params.IsDepthSetByCaller() && params.BitsPerSample * params.SamplesPerPixel == 1;
    const bool isBilevel = asksForBilevel || (IsFaxCoding(coding) && picture.PixelFormat() == px1g);
    if (format.FileType == ioTIFF && (isBilevel || (IsJpegCoding(coding) && isCallers)))
        return false;
    return format.Alpha != TAlphaKept::None || (format.FileType == ioBMP && params.BMP_HandleTransparency);
}

bool AsksForPalette(const TIOParams& params) {
    return params.IsDepthSetByCaller() && params.SamplesPerPixel == 1 && params.BitsPerSample <= 8;
}

bool KeepsTranslucentParts(const TFormatRow& format, const TIOParams& params, const TPXBitmap& picture) {
    const bool hasPalette = format.FileType == ioPNG && AsksForPalette(params);
    return format.Alpha != TAlphaKept::OnOff && (!hasPalette || IndexExactly(picture, 256).Bitmap);
}

void TPictureForm::AdjustAlpha() {
    if (PXGlobalSettings().AutoOptimizeOnSave() && fBitmap->HasAlphaChannel())
        Copy().SyncAlphaChannel();
    TPXBitmap* const alpha = fBitmap->AlphaChannelOpt();
    fHasAlpha = alpha && !alpha->SyncFull();
    if (!fHasAlpha)
        return;
    if (!KeepsTransparency(fRow, fParams, *fBitmap)) {
        LayOverWhite(Copy());
        fHasAlpha = false;
    } else if (HasPartialAlpha(*fBitmap) && !KeepsTranslucentParts(fRow, fParams, *fBitmap)) {
        MakeAlphaOnOff();
    }
}

// Resampling leaves faint waves beside each edge. They become clear, as they would be a white rim on a dark
// page.
static constexpr uint8_t FaintestSeen = 8;

// Makes the translucent pixels of smooth edges opaque or clear. Laid over white, they would be a white rim on
// other pages. An edge has opaque pixels near one side and clear ones near the other. A shadow is wider, and
// a thin stroke, which must not disappear, has clear pixels on both sides.
static void SharpenEdges(TPXBitmap& alpha) {
    constexpr int Widest = 3;
    constexpr uint8_t Half = 128, Opaque = 247;
    const TPXBitmap smooth(alpha);
    const auto at = [&](int x, int y) {
        const bool isInside = x >= 0 && y >= 0 && x < smooth.Width() && y < smooth.Height();
        return isInside ? int(smooth.Scanline(y)[x]) : -1;
    };
    const auto isEdge = [&](int x, int y, int stepX, int stepY) {
        bool hasOpaque = false, hasClear = false;
        for (int i = 1; i <= Widest; ++i) {
            const int behind = at(x - i * stepX, y - i * stepY);
            hasOpaque |= at(x + i * stepX, y + i * stepY) >= Opaque;
            hasClear |= behind >= 0 && behind < FaintestSeen;
        }
        // At a slant, only the corner of a figure counts, and not the place where a thin stroke joins a thick
        // one.
        const bool isCorner = at(x, y) < std::min(at(x + stepX, y), at(x, y + stepY));
        return hasOpaque && hasClear && (stepX == 0 || stepY == 0 || isCorner);
    };
    constexpr std::pair<int, int> Steps[] = {{1, 0}, {-1, 0}, {0, 1},  {0, -1},
                                             {1, 1}, {1, -1}, {-1, 1}, {-1, -1}};
    for (int y = 0; y < alpha.Height(); ++y)
        for (int x = 0; x < alpha.Width(); ++x) {
            uint8_t& value = alpha.Scanline(y)[x];
            if (value >= Opaque)
                value = 255; // resampling leaves waves inside the figure, too
            else if (value >= FaintestSeen && std::ranges::any_of(Steps, [&](auto step) {
                         return isEdge(x, y, step.first, step.second);
                     }))
                value = value >= Half ? 255 : 0;
        }
}

// Lays shadows and other translucent parts over white, and makes them opaque.
void TPictureForm::MakeAlphaOnOff() {
    auto alpha = std::make_unique<TPXBitmap>(*fBitmap->FittedAlphaChannel());
    SharpenEdges(*alpha);
    Copy().ReplaceAlphaChannel(std::make_unique<TPXBitmap>(*alpha));
    LayOverWhite(*fCopy);
    for (int y = 0; y < alpha->Height(); ++y)
        for (uint8_t& value : std::span(alpha->Scanline(y), size_t(alpha->Width())))
            value = value >= FaintestSeen ? 255 : 0;
    fCopy->ReplaceAlphaChannel(std::move(alpha));
}

// ---- Pixels ----

static bool HasOnlyGreys(const TPXBitmap& picture) {
    TColorRows rows(picture);
    for (int y = 0; y < picture.Height(); ++y)
        if (!std::ranges::all_of(std::span(rows[y], size_t(picture.Width())),
                                 [](TRGB color) { return color.r == color.g && color.g == color.b; }))
            return false;
    return true;
}

// A file that had a palette, greys or black and white keeps them as long as the picture has no more colours.
void TPictureForm::UseFewColors() {
    const TPXPixelFormat format = fBitmap->PixelFormat();
    if (format == px48RGB && fParams.SamplesPerPixel <= 2 && fParams.BitsPerSample > 8 &&
        fBitmap->IsGrayScale(0)) {
        Copy().SetPixelFormat(px16g);
        return;
    }
    // The second of two samples was an alpha channel, which doesn't count if it is opaque.
    const bool hadOneSample = fParams.SamplesPerPixel == 1 || (fParams.SamplesPerPixel == 2 && !fHasAlpha);
    const bool hadFewColors = hadOneSample || fParams.JPEG_ColorSpace == ioJPEG_GRAYLEV ||
                              fParams.J2000_ColorSpace == ioJ2000_GRAYLEV;
    const bool hasSmallSamples = TPXPixelFormats{px1g, px8p, px8g}.Has(format);
    const bool mayHaveFew =
        (format == px24RGB && (hadFewColors || !fRow.Pixels.Has(px24RGB))) || (hasSmallSamples && fHasAlpha);
    if (!mayHaveFew || fRow.Is(ftOneCodingForAll) || (fHasAlpha && !fRow.GreysWithAlpha.Has(px8p)) ||
        (fRow.PaletteBits.IsEmpty() && !HasOnlyGreys(*fBitmap)))
        return;
    if (fRow.FileType == ioJPEG) { // no need to count colours
        Copy().SetPixelFormat(px8g);
        return;
    }
    TExactColors few = IndexExactly(*fBitmap, 256);
    if (!few.Bitmap) {
        // The palette has no room for each colour in each transparency.
        const bool keepsGreys = format != px8p && fRow.GreysWithAlpha.Has(format);
        if (hasSmallSamples && fRow.Alpha == TAlphaKept::All && !keepsGreys)
            Copy().SetPixelFormat(px24RGB);
        return;
    }
    const bool isGray = std::ranges::all_of(
        few.Colors, [](TRGBA color) { return color.r == color.g && color.g == color.b && color.a == 255; });
    const bool isBilevel =
        isGray && few.Colors.size() <= 2 &&
        std::ranges::all_of(few.Colors, [](TRGBA color) { return color.r == 0 || color.r == 255; });
    if (!isGray && fRow.PaletteBits.IsEmpty())
        return;
    fColorCount = int(few.Colors.size());
    Replace(std::move(few.Bitmap));
    if (isGray)
        fCopy->SetPixelFormat(isBilevel ? px1g : px8g);
}

// Greys with alpha take at most half the room of colours with alpha.
void TPictureForm::UseGreysWithAlpha() {
    const TPXPixelFormat format = fBitmap->PixelFormat(), greys = format == px48RGB ? px16g : px8g;
    if (!fHasAlpha || !fRow.GreysWithAlpha.Has(greys) || fParams.IsDepthSetByCaller() ||
        (format != px24RGB && format != px48RGB))
        return;
    const bool hasProfileOfColors = CarriesProfile() && fParams.InputICCProfile().InputColorSpace() == "RGB ";
    if (!hasProfileOfColors && fBitmap->IsGrayScale(0))
        Copy().SetPixelFormat(greys);
}

// Converts the picture to the nearest format that the writer takes and that holds the picture.
void TPictureForm::ConvertForWriter() {
    TPXPixelFormats taken = fRow.Pixels;
    const bool isSavedBack = fParams.FileTypeAsRead() == fRow.FileType;
    if (fRow.Is(ftBilevelSavedBack) && fParams.BitsPerSample == 1 &&
        (isSavedBack || fParams.IsDepthSetByCaller()))
        taken.Include(px1g);
    if (fHasAlpha)
        taken = taken - GreyFormats - TPXPixelFormats{px8p} + fRow.GreysWithAlpha;
    TPXPixelFormat format = fBitmap->PixelFormat();
    while (!taken.Has(format) && format != px24RGB)
        format = format == px1g                                       ? px8g
                 : format == px32f                                    ? px16g
                 : format == px16g && fHasAlpha && taken.Has(px48RGB) ? px48RGB
                 : format == px16g                                    ? px8g
                                                                      : px24RGB;
    if (format != fBitmap->PixelFormat())
        Copy().SetPixelFormat(format);
    if (fCopy && !fHasAlpha)
        fCopy->RemoveAlphaChannel(); // some readers refuse an opaque one with greys
}

// ---- Parameters ----

void TPictureForm::ChooseDepth() {
    TIOFileForm needed = fParams;
    needed.SamplesPerPixel = fBitmap->ChannelCount();
    needed.BitsPerSample = fBitmap->BitCount() / fBitmap->ChannelCount();
    if (fHasAlpha && TPXPixelFormats{px8g, px16g}.Has(fBitmap->PixelFormat()))
        needed.SamplesPerPixel = 2; // distinguishes them from a palette
    if (fBitmap->PixelFormat() == px8p)
        // Writers use one bit per pixel only for exactly two colours.
        for (int bits = 8; bits >= 1 && fColorCount <= 1 << bits; --bits)
            if (fRow.PaletteBits.Has(bits) && (bits > 1 || fColorCount == 2))
                needed.BitsPerSample = bits;
    // With AutoSetBitDepth, the caller's depth is only an upper limit.
    const bool isMore =
        fParams.BitsPerSample * fParams.SamplesPerPixel >= needed.BitsPerSample * needed.SamplesPerPixel;
    const bool isCallers = fParams.IsDepthSetByCaller() && !(PXGlobalSettings().AutoSetBitDepth() && isMore);
    ChooseColorSpaces(isCallers);
    if (isCallers)
        return;
    // In a fax, white is 0. Not all programs support that for samples with a fraction.
    if (fBitmap->PixelFormat() == px32f && fParams.BitsPerSample != needed.BitsPerSample)
        fParams.TIFF_PhotometInterpret = ioTIFF_BLACKISZERO;
    fParams.BitsPerSample = needed.BitsPerSample;
    fParams.SamplesPerPixel = needed.SamplesPerPixel;
}

// A colour space of greys that only remains from the last file must not take the picture's colours away.
void TPictureForm::ChooseColorSpaces(bool hasCallersDepth) {
    const TPXPixelFormat format = fBitmap->PixelFormat();
    const bool isGray = GreyFormats.Has(format);
    const auto choose = [&](auto field, auto gray, auto color) {
        const auto wanted = fParams.WantedByCaller(field);
        auto& space = fParams.*field;
        if (isGray && !hasCallersDepth && (space == color || space != wanted))
            space = gray;
        else if (!isGray && space == gray && wanted != gray)
            space = color;
    };
    choose(&TIOFileForm::JPEG_ColorSpace, ioJPEG_GRAYLEV, ioJPEG_YCbCr);
    choose(&TIOFileForm::TIFF_JPEGColorSpace, ioJPEG_GRAYLEV, ioJPEG_YCbCr);
    choose(&TIOFileForm::J2000_ColorSpace, ioJ2000_GRAYLEV, ioJ2000_RGB);
    choose(&TIOFileForm::TGA_GrayLevel, true, false);
    if (hasCallersDepth)
        return;
    const TIOTIFFPhotometInterpret wanted = fParams.WantedByCaller(&TIOFileForm::TIFF_PhotometInterpret);
    TIOTIFFPhotometInterpret& colors = fParams.TIFF_PhotometInterpret;
    if (isGray)
        colors = colors == ioTIFF_WHITEISZERO ? colors : ioTIFF_BLACKISZERO;
    else
        colors = format == px8p                               ? ioTIFF_RGBPALETTE
                 : format == pxCMYK                           ? ioTIFF_CMYK
                 : format == pxCIELab                         ? ioTIFF_CIELAB
                 : format == px24RGB && wanted >= ioTIFF_CMYK ? wanted
                                                              : ioTIFF_RGB;
}

// Replaces a compression that remains from the last file if it doesn't suit this picture. One that the caller
// has chosen stays.
void TPictureForm::ChooseCompression() {
    TIOTIFFCompression& coding = fParams.TIFF_Compression;
    if (coding == fParams.WantedByCaller(&TIOFileForm::TIFF_Compression))
        return;
    const TPXPixelFormat format = fBitmap->PixelFormat();
    if ((IsFaxCoding(coding) && format != px1g) ||
        (IsJpegCoding(coding) && (fHasAlpha || (format != px8g && format != px24RGB))))
        coding = ioTIFF_LZW;
}

}
