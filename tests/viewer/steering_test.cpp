// Tests zooming and scrolling by mouse, keys and navigator, playing frames, and the stored state.
#include <QFile>
#include <QTemporaryDir>

#include "io/pixolanio.h"
#include "platform/files/streams.h"
#include "processing/pixolanproc.h"
#include "support/test_data.h"
#include "support/view_driver.h"

using namespace pixolan;

namespace {

// Steers a view over a large white picture by mouse, keys, a second view and direct calls, and
// checks where zoom and position end up. Further tests play the frames of a file while handlers
// count, decline or delay them, and store and load the state of a view. Smooth moves and playing
// need the event loop, so those tests wait with WaitUntil for a counter or a state instead of a
// fixed time. Handlers refer to local variables of their test.
class Steering : public TDrivenView {
protected:
    Steering() { view.Assign(TPXBitmap(2000, 1500, clWhite)); }
};

}

TEST_F(Steering, ClicksZoomAndARubberBandFillsTheView) {
    view.SetMouseInteractGeneral({miZoom});
    Click({200, 150});
    EXPECT_GT(view.Zoom(), 100);
    Click({200, 150}, Qt::RightButton);
    EXPECT_NEAR(view.Zoom(), 100, 0.01);

    // Zooming at the mouse can have moved the view, and the rubber band is given in window
    // coordinates, so the view first returns to the origin.
    view.SetViewXY(0, 0);
    view.SetMouseInteractGeneral({miSelectZoom});
    Drag({{100, 100}, {200, 175}});
    // The band is 100 pixels wide and the view 400, which makes 400 percent with the band's left
    // side at the edge of the window.
    EXPECT_NEAR(view.Zoom(), 400, 10);
    EXPECT_NEAR(view.XScr2Bmp(0), 100, 2);
    EXPECT_FALSE(view.Selected());
}

TEST_F(Steering, ArrowKeysScrollUnlessTheOwnerTakesThem) {
    view.SetKeyInteract({vkiScrollView});
    Key(Qt::Key_Right);
    Key(Qt::Key_Down);
    const TPoint origin{view.ViewX(), view.ViewY()};
    EXPECT_TRUE(origin.X > 0 && origin.Y > 0);
    // The handler claims the key, so the third press must leave the position where the first two
    // brought it.
    view.OnSpecialKey = [](TPixolanView&, int, TShiftState, bool& handled) { handled = true; };
    Key(Qt::Key_Right);
    EXPECT_EQ(view.ViewX(), origin.X);
}

TEST_F(Steering, SmoothMovesArrive) {
    int finished = 0;
    view.OnFinishSmoothTask = [&](TPixolanView&, TPXSmoothTask) { ++finished; };
    view.SetViewXYSmooth(600, 300);
    // Right after the call the view must still be on its way; a jump would already show 600 here.
    EXPECT_LT(view.ViewX(), 500);
    ASSERT_TRUE(WaitUntil([&] { return finished == 1; }));
    EXPECT_NEAR(view.ViewX(), 600, 4);
    view.SetZoomSmooth(200, 100, 100);
    ASSERT_TRUE(WaitUntil([&] { return finished == 2; }));
    EXPECT_NEAR(view.Zoom(), 200, 1);
}

