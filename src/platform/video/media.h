// What films, cameras, microphones and discs have in common: streams of pictures and of sound.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include <QByteArray>

#include "platform/geometry.h"

namespace pixolan {

// In units of 100 ns.
using TMediaTime = int64_t;
inline constexpr TMediaTime cMediaSecond = 10'000'000;
inline constexpr TMediaTime cMediaMillisecond = 10'000;

// A steady clock with an unknown beginning.
TMediaTime SystemMediaTime();

// The first letter stands in the lowest byte.
constexpr uint32_t FourCC(const char (&name)[5]) {
    return uint32_t(uint8_t(name[0])) | uint32_t(uint8_t(name[1])) << 8 | uint32_t(uint8_t(name[2])) << 16 |
           uint32_t(uint8_t(name[3])) << 24;
}

struct TRatio {
    int Numerator = 0;
    int Denominator = 1;

    bool IsPositive() const { return Numerator > 0 && Denominator > 0; }
    double Value() const { return Denominator ? double(Numerator) / Denominator : 0; }
    // Of a rate: the time from one to the next, cut to whole units. 0 when it is not known.
    TMediaTime Period() const { return IsPositive() ? cMediaSecond * Denominator / Numerator : 0; }
};

// The colour planes of I420 and NV12 follow the brightness, and have half its sides, rounded up.
enum class TPixelLayout : uint8_t { BGR24, BGR32, Palette8, YUY2, I420, NV12 };

// Pixels that somebody else owns.
struct TPictureRows {
    TPixelLayout Layout;
    TSize Size;
    uint8_t* Top;
    int Step; // from a row to the one below; negative only in the first three layouts
    const uint32_t* Palette = nullptr; // 256 times 0xAARRGGBB
};

// Of rows without gaps.
constexpr int TightStep(TPixelLayout layout, int width) {
    switch (layout) {
    case TPixelLayout::BGR24:
        return width * 3;
    case TPixelLayout::BGR32:
        return width * 4;
    case TPixelLayout::YUY2:
        return (width + 1) / 2 * 4;
    case TPixelLayout::NV12:
        return (width + 1) / 2 * 2;
    default:
        return width;
    }
}

// Of all planes.
constexpr int64_t PictureBytes(TPixelLayout layout, int step, int height) {
    const bool planar = layout == TPixelLayout::I420 || layout == TPixelLayout::NV12;
    return int64_t(step) * height + (planar ? int64_t((step + 1) / 2) * 2 * ((height + 1) / 2) : 0);
}

// A picture as its source gave it. It never changes, so threads may share it; it outlives its source.
class IVideoPicture {
public:
    virtual ~IVideoPicture() = default;

    // Upright.
    virtual TSize Size() const = 0;
    // Stretches it where the rows have another size. Only a picture that has a palette goes into Palette8.
    virtual bool ConvertTo(const TPictureRows& rows) const = 0;
    // 256 times 0xAARRGGBB, or nullptr.
    virtual const uint32_t* Palette() const { return nullptr; }
};
using TVideoPicture = std::shared_ptr<const IVideoPicture>;

// Top row first, without gaps. Empty when it fails.
QByteArray PictureToBytes(const IVideoPicture& picture, TPixelLayout layout);

// Sound is always 16 bits with sign, the channels of one moment side by side: front left and right, centre,
// bass, back left and right, side left and right. Four channels are the front and the back ones.
struct TSoundFormat {
    int Rate = 0;
    int Channels = 0;

    int BlockSize() const { return Channels * 2; }
    TMediaTime TimeOf(int64_t bytes) const { return bytes / BlockSize() * cMediaSecond / Rate; }
    int64_t BytesOf(TMediaTime time) const {
        return (time * Rate + cMediaSecond / 2) / cMediaSecond * BlockSize();
    }
    friend bool operator==(const TSoundFormat&, const TSoundFormat&) = default;
};

enum class TStreamKind : uint8_t { Pictures, Sound };
enum class TFieldOrder : uint8_t { Unknown, Progressive, UpperFirst, LowerFirst };

struct TStreamFormat {
    // Four letters; for RGB pictures and for sound the number that AVI files and media types use.
    uint32_t Coding = 0;
    bool Compressed = false;
    int64_t BitRate = 0; // 0: not known

    TSize Size = {}; // upright
    TRatio FrameRate = {};
    TRatio PixelAspect = {1, 1};
    TFieldOrder Fields = TFieldOrder::Unknown;
    int BitsPerPixel = 24; // as stored

    TSoundFormat Sound = {};
};

inline constexpr uint32_t cCodingPCM = 1;
inline constexpr uint32_t cCodingRGB24 = 20;
inline constexpr uint32_t cCodingRGB32 = 22;

struct TMediaStream {
    TStreamKind Kind;
    int Id; // the container's own number for it
    TStreamFormat Format;
};

enum class TStreamUse : uint8_t { Skipped, Decoded, Coded };

struct TMediaSample {
    int Stream = -1;
    TMediaTime Time = 0;
    TVideoPicture Picture;
    QByteArray Bytes;   // decoded sound, or what a stream holds that is not decoded
    TSoundFormat Sound; // of decoded sound
};

// Sound that may pile up while a picture is looked for: several minutes. Some films have no further picture.
inline constexpr size_t cMostWaitingSamples = 16384;

// Nothing: a device has no sample yet; ask again.
enum class TReadResult : uint8_t { Sample, Nothing, End, Error };
enum class TStartResult : uint8_t { Started, Busy, Failed };

// One thread at a time uses a source; only `Interrupt` may come from another.
class IMediaSource {
public:
    virtual ~IMediaSource() = default;

    virtual const std::vector<TMediaStream>& Streams() const = 0;
    // All streams are skipped at first. False when the stream can't be had so.
    virtual bool Use(int stream, TStreamUse use) = 0;
    virtual TReadResult Read(TMediaSample& sample) = 0;

    // Devices deliver what happens now, and only between `Start` and `Stop`. They can't seek.
    virtual bool IsLive() const { return false; }
    virtual TStartResult Start() { return TStartResult::Started; }
    virtual void Stop() {}

    // Times count from the first picture, and the duration ends with the last. 0: not known.
    virtual TMediaTime Duration() { return 0; }
    // The next picture that is read is the one nearest to `time`.
    virtual bool Seek(TMediaTime /*time*/) { return false; }
    // Ends a wait for the network, and makes all later ones fail until `ReadOn`.
    virtual void Interrupt() {}
    // The next read goes on where the interrupted one began to wait.
    virtual void ReadOn() {}

    // -1 when there is none.
    int FirstStream(TStreamKind kind) const {
        for (size_t i = 0; i < Streams().size(); ++i)
            if (Streams()[i].Kind == kind)
                return int(i);
        return -1;
    }
};

}
