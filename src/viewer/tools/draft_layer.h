// A layer that is being drawn by hand. It stands in the view from the first move on, and leaves again when it
// is given up or has only served to measure.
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

// In pixels of the picture, across or down. Less is a click.
inline constexpr int SmallestSize = 5;

class TDraftLayer {
public:
    explicit TDraftLayer(TPixolanView& view) : fView(view) {}

    // From the moment before it is inserted until it has been removed, so that neither counts as a change.
    bool Exists() const { return fExists; }
    // -1 and null also when a handler has removed it.
    int Index() const { return fLayer.Index(); }
    TPXLayer* Layer() const { return fLayer.Layer(); }
    const TLayerRef& Ref() const { return fLayer; }
    // What was selected before it began.
    const QByteArray& SelectedBefore() const { return fSelectedBefore; }
    // Whether another layer has come, gone or changed since it began, or since this was asked.
    bool HaveOthersChanged();

    // On top. A ruler is red and thin at every zoom; nobody is told of it, and it saves no undo step.
    void Insert(TPXLayerKind kind, const TPXRectangle& box, bool isRuler);
    // Hands it over to the view, or merges it into the picture where the view's options say so.
    void Keep(TFax* before = nullptr);
    // With its undo steps, and the same layers are selected as before. A handler that hears of it may call
    // this, too: then the layer is gone at once.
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
    bool fIsLeaving = false;              // those who hear of it are being told
    std::optional<TPXUndoStep> fUndoStep; // null where there was no room for it
    QByteArray fSelectedBefore;
};

// The one that stands in the view; nullptr when there is none. It is no part of the document yet: undo steps
// and comparisons with the file leave it out, and a handler that takes it away saves no step.
const TDraftLayer* FindDraft(TPixolanView& view);

// When the user has ended the editing: a text that was drawn and left empty would stay without being seen.
void RemoveEmptyText(TPixolanView& view, int layer);

// Whether a press there is meant for a layer that exists: one that is selected, or of the kind that is being
// drawn. All others are what new ones are drawn on, like the background.
bool IsToBeHandled(TPixolanView& view, TPoint point, TPXLayerKind drawn);

// The layer to come back to when nothing is created.
int LayerToReturnTo(TPixolanView& view);
void ReturnToLayer(TPixolanView& view, int index);

// Layer 0 with its right and bottom edge, when the view's options keep new layers within it.
std::optional<TRect> CreationLimits(TPixolanView& view);

// Tells the view's owner, and takes over the units that the answer names.
void ReportMeasure(TPixolanView& view, const TLayerRef& ruler, TPXMeasureType type);

// Beside the mouse: what the layer measures, if it does, else the text. `widest` keeps the box from
// trembling.
void ShowDrawingHint(TPixolanView& view, TPXLayer& layer, TPoint mouse, TPXOperation operation,
                     const QString& text, const QString& widest);

}
