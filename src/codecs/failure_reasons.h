// Why a file could not be read or written.
#pragma once

#include <QStringList>

namespace pixolan {

// Writes the reason to the log, unless a TFailureReasons on this thread collects it.
void ReportFailureReason(const QString& reason);
// Puts the file's name in front, unless the reason has it.
void ReportFailureReason(const QString& fileName, const QString& reason);
// Reports an error that describes the data of a file in English. For users who read another language it goes
// only to the log, unless it is among the words. They are told in general what has failed.
void ReportCodecError(const QString& english);

// Collects what codecs on this thread report while it lives, since the component that runs them knows the
// file's name. Reports from event handlers that run meanwhile go to the log, as they aren't about that file.
class TFailureReasons {
public:
    TFailureReasons();
    ~TFailureReasons();
    TFailureReasons(const TFailureReasons&) = delete;
    TFailureReasons& operator=(const TFailureReasons&) = delete;

    QStringList Texts;

private:
    friend void ReportFailureReason(const QString& reason);

    TFailureReasons* fOuter;
    int fDepth; // HandlerDepth() at the start
};

}
