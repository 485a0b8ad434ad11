// Font, style and alignment of text layers and labels. An undo step is saved only when something changes.
#include <algorithm>

#include "actions/commands/editor.h"
#include "actions/commands/prompts.h"
#include "actions/commands/selected_layers.h"
#include "actions/pxxActionsLayers.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/text_layer.h"

namespace pixolan {

namespace {

// Applies one text change to whatever is being edited. A command's row packs the kind of change
// and its operand into one integer, which IsOn and Run unpack again. If a rich text editor is
// open, the change goes to that editor and Run ends there; otherwise it goes to the layers. The
// font and color dialogs rewrite the font of the current layer, while sizes, styles and alignments
// reach every selected layer that Changes lets through. Anything that asks the user does so before
// the undo step is saved, so cancelling leaves no trace.
struct TTextChange {
    TPXTextAdjustment Adjust;
    // What this holds depends on Adjust: an alignment, a font style, a size, or a step up or down.
    // It stays 0 for the kinds that ask the user.
    int Value = 0;

    // Packs the change into the value of a row.
    constexpr operator int() const { return Adjust << 8 | Value; }
    // Kind 3 with operand 2 packs to 3 * 256 + 2 = 770 and comes back as 3 and 2. Operands must
    // lie in 0 to 255: kind 2 with operand 256 would give 768 and come back as kind 3 with 0. A
    // negative step therefore can't be packed, and Run sets it only after unpacking.
    static TTextChange Of(int packed) { return {TPXTextAdjustment(packed >> 8), packed & 255}; }
};

// Gives null both when no editor is open and when the open one is of another kind, so a null
// result doesn't mean that nothing is being edited.
TPXRichEdit* RichEditorOf(TPixolanView& view) {
    return dynamic_cast<TPXRichEdit*>(view.LayersTextEditor());
}

// An empty result means that the layer has no alignment at all, which callers must keep apart from
// an alignment whose value happens to be 0.
std::optional<int> AlignmentOf(const TPXLayer& layer) {
    if (const auto* line = dynamic_cast<const TPXLineLayer*>(&layer))
        return line->LabelAlignment();
    if (const auto* text = dynamic_cast<const TPXTextLayer*>(&layer))
        return text->Alignment();
    return std::nullopt;
}

// Run relies on this to leave out layers that would stay as they are, and to skip the undo step if
// none is left.
bool Changes(TTextChange change, const TPXLayer& layer) {
    if (!layer.Font())
        return false;
    // A layer without an alignment is given the wanted value here, so it compares as equal and
    // counts as unchanged.
    if (change.Adjust == pxtaSetAlignment)
        return AlignmentOf(layer).value_or(change.Value) != change.Value;
    // Sizes can be negative, so the sign is dropped: a font of size -12 doesn't change when 12 is
    // asked for.
    if (change.Adjust == pxtaSetFontSize)
        return std::abs(layer.Font()->Size()) != change.Value;
    // Kinds other than a step always count as a change. A step up does too, but a step down counts
    // only above size 1: with -1, a font of size 12 passes and one of size 1 doesn't.
    return change.Adjust != pxtaAdjustFontSize || change.Value > 0 || std::abs(layer.Font()->Size()) > 1;
}

void ChangeInEditor(TPXAction& action, TPXRichEdit& edit, TTextChange change) {
    const TEditor editor(edit);
    // Only the font and color prompts use this point. They take plain coordinates, so a default
    // point stands in if the action has no place for a dialog.
    const TPoint place = DialogPlaceOf(action).value_or(TPoint());
    // The last branch has no test of its own and takes every kind not named before it, by asking
    // for a size. If the user cancels, the size is empty and the editor is left alone.
    if (change.Adjust == pxtaAdjustFontSize)
        editor.StepFontSize(change.Value);
    else if (change.Adjust == pxtaSetAlignment)
        editor.SetAlignment(TPXParaAlignment(change.Value));
    else if (change.Adjust == pxtaToggleStyle)
        editor.SetStyle(TFontStyle(change.Value), !editor.HasStyle(TFontStyle(change.Value)));
    else if (change.Adjust == pxtaPromptForFont)
        edit.PromptForFont(place.X, place.Y);
    else if (change.Adjust == pxtaPromptForColor)
        edit.PromptForColor(place.X, place.Y);
    else if (const auto size = AskSize(action, edit, PXMsg_FontSize, edit.SelAttributes().Size()))
        edit.SelAttributes().SetSize(*size);
}

// Returns nothing if the user cancels or changes nothing.
std::optional<TFont> AskFont(TPXAction& action, TPixolanView& view, const TFont old, bool onlyColor) {
    // The dialogs work on a copy, and the old font came in by value, so the layer's own font stays
    // untouched until Run writes to it.
    TFont font = old;
    if (onlyColor)
        font.SetColor(AskColor(action, view, old.Color()).value_or(old.Color()));
    else
        action.Guarded(view, [&] { ExecuteFontDialog(font, DialogPlaceOf(action)); });
    // Comparing the fonts covers both ways of changing nothing: a cancelled color prompt falls
    // back to the old color, and a font dialog that leaves the font alone yields an equal one.
    return font == old ? std::nullopt : std::optional(font);
}

}

bool TPXLayersSetTextPropertiesAction::CanRun(TPixolanView& view) {
    if (RichEditorOf(view))
        return true;
    const auto* text = dynamic_cast<TPXTextLayer*>(view.CurrentLayer());
    // Formatted text is refused here, so it can be changed only while the rich editor is open. The
    // cast gives null for other layers, such as lines with a label, and those need only the
    // feature.
    return view.CurrentLayer()->SupportsFeature(pxlfTextEditing) && !(text && text->IsFormatted());
}

// Looks at the open rich editor or else at the current layer only; other selected layers don't
// affect the check mark.
bool TPXLayersSetTextPropertiesAction::IsOn(TPixolanView& view) {
    const auto [adjust, value] = TTextChange::Of(fRow.value);
    if (TPXRichEdit* edit = RichEditorOf(view))
        return adjust == pxtaSetAlignment ? edit->Paragraph().Alignment() == value
                                          : TEditor(*edit).HasStyle(TFontStyle(value));
    const TPXLayer& layer = *view.CurrentLayer();
    // An empty alignment never equals a value, so a layer without one shows every alignment as
    // off. A layer without a font shows every style as off.
    return adjust == pxtaSetAlignment ? AlignmentOf(layer) == value
                                      : layer.Font() && layer.Font()->Style().Has(TFontStyle(value));
}

// Returns true only after layers were changed. The editor path, a cancelled prompt and a change
// without effect all return false.
bool TPXLayersSetTextPropertiesAction::Run(TPixolanView& view) {
    TTextChange change = TTextChange::Of(fRow.value);
    if (change.Adjust == pxtaAdjustFontSize) {
        change.Value = ActionStepFromCursor(ActionComponent());
        // A step of 0 means that the cursor chose neither up nor down, so the user is asked for a
        // size instead.
        if (change.Value == 0)
            change.Adjust = pxtaPromptForFontSize;
    }
    if (TPXRichEdit* edit = RichEditorOf(view)) {
        ChangeInEditor(*this, *edit, change);
        return false;
    }
    const TFont* current = view.CurrentLayer()->Font();
    if (!current)
        return false;
    const auto saveUndo = [&] {
        SaveUndoIfAuto(view, LookupMsgWord(PXMsg_EditLayerText), pxuLayer, pxopLayerProperties);
    };

    if (change.Adjust == pxtaPromptForFont || change.Adjust == pxtaPromptForColor) {
        const std::optional<TFont> font = AskFont(*this, view, *current, change.Adjust == pxtaPromptForColor);
        // The font is fetched again because the pointer taken before the dialog may no longer
        // belong to the current layer.
        if (!font || !view.CurrentLayer()->Font())
            return false;
        saveUndo();
        // a handler of the undo step may have removed the layer
        if (TFont* present = view.CurrentLayer()->Font())
            *present = *font;
        // Rich editors were dealt with above, so this places an editor of another kind anew to
        // suit the changed font.
        if (view.LayersTextEditor())
            view.PositionTextEditor(true);
    } else {
        if (change.Adjust == pxtaPromptForFontSize) {
            const std::optional<int> size = AskSize(*this, view, PXMsg_FontSize, std::abs(current->Size()));
            if (!size)
                return false;
            // From here on the answer is an ordinary fixed size for all selected layers. If 14 is
            // entered for layers of size 14 and 12, only the second one is changed.
            change = {pxtaSetFontSize, *size};
        }
        // Builds the list afresh on each call. It is called once to decide whether to save an undo
        // step and again afterwards, since pointers gathered before that step could belong to
        // layers that are gone.
        const auto changing = [&] {
            std::vector<TPXLayer*> layers = SelectedLayers(view);
            std::erase_if(layers, [&](const TPXLayer* layer) { return !Changes(change, *layer); });
            return layers;
        };
        if (changing().empty())
            return false;
        saveUndo();
        for (TPXLayer* layer : changing())
            layer->SetTextProperties(change.Adjust, change.Value);
    }
    view.Update();
    return true;
}

constinit const TViewCommand TPXLayerFontSelect::Row{.image = 70,
                                                     .caption = {PXMsg_SelectFont, "..."},
                                                     .hint = PXMsg_SelectANewFontForLayer,
                                                     .value = TTextChange{pxtaPromptForFont},
                                                     .notify = pxlEdited};

constinit const TViewCommand TPXLayerFontColorSelect::Row{.image = 66,
                                                          .caption = {PXMsg_FontColor, "..."},
                                                          .value = TTextChange{pxtaPromptForColor},
                                                          .notify = pxlEdited};

// The step is packed as 0 and filled in by Run from the cursor position.
constinit const TViewCommand TPXLayerFontSize::Row{.image = 205,
                                                   .caption = PXMsg_FontSize,
                                                   .hint = PXMsg_SpecifyTheFontSize,
                                                   .value = TTextChange{pxtaAdjustFontSize},
                                                   .notify = pxlEdited};

// Converting the change to an integer is constexpr, which lets constinit build this row at compile
// time.
constinit const TViewCommand TPXLayerFontBold::Row{.image = 194,
                                                   .type = pxaCheckbox,
                                                   .caption = PXMsg_Bold,
                                                   .value = TTextChange{pxtaToggleStyle, fsBold},
                                                   .checkRule = TCheckRule::OffWithCommand,
                                                   .notify = pxlEdited};

constinit const TViewCommand TPXLayerFontItalic::Row{.image = 195,
                                                     .type = pxaCheckbox,
                                                     .caption = PXMsg_Italic,
                                                     .value = TTextChange{pxtaToggleStyle, fsItalic},
                                                     .checkRule = TCheckRule::OffWithCommand,
                                                     .notify = pxlEdited};

constinit const TViewCommand TPXLayerFontUnderline::Row{.image = 196,
                                                        .type = pxaCheckbox,
                                                        .caption = PXMsg_Underline,
                                                        .value = TTextChange{pxtaToggleStyle, fsUnderline},
                                                        .checkRule = TCheckRule::OffWithCommand,
                                                        .notify = pxlEdited};

// Choosing the alignment that is already set finds no layer to change, so it neither clears the
// check mark nor saves an undo step.
constinit const TViewCommand TPXLayerTextAlignLeft::Row{.image = 78,
                                                        .type = pxaCheckbox,
                                                        .caption = PXMsg_AlignTextLeft,
                                                        .hint = PXMsg_AlignTextOnLeft,
                                                        .value = TTextChange{pxtaSetAlignment, pxjLeft},
                                                        .checkRule = TCheckRule::OffWithCommand,
                                                        .notify = pxlEdited};

constinit const TViewCommand TPXLayerTextAlignRight::Row{.image = 79,
                                                         .type = pxaCheckbox,
                                                         .caption = PXMsg_AlignTextRight,
                                                         .hint = PXMsg_AlignTextOnRight,
                                                         .value = TTextChange{pxtaSetAlignment, pxjRight},
                                                         .checkRule = TCheckRule::OffWithCommand,
                                                         .notify = pxlEdited};

constinit const TViewCommand TPXLayerTextAlignCenter::Row{.image = 80,
                                                          .type = pxaCheckbox,
                                                          .caption = PXMsg_CenterText,
                                                          .hint = PXMsg_AlignTextToCenter,
                                                          .value = TTextChange{pxtaSetAlignment, pxjCenter},
                                                          .checkRule = TCheckRule::OffWithCommand,
                                                          .notify = pxlEdited};

}
