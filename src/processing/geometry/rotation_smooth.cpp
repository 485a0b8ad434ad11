// Rotation that blends neighbours: the 4 or 16 nearest source pixels, or two in each of three shears.

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <functional>
#include <numbers>
#include <tuple>
#include <vector>

#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/geometry.h"
#include "processing/geometry/rotation.h"
#include "processing/geometry/turning.h"
#include "processing/geometry/weighed_pixels.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "processing/rows/lanes.h"

namespace pixolan {

namespace {

// Reads and writes opaque pictures of 24 bits.
class TOpaquePixels {
public:
    // Collects the row pointers once, so that reading a pixel needs no call to the bitmap. They
    // hold only as long as the source keeps its pixels.
    TOpaquePixels(const TPXBitmap& source, TRGB background, TPXBitmap& target, bool isRounded)
        : fBackground(background), fTarget(target), fIsRounded(isRounded), fWidth(source.Width()),
          fHeight(source.Height()) {
        for (int y = 0; y < fHeight; ++y)
            fRows.push_back(source.Row<TRGB>(y));
    }

    // Returns the background for places outside the picture.
    TLanes At(int x, int y) const {
        // This test costs time for each neighbour, so the callers use At near the borders and
        // Inside elsewhere.
        const bool isInside = x >= 0 && y >= 0 && x < fWidth && y < fHeight;
        const TRGB color = isInside ? fRows[size_t(y)][x] : fBackground;
        return TLanes{float(color.b), float(color.g), float(color.r), 0};
    }
    // Reads a pixel that is followed by another one.
    TLanes Inside(int x, int y) const { return FourBytes(&fRows[size_t(y)][x].b); }

    void PutBackground(int y, int first, int end) const {
        std::fill(fTarget.Row<TRGB>(y) + first, fTarget.Row<TRGB>(y) + end, fBackground);
    }
    // Returns a function that writes the pixels of a row.
    auto Writer(int y) const {
        return [row = fTarget.Row<TRGB>(y), isRounded = fIsRounded](int x, TLanes color) {
            // Only this branch needs a clamp, as cubic weights can carry a blend below 0 or above
            // 255.
            if (isRounded)
                for (int c = 0; c < 3; ++c)
                    color[c] = float(std::clamp(RoundToEven(color[c]), 0, 255));
            else
                color += 5e-4f; // blended bytes may lie a little below whole numbers before they are cut
            const uint32_t bytes = CutToBytes(color);
            // Copies the three colour bytes and leaves out the fourth lane, which holds nothing of
            // this pixel.
            std::memcpy(static_cast<void*>(row + x), &bytes, 3);
        };
    }

private:
    std::vector<const TRGB*> fRows;
    TRGB fBackground;
    TPXBitmap& fTarget;
    bool fIsRounded; // else fractions are cut off
    int fWidth, fHeight;
};

// ---- The nearest pixels ----

// The places of a row's target pixels on the source.
struct TPath {
    double X, Y;         // of target column 0
    double StepX, StepY; // to the next column

