/*
 * Shows the properties of one layer of a view and writes the user's edits back to it. Update picks
 * the layer, takes a snapshot for CancelChanges and loads the frame. Edits restart a timer, after
 * which ApplyWaitingEdits stores them by way of ChangeLayer; buttons with an immediate effect get
 * there through ActAtOnce. ChangeLayer saves an undo step and locks the view and the editor
 * meanwhile. Calls into the view can remove the layer or destroy the editor, so the layer is
 * looked up again after them, and a false result tells the caller to stop.
 */
#include <QCheckBox>
#include <QLabel>
#include <QListWidget>
#include <QPointer>
#include <QPushButton>
#include <QScopeGuard>
#include <QTabWidget>
#include <QVBoxLayout>
#include <QWheelEvent>

#include "dialogs/forms/dialog_form.h"
#include "dialogs/properties/layer_fields.h"
#include "dialogs/properties/layer_snapshot.h"
#include "dialogs/pxxLayerProps.h"
#include "foundation/desktop/dialogs.h"
#include "foundation/pxsettings.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"
#include "platform/controls/application.h"
#include "platform/controls/page_control.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// Milliseconds from the last edit until it is applied to the layer.
constexpr int DelayAfterChoosing = 100;
constexpr int DelayAfterTyping = 250;

// Returns an action that only affects layers of one class.
template <typename Layer, typename Action>
std::function<void(TPXLayer&)> For(Action action) {
    return [action](TPXLayer& layer) {
        if (auto* own = dynamic_cast<Layer*>(&layer))
            std::invoke(action, *own);
    };
}

void ShowTab(QTabWidget& pages, int index, bool shown) {
    pages.setTabEnabled(index, shown); // otherwise Ctrl+Tab stops even at a hidden tab
    // Setting the same state again would make the row of tabs forget that others have changed.
    if (pages.isTabVisible(index) != shown)
        pages.setTabVisible(index, shown);
}

// Shadows and text outlines are plain fields, which don't report changes.
void MarkChanged(TPXLayer& layer) {
    layer.SetModified(true);
    layer.SetModifiedDate(QDateTime::currentDateTime());
    layer.InvalidateCache();
    layer.Owner()->LayersWillChange();
}

}

TPXLayerProps::TPXLayerProps(QWidget* parent)
    : QWidget(parent), fFrame(new TPXLayerPropsFrame),
      fFields(std::make_unique<TLayerFields>(*fFrame, [this](bool isTyped) {
          // Each edit restarts the timer, so a run of keystrokes reaches the layer as one change,
          // 250 ms after the last of them. A choice made right after typing cuts the wait for both
          // to 100 ms.
          fApplyTimer.start(isTyped ? DelayAfterTyping : DelayAfterChoosing);
      })) {
    NameFields(*fFrame);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->addWidget(fFrame);
    fFrame->lblSelectedLayer->installEventFilter(this);
    fUpdateTimer.setSingleShot(true);
    fApplyTimer.setSingleShot(true);
    connect(&fUpdateTimer, &QTimer::timeout, this, &TPXLayerProps::Update);
    connect(&fApplyTimer, &QTimer::timeout, this, &TPXLayerProps::ApplyWaitingEdits);
    ConnectActions();
}

TPXLayerProps::~TPXLayerProps() {
    // The view holds a callback that uses this object, so it has to be removed first. A handler of
    // OnDestroy then finds no attached view.
    if (fPixolanView)
        fPixolanView->RemoveBitmapChangeEvent(fPixolanViewChangeHandle);
    fPixolanView = nullptr;
    Guarded([this] { Fire(OnDestroy, *this, *fFrame); });
    // A field that loses the focus may still report a change, so the controls are destroyed before the
    // objects to which they report.
    delete fFrame;
}

