/*
 * Draws the viewer's cursors as vector paths on a grid of 32 by 32 units and registers them under
 * their numbers. RegisterViewerCursors takes a path from one of the shape functions, and Drawn
 * turns it into a cursor at the screen's scale. Hot spots use the same grid as the paths, so a
 * shape that is moved needs its hot spot moved as well. Since pixmaps are drawn, the Qt
 * application must exist first.
 */
#include "viewer/input/cursor_images.h"

#include <cmath>

#include <QGuiApplication>
#include <QPainter>
#include <QPainterPath>
#include <QPixmap>

namespace pixolan {

namespace {

constexpr int Side = 32;
constexpr QPointF Middle(16, 16);

// Black strokes with a white rim, so that they show on every picture.
QCursor Drawn(const QPainterPath& path, bool filled, QPoint hotSpot) {
    // Only whole scales are used: a ratio of 1.5 gives 2, and so a pixmap of 64 by 64.
    const int scale = qRound(qApp->devicePixelRatio());
    QPixmap pixmap(Side * scale, Side * scale);
    pixmap.fill(Qt::transparent);
    QPainter painter(&pixmap);
    painter.scale(scale, scale);
    painter.setRenderHint(QPainter::Antialiasing);
    // The white line is 3.6 wide and the black one over it 1.6, which leaves a rim of 1 unit on
    // either side.
    painter.setPen(QPen(Qt::white, 3.6, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter.drawPath(path);
    painter.setPen(QPen(Qt::black, 1.6, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    // Set only for the second pass. The fill goes under the black line, but it covers the inner
    // half of the white rim.
    painter.setBrush(filled ? QBrush(Qt::white) : QBrush(Qt::NoBrush));
    painter.drawPath(path);
    painter.end();
    // On X11, Qt takes the hot spot in the screen's own pixels.
    if (QGuiApplication::platformName() == "xcb")
        return QCursor(pixmap, hotSpot.x() * scale, hotSpot.y() * scale);
    // Set after painting, because a painter would otherwise apply the ratio on top of its own
    // scale. It makes Qt show the pixmap at 32 units again, with the hot spot in those units.
    pixmap.setDevicePixelRatio(scale);
    return QCursor(pixmap, hotSpot.x(), hotSpot.y());
}

// Adds two strokes of 5 units that run back from the tip, each 0.6 radians off the arrow's line.
// As y grows downwards, 0 degrees points right and 90 points down.
void Head(QPainterPath& path, QPointF tip, double degrees) {
    const double angle = degrees * M_PI / 180;
    for (double side : {-0.6, 0.6}) {
        path.moveTo(tip);
        path.lineTo(tip - QPointF(std::cos(angle + side), std::sin(angle + side)) * 5);
    }
}

QPainterPath TwoHeadedArrow(double degrees) {
    const double angle = degrees * M_PI / 180;
    const QPointF half = QPointF(std::cos(angle), std::sin(angle)) * 10;
    QPainterPath path(Middle - half);
    path.lineTo(Middle + half);
    Head(path, Middle + half, degrees);
    Head(path, Middle - half, degrees + 180);
    return path;
}

QPainterPath FourHeadedArrow() {
    QPainterPath path = TwoHeadedArrow(0);
    path.addPath(TwoHeadedArrow(90));
    return path;
}

// A space leaves the sign out, '-' draws the bar at the lower right, and '+' adds the upright to
// it.
QPainterPath Crosshair(char sign, double arm = 15) {
    QPainterPath path;
    path.moveTo(16 - arm, 16);
    path.lineTo(16 + arm, 16);
    path.moveTo(16, 16 - arm);
    path.lineTo(16, 16 + arm);
    if (sign != ' ') {
        path.moveTo(21, 25);
        path.lineTo(27, 25);
    }
    if (sign == '+') {
        path.moveTo(24, 22);
        path.lineTo(24, 28);
    }
    return path;
}

// An arc of 90 degrees with an arrow head at each end. Its centre lies towards the picture.
QPainterPath TurningArrow(double startDegrees) {
    // Qt counts arc angles anticlockwise, but Head counts clockwise, hence the negated angles
    // below. From 0 degrees the arc runs from (26, 16) to (16, 6), and its heads point down (90)
    // and left (-180).
    const QRectF circle(6, 6, 20, 20);
    QPainterPath path;
    path.arcMoveTo(circle, startDegrees);
    const QPointF first = path.currentPosition();
    path.arcTo(circle, startDegrees, 90);
    const QPointF last = path.currentPosition();
    Head(path, last, -(startDegrees + 180));
    Head(path, first, 90 - startDegrees);
    return path;
}

// The outline ends where it began, at (9, 18), so that the filled hand has no gap in its line.
QPainterPath OpenHand() {
    QPainterPath path(QPointF(9, 18));
    path.lineTo(6, 15);
    path.quadTo(6, 12, 9, 13);
    path.lineTo(11, 15);
    path.lineTo(11, 7);
    path.quadTo(12.5, 5, 14, 7);
    path.lineTo(14, 13);
    path.lineTo(14, 5);
    path.quadTo(15.5, 3, 17, 5);
    path.lineTo(17, 13);
    path.lineTo(17, 6);
    path.quadTo(18.5, 4, 20, 6);
    path.lineTo(20, 14);
    path.lineTo(20, 9);
    path.quadTo(21.5, 7, 23, 9);
    path.lineTo(23, 19);
    path.quadTo(22, 27, 15, 27);
    path.quadTo(12, 26, 9, 18);
    return path;
}

QPainterPath Magnifier() {
    QPainterPath path;
    path.addEllipse(QPointF(13, 13), 8, 8);
    // The handle starts about 8.5 units from the lens's centre, just outside its radius of 8.
    path.moveTo(19, 19);
    path.lineTo(27, 27);
    return path;
}

// The hot spot is where the paint pours, at (5, 26).
QPainterPath PaintBucket() {
    QPainterPath path;
    // The first point is repeated because addPolygon leaves the outline open.
    path.addPolygon(QPolygonF({{17, 7}, {27, 17}, {18, 26}, {8, 16}, {17, 7}}));
    path.moveTo(8, 16);
    path.quadTo(5, 18, 5, 26);
    path.moveTo(17, 15);
    path.lineTo(17, 3);
    return path;
}

// The hot spot is the tip at (4, 28).
QPainterPath Eyedropper() {
    QPainterPath path;
    path.addPolygon(QPolygonF({{4, 28}, {6, 22}, {18, 10}, {22, 14}, {10, 26}, {4, 28}}));
    // Left open on purpose: the side from (22, 14) to (18, 10) is already drawn by the first
    // polygon, and filling closes the shape anyway.
    path.addPolygon(QPolygonF({{18, 10}, {24, 4}, {28, 8}, {22, 14}}));
    path.moveTo(16, 8);
    path.lineTo(24, 16);
    return path;
}

QPainterPath BlackAndWhite() {
    QPainterPath path;
    path.addEllipse(Middle, 9, 9);
    path.moveTo(16, 7);
    path.lineTo(16, 25);
    return path;
}

}

void RegisterViewerCursors() {
    static bool registered = false;
    // The flag is set before anything is drawn, so a second call returns at once.
    if (std::exchange(registered, true))
        return;
    // Numbers without an image of their own look like the view's default cursor.
    for (TCursor number = 1778; number <= 1817; ++number)
        RegisterCursor(number, Drawn(Crosshair(' '), false, {16, 16}));
    // These calls must stay after the loop, which would otherwise put the plain crosshair back
    // under their numbers.
    RegisterCursor(crScrollHand, Drawn(OpenHand(), true, {15, 15}));
    // The angle is the number in the name less 90 degrees, and a half turn makes no difference to
    // a two-headed arrow. So crSize135 is drawn at 45, from top left to bottom right, and crSize0
    // upright at 90.
    RegisterCursor(crSize135, Drawn(TwoHeadedArrow(45), false, {16, 16}));
    RegisterCursor(crSize0, Drawn(TwoHeadedArrow(90), false, {16, 16}));
    RegisterCursor(crSize45, Drawn(TwoHeadedArrow(-45), false, {16, 16}));
    RegisterCursor(crSize90, Drawn(TwoHeadedArrow(0), false, {16, 16}));
    RegisterCursor(crMove, Drawn(FourHeadedArrow(), false, {16, 16}));
    RegisterCursor(crAddToSelection, Drawn(Crosshair('+'), false, {16, 16}));
    RegisterCursor(crSubtractFromSelection, Drawn(Crosshair('-'), false, {16, 16}));
    RegisterCursor(crTurnBottomLeft, Drawn(TurningArrow(180), false, {16, 16}));
    RegisterCursor(crTurnTopRight, Drawn(TurningArrow(0), false, {16, 16}));
    RegisterCursor(crTurnBottomRight, Drawn(TurningArrow(270), false, {16, 16}));
    RegisterCursor(crTurnTopLeft, Drawn(TurningArrow(90), false, {16, 16}));
    // The hot spot is the centre of the lens, not of the image.
    RegisterCursor(crMagnifier, Drawn(Magnifier(), false, {13, 13}));
    RegisterCursor(crSmallCross, Drawn(Crosshair(' ', 6), false, {16, 16}));
    RegisterCursor(crSmallCrossAdding, Drawn(Crosshair('+', 6), false, {16, 16}));
    RegisterCursor(crPaintBucket, Drawn(PaintBucket(), true, {5, 26}));
    RegisterCursor(crEyedropper, Drawn(Eyedropper(), true, {4, 28}));
    RegisterCursor(crBlackAndWhite, Drawn(BlackAndWhite(), true, {16, 16}));
}

}
