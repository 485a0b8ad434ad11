// Replaces the metadata in a JPEG file whose other bytes stay as they are.
#include <algorithm>
#include <numeric>
#include <optional>
#include <vector>

#include <QtEndian>

#include "bitmap/metadata/meta_lists.h"
#include "codecs/exif/exif_block.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/jpeg/jpeg_markers.h"
#include "codecs/jpeg/jpeg_resources.h"
#include "codecs/metadata_blocks.h"
#include "codecs/tiff/tiff_tree.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"

namespace pixolan {

namespace {

// A segment with its marker and length, or the bytes between segments with the marker 0.
struct TPiece {
    // Changes the metadata of a JPEG file without decoding its picture. Rewrite reads the input,
    // has it cut into pieces, lets a function edit the list of them, and joins and writes the
    // result. Most edits go through Replace, which exchanges one kind of segment for new ones.
    // Since a changed length moves whatever follows the picture, the sizes and offsets in the
    // index of further pictures are corrected afterwards. Pieces from SplitIntoPieces point into
    // the file's memory, so that array must outlive them.
    uint8_t Marker;
    // Includes the marker and the length, so the pieces joined in order give the file again, byte
    // for byte.
    QByteArray Bytes;

    // Makes sense for segments alone: a piece with the marker 0 has no head of 4 bytes to skip.
    QByteArray Payload() const { return Bytes.mid(4); }
};
using TPieces = std::vector<TPiece>;

TPiece Segment(uint8_t marker, const QByteArray& payload) {
    // The length counts its own two bytes but not the marker, so a payload can have 65533 bytes at
    // most. One of 300 bytes gets the length 302, written as 01 2E.
    const qsizetype length = payload.size() + 2;
    if (length > UINT16_MAX)
        throw EImageDataError("JPEG", "the metadata is more than a segment holds");
    const char head[] = {'\xFF', char(marker), char(length >> 8), char(length)};
    return {marker, QByteArray(head, 4) + payload};
}

// Returns pieces that refer to the memory of `file`. The first piece includes what precedes the start marker,
// and the last one all that follows the end marker.
TPieces SplitIntoPieces(const QByteArray& file) {
    TMemoryStream stream(file);
    const int64_t first = FindJpegStart(stream);
    if (first < 0)
        throw EImageDataError("JPEG", "there is no start marker");
    TPieces pieces;
    qsizetype start = 0;
    // Makes a piece of the bytes from the end of the previous one up to `end`. Nothing is added
    // for an empty range, as between two adjacent segments.
    auto take = [&](uint8_t marker, qsizetype end) {
        if (end > start)
            pieces.push_back({marker, QByteArray::fromRawData(file.constData() + start, end - start)});
        start = end;
    };
    // The search skips picture data up to the next byte 0xFF, and the second condition ensures
    // that there is a byte after it.
    for (qsizetype at = first; (at = file.indexOf('\xFF', at)) >= 0 && at + 2 <= file.size();) {
        const uint8_t marker = uint8_t(file[at + 1]);
        if (marker == jmEOI) {
            // Previews and other data after the end marker stay in this last piece, unread.
            // Markers inside them are not taken for segments of this picture.
            take(0, file.size());
            return pieces;
        }
        if (marker == 0xFF) { // any number of these bytes may precede a marker
            ++at;
            continue;
        }
        // Stuffed bytes, the restart markers and the start marker have no length.
        if (marker <= 0x01 || (marker >= 0xD0 && marker < jmEOI)) {
            at += 2;
            continue;
        }
        // A length field beyond the end of the file counts as 0, which the next check refuses.
        const qsizetype length =
            at + 4 <= file.size() ? qFromBigEndian<uint16_t>(file.constData() + at + 2) : 0;
        if (marker < 0xC0 || length < 2 || at + 2 + length > file.size())
            break;
        // First the bytes before the segment, such as the start marker or the data of a scan, then
        // the segment. In a file that begins with FF D8 FF E0 00 10, the first piece has 2 bytes
        // and the second 2 + 16 = 18.
        take(0, at);
        at += 2 + length;
        take(marker, at);
    }
    // Reached when the end marker isn't found or a segment doesn't fit. Nothing has been written
    // at that point.
    throw EImageDataError("JPEG", "the file is cut off or damaged");
}

// The index of the further pictures after the end marker: previews, depth maps, the other half of a pair.
constexpr QByteArrayView PictureIndexHeader("MPF\0", 4);

// Returns the end of the list if there is no index.
TPieces::iterator FindPictureIndex(TPieces& pieces) {
    return std::ranges::find_if(pieces, [](const TPiece& piece) {
        return piece.Marker == jmAPP2 && piece.Payload().startsWith(PictureIndexHeader);
    });
}

qsizetype SizeOf(TPieces::iterator first, TPieces::iterator last) {
    return std::accumulate(first, last, qsizetype(0),
                           [](qsizetype sum, const TPiece& piece) { return sum + piece.Bytes.size(); });
}

struct TListedPicture {
    qsizetype EntryAt; // position in the segment's payload
    uint32_t Kind;
    uint32_t Size;
    uint32_t Offset; // from the index; 0 for the first picture
};

// The index has 16 bytes for each picture. Returns nothing when it is damaged.
std::vector<TListedPicture> ReadPictureIndex(const TPiece& index, bool& littleEndian) {
    constexpr uint16_t PictureList = 0xB002;
    // Behind its header, the index is a TIFF tree with a byte order of its own, and positions in
    // it count from the end of the header.
    const std::optional<TTIFFTree> tree =
        ReadTIFFTree(std::make_shared<TMemoryStream>(index.Payload().mid(PictureIndexHeader.size())));
    const TTIFFEntry* list = tree && !tree->Pages.empty() ? tree->Pages[0].Find(PictureList) : nullptr;
    std::vector<TListedPicture> pictures;
    // An incomplete entry at the end is left out.
    for (qsizetype at = 0; list && at + 16 <= list->Values.size(); at += 16) {
        const char* entry = list->Values.constData() + at;
        // If the list is at 50 in the tree, the second entry is at 4 + 50 + 16 = 70 in the
        // payload. The mask drops the upper 8 bits, which don't belong to the kind.
        pictures.push_back({PictureIndexHeader.size() + list->OldPosition + at,
                            TiffNumber<uint32_t>(entry, tree->LittleEndian) & 0xFFFFFF,
                            TiffNumber<uint32_t>(entry + 4, tree->LittleEndian),
                            TiffNumber<uint32_t>(entry + 8, tree->LittleEndian)});
    }
    littleEndian = tree && tree->LittleEndian;
    return pictures;
}

// `growth` is that of the whole picture, `growthBehindIndex` that of the part from the index on.
// Offsets count from the index, so 500 new bytes before it change the first picture's size but no
// offset, while 500 bytes behind it change both.
void CorrectPictureIndex(TPiece& index, qsizetype growth, qsizetype growthBehindIndex) {
    bool littleEndian = false;
    QByteArray payload = index.Payload();
    bool isFirst = true;
    for (const TListedPicture& picture : ReadPictureIndex(index, littleEndian)) {
        // Four bytes replace four, so the positions of the other entries stay valid.
        auto put = [&](int at, qsizetype value) {
            payload.replace(picture.EntryAt + at, 4, TiffBytes(uint32_t(value), littleEndian));
        };
        // The first picture is the one that was changed, so its size is corrected. The further
        // pictures are moved but not resized, so they need a new offset.
        if (picture.Offset != 0)
            put(8, picture.Offset + growthBehindIndex);
        else if (isFirst)
            put(4, picture.Size + growth);
        isFirst = false;
    }
    index = Segment(jmAPP2, payload);
}

// `change` gets the pieces of the input. The output doesn't change before the result is complete.
bool Rewrite(TStream& input, TStream& output, TProgressRec& progress,
             const std::function<void(TPieces&)>& change) {
    // Becomes true after the output is written, so a stop at the half-way notification returns
    // false.
    bool written = false;
    RunCodec(progress, [&] {
        const int64_t start = input.Position();
        const QByteArray file = ReadExactly(input, BytesLeft(input), "JPEG");
        TPieces pieces = SplitIntoPieces(file);
        // Measured before the change, since afterwards the old layout is gone. The index is then
        // searched again, because the change may have moved it or replaced the list.
        const qsizetype behindIndex = SizeOf(FindPictureIndex(pieces), pieces.end());
        change(pieces);
        if (const auto index = FindPictureIndex(pieces); index != pieces.end())
            CorrectPictureIndex(*index, SizeOf(pieces.begin(), pieces.end()) - file.size(),
                                SizeOf(index, pieces.end()) - behindIndex);
        QByteArray result;
        for (const TPiece& piece : pieces)
            result += piece.Bytes;
        // The last chance to stop: from here on the output is modified.
        if (!NotifyProgress(progress, 50))
            return;
        // The result takes the place of the input from `start` on, and what precedes it stays.
        // Setting the size removes the old end when the result is shorter. The position must go
        // back because reading has moved it.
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

// Inserts the new segments before `place`, and removes the old ones wherever they are.
void Replace(TPieces& pieces, TPieces::iterator place, const TPieces& segments,
             bool (*isOld)(const TPiece&)) {
    // Happens, for instance, when the start marker isn't followed by any segment, so that the
    // whole file is one piece.
    if (place == pieces.end())
        throw EImageDataError("JPEG", "there is no place for the segment");
    // Built in a new list, since inserting into `pieces` could make `place` invalid. `place` may
    // itself be an old segment: it is dropped, and the new ones stand where it was. With no new
    // segments, this just removes the old ones.
    TPieces result;
    std::remove_copy_if(pieces.begin(), place, std::back_inserter(result), isOld);
    result.insert(result.end(), segments.begin(), segments.end());
    std::remove_copy_if(place, pieces.end(), std::back_inserter(result), isOld);
    pieces = std::move(result);
}

bool IsAPP13(const TPiece& piece) {
    return piece.Marker == jmAPP13;
}

// XMP packets use the same marker, so the payload has to decide.
bool IsExif(const TPiece& piece) {
    return piece.Marker == jmAPP1 && IsExifMarker(piece.Payload());
}

void ReplaceExif(TPieces& pieces, TIOParams& params) {
    const auto old = std::ranges::find_if(pieces, IsExif);
    const QByteArray marker = old == pieces.end() ? QByteArray() : old->Payload();
    // Both flags are set in the caller's params by comparison with the file's present marker,
    // which is empty if there is none. This has to precede the removal of that marker.
    params.EXIF_IsOffMap = !HasSameTags(params, marker, IsMapPosition);
    params.EXIF_IsOffScale = !HasSameTags(params, marker, IsMicroscopeScale);
    TPieces segments;
    // Without anything to write, the old segment is removed and none takes its place.
    if (HasExifToWrite(params))
        segments.push_back(Segment(jmAPP1, BuildExifMarker(params)));
    // The new segment goes behind the first APP0 or APP1: start, APP0, tables become start, APP0,
    // Exif, tables. If the old Exif segment is the first of them, the new one ends up in its
    // position.
    auto place = std::ranges::find_if(
        pieces, [](const TPiece& piece) { return piece.Marker == jmAPP0 || piece.Marker == jmAPP1; });
    // The first piece is the start marker.
    Replace(pieces, (place == pieces.end() ? pieces.begin() : place) + 1, segments, IsExif);
}

void ReplaceXmp(TPieces& pieces, const TIOParams& params) {
    constexpr auto isAPP1 = [](const TPiece& piece) { return piece.Marker == jmAPP1; };
    // Includes the Exif payloads, not just the XMP ones. Replace removes every APP1 segment below,
    // so the list from ReplaceXmpMarkers has to contain whatever is to stay.
    QList<QByteArray> old;
    for (const TPiece& piece : pieces)
        if (isAPP1(piece))
            old << piece.Payload();
    TIOParams present;
    ReadXmpMarkers(old, present);
    TIOParams wanted;
    wanted.SetXMP_Info(WithAnnouncementsOf(present.XMP_Info(), params.XMP_Info()));
    wanted.JPEG_MarkerList().Assign(params.JPEG_MarkerList()); // with the rest of the packet
    wanted.SetEXIF_Orientation(params.EXIF_Orientation());
    // With the same XMP, the segments keep their bytes and their order.
    if (present.XMP_Info() == wanted.XMP_Info())
        return;
    TPieces segments;
    for (const QByteArray& payload : ReplaceXmpMarkers(old, wanted))
        segments.push_back(Segment(jmAPP1, payload));
    const auto place = std::ranges::find_if(pieces, isAPP1);
    Replace(pieces, place == pieces.end() ? pieces.begin() + 1 : place, segments, isAPP1);
}

// Returns an old segment, the end of the first run of lower application segments, or the quantisation tables,
// whichever comes first.
TPieces::iterator PlaceOfIPTC(TPieces& pieces) {
    // Tells whether the previous piece was a lower application segment. For start, APP0, APP2,
    // comment, the comment is the first piece behind the run and is returned, so new segments go
    // before it.
    bool isBehindRun = false;
    return std::ranges::find_if(pieces, [&](const TPiece& piece) {
        const bool isLower = piece.Marker >= jmAPP0 && piece.Marker < jmAPP13;
        return IsAPP13(piece) || piece.Marker == jmDQT || (std::exchange(isBehindRun, isLower) && !isLower);
    });
}

// `change` gets the payloads of the segments with the resources of image editors.
void ReplaceResources(TPieces& pieces,
                      const std::function<QList<QByteArray>(const QList<QByteArray>&)>& change) {
    QList<QByteArray> old;
    for (const TPiece& piece : pieces)
        if (IsAPP13(piece))
            old << piece.Payload();
    TPieces segments;
    // All APP13 segments are replaced, so `change` must also return the payloads that it leaves
    // alone.
    for (const QByteArray& payload : change(old))
        segments.push_back(Segment(jmAPP13, payload));
    Replace(pieces, PlaceOfIPTC(pieces), segments, IsAPP13);
}

void ReplaceIPTC(TPieces& pieces, const TPXIPTCInfoList& iptc) {
    ReplaceResources(pieces, [&](const QList<QByteArray>& old) {
        TPXIPTCInfoList present;
        ReadIPTCResource(old, present);
        // Compares the saved forms. If they are equal, the old payloads go back as they are,
        // without being built again.
        if (present.SaveToStandardBuffer(false) == iptc.SaveToStandardBuffer(false))
            return old;
        const std::optional<QList<QByteArray>> payloads = ReplaceIPTCResource(old, iptc);
        // The error leaves Rewrite before it touches the output.
        if (!payloads)
            throw EImageDataError("JPEG", "the IPTC data is more than a segment holds");
        return *payloads;
    });
}

}

bool InjectIPTCIntoJpeg(TStream& input, TStream& output, const TPXIPTCInfoList& iptc,
                        TProgressRec& progress) {
    return Rewrite(input, output, progress, [&](TPieces& pieces) { ReplaceIPTC(pieces, iptc); });
}

bool DropEditorsThumbnail(TStream& input, TStream& output, TProgressRec& progress) {
    return Rewrite(input, output, progress, [&](TPieces& pieces) {
        ReplaceResources(pieces, [](const QList<QByteArray>& old) { return WithoutThumbnailResource(old); });
    });
}

bool DropPreviews(TStream& input, TStream& output, TProgressRec& progress) {
    return Rewrite(input, output, progress, [](TPieces& pieces) {
        // These segments hold nothing but a thumbnail and go as a whole, while the loop below
        // takes JPEGs out of the other application segments and keeps the rest.
        std::erase_if(pieces, [](const TPiece& piece) {
            return piece.Marker == jmAPP0 && IsThumbnailExtension(piece.Payload());
        });
        // Segments are built again because their length has changed. Pictures behind the end
        // marker stay, as they are in a piece with the marker 0.
        for (TPiece& piece : pieces)
            if (piece.Marker >= jmAPP0 && piece.Marker < jmCOM)
                piece = Segment(piece.Marker, WithoutJpegs(piece.Payload()));
    });
}

bool InjectEXIFIntoJpeg(TStream& input, TStream& output, TIOParams& params, TProgressRec& progress) {
    return Rewrite(input, output, progress, [&](TPieces& pieces) { ReplaceExif(pieces, params); });
}

bool InjectXMPIntoJpeg(TStream& input, TStream& output, const TIOParams& params, TProgressRec& progress) {
    return Rewrite(input, output, progress, [&](TPieces& pieces) { ReplaceXmp(pieces, params); });
}

bool InjectMetadataIntoJpeg(TStream& input, TStream& output, TIOParams& params, const TBesideEXIF& beside,
                            TProgressRec& progress) {
    return Rewrite(input, output, progress, [&](TPieces& pieces) {
        // Exif comes first, so ReplaceXmp already finds the new segment among the APP1 payloads
        // that it passes on. A single Rewrite for the three means that the index is corrected
        // once, for their total growth.
        ReplaceExif(pieces, params);
        if (beside.XMP)
            ReplaceXmp(pieces, params);
        if (beside.IPTC)
            ReplaceIPTC(pieces, params.IPTC_Info());
    });
}

bool ReplaceJpegHeader(TStream& input, TStream& output, const QByteArray& other, TProgressRec& progress) {
    constexpr auto isSaidOfPicture = [](const TPiece& piece) {
        // The same test selects what is removed here and what is taken from `other`. Colour
        // transform, profile and picture index describe the pixels and the layout of their own
        // file, so this file keeps its own, and those of `other` are left out.
        const QByteArray payload = piece.Marker == jmAPP2 ? piece.Payload() : QByteArray();
        const bool isOfPixels = piece.Marker == jmAPP14 || payload.startsWith("ICC_PROFILE") ||
                                payload.startsWith(PictureIndexHeader);
        return piece.Marker >= jmAPP0 && piece.Marker <= jmCOM && !isOfPixels;
    };
    return Rewrite(input, output, progress, [&](TPieces& pieces) {
        TPieces said = SplitIntoPieces(other);
        // Also drops the start marker, the tables and the picture data of `other`, whose markers
        // are outside the tested range.
        std::erase_if(said, std::not_fn(isSaidOfPicture));
        Replace(pieces, pieces.begin() + 1, said, isSaidOfPicture);
    });
}

// ---- What follows the picture ----

QByteArray WithWhatFollowsJpeg(const QByteArray& original, const QByteArray& changed,
                               const std::function<QByteArray(const QByteArray& picture)>& change) {
    TMemoryStream stream(original);
    // The original up to the end of its first picture. `changed` must end with its picture too,
    // because the rest is appended to it.
    const qsizetype length = GetJpegStreamLength(stream);
    if (length >= original.size())
        return changed;
    QByteArray rest = original.mid(length);
    TPieces pieces = SplitIntoPieces(original), changedPieces = SplitIntoPieces(changed);
    const auto index = FindPictureIndex(pieces), changedIndex = FindPictureIndex(changedPieces);
    if (index == pieces.end())
        return changed + rest;

    bool littleEndian = false;
    constexpr int SegmentHeader = 4;
    // Offsets count from behind the index header. For a segment at 1000 that is 1000 + 4 + 4 =
    // 1008.
    const qsizetype indexAt = SizeOf(pieces.begin(), index) + SegmentHeader + PictureIndexHeader.size();
    for (const TListedPicture& picture : ReadPictureIndex(*index, littleEndian)) {
        // Converts the offset to a position in `rest`: with an index at 1008, an offset of 49200
        // and a length of 50000, the picture is at 208. The first picture and those not entirely
        // inside `rest` are skipped.
        const qsizetype at = indexAt + picture.Offset - length;
        if (picture.Offset == 0 || at < 0 || at + picture.Size > rest.size())
            continue;
        // The size must not change, since films and others after the picture are found from the end of the
        // file, or by the old size.
        const QByteArray fresh = change(rest.mid(at, picture.Size));
        if (fresh.size() > picture.Size)
            throw EImageDataError("JPEG", "another picture in the file has no room for its change");
        // Zeros fill the space that a smaller picture leaves, so the following ones stay at their
        // offsets.
        rest.replace(at, picture.Size, fresh.leftJustified(picture.Size, 0));
    }
    if (changedIndex != changedPieces.end()) {
        // The pieces of the original include what follows the picture, so the part behind the
        // index is computed from `length` rather than added up to the last piece.
        const qsizetype behindIndex = length - SizeOf(pieces.begin(), index);
        CorrectPictureIndex(*changedIndex, changed.size() - length,
                            SizeOf(changedIndex, changedPieces.end()) - behindIndex);
    }
    QByteArray result;
    for (const TPiece& piece : changedPieces)
        result += piece.Bytes;
    return result + rest;
}

// Needs a listed picture besides the first one whose kind is among the views. The lower 16 bits
// don't matter: 0x020002 and 0x020003 both count. A missing or unreadable index gives false.
bool HasFurtherJpegViews(const QByteArray& jpeg) try {
    constexpr uint32_t KindOfViews = 0x020000;
    TPieces pieces = SplitIntoPieces(jpeg);
    const auto index = FindPictureIndex(pieces);
    bool littleEndian = false;
    return index != pieces.end() &&
           std::ranges::any_of(ReadPictureIndex(*index, littleEndian), [](const TListedPicture& picture) {
               return picture.Offset != 0 && (picture.Kind & 0xFF0000) == KindOfViews;
           });
} catch (const EImageDataError&) { // a file that is cut off has no further pictures
    return false;
}

}
