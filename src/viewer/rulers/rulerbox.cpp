/*
 * Connects a widget to the single ruler it contains. The control passes its size, font, paint
 * requests and mouse events on to the ruler, which draws the scale and handles the grips. The
 * mouse methods call the base class first and pass client coordinates on unchanged.
 */
#include "viewer/rulers/rulerbox.h"

#include <QEvent>

namespace pixolan {

TRulerBox::TRulerBox(QWidget* parent) : TCustomControl(parent), fPXRuler(*this) {
    fPXRuler.ParentFont = false;
    resize(TRulerBox::sizeHint());
    // Qt delays the resize event of a hidden widget, so the ruler gets its first size here.
    TRulerBox::Resized();
}

void TRulerBox::Paint() {
    // Fills the space that the ruler's offsets leave free.
    const TColor background = fPXRuler.Background;
    // Without a background colour, the free space takes that of the grip row.
    Canvas().Brush().SetColor(background != clNone ? background
                                                   : fPXRuler.ElementColor(TPXRuler::TElement::GripRow));
    Canvas().FillRect(ClientRect());
    fPXRuler.DrawToCanvas(Canvas(), 0, 0);
}

void TRulerBox::Resized() {
    fPXRuler.UpdateSize(ClientWidth() - OffsetX(), ClientHeight() - OffsetY());
}

void TRulerBox::changeEvent(QEvent* event) {
    TCustomControl::changeEvent(event);
    if (event->type() == QEvent::FontChange)
        fPXRuler.Font() = FontOfWidget(*this);
    else if (event->type() == QEvent::PaletteChange)
        Update();
}

void TRulerBox::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
    TCustomControl::MouseDown(button, shift, x, y);
    fPXRuler.HandleMouseDown(button, shift, x, y);
}

void TRulerBox::MouseMove(TShiftState shift, int x, int y) {
    TCustomControl::MouseMove(shift, x, y);
    fPXRuler.HandleMouseMove(shift, x, y);
}

void TRulerBox::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
    TCustomControl::MouseUp(button, shift, x, y);
    fPXRuler.HandleMouseUp(button, shift, x, y);
}

}
