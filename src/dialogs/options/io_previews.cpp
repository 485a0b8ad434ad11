// How the IO components open the dialog for save options.
#include <QPushButton>

#include "bitmap/lists/multi_bitmap.h"
#include "dialogs/iopreviews.h"
#include "io/multi/attached_mview.h"
#include "io/pxmio.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// The flag starts as false, so the built-in dialog opens unless a handler of OnDoPreviews sets it.
template <typename Component>
bool IsHandled(Component& io) {
    bool handled = false;
    io.Fire(io.OnDoPreviews, &io, handled);
    return handled;
}

// Returns false if there is no page to show.
template <typename Component>
bool Prepare(TfIOPreviews& form, const Component& io, const TPXView* view, TPreviewParams pages) {
    // Set before the form is shown, because its showEvent copies this value into the check box
    // once, at the first showing.
    form.DefaultLockPreview = io.PreviewsParams.Has(ioppDefaultLockPreview);
    form.btnApply->setVisible(io.PreviewsParams.Has(ioppApplyButton));
    form.SetSimplified(io.SimplifiedParamsDialogs);
    form.UseFont(io.PreviewFontEnabled, io.PreviewFont);
    if (view)
        form.qznSource->MouseWheelParams = form.qznPreview->MouseWheelParams = view->MouseWheelParams;
    // An empty set of pages counts as ppALL. The result is false if no tab is offered, and both
    // callers then give up before ShowModal.
    const bool hasPages = form.SetPreviewParams(pages.IsEmpty() ? TPreviewParams{ppALL} : pages);
    form.resize(form.sizeHint().expandedTo({720, 520}));
    form.KeepBoundsIn(PXGlobalSettings().IOPreviewsDialogBounds());
    return hasPages;
}

}

bool TPixolanIO::DoPreviews(TPreviewParams pages, const TPXBitmap* merged) {
    if (IsHandled(*this))
        return true;
    WaitThreads(false);
    if (!PrepareBitmap(false, {}, false))
        return false;
    const QPointer view = dynamic_cast<TPixolanView*>(AttachedPixolan());
    const bool hadView = view;
    // The view may be destroyed while the dialog is open, and this component with it.
    TIOParams params;
    params.Assign(Params());
    TfIOPreviews form(merged ? *merged : *PXBitmap(), params, view);
    form.DefaultDitherMethod = DefaultDitherMethod();
    if (!Prepare(form, *this, view, pages))
        return false;
    const auto takeOver = [&] {
        if (view || !hadView)
            Params().Assign(params);
    };
    // The form's constructor has connected its own handler to this button first, and Qt runs slots
    // in the order of connection. So params already holds the values of the page when takeOver
    // copies them to the component.
    QObject::connect(form.btnApply, &QPushButton::clicked, &form, takeOver);
    Fire(OnIOPreview, this, form);
    // If there was a view and it is gone, the method leaves at once, since using a member could
    // touch a destroyed component.
    if (!form.ShowModal(view, pxfIOPreview) || (hadView && !view))
        return false;
    takeOver();
    // With merged, the dialog has shown another bitmap than the component's own, so the own one
    // keeps its format.
    if (!merged && form.PixelFormat != pxNull && form.PixelFormat != PXBitmap()->PixelFormat() &&
        PXGlobalSettings().AutoSetBitDepth()) {
        if (view && view->Proc().AutoUndo())
            view->Proc().SaveUndo(LookupMsgWord(PXMsg_AdjustColors), pxuImage);
        PXBitmap()->SetPixelFormat(form.PixelFormat);
        Update();
    }
    return true;
}

bool TPixolanMIO::DoPreviews(int idx, TPreviewParams pages) {
    if (IsHandled(*this) || !HasImageList() || PXMBitmap()->Count() == 0)
        return false;
    TPXAttachedMView* grid = AttachedMView();
    // Picture 0 represents AllImages. For SelectedImages in a grid, the single visible frame goes
    // first, then the selected image; if both are -1, max gives 0.
    int shown = idx == AllImages ? 0 : idx;
    if (idx == SelectedImages && grid)
        shown =
            std::max(grid->SingleVisibleFrame() >= 0 ? grid->SingleVisibleFrame() : grid->SelectedImage(), 0);
    if (shown < 0 || shown >= PXMBitmap()->Count())
        return false;
    // Copies the full picture, as the file size of a thumbnail would be meaningless.
    TPXBitmap picture;
    grid ? grid->CopyToPXBitmap(shown, picture, true) : void(PXMBitmap()->CopyToPXBitmap(shown, picture));
    if (picture.IsEmpty())
        return false;
    const QPointer view = dynamic_cast<TPXView*>(grid);
    const bool hadView = view;
    TIOParams params;
    params.Assign(*Params(shown));
    TfIOPreviews form(picture, params, view);
    form.DefaultDitherMethod = DefaultDitherMethod;
    const auto takeOver = [&] {
        // The list may have become shorter while the dialog was open, so the index is checked
        // again before each copy.
        const bool isThere = (view || !hadView) && shown < PXMBitmap()->Count();
        if (isThere)
            Params(shown)->Assign(params);
        return isThere;
    };
    QObject::connect(form.btnApply, &QPushButton::clicked, &form, takeOver);
    if (!Prepare(form, *this, view, pages) || !form.ShowModal(view, pxfIOPreview) || !takeOver())
        return false;
    // Runs after takeOver, so that picture 0 already has the chosen parameters.
    if (idx == AllImages)
        DuplicateCompressionInfo(false);
    Update();
    return true;
}

}
