// Notes whose files have no picture of them.
#pragma once

class QPainter;

namespace pixolan {

struct TPdfUnseenNote;

// In user space.
void PaintNote(QPainter& painter, const TPdfUnseenNote& note);

}
