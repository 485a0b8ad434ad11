/*
 * Checks what copying, cutting and pasting do to pictures, selections, layers, undo steps and the
 * tie between a picture and its file. The clipboard is shared by the whole process, so a test that
 * pastes first puts its own content there, by a copy, a cut or Offer. Offer sets chosen bytes and
 * can thus stage damaged data, while Offered reads back what other programs would get. The results
 * are then judged by pixels, alpha, layer rectangles and the undo list. One test leaves the
 * clipboard out and checks that an attached bitmap follows its view.
 */
#include <gtest/gtest.h>

#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>
#include <QTemporaryDir>

#include "io/editing/way_back.h"
#include "platform/controls/image_control.h"
#include "processing/pixolanproc.h"
#include "support/fake_view.h"
#include "support/printing.h"
#include "viewer/pixolanview.h"
#include "viewer/services/picture_files.h"

using namespace pixolan;

static const char* const RawFormat = "application/x-pixolan-raw";

// Gives an empty array if the clipboard doesn't hold the format.
static QByteArray Offered(const char* format) {
    return QGuiApplication::clipboard()->mimeData()->data(format);
}

// Replaces the whole content, so a form that isn't listed is gone afterwards. The clipboard takes
// ownership of the data object, which is why it isn't deleted here.
static void Offer(std::initializer_list<std::pair<const char*, QByteArray>> forms) {
    auto* data = new QMimeData;
    for (const auto& [format, bytes] : forms)
        data->setData(format, bytes);
    QGuiApplication::clipboard()->setMimeData(data);
}

TEST(ViewClipboard, APictureThatIsPastedInPlaceOfAnotherDoesntGoIntoItsFile) {
    const QTemporaryDir folder;
    const QString photo = folder.filePath("photo.png"), clip = folder.filePath("clip.png");
    TPXBitmap(40, 30, clBlue).SaveToFile(photo);
    TPixolanView view;
    // The Undo and Redo below need the paste to be recorded as a step.
    view.Proc().SetAutoUndo(true);
    ASSERT_TRUE(OpenPicture(view, {photo}));
    ASSERT_TRUE(SavePicture(view, photo));
    TPXBitmap(20, 10, clRed).CopyToClipboard();
    ASSERT_TRUE(view.Proc().PasteFromClipboard());
    // The pasted picture is another one, so the way back into the photo's file must close. Undo
    // brings the photo back and opens it, Redo closes it again.
    EXPECT_EQ(WayBackInto(photo, view.IO()), TWayBack::None);
    view.Proc().Undo();
    EXPECT_EQ(WayBackInto(photo, view.IO()), TWayBack::WholeFile);
    view.Proc().Redo();
    EXPECT_EQ(WayBackInto(photo, view.IO()), TWayBack::None);
    TPXBitmap sticker(5, 5, clLime);
    view.LayersAdd(sticker, 2, 2); // becomes the current layer
    EXPECT_EQ(WayBackInto(photo, view.IO()), TWayBack::None);
    view.LayersRemove(1);
    // Saving ties the pasted picture to the name it was saved under, even to the file of the
    // replaced photo. The next paste must break that tie again.
    for (const QString& name : {clip, photo}) { // the user has agreed to replace the file
        ASSERT_TRUE(SavePicture(view, name));
        EXPECT_EQ(WayBackInto(name, view.IO()), TWayBack::WholeFile);
        ASSERT_TRUE(view.Proc().PasteFromClipboard()); // another picture
        EXPECT_EQ(WayBackInto(name, view.IO()), TWayBack::None);
    }
}

TEST(ViewClipboard, WhatWasSelectedOnAPictureThatIsGoneDoesntShrinkThePastedOne) {
    TPixolanView view;
    view.Assign(TPXBitmap(40, 30, clRed));
    view.SelectionBase = pxsbBitmap;
    view.Select(0, 0, 40, 30);
    ASSERT_TRUE(view.Proc().CopyToClipboard());
    // The selection has to go together with the picture. PasteFromClipboard fits a piece into a
    // selection, so one that survived could change the size of what is pasted.
    view.ClearAll();
    ASSERT_TRUE(view.Proc().PasteFromClipboard());
    EXPECT_TRUE(view.PXBitmap()->Equals(TPXBitmap(40, 30, clRed)));
}

