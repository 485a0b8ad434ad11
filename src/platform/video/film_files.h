// Films in files: opening one, and taking single pictures out of it.
#pragma once

#include "platform/engines/video_engine.h"

namespace pixolan {

// Null when the engine, the file or the film in it is missing.
std::unique_ptr<IFilm> OpenFilmFile(const QString& fileName, TContainers containers = TContainers::Films);

// The pictures of a film, by number.
class TFilmFrames {
public:
    // Null unless the file has pictures that can be counted.
    static std::unique_ptr<TFilmFrames> Open(const QString& fileName,
                                             TContainers containers = TContainers::Films);

    int Count() const { return fCount; }
    const TStreamFormat& Format() const { return fFormat; }
    // Null when it can't be had. Rising numbers are the fastest.
    TVideoPicture Picture(int index);

private:
    TFilmFrames() = default;

    std::unique_ptr<IFilm> fFilm;
    TStreamFormat fFormat;
    int fCount = 0;
};

}
