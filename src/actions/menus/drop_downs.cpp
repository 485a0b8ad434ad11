// The groups of commands behind drop-down buttons and submenus.
#include <QMenu>

#include "actions/menus/menu_builder.h"
#include "actions/pxxActions.h"
#include "actions/pxxActionsLayers.h"
#include "actions/pxxMenus.h"

namespace pixolan {

namespace {

constexpr TNewAction Line = nullptr;

constexpr TNewAction Selecting[] = {New<TPixolanViewMouseSelect>,
                                    New<TPixolanViewMouseSelectCircle>,
                                    New<TPixolanViewMouseSelectLasso>,
                                    New<TPixolanViewMouseSelectPolygon>,
                                    New<TPixolanViewMouseSelectMagicWand>,
                                    New<TPixolanViewMouseSelectZoom>,
                                    Line,
                                    New<TPixolanViewInvertSelection>,
                                    New<TPixolanViewDeselect>};

constexpr TNewAction SelectingInDocuments[] = {New<TPixolanViewMousePdfSelect>,
                                               New<TPixolanViewMouseSelectZoom>,
                                               Line,
                                               New<TPixolanViewMouseSelect>,
                                               New<TPixolanViewMouseSelectCircle>,
                                               New<TPixolanViewMouseSelectLasso>,
                                               New<TPixolanViewMouseSelectPolygon>,
                                               Line,
                                               New<TPixolanViewDeselect>};

constexpr TNewAction Measuring[] = {New<TPixolanViewMouseMeasureLength>, New<TPixolanViewMouseMeasureRect>,
                                    New<TPixolanViewMouseMeasureEllipse>, New<TPixolanViewMouseMeasurePath>,
                                    New<TPixolanViewMouseMeasureAngle>};

// The layers that these modes draw can be moved and resized at once.
constexpr TNewAction DrawingLayers[] = {
    New<TPixolanViewMouseCreateImageLayers, true>,      New<TPixolanViewMouseCreateShapeLayers, true>,
    New<TPixolanViewMouseClickCreateLineLayers, true>,  New<TPixolanViewMouseClickCreatePolylineLayers, true>,
    New<TPixolanViewMouseClickCreateAngleLayers, true>, New<TPixolanViewMouseCreateTextLayers, true>};

constexpr TNewAction Colors[] = {New<TPixolanViewAutoImageEnhance>, New<TPixolanViewHistAutoEqualize>,
                                 New<TPixolanViewConvertToGray>,    New<TPixolanViewNegative>,
                                 New<TPixolanViewAutoSharp>,        Line,
                                 New<TPixolanViewDoAdjustPreviews>, New<TPixolanViewDoEffectPreviews>};

constexpr TNewAction Retouching[] = {New<TPixolanViewSmudgeTool>,     New<TPixolanViewBlurTool>,
                                     New<TPixolanViewMotionBlurTool>, New<TPixolanViewSmoothTool>,
                                     New<TPixolanViewPixelizeTool>,   New<TPixolanViewBrightnessTool>,
                                     New<TPixolanViewInpaintTool>,    Line,
                                     New<TPixolanViewWarpTool>,       New<TPixolanViewBackgroundEraserTool>};

constexpr TNewAction Aligning[] = {New<TPixolanViewLayersAlignLeftEdges>,
                                   New<TPixolanViewLayersAlignRightEdges>,
                                   New<TPixolanViewLayersAlignTopEdges>,
                                   New<TPixolanViewLayersAlignBottomEdges>,
                                   New<TPixolanViewLayersAlignHorizontalCenters>,
                                   New<TPixolanViewLayersAlignVerticalCenters>,
                                   New<TPixolanViewLayersMatchWidth>,
                                   New<TPixolanViewLayersMatchHeight>};

constexpr TNewAction Stacking[] = {
    New<TPixolanViewLayersMoveSendToBack>, New<TPixolanViewLayersMoveSendBackward>,
    New<TPixolanViewLayersMoveBringForward>, New<TPixolanViewLayersMoveBringToFront>};

constexpr TNewAction NewLayers[] = {New<TPixolanViewImageLayersAdd>, New<TPixolanViewShapeLayersAdd>,
                                    New<TPixolanViewLineLayersAdd>,  New<TPixolanViewPolylineLayersAdd>,
                                    New<TPixolanViewAngleLayersAdd>, New<TPixolanViewTextLayersAdd>};

constexpr TNewAction ViewRotations[] = {New<TPXPdfViewerRotateViewNormal>, New<TPXPdfViewerRotateView90>,
                                        New<TPXPdfViewerRotateView180>, New<TPXPdfViewerRotateView270>};

struct TGroup {
    int ID;
    std::span<const TNewAction> Commands;
};

constexpr TGroup Groups[] = {{idSelect, Selecting},         {idPdfSelect, SelectingInDocuments},
                             {idMeasure, Measuring},        {idAddLayers, DrawingLayers},
                             {idAdjustColors, Colors},      {idRetouch, Retouching},
                             {idMoveLayers, Aligning},      {idArrangeLayers, Stacking},
                             {idNewLayer, NewLayers},       {idLayerListNewLayer, NewLayers},
                             {idPdfRotation, ViewRotations}};

std::span<const TNewAction> CommandsOf(int id) {
    for (const TGroup& group : Groups)
        if (group.ID == id)
            return group.Commands;
    return {};
}

}

void AddDropDownActions(QMenu& menu, int buttonID, const std::function<void(TPXAction&)>& adopt) {
    for (const TNewAction command : CommandsOf(buttonID)) {
        if (command == Line) {
            menu.addSeparator();
            continue;
        }
        TPXAction& action = *command(&menu);
        if (dynamic_cast<TPixolanViewInpaintTool*>(&action) &&
            !PXGlobalSettings().PlugInAvailable({pxpiPXVision})) {
            delete &action;
            continue;
        }
        action.Tag = buttonID;
        if (adopt)
            adopt(action);
        AddMenuItem(menu, action);
    }
}

}
