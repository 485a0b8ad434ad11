// Tests cropping by hand.
#include "viewer/tools/crop_tool.h"

#include <cmath>

#include "bitmap/metadata/dicom_tags.h"
#include "io/pixolanio.h"
#include "support/tool_driver.h"

using namespace pixolan;

namespace {

// The tests steer the tool in client pixels and read the frame back in picture pixels. Right and
// Bottom of a frame name the last pixel inside it, so {0, 0, 999, 699} holds a whole picture of
// 1000 x 700, while Width() is Right minus Left and thus one less than the number of columns.
class Cropping : public TDrivenTool {
protected:
    TPXCropToolInteraction& crop = view.CropTool();

    Cropping() { view.SetMouseInteractGeneral({miCropTool}); }
    // With the view scrolled to 0, 0, a client coordinate times 100 / zoom is the picture
    // coordinate, which the expected values of the tests rely on.
    void Show(const TPXBitmap& picture, double zoom) {
        view.Assign(picture);
        view.SetZoom(zoom);
        view.SetViewXY(0, 0);
        view.Repaint();
    }
};

}

TEST_F(Cropping, CutsExactlyWhatItReportsAtEveryZoom) {
    const auto picture = Pattern(1000, 700);
    for (const double zoom : {20.0, 100.0, 400.0}) {
        Show(*picture, zoom);
        // The mouse goes from the lower right to the upper left, so the tool has to swap the
        // sides. At 400 % the client positions 43 and 123 lie in pixels 10 and 30; at 20 % they
        // are 215 and 615.
        Drag({{151, 123}, {43, 31}});
        const TRect rect = crop.GetBitmapPolygon();
        EXPECT_EQ(rect.Left, int(43 * 100 / zoom));
        EXPECT_EQ(rect.Bottom, int(123 * 100 / zoom));
        Key(Qt::Key_Return);
        // The expected result is cut from the untouched original with the rectangle that the tool
        // reported before Enter, so report and cut can't drift apart unnoticed.
        EXPECT_TRUE(Picture().Equals(TPXBitmap(*picture, rect))) << zoom;
        EXPECT_EQ(view.InteractionState(), pxisNone);
    }
}

