// The interface of the engine, whose work is done in video/. FFmpeg only ends the program when it finds a
// contradiction in itself, not in the data.
#include "platform/adapters/video/ffmpeg.h"
#include "platform/files/streams.h"

namespace pixolan {

namespace {

class TFFmpegEngine final : public IVideoEngine {
public:
    // Silences the library, as its messages would show addresses with their passwords.
    TFFmpegEngine() { av_log_set_level(AV_LOG_QUIET); }

    QString Version() const override { return QString::fromLatin1(av_version_info()); }
    std::unique_ptr<IFilm> OpenFilm(std::unique_ptr<TStream> stream, TContainers containers) override {
        return pixolan::OpenFilm(std::move(stream), containers);
    }
    std::unique_ptr<IFilm> OpenURL(const QString& url, const std::atomic<bool>& isGivenUp) override {
        return pixolan::OpenURL(url, isGivenUp);
    }
    std::span<const TCodecName> Encoders() const override { return pixolan::Encoders(); }
    std::unique_ptr<IFilmWriter> CreateFilm(TStream& stream, const TRecordingSetup& setup) override {
        return pixolan::CreateFilm(stream, setup);
    }
    std::unique_ptr<IPictureDecoder> CreateDecoder(uint32_t coding, TSize size, int step) override {
        return pixolan::CreateDecoder(coding, size, step);
    }
    TVideoPicture CopyPicture(const TPictureRows& rows) override { return pixolan::CopyPicture(rows); }
};

}

}

PIXOLAN_ENGINE(pixolan::TFFmpegEngine)
