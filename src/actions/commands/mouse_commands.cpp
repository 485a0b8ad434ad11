// What a drag does: selecting, measuring, scrolling.
#include "actions/commands/mouse_modes.h"
#include "actions/pxxActions.h"
#include "pdf/pdf_viewer.h"

namespace pixolan {

// Switches the view between mouse modes, which live in two sets: general modes and modes for
// layers. Each row names one mode, Items adds its companion, and Run either takes these modes out
// again or puts them in place of the current ones. Modifier modes survive such a switch, but
// zooming and PDF text selection start out as exclusive and clear both sets first. The layer set
// must be written before the general set. Plain rectangular selection also resets the rounding and
// shape of the selection through PrepareRectangles.
TPixolanViewMouseInteract::TPixolanViewMouseInteract(const TRow& row, QObject* owner)
    : TBasePixolanViewAction(row, owner), Exclusive(Item() == miZoom || Item() == miPdfSelectText) {}

// Zooming always brings scrolling along, and PDF text selection brings region selection. Run adds
// and removes these pairs as a whole, so no half of a pair is left behind when a command is
// switched off.
TPXMouseInteract TPixolanViewMouseInteract::Items() const {
    if (Item() == miZoom)
        return {miZoom, miScroll};
    if (Item() == miPdfSelectText)
        return {miPdfSelectText, miPdfSelectRgn};
    return {Item()};
}

// Refuses modes that work within one page while the PDF viewer shows all pages. Zooming, measuring
// and PDF text selection aren't listed and stay available. The viewer is asked only after it is
// known to be enabled.
bool TPixolanViewMouseInteract::CanRun(TPixolanView& view) {
    constexpr TPXMouseInteract withinOnePage{
        miSelect,      miSelectPolygon,   miSelectCircle, miSelectZoom,      miSelectMagicWand,
        miSelectLasso, miSelectChromaKey, miPdfSelectRgn, miPdfSelectObject, miPdfSelectAnnotation};
    return !(withinOnePage.Has(Item()) && view.IsPdfViewerEnabled() && view.PdfViewer().ShowAllPages());
}

bool TPixolanViewMouseInteract::IsOn(TPixolanView& view) {
    const TPXMouseInteract modes = view.MouseInteractGeneral();
    // Zooming counts as on only together with scrolling, so {miZoom} alone shows as off.
    // Rectangular selection counts only with a rounding of 0, so a rounded selection doesn't light
    // its button.
    return modes.Has(Item()) && (Item() != miZoom || modes.Has(miScroll)) &&
           (Item() != miSelect || view.SelectionRounding == 0);
}

bool TPixolanViewMouseInteract::Run(TPixolanView& view) {
    TPXMouseInteract modes = view.MouseInteractGeneral();
    // With AllowDeselect, choosing an active command again switches it off; without it, the
    // command just sets its modes once more.
    if (AllowDeselect && IsOn(view)) {
        // Takes out the companion too: {miZoom, miScroll, miSmoothZoom} becomes {miSmoothZoom}.
        modes = modes - Items();
        // If neither set has a mode left, the mouse would do nothing, so zooming and scrolling
        // take over. Commands for these two are left out, or switching them off would turn them
        // straight on again.
        if (modes.IsEmpty() && view.MouseInteractLayers().IsEmpty() && Item() != miZoom && Item() != miScroll)
            modes = {miZoom, miScroll};
    } else {
        // An exclusive command starts with no layer modes. The others keep them except for the
        // creating ones, so that a drag no longer makes a new layer.
        TPXMouseInteractLayers layers =
            Exclusive ? TPXMouseInteractLayers() : view.MouseInteractLayers() - CreatingModes;
        // A modifier can live beside moving or resizing layers, but a mode that needs the drag for
        // itself can't. With {mlMoveLayers, mlCreateTextLayers}, choosing miSelect leaves nothing,
        // while miSmoothZoom leaves {mlMoveLayers}.
        if (Item() != miZoom && !ModifierModes.Has(Item()))
            layers = layers - TransformingModes - TPXMouseInteractLayers{mlEditLayerPoints};
        // Set first, because the view drops general modes that don't go with those of the layers.
        view.SetMouseInteractLayers(layers);
        // The product keeps just the modifiers among the current modes. Going from {miSelect,
        // miSmoothZoom} to miMeasureLength gives {miSmoothZoom, miMeasureLength}.
        modes = (Exclusive ? TPXMouseInteract() : modes * ModifierModes) + Items();
        // Matters only if the command isn't exclusive, since an exclusive one has already dropped
        // this modifier.
        if (Item() == miZoom)
            modes.Exclude(miMovingScroll);
    }
    // Done before the general modes are set, so that the rounding and shape are in place when the
    // view enters selection.
    if (modes == TPXMouseInteract{miSelect})
        PrepareRectangles(view);
    view.SetMouseInteractGeneral(modes);
    return true;
}

// Clears the rounding, which IsOn requires to be 0 for miSelect. Overrides should call this first
// and then add their own settings.
void TPixolanViewMouseInteract::PrepareRectangles(TPixolanView& view) {
    view.SelectionRounding = 0;
}

// Adds the shape to the reset of the base class, so one command class can offer selections of
// different shapes.
void TPixolanViewMouseSelect::PrepareRectangles(TPixolanView& view) {
    TPixolanViewMouseInteract::PrepareRectangles(view);
    view.SelectionShape = Shape;
}

constinit const TViewCommand TPixolanViewMouseSelect::Row{.image = 53,
                                                          .type = pxaRadioButton,
                                                          .needs = {iapSupportsPdfViewer},
                                                          .caption = PXMsg_RectangularSelect,
                                                          .hint = PXMsg_SelectARectangularAreaOfYourImage,
                                                          .value = miSelect,
                                                          .checkRule = TCheckRule::Always};

// A mode of its own rather than a shape of miSelect, so choosing it doesn't go through
// PrepareRectangles.
constinit const TViewCommand TPixolanViewMouseSelectCircle::Row{.image = 54,
                                                                .type = pxaRadioButton,
                                                                .needs = {iapSupportsPdfViewer},
                                                                .caption = PXMsg_CircularSelect,
                                                                .hint = PXMsg_SelectACircularAreaOfYourImage,
                                                                .value = miSelectCircle,
                                                                .checkRule = TCheckRule::Always};

constinit const TViewCommand TPixolanViewMouseSelectLasso::Row{
    .image = 55,
    .type = pxaRadioButton,
    .needs = {iapSupportsPdfViewer},
    .caption = PXMsg_LassoSelect,
    .hint = PXMsg_PerformAnIrregularSelectionOfYourImageByDraggingTheMouse,
    .value = miSelectLasso,
    .checkRule = TCheckRule::Always};

// Like the other selection modes here, it is unavailable while a PDF document shows all its pages.
constinit const TViewCommand TPixolanViewMouseSelectMagicWand::Row{
    .image = 56,
    .type = pxaRadioButton,
    .needs = {iapSupportsPdfViewer},
    .caption = PXMsg_SelectByColor,
    .hint = PXMsg_SelectAPortionOfYourImageOfASimilarColor,
    .value = miSelectMagicWand,
    .checkRule = TCheckRule::Always};

constinit const TViewCommand TPixolanViewMouseSelectPolygon::Row{
    .image = 57,
    .type = pxaRadioButton,
    .needs = {iapSupportsPdfViewer},
    .caption = PXMsg_PolygonSelect,
    .hint = PXMsg_PerformAnIrregularSelectionOfYourImageByClickingTheMouse,
    .value = miSelectPolygon,
    .checkRule = TCheckRule::Always};

// Unlike the zoom and scroll command, this one isn't exclusive, so modifiers that are on stay on.
constinit const TViewCommand TPixolanViewMouseSelectZoom::Row{.image = 58,
                                                              .type = pxaRadioButton,
                                                              .needs = {iapSupportsPdfViewer},
                                                              .caption = PXMsg_ZoomToSelection,
                                                              .hint = PXMsg_SelectAnAreaOfTheImageToZoomInto,
                                                              .value = miSelectZoom,
                                                              .checkRule = TCheckRule::Always};

// Only miZoom is named here; miScroll comes from Items.
constinit const TViewCommand TPixolanViewMouseZoomAndScroll::Row{
    .image = 187,
    .type = pxaRadioButton,
    .needs = {iapSupportsPdfViewer},
    .caption = PXMsg_ZoomAndScroll,
    .hint = {PXMsg_LeftClickTheImageToZoomInRightClickToZoomOut, ". ",
             PXMsg_ClickTheImageAndDragTheMouseToScroll},
    .value = miZoom,
    .checkRule = TCheckRule::Always};

// Needs an image, where the selection commands only ask for support of the PDF viewer. The part of
// the hint about the Shift key is given in English only.
constinit const TViewCommand TPixolanViewColorFillTool::Row{
    .image = 67,
    .type = pxaRadioButton,
    .needs = {iapRequiresImage},
    .caption = PXMsg_FloodFill,
    .hint = {PXMsg_ClickToReplaceTheColorOfAnAreaWithANewColor,
             TEnglishOnly{"\nHold down the Shift key to increase the color tolerance"}},
    .value = miColorFill,
    .checkRule = TCheckRule::Always};

constinit const TViewCommand TPixolanViewMouseColorPicker::Row{.image = 69,
                                                               .type = pxaRadioButton,
                                                               .needs = {iapSupportsPdfViewer},
                                                               .caption = PXMsg_ColorPicker,
                                                               .hint = PXMsg_ClickTheImageToSelectAColor,
                                                               .value = miColorPicker,
                                                               .checkRule = TCheckRule::Always};

// The measuring commands name no needs, and CanRun doesn't hold them back when all pages are
// shown.
constinit const TViewCommand TPixolanViewMouseMeasureLength::Row{.image = 184,
                                                                 .type = pxaRadioButton,
                                                                 .caption = PXMsg_MeasureLength,
                                                                 .hint =
                                                                     PXMsg_MeasureTheDistanceBetweenTwoPoints,
                                                                 .value = miMeasureLength,
                                                                 .checkRule = TCheckRule::Always};

constinit const TViewCommand TPixolanViewMouseMeasureRect::Row{.image = 185,
                                                               .type = pxaRadioButton,
                                                               .caption = PXMsg_MeasureArea,
                                                               .hint = PXMsg_MeasureARectangularArea,
                                                               .value = miMeasureRect,
                                                               .checkRule = TCheckRule::Always};

constinit const TViewCommand TPixolanViewMouseMeasureEllipse::Row{.image = 186,
                                                                  .type = pxaRadioButton,
                                                                  .caption = PXMsg_MeasureEllipse,
                                                                  .hint = PXMsg_MeasureACircularArea,
                                                                  .value = miMeasureEllipse,
                                                                  .checkRule = TCheckRule::Always};

constinit const TViewCommand TPixolanViewMouseMeasurePath::Row{.image = 246,
                                                               .type = pxaRadioButton,
                                                               .caption = PXMsg_MeasurePath,
                                                               .hint =
                                                                   PXMsg_MeasureAPathOrAreaWithMultipleClicks,
                                                               .value = miMeasurePath,
                                                               .checkRule = TCheckRule::Always};

constinit const TViewCommand TPixolanViewMouseMeasureAngle::Row{.image = 191,
                                                                .type = pxaRadioButton,
                                                                .caption = PXMsg_MeasureAngle,
                                                                .hint =
                                                                    PXMsg_MeasureAnAngleByClickingThreePoints,
                                                                .value = miMeasureAngle,
                                                                .checkRule = TCheckRule::Always};

// miPdfSelectText is also a modifier, but its companion isn't. If measuring a length is chosen
// next, {miPdfSelectText, miPdfSelectRgn} becomes {miPdfSelectText, miMeasureLength}. CanRun tests
// only the named mode, so the command works with all pages shown although its companion is limited
// to one page.
constinit const TViewCommand TPixolanViewMousePdfSelect::Row{
    .image = 247,
    .type = pxaRadioButton,
    .needs = {iapSupportsPdfViewer},
    .caption = PXMsg_SelectTextAndImages,
    .hint = PXMsg_SelectTextAndImagesWithinTheCurrentPage,
    .value = miPdfSelectText,
    .checkRule = TCheckRule::Always};

}
