/*
 * Converts decoded rows of samples into the pixels of a bitmap, and moves their alpha into a
 * separate mask. The constructor rejects unsupported layouts and works out once what holds for the
 * whole page. WriteRow then sends each row either through a shortcut or through three steps:
 * unpack the samples into bytes, words or floats, take out the alpha, and write the colours in the
 * bitmap's format. The unpacked samples stay in member buffers that the next row reuses, so one
 * writer can't serve two threads at a time.
 */
#include <algorithm>
#include <cmath>
#include <cstring>

#include <qfloat16.h>

#include "bitmap/color_profile/icc.h"
#include "bitmap/mask/mask.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/color_conversion.h"
#include "codecs/guard.h"
#include "codecs/tiff/tiff_pixels.h"
#include "foundation/pxsettings.h"
#include "params/io_params.h"
#include "platform/text/text.h"
#include "processing/rows/bits.h"

namespace pixolan {

TPXPixelFormat TIFFPixelFormat(const TTIFFReaderContext& page) {
    const int bits = page.BitsPerSample;
    const bool single = page.SamplesPerPixel == 1;
    if (page.IsBilevel())
        return px1g;
    // Tested before NativePixelFormat, so these numbers stay floats even when the caller wants
    // ordinary pixels.
    if ((page.IsGrey() && page.IsFloat() && single) || page.HasLongIntegers())
        return px32f;
    if (!page.Params->NativePixelFormat)
        return px24RGB;
    switch (page.PhotometricInterpretation) {
    case tpWhiteIsZero:
    case tpBlackIsZero:
        // Greys with additional samples become px24RGB at up to 8 bits, but px16g above that.
        // Floats only get here with more than one sample, and become px24RGB.
        return bits > 8 && !page.IsFloat() ? px16g : single ? px8g : px24RGB;
    case tpPalette:
        return single && bits <= 8 ? px8p : px24RGB;
    case tpRGB:
        return page.SamplesPerPixel >= 3 && bits >= 16 ? px48RGB : px24RGB;
    case tpCMYK:
        return page.SamplesPerPixel >= 4 ? pxCMYK : px24RGB;
    default:
        return px24RGB;
    }
}

TTIFFPixelWriter::TTIFFPixelWriter(const TTIFFReaderContext& page, TPXBitmap& bitmap)
    : fPage(page), fBitmap(bitmap),
      fSamples(page.HasPlanes() ? int(page.NeededPlanes().size()) : page.SamplesPerPixel),
      fAlphaSample(page.AlphaChannel ? page.AlphaSample() : -1), fYCbCrToRGB(page.YCbCrCoding) {
    const int colors = page.ColorSamples();
    // One 16-bit number holds all three colours, so this is the one case where fewer samples than
    // colours are accepted. WriteRow recognises it by the same comparison.
    const bool isPackedRGB =
        page.PhotometricInterpretation == tpRGB && page.SamplesPerPixel == 1 && page.BitsPerSample == 16;
    if (page.PhotometricInterpretation > tpICCLab || page.PhotometricInterpretation == 7 ||
        (page.SamplesPerPixel < colors && !isPackedRGB))
        throw EImageDataError("TIFF",
                              FormatTextDot("%d samples with photometric interpretation %d aren't supported",
                                            page.SamplesPerPixel, page.PhotometricInterpretation));
    // Earlier versions of the library wrote colours that aren't multiplied by the alpha. Their files have a
    // single value for all depths.
    const int extra = fAlphaSample - colors;
    // ExtraSamples starts after the colours, so the alpha's place in it is its sample number less
    // the colours. Without alpha, `extra` is negative and the first test fails.
    fIsPremultiplied = extra >= 0 && extra < int(page.ExtraSamples.size()) &&
                       page.ExtraSamples[size_t(extra)] == teAssociatedAlpha &&
                       page.BitsPerSampleCount >= page.SamplesPerPixel;
    // Rows made of planes only contain the needed ones, with the alpha at the end. This must come
    // after `extra`, which needs the number in the file: alpha sample 4 beside three colours gives
    // `extra` 1, and with four planes the alpha is then found at 3.
    if (page.HasPlanes() && fAlphaSample >= 0)
        fAlphaSample = fSamples - 1;
    const bool isDecodedToRGB =
        page.PhotometricInterpretation == tpYCbCr && page.Compression == tcJPEG && !page.HasPlanes();
    // Exactly three samples means that there is no alpha to take out, so WriteRow can convert the
    // row without unpacking it.
    fIsPlainRGB = (page.PhotometricInterpretation == tpRGB || isDecodedToRGB) && fSamples == 3 &&
                  page.BitsPerSample == 8;
    fIsPlainGrey = page.PhotometricInterpretation == tpBlackIsZero && fSamples == 1 &&
                   page.BitsPerSample == 8 && page.SampleFormat == tsUnsigned;
    // This camera software stores 12 bits.
    fGreyShift = page.Software.startsWith("Look@Molli v1.1") ? 4 : 8;
}

// Passes the samples of a row, which are tightly packed, to `take` one after the other.
template <typename F>
static void ForEachPacked(const uint8_t* samples, int64_t count, int bits, F&& take) {
    // Reads a new byte only when the last one is used up, so nothing after the final sample is
    // touched. With 12 bits, the bytes AB CD EF give 0xABC and 0xDEF: the first value takes all of
    // AB and the upper half of CD, the second the rest.
    uint64_t window = 0;
    int available = 0;
    for (int64_t i = 0; i < count; ++i) {
        uint64_t value = 0;
        for (int missing = bits; missing > 0;) {
            if (available == 0) {
                window = *samples++;
                available = 8;
            }
            const int piece = std::min(missing, available);
            value = value << piece | (window >> (available - piece) & ((1u << piece) - 1));
            available -= piece;
            missing -= piece;
        }
        take(i, value);
    }
}

void TTIFFPixelWriter::ToBytes(const uint8_t* samples, int64_t count) {
    const int bits = fPage.BitsPerSample;
    fBytes.resize(size_t(count));
    if (bits == 8) {
        std::memcpy(fBytes.data(), samples, size_t(count));
    } else {
        // Palette indexes must keep their value, so 0 turns the scaling off for them. Others are
        // stretched to 0 to 255 with rounding: the 4-bit value 7 gives (1785 + 7) / 15 = 119.
        const uint64_t scale = fPage.PhotometricInterpretation == tpPalette ? 0 : (1u << bits) - 1;
        ForEachPacked(samples, count, bits, [&](int64_t i, uint64_t value) {
            fBytes[size_t(i)] = uint8_t(scale ? (value * 255 + scale / 2) / scale : value);
        });
    }
    // Flipping the highest bit moves signed greys into the unsigned range in the right order: -128
    // becomes 0, 0 becomes 128 and 127 becomes 255.
    if (fPage.SampleFormat == tsSigned && fPage.IsGrey())
        for (uint8_t& value : fBytes)
            value ^= 0x80;
}

void TTIFFPixelWriter::ToWords(const uint8_t* samples, int64_t count) {
    const int bits = fPage.BitsPerSample;
    fWords.resize(size_t(count));
    // Handles samples of 32 and 64 bits. With a known white, values are scaled to it and capped:
    // 250 with a white of 1000 gives 16384. Otherwise the highest 16 bits are kept.
    auto fromWhole = [&](auto type) {
        using T = decltype(type);
        const double white = double(fPage.White);
        T largest = 0;
        for (int64_t i = 0; i < count; ++i) {
            T value;
            std::memcpy(&value, samples + i * int64_t(sizeof(T)), sizeof(T));
            if (fPage.SampleFormat == tsSigned && !fPage.IsGrey() && value >> (bits - 1))
                value = 0; // negative
            largest = std::max(largest, value);
            fWords[size_t(i)] = fPage.White ? uint16_t(std::min(double(value) / white, 1.0) * 65535 + 0.5)
                                            : uint16_t(value >> (bits - 16));
        }
        if (!fPage.LargestColor)
            return;
        // Other threads may raise the value at the same time. A failed exchange loads the current
        // one into `known`, and the loop ends once that is at least as large as ours, so the
        // maximum never goes down.
        for (uint64_t known = *fPage.LargestColor;
             known < largest && !fPage.LargestColor->compare_exchange_weak(known, largest);)
            ;
    };
    if (bits == 16)
        std::memcpy(fWords.data(), samples, size_t(count) * 2);
    else if (bits == 32)
        fromWhole(uint32_t());
    else if (bits == 64)
        fromWhole(uint64_t());
    else
        ForEachPacked(samples, count, bits, [&](int64_t i, uint64_t value) {
            // Values are aligned to the highest bit, so 12-bit 0xABC becomes 0xABC0 and 24 bits
            // lose their lowest 8. WriteIndexes depends on this when it shifts indexes back.
            fWords[size_t(i)] = uint16_t(bits < 16 ? value << (16 - bits) : value >> (bits - 16));
        });
    if (fPage.SampleFormat == tsSigned && fPage.IsGrey())
        for (uint16_t& value : fWords)
            value ^= 0x8000;
}

// Measured values may contain NaN for places without a value, and keep it. Colours need numbers.
void TTIFFPixelWriter::ToFloats(const uint8_t* samples, int64_t count) {
    fFloats.resize(size_t(count));
    const bool keepsAll = fBitmap.PixelFormat() == px32f;
    auto from = [&](auto type) {
        using T = decltype(type);
        for (int64_t i = 0; i < count; ++i) {
            T value;
            std::memcpy(&value, samples + i * int64_t(sizeof(T)), sizeof(T));
            // Integers beyond 24 significant bits are rounded here: 16,777,217 becomes 16,777,216.
            const float number = float(value);
            fFloats[size_t(i)] = keepsAll || std::isfinite(number) ? number : 1.0f;
        }
    };
    if (fPage.HasLongIntegers()) {
        const bool isSigned = fPage.SampleFormat == tsSigned;
        if (fPage.BitsPerSample == 32)
            return isSigned ? from(int32_t()) : from(uint32_t());
        return isSigned ? from(int64_t()) : from(uint64_t());
    }
    switch (fPage.BitsPerSample) {
    case 16:
        return from(qfloat16());
    case 32:
        return from(float());
    case 64:
        return from(double());
    default:
        throw EImageDataError(
            "TIFF", FormatTextDot("floating-point samples of %d bits aren't supported", fPage.BitsPerSample));
    }
}

// Puts the alpha into the mask, and divides the colours by it if they were multiplied.
template <typename T>
void TTIFFPixelWriter::TakeAlpha(T* samples, int width, int column, int row) {
    if (fAlphaSample < 0)
        return;
    // The value of an opaque alpha: 255 for bytes, 65535 for words.
    constexpr uint32_t Full = T(~T(0));
    const int count = fSamples, colors = fPage.ColorSamples();
    uint8_t* mask = fPage.AlphaChannel->GetScanline(row) + column;
    for (int x = 0; x < width; ++x, samples += count) {
        const uint32_t alpha = samples[fAlphaSample];
        // An 8-bit alpha that was widened to 16 bits is a multiple of 257. Any other value shows
        // levels that the 8-bit mask can't hold.
        if (fPage.HasFineAlpha && fPage.BitsPerSample == 16 && alpha % (0xFFFF / 0xFF) != 0)
            *fPage.HasFineAlpha = true;
        const auto byte = uint8_t((alpha * 255 + Full / 2) / Full);
        // In palette pages the sample counts the other way, so the mask gets its complement.
        mask[x] = fPage.PhotometricInterpretation == tpPalette ? uint8_t(255 - byte) : byte;
        // A colour of 64 under an alpha of 128 becomes (64 * 255 + 64) / 128 = 128. An alpha of 0
        // can't be divided by and a full one changes nothing, so both are skipped. Colours larger
        // than their alpha are capped at the maximum.
        if (fIsPremultiplied && alpha > 0 && alpha < Full)
            for (int c = 0; c < colors; ++c)
                samples[c] = T(std::min((samples[c] * uint64_t(Full) + alpha / 2) / alpha, uint64_t(Full)));
    }
}

void TTIFFPixelWriter::TakeFloatAlpha(int width, int column, int row) {
    if (fAlphaSample < 0)
        return;
    uint8_t* mask = fPage.AlphaChannel->GetScanline(row) + column;
    float* samples = fFloats.data();
    for (int x = 0; x < width; ++x, samples += fSamples) {
        // The clamped alpha is also the divisor below, so an alpha above 1 leaves the colours as
        // they are.
        const float alpha = std::clamp(samples[fAlphaSample], 0.0f, 1.0f);
        mask[x] = uint8_t(std::nearbyint(alpha * 255));
        if (fIsPremultiplied && alpha > 0)
            for (int c = 0; c < fPage.ColorSamples(); ++c)
                samples[c] /= alpha;
    }
}

void TTIFFPixelWriter::WriteRow(const uint8_t* samples, int width, int column, int row) {
    // Tiles may reach beyond the picture. In a bitmap 100 pixels wide, a tile of 64 that starts at
    // column 64 only writes 36 pixels, and rows below the last one are skipped.
    width = std::min(width, fBitmap.Width() - column);
    if (width <= 0 || row >= fBitmap.Height())
        return;
    if (fBitmap.PixelFormat() == px1g) {
        WriteBits(samples, width, column, row);
        return;
    }
    // Whole bytes per pixel are needed for this address, which is why px1g was handled before.
    uint8_t* target = fBitmap.Scanline(row) + int64_t(column) * (fBitmap.BitCount() / 8);
    const int64_t count = int64_t(width) * fSamples;
    if (fIsPlainRGB) {
        Convert(samples, pxcmsRGB, target, width);
    } else if (fIsPlainGrey && fBitmap.PixelFormat() == px8g) {
        std::memcpy(target, samples, size_t(width));
    } else if (fIsPlainGrey) {
        Convert(samples, pxcmsGray8, target, width);
    } else if (fPage.IsFloat() || fPage.HasLongIntegers()) {
        // Floats are tested before the depth, as 16-bit ones would otherwise be taken for whole
        // numbers.
        ToFloats(samples, count);
        TakeFloatAlpha(width, column, row);
        WriteFloats(width, target);
    } else if (fPage.BitsPerSample <= 8) {
        ToBytes(samples, count);
        // The alpha is taken out first because this also divides premultiplied colours in place,
        // and the methods below read the result.
        TakeAlpha(fBytes.data(), width, column, row);
        if (fPage.PhotometricInterpretation == tpPalette)
            WriteIndexes(width, target);
        else if (fPage.ColorSamples() == 1)
            WriteGreyBytes(width, target);
        else
            WriteColors(width, target, false);
    } else {
        ToWords(samples, count);
        TakeAlpha(fWords.data(), width, column, row);
        if (fPage.PhotometricInterpretation == tpPalette)
            WriteIndexes(width, target);
        else if (fSamples < fPage.ColorSamples())
            WritePackedColors(width, target);
        else if (fPage.ColorSamples() == 1)
            WriteGreyWords(width, target);
        else
            WriteColors(width, target, true);
    }
}

void TTIFFPixelWriter::WriteBits(const uint8_t* samples, int width, int column, int row) {
    uint8_t* target = fBitmap.Scanline(row);
    const uint8_t invert = fPage.PhotometricInterpretation == tpWhiteIsZero ? 0xFF : 0;
    const size_t bytes = size_t(width + 7) / 8;
    // A row that fills the bitmap starts at a byte boundary and can be written directly. Parts of
    // a row may start at any bit, so they are prepared in fBytes and shifted into place.
    if (column == 0 && width == fBitmap.Width()) {
        for (size_t i = 0; i < bytes; ++i)
            target[i] = samples[i] ^ invert;
        return;
    }
    fBytes.resize(bytes);
    for (size_t i = 0; i < bytes; ++i)
        fBytes[i] = samples[i] ^ invert;
    MoveBits({fBytes, 0}, {target, column}, width);
}

void TTIFFPixelWriter::WriteIndexes(int width, uint8_t* target) {
    const int count = fSamples;
    const bool words = fPage.BitsPerSample > 8;
    for (int x = 0; x < width; ++x) {
        const size_t at = size_t(x) * size_t(count);
        // Undoes the alignment of ToWords: a 12-bit index is shifted back by 4. Above 16 bits the
        // shift is 0, as ToWords has kept the upper 16 bits.
        const size_t index = words ? fWords[at] >> (16 - std::min(fPage.BitsPerSample, 16)) : fBytes[at];
        if (fBitmap.PixelFormat() == px8p)
            target[x] = uint8_t(index);
        else
            reinterpret_cast<TRGB*>(target)[x] =
                index < fPage.ColorMap.size() ? fPage.ColorMap[index] : TRGB{};
    }
}

void TTIFFPixelWriter::WriteGreyBytes(int width, uint8_t* target) {
    const uint8_t invert = fPage.PhotometricInterpretation == tpWhiteIsZero ? 0xFF : 0;
    const int count = fSamples;
    const bool isGrey = fBitmap.PixelFormat() == px8g;
    // Other formats than px8g need the greys in a separate buffer, from which Convert makes the
    // colours.
    fColors.resize(size_t(width));
    uint8_t* grey = isGrey ? target : fColors.data();
    for (int x = 0; x < width; ++x)
        grey[x] = fBytes[size_t(x) * size_t(count)] ^ invert;
    if (!isGrey)
        Convert(grey, pxcmsGray8, target, width);
}

void TTIFFPixelWriter::WriteGreyWords(int width, uint8_t* target) {
    const uint16_t invert = fPage.PhotometricInterpretation == tpWhiteIsZero ? 0xFFFF : 0;
    const int count = fSamples;
    if (fBitmap.PixelFormat() == px16g) {
        for (int x = 0; x < width; ++x)
            reinterpret_cast<uint16_t*>(target)[x] = fWords[size_t(x) * size_t(count)] ^ invert;
        return;
    }
    fColors.resize(size_t(width));
    // A shift of 8 takes the upper byte. With a shift of 4, the largest 12-bit value, 4095, gives
    // 255, and anything above it is capped.
    for (int x = 0; x < width; ++x)
        fColors[size_t(x)] =
            uint8_t(std::min((fWords[size_t(x) * size_t(count)] ^ invert) >> fGreyShift, 255));
    Convert(fColors.data(), pxcmsGray8, target, width);
}

// Each number contains three colours of five bits.
void TTIFFPixelWriter::WritePackedColors(int width, uint8_t* target) {
    for (int x = 0; x < width; ++x) {
        // Scales 0 to 31 to the full range with rounding: 16 gives (4080 + 15) / 31 = 132. TRGB
        // starts with blue, which is in the lowest bits; the highest bit of the number is ignored.
        const auto channel = [value = fWords[size_t(x)]](int shift) {
            return uint8_t(((value >> shift & 31) * 255 + 15) / 31);
        };
        reinterpret_cast<TRGB*>(target)[x] = {channel(0), channel(5), channel(10)};
    }
}

void TTIFFPixelWriter::WriteFloats(int width, uint8_t* target) {
    const size_t count = size_t(fSamples);
    if (fPage.PhotometricInterpretation == tpWhiteIsZero)
        for (size_t x = 0; x < size_t(width); ++x)
            fFloats[x * count] = 1 - fFloats[x * count];
    if (fBitmap.PixelFormat() == px32f) {
        auto* numbers = reinterpret_cast<float*>(target);
        for (size_t x = 0; x < size_t(width); ++x)
            numbers[x] = fFloats[x * count];
        return;
    }
    // Colours are linear light and get the gamma of screens; greys are shown as they are, with and without
    // alpha.
    const float gamma = fPage.IsGrey() ? 1 : 0.45470692717584f;
    // For greys all three positions are 0, so the same sample fills red, green and blue.
    const size_t green = fPage.ColorSamples() == 3 ? 1 : 0, blue = 2 * green;
    // Negative values are raised to 0 first, as a broken power of them would be NaN. With the
    // gamma for colours, 0.5 gives about 0.73, or 186 of 255.
    auto level = [gamma](float value, int most) {
        return std::min(std::pow(std::max(value, 0.0f), gamma) * float(most), float(most));
    };
    for (int x = 0; x < width; ++x) {
        const float* pixel = fFloats.data() + size_t(x) * count;
        // TRGB48 starts with red and TRGB with blue, hence the opposite order.
        if (fBitmap.PixelFormat() == px48RGB)
            reinterpret_cast<TRGB48*>(target)[x] = {uint16_t(level(pixel[0], 65535)),
                                                    uint16_t(level(pixel[green], 65535)),
                                                    uint16_t(level(pixel[blue], 65535))};
        else
            reinterpret_cast<TRGB*>(target)[x] = {uint8_t(std::nearbyint(level(pixel[blue], 255))),
                                                  uint8_t(std::nearbyint(level(pixel[green], 255))),
                                                  uint8_t(std::nearbyint(level(pixel[0], 255)))};
    }
}

void TTIFFPixelWriter::WriteColors(int width, uint8_t* target, bool fromWords) {
    const size_t samples = size_t(fSamples), colors = size_t(fPage.ColorSamples());
    // Additional samples are squeezed out in place. Each pixel moves towards the start, so copying
    // forwards doesn't overwrite one that is still to come. Afterwards the words have the layout
    // of TRGB48.
    if (fromWords && fPage.PhotometricInterpretation == tpRGB) {
        // The samples keep their 16 bits up to the conversion.
        if (samples > colors)
            for (size_t x = 1; x < size_t(width); ++x)
                std::copy_n(fWords.data() + x * samples, colors, fWords.data() + x * colors);
        if (fBitmap.PixelFormat() == px48RGB)
            std::memcpy(target, fWords.data(), size_t(width) * sizeof(TRGB48));
        else
            Convert(fWords.data(), pxcmsRGB48, target, width);
        return;
    }

    // CMYK is inverted in memory; the colour differences of ICC Lab have their zero in the middle.
    const uint8_t invert = fPage.PhotometricInterpretation == tpCMYK ? 0xFF : 0;
    const uint8_t center = fPage.PhotometricInterpretation == tpICCLab ? 0x80 : 0;
    fColors.resize(size_t(width) * colors);
    for (size_t x = 0; x < size_t(width); ++x)
        for (size_t c = 0; c < colors; ++c) {
            const size_t at = x * samples + c;
            // Only the upper byte of a word is used here, so colours other than RGB continue with
            // 8 bits.
            const uint8_t value = fromWords ? uint8_t(fWords[at] >> 8) : fBytes[at];
            // Flipping the highest bit turns an ICC Lab colour difference of 128 into 0, the
            // signed form of CIELab. The lightness, at c == 0, is left alone.
            fColors[x * colors + c] = uint8_t(value ^ invert ^ (c > 0 ? center : 0));
        }

    switch (fPage.PhotometricInterpretation) {
    case tpCMYK:
        if (fBitmap.PixelFormat() == pxCMYK)
            std::memcpy(target, fColors.data(), fColors.size());
        else
            ConvertSlowColors(pxcmsCMYK, target, width);
        break;
    case tpYCbCr:
        // Converts within fColors, which holds RGB from here on.
        fYCbCrToRGB.Convert(fColors.data(), width);
        Convert(fColors.data(), pxcmsRGB, target, width);
        break;
    case tpRGB:
        Convert(fColors.data(), pxcmsRGB, target, width);
        break;
    default:
        ConvertSlowColors(pxcmsCIELab, target, width);
    }
}

// Many rows of a page are blank, like the one before.
void TTIFFPixelWriter::ConvertSlowColors(TPXCMSColorSpace space, uint8_t* target, int width) {
    // Equal buffers also have equal lengths, so the width is the same too. The pixels are copied
    // from the bitmap itself, so the row at fLastPixels must still be as it was written.
    if (fColors == fLastColors) {
        std::memcpy(target, fLastPixels, size_t(width) * sizeof(TRGB));
        return;
    }
    Convert(fColors.data(), space, target, width);
    // Swapping saves a copy. The old contents that end up in fColors do no harm, as WriteColors
    // sets its size and fills it completely for the next row.
    std::swap(fColors, fLastColors);
    fLastPixels = target;
}

void TTIFFPixelWriter::Convert(const void* input, TPXCMSColorSpace space, uint8_t* target, int width) {
    // The result has three bytes per pixel with blue first, so `target` must be a row of TRGB.
    ConvertColorRow(input, space, target, pxcmsBGR, width, fPage.Params);
}

}
