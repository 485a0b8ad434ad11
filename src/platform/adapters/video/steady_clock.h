// Gives the packets of a film times on a clock that doesn't jump.
#pragma once

#include <optional>

#include "platform/adapters/video/ffmpeg.h"

namespace pixolan {

// A transport stream may consist of several recordings, each with a clock of its own, and may lack what was
// sent while there was no signal. The first picture after such a jump follows the last one before it.
class TSteadyClock {
public:
    // `shift` is what is added to the times in the container, in its own units.
    void Restart(int64_t shift = 0);
    int64_t Shift() const { return fShift; }
    // Must be called for each packet in the order of the file.
    void Correct(AVPacket& packet, bool isPicture);

private:
    static constexpr int64_t Second = 90'000; // in all transport streams
    static constexpr int64_t LongestPause = 60 * Second;

    std::optional<int64_t> fLast; // when the last picture was decoded
    int64_t fStep = Second / 25;  // from the picture before
    int64_t fShift = 0;
    int64_t fFormerShift = 0;
};

}
