#include "bitmap/neurquant.h"

#include <algorithm>

#include "bitmap/palette/color_numbers.h"
#include "bitmap/palette/median_cut.h"
#include "bitmap/palette/neural_palette.h"
#include "bitmap/palette/palette_refinement.h"
#include "bitmap/palette/palette_search.h"
#include "foundation/pxsettings.h"

namespace pixolan {

static constexpr size_t MaxColors = 1024;

// Null when the image has more colours than that.
static std::unique_ptr<TColorNumbers> CollectColors(const TPXBitmap& image, int maxColors) {
    auto colors = std::make_unique<TColorNumbers>(maxColors);
    for (int y = 0; y < image.Height(); ++y) {
        const TRGB* row = image.Row<TRGB>(y);
        for (int x = 0; x < image.Width(); ++x)
            if ((x == 0 || row[x] != row[x - 1]) && !colors->Add(row[x]))
                return nullptr;
    }
    return colors;
}

TPXQuantizer::TPXQuantizer(const TPXBitmap& image, std::span<TRGB> colorMap, bool alwaysSubSample)
    : fImage(image), fColors(int(std::min(colorMap.size(), MaxColors))), fFoundColors(fColors) {
    if (fColors == 0)
        return;
    colorMap = colorMap.first(size_t(fColors));
    // A ramp needs two ends.
    fGrayScale = !alwaysSubSample && fColors > 1 && image.IsGrayScale(0);
    if (image.PixelFormat() == px24RGB && !fGrayScale) {
        ReduceColors(colorMap);
    } else if (image.PixelFormat() == px8p) {
        std::copy_n(image.PaletteBuffer(), std::min(fColors, image.PaletteLength()), colorMap.begin());
    } else if (fGrayScale) {
        for (int i = 0; i < fColors; ++i) {
            auto grey = uint8_t(i * (255.0 / (fColors - 1)) + 0.5);
            colorMap[size_t(i)] = {grey, grey, grey};
        }
    }
}

TPXQuantizer::~TPXQuantizer() = default;

void TPXQuantizer::ReduceColors(std::span<TRGB> colorMap) {
    fExact = CollectColors(fImage, fColors);
    if (fExact) {
        fFoundColors = int(fExact->Colors().size());
        std::copy(fExact->Colors().begin(), fExact->Colors().end(), colorMap.begin());
        return;
    }
    enum { Automatic = -1, MedianCut = 1 };
    int algorithm = PXGlobalSettings().ColorReductionAlgorithm();
    if (algorithm == MedianCut || (algorithm == Automatic && fColors < 128))
        CutPalette(fImage, colorMap);
    else
        LearnPalette(fImage, colorMap, PXGlobalSettings().ColorReductionQuality());
    RefinePalette(fImage, colorMap);
    fSearch = std::make_unique<TPaletteSearch>(colorMap);
}

int TPXQuantizer::GetRGBIndex(TRGB color) const {
    if (fExact)
        return fExact->IndexOf(color);
    if (fSearch)
        return fSearch->IndexOf(color);
    if (fImage.PixelFormat() == px8p) {
        const TRGB* palette = fImage.PaletteBuffer();
        return int(std::find(palette, palette + fImage.PaletteLength(), color) - palette);
    }
    return fGrayScale ? color.r * fColors / 256 : 0;
}

}
