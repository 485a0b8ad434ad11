// Tests selecting by mouse and by code, and what is stored of a selection.
#include <numbers>

#include "bitmap/mask/mask.h"
#include "platform/files/streams.h"
#include "processing/pixolanproc.h"
#include "support/view_driver.h"

using namespace pixolan;

namespace {

// The tests drive the view by simulated mouse and keys or by code, then read the selection back
// through its mask. The helpers work in pixels of the picture, while the points given to the mouse
// are those of the window. The two agree only while the picture is neither zoomed nor scrolled.
class Selection : public TDrivenView {
protected:
    int At(int x, int y) { return view.SelectionMask().GetPixel(x, y); }
    // Any value above 0 counts as one pixel, so an edge pixel that is only partly selected counts
    // in full. This makes the result independent of the selection's intensity.
    int Count() {
        int count = 0;
        for (int y = 0; y < view.PXBitmap()->Height(); ++y)
            for (int x = 0; x < view.PXBitmap()->Width(); ++x)
                count += At(x, y) != 0;
        return count;
    }
    // The view gives a width and height, the tests compare edges. A selection from 10,10 to 50,30
    // is reported as 10, 10, 40, 20 and becomes the edges 10, 10, 50, 30. Right and bottom are the
    // first column and row outside.
    TRect Box() {
        const TPXRectangle box = view.SelectedRect();
        return Bounds(box.x, box.y, box.width, box.height);
    }
    // The corners aren't sorted, so the upper left one must come first, or the width and height of
    // the result are negative.
    TRect Under(TPoint a, TPoint b) {
        return {view.XScr2Bmp(a.X), view.YScr2Bmp(a.Y), view.XScr2Bmp(b.X), view.YScr2Bmp(b.Y)};
    }
    // Writing leaves the position at the end of the stream, so it must go back to 0 before the
    // bytes are read.
    QByteArray Stored() {
        TMemoryStream stream;
        view.SaveSelectionToStream(stream);
        stream.SetPosition(0);
        return stream.ReadBytes(stream.Size());
    }
    bool Load(const QByteArray& bytes) {
        TMemoryStream stream;
        stream.WriteBytes(bytes);
        stream.SetPosition(0);
        return view.LoadSelectionFromStream(stream);
    }
};

}

TEST_F(Selection, DraggedFiguresCoverThePixelsUnderTheDragAtEveryZoom) {
    view.Assign(TPXBitmap(1600, 1200, clWhite));
    for (double zoom : {33., 100., 300.}) {
        SCOPED_TRACE(zoom);
        view.SetZoom(zoom);
        view.SetViewXY(70, 40);
        const TRect under = Under({50, 40}, {350, 250});
        // One pixel of the window covers 100 / zoom pixels of the picture, so the far edges may be
        // off by that much and one more: about 4 at 33 %, 2 at 100 % and 1.3 at 300 %.
        const double width = under.Width(), height = under.Height(), slack = 1 + 100 / zoom;

        view.Deselect();
        view.SetMouseInteractGeneral({miSelect});
        // Dragging from the lower right to the upper left must still give a box with its edges in
        // order.
        Drag({{350, 250}, {50, 40}});
        EXPECT_EQ(Box().Left, under.Left);
        EXPECT_EQ(Box().Top, under.Top);
        EXPECT_NEAR(Box().Right, under.Right, slack);
        EXPECT_NEAR(Box().Bottom, under.Bottom, slack);
        EXPECT_EQ(Count(), Box().Width() * Box().Height());

        view.Deselect();
        view.SetMouseInteractGeneral({miSelectCircle});
        // An ellipse grows from its centre. The drag starts in the middle of the area from 50,40
        // to 350,250 and ends at its corner. An ellipse fills pi / 4 of its box.
        Drag({{200, 145}, {350, 250}});
        EXPECT_NEAR(Count() / (std::numbers::pi / 4 * Box().Width() * Box().Height()), 1, 0.03);

        view.Deselect();
        view.SetMouseInteractGeneral({miSelectLasso});
        // Releasing the button closes the lasso to a triangle with its right angle at the upper
        // right. It covers half the box, and the tolerance is the perimeter of the box.
        Drag({{50, 40}, {350, 40}, {350, 250}});
        EXPECT_NEAR(Count(), width * height / 2, 2 * (width + height));
        EXPECT_TRUE(At(under.Right - 9, under.Top + 9));
        EXPECT_FALSE(At(under.Left + 9, under.Bottom - 9));
    }
}

