// Which things that the mouse can do go together.
#pragma once

#include "viewer/view_types.h"

namespace pixolan {

inline constexpr TPXMouseInteractLayers LayerHandling{mlMoveLayers, mlResizeLayers, mlRotateLayers};

bool HasSelectionMouseInteract(TPXMouseInteract interact);
// Layers are moved, resized and turned, or their points edited, and nothing else.
bool IsLayerEditInteractOnly(TPXMouseInteractLayers interact);
bool IsMeasuringInteract(TPXMouseInteract interact);
// A tool is creating a layer, also one that only measures, or editing its points.
bool IsDrawingLayer(TPXInteractionState state);

struct TMouseMode {
    TPXMouseInteract General;
    TPXMouseInteractLayers Layers;

    // Something in it is the work of a tool that knows nothing of selections.
    bool ExcludesSelection() const;
    friend bool operator==(const TMouseMode&, const TMouseMode&) = default;
};

// What remains of `wanted`, which differs from `stored` in one of its sets. What was added wins over what was
// there. With a grip for turning, layers can be turned while others are being created.
TMouseMode ResolveMouseMode(const TMouseMode& stored, TMouseMode wanted, bool hasRotationGrip);

}
