// Tests layers that are made from existing content, and changes to the whole stack. What the picture shows
// must stay in its place.
#include <QTemporaryDir>

#include "foundation/colors/color_spaces.h"
#include "io/pixolanio.h"
#include "layers/kinds/text_layer.h"
#include "processing/pixolanproc.h"
#include "support/pictures.h"
#include "support/shell.h"
#include "support/view_driver.h"

using namespace pixolan;

namespace {

// Gives each test a view with a picture of 120 x 90 pixels whose corners and square can be told
// apart by colour. Tests change the stack through the view and then look at the result in two
// ways: Flattened merges the layers without the window, and Window returns what the window draws.
// The first suits exact places, the second shows whether something slides before the user's eyes.
class LayerMaking : public TDrivenView {
protected:
    LayerMaking() {
        // The option is added to those that are already set, so the defaults of the view stay in
        // force.
        view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAllowMultiSelect});
        // The picture has another colour in each corner, and a bright square.
        TPXBitmap picture(120, 90, clNavy);
        // FillRect includes its last column and row: 60 to 119 are 60 columns and 0 to 44 are 45
        // rows. The yellow square from 30 to 49 is thus 20 pixels wide and ends before column 50,
        // which the outline test counts on.
        picture.FillRect(60, 0, 119, 44, clMaroon);
        picture.FillRect(0, 45, 59, 89, clGreen);
        picture.FillRect(30, 20, 49, 39, clYellow);
        view.Assign(picture);
    }
    // Right and bottom of the place are exclusive here, unlike in FillRect: {60, 50, 80, 70} makes
    // a tile of 20 x 20 pixels. The reference is to the layer in the view, so callers can go on to
    // turn or hide it.
    TPXLayer& AddTile(const TRect& place, TColor color) {
        TPXBitmap tile(place.Width(), place.Height(), color);
        return view.GetLayer(view.LayersAdd(tile, place.Left, place.Top, -1, -1, /*doCopy=*/false));
    }
    // The final copy() gives the image pixels of its own, as the local TBitmap is gone when the
    // caller reads them. One fixed format lets images be compared with each other directly.
    QImage Flattened() {
        TPXBitmap merged;
        view.LayersSaveMergedTo(merged, false);
        TBitmap result;
        merged.AssignTo(result);
        return result.AsImage().convertToFormat(QImage::Format_RGB32).copy();
    }
    // Returns the window without marks for selected layers.
    QImage Window() {
        // Deselecting changes the state of the view. A test that needs a current layer afterwards
        // has to choose it after this call, as the first test does with SetLayersCurrent(0).
        view.LayersDeselectAll();
        view.LayersFastDrawing = pxfNormal;
        view.Update();
        return Shown();
    }
    // The largest difference of the three channels decides, so one channel that is off by 16 is
    // enough to fail. The room below that is for smoothing and scaling at the place that is looked
    // at.
    bool IsNear(QRgb color, TColor wanted) {
        const TRGB rgb = ColorToTRGB(wanted);
        return std::max({std::abs(qRed(color) - rgb.r), std::abs(qGreen(color) - rgb.g),
                         std::abs(qBlue(color) - rgb.b)}) < 16;
    }
};

}

TEST_F(LayerMaking, ACopyOfTheSelectionCoversWhatItWasTakenFrom) {
    // Without automatic undo there would be no step that Undo() below could take back.
    view.Proc().SetAutoUndo(true);
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByCode});
    for (const bool stretched : {false, true}) {
        SCOPED_TRACE(stretched);
        // The second pass shows the picture at twice its size and away from the corner. A
        // selection is given in pixels of the picture, but the new layer needs a place in the
        // document, and only here do the two differ.
        if (stretched)
            view.GetLayer(0).SetBounds(100, 100, 240, 180);
        const QImage before = Window();
        view.SetLayersCurrent(0);
        view.Select(10, 20, 40, 35);
        const int index = view.LayersCreateFromSelection();
        ASSERT_EQ(index, 1);
        // In the stretched case the factor is 2: left is 100 + 2 * 10 = 120, top 100 + 2 * 20 =
        // 140, width 2 * (40 - 10) = 60 and height 2 * (35 - 20) = 30.
        EXPECT_EQ(view.GetLayer(1).LayerRect(),
                  stretched ? Bounds(120, 140, 60, 30) : Bounds(10, 20, 30, 15));
        EXPECT_FALSE(view.Selected());
        EXPECT_LT(Difference(Window(), before).Share, 0.002);
        // One step takes back the layer and also brings back the selection that was dropped when
        // the layer was made. It is then removed by hand, so that the next pass starts without
        // one.
        view.Proc().Undo();
        EXPECT_EQ(view.LayersCount(), 1);
        EXPECT_TRUE(view.Selected());
        view.Deselect();
    }
    // With nothing selected, the whole layer is copied, and the copy lies exactly over it, still
    // at the stretched place from the second pass.
    EXPECT_EQ(view.LayersCreateFromSelection(), 1);
    EXPECT_EQ(view.GetLayer(1).LayerRect(), view.GetLayer(0).LayerRect());
}