TEST_F(Selection, AnEllipseFollowsTheMouseOnAStretchedLayer) {
    TPXBitmap picture(200, 200, clRed);
    view.SetLayersCurrent(view.LayersAdd(picture, 50, 50));
    // The layer is now twice as wide as its bitmap, but just as high. The drag starts at (250 -
    // 50) / 2 = 100 and ends at 125 across, a radius of 25, and goes from 100 to 130 down, a
    // radius of 30.
    view.CurrentLayer()->SetBounds(50, 50, 400, 200);
    view.SetMouseInteractGeneral({miSelectCircle});
    Drag({{250, 150}, {300, 180}});
    EXPECT_NEAR(Box().Left, 75, 1);
    EXPECT_NEAR(Box().Right, 125, 1);
    EXPECT_NEAR(Box().Top, 70, 1);
    EXPECT_NEAR(Box().Bottom, 130, 1);
}

TEST_F(Selection, ShiftAddsCtrlSubtractsAndAClickDeselects) {
    view.SetMouseInteractGeneral({miSelect});
    int changes = 0;
    view.OnSelectionChange = [&](TPixolanView&) { ++changes; };
    Drag({{20, 20}, {120, 120}});
    held = Qt::ShiftModifier;
    Drag({{200, 20}, {300, 120}});
    held = Qt::ControlModifier;
    // This strip runs from 60 to 150 across and 60 to 80 down. It takes a bite out of the right
    // side of the first square and leaves the pixel at 40,70 selected.
    Drag({{150, 60}, {60, 80}});
    held = {};
    EXPECT_EQ(changes, 3);
    EXPECT_TRUE(At(30, 30) && At(250, 70) && At(40, 70));
    // The pixel at 160,30 lies in the gap between the squares, so adding must not select the box
    // around both.
    EXPECT_FALSE(At(160, 30) || At(100, 70));
    Click({350, 250});
    EXPECT_FALSE(view.Selected());
}

TEST_F(Selection, IsMovedAndResizedByMouseAndKeys) {
    view.SetMouseInteractGeneral({miSelect});
    view.Select(50, 50, 150, 120);
    // A drag that starts inside the selection moves it, here by 30 and 20. The next one starts at
    // the lower right corner and resizes it, so the upper left corner stays.
    Drag({{100, 80}, {130, 100}});
    EXPECT_EQ(Box(), (TRect{80, 70, 180, 140}));
    Drag({{180, 140}, {220, 200}});
    EXPECT_EQ(Box().Left, 80);
    EXPECT_NEAR(Box().Right, 220, 1);
    EXPECT_NEAR(Box().Bottom, 200, 1);

    view.SetKeyInteract({vkiMoveSelection});
    Key(Qt::Key_Right);
    EXPECT_GT(Box().Left, 80);

    view.Deselect();
    view.SetSelectionAspectRatio(0.5);
    Drag({{10, 10}, {210, 250}});
    EXPECT_NEAR(Box().Height(), Box().Width() / 2, 1);
}

TEST_F(Selection, PolygonIsClickedTogether) {
    view.SetMouseInteractGeneral({miSelectPolygon});
    Click({20, 20});
    Click({220, 20});
    // The double click sets the last corner and closes the polygon. The triangle has legs of 200
    // and 100 pixels, hence 200 * 100 / 2 = 10000.
    DoubleClick({20, 120});
    EXPECT_NEAR(Count(), 10000, 400);
    EXPECT_FALSE(view.IsEditingSelection());
}

TEST_F(Selection, AnOpenPolygonIsClosedByTheCommandThatWorksOnIt) {
    const auto greenAfter = [&](const std::vector<TPoint>& corners, const std::function<void()>& command) {
        view.Assign(TPXBitmap(400, 300, px24RGB, clWhite));
        view.SetBackground(clBlack);
        view.SetMouseInteractGeneral({miSelectPolygon});
        for (const TPoint corner : corners)
            Click(corner);
        command();
        view.Deselect();
        // The first pixel lies inside the triangle that is clicked below, the second outside. All
        // three commands must turn white into black inside only, so the expected greens are 0 and
        // 255.
        return std::pair<int, int>(view.PXBitmap()->Pixels(40, 40).g, view.PXBitmap()->Pixels(300, 200).g);
    };
    const auto cut = [&] { view.Proc().CutToClipboard(pxcpAuto, false, true); };
    const std::function<void()> commands[] = {cut, [&] { view.Proc().Negative(); },
                                              [&] { view.Proc().ClearSel(false, 0); }};
    for (const auto& command : commands)
        EXPECT_EQ(greenAfter({{20, 20}, {220, 20}, {20, 120}}, command), std::pair(0, 255));
    // With two corners the command must not fall back to the whole picture, so both pixels stay
    // white.
    EXPECT_EQ(greenAfter({{20, 20}, {220, 20}}, cut), std::pair(255, 255)) << "a line holds nothing";
}

