// The crop's frame under the mouse, and on the screen.
#include "viewer/tools/crop_tool.h"

#include <algorithm>
#include <cmath>

#include "bitmap/pxgdiplus.h"
#include "foundation/geometry/fitting.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/measuring.h"
#include "foundation/geometry/rectangles.h"
#include "viewer/input/cursor_images.h"
#include "viewer/painting/grips.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// Degrees. While the rotation key is held, the turn since the press is rounded to this step, not
// the resulting angle: a frame that stood at 7 goes to 22, then 37.
constexpr int RotationStep = 15;
constexpr int ShortestDrag = 3; // client pixels; a shorter drag begins no frame

// Returns pxNone unless the frame is being sized.
TPXGrip GripOf(TPXCropToolInteractionState state) {
    // The order must follow the sizing states of TPXCropToolInteractionState, as the state's
    // distance from pxctisTOP_LEFT_SIZE is the index here.
    static constexpr TPXGrip Grips[] = {pxTopLeft,     pxTopSide,    pxTopRight,   pxRightSide,
                                        pxBottomRight, pxBottomSide, pxBottomLeft, pxLeftSide};
    return state >= pxctisTOP_LEFT_SIZE && state <= pxctisLEFT_SIZE ? Grips[state - pxctisTOP_LEFT_SIZE]
                                                                    : pxNone;
}

TDPoint GripPoint(const TCropFrame& frame, TPXGrip grip) {
    // Needs a real grip: pxNone has no place among the eight points.
    return GripPointsOf(frame)[grip - pxTopLeft];
}

TDPoint Between(TDPoint from, TDPoint to, double share) {
    return {from.X + share * (to.X - from.X), from.Y + share * (to.Y - from.Y)};
}

// The conversion from the screen may have made a whole number a little too small.
TDPoint PixelAt(TDPoint position) {
    // 11.9999999 becomes 12, while 11.5 stays in pixel 11.
    return {std::floor(position.X + 1e-6), std::floor(position.Y + 1e-6)};
}

// Must run before the copy, because more than four points would be written past the end of a
// frame.
void CheckFourPoints(size_t count) {
    if (count != 4)
        throw EPXException(QStringLiteral("Array must contain 4 points"));
}

}

TPXCropToolInteraction::TPXCropToolInteraction(TPixolanView& parent) : TPXUserInteraction(parent) {
    fCancelOnModeChange = true;
}

// The frame

TCropFrame TPXCropToolInteraction::BitmapPolygon() const {
    // A rectangle is stored by its outer edges, so one that covers the first ten columns runs from
    // 0 to 10 in fFrame and is reported as 0 to 9.
    return fMode == pxctmRectangle ? PixelsWithin(fFrame) : fFrame;
}

void TPXCropToolInteraction::GetBitmapPolygon(std::span<TDPoint> points) const {
    CheckFourPoints(points.size());
    std::ranges::copy(BitmapPolygon(), points.begin());
}

void TPXCropToolInteraction::SetBitmapPolygon(const TRect& rect) {
    // Goes from outermost pixels to outer edges, the reverse of what BitmapPolygon reports.
    // Neither the locks nor pxcoLimitToBounds are applied to a frame that is set this way.
    Select(AroundPixels(FrameOfRect(OrderRect(rect))));
}

void TPXCropToolInteraction::SetBitmapPolygon(std::span<const TDPoint> points) {
    CheckFourPoints(points.size());
    TCropFrame frame;
    std::ranges::copy(points, frame.begin());
    Select(fMode == pxctmRectangle ? AroundPixels(frame) : frame);
}

// Puts a frame in place as if a drag had just ended, so that it is painted and Enact accepts it.
// Rotation stays as it was.
void TPXCropToolInteraction::Select(const TCropFrame& frame) {
    fFrame = frame;
    fState = pxctisSELECTED;
    fSelectionValid = true;
    Refresh();
}

void TPXCropToolInteraction::SetMode(TPXCropToolInteractionMode mode) {
    // The new mode is stored in each case. Only the way from perspective to rectangle needs a new
    // frame, since a rectangle is already a valid frame in perspective.
    if (std::exchange(fMode, mode) != pxctmPerspective || mode != pxctmRectangle)
        return;
    const TCropFrame& p = fFrame;
    Select(FrameOfRect(TDRect(std::max(p[0].X, p[3].X), std::max(p[0].Y, p[1].Y), std::max(p[1].X, p[2].X),
                              std::max(p[2].Y, p[3].Y))));
    TakePixels();
}

