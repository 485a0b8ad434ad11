// TPixolanProc: measuring and comparing.

#include <algorithm>
#include <array>
#include <cmath>

#include "bitmap/mask/mask.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/measuring.h"
#include "processing/analysis/comparison.h"
#include "processing/analysis/regions.h"
#include "processing/analysis/skew.h"
#include "processing/analysis/statistics.h"
#include "processing/component/processed_view.h"
#include "processing/geometry/mixing.h"
#include "processing/pixolanproc.h"
#include "processing/rows/bands.h"
#include "processing/rows/pixel_rows.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

// Returns the page as it looks on paper: transparent parts become white.
static std::shared_ptr<const TPXBitmap> OnPaper(const TPXBitmap& page) {
    if (!IsTranslucent(page))
        return {std::shared_ptr<void>(), &page}; // borrowed
    auto copy = std::make_shared<TPXBitmap>(page);
    copy->SetPixelFormat(px24RGB);
    copy->RemoveAlphaChannel(true, clWhite);
    return copy;
}

TRGB TPixolanProc::CalcAverageRGB(int sampleCount) {
    constexpr int fromBorder = -9;
    TAnalysis analysis = BeginImageAnalysis({px24RGB});
    if (!analysis)
        return {};
    const TPXMask* mask = analysis.Mask();
    TRGB color =
        sampleCount > 0
            ? CalcAverageColorSampled(analysis.Bitmap(), analysis.Region(), sampleCount, false, mask).Color
        : sampleCount == fromBorder ? EstimateBackgroundColor(analysis.Bitmap())
                                    : CalcAverageColor(analysis.Bitmap(), analysis.Region(), mask);
    analysis.Commit();
    return color;
}

double TPixolanProc::CalcStdDev() {
    TAnalysis analysis = BeginImageAnalysis({px24RGB});
    if (!analysis)
        return 0;
    const TPXBitmap& bitmap = analysis.Bitmap();
    const TPXMask* mask = analysis.Mask();
    const TRect region = ClipToBitmap(analysis.Region(), bitmap);
    const TOpacities opacities(bitmap);
    std::array<double, 3> sums{}, squares{};
    double count = 0;
    for (int y = region.Top; y < region.Bottom; ++y) {
        const auto* row = bitmap.Row<std::array<uint8_t, 3>>(y);
        opacities.ForEachSeen(y, region.Left, region.Right, [&](int x) {
            if (mask && !mask->IsPointInside(x + mask->X1, y + mask->Y1))
                return;
            for (size_t i = 0; i < 3; ++i) {
                sums[i] += row[x][i];
                squares[i] += row[x][i] * row[x][i];
            }
            ++count;
        });
    }
    analysis.Commit();
    double deviations = 0;
    for (size_t i = 0; i < 3 && count > 0; ++i)
        deviations += std::sqrt(std::max(squares[i] / count - (sums[i] / count) * (sums[i] / count), 0.0));
    return deviations / 3;
}

TPXHistogram TPixolanProc::GetHistogram(THistogramKind content) {
    TAnalysis analysis = BeginWholeImageAnalysis({px8g, px16g, px24RGB});
    if (!analysis)
        return {};
    const TSelection selection = GetReSel();
    return CalcHistogram(analysis.Bitmap(), selection.Rect, content,
                         selection.Active ? selection.Mask.get() : nullptr);
}

int TPixolanProc::CalcImageNumColors() {
    TAnalysis analysis = BeginImageAnalysis({px1g, px24RGB});
    if (!analysis)
        return 0;
    int count = CountImageColors(analysis.Bitmap(), analysis.Region());
    analysis.Commit();
    return count;
}

double TPixolanProc::CalcImageTransparency(uint8_t maxAlpha) {
    TAnalysis analysis = BeginWholeImageAnalysis({px1g, px24RGB});
    if (!analysis)
        return 0;
    int64_t count = 0;
    const TPXBitmap& bitmap = analysis.Bitmap();
    if (const TPXBitmap* alpha = bitmap.AlphaChannelOpt())
        for (int y = 0; y < alpha->Height(); ++y)
            for (int x = 0; x < alpha->Width(); ++x)
                count += alpha->Scanline(y)[x] <= maxAlpha;
    double pixels = double(bitmap.Width()) * bitmap.Height();
    analysis.Commit();
    return count == 0 ? 0 : double(count) / pixels * 100;
}

TDensityProfiles TPixolanProc::CalcDensityHistogram(int rowsMax, int columnsMax) {
    TAnalysis analysis = BeginImageAnalysis({});
    if (!analysis)
        return {};
    TDensityProfiles profiles =
        CalcDensityProfiles(*OnPaper(analysis.Bitmap()), analysis.Region(), OnPercent());
    auto scale = [](std::vector<int>& sums, int max) {
        int largest = sums.empty() ? 0 : *std::max_element(sums.begin(), sums.end());
        for (int& sum : sums)
            sum = largest == 0 ? 0 : int(double(sum) / largest * max + 1e-9);
    };
    scale(profiles.Rows, rowsMax);
    scale(profiles.Columns, columnsMax);
    analysis.Commit();
    return profiles;
}

