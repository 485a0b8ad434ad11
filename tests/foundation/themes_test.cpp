/*
 * Checks that GetThemedColor() replaces a default colour by one from a dark palette and leaves
 * light palettes and chosen colours alone.
 */
#include <gtest/gtest.h>

#include "foundation/pxsettings.h"
#include "foundation/pxxThemes.h"

namespace pixolan {
namespace {

TEST(Themes, OnlyDefaultColoursFollowADarkTheme) {
    // The arguments are the button colour and then the window colour. They differ slightly, so the
    // results show that a panel takes the window colour, 49, 50, 51.
    const QPalette light(QColor(240, 240, 240), QColor(239, 239, 239));
    QPalette dark(QColor(50, 50, 50), QColor(49, 50, 51));
    dark.setColor(QPalette::Base, QColor(1, 2, 3));

    EXPECT_EQ(GetThemedColor(light, tcrPanel, clBtnFace), clBtnFace);
    EXPECT_EQ(GetThemedColor(dark, tcrPanel, clBtnFace), RGB(49, 50, 51));
    EXPECT_EQ(GetThemedColor(dark, tcrSystemColor, clWindow), RGB(1, 2, 3));
    EXPECT_EQ(GetThemedColor(dark, tcrSystemColor, 0xFCEADA), 0xFCEADAu);
    EXPECT_EQ(GetThemedColor(dark, tcrEdit, 0xFCEADA), RGB(1, 2, 3));
    EXPECT_EQ(GetThemedColor(dark, tcrPanel, clRed), clRed);
    EXPECT_EQ(GetThemedColor(dark, 30, clBtnFace), clBtnFace);

    // The last argument of GetThemedColor() overrides this switch. The settings are global, so it
    // has to be turned on again for other tests.
    PXGlobalSettings().SetEnableTheming(false);
    EXPECT_EQ(GetThemedColor(dark, tcrPanel, clBtnFace), clBtnFace);
    EXPECT_EQ(GetThemedColor(dark, tcrPanel, clBtnFace, true), RGB(49, 50, 51));
    PXGlobalSettings().SetEnableTheming(true);
}

}

}
