// Makes backdrops of one colour transparent.
#include <algorithm>
#include <array>
#include <climits>
#include <cmath>

#include "bitmap/mask/mask.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/rectangles.h"
#include "processing/analysis/statistics.h"
#include "processing/filters/noise.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "processing/rows/pixel_rows.h"
#include "processing/rows/row_conversion.h"
#include "processing/transparency/transparency.h"

namespace pixolan {

// The factors of each channel add up to zero, so every grey gives 0.5 in both. Pure blue reaches a
// `Cb` of 1. Brightness has no part in it, which lets a backdrop match in spite of uneven light.
TChroma CalcColorChroma(TRGB color) {
    return {-0.000661725490196 * color.r - 0.00129905882353 * color.g + 0.00196078431373 * color.b + 0.5,
            0.00196078431373 * color.r - 0.00164192156863 * color.g - 0.000318862745098 * color.b + 0.5};
}

namespace {

// A tolerance of 0.3 thus accepts distances up to 0.1. EstimateChromaTolerance multiplies by the
// same number, so both must keep using it.
constexpr double DistancesPerTolerance = 3;

inline double Distance(TChroma a, TChroma b) {
    const double cb = a.Cb - b.Cb, cr = a.Cr - b.Cr;
    return std::sqrt((cb * cb + cr * cr) / 2);
}

class TKeyTest {
public:
    explicit TKeyTest(const TChromaKey& key)
        : fChroma(CalcColorChroma(key.Color)), fReach(key.Tolerance / DistancesPerTolerance),
          fSaturation(key.Saturation) {
        constexpr int Variation = 10;
        // A key with a saturation of 20 or less counts as grey, and `Saturation` is then the
        // highest value that matches. For other keys it is the lowest.
        const int own = TRGBToHSV(key.Color).S;
        fIsGrayish = own <= 20;
        // A pale key colour, such as that of a sky, must match even if `Saturation` asks for more. Skin is
        // just as pale, but has the opposite hue.
        if (!fIsGrayish && own - Variation < fSaturation) {
            // With a key saturation of 35 and a demand for 40, the limit drops to 25. As this lets
            // in paler colours, the hue is now tested too.
            fSaturation = own - Variation;
            fHue = {fChroma.Cb - Gray, fChroma.Cr - Gray};
        }
    }

    bool operator()(TRGB color) const {
        const TChroma chroma = CalcColorChroma(color);
        // The sum is negative if the colour points away from the direction of the key by more than
        // a right angle. With `fHue` at zero it is 0 and rejects nothing. The negated comparison
        // makes a tolerance of NaN match no colour.
        if (!(Distance(chroma, fChroma) <= fReach) ||
            (chroma.Cb - Gray) * fHue.Cb + (chroma.Cr - Gray) * fHue.Cr < 0)
            return false;
        const int saturation = TRGBToHSV(color).S;
        return fIsGrayish ? saturation <= fSaturation : saturation >= fSaturation;
    }

private:
    static constexpr double Gray = 0.5; // in both channels

    TChroma fChroma;
    TChroma fHue{}; // the direction from grey that colours must share; zero: any
    double fReach;
    bool fIsGrayish;
    int fSaturation;
};

// Removes the light of the backdrop from the colours of things in front of it.
class THueReduction {
public:
    THueReduction(TRGB key, int kind) : fIsOn(kind > 0) {
        // Kinds 1 to 3 lower the exponent, which spreads the effect to hues further from the key.
        // Kinds 4 and 5 keep the exponent and raise the factor. Larger kinds count as 5.
        constexpr std::array<int, 6> exponents{0, 8, 4, 2, 2, 2}, factors{0, 1, 1, 1, 2, 3};
        const size_t row = size_t(std::clamp(kind, 0, 5));
        const int keyHue = TRGBToHSV(key).H;
        for (int hue = 0; hue < int(fShares.size()); ++hue) {
            // With a key hue of 120 and kind 3, a hue of 210 has a likeness of 0.5 and a share of
            // 0.25, so a saturation of 80 becomes 60. The table spares a power for every pixel.
            const double likeness = 1 - std::abs(hue - keyHue) / 180.0;
            if (likeness > 0)
                fShares[size_t(hue)] = std::pow(likeness, exponents[row]) * factors[row];
        }
    }

