// TPixolanMIO: loads the pages of a document as a list of pictures, and saves a list as a document.
#include <mutex>
#include <optional>
#include <tuple>

#include "codecs/bridges/pdf_page_count.h"
#include "codecs/guard.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "io/multi/entry_pages.h"
#include "io/multi/multi_formats.h"
#include "io/multi/shared_copies.h"
#include "io/picture/image_index.h"
#include "io/pixolanio.h"
#include "io/pxmio.h"
#include "pdf/files/io_pdf.h"
#include "pdf/files/pdf_binder.h"
#include "pdf/pxxPdfiumCore.h"

namespace pixolan {

namespace {

// Returns how a picture is laid out. Texts are left out, as they belong to the document, and so is the
// compression, which only concerns pictures.
auto PageForm(const TIOParams& params) {
    return std::tuple(params.PDF_PaperWidth, params.PDF_PaperHeight, params.PDF_PageMargin,
                      params.PDF_ImageOptions.ToBits());
}

// Lists that have pages of the same document share it, and may be used by different threads.
struct TDocumentOfLists : TPdfDocument {
    std::mutex Turn; // for reading its pages
};

// Makes the picture for an entry of a list.
struct TPageToRender {
    std::shared_ptr<TDocumentOfLists> Document;
    int Index;
    TSize Size;

