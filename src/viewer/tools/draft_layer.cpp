#include "viewer/tools/draft_layer.h"

#include <algorithm>

#include "foundation/desktop/dialogs.h"
#include "foundation/pxsettings.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/model/layer_look.h"
#include "processing/pixolanproc.h"
#include "viewer/input/layer_mouse.h"
#include "viewer/layers/fax.h"
#include "viewer/layers/layer_captions.h"
#include "viewer/pixolanview.h"
#include "viewer/tools/layer_creation.h"

namespace pixolan {

namespace {

void DressAsRuler(TPixolanView& view, TPXLayer& layer) {
    const double dpiScale = GetControlDPIScale(&view);
    const double scale = layer.ScaleLocking().Has(pxslSize) ? 1 / dpiScale : 100 / view.Zoom() * dpiScale;
    const int lineWidth = std::max(1, RoundCoordinate(scale * 2));
    layer.SetRulerMode(layer.Kind() == pxlkPolyline ? pxrmHintOnly : pxrmLabel);
    if (layer.Kind() != pxlkAngle)
        layer.SetRulerUnits(PXGlobalSettings().DefaultMeasureUnit());
    if (TFont* font = layer.Font()) {
        font->SetColor(clRed);
        font->SetHeight(std::max(5, TruncCoordinate(scale * 18)));
    }
    if (auto* line = dynamic_cast<TPXLineLayer*>(&layer)) {
        line->SetLineColor(clRed);
        line->SetLineWidth(lineWidth);
        line->SetLabelPosition(pxlpAutoAbove);
        line->SetStartShape(pxesBar);
        line->SetEndShape(pxesBar);
        line->SetShapeSize(std::max(1, RoundCoordinate(scale * 20)));
        line->SetTextOverflow(pxoShrink);
        return;
    }
    layer.SetBorderColor(clRed);
    layer.SetBorderWidth(lineWidth);
    if (auto* area = dynamic_cast<TPXTextLayer*>(&layer)) {
        area->SetTransparency(192);
        area->SetFillColor(clWhite);
        area->SetTextOverflow(pxoShrink);
        area->SetWordWrap(false);
        area->SetAlignment(pxjCenter);
        area->SetLayout(pxlCenter);
        area->SetBorderShape(view.MouseInteractGeneral().Has(miMeasureEllipse) ? pxsEllipse : pxsRectangle);
    }
}

}

TDraftLayer::TChanges TDraftLayer::ChangesOfOthers() const {
    TChanges changes;
    for (int i = 1; i < fView.LayersCount(); ++i)
        if (const TPXLayer& layer = fView.GetLayer(i); i != Index())
            changes.emplace_back(layer.Guid(), layer.ModifiedDate());
    return changes;
}

bool TDraftLayer::HaveOthersChanged() {
    TChanges now = ChangesOfOthers();
    if (!fLayer.Layer() && now.size() > fOthers.size()) // the draft itself comes or goes at this moment
        now.pop_back();
    const bool haveChanged = now != fOthers;
    fOthers = std::move(now);
    return haveChanged;
}

void TDraftLayer::Insert(TPXLayerKind kind, const TPXRectangle& box, bool isRuler) {
    fView.UpdateLayers(); // earlier changes by a program don't belong to the drawing
    fOthers = ChangesOfOthers();
    fSelectedBefore = fView.SaveSelected();
    TLayerRef inserted;
    bool isRefused = true;
    {
        // Handlers of the insertion may raise, and may already have removed the layer.
        const TControlScope end = fView.AtEnd([&] {
            fLayer = inserted;
            fExists = true;
            if (isRefused)
                Remove();
        });
        fExists = true;
        if (!isRuler)
            fView.RememberSaved(); // an undo step would do that, but there may be none
        if (!isRuler && fView.WantsLayersUndo(loAutoUndoChangesByUser))
            SaveUndo(kind);
        // The box may begin at -1, which would make the view choose a place and give a fax square pixels.
        fView.InsertLayer(fView.LayersCount(), {kind, 0, 0, box.width, box.height, nullptr},
                          [&](TPXLayer& layer) {
                              fLayer = inserted = {fView, layer};
                              layer.SetPosX(box.x);
                              layer.SetPosY(box.y);
                          });
        isRefused = false;
    }
    if (!Layer())
        return;
    if (kind == pxlkImage)
        Layer()->Bitmap()->Clear();
    if (isRuler) {
        DressAsRuler(fView, *Layer());
        return;
    }
    fView.DoNewLayer(Index(), kind);
    if (Layer())
        fView.DoLayerNotify(Index(), pxlNewLayer);
}

void TDraftLayer::SaveUndo(TPXLayerKind kind) {
    fUndoStep = fView.Fire(std::function([&] {
        return fView.Proc().SaveUndo(LookupMsgWord(NewLayerCaption(kind)), pxuObjectsAndLayers, true,
                                     NewLayerOperation(kind));
    }));
}

void TDraftLayer::Keep(TFax* before) {
    if (!Layer()) // a handler has removed it
        return Remove();
    const TControlScope end = fView.AtEnd([this] {
        fLayer = {};
        fUndoStep.reset();
        fExists = false;
    });
    if (const TPXUndoStep begun = fUndoStep.value_or(nullptr)) {
        fView.Proc().ClearUndoOfLayer(Index()); // what handlers have painted on the layer belongs to it
        // Other steps of handlers were saved without the layer, so they must come before its own.
        if (fView.Proc().GetUndoInfo(0).Id != begun->Info.Id) {
            SaveUndo(Layer()->Kind());
            fView.Proc().TakeBack(begun);
        }
    }
    fUndoStep.reset();
    // From now on undo steps hold the layer, such as that of a merge.
    const int index = std::exchange(fLayer, {}).Index();
    fView.MakePixelsSquare(before);
    if (fView.LayerOptions().Has(loAutoMergeNewLayers) && index > 0)
        fView.LayersMerge(0, index, true);
    else
        fView.Update();
}

void TDraftLayer::Remove() {
    const TControlScope end = fView.AtEnd([this] {
        fUndoStep.reset();
        fExists = false;
    });
    const TControlScope anyway = fView.AtEnd([this] { TakeAway(); }); // even when a handler raises
    if (std::exchange(fIsLeaving, true))
        return;
    const int index = Index();
    if (fUndoStep) {
        if (index > 0)
            fView.Proc().ClearUndoOfLayer(index); // steps of handlers that have painted on it
        fView.Proc().TakeBack(*fUndoStep);
    }
    if (index < 1)
        return;
    fView.DoLayerNotify(index, pxlBeforeRemove);
    TakeAway();
    fView.DoLayerNotify(index, pxlRemoved);
}

void TDraftLayer::TakeAway() {
    fIsLeaving = false;
    const TLayerRef draft = std::exchange(fLayer, {});
    if (draft.Index() < 1)
        return;
    const TControlScope anyway = fView.AtEnd([this] {
        fView.LoadSelected(std::exchange(fSelectedBefore, {}));
        fView.UpdateLayers(); // before `fExists` ends, so that this doesn't count as a change
        if (fUndoStep)
            fView.UpdateChanged(pxicUndone);
    });
    fView.LayersRemoveEx(draft.Index(), false, false, false, false);
}

void RemoveEmptyText(TPixolanView& view, int layer) {
    const auto before = std::exchange(view.LayerCreateTool().BeforeText, {});
    const auto* text = layer > 0 && layer < view.LayersCount()
                           ? dynamic_cast<const TPXTextLayer*>(&view.GetLayer(layer))
                           : nullptr;
    if (!text || !view.LayerOptions().Has(loAutoTextEditing) || text->IsRuler() ||
        !text->Text().trimmed().isEmpty())
        return;
    // If something else has been done since the text was drawn, its undo step is no longer the newest.
    const bool hasUndo = view.WantsLayersUndo(loAutoUndoChangesByUser),
               isDrawn = text->Guid() == before.Fax.Newcomer;
    const bool isNew = hasUndo ? layer == view.LayersCount() - 1 &&
                                     view.Proc().GetUndoInfo(0).Operation == NewLayerOperation(pxlkText)
                               : isDrawn;
    // An older text with a border or a fill can be seen without words, and may be meant as a frame.
    if (!isNew && (text->BorderColor() != clNone || text->FillColor() != clNone))
        return;
    // When the user has deleted all words of a text, the next undo must bring them back, and not first an
    // empty frame.
    if (const TPXUndoInfo last = view.Proc().GetUndoInfo(0);
        !isNew && last.Caption == LookupMsgWord(PXMsg_EditLayerText) && last.Layer == text->Guid()) {
        view.Proc().CallOff(last.Id);
        if (layer >= view.LayersCount() || view.GetLayer(layer).Guid() != last.Layer)
            return;
    }
    if (isNew && hasUndo)
        view.Proc().TakeBackUndo();
    const bool savesUndo = hasUndo && !isNew;
    view.LayersRemoveEx(layer, savesUndo, true, false, true);
    if (savesUndo)
        return;
    view.TakeBackSquarePixels(before.Fax);
    if (isDrawn)
        view.LoadSelected(before.Selected);
    // The previously selected layer is selected again: the next press of Delete would remove a neighbour that
    // is selected now.
    ReturnToLayer(view, LayerToReturnTo(view));
    view.UpdateChanged(pxicUndone);
}

bool IsToBeHandled(TPixolanView& view, TPoint point, TPXLayerKind drawn) {
    const int index = view.FindLayerAt(point.X, point.Y, true, view.SelectsTransparentPixels());
    const TPXLayer* layer = index < 0 ? nullptr : &view.GetLayer(index);
    return (layer && !layer->Locked() &&
            (index == view.LayersCurrent() || layer->Selected() || layer->Kind() == drawn)) ||
           view.FindGripOfAnySelLayer(point.X, point.Y, true).Grip != pxNone;
}

int LayerToReturnTo(TPixolanView& view) {
    return view.LayerOptions().Has(loPreventDeselection) ? view.LayersCurrent() : 0;
}

void ReturnToLayer(TPixolanView& view, int index) {
    const int before = view.LayersCurrent();
    view.SetLayersCurrentEx(std::min(index, view.LayersCount() - 1), true, true, true);
    if (view.LayersCurrent() != before)
        view.DoLayerNotify(view.LayersCurrent(), pxlSelected);
}

std::optional<TRect> CreationLimits(TPixolanView& view) {
    TPXLayer& background = view.GetLayer(0);
    if (!view.LayerOptions().Has(loPreventOutOfBounds) || IsEmptyBackground(background))
        return {};
    return background.LayerRect();
}

void ReportMeasure(TPixolanView& view, const TLayerRef& ruler, TPXMeasureType type) {
    TPXLayer* layer = ruler.Layer();
    if (!layer || !view.OnMeasure)
        return;
    const auto* angle = dynamic_cast<TPXAngleLayer*>(layer);
    const TPXUnits measured = angle ? pxuPixels : layer->MeasuredUnits();
    TPXUnits units = measured;
    // By default a polyline measures its area.
    const double value =
        angle ? angle->TrueSweep() : layer->RulerValue(type == pxmPath ? pxrLength : pxrDefault);
    view.Fire(view.OnMeasure, view, type, *layer, value, units);
    if (units != measured && type != pxmAngle && ruler.Layer())
        ruler.Layer()->SetRulerUnits(units);
}

void ShowDrawingHint(TPixolanView& view, TPXLayer& layer, TPoint mouse, TPXOperation operation,
                     const QString& text, const QString& widest) {
    if (layer.RulerMode() != pxrmNone)
        view.SetInteractionHintEx(RulerHintOperation, layer.RulerHint(), {.X = mouse.X, .Y = mouse.Y});
    else if (!text.isEmpty())
        view.SetInteractionHintEx(operation, text, {mouse.X, mouse.Y, widest});
}

}
