// Measures how long the user waits for a folder of photographs, for the first pages of a long document, and
// for saving the document.
#include <cmath>

#include <QApplication>
#include <QFile>
#include <QTemporaryDir>
#include <QThread>

#include "race.h"
#include "window_benchmarks.h"

#include "bitmap/lists/multi_bitmap.h"
#include "io/pxmio.h"
#include "multiview/pxxFolderMView.h"
#include "viewer/pixolanview.h"
#include "viewer/services/picture_files.h"

using namespace pixolan;

namespace {

void ShowAllInSight(TPXCustomMView& view) {
    view.Repaint();
    while (view.IsLoading())
        QCoreApplication::processEvents(QEventLoop::AllEvents | QEventLoop::WaitForMoreEvents);
    QCoreApplication::processEvents();
}

// The folder has a thousand names for one photograph, which comes from a camera if PIXOLAN_PHOTO names one
// with a thumbnail. The user scrolls through all of them, one window at a time.
void SeeingAThousandPhotographs(benchmark::State& state) {
    QTemporaryDir folder;
    for (int i = 0; i < 1000; ++i)
        QFile::link(RacePhoto(), folder.filePath(QString("%1.jpg").arg(i)));
    for (auto _ : state) {
        TPixolanFolderMView view;
        view.resize(1280, 800);
        view.SetStoreType(pxtFastThumb);
        view.show();
        view.SetFolder(folder.path());
        ShowAllInSight(view);
        for (int y = 0; view.ViewY() == y; y += view.ClientHeight()) {
            view.SetViewY(y + view.ClientHeight());
            ShowAllInSight(view);
        }
    }
}

// The arguments are the megapixels, and the seconds for which the user has looked at the previous photograph.
// Meanwhile its memory returns to the system, and on a virtual machine from there to the host.
void TheNextPhotograph(benchmark::State& state) {
    QTemporaryDir folder;
    const int width = int(std::sqrt(state.range(0) * 1.5e6));
    TPXBitmap picture(width, width * 2 / 3, px24RGB, 0x8080C0);
    for (int y = 0; y < picture.Height(); ++y)
        picture.FillRect(0, y, y * 37 % width, y, y * 977 % 0xFFFFFF);
    for (const char* name : {"a.jpg", "b.jpg"})
        picture.Write(folder.filePath(name));
    TPixolanView view;
    view.resize(1280, 800);
    view.show();
    for (bool isFirst = false; auto _ : state) {
        state.PauseTiming();
        QThread::sleep(unsigned(state.range(1)));
        state.ResumeTiming();
        OpenPicture(view, {folder.filePath(std::exchange(isFirst, !isFirst) ? "a.jpg" : "b.jpg")});
        view.Repaint();
    }
}

void WriteFiveHundredPages(const QString& fileName) {
    TPXBitmap page(1700, 2200, px1g, 1);
    for (int line = 100; line < 2100; line += 40)
        for (int letter = 100; letter < 1600; letter += 16)
            page.FillRect(letter, line, letter + line * letter % 13, line + 20, 0.0);
    TPXMultiBitmap pages;
    for (int i = 0; i < 500; ++i) {
        pages.AppendImage(page);
        pages.Params(i)->TIFF_Compression = ioTIFF_G4FAX;
    }
    pages.Write(fileName, ioTIFF);
}

void ADocumentOfFiveHundredPages(benchmark::State& state) {
    QTemporaryDir folder;
    const QString fileName = folder.filePath("pages.tif");
    WriteFiveHundredPages(fileName);
    for (auto _ : state) {
        TPixolanMView view;
        view.resize(1280, 800);
        view.show();
        view.MIO().LoadFromFile(fileName);
        ShowAllInSight(view);
    }
}

// Saves the document after one page was changed.
void SavingFiveHundredPages(benchmark::State& state) {
    QTemporaryDir folder;
    const QString fileName = folder.filePath("pages.tif");
    WriteFiveHundredPages(fileName);
    TPixolanMView view;
    view.MIO().LoadFromFile(fileName);
    view.PXMBitmap().Flip(100, fdHorizontal);
    for (auto _ : state)
        view.MIO().SaveToFile(fileName);
}

BENCHMARK(SeeingAThousandPhotographs)->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(TheNextPhotograph)
    ->ArgNames({"megapixels", "rest"})
    ->ArgsProduct({{12, 24, 50}, {0, 3}})
    ->Iterations(10)
    ->Unit(benchmark::kMillisecond);
BENCHMARK(ADocumentOfFiveHundredPages)->Iterations(3)->Unit(benchmark::kMillisecond);
BENCHMARK(SavingFiveHundredPages)->Iterations(3)->Unit(benchmark::kMillisecond);

}

int main(int argc, char** argv) {
    return RunBenchmarksOfWindows(argc, argv);
}