// Users who draw small pictures count the pixels that the frame encloses.
TEST_F(Cropping, TheLinesEncloseThePixelsThatAreCut) {
    constexpr int Zoom = 9;
    const auto picture = Pattern(32, 32);
    // In the case with a ratio, the mouse spans 12 x 3 pixels and the cut is {5, 5, 14, 9}. That
    // is 10 x 5 pixels, or 2 : 1, only if the last column and row are counted too.
    const struct {
        TPoint From, To;
        double Ratio;
        TRect Cut;
        bool InPerspective = false;
    } cases[] = {{{2, 2}, {10, 10}, 0, {2, 2, 10, 10}},
                 {{10, 2}, {2, 10}, 0, {2, 2, 10, 10}},
                 {{0, 0}, {31, 31}, 0, {0, 0, 31, 31}},
                 {{5, 5}, {16, 7}, 2, {5, 5, 14, 9}},
                 {{2, 2}, {10, 10}, 0, {2, 2, 10, 10}, true}};
    crop.DrawGuides = false;
    for (const auto& [from, to, ratio, cut, inPerspective] : cases) {
        SCOPED_TRACE(testing::Message() << "to " << to.X << ", " << to.Y);
        Show(*picture, 100 * Zoom);
        const QImage clean = Shown();
        crop.LockAspectRatio = ratio;
        crop.SetMode(pxctmRectangle);
        // Maps a picture pixel to a client point well inside its 9 x 9 block: pixel 2 covers 18 to
        // 26, and the point is 23 across and 21 down. Rounding at the block's border therefore
        // plays no part.
        const auto middle = [](TPoint pixel) { return TPoint{pixel.X * Zoom + 5, pixel.Y * Zoom + 3}; };
        // The end of the previous pass empties the options, so they have to be set again before
        // the drag.
        crop.Options = {pxcoAllowResizing};
        Drag({middle(from), middle(to)});
        if (inPerspective)
            crop.SetMode(pxctmPerspective);
        // Whatever differs from the clean image counts towards the box below, so grips would be
        // measured along with the lines.
        crop.Options = {}; // hides the grips
        const QImage framed = Shown();
        // A default QRect is null, and uniting it with another rectangle gives that other one, so
        // the first differing pixel starts the box.
        QRect lines;
        for (int y = 0; y < framed.height(); ++y)
            for (int x = 0; x < framed.width(); ++x)
                if (framed.pixel(x, y) != clean.pixel(x, y))
                    lines |= QRect(x, y, 1, 1);
        // The outer edge of the lines must coincide with the blocks of the outermost pixels. For
        // the cut {2, 2, 10, 10} the box starts at 18 and is (10 - 2 + 1) * 9 = 81 wide.
        EXPECT_EQ(lines, QRect(cut.Left * Zoom, cut.Top * Zoom, (cut.Right - cut.Left + 1) * Zoom,
                               (cut.Bottom - cut.Top + 1) * Zoom));
        EXPECT_EQ(crop.GetBitmapPolygon(), cut);
        crop.Enact();
        EXPECT_TRUE(Picture().Equals(TPXBitmap(*picture, cut)));
    }

    // Pressing and releasing a grip doesn't change the frame. Moving it by one pixel of the picture changes
    // the frame by one.
    Show(*picture, 100 * Zoom);
    crop.SetMode(pxctmRectangle);
    crop.LockAspectRatio = 0;
    crop.Options = {pxcoAllowResizing};
    crop.SetBitmapPolygon(TRect{2, 2, 9, 9});
    // The moves build on each other: one client pixel leaves the last pixel at 9, nine more make
    // it 10, and nine back make it 9 again.
    for (const auto& [moved, last] : {std::pair{1, 9}, {Zoom, 10}, {-Zoom, 9}}) {
        // The corner is read anew in each pass because the drag before may have moved it. The
        // press lands two pixels beside it, and this offset must not leak into the frame.
        const TPoint grip = crop.RotatedPolygon()[2].ToPoint();
        Drag({{grip.X - 2, grip.Y - 2}, {grip.X - 2 + moved, grip.Y - 2 + moved}});
        EXPECT_EQ(crop.GetBitmapPolygon(), (TRect{2, 2, last, last}));
    }
}

TEST_F(Cropping, LimitsKeepTheLastPixelsOfAReducedPictureAndATurnedFrameInside) {
    crop.Options.Include(pxcoLimitToBounds);
    Show(*Pattern(1000, 700), 20);
    // At 20 % the picture ends at client pixel 199, which stands for picture pixel 995. Scaling
    // alone would lose the last four columns, so the limit has to lead to 999 and 699.
    Drag({{0, 0}, {390, 290}});
    EXPECT_EQ(crop.GetBitmapPolygon(), (TRect{0, 0, 999, 699}));
    crop.Cancel();
    // The reduced picture is only 140 client pixels high, so this drag runs entirely below it.
    Drag({{20, 170}, {190, 190}});
    EXPECT_FALSE(crop.Selected()) << "that was beside the picture";
    crop.SetBitmapPolygon(TRect{500, 350, 999, 699});
    // The press takes the upper left corner, which is at 100, 70 on the screen, and pulls it past
    // the opposite one. The limit stops it at the last pixel, so one pixel remains instead of a
    // frame turned inside out.
    Drag({{100, 70}, {250, 170}});
    EXPECT_EQ(crop.GetBitmapPolygon(), (TRect{999, 699, 999, 699})) << "squeezed flat";

    // The sides are given in reverse order on purpose; the width of 300 below shows that they are
    // put in order.
    crop.SetBitmapPolygon(TRect{600, 400, 300, 200});
    crop.Rotation = 150;
    // The press hits the middle of the frame, 450, 300 in the picture, and so moves it. The frame
    // has to stop when its rightmost turned corner reaches the edge, without getting smaller.
    Drag({{90, 60}, {390, 290}});
    double right = 0;
    for (const TDPoint& corner : crop.RotatedBitmapPolygon())
        right = std::max(right, corner.X);
    EXPECT_NEAR(right, 1000, 1);
    EXPECT_EQ(crop.GetBitmapPolygon().Width(), 300);
}

