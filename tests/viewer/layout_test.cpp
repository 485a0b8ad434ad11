// Tests where the picture lies in the window, and how it moves there.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QMouseEvent>
#include <QScrollBar>
#include <QTemporaryDir>

#include "bitmap/metadata/dicom_tags.h"
#include "io/pixolanio.h"
#include "params/io_params.h"
#include "platform/files/streams.h"
#include "platform/graphics/bitmap.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"
#include "viewer/services/picture_files.h"

using namespace pixolan;
using ::testing::ElementsAre;

namespace {

// GoogleTest builds a new fixture for each TEST_F, so every test begins with a view in its default
// state. Most tests call Show first and then change the zoom, resolution or layers through the
// view.
class Layout : public ::testing::Test {
protected:
    TPixolanView view;

    void Show(TSize picture, TSize client) {
        // Without a border the whole window is room for the picture, so expected offsets can be
        // computed directly from the client size.
        view.SetBorder(false);
        view.resize(client.Width, client.Height);
        view.show();
        // The events of showing and resizing are delivered before the picture is assigned, so the
        // view knows its final size by then.
        QCoreApplication::processEvents();
        view.Assign(TPXBitmap(picture.Width, picture.Height, clBlue));
    }

    // Returns the size of all layers on the screen.
    TSize ShownSize() {
        // Changes to a layer or a resolution must be worked in before measuring, so callers
        // needn't call Update themselves.
        view.Update();
        const TPXRectangle box = view.LayersRect(false, false);
        // The box is in pixels of the picture and each axis has its own zoom in percent: 100 x 60
        // at zooms of 100 and 200 is 100 x 120 on the screen.
        return {RoundCoordinate(box.width * view.ZoomX() / 100),
                RoundCoordinate(box.height * view.ZoomY() / 100)};
    }

    void Mouse(QEvent::Type type, Qt::MouseButton button, int x, int y) {
        // As Qt does it, a move names no button as its cause but still lists the left one as held,
        // while a release lists none.
        const Qt::MouseButtons held = type == QEvent::MouseButtonRelease ? Qt::NoButton : Qt::LeftButton;
        QMouseEvent event(type, QPointF(x, y), view.mapToGlobal(QPointF(x, y)), button, held, Qt::NoModifier);
        // sendEvent delivers at once and doesn't take ownership, so the event may live on the
        // stack and the caller can check the result right away.
        QCoreApplication::sendEvent(&view, &event);
    }
};

}

TEST_F(Layout, SmallPicturesAreCentredAndLargeOnesScroll) {
    Show({100, 60}, {500, 400});
    // Half of the free room lies on each side: (500 - 100) / 2 = 200 and (400 - 60) / 2 = 170.
    EXPECT_EQ((TPoint{view.OffsetX(), view.OffsetY()}), (TPoint{200, 170}));
    EXPECT_EQ(view.CurrentScrollBars(), ssNone);
    EXPECT_EQ(view.XScr2Bmp(200), 0);
    // One screen pixel to the left of the picture there is no column, which is reported as -1.
    EXPECT_EQ(view.XScr2Bmp(199), -1);

    view.Assign(TPXBitmap(1000, 800, clBlue));
    EXPECT_EQ(view.CurrentScrollBars(), ssBoth);
    const TSize area{view.ViewAreaWidth(), view.ViewAreaHeight()};
    EXPECT_EQ(view.GetMaxViewXY(), (TPoint{1001 - area.Width, 801 - area.Height}));
    // Positions out of range are clamped, not refused: -5 becomes 0, and 10000 becomes the largest
    // possible position.
    view.SetViewXY(-5, 10000);
    EXPECT_EQ((TPoint{view.ViewX(), view.ViewY()}), (TPoint{0, 801 - area.Height}));
}

