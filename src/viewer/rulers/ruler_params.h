// The two rulers of a view. They measure its picture, or the current page of its document, in a chosen unit.
//
//   places, scales, painting   ruler_params.cpp
//   grips, mouse, keys, menu   ruler_params_input.cpp
#pragma once

#include <algorithm>
#include <optional>
#include <utility>

#include "foundation/pxxDefs.h"
#include "viewer/rulers/ruler.h"

class QMenu;

namespace pixolan {

// The values have to match those of TGripsDir, because VertPos and SetVertPos cast between the
// two: gdLeft must equal gdUp and gdRight must equal gdDown. RulerAreaLeft relies on this when it
// asks for the vertical ruler at gdUp.
enum TGripsXDir : uint8_t { gdLeft, gdRight };
// Selects the step to which Snapped rounds: the tick frequency, the label frequency or 1, in units
// of the ruler.
enum TPXRulerSnapping : uint8_t { pxsnNone, pxsnSnapToTick, pxsnSnapToLabel, pxsnSnapToWholeNumber };
// What grip positions are given in: the ruler's units, pixels of the picture, or client pixels.
enum TPXRulerPosBase : uint8_t { pxrbRuler, pxrbBitmap, pxrbScreen };

// SetBoth writes the looks to both rulers, and the getters read them back from the horizontal one.
// Place, direction and grips are kept per ruler. Grip 0 of each ruler follows the cursor, so the
// user's grips, numbered from 0 here, are shifted by one in Own. Their positions come in through
// ValueOf, are held in ruler units and go out through Read. For the mouse, HandleMouseDown picks
// the ruler in fPressed, and the moves and the release that follow go to that ruler.
class TPXViewRulerParams {
public:
    // Raises unless the owner is a TPixolanView.
    explicit TPXViewRulerParams(TCustomControl& owner);

    TPXRuler& HorzRuler() { return fHorzRuler; }
    TPXRuler& VertRuler() { return fVertRuler; }

    // Setting the units also sets both frequencies. For a picture without a resolution they go back to
    // pixels.
    TPXUnits Units() const { return fUnits; }
    void SetUnits(TPXUnits units);
    bool EnablePopupMenu = true;
    void AddItemsToPopupMenu(QMenu& popup);

    // ---- Position and size --------------------------------------------------------------------------------

    TGripsDir HorzPos() const { return fHorzRuler.GripsDir; }
    // The grips' direction also says at which edge the ruler lies, which is why this setter goes
    // through SetLayout.
    void SetHorzPos(TGripsDir pos) { SetLayout(fHorzRuler.GripsDir, pos); }
    TGripsXDir VertPos() const { return TGripsXDir(fVertRuler.GripsDir); }
    void SetVertPos(TGripsXDir pos) { SetLayout(fVertRuler.GripsDir, TGripsDir(pos)); }
    int HorzHeight() const { return fHorzHeight; }
    // A negative height counts as 0.
    void SetHorzHeight(int height) { SetLayout(fHorzHeight, std::max(height, 0)); }
    int VertWidth() const { return fVertWidth; }
    void SetVertWidth(int width) { SetLayout(fVertWidth, std::max(width, 0)); }
    bool HorzInverted() const { return fHorzRuler.Inverted; }
    void SetHorzInverted(bool inverted) { SetLayout(fHorzRuler.Inverted, inverted); }
    bool VertInverted() const { return fVertRuler.Inverted; }
    void SetVertInverted(bool inverted) { SetLayout(fVertRuler.Inverted, inverted); }

    // The room that the rulers take at each edge, in client pixels.
    int RulerAreaLeft() const { return AreaAt(fVertRuler, gdUp); }
    int RulerAreaRight() const { return AreaAt(fVertRuler, gdDown); }
    int RulerAreaTop() const { return AreaAt(fHorzRuler, gdUp); }
    int RulerAreaBottom() const { return AreaAt(fHorzRuler, gdDown); }
    // The rectangle of a hidden ruler is (0, 0, -1, -1).
    TRect HorzRulerRect() const { return RectOf(fHorzRuler); }
    TRect VertRulerRect() const { return RectOf(fVertRuler); }
    bool PtOverRuler(int x, int y) const;

    // ---- Looks of both rulers; TPXRuler describes them ----------------------------------------------------

