/*
 * Serves single frames and their parameters from a private copy of a DICOM file. The page function
 * holds the shared copy and gives each readable page a maker, which later asks the same copy for
 * the pixels. The header is parsed at the first read and then kept, so later reads only fetch
 * their frame. A lock lets one read at a time use the parser and its abort flag.
 */
#include "io/multi/stored_dicom.h"

#include "bitmap/pxxBitmaps.h"
#include "foundation/tasks/progress.h"
#include "io/editing/way_back.h"

namespace pixolan {

TDicomFrames::TDicomFrames(TStream& stream, const TIOParams& options, const TProgressRec& progress)
    : fFile(stream, progress) {
    // The options go in before the tags are read, so that `Read` can hand both to a frame with one
    // assignment.
    fHeader.Assign(options);
    fFile.ReadHeader();
    fFile.ReadTags(fHeader);
}

void TDicomFrames::Read(TPXBitmap* bitmap, TIOParams& frame) {
    // The assignment below overwrites the frame's parameters with the header's, so the requested
    // index is kept aside and put back.
    const int index = frame.ImageIndex();
    frame.Assign(fHeader);
    frame.SetImageIndex(index);
    fFile.GetImage(bitmap, frame);
}

std::shared_ptr<TStoredDICOM> TStoredDICOM::CopyOf(TStream& stream) try {
    return std::make_shared<TStoredDICOM>(stream);
} catch (const EPlatformError&) {
    return nullptr;
}

bool TStoredDICOM::Read(TPXBitmap* bitmap, TIOParams& frame) {
    const std::lock_guard locked(fLock);
    // The kept parser goes on reporting failures through this flag, so it is cleared before each
    // read. Otherwise one bad frame would make all later ones fail.
    fIsAborting = false;
    if (!fFrames) {
        fBytes->SetPosition(0);
        fFrames.emplace(*fBytes, frame, InitProgressRecNoEvent(fIsAborting, true));
    }
    if (fIsAborting) {
        // A parser whose header failed is dropped, so the next call starts again at the first
        // byte.
        fFrames.reset();
        return false;
    }
    fFrames->Read(bitmap, frame);
    return !fIsAborting;
}

bool TStoredDICOM::HoldsMoreThanIsShown() {
    TIOParams params;
    if (!Read(nullptr, params))
        return false;
    const TPXDicomTags& tags = params.DICOM_Tags();
    const auto isNeverShown = [](const TPXDicomTag& tag) { // an overlay, or a table of measured values
        return IsDicomOverlay(tag) || tag.Number() == 0x00283000 || tag.Number() == 0x00409096;
    };
    const QString unit = tags.GetTagString(0x0028, 0x1054).trimmed(); // "US" means that it is unspecified
    // Eight bits with slope 1 and intercept 0 skip the window test below, while 12 bits, or a
    // slope of 2, lead to it.
    const bool mayBeMeasured =
        params.BitsPerSample > 8 || params.DICOM_RescaleSlope != 1 || params.DICOM_RescaleIntercept != 0;
    // The lock of `Read` is free again here, so the window test gets its own opening of the copy.
    return std::any_of(tags.begin(), tags.end(), isNeverShown) || !(unit.isEmpty() || unit == "US") ||
           (mayBeMeasured && IsSeenThroughWindow(*fBytes->OpenAgain()));
}

std::unique_ptr<TPXBitmap> TStoredDICOMFrame::operator()(TIOParams& read) const {
    auto bitmap = std::make_unique<TPXBitmap>();
    read.SetImageIndex(Index);
    return File->Read(bitmap.get(), read) && !bitmap->IsEmpty() ? std::move(bitmap) : nullptr;
}

bool TStoredDICOMFrame::IsMeantBy(const TIOParams& params) const {
    TIOParams read;
    read.SetImageIndex(Index);
    return File->Read(nullptr, read) && read.DpiX() == params.DpiX() && read.DpiY() == params.DpiY() &&
           read.DICOM_Compression() == params.DICOM_Compression();
}

TPXPagesOfFile DicomPagesOf(TPixolanMIO&, const QString& fileName) {
    TFileStream stream(fileName, fmOpenRead);
    const std::shared_ptr<TStoredDICOM> file = TStoredDICOM::CopyOf(stream);
    if (!file)
        return nullptr;
    return [=](TIOParams& frame) {
        return file->Read(nullptr, frame) ? TStoredDICOMFrame{file, frame.ImageIndex()} : TPXPictureMaker();
    };
}

}
