// Drag and drop of files between a control and other programs.
#pragma once

#include <functional>

#include <QObject>
#include <QPointer>
#include <QStringList>
#include <QWidget>

#include "foundation/definitions/enumerations.h"
#include "platform/controls/input.h"
#include "platform/events.h"
#include "platform/geometry.h"

class QDropEvent;

namespace pixolan {

enum TPXDropEffect : uint8_t { pxdeNone, pxdeCopy, pxdeMove, pxdeLink };
enum TPXDragResult : uint8_t {
    pxdUnknown,
    pxdDropCopy,
    pxdDropMove,
    pxdDropLink,
    pxdCanceled,
    pxdMemoryError
};

// Takes the files that are dropped on a control, and starts drags of its own. Positions are in the control's
// pixels.
class TPXFileDragDrop : private QObject, public TEventSource {
public:
    QWidget* DropControl() const { return fDropControl; }
    // The control belongs to the caller. Null also switches dropping off.
    void SetDropControl(QWidget* control);
    bool EnableDropping() const { return fEnableDropping; }
    // Has no effect without a control.
    void SetEnableDropping(bool enable);

    // What the control does with dropped files. If both are set, the Shift key moves them.
    TPXFileDragDropActions DropActions{pxdaCopy, pxdaMove};
    // Also accepts web addresses and plain text, as a list of one entry.
    bool AllowURLs = false;

    std::function<void()> OnBeginFileDrop; // something is dragged onto the control
    std::function<void(int x, int y, TShiftState shift, TPXDropEffect& effect)> OnGetDragDropEffect;
    // The handler may change the effect. The source is told the result: after pxdeMove it may delete the
    // files.
    std::function<void(int x, int y, const QStringList& files, TPXDropEffect& effect)> OnFileDrop;

    // Returns when the files have been dropped somewhere. Unless `previewSide` is 0, the mouse carries a
    // thumbnail of the first file.
    TPXDragResult InitiateDragging(const QStringList& files, TPXFileDragDropActions actions,
                                   int previewSide = 0);

private:
    bool eventFilter(QObject* object, QEvent* event) override;
    bool TakeDrag(QDropEvent& event);
    static bool Accept(QDropEvent& event, TPXDropEffect effect);
    TPXDropEffect EffectAt(const QDropEvent& event) const;
    TPoint Position(const QDropEvent& event) const;
    QStringList DroppedFiles(const QDropEvent& event) const;

    QPointer<QWidget> fDropControl;
    bool fEnableDropping = false;
};

}
