// Fixed palettes, and conversion to a palette by patterns of dots.

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>
#include <set>
#include <tuple>
#include <utility>
#include <vector>

#include "bitmap/neurquant.h"
#include "foundation/colors/color_spaces.h"
#include "processing/convert/bilevel.h"
#include "processing/convert/color_reduction.h"
#include "processing/convert/nearest_colors.h"
#include "processing/filters/hidden_colors.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "processing/rows/pixel_rows.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

namespace {

// Evenly spread levels of each colour.
std::vector<TRGB> Halftones(int reds, int greens, int blues) {
    std::vector<TRGB> palette;
    // Rounds, so 7 levels give 0, 43, 85, 128, 170, 213 and 255. The count must be at least 2.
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
            // Needs the three ordered types to have consecutive values, which turn 4 into 4, 8 and
            // 16.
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
            // At then returns 0 everywhere, so the remaining types take the closest entry without
            // a pattern.
            fSide = 1;
            fOrder = {0};
        }
    }

    // Returns -0.5 to 0.5.
    double At(int x, int y) const {
        // The half keeps the values centred on 0 and off the limits: 16 dots run from -0.46875 to
        // 0.46875.
        return (fOrder[size_t(y % fSide * fSide + x % fSide)] + 0.5) / (fSide * fSide) - 0.5;
    }

