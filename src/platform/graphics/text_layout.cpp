/*
 * Lays text out in lines, measures it and draws it as letters, pictures or outlines. The
 * constructor does all of the layout: it unifies marks and line breaks, finds fonts for joined
 * words and sets the lines by the metrics of the wanted font. The other methods only read the
 * result. DrawTexts chooses the way to the painter: letters without added thickness for
 * transparent pictures, pictures of letters for PDF and SVG, or the plain drawing. HasOutlines
 * settles which letters count as pictures, and those add nothing to ink or outlines.
 */
#include "platform/graphics/text_layout.h"

#include <algorithm>
#include <cmath>

#include <QFontMetricsF>
#include <QPainter>
#include <QRawFont>
#include <QTextLine>
#include <QTextOption>
#include <QTransform>

#include "platform/graphics/joined_words.h"
#include "platform/graphics/letter_weight.h"
#include "platform/graphics/paper_painting.h"

namespace pixolan {

namespace {

constexpr double Unbounded = 1e7;

// Only the block of combining marks for Latin and similar letters counts. Arabic vowel signs, for
// instance, are left as they are.
bool IsMark(QChar c) {
    return c >= QChar(0x0300) && c <= QChar(0x036F);
}

QString WithLineSeparators(QString text) {
    // Must come first, as the two characters would otherwise become two line breaks.
    text.replace(QLatin1String("\r\n"), QString(QChar::LineSeparator));
    text.replace(QLatin1Char('\n'), QChar::LineSeparator);
    text.replace(QLatin1Char('\r'), QChar::LineSeparator);
    return text;
}

// Returns a line's width up to its last character that isn't blank.
double InkWidth(const QTextLine& line, const QString& text) {
    int end = line.textStart() + line.textLength();
    // The blanks at the end of a wrapped line are not counted by Qt.
    if (end < text.size() && text.at(end - 1) != QChar::LineSeparator)
        return line.naturalTextWidth();
    // This line ends the text or ends in a separator, so Qt counts its blanks. Their width is
    // taken off again: 40 with blanks of 10 gives 30.
    int last = end;
    while (last > line.textStart() && text.at(last - 1).isSpace())
        --last;
    // In text from right to left, x falls towards the end, hence the absolute value.
    return line.naturalTextWidth() - std::abs(line.cursorToX(end) - line.cursorToX(last));
}

bool HasOutlines(const QGlyphRun& run) {
    const QRawFont font = run.rawFont();
    const auto has = [&](const char* table) { return !font.fontTable(table).isEmpty(); };
    // Fonts with outlines may hold bitmaps for small sizes too, so bitmap tables count only where
    // no outlines are found. The tag "CFF " needs its blank, as tags have four characters.
    return !(has("CBLC") || has("EBLC")) || has("loca") || has("CFF ");
}

// Returns how far letters reach above and below the baseline. ASCII text gives zeros, as every font has room
// for it.
std::pair<double, double> HeightOfLetters(const QTextLine& line, const QString& text) {
    const QStringView letters = QStringView(text).sliced(line.textStart(), line.textLength());
    if (std::ranges::all_of(letters, [](QChar c) { return c.unicode() < 0x80; }))
        return {0, 0};
    const QRectF ink = InkOf(line);
    const double baseline = line.y() + line.ascent();
    // Above is negative and below positive: ink from 3 to 26 around a baseline of 20 gives -17 and
    // 6.
    return {std::min(ink.top() - baseline, 0.0), std::max(ink.bottom() - baseline, 0.0)};
}

}

static QList<QGlyphRun> PicturesIn(const QTextLayout& text) {
    QList<QGlyphRun> pictures;
    // Asks line by line, as a paragraph of a document names no glyphs when it is asked as a whole.
    for (int i = 0; i < text.lineCount(); ++i)
        for (const QGlyphRun& run : text.lineAt(i).glyphRuns())
            if (!HasOutlines(run))
                pictures += run;
    return pictures;
}

QString WithComposedLetters(const QString& text) {
    if (std::ranges::none_of(text, IsMark))
        return text;
    QString composed;
    // Takes a character with the marks behind it, so "e" and U+0301 become "é". Characters without
    // marks are copied as they are, since normalizing could replace some of them. The result may
    // be shorter, so places in the old text don't fit it.
    for (qsizetype from = 0, to; from < text.size(); from = to) {
        for (to = from + 1; to < text.size() && IsMark(text[to]);)
            ++to;
        composed += to == from + 1 ? QString(text[from])
                                   : text.mid(from, to - from).normalized(QString::NormalizationForm_C);
    }
    return composed;
}

QRectF InkOf(const QTextLine& line) {
    QRectF ink;
    for (const QGlyphRun& run : line.glyphRuns()) {
        if (!HasOutlines(run))
            continue;
        const QRawFont font = run.rawFont();
        const QList<quint32> glyphs = run.glyphIndexes();
        const QList<QPointF> positions = run.positions();
        // Boxes are counted from the origin of a glyph, so its position brings them into the
        // coordinates of the layout.
        for (int i = 0; i < glyphs.size(); ++i)
            ink |= font.boundingRect(glyphs[i]).translated(positions[i]);
    }
    return ink;
}

QRectF WithInk(const QRectF& area, const QRectF& text, const QRectF& ink) {
    constexpr double Smoothing = 1, Rounding = 1;
    // A side grows only where ink leaves the area though the text's own box doesn't. With the
    // area's left at 10, text at 9.5 and ink at 7, it moves to 6. With text at 8 it stays, as that
    // text leaves the area anyway.
    QRectF all = area;
    if (ink.left() < area.left() && text.left() > area.left() - Rounding)
        all.setLeft(ink.left() - Smoothing);
    if (ink.top() < area.top() && text.top() > area.top() - Rounding)
        all.setTop(ink.top() - Smoothing);
    if (ink.right() > area.right() && text.right() < area.right() + Rounding)
        all.setRight(ink.right() + Smoothing);
    if (ink.bottom() > area.bottom() && text.bottom() < area.bottom() + Rounding)
        all.setBottom(ink.bottom() + Smoothing);
    return all;
}

bool HasOutlines(const QTextLayout& text) {
    return PicturesIn(text).isEmpty();
}

void DrawTexts(QPainter& painter, const std::vector<TPlacedText>& texts, double scale,
               const std::function<void(QPainter&)>& draw) {
    // Runs `draw` once more where texts are kept, before the real drawing.
    KeepTexts(painter, draw);
    TLettersByPlace thick;
    QList<QPointF> pictures;
    // Letters are recognized later by their places alone, so `draw` must draw these texts at just
    // these corners.
    for (const auto& [text, corner] : texts)
        if (MakesLettersBold(painter))
            thick.insert(ThickLetters(*text, corner));
        else if (TakesOnlyOutlines(painter))
            for (const QGlyphRun& run : PicturesIn(*text))
                for (const QPointF place : run.positions())
                    pictures << corner + place;
    if (!thick.isEmpty())
        DrawWithoutBoldness(painter, thick, draw);
    else if (!pictures.isEmpty())
        DrawOnPaper(painter, pictures, scale, draw);
    else
        draw(painter);
}

TTextLayout::TTextLayout(const QString& text, const QFont& font, double width, TTextAlign align,
                         double height)
    : fLayout(WithLineSeparators(WithComposedLetters(text)), font) {
    QTextOption option;
    // Without a width, lines end only at separators. With one, a word that is too long is broken
    // inside.
    option.setWrapMode(width > 0 ? QTextOption::WrapAtWordBoundaryOrAnywhere : QTextOption::ManualWrap);
    option.setUseDesignMetrics(true);
    fLayout.setTextOption(option);
    // The formats are ranges in the layout's own text, which may differ in length from `text`.
    fLayout.setFormats(FontsOfJoinedWords(fLayout.text(), font));

    QFontMetricsF metrics(font);
    double y = 0;
    double widest = 0;
    fLayout.beginLayout();
    // Lines that don't fit as a whole are left out. With a height of 50, a font height of 20 and a
    // spacing of 22, two fit, as the third would end at 64.
    while (height <= 0 || y + metrics.height() <= height) {
        QTextLine line = fLayout.createLine();
        if (!line.isValid())
            break;
        line.setLineWidth(width > 0 ? width : Unbounded);
        double textWidth = InkWidth(line, fLayout.text());
        // With a width of 0 this is negative, so the text is placed around the origin: 80 wide, it
        // starts at -80 for Far and at -40 for Center.
        double free = width - textWidth;
        // Letters that the font lacks come from other fonts, which may make the line higher than its room.
        line.setPosition({align == TTextAlign::Far      ? free
                          : align == TTextAlign::Center ? free / 2
                                                        : 0,
                          y + metrics.ascent() - line.ascent()});
        widest = std::max(widest, textWidth);
        // Advances by the wanted font's spacing, so that letters from other fonts don't spread the
        // lines.
        y += metrics.lineSpacing();
    }
    fLayout.endLayout();
    fBaseline = metrics.ascent();
    // If not even one line fits, there is none for lineAt(0) below.
    if (text.isEmpty() || y <= 0)
        return;
    // No gap is needed below the last line: three lines with a spacing of 22 and a leading of 2
    // are 64 high.
    fSize = QSizeF(widest, y - metrics.leading());
    // Marks upon marks need more room than the font has for a line. Their reach is measured from whole
    // pixels, as letters are drawn there.
    const auto reach = [this](const QTextLine& line) {
        const double baseline = std::round(line.y() + line.ascent());
        const auto [top, bottom] = HeightOfLetters(line, fLayout.text());
        return std::pair(baseline + top, baseline + bottom);
    };
    // If the first baseline is 16 and its ink reaches 19 above it, `above` is 3. The height, the
    // baseline and the lines then all move by 3, so that the ink begins at 0.
    const double above = std::max(-reach(fLayout.lineAt(0)).first, 0.0);
    const double bottom = reach(fLayout.lineAt(fLayout.lineCount() - 1)).second;
    fSize.setHeight(std::max(fSize.height(), bottom) + above);
    fBaseline += above;
    for (int i = 0; above > 0 && i < fLayout.lineCount(); ++i)
        fLayout.lineAt(i).setPosition(fLayout.lineAt(i).position() + QPointF(0, above));
}

QString TTextLayout::Lines() const {
    QStringList lines;
    for (int i = 0; i < fLayout.lineCount(); ++i) {
        const QTextLine line = fLayout.lineAt(i);
        QString text = fLayout.text().mid(line.textStart(), line.textLength());
        // Separators count as blanks too, so they don't appear beside the line feeds that join the
        // lines.
        while (!text.isEmpty() && text.back().isSpace())
            text.chop(1);
        lines << text;
    }
    return lines.join(u'\n');
}

QRectF TTextLayout::Ink() const {
    QRectF ink;
    for (int i = 0; i < fLayout.lineCount(); ++i)
        ink |= InkOf(fLayout.lineAt(i));
    return ink;
}

QRectF TTextLayout::Area(QPointF position) const {
    QRectF area;
    for (int i = 0; i < fLayout.lineCount(); ++i)
        area |= fLayout.lineAt(i).naturalTextRect();
    // Leaves room for ink outside the lines' boxes: 10 on each side of lines that are 20 high.
    double margin = fLayout.lineCount() > 0 ? fLayout.lineAt(0).height() / 2 : 0;
    return area.translated(position).adjusted(-margin, -margin, margin, margin);
}

void TTextLayout::Draw(QPainter& painter, QPointF position) const {
    // Both take the same position, as DrawTexts finds letters by it.
    DrawTexts(painter, {{&fLayout, position}}, 1, [&](QPainter& dest) { fLayout.draw(&dest, position); });
}

QList<QGlyphRun> TTextLayout::Pictures() const {
    return PicturesIn(fLayout);
}

void TTextLayout::DrawPictures(QPainter& painter, QPointF position) const {
    for (const QGlyphRun& run : Pictures()) {
        const auto draw = [&](QPainter& dest) { dest.drawGlyphRun(position, run); };
        if (TakesOnlyOutlines(painter))
            DrawAsPicture(painter, run.boundingRect().translated(position).toAlignedRect(), 1, draw);
        else
            draw(painter);
    }
}

QPainterPath TTextLayout::Outline(QPointF position) const {
    QPainterPath path;
    QFontMetricsF metrics(fLayout.font());
    for (const QGlyphRun& run : fLayout.glyphRuns()) {
        if (!HasOutlines(run))
            continue;
        // Takes the outline at a large size. At small sizes it is rounded, and differently after other text
        // has been drawn.
        QRawFont font = WithBoldLetters(run.rawFont(), fLayout.font());
        // Asks the run's font, as WithBoldLetters may return one of another size.
        const double size = run.rawFont().pixelSize();
        if (font.unitsPerEm() > 0)
            font.setPixelSize(font.unitsPerEm());
        // Letters of 20 pixels from a font with 1000 units have a scale of 0.02. Positions already
        // have the final size, so only the outline is scaled, before it is moved.
        const double scale = size / font.pixelSize();
        QList<quint32> glyphs = run.glyphIndexes();
        QList<QPointF> positions = run.positions();
        for (int i = 0; i < glyphs.size(); ++i)
            path.addPath(QTransform::fromScale(scale, scale)
                             .map(font.pathForGlyph(glyphs[i]))
                             .translated(position + positions[i]));
    }
    // Outlines of glyphs contain no lines, so these are added as rectangles. Their places come
    // from the wanted font, which keeps them level across letters from other fonts.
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
