// Solid and gradient fills. Each fill writes whole runs of one pixel value, or a value for each column.
#include <algorithm>
#include <cmath>
#include <vector>

#include "bitmap/color_profile/icc.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/storage/bits.h"

namespace pixolan {

namespace {

// One pixel as its bytes; for px1g 0 or 255.
struct TPixelBytes {
    // Six bytes fit the largest pixel, px48RGB. Size can be smaller than the distance between
    // pixels: for px32RGB, ColorPixel() sets 3 bytes of 4.
    uint8_t Bytes[6] = {};
    int Size = 0;

    // Copies the value in its memory layout, so T must be trivially copyable and no larger than
    // Bytes.
    template <typename T>
    static TPixelBytes Of(const T& value) {
        TPixelBytes pixel;
        pixel.Size = sizeof value;
        memcpy(pixel.Bytes, &value, sizeof value);
        return pixel;
    }
};

// Converting NaN or a number too large for int64_t is undefined, so NaN becomes 0 and the rest is
// limited first. The limit lies below 2^53, where a double still holds each whole number exactly.
// Fractions are cut towards zero: -1.7 gives -1.
int64_t Truncate(double value) {
    return std::isnan(value) ? 0 : int64_t(std::clamp(value, -9e15, 9e15));
}

TPixelBytes ColorPixel(TPXPixelFormat format, TRGB color) {
    switch (format) {
    case pxCMYK:
        return TPixelBytes::Of(ConvertRGBToCMYK(color));
    case px48RGB:
        return TPixelBytes::Of(TRGBToTRGB48(color));
    case pxCIELab:
        return TPixelBytes::Of(TRGBToCIELab(color));
    default: // the three bytes that px24RGB and px32RGB share
        return TPixelBytes::Of(color);
    }
}

bool IsGreyFormat(TPXPixelFormat format) {
    return format == px1g || format == px8p || format == px8g || format == px16g || format == px32f;
}

// For px1g any value but 0 sets the pixel. The integer formats keep just the low bits, so 300 in
// px8g is stored as 44.
TPixelBytes GreyPixel(TPXPixelFormat format, int64_t value) {
    if (format == px1g)
        return TPixelBytes::Of(uint8_t(value != 0 ? 255 : 0));
    if (format == px16g)
        return TPixelBytes::Of(uint16_t(value));
    if (format == px32f)
        return TPixelBytes::Of(float(value));
    return TPixelBytes::Of(uint8_t(value));
}

TPixelBytes MakePixel(TPXPixelFormat format, double value) {
    int64_t whole = Truncate(value);
    return IsGreyFormat(format) ? GreyPixel(format, whole) : ColorPixel(format, ColorToTRGB(TColor(whole)));
}

// Returns the product divided by `divisor`, rounded to the nearest whole number, halves away from zero.
int64_t MulDiv(int64_t value, int64_t factor, int64_t divisor) {
    // Half the divisor is added with the sign of the product before the division cuts towards
    // zero: 7 / 2 becomes (7 + 1) / 2 = 4, and -7 / 2 becomes (-7 - 1) / 2 = -4. The divisor must
    // be positive.
    int64_t product = value * factor;
    return (product + (product < 0 ? -divisor : divisor) / 2) / divisor;
}

// Writes columns x1 to x2 of a row.
void FillRun(uint8_t* row, int x1, int x2, const TPixelBytes& pixel, int bitCount) {
    // Both ends are included, and the caller has clipped them to the row.
    if (bitCount == 1) {
        FillBits(row, x1, x2, pixel.Bytes[0] != 0);
    } else if (bitCount == 8) {
        memset(row + x1, pixel.Bytes[0], size_t(x2 - x1 + 1));
    } else {
        // The step comes from the format but the copied length from the pixel. With three bytes in
        // a 32-bit format, the fourth byte of each pixel, its alpha, survives the fill.
        const int pixelStep = bitCount / 8;
        // A 64-bit x keeps the byte offset from overflowing in very wide rows: column 400,000,000
        // at 6 bytes is already beyond an int.
        for (int64_t x = x1; x <= x2; ++x)
            memcpy(row + x * pixelStep, pixel.Bytes, size_t(pixel.Size));
    }
}

}

// Builds one pixel, writes it along the first row and copies that row to the others. Unlike
// FillRect(), it covers the whole image, so it can tell from the value alone whether fFull holds.
void TPXBitmap::Fill(double value) {
    TPXPixelFormat format = PixelFormat();
    int64_t whole = Truncate(value);
    TPixelBytes pixel = MakePixel(format, value);
    // MakePixel() works with whole numbers and would turn 0.5 into 0, so px32f takes the value
    // itself.
    if (format == px32f)
        pixel = TPixelBytes::Of(float(value));
    // Here the fourth byte is written too: 0x80FF0000 gives b 255, g 0, r 0 and alpha 128.
    if (format == px32RGB) // an ordinary colour has no alpha: its top byte is 0
        pixel = TPixelBytes::Of(
            TRGBA{uint8_t(whole >> 16), uint8_t(whole >> 8), uint8_t(whole), uint8_t(whole >> 24)});

    if (!IsEmpty()) {
        uint8_t* first = Scanline(0);
        if (format == px1g)
            memset(first, pixel.Bytes[0], size_t(fRowLen));
        else
            FillRun(first, 0, fWidth - 1, pixel, fBitCount);
        for (int y = 1; y < fHeight; ++y)
            memcpy(Scanline(y), first, size_t(fRowLen));
    }
    // Full means white in the terms of each format: 255 fills a px8g image but not a px16g one,
    // which needs 65535. For colours the alpha byte does not count.
    if (format == px32f)
        fFull = value == 1;
    else if (IsGreyFormat(format))
        fFull = format == px1g ? whole != 0 : whole == (format == px16g ? 65535 : 255);
    else
        fFull = ColorToTRGB(TColor(whole)) == TRGB{255, 255, 255};
    Changed();
}

void TPXBitmap::Fill(TRGBA value) {
    if (PixelFormat() == px32RGB) {
        for (int y = 0; y < fHeight; ++y)
            std::fill_n(Row<TRGBA>(y), fWidth, value);
        fFull = value.b == 255 && value.g == 255 && value.r == 255;
        Changed();
    } else {
        Fill(double(value.ToColor()));
    }
    // A px32RGB image with its alpha in the fourth byte and no channel already got value.a with
    // its pixels. Otherwise the alpha goes into the channel, unless this image is a channel
    // itself.
    if (!fIsAlpha && (fAlphaChannel || AlphaLocation() != iaRGBA))
        AlphaChannel()->Fill(value.a);
}

// Returns false when nothing is left, and for an image without pixels.
static bool ClipToImage(const TPXBitmap& image, int& x1, int& y1, int& x2, int& y2) {
    // The corners are included and changed in place: with a width of 100, columns -5 to 200 become
    // 0 to 99. Corners in the wrong order are not swapped, but count as nothing left.
    x1 = std::max(x1, 0);
    y1 = std::max(y1, 0);
    x2 = std::min(x2, image.Width() - 1);
    y2 = std::min(y2, image.Height() - 1);
    return x1 <= x2 && y1 <= y2 && !image.IsEmpty();
}

void TPXBitmap::FillRect(int x1, int y1, int x2, int y2, double value) {
    if (!ClipToImage(*this, x1, y1, x2, y2))
        return;
    TPixelBytes pixel = MakePixel(fPixelFormat, value);
    for (int y = y1; y <= y2; ++y)
        FillRun(Scanline(y), x1, x2, pixel, fBitCount);
    // Part of an image says nothing about the rest, so an ordinary image just loses the flag, even
    // after a white fill. For an alpha channel SyncFull() settles it.
    if (fIsAlpha)
        SyncFull();
    else
        fFull = false;
    Changed();
}

void TPXBitmap::GradientFill(double startValue, double endValue, TPXGradientDir direction) {
    GradientFillRect(0, 0, Width() - 1, Height() - 1, startValue, endValue, direction);
}

void TPXBitmap::GradientFillRect(int x1, int y1, int x2, int y2, double startValue, double endValue,
                                 TPXGradientDir direction) {
    // Clipping comes before the span is measured, so the gradient runs over the visible part: its
    // start value lies on the first visible row or column, not on the one asked for.
    if (!ClipToImage(*this, x1, y1, x2, y2)) {
        Changed();
        return;
    }
    int span = direction == gdHorizontal ? x2 - x1 : y2 - y1;
    // The first position gets the start value and the last one the end value. From 0 to 255 over
    // 11 columns the span is 10, and column 5 gets 1275 / 10, rounded to 128. A single row or
    // column has span 0 and takes the start value, which avoids a division by zero.
    auto between = [span](int64_t start, int64_t difference, int at) {
        return span == 0 ? start : start + MulDiv(at, difference, span);
    };
    auto pixelAt = [&](int at) {
        if (IsGreyFormat(fPixelFormat))
            return GreyPixel(fPixelFormat,
                             between(Truncate(startValue), Truncate(endValue - startValue), at));
        // Blue, green and red are interpolated separately and converted afterwards, so a pxCMYK or
        // pxCIELab image also gets a gradient that is even in RGB.
        TRGB start = ColorToTRGB(TColor(Truncate(startValue))), end = ColorToTRGB(TColor(Truncate(endValue)));
        return ColorPixel(fPixelFormat, {uint8_t(between(start.b, end.b - start.b, at)),
                                         uint8_t(between(start.g, end.g - start.g, at)),
                                         uint8_t(between(start.r, end.r - start.r, at))});
    };
    if (direction == gdVertical) {
        for (int y = y1; y <= y2; ++y)
            FillRun(Scanline(y), x1, x2, pixelAt(y - y1), fBitCount);
    } else {
        // Goes row by row, in the order of the storage, which may be a file.
        std::vector<TPixelBytes> pixels;
        // Each column's pixel is worked out once and reused for all rows.
        for (int x = x1; x <= x2; ++x)
            pixels.push_back(pixelAt(x - x1));
        for (int y = y1; y <= y2; ++y) {
            uint8_t* row = Scanline(y);
            for (int x = x1; x <= x2; ++x)
                FillRun(row, x, x, pixels[size_t(x - x1)], fBitCount);
        }
    }
    if (fIsAlpha)
        SyncFull();
    else
        fFull = false;
    Changed();
}

// ---- On the alpha channel ----

void TPXBitmap::AlphaFill(uint8_t value, bool scaled) {
    AlphaFillRect(0, 0, Width() - 1, Height() - 1, value, scaled);
}

void TPXBitmap::AlphaFill(uint8_t startValue, uint8_t endValue, TPXGradientDir direction) {
    AlphaFillRect(0, 0, Width() - 1, Height() - 1, startValue, endValue, direction);
}

// Without scaling the value replaces the alpha. With it, the alpha already there is multiplied by
// value / 255: 128 scaled by 128 gives 64.25, stored as 64. An image that is itself a channel is
// changed directly.
void TPXBitmap::AlphaFillRect(int x1, int y1, int x2, int y2, uint8_t value, bool scaled) {
    TPXBitmap& alpha = fIsAlpha ? *this : *AlphaChannel();
    if (!scaled) {
        alpha.FillRect(x1, y1, x2, y2, value);
        return;
    }
    // Scaling works on bytes, so a channel in another format keeps its pixels.
    bool isByte = alpha.PixelFormat() == px8g || alpha.PixelFormat() == px8p;
    if (isByte && ClipToImage(alpha, x1, y1, x2, y2)) {
        for (int y = y1; y <= y2; ++y) {
            uint8_t* row = alpha.Scanline(y);
            for (int x = x1; x <= x2; ++x)
                row[x] = uint8_t(std::nearbyint(row[x] * value / 255.0));
        }
        // The rows were written directly, so the flag has to be brought up to date here; the
        // unscaled branch leaves that to FillRect().
        alpha.SyncFull();
    }
    alpha.Changed();
}

void TPXBitmap::AlphaFillRect(int x1, int y1, int x2, int y2, uint8_t startValue, uint8_t endValue,
                              TPXGradientDir direction) {
    TPXBitmap& alpha = fIsAlpha ? *this : *AlphaChannel();
    alpha.GradientFillRect(x1, y1, x2, y2, startValue, endValue, direction);
}

}
