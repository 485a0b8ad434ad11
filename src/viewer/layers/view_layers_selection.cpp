// Selecting, grouping and finding layers.
#include <algorithm>
#include <set>

#include "foundation/geometry/geometry.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/pxwords.h"
#include "layers/kinds/polyline_layer.h"
#include "processing/component/undo.h"
#include "viewer/painting/grips.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

constexpr int Reach = 2; // how far beside a layer's pixels a click still hits it

// A click also hits a text between its letters and inside them.
int ReachWithin(const TPXLayer& layer, double zoom) {
    // The height can be negative, hence the absolute value; layers other than texts get 0 and so
    // fall back to Reach.
    const int letterHeight = layer.Kind() == pxlkText ? std::abs(layer.Font()->Height()) : 0;
    // A third of the zoomed letter height: 30 at a zoom of 200 gives 30 * 200 / 100 / 3 = 20
    // pixels, while 12 at 25 gives 1, which is raised to 2.
    return std::max(Reach, RoundCoordinate(letterHeight * zoom / 100 / 3));
}

// Tries the grips of the points first, then the lines, then the inside, so that a point wins over
// the lines that meet in it. The field that is set beside Layer tells which of them was hit.
TPixolanView::TFoundPoint FindPointOf(TPXLayer& layer, TPoint mouse, int reach, bool checkLines,
                                      bool checkInside) {
    // The box grows by the reach because the grip of a point at the edge sticks out of the layer.
    const TRect box = Inflated(layer.UpdateClientAreaBox(false), reach);
    const int count = layer.DrawnPointCount();
    if (layer.Locked() || !layer.Visible() || !layer.SupportsFeature(pxlfPointEditing) || count == 0 ||
        !PointInRectIncl(mouse.X, mouse.Y, box))
        return {};
    const int index = layer.LayerIndex();
    auto* polyline = dynamic_cast<TPXPolylineLayer*>(&layer);
    const int first = polyline ? polyline->FirstPoint() : 0;
    for (int i = first; i < count; ++i)
        if (PointInRectIncl(mouse.X, mouse.Y, GripRect(layer.GetDrawnPoints(i), reach)))
            return {.Layer = index, .Point = i};
    for (int i = first; checkLines && i < count - !polyline; ++i) {
        const std::vector<TPoint> line =
            polyline ? polyline->DrawnLineAfter(i)
                     : std::vector<TPoint>{layer.GetDrawnPoints(i), layer.GetDrawnPoints(i + 1)};
        // A drawn line can consist of several segments, and each is tested. With a border of 3,
        // the mouse has to be closer than 4.5 pixels.
        for (size_t k = 1; k < line.size(); ++k)
            if (PointToSegmentDistance(mouse, line[k - 1], line[k]) < layer.BorderWidth() + 1.5)
                return {.Layer = index, .PointBeforeLine = i};
    }
    if (checkInside && layer.PointOverLayer(mouse.X, mouse.Y, true, 0))
        return {.Layer = index};
    return {};
}

}

// Selecting

// Returns true when the layer's state has changed.
bool TPixolanView::MarkLayer(int index, bool select, bool notify) {
    // Without loAllowMultiSelect nothing is marked or unmarked here, so callers can't rely on this
    // method to clear a selection in that mode.
    if (!fLayerOptions.Has(loAllowMultiSelect) || !IsLayerIndex(index) || LayerAt(index).Selected() == select)
        return false;
    LayerAt(index).StoreSelected(select);
    fNudgeStep = 0;
    RenderAgain();
    if (notify)
        DoLayerNotify(index, select ? pxlSelected : pxlDeselected);
    return true;
}

TPXLayer& TPixolanView::FirstSelectedLayer() {
    const std::vector<int> selected = LayersOf(pxliSelected);
    // The current layer has precedence if it is selected, and also stands in when nothing is.
    // Otherwise the first entry of the selected ones is taken.
    return CurrentLayer()->Selected() || selected.empty() ? *CurrentLayer() : LayerAt(selected.front());
}

int TPixolanView::LayersSelCount(bool countBackgroundLayer) {
    const std::vector<int> selected = LayersOf(pxliSelected);
    // Relies on LayersOf naming the background, layer 0, first: with 0, 2 and 5 selected the
    // result is 2 unless the background counts.
    return int(selected.size()) - (!countBackgroundLayer && !selected.empty() && selected.front() == 0);
}

TPXArrayOfInteger TPixolanView::LayersSelectedList() {
    return LayersOf(pxliSelected);
}

