/*
 * Replaces the library's default colours with those of the desktop palette when the palette is
 * dark. A colour passes three tests: the palette must be dark, theming must be allowed, and the
 * colour must be in the table of defaults. One that fails comes back as it was, so colours outside
 * the table survive a dark theme. The role then picks the palette entry; for `tcrSystemColor` the
 * colour itself picks it.
 */
#include "foundation/pxxThemes.h"

#include <algorithm>

#include "foundation/pxsettings.h"

namespace pixolan {

namespace {

// The first three are default colours of the library's own controls.
constexpr TColor ThemedColors[] = {0xCEA27D,      0xFCEADA,     0xFFF3E5,     clNone,          clWindow,
                                   clWindowFrame, clWindowText, clHighlight,  clHighlightText, clBtnFace,
                                   clBtnShadow,   clGrayText,   cl3DDkShadow, cl3DLight};

// The group defaults to the active one, so `{QPalette::Base}` is enough for a normal control and
// only disabled parts name a group.
struct TPaletteColor {
    QPalette::ColorRole Role;
    QPalette::ColorGroup Group = QPalette::Active;
};

// `rgb()` drops the alpha of the palette's colour, so a translucent entry is taken as opaque.
TColor ColorOf(const QPalette& palette, TPaletteColor color) {
    return FromQRgb(palette.color(color.Group, color.Role).rgb());
}

// Colours without a case come back unchanged. That includes `clNone` and the three numeric
// defaults, although all four pass the table test in `GetThemedColor`.
TColor SystemColor(const QPalette& palette, TColor color) {
    switch (color) {
    case clWindow:
        return ColorOf(palette, {QPalette::Base});
    case clWindowFrame:
    case clBtnShadow:
        return ColorOf(palette, {QPalette::Mid});
    case clWindowText:
        return ColorOf(palette, {QPalette::WindowText});
    case clHighlight:
        return ColorOf(palette, {QPalette::Highlight});
    case clHighlightText:
        return ColorOf(palette, {QPalette::HighlightedText});
    case clBtnFace:
        return ColorOf(palette, {QPalette::Window});
    case clGrayText:
        return ColorOf(palette, {QPalette::WindowText, QPalette::Disabled});
    case cl3DDkShadow:
        return ColorOf(palette, {QPalette::Shadow});
    case cl3DLight:
        return ColorOf(palette, {QPalette::Midlight});
    default:
        return color;
    }
}

}

// Compares the two lightness values, from 0 to 255, instead of asking for a theme name. A window
// of 45 with text of 240 is dark; equal values count as light.
bool IsCustomStyleActive(const QPalette& palette) {
    return palette.color(QPalette::Window).lightness() < palette.color(QPalette::WindowText).lightness();
}

TColor GetThemedColor(const QPalette& palette, int role, TColor color, bool allowCustomStyle) {
    if (!IsCustomStyleActive(palette) || !(PXGlobalSettings().EnableTheming() || allowCustomStyle) ||
        std::find(std::begin(ThemedColors), std::end(ThemedColors), color) == std::end(ThemedColors))
        return color;
    // From here on, only `tcrSystemColor` still looks at the colour passed in. For example,
    // `clWindow` with the role `tcrButton` gives the palette's button colour, not its base.
    switch (role) {
    case tcrSystemColor:
        return SystemColor(palette, color);
    case tcrEdit:
    case tcrGridCell:
        return ColorOf(palette, {QPalette::Base});
    case tcrEditDisabled:
        return ColorOf(palette, {QPalette::Base, QPalette::Disabled});
    case tcrGradientBase:
    case tcrToolBarBase:
    case tcrButton:
        return ColorOf(palette, {QPalette::Button});
    case tcrBorder:
    case tcrBorder2:
    case tcrGridBorder:
    case tcrGridBorder2:
        return ColorOf(palette, {QPalette::Mid});
    case tcrGridFixedCell:
        return ColorOf(palette, {QPalette::AlternateBase});
    case tcrGridSelectedCell:
        return ColorOf(palette, {QPalette::Highlight});
    case tcrPanelDisabled:
    case tcrPanelDisabled2:
        return ColorOf(palette, {QPalette::Window, QPalette::Disabled});
    case tcrGridText:
        return ColorOf(palette, {QPalette::Text});
    case tcrGridSelectedText:
        return ColorOf(palette, {QPalette::HighlightedText});
    case tcrGrayText:
    case tcrGrayText2:
        return SystemColor(palette, clGrayText);
    case tcrText:
    case tcrText2:
        return SystemColor(palette, clWindowText);
    case tcr3DLight:
        return SystemColor(palette, cl3DLight);
    case tcrToolBarEnd:
    case tcrPanel:
        return ColorOf(palette, {QPalette::Window});
    // Roles are plain ints, so a number outside the enumeration can arrive; it keeps its colour.
    default:
        return color;
    }
}

}
