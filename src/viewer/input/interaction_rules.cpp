/*
 * Works out which mouse functions stay on together when a new combination is asked for.
 * ResolveMouseMode settles the zoom items, then passes the mode to ResolveLayers if the layer set
 * has changed and to ResolveGeneral otherwise. Both let Winner pick one exclusive item by
 * comparing with the stored mode, and then remove from both sets what can't stand beside it.
 * Nothing is kept between calls, so the caller has to supply the stored mode.
 */
#include "viewer/input/interaction_rules.h"

#include <bit>

namespace pixolan {

namespace {

constexpr TPXMouseInteract ClickZooms{miZoom, miSmoothZoom};
// These items can be combined with all others, of which only one can be active at a time.
constexpr TPXMouseInteract Companions{miZoom,          miMovingScroll, miSmoothZoom,
                                      miPdfSelectText, miDblClickZoom, miSpaceBarToScroll};
constexpr TPXMouseInteract Selecting{miSelect,          miSelectPolygon,   miSelectCircle,
                                     miSelectMagicWand, miSelectLasso,     miSelectChromaKey,
                                     miPdfSelectRgn,    miPdfSelectObject, miPdfSelectAnnotation};
constexpr TPXMouseInteract Tools{miCropTool,  miBrushTool,   miCloneTool,   miRotateTool,   miColorFill,
                                 miAlphaFill, miColorPicker, miRetouchTool, miTransformTool};
constexpr TPXMouseInteract Measuring{miMeasureLength, miMeasureRect, miMeasureEllipse, miMeasurePath,
                                     miMeasureAngle};
// These items use clicks themselves, so that clicks can't zoom.
constexpr TPXMouseInteract Clicking{miSelectPolygon,   miSelectMagicWand,    miSelectLasso,
                                    miSelectChromaKey, miMeasureAngle,       miPdfSelectText,
                                    miPdfSelectObject, miPdfSelectAnnotation};
// The layer items that create no layers.
constexpr TPXMouseInteractLayers LayerEditing{mlMoveLayers, mlResizeLayers, mlRotateLayers,
                                              mlEditLayerPoints};

template <typename Set>
bool Meets(Set a, Set b) {
    return !(a * b).IsEmpty();
}

// Returns the first new item of `wanted`, or its first item when none is new. The result is empty when
// `wanted` is.
template <typename Set>
Set Winner(Set stored, Set wanted) {
    // Keeps the lowest set bit: 0110 gives 0010, and 0 stays 0. If several items are new at once,
    // the one with the lowest bit wins.
    const auto bits = ((wanted - stored).IsEmpty() ? wanted : wanted - stored).ToBits();
    return Set::FromBits(decltype(bits)(bits & (~bits + 1)));
}

// Returns true when an exclusive item has removed the others.
bool ResolveLayers(const TMouseMode& stored, TMouseMode& mode) {
    auto& [general, layers] = mode;
    const TPXMouseInteractLayers creating = Winner(stored.Layers, layers - LayerEditing);
    if (!creating.IsEmpty()) {
        general = general * Companions;
        layers = layers * LayerEditing + creating;
    }
    // Selection tools may stay while layers are only handled or only their points are edited.
    // Moving layers together with editing points is neither, so then just the companions remain.
    if (!layers.IsEmpty())
        general = general * (IsLayerEditInteractOnly(layers) ? Companions + Selecting : Companions);
    // Editing points alone doesn't get here and keeps the click zooms.
    if (!creating.IsEmpty() || Meets(layers, LayerHandling))
        general = general - ClickZooms - TPXMouseInteract{miPdfSelectText, miSpaceBarToScroll};
    return !creating.IsEmpty();
}

bool ResolveGeneral(const TMouseMode& stored, TMouseMode& mode) {
    auto& [general, layers] = mode;
    TPXMouseInteract exclusive = Winner(stored.General, general - Companions);
    // Selecting annotations may stay beside selecting objects, but only when the latter is the
    // winner.
    if (exclusive.Has(miPdfSelectObject))
        exclusive = exclusive + general * TPXMouseInteract{miPdfSelectAnnotation};
    if (!exclusive.IsEmpty()) {
        general = general * Companions + exclusive;
        layers = layers * LayerEditing;
    }
    constexpr TPXMouseInteract BesideText{miPdfSelectText, miZoom,         miSmoothZoom,
                                          miPdfSelectRgn,  miDblClickZoom, miSpaceBarToScroll};
    // One item outside this list is enough to end text selection, even a companion such as
    // miMovingScroll.
    if (!(general - BesideText).IsEmpty())
        general.Exclude(miPdfSelectText);
    // Zooming by click survives only without such a tool, and then it takes the clicks from the
    // layers, whose items all go.
    if (Meets(general, Tools + Clicking))
        general = general - ClickZooms;
    else if (Meets(general, ClickZooms))
        layers = {};
    if (Meets(general, Tools))
        general.Exclude(miSpaceBarToScroll);
    return !exclusive.IsEmpty();
}

}

bool HasSelectionMouseInteract(TPXMouseInteract interact) {
    return Meets(interact, Selecting);
}

bool IsLayerEditInteractOnly(TPXMouseInteractLayers interact) {
    return interact == TPXMouseInteractLayers{mlEditLayerPoints} ||
           (!interact.IsEmpty() && (interact - LayerHandling).IsEmpty());
}

bool IsMeasuringInteract(TPXMouseInteract interact) {
    return Meets(interact, Measuring);
}

bool IsDrawingLayer(TPXInteractionState state) {
    return state == pxisCreatingLayer || state == pxisCreatingLineLayer || state == pxisEditingLineLayer ||
           state == pxisMeasuring;
}

bool TMouseMode::ExcludesSelection() const {
    constexpr TPXMouseInteract Filling{miColorFill, miAlphaFill, miColorPicker};
    // Filling and picking colours are tools that do work with a selection, so they are taken out
    // again. Editing points counts as excluding, just like creating layers.
    return Meets(General, Tools + Measuring - Filling) || !(Layers - LayerHandling).IsEmpty();
}

TMouseMode ResolveMouseMode(const TMouseMode& stored, TMouseMode wanted, bool hasRotationGrip) {
    auto& [general, layers] = wanted;
    const bool layersChange = layers != stored.Layers;
    // The order matters: with all three zooms wanted, miSmoothZoom removes miZoom first, so
    // miDblClickZoom stays.
    if (general.Has(miSmoothZoom))
        general.Exclude(miZoom);
    if (general.Has(miZoom))
        general.Exclude(miDblClickZoom);
    const bool exclusive = layersChange ? ResolveLayers(stored, wanted) : ResolveGeneral(stored, wanted);
    // After a general tool has won, only editing items are left in the layer set, and they go as
    // well unless the tool selects. After a creating item has won, the editing items stay, but
    // turning needs the grip, because without one a drag from beside a layer would turn it.
    if (exclusive && !HasSelectionMouseInteract(general)) {
        if ((layers - LayerEditing).IsEmpty())
            layers = {};
        else if (!hasRotationGrip)
            layers.Exclude(mlRotateLayers);
    }
    return wanted;
}

}
