// The small value records that all parts of the library share. Those that lie in pixel rows or in files have
// their sizes checked below.
#pragma once

#include <array>
#include <atomic>
#include <cmath>
#include <cstdint>
#include <functional>
#include <vector>

#include <QString>

#include "foundation/definitions/enumerations.h"
#include "platform/geometry.h"
#include "platform/graphics/colors.h"

namespace pixolan {

// Pixels, in the byte order in which rows hold them

struct TRGB {
    uint8_t b = 0;
    uint8_t g = 0;
    uint8_t r = 0;

    TColor ToColor() const { return TColor(r | g << 8 | b << 16); }
    friend bool operator==(const TRGB&, const TRGB&) = default;
};

struct TRGBA {
    uint8_t b = 0;
    uint8_t g = 0;
    uint8_t r = 0;
    uint8_t a = 0;

    TColor ToColor() const { return TColor(r | g << 8 | b << 16); }
    friend bool operator==(const TRGBA&, const TRGBA&) = default;
};

struct TRGB48 {
    uint16_t r = 0;
    uint16_t g = 0;
    uint16_t b = 0;

    friend bool operator==(const TRGB48&, const TRGB48&) = default;
};

// Stored inverted: 255 means no ink.
struct TCMYK {
    uint8_t c = 0;
    uint8_t m = 0;
    uint8_t y = 0;
    uint8_t k = 0;

    friend bool operator==(const TCMYK&, const TCMYK&) = default;
};

struct TCIELab {
    uint8_t l = 0;
    int8_t a = 0;
    int8_t b = 0;

    friend bool operator==(const TCIELab&, const TCIELab&) = default;
};

static_assert(sizeof(TRGB) == 3 && sizeof(TRGBA) == 4 && sizeof(TRGB48) == 6);
static_assert(sizeof(TCMYK) == 4 && sizeof(TCIELab) == 3);

using PRGB = TRGB*;
using PRGBA = TRGBA*;
using PRGB48 = TRGB48*;

// Points and rectangles

struct TPXPoint {
    int32_t X = 0;
    int32_t Y = 0;

    friend bool operator==(const TPXPoint&, const TPXPoint&) = default;
};

// Rounds a coordinate to the nearest whole number, halves to the even neighbour. A value that doesn't fit an
// int becomes its nearest limit, and NaN becomes 0.
inline int RoundCoordinate(double value) {
    if (!(value > -2147483648.0))
        return std::isnan(value) ? 0 : INT32_MIN;
    return value < 2147483647.0 ? int(std::nearbyint(value)) : INT32_MAX;
}

// Cuts a coordinate toward zero. A value that a calculation left just short of a whole number counts as that
// number.
inline int TruncCoordinate(double value) {
    constexpr double hair = 1e-9;
    return RoundCoordinate(std::trunc(value + (value < 0 ? -hair : hair)));
}

struct TDPoint {
    double X = 0;
    double Y = 0;

    constexpr TDPoint() = default;
    constexpr TDPoint(double x, double y) : X(x), Y(y) {}
    constexpr TDPoint(TPoint p) : X(p.X), Y(p.Y) {}

    static constexpr TDPoint Empty() { return {}; }
    TPoint ToPoint() const { return {RoundCoordinate(X), RoundCoordinate(Y)}; }
    void Offset(double x, double y) {
        X += x;
        Y += y;
    }
    friend constexpr bool operator==(const TDPoint&, const TDPoint&) = default;
};

struct TDRect {
    double Left = 0;
    double Top = 0;
    double Right = 0;
    double Bottom = 0;

    constexpr TDRect() = default;
    constexpr TDRect(double left, double top, double right, double bottom)
        : Left(left), Top(top), Right(right), Bottom(bottom) {}
    constexpr TDRect(const TRect& r) : Left(r.Left), Top(r.Top), Right(r.Right), Bottom(r.Bottom) {}

    static constexpr TDRect Empty() { return {}; }
    TDPoint TopLeft() const { return {Left, Top}; }
    TDPoint BottomRight() const { return {Right, Bottom}; }
    double Width() const { return Right - Left; }
    double Height() const { return Bottom - Top; }
    TRect ToRect() const {
        return {RoundCoordinate(Left), RoundCoordinate(Top), RoundCoordinate(Right), RoundCoordinate(Bottom)};
    }
    void Fill(double left, double top, double right, double bottom) { *this = {left, top, right, bottom}; }
    void Offset(double x, double y) {
        Left += x;
        Right += x;
        Top += y;
        Bottom += y;
    }
    friend constexpr bool operator==(const TDRect&, const TDRect&) = default;
};

struct TPXRectangle {
    int32_t x = 0;
    int32_t y = 0;
    int32_t width = 0;
    int32_t height = 0;

    friend bool operator==(const TPXRectangle&, const TPXRectangle&) = default;
};

struct TPXQuadCoords {
    int32_t x0 = 0, y0 = 0, x1 = 0, y1 = 0, x2 = 0, y2 = 0, x3 = 0, y3 = 0;

