// The framework for operations that mix neighbouring pixels, in every pixel format and with transparency.
//
// Colours are weighted by their alpha, so that the hidden colours of transparent pixels, mostly black, don't
// get into the edges of a logo. Opaque px24RGB and px8g pictures don't need it and are faster without it.
#pragma once

#include <array>
#include <functional>

#include "foundation/pxxDefs.h"
#include "platform/graphics/colors.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

// The weight of a fully transparent pixel; an opaque one has 1. It is too small to show, but keeps a hidden
// colour unchanged among other transparent pixels.
constexpr float HiddenPixelWeight = 1.0f / (1 << 22);
// Returns the weight of a pixel for each alpha.
std::array<float, 256> WeightsOfAlpha();

// The alphas of a row, which are stored in the pixels or in a channel. An opaque picture has one for all.
struct TAlphaRow {
    const uint8_t* First;
    int Step;

    uint8_t operator[](int x) const { return First[int64_t(x) * Step]; }
};
TAlphaRow AlphaRowOf(const TPXBitmap& colors, const TPXBitmap* alpha, int y);

// Returns the value with which TPXBitmap::Fill fills the picture with a colour: the nearest sample of its
// format. In px1g, colours lighter than medium grey are white. A palette gets an entry for the colour, unless
// it is fully transparent. If the palette is full, the picture becomes px24RGB, so read its format only
// afterwards. `alpha` is also the fourth byte of px32RGB.
double BackgroundSample(TPXBitmap& picture, TColor color, int alpha = 255);

// Whether the background shows through any pixel.
bool IsTranslucent(const TPXBitmap& bitmap);

// Blends the picture over a background colour. `alpha` is px8g and has the picture's size. px1g pixels take
// the colour that shows more. If a palette has no room for the colours of soft edges, the picture becomes
// px24RGB.
void BlendOver(TPXBitmap& picture, const TPXBitmap& alpha, TColor background);

// One channel of a picture. Its samples are multiplied by their weights, so that only linear work makes
// sense: means, weighted sums, moves.
struct TMixedChannel {
    TPXBitmap& Samples; // px32f; may get another size, the same for each channel
    float Uncovered;    // the sample for pixels that no old pixel covers
    const TPercentEvent& OnPercent;
};
using TChannelWork = std::function<void(const TMixedChannel& channel)>;

// The look of new pixels that no old pixel covers.
struct TUncovered {
    TColor Color = clBlack;
    int Alpha = 255;
    int Room = 0; // columns and rows of transparent black to add around a px24RGB picture with alpha
};

// Runs the work on every channel and on the alpha. An opaque picture gets an alpha channel if uncovered
// pixels are to be transparent. px1g and px8p pictures become px24RGB.
void MixPixels(TPXBitmap& bitmap, const TChannelWork& work, TUncovered uncovered = {},
               const TPercentEvent& onPercent = {});
// Does the same with the result in another bitmap. `alpha` is px8g, has the source's size, and may be
// nullptr. The fourth byte counts if the source declares it as alpha.
void MixPixels(const TPXBitmap& source, const TPXBitmap* alpha, TPXBitmap& target, const TChannelWork& work,
               TUncovered uncovered = {}, const TPercentEvent& onPercent = {});

}
