#include "io/multi/stored_dicom.h"

#include <optional>

#include "bitmap/pxxBitmaps.h"
#include "foundation/tasks/progress.h"
#include "platform/files/files.h"

namespace pixolan {

TDicomFrames::TDicomFrames(TStream& stream, const TIOParams& options, const TProgressRec& progress)
    : fFile(stream, progress) {
    fHeader.Assign(options);
    fFile.ReadHeader();
    fFile.ReadTags(fHeader);
}

void TDicomFrames::Read(TPXBitmap* bitmap, TIOParams& frame) {
    const int index = frame.ImageIndex();
    frame.Assign(fHeader);
    frame.SetImageIndex(index);
    fFile.GetImage(bitmap, frame);
}

namespace {

// A copy of the file, whose frames are read when they are needed, whatever happens to the file
class TStoredDICOM {
public:
    explicit TStoredDICOM(TStream& stream) {
        fBytes.Unlink();
        fBytes.CopyFrom(stream, stream.Size());
        fBytes.SetPosition(0);
    }

    // Returns False when the frame can't be read.
    bool Read(TPXBitmap* bitmap, TIOParams& frame) {
        fIsAborting = false;
        if (!fFrames)
            fFrames.emplace(fBytes, frame, InitProgressRecNoEvent(fIsAborting, true));
        if (fIsAborting) {
            fFrames.reset();
            return false;
        }
        fFrames->Read(bitmap, frame);
        return !fIsAborting;
    }

private:
    TTemporaryFile fBytes;
    std::atomic<bool> fIsAborting = false;
    std::optional<TDicomFrames> fFrames;
};

}

TPXPagesOfFile DicomPagesOf(TPixolanMIO&, const QString& fileName) try {
    TFileStream stream(fileName, fmOpenRead);
    if (stream.Handle() > MostKeptHandle)
        return nullptr;
    const auto file = std::make_shared<TStoredDICOM>(stream);
    return [=](TIOParams& frame) -> TPXPictureMaker {
        if (!file->Read(nullptr, frame) || frame.ImageCount() < 2)
            return nullptr;
        return [=, index = frame.ImageIndex()](TIOParams& read) {
            auto bitmap = std::make_unique<TPXBitmap>();
            read.SetImageIndex(index);
            return file->Read(bitmap.get(), read) && !bitmap->IsEmpty() ? std::move(bitmap) : nullptr;
        };
    };
} catch (const EPlatformError&) {
    return nullptr; // there is no space for a copy
}

}