    TColor Color() const { return fHorzRuler.Background; }
    void SetColor(TColor value) { SetBoth(&TPXRuler::Background, value); }
    TColor MeasureColor() const { return fHorzRuler.RulerColor; }
    void SetMeasureColor(TColor value) { SetBoth(&TPXRuler::RulerColor, value); }
    TColor TextColor() const { return fHorzRuler.TextColor; }
    void SetTextColor(TColor value) { SetBoth(&TPXRuler::TextColor, value); }
    TColor InvalidTextColor() const { return fHorzRuler.InvalidTextColor; }
    void SetInvalidTextColor(TColor value) { SetBoth(&TPXRuler::InvalidTextColor, value); }
    bool ShowMeasure() const { return fHorzRuler.ShowRuler; }
    void SetShowMeasure(bool value) { SetBoth(&TPXRuler::ShowRuler, value); }
    bool LegacyStyle() const { return fHorzRuler.LegacyStyle; }
    void SetLegacyStyle(bool value) { SetBoth(&TPXRuler::LegacyStyle, value); }
    bool ParentFont() const { return fHorzRuler.ParentFont; }
    void SetParentFont(bool value) { SetBoth(&TPXRuler::ParentFont, value); }
    double Frequency() const { return fHorzRuler.Frequency; }
    // Call this after SetUnits, which overwrites both frequencies.
    void SetFrequency(double value) { SetBoth(&TPXRuler::Frequency, value); }
    double LabelFrequency() const { return fHorzRuler.LabelFrequency; }
    void SetLabelFrequency(double value) { SetBoth(&TPXRuler::LabelFrequency, value); }
    int LabelPrecision() const { return fHorzRuler.LabelPrecision; }
    void SetLabelPrecision(int value) { SetBoth(&TPXRuler::LabelPrecision, value); }
    int MinLabelSpacing() const { return fHorzRuler.MinLabelSpacing; }
    void SetMinLabelSpacing(int value) { SetBoth(&TPXRuler::MinLabelSpacing, value); }
    TPXNegativeValueDisplay DisplayNegativeValues() const { return fHorzRuler.DisplayNegativeValues; }
    void SetDisplayNegativeValues(TPXNegativeValueDisplay value) {
        SetBoth(&TPXRuler::DisplayNegativeValues, value);
    }
    // The legacy style implies a border, so this can return true after SetShowBorder(false).
    bool ShowBorder() const { return fHorzRuler.ShowBorder || fHorzRuler.LegacyStyle; }
    void SetShowBorder(bool value) { SetBoth(&TPXRuler::ShowBorder, value); }
    TFont& Font() { return fHorzRuler.Font(); }

    // ---- Grips --------------------------------------------------------------------------------------------

    int GripWidth() const { return fHorzRuler.GripBaseDim; }
    void SetGripWidth(int value) { SetBoth(&TPXRuler::GripBaseDim, value); }
    int GripHeight() const { return fHorzRuler.MaxGripHeight; }
    void SetGripHeight(int value) { SetBoth(&TPXRuler::MaxGripHeight, value); }
    TColor GripPenColor() const { return fHorzRuler.GripPenColor; }
    void SetGripPenColor(TColor value) { SetBoth(&TPXRuler::GripPenColor, value); }
    bool CursorGripInner() const { return fHorzRuler.CursorGripInner; }
    void SetCursorGripInner(bool value) { SetBoth(&TPXRuler::CursorGripInner, value); }
    double ScrollRate() const { return fHorzRuler.ScrollRate; }
    void SetScrollRate(double value) { SetBoth(&TPXRuler::ScrollRate, value); }
    TGripKind GripKindDefault() const { return fHorzRuler.GripKindDefault(); }
    void SetGripKindDefault(TGripKind kind);
    TColor GripColorDefault() const { return fHorzRuler.GripColorDefault(); }
    void SetGripColorDefault(TColor color);
    // Grip 0 is the one that MoveCursorGrips moves. With gkNone it stays where it is.
    TGripKind CursorGripKind() const { return fHorzRuler.GripsKind(0); }
    void SetCursorGripKind(TGripKind kind);
    TPXRulerSnapping SnapGrips() const { return fSnapGrips; }
    // Moves the existing grips to the new steps at once. Going back to pxsnNone doesn't return
    // them to their earlier places.
    void SetSnapGrips(TPXRulerSnapping snapping);
    bool ConstrainGrips() const { return fConstrainGrips; } // keeps grips within the layers
    void SetConstrainGrips(bool constrain);

