#include "viewer/input/file_drag_drop.h"

#include <QApplication>
#include <QDrag>
#include <QDropEvent>
#include <QMimeData>
#include <QPixmap>
#include <QUrl>

#include "bitmap/pxxShellThumbnails.h"
#include "foundation/desktop/clipboard_files.h"
#include "platform/controls/application.h"
#include "platform/files/native_names.h"

namespace pixolan {

namespace {

Qt::DropAction ToDropAction(TPXDropEffect effect) {
    constexpr Qt::DropAction actions[] = {Qt::IgnoreAction, Qt::CopyAction, Qt::MoveAction, Qt::LinkAction};
    return actions[effect];
}

}

void TPXFileDragDrop::SetDropControl(QWidget* control) {
    if (control == fDropControl)
        return;
    const bool enable = fEnableDropping && control;
    SetEnableDropping(false);
    fDropControl = control;
    SetEnableDropping(enable);
}

void TPXFileDragDrop::SetEnableDropping(bool enable) {
    if (enable == fEnableDropping || (enable && !fDropControl))
        return;
    fEnableDropping = enable;
    if (!fDropControl)
        return;
    fDropControl->setAcceptDrops(enable);
    if (enable)
        fDropControl->installEventFilter(this);
    else
        fDropControl->removeEventFilter(this);
}

TPoint TPXFileDragDrop::Position(const QDropEvent& event) const {
    const QPoint point = (event.position() * fDropControl->devicePixelRatioF()).toPoint();
    return {point.x(), point.y()};
}

TPXDropEffect TPXFileDragDrop::EffectAt(const QDropEvent& event) const {
    const bool copies = DropActions.Has(pxdaCopy), moves = DropActions.Has(pxdaMove);
    const bool shift = event.modifiers() & Qt::ShiftModifier;
    TPXDropEffect effect = moves && (shift || !copies) ? pxdeMove : copies ? pxdeCopy : pxdeNone;
    const TPoint at = Position(event);
    Fire(OnGetDragDropEffect, at.X, at.Y, ShiftStateOf(event.modifiers(), event.buttons()), effect);
    return effect;
}

// Returns false when the source doesn't offer the effect. Other programs only report the action that they
// propose. File managers propose to move, but let the target copy as well.
bool TPXFileDragDrop::Accept(QDropEvent& event, TPXDropEffect effect) {
    const Qt::DropAction action = ToDropAction(effect);
    Qt::DropActions offered = event.possibleActions();
    if (!event.source() && offered.testFlag(Qt::MoveAction))
        offered |= Qt::CopyAction;
    const bool accepted = action != Qt::IgnoreAction && offered.testFlag(action);
    event.setDropAction(accepted ? action : Qt::IgnoreAction);
    event.setAccepted(accepted);
    return accepted;
}

QStringList TPXFileDragDrop::DroppedFiles(const QDropEvent& event) const {
    const QMimeData& data = *event.mimeData();
    const QStringList files = LocalFilesOf(data);
    if (!files.isEmpty() || !AllowURLs)
        return files;
    const QString text = data.hasUrls() ? data.urls().front().toString(QUrl::FullyEncoded) : data.text();
    return text.isEmpty() ? QStringList() : QStringList(text);
}

// No exception may pass through Qt: it would end a program that doesn't catch it.
bool TPXFileDragDrop::eventFilter(QObject* object, QEvent* event) {
    const QEvent::Type type = event->type();
    if (object != fDropControl ||
        (type != QEvent::DragEnter && type != QEvent::DragMove && type != QEvent::Drop))
        return false;
    auto& drop = static_cast<QDropEvent&>(*event);
    try {
        return TakeDrag(drop);
    } catch (...) {
        ReportCaughtException();
        Accept(drop, pxdeNone);
        return true;
    }
}

bool TPXFileDragDrop::TakeDrag(QDropEvent& drop) {
    const QEvent::Type type = drop.type();
    if (type == QEvent::DragEnter)
        Fire(OnBeginFileDrop);
    const QStringList files = DroppedFiles(drop);
    TPXDropEffect effect = EffectAt(drop);
    // A window behind a modal dialog takes no files.
    const QWidget* const question = QApplication::activeModalWidget();
    const bool isWanted = !files.isEmpty() && OnFileDrop && (!question || question == fDropControl->window());
    if (!isWanted)
        effect = pxdeNone;
    // A control without drop actions is still notified of the files. Qt delivers a drop only if its effect
    // was accepted.
    const bool onlyListens = isWanted && effect == pxdeNone && DropActions.IsEmpty();
    if (!Accept(drop, onlyListens ? pxdeCopy : effect)) {
        // A control that refuses the first event would not be asked again at another place.
        if (type == QEvent::DragEnter && !files.isEmpty())
            drop.accept();
        return true;
    }
    if (type == QEvent::Drop) {
        const TPoint at = Position(drop);
        try {
            Fire(OnFileDrop, at.X, at.Y, files, effect);
        } catch (const EControlDestroyed& e) {
            if (e.Raised)
                throw;
        }
        Accept(drop, effect);
    }
    return true;
}

TPXDragResult TPXFileDragDrop::InitiateDragging(const QStringList& files, TPXFileDragDropActions actions,
                                                int previewSide) {
    if (files.isEmpty())
        return pxdUnknown;
    QList<QUrl> urls;
    for (const QString& file : files)
        urls << UrlOfFile(file);
    auto* data = new QMimeData;
    data->setUrls(urls);
    // QDrag deletes itself after the drop.
    auto* drag = new QDrag(fDropControl ? static_cast<QObject*>(fDropControl) : this);
    drag->setMimeData(data);
    if (const QImage preview =
            previewSide > 0 ? GetExplorerThumbnail(files.front(), previewSide, previewSide) : QImage();
        !preview.isNull()) {
        drag->setPixmap(QPixmap::fromImage(preview));
        drag->setHotSpot({preview.width() / 2, preview.height() * 3 / 4});
    }
    Qt::DropActions allowed;
    allowed.setFlag(Qt::CopyAction, actions.Has(pxdaCopy) || actions.IsEmpty());
    allowed.setFlag(Qt::MoveAction, actions.Has(pxdaMove) || actions.IsEmpty());
    // By default Qt would move the files, but a picture that is dragged to another program must stay in its
    // folder.
    switch (drag->exec(allowed, allowed.testFlag(Qt::CopyAction) ? Qt::CopyAction : Qt::MoveAction)) {
    case Qt::CopyAction:
        return pxdDropCopy;
    case Qt::MoveAction:
    case Qt::TargetMoveAction:
        return pxdDropMove;
    case Qt::LinkAction:
        return pxdDropLink;
    case Qt::IgnoreAction:
        return pxdCanceled;
    default:
        return pxdUnknown;
    }
}

}
