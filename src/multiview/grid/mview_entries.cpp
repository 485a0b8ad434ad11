// A thumbnail view and the entries of its list.
#include "foundation/desktop/dialogs.h"
#include "foundation/tasks/occupancy.h"
#include "io/archives/archive_paths.h"
#include "io/formats/file_formats.h"
#include "io/formats/unnamed_pictures.h"
#include "io/picture/image_index.h"
#include "io/pxmio.h"
#include "multiview/grid/cell.h"
#include "multiview/loading/thumbnail_loader.h"
#include "multiview/pxmview.h"
#include "platform/text/text.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// Milliseconds for which the same cells must be visible before thumbnails stored by cameras are replaced by
// true ones.
static constexpr int RestTime = 300;

TPXCustomMView::TPXCustomMView(QWidget* parent)
    : TPXView(parent), fOwnList(std::make_unique<TPXMultiBitmap>()), fList(fOwnList.get()),
      fReader(std::make_unique<TEntryReader>()), fLoader(std::make_unique<TThumbnailLoader>(Number())) {
    fList->SetOwner(this);
    fBackground = clWindow;
    fBackBuffer = std::make_unique<TPXBitmap>();
    fBackBuffer->SetLocation(pxTBitmap); // gives it a canvas
    MouseWheelParams.Action = pxmwVScroll;
    MouseWheelParamsAlt.Action = pxmwZoom;
    const int side = RoundCoordinate(fThumbSize.Width * GetControlDPIScale(this));
    fThumbSize = {side, side};
    for (TFont& font : fFonts) {
        font = GetScaledDialogFont(this);
        font.OnChange = [this] { FontsChanged(); };
    }
    fWorkTimer.SetInterval(1);
    fWorkTimer.OnTimer = [this] { MakeThumbnailsHere(); };
    fRestTimer.SetInterval(RestTime);
    fRestTimer.OnTimer = [this] {
        fRestTimer.SetEnabled(false);
        fIsResting = true;
        RequestThumbnails();
    };
    fViewerTimer.SetInterval(1);
    fViewerTimer.OnTimer = [this] {
        fViewerTimer.SetEnabled(false);
        UpdateAttachedPixolanView(false);
    };
    FontsChanged();
}

TPXCustomMView::~TPXCustomMView() {
    Shut();
}

void TPXCustomMView::Shut() {
    if (std::exchange(fShut, true))
        return;
    EndBitmapChangeEvents();
    SetAttachedPixolanView(nullptr);
    FreeAfterUse(std::exchange(fMIO, nullptr));
    LetListGo();
}

// ---- The list ----

void TPXCustomMView::LetListGo() {
    fList->SetOwner(nullptr);
    for (int idx = 0; idx < ImageCount(); ++idx)
        fList->GetImageInfo(idx)->Cell.reset();
    fMayHaveLostSelected = true;
}

void TPXCustomMView::SetExternalMBitmap(TPXCustomMultiBitmap* list) {
    if (list && list != fList && list->Owner())
        throw EPXException("The list is shown by another view");
    LetListGo();
    fList = list ? list : fOwnList.get();
    fList->SetOwner(this);
    Select({}, -1, ByItself);
}

const std::shared_ptr<TPXCell>& TPXCustomMView::CellAt(int idx) const {
    std::shared_ptr<TPXCell>& cell = fList->GetImageInfo(idx)->Cell;
    if (!cell)
        cell = std::make_shared<TPXCell>();
    cell->Index = idx;
    return cell;
}

int TPXCustomMView::IndexOf(const TCellRef& wanted) const {
    const std::shared_ptr<TPXCell> cell = wanted.lock();
    auto isInPlace = [&] {
        return fList->HasIndex(cell->Index) && fList->GetImageInfo(cell->Index)->Cell == cell;
    };
    if (!cell)
        return -1;
    // If entries have moved, the indexes of all cells are updated at once.
    if (!isInPlace())
        for (int idx = 0; idx < ImageCount(); ++idx)
            if (TPXCell* each = fList->GetImageInfo(idx)->Cell.get())
                each->Index = idx;
    return isInPlace() ? cell->Index : -1;
}

int TPXCustomMView::Added(int idx) {
    if (idx >= 0 && SelectsOnAdd())
        Select({idx}, idx, ByItself);
    return idx;
}

