// Clipboard, undo, printing, frames.
#include "actions/commands/action_list.h"
#include "actions/pxxActions.h"
#include "io/pixolanio.h"
#include "pdf/pdf_viewer.h"

namespace pixolan {

namespace {

// Returns only the translated word while `step` is empty. Otherwise, with the word "Undo", a step
// "Crop & Turn" gives "Undo Crop && Turn", which a menu shows with one ampersand. `step` is passed
// by value because replace() changes the string in place.
QString CaptionWithStep(TMsgLanguageWords word, QString step) {
    // A single ampersand would mark the next letter as the menu's key.
    return step.isEmpty() ? LookupMsgWord(word) : LookupMsgWord(word) + u' ' + step.replace(u'&', "&&");
}

}

constinit const TViewCommand TPixolanViewCutToClipboard::Row{.image = 0,
                                                             .shortcut = "Ctrl+X",
                                                             .needs = {iapSupportsPdfViewer},
                                                             .caption = PXMsg_Cut,
                                                             .hint = PXMsg_CutTheSelectionToTheClipboard,
                                                             .notify = pxlAction};

bool TPixolanViewCutToClipboard::CanRun(TPixolanView& view) {
    return view.Proc().CanCutToClipboard(CutSource);
}

bool TPixolanViewCutToClipboard::Run(TPixolanView& view) {
    // Passes on the outcome of the cut, whereas Copy below reports success whenever it has run.
    return view.Proc().CutToClipboard(CutSource, true, false);
}

// The row has no `notify`, unlike those of Cut and Paste, since copying leaves the picture as it
// is.
constinit const TViewCommand TPixolanViewCopyToClipboard::Row{
    .image = 1,
    .shortcut = "Ctrl+C",
    .needs = {iapSupportsPdfViewer},
    .caption = PXMsg_Copy,
    .hint = PXMsg_CopyCurrentImageOrSelectionToTheClipboard};

bool TPixolanViewCopyToClipboard::CanRun(TPixolanView& view) {
    return view.Proc().CanCopyToClipboard(CopySource);
}

bool TPixolanViewCopyToClipboard::Run(TPixolanView& view) {
    view.Proc().CopyToClipboard(CopySource);
    return true;
}

constinit const TViewCommand TPixolanViewPasteFromClipboard::Row{.image = 2,
                                                                 .shortcut = "Ctrl+V",
                                                                 .needs = {iapSupportsPdfViewer},
                                                                 .caption = PXMsg_Paste,
                                                                 .hint = PXMsg_PasteFromTheClipboard,
                                                                 .notify = pxlAction};

bool TPixolanViewPasteFromClipboard::CanRun(TPixolanView& view) {
    // The document is asked about only while the PDF viewer is enabled, so PdfViewer() isn't
    // called for a plain picture.
    const bool hasDocument = view.IsPdfViewerEnabled() && view.PdfViewer().DocValid();
    // Packs what the answer depends on into one number: bit 0 for a valid document, bit 1 for an
    // enabled viewer, bit 2 for a selection, and PasteDest from bit 3 up. For example, a PasteDest
    // of 2 with a selection and no viewer gives 16 + 4 = 20.
    const int state = PasteDest << 3 | view.Selected() << 2 | view.IsPdfViewerEnabled() << 1 | hasDocument;
    // The address of Row keeps these answers apart from those of other questions. Whatever else
    // comes to influence CanPasteFromClipboard must also go into `state`, or the passes would go
    // on using an outdated answer until the clipboard changes.
    return TActionList::Instance().OncePerClipboard(
        &Row, uint64_t(state), [&] { return view.Proc().CanPasteFromClipboard(PasteDest, true); });
}

bool TPixolanViewPasteFromClipboard::Run(TPixolanView& view) {
    return view.Proc().PasteFromClipboard(PasteDest, true, true, true);
}

// The restored picture may be that of the file, but the notification alone would mark it as modified.
static void TellOfStep(TPixolanView& view) {
    // This must be read before DoLayerNotify, which changes it. If the view was already modified,
    // it stays so, and ImageChange isn't called.
    const bool wasModified = view.Modified();
    view.DoLayerNotify(view.LayersCurrent(), pxlAction);
    if (!wasModified)
        view.ImageChange(pxicUndone);
}

// The row names no `notify`, because TellOfStep passes pxlAction to the view itself and has to
// read Modified() just before that.
constinit const TViewCommand TPixolanViewUndo::Row{
    .image = 3,
    .shortcut = "Ctrl+Z",
    .caption = PXMsg_Undo,
    .hint = PXMsg_UndoTheLastAction,
    .enabled = [](TPixolanView& view) { return view.Proc().CanUndo(); },
    .attempt =
        [](TPXAction& action, TPixolanView& view) {
            // Undoing may run handlers that destroy the view or this command. Guarded then raises
            // EControlDestroyed, so TellOfStep never touches a view that is gone.
            action.Guarded(view, [&] { view.Proc().Undo(true); });
            TellOfStep(view);
            return true;
        }};

// Adds the name of the next step to the caption. The base class comes first, because Enabled() is
// read after it.
void TPixolanViewUndo::UpdateTarget(QObject* target) {
    TBasePixolanViewAction::UpdateTarget(target);
    // The order of the tests matters: `target` may be null, and a step is asked for by index 0
    // only while the command is enabled.
    const bool named = target && Enabled() && ShowUndoAction;
    // The caption is set on every update, even without a name, so that the name of a step that has
    // been undone or forgotten disappears again.
    SetCaption(CaptionWithStep(PXMsg_Undo, named ? TargetView(target)->Proc().UndoCaptions(0) : QString()));
}

constinit const TViewCommand TPixolanViewRedo::Row{
    .image = 4,
    .shortcut = "Ctrl+Y",
    .caption = PXMsg_Redo,
    .hint = PXMsg_RedoTheLastActionThatWasUndone,
    .enabled = [](TPixolanView& view) { return view.Proc().CanRedo(); },
    .attempt =
        [](TPXAction& action, TPixolanView& view) {
            // Guarded for the same reason as in Undo: TellOfStep still needs the view afterwards.
            action.Guarded(view, [&] { view.Proc().Redo(true); });
            TellOfStep(view);
            return true;
        }};

// Works like the method of Undo, but with the captions of the steps that can be redone, and with a
// switch of its own, ShowRedoAction.
void TPixolanViewRedo::UpdateTarget(QObject* target) {
    TBasePixolanViewAction::UpdateTarget(target);
    const bool named = target && Enabled() && ShowRedoAction;
    SetCaption(CaptionWithStep(PXMsg_Redo, named ? TargetView(target)->Proc().RedoCaptions(0) : QString()));
}

constinit const TViewCommand TPixolanViewDoPrintPreviewDialog::Row{
    .image = 27,
    .shortcut = "Ctrl+P",
    .needs = {iapRequiresBaseImage, iapSupportsPdfViewer},
    .caption = {PXMsg_PrintPreview, "..."},
    .hint = PXMsg_DisplayAPreviewOfThisImageForPrinting};

// Returns true however the user leaves the dialog, as its outcome isn't examined here.
bool TPixolanViewDoPrintPreviewDialog::Run(TPixolanView& view) {
    view.IO().DoPrintPreviewDialog(DialogType, PrintTitle, false, {}, true);
    return true;
}

// The seeking commands share this method and Run. They differ only in their rows, whose `value` is
// cast back to the destination here.
bool TPixolanViewBaseSeek::CanRun(TPixolanView& view) {
    return view.CanSeek(TPXIOSeekDestination(fRow.value), false);
}

bool TPixolanViewBaseSeek::Run(TPixolanView& view) {
    // Earlier loading must be over first. Otherwise its thread would be counted below as if this
    // seek had started it, and `page` might not be the frame that the seek starts from.
    view.IO().WaitThreads(false);
    const int page = view.IO().PictureSource.ImageIndex;
    // Seeking may run handlers that destroy the view. The exception then skips the lines below,
    // which still use it.
    Guarded(view, [&] { view.Seek(TPXIOSeekDestination(fRow.value), false); });
    // A running thread means that the new frame is still loading, so the index alone can't tell
    // yet whether it changes. Without a thread the index decides: going from 0 to 1 drops the undo
    // steps, which belong to the former frame, while a seek that stays at 0 keeps them.
    if (view.IO().ThreadsCount() > 0 || view.IO().PictureSource.ImageIndex != page)
        ForgetUndoSteps(view);
    return true;
}

// This row and the next three are pure data for TPixolanViewBaseSeek, so another destination needs
// only a row with its own `value`.
constinit const TViewCommand TPixolanViewSeekFirst::Row{.image = 18,
                                                        .needs = {iapSupportsPdfViewer},
                                                        .caption = PXMsg_FirstFrame,
                                                        .hint = PXMsg_DisplayTheFirstFrameOfThisImage,
                                                        .value = pxioSeekFirst};

constinit const TViewCommand TPixolanViewSeekPrior::Row{.image = 19,
                                                        .needs = {iapSupportsPdfViewer},
                                                        .caption = PXMsg_PreviousFrame,
                                                        .hint = PXMsg_DisplayThePriorFrameOfThisImage,
                                                        .value = pxioSeekPrior};

constinit const TViewCommand TPixolanViewSeekNext::Row{.image = 20,
                                                       .needs = {iapSupportsPdfViewer},
                                                       .caption = PXMsg_NextFrame,
                                                       .hint = PXMsg_DisplayTheNextFrameOfThisImage,
                                                       .value = pxioSeekNext};

constinit const TViewCommand TPixolanViewSeekLast::Row{.image = 21,
                                                       .needs = {iapSupportsPdfViewer},
                                                       .caption = PXMsg_LastFrame,
                                                       .hint = PXMsg_DisplayTheLastFrameOfThisImage,
                                                       .value = pxioSeekLast};

}