TEST_F(LayerMaking, AnAreaOfOneColourGivesItsOutline) {
    // The point (35, 30) lies in the yellow square, which covers columns 30 to 49 and rows 20 to
    // 39. The figure around it should therefore reach from (30, 20) to (50, 40), give or take the
    // pixel that a line may lie beside the edge.
    const int index = view.LayersCreateFromEdge(35, 30, 10, false, -1, false);
    ASSERT_EQ(index, 1);
    const TRect box = view.GetLayer(1).LayerRect();
    EXPECT_NEAR(box.Left, 30, 1);
    EXPECT_NEAR(box.Top, 20, 1);
    EXPECT_NEAR(box.Right, 50, 1);
    EXPECT_NEAR(box.Bottom, 40, 1);
    // The picture is made the current layer again before the second try. Its 120 columns don't
    // reach to x = 500, so no layer is made and the result is -1.
    view.SetLayersCurrent(0);
    EXPECT_EQ(view.LayersCreateFromEdge(500, 30, 10, false, -1, false), -1);
}

TEST_F(LayerMaking, TransparencyBecomesAPictureAndBack) {
    // Only the left half gets the value 100. The right half keeps full opacity, which has to come
    // out as white in the new layer.
    view.PXBitmap()->AlphaChannel()->FillRect(0, 0, 59, 89, 100.0);
    const int index = view.LayersCreateFromAlpha();
    ASSERT_EQ(index, 1);
    EXPECT_EQ(view.GetLayer(1).Bitmap()->Pixels(20, 20).ToColor(), RGB(100, 100, 100));
    EXPECT_EQ(view.GetLayer(1).Bitmap()->Pixels(80, 20).ToColor(), clWhite);

    // The new layer is the current one, so its greys are inverted: 100 becomes 155 and 255 becomes
    // 0. These are the values that are expected as transparency of layer 0 further down.
    view.PXBitmap()->Negative();
    // The mark is cleared first, so that the next check can only succeed if copying into the
    // transparency sets it.
    view.SetModified(false);
    view.LayersCopyToAlpha(0);
    EXPECT_TRUE(view.Modified());
    EXPECT_EQ(view.GetLayer(0).Bitmap()->Alpha(20, 20), 155);
    EXPECT_EQ(view.GetLayer(0).Bitmap()->Alpha(80, 20), 0);
    // An ellipse has no bitmap whose transparency could be read or written. Both ways have to
    // report this with an exception when such a layer is current.
    view.SetLayersCurrent(view.LayersAdd(pxsEllipse, 3, 3, 20, 20));
    EXPECT_THROW(view.LayersCreateFromAlpha(), EPXException);
    EXPECT_THROW(view.LayersCopyToAlpha(0), EPXException);
}

TEST_F(LayerMaking, TransparencyInThePixelsStaysThereWhenItBecomesAPicture) {
    view.PXBitmap()->AlphaChannel()->FillRect(0, 0, 59, 89, 100.0);
    // The order matters: the values are moved into the pixels while the separate channel still
    // exists, and the channel is removed afterwards.
    view.PXBitmap()->SetAlphaLocation(iaRGBA);
    view.PXBitmap()->RemoveAlphaChannel();
    const TPXBitmap& made = *view.GetLayer(view.LayersCreateFromAlpha()).Bitmap();
    EXPECT_EQ(made.Pixels(20, 20).ToColor(), RGB(100, 100, 100));
    EXPECT_EQ(made.Pixels(80, 20).ToColor(), clWhite);
    // Reading the transparency must not change where the picture keeps it, or a later save or edit
    // would find another kind of bitmap.
    EXPECT_EQ(view.GetLayer(0).Bitmap()->AlphaLocation(), iaRGBA);
}

