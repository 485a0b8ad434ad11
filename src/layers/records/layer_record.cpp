/*
 * Moves layer records between a stream and the program, with the same field methods for both
 * directions. When a framed record is read, the constructor checks size, version and kind against
 * the stream and copies the remaining bytes into fBytes, from which the fields are then taken.
 * Writing goes straight to the stream: the constructor puts down a frame with size 0, the fields
 * follow, and EndWriting has to come last to fill in the size. ReadLayerHeader and IsLayersStream
 * look ahead without such a record.
 */
#include "layers/records/layer_record.h"

#include <cstring>

#include "foundation/storage/stored_text.h"
#include "foundation/text/numbers.h"
#include "params/format_table.h"

namespace pixolan {

namespace {

constexpr int FrameSize = 12; // size, version, kind

// The first three groups are numbers, and little-endian like all others.
struct TStoredGuid {
    uint32_t D1;
    uint16_t D2;
    uint16_t D3;
    uint8_t D4[8];
};
// Plain moves the struct as one block, so padding would shift the stored bytes.
static_assert(sizeof(TStoredGuid) == 16);

int64_t BytesLeft(const TStream& stream) {
    return stream.Size() - stream.Position();
}

}

TPXLayerHeader ReadLayerHeader(TStream& stream, bool restore) {
    const int64_t start = stream.Position();
    // An unframed record checks nothing and reads from the stream itself, so the frame can be
    // taken apart here as if it were fields.
    auto record = TPXLayerRecord::Unframed(stream, 0);
    TPXLayerHeader header;
    record.Field(header.Size);
    record.Unused(4); // the version
    // The kind is stored in 32 bits with the low byte first. Kind 3 is 03 00 00 00: this reads the
    // 03, and the next line skips the zeros.
    record.Plain(header.Kind);
    record.Unused(3);
    record.Field(header.Guid);
    if (restore)
        stream.SetPosition(start);
    return header;
}

bool IsLayersStream(TStream& stream) {
    constexpr QByteArrayView magic("PIXOLANLAYERS");
    const int64_t start = stream.Position();
    const QByteArray head = stream.ReadBytes(25);
    stream.SetPosition(start);
    // The version follows the 13 letters directly, in bytes 13 to 16. It stays 0 if the stream is
    // too short or begins otherwise, and the answer is then false.
    int32_t version = 0;
    if (head.size() == 25 && head.startsWith(magic))
        std::memcpy(&version, head.constData() + magic.size(), sizeof version);
    return version > 0;
}

bool IsEmbeddablePictureType(TIOFileType type) {
    return FormatRow(type).Is(ftInLayersFile);
}

// The frame

TPXLayerRecord::TPXLayerRecord(TStream& stream, TPXLayerKind kind) : fStream(stream) {
    int size = 0, storedKind = 0;
    Field(size);
    Field(fVersion);
    // Version 13700 gets this message, while 100000 falls through to the check below and counts as
    // corrupt. MemoryLayerVersion passes both.
    if (fVersion > NewestLayerVersion && fVersion <= 99999)
        throw EPXException("Unsupported QZN file version. Update software to newer version");
    Field(storedKind);
    const bool known =
        (fVersion >= OldestLayerVersion && fVersion <= NewestLayerVersion) || fVersion == MemoryLayerVersion;
    // The size includes the frame, so a record needs at least 13 bytes. The order matters: the
    // subtraction comes after the check that size exceeds FrameSize.
    if (!known || uint8_t(storedKind) != kind || size <= FrameSize || size - FrameSize > BytesLeft(stream))
        RaiseCorrupt();
    // From here on Stream() returns this copy. A field that runs past the end raises instead of
    // reading the next record, and fields that nobody reads are skipped, as the outer stream
    // already stands behind the record.
    fBytes.emplace(stream.ReadBytes(size - FrameSize));
    if (fBytes->Size() < size - FrameSize)
        RaiseCorrupt();
    fSize = size;
}

// The size written here is a placeholder. fStart is taken before it, so that EndWriting finds the
// place again.
TPXLayerRecord::TPXLayerRecord(TStream& stream, TPXLayerKind kind, int version)
    : fStream(stream), fIsReading(false), fVersion(LayerVersionToWrite(version)), fStart(stream.Position()) {
    int storedKind = kind;
    Field(fSize);
    Field(fVersion);
    Field(storedKind);
}

// Needs a record that was read with its frame, as the others have no fBytes.
void TPXLayerRecord::Rewind() {
    fBytes->SetPosition(0);
}

void TPXLayerRecord::EndWriting() {
    const int64_t end = fStream.Position();
    // Compared in 64 bits, before the cast below could cut the size. The frame counts too: 100
    // bytes of fields give 112.
    if (end - fStart > INT32_MAX)
        throw EPXException("The layers format has no room for a layer of more than 2 GB");
    fSize = int(end - fStart);
    fStream.SetPosition(fStart);
    Field(fSize);
    fStream.SetPosition(end);
}

void TPXLayerRecord::CheckSize(double width, double height, double largest) const {
    if (IsMemoryVersion(fVersion))
        largest = LargestCoordinate; // undo restores layers that no file may hold
    // The comparison is written so that NaN fails it. What fails is corrupt when read and refused
    // when written to a file, but a memory record is still written.
    if (std::abs(width) <= largest && std::abs(height) <= largest)
        return;
    if (fIsReading)
        RaiseCorrupt();
    if (!IsMemoryVersion(fVersion))
        throw EPXException(
            QStringLiteral("The layers format has no room for a layer of more than %1 pixels in "
                           "width or height")
                .arg(int(largest)));
}

void TPXLayerRecord::RaiseCorrupt() {
    throw EPXException(FormatPXError(pxerStreamCorrupt));
}

// Fields

void TPXLayerRecord::Field(int& value, int limit) {
    Plain(value);
    // Without a limit the value stays as it is; clamping would turn INT32_MIN into -INT32_MAX.
    if (fIsReading && limit < INT32_MAX)
        value = std::clamp(value, -limit, limit);
}

void TPXLayerRecord::Field(double& value, double limit) {
    Plain(value);
    // std::clamp would let NaN through, so this is tested first.
    if (fIsReading)
        value = std::isfinite(value) ? std::clamp(value, -limit, limit) : 0;
}

void TPXLayerRecord::Field(bool& value) {
    uint8_t byte = value;
    Plain(byte);
    value = byte != 0;
}

void TPXLayerRecord::Whole(double& value, int stored) {
    // Memory records keep the fraction. If value is 10.5 and the caller passes 11 as stored, undo
    // gets back 10.5 and a file 11.
    if (IsMemoryVersion(fVersion))
        return Field(value);
    Field(stored);
    if (fIsReading)
        value = UsableCoordinate(stored);
}

void TPXLayerRecord::Field(TRect& rect) {
    for (int* side : {&rect.Left, &rect.Top, &rect.Right, &rect.Bottom})
        Field(*side, 1 << 28);
}

void TPXLayerRecord::Field(QUuid& guid) {
    // Serves both directions: when writing, the guid gets its own values back at the end.
    TStoredGuid stored{guid.data1, guid.data2, guid.data3, {}};
    std::copy_n(guid.data4, 8, stored.D4);
    Plain(stored);
    guid.data1 = stored.D1;
    guid.data2 = stored.D2;
    guid.data3 = stored.D3;
    std::copy_n(stored.D4, 8, guid.data4);
}

QByteArray TPXLayerRecord::ReadCounted(int unitSize) {
    int count = 0;
    Field(count);
    // Multiplied in 64 bits and checked before ReadBytes, so that a false count can't ask for more
    // memory than the record has bytes.
    if (count < 0 || int64_t(count) * unitSize > BytesLeft(Stream()))
        RaiseCorrupt();
    return Stream().ReadBytes(int64_t(count) * unitSize);
}

void TPXLayerRecord::Field(QString& text) {
    if (!fIsReading) {
        StreamWriteString(fStream, text);
        return;
    }
    // The count is in UTF-16 units, not bytes: 5 letters of the basic plane take 10 bytes.
    const QByteArray units = ReadCounted(sizeof(QChar));
    text.resize(units.size() / 2);
    std::copy(units.begin(), units.end(), reinterpret_cast<char*>(text.data()));
}

void TPXLayerRecord::Field(QByteArray& block) {
    if (fIsReading)
        block = ReadCounted(1);
    else
        StreamWriteAnsiString(fStream, block);
}

void TPXLayerRecord::Field(TFont& font) {
    if (!fIsReading) {
        StreamWriteFont(fStream, font);
        return;
    }
    // Bad font data is reported like other damage to the record, not as a platform error.
    try {
        StreamReadFont(Stream(), font);
    } catch (const EPlatformError&) {
        RaiseCorrupt();
    }
    font.SetHeight(std::clamp(font.Height(), -LargestDetail, LargestDetail));
}

void TPXLayerRecord::Shape(TPXShape& shape, TPXShape byDefault) {
    // Works on a copy, so that writing an old version doesn't change the shape of the layer
    // itself. When reading, Ordinal replaces the copy.
    TPXShape stored = fVersion < 13000 && shape >= pxsChevronLeft ? pxsRectangle : shape;
    Ordinal(stored, byDefault);
    if (fIsReading)
        shape = stored;
}

void TPXLayerRecord::Unused(int bytes) {
    for (int i = 0; i < bytes; ++i) {
        uint8_t byte = 0;
        Plain(byte);
    }
}

}
