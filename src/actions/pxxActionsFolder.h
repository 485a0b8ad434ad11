// Ready-made commands for the grid that browses folders. Their rows are in commands/folder_commands.cpp.
#pragma once

#include "actions/commands/target_action.h"
#include "multiview/pxxFolderMView.h"

namespace pixolan {

enum TPXFolderNeed : uint8_t {
    fnRealFolder, // not the list of drives or devices, nor an archive
    fnSelectedFile
};
using TFolderCommand = TCommand<TPixolanFolderMView&, TPXFolderNeed>;

class TBasePXFolderMViewAction : public TTargetAction<TPixolanFolderMView, TPXFolderNeed> {
public:
    explicit TBasePXFolderMViewAction(QObject* owner = nullptr) : TTargetAction(OwnRow, owner) {}
    TPixolanFolderMView* PixolanFolderMView() const { return static_cast<TPixolanFolderMView*>(Bound()); }
    void SetPixolanFolderMView(TPixolanFolderMView* view) { BindTo(view); }

protected:
    TBasePXFolderMViewAction(const TRow& row, QObject* owner) : TTargetAction(row, owner) {}
    bool MeetsNeeds(TPixolanFolderMView& view) const override;

private:
    static constexpr TRow OwnRow{.needs = {fnSelectedFile}};
};

PX_ACTION(TPXFolderMViewCreateNewFolder, TBasePXFolderMViewAction);
PX_ACTION(TPXFolderMViewRefreshFileList, TBasePXFolderMViewAction);
PX_ACTION(TPXFolderMViewOpenParentFolder, TBasePXFolderMViewAction);
PX_ACTION(TPXFolderMViewDeleteSelectedFilesFromFolder, TBasePXFolderMViewAction);
PX_ACTION(TPXFolderMViewCopySelectedFilesToClipboard, TBasePXFolderMViewAction);
PX_ACTION(TPXFolderMViewCutSelectedFilesToClipboard, TBasePXFolderMViewAction);
PX_ACTION(TPXFolderMViewPasteFilesFromClipboard, TBasePXFolderMViewAction);

class TPXFolderMViewRenameSelectedFile : public TBasePXFolderMViewAction {
    PX_ACTION_ROW(TPXFolderMViewRenameSelectedFile, TBasePXFolderMViewAction);

    bool Run(TPixolanFolderMView& view) override;

public:
    bool InplaceEditing = true;
};

// Asks for a folder, and proposes the same one the next time.
class TPXFolderMViewTransferAction : public TBasePXFolderMViewAction {
protected:
    TPXFolderMViewTransferAction(const TRow& row, QObject* owner) : TBasePXFolderMViewAction(row, owner) {}
    bool Run(TPixolanFolderMView& view) override;

private:
    QString fLastDirectory;
};

PX_ACTION(TPXFolderMViewMoveSelectedFilesToFolder, TPXFolderMViewTransferAction);
PX_ACTION(TPXFolderMViewCopySelectedFilesToFolder, TPXFolderMViewTransferAction);

class TPXFolderMViewVerbAction : public TBasePXFolderMViewAction {
public:
    TShellExecuteVerb Verb() const { return fVerb; }
    // also changes caption and hint, unless the program has set a caption
    void SetVerb(TShellExecuteVerb verb);
    void UpdateLanguage() override;

protected:
    TPXFolderMViewVerbAction(const TRow& row, QObject* owner, TShellExecuteVerb verb);
    bool CanRun(TPixolanFolderMView& view) override;
    bool Run(TPixolanFolderMView& view) override;

private:
    bool IsForFolder() const { return fRow.needs.Has(fnRealFolder); }

    TShellExecuteVerb fVerb;
};

class TPXFolderMViewExecuteFolder : public TPXFolderMViewVerbAction {
public:
    explicit TPXFolderMViewExecuteFolder(QObject* owner = nullptr, TShellExecuteVerb verb = sevProperties)
        : TPXFolderMViewVerbAction(Row, owner, verb) {}

private:
    static const TRow Row;
};

class TPXFolderMViewExecuteSelectedFile : public TPXFolderMViewVerbAction {
public:
    explicit TPXFolderMViewExecuteSelectedFile(QObject* owner = nullptr, TShellExecuteVerb verb = sevDefault)
        : TPXFolderMViewVerbAction(Row, owner, verb) {}

private:
    static const TRow Row;
};

}
