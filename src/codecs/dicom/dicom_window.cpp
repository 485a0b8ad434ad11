/*
 * Turns the stored bits of a DICOM frame into samples that can be shown, in place in the bitmap.
 * For greys of 8 and 16 bits a window is settled first and written back to the image; then a table
 * with an entry for each possible sample is filled and applied to the rows. That table either
 * stretches the window over the full range, or makes the samples unsigned while the bitmap
 * receives the window. Pictures of 32 bits are measured and scaled pixel by pixel instead. Colours
 * and one-bit pictures take short paths of their own.
 */
#include "codecs/dicom/dicom_window.h"

#include <bit>
#include <cmath>
#include <limits>

#include "bitmap/pxxBitmaps.h"
#include "codecs/dicom/dicom_image.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/thread_pool.h"
#include "params/io_params.h"

namespace pixolan {

namespace {

// Starts out empty, with the ends the wrong way round, so that the first value included becomes
// both ends.
struct TRange {
    double Low = std::numeric_limits<double>::infinity();
    double High = -std::numeric_limits<double>::infinity();

    void Include(double value) {
        Low = std::min(Low, value);
        High = std::max(High, value);
    }
};

// A slope of 0 would leave nothing of the picture.
double SlopeOf(const TDicomImage& image) {
    return image.RescaleSlope != 0 ? image.RescaleSlope : 1;
}

TRange Rescaled(const TDicomImage& image, TRange samples) {
    TRange range;
    // A negative slope swaps the ends, so both are included anew instead of being copied to Low
    // and High.
    range.Include(samples.Low * SlopeOf(image) + image.RescaleIntercept);
    range.Include(samples.High * SlopeOf(image) + image.RescaleIntercept);
    return range;
}

// Hands over whole rows with the samples of all channels. Bands of rows may run side by side, so
// the work should only read what it captures.
template <typename TSample, typename TWork>
void ForEachRow(TPXBitmap& bitmap, const TWork& work) {
    const size_t samples = size_t(bitmap.Width()) * bitmap.ChannelCount();
    RunInBands(bitmap.Width(), bitmap.Height(), [&](int, int firstRow, int endRow) {
        for (int y = firstRow; y < endRow; ++y)
            work(std::span(bitmap.Row<TSample>(y), samples));
    });
}

// Calculates the new value of each possible sample, and then changes the picture in a single pass.
template <typename TSample>
class TWindow {
public:
    // The members are initialized in the order of their declaration, and fHalf and fLowBits need
    // fBits. With 12 stored bits and a HighBit of 15, fHalf is 2048 and fLowBits is 4. The clamps
    // keep the shifts within the sample when the tags contradict each other.
    TWindow(TDicomImage& image, TPXBitmap& bitmap, TIOParams& params)
        : fImage(image), fBitmap(bitmap), fParams(params), fBits(std::clamp(image.BitsStored, 1, SampleBits)),
          fHalf(1 << (fBits - 1)), fLowBits(std::clamp(image.HighBit + 1 - fBits, 0, SampleBits - fBits)) {}

    void Apply() {
        // Both branches read the window from fImage, so it has to be settled first.
        ChooseWindow();
        if (fParams.DICOM_Range == pxdrAdjust)
            Adjust();
        else
            SetBlackAndWhite();
    }

private:
    static constexpr int SampleBits = sizeof(TSample) * 8;
    static constexpr int Largest = std::numeric_limits<TSample>::max();

    int ValueOf(TSample sample) const {
        // The shift binds tighter than the mask, which keeps fBits bits. With 12 signed bits,
        // 0xFFF is 4095, not below 2048, and so becomes -1.
        const int value = sample >> fLowBits & (2 * fHalf - 1);
        return fImage.IsSigned && value >= fHalf ? value - 2 * fHalf : value;
    }

    static TSample Truncated(double value) {
        // The tiny addition keeps a result such as 254.9999999999 from being cut to 254. Negative
        // values and NaN fail the comparison and become 0.
        return TSample(value > 0 ? std::min<double>(value + 1e-9, Largest) : 0);
    }

    TRange MeasureSamples() const {
        // Marking the raw samples first means that ValueOf runs once for each possible sample, not
        // for each pixel.
        std::vector<uint8_t> occurs(Largest + 1);
        uint8_t* const marks = occurs.data();
        for (int y = 0; y < fBitmap.Height(); ++y)
            for (TSample sample : std::span(fBitmap.Row<TSample>(y), fBitmap.Width()))
                marks[sample] = true;
        TRange range;
        for (int sample = 0; sample <= Largest; ++sample)
            if (occurs[sample])
                range.Include(ValueOf(sample));
        return range;
    }

