// Progress of work that goes row by row.
#pragma once

#include <algorithm>

#include "foundation/tasks/progress.h"

namespace pixolan {

class TRowProgress {
public:
    // The rows may be only a part of the work, from the percentage `from` to the percentage `to`.
    TRowProgress(TProgressRec& progress, int64_t rows, int from = 0, int to = 100)
        : fProgress(progress), fRows(std::max<int64_t>(rows, 1)), fFrom(from), fTo(to), fPercent(from) {}

    // Counts rows that are done. Returns false when the caller wants to stop.
    bool Advance(int64_t rows = 1) {
        fDone += rows;
        return NotifyProgressIfChanged(fProgress, fFrom + int(fDone * (fTo - fFrom) / fRows), fPercent);
    }
    // For use within a row that takes long. Returns false when the caller wants to stop.
    bool GoesOn() { return NotifyProgress(fProgress, fPercent); }

private:
    TProgressRec& fProgress;
    int64_t fRows;
    int64_t fDone = 0;
    int fFrom, fTo, fPercent;
};

}
