/*
 * Passes percentages from the work to a handler, tells the work whether to go on, and writes a
 * debug log. Reports end in CallProgressEventIfChanged, which drops a repeated percentage; the
 * Notify functions add the handling of exceptions and the look at the abort flag. All threads
 * share one log file name, which is read and changed only under gLogLock.
 */
#include "foundation/tasks/progress.h"

#include <mutex>

#include <QDateTime>
#include <QFile>
#include <QLocale>

#include "platform/errors.h"
#include "platform/events.h"

namespace pixolan {

namespace {

// Differs from every percentage: no event has been reported yet.
constexpr int NoPercent = -99;

std::mutex gLogLock;

QString& LogFile() {
    static QString name;
    return name;
}

void WriteLog(const QString& fileName, QIODevice::OpenMode mode, const QByteArray& text) {
    QFile file(fileName);
    // QFile buffers what it is given, so a failure to write may show only in the flush.
    if (!file.open(mode) || file.write(text) != text.size() || !file.flush())
        throw EFileError(fileName + QStringLiteral(": ") + file.errorString());
}

}

// The record keeps the address of the flag, which must outlive it. With null, the work can't be
// aborted.
TProgressRec InitProgressRecPtr(void* sender, std::atomic<bool>* aborting, TPXProgressEvent onProgress) {
    TProgressRec progress;
    progress.OnProgress = std::move(onProgress);
    progress.Sender = sender;
    progress.Aborting = aborting;
    return progress;
}

TProgressRec InitProgressRec(void* sender, std::atomic<bool>& aborting, TPXProgressEvent onProgress) {
    return InitProgressRecPtr(sender, &aborting, std::move(onProgress));
}

TProgressRec InitProgressRecNoEventPtr(std::atomic<bool>* aborting, bool clearAborting) {
    if (aborting && clearAborting)
        *aborting = false;
    return InitProgressRecPtr(nullptr, aborting, {});
}

TProgressRec InitProgressRecNoEvent(std::atomic<bool>& aborting, bool clearAborting) {
    return InitProgressRecNoEventPtr(&aborting, clearAborting);
}

bool NotifyProgressIfChanged(TProgressRec& progress, int percent, int& lastPercent) {
    try {
        // A handler that throws leaves `lastPercent` as it was. The catch below sets it, so that
        // the same percentage doesn't call the failing handler again.
        CallProgressEventIfChanged(progress.Sender, percent, lastPercent, progress.OnProgress);
    } catch (const EControlDestroyed&) {
        throw; // the object that does the work is gone
    } catch (...) {
        // A handler that fails must not spoil the work that it watches.
        lastPercent = percent;
    }
    // Read after the handler has run, so an abort that the handler requests takes effect at once.
    return !progress.Aborting || !*progress.Aborting;
}

bool NotifyProgress(TProgressRec& progress, int percent) {
    int last = NoPercent;
    return NotifyProgressIfChanged(progress, percent, last);
}

void CallProgressEventIfChanged(void* sender, int percent, int& lastPercent,
                                const TPXProgressEvent& onProgress) {
    if (!onProgress || percent == lastPercent)
        return;
    onProgress(sender, percent);
    lastPercent = percent;
}

void CallProgressEvent(void* sender, int percent, const TPXProgressEvent& onProgress) {
    int last = NoPercent;
    CallProgressEventIfChanged(sender, percent, last, onProgress);
}

void SetDebugLogFile(const QString& fileName) {
    std::lock_guard lock(gLogLock);
    // Cleared first: if the new file can't be created, there is no log, and the old one isn't
    // continued.
    LogFile().clear();
    if (fileName.isEmpty())
        return;
    // Without Append, this empties an existing file.
    WriteLog(fileName, QIODevice::WriteOnly, {});
    LogFile() = fileName;
}

QString DebugLogFile() {
    std::lock_guard lock(gLogLock);
    return LogFile();
}

void WriteDebugLog(const QString& message) {
    // Held until the line is written, so lines of several threads don't mix and the file can't
    // change in between.
    std::lock_guard lock(gLogLock);
    if (LogFile().isEmpty())
        return;
    const QDateTime now = QDateTime::currentDateTime();
    const QLocale locale;
    const QString line = locale.toString(now.date(), QLocale::ShortFormat) + ' ' +
                         now.time().toString(QStringLiteral("hh:mm:ss")) + " : " + message + '\n';
    try {
        WriteLog(LogFile(), QIODevice::WriteOnly | QIODevice::Append, line.toUtf8());
    } catch (const EFileError&) {
        // The work goes on without its log.
    }
}

}
