/*
 * Decodes and encodes the LZW data of a GIF frame, which lies in blocks of at most 255 bytes. When
 * decoding, codes go from TCodeReader to DecodePixels, which looks up their strings in TStrings
 * and has them written straight into the buffer of TRows; that hands complete rows to the caller
 * in file order. When encoding, TEncoder extends a string pixel by pixel in TCodeTable and gives
 * its code to TCodeWriter. Both sides must widen their codes at the same moment, or the codes that
 * follow are misread.
 */
#include <algorithm>
#include <array>
#include <vector>

#include "codecs/gif/gif_lzw.h"
#include "platform/files/streams.h"

namespace pixolan {

static constexpr int LongestCode = 12;
static constexpr int MostCodes = 1 << LongestCode;
static constexpr int64_t PixelsAtOnce = 1 << 24; // take a tenth of a second

// Returns the rows in the order of the file. Interlaced pictures begin with every eighth row and then fill
// the gaps.
static std::vector<int> RowOrder(const TGifSize& size) {
    struct TPass {
        int First;
        int Step;
    };
    // A height of 10 gives rows 0, 8, then 4, then 2, 6, then 1, 3, 5, 7, 9. The passes hit each
    // row once, so TRows can take the number of entries for the height.
    static constexpr TPass interlaced[] = {{0, 8}, {4, 8}, {2, 4}, {1, 2}};
    std::vector<int> rows;
    if (size.Interlaced)
        for (const TPass& pass : interlaced)
            for (int row = pass.First; row < size.Height; row += pass.Step)
                rows.push_back(row);
    else
        for (int row = 0; row < size.Height; ++row)
            rows.push_back(row);
    return rows;
}

// ---- Decoding ----

namespace {

// Takes codes from the data blocks, beginning with the lowest bit.
class TCodeReader {
public:
    explicit TCodeReader(TStream& stream) : fStream(stream) {}

    // Returns -1 at the end of the data.
    int Read(int width) {
        while (fBitCount < width) {
            if (fAt == fSize && !NextBlock())
                return -1;
            fBits |= uint32_t(fBlock[fAt++]) << fBitCount;
            fBitCount += 8;
        }
        const int code = int(fBits & ((1u << width) - 1));
        fBits >>= width;
        fBitCount -= width;
        return code;
    }

    void SkipRest() {
        while (NextBlock()) {
        }
    }

    // Whether the file has ended before the data.
    bool IsCutOff() const { return fIsCutOff; }

private:
    bool NextBlock() {
        // Once the empty block has been read, SkipRest must not touch the stream again, as the
        // next byte belongs to the file's next block.
        if (fHasEnded)
            return false;
        uint8_t size = 0;
        fAt = 0;
        const bool hasSize = fStream.TryReadValue(size);
        fSize = size_t(fStream.Read(fBlock.data(), size));
        fIsCutOff = !hasSize || fSize < size;
        fHasEnded = fSize == 0;
        return !fHasEnded;
    }

    TStream& fStream;
    std::array<uint8_t, 255> fBlock = {};
    size_t fAt = 0;
    size_t fSize = 0;
    uint32_t fBits = 0;
    int fBitCount = 0;
    bool fHasEnded = false;
    bool fIsCutOff = false;
};

// The strings of pixels for which the codes stand: that of an earlier code and one more pixel.
class TStrings {
public:
    explicit TStrings(int roots) {
        for (int i = 0; i < roots; ++i)
            fEntries[size_t(i)] = {0, 1, uint8_t(i), uint8_t(i), true};
    }

    uint8_t First(int code) const { return fEntries[size_t(code)].First; }

    // Stores just a link to the prefix, so the cost doesn't depend on the length. First and
    // IsOfOneColor are carried along to save a walk back through the links.
    void Add(int code, int prefix, uint8_t last) {
        const TEntry& start = fEntries[size_t(prefix)];
        fEntries[size_t(code)] = {uint16_t(prefix), uint16_t(start.Length + 1), start.First, last,
                                  start.IsOfOneColor && last == start.First};
    }

    // Writes at most `MostCodes` pixels. Returns their number.
    int Write(int code, uint8_t* pixels) const {
        const TEntry& entry = fEntries[size_t(code)];
        const int length = entry.Length;
        if (entry.IsOfOneColor) { // the longest strings are those of blank areas
            std::fill_n(pixels, length, entry.First);
            return length;
        }
        for (int i = length - 1; i >= 0; --i) {
            pixels[i] = fEntries[size_t(code)].Last;
            code = fEntries[size_t(code)].Prefix;
        }
        return length;
    }

private:
    struct TEntry {
        uint16_t Prefix;
        uint16_t Length;
        uint8_t First;
        uint8_t Last;
        bool IsOfOneColor;
    };
    std::array<TEntry, MostCodes> fEntries = {};
};

// Collects pixels and passes on complete rows.
class TRows {
public:
    TRows(const TGifSize& size, const std::function<bool(int row, const uint8_t* pixels)>& take)
        : fWidth(size.Width), fOrder(RowOrder(size)), fTake(take), fPixels(size_t(size.Width) + MostCodes) {}