// The pixels of a fax are twice as high as wide, or twice as wide as high if it lies on its side.
TEST_F(Layout, AFaxIsShownAsHighAsItIsOnPaper) {
    Show({100, 60}, {500, 400});
    // With 200 dots across and 100 down, a row is twice as high as a column is wide, so 60 rows
    // take 120 screen pixels at a zoom of 100.
    view.SetDPI(200, 100);
    const auto shown = [&] {
        const TRect box = view.RectBmp2Scr({0, 0, view.PXBitmap_Width(), view.PXBitmap_Height()});
        return TSize{box.Width(), box.Height()};
    };
    EXPECT_EQ(shown(), (TSize{100, 120}));
    view.Fit(true);
    // The height is the limit here: 400 / 120 is 3.33, which makes the width 333.3, and the
    // rectangle on the screen covers the begun pixel too.
    EXPECT_EQ(shown(), (TSize{334, 400}));
    view.SetZoom(100);
    view.Proc().SetAutoUndo(true);
    view.Proc().Rotate(90);
    EXPECT_EQ(shown(), (TSize{120, 100}));
    // Undo must bring back the resolution together with the pixels, otherwise the upright picture
    // would be drawn with the shape of the turned one.
    view.Proc().Undo();
    EXPECT_EQ(shown(), (TSize{100, 120}));

    view.SetZoom(800);
    const auto pixel = [&] { return TPoint{view.XScr2Bmp(130), view.YScr2Bmp(90)}; };
    // The pixel under the point (130, 90) must stay there within one pixel, zooming in as well as
    // out. Both axes are checked because their zooms differ.
    for (const double zoom : {900, 1500, 700}) {
        const TPoint before = pixel();
        view.ZoomAt(130, 90, zoom, false);
        EXPECT_NEAR(pixel().X, before.X, 1) << zoom;
        EXPECT_NEAR(pixel().Y, before.Y, 1) << zoom;
    }
    view.Assign(TPXBitmap(100, 60, clBlue));
    // Equal resolutions make the pixels square again, so nothing of the stretching may remain.
    view.SetDPI(100, 100);
    view.SetZoom(100);
    EXPECT_EQ(shown(), (TSize{100, 60}));

    // A picture may bring its own resolution before the view is asked for one.
    TPixolanView fresh;
    // This writes into the bitmap directly, past the SetDPI of the view, so Update has to notice
    // the resolution by itself.
    fresh.PXBitmap()->Assign(TPXBitmap(100, 60, clBlue));
    fresh.PXBitmap()->Params().UpdateDpi(200, 100);
    fresh.Update();
    EXPECT_EQ(fresh.ZoomY(), 200);
}

TEST_F(Layout, AFaxThatIsTurnedAsALayerLiesAcrossAsLargeAsItWas) {
    // Askew is the box around the picture after a turn by 30 degrees. For 100 x 120 it is 100 *
    // 0.866 + 120 * 0.5 = 146.6 wide and 100 * 0.5 + 120 * 0.866 = 153.9 high.
    static constexpr struct {
        TSize Dpi, Shown, Across, Askew;
    } Faxes[] = {{{200, 100}, {100, 120}, {120, 100}, {146, 154}},
                 {{100, 200}, {200, 60}, {60, 200}, {202, 152}}};
    Show({100, 60}, {500, 400});
    view.Proc().SetUndoLimit(9);
    for (const auto& [dpi, shown, across, askew] : Faxes) {
        SCOPED_TRACE(dpi.Width);
        // C++17 doesn't let a lambda capture a structured binding, so dpi is copied by an init
        // capture.
        const auto open = [&, dpi = dpi] {
            view.Assign(TPXBitmap(100, 60, clWhite));
            view.SetDPI(dpi.Width, dpi.Height);
            view.Update();
            view.SetZoom(100);
        };
        open();
        EXPECT_EQ(ShownSize(), shown);
        view.GetLayer(0).SetRotate(90);
        EXPECT_EQ(ShownSize(), across);
        // SetRotate takes the angle itself, not an addition to the current one, so 0 puts the fax
        // upright again.
        view.GetLayer(0).SetRotate(0);
        EXPECT_EQ(ShownSize(), shown);

        // Commands and the mouse save different kinds of steps.
        for (const TPXUndoSource source : {pxuLayer, pxuFullLayer}) {
            open();
            // The step is saved before the layer turns, because it has to hold the state that Undo
            // returns to.
            view.Proc().SaveUndo(source);
            view.GetLayer(0).SetRotate(30);
            view.Update();
            // The second round shows that going back and forth adds no drift to the size or the
            // resolution.
            for (int i = 0; i < 2; ++i) {
                view.Proc().Undo();
                // Turning may give the bitmap other dimensions to make its pixels square, so the
                // old number of columns has to come back too.
                EXPECT_EQ(view.PXBitmap()->Width(), 100);
                EXPECT_EQ(ShownSize(), shown);
                view.Proc().Redo();
                EXPECT_NEAR(ShownSize().Width, askew.Width, 1);
                EXPECT_NEAR(ShownSize().Height, askew.Height, 1);
            }
            view.Proc().Undo();
        }
    }
}

