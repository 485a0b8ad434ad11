/*
 * Estimates the tilt of a page in three ways. DetectSkew brings the page to black and white,
 * through edge detection unless it is px1g already, and lets the black pixels vote for lines in a
 * Hough transform. DetectSkewFine turns a grey copy by one candidate angle after another and keeps
 * the one whose row sums change most sharply. DetectOrientation only decides between 0 and 90, by
 * comparing the profiles of rows and columns. The last two share RoughnessOf as their measure.
 */
#include "processing/analysis/skew.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "foundation/pxsettings.h"
#include "processing/analysis/statistics.h"
#include "processing/filters/edges.h"
#include "processing/geometry/rotation.h"
#include "processing/resample/resampling.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "processing/rows/pixel_rows.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

namespace {

// ---- By lines ----

// Returns the columns of the black pixels in each row.
std::vector<std::vector<int>> FindBlackPixels(const TPXBitmap& page) {
    // The page must have one bit per pixel, where a cleared bit is black. Each list is in
    // ascending order.
    std::vector<std::vector<int>> rows(size_t(page.Height()));
    for (int y = 0, width = page.Width(); y < page.Height(); ++y) {
        const uint8_t* bits = page.Scanline(y);
        // Eight pixels share a byte, and 0xFF means that all are white, so blank paper is skipped
        // quickly. The inner limit ignores the padding bits of the last byte.
        for (int first = 0; first < width; first += 8)
            if (bits[first / 8] != 0xFF)
                for (int x = first; x < std::min(first + 8, width); ++x)
                    if (!GetBufferBit(bits, x))
                        rows[size_t(y)].push_back(x);
    }
    return rows;
}

// Returns a distance times a sine or cosine with 17 binary places. Halves are rounded away from zero.
int Projected(int distance, double factor) {
    // For a distance of 3 and a factor of 0.5, the product is 196608; adding 65536 and dividing by
    // 131072 gives 2, and -3 gives -2. The product needs 64 bits.
    constexpr int64_t one = 1 << 17;
    const int64_t product = int64_t(factor * one) * distance;
    return int((product + (product < 0 ? -one : one) / 2) / one);
}

// Every black pixel votes for the line through it that is perpendicular to `angle`. Returns the votes of the
// winner.
int CountFullestLine(const std::vector<std::vector<int>>& blackPixels, int width, double angle) {
    // Distances are measured from the centre of the page, so half the diagonal is the farthest. A
    // page of 300 x 400 has a reach of 250 and 501 lines, from -250 to 250.
    const int height = int(blackPixels.size()), reach = int(std::hypot(width, height) / 2);
    const double sine = std::sin(angle), cosine = std::cos(angle);
    std::vector<int> columnShares(static_cast<size_t>(width)), votes(size_t(reach) * 2 + 1);
    // A pixel's line is the sum of a share for its column and one for its row, so the inner loop
    // needs no multiplication.
    for (int x = 0; x < width; ++x)
        columnShares[size_t(x)] = Projected(x - width / 2, cosine);
    for (int y = 0; y < height; ++y) {
        const int rowShare = Projected(y - height / 2, sine) + reach;
        // Rounding can put a corner pixel just outside the lines. A negative index becomes a huge
        // size_t, so one comparison catches both ends.
        for (int x : blackPixels[size_t(y)])
            if (const auto line = size_t(rowShare + columnShares[size_t(x)]); line < votes.size())
                ++votes[line];
    }
    return *std::max_element(votes.begin(), votes.end());
}

// The angles lie around 90 degrees, where the lines are the rows of the page. With a range of 30
// and 10 steps per degree, 300 angles from 75.0 to 104.9 are tried, which stand for results from
// -15.0 to 14.9.
double HoughSkewAngle(const TPXBitmap& page, int angleRange, int stepsPerDegree,
                      const TPercentEvent& onPercent) {
    const int stepsToEachSide = angleRange * stepsPerDegree / 2;
    const auto blackPixels = FindBlackPixels(page);
    std::vector<int> votes(size_t(stepsToEachSide) * 2);
    const int bands = GetImageProcThreadCount(page.Width(), page.Height());
    // The bands divide the angles, not the rows of the page. Each writes only its own elements of
    // `votes` and just reads the black pixels, so no lock is needed.
    RunRowsInBands(0, int(votes.size()), bands, [&](int band, int first, int end) {
        TPercentReporter report(onPercent);
        for (int i = first; i < end; ++i) {
            const int step = 90 * stepsPerDegree - stepsToEachSide + i;
            votes[size_t(i)] =
                CountFullestLine(blackPixels, page.Width(), step * (std::numbers::pi / 180) / stepsPerDegree);
            if (band == 0)
                report.BitmapRow(i, end);
        }
    });
    const int most = votes.empty() ? 0 : *std::max_element(votes.begin(), votes.end());
    // No angles to try, or a page without black pixels.
    if (most == 0)
        return 0;
    // A thick line has the same number of votes for several angles on both sides of its own.
    std::vector<int> best;
    for (int i = 0; i < std::ssize(votes); ++i)
        if (votes[size_t(i)] == most)
            best.push_back(i - stepsToEachSide);
    // This is the median: for the tied steps -3, -2, -1 and 0 at 10 steps per degree, it is -1.5
    // steps or -0.15 degrees. With an odd number, both indexes are the same.
    return (best[(best.size() - 1) / 2] + best[best.size() / 2]) / 2.0 / stepsPerDegree;
}

// Never enlarges the bitmap: a narrow strip would take gigabytes and show nothing more.
std::unique_ptr<TPXBitmap> ReducedToWidth(const TPXBitmap& bitmap, int width, TResampleFilter filter) {
    width = std::min(width, bitmap.Width());
    // A very flat bitmap would be rounded down to no rows, so at least one is kept.
    const int height = int(std::max<int64_t>(int64_t(bitmap.Height()) * width / bitmap.Width(), 1));
    auto copy = NewBitmap(width, height, bitmap.PixelFormat());
    ResampleBitmap(bitmap, *copy, filter);
    copy->RemoveAlphaChannel();
    return copy;
}

// ---- By profiles ----

// Returns the sum of the squared steps between neighbouring sums, with the largest sum scaled to 1000.
int64_t RoughnessOf(const std::vector<int>& sums) {
    // The scaling makes profiles of different brightness comparable: {50, 100, 50} becomes 500,
    // 1000, 500 and gives 500000. A largest sum of 0 skips the loop, and with it the division by
    // zero.
    const int64_t largest = sums.empty() ? 0 : *std::max_element(sums.begin(), sums.end());
    int64_t roughness = 0;
    for (size_t i = 1; i < sums.size() && largest > 0; ++i) {
        const int64_t step = sums[i] * int64_t(1000) / largest - sums[i - 1] * int64_t(1000) / largest;
        roughness += step * step;
    }
    return roughness;
}

// The profiles of narrow strips side by side. Shifted against each other, they add up to the profile of a
// tilted page.
using TStripProfiles = std::vector<std::vector<int>>;
constexpr int StripWidth = 16;

int64_t RoughnessAlong(const TStripProfiles& strips, double degrees) {
    // The number of rows by which the tilt moves a line from one strip to the next, about 3.4 at
    // 12 degrees.
    const double slope = std::tan(degrees * std::numbers::pi / 180) * StripWidth;
    const int length = int(strips[0].size());
    std::vector<int> sums(strips[0].size());
    for (size_t strip = 0; strip < strips.size(); ++strip) {
        // The shift is counted from the middle strip: the first of five strips moves by -2 slopes,
        // the last by 2. Beyond the ends, the outermost value is repeated, so that no artificial
        // edge adds roughness.
        const int shift = RoundToEven((double(strip) - double(strips.size() - 1) / 2) * slope);
        for (int i = 0; i < length; ++i)
            sums[size_t(i)] += strips[strip][size_t(std::clamp(i + shift, 0, length - 1))];
    }
    return RoughnessOf(sums);
}

// Tries several tilts, as two degrees already smear the lines of a page until its columns look rougher.
int64_t RoughnessAtBestTilt(const TStripProfiles& strips) {
    // Covers -12 to 12 degrees in quarters of a degree, which makes 97 tilts.
    constexpr int stepsPerDegree = 4, steps = 12 * stepsPerDegree;
    int64_t best = 0;
    for (int step = -steps; step <= steps; ++step)
        best = std::max(best, RoughnessAlong(strips, double(step) / stepsPerDegree));
    return best;
}

}

