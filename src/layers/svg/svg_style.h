// How SVG elements look: their presentation properties, from attributes, style sheets and containers.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include <QHash>
#include <QRectF>
#include <QSizeF>
#include <QStringList>

#include "layers/svg/svg_values.h"
#include "platform/graphics/graphics.h"

namespace pixolan {

class TSVGDefinitions;
class TSVGDocument;
struct TSVGElement;

// The properties as the file has them; empty where it says nothing.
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
        BlendMode,
        // Not handed down to children:
        Display,
        Overflow,
        StopColor,
        StopOpacity,
        BackgroundColor,
        PropertyCount
    };

    const QString& operator[](TProperty property) const { return fValues[property]; }

    // Each replaces what it has a usable value for.
    void Set(QStringView name, QStringView value);
    void ReadDeclarations(QStringView declarations); // "name: value; ..."
    void Add(const TSVGStyle& other);
    void Take(TProperty property, const TSVGStyle& other) { fValues[property] = other[property]; }

    // The style of `element` in a container with this one: its classes, then its attributes, then its
    // `style`.
    TSVGStyle For(const TSVGElement& element, const TSVGDefinitions* definitions) const;
    bool Hides() const { return fValues[Display] == u"none"; }
    // Of a container with a size of its own: it doesn't cut off its parts there.
    bool ShowsOverflow() const { return fValues[Overflow] == u"visible" || fValues[Overflow] == u"auto"; }
    double WholeOpacity() const; // without that of the filling

private:
    std::array<QString, PropertyCount> fValues;
};

// What children inherit, as attributes; and the way back.
QString NormalizeSVGStyle(const TSVGStyle& style);
TSVGStyle ReadSVGStyle(const QString& attributes);

// What the figures of a document can refer to, wherever it stands there.
class TSVGDefinitions {
public:
    TSVGDefinitions() = default;
    // Without `processDefines` only what stands in `defs` counts, and no style sheet.
    TSVGDefinitions(const TSVGDocument& document, bool processDefines);

    // The elements themselves, at most `MaxTagCount`.
    const QStringList& Texts() const { return fTexts; }
    // All rules for the element's classes, in the order of the document.
    TSVGStyle GetSVGClassStyle(const TSVGElement& element) const;
    // A gradient named by "url(#id)", as one colour: the mean of its stops, weighted by their opacity.
    std::optional<TSVGPaint> ResolveSVGPaintURL(QStringView value) const;

private:
    // Any number of rules as one: each property from the latest that has it.
    struct TRules {
        TSVGStyle Style;
        std::array<int, TSVGStyle::PropertyCount> Order{}; // of that rule in the document, from 1

        void Add(const TRules& other);
    };

    void ReadStyleSheet(QString sheet);
    std::optional<TSVGPaint> MeanOfStops(const TSVGElement& gradient, const TSVGStyle& inherited) const;

    QStringList fTexts;
    QHash<QString, TRules> fRules; // by ".class" or "element.class"
    int fRuleCount = 0;
    QHash<QString, TSVGPaint> fGradients;
    QHash<QString, QString> fGradientLinks; // of those without stops of their own
};

class TPaintingBudget;

// What a tag is read in.
struct TSVGContext {
    const TSVGDefinitions* Definitions = nullptr; // borrowed
    QSizeF ViewBox{0, 0};                         // what percentages refer to
    double ScaleX = 1, ScaleY = 1;
    bool Transform = true; // apply the transforms and the scale
    bool Reset = true;     // begin with the defaults, not with the values that the caller has put in
    // One part of a figure can be read without the other. It then doesn't fade with the whole figure.
    enum TPart : uint8_t { Whole, Filling, Outline } Part = Whole;
    TPaintingBudget* Painted = nullptr; // borrowed; counts what is drawn
    QRectF* Covered = nullptr;          // borrowed; grows around what is drawn
};

struct TSVGShapeStyle {
    double Opacity = 1; // of the whole figure
    double FillOpacity = 1, StrokeOpacity = 1;
    TColor FillColor = clBlack;
    TColor StrokeColor = clNone;
    double StrokeWidth = 1;
    bool EvenOdd = false;
    bool RoundCorners = false; // of the outline

    bool IsFilled() const { return FillColor != clNone && FillOpacity > 0; }
    bool IsOutlined() const { return StrokeColor != clNone && StrokeWidth > 0 && StrokeOpacity > 0; }
};

struct TSVGTextStyle {
    double Opacity = 1;
    TColor Color = clBlack;
    QString FontFamily = QStringLiteral("Times New Roman");
    double FontSize = 16; // pixels
    TFontStyles Style = {};

    TFont Font(int pixels) const;
};

// They change what the style has a value for.
void ReadSVGShapeStyle(const TSVGStyle& style, const TSVGContext& context, TSVGShapeStyle& result);
void ReadSVGTextStyle(const TSVGStyle& style, const TSVGContext& context, TSVGTextStyle& result);
// `opacity` times `fill-opacity`.
double ReadSVGOpacity(const TSVGStyle& style, double fallback);

}
