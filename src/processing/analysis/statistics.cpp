// Averages, histograms and profiles. All but the profiles ignore fully transparent pixels.
#include "processing/analysis/statistics.h"

#include <algorithm>
#include <cmath>

#include "bitmap/mask/mask.h"
#include "foundation/colors/color_spaces.h"
#include "processing/geometry/mixing.h"
#include "processing/rows/bands.h"
#include "processing/rows/pixel_rows.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

// Weights each colour by its alpha.
static TChannelAverages CalcVisibleAverage(const TPXBitmap& bitmap) {
    TColorRows colors(bitmap);
    const TOpacities opacities(bitmap);
    // The sums need 64 bits: one opaque white pixel adds 255 * 255 = 65025 to each, so 32 bits
    // would overflow after about 33,000 of them.
    int64_t weight = 0, red = 0, green = 0, blue = 0;
    for (int y = 0; y < bitmap.Height(); ++y) {
        const TRGB* row = colors[y];
        for (int x = 0; x < bitmap.Width(); ++x) {
            // A pixel counts as much as it is opaque. Red 255 at alpha 255 next to red 0 at alpha
            // 85 gives 65025 / 340 = 191, where a plain mean would give 127.
            const int alpha = opacities(x, y);
            weight += alpha;
            red += row[x].r * alpha;
            green += row[x].g * alpha;
            blue += row[x].b * alpha;
        }
    }
    // Nothing is visible, so there is nothing to divide by. The default of 128 for each channel is
    // returned.
    if (weight == 0)
        return {};
    return {int(red / weight), int(green / weight), int(blue / weight)};
}

// The mean of each row is cut to a whole number before the rows are added up.
TChannelAverages CalcAverageRGBAll(const TPXBitmap& bitmap) {
    int width = bitmap.Width(), height = bitmap.Height();
    if (bitmap.IsEmpty())
        return {};
    // The weighted way reads converted 8-bit rows for every format. The loop below knows no alpha
    // and reads 16-bit samples itself.
    if (IsTranslucent(bitmap))
        return CalcVisibleAverage(bitmap);
    TColorRows colors(bitmap);
    std::array<int64_t, 3> total{}; // red, green, blue
    for (int y = 0; y < height; ++y) {
        std::array<int64_t, 3> sum{};
        switch (bitmap.PixelFormat()) {
        case px16g: {
            // Dividing by 257 maps 0 to 65535 onto 0 to 255 exactly, as 255 * 257 = 65535. Each
            // sample is cut, so 256 becomes 0.
            const uint16_t* p = bitmap.Row<uint16_t>(y);
            for (int x = 0; x < width; ++x)
                sum[0] += p[x] / 257;
            // Grey has one sample per pixel, which stands for all three channels.
            sum[1] = sum[2] = sum[0];
            break;
        }
        case px48RGB: {
            const TRGB48* p = bitmap.Row<TRGB48>(y);
            for (int x = 0; x < width; ++x) {
                sum[0] += p[x].r / 257;
                sum[1] += p[x].g / 257;
                sum[2] += p[x].b / 257;
            }
            break;
        }
        default: {
            const TRGB* p = colors[y];
            for (int x = 0; x < width; ++x) {
                sum[0] += p[x].r;
                sum[1] += p[x].g;
                sum[2] += p[x].b;
            }
        }
        }
        // Two rows of two pixels, 0 and 1 above 1 and 2, have the sums 1 and 3. Cut to 0 and 1,
        // they total 1, and the result is 1 / 2 = 0, though the mean of the four pixels is 1.
        for (size_t c = 0; c < 3; ++c)
            total[c] += sum[c] / width;
    }
    return {int(total[0] / height), int(total[1] / height), int(total[2] / height)};
}

// Whether the mask selects a pixel of a bitmap that was cut out along the mask's box.
static bool IsSelected(const TPXMask* mask, int x, int y) {
    // Without a mask, or with an empty one, every pixel is selected. Otherwise the box's corner is
    // added first: with a box at 40, 25, the pixel 0, 0 is looked up in the mask at 40, 25.
    return !mask || mask->IsEmpty() || mask->IsPointInside(x + mask->X1, y + mask->Y1);
}

namespace {

// Adds up colours in 64 bits, so that large regions don't overflow, and divides once at the end.
// Every colour weighs the same, whatever its alpha; callers leave out hidden pixels before they
// call Add().
struct TColorSum {
    int64_t Red = 0, Green = 0, Blue = 0, Count = 0;

    void Add(TRGB color) {
        Red += color.r;
        Green += color.g;
        Blue += color.b;
        ++Count;
    }
    // Returns black if there was no pixel.
    TRGB Mean() const {
        // The braces fill TRGB from blue to red, so the order of the three values matters. Each
        // mean is cut, not rounded.
        return Count == 0 ? TRGB()
                          : TRGB{uint8_t(Blue / Count), uint8_t(Green / Count), uint8_t(Red / Count)};
    }
};

}

