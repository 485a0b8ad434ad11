// A way out of a file that takes long to open.
#pragma once

#include <QElapsedTimer>
#include <QPointer>
#include <QProgressDialog>

#include "platform/desktop/windows.h"

namespace pixolan {

class TPixolanView;

// While it lives, a load of the view that takes long shows its progress, and can be called off.
class TLoadCancel {
public:
    explicit TLoadCancel(TPixolanView& view);
    ~TLoadCancel();
    TLoadCancel(const TLoadCancel&) = delete;
    TLoadCancel& operator=(const TLoadCancel&) = delete;

    bool WasUsed() const { return fProgress.wasCanceled(); }

private:
    void Show(int percent);

    QPointer<TPixolanView> fView;
    QProgressDialog fProgress;
    TParentGuard fGuard{fProgress};
    QElapsedTimer fSince;
};

}
