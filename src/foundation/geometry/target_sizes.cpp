#include "foundation/geometry/measuring.h"

#include <algorithm>

namespace pixolan {

namespace {

// The side that belongs to `request` on the other axis, at least 1.
int FollowingSide(int source, int request, int sourceOfRequest) {
    return sourceOfRequest == 0 ? source : std::max(1, int(int64_t(source) * request / sourceOfRequest));
}

// Returns the factor when the `along` side limits a plain fit and up to `cropPercent` of it may be cut.
double CropFitFactor(int along, int boxAlong, int across, int boxAcross, int cropPercent) {
    if (cropPercent == 0)
        return double(boxAlong) / along;
    constexpr double everything = 1000;
    double factor = cropPercent == 100 ? everything : boxAlong / ((100 - cropPercent) * double(along) / 100);
    return std::min(factor, double(boxAcross) / across);
}

}

TSize CalcTargetSize(TSize source, TSize request, bool keepAspect) {
    if (request.Width > 0 && request.Height > 0)
        return keepAspect ? CalcProportionalFit(source, request) : request;
    if (request.Width < 0 && request.Height > 0)
        return {FollowingSide(source.Width, request.Height, source.Height), request.Height};
    if (request.Width > 0 && request.Height < 0)
        return {request.Width, FollowingSide(source.Height, request.Width, source.Width)};
    return source;
}

TSize CalcProportionalFit(TSize source, TSize box) {
    if (source.Width == 0 || source.Height == 0)
        return {};
    double factor = std::min(double(box.Width) / source.Width, double(box.Height) / source.Height);
    auto side = [factor](int length, int limit) {
        return std::max(1, std::min(limit, RoundCoordinate(length * factor)));
    };
    return {side(source.Width, box.Width), side(source.Height, box.Height)};
}

int CalcScaleDownFactor(TSize source, TSize box) {
    if (box.Width <= 0 || box.Height <= 0)
        return 1;
    TSize fitted = CalcProportionalFit(source, box);
    for (int factor : {8, 4, 2})
        if (source.Width / factor >= fitted.Width && source.Height / factor >= fitted.Height)
            return factor;
    return 1;
}

TCropFit CalcCropFitSize(TSize source, TSize box, int cropPercent) {
    if (source.Width == 0 || source.Height == 0 || box.Width == 0 || box.Height == 0)
        return {};
    cropPercent = std::min(cropPercent, 100);
    bool widthLimits = double(source.Width) / box.Width > double(source.Height) / box.Height;
    double factor = widthLimits
                        ? CropFitFactor(source.Width, box.Width, source.Height, box.Height, cropPercent)
                        : CropFitFactor(source.Height, box.Height, source.Width, box.Width, cropPercent);
    TSize scaled{RoundCoordinate(source.Width * factor), RoundCoordinate(source.Height * factor)};
    return {{std::min(scaled.Width, box.Width), std::min(scaled.Height, box.Height)}, scaled};
}

}
