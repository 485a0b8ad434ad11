#include "platform/video/recording_file.h"

#include <cerrno>
#include <optional>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QFileInfo>

#include "platform/files/free_file_name.h"
#include "platform/files/native_names.h"

namespace pixolan {

// Writes into the file, and reserves some space on the disk. When the rest is full, the film can still get
// its last picture, its end and its index.
class TRecordingFile::TOutput final : public TStream {
public:
    explicit TOutput(TFileStream& file) : fFile(file) {
        try {
            fReserve.emplace(QFileInfo(file.FileName()).path(), UnfinishedFilePrefix);
            fReserve->Unlink();
        } catch (const EFileError&) {
        }
    }

    // `bytes` is the space that is needed after the last sample.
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

TRecordingFile::TRecordingFile(const QString& fileName)
    : fFile(fileName), fOlder(Present()), fOutput(std::make_unique<TOutput>(fFile.Stream())) {
    // `Name` gives the file a name, without which it would vanish with a program that is killed.
    const QString folder = QFileInfo(fFile.Name()).path();
    fFolder = open(NativeName(folder).constData(), O_PATH | O_DIRECTORY | O_CLOEXEC);
}

TRecordingFile::TIdentity TRecordingFile::Present() {
    struct stat file {};
    if (stat(NativeName(fFile.Stream().FileName()).constData(), &file) != 0)
        return {};
    return {int64_t(file.st_dev), int64_t(file.st_ino), file.st_size, file.st_mtim.tv_sec,
            file.st_mtim.tv_nsec};
}

TRecordingFile::~TRecordingFile() {
    close(fFolder);
}

bool TRecordingFile::Begin(const TRecordingSetup& setup) {
    fSetup = setup;
    ReserveEnd();
    fWriter = Engine<IVideoEngine>().CreateFilm(*fOutput, setup);
    return fWriter != nullptr;
}

// The encoder may still hold two pictures, and the index has an entry for each picture and each piece of
// sound.
void TRecordingFile::ReserveEnd() {
    constexpr int64_t IndexEntry = 24;
    constexpr int ShortestPiece = 1024;
    const int64_t pieces = fSetup.Sound.Rate > 0 ? fSoundBytes / fSetup.Sound.BlockSize() / ShortestPiece : 0;
    fOutput->Reserve(int64_t(fSetup.Size.Width) * fSetup.Size.Height * 4 * 2 +
                     (fFrames + pieces) * IndexEntry);
}

bool TRecordingFile::HasWritten(bool isDone) {
    fHoldsSamples |= isDone;
    ReserveEnd();
    return isDone && !fOutput->IsFull();
}

bool TRecordingFile::WritePicture(const IVideoPicture& picture, int64_t frame) {
    fFrames = frame + 1;
    return fWriter && HasWritten(fWriter->WritePicture(picture, frame));
}

bool TRecordingFile::RepeatPicture(int64_t frame) {
    fFrames = frame + 1;
    return fWriter && HasWritten(fWriter->RepeatPicture(frame));
}

bool TRecordingFile::WriteSound(const QByteArray& bytes) {
    fSoundBytes += bytes.size();
    return fWriter && HasWritten(fWriter->WriteSound(bytes));
}

int TRecordingFile::Error() const {
    if (!fWriter)
        return EINVAL;
    if (fIsTaken)
        return EEXIST;
    return fOutput->IsFull() ? ENOSPC : fWriter->Error() ? fWriter->Error() : EIO;
}

// Keeps an incomplete film, as it can be read even without its end and its index.
bool TRecordingFile::Finish(bool isWhole) {
    isWhole &= fWriter && fWriter->Finish();
    const TIdentity present = Present();
    fIsTaken = present != TIdentity() && present != fOlder;
    isWhole &= !fIsTaken;
    try {
        if (isWhole)
            fFile.Commit();
    } catch (const EFileError&) {
        isWhole = false;
    }
    if (!isWhole && fHoldsSamples)
        KeepUnfinished();
    return isWhole;
}

void TRecordingFile::KeepUnfinished() {
    const QByteArray unfinished = NativeName(QFileInfo(fFile.Name()).fileName());
    const QString wanted = QFileInfo(fFile.Stream().FileName()).fileName();
    // Beside an older file, the film gets the permissions of that file.
    if (struct stat older; fstatat(fFolder, NativeName(wanted).constData(), &older, 0) == 0)
        fchmod(fFile.Stream().Handle(), older.st_mode & 0777);
    const auto takesName = [&](const QString& name) {
        const QByteArray target = NativeName(name);
        return renameat2(fFolder, unfinished.constData(), fFolder, target.constData(), RENAME_NOREPLACE) ==
                   0 ||
               (errno == EINVAL &&
                linkat(fFolder, unfinished.constData(), fFolder, target.constData(), 0) == 0);
    };
    bool isKept = takesName(wanted);
    for (int number = 2; !isKept && errno == EEXIST; ++number)
        isKept = takesName(NumberedFileName(wanted, number));
}

}
