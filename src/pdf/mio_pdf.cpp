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

// Null for one that can't be read.
std::unique_ptr<TPXBitmap> RenderedPage(const TPdfDocument& document, int page, TSize size) {
    // This runs long after loading, when a page is wanted, so it brings its own progress record
    // that raises no events and can't be stopped by the user.
    std::atomic<bool> failed = false;
    TProgressRec progress = InitProgressRecNoEvent(failed, true);
    auto bitmap = std::make_unique<TPXBitmap>();
    TIOParams params;
    // The bitmap may be half drawn when the codec fails, so it is handed out on success and
    // dropped otherwise.
    const bool isRead = RunCodec(
        progress, [&] { RenderPdfPageToBitmap(bitmap.get(), document, page, size, clWhite, params); });
    return isRead ? std::move(bitmap) : nullptr;
}

// The document is shared because the `Pending` callbacks of later pages still render from it after
// this function has returned.
void ReadThroughEngine(TPixolanMIO& mio, TStream& stream, TSize size, const QString& password) {
    const auto document = std::make_shared<TPdfDocument>();
    const auto loading = std::make_shared<TProgressRec>(mio.ProgressRecord());
    // The document outlives `loading`, so it holds a weak pointer. While the load runs,
    // `NotifyProgress` decides whether to go on. After this function has returned, the lock fails
    // and the answer is true, so pages rendered later aren't stopped.
    document->SetGoesOn([watched = std::weak_ptr(loading)] {
        const auto progress = watched.lock(); // gone when pages come into sight
        return !progress || NotifyProgress(*progress, 0);
    });
    if (!RunCodec(*loading, [&] { document->LoadFromStream(stream, password); }))
        return;
    // A window shows the first pages at once. The others are rendered as they come into sight.
    constexpr int RenderedAtOnce = 20;
    // Without a window, or when the resolution is to be adjusted, every page is rendered at once.
    const bool hasWindow = mio.AttachedMView() && !mio.AutoAdjustDPI;
    mio.LoadImages(ioPDF, document->PageCount(), [&](TPXImageRead& page) {
        // Of 25 pages in a window, those with index 0 to 19 are rendered here, and 20 to 24 are
        // left to `Pending`.
        const bool isPending = hasWindow && page.Index >= RenderedAtOnce;
        RunCodec(page.Progress, [&] {
            RenderPdfPageToBitmap(isPending ? nullptr : &page.Bitmap, *document, page.Index, size, clWhite,
                                  page.Params);
        });
        // The callback copies the index and the size and shares the document, since `page` is a
        // reference that must not be kept beyond this call.
        if (isPending)
            page.Pending = [document, index = page.Index, size] {
                return RenderedPage(*document, index, size);
            };
    });
}

void ReadThroughPlugIn(TPixolanMIO& mio, TStream& stream, TSize size, const QString& password) {
    const TCodecFormat reader = PdfReader(size, password);
    const int64_t start = stream.Position();
    // Without a reader the count is 0, which takes the same way out as a file whose pages can't be
    // counted.
    const int count = reader.Read ? GetPdfStreamPageCount(stream, password) : 0;
    if (count < 1)
        return mio.SetAborting(true);
    TPixolanIO io;
    mio.LoadImages(ioPDF, count, [&](TPXImageRead& page) {
        // Counting and reading both move the stream, so each page starts again from where the
        // document begins. This must come before `BytesLeft`, which measures from the current
        // position.
        stream.SetPosition(start);
        TCodecLoad load{io, stream, &page.Bitmap, page.Params, page.Progress, false, BytesLeft(stream)};
        RunCodec(page.Progress, [&] { reader.Read(load); });
    });
}

}

bool TPixolanMIO::LoadFromStreamPDF(TStream& stream, int width, int height, const QString& password) {
    // The engine is chosen by the settings and not by the file type under which the methods were
    // called.
    const bool hasEngine = PXGlobalSettings().ActivePDFEngine(true) == pxenDLL;
    return RunOperation(pxtLoading, [&] {
        (hasEngine ? ReadThroughEngine : ReadThroughPlugIn)(*this, stream, {width, height}, password);
    });
}

bool TPixolanMIO::LoadFromFilePDF(const QString& fileName, int width, int height, const QString& password) {
    return LoadFile(fileName, [&](TStream& stream) { LoadFromStreamPDF(stream, width, height, password); });
}

void TPixolanMIO::SaveToStreamPDF(TStream& stream, bool selectedOnly) {
    // The builder collects the pages one by one. The stream is written in the last callback, with
    // the document's information taken from `Params(0)` whatever `selectedOnly` says.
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
    // Loading goes through lambdas because the methods take a size and a password as well, which
    // stay at their defaults here.
    const TPXMultiFormatMethods methods{
        [](TPixolanMIO& mio, const QString& fileName) { mio.LoadFromFilePDF(fileName); },
        [](TPixolanMIO& mio, TStream& stream) { mio.LoadFromStreamPDF(stream); }, &TPixolanMIO::SaveToFilePDF,
        &TPixolanMIO::SaveToStreamPDF};
    for (const TIOFileType type : {ioPDF, ioPlugInPDF, ioPlugInPDFReader})
        RegisterMultiFormatMethods(type, methods);
}

}
