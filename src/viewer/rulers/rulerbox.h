// A control that is one ruler: a scale with grips, such as the sliders under a histogram.
#pragma once

#include "viewer/rulers/ruler.h"

namespace pixolan {

// TPXRuler describes these properties.
class TRulerBox : public TCustomControl {
    TPXRuler fPXRuler; // declared first, as the events below refer to it

public:
    explicit TRulerBox(QWidget* parent = nullptr);

    // Looks
    TColor Background() const { return fPXRuler.Background; }
    // Like the other looks, this goes through Set, which stores the value in the ruler's field and
    // then updates the ruler.
    void SetBackground(TColor value) { Set(fPXRuler.Background, value); }
    TColor RulerColor() const { return fPXRuler.RulerColor; }
    void SetRulerColor(TColor value) { Set(fPXRuler.RulerColor, value); }
    TRulerDir RulerDir() const { return fPXRuler.RulerDir; }
    void SetRulerDir(TRulerDir value) { Set(fPXRuler.RulerDir, value); }
    bool Ruler() const { return fPXRuler.ShowRuler; }
    void SetRuler(bool value) { Set(fPXRuler.ShowRuler, value); }
    TGripsDir GripsDir() const { return fPXRuler.GripsDir; }
    void SetGripsDir(TGripsDir value) { Set(fPXRuler.GripsDir, value); }
    TColor GripPenColor() const { return fPXRuler.GripPenColor; }
    void SetGripPenColor(TColor value) { Set(fPXRuler.GripPenColor, value); }
    int GripBaseDim() const { return fPXRuler.GripBaseDim; }
    void SetGripBaseDim(int value) { Set(fPXRuler.GripBaseDim, value); }
    int MaxGripHeight() const { return fPXRuler.MaxGripHeight; }
    void SetMaxGripHeight(int value) { Set(fPXRuler.MaxGripHeight, value); }
    double Frequency() const { return fPXRuler.Frequency; }
    void SetFrequency(double value) { Set(fPXRuler.Frequency, value); }
    double LabelFreq() const { return fPXRuler.LabelFrequency; }
    void SetLabelFreq(double value) { Set(fPXRuler.LabelFrequency, value); }
    int LabelPrecision() const { return fPXRuler.LabelPrecision; }
    void SetLabelPrecision(int value) { Set(fPXRuler.LabelPrecision, value); }
    int MinLabelSpacing() const { return fPXRuler.MinLabelSpacing; }
    void SetMinLabelSpacing(int value) { Set(fPXRuler.MinLabelSpacing, value); }
    bool FitInView() const { return fPXRuler.FitInView; }
    void SetFitInView(bool value) { Set(fPXRuler.FitInView, value); }
    bool HexLabels() const { return fPXRuler.HexLabels; }
    void SetHexLabels(bool value) { Set(fPXRuler.HexLabels, value); }
    bool Inverted() const { return fPXRuler.Inverted; }
    void SetInverted(bool value) { Set(fPXRuler.Inverted, value); }
    bool ShowBorder() const { return fPXRuler.ShowBorder; }
    void SetShowBorder(bool value) { Set(fPXRuler.ShowBorder, value); }

    // The scale
    double ViewMin() const { return fPXRuler.ViewMin(); }
    // The scale is set through methods of the ruler rather than its fields, so the ruler itself
    // reacts to the change.
    void SetViewMin(double value) { fPXRuler.SetViewMin(value); }
    double ViewMax() const { return fPXRuler.ViewMax(); }
    void SetViewMax(double value) { fPXRuler.SetViewMax(value); }
    double ViewPos() const { return fPXRuler.ViewPos(); }
    void SetViewPos(double value) { fPXRuler.SetViewPos(value); }
    double DotPerUnit() const { return fPXRuler.DotPerUnit(); }
    void SetDotPerUnit(double value) { fPXRuler.SetDotPerUnit(value); }
    // Resized takes the offsets off the client size: a control 300 pixels wide with an offset of
    // 10 leaves the ruler 290.
    int OffsetX() const { return fPXRuler.OffsetX(); }
    void SetOffsetX(int value) { fPXRuler.SetOffsetX(value); }
    int OffsetY() const { return fPXRuler.OffsetY(); }
    void SetOffsetY(int value) { fPXRuler.SetOffsetY(value); }
    double ScrollRate() const { return fPXRuler.ScrollRate; }
    // Stored without an update, unlike the looks.
    void SetScrollRate(double value) { fPXRuler.ScrollRate = value; }

