// Limits for the values of a layer, as files and stored settings may hold anything.
#pragma once

#include <algorithm>
#include <cmath>

#include "bitmap/canvas/drawing_styles.h"
#include "layers/model/layer_types.h"

namespace pixolan {

// The limits for the size of a layer; for pens, fonts and end shapes; for blurs; for margins and offsets, as
// fractions of the box; and for rounded corners.
inline constexpr int LargestSide = 1 << 20;
inline constexpr int LargestDetail = 10000;
inline constexpr int LargestBlur = 1000;
inline constexpr int LargestFraction = 10;
inline constexpr int LargestCurving = 100;

// Sums and differences of a few coordinates fit into an int.
inline constexpr double LargestCoordinate = 1 << 28;

inline double UsableCoordinate(double value) {
    return std::isfinite(value) ? std::clamp(value, -LargestCoordinate, LargestCoordinate) : 0;
}

// clang-format off
constexpr int LastOrdinal(TFlipDir) { return fdNone; }
constexpr int LastOrdinal(TPXAlignment) { return pxjJustify; }
constexpr int LastOrdinal(TPXAngleMode) { return pxaLargeOnly; }
constexpr int LastOrdinal(TPXCanvasPenLineJoin) { return pxljMiterClipped; }
constexpr int LastOrdinal(TPXGDIPlusGradient) { return gpgBottomRight; }
constexpr int LastOrdinal(TPXGPPenStyle) { return pxgpWideDash; }
constexpr int LastOrdinal(TPXLayout) { return pxlCenter; }
constexpr int LastOrdinal(TPXLineEndShape) { return pxesDecorative; }
constexpr int LastOrdinal(TPXLineLabelPos) { return pxlpAutoBelow; }
constexpr int LastOrdinal(TPXMagnifySource) { return pxmCanvas; }
constexpr int LastOrdinal(TPXMagnifyStyle) { return pxmEllipse; }
constexpr int LastOrdinal(TPXRenderOperation) { return pxlStereoRedGreen; }
constexpr int LastOrdinal(TPXRulerMode) { return pxrmLabel; }
constexpr int LastOrdinal(TPXShape) { return pxsPan; }
constexpr int LastOrdinal(TPXTextOverflow) { return pxoHide; }
constexpr int LastOrdinal(TPXUnits) { return pxuMiles; }
constexpr int LastOrdinal(TResampleFilter) { return rfWICCubicHQ; }
// clang-format on

template <typename Enum>
constexpr bool IsOrdinalOf(int value) {
    return value >= 0 && value <= LastOrdinal(Enum{});
}

}
