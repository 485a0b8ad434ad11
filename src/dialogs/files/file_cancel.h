// A way out of work that takes long: opening and saving files, merging layers.
#pragma once

#include <QElapsedTimer>
#include <QPointer>
#include <QProgressDialog>

#include "foundation/definitions/records.h"
#include "foundation/pxwords.h"
#include "platform/desktop/windows.h"

namespace pixolan {

class TPixolanView;
class TPXBitmap;

// While it lives, a load or save that takes long shows its progress, and can be called off.
class TFileCancel {
public:
    explicit TFileCancel(TPixolanView& view, const QString& text = {}); // that it is being opened
    // For work without a view, which asks itself.
    TFileCancel(QWidget* window, const QString& text);
    ~TFileCancel();
    TFileCancel(const TFileCancel&) = delete;
    TFileCancel& operator=(const TFileCancel&) = delete;

    // False once it was called off. A dialog that is open already, for many files, speaks for this one.
    bool GoesOn(int percent);
    bool WasUsed() const { return fWasUsed; }

private:
    QPointer<TPixolanView> fView;
    TPXProgressEvent fBefore; // who listened to it
    QProgressDialog fProgress;
    TParentGuard fGuard{fProgress};
    QElapsedTimer fSince;
    bool fWasUsed = false;
};

// All layers as one picture. False when the user has called it off.
bool MergeWithCancel(TPixolanView& view, TPXBitmap& merged);

}
