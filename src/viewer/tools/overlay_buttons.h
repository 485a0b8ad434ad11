// Buttons that float over the picture: previous and next at its sides, zooming in its right corners.
#pragma once

#include <optional>

#include "viewer/pxxUserInteractions.h"

namespace pixolan {

class TPXCanvas;

enum class TButtonState : uint8_t { Hidden, Disabled, Enabled };

class TPXButtonInteraction : public TPXUserInteraction {
public:
    using TPXUserInteraction::TPXUserInteraction;

    TPXVButtons Buttons; // see `TPixolanView::SetShowButtons`
    int Size = 25;       // pixels at 96 dots per inch
    int Offset = 40;     // from the edges of the window; as little as half of it in small windows
    bool OnlyOnHover = false;
    bool MaxHeightButtons = true; // previous and next react over the whole height of their side
    TColor FillColor = clWhite;
    int FillTransparency = 255; // 0 invisible, 255 opaque
    int BorderWidth = 1;
    TColor BorderColor = 0x4E4E4E;
    int BorderTransparency = 255;
    // For parts of the library that control the view. They are called after the view's own handlers.
    TPXVButtonClickEvent OnButtonClickEx;
    TPXVButtonStateEvent OnButtonStateEx;

    // Whether the last press has hit a button.
    bool ButtonClicked() const { return fButtonClicked; }
    // Finds only enabled buttons.
    std::optional<TPXVButton> FindButtonAt(int x, int y);
    TButtonState ButtonState(TPXVButton button);
    void DoButtonClick(TPXVButton button, TMouseButton mouseButton, TShiftState shift);

    bool MouseDownExclusive(TMouseButton button, TShiftState shift, int x, int y) override;
    bool MouseMoveExclusive(TShiftState shift, int x, int y, bool captured) override;
    bool MouseUpExclusive(TMouseButton button, TShiftState shift, int x, int y) override;
    void MouseLeave() override;
    void VirtualKey(uint32_t key, uint32_t keyData, bool keyDown, bool& handled) override;
    bool PopupMenuExclusive(TPoint mousePos) override;
    void PaintRect(const TRect& updateRect) override;

private:
    struct TLayout {
        int Size;
        int Offset;
        TRect Inner; // the control without its edges
    };
    TLayout Layout() const;
    std::optional<TPXVButton> ShownZoomToggle();
    // What stands at the sides of the picture. Pages follow each other in the direction of the window.
    TPXVButton LeftButton() const;
    TPXVButton RightButton() const;
    std::optional<TPXVButton> ButtonAt(TPoint point);
    void ShowHint(TPXVButton button);
    void PaintButton(TPXCanvas& canvas, TPXVButton button, const TLayout& layout);

    std::optional<TPXVButton> fHoverButton;
    bool fButtonClicked = false;
};

}
