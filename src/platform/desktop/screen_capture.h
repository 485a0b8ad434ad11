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

// The position of a window on the screen, right and bottom excluded.
struct TWindowPlace {
    TRect Frame; // with the title bar and borders that the window manager puts around it
    TRect Client;
};

// A connection to the screen, for any thread. All coordinates are pixels of the whole screen. All methods
// raise EScreenError when they fail.
class TScreenReader {
public:
    TScreenReader();
    ~TScreenReader();
    TScreenReader(const TScreenReader&) = delete;
    TScreenReader& operator=(const TScreenReader&) = delete;

    // Returns the primary monitor first.
    std::vector<TRect> Monitors();
    // Returns the ICC profile that the desktop has given a monitor; empty when there is none.
    QByteArray MonitorProfile(int index);
    TPoint MousePosition();
    // Returns the window that the user works with; 0 when there is none.
    uint32_t ForegroundWindow();
    TWindowPlace PlaceOf(uint32_t window);

    // Both functions return a pf24bit bitmap of the area's size. Everything outside of the screen is black.
    TBitmap CopyScreen(const TRect& area);
    // Copies the window itself, even where other windows cover it.
    TBitmap CopyWindow(uint32_t window, const TRect& area);

private:
    struct TConnection;
    std::unique_ptr<TConnection> fConnection;
};

}
