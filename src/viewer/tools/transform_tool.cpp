/*
 * Lets the user draw a rectangle on an image layer, drag the grips on its outline, and bends the
 * picture to follow them. The state runs from unselected through creating to selected, and a warp
 * happens only when selected. Two lists of equal length drive it: fGripsSrc holds where the grips
 * began and fGrips where they are now, both in bitmap coordinates. The first warp saves an undo
 * step and a copy of the picture, and later warps start from that copy. Enact keeps the result,
 * while Cancel restores the copy, takes back the undo step and turns the layer back.
 */
#include "viewer/tools/transform_tool.h"

#include <utility>

#include "bitmap/pxgdiplus.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/pxvision.h"
#include "foundation/pxwords.h"
#include "processing/component/undo.h"
#include "processing/effects/vision_effects.h"
#include "viewer/input/cursor_images.h"
#include "viewer/painting/grips.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// In bitmap pixels, and tested for width and height separately.
constexpr int SmallestSide = 10;

}

TPXTransformToolInteraction::TPXTransformToolInteraction(TPixolanView& parent) : TPXUserInteraction(parent) {
    fCancelOnModeChange = true;
    // Fills both lists with fGripCount grips in one spot, so that an index which CheckedGrip
    // accepts exists even before there is a frame.
    PlaceGrips({});
}

TPXTransformToolInteraction::~TPXTransformToolInteraction() = default;

// Settings

void TPXTransformToolInteraction::SetGripCount(int count) {
    if (count == fGripCount)
        return;
    if (count == 4 || count == 8 || count == 12)
        fGripCount = count;
    // The lists must be rebuilt along with the count, as CheckedGrip tests against fGripCount and
    // not against their size.
    PlaceGrips({});
    Reset();
    fParent.Update();
}

void TPXTransformToolInteraction::SetFillMode(TPXTransformToolFillMode mode) {
    // Stores the new mode and compares the old one in one step, so setting the same mode again
    // costs no warp.
    if (std::exchange(fFillMode, mode) != mode)
        ApplyWarp();
}

void TPXTransformToolInteraction::SetFillColor(TColor color) {
    // The colour is stored in either mode, but it shows only with pxtfFixedColor.
    if (std::exchange(fFillColor, color) != color && fFillMode == pxtfFixedColor)
        ApplyWarp();
}

void TPXTransformToolInteraction::SetEnabled(bool enabled) {
    if (enabled) {
        // Comes first, so that if it raises, the frame and fEnabled are as they were.
        PXVisionAvailable(false, true);
        Reset();
    }
    fEnabled = enabled && !fParent.PXBitmap()->IsEmpty();
    fRendering.Drop(fParent);
}

// Grips

void TPXTransformToolInteraction::PlaceGrips(const TDRect& corners) {
    // The corners are put in order first, so a frame may be drawn in any direction.
    const TCropFrame frame = FrameOfRect(OrderDRect(corners));
    const int perSide = fGripCount / 4;
    fGrips.clear();
    for (size_t side = 0; side < frame.size(); ++side) {
        const TDPoint from = frame[side], to = frame[(side + 1) % 4];
        // Each side makes its first corner but not its last, which the next side makes. With 12
        // grips, a top side from x = 0 to 90 gets 0, 30 and 60, and the right side begins at 90.
        // So no corner comes twice, and side s starts at index s * perSide, which PaintBackBuffer
        // relies on.
        for (int i = 0; i < perSide; ++i)
            fGrips.emplace_back(from.X + (to.X - from.X) * i / perSide,
                                from.Y + (to.Y - from.Y) * i / perSide);
    }
    // Equal lists mean that nothing is bent yet, which ApplyWarp checks.
    fGripsSrc = fGrips;
}

void TPXTransformToolInteraction::SetSelection(int x1, int y1, int x2, int y2) {
    // Widened to 64 bits before subtracting, as the distance between two far int coordinates can
    // overflow an int.
    if (std::abs(int64_t(x2) - x1) < SmallestSide || std::abs(int64_t(y2) - y1) < SmallestSide) {
        // A picture that is already bent is kept as it is. If there was only a frame, GiveUp also
        // turns the layer back.
        fOriginalBitmap ? Reset() : GiveUp();
        fParent.Update();
        return;
    }
    PlaceGrips(TDRect(x1, y1, x2, y2));
    fState = pxctisSELECTED;
    fSelectionValid = true;
    Refresh();
}

void TPXTransformToolInteraction::SetSelected(bool selected) {
    if (!selected && Selected())
        Cancel();
}

