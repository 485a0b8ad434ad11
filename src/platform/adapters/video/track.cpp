#include "platform/adapters/video/track.h"

namespace pixolan {

std::optional<TMediaTime> ToMediaTime(int64_t stamp, AVRational unit) {
    constexpr TMediaTime Farthest = TMediaTime(1) << 58;
    const TMediaTime time = stamp == AV_NOPTS_VALUE ? INT64_MIN : av_rescale_q(stamp, unit, MediaUnit);
    return time > -Farthest && time < Farthest ? std::optional(time) : std::nullopt;
}

TTrack::TTrack(int index, const AVStream& stream, const TStreamFormat& format)
    : fIndex(index), fContainerIndex(stream.index), fUnit(stream.time_base),
      fQuarterTurns(QuarterTurns(stream)), fFormat(format),
      fParameters(avcodec_parameters_alloc(), [](AVCodecParameters* p) { avcodec_parameters_free(&p); }) {
    avcodec_parameters_copy(fParameters.get(), stream.codecpar);
}

bool TTrack::SetUse(TStreamUse use, bool quickly) {
    if (use == fUse)
        return true;
    TOwned<AVCodecContext> decoder;
    if (use == TStreamUse::Decoded) {
        const AVCodec* codec = avcodec_find_decoder(fParameters->codec_id);
        decoder.reset(codec ? avcodec_alloc_context3(codec) : nullptr);
        if (!decoder || avcodec_parameters_to_context(decoder.get(), fParameters.get()) < 0)
            return false;
        // Each thread needs memory for its own pictures, and delays one of them, in a slide show for seconds.
        const bool huge = int64_t(fFormat.Size.Width) * fFormat.Size.Height > MostPixels / 4;
        const bool slow = fFormat.FrameRate.Period() > MediaSecond / 5;
        decoder->thread_count = quickly || huge || slow ? 1 : 0;
        decoder->max_pixels = MostPixels;
        decoder->pkt_timebase = fUnit;
        if (avcodec_open2(decoder.get(), codec, nullptr) < 0)
            return false;
    }
    fDecoder = std::move(decoder);
    fUse = use;
    return true;
}

// Whether no picture needs another one. The library doesn't say so of CineForm films.
static bool HasOnlyKeyPictures(const AVCodecContext& decoder) {
    return decoder.codec_id == AV_CODEC_ID_CFHD ||
           (decoder.codec_descriptor->props & AV_CODEC_PROP_INTRA_ONLY);
}

void TTrack::Restart(bool atBeginning, bool hasDoubtfulKeys) {
    if (fDecoder)
        avcodec_flush_buffers(fDecoder.get());
    fResampler.reset();
    fAwaitsKey = !atBeginning && fParameters->codec_type == AVMEDIA_TYPE_VIDEO;
    fDoubtsKey = fAwaitsKey && hasDoubtfulKeys && fDecoder && !HasOnlyKeyPictures(*fDecoder);
    fLastStamp = AV_NOPTS_VALUE;
    fNextTime = atBeginning ? std::optional<TMediaTime>(0) : std::nullopt;
}

static bool IsKeyPicture(const AVFrame& frame) {
#ifdef AV_FRAME_FLAG_KEY
    return frame.flags & AV_FRAME_FLAG_KEY;
#else
    return frame.key_frame;
#endif
}

void TTrack::Take(const AVPacket* packet, std::deque<TMediaSample>& samples) {
    if (fUse == TStreamUse::Skipped || (packet && packet->size == 0))
        return;
    if (packet && fAwaitsKey) {
        // Some MPEG-4 films have two pictures in one packet and none in the next, which copying programs may
        // mark as a key picture.
        constexpr int LargestWithoutPicture = 19;
        const bool isEmpty =
            fParameters->codec_id == AV_CODEC_ID_MPEG4 && packet->size <= LargestWithoutPicture;
        if (!(packet->flags & AV_PKT_FLAG_KEY) || isEmpty)
            return;
        fAwaitsKey = false;
    }
    if (fUse == TStreamUse::Coded) {
        if (!packet)
            return;
        if (const auto time = ToMediaTime(packet->pts != AV_NOPTS_VALUE ? packet->pts : packet->dts, fUnit))
            fNextTime = time;
        samples.push_back({.Stream = fIndex,
                           .Time = fNextTime.value_or(0),
                           .Bytes = QByteArray(reinterpret_cast<const char*>(packet->data), packet->size)});
        return;
    }
    // Where an MPEG-4 film has two pictures in one packet, the times of its packets belong to other pictures.
    if (packet && packet->pts != AV_NOPTS_VALUE && fParameters->codec_id != AV_CODEC_ID_MPEG4)
        fTellsOrder |= packet->pts < std::exchange(fLastStamp, packet->pts);
    // Errors are ignored, as a damaged packet only costs its own picture. Others may wait behind it.
    avcodec_send_packet(fDecoder.get(), packet);
    for (int result = 0; result == 0 || result == AVERROR_INVALIDDATA;) {
        TOwned<AVFrame> frame(av_frame_alloc());
        result = avcodec_receive_frame(fDecoder.get(), frame.get());
        fDoubtsKey = fDoubtsKey && (result != 0 || !IsKeyPicture(*frame));
        if (result == 0 && !fDoubtsKey)
            AddFrame(std::move(frame), samples);
    }
}

void TTrack::AddFrame(TOwned<AVFrame> frame, std::deque<TMediaSample>& samples) {
    // The library's best guess doesn't trust any time after some wrong ones, as joined films have. But it is
    // needed for films that were copied from AVI files, whose times only tell when pictures are decoded.
    const bool isSure = fTellsOrder && frame->pts != AV_NOPTS_VALUE;
    if (const auto time = ToMediaTime(isSure ? frame->pts : frame->best_effort_timestamp, fUnit))
        fNextTime = time;
    if (!fNextTime)
        return;
    TMediaSample sample{.Stream = fIndex, .Time = *fNextTime};
    if (fParameters->codec_type == AVMEDIA_TYPE_VIDEO) {
        fHidesKeys = frame->pict_type == AV_PICTURE_TYPE_NONE && !HasOnlyKeyPictures(*fDecoder);
        const AVColorSpace usual = UsualColorSpace(frame->width, frame->height);
        sample.Picture = MakePicture(std::move(frame), fScaler, fQuarterTurns, usual);
        *fNextTime += fFormat.FrameRate.Period();
    } else {
        sample.Bytes = SoundOf(*frame);
        sample.Sound = fFormat.Sound;
        if (sample.Bytes.isEmpty())
            return;
        *fNextTime += sample.Sound.TimeOf(sample.Bytes.size());
    }
    samples.push_back(std::move(sample));
}

// By default the library takes four channels for left, right, centre and one at the back.
void SetSoundLayout(AVChannelLayout& layout, int channels) {
    if (channels == 4)
        av_channel_layout_from_mask(&layout, AV_CH_LAYOUT_QUAD);
    else
        av_channel_layout_default(&layout, channels);
}

// Returns the sound in the format of the stream's beginning, as the format may change on the way.
QByteArray TTrack::SoundOf(const AVFrame& frame) {
    const TOwned<AVFrame> source(av_frame_clone(&frame));
    if (source->ch_layout.order == AV_CHANNEL_ORDER_UNSPEC)
        SetSoundLayout(source->ch_layout, frame.ch_layout.nb_channels);
    for (int attempt = 0; attempt < 2; ++attempt) {
        const TOwned<AVFrame> plain(av_frame_alloc());
        plain->format = AV_SAMPLE_FMT_S16;
        plain->sample_rate = fFormat.Sound.Rate;
        SetSoundLayout(plain->ch_layout, fFormat.Sound.Channels);
        if (!fResampler)
            fResampler.reset(swr_alloc());
        if (swr_convert_frame(fResampler.get(), plain.get(), source.get()) == 0)
            return {reinterpret_cast<const char*>(plain->data[0]),
                    qsizetype(plain->nb_samples) * fFormat.Sound.BlockSize()};
        fResampler.reset();
    }
    return {};
}

}
