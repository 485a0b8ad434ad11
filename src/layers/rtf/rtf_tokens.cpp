#include "layers/rtf/rtf_tokens.h"

#include <algorithm>
#include <charconv>

#include "layers/rtf/rtf.h"

namespace pixolan {

namespace {

constexpr int LargestNumber = 2'000'000'000;

bool IsLetter(char c) {
    return (c | 0x20) >= 'a' && (c | 0x20) <= 'z';
}

bool IsDigit(char c) {
    return c >= '0' && c <= '9';
}

}

bool IsRTF(QByteArrayView bytes) {
    if (bytes.startsWith("\xEF\xBB\xBF"))
        bytes = bytes.sliced(3);
    return bytes.trimmed().startsWith("{\\rtf");
}

QByteArray RTFBytes(const QString& rtf) {
    QByteArray bytes;
    bytes.reserve(rtf.size());
    for (const QChar c : rtf) {
        if (c.unicode() < 0x80)
            bytes += char(c.unicode());
        else
            bytes += "{\\uc0\\u" + QByteArray::number(c.unicode()) + '}';
    }
    return bytes;
}

std::string_view TRtfTokens::Take(size_t count) {
    const std::string_view taken = fRest.substr(0, count);
    fRest.remove_prefix(taken.size());
    return taken;
}

TRtfToken TRtfTokens::Next() {
    const auto isBlank = [](char c) { return c == '\r' || c == '\n' || c == '\0'; };
    while (!fRest.empty() && isBlank(fRest[0]))
        Take(1);
    if (fRest.empty())
        return {};
    if (fRest[0] == '\\')
        return Control();
    if (fRest[0] == '{' || fRest[0] == '}')
        return {Take(1)[0] == '{' ? TRtfToken::Open : TRtfToken::Close};
    const auto end = std::find_if(fRest.begin(), fRest.end(),
                                  [&](char c) { return c == '\\' || c == '{' || c == '}' || isBlank(c); });
    return {TRtfToken::Text, Take(size_t(end - fRest.begin()))};
}

TRtfToken TRtfTokens::Control() {
    Take(1);
    if (fRest.empty())
        return {};
    if (!IsLetter(fRest[0])) {
        const std::string_view symbol = Take(1);
        if (symbol == "\\" || symbol == "{" || symbol == "}")
            return {TRtfToken::Text, symbol};
        if (symbol != "'")
            return {TRtfToken::Word, symbol == "\r" || symbol == "\n" ? "par" : symbol};
        uint8_t value = '?';
        const char* digits = fRest.data();
        Take(size_t(std::from_chars(digits, digits + std::min<size_t>(fRest.size(), 2), value, 16).ptr -
                    digits));
        return {.Kind = TRtfToken::Byte, .Number = value};
    }
    TRtfToken token{TRtfToken::Word,
                    Take(size_t(std::find_if_not(fRest.begin(), fRest.end(), IsLetter) - fRest.begin()))};
    const bool negative = fRest.size() > 1 && fRest[0] == '-' && IsDigit(fRest[1]);
    Take(negative);
    int64_t number = 0;
    for (; !fRest.empty() && IsDigit(fRest[0]); token.HasNumber = true)
        number = std::min<int64_t>(number * 10 + (Take(1)[0] - '0'), LargestNumber);
    token.Number = int(negative ? -number : number);
    Take(fRest.starts_with(' '));
    if (token.Chars == "bin")
        return {TRtfToken::Binary, Take(size_t(std::max(token.Number, 0)))};
    return token;
}

void TRtfTokens::SkipGroup() {
    for (int64_t depth = 1; depth > 0;) {
        const TRtfToken::TKind kind = Next().Kind;
        if (kind == TRtfToken::End)
            return;
        depth += (kind == TRtfToken::Open) - (kind == TRtfToken::Close);
    }
}

}
