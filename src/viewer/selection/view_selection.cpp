// Selecting parts of the picture.
#include "bitmap/mask/mask.h"
#include "platform/not_built.h"
#include "viewer/pixolanview.h"

namespace pixolan {

int TPixolanView::SelX1() {
    return fSelectionMask->X1;
}

int TPixolanView::SelY1() {
    return fSelectionMask->Y1;
}

int TPixolanView::SelX2() {
    return fSelectionMask->X2;
}

int TPixolanView::SelY2() {
    return fSelectionMask->Y2;
}

TPXRectangle TPixolanView::SelectedRect() {
    if (!fPXBitmapValid)
        return {};
    if (!fSelected)
        return {0, 0, fPXBitmap->Width(), fPXBitmap->Height()};
    return {SelX1(), SelY1(), SelX2() - SelX1() + 1, SelY2() - SelY1() + 1};
}

void TPixolanView::SetDelayTimer(int value) {
    fDelayTimer = value;
    if (value > 0)
        fSelectionTimer.SetInterval(value);
}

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
