// The file of a film that is being recorded.
#pragma once

#include <array>

#include "platform/engines/video_engine.h"
#include "platform/files/files.h"

namespace pixolan {

// Writes a film beside the file that it will replace. What a camera or a screen showed can't be recorded
// again, so the film survives a full disk, and a program that is killed.
class TRecordingFile {
public:
    // Raises EFileError.
    explicit TRecordingFile(const QString& fileName);
    ~TRecordingFile();

    // These methods return false when writing fails or the disk is full. `Finish` must be called then.
    bool Begin(const TRecordingSetup& setup);
    bool WritePicture(const IVideoPicture& picture, int64_t frame);
    bool RepeatPicture(int64_t frame); // the last picture
    bool WriteSound(const QByteArray& bytes);
    // Returns the system's error number that says why the film is incomplete.
    int Error() const;

    // Replaces the file by the film. Returns false when the film is incomplete, or when another file has
    // appeared there since the film began. The film is then kept, but gets another name if there is a file,
    // as that file may be complete. Without this call the film is deleted.
    bool Finish(bool isWhole);

private:
    class TOutput;

    // Identifies the file that exists at the target; all zeros when there is none.
    using TIdentity = std::array<int64_t, 5>;

    TIdentity Present();
    bool HasWritten(bool isDone);
    void ReserveEnd();
    void KeepUnfinished();

    TRecordingSetup fSetup;
    TFileReplacement fFile;
    const TIdentity fOlder;
    bool fIsTaken = false; // another file has appeared at the target
    int fFolder = -1;      // a handle, which stays valid when the folder is renamed
    std::unique_ptr<TOutput> fOutput;
    std::unique_ptr<IFilmWriter> fWriter;
    bool fHoldsSamples = false;
    int64_t fFrames = 0;
    int64_t fSoundBytes = 0;
};

}
