/*
 * Reads the tables that the text refers to into maps and a vector, and answers the look-ups. Each
 * reader passes a function to ForEachToken, which walks through the table's group with its inner
 * groups and ends after the closing brace. What must be remembered between tokens, such as the
 * current font, lives in the reader's local variables. A list is found in two steps, from the
 * number in the text to the id of the list, and from there to its levels. Unknown numbers lead to
 * a fallback or a null pointer.
 */
#include "layers/rtf/rtf_header.h"

#include <functional>

#include <QStringDecoder>

#include "bitmap/metafile/metafile_fonts.h"
#include "layers/rtf/rtf_words.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

constexpr TFontCharset SymbolCharset = 2;

// Calls `take` for each token of a table, with the depth of its group. Skips ignorable groups.
void ForEachToken(TRtfTokens& tokens, const std::function<void(const TRtfToken&, int depth)>& take) {
    // Begins at depth 0 inside the open group, so the group's own closing brace makes it -1 and
    // ends the loop. `take` still gets that brace, which ReadFonts needs to finish its last name.
    for (int depth = 0; depth >= 0;) {
        const TRtfToken token = tokens.Next();
        if (token.Kind == TRtfToken::End)
            return;
        if (token.Kind == TRtfToken::Word && token.Chars == "*") {
            tokens.SkipGroup();
            // SkipGroup has already read the closing brace, so the depth must be lowered here.
            --depth;
            continue;
        }
        // An opening brace is reported with the depth inside it, a closing one with the depth
        // outside.
        depth += (token.Kind == TRtfToken::Open) - (token.Kind == TRtfToken::Close);
        take(token, depth);
    }
}

void AppendBytes(QByteArray& bytes, const TRtfToken& token) {
    if (token.Kind == TRtfToken::Text)
        bytes.append(token.Chars.data(), qsizetype(token.Chars.size()));
    else if (token.Kind == TRtfToken::Byte)
        bytes += char(token.Number);
}

// The kind matters, as text may have the same letters as a word.
bool IsWord(const TRtfToken& token, std::string_view name) {
    return token.Kind == TRtfToken::Word && token.Chars == name;
}

// Returns 0 for an unknown charset, which Decode takes for the code page of the file. 204 gives
// 1251, for example.
int CodePageOf(int charset) {
    static const std::map<int, int> pages{{77, 10000}, {128, 932},  {129, 949},  {134, 936},  {136, 950},
                                          {161, 1253}, {162, 1254}, {163, 1258}, {177, 1255}, {178, 1256},
                                          {186, 1257}, {204, 1251}, {222, 874},  {238, 1250}, {254, 437},
                                          {255, 850},  {0, 1252}};
    const auto found = pages.find(charset);
    return found == pages.end() ? 0 : found->second;
}

// The names that differ from the usual pattern are listed. Others are composed, such as
// "windows-1251" for 1251, and Decode copes if there is no such encoding.
QByteArray EncodingOf(int codePage) {
    static const std::map<int, const char*> names{{437, "IBM437"},      {850, "IBM850"},  {866, "IBM866"},
                                                  {932, "shift_jis"},   {936, "gb18030"}, {950, "big5"},
                                                  {10000, "macintosh"}, {65001, "UTF-8"}};
    const auto found = names.find(codePage);
    return found == names.end() ? "windows-" + QByteArray::number(codePage) : QByteArray(found->second);
}

}

// The order matters, since "(1)" contains both brackets. "1)" is found by the second test and "1."
// by the third.
TPXNumberingStyle NumberingStyleOf(const QByteArray& signs) {
    return signs.contains('(')   ? nsEnclosed
           : signs.contains(')') ? nsParenthesis
           : signs.contains('.') ? nsPeriod
                                 : nsSimple;
}

QString TRtfHeader::Decode(const QByteArray& bytes, const TRtfFont* font) const {
    // Comes before the test for ASCII, because in a symbol font even those bytes stand for signs.
    if (font && font->Charset == SymbolCharset) {
        QString signs = QString::fromLatin1(bytes);
        if (SymbolsToText(signs, {.Face = font->Name}))
            return signs;
    }
    if (std::all_of(bytes.begin(), bytes.end(), [](char c) { return uint8_t(c) < 0x80; }))
        return QString::fromLatin1(bytes);
    // Each call has a new decoder, so `bytes` must not end within a letter of several bytes.
    QStringDecoder decoder(EncodingOf(font && font->CodePage ? font->CodePage : CodePage).constData());
    return decoder.isValid() ? QString(decoder.decode(bytes)) : AnsiToText(bytes);
}

void TRtfHeader::ReadFonts(TRtfTokens& tokens) {
    // Points into the map, which doesn't move its entries when others are added.
    TRtfFont* font = nullptr;
    QByteArray bytes;
    int fallback = 0;
    const auto flush = [&] {
        // Passes on only the code page. With its charset, the name of a symbol font would itself
        // be turned into signs.
        const TRtfFont coding{.CodePage = font ? font->CodePage : 0};
        if (const QString text = Decode(std::exchange(bytes, {}), &coding); font)
            font->Name += text;
    };
    ForEachToken(tokens, [&](const TRtfToken& token, int) {
        if (token.Kind == TRtfToken::Text || token.Kind == TRtfToken::Byte) {
            AppendBytes(bytes, token);
            bytes.remove(0, std::exchange(fallback, 0));
            return;
        }
        flush();
        if (IsWord(token, "f"))
            font = &(Fonts[token.Number] = {});
        else if (font && IsWord(token, "fcharset")) {
            font->Charset = TFontCharset(token.Number);
            font->CodePage = CodePageOf(token.Number);
        } else if (font && IsWord(token, "cpg"))
            font->CodePage = token.Number;
        else if (font && IsWord(token, "fprq"))
            font->Pitch = token.Number == 1 ? fpFixed : token.Number == 2 ? fpVariable : fpDefault;
        else if (font && IsWord(token, "u")) {
            font->Name += QChar(char16_t(token.Number));
            fallback = 1;
        }
    });
    // A semicolon ends each name in the file and isn't part of it.
    for (auto& [number, entry] : Fonts)
        entry.Name = entry.Name.section(u';', 0, 0).trimmed().left(63);
}

