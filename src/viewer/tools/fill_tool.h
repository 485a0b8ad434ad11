// A click fills the area around a pixel with a colour or a transparency, or picks the pixel's colour.
#pragma once

#include <optional>

#include "viewer/pxxUserInteractions.h"

namespace pixolan {

enum TPXFillToolMode : uint8_t { pxftmColorFill, pxftmAlphaFill, pxftmColorPicker };

// Hands the colour to each of these parts of the view.
void ApplySelectedColor(TPixolanView& view, TColor color, TPXColorSelectActions actions);

// Shift widens a fill; Alt takes the other of the two kinds.
class TPXFillToolInteraction : public TPXUserInteraction {
public:
    using TPXUserInteraction::TPXUserInteraction;

    TPXFillToolMode Mode() const { return fMode; }
    void SetMode(TPXFillToolMode mode);
    TColor ColorFillValue = clBlack; // as the brush: toolbars show one colour for both
    int ColorFillAlpha = 255;
    int AlphaFillValue = 0;
    // As `TPixolanProc::CastColor` takes them.
    int Tolerance = 0;
    int SampleSize = 1;
    bool MaxFilter = false;
    TPXColorSelectActions ColorSelectActions{pxccBrushColor, pxccFillColor};
    bool ResetAfterColorSelect = false; // the mouse goes back to what it did before

    void SetEnabled(bool enabled) override;
    bool MouseMoveExclusive(TShiftState shift, int x, int y, bool captured) override;
    bool MouseUpExclusive(TMouseButton button, TShiftState shift, int x, int y) override;
    void Cancel() override; // the button that is held does nothing when it is let go

private:
    struct TTarget {
        int Layer;
        TPoint Pixel; // of the layer's own bitmap
    };
    std::optional<TTarget> TargetAt(int x, int y);
    TColor ColorOf(const TTarget& target);
    void Pick(const TTarget& target, TMouseButton button);
    void Fill(const TTarget& target, TShiftState shift);

    TPXFillToolMode fMode = pxftmColorFill;
    std::optional<TPoint> fLastMouse;
    bool fCancelled = false;
};

}