TEST_F(LayerMaking, AWordIsAPictureOfItsLettersAlone) {
    TPixolanView::TTextPicture text{.Text = "Word", .FontName = "Arial", .FontSize = 20, .FontColor = clRed};
    // Makes a layer from the text, checks its pixels and returns its size. The text is captured by
    // reference, so a change of its angle counts at the next call. Fully opaque pixels must have
    // the colour of the font, and they must fill between a tenth and two thirds of the picture:
    // fewer would mean missing letters, more would mean a background.
    const auto size = [&] {
        TPXBitmap& bitmap = *view.GetLayer(view.LayersCreateFromText(text)).Bitmap();
        int opaque = 0;
        for (int y = 0; y < bitmap.Height(); ++y)
            for (int x = 0; x < bitmap.Width(); ++x)
                if (bitmap.Alpha(x, y) == 255) {
                    EXPECT_EQ(bitmap.Pixels(x, y).ToColor(), clRed);
                    ++opaque;
                }
        EXPECT_GT(opaque, bitmap.Width() * bitmap.Height() / 10);
        EXPECT_LT(opaque, bitmap.Width() * bitmap.Height() * 2 / 3);
        return TSize{bitmap.Width(), bitmap.Height()};
    };
    const TSize upright = size();
    EXPECT_GT(upright.Width, 2 * upright.Height);
    text.Angle = 90;
    const TSize turned = size();
    // A quarter turn swaps width and height. Three pixels are allowed, as the edges of turned
    // letters are smoothed differently.
    EXPECT_NEAR(turned.Width, upright.Height, 3);
    EXPECT_NEAR(turned.Height, upright.Width, 3);
}

TEST_F(LayerMaking, ASlantedLetterIsWholeInThePictureOfAWord) {
    // Sums the opacity of the whole picture, which measures how much of the letters is there. Soft
    // edge pixels count with their share.
    const auto ink = [&](const char* word) {
        TPXBitmap& bitmap =
            *view
                 .GetLayer(view.LayersCreateFromText(
                     {.Text = word, .FontName = "DejaVu Sans", .FontSize = 60, .Style = {fsItalic}}))
                 .Bitmap();
        double sum = 0;
        for (int y = 0; y < bitmap.Height(); ++y)
            for (int x = 0; x < bitmap.Width(); ++x)
                sum += bitmap.Alpha(x, y);
        return sum;
    };
    // The pair must have as much ink as its two letters alone. If the slanted ends of a letter
    // were cut off at the border of its picture, the single pictures would lose more than the
    // pair, and the quotient would leave 1.
    EXPECT_NEAR(ink("nj") / (ink("n") + ink("j")), 1, 0.01);
}

TEST_F(LayerMaking, ANewTextFitsItsBoxAlsoInTheFontThatItsOwnerGivesIt) {
    int width = 0;
    // The handler runs while LayersAdd is still at work and changes the font after the text was
    // given. As width is captured by reference, the same handler also sets a width in the second
    // part of the test.
    view.OnNewLayer = [&](TPixolanView&, int index, TPXLayerKind) {
        view.GetLayer(index).Font()->SetHeight(-40);
        if (width > 0)
            view.GetLayer(index).SetWidth(width);
    };
    const auto add = [&]() -> TPXTextLayer& {
        const int index = view.LayersAdd(QStringLiteral("Double-click to edit"), 12, clBlack,
                                         QStringLiteral("Arial"), TFontStyles{});
        return static_cast<TPXTextLayer&>(view.GetLayer(index));
    };
    TPXTextLayer& text = add();
    const TRect box = text.LayerRect();
    // Fitting the box again must change nothing, as it has to fit the larger font already.
    text.SizeToText();
    EXPECT_EQ(text.LayerRect(), box);
    // A width that the handler chooses has to survive. Fitting the box after the handler must not
    // overwrite it.
    width = 50;
    EXPECT_EQ(add().Width(), 50);
}

