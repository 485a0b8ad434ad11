// A layer in a stream: its size, version and kind, the fields that all layers have, then the kind's own.
// Everything is little-endian. A field that came later is there only from its version on.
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
// Of records that never leave the program, such as those of undo steps: they keep fractions of a pixel too,
// and a picture of any size. That lies behind its record, whose own size has 32 bits.
inline constexpr int MemoryLayerVersion = 1'000'000;
// Of those that are only compared: without what changes while a layer stays the same.
inline constexpr int ComparedLayerVersion = MemoryLayerVersion + 1;
constexpr bool IsMemoryVersion(int version) {
    return version >= MemoryLayerVersion;
}

// What is written when `version` is asked for.
constexpr int LayerVersionToWrite(int version) {
    return version < 9010 ? NewestLayerVersion : version;
}

struct TPXLayerHeader {
    int Size = 0;     // of the whole record
    uint8_t Kind = 0; // as it is stored: not always a TPXLayerKind
    QUuid Guid;
};
// `restore` puts the stream back. Raises "File stream is corrupt" when it ends early.
TPXLayerHeader ReadLayerHeader(TStream& stream, bool restore);

// Does a layers file begin here? The position stays.
bool IsLayersStream(TStream& stream);

// A file type that a record or a document may name for a picture inside it: one of our own raster codecs.
// Others may hold layers again, or start other programs.
bool IsEmbeddablePictureType(TIOFileType type);

// One record that is being read or written. Each field method does the one or the other, so that a single
// list of fields serves both.
//
// Reading raises EPXException "File stream is corrupt" for a field that the record has no room for.
class TPXLayerRecord {
public:
    // Takes the next record out of `stream`, up to its kind.
    TPXLayerRecord(TStream& stream, TPXLayerKind kind);
    // Begins one in `stream`; EndWriting completes it.
    TPXLayerRecord(TStream& stream, TPXLayerKind kind, int version);
    // The fields of the old layout, which have no frame, straight from `stream`.
    static TPXLayerRecord Unframed(TStream& stream, int version) { return {stream, version}; }

    bool IsReading() const { return fIsReading; }
    int Version() const { return fVersion; }
    TStream& Stream() { return fBytes ? *fBytes : fStream; }
    int Size() const { return fSize; }
    void Rewind(); // to the first field
    void EndWriting();

    // Numbers that are read are brought between -limit and limit; what is no number becomes 0.
    void Field(int& value, int limit = INT32_MAX);
    void Field(double& value, double limit = 1 << 28);
    void Field(bool& value);
    void Field(TColor& value) { Plain(value); }
    void Field(TRect& rect);
    void Field(QUuid& guid);
    void Field(QString& text);
    void Field(QByteArray& block);
    void Field(TFont& font);
    // Files have a whole number in its place, `stored`.
    void Whole(double& value, int stored);
    // One byte. An ordinal that the type doesn't have reads as `byDefault`.
    template <typename Enum>
    void Ordinal(Enum& value, Enum byDefault) {
        uint8_t byte = value;
        Plain(byte);
        if (fIsReading)
            value = IsOrdinalOf<Enum>(byte) ? Enum(byte) : byDefault;
    }
    // Versions that don't know the shape get a rectangle.
    void Shape(TPXShape& shape, TPXShape byDefault);
    // Zeros when written.
    void Unused(int bytes);
    template <typename T>
    void Plain(T& value) {
        if (!fIsReading)
            fStream.WriteValue(value);
        else if (!Stream().TryReadValue(value))
            RaiseCorrupt();
    }

    // Refuses to read a layer of an absurd size.
    void CheckSize(double width, double height) const;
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
