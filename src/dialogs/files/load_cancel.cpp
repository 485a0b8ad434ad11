/*
 * Shows a progress window with a Cancel button when loading a picture takes longer than a second.
 * It follows the progress calls of the view as long as the object lives.
 */
#include "dialogs/files/load_cancel.h"

#include <QCoreApplication>

#include "io/pixolanio.h"
#include "viewer/pixolanview.h"

namespace pixolan {

TLoadCancel::TLoadCancel(TPixolanView& view)
    : fView(&view), fProgress("Opening the picture", "Cancel", 0, 100, view.window()) {
    fProgress.setWindowModality(Qt::WindowModal);
    fProgress.setAutoReset(false);
    fProgress.reset(); // or it would show itself
    fSince.start();
    view.SetOnProgress([this](void*, int percent) { Show(percent); });
}

TLoadCancel::~TLoadCancel() {
    if (fView)
        fView->SetOnProgress({});
}

void TLoadCancel::Show(int percent) {
    constexpr int Patience = 1000; // milliseconds
    if (fSince.elapsed() < Patience || fProgress.wasCanceled())
        return;
    fProgress.show();
    fProgress.setValue(percent);
    QCoreApplication::processEvents();
    // The view may have been destroyed while events were handled, so it is checked again.
    if (fView && fProgress.wasCanceled())
        fView->IO().SetAborting(true);
}

}
