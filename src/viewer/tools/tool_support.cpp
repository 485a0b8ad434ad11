/*
 * Serves the tools of a view with the steps they share: testing held keys, finding a layer again,
 * turning a layer upright for a while, drawing frames, and settings that end with a scope.
 * TLayerRef keeps an identity instead of a pointer and searches the stack at each call, and
 * TUprightLayer builds on it to restore the right layer later. TKeptRendering expects a fixed
 * order for each paint: PutBack, then the view's own painting, then Keep, then the tool's drawing.
 * The scopes put back the value they found, so they can be nested.
 */
#include "viewer/tools/tool_support.h"

#include <utility>

#include <QCoreApplication>

#include "io/editing/way_back.h"
#include "io/pixolanio.h"
#include "layers/records/layer_record.h"
#include "params/io_params.h"
#include "platform/files/streams.h"
#include "processing/pixolanproc.h"
#include "viewer/painting/dashed_lines.h"
#include "viewer/pixolanview.h"

namespace pixolan {

bool IsHeldFor(const TPixolanView& view, TShiftState shift, TPXShiftLockItem purpose) {
    // Relies on the order of TPXShiftLockItem: the Ctrl items come first, then Shift, then Alt.
    // pxssShift_LineLock, for example, isn't below pxssShift_AddToSel but is below pxssAlt_Curve,
    // so it gives ssShift.
    const TShiftStateItem key = purpose < pxssShift_AddToSel ? ssCtrl
                                : purpose < pxssAlt_Curve    ? ssShift
                                                             : ssAlt;
    return shift.Has(key) || view.ShiftKeyLock.Has(purpose);
}

void RequireImageLayer(TPixolanView& view, const char* work) {
    if (!view.IsPXBitmapValid(true))
        throw EPXException(QLatin1String(work) + QStringLiteral(" only supported for image layers"));
}

void TakeBackUndoStep(TPixolanView& view, TPXOperation operation) {
    // Index 0 is the newest step. If another operation has saved a step on top meanwhile, nothing
    // is taken back, as that step isn't the caller's.
    if (view.Proc().GetUndoInfo(0).Operation == operation)
        view.Proc().TakeBackUndo();
}

// The layer that is being worked on

TLayerRef::TLayerRef(TPixolanView& view, int index) : TLayerRef(view, view.GetLayer(index)) {}

TLayerRef::TLayerRef(TPixolanView& view, const TPXLayer& layer) : fView(&view), fGuid(layer.Guid()) {}

int TLayerRef::Index() const {
    // The current layer comes first, as several layers of a file may share one identity.
    if (IsCurrent())
        return fView->LayersCurrent();
    // Without a view the loop starts at -1 and its body never runs. fView is a QPointer, so it
    // turns null when the view is destroyed.
    for (int i = fView ? fView->LayersCount() - 1 : -1; i >= 0; --i)
        if (fView->GetLayer(i).Guid() == fGuid)
            return i;
    return -1;
}

bool TLayerRef::IsCurrent() const {
    return fView && fView->CurrentLayer() && fView->CurrentLayer()->Guid() == fGuid;
}

TPXLayer* TLayerRef::Layer() const {
    const int index = Index();
    // The pointer is only as good as the stack at this moment. Ask again after anything that may
    // have added, removed or reordered layers.
    return index >= 0 ? &fView->GetLayer(index) : nullptr;
}

TPXBitmap* TLayerRef::Bitmap() const {
    TPXLayer* layer = Layer();
    return layer && layer->Kind() == pxlkImage ? layer->Bitmap() : nullptr;
}

static unsigned CountChanges(TPXLayer* layer) {
    if (!layer)
        return 0;
    layer->Update(false); // otherwise it may not have counted its last changes yet
    return layer->Changes();
}

void TUprightLayer::Make(TPixolanView& view) {
    if (view.IsCurrentLayerUpright())
        return;
    if (IsUnchanged(view)) // this is another layer, which needn't be upright any more
        TakeBack(view);
    constexpr int Uncompressed = -2;
    view.RememberSaved();
    TMemoryStream record;
    // The record must be taken before the layer is turned, as TakeBack loads it to undo the turn.
    view.CurrentLayer()->SaveToStream(record, false, Uncompressed, MemoryLayerVersion);
    TBefore before{{view, view.LayersCurrent()}, record.Bytes(), view.SaveSelected()};
    const int newest = view.Proc().GetUndoInfo(0).Id;
    view.MakeCurrentLayerUpright();
    // Turning the layer may or may not save an undo step, and comparing the newest Id before and
    // after tells which. If it was 7 and is now 8, UndoStep becomes 8; if it is still 7, UndoStep
    // stays 0.
    if (const int step = view.Proc().GetUndoInfo(0).Id; step != newest)
        before.UndoStep = step;
    // Counted after the turn, so that the turn itself isn't taken for a later change.
    before.Changes = CountChanges(before.Layer.Layer());
    fBefore = std::move(before);
}

bool TUprightLayer::IsUnchanged(TPixolanView& view) const {
    // The undo list is compared only if Make saved a step; otherwise the change counter decides
    // alone.
    return fBefore && (fBefore->UndoStep == 0 || view.Proc().GetUndoInfo(0).Id == fBefore->UndoStep) &&
           CountChanges(fBefore->Layer.Layer()) == fBefore->Changes;
}

void TUprightLayer::TakeBack(TPixolanView& view) {
    // Forgotten before anything else happens, so a second call finds nothing to turn back, even if
    // the layer is gone.
    const std::optional<TBefore> before = std::exchange(fBefore, std::nullopt);
    TPXLayer* layer = before ? before->Layer.Layer() : nullptr;
    if (!layer)
        return;
    // A picture that was saved meanwhile stays saved, as it looks the same. Only files that keep turned
    // layers now hold another layer than the view.
    const bool isSaved = !view.Modified() && LayersKeptIn(view.IO().Params().Filename) < TKeptLayers::All;
    TMemoryStream record(before->Record);
    {
        const TControlScope lock = view.LockedUpdate();
        layer->LoadFromStream(record);
        if (view.Selected() && before->Layer.IsCurrent()) // this selection lies on the upright pixels
            view.LoadSelected(before->Selected);
    }
    // The step goes only while it is still the newest. A step that was saved later stays, and so
    // does the one beneath it.
    if (before->UndoStep != 0 && view.Proc().GetUndoInfo(0).Id == before->UndoStep)
        view.Proc().TakeBackUndo();
    if (isSaved) {
        view.SetModified(false);
        view.RememberSaved();
    }
    view.UpdateChanged(pxicUndone);
}

// Frames and grips

TRect GripRectAround(TDPoint center, int halfSize) {
    // With the center at (20, 10) and a half size of 5 this gives 15, 5, 25, 15. As the last
    // column and row count, the grip is 11 pixels wide and high.
    return {TruncCoordinate(center.X - halfSize), TruncCoordinate(center.Y - halfSize),
            TruncCoordinate(center.X + halfSize), TruncCoordinate(center.Y + halfSize)};
}

void DrawTwoToneLine(const TPixolanView& view, TCanvas& canvas, TDPoint from, TDPoint to) {
    canvas.Brush().SetStyle(bsClear);
    // The solid line must come first: the dashes are drawn over it, and its colour shows in their
    // gaps.
    for (const auto& [style, color] : {std::pair{psSolid, view.SelColor2()}, {psDash, view.SelColor1()}}) {
        canvas.Pen() = {};
        canvas.Pen().SetStyle(style);
        canvas.Pen().SetColor(color);
        canvas.Pen().SetWidth(FrameThickness(view));
        canvas.MoveTo(TruncCoordinate(from.X), TruncCoordinate(from.Y));
        canvas.LineTo(TruncCoordinate(to.X), TruncCoordinate(to.Y));
    }
}

TKeptRendering::TKeptRendering() = default;
// unique_ptr needs the complete TPXBitmap to delete it, which is why this isn't defined in the
// header.
TKeptRendering::~TKeptRendering() = default;

void TKeptRendering::PutBack(TPXBitmap& backBuffer) const {
    // After the view has been resized the kept pixels no longer fit and are ignored until the next
    // Keep.
    if (fPixels && backBuffer.IsSize(fPixels->Width(), fPixels->Height()))
        fPixels->CopyRectTo(backBuffer, 0, 0, 0, 0, fPixels->Width(), fPixels->Height());
}

void TKeptRendering::Keep(const TPXBitmap& backBuffer) {
    if (!fPixels)
        fPixels = std::make_unique<TPXBitmap>();
    fPixels->Allocate(backBuffer.Width(), backBuffer.Height(), backBuffer.PixelFormat());
    backBuffer.CopyRectTo(*fPixels, 0, 0, 0, 0, backBuffer.Width(), backBuffer.Height());
}

void TKeptRendering::Drop(TPixolanView& view) {
    // The exchange makes repeated calls cheap: only the first one after a Keep repaints the client
    // area.
    if (std::exchange(fPixels, nullptr))
        view.UpdateRect(view.ClientRect(), false);
}

void Outlive(const TPixolanView& view, const std::function<void()>& work) {
    // Taken before the work, as the view can't be asked once it is destroyed. The exception then
    // carries the caller past code that would still use the view.
    const std::weak_ptr<const void> life = view.Life();
    work();
    if (life.expired())
        throw EControlDestroyed();
}

// Scopes

TControlScope WithoutAutoUndo(TPixolanView& view) {
    // The old value is restored, not simply true, so an inner scope doesn't end the effect of an
    // outer one.
    const bool before = view.Proc().AutoUndo();
    view.Proc().SetAutoUndo(false);
    return view.AtEnd([&view, before] { view.Proc().SetAutoUndo(before); });
}

TControlScope WithHourglass() {
    const TCursor before = ScreenCursor();
    SetScreenCursor(crHourGlass);
    // The cursor belongs to the application, and is restored even if the view no longer exists.
    return {*QCoreApplication::instance(), [before] { SetScreenCursor(before); }};
}

}
