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
    // with it. Smooth edges count, too: they cost much more than what lies between them.
    bool TakeFill(const QPainterPath& figure, bool isOpaque = true);
    bool TakeStroke(const QPainterPath& line, const QPen& pen);
    // Of a figure that was painted apart, and is laid down as one.
    bool TakeLayer(const QPainterPath& figure) { return TakeArea(figure, false); }
    // Of a text. Small ones cost next to nothing, as their pixels are kept.
    bool TakeLetters(qsizetype count, double fontSize);
    // Of letters that are pictures themselves. Each is slow even to measure, so there may be only a few more
    // than there are different ones.
    bool TakeLetterPictures(qsizetype count) { return fLetterPictures.Take(count); }
    // Of a picture of `own` size that is fitted there smoothly.
    bool TakeImage(const QRectF& place, QSize own);
    bool IsSpent() const { return fBudget.IsSpent() || fLetterPictures.IsSpent(); }

private:
    bool TakeArea(const QPainterPath& figure, bool isOpaque);
    bool TakeEdges(const QPainterPath& figure, int weight, bool isEasy = false);
    double SeenOf(const QRectF& box) const;
    bool Take(double pixels, int weight) { return fBudget.Take(int64_t(pixels * weight)); }

    QRectF fPicture;
    TBudget fBudget; // in pixels of opaque colour
    TBudget fLetterPictures{4000};
};

}
