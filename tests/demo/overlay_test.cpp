// Tests the lines that the program draws over the picture.
#include <gtest/gtest.h>

#include <QCheckBox>
#include <QCoreApplication>
#include <QLabel>
#include <QMouseEvent>

#include "demo/uMain.h"
#include "platform/graphics/bitmap.h"
#include "platform/graphics/canvas.h"
#include "support/printing.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

namespace {

// Shows a blue picture larger than the view, so that pure red in the back buffer can only come
// from the lines.
class Overlay : public ::testing::Test {
protected:
    TForm1 form;
    TPixolanView& view = *form.PixolanView1;

    void SetUp() override {
        form.show();
        // Lets the window take its final size before the picture is assigned.
        QCoreApplication::processEvents();
        view.Assign(TPXBitmap(1500, 1200, clBlue));
    }

    // Takes a point inside the border and adds the border's width, as Qt counts from the widget's
    // edge. For a release, held no longer contains the button. Events are processed at the end, so
    // that the back buffer is up to date when a test looks at it.
    void Mouse(QEvent::Type type, Qt::MouseButton button, Qt::MouseButtons held, TPoint client) {
        const QPointF at(client.X + view.BorderWidth(), client.Y + view.BorderWidth());
        QMouseEvent event(type, at, view.mapToGlobal(at), button, held, Qt::NoModifier);
        QCoreApplication::sendEvent(&view, &event);
        QCoreApplication::processEvents();
    }

    int RedPixels() {
        const QImage shown = view.BackBuffer().AsImage();
        int count = 0;
        for (int y = 0; y < shown.height(); ++y)
            for (int x = 0; x < shown.width(); ++x)
                count += QColor(shown.pixel(x, y)) == QColor(Qt::red);
        return count;
    }
};

}

TEST_F(Overlay, CrosshairsMeetUnderThePointerAtEveryZoom) {
    // With no mouse action set, a drag doesn't scroll or select and leaves only the lines.
    view.SetMouseInteractGeneral({});
    for (double zoom : {20., 33., 100., 300., 750.}) {
        view.SetZoom(zoom);
        view.SetViewXY(457, 311);
        Mouse(QEvent::MouseButtonPress, Qt::LeftButton, Qt::LeftButton, {180, 120});
        const TPoint pointer{200, 150};
        Mouse(QEvent::MouseMove, Qt::NoButton, Qt::LeftButton, pointer);
        const TCanvas& canvas = view.BackBuffer().Canvas();
        // The size of a picture's pixel on the screen: 7 at 750 percent, and at least 1 for the
        // zooms below 100.
        const int pixel = std::max(int(zoom / 100), 1);
        // The lines run through the pixel of the picture that the pointer is on.
        bool found = false;
        // Looks 60 pixels above the pointer, away from the horizontal line, for the vertical one.
        for (int d = -pixel; d <= pixel; ++d)
            found |= canvas.Pixels(pointer.X + d, pointer.Y - 60) == clRed;
        EXPECT_TRUE(found) << zoom;
        // At 750 percent the line may run several screen pixels beside the pointer and still be in
        // the right pixel of the picture.
        if (zoom <= 300) {
            EXPECT_EQ(canvas.Pixels(pointer.X, pointer.Y), clRed) << zoom;
        }
        Mouse(QEvent::MouseButtonRelease, Qt::LeftButton, Qt::NoButton, pointer);
    }
}

TEST_F(Overlay, MeasuringLineLivesAsLongAsTheLeftButtonIsHeld) {
    view.SetMouseInteractGeneral({});
    // Leaves the measuring line as the only source of red.
    form.ShowCrosshairs1->setChecked(false);
    Mouse(QEvent::MouseButtonPress, Qt::RightButton, Qt::RightButton, {100, 100});
    Mouse(QEvent::MouseMove, Qt::NoButton, Qt::RightButton, {150, 150});
    EXPECT_EQ(RedPixels(), 0) << "the right button draws nothing";
    Mouse(QEvent::MouseButtonRelease, Qt::RightButton, Qt::NoButton, {150, 150});
    Mouse(QEvent::MouseButtonPress, Qt::LeftButton, Qt::LeftButton, {50, 60});
    Mouse(QEvent::MouseMove, Qt::NoButton, Qt::LeftButton, {150, 60});
    // The line is 100 pixels long and about three thick; the margin of 12 allows for its ends.
    EXPECT_NEAR(RedPixels(), 300, 12);
    Mouse(QEvent::MouseButtonRelease, Qt::LeftButton, Qt::NoButton, {150, 60});
    EXPECT_EQ(RedPixels(), 0);
}

// The view starts at column 1200 and row 1100, so the pointer is at 1200 + 33 = 1233 and 1100 +
// 133 = 1233 counted from 0. The status bar counts from 1.
TEST_F(Overlay, StatusBarTellsThePixelUnderTheMouse) {
    TPXBitmap picture(2000, 1500, RGB(10, 20, 30));
    view.Assign(picture);
    view.SetViewXY(1200, 1100);
    // Gets the painting that the scrolling caused out of the way before the flag starts to watch.
    view.Repaint();
    bool isPainted = false; // painting takes long for a large plan
    view.OnDrawBackBuffer = [&](TPixolanView&) { isPainted = true; };
    Mouse(QEvent::MouseMove, Qt::NoButton, Qt::NoButton, {33, 133});
    EXPECT_FALSE(isPainted);
    // The separator depends on the user's locale, so it is taken out first.
    EXPECT_EQ(form.StatusPanels[2]->text().remove(QLocale().groupSeparator()), "Row: 1234");
    EXPECT_EQ(form.StatusPanels[3]->text().remove(QLocale().groupSeparator()), "Column: 1234");
    EXPECT_EQ(form.StatusPanels[4]->text(), "Alpha: 255");
}
