// Merges two layers into one bitmap.
#include "foundation/colors/color_spaces.h"
#include "look_samples.h"
#include "platform/graphics/canvas.h"
#include "support/processor_time.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

namespace {

// SetBounds gets a width and height of 0, which leaves the layer as large as its bitmap. Right and
// Bottom of the place are exclusive, so {2, 2, 4, 4} makes a patch of 2 by 2 pixels. The layer has
// no view as its parent.
std::unique_ptr<TPXImageLayer> Patch(const TRect& place, TColor color, int alpha = 255) {
    auto layer = std::make_unique<TPXImageLayer>(
        nullptr, std::make_unique<TPXBitmap>(place.Width(), place.Height(), color, alpha));
    layer->SetBounds(place.Left, place.Top, 0, 0);
    return layer;
}

// Returns colour and alpha as 0xAABBGGRR.
uint32_t PixelAt(TPXBitmap& bitmap, int x, int y) {
    // Red is in the lowest byte of a TColor, so opaque clRed reads 0xFF0000FF and opaque clBlue
    // 0xFFFF0000. A bitmap without an alpha channel has to report an alpha of 255 here, because
    // the cases with an opaque lower layer expect it.
    return bitmap.Pixels(x, y).ToColor() | uint32_t(bitmap.Alpha(x, y)) << 24;
}

// The expected values follow the compositing formulas of the W3C.
TEST(LayerMerge, Composites) {
    // Opacity=0.5 puts blue halfway between 0xC0 and 0x40, at 0x80. With alpha 200 and
    // Transparency=51 the expected colour follows from 51 alone, not from the product: 51 / 255 =
    // 0.2, and blue is 192 - 128 * 0.2 = 166 = 0xA6. Two alphas of 128 give 0.502 + 0.502 * 0.498
    // = 0.752, or 0xC0. Operation=4 multiplies, 192 * 64 / 255 = 48 = 0x30, but only as far as the
    // lower layer is opaque: above alpha 0 the upper colour stays as it is.
    const std::tuple<int, int, const char*, uint32_t> cases[] = {{255, 255, "", 0xFF40C0FF},
                                                                 {255, 255, "Opacity=0.5", 0xFF808090},
                                                                 {255, 200, "Transparency=51", 0xFFA65A4D},
                                                                 {128, 128, "", 0xC06B95B5},
                                                                 {255, 255, "Operation=4", 0xFF303020},
                                                                 {0, 255, "Operation=4", 0xFF40C0FF},
                                                                 {128, 255, "Operation=4", 0xFF38788F},
                                                                 {255, 255, "Visible=0", 0xFFC04020}};
    for (const auto& [lowerAlpha, upperAlpha, properties, expected] : cases) {
        const auto lower = Patch({0, 0, 4, 4}, 0xC04020, lowerAlpha),
                   upper = Patch({2, 2, 4, 4}, 0x40C0FF, upperAlpha);
        Change(*upper, properties);
        TPXBitmap merged;
        lower->MergeWithLayer(*upper, nullptr, false, false, clBlack, rfNone, merged);
        // The upper patch lies inside the lower one, so an opaque lower patch leaves no
        // transparent pixel and the result needs no alpha channel.
        EXPECT_EQ(merged.HasAlphaChannel(), lowerAlpha < 255);
        // Each byte is compared by itself, because a rounding step of 1 in blue alone would change
        // the packed number by 65536. The pixel (3, 3) lies in the quarter where both patches
        // overlap.
        for (int shift : {0, 8, 16, 24})
            EXPECT_NEAR(PixelAt(merged, 3, 3) >> shift & 255, expected >> shift & 255, 1)
                << properties << lowerAlpha;
    }
}

TEST(LayerMerge, CoversBothLayersThroughTheMask) {
    const auto lower = Patch({0, 0, 10, 10}, clRed), upper = Patch({-4, 6, 6, 14}, clBlue);
    const auto mask = Patch({-2, 0, 3, 12}, clWhite);
    TPXBitmap merged;
    // The result is the smallest rectangle around both layers. The mask neither shrinks it nor
    // hides the lower layer; it limits only the upper one.
    EXPECT_EQ(lower->MergeWithLayer(*upper, mask.get(), false, false, clLime, rfNone, merged),
              (TRect{-4, 0, 10, 14}));
    // In layer coordinates, (-3, 2) is in neither layer and gets the given colour with alpha 0.
    // (5, 2) is red although it is outside the mask. (2, 8) is in the mask's last column and shows
    // blue, while (3, 8) is just past it and stays red. (-2, 11) is in the mask's last row. One
    // row lower the mask ends, and the pixel keeps the blue of the upper layer but has alpha 0.
    const std::pair<TPoint, uint32_t> pixels[] = {{{-3, 2}, clLime},      {{5, 2}, 0xFF0000FF},
                                                  {{2, 8}, 0xFFFF0000},   {{3, 8}, 0xFF0000FF},
                                                  {{-2, 11}, 0xFFFF0000}, {{-2, 12}, clBlue}};
    // The merged bitmap starts at layer position (-4, 0), so x is shifted by 4 to find the pixel
    // and y needs no shift.
    for (const auto& [point, expected] : pixels)
        EXPECT_EQ(PixelAt(merged, point.X + 4, point.Y), expected) << point.X << ", " << point.Y;

    // A cropped upper layer can't enlarge the result, which now starts at (0, 0). The pixel (5, 6)
    // is in the last column and first row of the upper layer, so layer and bitmap positions agree
    // without a shift.
    upper->SetCropped(true);
    EXPECT_EQ(lower->MergeWithLayer(*upper, nullptr, false, false, clLime, rfNone, merged),
              lower->LayerRect());
    EXPECT_EQ(PixelAt(merged, 5, 6), 0xFFFF0000);

    // The first mask grows to hold both. Its bitmap then starts at (-5, 0): (0, 0) is in neither
    // mask and closed, (0, 4) is only in the grey one, (3, 4) is in both and takes the full 255,
    // and (7, 11) is layer position (2, 11), the last corner of the white mask.
    MergeMaskBitmaps(*mask, *Patch({-5, 4, 8, 6}, clGray));
    EXPECT_EQ(mask->LayerRect(), (TRect{-5, 0, 8, 12}));
    for (const auto& [point, expected] :
         {std::pair(TPoint{0, 0}, 0), {{0, 4}, 128}, {{3, 4}, 255}, {{7, 11}, 255}})
        EXPECT_NEAR(mask->Bitmap()->Pixels_px8(point.X, point.Y), expected, 1);
}

TEST(LayerMerge, ChangesNoLayer) {
    TPixolanView view;
    view.PXBitmap()->Allocate(40, 40, px48RGB, clGray);
    TPXBitmap picture(10, 10, clRed, 200);
    TPXLayer& upper = view.GetLayer(view.LayersAdd(picture, 30, 30, 20, 20));
    Change(upper, "SoftShadowEnabled=1|SoftShadowOffsetX=4|BorderColor=clBlue|BorderWidth=2|Flip=0|"
                  "AlphaEdgeFeathering=1");
    // The state holds copies of the raw pixels of both bitmaps and of the upper layer's
    // properties, so it can be taken before and after the merge and compared as a whole.
    const auto state = [&] {
        return std::tuple(view.GetLayer(0).Bitmap()->SaveRawToBuffer(), upper.Bitmap()->SaveRawToBuffer(),
                          PropertiesOf(upper));
    };
    const auto before = state();
    TPXBitmap merged;
    const TRect place =
        view.GetLayer(0).MergeWithLayer(upper, nullptr, false, false, clBlack, rfLanczos3, merged);
    EXPECT_TRUE(state() == before);
    // The picture ends at x = 50 and its shadow is moved by 4, so a result that ends beyond 54 has
    // room for the soft edge of the shadow too.
    EXPECT_GT(place.Right, 54);
    // The lower layer ends at 40 and the picture at 50, so at (53, 40) only the shadow can give
    // any alpha. The result starts at (0, 0), where the lower layer does, so no shift is needed.
    EXPECT_GT(merged.Alpha(53, 40), 50) << "the shadow";
}

TEST(LayerMerge, ShowsWhatTheViewShowed) {
    for (const char* properties :
         {"Flip=0", "Rotate=90|Flip=0", "Rotate=30|Flip=1|BorderColor=clRed|BorderWidth=4",
          "Rotate=30|SoftShadowEnabled=1|SoftShadowOffsetX=15"})
        for (const bool isMasked : {false, true}) {
            TPixolanView view;
            view.PXBitmap()->Assign(*Ramp(200, 200, px24RGB));
            Change(view.GetLayer(view.LayersAdd(*Ramp(90, 60, px24RGB), 50, 70)), properties);
            // The mask is layer 2, outside the range 0 to 1 that is merged below, yet both ways of
            // drawing must agree on its effect. It is 40 pixels wide on a layer of 90, so part of
            // the layer is left outside the mask.
            if (isMasked) {
                TPXBitmap open(40, 60, clWhite);
                Change(view.GetLayer(view.LayersAdd(open, 50, 70)), "IsMask=1|Visible=0");
            }
            TPXBitmap shown, merged;
            view.LayersDrawTo(shown, true);
            view.LayersMergeTo(0, 1, merged);
            // The size is checked with ASSERT, since a comparison pixel by pixel has no meaning
            // for bitmaps of different sizes.
            ASSERT_TRUE(merged.IsSize(shown.Width(), shown.Height())) << properties;
            EXPECT_EQ(CountDifferent(shown, merged), 0) << properties << (isMasked ? ", masked" : "");
        }
}

// For a thumbnail, layers are drawn with fewer pixels.
TEST(LayerMerge, LooksTheSameInAThumbnail) {
    const std::pair<TPXPixelFormat, const char*> cases[] = {
        {px8g, "Flip=0"},
        {px48RGB, "Flip=0"},
        {px32RGB, "Flip=0"},
        {px24RGB, "Rotate=30|Opacity=0.7"},
        {px24RGB, "Operation=4"},
        {px24RGB, "SoftShadowEnabled=1|SoftShadowRadius=300"},
        {px24RGB, "Cropped=1|PosX=900|SoftShadowEnabled=1"},
        {px24RGB, "AlphaEdgeFeathering=10|Flip=1"},
        {px24RGB, "Visible=0"}};
    for (const auto& [format, properties] : cases)
        for (const bool isMasked : {false, true}) {
            TPixolanView view;
            view.SetBackground(clWhite);
            view.PXBitmap()->Assign(*Ramp(1600, 1200, format));
            // Only the px24RGB pictures get a transparent area, at their lower left, so these
            // cases also cover layers above a background with a hole.
            if (format == px24RGB)
                view.PXBitmap()->AlphaChannel()->FillRect(0, 900, 700, 1199, 0.0);
            view.LayersAdd(*Ramp(700, 500, px24RGB), 303, 211);
            view.LayersAdd(pxsEllipse, TRect{411, 507, 1307, 1109}, clNavy, 30, clAqua);
            view.LayersAdd(QStringLiteral("Words"), 200, clRed, QStringLiteral("Arial"), TFontStyles{}, 605,
                           101);
            // The loop starts at 1 to leave the background as it is. It runs before the mask is
            // added, so the mask gets none of the tested properties.
            for (int i = 1; i < view.LayersCount(); ++i) {
                Change(view.GetLayer(i), properties);
                view.GetLayer(i).SetScaleLocking({pxslBorder, pxslFont});
            }
            if (isMasked) {
                view.LayersAdd(pxsEllipse, TRect{500, 100, 1200, 700}, clWhite, 0, clWhite);
                Change(*view.CurrentLayer(), "IsMask=1|Visible=0");
            }
            constexpr int side = 200;
            TPXBitmap merged, expected, drawn, thumbnail;
            // The expected thumbnail is made the long way: everything is merged at full size and
            // then reduced. The other one is drawn with fewer pixels from the start, and both take
            // the same last step with rfLanczos3.
            view.LayersSaveMergedTo(merged, false);
            merged.AssignTo(expected, side, side, rfLanczos3);
            view.LayersSaveMergedTo(drawn, false, {}, {side, side});
            // The picture is 1600 pixels wide, so a limit of 800 fails if the layers are merged at
            // full size after all. The drawing may still be larger than the thumbnail, which
            // leaves the last reduction something to smooth.
            EXPECT_LE(drawn.Width(), 4 * side);
            drawn.AssignTo(thumbnail, side, side, rfLanczos3);
            ASSERT_TRUE(thumbnail.IsSize(expected.Width(), expected.Height())) << properties;
            // Without this step, the colours hidden under transparent pixels would count as
            // differences although nobody sees them.
            for (TPXBitmap* each : {&thumbnail, &expected})
                each->RemoveAlphaChannel(true);
            // Feathered corners differ in a few pixels.
            EXPECT_LE(CountDifferent(thumbnail, expected, 24), 5)
                << properties << " on format " << int(format) << (isMasked ? ", masked" : "");
        }
}

// Stereo pictures replace every second row of the picture, however many pixels it is printed with.
TEST(LayerMerge, CountsTheRowsOfThePictureAtEachScale) {
    TPixolanView view;
    view.Assign(TPXBitmap(6, 6, clBlack));
    for (const TColor color : {clRed, clBlue}) {
        TPXBitmap layer(6, 6, color);
        view.LayersAdd(layer, 0, 0);
        view.CurrentLayer()->SetOperation(pxlStereoOdd);
    }
    // The second stack has three printed pixels for each pixel of the picture, 18 rows instead of
    // 6.
    const auto own = view.MergedStack(clWhite), printed = view.MergedStack(clWhite, {}, 3);
    // Printed row y belongs to picture row y / 3, and printed column 7 to column 2. Rows 3, 4 and
    // 5 must therefore all look like picture row 1; if the printed rows were counted instead, they
    // would alternate.
    for (int y = 0; y < 18; ++y)
        EXPECT_EQ(PixelAt(*printed->Bitmap(), 7, y), PixelAt(*own->Bitmap(), 2, y / 3)) << y;
    // Neighbouring rows must differ, or the loop above would also pass for a picture in one plain
    // colour.
    EXPECT_NE(PixelAt(*own->Bitmap(), 2, 0), PixelAt(*own->Bitmap(), 2, 1));
}

TEST(LayerMerge, InAThumbnailLargeMasksCostLittle) {
    TPixolanView view;
    view.Assign(TPXBitmap(4000, 4000, clWhite));
    // Each round adds a red ellipse and then a mask of the same size, 120 layers in the end. At
    // full size each of them has 16 million pixels, so a merge that builds them all that large
    // can't stay within the time limit.
    for (int i = 0; i < 60; ++i)
        for (const char* properties : {"IsMask=0", "IsMask=1|Visible=0"}) {
            view.LayersAdd(pxsEllipse, TRect{0, 0, 4000, 4000}, clRed, 0, clRed);
            Change(*view.CurrentLayer(), properties);
        }
    TPXBitmap thumbnail;
    // The clock starts here so that adding the layers isn't counted.
    const TProcessorTime taken;
    view.LayersSaveMergedTo(thumbnail, false, {}, {200, 200});
    EXPECT_LT(taken.Seconds(), 5);
}

// Only the layers above the background are cropped to it and blended with it.
TEST(LayerMerge, ABackgroundIsSeenWholeAndPlain) {
    for (const char* properties : {"Rotate=30|Cropped=1", "Operation=11"}) {
        TPixolanView view;
        view.PXBitmap()->Assign(*Ramp(200, 100, px24RGB));
        view.SetBackground(clWhite);
        // The properties are set on layer 0, the background itself. The view and the saved picture
        // must treat them alike, with no pixel of difference.
        Change(view.GetLayer(0), properties);
        TPXBitmap shown, merged;
        view.LayersDrawTo(shown, true);
        view.LayersSaveMergedTo(merged, false);
        // A turned picture leaves open corners, where the view shows its white background. The
        // saved picture has to be laid on a plain colour before the two can be compared.
        merged.RemoveAlphaChannel(true);
        ASSERT_TRUE(merged.IsSize(shown.Width(), shown.Height())) << properties;
        EXPECT_EQ(CountDifferent(shown, merged), 0) << properties;
    }
}

// Where only the window's own colour is below a layer, the layer has nothing to blend with.
TEST(LayerMerge, ALayerBlendsWithLayersAlone) {
    // The loop counts through the values of the enumeration, so an operation is tested only if its
    // value lies between these two.
    for (int operation = pxlAdd; operation <= pxlStereoRedGreen; ++operation) {
        TPixolanView view;
        view.SetBackground(clAqua);
        view.PXBitmap()->Assign(*Ramp(200, 100, px24RGB));
        // The first layer covers x 10 to 70 and y 10 to 60. It therefore lies partly over full
        // picture, partly over the hole and partly over the half transparent area.
        view.PXBitmap()->AlphaChannel()->FillRect(20, 20, 80, 40, 0.0);
        view.PXBitmap()->AlphaChannel()->FillRect(20, 41, 80, 80, 128.0);
        // The x position tells the three layers apart in the loop. The one at 150 is drawn
        // normally, and the one at 170 overlaps it and reaches past the picture's right edge at
        // 200, where it meets first that layer and then nothing at all.
        for (const TPoint place : {TPoint{10, 10}, {150, 50}, {170, 20}}) {
            TPXLayer& layer = view.GetLayer(view.LayersAdd(*Ramp(60, 50, px24RGB), place.X, place.Y));
            layer.SetOperation(place.X == 150 ? pxlNormal : TPXRenderOperation(operation));
            layer.SetOpacity(place.X == 10 ? 0.7 : 1);
        }
        TPXBitmap shown, merged;
        view.LayersDrawTo(shown, true);
        view.LayersSaveMergedTo(merged, false);
        // The view shows clAqua where no layer is, so the merged picture is laid on the same
        // colour.
        merged.RemoveAlphaChannel(true, clAqua);
        ASSERT_TRUE(merged.IsSize(shown.Width(), shown.Height()));
        EXPECT_EQ(CountDifferent(shown, merged), 0) << operation;
    }
}

TEST(LayerMerge, WhatIsDrawnBetweenBlendedLayersStaysThere) {
    TPixolanView view;
    view.resize(200, 200);
    view.PXBitmap()->Allocate(100, 100, clYellow);
    TPXBitmap tile(60, 60, clAqua), sheet(9, 9, clWhite);
    // The tile at 80 reaches to 140, beyond the picture of 100 pixels, and has a blending
    // operation. The tile at 10 is drawn normally and lies over part of the red square.
    for (const int place : {10, 80})
        view.GetLayer(view.LayersAdd(tile, place, 10)).SetOperation(place == 80 ? pxlScreen : pxlNormal);
    view.GetLayer(view.LayersAdd(sheet, 0, 30)).SetOperation(pxlMul);
    // The handler paints after layer 0 is drawn and before layer 1, so its red must be treated as
    // part of what the later layers cover or blend with.
    view.OnDrawLayer = [](TPixolanView&, TPXBitmap& dest, int layer, const TRect& box) {
        dest.Canvas().Brush().SetColor(clRed);
        if (layer == 0)
            dest.Canvas().FillRect({box.Left, box.Top, box.Left + 40, box.Top + 40});
    };
    view.Update();
    TPXBitmap shown(200, 200, px24RGB, 0.0);
    view.PaintToEx(shown, nullptr, true, true);
    const auto [left, top] = view.TopLeftCorner();
    // At (5, 5) nothing lies on the red. At (5, 35) the white sheet is multiplied with it and
    // leaves red, with green at 0; if the red were lost, the yellow picture would give a green of
    // 255. At (30, 30) the normal tile hides the red.
    EXPECT_EQ(shown.Pixels(left + 5, top + 5), ColorToTRGB(clRed)) << "on the picture";
    EXPECT_NEAR(shown.Pixels(left + 5, top + 35).g, 0, 1) << "seen through the next layer";
    EXPECT_EQ(shown.Pixels(left + 30, top + 30), ColorToTRGB(clAqua)) << "below the next layer";
}

class TPainterOfPicture : public TPXUserInteraction {
public:
    explicit TPainterOfPicture(TPixolanView& view) : TPXUserInteraction(view) { SetEnabled(true); }
    // Takes over the painting of layer 0 alone. The result true says that the layer is done, and
    // false leaves a layer to the view.
    bool PaintLayerExclusive(TPXBitmap& dest, int layer) override {
        if (layer != 0)
            return false;
        dest.Canvas().Brush().SetColor(clYellow);
        dest.Canvas().FillRect(fParent.GetLayer(0).ClientAreaBox());
        return true;
    }
};

// A layer that extends beyond the picture must not change how the others blend.
TEST(LayerMerge, LayersBlendAlikeWhereverOthersLie) {
    for (const bool isPaintedByTool : {false, true}) {
        TPixolanView view;
        view.resize(300, 200);
        view.PXBitmap()->Assign(*Ramp(200, 100, px24RGB));
        if (isPaintedByTool)
            view.InteractionList().Add(std::make_unique<TPainterOfPicture>(view));
        const std::pair<TPXRenderOperation, double> looks[] = {
            {pxlNormal, 0.6}, {pxlXOR, 1}, {pxlGlow, 0.4}, {pxlAND, 1}, {pxlScreen, 1}};
        for (const auto& [operation, opacity] : looks) {
            // The count is 1 for the first layer, so the layers start at 35, 50, 65, 80 and 95.
            // Each is 60 wide and overlaps the next, so an error in one blend carries on into
            // those above.
            const int left = 20 + 15 * view.LayersCount();
            TPXLayer& layer = view.GetLayer(view.LayersAdd(*Ramp(60, 50, px24RGB), left, 30));
            layer.SetOperation(operation);
            layer.SetOpacity(opacity);
        }
        TPXBitmap tile(10, 10, clRed);
        TPXLayer& moved = view.GetLayer(view.LayersAdd(tile, 180, 5));
        moved.SetOperation(pxlScreen);
        // The second bitmap is a copy of the first, so both paintings start from the same black.
        TPXBitmap inside(300, 200, px24RGB, 0.0), across(inside);
        view.Update();
        view.PaintToEx(inside, nullptr, true, false);
        // The small tile moves from 180 to 195, so it now crosses the picture's right edge at 200.
        // Nothing else changes between the two paintings.
        moved.SetPosX(195);
        view.Update();
        view.PaintToEx(across, nullptr, true, false);
        // Only the overlapping layers are compared. They reach from 35 to 155, and 125 columns
        // from the left of layer 1 end at 160, short of both places of the moved tile.
        const TRect tiles = view.GetLayer(1).ClientAreaBox();
        int different = 0;
        for (int y = tiles.Top; y < tiles.Bottom; ++y)
            for (int x = tiles.Left; x < tiles.Left + 125; ++x)
                different += inside.Row<TRGB>(y)[x] != across.Row<TRGB>(y)[x];
        EXPECT_EQ(different, 0) << (isPaintedByTool ? "painted by a tool" : "painted by the view");
        // A target in px8g is refused with an exception, while an empty bitmap is accepted.
        TPXBitmap grey(300, 200, px8g, 0.0), none;
        EXPECT_THROW(view.PaintToEx(grey, nullptr, true, false), EPXException);
        EXPECT_NO_THROW(view.PaintToEx(none, nullptr, true, false));
    }
}

TEST(LayerMerge, AShadowOverTheEdgeMakesNoLargerPicture) {
    TPixolanView view;
    view.PXBitmap()->Allocate(100, 100, clWhite);
    TPXBitmap picture(20, 20, clRed), saved;
    // The picture ends at x = 95, so a shadow moved by 12 crosses the edge at 100.
    Change(view.GetLayer(view.LayersAdd(picture, 75, 40)), "SoftShadowEnabled=1|SoftShadowOffsetX=12");
    view.LayersSaveMergedTo(saved, false);
    EXPECT_TRUE(saved.IsSize(100, 100));
    // Column 98 is to the right of the red square. The white picture would have a green of 255
    // there, so a value below 128 can only come from the shadow.
    EXPECT_LT(saved.Pixels(98, 50).g, 128) << "the shadow";
}

// The page of a drawing and the scrolled area are as large as the merged picture.
TEST(LayerMerge, ATurnedPictureReachesAsFarAsItIsSeen) {
    // Layers turn around their centre. The picture of 200 by 160, once turned, covers x 20 to 180
    // and y -20 to 180, so its position becomes negative; the red layer, once turned, covers x 150
    // to 190 and no longer passes the right edge.
    for (const int turned : {0, 1}) {
        TPixolanView view;
        view.PXBitmap()->Allocate(200, 160, clBlue);
        TPXBitmap red(100, 40, clRed);
        view.LayersAdd(red, 120, 60);
        view.GetLayer(turned).SetRotate(90);
        const TPXRectangle all = view.LayersRect(false, false);
        EXPECT_EQ(Bounds(all.x, all.y, all.width, all.height), view.MergedStack(clWhite)->LayerRect())
            << turned;
    }
}

TEST(LayerMerge, LayersThatAreCroppedAwayBecomeOneThatShowsNothing) {
    TPixolanView view;
    view.PXBitmap()->Allocate(100, 100, clWhite);
    TPXBitmap picture(20, 20, clRed);
    // One layer lies wholly to the right of the picture and the other wholly to its left, so
    // cropping leaves nothing of either.
    for (const int x : {120, -40})
        Change(view.GetLayer(view.LayersAdd(picture, x, 40)), "Cropped=1");
    view.LayersMerge(1, 2, true);
    ASSERT_EQ(view.LayersCount(), 2);
    // The merged layer still has at least one pixel to read, and that pixel is transparent.
    EXPECT_EQ(view.GetLayer(1).Bitmap()->Alpha(0, 0), 0);
}

TEST(LayerMerge, ATransparentFillingKeepsItsColour) {
    TPixolanView view;
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loEdgeSmoothing});
    view.PXBitmap()->Allocate(100, 100, clBlack);
    const auto disc = LayerWith(pxlkShape, "BorderColor=clRed|FillColor=clBlue|FillOpacity=0.4", &view);
    TPXBitmap merged;
    view.GetLayer(0).MergeWithLayer(*disc, nullptr, false, false, clBlack, rfNone, merged);
    // The red border must not bleed into the half transparent filling. Over black, the blue is 255
    // * 0.4 = 102.
    EXPECT_EQ(merged.Pixels(50, 50).r, 0);
    EXPECT_NEAR(merged.Pixels(50, 50).b, 102, 2);
}