TEST_F(Layout, AFaxMayBeTurnedWhileAnOperationHasIt) {
    Show({100, 60}, {500, 400});
    int calls = 0;
    // The handler runs in the middle of Blur and changes the very layer that is being worked on.
    // Only its first call does so, later ones return at once.
    view.SetOnProgress([&](void*, int) {
        if (calls++ > 0)
            return;
        view.GetLayer(0).SetRotate(30);
        view.SetDPI(204, 98);
    });
    view.Proc().Blur(3);
    // Without this check the test would also pass if the handler were never called.
    EXPECT_GT(calls, 0);
    // The handler refers to the local counter, but the view belongs to the fixture and outlives
    // it, so the handler is removed before the test ends.
    view.SetOnProgress({});
    view.Update();
    // 204 / 98 is about 2.08, yet the 60 rows become exactly twice as many, 120 and not 125.
    EXPECT_EQ(view.PXBitmap()->Height(), 120);
}

TEST_F(Layout, OnlyTheUserChangesTheZoomOfAFax) {
    const QTemporaryDir folder;
    const QString fax = folder.filePath("fax.tif"), next = folder.filePath("next.png");
    TIOParams params;
    params.SetFileDpi(204, 98);
    ASSERT_TRUE(TPXBitmap(100, 60, clWhite).Write(fax, &params) && TPXBitmap(100, 60, clBlue).Write(next));
    Show({100, 60}, {500, 400});
    view.Proc().SetAutoUndo(true);
    view.Proc().SetUndoLimit(9);
    for (const bool hasLayers : {false, true})
        for (const double angle : {90, 30}) {
            SCOPED_TRACE(testing::Message() << angle << (hasLayers ? ", layers" : ""));
            ASSERT_TRUE(OpenPicture(view, {fax}));
            // The ellipse lies within the 100 x 60 pixels of the fax, so it doesn't enlarge the
            // box that ShownSize measures.
            if (hasLayers)
                view.LayersAdd(pxsEllipse, TRect{5, 5, 25, 25}, clNavy, 2, clLime);
            // An added layer becomes the current one, so the fax is chosen again before it is
            // turned.
            view.SetLayersCurrent(0);
            view.SetZoom(80);
            const TSize upright = ShownSize();
            EXPECT_NEAR(upright.Width, 80, 1);
            // 60 rows * 204 / 98 * 0.8 is 99.9, so a zoom of 80 percent shows the fax about 100
            // high.
            EXPECT_NEAR(upright.Height, 100, 1);
            for (int i = 0; i < 2; ++i) {
                // The first round turns the fax and the second one repeats that by Redo. Both must
                // leave the zoom at 80 and be undone completely.
                i == 0 ? view.Proc().Rotate(angle) : view.Proc().Redo();
                EXPECT_NEAR(view.Zoom(), 80, 1e-9);
                if (angle == 90) {
                    EXPECT_NEAR(ShownSize().Width, upright.Height, 1);
                }
                view.Proc().Undo();
                EXPECT_NEAR(view.Zoom(), 80, 1e-9);
                EXPECT_EQ(ShownSize(), upright);
            }
            // The fax is turned once more, so that the fitting zoom is set while its pixels are no
            // longer as they were in the file.
            view.Proc().Redo();
            view.Fit(true);
            const double fitting = view.Zoom();
            // A fitted picture touches the window of 500 x 400 in at least one direction, with two
            // pixels allowed for rounding.
            EXPECT_TRUE(ShownSize().Width >= 498 || ShownSize().Height >= 398);
            ASSERT_TRUE(OpenPicture(view, {next}));
            // The next picture has square pixels. It keeps the zoom across, and the zoom down must
            // drop the stretching of the fax.
            EXPECT_NEAR(view.ZoomX(), fitting, 1e-9);
            EXPECT_EQ(view.ZoomY(), view.ZoomX());
        }
}