void TPixolanView::SetLayersSelectedList(const TPXArrayOfInteger& layers) {
    // An empty list leaves the selection as it is; it doesn't deselect everything.
    if (layers.empty())
        return;
    // Walks over the layers and not over the list, so duplicates and indexes that don't exist in
    // the list do no harm. Layers that aren't listed are deselected.
    for (int i = 0; i < LayersCount(); ++i)
        MarkLayer(i, std::find(layers.begin(), layers.end(), i) != layers.end(), true);
    DoLayerSelectionChange();
}

void TPixolanView::LayersSelectAll(bool includeLocked) {
    if (!fLayerOptions.Has(loAllowMultiSelect))
        return;
    // The background is taken out without a notification. Locked layers that were selected before
    // stay so, even when includeLocked is false.
    MarkLayer(0, false, false);
    for (int i = 1; i < LayersCount(); ++i)
        if (includeLocked || !LayerAt(i).Locked())
            MarkLayer(i, true, true);
    DoLayerSelectionChange();
}

void TPixolanView::LayersDeselectAll() {
    for (int i = 0; i < LayersCount(); ++i)
        MarkLayer(i, false, true);
    DoLayerSelectionChange();
}

void TPixolanView::LayersSelectRange(const TRect& screenRect) {
    const TRect range = OrderRect(screenRect);
    // Only a range that is small in both directions is ignored: 5 by 40 still selects, 15 by 15
    // doesn't.
    if (range.Width() < 20 && range.Height() < 20)
        return;
    const auto isTouched = [&](int index) {
        TPXLayer& layer = LayerAt(index);
        if (!layer.Visible() || (LayersSelectConstrains && !layer.Selectable()) ||
            (index == 0 && fLayerOptions.Has(loProtectBackground)))
            return false;
        // The upright box of a rotated picture also covers empty corners, so its real outline is
        // tested instead.
        return layer.IsRotatedImageLayer()
                   ? PolygonIntersectsRect(range, static_cast<TPXImageLayer&>(layer).RotatedClientAreaPts())
                   : RectIntersectsRect(range, layer.ClientAreaBox());
    };
    std::set<int> touched, groups; // a group is selected as a whole
    for (int i = 0; i < LayersCount(); ++i)
        if (isTouched(i)) {
            touched.insert(i);
            groups.insert(LayerAt(i).GroupIndex());
        }
    groups.erase(0); // 0 stands for no group
    // Needs the complete set of groups, hence the second loop. Members found through their group
    // skip the tests of isTouched, and layers that are in neither set are deselected.
    for (int i = 0; i < LayersCount(); ++i)
        MarkLayer(i, touched.contains(i) || groups.contains(LayerAt(i).GroupIndex()), true);
    if (const std::vector<int> selected = LayersOf(pxliSelected);
        !selected.empty() && !CurrentLayer()->Selected()) {
        // The current layer has to be one of the selected ones, so the last of them takes over.
        SetLayersCurrentEx(selected.back(), true, false, false);
        DoLayerNotify(fLayersCurrent, pxlSelected);
    }
    // Has to follow the marking above, which would deselect a mask again that is neither touched
    // nor in a touched group.
    for (const int i : LayersOf(pxliSelected))
        LayersSelectMaskOfLayer(i, true, true);
    Update();
}

int TPixolanView::SelectLayerByUser(int layer, TShiftState shift) {
    if (layer == PreviousLayer || layer == NextLayer) {
        // Going back is a step of count - 1, which keeps the remainder from becoming negative:
        // with 5 layers, 2 leads to (2 + 4) % 5 = 1 and 0 leads to 4.
        const int count = LayersCount(), step = layer == NextLayer ? 1 : count - 1;
        layer = -1;
        // Makes at most one full round, which ends at the current layer itself. If no layer is
        // visible and selectable, the index stays -1 and counts as a click beside the layers.
        for (int tried = 0, i = fLayersCurrent; tried < count && layer < 0; ++tried) {
            i = (i + step) % count;
            if (LayerAt(i).Visible() && LayerAt(i).Selectable())
                layer = i;
        }
    }
    if (!IsLayerIndex(layer) && fLayerOptions.Has(loPreventDeselection))
        return -1;
    // A locked shift key acts like a held one. The option decides whether Ctrl or Shift adds to
    // the selection.
    const bool adds = fLayerOptions.Has(loAllowMultiSelect) &&
                      (ShiftKeyLock.Has(pxssShift_AddLyrSel) ||
                       shift.Has(fLayerOptions.Has(loCtrlKeyToMultiSelect) ? ssCtrl : ssShift));
    // A protected background isn't selected with others, or it would be merged, grouped and copied with them.
    if (adds && fLayerOptions.Has(loProtectBackground)) {
        // Covers both the background and a click on nothing; the other layers stay selected.
        if (layer <= 0)
            return -1;
        MarkLayer(0, false, true);
    }
    const bool wasSelected = IsLayerIndex(layer) && LayerAt(layer).Selected();
    // A second click with the key held takes the layer out again, together with its group and its
    // mask. The result is then -1, as no layer was selected.
    if (wasSelected && adds) {
        const int group = LayerAt(layer).GroupIndex();
        MarkLayer(layer, false, true);
        LayersSelectByGroupIndex(group, false, true);
        LayersSelectMaskOfLayer(layer, false, true);
        layer = -1;
    } else if (SetLayersCurrentEx(layer, true, !adds && !wasSelected, false) && IsLayerIndex(layer)) {
        DoLayerNotify(fLayersCurrent, pxlSelected);
    }
    Update();
    DoLayerSelectionChange();
    return IsLayerIndex(layer) ? layer : -1;
}

