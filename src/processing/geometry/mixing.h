// The frame for operations that mix neighbouring pixels, for every pixel format and for transparency.
//
// A colour counts as much as its pixel can be seen: what lies hidden under transparent pixels, mostly black,
// doesn't get into the edges of a logo. Opaque px24RGB and px8g pictures don't need the frame and are faster
// without it.
#pragma once

#include <array>
#include <functional>

#include "foundation/pxxDefs.h"
#include "platform/graphics/colors.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

// What a fully transparent pixel weighs, beside 1 for an opaque one. Too little to show, but among its likes
// a hidden colour stays what it is.
constexpr float HiddenPixelWeight = 1.0f / (1 << 22);
// What a pixel of each alpha weighs.
std::array<float, 256> WeightsOfAlpha();

// The alphas of a row: beside the pixels, among them, or one for all in an opaque picture.
struct TAlphaRow {
    const uint8_t* First;
    int Step;

    uint8_t operator[](int x) const { return First[int64_t(x) * Step]; }
};
TAlphaRow AlphaRowOf(const TPXBitmap& colors, const TPXBitmap* alpha, int y);

// What TPXBitmap::Fill takes to fill the picture with a colour: the nearest sample of its format; in px1g
// white for what is lighter than the middle grey. A palette gets an entry for it, and where that is full the
// picture becomes px24RGB: ask for its format afterwards. The alpha is for the fourth byte of px32RGB; what
// is fully transparent needs no entry.
double BackgroundSample(TPXBitmap& picture, TColor color, int alpha = 255);

// Does the background show through any pixel?
bool IsTranslucent(const TPXBitmap& bitmap);

// Lays the colours over another one by this alpha, px8g and of the picture's size. px1g pixels take over
// whichever shows more. Where a palette has no room for the colours of soft edges the picture becomes
// px24RGB.
void BlendOver(TPXBitmap& picture, const TPXBitmap& alpha, TColor background);

// One channel of a picture. Its samples are weighed, so that only linear work makes sense: means, sums with
// weights, moves.
struct TMixedChannel {
    TPXBitmap& Samples; // px32f; may get another size, the same for each channel
    float Uncovered;    // the sample for pixels that no old one covers
    const TPercentEvent& OnPercent;
};
using TChannelWork = std::function<void(const TMixedChannel& channel)>;

// What pixels become that no old one covers.
struct TUncovered {
    TColor Color = clBlack;
    int Alpha = 255;
    int Room = 0; // so many more columns and rows around a px24RGB picture with alpha, of transparent black
};

// Runs the work on every channel and on the alpha. An opaque picture gets an alpha channel when uncovered
// pixels are to be transparent. px1g and px8p become px24RGB.
void MixPixels(TPXBitmap& bitmap, const TChannelWork& work, TUncovered uncovered = {},
               const TPercentEvent& onPercent = {});
// The same with the result in another bitmap. `alpha` is px8g, of the source's size, and may be null; the
// fourth byte counts where the source says that it is alpha.
void MixPixels(const TPXBitmap& source, const TPXBitmap* alpha, TPXBitmap& target, const TChannelWork& work,
               TUncovered uncovered = {}, const TPercentEvent& onPercent = {});

}
