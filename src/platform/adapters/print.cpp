// Printers through Qt's print support.
#include <QLibrary>
#include <QPrintEngine>
#include <QPrinter>
#include <QPrinterInfo>

#include "platform/adapters/print/print_dialog.h"
#include "platform/engines/print_engine.h"
#include "platform/graphics/paper_painting.h"

namespace pixolan {

namespace {

constexpr auto CupsOptions = QPrintEngine::PrintEnginePropertyKey(0xfe00); // names and values

class TQtPrinter final : public QPrinter, public TTextKeeper {
public:
    using QPrinter::QPrinter;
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
        TPrintDialog dialog(fPrinter, fSettings, file, parent);
        dialog.OfferSetup(title);
        return Execute(dialog);
    }

    bool AskForJob(QWidget* parent, const QString& file, int pageCount, int currentPage,
                   std::vector<int>& chosen) override {
        TPrintDialog dialog(fPrinter, fSettings, file, parent);
        dialog.OfferPages(pageCount, currentPage);
        const bool accepted = Execute(dialog);
        chosen = dialog.ChosenPages();
        return accepted;
    }

private:
    // Keeps the paper and the options that were chosen before, unless the user has confirmed others.
    bool Execute(TPrintDialog& dialog) {
        if (!dialog.Run())
            return false;
        const TPrinterSettings before = fSettings;
        ReadSettings();
        if (dialog.HasConfirmedProperties())
            return true;
        QPageLayout& page = fSettings.Page;
        if (Output() == OutputOf(before)) {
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

    QString Output() const { return OutputOf(fPrinter); }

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
