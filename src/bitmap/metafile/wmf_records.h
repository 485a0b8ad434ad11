// The records of the 16-bit kind of metafile. They list the parameters of the drawing calls from the last to
// the first.
#pragma once

#include "bitmap/metafile/metafile_fonts.h"
#include "bitmap/metafile/metafile_record.h"

namespace pixolan {

inline constexpr uint32_t WmfPlaceableKey = 0x9AC6CDD7;

enum TWmfRecord : uint16_t {
    wmfEnd = 0x0000,
    wmfSaveDC = 0x001E,
    wmfCreatePalette = 0x00F7,
    wmfSetBkMode = 0x0102,
    wmfSetROP2 = 0x0104,
    wmfSetPolyFillMode = 0x0106,
    wmfRestoreDC = 0x0127,
    wmfInvertRegion = 0x012A,
    wmfPaintRegion = 0x012B,
    wmfSelectClipRegion = 0x012C,
    wmfSelectObject = 0x012D,
    wmfSetTextAlign = 0x012E,
    wmfDibCreatePatternBrush = 0x0142,
    wmfDeleteObject = 0x01F0,
    wmfCreatePatternBrush = 0x01F9,
    wmfSetBkColor = 0x0201,
    wmfSetTextColor = 0x0209,
    wmfSetWindowOrg = 0x020B,
    wmfSetWindowExt = 0x020C,
    wmfOffsetWindowOrg = 0x020F,
    wmfLineTo = 0x0213,
    wmfMoveTo = 0x0214,
    wmfOffsetClip = 0x0220,
    wmfFillRegion = 0x0228,
    wmfCreatePen = 0x02FA,
    wmfCreateFont = 0x02FB,
    wmfCreateBrush = 0x02FC,
    wmfPolygon = 0x0324,
    wmfPolyline = 0x0325,
    wmfScaleWindowExt = 0x0410,
    wmfExcludeClipRect = 0x0415,
    wmfIntersectClipRect = 0x0416,
    wmfEllipse = 0x0418,
    wmfFloodFill = 0x0419,
    wmfRectangle = 0x041B,
    wmfSetPixel = 0x041F,
    wmfFrameRegion = 0x0429,
    wmfTextOut = 0x0521,
    wmfPolyPolygon = 0x0538,
    wmfExtFloodFill = 0x0548,
    wmfRoundRect = 0x061C,
    wmfPatBlt = 0x061D,
    wmfEscape = 0x0626,
    wmfCreateRegion = 0x06FF,
    wmfArc = 0x0817,
    wmfPie = 0x081A,
    wmfChord = 0x0830,
    wmfBitBlt = 0x0922,
    wmfDibBitBlt = 0x0940,
    wmfExtTextOut = 0x0A32,
    wmfStretchBlt = 0x0B23,
    wmfDibStretchBlt = 0x0B41,
    wmfSetDibToDevice = 0x0D33,
    wmfStretchDib = 0x0F43
};

#pragma pack(push, 2)

struct TWmfPlaceableHeader {
    uint32_t Key;
    uint16_t Handle;
    TStoredRect<int16_t> Bounds;
    uint16_t UnitsPerInch;
    uint32_t Reserved;
    uint16_t Checksum;
};

struct TWmfHeader {
    uint16_t Type, HeaderWords, Version;
    uint32_t Words;
    uint16_t Objects;
    uint32_t LargestRecord;
    uint16_t Parameters;
};
static_assert(sizeof(TWmfPlaceableHeader) == 22 && sizeof(TWmfHeader) == 18);

struct TWmfFrame {
    uint32_t Words; // of the whole record
    uint16_t Function;
};

struct TWmfPoint {
    int16_t Y, X;
    operator QPointF() const { return {double(X), double(Y)}; }
};

struct TWmfRect {
    TWmfPoint BottomRight, TopLeft;
    operator QRectF() const { return {QPointF(TopLeft), QPointF(BottomRight)}; }
};

struct TWmfBox {
    TWmfPoint Extent, Corner;
    operator QRectF() const { return BoxAt(Corner, Extent); }
};

struct TWmfScale {
    int16_t DenominatorY, NumeratorY, DenominatorX, NumeratorX;
};

struct TWmfPen {
    uint16_t Style;
    TStoredPoint<int16_t> Width; // only X counts
    uint32_t Color;
};

struct TWmfPatternBrush {
    uint16_t Style, Usage; // a packed picture follows
};

struct TWmfBrush {
    uint16_t Style;
    uint32_t Color;
    uint16_t Hatch;
};

struct TWmfFont { // the name follows
    int16_t Height, Width, Escapement, Orientation, Weight;
    TStoredFontFlags Flags;
};

struct TWmfRegion { // the bands follow
    uint16_t Next, Type;
    uint32_t Count;
    uint16_t Size, BandCount, LongestBand;
    TStoredRect<int16_t> Bounds;
};

struct TWmfRegionBand { // the edges follow, left and right in turn, then their count again
    uint16_t EdgeCount;
    int16_t Top, Bottom;
};

struct TWmfFilledRegion { // a frame's thickness follows
    uint16_t Region, Brush;
};

struct TWmfRoundRect {
    TWmfPoint Corner;
    TWmfRect Box;
};

struct TWmfArc {
    TWmfPoint End, Start;
    TWmfRect Box;
};

struct TWmfPixel {
    uint32_t Color;
    TWmfPoint Position;
};

struct TWmfText { // a rectangle follows where the options need one, then the text and its advances
    TWmfPoint Position;
    uint16_t Length, Options;
};

struct TWmfPatternBlit {
    uint32_t Operation;
    TWmfBox Target;
};

struct TWmfBlit { // without a picture, an unused word stands before the target
    uint32_t Operation;
    TWmfPoint Source;
};

struct TWmfStretch { // without a picture, an unused word stands before the target
    uint32_t Operation;
    TWmfBox Source;
};

struct TWmfDibStretch {
    uint32_t Operation;
    uint16_t Usage;
    TWmfBox Source, Target;
};

struct TWmfDibBlit {
    uint16_t Usage, RowCount, FirstRow;
    TWmfPoint Source;
    TWmfBox Target;
};

// A part of the same drawing in 32-bit records, whose bytes follow.
struct TWmfEmfComment {
    uint16_t Escape, Size; // Size counts the bytes after these two
    uint32_t Signature, Type, Version;
    uint16_t Checksum;
    uint32_t Flags, PartCount, PartSize, BytesToCome, WholeSize;
};
static_assert(sizeof(TWmfEmfComment) == 38);

#pragma pack(pop)

}