TEST_F(Steering, NavigatorShowsAndMovesWhatIsVisible) {
    TPixolanView navigator;
    navigator.SetBorder(false);
    navigator.resize(200, 150);
    navigator.show();
    view.SetNavigator(&navigator);
    view.SetViewXY(1000, 600);
    EXPECT_NEAR(navigator.SelectedRect().x, 1000, 10);
    EXPECT_NEAR(navigator.SelectedRect().width, 400, 10);
    // The navigator shows 2000 pixels on 200, so the visible part from 1000 to 1400 lies at 100 to
    // 140. Pressing at 120 takes hold of it, and going 50 to the left moves the view by 500
    // pixels, from 1000 to 500.
    for (auto [type, x] : {std::pair(QEvent::MouseButtonPress, 120),
                           {QEvent::MouseMove, 90},
                           {QEvent::MouseMove, 70},
                           {QEvent::MouseButtonRelease, 70}}) {
        // As Qt does it, a move names no button as its cause but lists the left one as held; the
        // release is the opposite.
        QMouseEvent event(type, QPoint(x, 75), QPoint(x, 75),
                          type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton,
                          type == QEvent::MouseButtonRelease ? Qt::NoButton : Qt::LeftButton, {});
        QApplication::sendEvent(&navigator, &event);
    }
    EXPECT_NEAR(view.ViewX(), 500, 20);

    // In a ring of views, each would follow the next for ever.
    TPixolanView third;
    // First a ring of three views, then one of two. SetViewXY must return, and the navigator must
    // still follow.
    navigator.SetNavigator(&third);
    third.SetNavigator(&view);
    navigator.SetNavigator(&view);
    view.SetViewXY(100, 60);
    EXPECT_NEAR(navigator.SelectedRect().x, 100, 10);
}

TEST_F(Steering, WhatANavigatorShowsOutlivesTheViewWhenItIsMoved) {
    TPixolanView navigator, other;
    {
        TPixolanView source;
        source.Assign(TPXBitmap(40, 30, clRed));
        source.SetNavigator(&navigator);
        // The navigator shows the picture of source, which is destroyed at the end of this block.
        // The checks after it hold only if other has a picture that doesn't depend on source.
        navigator.MoveContentTo(other);
    }
    ASSERT_TRUE(other.PXBitmap()->IsSize(40, 30));
    EXPECT_EQ(other.PXBitmap()->Pixels(5, 5).ToColor(), clRed);
    EXPECT_TRUE(navigator.IsEmpty());
}

TEST_F(Steering, FramesPlayInOrderAndDecliningAllOfThemDoesNotHang) {
    ASSERT_TRUE(view.IO().LoadFromFile(TestData("gif/two_frames.gif"), true));
    std::vector<int> offered;
    view.OnPlayFrame = [&](TPixolanView&, int index, bool& show) {
        offered.push_back(index);
        // The first three frames are accepted and all later ones declined. Reaching eight offers
        // shows that playing goes on without a frame being shown.
        show = offered.size() < 4;
    };
    view.PlaySpeed = 50;
    view.SetPlaying(true);
    ASSERT_TRUE(WaitUntil([&] { return offered.size() >= 8; }));
    // There are two frames, 0 and 1, so each must be 1 minus the one before.
    for (size_t i = 1; i < 4; ++i)
        EXPECT_EQ(offered[i], 1 - offered[i - 1]);
}

TEST_F(Steering, FramesWaitForAnOperationThatLetsEventsRun) {
    ASSERT_TRUE(view.IO().LoadFromFile(TestData("gif/two_frames.gif"), true));
    int offered = 0;
    view.OnPlayFrame = [&](TPixolanView&, int, bool&) { ++offered; };
    view.PlaySpeed = 50;
    view.SetPlaying(true);
    view.SetOnProgress([&](void*, int percent) {
        const int before = offered;
        // Lets events run for about 20 ms at each report below 100 percent, time in which the
        // timer could offer a frame. The count must stay the same until the operation is over.
        for (int i = 0; i < 20 && percent < 100; ++i, QThread::msleep(1))
            QCoreApplication::processEvents();
        EXPECT_EQ(offered, before);
    });
    view.Proc().Blur(2);
    view.SetOnProgress({});
    // Blur has modified the picture, and playing doesn't replace an edited one, so the mark is
    // removed for the frames to go on.
    view.SetModified(false);
    EXPECT_TRUE(WaitUntil([&, before = offered] { return offered > before + 2; }));
}

TEST_F(Steering, AnAnimationWhoseFileGoesStandsStill) {
    const QTemporaryDir folder;
    // Works on a copy, as the file is removed while it plays.
    const QString name = folder.filePath("moving.gif");
    ASSERT_TRUE(QFile::copy(TestData("gif/two_frames.gif"), name) && view.IO().LoadFromFile(name, true));
    view.PlaySpeed = 50;
    view.SetPlaying(true);
    ASSERT_TRUE(QFile::remove(name));
    EXPECT_TRUE(WaitUntil([&] { return !view.Playing(); }));
    EXPECT_FALSE(view.IsEmpty());
}

