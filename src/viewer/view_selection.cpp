// Selecting parts of the picture.
#include "platform/not_built.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// The methods here ignore their arguments and pass their own names to NotBuilt as plain text, so a
// method that is renamed needs its text changed too.
void TPixolanView::Select(int, int, int, int, TPXSelOp) {
    NotBuilt("TPixolanView::Select");
}

void TPixolanView::AddSelPoint(int, int) {
    NotBuilt("TPixolanView::AddSelPoint");
}

void TPixolanView::BeginSelect() {
    NotBuilt("TPixolanView::BeginSelect");
}

void TPixolanView::EndSelect() {
    NotBuilt("TPixolanView::EndSelect");
}

void TPixolanView::DrawSelectionGrid(int, int, int, int) {
    NotBuilt("TPixolanView::DrawSelectionGrid");
}

}
