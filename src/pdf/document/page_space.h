// The coordinates of a page. Outside the engines, they are all in page points: from the top left corner of
// the page as the document shows it, with y downwards.
#pragma once

#include <QTransform>

#include "foundation/pxxDefs.h"
#include "platform/engines/pdf_engine.h"

namespace pixolan {

// Turns a rectangle of that size clockwise, and brings its new top left corner to the origin.
inline QTransform QuarterTurns(int quarters, QSizeF size) {
    switch (quarters & 3) {
    case 1:
        return {0, 1, -1, 0, size.height(), 0};
    case 2:
        return {-1, 0, 0, -1, size.width(), size.height()};
    case 3:
        return {0, -1, 1, 0, 0, size.width()};
    default:
        return {};
    }
}

inline QSizeF TurnedSize(int quarters, QSizeF size) {
    return quarters & 1 ? size.transposed() : size;
}

inline QTransform UserToPage(const TPdfPageFrame& frame) {
    return QTransform(1, 0, 0, -1, -frame.Box.left(), frame.Box.bottom()) *
           QuarterTurns(frame.Quarters, frame.Box.size());
}

// Moves and scales one rectangle onto the other.
inline QTransform RectOnto(const QRectF& from, const QRectF& to) {
    const auto ratio = [](double now, double before) { return before > 0 ? now / before : 1; };
    return QTransform::fromTranslate(-from.left(), -from.top()) *
           QTransform::fromScale(ratio(to.width(), from.width()), ratio(to.height(), from.height())) *
           QTransform::fromTranslate(to.left(), to.top());
}

inline QRectF ToQRect(const TDRect& rect) {
    return {rect.Left, rect.Top, rect.Width(), rect.Height()};
}

inline TDRect ToDRect(const QRectF& rect) {
    return {rect.left(), rect.top(), rect.right(), rect.bottom()};
}

}
