// Reads and writes layers in streams. A record has its size, version and kind, the fields of all layers, and
// then those of the kind. Everything is little-endian. Fields that were added later exist only from their
// version on.
//
// layer_record.cpp: the frame. base_fields.cpp, kind_fields.cpp: the fields. image_record.cpp: pictures, and
// the layout from before version 6400.
#pragma once

#include <optional>

#include <QUuid>

#include "layers/model/layer_limits.h"
#include "platform/files/streams.h"

namespace pixolan {

inline constexpr int OldestLayerVersion = 6400;
inline constexpr int NewestLayerVersion = 13600;
// For records that never leave the program, such as those of undo steps. They also store fractions of a
// pixel, and pictures of any size: the picture follows after its record, whose own size has 32 bits.
inline constexpr int MemoryLayerVersion = 1'000'000;
// For records that are only compared. They leave out what may change while a layer stays the same.
inline constexpr int ComparedLayerVersion = MemoryLayerVersion + 1;
constexpr bool IsMemoryVersion(int version) {
    return version >= MemoryLayerVersion;
}

// Returns the version that is written if `version` is asked for.
constexpr int LayerVersionToWrite(int version) {
    return version < 9010 ? NewestLayerVersion : version;
}

struct TPXLayerHeader {
    int Size = 0;     // of the whole record
    uint8_t Kind = 0; // as stored; not always a TPXLayerKind
    QUuid Guid;
};
// `restore` sets the stream back to its position. Raises "File stream is corrupt" if the stream ends early.
TPXLayerHeader ReadLayerHeader(TStream& stream, bool restore);

// Whether a layers file begins here. Doesn't change the position.
bool IsLayersStream(TStream& stream);

// Whether a record or a document may contain a picture of this file type. Only our own raster codecs are
// allowed, as other types may contain layers again or start other programs.
bool IsEmbeddablePictureType(TIOFileType type);

// A record that is being read or written. Each field method does one or the other, so that a single list of
// fields serves both.
//
// Reading raises EPXException "File stream is corrupt" if the record ends before a field does.
class TPXLayerRecord {
public:
    // Reads the next record from `stream`, up to its kind.
    TPXLayerRecord(TStream& stream, TPXLayerKind kind);
    // Begins a record in `stream`; EndWriting completes it.
    TPXLayerRecord(TStream& stream, TPXLayerKind kind, int version);
    // Reads the fields of the old layout, which has no frame, directly from `stream`.
    static TPXLayerRecord Unframed(TStream& stream, int version) { return {stream, version}; }

    bool IsReading() const { return fIsReading; }
    int Version() const { return fVersion; }
    TStream& Stream() { return fBytes ? *fBytes : fStream; }
    int Size() const { return fSize; }
    void Rewind(); // to the first field
    void EndWriting();

    // Numbers that are read are limited to -limit and limit; infinity and NaN become 0.
    void Field(int& value, int limit = INT32_MAX);
    void Field(double& value, double limit = 1 << 28);
    void Field(bool& value);
    void Field(TColor& value) { Plain(value); }
    void Field(TRect& rect);
    void Field(QUuid& guid);
    void Field(QString& text);
    void Field(QByteArray& block);
    void Field(TFont& font);
    // Files contain the whole number `stored` instead of `value`.
    void Whole(double& value, int stored);
    // A single byte. An invalid ordinal is read as `byDefault`.
    template <typename Enum>
    void Ordinal(Enum& value, Enum byDefault) {
        uint8_t byte = value;
        Plain(byte);
        if (fIsReading)
            value = IsOrdinalOf<Enum>(byte) ? Enum(byte) : byDefault;
    }
    // Versions that don't have the shape get a rectangle.
    void Shape(TPXShape& shape, TPXShape byDefault);
    // Skips bytes when reading, and writes zeros.
    void Unused(int bytes);
    template <typename T>
    void Plain(T& value) {
        if (!fIsReading)
            fStream.WriteValue(value);
        else if (!Stream().TryReadValue(value))
            RaiseCorrupt();
    }

    // Raises if a layer that is read has an absurd size, or if a file would get a layer that can't be read.
    void CheckSize(double width, double height, double largest = LargestSide) const;
    [[noreturn]] static void RaiseCorrupt();

private:
    TPXLayerRecord(TStream& stream, int version) : fStream(stream), fVersion(version) {}
    QByteArray ReadCounted(int unitSize);

    TStream& fStream;
    std::optional<TMemoryStream> fBytes; // of a record that is read, from its first field on
    bool fIsReading = true;
    int fVersion = 0;
    int fSize = 0;
    int64_t fStart = 0;
};

}
