// The editor of tone curves, with the histogram of a picture behind them and a live preview in a view.
//
//   curves, mouse, preview    colors/color_curve.cpp
//   drawing                   colors/color_curve_drawing.cpp
//
// Applying stored curves needs no control: see processing/tone/tone_curves.h.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "dialogs/colors/color_control.h"
#include "platform/graphics/bitmap.h"
#include "processing/tone/tone_curves.h"

namespace pixolan {

class TPixolanView;
class TPXColorCurve;

enum TPXErrorAction : uint8_t { pxeaSilent, pxeaBeep, pxeaVerbose };

enum TPXCurveDisplayOption : uint8_t {
    coBorder,
    coFrame,
    coHistogram,
    coDiagonal,
    coGuidelines,
    coCursorSight
};
using TPXCurveDisplayOptions = TSet<TPXCurveDisplayOption, uint8_t>;

// Adjustment moves a point up and down, movement moves it sideways.
enum TPXCurveEditingOption : uint8_t { cePointAddition, cePointRemoval, cePointAdjustment, cePointMovement };
using TPXCurveEditingOptions = TSet<TPXCurveEditingOption, uint8_t>;

enum TPXCurveEditType : uint8_t { ctPointSelected, ctPointAdded, ctPointRemoved, ctPointMoved };
using TPXCurveEditEvent = std::function<void(TPXColorCurve& sender, TPXCurveEditType editType, int index)>;

class TPXColorCurve : public TPXColorControl {
public:
    explicit TPXColorCurve(QWidget* parent = nullptr);

    // ---- The curves ---------------------------------------------------------------------------------------

    const TPXToneCurves& Curves() const { return fCurves; }
    // The channel whose curve is shown and edited.
    TPXCurveChannel Channel() const { return fChannel; }
    void SetChannel(TPXCurveChannel channel);
    TPoint GetCurvePoint(TPXCurveChannel channel, int index) const {
        return fCurves.Points(channel).at(size_t(index));
    }
    int GetCurvePointCount(TPXCurveChannel channel) const { return int(fCurves.Points(channel).size()); }
    bool CurveSpecified() const { return fCurves.Specified(); }

    void ResetChannelCurve(TPXCurveChannel channel);
    void ResetAllCurves();
    // These change the curve of the current channel. Errors are reported according to `ErrorAction`;
    // AddCurvePoint then returns -1.
    int AddCurvePoint(TPoint point);
    void DeleteCurvePoint(int index);

    QString WriteCurveToStr() const { return fCurves.ToString(); }
    // Doesn't count as a change.
    void ReadCurveFromStr(const QString& text);
    void LoadCurveFromFile(const QString& fileName);
    void SaveCurveToFile(const QString& fileName) const;
    // An empty bitmap is first filled with the source.
    void ApplyCurve(TPXBitmap& bitmap) const;

    bool CurveChanged = true;
    TPXErrorAction ErrorAction = pxeaBeep;
    TPXCurveEditingOptions EditingOptions{cePointAddition, cePointRemoval, cePointAdjustment,
                                          cePointMovement};
    std::function<void(TPXColorCurve&)> OnChange;
    TPXCurveEditEvent OnCurveEdit;

    // ---- Picture and preview ------------------------------------------------------------------------------

    // Keeps a copy.
    void AssignSource(const TPXBitmap& source);
    void Clear();
    // Not owned; it may be destroyed at any time. The preview replaces its picture.
    TPixolanView* PreviewPixolanView() const;
    void SetPreviewPixolanView(TPixolanView* view);
    // If false, the preview is reduced to the size of the view.
    bool PreviewFullSize() const { return fPreviewFullSize; }
    void SetPreviewFullSize(bool fullSize);
    // Recomputes whatever is outdated, and draws the plot.
    void Update();

    // ---- Look ---------------------------------------------------------------------------------------------

    TPXCurveDisplayOptions DisplayOptions() const { return fDisplayOptions; }
    void SetDisplayOptions(TPXCurveDisplayOptions options) { Set(fDisplayOptions, options); }
    int Margin() const { return fMargin; }
    void SetMargin(int margin) { Set(fMargin, margin); }
    // Whether the margin has the colour of the window instead of `Color`.
    bool ParentColor() const { return fParentColor; }
    void SetParentColor(bool parentColor) { Set(fParentColor, parentColor); }

    // These take effect at the next update.
    TColor Color = clBtnFace;
    TColor BackgroundColor = clWhite;
    TColor BorderColor = clWindowFrame;
    TColor FrameColor = 0x808080;
    TColor GuidelineColor = 0xEEEEEE;
    TColor SightColor = 0xC0C0C0;
    TColor CurveColor = clBlack;
    TColor PointColor = clBlack;
    TColor PointFill = clWhite; // clNone: not filled
    int PointSize = 8;
    TPXShape PointShape = pxsRectangle;
    int HistogramHeight = 90; // percent of the plot

    // These convert between levels and pixels of the control.
    TPoint LevelsToPixel(TPoint levels) const;
    TPoint PixelToLevels(TPoint pixel) const;

protected:
    void Paint() override;
    void LookChanged() override;
    void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
    void MouseMove(TShiftState shift, int x, int y) override;
    void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
    void MouseLeave() override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    using TLevelHistogram = std::array<int64_t, 256>;

    template <typename T>
    void Set(T& field, T value) {
        if (std::exchange(field, value) != value)
            Update();
    }
    void Edited();
    void ReportError(const QString& text);
    void SourceChanged();
    void RebuildPreview();
    void CountHistograms();
    void RebuildCurve();

    // The frame of the plot; empty when the margins leave no room for one.
    TRect PlotFrame() const;
    void DrawBackground();
    void DrawHistogram(TCanvas& canvas, TColor background) const;
    void DrawCurve();
    std::vector<TPoint> CurveLine() const;

    TPXToneCurves fCurves;
    TPXCurveChannel fChannel = pxccRGB;
    int fSelectedPoint = -1;
    TPoint fMousePos{-1, -1};
    bool fInMouseDown = false;

    TPXBitmap fSource;
    TPXBitmap fPreview; // the source in the size of the view, without the curves
    QPointer<QObject> fPreviewView;
    bool fPreviewFullSize = false;
    std::array<TLevelHistogram, 4> fHistograms{};

    TPXCurveDisplayOptions fDisplayOptions{coFrame, coHistogram, coDiagonal, coGuidelines, coCursorSight};
    int fMargin = 8;
    bool fParentColor = true;
    TBitmap fBackground;
    TBitmap fPicture; // the background with the curve

    bool fPreviewValid = false;
    bool fHistogramValid = false;
    bool fCurveValid = false; // the picture and the view show the curves as they are
};

}