TEST(ProcClipboard, ACutSelectionKeepsItsShapeAndLeavesTheBackground) {
    TFakeDocument document;
    TPXBitmap& image = document.Layers[0];
    image.Fill(clRed);
    image.AlphaChannel();
    document.Select({2, 3, 6, 5});
    // Takes the corner out of the selection of 5 x 3 pixels. It must stay red in the picture and
    // become the transparent pixel (0, 0) of the piece.
    document.Mask.SetPixel(2, 3, 0);
    auto proc = NewProc(document, 5);
    ASSERT_TRUE(proc->CutToClipboard(pxcpAuto, true));
    EXPECT_EQ(proc->GetUndoInfo(0).Operation, pxopCutSelection);
    EXPECT_EQ(image.Pixels(6, 5).ToColor(), clBlue);
    EXPECT_EQ(image.Alpha(6, 5), 0);
    EXPECT_EQ(image.Pixels(2, 3).ToColor(), clRed);

    // PNG carries the transparent corner as alpha 0. In the BMP the same pixel shows the blue
    // background instead.
    const QImage png = QImage::fromData(Offered("image/png")), bmp = QImage::fromData(Offered("image/bmp"));
    ASSERT_EQ(png.size(), QSize(5, 3));
    ASSERT_EQ(bmp.size(), QSize(5, 3));
    EXPECT_EQ(png.pixelColor(0, 0).alpha(), 0);
    EXPECT_EQ(bmp.pixelColor(0, 0), Qt::blue);
    EXPECT_EQ(bmp.pixelColor(1, 0), Qt::red);

    // Pastes the piece across the upper left corner, and at a place that stays visible through the piece's
    // own transparent corner.
    document.Current = 1;
    ASSERT_TRUE(proc->PointPasteFromClip(-3, -1));
    ASSERT_TRUE(proc->PointPasteFromClip(13, 10));
    const TPXBitmap& other = document.Layers[1];
    // Pasted at (-3, -1), the piece's last pixel (4, 2) lands on (1, 1), and the row and column
    // after it stay white. Pasted at (13, 10), its empty corner leaves that pixel white, while
    // (15, 11) gets the red pixel (2, 1).
    for (auto [x, y, color] :
         {std::tuple(1, 1, clRed), {2, 1, clWhite}, {1, 2, clWhite}, {13, 10, clWhite}, {15, 11, clRed}})
        EXPECT_EQ(other.Pixels(x, y).ToColor(), color) << x << ", " << y;
    // A place this far off touches nothing and must be refused. The arithmetic has to bear it,
    // since the negative of INT32_MIN doesn't fit into an int.
    EXPECT_FALSE(proc->PointPasteFromClip(INT32_MIN, 0));
}

TEST(ProcClipboard, PastingFitsIntoTheSelectionAndSparesAPalette) {
    TPXBitmap(20, 10, clRed).CopyToClipboard();
    TFakeDocument document;
    TPXBitmap& image = document.Layers[0];
    image.SetPixelFormat(px8p);
    // Both corners belong to the selection, so it has 8 x 8 pixels. The piece of 20 x 10 keeps its
    // proportions and shrinks to 8 x 4, which ends at row 5. The stretching paste further down
    // fills all rows up to 9.
    document.Select({2, 2, 9, 9});
    auto proc = NewProc(document, 5);
    ASSERT_TRUE(proc->PasteFromClipboard());
    EXPECT_EQ(image.Pixels(9, 5).ToColor(), clRed);
    EXPECT_EQ(image.Pixels(9, 6).ToColor(), clWhite);
    ASSERT_TRUE(proc->SelPasteFromClipStretch());
    EXPECT_EQ(image.Pixels(9, 9).ToColor(), clRed);
    EXPECT_EQ(image.Pixels(10, 9).ToColor(), clWhite);
}

