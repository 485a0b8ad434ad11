#include <QMenu>

#include "actions/menus/menu_builder.h"
#include "actions/pxxActions.h"
#include "actions/pxxActionsLayers.h"
#include "actions/pxxMenus.h"
#include "foundation/pxwords.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

constexpr TEntry ViewItems[] = {
    {1000, New<TPixolanViewPromptToOpen>, 2017, ivbImageOpen},
    {1001, New<TPixolanViewSave>, 2018, ivbImageSave},
    {1002, New<TPixolanViewPromptToSave>, 2019, ivbImageSave},
    Separator,
    {2000, New<TPixolanViewLayersPromptToOpen>, 2017, ivbLayersOpenSave},
    {2001, New<TPixolanViewLayersSave>, 2018, ivbLayersOpenSave},
    {2002, New<TPixolanViewLayersPromptToSave>, 2019, ivbLayersOpenSave},
    Separator,
    {1003, New<TPixolanViewSeekFirst>, 2020, ivbImageSeek},
    {1006, New<TPixolanViewSeekPrior>, 2022, ivbImageSeek},
    {1005, New<TPixolanViewSeekNext>, 2023, ivbImageSeek},
    {1004, New<TPixolanViewSeekLast>, 2021, ivbImageSeek},
    Separator,
    {1009, New<TPixolanViewZoomIn>, 2027, ivbImageZoom},
    {1010, New<TPixolanViewZoomOut>, 2028, ivbImageZoom},
    {1011, New<TPixolanViewZoomFullSize>, 2026, ivbImageZoom, {ifPicture}},
    {1011, New<TPixolanViewZoomFullSize>, 2096, ivbImageZoom, {ifPdf}},
    {1509, New<TPixolanViewFitToWidth>, 2107, ivbImageZoom, {ifPdf}},
    Separator,
    {1012, New<TPixolanViewCutToClipboard>, 2011, ivbImageClipboard},
    {1013, New<TPixolanViewCopyToClipboard>, 2012, ivbImageClipboard},
    {1014, New<TPixolanViewPasteFromClipboard>, 2013, ivbImageClipboard},
    Separator,
    {1015, New<TPixolanViewMouseZoomAndScroll>, 2029, ivbMouseZoomAndScroll},
    DropDown(1016, PXMsg_SelectImage, 2030, ivbMouseSelect, {ifPicture}),
    {1501, New<TPixolanViewMousePdfSelect>, 2030, ivbMouseSelect, {ifPdf}},
    DropDown(1017, PXMsg_MeasureLength, 2031, ivbMouseMeasure),
    DropDown(1019, PXMsg_AddLayers, 2050, ivbMouseLayerEditing),
    {1018, New<TPixolanViewMouseEditLayers>, 2063, ivbMouseLayerEditing},
    Separator,
    {1511, New<TPXPdfViewerRotateViewNormal>, -1, {}, {ifTurnsView}},
    {1513, New<TPXPdfViewerRotateView270>, -1, {}, {ifTurnsView}},
    {1512, New<TPXPdfViewerRotateView180>, -1, {}, {ifTurnsView}},
    {1513, New<TPXPdfViewerRotateView90>, -1, {}, {ifTurnsView}},
    {1020, New<TPixolanViewRotateLeft>, 2034, ivbImageEditRotate, {ifTurnsPicture}},
    {1021, New<TPixolanViewRotateRight>, 2035, ivbImageEditRotate, {ifTurnsPicture}},
    {1022, New<TPixolanViewRotateTool>, 2049, ivbImageEditFlip},
    {1023, New<TPixolanViewFlipHorizontal>, 2036, ivbImageEditFlip},
    {1024, New<TPixolanViewFlipVertical>, 2037, ivbImageEditFlip},
    {1025, New<TPixolanViewCrop>, 2038, ivbImageEditOther, {ifPicture}},
    {1505, New<TPXPdfViewerDeletePage>, 2092, ivbImageEditOther, {ifPdf}},
    {1026, New<TPixolanViewDoEditPreviews>, 2039, ivbImageEditDialogPreview},
    Separator,
    {1032, New<TPixolanViewDoAdjustPreviews>, 2042, ivbImageEditColorPreview},
    {1033, New<TPixolanViewDoEffectPreviews>, 2043, ivbImageEditColorPreview},
    {1027, New<TPixolanViewAutoImageEnhance>, 2097, ivbImageEditColors},
    {1028, New<TPixolanViewHistAutoEqualize>, 2098, ivbImageEditColors},
    {1029, New<TPixolanViewConvertToGray>, 2040, ivbImageEditColors},
    {1030, New<TPixolanViewNegative>, 2041, ivbImageEditColors},
    Separator,
    {1035, New<TPixolanViewMouseColorPicker>, 2025, ivbImageEditTools},
    {1036, New<TPixolanViewBrushTool>, 2044, ivbImageEditTools},
    {1037, New<TPixolanViewSprayTool>, 2045, ivbImageEditTools},
    {1042, New<TPixolanViewColorFillTool>, 2047, ivbImageEditTools},
    {1038, New<TPixolanViewCloneTool>, 2046, ivbImageEditTools},
    DropDown(1041, PXMsg_Retouch, 2099, ivbImageEditTools),
    {1043, New<TPixolanViewEraserTool>, 2048, ivbImageEditTools},
    Separator,
    DropDown(2003, PXMsg_NewLayer, 2033, ivbLayersEdit),
    {2004, New<TPixolanViewLayersMerge>, 2051, ivbLayersEdit},
    {2005, New<TPixolanViewLayersMergeAll>, 2081, ivbLayersEdit},
    {2006, New<TPixolanViewLayersMergeToBackground>, 2052, ivbLayersEditCurrent},
    {2007, New<TPixolanViewLayersRemoveCurrent>, 2053, ivbLayersEditCurrent},
    {2008, New<TPixolanViewLayersCropBackground>, 2054, ivbLayersEditCurrent},
    {2009, New<TPXLayerConvertToImageLayer>, 2055, ivbLayersEditCurrent},
    Separator,
    {2010, New<TPixolanViewLayersGroup>, 2056, ivbLayersGroup},
    {2011, New<TPixolanViewLayersUngroup>, 2057, ivbLayersGroup},
    Separator,
    {2012, New<TPXLayerBorder>, 2059, ivbLayersStyle},
    {2016, New<TPXLayerFill>, 2058, ivbLayersStyle},
    Separator,
    {2025, New<TPXLayerFontSelect>, 2000, ivbLayersFont, {ifPlainText, ifLine}},
    Separator,
    {2029, New<TPXLayerFontBold>, 2001, ivbLayersFontStyle, {ifPlainText}},
    {2030, New<TPXLayerFontItalic>, 2002, ivbLayersFontStyle, {ifPlainText}},
    {2031, New<TPXLayerFontUnderline>, 2003, ivbLayersFontStyle, {ifPlainText}},
    Separator,
    {2032, New<TPXLayerTextAlignLeft>, 2005, ivbLayersFontAlignment, {ifPlainText}},
    {2034, New<TPXLayerTextAlignCenter>, 2007, ivbLayersFontAlignment, {ifPlainText}},
    {2033, New<TPXLayerTextAlignRight>, 2006, ivbLayersFontAlignment, {ifPlainText}},
    Separator,
    {2040, New<TPXImageLayerExecuteOpenDialog>, 2066, ivbLayersProps, {ifImageLayer}},
    {2036, New<TPXLayerEditText>, 2064, ivbLayersProps, {ifText, ifLine}},
    {2037, New<TPXLineLayerShowLabel>, 2065, ivbLayersProps, {ifLine}},
    {2038, New<TPXLineLayerStartShape>, 2078, ivbLayersProps, {ifLine}},
    {2039, New<TPXLineLayerEndShape>, 2079, ivbLayersProps, {ifLine}},
    {2045, New<TPXLineLayerIncreaseCurve>, 2069, ivbLayersProps, {ifLine}},
    {2046, New<TPXLineLayerDecreaseCurve>, 2070, ivbLayersProps, {ifLine}},
    {2041, New<TPXPolylineLayerPolylineClosed>, 2067, ivbLayersProps, {ifPolyline}},
    {2042, New<TPXAngleLayerIncreaseAngle>, 2076, ivbLayersProps, {ifAngle}},
    {2043, New<TPXAngleLayerDecreaseAngle>, 2077, ivbLayersProps, {ifAngle}},
    {2044, New<TPXAngleLayerInvertAngle>, 2068, ivbLayersProps, {ifAngle}},
    {2047, New<TPixolanViewLayersShowPropertiesDialog>, 2032, ivbLayersPropsDlg},
    Separator,
    {2018, New<TPXLayerRotateLeft>, 2034, ivbLayersRotate},
    {2019, New<TPXLayerRotateRight>, 2035, ivbLayersRotate},
    {2021, New<TPXLayerFlipVert>, 2037, ivbLayersOther},
    {2020, New<TPXLayerFlipHorz>, 2036, ivbLayersOther},
    Separator,
    {2023, New<TPXLayerSizeToFit>, 2061, ivbLayersSize, {ifText}},
    {2024, New<TPXImageLayerRestoreSize>, 2062, ivbLayersSize},
    {2022, New<TPXLayerRestoreAspectRatio>, 2060, ivbLayersSize, {ifImageLayer, ifShape}},
    Separator,
    DropDown(2048, PXMsg_ArrangeLayers, 2074, ivbLayersMoveAndAlign),
    DropDown(2053, PXMsg_MoveLayers, 2075, ivbLayersMoveAndAlign),
    Separator,
    {1044, New<TPixolanViewUndo>, 2015, ivbImageEditUndo},
    {1045, New<TPixolanViewRedo>, 2016, ivbImageEditUndo},
    LastCustomItems,
    Separator,
    {1007, New<TPixolanViewDoPrintPreviewDialog>, 2024, ivbImagePrint},
};

bool SubmenuEnabled(TPixolanView& view, int id) {
    // Only a picture can take the place of the background.
    const int lowest = view.CurrentLayer()->Kind() == pxlkImage ? 0 : 1;
    if (id == idArrangeLayers)
        return view.LayersSelCount(true) > 0 && view.LayersCurrent() > lowest;
    return id != idMoveLayers || view.LayersSelCount(true) > 1;
}

}

void BuildViewPopupMenu(QMenu& menu, TPixolanView& view, TPixolanViewButtons buttons, int menuID) {
    TMenuBuilder builder{menu, view, menuID};
    builder.Adopt = [&](TPXAction& action) {
        action.BindTo(&view);
        if (!view.IsPdfViewerEnabled())
            return;
        PreferDocuments(action);
        // A document is printed without a preview.
        if (dynamic_cast<TPixolanViewDoPrintPreviewDialog*>(&action))
            action.setText(LookupMsgWord(PXMsg_Print) + "...");
    };
    builder.FillSubmenu = [&](QMenu& submenu, int id) {
        builder.AddGroup(submenu, id);
        submenu.setEnabled(SubmenuEnabled(view, id));
    };
    builder.Build(LayoutForView(ViewItems, &view, buttons));
}

}
