// What a folder view lists, and how it follows the disk.
#include <QDir>
#include <QStorageInfo>

#include "bitmap/pxxShellThumbnails.h"
#include "foundation/desktop/folder_walk.h"
#include "io/formats/file_formats.h"
#include "multiview/grid/cell.h"
#include "multiview/pxxFolderMView.h"
#include "platform/files/native_names.h"

namespace pixolan {

struct TPixolanFolderMView::TListed {
    QString FileName;
    TPXSourceType Kind;
    int64_t Size = 0;
    double Created = 0;
    double Edited = 0;
    QString Caption;
};

namespace {

// Milliseconds from a change to the refresh, which takes all that follow it along.
constexpr int RefreshDelay = 300;

bool IsToken(const QString& folder, const char* token) {
    return folder.compare(QLatin1String(token), Qt::CaseInsensitive) == 0;
}

// Where desktops mount what is plugged in.
bool IsPluggedIn(const QStorageInfo& volume) {
    const QString root = volume.rootPath();
    return root.startsWith("/media/") || root.startsWith("/run/media/") || root.endsWith("/gvfs");
}

// An archive holds pictures and is none.
bool IsPictureName(const QString& fileName) {
    return CanReadFileExtension(fileName, false) && GetFileTypeByFileName(fileName) != ioPlugInArchive;
}

}

TPixolanFolderMView::TPixolanFolderMView(QWidget* parent) : TPixolanMView(parent) {
    SetStoreType(pxtThumb);
    SetDefaultBottomText(pxdtFilename);
    SetEnableMultiSelect(true);
    fSortOrder = pxsbFilenameWithoutPath;
    fRefreshTimer.SetInterval(RefreshDelay);
    fRefreshTimer.OnTimer = [this] { RefreshFileList(); };
    fWatch.OnNotify = [this](void*, TWatchAction, const QString&) { fRefreshTimer.SetEnabled(true); };
    fWatch.OnError = [this](void*, int, const QString&) { fRefreshTimer.SetEnabled(true); };
    fDragDrop.SetDropControl(this);
    fDragDrop.OnFileDrop = [this](int x, int y, const QStringList& files, TPXDropEffect& effect) {
        TakeDropped({x, y}, files, effect);
    };
}

TPixolanFolderMView::~TPixolanFolderMView() {
    Shut();
}

// ---- The folder ----

QString TPixolanFolderMView::NormalizeFolder(const QString& folder) {
    if (folder.isEmpty() || IsToken(folder, DrivesFolder) || IsToken(folder, ConnectedDevicesFolder))
        return {};
    return AddTrailingPathDelimiter(QDir::cleanPath(AbsoluteName(ResolveFolderToken(folder))));
}

void TPixolanFolderMView::SetFolder(const QString& folder) {
    const QString path = NormalizeFolder(folder), wanted = path.isEmpty() ? folder.toUpper() : path;
    if (std::exchange(fFolder, wanted) == wanted)
        return RefreshFileList();
    {
        const TControlScope lock = LockedUpdate();
        Clear();
        Watch();
        RefreshFileList();
    }
    CallBitmapChangeEvents(pxctFolderMView);
    Fire(OnFolderChanged, *this);
}

bool TPixolanFolderMView::CanOpenParentFolder() const {
    return HasRealFolder();
}

bool TPixolanFolderMView::OpenParentFolder() {
    if (!CanOpenParentFolder())
        return false;
    const QString left = fFolder == "/" ? fFolder : fFolder.chopped(1);
    SetFolder(fFolder == "/" ? DrivesFolder : ExtractFilePath(left));
    SelectFile(left);
    return true;
}

bool TPixolanFolderMView::OpenSubfolder(int idx) {
    if (GetImageType(idx) != pxftFolder)
        return false;
    SetFolder(ImageFileName(idx));
    return true;
}

void TPixolanFolderMView::DblClick(TMouseButton button, TShiftState shift, int x, int y) {
    if (button != mbLeft || !OpenSubfolder(ImageAtPos(x, y)))
        TPixolanMView::DblClick(button, shift, x, y);
}

void TPixolanFolderMView::KeyDown(uint16_t& key, uint32_t keyData, TShiftState shift) {
    TPixolanMView::KeyDown(key, keyData, shift);
    if (KeyInteract.Has(mkiMoveSelected) &&
        ((key == VK_RETURN && OpenSubfolder(SelectedImage())) || (key == VK_BACK && OpenParentFolder())))
        key = 0;
}

// ---- Listing ----

std::vector<TPixolanFolderMView::TListed> TPixolanFolderMView::ListFiles() const {
    const TPXFolderFilter filter = DecodeFolderFileTypes(fFileTypes, fMask);
    const QStringList extensions = filter.Extensions.toLower().remove(' ').split(',', Qt::SkipEmptyParts);
    TPXDirItems kinds{pxdiFiles};
    if (fShowFolders)
        kinds.Include(pxdiFolders);
    if (fShowHidden)
        kinds.Include(pxdiHidden);

    std::vector<TListed> listed;
    TPXDirContent content(fFolder + "*.*");
    while (const std::optional<QString> name = content.GetItem(kinds)) {
        const bool isPicture = IsPictureName(*name), isFilm = IsExplorerThumbnailFile(*name);
        if (!content.IsFolder() &&
            !((filter.AllowUnknown || isPicture || (isFilm && filter.IncludeVideos)) &&
              (extensions.isEmpty() || extensions.contains(GetFileExtLower(*name, false)))))
            continue;
        const TPXSourceType kind = content.IsFolder()    ? pxstFolderIcon
                                   : isPicture || isFilm ? pxstDefault
                                                         : pxstFileIcon;
        listed.push_back(
            {fFolder + *name, kind, content.FileSizeBytes(), content.CreateDate(), content.EditDate()});
    }
    return listed;
}

std::vector<TPixolanFolderMView::TListed> TPixolanFolderMView::ListVolumes() const {
    std::vector<TListed> listed;
    for (const QStorageInfo& volume : QStorageInfo::mountedVolumes()) {
        const bool isDisk = volume.isRoot() || volume.device().startsWith("/dev/") ||
                            volume.device().contains(':') || volume.device().startsWith("//");
        if (volume.isReady() && IsDirectoryPath(volume.rootPath()) &&
            (IsPluggedIn(volume) || (isDisk && fFolder == DrivesFolder)))
            listed.push_back(
                {.FileName = volume.rootPath(), .Kind = pxstDeviceIcon, .Caption = volume.displayName()});
    }
    return listed;
}

void TPixolanFolderMView::RefreshFileList() {
    fRefreshTimer.SetEnabled(false);
    const std::vector<TListed> listed = fFolder.isEmpty() ? std::vector<TListed>()
                                        : HasRealFolder() ? ListFiles()
                                                          : ListVolumes();
    QHash<QString, const TListed*> unseen;
    for (const TListed& each : listed)
        unseen.insert(each.FileName, &each);

    TPXCustomMultiBitmap& list = PXMBitmap();
    auto describe = [&](int idx, const TListed& file) {
        TPXImageInfo& info = *list.GetImageInfo(idx);
        info.Filename = file.FileName;
        info.SourceType = file.Kind;
        info.FileSize = file.Size;
        info.CreateDate = file.Created;
        info.EditDate = file.Edited;
        if (!file.Caption.isEmpty())
            info.BottomText = file.Caption;
    };
    const TControlScope lock = LockedUpdate();
    KeepingPlace([&] {
        for (int idx = ImageCount() - 1; idx >= 0; --idx) {
            const TPXImageInfo& info = *list.GetImageInfo(idx);
            if (const TListed* file = unseen.take(info.Filename); !file) {
                DeleteImage(idx);
            } else if (file->Size != info.FileSize || file->Edited != info.EditDate) {
                describe(idx, *file);
                ForgetFile(idx);
            }
        }
        for (const TListed& file : listed)
            if (unseen.remove(file.FileName))
                describe(list.AppendImage(), file);
        SortAgain();
    });
}

void TPixolanFolderMView::SortAgain() {
    Sort(fSortOrder, !fSortOptions.Has(pxsDescending), fSortOptions.Has(pxsCaseSensitive));
}

void TPixolanFolderMView::SetSortOrder(TPXPixolanMViewSortBy order) {
    fSortOrder = order;
    SortAgain();
}

void TPixolanFolderMView::SetSortOptions(TPXMSortOptions options) {
    fSortOptions = options;
    SortAgain();
}

void TPixolanFolderMView::SetAutoRefresh(bool refresh) {
    if (std::exchange(fAutoRefresh, refresh) != refresh)
        Watch();
}

void TPixolanFolderMView::Watch() {
    fWatch.Stop();
    fRefreshTimer.SetEnabled(false);
    if (fAutoRefresh && HasRealFolder())
        fWatch.Start(fFolder);
}

// ---- Names ----

QStringList TPixolanFolderMView::SelectedFilenames() {
    QStringList names;
    for (int idx : MultiSelectedImagesList())
        names << ImageFileName(idx);
    return names;
}

int TPixolanFolderMView::FilenameToIndex(const QString& fileName) {
    for (int idx = 0; idx < ImageCount(); ++idx)
        if (ImageFileName(idx) == fileName)
            return idx;
    return -1;
}

void TPixolanFolderMView::SelectFile(const QString& fileName) {
    SetSelectedImage(FilenameToIndex(fileName));
    ScrollIntoView(SelectedImage());
}

}