// Groups and masks

void TPixolanView::LayersSelectByGroupIndex(int groupIndex, bool select, bool userAction) {
    bool any = false;
    // Group 0 means ungrouped, and without this check all ungrouped layers would be treated as one
    // group.
    for (int i = 0; groupIndex != 0 && i < LayersCount(); ++i) {
        if (LayerAt(i).GroupIndex() != groupIndex)
            continue;
        MarkLayer(i, select, userAction);
        LayersSelectMaskOfLayer(i, select, userAction);
        any = true;
    }
    if (any)
        DoLayerSelectionChange();
}

void TPixolanView::LayersSelectMaskOfLayer(int layer, bool select, bool userAction) {
    // A mask lies directly above its picture, at the next index. MarkLayer stands last because it
    // changes the state, and the event is only fired if it did. The check for negative indexes
    // keeps -1 from reaching layer 0.
    if (fLayerOptions.Has(loAutoSelectMask) && layer >= 0 && IsLayerIndex(layer + 1) &&
        LayerAt(layer + 1).IsMask() && MarkLayer(layer + 1, select, userAction))
        DoLayerSelectionChange();
}

int TPixolanView::NewGroupIndex() const {
    int group = 1000;
    // One more than the highest group in use and at least 1000: the groups 0, 3 and 1004 give
    // 1005. The limit keeps the addition from overflowing.
    for (const std::shared_ptr<TPXLayer>& layer : fLayers)
        group = std::max(group, std::min(layer->GroupIndex(), INT32_MAX - 1) + 1);
    return group;
}

void TPixolanView::LayersGroup(bool selectedOnly) {
    // Returns before the undo step is saved, so that grouping nothing leaves no step behind.
    if (selectedOnly && LayersOf(pxliSelected).empty())
        return;
    SaveLayersUndo(loAutoUndoChangesByCode, PXMsg_GroupLayers, pxuLayer, pxopLayerProperties);
    const int group = NewGroupIndex();
    ChangeLayers(selectedOnly ? pxliSelected : pxliAll, [group](int, TPXLayer& layer) {
        layer.SetGroupIndex(group);
        return true;
    });
}

void TPixolanView::LayersUngroup(bool selectedOnly) {
    const int layers = selectedOnly ? pxliSelected : pxliAll;
    // As in LayersGroup, no undo step is made when there is nothing to change.
    if (std::ranges::none_of(LayersOf(layers), [this](int i) { return LayerAt(i).GroupIndex() != 0; }))
        return;
    SaveLayersUndo(loAutoUndoChangesByCode, PXMsg_UngroupLayers, pxuLayer, pxopLayerProperties);
    ChangeLayers(layers, [](int, TPXLayer& layer) {
        layer.SetGroupIndex(0);
        return true;
    });
}

// Finding layers by their properties

int TPixolanView::LayersNameToIndex(const QString& name, bool matchCase) {
    for (int i = 0; i < LayersCount(); ++i)
        if (LayerAt(i).Name().compare(name, matchCase ? Qt::CaseSensitive : Qt::CaseInsensitive) == 0)
            return i;
    return -1;
}

