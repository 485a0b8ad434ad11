// Writing the parameters' metadata into a file whose pixels stay as they are.
#include <QFileInfo>
#include <QScopeGuard>

#include "bitmap/metadata/meta_lists.h"
#include "codecs/dicom/dicom.h"
#include "codecs/failure_reasons.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/metadata_blocks.h"
#include "codecs/tiff/tiff.h"
#include "foundation/desktop/file_names.h"
#include "io/picture/picture_facts.h"
#include "io/pixolanio.h"
#include "platform/files/files.h"

namespace pixolan {

using TInjection = std::function<bool(TStream& input, TStream& output)>;

// The result is written beside the output, so it doesn't matter whether the two names are one file.
static bool InjectIntoFile(TPixolanIO& io, const QString& inputFileName, const QString& outputFileName,
                           const TInjection& inject) {
    return io.RunOperation([&] {
        TFileStream input(inputFileName, fmOpenRead);
        bool isDone = false;
        try {
            TFileReplacement output(outputFileName);
            isDone = inject(input, output.Stream());
            if (isDone)
                output.Commit();
        } catch (const EPlatformError& error) {
            isDone = false;
            ReportFailureReason(error.Text());
        }
        if (!isDone)
            io.SetAborting(true);
        else if (inputFileName == outputFileName)
            NoteOwnChange(io, outputFileName);
    });
}

// The XMP packet and the IPTC records may tell the same place, title and author as the EXIF data. Those of
// another file stay there, and what a program has made is only to be added. Streams have no name.
static TBesideEXIF WhatGoesAlong(const TIOParams& params, const QString& inputFileName) {
    const bool isRead = params.FileType != 0 && params.GetMetaData;
    const bool isOfFile =
        isRead && (inputFileName.isEmpty() || QFileInfo(inputFileName) == QFileInfo(params.Filename));
    return {.XMP = isOfFile || (!isRead && !params.XMP_Info().isEmpty()),
            .IPTC = isOfFile || (!isRead && params.IPTC_Info().Count() > 0)};
}

// The pixels stay as they lie in the file, and unless the program says otherwise, so does their orientation.
// The XMP packet may tell it, too, and that of another picture where this one was turned.
static bool WithOrientationOf(TStream& input, TIOFileType format, int page, TIOParams& params,
                              const std::function<bool()>& inject) {
    TIOParams file;
    file.SetImageIndex(page);
    PeekStream(input, false, [&] { return file.Read(input, format); });
    const bool isOpen = params.EXIF_OrientationIsOpen;
    const int ofPicture = params.EXIF_Orientation(), beforeTurn = params.EXIF_OrientationBeforeTurn,
              ofFile = isOpen ? file.EXIF_Orientation() : ofPicture;
    const QByteArray packet = params.XMP_Info();
    if ((packet != file.XMP_Info() || ofFile != file.EXIF_Orientation()) &&
        !(isOpen && file.EXIF_OrientationIsOpen)) {
        QByteArray fitted = packet;
        SetXmpOrientation(fitted, ofFile);
        params.SetXMP_Info(fitted);
    }
    params.SetEXIF_Orientation(ofFile);
    const QScopeGuard restore([&] {
        params.SetXMP_Info(packet);
        params.SetEXIF_Orientation(ofPicture);
        params.EXIF_OrientationBeforeTurn = beforeTurn;
        params.EXIF_OrientationIsOpen = isOpen;
    });
    return inject();
}

// JPEG

static bool InjectIntoJpeg(TPixolanIO& io, TStream& input, TStream& output, TProgressRec& progress,
                           const QString& inputFileName = {}) {
    TIOParams& params = io.Params();
    return WithOrientationOf(input, ioJPEG, 0, params, [&] {
        return InjectMetadataIntoJpeg(input, output, params, WhatGoesAlong(params, inputFileName), progress);
    });
}

static bool InjectIntoJpegFile(TPixolanIO& io, const QString& inputFileName, const QString& outputFileName,
                               const TInjection& inject) {
    return io.RunOperation([&] {
        io.FinishWith(pxftAfterOther);
        io.DoStartWork(pxftBeforeOther);
        InjectIntoFile(io, inputFileName, outputFileName, inject);
    });
}

bool TPixolanIO::InjectJpegIPTC(const QString& inputFileName, const QString& outputFileName) {
    return InjectIntoJpegFile(*this, inputFileName, outputFileName, [this](TStream& input, TStream& output) {
        TProgressRec progress = ProgressRecord();
        return InjectIPTCIntoJpeg(input, output, Params().IPTC_Info(), progress);
    });
}

bool TPixolanIO::InjectJpegIPTC(const QString& fileName) {
    return InjectJpegIPTC(fileName, fileName);
}

bool TPixolanIO::InjectJpegIPTC(TStream& input, TStream& output) {
    TProgressRec progress;
    return InjectIPTCIntoJpeg(input, output, Params().IPTC_Info(), progress);
}

bool TPixolanIO::InjectJpegEXIF(const QString& inputFileName, const QString& outputFileName) {
    return InjectIntoJpegFile(*this, inputFileName, outputFileName, [&](TStream& input, TStream& output) {
        TProgressRec progress = ProgressRecord();
        return InjectIntoJpeg(*this, input, output, progress, inputFileName);
    });
}

bool TPixolanIO::InjectJpegEXIF(const QString& fileName) {
    return InjectJpegEXIF(fileName, fileName);
}

bool TPixolanIO::InjectJpegEXIF(TStream& input, TStream& output) {
    TProgressRec progress;
    return InjectIntoJpeg(*this, input, output, progress);
}

// TIFF

static bool InjectIntoPage(TPixolanIO& io, TStream& input, TStream& output, int page,
                           const QString& inputFileName = {}) {
    TIOParams& params = io.Params();
    const bool isRead = params.FileType != 0, isOfPage = page == params.TIFF_ImageIndex();
    const TBesideEXIF beside = isRead && !isOfPage ? TBesideEXIF() : WhatGoesAlong(params, inputFileName);
    return WithOrientationOf(input, ioTIFF, page, params,
                             [&] { return InjectMetadataIntoTIFF(input, output, params, beside, page); });
}

bool TPixolanIO::InjectTIFFEXIF(const QString& inputFileName, const QString& outputFileName, int pageIndex) {
    if (!CheckFileExists(inputFileName))
        return RefuseWork(inputFileName + " isn't there");
    return InjectIntoFile(*this, inputFileName, outputFileName, [=, this](TStream& input, TStream& output) {
        return InjectIntoPage(*this, input, output, pageIndex, inputFileName);
    });
}

bool TPixolanIO::InjectTIFFEXIF(const QString& fileName, int pageIndex) {
    return InjectTIFFEXIF(fileName, fileName, pageIndex);
}

bool TPixolanIO::InjectTIFFEXIF(TStream& input, TStream& output, int pageIndex) {
    return InjectIntoPage(*this, input, output, pageIndex);
}

// DICOM

bool TPixolanIO::InjectDICOMTags(const QString& inputFileName, const QString& outputFileName) {
    if (TFileStream(inputFileName, fmOpenRead).Size() == 0)
        throw EPXException(FormatPXError(pxerRead));
    return InjectIntoFile(*this, inputFileName, outputFileName,
                          [this](TStream& input, TStream& output) { return InjectDICOMTags(input, output); });
}

bool TPixolanIO::InjectDICOMTags(const QString& fileName) {
    return InjectDICOMTags(fileName, fileName);
}

bool TPixolanIO::InjectDICOMTags(TStream& input, TStream& output) {
    TIOParams& params = Params();
    return DicomInjectTags(input, params.ContainsInfo().Has(pxrDicomTags) ? &params.DICOM_Tags() : nullptr,
                           output);
}

}
