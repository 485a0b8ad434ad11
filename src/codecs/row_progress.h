// Progress of work that goes row by row.
#pragma once

#include <algorithm>

#include "foundation/tasks/progress.h"

namespace pixolan {

class TRowProgress {
public:
    TRowProgress(TProgressRec& progress, int64_t rows)
        : fProgress(progress), fRows(std::max<int64_t>(rows, 1)) {}

    // Counts rows that are done. False when the caller wants to stop.
    bool Advance(int64_t rows = 1) {
        fDone += rows;
        return NotifyProgressIfChanged(fProgress, int(fDone * 100 / fRows), fPercent);
    }
    // While a row takes long. False as above.
    bool GoesOn() { return NotifyProgress(fProgress, fPercent); }

private:
    TProgressRec& fProgress;
    int64_t fRows;
    int64_t fDone = 0;
    int fPercent = 0;
};

}
