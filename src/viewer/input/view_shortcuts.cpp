// The keyboard shortcuts of the view and its layers.
#include <algorithm>
#include <cmath>

#include "foundation/desktop/dialogs.h"
#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/records/layer_record.h"
#include "processing/pixolanproc.h"
#include "viewer/input/interaction_rules.h"
#include "viewer/input/shortcuts.h"
#include "viewer/layers/layers_undo.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// One press of a key. Each `Handle` method returns whether the key was one of its own.
class TShortcutKey {
public:
    // The key and its modifiers are joined into one shortcut value, which Is compares with the
    // ones from the settings.
    TShortcutKey(TPixolanView& view, uint16_t key, TShiftState shift)
        : fView(view), fShift(shift.Has(ssShift)), fPressed(ShortCutOf(key, shift)) {}

    bool HandleView() {
        if (Is(pxksZoomIn))
            fView.ZoomIn();
        else if (Is(pxksZoomOut))
            fView.ZoomOut();
        else if (Is(pxksResetZoom))
            fView.Zoom() == 100 ? fView.Fit() : fView.SetZoom(100);
        else if (!fView.IsLayerEditingMode() && Is(pxksRightAlign))
            fView.SetShowRulers(fView.ShowRulers().IsEmpty() ? TRulerDirs{rdHorizontal, rdVertical}
                                                             : TRulerDirs{});
        else
            return false;
        return true;
    }

    bool HandleDelete() {
        if (!Is(pxksDelete))
            return false;
        // The key is used up even if nothing may be removed: when the protected background is
        // touched, no layer is above it, or a layer is just being drawn.
        if (!TouchesProtectedBackground() && fView.LayersCount() > 1 &&
            !IsDrawingLayer(fView.InteractionState()))
            fView.LayersRemoveEx(pxliSelected, Wants(loAutoUndoChangesByUser), true,
                                 Wants(loSwapBackgroundProps), true);
        return true;
    }

    bool HandleLayer() {
        const TPXLayerKind kind = Layer().Kind();
        // The feature is asked before the key, because Is tells the owner about each match. The
        // conditions below keep to the same order.
        if (Layer().SupportsFeature(pxlfTextEditing) && Is(pxksEditText))
            fView.LayersActivateTextEditor(fView.LayersCurrent());
        else if (IsEditable() && Is(pxksProperties))
            fView.LayersShowPropertiesDialog(pxliSelected);
        else if (kind == pxlkAngle && Is(pxksInvertAngle))
            ChangeCurrent<TPXAngleLayer>([](TPXAngleLayer& angle) { angle.InvertAngle(); });
        else if (kind == pxlkLine && Is(pxksIncreaseCurve))
            Bend(1);
        else if (kind == pxlkLine && Is(pxksDecreaseCurve))
            Bend(-1);
        else
            return false;
        return true;
    }

    bool HandleEditing(bool canDelete) {
        // A figure or a text has no pixels to select or to copy.
        const TPXCopyPasteType source = fView.IsPXBitmapValid() ? pxcpAuto : pxcpLayer;
        if (Is(pxksUndo))
            fView.Proc().Undo();
        else if (Is(pxksRedo))
            fView.Proc().Redo();
        else if (Is(pxksSelectAll))
            fView.LayersSelectAll(true);
        else if (Is(pxksCopy))
            fView.Proc().CopyToClipboard(source);
        else if (canDelete && IsEditable() && Is(pxksCut))
            fView.Proc().CutToClipboard(source);
        else if (IsEditable() && Is(pxksPaste))
            Paste(fView.IsLayerEditingMode() ? pxcpLayer : pxcpAuto);
        else if ((fPressed & ~scShift) == (scCtrl | VK_TAB))
            fView.SelectLayerByUser(fShift ? fView.PreviousLayer : fView.NextLayer, {});
        else
            return false;
        return true;
    }

    // Does nothing when there is nothing to paste, whatever layer is current.
    void Paste(TPXCopyPasteType target) {
        if (fView.Proc().CanPasteFromClipboard(target))
            fView.Proc().PasteFromClipboard(target);
    }

