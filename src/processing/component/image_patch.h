// Keeps parts of an image as they were before they were changed.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

// Rectangles lie in the image and exclude their right and bottom. The image keeps its size and pixel format
// while it is changed, but may get new palette entries and an alpha channel.
class TImagePatch {
public:
    bool IsEmpty() const { return fTiles.empty(); }
    // Call this before the area is changed. Parts that are already kept stay as they are.
    void Keep(const TPXBitmap& image, const TRect& area);
    // Restores the pixels of the area exactly.
    void PutBack(TPXBitmap& image, const TRect& area) const;
    // Restores all parts, and also the palette and the alpha channel. Doesn't call OnChanged.
    void PutBackAll(TPXBitmap& image) const;
    // Whether the image differs from the kept parts at all.
    bool Differs(const TPXBitmap& image) const;
    // Call this after the change. It notes what the parts were changed to.
    void Settle(const TPXBitmap& image);
    // Whether this is still the image of the parts, and nobody else has changed them since. Otherwise they
    // would look like patches in it.
    bool Fits(const TPXBitmap& image) const;
    // Returns the same parts as they are now, or nullptr if they don't fit the image.
    std::shared_ptr<TImagePatch> PresentIn(const TPXBitmap& image) const;
    // Calls `work` with each kept piece that touches the area, and with the piece's place in the image.
    void ForEachPiece(const TRect& area,
                      const std::function<void(const TPXBitmap&, const TRect&)>& work) const;

private:
    static constexpr int TileSize = 128;
    struct TTile {
        std::unique_ptr<TPXBitmap> Before;
        std::optional<size_t> After; // a hash; empty while the part may still change
    };
    std::map<std::pair<int, int>, TTile> fTiles; // by their top and left
    TSize fImageSize;
    bool fHadAlpha = false;
};

}
