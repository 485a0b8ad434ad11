/*
 * Drives the colour controls with keys, clicks and drags, then checks their values and the pixels
 * they paint. Painted results are read from a grabbed image; for the histogram, black pixels are
 * counted to get the height or the number of its bars. The custom colours of the picker are a
 * global setting, so the test that changes them saves them first and puts them back. The curve
 * test also needs a view, because its preview is rebuilt there some time after a resize.
 */
#include <gtest/gtest.h>

#include <QColorDialog>

#include "dialogs/hand.h"
#include "dialogs/histogrambox.h"
#include "dialogs/hsvbox.h"
#include "dialogs/pxgradientbar.h"
#include "dialogs/pxxColorButton.h"
#include "dialogs/pxxColorCurve.h"
#include "foundation/pxsettings.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"

namespace pixolan {

using namespace hand;

TEST(ColorButton, ReturnOpensOnePickerAndTheUsersColorsSurvive) {
    const QString before = PXGlobalSettings().ColorDialogCustomColors();
    PXGlobalSettings().SetColorDialogCustomColors("ColorA=123456");
    TPXColorButton button;
    int selections = 0;
    button.OnSelectColor = [&](TPXColorButton&) { ++selections; };
    // Stands in for the user: picks red in the dialog and confirms it.
    TInDialog<QColorDialog> picker([](QColorDialog& dialog) {
        dialog.setCurrentColor(Qt::red);
        dialog.accept();
    });
    Key(button, QEvent::KeyPress, Qt::Key_Return);
    Key(button, QEvent::KeyRelease, Qt::Key_Return);
    // The colour arrives only after the dialog has closed, so the test has to wait for it.
    ASSERT_TRUE(WaitUntil([&] { return selections > 0; }));
    // The release of the Return key that has confirmed the picker must not open it again.
    Key(button, QEvent::KeyRelease, Qt::Key_Return);
    QApplication::processEvents();
    EXPECT_EQ(picker.Count, 1);
    EXPECT_EQ(button.SelectedColor(), clRed);
    EXPECT_TRUE(PXGlobalSettings().ColorDialogCustomColors().startsWith("ColorA=123456"));
    // Colours that were added at another button meanwhile are kept, too.
    PXGlobalSettings().SetColorDialogCustomColors("ColorA=654321");
    button.PromptForColor(true);
    EXPECT_TRUE(PXGlobalSettings().ColorDialogCustomColors().startsWith("ColorA=654321"));

    button.SetEnableTransparency(true);
    Click(button, {5, 5}, Qt::LeftButton, Qt::ShiftModifier);
    EXPECT_EQ(button.SelectedColor(), clNone);
    // Without transparency clNone isn't allowed, so the button returns to its last real colour.
    button.SetEnableTransparency(false);
    EXPECT_EQ(button.SelectedColor(), clRed);
    PXGlobalSettings().SetColorDialogCustomColors(before);
}

TEST(HSVBox, ADragStaysInThePartWhereItBegan) {
    THSVBox box;
    Drag(box, {95, 50}, {0, 69});
    EXPECT_EQ(box.Hue(), 121);
    // Ends to the right of and above the part where it began: saturation and value stop at 99, and
    // the hue of the first drag stays.
    Drag(box, {10, 10}, {500, -20});
    EXPECT_EQ(std::tuple(box.Hue(), box.Sat(), box.Val()), std::tuple(121, 99, 99));
    EXPECT_GT(box.Green(), 250);
    // The painted colour and the one computed for the same point may differ slightly by rounding.
    const QColor shown = box.grab().toImage().pixelColor(40, 52), picked = ToQColor(box.GetColorAt(40, 52));
    EXPECT_NEAR(shown.green(), picked.green(), 4);
    EXPECT_NEAR(shown.red(), picked.red(), 4);
}

TEST(GradientBar, RunsFromTheEndColorToTheBeginColor) {
    TPXGradientBar bar;
    EXPECT_EQ(bar.Color(), clWhite);
    // Far below the bar the index stops at 255, its last value.
    Drag(bar, {5, 100}, {5, 999});
    EXPECT_EQ(bar.ColorIndex(), 255);
    EXPECT_EQ(bar.Color(), clBlack);
    EXPECT_EQ(bar.grab().toImage().pixel(20, 150), qRgb(128, 128, 128));
}

TEST(HistogramBox, BarsAreAsHighAsTheirCounts) {
    TPXBitmap picture(10, 10, px8g, 200);
    // The corners are inclusive, so 10 x 2 = 20 pixels get level 50 and 80 keep level 200. In a
    // plot 100 high the larger count fills the height and the other reaches 20 / 80 * 100 = 25.
    picture.FillRect(0, 0, 9, 1, 50);
    TPixolanProc proc(picture);
    THistogramBox box;
    box.resize(256, 100);
    box.SetLabels({});
    box.SetCompBar(false);
    box.SetAttachedPixolanProc(&proc);
    const auto barAt = [&](int x) {
        const QImage shown = box.grab().toImage();
        int height = 0;
        for (int y = 0; y < shown.height(); ++y)
            height += shown.pixel(x, y) == qRgb(0, 0, 0);
        return height;
    };
    EXPECT_EQ(std::tuple(barAt(50), barAt(51), barAt(200)), std::tuple(25, 0, 100));
    // The picture changes but Update isn't called, so the bar must still show the old counts, now
    // a quarter of 200.
    picture.Fill(7);
    box.resize(256, 200);
    EXPECT_EQ(barAt(50), 50) << "another size counts nothing anew";

    box.SetMouseInteract(mhSelectRange);
    Click(box, {100, 5});
    Drag(box, {10, 5}, {999, 5});
    EXPECT_EQ(std::pair(box.MinSelected(), box.MaxSelected()), std::pair(100, 255));
    // The selection is kept in levels, not in pixels, so a narrower box must not change it.
    box.resize(90, 100);
    EXPECT_EQ(std::pair(box.MinSelected(), box.MaxSelected()), std::pair(100, 255));

    picture.SetPixelFormat(px48RGB);
    box.resize(256, 100);
    // Now the picture is counted again: all pixels have level 7. Counting must not convert the
    // 48-bit picture itself.
    box.Update();
    EXPECT_EQ(barAt(7), 100);
    EXPECT_EQ(picture.PixelFormat(), px48RGB);
}

TEST(HistogramBox, NoLevelIsLeftOutInAnyFormatOrTheme) {
    THistogramBox box;
    // Counts the black columns at one height, beginning where the plot does so that the labels
    // aren't included.
    const auto fullBars = [&box](const TPXBitmap& picture) {
        box.UpdateFromBitmap(picture);
        const QImage shown = box.grab().toImage();
        int bars = 0;
        for (int x = box.HistogramAbsXPos(); x < shown.width(); ++x)
            bars += shown.pixel(x, 30) == qRgb(0, 0, 0);
        return bars;
    };
    // A picture of one level must give exactly one bar, whichever column the level falls into.
    for (int level = 0; level < 256; ++level)
        EXPECT_EQ(fullBars(TPXBitmap(40, 40, px8g, level)), 1) << level;
    TPXBitmap ramp(256, 2, px8g, 0);
    // Each level occurs twice, so all bars have full height and no column of the plot may stay
    // empty.
    for (int x = 0; x < 256; ++x)
        ramp.FillRect(x, 0, x, 1, x);
    const int columns = box.width() - box.HistogramAbsXPos();
    EXPECT_GE(fullBars(ramp), columns);
    ramp.SetPixelFormat(px16g);
    EXPECT_GE(fullBars(ramp), columns);

    // With a dark palette the plot stays white, so the numbers on it must stay dark.
    const QImage light = box.grab().toImage();
    box.setPalette(QPalette(QColor(45, 45, 48)));
    EXPECT_EQ(box.grab().toImage(), light);
}

TEST(HistogramBox, TheClippedScaleLetsThreeSpikesPass) {
    // The counts add up to 252 * 10 + 3 * 5000 + 300 = 17820, which makes the mean 17820 / 256 =
    // 69.6. The three spikes may be cut off, but the fourth largest count, 300, must fit.
    TPXHistogram histogram(256, {.Gray = 10});
    for (const int spike : {1, 2, 3})
        histogram[spike].Gray = 5000;
    histogram[4].Gray = 300;
    // Five times the mean of 69.6 is the first multiple above 300.
    EXPECT_EQ(HistogramLimit(histogram, {hkGray}, pxhsLinearClipped), 348);
    EXPECT_EQ(HistogramLimit(histogram, {hkGray}, pxhsLinear), 5000);
}

TEST(ColorCurve, TheMouseEditsPointsAndThePreviewFollows) {
    TPixolanView view;
    view.resize(100, 100);
    view.show();
    auto curve = std::make_unique<TPXColorCurve>();
    curve->ErrorAction = pxeaSilent;
    curve->AssignSource(TPXBitmap(400, 200, RGB(100, 100, 100)));
    curve->SetPreviewPixolanView(&view);
    const auto at = [&](int x, int y) { return curve->LevelsToPixel({x, y}).ToQt(); };
    EXPECT_EQ(at(0, 0), QPoint(9, 263));

    // A click adds a point. The drag after it adds another at 100 and pulls it towards 230, past
    // the point at 200; it takes the new height but stays at 100.
    Click(*curve, at(200, 220));
    Drag(*curve, at(100, 100), at(230, 180));
    EXPECT_TRUE(curve->WriteCurveToStr().startsWith("0,0,100,180,200,220,255,255|"))
        << "not past its neighbour";
    // The source is grey 100 throughout, exactly the level of the moved point, so the preview
    // shows 180.
    EXPECT_EQ(view.PXBitmap()->Pixels(5, 5).r, 180);
    view.resize(200, 200);
    ASSERT_TRUE(WaitUntil([&] { return view.PXBitmap()->Width() == 200; }));
    EXPECT_EQ(view.PXBitmap()->Pixels(5, 5).r, 180);

    Click(*curve, at(100, 180), Qt::RightButton);
    // The first point is an end of the curve and can't be removed, so only one of the four points
    // is gone.
    Click(*curve, at(0, 0), Qt::RightButton);
    EXPECT_EQ(curve->GetCurvePointCount(pxccRGB), 3);
    // A preview may still be due when the curve is destroyed. Neither that one nor the next resize
    // may reach the deleted curve.
    view.resize(50, 50);
    curve.reset();
    view.resize(60, 60);
    QApplication::processEvents();
}

TEST(ColorControls, BearAnySize) {
    THSVBox hsv;
    TPXGradientBar bar;
    THistogramBox histogram;
    TPXColorCurve curve;
    const TPXBitmap picture(4, 4, clTeal);
    histogram.UpdateFromBitmap(picture);
    histogram.SetMouseInteract(mhSelectRange);
    curve.AssignSource(picture);
    for (QWidget* control : std::initializer_list<QWidget*>{&hsv, &bar, &histogram, &curve})
        for (const QSize size : {QSize(1, 1), QSize(200, 1), QSize(1, 200), QSize(18, 18), QSize(26, 200)}) {
            control->resize(size);
            EXPECT_EQ(control->grab().size(), size);
            Drag(*control, {0, 0}, {30, 30});
        }
}

}
