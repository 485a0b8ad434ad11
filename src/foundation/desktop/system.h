// Small services of the system: the text on the clipboard, the output of commands, the printer,
// elapsed time.
#pragma once

#include <cstdint>
#include <optional>

#include <QByteArray>
#include <QString>
#include <QStringList>

namespace pixolan {

void CopyTextToClipboard(const QString& text);
// Lines end in LF. Nothing when the clipboard holds no text.
std::optional<QString> PasteTextFromClipboard();
bool IsTextOnClipboard();

// Runs a program without a shell, so an argument is never more than an argument, and returns everything that
// it wrote to its outputs. Empty when it can't be started.
QByteArray ExecuteCommandCaptureOutput(const QString& program, const QStringList& arguments,
                                       const QString& folder = {});

// Chooses the current printer anew with its own settings; copies, orientation and title stay. Raises when
// this machine can't print at all. Without a printer it still can, into a file.
void ResetPrinterDeviceMode();
// Empty when there is none, or jobs go into a file.
QString GetCurrentPrinterName();

// Milliseconds since the system started, back at 0 after 49 days.
uint32_t TickCount();
// Also right across that jump.
bool TickIntervalElapsed(uint32_t startTick, uint32_t interval);

}
