// Measures what the user waits for in a window of 3840 x 2160: the steps of a drag, the next picture, and
// saving layers.
#include <QApplication>
#include <QMouseEvent>
#include <QTemporaryDir>

#include "race.h"
#include "window_benchmarks.h"

#include "bitmap/color_profile/icc.h"
#include "bitmap/pxxBitmaps.h"
#include "io/pixolanio.h"
#include "layers/kinds/text_layer.h"
#include "layers/model/layer_merge.h"
#include "platform/engines/color_management.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

namespace {

// The window that the benchmarks of this program work in. Input is sent to the view directly and
// every event is followed by a repaint, so a measured step lasts until its result is drawn.
struct TEditor {
    TPixolanView View;

    TEditor() {
        View.resize(3840, 2160);
        // These three are set as in the program's window.
        View.SetZoomFilter(rfWICCubicHQ);
        View.DelayZoomFilter = true;
        View.DelayZoomTime = 1;
        View.show();
    }

    void Mouse(QEvent::Type type, QPoint at) {
        // Qt names the button that caused the event apart from the buttons that are held. A move
        // has no causing button but the left one is held; a release is caused by the left button,
        // which is then no longer held.
        const Qt::MouseButton button = type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton;
        QMouseEvent event(type, at, View.mapToGlobal(at), button,
                          type == QEvent::MouseButtonRelease ? Qt::NoButton : Qt::LeftButton, Qt::NoModifier);
        // sendEvent returns after the view has handled the event, so the event may live on the
        // stack and the time of the handler is measured.
        QApplication::sendEvent(&View, &event);
        Show();
    }

    // Adds equal numbers of texts, figures and small pictures, each with a shadow.
    void AddLayers(int count) {
        for (int i = 0; i < count; ++i) {
            // Places the layers in rows of five. The layer with i = 7 is in column 2 of row 1, at
            // 150 + 2 * 700 = 1550 and 100 + 500 = 600. Twenty layers reach to 3550 x 2000, which
            // fits into both pictures that use them.
            const TRect place = Bounds(150 + i % 5 * 700, 100 + i / 5 * 500, 600, 400);
            const TPXLayerKind kinds[] = {pxlkText, pxlkShape, pxlkImage};
            // The kinds take turns, so 20 layers are 7 texts, 7 figures and 6 pictures.
            View.LayersAdd(kinds[i % 3], place.Left, place.Top, place.Width(), place.Height());
            // Relies on LayersAdd making the new layer the current one.
            TPXLayer& layer = *View.CurrentLayer();
            if (layer.Kind() == pxlkText)
                static_cast<TPXTextLayer&>(layer).SetText(
                    "A text of some words, as people write them on pictures");
            else if (layer.Kind() == pxlkImage)
                layer.Bitmap()->Fill(TColor(0x3060C0 + i));
            layer.SoftShadow.Enabled = true;
            layer.SoftShadow.Radius = 8;
        }
    }

