// The layers file as one of the IO component's formats. A view gets the layers, and other targets get their
// merged picture.
#include "viewer/services/io_layers_file.h"

#include "codecs/color_conversion.h"
#include "codecs/failure_reasons.h"
#include "codecs/guard.h"
#include "foundation/tasks/progress.h"
#include "io/component/codec_frame.h"
#include "io/component/operation.h"
#include "io/formats/format_methods.h"
#include "io/picture/picture_facts.h"
#include "io/picture/picture_metadata.h"
#include "io/pixolanio.h"
#include "params/io_params.h"
#include "params/watched_stream.h"
#include "platform/budget.h"
#include "platform/files/files.h"
#include "viewer/layers/layer_pixels.h"
#include "viewer/layers/layers_file.h"
#include "viewer/pixolanview.h"
#include "viewer/services/picture_files.h"

namespace pixolan {

namespace {

// Returns a handler that raises when the work is called off, while the view and its file are still unchanged.
TPXProgressEvent UntilCalledOff(const TProgressRec& record) {
    // The handler has a copy of the record and so doesn't depend on the caller's one. It is
    // mutable because reporting works on that copy.
    return [progress = record](void*, int percent) mutable {
        if (!NotifyProgress(progress, percent))
            throw EPXException("It was cancelled");
    };
}

// A layer may be as large as a poster and take only a few bytes, so the number of pixels is limited.
void CheckWorkOfMerging(const std::vector<std::unique_ptr<TPXLayer>>& layers, bool firstIsBackground,
                        int64_t bytes) {
    // With a background, only the part of each layer within its cropping rectangle is counted.
    // Otherwise each layer counts with the whole area it is drawn on.
    const std::optional<TRect> background = firstIsBackground ? CroppingRect(*layers.front()) : std::nullopt;
    // All layers draw on one budget, so many layers of moderate size can exceed it just as a
    // single huge one can.
    TBudget pixels({2e9, DecodedPixels.PerByte}, bytes);
    for (const std::unique_ptr<TPXLayer>& layer : layers) {
        const TRect taken = background ? CroppedRect(*layer, *background, false) : DrawnRect(*layer);
        if (!pixels.Take(int64_t(taken.Area())))
            throw EPXException("Too many large layers for one picture. The file opens as layers");
    }
}

// Reads the header first, which is enough for the parameters, and for the bitmap too if a
// thumbnail was asked for and found. Only a bitmap that is still empty after that makes it read
// and merge the layers.
void ReadLayersFileImage(TCodecLoad& load) {
    // Must be measured before the header is read, since reading moves the position in the stream.
    const int64_t bytes = BytesLeft(load.Stream);
    const bool thumbnail = load.Bitmap && load.Params.QZN_GetThumbnail;
    const std::optional<TLayersHeader> header =
        ReadLayersStreamHeader(load.Stream, thumbnail ? load.Bitmap : nullptr);
    if (!header)
        throw EPXException(FormatPXError(pxerRead));
    header->CopyTo(load.Params);
    TieMetadataToPicture(load.Params, TPXBitmap()); // the merged picture doesn't exist yet
    // Without a bitmap, only the parameters are wanted. A bitmap wider than one pixel counts as
    // filled, such as by the thumbnail. If a thumbnail was asked for but didn't come, the work
    // goes on with the layers.
    if (!load.Bitmap || load.Bitmap->Width() > 1)
        return;
    // Reading the layers counts as the first half of the work, and merging them as the second one.
    const auto goesOn = [report = UntilCalledOff(load.Progress)](int percent) {
        // Reading passes 0 to 100 and merging 100 to 200, so 60 percent of the reading is reported
        // as 30, and 60 percent of the merging as (100 + 60) / 2 = 80.
        report(nullptr, percent / 2);
    };
    const std::vector<std::unique_ptr<TPXLayer>> layers =
        ReadLayerRecords(load.Stream, *header, nullptr, goesOn);
    // These layers have no view from which they could get the resolution for measuring.
    const TDPoint dpi = header->Metadata ? header->Metadata->MeasuringDpi({1, 1}) : TDPoint();
    // A scale in the description takes precedence over the resolution from the metadata.
    for (const std::unique_ptr<TPXLayer>& layer : layers)
        layer->SetMeasuringDpi(ScaleInDescription(header->Description).value_or(dpi));
    // A single layer that looks like its bitmap needs no merging, so its pixels are taken directly
    // and the limit for merging doesn't apply.
    if (layers.size() == 1 && LooksLikeItsBitmap(*layers.front())) {
        load.Bitmap->AssignEx(*layers.front()->Bitmap(), false);
    } else if (!layers.empty()) {
        // Has to come before merging, which is the work that it limits.
        CheckWorkOfMerging(layers, header->Layer0Included, bytes);
        TMergeSettings settings;
        // Merging at a reduced size needs both target dimensions. If one is missing, the picture
        // is merged at full size.
        if (load.Params.AutoScaleImport && load.Params.LoadToWidth > 0 && load.Params.LoadToHeight > 0)
            settings.Thumbnail = {load.Params.LoadToWidth, load.Params.LoadToHeight};
        load.Bitmap->AssignEx(*MergedLayer(nullptr, PairWithMasks(layers), header->Layer0Included, settings,
                                           [&](int percent) { goesOn(100 + percent); })
                                   ->Bitmap(),
                              false);
    }
    TakeProfile(*load.Bitmap, load.Params);
}

// Reports a damaged file as a load that has failed, and doesn't raise.
void ReadOrFail(TCodecLoad& load) {
    try {
        ReadLayersFileImage(load);
    } catch (const EPlatformError& error) {
        // The caller learns of the failure from the reported reason and the aborting flag.
        ReportFailureReason(error.Text());
        load.IO.SetAborting(true);
    }
}

// Writes a picture that has no view as a layers file with one locked image layer. The header goes
// first, then the layer, and both must use the same compression and version.
void WriteOneLayer(TCodecSave& save) {
    TLayersHeader header{.Compression = save.Params.QZN_Compression,
                         .LayerCount = 1,
                         .PictureSize = {save.Bitmap.Width(), save.Bitmap.Height()},
                         .Description = save.Params.QZN_Description};
    header.Metadata = std::make_shared<TIOParams>();
    header.Metadata->AssignWithPicture(save.Params);
    // Must precede the writing of the layer, which is given header.Version.
    header.SetWrittenVersion(save.Params.QZN_SaveAsVersion);
    TPXBitmap& bitmap = save.Bitmap;
    const QByteArray profile = ProfileToWrite(save.Params, ProfileColorsOf(bitmap.PixelFormat()));
    // The bitmap is copied only if the profile to write differs from the one it has, so the
    // caller's bitmap stays unchanged. The copy is declared before the layer because the layer
    // borrows it and must be destroyed first.
    std::optional<TPXBitmap> described;
    if (!profile.isEmpty() && (!bitmap.ColorProfileOpt() || bitmap.ColorProfileOpt()->Raw() != profile))
        described.emplace(bitmap).ColorProfile().LoadFromBuffer(profile);
    TPXImageLayer layer(nullptr);
    layer.BorrowBitmap(described ? *described : bitmap);
    layer.SetVisibleBox(false);
    layer.SetLocked(true);
    WriteLayersStreamHeader(save.Stream, header, layer.Bitmap());
    layer.SaveToStream(save.Stream, false, header.Compression, header.Version, save.Params.JPEG_Quality);
}

// Used where there is no view to take the layers, and for loading thumbnails even if there is one.
const TCodecFormat MergedFormat{
    .FileType = ioPXN, .Read = ReadOrFail, .Write = WriteOneLayer, .HasResolution = false};

// Returns null if the component isn't attached to a TPixolanView. Loading and saving then go
// through MergedFormat.
TPixolanView* ViewOf(TPixolanIO& io) {
    return dynamic_cast<TPixolanView*>(io.AttachedPixolan());
}

}

// Runs `load` as one operation of the component and returns its outcome. The component must be
// attached to a view, which both callers have checked, because the view is used here without
// another test.
bool TPixolanIO::LoadLayers(const QString& fileName, const std::function<bool()>& load, bool append) {
    if (CalledFromWorkerThread())
        return RefuseWork();
    return RunOperation([&] {
        FinishWith(pxftAfterLoad);
        fOperation->Run.FileName = fileName;
        ClearAborting();
        DoStartWork(pxftBeforeLoad);
        // Stays false if `load` raises, so an exception and a returned false are handled alike:
        // the aborting flag is set and the former facts are given back.
        bool loaded = false;
        const auto read = [&] {
            try {
                loaded = load();
            } catch (const EPlatformError& error) {
                ReportFailureReason(error.Text());
            }
            SetAborting(!loaded);
        };
        {
            // Handlers may do anything with the new layers, so these get their file name before any handler
            // is called.
            TPixolanView& view = *ViewOf(*this);
            // Declared before `restore` and so released after it: the view is still locked while
            // the facts of the former picture are put back.
            const TControlScope lock = view.LockedUpdate();
            fOperation->ComponentUse = Occupy(this);
            const TPictureFacts before(*this);
            const TControlScope restore = AtEnd([&] {
                if (!loaded)
                    before.GiveTo(*this);
            });
            // A view to which layers are added keeps its own name or has none: saving it must not replace
            // their file.
            if (append)
                read();
            else
                Params().ReadFrom(fileName, ioPXN, read);
            // Leaves the whole operation, not just this block, so ShowLoaded is reached only after
            // a successful load.
            if (!loaded)
                return;
            if (!append) {
                PictureSource = {.Holder = StampOf(fileName)};
                ForgetStepsToOtherFile(view);
            }
            LetGoOfPicture();
            // Added layers change the document that is open, whereas a document just loaded has no
            // changes yet.
            view.SetModified(append);
        }
        ShowLoaded();
    });
}

bool TPixolanIO::LoadFromStreamQZN(TStream& stream, bool append) {
    TPixolanView* view = ViewOf(*this);
    // Only a negative result is a failure. An empty one is taken as 0 and counts as success.
    if (!view || Params().QZN_GetThumbnail)
        return LoadCodecStream(*this, MergedFormat, stream).value_or(0) >= 0;
    return LoadLayers(
        {}, [&] { return view->LayersLoadFromStream(stream, append, UntilCalledOff(ProgressRecord())); },
        append);
}

bool TPixolanIO::LoadFromFileQZN(const QString& fileName, bool append) {
    TPixolanView* view = ViewOf(*this);
    if (!view || Params().QZN_GetThumbnail)
        return LoadCodecFile(*this, MergedFormat, fileName).value_or(0) >= 0;
    // Has to stay open until LoadLayers returns, since the function passed to it reads from this
    // stream.
    TFileStream file(fileName, fmOpenRead);
    return LoadLayers(
        fileName, [&] { return view->LayersLoadFromStream(file, append, UntilCalledOff(ProgressRecord())); },
        append);
}

// Reports errors, and doesn't raise.
static void SaveLayers(TPixolanIO& io, const std::function<void()>& save) {
    // Every standard exception ends here, including the one that UntilCalledOff raises, so calling
    // off a save is reported like an error.
    io.SaveView([&] {
        try {
            save();
        } catch (const std::exception& error) {
            ReportFailureReason(QString::fromUtf8(error.what()));
            io.SetAborting(true);
        }
    });
}

void TPixolanIO::SaveToStreamQZN(TStream& stream, bool selectedOnly) {
    TPixolanView* view = ViewOf(*this);
    if (!view) {
        SaveCodecStream(*this, MergedFormat, stream);
        return;
    }
    SaveLayers(*this, [&] {
        int percent = 0;
        // Remembers the last percentage, so that the watched stream can repeat it between two
        // reports.
        const auto report = [&, tell = UntilCalledOff(ProgressOnView())](void* sender, int now) {
            percent = now;
            tell(sender, now);
        };
        // The picture of one layer may take long, and its writer reports no progress.
        TWatchedStream watched(stream, [&](int64_t) {
            // Each write repeats the last percentage. The value tells nothing new, but the call
            // raises if the save was called off, even in the middle of a layer.
            report(this, percent);
            return true;
        });
        view->LayersSaveToStream(watched, Params().QZN_Compression, selectedOnly,
                                 !Params().QZN_StoreBackground, false, true, report,
                                 Params().QZN_SaveAsVersion);
    });
}

void TPixolanIO::SaveToFileQZN(const QString& fileName, bool selectedOnly) {
    if (!ViewOf(*this)) {
        SaveCodecFile(*this, MergedFormat, fileName);
        return;
    }
    SaveLayers(*this, [&] {
        TFileReplacement file(fileName);
        SaveToStreamQZN(file.Stream(), selectedOnly);
        // SaveToStreamQZN catches its own errors and only sets the flag, so no exception arrives
        // here. Without this test, an incomplete file would be committed.
        if (Aborting())
            return;
        file.Commit();
        // If only the selected layers were saved, the next save of the document must not replace their file.
        if (!selectedOnly)
            TakeNameOfSaved(fileName, ioPXN);
    });
}

bool LoadLayersKeepingParams(TPixolanView& view, TStream& stream, bool append) {
    TIOParams& params = view.IO().Params();
    // The values are copied before the layers are read and put back on leaving, also if reading
    // fails or raises.
    const TControlScope kept =
        view.AtEnd([&params, count = params.ImageCount(), compression = params.QZN_Compression,
                    description = params.QZN_Description, version = params.QZN_Version(),
                    layers = params.QZN_LayerCount(), size = TSize{params.Width, params.Height},
                    originalSize = TSize{params.OriginalWidth, params.OriginalHeight}] {
            // The setter is called only if reading has changed the count.
            if (params.ImageCount() != count)
                params.SetImageCount(count);
            params.QZN_Compression = compression;
            params.QZN_Description = description;
            params.SetLayersFileInfo(version, layers);
            params.Width = size.Width;
            params.Height = size.Height;
            params.OriginalWidth = originalSize.Width;
            params.OriginalHeight = originalSize.Height;
        });
    // Reads into the view directly instead of through LoadLayers, so no load operation with its
    // events and file name is started.
    return view.ReadLayers(stream, append);
}

// The registered functions always replace the layers on loading and save all of them. Loading into
// a view is declared as work for the GUI thread because LoadLayers refuses calls from worker
// threads.
void RegisterLayersFileFormat() {
    RegisterFormatMethods(
        ioPXN, {.LoadFromFile = [](TPixolanIO& io, const QString& name,
                                   TSize) { return io.LoadFromFileQZN(name, false); },
                .LoadFromStream = [](TPixolanIO& io, TStream& stream,
                                     TSize) { return io.LoadFromStreamQZN(stream, false); },
                .SaveToFile = [](TPixolanIO& io, const QString& name) { io.SaveToFileQZN(name, false); },
                .SaveToStream = [](TPixolanIO& io, TStream& stream) { io.SaveToStreamQZN(stream, false); },
                .LoadsOnGuiThread = [](TPixolanIO& io) { return ViewOf(io) != nullptr; },
                .Codec = &MergedFormat});
}

}
