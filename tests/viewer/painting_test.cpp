// Tests what the view draws: background, layers and what the owner adds.
#include <gtest/gtest.h>

#include <stdexcept>

#include <QCoreApplication>
#include <QEventLoop>
#include <QScrollBar>
#include <QStyle>
#include <QStyleFactory>
#include <QTimer>

#include "bitmap/color_profile/icc.h"
#include "platform/graphics/bitmap.h"
#include "platform/graphics/canvas.h"
#include "support/processor_time.h"
#include "support/view_driver.h"
#include "support/waiting.h"
#include "viewer/pixolanview.h"
#include "viewer/services/covered_picture.h"

using namespace pixolan;

namespace {

// The window is 100 x 80 without a border, so positions can be worked out by hand: a picture of 40
// x 40 at 100 % is centred at ((100 - 40) / 2, (80 - 40) / 2) = (30, 20).
class Painting : public ::testing::Test {
protected:
    TPixolanView view;

    void SetUp() override {
        view.SetBorder(false);
        view.resize(100, 80);
        view.show();
        QCoreApplication::processEvents();
    }

    // Forces a painting and reads the back buffer, so it can't tell whether a change has requested
    // a painting of its own. Shown can.
    TColor At(int x, int y) {
        view.Repaint();
        return view.BackBuffer().Canvas().Pixels(x, y);
    }

    // Goes row by row, so pixel (x, y) has the index y * ClientWidth() + x and the last
    // ClientWidth() entries are the last row.
    std::vector<TColor> Shown() {
        QCoreApplication::processEvents(); // paints only what has been requested
        std::vector<TColor> pixels;
        for (int y = 0; y < view.ClientHeight(); ++y)
            for (int x = 0; x < view.ClientWidth(); ++x)
                pixels.push_back(view.Canvas().Pixels(x, y));
        return pixels;
    }

    // Whether a pixel has this colour. Blending may change each channel by one.
    bool Shows(TColor color, int x, int y) {
        const TColor shown = At(x, y);
        for (int shift : {0, 8, 16})
            if (std::abs(int(shown >> shift & 255) - int(color >> shift & 255)) > 1)
                return false;
        return true;
    }
};

// Neighbouring pixels differ, and the values wrap at 256: x * y at (20, 20) is 400 and becomes
// 144. A shift or a seam therefore shows when whole windows are compared, which a plain colour
// would hide.
std::unique_ptr<TPXBitmap> Texture(int width, int height) {
    auto photo = std::make_unique<TPXBitmap>(width, height, px24RGB);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            photo->Row<TRGB>(y)[x] = {uint8_t(x * y), uint8_t(x * 7), uint8_t(y * 5)};
    return photo;
}

// Returns a picture with an alpha of 0 in its left half and 64 in its right half.
std::unique_ptr<TPXBitmap> Glass(int width, int height, TColor color) {
    auto result = std::make_unique<TPXBitmap>(width, height, color);
    TPXBitmap& bitmap = *result;
    // The bounds are inclusive: a width of 40 gives the halves 0 to 19 and 20 to 39. The colour
    // remains under an alpha of 0 and shows again when the alpha channel is disabled.
    bitmap.AlphaFillRect(0, 0, width / 2 - 1, height - 1, 0);
    bitmap.AlphaFillRect(width / 2, 0, width - 1, height - 1, 64);
    return result;
}

}

TEST_F(Painting, WhatIsMarkedInTheWholeWindowIsMarkedOnceWhenAPartIsPaintedAgain) {
    view.SetBackground(0x404040);
    view.Assign(TPXBitmap(40, 30, clWhite));
    view.SetSoftCrop(pxsfAdd);
    // This pixel lies beside the picture, which begins at (30, 25), and outside the rectangle
    // updated next. Marking the whole buffer a second time would change its colour.
    const TColor beside = At(2, 2);
    view.UpdateRect({50, 40, 60, 50}, true);
    EXPECT_EQ(At(2, 2), beside);
}

