#include "platform/adapters/video/picture_counter.h"

#include <algorithm>
#include <numeric>

#include <QScopeGuard>

#include "platform/adapters/video/field_pairs.h"
#include "platform/adapters/video/track.h"
#include "platform/files/streams.h"

namespace pixolan {

namespace {

// A film without an index of its pictures is read once to count them, unless it is larger than this. One with
// a constant rate can also be counted by its duration. Sizes are compared, and not times, so that a busy
// machine gives the same answer as a quiet one.
constexpr int64_t LargestCounted = int64_t(128) << 20, LargestUnevenCounted = int64_t(2) << 30;
// This much of a film shows whether its rate is constant.
constexpr int64_t BytesForEstimate = 16 << 20;
// This much of a film holds some pictures, whatever its bit rate.
constexpr int64_t BytesWithPictures = 4 << 20;

// A film's bytes, which end when the user calls the search off. The library may read for long before it
// returns, as a damaged disk can leave a hole of any size.
class TSearchedBytes final : public TStream {
public:
    using TGoesOn = std::function<bool(int percent)>;

    TSearchedBytes(TStream& file, const TGoesOn& goesOn) : fFile(file), fGoesOn(goesOn) {}

    bool IsCalledOff() const { return fIsCalledOff; }
    // Lets the bytes end at a position. `reportsProgress` is for reading the film from its beginning to
    // there.
    void EndAt(int64_t position, bool reportsProgress) {
        fEnd = position;
        fReportsProgress = reportsProgress;
    }

    int64_t Read(void* buffer, int64_t count) override {
        Report();
        const int64_t left = fIsCalledOff ? 0 : fEnd - Position();
        return left > 0 ? fFile.Read(buffer, std::min(count, left)) : 0;
    }
    int64_t Write(const void*, int64_t) override { return 0; }
    int64_t Position() const override { return fFile.Position(); }
    void SetPosition(int64_t position) override { fFile.SetPosition(position); }
    int64_t Size() const override { return fFile.Size(); }

private:
    void Report() {
        constexpr TMediaTime BetweenReports = MediaSecond / 20;
        if (!fGoesOn || fIsCalledOff || (fReported && SystemMediaTime() - *fReported <= BetweenReports))
            return;
        const double part = fReportsProgress ? double(Position()) / double(Size()) : 0;
        fIsCalledOff = !fGoesOn(int(std::min(part * 100, 100.)));
        fReported = SystemMediaTime();
    }

    TStream& fFile;
    const TGoesOn& fGoesOn;
    int64_t fEnd = INT64_MAX;
    bool fReportsProgress = false, fIsCalledOff = false;
    std::optional<TMediaTime> fReported;
};

class TPictureCounter {
public:
    TPictureCounter(const TPacketReader& film, TSearchedBytes& file, const TStreamFormat& format,
                    TMediaTime delay)
        : fFile(file), fBytes(AccessStream(file, false)), fPackets(film.Containers()),
          fMayBeJoined(film.MayConsistOfSeveral()), fFormat(format),
          fDelay(film.TellsOnlyDecoding() ? 0 : delay),
          fHeldBack(film.TellsOnlyDecoding() && delay > 0 ? film.Pictures().codecpar->video_delay : 0) {
        fPackets.FollowPictures(film);
        file.SetPosition(0); // where the library takes it to be
    }

    TPictureSurvey ReadIndex();
    TPictureSurvey ReadThrough();

private:
    struct TPlace {
        int64_t Position, Time; // bytes, and the container's own units
        bool RepeatsFields = false;
    };

    bool HasFieldPairs();
    bool Open() { return avio_seek(fBytes.get(), 0, SEEK_SET) >= 0 && fPackets.Open(*fBytes); }
    std::optional<TPlace> PlaceAfter(int64_t position);
    bool Changes(const TPlace& from, const TPlace& to);
    bool ChangesOnTheWay();

