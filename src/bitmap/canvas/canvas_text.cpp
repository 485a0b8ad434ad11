// Text: measured and drawn from one layout.
#include <cmath>

#include "bitmap/canvas/smooth_painting.h"
#include "bitmap/canvas/text_align.h"
#include "platform/graphics/text_layout.h"

namespace pixolan {

namespace {

// What a text without outline is measured with when its letters are drawn as a path.
constexpr int kInvisiblePen = 8;

bool IsSmooth(TPXTextRenderingHintMode hint) {
    return hint != pxtrTextRenderingHintSingleBitPerPixel &&
           hint != pxtrTextRenderingHintSingleBitPerPixelGridFit;
}

int OutlineWidth(const TPXCanvasTextStyling& styling) {
    return styling.BorderColor == clNone ? 0 : std::max(styling.BorderWidth(), 0);
}

QSizeF Inclusive(const TRect& r) {
    return QSizeF(r.Width() + 1, r.Height() + 1);
}

QSizeF Rotated(QSizeF size, int angle) {
    double a = angle * M_PI / 180, cosine = std::abs(std::cos(a)), sine = std::abs(std::sin(a));
    return QSizeF(std::nearbyint(size.width() * cosine + size.height() * sine),
                  std::nearbyint(size.width() * sine + size.height() * cosine));
}

// 0 stays 0: lines of any length.
double LineWidth(double boxWidth, double padding) {
    return boxWidth > 0 ? std::max(boxWidth - 2 * padding, 1.0) : 0;
}

QSizeF ToQt(TSize size) {
    return QSizeF(size.Width, size.Height);
}

}

QFont TPXCanvas::TextFont() const {
    return ToQFont(fCanvas.Font(), IsSmooth(fTextRendering));
}

// Then the letters are drawn as a path.
bool TPXCanvas::IsTextStyled() const {
    return OutlineWidth(fTextStyling) > 0 || fTextStyling.FillGradient != gpgNone ||
           fTextStyling.FillTransparency1 < 255;
}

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
    int pen = !IsTextStyled()                  ? 0
              : OutlineWidth(fTextStyling) > 0 ? OutlineWidth(fTextStyling)
                                               : kInvisiblePen;
    return {int(std::ceil(size.width())) + pen, int(std::ceil(size.height())) + pen};
}

void TPXCanvas::DrawTextCore(const QString& text, const QRectF& box, TPXAlignment alignment) {
    if (text.isEmpty())
        return;
    // The first line is drawn in the lowest box, too.
    QFont font = TextFont();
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
        if (color == clNone)
            return;
        TSmoothPainting painting(*this, layout.Area(corner));
        painting.UsePixelCorners();
        painting->setPen(ToQColor(color, fFontTransparency));
        layout.Draw(*painting, corner);
        return;
    }

    int outline = OutlineWidth(fTextStyling);
    QPainterPath path = layout.Outline(corner + QPointF(outline / 2, outline / 2));
    path.setFillRule(Qt::WindingFill);
    double spikes = 5 * outline;
    TSmoothPainting painting(*this, path.boundingRect().adjusted(-spikes, -spikes, spikes, spikes));
    painting.UsePixelCorners();
    painting->setRenderHint(QPainter::Antialiasing, IsSmooth(fTextRendering));
    if (outline > 0) {
        TPXPen pen;
        pen.SetColor(fTextStyling.BorderColor);
        pen.SetWidth(float(outline));
        pen.SetLineJoin(fTextStyling.BorderLineJoin);
        painting->strokePath(path, pen.ToQPen());
    }
    if (fTextStyling.FillGradient == gpgNone && color == clNone)
        return;
    TPXBrush brush;
    brush.SetColor(color);
    brush.SetTransparency(fTextStyling.FillTransparency1);
    if (fTextStyling.FillGradient != gpgNone) {
        double margin = (outline > 0 ? outline : kInvisiblePen) / 2.0;
        QRect area = path.boundingRect().adjusted(-margin, -margin, margin, margin).toAlignedRect();
        brush.SetBackColor(fTextStyling.FillColor2);
        brush.SetBackTransparency(fTextStyling.FillTransparency2);
        brush.SetGradient(fTextStyling.FillGradient, Bounds(area.x(), area.y(), area.width(), area.height()));
    }
    painting->fillPath(path, brush.ToQBrush());
}