size_t TPXTransformToolInteraction::CheckedGrip(int index) const {
    if (index < 0 || index >= fGripCount)
        throw EPXException(QStringLiteral("Index out of bounds (%1)").arg(index));
    return size_t(index);
}

TRect TPXTransformToolInteraction::GripRect(size_t index) const {
    // The size is applied after the conversion to the screen, so grips stay equally large at each
    // zoom.
    return GripRectAround(ToScreen(fGrips[index]), fParent.SelectionGripStyle().Size);
}

TPoint TPXTransformToolInteraction::GetGripRect(int index) const {
    return CenterOf(GripRect(CheckedGrip(index)));
}

void TPXTransformToolInteraction::SetGripRect(int index, TPoint point) {
    // Without a selected frame ApplyWarp returns at once, and only the stored grip moves.
    fGrips[CheckedGrip(index)] = ToBitmap(point);
    ApplyWarp();
}

int TPXTransformToolInteraction::GripAt(TPoint point) const {
    // Where grips overlap, the lowest index wins.
    for (size_t i = 0; i < fGrips.size(); ++i)
        if (PointInRectIncl(point.X, point.Y, GripRect(i)))
            return int(i);
    return -1;
}

// The mouse

bool TPXTransformToolInteraction::MouseDownExclusive(TMouseButton button, TShiftState, int x, int y) {
    if (button != mbLeft)
        return false;
    // Raises before the state changes, so a press on another kind of layer begins no frame.
    RequireImageLayer(fParent, "Warp Transformation");
    fMouseDownCoords = ToBitmap(TPoint{x, y});
    if (Selected()) {
        // This is -1 for a press beside the grips. The drag that follows then moves nothing, but
        // the tool still claims it.
        fActiveGrip = GripAt({x, y});
    } else {
        fState = pxctisCREATING;
        fPress = {fParent, {x, y}};
    }
    return true;
}

bool TPXTransformToolInteraction::MouseMoveExclusive(TShiftState, int x, int y, bool captured) {
    if (fState == pxctisUNSELECTED)
        return false;
    if (!captured && GripAt({x, y}) >= 0) {
        SetTempCursor(crMove);
    } else if (!captured) {
        RestoreCursor();
    } else if (fState == pxctisCREATING) {
        // True from the first captured move on, so the layer is made upright once for each frame.
        if (!std::exchange(fSelectionValid, true)) {
            // The layer is made upright here and not at the press, as a click must not change it.
            const TControlScope own = OwnChanges();
            fUpright.Make(fParent);
            // Turning the layer changes which pixel lies under the press, so the point is worked
            // out again from the client position.
            fMouseDownCoords = ToBitmap(fPress.Client());
        }
        const TDPoint from = fMouseDownCoords, to = ToBitmap(TPoint{x, y});
        PlaceGrips({from.X, from.Y, to.X, to.Y});
        Refresh();
        DoUserInteraction(pxiTransformCreating, 0);
    } else if (fActiveGrip >= 0) {
        // Only fGrips moves. fGripsSrc has to stay, as the warp is the step from one list to the
        // other.
        fGrips[size_t(fActiveGrip)] = ToBitmap(TPoint{x, y});
        Refresh();
        if (LiveUpdate)
            ApplyWarp();
    }
    return true;
}

void TPXTransformToolInteraction::MouseUp(TMouseButton, TShiftState, int x, int y) {
    if (fState == pxctisCREATING) {
        const TDPoint from = fMouseDownCoords, to = ToBitmap(TPoint{x, y});
        // A click or a short drag ends here too. From (50, 40) to (57, 90) is only 7 across, so
        // SetSelection gives the frame up.
        SetSelection(TruncCoordinate(from.X), TruncCoordinate(from.Y), TruncCoordinate(to.X),
                     TruncCoordinate(to.Y));
    } else if (std::exchange(fActiveGrip, -1) >= 0) {
        ApplyWarp();
    }
}

void TPXTransformToolInteraction::PaintBackBuffer(TPXBitmap& backBuffer) {
    if (!fSelectionValid || fParent.PXBitmap_Width() < 1 || fParent.PXBitmap_Height() < 1)
        return;
    // Before the first line is drawn, or the next PutBack would bring old frames back.
    fRendering.Keep(backBuffer);
    TCanvas& canvas = backBuffer.Canvas();
    const size_t count = fGrips.size(), perSide = count / 4;
    const auto join = [&](size_t a, size_t b) {
        DrawTwoToneLine(fParent, canvas, CenterOf(GripRect(a)), CenterOf(GripRect(b % count)));
    };
    // Opposite sides run in opposite directions, hence the subtraction. With 12 grips, i = 1 joins
    // 1 with 8 and 4 with 11, and i = 2 joins 2 with 7 and 5 with 10. With 4 grips there are only
    // corners, and so no guides.
    for (size_t i = 1; DrawGuides && i < perSide; ++i) {
        join(i, 3 * perSide - i);
        join(perSide + i, count - i);
    }
    // The modulo in `join` closes the outline: the last grip is joined with grip 0.
    for (size_t i = 0; i < count; ++i)
        join(i, i + 1);
    TPXCanvas smooth(canvas);
    for (size_t i = 0; i < count; ++i)
        DrawGrip(smooth, GripRect(i), fParent.SelectionGripStyle(), false);
}