    // Grips
    int GripsCount() const { return fPXRuler.GripsCount(); }
    // Counts all grips of the ruler. No grip is set aside for the cursor here, as it is in
    // TPXViewRulerParams.
    void SetGripsCount(int value) { fPXRuler.SetGripsCount(value); }
    TGripKind GripKindDefault() const { return fPXRuler.GripKindDefault(); }
    void SetGripKindDefault(TGripKind value) { fPXRuler.SetGripKindDefault(value); }
    TColor GripColorDefault() const { return fPXRuler.GripColorDefault(); }
    void SetGripColorDefault(TColor value) { fPXRuler.SetGripColorDefault(value); }
    // The index goes to the ruler unchanged, so grip 0 is an ordinary grip.
    double GripsPos(int grip) const { return fPXRuler.GripsPos(grip); }
    // Takes the ruler's own units. There is no choice of base, and this control adds no snapping.
    void SetGripsPos(int grip, double value) { fPXRuler.SetGripsPos(grip, value); }
    TGripKind GripsKind(int grip) const { return fPXRuler.GripsKind(grip); }
    void SetGripsKind(int grip, TGripKind value) { fPXRuler.SetGripsKind(grip, value); }
    TColor GripsColor(int grip) const { return fPXRuler.GripsColor(grip); }
    void SetGripsColor(int grip, TColor value) { fPXRuler.SetGripsColor(grip, value); }
    double GripsMin(int grip) const { return fPXRuler.GripsMin(grip); }
    // The limit, too, is in the ruler's units and belongs to this grip alone.
    void SetGripsMin(int grip, double value) { fPXRuler.SetGripsMin(grip, value); }
    double GripsMax(int grip) const { return fPXRuler.GripsMax(grip); }
    void SetGripsMax(int grip, double value) { fPXRuler.SetGripsMax(grip, value); }

    // A reference to the ruler's event, so a handler assigned here is stored in the ruler. Such
    // members also keep the control from being assigned to another.
    TRulerGripPosChangeEvent& OnRulerPosChange = fPXRuler.OnRulerGripPosChange;
    TRulerGripClickEvent& OnRulerGripClick = fPXRuler.OnRulerGripClick;
    TRulerGripClickEvent& OnRulerGripDblClick = fPXRuler.OnRulerGripDblClick;
    TRulerClickEvent& OnRulerClick = fPXRuler.OnRulerClick;

    // Updates the ruler, not the widget directly. Set and the palette change in changeEvent both
    // come through here.
    void Update() { fPXRuler.Update(); }
    // Call this before a run of setters and UnlockUpdate after it, since Set asks for an update
    // with each value.
    void LockUpdate() { fPXRuler.LockUpdate(); }
    void UnlockUpdate() { fPXRuler.UnlockUpdate(true, true); }

    // The constructor also uses this as the first size of the control.
    QSize sizeHint() const override { return {300, 40}; }

protected:
    void Paint() override;
    // Gives the ruler the client size less its offsets. The constructor calls it too, so it may
    // rely only on fPXRuler being ready.
    void Resized() override;
    // A new font is copied to the ruler, because the constructor turns the ruler's ParentFont off.
    // A new palette only needs an update.
    void changeEvent(QEvent* event) override;
    void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
    void MouseMove(TShiftState shift, int x, int y) override;
    void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;

private:
    // The field and the value must have the same type, or T can't be deduced.
    template <typename T>
    void Set(T& field, T value) {
        // There is no test for an unchanged value, so each call leads to an update.
        field = value;
        Update();
    }
};

}
