/*
 * Converts between QString and bytes of undeclared encoding, with valid UTF-8 as the sign that
 * tells UTF-8 from Windows-1252. Encoding applies the same test to its own result, so that
 * Windows-1252 bytes which would be taken for UTF-8 are never returned. Both directions share one
 * table, and the field functions add the rules for a fixed length.
 */
#include "platform/text/text.h"

#include <algorithm>

namespace pixolan {

// The characters of Windows-1252 from 0x80 to 0x9F. The five bytes without a character keep their value.
static constexpr char16_t HighCharacters[32] = {
    0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
    0x2039, 0x0152, 0x008D, 0x017D, 0x008F, 0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
    0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178};

QString AnsiToText(QByteArrayView bytes) {
    if (bytes.isValidUtf8())
        return QString::fromUtf8(bytes);
    QString text = QString::fromLatin1(bytes);
    // Latin-1 and Windows-1252 differ only in this range: byte 0x80 arrives as U+0080 and becomes
    // U+20AC.
    for (QChar& character : text)
        if (character.unicode() >= 0x80 && character.unicode() < 0xA0)
            character = HighCharacters[character.unicode() - 0x80];
    return text;
}

QString AnsiFieldToText(QByteArrayView field) {
    qsizetype end = field.indexOf('\0');
    return AnsiToText(end < 0 ? field : field.first(end));
}

QByteArray TextToAnsi(const QString& text) {
    const QByteArray utf8 = text.toUtf8();
    if (utf8.size() == text.size()) // only ASCII text has one byte for each letter
        return utf8;
    QByteArray bytes;
    bytes.reserve(text.size());
    for (const QChar letter : text) {
        char16_t character = letter.unicode();
        // ASCII and 0xA0 to 0xFF are their own byte. Others need a place in the table: U+20AC is
        // at 0 and gives 0x80.
        if (character >= 0x80 && (character < 0xA0 || character > 0xFF)) {
            auto high = std::find(std::begin(HighCharacters), std::end(HighCharacters), character);
            if (high == std::end(HighCharacters))
                return utf8;
            character = char16_t(0x80 + (high - HighCharacters));
        }
        bytes += char(character);
    }
    // A text such as "Ã©" would be read back as "é".
    return bytes.isValidUtf8() ? utf8 : bytes;
}

QByteArray TextToAnsiField(const QString& text, int length) {
    QByteArray bytes = TextToAnsi(text);
    if (bytes.size() > length) {
        qsizetype end = length;
        // Steps back while the first byte cut off continues a character: "Ж" (D0 96) in one byte
        // leaves nothing.
        if (bytes.isValidUtf8())
            while (end > 0 && (uint8_t(bytes[end]) & 0xC0) == 0x80)
                --end;
        bytes.truncate(end);
    }
    return bytes.leftJustified(length, '\0');
}

}
