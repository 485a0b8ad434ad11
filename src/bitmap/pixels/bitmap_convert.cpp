// Converts every pixel format to every other. A source class provides its pixels as grey and colour of each
// depth; a target takes what it stores.
#include <algorithm>
#include <cmath>
#include <new>

#include "bitmap/color_profile/icc.h"
#include "bitmap/neurquant.h"
#include "bitmap/pixels/grey_levels.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/definitions/pixel_formats.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/thread_pool.h"

namespace pixolan {

namespace {

// The weights add up to 1000, so white stays 65535, and the largest sum, 65535000, fits in 32
// bits.
uint16_t Grey16Of(uint32_t red, uint32_t green, uint32_t blue) {
    return uint16_t((212 * red + 713 * green + 75 * blue) / 1000);
}

// These are the Rec. 709 weights. They add up to 1, so the result keeps the scale of its input.
float GreyFloatOf(double red, double green, double blue) {
    return float(0.2126 * red + 0.7152 * green + 0.0722 * blue);
}

TRGB48 GreyRGB48(uint16_t grey) {
    return {grey, grey, grey};
}

// Grey by the weights from the global settings, in percent. They are read on construction, so one
// object gives consistent results even if the settings change meanwhile. The limit matters when
// the weights exceed 100 in total: with 40, 60 and 20, white would give 306 and is cut to 255.
struct TGreyFormula {
    int Red, Green, Blue;

    TGreyFormula() {
        auto weights = PXGlobalSettings().GetColorToGrayCoefficients();
        Red = weights.Red;
        Green = weights.Green;
        Blue = weights.Blue;
    }
    uint8_t Of(int red, int green, int blue) const {
        return uint8_t(std::min((red * Red + green * Green + blue * Blue) / 100, 255));
    }
};

// The leftmost pixel is the highest bit of its byte, and a set bit is white. Pixel 10 is in
// Row[1], shifted down by 7 - 2 = 5.
struct TBits {
    const uint8_t* Row;

    bool Bit(int x) const { return (Row[x >> 3] >> (7 - (x & 7))) & 1; }
    uint8_t Grey8(int x) const { return Bit(x) ? 255 : 0; }
    uint16_t Grey16(int x) const { return Bit(x) ? 65535 : 0; }
    float GreyFloat(int x) const { return Bit(x) ? 1 : 0; }
    TRGB Color(int x) const { return {Grey8(x), Grey8(x), Grey8(x)}; }
    TRGB48 Color48(int x) const { return GreyRGB48(Grey16(x)); }
};

// Multiplying by 257 repeats the byte in both halves, so 0x80 becomes 0x8080 and 255 becomes
// exactly 65535.
struct TGreys8 {
    const uint8_t* Row;

    uint8_t Grey8(int x) const { return Row[x]; }
    uint16_t Grey16(int x) const { return uint16_t(Row[x] * 257); }
    float GreyFloat(int x) const { return float(Row[x]) / 255; }
    TRGB Color(int x) const { return {Row[x], Row[x], Row[x]}; }
    TRGB48 Color48(int x) const { return GreyRGB48(Grey16(x)); }
};

// Taking the high byte undoes the widening of TGreys8: 0x8080 gives 0x80 again.
struct TGreys16 {
    const uint16_t* Row;

    uint8_t Grey8(int x) const { return uint8_t(Row[x] >> 8); }
    uint16_t Grey16(int x) const { return Row[x]; }
    float GreyFloat(int x) const { return float(Row[x]) / 65535; }
    TRGB Color(int x) const { return {Grey8(x), Grey8(x), Grey8(x)}; }
    TRGB48 Color48(int x) const { return GreyRGB48(Row[x]); }
};

struct TFloats {
    const float* Row;