TEST(ProcClipboard, APieceThatIsPastedSmallerShowsAllItsPixels) {
    TPXBitmap stripes(20, 10, clWhite);
    for (int x = 0; x < 20; x += 2)
        stripes.FillRect(x, 0, x, 9, clBlack);
    stripes.CopyToClipboard();
    TFakeDocument document;
    // The selection is half as wide as the piece, so a black and a white column share each pixel
    // and give about 127. Picking single pixels instead of averaging would give 0 or 255.
    document.Select({2, 2, 11, 6});
    ASSERT_TRUE(NewProc(document, 5)->PasteFromClipboard());
    for (int x = 2; x < 12; ++x)
        EXPECT_NEAR(document.Layers[0].Pixels(x, 4).g, 127, 26) << x; // the outermost stripes weigh more
}

TEST(ProcClipboard, AnOpaqueDarkPieceCoversAHoleAndStaysDarkInOneBit) {
    TPXBitmap(4, 4, clNavy).CopyToClipboard();
    for (TPXPixelFormat format : {px24RGB, px1g}) {
        TPixolanView view;
        TPXBitmap& image = *view.GetPXBitmap();
        image.Allocate(20, 20, clWhite);
        image.SetPixelFormat(format);
        // Makes the whole picture a hole, so the pasted pixels must bring their own opacity of 255
        // along.
        image.AlphaChannel()->Fill(0);
        view.Update();
        view.SelectionBase = pxsbBitmap;
        view.Select(2, 2, 12, 12);
        ASSERT_TRUE(view.Proc().PasteFromClipboard());
        ASSERT_TRUE(view.Proc().PointPasteFromClip(14, 14));
        for (int at : {3, 15}) {
            EXPECT_EQ(image.Pixels(at, at).g, 0) << format;
            EXPECT_EQ(image.Alpha(at, at), 255) << format;
        }
        // A piece smaller than the selection isn't enlarged: it covers only 2 to 5 in both
        // directions, and the hole remains at (9, 9).
        EXPECT_EQ(image.Alpha(9, 9), 0) << "selected, but beyond the piece";
    }
}

TEST(ProcClipboard, ThePictureShinesThroughTheSoftEdgeOfAPiece) {
    TPXBitmap piece(6, 4, clBlack);
    // An alpha of 51 is a fifth of 255, so black over white leaves 255 - 51 = 204. The two left
    // columns are made fully transparent by the next line.
    piece.AlphaChannel()->Fill(51);
    piece.AlphaChannel()->FillRect(0, 0, 1, 3, 0);
    piece.CopyToClipboard();
    for (const TPXPixelFormat format :
         {px1g, px8p, px8g, px16g, px32f, px24RGB, px32RGB, px48RGB, pxCMYK, pxCIELab}) {
        SCOPED_TRACE(int(format));
        // One bit can't hold 204, and the nearer of its two levels is white.
        const int shinesThrough = format == px1g ? 255 : 204;
        const int slack = format == pxCMYK ? 24 : 1; // inks have no pure black
        TPixolanView view;
        TPXBitmap& image = *view.GetPXBitmap();
        image.Allocate(30, 20, clWhite);
        image.SetPixelFormat(format);
        image.AlphaChannel()->FillRect(20, 0, 29, 19, 0);
        view.Update();
        view.SelectionBase = pxsbBitmap;
        // The formats take turns with masks of 8 bits and 1 bit, and the expected levels are the
        // same for both.
        view.SetSelectionMaskDepth(format == px16g || format == px24RGB ? 8 : 1);
        view.Select(2, 2, 8, 6);
        ASSERT_TRUE(view.Proc().SelPasteFromClip(true));
        ASSERT_TRUE(view.Proc().PointPasteFromClip(17, 10, true));
        // The first two points belong to the piece at (2, 2): its column 1 is empty and leaves
        // white, its column 3 is soft. The other two belong to the piece at (17, 10). Column 21 is
        // transparent in the picture, so nothing shines through there and the pixel takes over the
        // piece's black and its alpha of 51.
        for (const auto& [x, y, level, alpha] : {std::tuple(3, 3, 255, 255),
                                                 {5, 3, shinesThrough, 255},
                                                 {19, 11, shinesThrough, 255},
                                                 {21, 11, 0, 51}}) {
            EXPECT_NEAR(image.Pixels(x, y).g, level, slack) << x;
            EXPECT_EQ(image.Alpha(x, y), alpha) << x;
        }
    }
}