TEST_F(LayerMaking, TheBackgroundIsCutToTheLayersAndNothingSlides) {
    // Describes one way to cut: which directions are allowed, the size that the background gets,
    // and how far the old picture moves in it.
    struct TCase {
        bool Reduce, Enlarge;
        TSize Size;
        TPoint Origin; // place of the old picture in the new one
    };
    // The tiles reach from x = 20 to 100 and from y = -10 to 80. Cutting and growing give 80 x 90,
    // with the picture moved by (-20, 10). Cutting alone can't reach above row 0 and gives 80 x
    // 80. Growing alone keeps the 120 columns and adds 10 rows at the top, which makes 100.
    for (const TCase& now : {TCase{true, true, {80, 90}, {-20, 10}}, TCase{true, false, {80, 80}, {-20, 0}},
                             TCase{false, true, {120, 100}, {0, 10}}})
        for (const double scale : {1., 2.}) {
            SCOPED_TRACE(testing::Message() << now.Reduce << now.Enlarge << " scale " << scale);
            view.LayersClear(true);
            TPXBitmap picture(120, 90, clNavy);
            picture.FillRect(30, 20, 49, 39, clYellow);
            view.Assign(picture);
            // With a factor of 2 the background is shown larger than its bitmap, so a size in the
            // document is no longer a number of pixels in the bitmap.
            if (scale != 1)
                view.GetLayer(0).SetBounds(0, 0, 120 * scale, 90 * scale);
            const auto scaled = [&](int value) { return RoundCoordinate(value * scale); };
            const auto tile = [&](const TRect& place, TColor color) {
                AddTile(Bounds(scaled(place.Left), scaled(place.Top), scaled(place.Width()),
                               scaled(place.Height())),
                        color)
                    .SetPosY(scaled(place.Top));
            };
            tile(Bounds(20, -10, 10, 10), clRed);
            tile(Bounds(35, 25, 10, 10), clLime);
            tile(Bounds(90, 70, 10, 10), clAqua);
            view.LayersCropBackground(false, 255, now.Reduce, now.Enlarge);
            EXPECT_EQ(view.GetLayer(0).LayerRect(),
                      Bounds(0, 0, scaled(now.Size.Width), scaled(now.Size.Height)));
            const QImage shown = Window();
            // Takes a point of the old picture, adds the way it moved and scales it. In the first
            // case (40, 30) is looked for at (20, 40), and at twice that for the scale 2.
            const auto is = [&](int x, int y, TColor color) {
                return IsNear(shown.pixel(scaled(x + now.Origin.X), scaled(y + now.Origin.Y)), color);
            };
            EXPECT_TRUE(is(40, 30, clLime));
            // The lime tile covers columns 35 to 44 and rows 25 to 34 of the yellow square. The
            // point (47, 22) lies beside it, so it shows the background and not a tile.
            EXPECT_TRUE(is(47, 22, clYellow));
            EXPECT_TRUE(is(95, 75, clAqua));
            EXPECT_TRUE(is(55, 30, clNavy));
        }
}

TEST_F(LayerMaking, AnotherResolutionScalesTheWholePicture) {
    view.Proc().SetAutoUndo(true);
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByCode});
    view.SetDPI(100, 100);
    AddTile({60, 50, 80, 70}, clRed);
    view.LayersAdd(pxsEllipse, TRect{10, 50, 50, 80}, clWhite, 4, clFuchsia);
    view.LayersAdd(TPoint{60, 10}, TPoint{100, 40}, clLime, 6);
    view.LayersAdd(QStringLiteral("Word"), 14, clWhite, QStringLiteral("Arial"), TFontStyles{}, 2, 2);
    const QImage before = Flattened();
    // From 100 to 200 dots per inch, places and sizes double: the tile at (60, 50) with 20 x 20
    // pixels goes to (120, 100) with 40 x 40.
    view.ChangeResolution(200, rfLinear);
    EXPECT_EQ(view.DpiX(), 200);
    EXPECT_EQ(view.GetLayer(0).LayerRect(), Bounds(0, 0, 240, 180));
    EXPECT_EQ(view.GetLayer(1).LayerRect(), Bounds(120, 100, 40, 40));
    const QImage after = Flattened().scaled(before.size(), Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    // The larger picture is reduced again for the comparison. Lines and letters are drawn anew at
    // the higher resolution, so their edges may differ a little.
    EXPECT_LT(Difference(after, before).Share, 0.05);
    // Resolution, pixels and layers come back in a single step, and the picture is then compared
    // without any tolerance.
    view.Proc().Undo();
    EXPECT_EQ(view.DpiX(), 100);
    EXPECT_EQ(Flattened(), before);
}

