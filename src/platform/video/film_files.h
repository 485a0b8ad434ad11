// Films in files: opening one, and taking single pictures out of it.
#pragma once

#include <exception>

#include "platform/engines/video_engine.h"

namespace pixolan {

// Returns null when the engine, the file or the film in it is missing. When the disk fails, now or later, the
// film only seems to end, and `failure` receives the error. It must exist as long as the film.
std::unique_ptr<IFilm> OpenFilmFile(const QString& fileName, TContainers containers = TContainers::Films,
                                    std::exception_ptr* failure = nullptr);

// The pictures of a film, by number. EFileError is raised when the disk fails.
class TFilmFrames {
public:
    // Returns null when the file has no pictures that can be counted. For a thumbnail they are only counted
    // roughly, as it may take seconds to count them all. `goesOn` is described at IFilm::PictureTimes.
    static std::unique_ptr<TFilmFrames> Open(const QString& fileName,
                                             TContainers containers = TContainers::Films,
                                             bool forThumbnail = false,
                                             const std::function<bool(int percent)>& goesOn = {});

    int Count() const { return int(fTimes.Count()); }
    const TStreamFormat& Format() const { return fFormat; }
    // Returns for how long a picture is shown, in milliseconds.
    double Delay(int index) const { return fTimes.Delay(index); }
    // Returns null when the picture can't be read. Rising indexes are the fastest.
    TVideoPicture Picture(int index);

private:
    TFilmFrames() = default;
    void RaiseFailure() const;

    std::exception_ptr fFailure; // must outlive the film
    std::unique_ptr<IFilm> fFilm;
    TStreamFormat fFormat;
    TPictureTimes fTimes;
};

}