    // Multiplies instead of adding up steps. So errors don't grow along the row, and a tile can
    // begin at any column.
    double XAt(int column) const { return X + column * StepX; }
    double YAt(int column) const { return Y + column * StepY; }
    // The lower limits belong to the area and the upper ones don't, as with pixel indices.
    bool Inside(int column, double margin, double width, double height) const {
        double x = XAt(column), y = YAt(column);
        return x >= margin && y >= margin && x < width - margin && y < height - margin;
    }
    // Returns the columns from `first` to `end` - 1 that lie in the source's rectangle without a margin. They
    // are one run, as the path is a straight line.
    std::pair<int, int> Run(int columns, double margin, double width, double height) const {
        // Starts with all columns. Each cut then keeps those for which one coordinate lies between
        // its limits, so both cuts together leave the rectangle.
        double low = 0, high = columns;
        auto cut = [&](double start, double step, double length) {
            double from = margin - start, to = length - margin - start;
            // The path runs along this side and would give a division by almost zero. The
            // coordinate is the same for all columns, so either all of them stay or none does.
            if (std::fabs(step) < 1e-12) {
                if (from > 0 || to <= 0)
                    high = -1;
                return;
            }
            // A negative step meets the far limit first, hence the minimum and the maximum. With a
            // start of -10, a step of 0.5 and a length of 100, the limits are columns 20 and 220.
            double a = from / step, b = to / step;
            low = std::max(low, std::min(a, b));
            high = std::min(high, std::max(a, b));
        };
        cut(X, StepX, width);
        cut(Y, StepY, height);
        if (high <= low)
            return {0, 0};
        // The division may be off by a rounding error. So the run is taken a little too wide and
        // then trimmed with Inside, which decides by the very places that are drawn later.
        int first = int(std::floor(low)), end = std::min(columns, int(std::ceil(high)) + 1);
        while (first < end && !Inside(first, margin, width, height))
            ++first;
        while (end > first && !Inside(end - 1, margin, width, height))
            --end;
        return {first, end};
    }
};

// Returns the weights of four neighbours for a place between the second and the third.
std::array<float, 4> CubicWeights(double t) {
    // For t = 0.5 the weights are -0.09375, 0.59375, 0.59375 and -0.09375. They add up to 1, so
    // even areas keep their colour. For t = 0 only the second one is left.
    constexpr double a = -0.75; // lower numbers draw halos around letters, higher ones blur
    const auto near = [](double distance) {
        return ((a + 2) * distance - (a + 3)) * distance * distance + 1;
    };
    return {float(a * t * (1 - t) * (1 - t)), float(near(t)), float(near(1 - t)), float(a * t * t * (1 - t))};
}

// A conversion to int cuts towards zero, which is wrong for places left of the picture or above
// it: -0.3 would become 0. The comparison takes off one more and gives -1, while -2.0 stays -2.
int Floor(double value) {
    const int whole = int(value);
    return whole - (value < whole);
}

// `at` reads a pixel of the source.
template <typename TRead>
auto Bilinear(double x, double y, const TRead& at) {
    // A place of (2.25, 3.5) lies between columns 2 and 3 and rows 3 and 4, with `right` 0.25 and
    // `down` 0.5. All four neighbours are read even if a fraction is 0, so `at` must be able to
    // answer for them.
    const int column = Floor(x), row = Floor(y);
    const float right = float(x - column), down = float(y - row);
    const auto a = at(column, row), b = at(column + 1, row);
    const auto c = at(column, row + 1), d = at(column + 1, row + 1);
    // Only needs sums, differences and products with a float, so it works for plain lanes and for
    // weighed pixels.
    const auto top = a + (b - a) * right, bottom = c + (d - c) * right;
    return top + (bottom - top) * down;
}

template <typename TRead>
auto Bicubic(double x, double y, const TRead& at) {
    // Reads the columns from one before the place to two behind it, and the rows likewise.
    const int column = Floor(x), row = Floor(y);
    const std::array<float, 4> across = CubicWeights(x - column), down = CubicWeights(y - row);
    decltype(at(0, 0)) sum{};
    for (int j = 0; j < 4; ++j) {
        // Blends each of the four rows first and then the four results. That takes 20 products
        // instead of the 32 that separate weights for 16 pixels would need.
        decltype(sum) line{};
        for (int i = 0; i < 4; ++i)
            line = line + at(column - 1 + i, row - 1 + j) * across[size_t(i)];
        sum = sum + line * down[size_t(j)];
    }
    return sum;
}

// Interpolates bilinearly for the columns `first` to `end` - 1 of a row. Their path must keep away from the
// source's borders.
void BlendOpaqueBytes(const uint8_t* const* rows, const TPath& path, int first, int end, uint8_t* target) {
    // Between 2^23 and 2^24 neighbouring floats are 1 apart. Adding this number rounds to a whole
    // one, and subtracting it gives that back: 100.6 becomes 101. The compiler must not cancel the
    // two, so this can't be built with options that reorder float arithmetic.
    constexpr float toEven = 3 << 22; // floats of this size have no fractions
    for (int x = first; x < end; ++x) {
        const double fromX = path.XAt(x), fromY = path.YAt(x);
        // Cutting is enough in place of Floor, because the places in the inner run aren't
        // negative.
        const int column = int(fromX), row = int(fromY);
        const float right = float(fromX - column), down = float(fromY - row);
        const uint8_t *upper = rows[row] + int64_t(column) * 3, *lower = rows[row + 1] + int64_t(column) * 3;
        // The right neighbours are loaded with a fourth byte too, so the pixel at column + 2 has
        // to exist.
        const TLanes a = FourBytes(upper), b = FourBytes(upper + 3);
        const TLanes c = FourBytes(lower), d = FourBytes(lower + 3);
        const TLanes top = a + (b - a) * right, bottom = c + (d - c) * right;
        const uint32_t bytes = CutToBytes(top + (bottom - top) * down + toEven - toEven);
        std::memcpy(target + int64_t(x) * 3, &bytes, 3);
    }
}

// The parts of a target row: within the reach, something of the source shows, and in the inner run no
// neighbour is missing.
struct TTurnedRow {
    TPath Path;
    int ReachFirst, InnerFirst, InnerEnd, ReachEnd;

