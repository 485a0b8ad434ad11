// The desktop's printers. They are an engine because their client library loads some forty others.
#pragma once

#include <memory>
#include <vector>

#include <QMap>
#include <QPageLayout>
#include <QString>
#include <QStringList>
#include <QVariant>

#include "platform/engines/engine.h"

class QPagedPaintDevice;
class QWidget;

namespace pixolan {

struct TPrinterSettings {
    QString PrinterName; // for jobs that don't go into a file; empty: the default printer, if there is one
    QString OutputFile;  // not empty: a PDF file is written in place of printing
    QString Title;
    QPageLayout Page{{}, QPageLayout::Portrait, {}}; // without a size: the printer's own paper
    int Resolution = 300;                            // dots per inch
    int Copies = 1;
    // What else the dialogs offer, under the engine's own keys. Each printer has its own choices, and those
    // for files stand under an empty name.
    QMap<QString, QMap<int, QVariant>> Choices;
};

// Prints a single job, or shows a single dialog.
class IPrintDevice {
public:
    virtual ~IPrintDevice() = default;

    // Returns the settings as the printer accepts them. If they name a printer that can't be found, such as
    // when CUPS is stopped, they keep its name.
    virtual const TPrinterSettings& Settings() const = 0;
    // The job lasts as long as a painter is open on the result. The painter's origin is that of the printable
    // area.
    virtual QPagedPaintDevice& Pages() = 0;
    // Whether the job failed, or couldn't be closed.
    virtual bool HasFailed() const = 0;

    // Show the desktop's dialogs, and return false when the user cancels. Otherwise `Settings` returns what
    // the user has chosen. `file` is proposed as the name for printing to a file. The chosen pages are
    // counted from 0 like `currentPage`, which is -1 if there is none.
    virtual bool AskForSetup(QWidget* parent, const QString& file, const QString& title) = 0;
    virtual bool AskForJob(QWidget* parent, const QString& file, int pageCount, int currentPage,
                           std::vector<int>& chosen) = 0;
};

// For the GUI thread.
class IPrintEngine : public IEngine {
public:
    static constexpr TEngineName EngineName{"print", "qt6-base-dev"};

    virtual QStringList PrinterNames() = 0;
    virtual std::unique_ptr<IPrintDevice> NewDevice(const TPrinterSettings& settings) = 0;
};

}
