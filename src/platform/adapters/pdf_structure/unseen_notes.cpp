/*
 * Turns annotations that lack a normal appearance into data from which they can be drawn.
 * IsUnseenNote picks them by kind, appearance and flags. UnseenNote then reads points, colours and
 * line style, and takes a separate path for text boxes, as their keys mean other things.
 */
#include "platform/adapters/pdf_structure/unseen_notes.h"

#include <algorithm>

#include <qpdf/QPDFAnnotationObjectHelper.hh>

namespace pixolan {

namespace {

// Pairs each x with the y after it. A last number without a partner is dropped, so five numbers
// give two points.
QPolygonF PointsOf(const TObject& array) {
    const std::vector<TObject> numbers = Items(array);
    QPolygonF points;
    for (size_t i = 1; i < numbers.size(); i += 2)
        points << QPointF(NumberOf(numbers[i - 1]), NumberOf(numbers[i]));
    return points;
}

TPdfFormText FreeText(const TObject& annotation, const TPdfAnnotationData& data) {
    // The line of a callout lies between the outer and the inner box.
    std::vector<TObject> inset = Items(Key(annotation, "/RD"));
    inset.resize(4, TObject::newNull());
    const double alignment = NumberOf(Key(annotation, "/Q"));
    // /RD lists left, top, right and bottom, but y grows upwards here, so the box's top() is its
    // lower edge and takes the fourth number. With /RD [0 10 0 5], a box from y 100 to 200 shrinks
    // to 105 to 190.
    return {.Text = data.Text,
            .Box = data.Box.adjusted(NumberOf(inset[0]), NumberOf(inset[3]), -NumberOf(inset[2]),
                                     -NumberOf(inset[1])),
            .Quarters = QuartersOf(Key(annotation, "/Rotate")),
            .Style = data.Style,
            .Alignment = alignment == 1   ? Qt::AlignHCenter
                         : alignment == 2 ? Qt::AlignRight
                                          : Qt::AlignLeft,
            .IsMultiline = true,
            .BackColor = ColorOf(Key(annotation, "/C")),
            .LineColor = data.Style.Color,
            .LineWidth = LineWidthOf(annotation)};
}

}

bool IsUnseenNote(const TObject& annotation) {
    const QByteArrayList kinds{"/FreeText", "/Line", "/Polygon", "/PolyLine"};
    return kinds.contains(NameOf(Key(annotation, "/Subtype"))) &&
           Key(Key(annotation, "/AP"), "/N").isNull() &&
           !(QPDFAnnotationObjectHelper(annotation).getFlags() & (an_hidden | an_no_view));
}

TPdfUnseenNote UnseenNote(const TObject& annotation, const TPdfAnnotationData& data) {
    TPdfUnseenNote note;
    TObject color = Key(annotation, "/C"), opacity = Key(annotation, "/CA"), ends = Key(annotation, "/LE");
    // In a text box, /C is the background and the frame has the text's colour. For the other
    // kinds, /C colours the line and /IC the inside.
    if (data.Subtype == "/FreeText") {
        note.Text = FreeText(annotation, data);
        note.Line = PointsOf(Key(annotation, "/CL"));
        note.BackColor = note.Text.BackColor;
        note.LineColor = note.Text.LineColor;
    } else {
        note.BackColor = ColorOf(Key(annotation, "/IC"));
        note.LineColor = color.isNull() ? qRgb(0, 0, 0) : ColorOf(color);
        note.Line = PointsOf(Key(annotation, data.Subtype == "/Line" ? "/L" : "/Vertices"));
        note.IsClosed = data.Subtype == "/Polygon";
    }
    note.LineWidth = LineWidthOf(annotation);
    note.IsDashed = NameOf(Key(Key(annotation, "/BS"), "/S")) == "/D";
    // /LE can be an array with a name for each end, or a single name, which then counts for the
    // start only.
    note.StartShape = NameOf(ends.isArray() ? ends.getArrayItem(0) : ends);
    note.EndShape = ends.isArray() ? NameOf(ends.getArrayItem(1)) : QByteArray();
    note.Opacity = opacity.isNull() ? 1 : std::clamp(NumberOf(opacity), 0.0, 1.0);
    return note;
}

// The width in /BS goes before the third number of /Border: [0 0 3] gives 3 only if /BS has no /W.
// Without either, the width is 1.
double LineWidthOf(const TObject& annotation) {
    const std::vector<TObject> border = Items(Key(annotation, "/Border"));
    TObject width = Key(Key(annotation, "/BS"), "/W");
    if (width.isNull() && border.size() > 2)
        width = border[2];
    return width.isNull() ? 1 : NumberOf(width);
}

}
