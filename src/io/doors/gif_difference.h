// Finds out what a GIF frame has to draw on the ground that the frames before it have left. Pictures are
// px24RGB.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "bitmap/pxxBitmaps.h"
#include "codecs/gif/gif.h"

namespace pixolan {

// A row of pixels. Returns nullptr for pixels that are transparent or outside.
class TGifPixels {
public:
    TGifPixels(const TPXBitmap& picture, int y) {
        if (y >= picture.Height())
            return;
        fWidth = picture.Width();
        fColors = picture.Row<TRGB>(y);
        fAlpha = picture.HasAlphaChannel() ? picture.AlphaChannelOpt()->Scanline(y) : nullptr;
    }
    const TRGB* operator[](int x) const {
        return x < fWidth && (!fAlpha || fAlpha[x] != 0) ? fColors + x : nullptr;
    }

private:
    int fWidth = 0;
    const TRGB* fColors = nullptr;
    const uint8_t* fAlpha = nullptr;
};

inline bool IsSamePixel(const TRGB* one, const TRGB* other) {
    return one && other ? *one == *other : one == other;
}

// Returns how many pixels a frame has to draw to turn the ground into the picture. Returns nothing when a
// pixel of the ground would have to be removed, which no frame can do.
std::optional<int64_t> PixelsToDraw(const TPXBitmap& ground, const TPXBitmap& picture);

struct TGifDifference {
    std::unique_ptr<TPXBitmap> Frame;
    TPoint Place;
    int64_t PixelCount = 0;
    int ColorCount = 256; // at most; transparency counts as one colour
    int64_t Error = 0;    // sum of the squared distances of all colours that come out differently
};

// A frame of the whole size removes everything below it when it is cleared.
enum class TGifFrameSize : uint8_t { AsNeeded, Whole };

// Leaves out the pixels whose distance from the ground is within the tolerance. If the others have too many
// colours, these are reduced, or without `reduces` the error is INT64_MAX.
TGifDifference DifferenceWithin(int tolerance, const TPXBitmap& ground, const TPXBitmap& picture,
                                TGifFrameSize size = TGifFrameSize::AsNeeded, bool reduces = false);
// Finds the frame with the smallest error. If a frame has no room for all colours, pixels that are close to
// the ground may have to wait for a later frame.
TGifDifference DifferenceOf(const TPXBitmap& ground, const TPXBitmap& picture,
                            TGifFrameSize size = TGifFrameSize::AsNeeded);

// What a frame can leave behind for the next one. The choice isn't visible by itself.
struct TGifGround {
    TPXGIFAction Action;
    const TPXBitmap& Left;
};

// `picture` has the size of the screen, and becomes what is visible. Returns the largest squared distance of
// a pixel from its old colour.
int64_t DrawOnGround(const TPXBitmap& frame, TPoint place, const TPXBitmap& ground, TPXBitmap& picture);

// `shown` are the parameters of the picture that is shown.
TGifFrameBlocks EncodeDifference(const TGifDifference& difference, const TIOParams& shown);

// Extends a frame to the whole screen, on which the picture lies at `place`. Many programs would otherwise
// fill the space beside the first frame with one of its colours.
void PutOnGIFScreen(TPXBitmap& picture, TSize screen, TPoint place = {});

}