TCropFrame TPXCropToolInteraction::ToScreen(TCropFrame frame) const {
    for (TDPoint& corner : frame)
        corner = ToScreen(corner);
    return frame;
}

TCropFrame TPXCropToolInteraction::ToBitmap(TCropFrame frame) const {
    for (TDPoint& corner : frame)
        corner = ToBitmap(corner);
    return frame;
}

TDPoint TPXCropToolInteraction::ScreenPixelsPerPixel() const {
    // Taking the difference of two converted points removes the scroll position and leaves the
    // zoom, which may differ across and down.
    const TDPoint first = ToScreen(TDPoint(0, 0)), next = ToScreen(TDPoint(1, 1));
    return {next.X - first.X, next.Y - first.Y};
}

// Leaves fFrame as it is, because fSelectionValid tells whether it counts. What happens to the
// upright layer is up to the caller: GiveUp takes it back, Enact keeps it.
void TPXCropToolInteraction::Clear() {
    fState = pxctisUNSELECTED;
    Rotation = 0;
    fSelectionValid = false;
    fRendering.Drop(fParent);
    RestoreCursor();
}

void TPXCropToolInteraction::SetSelected(bool selected) {
    // During a drag the state isn't pxctisSELECTED, so the drag goes on.
    if (!selected && Selected())
        Cancel();
}

void TPXCropToolInteraction::SetEnabled(bool enabled) {
    fEnabled = enabled;
    fRendering.Drop(fParent);
}

void TPXCropToolInteraction::Cancel() {
    if (fState == pxctisUNSELECTED)
        return;
    // The frame is gone before the event is fired, so a handler finds the tool unselected.
    GiveUp();
    DoUserInteraction(pxiCropCanceled, 0);
}

// Reports nothing itself, since it also serves a mere click and an Enact that has nothing to cut
// off.
void TPXCropToolInteraction::GiveUp() {
    Clear();
    const TControlScope own = OwnChanges();
    fUpright.TakeBack(fParent);
}

void TPXCropToolInteraction::Reset() {
    // Must come before Cancel, which reaches TakeBack through GiveUp.
    fUpright.Keep();
    Cancel();
}

// Grips

static int RotationGripDistance(const TPixolanView& view) {
    // In client pixels from the middle of the bottom side. With a grip size of 5 the grip's centre
    // is 60 away, and the line to it ends at 50.
    return 12 * view.SelectionGripStyle().Size;
}

// Returns a point straight out from the middle of the bottom side, or straight in when the grip would
// otherwise lie outside the view.
TDPoint TPXCropToolInteraction::BelowFrame(double distance) const {
    const TCropFrame shown = RotatedPolygon();
    TDPoint middle = GripPoint(shown, pxBottomSide);
    // In perspective, a frame that is dragged upwards has its bottom side above its top side, so
    // the lower of the two is taken.
    if (fState == pxctisCREATING)
        middle.Y = std::max(middle.Y, GripPoint(shown, pxTopSide).Y);
    // Equal radii make this a circle. At Rotation 0 the angle of -90 points straight down, and a
    // negative distance leads to the opposite side.
    const auto at = [&](double way) { return DPointOnEllipse(middle, way, way, Rotation - 90); };
    const TDPoint grip = at(RotationGripDistance(fParent));
    // The grip's own distance decides the direction, whatever distance is asked for. Thus the line
    // and the grip go the same way.
    return at(PointInRectIncl(grip.X, grip.Y, fParent.ClientRect()) ? distance : -distance);
}

TRect TPXCropToolInteraction::RotationGripRect() const {
    return GripRectAround(BelowFrame(RotationGripDistance(fParent)), 2 * fParent.SelectionGripStyle().Size);
}

