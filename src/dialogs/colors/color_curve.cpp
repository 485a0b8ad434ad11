/*
 * Edits tone curves, one set of points for each channel, and shows their effect in a linked view.
 * A source picture is scaled to fPreview, from which the histograms are counted; RebuildCurve then
 * copies it to the view and applies the curves there. fPreviewValid, fHistogramValid and
 * fCurveValid mark which of these results are current, and Update renews them in their order of
 * dependence. Changes by mouse or by method end in OnChange, except for curves read from a string.
 */
#include <QApplication>
#include <QTimer>

#include "dialogs/forms/dialog_form.h"
#include "dialogs/pxxColorCurve.h"
#include "foundation/geometry/fitting.h"
#include "foundation/pxwords.h"
#include "platform/text/text.h"
#include "viewer/pixolanview.h"

namespace pixolan {

TPXColorCurve::TPXColorCurve(QWidget* parent) : TPXColorControl(parent, {272, 272}) {}

// The curves

void TPXColorCurve::SetChannel(TPXCurveChannel channel) {
    // The index refers to the points of the old channel and would mean another point in the new
    // one.
    if (channel != fChannel)
        fSelectedPoint = -1;
    Set(fChannel, channel);
}

// The common end of edits. The curve and the preview are renewed first, so that a handler of
// OnChange finds them up to date.
void TPXColorCurve::Edited() {
    RebuildCurve();
    CurveChanged = true;
    Fire(OnChange, *this);
}

void TPXColorCurve::ResetChannelCurve(TPXCurveChannel channel) {
    fSelectedPoint = -1;
    fCurves.Reset(channel);
    Edited();
}

void TPXColorCurve::ResetAllCurves() {
    fSelectedPoint = -1;
    fCurves.ResetAll();
    Edited();
}

// Returns the index of the new point, or a negative number after reporting that the channel is
// full. MouseDown selects the point by this index.
int TPXColorCurve::AddCurvePoint(TPoint point) {
    const int index = fCurves.AddPoint(fChannel, point);
    if (index < 0)
        ReportError(FormatText(LookupMsgWord(PXMsg_YouCannotAddMoreThanXPoints), TPXToneCurves::MaxPoints));
    else
        Edited();
    return index;
}

void TPXColorCurve::DeleteCurvePoint(int index) {
    if (!fCurves.DeletePoint(fChannel, index)) {
        ReportError(LookupMsgWord(PXMsg_YouCannotDeleteTheFirstAndLastPoints));
        return;
    }
    // Deleting a point shifts the indexes of those after it, so the old selection can't be kept.
    fSelectedPoint = -1;
    Edited();
}

void TPXColorCurve::ReportError(const QString& text) {
    if (ErrorAction == pxeaBeep)
        QApplication::beep();
    else if (ErrorAction == pxeaVerbose && fInMouseDown) // the box would swallow the button's release
        QTimer::singleShot(0, this, [this, text] { ShowErrorMessage(this, text); });
    else if (ErrorAction == pxeaVerbose)
        ShowErrorMessage(this, text);
}

// Doesn't go through Edited: CurveChanged stays as it was and OnChange isn't fired.
void TPXColorCurve::ReadCurveFromStr(const QString& text) {
    fSelectedPoint = -1;
    // If a curve is faulty, those before it have already been read.
    const TControlScope show = AtEnd([this] { RebuildCurve(); });
    fCurves.ReadString(text);
}

void TPXColorCurve::LoadCurveFromFile(const QString& fileName) {
    fCurves.LoadFromFile(fileName);
    fSelectedPoint = -1;
    Edited();
}

void TPXColorCurve::SaveCurveToFile(const QString& fileName) const {
    if (!fileName.isEmpty())
        fCurves.SaveToFile(fileName);
}

void TPXColorCurve::ApplyCurve(TPXBitmap& bitmap) const {
    // An empty bitmap receives the source picture at full size first. Any other bitmap is changed
    // in place, so a second call applies the curves twice.
    if (bitmap.IsEmpty())
        bitmap.Assign(fSource);
    fCurves.Apply(bitmap);
}

// Picture and preview

void TPXColorCurve::AssignSource(const TPXBitmap& source) {
    fSource.Assign(source);
    // CountHistograms reads the rows as TRGB, so the pixels must have this layout.
    fSource.SetPixelFormat(px24RGB);
    SourceChanged();
}

void TPXColorCurve::Clear() {
    fSource.FreeImage();
    SourceChanged();
}

void TPXColorCurve::SourceChanged() {
    CurveChanged = fPreviewValid = fHistogramValid = false;
    Update();
}

TPixolanView* TPXColorCurve::PreviewPixolanView() const {
    return static_cast<TPixolanView*>(fPreviewView.data());
}

void TPXColorCurve::SetPreviewPixolanView(TPixolanView* view) {
    // The filter must leave the old view, or its resizing would still reach eventFilter.
    if (fPreviewView)
        fPreviewView->removeEventFilter(this);
    fPreviewView = view;
    if (view)
        view->installEventFilter(this);
    fPreviewValid = false;
    Update();
}

void TPXColorCurve::SetPreviewFullSize(bool fullSize) {
    if (fullSize != fPreviewFullSize)
        fPreviewValid = false;
    Set(fPreviewFullSize, fullSize);
}

bool TPXColorCurve::eventFilter(QObject* watched, QEvent* event) {
    // Delayed, as the view doesn't know its new size yet, and resizing a window sends many events.
    if (watched == fPreviewView && event->type() == QEvent::Resize && !fPreviewFullSize) {
        fPreviewValid = false;
        QTimer::singleShot(0, this, [this] {
            // Each resize event queues a call. The first one that rebuilds the preview makes the
            // flag true, and the rest do nothing.
            if (!fPreviewValid)
                Update();
        });
    }
    return TPXColorControl::eventFilter(watched, event);
}

// The order matters: the histograms are counted from the preview if there is one, the background
// contains the histogram, and the curve is drawn on a copy of the background.
void TPXColorCurve::Update() {
    if (!fPreviewValid)
        RebuildPreview();
    if (!fHistogramValid)
        CountHistograms();
    DrawBackground();
    RebuildCurve();
}

// Size, theme and enabled state don't affect the preview, so only the drawing is renewed, without
// a pass over the picture.
void TPXColorCurve::LookChanged() {
    DrawBackground();
    DrawCurve();
}

void TPXColorCurve::RebuildPreview() {
    TPixolanView* view = PreviewPixolanView();
    // fPreviewValid stays false here, so the next Update tries again.
    if (fSource.IsEmpty() || !view || view->IsInUpdate())
        return;
    TSize size{fSource.Width(), fSource.Height()};
    // A picture smaller than the view both ways keeps its size. In a view of 800 by 600, one of
    // 400 by 300 stays as it is, while 1600 by 300 is fitted.
    if (!fPreviewFullSize && (size.Width >= view->Width() || size.Height >= view->Height()))
        size = CalcFitSize(size, {view->Width(), view->Height()}, false, true);
    fSource.AssignTo(fPreview, -std::max(size.Width, 1), -std::max(size.Height, 1), view->ZoomFilter());
    fPreviewValid = true;
}

void TPXColorCurve::CountHistograms() {
    fHistograms = {};
    if (fSource.IsEmpty())
        return;
    // The smaller preview is quicker to count, and DrawHistogram needs only the proportions
    // between the counts.
    const TPXBitmap& picture = fPreviewValid ? fPreview : fSource;
    for (int y = 0; y < picture.Height(); ++y)
        for (const TRGB color : std::span(picture.Row<TRGB>(y), size_t(picture.Width()))) {
            // The combined channel counts the mean, rounded down: (10, 20, 40) adds one to level
            // 23.
            ++fHistograms[pxccRGB][(color.r + color.g + color.b) / 3];
            ++fHistograms[pxccRed][color.r];
            ++fHistograms[pxccGreen][color.g];
            ++fHistograms[pxccBlue][color.b];
        }
    fHistogramValid = true;
}

void TPXColorCurve::RebuildCurve() {
    // Set before the work, so that a failure isn't repeated at every paint.
    fCurveValid = true;
    DrawCurve();
    TPixolanView* view = PreviewPixolanView();
    if (!view || !fPreviewValid)
        return;
    const TControlScope locked = view->LockedPaint();
    // The curves must start from a fresh copy each time. Applied to the picture already in the
    // view, they would add up with every edit. Painting is locked so that the uncorrected copy
    // doesn't show in between.
    view->PXBitmap()->Assign(fPreview);
    ApplyCurve(*view->PXBitmap());
}

// Mouse

void TPXColorCurve::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
    TPXColorControl::MouseDown(button, shift, x, y);
    fMousePos = {x, y};
    fSelectedPoint = -1;
    if (PlotFrame().IsEmpty())
        return;
    // Tells ReportError to delay its message box until the press has been handled.
    const TControlScope pressed = Temporarily(fInMouseDown, true);
    const TPoint at = PixelToLevels(fMousePos);
    // The reach is measured in levels, not pixels: with a PointSize of 6, a press up to 4 levels
    // away on both axes selects the point. If several are in reach, the first in the list wins.
    const int reach = PointSize / 2 + 1;
    const std::vector<TPoint>& points = fCurves.Points(fChannel);
    const auto hit = std::ranges::find_if(
        points, [&](TPoint p) { return std::abs(p.X - at.X) <= reach && std::abs(p.Y - at.Y) <= reach; });
    if (hit != points.end()) {
        fSelectedPoint = int(hit - points.begin());
        Fire(OnCurveEdit, *this, ctPointSelected, fSelectedPoint);
    }
    if (shift.Has(ssLeft) && fSelectedPoint < 0 && EditingOptions.Has(cePointAddition)) {
        fSelectedPoint = AddCurvePoint(at);
        Fire(OnCurveEdit, *this, ctPointAdded, fSelectedPoint);
    } else if (shift.Has(ssRight) && fSelectedPoint >= 0 && EditingOptions.Has(cePointRemoval)) {
        DeleteCurvePoint(fSelectedPoint);
        Fire(OnCurveEdit, *this, ctPointRemoved, fSelectedPoint);
    }
}