// The pixels of an X-ray have a measured size, so the remaining ones become wider.
TEST_F(Layout, AnXRayThatIsMadeNarrowerIsSeenAsLargeAsItWas) {
    Show({100, 60}, {500, 400});
    TIOParams& params = view.IO().Params();
    // This DICOM tag holds the distance between pixels in millimetres. 25.4 / 0.5 gives the 50.8
    // dots per inch that are set below.
    params.DICOM_Tags().SetTagString(0x0028, 0x0030, "0.5\\0.5");
    params.SetExactDpi(50.8, 50.8);
    view.Proc().SetAutoUndo(true);
    // Half the columns over the same width make each pixel twice as wide, hence a horizontal zoom
    // of 200, while the 60 rows stay.
    view.Proc().Resample(50, 60, rfLinear);
    EXPECT_EQ(view.ZoomX(), 200);
    EXPECT_NEAR(ShownSize().Height, 60, 2);
    view.Proc().Undo();
    EXPECT_EQ(view.ZoomX(), 100);
    EXPECT_EQ(ShownSize(), (TSize{100, 60}));
}

// In so small a picture, one additional pixel would be too much.
TEST_F(Layout, AHandfulOfMeasuredPixelsIsTurned) {
    for (const bool isXRay : {true, false}) {
        view.Assign(TPXBitmap(4, 3, clWhite));
        TIOParams& params = view.IO().Params();
        // The distance between rows comes first: 25.4 / 0.47 is about 54 down, and 25.4 / 0.5 is
        // 50.8 across.
        if (isXRay)
            params.DICOM_Tags().SetTagString(0x0028, 0x0030, "0.47\\0.5");
        isXRay ? params.SetExactDpi(50.8, 54) : params.SetExactDpi(25'400, 27'000);
        view.GetLayer(0).SetRotate(90);
        view.Update();
        // The resolutions differ by only 6 percent, but a fifth column would widen the picture by
        // a quarter. So the bitmap keeps its 4 x 3 pixels, with or without the tag.
        EXPECT_EQ(view.PXBitmap_Width(), 4);
        EXPECT_EQ(view.PXBitmap_Height(), 3);
    }
}

TEST_F(Layout, APictureFromElsewhereLeavesTheResolutionOfTheDocument) {
    TPixolanView fax;
    fax.Assign(TPXBitmap(100, 60, clWhite));
    fax.SetDPI(100, 200);
    fax.GetLayer(0).SetRotate(90);
    fax.Update();
    // The turn has made the pixels square by doubling the columns, so the bitmap is now 200 wide
    // and carries a resolution of its own that differs from 96.
    ASSERT_EQ(fax.DpiX(), 200);
    TPXBitmap& squared = *fax.GetLayer(0).Bitmap();
    // Each way ends with the foreign bitmap as layer 0, so the checks below can be the same for
    // all. The last one gets there by removing the layer underneath.
    const std::function<void()> ways[] = {
        [&] { view.Assign(squared); },
        [&] { view.LayersInsert(0, squared, 0, 0); },
        [&] { view.LayersArrange(view.LayersAdd(squared, 0, 0), 0, false); },
        [&] {
            view.LayersAdd(squared, 0, 0);
            view.LayersRemove(0);
        },
    };
    Show({100, 60}, {500, 400});
    view.Proc().SetAutoUndo(true);
    // The ways change layers by code, and the Undo below needs a recorded step for these changes
    // as well.
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByCode});
    for (const auto& bring : ways) {
        SCOPED_TRACE(&bring - ways);
        view.LayersClear(true);
        view.Assign(TPXBitmap(70, 50, clBlue));
        view.SetDPI(96, 96);
        view.Update();
        bring();
        // The width of 200 proves that the foreign bitmap has really arrived, as the one before
        // was 70 wide.
        EXPECT_EQ(view.GetLayer(0).Bitmap()->Width(), 200);
        EXPECT_EQ(view.ExactDpi(), TDPoint(96, 96));
        view.Proc().Undo();
        EXPECT_EQ(view.ExactDpi(), TDPoint(96, 96));
    }
}

