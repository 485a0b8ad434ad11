#include "processing/component/image_patch.h"

#include <algorithm>

#include "processing/rows/allocation.h"

namespace pixolan {

void TImagePatch::Keep(const TPXBitmap& image, const TRect& area) {
    if (fTiles.empty()) {
        fImageSize = {image.Width(), image.Height()};
        fHadAlpha = image.HasAlphaChannel();
    }
    const TPXBitmap* firstTile = fTiles.empty() ? nullptr : fTiles.begin()->second.get();
    for (int top = area.Top / TileSize * TileSize; top < area.Bottom; top += TileSize)
        for (int left = area.Left / TileSize * TileSize; left < area.Right; left += TileSize) {
            if (fTiles.contains({top, left}))
                continue;
            auto tile = NewBitmap(std::min(TileSize, image.Width() - left),
                                  std::min(TileSize, image.Height() - top), image.PixelFormat());
            tile->SetAlphaLocation(image.AlphaLocation());
            // All get the first palette, whose entries keep their colours.
            (firstTile ? *firstTile : image).CopyPaletteTo(*tile);
            image.CopyRectTo(*tile, left, top, 0, 0, tile->Width(), tile->Height(), true);
            fTiles[{top, left}] = std::move(tile);
        }
}

void TImagePatch::ForEachPiece(const TRect& area,
                               const std::function<void(const TPXBitmap&, const TRect&)>& work) const {
    for (const auto& [corner, tile] : fTiles)
        if (const TRect place = Bounds(corner.second, corner.first, tile->Width(), tile->Height());
            !Intersection(place, area).IsEmpty())
            work(*tile, place);
}

void TImagePatch::PutBack(TPXBitmap& image, const TRect& area) const {
    ForEachPiece(area, [&](const TPXBitmap& tile, const TRect& place) {
        const TRect part = Intersection(place, area);
        tile.CopyRectTo(image, part.Left - place.Left, part.Top - place.Top, part.Left, part.Top,
                        part.Width(), part.Height(), true);
        if (TPXBitmap* alpha = image.AlphaChannelOpt(); alpha && !tile.HasAlphaChannel())
            alpha->FillRect(part.Left, part.Top, part.Right - 1, part.Bottom - 1, 255);
    });
}

bool TImagePatch::Fits(const TPXBitmap& image) const {
    return fTiles.empty() ||
           image.IsSize(fImageSize.Width, fImageSize.Height, fTiles.begin()->second->PixelFormat());
}

std::shared_ptr<TImagePatch> TImagePatch::PresentIn(const TPXBitmap& image) const {
    if (!Fits(image))
        return nullptr;
    auto present = std::make_shared<TImagePatch>();
    for (const auto& [corner, tile] : fTiles)
        present->Keep(image, Bounds(corner.second, corner.first, tile->Width(), tile->Height()));
    return present;
}

void TImagePatch::PutBackAll(TPXBitmap& image) const {
    if (fTiles.empty())
        return;
    PutBack(image, {0, 0, image.Width(), image.Height()});
    fTiles.begin()->second->CopyPaletteTo(image);
    if (!fHadAlpha)
        image.RemoveAlphaChannel();
    else if (TPXBitmap* alpha = image.AlphaChannelOpt())
        alpha->SyncFull();
}

}
