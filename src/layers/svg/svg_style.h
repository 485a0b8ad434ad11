// The presentation properties of SVG elements, from their attributes and containers.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include <QHash>
#include <QPen>
#include <QRectF>
#include <QSizeF>
#include <QStringList>

#include "layers/svg/svg_values.h"
#include "platform/graphics/graphics.h"

namespace pixolan {

class TSVGDefinitions;
class TSVGDocument;
struct TSVGElement;

inline constexpr double SVGTextSize = 16; // in pixels, if the drawing sets none

// The properties as they are in the file; empty if they aren't set. Only a relative font size is converted,
// to pixels.
class TSVGStyle {
public:
    enum TProperty : uint8_t {
        StrokeWidth,
        Stroke,
        Fill,
        Opacity,
        FontFamily,
        FontSize,
        FontStyle,
        FontWeight,
        FillOpacity,
        FillRule,
        Color,
        TextAnchor,
        DominantBaseline,
        LineJoin,
        StrokeOpacity,
        LineCap,
        MiterLimit,
        DashArray,
        DashOffset,
        Visibility,
        MarkerStart,
        MarkerMid,
        MarkerEnd,
        LetterSpacing,
        WordSpacing,
        TextDecoration,
        BlendMode,
        Blanks,
        Direction,
        LetterOrder,
        WritingMode,
        ShapeRendering,
        PaintOrder,
        // Not inherited by children:
        Display,
        Overflow,
        Filter,
        Mask,
        ClipPath,
        StopColor,
        StopOpacity,
        BackgroundColor,
        BaselineShift,
        PropertyCount
    };

    const QString& operator[](TProperty property) const { return fValues[property]; }

    // These replace only properties for which they have a usable value.
    void Set(QStringView name, QStringView value);
    void ReadDeclarations(QStringView declarations); // "name: value; ..."
    void Take(TProperty property, const TSVGStyle& other) { fValues[property] = other[property]; }

    // Returns the style of `element` in a container with this style: its attributes, then its `style`.
    TSVGStyle For(const TSVGElement& element) const;
    // Whether the element is hidden with all its children. An element that is only invisible may have visible
    // children.
    bool Hides() const { return fValues[Display] == u"none"; }
    bool IsInvisible() const {
        return fValues[Visibility] == u"hidden" || fValues[Visibility] == u"collapse";
    }
    // Whether a container with a size of its own shows what its children have outside.
    bool ShowsOverflow() const { return fValues[Overflow] == u"visible" || fValues[Overflow] == u"auto"; }
    double WholeOpacity() const; // without that of the fill
    double FontPixels() const;
    // Whether all blanks are kept. Otherwise several count as one, and those at the ends are removed.
    bool KeepsBlanks() const { return fValues[Blanks] == u"preserve"; }
    bool IsRightToLeft() const { return fValues[Direction] == u"rtl"; }
    // Returns the distance from the left end of a text to its position.
    double AnchorIn(double textWidth) const;

private:
    void SetFont(QStringView font); // "italic bold 12px/1.5 family"

    std::array<QString, PropertyCount> fValues;
};

// These convert the properties that children inherit to attributes and back.
QString NormalizeSVGStyle(const TSVGStyle& style);
TSVGStyle ReadSVGStyle(const QString& attributes);

// The elements to which the figures of a document can refer, from anywhere in it.
class TSVGDefinitions {
public:
    TSVGDefinitions() = default;
    // Without `processDefines`, only elements in `defs` count.
    TSVGDefinitions(const TSVGDocument& document, bool processDefines);

    // The elements as text, with their content; at most `MaxTagCount`.
    const QStringList& Texts() const { return fTexts; }
    // Returns the gradient named by "url(#id)" as one colour: the mean of its stops, weighted by their
    // opacity.
    std::optional<TSVGPaint> ResolveSVGPaintURL(QStringView value) const;
    // Whether the gradient consists of that colour only.
    bool IsPlainPaint(QStringView value) const;

private:
    struct TGradient {
        TSVGPaint Mean;
        bool IsPlain; // all stops are alike
    };

    const TGradient* FindGradient(QStringView value) const;
    std::optional<TGradient> MeanOfStops(const TSVGElement& gradient, const TSVGStyle& inherited) const;

    QStringList fTexts;
    QHash<QString, TGradient> fGradients;
    QHash<QString, QString> fGradientLinks; // of gradients without stops of their own
};

class TPaintingBudget;
class TWorkBudget;

// The context in which a tag is read.
struct TSVGContext {
    const TSVGDefinitions* Definitions = nullptr; // borrowed
    QSizeF ViewBox{0, 0};                         // what percentages refer to
    double ScaleX = 1, ScaleY = 1;
    bool Stretches = true;       // stretch and turn figures, besides moving and reducing them
    bool Reset = true;           // begin with the defaults instead of the caller's values
    bool RaisesThinLines = true; // to the width of a pixel
    // Filling and outline can be read separately, and then don't fade with the whole figure. PaintedOutline
    // is the area that a pen covers when it draws the outline, as a filled figure.
    enum TPart : uint8_t { Whole, Filling, Outline, PaintedOutline } Part = Whole;
    TPaintingBudget* Painted = nullptr; // borrowed; counts what is drawn
    QRectF* Covered = nullptr;          // borrowed; grows around what is drawn
    TWorkBudget* Work = nullptr;        // borrowed; that of the document
};

struct TSVGShapeStyle {
    double Opacity = 1; // of the whole figure
    double FillOpacity = 1, StrokeOpacity = 1;
    TColor FillColor = clBlack;
    TColor StrokeColor = clNone;
    double StrokeWidth = 1;
    bool EvenOdd = false;
    Qt::PenJoinStyle Corners = Qt::SvgMiterJoin;
    Qt::PenCapStyle Caps = Qt::FlatCap;
    double MiterLimit = 4;
    QList<qreal> Dashes = {}; // and gaps, in pixels; empty: none
    double DashOffset = 0;

    bool IsFilled() const { return FillColor != clNone && FillOpacity > 0; }
    bool IsOutlined() const { return StrokeColor != clNone && StrokeWidth > 0 && StrokeOpacity > 0; }
    // Returns a pen with the combined opacity. A width of exactly 1 would be drawn as a plain line.
    QPen Pen(double leastWidth = 1.001) const;
};

struct TSVGTextStyle {
    double Opacity = 1;
    TColor Color = clBlack;
    QString FontFamily = QStringLiteral("Times New Roman");
    double FontSize = SVGTextSize; // pixels
    TFontStyles Style = {};

    TFont Font(int pixels) const;
};

// These change only what the style has a value for.
void ReadSVGShapeStyle(const TSVGStyle& style, const TSVGContext& context, TSVGShapeStyle& result);
void ReadSVGTextStyle(const TSVGStyle& style, const TSVGContext& context, TSVGTextStyle& result);
// `opacity` times `fill-opacity`.
double ReadSVGOpacity(const TSVGStyle& style, double fallback);

}
