/*
 * Lets the user pick a colour from a square of saturation and brightness and a bar of hues beside
 * it. The state is fHSV, with fColor following it. The square depends on the hue, so both areas
 * are kept as a picture that Paint redraws only when the hue or the size has changed, and the
 * markers go on top. The mouse methods lead to Pick, which changes the colour and fires OnChange,
 * while SetHSV and SetColor only repaint.
 */
#include "dialogs/hsvbox.h"

namespace pixolan {

THSVBox::THSVBox(QWidget* parent) : TPXColorControl(parent, {105, 105}) {}

void THSVBox::SetHSV(THSV color) {
    // Callers may pass values out of range, and Pick relies on this when the mouse leaves the
    // square sideways.
    fHSV = {ClampInt(color.H, 0, 359), ClampInt(color.S, 0, 99), ClampInt(color.V, 0, 99)};
    fColor = TRGBToColor(HSVToTRGB(fHSV));
    Invalidate();
}

void THSVBox::SetHSVComponent(int index, int value) {
    SetHSV({index == 0 ? value : fHSV.H, index == 1 ? value : fHSV.S, index == 2 ? value : fHSV.V});
}

int THSVBox::GetRGBComponent(int index) const {
    const TRGB color = ColorToTRGB(fColor);
    return index == 0 ? color.r : index == 1 ? color.g : index == 2 ? color.b : 0;
}

void THSVBox::SetColor(TColor color) {
    SetHSV(TRGBToHSV(ColorToTRGB(color)));
    // Must follow SetHSV, which sets fColor from the rounded HSV values. This keeps the exact
    // colour that was passed.
    fColor = color;
}

THSV THSVBox::SquareColorAt(int x, int y) const {
    // The brightness falls from 99 at the top to 0 at the bottom: in a height of 105, y = 26 gives
    // 74. The callers test CanPick() first, because of the divisions.
    return {fHSV.H, RoundCoordinate(double(x) / (SquareWidth() - 1) * 99),
            99 - RoundCoordinate(double(y) / (ClientHeight() - 1) * 99)};
}

TColor THSVBox::GetColorAt(int x, int y) const {
    return CanPick() && x < SquareWidth() ? TRGBToColor(HSVToTRGB(SquareColorAt(x, y))) : fColor;
}

void THSVBox::SetBackground(TColor color) {
    fBackground = color;
    LookChanged();
}

void THSVBox::SetHueBarWidth(int width) {
    if (width >= 0)
        fHueBarWidth = width;
    LookChanged();
}

void THSVBox::SetBarsDistance(int width) {
    if (width >= 0)
        fBarsDistance = width;
    LookChanged();
}

// Drawing

void THSVBox::LookChanged() {
    // No hue is negative, so the next Paint finds a mismatch and draws the picture again.
    fPictureHue = -1;
    Invalidate();
}

void THSVBox::DrawPicture() {
    const auto [width, height] = ClientSize();
    const int square = SquareWidth(), bar = BarLeft();
    const TRGB gap = ColorToTRGB(fBackground == clBtnFace ? Themed(clBtnFace) : fBackground);
    fPicture.SetSize(width, height);
    fPictureHue = fHSV.H;
    for (int y = 0; y < height; ++y) {
        auto* row = reinterpret_cast<TRGB*>(fPicture.ScanLine(y));
        std::fill_n(row, width, gap);
        if (square < 1)
            continue;
        const int above = height - 1 - y;
        for (int x = 0; x < square; ++x)
            row[x] = HSVToTRGB({fHSV.H, x * 100 / square, above * 100 / height});
        // The hue rises from 0 in the bottom row. At a height of 105, the top row has hue 356.
        std::fill(row + bar, row + width, HSVToTRGB({above * 360 / height, 99, 99}));
    }
}

void THSVBox::Paint() {
    if (fPictureHue != fHSV.H || TSize{fPicture.Width(), fPicture.Height()} != ClientSize())
        DrawPicture();
    CopyFrom(fPicture, ClientRect());
    if (!CanPick())
        return;
    const int bottom = ClientHeight() - 1;
    const int hue = RoundCoordinate(bottom * (359 - fHSV.H) / 360.0);
    DrawMarker({BarLeft(), hue - Scaled(2), ClientWidth(), hue + Scaled(2)});
    const int x = RoundCoordinate(fHSV.S / 99.0 * (SquareWidth() - 1));
    const int y = bottom - RoundCoordinate(bottom * fHSV.V / 99.0);
    DrawMarker({x - Scaled(3), y - Scaled(3), x + Scaled(3), y + Scaled(3)});
}

// Mouse

void THSVBox::Pick(int x, int y) {
    if (fDragged == TPart::None || !CanPick())
        return;
    // Dragging above or below the control keeps the value at that edge.
    y = ClampInt(y, 0, ClientHeight() - 1);
    if (fDragged == TPart::Square)
        SetHSV(SquareColorAt(x, y));
    else
        SetHue(359 - RoundCoordinate(double(y) / (ClientHeight() - 1) * 359));
    Fire(OnChange, *this);
}

void THSVBox::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
    TPXColorControl::MouseDown(button, shift, x, y);
    if (button != mbLeft)
        return;
    // The part is chosen once per press, so a drag that leaves the square does not jump to the
    // bar. A press in the gap between them picks nothing and fires no event.
    fDragged = x < SquareWidth() ? TPart::Square : x >= BarLeft() ? TPart::Bar : TPart::None;
    Pick(x, y);
}

void THSVBox::MouseMove(TShiftState shift, int x, int y) {
    TPXColorControl::MouseMove(shift, x, y);
    if (MouseCapture())
        Pick(x, y);
}

void THSVBox::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
    TPXColorControl::MouseUp(button, shift, x, y);
    fDragged = TPart::None;
}

}
