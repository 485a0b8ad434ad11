// Which file type some data or a file has.
#pragma once

#include <array>
#include <cstdint>

#include <QString>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TStream;

// By the bytes from the stream's position on, which is the same afterwards. 0 when nothing matches.
TIOFileType DetectStreamFormat(TStream& stream);
// False, with the reason in the log, also for a file that only holds a JPEG, as those of cameras do: changed
// like one, it would be unreadable, or nothing but that JPEG.
bool IsJpegItself(TStream& stream);

enum TDetectionMode : uint8_t {
    dmContent,              // the content decides; a plug-in registered for the extension still wins
    dmContentLikeExtension, // 0 unless the content is what the extension says
    dmContentThenExtension, // the extension decides where the content says nothing
};

// 0 for a file that is missing or can't be read.
TIOFileType DetectFileFormat(const QString& fileName, TDetectionMode mode);

inline constexpr TIOFileType ioPlugInHEIF = 8197;

enum TExtensionLookup : uint8_t {
    elBuiltin = 0,
    elWithAVI = 1,        // ".avi" counts too
    elWithRegistry = 2,   // what the table doesn't know is looked up among the registered formats
    elWithoutWICList = 4, // the settings' `WICFileTypes` don't count
};

// By a fixed table, which is what saving goes by. It differs from the registry on purpose: it knows types
// that no plug-in has registered.
TIOFileType GetBuiltinFileTypeByExtension(const QString& fileName, unsigned lookup);

// Stands before an image in a stream, so that several can follow one another. Written only when the IO
// component is asked for it.
struct TStreamHeader {
    std::array<char, 4> Tag; // "JFIF", "TIFF" or "PCX2"
    uint32_t Zero;
    int32_t Length; // of the image after the header, in bytes
};
static_assert(sizeof(TStreamHeader) == 12);

}
