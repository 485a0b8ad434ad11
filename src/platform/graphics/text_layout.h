// A text that is broken into lines once, for both measuring and drawing.
#pragma once

#include <functional>
#include <vector>

#include <QFont>
#include <QGlyphRun>
#include <QPainterPath>
#include <QPointF>
#include <QRectF>
#include <QSizeF>
#include <QString>
#include <QTextLayout>

class QPainter;

namespace pixolan {

// Whether all glyphs have outlines. Coloured emoji are pictures in their font, which a PDF file or a printer
// can't take as letters: when Qt's engine is asked for their outlines, it spoils the widths of that font
// until the program ends.
bool HasOutlines(const QTextLayout& text);

struct TPlacedText {
    const QTextLayout* Text;
    QPointF Corner;
};
// Calls `draw`, which must draw these texts, with a painter that shows all of their letters as they are in
// their fonts. Letters that become pictures on paper get `scale` pixels for each unit.
void DrawTexts(QPainter& painter, const std::vector<TPlacedText>& texts, double scale,
               const std::function<void(QPainter&)>& draw);

// Returns the text with each European letter and its marks as one character, if there is one. Many fonts have
// no place for single marks, which are common in file names from some systems.
QString WithComposedLetters(const QString& text);

// Returns the box around the letters of a line with all their marks, in the coordinates of its layout.
// Slanted letters and marks upon marks reach out of the line. Letters without outlines aren't counted.
QRectF InkOf(const QTextLine& line);
// Returns `area`, enlarged by the letters that reach out of it. `ink` is the box around the letters of
// `text`. At a side where the text itself doesn't fit into the area, it is cut off there.
QRectF WithInk(const QRectF& area, const QRectF& text, const QRectF& ink);

enum class TTextAlign : uint8_t { Near, Center, Far };

class TTextLayout {
public:
    // Lines end at line breaks and, with a `width` above 0, before a word that would exceed it. Without a
    // width, centred lines lie around the position at which they are drawn, and far ones end there. With a
    // `height` above 0, lines that don't fit completely are left out.
    TTextLayout(const QString& text, const QFont& font, double width = 0, TTextAlign align = TTextAlign::Near,
                double height = 0);

    // Returns the text as it was broken: a line feed between every two lines.
    QString Lines() const;
    // The widest line without its trailing blanks, and the height of all lines with their highest marks.
    QSizeF Size() const { return fSize; }
    // The box around the letters, from the corner of the text. The lines lie as they are aligned.
    QRectF Ink() const;
    // The baseline of the first line, from the top.
    double Baseline() const { return fBaseline; }
    // Returns the area that a drawing at `position` may touch, with room for letters that reach out of their
    // line.
    QRectF Area(QPointF position) const;
    // `position` is the top of the first line.
    void Draw(QPainter& painter, QPointF position) const;
    // Returns the outlines of the same glyphs, with underlines.
    QPainterPath Outline(QPointF position) const;
    // Returns the glyphs without outlines.
    QList<QGlyphRun> Pictures() const;
    bool HasPictures() const { return !HasOutlines(fLayout); }
    void DrawPictures(QPainter& painter, QPointF position) const;

private:
    QTextLayout fLayout;
    QSizeF fSize;
    double fBaseline = 0;
};

}
