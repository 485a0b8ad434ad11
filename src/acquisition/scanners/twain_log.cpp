/*
 * A single file stream, shared by all runs and guarded by one mutex, is both the log and its
 * switch: while it is null, writing does nothing. Setting a file name replaces the stream, and
 * each later entry goes straight to it as a line of UTF-8.
 */
#include "acquisition/scanners/twain_log.h"

#include <QDateTime>
#include <QLocale>

#include "foundation/pxsettings.h"
#include "platform/files/streams.h"

namespace pixolan {

static std::mutex LogLock;
static std::unique_ptr<TFileStream> LogStream;

// The caller must hold `LogLock` and have made sure that `LogStream` isn't null.
static void WriteLine(const QString& line) {
    const QByteArray bytes = line.toUtf8() + '\n';
    LogStream->Write(bytes.constData(), bytes.size());
}

void SetTwainLogFile(const QString& fileName) {
    const std::lock_guard lock(LogLock);
    // The old log ends first, so if creating the new file raises, logging is off rather than going
    // on in the old file.
    LogStream.reset();
    if (fileName.isEmpty())
        return;
    LogStream = std::make_unique<TFileStream>(fileName, fmCreate);
    WriteLine(QStringLiteral("Twain log. Core version %1 %2-%3-%4 * %5 bit")
                  .arg(TPXVersion().VersionStr())
                  .arg(TPXVersion::Day)
                  .arg(TPXVersion::Month)
                  .arg(TPXVersion::Year)
                  .arg(sizeof(void*) * 8));
}

QString TwainLogFile() {
    const std::lock_guard lock(LogLock);
    return LogStream ? LogStream->FileName() : QString();
}

bool IsTwainLogOn() {
    const std::lock_guard lock(LogLock);
    return LogStream != nullptr;
}

void TwainLogWrite(const char* tag, const QString& text) {
    const std::lock_guard lock(LogLock);
    if (!LogStream)
        return;
    const QDateTime now = QDateTime::currentDateTime();
    WriteLine(QLocale().toString(now.date(), QLocale::ShortFormat) + u' ' + now.time().toString() + " : " +
              tag + " : " + text);
}

bool TwainLogResult(const char* tag, bool ok) {
    TwainLogWrite(tag, ok ? "Ok" : "FAILED!");
    return ok;
}

}
