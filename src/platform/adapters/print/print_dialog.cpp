#include "platform/adapters/print/print_dialog.h"

#include <numeric>

#include <QApplication>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QLineEdit>
#include <QPrinter>
#include <QPrinterInfo>
#include <QPushButton>
#include <QSpinBox>

#include "platform/desktop/windows.h"

namespace pixolan {

QString OutputOf(const QPrinter& printer) {
    return printer.outputFormat() == QPrinter::PdfFormat ? QString() : printer.printerName();
}

QString OutputOf(const TPrinterSettings& settings) {
    return settings.OutputFile.isEmpty() ? settings.PrinterName : QString();
}

bool IsToEdge(const QPageLayout& page) {
    return page.margins() == page.minimumMargins();
}

TPrintDialog::TPrintDialog(QPrinter& printer, const TPrinterSettings& settings, const QString& file,
                           QWidget* parent)
    : QPrintDialog(&printer, parent), fSettings(settings) {
    // The dialog would propose files in the user's home only.
    if (auto* name = findChild<QLineEdit*>("filename"))
        name->setText(file);
    // Only a spooler makes copies and changes the order.
    auto* outputs = findChild<QComboBox*>("printers");
    if (auto* copies = findChild<QWidget*>("copies"); copies && outputs)
        connect(outputs, &QComboBox::currentIndexChanged, copies->parentWidget(),
                [=](int index) { copies->parentWidget()->setEnabled(index < outputs->count() - 1); });
    // Qt opens the properties after this signal, unless the mouse has left the button.
    if (auto* button = findChild<QPushButton*>("properties"))
        connect(button, &QPushButton::released, this, &TPrintDialog::PrepareProperties, Qt::QueuedConnection);
}

void TPrintDialog::OfferSetup(const QString& title) {
    setMinMax(1, 1); // the pages of the job aren't known yet
    setOptions(PrintToFile | PrintShowPageSize | PrintCollateCopies);
    setWindowTitle(title);
    if (auto* buttons = findChild<QDialogButtonBox*>(QString(), Qt::FindDirectChildrenOnly))
        if (QPushButton* button = buttons->button(QDialogButtonBox::Ok))
            button->setText("OK");
}

void TPrintDialog::OfferPages(int pageCount, int currentPage) {
    fCurrentPage = currentPage;
    fChosenPages.resize(size_t(pageCount));
    std::iota(fChosenPages.begin(), fChosenPages.end(), 0);
    setOption(PrintCurrentPage, currentPage >= 0);
    setMinMax(1, pageCount);
}

bool TPrintDialog::Run() {
    // Qt offers to print only odd or even pages even if there is a single page. If this group were just
    // hidden, Qt would show it again.
    if (auto* pages = findChild<QWidget*>("gbPrintRange"); pages && maxPage() <= 1) {
        auto* hidden = new QWidget(this);
        hidden->hide();
        pages->setParent(hidden);
    }
    // Qt's dialog offers the printer's own paper for files, too. If that is none of the usual ones, such as a
    // label, Qt takes the first paper in its list, which is Letter.
    if (const QPageSize paper = fSettings.Page.pageSize();
        paper.id() == QPageSize::Custom && paper == QPrinterInfo(*printer()).defaultPageSize())
        printer()->setPageSize(QPageSize(QPageSize::A4));
    // The dialog also begins with a printer when the last job went to a file, and offers files only once it
    // is shown.
    if (!fSettings.OutputFile.isEmpty())
        QMetaObject::invokeMethod(
            this,
            [this] {
                if (auto* outputs = findChild<QComboBox*>("printers"))
                    outputs->setCurrentIndex(outputs->count() - 1);
            },
            Qt::QueuedConnection);
    return ExecuteModal(*this);
}

// Chooses among a document's pages by itself. Qt hands a list such as "2,4-5", and odd or even pages, to the
// printer, which would leave out pages of all later jobs, too. Debian 12 even refuses such lists.
void TPrintDialog::accept() {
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
    fChosenPages.clear();
    for (int page = minPage(); page <= maxPage(); ++page) {
        const bool isInSet = set == 0 || page % 2 == set % 2;
        if (name == "printCurrentPage"   ? page - 1 == fCurrentPage
            : name == "printRange"       ? isInSet && page >= from->value() && page <= to->value()
            : name == "pagesRadioButton" ? isInSet && listed.contains(page)
                                         : isInSet)
            fChosenPages.push_back(page - 1);
    }
    if (fChosenPages.empty()) // such as the even pages from 3 to 3
        return choice->setFocus();
    all->setChecked(true);
    pageSet->setCurrentIndex(0);
    QPrintDialog::accept();
    // The dialog stays open when the user doesn't want to replace a file.
    choice->setChecked(true);
    pageSet->setCurrentIndex(set);
}

// The properties begin with the printer's defaults every time.
void TPrintDialog::PrepareProperties() {
    auto* properties = qobject_cast<QDialog*>(QApplication::activeModalWidget());
    auto* papers = properties ? properties->findChild<QComboBox*>("pageSizeCombo") : nullptr;
    if (!papers || properties == this || properties == fConfirmed)
        return;
    connect(properties, &QDialog::accepted, this, [this, properties] { fConfirmed = properties; });
    KeepMarginsSmall(*properties, *papers);
    if (OutputOf(*printer()) != OutputOf(fSettings))
        return;
    const QPageSize paper = fSettings.Page.pageSize();
    const QVariant entry = QVariant::fromValue(paper);
    if (papers->findData(entry) < 0) // the user has typed its size
        papers->addItem(paper.name(), entry);
    papers->setCurrentIndex(papers->findData(entry));
}

// Lets margins that are as small as the paper allows stay so when the user chooses another paper. Qt only
// enlarges margins.
void TPrintDialog::KeepMarginsSmall(const QDialog& properties, const QComboBox& papers) const {
    for (const char* side : {"leftMargin", "topMargin", "rightMargin", "bottomMargin"})
        if (auto* margin = properties.findChild<QDoubleSpinBox*>(side)) {
            if (IsToEdge(fSettings.Page))
                margin->setValue(margin->minimum());
            connect(&papers, &QComboBox::currentIndexChanged, margin,
                    [margin, smallest = margin->minimum()]() mutable {
                        if (margin->value() == std::exchange(smallest, margin->minimum()))
                            margin->setValue(smallest);
                    });
        }
}

}
