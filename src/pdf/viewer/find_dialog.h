// The small window in which the user searches a document.
#pragma once

#include <QDialog>

#include "pdf/pxxPdfiumCore.h"
#include "platform/controls/timer.h"

class QCheckBox;
class QLabel;
class QLineEdit;

namespace pixolan {

class TPXPdfViewer;

// Searches one page at a time between events, so that a long document doesn't block the program.
class TPdfFindDialog : public QDialog {
public:
    TPdfFindDialog(TPXPdfViewer& viewer, QWidget* parent);

    // An empty text keeps the last one.
    void Open(const QString& text, bool allPages);
    void StartSearch(bool backwards);
    // `hit` is in screen coordinates.
    bool Covers(const QRect& hit) const;
    void MakeWayFor(const QRect& hit);

protected:
    void hideEvent(QHideEvent* event) override;

private:
    void SearchPage();

    TPXPdfViewer& fViewer;
    QLineEdit* fText;
    QCheckBox* fMatchCase;
    QLabel* fStatus;
    bool fAllPages = true;
    TPdfSearch fSearch;
    int fStep = 0;
    TTimer fTimer;
};

}
