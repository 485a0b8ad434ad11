// Films in files: opening one, and taking single pictures out of it.
#pragma once

#include "platform/engines/video_engine.h"

namespace pixolan {

// Returns null when the engine, the file or the film in it is missing.
std::unique_ptr<IFilm> OpenFilmFile(const QString& fileName, TContainers containers = TContainers::Films);

// The pictures of a film, by number.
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

    std::unique_ptr<IFilm> fFilm;
    TStreamFormat fFormat;
    TPictureTimes fTimes;
};

}