TEST(LayerMerge, AHalfOpenMaskKeepsTheColoursOfAFigure) {
    TPixolanView view;
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loEdgeSmoothing});
    view.PXBitmap()->Allocate(100, 100, clBlack);
    const auto disc = LayerWith(pxlkShape, "BorderColor=clRed|FillColor=clBlue", &view);
    const auto mask = Patch({0, 0, 100, 100}, clGray);
    mask->SetIsMask(true);
    TPXBitmap merged;
    view.GetLayer(0).MergeWithLayer(*disc, mask.get(), false, false, clBlack, rfNone, merged);
    EXPECT_EQ(merged.Pixels(50, 50).r, 0);
    // A grey of 128 lets half of the figure through: 255 * 128 / 255 = 128. Red stays at 0 in the
    // middle, so the border's colour isn't mixed in.
    EXPECT_NEAR(merged.Pixels(50, 50).b, 128, 2);
}

TEST(LayerMerge, MasksKeepTheirValues) {
    // However a mask is drawn, a black figure is a hole in it, and a figure in a full colour is its visible
    // part.
    for (const QString properties : {"AntiAlias=1", "AntiAlias=0", "FillColor2=clGray"}) {
        const auto disc = LayerWith(pxlkShape, "IsMask=1|FillColor=clBlack|" + properties);
        // The point (1, 1) is outside the disc and (50, 20) inside it. The limit of 40 instead of
        // 0 leaves room for the second filling colour, which makes the disc lighter than black in
        // places.
        EXPECT_EQ(disc->Bitmap()->Pixels_px8(1, 1), 255) << qPrintable(properties);
        EXPECT_LT(disc->Bitmap()->Pixels_px8(50, 20), 40) << qPrintable(properties);
        // A picture made from the mask shows the mask's values as colours, so what is open becomes
        // white.
        EXPECT_EQ(TPXImageLayer(nullptr, *disc, 1, false).Bitmap()->Pixels(1, 1).ToColor(), clWhite);
        // Red has a brightness of only about 76 as a grey, so the expected 255 shows that a full
        // colour opens the mask completely, whatever its brightness.
        for (const char* color : {"clWhite", "clRed"}) {
            Change(*disc, QString("BorderColor=%1|FillColor=%1|FillColor2=%1").arg(color));
            EXPECT_EQ(disc->Bitmap()->Pixels_px8(1, 1), 0) << color;
            EXPECT_EQ(disc->Bitmap()->Pixels_px8(50, 20), 255) << color;
        }
    }
    const auto inverted = Patch({0, 0, 4, 4}, clWhite);
    inverted->SetIsMask(true);
    inverted->SetMaskInverted(true);
    // The inversion is carried into the pixels of the new picture: white turns black.
    EXPECT_EQ(TPXImageLayer(nullptr, *inverted, 1, false).Bitmap()->Pixels(1, 1).ToColor(), clBlack);
}

