// Describes the streams of a container.
#include <cmath>

#include "platform/adapters/video/picture_survey.h"

extern "C" {
#include <libavutil/display.h>
}

namespace pixolan {

// DescribeStream gathers what the program needs to know of one stream, and the other functions
// each work out a part of it. Sound gets its coding, bit rate, sample rate and channels, while
// pictures also get size, frame rate, pixel aspect and field order. The rate of an AVI file comes
// from its time base or its index, that of other containers from the library's guess checked
// against the mean. Nothing is kept between calls, as each answer is read afresh from the
// container and the stream.
static uint32_t CodingOf(const AVCodecParameters& codec) {
    constexpr std::pair<AVCodecID, uint32_t> Codings[] = {{AV_CODEC_ID_H264, FourCC("H264")},
                                                          {AV_CODEC_ID_HEVC, FourCC("HEVC")},
                                                          {AV_CODEC_ID_MPEG4, FourCC("MP4V")},
                                                          {AV_CODEC_ID_MPEG1VIDEO, FourCC("MPG1")},
                                                          {AV_CODEC_ID_MPEG2VIDEO, FourCC("MPG2")},
                                                          {AV_CODEC_ID_PCM_S16BE, CodingPCM},
                                                          {AV_CODEC_ID_PCM_DVD, CodingPCM},
                                                          {AV_CODEC_ID_AAC, 5648},
                                                          {AV_CODEC_ID_DTS, 8},
                                                          {AV_CODEC_ID_AC3, 146}};
    // These codes take precedence over the tag in the file, so both kinds of PCM listed here
    // become CodingPCM.
    for (const auto& [id, coding] : Codings)
        if (id == codec.codec_id)
            return coding;
    // Raw pictures share one codec id, so only the pixel format tells them apart.
    if (codec.codec_id == AV_CODEC_ID_RAWVIDEO)
        switch (codec.format) {
        case AV_PIX_FMT_YUYV422:
            return FourCC("YUY2");
        case AV_PIX_FMT_YUV420P:
            return FourCC("I420");
        case AV_PIX_FMT_NV12:
            return FourCC("NV12");
        case AV_PIX_FMT_BGRA:
            return CodingRGB32;
        default:
            return codec.codec_tag ? codec.codec_tag : CodingRGB24;
        }
    const AVCodecTag* tags[] = {avformat_get_riff_video_tags(), avformat_get_riff_audio_tags(), nullptr};
    // The result is 0 for a codec that neither RIFF table knows. Then the container's own tag is
    // used, which may be 0 too.
    const uint32_t tag = av_codec_get_tag(tags, codec.codec_id);
    return tag ? tag : codec.codec_tag;
}

static TFieldOrder FieldsOf(AVFieldOrder order) {
    switch (order) {
    case AV_FIELD_PROGRESSIVE:
        return TFieldOrder::Progressive;
    // Only the first letter of the pair counts, which stands for the field that is coded first.
    case AV_FIELD_TT:
    case AV_FIELD_TB:
        return TFieldOrder::UpperFirst;
    case AV_FIELD_BB:
    case AV_FIELD_BT:
        return TFieldOrder::LowerFirst;
    default:
        return TFieldOrder::Unknown;
    }
}

bool HasSoundInPictures(const AVStream& stream) {
    return stream.codecpar->codec_id == AV_CODEC_ID_DVVIDEO && stream.codecpar->codec_tag == 0;
}

// In a film that counts frames, half of the pictures or more follow another one directly, even if it pauses.
bool CountsTicks(AVStream& stream) {
    const int count = avformat_index_get_entries_count(&stream);
    const auto tickOf = [&](int entry) { return avformat_index_get_entry(&stream, entry)->timestamp; };
    int neighbours = 0;
    // Equal times count as neighbours too.
    for (int i = 1; i < count; ++i)
        neighbours += tickOf(i) - tickOf(i - 1) < 2;
    // The times 0, 1, 2, 3 have 3 neighbours, and 9 < 4 fails, so this film counts frames. The
    // times 0, 40, 80, 120 have none, and 0 < 4 holds. An index with fewer than two entries never
    // counts ticks.
    return count > 1 && 3 * neighbours < count && !HasSoundInPictures(stream);
}

static AVRational FrameRateOfAVI(AVStream& stream) {
    if (HasSoundInPictures(stream))
        return stream.r_frame_rate;
    const AVRational ticks = av_inv_q(stream.time_base);
    if (!CountsTicks(stream))
        return ticks;
    const int last = avformat_index_get_entries_count(&stream) - 1;
    const int64_t end = avformat_index_get_entry(&stream, last)->timestamp;
    // With 1000 ticks a second and 101 entries, the last at 4000, this is 100 * 1000 / 4000 = 25.
    // The lower limit of 1 prevents a division by zero.
    return av_d2q(last * av_q2d(ticks) / double(std::max<int64_t>(end, 1)), INT_MAX);
}

static AVRational FrameRateOf(AVFormatContext& container, AVStream& stream) {
    if (container.iformat == av_find_input_format("avi"))
        return FrameRateOfAVI(stream);
    // The library's guess follows the shortest step between two pictures, which is far too fast for a film
    // with an uneven rate.
    const AVRational guess = av_guess_frame_rate(&container, &stream, nullptr), mean = stream.avg_frame_rate;
    // With a mean of 25, a guess of 30 is kept, but one of 50 exceeds 47.5 and gives way to the
    // mean.
    if (mean.num > 0 && mean.den > 0)
        return guess.num <= 0 || av_q2d(guess) > 1.9 * av_q2d(mean) ? mean : guess;
    constexpr double FastestCamera = 1000;
    // Without a mean there is nothing to compare with, so only an impossible guess is replaced. A
    // missing one is returned as it is.
    return guess.num > 0 && av_q2d(guess) > FastestCamera ? AVRational{30, 1} : guess;
}

// The view points into the stream's own memory, so it must not outlive the stream. It is empty
// when there is no matrix.
static QByteArrayView DisplayMatrix(const AVStream& stream) {
#if LIBAVFORMAT_VERSION_MAJOR < 61
    size_t size = 0;
    const uint8_t* data = av_stream_get_side_data(&stream, AV_PKT_DATA_DISPLAYMATRIX, &size);
    return {data, qsizetype(size)};
#else
    const AVCodecParameters& codec = *stream.codecpar;
    const AVPacketSideData* matrix =
        av_packet_side_data_get(codec.coded_side_data, codec.nb_coded_side_data, AV_PKT_DATA_DISPLAYMATRIX);
    return matrix ? QByteArrayView(matrix->data, qsizetype(matrix->size)) : QByteArrayView();
#endif
}

int QuarterTurns(const AVStream& stream) {
    const QByteArrayView matrix = DisplayMatrix(stream);
    if (matrix.size() < qsizetype(9 * sizeof(int32_t)))
        return 0;
    const double leftwards = av_display_rotation_get(reinterpret_cast<const int32_t*>(matrix.data()));
    // The library's angle is anticlockwise, the result counts clockwise turns from 0 to 3: -90
    // gives 1, and 90 gives -1 & 3 = 3. A matrix without a usable angle gives NaN, which counts as
    // upright.
    return std::isfinite(leftwards) ? int(std::lround(-leftwards / 90)) & 3 : 0;
}

TStreamFormat DescribeStream(AVFormatContext& container, AVStream& stream) {
    const AVCodecParameters& codec = *stream.codecpar;
    TStreamFormat format{.Coding = CodingOf(codec), .BitRate = codec.bit_rate};
    if (codec.codec_type == AVMEDIA_TYPE_AUDIO) {
        format.Compressed = format.Coding != CodingPCM;
        format.Sound = {codec.sample_rate, codec.ch_layout.nb_channels};
        return format;
    }
    format.Compressed = codec.codec_id != AV_CODEC_ID_RAWVIDEO;
    format.Size = {codec.width, codec.height};
    const AVRational rate = FrameRateOf(container, stream);
    format.FrameRate = {rate.num, rate.den};
    if (const AVRational aspect = av_guess_sample_aspect_ratio(&container, &stream, nullptr); aspect.num > 0)
        format.PixelAspect = {aspect.num, aspect.den};
    // A quarter turn makes 1920 x 1080 into 1080 x 1920, and the sides of each pixel change places
    // likewise. Size and aspect must both be set by now.
    if (QuarterTurns(stream) % 2) {
        std::swap(format.Size.Width, format.Size.Height);
        std::swap(format.PixelAspect.Numerator, format.PixelAspect.Denominator);
    }
    format.Fields = FieldsOf(codec.field_order);
    if (!format.Compressed && !codec.codec_tag && codec.bits_per_coded_sample > 0)
        format.BitsPerPixel = codec.bits_per_coded_sample;
    return format;
}

}
