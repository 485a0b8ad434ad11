// What a folder view lists, and how it follows the disk.
#include <QApplication>
#include <QDir>

#include "bitmap/pxxShellThumbnails.h"
#include "foundation/desktop/file_names.h"
#include "foundation/desktop/folder_walk.h"
#include "foundation/pxwords.h"
#include "io/archives/archive_folders.h"
#include "io/formats/file_formats.h"
#include "io/formats/unnamed_pictures.h"
#include "io/formats/video_masks.h"
#include "multiview/grid/cell.h"
#include "multiview/pxxFolderMView.h"
#include "platform/engines/svg_engine.h"
#include "platform/files/disk_answers.h"
#include "platform/files/native_names.h"

namespace pixolan {

struct TPixolanFolderMView::TListed {
    QString FileName;
    TPXSourceType Kind;
    bool IsFolder = false; // false for an archive that is shown as one
    int64_t Size = 0;
    double Created = 0;
    double Edited = 0;
    QString Caption;

    void Describe(TPXImageInfo& info) const;
};

void TPixolanFolderMView::TListed::Describe(TPXImageInfo& info) const {
    info.Filename = FileName;
    info.SourceType = Kind;
    info.IsArchive = Kind == pxstFolderIcon && !IsFolder;
    info.FileSize = Size;
    // For the disk, a copy was created when it was copied, and a saved picture when it was saved. Both
    // keep their place among photographs, which are sorted by when they were taken.
    const double created = std::min(Created, Edited);
    info.CreateDate = info.CreateDate == 0 ? created : std::min(info.CreateDate, created);
    info.EditDate = Edited;
    if (!Caption.isEmpty())
        info.BottomText = Caption;
}

namespace {

// Milliseconds from a change to the refresh, which covers all changes in between.
constexpr int RefreshDelay = 300;
// Milliseconds between two checks of a folder that can't be watched because other programs watch too many.
// One millisecond is added for each file, as checking 20,000 files blocks the window for a moment.
constexpr int LookInterval = 3000;

bool IsToken(const QString& folder, const char* token) {
    return folder.compare(QLatin1String(token), Qt::CaseInsensitive) == 0;
}

// Whether the volume is mounted where desktops mount removable drives.
bool IsPluggedIn(const QStorageInfo& volume) {
    const QString root = volume.rootPath();
    return root.startsWith("/media/") || root.startsWith("/run/media/") || root.endsWith("/gvfs");
}

// Decides which entries of a folder are listed, and as which kind. Files are given with their path.
class TFileFilter {
public:
    TFileFilter(TPXFolderFileTypes types, const QString& mask, bool showFolders)
        : fFilter(DecodeFolderFileTypes(types, mask)),
          fExtensions(fFilter.Extensions.toLower().remove(' ').split(',', Qt::SkipEmptyParts)),
          fShowFolders(showFolders) {}

