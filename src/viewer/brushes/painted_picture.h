// The picture under a brush, whatever its pixel format, as px24RGB with alpha.
#pragma once

#include <map>
#include <memory>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

// Rectangles leave out their right and bottom, and lie in the picture.
void ReadColors(const TPXBitmap& picture, TPoint start, int count, TRGB* colors);
void ReadAlpha(const TPXBitmap& picture, TPoint start, int count, uint8_t* alpha);
std::unique_ptr<TPXBitmap> ReadArea(const TPXBitmap& picture, const TRect& area);

// The changes of one stroke. Only pixels that differ are written: all others keep every bit that they have.
class TPictureChanges {
public:
    // Remembers what `Write` is going to change there, for `Revert`.
    void Keep(const TPXBitmap& picture, const TRect& area);
    // A picture with a palette is px24RGB from its first new colour until `Finish`.
    void Write(TPXBitmap& picture, TPoint place, const TPXBitmap& pixels);
    void Finish(TPXBitmap& picture);
    // False when there was nothing to put back.
    bool Revert(TPXBitmap& picture);

private:
    void WriteColors(TPXBitmap& picture, TPoint place, const TPXBitmap& pixels);

    static constexpr int TileSize = 128;
    std::map<std::pair<int, int>, std::unique_ptr<TPXBitmap>> fTiles; // by their left and top
    bool fHadAlpha = false;
    std::unique_ptr<TPXBitmap> fWithPalette; // all of it, as it was before it was converted
};

}
