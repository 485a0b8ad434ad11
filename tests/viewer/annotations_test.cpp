// Writes layers to files as annotations, and reads them back.
#include <functional>

#include <gtest/gtest.h>

#include "bitmap/metadata/imaging_annot.h"
#include "bitmap/metadata/pixolan_annot.h"
#include "io/pixolanio.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/text_layer.h"
#include "processing/pixolanproc.h"
#include "support/printing.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

namespace {

// fView holds a white page with three marks as layers above it; fOther is the view into which the
// tests load the file.
class Annotations : public testing::Test {
protected:
    Annotations() {
        fView.Assign(TPXBitmap(200, 100, clWhite));
        TPXImagingAnnot marks;
        // Blue comes first in this colour, so {0, 0, 255, 0} is red.
        marks.AddObject({.attrib = {.uType = pxmkFilledRectangle,
                                    .lrBounds = {10, 10, 50, 40},
                                    .rgbColor1 = {0, 0, 255, 0}}});
        // The points count from the upper left corner of the bounds: {0, 60} is (60, 80) on the
        // page and {60, 0} is (120, 20).
        marks.AddObject(
            {.attrib = {.uType = pxmkLine, .lrBounds = {60, 20, 120, 80}, .bHighlighting = 1, .uLineSize = 3},
             .points = {{0, 60}, {60, 0}}});
        // The height is in tenths of a point: 120 is 12 points, which are 16 pixels at 96 DPI and
        // come back as -16. The weight of 700 comes back as bold.
        marks.AddObject({.attrib = {.uType = pxmkNote,
                                    .lrBounds = {130, 10, 190, 60},
                                    .lfFont = {.lfHeight = 120, .lfWeight = 700}},
                         .text = "Caf\xC3\xA9"});
        marks.CopyToTPixolanView(&fView);
    }

    // After writing, the stream stands at its end, so it must be rewound before reading.
    void ReopenAs(TIOFileType fileType) {
        TMemoryStream file;
        fView.IO().SaveToStream(file, fileType);
        file.SetPosition(0);
        ASSERT_TRUE(fOther.IO().LoadFromStream(file, 0));
    }

    // A template, as both kinds of annotations offer the same two calls. They must belong to
    // fOther, whose layers are examined after the copying.
    template <typename Stored>
    void ExpectTheLayersIn(const Stored& annotations) {
        annotations.CopyToTPixolanView();
        // The background and the three marks. Without the assertion a missing layer would be asked
        // for below.
        ASSERT_EQ(fOther.LayersCount(), 4);
        auto& line = dynamic_cast<TPXLineLayer&>(fOther.GetLayer(2));
        EXPECT_EQ(line.LinePoint1(), (TPoint{60, 80}));
        EXPECT_EQ(line.LinePoint2(), (TPoint{120, 20}));
        // Highlighting comes back as half transparency.
        EXPECT_EQ(line.Transparency(), 127);
        auto& note = dynamic_cast<TPXTextLayer&>(fOther.GetLayer(3));
        EXPECT_EQ(note.Text(), QString::fromUtf8("Caf\xC3\xA9"));
        EXPECT_EQ(note.Font()->Height(), -16);
        EXPECT_TRUE(note.Font()->Style().Has(fsBold));

        TPXBitmap page(200, 100, clWhite);
        // Drawing needs no view. The first pixel lies within the rectangle from (10, 10) to (50,
        // 40), the second one below it.
        annotations.DrawToBitmap(page);
        EXPECT_EQ(page.Pixels(30, 25), (TRGB{0, 0, 255}));
        EXPECT_EQ(page.Pixels(30, 70), (TRGB{255, 255, 255}));
    }

    TPixolanView fView, fOther;
};

}

TEST_F(Annotations, SurviveAsMarksInATIFF) {
    fView.IO().Params().ImagingAnnot().CopyFromTPixolanView();
    ReopenAs(ioTIFF);
    ExpectTheLayersIn(fOther.IO().Params().ImagingAnnot());
    // An object that stands alone belongs to no view, so there is nowhere to copy to.
    EXPECT_THROW(TPXImagingAnnot().CopyToTPixolanView(), EPXException);
}