TColorShare TPixolanProc::GetDominantColor(std::span<const TColor> excludeColors) {
    TAnalysis analysis = BeginImageAnalysis({px1g, px24RGB});
    if (!analysis)
        return {};
    TColorFilter filter;
    filter.ExcludeColors = excludeColors;
    std::vector<TColorShare> found = FindDominantColors(analysis.Bitmap(), analysis.Region(), 1, filter);
    analysis.Commit();
    return found.empty() ? TColorShare() : found[0];
}

std::vector<TColor> TPixolanProc::GetDominantColors(int count, double excludeLighterThan,
                                                    double excludeDarkerThan) {
    TAnalysis analysis = BeginImageAnalysis({px24RGB});
    if (!analysis)
        return {};
    std::vector<TColor> colors;
    for (const TColorShare& share : FindDominantColors(analysis.Bitmap(), analysis.Region(), count,
                                                       {excludeLighterThan, excludeDarkerThan, {}}))
        colors.push_back(share.Color);
    analysis.Commit();
    return colors;
}

std::optional<TImageErrors> TPixolanProc::ComputeImageEquality(const TPXBitmap& second) {
    TAnalysis analysis = BeginWholeImageAnalysis({});
    if (!analysis)
        return {};
    std::optional<TImageErrors> errors = CalcImageErrorStats(analysis.Bitmap(), second);
    analysis.Commit();
    return errors;
}

double TPixolanProc::CompareWith(const TPXBitmap& second, const TCompareOptions& options) {
    TAnalysis analysis = BeginWholeImageAnalysis({});
    if (!analysis)
        return -1;
    double likeness = CompareBitmaps(analysis.Bitmap(), second, options);
    analysis.Commit();
    return likeness;
}

double TPixolanProc::CompareWith(const TRect& rect, const TPXBitmap& second, const TRect& secondRect,
                                 const TCompareOptions& options) {
    TAnalysis analysis = BeginWholeImageAnalysis({});
    if (!analysis)
        return -1;
    TCompareOptions withoutAlpha = options;
    withoutAlpha.CheckAlpha = false;
    double likeness = CompareBitmapRects(analysis.Bitmap(), rect, second, secondRect, withoutAlpha);
    analysis.Commit();
    return likeness;
}

double TPixolanProc::CompareHistogramWith(const TPXBitmap& second, TPXCmpMode mode, bool grayScale) {
    TAnalysis analysis = BeginWholeImageAnalysis({px24RGB});
    if (!analysis)
        return 0;
    double likeness = 1 - CompareBitmapHistograms(analysis.Bitmap(), second, mode, grayScale);
    analysis.Commit();
    return likeness;
}

// ---- Scanned pages ----

// Converts an angle from pixels to paper: `Rotate` turns a fax as it is on paper, where its lines are
// steeper.
static double StretchedAngle(double angle, double pixelHeight) {
    if (pixelHeight == 1)
        return angle;
    const double radians = DegreesToRadians(angle);
    return RadiansToDegrees(std::atan2(std::sin(radians) * pixelHeight, std::cos(radians)));
}

double TPixolanProc::SkewDetection(int resampleWidth, int angleRange, double precision, bool edgeDetect) {
    TAnalysis analysis = BeginImageAnalysis({px1g, px24RGB});
    if (!analysis)
        return 0;
    const double pixelHeight = fView ? fView->PixelHeight() : 1;
    const double angle = DetectSkew(*OnPaper(analysis.Bitmap()),
                                    {resampleWidth, angleRange, precision, edgeDetect}, OnPercent());
    analysis.Commit();
    return StretchedAngle(angle, pixelHeight);
}

double TPixolanProc::SkewDetectionFine(double startingAngle, double resolution, int range, bool maxQuality) {
    TAnalysis analysis = BeginImageAnalysis({px1g, px24RGB});
    if (!analysis)
        return startingAngle;
    const double pixelHeight = fView ? fView->PixelHeight() : 1;
    const double angle = DetectSkewFine(
        *OnPaper(analysis.Bitmap()),
        {StretchedAngle(startingAngle, 1 / pixelHeight), resolution, range, maxQuality}, OnPercent());
    analysis.Commit();
    return StretchedAngle(angle, pixelHeight);
}

int TPixolanProc::CalcOrientation() {
    TAnalysis analysis = BeginWholeImageAnalysis({});
    if (!analysis)
        return 0;
    const int angle = DetectOrientation(*OnPaper(analysis.Bitmap()), OnPercent());
    analysis.Commit();
    return angle;
}

// ---- Objects ----

static std::vector<TRect> FindObjects(TPixolanProc& proc, const TObjectSearch& search) {
    auto analysis = proc.BeginImageAnalysis({});
    if (!analysis)
        return {};
    // A grey scan must give the same objects as its copy in colours.
    auto page = OnPaper(analysis.Bitmap());
    if (page->PixelFormat() != px24RGB && (search.Background || page->PixelFormat() != px1g))
        page = CopyTo24Bit(*page);
    std::vector<TRect> boxes = FindObjectBoxes(*page, search);
    analysis.Commit();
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