// Many pixels of the picture share one pixel of the screen, so that nobody could hit the last of them.
TEST_F(Cropping, ASideNextToThePicturesEdgeLiesOnIt) {
    // Outside the picture, 5 client pixels still snap to the edge and 9 don't. Inside it, 4 pixels
    // snap at 4 % and 18 %, but at 100 % and 400 % the frame stays where it was drawn. Without
    // snapping, 10 pixels at 4 % are 10 * 25 = 250 picture pixels.
    const struct {
        double Zoom;
        TSize Size;  // about 200 x 150 on the screen
        int Outside; // distance from the corners, in client pixels
        TRect Cut;
    } cases[] = {{4, {5000, 3750}, 5, {0, 0, 4999, 3749}},
                 {4, {5000, 3750}, -4, {0, 0, 4999, 3749}},
                 {4, {5000, 3750}, 10, {-250, -250, 5225, 3975}},
                 {4, {5000, 3750}, -10, {250, 250, 4725, 3475}},
                 {18, {1111, 833}, 5, {0, 0, 1110, 832}},
                 {18, {1111, 833}, -4, {0, 0, 1110, 832}},
                 {90, {222, 167}, 0, {0, 0, 221, 166}},
                 {100, {200, 150}, 5, {0, 0, 199, 149}},
                 {100, {200, 150}, 9, {-9, -9, 208, 158}},
                 {100, {200, 150}, -1, {1, 1, 198, 148}},
                 {400, {50, 38}, 3, {0, 0, 49, 37}},
                 {400, {50, 38}, 12, {-3, -3, 52, 40}},
                 {400, {50, 38}, -4, {1, 1, 48, 36}}};
    for (const auto& [zoom, size, outside, cut] : cases) {
        SCOPED_TRACE(testing::Message() << outside << " outside at " << zoom << " %");
        Show(TPXBitmap(size.Width, size.Height, clWhite), zoom);
        const TPoint first{-outside, -outside};
        // This is the last client pixel that the picture covers, shifted outwards. For 1111
        // columns at 18 % it is 200 - 1 + outside.
        const TPoint last{int(std::nearbyint(size.Width * zoom / 100)) - 1 + outside,
                          int(std::nearbyint(size.Height * zoom / 100)) - 1 + outside};
        for (const auto& [from, to] : {std::pair{first, last}, {last, first}}) {
            Drag({from, to});
            EXPECT_EQ(crop.GetBitmapPolygon(), cut);
            // Without this, the next drag would meet a frame that is already there and act on it
            // instead of drawing a new one.
            crop.Cancel();
        }

        // The frame is resized by a grip. The sides that the grip doesn't move stay, however near the edge
        // they are.
        const int inside = int(3600 / zoom);
        // Right and Bottom are two pixels short of the last ones. At 4 % that is far less than one
        // client pixel, so a tool that snapped every side would move them too.
        crop.SetBitmapPolygon(TRect{inside, inside, size.Width - 3, size.Height - 3});
        Drag({{36, 36}, first});
        EXPECT_EQ(crop.GetBitmapPolygon(), (TRect{cut.Left, cut.Top, size.Width - 3, size.Height - 3}));
        crop.Cancel();
    }
}

