/*
 * Turns the texts of SVG attributes into finite numbers, pixels, colours and matrices, and writes
 * a matrix back as text. Numbers are scanned in two steps: `EndOfNumber` finds where one ends, and
 * `ValueOf` converts that piece, so lengths, colour functions and transform lists share one
 * grammar and one limit. Lists are read with a `position` that the caller keeps and that moves
 * forward with each number. Lengths that can't be read give the caller's fallback, while number
 * lists with too few or too many values raise EPXException. No state is kept between calls.
 */
#include "layers/svg/svg_values.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include <QColor>
#include <QVarLengthArray>

#include "foundation/colors/color_spaces.h"
#include "foundation/definitions/errors.h"
#include "foundation/geometry/measuring.h"
#include "foundation/pxsettings.h"
#include "layers/svg/svg_document.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// Products of a few such numbers are still finite.
constexpr double LargestNumber = 1e30;
constexpr double Farthest = 1e6;

struct TUnit {
    QStringView Name;
    double Pixels;
};
// The entry with the empty name makes a plain number count as pixels. The factors assume 96 pixels
// to an inch, so 1 cm is 96 / 2.54, or about 37.795. Names are compared exactly, and a unit that
// isn't listed leads to the fallback.
constexpr TUnit Units[] = {{u"", 1},        {u"px", 1},      {u"in", 96}, {u"cm", 37.795},
                           {u"mm", 3.7795}, {u"pt", 1.3333}, {u"pc", 16}};
constexpr TUnit FontSizes[] = {{u"xx-small", 8}, {u"x-small", 32.0 / 3}, {u"small", 40.0 / 3},
                               {u"medium", 16},  {u"large", 56.0 / 3},   {u"x-large", 24},
                               {u"xx-large", 32}};

// Returns the end of the number that begins at `start`, or `start` if there is none.
qsizetype EndOfNumber(QStringView text, qsizetype start) {
    qsizetype at = start;
    const auto skip = [&](char16_t one, char16_t other) {
        const bool found = at < text.size() && (text[at] == one || text[at] == other);
        at += found;
        return found;
    };
    const auto skipDigits = [&] {
        const qsizetype first = at;
        while (at < text.size() && text[at] >= u'0' && text[at] <= u'9')
            ++at;
        return at > first;
    };
    skip(u'+', u'-');
    bool hasDigits = skipDigits();
    // A second dot isn't taken, so "1.5.5" gives 1.5, and the next read begins at ".5".
    if (skip(u'.', u'.'))
        hasDigits |= skipDigits();
    // A sign or a dot alone is no number, but "5." and ".5" are.
    if (!hasDigits)
        return start;
    const qsizetype mantissaEnd = at;
    if (!skip(u'e', u'E'))
        return at;
    skip(u'+', u'-');
    // An `e` without digits after it isn't an exponent. In "2em" the scan goes back to the end of
    // "2", which leaves "em" as the unit.
    return skipDigits() ? at : mantissaEnd;
}

// Needs a piece that `EndOfNumber` has delimited, and that isn't empty. from_chars doesn't accept
// a leading plus, so it is cut off. It leaves `value` untouched if the number is out of range:
// "1e400" gives 0, while "1e35" is a valid double and becomes 1e30.
double ValueOf(QStringView number) {
    QVarLengthArray<char, 32> bytes;
    for (QChar c : number.sliced(number[0] == u'+'))
        bytes.append(char(c.unicode()));
    double value = 0; // also the result beyond the range of a double
    std::from_chars(bytes.begin(), bytes.end(), value);
    return std::clamp(value, -LargestNumber, LargestNumber);
}

// `Unit` is a view into the parsed text and must not outlive it.
struct TMeasure {
    double Number;
    QStringView Unit;
};

std::optional<TMeasure> ParseMeasure(QStringView text) {
    text = text.trimmed();
    const qsizetype end = EndOfNumber(text, 0);
    if (end == 0)
        return std::nullopt;
    return TMeasure{ValueOf(text.first(end)), text.sliced(end).trimmed()};
}

