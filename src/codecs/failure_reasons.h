// Why a file could not be read or written.
#pragma once

#include <QStringList>

namespace pixolan {

// Into the log, unless somebody on this thread collects them.
void ReportFailureReason(const QString& reason);
// With the file's name in front, unless the reason has it.
void ReportFailureReason(const QString& fileName, const QString& reason);

// Collects what codecs on this thread report while it lives: the component that runs them knows the file's
// name. What a handler does meanwhile, with whichever component, is not about that file.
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
    int fDepth; // among the handlers
};

}
