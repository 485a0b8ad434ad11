// Converts the packets of one stream of a film to samples.
#pragma once

#include <deque>
#include <optional>

#include "platform/adapters/video/ffmpeg.h"

namespace pixolan {

// Converts a time on the container's clock. Returns nothing when it is missing, or so large that sums would
// overflow.
std::optional<TMediaTime> ToMediaTime(int64_t stamp, AVRational unit);

class TTrack {
public:
    // `index` is the stream's index in `Streams` of the film.
    TTrack(int index, const AVStream& stream, const TStreamFormat& format);

    int ContainerIndex() const { return fContainerIndex; }
    bool HasPalette() const { return fParameters->format == AV_PIX_FMT_PAL8; }
    // Whether the decoder doesn't tell which pictures need others. It may then call each one a key picture.
    bool HidesKeys() const { return fHidesKeys; }
    TStreamUse Use() const { return fUse; }
    // `quickly` is for decoding a single picture, which more threads would only delay.
    bool SetUse(TStreamUse use, bool quickly = false);

    // Adds the samples of a packet, with times on the container's clock. nullptr stands for the end of the
    // film.
    void Take(const AVPacket* packet, std::deque<TMediaSample>& samples);
    // Must be called after a jump. Within the film, everything before a key picture with a time is dropped.
    // If the packets have doubtful marks, the decoder tells which ones are key pictures.
    void Restart(bool atBeginning, bool hasDoubtfulKeys = false);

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
    bool fAwaitsKey = false, fDoubtsKey = false, fHidesKeys = false;
    int64_t fLastStamp = AV_NOPTS_VALUE; // of the last packet since a jump
    bool fTellsOrder = false;            // whether some pictures are stored after others that are shown later
    std::optional<TMediaTime> fNextTime = 0; // for frames without a time
};

}
