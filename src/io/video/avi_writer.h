// Writes an AVI file from bitmaps, optionally with the sound of a WAV file.
#pragma once

#include <optional>

#include "platform/video/recording_file.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;

// Returns the engine's code for four letters in upper or lower case, or lets the user choose when `codec` is
// empty. 0 means no compression, and is also the answer when there can be no dialog. Returns nothing when
// there is no such encoder, or when the user cancels.
std::optional<uint32_t> ChooseAVICoding(const QByteArray& codec);
// Returns nothing for a rate that no film can have.
std::optional<TRatio> AVIRate(double framesPerSecond);
// Raises EPXException for a name that is neither empty nor that of a WAV file.
void CheckAVISound(const QString& wavFileName);
bool WantsPaletteFilm(const TIOParams& params);

// Until `Close` is called, an existing file stays as it is.
class TAVIWriter {
public:
    // Raises EFileError.
    TAVIWriter(const QString& fileName, TRatio rate, uint32_t coding, const QString& wavFileName);

    // The first frame determines the size and depth of the film. Returns False when this frame or an earlier
    // one couldn't be written.
    bool AddFrame(const TPXBitmap& bitmap, bool withPalette);
    // Adds the last frame once more.
    void RepeatFrame();
    // Replaces the old file if the new one is complete and has frames. An incomplete film is kept beside the
    // old file. With a WAV file, failures raise EPXException.
    bool Close();

private:
    bool EndRepetition();
    void OpenSound(const QString& wavFileName);
    bool WriteSoundUpTo(TMediaTime time);

    TRecordingFile fFile;
    TRecordingSetup fSetup;
    int64_t fFrames = 0;
    int64_t fWritten = 0; // number of frames written; the others repeat the last one
    bool fFailed = false;

    bool fWantsSound;
    std::unique_ptr<IFilm> fSound;
    TMediaTime fSoundWritten = 0;
    QString fSoundError;
};

}
