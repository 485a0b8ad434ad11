// Small files that ask for much. Each ends after a moment, with an error or with what was drawn until then.
#include <ctime>

#include "bitmap/pxxBitmaps.h"
#include "io/pixolanio.h"
#include "io/pxmio.h"
#include "support/test_data.h"

using namespace pixolan;

namespace {

// Of this thread. The threads that help to paint spend much more on waiting for each other, the more so on a
// busy machine.
double ProcessorSeconds() {
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
}

#ifdef __SANITIZE_ADDRESS__
constexpr double Slowness = 10;
#else
constexpr double Slowness = 1;
#endif

TEST(GreedyFiles, EndAfterAMomentAndAreNoSuccess) {
    const struct {
        const char* Name;
        bool IsDrawn;
    } files[] = {{"metafiles/bad/stretched.emf", true}, {"metafiles/bad/stretched.wmf", true},
                 {"svg/bad/pictures.svg", true},        {"svg/bad/circles.svg", true},
                 {"svg/bad/spikes.svg", true},          {"psd/bad/layers_of_zeros.psd", false}};
    for (const auto& [name, isDrawn] : files) {
        TPixolanIO io;
        const double start = ProcessorSeconds();
        EXPECT_FALSE(io.LoadFromFile(TestData(name), true)) << name;
        EXPECT_LT(ProcessorSeconds() - start, 4 * Slowness) << name;
        EXPECT_EQ(!io.PXBitmap()->IsEmpty(), isDrawn) << name;
    }
}

// Each frame adds a pixel to a large picture.
TEST(GreedyFiles, FramesThatAreManyAreMadeWhenTheyAreSeen) {
    TPXMultiBitmap list;
    const double start = ProcessorSeconds();
    ASSERT_TRUE(list.LoadFromFile(TestData("gif/bad/many_frames.gif")));
    ASSERT_EQ(list.Count(), 200);
    for (const int idx : {1, 150, 100, 101}) {
        TPXBitmap frame;
        list.CopyToPXBitmap(idx, frame);
        ASSERT_GT(frame.Width(), 200);
        EXPECT_EQ(frame.Alpha(idx, 5), 255) << idx;
        EXPECT_EQ(frame.Alpha(idx + 1, 5), 0) << idx;
    }
    EXPECT_LT(ProcessorSeconds() - start, 6 * Slowness);
}

TEST(GreedyFiles, AMetafileCanBeCalledOff) {
    TPixolanIO io;
    io.OnProgress = [&](void*, int) { io.SetAborting(true); };
    const double start = ProcessorSeconds();
    EXPECT_FALSE(io.LoadFromFile(TestData("metafiles/bad/stretched.emf"), true));
    EXPECT_LT(ProcessorSeconds() - start, 1.2 * Slowness);
}

}
