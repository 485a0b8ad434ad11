// A race between the library and a peer. They take turns, so that any disturbance of the machine affects
// both.
#pragma once

#include <algorithm>
#include <chrono>
#include <ctime>
#include <functional>

#include <QString>

#include <benchmark/benchmark.h>

namespace pixolan {

// A photograph of 17.9 megapixels from Debian's mate-backgrounds. PIXOLAN_PHOTO names another one.
inline QString RacePhoto() {
    return qEnvironmentVariable("PIXOLAN_PHOTO",
                                "/usr/share/backgrounds/mate/abstract/Elephants_5640x3172.jpg");
}

constexpr int RaceThreads = 4;

struct TBestTimes {
    double Wall = 1e9, Processor = 1e9; // seconds

    void Measure(const std::function<void()>& work) {
        const auto begin = std::chrono::steady_clock::now();
        const std::clock_t ticks = std::clock();
        work();
        Processor = std::min(Processor, double(std::clock() - ticks) / CLOCKS_PER_SEC);
        Wall =
            std::min(Wall, std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count());
    }
};

// Prints the best times of both, and the ratio of ours to the peer's in elapsed time and in processor time.
// `prepare` runs before each round and isn't counted.
inline void Race(
    benchmark::State& state, const std::function<void()>& ours, const std::function<void()>& peer,
    const std::function<void()>& prepare = [] {}) {
    TBestTimes own, other;
    for (auto _ : state) {
        prepare();
        own.Measure(ours);
        other.Measure(peer);
    }
    state.counters["ours_ms"] = own.Wall * 1000;
    state.counters["peer_ms"] = other.Wall * 1000;
    state.counters["ratio"] = own.Wall / other.Wall;
    state.counters["processor_ratio"] = own.Processor / other.Processor;
}

}

#define RACE(function) BENCHMARK(function)->Iterations(9)->Unit(benchmark::kMillisecond)
