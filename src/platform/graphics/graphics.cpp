/*
 * Keeps the values of fonts and brushes and turns a font into the QFont that is measured and drawn
 * with. The setters of `TFont` go through `Set`, so that `OnChange` runs only when a value
 * differs. `ToQFont` reads these values at each call and caches nothing; it uses neither colour,
 * charset nor pitch.
 */
#include "platform/graphics/graphics.h"

#include <cmath>
#include <cstdlib>

#include <QFontMetricsF>
#include <QStringList>

#include "platform/desktop/gui_application.h"
#include "platform/events.h"

namespace pixolan {

namespace {

constexpr int DotsPerInch = 96;
constexpr int PointsPerInch = 72;

// Returns the substitute of a font that documents name but that need not be installed.
QString StandIn(const QString& family) {
    static const struct {
        const char* prefix;
        const char* family;
    } table[] = {
        {"Times", "Liberation Serif"},         {"Georgia", "Liberation Serif"},
        {"Courier", "Liberation Mono"},        {"Lucida Console", "Liberation Mono"},
        {"Consolas", "Liberation Mono"},       {"Arial Narrow", "Liberation Sans Narrow"},
        {"Arial", "Liberation Sans"},          {"Helvetica", "Liberation Sans"},
        {"Tahoma", "Liberation Sans"},         {"Verdana", "Liberation Sans"},
        {"Segoe UI", "Liberation Sans"},       {"MS S", "Liberation Sans"},
        {"Microsoft Sans", "Liberation Sans"},
    };
    // The first matching prefix wins, so "Arial Narrow" has to stand before "Arial". Other names
    // get no substitute.
    for (const auto& entry : table)
        if (family.startsWith(QLatin1String(entry.prefix), Qt::CaseInsensitive))
            return QLatin1String(entry.family);
    return family.isEmpty() ? QStringLiteral("Liberation Sans") : QString();
}

// A line height is scaled by the metrics at 1000 pixels, where rounding matters little: if ascent
// and descent make 1250 there, height 20 gives 16 pixels.
int PixelSize(const QFont& family, int height) {
    if (height <= 0)
        return height == 0 ? 12 : -height;
    QFont large(family);
    large.setPixelSize(1000);
    QFontMetricsF metrics(large);
    return std::max(1, int(std::nearbyint(height * 1000 / (metrics.ascent() + metrics.descent()))));
}

}

TFont::TFont(const TFont& other)
    : fName(other.fName), fHeight(other.fHeight), fColor(other.fColor), fStyle(other.fStyle),
      fCharset(other.fCharset), fPitch(other.fPitch) {}

TFont& TFont::operator=(const TFont& other) {
    // Also covers self-assignment. Otherwise the handler of this font, which stays, runs once
    // after all fields are set, not once for each.
    if (*this == other)
        return *this;
    fName = other.fName;
    fHeight = other.fHeight;
    fColor = other.fColor;
    fStyle = other.fStyle;
    fCharset = other.fCharset;
    fPitch = other.fPitch;
    CallHandler(OnChange);
    return *this;
}

// Handlers are not compared, so assigning a font that differs only in its handler does nothing.
bool operator==(const TFont& a, const TFont& b) {
    return a.fName == b.fName && a.fHeight == b.fHeight && a.fColor == b.fColor && a.fStyle == b.fStyle &&
           a.fCharset == b.fCharset && a.fPitch == b.fPitch;
}

template <typename T>
void TFont::Set(T& field, const T& value) {
    if (field == value)
        return;
    // Stored before the call, so that the handler already reads the new value.
    field = value;
    CallHandler(OnChange);
}

void TFont::SetName(const QString& name) {
    Set(fName, name);
}

void TFont::SetHeight(int height) {
    Set(fHeight, height);
}

// Height -11 is 8.25 points and gives 8, and `SetSize(8)` gives -11 again. A positive height gives
// a negative size, such as -12 for 16.
int TFont::Size() const {
    return -int(std::nearbyint(double(fHeight) * PointsPerInch / DotsPerInch));
}

void TFont::SetSize(int points) {
    Set(fHeight, -int(std::round(double(points) * DotsPerInch / PointsPerInch)));
}

void TFont::SetStyle(TFontStyles style) {
    Set(fStyle, style);
}

void TFont::SetColor(TColor color) {
    Set(fColor, color);
}

void TFont::SetCharset(TFontCharset charset) {
    Set(fCharset, charset);
}

void TFont::SetPitch(TFontPitch pitch) {
    Set(fPitch, pitch);
}

QFont ToQFont(const TFont& font, bool smooth) {
    CheckFonts();
    QFont result;
    QString standIn = StandIn(font.Name());
    QStringList families;
    if (!font.Name().isEmpty())
        families << font.Name();
    if (!standIn.isEmpty())
        families << standIn;
    result.setFamilies(families);
    result.setBold(font.Style().Has(fsBold));
    result.setItalic(font.Style().Has(fsItalic));
    result.setUnderline(font.Style().Has(fsUnderline));
    result.setStrikeOut(font.Style().Has(fsStrikeOut));
    result.setHintingPreference(QFont::PreferNoHinting);
    result.setStyleStrategy(QFont::StyleStrategy(smooth ? QFont::NoSubpixelAntialias | QFont::PreferAntialias
                                                        : QFont::NoAntialias));
    // Comes last, as the metrics for a line height depend on the families and style set above.
    result.setPixelSize(PixelSize(result, font.Height()));
    return result;
}

void TBrush::SetColor(TColor color) {
    fColor = color;
    // Patterns keep their style. To get a clear brush, set the style after the colour.
    if (fStyle == bsClear)
        fStyle = bsSolid;
}

}
