// Reduces the colours to a few levels of each channel. Every combination of levels, a cell, has a sheet of
// strokes: their direction follows its hue, their spread its saturation, and their density its darkness. A
// pixel is a mix of the sheets of the 27 cells around its colour.
#include "processing/effects/pencil_sketch.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <set>

#include "foundation/colors/color_spaces.h"
#include "processing/effects/pencil_strokes.h"
#include "processing/rows/row_passes.h"
#include "processing/rows/scratch.h"

namespace pixolan {

namespace {

// The levels of blue, green and red. -1 and the number of levels are neighbours of the levels that colours
// have.
using TCell = std::array<int, 3>;
using TBytes3 = std::array<uint8_t, 3>;

int NearestLevel(int value, int levels) {
    return RoundToEven(value * (levels - 1) / 255.0);
}

std::vector<TBytes3> DistinctColors(const TPXBitmap& bitmap) {
    constexpr int64_t fewPixels = 1 << 16; // sorting them is faster than clearing a table of all colours
    std::vector<TBytes3> colors;
    if (int64_t(bitmap.Width()) * bitmap.Height() <= fewPixels) {
        for (int y = 0; y < bitmap.Height(); ++y)
            std::ranges::copy(PixelsOf<TBytes3>(bitmap, y), std::back_inserter(colors));
        std::ranges::sort(colors);
        const auto repeated = std::ranges::unique(colors);
        colors.erase(repeated.begin(), repeated.end());
        return colors;
    }
    std::vector<bool> isPresent(1 << 24);
    for (int y = 0; y < bitmap.Height(); ++y)
        for (const TBytes3& color : PixelsOf<TBytes3>(bitmap, y))
            if (auto present = isPresent[size_t(color[0] << 16 | color[1] << 8 | color[2])]; !present) {
                present = true;
                colors.push_back(color);
            }
    return colors;
}

// Returns the cells that the colours need. Stops as soon as there are more than `most`.
std::set<TCell> RequiredCells(const std::vector<TBytes3>& colors, int levels, int64_t most) {
    std::set<TCell> cells;
    std::vector<bool> isDone(size_t(levels * levels * levels));
    for (const TBytes3& color : colors) {
        const TCell own{NearestLevel(color[0], levels), NearestLevel(color[1], levels),
                        NearestLevel(color[2], levels)};
        auto done = isDone[size_t((own[0] * levels + own[1]) * levels + own[2])];
        if (done)
            continue;
        done = true;
        for (int i = 0; i < 27; ++i)
            cells.insert({own[0] + i / 9 - 1, own[1] + i / 3 % 3 - 1, own[2] + i % 3 - 1});
        if (int64_t(cells.size()) > most)
            break;
    }
    return cells;
}

// The sums of the three channels, and the sum of all their squares.
struct TWindowSums {
    std::array<int64_t, 4> Sums{};

    void Add(const TBytes3& c, int sign) {
        Sums = {Sums[0] + sign * c[0], Sums[1] + sign * c[1], Sums[2] + sign * c[2],
                Sums[3] + sign * (c[0] * c[0] + c[1] * c[1] + c[2] * c[2])};
    }
    void Add(const TWindowSums& other, int sign) {
        for (size_t i = 0; i < 4; ++i)
            Sums[i] += sign * other.Sums[i];
    }
    float Deviation(double count) const {
        double variance = double(Sums[3]) / count;
        for (size_t c = 0; c < 3; ++c)
            variance -= double(Sums[c]) / count * (double(Sums[c]) / count);
        return count > 0 && variance > 0 ? float(std::sqrt(variance)) : 0;
    }
};

// The columns or rows from First to End - 1. The window moves only forwards.
struct TSlidingWindow {
    int First = 0, End = 0;

    // Moves the window to its place around `position`. Calls `change(index, sign)` for each line that enters
    // or leaves it.
    template <typename Change>
    void MoveTo(int position, int side, int length, Change change) {
        const int first = std::min(std::max(RoundToEven(position - side / 2.0), 0) + 1, length);
        const int end = std::clamp(RoundToEven(position + side / 2.0) + 1, first, length);
        for (; First < std::min(first, End); ++First)
            change(First, -1);
        First = first;
        for (End = std::max(End, first); End < end; ++End)
            change(End, 1);
    }
};

class TPXPencilSketch {
public:
    TPXPencilSketch(TPXBitmap& bitmap, const TPencilSketch& options)
        : fBitmap(bitmap), fOptions(options), fWidth(bitmap.Width()), fHeight(bitmap.Height()),
          fInk(int64_t(fWidth) * fHeight) {
        std::fill_n(fInk.Data(), int64_t(fWidth) * fHeight, TInk{});
    }

