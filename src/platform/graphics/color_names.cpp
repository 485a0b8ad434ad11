/*
 * Turns colours into text and names into colours, both by searching one table from its start. The
 * two directions differ: ColorToString puts "cl" before a name and writes other colours in
 * hexadecimal, while ColorByName expects names without "cl" and reads no numbers.
 */
#include "platform/graphics/color_names.h"

namespace pixolan {

namespace {

struct TNamedColor {
    QStringView Name;
    TColor Color;
};

// Makes text and constant from one word, so that they can't differ: 3DLight gives "3DLight" and
// cl3DLight.
#define NAMED(name)                                                                                          \
    { u"" #name, cl##name }

constexpr TNamedColor names[] = {
    NAMED(Black),
    NAMED(Maroon),
    NAMED(Green),
    NAMED(Olive),
    NAMED(Navy),
    NAMED(Purple),
    NAMED(Teal),
    NAMED(Gray),
    NAMED(Silver),
    NAMED(Red),
    NAMED(Lime),
    NAMED(Yellow),
    NAMED(Blue),
    NAMED(Fuchsia),
    NAMED(Aqua),
    NAMED(White),
    NAMED(MoneyGreen),
    NAMED(SkyBlue),
    NAMED(Cream),
    NAMED(MedGray),
    NAMED(None),
    NAMED(Default),
    NAMED(ScrollBar),
    NAMED(Background),
    NAMED(ActiveCaption),
    NAMED(InactiveCaption),
    NAMED(Menu),
    NAMED(Window),
    NAMED(WindowFrame),
    NAMED(MenuText),
    NAMED(WindowText),
    NAMED(CaptionText),
    NAMED(ActiveBorder),
    NAMED(InactiveBorder),
    NAMED(AppWorkSpace),
    NAMED(Highlight),
    NAMED(HighlightText),
    NAMED(BtnFace),
    NAMED(BtnShadow),
    NAMED(GrayText),
    NAMED(BtnText),
    NAMED(InactiveCaptionText),
    NAMED(BtnHighlight),
    NAMED(3DDkShadow),
    NAMED(3DLight),
    NAMED(InfoText),
    NAMED(InfoBk),
    NAMED(HotLight),
    NAMED(GradientActiveCaption),
    NAMED(GradientInactiveCaption),
    NAMED(MenuHighlight),
    NAMED(MenuBar),
};

#undef NAMED

}

QString ColorToString(TColor color) {
    // If several names have the same value, the first in the table is returned.
    for (const auto& named : names)
        if (named.Color == color)
            return QLatin1String("cl") + named.Name.toString();
    // Padded to eight digits: 0xABCDEF becomes "$00ABCDEF".
    return u'$' + QString::number(color, 16).toUpper().rightJustified(8, u'0');
}

std::optional<TColor> ColorByName(QStringView name) {
    for (const auto& named : names)
        if (named.Name.compare(name, Qt::CaseInsensitive) == 0)
            return named.Color;
    // QColor also reads forms such as "#ff0000". Only letters are let through, so that these give
    // no colour, and neither does an empty name.
    bool isWord = !name.isEmpty();
    for (QChar c : name)
        isWord = isWord && c.isLetter();
    QColor web = isWord ? QColor(name.toString()) : QColor();
    if (!web.isValid())
        return std::nullopt;
    return FromQRgb(web.rgb());
}

}
