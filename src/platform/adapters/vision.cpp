// The vision library is OpenCV, whose failed checks raise cv::Exception.
#include "platform/engines/vision.h"

#include <cmath>
#include <new>
#include <vector>

#include <opencv2/core.hpp>
#include <opencv2/core/utility.hpp>
#include <opencv2/imgproc.hpp>
#include <opencv2/photo.hpp>

namespace pixolan {

namespace {

// Implements the engine's picture operations on OpenCV matrices. Each image is a TMatrixImage,
// which pairs the caller's layout with a matrix. Warp, Inpaint and Denoise go through Derived,
// which allocates a result like the source, has it filled and wraps it with the same layout, so
// the source stays as it is. Guarded surrounds this work and the creation of images, to translate
// the library's exceptions. Warp uses a perspective mapping for four points, and otherwise a chain
// of thin plate splines that is evaluated on a coarse grid.
static_assert(vdByte == CV_8U && vdWord == CV_16U && vdFloat == CV_32F);

// Converts the library's exceptions to those of this engine.
template <typename Work>
auto Guarded(Work work) {
    try {
        return work();
    } catch (const cv::Exception& error) {
        // Lack of memory is reported like any other failed allocation in C++. Exceptions of other
        // types pass through unchanged.
        if (error.code == cv::Error::StsNoMem)
            throw std::bad_alloc();
        throw EPlatformError(QStringLiteral("Vision library: ") + QString::fromStdString(error.err));
    }
}

// The library has no matrices of bits, so its matrix holds the bytes.
cv::Size SizeOf(const TVisionLayout& layout) {
    // A row of 10 bits takes (10 + 7) / 8 = 2 bytes. The sum has 64 bits, as adding 7 could
    // overflow an int.
    return {layout.Depth == vdBit ? int((int64_t(layout.Width) + 7) / 8) : layout.Width, layout.Height};
}

int TypeOf(const TVisionLayout& layout) {
    // Depths other than bits are passed on as they are, which the assertion on their values above
    // permits.
    return CV_MAKETYPE(layout.Depth == vdBit ? CV_8U : int(layout.Depth), layout.Channels);
}

// The layout is kept beside the matrix, as the matrix alone can't tell packed bits from bytes.
class TMatrixImage final : public TPXVisionImage {
public:
    TMatrixImage(const TVisionLayout& layout, cv::Mat matrix) : fLayout(layout), fMatrix(std::move(matrix)) {}

    TVisionLayout Layout() const override { return fLayout; }
    // Counts the bytes of the pixels only. Over foreign memory, the step from row to row may be
    // larger.
    int64_t RowLen() const override { return fMatrix.cols * int64_t(fMatrix.elemSize()); }
    uint8_t* Row(int y) override { return fMatrix.ptr(y); }
    const cv::Mat& Matrix() const { return fMatrix; }

private:
    TVisionLayout fLayout;
    cv::Mat fMatrix;
};

const cv::Mat& MatrixOf(const TPXVisionImage& image) {
    // The cast isn't checked, so every image passed to this engine must have been created by it.
    return static_cast<const TMatrixImage&>(image).Matrix();
}

// `work` fills the matrix of an image with the layout of `image`.
template <typename Work>
std::shared_ptr<TPXVisionImage> Derived(const TPXVisionImage& image, Work work) {
    return Guarded([&] {
        // The new matrix isn't cleared, so `work` must write all of it. WarpBySpline relies on the
        // memory being there already, as it fills the result band by band.
        cv::Mat result(MatrixOf(image).size(), MatrixOf(image).type());
        work(MatrixOf(image), result);
        return std::make_shared<TMatrixImage>(image.Layout(), result);
    });
}

// The smoothest mapping of the plane that moves each point of `from` to the matching point of `to`.
class TThinPlateSpline {
public:
    // `scale` is about the distance between the points, which keeps the equations well conditioned.
    TThinPlateSpline(std::span<const QPointF> from, std::span<const QPointF> to, double scale)
        : fScale(scale) {
        for (const QPointF& point : from)
            fKnots.push_back(point / scale);
        const int count = int(from.size());
        // The three extra rows belong to the functions 1, x and y. Their targets stay 0, which
        // keeps the weights of the knots from adding a linear part of their own.
        cv::Mat1d system(count + 3, count + 3, 0.0), targets(count + 3, 2, 0.0);
        for (int i = 0; i < count; ++i) {
            // The matrix is symmetric, so each value is set in both places. The 3 x 3 corner at
            // the lower right stays 0.
            for (int k = 0; k < count + 3; ++k)
                system(i, k) = system(k, i) = Basis(k, fKnots[size_t(i)]);
            targets(i, 0) = to[size_t(i)].x();
            targets(i, 1) = to[size_t(i)].y();
        }
        // This method also finds a solution when points coincide.
        cv::solve(system, targets, fWeights, cv::DECOMP_SVD);
    }

