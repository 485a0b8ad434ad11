// The main program of a race against libvips. Must be included first, as GLib uses Qt's keywords as names.
#pragma once

#include <vips/vips.h>

#include <QGuiApplication>

#include "race.h"

int main(int argc, char** argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QGuiApplication application(argc, argv);
    if (VIPS_INIT(argv[0]))
        return 1;
    vips_concurrency_set(pixolan::RaceThreads);
    vips_cache_set_max(0);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
