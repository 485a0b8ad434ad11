/*
 * Shows a colour on a button and lets the user change it. A mouse press, or the release of Return
 * or space, leads to Clicked, which either toggles transparency or queues PromptForColor. That
 * runs a dialog and stores the result. fPriorColor remembers a colour to go back to from clNone,
 * and OnSelectColor follows OnChange when the colour came from a dialog or a Shift click, not from
 * a setter.
 */
#include <QRegularExpression>
#include <QTimer>

#include "dialogs/colors/palette_dialog.h"
#include "dialogs/pxxColorButton.h"
#include "foundation/desktop/dialogs.h"
#include "foundation/pxsettings.h"

namespace pixolan {

TPXColorButton::TPXColorButton(QWidget* parent) : TPXColorControl(parent, {50, 25}) {
    setFocusPolicy(Qt::StrongFocus);
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
}

// Setting the current colour again does nothing, so a handler of OnChange can repeat the call
// without a loop. clNone is never kept as the prior colour, since the prior colour is what
// replaces it.
void TPXColorButton::SetSelectedColor(TColor color) {
    if (color == fSelectedColor)
        return;
    fSelectedColor = color;
    if (color != clNone)
        fPriorColor = color;
    Invalidate();
    Fire(OnChange, *this);
}

void TPXColorButton::SetEnableTransparency(bool enable) {
    fEnableTransparency = enable;
    Invalidate();
    if (!enable && fSelectedColor == clNone)
        SetSelectedColor(fPriorColor);
}

void TPXColorButton::SetFrameColor(TColor color) {
    fFrameColor = color;
    Invalidate();
}

bool TPXColorButton::PromptForColor(bool centered) {
    std::span<const TRGB> palette;
    Fire(OnGetPalette, *this, palette);
    const QPoint below = mapToGlobal(QPoint(-2, height() + 2));
    const TDialogPlace place = centered ? TDialogPlace() : TPoint{below.x(), below.y()};
    // The custom colours are shared through the settings. They are written only if the list has
    // changed since this button last read it, or an untouched button would overwrite newer
    // colours.
    if (palette.empty() && !CustomColors.isEmpty() && CustomColors != fCustomColorsRead)
        PXGlobalSettings().SetColorDialogCustomColors(CustomColors.join(QLatin1String("\r\n")));

    // The dialog runs its own event loop, in which the button can be destroyed. No member may be
    // used after it until this pointer has been checked.
    const QPointer<QObject> alive(this);
    TColor color = fSelectedColor;
    const bool chosen =
        palette.empty() ? ExecuteColorDialog(color, place) : ExecutePaletteDialog(color, palette, place);
    if (!alive)
        throw EControlDestroyed();

    if (palette.empty()) {
        // Splitting at both characters leaves an empty part inside each "\r\n", which
        // SkipEmptyParts drops.
        static const QRegularExpression LineEnd(QStringLiteral("[\r\n]"));
        CustomColors = PXGlobalSettings().ColorDialogCustomColors().split(LineEnd, Qt::SkipEmptyParts);
        fCustomColorsRead = CustomColors;
    }
    Invalidate();
    if (!chosen)
        return false;
    // Assigned directly, because SetSelectedColor would stay silent if the user confirmed the
    // colour already shown.
    fSelectedColor = color;
    if (palette.empty())
        fPriorColor = color;
    Fire(OnChange, *this);
    Fire(OnSelectColor, *this);
    return true;
}

void TPXColorButton::Paint() {
    TCanvas& canvas = Canvas();
    const TRect whole = ClientRect();
    const bool transparent = fEnableTransparency && fSelectedColor == clNone;
    const auto fill = [&](const TRect& rect, TColor color) {
        canvas.Brush().SetColor(ColorToRGB(color));
        canvas.FillRect(rect);
    };
    const auto frame = [&](TColor color, TPenStyle style) {
        canvas.Brush().SetStyle(bsClear);
        canvas.Pen().SetColor(color);
        canvas.Pen().SetStyle(style);
        // Nested outlines make the frame thicker on dense screens: if Scaled(1) is 2, they are
        // inset by 0 and 1 pixels.
        for (int i = 0; i < Scaled(1); ++i)
            canvas.Rectangle({i, i, whole.Right - i, whole.Bottom - i});
    };

    fill(whole, isEnabled() || DisabledColor == clNone ? fSelectedColor : Themed(DisabledColor));
    if (transparent) {
        // Two opposite quarters form a chequered pattern. At 50 by 25 pixels they are (0, 0)-(25,
        // 12) and (25, 12)-(50, 25).
        fill({0, 0, whole.Right / 2, whole.Bottom / 2}, clGray);
        fill({whole.Right / 2, whole.Bottom / 2, whole.Right, whole.Bottom}, clGray);
    }
    if (hasFocus() && isEnabled()) {
        frame(clSilver, psSolid);
        frame(clBlack, psDot);
    } else if (fFrameColor != clNone) {
        frame(!isEnabled()                  ? Themed(clBtnShadow)
              : fFrameColor == cl3DDkShadow ? Themed(fFrameColor)
                                            : fFrameColor,
              psSolid);
    }
}

void TPXColorButton::FocusChanged(bool) {
    // A key released after the focus has been away must not count as a click.
    fPressedKey = 0;
    Invalidate();
}

void TPXColorButton::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
    TPXColorControl::MouseDown(button, shift, x, y);
    Clicked(shift);
}

void TPXColorButton::KeyDown(uint16_t& key, uint32_t keyData, TShiftState shift) {
    TPXColorControl::KeyDown(key, keyData, shift);
    if (key != VK_RETURN && key != VK_SPACE)
        return;
    constexpr uint32_t Repeated = 1u << 30;
    if (!(keyData & Repeated))
        fPressedKey = key;
    key = 0; // or the form's default button takes it
}

// Only a key that was also pressed here counts. The Return that confirms the picker is released over this
// button.
void TPXColorButton::KeyUp(uint16_t& key, uint32_t keyData, TShiftState shift) {
    TPXColorControl::KeyUp(key, keyData, shift);
    // The base class may have set the key to 0, which would equal an fPressedKey of 0.
    if (key != 0 && key == fPressedKey) {
        fPressedKey = 0;
        Clicked(shift);
    }
}

void TPXColorButton::Clicked(TShiftState shift) {
    if (fEnableTransparency && shift.Has(ssShift)) {
        SetSelectedColor(fSelectedColor == clNone ? fPriorColor : clNone);
        Fire(OnSelectColor, *this);
    } else if (!std::exchange(fPromptWaits, true)) {
        // A dialog that opens inside the press would swallow its release.
        QTimer::singleShot(0, this, [this] {
            // Cleared before the dialog opens, so that an exception from it can't block later
            // clicks. Until then, further clicks are ignored.
            fPromptWaits = false;
            PromptForColor(false);
        });
    }
}

}
