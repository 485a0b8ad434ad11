// Finds out when the pictures of a film are shown, without decoding them.
#pragma once

#include <optional>

#include "platform/adapters/video/ffmpeg.h"

namespace pixolan {

// What the packets of a film tell about its pictures. All times are on the container's clock.
class TPictureSurvey {
public:
    struct TKeyPicture {
        TMediaTime Time;
        int64_t Position; // in the file
        int64_t ClockShift;
    };

    // Returns when the picture of a packet is shown. Returns nothing for packets that only help to decode
    // others.
    static std::optional<TMediaTime> TimeOf(const AVPacket& packet, const AVStream& stream);

    // Packets of other streams are ignored. For `clockShift` see TSteadyClock.
    void Add(const AVPacket& packet, const AVStream& stream, int64_t clockShift = 0);
    bool IsEmpty() const { return fTimes.empty(); }
    // Returns the times since the first picture, in their order.
    std::vector<TMediaTime> TimesSince(TMediaTime first) const;
    // Returns the last place before `time` where decoding can begin, or nullptr.
    const TKeyPicture* KeyPictureBefore(TMediaTime time) const;

private:
    std::vector<TMediaTime> fTimes;
    std::vector<TKeyPicture> fKeyPictures;
};

// Whether the film begins with an index of all its pictures, as most MP4 films do. Those that are cut into
// fragments have an index in each of them.
bool HasWholeIndex(const AVFormatContext& container, AVStream& stream);
// Whether that index has a constant rate.
bool IsIndexEven(AVStream& stream, TRatio rate);

}
