// Turns a bitmap into indexes for files with a palette.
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
    // Makes a palette of `colors` entries, 2 to 256. Pictures that have no more colours keep them exactly;
    // the colours of fully transparent pixels don't count. The bitmap must outlive this object.
    TIndexedPicture(TPXBitmap& bitmap, int colors);
    ~TIndexedPicture();

    const std::vector<TRGB>& Palette() const { return fPalette; }
    // Whether the palette goes from black to white in even steps.
    bool IsGrayScale() const;
    // Writes one index per pixel. Several threads may call this at once.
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
    std::array<uint8_t, 256> fIndexes = {}; // from the image's own indexes to the palette's
};

// Packs two indexes into each byte, the first one into the high half. `packed` may be the buffer of the
// indexes.
void PackNibbles(std::span<const uint8_t> indexes, uint8_t* packed);

}
