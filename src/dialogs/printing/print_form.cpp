/*
 * Shows a live preview of a print or contact sheet job in a modal form and runs the job when the
 * user confirms. Run loads the parameters, fits the form to the screen and opens it; the first
 * show event then starts the preview. Later changes of watched fields and of the preview's size
 * restart one timer, which leads to PrintPreview, while page buttons draw at once. Derived classes
 * supply the drawing, the job and the storage of settings. The parameters belong to the opener, so
 * nothing may touch them once fOpenerIsGone is set.
 */
#include "dialogs/printing/print_form.h"

#include <QComboBox>
#include <QEvent>
#include <QGridLayout>
#include <QGroupBox>
#include <QPushButton>
#include <QScreen>
#include <QStyle>
#include <QVBoxLayout>

#include "dialogs/forms/preview_view.h"
#include "platform/controls/application.h"
#include "platform/desktop/windows.h"
#include "platform/graphics/bitmap.h"
#include "platform/text/text.h"
#include "viewer/pixolanview.h"
#include "viewer/tools/overlay_buttons.h"

namespace pixolan {

TPXPrintForm::TPXPrintForm(TIOPrintPreviewParams& params, QWidget* over, int delay)
    : TPXDialogForm(over), qznPreview(new TPixolanView(this)), fParams(params), fDelayTime(delay) {
    setWindowFlag(Qt::WindowMaximizeButtonHint);
    qznPreview->SetBorder(false);
    qznPreview->SetBackground(clBtnFace);
    qznPreview->SetBackgroundStyle(PXGlobalSettings().PreviewImageBackgroundStyle());
    qznPreview->SetZoomFilter(PXGlobalSettings().DefaultPreviewsZoomFilter());
    qznPreview->SetMouseInteractGeneral({miZoom, miScroll});
    ForbidEditing(*qznPreview);
    qznPreview->ButtonParams().FillColor = clSilver;
    // Each click on a page button counts as handled, but only the left mouse button turns the
    // page.
    qznPreview->OnButtonClick = [this](TPixolanView&, TPXVButton button, TMouseButton mouseButton,
                                       TShiftState, bool& handled) {
        handled = true;
        if (mouseButton == mbLeft)
            TurnPage(button == pxbtPrevious ? -1 : 1);
    };
    qznPreview->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    qznPreview->installEventFilter(this);
    fDelay.setSingleShot(true);
    connect(&fDelay, &QTimer::timeout, this, [this] { Guarded([this] { PrintPreview(); }); });
    if (over)
        connect(over, &QObject::destroyed, this, [this] {
            // The flag must be set before reject(), because closing leads to done(), which would
            // otherwise write to parameters that may have gone with the opener.
            fOpenerIsGone = true;
            reject();
        });
}

void TPXPrintForm::SetDialogCaption(const QString& caption) {
    fDialogCaption = caption;
    setWindowTitle(caption);
}

// ---- Controls ----

QPushButton* TPXPrintForm::NewMainButton(TMsgLanguageWords word) {
    btnOK = fCaptions.NewButton(word);
    btnOK->setParent(this); // without a form, the next call would have no effect
    btnOK->setDefault(true);
    if (PXGlobalSettings().UseButtonGlyphsInDialogs())
        btnOK->setIcon(QIcon::fromTheme(word == PXMsg_Print ? "document-print" : "document-save"));
    connect(btnOK, &QPushButton::clicked, this, &QDialog::accept);
    return btnOK;
}

QPushButton* TPXPrintForm::NewCancelButton() {
    btnCancel = fCaptions.NewButton(PXMsg_Cancel, PXMsg_Close);
    if (PXGlobalSettings().UseButtonGlyphsInDialogs())
        btnCancel->setIcon(style()->standardIcon(QStyle::SP_DialogCancelButton));
    connect(btnCancel, &QPushButton::clicked, this, &QDialog::reject);
    return btnCancel;
}

// The second line stays empty until FitPanel finds that the screen is too narrow for the first.
QLayout* TPXPrintForm::NewPanel(QBoxLayout* line) {
    auto* lines = new QVBoxLayout;
    fPanelLine = line;
    fSecondPanelLine = new QHBoxLayout;
    lines->addLayout(fPanelLine);
    lines->addLayout(fSecondPanelLine);
    return lines;
}

// Moves groups from the end of the first line to the front of the second, which keeps their order:
// A B C D becomes A B C and D, then A B and C D. One group always stays in the first line, so the
// loop ends even on a very narrow screen.
void TPXPrintForm::FitPanel() {
    const int room = screen()->availableGeometry().width();
    while (fPanelLine && fPanelLine->count() > 1 && minimumSizeHint().width() > room) {
        fSecondPanelLine->insertItem(0, fPanelLine->takeAt(fPanelLine->count() - 1));
        // The layout must be recalculated here, or the loop would test the width from before the
        // move.
        layout()->activate();
    }
}

QWidget* TPXPrintForm::NewGrid(const TPXWording& title, const std::vector<std::vector<QWidget*>>& rows) {
    QGroupBox* group = fCaptions.NewGroup(title);
    auto* grid = new QGridLayout(group);
    for (size_t row = 0; row < rows.size(); ++row)
        for (size_t column = 0; column < rows[row].size(); ++column)
            // The last control of a row extends to the edge of the group.
            if (QWidget* control = rows[row][column])
                grid->addWidget(control, int(row), int(column), 1, column + 1 == rows[row].size() ? -1 : 1);
    return group;
}

// Combo boxes need their own overload, as the template connects to valueChanged, which they don't
// have.
QComboBox* TPXPrintForm::Watched(QComboBox* list) {
    connect(list, &QComboBox::currentIndexChanged, this, &TPXPrintForm::DelayedPrintPreview);
    return list;
}

// ---- The preview ----

void TPXPrintForm::DelayedPrintPreview() {
    if (fHaveActivated)
        fDelay.start(fHasPreviewed ? fDelayTime : 0);
}

bool TPXPrintForm::eventFilter(QObject* watched, QEvent* event) {
    if (watched == qznPreview && event->type() == QEvent::Resize)
        DelayedPrintPreview();
    return TPXDialogForm::eventFilter(watched, event);
}

// Before the first preview and after a failed one the page count is 0, and the inner max then
// keeps the index at 0.
void TPXPrintForm::TurnPage(int by) {
    fPageIndex = std::clamp(fPageIndex + by, 0, std::max(fPageCount - 1, 0));
    PrintPreview();
}

QString TPXPrintForm::PageOf(int pageCount) const {
    // The index may still be that of a longer job: with index 5 and 3 pages, the caption says page
    // 3 of 3.
    const int page = std::min(fPageIndex + 1, pageCount);
    return " (" + FormatText(LookupMsgWord(PXMsg_Page_X_Of_X), page, pageCount) + ')';
}

void TPXPrintForm::PrintPreview() {
    // A direct call also covers a waiting change, so the timer must not draw the same page again.
    fDelay.stop();
    if (fOpenerIsGone || !isVisible())
        return;
    const TPXBusyCursor busy;
    const TSize maximum{qznPreview->ClientWidth(), qznPreview->ClientHeight()};
    TBitmap page;
    TPreviewPage drawn;
    try {
        drawn = DrawPreview(page, maximum);
        // Only the layout knows how many pages there are now.
        if (const int last = std::max(drawn.PageCount - 1, 0); fPageIndex > last) {
            // If page index 5 was shown and the new layout has 3 pages, the index becomes 2 and
            // that page is drawn instead.
            fPageIndex = last;
            drawn = DrawPreview(page, maximum);
        }
    } catch (const EPlatformError& error) {
        // The caption shows the error, as a message box would appear again with every key.
        drawn = {0, " - " + error.Text()};
        // An empty page makes the code below blank the view, so nothing half drawn is shown.
        page.SetSize(0, 0);
    }
    fHasPreviewed = true;
    fPageCount = drawn.PageCount;
    setWindowTitle(fDialogCaption + drawn.CaptionPart);

    TPXVButtons buttons;
    if (fPageIndex > 0)
        buttons.Include(pxbtPrevious);
    if (fPageIndex < fPageCount - 1)
        buttons.Include(pxbtNext);
    qznPreview->SetShowButtons(buttons);
    if (page.Empty())
        return qznPreview->Blank();
    TPXBitmap shown(page);
    AddEdges(shown);
    qznPreview->Assign(shown);
    qznPreview->Fit();
}

// ---- Opening and closing ----

TPXPrintForm::TStoredSize TPXPrintForm::StoredSize() {
    // The first three members are references, so done() writes through them straight into the
    // opener's parameters.
    return {fParams.DlgWidth, fParams.DlgHeight, fParams.DlgMaximized, false};
}

bool TPXPrintForm::Run(TPXView* view, TPXDlgType kind) {
    LoadParameters();
    FitPanel();
    const TStoredSize stored = StoredSize();
    resize(size().boundedTo(screen()->availableSize()).expandedTo(minimumSizeHint()));
    // This is taken before the stored size is applied, so that done() can tell a size of the
    // user's own from the default one.
    fOriginalSize = size();
    // The -1 that done() stores for a default size fails this test, as does any size too small to
    // use.
    if (stored.Width >= 300 && stored.Height >= 200)
        resize(stored.Width, stored.Height);
    CenterFormOnMonitor(*this);
    if (stored.Maximized)
        setWindowState(Qt::WindowMaximized);
    return ShowModal(view, kind);
}

void TPXPrintForm::showEvent(QShowEvent* event) {
    TPXDialogForm::showEvent(event);
    // The flag has to be set before the call, which does nothing without it. Showing the form
    // again doesn't start another preview from here.
    if (!std::exchange(fHaveActivated, true))
        DelayedPrintPreview();
}

void TPXPrintForm::accept() {
    // No preview may be drawn during a job or while the user is asked a question.
    const bool previewWaits = fDelay.isActive();
    // Handlers that run during the job may destroy this form, so no member may be used afterwards
    // without this check.
    const QPointer<TPXPrintForm> alive(this);
    fDelay.stop();
    try {
        if (Execute())
            return TPXDialogForm::accept();
    } catch (const EPlatformError& error) {
        ShowErrorMessage(this, error.Text());
    } catch (...) { // also the failure of a handler, which may have ended the view and this form
        ReportCaughtException();
    }
    if (alive && previewWaits)
        DelayedPrintPreview();
}

void TPXPrintForm::done(int result) {
    fDelay.stop();
    if (!fOpenerIsGone) {
        if (result == Accepted)
            SaveParameters();
        const TStoredSize stored = StoredSize();
        // A maximized window has no size worth keeping, so -1 is stored and the next Run starts
        // from the default size.
        const bool isOwnSize = !isMaximized() && size() != fOriginalSize;
        stored.Width = isOwnSize ? width() : -1;
        stored.Height = isOwnSize ? height() : -1;
        if (stored.KeepsMaximized)
            stored.Maximized = isMaximized();
    }
    TPXDialogForm::done(result);
}

}
