// Resolution and scale, and hints beside the mouse.
#include "io/pixolanio.h"
#include "params/io_params.h"
#include "viewer/pixolanview.h"

namespace pixolan {

int TPixolanView::DpiX() {
    return IO().Params().DpiX();
}

int TPixolanView::DpiY() {
    return IO().Params().DpiY();
}

void TPixolanView::SetDpiX(int dpi) {
    IO().Params().SetDpiX(dpi);
}

void TPixolanView::SetDpiY(int dpi) {
    IO().Params().SetDpiY(dpi);
}

void TPixolanView::SetDPI(int dpiX, int dpiY) {
    SetDpiX(dpiX);
    SetDpiY(dpiY);
}

void TPixolanView::SetInteractionHint(const QString& text, const THintPlace& place) {
    fInteractionHint = text;
    fInteractionHintPlace = place;
}

void TPixolanView::SetInteractionHintEx(int operation, const QString& text, const THintPlace& place) {
    QString shown = text;
    THintPlace where = place;
    if (OnInteractionHint)
        OnInteractionHint(*this, operation, shown, where.X, where.Y);
    if (shown != text && !where.MinText.isEmpty() && where.MinText.size() < shown.size())
        where.MinText = shown;
    SetInteractionHint(shown, where);
}

}
