// One stream of a film on its way from packets to samples.
#pragma once

#include <deque>
#include <optional>

#include "platform/adapters/video/ffmpeg.h"

namespace pixolan {

// On the container's clock. Nothing for a missing time, and for one so far out that sums would overflow.
std::optional<TMediaTime> ToMediaTime(int64_t stamp, AVRational unit);

class TTrack {
public:
    // `index` is the stream's number among ours.
    TTrack(int index, const AVStream& stream, const TStreamFormat& format);

    int ContainerIndex() const { return fContainerIndex; }
    bool HasPalette() const { return fParameters->format == AV_PIX_FMT_PAL8; }
    TStreamUse Use() const { return fUse; }
    // `quickly`: for a single picture, which threads would only hold back.
    bool SetUse(TStreamUse use, bool quickly = false);

    // Adds what the packet gives, with times on the container's clock. nullptr: the film has ended.
    void Take(const AVPacket* packet, std::deque<TMediaSample>& samples);
    // After a jump. Within the film nothing is of use before a key picture with a time.
    void Restart(bool atBeginning);

private:
    void AddFrame(TOwned<AVFrame> frame, std::deque<TMediaSample>& samples);
    QByteArray SoundOf(const AVFrame& frame);

    int fIndex;
    int fContainerIndex;
    AVRational fUnit;
    int fQuarterTurns;
    TStreamFormat fFormat;
    std::shared_ptr<AVCodecParameters> fParameters;

    TStreamUse fUse = TStreamUse::Skipped;
    TOwned<AVCodecContext> fDecoder;
    std::shared_ptr<TScaler> fScaler = std::make_shared<TScaler>();
    TOwned<SwrContext> fResampler;
    bool fAwaitsKey = false;
    std::optional<TMediaTime> fNextTime = 0; // for a frame that has none
};

}
