// Shapes in a rectangle, turned and fitted.
#include "bitmap/shapes.h"

#include "platform/not_built.h"

namespace pixolan {

TPXDPointArray GetShapePoints(TPXShape, const TRect&, const TPXShapeOptions&) {
    NotBuilt("GetShapePoints");
}

}