    TTurnedRow(const TPath& path, TSize source, int columns, bool isCubic) : Path(path) {
        const int w = source.Width, h = source.Height;
        // Cubic blends reach two pixels ahead, so a place at -2 still touches column 0. Further
        // out there is nothing but background.
        std::tie(ReachFirst, ReachEnd) = path.Run(columns, -2, w, h);
        // Leaves enough room for the unchecked reads. Bilinear blends need one more row below,
        // cubic ones need one above and two below. On the right some columns more are kept free,
        // because pixels are loaded with four bytes.
        std::tie(InnerFirst, InnerEnd) = path.Run(columns, isCubic ? 1 : 0, w - 5, h - 1);
        // Narrow pictures may have no inner run, and Run returns zeros then. Moving it to the end
        // of the reach keeps the limits in ascending order, and the checked loop draws the whole
        // reach.
        if (InnerFirst >= InnerEnd)
            InnerFirst = InnerEnd = ReachEnd;
    }
};

// Draws the columns `first` to `end` - 1 of row `y`.
template <typename TPixels>
void DrawBlended(const TPixels& pixels, const TTurnedRow& row, int y, int first, int end, bool isCubic) {
    // Cuts the limits of the row to this tile. As their order stays, the five parts below cover
    // each column of the tile exactly once.
    const auto column = [=](int x) { return std::clamp(x, first, end); };
    const int reachFirst = column(row.ReachFirst), reachEnd = column(row.ReachEnd);
    const int innerFirst = column(row.InnerFirst), innerEnd = column(row.InnerEnd);
    const auto put = pixels.Writer(y);
    const auto blend = [&](int from, int to, const auto& read) {
        for (int x = from; x < to; ++x) {
            const double fromX = row.Path.XAt(x), fromY = row.Path.YAt(x);
            put(x, isCubic ? Bicubic(fromX, fromY, read) : Bilinear(fromX, fromY, read));
        }
    };
    const auto at = [&](int fromX, int fromY) { return pixels.At(fromX, fromY); };
    const auto blendInner = [&] {
        // The faster routine is chosen only if the pixel class offers it. For classes without
        // HasOpaqueBytes this branch isn't even compiled.
        if constexpr (requires { pixels.HasOpaqueBytes(); })
            if (!isCubic && pixels.HasOpaqueBytes())
                return BlendOpaqueBytes(pixels.Rows(), row.Path, innerFirst, innerEnd,
                                        pixels.OpaqueRow(y, innerFirst, innerEnd));
        // No place in this run has a neighbour outside the source, so the test in At can be left
        // out.
        blend(innerFirst, innerEnd, [&](int fromX, int fromY) { return pixels.Inside(fromX, fromY); });
    };
    pixels.PutBackground(y, first, reachFirst);
    blend(reachFirst, innerFirst, at);
    blendInner();
    blend(innerEnd, reachEnd, at);
    pixels.PutBackground(y, reachEnd, end);
}

template <typename TPixels>
void DrawBlended(const TPixels& pixels, TSize source, TSize target, double angle, bool isCubic,
                 const TPercentEvent& onPercent) {
    const double radians = angle * std::numbers::pi / 180;
    const double c = std::cos(radians), s = std::sin(radians);
    // The middle of the target is mapped onto the middle of the source, both measured between
    // pixel centres.
    const double targetX = (target.Width - 1) / 2.0, targetY = (target.Height - 1) / 2.0;
    const double middleX = (source.Width - 1) / 2.0, middleY = (source.Height - 1) / 2.0;
    // Drawing by tiles keeps the source in the processor's cache: a long target row crosses so many source
    // rows that the next one would find none of them there.
    constexpr int tileWidth = 256, tileHeight = 32;
    // Each band writes rows of its own and only reads the source, so the bands need no locks.
    const int bands = GetImageProcThreadCount(target.Width, target.Height);
    RunRowsInBands(0, target.Height, bands, [&](int band, int first, int end) {
        TPercentReporter report(onPercent);
        for (int top = first; top < end; top += tileHeight) {
            std::vector<TTurnedRow> rows;
            for (int y = top; y < std::min(top + tileHeight, end); ++y)
                rows.emplace_back(TPath{-targetX * c + middleX - (y - targetY) * s,
                                        -targetX * s + middleY + (y - targetY) * c, c, s},
                                  source, target.Width, isCubic);
            // The paths of up to 32 rows are computed once and used for all tiles from left to
            // right.
            for (int left = 0; left < target.Width; left += tileWidth)
                for (size_t i = 0; i < rows.size(); ++i)
                    DrawBlended(pixels, rows[i], top + int(i), left, std::min(left + tileWidth, target.Width),
                                isCubic);
            if (band == 0)
                report.RegionRow(top + int(rows.size()) - 1, {0, first, 0, end});
        }
    });
}

// ---- Three shears ----

// A shift by whole pixels and a part of one, in units of 1/4096.
struct TShift {
    int Whole;
    int Part;