TEST_F(Painting, ChessboardShowsAroundAndThroughThePicture) {
    view.SetBackgroundStyle(pxbsChessboard);
    view.SetChessboardStyle(10, bsSolid, clWhite, clBlack);
    view.Update();
    // Squares whose x / 10 + y / 10 is even are black here, the others white. Both pixels tested
    // in the picture below, (35, 25) and (55, 25), lie on odd and thus white squares.
    EXPECT_EQ(At(5, 5), clBlack);
    EXPECT_EQ(At(15, 5), clWhite);
    EXPECT_EQ(At(15, 15), clBlack);

    view.Assign(*Glass(40, 40, RGB(200, 100, 0))); // at (30, 20)
    EXPECT_EQ(At(35, 25), clWhite) << "transparent pixels show the board";
    EXPECT_TRUE(Shows(RGB(241, 216, 191), 55, 25)) << "64 / 255 of the picture over white";
    view.SetEnableAlphaChannel(false);
    EXPECT_EQ(At(35, 25), RGB(200, 100, 0));

    view.SetEnableAlphaChannel(true);
    // With a colour of its own around the picture, the board is counted from (30, 20). Pixel (35,
    // 25) is then (5, 5) on the board and black, while (45, 25) is (15, 5) and white.
    view.SetBackgroundOuter(clLime);
    EXPECT_EQ(At(5, 5), clLime);
    EXPECT_EQ(At(35, 25), clBlack) << "the board begins at the picture's corner";
    EXPECT_EQ(At(45, 25), clWhite);
}

// Adobe RGB (200, 60, 50) is sRGB (231, 57, 46).
TEST_F(Painting, PictureHasTheColoursOfItsProfile) {
    TPXBitmap photo(40, 40, RGB(200, 60, 50));
    photo.ColorProfile().Assign_AdobeRGB1998();
    view.SetBackgroundOuter(RGB(200, 60, 50));
    view.Assign(photo); // at (30, 20)
    EXPECT_TRUE(Shows(RGB(231, 57, 46), 50, 40));
    EXPECT_EQ(At(5, 5), RGB(200, 60, 50));
    view.UpdateRect({45, 35, 55, 45}, true);
    EXPECT_TRUE(Shows(RGB(231, 57, 46), 50, 40)) << "a part that is painted again";
    EXPECT_TRUE(Shows(RGB(231, 57, 46), 35, 25)) << "beside that part";
    // The profile is applied on the way to the window only; the stored pixels keep their numbers.
    // TRGB lists blue first.
    EXPECT_EQ(view.PXBitmap()->Pixels(20, 20), (TRGB{50, 60, 200}));
    view.Assign(TPXBitmap(40, 40, RGB(200, 60, 50)));
    EXPECT_EQ(At(50, 40), RGB(200, 60, 50));
}

TEST_F(Painting, SecondColourSuitsTheFirst) {
    view.SetBackgroundStyle(pxbsChessboard);
    view.SetChessboardStyle(8);
    view.Update();
    EXPECT_EQ(At(2, 2), clWhite);
    EXPECT_EQ(At(10, 2), ColorToRGB(clBtnFace));
    // For this dark background the other squares become 255 - 32 = 223, whereas the default
    // background was paired with white.
    view.SetBackground(RGB(32, 32, 32));
    EXPECT_EQ(At(2, 2), RGB(223, 223, 223));
    view.SetChessboardStyle(0);
    view.Update();
    EXPECT_EQ(At(3, 0), RGB(32, 32, 32)) << "squares are never smaller than a pixel";
}

TEST_F(Painting, OwnerDrawsOnTheBackBufferWheneverItIsPainted) {
    view.Assign(TPXBitmap(40, 40, clBlue));
    view.OnDrawBackBuffer = [](TPixolanView& sender) {
        sender.BackBuffer().Canvas().Brush().SetColor(clRed);
        sender.BackBuffer().Canvas().FillRect({40, 30, 50, 40});
    };
    view.Update();
    EXPECT_EQ(At(45, 35), clRed);
    EXPECT_EQ(view.grab().toImage().pixelColor(45, 35), QColor(Qt::red));

    int calls = 0;
    // Only the first call throws. The exception must not leave Repaint, as that would end the
    // test, and the second Repaint has to call the handler again although only Invalidate came
    // before it.
    view.OnDrawBackBuffer = [&](TPixolanView&) {
        if (++calls == 1)
            throw std::runtime_error("owner's fault");
    };
    view.Update();
    view.Repaint();
    view.Invalidate();
    view.Repaint();
    EXPECT_EQ(calls, 2) << "what failed is done again at the next painting";
    EXPECT_EQ(At(45, 35), clBlue);
}

