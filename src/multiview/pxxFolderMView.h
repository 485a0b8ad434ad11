// The grid that browses folders.
//
//   listing, refreshing, going up and down   folders/folder_listing.cpp
//   copying, moving, deleting, renaming      folders/folder_commands.cpp
//   opening, printing, properties            dialogs/files/folder_verbs.cpp
#pragma once

#include "foundation/desktop/file_stamp.h"
#include "foundation/desktop/folder_watch.h"
#include "foundation/desktop/folders.h"
#include "multiview/pxmview.h"
#include "viewer/input/file_drag_drop.h"

namespace pixolan {

// Special folders: all mounted volumes, and only those that were plugged in.
inline constexpr char DrivesFolder[] = "PXF_DRIVES_FOLDER";
inline constexpr char ConnectedDevicesFolder[] = "PXF_CONNECTED_DEVICES";

// A double click or Return opens a subfolder or an archive, Backspace the parent. The contents of archives
// are read-only for all commands. Commands report errors to the user, and return true if everything was done.
class TPixolanFolderMView : public TPixolanMView {
public:
    explicit TPixolanFolderMView(QWidget* parent = nullptr);
    ~TPixolanFolderMView() override;

    // ---- What is listed -----------------------------------------------------------------------------------

    // An absolute path with a delimiter at its end, or one of the two tokens above. Empty if nothing is
    // listed.
    const QString& Folder() const { return fFolder; }
    // Also accepts relative paths and the tokens of folders.h. A folder that can't be read is shown as empty.
    void SetFolder(const QString& folder);
    // Says why the folder can't be read; otherwise empty.
    const QString& FolderFault() const { return fFolderFault; }
    // Returns the path of a folder or token; empty for the two tokens above.
    static QString NormalizeFolder(const QString& folder);
    std::function<void(TPixolanFolderMView&)> OnFolderChanged;
    // Whether the folder is an archive, or in one.
    bool IsInArchive() const { return fIsInArchive; }
    // False in an archive, for the two tokens, and if nothing is listed.
    bool HasRealFolder() const { return !fIsInArchive && !NormalizeFolder(fFolder).isEmpty(); }
    bool CanOpenParentFolder() const;
    // Opens the parent and selects the folder that was left. The parent of the root is the list of drives.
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

    // Entries whose files still exist keep their thumbnails, their selection and their place in the window.
    void RefreshFileList();
    bool AutoRefresh() const { return fAutoRefresh; }
    void SetAutoRefresh(bool refresh);
    // Whether the entry describes its file, or the archive that it is in, as the stamp does.
    bool HasNoticed(int idx, const TFileStamp& file);

    QString SelectedFilename() { return ImageFileName(SelectedImage()); }
    QStringList SelectedFilenames();
    int FilenameToIndex(const QString& fileName);

    // ---- Commands -----------------------------------------------------------------------------------------

    static constexpr int SelectedFile = -999;
    bool ExecuteFile(int idx = SelectedFile, TShellExecuteVerb verb = sevDefault);
    bool ExecuteFolder(TShellExecuteVerb verb = sevDefault);

    bool MoveSelectedFilesToFolder(const QString& destFolder);
    bool CopySelectedFilesToFolder(const QString& destFolder);
    // Asks the user, and moves the files to the wastebasket.
    bool DeleteSelectedFilesFromFolder();
    // Called when a command has renamed or moved a file or a folder, or has deleted it, for which `newName`
    // is empty. The attached viewer already knows; call `FollowMovedFile` for other viewers that show the
    // picture.
    std::function<void(TPixolanFolderMView&, const QString& oldName, const QString& newName)> OnFileMoved;
    // These two raise EPXException if nothing is selected.
    void CopySelectedFilesToClipboard();
    void CutSelectedFilesToClipboard();
    bool CanPasteFilesFromClipboard() const;
    bool PasteFilesFromClipboard();
    // Returns when the user has typed the name, either over the cell or in a dialog.
    bool RenameFile(bool inplaceEditing = true);
    bool RenameFile(int idx, const QString& newName);
    // With `promptForName` the name is only a proposal.
    bool CreateNewFolder(const QString& folderName, bool promptForName);

    // Dragging the selected files to other programs and into subfolders, and dropping other programs' files
    // into the folder.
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
    std::vector<TListed> ListFiles(QString& fault) const;
    std::vector<TListed> ListMembers(bool unlocks, QString& fault);
    std::vector<TListed> ListVolumes() const;
    void SortAgain();
    void Watch();
    bool OpenSubfolder(int idx);
    // Runs a command, and refreshes the list unless the view was destroyed during a dialog. Returns the
    // command's result.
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
    QString fFolderFault;
    bool fIsInArchive = false;
    TFileStamp fSource; // the folder on the disk, or the archive that it is in, as it was when it was listed
    int fListings = 0;  // number of listings so far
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
