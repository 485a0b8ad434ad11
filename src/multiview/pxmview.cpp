// TPixolanMView: files loaded on demand, editing the selected image, playing.
#include "multiview/pxmview.h"

#include "foundation/desktop/file_names.h"
#include "foundation/tasks/occupancy.h"
#include "io/formats/file_formats.h"
#include "io/picture/picture_metadata.h"
#include "io/picture/picture_number.h"
#include "io/picture/square_pixels.h"
#include "io/pxmio.h"
#include "multiview/grid/cell.h"
#include "processing/component/processed_view.h"
#include "processing/pixolanproc.h"

namespace pixolan {

namespace {

// In milliseconds. A shorter delay in a file means "as fast as usual".
constexpr double ShortestDelay = 10;
constexpr int UsualDelay = 100;

}

// The view as the processing component sees it: one bitmap, without layers or a selection of pixels.
class TPixolanMView::TEditedImage final : public TPXProcessedView {
public:
    explicit TEditedImage(TPixolanMView& view) : fView(view) {}

    TPXView* View() override { return &fView; }
    TPXBitmap* GetPXBitmap() override { return fView.GetPXBitmap(); }
    void* SubscribeBitmapChange(std::function<void(bool destroying)> handler) override {
        return fView.SubscribeDestroying([handler] { handler(true); });
    }
    void UnsubscribeBitmapChange(void* subscription) override { fView.UnsubscribeDestroying(subscription); }
    void TakeEdited() override { fView.TakeEdited(); }
    void TakeChange() override { fView.TakeChange(); }
    void ImageEdited() override { fView.TellEdited(); }
    void UndoneOrRedone() override { ImageEdited(); }
    void CalledOff(bool isBack) override {
        if (!isBack)
            fView.fEdited->FreeImage(); // the list still has the previous state
    }
    void SetProgressTask(TPXTask task) override { fView.SetProgressTask(task); }
    TColor Background() override { return fView.Background(); }
    void SetBackground(TColor color) override { fView.SetBackground(color); }

    void Deselect() override {}
    bool Selected() override { return false; }
    TPXMask* SelectionMask() override { return nullptr; }
    std::vector<TPoint> SelectionPolygon() override { return {}; }
    bool HasLayers() override { return false; }
    int LayersCurrent() override { return -1; }
    QUuid LayerIdentity(int) override { return {}; }
    bool HasLayer(const QUuid&) override { return false; }
    TPXBitmap* LayerBitmap(const QUuid&) override { return nullptr; }
    void SaveSelection(TStream&) override {}
    void LoadSelection(TStream&) override {}
    void SaveLayerRecords(TStream&) override {}
    void LoadLayerRecords(TStream&, const std::function<void()>&) override {}
    void SaveLayers(TStream&) override {}
    void LoadLayers(TStream&, int) override {}

