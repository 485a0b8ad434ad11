// Formats of letters and paragraphs, zoom, spelling.
#include <cmath>

#include "actions/commands/prompts.h"
#include "actions/pxxActionsRichEdit.h"
#include "foundation/geometry/fitting.h"

namespace pixolan {

namespace {

// Also runs for the check mark in a read-only editor, since the base asks for the mark whenever
// the control is enabled. Own() is present even then, because UpdateTarget passes on only editors
// that suit the row.
bool IsNumbered(TEditor editor) {
    return editor.Own()->Paragraph().Numbering() == nbArabicNumbers;
}

// Only Arabic numbers count as on. A paragraph with any other numbering is therefore switched to
// Arabic numbers first, and a second call removes them. Switching off leaves style and start as
// they are; switching on sets both again, so a list begins at 1 with a period after the number.
void ToggleNumbering(TEditor editor) {
    TPXParaAttributes& paragraph = editor.Own()->Paragraph();
    if (IsNumbered(editor))
        return paragraph.SetNumbering(nbNone);
    paragraph.SetNumbering(nbArabicNumbers);
    paragraph.SetNumberingStyle(nsPeriod);
    paragraph.SetNumberingStart(1);
}

void StepZoom(TEditor editor, bool in) {
    // Rounds the step to a whole percentage, since a cast alone would cut off the fraction: 66.7
    // becomes 67, not 66. In the default rounding mode halves go to the even neighbor, so 12.5
    // becomes 12.
    editor.SetZoom(int(std::nearbyint(GetNextZoomStep(editor.Zoom(), in, 0))));
}

}

// ---- Letters ----------------------------------------------------------------------------------------------

constinit const TTextCommand TPXRichEditSelectFont::Row{
    .needs = {enOwnEditor, enWritable},
    .caption = {PXMsg_SelectFont, "..."},
    .attempt = [](TPXAction& action, TEditor editor) {
        // Without a button there is no place below it, and a default point is passed instead.
        const TPoint place = DialogPlaceOf(action).value_or(TPoint());
        return editor.Own()->PromptForFont(place.X, place.Y);
    }};

// PromptForColor returns whether the command counts as completed, so this is an `attempt`, as for
// the font.
constinit const TTextCommand TPXRichEditSelectFontColor::Row{
    .needs = {enOwnEditor, enWritable},
    .caption = PXMsg_FontColor,
    .attempt = [](TPXAction& action, TEditor editor) {
        const TPoint place = DialogPlaceOf(action).value_or(TPoint());
        return editor.Own()->PromptForColor(place.X, place.Y);
    }};

constinit const TTextCommand TPXRichEditFontSize::Row{
    .needs = {enRichText, enWritable},
    .caption = PXMsg_FontSize,
    .hint = PXMsg_SpecifyTheFontSize,
    .attempt = [](TPXAction& action, TEditor editor) {
        // The place of the cursor on the button decides between a step and the dialog.
        const int step = ActionStepFromCursor(action.ActionComponent());
        // The row asks only for rich text, so Own() may be null here. In such an editor a step
        // still works, but without a step the command ends with false and does nothing.
        if (step == 0)
            return editor.Own() && editor.Own()->PromptForFont();
        editor.StepFontSize(step);
        return true;
    }};

// One method serves bold, italic and underline: each row carries its font style in `value`, which
// is cast back here.
bool TPXRichEditBaseStyle::IsOn(TEditor editor) {
    return editor.HasStyle(TFontStyle(fRow.value));
}

bool TPXRichEditBaseStyle::Run(TEditor editor) {
    // The present state is read from the editor and not from the action's check mark, which may
    // lag behind the cursor in the text.
    editor.SetStyle(TFontStyle(fRow.value), !IsOn(editor));
    return true;
}

constinit const TTextCommand TPXRichEditBold::Row{
    .type = pxaCheckbox, .needs = {enRichText, enWritable}, .caption = PXMsg_Bold, .value = fsBold};

constinit const TTextCommand TPXRichEditItalic::Row{
    .type = pxaCheckbox, .needs = {enRichText, enWritable}, .caption = PXMsg_Italic, .value = fsItalic};

constinit const TTextCommand TPXRichEditUnderline::Row{
    .type = pxaCheckbox, .needs = {enRichText, enWritable}, .caption = PXMsg_Underline, .value = fsUnderline};

// Disabled without a selection, although the styles above can be set without one.
constinit const TTextCommand TPXRichEditRemoveFormatting::Row{
    .needs = {enOwnEditor, enWritable, enSelection},
    .caption = PXMsg_RemoveFormatting,
    .hint = PXMsg_RemoveRichTextFormattingFromLayer,
    .execute = [](TEditor editor) { editor.Own()->RemoveCurrentFormatting(); }};

// ---- Paragraphs -------------------------------------------------------------------------------------------

constinit const TTextCommand TPXRichEditBullets::Row{
    .type = pxaCheckbox,
    .needs = {enRichText, enWritable},
    .caption = PXMsg_Bullets,
    .checked = [](TEditor editor) { return editor.HasBullets(); },
    .execute = [](TEditor editor) { editor.SetBullets(!editor.HasBullets()); }};

// Needs an editor with Own(), while bullets work in every editor with rich text.
constinit const TTextCommand TPXRichEditNumbering::Row{.type = pxaCheckbox,
                                                       .needs = {enOwnEditor, enWritable},
                                                       .caption = PXMsg_Numbering,
                                                       .checked = IsNumbered,
                                                       .execute = ToggleNumbering};

// The mark follows the text: as the cursor moves to another paragraph, the next update marks the
// row whose `value` equals the alignment there.
bool TPXRichEditBaseAlign::IsOn(TEditor editor) {
    return editor.Alignment() == fRow.value;
}

bool TPXRichEditBaseAlign::Run(TEditor editor) {
    editor.SetAlignment(TPXParaAlignment(fRow.value));
    // An alignment is chosen, not toggled. Qt flips the mark of a checkable action on a click, so
    // choosing the current alignment again could clear it; this puts it back.
    setChecked(true);
    return true;
}

constinit const TTextCommand TPXRichEditAlignLeft::Row{.type = pxaRadioButton,
                                                       .needs = {enRichText, enWritable},
                                                       .caption = PXMsg_AlignTextLeft,
                                                       .value = paLeftJustify};

constinit const TTextCommand TPXRichEditAlignRight::Row{.type = pxaRadioButton,
                                                        .needs = {enRichText, enWritable},
                                                        .caption = PXMsg_AlignTextRight,
                                                        .value = paRightJustify};

constinit const TTextCommand TPXRichEditAlignCenter::Row{.type = pxaRadioButton,
                                                         .needs = {enRichText, enWritable},
                                                         .caption = PXMsg_CenterText,
                                                         .value = paCenter};

// Unlike the other three alignments, this one needs Own() and is disabled in other editors.
constinit const TTextCommand TPXRichEditAlignJustify::Row{.type = pxaRadioButton,
                                                          .needs = {enOwnEditor, enWritable},
                                                          .caption = PXMsg_JustifyText,
                                                          .value = paJustify};

// ---- Zoom, spelling ---------------------------------------------------------------------------------------

constinit const TTextCommand TPXRichEditZoomIn::Row{
    .image = 22, .needs = {enRichText}, .caption = PXMsg_ZoomIn, .execute = [](TEditor editor) {
        StepZoom(editor, true);
    }};

constinit const TTextCommand TPXRichEditZoomOut::Row{
    .image = 23, .needs = {enRichText}, .caption = PXMsg_ZoomOut, .execute = [](TEditor editor) {
        StepZoom(editor, false);
    }};

// Sets 100 percent directly, whatever the zoom was, without going through the steps of StepZoom.
constinit const TTextCommand TPXRichEditZoomFullSize::Row{
    .image = 24,
    .needs = {enRichText},
    .caption = PXMsg_ZoomToFullSize,
    .hint = PXMsg_DisplayTheImageAtFullSize,
    .execute = [](TEditor editor) { editor.SetZoom(100); }};

// Doesn't ask for enWritable, so the highlighting can also be switched in a read-only editor.
constinit const TTextCommand TPXRichEditSpellChecking::Row{
    .needs = {enOwnEditor},
    .caption = PXMsg_HighlightSpellingErrors,
    .hint = PXMsg_HighlightSpellingErrorsHint,
    .checked = [](TEditor editor) { return editor.Own()->SpellChecking(); },
    .execute = [](TEditor editor) { editor.Own()->SetSpellChecking(!editor.Own()->SpellChecking()); }};

}
