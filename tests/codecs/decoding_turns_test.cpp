// Tests how many threads may decode large pictures at the same time.
#include <atomic>
#include <latch>
#include <thread>

#include <gtest/gtest.h>

#include "bitmap/pxxBitmaps.h"
#include "codecs/decoding_turns.h"
#include "codecs/guard.h"

using namespace pixolan;

namespace {

constexpr int Threads = 8;

// Each thread allocates a picture of 192 MB without touching its pixels.
void HoldMany(bool areWanted, const std::function<void()>& whileHeld) {
    std::vector<std::thread> threads;
    for (int i = 0; i < Threads; ++i)
        threads.emplace_back([&] {
            const TDecodingBesideOthers besideOthers([=] { return areWanted; });
            TPXBitmap picture;
            AllocateImage(picture, "Test", 8000, 8000, px24RGB, {0, 0, ExpansionUnlimited});
            whileHeld();
        });
    for (std::thread& thread : threads)
        thread.join();
}

TEST(DecodingTurns, LargePicturesWaitForEachOther) {
    std::atomic<int> held = 0;
    HoldMany(true, [&] {
        EXPECT_LE(++held, 3);
        std::this_thread::sleep_for(std::chrono::milliseconds(30));
        --held;
    });
}

TEST(DecodingTurns, WhatIsCalledOffWaitsForNobody) {
    std::latch all(Threads);
    HoldMany(false, [&] { all.arrive_and_wait(); });
}

}
