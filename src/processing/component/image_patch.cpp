#include "processing/component/image_patch.h"

#include <algorithm>

#include "processing/rows/allocation.h"

namespace pixolan {

void TImagePatch::Keep(const TPXBitmap& image, const TRect& area) {
    if (fTiles.empty())
        fHadAlpha = image.HasAlphaChannel();
    for (int top = area.Top / TileSize * TileSize; top < area.Bottom; top += TileSize)
        for (int left = area.Left / TileSize * TileSize; left < area.Right; left += TileSize) {
            std::unique_ptr<TPXBitmap>& tile = fTiles[{top, left}];
            if (tile)
                continue;
            tile = NewBitmap(std::min(TileSize, image.Width() - left),
                             std::min(TileSize, image.Height() - top), image.PixelFormat());
            tile->SetAlphaLocation(image.AlphaLocation());
            image.CopyPaletteTo(*tile);
            image.CopyRectTo(*tile, left, top, 0, 0, tile->Width(), tile->Height(), true);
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