// The picture

void TPXTransformToolInteraction::ApplyWarp() {
    // Unmoved grips need no warp and no undo step at first. Once there is a copy they do, as a
    // grip that was dragged back must also straighten the picture.
    if (!Selected() || (!fOriginalBitmap && fGrips == fGripsSrc))
        return;
    RequireImageLayer(fParent, "Warp Transformation");
    const TControlScope own = OwnChanges();
    // Runs for the first warp of a frame, and again if another layer has become current.
    if (!fOriginalBitmap || !fLayer.IsCurrent()) {
        const TControlScope before = JointChanges(); // a handler of the undo step may prepare the picture
        fParent.RememberSaved();
        const bool savesUndo = fParent.WantsLayersUndo(loAutoUndoChangesByUser);
        fParent.SaveLayersUndo(loAutoUndoChangesByUser, PXMsg_Warp, pxuImage, pxopWarp);
        // Set only after the step was saved. If saving raises, a later Cancel won't take back a
        // step that isn't there.
        fSavedUndo = savesUndo;
        fLayer = {fParent, fParent.LayersCurrent()};
        fOriginalBitmap.reset();
    }
    try {
        if (!fOriginalBitmap)
            fOriginalBitmap = std::make_unique<TPXBitmap>(*fParent.PXBitmap());
        // Each warp bends a fresh copy of the original, so repeated drags neither add up nor blur
        // the picture further.
        TPXBitmap warped(*fOriginalBitmap);
        WarpBitmapByPoints(warped, fGripsSrc, fGrips,
                           fFillMode == pxtfFixedColor ? std::optional(fFillColor) : std::nullopt);
        fParent.PXBitmap()->AssignEx(warped, false);
    } catch (const std::exception&) {
        Cancel();
        throw;
    }
    fParent.UpdateChanged(pxicPixels);
    DoUserInteraction(pxiTransforming, 0);
}

bool TPXTransformToolInteraction::Enact() {
    // Read before Reset, which clears the state.
    const bool selected = Selected();
    Reset();
    if (selected) {
        fParent.Update();
        DoUserInteraction(pxiTransformEnacted, 0);
    }
    return selected;
}

void TPXTransformToolInteraction::Cancel() {
    if (fState == pxctisUNSELECTED)
        return;
    // Null if nothing was warped, or if the layer has gone meanwhile. Then there is no picture to
    // restore.
    TPXBitmap* picture = fOriginalBitmap ? fLayer.Bitmap() : nullptr;
    if (picture)
        picture->AssignEx(*fOriginalBitmap, false);
    // Must come before GiveUp, for two reasons: Reset clears fSavedUndo, and a step from making
    // the layer upright lies beneath the warp's. TakeBack removes that one only if it is the
    // newest.
    if (fSavedUndo)
        TakeBackUndoStep(fParent, pxopWarp);
    GiveUp();
    picture ? fParent.UpdateChanged(pxicUndone) : fParent.Update();
    DoUserInteraction(pxiTransformCanceled, 0);
}

void TPXTransformToolInteraction::Leave() {
    if (fOriginalBitmap)
        Enact();
    else
        Cancel(); // there is only a frame
}

void TPXTransformToolInteraction::GiveUp() {
    // Moved out first, because Reset calls Keep on fUpright and would forget how to turn the layer
    // back.
    TUprightLayer upright = std::exchange(fUpright, {});
    Reset();
    const TControlScope own = OwnChanges();
    upright.TakeBack(fParent);
}

void TPXTransformToolInteraction::Reset() {
    // Reset leaves the layer upright and the picture as it is. Whoever wants them restored must do
    // so around this call, as Cancel and GiveUp do.
    fUpright.Keep();
    fState = pxctisUNSELECTED;
    fSelectionValid = false;
    fActiveGrip = -1;
    fSavedUndo = false;
    fOriginalBitmap.reset();
    fRendering.Drop(fParent);
    RestoreCursor();
}

}