void TPXLayerProps::ConnectActions() {
    TPXLayerPropsFrame& f = *fFrame;
    // These controls bypass the delayed edits. Their signals also fire while the frame is being
    // loaded, which ActAtOnce ignores, as loading would otherwise write to the layer.
    const auto on = [this](auto* control, auto signal, const TLayerChange& action) {
        connect(control, signal, this, [this, action] { ActAtOnce(action); });
    };
    on(f.chkPolylineClosed, &QCheckBox::toggled, For<TPXPolylineLayer>([&f](TPXPolylineLayer& layer) {
           layer.SetPolylineClosed(f.chkPolylineClosed->isChecked());
       }));
    on(f.chkAspectRatio, &QCheckBox::toggled,
       [&f](TPXLayer& layer) { layer.SetAspectRatioLocked(f.chkAspectRatio->isChecked()); });
    on(f.btnResetAR, &QPushButton::clicked, [](TPXLayer& layer) { layer.RestoreAspectRatio(false); });
    on(f.btnRestoreSize, &QPushButton::clicked, For<TPXImageLayer>(&TPXImageLayer::RestoreSize));
    on(f.lbxShape, &QListWidget::currentRowChanged, For<TPXShapeLayer>([&f](TPXShapeLayer& layer) {
           if (f.lbxShape->currentRow() < 0)
               return;
           // The row number is used as the value of TPXShape, so the list must keep the order of
           // that enum.
           layer.SetShape(TPXShape(f.lbxShape->currentRow()));
           if (layer.AspectRatioLocked())
               layer.RestoreAspectRatio(false);
       }));
    on(f.btnRemoveFormatting, &QPushButton::clicked,
       [](TPXLayer& layer) { layer.SetTextProperties(pxtaRemoveFormatting, 0); });
    on(f.btnInvertAngle, &QPushButton::clicked, For<TPXAngleLayer>(&TPXAngleLayer::InvertAngle));
    on(f.btnUpdateProps, &QPushButton::clicked,
       [this](TPXLayer& layer) { fFields->StorePropertyLines(layer); });
    for (QPushButton* button : {f.btnSetFont, f.btnSetAngleFont})
        connect(button, &QPushButton::clicked, this, [this, button] { PromptForFont(*button); });
}

// Which layer

void TPXLayerProps::SetAttachedPixolanView(TPixolanView* view) {
    // Waiting edits belong to a layer of the old view, so they are stored before the view is
    // exchanged.
    if (!ApplyWaitingEdits())
        return;
    if (fPixolanView)
        fPixolanView->RemoveBitmapChangeEvent(fPixolanViewChangeHandle);
    fPixolanView = view;
    if (view)
        fPixolanViewChangeHandle =
            view->RegisterBitmapChangeEvent([this](TPXView&, TPXChangeType change) { ViewChanged(change); });
    Update();
}

void TPXLayerProps::ViewChanged(TPXChangeType change) {
    // A view that is being destroyed is dropped at once, without removing the callback. Other
    // changes only start the timer, so that a burst of them leads to one Update. The editor's own
    // changes are ignored because the lock count is raised meanwhile, and a new selection matters
    // only if the editor follows the current layer, with index -1.
    if (change == pxctDestroying) {
        fPixolanView = nullptr;
        Update();
    } else if (LiveUpdate && fLockUpdateCount == 0 &&
               (change == pxctImageChange || (change == pxctLayerSelection && fLayerIdx == -1))) {
        fUpdateTimer.start(std::max(1, PXGlobalSettings().ProcessingDelayInterval()));
    }
}

// Edits that still wait go to the old layer even though the index has changed already, because
// Update applies them to the layer that was loaded and not to the one that the index names.
void TPXLayerProps::SetLayerIndex(int index) {
    if (std::exchange(fLayerIdx, index) != index)
        Update();
}

// An index of -1 follows the current layer of the view, which must also be selected if
// StrictSelection is set. Any other index names a fixed layer, and one that is out of range gives
// -1: with three layers, index 3 is already too high.
int TPXLayerProps::EditingLayerIndex() const {
    if (!fPixolanView || fLayerIdx >= fPixolanView->LayersCount())
        return -1;
    if (fLayerIdx != -1)
        return std::max(fLayerIdx, -1);
    const TPXLayer* current = fPixolanView->CurrentLayer();
    return current && (!StrictSelection || current->Selected()) ? fPixolanView->LayersCurrent() : -1;
}

TPXLayer* TPXLayerProps::EditingLayer() const {
    const int index = EditingLayerIndex();
    return index < 0 ? nullptr : &fPixolanView->GetLayer(index);
}

// The stored pointer may be stale, so it is only compared with the layers that the view has now
// and isn't followed. The Guid tells the loaded layer from a new one that was created at the same
// address.
TPXLayer* TPXLayerProps::LoadedLayer() const {
    for (int i = 0; fPixolanView && i < fPixolanView->LayersCount(); ++i)
        if (TPXLayer& layer = fPixolanView->GetLayer(i);
            &layer == fLoadedLayer && layer.Guid() == fLoadedGuid)
            return &layer;
    return nullptr;
}