    // The user's grips. The grip that follows the cursor doesn't count.
    TPXRulerPosBase GripsPosBase = pxrbBitmap; // for positions and limits
    // Leaves out grip 0, so a ruler that holds 3 grips reports 2.
    int HorzGripsCount() const { return fHorzRuler.GripsCount() - 1; }
    // The added 1 keeps room for the cursor's grip, also when the count is 0 or negative.
    void SetHorzGripsCount(int count) { fHorzRuler.SetGripsCount(std::max(count, 0) + 1); }
    double HorzGripsPos(int grip) const { return Read(fHorzRuler, &TPXRuler::GripsPos, grip); }
    // Unlike the limits below, the position is snapped and constrained before it is stored.
    void SetHorzGripsPos(int grip, double pos) { PlaceGrip(fHorzRuler, grip, pos); }
    double HorzGripsMin(int grip) const { return Read(fHorzRuler, &TPXRuler::GripsMin, grip); }
    // The limit is converted from GripsPosBase but not snapped. On an inverted ruler the
    // conversion to picture pixels turns the order round: with 100 pixels at 1 pixel per unit, a
    // minimum of 10 reads as pixel 90 and a maximum of 80 as pixel 20.
    void SetHorzGripsMin(int grip, double pos) {
        fHorzRuler.SetGripsMin(Own(grip), ValueOf(fHorzRuler, pos));
    }
    double HorzGripsMax(int grip) const { return Read(fHorzRuler, &TPXRuler::GripsMax, grip); }
    void SetHorzGripsMax(int grip, double pos) {
        fHorzRuler.SetGripsMax(Own(grip), ValueOf(fHorzRuler, pos));
    }
    TColor HorzGripsColor(int grip) const { return fHorzRuler.GripsColor(Own(grip)); }
    void SetHorzGripsColor(int grip, TColor color) { fHorzRuler.SetGripsColor(Own(grip), color); }
    TGripKind HorzGripsKind(int grip) const { return fHorzRuler.GripsKind(Own(grip)); }
    void SetHorzGripsKind(int grip, TGripKind kind) { fHorzRuler.SetGripsKind(Own(grip), kind); }
    // Own turns a negative index into -1, which ScrollToGrip ignores.
    void ScrollToHorzGrip(int grip) { ScrollToGrip(fHorzRuler, Own(grip)); }

    int VertGripsCount() const { return fVertRuler.GripsCount() - 1; }
    void SetVertGripsCount(int count) { fVertRuler.SetGripsCount(std::max(count, 0) + 1); }
    double VertGripsPos(int grip) const { return Read(fVertRuler, &TPXRuler::GripsPos, grip); }
    // Positions on this ruler run along the height of the picture; otherwise it works as for the
    // horizontal ruler.
    void SetVertGripsPos(int grip, double pos) { PlaceGrip(fVertRuler, grip, pos); }
    double VertGripsMin(int grip) const { return Read(fVertRuler, &TPXRuler::GripsMin, grip); }
    void SetVertGripsMin(int grip, double pos) {
        fVertRuler.SetGripsMin(Own(grip), ValueOf(fVertRuler, pos));
    }
    double VertGripsMax(int grip) const { return Read(fVertRuler, &TPXRuler::GripsMax, grip); }
    void SetVertGripsMax(int grip, double pos) {
        fVertRuler.SetGripsMax(Own(grip), ValueOf(fVertRuler, pos));
    }
    TColor VertGripsColor(int grip) const { return fVertRuler.GripsColor(Own(grip)); }
    void SetVertGripsColor(int grip, TColor color) { fVertRuler.SetGripsColor(Own(grip), color); }
    TGripKind VertGripsKind(int grip) const { return fVertRuler.GripsKind(Own(grip)); }
    void SetVertGripsKind(int grip, TGripKind kind) { fVertRuler.SetGripsKind(Own(grip), kind); }
    void ScrollToVertGrip(int grip) { ScrollToGrip(fVertRuler, Own(grip)); }

    // These refer to the view's events of the same names.
    TRulerGripPosChangeEvent& OnRulerGripPosChange;
    TRulerGripClickEvent& OnRulerGripClick;
    TRulerGripClickEvent& OnRulerGripDblClick;
    TRulerClickEvent& OnRulerClick;
    TRulerGetTextEvent& OnRulerGetText;

    // ---- For the view -------------------------------------------------------------------------------------