// Keeps the rule that full transparency is clNone with an opacity of 0. An opacity above 1 counts
// as 1, so an alpha of 255 can be passed as it is.
TSVGPaint PaintOf(TColor color, double opacity) {
    return opacity > 0 ? TSVGPaint{color, std::min(opacity, 1.0)} : TSVGPaint{clNone, 0};
}

// All parameters are between 0 and 1.
TColor ColorOfHsl(double hue, double saturation, double lightness) {
    // Each channel is the same curve over the hue, read at another offset. For a hue of 1/3, full
    // saturation and a lightness of 0.5, the places are 4, 0 and 8 and the shifts 1, -1 and 1,
    // which gives 0, 255, 0: green.
    const auto part = [&](int twelfth) {
        const double place = std::fmod(twelfth + 12 * hue, 12);
        const double shift = std::clamp(std::min(place - 3, 9 - place), -1.0, 1.0);
        return int(std::lround(255 * (lightness - saturation * std::min(lightness, 1 - lightness) * shift)));
    };
    return FromQRgb(qRgb(part(0), part(8), part(4)));
}

// "rgb(1, 2, 3)", "rgba(10%, 20%, 30%, .5)", "hsl(120deg 50% 50% / 50%)"
TSVGPaint ParseColorFunction(QStringView text, TColor fallback) {
    const bool isHsl = text.startsWith(u'h', Qt::CaseInsensitive);
    const std::array<double, 4> wholes =
        isHsl ? std::array{360.0, 100.0, 100.0, 1.0} : std::array{255.0, 255.0, 255.0, 1.0};
    // The opacity stays 1 if the text has only three numbers. Fewer than three give the fallback.
    std::array<double, 4> parts{0, 0, 0, 1};
    qsizetype position = text.indexOf(u'(') + 1;
    for (size_t i = 0; i < parts.size(); ++i) {
        const std::optional<double> number = ReadSVGNumber(text, position);
        if (!number && i < 3)
            return {fallback};
        if (!number)
            break;
        // In "rgb(20%, 51, 0)" both 20 / 100 and 51 / 255 give 0.2, which ends as the byte 51.
        const double part = *number / (text.sliced(position).startsWith(u'%') ? 100 : wholes[i]);
        // The hue is an angle and wraps: -90 degrees become 0.75, like 270. The other parts stop
        // at their limits.
        parts[i] = isHsl && i == 0 ? part - std::floor(part) : std::clamp(part, 0.0, 1.0);
        // Skips the unit, and the slash before the opacity.
        while (position < text.size() &&
               (text[position].isLetter() || QStringView(u" %/").contains(text[position])))
            ++position;
    }
    const auto byte = [&](int i) { return int(std::lround(255 * parts[size_t(i)])); };
    return PaintOf(isHsl ? ColorOfHsl(parts[0], parts[1], parts[2])
                         : FromQRgb(qRgb(byte(0), byte(1), byte(2))),
                   parts[3]);
}

}

// Numbers need no separator if a sign divides them: "10-5" gives 10 and then -5.
std::optional<double> ReadSVGNumber(QStringView text, qsizetype& position) {
    while (position < text.size() && (text[position] <= u' ' || text[position] == u','))
        ++position;
    const qsizetype start = std::exchange(position, EndOfNumber(text, position));
    if (position == start)
        return std::nullopt;
    return ValueOf(text.sliced(start, position - start));
}

TSVGNumbers ReadSVGNumbers(QStringView text, qsizetype& position, int count) {
    TSVGNumbers numbers;
    // A `count` of -1 is never reached, so the loop runs until no number follows, and the test for
    // too few can't raise. Values that aren't read stay 0, which `ApplySVGTransformList` uses for
    // absent parameters.
    while (numbers.Count != count) {
        const std::optional<double> number = ReadSVGNumber(text, position);
        if (!number)
            break;
        if (size_t(numbers.Count) == numbers.Values.size())
            throw EPXException("Unexpected values in tag");
        numbers.Values[size_t(numbers.Count++)] = *number;
    }
    if (numbers.Count < count)
        throw EPXException(FormatTextDot(numbers.Count == 0 ? "No parameters found for command (Index: %d)"
                                                            : "Invalid params for command (Index: %d)",
                                         position + 1));
    return numbers;
}