// Averages every visible, selected pixel of the clipped region. Other formats than px24RGB give
// black, as the rows are read directly as TRGB. An empty region or a mask that selects nothing
// gives black too, through Mean().
TRGB CalcAverageColor(const TPXBitmap& bitmap, const TRect& region, const TPXMask* mask) {
    if (bitmap.PixelFormat() != px24RGB)
        return {};
    TRect part = ClipToBitmap(region, bitmap);
    const TOpacities opacities(bitmap);
    TColorSum sum;
    for (int y = part.Top; y < part.Bottom; ++y) {
        const TRGB* row = bitmap.Row<TRGB>(y);
        opacities.ForEachSeen(y, part.Left, part.Right, [&](int x) {
            if (IsSelected(mask, x, y))
                sum.Add(row[x]);
        });
    }
    return sum.Mean();
}

// Reads a grid of points spread over the region instead of every pixel, and notes how far their
// hues lie apart. If no point of the grid counts, it falls back to the full average.
TSampledColor CalcAverageColorSampled(const TPXBitmap& bitmap, const TRect& region, int sampleCount,
                                      bool inEllipse, const TPXMask* mask) {
    // The ellipse is taken from the region before clipping, so it keeps its shape at the edge of
    // the bitmap. The -1 puts the centre between pixel positions: columns 0 to 9 have their middle
    // at 4.5.
    double centerX = (region.Left + region.Right - 1) / 2.0, centerY = (region.Top + region.Bottom - 1) / 2.0;
    double radiusX = region.Width() / 2.0, radiusY = region.Height() / 2.0;
    TRect part = ClipToBitmap(region, bitmap);
    if (part.IsEmpty())
        return {};
    // A count of 100 makes a grid of 10 x 10. Small, zero or negative counts still make 5 x 5,
    // unless the region has fewer columns or rows.
    int side = std::max(5, int(std::sqrt(double(std::max(0, sampleCount)))));
    int columns = std::min(side, part.Width()), rows = std::min(side, part.Height());
    // The steps below divide by one less than the number of columns and rows, so a single one must
    // leave here. The result is then the corner pixel, whatever the mask or ellipse.
    if (columns < 2 || rows < 2)
        return {bitmap.Pixels(part.Left, part.Top), 0};
    // No step is 0, as there are never more columns than pixels. Ten pixels and five columns give
    // a step of 10 / 4 = 2 and the places 0, 2, 4, 6 and 8.
    int stepX = part.Width() / (columns - 1), stepY = part.Height() / (rows - 1);

    const TOpacities opacities(bitmap);
    TColorSum sum;
    // The limits start the wrong way round, so that the first colour sets both.
    int lowestHue = 359, highestHue = 0;
    for (int j = 0; j < rows; ++j)
        for (int i = 0; i < columns; ++i) {
            int x = part.Left + i * stepX, y = part.Top + j * stepY;
            double fromX = (x - centerX) / radiusX, fromY = (y - centerY) / radiusY;
            // A mask takes precedence over the ellipse. In a region of 10 x 10 at 0, 0, the corner
            // lies at -0.9, -0.9 from the centre; 0.81 + 0.81 is above 1, so it is left out.
            if (mask ? !IsSelected(mask, x, y) : inEllipse && fromX * fromX + fromY * fromY > 1)
                continue;
            // If the width divides evenly, the last point lands one past the right side: eight
            // pixels and five columns give a step of 2 and a last place of 8. At the edge of the
            // bitmap it must be pulled back before it is read.
            x = std::min(x, bitmap.Width() - 1);
            y = std::min(y, bitmap.Height() - 1);
            if (opacities.IsHidden(x, y))
                continue;
            TRGB color = bitmap.Pixels(x, y);
            sum.Add(color);
            int hue = TRGBToHSV(color).H;
            lowestHue = std::min(lowestHue, hue);
            highestHue = std::max(highestHue, hue);
        }
    // The mask may be so thin, or the picture so transparent, that the grid misses everything. All
    // pixels of the region are then looked at, without the ellipse.
    if (sum.Count == 0)
        return {CalcAverageColor(bitmap, part, mask), 0};
    return {sum.Mean(), highestHue - lowestHue};
}

// Returns the mean of eight points on the border, as far as they are visible.
TRGB EstimateBackgroundColor(const TPXBitmap& bitmap) {
    if (bitmap.IsEmpty())
        return {};
    const TOpacities opacities(bitmap);
    TColorSum sum;
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column) {
            if (row == 1 && column == 1)
                continue;
            // A length of 100 gives the places 0, 50 and 99. In very small bitmaps some places
            // coincide and a pixel counts more than once, but none lies outside.
            auto place = [](int index, int length) {
                return index == 0 ? 0 : index == 1 ? length / 2 : length - 1;
            };
            const int x = place(column, bitmap.Width()), y = place(row, bitmap.Height());
            if (!opacities.IsHidden(x, y))
                sum.Add(bitmap.Pixels(x, y));
        }
    return sum.Mean();
}

