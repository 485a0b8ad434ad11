// Groups of mouse modes that commands switch together.
#pragma once

#include "viewer/view_types.h"

namespace pixolan {

// These can be combined with any other mode.
inline constexpr TPXMouseInteract ModifierModes{miMovingScroll, miSmoothZoom, miPdfSelectText, miDblClickZoom,
                                                miSpaceBarToScroll};
inline constexpr TPXMouseInteractLayers TransformingModes{mlMoveLayers, mlResizeLayers, mlRotateLayers};
inline constexpr TPXMouseInteractLayers CreatingModes{
    mlCreateImageLayers,        mlCreateShapeLayers,     mlCreateLineLayers,      mlCreatePolylineLayers,
    mlCreateAngleLayers,        mlCreateTextLayers,      mlClickCreateLineLayers, mlClickCreatePolylineLayers,
    mlDrawCreatePolylineLayers, mlClickCreateAngleLayers};

}
