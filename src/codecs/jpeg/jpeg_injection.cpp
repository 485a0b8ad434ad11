// New metadata in a JPEG whose other bytes stay as they are.
#include <algorithm>
#include <numeric>
#include <optional>
#include <vector>

#include <QtEndian>

#include "codecs/exif/tag_block.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/jpeg/jpeg_markers.h"
#include "codecs/jpeg/jpeg_resources.h"
#include "codecs/metadata_blocks.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"

namespace pixolan {

namespace {

// A segment with its marker and length, or with the marker 0 what stands between segments.
struct TPiece {
    uint8_t Marker;
    QByteArray Bytes;

    QByteArray Payload() const { return Bytes.mid(4); }
};
using TPieces = std::vector<TPiece>;

TPiece Segment(uint8_t marker, const QByteArray& payload) {
    const qsizetype length = payload.size() + 2;
    const char head[] = {'\xFF', char(marker), char(length >> 8), char(length)};
    return {marker, QByteArray(head, 4) + payload};
}

// The pieces lie in `file`. What follows the end marker is one of them.
TPieces SplitIntoPieces(const QByteArray& file) {
    TPieces pieces;
    qsizetype start = 0;
    auto take = [&](uint8_t marker, qsizetype end) {
        if (end > start)
            pieces.push_back({marker, QByteArray::fromRawData(file.constData() + start, end - start)});
        start = end;
    };
    for (qsizetype at = 0; (at = file.indexOf('\xFF', at)) >= 0 && at + 2 <= file.size();) {
        const uint8_t marker = uint8_t(file[at + 1]);
        if (marker == jmEOI) {
            take(0, file.size());
            return pieces;
        }
        // A stuffed byte, the restart markers and the start have no length.
        if (marker <= 0x01 || (marker >= 0xD0 && marker < jmEOI)) {
            at += 2;
            continue;
        }
        const qsizetype length =
            at + 4 <= file.size() ? qFromBigEndian<uint16_t>(file.constData() + at + 2) : 0;
        if (marker < 0xC0 || marker == 0xFF || length < 2 || at + 2 + length > file.size())
            break;
        take(0, at);
        at += 2 + length;
        take(marker, at);
    }
    throw EImageDataError("JPEG", "the file is cut off or damaged");
}

// The index of the further pictures that follow the end marker: previews, depth maps, the other half of a
// pair.
constexpr QByteArrayView PictureIndexHeader("MPF\0", 4);

TPieces::iterator FindPictureIndex(TPieces& pieces) {
    return std::ranges::find_if(pieces, [](const TPiece& piece) {
        return piece.Marker == jmAPP2 && piece.Payload().startsWith(PictureIndexHeader);
    });
}

qsizetype SizeOf(TPieces::iterator first, TPieces::iterator last) {
    return std::accumulate(first, last, qsizetype(0),
                           [](qsizetype sum, const TPiece& piece) { return sum + piece.Bytes.size(); });
}

// It has 16 bytes for each picture, with its size and its offset from the index; the first has the offset 0.
// An index that is damaged stays as it is.
void CorrectPictureIndex(TPiece& index, qsizetype growth, qsizetype growthBehindIndex) {
    constexpr uint16_t PictureList = 0xB002;
    try {
        TTagBlock block(index.Payload().mid(PictureIndexHeader.size()));
        const int64_t entry = block.Find(block.FirstDirectory(), PictureList);
        if (!entry)
            return;
        const int64_t start = block.Value(entry), end = start + block.Get(entry + 4, 4);
        for (int64_t picture = start; picture + 16 <= end; picture += 16) {
            const int64_t sizeAt = picture + 4, offsetAt = picture + 8;
            if (const uint32_t offset = block.Get(offsetAt, 4))
                block.Put(offsetAt, 4, uint32_t(offset + growthBehindIndex));
            else if (picture == start)
                block.Put(sizeAt, 4, uint32_t(block.Get(sizeAt, 4) + growth));
        }
        index = Segment(jmAPP2, PictureIndexHeader.toByteArray() + block.Bytes);
    } catch (const EImageDataError&) {
    }
}

// `change` gets the input's pieces. The output is touched only when the result is whole.
bool Rewrite(TStream& input, TStream& output, TProgressRec& progress,
             const std::function<void(TPieces&)>& change) {
    bool written = false;
    RunCodec(progress, [&] {
        if (FindJpegStart(input) < 0)
            throw EImageDataError("JPEG", "there is no start marker");
        const int64_t start = input.Position();
        const QByteArray file = ReadExactly(input, BytesLeft(input), "JPEG");
        TPieces pieces = SplitIntoPieces(file);
        const qsizetype behindIndex = SizeOf(FindPictureIndex(pieces), pieces.end());
        change(pieces);
        if (const auto index = FindPictureIndex(pieces); index != pieces.end())
            CorrectPictureIndex(*index, SizeOf(pieces.begin(), pieces.end()) - file.size(),
                                SizeOf(index, pieces.end()) - behindIndex);
        QByteArray result;
        for (const TPiece& piece : pieces)
            result += piece.Bytes;
        if (!NotifyProgress(progress, 50))
            return;
        if (&output == &input) {
            output.SetSize(start + result.size());
            output.SetPosition(start);
        }
        output.WriteBytes(result);
        written = true;
        NotifyProgress(progress, 100);
    });
    return written;
}

// The new segments go before `place`, and the old ones out, wherever they are.
void Replace(TPieces& pieces, TPieces::iterator place, const TPieces& segments,
             bool (*isOld)(const TPiece&)) {
    if (place == pieces.end())
        throw EImageDataError("JPEG", "there is no place for the segment");
    TPieces result;
    std::remove_copy_if(pieces.begin(), place, std::back_inserter(result), isOld);
    result.insert(result.end(), segments.begin(), segments.end());
    std::remove_copy_if(place, pieces.end(), std::back_inserter(result), isOld);
    pieces = std::move(result);
}

bool IsAPP13(const TPiece& piece) {
    return piece.Marker == jmAPP13;
}

bool IsExif(const TPiece& piece) {
    return piece.Marker == jmAPP1 && IsExifMarker(piece.Payload());
}

// An empty marker stands for none.
void ReplaceExif(TPieces& pieces, const QByteArray& marker) {
    TPieces segments;
    if (!marker.isEmpty())
        segments.push_back(Segment(jmAPP1, marker));
    auto place = std::ranges::find_if(
        pieces, [](const TPiece& piece) { return piece.Marker == jmAPP0 || piece.Marker == jmAPP1; });
    Replace(pieces, place == pieces.end() ? place : place + 1, segments, IsExif);
}

// Behind the first run of lower application segments, at the latest before the quantisation tables.
TPieces::iterator PlaceOfIPTC(TPieces& pieces) {
    bool isBehindRun = false;
    return std::ranges::find_if(pieces, [&](const TPiece& piece) {
        const bool isLower = piece.Marker >= jmAPP0 && piece.Marker < jmAPP13;
        return IsAPP13(piece) || piece.Marker == jmDQT || (std::exchange(isBehindRun, isLower) && !isLower);
    });
}

}

bool InjectIPTCIntoJpeg(TStream& input, TStream& output, const TPXIPTCInfoList& iptc,
                        TProgressRec& progress) {
    return Rewrite(input, output, progress, [&](TPieces& pieces) {
        QList<QByteArray> old;
        for (const TPiece& piece : pieces)
            if (IsAPP13(piece))
                old << piece.Payload();
        const std::optional<QList<QByteArray>> payloads = ReplaceIPTCResource(old, iptc);
        if (!payloads)
            throw EImageDataError("JPEG", "the IPTC data is more than a segment holds");
        TPieces segments;
        for (const QByteArray& payload : *payloads)
            segments.push_back(Segment(jmAPP13, payload));
        Replace(pieces, PlaceOfIPTC(pieces), segments, IsAPP13);
    });
}

bool InjectEXIFIntoJpeg(TStream& input, TStream& output, TIOParams& params, TProgressRec& progress) {
    return Rewrite(input, output, progress, [&](TPieces& pieces) {
        ReplaceExif(pieces, params.EXIF_HasEXIFData ? BuildExifMarker(params) : QByteArray());
    });
}

bool InjectExifMarkerIntoJpeg(TStream& input, TStream& output, const QByteArray& marker,
                              TProgressRec& progress) {
    return Rewrite(input, output, progress, [&](TPieces& pieces) { ReplaceExif(pieces, marker); });
}

}
