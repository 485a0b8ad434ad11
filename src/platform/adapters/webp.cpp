// libwebp is built without its assertions.
#include <cstring>
#include <memory>

#include <webp/decode.h>
#include <webp/demux.h>
#include <webp/encode.h>

#include "platform/engines/webp_engine.h"

namespace pixolan {

namespace {

const uint8_t* BytesOf(QByteArrayView data) {
    return reinterpret_cast<const uint8_t*>(data.data());
}

// Composes the animation's first frame on its canvas and copies that into the caller's rows. The
// result is the full height or 0, never a part, and progress isn't reported.
int DecodeFirstFrame(QByteArrayView file, const TWebPRows& rows) {
    WebPAnimDecoderOptions options;
    WebPAnimDecoderOptionsInit(&options);
    // The animation decoder only offers modes with four bytes per pixel, so rows without alpha get
    // the first three of them in the loop below.
    options.color_mode = MODE_BGRA;
    const WebPData data{BytesOf(file), size_t(file.size())};
    const std::unique_ptr<WebPAnimDecoder, decltype(&WebPAnimDecoderDelete)> decoder(
        WebPAnimDecoderNew(&data, &options), WebPAnimDecoderDelete);
    WebPAnimInfo info;
    uint8_t* pixel;
    int time;
    // The loop below goes by the size of `rows`, so a smaller canvas would be read past its end.
    // The pixels belong to the decoder and must be copied while it lives.
    if (!decoder || !WebPAnimDecoderGetInfo(decoder.get(), &info) || int(info.canvas_width) != rows.Width ||
        int(info.canvas_height) != rows.Height || !WebPAnimDecoderGetNext(decoder.get(), &pixel, &time))
        return 0;
    const int pixelSize = rows.HasAlpha ? 4 : 3;
    // The canvas has no gaps between its rows, so `pixel` simply runs on, while each row of the
    // destination is found by its step.
    for (int y = 0; y < rows.Height; ++y)
        for (int x = 0; x < rows.Width; ++x, pixel += 4)
            std::memcpy(rows.Top + int64_t(y) * rows.Step + x * pixelSize, pixel, pixelSize);
    return rows.Height;
}

// Does the same as the library's simple functions, but in several threads, and can be cancelled.
QByteArray EncodeRows(const TWebPRows& rows, std::optional<float> quality,
                      const std::function<bool(int)>& onPercent) {
    constexpr float UsualEffort = 70; // of lossless coding
    WebPConfig config;
    WebPPicture picture;
    if (!WebPConfigPreset(&config, WEBP_PRESET_DEFAULT, quality.value_or(UsualEffort)) ||
        !WebPPictureInit(&picture))
        return {};
    // No quality means lossless. This must be set before the import, which keeps ARGB or converts
    // to YUV accordingly, and the conversion loses colour.
    config.lossless = picture.use_argb = !quality;
    config.thread_level = 1;
    // A C function pointer can't capture anything, so the callback travels as `user_data`. When it
    // returns false, WebPEncode fails and the result is empty.
    picture.user_data = const_cast<std::function<bool(int)>*>(&onPercent);
    picture.progress_hook = [](int percent, const WebPPicture* watched) -> int {
        return (*static_cast<const std::function<bool(int)>*>(watched->user_data))(percent);
    };
    picture.width = rows.Width;
    picture.height = rows.Height;
    const std::unique_ptr<WebPPicture, decltype(&WebPPictureFree)> pictureOwner(&picture, WebPPictureFree);
    WebPMemoryWriter writer;
    WebPMemoryWriterInit(&writer);
    const std::unique_ptr<WebPMemoryWriter, decltype(&WebPMemoryWriterClear)> writerOwner(
        &writer, WebPMemoryWriterClear);
    picture.writer = WebPMemoryWrite;
    picture.custom_ptr = &writer;
    const auto import = rows.HasAlpha ? WebPPictureImportBGRA : WebPPictureImportBGR;
    if (!import(&picture, rows.Top, rows.Step) || !WebPEncode(&config, &picture))
        return {};
    // Copies the bytes, as `writerOwner` frees the originals on return.
    return QByteArray(reinterpret_cast<const char*>(writer.mem), qsizetype(writer.size));
}

class TLibWebPEngine final : public IWebPEngine {
public:
    // The library packs one part into each byte: 0x010203 becomes 1.2.3.
    QString Version() const override {
        const int version = WebPGetDecoderVersion();
        return QString("%1.%2.%3").arg(version >> 16).arg(version >> 8 & 0xFF).arg(version & 0xFF);
    }

    std::optional<TWebPFacts> Identify(QByteArrayView head) override {
        WebPBitstreamFeatures features;
        if (WebPGetFeatures(BytesOf(head), head.size(), &features) != VP8_STATUS_OK)
            return std::nullopt;
        // An animation counts as having alpha whatever its header says, since its frames needn't
        // cover the whole canvas.
        return TWebPFacts{features.width, features.height, features.has_alpha || features.has_animation,
                          features.has_animation != 0};
    }

    // Returns the full height only for a complete picture, otherwise a smaller number of rows.
    int Decode(QByteArrayView file, const TWebPRows& rows,
               const std::function<bool(int)>& onPercent) override {
        WebPDecoderConfig config;
        if (!WebPInitDecoderConfig(&config) ||
            WebPGetFeatures(BytesOf(file), file.size(), &config.input) != VP8_STATUS_OK)
            return 0;
        if (config.input.has_animation)
            return DecodeFirstFrame(file, rows);
        config.output.colorspace = rows.HasAlpha ? MODE_BGRA : MODE_BGR;
        // The library writes straight into the caller's rows and doesn't free them. The step may
        // be negative, but the size below must not be.
        config.output.is_external_memory = true;
        config.output.u.RGBA = {rows.Top, rows.Step, size_t(std::abs(rows.Step)) * rows.Height};
        const std::unique_ptr<WebPIDecoder, decltype(&WebPIDelete)> decoder(WebPIDecode(nullptr, 0, &config),
                                                                            WebPIDelete);
        // The decoder gets more of the data in each step, so that it can be stopped, and tells how far it
        // came.
        int complete = 0;
        for (int percent = 5; decoder && percent <= 100; percent += 5) {
            // Each call passes the data from its start, not just the new part: of 1000 bytes first
            // 50, then 100, at last all.
            const VP8StatusCode status =
                WebPIUpdate(decoder.get(), BytesOf(file), file.size() * percent / 100);
            if (status == VP8_STATUS_OK)
                return rows.Height;
            // Asked before the loop can end, so that rows finished before a cancellation or an
            // error still count.
            WebPIDecGetRGB(decoder.get(), &complete, nullptr, nullptr, nullptr);
            if (status != VP8_STATUS_SUSPENDED || !onPercent(percent))
                break;
        }
        // If all 600 rows are there but the decoder never reported success, this gives 599, which
        // can't be mistaken for a complete picture.
        return std::min(complete, rows.Height - 1);
    }

    QByteArray Encode(const TWebPRows& rows, std::optional<float> quality,
                      const std::function<bool(int)>& onPercent) override {
        return EncodeRows(rows, quality, onPercent);
    }
};

}

}

PIXOLAN_ENGINE(pixolan::TLibWebPEngine)
