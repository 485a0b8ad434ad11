/*
 * Turns the character codes of metafile text into Unicode, and tells which of the named fonts are
 * present or hold signs. Decode makes text from bytes but leaves the codes of sign fonts
 * unchanged, which is the form that SymbolsToText looks up in the table of the face.
 * GlyphNumbersToText starts from glyph numbers instead and uses tables of glyph order. Both
 * conversions pass their lookup to Replace, which rewrites the string in place, and both search
 * the tables with Find. The tables are constant, and nothing is kept here between calls.
 */
#include "bitmap/metafile/metafile_fonts.h"

#include <algorithm>
#include <span>

#include <QFontDatabase>
#include <QFontInfo>
#include <QStringDecoder>

#include "platform/desktop/gui_application.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// Qt may have no decoder for some of these names, so Decode tests each one before using it.
constexpr struct {
    uint8_t CharSet;
    const char* Name;
} kCodePages[] = {{77, "macintosh"},     {128, "windows-31j"},  {129, "windows-949"},  {134, "GBK"},
                  {136, "Big5"},         {161, "windows-1253"}, {162, "windows-1254"}, {163, "windows-1258"},
                  {177, "windows-1255"}, {178, "windows-1256"}, {186, "windows-1257"}, {204, "windows-1251"},
                  {222, "windows-874"},  {238, "windows-1250"}, {255, "IBM437"}};

// The characters of consecutive codes.
struct TCodeRun {
    // The character at index i belongs to code First + i, so one that is added or dropped shifts
    // all that follow. Each must fit in a single UTF-16 unit.
    int First;
    QStringView Characters;
};

// The blank in the last run holds the place of code 0xF0. It counts as known, unlike a code
// outside the runs.
constexpr TCodeRun Symbol[] = {{0x20, u" !∀#∃%&∋()∗+,−./0123456789:;<=>?≅ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ[∴]⊥_"},
                               {0x60, u"‾αβχδεφγηιϕκλμνοπθρστυϖωξψζ{|}∼"},
                               {0xA0, u"€ϒ′≤⁄∞ƒ♣♦♥♠↔←↑→↓°±″≥×∝∂•÷≠≡≈…⏐⎯↵ℵℑℜ℘⊗⊕∅∩∪⊃⊇⊄⊂⊆∈∉∠∇®©™∏√⋅¬∧∨⇔⇐⇑⇒⇓"},
                               {0xE0, u"◊⟨®©™∑⎛⎜⎝⎡⎢⎣⎧⎨⎩⎪ ⟩∫⌠⎮⌡⎞⎟⎠⎤⎥⎦⎫⎬⎭"}};

// The picture fonts: the bullets, boxes, ticks, numbers and arrows that documents take from them.
constexpr TCodeRun Wingdings[] = {{0x20, u" ✏✂✁"},
                                  {0x28, u"☎✆✉✉"},
                                  {0x36, u"⌛⌨"},
                                  {0x3E, u"✇✍✍✌"},
                                  {0x45, u"☜☞☝☟✋☺"},
                                  {0x4C, u"☹"},
                                  {0x4E, u"☠⚐⚑✈☼"},
                                  {0x54, u"❄✝✞✝✠✡☪☯ॐ☸♈♉♊♋♌♍♎♏♐♑♒♓&&●❍■□□❑❒⬧⧫◆❖⬥⌧⌂⌘❀✿❝❞"},
                                  {0x80, u"⓪①②③④⑤⑥⑦⑧⑨⑩⓿❶❷❸❹❺❻❼❽❾❿"},
                                  {0x9E, u"·•▪○○○◉◎❍▪◻✦✦★✶✴✹✵⌖⌖⟡⌑"},
                                  {0xD5, u"⌫⌦⮘➢⮙⮛"},
                                  {0xDF, u"←→↑↓↖↗↙↘⬅➔⬆⬇⬉⬈⬋⬊⇦⇨⇧⇩⬄⇳⬁⬀⬃⬂▭▫✗✓☒☑"}};

// Codes between the runs, such as 0x21 to 0x4E, are unknown: they become blanks and make the
// result false.
constexpr TCodeRun Wingdings2[] = {{0x20, u" "},
                                   {0x4F, u"✗✓☒☑☒☒⊗⊗⊘⊘"},
                                   {0x69, u"⓪①②③④⑤⑥⑦⑧⑨⑩⓿❶❷❸❹❺❻❼❽❾❿"},
                                   {0x80, u"☉○☽☾"},
                                   {0x95, u"·•●●○○○○◉⦿▪▪■■□□□□▣▣▣▣⬩⬩◆◆◇◈◈◈◈⬪⬪⬧⧫◊◊◖◗"},
                                   {0xBE, u"■◆⬟⬟⬣⬢⯃⯃+++✚✚✚✚✕✕✕✖✖✖✖"},
                                   {0xD4, u"✱✱✱✱✱✱✱✱✱✱✱✱✳✳✳✳✳▲▲✦✦★★✶✶✷✴✹✹"}};

// The glyphs with which most TrueType fonts begin.
constexpr TCodeRun StandardGlyphs[] = {
    {3, u" !\"#$%&'()*+,-./0123456789:;<=>?@ABCDEFGHIJKLMNOPQRSTUVWXYZ[\\]^_`abcdefghijklmnopqrstuvwxyz{|}~"},
    {98, u"ÄÅÇÉÑÖÜáàâäãåçéèêëíìîïñóòôöõúùûü†°¢£§•¶ß®©™´¨≠ÆØ∞±≤≥¥µ∂∑∏π∫ªºΩæø¿¡¬√ƒ≈∆«»…"}};

