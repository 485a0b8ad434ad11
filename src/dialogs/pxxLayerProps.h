// An editor for the properties of one layer of a view, which can be part of any window. Its source files are
// in properties/:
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

// An edit reaches the layer after a short delay. It is applied to the layer from which the frame was loaded,
// and changes only its own property: a value that a control can't show exactly is kept. If an edit turns the
// layer, the view's handlers receive pxlRotating, as when the mouse turns it.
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

    // Applies pending edits, loads the frame, and remembers the state of the layer for `CancelChanges`.
    void Update();
    void LockUpdate() { ++fLockUpdateCount; }
    void UnlockUpdate();
    // Applies pending edits. Changes made so far can't be cancelled afterwards.
    void ApplyChanges();
    // Discards pending edits, and restores the state of the layer at the last `Update`.
    void CancelChanges();
    // Whether edits save undo steps, provided that the view does so for the user's changes. Successive edits
    // of one layer are one step.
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

    // These take effect at the next `Update`. Gradient samples have the layer's colours until one of the two
    // is set.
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
    TPXLayer* LoadedLayer() const; // null if it is no longer in the view
    void LoadFrame();
    void UpdateHeading();
    void UpdateTabs(const TPXLayer* layer);
    void UpdateListLook(const TPXLayer* layer);
    // These three return false if a handler of the view has destroyed the editor.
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
    // Both are needed to recognise the layer: an address may be used again, and layers from one file may have
    // the same GUID.
    const TPXLayer* fLoadedLayer = nullptr;
    QUuid fLoadedGuid;
    std::unique_ptr<TLayerSnapshot> fOriginalProperties;
    int fUndoStep = 0; // of the edits since the last `Update`; 0: none yet
    QTimer fUpdateTimer;
    QTimer fApplyTimer;
};

}
