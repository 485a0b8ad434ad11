// The rules for which functions of the mouse can be active together.
#pragma once

#include "viewer/view_types.h"

namespace pixolan {

inline constexpr TPXMouseInteractLayers LayerHandling{mlMoveLayers, mlResizeLayers, mlRotateLayers};

bool HasSelectionMouseInteract(TPXMouseInteract interact);
// Whether the mouse only moves, resizes and turns layers, or only edits their points.
bool IsLayerEditInteractOnly(TPXMouseInteractLayers interact);
bool IsMeasuringInteract(TPXMouseInteract interact);
// Whether a tool is creating a layer, measuring, or editing a layer's points.
bool IsDrawingLayer(TPXInteractionState state);

struct TMouseMode {
    TPXMouseInteract General;
    TPXMouseInteractLayers Layers;

    // Whether the mode contains a tool that doesn't work with selections.
    bool ExcludesSelection() const;
    friend bool operator==(const TMouseMode&, const TMouseMode&) = default;
};

// Returns what remains of `wanted`, which differs from `stored` in one of its sets. New items win over those
// that were there. With a rotation grip, layers can be turned while others are being created.
TMouseMode ResolveMouseMode(const TMouseMode& stored, TMouseMode wanted, bool hasRotationGrip);

}
