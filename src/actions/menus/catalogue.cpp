/*
 * Builds the fixed tables of toolbar and menu entries for views and text editors at compile time.
 * A layout lists numbers, separators and small overrides; TPlace turns each item into a full entry
 * by looking its number up in Catalogue, and Arranged collects the results in the order written. A
 * wrong number stops the build instead of failing in a running program. The public functions hand
 * out read-only spans over the finished arrays with the conditions still attached, so nothing here
 * is filtered by the state of a view or editor.
 */
#include "actions/menus/catalogue.h"

#include <algorithm>
#include <array>

#include "actions/menus/menu_builder.h"
#include "actions/pxxActions.h"
#include "actions/pxxActionsLayers.h"
#include "actions/pxxActionsRichEdit.h"

namespace pixolan {

namespace {

// A box starts with no command and icon 0; its hint and width fill the last two fields, which
// ordinary buttons leave at their defaults. Without the last argument the condition is empty, as
// for 1008, while 2026 is 126 wide and carries three facts.
constexpr TEntry Box(int id, TMsgLanguageWords hint, int width, TGroups groups, TFacts when = {}) {
    return {id, nullptr, 0, groups, when, TEntry::Box, hint, width};
}

// Takes the box by value and returns the changed copy, so a call can wrap Box right inside the
// table. Kind, hint, width, groups and condition stay as they were: 1034 is still a box of width
// 26, but also carries a command and icon 2080.
constexpr TEntry Else(TEntry box, TNewAction command, int icon) {
    box.New = command;
    box.Icon = icon;
    return box;
}

// Sorted by number.
constexpr TEntry Catalogue[] = {
    // Pictures
    {1000, New<TPixolanViewPromptToOpen>, 2017, ivbImageOpen},
    {1001, New<TPixolanViewSave>, 2018, ivbImageSave},
    {1002, New<TPixolanViewPromptToSave>, 2019, ivbImageSave},
    {1003, New<TPixolanViewSeekFirst>, 2020, ivbImageSeek},
    {1004, New<TPixolanViewSeekLast>, 2021, ivbImageSeek},
    {1005, New<TPixolanViewSeekNext>, 2023, ivbImageSeek},
    {1006, New<TPixolanViewSeekPrior>, 2022, ivbImageSeek},
    {1007, New<TPixolanViewDoPrintPreviewDialog>, 2024, ivbImagePrint},
    Box(1008, PXMsg_Zoom, 56, ivbImageZoom),
    {1009, New<TPixolanViewZoomIn>, 2027, ivbImageZoom},
    {1010, New<TPixolanViewZoomOut>, 2028, ivbImageZoom},
    {1011, New<TPixolanViewZoomFullSize>, 2026, ivbImageZoom, {ifPicture}},
    {1012, New<TPixolanViewCutToClipboard>, 2011, ivbImageClipboard},
    {1013, New<TPixolanViewCopyToClipboard>, 2012, ivbImageClipboard},
    {1014, New<TPixolanViewPasteFromClipboard>, 2013, ivbImageClipboard},
    {1015, New<TPixolanViewMouseZoomAndScroll>, 2029, ivbMouseZoomAndScroll},
    DropDown(1016, PXMsg_SelectImage, 2030, ivbMouseSelect, {ifPicture}),
    DropDown(1017, PXMsg_MeasureLength, 2031, ivbMouseMeasure),
    {1018, New<TPixolanViewMouseEditLayers>, 2063, ivbMouseLayerEditing},
    DropDown(1019, PXMsg_AddLayers, 2050, ivbMouseLayerEditing),
    {1020, New<TPixolanViewRotateLeft>, 2034, ivbImageEditRotate},
    {1021, New<TPixolanViewRotateRight>, 2035, ivbImageEditRotate},
    {1022, New<TPixolanViewRotateTool>, 2049, ivbImageEditFlip},
    {1023, New<TPixolanViewFlipHorizontal>, 2036, ivbImageEditFlip},
    {1024, New<TPixolanViewFlipVertical>, 2037, ivbImageEditFlip},
    {1025, New<TPixolanViewCrop>, 2038, ivbImageEditOther, {ifPicture}},
    {1026, New<TPixolanViewDoEditPreviews>, 2039, ivbImageEditDialogPreview},
    {1027, New<TPixolanViewAutoImageEnhance>, 2097, ivbImageEditColors},
    {1028, New<TPixolanViewHistAutoEqualize>, 2098, ivbImageEditColors},
    {1029, New<TPixolanViewConvertToGray>, 2040, ivbImageEditColors},
    {1030, New<TPixolanViewNegative>, 2041, ivbImageEditColors},
    DropDown(1031, PXMsg_AdjustColors, 2042, {ivbImageEditColors, ivbImageEditColorPreview}, {ifNarrow}),
    {1032, New<TPixolanViewDoAdjustPreviews>, 2042, ivbImageEditColorPreview},
    {1033, New<TPixolanViewDoEffectPreviews>, 2043, ivbImageEditColorPreview},
    Else(Box(1034, PXMsg_SelectColor, 26, ivbImageEditTools), New<TPixolanViewPromptForColor>, 2080),
    {1035, New<TPixolanViewMouseColorPicker>, 2025, ivbImageEditTools},
    {1036, New<TPixolanViewBrushTool>, 2044, ivbImageEditTools},
    {1037, New<TPixolanViewSprayTool>, 2045, ivbImageEditTools},
    {1038, New<TPixolanViewCloneTool>, 2046, ivbImageEditTools},
    Box(1039, PXMsg_ClickToSpecifyBrushProperties, 42, ivbImageEditTools),
    {1040, New<TPixolanViewBrushSize>, 2114, ivbImageEditTools},
    DropDown(1041, PXMsg_Retouch, 2099, ivbImageEditTools),
    {1042, New<TPixolanViewColorFillTool>, 2047, ivbImageEditTools},
    {1043, New<TPixolanViewEraserTool>, 2048, ivbImageEditTools},
    {1044, New<TPixolanViewUndo>, 2015, ivbImageEditUndo},
    {1045, New<TPixolanViewRedo>, 2016, ivbImageEditUndo},

    // Documents
    DropDown(1500, PXMsg_SelectTextAndImages, 2030, ivbMouseSelect, {ifPdf}),
    {1501, New<TPixolanViewMousePdfSelect>, 2030, ivbMouseSelect, {ifPdf}},
    DropDown(1502, PXMsg_DocumentRotation, 2106, ivbImageZoom, {ifPdf}),
    {1503, New<TPXPdfViewerFindDialog>, 2100, ivbImageZoom, {ifPdf}},
    {1504, New<TPXPdfViewerShowAllPages>, 2105, ivbImageZoom, {ifPdf}},
    {1505, New<TPXPdfViewerDeletePage>, 2092, ivbImageEditOther, {ifPdf}},
    {1506, New<TPXPdfViewerDemotePage>, 2112, ivbImageEditOther, {ifPdf}},
    {1507, New<TPXPdfViewerPromotePage>, 2111, ivbImageEditOther, {ifPdf}},
    {1508, New<TPXPdfViewerImportPages>, 2110, ivbImageEditOther, {ifPdf}},
    {1509, New<TPixolanViewAutoFitToWidth>, 2107, ivbImageZoom, {ifPdf}},
    {1510, New<TPixolanViewAutoFit>, 2096, ivbImageZoom, {ifPdf}},
    {1511, New<TPXPdfViewerRotateViewNormal>, -1, {}, {ifTurnsView}},
    {1512, New<TPXPdfViewerRotateView180>, -1, {}, {ifTurnsView}},
    {1513, New<TPXPdfViewerRotateView90>, -1, {}, {ifTurnsView}},

    // Layers
    {2000, New<TPixolanViewLayersPromptToOpen>, 2017, ivbLayersOpenSave},
    {2001, New<TPixolanViewLayersSave>, 2018, ivbLayersOpenSave},
    {2002, New<TPixolanViewLayersPromptToSave>, 2019, ivbLayersOpenSave},
    DropDown(2003, PXMsg_NewLayer, 2033, ivbLayersEdit),
    {2004, New<TPixolanViewLayersMerge>, 2051, ivbLayersEdit},
    {2005, New<TPixolanViewLayersMergeAll>, 2081, ivbLayersEdit},
    {2006, New<TPixolanViewLayersMergeToBackground>, 2052, ivbLayersEditCurrent},
    {2007, New<TPixolanViewLayersRemoveCurrent>, 2053, ivbLayersEditCurrent},
    {2008, New<TPixolanViewLayersCropBackground>, 2054, ivbLayersEditCurrent},
    {2009, New<TPXLayerConvertToImageLayer>, 2055, ivbLayersEditCurrent},
    {2010, New<TPixolanViewLayersGroup>, 2056, ivbLayersGroup},
    {2011, New<TPixolanViewLayersUngroup>, 2057, ivbLayersGroup},
    {2012, New<TPXLayerBorder>, 2059, ivbLayersStyle},
    Box(2013, PXMsg_AddAColoredBorder, 26, ivbLayersStyle),
    Box(2014, PXMsg_AddAColoredBorder, 39, ivbLayersStyle),
    {2015, New<TPXLayerBorderWidth>, 2114, ivbLayersStyle},
    {2016, New<TPXLayerFill>, 2058, ivbLayersStyle},
    Box(2017, PXMsg_FillWithColor, 26, ivbLayersStyle),
    {2018, New<TPXLayerRotateLeft>, 2034, ivbLayersRotate},
    {2019, New<TPXLayerRotateRight>, 2035, ivbLayersRotate},
    {2020, New<TPXLayerFlipHorz>, 2036, ivbLayersOther},
    {2021, New<TPXLayerFlipVert>, 2037, ivbLayersOther},
    {2022, New<TPXLayerRestoreAspectRatio>, 2060, ivbLayersSize, {ifImageLayer, ifShape}},
    {2023, New<TPXLayerSizeToFit>, 2061, ivbLayersSize, {ifText}},
    {2024, New<TPXImageLayerRestoreSize>, 2062, ivbLayersSize},
    {2025, New<TPXLayerFontSelect>, 2000, ivbLayersFont, {ifPlainText, ifLine, ifAngle}},
    Box(2026, PXMsg_Font, 126, ivbLayersFont, {ifPlainText, ifLine, ifAngle}),
    {2027, New<TPXLayerFontSize>, 2004, ivbLayersFont, {ifPlainText, ifLine, ifAngle}},
    Else(Box(2028, PXMsg_FontColor, 26, ivbLayersFont, {ifPlainText, ifLine, ifAngle}),
         New<TPXLayerFontColorSelect>, 2080),
    {2029, New<TPXLayerFontBold>, 2001, ivbLayersFontStyle, {ifPlainText}},
    {2030, New<TPXLayerFontItalic>, 2002, ivbLayersFontStyle, {ifPlainText}},
    {2031, New<TPXLayerFontUnderline>, 2003, ivbLayersFontStyle, {ifPlainText}},
    {2032, New<TPXLayerTextAlignLeft>, 2005, ivbLayersFontAlignment, {ifPlainText}},
    {2033, New<TPXLayerTextAlignRight>, 2006, ivbLayersFontAlignment, {ifPlainText}},
    {2034, New<TPXLayerTextAlignCenter>, 2007, ivbLayersFontAlignment, {ifPlainText}},
    {2035, nullptr, 0, ivbLayersProps, {ifShape}, TEntry::ShapeList, PXMsg_Shape, 130},
    {2036, New<TPXLayerEditText>, 2064, ivbLayersProps, {ifText, ifLine}},
    {2037, New<TPXLineLayerShowLabel>, 2065, ivbLayersProps, {ifLine}},
    {2038, New<TPXLineLayerStartShape>, 2078, ivbLayersProps, {ifLine}},
    {2039, New<TPXLineLayerEndShape>, 2079, ivbLayersProps, {ifLine}},
    {2040, New<TPXImageLayerExecuteOpenDialog>, 2066, ivbLayersProps, {ifImageLayer}},
    {2041, New<TPXPolylineLayerPolylineClosed>, 2067, ivbLayersProps, {ifPolyline}},
    {2042, New<TPXAngleLayerIncreaseAngle>, 2076, ivbLayersProps, {ifAngle}},
    {2043, New<TPXAngleLayerDecreaseAngle>, 2077, ivbLayersProps, {ifAngle}},
    {2044, New<TPXAngleLayerInvertAngle>, 2068, ivbLayersProps, {ifAngle}},
    {2045, New<TPXLineLayerIncreaseCurve>, 2069, ivbLayersProps, {ifLine}},
    {2046, New<TPXLineLayerDecreaseCurve>, 2070, ivbLayersProps, {ifLine}},
    {2047, New<TPixolanViewLayersShowPropertiesDialog>, 2032, ivbLayersPropsDlg},
    DropDown(2048, PXMsg_ArrangeLayers, 2074, ivbLayersMoveAndAlign),
    {2049, New<TPixolanViewLayersMoveSendToBack>, 2071, ivbLayersMoveAndAlign, {ifWide}},
    {2050, New<TPixolanViewLayersMoveSendBackward>, 2072, ivbLayersMoveAndAlign, {ifWide}},
    {2051, New<TPixolanViewLayersMoveBringForward>, 2073, ivbLayersMoveAndAlign, {ifWide}},
    {2052, New<TPixolanViewLayersMoveBringToFront>, 2074, ivbLayersMoveAndAlign, {ifWide}},
    DropDown(2053, PXMsg_MoveLayers, 2075, ivbLayersMoveAndAlign),

    // Text in an editor
    {6000, New<TPXRichEditNewDocument>, 2096, irbRichEditNew, {ifRich}},
    {6001, New<TPXRichEditPromptToOpen>, 2017, irbRichEditOpen, {ifRich}},
    {6002, New<TPXRichEditSave>, 2018, irbRichEditSave, {ifRich}},
    {6003, New<TPXRichEditPromptToSave>, 2019, irbRichEditSave, {ifRich}},
    {6004, New<TPXRichEditPromptToPrint>, 2024, irbRichEditPrint, {ifRich}},
    {6005, New<TPXRichEditSelectFont>, 2000, irbRichEditFont, {ifRich}},
    Box(6006, PXMsg_Font, 126, irbRichEditFont),
    {6007, New<TPXRichEditFontSize>, 2004, irbRichEditFont},
    Else(Box(6008, PXMsg_FontColor, 26, irbRichEditFont), New<TPXRichEditSelectFontColor>, 2080),
    {6009, New<TPXRichEditBold>, 2001, irbRichEditFontStyle, {ifRich}},
    {6010, New<TPXRichEditItalic>, 2002, irbRichEditFontStyle, {ifRich}},
    {6011, New<TPXRichEditUnderline>, 2003, irbRichEditFontStyle, {ifRich}},
    DropDown(6012, PXMsg_Alignment, 2008, irbRichEditAlignment, {ifNarrow}),
    {6013, New<TPXRichEditAlignLeft>, 2005, irbRichEditAlignment, {ifRich}},
    {6014, New<TPXRichEditAlignRight>, 2006, irbRichEditAlignment, {ifRich}},
    {6015, New<TPXRichEditAlignCenter>, 2007, irbRichEditAlignment, {ifRich}},
    {6016, New<TPXRichEditAlignJustify>, 2008, irbRichEditAlignment, {ifRich}},
    {6017, New<TPXRichEditBullets>, 2009, irbRichEditBullets, {ifRich}},
    {6018, New<TPXRichEditNumbering>, 2010, irbRichEditBullets, {ifRich}},
    {6019, New<TPXRichEditSelectAll>, 2083, irbRichEditSelect},
    {6020, New<TPXRichEditCut>, 2011, irbRichEditClipboard},
    {6021, New<TPXRichEditCopy>, 2012, irbRichEditClipboard},
    {6022, New<TPXRichEditPaste>, 2013, irbRichEditClipboard},
    {6023, New<TPXRichEditPasteSpecial>, 2014, irbRichEditClipboard, {ifRich}},
    {6024, New<TPXRichEditRemoveFormatting>, 2048, irbRichEditOther},
    {6025, New<TPXRichEditDelete>, 2092, irbRichEditOther},
    {6026, New<TPXRichEditUndo>, 2015, irbRichEditUndo},
    {6027, New<TPXRichEditRedo>, 2016, irbRichEditUndo, {ifRich}},
    {6028, New<TPXRichEditFindDialog>, 2100, irbFindAndReplace},
    {6029, New<TPXRichEditFindNext>, 2101, irbFindAndReplace},
    {6030, New<TPXRichEditReplaceDialog>, 2102, irbFindAndReplace},
    {6031, New<TPXRichEditInsertLink>, 2056, irbObjects},
    {6032, New<TPXRichEditInsertImage>, 2104, irbObjects},
    {6033, New<TPXRichEditInsertObjectDialog>, 2103, irbObjects},
    {6034, New<TPXRichEditObjectPropertiesDialog>, 2032, irbObjects},
    {6035, New<TPXRichEditZoomFullSize>, 2026, irbRichEditView},
    {6036, New<TPXRichEditZoomOut>, 2028, irbRichEditView},
    {6037, New<TPXRichEditZoomIn>, 2027, irbRichEditView},
    {6038, New<TPXRichEditSpellChecking>, 2108, irbRichEditSpellChecking},
};

// The binary search compares numbers alone and works only while Catalogue is in ascending order;
// an entry put in the wrong place could make other numbers impossible to find. The result is a
// copy, so a layout can change it without touching the catalogue.
constexpr TEntry Find(int id) {
    const TEntry* entry = std::ranges::lower_bound(Catalogue, id, {}, &TEntry::ID);
    // The search gives the first entry whose number is not less than id, so the end must be ruled
    // out before the entry is read, and the comparison catches gaps. Looking for 1046 lands on
    // 1500 and fails the comparison; looking for 6039 gives the end. In a constant expression,
    // reaching the throw is a compile error, which is how a mistyped number in a layout is caught.
    return entry != std::end(Catalogue) && entry->ID == id ? *entry : throw "There is no such number";
}

// A place in a layout. Its values override those of the catalogue.
struct TPlace {
    // Not explicit, so that a ready-made entry such as Separator can stand between the numbers of
    // a layout without a lookup.
    constexpr TPlace(const TEntry& entry) : Entry(entry) {}
    // A bare number such as 1000 converts through this constructor with no facts, and {2025,
    // ifPlainText, ifLine} with two. The constraint accepts nothing but TFact values, so a command
    // or an icon in the braces can't be taken for a condition.
    template <std::same_as<TFact>... Fact>
    constexpr TPlace(int id, Fact... when) : Entry(Find(id)) {
        // Facts given here replace the condition of the catalogue and are not added to it. The
        // catalogue lists ifPlainText, ifLine and ifAngle for 2025, so {2025, ifPlainText, ifLine}
        // drops ifAngle. Without this test a bare 1011 would lose its ifPicture.
        if (sizeof...(when) > 0)
            Entry.When = {when...};
    }
    // Puts another command and icon under an existing number, while groups, kind, hint and width
    // still come from the catalogue. One number can thus stand twice in a layout for states that
    // exclude each other: in the view toolbar 1011 has its usual command under ifPicture and
    // TPixolanViewViewFullSize under ifPdf, and LayoutForView sets just one of these facts. The
    // condition is a required argument, because otherwise the second place would inherit that of
    // the first.
    constexpr TPlace(int id, TNewAction command, int icon, TFact when) : TPlace(id, when) {
        Entry.New = command;
        Entry.Icon = icon;
    }

