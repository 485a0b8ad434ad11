/*
 * Turns and mirrors a bitmap by looking up the steps for an orientation in a table and copying its
 * pixels into a new bitmap of the final size. The copying loops walk over the target and work out
 * where each pixel comes from, so the flips are measured on the target's size. Pixels of whole
 * bytes are moved without regard to their meaning, and those of one bit are picked out singly. The
 * alpha channel is detached first, turned in the same way and put back after the pixels. Undoing
 * is applying the opposite orientation.
 */
#include "processing/geometry/exif_orientation.h"

#include <cstring>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

namespace {

struct TTurn {
    bool Transpose; // done first; columns become rows
    bool FlipHorizontal;
    bool FlipVertical;
};

template <int Bytes>
void CopyPixels(TPXBitmap& from, TPXBitmap& to, const TTurn& turn) {
    // Copying by blocks keeps the columns that are read in the cache.
    constexpr int Block = 64;
    for (int top = 0; top < to.Height(); top += Block)
        for (int left = 0; left < to.Width(); left += Block)
            for (int y = top; y < std::min(top + Block, to.Height()); ++y) {
                uint8_t* target = to.Scanline(y) + int64_t(left) * Bytes;
                // Height and width of the target are right even when transposing, as the flips
                // come after it.
                const int fromY = turn.FlipVertical ? to.Height() - 1 - y : y;
                for (int x = left; x < std::min(left + Block, to.Width()); ++x, target += Bytes) {
                    const int fromX = turn.FlipHorizontal ? to.Width() - 1 - x : x;
                    // For orientation 6, a source 3 wide and 2 high gives a target 2 wide and 3
                    // high. Its first pixel has fromX 1 and fromY 0 and is read from row 1, column
                    // 0: the lower left corner moves to the upper left.
                    const uint8_t* source = turn.Transpose ? from.Scanline(fromX) + int64_t(fromY) * Bytes
                                                           : from.Scanline(fromY) + int64_t(fromX) * Bytes;
                    std::memcpy(target, source, Bytes);
                }
            }
}

void CopyBits(TPXBitmap& from, TPXBitmap& to, const TTurn& turn) {
    for (int y = 0; y < to.Height(); ++y) {
        uint8_t* target = to.Scanline(y);
        // The bits are only added with "or" below, so the row must begin as zeros. Ten pixels take
        // 2 bytes.
        std::memset(target, 0, size_t(to.Width() + 7) / 8);
        const int fromY = turn.FlipVertical ? to.Height() - 1 - y : y;
        for (int x = 0; x < to.Width(); ++x) {
            const int fromX = turn.FlipHorizontal ? to.Width() - 1 - x : x;
            const int row = turn.Transpose ? fromX : fromY, column = turn.Transpose ? fromY : fromX;
            // The highest bit is the leftmost pixel: column 10 is in byte 1, shifted by 5.
            target[x / 8] |= uint8_t((from.Scanline(row)[column / 8] >> (7 - column % 8) & 1) << (7 - x % 8));
        }
    }
}

std::unique_ptr<TPXBitmap> Turned(TPXBitmap& source, const TTurn& turn) {
    auto turned = std::make_unique<TPXBitmap>();
    const int width = source.Width(), height = source.Height();
    if (!turned->Allocate(turn.Transpose ? height : width, turn.Transpose ? width : height,
                          source.PixelFormat()))
        throw std::bad_alloc();
    // Pixels with a palette are copied as indices, which mean the same colours only with the same
    // palette.
    source.CopyPaletteTo(*turned);
    switch (source.BitCount()) {
    case 1:
        CopyBits(source, *turned, turn);
        break;
    case 8:
        CopyPixels<1>(source, *turned, turn);
        break;
    case 16:
        CopyPixels<2>(source, *turned, turn);
        break;
    case 24:
        CopyPixels<3>(source, *turned, turn);
        break;
    case 32:
        CopyPixels<4>(source, *turned, turn);
        break;
    case 48:
        CopyPixels<6>(source, *turned, turn);
        break;
    }
    return turned;
}

}

void ApplyExifOrientation(TPXBitmap& bitmap, int orientation) {
    // The turns for the orientations 2 to 8. From 5 on, the picture lies on its side.
    static constexpr TTurn turns[] = {{false, true, false}, {false, true, true}, {false, false, true},
                                      {true, false, false}, {true, true, false}, {true, true, true},
                                      {true, false, true}};
    if (orientation < 2 || orientation > 8 || bitmap.IsEmpty())
        return;
    // The check above keeps the index between 0 and 6.
    const TTurn& turn = turns[orientation - 2];
    std::unique_ptr<TPXBitmap> alpha = bitmap.DetachAlphaChannel();
    bitmap.TakePixels(*Turned(bitmap, turn)); // the colour profile stays
    if (alpha) {
        // Has its sides swapped like the picture's, so that both still match.
        std::unique_ptr<TPXBitmap> turnedAlpha =
            TPXBitmap::CreateAsAlphaChannel(turn.Transpose ? alpha->Height() : alpha->Width(),
                                            turn.Transpose ? alpha->Width() : alpha->Height());
        turnedAlpha->AssignImage(*Turned(*alpha, turn));
        bitmap.ReplaceAlphaChannel(std::move(turnedAlpha));
    }
}

// Orientation 6 transposes and then flips horizontally. Its inverse flips first and then
// transposes, which equals transposing and then flipping vertically, and that is orientation 8.
void UndoExifOrientation(TPXBitmap& bitmap, int orientation) {
    // All orientations but the two quarter turns are their own inverse.
    ApplyExifOrientation(bitmap, orientation == 6 ? 8 : orientation == 8 ? 6 : orientation);
}

}