private:
    // Puts dots that follow each other far apart.
    void Scatter() {
        fOrder.assign(size_t(fSide) * size_t(fSide), 0);
        // Each coordinate bit adds a digit to base 4, and the lowest bit, in which direct
        // neighbours differ, adds the highest digit. With a side of 4, (0, 0) gets 0, (2, 2) gets
        // 1 and (1, 0) gets 8.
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
        // Distances wrap around the square's edges, so that dots continue into the next
        // repetition.
        auto distance = [&](int cell) {
            auto from = [&](double centre) {
                auto apart = [&](int place) {
                    double d = std::fabs(place - centre);
                    return std::min(d, fSide - d);
                };
                double x = apart(cell % fSide), y = apart(cell / fSide);
                return x * x + y * y;
            };
            // x and y share one coordinate, which puts centres on the diagonal: for a side of 4 at
            // 1.5, or at 0.5 and 2.5.
            return twoCentres ? std::min(from(fSide / 4.0 - 0.5), from(fSide * 3 / 4.0 - 0.5))
                              : from(fSide / 2.0 - 0.5);
        };
        // The farthest cells get the lowest places and darken first; those near a centre stay
        // light longest. The stable sort keeps cells at equal distance in row order, whatever
        // library is used.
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

bool IsGrayPalette(std::span<const TRGB> palette) {
    return std::all_of(palette.begin(), palette.end(), [](TRGB c) { return c.r == c.g && c.g == c.b; });
}

// The rows as a palette can show them: a grey palette is matched by brightness.
class TRowsForPalette {
public:
    // A filled fRow marks a grey palette. Grey rows then share this one buffer, so a pointer from
    // operator[] holds only until the next call.
    TRowsForPalette(const TPXBitmap& source, std::span<const TRGB> palette)
        : fColors(source), fGrays(source), fRow(IsGrayPalette(palette) ? size_t(source.Width()) : 0) {}

    const TRGB* operator[](int y) {
        if (fRow.empty())
            return fColors[y];
        const uint8_t* gray = fGrays[y];
        std::transform(gray, gray + fRow.size(), fRow.begin(), [](uint8_t g) { return TRGB{g, g, g}; });
        return fRow.data();
    }

private:
    TColorRows fColors;
    TGrayRows fGrays;
    std::vector<TRGB> fRow;
};

// The values that one channel has in a palette.
class TChannelLevels {
public:
    // The palette must not be empty: values outside its levels get the lowest or highest one on
    // both sides.
    TChannelLevels(std::span<const TRGB> palette, uint8_t TRGB::*channel) {
        std::set<uint8_t> levels;
        for (TRGB entry : palette)
            levels.insert(entry.*channel);
        fCount = levels.size();
        for (size_t value = 0; value < 256; ++value) {
            const auto above = levels.upper_bound(uint8_t(value));
            fAbove[value] = above == levels.end() ? *levels.rbegin() : *above;
            fBelow[value] = above == levels.begin() ? *above : *std::prev(above);
        }
    }

    size_t Count() const { return fCount; }
    // Returns one of the two levels around the value. `dot` is within -0.5 to 0.5.
    uint8_t Choose(uint8_t value, double dot) const {
        // The share of dots that get the upper level follows the value's place between the two.
        // For 100 between 85 and 170, 15 must exceed (0.5 - dot) * 85, which holds for 3 of the 16
        // dots of a 4 x 4 pattern. A value that is a level keeps it, as dot stays below 0.5.
        const int below = fBelow[value], above = fAbove[value];
        return uint8_t(value - below > (0.5 - dot) * (above - below) ? above : below);
    }

private:
    size_t fCount;
    std::array<uint8_t, 256> fBelow, fAbove;
};

// Returns for each entry how far all channels can move together before its closest neighbour is reached.
std::vector<double> NeighbourDistances(std::span<const TRGB> palette) {
    std::vector<double> distances;
    for (TRGB a : palette) {
        // Equal entries are skipped below, or duplicates would get a distance of 0. A single
        // colour gets 255.
        int closest = 3 * 255 * 255;
        for (TRGB b : palette)
            if (a != b)
                closest = std::min(closest, (a.r - b.r) * (a.r - b.r) + (a.g - b.g) * (a.g - b.g) +
                                                (a.b - b.b) * (a.b - b.b));
        // Moving three channels by d covers a distance of d * sqrt(3), hence the division: greys
        // 85 apart give 85.
        distances.push_back(std::sqrt(closest / 3.0));
    }
    return distances;
}

// Mixes only neighbouring entries. A colour that the palette has stays unchanged.
void ConvertByPattern(const TPXBitmap& source, TPXBitmap& target, std::span<const TRGB> palette,
                      TPXDitherType dither, const TPercentEvent& onPercent) {
    const TDotPattern pattern(dither);
    const TChannelLevels reds(palette, &TRGB::r), greens(palette, &TRGB::g), blues(palette, &TRGB::b);
    // Channels can be chosen separately only if each combination of levels is an entry, which is
    // judged by the product of the counts, as in 6 * 7 * 6 = 252. Greys fail that test, but their
    // equal channels choose the same level.
    const bool hasLevels =
        IsGrayPalette(palette) || reds.Count() * greens.Count() * blues.Count() == palette.size();
    const std::vector<double> distances = NeighbourDistances(palette);
    TNearestColors nearest(palette);
    auto entryFor = [&](TRGB c, double dot) {
        if (hasLevels)
            return nearest({blues.Choose(c.b, dot), greens.Choose(c.g, dot), reds.Choose(c.r, dot)});
        // The shift moves the colour by less than half the way from its closest entry to that
        // entry's neighbour, so a colour equal to an entry still finds it.
        return nearest(OffsetTRGB(c, int(dot * distances[size_t(nearest(c))])));
    };
    const bool bits = target.PixelFormat() == px1g;
    TRowsForPalette rows(source, palette);
    TPercentReporter report(onPercent);
    for (int y = 0; y < source.Height(); ++y) {
        const TRGB* row = rows[y];
        uint8_t* out = target.Scanline(y);
        for (int x = 0; x < source.Width(); ++x)
            StoreIndex(out, x, entryFor(row[x], pattern.At(x, y)), bits);
        report.BitmapRow(y, source.Height());
    }
}

// Goes through each row from left to right and passes a pixel's error on in the Floyd-Steinberg
// shares: 7 to the right, and 3, 5 and 1 to the row below. On black and white, a grey of 100
// becomes black and passes 700 sixteenths on; the next 100 then counts as 143 and becomes white.
void ConvertByDiffusion(const TPXBitmap& source, TPXBitmap& target, std::span<const TRGB> palette,
                        const TPercentEvent& onPercent) {
    using TErrors = std::array<int, 3>;
    int width = source.Width();
    bool bits = target.PixelFormat() == px1g;
    TNearestColors nearest(palette);
    TRowsForPalette rows(source, palette);
    TPercentReporter report(onPercent);
    // The extra element at each end takes the errors that leave the image, so the loop needs no
    // test at the borders. Errors are divided only when read, which rounds their sum once.
    std::vector<TErrors> current(size_t(width) + 2), next(size_t(width) + 2); // in sixteenths
    for (int y = 0; y < source.Height(); ++y) {
        const TRGB* row = rows[y];
        uint8_t* out = target.Scanline(y);
        // The swap below leaves the errors of an earlier row here.
        std::fill(next.begin(), next.end(), TErrors{});
        for (int x = 0; x < width; ++x) {
            size_t i = size_t(x) + 1;
            TErrors wanted{row[x].r + current[i][0] / 16, row[x].g + current[i][1] / 16,
                           row[x].b + current[i][2] / 16};
            // Only the lookup gets clamped values. The error is measured from the unclamped ones,
            // so that an excess still reaches the neighbours, but it is limited to 255 per pixel.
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

// Returns no entries for types without a fixed palette, which makes ConvertWithPalette find
// colours in the picture for px8p.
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
    if (source.BlackValue() != source.WhiteValue()) {
        TPXBitmap stretched(source);
        stretched.StretchValues();
        return ConvertWithPalette(stretched, target, format, palette, dither, onPercent);
    }
    if (format != px8p && format != px1g) {
        CopyInFormat(source, target, format);
        return true;
    }
    const auto visible = WithVisibleColors(source);
    AllocateBitmap(target, source.Width(), source.Height(), format);
    std::vector<TRGB> colors(palette.begin(),
                             palette.begin() + ptrdiff_t(std::min<size_t>(palette.size(), 256)));
    // px1g ignores the given palette, since StoreIndex needs black at 0 and white at 1.
    if (format == px1g) {
        colors = Grays(2);
    } else if (colors.empty()) {
        // Offers the quantizer 256 places and then cuts the list to the colours found. At least
        // one is kept, as TChannelLevels and the diffusion need an entry.
        colors.resize(256);
        colors.resize(size_t(std::clamp(TPXQuantizer(*CopyTo24Bit(*visible), colors).FoundColors(), 1, 256)));
    }
    if (format == px8p) {
        target.SetPaletteUsed(int(colors.size()));
        target.SetPaletteEntries(colors);
    }
    if (dither == pxdtErrorDiffusion)
        ConvertByDiffusion(*visible, target, colors, onPercent);
    else
        ConvertByPattern(*visible, target, colors, dither, onPercent);
    return true;
}

std::span<const TRGB> UsedEntries(const TPXBitmap& image) {
    return {image.PaletteBuffer(), size_t(std::clamp(image.PaletteUsed(), 1, 256))};
}

// Adds the colours of a piece that a px8p image lacks to its palette, in entries that none of its pixels
// uses. Returns false if there isn't room for all. The image then gets fewer colours, which represent them
// best, or none with `allOrNothing`.
static bool ExtendPalette(TPXBitmap& image, const TPXBitmap& piece, bool allOrNothing) {
    std::array<bool, 256> isTaken{}; // by pixels of the image, or for colours of the piece
    for (int y = 0; y < image.Height(); ++y)
        for (uint8_t index : std::span(image.Scanline(y), size_t(image.Width())))
            isTaken[index] = true;
    constexpr auto isLess = [](TRGB a, TRGB b) { return std::tie(a.r, a.g, a.b) < std::tie(b.r, b.g, b.b); };
    std::set<TRGB, decltype(isLess)> missing;
    const std::span<const TRGB> palette = UsedEntries(image);
    TNearestColors nearest(palette);
    TColorRows rows(piece);
    for (int y = 0; y < piece.Height(); ++y)
        for (TRGB color : std::span(rows[y], size_t(piece.Width()))) {
            // An entry of the same colour has distance 0 and wins, so testing the closest one
            // tells whether the colour exists.
            const auto index = size_t(nearest(color));
            if (palette[index] == color)
                isTaken[index] = true;
            else
                missing.insert(color);
        }
    if (missing.empty())
        return true;

    std::vector<TRGB> colors(missing.begin(), missing.end());
    std::vector<int> free; // beginning with those after the palette's end
    for (size_t i = 0; i < 256; ++i)
        if (const size_t index = (i + palette.size()) % 256; !isTaken[index])
            free.push_back(int(index));
    const bool hasRoom = colors.size() <= free.size();
    if (!hasRoom && (allOrNothing || free.empty()))
        return false;
    if (!hasRoom) {
        TPXBitmap all(int(colors.size()), 1, px24RGB);
        std::copy(colors.begin(), colors.end(), all.Row<TRGB>(0));
        // The quantizer gets at least two places even if one entry is free, and the clamp then
        // drops what doesn't fit.
        colors.resize(std::max<size_t>(free.size(), 2));
        colors.resize(size_t(std::clamp(TPXQuantizer(all, colors).FoundColors(), 0, int(free.size()))));
    }
    for (size_t i = 0; i < colors.size(); ++i) {
        image.SetPalette(free[i], colors[i]);
        image.SetPaletteUsed(std::max(image.PaletteUsed(), free[i] + 1));
    }
    return hasRoom;
}

static thread_local bool ArePalettesKept = false;

// Keeps the former value for the destructor, so that objects can be nested. They must end in
// reverse order, on the thread that made them.
TKeptPalettes::TKeptPalettes(bool areKept) : fWereKept(std::exchange(ArePalettesKept, areKept)) {}

TKeptPalettes::~TKeptPalettes() {
    ArePalettesKept = fWereKept;
}

// Gives the piece the pixel format of the image. With px8p the palettes become equal too, and the
// image may change: it gets new entries, or becomes px24RGB together with the piece if they don't
// fit and widening is allowed.
void MatchPixelFormat(TPXBitmap& piece, TPXBitmap& image, bool mayWidenImage) {
    mayWidenImage = mayWidenImage && !ArePalettesKept;
    // The level is fixed, as the piece's mean says nothing about the picture, and would turn a dark piece
    // white.
    if (image.PixelFormat() == px1g)
        ConvertToBilevelThreshold(piece, 128);
    if (image.PixelFormat() != px8p) {
        piece.SetPixelFormat(image.PixelFormat());
        return;
    }
    // Compares all 256 entries, used or not; if they agree, the piece's indexes already fit the
    // image.
    const std::span<const TRGB> entries(image.PaletteBuffer(), 256);
    if (piece.PixelFormat() == px8p && std::equal(entries.begin(), entries.end(), piece.PaletteBuffer()))
        return;
    // Where widening is allowed, a failed attempt adds nothing to the palette. Otherwise the image
    // has got substitutes, and the piece is matched to them below.
    if (!ExtendPalette(image, piece, mayWidenImage) && mayWidenImage) {
        image.SetPixelFormat(px24RGB);
        piece.SetPixelFormat(px24RGB);
        return;
    }
    auto indexes = NewBitmap(piece.Width(), piece.Height(), px8p);
    image.CopyPaletteTo(*indexes);
    // Made after ExtendPalette, as it has to see the new entries.
    TNearestColors nearest(UsedEntries(image));
    TColorRows rows(piece);
    for (int y = 0; y < piece.Height(); ++y)
        std::transform(rows[y], rows[y] + piece.Width(), indexes->Scanline(y),
                       [&](TRGB color) { return uint8_t(nearest(color)); });
    // Must come before TakePixels: an index has no room for alpha that is kept in the pixels.
    piece.SetAlphaLocation(iaAlphaChannel);
    piece.TakePixels(*indexes);
}

}