TEST(ProcClipboard, ARoundPieceOfADeepPictureKeepsItsGreys) {
    TPixolanView view;
    TPXBitmap& image = *view.GetPXBitmap();
    image.Allocate(60, 20, px16g);
    for (int x = 0; x < 60; ++x)
        for (int y = 0; y < 20; ++y)
            image.Row<uint16_t>(y)[x] = uint16_t(x);
    view.Update();
    view.SelectionBase = pxsbBitmap;
    // The ellipse is given by its centre (10, 10) and its size of 18, so the piece begins at
    // column 1. Pasted at 31 it moves by 30 columns, which puts the grey 10 of the centre at
    // column 40.
    view.SelectEllipse(10, 10, 18, 18);
    ASSERT_TRUE(view.Proc().SelCopyToClip());
    view.Deselect();
    ASSERT_TRUE(view.Proc().PointPasteFromClip(31, 1, true));
    EXPECT_EQ(image.Row<uint16_t>(10)[40], 10);
}

TEST(ProcClipboard, TheViewsPictureTravelsInItsOwnFormat) {
    TPixolanView from, to;
    from.SetLegacyBitmap(false);
    from.GetPXBitmap()->Allocate(5, 4, px16g, 12345);
    ASSERT_TRUE(from.Proc().CutToClipboard(pxcpFullImage));
    EXPECT_TRUE(from.GetPXBitmap()->IsSize(1, 1));
    // The cut has left a picture of 1 x 1, which counts as blank. If this copy went through, it
    // would replace the picture that is pasted next.
    EXPECT_FALSE(from.Proc().CopyToClipboard()) << "a blank view leaves the clipboard alone";
    ASSERT_TRUE(to.Proc().PasteFromClipboard());
    ASSERT_TRUE(to.GetPXBitmap()->IsSize(5, 4, px16g));
    EXPECT_EQ(to.GetPXBitmap()->Pixels_px16g(4, 3), 12345);
}

TEST(ProcClipboard, ADamagedFormGivesWayToTheNextOrToNothing) {
    TPXBitmap(6, 6, clRed).CopyToClipboard();
    // Only the raw form loses its end. The PNG stays whole, to serve as the form to fall back on.
    const QByteArray cut = Offered(RawFormat).chopped(9), png = Offered("image/png");
    TPXBitmap image(3, 3, clWhite);
    TPixolanProc proc(image);
    proc.SetAutoUndo(true);
    Offer({{RawFormat, cut}});
    EXPECT_FALSE(proc.PasteFromClipboard());
    EXPECT_FALSE(proc.PointPasteFromClip(0, 0));
    // A failed paste must neither touch the picture nor leave an undo step that does nothing.
    EXPECT_TRUE(image.IsSize(3, 3) && !proc.CanUndo());
    Offer({{RawFormat, cut}, {"image/png", png}});
    EXPECT_TRUE(proc.PasteFromClipboard());
    EXPECT_TRUE(image.IsSize(6, 6));
}

