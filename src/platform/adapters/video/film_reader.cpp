// Reads a film in order, and finds the picture of any moment.
#include <algorithm>
#include <atomic>
#include <cmath>

#include <QScopeGuard>
#include <QUrl>
#include <QtEndian>

#include "platform/adapters/video/track.h"
#include "platform/files/files.h"

namespace pixolan {

namespace {

// A picture this near ahead is reached sooner by decoding than by a jump.
constexpr TMediaTime NearAhead = MediaSecond / 2;
constexpr int MostPacketsBeforeAPicture = 600;
// The largest film that is downloaded as a whole before it is played.
constexpr int64_t LargestFetchedFilm = int64_t(2) << 30;
// The largest film that is read as a whole for the times of its pictures, if it has no index of them.
constexpr int64_t LargestReadFilm = int64_t(512) << 20;
// How long a server may be silent.
constexpr TMediaTime LongestSilence = 15 * MediaSecond;

const char* Whitelist(TContainers containers) {
    constexpr const char* Lists[] = {"avi,mov,mp4,matroska,webm,mpeg,mpegts,mpegvideo,asf,ogg,flv", "avi",
                                     "mpeg", "wav"};
    return Lists[int(containers)];
}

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

// Whether the pictures come at the given rate. Many containers round their times to milliseconds.
bool AreEven(const std::vector<TMediaTime>& times, TRatio rate) {
    constexpr double Rounding = 2 * MediaMillisecond;
    for (size_t i = 0; i < times.size(); ++i)
        if (std::abs(double(times[i] - times[0]) - double(i) * MediaSecond / rate.Value()) > Rounding)
            return false;
    return true;
}

class TFilmReader final : public IFilm {
public:
    explicit TFilmReader(TContainers containers) : fContainers(containers) {}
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
    std::vector<TMediaTime> UnevenTimes() override;

private:
    enum class TLanding : uint8_t { Sure, Unknown, InsideAPicture };

    AVIOInterruptCB InterruptCallback();
    bool IsServerSilent();
    bool HasBrokenOff();
    bool MustBeFetched();
    bool FetchWhole();
    bool OpenHeader(int flags = 0);
    bool OpenContainer(bool looksAtEnd = true);
    bool Survey();
    void FindOrigin();
    TMediaTime MeasureDuration();
    std::optional<TMediaTime> LastPacketTime();

    TRatio FrameRate() const { return fStreams[size_t(std::max(fMain, 0))].Format.FrameRate; }
    TMediaTime FrameTime() const { return FrameRate().Period(); }
    std::optional<TMediaTime> TimeOf(const AVPacket& packet) const;
    std::vector<TMediaTime> TimesInIndex(bool ofFragments = false) const;
    bool LooksEven();
    std::vector<TMediaTime> ReadTimes(bool fromIndex);
    TMediaTime HalfStep() const { return (fUnevenTimes.empty() ? FrameTime() : fShortestStep) / 2; }
    bool IsSoonAfter(TMediaTime last, TMediaTime time) const;

    TOwned<AVPacket> NextPacket();
    bool HasDoubtfulTime(const AVPacket& packet);
    bool Fill();
    void ForgetFailure();
    void Forget(bool atBeginning);
    bool Rewind();
    bool Jump(TMediaTime time);
    std::optional<TMediaTime> NextPictureTime();
    bool DecodeUpTo(TMediaTime time, std::optional<TMediaSample> shown);
    bool ReadsOnlyPictures() const;

    TContainers fContainers;
    std::atomic<bool> fInterrupted = false;
    bool fIsCutOff = false;                        // the connection was lost
    const std::atomic<bool>* fIsGivenUp = nullptr; // only while an address is opened
    int64_t fBytesHeard = 0;
    TMediaTime fLastAsked = 0, fSilentSince = 0;
    std::unique_ptr<TStream> fStream;
    TByteAccess fBytes{nullptr, nullptr};
    AVFormatContext* fContainer = nullptr;

