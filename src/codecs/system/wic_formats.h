// Formats that are handled by the codecs of the system: HEIF and AVIF, HD Photo, DirectDraw surfaces, those
// of shared_codecs.h, and, as ioOtherWIC, all others that Qt's image plug-ins read.
#pragma once

#include <memory>
#include <optional>

#include "foundation/pxxDefs.h"

namespace pixolan {

class IFrameDecoder;
class IFrameEngine;
class TIOParams;
class TPXBitmap;
class TStream;

// Always true, as a codec's library is loaded when a file needs it. If the library is missing, only that file
// fails.
constexpr bool IsWICAvailable() {
    return true;
}

struct TWicCodec : TPXWicCodecInfo {
    TIOFileType FileType;
    QString Extensions; // with their dots, separated by commas
};
// Returns nothing for a type without a codec, and when the codec's library is missing.
std::optional<TWicCodec> FindWicCodec(TIOFileType fileType);
TPXWicCodecInfo WicCodecInfo(TIOFileType fileType);
QString WicExtensions(TIOFileType fileType);
IFrameEngine& WicEngine(TIOFileType fileType); // for ioHEIF or ioHDP

// These four functions don't change the stream's position.
TIOFileType WicTypeOf(TStream& stream); // 0 when no codec knows the data
// Returns the TIFF structure that describes a frame; empty when there is none.
QByteArray WicExifBlock(TStream& stream, int index);
// All data that one of the codecs reads counts as ioOtherWIC too.
bool IsWICFormatStream(TStream& stream, TIOFileType fileType);
int GetWICFrameCount(TStream& stream); // 0 when no codec knows the data

// Reads frame ImageIndex. The content determines the codec, which `FileType` and `WIC_CodecInfo` name
// afterwards; a `fileType` other than 0 and ioOtherWIC must be the right one.
bool WicReadStream(TStream& stream, TIOFileType fileType, TPXBitmap* bitmap, TIOParams& params,
                   TProgressRec& progress);

// One file or stream, which a reader of all its frames passes with the parameters of each frame. The first
// frame opens it. To open it for each of thousands of frames could take hours.
struct TFramesInTurn {
    std::shared_ptr<IFrameDecoder> Decoder;
};

enum THEIFCoding : uint8_t { hcHEVC, hcAV1 };
THEIFCoding HEIFCodingOfName(const QString& fileName);
// Writes one frame with a TPXWICWriter. All formats but JPEG and BMP keep transparency, and BMP keeps that of
// px32RGB. For JPEG, the bitmap itself is converted to px24RGB.
void WicWriteStream(TStream& stream, TIOFileType fileType, TPXBitmap& bitmap, TIOParams& params,
                    TProgressRec& progress, THEIFCoding coding = hcHEVC);

}
