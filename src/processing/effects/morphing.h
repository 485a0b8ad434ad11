// Pictures on the way from one set of lines to another.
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
constexpr int MaxMorphLines = 100;

// `frameCount` - 1 pictures of a px24RGB bitmap, in their order. Both lists have the same length.
std::vector<std::unique_ptr<TPXBitmap>> CreateMorphingFrames(const TPXBitmap& bitmap,
                                                             std::span<const TMorphLine> source,
                                                             std::span<const TMorphLine> target,
                                                             int frameCount);

}
