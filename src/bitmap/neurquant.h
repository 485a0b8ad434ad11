// Choosing a palette for an image.
#pragma once

#include <memory>
#include <span>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

// Fills a palette of 2 to 1024 colours for an image and then finds the entry of any of its colours. Images
// with no more colours than that keep them exactly; grey ones get a ramp; the others go through a neural
// network or a median cut, as the settings say.
class TPXQuantizer {
public:
    // As many colours as `colorMap` has room for. The image outlives the quantizer and stays as it is.
    // `alwaysSubSample` keeps grey images from getting the ramp.
    TPXQuantizer(const TPXBitmap& image, std::span<TRGB> colorMap, bool alwaysSubSample = false);
    ~TPXQuantizer();
    TPXQuantizer(const TPXQuantizer&) = delete;
    TPXQuantizer& operator=(const TPXQuantizer&) = delete;

    // -1 for a colour that an exact palette does not hold.
    int GetRGBIndex(TRGB color) const;

    int FoundColors() const { return fFoundColors; }
    bool IsGrayScale() const { return fGrayScale; }

private:
    class TExactTable;
    class TNeuralNetwork;
    class TMedianCut;

    const TPXBitmap& fImage;
    int fColors;
    int fFoundColors;
    bool fGrayScale;
    std::unique_ptr<TExactTable> fExact;
    std::unique_ptr<TNeuralNetwork> fNetwork;
    std::unique_ptr<TMedianCut> fMedianCut;
};

}