// The pixels of a fax are twice as high as wide. Layers on it would be stretched, and skewed when it is
// turned.
TEST_F(LayerMaking, WhatIsPutOnAFaxHasItsTrueShape) {
    // At 200 x 100 dots per inch, a row is twice as high as a column is wide. Square pixels need
    // twice the rows: 90 become 180, while the 120 columns stay.
    constexpr TSize Fax{120, 90}, Square{120, 180};
    view.Proc().SetAutoUndo(true);
    view.SetLayerOptions(view.LayerOptions() +
                         TPXLayerOptions{loAutoUndoChangesByCode, loAutoUndoChangesByUser});
    view.SetDPI(200, 100);
    const QImage before = Window();
    // Checks the pixels and the resolution of the fax, then hides what lies on it and compares the
    // window with the first picture. The fax may get more rows, but nobody should see that.
    const auto expectPicture = [&](TSize size) {
        const TPXBitmap& picture = *view.GetLayer(0).Bitmap();
        EXPECT_EQ((TSize{picture.Width(), picture.Height()}), size);
        EXPECT_EQ(view.DpiY(), size == Fax ? 100 : 200);
        for (int i = 1; i < view.LayersCount(); ++i)
            view.GetLayer(i).SetVisible(false);
        EXPECT_EQ(Window(), before);
    };

    const QTemporaryDir folder;
    TPXBitmap tile(24, 12, clRed);
    // Lists the ways in which something can come onto the fax, with the size it should have in the
    // window. A tile of 24 x 12 pixels stays as it is, but read from a fax file it is 24 high. A
    // part of 20 x 20 pixels cut out of the fax is seen as 20 x 40.
    const struct {
        const char* Name;
        std::function<void()> Put;
        TSize Seen;
    } roads[] = {{"added", [&] { view.LayersAdd(tile); }, {24, 12}},
                 {"pasted",
                  [&] {
                      tile.CopyToClipboard();
                      view.Proc().PasteFromClipboard(pxcpLayer);
                  },
                  {24, 12}},
                 {"another fax",
                  [&] {
                      TIOParams fax;
                      fax.UpdateDpi(200, 100);
                      ASSERT_TRUE(tile.Write(folder.filePath("fax.tif"), &fax));
                      view.LayersAdd(folder.filePath("fax.tif"));
                  },
                  {24, 24}},
                 {"cut out of the fax",
                  [&] {
                      view.Select(30, 20, 50, 40);
                      view.Proc().CopyToClipboard(pxcpSelection);
                      view.Deselect();
                      view.Proc().PasteFromClipboard(pxcpLayer);
                  },
                  {20, 40}},
                 {"drawn",
                  [&] {
                      view.SetMouseInteractLayers({mlCreateShapeLayers});
                      Drag({{10, 20}, {70, 100}});
                  },
                  {60, 80}}};
    for (const auto& [name, put, seen] : roads) {
        SCOPED_TRACE(name);
        put();
        ASSERT_EQ(view.LayersCount(), 2);
        const TRect box = view.RectBmp2Scr(view.GetLayer(1).LayerRect());
        EXPECT_NEAR(box.Width(), seen.Width, 1);
        EXPECT_NEAR(box.Height(), seen.Height, 1);
        EXPECT_EQ(Flattened().size(), QSize(Square.Width, Square.Height));
        expectPicture(Square);
        // Undoes whatever was recorded until the fax has its 90 rows again. One Redo must then
        // bring back the square pixels together with the new layer, and the last Undo leaves a
        // clean fax for the next way.
        while (view.Proc().CanUndo())
            view.Proc().Undo();
        expectPicture(Fax);
        view.Proc().Redo();
        expectPicture(Square);
        view.Proc().Undo();
    }

    // A fax that lies on its side gets more columns.
    view.SetDPI(100, 200);
    const auto seen = [&] { return view.RectBmp2Scr(view.GetLayer(0).LayerRect()); };
    const TRect place = seen();
    view.LayersAdd(tile);
    // Here the pixels are twice as wide as high, so 120 columns become 240 and the 90 rows stay.
    // The place in the window must not change.
    EXPECT_TRUE(view.GetLayer(0).Bitmap()->IsSize(240, 90));
    EXPECT_EQ(seen(), place);
}

