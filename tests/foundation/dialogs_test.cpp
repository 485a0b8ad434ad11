/*
 * Checks that dialogs take their colours and font from the global settings, and that folder tokens
 * and file types are resolved. The settings object outlives a single test, so the tests reset the
 * entries they changed.
 */
#include "foundation/desktop/dialogs.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QColorDialog>
#include <QTemporaryDir>
#include <QTimer>

#include "foundation/definitions/errors.h"
#include "foundation/desktop/folders.h"
#include "foundation/pxsettings.h"
#include "support/printing.h"

namespace pixolan {

TEST(Dialogs, ColorsThatTheUserKeepsStayInTheSettings) {
    TPXGlobalSettings& settings = PXGlobalSettings();
    const QString builtin = settings.ColorDialogCustomColors();
    // ExecuteColorDialog blocks until the dialog closes, so the timer is set first and its
    // callback runs while the dialog is open.
    QTimer::singleShot(0, qApp, [] {
        auto* dialog = qobject_cast<QColorDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        EXPECT_EQ(QColorDialog::customColor(0).rgb(), qRgb(0xDA, 0x70, 0xD6));
        QColorDialog::setCustomColor(1, qRgb(1, 2, 3));
        dialog->reject();
    });
    TColor color = clRed;
    EXPECT_FALSE(ExecuteColorDialog(color));
    EXPECT_EQ(color, clRed);
    // The change is kept although the dialog was rejected. Colours are stored as blue, green, red:
    // qRgb(1, 2, 3) becomes 030201.
    EXPECT_EQ(settings.ColorDialogCustomColors(), QString(builtin).replace("8B3D48", "030201"));
    settings.SetColorDialogCustomColors({});
}

TEST(Dialogs, FontFollowsTheScale) {
    TPXGlobalSettings& settings = PXGlobalSettings();
    const TFont font = GetScaledDialogFont(nullptr);
    EXPECT_LT(font.Height(), -5);
    EXPECT_EQ(settings.DefaultDialogFont_Height(), font.Height());
    // The fraction is cut off, not rounded: -30.9 gives -30.
    settings.SetDefaultDialogFont_Height(-30.9);
    EXPECT_EQ(GetScaledDialogFont(nullptr).Height(), -30);
    settings.SetDefaultDialogFont(std::nullopt);
}

TEST(Folders, TokensAndTypes) {
    EXPECT_EQ(ResolveFolderToken("pxf_appexe_folder"), QApplication::applicationDirPath());
    EXPECT_EQ(ResolveFolderToken("/a"), "/a");
    EXPECT_EQ(GetShellFileTypeName("a.xyzw", true), "XYZW File");
    EXPECT_EQ(GetShellFileTypeName("a.xyzw", false), "");
    EXPECT_THROW(ShellExecuteFile("/missing", sevOpen), EPXException);
}

}