    std::optional<TPXSourceType> KindOf(const QString& name, bool isFolder) {
        const bool isArchive = !isFolder && IsArchiveName(name);
        if (isFolder || (isArchive && fShowFolders))
            return fShowFolders ? std::optional(pxstFolderIcon) : std::nullopt;
        if (!fExtensions.isEmpty() && !fExtensions.contains(GetFileExtLower(name, false)))
            return std::nullopt;
        // An archive may contain pictures, but isn't one.
        const bool isPicture = !isArchive && (CanReadFileExtension(name, false) || fUnnamed.Has(name));
        const bool isFilm = FileNameMatchesExtMask(name, VideoMasks()) || IsExplorerThumbnailFile(name);
        if (!(fFilter.AllowUnknown || isPicture || (isFilm && fFilter.IncludeVideos)))
            return std::nullopt;
        return isPicture || isFilm ? pxstDefault : pxstFileIcon;
    }

private:
    TPXFolderFilter fFilter;
    QStringList fExtensions;
    bool fShowFolders;
    TUnnamedPictures fUnnamed;
};

}

TPixolanFolderMView::TPixolanFolderMView(QWidget* parent) : TPixolanMView(parent) {
    SetStoreType(pxtThumb);
    SetDefaultBottomText(pxdtFilename);
    SetEnableMultiSelect(true);
    fSortOrder = pxsbFilenameWithoutPath;
    fRefreshTimer.SetInterval(RefreshDelay);
    fRefreshTimer.OnTimer = [this] {
        if (!fWatch.Running())
            Watch();
        ShowFiles(false);
    };
    fWatch.OnNotify = [this](void*, TWatchAction, const QString& fileName) {
        if (fIsInArchive && fileName != fSource.Name) // another file beside the archive
            return;
        if (fIsInArchive) // an archive must be complete, so each change restarts the wait
            fRefreshTimer.SetEnabled(false);
        fRefreshTimer.SetEnabled(true);
    };
    fWatch.OnError = [this](void*, int code, const QString&) {
        if (code != TFolderMonitor::EventsLost)
            fWatch.Stop(); // another folder may replace this one
        fRefreshTimer.SetEnabled(true);
    };
    // The system doesn't report what other computers change on a network share. A view that is hidden, as in
    // full screen, isn't told that its window is activated.
    connect(qApp, &QGuiApplication::applicationStateChanged, this, [this](Qt::ApplicationState state) {
        if (state == Qt::ApplicationActive && fAutoRefresh && HasChanged(fSource))
            fRefreshTimer.SetEnabled(true);
    });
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
    const std::optional<TArchivePath> archive = SplitArchivePath(path, true);
    fIsInArchive = archive.has_value();
    fSource = {.Name = archive ? archive->ArchiveFile : path};
    const bool entersArchive = fIsInArchive && IsArchiveName(path.chopped(1)) && !fFolder.startsWith(wanted);
    if (std::exchange(fFolder, wanted) == wanted)
        return RefreshFileList();
    {
        const TControlScope lock = LockedUpdate();
        Clear();
        Watch();
        ShowFiles(entersArchive);
    }
    CallBitmapChangeEvents(pxctFolderMView);
    Fire(OnFolderChanged, *this);
}

bool TPixolanFolderMView::CanOpenParentFolder() const {
    return fIsInArchive || HasRealFolder();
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

std::vector<TPixolanFolderMView::TListed> TPixolanFolderMView::ListFiles(QString& fault) const {
    TFileFilter filter(fFileTypes, fMask, fShowFolders);
    TPXDirItems kinds{pxdiFiles};
    if (fShowFolders)
        kinds.Include(pxdiFolders);
    if (fShowHidden)
        kinds.Include(pxdiHidden);

    std::vector<TListed> listed;
    TPXDirContent content(fFolder + "*.*");
    while (const std::optional<QString> name = content.GetItem(kinds))
        if (const auto kind = filter.KindOf(fFolder + *name, content.IsFolder()))
            listed.push_back({fFolder + *name, *kind, content.IsFolder(), content.FileSizeBytes(),
                              content.CreateDate(), content.EditDate()});
    if (const QFileInfo folder(fFolder);
        listed.empty() && DiskAnswers(fFolder) && folder.exists() && !folder.isReadable())
        fault = LookupMsgWord(PXMsg_YouMayNotLookIntoThisFolder);
    return listed;
}

std::vector<TPixolanFolderMView::TListed> TPixolanFolderMView::ListMembers(bool unlocks, QString& fault) {
    TFileFilter filter(fFileTypes, fMask, fShowFolders);
    const QPointer<QObject> alive(this);
    std::vector<TArchiveMember> members;
    try {
        members = ListArchiveFolder(fFolder, unlocks);
    } catch (const EPlatformError& error) {
        fault = error.Text();
    }
    // The view may have been destroyed while the user was asked for a password.
    if (!alive)
        throw EControlDestroyed();
    std::vector<TListed> listed;
    for (const TArchiveMember& member : members) {
        const bool isFolder = member.Kind == TArchiveMember::Folder;
        const auto kind = filter.KindOf(fFolder + member.Path, isFolder);
        // Archives from a Mac have an extra folder with data that only macOS uses.
        const bool isHidden = member.Path.startsWith('.') || member.Path == "__MACOSX";
        if (kind && (fShowHidden || !isHidden))
            listed.push_back({fFolder + member.Path, *kind, isFolder, std::max<int64_t>(member.Size, 0),
                              DateTimeToDays(member.Created), DateTimeToDays(member.Modified)});
    }
    return listed;
}

std::vector<TPixolanFolderMView::TListed> TPixolanFolderMView::ListVolumes() const {
    std::vector<TListed> listed;
    for (const QStorageInfo& volume : MountedVolumes()) {
        const bool isDisk = volume.isRoot() || volume.device().startsWith("/dev/") ||
                            volume.device().contains(':') || volume.device().startsWith("//");
        if (volume.isReady() && IsDirectoryPath(volume.rootPath()) &&
            (IsPluggedIn(volume) || (isDisk && fFolder == DrivesFolder)))
            listed.push_back(
                {.FileName = volume.rootPath(), .Kind = pxstDeviceIcon, .Caption = volume.displayName()});
    }
    return listed;
}

void TPixolanFolderMView::ShowFiles(bool unlocks) {
    fSource = StampOf(fSource.Name);
    // A folder that has disappeared, for example with its memory card, may come back.
    const bool isGone = !fSource.Name.isEmpty() && !fSource.Modified.isValid();
    fRefreshTimer.SetInterval(isGone || fWatch.Running() ? RefreshDelay : LookInterval + ImageCount());
    fRefreshTimer.SetEnabled(fAutoRefresh && (isGone || (HasRealFolder() && !fWatch.Running())));
    const QString folder = fFolder;
    QString fault;
    const std::vector<TListed> listed = fFolder.isEmpty() || isGone ? std::vector<TListed>()
                                        : fIsInArchive              ? ListMembers(unlocks, fault)
                                        : HasRealFolder()           ? ListFiles(fault)
                                                                    : ListVolumes();
    // The user may have opened another folder when asked for a password.
    if (fFolder != folder)
        return;
    fFolderFault = fault;
    // The engine for drawings starts while the grid is being filled.
    const auto isDrawing = [](const TListed& each) { return FileHasExt(each.FileName, ".svg"); };
    if (const auto drawings = std::ranges::count_if(listed, isDrawing);
        drawings > 0 && IsEngineAvailable<ISvgEngine>())
        Engine<ISvgEngine>().Expect(size_t(drawings));
    // The handler of a change may also open another folder, or refresh this one. Then only the latest listing
    // counts.
    TPXCustomMultiBitmap& list = PXMBitmap();
    const auto isLatest = [&, listing = ++fListings] {
        return fListings == listing && &PXMBitmap() == &list;
    };
    QHash<QString, const TListed*> unseen;
    for (const TListed& each : listed)
        unseen.insert(each.FileName, &each);

    const TControlScope lock = LockedUpdate();
    KeepingPlace([&] {
        std::vector<TCellRef> cells;
        for (int idx = ImageCount() - 1; idx >= 0; --idx)
            cells.push_back(CellAt(idx));
        for (const TCellRef& cell : cells) {
            const int idx = isLatest() ? IndexOf(cell) : -1;
            if (idx < 0)
                continue;
            TPXImageInfo& info = *list.GetImageInfo(idx);
            if (const TListed* file = unseen.take(info.Filename); !file) {
                // An edited picture is kept, as its disk may only be disconnected for a moment.
                if (!IsEdited(idx) || info.Filename.isEmpty())
                    DeleteImage(idx);
            } else if (file->Size != info.FileSize || file->Edited != info.EditDate ||
                       (fIsInArchive && GetImageType(idx) == pxftFile)) { // its password may be known by now
                file->Describe(info);
                ForgetFile(idx);
            }
        }
        for (const TListed& file : listed)
            if (isLatest() && unseen.remove(file.FileName)) {
                const TControlScope complete = list.Filling(); // so that handlers get a complete entry
                file.Describe(*list.GetImageInfo(list.AppendImage()));
            }
        if (isLatest())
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

bool TPixolanFolderMView::HasNoticed(int idx, const TFileStamp& file) {
    return fIsInArchive ? fSource == file
                        : PXMBitmap().GetImageInfo(idx)->EditDate == DateTimeToDays(file.Modified);
}

void TPixolanFolderMView::RefreshFileList() {
    Watch(); // again, as not every disk reports that the folder was replaced
    ShowFiles(false);
}

void TPixolanFolderMView::Watch() {
    fWatch.Stop();
    fRefreshTimer.SetEnabled(false);
    if (fAutoRefresh && !fSource.Name.isEmpty())
        fWatch.Start(fIsInArchive ? ExtractFilePath(fSource.Name) : fFolder);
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
    const int idx = FilenameToIndex(fileName);
    Select({idx}, idx, ByItself);
    ScrollIntoView(SelectedImage());
}

}
