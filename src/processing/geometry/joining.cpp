// Joins two pictures side by side, without the part that both show.

#include <algorithm>

#include "processing/analysis/comparison.h"
#include "processing/bitmap_methods/bitmap_progress.h"
#include "processing/geometry/projection.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"

namespace pixolan {

namespace {

// Lengths run in the direction in which the pictures are joined, breadths across it.
struct TAxis {
    bool Vertical;

    int Length(const TPXBitmap& b) const { return Vertical ? b.Height() : b.Width(); }
    int Breadth(const TPXBitmap& b) const { return Vertical ? b.Width() : b.Height(); }
    // The ends are exclusive: an overlap of 10 at a breadth of 50 is {0, 0, 10, 50} when joining
    // horizontally.
    TRect Strip(int from, int to, int breadth) const {
        return Vertical ? TRect{0, from, breadth, to} : TRect{from, 0, to, breadth};
    }
};

// Returns the overlap, which is at most half of the shorter picture, or 0 if nothing is similar enough.
int FindOverlap(const TPXBitmap& first, const TPXBitmap& second, TAxis axis, const TJoinOptions& options,
                const TPercentEvent& onPercent) {
    // One breadth serves for both pictures, so they must be equally broad, which JoinTwoBitmaps
    // sees to beforehand.
    int length1 = axis.Length(first), length2 = axis.Length(second), breadth = axis.Breadth(first);
    int longest = std::min(length1, length2) / 2;
    double wanted = options.MinEquality;
    int best = 0;
    TPercentReporter report(onPercent);
    // If one picture has a length of 1, `longest` is 0 and the loop doesn't run, so the percentage
    // never divides by zero.
    for (int overlap = 1; overlap <= longest; ++overlap) {
        report(int(int64_t(overlap) * 100 / longest));
        TCompareOptions compare;
        compare.Coverage = options.Coverage;
        compare.StopBelow = wanted;
        double likeness = CompareBitmapRects(first, axis.Strip(length1 - overlap, length1, breadth), second,
                                             axis.Strip(0, overlap, breadth), compare);
        // An equal likeness passes, so among equals the longest overlap wins. If 5, 8 and 12
        // pixels reach 92, 95 and 95 with 90 wanted, the exhaustive search returns 12, and the
        // other stops at 5.
        if (likeness < wanted)
            continue;
        best = overlap;
        wanted = likeness;
        if (!options.Exhaustive)
            break;
    }
    return best;
}

}

int JoinTwoBitmaps(TPXBitmap& target, const TPXBitmap& first, const TPXBitmap& second,
                   const TJoinOptions& options, const TPercentEvent& onPercent) {
    TAxis axis{options.Vertically};
    // Equal breadths matter just for comparing the strips. Without that, the narrower picture is
    // simply centred when it is placed.
    if (options.StripOverlap && axis.Breadth(first) != axis.Breadth(second)) {
        // Make both pictures as broad as the broader one.
        int breadth = std::max(axis.Breadth(first), axis.Breadth(second));
        auto broadened = [&](const TPXBitmap& image) {
            auto copy = std::make_unique<TPXBitmap>(image);
            copy->Resize(axis.Vertical ? breadth : image.Width(), axis.Vertical ? image.Height() : breadth,
                         options.Background, 255, pxhCenter, pxvCenter);
            return copy;
        };
        // Goes one level deep, as the breadths are equal now. The copies live until the call
        // returns.
        return JoinTwoBitmaps(target, *broadened(first), *broadened(second), options, onPercent);
    }
    int overlap = options.StripOverlap ? FindOverlap(first, second, axis, options, onPercent) : 0;
    // The overlap is taken from the end of the first picture, and the second stays whole. Lengths
    // of 100 and 80 with an overlap of 10 put the second at 90 and give 170 in all.
    int length1 = axis.Length(first) - overlap;
    int length = length1 + axis.Length(second);
    int breadth = std::max(axis.Breadth(first), axis.Breadth(second));
    // The target may also be one of the sources, so it must stay untouched until both are drawn.
    TPXBitmap joined;
    AllocateBitmap(joined, axis.Vertical ? breadth : length, axis.Vertical ? length : breadth, px24RGB,
                   options.Background);
    auto place = [&](const TPXBitmap& image, int at) {
        int side = (breadth - axis.Breadth(image)) / 2;
        image.DrawToTPXBitmap(joined, axis.Vertical ? side : at, axis.Vertical ? at : side);
    };
    place(first, 0);
    if (overlap > 0) {
        TRect strip = axis.Strip(length1, length, breadth);
        // The first picture was drawn with its end, which is painted over here, so that the second
        // is drawn on plain background. FillRect includes its right and bottom, unlike Strip,
        // hence the minus one.
        joined.FillRect(strip.Left, strip.Top, strip.Right - 1, strip.Bottom - 1, options.Background);
    }
    place(second, length1);
    // The old alpha channel belongs to the old size. It goes only now because the target may have
    // been drawn as a source.
    target.RemoveAlphaChannel();
    target.TakePixels(joined);
    return overlap;
}

int TPXBitmap::JoinBitmaps(const TPXBitmap* source1, const TPXBitmap* source2, bool joinVertically,
                           TColor bgColor, bool stripOverlap, double minEquality, bool exhaustive,
                           double coverage) {
    const TJoinOptions options{.Vertically = joinVertically,
                               .Background = bgColor,
                               .StripOverlap = stripOverlap,
                               .MinEquality = minEquality,
                               .Exhaustive = exhaustive,
                               .Coverage = coverage};
    // A null source stands for this bitmap itself, which is also the target.
    int overlap = JoinTwoBitmaps(*this, source1 ? *source1 : *this, source2 ? *source2 : *this, options,
                                 ReportTo(*this));
    Changed();
    UpdateOwner(pxurImageEdited);
    return overlap;
}

}
