// The text field inside a rich editor. It shows the text at 100 % and handles the mouse.
#pragma once

#include <functional>
#include <optional>

#include <QDeadlineTimer>
#include <QTextEdit>

#include "layers/rich_edit/rich_edit_types.h"

namespace pixolan {

class TPXTextArea : public QTextEdit {
public:
    TPXTextArea(TPXRichEdit& owner, QTextDocument& document);

    // Calls `change`, which changes the line width.
    void LayOutAnew(const std::function<void()>& change);

protected:
    void paintEvent(QPaintEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void changeEvent(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void inputMethodEvent(QInputMethodEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dropEvent(QDropEvent* event) override;

    QMimeData* createMimeDataFromSelection() const override;
    bool canInsertFromMimeData(const QMimeData* source) const override;
    void insertFromMimeData(const QMimeData* source) override;

private:
    struct TLink {
        TCharRange Range;
        QString Address;
    };

    // Calls `type`, in which Qt inserts letters.
    void Type(const std::function<void()>& type);
    QPoint ScrollOffset() const;
    int CharacterAt(QPoint point) const; // -1 beside the text
    std::optional<TLink> LinkAt(QPoint point) const;
    void SelectWholeWords(QPoint point);
    void DragSelection(Qt::KeyboardModifiers modifiers);
    Qt::DropAction DropActionOf(const QDropEvent& event);

    TPXRichEdit& fOwner;
    std::optional<QPoint> fDragStart; // of a press in the selection
    int fPressPosition = -1;
    QDeadlineTimer fDoubleClickOver;
    bool fDragging = false;
    bool fDroppedHere = false;
    TCharRange fURLClickRange;
    Qt::MouseButton fURLClickBtn = Qt::NoButton;
};

}
