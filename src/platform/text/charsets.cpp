/*
 * Converts text between QString and named character sets by means of iconv, with UTF-8 as the form
 * in between. One function does the work for all three directions, and only its tolerant mode
 * replaces bad input.
 */
#include "platform/text/charsets.h"

#include <iconv.h>

namespace pixolan {

static std::optional<QByteArray> Convert(QByteArray bytes, const char* from, const char* to,
                                         bool takesAny = false) {
    const iconv_t converter = iconv_open(to, from);
    if (converter == iconv_t(-1))
        return std::nullopt;
    // The output is allocated once and doesn't grow. A strict conversion that needs more room than
    // this returns nothing.
    constexpr int MostForAByte = 4, MostForClosing = 16;
    QByteArray result(bytes.size() * MostForAByte + MostForClosing, '\0');
    char *input = bytes.data(), *output = result.data();
    size_t inputLeft = size_t(bytes.size()), outputLeft = size_t(result.size());
    const auto convert = [&] { return iconv(converter, &input, &inputLeft, &output, &outputLeft); };
    size_t replaced = convert();
    // On bad input iconv stops with `input` at the offending byte and the text before it already
    // written, so the loop skips one byte and goes on from there.
    for (; takesAny && replaced == size_t(-1) && inputLeft > 0 && outputLeft > 0; replaced = convert()) {
        *output++ = '?';
        --outputLeft;
        ++input;
        --inputLeft;
    }
    // The last call writes the bytes that return the text to its initial shift state.
    const bool isDone =
        (replaced == 0 || takesAny) && iconv(converter, nullptr, nullptr, &output, &outputLeft) != size_t(-1);
    iconv_close(converter);
    result.chop(qsizetype(outputLeft));
    return isDone ? std::optional(result) : std::nullopt;
}

std::optional<QString> DecodeText(const QByteArray& bytes, const char* charset) {
    const std::optional<QByteArray> utf8 = Convert(bytes, charset, "UTF-8");
    return utf8 ? std::optional(QString::fromUtf8(*utf8)) : std::nullopt;
}

std::optional<QString> DecodeAnyText(const QByteArray& bytes, const char* charset) {
    const std::optional<QByteArray> utf8 = Convert(bytes, charset, "UTF-8", true);
    return utf8 ? std::optional(QString::fromUtf8(*utf8)) : std::nullopt;
}

std::optional<QByteArray> EncodeText(const QString& text, const char* charset) {
    return Convert(text.toUtf8(), "UTF-8", charset);
}

}
