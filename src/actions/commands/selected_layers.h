// The layers that a command works on.
#pragma once

#include <vector>

#include "foundation/pxwords.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// Returns null if the first selected layer is of another kind.
template <typename Layer>
Layer* SelectedAs(TPixolanView& view) {
    return dynamic_cast<Layer*>(&view.FirstSelectedLayer());
}

template <typename Layer>
bool IsSelected(TPixolanView& view) {
    return SelectedAs<Layer>(view);
}

// Returns the selected layers from the bottom up.
inline std::vector<TPXLayer*> SelectedLayers(TPixolanView& view) {
    std::vector<TPXLayer*> layers;
    for (int index = 0; index < view.LayersCount(); ++index)
        if (view.GetLayer(index).Selected())
            layers.push_back(&view.GetLayer(index));
    return layers;
}

// Sets properties, given as lines such as "PXLP_BorderWidth=2", in one undo step.
inline void SetSelectedProperties(TPixolanView& view, const QStringList& lines,
                                  TMsgLanguageWords undoCaption) {
    view.LayersSetPropertiesEx(pxliSelected, lines, view.LayerOptions().Has(loAutoUndoChangesByUser),
                               LookupMsgWord(undoCaption));
}

}
