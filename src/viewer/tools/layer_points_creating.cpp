// Drawing a line, a polyline or an angle, or measuring with one.
#include <algorithm>

#include "foundation/geometry/rectangles.h"
#include "foundation/pxsettings.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "viewer/pixolanview.h"
#include "viewer/tools/layer_points.h"

namespace pixolan {

namespace {

constexpr int DrawingStep = 3; // client pixels, across and down

int Apart(TPoint a, TPoint b) {
    return std::max(std::abs(a.X - b.X), std::abs(a.Y - b.Y));
}

}

void TPXLayerPointsInteraction::StartCreating(TPoint point) {
    if (LayerKind != pxlkPolyline && LayerKind != pxlkAngle)
        LayerKind = pxlkLine;
    fTask = TTask::Creating;
    fScreenPt2 = ClampToBackground(point);
    fScreenPt1 = {fParent, fScreenPt2};
    fCreatingPtCount = 0;
    fCreatingPtConfirmed = false;
    if (!IsRuler) {
        fParent.DoLayerNotify(-1, pxlBeginCreating);
        DoUserInteraction(pxiLayerPointsStart, 0);
    }
}

void TPXLayerPointsInteraction::FixPoint(TPoint point) {
    const TPXLayerKind kind = fDraft.Layer()->Kind();
    if (kind == pxlkLine || (kind == pxlkAngle && fCreatingPtCount == 2)) {
        Enact();
    } else if (point = ClampToBackground(point);
               Apart(point, fScreenPtPrev.Client()) > 1 && !fCreatingPtConfirmed) {
        fCreatingPtConfirmed = true;
        ++fCreatingPtCount;
        fScreenPtPrev = {fParent, point};
    }
}

// After each event the layer is looked up again: its handler may have removed it.
bool TPXLayerPointsInteraction::CreationStep(TShiftState shift, TPoint point) {
    if (fCreatingPtCount == 0 && point == fScreenPt1.Client())
        return false;
    fScreenPt2 = ClampToBackground(point);
    if (!fDraft.Exists())
        fDraft.Insert(LayerKind, {}, IsRuler);
    if (!IsRuler)
        TellOfCreating();
    TPXLayer* layer = fDraft.Layer();
    if (!layer || fTask != TTask::Creating) {
        StopPoints();
        return false;
    }

    TPXMeasureType measure = pxmLength;
    bool added = false;
    if (auto* line = dynamic_cast<TPXLineLayer*>(layer)) {
        const TPoint start = fScreenPt1.Pixel(), end = ToPicture(fScreenPt2);
        line->SetPoints(start.X, start.Y, end.X, end.Y, pxpbBitmap, Snaps(shift), true);
        fCreatingPtCount = 2;
    } else if (auto* polyline = dynamic_cast<TPXPolylineLayer*>(layer)) {
        added = FollowWithPolyline(*polyline, Snaps(shift));
        measure = pxmPath;
    } else if (auto* angle = dynamic_cast<TPXAngleLayer*>(layer)) {
        added = FollowWithAngle(*angle, Snaps(shift));
        measure = pxmAngle;
    }
    layer->Update(true);
    if (added) {
        fCreatingPtConfirmed = false;
        fParent.DoLayerNotify(fDraft.Index(), pxlAddedPoint);
    }
    if (IsRuler)
        ReportMeasure(fParent, fDraft.Ref(), measure);
    if (fDraft.Layer())
        ShowHint(*fDraft.Layer(), false);
    if (IsRuler)
        DoUserInteraction(pxiMeasuringLength, 0);
    // Only the parts that a ruler changes are painted, as a large plan takes long.
    const TControlScope onlyLayers = fParent.Temporarily(fParent.fOnlyLayersChange, IsRuler);
    if (fParent.AutoStretch() || fParent.AutoShrink())
        fParent.Update();
    else if (IsRuler)
        fParent.InvalidateChangedLayers();
    return true;
}

// The box follows from the points, so changes of it by the owner's handler are ignored.
void TPXLayerPointsInteraction::TellOfCreating() {
    if (fDraft.Layer())
        fParent.DoLayerNotify(fDraft.Index(), pxlCreating);
    const TPoint start = fScreenPt1.Pixel(), end = ToPicture(fScreenPt2);
    const TRect box = OrderRect({start.X, start.Y, end.X, end.Y});
    double x = box.Left, y = box.Top, width = box.Width(), height = box.Height();
    if (fDraft.Layer())
        fParent.Fire(fParent.OnLayerMoveSize, fParent, fDraft.Index(), pxlCreating, x, y, width, height);
}

// Returns true when the layer has got one more point.
bool TPXLayerPointsInteraction::FollowWithPolyline(TPXPolylineLayer& polyline, bool snap) {
    if (fCreatingPtCount == 0) {
        polyline.ClearAllPoints();
        polyline.AddPoint(fScreenPt1.Client(), pxpbClientArea);
        fScreenPtPrev = fScreenPt1;
        fCreatingPtCount = 1;
    }
    // Several client pixels may lie on one pixel of the picture, and a point that repeats the last one isn't
    // added.
    const int before = polyline.PointCount();
    fCreatingPtCount = std::min(fCreatingPtCount, before);
    if (before > fCreatingPtCount)
        polyline.SetPoint(fCreatingPtCount, fScreenPt2.X, fScreenPt2.Y, pxpbClientArea, snap);
    else
        polyline.AddPoint(fScreenPt2, pxpbClientArea, snap);
    const TPoint fixed = fScreenPtPrev.Client();
    if (Continuous &&
        std::min(std::abs(fScreenPt2.X - fixed.X), std::abs(fScreenPt2.Y - fixed.Y)) >= DrawingStep) {
        ++fCreatingPtCount;
        fScreenPtPrev = {fParent, fScreenPt2};
    }
    return polyline.PointCount() > before;
}

bool TPXLayerPointsInteraction::FollowWithAngle(TPXAngleLayer& angle, bool snap) {
    if (fCreatingPtCount == 0) {
        angle.Clear();
        angle.SetPoints(0, fScreenPt1.Client().X, fScreenPt1.Client().Y, pxpbClientArea, false);
        fScreenPtPrev = fScreenPt1;
        fCreatingPtCount = 1;
    }
    const bool adds = angle.PointCount() <= fCreatingPtCount;
    angle.SetPoints(fCreatingPtCount, fScreenPt2.X, fScreenPt2.Y, pxpbClientArea, snap);
    return adds;
}

// Whether releasing the button ends the drawing. An angle ends with the press of its third point, and a path
// that measures only when the user ends it.
bool TPXLayerPointsInteraction::EndsAtRelease(TPoint point) const {
    if (LayerKind == pxlkLine)
        return IsRuler || fCreatingPtCount == 2;
    if (LayerKind != pxlkPolyline || IsRuler)
        return false;
    return Continuous || (fParent.LayersAutoClosePolylines != pxcmDisabled && fCreatingPtCount > 2 &&
                          Apart(point, fScreenPt1.Client()) < PXGlobalSettings().PolygonAutoCloseDistance());
}

bool TPXLayerPointsInteraction::IsWholeFigure() const {
    const TPXLayer* layer = fDraft.Layer();
    if (!layer || fCreatingPtCount < 1 || std::max(layer->Width(), layer->Height()) < SmallestSize)
        return false;
    if (const auto* polyline = dynamic_cast<const TPXPolylineLayer*>(layer))
        return polyline->PointCount() >= (fCreatingPtConfirmed ? 2 : 3);
    const auto* angle = dynamic_cast<const TPXAngleLayer*>(layer);
    return !angle || angle->PointCount() >= 3;
}

// Lines and angles are never figures before their end: their last point also ends the drawing.
bool TPXLayerPointsInteraction::HasFigure() const {
    return fTask == TTask::Creating && !IsRuler && LayerKind == pxlkPolyline && IsWholeFigure();
}

// Returns false when the drawn points make no figure.
bool TPXLayerPointsInteraction::FinishCreating() {
    if (!IsWholeFigure())
        return false;
    const TControlScope own = JointChanges();
    TPXLayer* layer = fDraft.Layer();
    if (auto* polyline = dynamic_cast<TPXPolylineLayer*>(layer)) {
        if (!fCreatingPtConfirmed)
            polyline->RemovePoint(polyline->PointCount() - 1);
        ClosePolyline(*polyline);
    }
    layer->UpdateOriginalAspectRatio();
    fDraft.Keep();
    StopPoints();
    fParent.DoLayerNotify(fParent.LayersCurrent(), pxlCreated);
    DoUserInteraction(pxiLayerPointsCreated, 0);
    return true;
}

}
