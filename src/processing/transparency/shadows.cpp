/*
 * Adds soft shadows behind a figure, or inside its outline. Both kinds start from a copy of the
 * alpha channel, which is blurred at reduced size and shifted by the offset. ApplySoftShadow puts
 * the result below the figure and changes colours and alpha, while ApplyInnerShadow blends the
 * shadow colour into the picture where the blurred copy is dark. Both turn other formats into
 * px24RGB first and may enlarge their working area by CalcShadowExtent, so that the blur has room.
 */
#include "processing/transparency/shadows.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <utility>
#include <vector>

#include "processing/filters/blur.h"
#include "processing/resample/resampling.h"
#include "processing/rows/bands.h"

namespace pixolan {

namespace {

// Both formats have the colours in the first three bytes of a pixel.
bool IsTrueColor(const TPXBitmap& bitmap) {
    return bitmap.PixelFormat() == px24RGB || bitmap.PixelFormat() == px32RGB;
}

// `share` is that of the second colour, out of 255.
uint8_t Mix(int color, int other, int share) {
    // Shares of 0 and 255 return one of the colours exactly; values between are rounded down.
    return uint8_t(((255 - share) * color + share * other) / 255);
}

// Removes the shadow below its shape and in the shape's holes, but not where corners are cut off.
class TCutOut {
public:
    TCutOut(const TPXBitmap& alpha, int threshold)
        : fRows(size_t(alpha.Height())), fColumns(size_t(alpha.Width())) {
        // Going through rows and columns in ascending order is what TSpan::Add relies on. The
        // threshold is at least 1, so transparent pixels never count as part of the shape.
        for (int y = 0; y < alpha.Height(); ++y)
            for (int x = 0; x < alpha.Width(); ++x)
                if (const int own = alpha.Scanline(y)[x]; own >= std::max(threshold, 1)) {
                    fMost = std::max(fMost, own);
                    fRows[size_t(y)].Add(x);
                    fColumns[size_t(x)].Add(y);
                }
    }
    // Returns what is left of the shadow `dark` at a place where the shape has the alpha `own`. Without a
    // shadow below it, the soft edge of the shape would have steps.
    int Shade(int dark, int x, int y, int own) const {
        // A hole lies between the ends of both its row and its column, so it loses its shadow. A
        // cut corner lies beyond one of these ends and keeps it. On the edge, a shadow of 80 below
        // an alpha of 51 becomes 80 * 204 / 255 = 64 if `fMost` is 255.
        const bool isInside = fRows[size_t(y)].Has(x) && fColumns[size_t(x)].Has(y);
        return isInside ? 0 : dark * (fMost - own) / fMost;
    }

private:
    static constexpr int SoftEdge = 2;

    struct TSpan {
        // These values make an empty span contain nothing, and leave room to add `SoftEdge`
        // without an overflow.
        int First = std::numeric_limits<int>::max() - SoftEdge, Last = -1;