    friend bool operator==(const TPXQuadCoords&, const TPXQuadCoords&) = default;
};

static_assert(sizeof(TDPoint) == 16 && sizeof(TDRect) == 32 && sizeof(TPXRectangle) == 16);

// The dynamic arrays that routines pass around.
using TPXArrayOfByte = std::vector<uint8_t>;
using TPXArrayOfInteger = std::vector<int32_t>;
using TPXArrayOfDWord = std::vector<uint32_t>;
using TPXArrayOfDouble = std::vector<double>;
using TPXArrayOfSingle = std::vector<float>;
using TPXArrayOfPointer = std::vector<void*>;
using TPXArrayOfTPoint = std::vector<TPoint>;
using TPXArrayOfTRGB = std::vector<TRGB>;
using TPXDPointArray = std::vector<TDPoint>;
using TPXRectArray = std::vector<TRect>;
using TDRectArray = std::vector<TDRect>;

inline TDPoint CreateDPoint(double x, double y) {
    return {x, y};
}
inline TPoint DPointToPoint(const TDPoint& p) {
    return p.ToPoint();
}
inline TDPoint PointToDPoint(TPoint p) {
    return p;
}
inline TDRect CreateDRect(double left, double top, double right, double bottom) {
    return {left, top, right, bottom};
}
inline TDRect RectToDRect(const TRect& r) {
    return r;
}
inline TRect DRectToRect(const TDRect& r) {
    return r.ToRect();
}
TPXArrayOfTPoint DPointsToPoints(const TPXDPointArray& points);

// Drawing

// The drawing instruction for a point of a path: how the path reaches the point.
struct TPXPointFormat {
    TPXPathAction Action = pxpaMoveTo;
    bool ClosePath = false;
    double CurveX1 = 0;
    double CurveY1 = 0;
    double CurveX2 = 0;
    double CurveY2 = 0;
    bool ArcLarge = false;
    bool ArcSweepCW = false;

    friend bool operator==(const TPXPointFormat&, const TPXPointFormat&) = default;
};
using TPXPointFormatArray = std::vector<TPXPointFormat>;

TPXPointFormat CreatePointFormat(TPXPathAction action, bool closePath = false, double curveX1 = 0,
                                 double curveY1 = 0, double curveX2 = 0, double curveY2 = 0,
                                 bool arcLarge = false, bool arcSweepCW = false);

struct TPXLayerMagnification {
    bool Enabled = false;
    double Rate = 0;
    TPXMagnifyStyle Style = pxmRectangle;
    TPXMagnifySource Source = pxmBackgroundLayer;

    friend bool operator==(const TPXLayerMagnification&, const TPXLayerMagnification&) = default;
};

// The outline of one line end.
struct TPXEndShapeDrawInfo {
    TPXLineEndShape Shape = pxesNone;
    std::array<TPoint, 6> Points{};
    int PointCount = 0;
};

// A 3 x 3 filter: its rows from top to bottom, and the divisor of the weighted sum.
struct TGraphFilter {
    std::array<std::array<int32_t, 3>, 3> Values{};
    int32_t Divisor = 0;

    friend bool operator==(const TGraphFilter&, const TGraphFilter&) = default;
};
static_assert(sizeof(TGraphFilter) == 40);

// The header of a device-independent bitmap with the palette of a 1-bit one.
struct TBitmapInfoHeader256 {
    uint32_t biSize = 40;
    int32_t biWidth = 0;
    int32_t biHeight = 0;
    uint16_t biPlanes = 1;
    uint16_t biBitCount = 0;
    uint32_t biCompression = 0;
    uint32_t biSizeImage = 0;
    int32_t biXPelsPerMeter = 0;
    int32_t biYPelsPerMeter = 0;
    uint32_t biClrUsed = 0;
    uint32_t biClrImportant = 0;
    std::array<TRGBA, 2> Palette{};
};
static_assert(sizeof(TBitmapInfoHeader256) == 48);

// Progress

// Called with a percentage on the thread that does the work. `Sender` is the component that reports.
using TPXProgressEvent = std::function<void(void* Sender, int per)>;

// Lets a lengthy operation report its progress and learn that it should stop (see progress.h).
struct TProgressRec {
    TPXProgressEvent OnProgress;
    void* Sender = nullptr;
    int val = 0;
    int tot = 0;
    double per1 = 0; // percent for each step, set by the operation
    double per2 = 0;
    std::atomic<bool>* Aborting = nullptr; // the caller's flag; may be null
};
using PProgressRec = TProgressRec*;

// Texts

struct TPXWicCodecInfo {
    QString Name;
    QString Author;
    QString Version;

    void Empty() { *this = {}; }
};

struct TCustomizedWord {
    TMsgLanguage Language = msSystem;
    TMsgLanguageWords Word{};
    QString Translation;
};

// Implemented by every control, action and form that shows words of the word table, so that a change of the
// language reaches it.
class IPXLanguageUpdatable {
public:
    virtual ~IPXLanguageUpdatable() = default;
    virtual void UpdateLanguage() = 0;
};

// Pixel access to a mask for code that does not know the mask class. Alpha is 0 to 255.
class IPXMask {
public:
    virtual ~IPXMask() = default;
    virtual void SetPixel(int x, int y, int alpha) = 0;
    virtual int GetPixel(int x, int y) const = 0;
};

}
