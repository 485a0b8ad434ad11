// Makes an AVI file of bitmaps, and perhaps the sound of a WAV file.
#pragma once

#include <optional>

#include "platform/video/recording_file.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;

// The engine's coding for four letters in any case, or without any the one that the user chooses; 0 stands
// for no compression, also where nobody can be asked. Nothing when there is no such encoder, or he cancels.
std::optional<uint32_t> ChooseAVICoding(const QByteArray& codec);
// Nothing for a rate that no film can have.
std::optional<TRatio> AVIRate(double framesPerSecond);
// Raises EPXException for a name that is neither empty nor that of a WAV file.
void CheckAVISound(const QString& wavFileName);
bool WantsPaletteFilm(const TIOParams& params);

// Without `Close` nothing but the old file is left.
class TAVIWriter {
public:
    // Raises EFileError.
    TAVIWriter(const QString& fileName, TRatio rate, uint32_t coding, const QString& wavFileName);

    // The first frame decides size and depth. False when this or an earlier one could not be written.
    bool AddFrame(const TPXBitmap& bitmap, bool withPalette);
    // The last one once more.
    void RepeatFrame();
    // Replaces the old file when the new one is complete and has frames. What a failure has cut short is kept
    // beside it. With a WAV file failures raise EPXException.
    bool Close();

private:
    bool EndRepetition();
    void OpenSound(const QString& wavFileName);
    bool WriteSoundUpTo(TMediaTime time);

    TRecordingFile fFile;
    TRecordingSetup fSetup;
    int64_t fFrames = 0;
    int64_t fWritten = 0; // of them; the rest repeats the last one
    bool fFailed = false;

    bool fWantsSound;
    std::unique_ptr<IFilm> fSound;
    TMediaTime fSoundWritten = 0;
    QString fSoundError;
};

}
