#include "dialogs/forms/dialog_form.h"

#include <QAbstractButton>
#include <QAbstractItemView>
#include <QApplication>
#include <QLabel>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QScrollBar>
#include <QShowEvent>
#include <QStyle>
#include <QVBoxLayout>
#include <QWindow>

#include "platform/desktop/message_box.h"
#include "platform/desktop/windows.h"
#include "viewer/pxview.h"

namespace pixolan {

namespace {

QWidget* WindowOf(QWidget* control) {
    return control && control->isVisible() ? control->window() : QApplication::activeWindow();
}

}

void TPXBusyCursor::End() {
    if (const std::optional<TCursor> before = std::exchange(fBefore, std::nullopt))
        SetScreenCursor(*before);
}

void StayAbove(QWidget& window, const QWidget* other) {
    if (other && window.windowHandle())
        window.windowHandle()->setTransientParent(other->windowHandle());
}

void UseDialogFont(QWidget& widget) {
    // If no font was chosen, the settings return the system's font. The widget already has that, with
    // hinting.
    const std::optional<TFont> wanted = PXGlobalSettings().DefaultDialogFont();
    const QFontInfo system(QApplication::font());
    if (wanted && (wanted->Name() != system.family() || wanted->Size() != system.pointSize()))
        widget.setFont(ToQFont(*wanted));
}

void ShowErrorMessage(QWidget* control, const QString& text) {
    ShowMessageBox(WindowOf(control), QMessageBox::Critical, QApplication::applicationDisplayName(), text);
}

TPXDialogForm::TPXDialogForm(QWidget* over) : fOver(WindowOf(over)) {}

void TPXDialogForm::UseFont(bool previewFontEnabled, const TFont& previewFont) {
    if (previewFontEnabled)
        setFont(ToQFont(previewFont));
    else
        UseDialogFont(*this);
}

void TPXDialogForm::KeepBoundsIn(TPXSizeRect& stored) {
    fStoredBounds = &stored;
    const QSize usual = testAttribute(Qt::WA_Resized) ? size() : sizeHint();
    resize(QSize(stored.Width > 0 ? stored.Width : usual.width(),
                 stored.Height > 0 ? stored.Height : usual.height())
               .boundedTo(screen()->availableSize())
               .expandedTo(minimumSizeHint()));
    // The monitor on which the form was last may have been removed.
    if (stored.Left < 0 || stored.Top < 0 || !QGuiApplication::screenAt({stored.Left, stored.Top}))
        CenterFormOnMonitor(*this);
    else
        move(stored.Left, stored.Top);
}

// With a large font on a small monitor, OK would be below the edge of the screen.
void TPXDialogForm::ScrollIfTooLarge() {
    const QSize least = minimumSizeHint();
    if (!layout() || least == least.boundedTo(screen()->availableSize()))
        return;
    auto* content = new QWidget;
    content->setLayout(layout()); // also moves the controls
    auto* frame = new QScrollArea;
    frame->setFrameShape(QFrame::NoFrame);
    frame->setWidgetResizable(true);
    frame->setWidget(content);
    auto* whole = new QVBoxLayout(this);
    whole->setContentsMargins({});
    whole->addWidget(frame);
    resize(size() + QSize(frame->verticalScrollBar()->sizeHint().width(), 0));
    CenterFormOnMonitor(*this);
}

bool TPXDialogForm::ShowModal(TPXView* view, TPXDlgType kind) {
    if (view)
        view->Fire(view->OnShowDialog, *view, kind, *this);
    ScrollIfTooLarge();
    if (!testAttribute(Qt::WA_Moved)) { // or the window manager would put it anywhere
        if (!testAttribute(Qt::WA_Resized))
            adjustSize();
        CenterFormOnMonitor(*this);
    }
    return exec() == Accepted;
}

QDialogButtonBox* TPXDialogForm::NewButtons(Qt::Orientation orientation) {
    auto* buttons = new QDialogButtonBox(orientation);
    // The box makes OK the default button when it is shown. A call here would have no effect, as the box has
    // no form yet.
    btnOK = fCaptions.Caption(buttons->addButton(QString(), QDialogButtonBox::AcceptRole), PXMsg_OK);
    btnCancel = fCaptions.Caption(buttons->addButton(QString(), QDialogButtonBox::RejectRole), PXMsg_Cancel);
    if (PXGlobalSettings().UseButtonGlyphsInDialogs()) {
        btnOK->setIcon(style()->standardIcon(QStyle::SP_DialogOkButton));
        btnCancel->setIcon(style()->standardIcon(QStyle::SP_DialogCancelButton));
    }
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    return buttons;
}

void NameFields(const QWidget& form) {
    const QList<QLabel*> labels = form.findChildren<QLabel*>();
    QList<QWidget*> named;
    for (const QLabel* label : labels)
        named << label->buddy();
    const auto hasName = [&](QWidget* control) {
        const auto* button = qobject_cast<QAbstractButton*>(control);
        return (button && !button->text().isEmpty()) || !control->accessibleName().isEmpty() ||
               named.contains(control);
    };
    QLabel* label = nullptr; // of the fields that follow it
    bool isTaken = false;    // by the first of them
    for (QWidget* control : form.findChildren<QWidget*>()) {
        if (auto* text = qobject_cast<QLabel*>(control)) {
            label = text->text().size() > 1 ? text : nullptr; // not the x between width and height
            isTaken = text->buddy();
            continue;
        }
        if (control->focusPolicy() == Qt::NoFocus || control->focusProxy() || control->window() != &form)
            continue;
        if (hasName(control)) {
            if (label && label->buddy() != control)
                label = nullptr;
            continue;
        }
        const bool isFirst = label && !std::exchange(isTaken, true);
        if (isFirst && !qobject_cast<QAbstractItemView*>(control)) // item views ignore their label
            label->setBuddy(control);
        else if (!isFirst && !control->toolTip().isEmpty())
            control->setAccessibleName(control->toolTip());
        else
            control->setAccessibleName(label ? label->text() : form.windowTitle());
    }
    // Qt doesn't find the label of a field that has another parent.
    for (const QLabel* each : labels)
        if (QWidget* field = each->buddy(); field && field->parentWidget() != each->parentWidget())
            field->setAccessibleName(each->text());
}

void TPXDialogForm::showEvent(QShowEvent* event) {
    if (!event->spontaneous()) {
        NameFields(*this);
        StayAbove(*this, fOver);
        fFirstPlace = pos();
    }
    QDialog::showEvent(event);
}

// The window manager adds its frame after the form is shown, which is no move by the user.
void TPXDialogForm::moveEvent(QMoveEvent* event) {
    QDialog::moveEvent(event);
    if (!fSettled)
        fFirstPlace = pos();
}

void TPXDialogForm::paintEvent(QPaintEvent* event) {
    fSettled = true;
    QDialog::paintEvent(event);
}

void TPXDialogForm::done(int result) {
    if (fStoredBounds) {
        if (fStoredBounds->Left >= 0 || pos() != fFirstPlace) {
            fStoredBounds->Left = x();
            fStoredBounds->Top = y();
        }
        fStoredBounds->Width = width();
        fStoredBounds->Height = height();
    }
    QDialog::done(result);
}

}
