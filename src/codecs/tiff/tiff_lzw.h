// The LZW coding of TIFF: codes of 9 to 12 bits, the highest bit first, growing one code earlier than in GIF.
// The PDF writer uses it too.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include <QByteArray>

namespace pixolan {

class TStream;

// Decodes one strip or tile, as many bytes at a time as the caller wants.
class TTIFFLZWDecoder {
public:
    // The data must outlive the decoder. Strips of old encoders, which put the lowest bit first and grow
    // their codes late, are recognised by their first code.
    TTIFFLZWDecoder(const uint8_t* data, int64_t size);

    // Returns the number of bytes read, which is smaller than `count` where the data ends or is damaged.
    int64_t Read(uint8_t* output, int64_t count);

private:
    static constexpr int TableSize = 4096, Clear = 256, End = 257, FirstFree = 258;

    // Every string of the table has occurred in the output, where it is kept.
    struct TString {
        uint32_t Position;
        uint32_t Length;
    };

    int CodeAt(int64_t bitPos, int width) const;
    void DecodeMore();

    const uint8_t* fData;
    int64_t fSize;
    int64_t fBitPos = 0;
    bool fLowestBitFirst;
    int fWidth = 9;
    int fNextFree = FirstFree;
    bool fEnded = false;
    TString fPrevious = {}; // without length after a Clear code
    std::array<TString, TableSize> fTable;

    // The output since the last Clear code. It can't grow above 8 MB: the table is full by then, and later
    // output needn't be kept.
    std::vector<uint8_t> fOutput;
    size_t fDelivered = 0;
    size_t fOutputEnd = 0;
    size_t fKept = 0; // end of the strings in a full table
};

// Compresses one strip into a stream. A write that falls short sets `aborting`.
class TTIFFLZWEncoder {
public:
    TTIFFLZWEncoder(TStream& stream, std::atomic<bool>& aborting);

    void Write(const uint8_t* data, int64_t size);
    void Finish();

private:
    static constexpr int Clear = 256, End = 257, FirstFree = 258, LastCode = 4093, HashSize = 16384;

    void PutCode(int code);
    void PutString(); // writes the one that was found last
    void Restart();
    void Flush();

    TStream& fStream;
    std::atomic<bool>& fAborting;
    // A hash table with open addressing: prefix and byte of a string, and its code. Key 0 marks an empty
    // place.
    struct TPlace {
        uint32_t Key;
        uint16_t Code;
    };
    std::unique_ptr<TPlace[]> fPlaces;
    int fPrefix = -1;
    int fNextFree = FirstFree;
    int fWidth = 9;
    uint32_t fPending = 0;
    int fPendingCount = 0;
    QByteArray fBytes;
};

}
