// A printer, or a PDF file in its place, as a canvas with pages. For the GUI thread.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include <QPageSize>
#include <QString>

#include "platform/engines/print_engine.h"
#include "platform/graphics/canvas.h"

namespace pixolan {

class TFileReplacement;

class EPrinterError : public EPlatformError {
public:
    using EPlatformError::EPlatformError;
};

enum TPrinterOrientation : uint8_t { poPortrait, poLandscape };

// Usable without any printer too: it then needs an output file. Whatever asks for settings or sizes raises
// EEngineMissing where the desktop's print support isn't installed.
class TPrinter : private TSurface {
public:
    TPrinter();
    // Drops a job that is still open.
    ~TPrinter() override;

    // The printer whose page the canvas is; nullptr for any other canvas.
    static TPrinter* OfCanvas(const TCanvas& canvas);
    static QStringList Printers();

    // Settings. Changing them raises EPrinterError during a job, except for the title, which the next job
    // gets.

    QString PrinterName() const { return Device().Settings().PrinterName; }
    void SetPrinterName(const QString& name);
    // Not empty: jobs go into this PDF file, which is replaced when a job is complete.
    QString OutputFile() const;
    void SetOutputFile(const QString& fileName);
    const QString& Title() const { return fTitle; }
    void SetTitle(const QString& title) { fTitle = title; }
    int Copies() const { return Device().Settings().Copies; }
    void SetCopies(int copies);
    TPrinterOrientation Orientation() const;
    void SetOrientation(TPrinterOrientation orientation);
    void SetPaper(const QPageSize& paper);
    // Dots per inch in both directions. Pictures are rendered at it: 300 unless set.
    int Resolution() const { return Device().Settings().Resolution; }
    void SetResolution(int dpi);
    // Back to the printer's own defaults. Copies, orientation, title and output file stay, and so do paper
    // and resolution once the user has confirmed them in one of the dialogs.
    void ResetDeviceMode();

    // The desktop's dialog for choosing printer and paper. False when the user cancels.
    bool ExecuteSetupDialog(QWidget* parent);
    // Whether the user should see that dialog before a job: there is nowhere to print to, or the file that
    // was chosen in it has got an earlier job. It then proposes another one beside it, called by the title.
    bool NeedsSetup() const;
    // The job that a file was chosen for doesn't come. It isn't meant for the next one.
    void GiveUpChosenFile() { fIsConfirmedFileUsed = true; }
    // The same before printing a document. The answer is the chosen pages, counted from 0 as `currentPage`
    // is; nothing when the user cancels.
    std::optional<std::vector<int>> ExecutePrintDialog(QWidget* parent, int pageCount, int currentPage = -1);

    // The printable area in dots. The canvas begins at its corner.
    int PageWidth() const { return Size().Width; }
    int PageHeight() const { return Size().Height; }
    // The whole paper, seen from that corner.
    TRect Paper() const;

    // Jobs. Failures raise EPrinterError or EFileError, and end the job.

    // Opens the first page.
    void BeginDoc();
    void NewPage();
    void EndDoc();
    // Ends the job, if there is one, without its output file. What a spooler has got already is printed.
    void Abort();
    bool Printing() const { return fPainter.isActive(); }
    int PageNumber() const { return fPageNumber; } // from 1; 0 between jobs
    // Measures text at any time; drawing outside a job raises.
    TCanvas& Canvas() { return fCanvas; }

private:
    TSize Size() const override;
    QImage Begin() override { return {}; }
    void End(const QRect&) override {}
    QPainter* KeptPainter() override;

    IPrintDevice& Device() const;
    void Change(const std::function<void(TPrinterSettings&)>& change);
    void CheckPrinting(bool expected) const;
    bool Ask(const std::function<bool()>& dialog);
    bool CloseJob();
    void RenewDevice();

    mutable std::unique_ptr<IPrintDevice> fDevice; // made on first use
    std::unique_ptr<TFileReplacement> fOutput;     // during a job that goes into a file
    QString fOutputFile;                           // the name that `fOutput` will take
    QString fTitle;
    QPainter fPainter;
    TCanvas fCanvas{*this};
    int fPageNumber = 0;
    bool fIsPaperConfirmed = false;
    QString fConfirmedFile; // chosen by the user, who agreed to its being written once
    bool fIsConfirmedFileUsed = false;
};

// The program's printer. It goes with the application object.
TPrinter& Printer();

// A job for as long as the object lives, unless the printer is printing already: then that job goes on.
//
//   TPrintJob job(Printer());
//   ...
//   job.Finish();
//
// Without `Finish` a job that was begun here is aborted.
class TPrintJob {
public:
    // A printer without a title gets the program's name.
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