    bool Read(TPXBitmap* bitmap, TIOParams& params) const {
        const std::lock_guard locked(Document->Turn);
        TSilentProgress progress;
        return RunCodec(progress,
                        [&] { RenderPdfPageToBitmap(bitmap, *Document, Index, Size, clWhite, params); });
    }
    // Returns null if the page can't be read.
    std::unique_ptr<TPXBitmap> operator()(TIOParams& read) const {
        auto bitmap = std::make_unique<TPXBitmap>();
        return Read(bitmap.get(), read) ? std::move(bitmap) : nullptr;
    }
    // Whether the parameters only ask for the page as it is, or turned by this number of quarters.
    bool IsMeantBy(const TIOParams& params, int turns) const {
        TIOParams read;
        const bool isRead = Read(nullptr, read);
        // The page already has the size of its contents.
        if (params.PDF_PaperSize() == pxpAuto)
            read.SetPDF_PaperSize(pxpAuto);
        if (turns % 2 != 0 && PageForm(read) != PageForm(params)) // the paper may have been turned, too
            std::swap(read.PDF_PaperWidth, read.PDF_PaperHeight);
        return isRead && PageForm(read) == PageForm(params);
    }
    // Returns by how many clockwise quarters the picture is turned against the page. Returns nothing if it
    // shows anything else.
    std::optional<int> TurnsOf(const TPXBitmap& picture) const {
        TPXBitmap wanted(picture);
        wanted.SetPixelFormat(px24RGB);
        TIOParams read;
        const std::unique_ptr<TPXBitmap> page = (*this)(read);
        for (int turns = 0; page && turns < 4; ++turns, page->Rotate(-90))
            if (page->Equals(wanted))
                return turns;
        return std::nullopt;
    }
    TPdfPageOf Source() const { return {Document, Index}; }
};

// Returns the page from which the entry's picture was made, even if the picture has changed since.
std::optional<TPageToRender> OriginalOf(TPixolanMIO& mio, int idx) {
    const TPXImageInfo* info = mio.PXMBitmap()->GetImageInfo(idx);
    const TPXPictureMaker make =
        info && info->MakeOriginal ? info->MakeOriginal : mio.Pages().InFile(idx, ioPDF);
    const TPageToRender* page = make.target<TPageToRender>();
    return page ? std::optional(*page) : std::nullopt;
}

TPXPagesOfFile PagesOf(TPixolanMIO&, const QString& fileName) {
    if (PXGlobalSettings().ActivePDFEngine(true) != pxenDLL)
        return nullptr;
    static TSharedCopies<TDocumentOfLists> documents;
    TFileStream file(fileName, fmOpenRead);
    const std::shared_ptr<TDocumentOfLists> document = documents.Of(file, [&] {
        auto opened = std::make_shared<TDocumentOfLists>();
        opened->LoadFromStream(file, {}, fileName);
        return opened;
    });
    return [=](TIOParams& params) {
        const TPageToRender page{document, params.ImageIndex(), {}};
        return page.Read(nullptr, params) ? page : TPXPictureMaker();
    };
}

void ReadThroughEngine(TPixolanMIO& mio, TStream& stream, TSize size, const QString& password) {
    const int64_t fileSize = BytesLeft(stream);
    const auto document = std::make_shared<TDocumentOfLists>();
    const auto loading = std::make_shared<TProgressRec>(mio.ProgressRecord());
    document->SetGoesOn([watched = std::weak_ptr(loading)] {
        const auto progress = watched.lock(); // null when a page is rendered later
        return !progress || NotifyProgress(*progress, 0);
    });
    const bool isLoaded = RunCodec(*loading, [&] {
        document->LoadFromStream(stream, password);
        document->PrepareToShow();
    });
    if (!isLoaded)
        return;
    // A window shows the first pages at once. The others are rendered when they become visible. Unchanged
    // pages are copied to another document without being rendered.
    constexpr int RenderedAtOnce = 20;
    const bool canMakeAgain = !mio.AutoAdjustDPI;
    const auto read = [&](TPXImageRead& page) {
        const bool isLater =
            canMakeAgain && (page.IsTooMuch || (mio.AttachedMView() && page.Index >= RenderedAtOnce));
        RunCodec(page.Progress, [&] {
            RenderPdfPageToBitmap(isLater ? nullptr : &page.Bitmap, *document, page.Index, size, clWhite,
                                  page.Params);
        });
        if (canMakeAgain)
            page.Pending = TPageToRender{document, page.Index, size};
    };
    mio.LoadImages(ioPDF, document->PageCount(), read, fileSize);
    if (document->PageCount() <= RenderedAtOnce)
        document->Rest();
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

void SavePages(TPixolanMIO& mio, TStream& stream, bool selectedOnly) {
    std::vector<TPdfPageOf> originals;
    QString lastName;
    std::shared_ptr<TPdfDocument> last;
    const std::vector<int> images = mio.ImagesToWrite(selectedOnly);
    for (const int idx : images) {
        // The pages of a long document aren't read to find out where they come from.
        const TPXImageInfo* info = mio.PXMBitmap()->GetImageInfo(idx);
        const bool isUnread = info && !info->HasPixels() && !info->MakeOriginal;
        const TIndexedFileName named = isUnread ? SplitFileNameAndIndex(info->Filename) : TIndexedFileName();
        const int index = named.Index.value_or(0);
        if (last && isUnread && named.Name == lastName && index >= 0 && index < last->PageCount()) {
            originals.push_back({last, index});
        } else if (const auto page = OriginalOf(mio, idx)) {
            originals.push_back(page->Source());
            lastName = named.Name;
            last = isUnread ? page->Document : nullptr;
        }
    }
    TPdfBinder document(originals);
    const auto add = [&](const TPageToRender& page, int turns, TProgressRec& progress) {
        bool isAdded = false;
        return !RunCodec(progress, [&] { isAdded = document.AddPage(page.Source(), turns); }) || isAdded;
    };
    const auto copy = [&](const TPXImageCopy& page) {
        const auto* found = page.Pending.target<TPageToRender>();
        return found &&
               (mio.Pages().HasParamsOfPage(images[size_t(page.Index)]) ||
                found->IsMeantBy(page.Params, 0)) &&
               add(*found, 0, page.Progress);
    };
    const auto write = [&](TPXImageWrite& page) {
        const std::optional<TPageToRender> found = OriginalOf(mio, page.Source);
        const std::optional<int> turns = found ? found->TurnsOf(page.Bitmap) : std::nullopt;
        if (turns && found->IsMeantBy(page.Params, *turns) && add(*found, *turns, page.Progress))
            return;
        const TPdfPageOf replaced = found ? found->Source() : TPdfPageOf();
        RunCodec(page.Progress, [&] {
            document.AddPicture(page.Bitmap, page.Params, page.Progress, found ? &replaced : nullptr);
        });
    };
    const auto close = [&] {
        if (selectedOnly)
            document.DropAttachments();
        document.SaveToStream(stream, *mio.Params(0));
    };
    const auto repeat = [&](const TPXImageCopy& page) {
        return RunCodec(page.Progress, [&] { document.RepeatLastPage(); });
    };
    mio.SaveImages(ioPDF, selectedOnly, write, close, copy, repeat);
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
    RunOperation(pxtSaving, [&] { SavePages(*this, stream, selectedOnly); });
}

void TPixolanMIO::SaveToFilePDF(const QString& fileName, bool selectedOnly) {
    SaveFile(fileName, [&](TStream& stream) { SaveToStreamPDF(stream, selectedOnly); });
}

void RegisterMultiPagePdfFormat() {
    const TPXMultiFormatMethods methods{
        [](TPixolanMIO& mio, const QString& fileName) { mio.LoadFromFilePDF(fileName); },
        [](TPixolanMIO& mio, TStream& stream) { mio.LoadFromStreamPDF(stream); }, &TPixolanMIO::SaveToFilePDF,
        &TPixolanMIO::SaveToStreamPDF, PagesOf};
    for (const TIOFileType type : {ioPDF, ioPlugInPDF, ioPlugInPDFReader})
        RegisterMultiFormatMethods(type, methods);
}

}
