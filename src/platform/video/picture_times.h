// Tells which picture of a film is shown when.
#pragma once

#include "platform/video/media.h"

namespace pixolan {

class TPictureTimes {
public:
    // Pictures that follow each other at a constant rate.
    explicit TPictureTimes(TRatio rate = {}, int64_t count = 0) : fRate(rate), fCount(count) {}
    // Pictures with rising times of their own, as in films from phones and screen recorders. If they only
    // differ from the given rate by rounding, they get the exact times of that rate. Not all containers tell
    // when the last picture ends. `end` is 0 then, and it is shown as long as most others.
    TPictureTimes(std::vector<TMediaTime> times, TRatio rate, TMediaTime end = 0);

    bool IsEven() const { return fTimes.empty(); }
    int64_t Count() const { return fCount; }
    // Returns when a picture appears. The picture after the last one stands for the end of the film.
    TMediaTime TimeOf(int64_t picture) const;
    // Returns for how long a picture is shown, in milliseconds.
    double Delay(int64_t picture) const;
    // Returns the number of the picture that is shown at a time.
    int64_t PictureAt(TMediaTime time) const;
    // Returns by how much two times may differ that mean the same picture.
    TMediaTime Tolerance() const { return (IsEven() ? fRate.Period() : fShortestStep) / 2; }

private:
    TRatio fRate;
    int64_t fCount;
    std::vector<TMediaTime> fTimes; // also the film's end; empty for a constant rate
    TMediaTime fShortestStep = 0;
};

}