    bool HandleFont() {
        // The meaning of the value depends on the adjustment: a step of 1 or -1 for the size, a
        // style for a toggle.
        return AdjustText({{pxksFontSelect, pxtaPromptForFont, 0},
                           {pxksIncreaseFontSize, pxtaAdjustFontSize, 1},
                           {pxksDecreaseFontSize, pxtaAdjustFontSize, -1},
                           {pxksBold, pxtaToggleStyle, fsBold},
                           {pxksItalic, pxtaToggleStyle, fsItalic},
                           {pxksUnderline, pxtaToggleStyle, fsUnderline},
                           {pxksClearFormatting, pxtaRemoveFormatting, 0}},
                          pxlfFont);
    }

    bool HandleAlignment() {
        // The same three keys set the vertical layout with Shift and the horizontal alignment
        // without. Is ignores Shift for them, so the choice must be made here. Justifying has no
        // counterpart with Shift.
        if (fShift)
            return AdjustText({{pxksLeftAlign, pxtaSetLayout, pxlTop},
                               {pxksCenterAlign, pxtaSetLayout, pxlCenter},
                               {pxksRightAlign, pxtaSetLayout, pxlBottom}},
                              pxlfTextEditing);
        return AdjustText({{pxksLeftAlign, pxtaSetAlignment, pxjLeft},
                           {pxksCenterAlign, pxtaSetAlignment, pxjCenter},
                           {pxksRightAlign, pxtaSetAlignment, pxjRight},
                           {pxksJustified, pxtaSetAlignment, pxjJustify}},
                          pxlfTextEditing);
    }

    bool HandleBorder() {
        if (!IsEditable() || !Layer().SupportsFeature(pxlfBorder))
            return false;
        const int step = Is(pxksIncreaseBorder) ? 1 : Is(pxksDecreaseBorder) ? -1 : 0;
        if (step != 0)
            ChangeCurrent(
                [&](TPXLayer& layer) { layer.SetBorderWidth(std::max(layer.BorderWidth() + step, 0)); });
        return step != 0;
    }

    bool HandleArranging() {
        const bool down = Is(pxksSendBackward);
        if (!down && !Is(pxksBringForward))
            return false;
        // Sending layer 1 backward would swap it with the background. The count is tested first,
        // so GetLayer(1) is asked only if that layer exists.
        const bool nextToBackground =
            fView.LayersCount() < 2 || fView.GetLayer(1).Selected() || fView.LayersCurrent() <= 1;
        if (!TouchesProtectedBackground() && !(down && Wants(loProtectBackground) && nextToBackground))
            fView.LayersArrangeEx(pxliSelected,
                                  down ? (fShift ? fView.ToBottom : fView.OneDown)
                                       : (fShift ? fView.ToTop : fView.OneUp),
                                  Wants(loAutoUndoChangesByUser), true, Wants(loSwapBackgroundProps));
        // The key counts as handled even if the move was refused, so no later handler tries it.
        return true;
    }

    bool HandleFillColor() {
        if (!Layer().SupportsFeature(pxlfFill) || !Is(pxksBackColorSelect))
            return false;
        TColor color = Layer().FillColor();
        // A cancelled dialog skips the change but still uses up the key.
        if (ExecuteColorDialog(color))
            ChangeCurrent([&](TPXLayer& layer) { layer.SetFillColor(color); });
        return true;
    }

private:
    struct TTextKey {
        TPXKeyboardShortcut Shortcut;
        TPXTextAdjustment Adjustment;
        int Value;
    };

    TPXLayer& Layer() const { return *fView.CurrentLayer(); }
    bool Wants(TPXLayerOption option) const { return fView.LayerOptions().Has(option); }
    // The background, layer 0, can be edited only while it isn't protected.
    bool IsEditable() const { return fView.LayersCurrent() > 0 || !Wants(loProtectBackground); }
    bool TouchesProtectedBackground() const {
        // Layer 0 may be among the selected layers without being the current one, so both are
        // checked.
        return Wants(loProtectBackground) && (fView.LayersCurrent() == 0 || fView.GetLayer(0).Selected());
    }

    // A match isn't a silent test: it fires OnKeyboardShortcut, whose handler can refuse the
    // shortcut through `allow`. So callers should check their other conditions first and ask once
    // for each shortcut.
    bool Is(TPXKeyboardShortcut shortcut) const {
        // Shift gives these shortcuts a second meaning.
        const bool anyShift = shortcut == pxksLeftAlign || shortcut == pxksCenterAlign ||
                              shortcut == pxksRightAlign || shortcut == pxksSendBackward ||
                              shortcut == pxksBringForward;
        const TShortCut wanted = PXGlobalSettings().KeyboardShortcuts(shortcut);
        // An exact match serves every shortcut. The five above also match with Shift taken off, so
        // a key set as Ctrl+L answers to Ctrl+Shift+L too.
        bool allow = wanted == fPressed || (anyShift && wanted == (fPressed & ~scShift));
        if (allow)
            fView.Fire(fView.OnKeyboardShortcut, fView, shortcut, allow);
        return allow;
    }

