// Reads a film in order, and finds the picture of any moment.
#include <algorithm>
#include <atomic>
#include <cmath>
#include <functional>
#include <numeric>

#include <QScopeGuard>
#include <QUrl>
#include <QtEndian>

#include "platform/adapters/video/field_pairs.h"
#include "platform/adapters/video/picture_counter.h"
#include "platform/adapters/video/track.h"
#include "platform/files/files.h"

namespace pixolan {

namespace {

// A picture this near ahead is reached sooner by decoding than by a jump.
constexpr TMediaTime NearAhead = MediaSecond / 2;
// A picture counts as missing if decoding from this long before it doesn't reach it.
constexpr TMediaTime FarthestBack = 10 * MediaSecond;
constexpr int MostPacketsBeforeAPicture = 600;
// The largest film that is downloaded as a whole before it is played.
constexpr int64_t LargestFetchedFilm = int64_t(2) << 30;
// How long a server may be silent.
constexpr TMediaTime LongestSilence = 15 * MediaSecond;

bool IsUsable(const AVStream& stream) {
    const AVCodecParameters& codec = *stream.codecpar;
    if (codec.codec_type == AVMEDIA_TYPE_AUDIO)
        return codec.sample_rate > 0 && codec.sample_rate <= 768'000 && codec.ch_layout.nb_channels > 0 &&
               codec.ch_layout.nb_channels <= 64;
    return codec.codec_type == AVMEDIA_TYPE_VIDEO && !(stream.disposition & AV_DISPOSITION_ATTACHED_PIC) &&
           codec.width > 0 && codec.height > 0 && int64_t(codec.width) * codec.height <= MostPixels;
}

// Whether the index of an MP4 film comes after its pictures. `head` is the beginning of the film.
bool HasIndexBehindPictures(std::span<const uint8_t> head) {
    constexpr uint32_t SmallestBox = 8;
    for (size_t box = 0; box + SmallestBox <= head.size();) {
        const QByteArrayView type(&head[box + 4], 4);
        const auto size = qFromBigEndian<uint32_t>(&head[box]);
        if (type == "mdat" || type == "moov" || size < SmallestBox)
            return type == "mdat";
        box += size;
    }
    return false;
}

class TFilmReader final : public IFilm {
public:
    using TGoesOn = std::function<bool(int percent)>;

    explicit TFilmReader(TContainers containers) : fPackets(containers) {}
    ~TFilmReader() override;

    bool Open(std::unique_ptr<TStream> stream);
    bool Open(const QUrl& url, const std::atomic<bool>& isGivenUp);

    const std::vector<TMediaStream>& Streams() const override { return fStreams; }
    bool Use(int stream, TStreamUse use) override;
    TReadResult Read(TMediaSample& sample) override;
    TMediaTime Duration() override;
    bool Seek(TMediaTime time) override;
    void Interrupt() override { fInterrupted = true; }
    void ReadOn() override;
    TMediaTime Origin() const override { return fOrigin; }
    TMediaTime ClaimedDuration() const override;
    const TPictureTimes& PictureTimes(const TGoesOn& goesOn) override;

private:
    AVIOInterruptCB InterruptCallback();
    bool IsServerSilent();
    bool HasBrokenOff();
    bool MustBeFetched();
    bool FetchWhole();
    bool Survey();
    void FindOrigin();
    TMediaTime MeasureDuration();
    std::vector<TMediaTime> TimesInIndex() const;
    std::optional<TMediaTime> LastPacketTime();

    TRatio FrameRate() const { return fStreams[size_t(std::max(fMain, 0))].Format.FrameRate; }
    TMediaTime FrameTime() const { return FrameRate().Period(); }
    AVStream& MainStream() const { return fPackets.Pictures(); }
    TPictureTimes CountPictures(const TGoesOn& goesOn);
    bool IsSoonAfter(TMediaTime last, TMediaTime time) const;

    TOwned<AVPacket> NextPacket();
    bool Fill();
    void ForgetFailure();
    void Forget(bool atBeginning);
    bool Rewind();
    bool Jump(TMediaTime time);
    std::optional<TMediaTime> NextPictureTime();
    bool DecodeUpTo(TMediaTime time, std::optional<TMediaSample> shown);
    bool ReadsOnlyPictures() const;

