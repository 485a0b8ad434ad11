// Lines, rectangles and ellipses.
#include <algorithm>
#include <cmath>

#include "bitmap/canvas/smooth_painting.h"
#include "foundation/geometry/rectangles.h"

namespace pixolan {

namespace {

// Returns what a rectangle covers: one pixel less than its edges say.
QRectF Covered(const TRect& r) {
    // A rectangle from 2 to 12 gives a width of 9. One that is a single pixel wide gives 0, which
    // FillRect treats as empty.
    return QRectF(r.Left, r.Top, r.Width() - 1, r.Height() - 1);
}

// An ellipse that is smaller than the pen's width would vanish, so its box grows.
QRectF EllipseBox(const TDRect& rect, double penWidth) {
    // With a pen of width 1 the box only loses the last pixel, as in Covered. Otherwise a side
    // that is no longer than half the pen's width plus one is stretched.
    double x1 = rect.Left, y1 = rect.Top, x2 = rect.Right, y2 = rect.Bottom;
    if (penWidth != 1) {
        // Halves go to the even number in the default rounding mode, so pens of width 3 and 5 both
        // give 2.
        double h = std::nearbyint(penWidth / 2);
        auto widen = [h](double& from, double& to) {
            if (from > to)
                from += h;
            // With a pen of width 4, h is 2, and a side from 10 to 11 has its end moved to 12. The
            // check after widen then moves the start to 8, so the box is 3 wide. A side from 0 to
            // 100 stays as it is.
            if (to >= from && h >= to - from - 1)
                to = from + h;
            if (from > to && h >= from - to - 1)
                to = from - h;
        };
        widen(x1, x2);
        widen(y1, y2);
        if (x1 == x2 - h)
            x1 -= h;
        if (y1 == y2 - h)
            y1 -= h;
        if (x2 == x1) {
            x1 -= h + 1;
            y2 -= h + 1;
        }
        if (y2 == y1) {
            y1 -= h + 1;
            y2 -= h + 1;
        }
        if (x1 > x2) {
            x1 -= h;
            x2 -= h - 1;
        }
    }
    return QRectF(x1, y1, x2 - x1 - 1, y2 - y1 - 1);
}

// Ellipses keep their fractions, while rectangles are brought to whole pixels first.
void DrawOne(TPXCanvas& canvas, const TDRect& box, bool ellipse) {
    if (ellipse)
        canvas.Ellipse(box);
    else
        canvas.Rectangle(box.ToRect());
}

// clNone and a width of -1 keep the pen's present colour and width, while 0 is set like any other
// width. The brush style is set in any case. Nothing is put back afterwards, so the canvas keeps
// these settings after the batch.
void PrepareBatch(TPXCanvas& canvas, TColor lineColor, int lineWidth, TBrushStyle brushStyle) {
    canvas.Brush().SetStyle(brushStyle);
    if (lineColor != clNone)
        canvas.Pen().SetColor(lineColor);
    if (lineWidth > -1)
        canvas.Pen().SetWidth(float(lineWidth));
}

}

void TPXCanvas::LineTo(int x, int y) {
    if (fUseGDIPlus) {
        // DrawLine does not move the pen position, so it is set afterwards; the next LineTo starts
        // from there.
        DrawLine(fPenPos.X, fPenPos.Y, x, y);
        SetPenPos({x, y});
    } else {
        fCanvas.LineTo(x, y);
        // The plain canvas has moved its own pen already; this only keeps the copy in step, in
        // case the mode changes before the next line.
        fPenPos = {x, y};
    }
}

void TPXCanvas::DrawLine(double x1, double y1, double x2, double y2) {
    if (!fUseGDIPlus) {
        // A polygon of two points runs there and back, so the line includes both of its ends. The
        // casts cut fractions off towards zero: 2.9 becomes 2.
        fCanvas.Polygon(std::array{TPoint{int(x1), int(y1)}, TPoint{int(x2), int(y2)}});
        return;
    }
    if (!fPen.IsVisible())
        return;
    TSmoothPainting painting(*this, QRectF(QPointF(x1, y1), QPointF(x2, y2)));
    QPainterPath line({x1, y1});
    line.lineTo(x2, y2);
    fPen.Stroke(*painting, line);
}

// A TRect here is a line from its left top to its right bottom and not an area, so it may run in
// any direction. clNone, a negative width and pxgpSolid leave the pen's own setting alone;
// anything else stays set after the call.
void TPXCanvas::DrawLines(std::span<const TRect> lines, TColor lineColor, int lineWidth,
                          TPXGPPenStyle lineStyle) {
    if (lineColor != clNone)
        fPen.SetColor(lineColor);
    if (lineWidth >= 0)
        fPen.SetWidth(float(lineWidth));
    if (lineStyle != pxgpSolid)
        fPen.SetStyle(GPPenStyleToPenStyle(lineStyle));
    for (const TRect& line : lines)
        DrawLine(line.Left, line.Top, line.Right, line.Bottom);
}

void TPXCanvas::FillRect(const TRect& rect) {
    if (!fUseGDIPlus) {
        fCanvas.FillRect(rect);
        return;
    }
    // Ordering comes first, as swapped edges would give a negative size and be taken for an empty
    // area.
    QRectF area = Covered(OrderRect(rect));
    if (!fBrush.IsVisible() || area.isEmpty())
        return;
    TSmoothPainting painting(*this, area);
    painting.UsePixelCorners();
    // The background has to go down before the brush itself, so that it shows through gaps and
    // transparent parts; the other way round it would cover them.
    if (fBrush.BackQBrush().style() != Qt::NoBrush)
        painting->fillRect(area, fBrush.BackQBrush());
    painting->fillRect(area, fBrush.ToQBrush());
}

// Borrows the brush for one fill and restores its colour and style. Transparency is not set here,
// so the brush's own still applies.
void TPXCanvas::FillRect(const TRect& rect, TColor color) {
    TColor oldColor = fBrush.Color();
    TBrushStyle oldStyle = fBrush.Style();
    fBrush.SetColor(color);
    fBrush.SetStyle(bsSolid);
    FillRect(rect);
    fBrush.SetColor(oldColor);
    fBrush.SetStyle(oldStyle);
}

void TPXCanvas::Rectangle(const TRect& rect) {
    if (!fUseGDIPlus) {
        fCanvas.Rectangle(rect);
        return;
    }
    // Fills before the outline is drawn, so that the pen lies on top. FillRect checks the brush
    // itself, so an invisible one still leaves the outline.
    FillRect(rect);
    if (fPen.Width() <= 0 || !fPen.IsVisible())
        return;
    QRectF area = Covered(OrderRect(rect));
    TSmoothPainting painting(*this, area);
    painting->setPen(fPen.ToQPen());
    painting->drawRect(area);
}

void TPXCanvas::RectangleEx(int x1, int y1, int x2, int y2, TColor penColor, int penWidth,
                            int penTransparency, TColor brushColor, int brushTransparency) {
    // With neither line nor filling to draw, this returns before the pen and brush are touched.
    // Otherwise they keep the values set below.
    if ((penWidth <= 0 || penColor == clNone) && brushColor == clNone)
        return;
    if (penColor != clNone)
        fPen.SetColor(penColor);
    fPen.SetStyle(penColor == clNone ? psClear : psSolid);
    fPen.SetWidth(float(penWidth));
    fPen.SetTransparency(penTransparency);
    if (brushColor != clNone)
        fBrush.SetColor(brushColor);
    fBrush.SetStyle(brushColor == clNone ? bsClear : bsSolid);
    fBrush.SetTransparency(brushTransparency);
    Rectangle(x1, y1, x2, y2);
}

void TPXCanvas::RoundRect(int x1, int y1, int x2, int y2, int cornerWidth, int cornerHeight) {
    TRect rect{x1, y1, x2, y2};
    if (!fUseGDIPlus) {
        fCanvas.RoundRect(rect, cornerWidth, cornerHeight);
        return;
    }
    // The corner sizes are full diameters of the corner ellipse, so the edges must be in order
    // before they are compared with width and height.
    rect = OrderRect(rect);
    int width = rect.Width(), height = rect.Height();
    // The rectangle covers a pixel less. Wider corners would overlap, and leave a tip where they meet.
    cornerWidth = std::min(cornerWidth, width - 1);
    cornerHeight = std::min(cornerHeight, height - 1);
    // A side of one pixel leaves no room for a corner, as its limit is then 0.
    if (cornerWidth <= 0 || cornerHeight <= 0) {
        Rectangle(rect);
        return;
    }
    QRectF corner(rect.Left, rect.Top, cornerWidth, cornerHeight);
    QPainterPath path;
    path.arcMoveTo(corner, 180);
    // Qt counts angles anticlockwise, so -90 runs clockwise, here from the left side to the top.
    // The later arcTo calls add the straight sides on their own.
    path.arcTo(corner, 180, -90);
    // Corners of the usual size close their outline with the pixel that the others leave out.
    if (cornerWidth == 20 && width > 21) {
        // With a width of 100, the wider corner starts at 78 and ends at 99, where a corner of 10
        // also ends. Without the reduced width it would reach 100.
        corner.setWidth(21);
        --width;
    }
    if (cornerHeight == 20 && height > 21) {
        corner.setHeight(21);
        --height;
    }
    double right = rect.Left + width - cornerWidth - 1, bottom = rect.Top + height - cornerHeight - 1;
    corner.moveTopLeft({right, double(rect.Top)});
    path.arcTo(corner, 90, -90);
    corner.moveTopLeft({right, bottom});
    path.arcTo(corner, 0, -90);
    corner.moveTopLeft({double(rect.Left), bottom});
    path.arcTo(corner, 270, -90);
    path.closeSubpath();
    DrawFigure(path);
}

void TPXCanvas::Ellipse(const TDRect& rect) {
    if (!fUseGDIPlus) {
        fCanvas.Ellipse(rect.ToRect());
        return;
    }
    QPainterPath path;
    path.addEllipse(EllipseBox(rect, fPen.Width()));
    DrawFigure(path);
}

void TPXCanvas::GradientFillRect(const TRect& rect, TPXGDIPlusGradient direction) {
    // The gradient is spread over this rectangle, so it must be set before the fill and cleared
    // after it. A gradient the brush had before is not restored.
    fBrush.SetGradient(direction, rect);
    FillRect(rect);
    fBrush.SetGradient(gpgNone, 0, 0);
}

void TPXCanvas::GradientFillRect(const TRect& rect, TColor fromColor, TColor toColor,
                                 TPXGDIPlusGradient direction) {
    TColor oldColor = fBrush.Color(), oldBackColor = fBrush.BackColor();
    int oldTransparency = fBrush.Transparency(), oldBackTransparency = fBrush.BackTransparency();
    fBrush.SetColor(fromColor);
    fBrush.SetTransparency(255);
    // Without a direction both colours are the same, so the fill is plain. Both are made opaque,
    // and the four saved values return once the fill is done.
    fBrush.SetBackColor(direction == gpgNone ? fromColor : toColor);
    fBrush.SetBackTransparency(255);
    GradientFillRect(rect, direction);
    fBrush.SetColor(oldColor);
    fBrush.SetTransparency(oldTransparency);
    fBrush.SetBackColor(oldBackColor);
    fBrush.SetBackTransparency(oldBackTransparency);
}

// Right and Bottom count as part of the figure, hence the added 1: a rectangle from 2 to 5 is
// drawn with edges 2 and 6. The TPXRectangle overload adds the width to x instead and needs no
// such step.
void TPXCanvas::DrawRects(std::span<const TRect> rects, TColor lineColor, int lineWidth, bool ellipses,
                          TBrushStyle brushStyle) {
    PrepareBatch(*this, lineColor, lineWidth, brushStyle);
    for (const TRect& r : rects)
        DrawOne(*this, TDRect(r.Left, r.Top, r.Right + 1, r.Bottom + 1), ellipses);
}

void TPXCanvas::DrawRects(std::span<const TPXRectangle> rects, TColor lineColor, int lineWidth, bool ellipses,
                          TBrushStyle brushStyle) {
    PrepareBatch(*this, lineColor, lineWidth, brushStyle);
    for (const TPXRectangle& r : rects)
        DrawOne(*this, TDRect(r.x, r.y, r.x + r.width, r.y + r.height), ellipses);
}

void TPXCanvas::DrawRects(std::span<const TPXKeyPoint> points, TColor lineColor, int lineWidth, bool ellipses,
                          TBrushStyle brushStyle) {
    PrepareBatch(*this, lineColor, lineWidth, brushStyle);
    for (const TPXKeyPoint& p : points) {
        // The size is a diameter around the point: size 6 at x = 10 gives edges 7 and 13. The box
        // is brought to whole pixels for ellipses too.
        double half = p.size / 2;
        DrawOne(*this, TRect(TDRect(p.x - half, p.y - half, p.x + half, p.y + half).ToRect()), ellipses);
    }
}

}