// "50%" of a `whole` of 200 gives 100, and "2em" with an `em` of 18 gives 36.
double ParseSVGLength(QStringView text, double whole, double fallback, double em) {
    const std::optional<TMeasure> measure = ParseMeasure(text);
    if (!measure)
        return fallback;
    if (measure->Unit == u"%")
        return std::clamp(measure->Number * whole / 100, -LargestNumber, LargestNumber);
    if (measure->Unit == u"em")
        return measure->Number * em;
    for (const TUnit& unit : Units)
        if (measure->Unit == unit.Name)
            return measure->Number * unit.Pixels;
    return fallback;
}

// Both percentages and `em` refer to the font around: with 16 pixels there, "150%" and "1.5em"
// give 24.
double ParseSVGFontSize(QStringView text, double outer, double fallback) {
    for (const TUnit& size : FontSizes)
        if (text == size.Name)
            return size.Pixels;
    return ParseSVGLength(text, outer, fallback, outer);
}

QStringView FirstOfSVGList(QStringView list) {
    return {list.begin(),
            std::find_if(list.begin(), list.end(), [](QChar c) { return c <= u' ' || c == u','; })};
}

QRectF ReadSVGBounds(const TSVGElement& element, QSizeF whole) {
    return {ParseSVGLength(element.Attribute(u"x"), whole.width(), 0),
            ParseSVGLength(element.Attribute(u"y"), whole.height(), 0),
            ParseSVGLength(element.Attribute(u"width"), whole.width(), 0),
            ParseSVGLength(element.Attribute(u"height"), whole.height(), 0)};
}

std::optional<QRectF> ParseSVGViewBox(QStringView text) {
    // A part that isn't a length counts as 0, so the box can be empty. Callers have to test this
    // before they divide by its size.
    const QStringList parts = text.toString().replace(u',', u' ').simplified().split(u' ');
    if (parts.size() < 4)
        return std::nullopt;
    const auto length = [&](int index) { return ParseSVGLength(parts[index], 0, 0); };
    return QRectF(length(0), length(1), length(2), length(3));
}

QRectF FitSVGViewBox(QSizeF viewBox, QSizeF place, QStringView fit) {
    if (fit.contains(u"none"))
        return {{0, 0}, place};
    // A view box of 100 x 50 in a place of 200 x 200 becomes 200 x 100 and, when centred, starts
    // at y = 50. With "slice" it becomes 400 x 200 and starts at x = -100, as the difference is
    // negative. Without any alignment in `fit`, the share is 0.5.
    const QSizeF shown =
        viewBox.scaled(place, fit.contains(u"slice") ? Qt::KeepAspectRatioByExpanding : Qt::KeepAspectRatio);
    const auto share = [fit](QStringView least, QStringView most) {
        return fit.contains(least) ? 0 : fit.contains(most) ? 1 : 0.5;
    };
    return {QPointF((place.width() - shown.width()) * share(u"xMin", u"xMax"),
                    (place.height() - shown.height()) * share(u"YMin", u"YMax")),
            shown};
}

TSVGPaint ParseSVGPaint(QStringView text, TColor fallback) {
    text = text.trimmed();
    for (QStringView name : {u"rgb(", u"rgba(", u"hsl(", u"hsla("})
        if (text.startsWith(name, Qt::CaseInsensitive))
            return ParseColorFunction(text, fallback);
    // "#RGBA" and "#RRGGBBAA"
    if (text.startsWith(u'#') && (text.size() == 5 || text.size() == 9)) {
        // "#f008" ends in one digit of opacity: 8 / 15, or about 0.53. The rest, "#f00", is too
        // short to enter this branch again.
        const qsizetype digits = text.size() / 4;
        bool isNumber;
        const int alpha = text.last(digits).toInt(&isNumber, 16);
        return isNumber ? PaintOf(ParseSVGColor(text.chopped(digits), fallback),
                                  alpha / (digits == 1 ? 15.0 : 255.0))
                        : TSVGPaint{fallback};
    }
    // Qt's names are those of SVG. Ours come second: a few of them stand for other colours.
    if (!text.isEmpty() && text[0].isLetter())
        if (const QColor named = QColor::fromString(text); named.isValid())
            return PaintOf(FromQRgb(named.rgb()), named.alpha());
    // Texts such as "#f00", which don't begin with a letter, get here without asking Qt, and so do
    // names that Qt doesn't know.
    return {text.isEmpty() ? fallback : HtmlToColor(text.toString(), fallback)};
}

