/*
 * Works out what stands before the paragraphs of a list and makes room for it. FitListMarkers
 * walks through the paragraphs, gets each number from TPXListCounter, turns it into text with
 * ListMarker and measures it in the font of the first letter. The counter keeps a stack of open
 * levels with growing indents, so it must see each paragraph once and in order.
 */
#include "layers/rich_text/list_markers.h"

#include <QFontMetricsF>
#include <QTextCursor>
#include <QTextDocument>

#include "foundation/pxxDefs.h"

namespace pixolan {

namespace {

QTextBlock FirstOfList(QTextBlock block) {
    while (IsListItem(block.previous()))
        block = block.previous();
    return block;
}

// There is no digit for zero, hence the `- 1`: 26 is "z" and 27 "aa". 28 gives "b", then 27 / 26 =
// 1 gives "a", together "ab".
QString Letters(int number) {
    QString letters;
    for (; number > 0; number = (number - 1) / 26)
        letters.prepend(QChar(u'a' + (number - 1) % 26));
    return letters;
}

QString Roman(int number) {
    constexpr std::pair<int, const char*> digits[] = {
        {1000, "m"}, {900, "cm"}, {500, "d"}, {400, "cd"}, {100, "c"}, {90, "xc"}, {50, "l"},
        {40, "xl"},  {10, "x"},   {9, "ix"},  {5, "v"},    {4, "iv"},  {1, "i"}};
    QString roman;
    for (const auto& [value, letters] : digits)
        for (; number >= value; number -= value)
            roman += QLatin1String(letters);
    return roman;
}

}

TPXListCounter::TPXListCounter(const QTextBlock& block) {
    // `block` itself isn't counted, so the first call of Next has to pass its style and returns
    // its number.
    if (block.isValid())
        for (QTextBlock item = FirstOfList(block); item != block; item = item.next())
            Next(ParaStyleOf(item));
}

int TPXListCounter::Next(const TPXParaStyle& style) {
    if (style.Numbering == nbNone) {
        fLevels.clear();
        return 0;
    }
    // Closing the deeper levels lets a nested list begin anew next time: indents of 0, 360, 360, 0
    // and 360 with a start of 1 are numbered 1, 1, 2, 2, 1.
    while (!fLevels.empty() && fLevels.back().Style.FirstIndent > style.FirstIndent)
        fLevels.pop_back();
    if (!fLevels.empty() && fLevels.back().Style.FirstIndent == style.FirstIndent) {
        const TPXParaStyle& last = fLevels.back().Style;
        if (last.Numbering == style.Numbering && last.NumberingStyle == style.NumberingStyle &&
            last.NumberingStart == style.NumberingStart)
            return ++fLevels.back().Number;
        fLevels.pop_back();
    }
    fLevels.push_back({style, style.NumberingStart});
    return style.NumberingStart;
}

QString ListMarker(const TPXParaStyle& style, int number) {
    if (style.Numbering == nbBullet)
        return QStringLiteral("•");
    // Letters and Roman would return nothing for numbers below 1, so these stay decimal. The
    // comparison needs the letter numberings to come before the Roman ones in their enum.
    QString text = style.Numbering == nbArabicNumbers || number < 1 || number > 4999 ? QString::number(number)
                   : style.Numbering <= nbUpperCaseLetter                            ? Letters(number)
                                                                                     : Roman(number);
    if (style.Numbering == nbUpperCaseLetter || style.Numbering == nbUpperCaseRoman)
        text = text.toUpper();
    if (style.NumberingStyle == nsEnclosed)
        text.prepend(u'(');
    if (style.NumberingStyle != nsSimple)
        text += style.NumberingStyle == nsPeriod ? u'.' : u')';
    return text;
}

QTextCharFormat ListMarkerFormat(const QTextBlock& block) {
    // The length includes the paragraph's end, so an empty paragraph has 1 and no fragment to ask.
    const TPXCharStyle letter =
        CharStyleOf(block.length() > 1 ? block.begin().fragment().charFormat() : block.charFormat());
    return ToFormat(TPXCharStyle{.Name = letter.Name, .Size = letter.Size, .Color = letter.Color});
}

QFont ListMarkerFont(const QTextBlock& block) {
    const QTextCharFormat format = ListMarkerFormat(block);
    QFont font = block.document()->defaultFont();
    font.setFamilies(format.fontFamilies().toStringList());
    font.setPixelSize(std::max(RoundCoordinate(double(format.intProperty(pxtpSize)) / TwipsPerPixel), 1));
    return font;
}

void FitListMarkers(QTextDocument& document, int from, int to) {
    TPXListCounter counter;
    // Begins at the start of the list to get the numbers right, and goes on past `to` until the
    // list ends, because an inserted item can turn a later 9 into a wider 10.
    for (QTextBlock block = FirstOfList(document.findBlock(from));
         block.isValid() && (block.position() <= to || IsListItem(block)); block = block.next()) {
        if (!IsListItem(block)) {
            counter = TPXListCounter();
            continue;
        }
        const TPXParaStyle style = ParaStyleOf(block);
        const double marker = QFontMetricsF(ListMarkerFont(block))
                                  .horizontalAdvance(ListMarker(style, counter.Next(style)) + u' ');
        const int room = std::max(RoundCoordinate(std::ceil(marker)) * TwipsPerPixel, style.NumberingTab);
        // Qt keeps the left margin at the left, where paragraphs in Arabic and Hebrew have no marker.
        const int margin = block.textDirection() == Qt::RightToLeft ? 0 : style.LeftIndent;
        const double indent = TwipsToIndent(std::max(room - margin, 0));
        // Unchanged paragraphs aren't written, which spares the document a needless change and a
        // new layout.
        if (QTextBlockFormat format = block.blockFormat(); format.textIndent() != indent) {
            format.setTextIndent(indent);
            QTextCursor(block).setBlockFormat(format);
        }
    }
}

}
