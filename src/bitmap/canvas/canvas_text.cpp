// Text: measured and drawn from one layout.
#include <cmath>
#include <limits>

#include "bitmap/canvas/smooth_painting.h"
#include "bitmap/canvas/text_align.h"
#include "platform/graphics/text_layout.h"

namespace pixolan {

namespace {

// The pen width with which a text without outline is measured when its letters are drawn as a path.
constexpr int InvisiblePen = 8;

// Every other hint counts as smooth, including the system default.
bool IsSmooth(TPXTextRenderingHintMode hint) {
    return hint != pxtrTextRenderingHintSingleBitPerPixel &&
           hint != pxtrTextRenderingHintSingleBitPerPixelGridFit;
}

int OutlineWidth(const TPXCanvasTextStyling& styling) {
    return styling.BorderColor == clNone ? 0 : std::max(styling.BorderWidth(), 0);
}

// The right and bottom edges belong to the box, so a rectangle whose Width() is 99 gives 100.
QSizeF Inclusive(const TRect& r) {
    return QSizeF(r.Width() + 1, r.Height() + 1);
}

// Returns the upright rectangle around a turned block, in whole pixels: 100 x 20 at 30 degrees
// covers 97 x 67, since 100 * 0.866 + 20 * 0.5 = 96.6 and 100 * 0.5 + 20 * 0.866 = 67.3.
QSizeF Rotated(QSizeF size, int angle) {
    double a = angle * M_PI / 180, cosine = std::abs(std::cos(a)), sine = std::abs(std::sin(a));
    return QSizeF(std::nearbyint(size.width() * cosine + size.height() * sine),
                  std::nearbyint(size.width() * sine + size.height() * cosine));
}

// Returns 0 for a box without width: lines may then have any length.
double LineWidth(double boxWidth, double padding) {
    // The lower limit of 1 matters: in a box narrower than its padding the result would otherwise
    // reach 0, which stands for unlimited lines.
    return boxWidth > 0 ? std::max(boxWidth - 2 * padding, 1.0) : 0;
}

QSizeF ToQt(TSize size) {
    return QSizeF(size.Width, size.Height);
}

}

QFont TPXCanvas::TextFont() const {
    return ToQFont(fCanvas.Font(), IsSmooth(fTextRendering));
}

// Styled letters are drawn as a path.
bool TPXCanvas::IsTextStyled() const {
    return fTextStyling.IsStyled();
}

// A font of 24 pixels gets 4 on each side. Measuring, wrapping and drawing all take the padding
// from here, so that their line breaks agree.
double TPXCanvas::TextPadding() const {
    return fTypographicDrawText ? 0 : TextFont().pixelSize() / 6.0;
}

TSize TPXCanvas::MeasureTextCore(const QString& text, const QSizeF& box) {
    QString measured = text == QLatin1String(" ") && !IsTextStyled() ? QStringLiteral("-") : text;
    const double padding = TextPadding();
    QSizeF size =
        TTextLayout(measured, TextFont(), LineWidth(box.width(), padding), TTextAlign::Near, box.height())
            .Size();
    if (size.isEmpty())
        return {};
    size.rwidth() += 2 * padding;
    // A styled text grows by a whole pen width in both directions, half for each side: an outline
    // of 3 adds 3, and a gradient without outline adds 8.
    int pen = !IsTextStyled()                  ? 0
              : OutlineWidth(fTextStyling) > 0 ? OutlineWidth(fTextStyling)
                                               : InvisiblePen;
    return {int(std::ceil(size.width())) + pen, int(std::ceil(size.height())) + pen};
}

void TPXCanvas::DrawTextCore(const QString& text, const QRectF& box, TPXAlignment alignment) {
    if (text.isEmpty())
        return;
    // Even a box that is too low shows the first line.
    QFont font = TextFont();
    // A height of 0 sets no limit, so it must not be raised to the height of a line.
    double height = box.height() <= 0 ? 0 : std::max(box.height(), QFontMetricsF(font).height());
    const double padding = TextPadding();
    TTextLayout layout(text, font, LineWidth(box.width(), padding), ToTextAlign(alignment), height);
    // Without a box, centred text lies around its position and right-aligned text ends there.
    const double indent = box.width() > 0 || ToTextAlign(alignment) == TTextAlign::Near ? padding
                          : alignment == pxjRight                                       ? -padding
                                                                                        : 0;
    const QPointF corner = box.topLeft() + QPointF(indent, 0);
    TColor color = fCanvas.Font().Color();
    if (!IsTextStyled()) {
        // Only unstyled text can stop here; styled text without a colour may still have an outline
        // or a gradient.
        if (color == clNone)
            return;
        TSmoothPainting painting(*this, layout.Area(corner));
        painting.UsePixelCorners();
        painting->setPen(ToQColor(color, fFontTransparency));
        layout.Draw(*painting, corner);
        return;
    }

    int outline = OutlineWidth(fTextStyling);
    // Half of the outline lies outside the letters, so they move inwards by that much. The integer
    // division keeps the start on whole pixels: an outline of 3 moves it by 1.
    const QPointF start = corner + QPointF(outline / 2, outline / 2);
    QPainterPath path = layout.Outline(start);
    // With the default odd-even rule, overlapping parts of letters would become holes.
    path.setFillRule(Qt::WindingFill);
    // The painting's area allows for the canvas's own pen, not for this outline, so the room for
    // its mitred corners is added here.
    double spikes = 5 * outline;
    QRectF touched = path.boundingRect().adjusted(-spikes, -spikes, spikes, spikes);
    // Pictures aren't part of the path, so its bounds don't cover them.
    if (layout.HasPictures())
        touched |= layout.Area(start);
    TSmoothPainting painting(*this, touched);
    painting.UsePixelCorners();
    // The constructor chose antialiasing by the smoothing mode of figures; for letters the text
    // rendering hint decides.
    painting->setRenderHint(QPainter::Antialiasing, IsSmooth(fTextRendering));
    if (outline > 0) {
        TPXPen pen;
        pen.SetColor(fTextStyling.BorderColor);
        pen.SetWidth(float(outline));
        pen.SetLineJoin(fTextStyling.BorderLineJoin);
        // The outline is stroked before the letters are filled, so an opaque filling covers its
        // inner half and the letters keep their full weight.
        painting->strokePath(path, pen.ToQPen());
    }
    layout.DrawPictures(*painting, start);
    if (fTextStyling.FillGradient == gpgNone && color == clNone)
        return;
    TPXBrush brush;
    brush.SetColor(color);
    brush.SetTransparency(fTextStyling.FillTransparency1);
    if (fTextStyling.FillGradient != gpgNone) {
        // The gradient spans the letters and half a pen on each side: 2 for an outline of 4, and 4
        // without outline, in step with the size that MeasureTextCore reports.
        double margin = (outline > 0 ? outline : InvisiblePen) / 2.0;
        QRect area = path.boundingRect().adjusted(-margin, -margin, margin, margin).toAlignedRect();
        brush.SetBackColor(fTextStyling.FillColor2);
        brush.SetBackTransparency(fTextStyling.FillTransparency2);
        brush.SetGradient(fTextStyling.FillGradient, Bounds(area.x(), area.y(), area.width(), area.height()));
    }
    painting->fillPath(path, brush.ToQBrush());
}

QString TPXCanvas::WrapText(const QString& text, TSize room, int angle) {
    const QFont font = TextFont();
    const double padding = TextPadding();
    const auto layOut = [&](double width, double height) {
        return TTextLayout(text, font, LineWidth(width, padding), TTextAlign::Near, height);
    };
    const QSizeF box(room.Width + 1, room.Height + 1);
    // At 90 or 270 degrees the lines run along the height of the box, so its sides change places.
    // No search is needed at right angles.
    if (angle % 90 == 0)
        return (angle % 180 == 0 ? layOut(box.width(), box.height()) : layOut(box.height(), box.width()))
            .Lines();

    // Finds the longest lines whose turned block fits, or else the lines that stick out least.
    constexpr double shorter = 0.92;
    QString best;
    double leastExcess = std::numeric_limits<double>::infinity();
    const double shortest = font.pixelSize() + 2 * padding;
    // Starts at the diagonal of the box and shortens the lines by 8% a step: room for 100 x 100
    // gives about 142.8, 131.4, 120.9. It ends once a block fits, or when a line has no more room
    // than one font size.
    for (double width = std::hypot(box.width(), box.height()); leastExcess > 1 && width > shortest;
         width *= shorter) {
        // No height is passed, so that the whole text is laid out and its real excess is known.
        const TTextLayout layout = layOut(width, 0);
        const QSizeF turned = Rotated(layout.Size() + QSizeF(2 * padding, 0), angle);
        // At most 1 means that the turned block fits in both directions; 1.2 means that it sticks
        // out by a fifth in the worse one.
        const double excess = std::max(turned.width() / box.width(), turned.height() / box.height());
        if (excess < leastExcess) {
            leastExcess = excess;
            best = layout.Lines();
        }
    }
    return best;
}

// `corner` is the top left of the upright rectangle around the turned and scaled block, not of the
// first line. Without GDI+, angle and alignment have no effect.
void TPXCanvas::DrawTextLines(const QString& lines, TPoint corner, int angle, TPXAlignment alignment,
                              double scale) {
    if (!fUseGDIPlus) {
        DrawPlainLines(lines, corner, scale);
        return;
    }
    // Measured without a box, so the given lines aren't wrapped again.
    const QSizeF size = ToQt(MeasureText(lines));
    if (angle == 0 && scale == 1) {
        DrawTextCore(lines, QRectF(QPointF(corner.X, corner.Y), size), alignment);
        return;
    }
    const QSizeF covered = angle == 0 ? size * scale : Rotated(size * scale, angle);
    const QTransform transform = fTransform;
    // Qt applies the last of these calls first: the block, centred on the origin, is scaled,
    // turned, and then moved to the middle of the area it covers.
    fTransform.translate(corner.X + covered.width() / 2, corner.Y + covered.height() / 2);
    fTransform.rotate(angle);
    fTransform.scale(scale, scale);
    DrawTextCore(lines, QRectF(QPointF(-size.width() / 2, -size.height() / 2), size), alignment);
    fTransform = transform;
}

void TPXCanvas::DrawText(const QString& text, const TRect& boundingRect, TPXAlignment alignment) {
    if (fUseGDIPlus)
        DrawTextCore(text, QRectF(QPointF(boundingRect.Left, boundingRect.Top), Inclusive(boundingRect)),
                     alignment);
    else
        GDITextRect(boundingRect, boundingRect.Left, boundingRect.Top, text, true);
}

void TPXCanvas::DrawText(const QString& text, const TRect& boundingRect, int angle, TPXAlignment alignment) {
    if (!fUseGDIPlus || angle == 0) {
        DrawText(text, boundingRect, alignment);
        return;
    }
    const std::optional<QRegion> clip = fClip;
    SetClipRect(boundingRect);
    // SetClipRect has replaced the caller's clip, so the overlap is made here; otherwise text
    // could appear outside the caller's clip.
    if (clip)
        fClip = *fClip & *clip;
    // The plain width and height are passed because WrapText adds the inclusive pixel itself.
    DrawTextLines(WrapText(text, {boundingRect.Width(), boundingRect.Height()}, angle),
                  {boundingRect.Left, boundingRect.Top}, angle, alignment);
    fClip = clip;
}

void TPXCanvas::DrawText(const QString& text, int x, int y, int angle, TPXAlignment alignment) {
    if (!fUseGDIPlus)
        GDITextOut(x, y, text);
    else if (angle != 0)
        DrawTextLines(text, {x, y}, angle, alignment);
    else // a gradient spans the text, so the text needs a box; otherwise it has none
        DrawTextCore(text,
                     QRectF(QPointF(x, y),
                            fTextStyling.FillGradient != gpgNone ? ToQt(MeasureText(text)) : QSizeF(0, 0)),
                     alignment);
}

// The text's box begins at x, y and ends at the rectangle's right and bottom edges; Left and Top
// aren't used.
void TPXCanvas::TextRect(const TRect& rect, int x, int y, const QString& text) {
    DrawText(text, TRect{x, y, rect.Right, rect.Bottom}, pxjLeft);
}

TSize TPXCanvas::MeasureText(const QString& text, int angle) {
    TSize size = MeasureTextCore(text, QSizeF(0, 0));
    if (angle % 180 == 0)
        return size;
    QSizeF turned = Rotated(ToQt(size), angle);
    return {int(turned.width()), int(turned.height())};
}

// The wrapped lines are measured as a text without a box, just as DrawTextLines measures them
// before drawing.
TSize TPXCanvas::MeasureText(const QString& text, const TRect& boundingRect, int angle) {
    return MeasureText(WrapText(text, {boundingRect.Width(), boundingRect.Height()}, angle));
}

TSize TPXCanvas::TextExtent(const QString& text) {
    return fUseGDIPlus ? MeasureText(text) : GDITextExtent(text);
}

void TPXCanvas::GDITextRect(const TRect& rect, int x, int y, const QString& text, bool opaque) {
    TBrush brush = fCanvas.Brush();
    // With a clear brush no background is painted behind the text. The caller's brush is put back
    // afterwards in either case.
    if (!opaque)
        fCanvas.Brush().SetStyle(bsClear);
    fCanvas.TextRect(rect, x, y, text);
    fCanvas.Brush() = brush;
}

// Draws the text upright, and without a background.
void TPXCanvas::DrawPlainLines(const QString& lines, TPoint corner, double scale) {
    const TFont font = fCanvas.Font();
    const TBrush brush = fCanvas.Brush();
    fCanvas.Font().SetHeight(RoundCoordinate(font.Height() * scale));
    fCanvas.Brush().SetStyle(bsClear);
    // Measured after the font is scaled, so the line distance follows the scale. Empty lines
    // advance by it too.
    const int lineHeight = fCanvas.TextHeight(QStringLiteral("X"));
    for (const QString& line : lines.split(u'\n')) {
        fCanvas.TextOut(corner.X, corner.Y, line);
        corner.Y += lineHeight;
    }
    fCanvas.Font() = font;
    fCanvas.Brush() = brush;
}

void WarmUpCanvasText(TCanvas& canvas) {
    try {
        // The temporary canvas is destroyed at the end of this statement, which restores the state
        // of `canvas`.
        TPXCanvas(canvas).TextWidth(QStringLiteral(" "));
    } catch (const std::exception&) {
        // The first real text that is drawn will report the error.
    }
}

}
