// Printers through Qt's print support.
#include <QApplication>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QLineEdit>
#include <QPointer>
#include <QPrintDialog>
#include <QPrinter>
#include <QPrinterInfo>
#include <QPushButton>

#include "platform/desktop/windows.h"
#include "platform/engines/print_engine.h"
#include "platform/graphics/paper_painting.h"

namespace pixolan {

namespace {

class TQtPrinter final : public QPrinter, public TTextKeeper {};

class TQtPrintDevice final : public IPrintDevice {
public:
    TQtPrintDevice() {
        fPrinter.setResolution(TPrinterSettings().Resolution);
        PrintToEdge();
    }

    TPrinterSettings Settings() const override {
        return {.PrinterName = fPrinter.printerName(),
                .OutputFile = fPrinter.outputFileName(),
                .Title = fPrinter.docName(),
                .Page = fPrinter.pageLayout(),
                .Resolution = fPrinter.resolution(),
                .Copies = fPrinter.copyCount()};
    }

    void Apply(const TPrinterSettings& settings) override {
        if (settings.OutputFile != fPrinter.outputFileName()) {
            if (!settings.OutputFile.isEmpty())
                fPrinter.setOutputFormat(QPrinter::PdfFormat);
            fPrinter.setOutputFileName(settings.OutputFile);
        }
        if (settings.OutputFile.isEmpty() && settings.PrinterName != fPrinter.printerName())
            fPrinter.setPrinterName(settings.PrinterName);
        if (!settings.Page.isEquivalentTo(fPrinter.pageLayout()))
            fPrinter.setPageLayout(settings.Page);
        if (settings.Page.margins() == settings.Page.minimumMargins())
            PrintToEdge(); // the margins may be those of another printer or a file
        fPrinter.setDocName(settings.Title);
        fPrinter.setResolution(settings.Resolution);
        fPrinter.setCopyCount(settings.Copies);
    }

    QPagedPaintDevice& Pages() override { return fPrinter; }
    bool HasFailed() const override { return fPrinter.printerState() != QPrinter::Idle; }

    // Uses the print dialog, as the page setup dialog refuses to open on a machine without printers.
    bool AskForSetup(QWidget* parent, const QString& file, const QString& title) override {
        QPrintDialog dialog(&fPrinter, parent);
        dialog.setOptions(QPrintDialog::PrintToFile | QPrintDialog::PrintShowPageSize |
                          QPrintDialog::PrintCollateCopies);
        dialog.setWindowTitle(title);
        if (auto* buttons = dialog.findChild<QDialogButtonBox*>(QString(), Qt::FindDirectChildrenOnly))
            if (QPushButton* button = buttons->button(QDialogButtonBox::Ok))
                button->setText("OK");
        return Execute(dialog, file);
    }

    bool AskForJob(QWidget* parent, const QString& file, int pageCount, int currentPage,
                   QPageRanges& chosen) override {
        QPrintDialog dialog(&fPrinter, parent);
        dialog.setOption(QPrintDialog::PrintCurrentPage, currentPage > 0);
        dialog.setMinMax(1, pageCount);
        const bool accepted = Execute(dialog, file);
        chosen.clear();
        if (fPrinter.printRange() == QPrinter::CurrentPage)
            chosen.addPage(currentPage);
        else if (fPrinter.printRange() == QPrinter::PageRange)
            chosen = fPrinter.pageRanges();
        // The caller prints just these pages; the spooler must not choose among them again.
        fPrinter.setPrintRange(QPrinter::AllPages);
        fPrinter.setPageRanges({});
        return accepted;
    }

private:
    // Shows the dialog and keeps the paper that was chosen before. Qt's dialog begins with the printer's
    // default paper every time, and OK applies it even when nobody has opened the properties.
    bool Execute(QPrintDialog& dialog, const QString& file) {
        // The dialog would propose files in the user's home only.
        if (auto* name = dialog.findChild<QLineEdit*>("filename"))
            name->setText(file);
        // Only a spooler makes copies and changes the order. The setup also leaves the choice of pages to it.
        auto* outputs = dialog.findChild<QComboBox*>("printers");
        const bool asksForPages = dialog.testOption(QPrintDialog::PrintPageRange);
        auto* forSpooler = dialog.findChild<QWidget*>(asksForPages ? "copies" : "gbPrintRange");
        auto* allPages = asksForPages ? nullptr : dialog.findChild<QAbstractButton*>("printAll");
        if (outputs && forSpooler)
            QObject::connect(outputs, &QComboBox::currentIndexChanged, forSpooler->parentWidget(),
                             [=](int index) {
                                 const bool isFile = index == outputs->count() - 1;
                                 forSpooler->parentWidget()->setDisabled(isFile);
                                 if (isFile && allPages)
                                     allPages->setChecked(true);
                             });
        const TPrinterSettings before = Settings();
        QPointer<QDialog> properties;
        bool arePropertiesConfirmed = false;
        const auto watch = QObject::connect(qApp, &QApplication::focusChanged, &dialog, [&] {
            auto* open = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            if (!open || open == &dialog || open == properties)
                return;
            properties = open;
            QObject::connect(open, &QDialog::accepted, &dialog, [&] { arePropertiesConfirmed = true; });
            if (auto* papers = open->findChild<QComboBox*>("pageSizeCombo");
                papers && !arePropertiesConfirmed)
                for (int i = 0; i < papers->count(); ++i)
                    if (papers->itemData(i).value<QPageSize>() == before.Page.pageSize())
                        papers->setCurrentIndex(i);
        });
        // The dialog also begins with a printer when the last job went to a file, and offers files only once
        // it is shown.
        if (!before.OutputFile.isEmpty())
            QMetaObject::invokeMethod(
                &dialog,
                [outputs] {
                    if (outputs)
                        outputs->setCurrentIndex(outputs->count() - 1);
                },
                Qt::QueuedConnection);
        const bool accepted = ExecuteModal(dialog);
        QObject::disconnect(watch);
        if (!arePropertiesConfirmed && fPrinter.printerName() == before.PrinterName)
            fPrinter.setPageLayout(before.Page);
        else if (!arePropertiesConfirmed)
            PrintToEdge();
        return accepted;
    }

    // Sets the smallest possible margins, as Qt gives each new printer wider ones. Only paper needs any.
    void PrintToEdge() {
        QPageLayout page = fPrinter.pageLayout();
        if (fPrinter.outputFormat() == QPrinter::PdfFormat)
            page.setMinimumMargins({});
        page.setMargins(page.minimumMargins());
        fPrinter.setPageLayout(page);
    }

    TQtPrinter fPrinter;
};

class TQtPrintEngine final : public IPrintEngine {
public:
    QString Version() const override { return qVersion(); }
    QStringList PrinterNames() override { return QPrinterInfo::availablePrinterNames(); }
    std::unique_ptr<IPrintDevice> NewDevice() override { return std::make_unique<TQtPrintDevice>(); }
};

}

}

PIXOLAN_ENGINE(pixolan::TQtPrintEngine)
