// Tests capturing the screen into the component's bitmap.
#include <gtest/gtest.h>

#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "io/component/capture_area.h"
#include "io/pixolanio.h"
#include "platform/desktop/screen_capture.h"
#include "support/test_screen.h"

using namespace pixolan;

TEST(CaptureArea, KnowsSeveralMonitors) {
    // The primary monitor is in the middle and is listed first.
    const std::vector<TRect> monitors = {{1000, 0, 3000, 1500}, {0, 200, 1000, 900}, {3000, -100, 3800, 500}};
    // The frame, then the client area within it.
    const TWindowPlace window = {{90, 80, 310, 205}, {95, 100, 305, 200}};
    // The whole screen is the union of the monitors: left 0 comes from the second, top -100 and
    // right 3800 from the third, bottom 1500 from the first. The area of pxcsForegroundWindow2
    // takes its top (80) from the frame and its other sides from the client area.
    struct {
        TPXCSSource Source;
        TRect Area;
    } cases[] = {
        {pxcsScreen, {0, -100, 3800, 1500}},
        {pxcsPrimary, {1000, 0, 3000, 1500}},
        {pxcsSpecifiedMonitor, {3000, -100, 3800, 500}},
        {pxcsForegroundWindow, {90, 80, 310, 205}},
        {pxcsSpecifiedWindowClient, {95, 100, 305, 200}},
        {pxcsForegroundWindow2, {95, 80, 305, 200}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(CaptureArea(c.Source, monitors, 2, window), c.Area) << int(c.Source);
    // The index counts from 0, so 3 is one past the last monitor.
    EXPECT_THROW(CaptureArea(pxcsSpecifiedMonitor, monitors, 3, window), EPXException);
}

TEST(Capture, TakesEverySource) {
    TTestScreen screen(640, 480);
    ASSERT_TRUE(screen.IsReady()) << "Xvfb or openbox does not start";
    TPixolanIO io;
    io.PXBitmap()->Allocate(7, 7, px24RGB, 0);
    // No window has been shown yet, so there is no foreground window to capture.
    EXPECT_FALSE(io.CaptureFromScreen(pxcsForegroundWindow2));
    EXPECT_TRUE(io.Aborting());
    EXPECT_NE(io.CaptureError(), "");
    EXPECT_EQ(io.PXBitmap()->Width(), 7) << "the picture stays";

    // Values of an earlier picture, which a successful capture has to reset.
    io.Params().Filename = "photo.jpg";
    io.Params().EXIF_Make = "Maker";
    io.Params().BitsPerSample = 1;
    ASSERT_TRUE(io.CaptureFromScreen(pxcsScreen));
    EXPECT_EQ(io.Params().Filename, "") << "it would be saved over the picture before";
    EXPECT_EQ(io.Params().EXIF_Make, "");
    EXPECT_EQ(io.Params().BitsPerSample, 8);

    // Shown before the blue window, which then overlaps it and is in front.
    const uint32_t red = screen.ShowWindow({50, 60, 250, 160}, 0xFF0000);
    const uint32_t blue = screen.ShowWindow({150, 100, 400, 300}, 0x0000FF);
    // The real places are asked for, because the window manager adds frames whose size the test
    // can't know.
    const TWindowPlace front = TScreenReader().PlaceOf(blue);
    const TWindowPlace back = TScreenReader().PlaceOf(red);
    // The order is blue, green, red, unlike the colors given to ShowWindow.
    const TRGB Red = {0, 0, 255}, Blue = {255, 0, 0};
    // The last pixel of the client area tells which window was captured: on the screen, that of the red
    // window is covered.
    struct {
        TPXCSSource Source;
        uint32_t Window;
        TSize Size;
        TPoint Place;
        TRGB Color;
    } cases[] = {
        {pxcsScreen, 0, {640, 480}, {front.Client.Right - 1, front.Client.Bottom - 1}, Blue},
        {pxcsPrimary, 0, {640, 480}, {back.Client.Left, back.Client.Top}, Red},
        {pxcsSpecifiedMonitor, 0, {640, 480}, {back.Client.Left, back.Client.Top}, Red},
        {pxcsForegroundWindow,
         0,
         {front.Frame.Width(), front.Frame.Height()},
         {front.Client.Left - front.Frame.Left, front.Client.Top - front.Frame.Top},
         Blue},
        {pxcsForegroundWindowClient, 0, {250, 200}, {249, 199}, Blue},
        {pxcsForegroundWindow2, 0, {250, front.Client.Bottom - front.Frame.Top}, {0, 199}, Blue},
        {pxcsSpecifiedWindow,
         red,
         {back.Frame.Width(), back.Frame.Height()},
         {back.Client.Right - 1 - back.Frame.Left, back.Client.Bottom - 1 - back.Frame.Top},
         Red},
        {pxcsSpecifiedWindowClient, red, {200, 100}, {199, 99}, Red},
        {pxcsSpecifiedWindow2,
         red,
         {200, back.Client.Bottom - back.Frame.Top},
         {199, back.Client.Bottom - 1 - back.Frame.Top},
         Blue},
    };
    for (const auto& c : cases) {
        // Stops at the first failure, since the checks below would otherwise look at the picture
        // of the case before.
        ASSERT_TRUE(io.CaptureFromScreen(c.Source, false, c.Window))
            << int(c.Source) << io.CaptureError().toStdString();
        EXPECT_EQ(io.PXBitmap()->Width(), c.Size.Width) << int(c.Source);
        EXPECT_EQ(io.PXBitmap()->Height(), c.Size.Height) << int(c.Source);
        EXPECT_EQ(io.PXBitmap()->Pixels(c.Place.X, c.Place.Y), c.Color) << int(c.Source);
    }
    EXPECT_EQ(io.PXBitmap()->PixelFormat(), px24RGB);
    EXPECT_EQ(io.Params().DpiX(), PXGlobalSettings().SystemDpiX());

    // The arrow's tip is black.
    const TPoint mouse = TScreenReader().MousePosition();
    // The second argument includes the mouse pointer.
    ASSERT_TRUE(io.CaptureFromScreen(pxcsScreen, true));
    EXPECT_EQ(io.PXBitmap()->Pixels(mouse.X, mouse.Y), TRGB{});
    // One pixel to the right and two down lies inside the arrow, which is white.
    EXPECT_EQ(io.PXBitmap()->Pixels(mouse.X + 1, mouse.Y + 2), (TRGB{255, 255, 255}));
}
