// The errors that the platform layer throws. All carry a text that can be shown to the user as it is.
#pragma once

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

// A stream gave or took fewer bytes than it had to, or cannot do what it was asked.
class EStreamError : public EPlatformError {
    using EPlatformError::EPlatformError;
};

// A file cannot be opened, created, resized or replaced. The text names the file and the system's reason.
class EFileError : public EStreamError {
    using EStreamError::EStreamError;
};

}
