// Printers through Qt's print support.
#include <QApplication>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QLibrary>
#include <QLineEdit>
#include <QPointer>
#include <QPrintDialog>
#include <QPrintEngine>
#include <QPrinter>
#include <QPrinterInfo>
#include <QPushButton>
#include <QSpinBox>
#include <numeric>

#include "platform/desktop/windows.h"
#include "platform/engines/print_engine.h"
#include "platform/graphics/paper_painting.h"

namespace pixolan {

namespace {

constexpr auto CupsOptions = QPrintEngine::PrintEnginePropertyKey(0xfe00); // names and values

class TQtPrinter final : public QPrinter, public TTextKeeper {
public:
    using QPrinter::QPrinter;
};

// Chooses among a document's pages by itself. Qt hands a list such as "2,4-5", and odd or even pages, to the
// printer, which would leave out pages of all later jobs, too. Debian 12 even refuses such lists.
class TPrintDialog final : public QPrintDialog {
public:
    using QPrintDialog::QPrintDialog;

    int CurrentPage = -1;         // all pages are counted from 0
    std::vector<int> ChosenPages; // at first all

    void accept() override {
        auto* all = findChild<QAbstractButton*>("printAll");
        auto* pageSet = findChild<QComboBox*>("pageSetCombo"); // all, odd or even pages
        const auto *from = findChild<QSpinBox*>("from"), *to = findChild<QSpinBox*>("to");
        const auto* list = findChild<QLineEdit*>("pagesLineEdit");
        if (!all || !pageSet || !from || !to || !list)
            return QPrintDialog::accept();
        QAbstractButton* choice = all;
        for (const char* name : {"printRange", "pagesRadioButton", "printCurrentPage"})
            if (auto* button = findChild<QAbstractButton*>(name); button && button->isChecked())
                choice = button;
        const QString name = choice->objectName();
        const QPageRanges listed = QPageRanges::fromString(list->text());
        if (name == "pagesRadioButton" && listed.isEmpty())
            return QPrintDialog::accept(); // Qt tells what is wrong with the list

        const int set = pageSet->currentIndex();
        ChosenPages.clear();
        for (int page = minPage(); page <= maxPage(); ++page) {
            const bool isInSet = set == 0 || page % 2 == set % 2;
            if (name == "printCurrentPage"   ? page - 1 == CurrentPage
                : name == "printRange"       ? isInSet && page >= from->value() && page <= to->value()
                : name == "pagesRadioButton" ? isInSet && listed.contains(page)
                                             : isInSet)
                ChosenPages.push_back(page - 1);
        }
        if (ChosenPages.empty()) // such as the even pages from 3 to 3
            return choice->setFocus();
        all->setChecked(true);
        pageSet->setCurrentIndex(0);
        QPrintDialog::accept();
        // The dialog stays open when the user doesn't want to replace a file.
        choice->setChecked(true);
        pageSet->setCurrentIndex(set);
    }
};

class TQtPrintDevice final : public IPrintDevice {
public:
    explicit TQtPrintDevice(const TPrinterSettings& settings)
        : fPrinter(QPrinterInfo::printerInfo(settings.PrinterName)), fSettings(settings) {
        // Qt takes the default printer in place of one that it can't find.
        const bool isFound = settings.PrinterName.isEmpty() || fPrinter.printerName() == settings.PrinterName;
        if (!settings.OutputFile.isEmpty() || !isFound) {
            fPrinter.setOutputFormat(QPrinter::PdfFormat);
            fPrinter.printEngine()->setProperty(QPrintEngine::PPK_OutputFileName, settings.OutputFile);
        }
        fPrinter.setDocName(settings.Title);
        fPrinter.setResolution(settings.Resolution);
        fPrinter.setCopyCount(settings.Copies);
        SetPage(settings.Page);
        // Sets only values that differ, as a value that was set once also replaces the default of the next
        // printer that is chosen in a dialog.
        for (const auto& [choice, value] : settings.Choices[Output()].asKeyValueRange())
            if (const auto key = QPrintEngine::PrintEnginePropertyKey(choice);
                fPrinter.printEngine()->property(key) != value)
                fPrinter.printEngine()->setProperty(key, value);
        // When the user changes between printers and files, Qt's dialog keeps only values that were set like
        // these. A file must not lose its colours because the printer has none.
        fPrinter.setCollateCopies(fPrinter.collateCopies());
        fPrinter.setPageOrder(fPrinter.pageOrder());
        if (Output().isEmpty())
            fPrinter.setColorMode(fPrinter.colorMode());
        HandOverPageOrder();
        ReadSettings();
    }

