// The films and video devices that an IO component has open
#pragma once

#include <memory>

#include "io/video/avi_writer.h"
#include "io/video/video_notices.h"
#include "platform/video/film_files.h"

namespace pixolan {

struct TPXVideoState {
    // Completes an AVI file that is being written.
    ~TPXVideoState();

    std::unique_ptr<TFilmFrames> AVIFrames;
    QString AVIName;
    std::unique_ptr<TAVIWriter> AVIWriter;

    bool IsMediaFileOpen = false;
    QString MediaName;
    std::unique_ptr<TFilmFrames> MediaFrames; // null for a file without pictures

    std::unique_ptr<IPXVideoPlayer> Player;
    std::unique_ptr<TPXVideoSender> SourceReader;
};

}
