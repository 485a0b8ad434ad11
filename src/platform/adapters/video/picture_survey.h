// Finds out when the pictures of a film are shown, without decoding them.
#pragma once

#include <optional>

#include "platform/adapters/video/packet_reader.h"

namespace pixolan {

// What the packets of a film tell about its pictures. All times are on the clock of the packets.
class TPictureSurvey {
public:
    // How many pictures may be stored after one that is shown later.
    static constexpr int MostOutOfOrder = 16;

    struct TKeyPicture {
        TMediaTime Time;
        TPacketReader::TPlace Place;
    };

    // Some packets only tell when their picture is decoded. `delay` is from then until it is shown.
    explicit TPictureSurvey(TMediaTime delay = 0) : fDelay(delay) {}

    // Ignores packets of other streams, and those that only help to decode others. `clock` is the state
    // before the packet.
    void Add(const AVPacket& packet, const AVStream& stream, const TSteadyClock& clock = TSteadyClock());
    // Adds the pictures that the decoder returns after the last packet, `step` apart.
    void AddHeldBack(int count, TMediaTime step);
    bool IsEmpty() const { return fTimes.empty(); }
    // Whether the pictures that were added so far have this rate.
    bool IsEvenSoFar(TRatio rate) const;
    // Returns the times since the first picture, in their order.
    std::vector<TMediaTime> TimesSince(TMediaTime first) const;
    // Returns the last place before `time` where decoding can begin, or nullptr.
    const TKeyPicture* KeyPictureBefore(TMediaTime time) const;

private:
    TMediaTime fDelay;
    std::vector<TMediaTime> fTimes;
    std::vector<TKeyPicture> fKeyPictures;
    // Where the last picture since a key picture begins, or -1 if no picture since then names its position.
    // The heads of the next key picture come after it, but may come before that picture's own position.
    std::optional<int64_t> fPositionBefore;
};

// Whether the film begins with an index of all its pictures, as most MP4 films do. Those that are cut into
// fragments have an index in each of them.
bool HasWholeIndex(const AVFormatContext& container, AVStream& stream);
// Whether the file ends before the last picture of its index, as after a download that broke off.
bool IsCutOff(const AVFormatContext& container, AVStream& stream);
// Returns when the pictures in the container's index are decoded.
std::vector<TMediaTime> IndexTimes(AVStream& stream);
// Whether the pictures are decoded at this constant rate. They are then shown at it, too.
bool IsIndexEven(AVStream& stream, TRatio rate);

}
