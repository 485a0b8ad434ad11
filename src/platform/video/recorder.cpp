#include "platform/video/recorder.h"

#include <cerrno>
#include <cmath>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QFileInfo>

#include "platform/files/free_file_name.h"
#include "platform/files/native_names.h"

namespace pixolan {

// A longer gap is a jump of the source's clock.
static constexpr double LongestGapSeconds = 30;

// Writes into the file, and sets some room on the disk aside: when the rest is full, a film can still get its
// last picture, its end and its index.
class TRecorder::TOutput final : public TStream {
public:
    explicit TOutput(TFileStream& file) : fFile(file) {
        try {
            fReserve.emplace(QFileInfo(file.FileName()).path(), UnfinishedFilePrefix);
            fReserve->Unlink();
        } catch (const EFileError&) {
        }
    }

    // From now on this much is needed after the last sample.
    void Reserve(int64_t bytes) {
        constexpr int64_t Ahead = 1 << 20;
        if (fReserve && bytes > fReserved && posix_fallocate(fReserve->Handle(), 0, bytes + Ahead) == 0)
            fReserved = bytes + Ahead;
    }
    bool IsFull() const { return fIsFull; }

    int64_t Read(void* buffer, int64_t count) override { return fFile.Read(buffer, count); }
    int64_t Write(const void* buffer, int64_t count) override {
        const int64_t done = fFile.Write(buffer, count);
        if (done == count || !fReserve)
            return done;
        fIsFull = true;
        fReserve.reset();
        return done + fFile.Write(static_cast<const char*>(buffer) + done, count - done);
    }
    int64_t Position() const override { return fFile.Position(); }
    void SetPosition(int64_t position) override { fFile.SetPosition(position); }
    int64_t Size() const override { return fFile.Size(); }

private:
    TFileStream& fFile;
    std::optional<TTemporaryFile> fReserve;
    int64_t fReserved = 0;
    bool fIsFull = false;
};

TRecorder::TRecorder(const QString& fileName, const TRecordingSetup& setup)
    : fFileName(fileName), fSetup(setup) {}
TRecorder::~TRecorder() = default;

bool TRecorder::Begin() {
    try {
        fFile = std::make_unique<TFileReplacement>(fFileName);
        fFile->Name(); // what is recorded outlives also a program that is killed
    } catch (const EFileError&) {
        return false;
    }
    fOutput = std::make_unique<TOutput>(fFile->Stream());
    ReserveEnd();
    fWriter = Engine<IVideoEngine>().CreateFilm(*fOutput, fSetup);
    return fWriter != nullptr;
}

// Two pictures may still be on their way, and the index names each picture and each piece of sound.
void TRecorder::ReserveEnd() {
    constexpr int64_t IndexEntry = 24;
    constexpr int ShortestPiece = 1024;
    const int64_t pieces = fSetup.Sound.Rate > 0 ? fSoundBytes / fSetup.Sound.BlockSize() / ShortestPiece : 0;
    fOutput->Reserve(int64_t(fSetup.Size.Width) * fSetup.Size.Height * 4 * 2 +
                     (fNextFrame + pieces) * IndexEntry);
}

bool TRecorder::AddPicture(const TMediaSample& sample) {
    if (!fWriter) {
        fSetup.Size = sample.Picture->Size();
        if (!Begin() || (!fEarlySound.isEmpty() && !fWriter->WriteSound(std::exchange(fEarlySound, {}))))
            return false;
    }
    const double frameTime = cMediaSecond / fSetup.FrameRate.Value();
    double ahead =
        fTimeOfFrameZero ? double(sample.Time - *fTimeOfFrameZero) / frameTime - double(fNextFrame) : 0;
    if (!fTimeOfFrameZero || std::abs(ahead) * frameTime > LongestGapSeconds * cMediaSecond) {
        fTimeOfFrameZero = sample.Time - std::llround(double(fNextFrame) * frameTime);
        ahead = 0;
    }
    // Cameras are not punctual, and slow down in the dark. A late picture leaves a gap; those that then catch
    // up are dropped only when they are well ahead of their place.
    if (ahead < -2)
        return true;
    if (ahead > 0.75)
        fNextFrame += std::llround(ahead);
    return fWriter->WritePicture(*sample.Picture, fNextFrame++);
}

bool TRecorder::Add(const TMediaSample& sample) {
    if (fFailed)
        return false;
    if (sample.Picture) {
        fFailed = !AddPicture(sample);
    } else if (sample.Sound.Rate == 0 || sample.Sound != fSetup.Sound) {
        return true;
    } else if (!fWriter && fSetup.Size.Width > 0) {
        fEarlySound = (fEarlySound + sample.Bytes).right(sample.Sound.BytesOf(2 * cMediaSecond));
    } else {
        fFailed = !((fWriter || Begin()) && fWriter->WriteSound(sample.Bytes));
        fSoundBytes += sample.Bytes.size();
    }
    fHoldsSamples |= fWriter && !fFailed;
    if (fOutput)
        ReserveEnd();
    fFailed |= fOutput && fOutput->IsFull();
    if (fFailed)
        KeepUnfinished();
    return !fFailed;
}

// What a camera saw can't be had again, and a film can be read even without its end and its index. An older
// recording is whole, and keeps its name.
void TRecorder::KeepUnfinished() {
    if (fWriter)
        fWriter->Finish();
    fWriter.reset();
    fOutput.reset();
    const std::unique_ptr<TFileReplacement> file = std::move(fFile);
    if (!file || !fHoldsSamples)
        return;
    const QByteArray unfinished = NativeName(file->Name());
    // Beside an older one it is for the same readers.
    if (struct stat older; stat(NativeName(fFileName).constData(), &older) == 0)
        fchmod(file->Stream().Handle(), older.st_mode & 0777);
    const auto takesName = [&](const QString& name) {
        const QByteArray target = NativeName(name);
        return renameat2(AT_FDCWD, unfinished.constData(), AT_FDCWD, target.constData(), RENAME_NOREPLACE) ==
                   0 ||
               (errno == EINVAL && link(unfinished.constData(), target.constData()) == 0);
    };
    bool isKept = takesName(fFileName);
    for (int number = 2; !isKept && errno == EEXIST; ++number)
        isKept = takesName(NumberedFileName(fFileName, number));
}

bool TRecorder::Finish() {
    const bool complete = fWriter && !fIsCutShort && fWriter->Finish();
    if (!complete)
        KeepUnfinished();
    fWriter.reset();
    fOutput.reset();
    const std::unique_ptr<TFileReplacement> file = std::move(fFile);
    try {
        if (complete)
            file->Commit();
        return complete;
    } catch (const EFileError&) {
        return false;
    }
}

}
