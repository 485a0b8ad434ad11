// Fixed palettes, and conversion to a palette by patterns of dots.

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>
#include <numeric>
#include <vector>

#include "bitmap/neurquant.h"
#include "foundation/colors/color_spaces.h"
#include "processing/convert/color_reduction.h"
#include "processing/convert/nearest_colors.h"
#include "processing/rows/bands.h"
#include "processing/rows/pixel_rows.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

namespace {

// Evenly spread levels of each colour.
std::vector<TRGB> Halftones(int reds, int greens, int blues) {
    std::vector<TRGB> palette;
    auto level = [](int index, int count) { return uint8_t((index * 255 + (count - 1) / 2) / (count - 1)); };
    for (int r = 0; r < reds; ++r)
        for (int g = 0; g < greens; ++g)
            for (int b = 0; b < blues; ++b)
                palette.push_back(CreateTRGB(level(r, reds), level(g, greens), level(b, blues)));
    return palette;
}

std::vector<TRGB> Grays(int count) {
    std::vector<TRGB> palette;
    for (int i = 0; i < count; ++i) {
        auto gray = uint8_t(i * 255 / (count - 1));
        palette.push_back({gray, gray, gray});
    }
    return palette;
}

// The order in which the dots of a square appear as a tone gets darker.
class TDotPattern {
public:
    explicit TDotPattern(TPXDitherType type) {
        switch (type) {
        case pxdtOrdered4x4:
        case pxdtOrdered8x8:
        case pxdtOrdered16x16:
            fSide = 4 << (type - pxdtOrdered4x4);
            Scatter();
            break;
        case pxdtSpiral4x4:
        case pxdtDualSpiral4x4:
            fSide = 4;
            Grow(type == pxdtDualSpiral4x4);
            break;
        case pxdtSpiral8x8:
        case pxdtDualSpiral8x8:
            fSide = 8;
            Grow(type == pxdtDualSpiral8x8);
            break;
        default:
            fSide = 1;
            fOrder = {0};
        }
    }

    // -0.5 to 0.5
    double At(int x, int y) const {
        return (fOrder[size_t(y % fSide * fSide + x % fSide)] + 0.5) / (fSide * fSide) - 0.5;
    }

private:
    // Neighbours in the order lie far apart.
    void Scatter() {
        fOrder.assign(size_t(fSide) * size_t(fSide), 0);
        for (int y = 0; y < fSide; ++y)
            for (int x = 0; x < fSide; ++x)
                for (int bit = fSide / 2, weight = 1; bit > 0; bit /= 2, weight *= 4) {
                    int column = x & bit ? 1 : 0, row = y & bit ? 1 : 0;
                    fOrder[size_t(y * fSide + x)] += weight * (2 * (column ^ row) + row);
                }
    }
    // Dots grow from one centre, or from two that lie diagonally.
    void Grow(bool twoCentres) {
        std::vector<int> cells(size_t(fSide) * size_t(fSide));
        std::iota(cells.begin(), cells.end(), 0);
        auto distance = [&](int cell) {
            auto from = [&](double centre) {
                auto apart = [&](int place) {
                    double d = std::fabs(place - centre);
                    return std::min(d, fSide - d);
                };
                double x = apart(cell % fSide), y = apart(cell / fSide);
                return x * x + y * y;
            };
            return twoCentres ? std::min(from(fSide / 4.0 - 0.5), from(fSide * 3 / 4.0 - 0.5))
                              : from(fSide / 2.0 - 0.5);
        };
        std::stable_sort(cells.begin(), cells.end(), [&](int a, int b) { return distance(a) > distance(b); });
        fOrder.resize(cells.size());
        for (size_t i = 0; i < cells.size(); ++i)
            fOrder[size_t(cells[i])] = int(i);
    }

