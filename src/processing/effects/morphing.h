// The pictures of a transition from one set of lines to another.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "platform/geometry.h"

namespace pixolan {

class TPXBitmap;

struct TMorphLine {
    TPoint P;
    TPoint Q;
};

// Returns `frameCount` - 1 pictures in their order. In them, what lies at each line of `source` moves towards
// the line of `target` with the same index. Lines without length or partner are ignored; if no others are
// left, the pictures are copies. Raises EPXException unless the bitmap is px24RGB.
std::vector<std::unique_ptr<TPXBitmap>> CreateMorphingFrames(const TPXBitmap& bitmap,
                                                             std::span<const TMorphLine> source,
                                                             std::span<const TMorphLine> target,
                                                             int frameCount);

}
