#include "io/doors/gif_composition.h"

#include <gtest/gtest.h>

using namespace pixolan;

namespace {

// Adds a frame of one colour that is one row high.
void AddFrame(TGIFComposer& composer, int x, int width, uint8_t grey, TPXGIFAction action) {
    TPXBitmap frame(width, 1, px24RGB, grey * 0x010101);
    composer.Add(frame, {x, 0, 6, 1, action, {9, 9, 9}}, 1000);
}

// Returns the greys of the row, and -1 for transparent pixels.
std::vector<int> Shown(const TGIFComposer& composer) {
    std::vector<int> row;
    for (int x = 0; x < composer.Picture().Width(); ++x)
        row.push_back(composer.Picture().AlphaChannelOpt()->Pixels_px8(x, 0)
                          ? composer.Picture().Pixels_px24RGB(x, 0).g
                          : -1);
    return row;
}

using TRow = std::vector<int>;

}

TEST(GIFComposition, LeavesBehindWhatEachFrameSays) {
    TGIFComposer composer;
    AddFrame(composer, 0, 4, 1, ioGIF_DontRemove);
    EXPECT_EQ(Shown(composer), (TRow{1, 1, 1, 1, -1, -1}));
    // Two frames vanish one after the other. The second one must not keep the first.
    AddFrame(composer, 2, 3, 2, ioGIF_RestorePrev);
    EXPECT_EQ(Shown(composer), (TRow{1, 1, 2, 2, 2, -1}));
    AddFrame(composer, 5, 1, 3, ioGIF_RestorePrev);
    EXPECT_EQ(Shown(composer), (TRow{1, 1, 1, 1, -1, 3}));
    // The frame leaves a hole.
    AddFrame(composer, 1, 2, 4, ioGIF_DrawBackground);
    EXPECT_EQ(Shown(composer), (TRow{1, 4, 4, 1, -1, -1}));
    AddFrame(composer, 5, 9, 5, ioGIF_None);
    EXPECT_EQ(Shown(composer), (TRow{1, -1, -1, 1, -1, 5, 5, 5, 5}))
        << "a frame larger than the screen enlarges it";
}

TEST(GIFComposition, RefusesAScreenThatNoFileCouldFill) {
    TGIFComposer composer;
    TPXBitmap frame(1, 1, px24RGB, 0);
    EXPECT_THROW(composer.Add(frame, {0, 0, 65535, 65535, ioGIF_None, {}}, 100), std::exception);
}
