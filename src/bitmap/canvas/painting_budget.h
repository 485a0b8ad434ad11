// How much a drawing from a file may paint. A few bytes can fill the whole picture again, so what a figure
// covers is counted before it is painted.
#pragma once

#include <QPainterPath>
#include <QPen>
#include <QRectF>

#include "platform/budget.h"

namespace pixolan {

class TPaintingBudget {
public:
    // `picture` in pixels: nothing is painted outside, and so nothing counts there. The larger the document,
    // the more it may paint: a map of some megabytes has much to draw.
    explicit TPaintingBudget(const QRectF& picture, int64_t documentBytes = 0);

    // All in pixels; a gradient counts as translucent. False when it is to be left out, and all that follows
    // with it.
    bool TakeFill(const QPainterPath& figure, bool isOpaque = true);
    bool TakeStroke(const QPainterPath& line, const QPen& pen);
    // Smooth ones cost much more than what lies between them. `times`: a line has two.
    bool TakeEdges(const QPainterPath& figure, bool isOpaque, int times = 1);
    // Of a picture of `own` size that is fitted there smoothly.
    bool TakeImage(const QRectF& place, QSize own);
    bool IsSpent() const { return fBudget.IsSpent(); }

private:
    double SeenOf(const QRectF& box) const;
    bool Take(double pixels, int weight) { return fBudget.Take(int64_t(pixels * weight)); }

    QRectF fPicture;
    TBudget fBudget; // in pixels of opaque colour
};

}
