#include "platform/adapters/video/packet_reader.h"

#include <algorithm>
#include <numeric>

namespace pixolan {

static const char* Whitelist(TContainers containers) {
    constexpr const char* Lists[] = {"avi,mov,mp4,matroska,webm,mpeg,mpegts,mpegvideo,asf,ogg,flv", "avi",
                                     "mpeg", "wav"};
    return Lists[int(containers)];
}

// A damaged disk may have left a hole at the beginning of a broadcast, where the library would look for the
// container's format in vain. Returns the format of what follows the hole, and null if there is none.
static const AVInputFormat* SkipHole(AVIOContext& bytes) {
    constexpr int64_t SmallestHole = 4096, LargestHole = 128 << 20;
    const int64_t start = avio_tell(&bytes);
    int64_t zeros = 0;
    while (zeros < LargestHole && avio_r8(&bytes) == 0 && !avio_feof(&bytes))
        ++zeros;
    avio_seek(&bytes, start, SEEK_SET);
    if (zeros < SmallestHole)
        return nullptr;
    const int64_t end = avio_skip(&bytes, zeros - 2); // a program stream begins with two zeros
    std::vector<uint8_t> head((64 << 10) + AVPROBE_PADDING_SIZE);
    const int size = avio_read(&bytes, head.data(), int(head.size()) - AVPROBE_PADDING_SIZE);
    avio_seek(&bytes, end, SEEK_SET);
    const AVProbeData probe{.filename = "", .buf = head.data(), .buf_size = std::max(size, 0)};
    return av_probe_input_format(&probe, 1);
}

bool TPacketReader::OpenHeader(AVIOContext& bytes, const AVIOInterruptCB& interrupt, int flags) {
    Close();
    GoOnWith({}, std::nullopt);
    fContainer = avformat_alloc_context();
    fContainer->pb = &bytes;
    fContainer->interrupt_callback = interrupt;
    fContainer->flags |= flags;
    fContainer->io_open = [](AVFormatContext*, AVIOContext**, const char*, int, AVDictionary**) {
        return AVERROR(EPERM);
    };
    TOptions options;
    options.Set("format_whitelist", Whitelist(fContainers));
    options.Set("protocol_whitelist", "none");
    const AVInputFormat* known =
        fContainers == TContainers::ProgramStream ? av_find_input_format("mpeg") : SkipHole(bytes);
    if (avformat_open_input(&fContainer, "", known, &options) < 0)
        return false;
    RestoreIndex();
    // A picture that was half written when the file was cut off doesn't count. Streams are cut into packets
    // without regard to pictures.
    if (!Is("mpegts") && !Is("mpeg"))
        fContainer->flags |= AVFMT_FLAG_DISCARD_CORRUPT;
    return true;
}

void TPacketReader::KeepIndex() {
    for (unsigned stream = 0; stream < fContainer->nb_streams; ++stream)
        for (int i = 0; i < avformat_index_get_entries_count(fContainer->streams[stream]); ++i)
            fKeptIndex.emplace_back(stream, *avformat_index_get_entry(fContainer->streams[stream], i));
}

// Where the library makes an index for an AVI film, it calls every picture a key picture. Programs that
// repair a film by copying it write that into the new file.
bool TPacketReader::HasDoubtfulKeys() const {
    if (!Is("avi") || fPictures < 0)
        return false;
    if (!fKeptIndex.empty())
        return true;
    int i = 0;
    const int count = avformat_index_get_entries_count(&Pictures());
    while (i < count && (avformat_index_get_entry(&Pictures(), i)->flags & AVINDEX_KEYFRAME))
        ++i;
    return i == count;
}

void TPacketReader::RestoreIndex() {
    for (const auto& [stream, entry] : fKeptIndex)
        if (stream < fContainer->nb_streams)
            av_add_index_entry(fContainer->streams[stream], entry.pos, entry.timestamp, entry.size,
                               entry.min_distance, entry.flags);
    // If a film with sound inside its pictures has no index, the library makes a wrong one, in which every
    // picture is the first. It only adds pictures that are stored behind those of the index, so an entry that
    // is far away keeps it from that.
    constexpr int64_t FarAway = int64_t(1) << 60, FarAhead = int64_t(1) << 40;
    for (AVStream* stream : std::span(fContainer->streams, fContainer->nb_streams))
        if (Is("avi") && HasSoundInPictures(*stream) && avformat_index_get_entries_count(stream) == 0)
            av_add_index_entry(stream, FarAway, FarAhead, 0, 0, 0);
}

bool TPacketReader::Open(AVIOContext& bytes, const AVIOInterruptCB& interrupt, bool looksAtEnd) {
    if (!OpenHeader(bytes, interrupt))
        return false;
    fContainer->skip_estimate_duration_from_pts = !looksAtEnd;
    std::vector<AVDictionary*> limits(fContainer->nb_streams);
    for (AVDictionary*& limit : limits)
        av_dict_set_int(&limit, "max_pixels", MostPixels, 0);
    const int result = avformat_find_stream_info(fContainer, limits.empty() ? nullptr : limits.data());
    for (AVDictionary*& limit : limits)
        av_dict_free(&limit);
    return result >= 0 && fPictures < int(fContainer->nb_streams);
}

bool TPacketReader::Is(const char* format) const {
    return fContainer && av_match_name(format, fContainer->iformat->name);
}

bool TPacketReader::MayConsistOfSeveral() const {
    return fContainers == TContainers::Films && (Is("mpegts") || Is("mpeg"));
}

// A damaged disk may leave a hole in a broadcast. The library gives up after every few bytes of it, but goes
// on when it is asked again.
int TPacketReader::Read(AVPacket& packet) const {
    for (;;) {
        const int64_t start = avio_tell(fContainer->pb);
        const int result = av_read_frame(fContainer, &packet);
        const bool isInHole = result == AVERROR_INVALIDDATA || result == AVERROR(EAGAIN);
        if (!isInHole || !Is("mpegts") || avio_tell(fContainer->pb) <= start)
            return result;
    }
}

// In a program stream only some pictures have a time, and a few of these times are wrong. The library guesses
// the others, and names no position for them. So the first picture after a jump gets the time that most of
// the next ones agree on.
void TPacketReader::ReadAhead() {
    constexpr size_t EnoughTimes = 5, MostPackets = 1000; // the pictures may end long before the sound
    AVPacket* first = nullptr;
    int64_t sinceFirst = 0;
    std::vector<int64_t> times; // of the first picture, as each one tells it
    while (times.size() < EnoughTimes && fAhead.size() < MostPackets) {
        TOwned<AVPacket> packet = NextAsStored();
        if (!packet)
            break;
        if (packet->stream_index == fPictures) {
            if (!first)
                first = packet.get();
            if (packet->pos >= 0 && packet->dts != AV_NOPTS_VALUE)
                times.push_back(packet->dts - sinceFirst);
            sinceFirst += packet->duration;
        }
        fAhead.push_back(std::move(packet));
    }
    std::ranges::sort(times);
    if (!times.empty())
        first->dts = times[times.size() / 2];
}

TOwned<AVPacket> TPacketReader::Next() {
    const bool isSteady = fPictures >= 0 && MayConsistOfSeveral();
    if (isSteady && Is("mpeg") && fAhead.empty() && !fClock.HasBegun())
        ReadAhead();
    if (fAhead.empty())
        fAhead.push_back(NextAsStored());
    TOwned<AVPacket> packet = std::move(fAhead.front());
    fAhead.pop_front();
    if (packet && isSteady)
        fClock.Correct(*packet, packet->stream_index == fPictures, Is("mpeg"));
    return packet;
}

TOwned<AVPacket> TPacketReader::NextAsStored() {
    TOwned<AVPacket> packet(av_packet_alloc());
    bool isPicture = false;
    do {
        av_packet_unref(packet.get());
        if (Read(*packet) < 0)
            return nullptr;
        isPicture = packet->stream_index == fPictures;
    } while (fAwaitsKeyFrom && isPicture &&
             (!(packet->flags & AV_PKT_FLAG_KEY) || (packet->pos >= 0 && packet->pos < *fAwaitsKeyFrom)));
    if (isPicture)
        fAwaitsKeyFrom.reset();
    if (isPicture && Is("avi"))
        TakeTimeFromIndex(*packet);
    // Programs that copy MPEG films from AVI and ASF files into other containers leave out when some pictures
    // are shown. Of MPEG-4 films they give all pictures the same time for decoding and showing. Where all
    // times are missing, the library only knows when MPEG-4 pictures are decoded.
    const AVCodecID codec = isPicture ? Pictures().codecpar->codec_id : AV_CODEC_ID_NONE;
    if (codec == AV_CODEC_ID_MPEG1VIDEO || codec == AV_CODEC_ID_MPEG2VIDEO)
        fIsCopied |= packet->pts == AV_NOPTS_VALUE;
    else if (codec == AV_CODEC_ID_MPEG4 && (packet->flags & AV_PKT_FLAG_KEY))
        fIsCopied = packet->pts == packet->dts || packet->pts == AV_NOPTS_VALUE;
    if (isPicture && packet->dts != AV_NOPTS_VALUE && TellsOnlyDecoding())
        packet->pts = AV_NOPTS_VALUE;
    return packet;
}

// AVI and ASF films and those without a container don't tell when pictures are shown. The library has to
// guess it, and does so only for some of them.
bool TPacketReader::TellsOnlyDecoding() const {
    return fIsCopied || Is("avi") || Is("asf") || Is("mpeg") || Is("mpegvideo");
}

// After a jump in an AVI film, the library counts some empty frames twice if sound is stored before them. In
// a film with sound inside its pictures, it doesn't count them at all until it jumps. The index tells the
// right times.
void TPacketReader::TakeTimeFromIndex(AVPacket& packet) const {
    AVStream& pictures = Pictures();
    const int64_t chunk = packet.pos - ChunkHeader;
    int i = 0;
    for (int end = avformat_index_get_entries_count(&pictures); i < end;) {
        const int middle = std::midpoint(i, end);
        if (avformat_index_get_entry(&pictures, middle)->pos < chunk)
            i = middle + 1;
        else
            end = middle;
    }
    const bool hasSound = HasSoundInPictures(pictures);
    const AVRational unit = hasSound ? av_inv_q(pictures.r_frame_rate) : pictures.time_base;
    if (const AVIndexEntry* entry = avformat_index_get_entry(&pictures, i); entry && entry->pos == chunk) {
        packet.dts = av_rescale_q(entry->timestamp, unit, pictures.time_base);
    } else if (hasSound && packet.pos >= 0) {
        av_add_index_entry(&pictures, chunk, av_rescale_q(packet.dts, pictures.time_base, unit), packet.size,
                           0, AVINDEX_KEYFRAME);
    }
}

void TPacketReader::GoOnWith(const TSteadyClock& clock, std::optional<int64_t> awaitsKeyFrom) {
    fAhead.clear();
    fClock = clock;
    fAwaitsKeyFrom = awaitsKeyFrom;
}

bool TPacketReader::JumpTo(int stream, int64_t time) {
    GoOnWith({}, Is("mpeg") ? std::optional<int64_t>(0) : std::nullopt);
    return av_seek_frame(fContainer, stream, time, AVSEEK_FLAG_BACKWARD) >= 0;
}

bool TPacketReader::JumpTo(const TPlace& place) {
    GoOnWith(place.Clock, place.Position);
    return av_seek_frame(fContainer, -1, place.Position, AVSEEK_FLAG_BYTE) >= 0;
}

}
