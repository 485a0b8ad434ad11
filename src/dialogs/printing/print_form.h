// The base of the four forms for printing and for contact sheets: a preview with page buttons, a caption that
// counts pages, and settings that are remembered.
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
    // Loads the parameters, notifies the view, and returns when the form has closed: true after a finished
    // job.
    bool Run(TPXView* view, TPXDlgType kind);
    // Draws the preview now, without waiting for the delay after a change.
    void PrintPreview();
    int PageIndex() const { return fPageIndex; }
    int PageCount() const { return fPageCount; }

    // Prints or saves. If that fails, the form shows the reason and stays open.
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

    // `params` belong to the opener. If `over` is destroyed, the form closes and doesn't use them, as the
    // opener may be a component of that view. `delay` is the time in milliseconds from the last change to its
    // preview.
    TPXPrintForm(TIOPrintPreviewParams& params, QWidget* over, int delay);

    virtual void LoadParameters() = 0;
    virtual void SaveParameters() = 0;
    virtual TStoredSize StoredSize();
    virtual TPreviewPage DrawPreview(TBitmap& page, TSize maximum) = 0;
    // Adds the edges of a page that always stay free.
    virtual void AddEdges(TPXBitmap&) {}
    // Returns false if the user cancels.
    virtual bool Execute() = 0;

    void DelayedPrintPreview();
    // Returns " (Page 2 of 6)", including the leading blank.
    QString PageOf(int pageCount) const;
    void RestartPages() { fPageIndex = 0; }

    // The caller's layout takes ownership of the buttons.
    QPushButton* NewMainButton(TMsgLanguageWords word);
    QPushButton* NewCancelButton();
    // Places the groups in `line` side by side. If the screen has no room for all, the last ones go below the
    // others.
    QLayout* NewPanel(QBoxLayout* line);
    // Creates a group whose rows hold labels and fields in turn. A null leaves a cell empty.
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
