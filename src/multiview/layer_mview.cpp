/*
 * Mirrors the layers of a viewer as a list of entries and keeps the selection in both the same. A
 * relevant change in the viewer only starts a timer. When it fires, the GUIDs of the layers are
 * listed anew, the number of entries is adapted and the viewer's selection is taken over. A
 * selection made in the list goes to the viewer at once, and the same timer then reads back what
 * became of it. fFollowing marks the first direction, so that it doesn't set off the second.
 * Pictures and texts look up their layer when they are drawn, and stay empty if it is gone.
 */
#include "multiview/layer_mview.h"

#include <algorithm>

#include "layers/model/layer_look.h"
#include "multiview/grid/cell.h"
#include "multiview/loading/entry_reader.h"
#include "platform/text/text.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// In milliseconds. A stroke of the brush causes many changes.
constexpr int RefreshDelay = 100;

// Whether the user is drawing the uppermost layer, which changes with each move of the mouse and may be
// discarded.
bool IsBeingMade(TPXInteractionState state) {
    return state == pxisMeasuring || state == pxisCreatingLayer || state == pxisCreatingLineLayer;
}

}

TPixolanLayerMView::TPixolanLayerMView(QWidget* parent) : TPXCustomMView(parent) {
    AutoAdjustStyle = true;
    SetStyle(pxmsFlatAndWide);
    SetZoom(50);
    SelectedImageAlwaysVisible = true;
    fRefreshTimer.SetInterval(RefreshDelay);
    fRefreshTimer.OnTimer = [this] { RefreshLayers(); };
}

TPixolanLayerMView::~TPixolanLayerMView() {
    // Virtual calls from the base class's destructor would no longer reach the overrides of this
    // class, so the view is shut while they still exist.
    Shut();
}

// Finds the layer by its GUID, as the layers may have changed since they were listed.
TPXLayer* TPixolanLayerMView::LayerAt(int idx) const {
    TPixolanView* viewer = AttachedPixolanView();
    // The order is reversed: of 5 entries, entry 0 is layer 4. The result is also checked against
    // fListed, whose length differs from the number of entries in the middle of a refresh.
    const int layer = LayerOfEntry(idx);
    if (!viewer || layer < 0 || layer >= int(fListed.size()))
        return nullptr;
    // Starts where the layer was listed and wraps around: for layer 2 of 4, the order is 2, 3, 0,
    // 1. An unchanged stack thus matches at the first step. Without layers, the loop ends before
    // the modulo could divide by zero.
    for (int count = viewer->LayersCount(), i = 0; i < count; ++i)
        if (TPXLayer& each = viewer->GetLayer((layer + i) % count); each.Guid() == fListed[size_t(layer)])
            return &each;
    return nullptr;
}

void TPixolanLayerMView::ConnectViewer(TPixolanView& viewer) {
    fSubscription =
        viewer.RegisterBitmapChangeEvent([this](TPXView&, TPXChangeType change) { ViewerChanged(change); });
    RefreshLayers();
}

void TPixolanLayerMView::DisconnectViewer(TPixolanView& viewer) {
    viewer.RemoveBitmapChangeEvent(std::exchange(fSubscription, nullptr));
    // Emptied before the entries are removed, so that LayerAt finds nothing if it is called
    // meanwhile.
    fListed.clear();
    Clear();
}

// The refresh is delayed, as the viewer hasn't finished its change.
void TPixolanLayerMView::ViewerChanged(TPXChangeType change) {
    // This can't wait for the timer, as the viewer would be gone by then.
    if (change == pxctDestroying)
        return SetAttachedPixolanView(nullptr);
    if (change != pxctGeneral && change != pxctImageChange && change != pxctLayerSelection)
        return;
    // Accumulated, because several changes may arrive before the timer fires: a later change of
    // the selection must not hide an earlier one of the pixels.
    fPicturesChanged |= change == pxctImageChange;
    fRefreshTimer.SetEnabled(true);
}

void TPixolanLayerMView::RefreshLayers() {
    TPixolanView* viewer = AttachedPixolanView();
    if (viewer && IsBeingMade(viewer->InteractionState()))
        return; // the timer keeps asking
    fRefreshTimer.SetEnabled(false);
    if (!viewer)
        return;
    // Declared before the lock and therefore released after it: if the end of the lock reports a
    // change of the selection, SelectionChanged still sees the flag and returns.
    const TControlScope following = Temporarily(fFollowing, true);
    const TControlScope lock = LockedUpdate();
    std::vector<QUuid> stack;
    for (int layer = 0; layer < viewer->LayersCount(); ++layer)
        stack.push_back(viewer->GetLayer(layer).Guid());
    const bool isOtherStack = std::exchange(fListed, stack) != stack;
    // Only the number of entries is adapted, at the front. What an entry shows follows from its
    // index and fListed, so a different stack needs no moving of entries, just new thumbnails.
    while (ImageCount() > int(stack.size()))
        DeleteImage(0);
    while (ImageCount() < int(stack.size()))
        InsertImageEx(0, false);
    // The exchange comes first, as it must also reset the flag when the stack differs. Otherwise,
    // the next refresh would draw the thumbnails again for nothing.
    if (std::exchange(fPicturesChanged, false) || isOtherStack)
        for (int idx = 0; idx < ImageCount(); ++idx)
            InvalidateThumbnail(idx);
    TakeSelection();
}

