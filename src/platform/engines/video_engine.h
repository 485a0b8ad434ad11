// Reads and writes films, and converts their pictures.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "platform/engines/engine.h"
#include "platform/video/picture_times.h"

namespace pixolan {

class TStream;

class IFilm : public IMediaSource {
public:
    // Returns what the container's own clock shows at time 0.
    virtual TMediaTime Origin() const = 0;
    // Returns how long the film claims to be, or 0 if it doesn't tell. `Duration` reads its end instead,
    // which takes long when a damaged disk or a broken download has left a hole there.
    virtual TMediaTime ClaimedDuration() const = 0;
    // Counts the pictures. Unless the film has an index of them, it is read once for this. A very large film
    // counts as one with a constant rate instead. But if it consists of several recordings, it is read to its
    // end, as its duration is that of a single one. `goesOn` may be empty. It hears of the progress several
    // times a second, and returns false to call the count off. There are no pictures then.
    virtual const TPictureTimes& PictureTimes(const std::function<bool(int percent)>& goesOn) = 0;
};

// None of these containers can refer to other files.
enum class TContainers : uint8_t { Films, AVI, ProgramStream, Wave };

struct TCodecName {
    TStreamKind Kind;
    uint32_t Coding;
    const char* Name; // for the user
};

struct TRecordingSetup {
    bool IsASF = false; // else AVI

    TSize Size = {}; // empty: no pictures
    TRatio FrameRate = {};
    uint32_t PictureCoding = 0; // one of the engine's encoders; 0: uncompressed, as `Layout` says
    TPixelLayout Layout = TPixelLayout::BGR24;
    double Quality = -1; // 0 to 1; below 0 the encoder's default

    TSoundFormat Sound = {}; // rate 0: no sound
    uint32_t SoundCoding = 0;
};

// After a failure every call returns false.
class IFilmWriter {
public:
    virtual ~IFilmWriter() = default;

    // Frame numbers must rise. In a gap the picture before it stays.
    virtual bool WritePicture(const IVideoPicture& picture, int64_t frame) = 0;
    virtual bool RepeatPicture(int64_t frame) = 0; // the last picture
    virtual bool WriteSound(const QByteArray& bytes) = 0;
    // Returns true when the film is complete.
    virtual bool Finish() = 0;
    // Returns the number of the first failure.
    virtual int Error() const = 0;
};

class IPictureDecoder {
public:
    virtual ~IPictureDecoder() = default;

    // Returns null for data that is damaged or too short.
    virtual TVideoPicture Decode(std::span<const uint8_t> data) = 0;
};

// Methods return null when something can't be opened.
class IVideoEngine : public IEngine {
public:
    static constexpr TEngineName EngineName{"video", "libavformat-dev"};

    virtual std::unique_ptr<IFilm> OpenFilm(std::unique_ptr<TStream> stream, TContainers containers) = 0;
    // Opens an http address, or an https one with a certificate that the system trusts. Waits for the server
    // until `isGivenUp` is set.
    virtual std::unique_ptr<IFilm> OpenURL(const QString& url, const std::atomic<bool>& isGivenUp) = 0;

    virtual std::span<const TCodecName> Encoders() const = 0;
    // The stream must outlive the writer.
    virtual std::unique_ptr<IFilmWriter> CreateFilm(TStream& stream, const TRecordingSetup& setup) = 0;

    // Creates a decoder for the pictures of a camera. `step` is the length of an uncompressed row; 0: rows
    // have no gaps.
    virtual std::unique_ptr<IPictureDecoder> CreateDecoder(uint32_t coding, TSize size, int step) = 0;
    virtual TVideoPicture CopyPicture(const TPictureRows& rows) = 0;
};

// Returns nullptr when the engine is not installed.
inline IVideoEngine* VideoEngineOpt() {
    return static_cast<IVideoEngine*>(EngineLoader<IVideoEngine>().TryLoad());
}

}
