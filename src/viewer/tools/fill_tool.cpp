/*
 * Handles the mouse for fills and for the colour picker, and spreads a picked colour over the
 * parts of the view that use one. Moves and releases both find their target through TargetAt, so
 * the cursor shows in advance whether a click would hit something. A release then goes to Fill or
 * to Pick, depending on the mode. Cancel leaves a flag behind that the next release uses up.
 */
#include "viewer/tools/fill_tool.h"

#include <algorithm>

#include "bitmap/mask/mask.h"
#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "layers/model/layer_look.h"
#include "processing/pixolanproc.h"
#include "viewer/brushes/brush_tool.h"
#include "viewer/input/cursor_images.h"
#include "viewer/pixolanview.h"
#include "viewer/tools/rotate_tool.h"

namespace pixolan {

namespace {

// Added to Tolerance while Shift is held: 20 becomes 30.
constexpr int WiderTolerance = 10;

}

void ApplySelectedColor(TPixolanView& view, TColor color, TPXColorSelectActions actions) {
    if (actions.Has(pxccBackground))
        view.SetBackground(color);
    // The key colour is stored in the colours of layer 0, while the other parts take the colour as
    // it is.
    if (actions.Has(pxccChromaKeyColor))
        view.ChromaKeyOptions.KeyColor = InDocument(view.GetLayer(0), color);
    if (actions.Has(pxccBrushColor))
        view.BrushTool().BrushColor = color;
    if (actions.Has(pxccFillColor))
        view.FillTool().ColorFillValue = color;
    if (actions.Has(pxccRotateBackground))
        view.RotateTool().BackgroundColor = color;
    // Layer 0 gets no border or fill here, so the method ends before an undo step is saved.
    if (view.LayersCurrent() < 1 || !(actions.Has(pxccLayerBorder) || actions.Has(pxccLayerFill)))
        return;
    // One step, saved before either change, covers both. If both are asked for, it is named after
    // the fill.
    view.SaveLayersUndo(loAutoUndoChangesByUser, actions.Has(pxccLayerFill) ? PXMsg_Fill : PXMsg_Border,
                        pxuLayer, pxopLayerProperties);
    if (actions.Has(pxccLayerBorder))
        view.CurrentLayer()->SetBorderColor(color);
    if (actions.Has(pxccLayerFill))
        view.CurrentLayer()->SetFillColor(color);
    view.Update();
}

void TPXFillToolInteraction::SetMode(TPXFillToolMode mode) {
    if (std::exchange(fMode, mode) != mode)
        RestoreCursor();
}

// A change forgets the last mouse position and a pending cancel. Otherwise the first move could
// pass for a repeated one, or a later click could be swallowed.
void TPXFillToolInteraction::SetEnabled(bool enabled) {
    if (std::exchange(fEnabled, enabled) == enabled)
        return;
    RestoreCursor();
    fLastMouse.reset();
    fCancelled = false;
}

std::optional<TPXFillToolInteraction::TTarget> TPXFillToolInteraction::TargetAt(int x, int y) {
    const auto in = [&](int index) -> std::optional<TTarget> {
        if (index < 0)
            return {};
        const TPXLayer& layer = fParent.GetLayer(index);
        const TPoint pixel = layer.PixelAt({x, y});
        // A fill needs an image layer, but a colour can be picked from other kinds too.
        if ((layer.Kind() != pxlkImage && fMode != pxftmColorPicker) ||
            !TRect{0, 0, layer.OriginalWidth(), layer.OriginalHeight()}.Contains(pixel))
            return {};
        return TTarget{index, pixel};
    };
    fParent.WaitForImageReady();
    // Where a layer is transparent, the fill goes to the layer that shows through.
    const int shown = fParent.FindLayerAt(x, y, true, false);
    // A visible layer that isn't an image stops a fill here; the fill doesn't pass on to the
    // layers below.
    if (shown >= 0 || fMode == pxftmColorPicker)
        return in(shown);
    // If there is none, the fill goes to the current layer, which may be the empty one behind a cut-out.
    const std::optional<TTarget> current =
        in(fParent.CurrentLayer()->Visible() ? fParent.LayersCurrent() : -1);
    return current ? current : in(fParent.FindLayerAt(x, y, true, true));
}

TColor TPXFillToolInteraction::ColorOf(const TTarget& target) {
    TPXLayer& layer = fParent.GetLayer(target.Layer);
    const TPXBitmap* bitmap = layer.Bitmap();
    if (!bitmap || bitmap->IsEmpty())
        return fParent.Background();
    // TargetAt has checked the pixel against the layer's original size, which needn't match the
    // bitmap. If the bitmap is 100 wide, pixel 110 is read from column 99.
    const TRGB pixel = bitmap->Pixels(std::min(target.Pixel.X, bitmap->Width() - 1),
                                      std::min(target.Pixel.Y, bitmap->Height() - 1));
    return (layer.Kind() == pxlkImage ? DocumentColorsOf(layer).ToScreen(pixel) : pixel).ToColor();
}

bool TPXFillToolInteraction::MouseMoveExclusive(TShiftState, int x, int y, bool) {
    // Repeated moves at one position end here, so the hover colour isn't reported again.
    if (std::exchange(fLastMouse, TPoint{x, y}) == TPoint{x, y})
        return false;
    const std::optional<TTarget> target = TargetAt(x, y);
    if (!target) {
        RestoreCursor();
        return false;
    }
    SetTempCursor(fMode == pxftmColorPicker ? crEyedropper : crPaintBucket);
    if (fMode == pxftmColorPicker)
        DoUserInteraction(pxiColorPickerHover, int(ColorOf(*target)));
    return true;
}

void TPXFillToolInteraction::Cancel() {
    // Without a held button there is no release to ignore, and the flag would swallow the next
    // click.
    fCancelled = fParent.MouseCapture();
}

bool TPXFillToolInteraction::MouseUpExclusive(TMouseButton button, TShiftState shift, int x, int y) {
    if (std::exchange(fCancelled, false))
        return true;
    // The picker lets all buttons through: left applies the colour, right just reports it, and
    // middle does nothing.
    if (fMode != pxftmColorPicker && button != mbLeft)
        return false;
    const std::optional<TTarget> target = TargetAt(x, y);
    if (!target)
        RestoreCursor();
    else if (fMode != pxftmColorPicker)
        Fill(*target, shift);
    else if (button != mbMiddle)
        Pick(*target, button);
    return target.has_value();
}

void TPXFillToolInteraction::Pick(const TTarget& target, TMouseButton button) {
    const TColor color = ColorOf(target);
    if (button == mbLeft)
        ApplySelectedColor(fParent, color, ColorSelectActions);
    DoUserInteraction(pxiColorPickerClick, int(color));
    if (ResetAfterColorSelect)
        fParent.RestorePrevMouseInteract();
    PXGlobalSettings().UpdateToolbars(false);
}

void TPXFillToolInteraction::Fill(const TTarget& target, TShiftState shift) {
    // The calls below don't name a layer, so the target has to be current first.
    fParent.SetLayersCurrentEx(target.Layer, /*userAction=*/false, /*deselectOthers=*/true,
                               /*doUpdate=*/true);
    auto [x, y] = target.Pixel;
    // The processing component counts from the corner of the selection.
    if (const TPXMask& mask = fParent.SelectionMask(); fParent.Selected() && !mask.IsEmpty()) {
        if (!mask.IsPointInside(x, y))
            return;
        // With the corner at (100, 50), pixel (130, 60) becomes (30, 10).
        x -= mask.X1;
        y -= mask.Y1;
    }
    const bool wide = shift.Has(ssShift);
    const int tolerance = Tolerance + (wide ? WiderTolerance : 0);
    // True for a colour fill without Alt and for an alpha fill with Alt; the two other
    // combinations fill alpha.
    if ((fMode == pxftmColorFill) != shift.Has(ssAlt)) {
        Outlive(fParent, [&] {
            fParent.Proc().CastColor(x, y, InDocument(fParent.GetLayer(0), ColorFillValue), tolerance,
                                     SampleSize, MaxFilter || wide, ColorFillAlpha);
        });
        DoUserInteraction(pxiColorFill, int(ColorFillValue));
    } else {
        Outlive(fParent, [&] {
            fParent.Proc().CastAlpha(x, y, AlphaFillValue, tolerance, SampleSize, MaxFilter || wide, clNone);
        });
        DoUserInteraction(pxiAlphaFill, AlphaFillValue);
    }
}

}