// Microscopes use 12 of the 16 bits. With 8 bits, only 16 greys would be left.
TEST_F(LayerMaking, ADarkPictureKeepsItsGreys) {
    const QTemporaryDir folder;
    const QString name = folder.filePath("cells.png");
    // The values run from 0 to 16 * 255 = 4080, which is just below the 4096 steps of 12 bits.
    // Each of the 256 columns has a grey of its own.
    TPXBitmap cells(256, 4, px16g, 0);
    for (int y = 0; y < cells.Height(); ++y)
        for (int x = 0; x < cells.Width(); ++x)
            cells.Row<uint16_t>(y)[x] = uint16_t(16 * x);
    ASSERT_TRUE(cells.Write(name));
    const TPXBitmap& added = *view.GetLayer(view.LayersAdd(name)).Bitmap();
    // The darkest sixteenth is spread over the whole range. Had the file been reduced to 8 bits
    // when it was added, the columns would fall together into a few greys; more than 200 are
    // demanded.
    view.Proc().AdjustLevels(0, 128, 16, 0, 255);
    std::set<int> greys;
    for (int x = 0; x < added.Width(); ++x)
        greys.insert(added.Pixels(x, 0).g);
    EXPECT_GT(greys.size(), 200);
}

// For a caption, the pixels of a widescreen DVD become square. The next frame must get the same size.
TEST_F(LayerMaking, FramesStepOnUnderACaption) {
    const QTemporaryDir folder;
    // The film has five frames of 180 x 144 pixels, which are 64/45 as wide as high. With square
    // pixels, that is 180 * 64 / 45 = 256 columns.
    Shell(folder.path(),
          "ffmpeg -v error -f lavfi -i testsrc2=s=180x144:r=25:d=0.2 -vf setsar=64/45 wide.mp4");
    ASSERT_GT(view.IO().OpenMediaFile(folder.filePath("wide.mp4")), 2);
    ASSERT_TRUE(view.IO().LoadFromMediaFile(0));
    const auto seen = [&](int layer) { return view.RectBmp2Scr(view.GetLayer(layer).LayerRect()); };
    const TRect place = seen(0);
    EXPECT_NEAR(place.Width() * 144. / place.Height(), 256, 2);
    TPXBitmap caption(24, 12, clRed);
    view.LayersAdd(caption);
    const TRect captionPlace = seen(1);
    // A new frame arrives with 180 columns and has to be widened to 256 like the first one. In the
    // first pass the caption must stay where it was; in the second it is itself replaced by the
    // frame, so its place isn't compared.
    for (const int layer : {0, 1}) { // the second time, the film plays in a layer above
        view.SetLayersCurrent(layer);
        ASSERT_TRUE(view.IO().LoadFromMediaFile(1));
        EXPECT_TRUE(view.GetLayer(layer).Bitmap()->IsSize(256, 144));
        EXPECT_NEAR(seen(0).Width(), place.Width(), 1);
        EXPECT_EQ(seen(0).Height(), place.Height());
        EXPECT_TRUE(layer == 1 || seen(1) == captionPlace);
    }
}

// If the merged picture kept the box of a layer, the box would appear around every picture that is opened
// later.
TEST_F(LayerMaking, AFlattenedPictureHasNoBox) {
    view.GetLayer(0).SetVisibleBox(true);
    AddTile({5, 5, 25, 25}, clRed);
    view.LayersMerge({});
    EXPECT_EQ(view.LayersCount(), 1);
    EXPECT_FALSE(view.GetLayer(0).VisibleBox());
}

TEST_F(LayerMaking, ContentMovesToAnotherView) {
    AddTile({5, 5, 25, 25}, clRed);
    const QImage before = Flattened();
    view.Proc().SetAutoUndo(true);
    // Changing the picture and taking that back leaves the pixels as in the image above, but the
    // view has used its undo by then. The move has to cope with that.
    view.Proc().Negative();
    view.Proc().Undo();
    view.IO().Params().SetDpiX(123);
    TPixolanView other;
    // The receiving view has a layer of its own. Two layers afterwards mean that this one was
    // replaced and not kept beneath the others.
    other.LayersAdd(9, 9, px24RGB);
    view.MoveContentTo(other);
    EXPECT_EQ(other.LayersCount(), 2);
    EXPECT_EQ(other.DpiX(), 123);
    // The view that gave its content away isn't left without layers: one remains, and it is empty.
    EXPECT_EQ(view.LayersCount(), 1);
    EXPECT_TRUE(view.IsEmpty());
    TPXBitmap merged;
    other.LayersSaveMergedTo(merged, false);
    TBitmap moved;
    merged.AssignTo(moved);
    EXPECT_LT(Difference(moved.AsImage(), before).Share, 0.001);
}