    // Adapts the rulers to the view's size, zoom, origin and resolution.
    void Update(bool doInvalidate);
    void Paint(TCanvas& canvas);
    // Draws a line across the picture at each long tick.
    void PaintRulerGuides(TCanvas& canvas);
    // Returns true when the rulers have taken the event. All moves of a drag go to where it began, on a ruler
    // or beside it.
    bool HandleMouseDown(TMouseButton button, TShiftState shift, int x, int y);
    // May be called repeatedly for the same place: without a mouse capture, a repeated move
    // returns the previous answer and does nothing else.
    bool HandleMouseMove(TShiftState shift, int x, int y);
    bool HandleMouseUp(TMouseButton button, TShiftState shift, int x, int y);
    // HandleMouseMove overwrites this. To notice that the mouse has left the rulers, read it
    // before that call, as RulersTakeMove does to restore the cursor.
    bool HasMouse() const { return fHasMouse; } // the rulers took the last press or move
    // Stays true from a press on a ruler until the release that ends the drag, even when the mouse
    // has left the ruler.
    bool IsPressed() const { return fPressed; }
    void MoveCursorGrips(int x, int y);
    void HandleArrowKey(uint16_t key, TShiftState shift);

private:
    // Writes a look to both rulers through a pointer to the field and updates them, even if the
    // value is unchanged. The getters depend on this, as they read only the horizontal ruler.
    template <typename T>
    void SetBoth(T TPXRuler::*field, T value) {
        fHorzRuler.*field = fVertRuler.*field = value;
        Update(true);
    }
    // For properties of a single ruler's layout. Setting the value it already has does nothing, so
    // repeated calls don't make the view update itself.
    template <typename T>
    void SetLayout(T& field, T value) {
        // std::exchange stores the new value first, so UpdateView already sees it.
        if (std::exchange(field, value) != value)
            UpdateView();
    }
    void UpdateView();
    bool IsShown(const TPXRuler& ruler) const;
    int AreaAt(const TPXRuler& ruler, TGripsDir side) const;
    TRect RectOf(const TPXRuler& ruler) const;
    // The client pixel from which positions on the ruler count: a client position less StartOf is
    // what ValueAt takes, and StartOf plus PixelOf leads back.
    int StartOf(const TPXRuler& ruler) const;
    TDPoint Resolution() const;
    // The length in picture pixels along this ruler. Divided by PixelsPerUnit it gives the highest
    // value that a constrained grip can have.
    int LayersLength(const TPXRuler& ruler) const;
    // Counts pixels of the picture, not of the screen; for the screen the ruler has DotPerUnit. At
    // 300 pixels per unit, a grip at 2 lies at picture pixel 600. ValueOf and Snapped divide by
    // it, so it must not be 0.
    double PixelsPerUnit(const TPXRuler& ruler) const;
    void Measure(TPXRuler& ruler);
    void PaintCorner(TCanvas& canvas);

    // Turns the user's index into the ruler's: 0 becomes 1. A negative index becomes -1, since
    // adding 1 to -1 would reach the cursor's grip.
    static int Own(int userGrip) { return userGrip < 0 ? -1 : userGrip + 1; }
    // Serves position, minimum and maximum alike; the property says which getter of the ruler to
    // call.
    double Read(const TPXRuler& ruler, double (TPXRuler::*property)(int) const, int userGrip) const;
    // The reverse of Read: takes a position in GripsPosBase and returns ruler units.
    double ValueOf(const TPXRuler& ruler, double pos) const;
    // Takes and returns ruler units. The snapping is a parameter because the cursor's grip and the
    // arrow keys pass pxsnNone and want only the constraint.
    double Snapped(const TPXRuler& ruler, double value, TPXRulerSnapping snapping) const;
    void PlaceGrip(TPXRuler& ruler, int userGrip, double pos);
    void SnapAllGrips();
    // Takes the ruler's own index, in which the user's grips start at 1.
    void ScrollToGrip(const TPXRuler& ruler, int grip);

    // A reference, so this object must not be used after its view is gone.
    TPixolanView& fOwner;
    TPXRuler fHorzRuler;
    TPXRuler fVertRuler;
    int fHorzHeight = 40;
    int fVertWidth = 40;
    TPXUnits fUnits = pxuPixels;
    // The unit of the grips' positions until the next update converts them.
    TPXUnits fWasUnits = pxuPixels;
    TDPoint fPixelsPerUnit{1, 1};
    // Applies to positions set by code and to drags, but not to arrow keys or to the moves of the
    // cursor's grip.
    TPXRulerSnapping fSnapGrips = pxsnNone;
    bool fConstrainGrips = true;
    // Points to fHorzRuler or fVertRuler while a press on it lasts, otherwise null.
    TPXRuler* fPressed = nullptr;
    bool fHasMouse = false;
    // The place and shift state of the last move, by which HandleMouseMove detects repeats. Each
    // press empties it.
    std::optional<std::pair<TPoint, TShiftState>> fLastMouseMove;
};

}
