// Choosing a palette for an image.
#pragma once

#include <memory>
#include <span>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

class TColorNumbers;
class TPaletteSearch;

// Chooses a palette of up to 1024 colours for an image, and then finds the entry for each of the image's
// colours. An image with no more colours than the palette has entries keeps them exactly, and any other grey
// image gets a ramp. If there are up to twice as many colours as a palette of 128 to 256 entries can hold,
// the least important ones are dropped. All other images go through a neural network or a median cut, as the
// settings say. The image is px24RGB; from px8p images the palette is copied, and other formats count as grey
// or are left alone.
class TPXQuantizer {
public:
    // `colorMap` has room for the wanted number of colours. The image must outlive the quantizer, and isn't
    // changed. `alwaysSubSample` keeps grey images from getting the ramp.
    TPXQuantizer(const TPXBitmap& image, std::span<TRGB> colorMap, bool alwaysSubSample = false);
    ~TPXQuantizer();
    TPXQuantizer(const TPXQuantizer&) = delete;
    TPXQuantizer& operator=(const TPXQuantizer&) = delete;

    // Returns -1 for a colour that an exact palette doesn't hold, and the palette's length for one that isn't
    // in the palette of a px8p image. Callable from several threads at once.
    int GetRGBIndex(TRGB color) const;

    int FoundColors() const { return fFoundColors; }
    bool IsGrayScale() const { return fGrayScale; }

private:
    bool MakeRamp(std::span<TRGB> colorMap);
    void ReduceColors(std::span<TRGB> colorMap);

    const TPXBitmap& fImage;
    int fColors;
    int fFoundColors;
    bool fGrayScale = false;
    std::unique_ptr<TColorNumbers> fExact;
    std::unique_ptr<TPaletteSearch> fSearch;
};

}
