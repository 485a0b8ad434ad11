/*
 * Keeps the two rulers of a TPixolanView in step with the picture's position, zoom and unit, and
 * paints them along the view's edges. Update works out how many picture pixels make up a unit, and
 * Measure turns that, the zoom and the scroll position into a ruler's size, scale and origin.
 * Paint and PaintRulerGuides rely on the scale from the last Update, so it has to run after such a
 * change. fWasUnits remembers the unit of that Update, which tells the next one whether grip
 * positions need converting. Events of the rulers are passed on through the view.
 */
#include "viewer/rulers/ruler_params.h"

#include "foundation/geometry/measuring.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/pxsettings.h"
#include "params/io_params.h"
#include "viewer/pixolanview.h"
#include "viewer/services/view_document.h"

namespace pixolan {

namespace {

// An owner of another class ends construction with an exception, so the rest of the code can use
// fOwner as a view without checking.
TPixolanView& AsView(TCustomControl& owner) {
    if (auto* view = dynamic_cast<TPixolanView*>(&owner))
        return *view;
    throw EPXException(QStringLiteral("Only TPixolanView supported"));
}

// Returns a handler that calls whatever `event` holds at that time.
template <typename Event>
Event Forwarding(TPixolanView& view, const Event& event) {
    // Both captures are references: `event` must live as long as the ruler's handler, and a
    // handler assigned to it later works at once. The arguments are passed on as they came,
    // without copies, so a change made through a reference reaches the ruler.
    return [&view, &event](auto&&... arguments) { view.Fire(event, arguments...); };
}

struct TFrequencies {
    double Label, Tick;
};

// The label step is a whole multiple of the tick step, so long ticks fall on short ones: 0.25 /
// 0.03125 makes 8 parts, 0.25 / 0.05 makes 5. The ruler doubles both steps when the labels get too
// close.
TFrequencies FrequenciesOf(TPXUnits units) {
    switch (units) {
    case pxuPixels:
        return {100, 10};
    case pxuInches:
    case pxuFeet:
    case pxuYards:
    case pxuMiles:
        return {0.25, 0.03125};
    case pxuKM:
    case pxuMeters:
    case pxuCentimeters:
        return {0.25, 0.05};
    default:
        return {2.5, 0.5};
    }
}

}

TPXViewRulerParams::TPXViewRulerParams(TCustomControl& owner)
    : OnRulerGripPosChange{AsView(owner).OnRulerGripPosChange},
      OnRulerGripClick{AsView(owner).OnRulerGripClick},
      OnRulerGripDblClick{AsView(owner).OnRulerGripDblClick}, OnRulerClick{AsView(owner).OnRulerClick},
      OnRulerGetText{AsView(owner).OnRulerGetText}, fOwner(AsView(owner)), fHorzRuler(owner),
      fVertRuler(owner) {
    fVertRuler.RulerDir = rdVertical;
    for (TPXRuler* ruler : {&fHorzRuler, &fVertRuler}) {
        ruler->LabelPrecision = 2;
        ruler->RulerColor = clBtnShadow;
        ruler->SetGripColorDefault(cl3DLight);
        ruler->SetGripsKind(0, gkLine);
        // GetGripPoints returns nothing for this position, so the cursor's grip stays invisible
        // until it gets a real one.
        ruler->SetGripsPos(0, HiddenGripPos);
        ruler->OnRulerGripPosChange = Forwarding(fOwner, OnRulerGripPosChange);
        ruler->OnRulerGripClick = Forwarding(fOwner, OnRulerGripClick);
        ruler->OnRulerGripDblClick = Forwarding(fOwner, OnRulerGripDblClick);
        ruler->OnRulerClick = Forwarding(fOwner, OnRulerClick);
        ruler->OnRulerGetText = Forwarding(fOwner, OnRulerGetText);
    }
    // The vertical ruler has a font of its own, so the new one must be copied to it before Update
    // has both rulers painted again.
    Font().OnChange = [this] {
        fVertRuler.Font() = Font();
        Update(true);
    };
}

// Position and size

void TPXViewRulerParams::UpdateView() {
    fOwner.Update();
}

bool TPXViewRulerParams::IsShown(const TPXRuler& ruler) const {
    return fOwner.ShowRulers().Has(ruler.RulerDir);
}

// Returns the pixels that a ruler takes up at one side of the view, or 0 when it is hidden or lies
// at the opposite side. The stored sizes are unscaled: a height of 20 at a scale of 1.5 gives 30.
int TPXViewRulerParams::AreaAt(const TPXRuler& ruler, TGripsDir side) const {
    if (!IsShown(ruler) || ruler.GripsDir != side)
        return 0;
    return RoundCoordinate(ruler.SizeScale() * (ruler.RulerDir == rdHorizontal ? fHorzHeight : fVertWidth));
}

TRect TPXViewRulerParams::RectOf(const TPXRuler& ruler) const {
    // This rectangle is empty: no point lies in it, and Paint finds no overlap with the clip area.
    if (!IsShown(ruler))
        return {0, 0, -1, -1};
    const TRect inside = fOwner.AreaInsideRulers();
    const TSize client = fOwner.ViewClientSize();
    const bool first = ruler.GripsDir == gdUp;
    // A ruler extends along the inner area only. The square where two rulers meet belongs to
    // neither and is left to PaintCorner.
    if (ruler.RulerDir == rdHorizontal)
        return {inside.Left, first ? 0 : inside.Bottom, inside.Right, first ? inside.Top : client.Height};
    return {first ? 0 : inside.Right, inside.Top, first ? inside.Left : client.Width, inside.Bottom};
}

// Returns the client coordinate of the ruler's first pixel.
int TPXViewRulerParams::StartOf(const TPXRuler& ruler) const {
    return ruler.RulerDir == rdHorizontal ? RulerAreaLeft() : RulerAreaTop();
}

bool TPXViewRulerParams::PtOverRuler(int x, int y) const {
    return HorzRulerRect().Contains({x, y}) || VertRulerRect().Contains({x, y});
}

// Units and scale

void TPXViewRulerParams::SetUnits(TPXUnits units) {
    // Setting the same unit again changes nothing, so frequencies that were set by hand survive.
    // Grip positions are converted later, in Update.
    if (std::exchange(fUnits, units) == units)
        return;
    fHorzRuler.LabelFrequency = fVertRuler.LabelFrequency = FrequenciesOf(units).Label;
    SetFrequency(FrequenciesOf(units).Tick);
}

// Returns how many pixels of the picture stand for one inch of the object that it shows.
TDPoint TPXViewRulerParams::Resolution() const {
    const TPXViewDocument* document = fOwner.ShownDocument();
    const TDPoint scale(fOwner.ScaleX(), fOwner.ScaleY());
    if (!document)
        return fOwner.LayersIOParams().MeasuringDpi(scale);
    const double page = document->PixelsPerInch();
    return {page * scale.X, page * scale.Y};
}

double TPXViewRulerParams::PixelsPerUnit(const TPXRuler& ruler) const {
    return ruler.RulerDir == rdHorizontal ? fPixelsPerUnit.X : fPixelsPerUnit.Y;
}

// Returns the length of all layers or of the document's page, in pixels. An inverted ruler has its 0 at that
// end.
int TPXViewRulerParams::LayersLength(const TPXRuler& ruler) const {
    const TPXViewDocument* document = fOwner.ShownDocument();
    const TRect rect = document ? document->PageRect() : RectangleToRect(fOwner.fLayersRect);
    return ruler.RulerDir == rdHorizontal ? rect.Width() : rect.Height();
}

void TPXViewRulerParams::Update(bool doInvalidate) {
    // Without a visible ruler nothing is recorded either. A change of unit therefore stays
    // pending, and the grips are converted by the first Update that finds a ruler shown.
    if (fOwner.ShowRulers().IsEmpty())
        return;
    const TDPoint dpi = Resolution();
    // Written as a negation so that a resolution that is not a number also falls back to pixels.
    if (!(dpi.X >= 1 && dpi.Y >= 1))
        fUnits = pxuPixels;
    const TDPoint pixel = GetPixelSizeInUnit(fUnits, dpi.X, dpi.Y);
    // The size of a pixel is turned into pixels per unit: at 96 dpi, 1/96 inch becomes 96. The old
    // values are kept for converting the grips below.
    const TDPoint before = std::exchange(fPixelsPerUnit, {1 / pixel.X, 1 / pixel.Y});
    Measure(fHorzRuler);
    Measure(fVertRuler);
    if (doInvalidate)
        fOwner.Invalidate();
    // Grips are converted for a new unit, not for a mere change of resolution. From inches at 96
    // pixels to pixels at 1 the factor is 96, so a grip at 2 moves to 192 and still marks the same
    // place.
    if (std::exchange(fWasUnits, fUnits) != fUnits) {
        const TDPoint factor{before.X / fPixelsPerUnit.X, before.Y / fPixelsPerUnit.Y};
        fHorzRuler.RescaleGrips(factor.X);
        fVertRuler.RescaleGrips(factor.Y);
    }
}

void TPXViewRulerParams::Measure(TPXRuler& ruler) {
    const bool horizontal = ruler.RulerDir == rdHorizontal;
    const auto along = [horizontal](auto x, auto y) { return horizontal ? x : y; };
    const TRect inside = fOwner.AreaInsideRulers();
    const int length = along(inside.Width(), inside.Height());
    const int thickness = AreaAt(ruler, ruler.GripsDir);
    const double zoom = along(fOwner.ZoomX(), fOwner.ZoomY()) / 100;
    const double dotPerUnit = zoom * PixelsPerUnit(ruler);
    // ViewX won't do here: a magnified picture scrolls by whole pixels of its own.
    const TPoint corner = fOwner.TopLeftCorner(), page = fOwner.PageOrigin();
    // The pixel where the picture starts, counted from the ruler's first pixel. It is negative
    // once the picture is scrolled past that point.
    const double first = along(corner.X, corner.Y) + along(page.X, page.Y) * zoom - StartOf(ruler);
    const double last = first + LayersLength(ruler) * zoom;
    TPXLayer& background = fOwner.LayerAt(0);
    // Without a document, values count as valid up to the end of layer 0, even if other layers
    // reach further.
    const int picture = fOwner.ShownDocument()
                            ? LayersLength(ruler)
                            : along(background.OriginalWidth(), background.OriginalHeight());

    // The lock gathers the changes below into one. UnlockUpdate is told not to invalidate, because
    // Update does that once for both rulers.
    ruler.LockUpdate();
    ruler.SetOffsetX(0);
    ruler.SetOffsetY(0);
    ruler.UpdateSize(along(length, thickness), along(thickness, length));
    // The zoom plays no part here: 960 pixels at 96 per inch end at 10 inches at any zoom.
    ruler.LastValidValue = picture / PixelsPerUnit(ruler);
    ruler.SetDotPerUnit(dotPerUnit);
    // With first = -96 and 192 dots per unit the ruler starts at 0.5. An inverted ruler counts
    // from the picture's end: if that lies at 500 and the ruler is 400 long, its far edge stands
    // for 100 pixels.
    ruler.SetViewPos((ruler.Inverted ? last - length : -first) / dotPerUnit);
    ruler.UnlockUpdate(true, false);
}

// Painting

void TPXViewRulerParams::Paint(TCanvas& canvas) {
    if (IsShown(fHorzRuler) && IsShown(fVertRuler))
        PaintCorner(canvas);
    for (TPXRuler* ruler : {&fHorzRuler, &fVertRuler})
        if (const TRect rect = RectOf(*ruler); !Intersection(rect, canvas.ClipRect()).IsEmpty())
            ruler->DrawToCanvas(canvas, rect.Left, rect.Top);
}

// Extends the two bands until they meet.
void TPXViewRulerParams::PaintCorner(TCanvas& canvas) {
    using TElement = TPXRuler::TElement;
    const TRect corner{VertRulerRect().Left, HorzRulerRect().Top, VertRulerRect().Right,
                       HorzRulerRect().Bottom};
    // `inner` is the part of the corner that neither band covers. With a corner of 30 by 30 at the
    // top left and bands of 17, it runs from 17 to 30 both ways. The corner is filled with the
    // band's colour first and `inner` painted over it.
    const bool left = VertPos() == gdLeft, top = HorzPos() == gdUp;
    TRect inner = corner;
    (left ? inner.Left : inner.Right) += (left ? 1 : -1) * fVertRuler.GetBandSize();
    (top ? inner.Top : inner.Bottom) += (top ? 1 : -1) * fHorzRuler.GetBandSize();
    const TBrush brush = std::exchange(canvas.Brush(), {});
    canvas.Brush().SetColor(fHorzRuler.ElementColor(TElement::Band));
    canvas.FillRect(corner);
    canvas.Brush().SetColor(fHorzRuler.ElementColor(TElement::GripRow));
    if (!inner.IsEmpty())
        canvas.FillRect(inner);
    canvas.Brush() = brush;
    // One pixel closes the gap where the border lines of the two rulers meet.
    if (ShowBorder())
        canvas.SetPixels(left ? corner.Right - 1 : corner.Left, top ? corner.Bottom - 1 : corner.Top,
                         fHorzRuler.ElementColor(TElement::Border));
}

// One visible ruler is enough for lines in both directions, since Measure gives a hidden ruler its
// length and scale too. Lines stand at the long ticks, including those whose number PaintLabels
// left out for lack of room.
void TPXViewRulerParams::PaintRulerGuides(TCanvas& canvas) {
    if (fOwner.ShowRulers().IsEmpty())
        return;
    const TRect inside = fOwner.AreaInsideRulers();
    canvas.Pen() = PXGlobalSettings().GridPen();
    for (const TPXRuler::TMark& mark : fVertRuler.LabelMarks())
        if (mark.Pixel > 0 && mark.Pixel < inside.Height()) {
            canvas.MoveTo(inside.Left, inside.Top + mark.Pixel);
            canvas.LineTo(inside.Right, inside.Top + mark.Pixel);
        }
    for (const TPXRuler::TMark& mark : fHorzRuler.LabelMarks())
        if (mark.Pixel > 0 && mark.Pixel < inside.Width()) {
            canvas.MoveTo(inside.Left + mark.Pixel, inside.Top);
            canvas.LineTo(inside.Left + mark.Pixel, inside.Bottom);
        }
}

}