TEST_F(Cropping, CornersOutsideTheWindowStayWhereTheyAre) {
    crop.Options.Include(pxcoLimitToBounds);
    Show(*Pattern(1000, 700), 100);
    Press({50, 60});
    Move({100, 100});
    // Scrolls while the button is down. The first corner must stay at 50, 60 in the picture
    // although it is now outside the window, and the mouse at 300, 200 now means 800, 500.
    view.SetViewXY(500, 300);
    view.Repaint();
    Move({300, 200});
    Release({300, 200});
    EXPECT_EQ(crop.GetBitmapPolygon(), (TRect{50, 60, 800, 500}));
    // Resizing from the visible corner must not pull the hidden opposite corner into the window
    // either.
    Drag({{300, 200}, {310, 220}});
    EXPECT_EQ(crop.GetBitmapPolygon(), (TRect{50, 60, 810, 520}));
}

TEST_F(Cropping, ALockedRatioHoldsInEveryDirectionAndOnEveryGrip) {
    crop.LockAspectRatio = 1.5;
    // The side grips are tested as well, and this option makes them keep the ratio.
    crop.Options.Include(pxcoSideGripsRespectLocks);
    const auto expectRatio = [&] {
        const TRect rect = crop.GetBitmapPolygon();
        // The tolerance allows for rounding to whole pixels and for Width() and Height() being one
        // less than the pixel counts.
        EXPECT_NEAR(rect.Width(), 1.5 * rect.Height(), 1.5);
    };
    // The ends lie 150 across and 100 down from the start, which is 1.5 already. The lock has
    // nothing to correct, so both moving sides must be exactly at the mouse.
    for (const TPoint end : {TPoint{350, 50}, {50, 50}, {50, 250}, {350, 250}}) {
        crop.Cancel();
        Drag({{200, 150}, end});
        expectRatio();
        const TRect rect = crop.GetBitmapPolygon();
        EXPECT_EQ(end.X < 200 ? rect.Left : rect.Right, end.X);
        EXPECT_EQ(end.Y < 150 ? rect.Top : rect.Bottom, end.Y);
    }
    for (size_t grip = 0; grip < 8; ++grip) {
        crop.SetBitmapPolygon(TRect{140, 110, 260, 190});
        const TPoint from = GripPointsOf(crop.RotatedPolygon())[grip].ToPoint();
        // The target is twice as far from the middle of the frame, 200, 150, as the grip: 260, 190
        // goes to 320, 230. A width of 120 thus grows to about 180, also if a grip at the top or
        // bottom is pulled.
        Drag({from, {2 * from.X - 200, 2 * from.Y - 150}});
        expectRatio();
        EXPECT_GT(crop.GetBitmapPolygon().Width(), 130) << grip;
    }
}

TEST_F(Cropping, TheFrameTurnsWithTheMouseAboutItsMiddle) {
    crop.SetBitmapPolygon(TRect{150, 120, 250, 180});
    // A press beside a selected frame turns it. The mouse goes from 120 to the right of the
    // middle, 200, 150, to 104 right and 60 up, and atan(60 / 104) is 30 degrees.
    Drag({{320, 150}, {304, 90}}); // 30 degrees anticlockwise
    EXPECT_NEAR(crop.Rotation, 30, 0.1);

    // A corner follows the mouse, while the opposite one stays in its place on the screen.
    const TCropFrame before = crop.RotatedPolygon();
    Drag({before[2].ToPoint(), {300, 170}});
    EXPECT_NEAR(crop.RotatedPolygon()[2].X, 300, 1.5);
    EXPECT_NEAR(crop.RotatedPolygon()[0].Y, before[0].Y, 1.5);

    // This must be read before Enact replaces the picture. The middle of the frame becomes the
    // middle of the result, so the colours have to agree except for interpolation.
    const TRGB inMiddle = Picture().Pixels(MiddleOf(crop.BitmapPolygon()).ToPoint().X,
                                           MiddleOf(crop.BitmapPolygon()).ToPoint().Y);
    ASSERT_TRUE(crop.Enact());
    EXPECT_NEAR(Picture().Pixels(Picture().Width() / 2, Picture().Height() / 2).r, inMiddle.r, 2);
}

