// Documents, clipboard, searching and inserting in a text editor.
#include <QTextEdit>

#include "actions/commands/prompts.h"
#include "actions/pxxActionsRichEdit.h"
#include "dialogs/pxopensavedlg.h"
#include "platform/desktop/printer.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// Tests Own() itself, because the base calls a row's `visible` without checking the needs first.
bool TakesObjects(TEditor editor) {
    return editor.Own() && editor.Own()->AllowObjects();
}

// Own() is used without a test: the row asks for enOwnEditor, and ExecuteTarget turns away editors
// that don't meet it.
bool InsertLink(TPXAction& action, TEditor editor) {
    // Shared by all editors while the program runs, so the dialog proposes the link entered last,
    // even if that was in another editor.
    static QString lastLink;
    const std::optional<QString> link =
        AskText(action, editor.Control(), PXMsg_AddLinkToText, PXMsg_InsertLink, lastLink);
    if (!link)
        return false;
    // Stored before the insertion and also when empty. An empty answer thus clears the proposal
    // for the next time, inserts nothing and still counts as a completed command.
    lastLink = *link;
    if (!link->isEmpty())
        editor.Own()->InsertLink(*link);
    return true;
}

bool InsertImage(TPXAction& action, TEditor editor) {
    TOpenPixolanDialog dialog;
    // The dialog runs an event loop in which the editor may be destroyed. Guarded then raises, so
    // the insertion below never reaches a dead editor. After a cancel, false keeps DoActionExecute
    // from being called.
    if (!action.Guarded(editor.Control(), [&] { return dialog.Execute(); }))
        return false;
    editor.Own()->InsertImage(dialog.FileName(), true);
    return true;
}

}

// Narrows the base's test, which accepts every object of the control type, to the two kinds of
// text editor.
bool TBasePXRichEditAction::IsTargetKind(const QObject& object) const {
    return dynamic_cast<const TPXRichEdit*>(&object) || qobject_cast<const QTextEdit*>(&object);
}

// A view is accepted although it is no editor itself: BoundTarget exchanges it for the editor of
// its text layers.
bool TBasePXRichEditAction::CanBindTo(const QWidget& control) const {
    return TEditor::IsEditor(control) || dynamic_cast<const TPixolanView*>(&control);
}

// The view's editor is looked up on each call and not stored, so the command follows the view when
// its text editor changes. With nothing bound, the cast gives null and so does the result.
QWidget* TBasePXRichEditAction::BoundTarget() const {
    auto* view = dynamic_cast<TPixolanView*>(Bound());
    return view ? view->LayersTextEditor() : Bound();
}

// Checks the needs that depend on the kind of editor. A need counts only if the row lists it, so a
// row without needs, such as that of TPXRichEditUndo, suits every editor.
bool TBasePXRichEditAction::Suits(TEditor editor) const {
    return (!fRow.needs.Has(enRichText) || editor.IsRich()) && (!fRow.needs.Has(enOwnEditor) || editor.Own());
}

// Adds the needs that change while the user works: a selection, and an editor that isn't
// read-only. They are kept out of Suits because they should only disable the command, whereas an
// editor that fails Suits is treated as no target at all.
bool TBasePXRichEditAction::MeetsNeeds(TEditor editor) const {
    return Suits(editor) && !(fRow.needs.Has(enWritable) && editor.ReadOnly()) &&
           (!fRow.needs.Has(enSelection) || editor.HasSelection());
}

// The base receives null for an object that isn't an editor or doesn't suit. It then disables the
// command, and hides it if the row has a `visible` function. IsEditor must come first, since the
// result of TargetView is dereferenced right after it.
void TBasePXRichEditAction::UpdateTarget(QObject* target) {
    const bool suits = target && TEditor::IsEditor(*target) && Suits(*TargetView(target));
    TTargetAction::UpdateTarget(suits ? target : nullptr);
}

// Repeats the test of UpdateTarget, because the functions in the rows use Own() without checking
// it. With an unsuitable target the command does nothing and raises no error.
void TBasePXRichEditAction::ExecuteTarget(QObject* target) {
    if (target && TEditor::IsEditor(*target) && Suits(*TargetView(target)))
        TTargetAction::ExecuteTarget(target);
}

// ---- Documents --------------------------------------------------------------------------------------------

constinit const TTextCommand TPXRichEditNewDocument::Row{.image = 25,
                                                         .shortcut = "Ctrl+N",
                                                         .needs = {enRichText},
                                                         .caption = PXMsg_Clear,
                                                         .execute = [](TEditor editor) { editor.Clear(); }};

