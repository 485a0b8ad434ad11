// TPixolanIO: loads a page as a picture, or a document into the view's PDF viewer, and saves pictures and
// layers as PDF.
#include "pdf/files/io_pdf.h"

#include <map>

#include "codecs/guard.h"
#include "foundation/containers/dictionary.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/occupancy.h"
#include "foundation/tasks/progress.h"
#include "io/component/operation.h"
#include "io/formats/format_methods.h"
#include "io/picture/written_picture.h"
#include "io/pixolanio.h"
#include "pdf/pdf_viewer.h"
#include "pdf/pxpdf.h"
#include "platform/engines/pdf_engine.h"
#include "platform/files/files.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// Returns null on a worker thread, even if a view is attached. The functions below build on this,
// so a worker sees neither a viewer nor layers and treats the component as one with a mere
// picture.
TPixolanView* ViewOf(TPixolanIO& io) {
    return io.CalledFromWorkerThread() ? nullptr : dynamic_cast<TPixolanView*>(io.AttachedPixolan());
}

TPXPdfViewer* GetPdfViewer(TPixolanIO& io) {
    TPixolanView* view = ViewOf(io);
    return view && view->IsPdfViewerEnabled() ? &view->PdfViewer() : nullptr;
}

// Decides whether saving writes the viewer's document or makes a new one.
TPXPdfViewer* ViewerWithDocument(TPixolanIO& io) {
    TPXPdfViewer* viewer = GetPdfViewer(io);
    return viewer && viewer->DocValid() ? viewer : nullptr;
}

// A single layer doesn't count, and is saved like a picture.
TPixolanView* ViewWithLayers(TPixolanIO& io) {
    TPixolanView* view = ViewOf(io);
    return view && view->LayersCount() > 1 ? view : nullptr;
}

// Adds the view's layers, or the picture.
void AddPage(TPixolanIO& io, TPXPDFBuilder& builder) {
    if (TPixolanView* view = ViewWithLayers(io)) {
        // Brings the bitmap up to date with the attached document before the layers are read.
        if (TPXAttachedPdfViewer* document = view->AttachedPdfViewer(); document && document->NeedSync())
            document->SyncToBitmap();
        const TPXUse kept = Keep(&view->IO()); // its parameters change meanwhile
        TProgressRec progress = io.ProgressOnView();
        builder.AddPageWithLayers(*view, io.Params(), progress);
        return;
    }
    // Without a picture no page is added. The callers notice this by `Aborting`.
    if (!io.PrepareBitmap(true, {}, false) || io.PXBitmap()->IsEmpty())
        return io.SetAborting(true);
    TProgressRec progress = io.ProgressRecord();
    RunCodec(progress, [&] {
        // The page gets the bitmap and the parameters of this object, not those of the component.
        TWrittenPicture picture(*io.PXBitmap(), io.Params(), ioPDF);
        builder.AddPageWithImage(picture.Bitmap(), picture.Params(), progress);
    });
}

// A document in the viewer takes precedence and is saved as a whole. Otherwise the result has a
// single page, from the layers or the picture.
void WriteDocument(TPixolanIO& io, TStream& stream) {
    if (TPXPdfViewer* viewer = ViewerWithDocument(io)) {
        TProgressRec progress = io.ProgressOnView();
        NotifyProgress(progress, 0);
        viewer->SaveToStream(stream);
        return;
    }
    TPXPDFBuilder builder;
    AddPage(io, builder);
    // After an abort, nothing is written to the stream.
    if (!io.Aborting())
        builder.SaveToStream(stream, PdfInfoOf(io.Params()));
}

// Documents and layers must be saved on the GUI thread; only a picture can be queued.
void Save(TPixolanIO& io, const std::function<void()>& again, const std::function<void()>& write) {
    if (!ViewerWithDocument(io) && !ViewWithLayers(io)) {
        io.CheckBitmapAvailable(true);
        // `again` starts the whole save anew when its turn comes, while `write` may refer to local
        // variables of the caller and must therefore run before this function returns.
        if (!io.QueuedSave(again))
            io.RunWork(pxftBeforeSave, write);
        return;
    }
    io.SaveView(write);
}

}

// Loading

