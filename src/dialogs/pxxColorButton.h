// A swatch that lets the user pick its colour.
#pragma once

#include <span>

#include <QStringList>

#include "dialogs/colors/color_control.h"

namespace pixolan {

class TPXColorButton;

// If the handler leaves `palette` empty, the system's colour dialog is used. The entries must remain valid
// until the user has chosen.
using TGetPaletteEvent = std::function<void(TPXColorButton& sender, std::span<const TRGB>& palette)>;

// Any mouse button, Return and Space open the picker. With Shift, they switch to clNone and back if that is
// allowed.
class TPXColorButton : public TPXColorControl {
public:
    explicit TPXColorButton(QWidget* parent = nullptr);

    TColor SelectedColor() const { return fSelectedColor; }
    void SetSelectedColor(TColor color);
    // The last colour other than clNone. Colours chosen from a palette are not remembered.
    TColor PriorColor() const { return fPriorColor; }
    bool EnableTransparency() const { return fEnableTransparency; }
    void SetEnableTransparency(bool enable);
    TColor FrameColor() const { return fFrameColor; } // clNone: no frame
    void SetFrameColor(TColor color);
    TColor DisabledColor = clBtnFace; // clNone: still shows the selected colour
    // Lines as in the settings' ColorDialogCustomColors, which all pickers share. Lines that the owner sets
    // replace those of the settings when the picker opens; after that, these are the settings' lines again.
    QStringList CustomColors;

    // Opens the picker below the button, or in the middle if `centered`. Returns false if the user cancels.
    bool PromptForColor(bool centered);

    std::function<void(TPXColorButton&)> OnChange;
    // Called after `OnChange` if the change was made by the user.
    std::function<void(TPXColorButton&)> OnSelectColor;
    TGetPaletteEvent OnGetPalette;

protected:
    void Paint() override;
    void FocusChanged(bool focused) override;
    void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
    void KeyDown(uint16_t& key, uint32_t keyData, TShiftState shift) override;
    void KeyUp(uint16_t& key, uint32_t keyData, TShiftState shift) override;

private:
    void Clicked(TShiftState shift);

    TColor fSelectedColor = clWhite;
    TColor fPriorColor = clWhite;
    TColor fFrameColor = cl3DDkShadow;
    QStringList fCustomColorsRead; // from the settings, when the picker last closed
    bool fEnableTransparency = false;
    bool fPromptWaits = false;
    uint16_t fPressedKey = 0;
};

}
