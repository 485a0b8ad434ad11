// How SVG elements look: their presentation properties, from attributes and containers.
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

inline constexpr double SVGTextSize = 16; // in pixels, where a drawing tells none

// The properties as the file has them; empty where it says nothing. Only a font size is in pixels, whatever
// it refers to there.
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
        // Not handed down to children:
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

    // Each replaces what it has a usable value for.
    void Set(QStringView name, QStringView value);
    void ReadDeclarations(QStringView declarations); // "name: value; ..."
    void Take(TProperty property, const TSVGStyle& other) { fValues[property] = other[property]; }

    // The style of `element` in a container with this one: its attributes, then its `style`.
    TSVGStyle For(const TSVGElement& element) const;
    // With all that is in it. What is only invisible may hold parts that aren't.
    bool Hides() const { return fValues[Display] == u"none"; }
    bool IsInvisible() const {
        return fValues[Visibility] == u"hidden" || fValues[Visibility] == u"collapse";
    }
    // Of a container with a size of its own: it doesn't cut off its parts there.
    bool ShowsOverflow() const { return fValues[Overflow] == u"visible" || fValues[Overflow] == u"auto"; }
    double WholeOpacity() const; // without that of the filling
    double FontPixels() const;
    // Otherwise several count as one, and those at the ends as none.
    bool KeepsBlanks() const { return fValues[Blanks] == u"preserve"; }

private:
    void SetFont(QStringView font); // "italic bold 12px/1.5 family"

    std::array<QString, PropertyCount> fValues;
};

// What children inherit, as attributes; and the way back.
QString NormalizeSVGStyle(const TSVGStyle& style);
TSVGStyle ReadSVGStyle(const QString& attributes);

// What the figures of a document can refer to, wherever it stands there.
class TSVGDefinitions {
public:
    TSVGDefinitions() = default;
    // Without `processDefines` only what stands in `defs` counts.
    TSVGDefinitions(const TSVGDocument& document, bool processDefines);

    // The elements themselves, at most `MaxTagCount`, each with all that is in it.
    const QStringList& Texts() const { return fTexts; }
    // A gradient named by "url(#id)", as one colour: the mean of its stops, weighted by their opacity.
    std::optional<TSVGPaint> ResolveSVGPaintURL(QStringView value) const;
    // That colour is all that there is to it.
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
    QHash<QString, QString> fGradientLinks; // of those without stops of their own
};

class TPaintingBudget;
class TWorkBudget;

// What a tag is read in.
struct TSVGContext {
    const TSVGDefinitions* Definitions = nullptr; // borrowed
    QSizeF ViewBox{0, 0};                         // what percentages refer to
    double ScaleX = 1, ScaleY = 1;
    bool Transform = true;       // apply the transforms and the scale
    bool Reset = true;           // begin with the defaults, not with the values that the caller has put in
    bool RaisesThinLines = true; // to the width of a pixel
    // One part of a figure can be read without the other. It then doesn't fade with the whole figure. The
    // outline can also be had as what a pen leaves: a figure that is filled.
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
    // With all of its opacity. A width of exactly 1 would be drawn as a plain line.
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

// They change what the style has a value for.
void ReadSVGShapeStyle(const TSVGStyle& style, const TSVGContext& context, TSVGShapeStyle& result);
void ReadSVGTextStyle(const TSVGStyle& style, const TSVGContext& context, TSVGTextStyle& result);
// `opacity` times `fill-opacity`.
double ReadSVGOpacity(const TSVGStyle& style, double fallback);

}