TPXCropToolInteractionState TPXCropToolInteraction::HitTest(TPoint point) const {
    if (fState == pxctisUNSELECTED)
        return pxctisUNSELECTED;
    // A part whose option is off gives pxctisUNSELECTED at once, without trying the parts below
    // it. With resizing off, a press on a size grip therefore doesn't move the frame.
    const auto ifAllowed = [this](TPXCropToolOption option, int state) {
        return Options.Has(option) ? TPXCropToolInteractionState(state) : pxctisUNSELECTED;
    };
    const TCropFrame shown = RotatedPolygon();
    // In a tiny frame the grips overlap and the first state wins. The side grips respond even when
    // ExtendedGrips is off and just the corners are drawn.
    for (int state = pxctisTOP_LEFT_SIZE; state <= pxctisLEFT_SIZE; ++state) {
        const TDPoint grip = GripPoint(shown, GripOf(TPXCropToolInteractionState(state)));
        if (PointInRectIncl(point.X, point.Y, GripRectAround(grip, fParent.SelectionGripStyle().Size)))
            return ifAllowed(pxcoAllowResizing, state);
    }
    const TPXCropToolInteractionState turning = ifAllowed(pxcoAllowRotating, pxctisROTATE);
    const bool hasGrip = Options.Has(pxcoRotationGrip);
    // Tested before the inside of the frame, because BelowFrame may have put this grip there.
    if (hasGrip && turning != pxctisUNSELECTED && PointInRectIncl(point.X, point.Y, RotationGripRect()))
        return turning;
    if (PointInDPolygon(point.X, point.Y, shown))
        return ifAllowed(pxcoAllowMoving, pxctisMOVING);
    // With a rotation grip, a press beside the frame hits nothing, which lets MouseDownExclusive
    // begin a new frame.
    return hasGrip ? pxctisUNSELECTED : turning;
}

// The mouse

bool TPXCropToolInteraction::MouseDownExclusive(TMouseButton button, TShiftState, int x, int y) {
    if (button != mbLeft)
        return false;
    RequireImageLayer(fParent, "Cropping");
    // The press is taken, but no drag begins.
    if (fParent.PXBitmap()->IsEmpty())
        return true;
    // Precedes the conversion below, which depends on how the layer lies. Without a frame this
    // waits for Create.
    if (fState != pxctisUNSELECTED)
        fParent.MakeCurrentLayerUpright();
    // Each move is calculated from these values and not from the previous move, so rounding
    // doesn't add up during a drag.
    fMouseDownCoords = ToBitmap(TDPoint(x, y));
    fMouseDownFrame = fFrame;
    fMouseDownRotation = Rotation;
    const TPXCropToolInteractionState hit = HitTest({x, y});
    // When nothing is hit, a tool with a rotation grip drops the old frame and begins another.
    // Without that option, an existing frame stays selected and the drag has no effect.
    if (hit != pxctisUNSELECTED)
        fState = hit;
    else if (Options.Has(pxcoRotationGrip))
        Clear();
    if (fState == pxctisUNSELECTED) {
        fState = pxctisCREATING;
        fPress = {fParent, {x, y}};
    }
    // The lock is a ratio as seen, but the frame is measured in bitmap pixels. With a lock of 1.5
    // and pixels twice as high as wide, the frame must be 3 times as many pixels wide as high.
    if (LockAspectRatio > 0)
        fAspectRatio = LockAspectRatio * fParent.PixelHeight();
    return true;
}

bool TPXCropToolInteraction::MouseMoveExclusive(TShiftState shift, int x, int y, bool captured) {
    if (fState == pxctisUNSELECTED)
        return false;
    if (!captured) {
        Hover({x, y});
        return true;
    }
    Refresh();
    // A captured move in pxctisSELECTED belongs to a press that hit nothing, and is ignored. What
    // then remains are the eight sizing states, so Resize gets a real grip.
    if (fState == pxctisCREATING)
        Create(shift, {x, y});
    else if (fState == pxctisROTATE)
        Rotate(shift, {x, y});
    else if (fState == pxctisMOVING)
        Move({x, y});
    else if (fState != pxctisSELECTED)
        Resize(shift, {x, y});
    return true;
}

void TPXCropToolInteraction::Hover(TPoint point) {
    const TPXCropToolInteractionState hit = HitTest(point);
    const TPoint center = MiddleOf(ScreenPolygon()).ToPoint();
    if (const TPXGrip grip = GripOf(hit); grip != pxNone)
        fParent.SetTempCursor_Sizing(GripAngle(grip) - Rotation);
    else if (hit == pxctisROTATE)
        fParent.SetTempCursor_Rotation(point.X, point.Y, center.X, center.Y);
    else if (hit == pxctisMOVING)
        SetTempCursor(crMove);
    else
        RestoreCursor();
}