    template <typename TFunction>
    void Map(const TFunction& newSample) {
        // Entries are found by the raw sample, so stray bits outside the stored ones are dealt
        // with by ValueOf while the table is filled.
        std::vector<TSample> table(Largest + 1);
        bool changes = false;
        for (int sample = 0; sample <= Largest; ++sample) {
            table[sample] = newSample(TSample(sample));
            changes |= table[sample] != sample;
        }
        // A table that changes nothing saves the pass over the picture, and doesn't report an
        // adjustment.
        if (!changes)
            return;
        fParams.DICOM_RangeAdjusted = true;
        ForEachRow<TSample>(fBitmap, [&](std::span<TSample> row) {
            const TSample* const entries = table.data();
            for (TSample& sample : row)
                sample = entries[sample];
        });
    }

    void ChooseWindow() {
        const TPXDICOMWindowingStrategy strategy = PXGlobalSettings().DICOMWindowingStrategy();
        const bool isGiven = fImage.WindowWidth != 0 && fImage.WindowWidth != DicomWindowNotSet &&
                             fImage.WindowCenter != DicomWindowNotSet;
        // A finished picture has this window so that it is shown unchanged.
        const bool coversAll = fImage.WindowCenter == fHalf && fImage.WindowWidth == 2 * fHalf;
        // A given window wins for 16 bits. For bytes it yields when the settings ask for the
        // actual pixels, unless a derived picture has the window that covers everything.
        if (isGiven &&
            (SampleBits > 8 || strategy != pxwsCalculateFromActualPixels || (fImage.IsDerived && coversAll)))
            return;
        TRange samples;
        // If one of the two tags is missing, this strategy falls through to measuring the pixels.
        if (strategy == pxwsUseProvidedPixelRanges && fImage.SmallestImagePixelValue &&
            fImage.LargestImagePixelValue)
            samples = {double(*fImage.SmallestImagePixelValue), double(*fImage.LargestImagePixelValue)};
        else if (strategy == pxwsCalculateFromBitsStored)
            samples = fImage.IsSigned ? TRange{double(-fHalf), fHalf - 1.0} : TRange{0, 2.0 * fHalf - 1};
        else
            samples = MeasureSamples();
        // The width counts both ends: values from 0 to 255 give a width of 256 and a center of
        // 128.
        const TRange values = Rescaled(fImage, samples);
        fImage.WindowWidth = values.High - values.Low + 1;
        fImage.WindowCenter = values.Low + fImage.WindowWidth / 2;
    }

    void Adjust() {
        // Undoes the counting of both ends: center 128 and width 256 give 127.5 - 127.5 = 0 for
        // black and 255 for white.
        const double middle = fImage.WindowCenter - 0.5, reach = std::abs(fImage.WindowWidth - 1) / 2;
        const double black = middle - reach, white = middle + reach;
        // A width of 1 makes black and white equal, and the span of 2 then prevents a division by
        // zero.
        const double span = white > black ? white - black : 2, slope = SlopeOf(fImage);
        const bool invert = fImage.IsWhiteZero();
        fParams.DICOM_RangeAdjusted = true;
        Map([&](TSample sample) {
            const double value =
                std::min(std::max(ValueOf(sample) * slope + fImage.RescaleIntercept, black), white);
            const TSample level = Truncated((value - black) / span * Largest);
            return TSample(invert ? Largest - level : level);
        });
    }

    // Makes the samples unsigned, and moves the window with them. The slope isn't applied: it could make
    // different samples equal, or push them out of their range.
    void SetBlackAndWhite() {
        // Shifts signed values up by half the range, so that with 12 bits -2048 becomes 0 and 2047
        // becomes 4095.
        const int offset = fImage.IsSigned ? fHalf : 0;
        const double slope = SlopeOf(fImage);
        const int widening = SampleBits == 8 ? 1 << (8 - fBits) : 1; // bytes are scaled up to eight bits
        // A negative slope already reverses the greys, so together with a white zero it cancels
        // out.
        const bool invert = fImage.IsWhiteZero() != (slope < 0);
        const int mirror = SampleBits == 8 ? Largest : 2 * fHalf - 1;
        Map([&](TSample sample) {
            const int number = (ValueOf(sample) + offset) * widening;
            return TSample(invert ? mirror - number : number);
        });

        const auto sampleOf = [&](double value) {
            // Undoes the rescaling and then repeats the steps of the table, so that the window
            // still matches the changed samples.
            const double sample = ((value - fImage.RescaleIntercept) / slope + offset) * widening;
            return invert ? mirror - sample : sample;
        };
        // Inversion or a negative slope may swap the two limits, and Include puts them back in
        // order.
        TRange window;
        window.Include(sampleOf(fImage.WindowCenter - fImage.WindowWidth / 2));
        window.Include(sampleOf(fImage.WindowCenter + fImage.WindowWidth / 2 - 1));
        fBitmap.SetBlackValue(window.Low);
        fBitmap.SetWhiteValue(window.High);
        // Added to a rescaled value, this gives the shifted sample times the slope. With an
        // intercept of -1024, a slope of 1 and unsigned samples it is 1024, so the value -1000
        // belongs to sample 24.
        fParams.DICOM_WindowCenterOffset = offset * slope - fImage.RescaleIntercept;
    }

