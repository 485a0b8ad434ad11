/*
 * Paints form fields: the background, the border, and then text, a list or single characters in
 * cells. PaintFormText does this for one field on a given painter, while PaintFormTexts builds a
 * one-page document from many. Both go through PaintInPlace, which turns the painter so that Paint
 * can work in an upright box with y downwards. Text is laid out at a fixed size and the painter is
 * scaled to the wanted one, so lengths change between points and layout units on the way.
 */
#include "pdf/document/form_text.h"

#include <algorithm>
#include <cmath>
#include <map>

#include <QFontMetricsF>
#include <QPainter>

#include "pdf/document/nearest_font.h"
#include "pdf/pxpdf.h"
#include "platform/graphics/text_layout.h"

namespace pixolan {

namespace {

// Font sizes are whole pixels, so text is laid out at this size and then scaled.
constexpr int LaidOutAt = 100;
// Used for lists without a size of their own, and as the size from which FittingScale starts to
// shrink.
constexpr double UsualSize = 12; // points

TTextAlign AlignOf(const TPdfFormText& field) {
    return field.Alignment == Qt::AlignHCenter ? TTextAlign::Center
           : field.Alignment == Qt::AlignRight ? TTextAlign::Far
                                               : TTextAlign::Near;
}

// `scale` converts from the layout to points.
TTextLayout LaidOut(const TPdfFormText& field, const QFont& font, double width, double scale) {
    // Only a multiline field passes a width, converted to layout units: 200 points at a scale of
    // 0.12 are about 1667 units.
    return TTextLayout(field.Text, font, field.IsMultiline ? width / scale : 0, AlignOf(field));
}

// Returns the largest scale at which the whole text fits, but not less than is legible.
double FittingScale(const TPdfFormText& field, const QFont& font, QSizeF room) {
    constexpr double Smallest = 4;
    double size = UsualSize;
    // Each step takes off 5%: 12, 11.4, 10.83 and so on. The text is laid out anew each time,
    // since a smaller scale leaves more units per line and can change the breaks. If nothing fits,
    // the loop ends with the first size not above 4, about 3.88, and the text is cut off by the
    // clipping in Paint.
    for (; size > Smallest; size *= 0.95) {
        const double scale = size / LaidOutAt;
        const QSizeF needed = LaidOut(field, font, room.width(), scale).Size() * scale;
        if (needed.width() <= room.width() && needed.height() <= room.height())
            break;
    }
    return size / LaidOutAt;
}

// Paints as many lines as fit, from the top. The painter is scaled from the layout to points.
void PaintList(QPainter& painter, const TPdfFormText& field, const QFont& font, const QRectF& room) {
    const QColor behindChosen(153, 193, 218); // as in most programs
    double y = room.top();
    const QStringList lines = field.Text.split('\n');
    // A line that begins above the bottom is painted even if it doesn't fit whole; the clipping
    // set by Paint cuts it. `Chosen` holds indices of lines, counted from 0.
    for (int i = 0; i < lines.size() && y < room.bottom(); ++i) {
        const TTextLayout line(lines[i], font, 0, TTextAlign::Near);
        const double height = QFontMetricsF(font).height();
        if (std::ranges::count(field.Chosen, i) > 0)
            painter.fillRect(QRectF(room.left(), y, room.width(), height), behindChosen);
        line.Draw(painter, {room.left(), y});
        y += height;
    }
}

// `box` begins at the origin, and the text runs along its top.
void Paint(QPainter& painter, const TPdfFormText& field, TFont sized, const QRectF& box) {
    if (field.BackColor)
        painter.fillRect(box, QColor(*field.BackColor));
    // Without a colour the border has no width either, so it takes no room from the text below.
    const double line = field.LineColor ? std::max(field.LineWidth, 0.0) : 0;
    if (line > 0) {
        painter.setPen(QPen(QColor(*field.LineColor), line, Qt::SolidLine, Qt::FlatCap, Qt::MiterJoin));
        // The pen is centred on the path, so the rectangle is moved inwards by half its width. A
        // border of 2 points then covers exactly the outer 2 points of the box.
        painter.drawRect(box.adjusted(line / 2, line / 2, -line / 2, -line / 2));
    }

    sized.SetHeight(-LaidOutAt);
    const QFont font = ToQFont(sized);
    const double margin = 2 + line;
    // A single line gets no extra margin above, as it is centred vertically. With a border of 1, a
    // box of 100 x 20 leaves a room of 94 x 18.
    const QRectF room = box.adjusted(margin, field.IsMultiline ? margin : line, -margin, -line);
    const double scale = field.Style.Size > 0 ? field.Style.Size / LaidOutAt
                         : field.IsList       ? UsualSize / LaidOutAt
                                              : FittingScale(field, font, room.size());
    // The clipping has to be set before the painter is scaled, because `box` is in points. It also
    // keeps long text off the border.
    painter.setClipRect(box.adjusted(line, line, -line, -line));
    painter.setPen(QColor(field.Style.Color));
    painter.scale(scale, scale);
    if (field.IsList)
        return PaintList(painter, field, font, QRectF(room.topLeft() / scale, room.size() / scale));
    const auto draw = [&](const TTextLayout& text, double x) {
        // `spare` is in points. With 18 points of room and a layout 120 units high at a scale of
        // 0.1, it is 6, and the text begins 3 points lower. It is negative for text that is too
        // high, which then sticks out equally above and below.
        const double spare = field.IsMultiline ? 0 : room.height() - text.Size().height() * scale;
        text.Draw(painter, QPointF(x, room.top() + spare / 2) / scale);
    };
    // Each character is centred in its own cell: in a box 100 points wide with 5 cells, at 10, 30,
    // 50 and so on. Characters beyond the last cell are left out.
    if (field.Cells > 0) {
        for (int i = 0; i < std::min(field.Cells, int(field.Text.size())); ++i)
            draw(TTextLayout(field.Text.sliced(i, 1), font, 0, TTextAlign::Center),
                 box.width() * (i + 0.5) / field.Cells);
        return;
    }
    // The position is the point to which the text is aligned: its left end, centre or right end.
    // Multiline text is aligned within the width of its layout, so it starts at the left in any
    // case.
    const bool startsLeft = field.IsMultiline || field.Alignment == Qt::AlignLeft;
    draw(LaidOut(field, font, room.width(), scale), startsLeft                          ? room.left()
                                                    : field.Alignment == Qt::AlignRight ? room.right()
                                                                                        : room.center().x());
}

void PaintInPlace(QPainter& painter, const TPdfFormText& field, const TFont& font) {
    const QSizeF size = field.Box.size();
    // For an odd number of quarter turns, the upright box has the sides swapped: a field of 20 x
    // 100 is painted as 100 x 20. The turn is made about the centre, so the box covers the field
    // again. As y points upwards in user space, the painter is flipped first, and the negative
    // angle then turns the text counterclockwise.
    const QRectF box({}, field.Quarters % 2 == 0 ? size : size.transposed());
    painter.save();
    painter.translate(field.Box.center());
    painter.scale(1, -1);
    painter.rotate(-90 * field.Quarters);
    painter.translate(-box.center());
    Paint(painter, field, font, box);
    painter.restore();
}

}

void PaintFormText(QPainter& painter, const TPdfFormText& field) {
    PaintInPlace(painter, field, NearestFont(field.Style));
}

std::unique_ptr<IPdfStructure> PaintFormTexts(const QRectF& area, const std::vector<TPdfFormText>& texts) {
    // Sides are rounded up to whole points, so 200.3 becomes 201, and an empty area still gives a
    // page of 1 x 1.
    const auto length = [](double side) { return int(std::ceil(std::clamp(side, 1.0, 1e6))); };
    std::unique_ptr<IPdfStructure> page = Engine<IPdfStructureEngine>().Create();
    page->InsertPage(0, {length(area.width()), length(area.height())});
    TPXPDFBuilder builder(*page, 0, {});
    builder.AddDrawing([&](QPainter& painter) {
        // In user space `bottom()` is the highest y, which belongs at the top of the page. For an
        // area from y 100 to 400, y 400 goes to 0 and y 100 to 300.
        painter.translate(-area.left(), area.bottom());
        painter.scale(1, -1);
        std::map<QString, TFont> fonts; // finding one takes longer than painting a field
        for (const TPdfFormText& field : texts) {
            // The name is enough as a key: NearestFont reads nothing else but the colour, and
            // Paint takes that from each field itself.
            const auto [font, isNew] = fonts.try_emplace(field.Style.FontName);
            if (isNew)
                font->second = NearestFont(field.Style);
            PaintInPlace(painter, field, font->second);
        }
    });
    builder.FinishPage();
    return page;
}

}
