/*
 * Converts the pixels of a bitmap in place between colour profiles and keeps the attached profile
 * in step with them. BringToProfile hands a copy of the picture's own profile to the two-profile
 * ConvertColors, and changes the attached profile after that reports success. The pixels go
 * through the callback form, which chooses the sample size and passes each row, or the palette, to
 * ConvertRow. BringFromElsewhere first labels pictures that have no profile, while InSRGB converts
 * a copy so that its argument stays as it is.
 */
#include "bitmap/color_profile/color_matching.h"

#include <algorithm>
#include <span>
#include <vector>

#include "bitmap/color_profile/icc.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/pixel_formats.h"

namespace pixolan {

// Converts pixels of one or three samples.
template <typename Sample, typename Color>
static void ConvertRow(Sample* row, int width, int channels, bool isCurve, const TRowConversion& convert) {
    constexpr bool IsDeep = sizeof(Sample) == 2;
    constexpr TPXCMSColorSpace Colors = IsDeep ? pxcmsRGB48 : pxcmsBGR,
                               Greys = IsDeep ? pxcmsGray16 : pxcmsGray8;
    // Input and output are the same buffer here.
    if (channels == 3 && !isCurve)
        return convert(row, Colors, row, Colors, width);
    // Each sample becomes a grey colour of its own, so 10 pixels of three channels give 30
    // entries. If the conversion writes nothing, these still hold the old samples and the row
    // keeps its values.
    std::vector<Color> colors;
    for (const Sample sample : std::span(row, size_t(width) * size_t(channels)))
        colors.push_back({sample, sample, sample});
    // A curve reads the samples as separate grey pixels. Otherwise the row has one channel, and
    // its greys pass through the RGB profile as colours.
    if (isCurve)
        convert(row, Greys, colors.data(), Colors, int(colors.size()));
    else
        convert(colors.data(), Colors, colors.data(), Colors, width);
    // Green stands for the whole result, as a sample has room for one value.
    std::ranges::transform(colors, row, &Color::g);
}

void ConvertColors(TPXBitmap& picture, const TPXICC& profile, const TRowConversion& convert) {
    const TPXPixelFormat format = picture.PixelFormat();
    const bool isCurve = profile.InputColorSpace() == "GRAY", isDeep = format == px16g || format == px48RGB;
    // The palette is treated as one row of three-channel pixels; the indexes in the picture stay
    // the same.
    if (format == px8p)
        return ConvertRow<uint8_t, TRGB>(reinterpret_cast<uint8_t*>(picture.PaletteBuffer()),
                                         picture.PaletteLength(), 3, isCurve, convert);
    if (!isDeep && format != px8g && format != px24RGB)
        return;
    for (int y = 0; y < picture.Height(); ++y)
        if (isDeep)
            ConvertRow<uint16_t, TRGB48>(picture.Row<uint16_t>(y), picture.Width(), picture.ChannelCount(),
                                         isCurve, convert);
        else
            ConvertRow<uint8_t, TRGB>(picture.Scanline(y), picture.Width(), picture.ChannelCount(), isCurve,
                                      convert);
}

bool ConvertColors(TPXBitmap& picture, TPXICC& from, const TPXICC& to) {
    // Identical bytes are tested separately, because LooksLike is true only for sRGB.
    if (from.WithColors().Raw() == to.WithColors().Raw() || from.LooksLike(to))
        return false;
    if (picture.PixelFormat() == px32RGB)
        picture.SetPixelFormat(px24RGB); // the alpha becomes a channel
    // The source stays a grey profile if it is one, so that its curve is used, but the destination
    // must be able to hold colours.
    ConvertColors(
        picture, from,
        [&](const void* input, TPXCMSColorSpace inputSpace, void* output, TPXCMSColorSpace outputSpace,
            int width) { from.Transform(to.WithColors(), inputSpace, outputSpace, input, output, width); });
    // This must be asked before FreeTransform, which ends the transform.
    const bool isDone = from.IsTransforming();
    from.FreeTransform(); // marks it as applied
    return isDone;
}

bool DescribesScreenColors(const TPXICC& profile) {
    // An applied profile no longer describes the pixels. Signatures have four characters, hence
    // the space in "RGB ".
    return profile.IsValid() && !profile.IsApplied() &&
           (profile.InputColorSpace() == "RGB " || profile.InputColorSpace() == "GRAY");
}

const TPXICC* ProfileForDocument(const TPXICC* ofBackground) {
    return ofBackground && DescribesScreenColors(*ofBackground) ? ofBackground : nullptr;
}

bool BringToProfile(TPXBitmap& picture, const TPXICC* wanted) {
    const TPXICC* const own = picture.ColorProfileOpt();
    if (!own || !DescribesScreenColors(*own))
        return false;
    // The conversion marks its source as applied, so it gets a copy.
    TPXICC from, sRGB;
    from.Assign(*own);
    if (!wanted)
        sRGB.Assign_sRGBProfile();
    if (!ConvertColors(picture, from, wanted ? *wanted : sRGB))
        return false;
    // A picture in sRGB carries no profile, because null stands for sRGB.
    if (wanted)
        picture.ColorProfile().Assign(*wanted);
    else
        picture.ColorProfile().Clear();
    return true;
}

void BringFromElsewhere(TPXBitmap& picture, const TPXICC* ofDocument) {
    const TPXICC* const own = picture.ColorProfileOpt();
    // Without a document profile there is nothing to convert to, so the picture needs no label.
    if ((!own || own->RawLen() == 0) && ScreenFormats.Has(picture.PixelFormat()) && ofDocument)
        picture.ColorProfile().Assign_sRGBProfile();
    BringToProfile(picture, ofDocument);
}

std::shared_ptr<const TPXBitmap> InSRGB(const TPXBitmap& picture) {
    // This pointer owns nothing, so the caller's picture must outlive the result.
    const std::shared_ptr<const TPXBitmap> unchanged(std::shared_ptr<void>(), &picture);
    const TPXICC* const own = picture.ColorProfileOpt();
    if (!own || !DescribesScreenColors(*own))
        return unchanged;
    TPXICC sRGB;
    sRGB.Assign_sRGBProfile();
    if (own->LooksLike(sRGB))
        return unchanged;
    const auto converted = std::make_shared<TPXBitmap>(picture);
    return BringToProfile(*converted, nullptr) ? converted : unchanged;
}

}
