/*
 * Walks through the segments of a JPEG and hands out its scans as bits without markers. The
 * constructor reads tables and the frame up to the first scan header; NextScan then turns the
 * header into components with their tables, and NextInterval is called for each stretch of coded
 * data. All of them share fPosition, which stands at the first coded byte after a scan header, and
 * at the marker that stopped NextInterval after the scan's last interval. From the second scan on,
 * NextScan continues reading segments there, so tables may change between scans.
 */
#include "codecs/jpeg/jpeg_scans.h"

#include <algorithm>
#include <cstring>

#include "codecs/guard.h"
#include "codecs/jpeg/jpeg_markers.h"

namespace pixolan {

static void Require(bool condition, const char* otherwise) {
    if (!condition)
        throw EImageDataError("JPEG", otherwise);
}

// The cast keeps bytes from 0x80 up positive where char is signed. Only the upper end is checked,
// so positions must not be negative.
static int ByteAt(QByteArrayView bytes, int64_t position) {
    Require(position < bytes.size(), "a segment ends too early");
    return uint8_t(bytes[position]);
}

static int WordAt(QByteArrayView bytes, int64_t position) {
    return ByteAt(bytes, position) << 8 | ByteAt(bytes, position + 1);
}

static bool IsRestart(int marker) {
    return marker >= 0xD0 && marker <= 0xD7;
}

// Code words count upwards, and are doubled for each further bit (annex C).
TJpegHuffmanTable::TJpegHuffmanTable(QByteArrayView counts, QByteArrayView symbols)
    : fSymbols(symbols.toByteArray()) {
    // With counts of 0, 1, 5 for the lengths 1 to 3, the only code of 2 bits is 00, and those of 3
    // bits run from 010 to 110. The offset for length 3 is then 1 - 2 = -1, which leads from word
    // 2 to symbol 1. There must be as many symbols as the counts add up to; ReadHuffmanTables
    // checks this.
    uint32_t word = 0;
    int index = 0;
    for (int length = 1; length <= 16; ++length, word *= 2) {
        fSymbolOffset[length] = index - int(word);
        for (int left = uint8_t(counts[length - 1]); left > 0; --left, ++word, ++index) {
            // This must come before the filling, as a larger word would write past the end of
            // fShortCodes.
            Require(word < 1u << length, "a Huffman table has more codes than its lengths allow");
            // A short code fills every entry that begins with it: 010 has 7 spare bits, and so
            // takes the 128 entries from 256. Entries left with a length of 0 send Decode to
            // DecodeLong.
            if (const int spare = ShortBits - length; spare >= 0)
                std::fill_n(&fShortCodes[word << spare], 1 << spare,
                            TCode{uint8_t(symbols[index]), uint8_t(length)});
        }
        fEndCode[length] = word;
    }
}

TJpegHuffmanTable::TCode TJpegHuffmanTable::DecodeLong(uint32_t bits) const {
    // Shorter codes are already ruled out, so a word below the end of its length is also not below
    // that length's first code, and the index is valid.
    for (int length = ShortBits + 1; length <= 16; ++length)
        if (const uint32_t word = bits >> (32 - length); word < fEndCode[length])
            return {uint8_t(fSymbols[int(word) + fSymbolOffset[length]]), uint8_t(length)};
    // The length isn't 0 even here, so a reader moves on through damaged data.
    return {uint8_t(fSymbols.isEmpty() ? 0 : fSymbols.back()), 16};
}

// The order of the tests decides when they disagree: JFIF wins over the APP14 transform, and that
// over the guess from sampling. In the guess, a first component with 2 x 2 samples against 1 x 1
// in the second counts as subsampled.
bool TJpegFrame::IsYCbCr(bool usually) const {
    if (Components.size() != 3)
        return false;
    if (HasJFIF)
        return true;
    if (AdobeTransform)
        return *AdobeTransform != 0;
    const bool isSubsampled =
        Components[0].Across * Components[0].Down > Components[1].Across * Components[1].Down;
    return Components[0].Id != 'R' && (usually || isSubsampled);
}

TJpegScans::TJpegScans(QByteArrayView data) : fData(data) {
    ReadToScan();
}

void TJpegScans::ReadToScan() {
    constexpr int DHT = 0xC4, DAC = 0xCC, DQT = 0xDB, DRI = 0xDD;
    for (;;) {
        // Padding and the rest of the last scan may precede a segment.
        Require(fPosition + 4 <= fData.size(), "the data ends before the picture does");
        const int marker = ByteAt(fData, fPosition + 1);
        // These markers have no length field, or are no markers at all. Moving by a single byte
        // lets FF FF DB be found as FF DB in the next round.
        if (ByteAt(fData, fPosition) != 0xFF || marker <= 1 || marker == 0xFF || IsRestart(marker)) {
            ++fPosition;
            continue;
        }
        const int length = WordAt(fData, fPosition + 2);
        Require(marker != jmEOI && length >= 2 && fPosition + 2 + length <= fData.size(),
                "the data ends before the picture does");
        // The length counts its own two bytes but not the marker. The position moves on before the
        // segment is used, so that after a scan header it is already at the coded data.
        const QByteArrayView segment = fData.sliced(fPosition + 4, length - 2);
        fPosition += 2 + length;

        if (marker == DHT) {
            ReadHuffmanTables(segment);
        } else if (marker >= 0xC0 && marker <= 0xCF && marker != DAC) {
            ReadFrame(marker, segment);
        } else if (marker == DQT) {
            ReadQuantization(segment);
        } else if (marker == DRI) {
            fRestartInterval = WordAt(segment, 0);
        } else if (marker == jmAPP0 && segment.startsWith("JFIF") && segment.size() >= 12) {
            // Unit 1 is dots per inch and 2 is dots per centimetre, so 100 of the latter become
            // 254. With any other unit the numbers are only a ratio, and the resolution stays 0.
            const double toInches = segment[7] == 1 ? 1 : segment[7] == 2 ? 2.54 : 0;
            fFrame.HasJFIF = true;
            fFrame.DpiX = WordAt(segment, 8) * toInches;
            fFrame.DpiY = WordAt(segment, 10) * toInches;
        } else if (marker == jmAPP14 && segment.startsWith("Adobe") && segment.size() >= 12) {
            fFrame.AdobeTransform = ByteAt(segment, 11);
        } else if (marker == jmSOS) {
            Require(!fFrame.Components.empty(), "a scan comes before the frame's header");
            fScanHeader = segment;
            return;
        }
    }
}

void TJpegScans::ReadFrame(uint8_t marker, QByteArrayView segment) {
    Require(fFrame.Components.empty(), "the data has two frames");
    fFrame.Process = marker <= 0xC1   ? TJpegFrame::Sequential
                     : marker == 0xC3 ? TJpegFrame::Lossless
                                      : TJpegFrame::Other;
    fFrame.Precision = ByteAt(segment, 0);
    fFrame.Height = WordAt(segment, 1);
    fFrame.Width = WordAt(segment, 3);
    const int count = ByteAt(segment, 5);
    // At most four components also means that their bits fit in fScanned.
    Require(fFrame.Precision >= 2 && fFrame.Precision <= 16 && count >= 1 && count <= 4,
            "the frame's precision or number of components is impossible");
    for (int at = 6; at < 6 + 3 * count; at += 3) {
        const int across = ByteAt(segment, at + 1) >> 4, down = ByteAt(segment, at + 1) & 15;
        Require(across >= 1 && across <= 4 && down >= 1 && down <= 4, "a sampling factor is impossible");
        // Sampling factors mean nothing for a single component.
        fFrame.Components.push_back({uint8_t(segment[at]), count > 1 ? across : 1, count > 1 ? down : 1,
                                     ByteAt(segment, at + 2) & 3});
    }
}

void TJpegScans::ReadHuffmanTables(QByteArrayView segment) {
    // A segment may hold several tables, each with 17 bytes before its symbols. A remainder of
    // less than 18 bytes is ignored.
    while (segment.size() >= 18) {
        const bool isAC = segment[0] & 0x10;
        const QByteArrayView counts = segment.sliced(1, 16);
        int total = 0;
        for (char count : counts)
            total += uint8_t(count);
        // The limits are the numbers of different symbols: 0 to 16 for differences, and any byte
        // for AC.
        Require(total <= (isAC ? 256 : 17) && 17 + total <= segment.size(), "a Huffman table is too long");
        const QByteArrayView symbols = segment.sliced(17, total);
        Require(isAC || std::all_of(symbols.begin(), symbols.end(), [](uint8_t bits) { return bits <= 16; }),
                "a Huffman table has differences of more than 16 bits");
        // Tables 0 to 3 are for DC and 4 to 7 for AC, so a first byte of 0x11 goes to 5. A later
        // definition replaces the earlier one in place, under pointers that NextScan has handed
        // out.
        fTables[isAC * 4 + (segment[0] & 3)].emplace(counts, symbols);
        segment = segment.sliced(17 + total);
    }
}

void TJpegScans::ReadQuantization(QByteArrayView segment) {
    // A table takes 65 bytes with steps of one byte, and 129 with words. ByteAt throws if the last
    // one is incomplete.
    for (int at = 0; at < segment.size();) {
        const int kind = ByteAt(segment, at++);
        const bool hasWords = kind >> 4;
        for (uint16_t& step : fQuantization[kind & 3]) {
            step = hasWords ? WordAt(segment, at) : ByteAt(segment, at);
            at += hasWords ? 2 : 1;
        }
    }
}

// Some encoders define only one table, but refer to another one for each component.
const TJpegHuffmanTable* TJpegScans::Table(int tableClass, int number) const {
    // The mask also removes the upper half of the byte that NextScan passes for AC.
    for (int candidate : {number & 3, 0, 1, 2, 3})
        if (const auto& table = fTables[tableClass * 4 + candidate])
            return &*table;
    throw EImageDataError("JPEG", "a Huffman table is missing");
}

std::optional<TJpegScan> TJpegScans::NextScan() {
    const int components = int(fFrame.Components.size());
    // With three components, all are done at 7. Anything after that is not read.
    if (fScanned == (1u << components) - 1)
        return std::nullopt;
    // The constructor has already read the first scan's header.
    if (fScanned != 0)
        ReadToScan();

    TJpegScan scan;
    const int count = ByteAt(fScanHeader, 0);
    Require(count >= 1 && count <= components, "a scan has components that the frame lacks");
    for (int i = 0; i < count; ++i) {
        // A scan of all components has the frame's order, even if their numbers are wrong.
        int index = count == components ? i : 0;
        while (count < components && index < components &&
               fFrame.Components[index].Id != ByteAt(fScanHeader, 1 + 2 * i))
            ++index;
        // A component that appears twice, in one scan or in two, is rejected here.
        Require(index < components && !(fScanned >> index & 1), "a scan has components that the frame lacks");
        fScanned |= 1 << index;
        const int tables = ByteAt(fScanHeader, 2 + 2 * i);
        scan.Components.push_back({index, Table(0, tables >> 4),
                                   fFrame.Process == TJpegFrame::Lossless ? nullptr : Table(1, tables)});
    }
    // These bytes follow the count and two bytes for each component, so with three components they
    // are at 7 and 9.
    scan.Predictor = ByteAt(fScanHeader, 1 + 2 * count);
    scan.PointTransform = ByteAt(fScanHeader, 3 + 2 * count) & 15;
    scan.RestartInterval = fRestartInterval;
    return scan;
}

// In the data, a byte of 0xFF is followed by 0. If any other byte follows, it is a marker.
TJpegBits TJpegScans::NextInterval() {
    // Clearing keeps the memory for the next interval. What is left of the data plus the padding
    // is the most that can be needed.
    fInterval.clear();
    fInterval.reserve(fData.size() - fPosition + 8);
    const char *next = fData.data() + fPosition, *const end = fData.end();
    while (next < end) {
        const auto* found = static_cast<const char*>(std::memchr(next, 0xFF, end - next));
        fInterval.insert(fInterval.end(), next, found ? found : end);
        // A single 0xFF at the very end is dropped, since nothing shows what it means.
        next = found && found + 1 < end ? found : end;
        if (next == end)
            break;
        const uint8_t marker = next[1];
        if (marker == 0xFF) {
            ++next;
        } else if (marker == 0) {
            fInterval.push_back(0xFF);
            next += 2;
        } else {
            // A restart marker is consumed, but another marker is left for ReadToScan. Until then,
            // further calls return intervals of size 0. For example, FF 00 12 FF D0 gives FF 12
            // and ends after D0.
            next += IsRestart(marker) ? 2 : 0;
            break;
        }
    }
    fPosition = next - fData.data();
    const auto size = int64_t(fInterval.size());
    // The eight new bytes are zeros, which Peek reads at the end of the data. The pointer is taken
    // afterwards, as resizing may move the bytes.
    fInterval.resize(size + 8);
    return {fInterval.data(), size};
}

}
