// The frames of a DICOM file, whose tags are read once for all of them
#pragma once

#include <atomic>

#include "codecs/dicom/dicom_reader.h"
#include "io/multi/multi_formats.h"
#include "params/io_params.h"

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

// The method `PagesOf` of TPXMultiFormatMethods for DICOM
TPXPagesOfFile DicomPagesOf(TPixolanMIO& io, const QString& fileName);

}
