// The grid that browses folders.
//
//   listing, refreshing, going up and down   folders/folder_listing.cpp
//   what is done to files                    folders/folder_commands.cpp
//   opening, printing, properties            dialogs/files/folder_verbs.cpp
#pragma once

#include "foundation/desktop/folder_watch.h"
#include "foundation/desktop/folders.h"
#include "multiview/pxmview.h"
#include "viewer/input/file_drag_drop.h"

namespace pixolan {

// In place of a folder: the mounted volumes, and those of them that were plugged in.
inline constexpr char DrivesFolder[] = "PXF_DRIVES_FOLDER";
inline constexpr char ConnectedDevicesFolder[] = "PXF_CONNECTED_DEVICES";

// A double click or Return opens a subfolder or an archive, Backspace the parent. What stands in an archive
// is only looked at: no command changes it. Commands tell the user what goes wrong, and answer true when all
// was done.
class TPixolanFolderMView : public TPixolanMView {
public:
    explicit TPixolanFolderMView(QWidget* parent = nullptr);
    ~TPixolanFolderMView() override;

    // ---- What is listed -----------------------------------------------------------------------------------

    // A path from the root on with a delimiter at its end, or one of the two tokens above; empty for nothing.
    const QString& Folder() const { return fFolder; }
    // Takes relative paths and the tokens of folders.h too. A folder that can't be read shows as empty.
    void SetFolder(const QString& folder);
    // The path of a folder or token; empty for the two that have none.
    static QString NormalizeFolder(const QString& folder);
    std::function<void(TPixolanFolderMView&)> OnFolderChanged;
    // Whether it is an archive, or a folder in one.
    bool IsInArchive() const { return fIsInArchive; }
    // False there, for the two tokens, and for nothing.
    bool HasRealFolder() const { return !fIsInArchive && !NormalizeFolder(fFolder).isEmpty(); }
    bool CanOpenParentFolder() const;
    // Selects the folder that was left. Above the root stand the drives.
    bool OpenParentFolder();

    TPXFolderFileTypes FileTypes() const { return fFileTypes; }
    void SetFileTypes(TPXFolderFileTypes types) { SetListed(fFileTypes, types); }
    const QString& FileTypesMask() const { return fMask; } // for pxfCustom: "*.jpg;*.png"
    void SetFileTypesMask(const QString& mask) { SetListed(fMask, mask); }
    bool ShowFolders() const { return fShowFolders; }
    void SetShowFolders(bool show) { SetListed(fShowFolders, show); }
    bool ShowHiddenFiles() const { return fShowHidden; }
    void SetShowHiddenFiles(bool show) { SetListed(fShowHidden, show); }
    void SetSortOrder(TPXPixolanMViewSortBy order);
    void SetSortOptions(TPXMSortOptions options);

    // Entries that are still there keep their thumbnails, the selection and their place in the window.
    void RefreshFileList() { ShowFiles(false); }
    bool AutoRefresh() const { return fAutoRefresh; }
    void SetAutoRefresh(bool refresh);

    QString SelectedFilename() { return ImageFileName(SelectedImage()); }
    QStringList SelectedFilenames();
    int FilenameToIndex(const QString& fileName);

    // ---- Commands -----------------------------------------------------------------------------------------

    static constexpr int SelectedFile = -999;
    bool ExecuteFile(int idx = SelectedFile, TShellExecuteVerb verb = sevDefault);
    bool ExecuteFolder(TShellExecuteVerb verb = sevDefault);

    bool MoveSelectedFilesToFolder(const QString& destFolder);
    bool CopySelectedFilesToFolder(const QString& destFolder);
    // Asks, and moves them to the wastebasket.
    bool DeleteSelectedFilesFromFolder();
    // A command has given a file, or a folder, another name or place; an empty one: has deleted it. The
    // attached viewer knows; others that show its picture hear of it by `FollowMovedFile`.
    std::function<void(TPixolanFolderMView&, const QString& oldName, const QString& newName)> OnFileMoved;
    // These two raise EPXException when nothing is selected.
    void CopySelectedFilesToClipboard();
    void CutSelectedFilesToClipboard();
    bool CanPasteFilesFromClipboard() const;
    bool PasteFilesFromClipboard();
    // Returns when the user has typed the name, over the cell or into a dialog.
    bool RenameFile(bool inplaceEditing = true);
    bool RenameFile(int idx, const QString& newName);
    // With `promptForName` the name is only a proposal.
    bool CreateNewFolder(const QString& folderName, bool promptForName);

    // Dragging the selected files to other programs and into subfolders, and files of others into the folder.
    bool AllowDrag = false;
    bool AllowDrop() const { return fDragDrop.EnableDropping(); }
    void SetAllowDrop(bool allow) { fDragDrop.SetEnableDropping(allow); }

protected:
    void DblClick(TMouseButton button, TShiftState shift, int x, int y) override;
    void KeyDown(uint16_t& key, uint32_t keyData, TShiftState shift) override;
    void DragSelection() override;

private:
    struct TListed;

    template <typename T>
    void SetListed(T& member, const T& value) {
        if (std::exchange(member, value) != value)
            RefreshFileList();
    }
    void ShowFiles(bool unlocks);
    std::vector<TListed> ListFiles() const;
    std::vector<TListed> ListMembers(bool unlocks);
    std::vector<TListed> ListVolumes() const;
    void SortAgain();
    void Watch();
    bool OpenSubfolder(int idx);
    // Refreshes after a command whose dialogs may have outlived the view, and passes its result on.
    bool Refreshed(const std::function<bool()>& command);
    QStringList FilesToWorkOn();
    bool Rename(const QString& path, const QString& newName);
    void FileMoved(const QString& oldName, const QString& newName);
    bool KeepingFilesApart(const std::function<bool()>& bring);
    bool BringFiles(const QStringList& files, const QString& folder, bool move);
    void TakeDropped(TPoint place, const QStringList& files, TPXDropEffect& effect);
    void SelectFile(const QString& fileName);
    std::optional<QString> AskNameInPlace(int idx, const QString& name);

    QString fFolder;
    bool fIsInArchive = false;
    int fListings = 0; // since it was made
    TPXFolderFileTypes fFileTypes = pxfAllImages;
    QString fMask;
    bool fShowFolders = true;
    bool fShowHidden = false;
    bool fAutoRefresh = false;
    TPXFolderWatch fWatch;
    TTimer fRefreshTimer;
    TPXFileDragDrop fDragDrop;
};

}