// Makes one pass over the clipped region and counts each visible pixel in the bin of its value.
// Kinds that weren't asked for stay 0. Formats other than px8g, px16g, px24RGB and px32RGB return
// bins that are all 0.
TPXHistogram CalcHistogram(const TPXBitmap& bitmap, const TRect& region, THistogramKind content,
                           const TPXMask* mask) {
    if (bitmap.Width() == 0)
        return {};
    TPXPixelFormat format = bitmap.PixelFormat();
    // The number of bins follows from the bits of a channel: 24 / 3 = 8 bits make 256 bins for
    // px24RGB, and 16 bits make 65536 for px16g. The limit of 16 keeps the table from growing
    // further.
    int bins = content == THistogramKind{hkHue}
                   ? 360
                   : 1 << std::min(16, bitmap.BitCount() / std::max(1, bitmap.ChannelCount()));
    TPXHistogram histogram(static_cast<size_t>(bins));
    TRect part = ClipToBitmap(region, bitmap);
    bool red = content.Has(hkRed), green = content.Has(hkGreen), blue = content.Has(hkBlue),
         gray = content.Has(hkGray);
    bool hue = content.Has(hkHue);
    TColorRows colors(bitmap);
    TGrayRows grays(bitmap);
    const TOpacities opacities(bitmap);
    for (int y = part.Top; y < part.Bottom; ++y) {
        // Unlike IsSelected(), this looks up x and y in the mask without adding its box.
        auto eachSelected = [&](auto count) {
            for (int x = part.Left; x < part.Right; ++x)
                if ((!mask || mask->IsEmpty() || mask->IsPointInside(x, y)) && !opacities.IsHidden(x, y))
                    count(x);
        };
        if (format == px8g || format == px16g) {
            eachSelected([&](int x) {
                size_t value = format == px8g ? bitmap.Scanline(y)[x] : bitmap.Row<uint16_t>(y)[x];
                if (value >= histogram.size())
                    return; // only hues are counted, which greys don't have
                // The flags add 1 or 0, so one grey value is counted for each requested channel
                // without a branch.
                THistogramItem& item = histogram[value];
                item.R += red;
                item.G += green;
                item.B += blue;
                item.Gray += gray;
            });
        } else if (format == px24RGB || format == px32RGB) {
            const TRGB* row = colors[y];
            eachSelected([&](int x) {
                TRGB color = row[x];
                histogram[color.r].R += red;
                histogram[color.g].G += green;
                histogram[color.b].B += blue;
                if (gray)
                    ++histogram[grays.GrayOf(color)].Gray;
                // Hues of 0 to 359 are spread over the bins there are: with 256 bins, hue 359 goes
                // to 359 * 256 / 360 = 255. With 360 bins, the hue is the bin.
                if (hue)
                    ++histogram[size_t(TRGBToHSV(color).H * bins / 360)].Hue;
            });
        }
    }
    return histogram;
}

// Marks each visible colour in a table of 2 MB and counts those that weren't marked yet, so the
// time doesn't depend on how many colours there are. Unsupported formats return 0.
int CountImageColors(const TPXBitmap& bitmap, const TRect& region) {
    TRect part = ClipToBitmap(region, bitmap);
    TPXPixelFormat format = bitmap.PixelFormat();
    if (format != px1g && format != px24RGB && format != px32RGB)
        return 0;
    // One bit for every possible colour.
    std::vector<uint64_t> seen((1 << 24) / 64);
    int count = 0;
    TColorRows colors(bitmap);
    const TOpacities opacities(bitmap);
    for (int y = part.Top; y < part.Bottom; ++y) {
        const TRGB* row = colors[y];
        opacities.ForEachSeen(y, part.Left, part.Right, [&](int x) {
            // The upper 18 bits of the colour choose a word of the table and the lower 6 a bit in
            // it: colour 65 is bit 1 of word 1.
            uint32_t color = uint32_t(row[x].r) << 16 | uint32_t(row[x].g) << 8 | row[x].b;
            uint64_t bit = uint64_t(1) << (color & 63);
            // The bit must be tested before it is set, or no colour would ever count as new.
            count += (seen[color >> 6] & bit) == 0;
            seen[color >> 6] |= bit;
        });
        // A bilevel image can't have a third colour, so the remaining rows needn't be read.
        if (format == px1g && count == 2)
            break;
    }
    return count;
}

TDensityProfiles CalcDensityProfiles(const TPXBitmap& bitmap, const TRect& region,
                                     const TPercentEvent& onPercent) {
    TRect part = ClipToBitmap(region, bitmap);
    // The profiles have the size of the clipped region, and their first entries belong to its top
    // row and left column, not to those of the bitmap.
    TDensityProfiles profiles{std::vector<int>(size_t(part.Height())),
                              std::vector<int>(size_t(part.Width()))};
    TPercentReporter report(onPercent);
    TGrayRows grays(bitmap);
    for (int y = part.Top; y < part.Bottom; ++y) {
        const uint8_t* row = grays[y];
        for (int x = part.Left; x < part.Right; ++x) {
            // White is 255 in a grey row. Dividing makes it 1 for px1g, so that the sums count
            // pixels.
            int value = bitmap.PixelFormat() == px1g ? row[x] / 255 : row[x];
            profiles.Rows[size_t(y - part.Top)] += value;
            profiles.Columns[size_t(x - part.Left)] += value;
        }
        report.RegionRow(y, part);
    }
    return profiles;
}

}
