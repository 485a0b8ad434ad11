/*
 * Opens a film through the video engine, and reads its pictures by number. The engine gets the
 * file as a stream that stores a failed read in an exception_ptr of the caller before the error
 * goes on to the engine. TFilmFrames owns such a slot, empties it before it reads a picture and
 * looks into it afterwards, which separates a broken disk from a missing picture.
 */
#include "platform/video/film_files.h"

#include <algorithm>

#include "platform/files/streams.h"

namespace pixolan {

namespace {

// Remembers when the disk fails, or when the file has been cut off since it was opened, as the engine takes
// that place for the end of the film.
class TWatchedFile final : public TFileStream {
public:
    TWatchedFile(const QString& fileName, std::exception_ptr* failure)
        : TFileStream(fileName, fmOpenRead), fFailure(failure) {}

    int64_t Read(void* buffer, int64_t count) override {
        try {
            // `end` must be computed before the read moves the position. With 1000 bytes at
            // opening, a read of 200 at 900 has to arrive at 1000; stopping at 950 counts as cut
            // off.
            const int64_t end = std::min(Position() + count, fSize), read = TFileStream::Read(buffer, count);
            if (Position() < end)
                throw EFileError(FileName() + ": the film has been cut off since it was opened");
            return read;
        } catch (const EFileError&) {
            if (fFailure)
                *fFailure = std::current_exception();
            throw;
        }
    }

private:
    std::exception_ptr* fFailure;
    int64_t fSize = Size();
};

}

// Excludes texts, as loading the engine takes longer than refusing all the other files of a folder.
static bool MayBeAFilm(TStream& file) {
    const QByteArray head = file.ReadBytes(4096);
    // The engine gets the same stream, and must find it at its beginning.
    file.SetPosition(0);
    // Control characters other than 9 to 13 mark a binary file. An empty file has none, and is
    // refused.
    return std::ranges::any_of(head, [](char c) { return uint8_t(c) < '\t' || (c > '\r' && c < ' '); });
}

std::unique_ptr<IFilm> OpenFilmFile(const QString& fileName, TContainers containers,
                                    std::exception_ptr* failure) {
    try {
        auto file = std::make_unique<TWatchedFile>(fileName, failure);
        IVideoEngine* engine = MayBeAFilm(*file) ? VideoEngineOpt() : nullptr;
        return engine ? engine->OpenFilm(std::move(file), containers) : nullptr;
    } catch (const EStreamError&) {
        return nullptr;
    }
}

std::unique_ptr<TFilmFrames> TFilmFrames::Open(const QString& fileName, TContainers containers,
                                               bool forThumbnail,
                                               const std::function<bool(int percent)>& goesOn) {
    std::unique_ptr<TFilmFrames> frames(new TFilmFrames);
    // The film keeps the address of `fFailure`, which stays the same when the unique_ptr is moved.
    std::unique_ptr<IFilm>& film = frames->fFilm = OpenFilmFile(fileName, containers, &frames->fFailure);
    const int stream = film ? film->FirstStream(TStreamKind::Pictures) : -1;
    if (stream < 0 || !film->Use(stream, TStreamUse::Decoded)) {
        frames->RaiseFailure();
        return nullptr;
    }
    frames->fFormat = film->Streams()[size_t(stream)].Format;
    const TRatio rate = frames->fFormat.FrameRate;
    // A claimed duration of 10 s at 25 pictures per second gives 250 pictures. Without a known
    // rate or duration the count is 1.
    frames->fTimes =
        forThumbnail ? TPictureTimes(
                           rate, std::max<int64_t>(TPictureTimes(rate).PictureAt(film->ClaimedDuration()), 1))
                     : film->PictureTimes(goesOn);
    if (!forThumbnail)
        frames->RaiseFailure();
    // `Count` returns an int, so longer films are refused.
    return frames->fTimes.Count() >= 1 && frames->fTimes.Count() <= INT32_MAX ? std::move(frames) : nullptr;
}

void TFilmFrames::RaiseFailure() const {
    if (fFailure)
        std::rethrow_exception(fFailure);
}

TVideoPicture TFilmFrames::Picture(int index) {
    TMediaSample sample;
    // Without this, an error from an earlier picture would be raised again for this one.
    fFailure = nullptr;
    if (index >= 0 && index < Count() && fFilm->Seek(fTimes.TimeOf(index)))
        fFilm->Read(sample);
    RaiseFailure();
    return sample.Picture;
}

}
