// Records pictures and sound as they come, in a new file that replaces the old one at the end.
#pragma once

#include <optional>

#include "platform/video/recording_file.h"

namespace pixolan {

class TRecorder {
public:
    // Nothing is written before the first sample, and the first picture decides the size.
    TRecorder(const QString& fileName, const TRecordingSetup& setup);

    // Changes only have an effect before the first sample.
    TRecordingSetup& Setup() { return fSetup; }
    // Returns false when the file can't be written. This ends the recording, and keeps what it has so far.
    bool Add(const TMediaSample& sample);
    // Must be called after a pause or a jump. The next picture then follows the last one, whatever its time.
    void Cut() { fTimeOfFrameZero.reset(); }
    bool AwaitsPicture() const { return fSetup.Size.Width > 0 && !fTimeOfFrameZero; }
    // Must be called when the source has failed. The recording is kept, but counts as incomplete.
    void BreakOff() { fIsCutShort = true; }
    // Replaces the file by the recording, unless the recording lacks its pictures. Returns false when it is
    // incomplete.
    bool Finish();

private:
    bool Begin();
    bool AddPicture(const TMediaSample& sample);

    QString fFileName;
    TRecordingSetup fSetup;
    std::unique_ptr<TRecordingFile> fFile;
    bool fFailed = false;
    bool fIsCutShort = false;
    QByteArray fEarlySound; // from before the first picture
    int64_t fNextFrame = 0;
    std::optional<TMediaTime> fTimeOfFrameZero;
};

}
