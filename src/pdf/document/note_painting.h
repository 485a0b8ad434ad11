// Notes for which the file has no appearance.
#pragma once

class QPainter;

namespace pixolan {

struct TPdfUnseenNote;

// Paints in user space.
void PaintNote(QPainter& painter, const TPdfUnseenNote& note);

}
