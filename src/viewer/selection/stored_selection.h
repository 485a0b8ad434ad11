// A selection as streams hold it.
#pragma once

#include <memory>

#include "bitmap/mask/mask.h"
#include "viewer/selection/vectorized_selection.h"

namespace pixolan {

struct TStoredSelection {
    TPXVectorizedSelection Polygons;
    TPXMask Mask;
    TPoint LayerPosition; // of the layer that it was made on
};

void WriteSelection(TStream& stream, const TPXVectorizedSelection& polygons, TPXMask& mask, bool selected,
                    TPoint layerPosition);
// Null when the stream is damaged or ends early.
std::unique_ptr<TStoredSelection> ReadSelection(TStream& stream);

}