    int fSide;
    std::vector<int> fOrder;
};

void StoreIndex(uint8_t* row, int x, int index, bool bits) {
    if (bits)
        SetBufferBit(row, x, index != 0);
    else
        row[x] = uint8_t(index);
}

void ConvertByPattern(const TPXBitmap& source, TPXBitmap& target, std::span<const TRGB> palette,
                      TPXDitherType dither, const TPercentEvent& onPercent) {
    TDotPattern pattern(dither);
    // The distance of neighbouring levels in a palette that is spread evenly.
    double step = dither == pxdtSolid ? 0 : 255 / std::max(1.0, std::cbrt(double(palette.size())) - 1);
    bool bits = target.PixelFormat() == px1g;
    TNearestColors nearest(palette);
    TColorRows rows(source);
    TPercentReporter report(onPercent);
    for (int y = 0; y < source.Height(); ++y) {
        const TRGB* row = rows[y];
        uint8_t* out = target.Scanline(y);
        for (int x = 0; x < source.Width(); ++x)
            StoreIndex(out, x, nearest(OffsetTRGB(row[x], RoundToEven(pattern.At(x, y) * step))), bits);
        report.BitmapRow(y, source.Height());
    }
}

void ConvertByDiffusion(const TPXBitmap& source, TPXBitmap& target, std::span<const TRGB> palette,
                        const TPercentEvent& onPercent) {
    using TErrors = std::array<int, 3>;
    int width = source.Width();
    bool bits = target.PixelFormat() == px1g;
    TNearestColors nearest(palette);
    TColorRows rows(source);
    TPercentReporter report(onPercent);
    std::vector<TErrors> current(size_t(width) + 2), next(size_t(width) + 2); // in sixteenths
    for (int y = 0; y < source.Height(); ++y) {
        const TRGB* row = rows[y];
        uint8_t* out = target.Scanline(y);
        std::fill(next.begin(), next.end(), TErrors{});
        for (int x = 0; x < width; ++x) {
            size_t i = size_t(x) + 1;
            TErrors wanted{row[x].r + current[i][0] / 16, row[x].g + current[i][1] / 16,
                           row[x].b + current[i][2] / 16};
            int index = nearest(CreateTRGB(ClampByte(wanted[0]), ClampByte(wanted[1]), ClampByte(wanted[2])));
            StoreIndex(out, x, index, bits);
            TRGB entry = palette[size_t(index)];
            TErrors taken{entry.r, entry.g, entry.b};
            for (size_t c = 0; c < 3; ++c) {
                int error = std::clamp(wanted[c] - taken[c], -255, 255);
                current[i + 1][c] += error * 7;
                next[i - 1][c] += error * 3;
                next[i][c] += error * 5;
                next[i + 1][c] += error;
            }
        }
        std::swap(current, next);
        report.BitmapRow(y, source.Height());
    }
}

}

std::vector<TRGB> FixedPalette(TPXPaletteType type) {
    switch (type) {
    case pxptFixedBW:
        return Grays(2);
    case pxptFixedHalftone8:
        return Halftones(2, 2, 2);
    case pxptFixedHalftone27:
        return Halftones(3, 3, 3);
    case pxptFixedHalftone64:
        return Halftones(4, 4, 4);
    case pxptFixedHalftone125:
        return Halftones(5, 5, 5);
    case pxptFixedWebPalette:
        return Halftones(6, 6, 6);
    case pxptFixedHalftone252:
        return Halftones(6, 7, 6);
    case pxptFixedHalftone256:
        return Halftones(8, 8, 4);
    case pxptFixedGray4:
        return Grays(4);
    case pxptFixedGray16:
        return Grays(16);
    case pxptFixedGray256:
        return Grays(256);
    default:
        return {};
    }
}

bool ConvertWithPalette(const TPXBitmap& source, TPXBitmap& target, TPXPixelFormat format,
                        std::span<const TRGB> palette, TPXDitherType dither, const TPercentEvent& onPercent) {
    if (format == pxNull || format == px32f || format == pxCIELab)
        return false;
    if (source.IsEmpty())
        return true;
    if (!target.Allocate(source.Width(), source.Height(), format))
        throw std::bad_alloc();
    if (format != px8p && format != px1g) {
        target.CopyAndConvertFormat(source);
        return true;
    }
    std::vector<TRGB> colors(palette.begin(),
                             palette.begin() + ptrdiff_t(std::min<size_t>(palette.size(), 256)));
    if (format == px1g) {
        colors = Grays(2);
    } else if (colors.empty()) {
        colors.resize(256);
        colors.resize(size_t(std::clamp(TPXQuantizer(source, colors).FoundColors(), 1, 256)));
    }
    if (format == px8p) {
        target.SetPaletteUsed(int(colors.size()));
        target.SetPaletteEntries(colors);
    }
    if (dither == pxdtErrorDiffusion)
        ConvertByDiffusion(source, target, colors, onPercent);
    else
        ConvertByPattern(source, target, colors, dither, onPercent);
    return true;
}

}