    std::atomic<bool> fInterrupted = false;
    bool fIsCutOff = false;                        // the connection was lost
    const std::atomic<bool>* fIsGivenUp = nullptr; // only while an address is opened
    int64_t fBytesHeard = 0;
    TMediaTime fLastAsked = 0, fSilentSince = 0;
    std::unique_ptr<TStream> fStream;
    TByteAccess fBytes{nullptr, nullptr};
    TPacketReader fPackets; // must be closed before the bytes

    std::vector<TMediaStream> fStreams;
    std::vector<TTrack> fTracks;
    int fMain = -1; // the stream from whose first picture times are counted
    TMediaTime fOrigin = 0;
    bool fHidesKeys = false;       // see TTrack
    TMediaTime fDecodingDelay = 0; // from decoding a picture to showing it
    std::optional<TMediaTime> fDuration;
    std::vector<TMediaTime> fUnevenTimes; // of a copied AVI film
    TPictureTimes fTimes;                 // without a count until somebody asks for it
    TPictureSurvey fSurvey; // only of a film that may consist of several, and only if it was read through

    std::deque<TOwned<AVPacket>> fReadAhead;
    std::deque<TMediaSample> fSamples;
    std::optional<TMediaSample> fLastPicture; // the last one that was returned
    TMediaTime fSoundFrom = 0;
    bool fAtBeginning = true;
    std::optional<TMediaTime> fReached; // the latest time since the last jump, on the container's clock
    std::optional<TReadResult> fEnd;
};

TFilmReader::~TFilmReader() {
    fPackets.Close();
    // While a connection is closed, it still calls the interrupt callback, which must not use it any more.
    const TByteAccess closing = std::move(fBytes);
}

// Must be called regularly while a caller waits for the server, as a gap between two calls doesn't count as
// silence.
bool TFilmReader::IsServerSilent() {
    const TMediaTime now = SystemMediaTime();
    const int64_t bytes = fBytes ? fBytes->bytes_read : 0;
    if (std::exchange(fBytesHeard, bytes) != bytes || now - fLastAsked > MediaSecond)
        fSilentSince = now;
    const bool isSilent = now - fSilentSince > LongestSilence;
    fLastAsked = isSilent ? 0 : now; // the next call gives the server another chance
    return isSilent;
}

AVIOInterruptCB TFilmReader::InterruptCallback() {
    const auto shouldStop = [](void* opaque) -> int {
        auto* self = static_cast<TFilmReader*>(opaque);
        const int error = self->fBytes ? self->fBytes->error : 0;
        // The result is kept, as some containers try to go on at other places, and would wait as long at
        // each. A lost connection also reports its error only once, and then seems to have reached the end.
        self->fIsCutOff |=
            self->IsServerSilent() || error == AVERROR(ETIMEDOUT) || error == AVERROR(ECONNRESET);
        return self->fIsCutOff || self->fInterrupted || (self->fIsGivenUp && *self->fIsGivenUp);
    };
    return {shouldStop, this};
}

// Whether the film ended too early. A server that doesn't tell a film's length ends it by closing the
// connection, which the library may take for an error. A lost connection looks the same, but most films say
// how long they are.
bool TFilmReader::HasBrokenOff() {
    const int error = fBytes->error;
    const bool isEnd = error >= 0 || error == AVERROR_EOF;
    if (fStream || avio_size(fBytes.get()) >= 0 || !(isEnd || error == AVERROR(EIO)))
        return !isEnd;
    return fReached && *fReached - fOrigin + MediaSecond + 2 * FrameTime() < Duration();
}

bool TFilmReader::Open(std::unique_ptr<TStream> stream) {
    fStream = std::move(stream);
    fBytes = AccessStream(*fStream, false);
    return fBytes && Survey();
}

bool TFilmReader::Open(const QUrl& url, const std::atomic<bool>& isGivenUp) {
    if (url.scheme() != "http" && url.scheme() != "https")
        return false;
    fIsGivenUp = &isGivenUp;
    const QScopeGuard forget([this] { fIsGivenUp = nullptr; });
    const QByteArray authorities = qgetenv("SSL_CERT_FILE");
    TOptions options;
    options.Set("protocol_whitelist", "http,https,tcp,tls");
    options.Set("tls_verify", "1");
    options.Set("ca_file",
                authorities.isEmpty() ? "/etc/ssl/certs/ca-certificates.crt" : authorities.constData());
    // Servers close the connection when a film is paused for a minute, and some send it in pieces. A lost
    // connection is replaced at once, but again only if the new one has delivered something.
    options.Set("reconnect", "1");
    options.Set("reconnect_delay_max", "0");
    const AVIOInterruptCB interrupt = InterruptCallback();
    AVIOContext* bytes = nullptr;
    if (avio_open2(&bytes, url.toEncoded().constData(), AVIO_FLAG_READ, &interrupt, &options) < 0)
        return false;
    fBytes = {bytes, [](AVIOContext* connection) { avio_close(connection); }};
    return (!MustBeFetched() || FetchWhole()) && Survey();
}

// Whether the film must be downloaded as a whole: its index comes last, and the server can't go back to the
// pictures.
bool TFilmReader::MustBeFetched() {
    if (fBytes->seekable & AVIO_SEEKABLE_NORMAL)
        return false;
    std::array<uint8_t, 4096> head;
    const int count = avio_read(fBytes.get(), head.data(), int(head.size()));
    // These bytes are still in the connection's buffer.
    avio_seek(fBytes.get(), 0, SEEK_SET);
    return HasIndexBehindPictures(std::span(head).first(size_t(std::max(count, 0))));
}

bool TFilmReader::FetchWhole() try {
    if (avio_size(fBytes.get()) > LargestFetchedFilm)
        return false;
    auto film = std::make_unique<TTemporaryFile>();
    film->Unlink();
    std::vector<uint8_t> block(64 << 10);
    for (int count; (count = avio_read(fBytes.get(), block.data(), int(block.size()))) > 0;) {
        film->WriteBuffer(block.data(), count);
        if (film->Size() > LargestFetchedFilm)
            return false;
    }
    if (HasBrokenOff())
        return false;
    film->SetPosition(0);
    fStream = std::move(film);
    fBytes = AccessStream(*fStream, false);
    return fBytes != nullptr;
} catch (const std::exception&) {
    return false;
}

bool TFilmReader::Survey() {
    if (!fPackets.Open(*fBytes, InterruptCallback()))
        return false;
    if (fIsCutOff) {
        // The server may only have refused the film's end, so the second attempt doesn't read it.
        ForgetFailure();
        if (avio_seek(fBytes.get(), 0, SEEK_SET) >= 0 && !fPackets.Open(*fBytes, InterruptCallback(), false))
            return false;
    }
    AVFormatContext& container = *fPackets.Container();
    for (AVStream* stream : std::span(container.streams, container.nb_streams)) {
        if (!IsUsable(*stream))
            continue;
        const bool sound = stream->codecpar->codec_type == AVMEDIA_TYPE_AUDIO;
        fStreams.push_back({sound ? TStreamKind::Sound : TStreamKind::Pictures, stream->id,
                            DescribeStream(container, *stream)});
        fTracks.emplace_back(int(fTracks.size()), *stream, fStreams.back().Format);
    }
    fMain = FirstStream(TStreamKind::Pictures);
    if (fStreams.empty())
        return false;
    if (fMain >= 0)
        fPackets.FollowPictures(fTracks[size_t(fMain)].ContainerIndex());
    fTimes = TPictureTimes(FrameRate());
    FindOrigin();
    return true;
}

// Decodes the first picture, as only the decoder knows its time. The packets are kept, as not every source
// can go back.
void TFilmReader::FindOrigin() {
    fOrigin = ToMediaTime(fPackets.Container()->start_time, {1, AV_TIME_BASE}).value_or(0);
    if (fMain < 0)
        return;
    const AVStream& stream = MainStream();
    TTrack probe(fMain, stream, fStreams[size_t(fMain)].Format);
    if (!probe.SetUse(TStreamUse::Decoded, true))
        return;
    std::deque<TOwned<AVPacket>> packets;
    std::deque<TMediaSample> pictures;
    std::optional<TMediaTime> firstDecoded;
    bool hasEnded = false;
    while (pictures.empty() && packets.size() < MostPacketsBeforeAPicture) {
        TOwned<AVPacket> packet = NextPacket();
        if (!packet) {
            hasEnded = true;
            probe.Take(nullptr, pictures);
            break;
        }
        if (packet->stream_index == stream.index) {
            if (!firstDecoded)
                firstDecoded = ToMediaTime(packet->dts, stream.time_base);
            probe.Take(packet.get(), pictures);
        }
        packets.push_back(std::move(packet));
    }
    fHidesKeys = probe.HidesKeys();
    // An AVI film names its rate, which the library guesses wrongly when there are only a few pictures.
    const AVRational step = fPackets.Is("avi") ? AVRational{FrameRate().Denominator, FrameRate().Numerator}
                                               : av_inv_q(stream.r_frame_rate);
    // MP4 and AVI films count their packets, also if two of them are the fields of one picture.
    if (TFieldPairs fields(stream); fPackets.Is("mp4") || fPackets.Is("avi")) {
        for (const TOwned<AVPacket>& packet : packets)
            fields.Join(TOwned<AVPacket>(av_packet_clone(packet.get())));
        if (const AVRational pair = av_mul_q(step, {2, 1}); fields.HasAny())
            fStreams[size_t(fMain)].Format.FrameRate = {pair.den, pair.num};
        fTimes = TPictureTimes(FrameRate());
    }
    fReadAhead = std::move(packets);
    if (pictures.empty())
        return;
    fOrigin = pictures.front().Time;
    fDecodingDelay = ToMediaTime(stream.codecpar->video_delay, step).value_or(0);
    // A film of very few pictures ends before the decoder has got as many as it waits for.
    if (hasEnded)
        fDecodingDelay = fOrigin - firstDecoded.value_or(fOrigin);
}

bool TFilmReader::Use(int stream, TStreamUse use) {
    return size_t(stream) < fTracks.size() && fTracks[size_t(stream)].SetUse(use);
}

TOwned<AVPacket> TFilmReader::NextPacket() {
    if (!fReadAhead.empty()) {
        TOwned<AVPacket> packet = std::move(fReadAhead.front());
        fReadAhead.pop_front();
        return packet;
    }
    TOwned<AVPacket> packet = fPackets.Container() ? fPackets.Next() : nullptr;
    if (packet)
        fReached =
            std::max(fReached, ToMediaTime(packet->pts != AV_NOPTS_VALUE ? packet->pts : packet->dts,
                                           fPackets.Container()->streams[packet->stream_index]->time_base));
    return packet;
}

// Reads and decodes one packet. Returns false when the film had already ended.
bool TFilmReader::Fill() {
    if (fEnd)
        return false;
    fAtBeginning = false;
    const size_t old = fSamples.size();
    const TOwned<AVPacket> packet = NextPacket();
    if (!packet && fInterrupted) {
        // The decoders don't get an end, as more packets may come. But one packet is lost, so the next
        // pictures can't be reached by decoding on.
        fLastPicture.reset();
        fEnd = TReadResult::Error;
        return true;
    }
    for (TTrack& track : fTracks)
        if (!packet || packet->stream_index == track.ContainerIndex())
            track.Take(packet.get(), fSamples);
    for (size_t i = old; i < fSamples.size(); ++i)
        fSamples[i].Time -= fOrigin;
    if (!packet)
        fEnd = !fPackets.Container() || HasBrokenOff() ? TReadResult::Error : TReadResult::End;
    return true;
}

TReadResult TFilmReader::Read(TMediaSample& sample) {
    for (;;) {
        while (fSamples.empty())
            if (!Fill())
                return *fEnd;
        sample = std::move(fSamples.front());
        fSamples.pop_front();
        if (sample.Stream == fMain && sample.Picture)
            fLastPicture = sample;
        if (sample.Sound.Rate == 0 || fSoundFrom <= 0 || sample.Time >= fSoundFrom)
            return TReadResult::Sample;
        if (fSoundFrom - sample.Time < sample.Sound.TimeOf(sample.Bytes.size())) {
            sample.Bytes.remove(0, sample.Sound.BytesOf(fSoundFrom - sample.Time));
            sample.Time = fSoundFrom;
            return TReadResult::Sample;
        }
    }
}

// The connection keeps the error of a failed jump, although it can still be read. A connection that is really
// broken fails again.
void TFilmReader::ForgetFailure() {
    fIsCutOff = false;
    fBytes->error = 0;
    fBytes->eof_reached = 0;
    fEnd.reset();
}

void TFilmReader::ReadOn() {
    if (fInterrupted.exchange(false) && fEnd == TReadResult::Error)
        ForgetFailure();
}

void TFilmReader::Forget(bool atBeginning) {
    fReadAhead.clear();
    fSamples.clear();
    fLastPicture.reset();
    fReached.reset();
    ForgetFailure();
    fAtBeginning = atBeginning;
    for (TTrack& track : fTracks)
        track.Restart(atBeginning, fPackets.HasDoubtfulKeys());
}

// Opens the film again, as a jump doesn't reach the very first packet in every container.
bool TFilmReader::Rewind() {
    if (fAtBeginning)
        return true;
    if (avio_seek(fBytes.get(), 0, SEEK_SET) < 0)
        return false;
    Forget(true);
    if (!fPackets.Open(*fBytes, InterruptCallback()) ||
        fTracks.back().ContainerIndex() >= int(fPackets.Container()->nb_streams))
        fPackets.Close();
    return fPackets.Container() != nullptr;
}

// Jumps to a place before `time`, as far as the container knows.
bool TFilmReader::Jump(TMediaTime time) {
    if (!fPackets.Container())
        return false;
    bool jumped = false;
    if (!fSurvey.IsEmpty()) {
        const auto* key = fSurvey.KeyPictureBefore(fOrigin + time);
        jumped = key && fPackets.JumpTo(key->Place);
    } else {
        const int index = fTracks[size_t(std::max(fMain, 0))].ContainerIndex();
        const AVRational unit = fPackets.Container()->streams[index]->time_base;
        jumped = fPackets.JumpTo(index, av_rescale_q(fOrigin + time, MediaUnit, unit));
    }
    Forget(false);
    return jumped;
}

TMediaTime TFilmReader::ClaimedDuration() const {
    const AVFormatContext* container = fPackets.Container();
    const bool isGuessed =
        !container || (fMain >= 0 && container->duration_estimation_method == AVFMT_DURATION_FROM_BITRATE);
    return isGuessed
               ? 0
               : std::max<TMediaTime>(ToMediaTime(container->duration, {1, AV_TIME_BASE}).value_or(0), 0);
}

// The duration that a container names is wrong by one or two pictures, and by more when the file was cut off.
TMediaTime TFilmReader::MeasureDuration() {
    // Over a network, measuring would take longer than anybody waits for a film to open.
    if (fMain < 0 || !fStream || !(fBytes->seekable & AVIO_SEEKABLE_NORMAL))
        return ClaimedDuration();
    const TMediaTime claimed = ToMediaTime(fPackets.Container()->duration, {1, AV_TIME_BASE}).value_or(0);
    const TMediaTime frameTime = FrameTime();
    const TMediaTime resume = fLastPicture ? fLastPicture->Time + frameTime : fSoundFrom;
    const auto indexSize = [&] {
        return fPackets.Is("avi") ? avformat_index_get_entries_count(&MainStream()) : 0;
    };
    // An AVI film that lacks its index has the rate of its beginning, though the rest may have a higher one.
    const bool countedTicks = CountsTicks(MainStream());
    std::optional<TMediaTime> last;
    bool whole = false;
    for (TMediaTime back = MediaSecond; !last && !whole; back *= 8) {
        const int known = indexSize();
        whole = back >= claimed;
        if (whole ? Rewind() : Jump(claimed - back))
            last = LastPacketTime();
        // The library makes an index for an AVI film without one, but with wrong times after a jump.
        if (!whole && indexSize() > known) {
            last.reset();
            back = claimed;
        }
    }
    if (whole && indexSize() > 0)
        fPackets.KeepIndex();
    Forget(false);
    const TRatio rate = FrameRate();
    const AVRational fieldRate = av_mul_q({rate.Numerator, rate.Denominator}, {2, 1});
    if (Rewind() && fPackets.Is("avi") && (countedTicks || CountsTicks(MainStream())) &&
        !IsIndexEven(MainStream(), rate) &&
        !IsIndexEven(MainStream(), {fieldRate.num, fieldRate.den})) // the index may count fields
        fUnevenTimes = TimesInIndex();
    if (resume > 0)
        Seek(resume);
    // The first picture may consist of two fields, and is shown when the second one is decoded.
    if (!last || *last <= fOrigin - frameTime || frameTime == 0)
        return 0;
    const double steps = double(std::max(*last, fOrigin) - fOrigin) * FrameRate().Value() / MediaSecond;
    return (std::llround(steps) + 1) * frameTime;
}

// Returns when the pictures of an AVI film are shown. Its index tells when they are decoded. The decoder
// returns an earlier picture at that time, and the last ones at the end.
std::vector<TMediaTime> TFilmReader::TimesInIndex() const {
    std::vector<TMediaTime> times = IndexTimes(MainStream());
    if (IsCutOff(*fPackets.Container(), MainStream()))
        times.pop_back(); // the last picture is half written
    size_t heldBack = std::erase_if(times, [&](TMediaTime time) { return time < fOrigin; });
    for (TMediaTime& time : times)
        time -= fOrigin;
    for (heldBack = std::min(heldBack, size_t(MainStream().codecpar->video_delay)); heldBack > 0; --heldBack)
        times.push_back(times.empty() ? 0 : times.back() + FrameTime());
    return times;
}

std::optional<TMediaTime> TFilmReader::LastPacketTime() {
    const AVStream& stream = MainStream();
    TFieldPairs fields(stream);
    std::optional<TMediaTime> last;
    // A picture without a time may be shown after all those that follow it in the file.
    bool oneIsHeldBack = false;
    while (TOwned<AVPacket> packet = NextPacket()) {
        // Without a time of its own, a picture of two fields is shown when the second one is decoded.
        const std::optional<TMediaTime> decoded = ToMediaTime(packet->dts, stream.time_base);
        packet = fields.Join(std::move(packet));
        if (!packet || packet->stream_index != stream.index || packet->size == 0 ||
            (packet->flags & AV_PKT_FLAG_DISCARD))
            continue;
        std::optional<TMediaTime> shown = ToMediaTime(packet->pts, stream.time_base);
        oneIsHeldBack = !shown || (oneIsHeldBack && shown == decoded);
        if (oneIsHeldBack && decoded)
            shown = *decoded + fDecodingDelay;
        if (shown)
            last = std::max(last.value_or(*shown), *shown);
        else if (last)
            *last += FrameTime();
    }
    return last;
}

TMediaTime TFilmReader::Duration() {
    if (!fDuration)
        fDuration = fPackets.Container() ? MeasureDuration() : 0;
    return *fDuration;
}

TPictureTimes TFilmReader::CountPictures(const TGoesOn& goesOn) {
    std::optional<TPictureSurvey> survey =
        fStream ? SurveyPictures(fPackets, *fStream, fStreams[size_t(fMain)].Format, fDecodingDelay, goesOn)
                : TPictureSurvey();
    if (!survey)
        return TPictureTimes(FrameRate());
    std::vector<TMediaTime> times = survey->TimesSince(fOrigin);
    if (fPackets.MayConsistOfSeveral())
        fSurvey = std::move(*survey);
    if (times.empty()) {
        const TMediaTime duration = Duration(); // measured together with the uneven times
        return fUnevenTimes.empty() ? TPictureTimes(FrameRate(), fTimes.PictureAt(duration))
                                    : TPictureTimes(fUnevenTimes, FrameRate());
    }
    AVStream& stream = MainStream();
    // Of an MP4 film with a constant rate, only the last pictures were surveyed. A damaged film may give them
    // any time.
    if (fPackets.Is("mp4")) {
        std::vector<TMediaTime> before;
        const int64_t count =
            std::min<int64_t>(fTimes.PictureAt(times.front()), avformat_index_get_entries_count(&stream));
        while (int64_t(before.size()) < count)
            before.push_back(fTimes.TimeOf(int64_t(before.size())));
        times.insert(times.begin(), before.begin(), before.end());
    }
    // Only MP4 films tell when the last picture ends.
    const bool tellsEnd = fPackets.Is("mp4") && !IsCutOff(*fPackets.Container(), stream);
    const TMediaTime end = ToMediaTime(stream.start_time, stream.time_base).value_or(0) +
                           ToMediaTime(stream.duration, stream.time_base).value_or(0) - fOrigin;
    return {std::move(times), FrameRate(), tellsEnd ? end : 0};
}

const TPictureTimes& TFilmReader::PictureTimes(const TGoesOn& goesOn) {
    if (fTimes.Count() == 0 && fPackets.Container() && fMain >= 0 && FrameRate().IsPositive()) {
        fTimes = CountPictures(goesOn);
        fDuration = fTimes.TimeOf(fTimes.Count());
    }
    return fTimes;
}

bool TFilmReader::ReadsOnlyPictures() const {
    return std::ranges::count_if(fTracks, [](const TTrack& t) { return t.Use() != TStreamUse::Skipped; }) ==
           1;
}

std::optional<TMediaTime> TFilmReader::NextPictureTime() {
    for (size_t i = 0;; ++i) {
        while (i >= fSamples.size())
            if (i >= MostWaitingSamples || !Fill())
                return std::nullopt;
        if (fSamples[i].Stream == fMain)
            return fSamples[i].Time;
    }
}

// Whether the picture of `time` is reached sooner by decoding from `last` on than by a jump.
bool TFilmReader::IsSoonAfter(TMediaTime last, TMediaTime time) const {
    constexpr int FewPictures = 15;
    return time - last <= NearAhead ||
           (FrameRate().IsPositive() && fTimes.PictureAt(time) - fTimes.PictureAt(last) <= FewPictures);
}

// Makes the picture of `time` the first sample. `shown` is the picture before the ones that are decoded next.
// If the film ends before `time`, its last picture comes next, and the result is false.
bool TFilmReader::DecodeUpTo(TMediaTime time, std::optional<TMediaSample> shown) {
    const TMediaTime half = fTimes.Tolerance();
    bool isReached = true;
    while (!shown || shown->Time < time - half) {
        const std::optional<TMediaTime> next = NextPictureTime();
        isReached = next.has_value();
        if (!next || (shown && *next > time + half))
            break;
        const auto picture = std::ranges::find(fSamples, fMain, &TMediaSample::Stream);
        shown = std::move(*picture);
        fSamples.erase(picture);
        std::erase_if(fSamples, [&](const TMediaSample& sample) {
            return sample.Stream != fMain && sample.Time < time - MediaSecond;
        });
    }
    if (shown)
        fSamples.push_front(std::move(*shown));
    return isReached;
}

bool TFilmReader::Seek(TMediaTime time) {
    fIsCutOff = false; // the server may deliver another place
    time = std::clamp<TMediaTime>(time, 0, TMediaTime(1) << 58);
    fSoundFrom = time;
    if (time == 0 && fAtBeginning)
        return true;
    if (fMain < 0 || fTracks[size_t(fMain)].Use() != TStreamUse::Decoded)
        return (time > 0 && Jump(time)) || Rewind();
    const TMediaTime half = fTimes.Tolerance();
    // A jump would skip palettes, which stand between the pictures and in no index. If the server of an AVI
    // film can't start in the middle, the library takes the place where it lands for the wanted one. If
    // neither the index nor the decoder knows the key pictures, only the first picture is sure to be one.
    const bool landsBlindly = fPackets.Is("avi") && !(fBytes->seekable & AVIO_SEEKABLE_NORMAL);
    const bool mayJump =
        !fTracks[size_t(fMain)].HasPalette() && !landsBlindly && !(fHidesKeys && fPackets.HasDoubtfulKeys());
    // If a film ends soon after the place of a jump, the H.264 decoder leaves out the last pictures. It needs
    // some more before them.
    const auto lacksPictures = [&] {
        return fEnd && fDuration && time + half < *fDuration &&
               (fSamples.empty() || fSamples.front().Time < time - half);
    };
    // If the library doesn't know a picture's time after a jump, the picture seems to follow the one before
    // it by a frame time, which may be less than `half`.
    const TMediaTime early = std::min(half, FrameTime() / 2);
    // After an error, only a jump lets the film go on.
    if (ReadsOnlyPictures() && fLastPicture && fEnd != TReadResult::Error &&
        time >= fLastPicture->Time - early && (!mayJump || IsSoonAfter(fLastPicture->Time, time)))
        if (const bool isReached = DecodeUpTo(time, std::exchange(fLastPicture, {}));
            !mayJump || !lacksPictures())
            return isReached;
    // Sound may be stored some way before its picture.
    for (TMediaTime back = ReadsOnlyPictures() ? 0 : MediaSecond; mayJump && back < time;
         back = back * 3 + MediaSecond)
        if (Jump(time - back))
            if (const auto first = NextPictureTime(); first && *first <= time + half)
                if (const bool isReached = DecodeUpTo(time, {}); back > FarthestBack || !lacksPictures())
                    return isReached;
    return Rewind() && DecodeUpTo(time, {});
}

}

std::unique_ptr<IFilm> OpenFilm(std::unique_ptr<TStream> stream, TContainers containers) {
    auto film = std::make_unique<TFilmReader>(containers);
    return film->Open(std::move(stream)) ? std::move(film) : nullptr;
}

std::unique_ptr<IFilm> OpenURL(const QString& url, const std::atomic<bool>& isGivenUp) {
    auto film = std::make_unique<TFilmReader>(TContainers::Films);
    return film->Open(QUrl(url), isGivenUp) ? std::move(film) : nullptr;
}

}