void TPXCustomMView::InsertImageEx(int idx, bool select) {
    idx = std::min(idx, ImageCount());
    fList->InsertImage(idx);
    if (select)
        Select({idx}, idx, ByItself);
}

void TPXCustomMView::DeleteImage(int idx) {
    if (fList->HasIndex(idx))
        fList->DeleteImage(idx);
}

void TPXCustomMView::DoChangedEx(TPXUpdateParamsOp operation, int index, int) {
    if (operation == pxpuClear) {
        fView = {};
        fReader->Rest();
    }
    if (operation != pxpuDelete && operation != pxpuClear)
        return;
    fMayHaveLostSelected = true;
    if (!fHasSelected || !fSelected.expired())
        return;
    // If no entry is selected any more, selects the entry that has moved to the deleted entry's place.
    std::vector<int> others = MultiSelectedImagesList();
    if (others.empty())
        others = {std::min(index, ImageCount() - 1)};
    Select(others, others.front(), ByItself);
}

void TPXCustomMView::DoEntryChanged(int idx) {
    fMayHaveLostSelected = true;
    if (HasPixels(idx)) {
        TPXCell& cell = *CellAt(idx);
        cell.IsAsInFile = cell.IsUnreadable = false;
        cell.Params = TPXCell::TParams::Final;
        InvalidateThumbnail(idx);
    }
    Update();
}

void* TPXCustomMView::SubscribeDestroying(std::function<void()> handler) {
    return RegisterBitmapChangeEvent([handler = std::move(handler)](TPXView&, TPXChangeType change) {
        if (change == pxctDestroying)
            handler();
    });
}

void TPXCustomMView::UpdateAfterIO() {
    SetUpdateReason(pxurIO);
    Update();
    ImageChange(pxicReplaced);
}

void TPXCustomMView::ImageChange(int) {
    CallBitmapChangeEvents(pxctImageChange);
}

// ---- One entry ----

void TPXCustomMView::SetImageFileName(int idx, const QString& fileName) {
    if (!fList->HasIndex(idx))
        return;
    // Size and dates that were set before the entry had a file are meant for this file.
    if (const QString old = ImageFileName(idx); !old.isEmpty() && old != fileName) {
        TPXImageInfo& info = *fList->GetImageInfo(idx);
        info.FileSize = 0;
        info.CreateDate = info.EditDate = 0;
        CellAt(idx)->HasFileFacts = false;
    }
    fList->SetImageFileName(idx, fileName);
    if (HasPixels(idx))
        CellAt(idx)->IsAsInFile = false;
    else
        ForgetFile(idx);
    Update();
}

// If the file no longer exists, the list has the only copy of the picture.
void TPXCustomMView::FollowFile(int idx) {
    if (!fList->HasIndex(idx) || IsEdited(idx) || fList->IsLent(idx) || CellAt(idx)->File.Name.isEmpty())
        return;
    const TFileStamp file = StampOf(ImageFileName(idx));
    if (!file.Modified.isValid() || std::exchange(CellAt(idx)->File, file) == file)
        return;
    fList->GetImageInfo(idx)->FileSize = file.Size;
    fList->GetImageInfo(idx)->EditDate = DateTimeToDays(file.Modified);
    ForgetFile(idx);
}

void TPXCustomMView::ForgetFile(int idx) {
    TPXCell& cell = *CellAt(idx);
    if (IsEdited(idx) || fList->IsLent(idx))
        return;
    fList->DropPixels(idx);
    TPXImageInfo& info = *fList->GetImageInfo(idx);
    info.ImageOriginalWidth = info.ImageOriginalHeight = 0;
    cell.Params = TPXCell::TParams::Unread;
    cell.IsUnreadable = cell.NeedsGuiThread = cell.IsAsInFile = false;
    cell.LookInFile = 0;
    InvalidateThumbnail(idx);
}

TPXFolderImageType TPXCustomMView::GetImageType(int idx) {
    const TPXImageInfo* info = fList->GetImageInfo(idx);
    if (!info)
        return pxftUnknown;
    if (info->SourceType == pxstFolderIcon || info->SourceType == pxstDeviceIcon)
        return pxftFolder;
    if (HasPixels(idx))
        return pxftSupportedImage;
    const TPXCell& cell = *CellAt(idx);
    if (info->SourceType != pxstDefault || cell.IsUnreadable)
        return pxftFile;
    // A single frame of a film counts as a picture.
    const auto file = SplitFileNameAndIndex(info->Filename);
    // The members of an archive were looked at when it was listed, which takes longer.
    const auto isUnnamed = IsArchivePath(file.Name, true, false) ? MayBeUnnamedPicture : IsUnnamedPicture;
    const bool isReadable = cell.Params != TPXCell::TParams::Unread ||
                            CanReadFileExtension(file.Name, file.Index.has_value()) || isUnnamed(file.Name);
    return isReadable ? pxftSupportedImage : pxftFile;
}