    // The layer as saved bytes. ChangeCurrent compares two of these, so a change shows up only if
    // it reaches the saved form.
    QByteArray LayerRecord() const {
        TMemoryStream stream;
        Layer().SaveToStream(stream, true, TIOFileType{}, ComparedLayerVersion);
        return stream.Bytes();
    }

    // Leaves no undo step when nothing has changed, as after a cancelled dialog.
    template <typename TKind = TPXLayer, typename Change>
    void ChangeCurrent(Change change) {
        // The undo step must be opened before the change, while the layer still has its old state.
        // It stays only if Keep is called.
        TTentativeUndo undo(fView, fView.WantsLayersUndo(loAutoUndoChangesByUser), PXMsg_EditLayerText,
                            pxuLayer, pxopLayerProperties);
        const QByteArray before = LayerRecord();
        // If the current layer isn't of the wanted kind, nothing is changed, the records are equal
        // and no edit is announced.
        if (auto* layer = dynamic_cast<TKind*>(fView.CurrentLayer()))
            change(*layer);
        if (LayerRecord() != before) {
            undo.Keep();
            fView.DoLayerNotify(fView.LayersCurrent(), pxlEdited);
        }
        fView.Update();
    }

    // Returns false if the layer lacks the feature or no key matches, so the next handler gets its
    // turn. A match returns true even if the text stays as it was.
    bool AdjustText(std::initializer_list<TTextKey> keys, TPXLayerFeatures needed) {
        if (!Layer().SupportsFeature(needed))
            return false;
        for (const TTextKey& key : keys)
            if (Is(key.Shortcut)) {
                ChangeCurrent([&](TPXLayer& layer) { layer.SetTextProperties(key.Adjustment, key.Value); });
                return true;
            }
        return false;
    }

    // The larger a curve's number, the flatter it is: beyond 8 it is straight, and then bends the other way.
    void Bend(int direction) {
        ChangeCurrent<TPXLineLayer>([&](TPXLineLayer& line) {
            const double old = line.Curve();
            // From 0 the first step gives 8, the gentlest bend, and the next gives 8 * 0.9 = 7.2.
            // Going back, 7.2 gives 7.92 and then 8.71, which is over 8 and becomes 0. One more
            // step gives -8, the other way.
            const double curve = old == 0 ? 8 * direction : old * (old * direction > 0 ? 0.9 : 1.1);
            line.SetCurve(std::abs(curve) > 8 ? 0 : curve);
        });
    }

    TPixolanView& fView;
    bool fShift;
    TShortCut fPressed;
};

}

void TPixolanView::LayersProcessKeyDown(uint16_t& key, TShiftState shift, bool allowDelete, bool allowArrange,
                                        bool allowTextChanges) {
    if (key == 0)
        return;
    TShortcutKey pressed(*this, key, shift);
    const bool edits = fKeyInteract.Has(vkiLayerEditing) && !ForbidsLayers();
    const bool canDelete = allowDelete && !fLayerOptions.Has(loPreventLayerDelete);
    // View shortcuts work without layer editing. These and deleting set the key to 0, which tells
    // the caller that it is used up. The handlers further down leave the key as it is.
    if ((fKeyInteract.Has(vkiMiscellaneous) && pressed.HandleView()) ||
        (edits && canDelete && pressed.HandleDelete())) {
        key = 0;
        return;
    }
    // The first handler that knows the key ends the search, so the order settles which one wins if
    // two shortcuts share a key. The switches leave out text changes and arranging for callers
    // that don't allow them.
    if (!edits || pressed.HandleLayer() || pressed.HandleEditing(canDelete) ||
        (allowTextChanges && pressed.HandleFont()) || pressed.HandleBorder() ||
        (allowTextChanges && pressed.HandleAlignment()) || (allowArrange && pressed.HandleArranging()))
        return;
    pressed.HandleFillColor();
}

}
