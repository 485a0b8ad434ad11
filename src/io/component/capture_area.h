// Finds the part of the screen that each source of a capture stands for.
#pragma once

#include <vector>

#include "io/component/io_types.h"
#include "platform/geometry.h"

namespace pixolan {

struct TWindowPlace;

// Whether the source is the window itself, which is copied even where something covers it
bool CapturesWindow(TPXCSSource source);
// Whether the source refers to a window, either the one in the foreground or a given one
bool NeedsWindow(TPXCSSource source);
bool IsForegroundSource(TPXCSSource source);

// `window` is only used by sources that refer to a window. The first of `monitors` is the primary one. Raises
// EPXException for a monitor that doesn't exist.
TRect CaptureArea(TPXCSSource source, const std::vector<TRect>& monitors, int monitor,
                  const TWindowPlace& window);

}
