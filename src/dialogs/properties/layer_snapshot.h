// All properties of a layer, exactly, to go back to. A bitmap's pixels are none of them.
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

    // Both take the layer that it was made of. Whether that is selected stays as it is.
    bool DiffersFrom(TPXLayer& layer) const;
    void Restore(TPXLayer& layer) const;

private:
    void RestoreImage(TPXLayer& layer) const;
    void RestoreDrawn(TPXLayer& layer) const;

    QByteArray fRecord;              // rounds place, size and points
    std::unique_ptr<TPXLayer> fCopy; // of drawn kinds; that of an image layer would copy its pixels
    TDPoint fPlace;
    TDPoint fSize;
    bool fMaskInverted;
    bool fMaskIsTemporary;
    bool fHasAlpha;
};

}