TEST_F(Layout, AFaxThatLiesUpsideDownIsTurnedAsItIsSeen) {
    // A flip or a half turn doesn't change the box around the fax, so each of these ways must end
    // with the same size on the screen.
    const std::function<void()> turns[] = {
        [&] { view.Proc().Rotate(45); },
        [&] {
            view.GetLayer(0).SetFlip(fdVertical);
            view.Proc().Rotate(45);
        },
        [&] {
            view.GetLayer(0).SetRotate(180);
            view.Proc().Rotate(45);
        },
        [&] {
            view.GetLayer(0).SetLocked(false);
            view.LayersRotateAll(45, false, /*fixRotations=*/true);
        },
    };
    Show({100, 60}, {500, 400});
    for (const auto& turn : turns) {
        SCOPED_TRACE(&turn - turns);
        // The flip or turn of the round before must not add to the next one.
        view.ResetState();
        view.Assign(TPXBitmap(100, 60, clWhite));
        view.SetDPI(200, 100);
        turn();
        // At 45 degrees both sides of the box are (100 + 120) * 0.707, which is about 156.
        EXPECT_NEAR(ShownSize().Width, 156, 2);
        EXPECT_NEAR(ShownSize().Height, 156, 2);
    }
}

TEST_F(Layout, AFaxGivesItsShapeToTheWindowAlone) {
    Show({100, 60}, {500, 400});
    view.SetDPI(200, 100);
    TPXBitmap patch(30, 20, clRed);
    // The patch has pixels of yet another shape, three times as high as wide. The view must go on
    // using the shape of the document.
    patch.Params().UpdateDpi(300, 100);
    view.LayersAdd(patch, 20, 30); // becomes the current layer
    view.Update();
    EXPECT_EQ(view.ZoomY(), 200);

    TPXBitmap flat;
    view.LayersDrawTo(flat, true);
    // The merged picture has the pixels of the document. The doubled height exists only on the
    // screen.
    EXPECT_TRUE(flat.IsSize(100, 60));
    // The patch covers the columns 20 to 49 and the rows 30 to 49, so these are two of its
    // corners. The next loop looks just above and below it.
    for (const TPoint red : {TPoint{20, 30}, {49, 49}})
        EXPECT_EQ(flat.Pixels(red.X, red.Y), (TRGB{0, 0, 255})) << red.X;
    for (const TPoint blue : {TPoint{20, 29}, {49, 50}, {99, 59}})
        EXPECT_EQ(flat.Pixels(blue.X, blue.Y), (TRGB{255, 0, 0})) << blue.X;

    TPixolanView navigator;
    view.SetNavigator(&navigator);
    view.Update();
    EXPECT_EQ(navigator.ZoomY(), 2 * navigator.ZoomX());

    // The stored state doesn't contain the resolution.
    TMemoryStream state;
    view.SetZoom(130);
    view.SaveState(state);
    // Writing leaves the position at the end of the stream, so it goes back to the start before
    // each reading.
    state.SetPosition(0);
    TPixolanView other;
    ASSERT_TRUE(other.LoadState(state));
    EXPECT_EQ(other.ZoomX(), 130);
    EXPECT_EQ(other.ZoomY(), 130);
    state.SetPosition(0);
    ASSERT_TRUE(view.LoadState(state));
    // The same state gives 130 * 2 = 260 here, because this view still has its fax resolution.
    EXPECT_EQ(view.ZoomY(), 260);
}

TEST_F(Layout, AMagnifiedPictureScrollsToItsEndAlsoBesideAMargin) {
    view.SetScrollBars(ssNone);
    view.SetOuterMargin(22);
    Show({38, 100}, {400, 300});
    view.SetZoom(1000);
    view.SetViewXY(0, 0);
    // The margin takes 22 on both sides, leaving 400 - 44 = 356 and 300 - 44 = 256. At ten times
    // its size the picture is 380 x 1000, so 24 and 744 remain to scroll.
    EXPECT_EQ(view.GetMaxViewXY(), (TPoint{380 - 356, 1000 - 256}));
}

