// The file of a film that is being made.
#pragma once

#include <array>

#include "platform/engines/video_engine.h"
#include "platform/files/files.h"

namespace pixolan {

// Written beside the file that it is to replace. What a camera or a screen showed can't be had again, so it
// outlives a disk that fills up, and a program that is killed.
class TRecordingFile {
public:
    // Raises EFileError.
    explicit TRecordingFile(const QString& fileName);
    ~TRecordingFile();

    // False when it fails or the disk is full. Then it is time for `Finish`.
    bool Begin(const TRecordingSetup& setup);
    bool WritePicture(const IVideoPicture& picture, int64_t frame);
    bool RepeatPicture(int64_t frame); // the last one
    bool WriteSound(const QByteArray& bytes);
    // The system's number for why the film isn't whole.
    int Error() const;

    // Puts the film in the file's place. False when it isn't whole, or when another has come there since this
    // one began: then it is kept, under another name where there is a file, since that one may be whole.
    // Without this call nothing is left of it.
    bool Finish(bool isWhole);

private:
    class TOutput;

    // Of the file that is there; nothing without one.
    using TIdentity = std::array<int64_t, 5>;

    TIdentity Present();
    bool HasWritten(bool isDone);
    void ReserveEnd();
    void KeepUnfinished();

    TRecordingSetup fSetup;
    TFileReplacement fFile;
    const TIdentity fOlder;
    bool fIsTaken = false; // the place
    int fFolder = -1;      // its handle, which finds the file also when the folder has been renamed
    std::unique_ptr<TOutput> fOutput;
    std::unique_ptr<IFilmWriter> fWriter;
    bool fHoldsSamples = false;
    int64_t fFrames = 0;
    int64_t fSoundBytes = 0;
};

}
