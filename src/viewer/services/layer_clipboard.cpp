// TPixolanProc: copying, cutting and pasting layers.
#include "viewer/services/layer_clipboard.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <optional>

#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>

#include "foundation/desktop/clipboard_files.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/pxwords.h"
#include "io/component/bitmap_clipboard.h"
#include "layers/kinds/text_layer.h"
#include "layers/model/layer_look.h"
#include "layers/model/layer_merge.h"
#include "platform/files/streams.h"
#include "processing/pixolanproc.h"
#include "viewer/layers/layers_file.h"
#include "viewer/pixolanview.h"
#include "viewer/services/io_layers_file.h"

namespace pixolan {

namespace {

// The layers stream of the selected layers.
constexpr QLatin1String LayerFormat("application/x-pixolan-layers");
constexpr int LayerCompression = -2;

// Returns the selected layers for this library, and the current layer as a picture and as text for other
// programs.
std::unique_ptr<QMimeData> SelectedLayersAsData(TPixolanView& view, TDpi dpi) {
    TMemoryStream layers;
    view.LayersSaveToStream(layers, LayerCompression, true, false, false, false, {});

    // The text is copied first, as a handler of the painting may remove the layer.
    const auto* textLayer = dynamic_cast<const TPXTextLayer*>(view.CurrentLayer());
    const std::optional<QString> text = textLayer ? std::optional(textLayer->Text()) : std::nullopt;
    TClipboardCopy copy{PXGlobalSettings().ClipboardCopyFormats(), dpi};
    copy.Formats.Include(pxfPixolan);
    std::unique_ptr<QMimeData> data;
    try {
        data = CreateClipboardData(*view.MergedAlone(view.LayersCurrent())->Bitmap(), copy);
    } catch (const ELayersTooLarge&) { // then there is no picture for other programs
    }
    if (!data)
        data = std::make_unique<QMimeData>();
    data->setData(LayerFormat, layers.Bytes());
    if (text)
        data->setText(*text);
    return data;
}

// Returns the size of the picture that the layers come from, or nothing without valid layers. Any program may
// have written them, and the undo step is saved before the view reads them.
std::optional<TSize> SourceOfLayers(const QByteArray& bytes) {
    try {
        TMemoryStream stream(bytes);
        const std::optional<TLayersHeader> header = ReadLayersStreamHeader(stream);
        return header && !ReadLayerRecords(stream, *header, nullptr).empty()
                   ? std::optional(header->PictureSize)
                   : std::nullopt;
    } catch (const std::exception&) {
        return std::nullopt;
    }
}

// Moves pasted layers onto the picture. Layers from the far end of a large picture would otherwise lie beside
// a small one, and would enlarge its file or be cut off. On a picture of their old size they stay where they
// were, even over its edge.
void BringOntoPicture(TPixolanView& view, int firstPasted, TSize source) {
    const TRect picture = view.GetLayer(0).LayerRect();
    TRect pasted;
    std::map<int, TRect> groups;
    for (int i = firstPasted; i < view.LayersCount(); ++i) {
        const TRect covered = CoveredRect(view.GetLayer(i));
        TRect& group = groups[view.GetLayer(i).GroupIndex()];
        pasted = BoxAround(pasted, covered);
        group = BoxAround(group, covered);
    }
    if (IsEmptyBackground(view.GetLayer(0)) ||
        (source == TSize{picture.Width(), picture.Height()} && !Intersection(pasted, picture).IsEmpty()))
        return;
    // All layers move together. If there is no room for that, each group moves by itself, and each layer with
    // its mask.
    const bool fits = pasted.Width() <= picture.Width() && pasted.Height() <= picture.Height();
    TDPoint way = ShiftInto(pasted, picture);
    for (int i = firstPasted; i < view.LayersCount(); ++i) {
        TPXLayer& layer = view.GetLayer(i);
        if (!fits && !layer.IsMask())
            way = ShiftInto(layer.GroupIndex() ? groups[layer.GroupIndex()] : CoveredRect(layer), picture);
        layer.MoveTo(layer.PosXD() + way.X, layer.PosYD() + way.Y);
    }
}

// A copy that covers its original wouldn't be noticed, so it is moved a little. A copy that covers the whole
// picture stays, as it is meant to fit there. Even on an icon, a copy must not leave the picture.
void UncoverOriginal(TPixolanView& view, int firstPasted) {
    if (firstPasted >= view.LayersCount())
        return;
    const TPXLayer& first = view.GetLayer(firstPasted);
    const auto coversAnother = [&] {
        for (int i = 1; i < firstPasted; ++i)
            if (const TPXLayer& each = view.GetLayer(i);
                each.Kind() == first.Kind() && CoveredRect(each) == CoveredRect(first))
                return true;
        return false;
    };
    const TRect place = CoveredRect(first);
    const std::optional<TRect> picture = CroppingRect(view.GetLayer(0));
    if (picture && Intersection(place, *picture) == *picture)
        return;
    // At least ten pixels, both of the screen and of the picture.
    int step = RoundCoordinate(std::max(1000 / view.Zoom(), 10.0));
    if (picture)
        step = std::clamp(std::min(picture->Width(), picture->Height()) / 10, 1, step);
    const int right = picture && place.Right + step > picture->Right ? -step : step,
              down = picture && place.Bottom + step > picture->Bottom ? -step : step;
    for (int others = firstPasted; others > 0 && coversAnother(); --others)
        for (int i = firstPasted; i < view.LayersCount(); ++i)
            view.GetLayer(i).MoveTo(view.GetLayer(i).PosXD() + right, view.GetLayer(i).PosYD() + down);
}

}

bool HasLayersToCopy(TPixolanView* view) {
    // A ruler can't be copied, as it is removed by the next press of the mouse.
    return view && view->InteractionState() != pxisMeasuring && view->LayersSelCount(false) > 0;
}

bool ClipboardHasLayers() {
    return HasClipboardFormat(LayerFormat);
}

// Layers are removed only when the clipboard has them.
bool TPixolanProc::CopyOrCutLayers(TClipboardAction action) {
    auto* view = dynamic_cast<TPixolanView*>(AttachedPixolan());
    if (!HasLayersToCopy(view))
        return false;
    const bool deleteOnly = action == TClipboardAction::Delete;
    if (!deleteOnly)
        QGuiApplication::clipboard()->setMimeData(
            SelectedLayersAsData(*view, {GetClipboardDpiX(), GetClipboardDpiY()}).release());
    const TPXLayerOptions options = view->LayerOptions();
    if (action == TClipboardAction::Copy || options.Has(loPreventLayerDelete))
        return !deleteOnly;
    view->LayersRemoveEx(pxliSelected, deleteOnly || options.Has(loAutoUndoChangesByUser), true,
                         options.Has(loSwapBackgroundProps), true,
                         deleteOnly ? pxopRemoveLayer : pxopCutLayers);
    return true;
}

int TPixolanProc::PasteLayersFromClipboard() {
    auto* view = dynamic_cast<TPixolanView*>(AttachedPixolan());
    if (!view)
        return -1;
    const QByteArray layers =
        ClipboardHasLayers() ? QGuiApplication::clipboard()->mimeData()->data(LayerFormat) : QByteArray();
    if (const std::optional<TSize> source = SourceOfLayers(layers)) {
        view->LayersCancelEditor(true);
        TUnfinished paste = BeginChange(PXMsg_Paste, pxuObjectsAndLayers, pxopPasteLayers,
                                        view->WantsLayersUndo(loAutoUndoChangesByUser), TChanging::InSteps);
        {
            const TControlScope silence = view->HeldNotices();
            view->MakePixelsSquare();
            TMemoryStream stream(layers);
            const int first = view->LayersCount();
            LoadLayersKeepingParams(*view, stream, true);
            BringOntoPicture(*view, first, *source);
            UncoverOriginal(*view, first);
            // All pasted layers are selected, so that they can be moved together.
            TPXArrayOfInteger pasted(size_t(view->LayersCount() - first));
            std::iota(pasted.begin(), pasted.end(), first);
            if (view->LayerOptions().Has(loAllowMultiSelect))
                view->SetLayersSelectedList(pasted);
            paste.Commit();
        }
        view->UpdateChanged(pxicLayers);
        return view->LayersCurrent();
    }

    std::unique_ptr<TPXBitmap> picture = PasteBitmapFromClipboard();
    if (!picture)
        return -1;
    view->BringFromElsewhere(*picture);
    view->LayersCancelEditor(true);
    // The step covers the whole stack, so that undoing it removes the new layer.
    TUnfinished paste =
        BeginChange(PXMsg_Paste, pxuObjectsAndLayers, pxopPasteImage, fAutoUndo, TChanging::InSteps);
    const int index = view->LayersAddEx({.SrcBitmap = picture.get(),
                                         .DoCopyBitmap = false,
                                         .AssignDefaults = false,
                                         .PixelHeight = ClipboardPixelHeight()});
    paste.Commit();
    Update();
    return index;
}

}
