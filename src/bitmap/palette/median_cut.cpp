/*
 * Counts the image's pixels in a cube of 32 levels per channel and divides the cube into boxes,
 * until there is one for each palette entry or no box has any error left. CountColors makes the
 * first box, then each round replaces the box with the largest error by the two parts from Split,
 * and at the end the boxes' means become the entries. A box must be measured whenever its pixels
 * change, because Split relies on its mean and the choice of the next box on its error.
 */
#include "bitmap/palette/median_cut.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

namespace {

constexpr size_t Cells = 1 << 15;

// Works on 5 bits of each channel.
class TMedianCut {
public:
    TMedianCut(const TPXBitmap& image, std::span<TRGB> colorMap);

private:
    static constexpr int Bins = 32;
    enum { Red, Green, Blue, Channels };
    using THistogram = std::array<int64_t, Bins>;

    struct TBox {
        double Error = 0; // its share of the image's squared error
        std::array<double, Channels> Mean{};
        int64_t Count = 0;
        // Counts the box's pixels by level, separately for each channel. A cut in one channel
        // therefore changes the other two histograms in a way that only fCounts can tell.
        std::array<THistogram, Channels> Histogram{};
        std::array<int, Channels> First{};
        std::array<int, Channels> End{}; // one past the last
    };
    struct TSplit {
        TBox Low, High;
    };

    // Red 1, green 2 and blue 3 give 1024 + 64 + 3 = 1091.
    static size_t Cell(int red, int green, int blue) { return size_t(red << 10 | green << 5 | blue); }
    void CountColors(const TPXBitmap& image);
    template <typename Visit>
    void VisitCells(const TBox& box, Visit visit) const;
    void Measure(TBox& box) const;
    std::optional<TSplit> Split(const TBox& box) const;
    std::optional<TSplit> Split(const TBox& box, int channel) const;

