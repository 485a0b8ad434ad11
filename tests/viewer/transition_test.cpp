/*
 * Runs transitions on a live view and checks what is painted, how often the stop event comes and
 * where the view ends. RunTransition returns only once its transition is over, so whatever has to
 * interrupt it is queued beforehand with a zero timer, which fires from inside the call. The
 * fixture counts stop events in one handler shared by the tests.
 */
#include <QTemporaryDir>
#include <QTimer>

#include "io/pixolanio.h"
#include "processing/transitions/transitions.h"
#include "support/view_driver.h"

using namespace pixolan;

namespace {

class ViewTransition : public TDrivenView {
protected:
    static constexpr int Endless = 600'000;
    int stops = 0;

    ViewTransition() {
        view.OnTransitionStop = [this](TPixolanView&) { ++stops; };
    }
};

TEST_F(ViewTransition, ALoadDissolvesFromTheOldPictureToTheNew) {
    const QTemporaryDir folder;
    ASSERT_TRUE(TPXBitmap(400, 300, clBlack).Write(folder.filePath("black.png")));
    std::vector<int> greys;
    view.OnTransitionStep = [&](TPixolanView&, int step) {
        greys.push_back(qGray(view.grab().toImage().pixel(200, 150)));
        // The dissolve goes from white (255) to black (0) and loses one grey level every four
        // steps: at step 512 the pixel should be near 255 - 128 = 127.
        EXPECT_NEAR(greys.back(), 255 - step / 4, 2);
    };
    view.TransitionEffect = pxttCrossDissolve;
    view.TransitionDuration = 100;
    view.IO().LoadFromFile(folder.filePath("black.png"), true);
    ASSERT_GE(greys.size(), 2u);
    EXPECT_EQ(greys.front(), 255);
    EXPECT_EQ(greys.back(), 0);
    EXPECT_FALSE(view.TransitionRunning());
    EXPECT_EQ(stops, 1);
}

TEST_F(ViewTransition, APanAndZoomLeavesTheViewAtItsEndUnlessAnotherTakesOver) {
    const TPixolanView::TPanZoom first{.StartRect = {0, 0, 400, 300}, .EndRect = {0, 0, 40, 30}};
    const TPixolanView::TPanZoom second{.StartRect = {0, 0, 400, 300}, .EndRect = {100, 60, 300, 210}};
    QTimer::singleShot(0, [&] { view.RunTransition(second, 1); });
    view.RunTransition(first, Endless);
    EXPECT_EQ(stops, 2);
    // The end rectangle is 200 by 150, which fills a 400 by 300 view at 200 percent. Its corner
    // (100, 60) then lies at (200, 120).
    EXPECT_EQ(view.Zoom(), 200);
    EXPECT_EQ((TPoint{view.ViewX(), view.ViewY()}), (TPoint{200, 120}));
}

// The pixels of a fax are higher than wide.
TEST_F(ViewTransition, APanAndZoomOverAFaxShowsItAsTheViewDoes) {
    view.PXBitmap()->FillRect(180, 140, 219, 159, clRed);
    // The red mark has 40 columns and 20 rows. At 200 by 100 dpi each pixel is twice as high as
    // wide, so the mark must be seen as a square.
    view.SetDPI(200, 100);
    const auto columnAndRow = [](const QImage& shown) {
        TSize red;
        for (int x = 0; x < shown.width(); ++x)
            red.Width += QColor(shown.pixel(x, shown.height() / 2)).green() < 128;
        for (int y = 0; y < shown.height(); ++y)
            red.Height += QColor(shown.pixel(shown.width() / 2, y)).green() < 128;
        return red;
    };
    TSize last;
    view.OnTransitionPaint = [&](TPixolanView&, TBitmap& frame, TPXTransitionType, int) {
        last = columnAndRow(frame.AsImage());
    };
    view.RunTransition(TPixolanView::TPanZoom{}, 1);
    EXPECT_GT(last.Width, 40);
    EXPECT_NEAR(last.Width, last.Height, 1);
    const TSize shown = columnAndRow(Shown());
    EXPECT_NEAR(shown.Width, last.Width, 2);
    EXPECT_NEAR(shown.Height, last.Height, 2);
}

TEST_F(ViewTransition, ItEndsWhenTheViewIsResizedClosedOrDestroyed) {
    QTimer::singleShot(0, [&] { view.resize(200, 200); });
    view.RunTransition(pxttCrossDissolve, Endless);
    QTimer::singleShot(0, [&] { view.close(); });
    view.RunTransition(pxttPanZoom, Endless);
    view.show();
    QCoreApplication::processEvents();
    QTimer::singleShot(0, [&] { owned.reset(); });
    view.RunTransition(pxttCrossDissolve, Endless);
    // Resizing and closing each report a stop, while destroying the view reports none. After that
    // the view must not be touched.
    EXPECT_EQ(stops, 2);
}

}
