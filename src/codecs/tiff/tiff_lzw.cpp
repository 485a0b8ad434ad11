#include "codecs/tiff/tiff_lzw.h"

#include <algorithm>
#include <cstring>

#include "platform/files/streams.h"

namespace pixolan {

TTIFFLZWDecoder::TTIFFLZWDecoder(const uint8_t* data, int64_t size)
    : fData(data), fSize(size), fLowestBitFirst(size >= 2 && data[0] == 0 && data[1] & 1) {}

// Returns the code at a bit position, or End if the data doesn't reach that far.
int TTIFFLZWDecoder::CodeAt(int64_t bitPos, int width) const {
    const int64_t at = bitPos / 8;
    const int shift = int(bitPos % 8);
    uint32_t window = 0;
    if (at + 4 <= fSize) [[likely]]
        std::memcpy(&window, fData + at, 4);
    else if (bitPos + width <= fSize * 8)
        std::memcpy(&window, fData + at, size_t(fSize - at));
    else
        return End;
    if (fLowestBitFirst)
        return int(window >> shift & ((1u << width) - 1));
    return int(__builtin_bswap32(window) << shift >> (32 - width));
}

void TTIFFLZWDecoder::DecodeMore() {
    // Strings are copied eight bytes at a time. None of them is longer than the table.
    constexpr size_t CopyStep = 8, Portion = 16384;
    if (fOutput.size() < fOutputEnd + Portion + TableSize + CopyStep)
        fOutput.resize(std::max(fOutput.size() * 2, fOutputEnd + 4 * Portion));

    // Local copies: the compiler must assume that writing a byte changes any member.
    uint8_t* const output = fOutput.data();
    size_t end = fOutputEnd;
    const size_t enough = end + Portion;
    int64_t bitPos = fBitPos;
    int width = fWidth, nextFree = fNextFree;
    TString previous = fPrevious;
    const int early = fLowestBitFirst ? 0 : 1;

    while (end < enough) {
        const int code = CodeAt(bitPos, width);
        bitPos += width;
        if (code == Clear) {
            // The strings are dropped, and with them all output that was delivered.
            std::memmove(output, output + fDelivered, end - fDelivered);
            end -= fDelivered;
            fDelivered = fKept = 0;
            width = 9;
            nextFree = FirstFree;
            previous.Length = 0;
            break;
        }
        // A plain byte follows Clear. Later codes are either known or the very next one.
        if (code == End || (previous.Length ? code > nextFree || code >= TableSize : code > 255)) {
            fEnded = true;
            break;
        }
        // The new string is the previous one with the first byte of this one, which follows it in the output.
        if (previous.Length && nextFree < TableSize) {
            fTable[size_t(nextFree++)] = {previous.Position, previous.Length + 1};
            if (nextFree + early >= 1 << width && width < 12)
                width++;
        }

        previous.Position = uint32_t(end);
        if (code < 256) {
            output[end++] = uint8_t(code);
            previous.Length = 1;
            continue;
        }
        const TString& string = fTable[size_t(code)];
        const uint8_t* source = output + string.Position;
        uint8_t* target = output + end;
        for (uint32_t i = 0; i < string.Length; i += CopyStep) {
            uint64_t piece;
            std::memcpy(&piece, source + i, CopyStep);
            std::memcpy(target + i, &piece, CopyStep);
        }
        // A string that is used as soon as it is new ends with its own first byte.
        if (source + string.Length > target)
            target[string.Length - 1] = *source;
        previous.Length = string.Length;
        end += string.Length;
    }
    fOutputEnd = end;
    fBitPos = bitPos;
    fWidth = width;
    fNextFree = nextFree;
    fPrevious = previous;
}

int64_t TTIFFLZWDecoder::Read(uint8_t* output, int64_t count) {
    int64_t done = 0;
    while (true) {
        const int64_t piece = std::min(count - done, int64_t(fOutputEnd - fDelivered));
        if (piece > 0)
            std::memcpy(output + done, fOutput.data() + fDelivered, size_t(piece));
        fDelivered += size_t(piece);
        done += piece;
        if (done == count || fEnded)
            return done;
        // A full table learns nothing new, so the output that was delivered since then can be dropped.
        if (fNextFree == TableSize) {
            if (fKept == 0)
                fKept = fOutputEnd;
            fDelivered = fOutputEnd = fKept;
        }
        DecodeMore();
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

void TTIFFLZWEncoder::PutString() {
    PutCode(fPrefix);
    if (fNextFree + 1 >= 1 << fWidth && fWidth < 12)
        fWidth++;
}

void TTIFFLZWEncoder::Restart() {
    std::fill_n(fPlaces.get(), HashSize, TPlace{});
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
        const uint32_t key = uint32_t(fPrefix) << 8 | *data | 1u << 31;
        uint32_t at = (key * 2654435761u) >> 18;
        while (fPlaces[at].Key != 0 && fPlaces[at].Key != key)
            at = (at + 1) % HashSize;
        if (fPlaces[at].Key == key) {
            fPrefix = fPlaces[at].Code;
            continue;
        }
        PutString();
        fPrefix = *data;
        if (fNextFree > LastCode)
            Restart();
        else
            fPlaces[at] = {key, uint16_t(fNextFree++)};
    }
}

void TTIFFLZWEncoder::Finish() {
    if (fPrefix >= 0)
        PutString();
    PutCode(End);
    if (fPendingCount > 0)
        fBytes += char(fPending << (8 - fPendingCount));
    Flush();
}

void TTIFFLZWEncoder::Flush() {
    if (fStream.Write(fBytes.constData(), fBytes.size()) != fBytes.size())
        fAborting = true;
    fBytes.clear();
}

}
