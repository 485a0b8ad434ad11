#include "platform/adapters/pdf_structure/text_part.h"

#include <algorithm>
#include <cctype>
#include <string_view>
#include <unordered_set>
#include <vector>

#include <QList>

namespace pixolan {

namespace {

using TName = std::string_view;

// Collects the operations that matter for the texts of a page.
class TTextCollector {
public:
    void Take(TName name, const QByteArray& operation) {
        static const std::unordered_set<TName> figures{
            "m",  "l",  "c",  "v",   "y",  "h",   "re", "S", "s",  "f",  "F", "f*", "B",
            "B*", "b",  "b*", "n",   "W",  "W*",  "w",  "J", "j",  "M",  "d", "i",  "ri",
            "CS", "cs", "SC", "SCN", "sc", "scn", "G",  "g", "RG", "rg", "K", "k",  "sh"};
        static const std::unordered_set<TName> places{"q", "Q", "cm", "gs"};
        if (figures.contains(name))
            return;
        if (name == "q") {
            fGroups.push_back(fPart.Content.size());
        } else if (name == "Q" && !fGroups.empty()) {
            const qsizetype start = fGroups.back();
            fGroups.pop_back();
            if (fTextEnd <= start)
                return fPart.Content.truncate(start); // the group had only figures
        }
        const bool isLetter = name == "Tj" && operation.trimmed().size() <= LongestLetter;
        fPart.MayBeTurned = fPart.MayBeTurned || (isLetter && fWasLetter) ||
                            ((name == "cm" || name == "Tm") && Turns(operation));
        if (name == "Tj")
            fWasLetter = isLetter;
        fPart.Content += operation;
        if (!places.contains(name))
            fTextEnd = fPart.Content.size();
    }

    TTextPart Part() const { return fPart; }

private:
    // Whether a matrix does more than move and scale. A vertical flip doesn't count, as many programs measure
    // from the top.
    static bool Turns(const QByteArray& operation) {
        const QList<QByteArray> numbers = operation.simplified().split(' ');
        return numbers.size() != 7 || numbers[0].toDouble() <= 0 || numbers[1].toDouble() != 0;
    }

    static constexpr qsizetype LongestLetter = 10; // with the operator: "<0123> Tj"

    TTextPart fPart;
    std::vector<qsizetype> fGroups; // the starts of those that aren't closed yet
    qsizetype fTextEnd = 0;
    bool fWasLetter = false; // whether the text before had one letter
};

// Whether a word or name goes on with this character.
bool IsInner(char c) {
    return TName(" \n\r\t\f\0()<>[]{}/%", 16).find(c) == TName::npos;
}

// Returns the end of a text in brackets, which may hold other brackets.
const char* EndOfText(const char* at, const char* end) {
    for (int depth = 1; at < end && depth > 0; ++at)
        if (*at == '\\' && at + 1 < end)
            ++at;
        else
            depth += (*at == '(') - (*at == ')');
    return at;
}

// Returns the end of the bytes of a small picture. The mark for it may also be among these bytes, but hardly
// with plain text behind it.
const char* EndOfPicture(const char* at, const char* end) {
    constexpr TName mark = "EI";
    const auto isPlainText = [&](const char* text) {
        return std::all_of(text, text + std::min<ptrdiff_t>(end - text, 10),
                           [](uint8_t c) { return std::isprint(c) || std::isspace(c); });
    };
    do
        at = std::search(at + 1, end, mark.begin(), mark.end());
    while (end - at > 2 &&
           !(std::isspace(uint8_t(at[-1])) && std::isspace(uint8_t(at[2])) && isPlainText(at + 2)));
    return end - at > 2 ? at + 2 : end;
}

}

TTextPart WithoutFigures(const QByteArray& content) {
    TTextCollector texts;
    const char *start = content.begin(), *at = start, *const end = content.end();
    while (at < end) {
        const char* const token = at++;
        if (*token == '(') {
            at = EndOfText(at, end);
        } else if (*token == '%') {
            at = std::find_if(at, end, [](char c) { return c == '\n' || c == '\r'; });
        } else if (*token == '<') {
            at = at < end && *at == '<' ? at + 1 : std::find(at, end, '>');
        } else if (*token == '/') {
            at = std::find_if_not(at, end, IsInner);
        } else if (std::isalpha(uint8_t(*token)) || *token == '\'' || *token == '"') {
            at = std::find_if_not(at, end, IsInner);
            const TName name(token, size_t(at - token));
            if (name == "ID" && at < end)
                at = EndOfPicture(at, end);
            texts.Take(name, QByteArray::fromRawData(start, at - start));
            start = at;
        }
    }
    return texts.Part();
}

}
