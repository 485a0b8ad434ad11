// A way out of a file that takes long to open or to save.
#pragma once

#include <QElapsedTimer>
#include <QPointer>
#include <QProgressDialog>

#include "platform/desktop/windows.h"

namespace pixolan {

class TPixolanView;

// While it lives, a load or save of the view that takes long shows its progress, and can be called off.
class TFileCancel {
public:
    explicit TFileCancel(TPixolanView& view, const QString& text = "Opening the picture");
    ~TFileCancel();
    TFileCancel(const TFileCancel&) = delete;
    TFileCancel& operator=(const TFileCancel&) = delete;

    bool WasUsed() const { return fProgress.wasCanceled(); }

private:
    void Show(int percent);

    QPointer<TPixolanView> fView;
    QProgressDialog fProgress;
    TParentGuard fGuard{fProgress};
    QElapsedTimer fSince;
};

}
