// Chooses the writer by type or by extension.
#include "bitmap/pxxBitmaps.h"
#include "codecs/failure_reasons.h"
#include "foundation/pxsettings.h"
#include "io/component/attached_view.h"
#include "io/component/operation.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "io/formats/format_methods.h"
#include "io/picture/picture_number.h"
#include "io/pixolanio.h"
#include "params/format_table.h"

namespace pixolan {

// Saving goes by file type: the caller's type comes first, then for files the extension, then the
// type held in the parameters, and JPEG last. The type picks a row of the format table, which
// decides whether a bitmap must exist, and a set of methods whose SaveToFile or SaveToStream does
// the writing. Types without such a method end in Fail. TakeNameOfSaved makes the parameters and
// the picture source describe a file that was just written.
static TIOFileType TypeOrDefault(TIOFileType fileType, TPixolanIO& io) {
    if (fileType == 0)
        fileType = io.Params().FileType != 0 ? io.Params().FileType : ioJPEG;
    // PDF files are always written by the library, whichever plug-in reads them.
    return fileType == ioPlugInPDF || fileType == ioPlugInPDFReader ? ioPDF : fileType;
}

// Runs an operation that only fails, for the given reason.
static void Fail(TPixolanIO& io, const QString& reason) {
    // The reason is reported inside an operation, so a failed save sets the abort flag in the same
    // way as one that began to write.
    io.RunOperation([&] {
        ReportFailureReason(reason);
        io.SetAborting(true);
    });
}

constexpr const char* IsOnlyRead = "Files of this type can only be read";

void TPixolanIO::SaveToFile(const QString& fileName, TIOFileType imageFormat) {
    if (fileName.isEmpty())
        return Fail(*this, "A file needs a name");
    if (imageFormat < 1)
        imageFormat = GetBuiltinFileTypeByExtension(fileName, elWithRegistry);
    // A type that is still 0 means that the extension told nothing. The name is checked now,
    // because TypeOrDefault would turn the 0 into the loaded type or JPEG.
    if (const QString obstacle = imageFormat == 0 ? ObstacleOfOtherName(fileName, false) : QString();
        !obstacle.isEmpty())
        return Fail(*this, obstacle);
    if (imageFormat == ioWEBP && GetFileFormatInfoByType(ioPlugInWebP))
        imageFormat = ioPlugInWebP;
    imageFormat = TypeOrDefault(imageFormat, *this);
    if (!FormatRow(imageFormat).Is(ftMadeByView))
        CheckBitmapAvailable(true);
    // If QueuedSave takes the lambda, the failure is reported when its turn comes, otherwise at
    // once.
    if (const TPXFormatMethods methods = MethodsOf(imageFormat); methods.SaveToFile)
        methods.SaveToFile(*this, fileName);
    else if (!QueuedSave([this] { Fail(*this, IsOnlyRead); }))
        Fail(*this, IsOnlyRead);
}

int TPixolanIO::ShownPicture() {
    // Worker threads don't ask the view. They number the picture by the turns of the bitmap, or
    // get 0 without a bitmap.
    if (fPixolanView && !CalledFromWorkerThread())
        return fPixolanView->ShownPicture();
    return PXBitmap() ? PictureNumber(PXBitmap()->Turns()) : 0;
}

void TPixolanIO::TakeNameOfSaved(const QString& fileName, TIOFileType fileType) {
    Params().Filename = fileName;
    Params().FileType = fileType;
    PictureSource.Holder = StampOfNew(fileName);
    PictureSource.HeldPicture = ShownPicture();
    PictureSource.HeldLook = 1; // matches no picture: the encoded file may be coarser than the picture
    if (PictureSource.OtherFile == fileName)
        PictureSource.OtherFile.clear();
    // The source file was overwritten, so what was noted about reading it no longer applies.
    if (PictureSource.FileName == fileName) {
        PictureSource.IsReduced = false;
        PictureSource.Warnings = 0;
    }
    fOperation->SetAborting(false);
}

void TPixolanIO::SaveToStream(TStream& stream, TIOFileType fileType) {
    fileType = TypeOrDefault(fileType, *this);
    if (!FormatRow(fileType).Is(ftMadeByView))
        CheckBitmapAvailable(true);
    if (const TPXFormatMethods methods = MethodsOf(fileType); methods.SaveToStream)
        methods.SaveToStream(*this, stream);
    else if (!QueuedSave([this] { Fail(*this, IsOnlyRead); }))
        Fail(*this, IsOnlyRead);
}

}
