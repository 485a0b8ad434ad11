// Runs benchmarks that need windows, without showing them.
#pragma once

#include <QApplication>

#include <benchmark/benchmark.h>

#include "foundation/startup.h"

namespace pixolan {

inline int RunBenchmarksOfWindows(int argc, char** argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication application(argc, argv);
    // Created after the application and destroyed before it, so that it exists during all
    // benchmarks.
    const TPXLibrary library;
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    return 0;
}

}
