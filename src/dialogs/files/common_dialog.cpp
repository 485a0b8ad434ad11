/*
 * Runs a file dialog drawn by Qt on behalf of TPXCommonDialog and passes its events on to the
 * owner. TaskModalDialog sets up the look, size and place of the window, runs it modally and then
 * reports the closing. Meanwhile the nested window calls back: once when it has appeared, before a
 * typed name is accepted, and before an accepted dialog closes.
 */
#include <QApplication>
#include <QComboBox>
#include <QLineEdit>
#include <QListView>
#include <QShowEvent>

#include "dialogs/forms/dialog_form.h"
#include "dialogs/pxopensavedlg.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/desktop/dialogs.h"
#include "platform/desktop/file_window.h"
#include "platform/desktop/windows.h"

namespace pixolan {

class TPXCommonDialog::TWindow : public TFileWindow {
public:
    explicit TWindow(TPXCommonDialog& owner) : fOwner(owner) {
        // The lookups of child widgets by object name, here and in the owner, need Qt's own
        // widgets, which a native dialog doesn't offer.
        setOptions(DontUseNativeDialog | HideNameFilterDetails);
    }

    QPointer<QWidget> Over;

protected:
    void showEvent(QShowEvent* event) override {
        QFileDialog::showEvent(event);
        // Spontaneous events come from the window system, for instance after minimising, and must
        // not report the opening again.
        if (event->spontaneous())
            return;
        NameFields(*this);
        StayAbove(*this, Over);
        // Queued, so that the owner hears of it after this event has been handled; by then the
        // window may already be hidden again.
        QMetaObject::invokeMethod(
            this, [this] { isVisible() ? fOwner.DoShow() : void(); }, Qt::QueuedConnection);
    }

    void accept() override {
        // The name is completed first, so that AcceptsName judges its final form. A refusal leaves
        // the dialog open.
        fOwner.CompleteName();
        if (fOwner.AcceptsName())
            QFileDialog::accept();
    }

    void done(int result) override {
        // Only an accepted dialog asks DoCanClose; cancelling can't be refused here.
        if (result != Accepted || fOwner.DoCanClose())
            QFileDialog::done(result);
    }

private:
    TPXCommonDialog& fOwner;
};

TPXCommonDialog::TPXCommonDialog() : fWindow(std::make_unique<TWindow>(*this)) {}

TPXCommonDialog::~TPXCommonDialog() = default;

QLineEdit& TPXCommonDialog::NameEdit() const {
    return *fWindow->findChild<QLineEdit*>("fileNameEdit");
}

QComboBox& TPXCommonDialog::TypeList() const {
    return *fWindow->findChild<QComboBox*>("fileTypeCombo");
}

void TPXCommonDialog::Notify(const TNotifyEvent& event) {
    // A copy is called, so the handler may reassign the event while it runs.
    if (event)
        TNotifyEvent{event}(this);
}

void TPXCommonDialog::ApplyFileView() {
    if (FileView == pxdvDefault)
        return;
    fWindow->setViewMode(FileView == pxdvDetails ? QFileDialog::Detail : QFileDialog::List);
    // Indexed by the value of FileView, so the entries must keep the order of that enumeration.
    constexpr int IconSizes[] = {16, 16, 48, 96, 256, 48, 16, 16};
    const int side = IconSizes[FileView];
    const bool nameBelow = FileView >= pxdvMediumIcons && FileView <= pxdvExtraLargeIcons;
    QListView& list = *fWindow->findChild<QListView*>("listView");
    list.setViewMode(nameBelow ? QListView::IconMode : QListView::ListMode);
    list.setFlow(FileView >= pxdvList ? QListView::TopToBottom : QListView::LeftToRight);
    list.setWrapping(true);
    list.setMovement(QListView::Static);
    list.setIconSize({side, side});
    // A side of 96 with the name below gives cells of 144 by 136, and a side of 16 with the name
    // beside it 176 by 20. The empty size turns the grid off.
    list.setGridSize(nameBelow             ? QSize(side + 48, side + 40)
                     : FileView < pxdvList ? QSize(side + 160, side + 4)
                                           : QSize());
}

bool TPXCommonDialog::TaskModalDialog() {
    ApplyFileView();
    fWindow->findChild<QWidget*>("sidebar")->setVisible(ShowPlacesBar);
    static_cast<TWindow&>(*fWindow).Over = QApplication::activeWindow();
    // A window that already has an explicit position keeps its size. The monitor's limit comes
    // last, so it wins over the minimum.
    if (!fWindow->testAttribute(Qt::WA_Moved))
        fWindow->resize(fWindow->sizeHint()
                            .expandedTo({ShowPlacesBar ? 900 : 780, 480})
                            .boundedTo(GetMonitorArea().ToQt().size()));
    CenterWindowOnActiveMonitor(*fWindow);
    const TTemporarily running(fRunning, true);
    const bool accepted = ExecuteModal(*fWindow);
    DoClose();
    return accepted;
}

void TPXCommonDialog::DoShow() {
    Notify(OnShow);
}

void TPXCommonDialog::DoClose() {
    Notify(OnClose);
}

}