    QPointF operator()(QPointF point) const {
        QPointF sum;
        // The point is scaled like the knots, but the result isn't scaled back, as the targets
        // were never scaled.
        for (int k = 0; k < fWeights.rows; ++k)
            sum += Basis(k, point / fScale) * QPointF(fWeights(k, 0), fWeights(k, 1));
        return sum;
    }

private:
    // There is one function for each knot, then 1, x and y.
    double Basis(int index, QPointF point) const {
        // With 5 knots, the indices 5, 6 and 7 stand for 1, x and y.
        if (const int linear = index - int(fKnots.size()); linear >= 0)
            return linear == 0 ? 1 : linear == 1 ? point.x() : point.y();
        const QPointF way = point - fKnots[size_t(index)];
        const double squared = QPointF::dotProduct(way, way);
        // The function tends to 0 at its knot, where the logarithm itself would be infinite.
        return squared > 0 ? squared * std::log(squared) : 0;
    }

    double fScale;
    std::vector<QPointF> fKnots;
    cv::Mat1d fWeights;
};

// Moves each point of `from` to the matching point of `to`, by several splines with small steps. A single
// spline would fold the plane where a point is moved far.
class TSmoothWay {
public:
    TSmoothWay(std::span<const QPointF> from, std::span<const QPointF> to, double scale) {
        const auto length = [](QPointF way) { return std::hypot(way.x(), way.y()); };
        // Starting at `scale` gives a single point a usable distance. Points that coincide are
        // passed over below, as a distance of 0 would be a divisor.
        double farthest = 0, nearest = scale;
        for (size_t i = 0; i < from.size(); ++i) {
            farthest = std::max(farthest, length(to[i] - from[i]));
            for (size_t k = 0; k < i; ++k)
                if (const double distance = length(from[i] - from[k]); distance > 0)
                    nearest = std::min(nearest, distance);
        }
        constexpr double SmallPart = 0.25, MostSteps = 20;
        // If the farthest point moves by 100 and the nearest two are 50 apart, there are 100 /
        // 12.5 = 8 steps. Points that don't move still need one spline, and the upper limit bounds
        // the work for each mapped point.
        const int count = int(std::clamp(farthest / (nearest * SmallPart), 1.0, MostSteps));
        // Step 0 gives `from` and step `count` gives `to`, so each spline begins where the one
        // before ends.
        const auto placesAfter = [&](int step) {
            std::vector<QPointF> places;
            for (size_t i = 0; i < from.size(); ++i)
                places.push_back(from[i] + (to[i] - from[i]) * step / count);
            return places;
        };
        for (int step = 0; step < count; ++step)
            fSteps.emplace_back(placesAfter(step), placesAfter(step + 1), scale);
    }

    cv::Vec2f operator()(QPointF point) const {
        for (const TThinPlateSpline& step : fSteps)
            point = step(point);
        return {float(point.x()), float(point.y())};
    }

private:
    std::vector<TThinPlateSpline> fSteps;
};

// The value matters only when the mode is cv::BORDER_CONSTANT.
struct TBorder {
    int Mode;
    cv::Scalar Value;
};

// Only the corners of small cells are mapped exactly, as the mapping is nearly linear within them.
void WarpBySpline(const cv::Mat& source, cv::Mat& result, const TSmoothWay& sourceOf, const TBorder& border) {
    // Bands keep the map small for large pictures. Their height is a multiple of the cell, so
    // neighbouring bands share the corners on their border.
    constexpr int Cell = 8, BandHeight = 32 * Cell;
    for (int top = 0; top < source.rows; top += BandHeight) {
        const int height = std::min(BandHeight, source.rows - top);
        // There is one more corner than cells each way: a height of 256 has 32 cells and 255 / 8 +
        // 2 = 33 rows of corners. So the last pixels also have corners below and to the right.
        cv::Mat2f corners((height - 1) / Cell + 2, (source.cols - 1) / Cell + 2), map(height, source.cols);
        // The library may run this on several threads, so each call writes only its own element.
        // `at` holds the row first, then the column.
        corners.forEach([&](cv::Vec2f& corner, const int* at) {
            corner = sourceOf(QPointF(at[1] * Cell, top + at[0] * Cell));
        });
        map.forEach([&](cv::Vec2f& place, const int* at) {
            const cv::Vec2f* above = &corners(at[0] / Cell, at[1] / Cell);
            // Stepping a whole row ahead like this needs a matrix without gaps, which a newly
            // allocated one is.
            const cv::Vec2f* below = above + corners.cols;
            const float down = float(at[0] % Cell) / Cell, across = float(at[1] % Cell) / Cell;
            const cv::Vec2f left = above[0] + (below[0] - above[0]) * down;
            place = left + (above[1] + (below[1] - above[1]) * down - left) * across;
        });
        // The whole source is passed, as a band may draw on any part of it. The map accordingly
        // holds places in the full picture.
        cv::remap(source, result.rowRange(top, top + height), map, {}, cv::INTER_LINEAR, border.Mode,
                  border.Value);
    }
}

std::vector<cv::Point2f> PointsOf(std::span<const QPointF> points) {
    std::vector<cv::Point2f> converted;
    for (const QPointF& point : points)
        converted.emplace_back(float(point.x()), float(point.y()));
    return converted;
}

class TOpenCVEngine final : public IVisionEngine {
public:
    // The thread sanitizer doesn't see that the library waits for its threads.
#ifdef __SANITIZE_THREAD__
    TOpenCVEngine() {
        cv::setNumThreads(1);
    }
#endif

