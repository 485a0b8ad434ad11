// Finds the type of files and of data in streams.
#pragma once

#include <array>
#include <cstdint>

#include <QString>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TStream;

// Checks the bytes from the stream's position on, and restores the position. Returns 0 when no type matches.
TIOFileType DetectStreamFormat(TStream& stream);
// Returns False, and logs the reason, when the data isn't a JPEG file. Files that merely contain a JPEG, as
// those of cameras do, don't count: edited like a JPEG, they would become unreadable or lose everything else.
bool IsJpegItself(TStream& stream);

enum TDetectionMode : uint8_t {
    dmContent, // the content decides, but a plug-in registered for the extension takes precedence
    dmContentLikeExtension, // 0 unless the content matches the extension
    dmContentThenExtension, // the extension decides when the content isn't recognised
};

// Returns 0 for a file that is missing or can't be read.
TIOFileType DetectFileFormat(const QString& fileName, TDetectionMode mode);

// Returns why a picture, or a list of pictures, can't be saved under a name whose extension stands for no
// type of picture, or an empty text. The save might replace a film or some other file that isn't a picture.
QString ObstacleOfOtherName(const QString& fileName, bool isList);

inline constexpr TIOFileType ioPlugInHEIF = 8197;

enum TExtensionLookup : uint8_t {
    elBuiltin = 0,
    elWithAVI = 1,        // includes ".avi"
    elWithRegistry = 2,   // extensions that the table lacks are looked up among the registered formats
    elWithoutWICList = 4, // ignores the settings' `WICFileTypes`
};

// Returns the type from a fixed table, which determines how a file is saved. It differs from the registry on
// purpose, as it has types for which no plug-in is registered.
TIOFileType GetBuiltinFileTypeByExtension(const QString& fileName, unsigned lookup);

// Precedes an image in a stream, so that several can follow one another. Only written when the IO component
// is asked to do so.
struct TStreamHeader {
    std::array<char, 4> Tag; // "JFIF", "TIFF" or "PCX2"
    uint32_t Zero;
    int32_t Length; // of the image after the header, in bytes
};
static_assert(sizeof(TStreamHeader) == 12);

}
