// Fitting, zoom, selection.
#include <cmath>

#include "actions/pxxActions.h"
#include "pdf/pdf_viewer.h"
#include "viewer/input/selection_mouse.h"

namespace pixolan {

namespace {

// Sets shrinking and stretching together. The zoom is set to 100 only when fitting is turned off.
// Otherwise it is left to the fitting.
void SetFitting(TPixolanView& view, bool on, TPXFitMode mode) {
    view.SetAutoShrink(on);
    view.SetAutoStretch(on);
    view.SetFitMode(mode);
    if (!on)
        view.SetZoom(100);
    view.Update();
}

// The ideal zoom leaves out the frame once more than `FitToWidth` does, so both values count as fitting.
bool FitsWidth(TPixolanView& view) {
    // Zooms are compared as whole percentages, so 66.8 and 67.2 both count as 67. An exact
    // comparison would fail on small fractions.
    const double zoom = std::nearbyint(view.Zoom());
    // Scales the ideal zoom by the share of the image width that the view area covers: 50 with an
    // area of 800 and a width of 1000 gives 40. The lower limit of 1 prevents a division by zero.
    const double fitting =
        view.GetIdealZoomXY(false).X * view.ViewAreaWidth() / std::max(view.IdealImageWidth(), 1);
    return zoom == std::nearbyint(view.GetIdealZoomXY(true).X) || zoom == std::nearbyint(fitting);
}

}

// Turns fitting on and never off: running it while checked sets the same state again. The check
// mark depends on the fit mode too, so it and the one for fitting to width are never shown
// together.
constinit const TViewCommand TPixolanViewAutoFit::Row{
    .image = 41,
    .type = pxaCheckbox,
    .needs = {iapSupportsPdfViewer},
    .caption = PXMsg_Fit,
    .hint = PXMsg_DisplayTheImageAtTheSizeOfTheWindow,
    .checked = [](TPixolanView& view) { return view.AutoFit() && view.FitMode() == pxfmBoth; },
    .execute = [](TPixolanView& view) { SetFitting(view, true, pxfmBoth); }};

constinit const TViewCommand TPixolanViewAutoFitToWidth::Row{
    .image = 43,
    .type = pxaCheckbox,
    .needs = {iapSupportsPdfViewer},
    .caption = PXMsg_FitWidth,
    .hint = PXMsg_DisplayTheImageAtTheWidthOfTheWindow,
    .checked = [](TPixolanView& view) { return view.AutoFit() && view.FitMode() == pxfmWidth; },
    .execute = [](TPixolanView& view) { SetFitting(view, true, pxfmWidth); }};

// The way out of both automatic modes above, as it turns shrinking and stretching off. A zoom of
// 100 that results from fitting doesn't earn the check mark.
constinit const TViewCommand TPixolanViewViewFullSize::Row{
    .image = 24,
    .type = pxaCheckbox,
    .needs = {iapSupportsPdfViewer},
    .caption = PXMsg_ActualSize,
    .hint = PXMsg_DisplayTheImageAtFullSize,
    .checked =
        [](TPixolanView& view) { return !view.AutoShrink() && !view.AutoStretch() && view.Zoom() == 100; },
    .execute = [](TPixolanView& view) { SetFitting(view, false, pxfmBoth); }};

// Works as a switch, unlike the automatic fitting above: run at a fitting zoom, it goes to 100.
// The check mark and the command ask the same function, so a checked button always leads back to
// 100.
constinit const TViewCommand TPixolanViewFitToWidth::Row{
    .image = 43,
    .type = pxaCheckbox,
    .needs = {iapRequiresBaseImage, iapSupportsPdfViewer},
    .caption = PXMsg_FitImageToWidth,
    .hint = PXMsg_DisplayTheImageAtTheWidthOfTheWindow,
    .checked = FitsWidth,
    .checkRule = TCheckRule::KeptWithControl,
    .execute = [](TPixolanView& view) { FitsWidth(view) ? view.ChangeZoom(100, true) : view.FitToWidth(); }};

// The hint is joined from its three parts and starts with the caption, followed by a colon and the
// explanation.
constinit const TViewCommand TPixolanViewZoomIn::Row{
    .image = 22,
    .needs = {iapRequiresBaseImage, iapSupportsPdfViewer},
    .caption = PXMsg_ZoomIn,
    .hint = {PXMsg_ZoomIn, ": ", PXMsg_DisplayTheImageLarger},
    .execute = [](TPixolanView& view) { view.ZoomIn(); }};

constinit const TViewCommand TPixolanViewZoomOut::Row{
    .image = 23,
    .needs = {iapRequiresBaseImage, iapSupportsPdfViewer},
    .caption = PXMsg_ZoomOut,
    .hint = {PXMsg_ZoomOut, ": ", PXMsg_DisplayTheImageSmaller},
    .execute = [](TPixolanView& view) { view.ZoomOut(); }};

// Switches between 100 and fitting. The comparison is exact here, so at 100.4 the button isn't
// checked and the command goes to 100 first.
constinit const TViewCommand TPixolanViewZoomFullSize::Row{
    .image = 24,
    .type = pxaCheckbox,
    .needs = {iapRequiresBaseImage, iapSupportsPdfViewer},
    .caption = PXMsg_ZoomToFullSize,
    .hint = PXMsg_DisplayTheImageAtFullSize,
    .checked = [](TPixolanView& view) { return view.Zoom() == 100; },
    .execute = [](TPixolanView& view) { view.Zoom() == 100 ? view.Fit(false) : view.ChangeZoom(100, true); }};

// Doesn't name `iapSupportsPdfViewer`, so the general check of needs refuses it while the PDF
// viewer is on.
constinit const TViewCommand TPixolanViewInvertSelection::Row{
    .image = 206,
    .needs = {iapRequiresSelection},
    .caption = PXMsg_InvertSelection,
    .execute = [](TPixolanView& view) { view.InvertSelection(); }};

constinit const TViewCommand TPixolanViewDeselect::Row{.image = 12,
                                                       .needs = {iapRequiresSelection, iapSupportsPdfViewer},
                                                       .caption = PXMsg_Deselect,
                                                       .hint = PXMsg_ClearYourSelection,
                                                       .execute = [](TPixolanView& view) {
                                                           // The PDF viewer keeps a selection of its own, which
                                                           // has to be cleared besides that of the view. It is
                                                           // touched only if it is enabled.
                                                           if (view.IsPdfViewerEnabled())
                                                               view.PdfViewer().ClearSelection();
                                                           TSelectionMouse::GiveUpSelection(view);
                                                       }};

// In the PDF viewer, having something to copy stands for having a selection, and the needs in the
// row aren't consulted. In other views the general check applies, with its test for a selection.
bool TPixolanViewDeselect::MeetsNeeds(TPixolanView& view) const {
    return view.IsPdfViewerEnabled() ? view.PdfViewer().CanCopyToClipboard()
                                     : TBasePixolanViewAction::MeetsNeeds(view);
}

}
