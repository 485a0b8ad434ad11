// A stroke from its first dab until it is a part of the picture.
#include <algorithm>
#include <cmath>

#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/tasks/occupancy.h"
#include "layers/model/layer_look.h"
#include "processing/pixolanproc.h"
#include "viewer/brushes/cursor_tool.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// Room around the dabs for feathering, and for effects that look at neighbours.
constexpr int OverlayMargin = 30;
// A deeper ramp would rise by less than one level a pixel.
constexpr int DeepestFeathering = 256;
constexpr TSize MergedTile{64, 256};

// Moves a corner to the middle of its grid cell: with a grid of 10, 37 becomes 35 and 42 becomes
// 45. Grids of 0 and 1 leave it as it is.
TPoint SnapToBrushStep(TPoint corner, int grid) {
    if (grid < 2)
        return corner;
    return {corner.X / grid * grid + grid / 2, corner.Y / grid * grid + grid / 2};
}

// The enlargement extends the dab to the right and down only; its corner stays in place.
TRect DabAt(TPoint corner, TSize size, int enlargement = 0) {
    return Bounds(corner.X, corner.Y, size.Width + enlargement, size.Height + enlargement);
}

// Returns the part of a line in a rectangle. For a line that misses it, this is the one point of the
// rectangle that is nearest to the line's end.
std::pair<TPoint, TPoint> PartWithin(const TRect& rect, TPoint from, TPoint to) {
    // A point of the line is its start plus a share, from 0 to 1, of the way. Each cut narrows the
    // shares to those within one axis. From -100 to 100 with limits 0 and 50, the shares are 0.5
    // to 0.75. The differences are taken as doubles because they may exceed an int.
    const double across = double(to.X) - from.X, down = double(to.Y) - from.Y;
    double begin = 0, end = 1;
    const auto cut = [&](double start, double way, int least, int most) {
        // There is nothing to divide by when the line doesn't move along this axis. If it lies
        // outside, an end of -1 is below any begin and marks a miss.
        if (way == 0) {
            end = start < least || start > most ? -1 : end;
            return;
        }
        // Sorting the two shares handles lines that run left or up. The braces matter: this form
        // of minmax returns values, while the one with two arguments would return references to
        // temporaries that are gone.
        const auto [enters, leaves] = std::minmax({(least - start) / way, (most - start) / way});
        begin = std::max(begin, enters);
        end = std::min(end, leaves);
    };
    cut(from.X, across, rect.Left, rect.Right);
    cut(from.Y, down, rect.Top, rect.Bottom);
    if (begin > end) {
        const TPoint nearest{std::clamp(to.X, rect.Left, rect.Right),
                             std::clamp(to.Y, rect.Top, rect.Bottom)};
        return {nearest, nearest};
    }
    const auto at = [&](double share) {
        return TPoint{RoundCoordinate(from.X + share * across), RoundCoordinate(from.Y + share * down)};
    };
    return {at(begin), at(end)};
}

}

// Beginning

TRect TPXCursorToolInteraction::BeginStroke(TPoint point, bool userAction) {
    OpenStroke(point);
    // Only a press decides about undo. The dabs of a discrete drag come with false and go on using
    // the same fStep. The step itself is saved later, when a dab touches the picture.
    if (userAction) {
        fUndoPending = fParent.WantsLayersUndo(loAutoUndoChangesByUser);
        fStep = fUndoPending ? std::make_shared<TImagePatch>() : nullptr;
    }
    const TRect changed = PaintStrokeTo(point);
    // Stamps and discrete dabs are complete strokes, so they are merged at once. Only a continuous
    // stroke stays open for ContinueStroke.
    return PaintMode == pxpmContinuous ? changed : BoxAround(changed, EndStroke());
}