double DetectSkew(const TPXBitmap& bitmap, const TSkewSearch& search, const TPercentEvent& onPercent) {
    // The precision is cut to tenths of a degree, and only 1 to 10 tenths are accepted. A
    // precision of 0.25 becomes 2 tenths and so 5 steps per degree.
    const int tenths = TruncCoordinate(search.Precision * 10);
    if (bitmap.IsEmpty() || tenths < 1 || tenths > 10 || search.AngleRange < 0 || search.AngleRange > 180)
        return 0;
    const bool byEdges = search.EdgeDetect || bitmap.PixelFormat() != px1g;
    std::unique_ptr<TPXBitmap> copy;
    if (search.ResampleWidth > 0 && search.ResampleWidth < bitmap.Width())
        copy = ReducedToWidth(bitmap, search.ResampleWidth,
                              byEdges ? PXGlobalSettings().DefaultResampleFilter() : rfNone);
    if (byEdges) {
        copy = CopyTo24Bit(copy ? *copy : bitmap);
        // The edges are written over the copy, so the caller's bitmap keeps its pixels.
        ShenCastanEdges(*copy, *copy, {});
    }
    return HoughSkewAngle(copy ? *copy : bitmap, search.AngleRange, RoundToEven(10.0 / tenths), onPercent);
}