        void Add(int place) {
            First = std::min(First, place);
            Last = place;
        }
        bool Has(int place) const { return First + SoftEdge <= place && place <= Last - SoftEdge; }
    };
    std::vector<TSpan> fRows, fColumns;
    int fMost = 1;
};

// Blurring a smaller copy with a smaller radius saves time; the original size is restored
// afterwards.
void Blur(TPXBitmap& mask, const TShadow& shadow, const TPercentEvent& onPercent) {
    const TSize size{mask.Width(), mask.Height()};
    const int reduction = std::max(shadow.Reduction, 1);
    // Rounds up, so a length of 101 with a reduction of 4 gives 26, and no side shrinks to 0.
    const auto reduced = [=](int length) { return (length - 1) / reduction + 1; };
    ResampleBitmapInPlace(mask, {reduced(size.Width), reduced(size.Height)}, rfTriangle);
    GaussianBlurBitmap(mask, shadow.Radius / reduction, onPercent);
    ResampleBitmapInPlace(mask, size, rfTriangle);
}

void Move(TPXBitmap& channel, const TShadow& shadow) {
    if (shadow.OffsetX != 0 || shadow.OffsetY != 0)
        channel.MoveRegion(0, 0, channel.Width() - 1, channel.Height() - 1, shadow.OffsetX, shadow.OffsetY, 0,
                           true);
}

}

// This is the total for both sides, as the callers centre the picture. Offsets of 5 and -8 with a
// radius of 4 give 16 + 20 = 36, or 18 on each side.
int CalcShadowExtent(int offsetX, int offsetY, double radius) {
    const double offset = std::max(std::abs(double(offsetX)), std::abs(double(offsetY)));
    return std::max(RoundCoordinate(2 * offset + TruncCoordinate(5 * radius)), 1);
}

void ApplySoftShadow(TPXBitmap& bitmap, const TShadow& shadow, const TSoftShadowOptions& options,
                     const TPercentEvent& onPercent) {
    if (bitmap.IsEmpty())
        return;
    if (!IsTrueColor(bitmap))
        bitmap.SetPixelFormat(px24RGB);
    if (options.AdaptSize) {
        const int extent = CalcShadowExtent(shadow.OffsetX, shadow.OffsetY, shadow.Radius);
        bitmap.Resize(bitmap.Width() + extent, bitmap.Height() + extent, 0, 0, pxhCenter, pxvCenter);
    }
    TPXBitmap& alpha = *bitmap.AlphaChannel();
    alpha.SetFull(false);
    const int width = bitmap.Width(), height = bitmap.Height(), step = bitmap.BitCount() / 8;
    TPXBitmap blurred(alpha);
    Blur(blurred, shadow, onPercent);
    // Has to be built before the bands start, because they overwrite the alpha that it reads.
    std::optional<TCutOut> cutOut;
    if (options.CutOut)
        cutOut.emplace(alpha, options.AlphaThreshold);

    // The shadow is as weak below the soft edge of the figure as beside it. Otherwise the edge would get a
    // dark rim.
    const int divisor = 300 - 2 * std::clamp(options.Intensity, 0, 100);
    // The columns that the moved shadow covers.
    const int shadowLeft = std::clamp(shadow.OffsetX, 0, width);
    // With a width of 100, an offset of 10 covers the columns 10 to 99 and one of -10 the columns
    // 0 to 89. An offset beyond the width gives an empty range. The sum is made in 64 bits so that
    // it can't overflow.
    const int shadowEnd = int(std::clamp<int64_t>(int64_t(width) + shadow.OffsetX, shadowLeft, width));
    RunInBands(width, height, [&](int, int first, int end) {
        std::vector<uint8_t> shadowRow(static_cast<size_t>(width));
        for (int y = first; y < end; ++y) {
            const int64_t from = int64_t(y) - shadow.OffsetY;
            std::ranges::fill(shadowRow, uint8_t(0));
            if (from >= 0 && from < height && shadowLeft < shadowEnd)
                std::copy_n(std::as_const(blurred).Scanline(int(from)) + shadowLeft - shadow.OffsetX,
                            shadowEnd - shadowLeft, shadowRow.begin() + shadowLeft);
            uint8_t* alphaRow = alpha.Scanline(y);
            uint8_t* row = bitmap.Scanline(y);
            for (int x = 0; x < width; ++x) {
                const int own = alphaRow[x] < options.AlphaThreshold ? 0 : alphaRow[x];
                int dark = shadowRow[size_t(x)] * 100 / divisor;
                if (cutOut)
                    dark = cutOut->Shade(dark, x, y, own);
                // Outside the figure the pixel consists of shadow alone, so its old colour is
                // replaced.
                if (own == 0 && dark != 0) {
                    alphaRow[x] = uint8_t(dark);
                    reinterpret_cast<TRGB&>(row[int64_t(x) * step]) = shadow.Color;
                } else if (own == 0 || own == 255) {
                    alphaRow[x] = uint8_t(own);
                } else {
                    // Part of the figure lies over the shadow here. An alpha of 128 above a shadow
                    // of 100 gives 177, and a colour of 200 over black gives 160. Without a
                    // shadow, both stay as they are.
                    auto& color = reinterpret_cast<TRGB&>(row[int64_t(x) * step]);
                    color = {Mix(Mix(color.b, shadow.Color.b, dark), color.b, own),
                             Mix(Mix(color.g, shadow.Color.g, dark), color.g, own),
                             Mix(Mix(color.r, shadow.Color.r, dark), color.r, own)};
                    alphaRow[x] = Mix(dark, 255, own);
                }
            }
        }
    });
}

void ApplyInnerShadow(TPXBitmap& bitmap, const TShadow& shadow, const TPercentEvent& onPercent) {
    if (bitmap.IsEmpty())
        return;
    if (!IsTrueColor(bitmap))
        bitmap.SetPixelFormat(px24RGB);
    TPXBitmap& alpha = *bitmap.AlphaChannel();
    alpha.SetFull(false);
    const int extent = CalcShadowExtent(shadow.OffsetX, shadow.OffsetY, shadow.Radius);
    TPXBitmap light; // what falls through the shape's outline
    light.AssignImage(alpha);
    // The margin lets darkness come in from beyond the border, even where the figure touches it.
    light.Resize(light.Width() + extent, light.Height() + extent, 0, 255, pxhCenter, pxvCenter);
    Blur(light, shadow, onPercent);
    Move(light, shadow);

    const int width = bitmap.Width(), height = bitmap.Height(), step = bitmap.BitCount() / 8;
    RunInBandCount(GetImageProcThreadCount(width, height, true), height, [&](int, int first, int end) {
        for (int y = first; y < end; ++y) {
            // Skips the margin at the top and left, so that both rows refer to the same place in
            // the picture.
            const uint8_t* lightRow = light.Scanline(y + extent / 2) + extent / 2;
            uint8_t* pixel = bitmap.Scanline(y);
            for (int x = 0; x < width; ++x, pixel += step) {
                const int dark = 255 - lightRow[x];
                if (dark == 0) // as in most of the figure
                    continue;
                if (dark == 255) { // as in most of what surrounds it
                    reinterpret_cast<TRGB&>(*pixel) = shadow.Color;
                    continue;
                }
                // Adding 127 rounds to the nearest value. The alpha of the picture isn't mixed,
                // only its colours.
                auto darkened = [&](int value, int shade) {
                    return uint8_t((value * (255 - dark) + shade * dark + 127) / 255);
                };
                pixel[0] = darkened(pixel[0], shadow.Color.b);
                pixel[1] = darkened(pixel[1], shadow.Color.g);
                pixel[2] = darkened(pixel[2], shadow.Color.r);
            }
        }
    });
}

}
