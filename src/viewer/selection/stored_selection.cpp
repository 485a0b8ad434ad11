/*
 * Stores a selection, its polygons and its mask, in a stream and builds it again from there. The
 * fields follow one another without tags or lengths, so ReadSelection has to consume every field
 * in the order in which WriteSelection puts it down, including those whose value it drops. A
 * failed check or an early end of the stream gives null, never a half-filled selection.
 */
#include "viewer/selection/stored_selection.h"

#include "foundation/storage/bits.h"
#include "platform/errors.h"
#include "platform/files/streams.h"

namespace pixolan {

namespace {

constexpr int32_t Version = 13100; // the version that is written
// These two versions have the same layout.
constexpr int32_t NewestVersion = 14100;
constexpr int32_t OtherVersion = 100001;

bool ReadMask(TStream& stream, TSize size, TPXMask& mask) {
    const int depth = stream.ReadValue<int32_t>();
    // The mask's users rely on its box and "full" flag, so both are computed again and not read.
    stream.ReadValue<TRect>();
    stream.ReadValue<uint8_t>();
    if ((depth != 1 && depth != 8) || size.Width < 0 || size.Height < 0)
        return false;
    // The size comes from the stream, so it is held against the bytes that remain before memory is
    // allocated for it.
    const int64_t bytes = CalcRowLength(size.Width, depth) * size.Height;
    if (bytes > stream.Size() - stream.Position())
        return false;
    // Without a width or a height there are no pixels to read. The empty mask still takes over the
    // stored depth.
    if (bytes == 0) {
        mask.AllocateBits(0, 0, depth);
        return true;
    }
    mask.AllocateBits(size.Width, size.Height, depth);
    stream.ReadBuffer(mask.Bits(), bytes);
    mask.SyncRect();
    mask.SyncFull();
    return true;
}

}

void WriteSelection(TStream& stream, const TPXVectorizedSelection& polygons, TPXMask& mask, bool selected,
                    TPoint layerPosition) {
    stream.WriteValue(Version);
    stream.WriteValue(TSize{mask.Width(), mask.Height()});
    polygons.SavePointsToStream(stream);
    stream.WriteValue<uint8_t>(selected);
    stream.WriteValue(layerPosition);
    stream.WriteValue<int32_t>(polygons.Layout);
    stream.WriteValue<int32_t>(mask.BitsPerPixel());
    stream.WriteValue(mask.Box());
    stream.WriteValue<uint8_t>(mask.Full());
    stream.WriteBuffer(mask.Bits(), mask.RowLen() * mask.Height());
}

std::unique_ptr<TStoredSelection> ReadSelection(TStream& stream) try {
    auto selection = std::make_unique<TStoredSelection>();
    int version = stream.ReadValue<int32_t>();
    // The oldest streams begin with the width.
    if (version != OtherVersion && (version < Version || version > NewestVersion)) {
        // The four bytes just read were the width, so they are given back. Version 0 then makes
        // the loader expect whole-number points, and no layout is read below.
        version = 0;
        stream.Seek(-4, soCurrent);
    }
    const auto size = stream.ReadValue<TSize>();
    if (!selection->Polygons.LoadPointsFromStream(stream, version))
        return nullptr;
    stream.ReadValue<uint8_t>(); // whether something is selected, which the mask shows
    selection->LayerPosition = stream.ReadValue<TPoint>();
    if (version != 0) {
        // A layout out of range is ignored, which leaves the FreeLayout that loading the points
        // has set.
        const int layout = stream.ReadValue<int32_t>();
        if (layout >= 0 && layout <= TPXVectorizedSelection::FirstShapeLayout + pxsPan)
            selection->Polygons.Layout = layout;
    }
    return ReadMask(stream, size, selection->Mask) ? std::move(selection) : nullptr;
} catch (const EStreamError&) {
    return nullptr;
}

}
