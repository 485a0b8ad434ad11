// The selected layer: its picture, text, name, border, fill and curve. No pointer to a layer is kept while a
// dialog is open, since the program may remove the layer meanwhile.
#include <algorithm>
#include <cmath>

#include "actions/commands/prompts.h"
#include "actions/commands/selected_layers.h"
#include "actions/pxxActionsLayers.h"
#include "foundation/pxsettings.h"
#include "foundation/text/numbers.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/text_layer.h"
#include "platform/controls/application.h"
#include "platform/graphics/color_names.h"
#include "viewer/layers/layers_undo.h"

namespace pixolan {

namespace {

std::optional<QString> SelectedText(TPixolanView& view) {
    if (const auto* line = SelectedAs<TPXLineLayer>(view))
        return line->LabelText();
    if (const auto* text = SelectedAs<TPXTextLayer>(view))
        return text->Text();
    return std::nullopt;
}

bool ShowsLabel(TPixolanView& view) {
    const auto* line = SelectedAs<TPXLineLayer>(view);
    return line && line->LabelPosition() != pxlpHide && !line->LabelText().isEmpty();
}

void UnhideLabel(TPXLineLayer& line) {
    if (line.LabelPosition() == pxlpHide)
        line.SetLabelPosition(pxlpAtEnd);
}

void ShowLabels(TPixolanView& view, bool show) {
    const QString text = PXGlobalSettings().DefaultLayerText();
    for (TPXLayer* layer : SelectedLayers(view)) {
        auto* line = dynamic_cast<TPXLineLayer*>(layer);
        if (line && !show) {
            line->SetLabelPosition(pxlpHide);
        } else if (line) {
            UnhideLabel(*line);
            if (line->LabelText().isEmpty())
                line->SetLabelText(text.isEmpty() ? QStringLiteral(" ") : text);
        }
    }
    view.Update();
}

template <TPXLayerFeatures Feature>
bool Supports(TPixolanView& view) {
    return view.FirstSelectedLayer().SupportsFeature(Feature);
}

bool HasBorder(TPixolanView& view) {
    const TPXLayer& layer = view.FirstSelectedLayer();
    return layer.BorderWidth() > 0 && layer.BorderColor() != clNone;
}

QString BorderWidthLine(int width) {
    return "PXLP_BorderWidth=" + QString::number(width);
}

bool ChangeBorderWidth(TPXAction& action, TPixolanView& view) {
    const int old = view.FirstSelectedLayer().BorderWidth(),
              step = ActionStepFromCursor(action.ActionComponent());
    const std::optional<int> width =
        step != 0 ? std::max(old + step, 0) : AskSize(action, view, PXMsg_BorderWidth, old);
    if (width)
        SetSelectedProperties(view, {BorderWidthLine(*width)}, PXMsg_Border);
    return width.has_value();
}

bool HasFill(TPixolanView& view) {
    return view.FirstSelectedLayer().FillColor() != clNone;
}

bool ToggleFill(TPXAction& action, TPixolanView& view) {
    const std::optional<TColor> color = HasFill(view) ? clNone : AskColor(action, view, clWhite);
    if (color)
        SetSelectedProperties(view, {"PXLP_FillColor=" + ColorToString(*color)}, PXMsg_Fill);
    return color.has_value();
}

}

constinit const TViewCommand TPXImageLayerExecuteOpenDialog::Row{
    .image = 163,
    .needs = {iapRequiresSelectedLayer},
    .caption = {PXMsg_SelectImage, "..."},
    .hint = PXMsg_BrowseForAnImageToLoadIntoTheLayer,
    .enabled = IsSelected<TPXImageLayer>,
    .notify = pxlAction,
    .attempt = [](TPXAction&, TPixolanView& view) {
        auto* layer = SelectedAs<TPXImageLayer>(view);
        try {
            return layer && layer->ExecuteOpenDialog();
        } catch (const EPlatformError&) {
            ReportCaughtException();
            return false;
        }
    }};

constinit const TViewCommand TPXLayerEditText::Row{
    .image = 173,
    .needs = {iapRequiresSelectedLayer},
    .caption = PXMsg_EditLayerText,
    .hint = PXMsg_EditTheTextOfTheSelectedLayer,
    .enabled = [](TPixolanView& view) { return SelectedText(view).has_value(); }};

bool TPXLayerEditText::Run(TPixolanView& view) {
    auto* text = SelectedAs<TPXTextLayer>(view);
    if (text ? !UseDialogForTextLayers || text->EnableFormatting() : !UseDialogForLineLayers) {
        if (view.TextEditingLayer() > 0)
            view.LayersCancelEditor(true);
        else
            view.LayersActivateTextEditor(view.FirstSelectedLayer().LayerIndex());
        return true;
    }
    const std::optional<QString> old = SelectedText(view);
    const std::optional<QString> answer =
        old ? AskText(*this, view, PXMsg_EditLayerText, PXMsg_EditLayerText, *old) : std::nullopt;
    if (!answer || answer == old)
        return false;
    SaveUndoIfAuto(view, LookupMsgWord(PXMsg_EditLayerText), pxuLayer, pxopLayerProperties);
    if (auto* line = SelectedAs<TPXLineLayer>(view)) {
        line->SetLabelText(*answer);
        if (!answer->isEmpty())
            UnhideLabel(*line);
    } else if ((text = SelectedAs<TPXTextLayer>(view))) {
        text->SetText(*answer);
    }
    view.Update();
    NotifyLayerChange(view, pxlEdited);
    return false; // the events have been sent
}

bool TPXLayerBaseRotate::CanRun(TPixolanView& view) {
    return !view.FirstSelectedLayer().Locked();
}

bool TPXLayerBaseRotate::Run(TPixolanView& view) {
    view.LayersRotateAll(fRow.value * RotateDegrees, true, false);
    return true;
}

constinit const TViewCommand TPXLayerRotateLeft::Row{.image = 13,
                                                     .needs = {iapRequiresSelectedLayer},
                                                     .caption = PXMsg_RotateLeft,
                                                     .hint = PXMsg_RotateTheLayerCounterClockwise,
                                                     .value = 1,
                                                     .autoUndo = true,
                                                     .notify = pxlRotated};

constinit const TViewCommand TPXLayerRotateRight::Row{.image = 15,
                                                      .needs = {iapRequiresSelectedLayer},
                                                      .caption = PXMsg_RotateRight,
                                                      .hint = PXMsg_RotateTheLayerClockwise,
                                                      .value = -1,
                                                      .autoUndo = true,
                                                      .notify = pxlRotated};

constinit const TViewCommand TPXLayerConvertToImageLayer::Row{.image = 165,
                                                              .needs = {iapRequiresSelectedLayer},
                                                              .caption = PXMsg_ConvertToImageLayer,
                                                              .hint = PXMsg_ConvertTheLayerToAnImage,
                                                              .autoUndo = true,
                                                              .notify = pxlAction};

bool TPXLayerConvertToImageLayer::CanRun(TPixolanView& view) {
    return view.LayersCurrent() > 0 && (ConvertImages || !IsSelected<TPXImageLayer>(view));
}

bool TPXLayerConvertToImageLayer::Run(TPixolanView& view) {
    const QByteArray before = SaveLayerRecords(view);
    view.LayersConvertToImageLayers(pxliSelected, QualityFactor, CropAlpha, ConvertImages);
    return SaveLayerRecords(view) != before;
}

constinit const TViewCommand TPXLayerRename::Row{
    .image = 215,
    .shortcut = "F2",
    .needs = {iapRequiresSelectedLayer},
    .caption = {PXMsg_RenameLayer, "..."},
    .hint = PXMsg_SpecifyDisplayNameForLayer,
    .notify = pxlAction,
    .attempt = [](TPXAction& action, TPixolanView& view) {
        const QString old = view.CurrentLayer()->Name();
        const QString name =
            AskText(action, view, PXMsg_RenameLayer, PXMsg_SpecifyNewName, old).value_or(old).trimmed();
        if (name.isEmpty() || name == old.trimmed())
            return false;
        SaveUndoIfAuto(view, LookupMsgWord(PXMsg_RenameLayer), pxuLayer, pxopLayerProperties);
        view.CurrentLayer()->SetName(name);
        view.Update();
        return true;
    }};

constinit const TViewCommand TPXLineLayerShowLabel::Row{
    .image = 172,
    .type = pxaCheckbox,
    .needs = {iapRequiresSelectedLayer},
    .caption = PXMsg_ShowLabel,
    .hint = PXMsg_AttachATextLabelToThisLine,
    .enabled = IsSelected<TPXLineLayer>,
    .checked = ShowsLabel,
    .checkRule = TCheckRule::OffWithCommand,
    .notify = pxlAction,
    .execute = [](TPixolanView& view) {
        SaveUndoIfAuto(view, LookupMsgWord(PXMsg_ShowLabel), pxuLayer, pxopLayerProperties);
        ShowLabels(view, !ShowsLabel(view));
    }};

constinit const TViewCommand TPXLayerBorder::Row{.image = 202,
                                                 .type = pxaCheckbox,
                                                 .needs = {iapRequiresSelectedLayer},
                                                 .caption = PXMsg_Border,
                                                 .hint = PXMsg_AddAColoredBorder,
                                                 .enabled = Supports<pxlfBorder>,
                                                 .checked = HasBorder,
                                                 .checkRule = TCheckRule::KeptWithCommand,
                                                 .notify = pxlAction};

bool TPXLayerBorder::Run(TPixolanView& view) {
    QStringList lines{BorderWidthLine(0)};
    if (!HasBorder(view)) {
        const TColor old = view.FirstSelectedLayer().BorderColor();
        const std::optional<TColor> color = AskColor(*this, view, old == clNone ? clBlack : old);
        if (!color)
            return false;
        if (BorderWidth > 0)
            lines = {BorderWidthLine(BorderWidth), "PXLP_BorderColor=" + ColorToString(*color)};
    }
    SetSelectedProperties(view, lines, PXMsg_Border);
    return true;
}

constinit const TViewCommand TPXLayerBorderWidth::Row{.image = 205,
                                                      .needs = {iapRequiresSelectedLayer},
                                                      .caption = PXMsg_BorderWidth,
                                                      .hint = PXMsg_SetTheWidthOfTheLayerBorder,
                                                      .enabled = Supports<pxlfBorder>,
                                                      .notify = pxlAction,
                                                      .attempt = ChangeBorderWidth};

constinit const TViewCommand TPXLayerFill::Row{.image = 203,
                                               .type = pxaCheckbox,
                                               .needs = {iapRequiresSelectedLayer},
                                               .caption = PXMsg_Fill,
                                               .hint = PXMsg_FillWithColor,
                                               .enabled = Supports<pxlfFill>,
                                               .checked = HasFill,
                                               .checkRule = TCheckRule::KeptWithCommand,
                                               .notify = pxlAction,
                                               .attempt = ToggleFill};

bool TPXLineLayerBaseCurve::Run(TPixolanView& view) {
    const auto* line = SelectedAs<TPXLineLayer>(view);
    if (!line)
        return false;
    const double bend = (line->Curve() == 0 ? 0 : 1 / line->Curve()) + fRow.value * AdjustAmount;
    // After steps up and down, a rounding error remains where the line should be straight again.
    const double curve = std::abs(bend) < 1e-6 ? 0 : 1 / bend;
    SetSelectedProperties(view, {"PXLP_LineCurve=" + FloatToStrDot(curve)}, fRow.caption.FirstWord());
    return true;
}

constinit const TViewCommand TPXLineLayerIncreaseCurve::Row{
    .image = 200,
    .caption = PXMsg_IncreaseCurve,
    .hint = PXMsg_AdjustTheCurvatureOfTheLine,
    .value = 1,
    .visible = [](TPixolanView& view) { return ViewEnabled(view) && IsSelected<TPXLineLayer>(view); },
    .notify = pxlMovedPoint};

constinit const TViewCommand TPXLineLayerDecreaseCurve::Row{
    .image = 201,
    .caption = PXMsg_DecreaseCurve,
    .hint = PXMsg_AdjustTheCurvatureOfTheLine,
    .value = -1,
    .visible = [](TPixolanView& view) { return ViewEnabled(view) && IsSelected<TPXLineLayer>(view); },
    .notify = pxlMovedPoint};

constinit const TViewCommand TPixolanViewLayersShowPropertiesDialog::Row{
    .image = 77,
    .shortcut = "Alt+Return",
    .caption = {PXMsg_SetLayerProperties, "..."},
    .hint = PXMsg_DisplayTheLayerPropertiesDialog,
    .enabled = [](TPixolanView& view) { return view.LayersCurrent() > 0 || !view.IsEmpty(true); },
    .autoUndo = true,
    .silent = true,
    .execute = [](TPixolanView& view) { view.LayersShowPropertiesDialog(pxliSelected); }};

}