TEST_F(Painting, WhatTheOwnerDrawsIntoLayersGoesWithTheHandler) {
    view.Assign(TPXBitmap(100, 80, clWhite));
    view.SetLayersCaching(-1);
    view.LayersAdd(pxsRectangle, TRect{10, 10, 60, 60}, clRed, 1, clRed);
    // The handler paints over the red figure in the bitmap it is given. Once it is gone, the same
    // pixel must be red again, so nothing it drew may survive in the layer.
    view.OnBeforeDrawLayer = [](TPixolanView&, TPXBitmap& layer, int) {
        layer.FillRect(0, 0, 40, 40, clBlue);
    };
    view.Update();
    EXPECT_TRUE(Shows(clBlue, 30, 30));
    view.OnBeforeDrawLayer = {};
    view.Update();
    EXPECT_TRUE(Shows(clRed, 30, 30));
}

TEST_F(Painting, NothingOldShowsBesideTheMaskOfThePicture) {
    view.Assign(TPXBitmap(100, 80, clBlue));
    // This painting puts blue into the back buffer at (5, 5). The mask added below leaves only x
    // 20 to 79 and y 20 to 59 of the picture, so the old blue has to give way to the background.
    EXPECT_EQ(At(5, 5), clBlue);
    view.SetBackground(clLime);
    TPXBitmap opening(60, 40, clWhite);
    view.LayersInsert(1, opening, 20, 20);
    view.LayersSetProperties(1, {"PXLP_IsMask=1", "PXLP_Visible=0"});
    EXPECT_TRUE(Shows(clBlue, 30, 30));
    EXPECT_EQ(At(5, 5), clLime);
}

TEST_F(Painting, MaskShapesTheLayerBelowIt) {
    view.Assign(TPXBitmap(100, 80, clBlue));
    TPXBitmap red(60, 40, clRed);
    view.LayersInsert(1, red, 10, 10);
    EXPECT_EQ(At(15, 15), clRed);
    EXPECT_EQ(At(5, 5), clBlue);

    // The mask of 30 x 20 is stretched to the 60 x 40 of the red layer. Its white columns 0 to 14
    // become 0 to 29, so red remains at x 10 to 39 of the window and blue shows from 40 on.
    TPXBitmap left(30, 20, clBlack);
    left.FillRect(0, 0, 14, 19, double(clWhite));
    view.LayersInsert(2, left, 10, 10, 60, 40);
    view.GetLayer(2).SetVisible(false);
    view.GetLayer(2).SetIsMask(true);
    view.Update();
    EXPECT_TRUE(Shows(clRed, 20, 20));
    EXPECT_TRUE(Shows(clBlue, 60, 20)) << "black in the mask hides the layer";
    EXPECT_FALSE(view.GetLayer(1).Bitmap()->HasAlphaChannel()) << "the layer keeps its own alpha";
}

TEST_F(Painting, LayersMoveTurnAndFade) {
    view.Assign(TPXBitmap(100, 80, clBlack));
    TPXBitmap bar(40, 10, clWhite);
    // The bar covers x 30 to 69 and y 35 to 44. Turned by 90 degrees about its centre (50, 40), it
    // covers x 45 to 54 and y 20 to 59, which frees (35, 40) and reaches (50, 25).
    view.LayersInsert(1, bar, 30, 35);
    TPXLayer& layer = view.GetLayer(1);
    EXPECT_EQ(At(35, 40), clWhite);
    layer.SetRotate(90);
    view.Update();
    EXPECT_EQ(At(35, 40), clBlack);
    EXPECT_TRUE(Shows(clWhite, 50, 25));
    layer.SetRotate(0);
    layer.SetTransparency(128);
    view.Update();
    EXPECT_NEAR(int(At(35, 40) & 255), 128, 1);
    // The right edges meet, so the bar of 40 begins at 100 - 40 = 60.
    layer.SetPosX(TPXLayer::AlignFar);
    view.Update();
    EXPECT_EQ(At(59, 40), clBlack);
    EXPECT_NE(At(60, 40), clBlack);
}

TEST_F(Painting, AnotherViewTakesEverythingOver) {
    TPixolanView source;
    source.Assign(TPXBitmap(100, 80, clBlue));
    TPXBitmap red(30, 30, clRed);
    source.LayersInsert(1, red, 40, 40);
    view.Assign(TPXBitmap(10, 10, clLime));
    view.Assign(source);
    EXPECT_EQ(view.LayersCount(), 2);
    EXPECT_TRUE(Shows(clRed, 45, 45));
    EXPECT_TRUE(Shows(clBlue, 35, 35));
    source.GetLayer(0).Bitmap()->Fill(0.0);
    EXPECT_TRUE(Shows(clBlue, 35, 35)) << "the picture is a copy";
}