TEST_F(Cropping, WhoStraightensAPhotographGetsNoEmptyCorners) {
    crop.Options.Include(pxcoLimitToBounds);
    const auto photograph = Pattern(200, 151);
    const TRect whole{0, 0, 199, 150}, part{7, 60, 90, 148};
    for (const TRect& frame : {whole, part})
        for (int end = 5; end < 300; end += 7) {
            SCOPED_TRACE(end);
            Show(*photograph, 100);
            crop.Rotation = 0;
            crop.SetBitmapPolygon(frame);
            // The press is to the right of the picture and level with the middle of the whole
            // frame. The ends from 5 to 299 turn the frame both ways, up to steep angles. To stay
            // inside, it has to shrink in proportion.
            Drag({{240, 75}, {240, end}});
            const TRect turned = crop.GetBitmapPolygon();
            EXPECT_NEAR(double(turned.Width()) / turned.Height(), double(frame.Width()) / frame.Height(),
                        0.05);
            if (end % 2 == 0) { // enlarges the frame again
                const TPoint grip = crop.RotatedPolygon()[2].ToPoint();
                Drag({grip, {grip.X + 60, grip.Y + 50}});
                EXPECT_GE(crop.GetBitmapPolygon().Width(), turned.Width());
            }
            // Some passes, such as the one that ends at 12, both enlarge and move the frame, so
            // the limit is also tested on a frame that was changed twice.
            if (end % 3 == 0) { // moves it into a corner
                const TPoint middle = MiddleOf(crop.RotatedPolygon()).ToPoint();
                Drag({middle, {middle.X - 200, middle.Y + 200}});
            }
            ASSERT_TRUE(crop.Enact());
            // Corners cut from beyond the picture would have to be transparent, so a result
            // without an alpha channel shows that the frame stayed inside.
            EXPECT_FALSE(Picture().HasAlphaChannel());
        }

    // After the frame has been turned back, it has its former size.
    Show(*photograph, 100);
    crop.Rotation = 0;
    crop.SetBitmapPolygon(whole);
    // This is one drag that returns to its start. The size must follow from the frame as it was at
    // the press; if each move shrank the result of the move before, the frame would end up too
    // small.
    Drag({{240, 75}, {240, 120}, {240, 75}});
    EXPECT_EQ(crop.GetBitmapPolygon(), whole);
}

TEST_F(Cropping, TheGripForTurningIsAlwaysInTheView) {
    crop.Options.Include(pxcoRotationGrip);
    view.SetScrollBars(ssBoth);
    Show(*Pattern(1000, 700), 100);
    // The height is read after the scroll bars are switched on, as they take room from the client
    // area. A frame that ends below lowest has no room for the grip beneath it.
    const int distance = 12 * view.SelectionGripStyle().Size, lowest = view.ClientHeight() - distance;
    for (const int bottom : {lowest - 5, lowest + 5}) {
        crop.Rotation = 0;
        crop.SetBitmapPolygon(TRect{50, 10, 150, bottom});
        // Five pixels above the limit, the grip hangs below the frame, and five pixels past it,
        // the grip sits inside. There a press that missed it would move the frame and leave the
        // rotation at 0.
        const TPoint grip(100, bottom < lowest ? bottom + distance : bottom - distance);
        Drag({grip, {grip.X + 20, grip.Y}});
        EXPECT_GT(std::abs(crop.Rotation), 5) << bottom;
    }
}

