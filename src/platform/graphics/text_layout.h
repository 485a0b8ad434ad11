// A text broken into lines once, for measuring and drawing alike.
#pragma once

#include <QFont>
#include <QPainterPath>
#include <QPointF>
#include <QRectF>
#include <QSizeF>
#include <QString>
#include <QTextLayout>

class QPainter;

namespace pixolan {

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
    // The widest line without its trailing blanks, and the height of all lines.
    QSizeF Size() const { return fSize; }
    // What a drawing call at `position` may touch, with room for letters that reach out of their line.
    QRectF Area(QPointF position) const;
    // `position` is the top of the first line.
    void Draw(QPainter& painter, QPointF position) const;
    // The outlines of the same glyphs, underlines included.
    QPainterPath Outline(QPointF position) const;

private:
    QTextLayout fLayout;
    QSizeF fSize;
};

}
