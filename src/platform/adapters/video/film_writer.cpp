// Writes AVI and ASF files.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "platform/adapters/video/ffmpeg.h"

extern "C" {
#include <libavutil/audio_fifo.h>
}

namespace pixolan {

namespace {

// Pictures and sound each run through a converter and an encoder, and the finished packets meet in
// Store, which hands them to one container that writes to the stream. Pictures without a coding
// skip the encoder and are stored as plain rows. Begin must succeed before anything else, because
// it creates the container, the encoders and the header, and CreateFilm sees to that. Finish must
// come last, because it empties the encoders and writes the trailer. The first library error stays
// in fError and makes later writes fail.
constexpr TStreamKind Pictures = TStreamKind::Pictures, Sound = TStreamKind::Sound;
constexpr TCodecName Names[] = {{Pictures, FourCC("MJPG"), "Motion JPEG"},
                                {Pictures, FourCC("FMP4"), "MPEG-4"},
                                {Pictures, FourCC("HFYU"), "HuffYUV"},
                                {Pictures, FourCC("FFV1"), "FFV1"},
                                {Pictures, FourCC("WMV1"), "WMV 1"},
                                {Pictures, FourCC("WMV2"), "WMV 2"},
                                {Sound, CodingPCM, "PCM"},
                                {Sound, 80, "MP2"},
                                {Sound, 353, "WMA 2"}};

// Codings of pictures and of sound have separate numbers: 1 stands for PCM, and also for run-length pictures.
const AVCodec* FindEncoder(TStreamKind kind, uint32_t coding) {
    // The search compares codings alone and stops at the first match, so a number must not appear
    // in the table for both kinds.
    const auto name = std::ranges::find(Names, coding, &TCodecName::Coding);
    if (name == std::end(Names) || name->Kind != kind)
        return nullptr;
    const AVCodecTag* tags[] = {
        kind == Sound ? avformat_get_riff_audio_tags() : avformat_get_riff_video_tags(), nullptr};
    return avcodec_find_encoder(av_codec_get_id(tags, coding));
}

class TFilmWriter final : public IFilmWriter {
public:
    TFilmWriter(TStream& stream, const TRecordingSetup& setup)
        : fSetup(setup), fBytes(AccessStream(stream, true)) {}
    // Frees everything without writing a trailer, so a film is only complete after Finish. The
    // container doesn't own its byte access, which fBytes releases afterwards.
    ~TFilmWriter() override {
        avformat_free_context(fContainer);
        av_audio_fifo_free(fWaitingSound);
    }

    bool Begin();
    bool WritePicture(const IVideoPicture& picture, int64_t frame) override;
    bool RepeatPicture(int64_t frame) override;
    bool WriteSound(const QByteArray& bytes) override;
    bool Finish() override;
    int Error() const override { return fError; }

private:
    struct TOutput {
        AVStream* Stream = nullptr;
        TOwned<AVCodecContext> Encoder; // none for plain rows
    };

    bool Check(int result);
    bool AddPlainPictures();
    bool AddCodedPictures();
    bool AddSound();
    bool OpenEncoder(TOutput& output);
    bool MakePlainRows(const IVideoPicture& picture);
    bool Encode(TOutput& output, const AVFrame* frame);
    bool Store(TOutput& output, AVPacket& packet, AVRational unit);
    bool EncodeWaitingSound(bool all);
    // The layout in which pictures are passed to the encoder.
    TPixelLayout PlainLayout() const {
        return fSetup.Layout == TPixelLayout::BGR32 ? TPixelLayout::BGR32 : TPixelLayout::BGR24;
    }
    // The length of one picture in seconds, which is the rate upside down: 25/1 gives 1/25. Frame
    // numbers serve as times in this unit.
    AVRational FrameUnit() const { return {fSetup.FrameRate.Denominator, fSetup.FrameRate.Numerator}; }

