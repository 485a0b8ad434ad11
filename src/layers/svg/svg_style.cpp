/*
 * Turns the presentation attributes and `style` declarations of SVG elements into settings for
 * drawing shapes and texts. A TSVGStyle keeps the properties as text, and For derives the style of
 * an element from that of its container, so a tree is read from the root downwards.
 * ReadSVGShapeStyle and ReadSVGTextStyle then convert the text to numbers, colours and flags, from
 * which a pen or font is made. NormalizeSVGStyle and ReadSVGStyle carry inherited properties
 * between tags as a string of attributes.
 */
#include "layers/svg/svg_style.h"

#include <algorithm>

#include <QFontDatabase>

#include "foundation/colors/color_spaces.h"
#include "layers/svg/svg_document.h"
#include "layers/svg/svg_values.h"

namespace pixolan {

namespace {

// Set uses the position of a name as its TProperty, so the order has to be that of the enum. The
// assertion below notices a missing name, but not two that are swapped.
constexpr QStringView Names[] = {u"stroke-width",
                                 u"stroke",
                                 u"fill",
                                 u"opacity",
                                 u"font-family",
                                 u"font-size",
                                 u"font-style",
                                 u"font-weight",
                                 u"fill-opacity",
                                 u"fill-rule",
                                 u"color",
                                 u"text-anchor",
                                 u"dominant-baseline",
                                 u"stroke-linejoin",
                                 u"stroke-opacity",
                                 u"stroke-linecap",
                                 u"stroke-miterlimit",
                                 u"stroke-dasharray",
                                 u"stroke-dashoffset",
                                 u"visibility",
                                 u"marker-start",
                                 u"marker-mid",
                                 u"marker-end",
                                 u"letter-spacing",
                                 u"word-spacing",
                                 u"text-decoration",
                                 u"mix-blend-mode",
                                 u"xml:space",
                                 u"direction",
                                 u"unicode-bidi",
                                 u"writing-mode",
                                 u"shape-rendering",
                                 u"paint-order",
                                 u"display",
                                 u"overflow",
                                 u"filter",
                                 u"mask",
                                 u"clip-path",
                                 u"stop-color",
                                 u"stop-opacity",
                                 u"background-color",
                                 u"baseline-shift"};
static_assert(std::size(Names) == TSVGStyle::PropertyCount);

// Limits the length of values, as every figure has a copy of those of its containers.
constexpr qsizetype LongestValue = 512;

bool IsCurrentColor(QStringView value) {
    return value.compare(u"currentColor", Qt::CaseInsensitive) == 0;
}

// A refused value leaves the property as it was. That makes "inherit" work for the properties that
// For has copied from the container.
bool IsUsable(TSVGStyle::TProperty property, QStringView value) {
    // With "normal", the element still blends as a part of its container.
    if (value.isEmpty() || value == u"inherit" || (property == TSVGStyle::BlendMode && value == u"normal"))
        return false;
    const bool isPaint = property == TSVGStyle::Fill || property == TSVGStyle::Stroke;
    // References and currentColor are accepted unresolved, as gradients and the final `color` are
    // known only when ReadPaint runs.
    if (isPaint && (value.startsWith(u"url(") || IsCurrentColor(value)))
        return true;
    // clDefault marks a colour that can't be read, so an invalid fill, stroke or color keeps the
    // earlier value. Other properties pass unchecked.
    return (!isPaint && property != TSVGStyle::Color) || ParseSVGColor(value, clDefault) != clDefault;
}

// Reads "0.5", "50%", and "0,5", which some programs write for users with a decimal comma.
std::optional<double> Fraction(QString text) {
    // A percentage refers to a whole of 1, so "50%" gives 0.5. The huge negative number marks text
    // that can't be read; real values are limited, so "1.7" gives 1.
    const double value = ParseSVGLength(text.replace(u',', u'.'), 1, -1e9);
    return value > -1e9 ? std::optional(std::clamp(value, 0.0, 1.0)) : std::nullopt;
}

TSVGPaint ReadPaint(const TSVGStyle& style, TSVGStyle::TProperty property, const TSVGContext& context,
                    TColor fallback) {
    const QString& value = style[property];
    if (IsCurrentColor(value))
        return ParseSVGPaint(style[TSVGStyle::Color], clBlack);
    if (!value.startsWith(u"url("))
        return ParseSVGPaint(value, fallback);
    // For "url(#a) red", the text after the bracket is " red". Without definitions, no gradient is
    // found, and this text decides alone.
    const auto gradient = context.Definitions ? context.Definitions->ResolveSVGPaintURL(value) : std::nullopt;
    // The colour after a reference replaces a gradient that can't be found. Without one, patterns and missing
    // elements paint nothing.
    return gradient.value_or(ParseSVGPaint(QStringView(value).sliced(value.indexOf(u')') + 1), clNone));
}

// Returns an empty list for "none", and for dashes without gaps.
QList<qreal> ReadDashes(QString list, double whole) {
    QList<qreal> dashes;
    for (const QString& length : list.replace(u',', u' ').split(u' ', Qt::SkipEmptyParts))
        dashes << ParseSVGLength(length, whole, -1);
    // An odd list is repeated to pair each dash with a gap: "5 3 2" becomes 5 3 2 5 3 2, in which
    // 3, 5 and 2 are gaps.
    if (dashes.size() % 2 == 1)
        dashes += QList(dashes);
    // One negative length spoils the whole list. Unreadable ones became -1 above, which is also
    // how "none" leads to an empty result.
    const bool isSound = std::ranges::all_of(dashes, [](double length) { return length >= 0; });
    double gaps = 0;
    for (qsizetype i = 1; i < dashes.size(); i += 2)
        gaps += dashes[i];
    return isSound && gaps > 0 ? dashes : QList<qreal>();
}

bool IsInstalled(const QString& family) {
    TFont font;
    font.SetName(family);
    // Asking for the font itself would search through all fonts.
    return std::ranges::any_of(ToQFont(font).families(), &QFontDatabase::hasFamily);
}

// Returns the first family that is installed, or else the last one, which is usually a generic family.
QString FamilyToShow(const QString& list) {
    constexpr qsizetype most = 16;
    // If there are more than 16 names, the sixteenth counts as the last. An empty list gives one
    // empty name, for which ReadSVGTextStyle keeps its font.
    const QStringList families =
        QString(list).remove(u'\'').remove(u'"').split(u',').first(std::min(list.count(u',') + 1, most));
    for (const QString& family : families)
        if (const QString name = family.trimmed(); &family == &families.back() || IsInstalled(name))
            return name;
    return {};
}

}

void TSVGStyle::Set(QStringView name, QStringView value) {
    if (name == u"font")
        return SetFont(value);
    if (name == u"white-space")
        return Set(Names[Blanks], value == u"pre" || value == u"pre-wrap" || value == u"break-spaces"
                                      ? u"preserve"
                                      : u"default");
    if (name == u"marker")
        for (const TProperty marker : {MarkerStart, MarkerMid, MarkerEnd})
            Set(Names[marker], value);
    for (size_t i = 0; i < fValues.size(); ++i)
        if (name.size() == Names[i].size() && name.compare(Names[i], Qt::CaseInsensitive) == 0) {
            // "red !important" is cut to "red ", so the trimming has to follow.
            if (value.endsWith(u"!important"))
                value = value.first(value.lastIndexOf(u'!'));
            value = value.trimmed().left(LongestValue);
            if (IsUsable(TProperty(i), value))
                fValues[i] = value.toString();
            return;
        }
}

void TSVGStyle::ReadDeclarations(QStringView declarations) {
    for (QStringView declaration : declarations.tokenize(u';'))
        if (const qsizetype colon = declaration.indexOf(u':'); colon > 0)
            Set(declaration.first(colon).trimmed(), declaration.sliced(colon + 1).trimmed());
}

void TSVGStyle::SetFont(QStringView font) {
    for (const TProperty property : {FontStyle, FontWeight})
        fValues[property] = QStringLiteral("normal");
    while (!(font = font.trimmed()).isEmpty()) {
        // At least one character is taken even if the list item is empty, as the loop would
        // otherwise never end.
        const QStringView word = font.first(std::max<qsizetype>(FirstOfSVGList(font).size(), 1));
        font = font.sliced(word.size());
        const QStringView size = word.first(word.contains(u'/') ? word.indexOf(u'/') : word.size());
        if (word == u"italic" || word == u"oblique") {
            fValues[FontStyle] = word.toString();
        } else if (word.startsWith(u"bold") || word.toInt() > 0) {
            // A bare number such as 700 is a weight. For "12px", toInt gives 0, and the word goes
            // on to the test for a size.
            fValues[FontWeight] = word.toString();
        } else if (ParseSVGFontSize(size, SVGTextSize, 0) > 0) {
            Set(Names[FontSize], size);
            return Set(Names[FontFamily], font);
        }
    }
}

TSVGStyle TSVGStyle::For(const TSVGElement& element) const {
    TSVGStyle style;
    // Everything before Display in the enum is inherited, so a new property must be put on the
    // proper side of it.
    std::copy_n(fValues.begin(), Display, style.fValues.begin());
    // Opacity and font size are cleared to show whether the element sets them itself. An opacity
    // of 0.5 in a container with 0.5 gives 0.25 below. A size of "2em" in a container of 10 pixels
    // becomes "20", so that children don't apply the factor again.
    style.fValues[Opacity].clear();
    style.fValues[FontSize].clear();
    for (const auto& [name, value] : element.Attributes)
        style.Set(name, value);
    style.ReadDeclarations(element.Attribute(u"style"));
    if (QString& size = style.fValues[FontSize]; size.isEmpty())
        size = fValues[FontSize];
    else if (size.endsWith(u"em") || size.endsWith(u'%'))
        size = QString::number(ParseSVGFontSize(size, FontPixels(), SVGTextSize));
    // The element's own opacity is multiplied by that of its container.
    if (const auto outer = Fraction(fValues[Opacity]))
        style.fValues[Opacity] = QString::number(*outer * Fraction(style.fValues[Opacity]).value_or(1));
    return style;
}

// For has already multiplied the opacity of the containers into this value.
double TSVGStyle::WholeOpacity() const {
    return Fraction(fValues[Opacity]).value_or(1);
}

double TSVGStyle::AnchorIn(double textWidth) const {
    // The start of a right-to-left text is its right edge, like the end of a left-to-right one, so
    // both give the full width. The end of a right-to-left text gives 0.
    const QString& anchor = fValues[TextAnchor];
    return anchor == u"middle" ? textWidth / 2 : (anchor == u"end") != IsRightToLeft() ? textWidth : 0;
}

double TSVGStyle::FontPixels() const {
    return ParseSVGFontSize(fValues[FontSize], SVGTextSize, SVGTextSize);
}

// Stops before Display, as children don't inherit the rest. Escaping keeps a quotation mark in a
// value from ending the attribute when ReadSVGStyle parses the text.
QString NormalizeSVGStyle(const TSVGStyle& style) {
    QString attributes;
    for (int i = 0; i < TSVGStyle::Display; ++i)
        if (const QString& value = style[TSVGStyle::TProperty(i)]; !value.isEmpty())
            attributes.append(u' ')
                .append(Names[i])
                .append(u"=\"")
                .append(value.toHtmlEscaped())
                .append(u'"');
    return attributes.trimmed();
}

TSVGStyle ReadSVGStyle(const QString& attributes) {
    if (attributes.isEmpty())
        return {};
    // A made-up group holds the attributes, so that For reads them like those of a file. The
    // document lives only until the end of this statement, which is enough because Set stores
    // copies.
    return TSVGStyle().For(TSVGDocument(QLatin1String("<g ") + attributes + QLatin1String("/>")).Root());
}

double ReadSVGOpacity(const TSVGStyle& style, double fallback) {
    const std::optional<double> whole = Fraction(style[TSVGStyle::Opacity]),
                                fill = Fraction(style[TSVGStyle::FillOpacity]);
    // The fallback is used only if both are missing. One alone counts as it is, and 0.5 for both
    // gives 0.25.
    return whole || fill ? whole.value_or(1) * fill.value_or(1) : fallback;
}

void ReadSVGShapeStyle(const TSVGStyle& style, const TSVGContext& context, TSVGShapeStyle& result) {
    result.StrokeWidth =
        ParseSVGLength(style[TSVGStyle::StrokeWidth], context.ViewBox.width(), result.StrokeWidth);
    // The fill rule, corners, caps and dashes are set in any case: without a value, they take the
    // SVG defaults, not what `result` had.
    result.EvenOdd = style[TSVGStyle::FillRule] == u"evenodd";
    result.Corners = style[TSVGStyle::LineJoin] == u"round"   ? Qt::RoundJoin
                     : style[TSVGStyle::LineJoin] == u"bevel" ? Qt::BevelJoin
                                                              : Qt::SvgMiterJoin;
    result.Caps = style[TSVGStyle::LineCap] == u"round"    ? Qt::RoundCap
                  : style[TSVGStyle::LineCap] == u"square" ? Qt::SquareCap
                                                           : Qt::FlatCap;
    result.MiterLimit = std::max(ParseSVGLength(style[TSVGStyle::MiterLimit], 1, result.MiterLimit), 1.0);
    result.Dashes = ReadDashes(style[TSVGStyle::DashArray], context.ViewBox.width());
    result.DashOffset = ParseSVGLength(style[TSVGStyle::DashOffset], context.ViewBox.width(), 0);
    const TSVGPaint fill = ReadPaint(style, TSVGStyle::Fill, context, result.FillColor);
    const TSVGPaint stroke = ReadPaint(style, TSVGStyle::Stroke, context, result.StrokeColor);
    result.Opacity = Fraction(style[TSVGStyle::Opacity]).value_or(result.Opacity);
    result.FillColor = fill.Color;
    // A gradient brings an opacity of its own: 0.5 with a fill-opacity of 0.5 gives 0.25.
    result.FillOpacity = Fraction(style[TSVGStyle::FillOpacity]).value_or(result.FillOpacity) * fill.Opacity;
    result.StrokeColor = stroke.Color;
    result.StrokeOpacity =
        Fraction(style[TSVGStyle::StrokeOpacity]).value_or(result.StrokeOpacity) * stroke.Opacity;
    if (context.Part == TSVGContext::Whole)
        return;
    // A separate part leaves out the opacity of the whole figure and the colour of the other part.
    // PaintedOutline is treated as Outline here.
    result.Opacity = 1;
    (context.Part == TSVGContext::Filling ? result.StrokeColor : result.FillColor) = clNone;
}

QPen TSVGShapeStyle::Pen(double leastWidth) const {
    constexpr double widest = 32767; // the painter refuses wider ones
    QPen pen(ToQColor(StrokeColor, UnitFloatToByte(Opacity * StrokeOpacity)),
             std::clamp(StrokeWidth, leastWidth, widest), Qt::SolidLine, Caps, Corners);
    pen.setMiterLimit(MiterLimit);
    if (!Dashes.isEmpty()) {
        // A dash pattern counts in widths of the pen: 10 pixels at a width of 2 become 5. Dividing
        // by the limited width, not StrokeWidth, keeps the dashes' length when a thin line is
        // widened.
        QList<qreal> inWidths = Dashes;
        for (qreal& length : inWidths)
            length /= pen.widthF();
        double offset = DashOffset / pen.widthF();
        // The painter leaves out dots. So they are lengthened at both ends, as one at the end of a line would
        // otherwise still be missing.
        constexpr double dot = 2e-4;
        bool hasDots = false;
        // What a dot gains is taken from the gap after it, so the pattern keeps its length: 0 and
        // 4 become 0.0002 and 3.9998. Flat caps show nothing of a dash without length.
        for (qsizetype i = 1; i < inWidths.size() && Caps != Qt::FlatCap; i += 2)
            if (inWidths[i - 1] < dot && inWidths[i] > dot) {
                inWidths[i] -= dot - inWidths[i - 1];
                inWidths[i - 1] = dot;
                hasDots = true;
            }
        if (hasDots)
            offset += dot / 2;
        // This also turns the solid pen into a dashed one. ReadDashes has made the number of
        // entries even, as a pattern needs.
        pen.setDashPattern(inWidths);
        pen.setDashOffset(offset);
    }
    return pen;
}

void ReadSVGTextStyle(const TSVGStyle& style, const TSVGContext& context, TSVGTextStyle& result) {
    if (const QString family = FamilyToShow(style[TSVGStyle::FontFamily]); !family.isEmpty())
        result.FontFamily = family;
    result.FontSize = ParseSVGFontSize(style[TSVGStyle::FontSize], SVGTextSize, result.FontSize);
    // An unset property leaves the flag alone, but one that is set can also remove it: "normal"
    // clears an italic flag that was in `result`.
    const auto take = [&](TFontStyle flag, const QString& value, bool isSet) {
        if (!value.isEmpty())
            isSet ? result.Style.Include(flag) : result.Style.Exclude(flag);
    };
    constexpr int leastBold = 600;
    const QString &slant = style[TSVGStyle::FontStyle], &weight = style[TSVGStyle::FontWeight];
    take(fsItalic, slant, slant == u"italic" || slant.startsWith(u"oblique"));
    take(fsBold, weight, weight.startsWith(u"bold") || weight.toInt() >= leastBold);
    const TSVGPaint fill = ReadPaint(style, TSVGStyle::Fill, context, result.Color);
    result.Color = fill.Color;
    result.Opacity = ReadSVGOpacity(style, result.Opacity) * fill.Opacity;
}

// The height comes from the argument, not from FontSize, so that texts can be measured at one
// fixed size and the results scaled.
TFont TSVGTextStyle::Font(int pixels) const {
    TFont font;
    font.SetName(FontFamily);
    font.SetHeight(-pixels);
    font.SetStyle(Style);
    font.SetColor(Color);
    return font;
}

}
