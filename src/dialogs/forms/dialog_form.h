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

// The hourglass over all windows, for as long as the object lives or until `End`.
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

// Called in the show event of a window without a parent. Nothing happens for null.
void StayAbove(QWidget& window, const QWidget* other);
// The font that the settings have for dialogs.
void UseDialogFont(QWidget& widget);

// A box with the text and an OK button, over the window of `control` or else the active one.
void ShowErrorMessage(QWidget* control, const QString& text);

class TPXDialogForm : public QDialog, public IPXLanguageUpdatable {
public:
    // Stays above the window of `over`, or else above the active one. That window doesn't own it, so a form
    // may stand on the stack whatever happens to the window.
    explicit TPXDialogForm(QWidget* over = nullptr);

    void UpdateLanguage() override { fCaptions.Update(); }

    // The font that the opener's IO component asks for, or else that of the settings.
    void UseFont(bool previewFontEnabled, const TFont& previewFont);
    // Gives the form the place and the size in `stored`, as far as it has them, and puts them back there when
    // the form closes. A form that was never moved opens in the middle of the monitor.
    void KeepBoundsIn(TPXSizeRect& stored);
    // Tells the view, if there is one, and returns when the form has closed. True for OK. A form that has
    // been given no place opens in the middle of the monitor.
    bool ShowModal(TPXView* view, TPXDlgType kind);

    void done(int result) override;

    // Null until `NewButtons` has made them.
    QPushButton* btnOK = nullptr;
    QPushButton* btnCancel = nullptr;

protected:
    // OK and Cancel, which close the form; for a layout to take over.
    QDialogButtonBox* NewButtons(Qt::Orientation orientation = Qt::Horizontal);

    void showEvent(QShowEvent* event) override;
    void moveEvent(QMoveEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

    TPXCaptions fCaptions;

private:
    void ScrollIfTooLarge();
    void NameFields();

    QPointer<QWidget> fOver;
    TPXSizeRect* fStoredBounds = nullptr;
    QPoint fFirstPlace;
    bool fSettled = false; // the window manager has placed the form
};

}
