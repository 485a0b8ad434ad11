// Style sheets and gradients, read once for a document.
#include <algorithm>
#include <cmath>

#include "foundation/pxsettings.h"
#include "layers/svg/svg_document.h"
#include "layers/svg/svg_style.h"
#include "layers/svg/svg_values.h"

namespace pixolan {

namespace {

constexpr int kMostGradientSteps = 16;

bool IsGradient(const TSVGElement& element) {
    return element.Name == u"linearGradient" || element.Name == u"radialGradient";
}

// Calls `visit` for the style sheets, the named children of `defs` and the named gradients below `parent`.
template <typename F>
void ForEachDefinition(const TSVGElement& parent, bool inDefs, bool processDefines, F& visit) {
    for (const TSVGElement& element : parent.Children) {
        const bool isSheet = processDefines && element.Name == u"style";
        const bool isNamed = !element.Attribute(u"id").isEmpty();
        if (isSheet ||
            (isNamed && (parent.Name == u"defs" || (IsGradient(element) && (inDefs || processDefines)))))
            visit(element);
        ForEachDefinition(element, inDefs || element.Name == u"defs", processDefines, visit);
    }
}

QString WithoutComments(QStringView sheet) {
    QString text;
    for (qsizetype start; (start = sheet.indexOf(u"/*")) >= 0;) {
        text += sheet.first(start);
        const qsizetype end = sheet.indexOf(u"*/", start + 2);
        sheet = end < 0 ? QStringView() : sheet.sliced(end + 2);
    }
    return text.append(sheet);
}

// The brace that closes the one at `open`.
qsizetype EndOfBlock(QStringView sheet, qsizetype open) {
    int depth = 0;
    for (qsizetype at = open; at < sheet.size(); ++at)
        if ((depth += (sheet[at] == u'{') - (sheet[at] == u'}')) == 0)
            return at;
    return sheet.size();
}

}

TSVGDefinitions::TSVGDefinitions(const TSVGDocument& document, bool processDefines) {
    const int mostTexts = PXGlobalSettings().SVGParams().MaxTagCount;
    std::vector<const TSVGElement*> gradients;
    auto collect = [&](const TSVGElement& element) {
        if (fTexts.size() < mostTexts)
            fTexts << document.Content(element);
        if (processDefines && element.Name == u"style")
            ReadStyleSheet(element.InnerText());
        else if (IsGradient(element))
            gradients.push_back(&element);
    };
    ForEachDefinition(document.Root(), false, processDefines, collect);

    // Stops may have classes: the sheets come first.
    const TSVGStyle rootStyle = TSVGStyle().For(document.Root(), this);
    for (const TSVGElement* gradient : gradients) {
        const QString id = gradient->Attribute(u"id").toString();
        if (const std::optional<TSVGPaint> mean = MeanOfStops(*gradient, rootStyle.For(*gradient, this)))
            fGradients.insert(id, *mean);
        else
            fGradientLinks.insert(id, gradient->Href().mid(1).toString());
    }
}

void TSVGDefinitions::ReadStyleSheet(QString sheet) {
    sheet = WithoutComments(sheet);
    for (qsizetype start = 0, open; (open = sheet.indexOf(u'{', start)) >= 0;) {
        const qsizetype close = EndOfBlock(sheet, open);
        const QString selectors = sheet.mid(start, open - start).section(u';', -1).simplified();
        start = close + 1;
        // Rules for other media, fonts and animations.
        if (selectors.startsWith(u'@'))
            continue;
        TRules rule;
        rule.Style.ReadDeclarations(QStringView(sheet).sliced(open + 1, close - open - 1));
        rule.Order.fill(++fRuleCount);
        // What a selector says of the ancestors is taken as true.
        for (const QString& selector : selectors.split(u','))
            if (const QString last = selector.trimmed().section(u' ', -1).section(u'>', -1);
                last.contains(u'.'))
                fRules[last].Add(rule);
    }
}

void TSVGDefinitions::TRules::Add(const TRules& other) {
    for (size_t i = 0; i < Order.size(); ++i) {
        const auto property = TSVGStyle::TProperty(i);
        if (other.Order[i] > Order[i] && !other.Style[property].isEmpty()) {
            Order[i] = other.Order[i];
            Style.Take(property, other.Style);
        }
    }
}

TSVGStyle TSVGDefinitions::GetSVGClassStyle(const TSVGElement& element) const {
    TRules matching;
    for (QStringView name : element.Attribute(u"class").tokenize(u' ', Qt::SkipEmptyParts)) {
        const QString selector = u'.' + name.toString();
        for (const QString& key : {selector, QString(element.Name + selector)})
            if (const auto rules = fRules.find(key); rules != fRules.end())
                matching.Add(*rules);
    }
    return matching.Style;
}

std::optional<TSVGPaint> TSVGDefinitions::MeanOfStops(const TSVGElement& gradient,
                                                      const TSVGStyle& inherited) const {
    double red = 0, green = 0, blue = 0, weights = 0;
    int count = 0;
    for (const TSVGElement& stop : gradient.Children) {
        if (stop.Name != u"stop")
            continue;
        const TSVGStyle style = inherited.For(stop, this);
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
        ++count;
    }
    if (count == 0)
        return std::nullopt;
    if (weights == 0)
        return TSVGPaint{clNone, 0};
    const auto mean = [&](double sum) { return int(std::lround(sum / weights)); };
    return TSVGPaint{FromQRgb(qRgb(mean(red), mean(green), mean(blue))), weights / count};
}

std::optional<TSVGPaint> TSVGDefinitions::ResolveSVGPaintURL(QStringView value) const {
    QString id = value.toString().section(u'#', 1).section(u')', 0, 0).remove(u'\'').remove(u'"').trimmed();
    for (int step = 0; step <= kMostGradientSteps && !id.isEmpty(); ++step) {
        if (const auto gradient = fGradients.find(id); gradient != fGradients.end())
            return *gradient;
        id = fGradientLinks.value(id);
    }
    return std::nullopt;
}

}
