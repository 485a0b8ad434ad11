// Saving and loading layers files, and importing the layers of other files.
#include <algorithm>
#include <map>
#include <set>

#include <QUuid>

#include "codecs/color_conversion.h"
#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "io/formats/detection.h"
#include "io/picture/picture_facts.h"
#include "io/picture/picture_metadata.h"
#include "io/pixolanio.h"
#include "layers/model/layer_look.h"
#include "layers/pxxSVG.h"
#include "layers/records/layer_record.h"
#include "params/io_params.h"
#include "platform/files/files.h"
#include "processing/pixolanproc.h"
#include "viewer/layers/layers_file.h"
#include "viewer/layers/page_layers.h"
#include "viewer/pixolanview.h"
#include "viewer/tools/draft_layer.h"

namespace pixolan {

namespace {

constexpr TIOFileType DXFFile = 9001;

}

TPageLayersReader& PageLayersReader() {
    static TPageLayersReader reader;
    return reader;
}

// Saving

void TPixolanView::LayersSaveToStream(TStream& stream, int compressionFormat, bool selectedOnly,
                                      bool excludeLayer0, bool excludeImageLayers, bool saveThumbnail,
                                      const TPXProgressEvent& progress, int version) {
    WaitForImageReady();
    if (progress)
        Fire(progress, &IO(), 0);
    std::vector<int> saved = LayersOf(selectedOnly ? pxliSelected : pxliAll);
    const TDraftLayer* draft = IsMemoryVersion(version) ? FindDraft(*this) : nullptr;
    std::erase_if(saved, [&](int index) {
        return (draft && index == draft->Index()) || (index == 0 && excludeLayer0) ||
               (excludeImageLayers && LayerAt(index).Kind() == pxlkImage);
    });
    // The edge of a background that isn't saved must not crop the layers.
    const bool leavesBackground = selectedOnly && !saved.empty() && saved.front() != 0;
    TLayersHeader header{.Compression = compressionFormat,
                         .LayerCount = int(saved.size()),
                         .PictureSize = {MaxLayerWidth(), MaxLayerHeight()},
                         .Description = fPixolanIO ? fPixolanIO->Params().QZN_Description : QString(),
                         .Layer0Included = !excludeLayer0};
    header.SetWrittenVersion(version);
    TLayers layers; // keeps them alive: a handler may remove them
    for (const int index : saved)
        layers.push_back(fLayers.at(size_t(index)));
    std::unique_ptr<TPXBitmap> picture;
    if (const int side = PXGlobalSettings().ThumbnailSize(); saveThumbnail && side >= 1) {
        picture = std::make_unique<TPXBitmap>();
        TSize size;
        if (excludeLayer0 && saved.size() == 1) {
            const auto alone = MergedAlone(saved.front(), {side, side});
            size = {alone->Width(), alone->Height()};
            picture->AssignEx(*alone->Bitmap(), false);
        } else {
            const TPXRectangle all = LayersRect(false, false);
            size = {all.width, all.height};
            LayersSaveMergedTo(*picture, false,
                               [&](int percent) {
                                   if (progress)
                                       Fire(progress, &IO(), percent);
                                   return true;
                               },
                               {side, side});
        }
        if (fPixolanIO) {
            header.Metadata = std::make_shared<TIOParams>();
            header.Metadata->AssignWithPicture(fPixolanIO->Params());
            FitMetadataToPicture(*header.Metadata, *picture, size);
        }
    }
    WriteLayersStreamHeader(stream, header, picture.get());
    const std::optional<int> quality =
        fPixolanIO ? std::optional(fPixolanIO->Params().JPEG_Quality) : std::nullopt;
    for (size_t i = 0; i < layers.size(); ++i) {
        if (progress)
            Fire(progress, &IO(), int((i + 1) * 100 / (layers.size() + 1)));
        if (!IsMemoryVersion(header.Version))
            NameDocumentProfile(*layers[i]);
        const TControlScope whole = Temporarily(fLayersCropped, fLayersCropped && !leavesBackground);
        layers[i]->SaveToStream(stream, false, header.Compression, header.Version, quality);
    }
}

void TPixolanView::LayersSaveToFile(const QString& fileName, int compressionFormat) {
    TFileReplacement file(fileName);
    LayersSaveToStream(file.Stream(), compressionFormat, false, false, false, false, {});
    file.Commit();
}

// Loading. The view changes only when the last layer has been read.

bool TPixolanView::LayersLoadFromStream(TStream& stream, bool append, const TPXProgressEvent& progress) {
    if (!ReadLayers(stream, append, progress))
        return false;
    // The layers would lie behind the pages of a document.
    if (TPXAttachedPdfViewer* document = append ? nullptr : AttachedPdfViewer())
        document->Close();
    return true;
}

bool TPixolanView::ReadLayers(TStream& stream, bool append, const TPXProgressEvent& progress) {
    WaitForImageReady();
    const auto report = [&](int percent) {
        if (progress)
            Fire(progress, &IO(), percent);
    };
    report(0);
    const std::optional<TLayersHeader> header = ReadLayersStreamHeader(stream);
    if (!header)
        return false;
    const TControlScope lock = LockedUpdate();
    std::vector<std::unique_ptr<TPXLayer>> layers = ReadLayerRecords(stream, *header, this, report);
    const bool isInMemory = IsMemoryVersion(header->Version), isDocument = !append && header->Layer0Included;
    if (isDocument && !isInMemory && fPixolanIO)
        ForgetFile(*fPixolanIO);
    if (fPixolanIO) {
        TLayersHeader known = *header;
        if (known.PictureSize == TSize{} && !layers.empty())
            known.PictureSize = {layers.front()->Width(), layers.front()->Height()};
        if (!isDocument)
            known.Metadata.reset();
        if (append)
            known.Description = fPixolanIO->Params().QZN_Description;
        known.CopyTo(fPixolanIO->Params());
        if (isDocument && !isInMemory)
            TieMetadataToPicture(fPixolanIO->Params(), TPXBitmap()); // the merged picture doesn't exist yet
    }
    if (!isDocument && !isInMemory)
        for (const std::unique_ptr<TPXLayer>& layer : layers)
            BringFromElsewhere(*layer);
    TakeLoadedLayers(std::move(layers), append, header->Layer0Included);
    if (isDocument && !isInMemory && fPixolanIO)
        TakeProfile(*LayerAt(0).Bitmap(), fPixolanIO->Params());
    return true;
}

bool TPixolanView::LayersLoadFromFile(const QString& fileName, bool append) {
    TFileStream file(fileName, fmOpenRead);
    return LayersLoadFromStream(file, append);
}

void TPixolanView::TakeLoadedLayers(std::vector<std::unique_ptr<TPXLayer>> layers, bool append,
                                    bool withBackground) {
    if (layers.empty())
        return;
    LayersCancelEditor(append);
    std::vector<int> going = append ? std::vector<int>() : LayersOf(pxliAll);
    if (!withBackground || layers.front()->Kind() != pxlkImage || layers.front()->IsMask())
        std::erase(going, 0);
    const TLayers gone = TakeLayers(going);
    // New groups stay together, and apart from the existing ones.
    std::map<int, int> groups;
    std::set<QUuid> taken; // GiveOwnIdentity would compare each layer with all others
    for (const std::shared_ptr<TPXLayer>& layer : fLayers)
        taken.insert(layer->Guid());
    for (std::unique_ptr<TPXLayer>& layer : layers) {
        if (!taken.insert(layer->Guid()).second)
            layer->SetGuid(QUuid::createUuid());
        layer->SetOwner(this);
        if (append && layer->GroupIndex() != 0) {
            const auto [group, isNew] = groups.try_emplace(layer->GroupIndex());
            if (isNew)
                group->second = NewGroupIndex();
            layer->StoreGroupIndex(group->second);
        }
        fLayers.push_back(std::move(layer));
    }
    LayersWillChange();
    StackChanged(append ? LayersCount() - 1 : 0, true);
}

// Importing

int TPixolanView::LayersImport(const QString& fileName, bool append, int pdfPage) {
    TIOFileType format = GetBuiltinFileTypeByExtension(fileName, 0);
    if (format == 0 && fileName.endsWith(QLatin1String(".dxf"), Qt::CaseInsensitive))
        format = DXFFile;
    TFileStream file(fileName, fmOpenRead);
    return LayersImport(file, format, append, pdfPage);
}

int TPixolanView::LayersImport(TStream& stream, TIOFileType format, bool append, int pdfPage) {
    WaitForImageReady();
    if (format == 0)
        format = DetectStreamFormat(stream);
    const TControlScope lock = LockedUpdate();
    const std::weak_ptr<const void> alive = Life();
    const int kept = append ? LayersCount() : 0;
    // Layers that replace a picture must not be saved over its file without a question.
    const auto imported = [&](int count) {
        if (!append && count >= 0 && fPixolanIO)
            fPixolanIO->PictureSource.OtherFile = fPixolanIO->Params().Filename;
        return count;
    };
    switch (format) {
    case 0:
        return -1;
    case ioPXV:
    case ioALL:
    case DXFFile:
        throw EPXException(FormatPXError(pxerVectUnavailable));
    case ioPXN:
        return imported(LayersLoadFromStream(stream, append) ? LayersCount() - kept : -1);
    case ioSVG: {
        TPXSVGParser parser;
        parser.ProcessDefines = true;
        return imported(parser.ParseSVG({}, &stream, *this, append, true));
    }
    case ioPSD: {
        const TControlScope loadLayers = Temporarily(IO().Params().PSD_LoadLayers, true);
        const TControlScope replaceLayers = Temporarily(IO().Params().PSD_ReplaceLayers, !append);
        return IO().LoadFromStream(stream, ioPSD) && !alive.expired() ? LayersCount() - kept : -1;
    }
    case ioPDF: {
        TPageLayers page;
        IO().RunOperation([&] {
            IO().FinishWith(pxftAfterOther);
            if (PageLayersReader())
                page = PageLayersReader()(stream, std::max(pdfPage, 0), IO().ProgressRecord());
        });
        if (alive.expired() || page.Layers.empty())
            return -1;
        SaveLayersUndo(loAutoUndoChangesByCode, PXMsg_AddLayers, pxuObjectsAndLayers, pxopNewImageLayer);
        if (!append) {
            LayersClear(true);
            Assign(*page.Layers.front()->Bitmap());
            TIOParams& params = IO().Params();
            params.ReadFrom(QString(params.Filename), params.FileType, [&] { page.Describe(params); });
            SetDPI(params.DpiX(), params.DpiY());
            page.Layers.erase(page.Layers.begin());
        }
        for (const std::unique_ptr<TPXLayer>& layer : page.Layers)
            BringFromElsewhere(*layer);
        TakeLoadedLayers(std::move(page.Layers), true, false);
        return imported(LayersCount() - kept);
    }
    default:
        break;
    }
    TPXBitmap picture;
    TIOParams params;
    if (!picture.Read(stream, format, &params))
        return -1;
    if (append) {
        BringFromElsewhere(picture);
        InsertLayerAndTell(LayersCount(), loAutoUndoChangesByCode,
                           {.SrcBitmap = &picture, .PixelHeight = params.PixelHeightOnScreen()});
    } else {
        ForgetFile(IO());
        LayersClear(true);
        Assign(picture);
    }
    return 1;
}

}