    // Hues opposite to that of the key stay unchanged.
    void Apply(TRGB& color) const {
        if (!fIsOn)
            return;
        THSV hsv = TRGBToHSV(color);
        const double share = fShares[size_t(hsv.H)];
        if (share == 0)
            return;
        hsv.S -= TruncCoordinate(share * hsv.S);
        color = HSVToTRGB(hsv);
    }

private:
    bool fIsOn;
    std::array<double, 360> fShares{}; // of the saturation to remove, by hue
};

constexpr TKFill NoiseRemoval{false, false, false, 6, 6};

}

// The result is the smallest tolerance that reaches the farthest colour found, so a single stray
// pixel can raise it. Without a mask, or with an empty one, the whole region counts. If no pixel
// is looked at, it is 0.
double EstimateChromaTolerance(const TPXBitmap& bitmap, const TPXMask* mask, const TRect& region, TRGB key) {
    const TRect area = ClipToBitmap(region, bitmap);
    const TChroma center = CalcColorChroma(key);
    const bool masked = mask && !mask->IsEmpty();
    double farthest = 0;
    TColorRows colors(bitmap);
    const TOpacities opacities(bitmap);
    for (int y = area.Top; y < area.Bottom; ++y) {
        const TRGB* row = colors[y];
        opacities.ForEachSeen(y, area.Left, area.Right, [&](int x) {
            // The top left pixel of the bitmap corresponds to the point `X1`, `Y1` of the mask.
            if (!masked || mask->IsPointInside(x + mask->X1, y + mask->Y1))
                farthest = std::max(farthest, Distance(CalcColorChroma(row[x]), center));
        });
    }
    return farthest * DistancesPerTolerance;
}

// Looks for the most even of nine cells, on the assumption that it shows the backdrop, and takes
// its average colour as the key.
TGuessedKey DetectChromaKeyColor(const TPXBitmap& bitmap, bool wantTolerance) {
    constexpr int samples = 225;
    TGuessedKey guessed{{}, 210};
    if (bitmap.IsEmpty())
        return guessed;
    // A picture that is too small for a grid is taken as a whole.
    TRect chosen = WholeBitmap(bitmap);
    // From three pixels on, each cell has at least one pixel, and so does the part taken from it.
    if (chosen.Width() < 3 || chosen.Height() < 3) {
        guessed.Color = CalcAverageColorSampled(bitmap, chosen, samples).Color;
    } else {
        struct TPlace {
            int First;
            int Size;
        };
        // Takes the middle two thirds of a cell. In the outer cells they lie a little further outwards.
        auto place = [](int index, int length) {
            // A length of 300 gives cells of 100, a size of 66 and a margin of 10. The parts then
            // begin at 10, 117 and 224.
            const int cell = length / 3, size = (cell * 66 + 50) / 100, margin = (cell * 10 + 50) / 100;
            const int offset = index == 0 ? margin : index == 1 ? (cell - size) / 2 : cell - margin - size;
            return TPlace{index * cell + offset, size};
        };
        int smallestSpread = INT_MAX;
        for (int row = 0; row < 3; ++row)
            for (int column = 0; column < 3; ++column) {
                const TPlace x = place(column, bitmap.Width()), y = place(row, bitmap.Height());
                const TRect area = Bounds(x.First, y.First, x.Size, y.Size);
                const TSampledColor sampled = CalcAverageColorSampled(bitmap, area, samples);
                // Among equally even cells the first one stays, counted by rows from the top left.
                // Its area is kept too, since the tolerance is estimated from the same pixels.
                if (sampled.HueSpread < smallestSpread) {
                    smallestSpread = sampled.HueSpread;
                    guessed.Color = sampled.Color;
                    chosen = area;
                }
            }
    }
    if (wantTolerance)
        guessed.Tolerance = EstimateChromaTolerance(bitmap, nullptr, chosen, guessed.Color);
    return guessed;
}

// Changes the colours as well as the alpha: matching pixels become white and transparent, while
// the others keep their alpha and may lose some of the key's hue. Formats other than px24RGB are
// left alone.
void ChromaKeyToAlpha(TPXBitmap& bitmap, const TChromaKey& key, const TPercentEvent& onPercent) {
    if (bitmap.IsEmpty() || bitmap.PixelFormat() != px24RGB)
        return;
    const TKeyTest isKey(key);
    const THueReduction hueReduction(key.Color, key.HueReduction);
    // Fetched once before the bands start, so that they share one channel and write separate rows
    // of it.
    TPXBitmap& alpha = *bitmap.AlphaChannel();
    RunInBands(bitmap.Width(), bitmap.Height(), [&](int band, int first, int end) {
        TPercentReporter report(onPercent);
        for (int y = first; y < end; ++y) {
            TRGB* row = bitmap.Row<TRGB>(y);
            uint8_t* out = alpha.Scanline(y);
            for (int x = 0; x < bitmap.Width(); ++x) {
                if (isKey(row[x])) {
                    row[x] = {255, 255, 255};
                    out[x] = 0;
                } else {
                    hueReduction.Apply(row[x]);
                }
            }
            // Only the first band reports, and its own last row stands for the end of the work.
            if (band == 0)
                report.BitmapRow(y, end);
        }
    });
    alpha.SetFull(false);
    // Noise goes first, so that the feathering follows the edges that remain.
    if (key.RemoveNoise)
        KFillBitmap(alpha, NoiseRemoval);
    if (key.FeatherEdges > 0)
        bitmap.FeatherAlphaEdges(key.FeatherEdges, false);
}

void ChromaKeyToMask(const TPXBitmap& bitmap, const TChromaKey& key, TPXMask& mask, int value, bool invert,
                     const TPercentEvent& onPercent) {
    if (bitmap.IsEmpty() || bitmap.PixelFormat() != px24RGB)
        return;
    const int width = bitmap.Width(), height = bitmap.Height();
    const TKeyTest isKey(key);
    TPXBitmap kept; // white where a pixel doesn't match the key
    AllocateBitmap(kept, width, height, px1g, 0);
    // Bands are split by rows, so no two threads set bits in the same byte.
    RunInBands(width, height, [&](int band, int first, int end) {
        TPercentReporter report(onPercent);
        for (int y = first; y < end; ++y) {
            const TRGB* row = bitmap.Row<TRGB>(y);
            uint8_t* out = kept.Scanline(y);
            for (int x = 0; x < width; ++x)
                if (!isKey(row[x]))
                    SetBufferBit(out, x, true);
            if (band == 0)
                report.BitmapRow(y, end);
        }
    });
    if (key.RemoveNoise)
        KFillBitmap(kept, NoiseRemoval);
    // A bit of 0 marks a match. Without `invert` the matching pixels get the value, with it all
    // the others. The rest of the mask isn't touched.
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            if (GetBufferBit(kept.Scanline(y), x) == invert)
                mask.SetPixel(x, y, value);
}

// Changes only the alpha of matching pixels, unlike ChromaKeyToAlpha, which also replaces their
// colours.
void RemoveChromaKeyInRect(TPXBitmap& bitmap, const TRect& region, bool inEllipse, const TChromaKey& key,
                           uint8_t alpha) {
    if (bitmap.IsEmpty() || bitmap.PixelFormat() != px24RGB)
        return;
    const TKeyTest isKey(key);
    const TRect area = ClipToBitmap(region, bitmap);
    // Maps the middle of a pixel to a range from -1 to 1: between 0 and 100, pixel 0 gives -0.99
    // and pixel 99 gives 0.99. The unclipped region is used, so an ellipse that extends beyond the
    // bitmap keeps its shape.
    auto fromCenter = [](int position, int first, int end) {
        return (position + 0.5 - first) / ((end - first) / 2.0) - 1;
    };
    auto isInside = [&](int x, int y) {
        const double dx = fromCenter(x, region.Left, region.Right),
                     dy = fromCenter(y, region.Top, region.Bottom);
        return !inEllipse || dx * dx + dy * dy <= 1;
    };
    TPXBitmap& channel = *bitmap.AlphaChannel();
    for (int y = area.Top; y < area.Bottom; ++y) {
        const TRGB* row = bitmap.Row<TRGB>(y);
        uint8_t* out = channel.Scanline(y);
        for (int x = area.Left; x < area.Right; ++x)
            if (isInside(x, y) && isKey(row[x]))
                out[x] = alpha;
    }
    const int feather = key.FeatherEdges;
    // The area grows by the depth of the feathering, so that the ramp can also run out into pixels
    // just outside the region.
    if (feather > 0)
        FeatherAlphaEdgesRect(bitmap, Inflated(region, feather), feather, false);
    channel.SetFull(false);
}

}
