/*
 * Encodes bilevel rows with fax codes and writes them to a stream. WriteRow finds the colour
 * changes of a row and codes its runs, alone or relative to fAbove, which then becomes this row.
 * Bits that don't fill a byte wait in fPending, also from one row to the next, so Finish must
 * follow the last row. A short write sets the abort flag.
 */
#include <algorithm>
#include <bit>
#include <cstring>

#include "codecs/coding/bit_order.h"
#include "codecs/tiff/ccitt.h"
#include "codecs/tiff/ccitt_tables.h"
#include "platform/files/streams.h"

namespace pixolan {

// Returns the position of the next pixel, from `position` on, whose colour isn't `black`; at most `width`.
static int NextChange(const uint8_t* bits, int position, int width, bool black) {
    const uint8_t same = black ? 0xFF : 0;
    while (position < width) {
        // Set bits mark pixels of the other colour, and the shift drops those before `position`.
        // Bits behind the row may be set too, hence the limit to `width`.
        const uint8_t different = uint8_t((bits[position / 8] ^ same) << position % 8);
        if (different)
            return std::min(position + std::countl_zero(different), width);
        position = (position / 8 + 1) * 8;
        // Skips 64 pixels of one colour at a time, without reading beyond the row.
        while (position + 64 <= width) {
            uint64_t word;
            std::memcpy(&word, bits + position / 8, 8);
            if (word != (black ? ~uint64_t(0) : 0))
                break;
            position += 64;
        }
    }
    return width;
}

static void FindChanges(const uint8_t* bits, TCCITTRow& row) {
    row.Clear();
    for (int position = 0; (position = NextChange(bits, position, row.Width(), row.IsBlack())) < row.Width();)
        row.AddChange(position);
}

TCCITTEncoder::TCCITTEncoder(TCoding coding, int width, TStream& stream, int fillOrder,
                             std::atomic<bool>& aborting)
    : fCoding(coding), fWidth(width), fStream(stream), fFillOrder(fillOrder), fAborting(aborting),
      fAbove(width) {}

void TCCITTEncoder::PutBits(uint32_t code, int length) {
    // At most 7 bits wait here, so a code of 13 makes 20 and fits. Bits already written stay above
    // the others; the cast to char cuts them off.
    fPending = fPending << length | code;
    fPendingCount += length;
    while (fPendingCount >= 8) {
        fPendingCount -= 8;
        fBytes += char(fPending >> fPendingCount);
    }
}

static constexpr TCCITTCode EndOfLine = {1, 12};

void TCCITTEncoder::PutRun(int length, bool black) {
    const auto& codes = black ? CCITTBlackCodes : CCITTWhiteCodes;
    auto put = [&](const TCCITTCode& code) { PutBits(code.Bits, code.Length); };
    while (length >= 64) {
        // A length of 200 gives index 66 for 192 pixels, and 8 remain. Longer runs repeat the last
        // code. The code below 64 must always follow, even for 0.
        const int index = std::min(63 + length / 64, CCITTCodeCount - 1);
        put(codes[index]);
        length -= CCITTCodeRun(index);
    }
    put(codes[length]);
}

void TCCITTEncoder::PutRow1D(const TCCITTRow& row) {
    int position = 0;
    // The first run is white, with length 0 if the row begins black.
    for (int i = 0; position < fWidth; ++i) {
        PutRun(row.Change(i) - position, i % 2 == 1);
        position = row.Change(i);
    }
}

void TCCITTEncoder::PutRow2D(const TCCITTRow& row) {
    static constexpr TCCITTCode vertical[] = {{2, 7}, {2, 6}, {2, 3}, {1, 1}, {3, 3}, {3, 6}, {3, 7}};
    int a0 = -1, next = 0, above = 0;
    while (a0 < fWidth) {
        const bool black = next % 2 == 1;
        const int a1 = row.Change(next);
        // Steps back, as a0 may lie left of changes above that were passed before.
        above = std::max(above - 2, 0);
        if (above % 2 != int(black))
            above++;
        while (fAbove.Change(above) <= a0 && fAbove.Change(above) < fWidth)
            above += 2;
        const int b1 = fAbove.Change(above), b2 = fAbove.Change(above + 1);

        if (b2 < a1) {
            PutBits(1, 4);
            a0 = b2;
        } else if (std::abs(a1 - b1) <= 3) {
            // With a1 at 12 and b1 at 10, this is entry 5, the code for two to the right.
            const TCCITTCode& code = vertical[a1 - b1 + 3];
            PutBits(code.Bits, code.Length);
            a0 = a1;
            next++;
        } else {
            const int a2 = row.Change(next + 1);
            PutBits(1, 3);
            PutRun(a1 - std::max(a0, 0), black);
            PutRun(a2 - a1, !black);
            a0 = a2;
            next += 2;
        }
    }
}

void TCCITTEncoder::WriteRow(const uint8_t* bits) {
    TCCITTRow row(fWidth);
    FindChanges(bits, row);
    if (fCoding == Group3_1D || fCoding == Group3_2D)
        PutBits(EndOfLine.Bits, EndOfLine.Length);
    // Only the first row is coded alone; Group 4 codes even that one, against a white row.
    if (fCoding == Group3_2D)
        PutBits(fIsFirstRow, 1); // tells how the row is coded
    if (fCoding == Group4 || (fCoding == Group3_2D && !fIsFirstRow))
        PutRow2D(row);
    else
        PutRow1D(row);
    fAbove = std::move(row);
    fIsFirstRow = false;
    Flush(fCoding == MH);
}

void TCCITTEncoder::Finish() {
    const int endCodes = fCoding == MH ? 0 : fCoding == Group4 ? 2 : 1;
    for (int i = 0; i < endCodes; ++i)
        PutBits(EndOfLine.Bits, EndOfLine.Length);
    Flush(true);
}

// Padding comes first, then the bit order is reversed, as that works on whole bytes. Pending bits
// are left for the next call.
void TCCITTEncoder::Flush(bool lastByteToo) {
    if (lastByteToo && fPendingCount > 0)
        PutBits(0, 8 - fPendingCount);
    if (fFillOrder == 2)
        ReverseBits(fBytes.data(), fBytes.size());
    if (fStream.Write(fBytes.constData(), fBytes.size()) != fBytes.size())
        fAborting = true;
    fBytes.clear();
}

}