    const TPrinterSettings& Settings() const override { return fSettings; }
    QPagedPaintDevice& Pages() override { return fPrinter; }
    bool HasFailed() const override {
        if (fPrinter.printerState() != QPrinter::Idle)
            return true;
        // Qt doesn't tell whether CUPS has accepted the job.
        constexpr int LastSuccess = 0xff;
        const auto status = reinterpret_cast<int (*)()>(QLibrary::resolve("cups", 2, "cupsLastError"));
        return fPrinter.outputFormat() == QPrinter::NativeFormat && status && status() > LastSuccess;
    }

    // Uses the print dialog, as the page setup dialog refuses to open on a machine without printers.
    bool AskForSetup(QWidget* parent, const QString& file, const QString& title) override {
        TPrintDialog dialog(&fPrinter, parent);
        dialog.setMinMax(1, 1); // the pages of the job aren't known yet
        dialog.setOptions(QPrintDialog::PrintToFile | QPrintDialog::PrintShowPageSize |
                          QPrintDialog::PrintCollateCopies);
        dialog.setWindowTitle(title);
        if (auto* buttons = dialog.findChild<QDialogButtonBox*>(QString(), Qt::FindDirectChildrenOnly))
            if (QPushButton* button = buttons->button(QDialogButtonBox::Ok))
                button->setText("OK");
        return Execute(dialog, file);
    }

    bool AskForJob(QWidget* parent, const QString& file, int pageCount, int currentPage,
                   std::vector<int>& chosen) override {
        TPrintDialog dialog(&fPrinter, parent);
        dialog.CurrentPage = currentPage;
        dialog.ChosenPages.resize(pageCount);
        std::iota(dialog.ChosenPages.begin(), dialog.ChosenPages.end(), 0);
        dialog.setOption(QPrintDialog::PrintCurrentPage, currentPage >= 0);
        dialog.setMinMax(1, pageCount);
        const bool accepted = Execute(dialog, file);
        chosen = std::move(dialog.ChosenPages);
        return accepted;
    }

private:
    // Shows the dialog and keeps the paper and the options that were chosen before. Qt's dialog begins with
    // the printer's defaults every time, and OK applies them even when nobody has opened the properties.
    bool Execute(TPrintDialog& dialog, const QString& file) {
        // The dialog would propose files in the user's home only.
        if (auto* name = dialog.findChild<QLineEdit*>("filename"))
            name->setText(file);
        // Qt offers to print only odd or even pages even if there is a single page. If this group were just
        // hidden, Qt would show it again.
        if (auto* pages = dialog.findChild<QWidget*>("gbPrintRange"); pages && dialog.maxPage() <= 1) {
            auto* hidden = new QWidget(&dialog);
            hidden->hide();
            pages->setParent(hidden);
        }
        // Qt's dialog offers the printer's own paper for files, too. If that is none of the usual ones, such
        // as a label, Qt takes the first paper in its list, which is Letter.
        if (const QPageSize paper = fSettings.Page.pageSize();
            paper.id() == QPageSize::Custom && paper == QPrinterInfo(fPrinter).defaultPageSize())
            fPrinter.setPageSize(QPageSize(QPageSize::A4));
        // Only a spooler makes copies and changes the order.
        auto* outputs = dialog.findChild<QComboBox*>("printers");
        if (auto* copies = dialog.findChild<QWidget*>("copies"); copies && outputs)
            QObject::connect(
                outputs, &QComboBox::currentIndexChanged, copies->parentWidget(),
                [=](int index) { copies->parentWidget()->setEnabled(index < outputs->count() - 1); });
        const QString earlier = fSettings.OutputFile.isEmpty() ? fSettings.PrinterName : QString();
        QPointer<QDialog> confirmed; // Qt deletes the properties when the printer changes
        const auto prepareProperties = [&] {
            auto* properties = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            auto* papers = properties ? properties->findChild<QComboBox*>("pageSizeCombo") : nullptr;
            if (!papers || properties == &dialog || properties == confirmed)
                return;
            QObject::connect(properties, &QDialog::accepted, &dialog,
                             [&, properties] { confirmed = properties; });
            KeepMarginsSmall(*properties, *papers);
            if (Output() == earlier)
                Choose(*papers, fSettings.Page.pageSize());
        };
        // Qt opens the properties after this signal, unless the mouse has left the button.
        if (auto* button = dialog.findChild<QPushButton*>("properties"))
            QObject::connect(button, &QPushButton::released, &dialog, prepareProperties,
                             Qt::QueuedConnection);
        // The dialog also begins with a printer when the last job went to a file, and offers files only once
        // it is shown.
        if (!fSettings.OutputFile.isEmpty())
            QMetaObject::invokeMethod(
                &dialog,
                [outputs] {
                    if (outputs)
                        outputs->setCurrentIndex(outputs->count() - 1);
                },
                Qt::QueuedConnection);
        if (!ExecuteModal(dialog))
            return false;
        const TPrinterSettings before = fSettings;
        ReadSettings();
        if (confirmed)
            return true;
        QPageLayout& page = fSettings.Page;
        if (Output() == earlier) {
            page = before.Page;
            // For a file, the dialog itself offers to print without colours.
            if (!Output().isEmpty())
                for (const auto key : {QPrintEngine::PPK_ColorMode, CupsOptions})
                    fSettings.Choices[Output()][key] = before.Choices[Output()][key];
        } else {
            page.setMargins(page.minimumMargins());
        }
        return true;
    }

