// The k-fill filter: a window of k x k pixels whose border is mostly of one kind is filled with it.
#include <algorithm>
#include <bit>
#include <vector>

#include "processing/filters/hidden_colors.h"
#include "processing/filters/noise.h"
#include "processing/rows/bands.h"
#include "processing/rows/row_conversion.h"
#include "processing/rows/scratch.h"

namespace pixolan {

namespace {

constexpr int SmallestWindow = 3;
constexpr int LargestWindow = 6;

// How far a window reaches from its centre, without its border. If its size is even, it reaches one step
// further to the right and downwards.
constexpr int ReachBefore(int window) {
    return (window - 3) / 2;
}
constexpr int ReachBehind(int window) {
    return (window - 2) / 2;
}

// Returns for each possible border of a window whether the window is filled. The border is read clockwise
// from the top left, and a set bit is white.
std::vector<bool> MakeDecisions(int window, bool white, const TKFill& options) {
    const int side = window - 1, length = 4 * side, enough = 3 * window - 4;
    const uint32_t corners = 1u | 1u << side | 1u << 2 * side | 1u << 3 * side;
    auto groups = [&](uint32_t border) {
        int count = 0;
        bool previous = border >> (length - 1) & 1;
        for (int i = 0; i < length; ++i) {
            const bool isSet = border >> i & 1;
            if (corners >> i & 1) {
                const bool before = border >> ((i + length - 1) % length) & 1, behind = border >> (i + 1) & 1;
                count += isSet && !before && !behind;
            } else {
                count += isSet && !previous;
                previous = isSet;
            }
        }
        return count;
    };
    std::vector<bool> decisions(size_t(1) << length);
    for (uint32_t border = 0; border < decisions.size(); ++border) {
        const int whites = std::popcount(border), alike = white ? whites : length - whites;
        const bool strict = !white && options.StrictOffFill;
        const bool fills = (strict ? alike == length : alike > enough) ||
                           (alike == enough && std::popcount(border & corners) == 2);
        decisions[border] = fills && (!options.CheckConnectivity || groups(border) <= 1);
    }
    return decisions;
}

// One byte per pixel: 0 is black, 255 white. Filled pixels are marked with the level of the pass that filled
// them, so that this pass still sees what they were.
class TKFillMap {
public:
    TKFillMap(int width, int height, const TKFill& options);

    uint8_t* operator[](int row) { return fPixels.Data() + int64_t(row) * fWidth; }
    void Run();

private:
    struct TRange {
        int First;
        int Last;
    };

    bool IsWhite(uint8_t level) const { return fFillWhite ? level > fWhite : level >= fBlack; }
    bool CanBeFilled(uint8_t level) const { return fFillWhite ? level < fWhite : level > fBlack; }
    bool IsCoreFree(int x, int y, int window);
    uint32_t ReadBorder(int x, int y, int window);
    bool FillAround(int x, int y);
    int64_t FirstPass();
    int64_t NextPass();

