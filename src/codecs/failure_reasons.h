// Why a file could not be read or written.
#pragma once

#include <QStringList>

namespace pixolan {

// Into the log, unless somebody on this thread collects them.
void ReportFailureReason(const QString& reason);

// Collects what codecs on this thread report while it lives: the component that runs them knows the file's
// name.
class TFailureReasons {
public:
    TFailureReasons();
    ~TFailureReasons();
    TFailureReasons(const TFailureReasons&) = delete;
    TFailureReasons& operator=(const TFailureReasons&) = delete;

    QStringList Texts;

private:
    TFailureReasons* fOuter;
};

}