    bool LiesAmongLayers() override { return PixelHeight() != 1; }
    double PixelHeight() override {
        TIOParams* params = fView.PXMBitmap().KnownParams(fView.IndexOf(fView.fEditedCell));
        if (!params || fView.fEdited->IsEmpty())
            return 1;
        params->FollowTurns(*fView.fEdited);
        return params->PixelHeightOnScreen();
    }
    void MakePixelsSquare() override {
        if (const double height = PixelHeight(); height != 1)
            EnlargeWithResolution(*fView.fEdited, height);
    }

private:
    TPixolanMView& fView;
};

TPixolanMView::TPixolanMView(QWidget* parent) : TPXCustomMView(parent) {
    fPlayTimer.OnTimer = [this] { PlayNext(); };
}

TPixolanMView::~TPixolanMView() {
    if (fProc)
        fProc->setParent(nullptr);
    Shut();
    // If a handler destroys the view during an operation, the operation still needs these objects.
    FreeAfterUse(std::exchange(fProc, nullptr));
    FreeAfterUse(std::exchange(fEdited, nullptr));
}

bool TPixolanMView::LoadFromFileOnDemand(const QString& fileName, bool append) {
    const TFileStamp file = StampOf(fileName);
    const int count = GetFileImageCount(fileName);
    const TControlScope lock = LockedUpdate();
    if (count < 1)
        return CheckFileExists(fileName) && LoadAtOnce(fileName, append);
    if (!append)
        Clear();
    const int first = ImageCount();
    for (int frame = 0; frame < count; ++frame)
        SetImageFileName(PXMBitmap().AppendImage(), fileName + "::" + QString::number(frame));
    ObtainImageNow(first, false, true);
    if (!append) {
        PXMBitmap().SetFilename(fileName);
        PXMBitmap().SetDocument(file);
        PXMBitmap().SetModified(false);
    }
    return true;
}

// For a damaged file, whose images can't be counted. The old entries are kept until something has been
// loaded.
bool TPixolanMView::LoadAtOnce(const QString& fileName, bool append) {
    std::vector<TCellRef> before;
    for (int idx = ImageCount() - 1; idx >= 0; --idx)
        before.push_back(CellAt(idx));
    const QString name = PXMBitmap().Filename();
    const TFileStamp file = StampOf(fileName);
    // Without the view, the component appends the new images at the end, and selects nothing.
    MIO().SetAttachedPXMBitmap(&PXMBitmap());
    const TControlScope settle = AtEnd([&] {
        MIO().SetAttachedMView(this);
        if (append || ImageCount() <= int(before.size()))
            return PXMBitmap().SetFilename(name);
        for (const TCellRef& cell : before)
            DeleteImage(IndexOf(cell));
        PXMBitmap().SetDocument(file);
        SetViewXY(0, 0);
        PXMBitmap().SetModified(false);
    });
    return MIO().LoadFromFileAuto(fileName);
}

// ---- Editing ----

TPixolanProc& TPixolanMView::Proc() {
    if (!fProc) {
        fProc = std::make_shared<TPixolanProc>(this);
        fProc->AttachView(std::make_unique<TEditedImage>(*this));
        fProc->OnProgress = [this, life = Life()](void* sender, int percent) {
            if (!life.expired())
                Fire(OnProgress, sender, percent);
        };
    }
    return *fProc;
}

TPXBitmap* TPixolanMView::GetPXBitmap() {
    const int idx = SelectedImage();
    if (IsFree(fEdited.get()))
        FollowFile(idx);
    const bool isSame = idx >= 0 && CellAt(idx)->Serial == fEditedSerial;
    if (isSame && !fEdited->IsEmpty())
        return fEdited.get();
    if (!isSame)
        DropEdited();
    const TPXBitmap* lent = GetTPXBitmap(idx, true);
    if (!lent)
        return nullptr;
    const TControlScope release = AtEnd([&] { ReleaseBitmap(idx, false); });
    fEdited->AssignEx(*lent, false);
    fEditedCell = CellAt(idx);
    fEditedSerial = CellAt(idx)->Serial;
    if (!isSame && !IsEdited(idx))
        NotePictureInFile();
    if (fProc)
        fProc->SetMViewIndex(idx);
    return fEdited.get();
}

void TPixolanMView::ImageSaved(int idx) {
    if (idx == IndexOf(fEditedCell) && !fEdited->IsEmpty())
        NotePictureInFile();
    TPXCustomMView::ImageSaved(idx);
}

void TPixolanMView::NotePictureInFile() {
    const std::shared_ptr<TPXCell> cell = fEditedCell.lock();
    cell->LookInFile = HashOfLook(*fEdited);
    cell->NumberInFile = PictureNumber(fEdited->Turns());
}

TPixolanMView::TPictureInFile TPixolanMView::PictureInFile() const {
    const std::shared_ptr<TPXCell> cell = fEditedCell.lock();
    return cell ? TPictureInFile{cell->LookInFile, cell->NumberInFile} : TPictureInFile();
}

void TPixolanMView::DropEdited() {
    fEdited->FreeImage();
    fEditedCell.reset();
    fEditedSerial = 0;
    if (fProc)
        fProc->ForgetSteps();
}

void TPixolanMView::SaveChanges(const std::function<void()>& change, const TSaver& save) {
    const TControlScope end = Temporarily(fSave, save);
    change();
}

void TPixolanMView::TakeChange() {
    const int idx = IndexOf(fEditedCell);
    const bool isSaved = fSave && idx >= 0;
    if (isSaved) {
        CheckFree(&PXMBitmap());    // otherwise the file gets what the list refuses
        Fire(fSave, idx, *fEdited); // a progress handler may destroy this view
    }
    try {
        TakeEdited();
    } catch (const std::bad_alloc&) {
        if (!isSaved)
            throw;
        const int saved = IndexOf(fEditedCell);
        PXMBitmap().DropPixels(saved); // the file has them
        ForgetFile(saved);
        FollowFile(saved);
    }
    fIsSaved = isSaved;
}

void TPixolanMView::TakeEdited() {
    const int idx = IndexOf(fEditedCell);
    fIsSaved = false;
    if (idx < 0)
        return;
    // Editing a damaged page doesn't restore its missing part.
    const bool isPartial = PXMBitmap().GetImageInfo(idx)->IsPartial;
    PXMBitmap().KeepLoadedImage(idx, *fEdited, nullptr);
    PXMBitmap().GetImageInfo(idx)->IsPartial = isPartial;
}

void TPixolanMView::TellEdited() {
    const int idx = IndexOf(fEditedCell);
    if (idx < 0)
        return;
    {
        const TControlScope lock = LockedUpdate();
        fIsUntold = true;
        PXMBitmap().DoImageChanged(idx);
    }
    ImageChange(pxicProcessed);
}

// Called before all handlers, so that they find the final state of the edited picture.
void TPixolanMView::DoEntryChanged(int idx) {
    TPXCustomMView::DoEntryChanged(idx);
    if (!std::exchange(fIsUntold, false)) {
        const bool isReplaced =
            idx >= 0 && idx == IndexOf(fEditedCell) && CellAt(idx)->Serial != fEditedSerial;
        if (isReplaced && fProc && IsFree(fEdited.get()))
            fProc->ForgetSteps();
        return;
    }
    fEditedSerial = CellAt(idx)->Serial;
    if (std::exchange(fIsSaved, false))
        ImageSaved(idx);
}

// Keeps the pixels: an operation still needs them if its progress handler lets the user select another image.
void TPixolanMView::SelectionChanged() {
    if (fProc && IndexOf(fEditedCell) != SelectedImage())
        fProc->ForgetSteps();
    TPXCustomMView::SelectionChanged();
}

// ---- Playing ----

void TPixolanMView::SetPlaying(bool playing) {
    if (playing == Playing())
        return;
    fPlayTimer.SetEnabled(playing);
    if (playing) {
        fModeBeforePlaying = DisplayMode();
        SetDisplayMode(mdSingle);
        WaitForFrame();
    } else {
        SetDisplayMode(fModeBeforePlaying);
    }
}

void TPixolanMView::WaitForFrame() {
    const double delay = ImageDelayTime(VisibleFrame());
    fPlayTimer.SetInterval(delay >= ShortestDelay ? RoundCoordinate(delay) : UsualDelay);
}

void TPixolanMView::PlayNext() {
    if (ImageCount() == 0 || (!PlayLoop && VisibleFrame() == ImageCount() - 1))
        return SetPlaying(false);
    const int next = (VisibleFrame() + 1) % ImageCount();
    // While a worker is still reading a frame, the previous one stays visible.
    if (!IsThumbnailReady(next) && IsOnItsWay(next))
        return fPlayTimer.SetInterval(int(ShortestDelay));
    SetVisibleFrame(next);
    WaitForFrame();
}

}