// The caption is the translated word followed by dots. As no hint is given, Label uses the word
// alone, without the dots. The row has no `execute` either, because Run needs the properties of
// the class.
constinit const TTextCommand TPXRichEditPromptToOpen::Row{
    .image = 7, .shortcut = "Ctrl+O", .needs = {enOwnEditor}, .caption = {PXMsg_OpenFile, "..."}};

// The result goes back to ExecuteTarget, which calls DoActionExecute only if it is true.
bool TPXRichEditPromptToOpen::Run(TEditor editor) {
    return editor.Own()->PromptToOpen(DialogTitle, AllowImport);
}

constinit const TTextCommand TPXRichEditSave::Row{
    .image = 8, .shortcut = "Ctrl+S", .needs = {enOwnEditor}, .caption = PXMsg_Save};

// The base asks this only after MeetsNeeds, so Own() is present here. Without
// EnableOnlyWhenChanged, an unchanged document can be saved too.
bool TPXRichEditSave::CanRun(TEditor editor) {
    return !EnableOnlyWhenChanged || editor.Own()->Modified();
}

bool TPXRichEditSave::Run(TEditor editor) {
    // A document without a name takes the same way as TPXRichEditPromptToSave.
    if (editor.Own()->NeedsFilename())
        return editor.Own()->PromptToSave(DialogTitle, AllowExport);
    const bool saved = editor.Own()->SaveToFile();
    // No reason is known here, so the message only names the file. Returning false afterwards
    // keeps a failed save from being announced as a completed command.
    if (!saved)
        TellNotSaved(editor.Own()->Filename());
    return saved;
}

constinit const TTextCommand TPXRichEditPromptToSave::Row{
    .image = 9, .shortcut = "Ctrl+Alt+S", .needs = {enOwnEditor}, .caption = {PXMsg_SaveAs, "..."}};

bool TPXRichEditPromptToSave::Run(TEditor editor) {
    return editor.Own()->PromptToSave(DialogTitle, AllowExport);
}

constinit const TTextCommand TPXRichEditPromptToPrint::Row{
    .image = 26, .needs = {enRichText}, .caption = {PXMsg_Print, "..."}};

bool TPXRichEditPromptToPrint::Run(TEditor editor) {
    // The title is set before the dialog opens, so the printer already has it while the user
    // chooses the settings.
    Printer().SetTitle(PrintTitle.isEmpty() ? DefaultPrintTitle() : PrintTitle);
    // Printing starts only after the user confirms. If the editor or the command is destroyed
    // while the dialog is open, Guarded raises, and neither `editor` nor PrintTitle is touched
    // again.
    if (!Guarded(editor.Control(),
                 [] { return Printer().ExecutePrintDialog(QApplication::activeWindow(), 1); }))
        return false;
    editor.Print(PrintTitle);
    return true;
}

// ---- Clipboard, undo, selection ---------------------------------------------------------------------------

constinit const TTextCommand TPXRichEditCut::Row{.needs = {enWritable, enSelection},
                                                 .caption = PXMsg_Cut,
                                                 .execute = [](TEditor editor) { editor.Cut(); }};

constinit const TTextCommand TPXRichEditCopy::Row{.needs = {enWritable, enSelection},
                                                  .caption = PXMsg_Copy,
                                                  .execute = [](TEditor editor) { editor.Copy(); }};

// `enabled` is called only once the needs are met, so a read-only editor is never asked for
// CanPaste.
constinit const TTextCommand TPXRichEditPaste::Row{
    .needs = {enWritable},
    .caption = PXMsg_Paste,
    .enabled = [](TEditor editor) { return editor.CanPaste(); },
    .execute = [](TEditor editor) { editor.Paste(); }};

// Needs rich text on top of what TPXRichEditPaste needs, so it is disabled in editors without it.
constinit const TTextCommand TPXRichEditPasteSpecial::Row{
    .needs = {enRichText, enWritable},
    .caption = PXMsg_PastePlain,
    .enabled = [](TEditor editor) { return editor.CanPaste(); },
    .execute = [](TEditor editor) { editor.PastePlain(); }};

constinit const TTextCommand TPXRichEditDelete::Row{.needs = {enWritable, enSelection},
                                                    .caption = PXMsg_Delete,
                                                    .hint = PXMsg_DeleteSelection,
                                                    .execute = [](TEditor editor) { editor.Delete(); }};