void TPXCanvas::DrawTextAngled(const QString& text, const QRectF& box, TPXAlignment alignment, int angle,
                               bool retry) {
    if (angle == 0) {
        DrawTextCore(text, box, alignment);
        return;
    }
    QTransform oldTransform = fTransform;
    std::optional<QRegion> oldClip = fClip;
    SetClipRect(
        Bounds(int(box.x()), int(box.y()), int(std::ceil(box.width())), int(std::ceil(box.height()))));
    QSizeF turned = Rotated(box.size(), angle);
    QSizeF size = ToQt(MeasureTextCore(text, turned));
    if (retry && size.isEmpty())
        size = ToQt(MeasureTextCore(text, turned * 2));
    QSizeF covered = Rotated(size, angle);
    fTransform.translate(box.x() + int(covered.width()) / 2, box.y() + int(covered.height()) / 2);
    fTransform.rotate(angle);
    bool hasBox = box.width() >= 1 && box.height() >= 1;
    QPointF corner(-(int(size.width()) / 2), -(int(size.height()) / 2));
    DrawTextCore(text, QRectF(corner, hasBox ? size : QSizeF(0, 0)), alignment);
    fTransform = oldTransform;
    fClip = oldClip;
}

void TPXCanvas::DrawText(const QString& text, const TRect& boundingRect, TPXAlignment alignment) {
    if (fUseGDIPlus)
        DrawTextCore(text, QRectF(QPointF(boundingRect.Left, boundingRect.Top), Inclusive(boundingRect)),
                     alignment);
    else
        GDITextRect(boundingRect, boundingRect.Left, boundingRect.Top, text, true);
}

void TPXCanvas::DrawText(const QString& text, const TRect& boundingRect, int angle, TPXAlignment alignment) {
    if (fUseGDIPlus)
        DrawTextAngled(text, QRectF(QPointF(boundingRect.Left, boundingRect.Top), Inclusive(boundingRect)),
                       alignment, angle, false);
    else
        GDITextRect(boundingRect, boundingRect.Left, boundingRect.Top, text, true);
}

void TPXCanvas::DrawText(const QString& text, int x, int y, int angle, TPXAlignment alignment) {
    if (!fUseGDIPlus) {
        GDITextOut(x, y, text);
        return;
    }
    // A gradient spans the text, so the text needs a box; otherwise it has none.
    QSizeF size(0, 0);
    if (angle != 0 || fTextStyling.FillGradient != gpgNone)
        size = ToQt(MeasureText(text, angle));
    DrawTextAngled(text, QRectF(QPointF(x, y), size), alignment, angle, true);
}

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

TSize TPXCanvas::MeasureText(const QString& text, const TRect& boundingRect, int angle) {
    QSizeF box = Inclusive(boundingRect);
    return MeasureTextCore(text, angle % 180 == 0 ? box : Rotated(box, angle));
}

TSize TPXCanvas::TextExtent(const QString& text) {
    return fUseGDIPlus ? MeasureText(text) : GDITextExtent(text);
}

void TPXCanvas::GDITextRect(const TRect& rect, int x, int y, const QString& text, bool opaque) {
    TBrush brush = fCanvas.Brush();
    if (!opaque)
        fCanvas.Brush().SetStyle(bsClear);
    fCanvas.TextRect(rect, x, y, text);
    fCanvas.Brush() = brush;
}

void WarmUpCanvasText(TCanvas& canvas) {
    try {
        TPXCanvas(canvas).TextWidth(QStringLiteral(" "));
    } catch (const std::exception&) {
        // Whoever draws the first real text hears of it.
    }
}

}