    TRecordingSetup fSetup;
    TByteAccess fBytes;
    AVFormatContext* fContainer = nullptr;
    TOutput fPictures;
    TOutput fSound;
    TOwned<SwsContext> fScaler;
    // Kept after writing so that RepeatPicture can send it again. Which of fLast and fLastRows is
    // set depends on whether there is an encoder.
    TOwned<AVFrame> fLast;      // the last picture for the encoder
    TOwned<AVPacket> fLastRows; // the last picture as plain rows
    TOwned<SwrContext> fResampler;
    AVAudioFifo* fWaitingSound = nullptr;
    int64_t fSoundBlocks = 0;
    int fError = 0;
};

// Keeps only the first error, as a positive number: AVERROR(ENOMEM) becomes ENOMEM. It also
// returns false for a good result if an earlier step failed.
bool TFilmWriter::Check(int result) {
    if (fError == 0 && result < 0)
        fError = -result;
    return fError == 0;
}

bool TFilmWriter::Begin() {
    if (!Check(avformat_alloc_output_context2(&fContainer, nullptr, fSetup.IsASF ? "asf" : "avi", nullptr)))
        return false;
    fContainer->pb = fBytes.get();
    // Plain rows are only offered in AVI, so a coding of 0 means WMV 2 in ASF.
    if (fSetup.IsASF && fSetup.PictureCoding == 0)
        fSetup.PictureCoding = FourCC("WMV2");
    if (fSetup.SoundCoding == 0)
        fSetup.SoundCoding = fSetup.IsASF ? 353 : CodingPCM;
    // A width of 0 means a film without pictures. The rate must be positive because FrameUnit
    // divides by it.
    if (fSetup.Size.Width > 0 &&
        !(fSetup.FrameRate.IsPositive() && (fSetup.PictureCoding ? AddCodedPictures() : AddPlainPictures())))
        return false;
    if (fSetup.Sound.Rate > 0 && !AddSound())
        return false;
    TOptions options;
    // MakePlainRows stores the last row first. Without this option the AVI header would declare
    // the opposite order and plain pictures would appear upside down.
    options.Set("flipped_raw_rgb", "1");
    return Check(avformat_write_header(fContainer, &options));
}

bool TFilmWriter::AddPlainPictures() {
    AVStream* stream = fPictures.Stream = avformat_new_stream(fContainer, nullptr);
    stream->time_base = FrameUnit();
    stream->avg_frame_rate = av_inv_q(FrameUnit());
    AVCodecParameters& codec = *stream->codecpar;
    codec.codec_type = AVMEDIA_TYPE_VIDEO;
    codec.codec_id = AV_CODEC_ID_RAWVIDEO;
    codec.format = FormatOfLayout(fSetup.Layout);
    codec.width = fSetup.Size.Width;
    codec.height = fSetup.Size.Height;
    // A row of one pixel has as many bytes as a pixel, so three bytes give 24 bits.
    codec.bits_per_coded_sample = 8 * TightStep(fSetup.Layout, 1);
    // This relies on the order of TPixelLayout: layouts behind Palette8 can't be stored as plain
    // rows, and Begin fails for them.
    return fSetup.Layout <= TPixelLayout::Palette8;
}

bool TFilmWriter::AddCodedPictures() {
    const AVCodec* codec = FindEncoder(Pictures, fSetup.PictureCoding);
    if (!codec)
        return false;
    fPictures.Encoder.reset(avcodec_alloc_context3(codec));
    AVCodecContext& encoder = *fPictures.Encoder;
    const bool evenSides = codec->id == AV_CODEC_ID_WMV1 || codec->id == AV_CODEC_ID_WMV2;
    // An odd side grows by one for WMV, so 719 becomes 720. WritePicture has the picture converted
    // to this size, not to that of the setup.
    encoder.width = fSetup.Size.Width + (evenSides ? fSetup.Size.Width % 2 : 0);
    encoder.height = fSetup.Size.Height + (evenSides ? fSetup.Size.Height % 2 : 0);
    // MPEG-4 has 16 bits for each part of the rate's fraction.
    av_reduce(&encoder.time_base.num, &encoder.time_base.den, FrameUnit().num, FrameUnit().den, 65535);
    encoder.framerate = av_inv_q(encoder.time_base);
    if (codec->id == AV_CODEC_ID_HUFFYUV || codec->id == AV_CODEC_ID_FFV1) {
        // The lossless encoders get RGB, which avoids the loss of a conversion to YUV. The fourth
        // byte of BGR32 is kept as well.
        encoder.pix_fmt = fSetup.Layout == TPixelLayout::BGR32 ? AV_PIX_FMT_BGRA
                          : codec->id == AV_CODEC_ID_FFV1      ? AV_PIX_FMT_BGR0
                                                               : AV_PIX_FMT_RGB24;
    } else {
        encoder.pix_fmt = codec->id == AV_CODEC_ID_MJPEG ? AV_PIX_FMT_YUVJ420P : AV_PIX_FMT_YUV420P;
        // Quality 0 gives the quantizer 31 (coarsest), 0.5 gives 16.5, and 1 or more gives 2
        // (finest). A negative quality means that none was chosen and gives 3.
        const double quantizer = fSetup.Quality >= 0 ? 31 - 29 * std::min(fSetup.Quality, 1.0) : 3;
        encoder.flags |= AV_CODEC_FLAG_QSCALE;
        encoder.global_quality = int(quantizer * FF_QP2LAMBDA);
    }
    // Both sides have the same size, so this only changes the pixel format.
    fScaler.reset(sws_getContext(encoder.width, encoder.height, FormatOfLayout(PlainLayout()), encoder.width,
                                 encoder.height, encoder.pix_fmt,
                                 ScalerFlags(encoder.width) | SWS_ACCURATE_RND, nullptr, nullptr, nullptr));
    if (!fScaler)
        return false;
    // Players guess the colour space of these films by their size. That of Motion JPEG is always the same.
    if (encoder.pix_fmt == AV_PIX_FMT_YUV420P) {
        encoder.colorspace = UsualColorSpace(encoder.width, encoder.height);
        // The library takes these factors as fixed-point numbers with 16 bits behind the point, so
        // this is 1.0.
        constexpr int unchanged = 1 << 16; // contrast and saturation
        // The scaler must calculate with the same colour space that the encoder writes into the
        // film, or the colours would shift.
        sws_setColorspaceDetails(fScaler.get(), sws_getCoefficients(SWS_CS_DEFAULT), 0,
                                 sws_getCoefficients(encoder.colorspace), 0, 0, unchanged, unchanged);
    }
    return OpenEncoder(fPictures);
}

bool TFilmWriter::AddSound() {
    const AVCodec* codec = FindEncoder(Sound, fSetup.SoundCoding);
    if (!codec)
        return false;
    fSound.Encoder.reset(avcodec_alloc_context3(codec));
    AVCodecContext& encoder = *fSound.Encoder;
    const TSoundFormat given = fSetup.Sound;
    const bool plain = fSetup.SoundCoding == CodingPCM;
    encoder.sample_fmt = codec->id == AV_CODEC_ID_WMAV2 ? AV_SAMPLE_FMT_FLTP : AV_SAMPLE_FMT_S16;
    // PCM keeps its rate. The other encoders get 48000 or 44100, so 22050 is resampled to 44100.
    encoder.sample_rate = plain || given.Rate == 48000 ? given.Rate : 44100;
    encoder.time_base = {1, encoder.sample_rate};
    SetSoundLayout(encoder.ch_layout, plain ? given.Channels : std::min(given.Channels, 2));
    if (!plain)
        encoder.bit_rate = 96'000 * encoder.ch_layout.nb_channels;
    AVChannelLayout channels;
    SetSoundLayout(channels, given.Channels);
    SwrContext* resampler = nullptr;
    swr_alloc_set_opts2(&resampler, &encoder.ch_layout, encoder.sample_fmt, encoder.sample_rate, &channels,
                        AV_SAMPLE_FMT_S16, given.Rate, 0, nullptr);
    fResampler.reset(resampler);
    // 4096 is only the initial room; the queue grows when more is written.
    fWaitingSound = av_audio_fifo_alloc(encoder.sample_fmt, encoder.ch_layout.nb_channels, 4096);
    return resampler && fWaitingSound && Check(swr_init(resampler)) && OpenEncoder(fSound);
}

bool TFilmWriter::OpenEncoder(TOutput& output) {
    // Such containers keep the codec's headers in their own header instead of in the packets. The
    // encoder must know this before it is opened.
    if (fContainer->oformat->flags & AVFMT_GLOBALHEADER)
        output.Encoder->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
    if (!Check(avcodec_open2(output.Encoder.get(), nullptr, nullptr)))
        return false;
    output.Stream = avformat_new_stream(fContainer, nullptr);
    // Not the encoder's unit for pictures, since that may have been rounded to 16 bits while frame
    // numbers count in FrameUnit.
    output.Stream->time_base = &output == &fPictures ? FrameUnit() : output.Encoder->time_base;
    output.Stream->avg_frame_rate = output.Encoder->framerate;
    return Check(avcodec_parameters_from_context(output.Stream->codecpar, output.Encoder.get()));
}

bool TFilmWriter::Store(TOutput& output, AVPacket& packet, AVRational unit) {
    packet.stream_index = output.Stream->index;
    // Writing the header may change a stream's unit. ASF counts milliseconds, so frame 50 at 25
    // pictures a second becomes 2000.
    av_packet_rescale_ts(&packet, unit, output.Stream->time_base);
    // The library takes over the packet's data and leaves the packet empty, so Encode can use it
    // again and RepeatPicture has to pass a clone.
    return Check(av_interleaved_write_frame(fContainer, &packet)) && Check(fBytes->error);
}

// A null frame tells the encoder that no more will come and brings out what it still holds. One
// frame may yield no packet or several, hence the loop.
bool TFilmWriter::Encode(TOutput& output, const AVFrame* frame) {
    const TOwned<AVPacket> packet(av_packet_alloc());
    Check(avcodec_send_frame(output.Encoder.get(), frame));
    while (fError == 0 && avcodec_receive_packet(output.Encoder.get(), packet.get()) == 0)
        Store(output, *packet, &output == &fPictures ? FrameUnit() : output.Encoder->time_base);
    return fError == 0;
}

// Rows are stored as in a bitmap file: the last row first, each padded to a multiple of 4 bytes.
bool TFilmWriter::MakePlainRows(const IVideoPicture& picture) {
    // Five pixels of three bytes make 15 bytes, which are padded to 16.
    const int tightStep = TightStep(fSetup.Layout, fSetup.Size.Width), step = (tightStep + 3) & ~3;
    const int64_t size = int64_t(step) * fSetup.Size.Height;
    fLastRows.reset(av_packet_alloc());
    AVPacket& rows = *fLastRows;
    if (!Check(size > INT32_MAX ? AVERROR(ENOMEM) : av_new_packet(&rows, int(size))))
        return false;
    // New packets aren't cleared, so the padding would otherwise carry random memory into the
    // file.
    for (int64_t row = 0; row < size; row += step)
        std::memset(rows.data + row + tightStep, 0, size_t(step - tightStep));
    // Starts at the last row and steps backwards. With three rows of 16 bytes, the top one goes to
    // offset 32, the next to 16 and the bottom one to 0.
    if (!picture.ConvertTo({fSetup.Layout, fSetup.Size, rows.data + size - step, -step}))
        return Check(AVERROR(EINVAL));
    if (fSetup.Layout == TPixelLayout::Palette8)
        if (uint8_t* palette = av_packet_new_side_data(&rows, AV_PKT_DATA_PALETTE, AVPALETTE_SIZE))
            std::memcpy(palette, picture.Palette(), AVPALETTE_SIZE);
    rows.duration = 1;
    rows.flags |= AV_PKT_FLAG_KEY;
    return true;
}

bool TFilmWriter::WritePicture(const IVideoPicture& picture, int64_t frame) {
    if (fError || !fPictures.Stream)
        return false;
    if (!fPictures.Encoder)
        return MakePlainRows(picture) && RepeatPicture(frame);
    const AVCodecContext& encoder = *fPictures.Encoder;
    const TSize size{encoder.width, encoder.height};
    const TOwned<AVFrame> plain = NewFrame(FormatOfLayout(PlainLayout()), size);
    // A new frame each time, because the encoder may still refer to the previous one.
    fLast = NewFrame(encoder.pix_fmt, size);
    if (!plain || !fLast || !picture.ConvertTo({PlainLayout(), size, plain->data[0], plain->linesize[0]}))
        return Check(AVERROR(ENOMEM));
    sws_scale(fScaler.get(), plain->data, plain->linesize, 0, size.Height, fLast->data, fLast->linesize);
    fLast->quality = encoder.global_quality;
    return RepeatPicture(frame);
}

// Also does the writing for WritePicture, which only prepares the picture. Fails if no picture
// came before. Frame numbers must rise from call to call.
bool TFilmWriter::RepeatPicture(int64_t frame) {
    if (fError || (!fLast && !fLastRows))
        return false;
    if (fLast) {
        fLast->pts = frame;
        return Encode(fPictures, fLast.get());
    }
    const TOwned<AVPacket> rows(av_packet_clone(fLastRows.get()));
    if (!rows)
        return Check(AVERROR(ENOMEM));
    rows->pts = rows->dts = frame;
    return Store(fPictures, *rows, FrameUnit());
}

TOwned<AVFrame> NewSoundFrame(const AVCodecContext& encoder, int blocks) {
    TOwned<AVFrame> frame(av_frame_alloc());
    frame->format = encoder.sample_fmt;
    frame->sample_rate = encoder.sample_rate;
    frame->nb_samples = blocks;
    av_channel_layout_copy(&frame->ch_layout, &encoder.ch_layout);
    return av_frame_get_buffer(frame.get(), 0) == 0 ? std::move(frame) : nullptr;
}

bool TFilmWriter::WriteSound(const QByteArray& bytes) {
    if (fError || !fSound.Stream)
        return false;
    const int blocks = int(bytes.size() / fSetup.Sound.BlockSize());
    const auto* given = reinterpret_cast<const uint8_t*>(bytes.constData());
    // The library gives an upper limit for the resampled length. One more keeps it above zero, as
    // a frame without samples gets no buffer.
    const TOwned<AVFrame> frame =
        NewSoundFrame(*fSound.Encoder, swr_get_out_samples(fResampler.get(), blocks) + 1);
    if (!frame)
        return Check(AVERROR(ENOMEM));
    const int made = swr_convert(fResampler.get(), frame->extended_data, frame->nb_samples, &given, blocks);
    return Check(made) &&
           Check(av_audio_fifo_write(fWaitingSound, reinterpret_cast<void**>(frame->extended_data), made)) &&
           EncodeWaitingSound(false);
}

// Encoders take pieces of a fixed length; only the last may be shorter.
bool TFilmWriter::EncodeWaitingSound(bool all) {
    // A frame size of 0 means that the encoder takes any length, as with PCM.
    const int piece = fSound.Encoder->frame_size > 0 ? fSound.Encoder->frame_size : 4096;
    // With pieces of 2048 and 5000 blocks waiting, two pieces are encoded and 904 blocks stay for
    // the next call. With all set, they go out as a short last piece.
    while (fError == 0 && av_audio_fifo_size(fWaitingSound) >= (all ? 1 : piece)) {
        const int blocks = std::min(piece, av_audio_fifo_size(fWaitingSound));
        const TOwned<AVFrame> frame = NewSoundFrame(*fSound.Encoder, blocks);
        if (!frame)
            return Check(AVERROR(ENOMEM));
        av_audio_fifo_read(fWaitingSound, reinterpret_cast<void**>(frame->extended_data), blocks);
        // The encoder's unit is one sample period, so the number of blocks sent so far is the
        // time.
        frame->pts = fSoundBlocks;
        fSoundBlocks += blocks;
        Encode(fSound, frame.get());
    }
    return fError == 0;
}

bool TFilmWriter::Finish() {
    // Waiting sound has to go before the null frame, after which the encoder accepts nothing. Both
    // encoders must be empty before the trailer.
    if (fError || (fPictures.Encoder && !Encode(fPictures, nullptr)) ||
        (fSound.Encoder && !(EncodeWaitingSound(true) && Encode(fSound, nullptr))) ||
        !Check(av_write_trailer(fContainer)))
        return false;
    // Some bytes may still be buffered, so a failed write may only show after this.
    avio_flush(fBytes.get());
    return Check(fBytes->error);
}

}

std::span<const TCodecName> Encoders() {
    return Names;
}

// Returns null if Begin fails, so callers only get writers whose header is written.
std::unique_ptr<IFilmWriter> CreateFilm(TStream& stream, const TRecordingSetup& setup) {
    auto writer = std::make_unique<TFilmWriter>(stream, setup);
    return writer->Begin() ? std::move(writer) : nullptr;
}

}
