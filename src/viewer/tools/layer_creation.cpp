/*
 * Turns a press, a drag and a release into a new layer, or into a ruler that vanishes on release.
 * The press stores the start, and each accepted move runs Step, which inserts the draft the first
 * time and then fits it to the two drag points. The release leads to Enact, which keeps the draft
 * or gives it up; in stamp mode the press does all of this at once. Handlers of the events in
 * between may remove the draft or end the drawing, so both are checked again after events.
 */
#include "viewer/tools/layer_creation.h"

#include <algorithm>

#include "foundation/geometry/geometry.h"
#include "foundation/geometry/rectangles.h"
#include "io/picture/square_pixels.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/text_layer.h"
#include "params/io_params.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// Counted per axis from the last accepted position: from (10, 10), a move to (12, 12) is ignored
// and one to (13, 10) counts.
constexpr int IgnoredMove = 2; // client pixels

bool IsLineLike(TPXLayerKind kind) {
    return kind == pxlkLine || kind == pxlkAngle;
}

}

bool TPXLayerCreateInteraction::Wants(TPXLayerOption option) const {
    return fParent.LayerOptions().Has(option);
}

TPXInteractionState TPXLayerCreateInteraction::InteractionState() const {
    // Goes by the draft, so a press that hasn't been dragged yet is still pxisNone.
    return !Active() ? pxisNone : IsRuler ? pxisMeasuring : pxisCreatingLayer;
}

// What has been dragged out

// Returns 0 when the ratio is free.
double TPXLayerCreateInteraction::CreationAspectRatio() const {
    const TPXLayer* layer = fDraft.Layer();
    if (layer && IsLineLike(layer->Kind()))
        return 0;
    const double preferred = layer ? layer->PreferredAspectRatio() : 0;
    const TPXLayersResizeAspectRatio rule = fParent.LayersResizeAspectRatio;
    // A layer with a locked ratio keeps it even under pxarDisabled, which switches off just the
    // held key.
    const bool applies = (layer && layer->AspectRatioLocked()) || rule == pxarAlways ||
                         rule == pxarAlwaysOnCornerGrip ||
                         (rule == pxarLayerDefaultOnCornerGrip && preferred != 0) ||
                         (rule != pxarDisabled && IsHeldFor(fParent, fLastShift, pxssAlt_MaintainAR));
    // Without a preferred ratio the result is 1, which gives squares and circles.
    return !applies ? 0 : preferred != 0 ? preferred : 1;
}

TPXRectangle TPXLayerCreateInteraction::Sel() const {
    const TRect box =
        OrderRect(fParent.RectScr2Bmp({fScreenPt1.X, fScreenPt1.Y, fScreenPt2.X, fScreenPt2.Y}));
    TPXRectangle sel = RectToRectangle(box);
    // Shrinks the side that is too long, and never enlarges the box. With square pixels and ratio
    // 1, a drag of 200 x 100 gives 100 x 100.
    if (const double ratio = CreationAspectRatio() * fParent.PixelHeight(); ratio != 0) {
        sel.width = std::min(box.Width(), RoundCoordinate(ratio * box.Height()));
        sel.height = std::min(box.Height(), RoundCoordinate(box.Width() / ratio));
    }
    return sel;
}

void TPXLayerCreateInteraction::SetSel(int x, int y, int width, int height) {
    TRect box = fParent.RectBmp2Scr(Bounds(x, y, width, height));
    // The converted box runs from left to right and from top to bottom. Swapping its edges leaves
    // the start of a backward drag on the right or at the bottom.
    if (fScreenPt1.X > fScreenPt2.X)
        std::swap(box.Left, box.Right);
    if (fScreenPt1.Y > fScreenPt2.Y)
        std::swap(box.Top, box.Bottom);
    fScreenPt1 = {box.Left, box.Top};
    fScreenPt2 = {box.Right, box.Bottom};
    // Step begins from the anchor, so it would undo the new start if the anchor stayed behind.
    fAnchor = {fParent, fScreenPt1};
}

// Pressing

bool TPXLayerCreateInteraction::IsForLayerHandling(TPoint point) const {
    const TPXMouseInteractLayers mode = fParent.MouseInteractLayers();
    const bool handles = mode.Has(mlResizeLayers) || mode.Has(mlMoveLayers) || mode.Has(mlEditLayerPoints) ||
                         (mode.Has(mlRotateLayers) && Wants(loShowRotationGrip));
    return handles && IsToBeHandled(fParent, point, LayerKind);
}

