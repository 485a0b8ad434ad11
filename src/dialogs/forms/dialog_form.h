// What the library's dialogs have in common.
#pragma once

#include <QDialog>
#include <QDialogButtonBox>
#include <QPointer>

#include "dialogs/forms/captions.h"
#include "foundation/pxsettings.h"
#include "platform/controls/cursors.h"
#include "viewer/view_types.h"

namespace pixolan {

class TPXView;

// Shows the hourglass over all windows until `End` is called or the object is destroyed.
class TPXBusyCursor {
public:
    TPXBusyCursor() { SetScreenCursor(crHourGlass); }
    ~TPXBusyCursor() { End(); }
    TPXBusyCursor(const TPXBusyCursor&) = delete;
    TPXBusyCursor& operator=(const TPXBusyCursor&) = delete;

    void End();

private:
    std::optional<TCursor> fBefore = ScreenCursor();
};

// Keeps `window` above `other`. Call this in the show event of a window without a parent. Does nothing if
// `other` is null.
void StayAbove(QWidget& window, const QWidget* other);
// Sets the font that the settings specify for dialogs.
void UseDialogFont(QWidget& widget);

// Gives the fields of a form that have no name one for screen readers: the label before the field, or else
// its tool tip, the label that it shares with the field before it, or the title of the form.
void NameFields(const QWidget& form);

// Shows a box with the text and an OK button, above the window of `control` or else the active one.
void ShowErrorMessage(QWidget* control, const QString& text);

class TPXDialogForm : public QDialog, public IPXLanguageUpdatable {
public:
    // Stays above the window of `over`, or else above the active one. The window doesn't own the form, which
    // may therefore be on the stack.
    explicit TPXDialogForm(QWidget* over = nullptr);

    void UpdateLanguage() override { fCaptions.Update(); }

    // Sets the font that the opener's IO component requests, or else that of the settings.
    void UseFont(bool previewFontEnabled, const TFont& previewFont);
    // Applies the position and size in `stored`, as far as they are set, and saves them there when the form
    // closes. A form that was never moved opens in the middle of the monitor.
    void KeepBoundsIn(TPXSizeRect& stored);
    // Notifies the view, if there is one, and returns when the form has closed: true for OK. A form without a
    // given position opens in the middle of the monitor.
    bool ShowModal(TPXView* view, TPXDlgType kind);

    void done(int result) override;

    // Null until `NewButtons` has made them.
    QPushButton* btnOK = nullptr;
    QPushButton* btnCancel = nullptr;

protected:
    // Creates OK and Cancel, which close the form. The caller's layout takes ownership.
    QDialogButtonBox* NewButtons(Qt::Orientation orientation = Qt::Horizontal);

    void showEvent(QShowEvent* event) override;
    void moveEvent(QMoveEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

    TPXCaptions fCaptions;

private:
    void ScrollIfTooLarge();

    QPointer<QWidget> fOver;
    TPXSizeRect* fStoredBounds = nullptr;
    QPoint fFirstPlace;
    bool fSettled = false; // the window manager has placed the form
};

}
