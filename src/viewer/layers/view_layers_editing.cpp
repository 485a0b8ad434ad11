// Inserting, removing and arranging layers.
#include <algorithm>

#include "platform/not_built.h"
#include "viewer/pixolanview.h"

namespace pixolan {

int TPixolanView::LayersInsertEx(int position, const TNewLayer& wanted) {
    if (wanted.Kind != pxlkImage || !wanted.SrcBitmap || wanted.DoSaveUndo)
        NotBuilt("TPixolanView::LayersInsertEx");
    WaitForImageReady();
    position = std::clamp(position, 0, LayersCount());
    // Nothing comes between a layer and its mask.
    if (position < LayersCount() && position > 0 && fLayers[size_t(position)]->IsMask())
        --position;
    const TPXBitmap& source = *wanted.SrcBitmap;
    std::unique_ptr<TPXBitmap> bitmap = wanted.DoCopyBitmap ? std::make_unique<TPXBitmap>(source)
                                                            : std::unique_ptr<TPXBitmap>(wanted.SrcBitmap);
    const bool empty = bitmap->IsEmpty();
    TSize size{wanted.Width, wanted.Height};
    if (!empty && size.Width <= 0 && size.Height > 0)
        size.Width = RoundCoordinate(double(bitmap->Width()) * size.Height / bitmap->Height());
    if (!empty && size.Height <= 0 && size.Width > 0)
        size.Height = RoundCoordinate(double(bitmap->Height()) * size.Width / bitmap->Width());
    auto layer = std::make_unique<TPXImageLayer>(this, std::move(bitmap));
    if (size.Width > 0)
        layer->SetWidth(size.Width);
    if (size.Height > 0)
        layer->SetHeight(size.Height);
    if (wanted.PosX != -1 && wanted.PosY != -1) {
        layer->SetPosX(wanted.PosX);
        layer->SetPosY(wanted.PosY);
    }
    fLayers.insert(fLayers.begin() + position, std::move(layer));
    const int current = wanted.SelLayer ? position : fLayersCurrent + (position <= fLayersCurrent ? 1 : 0);
    fLayersCurrent = -1;
    SetLayersCurrentEx(current, false, true, true);
    return position;
}

int TPixolanView::LayersInsert(int position, TPXBitmap& bitmap, int posX, int posY, int width, int height,
                               bool doCopy) {
    TNewLayer layer;
    layer.SrcBitmap = &bitmap;
    layer.DoCopyBitmap = doCopy;
    layer.PosX = posX;
    layer.PosY = posY;
    layer.Width = width;
    layer.Height = height;
    const int index = LayersInsertEx(position, layer);
    DoNewLayer(index, pxlkImage);
    ImageChange(3);
    return index;
}

void TPixolanView::LayersRemove(int, bool) {
    NotBuilt("TPixolanView::LayersRemove");
}

void TPixolanView::LayersArrange(int, int, bool) {
    NotBuilt("TPixolanView::LayersArrange");
}

void TPixolanView::LayersSelectByGroupIndex(int, bool, bool) {
    NotBuilt("TPixolanView::LayersSelectByGroupIndex");
}

}
