/*
 * Draws the bed scaled into the widget and lets the user move, resize or redraw the frame on it.
 * Mouse positions are converted to the bed's units at once, so the area doesn't depend on the
 * widget's size. A press decides which edges are dragged, moves recompute the area from its state
 * at the press, and the release reports the result.
 */
#include "platform/scanners/scan_preview.h"

#include <QMouseEvent>
#include <QPainter>
#include <QPainterPath>

#include "platform/controls/application.h"

namespace pixolan {

static constexpr double Reach = 6; // pixels from an edge within which it can be gripped
static constexpr Qt::Edges AllEdges = Qt::LeftEdge | Qt::TopEdge | Qt::RightEdge | Qt::BottomEdge;

TScanPreview::TScanPreview(QWidget* parent) : QWidget(parent) {
    setMinimumSize(260, 340);
    // Without tracking, moves would arrive only while a button is held, and the cursor could not
    // show what can be gripped.
    setMouseTracking(true);
}

void TScanPreview::SetBed(QSizeF bed, const QRectF& area) {
    // An empty bed belongs to a scanner without an area to choose, for which the last preview stays.
    if (bed != fBed && !bed.isEmpty())
        fPicture = {};
    fBed = bed;
    fArea = area;
    update();
}

void TScanPreview::SetPicture(const QImage& picture) {
    fPicture = picture;
    update();
}

// Uses one scale for both directions and centres the bed, with a margin of at least Reach so that
// a frame at its edge can still be gripped. A bed of 8 by 10 in 260 by 340 pixels gets the scale
// 31 and starts at 6, 15. The bed must not be empty, as its size is a divisor.
QTransform TScanPreview::BedToWidget() const {
    const double scale =
        std::min((width() - 2 * Reach) / fBed.width(), (height() - 2 * Reach) / fBed.height());
    return {scale, 0, 0, scale, (width() - fBed.width() * scale) / 2, (height() - fBed.height() * scale) / 2};
}

QPointF TScanPreview::OnBed(QPointF position) const {
    const QPointF point = BedToWidget().inverted().map(position);
    // A drag that leaves the bed stops at its edge.
    return {std::clamp(point.x(), 0.0, fBed.width()), std::clamp(point.y(), 0.0, fBed.height())};
}

Qt::Edges TScanPreview::EdgesAt(QPointF position) const {
    const QRectF frame = BedToWidget().mapRect(fArea);
    if (!frame.adjusted(-Reach, -Reach, Reach, Reach).contains(position))
        return {};
    Qt::Edges edges;
    // In a frame too narrow for two zones, right and bottom win over left and top.
    if (position.x() > frame.right() - Reach)
        edges |= Qt::RightEdge;
    else if (position.x() < frame.left() + Reach)
        edges |= Qt::LeftEdge;
    if (position.y() > frame.bottom() - Reach)
        edges |= Qt::BottomEdge;
    else if (position.y() < frame.top() + Reach)
        edges |= Qt::TopEdge;
    // A frame that nearly fills the bed has hardly any room to move, so a press inside it starts a
    // new one instead.
    const bool canMove = fArea.width() * fArea.height() < 0.98 * fBed.width() * fBed.height();
    return !edges && canMove ? AllEdges : edges;
}

void TScanPreview::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.fillRect(rect(), palette().dark());
    if (fBed.isEmpty()) {
        QRectF place({}, QSizeF(fPicture.size()).scaled(size(), Qt::KeepAspectRatio));
        place.moveCenter(QRectF(rect()).center());
        return painter.drawImage(place, fPicture);
    }
    const QRectF bed = BedToWidget().mapRect(QRectF({}, fBed));
    const QRectF frame = BedToWidget().mapRect(fArea);
    painter.fillRect(bed, Qt::white);
    painter.drawImage(bed, fPicture);
    // The path's default odd-even rule leaves out what both rectangles cover, so only the bed
    // outside the frame is darkened.
    QPainterPath outside;
    outside.addRect(bed);
    outside.addRect(frame);
    painter.fillPath(outside, QColor(0, 0, 0, 70));
    painter.setPen(QPen(palette().highlight(), 2));
    painter.drawRect(frame);
}

void TScanPreview::mousePressEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton || fBed.isEmpty())
        return;
    fPress = OnBed(event->position());
    fDragged = EdgesAt(event->position());
    if (!fDragged) {
        // Starts an empty frame at the press and drags its lower right corner.
        fArea = QRectF(fPress, fPress);
        fDragged = Qt::RightEdge | Qt::BottomEdge;
    }
    fAreaAtPress = fArea;
}

static Qt::CursorShape CursorFor(Qt::Edges edges) {
    const bool across = edges.testAnyFlags(Qt::LeftEdge | Qt::RightEdge);
    const bool down = edges.testAnyFlags(Qt::TopEdge | Qt::BottomEdge);
    if (edges == AllEdges)
        return Qt::SizeAllCursor;
    // Top left and bottom right share one diagonal: there both flags are set or both are clear.
    if (across && down)
        return edges.testFlag(Qt::LeftEdge) == edges.testFlag(Qt::TopEdge) ? Qt::SizeFDiagCursor
                                                                           : Qt::SizeBDiagCursor;
    return across ? Qt::SizeHorCursor : down ? Qt::SizeVerCursor : Qt::CrossCursor;
}

void TScanPreview::mouseMoveEvent(QMouseEvent* event) {
    if (fBed.isEmpty())
        return;
    if (!fDragged)
        return setCursor(CursorFor(EdgesAt(event->position())));
    const QPointF point = OnBed(event->position());
    QRectF area = fAreaAtPress;
    if (fDragged == AllEdges) {
        const QPointF corner = area.topLeft() + point - fPress;
        // Keeps the size while moving: a frame 3 wide on a bed 8 wide stays between 0 and 5. A
        // frame larger than the bed ends up at 0.
        area.moveTo(std::max(0.0, std::min(corner.x(), fBed.width() - area.width())),
                    std::max(0.0, std::min(corner.y(), fBed.height() - area.height())));
    } else {
        area.setCoords(fDragged & Qt::LeftEdge ? point.x() : area.left(),
                       fDragged & Qt::TopEdge ? point.y() : area.top(),
                       fDragged & Qt::RightEdge ? point.x() : area.right(),
                       fDragged & Qt::BottomEdge ? point.y() : area.bottom());
    }
    // Swaps the sides when an edge was dragged past the opposite one. `fAreaAtPress` stays as it
    // was, so dragging back undoes the swap.
    fArea = area.normalized();
    update();
}

void TScanPreview::mouseReleaseEvent(QMouseEvent*) {
    // Ignores releases that end no drag, and ends the drag before the handler runs.
    if (!std::exchange(fDragged, {}))
        return;
    const QRectF frame = BedToWidget().mapRect(fArea);
    if (frame.width() < Reach || frame.height() < Reach)
        fArea = QRectF({}, fBed);
    // Passes a copy, because the handler may call SetBed, which overwrites `fArea`.
    Guarded([this] { Fire(OnAreaChosen, QRectF(fArea)); });
}

}
