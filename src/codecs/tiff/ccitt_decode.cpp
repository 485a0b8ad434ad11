/*
 * Decodes fax-coded rows into lists of colour changes and paints these as pixels. Each decoding
 * call reads one row and leaves the input where the next one begins, so rows must be read in
 * order, and two-dimensional ones need the row above. Codes are looked up by the next bits, 13 for
 * a run and 7 for a mode, in tables that hold an entry for every way a code can continue. Damaged
 * data raises no error: the functions skip bits until a code fits or the line ends, and the row
 * keeps the changes found so far.
 */
#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "codecs/tiff/ccitt.h"
#include "codecs/tiff/ccitt_tables.h"

namespace pixolan {

// Shifts out the bits of the first byte that were already read, then moves the wanted ones to the
// bottom. At bit 13 with a count of 7, the window starts at byte 1, goes left by 5 and right by
// 25. Up to 7 of the 32 bits are lost this way, which leaves 25.
uint32_t TCCITTInput::Peek(int count) const {
    const int64_t at = fBitPos / 8;
    uint32_t window = 0;
    if (at + 4 <= fSize) {
        std::memcpy(&window, fData + at, 4);
        window = __builtin_bswap32(window);
    } else {
        // Near the end, missing bytes count as zeros, so that callers may look further than the
        // data goes.
        for (int i = 0; i < 4; ++i)
            window = window << 8 | (at + i < fSize ? fData[at + i] : 0);
    }
    return window << (fBitPos % 8) >> (32 - count);
}

void TCCITTRow::Paint(uint8_t* bits) const {
    std::memset(bits, 0xFF, size_t(fWidth + 7) / 8);
    // Changes with an even index begin a black run, and the next one ends it.
    for (int i = 0; Change(i) < fWidth; i += 2) {
        const int from = Change(i), to = Change(i + 1);
        uint8_t *first = bits + from / 8, *last = bits + to / 8;
        // For a run from 3 to 6, the masks are 0xE0 and 0x03, so a byte of 0xFF becomes 0xE3.
        const uint8_t keepBefore = uint8_t(~(0xFF >> from % 8)), keepBehind = uint8_t(0xFF >> to % 8);
        if (first == last) {
            *first &= keepBefore | keepBehind;
            continue;
        }
        *first &= keepBefore;
        std::memset(first + 1, 0, size_t(last - first - 1));
        // When the run ends at a whole byte, `last` lies behind it, and behind the buffer if the
        // row ends there too, so it must not be touched.
        if (to % 8)
            *last &= keepBehind;
    }
}

namespace {

constexpr int LongestCode = 13;
constexpr int16_t NoCode = -1;

// Codes for less than 64 pixels end a run; the longer ones only add to it, and more must follow.
struct TEntry {
    int16_t Run = NoCode;
    uint8_t Length = 0;
    bool Ends = false; // the run is complete
};
using TTable = std::array<TEntry, 1 << LongestCode>;

// Returns an entry for every 13 bits that begin with a code.
TTable MakeTable(const TCCITTCode (&codes)[CCITTCodeCount]) {
    // A code of 4 bits leaves 9 free and so fills 512 entries. Bits that begin with no code keep
    // NoCode.
    TTable table;
    for (int i = 0; i < CCITTCodeCount; ++i) {
        const int free = LongestCode - codes[i].Length;
        for (int rest = 0; rest < 1 << free; ++rest)
            table[size_t(codes[i].Bits << free | rest)] = {int16_t(CCITTCodeRun(i)), codes[i].Length, i < 64};
    }
    return table;
}

const TTable& CodeTable(bool black) {
    static const TTable tables[2] = {MakeTable(CCITTWhiteCodes), MakeTable(CCITTBlackCodes)};
    return tables[black];
}

constexpr int EndOfLineZeros = 11;

// Also true at the end of the data, where Peek returns zeros; loops that skip such codes therefore
// have to test AtEnd as well.
bool IsEndOfLine(const TCCITTInput& input) {
    return input.Peek(EndOfLineZeros) == 0;
}

// Skips all up to the next set bit, as fill bits may precede the end-of-line code.
void SkipEndOfLine(TCCITTInput& input) {
    while (!input.AtEnd() && input.Peek(24) == 0)
        input.Skip(24);
    // The shift puts the 24 bits at the top, so that the leading zeros are counted from the
    // reading position. One more bit is skipped for the set bit itself.
    if (!input.AtEnd())
        input.Skip(std::countl_zero(input.Peek(24) << 8) + 1);
}

constexpr int RunEndedByLine = -1;

// Reads a whole run, which consists of any number of codes. Damaged codes are skipped bit by bit.
int ReadRun(TCCITTInput& input, bool black, int mostPixels) {
    // A run of 200 comes as a code for 192 and one for 8. The sum is limited to `mostPixels`, so a
    // long series of codes can't overflow it. When the line or the data ends first, the sum so far
    // is dropped.
    const TTable& table = CodeTable(black);
    int run = 0;
    while (!input.AtEnd()) {
        const TEntry& entry = table[input.Peek(LongestCode)];
        if (entry.Run == NoCode) {
            if (IsEndOfLine(input))
                return RunEndedByLine;
            input.Skip(1);
            continue;
        }
        input.Skip(entry.Length);
        run = std::min(run + entry.Run, mostPixels);
        if (entry.Ends)
            return run;
    }
    return RunEndedByLine;
}

enum TMode : uint8_t { Pass, Horizontal, Vertical, Extension, NoMode };
struct TModeEntry {
    TMode Mode = NoMode;
    int8_t Offset = 0;
    uint8_t Length = 0;
};

// The codes fill 127 of the 128 entries; only seven zeros give NoMode, which is an end-of-line
// code or damage.
std::array<TModeEntry, 128> MakeModes() {
    struct {
        int bits;
        uint8_t length;
        TMode mode;
        int8_t offset;
    } codes[] = {{0b1, 1, Vertical, 0},       {0b011, 3, Vertical, 1},     {0b010, 3, Vertical, -1},
                 {0b001, 3, Horizontal, 0},   {0b0001, 4, Pass, 0},        {0b000011, 6, Vertical, 2},
                 {0b000010, 6, Vertical, -2}, {0b0000011, 7, Vertical, 3}, {0b0000010, 7, Vertical, -3},
                 {0b0000001, 7, Extension, 0}};
    std::array<TModeEntry, 128> modes;
    for (auto& code : codes)
        for (int rest = 0; rest < 1 << (7 - code.length); ++rest)
            modes[size_t(code.bits << (7 - code.length) | rest)] = {code.mode, code.offset, code.length};
    return modes;
}

// Reads uncompressed pixels: each code stands for up to five white ones and a black one, until an exit code,
// which also tells the next colour. Returns the position after the pixels.
int ReadUncompressed(TCCITTInput& input, TCCITTRow& row, int position) {
    input.Skip(3); // the kind of extension; only this one was ever defined
    while (!input.AtEnd() && position < row.Width()) {
        // The set bit below the 11 bits limits the count to 11. Three zeros and a one mean three
        // white pixels and a black one; five zeros mean white pixels only; six or more are an exit
        // code.
        const int zeros = std::countl_zero(input.Peek(11) << 21 | 1u << 20);
        input.Skip(zeros + 1);
        const bool isExit = zeros >= 6;
        const int white = isExit ? zeros - 6 : zeros;
        // A change is added only when the colour differs, so that neighbouring pixels of one
        // colour form one run.
        if (white > 0 && row.IsBlack())
            row.AddChange(position);
        position += white;
        if (isExit) {
            const bool black = input.Peek(1);
            input.Skip(1);
            if (black != row.IsBlack())
                row.AddChange(position);
            break;
        }
        if (zeros < 5) {
            if (!row.IsBlack())
                row.AddChange(position);
            position++;
        }
    }
    return position;
}

}

void DecodeCCITTRow1D(TCCITTInput& input, TCCITTRow& row) {
    row.Clear();
    while (!input.AtEnd() && IsEndOfLine(input))
        SkipEndOfLine(input);
    // Each change flips IsBlack, which selects the table for the next run. Runs of 4, 3 and 3 in a
    // row of 10 give the changes 4, 7 and 10.
    for (int position = 0; position < row.Width();) {
        const int run = ReadRun(input, row.IsBlack(), row.Width());
        if (run == RunEndedByLine)
            break;
        position += run;
        row.AddChange(position);
    }
}

void DecodeCCITTRowMH(TCCITTInput& input, TCCITTRow& row) {
    DecodeCCITTRow1D(input, row);
    input.AlignToByte();
}

bool DecodeCCITTRow2D(TCCITTInput& input, TCCITTGroup group, const TCCITTRow& above, TCCITTRow& row) {
    static const std::array<TModeEntry, 128> modes = MakeModes();
    row.Clear();
    if (IsEndOfLine(input)) {
        if (group == cgGroup4)
            return false; // what is missing stays white
        while (!input.AtEnd() && IsEndOfLine(input))
            SkipEndOfLine(input);
        // This bit follows the end-of-line code: 1 stands for a row coded on its own.
        const bool isOneDimensional = input.Peek(1);
        input.Skip(1);
        if (isOneDimensional) {
            DecodeCCITTRow1D(input, row);
            return true;
        }
    }

    // Starts before the first pixel, so that a change above at position 0 still counts as right of
    // a0.
    int a0 = -1, above1 = 0;
    while (a0 < row.Width() && !input.AtEnd()) {
        const TModeEntry& code = modes[input.Peek(7)];
        if (code.Mode == NoMode) {
            if (IsEndOfLine(input))
                return true;
            input.Skip(1);
            continue;
        }
        input.Skip(code.Length);

        // b1: the first change above, right of a0, to the colour that a0 doesn't have.
        const bool black = row.IsBlack();
        // A vertical code can place a0 left of the change above it refers to, so the one before
        // may be needed again. One step back is enough, as the change two before was already left
        // of the old a0 or at it.
        if (above1 > 0)
            above1--;
        if (above1 % 2 != int(black))
            above1++;
        while (above.Change(above1) <= a0 && above.Change(above1) < row.Width())
            above1 += 2;

        switch (code.Mode) {
        case Pass:
            // No change is added, as the colour goes on below the run above.
            a0 = above.Change(above1 + 1);
            break;
        case Vertical:
            // The limits keep a0 from moving backwards in damaged data, or to a position before
            // the row.
            a0 = std::max({above.Change(above1) + code.Offset, a0, 0});
            row.AddChange(a0);
            break;
        case Horizontal:
            // The first run is counted from pixel 0, not from the imaginary position -1.
            a0 = std::max(a0, 0);
            for (bool color : {black, !black}) {
                const int run = ReadRun(input, color, row.Width());
                if (run == RunEndedByLine)
                    return true;
                a0 += run;
                row.AddChange(a0);
            }
            break;
        default:
            a0 = ReadUncompressed(input, row, std::max(a0, 0));
        }
    }
    return true;
}

}
