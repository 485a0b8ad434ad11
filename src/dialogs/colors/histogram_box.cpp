/*
 * Shows a histogram and lets the user mark a level or a range of levels in it with the mouse. A
 * count of the attached picture or of a given bitmap, or a finished histogram, goes through Show
 * to LookChanged, which renders it into fPicture and stores the plot's left edge. Paint only
 * copies that picture and draws the selection over it. The mouse methods turn columns into levels
 * with that same left edge, so they rely on the latest rendering.
 */
#include "dialogs/histogrambox.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/desktop/dialogs.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

TPXHistogram CountInAnyFormat(const TPXBitmap& bitmap, const TRect& region, THistogramKind kind,
                              const TPXMask* mask = nullptr) {
    // These formats are counted as they are. Anything else is first converted into a temporary
    // 24-bit copy, so the caller's bitmap keeps its format.
    if (TPXPixelFormats{pxNull, px8g, px16g, px24RGB, px32RGB}.Has(bitmap.PixelFormat()))
        return CalcHistogram(bitmap, region, kind, mask);
    TPXBitmap colors(bitmap.Width(), bitmap.Height(), px24RGB);
    colors.CopyAndConvertFormat(bitmap);
    return CalcHistogram(colors, region, kind, mask);
}

}

THistogramBox::THistogramBox(QWidget* parent) : TPXColorControl(parent, {256, 105}) {
    fLook.Font = GetScaledDialogFont(nullptr);
    Update();
}

TPixolanProc* THistogramBox::AttachedPixolanProc() const {
    return static_cast<TPixolanProc*>(fProc.data());
}

void THistogramBox::SetAttachedPixolanProc(TPixolanProc* proc) {
    fProc = proc;
    // A new component only drops the shown histogram, and the next LookChanged finds none and
    // counts then. Without a component, an empty histogram of 256 levels is shown at once.
    if (proc)
        fShown.reset();
    else
        Clear();
}

void THistogramBox::Update() {
    TPixolanProc* proc = AttachedPixolanProc();
    if (!proc || !proc->AttachedPXBitmap()) {
        Show(fLastHistogram);
        return;
    }
    auto* view = dynamic_cast<TPixolanView*>(proc->AttachedPixolan());
    if (view && view->IsEmpty()) {
        Clear();
        return;
    }
    // The component's own count would convert the picture, and reduce its bit depth.
    const TPixolanProc::TSelection selection = proc->GetReSel();
    Show(CountInAnyFormat(*proc->AttachedPXBitmap(), selection.Rect, fLook.Kind,
                          selection.Active ? selection.Mask.get() : nullptr));
}

void THistogramBox::UpdateFromBitmap(const TPXBitmap& bitmap) {
    UpdateFromHistogram(CountInAnyFormat(bitmap, {0, 0, bitmap.Width(), bitmap.Height()}, fLook.Kind));
}

void THistogramBox::UpdateFromHistogram(const TPXHistogram& histogram) {
    fLastHistogram = histogram;
    Show(fLastHistogram);
}

void THistogramBox::Clear() {
    UpdateFromHistogram(TPXHistogram(256));
}

void THistogramBox::GetPXBitmap(TPXBitmap& dest, int width, int height, int borderWidth) const {
    // A border wider than half the picture leaves a size of 0 instead of a negative one. The look
    // is used as set, without the theme and scaling that LookChanged applies.
    TBitmap picture(std::max(width - 2 * borderWidth, 0), std::max(height - 2 * borderWidth, 0), pf24bit);
    DrawHistogram(picture, fLastHistogram, fLook);
    dest.Assign(picture);
    if (borderWidth > 0)
        dest.ResizeBorders(borderWidth, borderWidth, borderWidth, borderWidth, ColorToRGB(fLook.Background));
}

void THistogramBox::SetBackground(TColor color) {
    fLook.Background = color;
    Update();
}

// Drawing

void THistogramBox::Show(const TPXHistogram& histogram) {
    fShown = histogram;
    LookChanged();
}

void THistogramBox::LookChanged() {
    // Each path through Update ends in Show, which sets fShown before it calls this method again,
    // so the recursion stops after one round.
    if (!fShown) {
        Update();
        return;
    }
    // Works on a copy, because fLook must keep the colours and font height as they were set.
    // Otherwise each call would scale the font again.
    THistogramLook look = fLook;
    // A plot that stays white under a dark theme keeps its dark text.
    look.Background = Themed(look.Background);
    if (look.Background != fLook.Background) {
        look.GrayColor = Themed(look.GrayColor == clBlack ? clWindowText : look.GrayColor);
        look.Font.SetColor(Themed(look.Font.Color()));
    }
    look.Font.SetHeight(Scaled(look.Font.Height()));
    fPicture.SetSize(ClientWidth(), ClientHeight());
    fPlotLeft = DrawHistogram(fPicture, *fShown, look);
    Invalidate();
}

