/*
 * Converts between picture numbers and times, by arithmetic for a constant rate or else through a
 * rising table. The constructor that takes times chooses: it leaves `fTimes` empty if the rate
 * explains them all, and otherwise appends the film's end as one more entry.
 */
#include "platform/video/picture_times.h"

#include <algorithm>
#include <cmath>

namespace pixolan {

// A damaged film may have any rate.
static int64_t ToWhole(double number) {
    // Stays within int64_t, beyond which llround has no defined result.
    constexpr double Farthest = 1e18;
    return std::llround(std::clamp(number, -Farthest, Farthest));
}

TPictureTimes::TPictureTimes(std::vector<TMediaTime> times, TRatio rate, TMediaTime end)
    : TPictureTimes(rate, int64_t(times.size())) {
    constexpr TMediaTime Rounding = 2 * MediaMillisecond; // many containers have no finer times
    int64_t number = 0;
    // `TimeOf` still calculates by the rate here, as `fTimes` is empty. At 25 pictures per second,
    // 0, 41 and 80 ms pass.
    if (rate.IsPositive() && std::ranges::all_of(times, [&](TMediaTime time) {
            return std::abs(time - times[0] - TimeOf(number++)) <= Rounding;
        }))
        return;
    std::vector<TMediaTime> steps;
    for (size_t i = 1; i < times.size(); ++i)
        steps.push_back(times[i] - times[i - 1]);
    std::ranges::sort(steps);
    fShortestStep = steps.empty() ? MediaSecond : steps.front();
    // The median, so one long pause doesn't count: steps of 33, 33 and 100 ms give 33.
    const TMediaTime usual = steps.empty() ? MediaSecond : steps[steps.size() / 2];
    times.push_back(end > times.back() ? end : times.back() + usual);
    fTimes = std::move(times);
}

TMediaTime TPictureTimes::TimeOf(int64_t picture) const {
    return IsEven() ? ToWhole(double(picture) * MediaSecond / fRate.Value())
                    : fTimes[size_t(std::clamp<int64_t>(picture, 0, fCount))];
}

double TPictureTimes::Delay(int64_t picture) const {
    return IsEven() ? 1000 / fRate.Value() : double(TimeOf(picture + 1) - TimeOf(picture)) / MediaMillisecond;
}

int64_t TPictureTimes::PictureAt(TMediaTime time) const {
    // With pictures at 0, 40 and 100 ms the tolerance is 20 ms, so 85 ms already finds picture 2.
    return IsEven() ? ToWhole(double(time) * fRate.Value() / MediaSecond)
                    : std::ranges::upper_bound(fTimes, time + Tolerance()) - fTimes.begin() - 1;
}

}
