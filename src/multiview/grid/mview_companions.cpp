// The viewer and the IO component that work with a thumbnail view.
#include <tuple>

#include "io/picture/picture_facts.h"
#include "io/pxmio.h"
#include "multiview/grid/cell.h"
#include "multiview/pxmview.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"
#include "viewer/services/picture_files.h"
#include "viewer/tools/overlay_buttons.h"

namespace pixolan {

TPixolanMIO& TPXCustomMView::MIO() {
    if (!fMIO) {
        fMIO = std::make_shared<TPixolanMIO>();
        fMIO->SetAttachedMView(this);
        // The component may outlive the view until its operation ends.
        fMIO->OnProgress = [this, life = Life()](void* sender, int percent) {
            if (!life.expired())
                Fire(OnProgress, sender, percent);
        };
    }
    return *fMIO;
}

TPixolanView* TPXCustomMView::AttachedPixolanView() const {
    return static_cast<TPixolanView*>(fViewer.data());
}

void TPXCustomMView::SetAttachedPixolanView(TPixolanView* viewer) {
    TPixolanView* old = AttachedPixolanView();
    if (viewer == old)
        return;
    fViewer = viewer;
    if (old)
        DisconnectViewer(*old);
    if (viewer)
        ConnectViewer(*viewer);
}

void TPXCustomMView::WithPixolanView(TPixolanView& viewer, const std::function<void()>& work) {
    const std::tuple before(fViewer, fViewerCell, fViewerShows, fViewerTook, fViewerKeeps,
                            fViewerSubscription);
    const TControlScope restore = AtEnd([this, before] {
        if (TPixolanView* lent = AttachedPixolanView())
            DisconnectViewer(*lent);
        std::tie(fViewer, fViewerCell, fViewerShows, fViewerTook, fViewerKeeps, fViewerSubscription) = before;
        // Meanwhile the viewer's entry may have been deleted, or another one selected for the temporary
        // viewer.
        const int shown = IndexOf(fViewerCell);
        fViewerKeeps |= (shown < 0 || shown != SelectedImage()) && IsViewerModified();
        UpdateAttachedPixolanView(false);
    });
    fViewer = &viewer;
    ConnectViewer(viewer);
    work();
}

void TPXCustomMView::ConnectViewer(TPixolanView& viewer) {
    // The viewer may outlive this view while another viewer is attached temporarily.
    const auto isAlive = [life = Life()] { return !life.expired(); };
    auto steps = [=](TPXVButton button) {
        return (button == pxbtPrevious || button == pxbtNext) && isAlive();
    };
    viewer.ButtonParams().OnButtonClickEx = [=, this](TPixolanView&, TPXVButton button, TMouseButton mouse,
                                                      TShiftState shift, bool& handled) {
        handled = steps(button);
        if (!handled || mouse != mbLeft)
            return;
        if (shift.Has(ssShift))
            SelectSeek(button == pxbtNext ? iskLast : iskFirst);
        else
            SelectSeek(button == pxbtNext ? iskRight : iskLeft);
    };
    viewer.ButtonParams().OnButtonStateEx = [=, this](TPixolanView&, TPXVButton button, bool&,
                                                      bool& enabled) {
        if (steps(button))
            enabled &= button == pxbtNext ? SelectedImage() < ImageCount() - 1 : SelectedImage() > 0;
    };
    fViewerSubscription = viewer.RegisterBitmapChangeEvent([=, this](TPXView& sender, TPXChangeType change) {
        if (change == pxctGeneral && isAlive() && fViewer == &sender)
            TakeWhatViewerSaved();
    });
    fViewerCell.reset();
    fViewerShows = 0;
    fViewerKeeps = IsViewerModified() && !viewer.IsEmpty(true);
    if (SelectedImage() >= 0)
        FindEntryOfViewer();
    UpdateAttachedPixolanView(true);
}

void TPXCustomMView::DisconnectViewer(TPixolanView& viewer) {
    viewer.ButtonParams().OnButtonClickEx = {};
    viewer.ButtonParams().OnButtonStateEx = {};
    viewer.RemoveBitmapChangeEvent(std::exchange(fViewerSubscription, nullptr));
}

// Whether the picture was edited in this view before the viewer got it, and the viewer has since saved it to
// the entry's file.
bool TPXCustomMView::ViewerHasSavedEdits(int idx) const {
    if (!fViewer || !IsEdited(idx) || fList->IsLent(idx) || fViewerTook != CellAt(idx)->Serial)
        return false;
    const TFileStamp &read = CellAt(idx)->File, &saved = AttachedPixolanView()->IO().PictureSource.Holder;
    return saved.Name == fList->ImageFileName(idx) && saved.Name == read.Name && saved != read;
}

// Follows the file that the viewer has saved. The viewer itself keeps its picture and its undo steps.
void TPXCustomMView::TakeWhatViewerSaved() {
    if (IsEdited(IndexOf(fViewerCell)))
        ViewerAtRest();
    const int shown = IndexOf(fViewerCell);
    if (shown < 0)
        return;
    const bool isCurrent = fViewerShows == CellAt(shown)->Serial;
    if (ViewerHasSavedEdits(shown))
        fList->DropPixels(shown);
    FollowFile(shown);
    if (isCurrent)
        fViewerShows = CellAt(shown)->Serial;
}

bool TPXCustomMView::IsViewerModified() const {
    return fViewer && AttachedPixolanView()->Modified();
}

// A handler, or the question for a password, may lead to the destruction of this view or of the viewer.
void TPXCustomMView::WorkOnViewer(const std::function<void(TPixolanView&)>& work) {
    const std::weak_ptr<const void> life = Life();
    try {
        if (fViewer)
            work(*AttachedPixolanView());
    } catch (const EControlDestroyed&) {
    }
    if (life.expired())
        throw EControlDestroyed();
}

TPixolanIO* TPXCustomMView::ViewerAtRest() {
    WorkOnViewer([](TPixolanView& viewer) { viewer.IO().WaitThreads(false); });
    return fViewer ? &AttachedPixolanView()->IO() : nullptr;
}

bool TPXCustomMView::IsFileOfViewer(const QString& fileName) {
    TPixolanIO* io = fileName.isEmpty() ? nullptr : ViewerAtRest();
    return io && IsFileOfPicture(*io, fileName);
}

// Finds the viewer's entry again: after a new listing its file has another one, and the viewer may have saved
// its picture to the file of another entry. If the viewer's own entry is selected, its changes needn't be
// protected.
void TPXCustomMView::FindEntryOfViewer() {
    if (IsViewerModified() && IsFileOfViewer(ImageFileName(SelectedImage())))
        fViewerCell = fSelected;
    fViewerKeeps &= IndexOf(fViewerCell) != SelectedImage();
}

bool TPXCustomMView::ViewerHasSelected() const {
    return fViewer && SelectedImage() >= 0 && IndexOf(fViewerCell) == SelectedImage();
}

// Whether the viewer got the selected picture, but has since saved it under another name or opened another
// file.
bool TPXCustomMView::ViewerHasOtherFile() {
    TPixolanIO* io = ViewerHasSelected() ? ViewerAtRest() : nullptr;
    const TIOParams* given = io && ViewerHasSelected() ? fList->KnownParams(SelectedImage()) : nullptr;
    return given && !io->Params().Filename.isEmpty() && io->Params().Filename != given->Filename;
}

// Whether the program has removed the picture from the viewer, leaving neither a file nor a layer. If the
// entry has no file, the user may have emptied it, and can undo that.
bool TPXCustomMView::IsViewerEmptied() {
    TPixolanView* viewer = AttachedPixolanView();
    return ViewerHasSelected() && fViewerTook != 0 && viewer->IsEmpty(true) && viewer->LayersCount() == 1 &&
           viewer->IO().Params().Filename.isEmpty() &&
           (!viewer->Modified() || !ImageFileName(SelectedImage()).isEmpty());
}

void TPXCustomMView::UpdateAttachedPixolanView(bool force) {
    fViewerTimer.SetEnabled(false);
    if (!fViewer || (fViewerKeeps && (!force || IsViewerModified())) || (fViewerWaits && !force))
        return;
    fViewerKeeps = false;
    const auto wanted = [this] { return fDisplayMode == mdSingle ? VisibleFrame() : SelectedImage(); };
    // The viewer must finish saving before it leaves a file.
    if (IndexOf(fViewerCell) != wanted())
        ViewerAtRest();
    if (!fViewer)
        return;
    const int idx = wanted();
    // While playing, frames are shown without being selected, and must not replace unsaved changes.
    if (idx != SelectedImage() && IsViewerModified())
        return;
    const bool isSameEntry = idx >= 0 && IndexOf(fViewerCell) == idx;
    // A save was requested before the next entry was selected, but hasn't happened. So the changes are kept
    // once more.
    if (!isSameEntry && AttachedPixolanView()->IO().AwaitsSave.exchange(false) && IsViewerModified()) {
        fViewerKeeps = true;
        return;
    }
    // The viewer may have saved to the file that it leaves, and others may have changed the next one.
    if (!isSameEntry) {
        TakeWhatViewerSaved();
        FollowFile(idx);
    }
    const uint64_t serial = idx >= 0 ? CellAt(idx)->Serial : 0;
    if (std::exchange(fViewerShows, serial) == serial && !force)
        return;
    fViewerCell = idx >= 0 ? CellAt(idx) : nullptr;
    // Unsaved changes exist only in the viewer. The undo steps are also kept if the file has changed on the
    // disk, perhaps because the viewer has saved it.
    if (TPixolanView& shown = *AttachedPixolanView();
        isSameEntry && (shown.Modified() || (!force && !IsEdited(idx) && shown.Proc().CanUndo())))
        return;

    TPXBitmap picture;
    bool isPartial = false;
    TFileStamp readFrom;
    fViewerTook = 0;
    if (const TPXBitmap* lent = GetTPXBitmap(idx, true)) {
        // An entry that was locked has a new number now. With the old one, the next update would load it
        // again, and ask for its password again.
        if (const int shown = IndexOf(fViewerCell); shown >= 0)
            fViewerShows = CellAt(shown)->Serial;
        const TControlScope release = AtEnd([&] { ReleaseBitmap(idx, false); });
        picture.AssignEx(*lent, false);
        const TPXImageInfo* info = fList->GetImageInfo(idx);
        isPartial = info && info->IsPartial;
        readFrom = CellAt(idx)->File;
        fViewerTook = CellAt(idx)->Serial;
    }
    // Without a picture, the parameters are empty, so that nothing can be saved to the file of the previous
    // picture. They are a copy, as a handler may destroy the list.
    TIOParams params;
    if (!picture.IsEmpty())
        params.AssignWithPicture(*fList->KnownParams(idx));
    // Files that the viewer saves before it gets the picture don't concern this entry.
    const TControlScope taken = Temporarily(fViewerTook, 0);
    WorkOnViewer([&](TPixolanView& viewer) { ShowPicture(viewer, picture, params, readFrom, isPartial); });
}

}
