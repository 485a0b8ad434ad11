// A bitmap as indexes into a palette, for files that have one.
#pragma once

#include <array>
#include <memory>
#include <span>
#include <vector>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXBitmap;
class TPXQuantizer;

class TIndexedPicture {
public:
    // At most `colors` entries, 2 to 256. Pictures that have no more colours keep them exactly; with an alpha
    // channel those of its transparent pixels don't count. The bitmap outlives this object.
    TIndexedPicture(TPXBitmap& bitmap, int colors);
    ~TIndexedPicture();

    const std::vector<TRGB>& Palette() const { return fPalette; }
    // The first entry is black, the last one white, with even steps between them.
    bool IsGrayScale() const;
    // An index a pixel. Several threads may ask at once.
    void GetRow(int y, uint8_t* indexes);

private:
    bool KeepIndexes(int colors);
    void Quantize(int colors);
    void DropTransparentColors();

    TPXBitmap* fImage;
    std::shared_ptr<const TPXBitmap> fAlpha;
    std::unique_ptr<TPXBitmap> fCopy;
    std::unique_ptr<TPXQuantizer> fQuantizer;
    std::vector<TRGB> fPalette;
    std::array<uint8_t, 256> fIndexes = {}; // in the palette, of the image's own
};

// Two indexes to a byte, the first in its high half. `packed` may be where the indexes are.
void PackNibbles(std::span<const uint8_t> indexes, uint8_t* packed);

}
