#include "platform/graphics/joined_words.h"

#include <algorithm>
#include <optional>
#include <vector>

#include <QFontDatabase>
#include <QGlyphRun>
#include <QHash>
#include <QRawFont>
#include <QRegularExpression>
#include <QTextBlock>
#include <QTextDocument>

#include "platform/graphics/font_joints.h"

namespace pixolan {

namespace {

std::vector<QRawFont> UsedFonts(const QString& text, const QFont& font,
                                const QList<QTextLayout::FormatRange>& words = {}) {
    QTextLayout layout(text, font);
    layout.setFormats(words);
    layout.beginLayout();
    layout.createLine();
    layout.endLayout();
    QList<QGlyphRun> runs = layout.glyphRuns(); // in an order that changes from one start to the next
    std::ranges::sort(runs, {}, [](const QGlyphRun& run) { return run.positions().value(0).x(); });
    std::vector<QRawFont> fonts;
    for (const QGlyphRun& run : runs) {
        const QRawFont next = run.rawFont();
        const auto isSame = [&](const QRawFont& used) { return used.familyName() == next.familyName(); };
        // Letters that no font has are boxes, from a font without a size. Qt crashes when asked for its name.
        if (next.pixelSize() > 0 && std::ranges::none_of(fonts, isSame))
            fonts.push_back(next);
    }
    return fonts;
}

// A variable font has bold letters of its own, but doesn't say so in the table that Qt reads. With the weight
// QFont::Bold, Qt takes these and thickens them once more. With a little less it only takes them.
constexpr int BoldOnce = QFont::Bold - 1;

bool IsBoldTwice(const QRawFont& font) {
    return !font.fontTable("fvar").isEmpty() &&
           QFontDatabase::weight(font.familyName(), font.styleName()) > QFont::DemiBold;
}

// Returns the first font that has all letters among those that Qt would mix. Empty if it would mix none.
QString FontOfAll(const QString& letters, const QFont& font, const QList<QTextLayout::FormatRange>& words) {
    const std::vector<QRawFont> mixed = UsedFonts(letters, font, words);
    const QList<uint> codes = letters.toUcs4();
    const auto complete = std::ranges::find_if(mixed, [&](const QRawFont& used) {
        return std::ranges::all_of(codes, [&](uint code) {
            const bool choosesShape = code >= 0xFE00 && code <= 0xFE0F;
            return used.supportsCharacter(code) || choosesShape ||
                   QChar::category(code) == QChar::Other_Format;
        });
    });
    return mixed.size() > 1 && complete != mixed.end() ? complete->familyName() : QString();
}

// Returns the words that need another font, with one that has all letters of the word. If `areAlike` is true
// and one font has the letters of all words, they all get that font. The font also has the letter `typical`,
// which is only given for emoji. It is looked up in their usual font, as Qt may not find that by itself.
QList<QTextLayout::FormatRange> FontsOfWords(const QString& text, const QFont& font,
                                             const QRegularExpression& pattern, bool areAlike,
                                             const QString& typical = {}) {
    QList<QTextLayout::FormatRange> words;
    QHash<QString, QTextCharFormat> formats; // of each different word, as texts have many of the same
    QString letters = typical;
    for (const QRegularExpressionMatch& word : pattern.globalMatch(text)) {
        words.push_back({int(word.capturedStart()), int(word.capturedLength()), {}});
        if (!formats.contains(word.captured())) {
            formats[word.captured()] = {};
            letters += word.captured();
        }
    }
    if (words.isEmpty())
        return words;
    MendFontJoints();
    QTextCharFormat emoji;
    emoji.setFontFamilies({"Noto Color Emoji"});
    const QList<QTextLayout::FormatRange> start{{0, int(typical.size()), emoji}};
    if (UsedFonts(letters, font, start).size() < 2)
        return {};
    const QString common = areAlike ? FontOfAll(letters, font, start) : QString();
    for (auto [word, format] : formats.asKeyValueRange()) {
        const QString family = common.isEmpty() ? FontOfAll(typical + word, font, start) : common;
        if (family.isEmpty())
            continue;
        format.setFontFamilies(QStringList(family) + font.families());
        // Otherwise Qt takes unseen signs within a word or emoji from another font, and it falls apart.
        // Marked letters have no such signs, and their font only tells with merging that Qt thickens them.
        if (areAlike)
            format.setFontStyleStrategy(QFont::StyleStrategy(font.styleStrategy() | QFont::NoFontMerging));
        // Behind Hindi letters, Qt finds a font without such letters only if it is loaded already.
        const QRawFont used = QRawFont::fromFont(format.font().resolve(font));
        if (font.weight() == QFont::Bold && IsBoldTwice(used))
            format.setFontWeight(BoldOnce);
    }
    for (QTextLayout::FormatRange& word : words)
        word.format = formats[text.mid(word.start, word.length)];
    words.removeIf([](const QTextLayout::FormatRange& word) { return word.format.isEmpty(); });
    return words;
}

// Returns the letters that Qt would thicken twice, with the weight at which it doesn't. Words that have
// another font are left out, as they have their weight already.
QList<QTextLayout::FormatRange> BoldLetters(QString text, const QFont& font,
                                            const QList<QTextLayout::FormatRange>& otherWords) {
    if (font.weight() != QFont::Bold)
        return {};
    constexpr char16_t NoLetter = 0xFFFF;
    for (const QTextLayout::FormatRange& word : otherWords)
        std::fill_n(text.begin() + word.start, word.length, QChar(NoLetter));
    const QRawFont chosen = QRawFont::fromFont(font);
    const bool isChosenBoldTwice = IsBoldTwice(chosen);
    const auto isOtherBoldTwice = [&](const QRawFont& used) {
        return used.familyName() != chosen.familyName() && IsBoldTwice(used);
    };
    std::optional<bool> areOthersBoldTwice; // the letters that the chosen font lacks
    const auto isLetterBoldTwice = [&](char32_t letter) {
        if (letter == NoLetter)
            return false;
        if (chosen.supportsCharacter(letter))
            return isChosenBoldTwice;
        if (!areOthersBoldTwice) {
            // They are looked at together, as the font of a sign such as ₹ depends on the letters around it.
            const QString line = QString(text).replace(QChar(NoLetter), u' ').simplified();
            areOthersBoldTwice = std::ranges::any_of(UsedFonts(line, font), isOtherBoldTwice);
        }
        return *areOthersBoldTwice;
    };
    QTextCharFormat bold;
    bold.setFontWeight(BoldOnce);
    QList<QTextLayout::FormatRange> letters;
    bool isBoldTwice = false;
    for (int i = 0; const char32_t letter : text.toUcs4()) {
        const int length = QChar::requiresSurrogates(letter) ? 2 : 1;
        // Marks, blanks and unseen signs belong to the letter before them.
        if (!QChar::isMark(letter) && !QChar::isSpace(letter) &&
            QChar::category(letter) != QChar::Other_Format)
            isBoldTwice = isLetterBoldTwice(letter);
        if (isBoldTwice) {
            if (letters.isEmpty() || letters.back().start + letters.back().length < i)
                letters.push_back({i, 0, bold});
            letters.back().length += length;
        }
        i += length;
    }
    return letters;
}

}

QStringList FontsOfLetters(const QString& text, const QFont& font) {
    QStringList names;
    for (const QRawFont& used : UsedFonts(text, font, FontsOfJoinedWords(text, font)))
        names << used.familyName();
    return names;
}

QList<QTextLayout::FormatRange> FontsOfJoinedWords(const QString& text, const QFont& font) {
    static const QString scripts = QStringLiteral(R"(\p{Arabic}\p{Syriac}\p{Nko}\p{Mongolian})");
    static const QRegularExpression joined('[' + scripts + "][" + scripts + R"(\p{M}\x{200C}\x{200D}]*)");
    // Marks from another font don't stand over their letter, such as the bar of a mean value.
    static const QRegularExpression marked("(?![" + scripts + R"(])\p{L}\p{M}+)");
    // A row of faces, for example, a thumb with the colour of its skin, or a digit on a key.
    static const QRegularExpression emoji(QStringLiteral(
        R"((?:(?:\p{Emoji_Presentation}(?!\x{FE0E})|\x{200D}\p{Extended_Pictographic}|)"
        R"((?=\p{Cn})\p{Extended_Pictographic}|)" // newer than Qt's tables
        R"(\p{Extended_Pictographic}(?=[\x{FE0F}\x{200D}\x{1F3FB}-\x{1F3FF}]))[\x{FE0F}\x{E0020}-\x{E007F}]*)+)"
        R"(|[0-9#*]\x{FE0F}?\x{20E3})"));
    // Common fonts have faces, too, but without colours. Only fonts with colours have those of skins.
    static const QString skin = QStringLiteral("\U0001F3FD");
    const auto words = FontsOfWords(text, font, joined, true) + FontsOfWords(text, font, marked, false) +
                       FontsOfWords(text, font, emoji, true, skin);
    return words + BoldLetters(text, font, words);
}

QList<QTextLayout::FormatRange> FontsOfJoinedWords(const QTextBlock& paragraph) {
    QList<QTextLayout::FormatRange> words;
    for (auto run = paragraph.begin(); !run.atEnd(); ++run) {
        const QTextFragment part = run.fragment();
        const QFont font = part.charFormat().font().resolve(paragraph.document()->defaultFont());
        for (QTextLayout::FormatRange word : FontsOfJoinedWords(part.text(), font)) {
            word.start += part.position() - paragraph.position();
            words << word;
        }
    }
    return words;
}

void JoinWords(QTextDocument& document, int position, int length) {
    for (QTextBlock block = document.findBlock(position);
         block.isValid() && block.position() <= position + length; block = block.next())
        if (const auto fonts = FontsOfJoinedWords(block); fonts != block.layout()->formats()) {
            block.layout()->setFormats(fonts);
            document.markContentsDirty(block.position(), block.length());
        }
}

}
