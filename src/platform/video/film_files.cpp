#include "platform/video/film_files.h"

#include <algorithm>
#include <cmath>

#include "platform/files/streams.h"

namespace pixolan {

// Excludes texts, as loading the engine takes longer than refusing all the other files of a folder.
static bool MayBeAFilm(TStream& file) {
    const QByteArray head = file.ReadBytes(4096);
    file.SetPosition(0);
    return std::ranges::any_of(head, [](char c) { return uint8_t(c) < '\t'; });
}

std::unique_ptr<IFilm> OpenFilmFile(const QString& fileName, TContainers containers) {
    try {
        auto file = std::make_unique<TFileStream>(fileName, fmOpenRead);
        IVideoEngine* engine = MayBeAFilm(*file) ? VideoEngineOpt() : nullptr;
        return engine ? engine->OpenFilm(std::move(file), containers) : nullptr;
    } catch (const EStreamError&) {
        return nullptr;
    }
}

std::unique_ptr<TFilmFrames> TFilmFrames::Open(const QString& fileName, TContainers containers) {
    std::unique_ptr<IFilm> film = OpenFilmFile(fileName, containers);
    const int stream = film ? film->FirstStream(TStreamKind::Pictures) : -1;
    if (stream < 0 || !film->Use(stream, TStreamUse::Decoded))
        return nullptr;
    std::unique_ptr<TFilmFrames> frames(new TFilmFrames);
    frames->fFormat = film->Streams()[size_t(stream)].Format;
    frames->fUnevenTimes = film->UnevenTimes();
    const TMediaTime frameTime = frames->fFormat.FrameRate.Period();
    const int64_t count = !frames->fUnevenTimes.empty() ? int64_t(frames->fUnevenTimes.size()) - 1
                          : frameTime > 0               ? film->Duration() / frameTime
                                                        : 0;
    if (count < 1 || count > INT32_MAX)
        return nullptr;
    frames->fCount = int(count);
    frames->fFilm = std::move(film);
    return frames;
}

double TFilmFrames::Delay(int index) const {
    if (index < 0 || size_t(index) + 1 >= fUnevenTimes.size())
        return 1000.0 * fFormat.FrameRate.Denominator / fFormat.FrameRate.Numerator;
    return double(fUnevenTimes[size_t(index) + 1] - fUnevenTimes[size_t(index)]) / MediaMillisecond;
}

TVideoPicture TFilmFrames::Picture(int index) {
    if (index < 0 || index >= fCount)
        return nullptr;
    const TMediaTime time = !fUnevenTimes.empty()
                                ? fUnevenTimes[size_t(index)]
                                : std::llround(double(index) * MediaSecond / fFormat.FrameRate.Value());
    TMediaSample sample;
    if (fFilm->Seek(time))
        fFilm->Read(sample);
    return sample.Picture;
}

}
