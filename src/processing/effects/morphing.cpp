// Field warping: each pair of lines determines where a pixel comes from. Near and long lines have the most
// weight.
#include "processing/effects/morphing.h"

#include <algorithm>
#include <cmath>

#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"

namespace pixolan {

namespace {

struct TLine {
    TDPoint Start, Step;
    double SquaredLength, Length;

    TLine(TDPoint p, TDPoint q)
        : Start(p), Step{q.X - p.X, q.Y - p.Y}, SquaredLength(Step.X * Step.X + Step.Y * Step.Y),
          Length(std::sqrt(SquaredLength)) {}
};

TLine LineBetween(const TMorphLine& from, const TMorphLine& to, double share) {
    auto between = [share](TPoint a, TPoint b) {
        return TDPoint{a.X + (double(b.X) - a.X) * share, a.Y + (double(b.Y) - a.Y) * share};
    };
    return {between(from.P, to.P), between(from.Q, to.Q)};
}

struct TLinePair {
    TLine InSource, InFrame;
    double Strength = std::pow(InFrame.Length, 0.75);
};

// There must be at least one pair.
TDPoint SourceOf(TDPoint pixel, const std::vector<TLinePair>& pairs) {
    TDPoint shift;
    double weights = 0;
    for (const auto& [source, line, strength] : pairs) {
        const double dx = pixel.X - line.Start.X, dy = pixel.Y - line.Start.Y;
        // From 0 to 1, the pixel lies beside the line, not beyond its ends.
        const double along = (dx * line.Step.X + dy * line.Step.Y) / line.SquaredLength;
        const double aside = (dy * line.Step.X - dx * line.Step.Y) / line.Length; // pixels
        const double beyond = (along - std::clamp(along, 0.0, 1.0)) * line.Length;
        const double root = strength / (0.001 + std::sqrt(aside * aside + beyond * beyond)),
                     weight = root * root;
        shift.X +=
            (source.Start.X + along * source.Step.X - aside * source.Step.Y / source.Length - pixel.X) *
            weight;
        shift.Y +=
            (source.Start.Y + along * source.Step.Y + aside * source.Step.X / source.Length - pixel.Y) *
            weight;
        weights += weight;
    }
    return {pixel.X + shift.X / weights, pixel.Y + shift.Y / weights};
}

std::unique_ptr<TPXBitmap> MakeFrame(const TPXBitmap& bitmap, const std::vector<TLinePair>& pairs) {
    if (pairs.empty() || bitmap.IsEmpty())
        return CopyPixelsOf(bitmap);
    const int width = bitmap.Width(), height = bitmap.Height();
    auto frame = NewBitmap(width, height, px24RGB);
    auto nearest = [](double position, int length) {
        return int(std::clamp(position + 0.5, 0.0, length - 1.0));
    };
    ForEachRow(WholeBitmap(bitmap), {}, [&](int y) {
        for (int x = 0; x < width; ++x) {
            const TDPoint from = SourceOf({double(x), double(y)}, pairs);
            frame->Row<TRGB>(y)[x] = bitmap.Row<TRGB>(nearest(from.Y, height))[nearest(from.X, width)];
        }
    });
    return frame;
}

}

std::vector<std::unique_ptr<TPXBitmap>> CreateMorphingFrames(const TPXBitmap& bitmap,
                                                             std::span<const TMorphLine> source,
                                                             std::span<const TMorphLine> target,
                                                             int frameCount) {
    if (bitmap.PixelFormat() != px24RGB)
        throw EPXException(FormatPXError(pxerUnsupportedPixelFormat));
    std::vector<std::unique_ptr<TPXBitmap>> frames;
    for (int frame = 1; frame < frameCount; ++frame) {
        std::vector<TLinePair> pairs;
        for (size_t i = 0; i < std::min(source.size(), target.size()); ++i) {
            const TLinePair pair{LineBetween(source[i], target[i], 0),
                                 LineBetween(source[i], target[i], double(frame) / frameCount)};
            if (pair.InSource.Length > 0 && pair.InFrame.Length > 0)
                pairs.push_back(pair);
        }
        frames.push_back(MakeFrame(bitmap, pairs));
    }
    return frames;
}

}
