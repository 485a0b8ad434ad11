// A colour picker: saturation and value in a square, hue on a bar at its right.
#pragma once

#include "dialogs/colors/color_control.h"
#include "foundation/colors/color_spaces.h"
#include "platform/graphics/bitmap.h"

namespace pixolan {

class THSVBox : public TPXColorControl {
public:
    explicit THSVBox(QWidget* parent = nullptr);

    // The hue is 0 to 359, the others are 0 to 99. Setters bring a value into its range.
    int Hue() const { return fHSV.H; }
    int Sat() const { return fHSV.S; }
    int Val() const { return fHSV.V; }
    void SetHue(int value) { SetHSVComponent(0, value); }
    void SetSat(int value) { SetHSVComponent(1, value); }
    void SetVal(int value) { SetHSVComponent(2, value); }
    void SetHSVComponent(int index, int value);

    int Red() const { return GetRGBComponent(0); }
    int Green() const { return GetRGBComponent(1); }
    int Blue() const { return GetRGBComponent(2); }
    int GetRGBComponent(int index) const;
    void SetRGB(uint8_t red, uint8_t green, uint8_t blue) { SetColor(RGB(red, green, blue)); }
    TColor Color() const { return fColor; }
    void SetColor(TColor color);
    // Returns the colour that a click at this point would pick, or the current colour outside the square.
    TColor GetColorAt(int x, int y) const;

    // The colour of the gap between square and bar.
    TColor Background() const { return fBackground; }
    void SetBackground(TColor color);
    // Negative widths are ignored.
    int HueBarWidth() const { return fHueBarWidth; }
    void SetHueBarWidth(int width);
    int BarsDistance() const { return fBarsDistance; }
    void SetBarsDistance(int width);

    // Called only when the user picks a colour.
    std::function<void(THSVBox&)> OnChange;

protected:
    void Paint() override;
    void LookChanged() override;
    void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
    void MouseMove(TShiftState shift, int x, int y) override;
    void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;

private:
    enum class TPart : uint8_t { None, Square, Bar };

    int BarLeft() const { return ClientWidth() - Scaled(fHueBarWidth); }
    int SquareWidth() const { return BarLeft() - Scaled(fBarsDistance); }
    bool CanPick() const { return SquareWidth() >= 2 && ClientHeight() >= 2; }
    THSV SquareColorAt(int x, int y) const;
    void SetHSV(THSV color);
    void Pick(int x, int y);
    void DrawPicture();

    THSV fHSV;
    TColor fColor = clBlack;
    TColor fBackground = clBtnFace;
    int fHueBarWidth = 20;
    int fBarsDistance = 5;
    TPart fDragged = TPart::None;
    TBitmap fPicture;     // without the markers
    int fPictureHue = -1; // -1: the picture is outdated
};

}