bool TPXLayerCreateInteraction::MouseDownExclusive(TMouseButton button, TShiftState shift, int x, int y) {
    if (button != mbLeft)
        return false;
    // A drawing that is still unfinished is cancelled before its state is overwritten.
    Reset();
    const std::optional<TRect> limits = IsRuler ? std::nullopt : CreationLimits(fParent);
    if (IsForLayerHandling({x, y}) ||
        (limits && !PointInRectIncl(fParent.XScr2Bmp(x), fParent.YScr2Bmp(y), *limits)))
        return false;
    const TControlScope own = JointChanges();
    fCreatingLayer = true;
    // Must be read before the draft is inserted and selected; GiveUp goes back to this layer.
    fPreviousLayer = LayerToReturnTo(fParent);
    fScreenPt1 = fScreenPt2 = fLastMousePos = {x, y};
    fAnchor = {fParent, fScreenPt1};
    fLastShift = shift;
    if (!IsRuler) {
        fParent.DoLayerNotify(-1, pxlBeginCreating);
        DoUserInteraction(pxiLayerCreateStart, 0);
    }
    // A handler of the two events above may have ended the drawing already. A stamp needs no drag,
    // so it is placed and kept right away.
    if (Stamps() && fCreatingLayer) {
        Step();
        Enact();
    }
    return true;
}

// Dragging

bool TPXLayerCreateInteraction::MouseMoveExclusive(TShiftState shift, int x, int y, bool captured) {
    if (!fCreatingLayer || Stamps() ||
        std::max(std::abs(x - fLastMousePos.X), std::abs(y - fLastMousePos.Y)) <= IgnoredMove)
        return false;
    fLastMousePos = {x, y};
    fLastShift = shift;
    // Without the held button the position is noted, but the drag doesn't go on.
    if (captured) {
        fScreenPt2 = {x, y};
        Step();
        IsRuler ? fParent.InvalidateChangedLayers() : fParent.RenderAgain();
    }
    return true;
}

// Moves one drag point so that the locked size results. Size 100 at zoom 50 is 50 client pixels: a
// drag from 200 to 300 then ends at 250. Dragged from 300 back to 200, the end stays at 200 and
// the start becomes 250.
void TPXLayerCreateInteraction::ApplyLocks() {
    const auto lock = [](int& anchor, int& end, int size, double zoom) {
        if (size < 1)
            return;
        const double length = size * zoom / 100;
        if (anchor <= end)
            end = RoundCoordinate(anchor + length);
        else
            anchor = RoundCoordinate(end + length);
    };
    lock(fScreenPt1.X, fScreenPt2.X, LockWidth, fParent.ZoomX());
    lock(fScreenPt1.Y, fScreenPt2.Y, LockHeight, fParent.ZoomY());
}

TPoint TPXLayerCreateInteraction::Snapped(TPoint point) const {
    if (!Wants(loSnapToPos))
        return point;
    // Snapping works in pixels of the picture, so the point is converted there and back.
    return {fParent.XBmp2Scr(fParent.LayerSnapPos(fParent.XScr2Bmp(point.X))),
            fParent.YBmp2Scr(fParent.LayerSnapPos(fParent.YScr2Bmp(point.Y)))};
}

TDRect TPXLayerCreateInteraction::TargetBox(const TPXLayer& layer) const {
    TDRect box = RectangleToRect(Sel());
    if (Stamps()) {
        // A stamp keeps the layer's own size and is centred on the point: 40 x 20 at (100, 100)
        // covers 80 to 120 and 90 to 110.
        const double halfWidth = layer.Width() / 2.0, halfHeight = layer.Height() / 2.0;
        box = {box.Left - halfWidth, box.Top - halfHeight, box.Left + halfWidth, box.Top + halfHeight};
    }
    if (const std::optional<TRect> limits = IsRuler ? std::nullopt : CreationLimits(fParent)) {
        // Cuts off the edge that the mouse is moving. With limits from 0 to 800, a drag to the
        // left stops at 0, and one to the right at 800.
        const auto limit = [](double& first, double& last, bool backwards, int least, int most) {
            if (backwards && first < least)
                first = least;
            else
                last = std::min<double>(last, most);
        };
        limit(box.Left, box.Right, fScreenPt1.X > fScreenPt2.X, limits->Left, limits->Right);
        limit(box.Top, box.Bottom, fScreenPt1.Y > fScreenPt2.Y, limits->Top, limits->Bottom);
    }
    return box;
}

