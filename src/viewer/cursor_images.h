// The viewer's own cursors, numbers 1778 to 1817.
#pragma once

namespace pixolan {

// Draws them and gives them their numbers; only the first call does anything.
void RegisterViewerCursors();

}
