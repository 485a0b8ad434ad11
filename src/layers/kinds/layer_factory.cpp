/*
 * Turns a layer kind into a new layer of the matching class, bound to the given owner and handed
 * over to the caller.
 */
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"

namespace pixolan {

std::unique_ptr<TPXLayer> CreateLayer(TPXLayerKind kind, TPXLayerHost* owner) {
    switch (kind) {
    case pxlkImage:
        return std::make_unique<TPXImageLayer>(owner);
    case pxlkShape:
        return std::make_unique<TPXShapeLayer>(owner);
    case pxlkLine:
        return std::make_unique<TPXLineLayer>(owner);
    case pxlkPolyline:
        return std::make_unique<TPXPolylineLayer>(owner);
    case pxlkText:
        return std::make_unique<TPXTextLayer>(owner);
    case pxlkAngle:
        return std::make_unique<TPXAngleLayer>(owner);
    }
    // Reached by a value that matches no case, such as a kind cast from an unknown number.
    throw EPXException(FormatPXError(pxerStreamCorrupt));
}

}
