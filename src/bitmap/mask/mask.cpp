/*
 * Stores a selection of 1 or 8 bits per pixel with its bounding box and fFull flag, and converts
 * it between depths, sizes and images. AllocateBits sets the dimensions, while Bits, which
 * GetScanline goes through, allocates zeroed rows on demand; HasBits guards the places where a
 * mere look shouldn't allocate. Drawing single pixels widens the box through GrowBox, and SyncRect
 * rebuilds it from the rows with SelectedColumns. Code that writes to the rows directly has to
 * bring the box and fFull up to date itself.
 */
#include "bitmap/mask/mask.h"

#include <algorithm>
#include <bit>
#include <new>

#include "foundation/storage/bits.h"
#include "platform/memory.h"

namespace pixolan {

void TPXMask::AllocateBits(int width, int height, int bitsPerPixel, int fillValue, bool resetSelRect) {
    FreeBits();
    fWidth = std::max(width, 0);
    fHeight = std::max(height, 0);
    fBitsPerPixel = bitsPerPixel;
    fRowLen = CalcRowLength(fWidth, fBitsPerPixel);
    if (resetSelRect) {
        SetBox({EmptyStart, EmptyStart, 0, 0});
        fFull = false;
    }
    if (fillValue >= 0)
        Fill(fillValue);
}

void TPXMask::FreeBits() {
    fTmpBmp = {};
    fBits = {};
    fWidth = fHeight = fBitsPerPixel = 0;
    fRowLen = 0;
}

uint8_t* TPXMask::Bits() {
    if (fBits.empty()) {
        // Asked before the resize, so a mask that is too large ends in bad_alloc with its size
        // fields intact. Methods that call GetScanline can throw this too.
        if (!IsMemoryAvailable(fRowLen * fHeight))
            throw std::bad_alloc();
        fBits.resize(size_t(fRowLen * fHeight));
    }
    return fBits.data();
}

void TPXMask::SetBitsPerPixel(int value) {
    if ((value != 1 && value != 8) || value == fBitsPerPixel)
        return;
    // Going to 1 bit selects every pixel that isn't 0, and going to 8 bits gives 255, so a value
    // of 40 comes back as 255 after both. The same pixels stay non-zero, which is why the box
    // needs no change.
    TPXMask changed;
    changed.AllocateBits(fWidth, fHeight, value);
    for (int y = 0; y < fHeight && HasBits(); ++y) {
        const uint8_t* source = GetScanline(y);
        uint8_t* target = changed.GetScanline(y);
        for (int x = 0; x < fWidth; ++x)
            if (value == 8)
                target[x] = source[x / 8] << (x % 8) & 0x80 ? 255 : 0;
            else if (source[x] != 0)
                target[x / 8] |= uint8_t(0x80 >> (x % 8));
    }
    // The bytes, depth and row length have to change together, since GetScanline computes its
    // offsets from fRowLen. A mask without bytes stays without them.
    fBits = std::move(changed.fBits);
    fBitsPerPixel = value;
    fRowLen = changed.fRowLen;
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
    fRowLen = CalcRowLength(fWidth, fBitsPerPixel);
    // Columns or rows that are added start cleared, so fullness survives only if neither side
    // grows.
    fFull = fFull && newWidth <= oldWidth && newHeight <= oldHeight;
    if (!oldBits.empty())
        for (int y = 0, rows = std::min(oldHeight, fHeight); y < rows; ++y)
            CopyPixels(oldBits.data() + (oldHeight - 1 - y) * oldRowLen, GetScanline(y),
                       std::min(oldWidth, fWidth), fBitsPerPixel);
    if (!IsEmpty())
        SetBox({std::min(X1, fWidth - 1), std::min(Y1, fHeight - 1), std::min(X2, fWidth - 1),
                std::min(Y2, fHeight - 1)});
}

void TPXMask::Assign(const TPXMask* source) {
    // Assigning a mask to itself has to stop here, because AllocateBits would free the bytes
    // before they are copied.
    if (!source || source == this)
        return;
    AllocateBits(source->fWidth, source->fHeight, source->fBitsPerPixel);
    fBits = source->fBits;
    SetBox(source->Box());
    fFull = source->fFull;
}

void TPXMask::Assign(const TPXBitmap* source, bool adaptSource) {
    if (!source)
        return;
    // Read before anything is copied: with `adaptSource` the mask's present depth decides what the
    // image is turned into.
    TPXPixelFormat format = fBitsPerPixel == 1 ? px1g : px8g;
    bool isSuitable = adaptSource ? source->IsSize(fWidth, fHeight, format)
                                  : source->PixelFormat() == px1g || source->PixelFormat() == px8g ||
                                        source->PixelFormat() == px24RGB;
    if (isSuitable) {
        source->CopyToTPXMask(*this);
    } else {
        // The conversions work on a copy, so the caller's image keeps its size and format.
        TPXBitmap copy(*source);
        if (adaptSource)
            copy.Resample(fWidth, fHeight, rfNone);
        copy.SetPixelFormat(adaptSource ? format : px8g);
        copy.CopyToTPXMask(*this);
    }
    // The box takes in the whole mask, whatever the pixels hold; SyncRect narrows it to the
    // selected ones.
    SetBox({0, 0, fWidth - 1, fHeight - 1});
}

std::unique_ptr<TPXMask> TPXMask::CreateResampledMask(int newWidth, int newHeight) {
    auto mask = std::make_unique<TPXMask>();
    mask->AllocateBits(newWidth, newHeight, fBitsPerPixel);
    if (newWidth <= 0 || newHeight <= 0 || fWidth == 0 || fHeight == 0)
        return mask;
    auto scale = [](int64_t position, int from, int to) { return int(position * to / from); };
    for (int y = 0; y < newHeight; ++y) {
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
    // Returns the new pixels that show an old one between `first` and `last`.
    auto range = [](int64_t first, int64_t last, int from, int to) {
        // Rounds both ends up, the inverse of the rounding down in `scale`. From 4 columns to 8,
        // the old columns 1 to 2 give (8 + 3) / 4 = 2 and (24 + 3) / 4 - 1 = 5. When shrinking, a
        // narrow selection may fall between the samples: 8 to 2 with columns 1 to 2 gives 1 and 0,
        // and the clamp makes that 1 to 1 so that the box doesn't turn inside out.
        const int start = std::min(int((first * to + from - 1) / from), to - 1);
        return std::pair(start, std::clamp(int(((last + 1) * to + from - 1) / from) - 1, start, to - 1));
    };
    if (!IsEmpty()) {
        const auto [left, right] = range(X1, X2, fWidth, newWidth);
        const auto [top, bottom] = range(Y1, Y2, fHeight, newHeight);
        mask->SetBox({left, top, right, bottom});
    }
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
    Bits();
    std::fill(fBits.begin(), fBits.end(), uint8_t(alpha));
    fFull = uint8_t(alpha) == 255;
}

void TPXMask::Empty() {
    if (HasBits())
        Fill(0);
    SetBox({EmptyStart, EmptyStart, 0, 0});
}

void TPXMask::GrowBox(int x1, int y1, int x2, int y2) {
    // The empty box holds EmptyStart and 0, which lose against any column in the mask, so the
    // first pixel sets both sides.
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
        // Writing a pixel never turns the flag on, even if it was the last one missing; SyncFull
        // finds that out.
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

// Returns the first and the last selected pixel of a row. The first is `width` when there is none.
static std::pair<int, int> SelectedColumns(const uint8_t* row, int width, int bitsPerPixel) {
    auto isSelected = [](uint8_t byte) { return byte != 0; };
    const uint8_t* end = row + CalcRowLength(width, bitsPerPixel, 8);
    const uint8_t* first = std::find_if(row, end, isSelected);
    if (first == end)
        return {width, -1};
    const uint8_t* last = end - 1;
    // Needs no lower bound, as `first` is known to hold a byte that isn't 0.
    while (!isSelected(*last))
        --last;
    if (bitsPerPixel == 8)
        return {int(first - row), int(last - row)};
    // Unused bits after the last pixel don't count.
    auto bitsOf = [&](const uint8_t* byte) {
        // With 10 columns, 0xFF00 >> 2 leaves 0xC0 in the low byte, which keeps the 2 pixels of
        // the last byte.
        return byte + 1 == end && width % 8 != 0 ? uint8_t(*byte & 0xFF00 >> (width % 8)) : *byte;
    };
    // Only unused bits were set in the last byte, so the search repeats on the whole bytes before
    // it. That width is a multiple of 8, so it repeats once at most.
    if (bitsOf(last) == 0)
        return SelectedColumns(row, int(last - row) * 8, bitsPerPixel);
    // The highest bit is the leftmost pixel. If only byte 1 is set, to 0x40, the first is 8 + 1 =
    // 9 and the last is 8 + 7 - 6 = 9.
    return {int(first - row) * 8 + std::countl_zero(bitsOf(first)),
            int(last - row) * 8 + 7 - std::countr_zero(bitsOf(last))};
}

void TPXMask::SyncRect() {
    SetBox({EmptyStart, EmptyStart, 0, 0});
    for (int y = 0; y < fHeight && HasBits(); ++y) {
        auto [first, last] = SelectedColumns(GetScanline(y), fWidth, fBitsPerPixel);
        // A row without selected pixels comes back with -1 as its last column and fails this test.
        if (first <= last)
            GrowBox(first, y, last, y);
    }
}

bool TPXMask::SyncFull() {
    fFull = fWidth > 0 && fHeight > 0 && HasBits();
    int64_t bits = int64_t(fWidth) * fBitsPerPixel;
    // Keeps unused bits out of the comparison, so they may hold anything. When bits % 8 is 0 there
    // is no partial byte, and the value isn't used.
    uint8_t lastBits = uint8_t(0xFF00 >> (bits % 8));
    for (int y = 0; y < fHeight && fFull; ++y) {
        const uint8_t* row = GetScanline(y);
        fFull = std::all_of(row, row + bits / 8, [](uint8_t byte) { return byte == 255; }) &&
                (bits % 8 == 0 || (row[bits / 8] & lastBits) == lastBits);
    }
    return fFull;
}

}
