/*
 * Works out the smallest frame that turns one picture into the next, under two limits of GIF: a
 * frame can cover pixels but not remove them, and it has at most 256 colours including
 * transparency. DifferenceWithin makes unchanged pixels transparent, crops the rest and fits the
 * colours, while DifferenceOf tries several tolerances and keeps the best result. EncodeDifference
 * turns that result into blocks for the file, and DrawOnGround computes what will really be
 * visible, as reduced colours can differ from the wanted ones.
 */
#include "io/doors/gif_difference.h"

#include <climits>

#include "codecs/exact_colors.h"
#include "codecs/indexed_picture.h"
#include "params/io_params.h"

namespace pixolan {

// Runs over the larger of both sizes, where pixels outside a picture count as transparent. A
// ground with an opaque pixel beyond the edge of the picture therefore gives no result, and 0
// means that both look the same.
std::optional<int64_t> PixelsToDraw(const TPXBitmap& ground, const TPXBitmap& picture) {
    int64_t count = 0;
    for (int y = 0; y < std::max(ground.Height(), picture.Height()); ++y) {
        const TGifPixels below(ground, y), above(picture, y);
        for (int x = 0; x < std::max(ground.Width(), picture.Width()); ++x) {
            if (below[x] && !above[x])
                return std::nullopt;
            count += !IsSamePixel(below[x], above[x]);
        }
    }
    return count;
}

static int64_t Distance(TRGB one, TRGB other) {
    const int red = one.r - other.r, green = one.g - other.g, blue = one.b - other.b;
    return red * red + green * green + blue * blue;
}

// Reduces the colours of the frame, and returns the resulting error.
static int64_t ReduceColors(TPXBitmap& frame, int colors) {
    TIndexedPicture fewer(frame, colors);
    std::vector<uint8_t> indexes(size_t(frame.Width()));
    int64_t error = 0;
    for (int y = 0; y < frame.Height(); ++y) {
        fewer.GetRow(y, indexes.data());
        // Transparent pixels are skipped, as DifferenceWithin has already counted their distance
        // from the ground.
        const TGifPixels pixels(frame, y);
        for (int x = 0; x < frame.Width(); ++x)
            if (pixels[x]) {
                TRGB& color = frame.Row<TRGB>(y)[x];
                const TRGB reduced = fewer.Palette()[indexes[size_t(x)]];
                error += Distance(std::exchange(color, reduced), reduced);
            }
    }
    return error;
}

TGifDifference DifferenceWithin(int tolerance, const TPXBitmap& ground, const TPXBitmap& picture,
                                TGifFrameSize size, bool reduces) {
    TGifDifference result{.Frame = std::make_unique<TPXBitmap>(picture)};
    TPXBitmap& frame = *result.Frame;
    // Right and Bottom are inclusive here, unlike in most rectangles, so sizes need a + 1. Left
    // starts above Right, which still holds after the loop if nothing has changed.
    TRect changed{INT_MAX, INT_MAX, 0, 0};
    TPXBitmap& alpha = *frame.AlphaChannel();
    for (int y = 0; y < frame.Height(); ++y) {
        const TGifPixels belows(ground, y), aboves(picture, y);
        uint8_t* const opacity = alpha.Scanline(y);
        for (int x = 0; x < frame.Width(); ++x) {
            const TRGB *below = belows[x], *above = aboves[x];
            // A pixel that is visible in only one of the pictures exceeds any tolerance. If it is
            // visible in neither, both pointers are null and the distance is 0.
            const int64_t distance = below && above   ? Distance(*below, *above)
                                     : below != above ? INT64_MAX
                                                      : 0;
            // Distances are squared, so the tolerance is too. With 8 the limit is 64: a difference
            // of 5, 5, 3 gives 59 and is left out, while 8, 1, 0 gives 65 and is drawn.
            if (distance <= int64_t(tolerance) * tolerance) {
                opacity[x] = 0;
                result.Error += distance;
            } else {
                ++result.PixelCount;
                changed = {std::min(changed.Left, x), std::min(changed.Top, y), std::max(changed.Right, x),
                           std::max(changed.Bottom, y)};
            }
        }
    }
    if (size == TGifFrameSize::Whole)
        changed = {0, 0, frame.Width() - 1, frame.Height() - 1};
    else if (changed.Left > changed.Right)
        changed = {0, 0, 0, 0}; // a frame has at least one pixel
    TRect drawn = changed;
    // True when no pixel inside the rectangle is left out. Columns 4 to 6 and rows 1 to 2 with 6
    // changed pixels give 3 * 2 = 6, so the frame grows to columns 3 to 7 and rows 0 to 3 where
    // the picture has room.
    if (result.PixelCount == int64_t(changed.Width() + 1) * (changed.Height() + 1))
        // Adds a transparent border, as some programs clear a frame without a transparent colour to the
        // background colour.
        drawn = {std::max(changed.Left - 1, 0), std::max(changed.Top - 1, 0),
                 std::min(changed.Right + 1, frame.Width() - 1),
                 std::min(changed.Bottom + 1, frame.Height() - 1)};
    frame.Crop(drawn);
    result.Place = {drawn.Left, drawn.Top};
    constexpr int MostColors = 256; // one of them for transparency
    if (const TExactColors few = IndexExactly(frame, MostColors); few.Bitmap) {
        result.ColorCount = int(few.Colors.size());
        return result;
    }
    // When no colour can be spared for transparency, pixels that stay the same may be drawn again.
    TPXBitmap opaque(picture);
    // Cropped without the border, whose pixels could only bring in more colours.
    opaque.Crop(changed);
    if (size == TGifFrameSize::AsNeeded && opaque.AlphaChannel()->SyncFull() &&
        IndexExactly(opaque, MostColors).Bitmap) {
        opaque.SwitchTo(frame);
        result.Place = {changed.Left, changed.Top};
        result.Error = 0;
    } else {
        // One of the 256 colours is kept for transparency. Without `reduces` the frame still has
        // too many colours, and the huge error makes it lose against any frame that fits.
        result.Error = reduces ? result.Error + ReduceColors(frame, MostColors - 1) : INT64_MAX;
    }
    return result;
}

TGifDifference DifferenceOf(const TPXBitmap& ground, const TPXBitmap& picture, TGifFrameSize size) {
    TGifDifference best = DifferenceWithin(0, ground, picture, size, true);
    // An error at tolerance 0 means that colours had to be reduced. Leaving out pixels close to
    // the ground can free enough colours to lower it. Among equal errors the smaller tolerance
    // wins.
    for (const int tolerance : {8, 24})
        if (best.Error > 0)
            if (TGifDifference other = DifferenceWithin(tolerance, ground, picture, size, true);
                other.Error < best.Error)
                best = std::move(other);
    return best;
}

int64_t DrawOnGround(const TPXBitmap& frame, TPoint place, const TPXBitmap& ground, TPXBitmap& picture) {
    int64_t worst = 0;
    for (int y = 0; y < picture.Height(); ++y) {
        // Rows above the frame would have a negative index, so row 0 is taken for them and then
        // ignored because isInside is false.
        const TGifPixels drawn(frame, std::max(y - place.Y, 0)), below(ground, y), old(picture, y);
        for (int x = 0; x < picture.Width(); ++x) {
            const bool isInside = x >= place.X && y >= place.Y;
            const TRGB* color = isInside ? drawn[x - place.X] : nullptr;
            if (!color)
                color = below[x];
            // `old` points into the picture itself, so the comparison has to come before the pixel
            // is overwritten below.
            worst = std::max(worst, color && old[x]   ? Distance(*color, *old[x])
                                    : color != old[x] ? INT64_MAX
                                                      : 0);
            picture.AlphaChannel()->Scanline(y)[x] = color ? 255 : 0;
            if (color)
                picture.Row<TRGB>(y)[x] = *color;
        }
    }
    return worst;
}

TGifFrameBlocks EncodeDifference(const TGifDifference& difference, const TIOParams& shown) {
    TIOParams params;
    // The action also comes from `shown`; a caller that wants another one has to set it
    // separately.
    params.Assign(shown);
    params.GIF_XPos = difference.Place.X;
    params.GIF_YPos = difference.Place.Y;
    params.GIF_FlagTranspColor = false;
    params.BitsPerSample = 8;
    return EncodeGIFFrame(*difference.Frame, params);
}

void PutOnGIFScreen(TPXBitmap& picture, TSize screen, TPoint place) {
    // The larger value counts in each direction: a 40 x 30 picture on a 100 x 20 screen becomes
    // 100 x 30. If this equals the size of the picture, it stays untouched, including its pixel
    // format, and `place` has no effect.
    TPXBitmap whole(std::max(screen.Width, picture.Width()), std::max(screen.Height, picture.Height()),
                    clBlack, 0);
    if (whole.IsSize(picture.Width(), picture.Height()))
        return;
    picture.SetPixelFormat(px24RGB);
    picture.AlphaChannel(); // created if there is none
    picture.CopyRectTo(whole, 0, 0, place.X, place.Y, picture.Width(), picture.Height(), true);
    whole.SwitchTo(picture);
}

}