void TPXCropToolInteraction::Create(TShiftState shift, TPoint point) {
    // The mouse may move a little during a click, and a drag along a line or beside the picture encloses
    // nothing.
    const TPoint press = fPress.Client();
    const TDPoint end = ToBitmap(point);
    // Tells whether the drag lies wholly beside the picture in one direction. At a width of 100, a
    // drag from 100 to 130 misses, while one from 90 to 130 is clamped to 90 to 99 further down.
    const auto misses = [&](double TDPoint::*along, int size) {
        const auto [first, last] = std::minmax(fMouseDownCoords.*along, end.*along);
        return Options.Has(pxcoLimitToBounds) && (last < 0 || first >= size);
    };
    // Both distances must reach ShortestDrag: 200 pixels across and 2 down begin nothing. Once the
    // frame exists it may become smaller than that.
    if (!fSelectionValid &&
        (std::min(std::abs(point.X - press.X), std::abs(point.Y - press.Y)) < ShortestDrag ||
         misses(&TDPoint::X, fParent.PXBitmap_Width()) || misses(&TDPoint::Y, fParent.PXBitmap_Height())))
        return;
    if (!std::exchange(fSelectionValid, true)) {
        // The layer is made upright here and not at the press, as a click must not change it.
        const TControlScope own = OwnChanges();
        fUpright.Make(fParent);
        // Making the layer upright changes which pixel lies under the press, so the place is
        // converted again from the client point. The same goes for the mouse below, where `end` is
        // no longer used.
        fMouseDownCoords = ToBitmap(fPress.Client());
        const TPXLayer& layer = *fParent.CurrentLayer();
        // Without a lock, the key that maintains the ratio holds a new frame to the layer's
        // original proportions.
        fAspectRatio = LockAspectRatio > 0 ? LockAspectRatio * fParent.PixelHeight()
                                           : double(layer.OriginalWidth()) / layer.OriginalHeight();
    }
    // The pixels under the press and under the mouse belong to the frame.
    TDPoint from = PixelAt(fMouseDownCoords), to = PixelAt(ToBitmap(point));
    if (Options.Has(pxcoLimitToBounds)) {
        // These are pixels and not edges, hence the - 1. At a width of 100 the last one is 99, and
        // AroundPixels then puts the outer edge at 100.
        const TDRect pixels(0, 0, fParent.PXBitmap_Width() - 1, fParent.PXBitmap_Height() - 1);
        from = ClampInto(from, pixels);
        to = ClampInto(to, pixels);
    }
    // The press acts as the top left corner and the mouse holds the bottom right one, even when
    // the drag goes up or left.
    TakeFrame(AroundPixels(FrameOfRect({from.X, from.Y, to.X, to.Y})), pxBottomRight, shift);
    DoUserInteraction(pxiCropCreating, 0);
}

void TPXCropToolInteraction::Resize(TShiftState shift, TPoint point) {
    const TPXGrip grip = GripOf(fState);
    // Built anew from the bitmap on each move, so the drag stays right when the view scrolls or
    // zooms meanwhile.
    const TCropFrame shown = Turned(ToScreen(fMouseDownFrame), Rotation);
    // The mouse rarely holds the grip at its middle, so their distance is kept.
    const TDPoint held = GripPoint(shown, grip), press = ToScreen(fMouseDownCoords);
    const TDPoint to(held.X + point.X - press.X, held.Y + point.Y - press.Y);
    // A share of 0 leaves the grip where it was at the press, and 1 brings it to the mouse.
    TakeShare([&](double share) {
        const TDPoint place = Between(held, to, share);
        TakeFrame(ToBitmap(DragGrip(shown, Rotation, grip, place, fMode == pxctmPerspective)), grip, shift);
    });
    DoUserInteraction(pxiCropSizing, grip);
}

