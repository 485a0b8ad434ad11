// What the four forms for printing and for contact sheets have in common: a preview with page buttons, a
// caption that counts pages, and settings that are remembered.
#pragma once

#include <QTimer>

#include "dialogs/forms/dialog_form.h"
#include "io/printing/preview_params.h"

class QBoxLayout;

namespace pixolan {

class TBitmap;
class TPixolanView;
class TPXBitmap;

class TPXPrintForm : public TPXDialogForm {
public:
    const QString& DialogCaption() const { return fDialogCaption; }
    void SetDialogCaption(const QString& caption);
    // Loads the parameters, tells the view, and returns when the form has closed. True after a finished job.
    bool Run(TPXView* view, TPXDlgType kind);
    // Draws the preview now, also when a change still waits for its delay.
    void PrintPreview();
    int PageIndex() const { return fPageIndex; }
    int PageCount() const { return fPageCount; }

    // Prints or saves. When that fails the form says why, and stays open.
    void accept() override;
    void done(int result) override;

    TPixolanView* qznPreview;

protected:
    struct TStoredSize {
        int& Width;
        int& Height;
        bool& Maximized;
        bool KeepsMaximized;
    };
    struct TPreviewPage {
        int PageCount = 0;
        QString CaptionPart = {};
    };

    // `params` are the opener's. The form closes, and touches nothing, when `over` is destroyed: the opener
    // may be that view's own component. `delay`: milliseconds between the last change and its preview.
    TPXPrintForm(TIOPrintPreviewParams& params, QWidget* over, int delay);

    virtual void LoadParameters() = 0;
    virtual void SaveParameters() = 0;
    virtual TStoredSize StoredSize();
    virtual TPreviewPage DrawPreview(TBitmap& page, TSize maximum) = 0;
    // Adds what stays free around a page in any case.
    virtual void AddEdges(TPXBitmap&) {}
    // False when the user has called it off.
    virtual bool Execute() = 0;

    void DelayedPrintPreview();
    // "(Page 2 of 6)" with its blank before it.
    QString PageOf(int pageCount) const;
    void RestartPages() { fPageIndex = 0; }

    // For a layout to take over.
    QPushButton* NewMainButton(TMsgLanguageWords word);
    QPushButton* NewCancelButton();
    // The groups that stand beside one another in `line`. Where the screen has no room for all, the last ones
    // go below them.
    QLayout* NewPanel(QBoxLayout* line);
    // A group whose rows are labels and fields in turn; null leaves a place empty.
    QWidget* NewGrid(const TPXWording& title, const std::vector<std::vector<QWidget*>>& rows);
    QLabel* NewFieldLabel(TMsgLanguageWords word) { return fCaptions.NewLabel({word, ":"}); }
    template <typename Field>
    Field* Watched(Field* field) {
        connect(field, &Field::valueChanged, this, &TPXPrintForm::DelayedPrintPreview);
        return field;
    }
    QComboBox* Watched(QComboBox* list);

    void showEvent(QShowEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

    TIOPrintPreviewParams& fParams;

private:
    void TurnPage(int by);
    void FitPanel();

    QBoxLayout* fPanelLine = nullptr;
    QBoxLayout* fSecondPanelLine = nullptr;
    QString fDialogCaption;
    QTimer fDelay;
    int fDelayTime;
    int fPageIndex = 0;
    int fPageCount = 0;
    bool fHaveActivated = false;
    bool fHasPreviewed = false;
    bool fOpenerIsGone = false;
    QSize fOriginalSize;
};

}
