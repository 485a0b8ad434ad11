// Pictures and gradients of metafiles.
#include <algorithm>
#include <cmath>

#include "bitmap/metafile/metafile_device.h"
#include "bitmap/metafile/metafile_shapes.h"

namespace pixolan {

void TMetafileDevice::Picture(const QImage& image, const QRectF& target, const QRectF& source,
                              TRasterOp rasterOp, double opacity) {
    if (!State.Draws || rasterOp == ropNothing)
        return;
    if (image.isNull()) {
        IsPartial = true;
        return;
    }
    const QTransform map = ToPixels();
    // Mirrored targets have negative sides, hence the normalized box. The budget is asked before
    // the painter is touched.
    if (!fPainted.TakeImage(map.mapRect(target.normalized()), source.size().toSize()))
        return;
    // This may set the clip, so it comes before save(); otherwise restore() would take the new
    // clip back.
    QPainter& painter = Painter();
    painter.save();
    painter.setOpacity(opacity);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    // These modes match the bitwise operations where the source is black or white: multiplying by
    // white keeps the destination, and the difference with white inverts it. Operations not listed
    // are drawn as a plain copy.
    if (rasterOp == ropAnd)
        painter.setCompositionMode(QPainter::CompositionMode_Multiply);
    else if (rasterOp == ropOr)
        painter.setCompositionMode(QPainter::CompositionMode_Plus);
    else if (rasterOp == ropXor)
        painter.setCompositionMode(QPainter::CompositionMode_Difference);
    if (map.type() <= QTransform::TxScale) {
        const QPointF a = Nearby(map.map(target.topLeft())), b = Nearby(map.map(target.bottomRight()));
        // A negative side mirrors the picture.
        const bool flipX = b.x() < a.x(), flipY = b.y() < a.y();
        painter.drawImage(QRectF(a, b).normalized(), flipX || flipY ? image.mirrored(flipX, flipY) : image,
                          source);
    } else {
        // Under rotation or shear the painter does the mapping itself, so the target stays logical
        // here. restore() removes the transform.
        painter.setTransform(map);
        painter.drawImage(target, image, source);
    }
    painter.restore();
}

void TMetafileDevice::FillGradient(const TMetafileVertex& from, const TMetafileVertex& to,
                                   Qt::Orientation direction) {
    const QRectF area(from.Position, to.Position);
    const QTransform map = ToPixels();
    // The gradient's points are in pixels, though FillArea takes the path in logical coordinates.
    // The area is not normalized, so its top left is `from` even when `to` lies to the left or
    // above.
    QLinearGradient gradient(
        Nearby(map.map(area.topLeft())),
        Nearby(map.map(direction == Qt::Horizontal ? area.topRight() : area.bottomLeft())));
    gradient.setColorAt(0, from.Color);
    gradient.setColorAt(1, to.Color);
    FillArea(RectanglePath(area), gradient);
}

// Uses whole pixels, so that the triangles of a mesh leave no seams.
void TMetafileDevice::FillTriangle(std::array<TMetafileVertex, 3> corners) {
    const QTransform map = ToPixels();
    QPolygonF outline;
    for (TMetafileVertex& corner : corners)
        outline << Nearby(map.map(corner.Position));
    const auto cross = [](QPointF a, QPointF b) { return a.x() * b.y() - a.y() * b.x(); };
    // Twice the area, with a sign for the winding. The weights below are divided by it, so the
    // sign cancels and corners may come in either order.
    const double area = cross(outline[1] - outline[0], outline[2] - outline[0]);
    // Limits the image to the visible part, however large the triangle. An empty box gives a null
    // image, which ends the method below.
    const QRect box = outline.boundingRect().toAlignedRect() & fBounds.boundingRect();
    QImage image(box.size(), QImage::Format_ARGB32_Premultiplied);
    if (image.isNull() || std::abs(area) < 1e-6 || !fPainted.TakeImage(box, {}))
        return;
    const QRgb a = corners[0].Color.rgb(), b = corners[1].Color.rgb(), c = corners[2].Color.rgb();
    // A small tolerance, so that rounding doesn't drop a pixel whose centre lies on an edge
    // between two triangles.
    constexpr double onEdge = -1e-9;
    for (int y = 0; y < box.height(); ++y) {
        QRgb* row = reinterpret_cast<QRgb*>(image.scanLine(y));
        for (int x = 0; x < box.width(); ++x) {
            const QPointF p(box.x() + x + 0.5, box.y() + y + 0.5);
            // The weights of the corners, which add up to 1. For corners (0,0), (4,0), (0,4) the
            // area is 16, and the pixel centre (0.5,0.5) gets 0.75, 0.125 and 0.125.
            const double u = cross(outline.at(1) - p, outline.at(2) - p) / area,
                         v = cross(outline.at(2) - p, outline.at(0) - p) / area, w = 1 - u - v;
            const auto mixed = [&](int (*part)(QRgb)) {
                return int(u * part(a) + v * part(b) + w * part(c) + 0.5);
            };
            // Zero is fully transparent, so pixels outside the triangle leave the painting as it
            // is.
            row[x] = std::min({u, v, w}) < onEdge ? 0 : qRgb(mixed(qRed), mixed(qGreen), mixed(qBlue));
        }
    }
    Painter().drawImage(box.topLeft(), image);
}

}
