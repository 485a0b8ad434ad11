// Prepares layers for SVG and PDF. These formats have figures, text, pictures and the usual blend modes;
// everything else that a layer shows is exported as a picture.
#pragma once

#include <optional>

#include "layers/model/layer_look.h"

namespace pixolan {

struct TBlendModeName {
    const char* Svg;
    const char* Pdf;
};
// Returns null for pxlNormal and for modes that SVG and PDF don't have.
const TBlendModeName* BlendModeName(TPXRenderOperation operation);
// Returns the nearest operation, or pxlNormal for an unknown name.
TPXRenderOperation OperationOfSVGBlendMode(QStringView name);

// Blends the colours of `look` with the layers below, so that it looks the same when it is drawn in normal
// mode. It must have the pixels of the picture.
void BlendWithStack(TPlacedBitmap& look, const TPXLayer& layer);

// Adapts `alpha` to the way in which files apply a layer's transparency: they multiply each alpha by it,
// while the view only limits them to it.
void MakeUpForFading(TPXBitmap& alpha, int transparency);

struct TLayerExport {
    std::optional<TPlacedBitmap> Picture; // drawn first
    bool HasFigure = true; // whether the file draws the figure, over the picture if there is one
};
// Leaves the layer's opacity to the file, and its blend mode if the file has it. `asPicture`: the file can't
// draw this figure.
TLayerExport ExportOf(TPXLayer& layer, bool asPicture = false);

}
