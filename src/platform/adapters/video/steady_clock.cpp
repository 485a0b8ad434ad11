#include "platform/adapters/video/steady_clock.h"

#include <algorithm>

namespace pixolan {

static void MovePacket(AVPacket& packet, int64_t shift) {
    for (int64_t* time : {&packet.pts, &packet.dts})
        if (*time != AV_NOPTS_VALUE)
            *time += shift;
}

// Sound may be a little behind, and so may the pictures of a program stream, as some of its times are wrong.
bool TSteadyClock::MayFollow(int64_t time) const {
    const int64_t step = time - fLast.value_or(time);
    return step > -Second && step <= LongestPause;
}

// The sound may jump a little earlier or later than the pictures.
int64_t TSteadyClock::ShiftOfSound(int64_t time) const {
    if (time == AV_NOPTS_VALUE || MayFollow(time + fShift))
        return fShift;
    return MayFollow(time + fFormerShift) ? fFormerShift : *fLast - time;
}

void TSteadyClock::Correct(AVPacket& packet, bool isPicture, bool isOfProgramStream) {
    if (!isPicture)
        return MovePacket(packet, ShiftOfSound(packet.dts));
    // Where a packet doesn't tell when its picture is decoded, the library goes on with the clock of the
    // recording before. But no picture is shown before it is decoded.
    if (packet.pts != AV_NOPTS_VALUE)
        packet.dts = std::min(packet.dts, packet.pts);
    const int64_t expected = fLast ? *fLast + fStep : packet.dts;
    if (packet.dts != AV_NOPTS_VALUE &&
        (!MayFollow(packet.dts + fShift) || (!isOfProgramStream && packet.dts + fShift < fLast))) {
        fFormerShift = fShift;
        fShift = expected - packet.dts;
        // The recording before may show its last pictures later than this one begins.
        if (packet.pts != AV_NOPTS_VALUE && fLastShown)
            fShift = std::max(fShift, *fLastShown + fStep - packet.pts);
    }
    MovePacket(packet, fShift);
    if (packet.dts == AV_NOPTS_VALUE && packet.pts == AV_NOPTS_VALUE)
        packet.dts = expected;
    if (isOfProgramStream) {
        // A time that is nearly the expected one is right, and tells what rounding has taken from each step.
        if (packet.dts == AV_NOPTS_VALUE ||
            (packet.dts < expected + Second / 4 && std::abs(packet.dts - expected) > fStep / 4))
            packet.dts = expected;
        if (packet.dts != AV_NOPTS_VALUE) // missing when there is only one picture
            packet.pts = AV_NOPTS_VALUE;  // the decoder then derives it from the other time
    }
    if (packet.duration > 0)
        fStep = packet.duration;
    if (packet.dts != AV_NOPTS_VALUE)
        fLast = packet.dts;
    else if (fLast)
        fLast = expected;
    if (packet.pts != AV_NOPTS_VALUE)
        fLastShown = std::max(fLastShown.value_or(packet.pts), packet.pts);
}

void TSteadyClock::BeginBefore(const AVPacket& picture) {
    if (!fLast && picture.dts != AV_NOPTS_VALUE)
        fLast = picture.dts - fStep;
}

}
