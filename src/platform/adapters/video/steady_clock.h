// Gives the packets of a film times on a clock that doesn't jump.
#pragma once

#include <optional>

#include "platform/adapters/video/ffmpeg.h"

namespace pixolan {

// Transport and program streams may consist of several recordings, each with a clock of its own, and may lack
// what was sent while there was no signal. The first picture after such a jump follows the last one before
// it. A copy of the clock from just before a key picture is all that is needed to go on there.
class TSteadyClock {
public:
    // In the units of these containers.
    static constexpr int64_t Second = 90'000;
    // Slide shows pause for long. After a longer time the clock has jumped.
    static constexpr int64_t LongestPause = 60 * Second;

    // Must be called for each packet in the order of the file. In a program stream only some pictures have a
    // time, and some of these times are wrong by a few pictures.
    void Correct(AVPacket& packet, bool isPicture, bool isOfProgramStream);
    // Sets a clock that hasn't begun yet to just before a corrected picture. After a jump to the first
    // picture of a film, the library may name another time for it than before.
    void BeginBefore(const AVPacket& picture);
    bool HasBegun() const { return fLast.has_value(); }

private:
    bool MayFollow(int64_t time) const;
    int64_t ShiftOfSound(int64_t time) const;

    std::optional<int64_t> fLast;      // when the last picture was decoded
    std::optional<int64_t> fLastShown; // the latest time at which one is shown
    int64_t fStep = Second / 25;       // from that one to the next
    int64_t fShift = 0;                // what is added to the container's times
    int64_t fFormerShift = 0;          // before the last jump
};

}