    bool AreComplete() const { return fDone == fOrder.size(); }
    bool AreEmpty() const { return fDone == 0 && fCount == 0; }
    // Returns the place for the next pixels, with room for `MostCodes` of them.
    uint8_t* End() { return fPixels.data() + fCount; }

    // Returns false when no more pixels are wanted.
    bool Add(int count) {
        fCount += count;
        if (fCount < fWidth)
            return true;
        const uint8_t* row = fPixels.data();
        // With rows of 10 pixels, 7 held and a string of 25, the count becomes 32: three rows go
        // out and 2 pixels stay.
        for (; fCount >= fWidth && !AreComplete(); fCount -= fWidth, row += fWidth)
            if (!fTake(fOrder[fDone++], row)) {
                // Counts the picture as complete, so that Complete doesn't call `take` again after
                // it asked to stop.
                fDone = fOrder.size();
                return false;
            }
        // Keeps fCount below fWidth while rows are missing, which guarantees the room that End
        // promises. The buffer is reused, so `take` must copy what it wants to keep.
        std::copy_n(row, fCount, fPixels.data());
        return true;
    }

    void Complete(uint8_t missing) {
        while (!AreComplete()) {
            std::fill_n(End(), fWidth - fCount, missing);
            Add(fWidth - fCount);
        }
    }

private:
    const int fWidth;
    const std::vector<int> fOrder;
    const std::function<bool(int row, const uint8_t* pixels)>& fTake;
    std::vector<uint8_t> fPixels;
    int fCount = 0;   // pixels in incomplete rows
    size_t fDone = 0; // complete rows
};

}

// The end of the data ends the pixels, as the end code does. Returns false when a code is impossible, when
// there is none at all, or when the file ends first.
static bool DecodePixels(TCodeReader& reader, int rootBits, TRows& rows) {
    const int clear = 1 << rootBits, end = clear + 1;
    TStrings strings(clear);
    int width = rootBits + 1, next = end + 1, previous = -1;
    while (!rows.AreComplete()) {
        const int code = reader.Read(width);
        if (code < 0 || code == end)
            return code == end || (!rows.AreEmpty() && !reader.IsCutOff());
        if (code == clear) {
            // The old strings stay in the table, but codes beyond `next` are refused below, so
            // they can't be reached before they are replaced.
            width = rootBits + 1;
            next = end + 1;
            previous = -1;
            continue;
        }
        // Without an earlier string just a single pixel is possible. Later a code may equal
        // `next`: it means the string that is about to be added.
        if (previous < 0 ? code >= clear : code > next || code >= MostCodes)
            return false;
        if (previous >= 0 && next < MostCodes) {
            // For code == next the new string ends with the first pixel of the previous one. With
            // 2 root bits, pixels 1 1 1 may come as codes 1 and 6, where 6 becomes 1 followed by
            // 1. Write needs the entry, so it is added first.
            strings.Add(next, previous, strings.First(code == next ? previous : code));
            next++;
            if (next == 1 << width && width < LongestCode)
                width++;
        }
        if (!rows.Add(strings.Write(code, rows.End())))
            return false;
        previous = code;
    }
    return true;
}

bool DecodeGIFLZW(TStream& stream, const TGifSize& size, uint8_t missing,
                  const std::function<bool(int row, const uint8_t* pixels)>& take) {
    TRows rows(size, take);
    uint8_t rootBits = 0;
    bool isWhole = stream.TryReadValue(rootBits) && rootBits >= 1 && rootBits < LongestCode;
    if (isWhole) {
        TCodeReader reader(stream);
        isWhole = DecodePixels(reader, rootBits, rows);
        reader.SkipRest();
    }
    rows.Complete(missing);
    return isWhole;
}

// ---- Encoding ----

namespace {

class TCodeWriter {
public:
    explicit TCodeWriter(TStream& stream) : fStream(stream) {}

    void Write(int code, int width) {
        fBits |= uint32_t(code) << fBitCount;
        for (fBitCount += width; fBitCount >= 8; fBitCount -= 8)
            WriteByte();
    }

