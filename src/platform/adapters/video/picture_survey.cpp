/*
 * Gathers the times at which pictures are shown from a film's packets or its container's index,
 * without decoding. Add takes packets in the order of the file, so times are stored unsorted, and
 * TimesSince sorts a copy on request. For each key picture, Add also keeps the place where reading
 * must begin. The functions at the end only look at the index, to tell whether it is complete and
 * even.
 */
#include "platform/adapters/video/picture_survey.h"

#include <algorithm>

#include "platform/adapters/video/track.h"

namespace pixolan {

static bool ShowsPicture(const AVPacket& packet, const AVStream& stream) {
    // In VP8, this bit of the first byte tells whether a picture is shown. The size must be tested
    // before that byte is read.
    constexpr uint8_t IsShown = 0x10;
    return packet.stream_index == stream.index && packet.size > 0 && !(packet.flags & AV_PKT_FLAG_DISCARD) &&
           (stream.codecpar->codec_id != AV_CODEC_ID_VP8 || (packet.data[0] & IsShown));
}

void TPictureSurvey::Add(const AVPacket& packet, const AVStream& stream, const TSteadyClock& clock) {
    if (!ShowsPicture(packet, stream))
        return;
    std::optional<TMediaTime> time = ToMediaTime(packet.pts, stream.time_base);
    if (const auto decoded = ToMediaTime(packet.dts, stream.time_base); !time && decoded)
        time = *decoded + fDelay;
    if (!time)
        return;
    fTimes.push_back(*time);
    if (!(packet.flags & AV_PKT_FLAG_KEY)) {
        fPositionBefore = std::max(fPositionBefore.value_or(packet.pos), packet.pos);
        return;
    }
    // After pictures at 500 and 700, a key picture at 720 gets the place 700, so that its heads
    // are read too. Directly after another key picture, it gets its own position.
    const int64_t position = fPositionBefore.value_or(packet.pos);
    if (position >= 0)
        fKeyPictures.push_back({*time, {position, clock}});
    fPositionBefore.reset();
}

void TPictureSurvey::AddHeldBack(int count, TMediaTime step) {
    // Each step starts from the time just appended: 400 with a step of 40 gives 440, then 480.
    for (; count > 0 && !fTimes.empty(); --count)
        fTimes.push_back(fTimes.back() + step);
}

bool TPictureSurvey::IsEvenSoFar(TRatio rate) const {
    // Pictures that are shown between the last ones may still follow.
    std::vector<TMediaTime> times = TimesSince(0);
    times.resize(times.size() - std::min<size_t>(times.size(), MostOutOfOrder));
    return TPictureTimes(std::move(times), rate).IsEven();
}

std::vector<TMediaTime> TPictureSurvey::TimesSince(TMediaTime first) const {
    // Equal times count once: with `first` at 40, the times 0, 40, 40 and 80 become 0 and 40.
    std::vector<TMediaTime> sorted = fTimes, times;
    std::ranges::sort(sorted);
    for (const TMediaTime time : sorted)
        // Pictures before the first one can't be decoded.
        if (time >= first && (times.empty() || time - first > times.back()))
            times.push_back(time - first);
    return times;
}

const TPictureSurvey::TKeyPicture* TPictureSurvey::KeyPictureBefore(TMediaTime time) const {
    // The search needs key pictures in ascending order of time. One exactly at `time` is found,
    // too.
    const auto next = std::ranges::upper_bound(fKeyPictures, time, {}, &TKeyPicture::Time);
    return next == fKeyPictures.begin() ? nullptr : &*std::prev(next);
}

bool HasWholeIndex(const AVFormatContext& container, AVStream& stream) {
    const int count = avformat_index_get_entries_count(&stream);
    return container.iformat == av_find_input_format("mp4") && count > 0 && count <= stream.nb_frames &&
           stream.codecpar->codec_id != AV_CODEC_ID_VP8; // only its data tells which pictures are shown
}

bool IsCutOff(const AVFormatContext& container, AVStream& stream) {
    const AVIndexEntry* last =
        avformat_index_get_entry(&stream, avformat_index_get_entries_count(&stream) - 1);
    // An AVI entry at 1000 with 500 bytes ends at 1508, because its position is that of the
    // chunk's header.
    const int header = container.iformat == av_find_input_format("avi") ? ChunkHeader : 0;
    return last && last->pos + header + last->size > avio_size(container.pb);
}

std::vector<TMediaTime> IndexTimes(AVStream& stream) {
    std::vector<TMediaTime> times;
    for (int i = 0; i < avformat_index_get_entries_count(&stream); ++i)
        if (const AVIndexEntry& entry = *avformat_index_get_entry(&stream, i);
            !(entry.flags & AVINDEX_DISCARD_FRAME))
            times.push_back(ToMediaTime(entry.timestamp, stream.time_base).value_or(0));
    return times;
}

bool IsIndexEven(AVStream& stream, TRatio rate) {
    return TPictureTimes(IndexTimes(stream), rate).IsEven();
}

}