TEST_F(Selection, AnOpenPolygonIsBackAfterUndoAndRedo) {
    view.Proc().Negative();
    view.SetMouseInteractGeneral({miSelectPolygon});
    for (const TPoint corner : {TPoint{20, 20}, {220, 20}, {20, 120}})
        Click(corner);
    // No double click has ended the polygon, so it is still open here. Redo must bring it back as
    // the closed triangle.
    view.Proc().Undo();
    EXPECT_FALSE(view.Selected());
    view.Proc().Redo();
    EXPECT_NEAR(Count(), 10000, 400);
}

TEST_F(Selection, WandTakesWhatHangsTogetherAndRefusesSeedsOutside) {
    // The corners given to FillRect are both included, so each block has 20 * 10 = 200 pixels.
    view.PXBitmap()->FillRect(10, 10, 29, 19, clRed);
    view.PXBitmap()->FillRect(100, 10, 119, 19, clRed);
    view.MagicWandMode = pxwExclusive;
    // The picture has 400 x 300 pixels, so this seed is just past its last column and row.
    view.SelectMagicWand(400, 300);
    EXPECT_FALSE(view.Selected());
    view.SetMouseInteractGeneral({miSelectMagicWand});
    Click({15, 15});
    EXPECT_EQ(Count(), 200);
    view.InvertSelection();
    EXPECT_EQ(Count(), 400 * 300 - 200);
    // Choosing by colour replaces the inverted selection and takes both blocks, though they don't
    // touch.
    view.SelectColors(TRGB{.b = 0, .g = 0, .r = 255});
    EXPECT_EQ(Count(), 400);
}

TEST_F(Selection, KeepsItsFigureWhenItsIntensityChanges) {
    view.SelectEllipse(200, 150, 200, 100);
    const int count = Count();
    EXPECT_NEAR(count / (std::numbers::pi * 100 * 50), 1, 0.01);
    view.SetSelectionMaskDepth(8);
    view.SetSelectionIntensity(100);
    EXPECT_EQ(Count(), count);
    EXPECT_EQ(At(200, 150), 100);
    view.MakeSelectionFeather(3);
    // This pixel is near the corner of the ellipse's box, far outside the ellipse itself.
    // Feathering must not spread the selection over the box.
    EXPECT_EQ(At(101, 101), 0);
}

TEST_F(Selection, EndsSmoothlyWhereItIsRoundAndSharplyWhereItIsStraight) {
    view.SetSelectionMaskDepth(8);
    const auto area = [&] {
        double sum = 0;
        for (int y = 0; y < 300; ++y)
            for (int x = 0; x < 400; ++x)
                sum += At(x, y) / 255.0;
        return sum;
    };
    constexpr int Radius = 40;
    const auto expectCircle = [&](int inside) {
        for (int y = 100; y < 200; ++y)
            for (int x = 150; x < 250; ++x) {
                // The share of a pixel inside the circle is estimated from the distance of its
                // centre: 1 up to half a pixel within the radius, 0 from half a pixel beyond it.
                // The pixel at 228,178 is 40.3 away, so 0.2 of it is covered, a mask value of
                // about 50.
                const double covered =
                    std::clamp(Radius + 0.5 - std::hypot(x + 0.5 - 200, y + 0.5 - 150), 0.0, 1.0);
                // With 255 for `inside` this expects covered * 255, with 0 the opposite, 255 -
                // covered * 255, as after inverting.
                ASSERT_NEAR(At(x, y), std::abs(255 - inside - covered * 255), 40) << x << ' ' << y;
            }
    };
    view.SelectEllipse(200, 150, 2 * Radius, 2 * Radius);
    EXPECT_NEAR(area() / (std::numbers::pi * Radius * Radius), 1, 0.005);
    expectCircle(255);
    view.InvertSelection();
    expectCircle(0);

    view.Select(10, 10, 30, 30);
    // The sum of shares equals the count of pixels only if no pixel is partly selected.
    EXPECT_EQ(area(), 400);
    EXPECT_EQ(Count(), 400);

    // There is no seam between the selection and what the magic wand adds to it.
    view.PXBitmap()->FillRect(30, 10, 49, 29, clRed);
    view.PXBitmap()->FillRect(100, 10, 119, 29, clRed);
    view.MagicWandMode = pxwExclusive;
    view.SelectMagicWand(35, 15, pxspAdd);
    EXPECT_EQ(At(29, 20), 255);
    EXPECT_EQ(At(30, 20), 255);
    EXPECT_EQ(At(9, 20), 0) << "an edge that was sharp before";
    // The outer edge of the added block is softened across columns 49 and 50: what one lacks of
    // 255, the other has.
    EXPECT_NEAR(At(49, 20) + At(50, 20), 255, 2);
    EXPECT_GT(At(50, 20), 20);
}