    void Finish() {
        if (fBitCount > 0)
            WriteByte();
        // A block of size 0 would be read as the end of the data, so an empty one is left out
        // here.
        if (fSize > 0)
            WriteBlock();
        fStream.WriteValue(uint8_t(0));
    }

private:
    void WriteByte() {
        fBlock[fSize++] = uint8_t(fBits);
        fBits >>= 8;
        if (fSize == fBlock.size())
            WriteBlock();
    }

    void WriteBlock() {
        fStream.WriteValue(uint8_t(fSize));
        fStream.WriteBuffer(fBlock.data(), int64_t(fSize));
        fSize = 0;
    }

    TStream& fStream;
    std::array<uint8_t, 255> fBlock = {};
    size_t fSize = 0;
    uint32_t fBits = 0;
    int fBitCount = 0;
};

// Finds the code of a known string that is extended by one pixel.
class TCodeTable {
public:
    TCodeTable() { Clear(); }
    void Clear() { fKeys.fill(Free); }

    // Returns the code. If there is none, gives `newCode` to the string and returns -1.
    int FindOrAdd(int prefix, uint8_t pixel, int newCode) {
        // A prefix is below 4096, so a key has at most 20 bits and can't equal Free. The search
        // ends because fewer than 4096 strings share 16384 slots.
        const uint32_t key = uint32_t(prefix) << 8 | pixel;
        size_t slot = (key * 2654435761u) >> (32 - SlotBits);
        for (; fKeys[slot] != Free; slot = (slot + 1) % fKeys.size())
            if (fKeys[slot] == key)
                return fCodes[slot];
        fKeys[slot] = key;
        fCodes[slot] = uint16_t(newCode);
        return -1;
    }

private:
    static constexpr int SlotBits = 14;
    static constexpr uint32_t Free = UINT32_MAX;
    std::array<uint32_t, 1 << SlotBits> fKeys;
    std::array<uint16_t, 1 << SlotBits> fCodes;
};

class TEncoder {
public:
    TEncoder(TStream& stream, int rootBits) : fOutput(stream), fRootBits(rootBits) { Clear(); }

    // Pixels must be below 1 << fRootBits; a higher one would be written as the clear code, the
    // end code or the code of a string.
    void Put(uint8_t pixel) {
        if (fPrefix < 0) {
            fPrefix = pixel;
            return;
        }
        const int code = fTable.FindOrAdd(fPrefix, pixel, fNext);
        if (code >= 0) {
            fPrefix = code;
            return;
        }
        WritePrefix();
        // Code 4095 has just been given away. Starting afresh here keeps codes within 12 bits; the
        // pending pixel then begins the first string of the new table.
        if (++fNext >= MostCodes)
            Clear();
        fPrefix = pixel;
    }

    void Finish() {
        if (fPrefix >= 0)
            WritePrefix();
        fOutput.Write((1 << fRootBits) + 1, fWidth);
        fOutput.Finish();
    }

private:
    void WritePrefix() {
        fOutput.Write(fPrefix, fWidth);
        // The decoder adds each string one code later than the encoder, so this is checked before
        // fNext goes up. With 2 root bits the first three codes are written at fNext 6, 7 and 8,
        // and the fourth has 4 bits, just as in DecodePixels.
        if (fNext == 1 << fWidth && fWidth < LongestCode)
            fWidth++;
    }

    void Clear() {
        // Written with the old width, because the decoder changes its width after it has read the
        // clear code.
        fOutput.Write(1 << fRootBits, fWidth);
        fTable.Clear();
        fWidth = fRootBits + 1;
        fNext = (1 << fRootBits) + 2;
    }

    TCodeWriter fOutput;
    TCodeTable fTable;
    int fRootBits;
    int fWidth = fRootBits + 1;
    int fNext = 0;
    int fPrefix = -1;
};

}

bool EncodeGIFLZW(TStream& stream, const TGifSize& size, int bits, const uint8_t* pixels,
                  const std::function<bool(int percent)>& goesOn) {
    // With 1 bit the first free code, 4, would equal 1 << 2 at once, and WritePrefix would widen
    // the codes too early.
    const int rootBits = std::max(bits, 2);
    stream.WriteValue(uint8_t(rootBits));
    TEncoder encoder(stream, rootBits);
    int64_t done = 0, told = 0;
    for (int row : RowOrder(size)) {
        const uint8_t* pixel = pixels + int64_t(row) * size.Width;
        for (int x = 0; x < size.Width; ++x)
            encoder.Put(pixel[x]);
        done += size.Width;
        if (goesOn && done - told >= PixelsAtOnce) {
            told = done;
            if (!goesOn(int(done * 100 / (int64_t(size.Width) * size.Height))))
                return false;
        }
    }
    encoder.Finish();
    return true;
}

}
