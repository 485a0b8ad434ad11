// Photoshop documents. Work that reads or changes the layers of a view is never queued, as they belong to the
// GUI thread.
#include "codecs/failure_reasons.h"
#include "codecs/guard.h"
#include "codecs/psd/psd.h"
#include "foundation/tasks/progress.h"
#include "io/component/layered_view.h"
#include "io/doors/door.h"
#include "io/picture/picture_facts.h"
#include "io/picture/picture_metadata.h"
#include "layers/pxxLayers.h"
#include "params/buffered_streams.h"

namespace pixolan {

// Loads and saves Photoshop documents along two paths. If a view with layers exists and
// PSD_LoadLayers is set, a load hands the layers to the view. Otherwise PSDFormat reads one
// picture through the common codec frame. Saves go through SaveDocument, which looks at the view
// and the bitmap and then writes either the layers or just the bitmap. The pointer here is shared
// by the whole file. While it is null there is no view, and loads and saves take the plain path.
static TPXLayeredViewFactory gLayeredViewFactory = nullptr;

void SetLayeredViewFactory(TPXLayeredViewFactory factory) {
    gLayeredViewFactory = factory;
}

// Null without a factory, so callers test the result. ReadLayersIntoView doesn't, and may only run
// after LoadsLayers has returned true.
static std::shared_ptr<IPXLayeredView> LayeredViewOf(TPixolanIO& io) {
    return gLayeredViewFactory ? gLayeredViewFactory(io.AttachedPixolan()) : nullptr;
}

static TSize DocumentSize(const TIOParams& params) {
    return {params.Width, params.Height};
}

static const TCodecFormat PSDFormat = {
    .FileType = ioPSD,
    .Read =
        [](TCodecLoad& load) {
            TPsdLayers layers;
            PsdReadStream(load.Stream, load.Bitmap, load.Params, load.Progress,
                          load.Bitmap ? &layers : nullptr, false);
            // Skipped when only the parameters are wanted, as there is then no bitmap to complete,
            // and after an abort.
            if (load.Bitmap && !load.IO.Aborting())
                RunCodec(load.Progress,
                         [&] { CompletePsdPicture(*load.Bitmap, DocumentSize(load.Params), layers); });
            load.Params.UpdateDpi(dpiCheckValidity);
        },
    .Write =
        [](TCodecSave& save) { PsdWriteStream(save.Stream, save.Bitmap, save.Params, save.Progress, {}); },
};

// Loading

static bool LoadsLayers(TPixolanIO& io) {
    return LayeredViewOf(io) && io.Params().PSD_LoadLayers;
}

// The view's layers are only replaced if there are others to show. `letGo` is called as soon as handlers may
// use the component.
static void ReadLayersIntoView(TPixolanIO& io, TStream& source, const QString& fileName,
                               const std::function<void()>& letGo) {
    TIOParams& params = io.Params();
    // Taken before the read, which overwrites the component's parameters. After an abort these
    // facts are given back, and the view has not been touched.
    const TPictureFacts before(io);
    const TFileStamp file = StampOf(fileName);
    auto merged = std::make_unique<TPXBitmap>();
    TPsdLayers layers;
    params.ReadFrom(fileName, ioPSD, [&] {
        TPXBufferedReadStream stream(source, 65536, false);
        TProgressRec progress = io.ProgressRecord();
        PsdReadStream(stream, merged.get(), params, progress, &layers, true);
    });
    if (io.Aborting())
        return before.GiveTo(io);
    params.UpdateDpi(dpiCheckValidity);
    TieMetadataToPicture(params, *merged);

    // A copy is needed, as the view has parameters for each of its layers.
    TIOParams found;
    found.AssignWithPicture(params);
    // A document without layers is shown as a single layer that holds the merged picture. If there
    // are layers, `merged` is dropped at the end of the function.
    if (layers.empty())
        layers.push_back(std::make_unique<TPXImageLayer>(nullptr, std::move(merged)));
    if (found.JPEG_WarningTot > 0)
        ReportFailureReason("The layers are damaged, and the picture is shown without them");
    LayeredViewOf(io)->AssignPSDLayersToView(found.PSD_ReplaceLayers, layers, DocumentSize(found), [&] {
        // When layers are added to a document, it keeps its name, so that saving it doesn't replace their
        // file.
        if (found.PSD_ReplaceLayers) {
            // Params() is asked for again, because the current layer may be another one by now.
            // `params` may still refer to the record of the layer that was current before.
            io.Params().AssignWithPicture(found);
            // The picture counts as reduced when it shows less than the file holds. A selected
            // layer is enough for that, even with 0 warnings.
            io.PictureSource = {.FileName = fileName,
                                .Holder = file,
                                .IsReduced = found.JPEG_WarningTot > 0 || found.GetThumbnail() ||
                                             !found.PSD_SelectLayer.isEmpty(),
                                .Warnings = found.JPEG_WarningTot};
        } else {
            before.GiveTo(io);
        }
        letGo();
        // The count includes layers that were in the view before. Adding one layer to a document
        // that has one gives 2, and the resolution is left alone.
        if (io.AutoAdjustDPI && io.AttachedPixolan()->LayersCount() == 1)
            io.AdjustDPI();
        // After replacing, the view matches the file and counts as unmodified. Added layers are a
        // change to the document that was open.
        io.AttachedPixolan()->SetModified(!found.PSD_ReplaceLayers);
    });
    io.ShowLoaded();
}

static bool LoadIntoView(TPixolanIO& io, const std::function<void()>& read) {
    return io.CalledFromWorkerThread() ? io.RefuseWork() : io.RunWork(pxftBeforeLoad, read);
}

bool TPixolanIO::LoadFromFilePSD(const QString& fileName) {
    // A result without a value counts as success, and only a negative number as failure: no value
    // becomes 0 and gives true, -1 gives false.
    if (!LoadsLayers(*this))
        return LoadCodecFile(*this, PSDFormat, fileName).value_or(0) >= 0;
    return LoadIntoView(*this, [&] {
        TFileStream file(fileName, fmOpenRead);
        ReadLayersIntoView(*this, file, fileName, [this] { LetGoOfPicture(); });
    });
}

bool TPixolanIO::LoadFromStreamPSD(TStream& stream) {
    if (!LoadsLayers(*this))
        return LoadCodecStream(*this, PSDFormat, stream).value_or(0) >= 0;
    // The empty name means that PictureSource names no file when the layers are replaced.
    return LoadIntoView(*this, [&] { ReadLayersIntoView(*this, stream, {}, [this] { LetGoOfPicture(); }); });
}

// Saving

// `save` runs the frame with the record that is passed to it.
static void SaveDocument(TPixolanIO& io, std::optional<bool> isLarge,
                         const std::function<void(const TCodecFormat&)>& save) {
    // A worker thread gets no view, so its saves write the bitmap alone.
    const std::shared_ptr<IPXLayeredView> view = io.CalledFromWorkerThread() ? nullptr : LayeredViewOf(io);
    const TPXBitmap* picture = io.PXBitmap();
    // A single layer may lie anywhere in the view, and may be hidden.
    const auto isPicture = [&](const TPXLayer& layer) {
        // For a picture of 800 x 600, a visible layer at 0, 0 of the same size is the picture
        // itself. The same layer moved by 10 pixels is not, and the document must be drawn.
        return !picture ||
               (layer.Visible() && layer.LayerRect() == Bounds(0, 0, picture->Width(), picture->Height()));
    };
    // Relies on the view having at least one layer, as the first one is looked at when the count
    // is not above 1.
    const bool isDrawn =
        view && (io.AttachedPixolan()->LayersCount() > 1 || !isPicture(*view->LayerList()[0]));
    // A single layer that fills the view but has an alpha channel is written as a layer too.
    // Nothing is drawn for it, and the bitmap serves as the merged picture.
    const bool hasLayers = isDrawn || (view && picture && picture->HasAlphaChannel());
    TCodecFormat format = PSDFormat;
    // Captures copies, since a plain save may be queued and run after this function has returned.
    format.Write = [=](TCodecSave& to) {
        // A file's name overrides the setting: "a.PSB" gives true and "a.psd" false. Streams pass
        // no value and keep the setting.
        to.Params.PSD_LargeDocumentFormat = isLarge.value_or(to.Params.PSD_LargeDocumentFormat);
        if (!hasLayers)
            return PSDFormat.Write(to);
        // These shared pointers keep the layers alive while PsdWriteStream works with the plain
        // pointers taken from them.
        const std::vector<std::shared_ptr<TPXLayer>> shared = view->LayerList();
        TProgressRec progress = to.IO.ProgressOnView();
        IPXLayeredView::TDrawnDocument drawn;
        if (isDrawn) {
            drawn = view->DrawDocument([&](int percent) { return NotifyProgress(progress, percent); });
            if (!drawn.Picture)
                return;
            // Until now the metadata described the current layer.
            FitMetadataToPicture(to.Params, *drawn.Picture);
        }
        std::vector<TPXLayer*> layers;
        for (const std::shared_ptr<TPXLayer>& layer : shared)
            layers.push_back(layer.get());
        PsdWriteStream(to.Stream, drawn.Picture ? *drawn.Picture : to.Bitmap, to.Params, progress, layers,
                       drawn.Corner);
    };
    if (hasLayers)
        io.RunOperation([&] { save(format); });
    else
        save(format);
}

void TPixolanIO::SaveToFilePSD(const QString& fileName) {
    SaveDocument(*this, fileName.endsWith(".psb", Qt::CaseInsensitive),
                 [&](const TCodecFormat& format) { SaveCodecFile(*this, format, fileName); });
}

void TPixolanIO::SaveToStreamPSD(TStream& stream) {
    SaveDocument(*this, std::nullopt,
                 [&](const TCodecFormat& format) { SaveCodecStream(*this, format, stream); });
}

// Registers the component's own methods, so that loads and saves through the registry also choose
// between layers and bitmap. LoadsLayers decides about the thread as well, so both choices agree.
// The requested size is ignored.
void OpenPSDDoor() {
    RegisterFormatMethods(ioPSD, {.LoadFromFile = [](TPixolanIO& io, const QString& name,
                                                     TSize) { return io.LoadFromFilePSD(name); },
                                  .LoadFromStream = [](TPixolanIO& io, TStream& stream,
                                                       TSize) { return io.LoadFromStreamPSD(stream); },
                                  .SaveToFile = &TPixolanIO::SaveToFilePSD,
                                  .SaveToStream = &TPixolanIO::SaveToStreamPSD,
                                  .LoadsOnGuiThread = LoadsLayers,
                                  .Codec = &PSDFormat});
}

}
