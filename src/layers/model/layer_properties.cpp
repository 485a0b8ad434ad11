// Properties that only store a value and tell the view, and those that touch other layers.
#include <algorithm>

#include "bitmap/pxxBitmaps.h"
#include "layers/model/layer_look.h"
#include "layers/pxxLayers.h"

namespace pixolan {

namespace {

// Stores a layer's properties and reports each change through LayerChanged, whose first argument
// tells whether the rendered picture has to be made again. What is applied only when the look is
// blended or clipped, such as opacity or cropping, keeps the rendering; colours, borders and flips
// don't. The later methods go beyond the layer itself: they find its place in the owner's stack,
// keep groups selected alike and find the mask, which is the layer directly above.
enum : bool { KeepsRendering = false, ChangesRendering = true };

}

// What can be changed without drawing the layer again

void TPXLayer::SetGuid(const QUuid& guid) {
    fGuid = guid;
    LayerChanged(KeepsRendering, true);
}

void TPXLayer::SetTag(int tag) {
    fTag = tag;
    LayerChanged(KeepsRendering, true);
}

void TPXLayer::SetName(const QString& name) {
    fName = name;
    LayerChanged(KeepsRendering, true);
}

void TPXLayer::SetHint(const QString& hint) {
    fHint = hint;
    LayerChanged(KeepsRendering, true);
}

void TPXLayer::SetURL(const QString& url) {
    fURL = url;
    LayerChanged(KeepsRendering, true);
}

void TPXLayer::SetUserData(const QByteArray& data) {
    fUserData = data;
    LayerChanged(KeepsRendering, true);
}

void TPXLayer::SetVisible(bool visible) {
    fVisible = visible;
    LayerChanged(KeepsRendering, true);
}

void TPXLayer::SetVisibleBox(bool visible) {
    fVisibleBox = visible;
    LayerChanged(KeepsRendering, true);
}

void TPXLayer::SetSelectable(bool selectable) {
    fSelectable = selectable;
    LayerChanged(KeepsRendering, true);
}

void TPXLayer::SetLocked(bool locked) {
    fLocked = locked;
    LayerChanged(KeepsRendering, true);
}

void TPXLayer::SetCropped(bool cropped) {
    fCropped = cropped;
    LayerChanged(KeepsRendering, true);
}

void TPXLayer::SetDrawOuter(bool drawOuter) {
    fDrawOuter = drawOuter;
    LayerChanged(KeepsRendering, true);
}

void TPXLayer::SetTransparency(int transparency) {
    fTransparency = transparency;
    LayerChanged(KeepsRendering, true);
}

void TPXLayer::SetOpacity(double opacity) {
    fOpacity = std::clamp(opacity, 0.0, 1.0);
    LayerChanged(KeepsRendering, true);
}

void TPXLayer::SetOperation(TPXRenderOperation operation) {
    fOperation = operation;
    LayerChanged(KeepsRendering, true);
}

void TPXLayer::SetAlphaEdgeFeathering(int depth) {
    fAlphaEdgeFeathering = depth;
    if (OwnBitmap() && depth > 0)
        OwnBitmap()->AlphaChannel();
    // The looks are dropped by hand, because LayerChanged is told that the rendering stays and the
    // depth isn't part of the key of a kept look. A look with the old feathering would still
    // match.
    fKeptLooks.clear();
    LayerChanged(KeepsRendering, true);
}

// What changes the layer's picture

void TPXLayer::SetBorderColor(TColor color) {
    const bool hadBorder = std::exchange(fBorderColor, color) != clNone;
    // Only the appearance or disappearance of the border counts as changed content: clNone to red
    // does, red to blue doesn't.
    if (hadBorder != (color != clNone))
        ContentChanged();
    LayerChanged(ChangesRendering, true);
}

void TPXLayer::SetBorderWidth(int width) {
    if (std::exchange(fBorderWidth, width) != width)
        ContentChanged();
    LayerChanged(ChangesRendering, true);
}

int TPXLayer::ScaledBorderWidth(double factor) const {
    // Without a colour there is no border, whatever width is stored. A width of 3 at factor 2
    // gives 6.
    return fBorderColor == clNone ? 0 : RoundCoordinate(fBorderWidth * factor);
}

void TPXLayer::SetFillColor(TColor color) {
    fFillColor = color;
    LayerChanged(ChangesRendering, true);
}

void TPXLayer::SetFillColor2(TColor color) {
    fFillColor2 = color;
    LayerChanged(ChangesRendering, true);
}

void TPXLayer::SetFillGradient(TPXGDIPlusGradient gradient) {
    fFillGradient = gradient;
    LayerChanged(ChangesRendering, true);
}

void TPXLayer::SetFillOpacity(double opacity) {
    fFillOpacity = std::clamp(opacity, 0.0, 1.0);
    LayerChanged(ChangesRendering, true);
}

void TPXLayer::SetScaleLocking(TPXScaleLocking locking) {
    if (fScaleLocking == locking)
        return;
    fScaleLocking = locking;
    LayerChanged(ChangesRendering, true);
}

void TPXLayer::SetFlip(TFlipDir flip) {
    fFlip = flip;
    LayerChanged(ChangesRendering, true);
}

void TPXLayer::SetRotateCenterX(double x) {
    fRotateCenterX = x;
    LayerChanged(ChangesRendering, true);
}

void TPXLayer::SetRotateCenterY(double y) {
    fRotateCenterY = y;
    LayerChanged(ChangesRendering, true);
}

// Modified

bool TPXLayer::Modified() {
    return fModified || (OwnBitmap() && OwnBitmap()->Modified());
}

void TPXLayer::SetModified(bool modified) {
    fModified = modified;
    // Clearing the flag must also reach the bitmap, since Modified reports true if either of the
    // two is set.
    if (modified)
        InvalidateCache();
    else if (OwnBitmap())
        OwnBitmap()->SetModified(false);
}

// The place in the stack

int TPXLayer::LayerIndex() const {
    // Each change of a layer asks for its index, so the search begins where the last one ended.
    static thread_local int last = 0;
    const int count = fOwner ? fOwner->LayersCount() : 0;
    // The remainder keeps a remembered index valid in a smaller stack: with last = 5 and 4 layers,
    // the order is 1, 2, 3, 0. Without an owner or layers the loop doesn't run, so nothing is
    // divided by zero, and the result is -1.
    for (int step = 0; step < count; ++step)
        if (const int i = (last % count + step) % count; &fOwner->GetLayer(i) == this)
            return last = i;
    return -1;
}

bool TPXLayer::LiesAmongLayers() const {
    return (fOwner && fOwner->LayersCount() > 1) || !IsOriginalSize() || fRotate != 0 || fFlip != fdNone;
}

void TPXLayer::SetLayerIndex(int index) {
    if (fOwner)
        fOwner->LayersArrange(LayerIndex(), index, false);
}

// Selecting and grouping

bool TPXLayer::Selected() const {
    if (!fOwner)
        return false;
    // Without multiple selection, fSelected is ignored and only the current layer is selected.
    if (!fOwner->LayerOptions().Has(loAllowMultiSelect))
        return LayerIndex() == fOwner->LayersCurrent();
    return fSelected;
}

void TPXLayer::SetSelected(bool selected) {
    if (!fOwner || !fOwner->LayerOptions().Has(loAllowMultiSelect) || fSelected == selected)
        return;
    fSelected = selected;
    fOwner->LayerSelectionChanged(*this);
}

void TPXLayer::SetGroupIndex(int index) {
    fGroupIndex = index;
    if (fOwner && index != 0) {
        // A selected layer brings its new group into the selection. One that isn't selected takes
        // over the state of the first other member found, which stands for the whole group. Index
        // 0 means no group.
        if (Selected()) {
            fOwner->LayersSelectByGroupIndex(index, true, false);
        } else {
            for (int i = 0; i < fOwner->LayersCount(); ++i) {
                const TPXLayer& other = fOwner->GetLayer(i);
                if (&other != this && other.GroupIndex() == index) {
                    SetSelected(other.Selected());
                    break;
                }
            }
        }
        fOwner->Update();
    }
    LayerChanged(KeepsRendering, true);
}

// Masks

TPXLayer* TPXLayer::GetLayerMask() const {
    const int index = GetLayerMaskIndex();
    return index < 0 ? nullptr : &fOwner->GetLayer(index);
}

int TPXLayer::GetLayerMaskIndex() const {
    const int above = LayerIndex() + 1;
    // A layer that isn't in a stack has index -1, so `above` is 0 and the first test fails before
    // fOwner is used. The background can't be found as a mask for the same reason.
    const bool isMasked = above > 0 && above < fOwner->LayersCount() && fOwner->GetLayer(above).IsMask();
    return isMasked ? above : -1;
}

void TPXLayer::SetIsMask(bool isMask) {
    if (fIsMask == isMask)
        return;
    // The inversion is reset while the layer is still a mask, so that it doesn't return if the
    // layer becomes a mask again.
    if (fIsMask)
        SetMaskInverted(false);
    fIsMask = isMask;
    LayerChanged(ChangesRendering, true);
}

void TPXLayer::SetMaskInverted(bool inverted) {
    if (fMaskInverted == inverted)
        return;
    fMaskInverted = inverted;
    LayerChanged(ChangesRendering, true);
}

}
