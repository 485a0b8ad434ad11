// Decoded pictures, and their conversion to other layouts.
#include <algorithm>
#include <cstring>

#include "platform/adapters/video/ffmpeg.h"

namespace pixolan {

namespace {

// Where the planes of a picture begin and how far their rows are apart, in the form that FFmpeg
// takes. It owns no memory, so the rows it was made from must outlive it.
struct TPlanes {
    uint8_t* Data[4] = {};
    int Steps[4] = {};
};

// Finds the planes behind each other in one block. For I420 with a step of 8 and a height of 3,
// the second plane begins at byte 24 and the third at 32, as the small planes have rows of 4 bytes
// and their height is rounded up to 2.
TPlanes PlanesOf(const TPictureRows& rows) {
    TPlanes planes{{rows.Top}, {rows.Step}};
    const int halfStep = (rows.Step + 1) / 2;
    if (rows.Layout == TPixelLayout::Palette8) {
        planes.Data[1] = reinterpret_cast<uint8_t*>(const_cast<uint32_t*>(rows.Palette));
    } else if (rows.Layout == TPixelLayout::NV12) {
        planes.Data[1] = rows.Top + int64_t(rows.Step) * rows.Size.Height;
        planes.Steps[1] = halfStep * 2;
    } else if (rows.Layout == TPixelLayout::I420) {
        planes.Data[1] = rows.Top + int64_t(rows.Step) * rows.Size.Height;
        planes.Data[2] = planes.Data[1] + int64_t(halfStep) * ((rows.Size.Height + 1) / 2);
        planes.Steps[1] = planes.Steps[2] = halfStep;
    }
    return planes;
}

void CopyPlanes(uint8_t* const* to, const int* toSteps, uint8_t* const* from, const int* fromSteps,
                int format, TSize size) {
    // The casts only reconcile the const qualifiers. Both sides must have the given format and
    // size, as nothing is converted here.
    av_image_copy(const_cast<uint8_t**>(to), const_cast<int*>(toSteps), const_cast<const uint8_t**>(from),
                  fromSteps, AVPixelFormat(format), size.Width, size.Height);
}

void CopyFrameTo(const AVFrame& frame, const TPictureRows& rows) {
    const TPlanes planes = PlanesOf(rows);
    // av_image_copy would also write the colours through Data[1], which is the caller's constant
    // palette. So only the indices are copied, one byte for each pixel.
    if (rows.Layout == TPixelLayout::Palette8)
        av_image_copy_plane(rows.Top, rows.Step, frame.data[0], frame.linesize[0], frame.width, frame.height);
    else
        CopyPlanes(planes.Data, planes.Steps, frame.data, frame.linesize, frame.format, rows.Size);
}

// The scaler always writes 16 pixels at once, even behind the end of a row.
bool SuitsScaler(const TPictureRows& rows) {
    // A width of 1920 can suit, but 1366 leaves a remainder of 6 and needs the detour through a
    // frame of our own.
    const bool packed = rows.Layout == TPixelLayout::BGR24 || rows.Layout == TPixelLayout::BGR32;
    return packed && rows.Size.Width % 16 == 0 && rows.Step % 16 == 0 && uintptr_t(rows.Top) % 16 == 0;
}

// A picture owns its frame but shares the scaler with others of the same decoder. It can therefore
// still be converted after the decoder is gone.
class TFramePicture final : public IVideoPicture {
public:
    TFramePicture(TOwned<AVFrame> frame, std::shared_ptr<TScaler> scaler, int quarterTurns)
        : fFrame(std::move(frame)), fScaler(std::move(scaler)), fQuarterTurns(quarterTurns) {}

