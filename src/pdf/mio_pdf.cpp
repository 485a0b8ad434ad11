// TPixolanMIO: the pages of a document as a list of pictures, and back.
#include "codecs/bridges/pdf_page_count.h"
#include "codecs/guard.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "io/multi/multi_formats.h"
#include "io/pixolanio.h"
#include "io/pxmio.h"
#include "pdf/io_pdf.h"
#include "pdf/pxpdf.h"
#include "pdf/pxxPdfiumCore.h"

namespace pixolan {

namespace {

void ReadThroughEngine(TPixolanMIO& mio, TStream& stream, TSize size, const QString& password) {
    TPdfDocument document;
    TProgressRec progress = mio.ProgressRecord();
    document.SetGoesOn([&] { return NotifyProgress(progress, 0); });
    if (RunCodec(progress, [&] { document.LoadFromStream(stream, password); }))
        mio.LoadImages(ioPDF, document.PageCount(), [&](TPXImageRead& page) {
            RunCodec(page.Progress, [&] {
                RenderPdfPageToBitmap(&page.Bitmap, document, page.Index, size, clWhite, page.Params);
            });
        });
}

void ReadThroughPlugIn(TPixolanMIO& mio, TStream& stream, TSize size, const QString& password) {
    const TCodecFormat reader = PdfReader(size, password);
    const int64_t start = stream.Position();
    const int count = reader.Read ? GetPdfStreamPageCount(stream, password) : 0;
    if (count < 1)
        return mio.SetAborting(true);
    TPixolanIO io;
    mio.LoadImages(ioPDF, count, [&](TPXImageRead& page) {
        stream.SetPosition(start);
        TCodecLoad load{io, stream, &page.Bitmap, page.Params, page.Progress, false, BytesLeft(stream)};
        RunCodec(page.Progress, [&] { reader.Read(load); });
    });
}

}

bool TPixolanMIO::LoadFromStreamPDF(TStream& stream, int width, int height, const QString& password) {
    const bool hasEngine = PXGlobalSettings().ActivePDFEngine(true) == pxenDLL;
    return RunOperation(pxtLoading, [&] {
        (hasEngine ? ReadThroughEngine : ReadThroughPlugIn)(*this, stream, {width, height}, password);
    });
}

bool TPixolanMIO::LoadFromFilePDF(const QString& fileName, int width, int height, const QString& password) {
    return LoadFile(fileName, [&](TStream& stream) { LoadFromStreamPDF(stream, width, height, password); });
}

void TPixolanMIO::SaveToStreamPDF(TStream& stream, bool selectedOnly) {
    TPXPDFBuilder builder;
    const auto write = [&](TPXImageWrite& page) {
        RunCodec(page.Progress, [&] { builder.AddPageWithImage(page.Bitmap, page.Params, page.Progress); });
    };
    SaveImages(ioPDF, selectedOnly, write, [&] { builder.SaveToStream(stream, PdfInfoOf(*Params(0))); });
}

void TPixolanMIO::SaveToFilePDF(const QString& fileName, bool selectedOnly) {
    SaveFile(fileName, [&](TStream& stream) { SaveToStreamPDF(stream, selectedOnly); });
}

void RegisterMultiPagePdfFormat() {
    const TPXMultiFormatMethods methods{
        [](TPixolanMIO& mio, const QString& fileName) { mio.LoadFromFilePDF(fileName); },
        [](TPixolanMIO& mio, TStream& stream) { mio.LoadFromStreamPDF(stream); }, &TPixolanMIO::SaveToFilePDF,
        &TPixolanMIO::SaveToStreamPDF};
    for (const TIOFileType type : {ioPDF, ioPlugInPDF, ioPlugInPDFReader})
        RegisterMultiFormatMethods(type, methods);
}

}