// From the layer to the frame

void TPXLayerProps::Update() {
    // Storing the waiting edits comes first, as loading drops them.
    if (fLockUpdateCount > 0 || !ApplyWaitingEdits())
        return;
    fUpdateTimer.stop();
    TPXLayer* layer = EditingLayer();
    fLoadedLayer = layer;
    fLoadedGuid = layer ? layer->Guid() : QUuid();
    // From here on, CancelChanges returns to this state.
    fOriginalProperties = layer ? std::make_unique<TLayerSnapshot>(*layer) : nullptr;
    // No undo step belongs to this layer yet, so the next change saves one.
    fUndoStep = 0;
    fFrame->lblSelectedLayer->setEnabled(layer);
    fFrame->pgcLayers->setEnabled(layer);
    UpdateHeading();
    UpdateTabs(layer);
    LoadFrame();
}

// Locks can be nested; only the last unlocking reloads the frame. A call without a lock does
// nothing, so the count can't become negative.
void TPXLayerProps::UnlockUpdate() {
    if (fLockUpdateCount > 0 && --fLockUpdateCount == 0)
        Update();
}

void TPXLayerProps::LoadFrame() {
    fFields->Load(LoadedLayer());
    UpdateListLook(LoadedLayer());
    // A copy is called, so that the handler can assign to OnUpdate while it runs.
    if (const TPXLayerPropsEvent handler = OnUpdate)
        handler(*this, *fFrame);
}

void TPXLayerProps::UpdateHeading() {
    const TPXLayer* layer = EditingLayer();
    QString text, hint;
    if (fHeadingMode == pxhCustom) {
        text = hint = fHeading;
    } else if (!layer) {
        text = "---";
        hint = !fPixolanView   ? "No attached viewer"
               : fLayerIdx < 0 ? "No selected layer"
                               : "Specified layer is invalid";
    } else {
        // Index 0 is the background and gets no number. Layer 2 gets the word for a layer, a space
        // and the 2, followed by its kind in brackets.
        const int index = EditingLayerIndex();
        const QString name = index == 0 ? LookupMsgWord(PXMsg_BackgroundLayer)
                                        : LookupMsgWord(PXMsg_Layer) + u' ' + QString::number(index);
        text = hint = QStringLiteral("%1 (%2)").arg(name, layer->KindStr());
    }
    fFrame->lblSelectedLayer->setText(u' ' + text);
    fFrame->lblSelectedLayer->setToolTip(hint);
    fFrame->lblSelectedLayer->setHidden(fHeadingMode == pxhNone);
}

// The tabs for single kinds depend on the kind alone, while Style and Advanced also need an
// enabled editor. The General tab isn't in the table, so it remains as the page to fall back on.
void TPXLayerProps::UpdateTabs(const TPXLayer* layer) {
    QTabWidget& pages = *fFrame->pgcLayers;
    const auto is = [layer](TPXLayerKind kind) { return layer && layer->Kind() == kind; };
    const bool editable = layer && isEnabled();
    const std::pair<QWidget*, bool> tabs[] = {
        {fFrame->tabStyle, editable},
        {fFrame->tabShape, is(pxlkShape)},
        {fFrame->tabLine, is(pxlkLine)},
        {fFrame->tabText, is(pxlkLine) || is(pxlkText)},
        {fFrame->tabAngle, is(pxlkAngle)},
        {fFrame->tabAdvanced,
         editable && (fShowAdvanced || PXGlobalSettings().LayerPropertiesAdvancedTab())}};
    for (const auto& [tab, shown] : tabs) {
        // Leaving the page before its tab is hidden keeps Qt from choosing a neighbour.
        if (!shown && pages.currentWidget() == tab)
            pages.setCurrentWidget(fFrame->tabGeneral);
        ShowTab(pages, pages.indexOf(tab), shown);
    }
}

