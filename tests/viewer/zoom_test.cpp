// Tests which pixel of the picture each pixel of the screen shows.
#include <gtest/gtest.h>

#include <random>

#include <QColorSpace>
#include <QCoreApplication>
#include <QImage>

#include "platform/graphics/bitmap.h"
#include "support/test_data.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

namespace {

class Zoom : public ::testing::Test {
protected:
    TPixolanView view;

    // The window gets its size and is shown before the picture comes in. The waiting events are
    // handled in between, so that the picture meets a window in its final size.
    void Show(const QString& picture, TSize client) {
        view.SetBorder(false);
        view.resize(client.Width, client.Height);
        view.show();
        QCoreApplication::processEvents();
        view.Assign(QImage(TestData(picture)));
    }

    // Returns the part of the window that shows the picture.
    QImage Shown() {
        // The back buffer is read directly, so it has to be painted for the present zoom and place
        // first.
        view.Repaint();
        const TPXDrawingInfo place = view.GetRenderRectangles();
        return view.BackBuffer().AsImage().copy(place.XDst, place.YDst, place.WidthDst, place.HeightDst);
    }
};

}

// The expected pictures were made from the first one with ImageMagick's `-sample`.
TEST_F(Zoom, ShowsThePixelsThatSamplingPicks) {
    Show("viewer/pixels.png", {200, 150});
    for (int percent : {50, 100, 150, 200, 250, 300, 750}) {
        view.SetZoom(percent);
        QImage expected(TestData(QString("viewer/pixels_%1.png").arg(percent)));
        // A PNG can bring a colour space along. It is dropped, so that it has no part in the
        // comparison.
        expected.setColorSpace({});
        EXPECT_EQ(Shown().convertToFormat(QImage::Format_RGB888),
                  expected.convertToFormat(QImage::Format_RGB888))
            << percent << " %";
    }
}

TEST_F(Zoom, CoordinatesNameThePixelThatIsShown) {
    Show("viewer/pixels.png", {61, 47});
    const QImage picture(TestData("viewer/pixels.png"));
    // The fixed seed gives the same zooms and places in each run.
    std::mt19937 random(7);
    const auto upTo = [&](int limit) { return int(random() % unsigned(limit)); };
    for (int i = 0; i < 300; ++i) {
        // From 20 to 3019.99 percent, in steps of a hundredth.
        view.SetZoom(20 + upTo(300000) / 100.0);
        const TPoint max = view.GetMaxViewXY();
        // How far one can scroll depends on the zoom, so the limit is asked after setting it. With
        // + 1 the limit itself can be drawn, and upTo never divides by zero.
        view.SetViewXY(upTo(max.X + 1), upTo(max.Y + 1));
        view.Repaint();
        const TPXDrawingInfo place = view.GetRenderRectangles();
        const QImage screen = view.BackBuffer().AsImage();
        for (int j = 0; j < 10; ++j) {
            // The point has to lie in the picture and in the window, whichever ends first.
            const int x = place.XDst + upTo(std::min(place.WidthDst, screen.width() - place.XDst));
            const int y = place.YDst + upTo(std::min(place.HeightDst, screen.height() - place.YDst));
            ASSERT_EQ(QColor(screen.pixel(x, y)), QColor(picture.pixel(view.XScr2Bmp(x), view.YScr2Bmp(y))))
                << "zoom " << view.Zoom() << ", scrolled to " << view.ViewX() << ", " << view.ViewY()
                << ", at " << x << ", " << y;
        }
    }
}

TEST_F(Zoom, GoesAsFarAsCoordinatesReach) {
    Show("viewer/pixels.png", {200, 150});
    view.MouseWheelParams.ZoomPosition = pxmwMouse;
    // Turns the wheel 400 times at one point, which should carry the zoom beyond a million
    // percent. The point must still lead to a pixel from 0 to 11, where a coordinate that
    // overflows would not.
    for (int i = 0; i < 400; ++i)
        view.MouseWheelScroll(1, 150, 100);
    view.Repaint();
    EXPECT_GT(view.Zoom(), 1e6);
    EXPECT_GE(view.XScr2Bmp(150), 0);
    EXPECT_LT(view.XScr2Bmp(150), 12);
}