    TSearchedBytes& fFile;
    TByteAccess fBytes;
    TPacketReader fPackets;
    bool fMayBeJoined;
    const TStreamFormat& fFormat;
    // If packets only tell when the decoder takes a picture, it returns an earlier one at that time, and the
    // last ones at the end.
    TMediaTime fDelay;
    int fHeldBack;
};

// Whether fields are packets of their own in an MP4 film with an uneven rate. Fields follow each other sooner
// than whole pictures do, so only the packets around the shortest step are read. Copying programs may give a
// packet the time of another one nearby.
bool TPictureCounter::HasFieldPairs() {
    constexpr TMediaTime ShortestField = 4 * MediaMillisecond; // copying programs may put packets nearer
    constexpr int Around = 8;
    AVStream& stream = fPackets.Pictures();
    if (stream.codecpar->codec_id != AV_CODEC_ID_H264)
        return false;
    const int count = avformat_index_get_entries_count(&stream);
    const auto entry = [&](int i) { return avformat_index_get_entry(&stream, i); };
    TMediaTime shortest = MediaSecond;
    int soonest = 1;
    for (int i = 1; i < count; ++i) {
        const int64_t step = entry(i)->timestamp - entry(i - 1)->timestamp;
        const TMediaTime time = ToMediaTime(step, stream.time_base).value_or(0);
        if (time >= ShortestField && time < shortest) {
            shortest = time;
            soonest = i;
        }
    }
    TFieldPairs fields(stream);
    for (int i = std::max(soonest - Around, 0); i < std::min(soonest + Around, count); ++i) {
        TOwned<AVPacket> packet(av_packet_alloc());
        avio_seek(fBytes.get(), entry(i)->pos, SEEK_SET);
        av_get_packet(fBytes.get(), packet.get(), entry(i)->size);
        packet->stream_index = stream.index;
        fields.Join(std::move(packet));
    }
    return fields.HasAny();
}

// Reads the index of an MP4 film, but not its pictures. Only their heads tell which of them are fields. If
// the index has a constant rate, only its end is read: a film that was cut without encoding it again may lack
// some pictures between its last ones.
TPictureSurvey TPictureCounter::ReadIndex() {
    TPictureSurvey survey(fDelay);
    // A part of the header isn't enough.
    if (!fPackets.OpenHeader(*fBytes, {}, AVFMT_FLAG_NOPARSE | AVFMT_FLAG_NOFILLIN) || fBytes->error < 0 ||
        fFile.IsCalledOff())
        return survey;
    AVStream& pictures = fPackets.Pictures();
    for (AVStream* stream : std::span(fPackets.Container()->streams, fPackets.Container()->nb_streams))
        stream->discard = stream == &pictures ? AVDISCARD_DEFAULT : AVDISCARD_ALL;
    if (!IsCutOff(*fPackets.Container(), pictures) && IsIndexEven(pictures, fFormat.FrameRate)) {
        const int entry = avformat_index_get_entries_count(&pictures) - TPictureSurvey::MostOutOfOrder;
        fPackets.JumpTo(pictures.index, avformat_index_get_entry(&pictures, std::max(entry, 0))->timestamp);
    }
    ReadOnlyHeads(*fBytes);
    const bool hasFieldPairs = HasFieldPairs();
    if (!hasFieldPairs)
        SkipInsteadOfReading(*fBytes);
    TFieldPairs fields(fPackets.Pictures());
    while (TOwned<AVPacket> packet = fPackets.Next()) {
        if (hasFieldPairs)
            packet = fields.Join(std::move(packet));
        if (packet)
            survey.Add(*packet, fPackets.Pictures());
    }
    survey.AddHeldBack(fHeldBack, fFormat.FrameRate.Period());
    return survey;
}

// Returns the place of the next picture after a byte, or nothing at the end of the film and in a hole.
std::optional<TPictureCounter::TPlace> TPictureCounter::PlaceAfter(int64_t position) {
    // Films on DVDs turn 24 pictures a second into 60 fields: every other picture is shown for three of them.
    const AVStream& pictures = fPackets.Pictures();
    const bool mayRepeatFields =
        pictures.codecpar->codec_id == AV_CODEC_ID_MPEG2VIDEO && fFile.Size() <= LargestUnevenCounted;
    const TMediaTime longest = fFormat.FrameRate.Period() * 5 / 4;
    fFile.EndAt(position + BytesWithPictures, false);
    const TOwned<AVPacket> packet(av_packet_alloc());
    AVFormatContext* container = fPackets.Container();
    if (av_seek_frame(container, -1, position, AVSEEK_FLAG_BYTE) < 0)
        return std::nullopt;
    std::optional<TPlace> place;
    for (int left = mayRepeatFields ? 6 : 1; left > 0 && av_read_frame(container, packet.get()) >= 0;
         av_packet_unref(packet.get())) {
        if (packet->stream_index != pictures.index || packet->dts == AV_NOPTS_VALUE)
            continue;
        if (!place)
            place = TPlace{position, packet->dts};
        place->RepeatsFields |=
            mayRepeatFields && ToMediaTime(packet->duration, pictures.time_base).value_or(0) > longest;
        --left;
    }
    return place;
}

// Whether the clock jumps between two places, as it does between recordings that were joined, or pictures
// begin to repeat fields. A part of the film is only overlooked if it is much shorter than the others.
bool TPictureCounter::Changes(const TPlace& from, const TPlace& to) {
    constexpr int64_t FewBytes = 1 << 19;
    constexpr int Parts = 32;
    const int64_t bytes = to.Position - from.Position, time = to.Time - from.Time;
    const bool mayPause = time <= TSteadyClock::LongestPause;
    if (to.RepeatsFields)
        return true;
    if (time < 0 || bytes < FewBytes)
        return time < 0 || !mayPause;
    if (mayPause && bytes <= fFile.Size() / Parts)
        return false;
    const std::optional<TPlace> middle = PlaceAfter(std::midpoint(from.Position, to.Position));
    // The clock can't be followed through a hole, and searching one again and again would take minutes.
    return !middle || Changes(from, *middle) || Changes(*middle, to);
}

// Whether the film may consist of several recordings or have several rates, so that its duration doesn't tell
// how many pictures it has. With a hole at its beginning or end, that can't be told without reading it.
bool TPictureCounter::ChangesOnTheWay() {
    if (!Open())
        return false;
    const std::optional<TPlace> first = PlaceAfter(0), last = PlaceAfter(fFile.Size() - BytesWithPictures);
    return !first || !last || Changes(*first, *last);
}

// Reads all packets of the film. Returns an empty survey if the film is too large, or if its rate is constant
// so that its duration tells the count.
TPictureSurvey TPictureCounter::ReadThrough() {
    TPictureSurvey survey(fDelay);
    const int64_t size = fFile.Size();
    bool isDecided = size <= LargestCounted || (fMayBeJoined && ChangesOnTheWay());
    fFile.EndAt(size, true);
    if (!Open())
        return survey;
    const bool toldOnlyDecoding = fPackets.TellsOnlyDecoding();
    TFieldPairs fields(fPackets.Pictures());
    for (;;) {
        TSteadyClock clock = fPackets.Clock();
        TOwned<AVPacket> packet = fPackets.Next();
        // The first picture without a time of its own may come late, but decides how all times are told.
        if (!toldOnlyDecoding && fPackets.TellsOnlyDecoding())
            return TPictureCounter(fPackets, fFile, fFormat, fDelay).ReadThrough();
        if (!packet) {
            survey.AddHeldBack(fHeldBack, fFormat.FrameRate.Period());
            return survey;
        }
        clock.BeginBefore(*packet);
        if (packet = fields.Join(std::move(packet)); packet)
            survey.Add(*packet, fPackets.Pictures(), clock);
        if (isDecided || avio_tell(fBytes.get()) < BytesForEstimate)
            continue;
        isDecided = true;
        if (size > LargestUnevenCounted || survey.IsEvenSoFar(fFormat.FrameRate))
            return TPictureSurvey();
    }
}

// Whether the times of all pictures can be found in the packets. Films in other containers have a constant
// rate by design.
bool HasOwnTimes(const TPacketReader& film) {
    constexpr std::array Containers{"mp4", "matroska", "flv", "asf"};
    return film.MayConsistOfSeveral() ||
           std::ranges::any_of(Containers, [&](const char* name) { return film.Is(name); });
}

}

std::optional<TPictureSurvey> SurveyPictures(const TPacketReader& film, TStream& file,
                                             const TStreamFormat& format, TMediaTime delay,
                                             const TSearchedBytes::TGoesOn& goesOn) {
    if (!HasOwnTimes(film))
        return TPictureSurvey();
    const QScopeGuard goBack([&file, position = file.Position()] { file.SetPosition(position); });
    TSearchedBytes bytes(file, goesOn);
    TPictureCounter counter(film, bytes, format, delay);
    TPictureSurvey survey =
        HasWholeIndex(*film.Container(), film.Pictures()) ? counter.ReadIndex() : counter.ReadThrough();
    return bytes.IsCalledOff() ? std::nullopt : std::optional(std::move(survey));
}

}
