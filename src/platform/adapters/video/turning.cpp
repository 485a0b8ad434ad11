// Turns the pictures of phones upright. The planes are turned before the conversion to RGB, as they have half
// as many bytes.
#include <algorithm>

#include "platform/adapters/video/ffmpeg.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

namespace pixolan {

// Works in strips, so that the rows that are read crosswise stay in the cache.
template <typename TSample>
static void TurnPlane(const AVFrame& from, AVFrame& to, int plane, TSize stored, int quarterTurns) {
    constexpr int Strip = 64;
    const int64_t row = from.linesize[plane] / int(sizeof(TSample));
    const int64_t right = stored.Width - 1, bottom = (stored.Height - 1) * row;
    // For each turn: where the top left sample lies, and the steps to its neighbours on the right and below.
    const int64_t walks[][3] = {{bottom, -row, 1}, {bottom + right, -1, -row}, {right, row, -1}};
    const auto [corner, across, down] = walks[quarterTurns - 1];
    const TSize size = quarterTurns % 2 ? TSize{stored.Height, stored.Width} : stored;
    for (int left = 0; left < size.Width; left += Strip) {
        const int count = std::min(Strip, size.Width - left);
        for (int y = 0; y < size.Height; ++y) {
            const auto* source =
                reinterpret_cast<const TSample*>(from.data[plane]) + corner + y * down + left * across;
            auto* target =
                reinterpret_cast<TSample*>(to.data[plane] + int64_t(y) * to.linesize[plane]) + left;
            for (int x = 0; x < count; ++x)
                target[x] = source[x * across];
        }
    }
}

// Each sample of a plane must cover a square of pixels.
static bool CanBeTurned(const AVPixFmtDescriptor& format) {
    return (format.flags & AV_PIX_FMT_FLAG_PLANAR) && format.log2_chroma_w == format.log2_chroma_h &&
           format.nb_components == 3 && format.comp[2].plane != format.comp[1].plane &&
           format.comp[0].step <= 2;
}

TOwned<AVFrame> TurnFrame(const AVFrame& frame, int quarterTurns) {
    const TSize stored{frame.width, frame.height};
    const AVPixFmtDescriptor& format = *av_pix_fmt_desc_get(AVPixelFormat(frame.format));
    if (frame.format != AV_PIX_FMT_BGRA && !CanBeTurned(format)) {
        const TOwned<AVFrame> plain = NewFrame(AV_PIX_FMT_BGRA, stored);
        const bool converted = plain && TScaler().Convert(frame, {TPixelLayout::BGR32, stored, plain->data[0],
                                                                  plain->linesize[0]});
        return converted ? TurnFrame(*plain, quarterTurns) : nullptr;
    }
    TOwned<AVFrame> turned =
        NewFrame(AVPixelFormat(frame.format), quarterTurns % 2 ? TSize{stored.Height, stored.Width} : stored);
    if (!turned)
        return nullptr;
    turned->colorspace = frame.colorspace;
    turned->color_range = frame.color_range;
    const int bytes = format.comp[0].step;
    const auto turn = bytes == 1   ? TurnPlane<uint8_t>
                      : bytes == 2 ? TurnPlane<uint16_t>
                                   : TurnPlane<uint32_t>;
    for (int plane = 0; plane < av_pix_fmt_count_planes(AVPixelFormat(frame.format)); ++plane) {
        const int shift = plane == 0 ? 0 : format.log2_chroma_w;
        turn(frame, *turned, plane,
             {AV_CEIL_RSHIFT(stored.Width, shift), AV_CEIL_RSHIFT(stored.Height, shift)}, quarterTurns);
    }
    return turned;
}

}
