#include "platform/graphics/text_layout.h"

#include <algorithm>
#include <cmath>

#include <QFontMetricsF>
#include <QGlyphRun>
#include <QPainter>
#include <QRawFont>
#include <QTextLine>
#include <QTextOption>
#include <QTransform>

namespace pixolan {

namespace {

constexpr double kUnbounded = 1e7;

QString WithLineSeparators(QString text) {
    text.replace(QLatin1String("\r\n"), QString(QChar::LineSeparator));
    text.replace(QLatin1Char('\n'), QChar::LineSeparator);
    text.replace(QLatin1Char('\r'), QChar::LineSeparator);
    return text;
}

// A line's width up to its last character that isn't blank.
double InkWidth(const QTextLine& line, const QString& text) {
    int end = line.textStart() + line.textLength();
    // Where a line was wrapped, its blanks are not counted in the first place.
    if (end < text.size() && text.at(end - 1) != QChar::LineSeparator)
        return line.naturalTextWidth();
    int last = end;
    while (last > line.textStart() && text.at(last - 1).isSpace())
        --last;
    return line.naturalTextWidth() - std::abs(line.cursorToX(end) - line.cursorToX(last));
}

}

TTextLayout::TTextLayout(const QString& text, const QFont& font, double width, TTextAlign align,
                         double height)
    : fLayout(WithLineSeparators(text), font) {
    QTextOption option;
    option.setWrapMode(width > 0 ? QTextOption::WrapAtWordBoundaryOrAnywhere : QTextOption::ManualWrap);
    option.setUseDesignMetrics(true);
    fLayout.setTextOption(option);

    QFontMetricsF metrics(font);
    double y = 0;
    double widest = 0;
    fLayout.beginLayout();
    while (height <= 0 || y + metrics.height() <= height) {
        QTextLine line = fLayout.createLine();
        if (!line.isValid())
            break;
        line.setLineWidth(width > 0 ? width : kUnbounded);
        double textWidth = InkWidth(line, fLayout.text());
        double free = width - textWidth;
        line.setPosition({align == TTextAlign::Far ? free : align == TTextAlign::Center ? free / 2 : 0, y});
        widest = std::max(widest, textWidth);
        y += metrics.lineSpacing();
    }
    fLayout.endLayout();
    if (!text.isEmpty() && y > 0)
        fSize = QSizeF(widest, y - metrics.leading());
}

QString TTextLayout::Lines() const {
    QStringList lines;
    for (int i = 0; i < fLayout.lineCount(); ++i) {
        const QTextLine line = fLayout.lineAt(i);
        QString text = fLayout.text().mid(line.textStart(), line.textLength());
        while (!text.isEmpty() && text.back().isSpace())
            text.chop(1);
        lines << text;
    }
    return lines.join(u'\n');
}

QRectF TTextLayout::Area(QPointF position) const {
    QRectF area;
    for (int i = 0; i < fLayout.lineCount(); ++i)
        area |= fLayout.lineAt(i).naturalTextRect();
    double margin = fLayout.lineCount() > 0 ? fLayout.lineAt(0).height() / 2 : 0;
    return area.translated(position).adjusted(-margin, -margin, margin, margin);
}

void TTextLayout::Draw(QPainter& painter, QPointF position) const {
    fLayout.draw(&painter, position);
}

QPainterPath TTextLayout::Outline(QPointF position) const {
    QPainterPath path;
    QFontMetricsF metrics(fLayout.font());
    for (const QGlyphRun& run : fLayout.glyphRuns()) {
        // At small sizes an outline is rounded, by a little more or less as other text has been drawn before.
        QRawFont font = run.rawFont();
        const double size = font.pixelSize();
        if (font.unitsPerEm() > 0)
            font.setPixelSize(font.unitsPerEm());
        const double scale = size / font.pixelSize();
        QList<quint32> glyphs = run.glyphIndexes();
        QList<QPointF> positions = run.positions();
        for (int i = 0; i < glyphs.size(); ++i)
            path.addPath(QTransform::fromScale(scale, scale)
                             .map(font.pathForGlyph(glyphs[i]))
                             .translated(position + positions[i]));
    }
    for (int i = 0; i < fLayout.lineCount(); ++i) {
        QTextLine line = fLayout.lineAt(i);
        QPointF left = position + QPointF(line.x(), line.y() + line.ascent());
        if (fLayout.font().underline())
            path.addRect(left.x(), left.y() + metrics.underlinePos(), line.naturalTextWidth(),
                         metrics.lineWidth());
        if (fLayout.font().strikeOut())
            path.addRect(left.x(), left.y() - metrics.strikeOutPos(), line.naturalTextWidth(),
                         metrics.lineWidth());
    }
    return path;
}

}