TEST_F(Painting, NothingIsPaintedWhileNothingHappens) {
    view.Assign(TPXBitmap(200, 200, clBlue));
    view.SetViewXY(10, 10);
    int paintings = 0;
    view.OnPaint = [&](TPixolanView&) { ++paintings; };
    // Waits until the view has settled.
    EXPECT_TRUE(WaitUntil([&] {
        paintings = 0;
        QEventLoop loop;
        // The event loop has to run during the half second, because paintings are delivered
        // through it. Each round counts from 0, so those caused by the setup only lead to another
        // round.
        QTimer::singleShot(500, &loop, &QEventLoop::quit);
        loop.exec();
        return paintings == 0;
    }));
}

// The scroll bars are composed of cached pictures, which makes panning on large screens faster.
TEST_F(Painting, ScrollBarsLookAsTheStyleDrawsThem) {
    const std::unique_ptr<QStyle> fusion(QStyleFactory::create("Fusion"));
    view.Assign(TPXBitmap(900, 700, clWhite));
    view.SetScrollBars(ssBoth);
    for (QScrollBar* bar : view.findChildren<QScrollBar*>()) {
        // A plain bar with the same style, size, range and value serves as the model. Naming the
        // style keeps the result independent of the desktop.
        QScrollBar plain(bar->orientation());
        bar->setStyle(fusion.get());
        plain.setStyle(fusion.get());
        for (int step = 0; step < 6; ++step) {
            view.SetViewX(step * 90);
            view.SetViewY(step * 70);
            // A new length at each step, from 100 to 105, checks that pictures cached for one
            // length are not shown at another.
            view.resize(100 + step, 80 + step);
            QCoreApplication::processEvents();
            plain.resize(bar->size());
            plain.setRange(bar->minimum(), bar->maximum());
            plain.setPageStep(bar->pageStep());
            plain.setValue(bar->value());
            const auto shown = [](QWidget& each) {
                return each.grab().toImage().convertToFormat(QImage::Format_RGB32);
            };
            for (const Qt::LayoutDirection direction : {Qt::LeftToRight, Qt::RightToLeft}) {
                bar->setLayoutDirection(direction);
                plain.setLayoutDirection(direction);
                EXPECT_EQ(shown(*bar), shown(plain)) << step << ' ' << direction;
            }
        }
        // setStyle doesn't take ownership. The bar belongs to the fixture's view and outlives the
        // style, which is deleted at the end of this test, so it must let go of it here.
        bar->setStyle(nullptr);
    }
}

TEST_F(Painting, AScrollBarLeadsToItsSideOfThePictureInAnArabicWindow) {
    view.setLayoutDirection(Qt::RightToLeft);
    view.Assign(TPXBitmap(900, 700, clWhite));
    view.SetScrollBars(ssBoth);
    view.SetViewXY(300, 300);
    // The click lands near the right end. From 300 the picture can scroll either way, so a
    // mirrored bar would give a smaller value instead of failing to move.
    for (QScrollBar* bar : view.findChildren<QScrollBar*>())
        if (bar->orientation() == Qt::Horizontal)
            THand(*bar).Click({bar->width() - 3, bar->height() / 2});
    EXPECT_GT(view.ViewX(), 300);
}

TEST_F(Painting, EveryBackgroundStyleLooksItsOwnWay) {
    view.SetBackground(clRed);
    view.SetGradientEndColor(clBlue);
    std::vector<QImage> looks;
    for (TPXBackgroundStyle style : {pxbsSolid, pxbsHorizontal, pxbsVertical, pxbsFDiagonal, pxbsBDiagonal,
                                     pxbsCross, pxbsDiagCross, pxbsChessboard, pxbsDiagonals, pxbsGradient}) {
        view.SetBackgroundStyle(style);
        view.Repaint();
        // The copy keeps this look while the next style is painted into the back buffer.
        const QImage look = view.BackBuffer().AsImage().copy();
        EXPECT_EQ(std::ranges::count(looks, look), 0) << int(style);
        looks.push_back(look);
    }
    // The gradient is last in the list and therefore still set here.
    EXPECT_EQ(At(10, 40), At(90, 40)) << "the gradient runs from top to bottom";
    EXPECT_NE(At(10, 5), At(10, 75));
}