    uint8_t Grey8(int x) const { return FloatToGrey8(Row[x]); }
    uint16_t Grey16(int x) const { return FloatToGrey16(Row[x]); }
    float GreyFloat(int x) const { return Row[x]; }
    TRGB Color(int x) const { return {Grey8(x), Grey8(x), Grey8(x)}; }
    TRGB48 Color48(int x) const { return GreyRGB48(Grey16(x)); }
};

// Only the 8 bit grey follows the weights from the settings. The deeper greys use fixed weights,
// so the same pixel can have a different brightness in px8g and px16g.
struct TColors24 {
    const TRGB* Row;
    TGreyFormula Grey;

    uint8_t Grey8(int x) const { return Grey.Of(Row[x].r, Row[x].g, Row[x].b); }
    uint16_t Grey16(int x) const { return Grey16Of(Row[x].r * 257u, Row[x].g * 257u, Row[x].b * 257u); }
    float GreyFloat(int x) const { return GreyFloatOf(Row[x].r, Row[x].g, Row[x].b) / 255; }
    TRGB Color(int x) const { return Row[x]; }
    TRGB48 Color48(int x) const { return TRGBToTRGB48(Row[x]); }
};

struct TColors48 {
    const TRGB48* Row;
    TGreyFormula Grey;

    uint8_t Grey8(int x) const { return Grey.Of(Row[x].r >> 8, Row[x].g >> 8, Row[x].b >> 8); }
    uint16_t Grey16(int x) const { return Grey16Of(Row[x].r, Row[x].g, Row[x].b); }
    float GreyFloat(int x) const { return GreyFloatOf(Row[x].r, Row[x].g, Row[x].b) / 256 / 255; }
    // The fields of TRGB are given blue first, here as in the other initialisers.
    TRGB Color(int x) const {
        return {uint8_t(Row[x].b >> 8), uint8_t(Row[x].g >> 8), uint8_t(Row[x].r >> 8)};
    }
    TRGB48 Color48(int x) const { return Row[x]; }
};

// The format is chosen once per row, and the loop is then compiled for each pair of source and
// target. The formats that aren't listed, such as px1g and pxCMYK, leave the row untouched, so
// callers have to deal with them beforehand.
template <typename Source>
void ConvertRow(const Source& source, TPXPixelFormat format, void* row, int width) {
    auto fill = [&](auto* target, auto take) {
        for (int x = 0; x < width; ++x)
            target[x] = take(x);
    };
    switch (format) {
    case px8p: // with a grey ramp as palette
    case px8g:
        fill(static_cast<uint8_t*>(row), [&](int x) { return source.Grey8(x); });
        break;
    case px16g:
        fill(static_cast<uint16_t*>(row), [&](int x) { return source.Grey16(x); });
        break;
    case px32f:
        fill(static_cast<float*>(row), [&](int x) { return source.GreyFloat(x); });
        break;
    case px24RGB:
        fill(static_cast<TRGB*>(row), [&](int x) { return source.Color(x); });
        break;
    case px48RGB:
        fill(static_cast<TRGB48*>(row), [&](int x) { return source.Color48(x); });
        break;
    case px32RGB:
        // The pixels start opaque. Real opacity is written later by SynchronizeRGBA.
        fill(static_cast<TRGBA*>(row), [&](int x) {
            TRGB color = source.Color(x);
            return TRGBA{color.b, color.g, color.r, 255};
        });
        break;
    default:
        break;
    }
}

}

// Converts to the colours in which the picture is shown.
static void ConvertInks(const TPXBitmap& source, int y, TRGB* colors) {
    // Built on the first call. Initialisation of a local static is thread-safe, which matters
    // because ConvertRows calls this from several bands.
    static const std::unique_ptr<const TPXICC> screen = [] {
        auto profile = std::make_unique<TPXICC>();
        profile->Assign_sRGBProfile();
        return profile;
    }();
    const TCMYK* inks = source.Row<TCMYK>(y);
    TPXICC* own = PXGlobalSettings().ApplyColorProfileOnRendering() ? source.ColorProfileOpt() : nullptr;
    // The plain formula takes over when profiles are switched off, or the image has no valid one,
    // or the transform fails. It writes the whole row, so nothing of a failed transform remains.
    if (!own || !own->IsValid() ||
        !own->Transform(*screen, pxcmsCMYK, pxcmsBGR, inks, colors, source.Width()))
        ConvertCMYKRowToRGB(inks, colors, source.Width());
}

// Returns the row as px24RGB, in `buffer` unless it has that format already.
static const TRGB* RowAsColors(const TPXBitmap& source, int y, std::vector<TRGB>& buffer) {
    // The buffer needs room for a full row. The result may point into the source instead, and a
    // result in the buffer lasts only until the next row is put there.
    int width = source.Width();
    switch (source.PixelFormat()) {
    case px24RGB:
        return source.Row<TRGB>(y);
    case px8p: {
        const uint8_t* row = source.Scanline(y);
        for (int x = 0; x < width; ++x)
            buffer[x] = source.PaletteBuffer()[row[x]];
        break;
    }
    case px32RGB: {
        const TRGBA* row = source.Row<TRGBA>(y);
        for (int x = 0; x < width; ++x)
            buffer[x] = {row[x].b, row[x].g, row[x].r};
        break;
    }
    case pxCMYK:
        ConvertInks(source, y, buffer.data());
        break;
    case pxCIELab: {
        // A pixel equal to its left neighbour takes over that result, which saves the conversion
        // in even areas.
        const TCIELab* row = source.Row<TCIELab>(y);
        for (int x = 0; x < width; ++x)
            buffer[x] = x > 0 && row[x] == row[x - 1] ? buffer[x - 1] : CIELabToTRGB(row[x]);
        break;
    }
    case px1g:
        ConvertRow(TBits{source.Scanline(y)}, px24RGB, buffer.data(), width);
        break;
    case px8g:
        ConvertRow(TGreys8{source.Scanline(y)}, px24RGB, buffer.data(), width);
        break;
    case px16g:
        ConvertRow(TGreys16{source.Row<uint16_t>(y)}, px24RGB, buffer.data(), width);
        break;
    case px32f:
        ConvertRow(TFloats{source.Row<float>(y)}, px24RGB, buffer.data(), width);
        break;
    case px48RGB:
        ConvertRow(TColors48{source.Row<TRGB48>(y), {}}, px24RGB, buffer.data(), width);
        break;
    case pxNull:
        break;
    }
    return buffer.data();
}

// The pixels must have been allocated already, in the size of the source, because the width and
// height of this bitmap drive the reading too. A px1g target isn't handled here;
// CopyAndConvertFormat sends it elsewhere.
void TPXBitmap::ConvertRows(const TPXBitmap& source) {
    TPXPixelFormat from = source.PixelFormat(), to = PixelFormat();
    // Made once before the bands start, so the rows share the same weights.
    TGreyFormula grey;
    const bool isQuick = from == px32RGB && to == px24RGB;

    auto convertRow = [&](int y, std::vector<TRGB>& colors) {
        uint8_t* target = Scanline(y);
        if (isQuick) {
            std::transform(source.Row<TRGBA>(y), source.Row<TRGBA>(y) + fWidth, Row<TRGB>(y),
                           [](TRGBA pixel) {
                               return TRGB{pixel.b, pixel.g, pixel.r};
                           });
        } else if (to == pxCMYK) {
            ConvertRGBRowToCMYK(RowAsColors(source, y, colors), Row<TCMYK>(y), fWidth);
        } else if (to == pxCIELab) {
            const TRGB* row = RowAsColors(source, y, colors);
            TCIELab* lab = Row<TCIELab>(y);
            for (int x = 0; x < fWidth; ++x)
                lab[x] = x > 0 && row[x] == row[x - 1] ? lab[x - 1] : TRGBToCIELab(row[x]);
        } else if (from == px1g) {
            ConvertRow(TBits{source.Scanline(y)}, to, target, fWidth);
        } else if (from == px8g) {
            ConvertRow(TGreys8{source.Scanline(y)}, to, target, fWidth);
        } else if (from == px16g) {
            ConvertRow(TGreys16{source.Row<uint16_t>(y)}, to, target, fWidth);
        } else if (from == px32f) {
            ConvertRow(TFloats{source.Row<float>(y)}, to, target, fWidth);
        } else if (from == px48RGB) {
            ConvertRow(TColors48{source.Row<TRGB48>(y), grey}, to, target, fWidth);
        } else {
            // The remaining sources, such as px8p, px32RGB and pxCMYK, are first brought to
            // px24RGB and then treated as that.
            ConvertRow(TColors24{RowAsColors(source, y, colors), grey}, to, target, fWidth);
        }
    };
    auto convertBand = [&](int, int firstRow, int endRow) {
        // Each band has its own buffer, as the threads would otherwise overwrite each other's
        // rows.
        std::vector<TRGB> colors(fWidth);
        for (int y = firstRow; y < endRow; ++y)
            convertRow(y, colors);
    };
    // Computed images can be read by one thread only.
    RunInBandCount(source.IsVirtual() ? 1 : GetImageProcThreadCount(fWidth, fHeight, isQuick), fHeight,
                   convertBand);
}

void TPXBitmap::ConvertToPalette(const TPXBitmap& source) {
    // The quantizer is given px24RGB only. Other formats are converted first, and the second call
    // then passes this test.
    if (source.PixelFormat() != px24RGB) {
        TPXBitmap colors(source.Width(), source.Height(), px24RGB);
        colors.ConvertRows(source);
        ConvertToPalette(colors);
        return;
    }
    std::fill(fRGBPalette.begin(), fRGBPalette.end(), TRGB{});
    // The quantizer gets between 2 and 256 entries, so 0 becomes 2 and 1000 becomes 256. Entries
    // beyond that part stay black from the fill above.
    TPXQuantizer quantizer(source, std::span(fRGBPalette).first(size_t(std::clamp(fPaletteUsed, 2, 256))));
    for (int y = 0; y < fHeight; ++y) {
        const TRGB* colors = source.Row<TRGB>(y);
        uint8_t* indexes = Scanline(y);
        for (int x = 0; x < fWidth; ++x)
            indexes[x] = x > 0 && colors[x] == colors[x - 1] ? indexes[x - 1]
                                                             : uint8_t(quantizer.GetRGBIndex(colors[x]));
    }
}

// Fills pixels that are already allocated in the target format. Different sizes, equal formats or
// an empty image make it return without any sign, so the caller has to prepare the target
// properly.
void TPXBitmap::CopyAndConvertFormat(const TPXBitmap& source) {
    TPXPixelFormat from = source.PixelFormat(), to = PixelFormat();
    if (!source.IsSize(Width(), Height()) || from == pxNull || from == to || IsEmpty())
        return;
    // The black and white values are in units of the old format's samples, so they are first applied to the
    // pixels.
    if (source.BlackValue() != source.WhiteValue()) {
        // Works on a copy because the source is const. StretchValues has to leave the two values
        // equal, or this call would repeat without end.
        TPXBitmap stretched(source);
        stretched.StretchValues();
        return CopyAndConvertFormat(stretched);
    }
    if (to == px1g) {
        ConvertToBilevel(source);
    } else if (to == px8p && from == px1g) {
        // The bits are stored unchanged as indexes 0 and 1, so entry 1 has to be white.
        fRGBPalette[1] = {255, 255, 255};
        for (int y = 0; y < fHeight; ++y)
            for (int x = 0; x < fWidth; ++x)
                Scanline(y)[x] = source.Pixels_px1g(x, y);
    } else if (to == px8p && !GreyFormats.Has(from)) {
        ConvertToPalette(source);
    } else {
        // With this ramp index 100 shows grey 100, which lets ConvertRow store grey values
        // directly as px8p indexes.
        for (size_t i = 0; i < fRGBPalette.size(); ++i)
            fRGBPalette[i] = {uint8_t(i), uint8_t(i), uint8_t(i)};
        LoadPaletteIntoBitmap(); // else the old palette of a TBitmap would come back
        ConvertRows(source);
    }
    // The flag described the former pixels.
    fFull = false;
    // The px8p branches above have changed the palette since any earlier loading.
    LoadPaletteIntoBitmap();
    if (source.HasAlphaChannel() && !fIsAlpha)
        AlphaChannel()->AssignEx(*source.AlphaChannelOpt(), false);
}

// Builds the new pixels in a second bitmap and then takes them over. Virtual images are only set
// up again in the new format, and empty ones only change their format.
void TPXBitmap::SetPixelFormat(TPXPixelFormat value) {
    if (value == PixelFormat())
        return;
    if (fIsVirtual) {
        MakeVirtual(fWidth, fHeight, value, fBitAlignment);
        return;
    }
    if (IsEmpty() || value == pxNull) {
        if (value == pxNull)
            FreeImage();
        SetFormatWithoutPixels(value);
        return;
    }
    // Other formats have no fourth byte, so opacity kept there has to be moved to the channel
    // before the conversion.
    if (value != px32RGB)
        SetAlphaLocation(iaAlphaChannel);

    // The alpha channel stays where it is; only the pixels are made again.
    TPXBitmap converted;
    converted.fMinFileSize = fMinFileSize;
    converted.fBitAlignment = fBitAlignment;
    converted.fOrigin = fOrigin;
    // Marked as a channel so that CopyAndConvertFormat doesn't copy the alpha channel into it.
    converted.fIsAlpha = true;
    converted.fPaletteUsed = fPaletteUsed;
    converted.fDefaultDitherMethod = fDefaultDitherMethod;
    // The old pixels are still in place here, so a failed allocation doesn't lose them.
    if (!converted.AllocatePixels(fWidth, fHeight, value))
        throw std::bad_alloc();
    converted.CopyAndConvertFormat(*this);
    // The conversion has applied these values to the pixels. Keeping them would stretch the image
    // twice.
    fBlackValue = fWhiteValue = 0;
    // The profile survives only a change between two screen formats. fPixelFormat must still be
    // the old format here, so this comes before TakePixels.
    if (!ScreenFormats.Has(value) || !ScreenFormats.Has(fPixelFormat))
        fColorProfile.reset();
    TakePixels(converted);
}

// The result tells whether the bitmap now has an allowed format; an empty set allows any. Without
// autoConvert the bitmap is never changed.
bool TPXBitmap::CheckFormat(TPXPixelFormats allowedFormats, bool autoConvert) {
    if (allowedFormats.IsEmpty() || allowedFormats.Has(PixelFormat()))
        return true;
    if (!autoConvert)
        return false;
    // Indexed by the current format, so the rows must follow the order of the enumeration. The
    // first allowed format in a row wins: a px8p image with px8g and pxCMYK allowed becomes
    // pxCMYK.
    static const std::vector<TPXPixelFormat> Preferences[] = {
        {},
        {px8g, px16g, px32f, px24RGB},                  // px1g
        {px24RGB, pxCMYK, px48RGB, pxCIELab},           // px8p
        {px16g, px32f, px24RGB, pxCMYK, px48RGB},       // px8g
        {px32f, px8g, px48RGB, px24RGB, pxCMYK},        // px16g
        {pxCMYK, pxCIELab, px48RGB, px8p, px16g, px8g}, // px24RGB
        {px16g, px8g, px24RGB, px48RGB, pxCIELab},      // px32f
        {px24RGB, px48RGB, pxCIELab, px8g},             // pxCMYK
        {px24RGB, pxCMYK, pxCIELab, px16g},             // px48RGB
        {px24RGB, pxCMYK, px48RGB, px8g},               // pxCIELab
        {px24RGB, pxCMYK, px48RGB, px8g},               // px32RGB
    };
    for (TPXPixelFormat format : Preferences[PixelFormat()])
        if (allowedFormats.Has(format)) {
            SetPixelFormat(format);
            return true;
        }
    // Reached when no preferred format is allowed, for example px1g with only px8p. pxNull comes
    // last, since changing to it gives up the image.
    for (int format = px32RGB; format >= pxNull; --format)
        if (allowedFormats.Has(TPXPixelFormat(format))) {
            SetPixelFormat(TPXPixelFormat(format));
            return true;
        }
    return false;
}

}