TEST(ProcClipboard, ACutEmptiesTheBitmapThatIsAttached) {
    TImage control;
    control.Bitmap() = TBitmap(8, 6, pf24bit);
    QObject owner;
    TPixolanProc proc(&owner);
    proc.SetAttachedTImage(&control);
    EXPECT_TRUE(proc.CutToClipboard(pxcpFullImage));
    // An attached TBitmap becomes really empty, whereas a view keeps a picture of 1 x 1 after the
    // same cut. The undo step has to restore the size as well.
    EXPECT_TRUE(control.Bitmap().Empty());
    proc.Undo();
    EXPECT_EQ(control.Bitmap().Width(), 8);
}

TEST(Attachment, ABitmapBesideAViewFollowsItWhateverTheFormat) {
    TPixolanView view;
    TPixolanProc proc;
    TBitmap linked;
    proc.SetAttachedBitmap(&linked);
    proc.SetAttachedPixolan(&view);
    for (const TPXPixelFormat format : {px24RGB, px48RGB, pxCMYK, pxCIELab, px8g}) {
        // The width depends on the format, so a bitmap left over from the round before is noticed
        // by its size.
        TPXBitmap picture(8 + format, 6, px24RGB, clWhite);
        picture.SetPixelFormat(format);
        view.Assign(picture);
        EXPECT_EQ(linked.Width(), 8 + format);
        EXPECT_EQ(qRed(linked.AsImage().pixel(3, 3)), 255) << format;
    }
}

TEST(ProcClipboard, LayersAreCutAndComeBackAsLayers) {
    TPixolanView from, to;
    for (TPixolanView* view : {&from, &to}) {
        view->GetPXBitmap()->Allocate(80, 60, clWhite);
        view->SetLayerOptions({loAutoUndoChangesByUser});
    }
    // The picture itself counts as layer 0 but isn't cut as a layer, so with nothing else there is
    // nothing to do.
    EXPECT_FALSE(from.Proc().CutToClipboard());
    from.LayersAdd(QStringLiteral("Label"), 12, clBlack, QStringLiteral("Arial"), TFontStyles());
    ASSERT_TRUE(from.Proc().CutToClipboard());
    EXPECT_EQ(from.LayersCount(), 1);
    // A text layer also offers its words, so that a text editor can paste them.
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "Label");
    from.Proc().Undo();
    EXPECT_EQ(from.LayersCount(), 2);

    ASSERT_TRUE(to.Proc().PasteFromClipboard());
    EXPECT_EQ(to.GetLayer(1).Kind(), pxlkText);

    // Other programs get a picture that shows the layer as in the window.
    TPXBitmap tile(20, 10, clRed);
    tile.FillRect(0, 0, 4, 9, clBlue);
    // The rotation turns 20 x 10 into 10 x 20 and brings the blue left edge to the bottom, where
    // (5, 17) is looked up.
    from.GetLayer(from.LayersAdd(tile, 5, 5)).SetRotate(90);
    ASSERT_TRUE(from.Proc().CopyToClipboard());
    const QImage seen = QImage::fromData(Offered("image/png"));
    EXPECT_EQ(seen.size(), QSize(10, 20));
    EXPECT_EQ(seen.pixelColor(5, 17), Qt::blue);
    from.LayersRemove(2);
    from.SetLayersCurrent(1);
    ASSERT_TRUE(from.Proc().CopyToClipboard());

    // If the copied layers are damaged, the picture is pasted instead. Without a picture, nothing happens.
    const char* const layerFormat = "application/x-pixolan-layers";
    const QByteArray cut = Offered(layerFormat).chopped(20), png = Offered("image/png");
    Offer({{layerFormat, cut}});
    // The result is the index of a pasted layer, or -1 if there is none. The newest undo step must
    // still be the paste of the label.
    EXPECT_EQ(to.Proc().PasteLayersFromClipboard(), -1);
    EXPECT_EQ(to.Proc().GetUndoInfo(0).Operation, pxopPasteLayers);
    Offer({{layerFormat, cut}, {"image/png", png}});
    ASSERT_EQ(to.Proc().PasteLayersFromClipboard(), 2);
    EXPECT_EQ(to.GetLayer(2).Width(), QImage::fromData(png).width());
    int lastChange = 0;
    to.OnImageChangeEx = [&](TPixolanView&, int source) { lastChange = source; };
    to.Proc().Undo();
    EXPECT_EQ(to.LayersCount(), 2);
    EXPECT_EQ(lastChange, 4);
}

