/*
 * Prints ten grey pictures as contact sheets and examines the text of the printed pages, the
 * pixels of a sheet drawn into a bitmap, or the names of the saved files. The pictures come from a
 * view without a window, to which the IO component is attached, so captions, font and selection
 * are set there, while fSheet holds the layout. Each picture has a grey value of its own, which
 * tells where it has landed.
 */
#include <QTemporaryDir>
#include <gmock/gmock.h>

#include "io/fake_mview.h"
#include "io/pxmio.h"
#include "support/numbered_pictures.h"
#include "support/printed_pages.h"

using namespace pixolan;
using testing::ElementsAre;

namespace {

class ContactSheets : public testing::Test {
protected:
    ContactSheets() {
        AppendNumbered(fView.List, {10, 20, 30, 40, 50, 60, 70, 80, 90, 100});
        fIO.SetAttachedMView(&fView);
    }

    TFakeMView fView;
    // Declared after fView, so that it is destroyed first, while the attached view still exists.
    TPixolanMIO fIO;
    TPXContactSheet fSheet{.Columns = 3, .Rows = 3};
};

}

TEST_F(ContactSheets, ArePrintedWithHeadingsAndCaptions) {
    const TPrintedPages printed;
    fSheet.Heading.Text = "Sheet###";
    fView.List.GetImageInfo(9)->BottomText = "Tenth";
    fIO.PrintImages(nullptr, fSheet);
    // Nine cells a page leave the tenth picture for page 2. The form feeds are replaced first,
    // because simplified() would turn them into spaces.
    EXPECT_EQ(printed.Text().replace('\f', '|').simplified(), "Sheet |Sheet Page 2 Tenth |");
}

TEST_F(ContactSheets, HaveWholeNamesWhereTheDesktopHasLargeLetters) {
    fView.List.GetImageInfo(0)->BottomText = "IMG_20241.jpg";
    for (const int height : {-11, -24}) {
        const TPrintedPages printed;
        fView.Font.SetHeight(height);
        fIO.PrintImages(nullptr, fSheet);
        EXPECT_THAT(printed.Text().toStdString(), testing::HasSubstr("IMG_20241.jpg")) << height;
    }
}

TEST_F(ContactSheets, HaveWholeNamesBelowLargePictures) {
    const TPrintedPages printed;
    fView.List.GetImageInfo(0)->BottomText = "Birthday of our grandmother, 2024 (17).jpg";
    fIO.PrintImages(nullptr, {.Columns = 1, .Rows = 2});
    EXPECT_THAT(printed.Text().toStdString(),
                testing::HasSubstr("Birthday of our grandmother, 2024 (17).jpg"));
}

TEST_F(ContactSheets, HaveEachImageCentredInItsCell) {
    // Gives cells of 60 x 60 pixels at 5, 75 and 145.
    fSheet.Margins = {5, 5, 5, 5};
    // Of 210 pixels, the margins take 10 and the two gaps 20, which leaves 180 for three cells.
    fSheet.HorizSpace = fSheet.VertSpace = 10;
    fSheet.BackgroundColor = 0xC8C8C8;
    TPXBitmap sheet;
    ASSERT_EQ(fIO.PrintImagesToBitmap(&sheet, {210, 210}, fSheet, 0), 2);
    const auto at = [&](int x, int y) { return int(sheet.Pixels(x, y).g); };
    // This row crosses the sixth picture, whose grey is 60. A black border of one pixel lies
    // outside the cell, then follows the background, 200.
    EXPECT_THAT(
        (std::vector{at(143, 100), at(144, 100), at(145, 100), at(204, 100), at(205, 100), at(206, 100)}),
        ElementsAre(200, 0, 60, 60, 0, 200));
    // The picture takes 40 of the cell's 60 rows, 85 to 124, with 10 free above and 10 below.
    EXPECT_THAT((std::vector{at(170, 84), at(170, 85), at(170, 124), at(170, 125)}),
                ElementsAre(200, 60, 60, 200));

    fIO.PrintImagesToBitmap(&sheet, {210, 210}, fSheet, 1);
    EXPECT_THAT((std::vector{at(30, 30), at(100, 30)}), ElementsAre(100, 200));
    fView.Selection = {4, 1};
    fSheet.SelectedOnly = true;
    // Selected pictures are printed in the order of the selection: index 4, grey 50, comes before
    // index 1, grey 20.
    EXPECT_EQ(fIO.PrintImagesToBitmap(&sheet, {210, 210}, fSheet, 0), 1);
    EXPECT_THAT((std::vector{at(30, 30), at(100, 30), at(170, 30)}), ElementsAre(50, 20, 200));
}

TEST_F(ContactSheets, APhotographCastsAsWideAShadowAsItsThumbnail) {
    const auto shadowWidth = [](int side) {
        TPixolanMIO io;
        io.PXMBitmap()->AppendImage(TPXBitmap(side, side, TColor(clRed)));
        TPXBitmap sheet;
        io.PrintImagesToBitmap(&sheet, {300, 300},
                               {.Columns = 1, .Rows = 1, .CellBorder = false, .DropShadow = true}, 0);
        // The picture's red is 255, so the shadow is what falls below 220. A cell border would be
        // counted as well, so it is switched off.
        int grey = 0;
        for (int x = 150; x < 300; ++x)
            grey += sheet.Pixels(x, 150).r < 220;
        return grey;
    };
    EXPECT_GT(shadowWidth(150), 4);
    EXPECT_NEAR(shadowWidth(1500), shadowWidth(150), 3);
}

TEST_F(ContactSheets, AreSavedUnderNumberedNamesOrNotAtAll) {
    const QTemporaryDir folder;
    const TPrintedPages printed;
    for (const TPXContactSheet& roomless :
         {TPXContactSheet{.Columns = 0}, TPXContactSheet{.Margins = {60, 0, 60, 0}}}) {
        EXPECT_THROW(fIO.PrintImagesToFile(folder.filePath("none.jpg"), 80, {100, 100}, roomless, -1),
                     EPXException);
        EXPECT_THROW(fIO.PrintImages(nullptr, roomless), EPXException);
    }
    EXPECT_FALSE(QFile::exists(printed.FileName()));
    fSheet.Rows = 1;
    fSheet.Columns = 4;
    // Ten pictures at four a page make three files. The number goes before the last dot, so that
    // v1.2 stays whole.
    fIO.PrintImagesToFile(folder.filePath("v1.2.JPG"), 80, {100, 100}, fSheet, -1);
    EXPECT_THAT(QDir(folder.path()).entryList(QDir::Files),
                ElementsAre("v1.2.JPG", "v1.2_2.JPG", "v1.2_3.JPG"));
}
