// Reports the progress of a bitmap's methods to its own OnProgress.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "foundation/tasks/occupancy.h"
#include "platform/events.h"
#include "processing/rows/percent.h"

namespace pixolan {

// The handler can't change the bitmap as long as the result exists.
inline TPercentEvent ReportTo(TPXBitmap& bitmap) {
    if (!bitmap.OnProgress)
        return {};
    return
        [&bitmap, use = Occupy(&bitmap)](int percent) { CallHandler(bitmap.OnProgress, &bitmap, percent); };
}

}