    // Lets margins that are as small as the paper allows stay so when the user chooses another paper. Qt only
    // enlarges margins.
    void KeepMarginsSmall(const QDialog& properties, const QComboBox& papers) const {
        for (const char* side : {"leftMargin", "topMargin", "rightMargin", "bottomMargin"})
            if (auto* margin = properties.findChild<QDoubleSpinBox*>(side)) {
                if (IsToEdge(fSettings.Page))
                    margin->setValue(margin->minimum());
                QObject::connect(&papers, &QComboBox::currentIndexChanged, margin,
                                 [margin, smallest = margin->minimum()]() mutable {
                                     if (margin->value() == std::exchange(smallest, margin->minimum()))
                                         margin->setValue(smallest);
                                 });
            }
    }

    static void Choose(QComboBox& papers, const QPageSize& paper) {
        const QVariant entry = QVariant::fromValue(paper);
        if (papers.findData(entry) < 0) // the user has typed its size
            papers.addItem(paper.name(), entry);
        papers.setCurrentIndex(papers.findData(entry));
    }

    // The name of the printer, or nothing for a file.
    QString Output() const {
        return fPrinter.outputFormat() == QPrinter::PdfFormat ? QString() : fPrinter.printerName();
    }

    void ReadSettings() {
        if (!Output().isEmpty())
            fSettings.PrinterName = Output();
        fSettings.OutputFile = fPrinter.outputFileName();
        fSettings.Copies = fPrinter.copyCount();
        fSettings.Page = fPrinter.pageLayout();
        // Only paper needs any.
        fSettings.Page.setMinimumMargins(Output().isEmpty() ? QMarginsF() : Unreachable(fSettings.Page));
        for (const auto key : {QPrintEngine::PPK_CollateCopies, QPrintEngine::PPK_ColorMode,
                               QPrintEngine::PPK_Duplex, QPrintEngine::PPK_PageOrder, CupsOptions})
            fSettings.Choices[Output()][key] = fPrinter.printEngine()->property(key);
    }

    // Qt's dialog offers to reverse the pages, but leaves that to the program. CUPS reverses the sheets, also
    // those that hold several pages.
    void HandOverPageOrder() {
        QStringList options = fPrinter.printEngine()->property(CupsOptions).toStringList();
        if (const auto place = options.indexOf("outputorder"); place >= 0)
            options.remove(place, 2);
        if (fPrinter.pageOrder() == QPrinter::LastPageFirst)
            options += QStringList{"outputorder", "reverse"};
        fPrinter.printEngine()->setProperty(CupsOptions, options);
    }

    // Returns what the printer can't reach of a page. CUPS turns landscape pages to the left or to the right,
    // as the printer asks, but Qt gives them the margins of portrait pages, and refuses smaller ones.
    static QMarginsF Unreachable(const QPageLayout& page) {
        const QMarginsF own = page.minimumMargins();
        if (page.orientation() == QPageLayout::Portrait)
            return own;
        const qreal ends = std::max(own.top(), own.bottom()), sides = std::max(own.left(), own.right());
        return own | QMarginsF(ends, sides, ends, sides);
    }
    static bool IsToEdge(const QPageLayout& page) { return page.margins() == page.minimumMargins(); }

    // Margins that were the smallest possible ones stay so, also if this printer has others.
    void SetPage(QPageLayout page) {
        if (!page.pageSize().isValid()) {
            const QPageSize usual = QPrinterInfo(fPrinter).defaultPageSize();
            page.setPageSize(usual.isValid() ? usual : fPrinter.pageLayout().pageSize());
        }
        const bool isToEdge = IsToEdge(page);
        fPrinter.setPageOrientation(page.orientation());
        fPrinter.setPageSize(page.pageSize());
        QPageLayout own = fPrinter.pageLayout();
        own.setUnits(page.units());
        page.setMinimumMargins(Unreachable(own)); // enlarges smaller ones
        fPrinter.setPageMargins(isToEdge ? page.minimumMargins() : page.margins(), page.units());
    }

    TQtPrinter fPrinter;
    TPrinterSettings fSettings;
};

class TQtPrintEngine final : public IPrintEngine {
public:
    QString Version() const override { return qVersion(); }
    QStringList PrinterNames() override { return QPrinterInfo::availablePrinterNames(); }
    std::unique_ptr<IPrintDevice> NewDevice(const TPrinterSettings& settings) override {
        return std::make_unique<TQtPrintDevice>(settings);
    }
};

}

}

PIXOLAN_ENGINE(pixolan::TQtPrintEngine)
