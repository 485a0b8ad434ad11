// The errors that the platform layer throws. All carry a text that can be shown to the user as it is.
#pragma once

#include <cerrno>
#include <stdexcept>

#include <QString>

namespace pixolan {

class EPlatformError : public std::runtime_error {
public:
    explicit EPlatformError(const QString& text) : std::runtime_error(text.toStdString()), fText(text) {}
    const QString& Text() const { return fText; }

private:
    QString fText;
};

// A stream read or wrote fewer bytes than required, or doesn't support the operation.
class EStreamError : public EPlatformError {
public:
    using EPlatformError::EPlatformError;
};

// A file cannot be opened, created, read, resized or replaced. The text names the file and the
// system's reason.
class EFileError : public EStreamError {
public:
    using EStreamError::EStreamError;
    // `action` is a text such as "Cannot open"; `reason` is a value of errno.
    EFileError(const char* action, const QString& fileName, int reason = errno);
};

}
