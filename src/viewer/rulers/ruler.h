// One measuring ruler: a band of ticks and labels, and beside it a row of grips that can be dragged.
//
//   values, grips, mouse   ruler.cpp
//   painting               ruler_painting.cpp
//
// A TPXRuler is not a control: its owner paints it with `DrawToCanvas` and passes the mouse events on to it.
#pragma once

#include <functional>
#include <vector>

#include "platform/controls/control.h"
#include "platform/controls/timer.h"
#include "platform/graphics/bitmap.h"
#include "viewer/view_types.h"

namespace pixolan {

// clang-format off

// Where the band lies: at the top or left edge, or at the bottom or right one. The grips point at it.
enum TGripsDir : uint8_t { gdUp, gdDown };
enum TGripKind : uint8_t {
    gkTriangle, gkLeftTriangle, gkRightTriangle, gkArrow, gkArrow2, gkLine, gkRod, gkDiamond, gkCircle, gkNone
};
// How values below 0 and beyond the picture are drawn.
enum TPXNegativeValueDisplay : uint8_t { pxnvNever, pxnvTicksOnly, pxnvDisabled, pxnvAlways };
// The parts of a ruler that follow a dark desktop theme.
enum TStyleElement : uint8_t { seFont, seClient, seBorder };
using TStyleElements = TSet<TStyleElement, uint8_t>;

// clang-format on

// The handler may change the value that a dragged grip is about to get.
using TRulerSetGripPosEvent = std::function<void(TCustomControl&, double& gripPos)>;

inline constexpr double HiddenGripPos = -10000;

struct TPXRulerGrip {
    double Pos = 0;
    TColor Color = clBtnFace;
    TGripKind Kind = gkTriangle;
    double Min = 0; // the limits hold while Max > Min
    double Max = 0;
    bool UseDefaults = true;
};

// Sizes in pixels grow with the screen's scale while the settings' AutoScale is on.
class TPXRuler {
public:
    explicit TPXRuler(TCustomControl& owner);
    TPXRuler(const TPXRuler&) = delete;
    TPXRuler& operator=(const TPXRuler&) = delete;

    // ---- Looks; call `Update` after a change --------------------------------------------------------------

    TRulerDir RulerDir = rdHorizontal;
    TGripsDir GripsDir = gdUp;
    bool Inverted = false;  // values grow from the right or bottom edge
    bool ShowRuler = true;  // false hides the band
    bool FitInView = false; // ViewMin to ViewMax span the ruler's length
    double Frequency = 10;  // units from tick to tick
    double LabelFrequency = 40;
    int MinLabelSpacing = 30; // both steps are doubled until labels are at least this many pixels apart
    int LabelPrecision = 3;
    bool HexLabels = false;
    TPXNegativeValueDisplay DisplayNegativeValues = pxnvDisabled;
    double LastValidValue = 2147483647;
    int GripBaseDim = 12;        // a grip's width along the ruler
    int MaxGripHeight = 15;      // 0: no grips
    bool CursorGripInner = true; // grip 0 is inside the band
    bool ShowBorder = false;
    bool LegacyStyle = false;
    bool ParentFont = true;
    TColor Background = clNone; // behind the grips; clNone: the view's background
    TColor RulerColor = clBtnFace;
    TColor GripPenColor = clWindowFrame;
    TColor TextColor = clGrayText;
    TColor InvalidTextColor = cl3DLight;
    TStyleElements StyleElements{seFont, seClient, seBorder};
    TFont& Font() { return fFont; }

    // ---- The scale ----------------------------------------------------------------------------------------

    // The value at the origin: the left or top edge, or the opposite one of an inverted ruler.
    double ViewPos() const { return fViewPos; }
    void SetViewPos(double value);
    // The range of `ViewPos` and the limits of all grips. They apply while ViewMax > ViewMin.
    double ViewMin() const { return fViewMin; }
    void SetViewMin(double value);
    double ViewMax() const { return fViewMax; }
    void SetViewMax(double value);
    double DotPerUnit() const;
    void SetDotPerUnit(double pixels);
    // Pixels that stay free between the owner's edge and the ruler.
    int OffsetX() const { return fOffsetX; }
    void SetOffsetX(int offset);
    int OffsetY() const { return fOffsetY; }
    void SetOffsetY(int offset);

    // Pixels count along the ruler from its left or top edge.
    int PixelOf(double value) const;
    double ValueAt(int pixel) const;
    struct TMark {
        double Value;
        int Pixel;
        bool Valid; // from 0 to LastValidValue
    };
    // Returns the long ticks of the visible range.
    std::vector<TMark> LabelMarks() const { return Marks(LabelFrequency * StepFactor()); }

    // ---- Grips; a missing grip reads as 0 and ignores changes ---------------------------------------------

