/*
 * Fills the caller's palette in the constructor, and afterwards finds the entry for a colour. A
 * px24RGB image takes the first way that suits it: a grey ramp, its own colours, its colours
 * without the least needed ones, or a computed palette that is then refined. The way taken shows
 * in fExact, fSearch, fGrayScale and the image's format, which GetRGBIndex tests in a fixed order
 * to choose the matching lookup.
 */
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

// Returns null when the image has more than `maxColors` colours.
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

// Returns the wanted number of colours. Dropping the others changes only a few pixels, and only a little.
static std::vector<TRGB> MostNeeded(const TPXBitmap& image, const TColorNumbers& colors, size_t wanted) {
    struct TUse {
        TRGB Color;
        int64_t Count = 0;
        size_t Heir = 0; // the nearest of the others
        int64_t Distance = 0;
    };
    std::vector<TUse> uses;
    for (const TRGB color : colors.Colors())
        uses.push_back({color});
    for (int y = 0; y < image.Height(); ++y)
        for (const TRGB color : std::span(image.Row<TRGB>(y), size_t(image.Width())))
            ++uses[size_t(colors.IndexOf(color))].Count;
    const auto findHeir = [&](TUse& use) {
        use.Distance = INT64_MAX;
        for (TUse& other : uses) {
            const int red = use.Color.r - other.Color.r, green = use.Color.g - other.Color.g,
                      blue = use.Color.b - other.Color.b;
            const int64_t distance = red * red + green * green + blue * blue;
            if (&other != &use && distance < use.Distance) {
                use.Distance = distance;
                use.Heir = size_t(&other - uses.data());
            }
        }
    };
    std::ranges::for_each(uses, findHeir);
    while (uses.size() > wanted) {
        // The cost of dropping a colour is the squared distance to its heir times its pixels. Ten
        // pixels at a squared distance of 3 cost 30 and go before two pixels at 20, which cost 40.
        const auto least =
            std::ranges::min_element(uses, {}, [](const TUse& use) { return use.Distance * use.Count; });
        const size_t gone = size_t(least - uses.begin());
        // The heir takes over the pixels and so becomes dearer to drop. This has to precede the
        // erase, which shifts the indices.
        uses[least->Heir].Count += least->Count;
        uses.erase(least);
        // The erase moved all later colours down by one, so heirs beyond the gap are renumbered.
        // Colours that lost their heir search again. The others needn't, as removing a colour
        // can't bring another one nearer.
        for (TUse& use : uses)
            if (use.Heir == gone)
                findHeir(use);
            else if (use.Heir > gone)
                --use.Heir;
    }
    std::vector<TRGB> result;
    for (const TUse& use : uses)
        result.push_back(use.Color);
    return result;
}

TPXQuantizer::TPXQuantizer(const TPXBitmap& image, std::span<TRGB> colorMap, bool alwaysSubSample)
    : fImage(image), fColors(int(std::min(colorMap.size(), MaxColors))), fFoundColors(fColors) {
    if (fColors == 0)
        return;
    colorMap = colorMap.first(size_t(fColors));
    // Has to come before MakeRamp, which consults fExact. It stays null when there are more
    // colours than entries.
    if (image.PixelFormat() == px24RGB)
        fExact = CollectColors(fImage, fColors);
    // A ramp needs at least two entries.
    fGrayScale = !alwaysSubSample && fColors > 1 && image.IsGrayScale(0);
    if (image.PixelFormat() == px8p)
        std::copy_n(image.PaletteBuffer(), std::min(fColors, image.PaletteLength()), colorMap.begin());
    else if (fGrayScale)
        fGrayScale = MakeRamp(colorMap);
    if (image.PixelFormat() == px24RGB && !fGrayScale)
        ReduceColors(colorMap);
}

// Stands here because unique_ptr can delete TColorNumbers and TPaletteSearch only where they are
// complete types.
TPXQuantizer::~TPXQuantizer() = default;

// Returns false when the ramp would change greys that the palette has room for.
bool TPXQuantizer::MakeRamp(std::span<TRGB> colorMap) {
    for (int i = 0; i < fColors; ++i) {
        const auto grey = uint8_t(i * (255.0 / (fColors - 1)) + 0.5);
        colorMap[size_t(i)] = {grey, grey, grey};
    }
    // The index formula is the one in GetRGBIndex. Four entries hold 0, 85, 170 and 255: grey 85
    // gives 340 / 256 = 1 and is on the ramp, while grey 100 also gives 1 but differs from entry
    // 1.
    const auto isOnRamp = [&](TRGB color) { return colorMap[size_t(color.r * fColors / 256)] == color; };
    if (fExact && !std::ranges::all_of(fExact->Colors(), isOnRamp))
        return false;
    // GetRGBIndex asks fExact first, and its numbers follow the order of occurrence, not the ramp.
    fExact.reset();
    return true;
}

void TPXQuantizer::ReduceColors(std::span<TRGB> colorMap) {
    if (fExact) {
        fFoundColors = int(fExact->Colors().size());
        std::copy(fExact->Colors().begin(), fExact->Colors().end(), colorMap.begin());
        return;
    }
    // Dropping a few colours suits images such as an edited picture that had a palette. It doesn't suit small
    // palettes, whose entries should be means of many colours.
    constexpr int Fewest = 128, Most = 256;
    const bool maySpareSome = fColors >= Fewest && fColors <= Most;
    // More than fColors colours are certain here, since fExact is null, so MostNeeded returns
    // exactly enough to fill the palette.
    if (const auto all = maySpareSome ? CollectColors(fImage, 2 * fColors) : nullptr) {
        std::ranges::copy(MostNeeded(fImage, *all, size_t(fColors)), colorMap.begin());
        fSearch = std::make_unique<TPaletteSearch>(colorMap);
        return;
    }
    enum { Automatic = -1, MedianCut = 1 };
    int algorithm = PXGlobalSettings().ColorReductionAlgorithm();
    if (algorithm == MedianCut || (algorithm == Automatic && fColors < 128))
        CutPalette(fImage, colorMap);
    else
        LearnPalette(fImage, colorMap, PXGlobalSettings().ColorReductionQuality());
    RefinePalette(fImage, colorMap);
    // Refinement still changes entries, so the search is built after it.
    fSearch = std::make_unique<TPaletteSearch>(colorMap);
}

int TPXQuantizer::GetRGBIndex(TRGB color) const {
    if (fExact)
        return fExact->IndexOf(color);
    if (fSearch)
        return fSearch->IndexOf(color);
    // Tested before fGrayScale, which the constructor sets for this format too, although the
    // palette is then a copy and no ramp. Among equal entries the first is found.
    if (fImage.PixelFormat() == px8p) {
        const TRGB* palette = fImage.PaletteBuffer();
        return int(std::find(palette, palette + fImage.PaletteLength(), color) - palette);
    }
    return fGrayScale ? color.r * fColors / 256 : 0;
}

}