    std::vector<TMediaStream> fStreams;
    std::vector<TTrack> fTracks;
    int fMain = -1; // the stream from whose first picture times are counted
    TMediaTime fOrigin = 0;
    TMediaTime fDecodingDelay = 0; // from decoding a picture to showing it
    std::optional<TMediaTime> fDuration;
    std::vector<TMediaTime> fUnevenTimes; // of all pictures, if known, and of the film's end
    TMediaTime fShortestStep = 0;         // from one picture to the next

    std::deque<TOwned<AVPacket>> fReadAhead;
    std::deque<TMediaSample> fSamples;
    std::optional<TMediaSample> fLastPicture; // the last one that was returned
    TMediaTime fSoundFrom = 0;
    bool fAtBeginning = true;
    TLanding fLanding = TLanding::Sure; // of the last jump
    std::optional<TMediaTime> fReached; // the latest time since the last jump, on the container's clock
    std::optional<TReadResult> fEnd;
};

TFilmReader::~TFilmReader() {
    avformat_close_input(&fContainer);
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

bool TFilmReader::OpenHeader(int flags) {
    avformat_close_input(&fContainer);
    fContainer = avformat_alloc_context();
    fContainer->pb = fBytes.get();
    fContainer->interrupt_callback = InterruptCallback();
    fContainer->flags |= flags;
    fContainer->io_open = [](AVFormatContext*, AVIOContext**, const char*, int, AVDictionary**) {
        return AVERROR(EPERM);
    };
    TOptions options;
    options.Set("format_whitelist", Whitelist(fContainers));
    options.Set("protocol_whitelist", "none");
    const AVInputFormat* known =
        fContainers == TContainers::ProgramStream ? av_find_input_format("mpeg") : nullptr;
    return avformat_open_input(&fContainer, "", known, &options) >= 0;
}

// `looksAtEnd` lets the library read the film's end for the duration, if the container doesn't tell it.
bool TFilmReader::OpenContainer(bool looksAtEnd) {
    if (!OpenHeader())
        return false;
    fContainer->skip_estimate_duration_from_pts = !looksAtEnd;
    std::vector<AVDictionary*> limits(fContainer->nb_streams);
    for (AVDictionary*& limit : limits)
        av_dict_set_int(&limit, "max_pixels", MostPixels, 0);
    const int result = avformat_find_stream_info(fContainer, limits.empty() ? nullptr : limits.data());
    for (AVDictionary*& limit : limits)
        av_dict_free(&limit);
    return result >= 0;
}

bool TFilmReader::Survey() {
    if (!OpenContainer())
        return false;
    if (fIsCutOff) {
        // The server may only have refused the film's end, so the second attempt doesn't read it.
        ForgetFailure();
        if (avio_seek(fBytes.get(), 0, SEEK_SET) >= 0 && !OpenContainer(false))
            return false;
    }
    for (AVStream* stream : std::span(fContainer->streams, fContainer->nb_streams)) {
        if (!IsUsable(*stream))
            continue;
        const bool sound = stream->codecpar->codec_type == AVMEDIA_TYPE_AUDIO;
        fStreams.push_back({sound ? TStreamKind::Sound : TStreamKind::Pictures, stream->id,
                            DescribeStream(*fContainer, *stream)});
        fTracks.emplace_back(int(fTracks.size()), *stream, fStreams.back().Format);
    }
    fMain = FirstStream(TStreamKind::Pictures);
    FindOrigin();
    return !fStreams.empty();
}

// Decodes the first picture, as only the decoder knows its time. The packets are kept, as not every source
// can go back.
void TFilmReader::FindOrigin() {
    fOrigin = ToMediaTime(fContainer->start_time, {1, AV_TIME_BASE}).value_or(0);
    if (fMain < 0)
        return;
    const AVStream& stream = *fContainer->streams[fTracks[size_t(fMain)].ContainerIndex()];
    TTrack probe(fMain, stream, fStreams[size_t(fMain)].Format);
    if (!probe.SetUse(TStreamUse::Decoded, true))
        return;
    std::deque<TOwned<AVPacket>> packets;
    std::deque<TMediaSample> pictures;
    std::optional<TMediaTime> firstDecoded;
    while (pictures.empty() && packets.size() < MostPacketsBeforeAPicture) {
        TOwned<AVPacket> packet = NextPacket();
        if (!packet) {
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
    fReadAhead = std::move(packets);
    if (pictures.empty())
        return;
    fOrigin = pictures.front().Time;
    fDecodingDelay = fOrigin - firstDecoded.value_or(fOrigin);
}

bool TFilmReader::Use(int stream, TStreamUse use) {
    return size_t(stream) < fTracks.size() && fTracks[size_t(stream)].SetUse(use);
}

TOwned<AVPacket> TFilmReader::NextPacket() {
    TOwned<AVPacket> packet;
    if (!fReadAhead.empty()) {
        packet = std::move(fReadAhead.front());
        fReadAhead.pop_front();
    } else if (fContainer) {
        packet.reset(av_packet_alloc());
        int result = 0;
        while ((result = av_read_frame(fContainer, packet.get())) >= 0 && HasDoubtfulTime(*packet))
            av_packet_unref(packet.get());
        if (result < 0)
            packet.reset();
        else
            fReached =
                std::max(fReached, ToMediaTime(packet->pts != AV_NOPTS_VALUE ? packet->pts : packet->dts,
                                               fContainer->streams[packet->stream_index]->time_base));
    }
    return packet;
}

// A program stream is cut into packs without regard to pictures, and a pack's time is that of the first
// picture that begins in it. After a jump, the library gives this time to the rest of the picture before. All
// times are then wrong until a picture is the first of its pack again.
bool TFilmReader::HasDoubtfulTime(const AVPacket& packet) {
    if (fLanding == TLanding::Sure || packet.stream_index != fTracks[size_t(fMain)].ContainerIndex())
        return false;
    constexpr char PictureStart[] = {0, 0, 1, 0};
    const bool sure =
        fLanding == TLanding::InsideAPicture
            ? packet.pos >= 0
            : QByteArrayView(packet.data, packet.size).contains(QByteArrayView(PictureStart, 4));
    fLanding = sure ? TLanding::Sure : TLanding::InsideAPicture;
    return !sure;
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
        fEnd = !fContainer || HasBrokenOff() ? TReadResult::Error : TReadResult::End;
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
    fLanding = TLanding::Sure;
    for (TTrack& track : fTracks)
        track.Restart(atBeginning);
}

// Opens the film again, as a jump doesn't reach the very first packet in every container.
bool TFilmReader::Rewind() {
    if (fAtBeginning)
        return true;
    if (avio_seek(fBytes.get(), 0, SEEK_SET) < 0)
        return false;
    Forget(true);
    if (!OpenContainer() || fTracks.back().ContainerIndex() >= int(fContainer->nb_streams))
        avformat_close_input(&fContainer);
    return fContainer != nullptr;
}

// Jumps to a place before `time`, as far as the container knows.
bool TFilmReader::Jump(TMediaTime time) {
    if (!fContainer)
        return false;
    const int index = fTracks[size_t(std::max(fMain, 0))].ContainerIndex();
    const int64_t stamp = av_rescale_q(fOrigin + time, MediaUnit, fContainer->streams[index]->time_base);
    const bool jumped = av_seek_frame(fContainer, index, stamp, AVSEEK_FLAG_BACKWARD) >= 0;
    Forget(false);
    if (fMain >= 0 && fContainer->iformat == av_find_input_format("mpeg"))
        fLanding = TLanding::Unknown;
    return jumped;
}

// The duration that a container names is wrong by one or two pictures, and by more when the file was cut off.
TMediaTime TFilmReader::MeasureDuration() {
    const TMediaTime claimed = ToMediaTime(fContainer->duration, {1, AV_TIME_BASE}).value_or(0);
    // Over a network, measuring would take longer than anybody waits for a film to open.
    if (fMain < 0 || !fStream || !(fBytes->seekable & AVIO_SEEKABLE_NORMAL)) {
        const bool guessed =
            fMain >= 0 && fContainer->duration_estimation_method == AVFMT_DURATION_FROM_BITRATE;
        return guessed ? 0 : std::max<TMediaTime>(claimed, 0);
    }
    const TMediaTime frameTime = FrameTime();
    const TMediaTime resume = fLastPicture ? fLastPicture->Time + frameTime : fSoundFrom;
    std::optional<TMediaTime> last;
    for (TMediaTime back = MediaSecond; !last; back *= 8) {
        const bool whole = back >= claimed;
        if (whole ? Rewind() : Jump(claimed - back))
            last = LastPacketTime();
        if (whole)
            break;
    }
    Forget(false);
    if (resume > 0)
        Seek(resume);
    else
        Rewind();
    if (!last || *last < fOrigin || frameTime == 0)
        return 0;
    const double steps = double(*last - fOrigin) * FrameRate().Value() / MediaSecond;
    return (std::llround(steps) + 1) * frameTime;
}

std::optional<TMediaTime> TFilmReader::LastPacketTime() {
    const AVStream& stream = *fContainer->streams[fTracks[size_t(fMain)].ContainerIndex()];
    std::optional<TMediaTime> last;
    // A picture without a time may be shown after all those that follow it in the file.
    bool oneIsHeldBack = false;
    while (const TOwned<AVPacket> packet = NextPacket()) {
        if (packet->stream_index != stream.index || packet->size == 0 ||
            (packet->flags & AV_PKT_FLAG_DISCARD))
            continue;
        std::optional<TMediaTime> shown = ToMediaTime(packet->pts, stream.time_base);
        const std::optional<TMediaTime> decoded = ToMediaTime(packet->dts, stream.time_base);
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
        fDuration = fContainer ? MeasureDuration() : 0;
    return *fDuration;
}

// Returns when a picture is shown, and nothing for other packets.
std::optional<TMediaTime> TFilmReader::TimeOf(const AVPacket& packet) const {
    if (packet.stream_index != fTracks[size_t(fMain)].ContainerIndex() || packet.size == 0 ||
        (packet.flags & AV_PKT_FLAG_DISCARD))
        return std::nullopt;
    const AVStream& stream = *fContainer->streams[packet.stream_index];
    constexpr uint8_t IsShown = 0x10; // other VP8 pictures only help to decode those that follow
    if (stream.codecpar->codec_id == AV_CODEC_ID_VP8 && !(packet.data[0] & IsShown))
        return std::nullopt;
    return ToMediaTime(packet.pts != AV_NOPTS_VALUE ? packet.pts : packet.dts, stream.time_base);
}

// Returns when the pictures of an MP4 film are decoded. Returns nothing for other films. In a film that is
// cut into fragments, each of these has an index of its own, which must have been read before.
std::vector<TMediaTime> TFilmReader::TimesInIndex(bool ofFragments) const {
    AVStream& stream = *fContainer->streams[fTracks[size_t(fMain)].ContainerIndex()];
    const int count = avformat_index_get_entries_count(&stream);
    std::vector<TMediaTime> times;
    if (fContainer->iformat == av_find_input_format("mp4") && (ofFragments || count <= stream.nb_frames) &&
        stream.codecpar->codec_id != AV_CODEC_ID_VP8) // some of its pictures aren't shown
        for (int i = 0; i < count; ++i)
            if (const AVIndexEntry& entry = *avformat_index_get_entry(&stream, i);
                !(entry.flags & AVINDEX_DISCARD_FRAME))
                times.push_back(ToMediaTime(entry.timestamp, stream.time_base).value_or(0));
    return times;
}

// Whether the pictures come at the film's rate, judged by a few places if no index tells it. Leaves the film
// somewhere in the middle.
bool TFilmReader::LooksEven() {
    if (!TimesInIndex(true).empty()) {
        // Packets that nobody wants aren't read, but the indexes of all fragments are.
        const std::span streams(fContainer->streams, fContainer->nb_streams);
        for (AVStream* stream : streams)
            stream->discard = AVDISCARD_ALL;
        const TOwned<AVPacket> packet(av_packet_alloc());
        while (av_read_frame(fContainer, packet.get()) >= 0)
            av_packet_unref(packet.get());
        for (AVStream* stream : streams)
            stream->discard = AVDISCARD_DEFAULT;
        return AreEven(TimesInIndex(true), FrameRate());
    }
    constexpr int Places = 4;
    constexpr size_t PicturesThere = 32, MostOutOfOrder = 8;
    const TMediaTime duration = ToMediaTime(fContainer->duration, {1, AV_TIME_BASE}).value_or(0);
    for (int place = 0; place < Places && duration > 0; ++place) {
        if (place > 0 && !Jump(duration * place / Places))
            continue;
        std::vector<TMediaTime> times;
        bool isEnd = false;
        while (times.size() < PicturesThere && !isEnd) {
            const TOwned<AVPacket> packet = NextPacket();
            isEnd = !packet;
            // A jump may land between pictures that are shown in another order.
            if (const auto time = packet ? TimeOf(*packet) : std::nullopt;
                time && (!times.empty() || (packet->flags & AV_PKT_FLAG_KEY)))
                times.push_back(*time);
        }
        std::ranges::sort(times);
        if (!isEnd) // those that belong between the last ones may still follow
            times.resize(PicturesThere - MostOutOfOrder);
        if (!AreEven(times, FrameRate()))
            return false;
    }
    return duration > 0;
}

// Returns when each picture is shown. If an index tells that, the pictures themselves aren't read. The film
// must be opened again afterwards.
std::vector<TMediaTime> TFilmReader::ReadTimes(bool fromIndex) {
    if (avio_seek(fBytes.get(), 0, SEEK_SET) < 0 || !OpenHeader(AVFMT_FLAG_NOPARSE | AVFMT_FLAG_NOFILLIN))
        return {};
    for (AVStream* stream : std::span(fContainer->streams, fContainer->nb_streams))
        if (stream->index != fTracks[size_t(fMain)].ContainerIndex())
            stream->discard = AVDISCARD_ALL;
    if (fromIndex)
        SkipInsteadOfReading(*fBytes);
    std::vector<TMediaTime> times;
    const TOwned<AVPacket> packet(av_packet_alloc());
    for (; av_read_frame(fContainer, packet.get()) >= 0; av_packet_unref(packet.get()))
        if (const auto time = TimeOf(*packet); time && *time >= fOrigin)
            times.push_back(*time - fOrigin);
    std::ranges::sort(times);
    times.erase(std::ranges::unique(times).begin(), times.end());
    return times;
}

std::vector<TMediaTime> TFilmReader::UnevenTimes() {
    if (fMain < 0 || !fStream || !FrameRate().IsPositive())
        return {};
    // The others don't tell the time of each picture, or have a constant rate by design. So have interlaced
    // broadcasts, which may also store the two fields of a picture separately.
    const TFieldOrder fields = fStreams[size_t(fMain)].Format.Fields;
    const bool isInterlaced = fields == TFieldOrder::UpperFirst || fields == TFieldOrder::LowerFirst;
    const auto isIn = [&](const char* container) {
        return fContainer->iformat == av_find_input_format(container);
    };
    if (!std::ranges::any_of(std::array{"mp4", "matroska", "flv", "asf"}, isIn) &&
        (isInterlaced || !isIn("mpegts")))
        return {};
    const std::vector<TMediaTime> index = TimesInIndex();
    if (!index.empty() && AreEven(index, FrameRate()))
        return {};
    if (index.empty() && (LooksEven() || fStream->Size() > LargestReadFilm)) {
        Forget(false);
        fDuration = MeasureDuration(); // this also goes back to the beginning
        return {};
    }
    std::vector<TMediaTime> times = ReadTimes(!index.empty());
    avformat_close_input(&fContainer);
    fStream->SetPosition(0);
    fBytes = AccessStream(*fStream, false); // the old one may have skipped the pictures
    fAtBeginning = false;
    if (!Rewind() || times.empty())
        return {};
    if (AreEven(times, FrameRate())) {
        fDuration = int64_t(times.size()) * FrameTime();
        return {};
    }
    fShortestStep = FrameTime();
    for (size_t i = 1; i < times.size(); ++i)
        fShortestStep = std::min(fShortestStep, times[i] - times[i - 1]);
    const AVStream& stream = *fContainer->streams[fTracks[size_t(fMain)].ContainerIndex()];
    const TMediaTime end = ToMediaTime(stream.start_time, stream.time_base).value_or(0) +
                           ToMediaTime(stream.duration, stream.time_base).value_or(0) - fOrigin;
    // Some containers only tell when the last picture begins.
    times.push_back(end > times.back() + fShortestStep / 2 ? end : times.back() + FrameTime());
    fDuration = times.back();
    return fUnevenTimes = std::move(times);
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
    constexpr int MostPictures = 15;
    const auto numberOf = [&](TMediaTime shown) {
        return std::ranges::upper_bound(fUnevenTimes, shown) - fUnevenTimes.begin();
    };
    return fUnevenTimes.empty() ? time - last <= std::max(NearAhead, FrameTime() * 3 / 2)
                                : numberOf(time) - numberOf(last) <= MostPictures;
}

// Makes the picture of `time` the first sample. `shown` is the picture before the ones that are decoded next.
bool TFilmReader::DecodeUpTo(TMediaTime time, std::optional<TMediaSample> shown) {
    const TMediaTime half = HalfStep();
    while (!shown || shown->Time < time - half) {
        const std::optional<TMediaTime> next = NextPictureTime();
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
    return shown.has_value();
}

bool TFilmReader::Seek(TMediaTime time) {
    fIsCutOff = false; // the server may deliver another place
    time = std::clamp<TMediaTime>(time, 0, TMediaTime(1) << 58);
    fSoundFrom = time;
    if (time == 0 && fAtBeginning)
        return true;
    if (fMain < 0 || fTracks[size_t(fMain)].Use() != TStreamUse::Decoded)
        return (time > 0 && Jump(time)) || Rewind();
    const TMediaTime half = HalfStep();
    // A jump would skip palettes, which stand between the pictures and in no index. If the server of an AVI
    // film can't start in the middle, the library takes the place where it lands for the wanted one.
    const bool landsBlindly = fContainer && fContainer->iformat == av_find_input_format("avi") &&
                              !(fBytes->seekable & AVIO_SEEKABLE_NORMAL);
    const bool mayJump = !fTracks[size_t(fMain)].HasPalette() && !landsBlindly;
    if (ReadsOnlyPictures() && fLastPicture && time >= fLastPicture->Time - half &&
        (!mayJump || IsSoonAfter(fLastPicture->Time, time)))
        return DecodeUpTo(time, std::exchange(fLastPicture, {}));
    // Sound may be stored some way before its picture.
    for (TMediaTime back = ReadsOnlyPictures() ? 0 : MediaSecond; mayJump && back < time;
         back = back * 3 + MediaSecond)
        if (Jump(time - back))
            if (const auto first = NextPictureTime(); first && *first <= time + half)
                return DecodeUpTo(time, {});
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