// The glyphs that follow in Arial, Times New Roman and Courier New.
constexpr TCodeRun CoreFontGlyphs[] = {
    {172, u"ÀÃÕŒœ–—“”‘’÷◊ÿŸ⁄€‹›ﬁﬂ‡·‚„‰ÂÊÁËÈÍÎÏÌÓÔÒÚÛÙ"},
    {570, u"АБВГДЕЖЗИЙКЛМНОПРСТУФХЦЧШЩЪЫЬЭЮЯабвгдежзийклмнопрстуфхцчшщъыьэюя"},
    {672, u"\u05D0\u05D1\u05D2\u05D3\u05D4\u05D5\u05D6\u05D7\u05D8\u05D9\u05DA\u05DB\u05DC\u05DD"
          u"\u05DE\u05DF\u05E0\u05E1\u05E2\u05E3\u05E4\u05E5\u05E6\u05E7\u05E8\u05E9\u05EA"}};

// Glyph 36, for example, lies in the run that begins at 3, so index 33 gives "A".
QChar Find(std::span<const TCodeRun> runs, int code) {
    for (const TCodeRun& run : runs)
        if (code >= run.First && code - run.First < run.Characters.size())
            return run.Characters[code - run.First];
    // A null character means "unknown" to Replace; an empty list of runs ends here too.
    return {};
}

// The length never changes, so widths kept per character still fit afterwards. An unknown code
// doesn't stop the loop, and an empty string counts as all known.
template <typename F>
bool Replace(QString& codes, F characterOf) {
    bool allKnown = true;
    for (QChar& code : codes) {
        code = characterOf(code.unicode());
        if (code.isNull()) {
            code = QLatin1Char(' ');
            allKnown = false;
        }
    }
    return allKnown;
}

// Compares whole names, so "Arial Narrow" is not taken for "Arial", whose glyph order it may not
// share.
bool IsOneOf(const QString& face, std::initializer_list<QStringView> names) {
    return std::any_of(names.begin(), names.end(),
                       [&](QStringView name) { return face.compare(name, Qt::CaseInsensitive) == 0; });
}

}

bool TMetafileFont::IsInstalled() const {
    CheckFonts();
    return !Face.isEmpty() && QFontDatabase::families().contains(Face, Qt::CaseInsensitive);
}

// Judged by the name, because writers give the symbol character set to ordinary fonts too, and the other way
// round.
bool TMetafileFont::IsSymbolic() const {
    // Only Symbol, Wingdings and Wingdings 2 have tables in SymbolsToText.
    return IsOneOf(Face, {u"Symbol", u"Wingdings", u"Wingdings 2", u"Wingdings 3", u"Webdings", u"Marlett",
                          u"MT Extra", u"MT Symbol", u"Euclid Extra", u"Euclid Math One", u"Euclid Math Two",
                          u"Monotype Sorts", u"ZapfDingbats", u"Bookshelf Symbol 7"});
}

bool TMetafileFont::IsUnknownSymbolic() const {
    constexpr uint8_t symbolCharSet = 2;
    // QFontInfo gives the family that is really used. If that is the same as for a name that can't
    // exist, the system has only its general fallback for this face.
    const auto shown = [](const QString& face) { return QFontInfo(QFont(face)).family(); };
    return CharSet == symbolCharSet && !Face.isEmpty() && !IsInstalled() &&
           shown(Face) == shown(QStringLiteral("a font that nobody has"));
}

QString TMetafileFont::Decode(QByteArrayView bytes) const {
    // Latin-1 keeps the value of each byte: 0xB7 stays U+00B7, which SymbolsToText finds as a
    // bullet in the Symbol table.
    if (IsSymbolic())
        return QString::fromLatin1(bytes);
    for (const auto& page : kCodePages)
        if (page.CharSet == CharSet)
            if (QStringDecoder decoder(page.Name); decoder.isValid())
                return decoder(bytes);
    return AnsiToText(bytes);
}

bool SymbolsToText(QString& codes, const TMetafileFont& font) {
    // Stays empty for a face without a table. Even plain letters then become blanks, so this is no
    // conversion for ordinary fonts.
    std::span<const TCodeRun> runs;
    if (IsOneOf(font.Face, {u"Symbol"}))
        runs = Symbol;
    else if (IsOneOf(font.Face, {u"Wingdings"}))
        runs = Wingdings;
    else if (IsOneOf(font.Face, {u"Wingdings 2"}))
        runs = Wingdings2;
    return Replace(codes, [&](char16_t code) {
        // Wide text has the codes as they are, or moved into the private area at F000.
        const int page = code >> 8;
        // Both 0x00B7 and 0xF0B7 are looked up as 0xB7. A character of another page, such as
        // U+2022, counts as Unicode already and stays.
        return page == 0 || page == 0xF0 ? Find(runs, code & 255) : QChar(code);
    });
}

bool GlyphNumbersToText(QString& numbers, const TMetafileFont& font) {
    // The standard table would give wrong letters for these fonts, so all their glyph numbers are
    // treated as unknown.
    const bool hasOwnOrder =
        font.IsSymbolic() || IsOneOf(font.Face, {u"Calibri", u"Calibri Light", u"Cambria", u"Cambria Math",
                                                 u"Candara", u"Consolas", u"Constantia", u"Corbel"});
    const bool isCoreFont = IsOneOf(font.Face, {u"Arial", u"Times New Roman", u"Courier New"});
    return Replace(numbers, [&](char16_t number) {
        const QChar standard = hasOwnOrder ? QChar() : Find(StandardGlyphs, number);
        // The core table is asked only after the standard one fails: 570 is in no standard run,
        // and gives a Cyrillic letter in Arial but a blank in an unlisted font.
        return standard.isNull() && isCoreFont ? Find(CoreFontGlyphs, number) : standard;
    });
}

}
