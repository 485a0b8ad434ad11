// EXIF values as people write them: "1/250" seconds, "f/2.8", "1/300 inch". Exposure and aperture are also
// kept as APEX values: the exposure in seconds is 2^-Tv, the f-number sqrt(2)^Av.
#include <cmath>

#include <QLocale>

#include "foundation/definitions/errors.h"
#include "foundation/text/numbers.h"
#include "params/exif/exif_fields.h"
#include "params/io_params.h"

namespace pixolan {

static void RemoveEnding(QString& text, const char* ending) {
    if (text.endsWith(QLatin1String(ending), Qt::CaseInsensitive))
        text.chop(int(std::strlen(ending)));
}

static QString WithoutSeconds(QString text) {
    RemoveEnding(text, " seconds");
    RemoveEnding(text, " second");
    return text;
}

// Returns the text after "1/".
static QString Denominator(const QString& text) {
    // The callers only test whether "1/" occurs somewhere, so a text like "2 1/3" ends here with
    // an exception instead of being read as a third.
    if (!text.startsWith("1/"))
        throw EPXException("Not a fraction");
    return text.mid(2);
}

// Keeps infinities and NaN, which come from divisions by zero and from logarithms of zero or
// negative numbers, out of the fields.
static double Finite(double value) {
    if (!std::isfinite(value))
        throw EPXException("Not a float");
    return value;
}

// The shortest form in the user's locale, without thousand separators.
static QString PlainFloat(double value) {
    QLocale locale;
    locale.setNumberOptions(QLocale::OmitGroupSeparator);
    return locale.toString(value, 'g', QLocale::FloatingPointShortest);
}

QString TIOExifFields::EXIF_ExposureTime2() const {
    // Longer times lose their fraction: 1.3 gives "1".
    if (fExposureTime > 1)
        return QString::number(std::nearbyint(fExposureTime), 'f', 0);
    // 0.004 gives 1 / 0.004 = 250 and so "1/250"; exactly one second gives "1/1". Zero and
    // negative times give an empty text.
    return fExposureTime > 0 ? "1/" + QString::number(std::nearbyint(1 / fExposureTime), 'f', 0) : QString();
}

void TIOExifFields::SetEXIF_ExposureTime2(const QString& value) {
    QString text = WithoutSeconds(value);
    if (text.contains("1/")) {
        SetEXIF_ExposureTime(Finite(1 / StrToFloatAnySep(Denominator(text))));
        return;
    }
    bool isNumber = false;
    int seconds = text.toInt(&isNumber);
    // Without "1/" only whole seconds are accepted: "2 seconds" gives 2, but "0.5" throws.
    if (!isNumber)
        throw EPXException("Not an integer");
    SetEXIF_ExposureTime(seconds);
}

QString TIOExifFields::EXIF_FNumber2() const {
    // 0 and -1 both stand for a missing f-number and give an empty text.
    return fFNumber == 0 || fFNumber == -1 ? QString() : "f/" + PlainFloat(fFNumber);
}

void TIOExifFields::SetEXIF_FNumber2(const QString& value) {
    QString text = value;
    // The letter and the slash are removed separately, so "f/2.8", "F2.8" and "2.8" all end up as
    // "2.8". The fallback of -1 is a value that the getter shows as an empty text.
    if (text.startsWith('f', Qt::CaseInsensitive))
        text.remove(0, 1);
    if (text.startsWith('/'))
        text.remove(0, 1);
    SetEXIF_FNumber(StrToFloatAnySepDef(text, -1));
}

QString TIOExifFields::EXIF_ShutterSpeedValue2() const {
    const double speed = std::exp2(fShutterSpeedValue);
    // The power overflows to infinity for large values and becomes 0 for very negative ones, which
    // would break the division below.
    if (fShutterSpeedValue == -1 || fShutterSpeedValue >= 10000 || !std::isfinite(speed) || speed <= 0)
        return {};
    // The speed is the reciprocal of the time: a value of 8 gives 256 and so "1/256", while -2
    // gives 0.25 and so "4" seconds.
    return speed > 1 ? "1/" + FormatFloatPlaces(speed, 1, true) : FormatFloatPlaces(1 / speed, 1, true);
}

void TIOExifFields::SetEXIF_ShutterSpeedValue2(const QString& value) {
    QString text = WithoutSeconds(value);
    // The denominator is already the speed, so "1/256" gives log2(256) = 8; plain seconds are
    // inverted first, so "4" gives -2. A time of 0 has an infinite logarithm and throws.
    const double speed =
        text.contains("1/") ? StrToFloatAnySep(Denominator(text)) : 1 / StrToFloatAnySep(text);
    SetEXIF_ShutterSpeedValue(Finite(std::log2(speed)));
}

static QString ApertureText(double apex) {
    // Halving the exponent takes the square root: 4 gives 2^2 and so "f/4".
    const double number = std::exp2(apex / 2);
    if (apex == -1 || apex >= 10000 || !std::isfinite(number))
        return {};
    QString text = FormatFloatPlaces(number, 1, true);
    // Very negative values are rounded to "0", which isn't a usable f-number.
    return text == "0" ? QString() : "f/" + text;
}

static double ApertureFromText(QString text) {
    if (text.startsWith("f/", Qt::CaseInsensitive))
        text.remove(0, 2);
    // The inverse of ApertureText: "f/4" gives 2 * log2(4) = 4. Zero and negative numbers throw.
    return Finite(2 * std::log2(StrToFloatAnySep(text)));
}

QString TIOExifFields::EXIF_ApertureValue2() const {
    return ApertureText(fApertureValue);
}
void TIOExifFields::SetEXIF_ApertureValue2(const QString& text) {
    SetEXIF_ApertureValue(ApertureFromText(text));
}
QString TIOExifFields::EXIF_MaxApertureValue2() const {
    return ApertureText(fMaxApertureValue);
}
void TIOExifFields::SetEXIF_MaxApertureValue2(const QString& text) {
    SetEXIF_MaxApertureValue(ApertureFromText(text));
}

static QString ResolutionText(double value) {
    return value == 0 || value == -1 ? QString() : "1/" + PlainFloat(value);
}

static double ResolutionFromText(QString text) {
    RemoveEnding(text, " inch");
    // The field holds the denominator itself, so "1/300 inch" gives 300, and a bare "300" throws.
    return StrToFloatAnySep(Denominator(text));
}

QString TIOParams::EXIF_XResolution2() const {
    return ResolutionText(fXResolution);
}
void TIOParams::SetEXIF_XResolution2(const QString& text) {
    SetEXIF_XResolution(ResolutionFromText(text));
}
QString TIOParams::EXIF_YResolution2() const {
    return ResolutionText(fYResolution);
}
void TIOParams::SetEXIF_YResolution2(const QString& text) {
    SetEXIF_YResolution(ResolutionFromText(text));
}

}
