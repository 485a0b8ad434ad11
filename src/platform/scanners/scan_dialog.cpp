/*
 * Shows a scanner's options as rows of controls beside a preview, and keeps the scanner itself as
 * the only store of the settings. A change in a control or in the preview's frame is written to
 * the scanner, after which ShowOptions reads the options again and refreshes the controls, the
 * visible rows and the frame. SetBusy switches between the idle and the scanning state. A cancel
 * only sets a flag, which the running scan has to poll, and a window closed during a scan is
 * rejected once SetBusy(false) is called.
 */
#include "platform/scanners/scan_dialog.h"

#include <QApplication>
#include <QCheckBox>
#include <QCloseEvent>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QScrollArea>
#include <QScrollBar>
#include <QWindow>

#include "platform/controls/application.h"
#include "platform/scanners/scan_job.h"
#include "platform/scanners/scan_preview.h"
#include "platform/scanners/scan_settings.h"

namespace pixolan {

static constexpr double PreviewDpi = 75;

// Does nothing while the owner has no native window yet.
void KeepAbove(QWidget& window, const QWidget* owner) {
    if (!owner || !owner->window()->windowHandle())
        return;
    // Called for its side effect: it creates the native window, without which `windowHandle()`
    // would be null.
    window.winId();
    window.windowHandle()->setTransientParent(owner->window()->windowHandle());
}

TScanDialog::TScanDialog(TScanner& scanner, TPurpose purpose, const QWidget* owner)
    : fScanner(scanner), fSettings(new QScrollArea), fPreview(new TScanPreview),
      fAdvanced(new QCheckBox("Show &all settings")), fStatus(new QLabel), fProgress(new QProgressBar),
      fPreviewButton(new QPushButton("&Preview")),
      fConfirmButton(new QPushButton(purpose == TPurpose::Scan ? "&Scan" : "OK")),
      fCloseButton(new QPushButton), fCloseText(purpose == TPurpose::Scan ? "Close" : "Cancel") {
    setWindowTitle(scanner.Info().Name);
    setAttribute(Qt::WA_QuitOnClose, false);
    fSettings->setWidget(fPanel = MakeOptionPanel());
    fSettings->setWidgetResizable(true);
    fSettings->setFrameShape(QFrame::NoFrame);
    fStatus->setTextFormat(Qt::PlainText);
    fStatus->setStyleSheet("font-weight: bold");

    auto* body = new QHBoxLayout;
    body->addWidget(fSettings);
    body->addWidget(fPreview, 1);
    auto* foot = new QHBoxLayout;
    foot->addWidget(fAdvanced);
    foot->addWidget(fStatus, 1);
    foot->addWidget(fProgress, 2);
    for (QPushButton* button : {fPreviewButton, fConfirmButton, fCloseButton})
        foot->addWidget(button);
    auto* layout = new QVBoxLayout(this);
    layout->addLayout(body, 1);
    layout->addLayout(foot);
    fConfirmButton->setDefault(true);

    // Reads the options back after the change, so that the frame shows the area that the scanner
    // now reports.
    fPreview->OnAreaChosen = [this](const QRectF& area) {
        SetArea(fScanner, area);
        ShowOptions();
    };
    connect(fAdvanced, &QCheckBox::toggled, this, &TScanDialog::ShowOptions);
    connect(fPreviewButton, &QPushButton::clicked, this, &TScanDialog::Preview);
    connect(fConfirmButton, &QPushButton::clicked, this, &TScanDialog::Confirm);
    connect(fCloseButton, &QPushButton::clicked, this, &TScanDialog::reject);
    // Also fills the controls for the first time through ShowOptions, so the panel and its rows
    // must exist by now.
    SetBusy(false);
    resize(820, 580);
    KeepAbove(*this, owner);
}

// Blocks signals, as a field that loses the focus during the destruction would still change the scanner.
TScanDialog::~TScanDialog() {
    for (const auto& [index, row] : fRows)
        row.Editor.Control->blockSignals(true);
}

// Makes one row for each option and records it in `fRows`. Only neighbours with the same group
// share a box: the groups A, A, B, A give three boxes.
QWidget* TScanDialog::MakeOptionPanel() {
    auto* panel = new QWidget;
    auto* groups = new QVBoxLayout(panel);
    groups->setContentsMargins(0, 0, 6, 0);
    QGroupBox* group = nullptr;
    QFormLayout* form = nullptr;
    for (const TScanOption& option : fScanner.Options()) {
        // Preview sets this option itself.
        if (option.Name == u"preview")
            continue;
        if (!group || group->title() != option.Group) {
            groups->addWidget(group = new QGroupBox(option.Group));
            form = new QFormLayout(group);
        }
        // The handler outlives the loop, so it holds a copy of the option's name. It refreshes all
        // rows, as one setting may alter the values, limits or availability of others.
        const TOptionEditor editor =
            MakeOptionEditor(option, [this, name = option.Name](const QVariant& value) {
                fScanner.SetOption(name, value);
                ShowOptions();
            });
        editor.Control->setObjectName(option.Name);
        // The tag makes Qt treat the tip as rich text, which it wraps. The description must then
        // be escaped, or a "<" in it would be read as markup.
        editor.Control->setToolTip("<p>" + option.Description.toHtmlEscaped() + "</p>");
        if (option.Type == TScanOptionType::Switch || option.Type == TScanOptionType::Button)
            form->addRow(editor.Control);
        else
            form->addRow(option.Title, editor.Control);
        fRows[option.Index] = {editor, group, form};
    }
    groups->addStretch();
    return panel;
}

void TScanDialog::ShowOptions() {
    const TScanOptions options = fScanner.Options();
    std::map<QGroupBox*, bool> groupsInUse;
    for (const TScanOption& option : options) {
        const auto found = fRows.find(option.Index);
        // Skips options without a row, such as the preview option or one that was not listed when
        // the panel was made.
        if (found == fRows.end())
            continue;
        const TRow& row = found->second;
        const bool isShown = option.IsActive && (!option.IsAdvanced || fAdvanced->isChecked());
        row.Editor.Show(option);
        row.Form->setRowVisible(row.Editor.Control, isShown);
        // Creates the entry even for a hidden row, so that a group whose rows are all hidden gets
        // hidden below.
        groupsInUse[row.Group] |= isShown;
    }
    for (const auto& [group, isInUse] : groupsInUse)
        group->setVisible(isInUse);
    // Makes the list as wide as its content, as it scrolls only up and down.
    fSettings->setMinimumWidth(std::max(360, fPanel->minimumSizeHint().width() +
                                                 fSettings->verticalScrollBar()->sizeHint().width()));
    fPreview->SetBed(BedSize(options), CurrentArea(options));
    // A preview would use up the first sheet of the feeder.
    fPreviewButton->setEnabled(!fIsBusy && !PaperHandling(options).UsesFeeder);
}

void TScanDialog::SetBusy(bool busy) {
    fIsBusy = busy;
    // Cleared on both changes of state, so a cancel never carries over to the next scan.
    fIsCancelled = false;
    if (busy) {
        fStatus->clear();
        // Done before the other controls are disabled, as Qt would move the focus on from a
        // disabled one by itself.
        fCloseButton->setFocus();
    }
    for (QWidget* control : std::initializer_list<QWidget*>{fPanel, fPreview, fAdvanced, fConfirmButton})
        control->setEnabled(!busy);
    fCloseButton->setText(busy ? "Cancel" : fCloseText);
    // Has to wait until the button is enabled again, since a disabled widget takes no focus.
    if (!busy)
        fConfirmButton->setFocus();
    fProgress->setVisible(busy);
    SetPercent(-1);
    ShowOptions();
    // Carries out the close that closeEvent put off. The flag is cleared first, so this happens
    // once.
    if (!busy && std::exchange(fClosesWhenIdle, false))
        QDialog::reject();
}

void TScanDialog::SetPercent(int percent) {
    // A range from 0 to 0 turns the bar into a busy indicator without a percentage.
    fProgress->setRange(0, percent < 0 ? 0 : 100);
    fProgress->setValue(percent);
}

void TScanDialog::ShowFault(const EScanError& error) {
    fStatus->setText(error.Fault == TScanFault::Cancelled ? QString() : error.Text());
}

// Escape and the close button both arrive here. During a scan they only request a cancel, and the
// window stays open.
void TScanDialog::reject() {
    if (fIsBusy)
        Cancel();
    else
        QDialog::reject();
}

// Closes the window even during a scan: the program may be about to end, and would go on without a window if
// this one refused to close. The owner is told when the scan has left the stack.
void TScanDialog::closeEvent(QCloseEvent* event) {
    if (!fIsBusy)
        return QDialog::closeEvent(event);
    Cancel();
    fClosesWhenIdle = true;
    event->accept();
}

void TScanDialog::Confirm() {
    // Moves the focus so that a number that is still being typed is accepted.
    fConfirmButton->setFocus();
    if (OnScan)
        Guarded([this] { Fire(OnScan); });
    else
        accept();
}

// Takes the choice nearest to PreviewDpi; of two equally near ones the first wins, so 50, 100, 300
// gives 50. Without choices the value is clamped to the range, so a minimum of 100 gives 100.
static double PreviewResolution(const TScanOption* option) {
    if (!option || option->Choices.isEmpty())
        return option && option->HasRange ? std::clamp(PreviewDpi, option->Minimum, option->Maximum)
                                          : PreviewDpi;
    const auto distance = [](const QVariant& dpi) { return std::abs(dpi.toDouble() - PreviewDpi); };
    return std::ranges::min(option->Choices, {}, distance).toDouble();
}

void TScanDialog::Preview() {
    fIsPreviewing = true;
    SetBusy(true);
    // Taken before anything is changed for the preview, and restored after success and after a
    // scan error alike.
    const QByteArray settings = SaveScanSettings(fScanner.Options());
    fScanner.SetOption("preview", true);
    for (const Qt::Orientation direction : {Qt::Horizontal, Qt::Vertical})
        SetResolution(fScanner, direction,
                      PreviewResolution(ResolutionOption(fScanner.Options(), direction)));
    // The preview widget stretches the picture over the whole bed, so the whole bed must be
    // scanned.
    SetArea(fScanner, QRectF({}, BedSize(fScanner.Options())));
    try {
        // The callback refers to `job` before it is constructed, which works because the
        // constructor only stores it. The job ends with the `try` block, so its destructor frees
        // the scanner before the settings are restored.
        TScanJob job(fScanner, [&] {
            SetPercent(job.Percent());
            return fIsCancelled;
        });
        job.StartPage();
        const QByteArray dib = job.ReadDIB();
        fPreview->SetPicture(QImage::fromData(BmpFileHeaderFor(dib) + dib, "BMP"));
    } catch (const EScanError& error) {
        ShowFault(error);
    }
    RestoreScanSettings(fScanner, settings);
    SetBusy(false);
    // Still set during SetBusy(false), which may close the dialog, so that code reacting to the
    // close can see that a preview is on the stack.
    fIsPreviewing = false;
    Guarded([this] { Fire(OnPreviewEnded); });
}

}