// A fax has twice as many dots across as down.
TEST_F(Cropping, AFrameThatIsTurnedOverAFaxLeavesADiscRound) {
    const TPoint dpi{200, 100};
    constexpr double Radius = 0.4, Hair = 0.03; // inches
    TPXBitmap fax(400, 200, clWhite);
    for (int y = 0; y < 200; ++y)
        for (int x = 0; x < 400; ++x)
            if (std::hypot((x + 0.5) / dpi.X - 1, (y + 0.5) / dpi.Y - 1) < Radius)
                fax.Row<TRGB>(y)[x] = {};
    view.Assign(fax);
    view.SetDPI(dpi.X, dpi.Y);
    // Empties the history after the setup, so that one Undo has to take back the whole crop and
    // leave nothing to undo.
    view.Proc().ClearAllUndo();
    const QByteArray before = Hash();
    const auto turned = [&](double angle) {
        // The angle is copied because the returned lambda runs long after this call has ended.
        return [&, angle] {
            crop.SetBitmapPolygon(TRect{80, 50, 339, 149});
            crop.Rotation = angle;
        };
    };
    // The result is as wide and as high as the frame before it was turned. A slanted frame is cut from square
    // pixels.
    const std::tuple<const char*, std::function<void()>, TSize> cases[] = {
        {"slanted", turned(20), {260, 200}},
        {"steep", turned(-70), {260, 200}},
        {"across", turned(90), {130, 200}},
        {"by its corners",
         [&] {
             crop.SetMode(pxctmPerspective);
             crop.SetBitmapPolygon(TCropFrame{{{200, 20}, {360, 100}, {200, 180}, {40, 100}}});
         },
         {226, 226}}};
    for (const auto& [name, select, size] : cases) {
        SCOPED_TRACE(name);
        select();
        ASSERT_TRUE(crop.Enact());
        const TDPoint now = view.ExactDpi();
        TPXBitmap& cut = Picture();
        EXPECT_TRUE(cut.IsSize(size.Width, size.Height)) << cut.Width() << " x " << cut.Height();
        // The box starts inside out, so the first dark pixel sets all four sides. Right and Bottom
        // are one past the last pixel here, which makes Width() a true pixel count.
        TRect disc{cut.Width(), cut.Height(), 0, 0};
        for (int y = 0; y < cut.Height(); ++y)
            for (int x = 0; x < cut.Width(); ++x)
                if (cut.Pixels(x, y).g < 128)
                    disc = {std::min(disc.Left, x), std::min(disc.Top, y), std::max(disc.Right, x + 1),
                            std::max(disc.Bottom, y + 1)};
        // Dividing by the resolution of the result gives inches. A crop that changed the pixels
        // but not the resolution to match would fail here.
        EXPECT_NEAR(disc.Width() / now.X, 2 * Radius, Hair);
        EXPECT_NEAR(disc.Height() / now.Y, 2 * Radius, Hair);
        view.Proc().Undo();
        EXPECT_EQ(Hash(), before);
        // Undo has to restore the resolution together with the pixels.
        EXPECT_EQ(view.ExactDpi(), TDPoint(dpi.X, dpi.Y));
        EXPECT_FALSE(view.Proc().CanUndo());
    }
}

TEST_F(Cropping, AClickSelectsNothingAndEscapeLeavesNoTrace) {
    const QImage clean = Shown();
    // No movement, a movement of two pixels and a frame without height all count as no selection.
    for (const TPoint end : {TPoint{100, 100}, {102, 102}, {180, 100}}) {
        Drag({{100, 100}, end});
        EXPECT_FALSE(crop.Enact());
    }
    EXPECT_TRUE(events.empty());

    Press({100, 100});
    Move({300, 250});
    EXPECT_NE(Shown(), clean);
    Move({200, 200});
    // The frame now ends at 200. The strip from 210 on was crossed by the frame that reached 300,
    // so it shows whether the old lines were erased.
    EXPECT_EQ(Shown().copy(210, 0, 190, 300), clean.copy(210, 0, 190, 300)) << "the frame before this one";
    Key(Qt::Key_Escape);
    // The button is still down after Escape. Moving and releasing it must not bring the frame
    // back.
    Move({220, 220});
    Release({220, 220});
    EXPECT_EQ(Shown(), clean);
    EXPECT_TRUE(Heard(pxiCropCanceled));
}

TEST_F(Cropping, AFrameAroundTheWholePictureChangesNothing) {
    view.SetModified(false);
    // The picture has 400 x 300 pixels, so nothing is cut off. Enact still reports success and
    // drops the frame, but it must not mark the picture as modified or save a step.
    crop.SetBitmapPolygon(TRect{0, 0, 399, 299});
    ASSERT_TRUE(crop.Enact());
    EXPECT_FALSE(crop.Selected() || view.Modified() || view.Proc().CanUndo());
}

