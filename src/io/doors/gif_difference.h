// What a GIF frame has to draw on the ground that those before it have left. Pictures are px24RGB.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "bitmap/pxxBitmaps.h"
#include "codecs/gif/gif.h"

namespace pixolan {

// A row of pixels: nullptr for those that are transparent, or lie outside.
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

// How many pixels a frame has to draw to make the picture of the ground; nothing when it can't, since one has
// to go.
std::optional<int64_t> PixelsToDraw(const TPXBitmap& ground, const TPXBitmap& picture);

struct TGifDifference {
    std::unique_ptr<TPXBitmap> Frame;
    TPoint Place;
    int64_t PixelCount = 0;
    int ColorCount = 256; // at most; all that is transparent counts as one
    int64_t Error = 0;    // of all colours that come out otherwise, the squares of their distances
};

// One of the whole size takes all that is below it along when it is cleared.
enum class TGifFrameSize : uint8_t { AsNeeded, Whole };

// Leaves out what is no farther from the ground than the tolerance. Where that has too many colours, they are
// reduced, or the error is past all bounds.
TGifDifference DifferenceWithin(int tolerance, const TPXBitmap& ground, const TPXBitmap& picture,
                                TGifFrameSize size = TGifFrameSize::AsNeeded, bool reduces = false);
// Where a frame has no room for all colours, those that are next to the ground's may have to wait for a later
// one.
TGifDifference DifferenceOf(const TPXBitmap& ground, const TPXBitmap& picture,
                            TGifFrameSize size = TGifFrameSize::AsNeeded);

// What a frame may leave behind, which nobody sees of itself.
struct TGifGround {
    TPXGIFAction Action;
    const TPXBitmap& Left;
};

// `picture` has the size of the screen, and becomes what is seen. The result is the largest square of a
// distance to what it was.
int64_t DrawOnGround(const TPXBitmap& frame, TPoint place, const TPXBitmap& ground, TPXBitmap& picture);

// The parameters are those of the picture that is shown.
TGifFrameBlocks EncodeDifference(const TGifDifference& difference, const TIOParams& shown);

// Many programs fill the room beside the first frame with one of its colours, unless it says itself that it
// is transparent there.
void PutOnGIFScreen(TPXBitmap& picture, TSize screen);

}
