// Text. SVG doesn't wrap it, so each line is an element.
#include <cmath>

#include <QFontInfo>
#include <QFontMetricsF>

#include "foundation/geometry/geometry.h"
#include "layers/svg/svg_writer.h"
#include "platform/graphics/bitmap.h"
#include "platform/graphics/canvas.h"
#include "platform/graphics/joined_words.h"
#include "platform/graphics/text_layout.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// A single word that is too wide is broken between its letters.
QStringList WrapLines(const QString& text, const std::function<bool(const QString&)>& isTooWide) {
    // Words are added greedily while the callback accepts the joined line. With a limit of five
    // letters, "ab cdefghi" gives "ab", "cdefg" and "hi".
    QStringList lines;
    for (const QString& paragraph : QString(text).replace(u'\r', u' ').split(u'\n')) {
        QString line;
        // Tells a line without any word from one whose only word is empty. Blanks at the start of
        // a paragraph split into empty words, and would be lost if an empty line counted as new.
        bool isNew = true;
        for (const QString& word : paragraph.split(u' ')) {
            if (const QString joined = isNew ? word : line + u' ' + word; !isTooWide(joined)) {
                line = joined;
                isNew = false;
                continue;
            }
            if (!line.isEmpty())
                lines << std::exchange(line, {});
            // An empty word comes from a run of blanks. If the break falls there, the next word
            // starts its line without a blank before it.
            isNew = word.isEmpty();
            // Goes by code points, so that a surrogate pair is never torn apart. A word that fits
            // on a line of its own passes through unbroken, and the next word can still join the
            // rest of a broken one.
            for (char32_t code : word.toUcs4()) {
                const QString letter = QString::fromUcs4(&code, 1);
                // A line takes at least one letter even if that is too wide already, so no empty
                // lines arise in a very narrow box.
                if (!line.isEmpty() && isTooWide(line + letter))
                    lines << std::exchange(line, {});
                line += letter;
            }
        }
        // Added even if empty, which keeps blank lines between paragraphs. Only those at the end
        // of the text are dropped below.
        lines << line;
    }
    while (!lines.isEmpty() && lines.last().isEmpty())
        lines.removeLast();
    return lines;
}

// SVG has no tabs. They are replaced by blanks that reach as far as the next tab stop on the screen.
QString WithBlanksForTabs(const QString& line, const QFontMetricsF& metrics) {
    constexpr double stop = 80; // pixels, as in any text that sets none of its own
    const double blank = metrics.horizontalAdvance(u' ');
    const QStringList parts = line.split(u'\t');
    QString text = parts.first();
    for (const QString& part : parts.sliced(1)) {
        // Measured over the text so far, including the blanks put in for earlier tabs. At 100
        // pixels the next stop is 60 away, which makes 12 blanks of 5 pixels. Text that ends right
        // at a stop moves on by a full 80.
        const double room = stop - std::fmod(metrics.horizontalAdvance(text), stop);
        text += QString(std::max(RoundCoordinate(room / blank), 1), u' ') + part;
    }
    return text;
}

// Returns a rectangle of this size, aligned in `place`.
TDRect Aligned(TSize size, const TSvgTextPlace& place) {
    const TDRect& box = place.Box;
    // The margin counts only at the edge that the text is aligned to; centred text ignores it. For
    // a box from 0 to 100, a margin of 5 and a width of 20, right alignment gives 75.
    const double left = place.Alignment == pxjLeft    ? box.Left + place.Margin
                        : place.Alignment == pxjRight ? box.Right - place.Margin - size.Width
                                                      : (box.Left + box.Right - size.Width) / 2;
    const double top = place.Layout == pxlTop      ? box.Top + place.Margin
                       : place.Layout == pxlBottom ? box.Bottom - place.Margin - size.Height
                                                   : (box.Top + box.Bottom - size.Height) / 2;
    return {left, top, left + size.Width, top + size.Height};
}

QString TransformAttr(const TSvgTextPlace& place, TDPoint turnCenter) {
    const QString turn = SvgRotateAttr(turnCenter, place.Angle);
    if (place.Flip == fdNone)
        return turn;
    const TRect& box = place.FlipBox;
    // Mirrors about the middle of the flip box: between 10 and 30, x becomes 40 - x, so the edges
    // change places.
    const QString mirror = place.Flip == fdHorizontal
                               ? FormatTextDot("matrix(-1 0 0 1 %d 0)", box.Left + box.Right)
                               : FormatTextDot("matrix(1 0 0 -1 0 %d)", box.Top + box.Bottom);
    // Takes the bare rotation out of the quotes of the finished attribute, as an element can have
    // only one `transform`. SVG applies the list from right to left, so the text is turned first
    // and then mirrored.
    return FormatTextDot(R"( transform="%s")", (mirror + u' ' + turn.section(u'"', 1, 1)).trimmed());
}

