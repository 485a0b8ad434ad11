// The vision library is OpenCV.
#include "platform/engines/vision.h"

#include <new>

#include <opencv2/core.hpp>
#include <opencv2/core/utility.hpp>

namespace pixolan {

namespace {

static_assert(vdByte == CV_8U && vdWord == CV_16U && vdFloat == CV_32F);

// The library's exceptions end here.
template <typename Work>
auto Guarded(Work work) {
    try {
        return work();
    } catch (const cv::Exception& error) {
        if (error.code == cv::Error::StsNoMem)
            throw std::bad_alloc();
        throw EPlatformError(QStringLiteral("Vision library: ") + QString::fromStdString(error.err));
    }
}

// The library has no matrices of bits: theirs holds the bytes.
cv::Size SizeOf(const TVisionLayout& layout) {
    return {layout.Depth == vdBit ? int((int64_t(layout.Width) + 7) / 8) : layout.Width, layout.Height};
}

int TypeOf(const TVisionLayout& layout) {
    return CV_MAKETYPE(layout.Depth == vdBit ? CV_8U : int(layout.Depth), layout.Channels);
}

class TMatrixImage final : public TPXVisionImage {
public:
    TMatrixImage(const TVisionLayout& layout, cv::Mat matrix) : fLayout(layout), fMatrix(std::move(matrix)) {}

    TVisionLayout Layout() const override { return fLayout; }
    int64_t RowLen() const override { return fMatrix.cols * int64_t(fMatrix.elemSize()); }
    uint8_t* Row(int y) override { return fMatrix.ptr(y); }

private:
    TVisionLayout fLayout;
    cv::Mat fMatrix;
};

class TOpenCVEngine final : public IVisionEngine {
public:
    QString Version() const override { return QString::fromStdString(cv::getVersionString()); }

    std::shared_ptr<TPXVisionImage> CreateImage(const TVisionLayout& layout) override {
        return Guarded(
            [&] { return std::make_shared<TMatrixImage>(layout, cv::Mat(SizeOf(layout), TypeOf(layout))); });
    }

    std::shared_ptr<TPXVisionImage> CreateImageOver(const TVisionLayout& layout, uint8_t* firstRow,
                                                    int64_t rowStep) override {
        return Guarded([&] {
            return std::make_shared<TMatrixImage>(
                layout, cv::Mat(SizeOf(layout), TypeOf(layout), firstRow, size_t(rowStep)));
        });
    }
};

}

}

PIXOLAN_ENGINE(pixolan::TOpenCVEngine)
