// What an undo step keeps besides the content: whether there was a picture, the selected layers and the
// selected part of the picture. Also finds out whether undoing has led back to what the file holds.
#include <algorithm>

#include <QHashFunctions>

#include "bitmap/mask/mask.h"
#include "io/picture/picture_metadata.h"
#include "layers/records/layer_record.h"
#include "platform/files/streams.h"
#include "viewer/pixolanview.h"
#include "viewer/tools/draft_layer.h"

namespace pixolan {

QByteArray TPixolanView::SaveSelected() {
    TMemoryStream stream;
    stream.WriteValue(fImageHasContent);
    stream.WriteValue(fLayersCurrent);
    stream.WriteValue(CurrentLayer()->Guid());
    stream.WriteValue(LayersCount());
    for (const std::shared_ptr<TPXLayer>& layer : fLayers) {
        stream.WriteValue(layer->Guid());
        stream.WriteValue(layer->Selected());
    }
    stream.WriteValue(fSelected);
    if (fSelected)
        SaveSelectionToStream(stream);
    return stream.Bytes();
}

// Layers that were added since stay unselected.
void TPixolanView::LoadSelected(const QByteArray& selected) {
    if (selected.isEmpty() || selected == SaveSelected())
        return;
    TMemoryStream stream(selected);
    const TControlScope lock = LockedUpdate();
    fImageHasContent = stream.ReadValue<bool>();
    const auto indexOf = [this](const QUuid& guid) {
        const auto found = std::find_if(fLayers.begin(), fLayers.end(),
                                        [&](const auto& layer) { return layer->Guid() == guid; });
        return found == fLayers.end() ? -1 : int(found - fLayers.begin());
    };
    const int place = stream.ReadValue<int>(), current = indexOf(stream.ReadValue<QUuid>());
    fLayersCurrent = current >= 0 ? current : std::clamp(place, 0, LayersCount() - 1);
    fSelectionLayer = fLayers[size_t(fLayersCurrent)];
    for (const std::shared_ptr<TPXLayer>& layer : fLayers)
        layer->StoreSelected(false);
    for (int count = stream.ReadValue<int>(); count > 0; --count) {
        const int index = indexOf(stream.ReadValue<QUuid>());
        if (stream.ReadValue<bool>() && index >= 0)
            LayerAt(index).StoreSelected(true);
    }
    UseCurrentLayerBitmap();
    if (stream.ReadValue<bool>())
        LoadSelectionFromStream(stream);
    else if (fSelected)
        Deselect();
    DoLayerSelectionChange();
}

void TPixolanView::RememberSaved() {
    if (!fSavedContent && !Modified())
        fSavedContent = ContentHash();
}

// Returns a hash of everything that a file would contain. The selection isn't part of it.
size_t TPixolanView::ContentHash(const QUuid& exceptLayer) {
    size_t hash = 0;
    const TDraftLayer* draft = FindDraft(*this);
    for (const std::shared_ptr<TPXLayer>& layer : fLayers) {
        if ((draft && layer.get() == draft->Layer()) || layer->Guid() == exceptLayer)
            continue;
        TMemoryStream record;
        layer->SaveToStream(record, true, TIOFileType{}, ComparedLayerVersion);
        hash = qHash(record.Bytes(), hash);
        if (layer->Kind() == pxlkImage)
            hash = qHash(HashOfLook(*layer->Bitmap()), hash);
    }
    return hash;
}

}