TEST_F(LayerMaking, ThePointerFindsATextAlsoBetweenItsLetters) {
    view.LayersAdd("O O", 20, clBlack, "DejaVu Sans", TFontStyles{}, 10, 10);
    view.Update();
    Shown();
    const TRect text = view.GetLayer(1).LayerRect();
    const int middle = (text.Top + text.Bottom) / 2;
    // Each column from the first letter to the last is tried, including those of the gap. A user
    // who clicks between two letters wants the text and not the picture behind it.
    for (int x = text.Left + 5; x < text.Right - 5; ++x)
        EXPECT_EQ(view.FindLayerAt(x, middle, true, false), 1) << x;
    EXPECT_EQ(view.FindLayerAt(text.Left - 4, middle, true, false), 0);
    view.LayersAdd("O O O O", 20, clBlack, "DejaVu Sans", TFontStyles{}, 10, 10);
    auto& turned = static_cast<TPXTextLayer&>(view.GetLayer(2));
    turned.SetAutoSize(true);
    turned.SetRotate(30);
    view.Update();
    Shown();
    const TRect box = turned.LayerRect();
    // The loop covers 80 percent of half the box to each side, so it stays off the ends of the
    // line.
    const double reach = box.Width() / 2 * 0.8; // distance from the middle, along the line
    for (double at = -reach; at < reach; ++at) {
        // Returns the layer at a point of the slanted line. For 30 degrees, the line rises by
        // tan(30) = 0.577 per column. A distance above it goes along the normal, which is half a
        // pixel to the left and 0.866 pixels up for each pixel.
        const auto onLine = [&](double above) {
            return view.FindLayerAt(
                view.XBmp2Scr(int((box.Left + box.Right) / 2 + at - above / 2)),
                view.YBmp2Scr(int((box.Top + box.Bottom) / 2 - at * 0.577 - above * 0.866)), true, false);
        };
        EXPECT_EQ(onLine(0), 2) << at;
        // The box of a turned text has large empty corners. Points 17 pixels above or below the
        // line lie in the box but must not count as text.
        EXPECT_NE(onLine(17), 2) << at;
        EXPECT_NE(onLine(-17), 2) << at;
    }
    view.LayersRemove(2);
    // With the colour picker, the gap in the middle of the first text belongs to the background,
    // as that is the colour one sees there.
    view.SetMouseInteractGeneral({miColorPicker}); // this tool picks a visible colour
    EXPECT_EQ(view.FindLayerAt((text.Left + text.Right) / 2, middle, true, false), 0);
}

TEST_F(LayerMaking, ThePointerFindsTheTopmostLayerThatCanBeHad) {
    // From below, the stack is red, lime, blue, a fully transparent tile and a turned one, which
    // get the indexes 1 to 5. At (35, 35) the first four lie above each other.
    AddTile({10, 10, 60, 60}, clRed);
    AddTile({20, 20, 50, 50}, clLime);
    TPXLayer& hidden = AddTile({30, 30, 40, 40}, clBlue);
    TPXLayer& glass = AddTile({10, 10, 60, 60}, clWhite);
    glass.Bitmap()->AlphaFill(0);
    TPXLayer& turned = AddTile({80, 20, 120, 30}, clAqua);
    turned.SetRotate(90);
    view.LayersDeselectAll();
    view.Update();
    Shown();
    // The two calls differ in whether a layer counts where it is transparent: once the glass is
    // found, once the blue tile beneath it.
    EXPECT_EQ(view.FindLayerAt(35, 35, true, true), 4);
    EXPECT_EQ(view.FindLayerAt(35, 35, true, false), 3);
    hidden.SetVisible(false);
    view.GetLayer(2).SetSelectable(false);
    // The blue tile is hidden now, and the lime one can't be selected. The third argument decides
    // whether the latter is still found: without the demand for selectable layers it is, with it
    // the red one below is the answer.
    EXPECT_EQ(view.FindLayerAt(35, 35, false, false), 2);
    EXPECT_EQ(view.FindLayerAt(35, 35, true, false), 1);
    // The tile of 40 x 10 pixels has its middle at (100, 25). Turned by 90 degrees, it covers
    // about 95 to 105 across and 5 to 45 down. So (100, 10) is in it, and (85, 25), which was in
    // it before, is not.
    EXPECT_EQ(view.FindLayerAt(100, 10, true, false), 5) << "as it is turned";
    EXPECT_EQ(view.FindLayerAt(85, 25, true, false), 0);

    const TPXArrayOfInteger none;
    view.LayersSelectRange({5, 5, 15, 15});
    EXPECT_EQ(view.LayersSelectedList(), none) << "a click that slipped";
    // The frame is drawn from bottom right to top left, so its corners come in the wrong order and
    // must be sorted. It touches the background, the red tile and the glass; the hidden and the
    // unselectable tile are left out. The topmost one becomes the current layer.
    view.LayersSelectRange({70, 70, 40, 40});
    EXPECT_EQ(view.LayersSelectedList(), (TPXArrayOfInteger{0, 1, 4}));
    EXPECT_EQ(view.LayersCurrent(), 4);
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loProtectBackground});
    view.LayersSelectRange({70, 70, 40, 40});
    EXPECT_EQ(view.LayersSelectedList(), (TPXArrayOfInteger{1, 4}));

    // A hidden mask is selected with its picture, as the picture could otherwise be moved out of it.
    view.LayersInsert(2, TPixolanView::TGradientMask());
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoSelectMask});
    view.LayersSelectRange({70, 70, 40, 40});
    EXPECT_EQ(view.LayersSelectedList(), (TPXArrayOfInteger{1, 2, 5}));
    EXPECT_EQ(view.LayersCurrent(), 5);
    EXPECT_EQ(view.FindLayerAt(35, 35, true, false), 1) << "or the next click would choose the mask";
    // Once the mask alone is the current layer, a click there has to keep hold of it and must not
    // jump to the picture.
    view.SetLayersCurrentEx(2, true, true, true);
    EXPECT_EQ(view.FindLayerAt(35, 35, true, false), 2) << "which was chosen by itself";
}