void TPXColorCurve::MouseMove(TShiftState shift, int x, int y) {
    TPXColorControl::MouseMove(shift, x, y);
    fMousePos = {x, y};
    const bool vertical = EditingOptions.Has(cePointAdjustment),
               sideways = EditingOptions.Has(cePointMovement);
    // A handler of `OnChange` may have removed the point.
    const bool holdsPoint = fSelectedPoint >= 0 && fSelectedPoint < GetCurvePointCount(fChannel);
    if (!shift.Has(ssLeft) || !holdsPoint || !(vertical || sideways) || PlotFrame().IsEmpty()) {
        if (fDisplayOptions.Has(coCursorSight))
            Invalidate();
        return;
    }
    const TPoint from = GetCurvePoint(fChannel, fSelectedPoint), to = PixelToLevels(fMousePos);
    // Each axis needs its own option. With cePointAdjustment alone, dragging the point (64, 64) to
    // (80, 100) moves it to (64, 100).
    fCurves.MovePoint(fChannel, fSelectedPoint, {sideways ? to.X : from.X, vertical ? to.Y : from.Y});
    // The preview waits for the next paint, so that many moves cost one pass over the picture.
    fCurveValid = false;
    Invalidate();
    Fire(OnCurveEdit, *this, ctPointMoved, fSelectedPoint);
    CurveChanged = true;
    Fire(OnChange, *this);
}

void TPXColorCurve::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
    TPXColorControl::MouseUp(button, shift, x, y);
    // The last move may not have been painted yet, so the preview is brought up to date here.
    RebuildCurve();
}

void TPXColorCurve::MouseLeave() {
    TPXColorControl::MouseLeave();
    // This position is outside the plot, so Paint draws no cursor sight.
    fMousePos = {-1, -1};
    Invalidate();
}

}