// After each event the layer is looked up again: its handler may have removed it.
void TPXLayerCreateInteraction::Step() {
    const TControlScope own = JointChanges();
    // The view may have scrolled or zoomed since the last step, so the start is taken from its
    // pixel of the picture again.
    fScreenPt1 = fAnchor.Client();
    if (LockAspectRatio <= 0)
        ApplyLocks();
    fScreenPt2 = Snapped(fScreenPt2);
    // The start is snapped once, before the insertion; the end is snapped at each step.
    if (!fDraft.Exists())
        fScreenPt1 = Snapped(fScreenPt1);
    // Locks or snapping have moved the start, and the next step must begin from the new place.
    if (fScreenPt1 != fAnchor.Client())
        fAnchor = {fParent, fScreenPt1};
    // Inserting here, and not on the press, means that a plain click adds no layer.
    if (!fDraft.Exists())
        fDraft.Insert(LayerKind, Sel(), IsRuler);
    if (!IsRuler && fDraft.Layer())
        fParent.DoLayerNotify(fDraft.Index(), pxlCreating);
    if (!fDraft.Layer() || !fCreatingLayer)
        return StopCreating();

    const TDRect box = TargetBox(*fDraft.Layer());
    double x = box.Left, y = box.Top, width = box.Width(), height = box.Height();
    if (!IsRuler && fParent.OnLayerMoveSize) {
        fParent.Fire(fParent.OnLayerMoveSize, fParent, fDraft.Index(), pxlCreating, x, y, width, height);
        // The handler may have changed the box. Writing it back to the drag points makes Sel, and
        // with it the hint and the size check, agree with the layer. A stamp's points have to stay
        // on its centre.
        if (!Stamps())
            SetSel(RoundCoordinate(x), RoundCoordinate(y), RoundCoordinate(width), RoundCoordinate(height));
    }
    TPXLayer* layer = fDraft.Layer();
    if (!layer)
        return StopCreating();
    if (layer->Kind() == pxlkShape && layer->AspectRatioLocked())
        layer->SetOriginalAspectRatio(layer->PreferredAspectRatio());
    else
        layer->UpdateOriginalAspectRatio();
    if (auto* line = dynamic_cast<TPXLineLayer*>(layer); line && !Stamps()) {
        // The line runs as it was dragged. Its box also has room for a label and for end shapes.
        TPXLinePoints points{{{x, y}, {x + width, y + height}}};
        // The box has lost the direction of the drag. From (50, 10) to (10, 40) it gives (10, 10)
        // and (50, 40); swapping X restores the line.
        if (fScreenPt1.X > fScreenPt2.X)
            std::swap(points[0].X, points[1].X);
        if (fScreenPt1.Y > fScreenPt2.Y)
            std::swap(points[0].Y, points[1].Y);
        line->SetPointsD(points);
    } else {
        layer->SetPosX(RoundCoordinate(x));
        layer->SetPosY(RoundCoordinate(y));
        // A drag straight along one axis has no extent in the other, but the layer gets at least
        // one pixel.
        layer->SetWidth(RoundCoordinate(std::max(width, 1.0)));
        layer->SetHeight(RoundCoordinate(std::max(height, 1.0)));
    }
    ReportStep();
}

void TPXLayerCreateInteraction::ReportStep() {
    const auto* area = dynamic_cast<TPXTextLayer*>(fDraft.Layer());
    if (IsRuler)
        ReportMeasure(fParent, fDraft.Ref(),
                      area && area->BorderShape() == pxsEllipse ? pxmEllipseArea : pxmRectArea);
    const TPXRectangle sel = Sel();
    const QString size = sel.width > 0 && sel.height > 0
                             ? QStringLiteral("%1 x %2").arg(sel.width).arg(sel.height)
                             : QString();
    // Looked up again, since a handler of the measurement may have removed the ruler.
    if (TPXLayer* layer = fDraft.Layer())
        ShowDrawingHint(fParent, *layer, fLastMousePos, pxopNewImageLayer, size,
                        QStringLiteral("0000 x 0000"));
    DoUserInteraction(IsRuler ? pxiMeasuringArea : pxiLayerCreating, IsRuler ? 0 : fDraft.Index());
}

// Ending

void TPXLayerCreateInteraction::MouseUp(TMouseButton, TShiftState, int, int) {
    if (IsRuler)
        Cancel();
    else if (fCreatingLayer)
        Enact();
}

void TPXLayerCreateInteraction::VirtualKey(uint32_t key, uint32_t, bool keyDown, bool& handled) {
    // While a point is being dragged, these keys are meant for the point.
    if (!keyDown || !fParent.KeyInteract().Has(vkiLayerEditing) || (key != VK_ESCAPE && key != VK_DELETE) ||
        fParent.InteractionState() == pxisEditingLineLayer)
        return;
    Cancel();
    handled = true;
}

bool TPXLayerCreateInteraction::IsBigEnough() const {
    const bool wide = SelWidth() >= SmallestSize, high = SelHeight() >= SmallestSize;
    // A line of 40 x 2 is kept, while a shape of that size counts as a click. A stamp has no
    // dragged area to check.
    return Stamps() || (IsLineLike(LayerKind) ? wide || high : wide && high);
}

