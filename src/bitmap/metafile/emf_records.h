// The records of the 32-bit kind of metafile. Each begins with a TEmfFrame, and the other structs follow it.
// Offsets in a record are relative to the frame.
#pragma once

#include "bitmap/metafile/metafile_fonts.h"
#include "bitmap/metafile/metafile_record.h"

namespace pixolan {

inline constexpr uint32_t EmfSignature = 0x464D4520; // " EMF"

enum TEmfRecord : uint32_t {
    emfHeader = 1,
    emfPolyBezier = 2,
    emfPolygon,
    emfPolyline,
    emfPolyBezierTo,
    emfPolylineTo,
    emfPolyPolyline,
    emfPolyPolygon,
    emfSetWindowExt,
    emfSetWindowOrg,
    emfSetViewportExt,
    emfSetViewportOrg,
    emfEnd = 14,
    emfSetPixel,
    emfSetMapMode = 17,
    emfSetBkMode,
    emfSetPolyFillMode,
    emfSetROP2,
    emfSetTextAlign = 22,
    emfSetTextColor = 24,
    emfSetBkColor,
    emfOffsetClip,
    emfMoveTo,
    emfExcludeClipRect = 29,
    emfIntersectClipRect,
    emfScaleViewportExt,
    emfScaleWindowExt,
    emfSaveDC,
    emfRestoreDC,
    emfSetWorldTransform,
    emfModifyWorldTransform,
    emfSelectObject,
    emfCreatePen,
    emfCreateBrush,
    emfDeleteObject,
    emfAngleArc,
    emfEllipse,
    emfRectangle,
    emfRoundRect,
    emfArc,
    emfChord,
    emfPie,
    emfCreatePalette = 49,
    emfFloodFill = 53,
    emfLineTo,
    emfArcTo,
    emfPolyDraw,
    emfSetArcDirection,
    emfBeginPath = 59,
    emfEndPath,
    emfCloseFigure,
    emfFillPath,
    emfStrokeAndFillPath,
    emfStrokePath,
    emfSelectClipPath = 67,
    emfAbortPath,
    emfComment = 70,
    emfFillRegion,
    emfFrameRegion,
    emfInvertRegion,
    emfPaintRegion,
    emfSelectClipRegion,
    emfBitBlt,
    emfStretchBlt,
    emfMaskBlt,
    emfParallelogramBlt,
    emfSetDIBitsToDevice,
    emfStretchDIBits,
    emfCreateFont,
    emfExtTextOutA,
    emfExtTextOutW,
    emfPolyBezier16,
    emfPolygon16,
    emfPolyline16,
    emfPolyBezierTo16,
    emfPolylineTo16,
    emfPolyPolyline16,
    emfPolyPolygon16,
    emfPolyDraw16,
    emfCreateMonoBrush,
    emfCreateDIBPatternBrush,
    emfExtCreatePen,
    emfPolyTextOutA,
    emfPolyTextOutW,
    emfSmallTextOut = 108,
    emfAlphaBlend = 114,
    emfTransparentBlt = 116,
    emfGradientFill = 118
};

using TEmfPoint = TStoredPoint<int32_t>;
using TEmfRect = TStoredRect<int32_t>;

struct TEmfFrame {
    uint32_t Type, Size;
};

struct TEmfHeader {
    TEmfRect Bounds;
    TEmfRect Frame; // hundredths of a millimetre
    uint32_t Signature, Version, Bytes, Records, Handles, DescriptionLength, DescriptionOffset, PaletteSize;
    TEmfPoint DevicePixels, DeviceMillimeters;
};
static_assert(sizeof(TEmfHeader) == 80);

// A comment with the signature "EMF+" holds records that begin with this.
struct TEmfPlusFrame {
    uint16_t Type, Flags;
    uint32_t Size;
};

// State and objects

struct TEmfMatrix {
    float M11, M12, M21, M22, Dx, Dy;
};

struct TEmfScale {
    int32_t NumeratorX, DenominatorX, NumeratorY, DenominatorY;
};

struct TEmfDibPlace {
    uint32_t HeaderOffset, HeaderSize, PixelsOffset, PixelsSize;
};

struct TEmfPen {
    uint32_t Index, Style;
    TEmfPoint Width; // only X counts
    uint32_t Color;
};

struct TEmfExtendedPen { // the lengths of its own dashes follow
    uint32_t Index;
    TEmfDibPlace Pattern;
    uint32_t Style, Width, BrushStyle, Color, Hatch, DashCount;
};

struct TEmfBrush {
    uint32_t Index, Style, Color, Hatch;
};

struct TEmfPatternBrush {
    uint32_t Index, Usage;
    TEmfDibPlace Pattern;
};

struct TEmfFont {
    uint32_t Index;
    int32_t Height, Width, Escapement, Orientation, Weight;
    TStoredFontFlags Flags;
    char16_t Face[32];
};

struct TEmfRegionHeader { // the rectangles follow
    uint32_t Size, Type, Count, RectanglesSize;
    TEmfRect Bounds;
};

struct TEmfClipRegion { // a region follows, unless its size is 0
    uint32_t RegionSize;
    int32_t Mode;
};

struct TEmfDrawnRegion { // a brush and a thickness follow where the record has them, then the region
    TEmfRect Bounds;
    uint32_t RegionSize;
};

// Figures

struct TEmfPoints {
    TEmfRect Bounds;
    uint32_t Count;
};

struct TEmfRoundRect {
    TEmfRect Box;
    TEmfPoint Corner;
};

struct TEmfArc {
    TEmfRect Box;
    TEmfPoint Start, End;
};

struct TEmfAngleArc {
    TEmfPoint Center;
    uint32_t Radius;
    float Start, Sweep;
};

struct TEmfPixel {
    TEmfPoint Position;
    uint32_t Color;
};

struct TEmfGradient { // the vertices follow, then their numbers for each figure
    TEmfRect Bounds;
    uint32_t VertexCount, FigureCount, Mode;
};

struct TEmfVertex {
    TEmfPoint Position;
    uint16_t Red, Green, Blue, Alpha;
};

// Text

enum TEmfTextOption : uint32_t {
    etoOpaque = 0x2,
    etoClipped = 0x4,
    etoGlyphNumbers = 0x10,
    etoNoRect = 0x100,
    etoSmallCharacters = 0x200,
    etoVerticalAdvances = 0x2000
};

struct TEmfTextScale {
    TEmfRect Bounds;
    uint32_t GraphicsMode;
    float ScaleX, ScaleY;
};

struct TEmfText { // a rectangle follows, unless etoNoRect is set, and then the offset of the advances
    TEmfPoint Position;
    uint32_t Length, TextOffset, Options;
};

struct TEmfSmallText { // a rectangle follows, unless etoNoRect is set, and then the text
    TEmfPoint Position;
    uint32_t Length, Options, GraphicsMode;
    float ScaleX, ScaleY;
};

// Pictures

struct TEmfBlit { // the source's extent follows in records that can stretch
    TEmfRect Bounds;
    TEmfPoint Target, TargetExtent;
    uint32_t Operation; // or the blending, or the transparent colour
    TEmfPoint Source;
    TEmfMatrix SourceMatrix;
    uint32_t SourceBackColor, Usage;
    TEmfDibPlace Picture;
};
static_assert(sizeof(TEmfBlit) == 92);

struct TEmfBlitMask {
    TEmfPoint Origin;
    uint32_t Usage;
    TEmfDibPlace Picture;
};

struct TEmfDibBlit {
    TEmfRect Bounds;
    TEmfPoint Target, Source, SourceExtent;
    TEmfDibPlace Picture;
    uint32_t Usage;
};

struct TEmfDibStretch {
    TEmfDibBlit Blit;
    uint32_t Operation;
    TEmfPoint TargetExtent;
};

}