void TPXLayerProps::UpdateListLook(const TPXLayer* layer) {
    const TListLook usual;
    TListLook look{ComboBoxShowText, ComboBoxShapeColor, GradientColor1, GradientColor2};
    // The layer's own colours appear in the lists only while both gradient properties have their
    // default values. A colour of clNone leaves the default in place.
    if (layer && GradientColor1 == usual.GradientColor1 && GradientColor2 == usual.GradientColor2) {
        if (layer->FillColor() != clNone)
            look.GradientColor1 = layer->FillColor();
        if (layer->FillColor2() != clNone)
            look.GradientColor2 = layer->FillColor2();
    }
    fFrame->SetListLook(look);
}

// From the frame to the layer

bool TPXLayerProps::SaveUndoStep() {
    const QPointer<QObject> alive(this);
    // The in-place text editor would replace the change with its own text.
    fPixolanView->LayersCancelEditor(true);
    if (!alive || !fPixolanView)
        return false;
    // The id of the newest undo step, or 0 if there is none or if the user has gone back in the
    // history.
    const auto newestStep = [this] {
        TPixolanProc& proc = fPixolanView->Proc();
        return proc.UndoCount() > 0 && proc.RedoCount() == 0 ? proc.GetUndoInfo(0).Id : 0;
    };
    // Successive changes to one layer share a step as long as it is still the newest: a new name
    // and then a new opacity are undone together. If something else was saved in between, or the
    // step was undone, another is saved. The test against 0 keeps "no step yet" from matching "no
    // newest step".
    if (!SavesUndo || !fPixolanView->WantsLayersUndo(loAutoUndoChangesByUser) ||
        (fUndoStep != 0 && fUndoStep == newestStep()))
        return true;
    fPixolanView->SaveLayersUndo(loAutoUndoChangesByUser, PXMsg_SetLayerProperties, pxuLayer,
                                 pxopLayerProperties);
    if (alive && fPixolanView)
        fUndoStep = newestStep();
    return alive;
}

// The view reports the change once, when it is unlocked. The editor stays locked until after that, as it
// already knows the change. A handler of pxlRotating may move the turned layer to the place where it is to
// stay.
bool TPXLayerProps::ChangeLayer(const TLayerChange& change, bool tellsTurn) {
    if (!LoadedLayer())
        return true;
    if (!SaveUndoStep())
        return false;
    // Saving the undo step may have removed the layer, so the earlier lookup doesn't count any
    // more.
    TPXLayer* layer = LoadedLayer();
    if (!layer)
        return true;
    const QPointer<QObject> alive(this);
    const QPointer<TPixolanView> view(fPixolanView);
    const auto unlock = [&] {
        // The guard lowers the count even if unlocking the view throws. It doesn't call
        // UnlockUpdate, which would reload the whole frame while the user is typing.
        const auto unlockEditor = qScopeGuard([&] {
            if (alive)
                --fLockUpdateCount;
        });
        if (view)
            view->UnlockUpdate();
    };
    ++fLockUpdateCount;
    view->LockUpdate();
    try {
        const double angle = layer->GetRotationForInteraction(false);
        change(*layer);
        MarkChanged(*layer);
        // The change may have replaced the Guid, and LoadedLayer wouldn't find the layer without
        // the new one.
        fLoadedGuid = layer->Guid();
        // The view is still locked here, so a move made by the handler becomes part of the same
        // report.
        if (tellsTurn && layer->GetRotationForInteraction(false) != angle)
            view->DoLayerNotify(layer->LayerIndex(), pxlRotating);
    } catch (...) {
        // Without this, a setter that throws would leave both the view and the editor locked.
        unlock();
        throw;
    }
    unlock();
    return alive;
}

// Returns false if the editor was destroyed or has lost its view, after which the caller must not
// go on. Having no edits, or no layer left to receive them, counts as success. It calls itself
// until no edits remain.
bool TPXLayerProps::ApplyWaitingEdits() {
    fApplyTimer.stop();
    if (!fFields->HasEdits())
        return true;
    if (!ChangeLayer([this](TPXLayer& layer) { fFields->Store(layer); }))
        return false;
    fFields->DropEdits(); // edits for a layer that no longer exists
    if (TPXLayer* layer = LoadedLayer()) {
        fFields->ShowConsequences(*layer);
        UpdateListLook(layer);
    }
    // ShowConsequences may have caused another edit: text that loses its outline gets a colour again.
    return ApplyWaitingEdits();
}

