/*
 * Decodes and encodes the LZW data of TIFF, whose codes grow from 9 to 12 bits. The decoder
 * rebuilds the string table from the codes and hands out bytes in pieces of whatever size Read is
 * asked for. The encoder finds known strings in a hash table and collects its output until Flush;
 * Finish must follow the last Write. Both sides have to widen their codes at the same point, or
 * all later codes are misread.
 */
#include "codecs/tifflzw.h"

#include <algorithm>
#include <cstring>

#include "platform/streams.h"

namespace pixolan {

TTIFFLZWDecoder::TTIFFLZWDecoder(const uint8_t* data, int64_t size)
    : fData(data), fSize(size), fLowestBitFirst(size >= 2 && data[0] == 0 && data[1] & 1) {
    for (int i = 0; i < 256; ++i)
        fTable[size_t(i)] = {0, 1, uint8_t(i), uint8_t(i)};
}

int TTIFFLZWDecoder::NextCode() {
    const int64_t at = fBitPos / 8;
    const int shift = int(fBitPos % 8);
    if (fBitPos + fWidth > fSize * 8)
        return End;
    fBitPos += fWidth;
    uint32_t window = 0;
    // Four bytes hold any code, as 7 skipped bits and 12 code bits make 19. Near the end fewer are
    // copied and the rest stays zero.
    std::memcpy(&window, fData + at, size_t(std::min<int64_t>(4, fSize - at)));
    if (fLowestBitFirst)
        return int(window >> shift & ((1u << fWidth) - 1));
    return int(__builtin_bswap32(window) << shift >> (32 - fWidth));
}

void TTIFFLZWDecoder::Emit(int code) {
    const int length = fTable[size_t(code)].Length;
    // Following the prefixes yields the last byte first, so the string is written backwards from
    // its end.
    uint8_t* p = fOutput.data() + fOutputEnd + length;
    fOutputEnd += length;
    for (int i = 0; i < length; ++i) {
        const TString& string = fTable[size_t(code)];
        *--p = string.Last;
        code = string.Prefix;
    }
}

int64_t TTIFFLZWDecoder::Read(uint8_t* output, int64_t count) {
    int64_t done = 0;
    while (true) {
        const int64_t piece = std::min<int64_t>(count - done, fOutputEnd - fOutputStart);
        std::memcpy(output + done, fOutput.data() + fOutputStart, size_t(piece));
        fOutputStart += int(piece);
        done += piece;
        if (done == count || fEnded)
            return done;

        // Everything is handed out. No string is longer than the table.
        fOutputStart = fOutputEnd = 0;
        while (fOutputEnd <= int(fOutput.size()) - TableSize && !fEnded) {
            const int code = NextCode();
            if (code == Clear) {
                fWidth = 9;
                fNextFree = FirstFree;
                fPrevious = NoCode;
                continue;
            }
            // Behind Clear comes a plain byte; later, a code may be known or the very next one.
            if (code == End || (fPrevious == NoCode ? code > 255 : code > fNextFree)) {
                fEnded = true;
                break;
            }
            if (fPrevious != NoCode && fNextFree < TableSize) {
                const TString& previous = fTable[size_t(fPrevious)];
                // A code that isn't in the table yet stands for the previous string plus its own
                // first byte: 97 followed by FirstFree gives "a" and "aa".
                const uint8_t first = code == fNextFree ? previous.First : fTable[size_t(code)].First;
                fTable[size_t(fNextFree)] = {uint16_t(fPrevious), uint16_t(previous.Length + 1),
                                             previous.First, first};
                fNextFree++;
                // With the highest bit first, codes widen one entry early: to 10 bits when
                // fNextFree reaches 511, not 512.
                if (fNextFree + (fLowestBitFirst ? 0 : 1) >= 1 << fWidth && fWidth < 12)
                    fWidth++;
            } else if (code >= fNextFree) {
                fEnded = true;
                break;
            }
            Emit(code);
            fPrevious = code;
        }
    }
}

TTIFFLZWEncoder::TTIFFLZWEncoder(TStream& stream, std::atomic<bool>& aborting)
    : fStream(stream), fAborting(aborting), fPlaces(std::make_unique<TPlace[]>(HashSize)) {
    PutCode(Clear);
}

void TTIFFLZWEncoder::PutCode(int code) {
    fPending = fPending << fWidth | uint32_t(code);
    fPendingCount += fWidth;
    while (fPendingCount >= 8) {
        fPendingCount -= 8;
        fBytes += char(fPending >> fPendingCount);
    }
    if (fBytes.size() >= 1 << 16)
        Flush();
}

void TTIFFLZWEncoder::Restart() {
    std::fill_n(fPlaces.get(), HashSize, TPlace{});
    // Clear has to go out at the old width, which the decoder still expects; only then does the
    // width return to 9.
    PutCode(Clear);
    fNextFree = FirstFree;
    fWidth = 9;
}

void TTIFFLZWEncoder::Write(const uint8_t* data, int64_t size) {
    for (const uint8_t* end = data + size; data != end; ++data) {
        if (fPrefix < 0) {
            fPrefix = *data;
            continue;
        }
        // The top bit keeps a key from being 0, which marks a free place.
        const uint32_t key = uint32_t(fPrefix) << 8 | *data | 1u << 31;
        uint32_t at = (key * 2654435761u) >> 18;
        // Ends at the string's place or at the free one where it is stored below.
        while (fPlaces[at].Key != 0 && fPlaces[at].Key != key)
            at = (at + 1) % HashSize;
        if (fPlaces[at].Key == key) {
            fPrefix = fPlaces[at].Code;
            continue;
        }
        PutCode(fPrefix);
        fPrefix = *data;
        // The table is full, so the new string isn't stored; its last byte already starts the next
        // one.
        if (fNextFree > LastCode) {
            Restart();
            continue;
        }
        fPlaces[at] = {key, uint16_t(fNextFree++)};
        // The encoder is one string ahead of the decoder, so it widens at 512 where the decoder
        // does at 511.
        if (fNextFree + 1 > 1 << fWidth && fWidth < 12)
            fWidth++;
    }
}

void TTIFFLZWEncoder::Finish() {
    if (fPrefix >= 0) {
        PutCode(fPrefix);
        // The decoder learns one more string from that code, which may lengthen the next one.
        if (fNextFree + 2 > 1 << fWidth && fWidth < 12)
            fWidth++;
    }
    PutCode(End);
    // Fills the last byte with zero bits.
    if (fPendingCount > 0)
        fBytes += char(fPending << (8 - fPendingCount));
    Flush();
}

void TTIFFLZWEncoder::Flush() {
    // A failed write shows only in the abort flag; the bytes are dropped either way.
    if (fStream.Write(fBytes.constData(), fBytes.size()) != fBytes.size())
        fAborting = true;
    fBytes.clear();
}

}