TEST_F(Cropping, LayersStayInPlaceAndOneUndoBringsAllBack) {
    // A layer of 100 x 100 pixels is stretched to 200 x 200, so each of its pixels covers two by
    // two of the view.
    view.LayersAdd(*Pattern(100, 100), 120, 80, 200, 200);
    view.Proc().ClearAllUndo();
    const auto state = [&] {
        return std::tuple(view.GetLayer(0).LayerRect(), view.GetLayer(0).Bitmap()->GetHash(),
                          view.GetLayer(1).LayerRect(), view.GetLayer(1).Bitmap()->GetHash());
    };
    const auto before = state();
    // Cropping the background by 10, 20 shifts the upper layer from 120, 80 to 110, 60. Cropping
    // the upper layer counts in its own pixels: its corner moves by 20, 40 to 140, 120, and 50 x
    // 40 pixels take up 100 x 80.
    for (const auto& [layer, expected] :
         {std::pair{0, Bounds(110, 60, 200, 200)}, {1, Bounds(140, 120, 100, 80)}}) {
        view.SetLayersCurrent(layer);
        view.Repaint();
        crop.SetBitmapPolygon(TRect{10, 20, 59, 59});
        ASSERT_TRUE(crop.Enact());
        EXPECT_EQ(view.GetLayer(1).LayerRect(), expected);
        EXPECT_EQ(view.Proc().UndoCount(), 1);
        view.Proc().Undo();
        EXPECT_EQ(state(), before);
    }

    crop.SetMode(pxctmPerspective);
    // The four corners lie on one line and enclose no area, so Enact has to refuse and leave both
    // layers and the history alone.
    crop.SetBitmapPolygon(TCropFrame{{{10, 10}, {20, 20}, {30, 30}, {40, 40}}});
    EXPECT_FALSE(crop.Enact());
    EXPECT_EQ(state(), before);
    EXPECT_EQ(view.Proc().UndoCount(), 0);
}

TEST_F(Cropping, AStretchedLayerKeepsItsShapeWhenItIsTurnedOrCutAtASlant) {
    TPXBitmap disc(100, 200, clWhite); // looks round at twice its width
    for (int y = 0; y < 200; ++y)
        for (int x = 0; x < 100; ++x)
            if (std::hypot(2 * x + 1 - 100, y + 0.5 - 100) < 40)
                disc.Row<TRGB>(y)[x] = {0, 0, 255};
    const std::function<void()> changes[] = {[&] { view.Proc().Rotate(20); },
                                             [&] {
                                                 // The frame is given in the pixels of the layer. Its
                                                 // 60 x 120 pixels look like 120 x 120, enough to
                                                 // hold the disc at any angle.
                                                 crop.SetBitmapPolygon(TRect{20, 40, 79, 159});
                                                 crop.Rotation = 70;
                                                 crop.Enact();
                                             }};
    for (const auto& change : changes) {
        SCOPED_TRACE(&change - changes);
        view.LayersClear(true);
        view.Assign(TPXBitmap(400, 300, clWhite));
        view.LayersAdd(disc, 100, 50, 200, 200);
        view.SetLayersCurrent(1);
        change();
        const auto merged = view.MergedStack(clWhite);
        TRect seen{400, 300, 0, 0};
        for (int y = 0; y < 300; ++y)
            for (int x = 0; x < 400; ++x)
                if (merged->Bitmap()->Pixels(x, y).g < 128)
                    seen = {std::min(seen.Left, x), std::min(seen.Top, y), std::max(seen.Right, x + 1),
                            std::max(seen.Bottom, y + 1)};
        EXPECT_NEAR(seen.Width(), 80, 2);
        EXPECT_NEAR(seen.Height(), 80, 2);
        // The disc is centred on the layer at 200, 150, so its left side is at 200 - 40 = 160 if
        // the change left it in place.
        EXPECT_NEAR(seen.Left, 160, 2);
    }
    TPXBitmap photo(1200, 900, clRed);
    // Here 1200 columns share 4 units of the view. Square pixels as fine as these columns would
    // need 300 * 900 = 270,000 rows.
    view.LayersAdd(photo, 0, 0, 4, 900);
    view.SetLayersCurrent(view.LayersCount() - 1);
    view.Proc().Rotate(45); // a layer that was squeezed into a strip must not fill the memory
    EXPECT_LT(Picture().Width(), 4000);
    EXPECT_LT(Picture().Height(), 4000);

    view.LayersClear(true);
    view.Assign(TPXBitmap(300, 200, clGray));
    view.SetDPI(100, 100);
    // In DICOM this tag is the pixel spacing in millimetres, and 25.4 / 0.254 gives the 100 dpi
    // set above. The bounds then show 200 rows at a height of 400, so the pixels are not square
    // until the layer is turned.
    view.IO().Params().DICOM_Tags().SetTagString(0x0028, 0x0030, "0.254\\0.254");
    view.GetLayer(0).SetBounds(0, 0, 300, 400);
    view.Proc().Rotate(20);
    EXPECT_EQ(view.PixelHeight(), 1); // in other cases, the resolution of an X-ray follows its pixels
}

