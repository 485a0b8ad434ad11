// A layer in a file of drawings. SVG and PDF know figures, text, pictures and the usual blend modes; what
// else makes up the look of a layer comes as a picture.
#pragma once

#include <optional>

#include "layers/model/layer_look.h"

namespace pixolan {

struct TBlendModeName {
    const char* Svg;
    const char* Pdf;
};
// Null for a mode that such files don't have, and for pxlNormal.
const TBlendModeName* BlendModeName(TPXRenderOperation operation);
// The nearest mode of ours; pxlNormal for a name that isn't known.
TPXRenderOperation OperationOfSVGBlendMode(QStringView name);

// Gives the layer, which has the pixels of the picture, the colours that it has over those below it. So it
// shows them without being blended.
void BlendWithStack(TPlacedBitmap& look, const TPXLayer& layer);

// A layer shows no pixel with more than its transparency, and files fade all of them by that. The soft ones,
// in an alpha channel or a mask, get as much more here.
void MakeUpForFading(TPXBitmap& alpha, int transparency);

struct TLayerExport {
    std::optional<TPlacedBitmap> Picture; // at the bottom
    bool HasFigure = true;                // is to be drawn, over the picture if there is one
};
// The layer's opacity is left to the file, and so is a mode that has a name there. `asPicture`: the file
// can't draw this figure.
TLayerExport ExportOf(TPXLayer& layer, bool asPicture = false);

}