    int GripsCount() const { return int(fGrips.size()); }
    void SetGripsCount(int count);
    double GripsPos(int grip) const { return Grip(grip).Pos; }
    void SetGripsPos(int grip, double value);
    TColor GripsColor(int grip) const { return Grip(grip).Color; }
    void SetGripsColor(int grip, TColor color);
    TGripKind GripsKind(int grip) const { return Grip(grip).Kind; }
    void SetGripsKind(int grip, TGripKind kind);
    double GripsMin(int grip) const { return Grip(grip).Min; }
    void SetGripsMin(int grip, double value);
    double GripsMax(int grip) const { return Grip(grip).Max; }
    void SetGripsMax(int grip, double value);
    // The look of grips that were given neither a kind nor a colour of their own.
    TGripKind GripKindDefault() const { return fGripKindDefault; }
    void SetGripKindDefault(TGripKind kind);
    TColor GripColorDefault() const { return fGripColorDefault; }
    void SetGripColorDefault(TColor color);
    // Multiplies positions and limits, for a change of the unit.
    void RescaleGrips(double factor);
    int SelectedGrip = -1; // the grip that was pressed last

    // ---- Mouse, in pixels from the point that `DrawToCanvas` is given -------------------------------------

    void HandleMouseDown(TMouseButton button, TShiftState shift, int x, int y);
    void HandleMouseMove(TShiftState shift, int x, int y) { HandleMouseMoveEx(shift, x, y, {}); }
    void HandleMouseMoveEx(TShiftState shift, int x, int y, const TRulerSetGripPosEvent& setGripCallBack);
    void HandleMouseUp(TMouseButton button, TShiftState shift, int x, int y);
    double ScrollRate = 1; // size of a step while a grip is dragged beyond an end

    // In a view, grip 0 follows the cursor: events never report it, and number the others from 0.
    TRulerGripPosChangeEvent OnRulerGripPosChange;
    TRulerGripClickEvent OnRulerGripClick;
    TRulerGripClickEvent OnRulerGripDblClick;
    TRulerClickEvent OnRulerClick;
    TRulerGetTextEvent OnRulerGetText;

    // ---- Painting -----------------------------------------------------------------------------------------

    void Update() { UpdateEx(true, true); }
    // `repaintAll` paints the band over an inner cursor grip, which no longer points at the right value.
    void UpdateEx(bool repaintAll, bool doInvalidate);
    void UpdateSize(int width, int height);
    void LockUpdate() { ++fLockUpdateCount; }
    void UnlockUpdate(bool repaintAll, bool doInvalidate);
    int LockUpdateCount() const { return fLockUpdateCount; }
    void DrawToCanvas(TCanvas& canvas, int x, int y);

    enum class TElement : uint8_t { Band, GripRow, Text, InvalidText, Border, GripOutline };
    TColor ElementColor(TElement element) const;
    int GetBandSize() const;
    double SizeScale() const;

private:
    bool IsHorizontal() const { return RulerDir == rdHorizontal; }
    int Length() const { return IsHorizontal() ? fSize.Width : fSize.Height; }
    int Thickness() const { return IsHorizontal() ? fSize.Height : fSize.Width; }
    int Along(TPoint point) const { return IsHorizontal() ? point.X : point.Y; }
    TPoint PointAt(int along, int across) const;
    int Scaled(int pixels) const;
    TPoint Corner() const;
    bool HasScale() const;
    double StepFactor() const;
    std::vector<TMark> Marks(double step) const;
    void ClampViewPos();

    bool IsGrip(int grip) const { return grip >= 0 && grip < GripsCount(); }
    TPXRulerGrip Grip(int grip) const;
    int FirstUserGrip() const { return fView ? 1 : 0; }
    void ClampGrips();
    void Report(const TRulerGripClickEvent& event, int grip);
    int GripAt(TPoint point) const;
    void DragTo(double value, const TRulerSetGripPosEvent& adjust);
    void StepBeyondEnd(const TRulerSetGripPosEvent& adjust);
    bool ScrollView(int direction, double distance);

    TColor Themed(TStyleElement element, int role, TColor color) const;
    TFont GetLabelFont() const;
    std::vector<TPoint> GetGripPoints(int grip) const;
    TRect RectAcross(int from, int to) const;
    QString LabelText(double value);
    void PaintBitmap();
    void PaintScale();
    void PaintTicks(const std::vector<TMark>& marks, int divisor);
    void PaintLabels(const std::vector<TMark>& marks);
    void PaintGrips();
    void PaintBorder();
    TColor MarkColor(const TMark& mark) const;

    TCustomControl& fOwner;
    TPixolanView* fView; // the owner, when it is a view
    bool fInBox;         // the owner is a TRulerBox
    TFont fFont;
    double fViewPos = 0;
    double fViewMin = 0;
    double fViewMax = 0;
    double fDPU = 1; // dots per unit, without the screen's scale
    int fOffsetX = 0;
    int fOffsetY = 0;
    std::vector<TPXRulerGrip> fGrips;
    TGripKind fGripKindDefault = gkTriangle;
    TColor fGripColorDefault = clBtnFace;

    int fClickedGrip = -1;
    TPoint fPressedAt;
    int fGrabDistance = 0; // from the pointer to the middle of the clicked grip
    int fPointer = 0;      // the mouse's position along the ruler
    TTimer fScrollTimer;

    // The bitmap is painted when it is needed, once for any number of changes.
    TBitmap fBitmap{0, 0, pf24bit};
    TSize fSize;
    bool fStale = true;
    bool fBandOverGrips = true;
    int fLockUpdateCount = 0;
};

// Returns a widget's font with its size in pixels of a 96 dpi screen.
TFont FontOfWidget(const QWidget& widget);

}
