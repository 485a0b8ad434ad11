#include "platform/video/film_files.h"

#include <algorithm>

#include "platform/files/streams.h"

namespace pixolan {

// Excludes texts, as loading the engine takes longer than refusing all the other files of a folder.
static bool MayBeAFilm(TStream& file) {
    const QByteArray head = file.ReadBytes(4096);
    file.SetPosition(0);
    return std::ranges::any_of(head, [](char c) { return uint8_t(c) < '\t' || (c > '\r' && c < ' '); });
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

std::unique_ptr<TFilmFrames> TFilmFrames::Open(const QString& fileName, TContainers containers,
                                               bool forThumbnail,
                                               const std::function<bool(int percent)>& goesOn) {
    std::unique_ptr<IFilm> film = OpenFilmFile(fileName, containers);
    const int stream = film ? film->FirstStream(TStreamKind::Pictures) : -1;
    if (stream < 0 || !film->Use(stream, TStreamUse::Decoded))
        return nullptr;
    std::unique_ptr<TFilmFrames> frames(new TFilmFrames);
    frames->fFormat = film->Streams()[size_t(stream)].Format;
    const TRatio rate = frames->fFormat.FrameRate;
    frames->fTimes =
        forThumbnail ? TPictureTimes(
                           rate, std::max<int64_t>(TPictureTimes(rate).PictureAt(film->ClaimedDuration()), 1))
                     : film->PictureTimes(goesOn);
    if (frames->fTimes.Count() < 1 || frames->fTimes.Count() > INT32_MAX)
        return nullptr;
    frames->fFilm = std::move(film);
    return frames;
}

TVideoPicture TFilmFrames::Picture(int index) {
    TMediaSample sample;
    if (index >= 0 && index < Count() && fFilm->Seek(fTimes.TimeOf(index)))
        fFilm->Read(sample);
    return sample.Picture;
}

}