// Needs an attached viewer and as many entries as layers, which RefreshLayers has ensured.
void TPixolanLayerMView::TakeSelection() {
    TPixolanView& viewer = *AttachedPixolanView();
    SetEnableMultiSelect(viewer.LayerOptions().Has(loAllowMultiSelect));
    const int current = EntryOfLayer(viewer.LayersCurrent());
    std::vector<int> entries;
    for (int idx = 0; idx < ImageCount(); ++idx)
        if (viewer.GetLayer(LayerOfEntry(idx)).Selected())
            entries.push_back(idx);
    // If no layer is marked as selected, the current one counts as the selection.
    if (entries.empty() && current >= 0)
        entries.push_back(current);
    std::vector<int> selected = MultiSelectedImagesList();
    std::ranges::sort(selected);
    // The second condition finds a new current entry in an unchanged selection, such as entries 1
    // and 3 when the current one moves from 1 to 3.
    if (selected != entries || (IsSelected(current) && SelectedImage() != current))
        Select(entries, current);
}

void TPixolanLayerMView::SelectionChanged() {
    TPXCustomMView::SelectionChanged();
    TPixolanView* viewer = AttachedPixolanView();
    if (fFollowing || !viewer)
        return;
    TPXArrayOfInteger layers;
    for (int idx : MultiSelectedImagesList())
        if (const TPXLayer* layer = LayerAt(idx))
            layers.push_back(layer->LayerIndex());
    const TPXLayer* current = LayerAt(SelectedImage());
    const TControlScope lock = viewer->LockedUpdate();
    // One entry only needs a current layer; several also need the list, which is set afterwards.
    // Without a current layer, a list of fewer than two clears the selection.
    if (current)
        viewer->SetLayersCurrentEx(current->LayerIndex(), true, true, false);
    if (layers.size() > 1)
        viewer->SetLayersSelectedList(layers);
    else if (!current)
        viewer->LayersDeselectAll();
    // Takes over the viewer's final selection: it selects whole groups, and may refuse.
    fRefreshTimer.SetEnabled(true);
}

std::unique_ptr<TPXBitmap> TPixolanLayerMView::DrawEntry(int idx, TSize box) {
    TPXLayer* layer = LayerAt(idx);
    if (!layer)
        return nullptr;
    const bool isPicture = layer->Kind() == pxlkImage;
    if (isPicture && layer->Bitmap()->IsEmpty())
        return nullptr;
    const TRect seen = DrawnRect(*layer);
    // A layer that is flipped, a rotated picture, or one drawn beyond its rectangle must be
    // rendered to look right. The others take the shorter ways below.
    if (layer->Flip() != fdNone || (isPicture && layer->Rotate() != 0) || seen != layer->LayerRect()) {
        // A layer seen at 800 x 400 in a box of 200 x 200 gets the smaller of 0.25 and 0.5, and is
        // rendered at 200 x 100. The limit of 1 keeps small layers from being enlarged.
        const double scale =
            std::min({1.0, double(box.Width) / seen.Width(), double(box.Height) / seen.Height()});
        return ReduceToThumbnail(
            *LookOf(*layer, nullptr, {scale, scale}, {.Feathers = false, .Shades = false}), box,
            ThumbnailResampleFilter);
    }
    if (isPicture) {
        TPixolanView& viewer = *AttachedPixolanView();
        // The colour profile and the shape of the pixels are taken from the parameters of the
        // lowest layer, whichever layer is drawn.
        return ReduceToThumbnail(*layer->Bitmap(), box, ThumbnailResampleFilter,
                                 viewer.IO().ParamsOf(*viewer.GetLayer(0).Bitmap()));
    }
    std::unique_ptr<TPXBitmap> picture;
    const TSize size = FitThumbnail({layer->Width(), layer->Height()}, box, false);
    layer->CopyToBitmap(picture, size.Width, size.Height, true, true);
    return picture;
}

QString TPixolanLayerMView::DescribeEntry(int idx, TPXPixolanMViewDefaultText kind) {
    TPXLayer* layer = LayerAt(idx);
    if (!layer)
        return {};
    switch (kind) {
    case pxdtLayerNameKind:
        return layer->Name().isEmpty() ? layer->GetDefaultName(false, true) : layer->Name();
    case pxdtLayerDescription:
        return layer->GetDescription();
    case pxdtLayerKind:
        return layer->KindStr();
    case pxdtLayerSizeAndPos:
        return FormatText("%d x %d (%d, %d)", layer->Width(), layer->Height(), layer->PosX(), layer->PosY());
    default:
        return {};
    }
}

std::array<TPXPixolanMViewDefaultText, 3> TPixolanLayerMView::TextsForStyle(TPXMStyle style) const {
    if (style == pxmsFlatAndWide || style == pxmsColumns)
        return {pxdtLayerNameKind, pxdtLayerDescription, pxdtLayerSizeAndPos};
    // The other styles leave the first two places empty and show only the name.
    return {pxdtNone, pxdtNone, pxdtLayerNameKind};
}

}
