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
inline constexpr TMediaTime MediaSecond = 10'000'000;
inline constexpr TMediaTime MediaMillisecond = 10'000;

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
    // Returns the time between two pictures of a rate, truncated to whole units; 0 when the rate is not
    // known.
    TMediaTime Period() const { return IsPositive() ? MediaSecond * Denominator / Numerator : 0; }
};

// The colour planes of I420 and NV12 follow the brightness, and have half its sides, rounded up.
enum class TPixelLayout : uint8_t { BGR24, BGR32, Palette8, YUY2, I420, NV12 };

// Refers to pixels that somebody else owns.
struct TPictureRows {
    TPixelLayout Layout;
    TSize Size;
    uint8_t* Top;
    int Step; // from a row to the one below; negative only in the first three layouts
    const uint32_t* Palette = nullptr; // 256 times 0xAARRGGBB
};

// Returns the bytes of a row without a gap at its end.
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

// Returns the size of all planes.
constexpr int64_t PictureBytes(TPixelLayout layout, int step, int height) {
    const bool planar = layout == TPixelLayout::I420 || layout == TPixelLayout::NV12;
    return int64_t(step) * height + (planar ? int64_t((step + 1) / 2) * 2 * ((height + 1) / 2) : 0);
}

// A picture as its source delivered it. It never changes, so threads may share it. It may outlive its source.
class IVideoPicture {
public:
    virtual ~IVideoPicture() = default;

    // Returns the size of the upright picture.
    virtual TSize Size() const = 0;
    // Stretches the picture when the rows have another size. Only pictures with a palette can be converted to
    // Palette8.
    virtual bool ConvertTo(const TPictureRows& rows) const = 0;
    // Returns 256 colours as 0xAARRGGBB, or nullptr.
    virtual const uint32_t* Palette() const { return nullptr; }
};
using TVideoPicture = std::shared_ptr<const IVideoPicture>;

// Returns the rows from top to bottom, without gaps; nothing when the conversion fails.
QByteArray PictureToBytes(const IVideoPicture& picture, TPixelLayout layout);

// Samples always have 16 bits with a sign. The channels of one moment stand side by side: front left and
// right, centre, bass, back left and right, side left and right. Four channels are the front and the back
// ones.
struct TSoundFormat {
    int Rate = 0;
    int Channels = 0;

    int BlockSize() const { return Channels * 2; }
    TMediaTime TimeOf(int64_t bytes) const { return bytes / BlockSize() * MediaSecond / Rate; }
    int64_t BytesOf(TMediaTime time) const {
        return (time * Rate + MediaSecond / 2) / MediaSecond * BlockSize();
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

    bool IsInterlaced() const {
        return Fields == TFieldOrder::UpperFirst || Fields == TFieldOrder::LowerFirst;
    }
};

inline constexpr uint32_t CodingPCM = 1;
inline constexpr uint32_t CodingRGB24 = 20;
inline constexpr uint32_t CodingRGB32 = 22;

struct TMediaStream {
    TStreamKind Kind;
    int Id; // the container's own number of the stream
    TStreamFormat Format;
};

enum class TStreamUse : uint8_t { Skipped, Decoded, Coded };

struct TMediaSample {
    int Stream = -1;
    TMediaTime Time = 0;
    TVideoPicture Picture;
    QByteArray Bytes;   // decoded sound, or the data of a stream that is not decoded
    TSoundFormat Sound; // of decoded sound
};

// The most samples of sound that may wait while the next picture is searched for: several minutes. Some films
// have no further picture.
inline constexpr size_t MostWaitingSamples = 16384;

// `Nothing` means that a device has no sample yet, and must be read again.
enum class TReadResult : uint8_t { Sample, Nothing, End, Error };
enum class TStartResult : uint8_t { Started, Busy, Failed };

// Only one thread may use a source at a time, except that `Interrupt` may come from another.
class IMediaSource {
public:
    virtual ~IMediaSource() = default;

    virtual const std::vector<TMediaStream>& Streams() const = 0;
    // All streams are skipped at first. Returns false when the stream can't be used in this way.
    virtual bool Use(int stream, TStreamUse use) = 0;
    virtual TReadResult Read(TMediaSample& sample) = 0;

    // Devices deliver what happens now, and only between `Start` and `Stop`. They can't seek.
    virtual bool IsLive() const { return false; }
    virtual TStartResult Start() { return TStartResult::Started; }
    virtual void Stop() {}

    // Returns the time from the first picture, where all times begin, to the end of the last one; 0 when it
    // is not known.
    virtual TMediaTime Duration() { return 0; }
    // Makes the picture that is nearest to `time` the next one to be read. Returns false when the film ends
    // before `time`, or can't be read there.
    virtual bool Seek(TMediaTime /*time*/) { return false; }
    // Ends a wait for the network, and makes all later ones fail until `ReadOn`.
    virtual void Interrupt() {}
    // Lets the next read go on where the interrupted one began to wait.
    virtual void ReadOn() {}

    // Returns -1 when there is no such stream.
    int FirstStream(TStreamKind kind) const {
        for (size_t i = 0; i < Streams().size(); ++i)
            if (Streams()[i].Kind == kind)
                return int(i);
        return -1;
    }
};

}
