// Paints row by row: the chosen pixels of a source row are converted to px24RGB, adjusted, blended and mixed
// into the target.
#include <cmath>

#include "bitmap/color_profile/icc.h"
#include "bitmap/mask/mask.h"
#include "bitmap/pixels/grey_levels.h"
#include "bitmap/pixels/pane.h"
#include "bitmap/pxxBitmaps.h"
#include "bitmap/pxxVirtualBitmaps.h"
#include "foundation/colors/blending.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/colors/compositing.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/thread_pool.h"

namespace pixolan {

namespace {

// Maps the range from the black to the white value to 0 to 255. NaN becomes 0.
uint8_t ApplyWindow(double sample, double black, double white) {
    // With black 50 and white 150, middle and range are both 100, so sample 100 gives floor(0.5 *
    // 255 + 0.5) = 128.
    double middle = (white + black) / 2;
    double range = white - black;
    // Written as a negated "greater than" because comparisons with NaN are false, so NaN ends
    // here. For equal black and white values this test and the next return for every sample, and
    // the division by the range isn't reached.
    if (!(sample > middle - range / 2))
        return 0;
    if (sample > middle + range / 2)
        return 255;
    return uint8_t(std::floor(((sample - middle) / range + 0.5) * 255 + 0.5));
}

// The results of the rendering settings for every possible sample. Three channels, or one for grey images.
using TToneTable = std::vector<uint8_t>;

// Reads the chosen columns of a source row as px24RGB, whatever the format of the image. The
// settings are worked out once, in the constructor, as tone tables; Read then only looks samples
// up. It keeps references to the image and the column list, so both must outlive it.
class TRowReader {
public:
    TRowReader(const TPXBitmap& image, const int* columns, int count);

    bool IsCopying() const { return fFormat == px24RGB && fIsOneToOne && fTones.empty(); }
    bool HasProfile() const { return fProfile != nullptr; }
    // Returns the mask inside which the settings apply, or null.
    const TPXMask* Mask() const { return fMask; }

    void Read(int row, TRGB* out) const;

private:
    bool IsInside(int x, int row) const { return !fMask || fMask->IsPointInside(x, row); }
    bool HasWindow() const { return fImage.WhiteValue() != fImage.BlackValue(); }
    bool HasContrastOrOffset() const {
        return fImage.Contrast() != 0 || fImage.GetChannelOffset(pxcRed) != 0 ||
               fImage.GetChannelOffset(pxcGreen) != 0 || fImage.GetChannelOffset(pxcBlue) != 0;
    }
    // Pushes three tables in the order red, green, blue. ReadColors looks them up by channel
    // value, so this order has to match the values of TPXChannel.
    void MakeColorTones8(bool withWindow);
    void MakeColorTones16();
    void MakeGreyTones(int samples);
    template <typename Pixel, typename Show>
    void ReadPixels(int row, TRGB* out, Show show) const;
    template <typename Pixel>
    void ReadColors(int row, TRGB* out) const;
    template <typename Sample>
    void ReadGreys(int row, TRGB* out) const;
    void ReadFloats(int row, TRGB* out) const;
    void ReadCMYK(int row, TRGB* out) const;

