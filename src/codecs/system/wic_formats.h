// Formats that the codecs of the system serve: HEIF and AVIF, HD Photo, DirectDraw surfaces, those of
// shared_codecs.h, and as ioOtherWIC whatever else Qt's image plug-ins read.
#pragma once

#include <optional>

#include "foundation/pxxDefs.h"

namespace pixolan {

class IFrameEngine;
class TIOParams;
class TPXBitmap;
class TStream;

// A codec's library is loaded when a file needs it; one that is missing fails that file.
constexpr bool IsWICAvailable() {
    return true;
}

struct TWicCodec : TPXWicCodecInfo {
    TIOFileType FileType;
    QString Extensions; // with their dots, separated by commas
};
// Nothing for a type without a codec, or whose library is missing.
std::optional<TWicCodec> FindWicCodec(TIOFileType fileType);
TPXWicCodecInfo WicCodecInfo(TIOFileType fileType);
QString WicExtensions(TIOFileType fileType);
IFrameEngine& WicEngine(TIOFileType fileType); // of ioHEIF or ioHDP

// These four leave the stream's position as it is.
TIOFileType WicTypeOf(TStream& stream); // 0 when no codec knows the data
// The TIFF structure that describes a frame; empty when there is none.
QByteArray WicExifBlock(TStream& stream, int index);
// Everything that one of them reads counts as ioOtherWIC too.
bool IsWICFormatStream(TStream& stream, TIOFileType fileType);
int GetWICFrameCount(TStream& stream); // 0 when no codec knows the data

// Reads frame ImageIndex. The content chooses the codec, which `FileType` and `WIC_CodecInfo` name
// afterwards; a `fileType` other than 0 and ioOtherWIC must be the right one.
bool WicReadStream(TStream& stream, TIOFileType fileType, TPXBitmap* bitmap, TIOParams& params,
                   TProgressRec& progress);

enum THEIFCoding : uint8_t { hcHEVC, hcAV1 };
THEIFCoding HEIFCodingOfName(const QString& fileName);
// One frame with a TPXWICWriter. All but JPEG and BMP keep transparency, and BMP that of px32RGB. For JPEG
// the bitmap itself becomes px24RGB.
void WicWriteStream(TStream& stream, TIOFileType fileType, TPXBitmap& bitmap, TIOParams& params,
                    TProgressRec& progress, THEIFCoding coding = hcHEVC);

}
