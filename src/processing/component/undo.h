// Snapshots of an image, a selection or layers, for undo and redo.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include <QString>

namespace pixolan {

class TPXBitmap;
class TStream;

enum TPXUndoSource : uint8_t {
    pxuUnknown,
    pxuImage,            // a copy of the bitmap
    pxuSelection,        // the view's selection
    pxuObject,           // nothing is stored for it
    pxuLayer,            // the properties of all layers
    pxuFullLayer,        // those and the image of the current layer
    pxuObjectsAndLayers, // all layers
};

struct TPXUndoInfo {
    TPXUndoSource Source = pxuUnknown;
    int Operation = 0;
    QString Caption;
    int MViewIndex = -1; // image of a multi-view, -1 for none
    int LayerIndex = -1; // -1 for none
};

// One of the two is set: the bitmap for pxuImage, the stream for the others.
struct TPXUndoEntry {
    TPXUndoInfo Info;
    std::unique_ptr<TPXBitmap> Bitmap;
    std::unique_ptr<TStream> Stream;

    TPXUndoEntry();
    TPXUndoEntry(TPXUndoEntry&&) noexcept;
    TPXUndoEntry& operator=(TPXUndoEntry&&) noexcept;
    ~TPXUndoEntry();
};

// Entry 0 is the oldest.
class TPXUndoStore {
public:
    int Count() const { return int(fEntries.size()); }
    TPXUndoEntry& operator[](int index) { return fEntries[size_t(index)]; }
    const TPXUndoEntry& operator[](int index) const { return fEntries[size_t(index)]; }

    // Removes the oldest entries so that there are at most `limit`.
    void Add(TPXUndoEntry entry, int limit);
    TPXUndoEntry Take(int index);
    void ClearAll() { fEntries.clear(); }
    // An index outside the store does nothing.
    void ClearAt(int index);
    // The image snapshots that were taken of a layer.
    void ClearOfLayer(int layerIndex);

private:
    std::vector<TPXUndoEntry> fEntries;
};

}