TEST_F(Painting, ZoomFilterBlendsAndThePixelGridSeparates) {
    TPXBitmap picture(10, 8, clWhite);
    // At 1000 %, each pixel becomes a square of 10 x 10, and black begins at x = 50. Position 48
    // is plain white without a filter but near enough to the edge to be blended by one.
    picture.FillRect(5, 0, 9, 7, clBlack);
    view.Assign(picture);
    view.SetZoom(1000);
    EXPECT_EQ(At(48, 45), clWhite);
    view.SetZoomFilter(rfTriangle);
    EXPECT_TRUE(At(48, 45) != clWhite && At(48, 45) != clBlack);

    view.SetZoomFilter(rfNone);
    view.SetDisplayGridKind(pxdgPixelGrid);
    EXPECT_EQ(At(25, 45), clWhite);
    // Column 20 is the border between two squares. Either of two pixels may differ from white, so
    // a dotted grid line is accepted too.
    EXPECT_TRUE(At(20, 45) != clWhite || At(20, 46) != clWhite);
}

// At this zoom, the window shows only every tenth pixel.
TEST_F(Painting, AThinLineOfADrawingIsSeenWhateverIsDoneWithIt) {
    view.DelayZoomFilter = true;
    for (const TPXPixelFormat format : {px1g, px8g, px8p, px24RGB}) {
        SCOPED_TRACE(int(format));
        TPXBitmap drawing(1000, 800, clWhite);
        // At 10 %, window column 10 stands for columns 100 to 109, three of which are black.
        // Taking a single one can miss the line; a filter mixes it in.
        drawing.FillRect(101, 0, 103, 799, clBlack);
        drawing.SetPixelFormat(format);
        view.SetZoomFilter(rfNone);
        view.Assign(drawing);
        view.SetZoom(10);
        EXPECT_EQ(At(10, 40) == clWhite, format != px1g) << "without a filter";
        view.SetZoomFilter(rfFastLinear);
        view.Repaint();
        const TColor line = At(10, 40);
        EXPECT_NE(line, clWhite);
        view.SetZoom(20);
        // At 20 %, the line is at 101 * 0.2, in column 20. Scrolled by 10 it appears at x = 10,
        // and scrolled by 15 at x = 5.
        view.SetViewXY(10, 0);
        EXPECT_NE(At(10, 40), clWhite) << "right after zooming and scrolling";
        view.LayersAdd(pxlkText, 500, 100, 200, 100);
        view.SetViewXY(15, 0);
        EXPECT_NE(At(5, 40), clWhite) << "under a text";
        view.LayersRemove(1);
        view.SetZoom(10);

        view.SetMouseInteractGeneral({miMeasureLength});
        THand hand(view);
        hand.Press({40, 10});
        for (const int x : {60, 70}) {
            hand.Move({x, 20});
            // The measure stays away from this pixel. Its colour must be exactly the filtered one
            // from before, also while the mouse is held and parts are painted again.
            EXPECT_EQ(At(10, 40), line) << x;
        }
        hand.Release({70, 20});
        EXPECT_EQ(At(10, 40), line);
    }
}

TEST_F(Painting, NothingStaysWhereAMeasureHasBeen) {
    view.resize(300, 200);
    view.Assign(*Texture(600, 400));
    view.SetZoomFilter(rfWICCubicHQ);
    view.DelayZoomFilter = true;
    view.DelayZoomTime = 0;
    view.SetZoom(50);
    for (const TPXMouseInteractItem tool :
         {miMeasureLength, miMeasureRect, miMeasureEllipse, miMeasurePath, miMeasureAngle}) {
        view.SetMouseInteractGeneral({tool});
        const auto before = Shown();
        THand hand(view);
        hand.Press({50, 50});
        for (const TPoint to : {TPoint{200, 150}, {90, 160}, {250, 20}, {60, 70}}) {
            hand.Move(to);
            // The result is not needed, but the call delivers the requested painting. Without it
            // the moves would be painted as one, and traces of the positions in between could not
            // appear.
            Shown();
        }
        const auto partly = Shown();
        EXPECT_NE(partly, before);
        // The window is 300 wide, and no point of the drag lies below y = 160.
        EXPECT_TRUE(std::equal(partly.end() - 300, partly.end(), before.end() - 300)) << "the last row";
        view.Update();
        // Painting in parts must give the same pixels as painting everything anew.
        EXPECT_EQ(partly, Shown()) << int(tool);
        hand.Release({60, 70});
        view.SetMouseInteractGeneral({});
        EXPECT_EQ(Shown(), before) << int(tool);
    }
}