// Applies the picture's edges first, then the locked sizes, the ratio and the limits. All of this happens in
// pixels of the picture, as these will be cut.
void TPXCropToolInteraction::TakeFrame(TCropFrame frame, TPXGrip grip, TShiftState shift) {
    const TDPoint size(fParent.PXBitmap_Width(), fParent.PXBitmap_Height());
    // The sides of a turned frame don't run along the picture's edges, so there is nothing to snap
    // to.
    if (Rotation == 0)
        SnapToPicture(frame, fState == pxctisCREATING ? std::nullopt : std::optional(fMouseDownFrame), size,
                      ScreenPixelsPerPixel());
    std::optional<TDRect> bounds;
    if (Options.Has(pxcoLimitToBounds))
        bounds = TDRect(0, 0, size.X, size.Y);
    const bool minimums = Options.Has(pxcoSizeLocksAreMinimums);
    // A locked ratio and two fixed sizes could contradict each other, so the ratio wins unless the
    // sizes are mere minimums.
    if (LockAspectRatio <= 0 || minimums)
        LockSize(frame, grip, {LockWidth, LockHeight}, minimums);
    // A locked ratio doesn't bind a frame in perspective, but the key does in both modes.
    const bool keepsRatio =
        (fMode != pxctmPerspective && LockAspectRatio > 0) || IsHeldFor(fParent, shift, pxssAlt_MaintainAR);
    // The corner grips are numbered before the side grips. A side grip changes one dimension
    // freely unless the option makes it respect the ratio.
    if (keepsRatio && (grip <= pxBottomLeft || Options.Has(pxcoSideGripsRespectLocks))) {
        FitToRatio(frame, grip, fAspectRatio, bounds);
        if (fMode != pxctmPerspective)
            FitPixelsToRatio(frame, grip, fAspectRatio, bounds);
    }
    for (TDPoint& corner : frame)
        corner = bounds ? ClampInto(corner, *bounds) : corner;
    fFrame = frame;
    if (fMode == pxctmRectangle)
        TakePixels();
}

// Rounds the frame to the pixels that will be cut, so that these are shown and reported.
void TPXCropToolInteraction::TakePixels() {
    // CutRect looks at corners 0 and 2 alone, puts them in order and keeps at least one pixel each
    // way. A mirrored or flat frame thus comes out ordered and not empty.
    fFrame = AroundPixels(FrameOfRect(CutRect()));
}

void TPXCropToolInteraction::Rotate(TShiftState shift, TPoint point) {
    const TDPoint center = ToScreen(MiddleOf(fMouseDownFrame));
    // The difference is brought back to a signed angle, as it jumps where the angles wrap: from
    // 170 to -170 is a turn of 20, not of -340.
    double turn = NormalizeAngleDegSigned(
        RadiansToDegrees(CalcLineAngle(center, point) - CalcLineAngle(center, ToScreen(fMouseDownCoords))));
    if (IsHeldFor(fParent, shift, pxssShift_RotateLock))
        turn = SnapToStep(turn, RotationStep, 0, 0);
    Rotation = fMouseDownRotation + turn;
    // Here the share is the frame's size about its middle, so a turned frame shrinks until its
    // corners fit.
    TakeShare([&](double share) {
        for (size_t i = 0; i < fFrame.size(); ++i)
            fFrame[i] = Between(MiddleOf(fMouseDownFrame), fMouseDownFrame[i], share);
        // At full size the frame from the press is taken unchanged; rounding it again could shift
        // it.
        if (share < 1)
            TakePixels();
    });
    DoUserInteraction(pxiCropRotating, RoundCoordinate(Rotation));
}

// Returns by how many pixels a turned frame reaches out of the picture where it shouldn't. A photograph that
// is straightened must get no empty corners.
double TPXCropToolInteraction::Overhang() const {
    // Returning 0 makes TakeShare accept the whole change. A locked size can't give way by
    // shrinking, and an unturned frame is kept inside by clamping or shifting.
    if (!Options.Has(pxcoLimitToBounds) || fMode != pxctmRectangle || Rotation == 0 || LockWidth > 0 ||
        LockHeight > 0)
        return 0;
    const TDRect picture(0, 0, fParent.PXBitmap_Width(), fParent.PXBitmap_Height());
    double overhang = 0;
    for (const TDPoint& corner : RotatedBitmapPolygon()) {
        const TDPoint nearest = ClampInto(corner, picture);
        overhang = std::max({overhang, std::abs(corner.X - nearest.X), std::abs(corner.Y - nearest.Y)});
    }
    return overhang;
}