    // Part is computed from Whole, which therefore has to be declared first. The offsets in this
    // file aren't negative, so Part lies between 0 and 4095: 2.25 gives 2 and 1024.
    explicit TShift(double offset) : Whole(int(offset)), Part(int((offset - Whole) * 4096)) {}

    // Keeps fractions, as weighed pixels are rounded only when they are written.
    TWeighedPixel Blend(const TWeighedPixel& previous, const TWeighedPixel& current) const {
        return (previous * float(Part) + current * float(4096 - Part)) * (1.0f / 4096);
    }
    // Rounds bytes after each shear.
    TLanes Blend(TLanes previous, TLanes current) const {
        using TIntegers [[gnu::vector_size(16)]] = int32_t;
        // The 2048 is half a unit, so the conversion to integers, which cuts, rounds to the
        // nearest whole number. A Part of 1024 with 100 before 200 gives 175.5 before the cut, and
        // 175 after it.
        const TLanes sum = previous * float(Part) + current * float(4096 - Part) + 2048;
        return __builtin_convertvector(__builtin_convertvector(sum * (1.0f / 4096), TIntegers), TLanes);
    }
};

// Shears along the rows, along the columns, and along the rows again. This works for angles up to 45 degrees.
class TShears {
public:
    // Only computes sizes. An angle of 0 counts as negative here, which doesn't matter because
    // both factors are 0 then.
    TShears(TSize source, double angle) : fSource(source), fIsPositive(angle > 0) {
        const double radians = angle * std::numbers::pi / 180;
        fAcross = std::fabs(std::sin(radians / 2) / std::cos(radians / 2));
        fDown = std::fabs(std::sin(radians));
        // One column more than the furthest shift needs, for the pixel that a part of a shift
        // spills into.
        fWidth = RoundToEven(source.Height * fAcross + source.Width + 1);
        // The second shear leaves empty corners above and below. This many rows are cut off at
        // either end, and fLeftLead does the same for columns in the last shear. At 30 degrees a
        // picture of 100 by 50 is 114 wide at first; the leads are 7 and 14, and the final size is
        // 112 by 94.
        fTopLead = RoundToEven((fWidth - source.Width) * fDown);
        const int height = RoundToEven(fWidth * fDown + source.Height + 1);
        fLeftLead = RoundToEven((height - source.Height - fTopLead) * fAcross);
        fSize.Height = height - 2 * fTopLead;
        fSize.Width = RoundToEven(fSize.Height * fAcross + fWidth + 1 - 2 * fLeftLead);
    }

