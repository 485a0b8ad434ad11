/*
 * Converts between run-length data and palette indexes. The decoder collects a row in a buffer and
 * hands it to the sink at an end of line or a move down; what the data leaves out stays 0, and
 * rows still missing at the end are delivered too. The encoder works on one row at a time and
 * closes it with an end-of-line code, so the caller has to add the end-of-bitmap code. Both
 * directions pad copied pixels to an even number of bytes.
 */
#include <algorithm>
#include <vector>

#include "codecs/bmp/bmp_rle.h"

namespace pixolan {

namespace {

// Codes that follow a zero byte; from 3 on they are a number of pixels.
enum TEscape : uint8_t { esEndOfLine, esEndOfBitmap, esMove };

class TDecoder {
public:
    TDecoder(QByteArrayView data, int width, int height, const TBmpRowSink& sink)
        : fData(data), fHeight(height), fSink(sink), fRow(size_t(width)) {}

    bool Decode(bool isRLE4);

private:
    // Yields 0 past the end, so a code that is cut off can still be finished.
    uint8_t Next() { return fAt < fData.size() ? uint8_t(fData[fAt++]) : 0; }
    void Put(uint8_t index) {
        // Pixels beyond the width are dropped, though the column goes on counting.
        if (fColumn < int64_t(fRow.size()))
            fRow[size_t(fColumn)] = index;
        fColumn++;
    }
    void PutRun(int count, uint8_t value, bool isRLE4);
    void CopyPixels(int count, bool isRLE4);
    bool NextRow();

    QByteArrayView fData;
    qsizetype fAt = 0;
    int fHeight;
    const TBmpRowSink& fSink;
    std::vector<uint8_t> fRow;
    int64_t fColumn = 0;
    int fRowsDone = 0;
};

}

void TDecoder::PutRun(int count, uint8_t value, bool isRLE4) {
    // In RLE4 the halves of the byte alternate, the high one first: 3 pixels of 0x12 give 1, 2, 1.
    for (int i = 0; i < count; ++i)
        Put(!isRLE4 ? value : i % 2 == 0 ? value >> 4 : value & 15);
}

void TDecoder::CopyPixels(int count, bool isRLE4) {
    // 5 pixels take 5 bytes in RLE8 and 3 in RLE4, where the last byte holds one pixel. Both
    // numbers are odd, so a padding byte is skipped afterwards.
    const int bytes = isRLE4 ? (count + 1) / 2 : count;
    for (int i = 0; i < bytes; ++i)
        PutRun(isRLE4 ? std::min(count - 2 * i, 2) : 1, Next(), isRLE4);
    if (bytes % 2 != 0)
        Next();
}

// Leaves fColumn alone: an end of line resets it, but a move keeps it for the rows below. Returns
// false when the picture is full or the sink wants to stop.
bool TDecoder::NextRow() {
    const bool goesOn = fSink(fRow.data());
    std::fill(fRow.begin(), fRow.end(), 0);
    return ++fRowsDone < fHeight && goesOn;
}

bool TDecoder::Decode(bool isRLE4) {
    bool hasEnd = false;
    while (!hasEnd && fAt + 1 < fData.size()) {
        const uint8_t count = Next(), value = Next();
        if (count > 0) {
            PutRun(count, value, isRLE4);
        } else if (value == esEndOfLine) {
            fColumn = 0;
            if (!NextRow())
                return true;
        } else if (value == esEndOfBitmap) {
            hasEnd = true;
        } else if (value == esMove) {
            fColumn += Next();
            // Moving down 2 rows delivers the current row and an empty one.
            for (int rows = Next(); rows > 0; --rows)
                if (!NextRow())
                    return true;
        } else {
            CopyPixels(value, isRLE4);
        }
    }
    // Has to be noted before the loop, which raises fRowsDone. With 10 rows, data that ends
    // without a mark after 9 finished rows counts as complete, after 5 it doesn't. The loop
    // delivers the remaining rows in both cases, unless the sink stops it.
    const bool isLastRow = fRowsDone == fHeight - 1;
    while (NextRow()) {
    }
    return hasEnd || isLastRow;
}

bool BmpDecodeRLE8(QByteArrayView data, int width, int height, const TBmpRowSink& row) {
    return TDecoder(data, width, height, row).Decode(false);
}

bool BmpDecodeRLE4(QByteArrayView data, int width, int height, const TBmpRowSink& row) {
    return TDecoder(data, width, height, row).Decode(true);
}

// ---- Encoding ----

// Appends at most 255 pixels that don't repeat. They are copied only if there are at least 3; fewer become
// runs.
static void AppendLiterals(QByteArray& output, std::span<const uint8_t> pixels, bool isRLE4) {
    auto byteAt = [&](size_t i) {
        return char(isRLE4 ? pixels[i] << 4 | (i + 1 < pixels.size() ? pixels[i + 1] : 0) : pixels[i]);
    };
    const size_t step = isRLE4 ? 2 : 1;
    // After a zero byte, 1 and 2 would be read as escape codes. In RLE8, the pixels 7 and 8 become
    // 01 07 01 08; in RLE4 one run holds both, 02 78.
    if (pixels.size() < 3) {
        for (size_t i = 0; i < pixels.size(); i += step) {
            output += char(std::min(step, pixels.size() - i));
            output += byteAt(i);
        }
        return;
    }
    output += '\0';
    output += char(pixels.size());
    const qsizetype start = output.size();
    for (size_t i = 0; i < pixels.size(); i += step)
        output += byteAt(i);
    // CopyPixels expects this byte: 7, 8, 9 in RLE8 become 00 03 07 08 09 00.
    if ((output.size() - start) % 2 != 0)
        output += '\0';
}

static QByteArray EncodeRow(std::span<const uint8_t> indexes, bool isRLE4) {
    constexpr size_t Longest = 255;
    QByteArray output;
    size_t pending = 0; // the first pixel that isn't written yet
    // 600 waiting pixels go out in pieces of 255, 255 and 90.
    auto flush = [&](size_t end) {
        for (; pending < end; pending += std::min(end - pending, Longest))
            AppendLiterals(output, indexes.subspan(pending, std::min(end - pending, Longest)), isRLE4);
    };
    size_t at = 0;
    while (at < indexes.size()) {
        size_t end = at + 1;
        while (end < indexes.size() && end - at < Longest && indexes[end] == indexes[at])
            end++;
        // Single pixels wait until a run or the end of the row. For 1 2 3 3 3 3 in RLE8, the flush
        // writes 1 and 2 before the run 04 03, as the decoder fills the row from left to right.
        if (end - at > 1) {
            flush(at);
            output += char(end - at);
            output += char(isRLE4 ? indexes[at] << 4 | indexes[at] : indexes[at]);
            pending = end;
        }
        at = end;
    }
    flush(at);
    return output + QByteArray(2, '\0');
}

QByteArray BmpEncodeRLE8Row(std::span<const uint8_t> indexes) {
    return EncodeRow(indexes, false);
}

QByteArray BmpEncodeRLE4Row(std::span<const uint8_t> indexes) {
    return EncodeRow(indexes, true);
}

}