TEST(ProcClipboard, WhatIsPastedComesToLieOnThePicture) {
    TPXBitmap sprite(32, 32, clRed);
    TPixolanView large;
    large.resize(800, 600);
    large.show();
    large.Assign(TPXBitmap(700, 500, clWhite));
    // The sprite fills a side of 32 completely. On a side of 200 its old place at 600 would be
    // outside, and on 610 it would stick out by 22 pixels.
    for (const int side : {32, 48, 200, 610}) {
        TPixolanView small;
        small.resize(800, 600);
        small.Assign(TPXBitmap(side, side, clWhite));
        for (const bool asLayer : {false, true}) {
            if (asLayer) {
                large.LayersAdd(sprite, 600, 10);
                ASSERT_TRUE(large.Proc().CopyToClipboard(pxcpLayer));
            } else {
                sprite.CopyToClipboard();
            }
            const int pasted = small.Proc().PasteLayersFromClipboard();
            ASSERT_GT(pasted, 0);
            const TRect place = small.GetLayer(pasted).LayerRect();
            // The part inside the picture equals the whole rectangle only if nothing sticks out.
            EXPECT_EQ(Intersection(place, {0, 0, side, side}), place) << side << asLayer;
            EXPECT_EQ(place.Width(), 32);
        }
    }
    // If there is room, each new layer lies further down and to the right.
    for (const int place : {40, 80})
        EXPECT_EQ(large.GetLayer(large.LayersAdd(sprite)).LayerRect(), Bounds(place, place, 32, 32));
}

TEST(ProcClipboard, LayersOverTheEdgeOfALargePictureAreSeenOnASmallOneAndStayOnOneOfTheSameSize) {
    const auto viewOf = [](int width, int height) {
        auto view = std::make_unique<TPixolanView>();
        view->Assign(TPXBitmap(width, height, clWhite));
        view->SetLayersCropped(true);
        return view;
    };
    const auto from = viewOf(160, 120);
    // The first layer sticks out at the upper left, the second is inside here but beyond a picture
    // of 80 x 60. The third is exactly as large as the small picture, so it has just one place
    // there, at (0, 0).
    const std::vector<TRect> places{Bounds(-5, -8, 30, 20), Bounds(128, 97, 30, 20), Bounds(79, -16, 80, 60)};
    for (const TRect& place : places) {
        TPXBitmap tile(place.Width(), place.Height(), clRed);
        const int added = from->LayersAdd(tile);
        from->GetLayer(added).MoveTo(place.Left, place.Top); // for LayersAdd, -1 would mean any place
    }
    for (const std::vector<int>& copied : {std::vector{1, 2}, {3}}) {
        from->SetLayersSelectedList(copied);
        ASSERT_TRUE(from->Proc().CopyToClipboard(pxcpLayer));
        const auto small = viewOf(80, 60), same = viewOf(160, 120);
        ASSERT_GT(small->Proc().PasteLayersFromClipboard(), 0);
        ASSERT_GT(same->Proc().PasteLayersFromClipboard(), 0);
        for (size_t i = 0; i < copied.size(); ++i) {
            const TRect now = small->GetLayer(int(i) + 1).LayerRect();
            EXPECT_EQ(Intersection(now, {0, 0, 80, 60}), now) << copied[i];
            // On a picture of the same size even the negative positions are kept.
            EXPECT_EQ(same->GetLayer(int(i) + 1).LayerRect(), places[size_t(copied[i]) - 1]);
            EXPECT_FALSE(small->GetLayer(int(i) + 1).Cropped()) << "it can be moved anywhere";
        }
    }
}