void TPXCursorToolInteraction::OpenStroke(TPoint point) {
    RequireImageLayer(fParent, "Brush");
    CheckFree(fParent.PXBitmap());
    // A stroke may still be open here. A direct one is already in the picture and is finished; one
    // with an overlay is taken out of the picture again.
    if (fStroke && fStroke->Direct)
        EndStroke();
    else if (fStroke)
        fStroke->Before.PutBackAll(*fParent.PXBitmap());
    FreeStrokeBuffers();
    TPXBitmap& picture = *fParent.PXBitmap();
    if (const TPXBitmap* alpha = picture.AlphaChannelOpt();
        alpha && !alpha->IsSize(picture.Width(), picture.Height(), px8g))
        picture.SyncAlphaChannel();
    fParent.RememberSaved();
    const TRect whole{0, 0, picture.Width(), picture.Height()};
    // Size and format are recorded so that later steps notice a picture that was replaced. Start
    // and Last are the same point, which makes the first call of PaintStrokeTo paint a single dab.
    fStroke = std::make_unique<TStroke>(TStroke{.Layer = {fParent, fParent.LayersCurrent()},
                                                .PictureRect = whole,
                                                .PictureFormat = picture.PixelFormat(),
                                                .Overlay = TStrokeOverlay(whole),
                                                .Start = point,
                                                .Last = point,
                                                .Direct = Dabbing().Direct});
}

// Handlers and keys can remove the stroke's picture at any time.
bool TPXCursorToolInteraction::StrokeHasItsPicture() const {
    // The order matters, as Picture() dereferences the bitmap and may be called only once that is
    // known to be valid. PictureRect begins at 0, so Right and Bottom are its width and height.
    return fStroke && fStroke->Layer.IsCurrent() && fParent.IsPXBitmapValid(true) &&
           Picture().IsSize(fStroke->PictureRect.Right, fStroke->PictureRect.Bottom);
}

TRGB TPXCursorToolInteraction::InPicture(TColor chosen) const {
    return ColorToTRGB(InDocument(fParent.GetLayer(0), chosen));
}

const TPXBitmap& TPXCursorToolInteraction::Picture() const {
    return *fParent.PXBitmap();
}

bool TPXCursorToolInteraction::PictureIsOpaque() const {
    return !Picture().HasAlphaChannel() && Picture().AlphaLocation() != iaRGBA;
}

// Painting

TRect TPXCursorToolInteraction::ContinueStroke(TPoint point) {
    if (!fStroke)
        OpenStroke(point);
    return PaintStrokeTo(point);
}

