// Which controls of the layer frame are enabled and shown.
#include <QCheckBox>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QSlider>
#include <QSpinBox>

#include "dialogs/forms/list_items.h"
#include "dialogs/properties/control_grid.h"
#include "dialogs/properties/layer_frame.h"
#include "dialogs/pxxColorButton.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/pxxRichEdit.h"

namespace pixolan {

namespace {

// A shape missing from this list leaves the modifier label and number disabled, so a new shape
// that uses the modifier has to be added here.
bool TakesModifier(TPXShape shape) {
    constexpr TPXShape shapes[] = {pxsEllipseSegment,  pxsCustomShape,    pxsCustomStar,
                                   pxsCustomExplosion, pxsCustomCog,      pxsCustomAsterisk,
                                   pxsCustomFlower,    pxsCustomRadiance, pxsCustomRadiance2};
    return std::ranges::find(shapes, shape) != std::end(shapes);
}

// Asks for the box's own enabled state relative to its parent, so a disabled tab or frame around
// it doesn't count. A box that is ticked but disabled itself counts as off.
bool IsOn(const QCheckBox* box) {
    return box->isEnabledTo(box->parentWidget()) && box->isChecked();
}

}

// Each step reads the layer together with the current state of the boxes and lists, so those must
// already show the layer's values when this is called.
void TPXBaseLayerPropsFrame::UpdateControlStates(TPXLayer& layer) {
    UpdateGeneralStates(layer);
    UpdateStyleStates(layer);
    UpdateShapeStates(layer);
    tabLine->setEnabled(layer.Kind() == pxlkLine);
    tabAngle->setEnabled(layer.Kind() == pxlkAngle);
    UpdateTextStates(layer);
}

void TPXBaseLayerPropsFrame::UpdateGeneralStates(TPXLayer& layer) {
    // Index 0 or below counts as the background.
    const bool isBackground = layer.LayerIndex() <= 0;
    const bool areAllCropped = layer.Owner() && layer.Owner()->LayersCropped();
    chkLayerCropped->setEnabled(!isBackground && !areAllCropped);
    // Only a locked background loses its position fields: index 0 and locked disables them, index
    // 2 and locked doesn't.
    EnableControls(!isBackground || !layer.Locked(), {updPosX, updPosY});
    // A background that already is a mask keeps the box enabled, so that it can still be unticked.
    chkIsMask->setEnabled(!isBackground || layer.IsMask());
    chkMaskInverted->setVisible(chkIsMask->isChecked());
    chkPolylineClosed->setEnabled(layer.Kind() == pxlkPolyline);
    btnRestoreSize->setEnabled(!layer.IsOriginalSize());
    btnResetAR->setEnabled(layer.SupportsFeature(pxlfAspectRatio));
}

void TPXBaseLayerPropsFrame::UpdateStyleStates(TPXLayer& layer) {
    chkBorder->setEnabled(layer.SupportsFeature(pxlfBorder));
    // Must follow the line above, because IsOn also reads whether the box is enabled. A tick left
    // on a layer without border support then has no effect.
    EnableControls(IsOn(chkBorder), {btnBorderColor, lblBorderWidth, updBorderWidth});
    chkFill->setEnabled(layer.SupportsFeature(pxlfFill));
    btnFillColor->setEnabled(IsOn(chkFill));
    ShowControls(IsOn(chkFill), {lblFillOpacity, trkFillOpacity});
    const bool hasGradients = IsOn(chkFill) && layer.SupportsFeature(pxlfGradient);
    EnableControls(hasGradients, {lblGradient, cmbGradient});
    // The second colour matters only with a gradient, so an entry above gpgNone has to be selected
    // as well.
    const bool hasSecondColor = hasGradients && cmbGradient->currentIndex() > gpgNone;
    btnFillColor2->setEnabled(hasSecondColor);
    btnFillColor2->setVisible(hasSecondColor);

    // The effects depend on the tick alone, not on what the layer supports. The size is only
    // disabled, while the details disappear.
    const auto effect = [](QCheckBox* box, QSpinBox* size, std::initializer_list<QWidget*> details) {
        size->setEnabled(box->isChecked());
        ShowControls(box->isChecked(), details);
    };
    effect(chkInnerGlow, updInnerGlow, {lblInnerGlowColor, btnInnerGlowColor});
    effect(chkOuterGlow, updOuterGlow, {lblOuterGlowColor, btnOuterGlowColor});
    effect(chkSoftShadow, updSoftShadow, {lblSSIntensity, updSSIntensity});
    effect(chkFeather, updEdgeFeather, {});
}

void TPXBaseLayerPropsFrame::UpdateShapeStates(TPXLayer& layer) {
    // Null for other kinds of layer, which disables the tab and keeps the modifier test below from
    // reading a shape.
    const auto* shape = dynamic_cast<TPXShapeLayer*>(&layer);
    tabShape->setEnabled(shape);
    EnableControls(shape && TakesModifier(shape->Shape()), {lblModifier, updModifier});
}

// The tab serves texts and the labels of lines.
void TPXBaseLayerPropsFrame::UpdateTextStates(TPXLayer& layer) {
    const auto* text = dynamic_cast<TPXTextLayer*>(&layer);
    const bool isLine = layer.Kind() == pxlkLine;
    // A line has text once a label position above index 0 is selected. At index 0 without ruler
    // mode, isTyped is still true: the memo can be edited while the font controls stay disabled.
    const bool hasText = text || (isLine && cmbLabelPosition->currentIndex() > 0);
    const bool isTyped = text || (isLine && !chkRulerMode->isChecked());
    // Until the rich editor has been created, even formatted text is shown in the memo.
    const bool isFormatted = text && text->EnableFormatting() && RichEditor;
    const TPXLayerOptions options = layer.Owner()->LayerOptions();

    chkRulerMode->setEnabled(hasText);
    EnableControls(isTyped, {lnkEditText, lblText, memText});
    memText->WantReturns = text && options.Has(loAllowReturnsInPlainText);
    memText->setHidden(isFormatted);
    if (RichEditor) {
        RichEditor->SetWantReturns(text && options.Has(loAllowReturnsInRichText));
        RichEditor->setVisible(isFormatted);
    }
    btnRemoveFormatting->setVisible(isFormatted);

    const std::initializer_list<QWidget*> plainFont = {
        lblFontSize,  updFontSize, chkFontBold,   chkFontItalics, lblFontColor,
        btnFontColor, btnSetFont,  lblTextBorder, updTextBorder,  btnTextBorder};
    EnableControls(hasText, plainFont);
    // Visibility is separate from the enabling above: formatted text has its plain font controls
    // enabled but hidden.
    ShowControls(!isFormatted, plainFont);
    // Text without a colour is visible only by its outline.
    btnFontColor->SetEnableTransparency(updTextBorder->value() > 0);
    EnableControls(hasText, {lblAlignment, cmbAlignment, chkReadOnly, chkAutoSize});
    EnableControls(text, {lblTextLayout, cmbTextLayout, chkWordWrap});
    // A text layer without fill colour and with border width 0 would show nothing of its shape, so
    // the choice is disabled. Line labels skip this test.
    const bool shapeShows = !text || layer.FillColor() != clNone || layer.ScaledBorderWidth(1) > 0;
    EnableControls(hasText && layer.SupportsFeature(pxlfShape) && shapeShows, {lblTextShape, cmbTextShape});
}

}
