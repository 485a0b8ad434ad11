/*
 * Finds a shape's translated name by its distance from the first shape's message; later numbers
 * give an empty string.
 */
#include "bitmap/shapes/shapes.h"
#include "foundation/pxwords.h"

namespace pixolan {

QString GetShapeName(TPXShape shape) {
    static_assert(PXMsg_ShapePan - PXMsg_ShapeEllipse == pxsPan, "the words have the order of the shapes");
    return shape <= pxsPan ? LookupMsgWord(TMsgLanguageWords(PXMsg_ShapeEllipse + int(shape))) : QString();
}

}
