// Until the user sees a folder of photographs and the first pages of a long document, and has saved that.
#include <QApplication>
#include <QFile>
#include <QTemporaryDir>

#include "race.h"
#include "window_benchmarks.h"

#include "bitmap/lists/multi_bitmap.h"
#include "io/pxmio.h"
#include "multiview/pxxFolderMView.h"

using namespace pixolan;

namespace {

void ShowAllInSight(TPXCustomMView& view) {
    view.Repaint();
    while (view.IsLoading())
        QCoreApplication::processEvents(QEventLoop::AllEvents | QEventLoop::WaitForMoreEvents);
    QCoreApplication::processEvents();
}

// A thousand names for one photograph, as they come from a camera when PIXOLAN_PHOTO names one with a
// thumbnail. The user goes through all of them, windowful by windowful.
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

// After a change of one page.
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
BENCHMARK(ADocumentOfFiveHundredPages)->Iterations(3)->Unit(benchmark::kMillisecond);
BENCHMARK(SavingFiveHundredPages)->Iterations(3)->Unit(benchmark::kMillisecond);

}

int main(int argc, char** argv) {
    return RunBenchmarksOfWindows(argc, argv);
}