    const TPXBitmap& fImage;
    TPXPixelFormat fFormat;
    const int* fColumns;
    int fCount;
    // True when the columns follow each other without gaps or repeats, so that a row can be copied
    // as one block.
    bool fIsOneToOne;
    const TPXMask* fMask = nullptr;
    // Empty when no setting changes the samples; the readers then take the high byte of each
    // sample. px32f images use fHasFloatWindow instead, since a table can't be indexed by a float.
    std::vector<TToneTable> fTones;
    bool fHasFloatWindow = false;
    // Set for CMYK images that are shown through their own profile, else null.
    TPXICC* fProfile = nullptr;
    const TPXICC* fScreen = nullptr;
};

// Compares only the first and the last column, which relies on a rising list: columns 5 to 14 with
// a count of 10 give 9 == 9. The count must be at least 1.
TRowReader::TRowReader(const TPXBitmap& image, const int* columns, int count)
    : fImage(image), fFormat(image.PixelFormat()), fColumns(columns), fCount(count),
      fIsOneToOne(columns[count - 1] - columns[0] == count - 1) {
    bool honoursMask = fFormat != px32RGB;
    if (honoursMask && image.AdjustmentsMaskOpt() && !image.AdjustmentsMaskOpt()->IsEmpty())
        fMask = image.AdjustmentsMaskOpt();

    // For px32RGB the black and white values are left out, so a window alone makes no tables for
    // it.
    if (fFormat == px24RGB && (HasContrastOrOffset() || HasWindow()))
        MakeColorTones8(true);
    else if (fFormat == px32RGB && HasContrastOrOffset())
        MakeColorTones8(false);
    else if (fFormat == px48RGB && (HasContrastOrOffset() || HasWindow()))
        MakeColorTones16();
    else if (fFormat == px8g && HasWindow())
        MakeGreyTones(256);
    else if (fFormat == px16g && HasWindow())
        MakeGreyTones(65536);
    fHasFloatWindow = fFormat == px32f && HasWindow();

    TPXICC* profile = image.ColorProfileOpt();
    // The screen profile is fetched here, before rows are read, because fetching it may change the
    // image. An absent or invalid profile leaves fProfile null, and ReadCMYK then converts without
    // one.
    if (fFormat == pxCMYK && PXGlobalSettings().ApplyColorProfileOnRendering() && profile &&
        profile->IsValid()) {
        fProfile = profile;
        fScreen = &const_cast<TPXBitmap&>(image).RenderColorProfile(); // made on first use
    }
}

void TRowReader::MakeColorTones8(bool withWindow) {
    // The factor is held in 1/65536 steps. With a factor of 2 and an offset of 20, sample 100
    // becomes (100 + 20 - 128) * 2 + 128 = 112, so contrast spreads the values around 128.
    int factor = int(ContrastFactor(fImage.Contrast()) * 65536);
    for (TPXChannel channel : {pxcRed, pxcGreen, pxcBlue}) {
        TToneTable& table = fTones.emplace_back(256);
        // Held in 64 bits so that the product with the 16-bit fraction can't overflow before it is
        // clamped.
        int64_t offset = fImage.GetChannelOffset(channel);
        for (int i = 0; i < 256; ++i) {
            int64_t value = (i + offset - 128) * factor / 65536 + 128;
            table[i] = uint8_t(std::clamp<int64_t>(value, 0, 255));
            // The window works on the value that already has contrast and offset. MakeColorTones16
            // does it the other way round, so the two can't share this loop as it stands.
            if (withWindow && HasWindow())
                table[i] = ApplyWindow(table[i], fImage.BlackValue(), fImage.WhiteValue());
        }
    }
}

void TRowReader::MakeColorTones16() {
    double factor = ContrastFactor(fImage.Contrast());
    for (TPXChannel channel : {pxcRed, pxcGreen, pxcBlue}) {
        TToneTable& table = fTones.emplace_back(65536);
        int offset = fImage.GetChannelOffset(channel);
        for (int i = 0; i < 65536; ++i) {
            // The factor 257 spreads 0 to 255 over the full 16 bits: 255 * 257 = 65535 and 128 *
            // 257 = 32896. The contrast then pivots on 32768, and the shift by 8 brings the result
            // back to 8 bits.
            int sample = HasWindow() ? ApplyWindow(i, fImage.BlackValue(), fImage.WhiteValue()) * 257 : i;
            double value = (double(sample) + offset - 32768) * factor + 32768;
            table[i] = uint8_t(int(std::clamp(value, 0.0, 65535.0)) >> 8);
        }
    }
}

void TRowReader::MakeGreyTones(int samples) {
    TToneTable& table = fTones.emplace_back(samples);
    for (int i = 0; i < samples; ++i)
        table[i] = ApplyWindow(i, fImage.BlackValue(), fImage.WhiteValue());
}

uint8_t HighByte(uint8_t sample) {
    return sample;
}
uint8_t HighByte(uint16_t sample) {
    return uint8_t(sample >> 8);
}

// `show(pixel, column)` returns the colour of a pixel. For an image with a pixel event, only the chosen
// pixels are computed.
template <typename Pixel, typename Show>
void TRowReader::ReadPixels(int row, TRGB* out, Show show) const {
    // Each segment is shown at once, before the next one is asked for, because GetSegment may
    // reuse one buffer for its results.
    if (fImage.OnRenderVirtualPixel()) {
        for (int i = 0; i < fCount; ++i)
            out[i] =
                show(*reinterpret_cast<const Pixel*>(fImage.GetSegment(row, fColumns[i], 1)), fColumns[i]);
        return;
    }
    const Pixel* source = fImage.Row<Pixel>(row);
    for (int i = 0; i < fCount; ++i)
        out[i] = show(source[fColumns[i]], fColumns[i]);
}

template <typename Pixel>
void TRowReader::ReadColors(int row, TRGB* out) const {
    // The mask is tested per pixel with the source column, not with the position in the output,
    // because the mask lies over the source image.
    ReadPixels<Pixel>(row, out, [&](Pixel pixel, int x) -> TRGB {
        if (!fTones.empty() && IsInside(x, row))
            return {fTones[pxcBlue][pixel.b], fTones[pxcGreen][pixel.g], fTones[pxcRed][pixel.r]};
        return {HighByte(pixel.b), HighByte(pixel.g), HighByte(pixel.r)};
    });
}

template <typename Sample>
void TRowReader::ReadGreys(int row, TRGB* out) const {
    ReadPixels<Sample>(row, out, [&](Sample sample, int x) {
        uint8_t grey = !fTones.empty() && IsInside(x, row) ? fTones[0][sample] : HighByte(sample);
        return TRGB{grey, grey, grey};
    });
}

void TRowReader::ReadFloats(int row, TRGB* out) const {
    ReadPixels<float>(row, out, [&](float sample, int x) {
        uint8_t grey = fHasFloatWindow && IsInside(x, row)
                           ? ApplyWindow(sample, fImage.BlackValue(), fImage.WhiteValue())
                           : FloatToGrey8(sample);
        return TRGB{grey, grey, grey};
    });
}

void TRowReader::ReadCMYK(int row, TRGB* out) const {
    const TCMYK* source = fImage.Row<TCMYK>(row);
    // The chosen pixels are gathered first because both conversions below work on a contiguous
    // run. A transform that fails falls back to ConvertCMYKRowToRGB, so the row is filled either
    // way.
    std::vector<TCMYK> pixels(fCount);
    for (int i = 0; i < fCount; ++i)
        pixels[i] = source[fColumns[i]];
    if (!fProfile || !fProfile->Transform(*fScreen, pxcmsCMYK, pxcmsBGR, pixels.data(), out, fCount))
        ConvertCMYKRowToRGB(pixels.data(), out, fCount);
}

void TRowReader::Read(int row, TRGB* out) const {
    // Without tones or a float window, the image can deliver finished colours itself, whatever its
    // format. An image with a pixel event therefore gets to the switch below only when samples
    // have to pass through the settings first.
    if (fImage.OnRenderVirtualPixel() && fTones.empty() && !fHasFloatWindow) {
        for (int i = 0; i < fCount; ++i)
            out[i] = fImage.Pixels(fColumns[i], row);
        return;
    }
    switch (fFormat) {
    case px24RGB:
        // IsCopying has made sure that the columns are contiguous, so the first one is enough to
        // find the whole run.
        if (IsCopying())
            memcpy(out, fImage.Row<TRGB>(row) + fColumns[0], size_t(fCount) * sizeof(TRGB));
        else
            ReadColors<TRGB>(row, out);
        break;
    case px32RGB:
        ReadColors<TRGBA>(row, out);
        break;
    case px48RGB:
        ReadColors<TRGB48>(row, out);
        break;
    case px8g:
        ReadGreys<uint8_t>(row, out);
        break;
    case px16g:
        ReadGreys<uint16_t>(row, out);
        break;
    case px32f:
        ReadFloats(row, out);
        break;
    case pxCMYK:
        ReadCMYK(row, out);
        break;
    case px1g: {
        const uint8_t* source = fImage.Scanline(row);
        for (int i = 0; i < fCount; ++i) {
            // The leftmost pixel is the highest bit. Column 10 lies in byte 1, and a shift by 2
            // moves its bit 0x20 to 0x80.
            uint8_t grey = source[fColumns[i] >> 3] << (fColumns[i] & 7) & 0x80 ? 255 : 0;
            out[i] = {grey, grey, grey};
        }
        break;
    }
    case px8p: {
        const uint8_t* source = fImage.Scanline(row);
        // RenderSpan has already returned for a px8p image without a palette.
        const TRGB* palette = fImage.PaletteBuffer();
        for (int i = 0; i < fCount; ++i)
            out[i] = palette[source[fColumns[i]]];
        break;
    }
    case pxCIELab: {
        // A pixel equal to its left neighbour reuses that result, which saves the conversion in
        // even areas and for columns that repeat in an enlargement.
        const TCIELab* source = fImage.Row<TCIELab>(row);
        for (int i = 0; i < fCount; ++i)
            out[i] = i > 0 && source[fColumns[i]] == source[fColumns[i - 1]]
                         ? out[i - 1]
                         : CIELabToTRGB(source[fColumns[i]]);
        break;
    }
    case pxNull:
        break;
    }
}

// Supplies the three mixing weights per pixel, one for each colour byte, that MixRow and a pane's
// CoverRow take. The rows share one buffer, so a result lasts until the next ForRow, and each band
// of rows needs an object of its own.
class TRowWeights {
public:
    // `alpha` is the image's channel in the image's size, or null when the alpha is in the pixels.
    TRowWeights(const TPXRenderSpan& span, const TPXBitmap& image, const TPXBitmap* alpha)
        : fSpan(span), fImage(image), fAlpha(alpha) {
        // The smaller of transparency and alpha counts, and opacity then scales it. With opacity
        // 0.5 and transparency 200, alpha 255 gives 100 and alpha 100 gives 50.
        for (int alpha = 0; alpha < 256; ++alpha)
            fWeightOfAlpha[alpha] = uint8_t(std::clamp(
                span.Opacity * std::min(std::clamp(span.Transparency, 0, 255), alpha), 0.0, 255.0));
        // The extra byte at the end takes the fourth byte that Set writes for the last pixel. The
        // initial fill is the complete answer when the span uses no alpha.
        fWeights.assign(size_t(span.X2 - span.X1 + 1) * 3 + 1, fWeightOfAlpha[255]);
    }