TCodecFormat PdfReader(TSize size, const QString& password) {
    // The format gets a `Read` from the engine, or with `pxenLegacy` from a plug-in. For any other
    // setting it stays without one, which callers must check.
    TCodecFormat format{.FileType = ioPDF};
    const TPXImagingEngine engine = PXGlobalSettings().ActivePDFEngine(true);
    if (engine == pxenDLL)
        format.Read = [=](TCodecLoad& load) {
            load.PageCount = RenderPdfStreamPageToBitmap(load.Stream, load.Params.ImageIndex(), load.Bitmap,
                                                         size, clWhite, password, load.Params,
                                                         [&] { return NotifyProgress(load.Progress, 0); });
            // A page count below 1 means that nothing was read, and is reported as an abort.
            if (load.PageCount < 1)
                *load.Progress.Aborting = true;
        };
    if (engine != pxenLegacy)
        return format;
    // The plug-in that only reads is preferred to the general one.
    std::optional<TCodecFormat> plugIn = FindCodecFormat(ioPlugInPDFReader);
    if (!plugIn)
        plugIn = FindCodecFormat(ioPlugInPDF);
    if (plugIn && plugIn->Read)
        format.Read = [=, read = plugIn->Read](TCodecLoad& load) {
            // Restores these values afterwards, as the program may have set them itself, and the parameters
            // may be saved, shown or used for another load.
            std::map<QString, std::optional<TPXDictionaryValue>> callers;
            const auto ask = [&](const QString& key, const TPXDictionaryValue& value) {
                // The old value is copied before `Insert` can change what the pointer refers to.
                // An empty optional notes that the key was absent, so that it is erased
                // afterwards.
                const TPXDictionaryValue* old = load.Params.Dict().Find(key);
                callers.emplace(key, old ? std::optional(*old) : std::nullopt);
                load.Params.Dict().Insert(key, value);
            };
            // Also runs if the plug-in throws.
            const auto restore = qScopeGuard([&] {
                for (const auto& [key, value] : callers)
                    value ? load.Params.Dict().Insert(key, *value) : void(load.Params.Dict().Erase(key));
            });
            if (size.Width > 0 && size.Height > 0) {
                ask("PDF:DesiredWidth", size.Width);
                ask("PDF:DesiredHeight", size.Height);
            }
            if (!password.isEmpty())
                ask("PDF:Password", password);
            read(load);
            load.Params.UpdateDpi(dpiCheckValidity);
        };
    return format;
}

// Returns an empty text if the engine is there, but the settings don't allow it.
static QString WhatIsMissing() {
    // The engine isn't used here. It is only requested because the exception has the text that
    // explains its absence.
    try {
        Engine<IPdfDisplayEngine>();
        return {};
    } catch (const EEngineMissing& error) {
        return error.Text();
    }
}

// Without a stream the file is opened.
bool TPixolanIO::LoadPDF(const QString& fileName, TStream* stream, TSize size, const QString& password) {
    CheckBitmapAvailable(false);
    // Without a viewer, one page becomes the picture, in the given size. With a viewer, the whole
    // document is opened and handed over, and `size` plays no part.
    if (!GetPdfViewer(*this))
        return RunOperation([&] {
            const TCodecFormat reader = PdfReader(size, password);
            if (!reader.Read)
                RefuseWork(WhatIsMissing());
            else if (stream)
                LoadCodecStream(*this, reader, *stream);
            else
                LoadCodecFile(*this, reader, fileName);
        });
    return RunWork(pxftBeforeLoad, [&] {
        DoProgress(this, 0);
        std::optional<TFileStream> file;
        // `file` is declared outside this expression, as `source` refers to it until the end of
        // the lambda.
        TStream& source = stream ? *stream : file.emplace(fileName, fmOpenRead);
        auto document = std::make_unique<TPdfDocument>();
        TProgressRec progress = ProgressRecord();
        // Refers to the local `progress`, so it has to be removed before the document outlives
        // this function.
        document->SetGoesOn([&] { return NotifyProgress(progress, 0); });
        const bool isLoaded = RunCodec(progress, [&] {
            document->LoadFromStream(source, password, fileName);
            document->PrepareToShow();
        });
        if (!isLoaded)
            return;
        int page = 0;
        {
            const TTemporarily loading(fLoading, true);
            Params().ReadFrom(fileName, ioPDF, [&] {
                // An index outside the document leads to the first page: of 10 pages, 9 stays 9,
                // but 10 and -1 both become 0.
                page = Params().ImageIndex() < document->PageCount() ? std::max(Params().ImageIndex(), 0) : 0;
                // Without a bitmap, only the parameters of the page are read.
                RenderPdfPageToBitmap(nullptr, *document, page, {}, clWhite, Params());
            });
        }
        // The viewer keeps the document after `progress` is gone.
        document->SetGoesOn({});
        // The user may have closed the view when asked for a password.
        TPXPdfViewer* viewer = GetPdfViewer(*this);
        if (!viewer)
            return SetAborting(true);
        PictureSource = {.FileName = fileName, .ImageIndex = page, .Holder = StampOf(fileName)};
        viewer->ShowDocument(std::move(document), page, [this] { LetGoOfPicture(); });
        ShowLoaded();
    });
}

bool TPixolanIO::LoadFromFilePDF(const QString& fileName, int width, int height, const QString& password) {
    return LoadPDF(fileName, nullptr, {width, height}, password);
}

