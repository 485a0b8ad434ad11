#include "dialogs/properties/layer_snapshot.h"

#include "bitmap/pxxBitmaps.h"
#include "layers/pxxLayers.h"
#include "platform/files/streams.h"

namespace pixolan {

namespace {

QByteArray RecordOf(TPXLayer& layer) {
    TMemoryStream stream;
    layer.SaveToStream(stream, true, ioPNG, 0);
    stream.SetPosition(0);
    return stream.ReadBytes(stream.Size());
}

}

TLayerSnapshot::TLayerSnapshot(TPXLayer& layer)
    : fRecord(RecordOf(layer)), fPlace(layer.PosXD(), layer.PosYD()), fSize(layer.WidthD(), layer.HeightD()),
      fMaskInverted(layer.MaskInverted()), fMaskIsTemporary(layer.MaskIsTemporary()),
      fHasAlpha(layer.Kind() == pxlkImage && layer.Bitmap()->HasAlphaChannel()) {
    if (layer.Kind() == pxlkImage)
        return;
    fCopy = CreateLayer(layer.Kind(), nullptr);
    fCopy->Assign(layer);
    fCopy->SetGuid(layer.Guid());
    fCopy->SetTag(layer.Tag());
    fCopy->SetUserData(layer.UserData());
}

TLayerSnapshot::~TLayerSnapshot() = default;

// The record includes the date of the last change, so it also reveals changes that it rounds away.
bool TLayerSnapshot::DiffersFrom(TPXLayer& layer) const {
    return RecordOf(layer) != fRecord;
}

void TLayerSnapshot::Restore(TPXLayer& layer) const {
    const bool selected = layer.Selected();
    fCopy ? RestoreDrawn(layer) : RestoreImage(layer);
    if (layer.Selected() != selected)
        layer.StoreSelected(selected);
}

void TLayerSnapshot::RestoreDrawn(TPXLayer& layer) const {
    layer.Assign(*fCopy);
    layer.SetGuid(fCopy->Guid());
    layer.SetTag(fCopy->Tag());
    layer.SetUserData(fCopy->UserData());
}

void TLayerSnapshot::RestoreImage(TPXLayer& layer) const {
    // Two properties change the bitmap itself: inverting a mask, and feathering, which needs an alpha
    // channel.
    if (layer.MaskInverted() != fMaskInverted) {
        layer.SetIsMask(true);
        layer.SetMaskInverted(fMaskInverted);
    }
    if (TPXBitmap& bitmap = *layer.Bitmap(); !fHasAlpha && bitmap.HasAlphaChannel())
        bitmap.HasAlphaChannel(true); // removes one that hides nothing

    const bool pixelsModified = layer.Bitmap()->Modified();
    TMemoryStream stream(fRecord);
    layer.LoadFromStream(stream);
    layer.Bitmap()->SetModified(pixelsModified);
    layer.SetMaskIsTemporary(fMaskIsTemporary);
    layer.SetPosXD(fPlace.X);
    layer.SetPosYD(fPlace.Y);
    // A layer that has the size of its bitmap anyway must not get it as an explicit size.
    if (!layer.IsOriginalSize() && layer.WidthD() != fSize.X)
        layer.SetWidthD(fSize.X);
    if (!layer.IsOriginalSize() && layer.HeightD() != fSize.Y)
        layer.SetHeightD(fSize.Y);
}

}