    TSize Size() const { return fSize; }

    template <typename TPixels>
    void Draw(const TPixels& pixels, const TPercentEvent& onPercent) const {
        const int w = fSource.Width, h = fSource.Height;
        // The place (-1, -1) lies outside any picture, so At returns the background in the form
        // that Blend takes.
        const auto background = pixels.At(-1, -1);
        const std::vector<TShift> ofRows = ShiftsOfRows(), ofColumns = ShiftsOfColumns();

        // Computes a pixel of the first shear when it is asked for. This does without a buffer for
        // the whole sheared picture, at the price of computing many pixels twice, once as the
        // current row and once as the previous one.
        const auto shearedOnce = [&](int x, int y) {
            const TShift shift = ofRows[size_t(y)];
            const int column = x - shift.Whole;
            // The last column is left to At, because Inside loads a byte of the following pixel.
            if (column > 0 && column < w - 1)
                return shift.Blend(pixels.Inside(column - 1, y), pixels.Inside(column, y));
            // Column w lies just behind the row. It shows the rest of the last pixel if the shift
            // has a part, and background if not.
            if (column < 0 || column > w || (column == w && shift.Part == 0))
                return background;
            return shift.Blend(pixels.At(column - 1, y), pixels.At(column, y));
        };
        TPercentReporter report(onPercent);
        const int bands = GetImageProcThreadCount(fSize.Width, fSize.Height);
        RunRowsInBands(0, fSize.Height, bands, [&](int band, int first, int end) {
            // One row is all that the last shear needs, so each band keeps a single buffer and
            // fills it anew for each target row.
            auto shearedTwice = std::vector(size_t(fWidth), background);
            for (int y = first; y < end; ++y) {
                for (int x = 0; x < fWidth; ++x) {
                    const TShift shift = ofColumns[size_t(x)];
                    // Looks back from the target: a column that is shifted by 20 with a lead of 7
                    // takes row 15 from row 2.
                    const int row = y - shift.Whole + fTopLead;
                    // Row h has no pixel of its own, but the last row of the picture still spills
                    // into it.
                    const bool hasPrevious = row > 0 && row <= h && y > 0, hasCurrent = row >= 0 && row < h;
                    shearedTwice[size_t(x)] = shift.Blend(hasPrevious ? shearedOnce(x, row - 1) : background,
                                                          hasCurrent ? shearedOnce(x, row) : background);
                }
                const TShift shift((fIsPositive ? y : fSize.Height - y) * fAcross);
                // The column is negative where the row begins in the part that is cut off on the
                // left.
                PutShifted(pixels, shearedTwice, y, shift, shift.Whole - fLeftLead);
                if (band == 0)
                    report.BitmapRow(y - first, end - first);
            }
        });
    }