TSize TPXCustomMView::ImageSize(int idx) {
    if (HasPixels(idx))
        return {fList->ImageWidth(idx), fList->ImageHeight(idx)};
    if (!ObtainImageNow(idx, false, true))
        return {};
    const TPXImageInfo& info = *fList->GetImageInfo(idx);
    return {info.ImageOriginalWidth, info.ImageOriginalHeight};
}

int TPXCustomMView::ImageBitCount(int idx) {
    if (HasPixels(idx))
        return fList->ImageBitCount(idx);
    if (!ObtainImageNow(idx, true, true))
        return 0;
    return fList->Params(idx)->BitsPerSample * fList->Params(idx)->SamplesPerPixel;
}

// Facts that the program hasn't set are read from the file, once.
TPXImageInfo* TPXCustomMView::InfoWithFileFacts(int idx) {
    TPXImageInfo* info = fList->GetImageInfo(idx);
    if (!info || !info->HasLoadableFile() || std::exchange(CellAt(idx)->HasFileFacts, true))
        return info;
    if (const auto file = GetFileSizeAndDates(SplitFileNameAndIndex(info->Filename).Name)) {
        info->FileSize = info->FileSize != 0 ? info->FileSize : file->Size;
        info->CreateDate = info->CreateDate != 0 ? info->CreateDate : DateTimeToDays(file->Created);
        info->EditDate = info->EditDate != 0 ? info->EditDate : DateTimeToDays(file->Modified);
    }
    return info;
}

int64_t TPXCustomMView::ImageFileSize(int idx) {
    return fList->HasIndex(idx) ? InfoWithFileFacts(idx)->FileSize : 0;
}

void TPXCustomMView::SetImageFileSize(int idx, int64_t size) {
    if (TPXImageInfo* info = fList->GetImageInfo(idx))
        SetLook(info->FileSize, size);
}

double TPXCustomMView::ImageCreateDate(int idx) {
    return fList->HasIndex(idx) ? InfoWithFileFacts(idx)->CreateDate : 0;
}

void TPXCustomMView::SetImageCreateDate(int idx, double date) {
    if (TPXImageInfo* info = fList->GetImageInfo(idx))
        SetLook(info->CreateDate, date);
}

double TPXCustomMView::ImageEditDate(int idx) {
    return fList->HasIndex(idx) ? InfoWithFileFacts(idx)->EditDate : 0;
}

void TPXCustomMView::SetImageEditDate(int idx, double date) {
    if (TPXImageInfo* info = fList->GetImageInfo(idx))
        SetLook(info->EditDate, date);
}

QStringList TPXCustomMView::DebugLines(bool forOverlay) {
    const int zoom = RoundCoordinate(fZoom), selected = SelectedImage();
    QStringList lines{FormatTextDot("Layout: %d x %d", CalcGridWidth(), CalcGridHeight()) +
                      (forOverlay || zoom != 100 ? FormatTextDot(" - %d%%", zoom) : QString())};
    if (selected >= 0) {
        const QString size = FormatTextDot("%d x %d x %dbit", ImageWidth(selected), ImageHeight(selected),
                                           ImageBitCount(selected));
        if (forOverlay)
            lines << FormatTextDot("Current Image[%d]: %s", selected, size);
        else
            lines << "PXBitmap: " + size << FormatTextDot("SelectedImage: %d", selected);
    }
    if (fEnableMultiSelect)
        lines << FormatTextDot(forOverlay ? "Selection Count: %d" : "SelectionCount: %d",
                               MultiSelectedImagesCount());
    lines << FormatTextDot(forOverlay ? "Image Count: %d" : "ImageCount: %d", ImageCount());
    if (!fList->Filename().isEmpty())
        lines << "Filename: " + fList->Filename();
    if (forOverlay)
        lines << QString();
    return lines;
}

}
