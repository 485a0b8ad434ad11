#include "platform/adapters/video/packet_reader.h"

namespace pixolan {

static const char* Whitelist(TContainers containers) {
    constexpr const char* Lists[] = {"avi,mov,mp4,matroska,webm,mpeg,mpegts,mpegvideo,asf,ogg,flv", "avi",
                                     "mpeg", "wav"};
    return Lists[int(containers)];
}

bool TPacketReader::OpenHeader(AVIOContext& bytes, const AVIOInterruptCB& interrupt, int flags) {
    Close();
    fClock = {};
    fLanding = TLanding::Sure;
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
        fContainers == TContainers::ProgramStream ? av_find_input_format("mpeg") : nullptr;
    return avformat_open_input(&fContainer, "", known, &options) >= 0;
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
    return result >= 0;
}

bool TPacketReader::Is(const char* format) const {
    return fContainer && fContainer->iformat == av_find_input_format(format);
}

bool TPacketReader::MayConsistOfSeveral() const {
    return fContainers == TContainers::Films && (Is("mpegts") || Is("mpeg"));
}

// A damaged disk may leave a hole in a broadcast. The library ends at every few bytes of it, and finds what
// follows when it is asked again.
int TPacketReader::Read(AVPacket& packet) const {
    for (;;) {
        const int64_t start = avio_tell(fContainer->pb);
        const int result = av_read_frame(fContainer, &packet);
        const bool isInHole = result == AVERROR_INVALIDDATA || result == AVERROR(EAGAIN);
        if (!isInHole || !Is("mpegts") || avio_tell(fContainer->pb) <= start)
            return result;
    }
}

TOwned<AVPacket> TPacketReader::Next() {
    TOwned<AVPacket> packet(av_packet_alloc());
    int result = 0;
    while ((result = Read(*packet)) >= 0 && HasDoubtfulTime(*packet))
        av_packet_unref(packet.get());
    if (result < 0)
        return nullptr;
    if (fPictures >= 0 && MayConsistOfSeveral())
        fClock.Correct(*packet, packet->stream_index == fPictures, Is("mpeg"));
    return packet;
}

// A program stream is cut into packs without regard to pictures, and a pack's time is that of the first
// picture that begins in it. After a jump, the library gives this time to the rest of the picture before. All
// times are then wrong until a picture is the first of its pack again.
bool TPacketReader::HasDoubtfulTime(const AVPacket& packet) {
    if (fLanding == TLanding::Sure || packet.stream_index != fPictures)
        return false;
    if (fLanding == TLanding::BeforeKeyPicture) {
        if (packet.flags & AV_PKT_FLAG_KEY)
            fLanding = TLanding::Sure;
        return fLanding != TLanding::Sure;
    }
    constexpr char PictureStart[] = {0, 0, 1, 0};
    const bool sure =
        fLanding == TLanding::InsideAPicture
            ? packet.pos >= 0
            : QByteArrayView(packet.data, packet.size).contains(QByteArrayView(PictureStart, 4));
    fLanding = sure ? TLanding::Sure : TLanding::InsideAPicture;
    return !sure;
}

bool TPacketReader::JumpTo(int stream, int64_t time) {
    fClock = {};
    fLanding = fPictures >= 0 && Is("mpeg") ? TLanding::Unknown : TLanding::Sure;
    return av_seek_frame(fContainer, stream, time, AVSEEK_FLAG_BACKWARD) >= 0;
}

bool TPacketReader::JumpTo(const TPlace& place) {
    fClock = place.Clock;
    fLanding = TLanding::BeforeKeyPicture;
    return av_seek_frame(fContainer, -1, place.Position, AVSEEK_FLAG_BYTE) >= 0;
}

}
