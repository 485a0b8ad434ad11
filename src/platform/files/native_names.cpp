/*
 * Converts file names between the system's bytes and QString so that names which aren't valid
 * UTF-8 survive the way there and back. A byte that can't be decoded becomes a lone low surrogate,
 * which NativeName turns into the same byte again. The functions for paths, URLs and folder lists
 * pass their names through this pair.
 */
#include "platform/files/native_names.h"

#include <filesystem>

#include <QDir>
#include <QUrl>

#include "platform/files/disk_answers.h"

namespace pixolan {

static constexpr char16_t EscapedBytes = 0xDC00;

QByteArray NativeName(const QString& name) {
    QByteArray bytes;
    qsizetype start = 0;
    for (qsizetype at = 0; at < name.size(); ++at) {
        const char16_t unit = name[at].unicode();
        // 0xDCE9 stands for the byte 0xE9, but a low surrogate after a high one is half of a real
        // character, such as U+1F480 (D83D DC80), and is left to toUtf8.
        if (unit < EscapedBytes + 0x80 || unit > EscapedBytes + 0xFF ||
            (at > 0 && name[at - 1].isHighSurrogate()))
            continue;
        bytes += QStringView(name).mid(start, at - start).toUtf8() + char(unit - EscapedBytes);
        start = at + 1;
    }
    return bytes + QStringView(name).mid(start).toUtf8();
}

// Returns the length of the character at the beginning of the bytes; 0 when there is none.
static int DecodeCharacter(QByteArrayView bytes, char32_t& character) {
    // The caller must pass at least one byte.
    const uint8_t first = uint8_t(bytes[0]);
    const int length = first < 0x80   ? 1
                       : first < 0xC0 ? 0
                       : first < 0xE0 ? 2
                       : first < 0xF0 ? 3
                       : first < 0xF8 ? 4
                                      : 0;
    if (length == 0 || length > bytes.size())
        return 0;
    // Drops the length bits: C3 A9 gives 3, then 3 << 6 | 0x29 = 0xE9.
    character = length == 1 ? first : first & (0x7F >> length);
    for (int i = 1; i < length; ++i) {
        if ((bytes[i] & 0xC0) != 0x80)
            return 0;
        character = character << 6 | (bytes[i] & 0x3F);
    }
    // Overlong forms and encoded surrogates must fail, or they would come back as other bytes: ED
    // B2 80 would give U+DC80, which NativeName writes as the single byte 80.
    constexpr char32_t Smallest[] = {0, 0, 0x80, 0x800, 0x10000};
    return character < Smallest[length] || character > 0x10FFFF || QChar::isSurrogate(character) ? 0 : length;
}

QString NameFromNative(QByteArrayView bytes) {
    QString name;
    name.reserve(bytes.size());
    while (!bytes.isEmpty()) {
        char32_t character = 0;
        const int length = DecodeCharacter(bytes, character);
        if (length > 0)
            name += QStringView(QChar::fromUcs4(character));
        else
            name += QChar(EscapedBytes + uint8_t(bytes[0]));
        // A failure consumes one byte, so decoding resumes at the next: E9 61 gives U+DCE9 and
        // "a".
        bytes = bytes.sliced(std::max(length, 1));
    }
    return name;
}

QString AbsoluteName(const QString& name) {
    std::error_code error;
    return QDir::cleanPath(
        NameFromNative(std::filesystem::absolute(NativeName(name).constData(), error).c_str()));
}

QUrl UrlOfFile(const QString& name) {
    // Encodes the raw bytes, so 0xE9 becomes %E9. "?", "#" and "%" are escaped too, as they have a
    // meaning in a URL.
    return QUrl::fromEncoded("file://" + NativeName(AbsoluteName(name)).toPercentEncoding("/!$&'()*+,=:@"));
}

QString FileOfUrl(const QUrl& url) {
    if (!url.isLocalFile())
        return {};
    const QString path =
        NameFromNative(QByteArray::fromPercentEncoding(url.path(QUrl::FullyEncoded).toLatin1()));
    return url.host().isEmpty() || url.host() == "localhost" ? path : "//" + url.host() + path;
}

QStringList ListFolder(const QString& folder) {
    QStringList names;
    if (!DiskAnswers(folder))
        return names;
    // With an error code the iterator becomes the end instead of throwing, so a failure midway
    // returns the names found so far.
    std::error_code error;
    for (std::filesystem::directory_iterator entry(NativeName(folder).constData(), error), end; entry != end;
         entry.increment(error))
        names << NameFromNative(entry->path().filename().c_str());
    return names;
}

}
