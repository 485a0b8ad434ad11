// Undo steps that the view saves for itself.
#pragma once

#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// The owner hears of it, and may destroy the view then: see `TCustomControl::Fire`.
inline void SaveUndoStep(TPixolanView& view, const QString& caption, TPXUndoSource source, int operation) {
    view.Fire(std::function([&] { view.Proc().SaveUndo(caption, source, true, operation); }));
}

}
