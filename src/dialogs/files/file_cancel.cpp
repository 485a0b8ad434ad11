/*
 * Shows a progress dialog for long work and turns its Cancel button into a false result of GoesOn.
 * With a view, the constructor installs a progress handler that calls GoesOn and tells the view's
 * IO to abort, and the destructor restores the previous handler. Without one, the caller reports
 * the percentages itself, as MergeWithCancel does through a callback.
 */
#include "dialogs/files/file_cancel.h"

#include <QApplication>

#include "foundation/pxwords.h"
#include "io/pixolanio.h"
#include "viewer/pixolanview.h"

namespace pixolan {

TFileCancel::TFileCancel(QWidget* window, const QString& text)
    : fProgress(text, LookupMsgWord(PXMsg_Cancel), 0, 100, window) {
    fProgress.setWindowModality(Qt::WindowModal);
    fProgress.setAutoReset(false);
    fProgress.reset(); // or it would appear by itself
    fSince.start();
}

TFileCancel::TFileCancel(TPixolanView& view, const QString& text)
    : TFileCancel(view.window(), text.isEmpty() ? LookupMsgWord(PXMsg_OpeningThePicture) : text) {
    fView = &view;
    fBefore = view.OnProgress();
    view.SetOnProgress([this](void*, int percent) {
        if (!fWasUsed && !GoesOn(percent) && fView)
            fView->IO().SetAborting(true);
    });
}

TFileCancel::~TFileCancel() {
    // The installed handler captures this object, so it must not stay in the view any longer.
    if (fView)
        fView->SetOnProgress(fBefore);
}

bool TFileCancel::GoesOn(int percent) {
    constexpr int Patience = 1000; // milliseconds
    const QPointer open = qobject_cast<QProgressDialog*>(QApplication::activeModalWidget());
    const bool isOne = !open || open == &fProgress;
    // At the end there is nothing left to cancel, and the dialog would only catch a key that was pressed
    // meanwhile.
    const bool isTooLate = percent >= 100 && !fProgress.isVisible();
    // The own dialog waits: at 400 ms work goes on unseen, at 1200 ms the dialog appears unless
    // the work is done. A progress dialog that is already open is consulted at once.
    if (fWasUsed || (isOne && (isTooLate || fSince.elapsed() < Patience)))
        return !fWasUsed;
    if (isOne) {
        fProgress.show();
        fProgress.setValue(percent);
    }
    // A click on Cancel is only noticed through this call. It may also destroy the other dialog,
    // hence the second test of `open`.
    QCoreApplication::processEvents();
    fWasUsed = isOne ? fProgress.wasCanceled() : open && open->wasCanceled();
    return !fWasUsed;
}

bool MergeWithCancel(TPixolanView& view, TPXBitmap& merged) {
    TFileCancel cancel(view.window(), LookupMsgWord(PXMsg_MergingTheLayers));
    const std::function<bool(int)> goesOn = [&](int percent) { return cancel.GoesOn(percent); };
    return view.LayersSaveMergedTo(merged, false, view.Firing(goesOn));
}

}
