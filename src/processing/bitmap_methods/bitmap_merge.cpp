/*
 * Draws one bitmap over another in place, with alpha, a blend operation and an opacity. If the
 * upper image must be scaled, or is the target itself, a prepared copy is made and the method
 * calls itself once with that copy. The pass that draws clips the rectangle to both images and
 * then goes pixel by pixel: read both colours, blend them, weigh them by alpha, write colour and
 * alpha back. The target's alpha is either in its pixels or in a separate channel, and the same
 * pointer serves both cases.
 */
#include <algorithm>
#include <cmath>

#include "bitmap/pxxBitmaps.h"
#include "foundation/colors/blending.h"
#include "processing/resample/resampling.h"

namespace pixolan {

namespace {

struct TMergedPixel {
    TRGB Color;
    uint8_t Alpha;
};

// `weight` is the alpha of the upper pixel, 0 to 1. `blended` is its colour, combined with that of the lower
// one.
TMergedPixel Over(TRGB blended, double weight, TRGB lower, uint8_t lowerAlpha) {
    // The lower pixel counts for what the upper one leaves free. With weight 0.5 and a lower alpha
    // of 51 this is 0.5 * 0.2 = 0.1, so the alpha becomes 0.6, stored as 153. Colours 200 over 80
    // give (100 + 8) / 0.6 = 180. The caller must not pass weight 0 together with lower alpha 0,
    // as that divides by 0.
    double lowerWeight = (1 - weight) * lowerAlpha / 255;
    double alpha = weight + lowerWeight;
    auto mix = [&](int upper, int below) {
        return uint8_t(
            std::clamp(std::nearbyint((upper * weight + below * lowerWeight) / alpha), 0.0, 255.0));
    };
    return {{mix(blended.b, lower.b), mix(blended.g, lower.g), mix(blended.r, lower.r)},
            uint8_t(std::nearbyint(alpha * 255))};
}

template <typename Pixel>
TRGB ColorOf(const Pixel& pixel) {
    return {pixel.b, pixel.g, pixel.r};
}

}

void TPXBitmap::MergeWithAlpha(const TPXBitmap& bitmap, int dstX, int dstY, int dstWidth, int dstHeight,
                               int transparency, TResampleFilter filter, TPXRenderOperation operation,
                               bool resample, int srcX, int srcY, double opacity) {
    TPXPixelFormat format = bitmap.PixelFormat();
    if (format != px24RGB && format != px32RGB)
        throw EPXException(FormatPXError(pxerUnsupportedPixelFormat));
    dstWidth = dstWidth == -1 ? bitmap.Width() : dstWidth;
    dstHeight = dstHeight == -1 ? bitmap.Height() : dstHeight;
    if (dstWidth <= 0 || dstHeight <= 0 || IsEmpty() || bitmap.IsEmpty())
        return;
    bool isScaled = resample && !bitmap.IsSize(dstWidth, dstHeight);
    // Merging a bitmap into itself needs a copy, or the loop would read pixels it has already
    // changed.
    if (isScaled || &bitmap == this) {
        TPXBitmap copy;
        if (!isScaled || !copy.Allocate(dstWidth, dstHeight, format)) {
            copy.Assign(bitmap);
        } else if (format == px32RGB && bitmap.AlphaLocation() != iaRGBA) {
            TPXBitmap marked(bitmap); // the fourth byte is alpha here, and the resampler must know it
            marked.fAlphaLocation = iaRGBA;
            ResampleBitmap(marked, copy, filter);
        } else {
            ResampleBitmap(bitmap, copy, filter);
        }
        copy.SetPixelFormat(format);
        // `resample` is false here, so the second pass can't scale again. `srcX` and `srcY`
        // therefore count pixels of the scaled picture.
        MergeWithAlpha(copy, dstX, dstY, dstWidth, dstHeight, transparency, filter, operation, false, srcX,
                       srcY, opacity);
        return;
    }

    bool keepsAlphaInPixels = AlphaLocation() == iaRGBA;
    if (!keepsAlphaInPixels && !fIsAlpha)
        SyncAlphaChannel();
    const auto upperAlpha = format == px24RGB ? bitmap.FittedAlphaChannel() : nullptr;
    std::array<double, 256> weights;
    // `transparency` is a ceiling and not a factor: with 128, an alpha of 200 becomes 128, while
    // 100 stays 100. The opacity is multiplied in afterwards.
    for (int alpha = 0; alpha < 256; ++alpha)
        weights[alpha] = std::clamp(std::min(alpha, transparency) / 255.0 * opacity, 0.0, 1.0);

    // Both images have pixels in this part.
    int64_t left = std::max<int64_t>({dstX, 0, int64_t(dstX) - srcX}),
            top = std::max<int64_t>({dstY, 0, int64_t(dstY) - srcY});
    // The ends are exclusive. With dstX 10, srcX -4 and an upper image 20 pixels wide, its columns
    // fall on 14 to 33. The sums have 64 bits, as two large coordinates could overflow an int.
    int64_t right =
        std::min<int64_t>({Width(), int64_t(dstX) + dstWidth, int64_t(dstX) + bitmap.Width() - srcX});
    int64_t bottom =
        std::min<int64_t>({Height(), int64_t(dstY) + dstHeight, int64_t(dstY) + bitmap.Height() - srcY});
    for (int y = int(top); y < bottom; ++y) {
        int upperY = srcY + y - dstY;
        for (int x = int(left); x < right; ++x) {
            int upperX = srcX + x - dstX;
            TRGB upper;
            uint8_t alpha = 255;
            if (format == px32RGB) {
                TRGBA pixel = bitmap.Row<TRGBA>(upperY)[upperX];
                upper = ColorOf(pixel);
                alpha = pixel.a;
            } else {
                upper = bitmap.Row<TRGB>(upperY)[upperX];
                if (upperAlpha)
                    alpha = upperAlpha->Scanline(upperY)[upperX];
            }
            TRGBA* pixel = keepsAlphaInPixels ? Row<TRGBA>(y) + x : nullptr;
            TRGB lower = pixel ? ColorOf(*pixel) : fPixelFormat == px24RGB ? Row<TRGB>(y)[x] : Pixels(x, y);
            uint8_t* lowerAlpha = pixel           ? &pixel->a
                                  : fAlphaChannel ? fAlphaChannel->Scanline(y) + x
                                                  : nullptr;

            double weight = weights[alpha];
            // Neither pixel is visible. A separate channel keeps alpha 0 and the target takes the
            // new colour, whereas a target with alpha in its pixels is left as it is.
            bool isTransparent = weight == 0 && lowerAlpha && *lowerAlpha == 0;
            if (weight == 0 && !isTransparent)
                continue;
            TRGB blended = upper;
            if (operation != pxlNormal) {
                // `blended` goes in as the lower colour and comes back as the mix of both.
                blended = lower;
                BlendPixel(upper, blended, operation, y);
            }
            TMergedPixel merged{blended, 0};
            if (!isTransparent)
                merged = Over(blended, weight, lower, lowerAlpha ? *lowerAlpha : 255);
            if (pixel && isTransparent)
                continue;
            if (pixel)
                *pixel = {merged.Color.b, merged.Color.g, merged.Color.r, merged.Alpha};
            else if (fPixelFormat == px24RGB)
                Row<TRGB>(y)[x] = merged.Color;
            else
                SetPixels(x, y, merged.Color);
            if (lowerAlpha)
                *lowerAlpha = merged.Alpha;
        }
    }
    if (fAlphaChannel)
        fAlphaChannel->SyncFull();
    Changed();
}

}