TEST_F(Annotations, SurviveAsLayersInAJPEG) {
    fView.IO().Params().PixolanAnnot().CopyFromTPixolanView();
    ReopenAs(ioJPEG);
    ExpectTheLayersIn(fOther.IO().Params().PixolanAnnot());
}

TEST_F(Annotations, StayOnTheirPartOfAPageThatIsTurnedInAView) {
    const TPXImagingAnnot& marks = fView.IO().Params().ImagingAnnot();
    fView.SetLayersCurrent(0);
    fView.Proc().Rotate(180);
    fView.IO().Params().ImagingAnnot().CopyFromTPixolanView();
    // Half a turn of a page of 200 x 100 takes x from 10..50 to 150..190 and y from 10..40 to
    // 60..90.
    EXPECT_EQ(marks.GetObject(0).attrib.lrBounds, (TRect{150, 60, 190, 90}));
    fView.Proc().Rotate(270);
    // The second turn makes the page 100 x 200 and moves the mark to (10, 150, 40, 190). Cropping
    // takes 100 rows off the top, which leaves (10, 50, 40, 90).
    fView.Proc().Crop(0, 100, 99, 199);

    TMemoryStream file;
    ASSERT_TRUE(fView.LayersSaveMergedTo(file, ioTIFF, false));
    file.SetPosition(0);
    ASSERT_TRUE(fOther.IO().LoadFromStream(file, 0));
    const TRect stamp{10, 50, 40, 90};
    EXPECT_EQ(fOther.IO().Params().ImagingAnnot().GetObject(0).attrib.lrBounds, stamp);
    EXPECT_EQ(fOther.PXBitmap()->Pixels(11, 51), (TRGB{0, 0, 255}));
    EXPECT_EQ(fOther.PXBitmap()->Pixels(39, 89), (TRGB{0, 0, 255}));

    // Printing has to place the marks as the file does.
    const auto printed = fView.IO().PreparePrintBitmap({.Annotations = true})->Bitmap;
    EXPECT_EQ(printed->Pixels(11, 51), (TRGB{0, 0, 255}));
}

// The annotations come from other programs. They lie on a fax, whose pixels are higher than wide.
TEST_F(Annotations, StayOnTheirPartOfATurnedPageThatIsMergedOrPastedBack) {
    const std::function<void(TPixolanView&)> ways[] = {
        [](TPixolanView& view) { view.LayersMergeAll(true); },
        [](TPixolanView& view) { view.LayersMergeAll(false); },
        [](TPixolanView& view) {
            view.SetLayersCurrent(0);
            // An assertion in a lambda leaves only the lambda, but the failure still counts for
            // the test.
            ASSERT_TRUE(view.Proc().CopyToClipboard(pxcpFullImage));
            ASSERT_TRUE(view.Proc().PasteFromClipboard(pxcpFullImage));
        }};
    for (const auto& change : ways) {
        SCOPED_TRACE(&change - ways);
        TPixolanView view;
        view.Assign(TPXBitmap(200, 100, clWhite));
        view.SetDPI(204, 98);
        view.IO().Params().ImagingAnnot().AddObject(
            {.attrib = {.uType = pxmkHollowRectangle, .lrBounds = {20, 10, 60, 30}}});
        // The turn takes (x, y) to (y, 200 - x): {20, 10, 60, 30} becomes {10, 140, 30, 180}. The
        // two resolutions change places, so 98 is the horizontal one afterwards.
        view.Proc().Rotate(90);
        view.LayersAdd(pxsRectangle, TRect{2, 2, 9, 9}, clBlue, 1, clBlue);
        change(view);
        const TRect turned{10, 140, 30, 180};
        EXPECT_EQ(view.IO().Params().ImagingAnnot().GetObject(0).attrib.lrBounds, turned);
        EXPECT_EQ(view.DpiX(), 98);
    }
}
