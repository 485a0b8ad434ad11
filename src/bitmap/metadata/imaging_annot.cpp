// A block is a header and entries: the attributes of a mark, each followed by the named blocks that belong to
// it. All numbers have 32 bits.
#include "bitmap/metadata/imaging_annot.h"

#include <algorithm>
#include <map>

#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "foundation/text/numbers.h"
#include "platform/files/streams.h"

namespace pixolan {

namespace {

// Converts between the annotation objects and the bytes of the block. Reading collects one
// attribute record and its named blocks, and turns them into a mark only when the next attribute
// record or the end is reached, since a mark's content follows its attributes. Writing goes the
// other way and puts the attributes of each mark before its blocks for the same reason. Records
// are copied as raw memory, so the order and size of the struct fields are the file format.
enum TEntryType : int32_t { etDefaultBlock = 2, etAttributes = 5, etMarkBlock = 6 };

struct TBlockHeader {
    int32_t Unused = 0;
    int32_t Has32BitIntegers = 1;
};

struct TEntryHeader {
    TEntryType Type;
    int32_t Size;
};

struct TNamedBlockHeader {
    std::array<char, 8> Name;
    int32_t Length;
};

// "OiAnoDat" of a line; the points follow.
struct TPointsHeader {
    // Written equal to Count; reading goes by Count alone.
    int32_t Room;
    int32_t Count;
};

// "OiAnoDat" of a picture.
struct TRotationRecord {
    int32_t Rotation = 1; // upright
    int32_t Scale = 1000;
    int32_t ResolutionX, ResolutionY, OriginalResolutionX, OriginalResolutionY;
    std::array<int32_t, 8> Unused = {};
};
static_assert(sizeof(TRotationRecord) == 56);

// "OiAnText"; the text and a zero byte follow.
struct TTextHeader {
    int32_t Orientation = 0;
    int32_t Reserved = 1000;
    int32_t CreationScale = TPXImagingObject::FontScale;
    int32_t Length = 0;
};

using TNamedBlocks = std::map<QByteArray, QByteArray>;

// T must be a flat record without pointers or padding, because its memory goes into the file as it
// is.
template <typename T>
QByteArray BytesOf(const T& record) {
    return {reinterpret_cast<const char*>(&record), sizeof record};
}

// ---- Reading ----

std::vector<TPoint> ReadPoints(const QByteArray& block) {
    TMemoryStream stream(block);
    std::vector<TPoint> points;
    TPointsHeader header{};
    // A Count that is larger than the block holds ends at the last whole point, and a negative one
    // gives no points.
    if (stream.TryReadValue(header))
        for (TPoint point; int64_t(points.size()) < header.Count && stream.TryReadValue(point);)
            points.push_back(point);
    return points;
}

void ReadText(const QByteArray& block, TPXImagingObject& mark) {
    TTextHeader header;
    if (!TMemoryStream(block).TryReadValue(header))
        return;
    // The text ends at its first zero byte, not at Length. QByteArray keeps a zero behind its
    // data, so a text without its own terminator also ends there.
    mark.text = block.constData() + sizeof header;
    const int scale = header.CreationScale != 0 ? header.CreationScale : TPXImagingObject::FontScale;
    // Brings the height from the scale of the file to FontScale. A height of 180 at scale 15000 is
    // 180 * 1000 / 15000 = 12 pixels, stored as 12 * 7500 / 1000 = 90. A scale of 0 counts as
    // FontScale, which avoids a division by zero.
    const int64_t pixels = int64_t(mark.attrib.lfFont.lfHeight) * 1000 / scale;
    mark.attrib.lfFont.lfHeight = RoundCoordinate(double(pixels * TPXImagingObject::FontScale / 1000));
}

// Returns false for a mark without its essential data.
bool CompleteMark(TPXImagingObject& mark, TNamedBlocks& blocks) {
    if (mark.IsLine()) {
        mark.points = ReadPoints(blocks["OiAnoDat"]);
        return mark.points.size() >= 2;
    }
    if (mark.attrib.uType == pxmkImage) {
        const auto image = std::make_shared<TPXBitmap>();
        mark.image = image;
        return image->CopyFromDIB(blocks["OiDIB"]);
    }
    if (mark.IsText())
        ReadText(blocks["OiAnText"], mark);
    // Kind 0 is the blank mark that exists before the first attributes, and is refused here.
    return mark.attrib.uType >= pxmkImage;
}

bool ReadNamedBlock(TStream& stream, const TBlockHeader& file, TNamedBlocks& blocks) {
    TNamedBlockHeader header;
    int32_t padding;
    // Blocks without 32-bit integers have four more bytes after the header. The length is checked
    // against the rest of the stream before anything of that size is read.
    if (!stream.TryReadValue(header) || (!file.Has32BitIntegers && !stream.TryReadValue(padding)) ||
        header.Length < 0 || header.Length > stream.Size() - stream.Position())
        return false;
    // A name of eight characters, such as OiAnoDat, fills the array and has no zero byte.
    const QByteArray name(header.Name.data(), qsizetype(qstrnlen(header.Name.data(), header.Name.size())));
    blocks[name] = stream.ReadBytes(header.Length);
    return true;
}

// ---- Writing ----

void WriteNamedBlock(TStream& stream, TEntryType type, QByteArrayView name, const QByteArray& data) {
    // The name is filled up with zeros and must not exceed eight bytes. The entry's Size covers
    // only this 12-byte header, not the data after it.
    TNamedBlockHeader header{{}, int32_t(data.size())};
    std::ranges::copy(name, header.Name.begin());
    stream.WriteValue(TEntryHeader{type, sizeof header});
    stream.WriteValue(header);
    stream.WriteBytes(data);
}

void WriteGroupAndIndex(TStream& stream, TEntryType type, size_t index) {
    WriteNamedBlock(stream, type, "OiGroup", QByteArray("0") + '\0');
    // The index is stored as decimal text with a zero byte, so 12 takes three bytes.
    WriteNamedBlock(stream, type, "OiIndex", QByteArray::number(qulonglong(index)) + '\0');
}

QByteArray DIBOfMark(const TPXBitmap& image) {
    constexpr int Resolution = 200;
    QByteArray dib = image.CreateDIB();
    // The header has the resolution in pixels per metre, for each axis.
    constexpr qsizetype ResolutionsAt = 24;
    const int32_t perMetre = RoundCoordinate(Resolution / 0.0254);
    // 200 / 0.0254 gives 7874 pixels per metre. Eight bytes replace eight, so the pixels behind
    // them don't shift; an empty DIB stays empty.
    return dib.isEmpty() ? dib : dib.replace(ResolutionsAt, 8, BytesOf(std::array{perMetre, perMetre}));
}

// Rectangles, and pictures without an image, get no content block; their attributes are written
// all the same.
void WriteContent(TStream& stream, const TPXImagingObject& mark) {
    if (mark.attrib.uType == pxmkImage && mark.image) {
        const int dpiX = PXGlobalSettings().SystemDpiX(), dpiY = PXGlobalSettings().SystemDpiY();
        WriteNamedBlock(stream, etMarkBlock, "OiAnoDat",
                        BytesOf(TRotationRecord{.ResolutionX = dpiX,
                                                .ResolutionY = dpiY,
                                                .OriginalResolutionX = dpiX,
                                                .OriginalResolutionY = dpiY}));
        WriteNamedBlock(stream, etMarkBlock, "OiDIB", DIBOfMark(*mark.image));
    } else if (mark.IsLine()) {
        QByteArray data = BytesOf(TPointsHeader{int32_t(mark.points.size()), int32_t(mark.points.size())});
        for (const TPoint& point : mark.points)
            data += BytesOf(point);
        WriteNamedBlock(stream, etMarkBlock, "OiAnoDat", data);
    } else if (mark.IsText()) {
        WriteNamedBlock(stream, etMarkBlock, "OiAnText",
                        BytesOf(TTextHeader{.Length = int32_t(mark.text.size())}) + mark.text + '\0');
    }
}

}

void TPXImagingAnnot::LoadFromStandardBuffer(const QByteArray& buffer) {
    TMemoryStream stream(buffer);
    TBlockHeader file;
    if (!stream.TryReadValue(file))
        return;
    TPXImagingObject mark;
    TNamedBlocks blocks, defaults;
    // Resets the mark and its blocks even when the mark is refused, so that nothing leaks into the
    // next one.
    auto complete = [&] {
        if (CompleteMark(mark, blocks))
            AddObject(mark);
        mark = {};
        blocks.clear();
    };
    TEntryHeader entry;
    for (bool fits = true; fits && stream.TryReadValue(entry);) {
        if (entry.Type == etAttributes) {
            complete();
            fits = stream.TryReadValue(mark.attrib);
        } else if (entry.Type == etMarkBlock || entry.Type == etDefaultBlock) {
            // Default blocks are kept apart from those of the mark, but must be read to reach the
            // next entry.
            fits = ReadNamedBlock(stream, file, entry.Type == etMarkBlock ? blocks : defaults);
        }
    }
    // No attributes follow the last mark, so it is completed here.
    complete();
    UserChanged = false;
}

QByteArray TPXImagingAnnot::SaveToStandardBuffer() const {
    if (fObjects.empty())
        return {};
    TMemoryStream stream;
    stream.WriteValue(TBlockHeader());
    // Other programs use this index for the next mark that is made.
    WriteGroupAndIndex(stream, etDefaultBlock, fObjects.size());
    for (size_t index = 0; index < fObjects.size(); ++index) {
        stream.WriteValue(TEntryHeader{etAttributes, sizeof(OIAN_MARK_ATTRIBUTES)});
        stream.WriteValue(fObjects[index].attrib);
        WriteContent(stream, fObjects[index]);
        WriteGroupAndIndex(stream, etMarkBlock, index);
    }
    return stream.Bytes();
}

void TPXImagingAnnot::CopyToTPixolanVect() const {
    throw EPXException(FormatPXError(pxerVectUnavailable));
}

void TPXImagingAnnot::CopyFromTPixolanVect() {
    // This call always throws, which keeps the [[noreturn]] promise here too.
    CopyToTPixolanVect();
}

}