// Returns true when the layer has been kept. A click without a drag has no draft and ends in
// GiveUp.
bool TPXLayerCreateInteraction::Enact() {
    if (IsRuler || !fCreatingLayer || !fDraft.Layer() || !IsBigEnough()) {
        GiveUp();
        return false;
    }
    const TPXLayerKind kind = fDraft.Layer()->Kind();
    const TControlScope own = JointChanges();
    // Cleared before the user is asked for a picture, so that mouse moves in the meantime don't
    // resize the draft.
    fCreatingLayer = false;
    if (kind == pxlkImage && Wants(loAutoPromptForImage) && !LoadChosenImage()) {
        Cancel();
        return false;
    }
    // Must be filled before Keep, which receives the Fax, and while the draft still knows the
    // earlier selection.
    if (kind == pxlkText)
        BeforeText = {{.Newcomer = fDraft.Layer()->Guid()}, fDraft.SelectedBefore()};
    fDraft.Keep(kind == pxlkText ? &BeforeText.Fax : nullptr);
    // The view has the layer by now, so this just clears the hint and the cursor.
    StopCreating();
    fParent.DoLayerNotify(fParent.LayersCurrent(), pxlCreated);
    DoUserInteraction(pxiLayerCreateEnacted, fParent.LayersCurrent());
    // After a merge, or through a handler, another layer may be current, so its kind is checked
    // again.
    if (kind == pxlkText && Wants(loAutoTextEditing) && fParent.CurrentLayer()->Kind() == pxlkText)
        fParent.LayersActivateTextEditor(fParent.LayersCurrent());
    return true;
}

// Loads the picture at once, even if the view loads others on another thread: the layer's size depends on it.
bool TPXLayerCreateInteraction::LoadChosenImage() {
    TPXBitmap picture;
    TIOParams params;
    bool read = false;
    try {
        fParent.Fire(std::function([&] {
            const QString fileName = fParent.ChooseImageFile();
            read = !fileName.isEmpty() && fParent.ReadFromElsewhere(fileName, picture, params) &&
                   !picture.IsEmpty();
        }));
    } catch (const EPlatformError&) {
        return false;
    }
    // The draft may have gone while the user was choosing a file.
    if (!read || !fDraft.Layer())
        return false;
    fParent.SetLayersCurrent(fDraft.Index());
    TPXLayer* layer = fDraft.Layer();
    if (!layer)
        return false;
    // The picture and the view are both brought to square pixels before the bitmap is assigned.
    EnlargeToSquarePixels(picture, params.PixelHeightOnScreen());
    fParent.MakePixelsSquare();
    layer->Bitmap()->Assign(picture);
    // A layer without a usable size takes that of the picture, up to half the client area: 3000 x
    // 2000 in a view of 800 x 600 starts as 400 x 300.
    if (layer->Width() < 2 || layer->Height() < 2) {
        layer->SetWidth(std::min(picture.Width(), fParent.ClientWidth() / 2));
        layer->SetHeight(std::min(picture.Height(), fParent.ClientHeight() / 2));
    }
    layer->RestoreAspectRatio(true);
    // Step centred the stamp by its old size, which may have changed above.
    if (Stamps()) {
        layer->SetPosX(SelX() - layer->Width() / 2);
        layer->SetPosY(SelY() - layer->Height() / 2);
    }
    return true;
}

// A click that creates nothing counts as a click beside all layers.
void TPXLayerCreateInteraction::GiveUp() {
    // Comes first, because removing the draft brings back the old selection, which is then cleared
    // below.
    Cancel();
    if (IsRuler)
        return;
    if (Wants(loAllowMultiSelect)) {
        fParent.LayersDeselectAll();
        fParent.DoLayerNotify(fParent.LayersCurrent(), pxlDeselected);
    }
    ReturnToLayer(fParent, fPreviousLayer);
}

void TPXLayerCreateInteraction::StopCreating() {
    // Cleared before the removal, so that its handlers find no drawing in progress.
    fCreatingLayer = false;
    {
        const TControlScope own = OwnChanges();
        fDraft.Remove();
    }
    fParent.SetInteractionHint({}, {});
    fParent.UpdateRect(fParent.ClientRect(), false);
    RestoreCursor();
}

void TPXLayerCreateInteraction::Cancel() {
    // Has to be read before StopCreating removes the draft. A press that never became a layer
    // reports no cancellation.
    const bool hadLayer = Active();
    StopCreating();
    if (hadLayer && !IsRuler)
        DoUserInteraction(pxiLayerCreateCanceled, 0);
}

void TPXLayerCreateInteraction::Reset() {
    if (fCreatingLayer)
        Cancel();
}

void TPXLayerCreateInteraction::MakeWay() {
    // Changes that the tool makes itself must not end its own drawing.
    if (IsOwnChange())
        return;
    // Does nothing during a removal, when fCreatingLayer is already false; the call below covers
    // that case.
    Reset();
    fDraft.Remove(); // handlers of its removal may still be running
}

void TPXLayerCreateInteraction::SetEnabled(bool enabled) {
    Reset();
    fEnabled = enabled;
}

}
