// Lets the user cancel work that takes long: opening and saving files, merging layers.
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

// During its lifetime, loading and saving show their progress if they take long, and can be cancelled.
class TFileCancel {
public:
    explicit TFileCancel(TPixolanView& view, const QString& text = {}); // by default: that it is being opened
    // For work without a view, which must call `GoesOn` itself.
    TFileCancel(QWidget* window, const QString& text);
    ~TFileCancel();
    TFileCancel(const TFileCancel&) = delete;
    TFileCancel& operator=(const TFileCancel&) = delete;

    // Returns false after the user has cancelled. If a progress dialog for many files is already open, that
    // one is used.
    bool GoesOn(int percent);
    bool WasUsed() const { return fWasUsed; }

private:
    QPointer<TPixolanView> fView;
    TPXProgressEvent fBefore; // the view's previous handler
    QProgressDialog fProgress;
    TParentGuard fGuard{fProgress};
    QElapsedTimer fSince;
    bool fWasUsed = false;
};

// Merges all layers into one picture. Returns false if the user cancels.
bool MergeWithCancel(TPixolanView& view, TPXBitmap& merged);

}
