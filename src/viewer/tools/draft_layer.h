// A layer that the user is drawing. It is in the view from the first move on, and is removed when the user
// gives up or has only measured something.
#pragma once

#include <optional>
#include <utility>
#include <vector>

#include <QDateTime>
#include <QUuid>

#include "processing/component/undo.h"
#include "viewer/tools/tool_support.h"

namespace pixolan {

struct TFax;

// The smallest width or height of a drawn layer, in pixels of the picture. A smaller drag counts as a click.
inline constexpr int SmallestSize = 5;

class TDraftLayer {
public:
    explicit TDraftLayer(TPixolanView& view) : fView(view) {}

    // True from just before the layer is inserted until it has been removed, so that neither counts as a
    // change.
    bool Exists() const { return fExists; }
    // These return -1 and null when there is no layer, or when a handler has removed it.
    int Index() const { return fLayer.Index(); }
    TPXLayer* Layer() const { return fLayer.Layer(); }
    const TLayerRef& Ref() const { return fLayer; }
    // What was selected before the drawing began.
    const QByteArray& SelectedBefore() const { return fSelectedBefore; }
    // Whether another layer has come, gone or changed since the drawing began, or since the last call.
    bool HaveOthersChanged();

    // Inserts the layer on top. A ruler is red and thin at every zoom, isn't reported, and saves no undo
    // step.
    void Insert(TPXLayerKind kind, const TPXRectangle& box, bool isRuler);
    // Leaves the layer to the view, or merges it into the picture if the view's options say so.
    void Keep(TFax* before = nullptr);
    // Removes the layer with its undo steps, and selects the same layers as before. A handler of the removal
    // may call this method too: then the layer is gone at once.
    void Remove();

private:
    using TChanges = std::vector<std::pair<QUuid, QDateTime>>;
    TChanges ChangesOfOthers() const;
    void SaveUndo(TPXLayerKind kind);
    void TakeAway();

    TPixolanView& fView;
    TChanges fOthers;
    TLayerRef fLayer;
    bool fExists = false;
    bool fIsLeaving = false;              // handlers of the removal are running
    std::optional<TPXUndoStep> fUndoStep; // null when there was no room for the step
    QByteArray fSelectedBefore;
};

// Returns the draft that is in the view, or null. A draft isn't a part of the document yet: undo steps and
// comparisons with the file leave it out, and a handler that removes it saves no step.
const TDraftLayer* FindDraft(TPixolanView& view);

// Removes a drawn text that is still empty, or has only spaces and line breaks, when the user ends the
// editing. It would stay there unseen.
void RemoveEmptyText(TPixolanView& view, int layer);

// Whether a press at `point` is meant for an existing layer: one that is selected, or of the kind that is
// being drawn. New layers can be drawn on all others, as on the background.
bool IsToBeHandled(TPixolanView& view, TPoint point, TPXLayerKind drawn);

// Returns the layer that becomes current again when nothing is created.
int LayerToReturnTo(TPixolanView& view);
void ReturnToLayer(TPixolanView& view, int index);

// Returns the area of layer 0 with its right and bottom edge when the view's options keep new layers within
// it.
std::optional<TRect> CreationLimits(TPixolanView& view);

// Reports a measurement to the view's owner, and uses the units that the handler chooses.
void ReportMeasure(TPixolanView& view, const TLayerRef& ruler, TPXMeasureType type);

// Shows a hint beside the mouse: the measurements of a ruler, and `text` for other layers. `widest` is the
// widest text to expect, which keeps the size of the box steady.
void ShowDrawingHint(TPixolanView& view, TPXLayer& layer, TPoint mouse, TPXOperation operation,
                     const QString& text, const QString& widest);

}
