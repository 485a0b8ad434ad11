// The dialog of a scanner, made of its own options, with a preview and a frame to drag.
#pragma once

#include <map>

#include <QDialog>

#include "platform/events.h"
#include "platform/scanners/option_editors.h"
#include "platform/scanners/scanner.h"

class QCheckBox;
class QFormLayout;
class QGroupBox;
class QLabel;
class QProgressBar;
class QPushButton;
class QScrollArea;

namespace pixolan {

class TScanPreview;

// Changes go to the scanner at once. `owner` is not the dialog's parent, only the window that it stays above.
// It may be destroyed first.
class TScanDialog : public QDialog, public TEventSource {
public:
    enum class TPurpose : uint8_t { Scan, Settings };
    TScanDialog(TScanner& scanner, TPurpose purpose, const QWidget* owner);
    ~TScanDialog() override;

    // Without a handler, the button Scan accepts the dialog like OK.
    std::function<void()> OnScan;

    // While a scan runs, the settings are locked and the button Close becomes Cancel.
    void SetBusy(bool busy);
    bool IsBusy() const { return fIsBusy; }
    // -1 stands for an unknown progress.
    void SetPercent(int percent);
    // Shows the error until the next scan. A cancelled scan is not shown as an error.
    void ShowFault(const EScanError& error);
    bool IsCancelled() const { return fIsCancelled; }
    void Cancel() { fIsCancelled = true; }
    bool IsPreviewing() const { return fIsPreviewing; }
    // Called at the very end of a preview. The handler must not destroy the dialog at once, but may do so
    // later.
    std::function<void()> OnPreviewEnded;

    void reject() override;

protected:
    void closeEvent(QCloseEvent* event) override;

private:
    struct TRow {
        TOptionEditor Editor;
        QGroupBox* Group = nullptr;
        QFormLayout* Form = nullptr;
    };

    QWidget* MakeOptionPanel();
    void ShowOptions();
    void Confirm();
    void Preview();

    TScanner& fScanner;
    std::map<int, TRow> fRows; // by the option's index
    QScrollArea* fSettings;
    QWidget* fPanel = nullptr;
    TScanPreview* fPreview;
    QCheckBox* fAdvanced;
    QLabel* fStatus;
    QProgressBar* fProgress;
    QPushButton* fPreviewButton;
    QPushButton* fConfirmButton;
    QPushButton* fCloseButton;
    QString fCloseText;
    bool fIsBusy = false;
    bool fIsPreviewing = false;
    bool fIsCancelled = false;
    bool fClosesWhenIdle = false;
};

// Keeps a window that has no parent above another, which may be null.
void KeepAbove(QWidget& window, const QWidget* owner);

}
