// How the methods of a bitmap report to its own OnProgress.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "foundation/tasks/occupancy.h"
#include "platform/events.h"
#include "processing/rows/percent.h"

namespace pixolan {

// Keeps the bitmap from the handler for as long as the result lives.
inline TPercentEvent ReportTo(TPXBitmap& bitmap) {
    if (!bitmap.OnProgress)
        return {};
    return
        [&bitmap, use = Occupy(&bitmap)](int percent) { CallHandler(bitmap.OnProgress, &bitmap, percent); };
}

}