// Each QTransform call puts its step before those made so far, so the list can be read from left
// to right. "translate(10) scale(2)" takes x = 1 first to 2 and then to 12, before `outer`
// applies. Functions with unknown names change nothing.
QTransform ApplySVGTransformList(QStringView list, QTransform outer) {
    qsizetype position = 0;
    for (qsizetype open; (open = list.indexOf(u'(', position)) >= 0;) {
        QStringView name = list.sliced(position, open - position).trimmed();
        // Functions may be separated by a comma, which is then in front of the name.
        name = name.sliced(name.lastIndexOf(u',') + 1).trimmed();
        position = open + 1;
        const TSVGNumbers n = ReadSVGNumbers(list, position, -1);
        // A single number of `scale` holds for both axes. `rotate` turns around the point in its
        // second and third number, or around the origin if they are absent. `matrix` is ignored
        // unless it has exactly six numbers.
        if (name == u"translate")
            outer.translate(n[0], n[1]);
        else if (name == u"scale")
            outer.scale(n.Or(0, 1), n.Or(1, n.Or(0, 1)));
        else if (name == u"rotate")
            outer.translate(n[1], n[2]).rotate(std::fmod(n[0], 360)).translate(-n[1], -n[2]);
        else if (name == u"skewX")
            outer.shear(std::tan(DegreesToRadians(n[0])), 0);
        else if (name == u"skewY")
            outer.shear(0, std::tan(DegreesToRadians(n[0])));
        else if (name == u"matrix" && n.Count == 6)
            outer = QTransform(n[0], n[1], n[2], n[3], n[4], n[5]) * outer;
        // Limited after each function, as a long list of large scales would otherwise leave the
        // range of a double.
        const auto limited = [](double value) { return std::clamp(value, -LargestNumber, LargestNumber); };
        outer = {limited(outer.m11()), limited(outer.m12()), limited(outer.m21()),
                 limited(outer.m22()), limited(outer.dx()),  limited(outer.dy())};
        // Whatever follows the last number is skipped up to the bracket. Without a bracket, the
        // list ends here.
        const qsizetype close = list.indexOf(u')', position);
        position = close < 0 ? list.size() : close + 1;
    }
    return outer;
}

// The numbers have the order that `ApplySVGTransformList` expects, and their shortest form still
// reads back as the same double.
QString SVGTransformText(const QTransform& m) {
    const auto list = [](std::initializer_list<double> numbers) {
        QStringList texts;
        for (double number : numbers)
            texts << QString::number(number, 'g', QLocale::FloatingPointShortest);
        return u'(' + texts.join(u',') + u')';
    };
    if (m.isIdentity())
        return {};
    if (m.type() == QTransform::TxTranslate)
        return QLatin1String("translate") + list({m.dx(), m.dy()});
    return QLatin1String("matrix") + list({m.m11(), m.m12(), m.m21(), m.m22(), m.dx(), m.dy()});
}

// NaN needs its own test, because clamp would return it unchanged.
double LimitSVGCoordinate(double value) {
    return std::isnan(value) ? 0 : std::clamp(value, -Farthest, Farthest);
}

QSizeF LimitSVGPage(QSizeF size) {
    // At least 1, as the loop would never end with a negative limit. For a limit of 2000, a page
    // of 5000 x 1000 becomes 2500 x 500 and then 1250 x 250, so its proportions stay.
    const int largest = std::max(PXGlobalSettings().SVGParams().MaxLayerSize, 1);
    while (std::max(size.width(), size.height()) > largest)
        size /= 2;
    return size;
}

}