// Waiting edits go first, so that the action works on the layer as the user sees it and the reload
// doesn't discard them. The whole frame is reloaded because an action can change several
// properties at once.
void TPXLayerProps::ActAtOnce(const TLayerChange& action) {
    if (!fFields->IsLoading() && ApplyWaitingEdits() && ChangeLayer(action))
        LoadFrame();
}

// The dialog isn't opened by the layer, which may be removed before the user has chosen.
void TPXLayerProps::PromptForFont(const QWidget& button) {
    if (!ApplyWaitingEdits() || !LoadedLayer() || !LoadedLayer()->Font())
        return;
    const QPointer<QObject> alive(this);
    // Kept for comparison only: if another layer is loaded when the font dialog closes, the chosen
    // font is dropped. An unchanged font is dropped as well, which avoids a needless undo step.
    const TPXLayer* asked = LoadedLayer();
    const QPoint below = button.mapToGlobal(QPoint(0, button.height()));
    TFont font = *asked->Font();
    if (ExecuteFontDialog(font, TPoint{below.x(), below.y()}) && alive && LoadedLayer() == asked &&
        font != *asked->Font())
        ActAtOnce([&](TPXLayer& layer) { *layer.Font() = font; });
}

void TPXLayerProps::ApplyChanges() {
    if (!ApplyWaitingEdits() || !LoadedLayer())
        return;
    // Gives up the way back: until Update takes another snapshot, CancelChanges has nothing to
    // restore.
    fOriginalProperties.reset();
    fPixolanView->Update();
}

void TPXLayerProps::CancelChanges() {
    fApplyTimer.stop();
    fFields->DropEdits();
    const std::unique_ptr<TLayerSnapshot> original = std::move(fOriginalProperties);
    TPXLayer* layer = LoadedLayer();
    // An unchanged layer is left alone, so that it gets no undo step and isn't marked as modified.
    // The turn back isn't reported, as a handler of pxlRotating could move the layer away from its
    // restored place.
    if (layer && original && original->DiffersFrom(*layer) &&
        !ChangeLayer([&](TPXLayer& changed) { original->Restore(changed); }, /*tellsTurn=*/false))
        return;
    LoadFrame();
}

// Look

void TPXLayerProps::SetHeadingMode(TPXHeadingMode mode) {
    fHeadingMode = mode;
    UpdateHeading();
}

void TPXLayerProps::SetHeading(const QString& heading) {
    fHeading = heading;
    UpdateHeading();
}

void TPXLayerProps::SetShowAdvanced(bool show) {
    if (std::exchange(fShowAdvanced, show) != show)
        Update();
}

// Shift and a click on the heading lead here. The extra tabs stay until UpdateTabs runs again.
void TPXLayerProps::DebugShowAllTabs() {
    for (int i = 0; i < fFrame->pgcLayers->count(); ++i)
        ShowTab(*fFrame->pgcLayers, i, true);
}

void TPXLayerProps::UpdateLanguage() {
    fFrame->UpdateLanguage();
    UpdateHeading();
}

QSize TPXLayerProps::sizeHint() const {
    return minimumSizeHint().expandedTo({350, 380});
}

// Events

bool TPXLayerProps::event(QEvent* event) {
    const bool handled = QWidget::event(event);
    // The exchange lets only the first polish through to OnCreate. The dialog brings it about with
    // ensurePolished before it chooses a page.
    if (event->type() == QEvent::Polish && !std::exchange(fCreated, true)) {
        Guarded([this] {
            const TControlScope unlock = AtEnd([this] { UnlockUpdate(); });
            Fire(OnCreate, *this, *fFrame);
        });
    } else if (event->type() == QEvent::EnabledChange) {
        // Which tabs are shown depends on isEnabled.
        Update();
    }
    return handled;
}

bool TPXLayerProps::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() == QEvent::MouseButtonPress &&
        static_cast<QMouseEvent*>(event)->modifiers().testFlag(Qt::ShiftModifier))
        DebugShowAllTabs();
    return QWidget::eventFilter(watched, event);
}

void TPXLayerProps::wheelEvent(QWheelEvent* event) {
    // A wheel event that the tabs don't use stays unaccepted, so Qt passes it on to the parent.
    event->setAccepted(HandlePageControlWheel(*fFrame->pgcLayers,
                                              ShiftStateOf(event->modifiers(), event->buttons()),
                                              event->angleDelta().y(), event->globalPosition().toPoint()));
}

}