bool TPixolanIO::LoadFromStreamPDF(TStream& stream, int width, int height, const QString& password) {
    return LoadPDF({}, &stream, {width, height}, password);
}

// Saving

void TPixolanIO::SaveToStreamPDF(TStream& stream) {
    // A queued save has only a reference to the stream, so the caller must keep the stream until
    // the save is done.
    Save(
        *this, [this, &stream] { SaveToStreamPDF(stream); }, [&] { WriteDocument(*this, stream); });
}

void TPixolanIO::SaveToFilePDF(const QString& fileName) {
    const auto write = [&] {
        TFileReplacement file(fileName);
        WriteDocument(*this, file.Stream());
        // Returning without `Commit` keeps the old file.
        if (Aborting())
            return;
        file.Commit();
        // Comes after `Commit`, so that the component doesn't take the name of a file that
        // couldn't be written.
        TakeNameOfSaved(fileName, ioPDF);
        if (TPXPdfViewer* viewer = ViewerWithDocument(*this))
            viewer->MarkSaved(fileName);
    };
    // The queued call has its own copy of the name, as the caller's text may be gone by then.
    Save(
        *this, [this, fileName] { SaveToFilePDF(fileName); }, write);
}

// Page by page

struct TPdfOutput {
    // Collects pages over several calls of `SaveToPDF`. They are written to the file together in
    // `Close`.
    TPdfOutput(TPixolanIO& io, const QString& fileName) : IO(io), File(fileName) {}

    // Saves the pages if the component is destroyed, or begins another file, without having closed this one.
    ~TPdfOutput() {
        // A destructor mustn't throw, so whoever needs to know about a failure has to call `Close`
        // before.
        try {
            Close();
        } catch (const std::exception&) {
        }
    }

    // Returns false if there is no page, and then keeps the old file.
    bool Close() {
        // `Closed` is set before anything is written. If saving throws, the destructor therefore
        // doesn't try again.
        if (std::exchange(Closed, true) || Builder.PageCount() == 0)
            return false;
        Builder.SaveToStream(File.Stream(), PdfInfoOf(IO.Params()));
        File.Commit();
        return true;
    }

    // Its parameters are read in `Close`, even when the destructor calls it, so they must still
    // exist then.
    TPixolanIO& IO;
    TFileReplacement File;
    TPXPDFBuilder Builder;
    bool Closed = false;
};

void TPixolanIO::CreatePDFFile(const QString& fileName) {
    RunOperation([&] {
        // Finishes the previous file first. The assignment alone would create the new output
        // before destroying the old one, which matters if both have the same name.
        fPDFOutput.reset();
        fPDFOutput = std::make_shared<TPdfOutput>(*this, fileName);
    });
}

void TPixolanIO::SaveToPDF() {
    RunOperation([&] {
        // This copy keeps the output alive if `fPDFOutput` is reset while the page is being added.
        const std::shared_ptr<TPdfOutput> output = fPDFOutput;
        if (!output)
            return SetAborting(true);
        if (!ViewWithLayers(*this)) {
            CheckBitmapAvailable(true);
            DoStartWork(pxftBeforeSave);
        }
        AddPage(*this, output->Builder);
    });
}

void TPixolanIO::ClosePDFFile() {
    // The component lets go of the file first, so a further call does nothing. An output without
    // pages is reported as an abort.
    if (const std::shared_ptr<TPdfOutput> output = std::exchange(fPDFOutput, nullptr))
        RunOperation([&] { SetAborting(!output->Close()); });
}

void RegisterPdfFormat() {
    // Static, as `methods` has only a pointer to it. The reader is looked up for each load, so a
    // changed engine setting takes effect at once.
    static const TCodecFormat parameters{.FileType = ioPDF, .Read = [](TCodecLoad& load) {
                                             const TCodecFormat reader = PdfReader({}, {});
                                             reader.Read ? reader.Read(load) : load.IO.SetAborting(true);
                                         }};
    TPXFormatMethods methods{.Codec = &parameters};
    methods.LoadFromFile = [](TPixolanIO& io, const QString& fileName, TSize size) {
        return io.LoadFromFilePDF(fileName, size.Width, size.Height, {});
    };
    methods.LoadFromStream = [](TPixolanIO& io, TStream& stream, TSize size) {
        return io.LoadFromStreamPDF(stream, size.Width, size.Height, {});
    };
    methods.SaveToFile = &TPixolanIO::SaveToFilePDF;
    methods.SaveToStream = &TPixolanIO::SaveToStreamPDF;
    // With a viewer, `LoadPDF` hands the document to a part of the view, which `ViewOf` refuses to
    // worker threads.
    methods.LoadsOnGuiThread = [](TPixolanIO& io) { return GetPdfViewer(io) != nullptr; };
    RegisterFormatMethods(ioPDF, methods);
}

}
