// Reporting progress, learning of an abort, and the debug log.
#pragma once

#include <QString>

#include "foundation/definitions/records.h"

namespace pixolan {

TProgressRec InitProgressRec(void* sender, std::atomic<bool>& aborting, TPXProgressEvent onProgress);
TProgressRec InitProgressRecPtr(void* sender, std::atomic<bool>* aborting, TPXProgressEvent onProgress);
// `clearAborting` resets an earlier abort first.
TProgressRec InitProgressRecNoEvent(std::atomic<bool>& aborting, bool clearAborting);
TProgressRec InitProgressRecNoEventPtr(std::atomic<bool>* aborting, bool clearAborting);
// For work that nobody watches, and whose caller only wants to know whether it was done.
struct TSilentProgress : TProgressRec {
    TSilentProgress() { Aborting = &HasFailed; }
    TSilentProgress(const TSilentProgress&) = delete;

    std::atomic<bool> HasFailed = false;
};

// Reports `percent` when it differs from `lastPercent`. Returns false when the caller wants the work to stop.
// An exception of the handler is ignored and never stops the work, except for EControlDestroyed: the object
// that does the work is gone.
//
//   for (int row = 0; row < rows; ++row)
//       if (!NotifyProgressIfChanged(progress, int(row * progress.per1), last))
//           return;
bool NotifyProgressIfChanged(TProgressRec& progress, int percent, int& lastPercent);
bool NotifyProgress(TProgressRec& progress, int percent);

void CallProgressEventIfChanged(void* sender, int percent, int& lastPercent,
                                const TPXProgressEvent& onProgress);
void CallProgressEvent(void* sender, int percent, const TPXProgressEvent& onProgress);

// Begins a new log in the file; an empty name ends logging. Raises EFileError when the file can't be created.
void SetDebugLogFile(const QString& fileName);
QString DebugLogFile();
// Appends a line with date and time when there is a log. Can be called from any thread. The line has been
// handed to the system when the call returns.
void WriteDebugLog(const QString& message);

}