TEST(ProcClipboard, ACopyLiesBesideItsOriginalUnlessThatCoversThePicture) {
    TPixolanView view;
    view.Assign(TPXBitmap(160, 120, clWhite));
    TPXBitmap retouched(160, 120, clLime);
    view.LayersAdd(retouched, 0, 0);
    view.LayersAdd(pxsRectangle, Bounds(20, 30, 40, 20), clNone, 0, clRed);
    view.LayersAdd(pxsEllipse, Bounds(118, 30, 40, 20), clNone, 0, clRed);
    // Layer 1 covers the picture and is pasted exactly onto itself. Layer 2 moves by 10 in both
    // directions with each paste. Layer 3 would end at 128 + 40 = 168, beyond the width of 160, so
    // it moves to the left instead.
    const std::vector<TRect> copies[] = {{Bounds(0, 0, 160, 120)},
                                         {Bounds(30, 40, 40, 20), Bounds(40, 50, 40, 20)},
                                         {Bounds(108, 40, 40, 20)}};
    for (int original = 1; original <= 3; ++original) {
        view.SetLayersSelectedList({original});
        ASSERT_TRUE(view.Proc().CopyToClipboard(pxcpLayer));
        // One copy serves several pastes, and each paste must take the next free place.
        for (const TRect& place : copies[original - 1])
            EXPECT_EQ(view.GetLayer(view.Proc().PasteLayersFromClipboard()).LayerRect(), place) << original;
    }
    view.SetLayersSelectedList({2});
    ASSERT_TRUE(view.Proc().CutToClipboard(pxcpLayer));
    // The cut has freed the old place, so the layer returns to it without an offset.
    EXPECT_EQ(view.GetLayer(view.Proc().PasteLayersFromClipboard()).LayerRect(), Bounds(20, 30, 40, 20));

    view.LayersClear(false);
    view.Assign(TPXBitmap(16, 16, clWhite));
    view.LayersAdd(pxsRectangle, Bounds(4, 4, 8, 8), clNone, 0, clRed);
    view.SetLayersSelectedList({1});
    ASSERT_TRUE(view.Proc().CopyToClipboard(pxcpLayer));
    // A step of 10 would put the layer of 8 x 8 at 14, and it would end at 22 on a picture of 16.
    // The step shrinks to 1 here.
    for (const int place : {5, 6}) // not outside the icon
        EXPECT_EQ(view.GetLayer(view.Proc().PasteLayersFromClipboard()).LayerRect(),
                  Bounds(place, place, 8, 8));
}

TEST(ProcClipboard, AGroupKeepsItsArrangementOnAPictureThatHasNoRoomForIt) {
    // The first two layers form a group from (10, 20) to (140, 70), which is 130 x 50 and too
    // large for 100 x 40. It moves as a whole by -10 and -20 to the corner, so the second layer
    // lands at (80, 10) and sticks out on the right.
    const std::vector<TRect> places{Bounds(10, 20, 60, 50), Bounds(90, 30, 50, 20), Bounds(150, 90, 8, 8)};
    TPixolanView from, to;
    from.Assign(TPXBitmap(160, 120, clWhite));
    to.Assign(TPXBitmap(100, 40, clWhite));
    for (const TRect& place : places)
        from.LayersAdd(pxsRectangle, place, clNone, 0, clRed);
    from.SetLayersSelectedList({1, 2});
    from.LayersGroup(true);
    from.SetLayersSelectedList({1, 2, 3});
    ASSERT_TRUE(from.Proc().CopyToClipboard(pxcpLayer));
    ASSERT_GT(to.Proc().PasteLayersFromClipboard(), 0);
    EXPECT_EQ(to.GetLayer(1).LayerRect(), Bounds(0, 0, 60, 50));
    EXPECT_EQ(to.GetLayer(2).LayerRect(), Bounds(80, 10, 50, 20));
    // The single layer is moved on its own, just far enough to fit: 100 - 8 = 92 and 40 - 8 = 32.
    EXPECT_EQ(to.GetLayer(3).LayerRect(), Bounds(92, 32, 8, 8)) << "it is in no group";
}
