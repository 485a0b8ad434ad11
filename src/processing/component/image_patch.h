// What the parts of an image were before they were changed.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

// Rectangles leave out their right and bottom, and lie in the image. It keeps its size and pixel format
// meanwhile; its palette may get new entries, and it may get an alpha channel.
class TImagePatch {
public:
    bool IsEmpty() const { return fTiles.empty(); }
    // Before the area is changed. What is kept already stays as it is.
    void Keep(const TPXBitmap& image, const TRect& area);
    // Gives the area its pixels back, bit for bit.
    void PutBack(TPXBitmap& image, const TRect& area) const;
    // All of them, and the palette and the alpha channel too.
    void PutBackAll(TPXBitmap& image) const;
    // Or has the change come to nothing?
    bool Differs(const TPXBitmap& image) const;
    // The change is done: what lies there now is what the parts were changed to.
    void Settle(const TPXBitmap& image);
    // Is it still the image that the parts are of, and has nobody else changed them since? Else they would
    // lie in it like patches.
    bool Fits(const TPXBitmap& image) const;
    // The same parts as they are now; nullptr when it is another image.
    std::shared_ptr<TImagePatch> PresentIn(const TPXBitmap& image) const;
    // Calls `work` with each piece that is kept of the area, and where that lies in the image.
    void ForEachPiece(const TRect& area,
                      const std::function<void(const TPXBitmap&, const TRect&)>& work) const;

private:
    static constexpr int TileSize = 128;
    struct TTile {
        std::unique_ptr<TPXBitmap> Before;
        std::optional<size_t> After; // a hash; none while it may still be changed
    };
    std::map<std::pair<int, int>, TTile> fTiles; // by their top and left
    TSize fImageSize;
    bool fHadAlpha = false;
};

}