TEST(LayerMerge, TheShadowOfAStretchedPictureStaysNearIt) {
    const auto lower = Patch({0, 0, 4, 4}, clRed), upper = Patch({0, 0, 2, 2}, clBlue);
    // Two pixels are stretched to 400, a factor of 200. If the shadow were measured in pixels of
    // the bitmap, a reach of only 3 would add 600 and break the upper limit.
    Change(*upper, "Width=400|Height=400|SoftShadowEnabled=1");
    TPXBitmap merged;
    const TRect place = lower->MergeWithLayer(*upper, nullptr, false, false, clBlack, rfNone, merged);
    EXPECT_GT(place.Width(), 400);
    EXPECT_LT(place.Width(), 1000);
}

TEST(LayerMerge, TakesDrawnAndTurnedLayers) {
    const auto lower = Patch({0, 0, 60, 20}, clRed);
    lower->SetRotate(90);
    const auto disc = LayerWith(pxlkShape, "PosX=25|PosY=30|Width=40|Height=40|FillColor=clBlue");
    TPXBitmap merged;
    const TRect place = lower->MergeWithLayer(*disc, nullptr, false, true, clBlack, rfNone, merged);
    // Turned around its centre (30, 10), the lower layer covers {20, -20, 40, 40}. The disc covers
    // {25, 30, 65, 70}, and the result encloses both.
    EXPECT_EQ(place, (TRect{20, -20, 65, 70}));
    EXPECT_EQ(PixelAt(merged, 10, 5), 0xFF0000FF);
    EXPECT_EQ(PixelAt(merged, 25, 70), 0xFFFF0000);
    // Bitmap position (44, 89) is (64, 69) among the layers, the corner of the disc's box, which
    // the disc itself doesn't fill.
    EXPECT_EQ(merged.Alpha(44, 89), 0);
}

}
