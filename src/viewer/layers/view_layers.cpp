// The stack of layers and the current one.
#include <algorithm>
#include <cmath>

#include "viewer/pixolanview.h"

namespace pixolan {

TPXLayer& TPixolanView::GetLayer(int index) {
    if (index < 0 || index >= LayersCount())
        throw EPXException(QStringLiteral("Index out of bounds (%1)").arg(index));
    return *fLayers[size_t(index)];
}

TPXLayer* TPixolanView::CurrentLayer() {
    return fLayersCurrent < 0 ? nullptr : &GetLayer(fLayersCurrent);
}

void TPixolanView::UseCurrentLayerBitmap() {
    TPXLayer& current = *fLayers[size_t(std::max(fLayersCurrent, 0))];
    fPXBitmapValid = current.Kind() == pxlkImage;
    fPXBitmap = fPXBitmapValid ? current.Bitmap() : fLayers.front()->Bitmap();
    fPXBitmap->SetOwner(this);
}

void TPixolanView::ReplaceCurrentBitmap(TPXBitmap& oldBitmap, TPXBitmap& newBitmap) {
    if (fPXBitmap != &oldBitmap)
        return;
    fPXBitmap = &newBitmap;
    fPXBitmap->SetOwner(this);
    CallBitmapChangeEvents(pxctGeneral);
}

bool TPixolanView::SetLayersCurrentEx(int index, bool userAction, bool deselectOthers, bool doUpdate) {
    const bool multiSelect = fLayerOptions.Has(loAllowMultiSelect);
    bool changed = false;
    if (deselectOthers && multiSelect)
        for (int i = 0; i < LayersCount(); ++i) {
            TPXLayer& layer = *fLayers[size_t(i)];
            if (i == index || !layer.Selected())
                continue;
            layer.StoreSelected(false);
            if (userAction)
                DoLayerNotify(i, pxlDeselected);
            changed = true;
        }
    if (index >= 0 && index < LayersCount() && index != fLayersCurrent) {
        WaitForImageReady();
        while (LayersSelectConstrains && index > 0 && !fLayers[size_t(index)]->Selectable())
            --index;
        fLayersCurrent = index;
        UseCurrentLayerBitmap();
        CallBitmapChangeEvents(pxctGeneral);
        changed = true;
    }
    if (changed && doUpdate) {
        if (userAction && IsLayerEditingMode() && LayersFastDrawing == pxfDelayed)
            Unsettle(true);
        else
            Update();
    }
    if (changed && fLayersCurrent >= 0 && OnLayerSelectionChange)
        OnLayerSelectionChange(*this, CurrentLayer());
    return changed;
}

void TPixolanView::LayerSelectionChanged(TPXLayer& layer) {
    CallBitmapChangeEvents(pxctLayerSelection);
    Update();
    if (OnLayerSelectionChange)
        OnLayerSelectionChange(*this, &layer);
}

void TPixolanView::LayersClear(bool clearLayer0) {
    WaitForImageReady();
    fLayersCurrent = -1;
    fLayers.resize(1);
    UseCurrentLayerBitmap();
    if (clearLayer0) {
        fLayers.front()->SetDefaults();
        fLayers.front()->SetVisibleBox(false);
        fLayers.front()->SetLocked(true);
    }
    SetLayersCurrent(0);
    if (clearLayer0)
        Clear();
}

// Geometry

TDRect TPixolanView::LayersRectD(bool selectedOnly, bool excludeLayer0) {
    const TRect picture = fLayers.front()->LayerRect();
    bool any = false;
    TDRect all;
    for (int i = 0; i < LayersCount(); ++i) {
        const TPXLayer& layer = *fLayers[size_t(i)];
        if ((i == 0 && excludeLayer0) || (selectedOnly && !layer.Selected()))
            continue;
        TRect box = layer.LayerRect();
        if (i > 0 && (fLayersCropped || layer.Cropped()))
            box = Intersection(box, picture);
        if (box.IsEmpty())
            continue;
        if (!any)
            all = box;
        all = {std::min(all.Left, double(box.Left)), std::min(all.Top, double(box.Top)),
               std::max(all.Right, double(box.Right)), std::max(all.Bottom, double(box.Bottom))};
        any = true;
    }
    return all;
}

TPXRectangle TPixolanView::LayersRect(bool selectedOnly, bool excludeLayer0) {
    const TDRect rect = LayersRectD(selectedOnly, excludeLayer0);
    return {TruncCoordinate(rect.Left), TruncCoordinate(rect.Top), RoundCoordinate(rect.Width()),
            RoundCoordinate(rect.Height())};
}

int TPixolanView::MaxLayerWidth() {
    return LayersRect(false, false).width;
}

int TPixolanView::MaxLayerHeight() {
    return LayersRect(false, false).height;
}

bool TPixolanView::UpdateLayersRect() {
    const TPXRectangle old = fLayersRect;
    if (fLayerOptions.Has(loDynamicCanvas))
        fLayersRect = LayersRect(false, false);
    else
        fLayersRect = {0, 0, fLayers.front()->Width(), fLayers.front()->Height()};
    return old != fLayersRect;
}

// Editing

bool TPixolanView::IsLayerEditingMode() {
    if (fLayerEditingMode)
        return true;
    const TPXLayer& picture = *fLayers.front();
    const TPXMouseInteract measuring{miMeasureLength, miMeasureRect, miMeasureEllipse, miMeasurePath,
                                     miMeasureAngle};
    if (LayersCount() == 2 && !(fMouseInteractGeneral * measuring).IsEmpty())
        return false;
    return LayersCount() > 1 || picture.PosX() != 0 || picture.PosY() != 0 || picture.Rotate() != 0 ||
           !picture.IsOriginalSize();
}

void TPixolanView::SetLayerEditingMode(bool editing) {
    if (std::exchange(fLayerEditingMode, editing) != editing)
        Update();
}

bool TPixolanView::LayersFastDrawingActive() {
    if (!IsLayerEditingMode() || LayersFastDrawing == pxfNormal)
        return false;
    return LayersFastDrawing == pxfFast || fViewStable != 0;
}

void TPixolanView::SetLayerOptions(TPXLayerOptions options) {
    options.Exclude(loKeyboardShortcuts);
    const bool canvasChanged = options.Has(loDynamicCanvas) != fLayerOptions.Has(loDynamicCanvas);
    fLayerOptions = options;
    if (canvasChanged)
        Update();
}

void TPixolanView::SetLayersCropped(bool cropped) {
    if (std::exchange(fLayersCropped, cropped) != cropped)
        Update();
}

// Notification

void TPixolanView::DoLayerNotify(int layer, TPXLayerEvent event) {
    if (layer < 0 && event >= pxlLeftClicked && event <= pxlMouseOver)
        return;
    SwapSelectionBase();
    const TSet<TPXLayerEvent> exOnly{pxlBeginResizing, pxlBeginRotating, pxlBeginMoving,
                                     pxlBeginCreating, pxlBeforeRemove,  pxlRemoved};
    if (OnLayerNotify && layer >= 0 && !exOnly.Has(event))
        OnLayerNotify(*this, layer, event);
    if (OnLayerNotifyEx)
        OnLayerNotifyEx(*this, layer, event);
    SwapSelectionBase();
    const TSet<TPXLayerEvent> changes{pxlMoved,       pxlResized, pxlRotated,  pxlEdited,
                                      pxlCreated,     pxlAction,  pxlArranged, pxlRemoved,
                                      pxlEditedProps, pxlMerged,  pxlGrouped};
    if (changes.Has(event))
        ImageChange(3);
    else if (event == pxlSelected || event == pxlDeselected)
        CallBitmapChangeEvents(pxctLayerSelection);
}

void TPixolanView::DoNewLayer(int layer, TPXLayerKind kind) {
    if (OnNewLayer)
        OnNewLayer(*this, layer, kind);
}

}
