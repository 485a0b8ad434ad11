/*
 * Classifies capture sources and translates each into a screen rectangle, taken from the list of
 * monitors or from a window's frame and client area.
 */
#include "io/component/capture_area.h"

#include "foundation/definitions/errors.h"
#include "foundation/geometry/rectangles.h"
#include "platform/desktop/screen_capture.h"

namespace pixolan {

bool CapturesWindow(TPXCSSource source) {
    return source == pxcsForegroundWindow || source == pxcsForegroundWindowClient ||
           source == pxcsSpecifiedWindow || source == pxcsSpecifiedWindowClient;
}

bool NeedsWindow(TPXCSSource source) {
    return CapturesWindow(source) || source == pxcsForegroundWindow2 || source == pxcsSpecifiedWindow2;
}

bool IsForegroundSource(TPXCSSource source) {
    // Relies on the order of the enumeration: the foreground sources must stay next to each other,
    // between these two values.
    return source >= pxcsForegroundWindow && source <= pxcsForegroundWindow2;
}

TRect CaptureArea(TPXCSSource source, const std::vector<TRect>& monitors, int monitor,
                  const TWindowPlace& window) {
    switch (source) {
    case pxcsPrimary:
        return monitors.front();
    case pxcsSpecifiedMonitor:
        if (monitor < 0 || monitor >= int(monitors.size()))
            throw EPXException(FormatPXError(pxerIndexOutOfBounds, monitor));
        return monitors[size_t(monitor)];
    case pxcsForegroundWindow:
    case pxcsSpecifiedWindow:
        return window.Frame;
    case pxcsForegroundWindowClient:
    case pxcsSpecifiedWindowClient:
        return window.Client;
    case pxcsForegroundWindow2:
    case pxcsSpecifiedWindow2:
        // The client area extended up to the top of the frame, which takes in the title bar but
        // not the side and bottom borders.
        return {window.Client.Left, window.Frame.Top, window.Client.Right, window.Client.Bottom};
    default:
        break;
    }
    // Any other source gets the box around all monitors. front() needs at least one monitor in the
    // list.
    TRect all = monitors.front();
    for (const TRect& area : monitors)
        all = BoxAround(all, area);
    return all;
}

}