TEST_F(Selection, EveryFilterSmoothsItsSteps) {
    // The loop relies on the filters being numbered without gaps between these two.
    for (int filter = rfTriangle; filter <= rfWICCubicHQ; ++filter) {
        // A depth of 1 gives each filter a hard-edged circle to start from, not the result of the
        // filter before.
        view.SetSelectionMaskDepth(1);
        view.SelectEllipse(200, 150, 80, 80);
        view.MakeSelectionAntiAliased(TResampleFilter(filter));
        int partly = 0;
        for (int y = 100; y < 200; ++y)
            for (int x = 150; x < 250; ++x)
                partly += At(x, y) > 20 && At(x, y) < 235;
        // The circle's outline is about 2 * pi * 40 = 251 pixels long, so most of it must have got
        // values in between.
        EXPECT_GT(partly, 200) << filter;
        EXPECT_EQ(At(200, 150), 255) << filter;
        EXPECT_EQ(At(155, 105), 0) << filter;
    }
}

TEST_F(Selection, GripsStayAsTheyAreWhileTheOutlineMarches) {
    view.SetSelectionOptions({pxsoAnimated, pxsoSizeable});
    view.SetDelayTimer(1);
    view.Select(50, 40, 250, 200);
    const auto shown = [&] { return view.grab().toImage(); };
    // Cuts out 13 x 13 pixels around the lower right corner of the selection, where a grip is
    // drawn.
    const auto grip = [&](const QImage& window) { return window.copy(250 - 6, 200 - 6, 13, 13); };
    EXPECT_TRUE(WaitUntil([&] { return view.IsSelStable(); }));
    view.Repaint();
    const QImage fresh = shown();
    for (QImage last = fresh; int step : {1, 2, 3, 4}) {
        // Waits until the outline has moved on since the last image, so that each comparison of
        // the grip is made after a real change.
        EXPECT_TRUE(WaitUntil([&] { return shown() != last; })) << step;
        last = shown();
        EXPECT_TRUE(grip(last) == grip(fresh)) << step;
    }
}

TEST_F(Selection, OutlineLeavesNoTrace) {
    const auto window = [&] { return view.grab().toImage(); };
    const QImage before = window();
    view.SetMouseInteractGeneral({miSelect});
    Drag({{20, 20}, {120, 120}});
    view.RestartSelStable(true);
    // Without this check the last comparison would also pass if no outline had ever been drawn.
    EXPECT_NE(window(), before);
    view.Deselect();
    EXPECT_EQ(window(), before);
}

TEST_F(Selection, ComesBackFromStreamStackAndUndo) {
    view.Select(10, 10, 50, 50);
    view.SelectEllipse(200, 150, 60, 40, pxspAdd);
    const int count = Count();
    const QByteArray stored = Stored();
    view.SaveSelection();
    view.Proc().SaveUndo({}, pxuSelection, true, 0, nullptr);
    const std::function<void()> ways[] = {[&] { EXPECT_TRUE(Load(stored)); },
                                          [&] { view.RestoreSelection(true); },
                                          [&] { view.Proc().Undo(false); }};
    for (const auto& restore : ways) {
        // A different selection is set first, so a way back that did nothing would be noticed.
        view.Select(0, 0, 5, 5);
        restore();
        EXPECT_EQ(Count(), count);
        // Equal bytes also show that the same pixels are selected, not just as many.
        EXPECT_EQ(Stored(), stored);
    }
}

