// The tools that paint, retouch and turn, their colour and their size.
#include <algorithm>

#include "actions/commands/prompts.h"
#include "actions/pxxActions.h"
#include "foundation/pxsettings.h"
#include "viewer/brushes/brush_tool.h"
#include "viewer/brushes/clone_tool.h"
#include "viewer/tools/fill_tool.h"
#include "viewer/tools/rotate_tool.h"

namespace pixolan {

namespace {

// The leading line break puts this sentence on a line of its own below the hint that stands before
// it in the same list.
constexpr TEnglishOnly SnapHint{"\nHold down the Shift key to snap the brush position to the axes"};

struct TRetouchWords {
    TPXRetouchMode Mode;
    TMsgLanguageWords Caption;
    // An entry that names no hint repeats its caption here, so `{pxrmWave, PXMsg_Wave}` gets
    // PXMsg_Wave for both. Members are initialised in the order of declaration, so this one must
    // stay below `Caption`.
    TMsgLanguageWords Hint = Caption;
};

// Searched by mode when a retouch tool labels itself. A mode without an entry gets no label from
// it. The search doesn't stop at a match, so if a mode were listed twice, the later entry would
// win.
constexpr TRetouchWords RetouchWords[] = {
    {pxrmSmudge, PXMsg_Smudge, PXMsg_UseMouseToSmudgeTheImage},
    {pxrmBlur, PXMsg_Blur, PXMsg_UseMouseToBlurTheImage},
    {pxrmMotionBlur, PXMsg_MotionBlur, PXMsg_UseMouseToAddMotionBlurTheImage},
    {pxrmAutoSharpen, PXMsg_AutoSharpen},
    {pxrmSharpen, PXMsg_Sharpen},
    {pxrmUnsharpen, PXMsg_Unsharpen},
    {pxrmSmooth, PXMsg_Smooth, PXMsg_UseMouseToSmoothTheImage},
    {pxrmPXVisionSmooth, PXMsg_Smooth, PXMsg_UseMouseToSmoothTheImage},
    {pxrmPixelize, PXMsg_Pixelize, PXMsg_UseMouseToPixelizeTheImage},
    {pxrmBrightness, PXMsg_Brightness, PXMsg_UseMouseToBrightenTheImage},
    {pxrmSaturation, PXMsg_Saturation},
    {pxrmWave, PXMsg_Wave},
    {pxrmPencilSketch, PXMsg_PencilSketch},
    {pxrmPXVisionInpaint, PXMsg_Inpaint, PXMsg_UseMouseToFixBlemishesInTheImage},
    {pxrmWarp, PXMsg_Warp, PXMsg_UseMouseToWarpTheImage},
    {pxrmSwirl, PXMsg_Swirl},
    {pxrmCustom, PXMsg_Retouch, PXMsg_UseMouseToApplyRetouchEffectsToTheImage},
};

// Returns whether the size was set. A step other than 0 from the cursor changes width and height
// separately, so an uneven brush stays uneven. Without a step the user is asked for one size. The
// lower limit of 1 applies to each side: a brush of 10 by 4 with a step of -5 becomes 5 by 1.
bool ChangeBrushSize(TPXAction& action, TPixolanView& view) {
    TPXBrushToolInteraction& brush = view.BrushTool();
    if (const int step = ActionStepFromCursor(action.ActionComponent())) {
        brush.SetBrushWidth(std::max(brush.BrushWidth() + step, 1));
        brush.SetBrushHeight(std::max(brush.BrushHeight() + step, 1));
    } else if (const std::optional<int> size = AskSize(action, view, PXMsg_BrushSize, brush.BrushSize())) {
        brush.SetBrushSize(*size);
    } else {
        // Without an answer nothing has been touched yet, so the clone and retouch tools keep
        // their sizes as well.
        return false;
    }
    // The size is read back from the brush after the change, so both ways of changing it hand the
    // same value on to the other two tools.
    view.CloneTool().SetBrushSize(brush.BrushSize());
    view.RetouchTool().SetBrushSize(brush.BrushSize());
    PXGlobalSettings().UpdateToolbars(false);
    return true;
}

}

// The view's mode must be exactly this one. A set that holds `fMode` together with another mode
// doesn't count as on. Tools that share a mode are told apart by `IsSetUp`.
bool TPixolanViewToolAction::IsOn(TPixolanView& view) {
    return view.MouseInteractGeneral() == TPXMouseInteract{fMode} && IsSetUp(view);
}

// Works as a switch: running a tool that is on brings back the modes noted when it was turned on,
// then lets the tool undo its own settings in `TearDown`.
bool TPixolanViewToolAction::Run(TPixolanView& view) {
    if (IsOn(view)) {
        view.SetMouseInteractGeneral(fFormerGeneral);
        view.SetMouseInteractLayers(fFormerLayers);
        TearDown(view);
        return true;
    }
    // If only the brush changes, the old modes are kept: returning to another brush of the same tool would
    // never switch the tool off.
    if (!view.MouseInteractGeneral().Has(fMode)) {
        // Both modes must be noted before the new one is set below, which replaces the general
        // mode.
        fFormerGeneral = view.MouseInteractGeneral();
        fFormerLayers = view.MouseInteractLayers();
    }
    // The tool gets its settings before the view enters the mode, so it is never active with those
    // of another tool that shares the mode.
    SetUp(view);
    view.SetMouseInteractGeneral({fMode});
    return true;
}

// ---- Brushes ----------------------------------------------------------------------------------------------

TPixolanViewBaseBrushTool::TPixolanViewBaseBrushTool(const TRow& row, QObject* owner)
    : TPixolanViewToolAction(row, owner, miBrushTool),
      EraserOpacity(IsEraser(TPXBrushFill(row.value)) ? 100 : 0), fBrushFill(TPXBrushFill(row.value)) {
    // Needs `fBrushFill`, which the initialiser list has just taken from the row. The class is
    // named because a call from a constructor doesn't reach an override in a derived class anyway.
    TPixolanViewBaseBrushTool::UpdateLanguage();
}

// The new fill is stored before the comparison, so `UpdateLanguage` already sees it. Setting the
// same fill again leaves the labels alone.
void TPixolanViewBaseBrushTool::SetBrushFill(TPXBrushFill fill) {
    if (std::exchange(fBrushFill, fill) != fill)
        UpdateLanguage();
}

// A fill other than these four keeps whatever label the action has.
void TPixolanViewBaseBrushTool::UpdateLanguage() {
    if (fBrushFill == pxbfSolid)
        Label(PXMsg_PaintBrush, {PXMsg_PaintOntoTheImage, SnapHint});
    else if (fBrushFill == pxbfTexturedSpray)
        Label(PXMsg_SprayCan, {PXMsg_SprayOntoTheImage, SnapHint});
    else if (fBrushFill == pxbfEraser)
        Label(PXMsg_Eraser, PXMsg_UseTheMouseToEraseTheImage);
    else if (fBrushFill == pxbfSmartEraser)
        Label(PXMsg_EraseBackground, PXMsg_PaintTheBackgroundAreaOfTheImageToEraseIt);
}

// The brushes share one mouse mode, so fill and shape decide which of them is on. The eraser's
// opacity takes no part in this.
bool TPixolanViewBaseBrushTool::IsSetUp(TPixolanView& view) {
    return view.BrushTool().BrushFill() == fBrushFill && view.BrushTool().BrushShape() == BrushShape;
}

void TPixolanViewBaseBrushTool::SetUp(TPixolanView& view) {
    view.BrushTool().SetBrushFill(fBrushFill);
    view.BrushTool().SetBrushShape(BrushShape);
    // The action holds the opacity in percent, the tool as a fraction: 100 becomes 1.0 and 40
    // becomes 0.4. Other fills leave the tool's value untouched.
    if (IsEraser(fBrushFill))
        view.BrushTool().EraserOpacity = EraserOpacity / 100.0;
}

// The constructor turns `value` back into the brush fill. The row has no caption or hint because
// `UpdateLanguage` chooses them by that fill.
constinit const TViewCommand TPixolanViewBrushTool::Row{
    .image = 176, .type = pxaCheckbox, .needs = {iapRequiresImage}, .value = pxbfSolid};

constinit const TViewCommand TPixolanViewSprayTool::Row{
    .image = 177, .type = pxaCheckbox, .needs = {iapRequiresImage}, .value = pxbfTexturedSpray};

constinit const TViewCommand TPixolanViewEraserTool::Row{
    .image = 182, .type = pxaCheckbox, .needs = {iapRequiresImage}, .value = pxbfEraser};

constinit const TViewCommand TPixolanViewBackgroundEraserTool::Row{
    .image = 216, .type = pxaCheckbox, .needs = {iapRequiresImage}, .value = pxbfSmartEraser};

// ---- Retouching -------------------------------------------------------------------------------------------

TPixolanViewBaseRetouchTool::TPixolanViewBaseRetouchTool(const TRow& row, QObject* owner)
    : TPixolanViewToolAction(row, owner, miRetouchTool), RetouchMode(TPXRetouchMode(row.value)) {
    TPixolanViewBaseRetouchTool::UpdateLanguage();
}

// Goes through the whole table and labels the action from the entry of its mode. The sentence
// about the Shift key is added to each hint.
void TPixolanViewBaseRetouchTool::UpdateLanguage() {
    for (const TRetouchWords& words : RetouchWords)
        if (words.Mode == RetouchMode)
            Label(words.Caption, {words.Hint, SnapHint});
}

bool TPixolanViewBaseRetouchTool::IsSetUp(TPixolanView& view) {
    return view.RetouchTool().RetouchMode() == RetouchMode;
}

void TPixolanViewBaseRetouchTool::SetUp(TPixolanView& view) {
    view.RetouchTool().SetRetouchMode(RetouchMode);
}

// As with the brushes, `value` carries the mode to the constructor, and the words come from the
// table above.
constinit const TViewCommand TPixolanViewSmudgeTool::Row{
    .image = 218, .type = pxaCheckbox, .needs = {iapRequiresImage}, .value = pxrmSmudge};

constinit const TViewCommand TPixolanViewBlurTool::Row{
    .image = 219, .type = pxaCheckbox, .needs = {iapRequiresImage}, .value = pxrmBlur};

constinit const TViewCommand TPixolanViewMotionBlurTool::Row{
    .image = 220, .type = pxaCheckbox, .needs = {iapRequiresImage}, .value = pxrmMotionBlur};

constinit const TViewCommand TPixolanViewSmoothTool::Row{
    .image = 221, .type = pxaCheckbox, .needs = {iapRequiresImage}, .value = pxrmSmooth};

constinit const TViewCommand TPixolanViewPixelizeTool::Row{
    .image = 222, .type = pxaCheckbox, .needs = {iapRequiresImage}, .value = pxrmPixelize};

constinit const TViewCommand TPixolanViewBrightnessTool::Row{
    .image = 223, .type = pxaCheckbox, .needs = {iapRequiresImage}, .value = pxrmBrightness};

constinit const TViewCommand TPixolanViewInpaintTool::Row{
    .image = 224, .type = pxaCheckbox, .needs = {iapRequiresImage}, .value = pxrmPXVisionInpaint};

constinit const TViewCommand TPixolanViewWarpTool::Row{
    .image = 254, .type = pxaCheckbox, .needs = {iapRequiresImage}, .value = pxrmWarp};

// Names its words here, as no table or fill supplies them.
constinit const TViewCommand TPixolanViewCloneTool::Row{
    .image = 175,
    .type = pxaCheckbox,
    .needs = {iapRequiresImage},
    .caption = PXMsg_CloneBrushTool,
    .hint = {PXMsg_CloneContentFromOneAreaOfTheImageToAnother, SnapHint}};

// ---- Turning, colour, size --------------------------------------------------------------------------------

constinit const TViewCommand TPixolanViewRotateTool::Row{
    .image = 178,
    .type = pxaCheckbox,
    .needs = {iapRequiresImage},
    .caption = PXMsg_DragToRotate,
    .hint = {PXMsg_DragTheImageToFreelyRotate,
             TEnglishOnly{"\nHold down the Shift key to snap the 15° increments"}}};

// The same mouse mode with `AutoCrop` on doesn't count as this tool. `SetUp` turns it off, so the
// test holds once the tool has run.
bool TPixolanViewRotateTool::IsSetUp(TPixolanView& view) {
    return !view.RotateTool().AutoCrop;
}

// Notes the grid to return to, unless the one on display is the tool's own. If grid A was shown,
// the guides replaced it and another mode then took over, a second start finds the guides still
// there and keeps A as the former grid.
void TPixolanViewRotateTool::SetUp(TPixolanView& view) {
    // If another mode has replaced this one, the guides may still be those of this tool.
    if (fGuides == pxdgNone || view.DisplayGridKind() != fGuides)
        fFormerGrid = view.DisplayGridKind();
    // No guides if they are turned off, plain guide lines if the view shows no rulers, otherwise
    // the guides of the rulers. `pxdgNone` also records that there is nothing to put back.
    fGuides = !ShowGuidelines ? pxdgNone : view.ShowRulers().IsEmpty() ? pxdgGuideLines : pxdgRulerGuides;
    if (ShowGuidelines)
        view.SetDisplayGridKind(fGuides);
    view.RotateTool().BackgroundColor = BackgroundColor;
    view.RotateTool().AutoCrop = false;
}

// Clearing `fGuides` in the same step means the former grid is put back once at most, and not at
// all if the tool had shown no guides.
void TPixolanViewRotateTool::TearDown(TPixolanView& view) {
    if (std::exchange(fGuides, pxdgNone) != pxdgNone)
        view.SetDisplayGridKind(fFormerGrid);
}

constinit const TViewCommand TPixolanViewPromptForColor::Row{
    .image = 66, .caption = {PXMsg_SelectColor, "..."}, .hint = PXMsg_DisplayTheColorSelector};

// A colour meant solely for a layer's border or fill needs a current layer above layer 0. One
// further purpose in the set lifts this condition, as the colour is then of use without a layer.
bool TPixolanViewPromptForColor::CanRun(TPixolanView& view) {
    const bool border = ColorSelectActions.Has(pxccLayerBorder), fill = ColorSelectActions.Has(pxccLayerFill);
    const bool onlyForLayers =
        (border || fill) &&
        (ColorSelectActions - TPXColorSelectActions{pxccLayerBorder, pxccLayerFill}).IsEmpty();
    // When the layer condition applies, at least one of the two flags is set, so equal flags mean
    // both. The layer's features are then not asked about. With just one, the layer must support
    // that one.
    return !onlyForLayers ||
           (view.LayersCurrent() > 0 &&
            (border == fill || view.CurrentLayer()->SupportsFeature(fill ? pxlfFill : pxlfBorder)));
}

// Keeps the answer in `SelectedColor`, which is also what the next prompt starts from. The event
// goes out after the colour has been applied, so its handlers find the new state. Without an
// answer the command still returns true.
bool TPixolanViewPromptForColor::Run(TPixolanView& view) {
    if (const std::optional<TColor> color = AskColor(*this, view, SelectedColor)) {
        SelectedColor = *color;
        ApplySelectedColor(view, *color, ColorSelectActions);
        view.Fire(view.OnUserInteraction, view, pxiColorPickerClick, int(*color));
    }
    return true;
}

constinit const TViewCommand TPixolanViewBrushSize::Row{
    .image = 205, .needs = {iapRequiresImage}, .caption = PXMsg_BrushSize};

// A new brush size leaves the picture as it is, so the events are sent in the way that doesn't
// mark it as modified. Returning true would make the caller send its own on top.
bool TPixolanViewBrushSize::Run(TPixolanView& view) {
    if (ChangeBrushSize(*this, view))
        NotifyWithoutChange(view);
    return false; // the events have been sent
}

}
