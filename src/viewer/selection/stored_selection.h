// A selection as it is stored in streams.
#pragma once

#include <memory>

#include "bitmap/mask/mask.h"
#include "viewer/selection/vectorized_selection.h"

namespace pixolan {

struct TStoredSelection {
    TPXVectorizedSelection Polygons;
    TPXMask Mask;
    TPoint LayerPosition; // of the layer that the selection was made on
};

void WriteSelection(TStream& stream, const TPXVectorizedSelection& polygons, TPXMask& mask, bool selected,
                    TPoint layerPosition);
// Returns null when the stream is damaged or ends early.
std::unique_ptr<TStoredSelection> ReadSelection(TStream& stream);

}
