// The block that a camera's maker keeps for itself in the EXIF directory. Most are a signature and a TIFF
// directory, each with its own idea of where offsets count from.
#pragma once

#include <functional>

#include "params/exif/maker_note_moving.h"
#include "params/tiff/tag_getters.h"

namespace pixolan {

// What offsets count from: the TIFF header of the EXIF block; the note itself, its own TIFF header where it
// has one, or the place that it once had; a position that the caller knows.
enum TPXMakerNoteBase : uint8_t { pxmnAbsolute, pxmnTIFFHeader, pxmnEXIFSegment };
// What follows the signature: the directory; a TIFF header; the directory's offset.
enum TPXMakerNoteHeader : uint8_t { pxmnNONE, pxmnTIFF, pxmnIFDOFFSET };
enum TPXMakerNoteByteOrder : uint8_t { pxboFromEXIF, pxboFromTIFFHeader, pxboLittleEndian, pxboBigEndian };

struct TPXEXIFMakerNoteDeviceInfo {
    QByteArrayView signature;
    TPXMakerNoteBase base = pxmnAbsolute;
    TPXMakerNoteHeader headerType = pxmnNONE;
    TPXMakerNoteByteOrder byteOrder = pxboFromEXIF;
    int sigbypass = 0;           // bytes behind the signature that differ from camera to camera
    TTIFFHeader TIFFHeader = {}; // as the note has it
};

// Learns of each entry: where it stands in the stream, the note's byte order, and its 12 bytes.
using TPXTagsHandlerAddTagFunc = std::function<void(int64_t position, bool littleEndian, const char* entry)>;

// Holds a note as it was read, and its directory in a form that can be asked and written anywhere. Positions
// in streams count from the TIFF header of the EXIF block.
class TPXTagsHandler : public TPXTagGetters {
public:
    TPXTagsHandler() { fIFD.Stream = &fData; }

    void Clear();
    void Assign(const TPXTagsHandler& source);

    // Both read `size` bytes at the stream's position. A note that isn't understood leaves Data empty, and
    // with `clearOnFail` the unparsed bytes too. Entries whose values lie outside the note get the count 0.
    void ReadFromStream(TStream& stream, int64_t size, bool littleEndian, int64_t exifSegmentPos,
                        bool clearOnFail, const TPXTagsHandlerAddTagFunc& addTagFunc = {});
    void ReadFromStreamUnparse(TStream& stream, int64_t size);
    // Writes the directory with offsets for the stream's position, for an EXIF block of the given byte order.
    // Returns its bytes; 0, and nothing written, when there is none or no JPEG marker could hold it.
    int WriteToStream(TStream& stream, int64_t exifSegmentPos, bool littleEndian = true) const;

    // The number of entries, the entries, their longer values; all little-endian, with offsets from the first
    // byte. Whoever changes it calls Update.
    TMemoryStream& Data() { return fData; }
    const TMemoryStream& Data() const { return fData; }
    void Update();

    const QByteArray& UnparsedData() const { return fUnparsedData; }
    int UnparsedDataLength() const { return int(fUnparsedData.size()); }
    void SetUnparsedData(const QByteArray& bytes);
    // `change` gets each form in which the note is held, and returns as many bytes.
    void ChangeBytes(const std::function<QByteArray(const QByteArray& bytes)>& change);
    const TPXEXIFMakerNoteDeviceInfo& EXIFMakerInfo() const { return fEXIFMakerInfo; }

private:
    friend class TPXTagsHandlerRelocator;

    bool Parse(int64_t position, bool littleEndian, int64_t exifSegmentPos,
               const TPXTagsHandlerAddTagFunc& addTagFunc);
    bool IsLittleEndian(bool exifIsLittleEndian) const;
    QByteArray Build(int64_t position, int64_t exifSegmentPos, bool littleEndian) const;

    QByteArray fUnparsedData;
    TPXEXIFMakerNoteDeviceInfo fEXIFMakerInfo;
    TMemoryStream fData;
    QByteArray fDataAsRead;   // empty when the unparsed bytes are no longer what it came from
    TMakerNoteLayout fLayout; // of the unparsed bytes
};

// Makes a note in a stream fit for a place `offset` bytes further on. Offsets that count from the note
// itself stay. Entries that don't point into the stream behind its beginning get the count 0.
class TPXTagsHandlerRelocator {
public:
    TPXTagsHandlerRelocator(TStream& stream, int64_t position, int64_t offset, bool littleEndian)
        : fStream(stream), fPosition(position), fOffset(offset), fLittleEndian(littleEndian) {}

    void Relocate();

private:
    TStream& fStream;
    int64_t fPosition;
    int64_t fOffset;
    bool fLittleEndian; // of the directory that holds the note
};

}