    // A full copy of the catalogue entry with the overrides already applied.
    TEntry Entry;
};

// Count is deduced from the braced list, so a layout can grow or shrink without a size to
// maintain. The places are temporaries that end with the call, which is why their entries are
// copied into an array that is returned by value.
template <size_t Count>
constexpr std::array<TEntry, Count> Arranged(const TPlace (&places)[Count]) {
    std::array<TEntry, Count> entries;
    // The pointer to member acts as the function that is applied to each place, so just its entry
    // is kept.
    std::ranges::transform(places, entries.begin(), &TPlace::Entry);
    return entries;
}

// clang-format off
constexpr auto ViewToolbar = Arranged({
    1000, 1001, 1002, Separator,
    {2000, ifNoImageOpen}, {2001, ifNoImageSave}, {2002, ifNoImageSave}, Separator,
    1003, 1006, 1005, 1004, Separator,
    1007, Separator,
    1504, 1502, 1503, Separator,
    1008, 1009, 1010, 1011, {1011, New<TPixolanViewViewFullSize>, 2026, ifPdf}, 1510, 1509, Separator,
    1012, 1013, 1014, Separator,
    1015, 1016, 1500, 1017, 1019, 1018, Separator,
    1508, 1507, 1506, 1505, Separator,
    1020, 1021, 1022, 1023, 1024, 1025, 1026, Separator,
    {1027, ifWide}, {1029, ifWide}, {1030, ifWide}, {1032, ifWide}, {1033, ifWide}, 1031, Separator,
    1035, 1034, 1039, 1040, 1036, 1037, 1042, 1038, 1041, 1043, Separator,
    2003, 2004, 2005, 2006, 2007, 2008, 2009, 2010, 2011, Separator,
    2012, 2013, 2014, 2015, 2016, 2017, Separator,
    2025, 2026, 2027, 2028, Separator,
    2029, 2030, 2031, Separator,
    2032, 2034, 2033, Separator,
    2035, Separator,
    2040, 2036, 2037, 2038, 2039, 2045, 2046, 2041, 2042, 2043, 2044, 2047, Separator,
    2018, 2019, 2020, 2021, Separator,
    2023, 2024, 2022, Separator,
    2052, 2051, 2050, 2049, {2048, ifNarrow}, {2053, ifMultiSelect}, Separator,
    1044, 1045,
});

// Leaves out the boxes of the toolbar and the size buttons beside them. For documents, 1509
// creates TPixolanViewFitToWidth here, but TPixolanViewAutoFitToWidth in the toolbar.
// LayoutForView sets either ifTurnsView or ifTurnsPicture, so the rotations of the view and the
// picture commands 1020 and 1021 are alternatives. The layer commands 2000 to 2002 have no
// condition here, whereas the toolbar ties them to a missing picture group.
constexpr auto ViewMenu = Arranged({
    1000, 1001, 1002, Separator,
    2000, 2001, 2002, Separator,
    1003, 1006, 1005, 1004, Separator,
    1009, 1010, 1011, {1011, New<TPixolanViewZoomFullSize>, 2096, ifPdf},
    {1509, New<TPixolanViewFitToWidth>, 2107, ifPdf}, Separator,
    1012, 1013, 1014, Separator,
    1015, 1016, 1501, 1017, 1019, 1018, Separator,
    1511, {1513, New<TPXPdfViewerRotateView270>, -1, ifTurnsView}, 1512, 1513, {1020, ifTurnsPicture},
    {1021, ifTurnsPicture}, 1022, 1023, 1024, 1025, 1505, 1026, Separator,
    1032, 1033, 1027, 1028, 1029, 1030, Separator,
    1035, 1036, 1037, 1042, 1038, 1041, 1043, Separator,
    2003, 2004, 2005, 2006, 2007, 2008, 2009, Separator,
    2010, 2011, Separator,
    2012, 2016, Separator,
    {2025, ifPlainText, ifLine}, Separator,
    2029, 2030, 2031, Separator,
    2032, 2034, 2033, Separator,
    2040, 2036, 2037, 2038, 2039, 2045, 2046, 2041, 2042, 2043, 2044, 2047, Separator,
    2018, 2019, 2021, 2020, Separator,
    2023, 2024, 2022, Separator,
    2048, 2053, Separator,
    1044, 1045, LastCustomItems, Separator,
    1007,
});

// Holds both forms of the alignment commands: the drop-down 6012 has ifNarrow from the catalogue,
// and the four separate buttons get ifWide here. That override replaces their ifRich, so in this
// toolbar the width is their whole condition. Numbers don't dictate the order on screen: 6015,
// which centers, stands between left and right.
constexpr auto EditorToolbar = Arranged({
    6000, 6001, 6002, 6003, 6004, Separator,
    6005, 6006, 6007, 6008, Separator,
    6009, 6010, 6011, 6012, Separator,
    {6013, ifWide}, {6015, ifWide}, {6014, ifWide}, {6016, ifWide}, Separator,
    6017, 6018, Separator,
    6031, 6032, 6033, 6034, Separator,
    6019, Separator,
    6020, 6021, 6022, 6023, 6024, 6025, Separator,
    6026, 6027, 6028, 6029, 6030, 6037, 6036, 6035, 6038,
});

// Serves rich and plain editors alike, since BuildRichEditPopupMenu passes the same list for both
// and sets ifRich for rich ones. Entries such as 6020 to 6022 have no condition and so don't
// depend on the kind of editor. The catalogue gives 6008 no condition either, so ifRich has to be
// stated here to tie the font color to rich text.
constexpr auto EditorMenu = Arranged({
    6026, 6027, Separator,
    6020, 6021, 6022, 6023, 6025, 6024, Separator,
    6000, Separator,
    6001, 6002, 6003, Separator,
    6004, Separator,
    6009, 6010, 6011, 6005, {6008, ifRich}, Separator,
    6013, 6014, 6015, 6016, Separator,
    6017, 6018, 6031, 6032, 6033, 6034, Separator,
    6019, Separator,
    6028, 6029, 6030,
});
// clang-format on

}

// The span refers to an array that lives as long as the program, so it can be kept without
// copying. Alternatives stand side by side in it, such as 1031 under ifNarrow next to 1027, 1029,
// 1030, 1032 and 1033 under ifWide. The layer commands 2000 to 2002 wait for ifNoImageOpen or
// ifNoImageSave, which LayoutForView sets when the matching picture group is absent.
std::span<const TEntry> ViewToolbarEntries() {
    return ViewToolbar;
}

// Numbers can repeat in this list: 1011 stands under ifPicture and ifPdf, and 1513 stands twice
// under ifTurnsView, for 270 and for 90 degrees. A search by number alone may therefore find the
// wrong command.
std::span<const TEntry> ViewMenuEntries() {
    return ViewMenu;
}

std::span<const TEntry> EditorToolbarEntries() {
    return EditorToolbar;
}

std::span<const TEntry> EditorMenuEntries() {
    return EditorMenu;
}

}
