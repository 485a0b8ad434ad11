// Codecs that give and take whole frames. Failure raises EPlatformError with the library's reason.
#pragma once

#include <functional>
#include <memory>

#include <QByteArray>
#include <QImage>

#include "platform/engines/engine.h"

namespace pixolan {

struct TFrameFacts {
    QSize Size;
    // What `Decode` gives. With `IsCMYK` the four bytes of a pixel are amounts of ink.
    QImage::Format Format = QImage::Format_RGB888;
    bool IsCMYK = false;
    double DpiX = 0; // 0: the file doesn't say
    double DpiY = 0;
    QByteArray Profile = {};
    QByteArray Exif = {};   // a TIFF structure
    QByteArray Xmp = {};    // a packet
    bool IsUpright = false; // the frame comes turned, whatever orientation that names
    int Orientation = 1;    // of a frame that is written, as EXIF numbers them
};

// One file in memory. Indexes are below `FrameCount`.
class IFrameDecoder {
public:
    virtual ~IFrameDecoder() = default;

    virtual int FrameCount() = 0;
    virtual TFrameFacts Facts(int index) = 0;
    // A codec that can do so cheaply divides the sides by `divisor`: 1, 2, 4 or 8.
    virtual QImage Decode(int index, int divisor) = 0;
    // Null when the file has none.
    virtual QImage Thumbnail(int) { return {}; }
    // Asked all the while where the codec can be stopped, which false does.
    virtual void SetGoesOn(std::function<bool()> /*goesOn*/) {}
};

struct TFrameEncoding {
    double Quality = 0.8; // 0 to 1
    bool IsLossless = false;
    int Subsampling = 3; // 1 4:2:0, 2 4:2:2, 3 4:4:4, and in JPEG XR 0 grey
    bool IsAV1 = false;  // in a HEIF file, in place of HEVC

    // JPEG XR
    int Step = 0; // of the quantiser, in place of the quality: 1 loses nothing
    int Overlap = 1;
    int HorizontalCuts = 0;
    int VerticalCuts = 0;
    bool IsFrequencyOrder = false;
};

class IFrameEngine : public IEngine {
public:
    virtual std::unique_ptr<IFrameDecoder> Open(const QByteArray& file) = 0;
    // The pixels are Mono (1 is white), Grayscale8, Grayscale16, RGB888, RGBA8888 or RGBX64. `goesOn` is
    // asked all the while, and false ends the call with an error.
    virtual QByteArray Encode(const QImage& pixels, const TFrameFacts& facts, const TFrameEncoding& encoding,
                              const std::function<bool()>& goesOn) = 0;
};

class IHeifEngine : public IFrameEngine {
public:
    static constexpr TEngineName cName{"heif", "libheif-dev"};
};

class IJpegXrEngine : public IFrameEngine {
public:
    static constexpr TEngineName cName{"jpeg_xr", "libjxr-dev"};
};

}
