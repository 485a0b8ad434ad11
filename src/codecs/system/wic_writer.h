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

// A codec ignores the options that it doesn't know. Parameters given with a frame replace the resolution, the
// quality, `Lossless` and the compression method.
class TPXWICWriter {
public:
    TPXWICWriter();
    ~TPXWICWriter(); // closes

    static bool IsAvailable() { return IsWICAvailable(); }
    static std::optional<TWicCodec> EncoderInfo(TIOFileType fileFormat);

    // False when no codec writes the type. The stream outlives `Close`.
    bool Open(TStream& stream, TIOFileType fileType);
    // With type 0 the extension says it. The file is replaced at `Close`. Raises EFileError.
    bool Open(const QString& fileName, TIOFileType fileType = 0);
    // Only TIFF takes more than one. Raises EPXException, and the frames before it stay.
    void PutFrame(const TPXBitmap& srcBitmap, TIOParams* ioParams = nullptr,
                  const TPXProgressEvent& onProgressFunc = {});
    // The same for callers that may stop it; that raises nothing.
    void PutFrame(const TPXBitmap& srcBitmap, TIOParams* ioParams, TProgressRec& progress);
    // Writes the file, unless it has no frame.
    void Close();

    double DpiX, DpiY;
    double ImageQuality = -1;       // 0 to 1; -1: the codec's own
    double CompressionQuality = -1; // the effort of a lossless coding, 0 to 1
    bool Lossless = false;
    THEIFCoding HEIFCoding = hcHEVC;
    TPXWICTIFFCompressionMethod TIFFCompressionMethod = pxWICTiffCompressionNone;

    // HD Photo. The next three take the place of `ImageQuality` and `Lossless` with `UseCodecOptions`.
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
