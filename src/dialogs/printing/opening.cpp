// How the IO components open the forms for printing and for contact sheets.
#include <QLineEdit>
#include <QPointer>

#include "dialogs/files/file_cancel.h"
#include "dialogs/printing/list_forms.h"
#include "dialogs/printing/picture_forms.h"
#include "foundation/desktop/system.h"
#include "io/pxmio.h"
#include "multiview/pxxFolderMView.h"
#include "platform/desktop/printer.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// Turns the exception of a missing printer into a message and false, so the openers can simply
// give up.
bool ResetsPrinter(QWidget* over) {
    try {
        ResetPrinterDeviceMode();
        return true;
    } catch (const EPlatformError&) {
        ShowErrorMessage(over, LookupMsgWord(PXMsg_ThePrintPreviewNeedsAPrinter));
        return false;
    }
}

QString TaskName(const QString& given) {
    return given.isEmpty() ? DefaultPrintTitle() : given;
}

// Merging many large layers takes long, so the user can cancel it. An existing progress handler is still
// called.
std::optional<TPXPrintPicture> PrepareWithCancel(TPixolanIO& io, QWidget* window, TPXPrintContent content) {
    io.WaitThreads(false); // the end of a save may change the handler
    TFileCancel cancel(window, LookupMsgWord(PXMsg_MergingTheLayers));
    const std::function<bool(int)> goesOn = [&](int percent) { return cancel.GoesOn(percent); };
    // `told` keeps a copy of the earlier handler, which is called first with the same values. The
    // replacement lasts as long as `listening`, so it covers the whole preparation below and ends
    // with this function.
    const TControlScope listening =
        io.Temporarily(io.OnProgress, [&, told = io.OnProgress](void* sender, int percent) {
            io.Fire(told, sender, percent);
            // A cancel only sets the abort flag here; the preparation itself has to stop and
            // return.
            if (!io.Fire(goesOn, percent))
                io.SetAborting(true);
        });
    return io.PreparePrintBitmap(content);
}

// The form identifies images by their index, which would shift if files were added or removed meanwhile.
bool RunWithListAtRest(TPXPrintForm& form, TPXView* view, TPXDlgType kind) {
    // Stays null for views that aren't folder views, and becomes null if the view is destroyed
    // while the form is open. That is why it is tested again after Run.
    const QPointer<TPixolanFolderMView> folder = dynamic_cast<TPixolanFolderMView*>(view);
    if (!folder || !folder->AutoRefresh())
        return form.Run(view, kind);
    folder->SetAutoRefresh(false);
    const bool isDone = form.Run(view, kind);
    if (folder) {
        folder->SetAutoRefresh(true);
        // Catches up with files that were added or removed while the refresh was off.
        folder->RefreshFileList();
    }
    return isDone;
}

// A template, as it serves both the component for one picture and the one for lists. An empty
// caption is replaced by the word in `otherwise`.
template <typename Component>
void Dress(TPXPrintForm& form, const Component& io, const QString& caption, TMsgLanguageWords otherwise) {
    form.UseFont(io.PreviewFontEnabled, io.PreviewFont);
    form.SetDialogCaption(caption.isEmpty() ? LookupMsgWord(otherwise) : caption);
}

}

bool TPixolanIO::DoPrintPreviewDialog(TPXDialogType dialogType, const QString& taskName,
                                      bool printAnnotations, const QString& caption, bool printLayers) {
    // The view may be null. The form and the cancel window then simply have no window to belong
    // to.
    auto* view = dynamic_cast<TPixolanView*>(AttachedPixolan());
    if (ResetPrinter && !ResetsPrinter(view))
        return false;
    // An attached PDF document prints itself, so neither of the forms opens and the other
    // arguments have no effect.
    if (TPXAttachedPdfViewer* document = view ? AttachedPixolan()->AttachedPdfViewer() : nullptr)
        return document->Print(TaskName(taskName));
    std::optional<TPXPrintPicture> picture =
        PrepareWithCancel(*this, view ? view->window() : nullptr, {printAnnotations, printLayers});
    // An empty bitmap or one of a single pixel counts as nothing to print.
    if (!picture || picture->Bitmap->IsEmpty() || picture->Bitmap->IsSize(1, 1))
        return false;
    // The view may load another picture while the form is open.
    if (picture->Bitmap.get() == PXBitmap())
        picture->Bitmap = std::make_shared<TPXBitmap>(*picture->Bitmap);
    // Takes a temporary form, which lives until the call returns. OnIOPreview fires after the
    // title, font and caption are set and before the form runs, so a handler can still change
    // them.
    const auto run = [&](TPXPictureForm&& form, TPXDlgType kind) {
        form.fTaskName = TaskName(taskName);
        Dress(form, *this, caption, PXMsg_Print);
        Fire(OnIOPreview, this, form);
        return form.Run(view, kind);
    };
    if (dialogType == pxdtMaxi)
        return run(TfpxPrnForm1(*this, *picture, view), pxfMaxiPrintPreview);
    // Any dialog type other than these two opens nothing and returns false.
    return dialogType == pxdtDialog && run(TfpxPrnForm2(*this, *picture, view), pxfPrintPreview);
}

bool TPixolanMIO::DoPrintPreviewDialog(const QString& taskName, bool printAnnotations, const QString& caption,
                                       bool thumbnailPrinting) {
    auto* view = dynamic_cast<TPXView*>(AttachedMView());
    // The list is checked first, so that without one the printer isn't reset and no message
    // appears.
    if (!HasImageList() || (ResetPrinter && !ResetsPrinter(view)))
        return false;
    // Must be set before the form loads its parameters. If the argument is false, the stored
    // choice stays, which may be thumbnails as well.
    if (thumbnailPrinting)
        PrintPreviewParams().PrintThumbnails = true;
    TfpxPrnForm3 form(*this, view);
    form.fTaskName = TaskName(taskName);
    form.PrintAnnotations = printAnnotations;
    Dress(form, *this, caption, PXMsg_Print);
    return RunWithListAtRest(form, view, pxfMultiPrintPreview);
}

bool TPixolanMIO::DoSavePreviewDialog(const QString& caption, const QString& heading) {
    // Saving needs no printer, so unlike printing this never resets one.
    if (!HasImageList())
        return false;
    auto* view = dynamic_cast<TPXView*>(AttachedMView());
    TfpxPrnForm4 form(*this, view);
    Dress(form, *this, caption, PXMsg_SaveContactSheets);
    // The heading comes from the caller on each call, and replaces any text that the constructor
    // left in the field.
    form.edtHeading->setText(heading);
    return RunWithListAtRest(form, view, pxfMultiSavePreview);
}

}
