// Writing the parameters' metadata into a file whose pixels stay as they are.
#include "codecs/dicom/dicom.h"
#include "codecs/failure_reasons.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/tiff/tiff.h"
#include "foundation/desktop/file_names.h"
#include "io/component/picture_facts.h"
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

// JPEG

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
    return InjectIntoJpegFile(*this, inputFileName, outputFileName, [this](TStream& input, TStream& output) {
        TProgressRec progress = ProgressRecord();
        return InjectEXIFIntoJpeg(input, output, Params(), progress);
    });
}

bool TPixolanIO::InjectJpegEXIF(const QString& fileName) {
    return InjectJpegEXIF(fileName, fileName);
}

bool TPixolanIO::InjectJpegEXIF(TStream& input, TStream& output) {
    TProgressRec progress;
    return InjectEXIFIntoJpeg(input, output, Params(), progress);
}

// TIFF

bool TPixolanIO::InjectTIFFEXIF(const QString& inputFileName, const QString& outputFileName, int pageIndex) {
    if (!CheckFileExists(inputFileName))
        return RefuseWork(inputFileName + " isn't there");
    return InjectIntoFile(*this, inputFileName, outputFileName, [=, this](TStream& input, TStream& output) {
        return InjectTIFFEXIF(input, output, pageIndex);
    });
}

bool TPixolanIO::InjectTIFFEXIF(const QString& fileName, int pageIndex) {
    return InjectTIFFEXIF(fileName, fileName, pageIndex);
}

bool TPixolanIO::InjectTIFFEXIF(TStream& input, TStream& output, int pageIndex) {
    return InjectEXIFIntoTIFF(input, output, Params(), pageIndex);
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
