// Commands that write one property of the selected layers, by its name.
#include "actions/commands/selected_layers.h"
#include "actions/pxxActionsLayers.h"
#include "foundation/pxsettings.h"
#include "foundation/text/numbers.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/model/layer_look.h"

namespace pixolan {

// Changes selected layers by writing text of the form name=value, where the name comes from
// LayerProp and the value from NewValue. NewValue derives the value from the present state,
// usually as a toggle, and an empty result means that there is nothing to write. The flips and the
// line ends replace it with rules of their own, while the other commands keep the plain inversion
// of IsOn. The rows supply the property name, the test that enables the command and the kind of
// change to report.
bool TPXLayersSetPropertiesAction::Run(TPixolanView& view) {
    const std::optional<QString> value = NewValue(view);
    if (value)
        SetSelectedProperties(view, {LayerProp() + u'=' + *value}, fRow.caption.FirstWord());
    // False tells the caller that no layer was changed, so there is nothing to report.
    return value.has_value();
}

// The state is read before anything is written, so a closed polyline gets the text for false and
// an open one the text for true. One value is worked out for the whole selection, not one for each
// layer.
std::optional<QString> TPXLayersSetPropertiesAction::NewValue(TPixolanView& view) {
    return BoolToText(!IsOn(view), false);
}

constinit const TViewCommand TPXLayerSizeToFit::Row{.image = 159,
                                                    .needs = {iapRequiresSelectedLayer},
                                                    .caption = PXMsg_SizeToFit,
                                                    .hint = PXMsg_ResizeTheLayerToMatchItsContent,
                                                    .property = "PXLP_SizeToFit",
                                                    .enabled = IsSelected<TPXTextLayer>,
                                                    .notify = pxlResized};

constinit const TViewCommand TPXImageLayerRestoreSize::Row{
    .image = 162,
    .needs = {iapRequiresSelectedLayer},
    .caption = PXMsg_ResetSize,
    .hint = PXMsg_RestoreTheOriginalSizeOfTheSelectedLayer,
    .property = "PXLP_RestoreSize",
    .enabled =
        [](TPixolanView& view) {
            // The type test must come first, as it keeps the size check away from layers that
            // aren't images. A picture already at its original size leaves the command disabled,
            // since there is nothing to restore.
            return IsSelected<TPXImageLayer>(view) && !TargetLayer(view)->IsOriginalSize();
        },
    .notify = pxlResized};

// No property is named here because LayerProp is overridden and chooses between two names at run
// time.
constinit const TViewCommand TPXLayerRestoreAspectRatio::Row{
    .image = 158,
    .needs = {iapRequiresSelectedLayer},
    .caption = PXMsg_RestoreAspectRatio,
    .hint = PXMsg_RestoreTheOriginalAspectRatioOfTheSelectedLayer,
    .enabled = [](TPixolanView& view) { return TargetLayer(view)->SupportsFeature(pxlfAspectRatio); },
    .notify = pxlResized};

QString TPXLayerRestoreAspectRatio::LayerProp() const {
    return PreferredOnly ? "PXLP_RestorePreferredAspectRatio" : "PXLP_RestoreAspectRatio";
}

constinit const TViewCommand TPXPolylineLayerPolylineClosed::Row{
    .image = 164,
    .type = pxaCheckbox,
    .needs = {iapRequiresSelectedLayer},
    .caption = PXMsg_PolylineClosed,
    .hint = PXMsg_JoinTheFirstAndLastPointsOfThePolylineToCreateAPolygon,
    .property = "PXLP_PolylineClosed",
    .enabled = IsSelected<TPXPolylineLayer>,
    .checked =
        [](TPixolanView& view) {
            // SelectedAs can give null for another kind of layer, so the type is tested before the
            // pointer is used.
            return IsSelected<TPXPolylineLayer>(view) && SelectedAs<TPXPolylineLayer>(view)->PolylineClosed();
        },
    .checkRule = TCheckRule::KeptWithCommand,
    .notify = pxlAction};

// ---- Flipping ---------------------------------------------------------------------------------------------

bool TPXLayerBaseFlip::CanRun(TPixolanView& view) {
    // Layer 0 counts only if it holds something. With just an empty background to act on, the
    // count is 0 and the command is disabled.
    return TargetLayerCount(view, /*countBackgroundLayer=*/!IsEmptyBackground(view.GetLayer(0))) > 0;
}

// The first selected layer speaks for the whole selection, even if the others are flipped
// differently.
bool TPXLayerBaseFlip::IsOn(TPixolanView& view) {
    return view.FirstSelectedLayer().Flip() == fRow.value;
}

// Running a flip that is already on writes fdNone. If the first layer is flipped the other way,
// IsOn is false and this direction replaces the old one, so the two flips don't add up.
std::optional<QString> TPXLayerBaseFlip::NewValue(TPixolanView& view) {
    return QString::number(IsOn(view) ? int(fdNone) : fRow.value);
}

// Both flip rows write the same property and differ in the value, which IsOn compares with the
// layer's flip.
constinit const TViewCommand TPXLayerFlipHorz::Row{.image = 16,
                                                   .type = pxaCheckbox,
                                                   .needs = {iapRequiresSelectedLayer},
                                                   .caption = PXMsg_FlipHorizontal,
                                                   .hint = PXMsg_FlipTheImageFromLeftToRight,
                                                   .value = fdHorizontal,
                                                   .property = "PXLP_Flip",
                                                   .checkRule = TCheckRule::KeptWithCommand,
                                                   .notify = pxlAction};

constinit const TViewCommand TPXLayerFlipVert::Row{.image = 17,
                                                   .type = pxaCheckbox,
                                                   .needs = {iapRequiresSelectedLayer},
                                                   .caption = PXMsg_FlipVertical,
                                                   .hint = PXMsg_FlipTheImageFromTopToBottom,
                                                   .value = fdVertical,
                                                   .property = "PXLP_Flip",
                                                   .checkRule = TCheckRule::KeptWithCommand,
                                                   .notify = pxlAction};

// ---- The ends of a line -----------------------------------------------------------------------------------

std::optional<int> TPXLineLayerBaseShape::CurrentShape(TPixolanView& view) const {
    // Empty means that no line is selected, which the callers must tell apart from a line without
    // a shape at this end.
    const auto* line = SelectedAs<TPXLineLayer>(view);
    if (!line)
        return std::nullopt;
    return fRow.value == pxlpAtStart ? line->StartShape() : line->EndShape();
}

// A label at this end would replace the shape.
bool TPXLineLayerBaseShape::CanRun(TPixolanView& view) {
    const auto* line = SelectedAs<TPXLineLayer>(view);
    // The row's value names the end and is compared directly with the label's position. A label
    // with text at the start blocks the start command but not the end command, and an empty label
    // blocks neither.
    return line && (line->LabelPosition() != fRow.value || line->LabelText().isEmpty());
}

// A negative Shape stands for no particular shape, so the command is then on for anything but
// pxesNone. Without a selected line it is off.
bool TPXLineLayerBaseShape::IsOn(TPixolanView& view) {
    const std::optional<int> current = CurrentShape(view);
    return current && (Shape < 0 ? *current != pxesNone : *current == Shape);
}

std::optional<QString> TPXLineLayerBaseShape::NewValue(TPixolanView& view) {
    // The cycle below yields 0 to 9, so this number must stay in step with the shape values.
    constexpr int shapeCount = 10;
    const std::optional<int> current = CurrentShape(view);
    if (!current)
        return std::nullopt;
    // Without a fixed shape each run moves on to the next one and wraps at the end: 3 gives 4, and
    // 9 gives (9 + 1) % 10 = 0.
    if (Shape < 0)
        return QString::number((*current + 1) % shapeCount);
    // A fixed shape is set if the line has another one, and removed if the line already has it. If
    // the fixed shape is pxesNone itself and already set, removing it would change nothing, so the
    // line gets an arrow instead.
    return QString::number(Shape != *current ? Shape : int(Shape == pxesNone ? pxesArrow : pxesNone));
}

// The value selects the end that is read and the property the end that is written. They must name
// the same end, or the toggle would work from the wrong shape.
constinit const TViewCommand TPXLineLayerStartShape::Row{.image = 209,
                                                         .type = pxaCheckbox,
                                                         .needs = {iapRequiresSelectedLayer},
                                                         .caption = PXMsg_LineStartShape,
                                                         .hint = PXMsg_SpecifyTheStartingShapeForTheLine,
                                                         .value = pxlpAtStart,
                                                         .property = "PXLP_LineStartShape",
                                                         .checkRule = TCheckRule::KeptWithCommand,
                                                         .notify = pxlAction};

constinit const TViewCommand TPXLineLayerEndShape::Row{.image = 210,
                                                       .type = pxaCheckbox,
                                                       .needs = {iapRequiresSelectedLayer},
                                                       .caption = PXMsg_LineEndShape,
                                                       .hint = PXMsg_SpecifyTheEndingShapeForTheLine,
                                                       .value = pxlpAtEnd,
                                                       .property = "PXLP_LineEndShape",
                                                       .checkRule = TCheckRule::KeptWithCommand,
                                                       .notify = pxlAction};

// ---- Angles -----------------------------------------------------------------------------------------------

constinit const TViewCommand TPXAngleLayerIncreaseAngle::Row{.image = 207,
                                                             .needs = {iapRequiresSelectedLayer},
                                                             .caption = PXMsg_IncreaseAngle,
                                                             .property = "PXLP_IncreaseAngle",
                                                             .enabled = IsSelected<TPXAngleLayer>,
                                                             .notify = pxlAction};

constinit const TViewCommand TPXAngleLayerDecreaseAngle::Row{.image = 208,
                                                             .needs = {iapRequiresSelectedLayer},
                                                             .caption = PXMsg_DecreaseAngle,
                                                             .property = "PXLP_DecreaseAngle",
                                                             .enabled = IsSelected<TPXAngleLayer>,
                                                             .notify = pxlAction};

// The hint is missing here because UpdateLanguage composes it.
constinit const TViewCommand TPXAngleLayerInvertAngle::Row{.image = 192,
                                                           .needs = {iapRequiresSelectedLayer},
                                                           .caption = PXMsg_InvertAngle,
                                                           .property = "PXLP_InvertAngle",
                                                           .enabled = IsSelected<TPXAngleLayer>,
                                                           .notify = pxlAction};

// While the base constructor runs, a virtual call can't reach this class's override, so the hint
// has to be set here once the base is built.
TPXAngleLayerInvertAngle::TPXAngleLayerInvertAngle(QObject* owner)
    : TPXLayersSetPropertiesAction(Row, owner) {
    TPXAngleLayerInvertAngle::UpdateLanguage();
}

// The base goes first, so that Caption() is already in the new language when it is passed on as
// the alternative to the English hint.
void TPXAngleLayerInvertAngle::UpdateLanguage() {
    TPXLayersSetPropertiesAction::UpdateLanguage();
    SetHint(PXGlobalSettings().MsgLanguage_IfEnglish("Invert the direction of the angle", Caption()));
}

}
