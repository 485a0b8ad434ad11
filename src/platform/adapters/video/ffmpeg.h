// Declarations that the files of the video adapter share.
#pragma once

#include <memory>
#include <mutex>

#include "platform/engines/video_engine.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/avstring.h>
#include <libavutil/imgutils.h>
#include <libswresample/swresample.h>
#include <libswscale/swscale.h>
}

namespace pixolan {

// Twice as many pixels as an 8K picture has. A picture whose header claims more gets no memory.
inline constexpr int64_t MostPixels = 8192 * 8192;
inline constexpr AVRational MediaUnit{1, int(MediaSecond)};

struct TFreeFFmpeg {
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
    void operator()(AVPacket* packet) const { av_packet_free(&packet); }
    void operator()(AVCodecContext* codec) const { avcodec_free_context(&codec); }
    void operator()(AVCodecParserContext* parser) const { av_parser_close(parser); }
    void operator()(SwrContext* resampler) const { swr_free(&resampler); }
    void operator()(SwsContext* scaler) const { sws_freeContext(scaler); }
};
template <typename T>
using TOwned = std::unique_ptr<T, TFreeFFmpeg>;

class TOptions {
public:
    TOptions() = default;
    TOptions(const TOptions&) = delete;
    ~TOptions() { av_dict_free(&fEntries); }

    void Set(const char* key, const char* value) { av_dict_set(&fEntries, key, value, 0); }
    AVDictionary** operator&() { return &fEntries; }

private:
    AVDictionary* fEntries = nullptr;
};

using TByteAccess = std::unique_ptr<AVIOContext, void (*)(AVIOContext*)>;
// The caller keeps the stream.
TByteAccess AccessStream(TStream& stream, bool forWriting);
// From now on the library gets meaningless bytes, which is enough for pictures that it only has to count.
void SkipInsteadOfReading(AVIOContext& access);
// Does the same, but each packet begins with its own bytes, which tell its kind.
void ReadOnlyHeads(AVIOContext& access);

// By default the scaler takes colours from pairs of RGB pixels, and reads behind the end of a row with an odd
// width.
inline int ScalerFlags(int sourceWidth) {
    return SWS_BICUBIC | (sourceWidth % 2 ? SWS_FULL_CHR_H_INP : 0);
}

// Converts pictures in any thread. Its tables are kept from one picture to the next.
class TScaler {
public:
    bool Convert(const AVFrame& source, const TPictureRows& rows);

private:
    bool Prepare(const AVFrame& source, AVPixelFormat format, TSize size);

    std::mutex fLock;
    TOwned<SwsContext> fContext;
    std::array<int, 8> fPreparedFor = {};
    TOwned<AVFrame> fAside;
};

// Sets the positions of the loudspeakers for the channels of TSoundFormat.
void SetSoundLayout(AVChannelLayout& layout, int channels);

AVPixelFormat FormatOfLayout(TPixelLayout layout);
// Returns null when memory is lacking.
TOwned<AVFrame> NewFrame(AVPixelFormat format, TSize size);
// Turns a frame by 1 to 3 quarters to the right. Returns null when memory is lacking.
TOwned<AVFrame> TurnFrame(const AVFrame& frame, int quarterTurns);
// Most films don't name their colour space. Players assume that of high-definition television from this size
// on.
inline AVColorSpace UsualColorSpace(int width, int height) {
    return width >= 1280 || height > 576 ? AVCOL_SPC_BT709 : AVCOL_SPC_SMPTE170M;
}
// `quarterTurns` to the right bring the frame upright. `usualColorSpace` is for a frame that doesn't name
// one.
TVideoPicture MakePicture(TOwned<AVFrame> frame, std::shared_ptr<TScaler> scaler, int quarterTurns = 0,
                          AVColorSpace usualColorSpace = AVCOL_SPC_SMPTE170M);
TVideoPicture CopyPicture(const TPictureRows& rows);
std::unique_ptr<IPictureDecoder> CreateDecoder(uint32_t coding, TSize size, int step);

int QuarterTurns(const AVStream& stream);
// Whether the pictures of a DV film in an AVI file contain its sound. The library then gives them times on a
// clock of their own, while the index goes on counting pictures.
bool HasSoundInPictures(const AVStream& stream);
// An AVI film counts all frames, also empty ones that only repeat the picture before them. Programs that copy
// films may count the ticks of a faster clock instead, and put a picture at some of them.
bool CountsTicks(AVStream& stream);
TStreamFormat DescribeStream(AVFormatContext& container, AVStream& stream);

std::unique_ptr<IFilm> OpenFilm(std::unique_ptr<TStream> stream, TContainers containers);
std::unique_ptr<IFilm> OpenURL(const QString& url, const std::atomic<bool>& isGivenUp);

std::span<const TCodecName> Encoders();
std::unique_ptr<IFilmWriter> CreateFilm(TStream& stream, const TRecordingSetup& setup);

}