TEST_F(Steering, FramesPlayBelowATextButNeverTakeThePlaceOfWhatWasEdited) {
    ASSERT_TRUE(view.IO().LoadFromFile(TestData("gif/two_frames.gif"), true));
    int offered = 0;
    view.OnPlayFrame = [&](TPixolanView&, int, bool&) { ++offered; };
    view.PlaySpeed = 50;
    for (const bool withText : {false, true}) {
        SCOPED_TRACE(withText);
        if (withText)
            view.LayersAdd("Words", 9, clBlack, "Arial", TFontStyles{}, 1, 1);
        view.SetPlaying(true);
        ASSERT_TRUE(WaitUntil([&, before = offered] { return offered > before + 2; }));
        // The negative must hit the frame, not the text layer.
        view.SetLayersCurrent(0);
        view.Proc().Negative();
        // A copy of the edited picture, to prove that no later frame has replaced it when playing
        // stops.
        const TPXBitmap edited(*view.PXBitmap());
        EXPECT_TRUE(WaitUntil([&] { return !view.Playing(); }));
        EXPECT_TRUE(view.PXBitmap()->Equals(edited));
        EXPECT_TRUE(view.Modified());
        view.IO().Seek(pxioSeekFirst);
        view.IO().Seek(pxioSeekNext);
    }
}

TEST_F(Steering, StateComesBackAndHalfOfItChangesNothing) {
    view.Assign(TPXBitmap(300, 200, clRed));
    view.LayersAdd(pxsEllipse, 10, 10, 40, 40);
    view.SetLayersCurrent(0);
    view.Select(5, 5, 50, 60);
    view.SetZoom(250);
    view.SetViewXY(40, 30);
    TMemoryStream state;
    view.SaveState(state);

    TPixolanView other;
    // With the same window size, the stored position is within reach here too.
    other.resize(view.size());
    state.SetPosition(0);
    ASSERT_TRUE(other.LoadState(state));
    EXPECT_EQ(other.LayersCount(), 2);
    EXPECT_EQ(other.Zoom(), 250);
    EXPECT_EQ(other.ViewX(), 40);
    // Select takes two corners, so the height is 60 - 5 = 55.
    EXPECT_EQ(other.SelectedRect().height, 55);

    other.ResetState();
    // Three bytes less make the stream end too early. Loading must throw and leave the one layer
    // that ResetState left.
    state.SetSize(state.Size() - 3);
    state.SetPosition(0);
    EXPECT_THROW(other.LoadState(state), EPXException);
    EXPECT_EQ(other.LayersCount(), 1);
}

TEST_F(Steering, ZoomStaysWithinWhatTheNextPictureAllows) {
    view.Assign(TPXBitmap(16, 16, clWhite));
    // Far more than any view can use. The wide picture that follows must bring the zoom down to
    // what fits 6000 pixels, or its width would overflow.
    view.SetZoom(1e12);
    view.Assign(TPXBitmap(6000, 30, clWhite));
    EXPECT_GT(view.IdealComponentWidth(), 0);
    view.SetViewX(view.GetMaxViewXY().X);
    // Scrolled as far as possible, the last column of the 400 pixel window must show the end of
    // the picture.
    EXPECT_GE(view.XScr2Bmp(399), 5998);
}

TEST_F(Steering, HandlerThatRaisesLeavesNoLock) {
    view.OnViewChange = [](auto&&...) { throw std::runtime_error("no"); };
    EXPECT_THROW(view.ZoomAt(10, 10, 200, false), std::runtime_error);
    // Removed first, or Assign could raise as well. The new picture then appears only if the
    // interrupted zoom has left no painting lock behind.
    view.OnViewChange = {};
    view.Assign(TPXBitmap(400, 300, clRed));
    EXPECT_EQ(Shown().pixel(5, 5), qRgb(255, 0, 0));
}
