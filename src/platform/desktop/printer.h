// A printer, or a PDF file in its place, as a canvas with pages. For the GUI thread.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include <QPageSize>
#include <QString>

#include "platform/engines/print_engine.h"
#include "platform/graphics/canvas.h"
#include "platform/graphics/paper_painting.h"

namespace pixolan {

class TFileReplacement;

class EPrinterError : public EPlatformError {
public:
    using EPlatformError::EPlatformError;
};

enum TPrinterOrientation : uint8_t { poPortrait, poLandscape };

// Works without any printer too, but then needs an output file. Methods that need settings or sizes raise
// EEngineMissing where the desktop's print support isn't installed.
class TPrinter : private TSurface {
public:
    TPrinter();
    // Aborts a job that is still open.
    ~TPrinter() override;

    // Returns the printer whose page the canvas is; nullptr for any other canvas.
    static TPrinter* OfCanvas(const TCanvas& canvas);
    static QStringList Printers();

    // Settings. Changing them raises EPrinterError during a job, except for the title, which the next job
    // gets.

    QString PrinterName() const { return Settings().PrinterName; }
    void SetPrinterName(const QString& name);
    // If not empty, jobs go into this PDF file, which is replaced when a job is complete.
    QString OutputFile() const { return Settings().OutputFile; }
    void SetOutputFile(const QString& fileName);
    const QString& Title() const { return fTitle; }
    void SetTitle(const QString& title) { fTitle = title; }
    int Copies() const { return Settings().Copies; } // of the next job
    void SetCopies(int copies);
    TPrinterOrientation Orientation() const;
    void SetOrientation(TPrinterOrientation orientation);
    void SetPaper(const QPageSize& paper);
    // Dots per inch in both directions, at which pictures are rendered. The default is 300.
    int Resolution() const { return Settings().Resolution; }
    void SetResolution(int dpi);
    // Restores the printer's own defaults. Copies, orientation, title and output file stay, and so do paper
    // and resolution once the user has confirmed them in one of the dialogs.
    void ResetDeviceMode();

    // Shows the desktop's dialog for choosing printer and paper. Returns false when the user cancels.
    bool ExecuteSetupDialog(QWidget* parent);
    // Whether the user should see the setup dialog before a job: there is nowhere to print to, or the file
    // that was chosen in the dialog already holds an earlier job. The dialog then proposes a file beside it,
    // named after the title.
    bool NeedsSetup() const;
    // In the dialogs, the user chooses a file and a number of copies for one job only. After the print setup,
    // this method must be called when that job is cancelled, so that the next one doesn't use them without
    // asking.
    void GiveUpChosenJob();
    // Shows the desktop's dialog for printing a document. Returns the chosen pages, counted from 0 like
    // `currentPage`; nothing when the user cancels.
    std::optional<std::vector<int>> ExecutePrintDialog(QWidget* parent, int pageCount, int currentPage = -1);

    // The printable area in dots. The canvas begins at its upper left corner.
    int PageWidth() const { return Size().Width; }
    int PageHeight() const { return Size().Height; }
    // The whole paper, relative to the corner of the printable area.
    TRect Paper() const;

    // Jobs. Failures raise EPrinterError or EFileError, and end the job.

    // Opens the first page.
    void BeginDoc();
    void NewPage();
    void EndDoc();
    // Ends the job, if there is one, and drops its output file. Pages that a spooler has received are
    // printed.
    void Abort();
    bool Printing() const { return fPainter != nullptr; }
    int PageNumber() const { return fPageNumber; } // from 1; 0 between jobs
    // The canvas measures text at any time, but drawing outside a job raises.
    TCanvas& Canvas() { return fCanvas; }

private:
    TSize Size() const override;
    QImage Begin() override { return {}; }
    void End(const QRect&) override {}
    QPainter* KeptPainter() override;

    const TPrinterSettings& Settings() const;
    void Change(const std::function<void(TPrinterSettings&)>& change);
    void CheckPrinting(bool expected) const;
    bool Ask(const std::function<bool(IPrintDevice& device, const QString& file)>& dialog);

    mutable std::optional<TPrinterSettings> fSettings; // read on first use
    QString fTitle;
    // During a job.
    std::unique_ptr<TFileReplacement> fOutput; // if it goes into a file
    std::unique_ptr<IPrintDevice> fDevice;
    TPaperPainter fPainter;
    TCanvas fCanvas{*this};
    int fPageNumber = 0;
    // The program or the user chooses a paper, and the user confirms one in a dialog.
    bool fIsPaperChosen = false, fIsPaperConfirmed = false;
    QString fConfirmedFile; // the file that the user has allowed one job to write
    bool fIsConfirmedFileUsed = false;
    int fUsualCopies = 1;             // unless the user chooses others for one job
    bool fIsChosenForNextJob = false; // in the dialog for printing a document, which doesn't stay open
};

// The program's printer. It is destroyed with the application object.
TPrinter& Printer();

// Keeps a job open for as long as the object lives. If the printer is printing already, that job goes on.
//
//   TPrintJob job(Printer());
//   ...
//   job.Finish();
//
// A job that was begun here is aborted without `Finish`.
class TPrintJob {
public:
    // Gives a printer without a title the program's name.
    explicit TPrintJob(TPrinter& printer);
    ~TPrintJob();
    TPrintJob(const TPrintJob&) = delete;
    TPrintJob& operator=(const TPrintJob&) = delete;

    void Finish();

private:
    TPrinter* fBegun = nullptr;
};

// The program's file name without folder and extension.
QString DefaultPrintTitle();

}
