// Reads the gradients of a document, once for all its figures.
#include <algorithm>
#include <cmath>

#include "foundation/pxsettings.h"
#include "layers/svg/svg_document.h"
#include "layers/svg/svg_style.h"
#include "layers/svg/svg_values.h"

namespace pixolan {

namespace {

// Bounds the links followed from gradient to gradient, so that gradients that refer to each other
// in a circle can't keep the search going.
constexpr int MostGradientSteps = 16;

bool IsGradient(const TSVGElement& element) {
    return element.Name == u"linearGradient" || element.Name == u"radialGradient";
}

// Calls `visit` for the style sheets, the named elements in `defs` and the named gradients below `parent`. It
// also gets whether the element is outside all other definitions.
template <typename F>
void ForEachDefinition(const TSVGElement& parent, bool inDefs, bool isInOther, bool processDefines,
                       F& visit) {
    for (const TSVGElement& element : parent.Children) {
        const bool isDefs = element.Name == u"defs", isSheet = processDefines && element.Name == u"style";
        const bool isNamed = !element.Attribute(u"id").isEmpty() && !isDefs;
        // Any element with an id counts directly below defs. A gradient with an id also counts
        // deeper inside defs, or anywhere if processDefines is set.
        const bool isDefinition =
            isSheet ||
            (isNamed && (parent.Name == u"defs" || (IsGradient(element) && (inDefs || processDefines))));
        if (isDefinition)
            visit(element, !isInOther);
        // Definitions are searched too, as gradients can lie inside them. isInOther then tells the
        // visitor that an outer definition already contains the element.
        ForEachDefinition(element, inDefs || isDefs, isInOther || isDefinition, processDefines, visit);
    }
}
}

TSVGDefinitions::TSVGDefinitions(const TSVGDocument& document, bool processDefines) {
    const int mostTexts = PXGlobalSettings().SVGParams().MaxTagCount;
    std::vector<const TSVGElement*> gradients;
    auto collect = [&](const TSVGElement& element, bool isOutermost) {
        // The added step makes elements without attributes count as well.
        document.Work().Take(element.Characters() + 1);
        // Content writes nested definitions along with the outer one, so storing them again would
        // repeat them. The limit applies to the texts only; gradients are still collected beyond
        // it.
        if (isOutermost && fTexts.size() < mostTexts)
            fTexts << document.Content(element);
        if (IsGradient(element))
            gradients.push_back(&element);
    };
    ForEachDefinition(document.Root(), false, false, processDefines, collect);

    const TSVGStyle rootStyle = TSVGStyle().For(document.Root());
    for (const TSVGElement* gradient : gradients) {
        const QString id = gradient->Attribute(u"id").toString();
        // A gradient without stops of its own borrows them through its href, stored here without
        // the number sign. The target may come later in the document, so FindGradient follows the
        // link.
        if (const std::optional<TGradient> mean = MeanOfStops(*gradient, rootStyle.For(*gradient)))
            fGradients.insert(id, *mean);
        else
            fGradientLinks.insert(id, gradient->Href().mid(1).toString());
    }
}

// Averages the stop colours, weighted by opacity and regardless of the stops' offsets. An opaque
// red and a half opaque blue stop give weights of 1.5, red 255 / 1.5 = 170, blue 127.5 / 1.5 = 85
// and opacity 1.5 / 2 = 0.75.
std::optional<TSVGDefinitions::TGradient> TSVGDefinitions::MeanOfStops(const TSVGElement& gradient,
                                                                       const TSVGStyle& inherited) const {
    double red = 0, green = 0, blue = 0, weights = 0;
    std::vector<std::pair<TColor, double>> stops;
    for (const TSVGElement& stop : gradient.Children) {
        if (stop.Name != u"stop")
            continue;
        const TSVGStyle style = inherited.For(stop);
        const bool isCurrent = style[TSVGStyle::StopColor].compare(u"currentColor", Qt::CaseInsensitive) == 0;
        const TSVGPaint paint =
            ParseSVGPaint(style[isCurrent ? TSVGStyle::Color : TSVGStyle::StopColor], clBlack);
        const double weight =
            paint.Color == clNone
                ? 0
                : paint.Opacity * std::clamp(ParseSVGLength(style[TSVGStyle::StopOpacity], 1, 1), 0.0, 1.0);
        const QColor rgb = ToQColor(paint.Color);
        red += weight * rgb.red();
        green += weight * rgb.green();
        blue += weight * rgb.blue();
        weights += weight;
        stops.emplace_back(paint.Color, weight);
    }
    if (stops.empty())
        return std::nullopt;
    // All stops are invisible, and the mean below would divide by zero.
    if (weights == 0)
        return TGradient{{clNone, 0}, true};
    const auto mean = [&](double sum) { return int(std::lround(sum / weights)); };
    return TGradient{{FromQRgb(qRgb(mean(red), mean(green), mean(blue))), weights / double(stops.size())},
                     std::ranges::all_of(stops, [&](const auto& stop) { return stop == stops.front(); })};
}

// Takes the id from between the number sign and the bracket: url('#a') gives a. A value without a
// number sign gives an empty id and thus no gradient. The result points into fGradients.
const TSVGDefinitions::TGradient* TSVGDefinitions::FindGradient(QStringView value) const {
    QString id = value.toString().section(u'#', 1).section(u')', 0, 0).remove(u'\'').remove(u'"').trimmed();
    for (int step = 0; step <= MostGradientSteps && !id.isEmpty(); ++step) {
        if (const auto gradient = fGradients.constFind(id); gradient != fGradients.cend())
            return &*gradient;
        // An unknown id gives an empty string, which ends the loop.
        id = fGradientLinks.value(id);
    }
    return nullptr;
}

std::optional<TSVGPaint> TSVGDefinitions::ResolveSVGPaintURL(QStringView value) const {
    const TGradient* gradient = FindGradient(value);
    return gradient ? std::optional(gradient->Mean) : std::nullopt;
}

bool TSVGDefinitions::IsPlainPaint(QStringView value) const {
    const TGradient* gradient = FindGradient(value);
    return gradient && gradient->IsPlain;
}

}
