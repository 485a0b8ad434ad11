// Reads numbers, lengths, colours and transforms of SVG. All numbers that are returned are finite.
#pragma once

#include <array>
#include <optional>

#include <QRectF>
#include <QStringView>
#include <QTransform>

#include "platform/graphics/colors.h"

namespace pixolan {

struct TSVGElement;

// Reads the next number after any blanks and commas. If there is none, `position` is that of the character in
// its place.
std::optional<double> ReadSVGNumber(QStringView text, qsizetype& position);

struct TSVGNumbers {
    std::array<double, 8> Values{};
    int Count = 0;

    double operator[](int index) const { return Values[size_t(index)]; }
    double Or(int index, double absent) const { return index < Count ? Values[size_t(index)] : absent; }
};
// Raises EPXException if there are fewer than `count` numbers. A `count` of -1 reads all that follow, and
// raises for more than 8.
TSVGNumbers ReadSVGNumbers(QStringView text, qsizetype& position, int count);

// Returns a length in pixels. `whole` is the length of 100 %, and `em` the size of the font; its default is a
// little more than that of a text.
double ParseSVGLength(QStringView text, double whole, double fallback, double em = 18);
// `outer` is the font size of the element around.
double ParseSVGFontSize(QStringView text, double outer, double fallback);
// Returns the list up to the first blank or comma.
QStringView FirstOfSVGList(QStringView list);
// Reads `x`, `y`, `width` and `height`; absent values are 0.
QRectF ReadSVGBounds(const TSVGElement& element, QSizeF whole);
// Returns nothing for fewer than four numbers.
std::optional<QRectF> ParseSVGViewBox(QStringView text);
// Returns the place of a view box that is fitted into a rectangle at (0, 0). `fit` is its
// `preserveAspectRatio`.
QRectF FitSVGViewBox(QSizeF viewBox, QSizeF place, QStringView fit);

struct TSVGPaint {
    TColor Color; // clNone for "none" and for full transparency
    double Opacity = 1;
};
TSVGPaint ParseSVGPaint(QStringView text, TColor fallback);
inline TColor ParseSVGColor(QStringView text, TColor fallback) {
    return ParseSVGPaint(text, fallback).Color;
}

// Returns a transform that applies the list, beginning with its last entry, and then `outer`.
QTransform ApplySVGTransformList(QStringView list, QTransform outer = {});
// Returns a list with this transform, without rounding; empty for the identity.
QString SVGTransformText(const QTransform& transform);

// Limits a coordinate. Points beyond the limit aren't visible, and sizes would no longer fit into an integer.
// The limit is below the values of the path markers.
double LimitSVGCoordinate(double value);
// Halves the size until neither side is longer than `MaxLayerSize`.
QSizeF LimitSVGPage(QSizeF size);

}