    QString Version() const override {
        return QString::fromStdString(cv::getVersionString());
    }

    std::shared_ptr<TPXVisionImage> CreateImage(const TVisionLayout& layout) override {
        // The pixels of the new image are not initialised.
        return Guarded(
            [&] { return std::make_shared<TMatrixImage>(layout, cv::Mat(SizeOf(layout), TypeOf(layout))); });
    }

    std::shared_ptr<TPXVisionImage> CreateImageOver(const TVisionLayout& layout, uint8_t* firstRow,
                                                    int64_t rowStep) override {
        // The matrix neither copies nor frees this memory, so it must outlive the image and all
        // that shares its matrix. `rowStep` is in bytes.
        return Guarded([&] {
            return std::make_shared<TMatrixImage>(
                layout, cv::Mat(SizeOf(layout), TypeOf(layout), firstRow, size_t(rowStep)));
        });
    }

    std::shared_ptr<TPXVisionImage> Warp(const TPXVisionImage& image, std::span<const QPointF> from,
                                         std::span<const QPointF> to, const TPXVisionImage* fill) override {
        return Derived(image, [&](const cv::Mat& source, cv::Mat& result) {
            // cv::sum adds up all pixels for each channel, so a `fill` of a single pixel yields
            // just its colour. Without it, the pixels at the edge are repeated outwards.
            const TBorder border =
                fill ? TBorder{cv::BORDER_CONSTANT, cv::sum(MatrixOf(*fill))} : TBorder{cv::BORDER_REPLICATE};
            // Both ways need the place in the source for each pixel of the result, so `to` comes
            // before `from`. The flag WARP_INVERSE_MAP tells the library that the matrix already
            // leads that way.
            if (from.size() == 4)
                cv::warpPerspective(source, result, cv::getPerspectiveTransform(PointsOf(to), PointsOf(from)),
                                    source.size(), cv::INTER_LINEAR | cv::WARP_INVERSE_MAP, border.Mode,
                                    border.Value);
            else
                WarpBySpline(source, result, {to, from, double(std::max(source.cols, source.rows))}, border);
        });
    }

    std::shared_ptr<TPXVisionImage> Inpaint(const TPXVisionImage& image, const TPXVisionImage& mask,
                                            int radius, int method) override {
        // Pixels where the mask isn't 0 are filled in from their surroundings. Any method but 1
        // selects INPAINT_NS.
        return Derived(image, [&](const cv::Mat& source, cv::Mat& result) {
            cv::inpaint(source, MatrixOf(mask), result, radius,
                        method == 1 ? cv::INPAINT_TELEA : cv::INPAINT_NS);
        });
    }

    std::shared_ptr<TPXVisionImage> Denoise(const TPXVisionImage& image, double strength,
                                            double colorStrength, int patchSize, int windowSize) override {
        return Derived(image, [&](const cv::Mat& source, cv::Mat& result) {
            // The library builds its colour tables on first use, which several threads must not do at once.
            [[maybe_unused]] static const bool hasTables = [] {
                // C++ runs the initialiser of a local static once, while other threads wait for
                // it. Converting a single pixel is enough to have the tables built.
                cv::Mat lab;
                cv::cvtColor(cv::Mat3b::zeros(1, 1), lab, cv::COLOR_LBGR2Lab);
                return true;
            }();
            cv::fastNlMeansDenoisingColored(source, result, float(strength), float(colorStrength), patchSize,
                                            windowSize);
        });
    }
};

}

}

PIXOLAN_ENGINE(pixolan::TOpenCVEngine)
