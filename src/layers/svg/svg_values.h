// Numbers, lengths, colours and transforms as SVG writes them. Every number that comes back is finite.
#pragma once

#include <array>
#include <optional>

#include <QRectF>
#include <QStringView>
#include <QTransform>

#include "platform/graphics/colors.h"

namespace pixolan {

struct TSVGElement;

// The next number after any blanks and commas. Without one, `position` ends on what stands in its place.
std::optional<double> ReadSVGNumber(QStringView text, qsizetype& position);

struct TSVGNumbers {
    std::array<double, 8> Values{};
    int Count = 0;

    double operator[](int index) const { return Values[size_t(index)]; }
    double Or(int index, double absent) const { return index < Count ? Values[size_t(index)] : absent; }
};
// Raises EPXException when there are fewer than `count`. -1 takes all that follow, and raises above 8.
TSVGNumbers ReadSVGNumbers(QStringView text, qsizetype& position, int count);

// In pixels. `whole` is what 100 % stand for, and `em` the size of the font; where nothing tells one, it is a
// little more than that of a text.
double ParseSVGLength(QStringView text, double whole, double fallback, double em = 18);
// `outer` is the size in the element around.
double ParseSVGFontSize(QStringView text, double outer, double fallback);
// Up to the first blank or comma.
QStringView FirstOfSVGList(QStringView list);
// `x`, `y`, `width` and `height`; what is absent is 0.
QRectF ReadSVGBounds(const TSVGElement& element, QSizeF whole);
// Nothing with fewer than four numbers.
std::optional<QRectF> ParseSVGViewBox(QStringView text);
// Where a view box comes to lie in a place whose corner is 0. `fit` is its `preserveAspectRatio`.
QRectF FitSVGViewBox(QSizeF viewBox, QSizeF place, QStringView fit);

struct TSVGPaint {
    TColor Color; // clNone for "none" and for what is wholly transparent
    double Opacity = 1;
};
TSVGPaint ParseSVGPaint(QStringView text, TColor fallback);
inline TColor ParseSVGColor(QStringView text, TColor fallback) {
    return ParseSVGPaint(text, fallback).Color;
}

// The transforms of the list, the last one first, and then `outer`.
QTransform ApplySVGTransformList(QStringView list, QTransform outer = {});
// As a list of one transform, without rounding; empty for the identity.
QString SVGTransformText(const QTransform& transform);

// Farther out nothing can be seen, and sizes no longer fit an integer. Below the values of the path markers.
double LimitSVGCoordinate(double value);
// Halved until neither side is longer than `MaxLayerSize`.
QSizeF LimitSVGPage(QSizeF size);

// What lies between them goes from right to left, whatever lies around it.
inline constexpr QChar kRightToLeftStart(0x202B), kRightToLeftEnd(0x202C);

}
