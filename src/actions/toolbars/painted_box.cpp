/*
 * Paints the toolbar boxes that show a colour, one text, or a name with a size. A box holds no
 * value: it asks Face at each painting, so update() is enough to show a change. Sizes follow the
 * scale given to the constructor, which also scales the font.
 */
#include "actions/toolbars/painted_box.h"

#include <QPainter>

#include "dialogs/forms/dialog_form.h"

namespace pixolan {

QString ShortenedToFit(QString text, const QFontMetrics& metrics, int room) {
    if (metrics.horizontalAdvance(text) <= room)
        return text;
    // A high surrogate left at the end would be half a character, so it is removed too. If nothing
    // fits, "..." remains alone.
    while (!text.isEmpty() &&
           (text.back().isHighSurrogate() || metrics.horizontalAdvance(text + "...") > room))
        text.chop(1);
    return text + "...";
}

TPaintedBox::TPaintedBox(double scale) : fScale(scale) {
    setAttribute(Qt::WA_Hover);
    UseDialogFont(*this);
    if (scale == 1)
        return;
    QFont scaled = font();
    scaled.setPixelSize(std::max(qRound(fontInfo().pixelSize() * scale), 1));
    setFont(scaled);
}

void TPaintedBox::paintEvent(QPaintEvent*) {
    const TBoxFace face = Face();
    const int w = width(), h = height(), textHeight = fontMetrics().height();
    QPainter painter(this);
    const QColor frame = palette().color(underMouse() && isEnabled() ? QPalette::Highlight : QPalette::Dark);
    // Paints a field whose right and bottom edges are exclusive, and returns its area.
    const auto field = [&](int left, int top, int right, const QBrush& fill) {
        painter.setPen(QPen(frame, std::max(qRound(fScale), 1), Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin));
        painter.setBrush(fill);
        const QRect box(left, top, right - left, h - 2 * top);
        painter.drawRect(box.adjusted(0, 0, -1, -1));
        painter.setPen(palette().color(QPalette::WindowText));
        return box;
    };
    // Makes a field two lines of text high if there is room: at height 40 and text height 14, the
    // margin is 6 and the field 28.
    const int margin = std::max(4, (h - 2 * textHeight) / 2);
    if (face.Kind == TBoxFace::Swatch) {
        // Square in a tall box: at 30 by 40, top is 10 and the swatch 20 by 20.
        field(5, (h - std::min(w - 10, h)) / 2, w - 5,
              face.Color == clNone ? QBrush() : ToQColor(face.Color));
    } else if (face.Kind == TBoxFace::OneText) {
        painter.drawText(field(2, margin, w - 5, {}), Qt::AlignCenter | Qt::TextDontClip, face.Text);
    } else if (face.Kind == TBoxFace::TwoTexts) {
        // At width 160 and scale 1, the name's field spans 2 to 127 and the size's 130 to 158.
        const int split = w - qRound(30 * fScale);
        painter.drawText(field(2, margin, split - 3, {}).adjusted(4, 0, 0, 0), Qt::AlignVCenter,
                         ShortenedToFit(face.Text, fontMetrics(), split - 12));
        painter.drawText(field(split, margin, w - 2, {}), Qt::AlignCenter, face.Size);
    }
}

}
