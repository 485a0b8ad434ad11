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
    // `picture` in pixels: nothing is painted outside, and so nothing counts there.
    explicit TPaintingBudget(const QRectF& picture);

    // All in pixels. False when it is to be left out, and all that follows with it.
    bool TakeFill(const QPainterPath& figure, bool isOpaque = true);
    bool TakeStroke(const QPainterPath& line, const QPen& pen);
    // Of a picture that is enlarged or reduced smoothly.
    bool TakeImage(const QRectF& place);
    bool IsSpent() const { return fBudget.IsSpent(); }

private:
    double SeenOf(const QRectF& box) const;
    bool Take(double pixels, int weight) { return fBudget.Take(int64_t(pixels * weight)); }

    QRectF fPicture;
    TBudget fBudget; // in pixels of opaque colour
};

}
