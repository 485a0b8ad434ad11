// A swatch that lets the user pick its colour.
#pragma once

#include <span>

#include <QStringList>

#include "dialogs/colors/color_control.h"

namespace pixolan {

class TPXColorButton;

// Leaves `palette` empty for the system's colour dialog. The entries must last until the user has chosen.
using TGetPaletteEvent = std::function<void(TPXColorButton& sender, std::span<const TRGB>& palette)>;

// Any mouse button, Return and Space open the picker; with Shift they switch to clNone and back, where that
// is allowed.
class TPXColorButton : public TPXColorControl {
public:
    explicit TPXColorButton(QWidget* parent = nullptr);

    TColor SelectedColor() const { return fSelectedColor; }
    void SetSelectedColor(TColor color);
    // The last one that was not clNone. Colours of a palette don't count.
    TColor PriorColor() const { return fPriorColor; }
    bool EnableTransparency() const { return fEnableTransparency; }
    void SetEnableTransparency(bool enable);
    TColor FrameColor() const { return fFrameColor; } // clNone: no frame
    void SetFrameColor(TColor color);
    TColor DisabledColor = clBtnFace; // clNone: the selected one stays in sight
    // Lines as the settings' ColorDialogCustomColors has them, which all pickers share. Those that the owner
    // puts here replace them when the picker opens; afterwards these are the settings' again.
    QStringList CustomColors;

    // Below the button unless `centered`. False when the user cancels.
    bool PromptForColor(bool centered);

    std::function<void(TPXColorButton&)> OnChange;
    // After `OnChange`, when it was the user.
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
