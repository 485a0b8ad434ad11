/*
 * Decides whether a command may work on a view, runs it there and sends the events that follow. A
 * command passes from `ExecuteTarget` through the ending of any unfinished interaction, and an
 * undo scope if its row asks for one, to `Run`. `MeetsNeeds` compares the row's needs with the
 * view's state, and its question whether the picture is blank is answered from a memory attached
 * to the view. The notifying methods serve both this path and commands that send their events
 * themselves.
 */
#include "actions/pxxActions.h"

#include "actions/commands/action_list.h"
#include "io/pixolanio.h"
#include "layers/model/layer_look.h"

namespace pixolan {

namespace {

// Remembers whether the picture is blank. Finding out compares all its pixels, which would otherwise happen
// whenever the mouse moves.
class TEmptiness : public QObject {
public:
    // The memory is used only during a pass of the action list. Otherwise, and for a PDF viewer or
    // a view for which `IsEmpty(true)` holds, the view is asked directly.
    static bool Of(TPixolanView& view) {
        if (!TActionList::Instance().IsInPass() || view.IsPdfViewerEnabled() || view.IsEmpty(true))
            return view.IsEmpty(false);
        // The memory is a child of its view, so it is found again here and is destroyed with the
        // view. `qobject_cast` would need the Q_OBJECT macro, which this class lacks.
        for (QObject* child : view.children())
            if (auto* known = dynamic_cast<TEmptiness*>(child))
                return known->Ask(view);
        return (new TEmptiness(view))->Ask(view);
    }

private:
    // Forgetting the bitmap is enough to make the next `Ask` compare the pixels again. Other kinds
    // of change keep the answer.
    explicit TEmptiness(TPixolanView& view) : QObject(&view) {
        view.RegisterBitmapChangeEvent([this](TPXView&, TPXChangeType change) {
            if (change == pxctGeneral || change == pxctImageChange)
                fAskedOf = nullptr;
        });
    }

    // Asks the view again if the bitmap is another one than last time or is marked as modified, so
    // the remembered answer serves unmodified bitmaps only. The view must have a bitmap.
    bool Ask(TPixolanView& view) {
        const TPXBitmap* bitmap = view.PXBitmap();
        if (std::exchange(fAskedOf, bitmap) != bitmap || bitmap->Modified())
            fIsEmpty = view.IsEmpty(false);
        return fIsEmpty;
    }