    void Show() {
        View.Repaint();
        QCoreApplication::processEvents();
    }
};

// Each step moves the mouse by a few pixels.
void Drag(benchmark::State& state, TEditor& editor, QPoint from) {
    // Draws the window once before the loop, so that the first step doesn't pay for it. The press
    // and the release are outside the loop too, and the button stays down for all steps.
    editor.Show();
    editor.Mouse(QEvent::MouseButtonPress, from);
    int step = 0;
    for (auto _ : state) {
        // The offset counts from the start of the drag, not from the previous step. It runs 7, 14
        // and so on up to 294, then goes on with 301 % 300 = 1, so that a long run stays near the
        // start with one larger jump back.
        step = (step + 7) % 300;
        editor.Mouse(QEvent::MouseMove, from - QPoint(step, step / 2));
    }
    editor.Mouse(QEvent::MouseButtonRelease, from);
}

void Panning(benchmark::State& state) {
    TEditor editor;
    editor.View.IO().LoadFromFile(RacePhoto(), true);
    editor.View.SetMouseInteractGeneral({miScroll});
    Drag(state, editor, {2000, 1000});
}

// Most phones take photographs in Display P3.
void PanningAPhonesPhotograph(benchmark::State& state) {
    TEditor editor;
    editor.View.IO().LoadFromFile(RacePhoto(), true);
    editor.View.IO().PXBitmap()->ColorProfile().LoadFromBuffer(
        RGBProfile(0, {0.3127, 0.3290, 0.68, 0.32, 0.265, 0.69, 0.15, 0.06}));
    // The profile was replaced in the bitmap itself, so the view is asked to update before the
    // drag begins.
    editor.View.Update();
    editor.View.SetMouseInteractGeneral({miScroll});
    Drag(state, editor, {2000, 1000});
}

void MovingALayerAmongTwenty(benchmark::State& state) {
    TEditor editor;
    editor.View.Assign(TPXBitmap(3700, 2100, clWhite));
    editor.AddLayers(20);
    editor.View.SetMouseInteractGeneral({});
    editor.View.SetMouseInteractLayers({mlMoveLayers});
    // The drag must start on a layer. This point is well inside the one with i = 7, a figure from
    // 1550 to 2150 and from 600 to 1000, even if the picture is centred and so shifted by 70 and
    // 30 pixels.
    Drag(state, editor, {1900, 800});
}

// Loads and draws the picture before the loops of the brush benchmarks, so that they time the
// stroke alone.
void ShowFittedWithBrush(TEditor& editor) {
    editor.View.SetAutoShrink(true);
    editor.View.IO().LoadFromFile(RacePhoto(), true);
    editor.View.SetMouseInteractGeneral({miBrushTool});
    editor.Show();
}

// Measures the time until the first dab is visible.
void BeginningABrushStroke(benchmark::State& state) {
    TEditor editor;
    ShowFittedWithBrush(editor);
    for (auto _ : state) {
        editor.Mouse(QEvent::MouseButtonPress, {1000, 1000});
        editor.Mouse(QEvent::MouseMove, {1010, 1000});
        // The stroke has to end before the next round can begin another, but its end is measured
        // by EndingABrushStroke.
        state.PauseTiming();
        editor.Mouse(QEvent::MouseButtonRelease, {1010, 1000});
        state.ResumeTiming();
    }
}

void EndingABrushStroke(benchmark::State& state) {
    TEditor editor;
    ShowFittedWithBrush(editor);
    for (auto _ : state) {
        // The reverse of BeginningABrushStroke: the press and the move only prepare the stroke,
        // and the clock runs for the release and the repaint after it.
        state.PauseTiming();
        editor.Mouse(QEvent::MouseButtonPress, {1000, 1000});
        editor.Mouse(QEvent::MouseMove, {1010, 1000});
        state.ResumeTiming();
        editor.Mouse(QEvent::MouseButtonRelease, {1010, 1000});
    }
}

void FlatteningTwentyLayers(benchmark::State& state) {
    TEditor editor;
    editor.View.Assign(TPXBitmap(6000, 4000, clWhite));
    editor.AddLayers(20);
    // Holds the addresses of the view's layers, so no layer may be added or removed before the
    // loop ends.
    std::vector<TMaskedLayer> layers;
    for (int i = 0; i < editor.View.LayersCount(); ++i)
        layers.push_back({&editor.View.GetLayer(i)});
    for (auto _ : state)
        benchmark::DoNotOptimize(MergedLayer(&editor.View, layers, true, {}));
}

// Every round loads the file anew into the same window, so reading, decoding, shrinking and
// drawing all count.
void ShowAgainAndAgain(benchmark::State& state, const QString& fileName) {
    TEditor editor;
    editor.View.SetLegacyBitmap(true); // as in the program's window
    editor.View.SetAutoShrink(true);
    for (auto _ : state) {
        editor.View.IO().LoadFromFile(fileName, true);
        editor.Show();
    }
}

// Uses a file as cameras write it, since the photograph of the races has several scans of the best quality.
void TheNextPhotograph(benchmark::State& state) {
    // The folder is deleted with its file at the end of the function, so it must outlive all
    // rounds.
    const QTemporaryDir folder;
    const QString fileName = folder.filePath("photo.jpg");
    TPixolanIO photo;
    photo.LoadFromFile(RacePhoto(), true);
    photo.Params().JPEG_Progressive = false;
    photo.Params().JPEG_Quality = 92;
    photo.SaveToFile(fileName, ioJPEG);
    ShowAgainAndAgain(state, fileName);
}

void TheNextPictureInScans(benchmark::State& state) {
    ShowAgainAndAgain(state, RacePhoto());
}

// The work may be spread over several threads, so the processor time of the whole process is
// counted and not just that of the main thread.
BENCHMARK(Panning)->Iterations(100)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();
BENCHMARK(PanningAPhonesPhotograph)->Iterations(100)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();
BENCHMARK(MovingALayerAmongTwenty)->Iterations(30)->Unit(benchmark::kMillisecond);
BENCHMARK(BeginningABrushStroke)->Iterations(20)->Unit(benchmark::kMillisecond);
BENCHMARK(EndingABrushStroke)->Iterations(20)->Unit(benchmark::kMillisecond);
BENCHMARK(FlatteningTwentyLayers)->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK(TheNextPhotograph)->Iterations(10)->Unit(benchmark::kMillisecond);
BENCHMARK(TheNextPictureInScans)->Iterations(10)->Unit(benchmark::kMillisecond);

}

int main(int argc, char** argv) {
    return RunBenchmarksOfWindows(argc, argv);
}