int TPixolanView::FindLayer(const QString& propertyName, const QString& value, bool selectLayer) {
    const auto is = [&](const char* name) {
        return propertyName.compare(QLatin1String(name), Qt::CaseInsensitive) == 0;
    };
    // Checked before the search, so a wrong property name throws even when there are no layers.
    if (!is("PXLP_Name") && !is("PXLP_Tag") && !is("PXLP_Guid"))
        throw EPXException(QStringLiteral("Property type cannot be searched: ") + propertyName);
    for (int i = 0; i < LayersCount(); ++i) {
        const TPXLayer& layer = LayerAt(i);
        // Tags are compared as decimal text, so "007" doesn't find the tag 7.
        const QString text = is("PXLP_Name")  ? layer.Name()
                             : is("PXLP_Tag") ? QString::number(layer.Tag())
                                              : layer.Guid().toString();
        if (text.compare(value, Qt::CaseInsensitive) != 0)
            continue;
        if (selectLayer) {
            LayersDeselectAll();
            SetLayersCurrent(i);
        }
        return i;
    }
    return -1;
}

// Finding layers by their places

int TPixolanView::FindLayerAt(int x, int y, bool selectablesOnly, bool selectTransparent) {
    const bool takesPixels =
        !(fMouseInteractGeneral * TPXMouseInteract{miColorFill, miAlphaFill, miColorPicker}).IsEmpty();
    // Testing a layer may draw it, and a handler of that may remove others.
    for (int i = LayersCount() - 1; i >= 0; i = std::min(i, LayersCount()) - 1) {
        TPXLayer& layer = LayerAt(i);
        // A hidden layer can be hit while it is selected, but not to fill it or to pick its colours. Masks
        // are always hidden. They can be hit unless they are selected with their picture.
        const bool isWithPicture = layer.IsMask() && i > 0 && LayerAt(i - 1).Selected();
        const bool isChosen = layer.Selected() && !isWithPicture && (layer.IsMask() || !takesPixels);
        if ((selectablesOnly && LayersSelectConstrains && !layer.Selectable()) ||
            (!ShowsLayer(layer) && !isChosen))
            continue;
        layer.UpdateClientAreaBox(fUpdateBackBuffer);
        // Filling and picking act on the pixel that is clicked, so they don't get the wider reach
        // of texts.
        const int reachWithin = takesPixels ? Reach : ReachWithin(layer, fZoomY);
        // The first test keeps the hit within Reach of the layer. The second may reach further, to
        // bridge the gaps between letters, and decides whether transparent pixels count.
        if (layer.PointOverLayer(x, y, true, Reach) &&
            layer.PointOverLayer(x, y, selectTransparent, reachWithin))
            return i;
    }
    return -1;
}

// Hints and links only work while the mouse changes nothing.
bool TPixolanView::OnlyViewingByMouse() const {
    return (fMouseInteractGeneral - TPXMouseInteract{miZoom, miScroll, miDblClickZoom, miSpaceBarToScroll})
               .IsEmpty() &&
           fMouseInteractLayers.IsEmpty();
}

QString TPixolanView::FindLayerHintAt(int x, int y) {
    const auto hasHint = [](const std::shared_ptr<TPXLayer>& layer) { return !layer->Hint().isEmpty(); };
    if (IsPdfViewerEnabled() || !OnlyViewingByMouse() ||
        std::none_of(fLayers.begin(), fLayers.end(), hasHint))
        return {};
    // Only the uppermost layer that is hit counts: if it has no hint, that of a layer below isn't
    // shown.
    const int layer = FindLayerAt(x, y, false, SelectsTransparentPixels());
    return layer < 0 ? QString() : LayerAt(layer).Hint();
}

int TPixolanView::FindLayerLinkAt(int x, int y, bool onlyIfClickable) {
    // Here -2 says that links aren't looked for at all, and -1 below that there is none at this
    // place.
    if (IsPdfViewerEnabled() || (onlyIfClickable && (!OnlyViewingByMouse() || !OnClickLink)))
        return -2;
    const int layer = FindLayerAt(x, y, false, SelectsTransparentPixels());
    return layer >= 0 && !LayerAt(layer).URL().isEmpty() ? layer : -1;
}

TPixolanView::TFoundPoint TPixolanView::FindLayerPointAt(int x, int y, int layer, bool checkIntraLines,
                                                         bool checkInsideLayer) {
    // For pxliSelected only the current layer is searched, not all selected ones.
    const std::vector<int> candidates = LayersOf(layer == pxliSelected ? fLayersCurrent : layer);
    // Goes from the highest index down, like FindLayerAt. With checkInsideLayer, a hit inside an
    // upper layer therefore wins over a point of a lower one.
    for (auto index = candidates.rbegin(); index != candidates.rend(); ++index) {
        const TFoundPoint found =
            FindPointOf(LayerAt(*index), {x, y}, PointGripSize(), checkIntraLines, checkInsideLayer);
        if (found.Layer >= 0)
            return found;
    }
    return {};
}

}
