// The frames of a DICOM file, whose tags are read once for all of them
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>

#include "codecs/dicom/dicom_reader.h"
#include "io/multi/multi_formats.h"
#include "params/io_params.h"
#include "platform/files/file_copy.h"

namespace pixolan {

class TDicomFrames {
public:
    // The stream is at the file's first byte, and must outlive the object. `options` say how to read. A
    // failure sets the abort flag of `progress`.
    TDicomFrames(TStream& stream, const TIOParams& options, const TProgressRec& progress);

    // Reads the frame that `frame` names; without a bitmap, only its parameters.
    void Read(TPXBitmap* bitmap, TIOParams& frame);
    double FrameTime() { return fHeader.DICOM_FrameTime(); } // in milliseconds; 0: not known

private:
    TDicomReadContext fFile;
    TIOParams fHeader;
};

// A copy of the file, whose frames are read or copied when they are needed, whatever happens to the file.
// Lists that have frames of the same file share the copy, and may be used by different threads.
class TStoredDICOM {
public:
    // Copies the rest of the stream. Raises EStreamError when there is no space for it.
    explicit TStoredDICOM(TStream& stream) : fBytes(std::make_shared<TFileCopy>(stream)) {}
    // Returns null when there is no space.
    static std::shared_ptr<TStoredDICOM> CopyOf(TStream& stream);

    // Returns False when the frame can't be read. Without a bitmap, only reads its parameters.
    bool Read(TPXBitmap* bitmap, TIOParams& frame);
    // Whether the file has measured values or overlays, which its pictures don't show. Greys with eight bits,
    // and neither a scale nor a unit, only get more contrast.
    bool HoldsMoreThanIsShown();
    // Other threads may read the frames meanwhile, so open the file again.
    std::shared_ptr<const TFileCopy> Bytes() const { return fBytes; }

private:
    const std::shared_ptr<TFileCopy> fBytes;
    std::atomic<bool> fIsAborting = false;
    std::optional<TDicomFrames> fFrames;
    std::mutex fLock;
};

// Makes the picture of a list's entry.
struct TStoredDICOMFrame {
    std::shared_ptr<TStoredDICOM> File;
    int Index;

    std::unique_ptr<TPXBitmap> operator()(TIOParams& read) const;
    // Whether a file with these parameters can hold the frame as it is stored.
    bool IsMeantBy(const TIOParams& params) const;
};

// The method `PagesOf` of TPXMultiFormatMethods for DICOM
TPXPagesOfFile DicomPagesOf(TPixolanMIO& io, const QString& fileName);

}
