// Counts the pictures of a file.
#include "codecs/bmp/icon.h"
#include "codecs/bridges/pdf_page_count.h"
#include "codecs/dicom/dicom.h"
#include "codecs/gif/gif.h"
#include "codecs/guard.h"
#include "codecs/simple/pcx.h"
#include "codecs/tiff/tiff.h"
#include "foundation/tasks/progress.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "io/pxxSevenZip.h"
#include "params/buffered_streams.h"
#include "params/format_table.h"
#include "params/io_params.h"
#include "platform/video/film_files.h"

namespace pixolan {

bool IsMIOReadableType(TIOFileType fileType) {
    return FormatRow(fileType).Is(ftListRead);
}

bool IsMIOWritableType(TIOFileType fileType) {
    return FormatRow(fileType).Is(ftListWritten);
}

// Runs the GIF reader with nullptr in place of a bitmap and takes its frame count. A failed read
// gives 0, even if some frames had been counted before the failure.
static int CountGIFFrames(TStream& stream) {
    return PeekStream(stream, 0, [&] {
        TIOParams params;
        TSilentProgress progress;
        int count = 0;
        GifReadStream(stream, nullptr, params, progress, count);
        return progress.HasFailed ? 0 : count;
    });
}

int GetFileImageCount(const QString& fileName) {
    const TIOFileType fileType = DetectFileFormat(fileName, dmContentThenExtension);
    // Films are only known by their names, so a file of unknown type is tried as a film too. If it
    // can't be opened as one, the count is 0.
    if (fileType == 0 || fileType == ioAVI || fileType == ioMPEG || fileType == ioWMV) {
        const std::unique_ptr<TFilmFrames> frames = TFilmFrames::Open(fileName);
        return frames ? frames->Count() : 0;
    }
    TFileStream file(fileName, fmOpenRead);
    TPXBufferedReadStream stream(file, 8192, false);
    switch (fileType) {
    case ioTIFF:
        return TiffPageCount(stream);
    case ioGIF:
        return CountGIFFrames(stream);
    case ioICO:
        return GetICOImageCount(stream);
    case ioCUR:
        // A negative result is raised to 0, so callers can compare the count without a special
        // case.
        return std::max(GetCURImageCount(stream), 0);
    case ioPDF:
    case ioPlugInPDF:
    case ioPlugInPDFReader:
        return GetPdfStreamPageCount(stream);
    case ioPlugInArchive:
        // The archive is opened again by its name; the buffered stream isn't used here.
        return GetArchiveItemCount(fileName);
    case ioDCX:
        return DcxPageCount(stream);
    case ioDICOM:
        return DicomImageCount(stream);
    }
    const TPXFileFormatInfo* format = GetFileFormatInfoByType(fileType);
    // A known format without a counting function is taken to hold one picture, and its content
    // isn't looked at for that.
    return format && format->CountFunction ? format->CountFunction(stream) : 1;
}

// The index starts at 0 and must belong to the file. With 3 pictures, 0 to 2 give true and 3 gives
// false; a file with a single picture gives false for any index.
bool HasOtherPictures(const QString& fileName, int index) {
    const int count = GetFileImageCount(fileName);
    return count > 1 && index >= 0 && index < count;
}

}