    // Returns the sums of the rows if only whole pixels are moved. The last shear doesn't change them.
    std::vector<int> RowSums(const TPXBitmap& gray) const {
        const std::vector<TShift> ofRows = ShiftsOfRows(), ofColumns = ShiftsOfColumns();
        const int bands = GetImageProcThreadCount(fSource.Width, fSource.Height);
        // Each band adds to its own sums, since rows of different bands can end up in the same
        // target row.
        std::vector sums(size_t(bands), std::vector<int>(size_t(fSize.Height)));
        RunRowsInBands(0, fSource.Height, bands, [&](int band, int first, int end) {
            std::vector<int>& ofBand = sums[size_t(band)];
            for (int y = first; y < end; ++y) {
                const uint8_t* row = gray.Scanline(y);
                // The first shear moves column x of this row to x + Whole. Starting the shifts
                // there saves adding it for each pixel, and fWidth has room for the furthest row.
                const TShift* shifts = &ofColumns[size_t(ofRows[size_t(y)].Whole)];
                for (int x = 0; x < fSource.Width; ++x)
                    if (const int to = y + shifts[x].Whole - fTopLead; to >= 0 && to < fSize.Height)
                        ofBand[size_t(to)] += row[x];
            }
        });
        // The sums of the other bands are added to those of the first one, after all bands are
        // done.
        for (size_t band = 1; band < sums.size(); ++band)
            std::transform(sums[0].begin(), sums[0].end(), sums[band].begin(), sums[0].begin(), std::plus());
        return std::move(sums[0]);
    }

private:
    // Counts from the bottom for negative angles, so that no offset is below 0. TShift relies on
    // that when it cuts.
    std::vector<TShift> ShiftsOfRows() const {
        std::vector<TShift> shifts;
        for (int y = 0; y < fSource.Height; ++y)
            shifts.emplace_back((fIsPositive ? y : fSource.Height - y) * fAcross);
        return shifts;
    }
    std::vector<TShift> ShiftsOfColumns() const { // after the first shear
        std::vector<TShift> shifts;
        for (int x = 0; x < fWidth; ++x)
            shifts.emplace_back((fIsPositive ? fWidth - x : x) * fDown);
        return shifts;
    }

    // Writes a row that begins at `column` of the target. What falls outside is lost.
    template <typename TPixels, typename TPixel>
    void PutShifted(const TPixels& pixels, const std::vector<TPixel>& row, int y, TShift shift,
                    int column) const {
        const auto background = pixels.At(-1, -1);
        const auto put = pixels.Writer(y);
        // Both limits are kept inside the target, and `end` isn't below `first` even if the row
        // lies outside altogether. Then only background is written.
        const int first = std::clamp(column, 0, fSize.Width);
        const int end = std::clamp(column + fWidth, first, fSize.Width);
        pixels.PutBackground(y, 0, first);
        for (int x = first; x < end; ++x)
            put(x,
                shift.Blend(x > first ? row[size_t(x - column - 1)] : background, row[size_t(x - column)]));
        pixels.PutBackground(y, end, fSize.Width);
        // The last pixel spills by Part into the one behind the row. This has to follow the
        // background above, which would otherwise cover it. If the row's end was cut off, there is
        // nothing to add.
        if (shift.Part > 0 && column + fWidth == end && end < fSize.Width)
            put(end, shift.Blend(end > first ? row.back() : background, background));
    }

