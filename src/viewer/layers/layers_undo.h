// The beginning of commands on layers, and the undo steps that the view saves for itself.
#pragma once

#include "foundation/pxwords.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"

namespace pixolan {

using TChanging = TPixolanProc::TChanging;

// The command must commit the result: see `TPixolanProc::TUnfinished`. Handlers of the undo step may destroy
// the view: see `TEventSource::Fire`.
inline TPixolanProc::TUnfinished BeginLayersChange(TPixolanView& view, bool savesUndo,
                                                   const TPixolanProc::TCaption& caption,
                                                   TPXUndoSource source, int operation,
                                                   TChanging changing = TChanging::AtOnce) {
    view.InteractionList().MakeWay();
    return view.Fire(std::function(
        [&] { return view.Proc().BeginChange(caption, source, operation, savesUndo, changing); }));
}

// Runs a whole command that changes one thing after the other. Its changes are reported when all are done.
inline void ChangeInSteps(TPixolanView& view, bool savesUndo, const TPixolanProc::TCaption& caption,
                          TPXUndoSource source, int operation, const std::function<void()>& work) {
    TPixolanProc::TUnfinished change =
        BeginLayersChange(view, savesUndo, caption, source, operation, TChanging::InSteps);
    {
        const TControlScope silence = view.HeldNotices();
        work();
        change.Commit();
    }
    view.Update();
}

TPXLayer* FindLayer(TPixolanView& view, const QUuid& guid);
// The properties of all layers, without their pictures. Loading them leaves out layers that are gone.
QByteArray SaveLayerRecords(TPixolanView& view);
void LoadLayerRecords(TPixolanView& view, const QByteArray& records);

// An undo step for something that may still be called off, such as a dialog or text that is being typed.
// Steps that can be redone stay until this one is kept.
class TTentativeUndo {
public:
    TTentativeUndo(TPixolanView& view, bool wanted, TMsgLanguageWords caption, TPXUndoSource source,
                   int operation)
        : fView(&view) {
        if (wanted)
            fStep = view.Fire(std::function(
                [&] { return view.Proc().SaveUndo(LookupMsgWord(caption), source, false, operation); }));
    }
    ~TTentativeUndo() {
        if (fStep && fView)
            fView->Proc().TakeBack(fStep);
    }
    TTentativeUndo(const TTentativeUndo&) = delete;
    TTentativeUndo& operator=(const TTentativeUndo&) = delete;

    void Keep() {
        if (std::exchange(fStep, nullptr) && fView)
            fView->Proc().ClearAllRedo();
    }
    // For a step that covers all layers. Later steps of handlers contain what is being called off, so they
    // are removed, and undoing this step also takes back what the handlers did.
    void ReplaceLaterSteps() {
        TPixolanProc& proc = fView->Proc();
        if (!fStep || proc.GetUndoInfo(0).Id <= fStep->Info.Id)
            return;
        while (proc.GetUndoInfo(0).Id > fStep->Info.Id)
            proc.ClearUndoAt(0);
        Keep();
    }

private:
    QPointer<TPixolanView> fView;
    TPXUndoStep fStep; // nullptr: there is none
};

}