    TSize Size() const override {
        // An odd number of quarter turns swaps the sides: 1920 x 1080 is reported as 1080 x 1920.
        return fQuarterTurns % 2 ? TSize{fFrame->height, fFrame->width}
                                 : TSize{fFrame->width, fFrame->height};
    }
    bool ConvertTo(const TPictureRows& rows) const override {
        if (fQuarterTurns == 0)
            return fScaler->Convert(*fFrame, rows);
        // The frame is turned before it is scaled, as the rows describe the upright picture.
        const TOwned<AVFrame> upright = TurnFrame(*fFrame, fQuarterTurns);
        return upright && fScaler->Convert(*upright, rows);
    }
    const uint32_t* Palette() const override {
        // FFmpeg keeps the colours of such a frame in its second plane. The pointer is valid only
        // as long as this picture.
        return fFrame->format == AV_PIX_FMT_PAL8 ? reinterpret_cast<const uint32_t*>(fFrame->data[1])
                                                 : nullptr;
    }

private:
    TOwned<AVFrame> fFrame;
    std::shared_ptr<TScaler> fScaler;
    int fQuarterTurns;
};

class TRawDecoder final : public IPictureDecoder {
public:
    TRawDecoder(AVPixelFormat format, TSize size, int step, bool swapColors)
        : fFormat(format), fSize(size), fSwapColors(swapColors) {
        // These are the steps of rows without gaps. For I420 with a width of 6 they are 6, 3 and
        // 3; a step of 8 turns them into 8, 4 and 4. A step that isn't larger than the tight one
        // is ignored.
        av_image_fill_linesizes(fSteps, format, size.Width);
        // The gaps of the colour planes are smaller, in proportion to their rows.
        if (const int tight = fSteps[0]; tight > 0 && step > tight)
            for (int& planeStep : fSteps)
                planeStep = int(int64_t(planeStep) * step / tight);
    }

    TVideoPicture Decode(std::span<const uint8_t> data) override {
        uint8_t* planes[4];
        // Without a base address, this call only computes how many bytes the planes take. Shorter
        // data is refused before anything is read from it; surplus bytes are ignored.
        const int needed = av_image_fill_pointers(planes, fFormat, fSize.Height, nullptr, fSteps);
        TOwned<AVFrame> frame = NewFrame(fFormat, fSize);
        if (!frame || needed <= 0 || data.size() < size_t(needed))
            return nullptr;
        av_image_fill_pointers(planes, fFormat, fSize.Height, const_cast<uint8_t*>(data.data()), fSteps);
        // Data with the two colour planes in the opposite order is read by exchanging their
        // pointers, which works because both planes have the same size.
        if (fSwapColors)
            std::swap(planes[1], planes[2]);
        // The frame gets a copy, so the picture doesn't depend on `data` after the call.
        CopyPlanes(frame->data, frame->linesize, planes, fSteps, fFormat, fSize);
        return MakePicture(std::move(frame), fScaler);
    }

private:
    AVPixelFormat fFormat;
    TSize fSize;
    bool fSwapColors;
    int fSteps[4] = {};
    std::shared_ptr<TScaler> fScaler = std::make_shared<TScaler>();
};

// Hands one packet to the codec and asks for one picture. The codec keeps its state between calls,
// so the data must come in the order of the stream.
class TCompressedDecoder final : public IPictureDecoder {
public:
    explicit TCompressedDecoder(TOwned<AVCodecContext> codec) : fCodec(std::move(codec)) {}

