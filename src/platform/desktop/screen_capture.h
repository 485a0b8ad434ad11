// Pictures of the screen and of the windows on it, also those of other programs.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "platform/errors.h"
#include "platform/geometry.h"
#include "platform/graphics/bitmap.h"

namespace pixolan {

// The text says why the screen can't be read.
class EScreenError : public EPlatformError {
    using EPlatformError::EPlatformError;
};

// Where a window stands on the screen, right and bottom excluded.
struct TWindowPlace {
    TRect Frame; // with the title bar and borders that the window manager puts around it
    TRect Client;
};

// A connection to the screen, for any thread. All coordinates are pixels of the whole screen. Everything
// raises EScreenError when it can't be had.
class TScreenReader {
public:
    TScreenReader();
    ~TScreenReader();
    TScreenReader(const TScreenReader&) = delete;
    TScreenReader& operator=(const TScreenReader&) = delete;

    // The primary one first.
    std::vector<TRect> Monitors();
    // The ICC profile that the desktop has given a monitor; empty when there is none.
    QByteArray MonitorProfile(int index);
    TPoint MousePosition();
    // The window that the user works with; 0 when there is none.
    uint32_t ForegroundWindow();
    TWindowPlace PlaceOf(uint32_t window);

    // Both answer pf24bit bitmaps of the area's size. What lies outside of the screen is black.
    TBitmap CopyScreen(const TRect& area);
    // The window itself, whatever covers it.
    TBitmap CopyWindow(uint32_t window, const TRect& area);

private:
    struct TConnection;
    std::unique_ptr<TConnection> fConnection;
};

}
