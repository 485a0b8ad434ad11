/*
 * Stores copies of image tiles before an edit, so that the edit can be undone, compared or
 * repeated. `Keep` must run before the pixels change, and `Settle` afterwards to record a hash of
 * the result for each tile that lacks one. `Fits` compares those hashes with the image to detect
 * later changes by others. `PresentIn` builds the opposite patch from the current pixels, so it
 * has to be called before `PutBackAll` overwrites them.
 */
#include "processing/component/image_patch.h"

#include <algorithm>

#include <QHashFunctions>
#include <QScopedValueRollback>

#include "bitmap/pixels/pixel_hash.h"
#include "processing/rows/allocation.h"

namespace pixolan {

namespace {

// The map key is top first, then left, while `Bounds` takes left first.
TRect PlaceOf(const std::pair<int, int>& corner, const TPXBitmap& tile) {
    return Bounds(corner.second, corner.first, tile.Width(), tile.Height());
}

// An opaque part gets the same hash with and without an alpha channel.
size_t HashOfPart(const TPXBitmap& image, const TRect& part) {
    const size_t hash = HashOfPixels(image, part);
    const TPXBitmap* alpha = image.AlphaChannelOpt();
    if (!alpha || !alpha->IsSize(image.Width(), image.Height(), px8g))
        return hash;
    // The alpha values count as soon as one of them in the part is below 255.
    for (int y = part.Top; y < part.Bottom; ++y) {
        const uint8_t* row = alpha->Scanline(y);
        if (std::any_of(row + part.Left, row + part.Right, [](uint8_t value) { return value < 255; }))
            return qHashMulti(hash, HashOfPixels(*alpha, part));
    }
    return hash;
}

}

void TImagePatch::Keep(const TPXBitmap& image, const TRect& area) {
    if (fTiles.empty()) {
        fImageSize = {image.Width(), image.Height()};
        fHadAlpha = image.HasAlphaChannel();
    }
    // The pointer stays valid while tiles are added, because the map holds the bitmaps through
    // unique pointers.
    const TPXBitmap* firstTile = fTiles.empty() ? nullptr : fTiles.begin()->second.Before.get();
    // Tiles start at multiples of 128, so an area from 200 to 300 keeps those at 128 and 256.
    // Tiles at the right and bottom edge are cut to the image.
    for (int top = area.Top / TileSize * TileSize; top < area.Bottom; top += TileSize)
        for (int left = area.Left / TileSize * TileSize; left < area.Right; left += TileSize) {
            if (const auto kept = fTiles.find({top, left}); kept != fTiles.end()) {
                // The part is about to change again, so its old hash would make `Fits` fail. The
                // next `Settle` records a new one.
                kept->second.After.reset();
                continue;
            }
            auto tile = NewBitmap(std::min(TileSize, image.Width() - left),
                                  std::min(TileSize, image.Height() - top), image.PixelFormat());
            tile->SetAlphaLocation(image.AlphaLocation());
            image.CopyRectTo(*tile, left, top, 0, 0, tile->Width(), tile->Height(), true);
            // Take the palette from before the change, which may have reused freed entries for other colours.
            if (firstTile)
                firstTile->CopyPaletteTo(*tile);
            fTiles[{top, left}] = {std::move(tile), {}};
        }
}

void TImagePatch::ForEachPiece(const TRect& area,
                               const std::function<void(const TPXBitmap&, const TRect&)>& work) const {
    for (const auto& [corner, tile] : fTiles)
        if (const TRect place = PlaceOf(corner, *tile.Before); !Intersection(place, area).IsEmpty())
            work(*tile.Before, place);
}

void TImagePatch::PutBack(TPXBitmap& image, const TRect& area) const {
    ForEachPiece(area, [&](const TPXBitmap& tile, const TRect& place) {
        const TRect part = Intersection(place, area);
        tile.CopyRectTo(image, part.Left - place.Left, part.Top - place.Top, part.Left, part.Top,
                        part.Width(), part.Height(), true);
        // A tile without alpha comes from an opaque image. If the image has gained an alpha
        // channel since, the part is made opaque there. `FillRect` gets inclusive edges here,
        // hence the - 1.
        if (TPXBitmap* alpha = image.AlphaChannelOpt(); alpha && !tile.HasAlphaChannel())
            alpha->FillRect(part.Left, part.Top, part.Right - 1, part.Bottom - 1, 255);
    });
}

bool TImagePatch::Differs(const TPXBitmap& image) const {
    return std::ranges::any_of(fTiles, [&](const auto& entry) {
        // A changed palette counts as a difference even if the pixel hashes agree.
        const TPXBitmap& before = *entry.second.Before;
        return HashOfPart(before, {0, 0, before.Width(), before.Height()}) !=
                   HashOfPart(image, PlaceOf(entry.first, before)) ||
               !std::equal(before.PaletteBuffer(), before.PaletteBuffer() + before.PaletteLength(),
                           image.PaletteBuffer());
    });
}

// Hashes that are already set are left alone, as renewing them would hide a change made by others.
void TImagePatch::Settle(const TPXBitmap& image) {
    for (auto& [corner, tile] : fTiles)
        if (!tile.After)
            tile.After = HashOfPart(image, PlaceOf(corner, *tile.Before));
}

bool TImagePatch::Fits(const TPXBitmap& image) const {
    if (fTiles.empty())
        return true;
    if (!image.IsSize(fImageSize.Width, fImageSize.Height, fTiles.begin()->second.Before->PixelFormat()))
        return false;
    return std::ranges::all_of(fTiles, [&](const auto& entry) {
        const TTile& tile = entry.second;
        // A tile without a hash is still open to changes, so it can't rule out the image.
        return !tile.After || *tile.After == HashOfPart(image, PlaceOf(entry.first, *tile.Before));
    });
}

std::shared_ptr<TImagePatch> TImagePatch::PresentIn(const TPXBitmap& image) const {
    if (!Fits(image))
        return nullptr;
    auto present = std::make_shared<TImagePatch>();
    // The places are whole tiles on the same grid, so the new patch gets the same corners. Its
    // hashes stay empty until `Settle`.
    for (const auto& [corner, tile] : fTiles)
        present->Keep(image, PlaceOf(corner, *tile.Before));
    return present;
}

void TImagePatch::PutBackAll(TPXBitmap& image) const {
    if (fTiles.empty())
        return;
    // Clears the handler for this scope and restores it on leaving, even after an exception.
    const QScopedValueRollback silent(image.OnChanged, {});
    PutBack(image, {0, 0, image.Width(), image.Height()});
    fTiles.begin()->second.Before->CopyPaletteTo(image);
    // An alpha channel added after the first `Keep` is dropped again, and an original one has its
    // full state updated after the direct writes.
    if (!fHadAlpha)
        image.RemoveAlphaChannel();
    else if (TPXBitmap* alpha = image.AlphaChannelOpt())
        alpha->SyncFull();
}

}