    TVideoPicture Decode(std::span<const uint8_t> data) override {
        const TOwned<AVPacket> packet(av_packet_alloc());
        TOwned<AVFrame> frame(av_frame_alloc());
        if (data.empty() || av_new_packet(packet.get(), int(data.size())) < 0)
            return nullptr;
        // The codec may read a little beyond the data. av_new_packet adds the padding for that,
        // which the caller's span needn't have.
        std::memcpy(packet->data, data.data(), data.size());
        // Null doesn't have to mean damaged data: a codec that wants more packets before it
        // returns a picture also ends here.
        if (avcodec_send_packet(fCodec.get(), packet.get()) < 0 ||
            avcodec_receive_frame(fCodec.get(), frame.get()) < 0)
            return nullptr;
        return MakePicture(std::move(frame), fScaler);
    }

private:
    TOwned<AVCodecContext> fCodec;
    std::shared_ptr<TScaler> fScaler = std::make_shared<TScaler>();
};

}

// Makes the context for a conversion, or keeps the one from the last call if nothing about the
// task has changed. The caller must hold fLock.
bool TScaler::Prepare(const AVFrame& source, AVPixelFormat format, TSize size) {
    const std::array<int, 8> task = {source.width,       source.height, source.format, source.colorspace,
                                     source.color_range, format,        size.Width,    size.Height};
    // After a failure fPreparedFor already names the task, but there is no context. Testing both
    // makes the next call try again.
    if (fContext && task == fPreparedFor)
        return true;
    fPreparedFor = task;
    // The frame was made for the former format and size. Convert makes a new one when it needs it.
    fAside.reset();
    fContext.reset(sws_getContext(source.width, source.height, AVPixelFormat(source.format), size.Width,
                                  size.Height, format, ScalerFlags(source.width), nullptr, nullptr, nullptr));
    if (!fContext)
        return false;
    int *sourceTable, *targetTable, sourceFull, targetFull, brightness, contrast, saturation;
    // The context doesn't take the colour space and range from the frame, so they are set here.
    // Full-range brightness goes from 0 to 255 instead of 16 to 235, and would get too much
    // contrast if it were taken for the limited range. If the library has no such settings for
    // these formats, its defaults stay.
    if (sws_getColorspaceDetails(fContext.get(), &sourceTable, &sourceFull, &targetTable, &targetFull,
                                 &brightness, &contrast, &saturation) >= 0)
        sws_setColorspaceDetails(fContext.get(), sws_getCoefficients(source.colorspace),
                                 sourceFull || source.color_range == AVCOL_RANGE_JPEG,
                                 sws_getCoefficients(SWS_CS_DEFAULT), targetFull, brightness, contrast,
                                 saturation);
    return true;
}

bool TScaler::Convert(const AVFrame& source, const TPictureRows& rows) {
    const AVPixelFormat format = FormatOfLayout(rows.Layout);
    // Equal format and size need only a copy, without the scaler or its lock. Full-range YUV is
    // excepted, as its numbers must be converted to the limited range. The comparison relies on
    // the RGB and palette layouts coming before the YUV ones in the enumeration.
    if (source.format == format && rows.Size == TSize{source.width, source.height} &&
        (source.color_range != AVCOL_RANGE_JPEG || rows.Layout <= TPixelLayout::Palette8)) {
        CopyFrameTo(source, rows);
        return true;
    }
    // Pictures that share this scaler may be converted on several threads. The lock is held to the
    // end because fAside is read after scaling.
    const std::lock_guard lock(fLock);
    if (!Prepare(source, format, rows.Size))
        return false;
    auto scale = [&](uint8_t* const* data, const int* steps) {
        return sws_scale(fContext.get(), source.data, source.linesize, 0, source.height, data, steps) > 0;
    };
    if (SuitsScaler(rows)) {
        const TPlanes planes = PlanesOf(rows);
        return scale(planes.Data, planes.Steps);
    }
    // Prepare has dropped the frame if the task changed, so one that is still here has the right
    // format and size.
    if (!fAside)
        fAside = NewFrame(format, rows.Size);
    if (!fAside || !scale(fAside->data, fAside->linesize))
        return false;
    CopyFrameTo(*fAside, rows);
    return true;
}

// The table is indexed by the layout's number and must keep the order of the enumeration.
AVPixelFormat FormatOfLayout(TPixelLayout layout) {
    constexpr AVPixelFormat Formats[] = {AV_PIX_FMT_BGR24,   AV_PIX_FMT_BGRA,    AV_PIX_FMT_PAL8,
                                         AV_PIX_FMT_YUYV422, AV_PIX_FMT_YUV420P, AV_PIX_FMT_NV12};
    return Formats[int(layout)];
}

TOwned<AVFrame> NewFrame(AVPixelFormat format, TSize size) {
    TOwned<AVFrame> frame(av_frame_alloc());
    frame->format = format;
    frame->width = size.Width;
    frame->height = size.Height;
    // The format and size must be set before this, as the library computes the buffers from them.
    // Rows are padded to multiples of 64 bytes, which leaves room for the scaler's writes behind
    // their end.
    return av_frame_get_buffer(frame.get(), 64) == 0 ? std::move(frame) : nullptr;
}

TVideoPicture MakePicture(TOwned<AVFrame> frame, std::shared_ptr<TScaler> scaler, int quarterTurns,
                          AVColorSpace usualColorSpace) {
    // The library copies the number of the colour space from the file, even if the enumeration has no such
    // value.
    std::underlying_type_t<AVColorSpace> number;
    // Reading an enumeration with a value outside its range is undefined in C++, so the bytes are
    // copied into a plain number first. Values that are unknown or unspecified are replaced before
    // the scaler looks up their coefficients.
    std::memcpy(&number, &frame->colorspace, sizeof number);
    if (number >= AVCOL_SPC_NB || number == AVCOL_SPC_UNSPECIFIED)
        frame->colorspace = usualColorSpace;
    return std::make_shared<TFramePicture>(std::move(frame), std::move(scaler), quarterTurns);
}

// Copies the pixels, so the rows may be freed afterwards. For Palette8 this includes the colours,
// which PlanesOf passes as the second plane. The picture has a scaler of its own.
TVideoPicture CopyPicture(const TPictureRows& rows) {
    TOwned<AVFrame> frame = NewFrame(FormatOfLayout(rows.Layout), rows.Size);
    if (!frame)
        return nullptr;
    const TPlanes planes = PlanesOf(rows);
    CopyPlanes(frame->data, frame->linesize, planes.Data, planes.Steps, frame->format, rows.Size);
    return MakePicture(std::move(frame), std::make_shared<TScaler>());
}

std::unique_ptr<IPictureDecoder> CreateDecoder(uint32_t coding, TSize size, int step) {
    constexpr std::pair<uint32_t, AVPixelFormat> Raw[] = {{FourCC("YUY2"), AV_PIX_FMT_YUYV422},
                                                          {FourCC("UYVY"), AV_PIX_FMT_UYVY422},
                                                          {FourCC("YVYU"), AV_PIX_FMT_YVYU422},
                                                          {FourCC("I420"), AV_PIX_FMT_YUV420P},
                                                          {FourCC("YV12"), AV_PIX_FMT_YUV420P},
                                                          {FourCC("YVU9"), AV_PIX_FMT_YUV410P},
                                                          {FourCC("NV12"), AV_PIX_FMT_NV12},
                                                          {FourCC("NV21"), AV_PIX_FMT_NV21},
                                                          {FourCC("Y800"), AV_PIX_FMT_GRAY8},
                                                          {FourCC("RGB3"), AV_PIX_FMT_RGB24},
                                                          {CodingRGB24, AV_PIX_FMT_BGR24},
                                                          {CodingRGB32, AV_PIX_FMT_BGR0},
                                                          {23, AV_PIX_FMT_RGB565LE},
                                                          {24, AV_PIX_FMT_RGB555LE}};
    // The product is computed in 64 bits, as 65536 x 65536 would overflow an int and could slip
    // below the limit.
    if (size.Width <= 0 || size.Height <= 0 || int64_t(size.Width) * size.Height > MostPixels)
        return nullptr;
    // Only raw pictures use `step`. I420 and YV12 share a format and differ just in the exchange
    // of their colour planes.
    for (const auto& [name, format] : Raw)
        if (name == coding)
            return std::make_unique<TRawDecoder>(format, size, step,
                                                 coding == FourCC("YV12") || coding == FourCC("YVU9"));
    // Any other coding finds no decoder, and the result is null.
    const AVCodec* decoder = avcodec_find_decoder(coding == FourCC("MJPG")   ? AV_CODEC_ID_MJPEG
                                                  : coding == FourCC("H264") ? AV_CODEC_ID_H264
                                                                             : AV_CODEC_ID_NONE);
    if (!decoder)
        return nullptr;
    TOwned<AVCodecContext> codec(avcodec_alloc_context3(decoder));
    // Compressed data names its own size, which may differ from the one tested above, so the codec
    // gets the same limit.
    codec->max_pixels = MostPixels;
    if (avcodec_open2(codec.get(), decoder, nullptr) < 0)
        return nullptr;
    return std::make_unique<TCompressedDecoder>(std::move(codec));
}

}