TEST_F(Selection, DamagedStreamChangesNothing) {
    view.Assign(TPXBitmap(24, 16, clWhite));
    view.SelectEllipse(12, 8, 10, 8);
    const QByteArray stored = Stored();
    view.Select(1, 1, 4, 4);
    // Every shortened stream, even an empty one, must be refused and leave the 3 x 3 pixels
    // selected before.
    for (int size = 0; size < stored.size(); ++size) {
        ASSERT_FALSE(Load(stored.left(size))) << size;
        ASSERT_EQ(Count(), 9) << size;
    }
    for (int at = 0; at < stored.size(); ++at) {
        QByteArray flipped = stored;
        // Flips the two highest bits, so 0x01 becomes 0xC1. The result of loading isn't checked,
        // since a changed byte may still give a readable selection; the view only has to cope with
        // it.
        flipped[at] = char(flipped[at] ^ 0xC0);
        Load(flipped);
        Shown();
    }
}

TEST_F(Selection, IsCutWithAPictureThatShrinks) {
    view.Select(300, 200, 390, 290);
    view.Assign(TPXBitmap(350, 250, clWhite));
    // Of the columns 300 to 390 only those below 350 are left, and of the rows 200 to 290 those
    // below 250.
    EXPECT_EQ(view.CalcSelectionArea(pxuPixels), 50 * 50);
}

TEST_F(Selection, EndsWhenItsPictureIsTurnedAndComesBackWithThat) {
    const std::function<void(TPixolanProc&)> turns[] = {
        [](TPixolanProc& proc) { proc.Rotate(90); },
        [](TPixolanProc& proc) { proc.RotateAndCrop(2, pxrFast, -1, pxcaAngledPhoto); },
        [](TPixolanProc& proc) { proc.Flip(fdHorizontal); }};
    view.Proc().SetAutoUndo(true);
    // The second round repeats the turns with a further layer in the view, as undoing must bring
    // the selection back there too.
    for (const bool isAlone : {true, false}) {
        if (!isAlone)
            view.LayersAdd(pxsRectangle, TRect{5, 5, 20, 20}, clRed, 1, clRed);
        view.SetLayersCurrentEx(0, true, true, true);
        for (const auto& turn : turns) {
            view.Select(10, 10, 50, 30);
            turn(view.Proc());
            EXPECT_FALSE(view.Selected());
            view.Proc().Undo();
            EXPECT_EQ(view.SelectedRect(), (TPXRectangle{10, 10, 40, 20}));
        }
    }
}

TEST_F(Selection, OutlivesAZoomRectangleThatIsGivenUp) {
    view.Select(10, 10, 30, 30);
    view.SetMouseInteractGeneral({miSelectZoom});
    Press({100, 100});
    Move({200, 200});
    // The mouse mode changes while the button is still down, which gives the rectangle up. The
    // release that follows must neither zoom nor touch the selection, and no saved selection may
    // be left behind.
    view.SetMouseInteractGeneral({});
    Release({200, 200});
    EXPECT_EQ(view.SelectedRect(), (TPXRectangle{10, 10, 20, 20}));
    EXPECT_EQ(view.SavedSelectionsCount(), 0);
}

TEST_F(Selection, PictureThatIsPutIntoItShowsWhereAllWasTransparent) {
    // Nothing is selected yet, so the whole picture becomes transparent. Putting the tile in must
    // make the selected pixels opaque and leave those outside as they are.
    view.SetSelectedAreaAlpha(0);
    view.Select(10, 10, 30, 30);
    TPXBitmap tile(5, 5, clRed);
    view.ApplyBitmapToSelection(tile, false, false, true);
    EXPECT_EQ(view.PXBitmap()->Alpha(20, 20), 255);
    EXPECT_EQ(view.PXBitmap()->Alpha(40, 20), 0);
}

TEST_F(Selection, TakesAPictureInEveryFormat) {
    for (int format = px1g; format <= px32RGB; ++format) {
        TPXBitmap white(40, 40, clWhite), tile(5, 5, clBlack);
        white.SetPixelFormat(TPXPixelFormat(format));
        view.Assign(white);
        view.Select(10, 10, 30, 30);
        view.ApplyBitmapToSelection(tile, false, false, true);
        // The picture must take the tile in its own format instead of being converted to another
        // one.
        EXPECT_EQ(view.PXBitmap()->PixelFormat(), format);
        EXPECT_LT(view.PXBitmap()->Pixels(20, 20).g, 30) << format; // as black as CMYK can be
        EXPECT_GT(view.PXBitmap()->Pixels(5, 20).g, 250) << format;
    }
}
