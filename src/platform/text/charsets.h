// Texts in the character sets that the system knows by name, such as "ISO-8859-5".
#pragma once

#include <optional>

#include <QByteArray>
#include <QString>

namespace pixolan {

// Nothing when the bytes are no such text, or the set isn't known.
std::optional<QString> DecodeText(const QByteArray& bytes, const char* charset);
// With "?" for each byte that doesn't fit. Nothing when the set isn't known.
std::optional<QString> DecodeAnyText(const QByteArray& bytes, const char* charset);
// Nothing when the set lacks a character.
std::optional<QByteArray> EncodeText(const QString& text, const char* charset);

}
