// Text. SVG doesn't wrap, so each line is an element.
#include <QFontMetricsF>

#include "foundation/geometry/geometry.h"
#include "layers/svg/svg_writer.h"
#include "platform/graphics/bitmap.h"
#include "platform/graphics/canvas.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// A word that is too wide by itself is broken between its letters.
QStringList WrapLines(const QString& text, const std::function<bool(const QString&)>& isTooWide) {
    QStringList lines;
    for (const QString& paragraph : QString(text).replace(u'\r', u' ').split(u'\n')) {
        QString line;
        for (const QString& word : paragraph.split(u' ', Qt::SkipEmptyParts)) {
            if (const QString joined = line.isEmpty() ? word : line + u' ' + word; !isTooWide(joined)) {
                line = joined;
                continue;
            }
            if (!line.isEmpty())
                lines << std::exchange(line, {});
            for (char32_t code : word.toUcs4()) {
                const QString letter = QString::fromUcs4(&code, 1);
                if (!line.isEmpty() && isTooWide(line + letter))
                    lines << std::exchange(line, {});
                line += letter;
            }
        }
        lines << line;
    }
    while (!lines.isEmpty() && lines.last().isEmpty())
        lines.removeLast();
    return lines;
}

// Where something of this size lies when it is aligned in the place.
TRect Aligned(TSize size, const TSvgTextPlace& place) {
    const TRect& box = place.Box;
    const int left = place.Alignment == pxjLeft    ? box.Left + place.Margin
                     : place.Alignment == pxjRight ? box.Right - place.Margin - size.Width
                                                   : box.Left + box.Width() / 2 - size.Width / 2;
    const int top = place.Layout == pxlTop      ? box.Top + place.Margin
                    : place.Layout == pxlBottom ? box.Bottom - place.Margin - size.Height
                                                : box.Top + box.Height() / 2 - size.Height / 2;
    return Bounds(left, top, size.Width, size.Height);
}

QString TransformAttr(const TSvgTextPlace& place, TPoint turnCenter) {
    const QString turn = SvgRotateAttr(turnCenter, place.Angle);
    if (place.Flip == fdNone)
        return turn;
    const TRect& box = place.FlipBox;
    const QString mirror = place.Flip == fdHorizontal
                               ? FormatTextDot("matrix(-1 0 0 1 %d 0)", box.Left + box.Right)
                               : FormatTextDot("matrix(1 0 0 -1 0 %d)", box.Top + box.Bottom);
    return FormatTextDot(R"( transform="%s")", (mirror + u' ' + turn.section(u'"', 1, 1)).trimmed());
}

}

QString SvgTextLine(const QString& text, const TFont& font, const TSvgTextPlace& place, TPoint turnCenter,
                    const TSvgLook& look) {
    if (text.isEmpty())
        return {};
    const TRect at = Aligned({0, 0}, place);
    const char* anchor = place.Alignment == pxjLeft    ? "start"
                         : place.Alignment == pxjRight ? "end"
                                                       : "middle";
    const char* baseline = place.Layout == pxlTop      ? "text-before-edge"
                           : place.Layout == pxlBottom ? "baseline"
                                                       : "middle";
    const QString family = FormatTextDot(font.Name().contains(u' ') ? "'%s'" : "%s", SvgEscape(font.Name()));
    const QString extras = QLatin1String(font.Style().Has(fsItalic) ? R"( font-style="italic")" : "") +
                           QLatin1String(font.Style().Has(fsBold) ? R"( font-weight="bold")" : "") +
                           TransformAttr(place, turnCenter) + SvgOpacityAttr(look.Opacity);
    return FormatTextDot(R"(<text%s x="%dpx" y="%dpx" text-anchor="%s" dominant-baseline="%s" )"
                         R"(font-family="%s, Arial, Helvetica" font-size="%dpt" fill="%s"%s>%s%s</text>)",
                         SvgIdAttr(look.Id), at.Left, at.Top, anchor, baseline, family, std::abs(font.Size()),
                         SvgColor(font.Color()), extras, SvgEscape(text), SvgTitle(look.Title));
}

QString SvgTextBox(const QString& text, const TFont& font, const TSvgTextPlace& place, const TSvgLook& look,
                   bool wordWrap) {
    TBitmap surface(1, 1, pf24bit);
    TCanvas& canvas = surface.Canvas();
    canvas.Font() = font;
    const TRect& box = place.Box;
    const int room = CalcRotatedExtent(box.Width(), box.Height(), place.Angle).Width - 2 * place.Margin;
    const QStringList lines =
        WrapLines(text, [&](const QString& line) { return wordWrap && canvas.TextWidth(line) >= room; });

    // As on the screen, the bounds of the turned lines are aligned in the box.
    const int lineHeight = canvas.TextHeight(QStringLiteral("X"));
    TSize size{0, lineHeight * int(lines.size())};
    for (const QString& line : lines)
        size.Width = std::max(size.Width, canvas.TextWidth(line));
    const TRect bounds = Aligned(CalcRotatedExtent(size.Width, size.Height, place.Angle), place);
    const TPoint center{bounds.Left + bounds.Width() / 2, bounds.Top + bounds.Height() / 2};
    // Each line is placed by its baseline: many viewers know no other.
    const int ascent = RoundCoordinate(QFontMetricsF(ToQFont(font, true)).ascent());
    TSvgTextPlace row = place;
    row.Box = Bounds(center.X - size.Width / 2, center.Y - size.Height / 2, size.Width, ascent);
    row.Layout = pxlBottom;
    row.Margin = 0;
    QString elements;
    for (const QString& line : lines) {
        elements += SvgTextLine(line, font, row, center, look);
        row.Box.Offset(0, lineHeight);
    }
    return elements;
}

}