    // Serves for comparison alone and is never dereferenced, so it may outlive the bitmap. Null
    // means that no answer is known.
    const TPXBitmap* fAskedOf = nullptr;
    bool fIsEmpty = false;
};

}

// During a pass, an action whose view still has threads at work skips the update and keeps its
// present state.
void TBasePXViewAction::UpdateTarget(QObject* target) {
    // Asking about a picture that is still loading would wait for it.
    TPixolanView* view = TargetView(target);
    if (view && TActionList::Instance().IsInPass() && view->IO().ThreadsCount() > 0)
        return;
    TTargetAction::UpdateTarget(target);
}

void TBasePXViewAction::ExecuteTarget(QObject* target) {
    TPixolanView* view = TargetView(target);
    if (!view)
        return;
    const bool done = Guarded(*view, [&] {
        // Commands such as zooming leave a measurement active. Others end it, which may remove the ruler or
        // an unfinished figure, and with it the only layer that the command could work on.
        const int layerCount = view->LayersCount();
        if (fRow.notify == pxlMerged)
            view->FinishEditing();
        else if (fRow.autoUndo || fRow.notify || view->InteractionState() == pxisRotatingImage)
            view->InteractionList().MakeWay();
        // Checked again only if a layer has gone, as the needs were judged with that layer still
        // there. Returning false ends the command without events.
        if (view->LayersCount() < layerCount && !(MeetsNeeds(*view) && CanRun(*view)))
            return false;
        if (!fRow.autoUndo)
            return Run(*view);
        // The scope must be a named variable, so that it lasts until `Run` has returned.
        const TControlScope undo = BeginAutoUndo(*view);
        return Run(*view);
    });
    // `NotifyLayerChange` ends in `DoActionExecute` itself, hence one branch or the other, not
    // both.
    if (done && fRow.notify)
        NotifyLayerChange(*view, *fRow.notify);
    else if (done)
        DoActionExecute(*view);
}

// A command that names neither PDF property is refused while the PDF viewer is on. One that
// supports the viewer runs with or without it, one that requires it only with it.
bool TBasePXViewAction::MeetsNeeds(TPixolanView& view) const {
    const TPXActionProperties needs = fRow.needs;
    if (needs.Has(iapRequiresPdfViewer) ? !view.IsPdfViewerEnabled()
                                        : view.IsPdfViewerEnabled() && !needs.Has(iapSupportsPdfViewer))
        return false;
    return (!needs.Has(iapRequiresImage) || HasImage(view, false)) &&
           (!needs.Has(iapRequiresBaseImage) || HasImage(view, true)) &&
           (!needs.Has(iapRequiresSelection) || HasSelection(view)) &&
           (!needs.Has(iapRequiresSelectedLayer) || TargetLayerCount(view, true) > 0);
}

// With `allowBaseLayer`, a blank picture still counts as an image unless its layer 0 is an empty
// background.
bool TBasePXViewAction::HasImage(TPixolanView& view, bool allowBaseLayer) {
    if (!ViewEnabled(view))
        return false;
    if (!TEmptiness::Of(view))
        return true;
    return allowBaseLayer && !IsEmptyBackground(view.GetLayer(0));
}

TPXLayer* TBasePXViewAction::TargetLayer(TPixolanView& view) {
    return ViewEnabled(view) ? &view.FirstSelectedLayer() : nullptr;
}

int TBasePXViewAction::TargetLayerCount(TPixolanView& view, bool countBackgroundLayer) {
    return ViewEnabled(view) ? view.LayersSelCount(countBackgroundLayer) : 0;
}

// A negative index stands for the current layer.
void TBasePXViewAction::NotifyLayerChange(TPixolanView& view, TPXLayerEvent event, int layerIndex) {
    if (!ViewEnabled(view))
        return;
    Guarded(view, [&] { view.DoLayerNotify(layerIndex < 0 ? view.LayersCurrent() : layerIndex, event); });
    DoActionExecute(view);
}

void TBasePXViewAction::NotifyWithoutChange(TPixolanView& view) {
    if (!ViewEnabled(view))
        return;
    // Calls the handlers directly, as the view's own notification would mark the picture as modified. Changes
    // that a handler makes still do.
    Guarded(view, [&] {
        view.Fire(view.OnLayerNotify, view, view.LayersCurrent(), pxlAction);
        view.Fire(view.OnLayerNotifyEx, view, view.LayersCurrent(), pxlAction);
    });
    DoActionExecute(view);
}

// Lets changes made by code be recorded for undo while the scope lasts, if those of the user are.
// If the option was already on, the scope does nothing, so its end can't take away a setting that
// was there before.
TControlScope TBasePXViewAction::BeginAutoUndo(TPixolanView& view) {
    const TPXLayerOptions options = view.LayerOptions(), byCode{loAutoUndoChangesByCode};
    if (!ViewEnabled(view) || !options.Has(loAutoUndoChangesByUser) || options.Has(loAutoUndoChangesByCode))
        return {view, [] {}};
    view.SetLayerOptions(options + byCode);
    // Reads the options afresh, so that others changed by the command in the meantime survive.
    return {view, [&view, byCode] { view.SetLayerOptions(view.LayerOptions() - byCode); }};
}

void TBasePXViewAction::SaveUndoIfAuto(TPixolanView& view, const QString& caption, TPXUndoSource source,
                                       int operation) {
    if (ViewEnabled(view) && view.WantsLayersUndo(loAutoUndoChangesByUser))
        view.Proc().SaveUndo(caption, source, true, operation);
}

void TBasePXViewAction::ForgetUndoSteps(TPixolanView& view) {
    if (!view.Proc().AutoUndo())
        return;
    view.Proc().ForgetSteps();
}

}
