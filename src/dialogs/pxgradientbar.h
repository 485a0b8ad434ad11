// 256 steps between two colours, with a grip on one of them.
#pragma once

#include "dialogs/colors/color_control.h"

namespace pixolan {

enum TPXMouseInteractGrItem : uint8_t { migDragGrip };
using TPXMouseInteractGr = TSet<TPXMouseInteractGrItem, uint8_t>;

// Step 0, at the left or the top, is `EndColor`.
class TPXGradientBar : public TPXColorControl {
public:
    explicit TPXGradientBar(QWidget* parent = nullptr);

    TColor BeginColor() const { return fBeginColor; }
    void SetBeginColor(TColor color);
    TColor EndColor() const { return fEndColor; }
    void SetEndColor(TColor color);
    TPXGradientDir Direction() const { return fDirection; }
    void SetDirection(TPXGradientDir direction);
    TPXMouseInteractGr MouseInteract() const { return fMouseInteract; }
    void SetMouseInteract(TPXMouseInteractGr interact);

    // Outside 0 to 255 there is no grip, and the colour is that of the nearer end.
    int ColorIndex() const { return fColorIndex; }
    void SetColorIndex(int index);
    TColor Color() const { return RGB().ToColor(); }
    TRGB RGB() const { return Step(fColorIndex); }

    // Called only when the user moves the grip.
    std::function<void(TPXGradientBar&)> OnChange;

protected:
    void Paint() override;
    void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
    void MouseMove(TShiftState shift, int x, int y) override;

private:
    TRGB Step(int index) const;
    // The distance from the first pixel to the last.
    int Span() const { return (fDirection == gdHorizontal ? ClientWidth() : ClientHeight()) - 1; }
    // Returns the area between two positions along the bar.
    TRect Stripe(int from, int to) const;
    void Pick(int x, int y);

    int fColorIndex = 0;
    TColor fBeginColor = clBlack;
    TColor fEndColor = clWhite;
    TPXGradientDir fDirection = gdVertical;
    TPXMouseInteractGr fMouseInteract{migDragGrip};
};

}