    const uint8_t* ForRow(int row) {
        if (!fSpan.UseAlpha)
            return fWeights.data();
        int count = fSpan.X2 - fSpan.X1 + 1;
        if (!fAlpha) {
            const TRGBA* source = fImage.Row<TRGBA>(row);
            for (int i = 0; i < count; ++i)
                Set(i, source[fSpan.Columns[i]].a);
        } else if (fAlpha->OnRenderVirtualPixel()) {
            for (int i = 0; i < count; ++i)
                Set(i, fAlpha->Pixels_px8(fSpan.Columns[i], row));
        } else {
            const uint8_t* source = fAlpha->Scanline(row);
            const bool isOneToOne = fSpan.Columns[count - 1] - fSpan.Columns[0] == count - 1;
            for (int i = 0; i < count; ++i) {
                // Any value other than all zeros or all ones leads to the single pixel below,
                // which is what happens for scaled columns and for the last few pixels.
                uint64_t eight = 1;
                if (isOneToOne && i + 8 <= count)
                    memcpy(&eight, source + fSpan.Columns[i], sizeof eight);
                if (eight == 0 || eight == ~uint64_t(0)) { // as in most of a figure and around it
                    // Writes 24 weights for eight equal pixels. The low byte is 0 or 255 and so is
                    // itself the alpha to look up; the loop's own step adds the eighth pixel to
                    // the 7 skipped.
                    memset(&fWeights[size_t(i) * 3], fWeightOfAlpha[eight & 255], 3 * sizeof eight);
                    i += 7;
                } else {
                    Set(i, source[fSpan.Columns[i]]);
                }
            }
        }
        return fWeights.data();
    }

private:
    void Set(int i, uint8_t alpha) {
        // Stores once instead of three times; the fourth byte is overwritten by the next pixel.
        uint32_t weights = fWeightOfAlpha[alpha] * 0x01010101u;
        // Pixels must be set from left to right, or the fourth byte would spoil weights that are
        // already in place.
        memcpy(&fWeights[size_t(i) * 3], &weights, sizeof weights);
    }

