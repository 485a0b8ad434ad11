#include "platform/video/recorder.h"

#include <cmath>

namespace pixolan {

// A longer gap is a jump of the source's clock.
static constexpr double LongestGapSeconds = 30;

TRecorder::TRecorder(const QString& fileName, const TRecordingSetup& setup)
    : fFileName(fileName), fSetup(setup) {}

bool TRecorder::Begin() {
    try {
        fFile = std::make_unique<TRecordingFile>(fFileName);
    } catch (const EFileError&) {
        return false;
    }
    return fFile->Begin(fSetup);
}

bool TRecorder::AddPicture(const TMediaSample& sample) {
    if (!fFile) {
        fSetup.Size = sample.Picture->Size();
        if (!Begin() || (!fEarlySound.isEmpty() && !fFile->WriteSound(std::exchange(fEarlySound, {}))))
            return false;
    }
    const double frameTime = MediaSecond / fSetup.FrameRate.Value();
    double ahead =
        fTimeOfFrameZero ? double(sample.Time - *fTimeOfFrameZero) / frameTime - double(fNextFrame) : 0;
    // Pictures that are a little early are dropped below. One that is this early means that the clock has
    // stepped back.
    const bool hasSteppedBack = ahead < -4;
    if (!fTimeOfFrameZero || hasSteppedBack || ahead * frameTime > LongestGapSeconds * MediaSecond) {
        fTimeOfFrameZero = sample.Time - std::llround(double(fNextFrame) * frameTime);
        ahead = 0;
    }
    // Cameras are not punctual, and slow down in the dark. A late picture leaves a gap. Early pictures are
    // dropped only when they are well ahead of their place.
    if (ahead < -2)
        return true;
    if (ahead > 0.75)
        fNextFrame += std::llround(ahead);
    return fFile->WritePicture(*sample.Picture, fNextFrame++);
}

bool TRecorder::Add(const TMediaSample& sample) {
    if (fFailed)
        return false;
    if (sample.Picture)
        fFailed = !AddPicture(sample);
    else if (sample.Sound.Rate == 0 || sample.Sound != fSetup.Sound)
        return true;
    else if (!fFile && fSetup.Size.Width > 0)
        fEarlySound = (fEarlySound + sample.Bytes).right(sample.Sound.BytesOf(2 * MediaSecond));
    else
        fFailed = !((fFile || Begin()) && fFile->WriteSound(sample.Bytes));
    if (fFailed)
        Finish();
    return !fFailed;
}

bool TRecorder::Finish() {
    const std::unique_ptr<TRecordingFile> file = std::move(fFile);
    return file && file->Finish(!fFailed && !fIsCutShort);
}

}