TRect TPXCursorToolInteraction::PaintStrokeTo(TPoint point) {
    const TDabbing dabbing = Dabbing();
    // A stroke can't change between direct painting and the overlay halfway, so it is cancelled,
    // just as when its picture is gone.
    if (!StrokeHasItsPicture() || dabbing.Direct != fStroke->Direct) {
        Cancel();
        return {};
    }
    // With a distance of 20 and a dab held at 100, moves up to 120 paint at 100. A move to 121
    // still paints there but forgets the point, and the next move sets a new one. The 64-bit
    // differences can't overflow.
    if (dabbing.HoldDistance > 0) {
        const TPoint held = fLastStepPt.value_or(point);
        const bool away = std::max(std::abs(int64_t(point.X) - held.X), std::abs(int64_t(point.Y) - held.Y)) >
                          dabbing.HoldDistance;
        fLastStepPt = away ? std::nullopt : std::optional(held);
        point = held;
    }
    const TSize size = dabbing.Size;
    const TRect picture = fStroke->PictureRect;
    // Beyond this rectangle no dab can touch the picture. Cutting the line to it spares PaintLine
    // the many dabs of a drag far outside. Last keeps the uncut point, so the next piece starts
    // where the mouse really was.
    const TRect reach{-size.Width - dabbing.Enlargement, -size.Height - dabbing.Enlargement,
                      picture.Right + size.Width, picture.Bottom + size.Height};
    const auto [begin, end] = PartWithin(reach, std::exchange(fStroke->Last, point), point);
    const auto cornerOf = [&](TPoint middle) {
        return SnapToBrushStep({middle.X - size.Width / 2, middle.Y - size.Height / 2}, dabbing.Grid);
    };
    const TPoint from = cornerOf(begin), to = cornerOf(end);
    // Only the dab at the end is enlarged, because PaintLine paints its dabs in their plain size.
    const TRect touched = BoxAround(DabAt(from, size), DabAt(to, size, dabbing.Enlargement));

    const TControlScope own = OwnChanges();
    // The undo step waits until a dab reaches the picture, so a stroke that stays beside it
    // needn't save one. Handlers run while it is saved and may end the stroke, hence the second
    // check.
    if (fUndoPending && !Intersection(touched, picture).IsEmpty() && !OverlayAreaFor(touched).IsEmpty()) {
        SaveUndoStep();
        if (!StrokeHasItsPicture())
            return {};
    }
    TStrokeOverlay& overlay = fStroke->Overlay;
    // A single first dab gets no margin, which keeps the overlay small for stamps. The first real
    // move adds the margin around everything painted so far.
    fStroke->HasGrown = from != to || !overlay.Area().IsEmpty();
    if (!dabbing.Direct) {
        const int margin = fStroke->HasGrown ? OverlayMargin + dabbing.Enlargement : 0;
        overlay.Cover(OverlayAreaFor(BoxAround(overlay.Area(), Inflated(touched, margin))),
                      [this](const TRect& area) { ColorNewArea(area); });
    }
    if (from == to || dabbing.OnlyAtEnd)
        PaintDab(DabAt(to, size, dabbing.Enlargement));
    else
        PaintLine(from, to, dabbing);

    // A handler of the change may end the stroke, so the stroke is checked again before its area
    // is converted.
    if (dabbing.Direct) {
        fParent.Update();
        TellOfChange(fStroke.get());
        return StrokeHasItsPicture() ? ToClient(touched) : TRect();
    }
    // Nothing is merged yet. The area is only noted and the window marked for repainting, and
    // BeforePaintBackBuffer then merges the moves that have gathered. Feathering changes pixels
    // around the dab too, so the area is widened by its reach.
    const TRect unmerged = AreaNeededToShow(Inflated(touched, FeatherReach()));
    fStroke->Unmerged = BoxAround(fStroke->Unmerged, unmerged);
    fParent.UpdateRect(ShownArea(unmerged), false);
    return ToClient(unmerged);
}

void TPXCursorToolInteraction::SaveUndoStep() {
    // Cleared before the handlers run, so that a change of the picture during the call doesn't
    // save a second step.
    fUndoPending = false;
    // ImageChanged may have thrown the undo data away since the press.
    if (!fStep)
        fStep = std::make_shared<TImagePatch>();
    const auto [caption, operation] = UndoName();
    bool isAccepted = false;
    // If saving is left by an exception, isAccepted is still false and the stroke is dropped,
    // before any of its pixels are written without an undo step.
    const TControlScope refusal = fParent.AtEnd([&] {
        if (!isAccepted)
            DropStroke();
    });
    // A handler may change anything, and may also prepare the picture.
    const TControlScope before = JointChanges();
    fParent.Fire(
        std::function([&] { fParent.Proc().SaveUndoOfStroke(LookupMsgWord(caption), operation, fStep); }));
    isAccepted = true;
    if (fStroke)
        fStroke->UndoStep = operation;
    else // the stroke has been given up meanwhile
        TakeBackUndoStep(fParent, operation);
}

void TPXCursorToolInteraction::PaintLine(TPoint from, TPoint to, const TDabbing& dabbing) {
    const int dx = to.X - from.X, dy = to.Y - from.Y;
    const int length = std::max(std::abs(dx), std::abs(dy));
    // Starting with the remainder puts the last dab exactly on the end: a length of 23 with a
    // spacing of 5 gives 3, 8, 13, 18 and 23. The length can't be 0, as the caller paints equal
    // points as one dab. The spacing must be at least 1. A dab may cost the stroke its picture, so
    // this is checked every time.
    for (int i = length % dabbing.Spacing; i <= length && StrokeHasItsPicture(); i += dabbing.Spacing) {
        const double share = double(i) / length;
        const TPoint corner{from.X + RoundCoordinate(share * dx), from.Y + RoundCoordinate(share * dy)};
        PaintDab(DabAt(SnapToBrushStep(corner, dabbing.Grid), dabbing.Size));
    }
}

TRect TPXCursorToolInteraction::OverlayAreaFor(const TRect& wanted) const {
    return Intersection(wanted, fStroke->PictureRect);
}

