// Changing the picture. Undo steps and painting are the processing component's business.
#include "actions/commands/preview_pages.h"
#include "actions/pxxActions.h"

namespace pixolan {

constinit const TViewCommand TPixolanViewDoAdjustPreviews::Row{
    .image = 28,
    .needs = {iapRequiresImage},
    .caption = {PXMsg_AdjustColors, "..."},
    .hint = PXMsg_PerformColorEnhancementFunctionsOnTheImage,
    .execute = [](TPixolanView& view) { view.Proc().DoPreviews(AdjustPages); }};

constinit const TViewCommand TPixolanViewDoEffectPreviews::Row{
    .image = 29,
    .needs = {iapRequiresImage},
    .caption = {PXMsg_ImageEffects, "..."},
    .hint = PXMsg_PerformEffectsOnTheImage,
    .execute = [](TPixolanView& view) { view.Proc().DoPreviews(EffectPages); }};

constinit const TViewCommand TPixolanViewDoEditPreviews::Row{
    .image = 111,
    .needs = {iapRequiresImage},
    .caption = {PXMsg_EditImage, "..."},
    .hint = PXMsg_PerformEditingFunctionsOnTheImage,
    .execute = [](TPixolanView& view) { view.Proc().DoPreviews(EditPages); }};

constinit const TViewCommand TPixolanViewConvertToGray::Row{
    .image = 30,
    .needs = {iapRequiresImage},
    .caption = PXMsg_ConvertToGray,
    .hint = PXMsg_ReduceTheColorsOfTheImageToGrayscale,
    .execute = [](TPixolanView& view) { view.Proc().ConvertToGray(); }};

constinit const TViewCommand TPixolanViewHistAutoEqualize::Row{
    .image = 32,
    .needs = {iapRequiresImage},
    .caption = PXMsg_AutoEqualizeColors,
    .hint = PXMsg_EqualizesTheColorHistogramForTheSelectedRegion,
    .execute = [](TPixolanView& view) { view.Proc().HistAutoEqualize(); }};

constinit const TViewCommand TPixolanViewNegative::Row{
    .image = 31,
    .needs = {iapRequiresImage},
    .caption = PXMsg_Negative,
    .hint = PXMsg_InvertTheColorsOfTheImage,
    .execute = [](TPixolanView& view) { view.Proc().Negative(); }};

constinit const TViewCommand TPixolanViewFlipHorizontal::Row{
    .image = 16,
    .needs = {iapRequiresImage},
    .caption = PXMsg_FlipHorizontal,
    .hint = PXMsg_FlipTheImageFromLeftToRight,
    .execute = [](TPixolanView& view) { view.Proc().Flip(fdHorizontal); }};

constinit const TViewCommand TPixolanViewFlipVertical::Row{
    .image = 17,
    .needs = {iapRequiresImage},
    .caption = PXMsg_FlipVertical,
    .hint = PXMsg_FlipTheImageFromTopToBottom,
    .execute = [](TPixolanView& view) { view.Proc().Flip(fdVertical); }};

constinit const TViewCommand TPixolanViewRotateRight::Row{
    .image = 15,
    .needs = {iapRequiresImage, iapSupportsPdfViewer},
    .caption = PXMsg_RotateRight,
    .hint = PXMsg_RotateTheImage90Clockwise,
    .execute = [](TPixolanView& view) { view.Proc().Rotate(270); }};

constinit const TViewCommand TPixolanViewRotateLeft::Row{
    .image = 13,
    .needs = {iapRequiresImage, iapSupportsPdfViewer},
    .caption = PXMsg_RotateLeft,
    .hint = PXMsg_RotateTheImage90CounterClockwise,
    .execute = [](TPixolanView& view) { view.Proc().Rotate(90); }};

constinit const TViewCommand TPixolanViewCrop::Row{.image = 47,
                                                   .needs = {iapRequiresImage, iapRequiresSelection},
                                                   .caption = PXMsg_CropToSelection,
                                                   .hint = PXMsg_CropTheImageToTheCurrentSelection,
                                                   .attempt = [](TPXAction& action, TPixolanView& view) {
                                                       if (!HasSelection(view))
                                                           return false;
                                                       action.Guarded(
                                                           view, [&] { view.Proc().CropSel(false, clNone); });
                                                       view.Deselect();
                                                       return true;
                                                   }};

constinit const TViewCommand TPixolanViewAutoSharp::Row{.image = 213,
                                                        .needs = {iapRequiresImage},
                                                        .caption = PXMsg_AutoSharpen,
                                                        .hint = PXMsg_ApplyASharpeningFilterToTheImage};

bool TPixolanViewAutoSharp::Run(TPixolanView& view) {
    view.Proc().AutoSharp(Intensity, Rate);
    return true;
}

constinit const TViewCommand TPixolanViewAutoImageEnhance::Row{.image = 214,
                                                               .needs = {iapRequiresImage},
                                                               .caption = PXMsg_AutoEnhance,
                                                               .hint =
                                                                   PXMsg_AutomaticallyEnhanceTheImageColors};

bool TPixolanViewAutoImageEnhance::Run(TPixolanView& view) {
    TPixolanProc& proc = view.Proc();
    if (AutoEnhanceMethod == 1)
        proc.AutoImageEnhance3(0.35, 80);
    else if (AutoEnhanceMethod == 2)
        proc.AdjustGainOffset();
    else if (AutoEnhanceMethod == 3)
        proc.WallisFilter(2, 2, 50, 50, 50, 10, 50, false);
    else if (AutoEnhanceMethod == 4)
        proc.WhiteBalance_AutoWhite();
    else
        proc.AutoImageEnhance1(SubsampledSize, Slope, Cut, Neighbour);
    return true;
}

}
