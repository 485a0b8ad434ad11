// Captures the screen.
#include <algorithm>
#include <string_view>

#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "io/component/capture_area.h"
#include "io/pixolanio.h"
#include "platform/desktop/screen_capture.h"

namespace pixolan {

// The mouse pointer, whose tip is at the mouse position. X is its outline, a full stop its inside.
static constexpr std::string_view Arrow[] = {
    "X",         "XX",        "X.X",        "X..X",        "X...X",     "X....X",   "X.....X",
    "X......X",  "X.......X", "X........X", "X.....XXXXX", "X..X..X",   "X.X X..X", "XX  X..X",
    "X    X..X", "     X..X", "      X..X", "      X..X",  "       XX",
};

// The tip is the first character of the first row, so rows and columns are plain offsets from it.
// With the tip at 10, 20, the third row "X.X" blackens 10, 22 and 12, 22 and whitens 11, 22.
static void DrawArrow(TBitmap& bitmap, TPoint tip) {
    for (int row = 0; row < int(std::size(Arrow)); ++row)
        for (int column = 0; column < int(Arrow[row].size()); ++column) {
            const int x = tip.X + column, y = tip.Y + row;
            const char ink = Arrow[row][size_t(column)];
            // Each pixel is clipped by itself, as the mouse may be outside the captured area and
            // the tip then negative. Filling three bytes per pixel requires a 24-bit bitmap.
            if (ink != ' ' && x >= 0 && x < bitmap.Width() && y >= 0 && y < bitmap.Height())
                std::fill_n(bitmap.ScanLine(y) + x * 3, 3, uint8_t(ink == 'X' ? 0 : 255));
        }
}

static TBitmap Capture(TPXCSSource source, bool withMouseCursor, uint32_t window) {
    TScreenReader screen;
    TWindowPlace place;
    if (NeedsWindow(source)) {
        // For foreground sources the caller's window number is ignored and replaced.
        if (IsForegroundSource(source))
            window = screen.ForegroundWindow();
        if (window == 0)
            throw EScreenError(IsForegroundSource(source) ? "There is no window in the foreground"
                                                          : "There is no such window");
        place = screen.PlaceOf(window);
    }
    // For sources that need no window, `place` still has its default value here.
    const TRect area = CaptureArea(source, screen.Monitors(), int(window), place);
    if (area.IsEmpty())
        throw EScreenError("The window has no size");
    TBitmap bitmap = CapturesWindow(source) ? screen.CopyWindow(window, area) : screen.CopyScreen(area);
    if (withMouseCursor) {
        const TPoint mouse = screen.MousePosition();
        // The mouse position counts from the origin of the screen, the bitmap from the corner of
        // the area. A mouse at 500, 300 over an area that begins at 400, 250 gives the tip 100,
        // 50.
        DrawArrow(bitmap, {mouse.X - area.Left, mouse.Y - area.Top});
    }
    return bitmap;
}

bool TPixolanIO::CaptureFromScreen(TPXCSSource source, bool withMouseCursor, uint32_t window) {
    // True means here that the capture was queued, not that it has succeeded.
    if (Queued([=, this] { CaptureFromScreen(source, withMouseCursor, window); }))
        return true;
    return RunWork(pxftBeforeOther, [&] {
        fCaptureError.clear();
        ReplacePicture([&](TPXBitmap& picture) {
            try {
                TBitmap captured = Capture(source, withMouseCursor, window);
                picture.AssignEx(captured);
            } catch (const EScreenError& error) {
                // The error stops here and its text is kept. Returning early leaves the parameters
                // as they were, since they are only reset once a picture has arrived.
                fCaptureError = error.Text();
                return;
            }
            picture.SetPixelFormat(px24RGB);
            TIOParams& params = Params();
            params.ForgetLastFile({});
            params.SetBitDepthFromPixelFormat(px24RGB);
            params.TakeFormAsRead();
            params.UpdateDpi(PXGlobalSettings().SystemDpiX(), PXGlobalSettings().SystemDpiY());
        });
    });
}

}