TEST_F(Layout, AScrollBarKnowsOfTheRoomThatTheOtherTakes) {
    const auto pages = [&] {
        std::vector<int> steps;
        for (const QScrollBar* bar : view.findChildren<QScrollBar*>())
            steps.push_back(bar->pageStep());
        return steps;
    };
    // 300 rows need a vertical bar, and what it leaves of the 200 columns is less than 198, so a
    // horizontal one follows.
    Show({198, 300}, {200, 200}); // too wide only if the vertical bar is visible
    EXPECT_EQ(view.CurrentScrollBars(), ssBoth);
    const std::vector<int> shown = pages();
    view.Update();
    // Another Update must find nothing to correct, which means that the page steps were right the
    // first time.
    EXPECT_EQ(shown, pages());
}

TEST_F(Layout, PictureTheSizeOfTheWindowNeedsNoBars) {
    Show({1000, 800}, {1005, 805});
    EXPECT_EQ(view.GetMaxViewXY(), (TPoint{0, 0}));
    // Only 5 pixels are free in each direction, less than a bar takes. If room for one bar were
    // taken away beforehand, each bar would make the other necessary.
    EXPECT_EQ(view.CurrentScrollBars(), ssNone);
}

TEST_F(Layout, FitShowsTheWholePicture) {
    Show({1000, 400}, {500, 500});
    view.Fit();
    // 500 / 1000 is the smaller ratio. The height becomes 200, which leaves (500 - 200) / 2 = 150
    // above.
    EXPECT_DOUBLE_EQ(view.Zoom(), 50);
    EXPECT_EQ(view.CurrentScrollBars(), ssNone);
    EXPECT_EQ(view.OffsetY(), 150);
    view.SetAutoShrink(true);
    // Qt sends a visible widget its resize event at once, so the zoom can be checked without
    // processing events.
    view.resize(250, 500);
    EXPECT_DOUBLE_EQ(view.Zoom(), 25) << "a picture that is fitted stays so";
    // The zoom goes from 25 back to 100, but not to the 250 that would fill the width.
    view.Assign(TPXBitmap(100, 40, clBlue));
    EXPECT_DOUBLE_EQ(view.Zoom(), 100) << "shrinking never enlarges";
}

TEST_F(Layout, ZoomStepsStopAtTheFittingZoom) {
    Show({1000, 800}, {500, 400});
    view.SetZoom(30);
    // The fitting zoom is 50 and lies between 30 and 100, so the steps stop there first and then
    // at 100, which a further step doesn't pass.
    view.ZoomIn(true);
    EXPECT_DOUBLE_EQ(view.Zoom(), 50);
    view.ZoomIn(true);
    EXPECT_DOUBLE_EQ(view.Zoom(), 100);
    view.ZoomIn(true);
    EXPECT_DOUBLE_EQ(view.Zoom(), 100);
    view.ZoomOut(true);
    EXPECT_DOUBLE_EQ(view.Zoom(), 50);
}

TEST_F(Layout, WheelForwardZoomsOutAroundTheCentre) {
    Show({1000, 800}, {500, 400});
    view.SetViewXY(200, 200);
    view.Repaint();
    // The scroll bars make the area narrower than 500, so its centre is near 240.
    const int middle = view.XScr2Bmp(240);
    view.MouseWheelScroll(-1, 0, 0);
    EXPECT_DOUBLE_EQ(view.Zoom(), 92);
    view.MouseWheelScroll(1, 0, 0);
    // A step back doesn't return exactly to 100. The numbers fit steps of 8 percent cut to whole
    // ones: 92 * 1.08 = 99.36.
    EXPECT_DOUBLE_EQ(view.Zoom(), 99);
    EXPECT_NEAR(view.XScr2Bmp(240), middle, 2);
    view.MaxZoom = 100;
    view.MouseWheelScroll(1, 0, 0);
    EXPECT_DOUBLE_EQ(view.Zoom(), 100);
}

