// How the view itself handles its rulers.
#include "viewer/pixolanview.h"
#include "viewer/rulers/ruler_params.h"

namespace pixolan {

void TPixolanView::SetShowRulers(TRulerDirs rulers) {
    if (std::exchange(fShowRulers, rulers) == rulers)
        return;
    fRulerParams->Update(false);
    ComponentStuffChanged();
}

TPixolanView::TEdges TPixolanView::RulerAreas() const {
    if (fShowRulers.IsEmpty())
        return {};
    return {fRulerParams->RulerAreaLeft(), fRulerParams->RulerAreaTop(), fRulerParams->RulerAreaRight(),
            fRulerParams->RulerAreaBottom()};
}

void TPixolanView::InvalidateRulers() {
    InvalidateRect(fRulerParams->HorzRulerRect());
    InvalidateRect(fRulerParams->VertRulerRect());
}

// Over the rulers the cursor is the plain arrow, whatever the mode or the tool.
bool TPixolanView::RulersTakeMove(TShiftState shift, int x, int y) {
    const bool before = fRulerParams->HasMouse();
    const bool taken = fRulerParams->HandleMouseMove(shift, x, y);
    if (taken) {
        TCursor cursor = crDefault;
        Fire(OnSetCursor, *this, cursor);
        if (AutoCursors)
            ShowCursor(cursor);
    } else if (before) {
        RestoreCursor();
    }
    return taken;
}

}
