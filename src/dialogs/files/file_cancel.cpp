#include "dialogs/files/file_cancel.h"

#include <QCoreApplication>

#include "io/pixolanio.h"
#include "viewer/pixolanview.h"

namespace pixolan {

TFileCancel::TFileCancel(TPixolanView& view, const QString& text)
    : fView(&view), fProgress(text, "Cancel", 0, 100, view.window()) {
    fProgress.setWindowModality(Qt::WindowModal);
    fProgress.setAutoReset(false);
    fProgress.reset(); // or it would show itself
    fSince.start();
    view.SetOnProgress([this](void*, int percent) { Show(percent); });
}

TFileCancel::~TFileCancel() {
    if (fView)
        fView->SetOnProgress({});
}

void TFileCancel::Show(int percent) {
    constexpr int Patience = 1000; // milliseconds
    if (fSince.elapsed() < Patience || fProgress.wasCanceled())
        return;
    fProgress.show();
    fProgress.setValue(percent);
    QCoreApplication::processEvents();
    if (fView && fProgress.wasCanceled())
        fView->IO().SetAborting(true);
}

}
