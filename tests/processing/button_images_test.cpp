/*
 * Loads button pictures while a program's own file lies in the search path, and checks which
 * picture wins, its size and its tint. The search path and the settings outlive the test, so it
 * resets both before it ends.
 */
#include "processing/convert/button_images.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

TEST(ButtonImages, TheProgramsGoBeforeTheLibrarysOwn) {
    QTemporaryDir folder;
    QDir::setSearchPaths("buttons", {folder.path()});
    QImage glyph(24, 24, QImage::Format_ARGB32);
    glyph.fill(Qt::transparent);
    for (int y = 8; y < 16; ++y)
        for (int x = 8; x < 16; ++x)
            glyph.setPixel(x, y, qRgb(255, 0, 0));
    ASSERT_TRUE(glyph.save(folder.filePath("PXTB_2001.png")));

    TPXGlobalSettings& settings = PXGlobalSettings();
    const TPXImageList* images = PopupMenuImageList();
    ASSERT_TRUE(images);
    ASSERT_EQ(images->size(), 143u);
    for (int place = 0; place < 143; ++place)
        EXPECT_EQ(images->at(place).size(), place == 87 || place > 132 ? QSize(0, 0) : QSize(22, 22))
            << place;
    // Place 1 belongs to number 2001, as the list starts at 2000. The glyph of 24 pixels is scaled
    // to 22, and (11, 11) stays within its red square.
    EXPECT_EQ(images->at(1).size(), QSize(22, 22));
    EXPECT_EQ(images->at(1).pixel(11, 11), qRgb(255, 0, 0));
    EXPECT_EQ(qAlpha(images->at(1).pixel(2, 2)), 0);

    settings.SetPopupMenuImageHue(120);
    EXPECT_EQ(PopupMenuImageList()->at(1).pixel(11, 11), qRgb(0, 255, 0));
    // A hue of -900 gives no list at all, while the tint of -999 below gives grey pictures.
    settings.SetPopupMenuImageHue(-900);
    EXPECT_FALSE(PopupMenuImageList());
    settings.SetPopupMenuImageHue(0);

    const TPXImageList given = LoadImageListFromResources(
        2000, 2002, {.Size = 32, .Tint = -999, .OnAddImage = [](void*, int number, TPXBitmap& bitmap) {
                         if (number == 2002)
                             bitmap.AssignEx(QImage(32, 32, QImage::Format_RGB32));
                     }});
    EXPECT_EQ(given[1].width(), 32);
    EXPECT_TRUE(qGray(given[1].pixel(16, 16)) == qRed(given[1].pixel(16, 16)));
    EXPECT_EQ(given[2].width(), 32) << "the program's own picture";
    QDir::setSearchPaths("buttons", {});
}

}
