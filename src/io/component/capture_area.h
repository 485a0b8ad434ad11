// Which part of the screen each source of a capture means.
#pragma once

#include <vector>

#include "io/component/io_types.h"
#include "platform/geometry.h"

namespace pixolan {

struct TWindowPlace;

// Whether the source is a window, and is taken even where something covers it.
bool CapturesWindow(TPXCSSource source);
// Whether the source is about a window, the one in the foreground or a given one.
bool NeedsWindow(TPXCSSource source);
bool IsForegroundSource(TPXCSSource source);

// `window` counts for the sources about a window; monitors have the primary one first. Raises EPXException
// for a monitor that doesn't exist.
TRect CaptureArea(TPXCSSource source, const std::vector<TRect>& monitors, int monitor,
                  const TWindowPlace& window);

}
