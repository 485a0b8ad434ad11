/*
 * Picks a font for a name found in a document. The family comes from the installed fonts if the
 * bare name matches one, and otherwise from one of three common families, chosen by parts of the
 * name. Bold and italic are read from the full name, because the search for the family cuts such
 * endings off.
 */
#include "pdf/document/nearest_font.h"

#include <QFontDatabase>
#include <QRegularExpression>

#include "platform/desktop/gui_application.h"
#include "platform/engines/pdf_engine.h"

namespace pixolan {

namespace {

bool Mentions(const QString& name, const char* pattern) {
    return name.contains(
        QRegularExpression(QLatin1String(pattern), QRegularExpression::CaseInsensitiveOption));
}

// "ABCDEF+TimesNewRomanPS-BoldMT" is a part of Times New Roman.
QString NearestFamily(QString name) {
    // Removes the subset prefix, the endings and the spaces, so that "ArialMT" and "Arial,Bold"
    // both become "Arial".
    name.remove(QRegularExpression(QStringLiteral("^[A-Z]{6}\\+|(PS)?(MT)?([-,].*)?$| ")));
    CheckFonts();
    for (const QString& family : QFontDatabase::families())
        if (QString(family).remove(' ').compare(name, Qt::CaseInsensitive) == 0)
            return family;
    // This has to come before the test for serifs, whose `^cm[rbt]` would also match a name such
    // as "cmtt10".
    if (Mentions(name, "courier|mono|nimbusmon|^cmtt|^sftt"))
        return QStringLiteral("Courier New");
    const bool serifs =
        Mentions(name, "times|roman|nimbusrom|serif|georgia|garamond|cambria|^cm[rbt]|^sf[rbt]");
    // "Sans" outweighs the rest, as "MicrosoftSansSerif" mentions serifs too.
    return serifs && !Mentions(name, "sans") ? QStringLiteral("Times New Roman") : QStringLiteral("Arial");
}

}

TFont NearestFont(const TPdfTextStyle& text) {
    TFont font;
    font.SetName(NearestFamily(text.FontName));
    TFontStyles style;
    if (Mentions(text.FontName, "bold|black|cmbx|nimbusrom.*medi"))
        style.Include(fsBold);
    if (Mentions(text.FontName, "italic|oblique|cmti|ital$"))
        style.Include(fsItalic);
    font.SetStyle(style);
    // TColor has red in the lowest byte, so red and blue change places: 0xFF0000 becomes 0x0000FF.
    font.SetColor(TColor(qRgba(qBlue(text.Color), qGreen(text.Color), qRed(text.Color), 0)));
    return font;
}

}