// Applies the largest part of a change that moves the frame no further out of the picture.
void TPXCropToolInteraction::TakeShare(const std::function<void(double share)>& take) {
    take(0);
    const double before = Overhang();
    double share = 0;
    // Halves the step after each try. If 0.7 is the limit, 1 fails, 0.5 fits, 0.75 fails and 0.625
    // fits, and so on for at most 14 tries.
    for (double step = 1; share < 1 && step > 1e-4; step /= 2) {
        take(share + step);
        if (Overhang() <= before)
            share += step;
    }
    // The last try may have been refused, so the accepted share is applied once more.
    take(share);
}

void TPXCropToolInteraction::Move(TPoint point) {
    const TDPoint mouse = ToBitmap(point);
    fFrame = fMouseDownFrame;
    OffsetDPoints(fFrame, mouse.X - fMouseDownCoords.X, mouse.Y - fMouseDownCoords.Y);
    if (Options.Has(pxcoLimitToBounds)) {
        // Shifts the whole frame back instead of clamping its corners, so it keeps its size. The
        // bounds are those of the turned outline, which reaches further than fFrame.
        const TDPoint shift = ShiftInto(GetDPointsBounds(RotatedBitmapPolygon()),
                                        TDRect(0, 0, fParent.PXBitmap_Width(), fParent.PXBitmap_Height()));
        OffsetDPoints(fFrame, shift.X, shift.Y);
    }
    if (fMode == pxctmRectangle)
        TakePixels();
    DoUserInteraction(pxiCropMoving, 0);
}

void TPXCropToolInteraction::MouseUp(TMouseButton, TShiftState, int, int) {
    if (fState == pxctisUNSELECTED)
        return;
    // The press never grew into a frame, so it is dropped without an event.
    if (!fSelectionValid)
        return GiveUp();
    // In perspective this puts the corners of a frame dragged up or left in order, unless wraps
    // are allowed.
    if (fMode == pxctmRectangle || (fState == pxctisCREATING && !Options.Has(pxcoAllowPerspectiveWraps)))
        TakePixels();
    // Remembered in bitmap pixels for later sizing with the ratio key. TakePixels has left at
    // least one pixel of height, so this doesn't divide by 0.
    if (fMode == pxctmRectangle)
        fAspectRatio = (fFrame[2].X - fFrame[0].X) / (fFrame[2].Y - fFrame[0].Y);
    fState = pxctisSELECTED;
    Refresh();
}

// Drawing

void TPXCropToolInteraction::PaintBackBuffer(TPXBitmap& backBuffer) {
    if (!fSelectionValid || fParent.PXBitmap_Width() < 1 || fParent.PXBitmap_Height() < 1)
        return;
    // Must precede the first stroke, because BeforePaintBackBuffer puts back what is kept here.
    fRendering.Keep(backBuffer);
    TCanvas& canvas = backBuffer.Canvas();
    const TPXGripStyle style = fParent.SelectionGripStyle();
    const TCropFrame shown = RotatedPolygon();
    const bool hasRotationGrip = Options.Has(pxcoAllowRotating) && Options.Has(pxcoRotationGrip) &&
                                 DPointDistance(shown[0], shown[1]) >= 1;
    if (hasRotationGrip)
        DrawTwoToneLine(fParent, canvas, BelowFrame(0), BelowFrame(10 * style.Size));
    const TCropFrame lines = PixelsWithin(shown); // keeps lines at the window's end inside it
    for (size_t i = 0; i < lines.size(); ++i)
        DrawTwoToneLine(fParent, canvas, lines[i], lines[(i + 1) % 4]);
    // Joining the thirds of opposite sides makes the guides follow a turned frame and one in
    // perspective.
    for (int line = 1; DrawGuides && line < 3; ++line) {
        const double third = line / 3.0;
        DrawTwoToneLine(fParent, canvas, Between(lines[0], lines[1], third),
                        Between(lines[3], lines[2], third));
        DrawTwoToneLine(fParent, canvas, Between(lines[0], lines[3], third),
                        Between(lines[1], lines[2], third));
    }
    TPXCanvas smooth(canvas);
    const std::array<TDPoint, 8> grips = GripPointsOf(shown);
    // The first four points are the corners and the other four the middles of the sides.
    for (size_t i = 0; Options.Has(pxcoAllowResizing) && i < (fParent.ExtendedGrips ? 8 : 4); ++i)
        DrawGrip(smooth, GripRectAround(grips[i], style.Size), style, false);
    if (hasRotationGrip)
        DrawGrip(smooth, RotationGripRect(), style, true);
}

}
