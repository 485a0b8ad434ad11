// Reporting progress, learning of an abort, and the debug log.
#pragma once

#include <QString>

#include "foundation/definitions/records.h"

namespace pixolan {

TProgressRec InitProgressRec(void* sender, std::atomic<bool>& aborting, TPXProgressEvent onProgress);
TProgressRec InitProgressRecPtr(void* sender, std::atomic<bool>* aborting, TPXProgressEvent onProgress);
// `clearAborting` takes back an earlier abort first.
TProgressRec InitProgressRecNoEvent(std::atomic<bool>& aborting, bool clearAborting);
TProgressRec InitProgressRecNoEventPtr(std::atomic<bool>* aborting, bool clearAborting);

// Reports `percent` when it differs from `lastPercent`. False when the caller wants the work to stop. An
// exception of the handler is dropped: it never stops the work, unless the one who works is gone.
//
//   for (int row = 0; row < rows; ++row)
//       if (!NotifyProgressIfChanged(progress, int(row * progress.per1), last))
//           return;
bool NotifyProgressIfChanged(TProgressRec& progress, int percent, int& lastPercent);
bool NotifyProgress(TProgressRec& progress, int percent);

void CallProgressEventIfChanged(void* sender, int percent, int& lastPercent,
                                const TPXProgressEvent& onProgress);
void CallProgressEvent(void* sender, int percent, const TPXProgressEvent& onProgress);

// Begins a new log in the file; an empty name ends logging. Raises EFileError when the file can't be made.
void SetDebugLogFile(const QString& fileName);
QString DebugLogFile();
// Appends a line with date and time when there is a log, from any thread. The line is on its way to the disk
// when the call returns.
void WriteDebugLog(const QString& message);

}
