// The codings of fax machines for bilevel rows, ITU-T T.4 and T.6: modified Huffman, Group 3 and Group 4.
//
// See ccitt_decode.cpp and ccitt_encode.cpp; the code tables are in ccitt_tables.h.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <vector>

#include <QByteArray>

namespace pixolan {

class TStream;

// ---- Decoding ----

// The data of a strip, highest bit first, and the reading position.
class TCCITTInput {
public:
    TCCITTInput(const uint8_t* data, int64_t size) : fData(data), fSize(size) {}

    bool AtEnd() const { return fBitPos >= fSize * 8; }
    int64_t BitPos() const { return fBitPos; }
    uint32_t Peek(int count) const; // up to 25 bits; zeros past the end
    void Skip(int count) { fBitPos += count; }
    void AlignToByte() { fBitPos = (fBitPos + 7) & ~int64_t(7); }

private:
    const uint8_t* fData;
    int64_t fSize;
    int64_t fBitPos = 0;
};

// A row, stored as the positions at which its colour changes, beginning with white. Two-dimensional coding
// also needs the row above.
class TCCITTRow {
public:
    explicit TCCITTRow(int width) : fWidth(width) {}

    int Width() const { return fWidth; }
    void Clear() { fChanges.clear(); }
    bool IsBlack() const { return fChanges.size() % 2 == 1; } // after the last change
    // Runs without pixels count too, as some encoders write them and refer to them in the next row.
    void AddChange(int position) { fChanges.push_back(std::min(position, fWidth)); }
    // Returns the position of change `index`; the width after the last one.
    int Change(int index) const { return index < int(fChanges.size()) ? fChanges[size_t(index)] : fWidth; }
    // Writes white pixels as set bits.
    void Paint(uint8_t* bits) const;

private:
    int fWidth;
    std::vector<int> fChanges;
};

// Each of these functions reads one row. A row whose data is damaged or missing ends white, or black if it
// was cut off in a black run.
void DecodeCCITTRow1D(TCCITTInput& input, TCCITTRow& row);
void DecodeCCITTRowMH(TCCITTInput& input, TCCITTRow& row); // ends at a whole byte
// `above` is the previous row, or a white one before the first. In Group 3, each row tells whether it is
// coded in two dimensions; Group 4 has no end-of-line codes, except for two that end the strip.
enum TCCITTGroup : uint8_t { cgGroup3, cgGroup4 };
// Returns false when the strip ended before the row.
bool DecodeCCITTRow2D(TCCITTInput& input, TCCITTGroup group, const TCCITTRow& above, TCCITTRow& row);

// ---- Encoding ----

// Encodes the rows of one strip. Black pixels are set bits.
class TCCITTEncoder {
public:
    enum TCoding : uint8_t { MH, Group3_1D, Group3_2D, Group4 };

    // `fillOrder` 2 writes the lowest bit first. A write that falls short sets `aborting`.
    TCCITTEncoder(TCoding coding, int width, TStream& stream, int fillOrder, std::atomic<bool>& aborting);

    void WriteRow(const uint8_t* bits);
    void Finish(); // writes the codes that end the strip, and its last byte

private:
    void PutBits(uint32_t code, int length);
    void PutRun(int length, bool black);
    void PutRow1D(const TCCITTRow& row);
    void PutRow2D(const TCCITTRow& row);
    void Flush(bool lastByteToo);

    TCoding fCoding;
    int fWidth;
    TStream& fStream;
    int fFillOrder;
    std::atomic<bool>& fAborting;
    TCCITTRow fAbove;
    bool fIsFirstRow = true;
    QByteArray fBytes;
    uint32_t fPending = 0; // bits that don't fill a byte yet
    int fPendingCount = 0;
};

}