double DetectSkewFine(const TPXBitmap& bitmap, const TFineSkewSearch& search,
                      const TPercentEvent& onPercent) {
    if (bitmap.Width() < 2 || bitmap.Height() < 2)
        return 0;
    // The negated comparison also catches NaN. A resolution of 0 would keep the loop below at the
    // same distance forever.
    if (!(search.Resolution > 0) || !std::isfinite(search.StartingAngle))
        return search.StartingAngle;
    std::unique_ptr<TPXBitmap> reduced;
    // A page 4000 pixels wide is reduced to 500 and one of 1000 to 256, while one of 100 keeps its
    // width.
    if (!search.MaxQuality)
        reduced = ReducedToWidth(bitmap, std::max(bitmap.Width() / 8, 256),
                                 PXGlobalSettings().DefaultResampleFilter());
    const TPXBitmap& page = reduced ? *reduced : bitmap;
    const auto gray = NewBitmap(page.Width(), page.Height(), px8g);
    TGrayRows grays(page);
    for (int y = 0; y < page.Height(); ++y)
        std::copy_n(grays[y], page.Width(), gray->Scanline(y));

    TPercentReporter report(onPercent);
    const double reach = search.Range / 2.0;
    double bestOffset = 0;
    int64_t best = 0;
    // The positive side begins at step 1, so the starting angle is tried only once. With a range
    // of 2 and a resolution of 0.5, the offsets are 0, -0.5 and 0.5; the ends at 1 are left out.
    for (int sign : {-1, 1})
        for (int64_t step = sign > 0; double(step) * search.Resolution < reach; ++step) {
            const double distance = double(step) * search.Resolution;
            const int64_t roughness =
                RoughnessOf(TurnedRowSums(*gray, search.StartingAngle + sign * distance));
            // The first of several equal angles wins. If all rows have equal sums at every angle,
            // the starting angle is returned.
            if (roughness > best) {
                best = roughness;
                bestOffset = sign * distance;
            }
            // The negative side fills the first half of the progress, the positive side the
            // second.
            report((distance + (sign > 0 ? reach : 0)) / search.Range * 100);
        }
    return search.StartingAngle + bestOffset;
}

int DetectOrientation(const TPXBitmap& bitmap, const TPercentEvent& onPercent) {
    if (bitmap.IsEmpty())
        return 0;
    const size_t width = size_t(bitmap.Width()), height = size_t(bitmap.Height());
    // The division rounds up: a width of 33 gives three strips, the last one a single pixel wide.
    TStripProfiles rows((width - 1) / StripWidth + 1, std::vector<int>(height));
    TStripProfiles columns((height - 1) / StripWidth + 1, std::vector<int>(width));
    TGrayRows grays(bitmap);
    TPercentReporter report(onPercent);
    for (size_t y = 0; y < height; ++y) {
        const uint8_t* gray = grays[int(y)];
        for (size_t x = 0; x < width; ++x) {
            rows[x / StripWidth][y] += gray[x];
            columns[y / StripWidth][x] += gray[x];
        }
        report.RegionRow(int(y), WholeBitmap(bitmap));
    }
    // Lines of text that run down the page make the column profile the rougher one. A tie, as on
    // an evenly coloured page, gives 0.
    return RoughnessAtBestTilt(columns) > RoughnessAtBestTilt(rows) ? 90 : 0;
}

}
