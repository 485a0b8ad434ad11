// The layers of a viewer as thumbnails.
#pragma once

#include <QUuid>

#include "multiview/pxmview.h"

namespace pixolan {

class TPXLayer;

// Lists the layers of its `AttachedPixolanView`, the topmost first. A layer is listed only after the user has
// finished drawing it. Both views have the same selection.
class TPixolanLayerMView : public TPXCustomMView {
public:
    explicit TPixolanLayerMView(QWidget* parent = nullptr);
    ~TPixolanLayerMView() override;

    // Return -1 for an index that doesn't exist.
    int LayerOfEntry(int idx) const { return idx >= 0 && idx < ImageCount() ? ImageCount() - 1 - idx : -1; }
    int EntryOfLayer(int layer) const { return LayerOfEntry(layer); }
    // Updates the list now. After changes in the viewer, this happens automatically a moment later.
    void RefreshLayers();

    // Without effect, as the order is that of the layers, and the viewer is the source.
    void Sort(TPXPixolanMViewSortBy, bool, bool) override {}
    void UpdateAttachedPixolanView(bool) override {}

protected:
    std::unique_ptr<TPXBitmap> DrawEntry(int idx, TSize box) override;
    QString DescribeEntry(int idx, TPXPixolanMViewDefaultText kind) override;
    std::array<TPXPixolanMViewDefaultText, 3> TextsForStyle(TPXMStyle style) const override;
    void SelectionChanged() override;
    bool SelectsAnew() override { return true; } // the viewer may have deselected its layer
    void ConnectViewer(TPixolanView& viewer) override;
    void DisconnectViewer(TPixolanView& viewer) override;

private:
    TPXLayer* LayerAt(int idx) const;
    void ViewerChanged(TPXChangeType change);
    void TakeSelection();

    void* fSubscription = nullptr;
    TTimer fRefreshTimer;
    bool fPicturesChanged = false;
    bool fFollowing = false; // taking changes from the viewer, which needn't be told of them
    std::vector<QUuid> fListed;
};

}