void THistogramBox::Paint() {
    CopyFrom(fPicture, ClientRect());
    if (fMouseInteract == mhNone || MinSelected() < 0 || MaxSelected() < 0)
        return;
    // SetEnd stores one end at a time and may leave them reversed, so they are put in order before
    // the range is drawn.
    OrderEnds();
    const int left = ColumnOf(MinSelected());
    TCanvas& canvas = Canvas();
    canvas.Pen().SetColor(fSelectionColor);
    canvas.Brush().SetStyle(bsClear);
    if (fMouseInteract == mhSelectRange) {
        canvas.Rectangle({left, 0, ColumnOf(MaxSelected()) + 1, ClientHeight()});
    } else {
        canvas.MoveTo(left, 0);
        canvas.LineTo(left, ClientHeight());
    }
}

// Selection

void THistogramBox::SetMouseInteract(THistogramMouseInteract interact) {
    fMouseInteract = interact;
    Invalidate();
}

void THistogramBox::SetSelectionColor(TColor color) {
    fSelectionColor = color;
    Invalidate();
}

int THistogramBox::LevelAt(int x) const {
    // At least 1, so that a control narrower than its labels causes no division by zero. For a
    // width of 256, a plot from column 30 and a last level of 255, the span is 225 and x = 120
    // gives level 102.
    const double span = std::max(ClientWidth() - fPlotLeft - 1, 1);
    return ClampInt(int(std::lround(LastLevel() * (double(x) - fPlotLeft) / span)), 0, LastLevel());
}

int THistogramBox::ColumnOf(int level) const {
    // The inverse of LevelAt: with the same numbers, level 102 leads back to column 120.
    return fPlotLeft + int(std::lround((ClientWidth() - fPlotLeft - 1.0) * level / LastLevel()));
}

void THistogramBox::SetEnd(int end, int level) {
    // A negative level removes the whole selection, not just one end.
    if (level < 0)
        fEnds = {-1, -1};
    else
        fEnds[end] = std::min(level, LastLevel());
    Invalidate();
}

void THistogramBox::OrderEnds() {
    if (fMouseInteract != mhSelectRange || fEnds[0] <= fEnds[1])
        return;
    std::swap(fEnds[0], fEnds[1]);
    // The drag follows the mark when the ends change places. If end 0 is dragged from 50 past end
    // 1 at 100 to 120, the ends become 100 and 120, and end 1 is now the dragged one.
    if (fDraggedEnd >= 0)
        fDraggedEnd = 1 - fDraggedEnd;
}

void THistogramBox::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
    TPXColorControl::MouseDown(button, shift, x, y);
    if (button != mbLeft || fMouseInteract == mhNone || x < fPlotLeft)
        return;
    if (fMouseInteract == mhSelectValue) {
        fDraggedEnd = 0;
    } else {
        fDraggedEnd = DistanceTo(0, x) < DistanceTo(1, x) ? 0 : 1;
        // Without a selection the other end is -1 and becomes 0 here. A first click at level 120
        // therefore selects 0 to 120, whichever end was taken.
        fEnds[1 - fDraggedEnd] = std::max(fEnds[1 - fDraggedEnd], 0);
    }
    fEnds[fDraggedEnd] = LevelAt(x);
    OrderEnds();
    Invalidate();
}

void THistogramBox::MouseMove(TShiftState shift, int x, int y) {
    TPXColorControl::MouseMove(shift, x, y);
    if (fMouseInteract == mhNone)
        return;
    if (fDraggedEnd >= 0) {
        fEnds[fDraggedEnd] = LevelAt(x);
        OrderEnds();
        Invalidate();
        Fire(OnSelectionChanging, *this);
    }
    const bool nearEnd = fEnds[0] >= 0 && std::min(DistanceTo(0, x), DistanceTo(1, x)) <= Scaled(3);
    setCursor(CursorOf(nearEnd && x >= fPlotLeft - 1 ? crSizeWE : crDefault));
}

void THistogramBox::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
    TPXColorControl::MouseUp(button, shift, x, y);
    // Ends the drag and tells whether there was one, so a release without a drag fires no event.
    // The handlers already see the drag as finished.
    if (std::exchange(fDraggedEnd, -1) < 0)
        return;
    Invalidate();
    Fire(OnSelectionChanging, *this);
    Fire(OnSelectionChanged, *this);
}

}
