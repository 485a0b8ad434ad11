// How commands on layers begin, and the undo steps that the view saves for itself.
#pragma once

#include "foundation/pxwords.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"

namespace pixolan {

using TChanging = TPixolanProc::TChanging;

// What the command must commit: see `TPixolanProc::TUnfinished`. The owner hears of the undo step, and may
// destroy the view then: see `TEventSource::Fire`.
inline TPixolanProc::TUnfinished BeginLayersChange(TPixolanView& view, bool savesUndo,
                                                   const TPixolanProc::TCaption& caption,
                                                   TPXUndoSource source, int operation,
                                                   TChanging changing = TChanging::AtOnce) {
    view.InteractionList().MakeWay();
    return view.Fire(std::function(
        [&] { return view.Proc().BeginChange(caption, source, operation, savesUndo, changing); }));
}

// The whole of a command that changes one thing after the other. Nobody hears of it before all is done.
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
// What all layers are, but for their pictures. Those that are gone are left out when it is loaded.
QByteArray SaveLayerRecords(TPixolanView& view);
void LoadLayerRecords(TPixolanView& view, const QByteArray& records);

// A step for what may still be called off: a dialog, or text that is being typed. What can be redone stays
// until it is kept.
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
    // For one of all layers: what handlers have saved since holds what is called off now. This step leads
    // back from all that they leave.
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
