/*
 * Keeps a selection as a bitmap of 1 or 8 bits per pixel, along with a bounding box (X1 to Y2) and
 * the flag fFull for a wholly selected mask. AllocateBits sets the size, and the bytes appear,
 * zeroed, when Bits first needs them. Rows lie bottom up in fBits. Clearing a pixel doesn't shrink
 * the box and Fill leaves it alone, so SyncRect and SyncFull work out the box and the flag again
 * from the pixels.
 */
#include "bitmap/mask.h"

#include <algorithm>

namespace pixolan {

void TPXMask::AllocateBits(int width, int height, int bitsPerPixel, int fillValue, bool resetSelRect) {
    FreeBits();
    fWidth = std::max(width, 0);
    fHeight = std::max(height, 0);
    fBitsPerPixel = bitsPerPixel;
    fRowLen = CalcRowLen(fWidth, fBitsPerPixel);
    if (resetSelRect) {
        SetBox({EmptyStart, EmptyStart, 0, 0});
        fFull = false;
    }
    // Comes after the reset because Fill sets fFull itself. The box stays as it is even for 255,
    // so a caller that fills has to set it.
    if (fillValue >= 0)
        Fill(fillValue);
}

void TPXMask::FreeBits() {
    fTmpBmp = {};
    fTmpBmpWidth = fTmpBmpHeight = 0;
    fBits = {};
    fWidth = fHeight = fBitsPerPixel = 0;
    fRowLen = 0;
}

uint8_t* TPXMask::Bits() {
    if (fBits.empty())
        fBits.resize(size_t(fRowLen * fHeight));
    return fBits.data();
}

void TPXMask::Resize(int newWidth, int newHeight) {
    newWidth = std::max(newWidth, 0);
    newHeight = std::max(newHeight, 0);
    if (newWidth == fWidth && newHeight == fHeight)
        return;
    std::vector<uint8_t> oldBits = std::move(fBits);
    int64_t oldRowLen = fRowLen;
    int oldHeight = fHeight, oldWidth = fWidth;
    fBits.clear();
    fWidth = newWidth;
    fHeight = newHeight;
    fRowLen = CalcRowLen(fWidth, fBitsPerPixel);
    // Growing adds cleared pixels, so a full mask stays full only if neither side grows: 10 x 10
    // to 12 x 8 drops the flag.
    fFull = fFull && newWidth <= oldWidth && newHeight <= oldHeight;
    // The last row is stored first, so old offsets need the old height. From 4 rows to 6, row 0
    // moves from 3 * oldRowLen to 5 * fRowLen.
    if (!oldBits.empty())
        for (int y = 0, rows = std::min(oldHeight, fHeight); y < rows; ++y)
            CopyPixels(oldBits.data() + (oldHeight - 1 - y) * oldRowLen, GetScanline(y),
                       std::min(oldWidth, fWidth), fBitsPerPixel);
    if (!IsEmpty())
        SetBox({std::min(X1, fWidth - 1), std::min(Y1, fHeight - 1), std::min(X2, fWidth - 1),
                std::min(Y2, fHeight - 1)});
}

void TPXMask::Assign(const TPXMask* source) {
    if (!source || source == this)
        return;
    AllocateBits(source->fWidth, source->fHeight, source->fBitsPerPixel);
    fBits = source->fBits;
    SetBox(source->Box());
    fFull = source->fFull;
}

std::unique_ptr<TPXMask> TPXMask::CreateResampledMask(int newWidth, int newHeight) {
    auto mask = std::make_unique<TPXMask>();
    mask->AllocateBits(newWidth, newHeight, fBitsPerPixel);
    if (newWidth <= 0 || newHeight <= 0 || fWidth == 0 || fHeight == 0)
        return mask;
    auto scale = [](int64_t position, int from, int to) { return int(position * to / from); };
    for (int y = 0; y < newHeight; ++y) {
        // Takes the old pixel at the rounded-down position: from 4 rows to 2, row 1 reads row 1 *
        // 4 / 2 = 2.
        const uint8_t* source = GetScanline(scale(y, newHeight, fHeight));
        uint8_t* target = mask->GetScanline(y);
        for (int x = 0; x < newWidth; ++x) {
            int column = scale(x, newWidth, fWidth);
            if (fBitsPerPixel == 8)
                target[x] = source[column];
            else if (source[column / 8] << (column % 8) & 0x80)
                target[x / 8] |= uint8_t(0x80 >> (x % 8));
        }
    }
    if (!IsEmpty())
        mask->SetBox({scale(X1, fWidth, newWidth), scale(Y1, fHeight, newHeight), scale(X2, fWidth, newWidth),
                      scale(Y2, fHeight, newHeight)});
    mask->fFull = fFull;
    return mask;
}

void TPXMask::SetBox(const TRect& box) {
    X1 = box.Left;
    Y1 = box.Top;
    X2 = box.Right;
    Y2 = box.Bottom;
}

void TPXMask::Fill(int alpha) {
    if (fRowLen > 0 && fHeight > 0)
        memset(Bits(), uint8_t(alpha), fBits.size());
    fFull = uint8_t(alpha) == 255;
}

void TPXMask::Empty() {
    if (HasBits())
        Fill(0);
    SetBox({EmptyStart, EmptyStart, 0, 0});
}

void TPXMask::GrowBox(int x1, int y1, int x2, int y2) {
    // An empty box holds EmptyStart and 0, so the first pixel sets all four sides: (5, 3) gives 5,
    // 3, 5, 3. The inner max keeps the clamp range valid when the mask has no columns or rows.
    X1 = std::clamp(std::min(X1, x1), 0, std::max(fWidth - 1, 0));
    Y1 = std::clamp(std::min(Y1, y1), 0, std::max(fHeight - 1, 0));
    X2 = std::clamp(std::max(X2, x2), 0, std::max(fWidth - 1, 0));
    Y2 = std::clamp(std::max(Y2, y2), 0, std::max(fHeight - 1, 0));
}

void TPXMask::SetPixel(int x, int y, int alpha) {
    if (x < 0 || y < 0 || x >= fWidth || y >= fHeight)
        return;
    if (alpha != 0)
        GrowBox(x, y, x, y);
    uint8_t* row = GetScanline(y);
    if (fBitsPerPixel == 1) {
        uint8_t bit = uint8_t(0x80 >> (x % 8));
        row[x / 8] = uint8_t(alpha != 0 ? row[x / 8] | bit : row[x / 8] & ~bit);
        // One pixel can end fullness but can't establish it; that takes SyncFull or Fill.
        fFull = fFull && alpha != 0;
    } else {
        row[x] = uint8_t(alpha);
        fFull = fFull && row[x] == 255;
    }
}

int TPXMask::GetPixel(int x, int y) const {
    if (x < 0 || y < 0 || x >= fWidth || y >= fHeight || fBits.empty())
        return 0;
    const uint8_t* row = fBits.data() + (fHeight - 1 - y) * fRowLen;
    return fBitsPerPixel == 1 ? row[x / 8] & (0x80 >> (x % 8)) : row[x];
}

void TPXMask::SyncRect() {
    SetBox({EmptyStart, EmptyStart, 0, 0});
    if (!HasBits())
        return;
    for (int y = 0; y < fHeight; ++y) {
        const uint8_t* row = GetScanline(y);
        // Leaves out the padding at the end of the row: 10 columns of 1 bit take (10 + 7) / 8 = 2
        // bytes.
        int64_t bytes = (int64_t(fWidth) * fBitsPerPixel + 7) / 8;
        if (std::all_of(row, row + bytes, [](uint8_t byte) { return byte == 0; }))
            continue;
        int first = 0, last = fWidth - 1;
        while (first < fWidth && GetPixel(first, y) == 0)
            ++first;
        while (last > first && GetPixel(last, y) == 0)
            --last;
        // Fill(255) also sets the unused bits after the last column. A row with only those set
        // passes the byte test above, but `first` then runs up to fWidth and the row doesn't
        // count.
        if (first < fWidth)
            GrowBox(first, y, last, y);
    }
}

bool TPXMask::SyncFull() {
    fFull = fWidth > 0 && fHeight > 0 && HasBits();
    int64_t bits = int64_t(fWidth) * fBitsPerPixel;
    // Covers the pixels in a partly used last byte: 10 bits leave 2, and 0xFF00 >> 2 cut to a byte
    // is 0xC0.
    uint8_t lastBits = uint8_t(0xFF00 >> (bits % 8));
    for (int y = 0; y < fHeight && fFull; ++y) {
        const uint8_t* row = GetScanline(y);
        fFull = std::all_of(row, row + bits / 8, [](uint8_t byte) { return byte == 255; }) &&
                (bits % 8 == 0 || (row[bits / 8] & lastBits) == lastBits);
    }
    return fFull;
}

}
