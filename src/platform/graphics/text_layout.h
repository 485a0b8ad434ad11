// A text broken into lines once, for measuring and drawing alike.
#pragma once

#include <functional>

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

// Coloured emoji are pictures in their font. A PDF file or a printer can't take them as letters: asked for
// their outlines, Qt's engine spoils the widths of that font until the program ends.
bool HasOutlines(const QTextLayout& text);
// Where the runs of such letters begin on their baselines, from the corner of `text`.
QList<QPointF> PlacesOfPictures(const QTextLayout& text);
bool TakesOnlyOutlines(const QPainter& painter);
// Draws `area` as a picture of `scale` pixels for each unit, or of fewer where that would be too many.
void DrawAsPicture(QPainter& painter, const QRectF& area, double scale,
                   const std::function<void(QPainter&)>& draw);

enum class TTextAlign : uint8_t { Near, Center, Far };

class TTextLayout {
public:
    // Lines end at line breaks and, with a `width` above 0, where a word would pass it. Without a width,
    // centred lines lie around the position that they are drawn at and far ones end there. With a `height`
    // above 0, lines that don't fit whole are left out.
    TTextLayout(const QString& text, const QFont& font, double width = 0, TTextAlign align = TTextAlign::Near,
                double height = 0);

    // The text as it was broken: a line feed between every two lines.
    QString Lines() const;
    // The widest line without its trailing blanks, and the height of all lines with their highest marks.
    QSizeF Size() const { return fSize; }
    // Of the first line, from the top.
    double Baseline() const { return fBaseline; }
    // What a drawing call at `position` may touch, with room for letters that reach out of their line.
    QRectF Area(QPointF position) const;
    // `position` is the top of the first line.
    void Draw(QPainter& painter, QPointF position) const;
    // The outlines of the same glyphs, underlines included.
    QPainterPath Outline(QPointF position) const;
    // The glyphs that have none.
    QList<QGlyphRun> Pictures() const;
    bool HasPictures() const { return !HasOutlines(fLayout); }
    void DrawPictures(QPainter& painter, QPointF position) const;

private:
    QTextLayout fLayout;
    QSizeF fSize;
    double fBaseline = 0;
};

}
