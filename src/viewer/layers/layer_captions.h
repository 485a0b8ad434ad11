// The names for the creation of a layer, for undo lists and dialogs.
#pragma once

#include "foundation/pxwords.h"
#include "layers/model/layer_types.h"
#include "processing/component/operation_codes.h"

namespace pixolan {

inline TMsgLanguageWords NewLayerCaption(TPXLayerKind kind) {
    constexpr TMsgLanguageWords Words[] = {PXMsg_NewImageLayer,    PXMsg_NewShapeLayer, PXMsg_NewLineLayer,
                                           PXMsg_NewPolylineLayer, PXMsg_NewTextLayer,  PXMsg_NewAngleLayer};
    return Words[kind];
}

inline TPXOperation NewLayerOperation(TPXLayerKind kind) {
    return kind == pxlkAngle ? pxopNewAngleLayer : TPXOperation(pxopNewImageLayer + int(kind));
}

}