TEST_F(Layout, DraggingMovesThePictureWithTheMouse) {
    Show({1000, 800}, {500, 400});
    view.SetMouseInteractGeneral({miScroll});
    view.SetViewXY(100, 100);
    Mouse(QEvent::MouseButtonPress, Qt::LeftButton, 200, 200);
    Mouse(QEvent::MouseMove, Qt::NoButton, 170, 250);
    // The view moves against the mouse: 30 to the left gives 100 + 30, and 50 down gives 100 - 50.
    EXPECT_EQ((TPoint{view.ViewX(), view.ViewY()}), (TPoint{130, 50}));
    Mouse(QEvent::MouseMove, Qt::NoButton, 1000, 150);
    // 800 to the right would give -700, which is clamped to 0.
    EXPECT_EQ((TPoint{view.ViewX(), view.ViewY()}), (TPoint{0, 150}));
    Mouse(QEvent::MouseButtonRelease, Qt::LeftButton, 190, 190);
    // The distance counts from where the button was pressed, not from the last move, so the
    // clamped position before leaves no error: 100 + 10 in both directions.
    EXPECT_EQ((TPoint{view.ViewX(), view.ViewY()}), (TPoint{110, 110}));
    // The drag is over by now, so releasing another button must not move anything.
    Mouse(QEvent::MouseButtonRelease, Qt::RightButton, 0, 0);
    EXPECT_EQ(view.ViewX(), 110);
}

TEST_F(Layout, ScrollBarsAndTheirStepsMoveThePicture) {
    Show({1000, 800}, {500, 400});
    view.SetZoom(300);
    view.SetViewXY(0, 0);
    EXPECT_TRUE(view.DoVertScroll(pxscLineDown, 0));
    // At a zoom of 300 one pixel of the picture is 3 screen pixels high.
    EXPECT_EQ(view.ViewY(), 3) << "a line is a pixel of the picture";
    view.DoVertScroll(pxscPageDown, 0);
    EXPECT_EQ(view.ViewY(), 3 + view.ViewAreaHeight());
    view.DoVertScroll(pxscBottom, 0);
    EXPECT_EQ(view.ViewY(), view.GetMaxViewXY().Y);
    // The result tells whether the picture has moved, and at the bottom it can't.
    EXPECT_FALSE(view.DoVertScroll(pxscLineDown, 0));
    EXPECT_EQ(view.ViewX(), 0);
}

TEST_F(Layout, LocksHoldUpdatesBack) {
    Show({100, 100}, {300, 300});
    // The first drawing happens before the counter is connected, so only later ones are counted.
    view.Repaint();
    int painted = 0;
    view.OnDrawBackBuffer = [&](TPixolanView&) { ++painted; };
    view.LockUpdate();
    view.SetBackground(clRed);
    view.SetBackgroundStyle(pxbsChessboard);
    view.Repaint();
    EXPECT_EQ(painted, 0);
    view.UnlockUpdate();
    view.Repaint();
    // Both changes made under the lock are drawn together, in a single pass.
    EXPECT_EQ(painted, 1);
    view.Repaint();
    EXPECT_EQ(painted, 1) << "nothing has changed";
}

TEST(View, TellsThoseWhoFollowItThatItGoes) {
    std::vector<std::string> heard;
    auto view = std::make_unique<TPixolanView>();
    // The handlers capture these variables by reference, because the registrations they hold are
    // known only after RegisterBitmapChangeEvent has returned.
    void* first = nullptr;
    void* second = nullptr;
    first = view->RegisterBitmapChangeEvent([&](TPXView& sender, TPXChangeType change) {
        if (change != pxctDestroying)
            return;
        heard.push_back("first");
        // A handler may also remove the registrations of others.
        sender.RemoveBitmapChangeEvent(first);
        sender.RemoveBitmapChangeEvent(second);
    });
    second = view->RegisterBitmapChangeEvent([&](TPXView&, TPXChangeType change) {
        if (change == pxctDestroying)
            heard.push_back("second");
    });
    view->RegisterBitmapChangeEvent([&](TPXView&, TPXChangeType change) {
        if (change == pxctDestroying)
            heard.push_back("third");
    });
    // Destroying the view sends the last notification, while the handlers can still use the
    // sender.
    view.reset();
    // The second handler was removed before its turn and must stay silent. The third must not be
    // skipped, although the list shrank while it was being walked through.
    EXPECT_THAT(heard, ElementsAre("first", "third"));
}