TEST_F(LayerMaking, AReducedPictureLooksInTheWindowAsInTheFile) {
    TPXBitmap lines(80, 60, clWhite);
    // Black and white columns take turns. At half the size each pixel has to be a mixture of two,
    // so a window that merely skipped columns would differ at once from the merged picture.
    for (int x = 0; x < 80; x += 2)
        lines.FillRect(x, 0, x, 59, clBlack);
    TPXLayer& layer = view.GetLayer(view.LayersAdd(lines, 10, 10));
    layer.SetWidth(40);
    layer.SetHeight(30);
    view.SetZoomFilter(rfNone); // zooming in should show the pixels of the document
    const QImage window = Window();
    const TPoint origin{view.XBmp2Scr(0), view.YBmp2Scr(0)};
    // The comparison needs one window pixel per document pixel. At another zoom the cut from the
    // window would not have the 120 x 90 pixels of the merged picture.
    ASSERT_EQ(view.Zoom(), 100);
    EXPECT_EQ(Difference(window.copy(origin.X, origin.Y, 120, 90), Flattened()).Share, 0);
}

TEST_F(LayerMaking, FeatheredEdgesAreSoftOnAPhotographThatFillsItsFrame) {
    // The tile is opaque up to its border and lies on the green corner. Its middle must stay
    // white, while at columns 10 and 49 and rows 50 and 84, its outermost ones, the green has to
    // shine through.
    TPXLayer& layer = AddTile({10, 50, 50, 85}, clWhite); // on green
    layer.SetAlphaEdgeFeathering(8);
    const QImage shown = Flattened();
    EXPECT_TRUE(IsNear(shown.pixel(30, 67), clWhite));
    for (const QPoint edge : {QPoint(10, 67), QPoint(49, 67), QPoint(30, 50), QPoint(30, 84)})
        EXPECT_TRUE(IsNear(shown.pixel(edge), clGreen)) << edge.x() << ' ' << edge.y();
}

TEST_F(LayerMaking, ConvertedLayersLookAsBefore) {
    view.LayersAdd(pxsEllipse, TRect{10, 10, 50, 40}, clWhite, 3, clFuchsia);
    view.LayersAdd(TPoint{60, 10}, TPoint{100, 40}, clLime, 6);
    const TPoint corners[] = {{20, 50}, {60, 55}, {40, 80}};
    view.LayersAdd(std::span<const TPoint>(corners), true, clBlack, 2, clYellow);
    view.LayersDeselectAll();
    const QImage before = Flattened();
    // The second pass starts from the polylines of the first one, so errors of both conversions
    // add up against the same first image. The background at index 0 isn't checked for its kind.
    for (const TPXLayerKind kind : {pxlkPolyline, pxlkImage}) {
        view.LayersConvertLayersEx(pxliAll, {.DestType = kind, .SmoothEdges = true});
        for (int i = 1; i < 4; ++i)
            EXPECT_EQ(view.GetLayer(i).Kind(), kind);
        EXPECT_LT(Difference(Flattened(), before).Share, 0.04) << kind; // a curve may be off by a pixel
    }
}
