// Shows the histogram of a picture, and lets the user select a level or a range of levels in it.
#pragma once

#include <optional>

#include "dialogs/colors/color_control.h"
#include "dialogs/colors/histogram_drawing.h"
#include "platform/graphics/bitmap.h"

namespace pixolan {

class TPixolanProc;

enum THistogramMouseInteract : uint8_t { mhNone, mhSelectValue, mhSelectRange };

class THistogramBox : public TPXColorControl {
public:
    explicit THistogramBox(QWidget* parent = nullptr);

    // ---- What it shows ------------------------------------------------------------------------------------

    // Not owned; it may be destroyed at any time. Null clears the box.
    TPixolanProc* AttachedPixolanProc() const;
    void SetAttachedPixolanProc(TPixolanProc* proc);
    // Computes the histogram of the attached component's picture, without changing the picture. If none is
    // attached, draws the last histogram again.
    void Update();
    void UpdateFromBitmap(const TPXBitmap& bitmap);
    void UpdateFromHistogram(const TPXHistogram& histogram);
    void Clear();
    // Draws the histogram that was last set by one of the functions above. The size includes the border.
    void GetPXBitmap(TPXBitmap& dest, int width, int height, int borderWidth = 0) const;

    // ---- How ----------------------------------------------------------------------------------------------

    THistogramKind HistogramKind() const { return fLook.Kind; }
    void SetHistogramKind(THistogramKind kind) { Set(fLook.Kind, kind); }
    THistogramLabels Labels() const { return fLook.Labels; }
    void SetLabels(THistogramLabels labels) { Set(fLook.Labels, labels); }
    bool TruncateLabels() const { return fLook.TruncateLabels; }
    void SetTruncateLabels(bool truncate) { Set(fLook.TruncateLabels, truncate); }
    bool CompBar() const { return fLook.CompBar; }
    void SetCompBar(bool shown) { Set(fLook.CompBar, shown); }
    THistogramStyle HistogramStyle() const { return fLook.Style; }
    void SetHistogramStyle(THistogramStyle style) { Set(fLook.Style, style); }
    THistogramScale Scale() const { return fLook.Scale; }
    void SetScale(THistogramScale scale) { Set(fLook.Scale, scale); }
    TColor Background() const { return fLook.Background; }
    void SetBackground(TColor color);
    // These two take effect at the next update.
    TColor GrayColor() const { return fLook.GrayColor; }
    void SetGrayColor(TColor color) { fLook.GrayColor = color; }
    TFont& Font() { return fLook.Font; }
    // The first column of the plot.
    int HistogramAbsXPos() const { return fPlotLeft; }

    // ---- Selection ----------------------------------------------------------------------------------------

    THistogramMouseInteract MouseInteract() const { return fMouseInteract; }
    void SetMouseInteract(THistogramMouseInteract interact);
    TColor SelectionColor() const { return fSelectionColor; }
    void SetSelectionColor(TColor color);
    // From 0 to 255, or to 359 if only hues are shown. Negative if there is no selection; setting a negative
    // level removes it.
    int MinSelected() const { return std::min(fEnds[0], LastLevel()); }
    int MaxSelected() const { return std::min(fEnds[fMouseInteract == mhSelectValue ? 0 : 1], LastLevel()); }
    void SetMinSelected(int level) { SetEnd(0, level); }
    void SetMaxSelected(int level) { SetEnd(1, level); }

    std::function<void(THistogramBox&)> OnSelectionChanging;
    std::function<void(THistogramBox&)> OnSelectionChanged;

protected:
    void Paint() override;
    void LookChanged() override;
    void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
    void MouseMove(TShiftState shift, int x, int y) override;
    void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;

private:
    template <typename T>
    void Set(T& field, T value) {
        if (std::exchange(field, value) != value)
            Update();
    }
    void Show(const TPXHistogram& histogram);
    int LastLevel() const { return fLook.Kind == THistogramKind{hkHue} ? 359 : 255; }
    int LevelAt(int x) const;
    int ColumnOf(int level) const;
    int DistanceTo(int end, int x) const { return std::abs(x - ColumnOf(fEnds[end])); }
    void SetEnd(int end, int level);
    void OrderEnds();

    QPointer<QObject> fProc;
    TPXHistogram fLastHistogram;
    // The displayed histogram, kept so that a change of size needs no new counting. Empty before the first
    // update from the attached component.
    std::optional<TPXHistogram> fShown;
    THistogramLook fLook;
    TBitmap fPicture; // without the selection
    int fPlotLeft = 0;

    THistogramMouseInteract fMouseInteract = mhNone;
    TColor fSelectionColor = clRed;
    std::array<int, 2> fEnds{-1, -1}; // levels of the lower and the upper end; -1: no selection
    int fDraggedEnd = -1;
};

}
