// The figures of an SVG document one by one, and what reads their geometry and style.
#pragma once

#include <QPainterPath>
#include <QRectF>

#include "foundation/definitions/errors.h"
#include "layers/model/layer_types.h"
#include "layers/svg/svg_path.h"
#include "layers/svg/svg_style.h"

namespace pixolan {

class TPXBitmap;

enum TPXSVGTagType : uint8_t {
    pxstSVG,
    pxstImage,
    pxstPath,
    pxstRect,
    pxstCircle,
    pxstEllipse,
    pxstLine,
    pxstPolyline,
    pxstPolygon,
    pxstText,
    pxstMarker,
    pxstDesc,
    pxstMetadata,
    pxstForeignObject,
    pxstLink,
    pxstGroup,
    pxstTitle,
    pxstComment,
    pxstHeader,
    pxstDefine,
    pxstStyle,
    pxstSwitch,
    pxstLinearGradient,
    pxstRadialGradient,
    pxstUse,
    pxstSymbol,
    pxstOther
};

TPXSVGTagType SVGTagTypeOf(QStringView name);
// Of the first element in the text. Raises EPXException "Tag not found" without one.
TPXSVGTagType SVGTagTypeOfText(const QString& text);

constexpr bool IsSVGFigure(TPXSVGTagType type) {
    return type >= pxstImage && type <= pxstText;
}
TPXLayerKind LayerKindOfSVGFigure(TPXSVGTagType figure);

// Layers can't show the document, or only so slowly that nobody could work with them.
struct ESVGBeyondLayers : EPXException {
    using EPXException::EPXException;
};

// An element with all that it has from its containers.
struct TPXSVGTag {
    TPXSVGTagType TagType = pxstOther;
    QString Content;          // the element's text; of `svg` the start tag alone
    QString InheritedStyles;  // as attributes
    QString ActiveTransforms; // applied after its own
    QString Link;
    QString Title;
    // The size of the `use` that it was reached through. Only `svg` and `symbol` follow it.
    double ForceWidth = 0, ForceHeight = 0;
    TPXRenderOperation BlendMode = pxlNormal; // its own, or that of the container that blends
};
using TPXSVGTags = std::vector<TPXSVGTag>;

TPXSVGTag MakeSVGTag(TPXSVGTagType type, const QString& content, const QString& inheritedStyles = {},
                     const QString& title = {}, const QString& link = {},
                     const QString& activeTransforms = {});
// That of its figure, but a polyline for a painted outline, and for a rectangle or an ellipse that no shape
// layer can be.
TPXLayerKind LayerKindOfSVGTag(const TPXSVGTag& tag, const TSVGContext& context);

// Paths, polylines, polygons and lines. An outline lies astride its points.
struct TSVGOutline {
    TSVGShapeStyle Style;
    TSVGPathData Path;
    bool Closed = false;      // of one without formats
    bool IsStretched = false; // its lines are not equally wide in all directions

    // Of one with formats: whether a polyline layer shows the same without them. It joins its lines round,
    // and fills only what is closed, by the even-odd rule.
    bool IsPolylineOnPixels() const;
};

// A rectangle of the file, and where it comes to lie.
struct TSVGBox {
    QRectF Source;
    QTransform Transform;

    TSVGScale Scale() const { return GetSVGTransformScale(Transform); }
    // In its place and size, but not yet turned about its centre.
    QRectF Unturned() const;
};

struct TSVGShape {
    TSVGShapeStyle Style;
    TPXShape Shape = pxsRectangle;
    TSVGBox Box;
    QSizeF CornerRadius{0, 0}; // in the units of the source

    QPainterPath Outline() const; // likewise
    // Upright, and with its outline. No layer has a shape that lies between pixels.
    bool FillsWholePixels() const;
};

struct TSVGImage {
    double Opacity = 1;
    TSVGBox Box;
    QString Href;
    bool MaintainAspect = true;
};

struct TSVGText {
    TSVGTextStyle Style; // its size is scaled
    QString Text;        // one line
    // From the left end of the line and its top, taken as a font size above the baseline, to its right end.
    TSVGBox Box;
    double Baseline = 0; // in the units of the source
};

// False for an element of another kind, and one with nothing to show. Malformed numbers raise EPXException.
bool ReadSVGPathTag(const TPXSVGTag& tag, const TSVGContext& context, TSVGOutline& path);
bool ReadSVGPolyTag(const TPXSVGTag& tag, const TSVGContext& context, TSVGOutline& polyline);
bool ReadSVGLineTag(const TPXSVGTag& tag, const TSVGContext& context, TSVGOutline& line);
bool ReadSVGShapeTag(const TPXSVGTag& tag, const TSVGContext& context, TSVGShape& shape);
// Of any of these, as a path. A painted outline is one, too.
bool ReadSVGFigure(const TPXSVGTag& tag, const TSVGContext& context, TSVGOutline& outline);
bool ReadSVGTextTag(const TPXSVGTag& tag, const TSVGContext& context, TSVGText& text);
// Without a bitmap the picture isn't loaded. One from outside the document needs `AllowWebDownload`.
bool ReadSVGImageTag(const TPXSVGTag& tag, const TSVGContext& context, TSVGImage& image, TPXBitmap* bitmap);

// Letters are laid out in this size and scaled from there: the file's may be a fraction of a pixel.
inline constexpr int kSVGLayoutSize = 256;
// With its trailing blanks, in the units of the font size.
double SVGTextWidth(const QString& text, const TSVGTextStyle& style);
// Tabs and line ends are blanks, too. A run of them counts as one, unless the style keeps them.
QString SVGBlanks(QStringView text, const TSVGStyle& style);

}
