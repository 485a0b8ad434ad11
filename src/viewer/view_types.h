// Enumerations and small records of the views.
#pragma once

#include <cstdint>
#include <functional>

#include <QString>

#include "foundation/pxxDefs.h"
#include "layers/model/layer_types.h"
#include "platform/controls/control_types.h"
#include "platform/controls/input.h"
#include "platform/graphics/graphics.h"

namespace pixolan {

// Declarations are enough, as the callbacks below take views and controls by reference only.
class TPXBitmap;
class TPXView;
class TCustomControl;
class TPixolanView;
class TCanvas;

// clang-format off

// The base of all views

enum TPXChangeType : uint8_t {
    pxctGeneral, pxctDestroying, pxctImageChange, pxctLayerSelection, pxctFolderMView, pxctDocChange,
    pxctPageChange, pxctSelection, pxctView, pxctMouseClickPos
};

// The source of an image change: another picture has come, processing or something else has changed the pixels,
// layers have changed and all pixels are as they were, or a step was undone or redone.
enum TPXImageChange : uint8_t { pxicReplaced, pxicProcessed, pxicPixels, pxicLayers, pxicUndone };

enum TPXDlgType : uint8_t {
    pxfIOPreview, pxfPrintPreview, pxfMaxiPrintPreview, pxfMultiPrintPreview, pxfMultiSavePreview,
    pxfAcquireSource, pxfLayerProperties, pxfBrushProperties, pxfProcPreview
};

enum TPXWallpaperStyle : uint8_t { pxwoNormal, pxwoStretch, pxwoTile };

enum TPXDrawDebugInfo : uint8_t { diNever, diDesignTime, diUnderDebugger, diAlways };

// pxmwNone is 0 and also the default of TPXMouseWheelParams::Action.
enum TPXMouseWheelParamsAction : uint8_t { pxmwNone, pxmwZoom, pxmwVScroll, pxmwNavigate, pxmwZoomView };
enum TPXMouseWheelParamsVariation : uint8_t { pxmwAbsolute, pxmwPercentage };
enum TPXMouseWheelParamsZoomPosition : uint8_t { pxmwCenter, pxmwMouse };

enum TPXScrollCommand : uint8_t {
    pxscPosition, pxscBottom, pxscEndScroll, pxscLineDown, pxscLineUp, pxscPageDown, pxscPageUp, pxscTop
};

// Layout

enum TPXFitMode : uint8_t { pxfmBoth, pxfmWidth, pxfmHeight };

// The second argument of TSet is the type that holds the bits. These 3 options leave 5 of the 8
// bits free.
enum TPXDisplayOption : uint8_t {
    pxdoDisableAutoFitWhenZoom, pxdoMaintainAROnZoomSelect, pxdoPaintWhenOffScreen
};
using TPXDisplayOptions = TSet<TPXDisplayOption, uint8_t>;

enum TPXSmoothTask : uint8_t { pxstScroll, pxstZoom };

// Painting

enum TPXSoftCropMode : uint8_t { pxsfNone, pxsfAlphaBlend, pxsfGrid, pxsfAdd };

enum TPXGridKind : uint8_t {
    pxdgNone, pxdgPixelGrid, pxdgGuideLines, pxdgRulerGuides, pxdgSnapPoints, pxdgAuto
};

enum TPXCursorShape : uint8_t { pxcsDefault, pxcsCircle, pxcsRectangle, pxcsRoundRect, pxcsCustom };

// pxNone is 0, so a grip that is initialized with {} is none. The corners run clockwise from the
// top left, but the sides come as left, right, top, bottom. Arithmetic that walks around the frame
// works for the corners only.
enum TPXGrip : uint8_t {
    pxNone, pxTopLeft, pxTopRight, pxBottomRight, pxBottomLeft, pxLeftSide, pxRightSide, pxTopSide,
    pxBottomSide, pxRotationCenter, pxRotate
};

// Layers

enum TPXLayersFastDrawing : uint8_t { pxfNormal, pxfFast, pxfDelayed };

enum TPXLayersResizeAspectRatio : uint8_t {
    pxarDisabled, pxarALTKey, pxarAlways, pxarAlwaysOnCornerGrip, pxarLayerDefaultOnCornerGrip
};

enum TPXAutoClosePolylines : uint8_t { pxcmDisabled, pxcmOnNearFinish, pxcmAlways };

enum TPXLayerEvent : uint8_t {
    pxlSelected, pxlMoved, pxlResized, pxlMoving, pxlResizing, pxlRotating, pxlRotated, pxlBeginResizing,
    pxlBeginRotating, pxlBeginMoving, pxlDeselected, pxlEdited, pxlBeginCreating, pxlCreating, pxlCreated,
    pxlAction, pxlLeftClicked, pxlRightClicked, pxlDblClicked, pxlMouseOver, pxlEditedPoints, pxlAddedPoint,
    pxlMovedPoint, pxlArranged, pxlBeforeRemove, pxlRemoved, pxlEditedProps, pxlTextEditorClick,
    pxlTextEditorChange, pxlNewLayer, pxlMerged, pxlGrouped
};

enum TPXAlignLayers : uint8_t {
    ilaAlignToLeft, ilaAlignToRight, ilaAlignToTop, ilaAlignToBottom, ilaAlignToHorizontalCenter,
    ilaAlignToVerticalCenter, ilaAlignLeftEdges, ilaAlignRightEdges, ilaAlignTopEdges, ilaAlignBottomEdges,
    ilaAlignHorizontalCenters, ilaAlignVerticalCenters, ilaMatchWidth, ilaMatchHeight
};

// Selections

enum TPXSelOp : uint8_t { pxspReplace, pxspAdd, pxspSubtract };

// The coordinates that the selection methods take: client pixels, or pixels of the bitmap.
enum TPXSelectionBase : uint8_t { pxsbClientArea, pxsbBitmap };

// With 18 options a 16-bit set would be too small, hence uint32_t below.
enum TPXSelectionOption : uint8_t {
    pxsoAnimated, pxsoSizeable, pxsoMoveable, pxsoFilled, pxsoCutBorders, pxsoMarkOuter, pxsoCanScroll,
    pxsoSelectTranspLayers, pxsoRightButtonSelectLayers, pxsoRightButtonTerminatePolySelect,
    pxsoDisableOneClickDeselect, pxsoDisableNewSelection, pxsoShowCenter, pxsoAutoTerminatePolySelect,
    pxsoAllowMoveByKeyboard, pxsoCircleSizeable, pxsoPolygonSizeable, pxsoSelectOnlyImageLayers
};
using TPXSelectionOptions = TSet<TPXSelectionOption, uint32_t>;

enum TPXMagicWandMode : uint8_t {
    pxwInclusive, // the region of similar colours, with everything that it surrounds
    pxwExclusive, // the region without what it surrounds
    pxwGlobal,    // similar colours everywhere
};
// pxcSubject is 0 and the default of TPXChromaKeyOptions::Mode.
enum TPXChromaKeySelectionMode : uint8_t { pxcSubject, pxcBackground };
enum TPXRSOptions : uint8_t { pxrsNone, pxrsMoveToAdapt, pxrsSyncLayers };

// Mouse and keys

enum TPXMouseInteractItem : uint8_t {
    // The 32 items take the values 0 to 31, and the 64-bit set leaves as many bits free.
    // EnableTools turns the items for tools, fills and measuring into tools that are on or off.
    // Their order here has no bearing on which of them wins; EnableTools and SetUp decide that.
    miZoom, miScroll, miMovingScroll, miSelect, miSelectPolygon, miSelectCircle, miSelectZoom,
    miSelectMagicWand, miSelectLasso, miSelectChromaKey, miCropTool, miBrushTool, miCloneTool, miRotateTool,
    miColorFill, miAlphaFill, miMeasureLength, miMeasureRect, miMeasureEllipse, miMeasurePath, miMeasureAngle,
    miColorPicker, miRetouchTool, miSmoothZoom, miAdjustBlackWhite, miPdfSelectText, miPdfSelectRgn,
    miDblClickZoom, miTransformTool, miPdfSelectObject, miPdfSelectAnnotation, miSpaceBarToScroll
};
using TPXMouseInteract = TSet<TPXMouseInteractItem, uint64_t>;

// EnableTools hands the items to two tools. The mlCreate items go to the one that creates layers,
// and the mlClickCreate items, mlDrawCreatePolylineLayers and mlEditLayerPoints go to the one for
// points. There are 14 items, so the 16-bit set has room for two more.
enum TPXMouseInteractLayerItem : uint8_t {
    mlMoveLayers, mlResizeLayers, mlRotateLayers, mlCreateImageLayers, mlCreateShapeLayers, mlCreateLineLayers,
    mlCreatePolylineLayers, mlCreateAngleLayers, mlCreateTextLayers, mlClickCreateLineLayers,
    mlClickCreatePolylineLayers, mlDrawCreatePolylineLayers, mlClickCreateAngleLayers, mlEditLayerPoints
};
using TPXMouseInteractLayers = TSet<TPXMouseInteractLayerItem, uint16_t>;

// 6 items in 8 bits: a set with more than two new ones needs a wider type.
enum TPXVKeyInteractItem : uint8_t {
    vkiScrollView, vkiMoveSelection, vkiInteractiveTools, vkiLayerEditing, vkiPdfViewer, vkiMiscellaneous
};
using TPXVKeyInteract = TSet<TPXVKeyInteractItem, uint8_t>;

// The order matters, as IsHeldFor finds the key by comparing positions: what comes before
// pxssShift_AddToSel is Ctrl, what comes before pxssAlt_Curve is Shift, and the rest is Alt. A new
// item must go inside the group of its key, and those two must stay the first of theirs. A Shift
// item placed before pxssShift_AddToSel would react to Ctrl. The 13 items leave three bits of the
// set free.
enum TPXShiftLockItem : uint8_t {
    pxssCtrl_SubFromSel, pxssCtrl_KeySizing, pxssCtrl_DelPoint, pxssShift_AddToSel, pxssShift_AddLyrSel,
    pxssShift_FastMove, pxssShift_RotateLock, pxssShift_LineLock, pxssShift_CircularCurve,
    pxssShift_MoveSnapping, pxssAlt_Curve, pxssAlt_MaintainAR, pxssAlt_InvertWheel
};
using TPXShiftLock = TSet<TPXShiftLockItem, uint16_t>;

enum TPXPointerEventType : uint8_t { pxpeDown, pxpeMove, pxpeUp, pxpeHover, pxpeOther };

// 11 flags, which is why the set below has 16 bits and not 8.
enum TPXPointerFlag : uint8_t {
    ptrNew, ptrInRange, ptrContact, ptrPrimaryAction, ptrSecondaryAction, ptrThirdButton, ptrFourthButton,
    ptrFifthButton, ptrPrimaryPointer, ptrConfident, ptrCanceled
};
using TPXPointerFlags = TSet<TPXPointerFlag, uint16_t>;

// What a tool reports to the view's user. The groups mostly follow one tool each. The transform
// tool shows the pattern: pxiTransformCreating comes with each move while the frame is drawn,
// pxiTransforming after each warp, and then pxiTransformEnacted or pxiTransformCanceled when the
// frame is given up.
enum TPXUserInteractionEvent : uint8_t {
    pxiCropCreating, pxiCropSizing, pxiCropMoving, pxiCropRotating, pxiCropEnacted, pxiCropCanceled,
    pxiPaintStart, pxiPainting, pxiPaintEnd, pxiPaintCanceled,
    pxiCloneStart, pxiCloning, pxiCloneEnd, pxiCloneCanceled,
    pxiRetouchStart, pxiRetouching, pxiRetouchEnd, pxiRetouchCanceled,
    pxiRotateStart, pxiRotating, pxiRotateEnd, pxiFlipped, pxiRotateCanceled,
    pxiLayerCreateStart, pxiLayerCreating, pxiLayerCreateEnacted, pxiLayerCreateCanceled,
    pxiLayerPointsStart, pxiLayerPointAdded, pxiLayerPointMoving, pxiLayerPointRemoved, pxiLayerPointsCreated,
    pxiLayerPointsEdited, pxiLayerPointsCanceled,
    pxiMeasuringLength, pxiMeasuringArea,
    pxiColorFill, pxiAlphaFill, pxiColorPickerHover, pxiColorPickerClick,
    pxiPdfAction, pxiPdfDocChanged, pxiPdfPageChanged, pxiPdfFormChanged, pxiPdfFieldChanged, pxiPdfDocLoaded,
    pxiPdfPageLoaded, pxiPdfError, pxiPdfViewChanged, pxiPdfSelChanged, pxiPdfClickedLink,
    pxiPdfClickedPageLink, pxiPdfFieldEnter, pxiPdfFieldLeave, pxiPdfHoverText, pxiPdfHoverLink,
    pxiPdfHoverPageLink, pxiPdfHoverField, pxiPdfHoverOther, pxiPdfPrintPage, pxiPdfPrintEnd,
    pxiPDFObjectSelected, pxiPDFObjectMoved, pxiPDFObjectSized, pxiPDFObjectAdded, pxiPDFObjectRemoved,
    pxiPDFAnnotationSelected, pxiPDFAnnotationMoved, pxiPDFAnnotationSized, pxiPDFAnnotationRemoved,
    // These four have the values 70 to 73.
    pxiTransformCreating, pxiTransforming, pxiTransformEnacted, pxiTransformCanceled
};
// Counting starts at 0, so there are 74 events. The check fails if one is added or removed before
// the last, which would shift the numbers after it. It doesn't notice two events that change
// places, nor one that is added at the end.
static_assert(pxiTransformCanceled == 73);

// Runs in the same order as the five miMeasure items, but those begin at 16 and these at 0, so a
// cast from one to the other gives a wrong value.
enum TPXMeasureType : uint8_t { pxmLength, pxmRectArea, pxmEllipseArea, pxmPath, pxmAngle };

// The settings that get the colour which the user picks.
enum TPXColorSelectAction : uint8_t {
    // 7 settings in 8 bits, so the set has room for one more.
    pxccBackground, pxccChromaKeyColor, pxccBrushColor, pxccFillColor, pxccRotateBackground, pxccLayerBorder,
    pxccLayerFill
};
using TPXColorSelectActions = TSet<TPXColorSelectAction, uint8_t>;

// Menus, toolbars, buttons, rulers

enum TPXViewMode : uint8_t {
    // Again 7 items in 8 bits. A ninth mode would need a wider set.
    pxvViewing, pxvEditing, pxvLayerEditing, pxvSelection, pxvLayerSelection, pxvPdfViewing, pxvPdfEditing
};
using TPXViewModes = TSet<TPXViewMode, uint8_t>;

// TPixolanView::SetShowButtons takes a set of these, and the empty set switches the button tool
// off.
enum TPXVButton : uint8_t { pxbtPrevious, pxbtNext, pxbtMultiZoom, pxbtZoomIn, pxbtZoomOut };
using TPXVButtons = TSet<TPXVButton, uint8_t>;

// A set can name both rulers at once, while the ruler events below carry a single direction.
enum TRulerDir : uint8_t { rdHorizontal, rdVertical };
using TRulerDirs = TSet<TRulerDir, uint8_t>;

// 5 options, so three bits of the set are free.
enum TPXNavigatorOption : uint8_t {
    pxnoMouseWheelZoom, pxnoMarkOuter, pxnoDontAssignNavBitmap, pxnoDontPaintSrcBitmap,
    pxnoDontRefreshSrcIfNavNotFocused
};
using TPXNavigatorOptions = TSet<TPXNavigatorOption, uint8_t>;

// clang-format on

// `handled` starts true; a handler that clears it leaves the click to the button.
using TPXVButtonClickEvent =
    std::function<void(TPixolanView&, TPXVButton, TMouseButton, TShiftState, bool& handled)>;
using TPXVButtonStateEvent = std::function<void(TPixolanView&, TPXVButton, bool& visible, bool& enabled)>;

// The sender is the control that owns the ruler. Positions are in the ruler's units.
using TRulerGripPosChangeEvent = std::function<void(TCustomControl&, TRulerDir, int grip, double newPos)>;
using TRulerGripClickEvent = std::function<void(TCustomControl&, TRulerDir, int grip, double gripPos)>;
using TRulerClickEvent = std::function<void(TCustomControl&, TRulerDir, double pos)>;
using TRulerGetTextEvent = std::function<void(TCustomControl&, TRulerDir, double value, QString& text)>;

// Both steps use -1 for a default that isn't a number of pixels, so code that reads them must test
// for it before it scrolls.
struct TPXScrollBarParams {
    int LineStep = -1; // in picture pixels; -1: one
    int PageStep = -1; // -1: the view area
    bool Tracking = true;
};

struct TPXMouseWheelParams {
    bool InvertDirection = false;
    TPXMouseWheelParamsAction Action = pxmwNone;
    TPXMouseWheelParamsVariation Variation = pxmwPercentage;
    int Value = 8;
    TPXMouseWheelParamsZoomPosition ZoomPosition = pxmwCenter;

    // Compares all members, so a new setting is included without a change here.
    friend bool operator==(const TPXMouseWheelParams&, const TPXMouseWheelParams&) = default;
};

// How selection grips and layer grips look. `Size` is half the side or the radius.
struct TPXGripStyle {
    // GripRectAround takes this as its half size. As the last column and row belong to the grip, 5
    // gives 11 pixels across.
    int Size = 5;
    TColor Color = clBlack;
    TColor FillColor = 0x9DF5FF;
    TBrushStyle BrushStyle = bsSolid;
    TPXShape Shape = pxsEllipse;
    TPXShape AltGripShape = pxsEllipse;

    // Defaulted, so a member added later takes part in the comparison by itself, provided its own
    // type can be compared.
    friend bool operator==(const TPXGripStyle&, const TPXGripStyle&) = default;
};

struct TPXChromaKeyOptions {
    TPXChromaKeySelectionMode Mode = pxcSubject;
    // clNone is a marker and no colour to compare pixels with, so it has to be tested for before
    // the key is used.
    TColor KeyColor = clNone; // clNone: found in the picture
    double Tolerance = 0.21;
    int Saturation = 30;
};

}
