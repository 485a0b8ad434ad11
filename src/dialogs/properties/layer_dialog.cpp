/*
 * Runs the layer property editor as a modal dialog for one layer of a view. The constructor sets
 * up the editor before it attaches the view and the index, so that the first load already follows
 * these settings. ShowProperties runs the dialog, remembers the open page for the next call, and
 * then either applies the edits that still wait or, if the caller asked for it, restores the
 * layer.
 */
#include <QTabWidget>
#include <QVBoxLayout>

#include "dialogs/pxxLayerProps.h"
#include "dialogs/pxxLayerPropsForm.h"
#include "io/pixolanio.h"
#include "viewer/pixolanview.h"

namespace pixolan {

TPXLayerPropertiesDlg::TPXLayerPropertiesDlg(TPixolanView& view, int layerIdx, const QString& caption)
    : TPXDialogForm(&view), PXLayerProps(new TPXLayerProps) {
    fCaptions.Caption(this, caption.isEmpty() ? TPXWording(PXMsg_SetLayerProperties) : TPXWording(caption));
    // Updates from the view would replace the state that Cancel restores.
    PXLayerProps->LiveUpdate = false;
    PXLayerProps->SavesUndo = false; // the view saves one step for the whole dialog
    if (!caption.isEmpty()) {
        PXLayerProps->SetHeadingMode(pxhCustom);
        PXLayerProps->SetHeading(caption);
    }
    PXLayerProps->SetAttachedPixolanView(&view);
    PXLayerProps->SetLayerIndex(layerIdx);

    auto* column = new QVBoxLayout(this);
    column->addWidget(PXLayerProps, 1);
    column->addWidget(NewButtons());
    UseFont(view.IO().PreviewFontEnabled, view.IO().PreviewFont);

    PXLayerProps->ensurePolished();
    QTabWidget& pages = *PXLayerProps->Frame().pgcLayers;
    // The remembered page may belong to another kind of layer, and its tab is hidden then.
    if (LastPage >= 0 && LastPage < pages.count() && pages.isTabVisible(LastPage))
        pages.setCurrentIndex(LastPage);
    resize(sizeHint().expandedTo({387, 455}));
    KeepBoundsIn(PXGlobalSettings().LayerPropertiesDialogBounds());
}

bool TPXLayerPropertiesDlg::ShowProperties(TPixolanView& view, int layerIdx, const QString& dlgCaption,
                                           bool revertOnCancel) {
    TPXBusyCursor busy;
    TPXLayerPropertiesDlg form(view, layerIdx, dlgCaption);
    busy.End();
    const bool wasModified = view.Modified();
    const bool confirmed = form.ShowModal(&view, pxfLayerProperties);
    TPXLayerProps& editor = *form.PXLayerProps;
    if (!editor.AttachedPixolanView())
        throw EControlDestroyed();
    LastPage = editor.Frame().pgcLayers->currentIndex();
    if (confirmed) {
        editor.ApplyChanges();
    } else if (revertOnCancel) {
        editor.CancelChanges();
        // Restoring is itself a change to the layer, so a view that was unmodified before the
        // dialog gets that state back here.
        if (!wasModified && editor.AttachedPixolanView() && view.Modified())
            view.SetModified(false);
    }
    return confirmed;
}

}
