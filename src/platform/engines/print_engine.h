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
    QString PrinterName; // empty on a machine without printers
    QString OutputFile;  // not empty: a PDF file is written in place of printing
    QString Title;
    QPageLayout Page;
    int Resolution = 300; // dots per inch
    int Copies = 1;
    QMap<int, QVariant> Choices; // what else the dialogs offer for this printer, under the engine's own keys
};

// One printer with all that the user has chosen for it.
class IPrintDevice {
public:
    virtual ~IPrintDevice() = default;

    virtual TPrinterSettings Settings() const = 0;
    // Must not be called during a job.
    virtual void Apply(const TPrinterSettings& settings) = 0;
    // A job lasts as long as a painter is open on the result. The painter's origin is that of the printable
    // area.
    virtual QPagedPaintDevice& Pages() = 0;
    // Whether the last job failed, or couldn't be closed.
    virtual bool HasFailed() const = 0;

    // Show the desktop's dialogs, and return false when the user cancels. The caller must then apply the
    // earlier settings, as the dialogs change the printer before they are confirmed. `file` is proposed as
    // the name for printing to a file. The chosen pages are counted from 0 like `currentPage`, which is -1 if
    // there is none.
    virtual bool AskForSetup(QWidget* parent, const QString& file, const QString& title) = 0;
    virtual bool AskForJob(QWidget* parent, const QString& file, int pageCount, int currentPage,
                           std::vector<int>& chosen) = 0;
};

// For the GUI thread.
class IPrintEngine : public IEngine {
public:
    static constexpr TEngineName EngineName{"print", "qt6-base-dev"};

    virtual QStringList PrinterNames() = 0;
    // Returns the default printer with its own paper.
    virtual std::unique_ptr<IPrintDevice> NewDevice() = 0;
};

}
