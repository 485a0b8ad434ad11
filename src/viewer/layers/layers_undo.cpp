#include "viewer/layers/layers_undo.h"

#include "layers/records/layer_record.h"
#include "platform/files/streams.h"

namespace pixolan {

static constexpr int Uncompressed = -2;

TPXLayer* FindLayer(TPixolanView& view, const QUuid& guid) {
    for (int i = 0; i < view.LayersCount(); ++i)
        if (TPXLayer& layer = view.GetLayer(i); layer.Guid() == guid)
            return &layer;
    return nullptr;
}

QByteArray SaveLayerRecords(TPixolanView& view) {
    TMemoryStream records;
    for (int i = 0; i < view.LayersCount(); ++i)
        view.GetLayer(i).SaveToStream(records, true, Uncompressed, MemoryLayerVersion);
    return records.Bytes();
}

// Moves the layer back to its old place. Returns true if nothing else has changed: then it can keep its
// rendering, which takes seconds for a large picture.
static bool IsMovedBack(TPXLayer& layer, TStream& stream, int64_t size) {
    const auto record = [](TPXLayer& of, int version) {
        TMemoryStream memory;
        of.SaveToStream(memory, true, Uncompressed, version);
        return memory.Bytes();
    };
    if (record(layer, MemoryLayerVersion).size() != size)
        return false; // the layer has another text
    const int64_t start = stream.Position();
    const std::unique_ptr<TPXLayer> before = CreateLayer(layer.Kind(), nullptr);
    before->LoadFromStream(stream);
    stream.SetPosition(start);
    layer.MoveTo(before->PosXD(), before->PosYD());
    layer.SetModifiedDate(before->ModifiedDate());
    if (!layer.AspectRatioLocked()) // a locked ratio belongs to the look
        layer.SetOriginalAspectRatio(before->OriginalAspectRatio());
    return record(layer, ComparedLayerVersion) == record(*before, ComparedLayerVersion);
}

void LoadLayerRecords(TPixolanView& view, const QByteArray& records) {
    TMemoryStream stream(records);
    while (stream.Position() < stream.Size()) {
        const TPXLayerHeader header = ReadLayerHeader(stream, true);
        const int64_t next = stream.Position() + header.Size;
        if (TPXLayer* layer = FindLayer(view, header.Guid);
            layer && layer->Kind() == header.Kind && !IsMovedBack(*layer, stream, header.Size))
            layer->LoadFromStream(stream);
        stream.SetPosition(next);
    }
}

}
