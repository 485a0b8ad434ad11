// Codecs that decode and encode whole frames. Failures raise EPlatformError with the library's reason.
#pragma once

#include <functional>
#include <memory>

#include <QByteArray>
#include <QImage>

#include "platform/engines/engine.h"

namespace pixolan {

struct TFrameFacts {
    QSize Size;
    // The format that `Decode` returns. With `IsCMYK` the four bytes of a pixel are amounts of ink.
    QImage::Format Format = QImage::Format_RGB888;
    bool IsCMYK = false;
    double DpiX = 0; // 0: the file doesn't say
    double DpiY = 0;
    QByteArray Profile = {};
    QByteArray Exif = {};   // a TIFF structure
    QByteArray Xmp = {};    // a packet
    bool IsUpright = false; // the decoded frame is upright, whatever orientation the file names
    int Orientation = 1;    // of an encoded frame, with the numbers of EXIF
};

// One file in memory. Indexes are below `FrameCount`.
class IFrameDecoder {
public:
    virtual ~IFrameDecoder() = default;

    virtual int FrameCount() = 0;
    virtual TFrameFacts Facts(int index) = 0;
    // A codec that can do so cheaply divides the sides by `divisor`: 1, 2, 4 or 8.
    virtual QImage Decode(int index, int divisor) = 0;
    // Returns null when the file has no thumbnail.
    virtual QImage Thumbnail(int) { return {}; }
    // Codecs that can be stopped call `goesOn` regularly. It returns false to stop them.
    virtual void SetGoesOn(std::function<bool()> /*goesOn*/) {}
};

struct TFrameEncoding {
    double Quality = 0.8; // 0 to 1
    bool IsLossless = false;
    int Subsampling = 3; // 1: 4:2:0, 2: 4:2:2, 3: 4:4:4, and in JPEG XR 0: grey
    bool IsAV1 = false;  // in a HEIF file, in place of HEVC

    // JPEG XR
    int Step = 0; // of the quantiser, used in place of the quality; 1 is lossless
    int Overlap = 1;
    int HorizontalCuts = 0;
    int VerticalCuts = 0;
    bool IsFrequencyOrder = false;
};

class IFrameEngine : public IEngine {
public:
    virtual std::unique_ptr<IFrameDecoder> Open(const QByteArray& file) = 0;
    // The pixels are Mono (1 is white), Grayscale8, Grayscale16, RGB888, RGBA8888 or RGBX64. `goesOn` is
    // called regularly, and returns false to end the call with an error.
    virtual QByteArray Encode(const QImage& pixels, const TFrameFacts& facts, const TFrameEncoding& encoding,
                              const std::function<bool()>& goesOn) = 0;
};

class IHeifEngine : public IFrameEngine {
public:
    static constexpr TEngineName EngineName{"heif", "libheif-dev"};
};

class IJpegXrEngine : public IFrameEngine {
public:
    static constexpr TEngineName EngineName{"jpeg_xr", "libjxr-dev"};
};

}