    const TPXRenderSpan& fSpan;
    const TPXBitmap& fImage;
    const TPXBitmap* fAlpha;
    std::array<uint8_t, 256> fWeightOfAlpha;
    std::vector<uint8_t> fWeights;
};

// Returns the entry of the colour map for each grey value.
std::vector<TRGB> ColorsOfGreys(const TPXArrayOfTRGB& map) {
    // Spreads a map of any length except zero over the greys: with two entries, greys 0 to 127
    // take the first and 128 to 255 the second.
    std::vector<TRGB> colors(256);
    for (size_t grey = 0; grey < 256; ++grey)
        colors[grey] = map[grey * map.size() / 256];
    return colors;
}

void ApplyColorMap(const std::vector<TRGB>& colorsOfGreys, TRGB* pixels, int count) {
    // The coefficients are percentages, hence the division by 100. The clamp keeps the index
    // inside the table when they add up to more than 100.
    auto weight = PXGlobalSettings().GetColorToGrayCoefficients();
    for (int i = 0; i < count; ++i) {
        int grey = (pixels[i].r * weight.Red + pixels[i].g * weight.Green + pixels[i].b * weight.Blue) / 100;
        pixels[i] = colorsOfGreys[std::clamp(grey, 0, 255)];
    }
}

}

// Draws one rectangle of the target, with span.Columns and span.Rows naming the source pixel for
// each target pixel. A provider renders first; the code below follows it only if there is a pixel
// event too. Each row is then read, blended with what lies beneath, mixed by its weights and
// finally put through the colour map.
void TPXBitmap::RenderSpan(const TPXRenderSpan& span, const TPXArrayOfTRGB& colorMap) const {
    auto* pane = dynamic_cast<TPXPane*>(&span.Dest);
    TPXBitmap& window = TPXPane::WindowOf(span.Dest);
    if (fVirtualBitmapProvider) {
        fVirtualBitmapProvider->Render(*this, {window, span.X1, span.Y1, span.X2, span.Y2, span.Columns,
                                               span.Rows, span.SolidBackground, span.RenderOperation,
                                               span.Transparency, span.UseAlpha, span.Opacity});
        if (pane)
            pane->TakeFromWindow({span.X1, span.Y1, span.X2, span.Y2});
        if (!fOnRenderVirtualPixel)
            return;
    }
    if (PixelFormat() == pxNull || (PixelFormat() == px8p && PaletteLength() == 0))
        return;

    int count = span.X2 - span.X1 + 1;
    TRowReader reader(*this, span.Columns, count);
    bool isMixing = span.UseAlpha || span.Transparency < 255 || span.Opacity < 1;
    bool isBlending = span.RenderOperation != pxlNormal;
    std::vector<TRGB> colorsOfGreys;
    if (!colorMap.empty())
        colorsOfGreys = ColorsOfGreys(colorMap);
    // A row that repeats the one above, like most rows of an enlargement, is copied from there.
    bool canRepeat = !pane && !isBlending && (!isMixing || span.SolidBackground);

    // Held until all bands are painted, because each TRowWeights has only a plain pointer to it.
    std::shared_ptr<const TPXBitmap> alpha;
    if (span.UseAlpha && AlphaLocation() != iaRGBA)
        alpha = FittedAlphaChannel();

    auto paint = [&](int, int firstRow, int endRow) {
        TRowWeights weights(span, *this, alpha.get());
        std::vector<TRGB> pixels(count), blended(isBlending ? count : 0);
        for (int i = firstRow; i < endRow; ++i) {
            int row = span.Rows[i], y = span.Y1 + i;
            TRGB* target = window.Row<TRGB>(y) + span.X1;
            // The first row of a band is made anew even if it repeats, since the row above belongs
            // to another band that may not be finished. The copied row already has the colour map,
            // so the rest of the loop is skipped.
            if (canRepeat && i > firstRow && row == span.Rows[i - 1]) {
                memcpy(target, window.Row<TRGB>(y - 1) + span.X1, size_t(count) * sizeof(TRGB));
                continue;
            }

            // Without mixing or blending the row is read straight into the target, which saves a
            // copy.
            TRGB* drawn = isMixing || isBlending ? pixels.data() : target;
            reader.Read(row, drawn);
            if (isBlending) {
                if (pane)
                    pane->ReadRow({span.X1, y}, blended.data(), count);
                else
                    std::copy_n(target, count, blended.data());
                BlendRow(drawn, blended.data(), count, span.RenderOperation, y);
                // Outside the mask the blended colour is replaced by the plain source pixel, which
                // is still mixed by its weight below.
                for (int x = 0; reader.Mask() && x < count; ++x)
                    if (!reader.Mask()->IsPointInside(span.Columns[x], row))
                        blended[x] = drawn[x];
            }
            TRGB* result = isBlending ? blended.data() : drawn;
            const uint8_t* rowWeights = isMixing ? weights.ForRow(row) : nullptr;
            if (pane)
                pane->CoverRow({span.X1, y}, drawn, result, rowWeights, count);
            if (isMixing)
                MixRow(result, rowWeights, target, count);
            else if (isBlending)
                std::copy_n(result, count, target);
            // The map comes last, so it recolours the finished mixture and not just the image's
            // own share.
            if (!colorsOfGreys.empty())
                ApplyColorMap(colorsOfGreys, target, count);
            if (!colorsOfGreys.empty() && pane)
                ApplyColorMap(colorsOfGreys, pane->Row<TRGB>(y) + span.X1, count);
        }
    };

    // Threads don't pay for small parts, nor where rows are only copied. Computed images can be read by one
    // thread only.
    const int64_t worthThreads = pane || isBlending ? 1 << 17 : 2 << 20;
    int rows = span.Y2 - span.Y1 + 1;
    // Counts only the rows that are really computed: 400 target rows that show source rows 0 to 99
    // count as 100. This relies on rising source rows.
    int madeRows = canRepeat ? std::min(rows, span.Rows[rows - 1] - span.Rows[0] + 1) : rows;
    bool isCopying = reader.IsCopying() && !pane && !isMixing && !isBlending;
    // GetSegment computes such pixels into one buffer of the image, which several threads would
    // overwrite for each other.
    bool isComputed = fIsVirtual || (alpha && alpha->IsVirtual());
    bool isAlone = isCopying || isComputed || reader.HasProfile() || int64_t(count) * madeRows < worthThreads;
    RunInBandCount(isAlone ? 1 : GetImageProcThreadCount(count, rows), rows, paint);
}

}
