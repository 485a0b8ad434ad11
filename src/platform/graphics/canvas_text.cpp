// The text of a canvas.
#include <cmath>

#include <QFontMetricsF>

#include "platform/graphics/canvas.h"
#include "platform/graphics/text_layout.h"

namespace pixolan {

namespace {

const QString Ellipsis = QStringLiteral("...");

// Rounds up, as a text 12.1 pixels wide touches 13.
TSize Ceiled(QSizeF size) {
    return {int(std::ceil(size.width())), int(std::ceil(size.height()))};
}

// Draws the layout that was measured, as a text that doesn't fit its own box would be cut.
void Write(TPainting& painting, const TFont& font, const TTextLayout& layout, int x, int y) {
    painting->setPen(ToQColor(font.Color()));
    layout.Draw(*painting, QPointF(x, y));
}

}

TSize TCanvas::TextExtent(const QString& text) const {
    return Ceiled(TTextLayout(text, ToQFont(fFont)).Size());
}

void TCanvas::TextOut(int x, int y, const QString& text) {
    TTextLayout layout(text, ToQFont(fFont));
    TSize size = Ceiled(layout.Size());
    // Rounded outwards, so that partly covered pixels belong to the area.
    TPainting painting(*this, layout.Area(QPointF(x, y)).toAlignedRect());
    // Only a solid brush fills the background; a hatched one leaves it as it is.
    if (fBrush.Style() == bsSolid && fBrush.Color() != clNone)
        painting->fillRect(x, y, size.Width, size.Height, ToQColor(fBrush.Color()));
    Write(painting, fFont, layout, x, y);
    fPenPos = {x + size.Width, y};
}

void TCanvas::TextRect(const TRect& clip, int x, int y, const QString& text) {
    if (clip.IsEmpty())
        return;
    TPainting painting(*this, clip.ToQt());
    if (fBrush.Style() == bsSolid && fBrush.Color() != clNone)
        painting->fillRect(clip.ToQt(), ToQColor(fBrush.Color()));
    // Narrows the painting's clip; replacing it would let text out of the canvas's own clip.
    painting->setClipRect(clip.ToQt(), Qt::IntersectClip);
    Write(painting, fFont, TTextLayout(text, ToQFont(fFont)), x, y);
}

QString TCanvas::EllipsizedText(const QString& text, int width) const {
    if (TextWidth(text) <= width)
        return text;
    // The longest start that fits, found by halving; a surrogate pair stays whole.
    qsizetype fits = 0;
    qsizetype tooLong = text.size();
    // `fits` characters fit together with the dots, `tooLong` don't. If 6 of 10 fit, the middles
    // are 5, 7 and 6, and the loop ends with 6 and 7.
    while (fits + 1 < tooLong) {
        qsizetype middle = (fits + tooLong) / 2;
        (TextWidth(text.left(middle) + Ellipsis) <= width ? fits : tooLong) = middle;
    }
    if (fits > 0 && text.at(fits - 1).isHighSurrogate())
        --fits;
    // If not even one character fits, the dots are returned alone, though they may be wider than
    // `width`.
    return text.left(fits) + Ellipsis;
}

}
