// Tests layers in a view: caches, effects, the magnifier, and which layer lies under the mouse.
#include <QCoreApplication>

#include "layer_samples.h"
#include "support/processor_time.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

namespace {

class LayerPainting : public ::testing::Test {
protected:
    TPixolanView view;

    // Without a border and without centring, a point of the picture has the same position in the
    // window at a zoom of 100. The pending events are handled here so that showing the window
    // can't change the view during a test.
    void SetUp() override {
        view.SetBorder(false);
        view.resize(200, 200);
        view.SetCenter(false);
        view.PXBitmap()->Allocate(160, 160, TColor(0x404040));
        view.show();
        QCoreApplication::processEvents();
    }

    // The size counts the bitmap's pixels, and the place is where they are shown, so the two may
    // differ and stretch the picture. The cast holds because a layer added from a bitmap is an
    // image layer.
    TPXImageLayer& AddPicture(TSize size, TColor color, const TRect& place) {
        TPXBitmap picture(size.Width, size.Height, color);
        const int index = view.LayersAdd(picture, place.Left, place.Top, place.Width(), place.Height());
        return static_cast<TPXImageLayer&>(view.GetLayer(index));
    }

    // Paints only this layer over the grey of the picture, and returns the blue level at a point.
    static int Painted(TPXLayer& layer, int x, int y) {
        TPXBitmap screen(200, 200, TColor(0x404040));
        layer.PaintTo(screen, 1, {.Filter = rfFastLinear});
        const int blue = screen.Pixels(x, y).b;
        return blue == 0xFE ? 0xFF : blue; // blending may lose a step
    }
};

TEST_F(LayerPainting, TheCacheKnowsNothingOfOpacityAndBlending) {
    TPXImageLayer& layer = AddPicture({10, 10}, 0x808080, Bounds(20, 20, 50, 50));
    layer.SetForceLayerCaching(true);
    // The steps add up. An opacity of 0.5 gives (0x40 + 0x80) / 2 = 0x60. Adding then makes 0x40 +
    // 0x80 = 0xC0, and the opacity, still 0.5, brings that halfway back to 0x80.
    const std::pair<std::function<void()>, int> steps[] = {{[&] { layer.SetTransparency(0); }, 0x40},
                                                           {[&] { layer.SetTransparency(255); }, 0x80},
                                                           {[&] { layer.SetOpacity(0.5); }, 0x60},
                                                           {[&] { layer.SetOperation(pxlAdd); }, 0x80}};
    for (const auto& [change, expected] : steps) {
        change();
        // The second painting can use what the first one stored, and must give the same level.
        for (int again = 0; again < 2; ++again)
            EXPECT_NEAR(Painted(layer, 40, 40), expected, 2);
        EXPECT_TRUE(layer.DrawCacheValid(1, 50, 50));
    }
    // Feathering changes the layer's own pixels, unlike the steps above, so the stored ones are
    // out of date.
    layer.SetAlphaEdgeFeathering(10);
    EXPECT_FALSE(layer.DrawCacheValid(1, 50, 50));
}

TEST_F(LayerPainting, ACachedShapeLooksTheSameEachTimeAndFollowsChanges) {
    const auto corner = LayerWith(pxlkShape, "Shape=7|FillColor=clBlue|Flip=0", &view);
    corner->SetForceLayerCaching(true);
    const int left = Painted(*corner, 5, 50), right = Painted(*corner, 95, 50);
    // It doesn't matter which side the shape fills, only that one of the two mirrored points is
    // blue and the other grey.
    EXPECT_EQ(std::minmax(left, right), std::minmax(0x40, 0xFF));
    EXPECT_EQ(Painted(*corner, 5, 50), left);
    EXPECT_EQ(corner->PointOverLayer(5, 50, false, 0), left == 0xFF);
    EXPECT_EQ(corner->PointOverLayer(95, 50, false, 0), right == 0xFF);
    // Without the flip, the left point must show what the right one did. A cache kept from before
    // would still show the old side.
    corner->SetFlip(fdNone);
    EXPECT_EQ(Painted(*corner, 5, 50), right);
}

// This must work with and without a cache, at every zoom.
TEST_F(LayerPainting, LettersAreHitWhereTheyAreSeen) {
    view.LayersFastDrawing = pxfNormal;
    const int index = view.LayersAdd(pxlkText, 10, 10, 60, 50);
    view.LayersSetProperties(index, {"PXLP_Text=Words to click", "PXLP_FontSize=12", "PXLP_FontColor=clWhite",
                                     "PXLP_FillColor=clNone", "PXLP_BorderColor=clNone"});
    for (const int caching : {0, -1})
        for (const int zoom : {100, 170, 300}) {
            view.SetLayersCaching(caching);
            view.SetZoom(zoom);
            view.SetViewXY(0, 0);
            TPXBitmap window(200, 200, clBlack);
            view.PaintToEx(window, nullptr, true, false);
            // Counts the bright pixels in a square around a point. The letters are white on a grey
            // of 0x40, so 0x60 separates them. The grid below starts at 2, so a reach of 2 never
            // leaves the window.
            const auto inkAround = [&](int x, int y, int reach) {
                int count = 0;
                for (int row = y - reach; row <= y + reach; ++row)
                    for (int column = x - reach; column <= x + reach; ++column)
                        count += window.Pixels(column, row).b > 0x60;
                return count;
            };
            // A miss is a bright pixel that isn't hit. A ghost is a hit with nothing bright among
            // the 25 pixels around it, which forgives the soft edges of letters.
            int letters = 0, missed = 0, ghosts = 0;
            for (int y = 2; y < 158; y += 5)
                for (int x = 2; x < 158; x += 3) {
                    const bool isHit = view.GetLayer(index).PointOverLayer(x, y, false, 0);
                    const bool isLetter = inkAround(x, y, 0) == 1;
                    letters += isLetter;
                    missed += isLetter && !isHit;
                    ghosts += isHit && inkAround(x, y, 2) == 0;
                }
            // Without enough letters in the window, the two checks below would pass with nothing
            // tested.
            EXPECT_GT(letters, 20);
            EXPECT_EQ(missed, 0) << zoom << " %, caching " << caching;
            EXPECT_EQ(ghosts, 0) << zoom << " %, caching " << caching;
        }
}

TEST_F(LayerPainting, CropsAndCastsShadows) {
    TPXImageLayer& layer = AddPicture({40, 40}, clWhite, Bounds(140, 20, 40, 40));
    // The layer reaches from 140 to 180 and the picture ends at 160. Cropping therefore removes
    // the point at 170 and leaves the one at 150.
    EXPECT_EQ(Painted(layer, 170, 30), 0xFF);
    layer.SetCropped(true);
    EXPECT_EQ(Painted(layer, 170, 30), 0x40);
    EXPECT_EQ(Painted(layer, 150, 30), 0xFF);
    Change(layer, "Cropped=0|SoftShadowEnabled=1|SoftShadowOffsetY=8");
    // The layer ends at y = 60, so row 63 is in the shadow, which has to be darker than the grey
    // of 0x40.
    EXPECT_LT(Painted(layer, 160, 63), 0x20);
    EXPECT_EQ(Painted(layer, 160, 21), 0xFF);
}

TEST_F(LayerPainting, ATurnedMagnifierKeepsItsSize) {
    // The blue spot lies around (60, 45), the centre of the glass. Four times larger, it reaches
    // about 8 pixels from there, so the point 4 pixels to the right is blue only when magnified.
    view.PXBitmap()->FillRect(58, 43, 62, 47, clBlue);
    TPXImageLayer& glass = AddPicture({80, 50}, clBlack, Bounds(20, 20, 80, 50));
    glass.RestoreSize();
    glass.Magnify = {true, 4, pxmEllipse, pxmBackgroundLayer};
    glass.SetRotate(30);
    // Painting several times shows whether a turned glass grows with each painting.
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(Painted(glass, 64, 45), 0xFF);
    EXPECT_EQ(glass.LayerRect(), Bounds(20, 20, 80, 50));
    // The point (22, 22) is inside the box before turning but outside it afterwards. For (80, 10)
    // it is the other way round, since the unturned box starts at y = 20.
    EXPECT_FALSE(glass.PointOverLayer(22, 22, true, 0));
    EXPECT_TRUE(glass.PointOverLayer(80, 10, true, 0));
}

TEST_F(LayerPainting, AMagnifierShowsWhatLiesBelowItOnAResizedOrTurnedBackground) {
    view.PXBitmap()->FillRect(20, 20, 30, 30, clBlue);
    // At twice the size, the blue square is seen from 40 to 60, around the centre of the glass.
    // The picture's own pixel (50, 50) is grey, so a glass that ignored the stretching would fail.
    view.GetLayer(0).SetBounds(0, 0, 320, 320);
    TPXImageLayer& glass = AddPicture({40, 40}, clBlack, Bounds(30, 30, 40, 40)); // around (50, 50)
    glass.Magnify = {true, 4, pxmRectangle, pxmBackgroundLayer};
    EXPECT_EQ(Painted(glass, 50, 50), 0xFF);
    view.GetLayer(0).SetBounds(0, 0, 160, 160);
    // Half a turn moves the square from 20 to 30 to 130 to 140, so the glass moves to a centre of
    // (135, 135).
    view.GetLayer(0).SetRotate(180);
    glass.SetBounds(115, 115, 40, 40);
    EXPECT_EQ(Painted(glass, 135, 135), 0xFF);
}

TEST_F(LayerPainting, AHugeLayerIsNotRenderedAtItsFullZoom) {
    const auto shape =
        LayerWith(pxlkShape, "Shape=4|Width=900000|Height=900000|FillColor=clBlue|BorderWidth=0", &view);
    EXPECT_EQ(Painted(*shape, 190, 190), 0xFF);
}

TEST_F(LayerPainting, AHugeFigureIsSharpAndKeepsItsShadowInPlace) {
    // The figure ends at x = 100 and its shadow about 40 further on. The points at 80, 120 and 190
    // are thus in the figure, in the shadow and beyond both.
    const auto shape = LayerWith(pxlkShape,
                                 "Shape=4|Width=20000|Height=20000|PosX=-19900|PosY=-10000|FillColor=clBlue|"
                                 "BorderWidth=0|SoftShadowEnabled=1|SoftShadowOffsetX=40|SoftShadowRadius=10",
                                 &view);
    EXPECT_EQ(Painted(*shape, 80, 100), 0xFF);
    EXPECT_LT(Painted(*shape, 120, 100), 0x30);
    EXPECT_EQ(Painted(*shape, 190, 100), 0x40);

    Change(*shape, "SoftShadowEnabled=0");
    for (const int zoom : {100, 150}) {
        view.SetZoom(zoom);
        // The last blue pixel and the first grey one are neighbours, so a figure that is drawn
        // small and then enlarged would fail with its blurred edge.
        const int end = view.XBmp2Scr(100);
        EXPECT_EQ(Painted(*shape, end - 1, 100), 0xFF) << zoom;
        EXPECT_EQ(Painted(*shape, end, 100), 0x40) << zoom;
    }

    // A program that draws on the figure gets all of it, with as many pixels as can be drawn quickly.
    TSize given;
    view.OnBeforeDrawLayer = [&](TPixolanView&, TPXBitmap& figure, int) {
        given = {figure.Width(), figure.Height()};
    };
    EXPECT_EQ(Painted(*shape, 80, 100), 0xFF);
    EXPECT_EQ(given.Width, given.Height);
    // About 4 million pixels of a square are 2000 by 2000. One pixel more on each side adds 4001,
    // which the tolerance allows.
    EXPECT_NEAR(double(given.Width) * given.Height, 4e6, 5000);
}

TEST_F(LayerPainting, OfManyLargeFiguresOnlyTheVisiblePartIsDrawn) {
    view.SetLayerEditingMode(true);
    // Each ellipse has its centre at (100 - 1000, 100), so it just reaches x = 100 in row 100.
    // Drawn whole, 200 of them would take 800 million pixels for each painting.
    for (int i = 0; i < 200; ++i)
        view.LayersAdd(pxsEllipse, Bounds(-1900, -900, 2000, 2000), clBlue, 0, clBlue);
    view.LayersDeselectAll();
    const TProcessorTime taken;
    for (const int x : {0, 30}) {
        view.SetViewXY(x, 0);
        TPXBitmap screen(200, 200, clBlack);
        view.PaintToEx(screen, nullptr, true, false);
        const int end = view.XBmp2Scr(100);
        EXPECT_EQ(screen.Pixels(end - 3, 100).b, 0xFF) << x;
        EXPECT_EQ(screen.Pixels(end + 2, 100).b, 0x40) << x;
    }
    EXPECT_LT(taken.Seconds(), 2);
}

TEST_F(LayerPainting, AHugeFigureKeepsItsShadowWhileItIsScrolled) {
    view.SetLayerEditingMode(true);
    view.SetZoom(200);
    const int index = view.LayersAdd(pxsRectangle, TRect{-20000, -10000, 80, 10000}, clBlue, 0, clBlue);
    Change(view.GetLayer(index), "SoftShadowEnabled=1|SoftShadowOffsetX=20|SoftShadowRadius=2");
    view.LayersDeselectAll();
    for (const bool isScrolled : {false, true}) {
        view.SetViewXY(isScrolled ? 30 : 0, 0);
        TPXBitmap screen(200, 200, TColor(0x404040));
        // The middle of the shadow, which reaches from 80 to 100 in the picture, is tested. At a
        // zoom of 200 that is 40 pixels on the screen, so an offset that isn't zoomed would end
        // right at the tested point.
        view.GetLayer(index).PaintTo(screen, index, {.FastDrawing = isScrolled});
        EXPECT_LT(screen.Pixels(view.XBmp2Scr(90), 100).b, 0x30) << isScrolled;
    }
}

TEST_F(LayerPainting, AFigureDrawnInHasteHasNoMorePixelsThanItsPlaceOnTheScreenOrItself) {
    const auto shape = LayerWith(
        pxlkShape, "Shape=4|Width=1000|Height=1000|PosX=0|PosY=0|FillColor=clBlue|BorderWidth=0", &view);
    TPXBitmap screen(200, 200, clWhite);
    // At 10 % the figure takes 100 pixels on the screen and is drawn with as many. At 150 % it
    // would take 1500, but it is drawn with no more than its own 1000.
    for (const auto& [zoom, pixels] : {std::pair{10, 100}, {100, 1000}, {150, 1000}}) {
        view.SetZoom(zoom);
        shape->PaintTo(screen, 1, {.FastDrawing = true});
        EXPECT_EQ(shape->DrawingInfo().WidthSrc, pixels) << zoom;
        EXPECT_EQ(screen.Pixels(50, 50).r, 0) << zoom;
    }
}

TEST_F(LayerPainting, AHugeTurnedPictureIsNotBuiltAtItsFullSize) {
    // The centre is at (100, 100), so the turned strip still crosses the window there. A bitmap
    // for all of it would be about 212000 pixels on each side.
    TPXImageLayer& layer = AddPicture({10, 10}, clBlue, Bounds(-149900, 80, 300000, 40));
    Change(layer, "Rotate=45|Flip=0");
    EXPECT_GT(Painted(layer, 100, 100), 0x60);
    EXPECT_EQ(layer.LayerRect(), Bounds(-149900, 80, 300000, 40));
}

TEST_F(LayerPainting, CroppingToWhatIsVisibleLeavesItInPlace) {
    TPXImageLayer& layer = AddPicture({20, 10}, clWhite, Bounds(10, 10, 40, 20));
    layer.Bitmap()->AlphaFill(0);
    // With nothing visible there is nothing to crop to, so the call reports false.
    EXPECT_FALSE(layer.CropAlpha());
    layer.Bitmap()->AlphaFillRect(2, 3, 6, 4, 255);
    layer.SetFlip(fdHorizontal);
    EXPECT_TRUE(layer.CropAlpha());
    // The bitmap is shown at twice its size. Columns 2 to 6 become 13 to 17 by the flip, so the
    // left edge is 10 + 13 * 2 = 36 and the width 5 * 2 = 10. The top is 10 + 3 * 2 = 16.
    EXPECT_EQ(layer.LayerRect(), Bounds(36, 16, 10, 4));
}

}
