// The folder view does the work itself, and reports errors to the user.
#include "actions/commands/action_list.h"
#include "actions/commands/prompts.h"
#include "actions/pxxActionsFolder.h"
#include "foundation/desktop/dialogs.h"
#include "foundation/pxsettings.h"

namespace pixolan {

namespace {

enum TTransfer : uint8_t { Copying, Moving };

void PutOnClipboard(TPixolanFolderMView& view, TTransfer transfer) {
    try {
        transfer == Moving ? view.CutSelectedFilesToClipboard() : view.CopySelectedFilesToClipboard();
    } catch (const std::exception&) {
        TellFailure(LookupMsgWord(transfer == Moving ? PXMsg_UnableToCutYourSelectionToTheClipboard
                                                     : PXMsg_UnableToCopyYourSelectionToTheClipboard));
    }
}

bool CanPasteFiles(TPixolanFolderMView& view) {
    static constexpr char question = 0;
    return TActionList::Instance().OncePerClipboard(&question, 0,
                                                    [&] { return view.CanPasteFilesFromClipboard(); });
}

QString VerbCaption(TShellExecuteVerb verb, bool forFolder) {
    const bool english = PXGlobalSettings().MsgLanguage_IsEnglish();
    if (english && forFolder)
        return verb == sevExplore      ? "Open in new window..."
               : verb == sevProperties ? "Folder Properties..."
                                       : "Open Folder...";
    if (verb == sevProperties)
        return english ? "File Properties..." : LookupMsgWord(PXMsg_Properties) + "...";
    if (verb == sevEdit)
        return english ? "Open in Editor..." : LookupMsgWord(PXMsg_Edit) + "...";
    if (verb == sevPrint)
        return english ? "Print File" : LookupMsgWord(PXMsg_Print);
    return english && verb == sevExplore ? "Open Folder..." : LookupMsgWord(PXMsg_OpenFile) + "...";
}

QString VerbHint(TShellExecuteVerb verb, bool forFolder) {
    if (!forFolder && (verb == sevDefault || verb == sevOpen))
        return LookupMsgWord(PXMsg_OpenTheSelectedFileInTheDefaultViewer);
    if (!PXGlobalSettings().MsgLanguage_IsEnglish())
        return {};
    if (forFolder)
        return verb == sevProperties ? "Display properties for the folder"
                                     : "Open the folder in a new window";
    return verb == sevEdit      ? "Open the selected file in the default editor"
           : verb == sevExplore ? "Open the selected folder in a new window"
           : verb == sevPrint   ? "Print the selected file"
                                : "Display properties for the selected file";
}

}

bool TBasePXFolderMViewAction::MeetsNeeds(TPixolanFolderMView& view) const {
    return !view.Folder().isEmpty() && (!fRow.needs.Has(fnRealFolder) || view.HasRealFolder()) &&
           (!fRow.needs.Has(fnSelectedFile) || !view.SelectedFilename().isEmpty());
}

constinit const TFolderCommand TPXFolderMViewCreateNewFolder::Row{
    .image = 109,
    .needs = {fnRealFolder},
    .caption = {PXMsg_CreateFolder, "..."},
    .hint = PXMsg_CreateANewFolderAtTheCurrentLocation,
    .execute = [](TPixolanFolderMView& view) {
        if (!view.Folder().isEmpty())
            view.CreateNewFolder({}, true);
    }};

constinit const TFolderCommand TPXFolderMViewRefreshFileList::Row{
    .image = 99,
    .shortcut = "F5",
    .caption = PXMsg_Refresh,
    .hint = PXMsg_RefreshTheFileListing,
    .execute = [](TPixolanFolderMView& view) { view.RefreshFileList(); }};

constinit const TFolderCommand TPXFolderMViewOpenParentFolder::Row{
    .image = 101,
    .caption = PXMsg_GoUp,
    .hint = PXMsg_OpenTheParentOfTheCurrentFolder,
    .enabled = [](TPixolanFolderMView& view) { return view.CanOpenParentFolder(); },
    .execute = [](TPixolanFolderMView& view) { view.OpenParentFolder(); }};

constinit const TFolderCommand TPXFolderMViewPasteFilesFromClipboard::Row{
    .image = 106,
    .shortcut = "Ctrl+V",
    .needs = {fnRealFolder},
    .caption = PXMsg_PasteFilesFromClipboard,
    .hint = PXMsg_PasteFilesFromTheClipboardToThisFolder,
    .enabled = CanPasteFiles,
    .execute = [](TPixolanFolderMView& view) { view.PasteFilesFromClipboard(); }};

constinit const TFolderCommand TPXFolderMViewDeleteSelectedFilesFromFolder::Row{
    .image = 104,
    .shortcut = "Ctrl+Del",
    .needs = {fnRealFolder, fnSelectedFile},
    .caption = PXMsg_DeleteFiles,
    .hint = PXMsg_DeleteTheSelectedFilesFromTheFolder,
    .execute = [](TPixolanFolderMView& view) { view.DeleteSelectedFilesFromFolder(); }};

constinit const TFolderCommand TPXFolderMViewCopySelectedFilesToClipboard::Row{
    .image = 105,
    .shortcut = "Ctrl+C",
    .needs = {fnRealFolder, fnSelectedFile},
    .caption = PXMsg_CopyFilesToClipboard,
    .hint = PXMsg_CopyTheSelectedFilesToTheClipboard,
    .execute = [](TPixolanFolderMView& view) { PutOnClipboard(view, Copying); }};

constinit const TFolderCommand TPXFolderMViewCutSelectedFilesToClipboard::Row{
    .image = 105,
    .shortcut = "Ctrl+X",
    .needs = {fnRealFolder, fnSelectedFile},
    .caption = PXMsg_CutFilesToClipboard,
    .hint = PXMsg_CutTheSelectedFilesToTheClipboard,
    .execute = [](TPixolanFolderMView& view) { PutOnClipboard(view, Moving); }};

constinit const TFolderCommand TPXFolderMViewRenameSelectedFile::Row{
    .image = 107,
    .needs = {fnRealFolder, fnSelectedFile},
    .caption = {PXMsg_RenameFile, "..."},
    .hint = PXMsg_SpecifyANewNameForTheSelectedFile};

bool TPXFolderMViewRenameSelectedFile::Run(TPixolanFolderMView& view) {
    return view.RenameFile(InplaceEditing);
}

bool TPXFolderMViewTransferAction::Run(TPixolanFolderMView& view) {
    const bool moves = fRow.value == Moving;
    const QString title =
        LookupMsgWord(moves ? PXMsg_WhereDoYouWantToMoveTheseFiles : PXMsg_WhereDoYouWantToCopyTheseFiles);
    if (fLastDirectory.isEmpty())
        fLastDirectory = view.Folder();
    QString folder = fLastDirectory;
    if (Guarded(view, [&] { return BrowseForFolder(title, folder); })) {
        fLastDirectory = folder;
        moves ? view.MoveSelectedFilesToFolder(folder) : view.CopySelectedFilesToFolder(folder);
    }
    return true;
}

constinit const TFolderCommand TPXFolderMViewMoveSelectedFilesToFolder::Row{
    .image = 102,
    .needs = {fnRealFolder, fnSelectedFile},
    .caption = {PXMsg_MoveFiles, "..."},
    .hint = PXMsg_MoveTheSelectedFilesToANewFolder,
    .value = Moving};

constinit const TFolderCommand TPXFolderMViewCopySelectedFilesToFolder::Row{
    .image = 103,
    .needs = {fnRealFolder, fnSelectedFile},
    .caption = {PXMsg_CopyFiles, "..."},
    .hint = PXMsg_CopyTheSelectedFilesToANewFolder,
    .value = Copying};

// ---- Opening, printing, properties ------------------------------------------------------------------------

TPXFolderMViewVerbAction::TPXFolderMViewVerbAction(const TRow& row, QObject* owner, TShellExecuteVerb verb)
    : TBasePXFolderMViewAction(row, owner), fVerb(verb) {
    TPXFolderMViewVerbAction::UpdateLanguage();
}

void TPXFolderMViewVerbAction::SetVerb(TShellExecuteVerb verb) {
    if (Caption() == VerbCaption(std::exchange(fVerb, verb), IsForFolder()))
        UpdateLanguage();
}

void TPXFolderMViewVerbAction::UpdateLanguage() {
    SetCaption(VerbCaption(fVerb, IsForFolder()));
    SetHint(VerbHint(fVerb, IsForFolder()));
}

bool TPXFolderMViewVerbAction::CanRun(TPixolanFolderMView& view) {
    if (IsForFolder())
        return true;
    const bool isFolder = view.GetImageType(view.SelectedImage()) == pxftFolder;
    // Other programs can't open files in an archive.
    if (view.IsInArchive())
        return fVerb == (isFolder ? sevDefault : sevPrint);
    return fVerb == sevExplore ? isFolder : !(isFolder && (fVerb == sevEdit || fVerb == sevPrint));
}

bool TPXFolderMViewVerbAction::Run(TPixolanFolderMView& view) {
    IsForFolder() ? view.ExecuteFolder(fVerb) : view.ExecuteFile(TPixolanFolderMView::SelectedFile, fVerb);
    return true;
}

constinit const TFolderCommand TPXFolderMViewExecuteFolder::Row{.image = 211, .needs = {fnRealFolder}};

constinit const TFolderCommand TPXFolderMViewExecuteSelectedFile::Row{.image = 100,
                                                                      .needs = {fnSelectedFile}};

}
