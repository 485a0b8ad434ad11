// The single figures of an SVG document, and the functions that read their geometry and style.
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
// Returns the type of the first element in the text. Raises EPXException "Tag not found" if there is none.
TPXSVGTagType SVGTagTypeOfText(const QString& text);

constexpr bool IsSVGFigure(TPXSVGTagType type) {
    return type >= pxstImage && type <= pxstText;
}
TPXLayerKind LayerKindOfSVGFigure(TPXSVGTagType figure);

// Raised if layers can't show the document, or would be too slow to work with.
struct ESVGBeyondLayers : EPXException {
    explicit ESVGBeyondLayers(const QString& text, bool isLate = false)
        : EPXException(text), IsLate(isLate) {}

    const bool IsLate; // no time is left to draw the document as one picture
};

// An element with everything that it inherits from its containers.
struct TPXSVGTag {
    TPXSVGTagType TagType = pxstOther;
    QString Content;          // the element's text; for `svg` only the start tag
    QString InheritedStyles;  // as attributes
    QString ActiveTransforms; // applied after its own
    QString Link;
    QString Title;
    // The size of the `use` element that refers to this one. Only `svg` and `symbol` take it over.
    double ForceWidth = 0, ForceHeight = 0;
    TPXRenderOperation BlendMode = pxlNormal; // its own, or that of a container that blends
};
using TPXSVGTags = std::vector<TPXSVGTag>;

TPXSVGTag MakeSVGTag(TPXSVGTagType type, const QString& content, const QString& inheritedStyles = {},
                     const QString& title = {}, const QString& link = {},
                     const QString& activeTransforms = {});
// Returns the kind of layer for the tag. Painted outlines become polylines, and so do rectangles and ellipses
// that a shape layer can't show exactly.
TPXLayerKind LayerKindOfSVGTag(const TPXSVGTag& tag, const TSVGContext& context);

// The geometry of paths, polylines, polygons and lines. The outline is centred on the points.
struct TSVGOutline {
    TSVGShapeStyle Style;
    TSVGPathData Path;
    bool Closed = false;      // for a path without formats
    bool IsStretched = false; // its lines are not equally wide in all directions

    // Whether a polyline layer would look the same without the formats of the path. It has round corners, and
    // fills only closed figures, by the even-odd rule.
    bool IsPolylineOnPixels() const;
    // Whether a layer with so many points would be slow to work with.
    bool HasTooManyPoints(TPXSVGTagType type) const;
};

// A rectangle of the file, and the transform to its place.
struct TSVGBox {
    QRectF Source;
    QTransform Transform;

    TSVGScale Scale() const { return GetSVGTransformScale(Transform); }
    // Returns the rectangle in its place and size, but without the rotation about its centre.
    QRectF Unturned() const;
};

struct TSVGShape {
    TSVGShapeStyle Style;
    TPXShape Shape = pxsRectangle;
    TSVGBox Box;
    QSizeF CornerRadius{0, 0}; // in the units of the source

    QPainterPath Outline() const; // in the units of the source
    // Whether the shape is upright and, with its outline, ends at whole pixels. Shape layers can't show
    // others.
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
    // The line of text, as high as the font's ascent and descent.
    TSVGBox Box;
    double Baseline = 0; // in the units of the source
    double Anchor = 0;   // the share of the width that lies left of the text's position
};

// These return false for an element of another kind, and for one with nothing to show. Malformed numbers
// raise EPXException.
bool ReadSVGPathTag(const TPXSVGTag& tag, const TSVGContext& context, TSVGOutline& path);
bool ReadSVGPolyTag(const TPXSVGTag& tag, const TSVGContext& context, TSVGOutline& polyline);
bool ReadSVGLineTag(const TPXSVGTag& tag, const TSVGContext& context, TSVGOutline& line);
bool ReadSVGShapeTag(const TPXSVGTag& tag, const TSVGContext& context, TSVGShape& shape);
// Reads any of the figures above as a path, or its painted outline.
bool ReadSVGFigure(const TPXSVGTag& tag, const TSVGContext& context, TSVGOutline& outline);
bool ReadSVGTextTag(const TPXSVGTag& tag, const TSVGContext& context, TSVGText& text);
// Loads the picture only if `bitmap` isn't null. A picture from outside the document needs
// `AllowWebDownload`.
bool ReadSVGImageTag(const TPXSVGTag& tag, const TSVGContext& context, TSVGImage& image, TPXBitmap* bitmap);

// Letters are laid out in this size and then scaled, as the size in the file may be a fraction of a pixel.
inline constexpr int SVGLayoutSize = 256;
// Returns the width in the units of the font size, including trailing blanks.
double SVGTextWidth(const QString& text, const TSVGTextStyle& style);
// Replaces tabs and line ends by blanks, and several blanks by one, unless the style keeps them. Leaves out
// marks that are stacked absurdly high on a letter.
QString SVGBlanks(QStringView text, const TSVGStyle& style);

}
