// All properties of a layer without rounding, so that they can be restored. The pixels of a bitmap are not
// included.
#pragma once

#include <memory>

#include <QByteArray>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXLayer;

class TLayerSnapshot {
public:
    explicit TLayerSnapshot(TPXLayer& layer);
    ~TLayerSnapshot();

    // Both need the layer from which the snapshot was made. Whether it is selected is not restored.
    bool DiffersFrom(TPXLayer& layer) const;
    void Restore(TPXLayer& layer) const;

private:
    void RestoreImage(TPXLayer& layer) const;
    void RestoreDrawn(TPXLayer& layer) const;

    QByteArray fRecord;              // rounds place, size and points
    std::unique_ptr<TPXLayer> fCopy; // for drawn kinds only; an image layer's would copy its pixels
    TDPoint fPlace;
    TDPoint fSize;
    bool fMaskInverted;
    bool fMaskIsTemporary;
    bool fHasAlpha;
};

}
