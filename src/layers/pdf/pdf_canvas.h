// The interface of a PDF page on which layers are drawn. The writer of the document implements it.
#pragma once

#include <algorithm>
#include <functional>
#include <optional>
#include <span>

#include <QString>

#include "foundation/pxxDefs.h"

class QPainter;
class QPainterPath;

namespace pixolan {

class TFont;
class TIOParams;
class TPXBitmap;

// Opacities run from 0 to 1. clNone stands for no line or no fill.
struct TPXPDFPaint {
    TColor LineColor = clNone;
    double LineWidth = 0;
    double LineOpacity = 1;
    TColor FillColor = clNone;
    double FillOpacity = 1;
    bool RoundCorners = false; // of the line; else they are mitred
};

struct TPXPDFText {
    QString Text; // lines end in CR LF
    const TFont& Font;
    double FontSize = 0; // in points; 0: the font's own
    double Rotation = 0; // degrees counter-clockwise
    double Opacity = 1;
    TPXAlignment Alignment = pxjLeft;
    TPXLayout Layout = pxlTop;
    std::optional<TDRect> Cut = {}; // clips the text
};

// Coordinates are points from the top left of the current page.
class TPXPDFCanvas {
public:
    virtual ~TPXPDFCanvas() = default;

    // `rotation` is counter-clockwise about the picture's middle. `params` describe the compression.
    virtual void AddImage(const TDRect& place, const TPXBitmap& bitmap, double rotation, double opacity,
                          const TIOParams& params) = 0;
    // Lines get butt caps.
    virtual void AddPath(const QPainterPath& path, const TPXPDFPaint& paint) = 0;
    // Wraps the text in the box.
    virtual void AddText(const TRect& box, const TPXPDFText& text) = 0;
    // Adds what `draw` paints, in points of the page. It is called later, but before the page is finished.
    virtual void AddDrawing(const std::function<void(QPainter&)>& draw) = 0;
    // Doesn't wrap the text. Alignment and layout select the point of the text that lies at the anchor and
    // about which it rotates.
    virtual void AddText(TDPoint anchor, const TPXPDFText& text) = 0;
};

// Converts from the picture to the page, which all layers of a view fill together.
struct TPXPDFPlacement {
    double Scale = 1;
    int Margin = 0;
    int OffsetX = 0;
    int OffsetY = 0;

    TDPoint OnPage(TDPoint p) const {
        return {(p.X + OffsetX) * Scale + Margin, (p.Y + OffsetY) * Scale + Margin};
    }
    TDRect OnPage(const TDRect& r) const {
        const TDPoint from = OnPage(r.TopLeft()), to = OnPage(r.BottomRight());
        return {from.X, from.Y, to.X, to.Y};
    }
};

// Returns the page size for a picture without a paper size: its true size, limited to what readers show.
inline TSize InchesToPDFPoints(QSizeF inches) {
    constexpr double perInch = 72, longest = 14400;
    const double scale = std::min(perInch, longest / std::max(inches.width(), inches.height()));
    const auto points = [scale](double length) { return std::max(RoundCoordinate(length * scale), 1); };
    return {points(inches.width()), points(inches.height())};
}

}