    void Run(const TPercentEvent& onPercent) {
        PrepareLevels();
        BuildTextures(onPercent);
        const TScratch<float> edges = CalcEdgeMap();
        ForEachRow(WholeBitmap(fBitmap), {}, [&](int y) {
            int64_t index = int64_t(y) * fWidth;
            for (TBytes3& pixel : PixelsOf<TBytes3>(fBitmap, y)) {
                pixel = ShadePixel(fInk.Data()[index], edges.Data()[index]);
                ++index;
            }
        });
    }

private:
    using TInk = std::array<float, 3>; // what is subtracted from white

    void PrepareLevels() {
        const std::vector<TBytes3> colors = DistinctColors(fBitmap);
        for (fLevels = std::min(fOptions.LevelSteps, 256);; --fLevels) {
            const int64_t most = fLevels >= 3 ? fOptions.MaxTextures : INT64_MAX;
            const std::set<TCell> cells = RequiredCells(colors, fLevels, most);
            if (int64_t(cells.size()) <= most) {
                fCells.assign(cells.begin(), cells.end());
                return;
            }
        }
    }

    // Draws as many sheets at a time as there are threads. All of them would take many times the image's
    // memory.
    void BuildTextures(const TPercentEvent& onPercent) {
        std::erase_if(fCells, [this](const TCell& cell) { return DarknessOf(ColorOf(cell)) == 0; });
        std::vector<TPencilTexture> sheets;
        const TPencil pencil{fOptions.LineThickness, fOptions.LineAlpha, fOptions.AntialiasedLines};
        constexpr int StrokesPerPixel = 128; // makes threads worthwhile even for a small sheet
        const int height = int(std::min<int64_t>(int64_t(fHeight) * StrokesPerPixel, INT32_MAX));
        for (int i = GetImageProcThreadCount(fWidth, height); i > 0; --i)
            sheets.emplace_back(TSize{fWidth, fHeight}, pencil,
                                fOptions.Seed ? fOptions.Seed + unsigned(i) : std::random_device()());
        TPercentReporter report(onPercent);
        for (size_t done = 0; done < fCells.size(); done += sheets.size()) {
            report.BitmapRow(int(done), int(fCells.size()));
            const int count = int(std::min(sheets.size(), fCells.size() - done));
            RunInBandCount(count, count, [&](int i, int, int) {
                sheets[size_t(i)].DrawTexture(HatchingOf(ColorOf(fCells[done + size_t(i)])));
            });
            for (size_t i = 0; i < size_t(count); ++i)
                AddInk(fCells[done + i], sheets[i]);
        }
    }

    using TColor3 = std::array<double, 3>; // blue, green, red

    TColor3 ColorOf(const TCell& cell) const {
        auto value = [this](int level) { return std::clamp(level * 255.0 / (fLevels - 1), 0.0, 255.0); };
        return {value(cell[0]), value(cell[1]), value(cell[2])};
    }

    static double DarknessOf(const TColor3& color) {
        return 1 - std::min({color[0], color[1], color[2]}) / 255;
    }

    THatching HatchingOf(const TColor3& color) const {
        const auto [blue, green, red] = color;
        double hue = 0, saturation = 0;
        if (std::abs(green - blue) > 0.1 || std::abs(2 * red - green - blue) > 0.1) {
            hue = std::atan2(2 * red - green - blue, std::sqrt(3.0) * (green - blue));
            const auto [darkest, lightest] = std::minmax({blue, green, red});
            saturation = (lightest - darkest) / (255 - darkest);
        }
        return {.Angle = hue / 2 + 0.3 * M_PI,
                .Spread = (std::pow(1 - saturation, 3) * 0.9 + 0.1) * M_PI,
                .Density = DarknessOf(color) * 2 * fOptions.LineDensity};
    }

    // A light colour is drawn with few strokes of a deeper colour.
    TInk InkOfPencil(const TColor3& color) const {
        const double depth = std::pow(1 / DarknessOf(color), 1 / fOptions.Lightness);
        TInk ink;
        for (size_t c = 0; c < 3; ++c)
            ink[c] = float(255 - ClampByte(RoundCoordinate((255 - (255 - color[c]) * depth) *
                                                           (1 - fOptions.DarkeningFactor))));
        return ink;
    }

