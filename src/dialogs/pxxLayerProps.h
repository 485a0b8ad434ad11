// An editor for the properties of one layer of a view, to put into any window. Its sources stand in
// properties/:
//
//   which layer, heading, tabs, timers, cancelling ... layer_editor.cpp, layer_snapshot.cpp
//   the controls and their captions .................. layer_frame.cpp
//   which property each control stands for ........... layer_fields.cpp
//   which controls are enabled and shown ............. layer_frame_states.cpp
#pragma once

#include <functional>
#include <memory>

#include <QTimer>
#include <QUuid>
#include <QWidget>

#include "dialogs/properties/layer_frame.h"
#include "foundation/pxxDefs.h"
#include "platform/events.h"
#include "viewer/view_types.h"

namespace pixolan {

class TLayerFields;
class TLayerSnapshot;
class TPixolanView;
class TPXLayer;
class TPXLayerProps;

enum TPXHeadingMode : uint8_t { pxhNone, pxhAuto, pxhCustom };

using TPXLayerPropsEvent = std::function<void(TPXLayerProps& sender, TPXLayerPropsFrame& frame)>;

// An edit reaches the layer after a short delay. It goes to the layer that the frame was loaded from, and
// touches no other property than its own: what a control can't show exactly stays as it is. Of one that turns
// the layer, the view's handlers hear as they do while the mouse turns it: pxlRotating.
class TPXLayerProps : public QWidget, public TEventSource, public IPXLanguageUpdatable {
public:
    explicit TPXLayerProps(QWidget* parent = nullptr);
    ~TPXLayerProps() override;

    TPXLayerPropsFrame& Frame() const { return *fFrame; }

    // ---- Which layer --------------------------------------------------------------------------------------

    TPixolanView* AttachedPixolanView() const { return fPixolanView; }
    void SetAttachedPixolanView(TPixolanView* view);
    int LayerIndex() const { return fLayerIdx; } // -1: the view's current layer
    void SetLayerIndex(int index);
    bool StrictSelection = true;   // the current layer counts only while it is selected
    bool LiveUpdate = true;        // follows the view's changes and its selection
    int EditingLayerIndex() const; // -1: none
    TPXLayer* EditingLayer() const;

    // ---- Loading, keeping, cancelling ---------------------------------------------------------------------

    // Writes the edits that wait, then loads the frame and notes the layer as it is for `CancelChanges`.
    void Update();
    void LockUpdate() { ++fLockUpdateCount; }
    void UnlockUpdate();
    // Writes the edits that wait. Nothing so far can be cancelled afterwards.
    void ApplyChanges();
    // Drops the edits that wait, and makes the layer what it was at the last `Update`.
    void CancelChanges();
    // Where the view does so for its user's changes. Edits of one layer in a row are one step.
    bool SavesUndo = true;

    // ---- Look ---------------------------------------------------------------------------------------------

    TPXHeadingMode HeadingMode() const { return fHeadingMode; }
    void SetHeadingMode(TPXHeadingMode mode);
    const QString& Heading() const { return fHeading; } // for pxhCustom
    void SetHeading(const QString& heading);
    bool ShowAdvanced() const { return fShowAdvanced; }
    void SetShowAdvanced(bool show);
    void DebugShowAllTabs();
    void UpdateLanguage() override;

    // These show at the next `Update`. Gradient samples have the layer's colours until one of the two is set.
    bool ComboBoxShowText = true;
    TColor ComboBoxShapeColor = TListLook().ShapeColor;
    TColor GradientColor1 = TListLook().GradientColor1;
    TColor GradientColor2 = TListLook().GradientColor2;

    TPXLayerPropsEvent OnCreate; // before the editor is first shown
    TPXLayerPropsEvent OnDestroy;
    TPXLayerPropsEvent OnUpdate; // whenever the frame was loaded

    QSize sizeHint() const override;

protected:
    bool event(QEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    using TLayerChange = std::function<void(TPXLayer&)>;

    void ConnectActions();
    void ViewChanged(TPXChangeType change);
    TPXLayer* LoadedLayer() const; // null when it has left the view
    void LoadFrame();
    void UpdateHeading();
    void UpdateTabs(const TPXLayer* layer);
    void UpdateListLook(const TPXLayer* layer);
    // These three are false when a handler of the view has destroyed the editor.
    bool SaveUndoStep();
    bool ApplyWaitingEdits();
    bool ChangeLayer(const TLayerChange& change, bool tellsTurn = true);
    void ActAtOnce(const TLayerChange& action);
    void PromptForFont(const QWidget& button);

    TPXLayerPropsFrame* const fFrame;
    const std::unique_ptr<TLayerFields> fFields;
    TPixolanView* fPixolanView = nullptr;
    void* fPixolanViewChangeHandle = nullptr;
    int fLockUpdateCount = 1; // until the editor is about to be shown
    bool fCreated = false;
    int fLayerIdx = -1;
    TPXHeadingMode fHeadingMode = pxhAuto;
    QString fHeading;
    bool fShowAdvanced = false;
    // An address may be used again, and a file may give several layers one identity: it takes both.
    const TPXLayer* fLoadedLayer = nullptr;
    QUuid fLoadedGuid;
    std::unique_ptr<TLayerSnapshot> fOriginalProperties;
    int fUndoStep = 0; // of the edits since the last `Update`; 0: none yet
    QTimer fUpdateTimer;
    QTimer fApplyTimer;
};

}
