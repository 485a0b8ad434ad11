// Runs tables, convolution, morphology and the Fourier transform on a photograph, against OpenCV on as many
// threads.
#include <QGuiApplication>
#include <QImage>

#include <opencv2/imgproc.hpp>

#include "processing/filters/complex_plane.h"
#include "processing/pixolanproc.h"
#include "race.h"

using namespace pixolan;

namespace {

// Our functions work in place and get a fresh copy for each round. The peer's target is allocated before.
void RaceOnPhoto(benchmark::State& state, const std::function<void(TPixolanProc&)>& ours,
                 const std::function<void(const cv::Mat&, cv::Mat&)>& peer) {
    QImage file = QImage(RacePhoto()).convertToFormat(QImage::Format_BGR888);
    if (file.isNull())
        return state.SkipWithError("the photograph is missing");
    // The matrix borrows the pixels of `file`, which must therefore outlive it. The length of a
    // line is passed because QImage pads lines to multiples of four bytes: 5641 pixels take 16923
    // bytes but occupy 16924.
    const cv::Mat source(file.height(), file.width(), CV_8UC3, file.bits(), size_t(file.bytesPerLine()));
    // OpenCV keeps a target that already has the right size and type, so the peer's time contains
    // no allocation.
    cv::Mat target = source.clone();
    // Stays empty until the last function given to Race fills it, which happens before each round
    // and outside the measured time.
    TPXBitmap photo;
    TPixolanProc proc(photo);
    Race(
        state, [&] { ours(proc); }, [&] { peer(source, target); },
        [&] {
            photo.CopyFromMemory(file.bits(), file.width(), file.height(), px24RGB, pxboTOPLEFT,
                                 file.bytesPerLine());
        });
}

void TableForEachChannel(benchmark::State& state) {
    cv::Mat table(1, 256, CV_8UC3);
    cv::randu(table, 0, 256);
    RaceOnPhoto(
        state, [](TPixolanProc& proc) { proc.AdjustTemperature(4000); },
        [&](const cv::Mat& source, cv::Mat& target) { cv::LUT(source, table, target); });
}

void Convolve5x5(benchmark::State& state) {
    std::vector<double> weights;
    // Gives irregular weights from 1 / 150 to 11 / 150, starting with 1, 8 and 4. They add up to
    // 145 / 150, so the result is slightly darker and bright areas aren't clipped.
    for (int i = 0; i < 25; ++i)
        weights.push_back((i * 7 % 11 + 1) / 150.0);
    RaceOnPhoto(
        state, [&](TPixolanProc& proc) { proc.Convolve(weights, 5, 5, 1); },
        [&](const cv::Mat& source, cv::Mat& target) {
            cv::filter2D(source, target, -1, cv::Mat(weights).reshape(1, 5), {-1, -1}, 0,
                         cv::BORDER_REPLICATE);
        });
}

void Maximum15(benchmark::State& state) {
    RaceOnPhoto(
        state, [](TPixolanProc& proc) { proc.Maximum(15); },
        [](const cv::Mat& source, cv::Mat& target) {
            // A reach of 15 pixels to each side of the centre makes a square of 2 * 15 + 1 = 31.
            cv::dilate(source, target, cv::Mat::ones(31, 31, CV_8U));
        });
}

void FourierPlane4096(benchmark::State& state) {
    constexpr int side = 4096;
    cv::Mat source(side, side, CV_32FC2);
    cv::randu(source, 0, 1);
    cv::Mat target = source.clone();
    TComplexPlane plane(side);
    // Our transform overwrites its input, so the plane is filled again before each round with 4096
    // * 4096 * 2 = 33 554 432 floats in one run from Real(0). The peer writes to a separate target
    // and keeps its source.
    Race(
        state, [&] { plane.Transform(TComplexPlane::TDirection::Forward); }, [&] { cv::dft(source, target); },
        [&] { std::copy_n(source.ptr<float>(), side * side * 2, plane.Real(0)); });
}

RACE(TableForEachChannel);
RACE(Convolve5x5);
RACE(Maximum15);
RACE(FourierPlane4096);

}

int main(int argc, char** argv) {
    // Qt reads this when the application object is created, so it must be set before.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QGuiApplication application(argc, argv);
    cv::setNumThreads(RaceThreads);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
