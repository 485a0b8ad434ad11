/*
 * Runs print jobs through the print engine, onto a printer or into a PDF file. Settings are kept
 * as a copy, and the setters pass through `Change`, which stores what a new device makes of them.
 * A job goes from `BeginDoc` over `NewPage` to `EndDoc`; it counts as running while a painter
 * exists, and an exception in one of these steps aborts it. A PDF is written into a replacement
 * file, which is committed only after its end has been checked. The dialogs share `Ask`, which
 * notes the file that the user has allowed for one job.
 */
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

// Created on first use, within the constructor of the first printer. So the list also outlives a
// printer that is a static object.
std::vector<TPrinter*>& AllPrinters() {
    static std::vector<TPrinter*> printers;
    return printers;
}

// Whether the end of the file was written. The PDF writer doesn't notice a full disk.
bool IsCompletePDF(TStream& file) {
    // The marker and the line end after it fit into 16 bytes. A shorter file is read from its
    // start: with 10 bytes, max(-6, 0) gives position 0.
    constexpr int64_t TailSize = 16;
    file.SetPosition(std::max<int64_t>(file.Size() - TailSize, 0));
    return file.ReadBytes(TailSize).trimmed().endsWith("%%EOF");
}

// Returns the texts of each page.
std::vector<std::vector<TDrawnText>>& TextsOn(QPagedPaintDevice& pages) {
    // Casts across to another base class of the same object; a device that isn't a TTextKeeper as
    // well raises std::bad_cast.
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
    // `IsCompletePDF` has left the position near the end.
    file.SetPosition(0);
    QByteArray told;
    try {
        const std::unique_ptr<IPdfStructure> document =
            Engine<IPdfStructureEngine>().Open(file.ReadBytes(file.Size()), {});
        document->TellWords(texts);
        // The new document is complete in memory before the file is touched, so a failure up to
        // here leaves the file as it was.
        told = document->Write();
    } catch (const std::exception&) {
        return; // the file is complete without this step
    }
    // Empties the file first, as the new document may be shorter and the old end would remain
    // behind it. This stands outside the `try`: an exception here reaches `EndDoc`, which then
    // doesn't commit the file.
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

const TPrinterSettings& TPrinter::Settings() const {
    // A device made from empty settings reports the defaults.
    if (!fSettings)
        fSettings = Engine<IPrintEngine>().NewDevice({})->Settings();
    return *fSettings;
}

void TPrinter::CheckPrinting(bool expected) const {
    if (Printing() != expected)
        throw EPrinterError(expected ? "Printer is not currently printing" : "Printing in progress");
}

// Works on a copy, so the stored settings stay as they are if `change` or the engine throws. The
// flag for the paper is read after `change`, because `SetPaper` and `ResetDeviceMode` set it in
// there.
void TPrinter::Change(const std::function<void(TPrinterSettings&)>& change) {
    CheckPrinting(false);
    TPrinterSettings settings = Settings();
    change(settings);
    if (!fIsPaperChosen) // each output begins with its own
        settings.Page = QPageLayout({}, settings.Page.orientation(), {});
    fSettings = Engine<IPrintEngine>().NewDevice(settings)->Settings();
}

static void RequirePrinter(const QString& name) {
    if (!TPrinter::Printers().contains(name))
        throw EPrinterError(name.isEmpty()
                                ? "There is no printer. Choose a file to print to in the print setup."
                                : "There is no printer named " + name);
}

void TPrinter::SetPrinterName(const QString& name) {
    RequirePrinter(name);
    Change([&](TPrinterSettings& settings) {
        settings.PrinterName = name;
        // A file name left here would win over the printer, as `BeginDoc` looks at it first.
        settings.OutputFile.clear();
    });
}

void TPrinter::SetOutputFile(const QString& fileName) {
    Change([&](TPrinterSettings& settings) { settings.OutputFile = fileName; });
}

void TPrinter::SetCopies(int copies) {
    Change([&](TPrinterSettings& settings) { settings.Copies = std::max(copies, 1); });
    // Reads the number back, as the device may have altered it. `EndDoc` and `GiveUpChosenJob`
    // return to this number after a job with copies of its own.
    fUsualCopies = Copies();
}

TPrinterOrientation TPrinter::Orientation() const {
    return Settings().Page.orientation() == QPageLayout::Landscape ? poLandscape : poPortrait;
}

void TPrinter::SetOrientation(TPrinterOrientation orientation) {
    Change([&](TPrinterSettings& settings) {
        settings.Page.setOrientation(orientation == poLandscape ? QPageLayout::Landscape
                                                                : QPageLayout::Portrait);
    });
}

void TPrinter::SetPaper(const QPageSize& paper) {
    if (!paper.isValid())
        throw EPrinterError("The printer does not take paper of the size " + paper.name());
    Change([&](TPrinterSettings& settings) {
        settings.Page.setPageSize(paper, settings.Page.minimumMargins());
        fIsPaperChosen = true;
    });
}

void TPrinter::SetResolution(int dpi) {
    Change([&](TPrinterSettings& settings) { settings.Resolution = std::clamp(dpi, 72, 1200); });
}

void TPrinter::ResetDeviceMode() {
    Change([this](TPrinterSettings& settings) {
        // Empties all settings, then puts back those that stay. A paper that only the program has
        // chosen is forgotten, so `Change` reduces the page to its orientation; a confirmed one
        // returns with its whole layout.
        const TPrinterSettings old = std::exchange(settings, {});
        settings.PrinterName = old.PrinterName;
        settings.OutputFile = old.OutputFile;
        settings.Copies = old.Copies;
        settings.Page.setOrientation(old.Page.orientation());
        fIsPaperChosen = fIsPaperConfirmed;
        if (fIsPaperConfirmed) {
            settings.Page = old.Page;
            settings.Resolution = old.Resolution;
        }
    });
}

bool TPrinter::NeedsSetup() const {
    // Without a file, an empty or unknown printer name asks for the setup. With one, only the file
    // confirmed in a dialog does, once it is used; another file set by the program may be replaced
    // again and again.
    const QString file = OutputFile();
    return file.isEmpty() ? !Printers().contains(PrinterName())
                          : file == fConfirmedFile && fIsConfirmedFileUsed;
}

// Sets the copies directly instead of through `Change`, so no new device is needed when `Abort`
// calls this, even from the destructor.
void TPrinter::GiveUpChosenJob() {
    fIsConfirmedFileUsed = true;
    if (fSettings)
        fSettings->Copies = fUsualCopies;
}

// Returns the folder where file dialogs begin, or the user's home if no file can be made there.
static QString FolderForFiles() {
    const QString folder = FolderForDialogs().isEmpty() ? QDir::currentPath() : FolderForDialogs();
    // The order matters: `isWritable` would access the disk, and is only reached if the disk
    // answers.
    return DiskAnswers(folder) && QFileInfo(folder).isWritable() ? folder : QDir::homePath();
}

bool TPrinter::Ask(const std::function<bool(IPrintDevice& device, const QString& file)>& dialog) {
    CheckPrinting(false);
    QString file = OutputFile();
    if (file.isEmpty() || NeedsSetup()) { // an earlier file holds an earlier job
        // With the title "report.txt" the dialog proposes "report.pdf", and without a title
        // "print.pdf", in the folder of the used file if there is one.
        const QString folder = file.isEmpty() ? FolderForFiles() : QFileInfo(file).path(),
                      name = QFileInfo(fTitle).completeBaseName();
        // Needs a free name, as a PDF document would otherwise be printed into itself, and lose its words and
        // links.
        file = FreeFileName(QDir(folder).filePath((name.isEmpty() ? "print" : name) + ".pdf"));
    }
    const std::unique_ptr<IPrintDevice> device = Engine<IPrintEngine>().NewDevice(Settings());
    // Nothing has been stored yet, so cancelling leaves settings and confirmations as they were.
    if (!dialog(*device, file))
        return false;
    fSettings = device->Settings();
    fIsPaperChosen = fIsPaperConfirmed = true;
    fConfirmedFile = OutputFile();
    fIsConfirmedFileUsed = false;
    return true;
}

bool TPrinter::ExecuteSetupDialog(QWidget* parent) {
    return Ask([&](IPrintDevice& device, const QString& file) {
        return device.AskForSetup(parent, file, QuestionText(quPrintSetup));
    });
}

std::optional<std::vector<int>> TPrinter::ExecutePrintDialog(QWidget* parent, int pageCount,
                                                             int currentPage) {
    std::vector<int> chosen;
    if (!Ask([&](IPrintDevice& device, const QString& file) {
            return device.AskForJob(parent, file, pageCount, currentPage, chosen);
        }))
        return std::nullopt;
    // Makes the `Abort` at the end of the next job, successful or not, call `GiveUpChosenJob`.
    fIsChosenForNextJob = true;
    return chosen;
}

TSize TPrinter::Size() const {
    const QSize size = Settings().Page.paintRectPixels(Resolution()).size();
    return {size.width(), size.height()};
}

TRect TPrinter::Paper() const {
    const QRect paper = Settings().Page.fullRectPixels(Resolution()),
                printable = Settings().Page.paintRectPixels(Resolution());
    // If the printable area begins 50 dots right of and 60 below the paper's corner, the paper
    // begins at -50, -60.
    return Bounds(-printable.x(), -printable.y(), paper.width(), paper.height());
}

QPainter* TPrinter::KeptPainter() {
    CheckPrinting(true);
    return fPainter.get();
}

void TPrinter::BeginDoc() {
    CheckPrinting(false);
    auto abort = qScopeGuard([this] { Abort(); });
    TPrinterSettings settings = Settings();
    settings.Title = fTitle;
    if (settings.OutputFile.isEmpty())
        RequirePrinter(settings.PrinterName);
    fPainter.reset(new QPainter);
    if (!settings.OutputFile.isEmpty()) {
        fOutput = std::make_unique<TFileReplacement>(settings.OutputFile);
        // The device writes under the replacement's name, so the file of the user's choice stays
        // untouched until `Commit`.
        settings.OutputFile = fOutput->Name();
    }
    fDevice = Engine<IPrintEngine>().NewDevice(settings);
    fSettings->Page = fDevice->Settings().Page; // may have been set while the printer couldn't be found
    if (!fPainter->begin(&fDevice->Pages()))
        throw EPrinterError("The print job cannot be started");
    // One list of texts for each page, beginning with the first. Only files need them, for
    // `TellWords`; for a printer the list stays empty.
    TextsOn(fDevice->Pages()).assign(fOutput ? 1 : 0, {});
    // By default pictures are sent as JPEG, which blurs scans and drawings.
    fPainter->setRenderHint(QPainter::LosslessImageRendering);
    fPageNumber = 1;
    abort.dismiss();
}

void TPrinter::NewPage() {
    CheckPrinting(true);
    auto abort = qScopeGuard([this] { Abort(); });
    RequireMemoryForPage();
    if (!fDevice->Pages().newPage())
        throw EPrinterError("The printer accepts no more pages");
    ++fPageNumber;
    if (fOutput)
        TextsOn(fDevice->Pages()).emplace_back();
    abort.dismiss();
}

void TPrinter::EndDoc() {
    CheckPrinting(true);
    // Never dismissed: after a success too, `Abort` clears the job's objects and the page number.
    const auto abort = qScopeGuard([this] { Abort(); });
    RequireMemoryForPage();
    // Ends the painting, and must come before the tests below, as the device completes its output
    // with it.
    fPainter.reset();
    if (fDevice->HasFailed())
        throw EPrinterError("The print job has failed");
    fSettings->Copies = fUsualCopies;
    if (!fOutput)
        return;
    if (!IsCompletePDF(fOutput->Stream()))
        throw EFileError("Cannot write", OutputFile(), ENOSPC);
    TellWords(fOutput->Stream(), TextsOn(fDevice->Pages()));
    fOutput->Commit();
    // Once set, the flag stays until the next dialog: a later job into another file must not allow
    // the confirmed one again.
    fIsConfirmedFileUsed = fIsConfirmedFileUsed || OutputFile() == fConfirmedFile;
}

// Also works without a job. The order goes from user to used: the painter paints on the device,
// and the device writes into the replacement file.
void TPrinter::Abort() {
    fPainter.reset();
    fPageNumber = 0;
    fDevice.reset();
    fOutput.reset();
    if (std::exchange(fIsChosenForNextJob, false))
        GiveUpChosenJob();
}

TPrinter& Printer() {
    static TPrinter* printer = nullptr;
    if (!printer) {
        printer = new TPrinter;
        // Qt runs this routine when the application object is destroyed. The pointer is cleared,
        // so a later call makes a new printer instead of returning a deleted one.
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
    // Set last: it stays null if the job belongs to somebody else, and then neither `Finish` nor
    // the destructor touches that job.
    fBegun = &printer;
}

TPrintJob::~TPrintJob() {
    if (fBegun)
        fBegun->Abort();
}

void TPrintJob::Finish() {
    // Lets go of the printer before `EndDoc`, which cleans up by itself even if it throws. A
    // second call does nothing.
    if (fBegun)
        std::exchange(fBegun, nullptr)->EndDoc();
}

QString DefaultPrintTitle() {
    return QFileInfo(QCoreApplication::applicationFilePath()).completeBaseName();
}

}
