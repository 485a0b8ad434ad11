// Reads and writes films, and converts their pictures.
#pragma once

#include <atomic>
#include <memory>
#include <span>
#include <vector>

#include "platform/engines/engine.h"
#include "platform/video/media.h"

namespace pixolan {

class TStream;

class IFilm : public IMediaSource {
public:
    // What the container's own clock shows at time 0.
    virtual TMediaTime Origin() const = 0;
};

// No container is among them that could name other files.
enum class TContainers : uint8_t { Films, AVI, ProgramStream, Wave };

struct TCodecName {
    TStreamKind Kind;
    uint32_t Coding;
    const char* Name; // for people
};

struct TRecordingSetup {
    bool IsASF = false; // else AVI

    TSize Size = {}; // empty: no pictures
    TRatio FrameRate = {};
    uint32_t PictureCoding = 0; // one of the engine's encoders; 0: AVI stores `Layout` as it is
    TPixelLayout Layout = TPixelLayout::BGR24;
    double Quality = -1; // 0 to 1; below 0 the encoder's own

    TSoundFormat Sound = {}; // rate 0: no sound
    uint32_t SoundCoding = 0;
};

// After a failure every call answers false.
class IFilmWriter {
public:
    virtual ~IFilmWriter() = default;

    // Frame numbers rise; through a gap the picture before it stays.
    virtual bool WritePicture(const IVideoPicture& picture, int64_t frame) = 0;
    virtual bool RepeatPicture(int64_t frame) = 0; // the last one
    virtual bool WriteSound(const QByteArray& bytes) = 0;
    // True when the film is complete.
    virtual bool Finish() = 0;
    // The number of the first failure.
    virtual int Error() const = 0;
};

class IPictureDecoder {
public:
    virtual ~IPictureDecoder() = default;

    // Null for data that is damaged or too short.
    virtual TVideoPicture Decode(std::span<const uint8_t> data) = 0;
};

// What can't be opened is null.
class IVideoEngine : public IEngine {
public:
    static constexpr TEngineName cName{"video", "libavformat-dev"};

    virtual std::unique_ptr<IFilm> OpenFilm(std::unique_ptr<TStream> stream, TContainers containers) = 0;
    // http, and https with a certificate that the system trusts. Waits for the server until it is given up.
    virtual std::unique_ptr<IFilm> OpenURL(const QString& url, const std::atomic<bool>& isGivenUp) = 0;

    virtual std::span<const TCodecName> Encoders() const = 0;
    // The stream must outlive the writer.
    virtual std::unique_ptr<IFilmWriter> CreateFilm(TStream& stream, const TRecordingSetup& setup) = 0;

    // For the pictures of a camera. `step` is the length of an uncompressed row; 0: rows have no gaps.
    virtual std::unique_ptr<IPictureDecoder> CreateDecoder(uint32_t coding, TSize size, int step) = 0;
    virtual TVideoPicture CopyPicture(const TPictureRows& rows) = 0;
};

// nullptr when it is not installed.
inline IVideoEngine* VideoEngineOpt() {
    return static_cast<IVideoEngine*>(EngineLoader<IVideoEngine>().TryLoad());
}

}
