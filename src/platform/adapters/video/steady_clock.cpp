#include "platform/adapters/video/steady_clock.h"

namespace pixolan {

void TSteadyClock::Restart(int64_t shift) {
    *this = {};
    fShift = fFormerShift = shift;
}

void TSteadyClock::Correct(AVPacket& packet, bool isPicture) {
    const auto follows = [&](int64_t shift) {
        const int64_t step = packet.dts + shift - fLast.value_or(packet.dts + shift);
        return step > -Second && step < LongestPause;
    };
    int64_t shift = fShift;
    if (packet.dts != AV_NOPTS_VALUE && isPicture) {
        if (!follows(fShift)) {
            fFormerShift = fShift;
            shift = fShift = *fLast + fStep - packet.dts;
        }
        const int64_t time = packet.dts + fShift;
        if (fLast && time > *fLast)
            fStep = time - *fLast;
        fLast = time;
    } else if (packet.dts != AV_NOPTS_VALUE && !follows(fShift)) {
        // The sound may jump a little earlier or later than the pictures.
        shift = follows(fFormerShift) ? fFormerShift : *fLast - packet.dts;
    }
    for (int64_t* stamp : {&packet.pts, &packet.dts})
        if (*stamp != AV_NOPTS_VALUE)
            *stamp += shift;
}

}
