// Enumerations and small records of the layers.
#pragma once

#include <cstdint>
#include <span>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXLayer;

// clang-format off

enum TPXLayerKind : uint8_t {
    pxlkImage, pxlkShape, pxlkLine, pxlkPolyline, pxlkText, pxlkAngle
};

// What doesn't grow with the zoom.
enum TPXScaleLockingItem : uint8_t { pxslBorder, pxslFont, pxslSize };
using TPXScaleLocking = TSet<TPXScaleLockingItem, uint8_t>;

enum TPXLayerFeatures : uint8_t {
    pxlfBorder, pxlfFill, pxlfGradient, pxlfRotation, pxlfMoveRotationCenter, pxlfTextEditing,
    pxlfPointEditing, pxlfShape, pxlfAspectRatio, pxlfFont
};

enum TPXTextAdjustment : uint8_t {
    pxtaSetFontSize, pxtaAdjustFontSize, pxtaPromptForFont, pxtaSetAlignment, pxtaSetLayout, pxtaToggleStyle,
    pxtaPromptForColor, pxtaPromptForFontSize, pxtaRemoveFormatting
};

// No measuring, the measure as a hint, the measure as the layer's own label.
enum TPXRulerMode : uint8_t { pxrmNone, pxrmHintOnly, pxrmLabel };
enum TPXRulerAspect : uint8_t { pxrDefault, pxrLength, pxrArea };

// 0 to 1000 across the layer's box, client pixels of the view, pixels of the picture.
enum TPXPointBase : uint8_t { pxpbRange, pxpbClientArea, pxpbBitmap };

// What turns when a text layer is rotated.
enum TPXTextRotateMode : uint8_t { pxrmTextOnly, pxrmShapeOnly, pxrmBoth };

enum TPXLayerOption : uint8_t {
    loAllowMultiSelect, loAutoSelectMask, loAutoUndoChangesByUser, loAutoUndoChangesByCode,
    loAutoPromptForImage, loAutoFixBorders, loAutoFixRotation, loDynamicCanvas, loKeyboardShortcuts,
    loDisableTextEditOnDblClick, loPreventOutOfBounds, loPropsOnDblClick, loResizeOnRotate, loDragSelection,
    loProtectBackground, loSwapBackgroundProps, loAutoTextEditing, loStampMode, loShowRichTextToolbar,
    loAllowReturnsInRichText, loAllowReturnsInPlainText, loShowRotationGrip, loCtrlClickToCopy,
    loPreventLayerDelete, loSnapToPos, loEdgeSmoothing, loPreventDeselection, loScaleMultipleLayersAsGroup,
    loAutoMergeNewLayers, loCtrlKeyToMultiSelect
};
using TPXLayerOptions = TSet<TPXLayerOption, uint32_t>;

// What the user is doing with the mouse.
enum TPXInteractionState : uint8_t {
    pxisNone, pxisResizingSelection, pxisMovingSelection, pxisSelectingRect, pxisSelectingPolygon,
    pxisSelectingEllipse, pxisMovingLayer, pxisMovingLayerCenter, pxisRotatingLayer, pxisResizingLayer,
    pxisMeasuring, pxisCreatingLayer, pxisEditingLineLayer, pxisCreatingLineLayer, pxisBrushPainting,
    pxisRetouching, pxisCloning, pxisCropping, pxisTransforming, pxisRotatingImage
};

// clang-format on

// Where a layer was drawn last, and the part of its rendering that went there.
struct TPXDrawingInfo {
    int32_t XDst = 0, YDst = 0, WidthDst = 0, HeightDst = 0;
    int32_t XSrc = 0, YSrc = 0, WidthSrc = 0, HeightSrc = 0;

    TPXRectangle Dst() const { return {XDst, YDst, WidthDst, HeightDst}; }
    TPXRectangle Src() const { return {XSrc, YSrc, WidthSrc, HeightSrc}; }
    friend bool operator==(const TPXDrawingInfo&, const TPXDrawingInfo&) = default;
};

// A figure as points. Markers (foundation/geometry/geometry.h) separate its sub-paths.
struct TPXLayerOutline {
    TPXDPointArray Points;
    TPXPointFormatArray Formats; // one for each point of a complex path, else none
    bool Closed = false;
};

// What a rendering is for.
enum TPXLayerRenderMode : uint8_t {
    pxlrPaint,        // the view
    pxlrCopy,         // a bitmap of the caller
    pxlrMeasureText,  // the size that a text needs; draws nothing
    pxlrGeometryOnly, // points and rectangles; draws nothing
};

// How the view wants a layer painted into its back buffer.
struct TPXLayerPainting {
    // The view's tables from screen to picture columns and rows, for a layer that covers the picture.
    std::span<const int> XLUT;
    std::span<const int> YLUT;
    const TRect* UpdRect = nullptr; // paint only there; null for everywhere
    // Where the picture lies on the screen, and the part of it that is seen.
    TPXDrawingInfo Picture;
    bool FastDrawing = false;
    bool EnableAlpha = true;
    bool SolidBackground = false;
    TResampleFilter Filter = rfNone;     // for the zoom
    TResampleFilter SizeFilter = rfNone; // for pictures that have another size in the document
    TPXAntialiasMode RotationFilter = pxrNone;
    bool ResizingLayer = false;
    TPXLayer* Mask = nullptr; // the layer is seen through it
    int OutsideAlpha = 255;   // the largest alpha of what lies outside the picture
};

}