// Has no needs, so it works in every kind of editor. CanUndo alone decides whether it is enabled.
constinit const TTextCommand TPXRichEditUndo::Row{.caption = PXMsg_Undo,
                                                  .enabled = [](TEditor editor) { return editor.CanUndo(); },
                                                  .execute = [](TEditor editor) { editor.Undo(); }};

// Unlike undoing, this is limited to editors with Own().
constinit const TTextCommand TPXRichEditRedo::Row{.needs = {enOwnEditor},
                                                  .caption = PXMsg_Redo,
                                                  .enabled = [](TEditor editor) { return editor.CanRedo(); },
                                                  .execute = [](TEditor editor) { editor.Redo(); }};

constinit const TTextCommand TPXRichEditSelectAll::Row{.caption = PXMsg_SelectAll,
                                                       .execute = [](TEditor editor) { editor.SelectAll(); }};

// ---- Searching, inserting ---------------------------------------------------------------------------------

constinit const TTextCommand TPXRichEditFindDialog::Row{.needs = {enOwnEditor},
                                                        .caption = {PXMsg_Find, "..."},
                                                        .hint = PXMsg_SearchForTextInYourDocument,
                                                        .execute = [](TEditor editor) {
                                                            // Must come before the dialog opens: the focus moves
                                                            // to the dialog, and the text that was found has to
                                                            // stay marked in the editor. The setting isn't
                                                            // restored here.
                                                            editor.Own()->SetHideSelection(false);
                                                            editor.Own()->FindDialog();
                                                        }};

// `enabled` can use Own() directly, because enOwnEditor has been checked by then.
constinit const TTextCommand TPXRichEditFindNext::Row{
    .needs = {enOwnEditor},
    .caption = PXMsg_FindNext,
    .hint = PXMsg_FindNextInstanceOfTheText,
    .enabled = [](TEditor editor) { return editor.Own()->CanFindNext(); },
    .execute = [](TEditor editor) { editor.Own()->FindNext(); }};

constinit const TTextCommand TPXRichEditReplaceDialog::Row{.needs = {enOwnEditor},
                                                           .caption = {PXMsg_Replace, "..."},
                                                           .hint =
                                                               PXMsg_BatchFindAndReplaceTextInYourDocument,
                                                           .execute = [](TEditor editor) {
                                                               // Keeps the matches visible behind the dialog, as in
                                                               // TPXRichEditFindDialog.
                                                               editor.Own()->SetHideSelection(false);
                                                               editor.Own()->ReplaceDialog();
                                                           }};

// The `visible` function makes the base hide the command when there is no suitable editor. Without
// it, the command would stay in sight and only be disabled.
constinit const TTextCommand TPXRichEditInsertLink::Row{
    .needs = {enOwnEditor, enWritable},
    .caption = {PXMsg_InsertLink, "..."},
    .hint = PXMsg_AddLinkToText,
    .visible = [](TEditor editor) { return editor.Own() != nullptr; },
    .attempt = InsertLink};

// Hidden when the editor doesn't allow objects, but only disabled when it is read-only.
constinit const TTextCommand TPXRichEditInsertImage::Row{.needs = {enOwnEditor, enWritable},
                                                         .caption = {PXMsg_InsertImage, "..."},
                                                         .hint =
                                                             PXMsg_BrowseForAnImageToInsertIntoYourDocument,
                                                         .visible = TakesObjects,
                                                         .attempt = InsertImage};

// Uses `execute`, not `attempt`, so it counts as completed whatever the user does in the dialog.
constinit const TTextCommand TPXRichEditInsertObjectDialog::Row{
    .needs = {enOwnEditor, enWritable},
    .caption = {PXMsg_InsertObject, "..."},
    .hint = PXMsg_InsertAnObjectIntoYourDocument,
    .visible = TakesObjects,
    .execute = [](TEditor editor) { editor.Own()->InsertObjectDialog(); }};

// The selection type must equal the set exactly: an object selected together with text doesn't
// match, and the command is disabled.
constinit const TTextCommand TPXRichEditObjectPropertiesDialog::Row{
    .needs = {enOwnEditor},
    .caption = {PXMsg_Properties, "..."},
    .hint = PXMsg_SpecifyAdvancedPropertiesForThisImage,
    .visible = TakesObjects,
    .enabled = [](TEditor editor) { return editor.Own()->SelectionType() == TPXSelectionTypes{slObject}; },
    .execute = [](TEditor editor) { editor.Own()->ObjectPropertiesDialog(); }};

}