void TPXCursorToolInteraction::ColorNewArea(const TRect& area) {
    fStroke->Overlay.FillColors(area, InPicture(fParent.Background()));
}

std::unique_ptr<TPXBitmap> TPXCursorToolInteraction::PictureBefore(const TRect& area) const {
    return ReadAreaBefore(Picture(), fStroke->Before, area);
}

void TPXCursorToolInteraction::ChangePicture(TPoint place, const TPXBitmap& pixels) {
    // Soft edges and whole blocks may reach the picture before any dab does.
    if (fUndoPending)
        SaveUndoStep();
    // Saving the step runs handlers, which may have replaced the picture or ended the stroke.
    if (!StrokeHasItsPicture())
        return;
    TPXBitmap& picture = *fParent.PXBitmap();
    // The old pixels must be kept for undo before WriteArea overwrites them.
    if (fStep)
        fStep->Keep(picture, Bounds(place.X, place.Y, pixels.Width(), pixels.Height()));
    else
        fParent.Proc().PrepareChangeWithoutUndo();
    WriteArea(picture, fStroke->Before, place, pixels);
}

// Calls the handler only after the work on the picture, as it may replace the picture or end the stroke.
void TPXCursorToolInteraction::TellOfChange(const TStroke* stroke) {
    // Nothing is reported when the stroke has written no pixels or its layer no longer has a
    // bitmap.
    if (TPXBitmap* picture = stroke && !stroke->Before.IsEmpty() ? stroke->Layer.Bitmap() : nullptr)
        fParent.Fire(picture->OnChanged, *picture);
}

// Merging

int TPXCursorToolInteraction::FeatherReach() const {
    // The default depth of 2 reaches 5 pixels, and the deepest one 513. Without feathering no
    // neighbours are needed.
    return fFeathering > 0 ? 2 * std::min(fFeathering, DeepestFeathering) + 1 : 0;
}

// The result has at least one pixel, however small the zoom is.
TRect TPXCursorToolInteraction::ToClient(const TRect& rect) const {
    const TPXLayer& layer = *fParent.CurrentLayer();
    // All four corners are converted, because a layer that is turned or mirrored may put any of
    // them outermost.
    const TPoint corners[] = {layer.BitmapToScreen(TPoint{rect.Left, rect.Top}),
                              layer.BitmapToScreen(TPoint{rect.Right, rect.Top}),
                              layer.BitmapToScreen(TPoint{rect.Right, rect.Bottom}),
                              layer.BitmapToScreen(TPoint{rect.Left, rect.Bottom})};
    const TRect box = GetPointsBounds(corners);
    return {box.Left, box.Top, std::max(box.Right, box.Left + 1), std::max(box.Bottom, box.Top + 1)};
}

// Returns the client rectangle where pixels show. Filters mix each of them with up to three neighbours, of
// the picture or of the window, whichever are larger.
TRect TPXCursorToolInteraction::ShownArea(const TRect& rect) const {
    return Inflated(ToClient(Inflated(rect, 3)), 4);
}

// Merges all moves since the last painting at once.
void TPXCursorToolInteraction::BeforePaintBackBuffer(TPXBitmap&) {
    if (!StrokeHasItsPicture() || fStroke->Unmerged.IsEmpty())
        return;
    // MergeOverlay empties Unmerged before it does anything else, so the same moves aren't merged
    // again by the next painting.
    MergeOverlay(fStroke->Unmerged, TMerging::ToShow);
    TellOfChange(fStroke.get());
}

