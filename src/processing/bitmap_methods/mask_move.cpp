/*
 * Moves the selected part of a mask within its fixed size. The box is first cut, or the move
 * shortened, so that the bits land inside the mask, and the returned point is the move that was
 * used.
 */
#include <algorithm>

#include "bitmap/mask/mask.h"
#include "processing/rows/bits.h"

namespace pixolan {

// Cuts the box so that its moved copy stays inside 0 to size - 1.
static void CutAxis(int& first, int& last, int move, int size) {
    first = int(std::max<int64_t>(first, -int64_t(move)));
    last = int(std::min<int64_t>(last, int64_t(size) - 1 - move));
}

// With size 100, a box from 70 to 95 and a move of 20, the result is 4, as 95 + 4 is the last
// position.
static int ShortenMove(int first, int last, int move, int size) {
    return int(std::clamp<int64_t>(move, -int64_t(first), int64_t(size) - 1 - last));
}

TPoint TPXMask::TranslateBitmap(int dx, int dy, bool cutSel) {
    if (IsEmpty())
        SyncRect();
    if (IsEmpty())
        return {dx, dy};
    if (cutSel) {
        CutAxis(X1, X2, dx, fWidth);
        CutAxis(Y1, Y2, dy, fHeight);
        if (X2 < X1 || Y2 < Y1) {
            Empty();
            return {dx, dy};
        }
    } else {
        dx = ShortenMove(X1, X2, dx, fWidth);
        dy = ShortenMove(Y1, Y2, dy, fHeight);
    }
    if (dx == 0 && dy == 0)
        return {dx, dy};

    Bits();
    TPXMask before;
    // Old and new place may overlap, so the bits are read from a copy.
    before.Assign(this);
    TRect box = Box();
    Fill(0);
    int64_t bits = int64_t(box.Right - box.Left + 1) * fBitsPerPixel;
    for (int y = box.Top; y <= box.Bottom; ++y)
        MoveBits({{before.Row(y), size_t(fRowLen)}, int64_t(box.Left) * fBitsPerPixel},
                 {GetScanline(y + dy), int64_t(box.Left + dx) * fBitsPerPixel}, bits);
    box.Offset(dx, dy);
    SetBox(box);
    return {dx, dy};
}

}
