// TPixolanProc: measuring and comparing.

#include <cmath>

#include "bitmap/mask/mask.h"
#include "foundation/colors/color_spaces.h"
#include "processing/analysis/comparison.h"
#include "processing/analysis/regions.h"
#include "processing/analysis/skew.h"
#include "processing/analysis/statistics.h"
#include "processing/pixolanproc.h"
#include "processing/rows/bands.h"
#include "processing/tone/white_balance.h"

namespace pixolan {

TRGB TPixolanProc::CalcAverageRGB(int sampleCount) {
    constexpr int fromBorder = -9;
    TOperation operation = BeginImageAnalysis({px24RGB});
    if (!operation)
        return {};
    const TPXMask* mask = operation.IsCopy() ? operation.Mask() : nullptr;
    TRGB color =
        sampleCount > 0
            ? CalcAverageColorSampled(operation.Bitmap(), operation.Region(), sampleCount, false, mask).Color
        : sampleCount == fromBorder ? EstimateBackgroundColor(operation.Bitmap())
                                    : CalcAverageColor(operation.Bitmap(), operation.Region(), mask);
    operation.Commit();
    return color;
}

double TPixolanProc::CalcStdDev() {
    TOperation operation = BeginImageAnalysis({px24RGB});
    if (!operation)
        return 0;
    const TPXBitmap& bitmap = operation.Bitmap();
    const TPXMask* mask = operation.IsCopy() ? operation.Mask() : nullptr;
    TRect region = ClipToBitmap(operation.Region(), bitmap);
    TChannelFactors mean = CalcChannelMeans(bitmap);
    double blue = 0, green = 0, red = 0, count = 0;
    for (int y = region.Top; y < region.Bottom; ++y) {
        const TRGB* row = bitmap.Row<TRGB>(y);
        for (int x = region.Left; x < region.Right; ++x) {
            if (mask && !mask->IsPointInside(x + mask->X1, y + mask->Y1))
                continue;
            blue += (row[x].b - mean.Blue) * (row[x].b - mean.Blue);
            green += (row[x].g - mean.Green) * (row[x].g - mean.Green);
            red += (row[x].r - mean.Red) * (row[x].r - mean.Red);
            ++count;
        }
    }
    operation.Commit();
    return count == 0 ? 0 : (std::sqrt(blue / count) + std::sqrt(green / count) + std::sqrt(red / count)) / 3;
}

TPXHistogram TPixolanProc::GetHistogram(THistogramKind content) {
    if (!PrepareProcBitmap({px8g, px16g, px24RGB}))
        return {};
    TSelection selection = GetReSel();
    return CalcHistogram(*fPXBitmap, selection.Rect, content, selection.Active ? selection.Mask : nullptr);
}

int TPixolanProc::CalcImageNumColors() {
    TOperation operation = BeginImageAnalysis({px1g, px24RGB});
    if (!operation)
        return 0;
    int count = CountImageColors(operation.Bitmap(), operation.Region());
    operation.Commit();
    return count;
}

double TPixolanProc::CalcImageTransparency(uint8_t maxAlpha) {
    TOperation operation = BeginWholeImageAnalysis({px1g, px24RGB});
    if (!operation)
        return 0;
    int64_t count = 0;
    if (const TPXBitmap* alpha = fPXBitmap->AlphaChannelOpt())
        for (int y = 0; y < alpha->Height(); ++y)
            for (int x = 0; x < alpha->Width(); ++x)
                count += alpha->Scanline(y)[x] <= maxAlpha;
    double pixels = double(fPXBitmap->Width()) * fPXBitmap->Height();
    operation.Commit();
    return count == 0 ? 0 : double(count) / pixels * 100;
}

TDensityProfiles TPixolanProc::CalcDensityHistogram(int rowsMax, int columnsMax) {
    TOperation operation = BeginImageAnalysis({});
    if (!operation)
        return {};
    TDensityProfiles profiles = CalcDensityProfiles(operation.Bitmap(), operation.Region(), OnPercent());
    auto scale = [](std::vector<int>& sums, int max) {
        int largest = sums.empty() ? 0 : *std::max_element(sums.begin(), sums.end());
        for (int& sum : sums)
            sum = largest == 0 ? 0 : int(double(sum) / largest * max + 1e-9);
    };
    scale(profiles.Rows, rowsMax);
    scale(profiles.Columns, columnsMax);
    operation.Commit();
    return profiles;
}

TColorShare TPixolanProc::GetDominantColor(std::span<const TColor> excludeColors) {
    TOperation operation = BeginWholeImageAnalysis({px1g, px24RGB});
    if (!operation)
        return {};
    TColorFilter filter;
    filter.ExcludeColors = excludeColors;
    std::vector<TColorShare> found = FindDominantColors(*fPXBitmap, GetReSel().Rect, 1, filter);
    operation.Commit();
    return found.empty() ? TColorShare() : found[0];
}

std::vector<TColor> TPixolanProc::GetDominantColors(int count, double excludeLighterThan,
                                                    double excludeDarkerThan) {
    TOperation operation = BeginWholeImageAnalysis({px24RGB});
    if (!operation)
        return {};
    std::vector<TColor> colors;
    for (const TColorShare& share :
         FindDominantColors(*fPXBitmap, GetReSel().Rect, count, {excludeLighterThan, excludeDarkerThan, {}}))
        colors.push_back(share.Color);
    operation.Commit();
    return colors;
}

std::optional<TImageErrors> TPixolanProc::ComputeImageEquality(const TPXBitmap& second) {
    TOperation operation = BeginWholeImageAnalysis({});
    if (!operation)
        return {};
    std::optional<TImageErrors> errors = CalcImageErrorStats(*fPXBitmap, second);
    operation.Commit();
    return errors;
}

double TPixolanProc::CompareWith(const TPXBitmap& second, const TCompareOptions& options) {
    TOperation operation = BeginWholeImageAnalysis({});
    if (!operation)
        return -1;
    double likeness = CompareBitmaps(*fPXBitmap, second, options);
    operation.Commit();
    return likeness;
}

double TPixolanProc::CompareWith(const TRect& rect, const TPXBitmap& second, const TRect& secondRect,
                                 const TCompareOptions& options) {
    TOperation operation = BeginWholeImageAnalysis({});
    if (!operation)
        return -1;
    TCompareOptions withoutAlpha = options;
    withoutAlpha.CheckAlpha = false;
    double likeness = CompareBitmapRects(*fPXBitmap, rect, second, secondRect, withoutAlpha);
    operation.Commit();
    return likeness;
}

double TPixolanProc::CompareHistogramWith(const TPXBitmap& second, TPXCmpMode mode, bool grayScale) {
    TOperation operation = BeginWholeImageAnalysis({px24RGB});
    if (!operation)
        return 0;
    double likeness = 1 - CompareBitmapHistograms(*fPXBitmap, second, mode, grayScale);
    operation.Commit();
    return likeness;
}

// ---- Scanned pages ----

double TPixolanProc::SkewDetection(int resampleWidth, int angleRange, double precision, bool edgeDetect) {
    TOperation operation = BeginImageAnalysis({px1g, px24RGB});
    if (!operation)
        return 0;
    const double angle =
        DetectSkew(operation.Bitmap(), {resampleWidth, angleRange, precision, edgeDetect}, OnPercent());
    operation.Commit();
    return angle;
}

double TPixolanProc::SkewDetectionFine(double startingAngle, double resolution, int range, bool maxQuality) {
    TOperation operation = BeginImageAnalysis({px1g, px24RGB});
    if (!operation)
        return startingAngle;
    const double angle =
        DetectSkewFine(operation.Bitmap(), {startingAngle, resolution, range, maxQuality}, OnPercent());
    operation.Commit();
    return angle;
}

int TPixolanProc::CalcOrientation() {
    TOperation operation = BeginWholeImageAnalysis({});
    if (!operation)
        return 0;
    const int angle = DetectOrientation(operation.Bitmap(), OnPercent());
    operation.Commit();
    return angle;
}

// ---- Objects ----

static std::vector<TRect> FindObjects(TPixolanProc& proc, const TObjectSearch& search) {
    auto operation = proc.BeginImageAnalysis({});
    if (!operation)
        return {};
    std::vector<TRect> boxes = FindObjectBoxes(operation.Bitmap(), search);
    operation.Commit();
    return boxes;
}

std::vector<TRect> TPixolanProc::SeparateObjects(int quality, bool mergeCommonAreas, int minSize) {
    return FindObjects(*this, {quality, mergeCommonAreas, minSize, std::nullopt});
}

std::vector<TRect> TPixolanProc::SeparateObjects(int quality, bool mergeCommonAreas, TRGB backgroundBegin,
                                                 TRGB backgroundEnd, int minSize) {
    return FindObjects(*this, {quality, mergeCommonAreas, minSize, {{backgroundBegin, backgroundEnd}}});
}

}