    // Returns for each value of a channel the share of `level` among the three levels around it.
    std::array<float, 256> SharesOf(int level) const {
        std::array<float, 256> shares{};
        for (int value = 0; value < 256; ++value) {
            const int nearest = NearestLevel(value, fLevels);
            auto weight = [exact = value * (fLevels - 1) / 255.0](int other) {
                return 0.75 - std::abs(other - exact) / 2;
            };
            if (std::abs(level - nearest) <= 1)
                shares[size_t(value)] =
                    float(weight(level) / (weight(nearest - 1) + weight(nearest) + weight(nearest + 1)));
        }
        return shares;
    }

    void AddInk(const TCell& cell, const TPencilTexture& sheet) {
        const auto blues = SharesOf(cell[0]), greens = SharesOf(cell[1]), reds = SharesOf(cell[2]);
        const TInk pencil = InkOfPencil(ColorOf(cell));
        ForEachRow(WholeBitmap(fBitmap), {}, [&, pencil](int y) {
            const uint8_t* paper = sheet.Row(y);
            TInk* ink = fInk.Data() + int64_t(y) * fWidth;
            for (const TBytes3& color : PixelsOf<TBytes3>(fBitmap, y)) {
                const float amount =
                    blues[color[0]] * greens[color[1]] * reds[color[2]] * float(255 - *paper++) / 255;
                *ink = {(*ink)[0] + amount * pencil[0], (*ink)[1] + amount * pencil[1],
                        (*ink)[2] + amount * pencil[2]};
                ++ink;
            }
        });
    }

    // Calculates how much the colours around each pixel differ.
    TScratch<float> CalcEdgeMap() const {
        TScratch<float> edges(int64_t(fWidth) * fHeight);
        const int side = std::clamp(fOptions.EdgeBlurAmount, 0, 1 << 30);
        RunInBands(fWidth, fHeight, [&](int, int first, int end) {
            std::vector<TWindowSums> columnSums(static_cast<size_t>(fWidth));
            TSlidingWindow rows;
            for (int y = first; y < end; ++y) {
                rows.MoveTo(y, side, fHeight, [&](int row, int sign) {
                    const auto colors = PixelsOf<TBytes3>(fBitmap, row);
                    for (size_t x = 0; x < colors.size(); ++x)
                        columnSums[x].Add(colors[x], sign);
                });
                TSlidingWindow columns;
                TWindowSums window;
                for (int x = 0; x < fWidth; ++x) {
                    columns.MoveTo(x, side, fWidth, [&](int column, int sign) {
                        window.Add(columnSums[size_t(column)], sign);
                    });
                    edges.Data()[int64_t(y) * fWidth + x] =
                        window.Deviation(double(rows.End - rows.First) * (columns.End - columns.First));
                }
            }
        });
        return edges;
    }

    TBytes3 ShadePixel(const TInk& ink, double edge) const {
        TBytes3 color;
        for (size_t c = 0; c < 3; ++c)
            color[c] = ClampByte(RoundToEven((1 + 0.25 / fLevels) * (255 - ink[c])));
        if (fOptions.GrayScale)
            color.fill(uint8_t(RoundToEven((color[0] + color[1] + color[2]) / 3.0)));
        const double light = std::max(0.0, (255 - edge * fOptions.EdgeAmount) / 255);
        for (uint8_t& value : color)
            value = uint8_t(RoundToEven(value * std::clamp(light * light, 0.5, 1.0)));
        return color;
    }

    TPXBitmap& fBitmap;
    const TPencilSketch& fOptions;
    const int fWidth, fHeight;
    int fLevels = 0;
    std::vector<TCell> fCells;
    TScratch<TInk> fInk;
};

}

bool TPencilSketch::CanDraw() const {
    if (LevelSteps <= 1)
        throw EPXException("Invalid steps value");
    return LineThickness > 0 && LineAlpha > 0 && Lightness > 0;
}

void PencilSketchBitmap(TPXBitmap& bitmap, const TPencilSketch& sketch, const TPercentEvent& onPercent) {
    if (bitmap.PixelFormat() == px24RGB && bitmap.Width() >= 2 && bitmap.Height() >= 2 && sketch.CanDraw())
        TPXPencilSketch(bitmap, sketch).Run(onPercent);
}

}
