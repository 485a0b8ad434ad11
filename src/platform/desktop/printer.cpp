#include "platform/desktop/printer.h"

#include <algorithm>

#include <QCoreApplication>
#include <QDir>
#include <QFileInfo>
#include <QPagedPaintDevice>
#include <QScopeGuard>

#include "platform/desktop/file_window.h"
#include "platform/engines/pdf_engine.h"
#include "platform/files/disk_answers.h"
#include "platform/files/files.h"
#include "platform/files/free_file_name.h"
#include "platform/graphics/paper_painting.h"
#include "platform/text/questions.h"

namespace pixolan {

namespace {

std::vector<TPrinter*>& AllPrinters() {
    static std::vector<TPrinter*> printers;
    return printers;
}

// Whether the end of the file was written. The PDF writer doesn't notice a full disk.
bool IsCompletePDF(TStream& file) {
    constexpr int64_t TailSize = 16;
    file.SetPosition(std::max<int64_t>(file.Size() - TailSize, 0));
    return file.ReadBytes(TailSize).trimmed().endsWith("%%EOF");
}

// Returns the texts of each page.
std::vector<std::vector<TDrawnText>>& TextsOn(QPagedPaintDevice& pages) {
    return dynamic_cast<TTextKeeper&>(pages).TextsOfPages;
}

// Lets readers of the file copy its words as they were written. Leaves the file as it is if the engine for
// this isn't installed, and if the file is large: the engine needs twice its size as memory, which may be too
// much for many photographs.
void TellWords(TStream& file, const std::vector<std::vector<TDrawnText>>& texts) {
    constexpr int64_t MostBytes = 100 << 20;
    const auto isEmpty = [](const std::vector<TDrawnText>& page) { return page.empty(); };
    if (std::ranges::all_of(texts, isEmpty) || file.Size() > MostBytes ||
        !IsEngineAvailable<IPdfStructureEngine>())
        return;
    file.SetPosition(0);
    QByteArray told;
    try {
        const std::unique_ptr<IPdfStructure> document =
            Engine<IPdfStructureEngine>().Open(file.ReadBytes(file.Size()), {});
        document->TellWords(texts);
        told = document->Write();
    } catch (const std::exception&) {
        return; // the file is complete without this step
    }
    file.SetSize(0);
    file.WriteBytes(told);
}

}

TPrinter::TPrinter() {
    AllPrinters().push_back(this);
}

TPrinter::~TPrinter() {
    Abort();
    std::erase(AllPrinters(), this);
}

TPrinter* TPrinter::OfCanvas(const TCanvas& canvas) {
    for (TPrinter* printer : AllPrinters())
        if (&printer->fCanvas == &canvas)
            return printer;
    return nullptr;
}

QStringList TPrinter::Printers() {
    return Engine<IPrintEngine>().PrinterNames();
}

IPrintDevice& TPrinter::Device() const {
    if (!fDevice)
        fDevice = Engine<IPrintEngine>().NewDevice();
    return *fDevice;
}

void TPrinter::CheckPrinting(bool expected) const {
    if (Printing() != expected)
        throw EPrinterError(expected ? "Printer is not currently printing" : "Printing in progress");
}

void TPrinter::Change(const std::function<void(TPrinterSettings&)>& change) {
    CheckPrinting(false);
    TPrinterSettings settings = Device().Settings();
    settings.Choices.clear(); // another printer has its own
    change(settings);
    Device().Apply(settings);
}

void TPrinter::SetPrinterName(const QString& name) {
    if (!Printers().contains(name))
        throw EPrinterError("There is no printer named " + name);
    Change([&](TPrinterSettings& settings) {
        settings.PrinterName = name;
        settings.OutputFile.clear();
    });
}

QString TPrinter::OutputFile() const {
    return fOutput ? fOutputFile : Device().Settings().OutputFile;
}

void TPrinter::SetOutputFile(const QString& fileName) {
    Change([&](TPrinterSettings& settings) { settings.OutputFile = fileName; });
}

void TPrinter::SetCopies(int copies) {
    Change([&](TPrinterSettings& settings) { settings.Copies = std::max(copies, 1); });
}

TPrinterOrientation TPrinter::Orientation() const {
    return Device().Settings().Page.orientation() == QPageLayout::Landscape ? poLandscape : poPortrait;
}

void TPrinter::SetOrientation(TPrinterOrientation orientation) {
    CheckPrinting(false);
    Device().Pages().setPageOrientation(orientation == poLandscape ? QPageLayout::Landscape
                                                                   : QPageLayout::Portrait);
}

void TPrinter::SetPaper(const QPageSize& paper) {
    CheckPrinting(false);
    if (!Device().Pages().setPageSize(paper))
        throw EPrinterError("The printer does not take paper of the size " + paper.name());
}

void TPrinter::SetResolution(int dpi) {
    Change([&](TPrinterSettings& settings) { settings.Resolution = std::clamp(dpi, 72, 1200); });
}

void TPrinter::ResetDeviceMode() {
    CheckPrinting(false);
    const TPrinterSettings old = Device().Settings();
    const TPrinterOrientation orientation = Orientation();
    fDevice.reset();
    // The printer comes first, as the paper depends on it.
    if (Printers().contains(old.PrinterName))
        SetPrinterName(old.PrinterName);
    SetOutputFile(old.OutputFile);
    SetCopies(old.Copies);
    SetOrientation(orientation);
    if (fIsPaperConfirmed)
        Change([&](TPrinterSettings& settings) {
            settings.Page = old.Page;
            settings.Resolution = old.Resolution;
        });
}

bool TPrinter::NeedsSetup() const {
    const QString file = OutputFile();
    return file.isEmpty() ? PrinterName().isEmpty() : file == fConfirmedFile && fIsConfirmedFileUsed;
}

// Returns the folder where file dialogs begin, or the user's home if no file can be made there.
static QString FolderForFiles() {
    const QString folder = FolderForDialogs().isEmpty() ? QDir::currentPath() : FolderForDialogs();
    return DiskAnswers(folder) && QFileInfo(folder).isWritable() ? folder : QDir::homePath();
}

bool TPrinter::Ask(const std::function<bool(const QString& file)>& dialog) {
    CheckPrinting(false);
    const TPrinterSettings before = Device().Settings();
    QString file = before.OutputFile;
    if (file.isEmpty() || NeedsSetup()) { // an earlier file holds an earlier job
        const QString folder = file.isEmpty() ? FolderForFiles() : QFileInfo(file).path(),
                      name = QFileInfo(fTitle).completeBaseName();
        // Needs a free name, as a PDF document would otherwise be printed into itself, and lose its words and
        // links.
        file = FreeFileName(QDir(folder).filePath((name.isEmpty() ? "print" : name) + ".pdf"));
    }
    if (!dialog(file)) {
        Device().Apply(before); // the desktop's dialog changes the printer before the user confirms
        return false;
    }
    fIsPaperConfirmed = true;
    fConfirmedFile = OutputFile();
    fIsConfirmedFileUsed = false;
    return true;
}

bool TPrinter::ExecuteSetupDialog(QWidget* parent) {
    return Ask(
        [&](const QString& file) { return Device().AskForSetup(parent, file, QuestionText(quPrintSetup)); });
}

std::optional<std::vector<int>> TPrinter::ExecutePrintDialog(QWidget* parent, int pageCount,
                                                             int currentPage) {
    std::vector<int> chosen;
    if (!Ask([&](const QString& file) {
            return Device().AskForJob(parent, file, pageCount, currentPage, chosen);
        }))
        return std::nullopt;
    return chosen;
}

TSize TPrinter::Size() const {
    const QPagedPaintDevice& pages = Device().Pages();
    return {pages.width(), pages.height()};
}

TRect TPrinter::Paper() const {
    const TPrinterSettings settings = Device().Settings();
    const QRect paper = settings.Page.fullRectPixels(settings.Resolution),
                printable = settings.Page.paintRectPixels(settings.Resolution);
    return Bounds(-printable.x(), -printable.y(), paper.width(), paper.height());
}

QPainter* TPrinter::KeptPainter() {
    CheckPrinting(true);
    return fPainter.get();
}

void TPrinter::BeginDoc() {
    CheckPrinting(false);
    TPrinterSettings settings = Device().Settings();
    if (settings.OutputFile.isEmpty() && settings.PrinterName.isEmpty())
        throw EPrinterError("There is no printer. Choose a file to print to in the print setup.");
    settings.Title = fTitle;
    fPainter.reset(new QPainter);
    auto abort = qScopeGuard([this] { Abort(); });
    if (!settings.OutputFile.isEmpty()) {
        fOutput = std::make_unique<TFileReplacement>(settings.OutputFile);
        fOutputFile = std::exchange(settings.OutputFile, fOutput->Name());
    }
    Device().Apply(settings);
    if (!fPainter->begin(&Device().Pages()))
        throw EPrinterError("The print job cannot be started");
    TextsOn(Device().Pages()).assign(fOutput ? 1 : 0, {});
    // By default pictures are sent as JPEG, which blurs scans and drawings.
    fPainter->setRenderHint(QPainter::LosslessImageRendering);
    fPageNumber = 1;
    abort.dismiss();
}

void TPrinter::NewPage() {
    CheckPrinting(true);
    auto abort = qScopeGuard([this] { Abort(); });
    RequireMemoryForPage();
    if (!Device().Pages().newPage()) {
        Abort();
        RenewDevice();
        throw EPrinterError("The printer accepts no more pages");
    }
    ++fPageNumber;
    if (fOutput)
        TextsOn(Device().Pages()).emplace_back();
    abort.dismiss();
}

// Replaces the device, as one that has failed once stays failed. Keeps it while its printer can't be found,
// such as when CUPS is stopped. Otherwise the next job would go to another printer.
void TPrinter::RenewDevice() {
    const TPrinterSettings settings = Device().Settings();
    std::unique_ptr<IPrintDevice> device = Engine<IPrintEngine>().NewDevice();
    device->Apply(settings);
    if (device->Settings().PrinterName == settings.PrinterName)
        fDevice = std::move(device);
}

bool TPrinter::CloseJob() {
    fPainter.reset();
    fPageNumber = 0;
    const bool succeeded = !Device().HasFailed();
    if (!succeeded)
        RenewDevice();
    if (fOutput)
        SetOutputFile(fOutputFile);
    return succeeded;
}

void TPrinter::EndDoc() {
    CheckPrinting(true);
    const auto abort = qScopeGuard([this] { Abort(); });
    RequireMemoryForPage();
    const bool succeeded = CloseJob();
    const auto texts = std::exchange(TextsOn(Device().Pages()), {});
    const std::unique_ptr<TFileReplacement> output = std::move(fOutput);
    if (!succeeded)
        throw EPrinterError("The print job has failed");
    if (!output)
        return;
    if (!IsCompletePDF(output->Stream())) {
        RenewDevice();
        throw EFileError("Cannot write", fOutputFile, ENOSPC);
    }
    TellWords(output->Stream(), texts);
    output->Commit();
    fIsConfirmedFileUsed = fIsConfirmedFileUsed || fOutputFile == fConfirmedFile;
}

void TPrinter::Abort() {
    if (Printing())
        CloseJob();
    fOutput.reset();
}

TPrinter& Printer() {
    static TPrinter* printer = nullptr;
    if (!printer) {
        printer = new TPrinter;
        qAddPostRoutine([] { delete std::exchange(printer, nullptr); });
    }
    return *printer;
}

TPrintJob::TPrintJob(TPrinter& printer) {
    if (printer.Printing())
        return;
    if (printer.Title().isEmpty())
        printer.SetTitle(DefaultPrintTitle());
    printer.BeginDoc();
    fBegun = &printer;
}

TPrintJob::~TPrintJob() {
    if (fBegun)
        fBegun->Abort();
}

void TPrintJob::Finish() {
    if (fBegun)
        std::exchange(fBegun, nullptr)->EndDoc();
}

QString DefaultPrintTitle() {
    return QFileInfo(QCoreApplication::applicationFilePath()).completeBaseName();
}

}
