// Records pictures and sound as they come, beside the file that it is to replace.
#pragma once

#include <optional>

#include "platform/video/recording_file.h"

namespace pixolan {

class TRecorder {
public:
    // Nothing is written before the first sample, and the first picture decides the size.
    TRecorder(const QString& fileName, const TRecordingSetup& setup);

    // Counts until the first sample.
    TRecordingSetup& Setup() { return fSetup; }
    // False when the file can't be written. That ends the recording; what it has so far is kept.
    bool Add(const TMediaSample& sample);
    // After a pause or a jump: the next picture follows the last, whatever its time.
    void Cut() { fTimeOfFrameZero.reset(); }
    bool AwaitsPicture() const { return fSetup.Size.Width > 0 && !fTimeOfFrameZero; }
    // For a source that has failed: what came is kept, but is not whole.
    void BreakOff() { fIsCutShort = true; }
    // Puts the recording in the file's place, unless it lacks its pictures. False when it is not whole.
    bool Finish();

private:
    bool Begin();
    bool AddPicture(const TMediaSample& sample);

    QString fFileName;
    TRecordingSetup fSetup;
    std::unique_ptr<TRecordingFile> fFile;
    bool fFailed = false;
    bool fIsCutShort = false;
    QByteArray fEarlySound; // that came before the first picture
    int64_t fNextFrame = 0;
    std::optional<TMediaTime> fTimeOfFrameZero;
};

}
