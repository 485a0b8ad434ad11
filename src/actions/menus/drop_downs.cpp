// The groups of commands behind drop-down buttons and submenus.
#include <QMenu>

#include "actions/menus/menu_builder.h"
#include "actions/pxxActions.h"
#include "actions/pxxActionsLayers.h"
#include "actions/pxxMenus.h"

namespace pixolan {

namespace {

// Holds a function that creates the action instead of the action itself, so the groups can be
// constants and each menu gets new actions of its own.
struct TItem {
    // Converts implicitly, so that a group can list a bare command. Its icon is then -1, which
    // AddDropDownActions hands on unchanged.
    constexpr TItem(TNewAction make, int icon = -1) : New(make), Icon(icon) {}

    TNewAction New;
    int Icon; // for a button that stands for the item
};

// A null function stands for a separator, so New must be tested before it is called.
constexpr TItem Line = nullptr;

// The mouse modes have icons of their own; the two commands below the line change an existing
// selection and keep -1.
constexpr TItem Selecting[] = {{New<TPixolanViewMouseSelect>, 2030},
                               {New<TPixolanViewMouseSelectCircle>, 2117},
                               {New<TPixolanViewMouseSelectLasso>, 2115},
                               {New<TPixolanViewMouseSelectPolygon>, 2116},
                               {New<TPixolanViewMouseSelectMagicWand>, 2097},
                               {New<TPixolanViewMouseSelectZoom>, 2118},
                               Line,
                               New<TPixolanViewInvertSelection>,
                               New<TPixolanViewDeselect>};

// Unlike the group for pictures, this one has no magic wand and no command to invert the
// selection, and none of its items sets an icon.
constexpr TItem SelectingInDocuments[] = {New<TPixolanViewMousePdfSelect>,
                                          New<TPixolanViewMouseSelectZoom>,
                                          Line,
                                          New<TPixolanViewMouseSelect>,
                                          New<TPixolanViewMouseSelectCircle>,
                                          New<TPixolanViewMouseSelectLasso>,
                                          New<TPixolanViewMouseSelectPolygon>,
                                          Line,
                                          New<TPixolanViewDeselect>};

constexpr TItem Measuring[] = {{New<TPixolanViewMouseMeasureLength>, 2031},
                               {New<TPixolanViewMouseMeasureRect>, 2119},
                               {New<TPixolanViewMouseMeasureEllipse>, 2120},
                               {New<TPixolanViewMouseMeasurePath>, 2121},
                               {New<TPixolanViewMouseMeasureAngle>, 2122}};

// The layers that these modes draw can be moved and resized at once.
constexpr TItem DrawingLayers[] = {{New<TPixolanViewMouseCreateImageLayers, true>, 2104},
                                   {New<TPixolanViewMouseCreateShapeLayers, true>, 2050},
                                   {New<TPixolanViewMouseClickCreateLineLayers, true>, 2070},
                                   {New<TPixolanViewMouseClickCreatePolylineLayers, true>, 2123},
                                   {New<TPixolanViewMouseClickCreateAngleLayers, true>, 2124},
                                   {New<TPixolanViewMouseCreateTextLayers, true>, 2064}};

// TPixolanViewAutoSharp has no number in the catalogue, so the layouts offer it through this group
// and not as a button.
constexpr TItem Colors[] = {New<TPixolanViewAutoImageEnhance>, New<TPixolanViewHistAutoEqualize>,
                            New<TPixolanViewConvertToGray>,    New<TPixolanViewNegative>,
                            New<TPixolanViewAutoSharp>,        Line,
                            New<TPixolanViewDoAdjustPreviews>, New<TPixolanViewDoEffectPreviews>};

// TPixolanViewInpaintTool can be dropped while the menu is filled. The line after it still
// separates tools on both sides then.
constexpr TItem Retouching[] = {
    {New<TPixolanViewSmudgeTool>, 2125},     {New<TPixolanViewBlurTool>, 2126},
    {New<TPixolanViewMotionBlurTool>, 2127}, {New<TPixolanViewSmoothTool>, 2099},
    {New<TPixolanViewPixelizeTool>, 2128},   {New<TPixolanViewBrightnessTool>, 2129},
    {New<TPixolanViewInpaintTool>, 2130},    Line,
    {New<TPixolanViewWarpTool>, 2131},       {New<TPixolanViewBackgroundEraserTool>, 2132}};

constexpr TItem Aligning[] = {New<TPixolanViewLayersAlignLeftEdges>,
                              New<TPixolanViewLayersAlignRightEdges>,
                              New<TPixolanViewLayersAlignTopEdges>,
                              New<TPixolanViewLayersAlignBottomEdges>,
                              New<TPixolanViewLayersAlignHorizontalCenters>,
                              New<TPixolanViewLayersAlignVerticalCenters>,
                              New<TPixolanViewLayersMatchWidth>,
                              New<TPixolanViewLayersMatchHeight>};

// Runs from back to front, the reverse of the same four commands in the view toolbar.
constexpr TItem Stacking[] = {New<TPixolanViewLayersMoveSendToBack>, New<TPixolanViewLayersMoveSendBackward>,
                              New<TPixolanViewLayersMoveBringForward>,
                              New<TPixolanViewLayersMoveBringToFront>};

// Listed under two ids in Groups, so a change here affects both idNewLayer and
// idLayerListNewLayer.
constexpr TItem NewLayers[] = {{New<TPixolanViewImageLayersAdd>, 2033}, New<TPixolanViewShapeLayersAdd>,
                               New<TPixolanViewLineLayersAdd>,          New<TPixolanViewPolylineLayersAdd>,
                               New<TPixolanViewAngleLayersAdd>,         New<TPixolanViewTextLayersAdd>};

constexpr TItem ViewRotations[] = {New<TPXPdfViewerRotateViewNormal>, New<TPXPdfViewerRotateView90>,
                                   New<TPXPdfViewerRotateView180>, New<TPXPdfViewerRotateView270>};

// Ties the id of a button to its items. The span doesn't own them, so it has to refer to an array
// that lives as long as the program, like those above.
struct TGroup {
    int ID;
    std::span<const TItem> Items;
};

constexpr TGroup Groups[] = {{idSelect, Selecting},         {idPdfSelect, SelectingInDocuments},
                             {idMeasure, Measuring},        {idAddLayers, DrawingLayers},
                             {idAdjustColors, Colors},      {idRetouch, Retouching},
                             {idMoveLayers, Aligning},      {idArrangeLayers, Stacking},
                             {idNewLayer, NewLayers},       {idLayerListNewLayer, NewLayers},
                             {idPdfRotation, ViewRotations}};

// Returns the first group with this id. An unknown id gives an empty span, so AddDropDownActions
// adds nothing and needs no special case.
std::span<const TItem> ItemsOf(int id) {
    for (const TGroup& group : Groups)
        if (group.ID == id)
            return group.Items;
    return {};
}

}

// Turns the items of one group into actions for the menu, in the order of the table. Nothing is
// cleared first, so a caller that refills a menu has to empty it. The callback may be empty;
// otherwise it runs for each action before that action is added.
void AddDropDownActions(QMenu& menu, int buttonID, const std::function<void(TPXAction&)>& adopt) {
    for (const TItem& item : ItemsOf(buttonID)) {
        if (!item.New) {
            menu.addSeparator();
            continue;
        }
        TPXAction& action = *item.New(&menu);
        // An item holds just a function, so the class can be tested only once the action exists.
        // Without the plug-in the tool is deleted before it is tagged, adopted or added, so the
        // callback never receives an action that is about to vanish.
        if (dynamic_cast<TPixolanViewInpaintTool*>(&action) &&
            !PXGlobalSettings().PlugInAvailable({pxpiPXVision})) {
            delete &action;
            continue;
        }
        // Tag and data are set before the callback runs, so it can already read which button the
        // action belongs to and which icon stands for it, for example 2030 for the first item of
        // Selecting.
        action.Tag = buttonID;
        action.setData(item.Icon);
        if (adopt)
            adopt(action);
        AddMenuItem(menu, action);
    }
}

}