    std::vector<int64_t> fCounts;
    int64_t fPixels;
    std::vector<TBox> fBoxes;
};

template <typename Visit>
void TMedianCut::VisitCells(const TBox& box, Visit visit) const {
    for (int r = box.First[Red]; r < box.End[Red]; ++r)
        for (int g = box.First[Green]; g < box.End[Green]; ++g)
            for (int b = box.First[Blue]; b < box.End[Blue]; ++b)
                visit(r, g, b);
}

TMedianCut::TMedianCut(const TPXBitmap& image, std::span<TRGB> colorMap)
    : fCounts(Cells), fPixels(int64_t(image.Width()) * image.Height()) {
    CountColors(image);
    while (fBoxes.size() < colorMap.size()) {
        // CountColors has already added a box, so there is one to find. For the same reason the
        // palette needs at least one entry.
        auto worst = std::max_element(fBoxes.begin(), fBoxes.end(),
                                      [](const TBox& a, const TBox& b) { return a.Error < b.Error; });
        if (worst->Error <= 0)
            break;
        if (std::optional<TSplit> parts = Split(*worst)) {
            *worst = parts->Low;
            // This may move the boxes in memory and leave `worst` dangling, so the low part is
            // stored first.
            fBoxes.push_back(parts->High);
        } else {
            // Takes the box out of the running. Otherwise it would be chosen again in each round
            // and the loop wouldn't end.
            worst->Error = 0;
        }
    }
    for (size_t i = 0; i < fBoxes.size(); ++i) {
        const TBox& box = fBoxes[i];
        // A mean of 12.6 is rounded to 13 and becomes 104.
        auto level = [&](int channel) {
            return uint8_t(int(std::nearbyint(box.Mean[size_t(channel)])) << 3);
        };
        colorMap[i] = {level(Blue), level(Green), level(Red)};
    }
}

void TMedianCut::CountColors(const TPXBitmap& image) {
    for (int y = 0; y < image.Height(); ++y) {
        const TRGB* row = image.Row<TRGB>(y);
        for (int x = 0; x < image.Width(); ++x)
            ++fCounts[Cell(row[x].r >> 3, row[x].g >> 3, row[x].b >> 3)];
    }
    TBox all;
    all.End.fill(Bins);
    all.Count = fPixels;
    VisitCells(all, [&](int r, int g, int b) {
        int64_t count = fCounts[Cell(r, g, b)];
        all.Histogram[Red][size_t(r)] += count;
        all.Histogram[Green][size_t(g)] += count;
        all.Histogram[Blue][size_t(b)] += count;
    });
    Measure(all);
    fBoxes.push_back(all);
}

// Adds up, for each channel, the sum of the squared levels less the squared mean times the count.
// Three pixels at level 2 and one at 10 have the mean 4 and give 112 - 64 = 48, or 12 in an image
// of four pixels. An empty box returns early, before the divisions by its count and by fPixels.
void TMedianCut::Measure(TBox& box) const {
    box.Error = 0;
    if (box.Count == 0)
        return;
    for (size_t c = 0; c < Channels; ++c) {
        double sum = 0, squares = 0;
        for (int k = box.First[c]; k < box.End[c]; ++k) {
            double part = double(k) * double(box.Histogram[c][size_t(k)]);
            sum += part;
            squares += k * part;
        }
        box.Mean[c] = sum / double(box.Count);
        box.Error += squares - box.Mean[c] * box.Mean[c] * double(box.Count);
    }
    box.Error /= double(fPixels);
}

// Splits a box along the channel that leaves the smallest error.
std::optional<TMedianCut::TSplit> TMedianCut::Split(const TBox& box) const {
    std::optional<TSplit> best;
    for (int channel : {Red, Green, Blue}) {
        std::optional<TSplit> parts = Split(box, channel);
        // On a tie the earlier channel stays, in the order red, green, blue.
        if (parts && (!best || parts->Low.Error + parts->High.Error < best->Low.Error + best->High.Error))
            best = parts;
    }
    return best;
}

std::optional<TMedianCut::TSplit> TMedianCut::Split(const TBox& box, int channel) const {
    const auto c = size_t(channel);
    const THistogram& histogram = box.Histogram[c];
    const double mean = box.Mean[c];
    // Cuts are tried only from halfway between the lower edge and the mean to halfway between the
    // mean and the upper edge. With First 2, End 11 and mean 4, that is from 3 to 8.
    const int first = int(std::nearbyint((box.First[c] + mean) / 2));
    const int last = int(std::nearbyint((box.End[c] + mean) / 2));

    // Chooses the cut that sets the parts' means farthest apart, weighted by their pixels.
    double moment = 0, bestScore = -1;
    int64_t below = 0;
    int cut = -1;
    for (int k = box.First[c]; k <= last; ++k) {
        below += histogram[size_t(k)];
        moment += double(k) * double(histogram[size_t(k)]);
        // A cut here would leave no pixels above it, and the score would divide by zero. As the
        // box's last level completes the count, this also keeps k inside the histogram.
        if (below == box.Count)
            break;
        if (k < first || below == 0)
            continue;
        double distance = mean - moment / double(below);
        // Proportional to the variance between the parts, but needs only the lower part's mean.
        // With three pixels at 2 and one at 10, that mean is 2 and the score is 3 / 1 * 2 * 2 = 12
        // for each cut from 3 to 8. The first of them, 3, is kept.
        double score = double(below) / double(box.Count - below) * distance * distance;
        if (score > bestScore) {
            bestScore = score;
            cut = k;
        }
    }
    if (cut < 0)
        return {};

    TSplit parts{box, box};
    parts.Low.End[c] = cut + 1;
    parts.High.First[c] = cut + 1;
    parts.Low.Histogram = {};
    parts.Low.Count = 0;
    VisitCells(parts.Low, [&](int r, int g, int b) {
        int64_t pixels = fCounts[Cell(r, g, b)];
        parts.Low.Count += pixels;
        parts.Low.Histogram[Red][size_t(r)] += pixels;
        parts.Low.Histogram[Green][size_t(g)] += pixels;
        parts.Low.Histogram[Blue][size_t(b)] += pixels;
    });
    parts.High.Count -= parts.Low.Count;
    // The trimming below stops at a level that has pixels, so neither part may be empty.
    if (parts.Low.Count == 0 || parts.High.Count == 0)
        return {};
    // Whatever isn't in the low part is in the high one, which saves visiting its cells.
    for (size_t i = 0; i < Channels; ++i)
        for (size_t k = 0; k < Bins; ++k)
            parts.High.Histogram[i][k] -= parts.Low.Histogram[i][k];
    // Shrinks both parts to the levels they use. In the example, Low.End goes from 4 to 3 and
    // High.First from 4 to 10. That leaves fewer cells to visit, and later cuts are sought between
    // tighter limits.
    for (TBox* part : {&parts.Low, &parts.High}) {
        for (size_t i = 0; i < Channels; ++i) {
            while (part->Histogram[i][size_t(part->First[i])] == 0)
                ++part->First[i];
            while (part->Histogram[i][size_t(part->End[i] - 1)] == 0)
                --part->End[i];
        }
        Measure(*part);
    }
    return parts;
}

}

void CutPalette(const TPXBitmap& image, std::span<TRGB> colorMap) {
    TMedianCut(image, colorMap);
}

}
