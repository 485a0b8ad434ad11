// A click fills the area around a pixel with a colour or a transparency, or picks the pixel's colour.
#pragma once

#include <optional>

#include "viewer/pxxUserInteractions.h"

namespace pixolan {

enum TPXFillToolMode : uint8_t { pxftmColorFill, pxftmAlphaFill, pxftmColorPicker };

// Sets the colour of each part of the view that `actions` names.
void ApplySelectedColor(TPixolanView& view, TColor color, TPXColorSelectActions actions);

// The Shift key widens a fill. The Alt key makes a colour fill an alpha fill, and the other way round.
class TPXFillToolInteraction : public TPXUserInteraction {
public:
    using TPXUserInteraction::TPXUserInteraction;

    TPXFillToolMode Mode() const { return fMode; }
    void SetMode(TPXFillToolMode mode);
    TColor ColorFillValue = clBlack; // the same as the brush's: toolbars show one colour for both
    int ColorFillAlpha = 255;
    int AlphaFillValue = 0;
    // These have the same meaning as for `TPixolanProc::CastColor`.
    int Tolerance = 0;
    int SampleSize = 1;
    bool MaxFilter = false;
    TPXColorSelectActions ColorSelectActions{pxccBrushColor, pxccFillColor};
    bool ResetAfterColorSelect = false; // after a pick, the mouse goes back to its previous mode

    void SetEnabled(bool enabled) override;
    bool MouseMoveExclusive(TShiftState shift, int x, int y, bool captured) override;
    bool MouseUpExclusive(TMouseButton button, TShiftState shift, int x, int y) override;
    void Cancel() override; // makes the release of a held button do nothing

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