    TDicomImage& fImage;
    TPXBitmap& fBitmap;
    TIOParams& fParams;
    int fBits;    // number of stored bits
    int fHalf;    // the sign bit
    int fLowBits; // number of unused bits below the stored ones
};

template <typename TSample>
void Widen(TPXBitmap& bitmap, int bits) {
    // The products need 64 bits, as 65535 * 65535 doesn't fit an int. With 12 bits in 16, 4095
    // becomes 65535 and 2048 becomes 32775; samples above the largest stored value are cut to it
    // first.
    constexpr int64_t Widest = std::numeric_limits<TSample>::max();
    const int64_t largest = (int64_t(1) << bits) - 1;
    if (largest < Widest)
        ForEachRow<TSample>(bitmap, [=](std::span<TSample> row) {
            for (TSample& sample : row)
                sample = TSample(std::min<int64_t>(sample, largest) * Widest / largest);
        });
}

}

void Window8(TDicomImage& image, TPXBitmap& bitmap, TIOParams& params) {
    TWindow<uint8_t>(image, bitmap, params).Apply();
}

void Window16(TDicomImage& image, TPXBitmap& bitmap, TIOParams& params) {
    TWindow<uint16_t>(image, bitmap, params).Apply();
}

void WindowFloat(const TDicomImage& image, TPXBitmap& bitmap, TIOParams& params) {
    params.DICOM_RangeAdjusted = true;
    // Our writer stores floats, with this window, although the standard only has integers in this element.
    const bool areFloats = image.WindowCenter == 0.5 && image.WindowWidth == 1;
    // Shifting up and back down copies the sign bit of a shorter signed number into the unused
    // bits.
    const int unusedBits = 32 - std::clamp(image.BitsStored, 1, 32);
    const double slope = SlopeOf(image);
    const auto valueOf = [&](uint32_t bits) {
        const double sample = areFloats        ? double(std::bit_cast<float>(bits))
                              : image.IsSigned ? double(int32_t(bits << unusedBits) >> unusedBits)
                                               : double(bits);
        return sample * slope + image.RescaleIntercept;
    };

    TRange range;
    // Infinities and NaN are left out, as a single one would spoil the scale for all other pixels.
    for (int y = 0; y < bitmap.Height(); ++y)
        for (uint32_t bits : std::span(bitmap.Row<uint32_t>(y), bitmap.Width()))
            if (const double value = valueOf(bits); std::isfinite(value))
                range.Include(value);
    // In a picture of one value the span would be 0, so 2 is divided by instead and every share is
    // 0.
    const double span = range.High > range.Low ? range.High - range.Low : 2;
    const bool invert = image.IsWhiteZero();
    ForEachRow<uint32_t>(bitmap, [&](std::span<uint32_t> row) {
        for (uint32_t& bits : row) {
            // NaN fails the comparison below and gets level 0, while infinity is cut to 1. The
            // result replaces the bits in the same row, so a pixel must not be read again as a
            // stored value.
            const double share = (valueOf(bits) - range.Low) / span;
            const float level = share > 0 ? float(std::min(share, 1.0)) : 0;
            bits = std::bit_cast<uint32_t>(invert ? 1 - level : level);
        }
    });
}

void WidenColors(const TDicomImage& image, TPXBitmap& bitmap) {
    bitmap.PixelFormat() == px24RGB ? Widen<uint8_t>(bitmap, image.BitsStored)
                                    : Widen<uint16_t>(bitmap, image.BitsStored);
}

void InvertMonochrome1(const TDicomImage& image, TPXBitmap& bitmap, TIOParams& params) {
    if (!image.IsWhiteZero())
        return;
    params.DICOM_RangeAdjusted = true;
    // Each byte holds eight pixels, and the unused bits at the end of a row are flipped along with
    // them.
    for (int y = 0; y < bitmap.Height(); ++y)
        for (uint8_t& pixels : std::span(bitmap.Scanline(y), (bitmap.Width() + 7) / 8))
            pixels = ~pixels;
}

}