TRect TPXCursorToolInteraction::EndStroke() {
    if (!StrokeHasItsPicture()) {
        DropStroke();
        return {};
    }
    const TControlScope own = OwnChanges();
    TRect repainted = fParent.ClientRect();
    // This runs on every way out, also after an exception. The regular end has reset fStroke by
    // then. A stroke that is still there has not been completed, and its pixels are put back.
    const TControlScope end = fParent.AtEnd([&] {
        const std::unique_ptr<TStroke> failed = StrokeHasItsPicture() ? std::move(fStroke) : nullptr;
        if (failed) { // by an effect
            failed->Before.PutBackAll(*fParent.PXBitmap());
            repainted = fParent.ClientRect();
        }
        fStroke.reset();
        FreeStrokeBuffers();
        fParent.UpdateRect(repainted, false);
        TellOfChange(failed.get());
    });
    // A direct stroke has no overlay to measure, so it reports this token rectangle. It isn't
    // empty, which tells StrokeMouseUp that something was painted.
    TRect changed{0, 0, 1, 1};
    if (fStroke->Direct) {
        FinishDirectStroke();
    } else {
        const TRect area = Intersection(fStroke->Overlay.Area(), fStroke->PictureRect);
        if (area.IsEmpty())
            return {};
        changed = ToClient(area);
        // If parts were shown less exactly, the whole stroke is merged again with all that the
        // effect needs. Otherwise only what came after the last painting is left to do.
        const TRect merged = fStroke->IsRough ? area : fStroke->Unmerged;
        MergeOverlay(merged, TMerging::ToKeep);
        // Another format, or transparent pixels, may change the look of the whole picture.
        if (StrokeHasItsPicture() && PictureIsOpaque() && Picture().PixelFormat() == fStroke->PictureFormat)
            repainted = merged.IsEmpty() ? TRect{} : ShownArea(merged);
    }
    TellOfChange(fStroke.get());
    if (!StrokeHasItsPicture())
        return {};
    const bool isBeside = fStroke->Before.IsEmpty();
    // fStep covers all dabs since the press, Before only this stroke. A stroke may have written
    // pixels and still leave the picture as it was, for example with colours that were there
    // already.
    const bool isChanged = (fStep ? *fStep : fStroke->Before).Differs(Picture());
    // An emptied fStep is the sign by which StrokeMouseUp finds that the undo step can be removed.
    if (fStep && isChanged)
        fStep->Settle(Picture());
    else if (fStep)
        *fStep = {};
    // The stroke must be gone before the change is announced, or the scope above would take it for
    // a failed one and put the old pixels back.
    fStroke.reset();
    if (!isBeside) {
        const TControlScope area =
            fParent.Temporarily(fParent.fOnlyAreaChanges,
                                repainted == fParent.ClientRect() ? std::nullopt : std::optional(repainted));
        fParent.UpdateChanged(isChanged ? pxicPixels : pxicUndone);
    }
    return changed;
}

std::vector<TRect> TPXCursorToolInteraction::PartsToMerge(const TRect& area) {
    const TRect all = Intersection(fStroke->Overlay.Area(), fStroke->PictureRect);
    // If the effect needs the whole stroke for a single pixel, tiles would repeat the full work
    // for each of them. The area is then merged in one piece.
    const bool needsAllAtOnce = Intersection(AreaNeededFor(Bounds(area.Left, area.Top, 1, 1)), all) == all;
    if (needsAllAtOnce)
        return fStroke->Overlay.IsPaintedIn(all) ? std::vector{area} : std::vector<TRect>();
    std::vector<TRect> parts;
    for (int top = area.Top; top < area.Bottom; top += MergedTile.Height)
        for (int left = area.Left; left < area.Right; left += MergedTile.Width) {
            const TRect tile = Intersection(Bounds(left, top, MergedTile.Width, MergedTile.Height), area);
            // A dab beside the tile can still change it through feathering, so the test looks as
            // far as that reaches.
            if (!fStroke->Overlay.IsPaintedIn(Inflated(tile, FeatherReach())))
                continue;
            // Neighbouring tiles of a row are joined: in an area from 0 to 200 where only the tile
            // at 128 is untouched, the parts are 0 to 128 and 192 to 200.
            if (!parts.empty() && parts.back().Top == top && parts.back().Right == left)
                parts.back().Right = tile.Right;
            else
                parts.push_back(tile);
        }
    return parts;
}