    int fWidth;
    int fHeight;
    int fMaxWindow;
    int fIterations;
    TScratch<uint8_t> fPixels;
    std::vector<bool> fDecisions[2][LargestWindow + 1]; // for filling with black and with white, by size
    std::vector<std::vector<TRange>> fRanges; // runs of each row in which the first pass found white
    bool fFillWhite = false;
    int fBlack = 1;
    int fWhite = 254;
};

TKFillMap::TKFillMap(int width, int height, const TKFill& options)
    : fWidth(width), fHeight(height),
      fMaxWindow(std::clamp(options.MaxWindow, SmallestWindow, LargestWindow)),
      fIterations(std::min(options.Iterations, 250)), // the levels of black and white must not meet
      fPixels(int64_t(width) * height), fRanges(size_t(height)) {
    for (int window = SmallestWindow; window <= fMaxWindow; ++window)
        for (bool white : {false, true})
            fDecisions[white][window] = MakeDecisions(window, white, options);
}

// Whether the inside of a larger window lies within the picture and holds nothing that must stay.
bool TKFillMap::IsCoreFree(int x, int y, int window) {
    const int left = x - ReachBefore(window), right = x + ReachBehind(window);
    const int top = y - ReachBefore(window), bottom = y + ReachBehind(window);
    if (left <= 0 || top <= 0 || right >= fWidth - 1 || bottom >= fHeight - 1)
        return false;
    for (int row = top; row <= bottom; ++row)
        for (int column = left; column <= right; ++column) {
            const int level = (*this)[row][column];
            if (fFillWhite ? level > fWhite : level < fBlack)
                return false;
        }
    return true;
}

uint32_t TKFillMap::ReadBorder(int x, int y, int window) {
    const int side = window - 1;
    const int left = x - ReachBefore(window) - 1, top = y - ReachBefore(window) - 1;
    uint32_t border = 0;
    for (int i = 0; i < side; ++i) {
        border |= uint32_t(IsWhite((*this)[top][left + i])) << i;
        border |= uint32_t(IsWhite((*this)[top + i][left + side])) << (side + i);
        border |= uint32_t(IsWhite((*this)[top + side][left + side - i])) << (2 * side + i);
        border |= uint32_t(IsWhite((*this)[top + side - i][left])) << (3 * side + i);
    }
    return border;
}

// Tries the largest window that fits, then the next smaller one.
bool TKFillMap::FillAround(int x, int y) {
    int largest = SmallestWindow;
    while (largest < fMaxWindow && IsCoreFree(x, y, largest + 1))
        ++largest;
    for (int window = largest; window >= std::max(SmallestWindow, largest - 1); --window) {
        if (!fDecisions[fFillWhite][window][ReadBorder(x, y, window)])
            continue;
        for (int row = y - ReachBefore(window); row <= y + ReachBehind(window); ++row)
            for (int column = x - ReachBefore(window); column <= x + ReachBehind(window); ++column) {
                uint8_t& level = (*this)[row][column];
                if (CanBeFilled(level))
                    level = uint8_t(fFillWhite ? fWhite : fBlack);
            }
        return true;
    }
    return false;
}

int64_t TKFillMap::FirstPass() {
    constexpr int gap = 4; // ranges that are closer are joined
    int64_t fills = 0;
    for (int y = 1; y < fHeight - 1; ++y) {
        std::vector<TRange>& ranges = fRanges[size_t(y)];
        bool isOpen = false;
        for (int x = 1; x < fWidth - 1; ++x) {
            const bool isWhite = CanBeFilled((*this)[y][x]);
            if (isWhite && !isOpen && (ranges.empty() || x - ranges.back().Last > gap))
                ranges.push_back({x, x});
            if (!isWhite && isOpen)
                ranges.back().Last = x - 1;
            isOpen = isWhite;
            if (isWhite)
                fills += FillAround(x, y);
        }
        if (!ranges.empty())
            ranges.back().Last = fWidth - 1;
    }
    return fills;
}

// Visits only the surroundings of pixels that were white at first.
int64_t TKFillMap::NextPass() {
    int64_t fills = 0;
    const int reach = fMaxWindow - 2;
    for (int y = 1; y < fHeight - 1; ++y) {
        int x = 1;
        for (const TRange& range : fRanges[size_t(y)])
            for (x = std::max(x, range.First - reach); x <= std::min(range.Last + reach, fWidth - 2); ++x)
                if (CanBeFilled((*this)[y][x]))
                    fills += FillAround(x, y);
    }
    return fills;
}

// Fills with black and with white in turn, until two consecutive passes have found nothing.
void TKFillMap::Run() {
    int64_t last = FirstPass(), previous = 1;
    fFillWhite = true;
    --fWhite;
    for (int pass = 1; pass < fIterations && (last > 0 || previous > 0); ++pass) {
        previous = last;
        last = NextPass();
        if (fFillWhite)
            ++fBlack;
        else
            --fWhite;
        if (previous != 0)
            fFillWhite = !fFillWhite;
    }
    for (int y = 1; y < fHeight - 1; ++y)
        for (int x = 1; x < fWidth - 1; ++x) {
            uint8_t& level = (*this)[y][x];
            level = level <= fBlack ? 0 : level >= fWhite ? 255 : level;
        }
}

}

void KFillBitmap(TPXBitmap& bitmap, const TKFill& options) {
    const bool isBilevel = bitmap.PixelFormat() == px1g;
    const int width = bitmap.Width(), height = bitmap.Height();
    if ((!isBilevel && bitmap.PixelFormat() != px8g) || width < 3 || height < 3 || options.Iterations < 1)
        return;
    SpreadVisibleColors(bitmap);
    constexpr int darkestWhite = 129;
    const uint8_t inverted = options.Invert ? 255 : 0;
    TKFillMap map(width, height, options);
    for (int y = 0; y < height; ++y) {
        const uint8_t* row = bitmap.Scanline(y);
        const bool isBorder = y == 0 || y == height - 1;
        for (int x = 0; x < width; ++x) {
            const uint8_t value = isBilevel ? (GetBufferBit(row, x) ? 255 : 0) : row[x];
            const bool isWhite = uint8_t(value ^ inverted) >= darkestWhite;
            map[y][x] = isWhite && !isBorder && x > 0 && x < width - 1 ? 255 : 0;
        }
    }
    map.Run();
    for (int y = 1; y < height - 1; ++y) {
        uint8_t* row = bitmap.Scanline(y);
        for (int x = 1; x < width - 1; ++x) {
            const uint8_t value = map[y][x] ^ inverted;
            if (isBilevel)
                SetBufferBit(row, x, value != 0);
            else
                row[x] = value;
        }
    }
}

}
