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
// Returns text whose lines end in LF, or nothing when the clipboard holds no text.
std::optional<QString> PasteTextFromClipboard();
bool IsTextOnClipboard();

// Runs a program without a shell, so that arguments are never interpreted, and returns everything that it
// wrote to its outputs. Returns nothing when the program can't be started.
QByteArray ExecuteCommandCaptureOutput(const QString& program, const QStringList& arguments,
                                       const QString& folder = {});

// Resets the current printer to its own settings, but keeps copies, orientation and title. Raises when this
// machine can't print at all; without a printer it can still print into a file.
void ResetPrinterDeviceMode();
// Returns an empty text when there is no printer or jobs go into a file.
QString GetCurrentPrinterName();

// Returns the milliseconds since the system started; they begin again at 0 after 49 days.
uint32_t TickCount();
// Also correct when TickCount has begun again at 0.
bool TickIntervalElapsed(uint32_t startTick, uint32_t interval);

}