TEST_F(Painting, ThePictureStaysAsItIsWhenTheFirstLayerIsAdded) {
    view.resize(300, 200);
    view.SetZoomFilter(rfWICCubicHQ);
    // The odd size gives fractions at many zooms, such as 901 * 0.5 = 450.5, so rounding that
    // depends on the number of layers shows in the exact comparison.
    view.Assign(*Texture(901, 703));
    for (const double zoom : {33.0, 50.0, 67.0, 76.0, 100.0, 133.0, 150.0, 199.0})
        for (const int scrolled : {0, 37, 10000}) {
            view.SetZoom(zoom);
            view.SetViewXY(scrolled, scrolled);
            const auto alone = Shown();
            // Scrolling by 10000 ends at the far corner, so the layer is put at the near one.
            // Otherwise it goes towards the far corner: at 100 % and 37, the window ends at 337 x
            // 237, well before 690.
            const int hidden = scrolled > 100 ? 0 : 690;
            view.LayersAdd(pxlkShape, hidden, hidden, 5, 5);
            EXPECT_EQ(Shown(), alone) << zoom << " % at " << scrolled;
            view.LayersRemove(1);
        }
}

TEST_F(Painting, AStrokeLeavesNoSeamInAFilteredPicture) {
    const auto photo = Texture(900, 700);
    view.resize(300, 200);
    view.DelayZoomFilter = true;
    view.DelayZoomTime = 0;
    view.SetZoomFilter(rfWICCubicHQ);
    view.AutoCursors = false; // a brush beside the mouse would have its whole surroundings painted
    for (const bool hasAlpha : {false, true})
        for (const int zoom : {35, 68, 150, 330}) {
            SCOPED_TRACE(zoom);
            // Each round needs the picture without the stroke of the last one.
            view.Assign(*photo);
            if (hasAlpha)
                view.PXBitmap()->AlphaFillRect(100, 100, 300, 300, 100);
            view.SetMouseInteractGeneral({miBrushTool});
            view.SetZoom(zoom);
            const auto before = Shown();
            THand hand(view);
            hand.Press({100, 80});
            Shown();
            hand.Move({150, 120});
            const auto held = Shown();
            hand.Release({150, 120});
            const auto after = Shown();
            // A stroke must be visible at all, or the comparisons that follow would prove nothing.
            EXPECT_NE(after, before);
            EXPECT_EQ(after, held);
            view.Update();
            EXPECT_EQ(after, Shown());
        }
}

TEST_F(Painting, OfManyLayersLetsTheWindowAnswerAndGoesOnByItself) {
    view.Assign(TPXBitmap(100, 80, clWhite));
    for (const TColor color : {clRed, clLime, clBlue}) {
        TPXBitmap layer(60, 80, color);
        // The layers begin at x = 0, 20 and 40, each 60 wide. Pixel (30, 40) thus ends up lime
        // from the second one, while x 80 to 99 shows only the blue one on top.
        view.LayersAdd(layer, 20 * (view.LayersCount() - 1), 0);
    }
    const auto all = Shown();
    view.LongestPainting = 0; // one layer for each step
    const auto expectSteps = [&](const char* change) {
        view.Repaint();
        EXPECT_TRUE(view.IsPaintingPaused()) << change;
        EXPECT_NE(At(30, 40), clLime) << change;
        // No painting is requested here: the view has to continue with the remaining layers on its
        // own.
        EXPECT_TRUE(WaitUntil([&] { return !view.IsPaintingPaused(); })) << change;
        EXPECT_EQ(Shown(), all) << change;
    };
    view.Update();
    expectSteps("a new painting");
    view.Update();
    view.Repaint();
    // The small rectangle arrives while the painting is paused. It must not make the view forget
    // the layers that are still to be drawn.
    view.UpdateRect({0, 0, 5, 5}, false);
    expectSteps("a small change during the painting");

    view.Update();
    view.Repaint();
    TPXBitmap copy;
    view.DrawTo(copy);
    EXPECT_EQ(copy.Row<TRGB>(40)[90].ToColor(), clBlue) << "a caller got a part of the picture";
}

TEST_F(Painting, AThousandFiguresDontEachSearchTheWholePicture) {
    view.Assign(TPXBitmap(3000, 3000, clWhite));
    for (int i = 0; i < 1000; ++i)
        view.LayersAdd(pxsRectangle, Bounds(i, i, 2, 2), clNone, 0, clBlack);
    // The clock starts after the layers have been added, so only the search counts. Looking at all
    // 9 million pixels for each of 1000 figures would mean 9 billion steps, far beyond half a
    // second.
    const TProcessorTime taken;
    EXPECT_TRUE(HidingLayers(view).empty());
    EXPECT_LT(taken.Seconds(), 0.5);
}
