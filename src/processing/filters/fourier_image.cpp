// TPXFtImage: from pixels to frequencies and back.

#include <algorithm>
#include <bit>
#include <cmath>

#include "bitmap/mask/mask.h"
#include "foundation/colors/color_spaces.h"
#include "processing/filters/hidden_colors.h"
#include "processing/pxfft.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "processing/rows/pixel_rows.h"

namespace pixolan {

namespace {

// The order gives the number of the plane that holds a channel. Member pointers let the same code
// load and store all three.
constexpr uint8_t TRGB::*Channels[] = {&TRGB::r, &TRGB::g, &TRGB::b};

TRect SquareOf(const TComplexPlane& plane) {
    return {0, 0, plane.Side(), plane.Side()};
}

// Loads a channel, or the greys if `channel` is nullptr. Every other value is negated, which moves the zero
// frequency to the middle. Returns the lightest level.
uint8_t LoadPlane(const TPXBitmap& bitmap, uint8_t TRGB::*channel, const TRect& area, TComplexPlane& plane) {
    TColorRows colors(bitmap);
    TGrayRows grays(bitmap);
    const int width = area.Width();
    // The levels are gathered first, as the lightest one must be known before any of them can be
    // scaled.
    TScratch<uint8_t> levels(int64_t(width) * area.Height());
    auto levelsOf = [&](int y) { return levels.Data() + int64_t(y) * width; };
    // Starting at 1 keeps a black image from dividing by 0.
    uint8_t lightest = 1;
    for (int y = 0; y < area.Height(); ++y) {
        if (channel) {
            const TRGB* row = colors[y];
            std::transform(row, row + width, levelsOf(y), [channel](const TRGB& c) { return c.*channel; });
        } else {
            std::copy_n(grays[y], width, levelsOf(y));
        }
        // Once 255 is found no row can raise the result, so the search stops.
        if (lightest < 255)
            lightest = std::max(lightest, *std::max_element(levelsOf(y), levelsOf(y + 1)));
    }
    // The first table holds the scaled levels, the second their negatives. If the lightest level
    // is 200, level 100 becomes 0.5 or -0.5.
    std::array<std::array<float, 256>, 2> values;
    for (size_t level = 0; level < 256; ++level)
        values[1][level] = -(values[0][level] = float(level) / lightest);
    ForEachRow(SquareOf(plane), {}, [&](int y) {
        float* real = plane.Real(y);
        // The imaginary parts follow the real ones, so this clears both. It is needed for the
        // margins around the image too, as a new plane isn't initialised.
        std::fill_n(real, 2 * int64_t(plane.Side()), 0.0f);
        if (y < area.Top || y >= area.Bottom)
            return;
        const uint8_t* level = levelsOf(y - area.Top);
        // The sign depends on the position in the plane, not in the image. RestoreSigns counts the
        // same way, and the two must agree.
        for (int x = area.Left; x < area.Right; ++x)
            real[x] = values[(x + y) & 1][*level++];
    });
    return lightest;
}

// Starts inside out, so that the first range merged into it replaces both ends.
struct TValueRange {
    double Lowest = 1e20, Highest = -1e20;
};

// Replaces every real part with the result of `measure` for it and its imaginary part.
template <typename Measure>
TValueRange MeasurePlane(TComplexPlane& plane, Measure measure) {
    // Rows may be measured on several threads, so each writes its own element, and they are merged
    // afterwards.
    std::vector<TValueRange> rows(size_t(plane.Side()));
    ForEachRow(SquareOf(plane), {}, [&](int y) {
        float* real = plane.Real(y);
        std::transform(real, real + plane.Side(), plane.Imaginary(y), real, measure);
        const auto [lowest, highest] = std::minmax_element(real, real + plane.Side());
        rows[size_t(y)] = {*lowest, *highest};
    });
    TValueRange range;
    for (TValueRange row : rows)
        range = {std::min(range.Lowest, row.Lowest), std::max(range.Highest, row.Highest)};
    return range;
}

// Undoes the negation of every other value. Returns the range that stands for 0 to 255. It is half a level
// lower, so that storing rounds.
TValueRange RestoreSigns(TComplexPlane& plane, uint8_t lightest) {
    // Row 0 starts at x = 1 and row 1 at x = 0, which picks the places where x + y is odd.
    ForEachRow(SquareOf(plane), {}, [&](int y) {
        for (int x = 1 - (y & 1); x < plane.Side(); x += 2)
            plane.Real(y)[x] = -plane.Real(y)[x];
    });
    // If the lightest level is 200, StorePlane gets a scale of 200 and a lower end of -0.0025. A
    // value of 0.5 then gives 100.5, which is cut to 100, and small errors to either side don't
    // change that.
    return {-0.5 / lightest, 254.5 / lightest};
}

// Stores the real parts of an area, stretched to 0 to 255, in a channel, or as greys if `channel` is nullptr.
void StorePlane(const TComplexPlane& plane, const TRect& area, TValueRange range, uint8_t TRGB::*channel,
                TPXBitmap& bitmap) {
    // A plane with a single value has no range to stretch and becomes black instead of dividing by
    // 0.
    const double scale = range.Highest > range.Lowest ? 255 / (range.Highest - range.Lowest) : 0;
    ForEachRow(area, {}, [&](int y) {
        TRGB* out = bitmap.Row<TRGB>(y - area.Top);
        for (int x = area.Left; x < area.Right; ++x, ++out) {
            // The cast cuts fractions off, so the highest value would drop to 254 if rounding left
            // it just below 255. The small addition prevents that.
            const double stretched = (plane.Real(y)[x] - range.Lowest) * scale + 1e-9;
            const uint8_t level = stretched > 0 ? uint8_t(std::min(stretched, 255.0)) : 0;
            if (channel)
                out->*channel = level;
            else
                *out = {level, level, level};
        }
    });
}

// Planes of other types hold greys, for which LoadPlane and StorePlane expect nullptr.
uint8_t TRGB::*ChannelOf(TPXFtImageType type, size_t plane) {
    return type == pxitRGB ? Channels[plane] : nullptr;
}

// The edge is exclusive at radius + 1: radius 0 takes just the middle, and radius 2 also takes a
// point 2 across and 2 down, as 8 < 9. A negative radius takes nothing. The sums are 64 bits wide,
// as squares of large distances don't fit an int.
bool IsWithin(int radius, int x, int y, int side) {
    const int64_t across = x - side / 2, down = y - side / 2,
                  beyond = std::max<int64_t>(radius + int64_t(1), 0);
    return across * across + down * down < beyond * beyond;
}

}

void TPXFtImage::Assign(const TPXFtImage& source) {
    // TComplexPlane declares a move constructor and so has no copy assignment. The vector is
    // therefore copied as a whole and moved in. If memory runs out, this happens before a field
    // has changed.
    fPlanes = std::vector<TComplexPlane>(source.fPlanes);
    fImageType = source.fImageType;
    fSide = source.fSide;
    fLightest = source.fLightest;
    fImageArea = source.fImageArea;
    OnProgress = source.OnProgress;
}

// Reduces to a third, but not below 128 for the longer side: 3000 x 1500 becomes 1000 x 500, while
// 300 x 150 becomes 128 x 64. Smaller images are enlarged.
TSize TPXFtImage::CalcSuitableSourceSize(TSize original) {
    const int longer = std::max({original.Width, original.Height, 1}), reduced = std::max(longer / 3, 128);
    return {int(int64_t(original.Width) * reduced / longer),
            int(int64_t(original.Height) * reduced / longer)};
}

// The transform needs a power of two: 640 x 480 gives 1024. An empty image gives 1.
int TPXFtImage::CalcFFTImageSize(TSize image) {
    return int(std::bit_ceil(unsigned(std::clamp(std::max(image.Width, image.Height), 1, 1 << 30))));
}

void TPXFtImage::Transform(TComplexPlane& plane, size_t index, TComplexPlane::TDirection direction) {
    const TPercentEvent onPercent = [this](int percent) { Fire(OnProgress, this, percent); };
    TPercentReporter report(onPercent);
    plane.Transform(direction, [&](double done) {
        // Each plane counts as an equal part. Half of the second of three planes is (1 + 0.5) *
        // 100 / 3 = 50 percent.
        if (OnProgress)
            report((double(index) + done) * 100 / double(PlaneCount()));
    });
}

void TPXFtImage::BuildFT(const TPXBitmap& bitmap, TPXFtImageType imageType) {
    // The old planes go before new ones are allocated, and the new ones are stored only when all
    // are complete. An exception in between leaves the object without planes, which the other
    // methods check for or skip.
    fPlanes.clear();
    fImageType = bitmap.IsEmpty() ? pxitUnknown : imageType;
    fSide = CalcFFTImageSize({bitmap.Width(), bitmap.Height()});
    // Centres the image: 640 x 480 in a square of 1024 begins at 192, 272.
    const int left = (fSide - bitmap.Width()) / 2, top = (fSide - bitmap.Height()) / 2;
    fImageArea = {left, top, left + bitmap.Width(), top + bitmap.Height()};
    const auto visible = WithVisibleColors(bitmap);
    std::vector<TComplexPlane> planes;
    for (size_t i = 0; i < PlaneCount(); ++i) {
        TComplexPlane& plane = planes.emplace_back(fSide);
        fLightest[i] = LoadPlane(*visible, ChannelOf(fImageType, i), fImageArea, plane);
        Transform(plane, i, TComplexPlane::TDirection::Forward);
    }
    fPlanes = std::move(planes);
}

void TPXFtImage::GetFTImage(TPXBitmap& bitmap) const {
    if (fPlanes.empty())
        return;
    auto spectrum = NewBitmap(fSide, fSide, px24RGB);
    for (size_t i = 0; i < fPlanes.size(); ++i) {
        // Measuring overwrites the real parts, so it works on a copy and the frequencies stay
        // available.
        TComplexPlane plane(fPlanes[i]);
        TValueRange range = MeasurePlane(plane, [](double real, double imaginary) {
            const double power = real * real + imaginary * imaginary;
            return power > 0 ? float(std::log(power) / 4) : 0; // logarithm of the magnitude's root
        });
        if (std::fabs(range.Lowest) <= 0.00001)
            range.Lowest = 0;
        StorePlane(plane, SquareOf(plane), range, ChannelOf(fImageType, i), *spectrum);
    }
    bitmap.RemoveAlphaChannel();
    bitmap.TakePixels(*spectrum);
}

void TPXFtImage::BuildBitmap(TPXBitmap& bitmap) {
    if (fPlanes.empty())
        return;
    // The middle holds the zero frequency, the sum of all pixels. Once a filter such as HiPass has
    // cleared it in every plane, the values lie on both sides of 0 and the original levels can't
    // be restored. Their magnitudes are then stretched to the full range, and the signs needn't be
    // undone.
    const bool hasMean = std::any_of(fPlanes.begin(), fPlanes.end(), [middle = fSide / 2](auto& plane) {
        return plane.Real(middle)[middle] != 0 || plane.Imaginary(middle)[middle] != 0;
    });
    auto pixels = NewBitmap(fImageArea.Width(), fImageArea.Height(), px24RGB);
    for (size_t i = 0; i < fPlanes.size(); ++i) {
        // Transforming a copy lets callers go on filtering the same frequencies and build again.
        TComplexPlane plane(fPlanes[i]);
        Transform(plane, i, TComplexPlane::TDirection::Inverse);
        const TValueRange range =
            hasMean ? RestoreSigns(plane, fLightest[i])
                    : MeasurePlane(plane, [](float real, float) { return std::fabs(real); });
        StorePlane(plane, fImageArea, range, ChannelOf(fImageType, i), *pixels);
    }
    bitmap.SetAlphaLocation(iaAlphaChannel);
    if (TPXBitmap* alpha = bitmap.AlphaChannelOpt())
        alpha->Resample(pixels->Width(), pixels->Height(), rfNone);
    bitmap.TakePixels(*pixels);
}

// Returns pointers into the planes, so writing through them edits the frequencies. They hold until
// BuildFT or Assign replaces the planes. Outside the square they are null.
TPXComplexColor TPXFtImage::GetComplexImage(int x, int y) {
    if (fPlanes.empty() || !SquareOf(fPlanes[0]).Contains({x, y}))
        return {};
    auto real = [&](size_t plane) { return fPlanes[plane].Real(y) + x; };
    auto imaginary = [&](size_t plane) { return fPlanes[plane].Imaginary(y) + x; };
    if (fImageType == pxitGrayscale)
        return {.imag_gray = imaginary(0), .real_gray = real(0)};
    // The fields are filled from planes 0, 2 and 1, not in the order of Channels.
    return {real(0), imaginary(0), real(2), imaginary(2), real(1), imaginary(1)};
}

// The box includes its right and bottom.
template <typename Test>
void TPXFtImage::SetWhere(const TRect& box, float real, float imaginary, Test isMeant) {
    // Cutting the box to the plane allows callers to pass any corners, and fSide itself as the
    // inclusive end.
    for (int y = std::max(box.Top, 0); y <= std::min(box.Bottom, fSide - 1); ++y)
        for (int x = std::max(box.Left, 0); x <= std::min(box.Right, fSide - 1); ++x)
            if (isMeant(x, y))
                for (TComplexPlane& plane : fPlanes) {
                    plane.Real(y)[x] = real;
                    plane.Imaginary(y)[x] = imaginary;
                }
}

// Clears the middle as well unless the radius is negative, so BuildBitmap then stretches
// magnitudes.
void TPXFtImage::HiPass(int radius) {
    SetWhere({0, 0, fSide, fSide}, 0, 0, [&](int x, int y) { return IsWithin(radius, x, y, fSide); });
}

void TPXFtImage::LoPass(int radius) {
    SetWhere({0, 0, fSide, fSide}, 0, 0, [&](int x, int y) { return !IsWithin(radius, x, y, fSide); });
}

void TPXFtImage::ClearZone(int x1, int y1, int x2, int y2, float real, float imaginary) {
    SetWhere({x1, y1, x2, y2}, real, imaginary, [](int, int) { return true; });
}

void TPXFtImage::ClearZone(const TPXMask& mask, float real, float imaginary) {
    SetWhere(mask.Box(), real, imaginary, [&](int x, int y) { return mask.IsPointInside(x, y); });
}

}
