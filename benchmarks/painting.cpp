// Paints a picture of a photograph's size into a 3840 x 2160 window, against QPainter.
#include <cstring>

#include <QGuiApplication>
#include <QImage>
#include <QPainter>

#include <benchmark/benchmark.h>

#include "bitmap/pxxBitmaps.h"

using namespace pixolan;

namespace {

constexpr int Width = 5640, Height = 3172;
constexpr TPXRectangle Window{0, 0, 3840, 2160};

// The visible parts of the picture
constexpr TPXRectangle Parts[] = {{100, 100, 3840, 2160}, {0, 0, Width, Height}, {0, 0, 480, 270}};
// In the order of Parts, as the same index selects both. "One to one" takes 3840 x 2160 pixels for
// a window of that size, "fitted" reduces by about 1.47, and "800 %" enlarges 480 x 270 pixels
// eight times.
const char* const PartNames[] = {"one to one", "fitted", "800 %"};

// Holds the same pixels for both libraries, so that they differ only in how they paint.
struct TPictures {
    TPXBitmap Opaque{Width, Height, px24RGB};
    TPXBitmap Transparent;
    QImage QtOpaque{Width, Height, QImage::Format_BGR888};
    QImage QtTransparent{Width, Height, QImage::Format_ARGB32};

    TPictures() {
        // A linear congruential generator that relies on the wrapping of 32-bit unsigned numbers.
        // Its low bits repeat soon, so the highest byte is used; the first one is 1015568748 >> 24
        // = 60.
        uint32_t noise = 1;
        for (int y = 0; y < Height; ++y)
            for (int i = 0; i < Width * 3; ++i)
                Opaque.Scanline(y)[i] = uint8_t((noise = noise * 1664525 + 1013904223) >> 24);
        Transparent.Assign(Opaque);
        TPXBitmap& alpha = *Transparent.AlphaChannel();
        for (int y = 0; y < Height; ++y) {
            // Copies line by line, since the two libraries may pad their lines differently. The
            // order of the colours in px24RGB and in Format_BGR888 must agree for this.
            memcpy(QtOpaque.scanLine(y), Opaque.Scanline(y), size_t(Width) * 3);
            for (int x = 0; x < Width; ++x) {
                TRGB color = Opaque.Row<TRGB>(y)[x];
                // The opacity rises from 0 to 255 and starts again every 256 columns, so column
                // 300 gets 44. The Qt picture gets the same values through x & 255.
                alpha.Scanline(y)[x] = uint8_t(x);
                reinterpret_cast<QRgb*>(QtTransparent.scanLine(y))[x] =
                    qRgba(color.r, color.g, color.b, x & 255);
            }
        }
        alpha.SetFull(false);
    }
};

// Built at the first call and kept until the program ends. All cases share these pictures, so none
// may change them.
TPictures& Pictures() {
    static TPictures pictures;
    return pictures;
}

void Paint(benchmark::State& state, bool transparent) {
    const TPXBitmap& picture = transparent ? Pictures().Transparent : Pictures().Opaque;
    // Allocated once for all rounds. In the transparent case each round therefore blends over the
    // result of the one before.
    TPXBitmap window(Window.width, Window.height, px24RGB, clWhite);
    for (auto _ : state)
        picture.RenderToTPXBitmap(window, Window, Parts[state.range(0)]);
    state.SetLabel(PartNames[state.range(0)]);
}

void PaintWithQt(benchmark::State& state, bool transparent) {
    const QImage& picture = transparent ? Pictures().QtTransparent : Pictures().QtOpaque;
    TPXRectangle part = Parts[state.range(0)];
    QImage window(Window.width, Window.height, QImage::Format_BGR888);
    // The temporary painter is destroyed at the end of the statement, which finishes the painting
    // within the round. It sets no render hints, so Qt scales with its fast method.
    for (auto _ : state)
        QPainter(&window).drawImage(QRect(0, 0, Window.width, Window.height), picture,
                                    QRect(part.x, part.y, part.width, part.height));
    state.SetLabel(PartNames[state.range(0)]);
}

// The range includes both ends, so the arguments are 0, 1 and 2, the indices of Parts.
BENCHMARK_CAPTURE(Paint, opaque, false)->DenseRange(0, 2)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(PaintWithQt, opaque, false)->DenseRange(0, 2)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Paint, transparent, true)->DenseRange(0, 2)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(PaintWithQt, transparent, true)->DenseRange(0, 2)->Unit(benchmark::kMillisecond);

}

int main(int argc, char** argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QGuiApplication application(argc, argv);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
