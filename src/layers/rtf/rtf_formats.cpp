/*
 * Turns control words into the formats of letters and paragraphs. Two tables map a word to a small
 * function that changes the state of the current group, and families of words whose place in a
 * list is their value, such as alignments, are looked up by index instead. The state keeps the
 * values much as the file gives them. Finished styles are computed from it later, by StyleOf for a
 * piece of text and by Resolved for a paragraph. Numbers of fonts, colours and headings are looked
 * up at once, so the header's tables must have been read before the words that refer to them.
 */
#include "layers/rtf/rtf_formats.h"

#include <functional>
#include <unordered_map>

#include "layers/rtf/rtf_words.h"

namespace pixolan {

namespace {

// A twip is a twentieth of a point. \fs counts in half points, so \fs24 becomes 240 twips, which
// is 12 points.
constexpr int TwipsPerHalfPoint = 10;
// The number after \sl that stands for one line if \slmult is on.
constexpr int SingleSpacing = 240;

// A file may contain any number, so lengths are bounded on both sides. Negative ones stay
// negative, as indents and \sl need them, and std::abs in Resolved can't overflow.
int Length(const TRtfToken& word) {
    return std::clamp(word.Number, -LongestTwips, LongestTwips);
}

int HalfPoints(const TRtfToken& word, int unsaid) {
    return std::clamp(word.HasNumber ? word.Number : unsaid, 0, LongestTwips / TwipsPerHalfPoint) *
           TwipsPerHalfPoint;
}

// Underlines have a fixed set of colours, so this takes the one with the smallest sum of
// differences in the three channels. If two are equally near, the lower index wins.
TPXUnderlineColor NearestUnderlineColor(TColor color) {
    const auto distance = [&](int index) {
        const TColor other = UnderlineColorValue(TPXUnderlineColor(index));
        int sum = 0;
        for (int shift = 0; shift < 24; shift += 8)
            sum += std::abs(int(color >> shift & 255) - int(other >> shift & 255));
        return sum;
    };
    int best = ucBlack;
    for (int index = ucBlue; index <= ucSilver; ++index)
        best = distance(index) < distance(best) ? index : best;
    return TPXUnderlineColor(best);
}

// Leaves the size and everything else alone, so that it can be laid over a style that is already
// filled in.
void SetFontOf(TPXCharStyle& style, const TRtfFont& font) {
    style.Name = font.Name;
    style.Charset = font.Charset;
    style.Pitch = font.Pitch;
}

// Takes a word with an "a". After \loch and \hich it repeats the word without the "a".
void SetAssociated(TRtfLetters& letters, const std::function<void(TRtfLetters::TOfScript&)>& set) {
    if (letters.Signs == TRtfScript::Asian) // \dbch was for this word, and not for the text
        letters.Signs.reset();
    // Western has no branch, because \f, \fs, \b and \i have already put its formats into `Style`.
    // Their repetition with an "a" changes nothing there.
    if (letters.Associated == TRtfScript::Asian) {
        set(letters.Asian);
    } else if (letters.Associated == TRtfScript::Complex) {
        TRtfLetters::TOfScript& complex = letters.Complex;
        // Any associated word ends the borrowing from `Style`. After \b\af1, complex letters are
        // no longer bold, unless \ab follows.
        complex.Bold = complex.Bold.value_or(false); // no longer as in \b
        complex.Italic = complex.Italic.value_or(false);
        set(complex);
    }
}

// Directs the following words with an "a" to this script, and gives signs without a script to it
// as well. If \rtlch has already claimed the signs for complex text, they stay complex.
void Begin(TRtfLetters& letters, TRtfScript script) {
    letters.Associated = script;
    if (letters.Signs != TRtfScript::Complex)
        letters.Signs = script;
}

// Plain function pointers can't capture anything, so whatever an entry needs must come in through
// its three parameters.
template <typename TState>
using TWordTable =
    std::unordered_map<std::string_view, void (*)(TState&, const TRtfToken&, const TRtfHeader&)>;

// clang-format off
#define WORD(name, ...) \
    {name, [](auto& is, [[maybe_unused]] const TRtfToken& word, [[maybe_unused]] const TRtfHeader& header) { __VA_ARGS__; }}

// Built at the first call and then shared. \fs has a lower limit of half a point, so that \fs0
// gives 10 twips and not letters without height. \af with an unknown number leaves the font as it
// was.
const TWordTable<TRtfLetters>& LetterWords() {
    static const TWordTable<TRtfLetters> words{
        WORD("f", is.SetFont(word.Number, header)),
        WORD("fs", is.Style.Size = std::max(HalfPoints(word, 24), TwipsPerHalfPoint)),
        WORD("b", is.Style.Bold = word.IsOn()),
        WORD("i", is.Style.Italic = word.IsOn()),
        WORD("ltrch", is.TakeDirection(false)),
        WORD("rtlch", is.TakeDirection(true)),
        WORD("loch", Begin(is, TRtfScript::Western)),
        WORD("hich", Begin(is, TRtfScript::Western)),
        WORD("dbch", Begin(is, TRtfScript::Asian)),
        WORD("af", SetAssociated(is, [&](auto& of) { if (header.Fonts.contains(word.Number)) of.Font = header.Fonts.at(word.Number); })),
        WORD("afs", SetAssociated(is, [&](auto& of) { of.Size = std::max(HalfPoints(word, 24), TwipsPerHalfPoint); })),
        WORD("ab", SetAssociated(is, [&](auto& of) { of.Bold = word.IsOn(); })),
        WORD("ai", SetAssociated(is, [&](auto& of) { of.Italic = word.IsOn(); })),
        WORD("strike", is.Style.StrikeOut = word.IsOn()),
        WORD("striked", is.Style.StrikeOut = word.IsOn()),
        WORD("caps", is.AllCapitals = word.IsOn()),
        WORD("v", is.Style.Hidden = word.IsOn()),
        WORD("deleted", is.Style.Hidden = word.IsOn()),
        WORD("protect", is.Style.Protected = word.IsOn()),
        WORD("disabled", is.Style.Disabled = word.IsOn()),
        WORD("cf", is.Style.Color = header.Color(word.Number, clWindowText)),
        WORD("cb", is.Style.BackColor = header.Color(word.Number, clWindow)),
        WORD("chcbpat", is.Style.BackColor = header.Color(word.Number, clWindow)),
        WORD("highlight", is.Style.BackColor = word.Number ? header.Color(word.Number, clWindow) : clWindow),
        WORD("ulc", is.Style.UnderlineColor = NearestUnderlineColor(header.Color(word.Number, clBlack))),
        WORD("up", is.Style.Offset = HalfPoints(word, 6)),
        WORD("dn", is.Style.Offset = -HalfPoints(word, 6)),
        // Words of our own.
        WORD("pxlink", is.Style.Link = true; is.Style.URL.clear()),
        WORD("pxdisabled", is.Style.Disabled = true),
    };
    return words;
}

// The words for alignment and leader stand before the position, so Take collects them in `NextTab`
// until \tx or \tb completes the stop. The exchange resets them: an alignment before
// \tx1440\tx2880 applies to the stop at 1440 alone.
void AddTab(TRtfParagraph& paragraph, const TRtfToken& word) {
    TPXTabStop stop = std::exchange(paragraph.NextTab, {});
    stop.Position = std::max(Length(word), 0);
    if (word.Chars == "tb")
        stop.Alignment = tbVertical;
    // Further stops are dropped, but `NextTab` has been reset all the same.
    if (paragraph.Style.Tabs.size() < MostTabs)
        paragraph.Style.Tabs.push_back(stop);
}

// \pard discards the whole state, including the list, the table depth and a half-finished tab
// stop. \intbl never lowers a depth that \itap has set, so \itap2\intbl stays at 2. \outlinelevel
// counts from 0: level 0 becomes heading 1, and 9 becomes 0, which is no heading.
const TWordTable<TRtfParagraph>& ParagraphWords() {
    static const TWordTable<TRtfParagraph> words{
        WORD("pard", is = {}),
        WORD("li", is.Left = Length(word)),
        WORD("fi", is.First = Length(word)),
        WORD("ri", is.Style.RightIndent = Length(word)),
        WORD("sb", is.Style.SpaceBefore = Length(word)),
        WORD("sa", is.Style.SpaceAfter = Length(word)),
        WORD("sl", is.Spacing = Length(word)),
        WORD("slmult", is.SpacingIsMultiple = word.IsOn()),
        WORD("rtlpar", is.Style.Direction = Qt::RightToLeft),
        WORD("ltrpar", is.Style.Direction = Qt::LeftToRight),
        WORD("tx", AddTab(is, word)),
        WORD("tb", AddTab(is, word)),
        WORD("s", is.Style.HeadingStyle = header.Headings.contains(word.Number) ? header.Headings.at(word.Number) : 0),
        WORD("outlinelevel", is.Style.HeadingStyle = word.Number >= 0 && word.Number < 9 ? word.Number + 1 : 0),
        WORD("intbl", is.TableDepth = std::max(is.TableDepth, 1)),
        WORD("itap", is.TableDepth = word.Number),
        WORD("ls", is.ListUse = word.Number),
        WORD("ilvl", is.ListLevel = std::clamp(word.Number, 0, RtfListLevels - 1)),
        // Older lists, which each paragraph describes again.
        WORD("pnlvlblt", is.Style.Numbering = nbBullet),
        WORD("pnlvlcont", is.Style.Numbering = nbNone),
        WORD("pndec", is.Style.Numbering = nbArabicNumbers),
        WORD("pnlcltr", is.Style.Numbering = nbLowerCaseLetter),
        WORD("pnucltr", is.Style.Numbering = nbUpperCaseLetter),
        WORD("pnlcrm", is.Style.Numbering = nbLowerCaseRoman),
        WORD("pnucrm", is.Style.Numbering = nbUpperCaseRoman),
        WORD("pnstart", is.Style.NumberingStart = std::clamp(word.Number, 0, 65535)),
        WORD("pnindent", is.Style.NumberingTab = Length(word)),
        // Words of our own.
        WORD("pxnumberroom", is.Style.NumberingTab = Length(word)),
        WORD("pxtablestyle", is.Style.TableStyle = TPXParaTableStyle(word.Number & 3)),
    };
    return words;
}

#undef WORD
// clang-format on

}

// The ranges are tested before isLetter, so digits and signs inside them have a script, too, such
// as the Arabic digits from U+0660.
std::optional<TRtfScript> ScriptOf(QChar letter) {
    const char16_t code = letter.unicode();
    if ((code >= 0x590 && code < 0x10A0) || (code >= 0x1780 && code < 0x18B0) ||
        (code >= 0xFB1D && code < 0xFE00) || (code >= 0xFE70 && code < 0xFEFF))
        return TRtfScript::Complex;
    // Includes the punctuation of these scripts, and the surrogates of their rare letters.
    if ((code >= 0x1100 && code < 0x1200) || (code >= 0x2E80 && code < 0xA4D0) ||
        (code >= 0xAC00 && code < 0xD7FC) || (code >= 0xD840 && code < 0xD889) ||
        (code >= 0xF900 && code < 0xFB00) || (code >= 0xFF00 && code < 0xFFF0))
        return TRtfScript::Asian;
    // Letters outside the ranges count as Western, including Greek and Cyrillic ones.
    return letter.isLetter() ? std::optional(TRtfScript::Western) : std::nullopt;
}

// An unknown number changes nothing, so the text keeps its last known font. `Font` is kept beside
// the style because the reader needs the number to find the code page of the text's bytes.
void TRtfLetters::SetFont(int number, const TRtfHeader& header) {
    if (const auto found = header.Fonts.find(number); found != header.Fonts.end()) {
        SetFontOf(Style, found->second);
        Font = number;
    }
}

// \rtlch and \ltrch come in pairs. The second word describes the text, the first one introduces formats that
// the text doesn't use.
void TRtfLetters::TakeDirection(bool isRightToLeft) {
    Associated = TRtfScript::Complex;
    // In \rtlch\af1\ltrch\f0, the last word leaves the signs open. In \ltrch\f0\rtlch\af1, \rtlch
    // finds the flag set, and signs become complex.
    Signs = isRightToLeft && IsAfterLtrch ? std::optional(TRtfScript::Complex) : std::nullopt;
    IsAfterLtrch = !isRightToLeft;
}

// With \fs24\afs32, Western letters get 240 twips and complex ones 320. Without \afs, both get
// 240.
TPXCharStyle TRtfLetters::StyleOf(TRtfScript script) const {
    TPXCharStyle style = Style;
    if (script == TRtfScript::Western)
        return style;
    const TOfScript& own = script == TRtfScript::Asian ? Asian : Complex;
    if (own.Font)
        SetFontOf(style, *own.Font);
    style.Size = own.Size.value_or(style.Size);
    style.Bold = own.Bold.value_or(style.Bold);
    style.Italic = own.Italic.value_or(style.Italic);
    return style;
}

bool TRtfLetters::Take(const TRtfToken& word, const TRtfHeader& header) {
    // In text from right to left, \fs does the work of \afs, too.
    if (Signs == TRtfScript::Complex)
        if (const auto found = LetterWords().find("a" + std::string(word.Chars));
            found != LetterWords().end())
            found->second(*this, word, header);
    if (const auto found = LetterWords().find(word.Chars); found != LetterWords().end())
        found->second(*this, word, header);
    else if (word.Chars.starts_with("ul"))
        Style.Underline =
            word.IsOn() ? TPXUnderlineType(IndexOfWord(RtfUnderlines, word.Chars).value_or(utSolid)) : utNone;
    else if (const auto script = IndexOfWord(RtfSubscripts, word.Chars))
        Style.Subscript = word.IsOn() ? TPXSubscriptStyle(*script) : sbNone;
    else
        return false;
    return true;
}

// Words for alignments and leaders of tabs change `NextTab` and not the paragraph, until a
// position follows.
bool TRtfParagraph::Take(const TRtfToken& word, const TRtfHeader& header) {
    if (const auto found = ParagraphWords().find(word.Chars); found != ParagraphWords().end())
        found->second(*this, word, header);
    else if (const auto alignment = IndexOfWord(RtfAlignments, word.Chars))
        Style.Alignment = TPXParaAlignment(*alignment);
    else if (const auto kind = IndexOfWord(RtfTabAlignments, word.Chars))
        NextTab.Alignment = TPXTabAlignment(*kind);
    else if (const auto leader = IndexOfWord(RtfTabLeaders, word.Chars))
        NextTab.Leader = TPXTabLeader(*leader);
    else
        return false;
    return true;
}

TPXParaStyle TRtfParagraph::Resolved() const {
    // A copy, as the next paragraph may go on with the same values.
    TPXParaStyle style = Style;
    // Paragraphs begin at the left edge, unless nothing is said about their direction.
    if (style.Direction == Qt::LayoutDirectionAuto && style.Alignment == paLeftJustify)
        style.Alignment.reset();
    else if (style.Direction != Qt::LayoutDirectionAuto && !style.Alignment)
        style.Alignment = paLeftJustify;
    // The file measures the first line from the others, but the style measures the others from the
    // first. \li720\fi-360 gives a first indent of 360 and a left indent of 360, and \li0\fi720
    // gives 720 and -720. A first line beyond the edge is moved to the edge.
    style.FirstIndent = std::max(Left.value_or(0) + First.value_or(0), 0);
    style.LeftIndent = std::max(Left.value_or(0), 0) - style.FirstIndent;
    // Single spacing is the default, so the rule stays unset.
    if (Spacing == 0 || (SpacingIsMultiple && Spacing == SingleSpacing))
        return style;
    // Without \slmult, the number is a height in twips. \sl-300 means exactly 300, and \sl300 at
    // least 300.
    if (!SpacingIsMultiple || Spacing < 0) {
        style.LineSpacingRule = Spacing < 0 ? lsSpecified : lsSpecifiedOrMore;
        style.LineSpacing = std::abs(Spacing);
    } else if (Spacing == SingleSpacing * 3 / 2 || Spacing == SingleSpacing * 2) {
        style.LineSpacingRule = Spacing == SingleSpacing * 2 ? lsDouble : lsOneAndHalf;
    } else {
        style.LineSpacingRule = lsMultiple;
        // In twentieths of a line, rounded down after adding a half: 276 gives (5520 + 120) / 240
        // = 23, which is 1.15 lines.
        style.LineSpacing = (Spacing * 20 + SingleSpacing / 2) / SingleSpacing;
    }
    return style;
}

}