    TSize fSource, fSize;
    bool fIsPositive;
    // These are the shifts from one row to the next in the first and last shear, and from one
    // column to the next in the second.
    double fAcross, fDown;
    int fWidth; // after the first shear
    int fTopLead, fLeftLead;
};

// Shears work up to 45 degrees. So this calls `turn` for the quarter turns, and returns the remaining angle
// in whole thousandths.
template <typename TTurn>
double TakeQuarters(double angle, const TTurn& turn) {
    // Cutting and fmod keep the sign, so negative angles turn the other way.
    angle = std::fmod(std::trunc(angle * 1000), 360000) / 1000;
    // An angle of 359 takes four turns, through 269, 179 and 89 to -1. Exactly 45 degrees take
    // none.
    for (; std::fabs(angle) > 45; angle -= std::copysign(90, angle))
        turn(angle > 0 ? TQuarter::CounterClockwise : TQuarter::Clockwise);
    return angle;
}

}

void RotateSmoothly(TPXBitmap& bitmap, double angle, TPXAntialiasMode mode, TUncovered uncovered,
                    const TPercentEvent& onPercent) {
    // The same bitmap is source and target below. That works because the turned picture is drawn
    // into another bitmap before the target takes its pixels.
    const auto alpha = bitmap.FittedAlphaChannel();
    RotateSmoothly(bitmap, alpha.get(), bitmap, angle, mode, uncovered, onPercent);
}

void RotateSmoothly(const TPXBitmap& source, const TPXBitmap* alpha, TPXBitmap& target, double angle,
                    TPXAntialiasMode mode, TUncovered uncovered, const TPercentEvent& onPercent) {
    if (source.IsEmpty() || !std::isfinite(angle))
        return;
    const TPXBitmap* colors = &source;
    std::unique_ptr<TPXBitmap> quarter, quarterAlpha;
    // The other modes look up places for any angle directly and need no quarter turns.
    if (mode == pxrFast)
        angle = TakeQuarters(angle, [&](TQuarter direction) {
            // The assignment frees the bitmap of the turn before, to which `colors` still points.
            // So `colors` has to be set again before it is next used.
            quarter = TurnedQuarter(*colors, direction);
            quarter->SetAlphaLocation(source.AlphaLocation());
            colors = quarter.get();
            if (alpha) {
                // The alpha makes the same turns as the colours, as both are read at the same
                // places later.
                quarterAlpha = TurnedQuarter(*alpha, direction);
                alpha = quarterAlpha.get();
            }
        });
    // If quarter turns were enough, the angle is 0 now. DrawBlended then draws the picture without
    // a shear.
    const bool isSheared = mode == pxrFast && angle != 0;

    const TSize size{colors->Width(), colors->Height()};
    const TDPoint middle{(size.Width - 1) / 2.0, (size.Height - 1) / 2.0};
    // Gets 0 if there is no shear, so it never sees an angle above 45 degrees. Its size is not
    // used then.
    const TShears shears(size, isSheared ? angle : 0);
    const TSize turnedSize =
        isSheared ? shears.Size() : CalcRotatedSizeInt(size.Width, size.Height, middle, angle);
    // Takes any pixel class, so the opaque path and MixInOnePass share the same drawing code.
    const auto draw = [&](const auto& pixels) {
        if (isSheared)
            shears.Draw(pixels, onPercent);
        else
            DrawBlended(pixels, size, turnedSize, angle, mode == pxrBicubic, onPercent);
    };
    // With a background that isn't fully opaque, the corners need an alpha even if the source has
    // none.
    const bool isOpaque = !alpha && uncovered.Alpha == 255;
    if (isOpaque && source.PixelFormat() == px24RGB) {
        const auto turned = NewBitmap(turnedSize.Width, turnedSize.Height, px24RGB);
        draw(TOpaquePixels(*colors, ColorToTRGB(uncovered.Color), *turned, mode == pxrBicubic));
        // Happens only after drawing, since the target may be the source itself.
        target.TakePixels(*turned);
    } else {
        MixInOnePass(*colors, alpha, target, turnedSize, uncovered, draw);
    }
}

std::vector<int> TurnedRowSums(const TPXBitmap& gray, double angle) {
    const TPXBitmap* page = &gray;
    std::unique_ptr<TPXBitmap> quarter;
    angle = TakeQuarters(angle, [&](TQuarter direction) {
        // The old page is read before its bitmap is replaced, and `page` then moves on to the new
        // one.
        quarter = TurnedQuarter(*page, direction);
        page = quarter.get();
    });
    std::vector<int> sums = TShears({page->Width(), page->Height()}, angle).RowSums(*page);
    // TShears always adds a spare row: a page of 100 rows gives 101 sums at 0 degrees. The last
    // one is empty and is dropped.
    if (angle == 0)
        sums.resize(size_t(page->Height())); // an upright page has no border
    return sums;
}

}
