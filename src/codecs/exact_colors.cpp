/*
 * Gathers the distinct colours of a picture in a table, gives up when they exceed the limit, and
 * otherwise writes an indexed copy. Both passes of IndexExactly go through ForEachColor, so they
 * see the same colours in the same order, with the hidden colours of transparent pixels already
 * zeroed. The palette follows the order of the table, on which the indexes depend.
 */
#include "codecs/exact_colors.h"

#include "bitmap/palette/color_numbers.h"
#include "bitmap/pxxBitmaps.h"
#include "processing/rows/pixel_rows.h"

namespace pixolan {

namespace {

// Calls `take` for each pixel until it returns false.
template <typename F>
bool ForEachColor(const TPXBitmap& picture, F&& take) {
    const std::shared_ptr<const TPXBitmap> channel = picture.FittedAlphaChannel();
    TColorRows rows(picture);
    for (int y = 0; y < picture.Height(); ++y) {
        const TRGB* colors = rows[y];
        const uint8_t* alpha = channel ? channel->Scanline(y) : nullptr;
        for (int x = 0; x < picture.Width(); ++x) {
            const uint8_t a = alpha ? alpha[x] : 255;
            if (!take(x, y, a != 0 ? TRGBA{colors[x].b, colors[x].g, colors[x].r, a} : TRGBA{}))
                return false;
        }
    }
    return true;
}

}

TExactColors IndexExactly(const TPXBitmap& picture, int mostColors) {
    constexpr TRGBA None = {1, 1, 1, 0}; // never found: transparent pixels are all zero
    const int64_t pixels = int64_t(picture.Width()) * picture.Height();
    TColorTable<TRGBA> colors(int(std::min<int64_t>(mostColors, pixels))); // a small one is made much faster
    TRGBA last = None;
    // A run of equal pixels costs one comparison each. When Add refuses a colour, the walk ends
    // and the result has no bitmap.
    if (!ForEachColor(picture,
                      [&](int, int, TRGBA color) { return color == last || colors.Add(last = color); }))
        return {};

    TExactColors result{std::make_unique<TPXBitmap>(), colors.Colors()};
    if (!result.Bitmap->Allocate(picture.Width(), picture.Height(), px8p))
        throw std::bad_alloc();
    uint8_t *row = nullptr, index = 0;
    last = None;
    ForEachColor(picture, [&](int x, int y, TRGBA color) {
        if (x == 0)
            row = result.Bitmap->Scanline(y);
        // `index` stays valid for as long as the colour repeats, even into the next row. With at
        // most 256 colours it fits a byte.
        if (color != last)
            index = uint8_t(colors.IndexOf(last = color));
        row[x] = index;
        return true;
    });

    std::vector<TRGB> palette;
    for (const TRGBA& color : result.Colors)
        palette.push_back({color.b, color.g, color.r});
    result.Bitmap->SetPaletteUsed(int(palette.size()));
    result.Bitmap->SetPaletteEntries(palette);
    if (const std::shared_ptr<const TPXBitmap> alpha = picture.FittedAlphaChannel())
        result.Bitmap->ReplaceAlphaChannel(std::make_unique<TPXBitmap>(*alpha));
    return result;
}

}
