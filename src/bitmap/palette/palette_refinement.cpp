/*
 * Improves a finished palette in a few passes of k-means. ShadesOf condenses the image once into
 * sums of similar pixels, and each pass assigns these shades to their entries and moves the
 * entries to the mean of what they serve. Entries that serve nothing are given the colours that
 * the palette renders worst. The palette is changed in place and must not be empty.
 */
#include "bitmap/palette/palette_refinement.h"

#include <algorithm>
#include <vector>

#include "bitmap/palette/color_numbers.h"
#include "bitmap/palette/palette_search.h"
#include "bitmap/pxxBitmaps.h"

namespace pixolan {

namespace {

// A group of similar pixels.
struct TShade {
    int64_t Blue = 0, Green = 0, Red = 0, Count = 0;

    void Add(const TShade& other) {
        Blue += other.Blue;
        Green += other.Green;
        Red += other.Red;
        Count += other.Count;
    }
    TRGB Mean() const {
        // Rounds to the nearest level: a sum of 7 over 2 pixels gives 4. Count must not be 0.
        auto mean = [this](int64_t sum) { return uint8_t((sum + Count / 2) / Count); };
        return {mean(Blue), mean(Green), mean(Red)};
    }
};

// Returns each colour of a small image. The colours of a large one are grouped by 6 bits of each channel.
std::vector<TShade> ShadesOf(const TPXBitmap& image) {
    const bool isSmall = int64_t(image.Width()) * image.Height() <= 1 << 16;
    std::vector<TShade> shades(isSmall ? 0 : 1 << 18);
    // There is room for as many colours as pixels, so Add can't fail below and IndexOf finds each
    // colour.
    TColorNumbers colors(isSmall ? image.Width() * image.Height() : 0);
    for (int y = 0; y < image.Height(); ++y)
        for (TRGB color : std::span(image.Row<TRGB>(y), size_t(image.Width()))) {
            const TShade shade{color.b, color.g, color.r, 1};
            size_t index = size_t(color.r >> 2) << 12 | size_t(color.g >> 2) << 6 | size_t(color.b >> 2);
            if (isSmall) {
                colors.Add(color);
                index = size_t(colors.IndexOf(color));
                shades.resize(colors.Colors().size());
            }
            shades[index].Add(shade);
        }
    // Mean divides by the count, so groups without pixels have to go.
    std::erase_if(shades, [](const TShade& shade) { return shade.Count == 0; });
    return shades;
}

int64_t Distance(TRGB a, TRGB b) {
    const int64_t blue = a.b - b.b, green = a.g - b.g, red = a.r - b.r;
    return blue * blue + green * green + red * red;
}

}

void RefinePalette(const TPXBitmap& image, std::span<TRGB> palette) {
    constexpr int Passes = 3;
    const std::vector<TShade> shades = ShadesOf(image);
    for (int pass = 0; pass < Passes; ++pass) {
        // Built anew in each pass, because the pass before has moved the entries.
        const TPaletteSearch search(palette);
        std::vector<TShade> served(palette.size());
        std::vector<std::pair<int64_t, TRGB>> errors;
        for (const TShade& shade : shades) {
            const TRGB color = shade.Mean();
            const auto entry = size_t(search.IndexOf(color));
            served[entry].Add(shade);
            // Weighs the squared distance by the pixels: 100 pixels that are 3 levels off in one
            // channel count 900.
            errors.emplace_back(Distance(color, palette[entry]) * shade.Count, color);
        }
        const auto unused = size_t(std::count_if(served.begin(), served.end(),
                                                 [](const TShade& shade) { return shade.Count == 0; }));
        const size_t wanted = std::min(unused, errors.size());
        std::partial_sort(errors.begin(), errors.begin() + ptrdiff_t(wanted), errors.end(),
                          [](const auto& a, const auto& b) { return a.first > b.first; });
        auto worst = errors.begin();
        // Unused entries take the worst colours in falling order of error. When there are fewer
        // shades than unused entries, the rest keep their values.
        for (size_t i = 0; i < palette.size(); ++i)
            if (served[i].Count > 0)
                palette[i] = served[i].Mean();
            else if (worst != errors.begin() + ptrdiff_t(wanted))
                palette[i] = (worst++)->second;
    }
}

}
