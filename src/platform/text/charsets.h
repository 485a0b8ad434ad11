// Texts in the character sets that the system knows by name, such as "ISO-8859-5".
#pragma once

#include <optional>

#include <QByteArray>
#include <QString>

namespace pixolan {

// Returns nothing when the bytes are invalid in this character set, or the set isn't known.
std::optional<QString> DecodeText(const QByteArray& bytes, const char* charset);
// Puts "?" in the place of each invalid byte. Returns nothing when the set isn't known.
std::optional<QString> DecodeAnyText(const QByteArray& bytes, const char* charset);
// Returns nothing when the set lacks a character, or isn't known.
std::optional<QByteArray> EncodeText(const QString& text, const char* charset);

}
