// Formats that the codecs of the system serve: HEIF and AVIF, HD Photo, DirectDraw surfaces, and as
// ioOtherWIC whatever Qt's image plug-ins read.
#pragma once

#include "foundation/definitions/file_types.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;
struct TProgressRec;

// A codec's library is loaded when a file needs it; one that is missing fails that file.
constexpr bool IsWICAvailable() {
    return true;
}

// Everything that one of them reads counts as ioOtherWIC too.
bool IsWICFormatStream(TStream& stream, TIOFileType fileType);
int GetWICFrameCount(TStream& stream); // 0 when no codec knows the data

// Reads frame ImageIndex. The content chooses the codec, which `FileType` and `WIC_CodecInfo` name
// afterwards; a `fileType` other than 0 and ioOtherWIC must be the right one.
void WicReadStream(TStream& stream, TIOFileType fileType, TPXBitmap* bitmap, TIOParams& params,
                   TProgressRec& progress);

enum THEIFCoding : uint8_t { hcHEVC, hcAV1 };
// ioHDP, ioDDS or ioHEIF, by `ImageQuality` and `Lossless`. HEIF keeps transparency; the others keep that of
// px32RGB, and lay any other picture over white.
void WicWriteStream(TStream& stream, TIOFileType fileType, TPXBitmap& bitmap, TIOParams& params,
                    TProgressRec& progress, THEIFCoding coding = hcHEVC);

}