void TPXCursorToolInteraction::MergeOverlay(TRect area, TMerging merging) {
    fStroke->Unmerged = {};
    area = Intersection(area, Intersection(fStroke->Overlay.Area(), fStroke->PictureRect));
    if (area.IsEmpty())
        return;
    for (const TRect& part : PartsToMerge(area)) {
        // The part before may have run handlers that took the picture away.
        if (!StrokeHasItsPicture())
            return;
        const TRect reached = Inflated(part, FeatherReach());
        const TRect exact = AreaNeededFor(reached);
        const TRect needed = merging == TMerging::ToShow ? AreaNeededToShow(reached) : exact;
        // Once set, this stays for the rest of the stroke and makes EndStroke merge everything
        // again.
        fStroke->IsRough |= needed != exact;
        MergePart(part, needed);
    }
    if (TPXLayer* layer = fParent.CurrentLayer())
        layer->InvalidateCache();
}

void TPXCursorToolInteraction::MergePart(const TRect& part, const TRect& needed) {
    const TRect place = Intersection(needed, fStroke->Overlay.Area());
    // The effect and the feathering work on a copy. The overlay keeps the plain dabs, from which
    // later moves are merged anew.
    const std::unique_ptr<TPXBitmap> stroke = fStroke->Overlay.Copy(place);
    PrepareForEffect(*stroke, place);
    ApplyToBrushedArea(*stroke);
    if (!StrokeHasItsPicture())
        return;
    if (fFeathering > 0)
        stroke->FeatherAlphaEdges(std::min(fFeathering, DeepestFeathering));
    // The extra border was needed only for the effect and the feathering. With a place from 95 and
    // a part from 100 to 164, inner runs from 5 to 69; Crop is given the last column, 68.
    if (place != part) {
        TRect inner = part;
        inner.Offset(-place.Left, -place.Top);
        stroke->Crop(inner.Left, inner.Top, inner.Right - 1, inner.Bottom - 1);
    }
    // Merging always starts from the picture before the stroke. On the current picture, a half
    // transparent stroke would grow denser with each repeated merge.
    const std::unique_ptr<TPXBitmap> pixels = PictureBefore(part);
    MergeStroke(*stroke, *pixels);
    ChangePicture({part.Left, part.Top}, *pixels);
}

void TPXCursorToolInteraction::MergeStroke(TPXBitmap& stroke, TPXBitmap& picture) const {
    // Where both are transparent, the merge would take the stroke's colour, even beside the stroke.
    for (int y = 0; y < stroke.Height(); ++y) {
        const uint8_t* coverage = stroke.AlphaChannel()->Scanline(y);
        const TRGB* hidden = picture.Row<TRGB>(y);
        TRGB* colors = stroke.Row<TRGB>(y);
        for (int x = 0; x < stroke.Width(); ++x)
            if (coverage[x] == 0)
                colors[x] = hidden[x];
    }
    picture.MergeWithAlpha(stroke, 0, 0, -1, -1, Transparency, rfNone, Operation);
}

void TPXCursorToolInteraction::DropStroke() {
    fActive = fPressed = fTemporaryEraseMode = false;
    // The stroke is moved out first, so handlers called below find none, and a Reset caused by the
    // changes here has nothing to cancel.
    const std::unique_ptr<TStroke> stroke = std::move(fStroke);
    FreeStrokeBuffers();
    fParent.UpdateRect(fParent.ClientRect(), false);
    if (!stroke)
        return;
    TPXBitmap* picture = stroke->Layer.Bitmap();
    // A handler of the undo step has given the picture another format. The step then holds the whole old
    // picture.
    if (const TPXUndoInfo step = fParent.Proc().GetUndoInfo(0);
        stroke->UndoStep == step.Operation && picture && picture->PixelFormat() != stroke->PictureFormat &&
        fParent.Proc().CallOff(step.Id))
        return;
    if (stroke->UndoStep)
        TakeBackUndoStep(fParent, *stroke->UndoStep);
    // The old pixels fit only a bitmap of the same size. Before is also empty when ImageChanged
    // has discarded it, and then the changed picture is left as it is.
    if (picture && picture->IsSize(stroke->PictureRect.Right, stroke->PictureRect.Bottom) &&
        !stroke->Before.IsEmpty()) {
        stroke->Before.PutBackAll(*picture);
        fParent.UpdateChanged(pxicUndone);
        TellOfChange(stroke.get());
    }
}

}
