// Writes the frames of one file with a codec of the system.
#pragma once

#include <memory>

#include "codecs/system/wic_formats.h"
#include "foundation/pxxDefs.h"
#include "platform/files/streams.h"

namespace pixolan {

class TFileReplacement;

enum TPXWICTIFFCompressionMethod : uint8_t {
    pxWICTiffCompressionDontCare,
    pxWICTiffCompressionNone,
    pxWICTiffCompressionCCITT3,
    pxWICTiffCompressionCCITT4,
    pxWICTiffCompressionLZW,
    pxWICTiffCompressionRLE,
    pxWICTiffCompressionZIP
};

// Codecs ignore the options that they don't know. Parameters given with a frame replace the resolution, the
// quality, `Lossless` and the compression method.
class TPXWICWriter {
public:
    TPXWICWriter();
    ~TPXWICWriter(); // calls Close

    static bool IsAvailable() { return IsWICAvailable(); }
    static std::optional<TWicCodec> EncoderInfo(TIOFileType fileFormat);

    // Returns false when no codec writes the type. The stream must exist until `Close`.
    bool Open(TStream& stream, TIOFileType fileType);
    // With type 0, the extension determines the type. The file is replaced by `Close`. Raises EFileError.
    bool Open(const QString& fileName, TIOFileType fileType = 0);
    // Adds a frame; only TIFF takes more than one. Raises EPXException when it fails, and keeps the frames
    // before it.
    void PutFrame(const TPXBitmap& srcBitmap, TIOParams* ioParams = nullptr,
                  const TPXProgressEvent& onProgressFunc = {});
    // Does the same for callers that may stop it, which raises no exception.
    void PutFrame(const TPXBitmap& srcBitmap, TIOParams* ioParams, TProgressRec& progress);
    // Writes the file, unless it has no frame.
    void Close();

    double DpiX, DpiY;
    double ImageQuality = -1;       // 0 to 1; -1: the codec's default
    double CompressionQuality = -1; // the effort of a lossless coding, 0 to 1
    bool Lossless = false;
    THEIFCoding HEIFCoding = hcHEVC;
    TPXWICTIFFCompressionMethod TIFFCompressionMethod = pxWICTiffCompressionNone;

    // For HD Photo. With `UseCodecOptions`, the next three replace `ImageQuality` and `Lossless`.
    bool UseCodecOptions = false;
    int Quality = 1;     // the quantiser's step: 1 loses nothing, 255 most
    int Overlap = 1;     // levels of the filter against block edges, 0 to 2
    int Subsampling = 3; // 0 grey, 1 4:2:0, 2 4:2:2, 3 4:4:4
    int HorizontalTileSlices = 0;
    int VerticalTileSlices = 0;
    bool FrequencyOrder = true;

private:
    void TakeOptions(const TIOParams& params);
    void GiveOptions(TIOParams& params, TPXPixelFormat format) const;
    QByteArray Encode(const TPXBitmap& bitmap, TIOParams& params, const std::function<bool()>& goesOn) const;

    std::unique_ptr<TFileReplacement> fFile;
    TStream* fStream = nullptr;
    TIOFileType fFileType = 0;
    QByteArray fData;
    int fFrameCount = 0;
};

}
