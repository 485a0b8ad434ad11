// Choosing a palette for an image.
#pragma once

#include <memory>
#include <span>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

class TColorNumbers;
class TPaletteSearch;

// Fills a palette of up to 1024 colours for an image and then finds the entry of any of its colours. Images
// with no more colours than that keep them exactly, and of up to twice as many the ones that are missed
// least go; other grey ones get a ramp; the others go through a neural network or a median cut, as the
// settings say. px24RGB; of px8p images the palette is taken over, and other formats count as grey or are
// left alone.
class TPXQuantizer {
public:
    // As many colours as `colorMap` has room for. The image outlives the quantizer and stays as it is.
    // `alwaysSubSample` keeps grey images from getting the ramp.
    TPXQuantizer(const TPXBitmap& image, std::span<TRGB> colorMap, bool alwaysSubSample = false);
    ~TPXQuantizer();
    TPXQuantizer(const TPXQuantizer&) = delete;
    TPXQuantizer& operator=(const TPXQuantizer&) = delete;

    // -1 for a colour that an exact palette does not hold, the palette's length for one that is not in a px8p
    // image's. Callable from several threads at once.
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