// Adds replacements for readers without the font or some of its letters, beginning with those that are used
// on this system.
QString SvgFamilies(const TFont& font, const QString& text) {
    // The family that the system really uses, which differs from the requested one if that isn't
    // installed.
    const auto shown = [](const TFont& of) { return QFontInfo(ToQFont(of)).family(); };
    TFont usual;
    usual.SetName(QStringLiteral("Arial"));
    QStringList families{font.Name()};
    for (const QString& here : QStringList(shown(font)) + FontsOfLetters(text, ToQFont(font)))
        if (!families.contains(here) && here != shown(usual))
            families << here;
    // Single quotes, since the whole list stands in a double-quoted attribute.
    for (QString& family : families)
        family = FormatTextDot(family.contains(u' ') ? "'%s'" : "%s", SvgEscape(family));
    return families.join(QLatin1String(", ")) + QLatin1String(", Arial, Helvetica");
}

}

QString SvgTextLine(const QString& text, const TFont& font, const TSvgTextPlace& place, TDPoint turnCenter,
                    const TSvgLook& look) {
    if (text.isEmpty())
        return {};
    // An empty size turns the rectangle into the point that `text-anchor` and `dominant-baseline`
    // refer to, so the viewer's own text width decides where the line begins.
    const TDRect at = Aligned({0, 0}, place);
    const char* anchor = place.Alignment == pxjLeft    ? "start"
                         : place.Alignment == pxjRight ? "end"
                                                       : "middle";
    const char* baseline = place.Layout == pxlTop      ? "text-before-edge"
                           : place.Layout == pxlBottom ? "baseline"
                                                       : "middle";
    // Without the attribute, viewers drop leading blanks and merge several into one.
    const bool hasBlanksToKeep = text.contains(QLatin1String("  ")) || text.startsWith(u' ');
    const QString extras = QLatin1String(hasBlanksToKeep ? R"( xml:space="preserve")" : "") +
                           QLatin1String(font.Style().Has(fsItalic) ? R"( font-style="italic")" : "") +
                           QLatin1String(font.Style().Has(fsBold) ? R"( font-weight="bold")" : "") +
                           TransformAttr(place, turnCenter) + SvgOpacityAttr(look.Opacity);
    // In whole pixels, as on the screen.
    const QString size = SvgNumber(ToQFont(font, true).pixelSize() * 72 / 96.0);
    return FormatTextDot(R"(<text%s x="%spx" y="%spx" text-anchor="%s" dominant-baseline="%s" )"
                         R"(font-family="%s" font-size="%spt" fill="%s"%s>%s%s</text>)",
                         SvgIdAttr(look.Id), SvgNumber(at.Left), SvgNumber(at.Top), anchor, baseline,
                         SvgFamilies(font, text), size, SvgColor(font.Color()), extras,
                         SvgWords(text, text.isRightToLeft()), SvgTitle(look.Title));
}

QString SvgTextLines(const QStringList& lines, const TFont& font, const TSvgTextPlace& place,
                     const TSvgLook& look) {
    // Each line is placed by its baseline, as many viewers support nothing else.
    const QFont shown = ToQFont(font, true);
    // The bottom of this box is the baseline of the current line, since bottom layout is written
    // as `baseline`. The margin must be 0, or it would lift the text off that baseline.
    TSvgTextPlace row = place;
    row.Box.Bottom = row.Box.Top + TTextLayout(lines.join(u'\n'), shown).Baseline();
    row.Layout = pxlBottom;
    row.Margin = 0;
    QString elements;
    for (const QString& line : lines) {
        // All lines turn about the middle of the whole block, not of their own row, so that they
        // stay together when rotated.
        elements +=
            SvgTextLine(WithBlanksForTabs(line, QFontMetricsF(shown)), font, row, MiddleOf(place.Box), look);
        // Also done after an empty line, which yields no element but keeps its height.
        row.Box.Offset(0, QFontMetricsF(shown).lineSpacing());
    }
    return elements;
}

QString SvgTextBox(const QString& text, const TFont& font, const TSvgTextPlace& place, const TSvgLook& look,
                   bool wordWrap) {
    // Serves only to measure text with the font, so one pixel is enough.
    TBitmap surface(1, 1, pf24bit);
    TCanvas& canvas = surface.Canvas();
    canvas.Font() = font;
    const double room = CalcRotatedExtent(RoundCoordinate(place.Box.Width()),
                                          RoundCoordinate(place.Box.Height()), place.Angle)
                            .Width -
                        2 * place.Margin;
    // Without word wrap nothing counts as too wide, and the text is split only at its own line
    // ends.
    const QStringList lines =
        WrapLines(text, [&](const QString& line) { return wordWrap && canvas.TextWidth(line) >= room; });

    // As on the screen, the bounds of the rotated lines are aligned in the box.
    const QSizeF size = TTextLayout(lines.join(u'\n'), ToQFont(font, true)).Size();
    const int width = int(std::ceil(size.width())), height = int(std::ceil(size.height()));
    // Aligns the rotated bounds and keeps their middle, about which the unrotated block is then
    // laid. Lines of 100 by 20 turned by 90 degrees, at the top left of a box at 0 without margin,
    // have bounds of 20 by 100 and the middle (10, 50). The block spans -40 to 60 across and 40 to
    // 60 down, and turning it about that middle brings it back to the corner.
    const TDPoint middle = MiddleOf(Aligned(CalcRotatedExtent(width, height, place.Angle), place));
    TSvgTextPlace block = place;
    block.Box = {middle.X - width / 2.0, middle.Y - height / 2.0, middle.X + width / 2.0,
                 middle.Y + height / 2.0};
    return SvgTextLines(lines, font, block, look);
}

}
