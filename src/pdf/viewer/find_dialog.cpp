/*
 * Searches the pages of a viewer in small steps driven by a timer. A search starts with a copy of
 * the text and options and with the step count at zero; each tick then tries one step in the
 * viewer and switches the timer on again only if nothing was found and steps remain. Editing the
 * text or hiding the dialog stops the timer and so ends the search. The dialog can also tell
 * whether it lies over a match and move out of its way.
 */
#include "pdf/viewer/find_dialog.h"

#include <QCheckBox>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

#include "foundation/pxwords.h"
#include "pdf/pdf_viewer.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

constexpr int CornerGap = 24; // leaves the scroll bar free

}

TPdfFindDialog::TPdfFindDialog(TPXPdfViewer& viewer, QWidget* parent)
    : QDialog(parent), fViewer(viewer), fText(new QLineEdit),
      fMatchCase(new QCheckBox(LookupMsgWord(PXMsg_MatchCase))), fStatus(new QLabel) {
    setWindowTitle(LookupMsgWord(PXMsg_Find));
    fText->setAccessibleName(windowTitle());
    auto* previous = new QPushButton(LookupMsgWord(PXMsg_Previous));
    auto* next = new QPushButton(LookupMsgWord(PXMsg_FindNext));
    fText->setMinimumWidth(fText->fontMetrics().averageCharWidth() * 36);

    auto* grid = new QGridLayout(this);
    grid->addWidget(fText, 0, 0, 1, 2);
    grid->addWidget(next, 0, 2);
    grid->addWidget(fMatchCase, 1, 0);
    grid->addWidget(fStatus, 1, 1, Qt::AlignRight);
    grid->addWidget(previous, 1, 2);
    grid->setSizeConstraint(QLayout::SetFixedSize);
    // In a dialog, a focused auto-default button takes over the Enter key. Without this, Enter
    // could search backwards after a click here.
    previous->setAutoDefault(false);
    next->setDefault(true);

    connect(next, &QPushButton::clicked, this, [this] { StartSearch(false); });
    connect(previous, &QPushButton::clicked, this, [this] { StartSearch(true); });
    connect(fText, &QLineEdit::textChanged, this, [this] {
        // The running search works on its own copy of the old text, so its results would no longer
        // fit the field.
        fTimer.SetEnabled(false);
        fStatus->clear();
    });
    fTimer.SetInterval(1);
    fTimer.OnTimer = [this] { SearchPage(); };
}

void TPdfFindDialog::Open(const QString& text, bool allPages) {
    fAllPages = allPages;
    if (!text.isEmpty())
        fText->setText(text);
    fText->selectAll();
    fText->setFocus();
    // Opens in a corner of the view, as matches are scrolled to its middle.
    if (!isVisible()) {
        // The position below depends on width(), which must be final before the first show.
        adjustSize();
        move(parentWidget()->mapToGlobal(
            QPoint(std::max(parentWidget()->width() - width() - CornerGap, 0), 0)));
    }
    show();
    raise();
    activateWindow();
}

bool TPdfFindDialog::Covers(const QRect& hit) const {
    return isVisible() && frameGeometry().intersects(hit);
}

// Moves the dialog to the other end of the view.
void TPdfFindDialog::MakeWayFor(const QRect& hit) {
    if (!Covers(hit))
        return;
    const QRect view(parentWidget()->mapToGlobal(QPoint()), parentWidget()->size());
    const bool isAbove = hit.center().y() < view.center().y();
    // Only the height changes: a match in the upper half sends the dialog to the bottom, any other
    // to the top.
    move(x(), isAbove ? view.bottom() - frameGeometry().height() : view.top());
}

void TPdfFindDialog::StartSearch(bool backwards) {
    fSearch = {fText->text(), fMatchCase->isChecked(), backwards};
    fStep = 0;
    // Text of nothing but spaces starts no search, though spaces around a word are kept in the
    // search.
    fTimer.SetEnabled(!fSearch.Text.trimmed().isEmpty());
}

void TPdfFindDialog::SearchPage() {
    // The timer must stay off after an error, and a match may lead to the destruction of this dialog.
    fTimer.SetEnabled(false);
    fStatus->clear();
    const int pages = fViewer.PageCount();
    // The viewer gets a copy, since the dialog and its fSearch may be gone before the call
    // returns. For the same reason no member is touched after a match.
    if (fViewer.FindStep(TPdfSearch(fSearch), fStep))
        return;
    // With 3 pages, a search of all tries steps 0, 1, 2 and 3 and gives up at 4. Otherwise it
    // tries 0 and 3 and gives up at 6. Without pages it ends after the first step.
    fStep += fAllPages ? 1 : pages;
    const bool goesOn = pages > 0 && fStep <= pages;
    fStatus->setText(goesOn ? FormatText(LookupMsgWord(PXMsg_Page_X_Of_X), fStep, pages)
                            : LookupMsgWord(PXMsg_TextNotFound));
    fTimer.SetEnabled(goesOn);
}

void TPdfFindDialog::hideEvent(QHideEvent* event) {
    fTimer.SetEnabled(false);
    QDialog::hideEvent(event);
}

}