TEST_F(Cropping, WhatAHandlerPaintsWhileAFrameBeginsOnATurnedLayerStays) {
    for (const TPXMouseInteractItem tool : {miCropTool, miTransformTool}) {
        TPXBitmap red(120, 100, clRed);
        view.LayersAdd(red, 120, 80);
        view.CurrentLayer()->SetRotate(30);
        view.Update();
        view.SetMouseInteractGeneral({tool});
        view.OnImageChange = [&](auto&&...) {
            view.OnImageChange = {};
            view.Proc().Negative();
        };
        Drag({{160, 120}, {220, 170}});
        Key(Qt::Key_Escape);
        // Escape gives up the frame but must keep what the handler did when the drag changed the
        // image. The negative of red is cyan, which shows that TRGB lists blue, green and red in
        // this order.
        EXPECT_EQ(Picture().Pixels(Picture().Width() / 2, Picture().Height() / 2), (TRGB{255, 255, 0}))
            << int(tool);
        EXPECT_TRUE(view.Modified());
    }
}

TEST_F(Cropping, AFrameThatIsGivenUpLeavesATurnedLayerTurned) {
    view.LayersAdd(*Pattern(120, 100), 120, 80);
    const std::tuple<TPXMouseInteractItem, TPoint, std::function<void()>> waysOut[] = {
        {miCropTool, {220, 170}, [&] { Key(Qt::Key_Escape); }},
        {miCropTool, {220, 170}, [&] { view.SetMouseInteractGeneral({}); }},
        {miTransformTool, {220, 170}, [&] { Key(Qt::Key_Escape); }},
        {miTransformTool, {165, 125}, [] {}}}; // the frame is too small
    // Without automatic undo there is no saved step to fall back on, yet the turn must come back
    // in the same way.
    for (const bool savesSteps : {true, false})
        for (const auto& [tool, end, leave] : waysOut) {
            view.GetLayer(1).SetRotate(30);
            view.Update();
            // Turning the layer was part of the setup, so the flag and the history are reset
            // before the tool starts.
            view.SetModified(false);
            view.Proc().SetAutoUndo(savesSteps);
            view.Proc().ClearAllUndo();
            view.SetMouseInteractGeneral({tool});
            const QImage before = Shown();
            Drag({{160, 120}, end});
            leave();
            EXPECT_EQ(view.GetLayer(1).Rotate(), 30) << int(tool);
            EXPECT_EQ(view.Proc().UndoCount(), 0);
            EXPECT_FALSE(view.Modified());
            view.SetMouseInteractGeneral({});
            // The first image was taken with the tool active and this one without it, so an idle
            // tool must not leave anything on the screen either.
            EXPECT_EQ(Shown(), before);
        }
}
