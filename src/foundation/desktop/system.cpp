#include "foundation/desktop/system.h"

#include <chrono>

#include <QClipboard>
#include <QMimeData>
#include <QProcess>

#include "platform/desktop/gui_application.h"
#include "platform/desktop/printer.h"

namespace pixolan {

void CopyTextToClipboard(const QString& text) {
    SystemClipboard()->setText(text);
}

bool IsTextOnClipboard() {
    const QMimeData* data = SystemClipboard()->mimeData();
    return data && data->hasText();
}

std::optional<QString> PasteTextFromClipboard() {
    if (!IsTextOnClipboard())
        return std::nullopt;
    QString text = SystemClipboard()->text().section(QChar(0), 0, 0);
    return text.replace("\r\n", "\n").replace('\r', '\n');
}

QByteArray ExecuteCommandCaptureOutput(const QString& program, const QStringList& arguments,
                                       const QString& folder) {
    QProcess process;
    process.setProcessChannelMode(QProcess::MergedChannels);
    process.setStandardInputFile(QProcess::nullDevice());
    process.setWorkingDirectory(folder);
    process.start(program, arguments, QIODevice::ReadOnly);
    process.waitForFinished(-1);
    return process.readAll();
}

void ResetPrinterDeviceMode() {
    Printer().ResetDeviceMode();
}

QString GetCurrentPrinterName() {
    if (!IsEngineAvailable<IPrintEngine>() || !Printer().OutputFile().isEmpty())
        return {};
    return Printer().PrinterName();
}

uint32_t TickCount() {
    auto sinceStart = std::chrono::steady_clock::now().time_since_epoch();
    return uint32_t(std::chrono::duration_cast<std::chrono::milliseconds>(sinceStart).count());
}

bool TickIntervalElapsed(uint32_t startTick, uint32_t interval) {
    return TickCount() - startTick >= interval;
}

}
