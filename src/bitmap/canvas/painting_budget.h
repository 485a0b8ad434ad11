// Limits how much a drawing from a file may paint. A few bytes can fill the whole picture again, so what a
// figure covers is counted before it is painted.
#pragma once

#include <QPainterPath>
#include <QPen>
#include <QRectF>

#include "platform/budget.h"

namespace pixolan {

class TPaintingBudget {
public:
    // `picture` is in pixels. Nothing is painted outside of it, so nothing counts there. The larger the
    // document, the more it may paint: a map of some megabytes has much to draw.
    explicit TPaintingBudget(const QRectF& picture, int64_t documentBytes = 0);

    // These take pixels; a gradient counts as translucent. They return false when this figure and all later
    // ones must be left out. Smooth edges count too, because they cost much more than the area between them.
    bool TakeFill(const QPainterPath& figure, bool isOpaque = true);
    // For a figure that is filled with a gradient or a pattern.
    bool TakeShades(const QPainterPath& figure);
    bool TakeStroke(const QPainterPath& line, const QPen& pen);
    // For a figure that was painted separately and is then laid over the picture as a whole.
    bool TakeLayer(const QPainterPath& figure) { return TakeArea(figure, false); }
    // For text. Small letters cost next to nothing, because their pixels are kept.
    bool TakeLetters(qsizetype count, double fontSize);
    // For letters that are pictures themselves. Each one is slow even to measure, so a drawing may show only
    // a few more of them than it has different letters.
    bool TakeLetterPictures(qsizetype count) { return fLetterPictures.Take(count); }
    // For a picture of the size `own` that is smoothly fitted into `place`.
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