void TRtfHeader::ReadColors(TRtfTokens& tokens) {
    constexpr std::string_view channels[] = {"red", "green", "blue"};
    TColor color = clNone;
    Colors.clear();
    // A semicolon ends each entry, and one without channels stays clNone. So
    // ;\red255\green0\blue0; gives an automatic colour and then red.
    ForEachToken(tokens, [&](const TRtfToken& token, int) {
        if (token.Kind == TRtfToken::Text) {
            for (const char c : token.Chars)
                if (c == ';')
                    Colors.push_back(std::exchange(color, clNone));
        } else if (const auto channel = IndexOfWord(channels, token.Chars)) {
            // Red is in the lowest byte. The first channel replaces clNone by black, so channels
            // that aren't given count as 0.
            color = (color == clNone ? 0 : color) | TColor(token.Number & 255) << 8 * *channel;
        }
    });
}

TColor TRtfHeader::Color(int number, TColor automatic) const {
    // The cast makes negative numbers huge, so that one comparison checks both ends.
    return size_t(number) < Colors.size() && Colors[number] != clNone ? Colors[number] : automatic;
}

// Reads only which styles are headings, as the text repeats everything else from its style.
void TRtfHeader::ReadStyles(TRtfTokens& tokens) {
    int number = 0;
    ForEachToken(tokens, [&](const TRtfToken& token, int) {
        // The name follows the number of its style. "Heading 2;" has its digit at index 8 and
        // makes the style a heading of level 2.
        const QByteArray name =
            QByteArray(token.Chars.data(), qsizetype(token.Chars.size())).trimmed().toLower();
        if (IsWord(token, "s"))
            number = token.Number;
        else if (token.Kind == TRtfToken::Text && name.startsWith("heading ") && name.size() > 8)
            Headings[number] = std::clamp(name[8] - '0', 0, 9);
    });
}

// Levels are collected until \listid, which stores them under the list's id.
void TRtfHeader::ReadLists(TRtfTokens& tokens) {
    std::vector<TRtfListLevel> levels;
    QByteArray pattern; // its length, then signs and the numbers of levels
    int patternDepth = -1;
    ForEachToken(tokens, [&](const TRtfToken& token, int depth) {
        // Everything inside the group of \leveltext belongs to the pattern, until a token comes
        // from further out. That token closes the pattern and is then looked at itself.
        if (depth >= patternDepth && patternDepth >= 0)
            return AppendBytes(pattern, token);
        // The length is cut off, as a length of 40 would look like an opening bracket.
        if (std::exchange(patternDepth, -1) >= 0 && !levels.empty())
            levels.back().Style = NumberingStyleOf(pattern.mid(1));
        if (IsWord(token, "list"))
            levels.clear();
        else if (IsWord(token, "listlevel") && levels.size() < RtfListLevels)
            levels.emplace_back();
        else if (IsWord(token, "listid"))
            Lists[token.Number] = levels;
        else if (levels.empty())
            return;
        else if (IsWord(token, "levelnfc")) {
            // The position in the list of formats is the enum value. Unknown formats become Arabic
            // numbers.
            const auto found =
                std::find(std::begin(RtfNumberFormats), std::end(RtfNumberFormats), token.Number);
            levels.back().Numbering = found == std::end(RtfNumberFormats)
                                          ? nbArabicNumbers
                                          : TPXNumbering(found - RtfNumberFormats);
        } else if (IsWord(token, "levelstartat"))
            levels.back().Start = std::clamp(token.Number, 0, 65535);
        else if (IsWord(token, "li"))
            levels.back().Left = std::clamp(token.Number, 0, LongestTwips);
        else if (IsWord(token, "fi"))
            levels.back().First = std::clamp(token.Number, -LongestTwips, LongestTwips);
        else if (IsWord(token, "leveltext")) {
            pattern.clear();
            patternDepth = depth;
        }
    });
}

// \listid comes before the \ls that gives it a number for the text.
void TRtfHeader::ReadListUses(TRtfTokens& tokens) {
    int list = 0;
    ForEachToken(tokens, [&](const TRtfToken& token, int) {
        if (IsWord(token, "listid"))
            list = token.Number;
        else if (IsWord(token, "ls"))
            ListUses[token.Number] = list;
    });
}

// Returns null if the paragraph uses no known list or the list has no such level. The pointer
// leads into `Lists`.
const TRtfListLevel* TRtfHeader::ListLevel(int use, int level) const {
    const auto id = ListUses.find(use);
    const auto list = id == ListUses.end() ? Lists.end() : Lists.find(id->second);
    return list != Lists.end() && size_t(level) < list->second.size() ? &list->second[level] : nullptr;
}

}
