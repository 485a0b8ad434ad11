// The point under the mouse must be the one that changes: on every layer, at every zoom, and while the view
// moves.
#include <set>

#include <QTemporaryDir>

#include "bitmap/mask/mask.h"
#include "foundation/geometry/geometry.h"
#include "io/pixolanio.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/model/layer_look.h"
#include "platform/files/streams.h"
#include "support/pictures.h"
#include "support/tool_driver.h"
#include "viewer/brushes/brush_tool.h"
#include "viewer/input/selection_mouse.h"
#include "viewer/layers/layer_turning.h"
#include "viewer/services/picture_files.h"
#include "viewer/tools/crop_tool.h"
#include "viewer/tools/fill_tool.h"
#include "viewer/tools/rotate_tool.h"

using namespace pixolan;

namespace {

// Adds ways to read back what a test has done. Layer 0 is the picture itself, so Layer() without
// an index means the first layer on top of it, where most tests here work.
class Points : public TDrivenTool {
protected:
    TPXLayer& Layer(int index = 1) { return view.GetLayer(index); }
    void AddPatch(TColor color, const TRect& place) {
        TPXBitmap patch(place.Width(), place.Height(), color);
        view.LayersAdd(patch, place.Left, place.Top);
    }
    // Turns position and size into edges. The right and bottom edges lie just beyond the last
    // selected pixel, so the result can be compared with Bounds.
    TRect Box() {
        const TPXRectangle box = view.SelectedRect();
        return Bounds(box.x, box.y, box.width, box.height);
    }
    // Returns the middle of everything red on the screen. Stronger reds count more.
    static TDPoint MiddleOfRed(const QImage& shown) {
        // At least one red pixel must be in the image, because the sums are divided by the total
        // weight at the end.
        double x = 0, y = 0, weight = 0;
        for (int row = 0; row < shown.height(); ++row)
            for (int column = 0; column < shown.width(); ++column) {
                const QColor color(shown.pixel(column, row));
                // White and grey weigh nothing, as 255 - 255 = 0, while a mixed pixel at an edge
                // such as (255, 128, 128) counts 127. That makes the middle finer than a whole
                // pixel.
                const double red = std::max(0, color.red() - std::max(color.green(), color.blue()));
                x += red * column;
                y += red * row;
                weight += red;
            }
        return {x / weight, y / weight};
    }
};

// One way to show the same layer. A width and height of 0 leave it at the size of its bitmap.
struct TPlacing {
    const char* Name;
    double Width, Height, Rotate;
    TFlipDir Flip;
};

}

// Marks a 3 x 3 block in the bitmap, looks for the red on the screen, clicks there and then checks
// in the bitmap that the tool hit the block. The way from bitmap to screen is measured from the
// drawing, so a mistake in the way back from screen to bitmap can't cancel itself out.
TEST_F(Points, EachToolWorksOnThePixelThatIsSeenUnderTheMouse) {
    constexpr TPlacing Placings[] = {
        {"as it is", 0, 0, 0, fdNone},          {"resized", 180, 80, 0, fdNone},
        {"a quarter turned", 0, 0, 90, fdNone}, {"turned", 0, 0, 30, fdNone},
        {"mirrored", 0, 0, 0, fdHorizontal},    {"all of it", 120, 80, 30, fdVertical}};
    // Far from the middle of the 60 x 40 bitmap, so a missing flip shows at once: mirrored, column
    // 40 would be column 19.
    constexpr TPoint Target{40, 12};
    view.Assign(TPXBitmap(400, 300, clWhite));
    // The picture is even and half transparent.
    TPXBitmap picture(60, 40, px24RGB);
    picture.Fill(double(clGray));
    picture.AlphaFill(180, false);
    view.LayersAdd(picture, 120, 100);
    // With a size of 1 the brush changes a single pixel, which can be told exactly.
    view.BrushTool().SetBrushSize(1);
    view.BrushTool().BrushColor = clBlue;
    view.FillTool().ColorFillValue = clBlue;
    for (const TPlacing& placing : Placings)
        for (const double zoom : {100.0, 250.0})
            for (const TPXMouseInteractItem tool : {miBrushTool, miColorFill, miColorPicker}) {
                SCOPED_TRACE(testing::Message() << placing.Name << " " << zoom << " " << tool);
                view.SetMouseInteractGeneral({});
                TPXLayer& layer = Layer();
                // Earlier rounds have painted on the layer, so it gets the plain grey again before
                // the block is marked.
                layer.Bitmap()->Assign(picture);
                layer.SetBounds(120, 100, placing.Width, placing.Height);
                layer.SetRotate(placing.Rotate);
                layer.SetFlip(placing.Flip);
                layer.Bitmap()->FillRect(Target.X - 1, Target.Y - 1, Target.X + 1, Target.Y + 1, clRed);
                // The block was painted straight into the bitmap, so a drawing of the layer kept
                // from before has to be dropped.
                layer.InvalidateCache();
                view.SetZoom(zoom);
                // Scrolls to the same spot of the picture at both zooms, (100, 60), which is (250,
                // 150) in screen pixels at 250 percent.
                view.SetViewXY(int(100 * zoom / 100), int(60 * zoom / 100));
                const TPoint mouse = MiddleOfRed(Shown()).ToPoint();
                const TPXBitmap before(*layer.Bitmap());
                view.SetMouseInteractGeneral({tool});
                view.Repaint();
                Click(mouse);
                if (tool == miColorPicker) {
                    EXPECT_EQ(view.BrushTool().BrushColor, clRed);
                    // Picking has changed the colour, so blue is put back for the tools that paint
                    // in the next rounds.
                    view.BrushTool().BrushColor = view.FillTool().ColorFillValue = clBlue;
                    continue;
                }
                // Starts inside out, so the first changed pixel sets all four sides. Right and
                // Bottom name the last changed pixel itself here.
                TRect changed{1000, 1000, -1, -1};
                int count = 0;
                for (int y = 0; y < 40; ++y)
                    for (int x = 0; x < 60; ++x) {
                        if (layer.Bitmap()->Pixels(x, y) == before.Pixels(x, y)) {
                            // A pixel that the tool didn't touch must also keep its alpha of 180.
                            EXPECT_EQ(layer.Bitmap()->Alpha(x, y), 180);
                            continue;
                        }
                        ++count;
                        changed = {std::min(changed.Left, x), std::min(changed.Top, y),
                                   std::max(changed.Right, x), std::max(changed.Bottom, y)};
                    }
                // The fill must colour the whole red block and stop at the grey. The brush changes
                // one pixel, which may lie one beside the target, since the middle of the red is
                // rounded to a whole screen pixel.
                if (tool == miColorFill)
                    EXPECT_EQ(changed, (TRect{Target.X - 1, Target.Y - 1, Target.X + 1, Target.Y + 1}));
                else
                    EXPECT_TRUE(count == 1 && std::abs(changed.Left - Target.X) <= 1 &&
                                std::abs(changed.Top - Target.Y) <= 1)
                        << count << " " << changed.Left << " " << changed.Top;
            }
}

// Compares the drawing with PixelAt, pixel by pixel and without tolerance. Red holds the column
// and green the row, and both fit into a byte because the layer measures 250 x 180.
TEST_F(Points, EachScreenPixelIsThatOfThePixelItShows) {
    // Every pixel has a colour of its own.
    TPXBitmap numbered(250, 180, px24RGB);
    for (int y = 0; y < numbered.Height(); ++y)
        for (int x = 0; x < numbered.Width(); ++x)
            numbered.Row<TRGB>(y)[x] = {0, uint8_t(y), uint8_t(x)};
    // All pixels of the layer have blue 0 and the ground is pure blue, so the blue value tells
    // which screen pixels belong to the layer.
    view.Assign(TPXBitmap(500, 400, clBlue));
    view.LayersAdd(numbered, 53, 47);
    for (const TFlipDir flip : {fdNone, fdHorizontal})
        for (const double zoom : {100.0, 110.0, 150.0, 250.0, 333.0, 800.0})
            for (const TPoint scrolled : {TPoint{0, 0}, {237, 171}}) {
                // The zooms include 110 and 333 percent, where a bitmap pixel covers a changing
                // number of screen pixels and a rounding that differs between drawing and hit test
                // would show.
                Layer().SetFlip(flip);
                view.SetZoom(zoom);
                view.SetViewXY(scrolled.X, scrolled.Y);
                view.Update();
                const QImage shown = Shown();
                int wrong = 0;
                for (int y = 0; y < shown.height(); y += 3)
                    for (int x = 0; x < shown.width(); ++x)
                        if (const QColor color(shown.pixel(x, y)); color.blue() == 0)
                            wrong += Layer().PixelAt({x, y}) != TPoint{color.red(), color.green()};
                EXPECT_EQ(wrong, 0) << flip << " " << zoom << " " << scrolled.X;
            }
}

TEST_F(Points, EachScreenPixelOfATurnedLayerIsThatOfThePixelItShows) {
    // Smooth colours tell the place even where turning has mixed pixels.
    TPXBitmap slopes(120, 80, px24RGB);
    // The last column is 119 and the last row 79, which gives 238 and 237, so neither slope runs
    // over a byte. Dividing by 2 and 3 below returns the place, also between two pixels.
    for (int y = 0; y < slopes.Height(); ++y)
        for (int x = 0; x < slopes.Width(); ++x)
            slopes.Row<TRGB>(y)[x] = {0, uint8_t(3 * y), uint8_t(2 * x)};
    // Fast drawing copies whole pixels, and sometimes a neighbour of the right one.
    view.LayersFastDrawing = pxfNormal;
    view.Assign(TPXBitmap(400, 300, clBlue));
    view.LayersAdd(slopes, 101, 83);
    for (const TSize size : {TSize{0, 0}, {60, 40}, {61, 43}})
        for (const TFlipDir flip : {fdNone, fdHorizontal})
            for (const double angle : {10.0, 45.0, 90.0, 300.0})
                for (const double zoom : {33.0, 70.0, 100.0, 150.0, 250.0}) {
                    // A size of 0 shows the bitmap at its own size. 60 x 40 halves it exactly,
                    // while 61 x 43 gives a scale that is no whole number.
                    Layer().SetBounds(101, 83, size.Width, size.Height);
                    Layer().SetRotate(angle);
                    Layer().SetFlip(flip);
                    view.SetZoom(zoom);
                    view.SetViewXY(int(zoom / 2), int(zoom / 2));
                    view.Update();
                    const QImage shown = Shown();
                    const double most = size.Width > 0 ? 2.1 : 0.9; // a reduced layer lacks every other pixel
                    int count = 0, wrong = 0;
                    for (int y = 1; y < shown.height() - 1; ++y)
                        for (int x = 1; x < shown.width() - 1; ++x) {
                            const QColor color(shown.pixel(x, y));
                            const double column = color.red() / 2.0, row = color.green() / 3.0;
                            // Leaves out the ground and a border of 4 pixels around the layer,
                            // where the colours are mixed with the ground and no longer tell a
                            // place.
                            if (color.blue() > 0 || column < 4 || row < 4 || column > 116 || row > 76)
                                continue;
                            const TPoint pixel = Layer().PixelAt({x, y});
                            ++count;
                            wrong += std::abs(pixel.X - column) > most || std::abs(pixel.Y - row) > most;
                        }
                    // Without this, a layer scrolled out of sight would pass with nothing
                    // compared.
                    EXPECT_GT(count, 100);
                    EXPECT_EQ(wrong, 0) << size.Width << " " << flip << " " << angle << " " << zoom;
                }
}

// The left edge of a layer turned by 45 or 135 degrees falls between two pixels. Its distance from
// PosX must be the same for all 80 positions, so the set holds one value. If the edge were rounded
// differently from place to place, the layer would jitter by a pixel while it is dragged.
TEST_F(Points, ATurnedLayerMovesAsFarAsItIsMoved) {
    AddPatch(clRed, Bounds(0, 0, 90, 70));
    for (const double angle : {45.0, 135.0}) {
        Layer().SetRotate(angle);
        std::set<int> distances;
        for (int x = 100; x < 180; ++x) {
            Layer().SetPosX(x);
            distances.insert(CoveredRect(Layer()).Left - x);
        }
        EXPECT_EQ(distances.size(), 1u) << angle;
    }
}

// Takes three figures through adding a point, dragging one, saving, removing one and undoing. They
// cover curves alone, lines with an arc and a hole, and an open line with a stroke.
TEST_F(Points, OnlyWhatIsDraggedChangesInAPathOfADrawing) {
    view.SetMouseInteractLayers({mlEditLayerPoints});
    view.LayersFastDrawing = pxfNormal;
    for (const char* figure :
         {"<circle cx='100' cy='100' r='50.3'/>",
          "<path d='M50.2 60.7L150 60A40 40 0 0 1 150 160H50z M70 80V100H90V80z'/>",
          "<path d='M50 60L150 60L100 160' fill='none' stroke='blue' stroke-width='6'/>"}) {
        SCOPED_TRACE(figure);
        TMemoryStream drawing(QByteArray("<svg width='300' height='200'>") + figure + "</svg>");
        ASSERT_EQ(view.LayersImport(drawing, ioSVG, false), 1);
        // Renders the layers without the grips that the view would draw over them, so that two
        // images differ only where the figure does.
        const auto shown = [&](TPixolanView& of) {
            const auto merged = of.MergedStack(clWhite);
            merged->Bitmap()->RemoveAlphaChannel(/*merge=*/true);
            TBitmap stack;
            merged->Bitmap()->AssignTo(stack);
            // The copy owns its pixels, as stack ends with this lambda.
            return stack.AsImage().copy();
        };
        // The layer is looked up at each use, so no reference to it is kept across an undo.
        const auto path = [&]() -> TPXPolylineLayer& { return dynamic_cast<TPXPolylineLayer&>(Layer()); };
        view.SetLayersSelectedList({1});
        view.SetLayerOptions({loAutoUndoChangesByUser});
        view.Repaint();
        const QImage before = shown(view);
        const int first = path().FirstPoint(), count = path().PointCount();

        // A new point lies on the line, so that the figure looks the same.
        const std::vector<TPoint> line = path().DrawnLineAfter(first + 1);
        // Clicks halfway between the two middle points of the drawn line, as far as possible from
        // the points at its ends. Near one of those the click would take hold of the existing
        // point instead of adding one.
        Click({(line[line.size() / 2 - 1].X + line[line.size() / 2].X) / 2,
               (line[line.size() / 2 - 1].Y + line[line.size() / 2].Y) / 2});
        EXPECT_GT(path().PointCount(), count);
        // Splitting a curve may shift its edge by a trace, so small differences in colour are
        // allowed here.
        EXPECT_LT(Difference(shown(view), before).Most, 32);
        view.Proc().Undo();
        view.Repaint();

        // The other side of the figure must not change, and a file must keep the whole figure.
        const TPoint corner = path().GetDrawnPoints(first);
        Drag({corner, {corner.X + 20, corner.Y - 30}});
        const QImage moved = shown(view);
        // Looks at the side away from the dragged corner: the columns left of 95 if the corner
        // lies right of 100, otherwise those from 175 on.
        const QRect untouched = corner.X > 100 ? QRect(0, 0, 95, 200) : QRect(175, 0, 125, 200);
        // First makes sure that the drag really changed the figure, or the comparison of the other
        // side would prove nothing.
        EXPECT_GT(Difference(moved, before).Most, 128);
        EXPECT_EQ(Difference(moved.copy(untouched), before.copy(untouched)).Most, 0);
        TPixolanView other;
        TMemoryStream file;
        view.IO().SaveToStream(file, ioSVG);
        // Saving leaves the stream at its end, and reading has to start at the front.
        file.SetPosition(0);
        ASSERT_GE(other.LayersImport(file, ioSVG, false), 1);
        EXPECT_LT(Difference(shown(other), moved).Most, 32);

        // A closed figure stays closed when its first point is removed.
        held = Qt::ControlModifier;
        // A click with Ctrl held removes the point under the mouse.
        Click(path().GetDrawnPoints(first));
        held = {};
        EXPECT_LT(path().PointCount(), count);
        // In a closed figure the last point has a successor, the first one. PointAfter gives a
        // negative number when the line ends there.
        EXPECT_EQ(path().PointAfter(path().PointCount() - 1) >= 0,
                  QByteArray(figure).contains('z') || QByteArray(figure).contains("circle"));
        // One undo brings the removed point back and the second one the dragged corner. Adding a
        // point was undone earlier, so the figure must now match the first image exactly.
        view.Proc().Undo();
        view.Proc().Undo();
        EXPECT_EQ(Difference(shown(view), before).Most, 0);
    }
}

// On a layer 8 pixels high the grips of opposite sides nearly touch. A drag from the middle must
// still move it, and only one near a corner may resize it. The same is then asked of a height of
// 1, and of selections.
TEST_F(Points, WhatIsThinIsMovedByItsMiddleAndNotResized) {
    AddPatch(clRed, Bounds(100, 100, 80, 8));
    view.SetMouseInteractLayers({mlMoveLayers, mlResizeLayers});
    view.SetLayersSelectedList({1});
    view.Repaint();
    Drag({{140, 104}, {150, 124}});
    EXPECT_EQ(Layer().LayerRect(), Bounds(110, 120, 80, 8));
    // From the lower right corner at (190, 128) both sides move by 10, so 80 x 8 becomes 90 x 18.
    Drag({{190, 128}, {200, 138}}); // moves the nearest corner
    EXPECT_EQ(Layer().LayerRect(), Bounds(110, 120, 90, 18));
    Layer().SetBounds(100, 100, 80, 1);
    view.Repaint();
    Drag({{140, 100}, {150, 120}});
    EXPECT_EQ(Layer().LayerRect(), Bounds(110, 120, 80, 1));

    // Takes the mouse away from the layers and chooses the picture, so that the next drags reach
    // the selection.
    view.SetMouseInteractLayers({});
    view.SetLayersCurrent(0);
    view.SetMouseInteractGeneral({miSelect});
    view.Select(100, 50, 180, 58);
    Drag({{140, 54}, {150, 74}});
    EXPECT_EQ(Box(), Bounds(110, 70, 80, 8));
    // The selection now ends at row 78. Grips reach a little beyond it, but not here, between two
    // of them.
    EXPECT_EQ(view.GetGripAt(125, 80), pxNone) << "beside it";
    view.Select(100, 50, 180, 51);
    Drag({{125, 50}, {135, 70}});
    EXPECT_EQ(Box(), Bounds(110, 70, 80, 1));
}

// Selecting on a turned layer sets it upright. A mere click selects nothing in these modes, so it
// must neither do that nor leave a step.
TEST_F(Points, AClickChangesNoLayer) {
    AddPatch(clRed, Bounds(100, 100, 120, 60));
    Layer().SetRotate(30);
    for (const TPXMouseInteractItem mode : {miSelect, miSelectCircle, miSelectLasso, miCropTool}) {
        view.SetMouseInteractGeneral({mode});
        view.Proc().ClearAllUndo();
        Click({160, 130});
        EXPECT_EQ(Layer().Rotate(), 30) << mode;
        EXPECT_EQ(view.Proc().UndoCount(), 0) << mode;
    }
    view.SetMouseInteractGeneral({miSelectMagicWand});
    // The layer reaches at most half its diagonal, about 67 pixels, from its middle at (160, 130),
    // so column 350 is well clear of it.
    Click({350, 20}); // beside the layer
    EXPECT_EQ(Layer().Rotate(), 30);
    EXPECT_EQ(view.Proc().UndoCount(), 0);
}

// Combines five ways to select with six ways to give the selection up. Selecting sets the layer
// upright for as long as the selection lasts. If nothing is done with it, the layer must return to
// 30 degrees with the same place and pixels, no undo step and no modified mark.
TEST_F(Points, ASelectionThatIsGivenUpLeavesATurnedLayerTurned) {
    AddPatch(0x806040, Bounds(100, 100, 120, 60));
    Layer().SetRotate(30);
    const TRect place = Layer().LayerRect();
    const TPXBitmap picture(*Layer().Bitmap());
    const std::vector<TPoint> around{{140, 110}, {180, 110}, {180, 140}, {140, 140}};
    const std::tuple<TPXMouseInteractItem, const char*, std::function<void()>> waysIn[] = {
        {miSelect, "rectangle",
         [&] {
             Drag({{140, 110}, {180, 140}});
         }},
        {miSelectCircle, "ellipse",
         [&] {
             // The ellipse is drawn from its middle outwards, unlike the rectangle.
             Drag({{160, 130}, {180, 140}});
         }},
        {miSelectLasso, "lasso", [&] { Drag(around); }},
        {miSelectPolygon, "polygon",
         [&] {
             for (const TPoint corner : around)
                 Click(corner);
             // The double click on the first corner closes the polygon.
             DoubleClick(around.front());
         }},
        {miSelectMagicWand, "wand", [&] {
             // The layer has one colour throughout, so the wand finds something to select wherever
             // it is clicked.
             Click({160, 130});
         }}};
    const std::pair<const char*, std::function<void()>> waysOut[] = {
        {"given up", [&] { TSelectionMouse::GiveUpSelection(view); }},
        {"another layer first",
         [&] {
             // The selection was made on layer 1. Giving it up while the picture is chosen must
             // still turn layer 1 back, and must not change the choice.
             view.SetLayersCurrent(0);
             TSelectionMouse::GiveUpSelection(view);
             EXPECT_EQ(view.LayersCurrent(), 0);
             view.SetLayersCurrent(1);
         }},
        {"another tool", [&] { view.SetMouseInteractGeneral({miBrushTool}); }},
        {"zoomed",
         [&] {
             // Zooming to the selection moves the view. Zoom and position are put back, as the
             // coordinates of the next rounds count on them.
             view.ZoomSelection(true);
             view.SetZoom(100);
             view.SetViewXY(0, 0);
         }},
        {"taken away again",
         [&] {
             view.SetMouseInteractGeneral({miSelect});
             held = Qt::ControlModifier;
             // With Ctrl the frame is taken away from the selection. It surrounds the whole of it,
             // so nothing stays selected.
             Drag({{1, 1}, {399, 299}});
             held = {};
         }},
        {"clicked", [&] {
             view.SetMouseInteractGeneral({miSelect});
             Click({390, 290});
         }}};
    for (const auto& [mode, figure, select] : waysIn)
        for (const auto& [way, leave] : waysOut) {
            SCOPED_TRACE(testing::Message() << figure << ", " << way);
            view.SetModified(false);
            view.SetMouseInteractGeneral({mode});
            select();
            EXPECT_TRUE(view.Selected());
            // Proves that the layer was really set upright in between. Otherwise the check for 30
            // degrees below would say nothing.
            EXPECT_EQ(Layer().Rotate(), 0);
            leave();
            EXPECT_FALSE(view.Selected());
            EXPECT_EQ(Layer().Rotate(), 30);
            EXPECT_EQ(view.Proc().UndoCount(), 0);
            EXPECT_FALSE(view.Modified());
            EXPECT_EQ(Layer().LayerRect(), place);
            EXPECT_TRUE(Layer().Bitmap()->Equals(picture));
        }
}

// The counterpart of the test before: once work has been done on the upright layer, turning it
// back would spoil the work. The layer then stays at 0 degrees, even if the step belonged to
// another layer or the pixels were painted without any step.
TEST_F(Points, WhatWasDoneWithASelectionOnATurnedLayerStaysWhenItIsGivenUp) {
    AddPatch(0x806040, Bounds(100, 100, 120, 60));
    const std::pair<const char*, std::function<void()>> works[] = {
        {"a step", [&] { view.Proc().Negative(); }},
        {"a step of another layer",
         [&] {
             view.SetLayersCurrent(0);
             view.Proc().Negative();
         }},
        {"no step", [&] {
             view.PXBitmap()->FillRect(30, 30, 50, 40, clLime);
             view.Update();
         }}};
    for (const auto& [name, work] : works) {
        SCOPED_TRACE(name);
        // The round before has left the layer upright for good, so it is turned anew.
        Layer().SetRotate(30);
        view.SetLayersCurrent(1);
        view.SetMouseInteractGeneral({miSelect});
        Drag({{140, 110}, {180, 140}});
        work();
        // Taken after the work and before the selection is given up. The two images are equal only
        // if giving up changes nothing that is seen.
        const QImage done = Shown();
        TSelectionMouse::GiveUpSelection(view);
        EXPECT_EQ(Shown(), done);
        EXPECT_EQ(Layer().Rotate(), 0);
    }
    // Undo turns the layer again and restores the earlier selection. Redo returns to the new one.
    Layer().SetRotate(30);
    view.SetLayersCurrent(1);
    Drag({{140, 110}, {180, 140}});
    view.Proc().Undo();
    EXPECT_EQ(Layer().Rotate(), 30);
    // The undo has already turned the layer back. Giving up what is selected now must not use up
    // the step that the redo needs.
    TSelectionMouse::GiveUpSelection(view);
    view.Proc().Redo();
    EXPECT_EQ(Layer().Rotate(), 0);
    EXPECT_TRUE(view.Selected());
}

// Saves while the layer is upright for a selection, then gives the selection up. In PNG and PSD
// the turn is not kept apart, so turning the layer back is no reason to save again. The last
// format does store it: the file says 0 degrees while the layer is at 30 again, and the picture
// has to count as modified.
TEST_F(Points, WhoHasSavedATurnedLayerWhileHeSelectedOnItIsNotAskedAgain) {
    const QTemporaryDir folder;
    AddPatch(clRed, Bounds(100, 100, 120, 60));
    view.SetMouseInteractGeneral({miSelect});
    for (const auto& [name, holdsTurns] :
         {std::pair("picture.png", false), {"layers.psd", false}, {"own.qzn", true}}) {
        Layer().SetRotate(30);
        view.SetLayersCurrent(1);
        Drag({{140, 110}, {180, 140}});
        // The file must be written in the upright state, or there would be nothing to tell apart.
        ASSERT_EQ(Layer().Rotate(), 0);
        ASSERT_TRUE(SavePicture(view, folder.filePath(name)));
        EXPECT_FALSE(view.Modified());
        TSelectionMouse::GiveUpSelection(view);
        EXPECT_EQ(Layer().Rotate(), 30);
        EXPECT_EQ(view.Modified(), holdsTurns) << name;
    }
}

// A selection is kept in the pixels of the chosen layer, so it is converted with each change of
// layer. These layers are reduced, turned and mirrored, and the place on the screen must come out
// the same each time.
TEST_F(Points, ASelectionStaysWhereItIsSeenWhenAnotherLayerIsChosen) {
    AddPatch(clRed, Bounds(100, 80, 200, 100));
    // The bitmap of 200 x 100 is shown at half size. The corner (120, 90) of the selection is
    // therefore (40, 20) in its pixels: (120 - 100) * 2 and (90 - 80) * 2.
    Layer().SetBounds(100, 80, 100, 50);
    AddPatch(clBlue, Bounds(50, 80, 200, 100));
    // Turned about its middle at (150, 130), the layer covers (100, 30) to (200, 230), so the
    // selection lies within it.
    Layer(2).SetRotate(90);
    AddPatch(clBlue, Bounds(100, 80, 200, 100));
    Layer(3).SetFlip(fdHorizontal);
    view.SetLayersCurrent(0);
    view.Select(120, 90, 160, 110);
    const TRect before = view.SelectionScreenBox();
    // Also goes straight from the mirrored layer to the turned one and on to the reduced one, not
    // just back to the picture each time.
    for (const int layer : {1, 0, 2, 0, 3, 2, 1, 0}) {
        view.SetLayersCurrent(layer);
        EXPECT_EQ(view.SelectionScreenBox(), before) << layer;
    }
}

// Starting a selection on the second layer gives up the one on the first, which has to turn back
// to 30 degrees at that moment. The third round returns to the first layer and shows that this
// works repeatedly.
TEST_F(Points, OnlyTheLayerOnWhichOneSelectsIsUpright) {
    AddPatch(clRed, Bounds(20, 20, 120, 60));
    AddPatch(clBlue, Bounds(220, 200, 120, 60));
    Layer(1).SetRotate(30);
    Layer(2).SetRotate(30);
    view.SetMouseInteractGeneral({miSelect});
    const std::vector<TPoint> frames[] = {{{60, 40}, {90, 60}}, {{260, 220}, {290, 240}}};
    for (const int layer : {1, 2, 1}) {
        view.SetLayersCurrent(layer);
        Drag(frames[layer - 1]);
        EXPECT_EQ(view.LayersCurrent(), layer);
        EXPECT_EQ(Layer(layer).Rotate(), 0);
        // The layers are 1 and 2, so 3 - layer is the other one.
        EXPECT_EQ(Layer(3 - layer).Rotate(), 30);
        // Setting the current layer upright is a step. That of the other layer has gone together
        // with its selection, so the count doesn't grow from round to round.
        EXPECT_EQ(view.Proc().UndoCount(), 1);
    }
}

// LayersFixRotations draws the turn into the bitmap and sets the angle to 0. The bitmap gets
// another size by that, so the position has to be worked out anew for the middle to stay.
TEST_F(Points, ALayerStaysWhereItIsSeenWhenItsTurnIsMadePermanent) {
    view.Assign(TPXBitmap(400, 300, clWhite));
    AddPatch(clRed, Bounds(100, 100, 160, 60));
    for (const double angle : {90.0, 30.0}) {
        Layer().SetRotate(angle);
        view.Update();
        const TDPoint before = MiddleOfRed(Shown());
        view.LayersFixRotations(1);
        view.Update();
        EXPECT_EQ(Layer().Rotate(), 0);
        const TDPoint after = MiddleOfRed(Shown());
        // Less than one pixel, as the middle of the new bitmap may fall between two pixels.
        EXPECT_NEAR(after.X, before.X, 0.6) << angle;
        EXPECT_NEAR(after.Y, before.Y, 0.6) << angle;
    }
}

// Bitmaps of one bit or with a palette can't hold the mixed colours at turned edges. The number of
// soft pixels on the screen must stay about the same, which it can only do if the bitmap gets more
// colours before it is turned.
TEST_F(Points, ATurnedDrawingOfFewColorsStaysSmoothWhenItsTurnIsMadePermanent) {
    const auto countSoft = [&] {
        const QImage shown = Shown();
        int soft = 0;
        for (int y = 0; y < shown.height(); ++y)
            for (int x = 0; x < shown.width(); ++x)
                soft += std::abs(qGray(shown.pixel(x, y)) - 128) < 100;
        return soft;
    };
    view.Assign(TPXBitmap(400, 300, clWhite));
    for (const TPXPixelFormat format : {px1g, px8p}) {
        TPXBitmap drawing(160, 60, clBlack);
        drawing.SetPixelFormat(format);
        view.LayersAdd(drawing, 100, 100);
        Layer().SetRotate(30);
        view.Update();
        const int before = countSoft();
        // The layer must have soft edges while it is merely shown turned. With none at all, the
        // comparison below would pass for jagged ones too.
        ASSERT_GT(before, 100);
        view.LayersFixRotations(1);
        view.Update();
        // Allows a fifth more or less, since drawing a turn and making it permanent need not mix
        // each edge pixel alike.
        EXPECT_NEAR(countSoft(), before, before / 5) << format;
        view.LayersRemove(1);
    }
}

// The part is selected in the pixels of the layer, so it is seen elsewhere after each flip or
// turn. The new layer shows the same pixels over the same spot, and the screen must not change at
// all. Quarter turns mix no pixels, so the images can be compared exactly.
TEST_F(Points, ALayerMadeFromAPartOfAnotherCoversThatPart) {
    view.Assign(TPXBitmap(400, 300, clWhite));
    view.LayersAdd(*Pattern(120, 60), 100, 100);
    for (const TFlipDir flip : {fdNone, fdHorizontal, fdVertical})
        for (const double angle : {0.0, 90.0, 180.0}) {
            Layer().SetRotate(angle);
            Layer().SetFlip(flip);
            view.SetLayersCurrent(1);
            view.Update();
            const QImage before = Shown();
            view.Select(20, 10, 80, 40);
            const int created = view.LayersCreateFromSelection();
            ASSERT_EQ(created, 2);
            view.Update();
            EXPECT_TRUE(Shown() == before) << flip << " " << angle;
            // Leaves the original as the only layer above the picture for the next combination.
            view.LayersRemove(created);
        }
}

// Selects the same screen rectangle with the mouse and by coordinates, inverts it and looks where
// the screen has changed. The layer is square, so a quarter turn leaves its outline in place, and
// a selection put in the wrong corner shows up only through its pixels.
TEST_F(Points, WhatIsSelectedOnATurnedLayerIsWhatTheOutlineShows) {
    view.Assign(TPXBitmap(400, 300, clWhite));
    AddPatch(0x806040, Bounds(150, 50, 200, 200));
    for (const TFlipDir flip : {fdNone, fdHorizontal})
        for (const bool byMouse : {false, true}) {
            Layer().SetRotate(90);
            Layer().SetFlip(flip);
            view.Repaint();
            view.SetMouseInteractGeneral({miSelect});
            if (byMouse) {
                Drag({{160, 60}, {240, 140}});
            } else {
                // The coordinates are now those of the window. The base is set back at once, so
                // the other calls of the test keep counting in pixels of the bitmap.
                view.SelectionBase = pxsbClientArea;
                view.Select(160, 60, 240, 140);
                view.SelectionBase = pxsbBitmap;
            }
            const QImage before = Shown();
            view.Proc().Negative();
            const QImage after = Shown();
            // Right and Bottom go one beyond the last changed pixel here, to match the edges of
            // the selected rectangle.
            TRect changed{1000, 1000, 0, 0};
            for (int y = 0; y < 300; ++y)
                for (int x = 0; x < 400; ++x)
                    if (before.pixel(x, y) != after.pixel(x, y))
                        changed = {std::min(changed.Left, x), std::min(changed.Top, y),
                                   std::max(changed.Right, x + 1), std::max(changed.Bottom, y + 1)};
            EXPECT_EQ(changed, (TRect{160, 60, 240, 140})) << flip << byMouse;
            view.Deselect();
        }
}

// Everything outside the selection is covered with opaque black, so the pixels that stay bright
// are the selected ones as the outline places them.
TEST_F(Points, ASelectionIsMarkedWhereItsPixelsAreSeen) {
    view.Assign(TPXBitmap(400, 300, clWhite));
    AddPatch(clWhite, Bounds(100, 100, 200, 100));
    view.Select(0, 0, 60, 30);
    view.SetSelectionOptions({pxsoMarkOuter});
    view.SetSelectionMarkOuterStyle(255, clBlack, false);
    Layer().SetFlip(fdHorizontal);
    for (const auto& [angle, seen] :
         {std::pair{0, TRect{240, 100, 300, 130}}, {90, TRect{220, 190, 250, 250}}}) {
        // The layer covers columns 100 to 300. Mirrored, columns 0 to 60 are seen at 240 to 300.
        // Relative to the middle at (200, 150) that is 40 to 100 across and -50 to -20 down. The
        // angle of a mirrored layer counts the other way round, so 90 degrees take it clockwise to
        // 20 to 50 across and 40 to 100 down, which is (220, 190) to (250, 250).
        Layer().SetRotate(angle);
        view.Update();
        const QImage shown = Shown();
        TRect bright{1000, 1000, 0, 0};
        for (int y = 0; y < 300; ++y)
            for (int x = 0; x < 400; ++x)
                if (QColor(shown.pixel(x, y)).green() > 200)
                    bright = {std::min(bright.Left, x), std::min(bright.Top, y),
                              std::max(bright.Right, x + 1), std::max(bright.Bottom, y + 1)};
        EXPECT_EQ(bright, seen) << angle;
    }
}

// Drags the middle of each side of a rectangle, an ellipse and a heart in both directions, with
// and without scrolling before the end. The dragged side must arrive where the mouse is, and the
// other three must not move by a single pixel.
TEST_F(Points, AGripOfTheSelectionStaysUnderTheMouseAndTheOtherSideWhereItWas) {
    view.Assign(TPXBitmap(1000, 800, clWhite));
    const std::function<void()> figures[] = {[&] {
                                                 view.SetMouseInteractGeneral({miSelect});
                                                 Drag({{150, 100}, {250, 200}});
                                             },
                                             [&] {
                                                 view.SetMouseInteractGeneral({miSelectCircle});
                                                 Drag({{200, 150}, {251, 200}});
                                             },
                                             [&] {
                                                 view.SelectionShape = pxsHeart;
                                                 view.SetMouseInteractGeneral({miSelect});
                                                 Drag({{150, 100}, {250, 200}});
                                             }};
    for (const auto& select : figures)
        for (const int side : {0, 1, 2, 3}) // left, top, right, bottom
            for (const int way : {-40, 40})
                for (const bool scrolls : {false, true}) {
                    SCOPED_TRACE(testing::Message()
                                 << &select - figures << " " << side << " " << way << " " << scrolls);
                    // The heart would otherwise stay the shape for the figures that follow.
                    view.SelectionShape = pxsRectangle;
                    view.SetViewXY(0, 0);
                    view.Deselect();
                    select();
                    const TRect before = Box();
                    const TPoint middle{(before.Left + before.Right) / 2, (before.Top + before.Bottom) / 2};
                    // The left and right sides move across, the others up and down. As a number,
                    // across is 1 or 0 and so switches one direction of the movement off.
                    const bool across = side % 2 == 0;
                    const TPoint from{side == 0   ? before.Left
                                      : side == 2 ? before.Right
                                                  : middle.X,
                                      side == 1   ? before.Top
                                      : side == 3 ? before.Bottom
                                                  : middle.Y};
                    Press(from);
                    // Moves in 20 steps of 2 pixels. An ellipse or heart that were rounded at each
                    // step would drift away from the mouse here.
                    for (int step = 1; step <= 20; ++step)
                        Move({from.X + across * way * step / 20, from.Y + !across * way * step / 20});
                    TPoint to{from.X + across * way, from.Y + !across * way};
                    if (scrolls) {
                        view.SetViewXY(30, 20);
                        // The view has scrolled by (30, 20), so the mouse has to be that much
                        // further left and up to stay over the same pixel of the picture.
                        to = {to.X - 30, to.Y - 20};
                        Move(to);
                    }
                    Release(to);
                    // The conditional expression below names one side of this rectangle, and that
                    // side alone is shifted by way.
                    TRect expected = before;
                    (side == 0   ? expected.Left
                     : side == 1 ? expected.Top
                     : side == 2 ? expected.Right
                                 : expected.Bottom) += way;
                    const TRect after = Box();
                    // The tolerance is a comparison: it counts as 1 for the dragged side and as 0
                    // for one that must stay exactly.
                    EXPECT_NEAR(after.Left, expected.Left, side == 0);
                    EXPECT_NEAR(after.Top, expected.Top, side == 1);
                    EXPECT_NEAR(after.Right, expected.Right, side == 2);
                    EXPECT_NEAR(after.Bottom, expected.Bottom, side == 3);
                }
}

// The last argument makes MoveSelection change the size instead of the place. The ellipse must
// grow by exactly one column on the right, without being rounded to another size.
TEST_F(Points, AKeyWidensAnEllipse) {
    view.SetMouseInteractGeneral({miSelectCircle});
    Drag({{200, 150}, {251, 200}});
    const TRect before = Box();
    view.MoveSelection(1, 0, true);
    EXPECT_EQ(Box(), (TRect{before.Left, before.Top, before.Right + 1, before.Bottom}));
}

// Draws to all four sides of the starting point. The point where the drag began must remain a
// corner of the selection, so a corrected height has to be taken off at the side of the mouse.
TEST_F(Points, ARatioIsKeptOnTheSideOfTheMouse) {
    view.SetMouseInteractGeneral({miSelect});
    for (const double ratio : {2.0, -1.0})
        for (const TPoint way : {TPoint{-1, -1}, {1, -1}, {-1, 1}, {1, 1}}) {
            view.Deselect();
            view.SetSelectionLockAspectRatio(ratio);
            held = ratio < 0 ? Qt::AltModifier : Qt::NoModifier;
            Drag({{200, 150}, {200 + 100 * way.X, 150 + 90 * way.Y}});
            held = {};
            // The drag is 100 wide and 90 high. A ratio of 2 gives a height of 50. With -1 no
            // ratio is locked, and Alt makes a square of 100.
            const int height = ratio < 0 ? 100 : 50;
            EXPECT_EQ(Box(), Bounds(way.X < 0 ? 100 : 200, way.Y < 0 ? 150 - height : 150, 100, height))
                << way.X << way.Y;
        }

    // The proportions are those on the screen, as the pixels of a fax are higher than wide.
    view.SetDPI(200, 100);
    for (const double ratio : {2.0, -1.0}) {
        view.Deselect();
        view.SetSelectionLockAspectRatio(ratio);
        held = ratio < 0 ? Qt::AltModifier : Qt::NoModifier;
        Drag({{200, 100}, {300, 180}});
        held = {};
        // At 200 x 100 dpi a row is two screen pixels high, so row 100 on the screen is row 50 of
        // the picture. A square of 100 screen pixels has 50 rows, and at a ratio of 2 it has 25.
        EXPECT_EQ(Box(), Bounds(200, 50, 100, ratio < 0 ? 50 : 25));
    }
    view.SetSelectionLockAspectRatio(2);
    Drag({{300, 150}, {340, 152}});
    // The ratio of 2 on the screen and rows of double height make the width four times the height
    // in pixels of the picture. A width of 40 then means 10 rows, although the mouse went down by
    // just 2.
    EXPECT_NEAR(Box().Height(), Box().Width() / 4, 1);
    view.SetSelectionLockAspectRatio(-1);
}

// Scrolls or zooms the view between press and release, for a new selection, a moved selection, a
// moved layer and the scrolling hand. Distances have to be measured in the picture and not on the
// screen, or the thing being dragged would jump.
TEST_F(Points, ADragBeginsAtItsPixelHoweverTheViewMoves) {
    view.Assign(*Pattern(1000, 800));
    view.SetMouseInteractGeneral({miSelect});
    Press({100, 100});
    Move({120, 120});
    view.SetViewXY(0, 150);
    Move({200, 100});
    Release({200, 100});
    // The mouse ends at row 100 of a view that is scrolled by 150, which is row 250 of the
    // picture.
    EXPECT_EQ(Box(), (TRect{100, 100, 200, 250}));

    Press({150, 50}); // moves the selection
    view.SetViewXY(0, 0);
    Move({150, 210});
    Release({150, 210});
    // The press at 50 was row 200 while the view was scrolled, and the mouse ends at row 210. The
    // selection moves down by 10.
    EXPECT_EQ(Box(), (TRect{100, 110, 200, 260}));
    view.Deselect();

    AddPatch(clRed, Bounds(100, 100, 50, 50));
    view.SetMouseInteractGeneral({});
    view.SetMouseInteractLayers({mlMoveLayers});
    view.Repaint();
    Press({120, 120});
    Move({125, 120});
    view.SetViewXY(30, 40);
    Move({125, 120});
    Release({125, 120});
    // The mouse itself went 5 to the right, and the view scrolled by (30, 40) below it. The layer
    // has to follow by 35 and 40.
    EXPECT_EQ(Layer().LayerRect(), Bounds(135, 140, 50, 50));

    view.SetMouseInteractLayers({});
    view.SetMouseInteractGeneral({miScroll});
    view.SetViewXY(100, 100);
    Press({200, 150});
    Move({180, 150});
    view.ZoomAt(180, 150, 300, false);
    // Remembers where the zoom has put the view. The next movement must scroll by one pixel from
    // there, and not from the place where the hand took hold.
    const TPoint zoomed{view.ViewX(), view.ViewY()};
    Move({179, 150});
    EXPECT_EQ(view.ViewX(), zoomed.X + 1);
    EXPECT_EQ(view.ViewY(), zoomed.Y);
    Release({179, 150});
}

// The press inside or beside the selection begins to edit it before the double click zooms the
// view. That editing must not still be going on after the release.
TEST_F(Points, ADoubleClickThatZoomsEndsTheDragOfTheSelection) {
    view.SetMouseInteractGeneral({miSelect, miDblClickZoom});
    view.Select(100, 100, 200, 200);
    for (const TPoint at : {TPoint{150, 150}, {250, 220}}) {
        Click(at);
        Press(at);
        PressAgain(at);
        Release(at);
        EXPECT_FALSE(view.IsEditingSelection());
    }
}

// Both layers together span columns 50 to 350. Pulling the corner to 380 widens the 300 to 330, so
// each layer grows by a tenth: 120 becomes 132, and the left edge stays at 50.
TEST_F(Points, TheGripOfAGroupStaysUnderTheMouse) {
    AddPatch(clRed, Bounds(50, 100, 120, 60));
    AddPatch(clLime, Bounds(230, 100, 120, 60));
    view.SetMouseInteractLayers({mlMoveLayers, mlResizeLayers});
    view.SetLayersSelectedList({1, 2});
    view.Repaint();
    Press({350, 160});
    // Goes there in several steps. Each size has to be worked out from the start of the drag,
    // since factors applied one after the other would add up their rounding.
    for (const int x : {355, 365, 380})
        Move({x, 160});
    Release({380, 160});
    EXPECT_NEAR(Layer(2).PosX() + Layer(2).Width(), 380, 1);
    EXPECT_EQ(Layer(1).PosX(), 50);
    EXPECT_NEAR(Layer(1).Width(), 132, 1);
}

// The group is resized as it is seen on the screen, while the grip belongs to a layer whose own
// sides are turned. Its lower side on the screen is a left or right side in its own terms.
TEST_F(Points, TheGripOfATurnedPictureResizesItsGroupTheWayTheMouseGoes) {
    AddPatch(clRed, Bounds(100, 100, 80, 40));
    AddPatch(clLime, Bounds(200, 80, 40, 40));
    Layer(1).SetRotate(90); // covers 120, 80 to 160, 160 on the screen
    view.SetMouseInteractLayers({mlMoveLayers, mlResizeLayers});
    view.SetLayersSelectedList({1, 2});
    view.Repaint();
    // Ends 80 pixels lower, which doubles the visible height of the group from 80 to 160. The
    // detour past the upper left must leave no trace.
    Drag({{140, 160}, {30, 90}, {140, 240}});
    EXPECT_EQ(CoveredRect(Layer(1)), Bounds(120, 80, 40, 160));
    EXPECT_EQ(Layer(2).LayerRect(), Bounds(200, 80, 40, 80));

    Layer(1).SetRotate(30); // the former middle of a side now lies near a corner of the visible box
    view.Repaint();
    const TRect before = Layer(2).LayerRect();
    // The list of grips begins with the top left one, so the number of a grip less pxTopLeft is
    // its index.
    const TRect grip = view.GetLayerGripRects(1)[pxRightSide - pxTopLeft];
    const TPoint beside{grip.Left + 1, grip.Top + 1};
    // Returns to the starting point. The size must be the old one again, whichever corner or side
    // of the visible box the grip has come to act on.
    Drag({beside, {300, 250}, beside});
    EXPECT_EQ(Layer(2).LayerRect(), before);
}

// The mouse goes far beyond what the layer may do and then returns to where it took hold. The
// layer must be back in its old place, so the distance that the limit swallowed mustn't be lost.
TEST_F(Points, WhatIsHeldComesBackToTheMouseAfterALimit) {
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loPreventOutOfBounds});
    AddPatch(clRed, Bounds(100, 100, 120, 60));
    view.SetMouseInteractLayers({mlMoveLayers, mlResizeLayers});
    view.SetLayersSelectedList({1});
    for (const double angle : {0.0, 90.0}) {
        Layer().SetRotate(angle);
        view.Repaint();
        const TRect before = Layer().LayerRect();
        // Drags a side past the opposite one, then the whole layer past the edge of the picture.
        const TPoint side = angle == 0 ? TPoint{220, 130} : TPoint{160, 70};
        // Upright, the right side at 220 is pulled to 20, past the left side at 100. Turned by 90
        // degrees, the layer covers (130, 70) to (190, 190), and its upper side is pulled to 280,
        // past the lower one.
        Drag({side, {angle == 0 ? 20 : 160, angle == 0 ? 130 : 280}, side});
        EXPECT_EQ(Layer().LayerRect(), before) << angle;
        Drag({{150, 120}, {5, 5}, {150, 120}});
        EXPECT_EQ(Layer().LayerRect(), before) << angle;
    }
}

// Also when several columns or rows of the picture share a pixel of the screen.
TEST_F(Points, ALayerGetsItsOldSizeWhenItsGripComesBack) {
    view.SetMouseInteractLayers({mlMoveLayers, mlResizeLayers});
    // Odd and even sizes, as halves are rounded differently. The two places touch opposite corners
    // of the picture, where a side can lie right at the edge.
    for (const TSize size : {TSize{1601, 1001}, {1600, 1000}}) {
        view.LayersClear(true);
        view.Assign(*Pattern(size.Width, size.Height));
        const TRect places[] = {{0, 0, 700, 500},
                                {size.Width - 701, size.Height - 500, size.Width, size.Height}};
        for (const TRect& place : places) {
            AddPatch(clRed, place);
            // At 23 percent more than four columns share one screen pixel, so the place of the
            // mouse alone can't tell the old edge. It has to be reckoned from where the drag
            // began.
            for (const double zoom : {23.0, 37.5, 44.4, 100.0, 133.0})
                for (int grip = pxTopLeft; grip <= pxBottomSide; ++grip) {
                    // The patch added last lies on top and therefore has the highest index.
                    view.SetLayersSelectedList({view.LayersCount() - 1});
                    view.SetZoom(zoom);
                    view.Repaint();
                    const TRect rect = view.GetLayerGripRects(view.LayersCurrent())[size_t(grip - pxTopLeft)];
                    // The middle of the grip. This point hides the modifier keys that are also
                    // called held.
                    const TPoint held{(rect.Left + rect.Right) / 2, (rect.Top + rect.Bottom) / 2};
                    // A grip outside the window can't be caught with the mouse and is skipped.
                    if (!PointInRectIncl(held.X, held.Y,
                                         {0, 0, view.ClientWidth() - 1, view.ClientHeight() - 1}))
                        continue;
                    // Enlarges and reduces the layer on the way, then returns to the exact
                    // starting point.
                    Drag({held, {held.X - 30, held.Y + 20}, {held.X + 10, held.Y - 30}, held});
                    EXPECT_EQ(view.CurrentLayer()->LayerRect(), place) << zoom << " % grip " << grip;
                }
        }
    }
}

// The view scrolls after the turn has begun. The angle must be measured about the middle of the
// layer as it lies now, and not about where it was at the press.
TEST_F(Points, ALayerIsTurnedAboutItsMiddleWhileTheViewScrolls) {
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loShowRotationGrip});
    AddPatch(clRed, Bounds(150, 100, 60, 40));
    view.SetMouseInteractLayers({mlRotateLayers});
    view.SetLayersSelectedList({1});
    view.SetZoom(200);
    view.SetViewXY(200, 100);
    view.Repaint();
    const TRect grip = view.GetLayerGripRects(1)[pxRotate - pxTopLeft];
    const TPoint from{(grip.Left + grip.Right) / 2, (grip.Top + grip.Bottom) / 2};
    Press(from);
    Move({from.X + 3, from.Y});
    view.SetViewXY(240, 160);
    // The layer's middle is (180, 120) in the picture. The point lies 90 screen pixels to the
    // right of it, reckoned after the scrolling.
    const TPoint level{view.XBmp2Scr(180) + 90, view.YBmp2Scr(120)};
    Move(level);
    Release(level);
    // From below the middle to its right is a quarter turn. The remainder makes 90, 270 and -90
    // equal, so the check doesn't depend on how the angle is written.
    EXPECT_NEAR(std::abs(std::remainder(Layer().Rotate(), 180)), 90, 1);
}

// Takes a picture, a shape and a text, as each kind may turn in its own way. The angle of a
// mirrored layer counts the other way round, so the same movement of the mouse must give an angle
// of the opposite sign.
TEST_F(Points, AMirroredLayerTurnsWithTheMouse) {
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loShowRotationGrip});
    AddPatch(clRed, Bounds(150, 100, 80, 40));
    view.LayersAdd(pxsRectangle, Bounds(150, 200, 80, 40), clNone, 0, clRed);
    view.LayersAdd(pxlkText, 150, 30, 80, 40);
    view.SetMouseInteractLayers({mlRotateLayers});
    for (const int layer : {1, 2, 3})
        for (const TFlipDir flip : {fdNone, fdHorizontal}) {
            // Each layer is turned twice, so the angle from the first time is cleared before the
            // flip is set.
            Layer(layer).SetRotate(0);
            Layer(layer).SetFlip(flip);
            view.SetLayersSelectedList({layer});
            view.Repaint();
            const TRect grip = view.GetLayerGripRects(layer)[pxRotate - pxTopLeft];
            const TPoint from{(grip.Left + grip.Right) / 2, (grip.Top + grip.Bottom) / 2};
            // The grip is below the layer, so the layer's right side rises.
            Drag({from, {from.X + 20, from.Y - 5}});
            EXPECT_GT(Layer(layer).Rotate() * (flip == fdNone ? 1 : -1), 5) << layer << flip;
        }
}

// The path may have been turned into this position with the mouse.
TEST_F(Points, APathThatLiesLevelIsTurnedWithTheMouse) {
    view.LayersAdd(std::vector<TPoint>{{150, 100}, {230, 100}}, false, clNavy, 3, clNone);
    view.SetMouseInteractLayers({mlRotateLayers});
    view.SetLayersSelectedList({1});
    view.Repaint();
    const TRect grip = view.GetLayerGripRects(1)[pxRotate - pxTopLeft];
    const TPoint from{(grip.Left + grip.Right) / 2, (grip.Top + grip.Bottom) / 2};
    // The middle of the path is (190, 100), and the mouse goes from below it to a point level with
    // it. That is a quarter turn, after which the line of 80 pixels stands upright. It has no
    // height at the start, which must not keep it from being turned.
    Drag({from, {view.XBmp2Scr(190) + 60, view.YBmp2Scr(100)}});
    EXPECT_LT(Layer().Width(), 10);
    EXPECT_GT(Layer().Height(), 75);
}

// A picture and a polygon turn differently inside, the one by its angle and the other by its
// points. As a group they must keep their distance and the middle between them.
TEST_F(Points, AGroupTurnsAsOne) {
    AddPatch(clRed, Bounds(100, 100, 60, 40));
    view.LayersAdd(std::vector<TPoint>{{200, 180}, {260, 180}, {200, 200}}, true, clNone, 0, clNavy);
    view.SetMouseInteractLayers({mlRotateLayers});
    view.SetLayersSelectedList({1, 2});
    view.LayersGroup(true);
    // Expects the given way from the middle of layer 1 to that of layer 2. At the start the
    // middles are (130, 120) and (230, 190), so the way is (100, 70), and their columns add up to
    // 360.
    const auto expectWay = [&](double x, double y) {
        const auto middle = [&](int i) {
            return TDPoint(Layer(i).PosXD() + Layer(i).WidthD() / 2,
                           Layer(i).PosYD() + Layer(i).HeightD() / 2);
        };
        EXPECT_NEAR(middle(2).X - middle(1).X, x, 3);
        EXPECT_NEAR(middle(2).Y - middle(1).Y, y, 3);
        EXPECT_NEAR(middle(1).X + middle(2).X, 360, 4);
    };
    view.LayersRotateAll(90, true, false);
    // A quarter turn to the left takes a way (x, y) to (y, -x), so (100, 70) becomes (70, -100).
    expectWay(70, -100);
    view.LayersRotateAll(-90, true, false);
    expectWay(100, 70);

    view.Repaint();
    const TRect grip = view.GetLayerGripRects(1)[pxRotate - pxTopLeft];
    // The middle used for the mouse, (180, 155), lies halfway between the middles of the two
    // layers.
    const TPoint from{(grip.Left + grip.Right) / 2, (grip.Top + grip.Bottom) / 2},
        middle{view.XBmp2Scr(180), view.YBmp2Scr(155)};
    // Puts the mouse a quarter turn to the left about that middle: a grip 80 pixels below it would
    // go to 80 pixels right of it. The result must be that of LayersRotateAll above.
    Drag({from, {middle.X + from.Y - middle.Y, middle.Y - from.X + middle.X}});
    expectWay(70, -100);
}

// The first layer is mirrored and has its centre of turning at its left edge, the second turns
// about its middle, and the third consists of points. Turned as a group, all of them must still go
// about one common centre.
TEST_F(Points, WhatBelongsTogetherTurnsAsOneWhateverItTurnsAbout) {
    AddPatch(clRed, Bounds(100, 100, 60, 40));
    Layer().SetFlip(fdHorizontal);
    Layer().SetRotateCenterX(0);
    AddPatch(clBlue, Bounds(200, 180, 60, 40));
    auto& angle = static_cast<TPXAngleLayer&>(Layer(view.LayersAdd(pxlkAngle)));
    angle.SetPoints(std::vector<TPoint>{{100, 200}, {150, 150}, {200, 190}}, pxpbBitmap);
    const auto expectWay = [&](int x, int y) {
        EXPECT_NEAR(CoveredRect(Layer(2)).Left - CoveredRect(Layer()).Left, x, 1);
        EXPECT_NEAR(CoveredRect(Layer(2)).Top - CoveredRect(Layer()).Top, y, 1);
    };
    view.SetLayersSelectedList({1, 2, 3});
    view.LayersGroup(true);
    view.LayersRotateAll(90, true, false);
    // Before the turn, layer 1 covers (100, 100) to (160, 140) and layer 2 covers (200, 180) to
    // (260, 220). To the left, rows become columns, so the left edges are 180 - 100 = 80 apart.
    // The right edges decide about the top, and 160 - 260 = -100.
    expectWay(80, -100);
    const TRect second = CoveredRect(Layer(2));
    // The vertex at (150, 150) becomes (150, -150), apart from a shift common to all layers. The
    // second layer starts at (180, -260), so the vertex is 30 to the left of it and 110 below its
    // top.
    EXPECT_NEAR(angle.LeadingPoints()[1].X - second.Left, -30, 1);
    EXPECT_NEAR(angle.LeadingPoints()[1].Y - second.Top, 110, 1);

    view.LayersUngroup(true);
    // Layers that aren't grouped would turn for themselves. A mask must go on turning with the
    // layer to which it belongs, and the turn back restores the distances of 100 and 80.
    Layer(2).SetIsMask(true);
    view.LayersRotateAll(-90, true, false);
    expectWay(100, 80);
}

// The angles add up to 0. Places rounded to whole pixels after each turn would miss the start, so
// the exact comparison needs positions that keep their fractions.
TEST_F(Points, ADrawingThatIsTurnedThereAndBackIsWhereItWas) {
    TMemoryStream drawing(QByteArray("<svg width='400' height='300'><path d='M50 200H150L50 100z'/>"
                                     "<path d='M250 280h100L300 150z'/></svg>"));
    ASSERT_GT(view.LayersImport(drawing, ioSVG, false), 0);
    // The picture and one layer for each of the two paths.
    ASSERT_EQ(view.LayersCount(), 3);
    auto& text = static_cast<TPXTextLayer&>(Layer(view.LayersAdd(pxlkText, 150, 20, 200, 60)));
    text.SetText("i"); // a letter in a corner of its box
    const TRect first = Layer().LayerRect(), second = Layer(2).LayerRect(), third = text.LayerRect();
    view.LayersSelectAll(true);
    view.LayersGroup(true);
    for (const double degrees : {30.0, 45.0, -45.0, -30.0})
        view.LayersRotateAll(degrees, true, false);
    EXPECT_EQ(Layer().LayerRect(), first);
    EXPECT_EQ(Layer(2).LayerRect(), second);
    EXPECT_EQ(text.LayerRect(), third);

    // A file doesn't store that a path has been turned.
    view.LayersRotateAll(60, true, false);
    TMemoryStream file;
    view.LayersSaveToStream(file, -1, false, false, false, false, {});
    // The stream is rewound, as loading reads from its current position.
    file.SetPosition(0);
    ASSERT_TRUE(view.LayersLoadFromStream(file, false));
    view.LayersSelectAll(true);
    view.LayersRotateAll(-60, true, false);
    // The loaded layers don't know their earlier angle, so the middle of the group is found from
    // their boxes. A difference of 2 pixels is allowed for that.
    EXPECT_NEAR(Layer().PosXD(), first.Left, 2);
    EXPECT_NEAR(Layer().PosYD(), first.Top, 2);
}

// The second line of the text begins 30 below the first. With each quarter turn of the picture to
// the left, the way between them must turn along: to the right, up, to the left and down again.
TEST_F(Points, TheLinesOfADrawingStayBelowEachOtherWhenItIsTurned) {
    TMemoryStream drawing(QByteArray("<svg width='400' height='300' font-size='20'><text x='50' y='100'>"
                                     "A word<tspan x='50' dy='30'>A word</tspan></text></svg>"));
    ASSERT_GT(view.LayersImport(drawing, ioSVG, false), 0);
    ASSERT_EQ(view.LayersCount(), 3);
    // The picture is chosen, so Rotate turns it together with the text on it.
    view.SetLayersCurrent(0);
    for (const TDPoint& way : {TDPoint(30, 0), TDPoint(0, -30), TDPoint(-30, 0), TDPoint(0, 30)}) {
        view.Proc().Rotate(90);
        const TDPoint first = MiddleOfBox(Layer()), second = MiddleOfBox(Layer(2));
        EXPECT_NEAR(second.X - first.X, way.X, 1);
        EXPECT_NEAR(second.Y - first.Y, way.Y, 1);
    }
}

// The bitmap of 200 x 100 is shown one and a half times as large. A quarter turn must swap the
// shown width and height and not fall back to the size of the bitmap, both through a single call
// and through the tool.
TEST_F(Points, ATurnedLayerKeepsItsScaleAndItsMiddle) {
    view.LayersAdd(*Pattern(200, 100), 40, 80, 300, 150);
    const TRect before = Layer().LayerRect();
    const std::function<void()> turns[] = {[&] { view.Proc().Rotate(90); },
                                           [&] {
                                               view.SetMouseInteractGeneral({miRotateTool});
                                               // The turn by 45 degrees comes first, to show that
                                               // the 90 that follow are counted from the original
                                               // and not from the slanted picture.
                                               view.RotateTool().SetRotation(45);
                                               view.RotateTool().SetRotation(90);
                                               view.SetMouseInteractGeneral({});
                                           }};
    for (const auto& turn : turns) {
        view.Proc().ClearAllUndo();
        turn();
        // The middle stays at 40 + 150 = 190 and 80 + 75 = 155. With 150 x 300 the corner is then
        // (190 - 75, 155 - 150), which is (115, 5).
        EXPECT_EQ(Layer().LayerRect(), Bounds(115, 5, 150, 300)) << &turn - turns;
        EXPECT_EQ(view.Proc().UndoCount(), 1);
        view.Proc().Undo();
        EXPECT_EQ(Layer().LayerRect(), before);
        EXPECT_EQ(Layer().Bitmap()->Width(), 200);
    }
}

// The layer was added by a program. A layer that the user adds would make the pixels square.
TEST_F(Points, ALayerOnAFaxStaysOnItsSpotWhileItTurns) {
    // Rows are now twice as high as columns are wide. A picture can't be turned like that without
    // making its pixels square first, which doubles the number of rows.
    view.SetDPI(200, 100);
    view.LayersAdd(*Pattern(60, 30), 100, 80);
    const TRect before = Layer().LayerRect();
    view.SetMouseInteractGeneral({miRotateTool});
    for (const int angle : {10, 90}) {
        view.RotateTool().SetRotation(angle);
        const TRect now = Layer().LayerRect();
        EXPECT_NEAR((now.Left + now.Right) / 2.0, 130, 1) << angle;
        // The middle row was 80 + 15 = 95 and is 190 once the rows are doubled. The column of the
        // middle, 100 + 30, doesn't change.
        EXPECT_NEAR((now.Top + now.Bottom) / 2.0, 190, 1) << angle;
    }
    Key(Qt::Key_Escape);
    EXPECT_EQ(Layer().LayerRect(), before);
    // Cancelling has to bring back the high pixels too, and not only the place of the layer.
    EXPECT_EQ(view.PixelHeight(), 2);
}

// Nine steps of 10 degrees make a quarter turn. The middle must still be (200, 150), which gives
// (150, 50) for 100 x 200. If the arrow key also moved the layer, the place would differ.
TEST_F(Points, AKeyThatTurnsALayerDoesNothingElse) {
    view.LayersAdd(*Pattern(200, 100), 100, 100);
    view.SetMouseInteractGeneral({miRotateTool});
    view.RotateTool().KeyboardRotateStep = 10;
    view.Proc().ClearAllUndo();
    for (int i = 0; i < 9; ++i)
        Key(Qt::Key_Left);
    EXPECT_EQ(Layer().LayerRect(), Bounds(150, 50, 100, 200));
    EXPECT_EQ(view.Proc().UndoCount(), 1);
}

// The frame has to have its locked size in pixels of the picture, although the mouse can hit them
// only roughly. At 17 percent the drag of 131 screen pixels spans about 770 columns, and yet the
// frame must be 128 wide.
TEST_F(Points, ALockedCropHasItsSizeAtEveryZoom) {
    view.Assign(*Pattern(2000, 1500));
    view.SetMouseInteractGeneral({miCropTool});
    TPXCropToolInteraction& crop = view.CropTool();
    for (const double zoom : {17.0, 33.0, 100.0, 130.0}) {
        view.SetZoom(zoom);
        view.SetViewXY(0, 0);
        view.Repaint();
        for (const bool byRatio : {false, true}) {
            // Drops the frame of the round before, so that the new lock applies from the first
            // movement on.
            crop.Cancel();
            crop.LockWidth = byRatio ? 0 : 128;
            crop.LockHeight = byRatio ? 0 : 72;
            crop.LockAspectRatio = byRatio ? 1 : 0;
            Drag({{20, 30}, {151, 148}});
            const TRect rect = crop.GetBitmapPolygon();
            // The rectangle names the last row and column that belong to the frame, hence the 1
            // that is added.
            const TSize size{rect.Width() + 1, rect.Height() + 1};
            // With a ratio of 1 the width is free but the height must equal it exactly, so the
            // size is compared with its own width.
            EXPECT_EQ(size, byRatio ? (TSize{size.Width, size.Width}) : (TSize{128, 72})) << zoom << byRatio;
        }
    }
}

// The copied layers must stay together without joining the group they came from, or choosing one
// pair would take the other along. This holds for copies through a stream, while a single layer
// copied with the mouse belongs to no group.
TEST_F(Points, CopiesOfAGroupAreAGroupOfTheirOwn) {
    AddPatch(clRed, Bounds(50, 50, 40, 40));
    AddPatch(clLime, Bounds(150, 50, 40, 40));
    view.SetLayersSelectedList({1, 2});
    view.LayersGroup(true);
    TMemoryStream stream;
    view.LayersSaveToStream(stream, -2, true, true, false, false, {});
    stream.SetPosition(0);
    ASSERT_TRUE(view.LayersLoadFromStream(stream, true));
    ASSERT_EQ(view.LayersCount(), 5);
    EXPECT_EQ(Layer(1).GroupIndex(), Layer(2).GroupIndex());
    EXPECT_EQ(Layer(3).GroupIndex(), Layer(4).GroupIndex());
    EXPECT_NE(Layer(1).GroupIndex(), Layer(3).GroupIndex());

    // The higher index goes first, as removing layer 3 would move layer 4 down.
    view.LayersRemove(4);
    view.LayersRemove(3);
    view.SetMouseInteractLayers({mlMoveLayers});
    view.Repaint();
    held = Qt::ControlModifier;
    // With Ctrl the drag leaves the original at its place and moves a copy. One layer of the pair
    // was grabbed, so one layer is added.
    Drag({{60, 60}, {60, 160}});
    held = {};
    ASSERT_EQ(view.LayersCount(), 4);
    EXPECT_EQ(Layer(1).PosY(), 50);
    int copies = 0;
    for (int i = 1; i < 4; ++i)
        copies += Layer(i).GroupIndex() == 0 && Layer(i).PosY() == 160;
    EXPECT_EQ(copies, 1);
}

// Compares the colour seen on the screen with PointOverLayer at every third pixel in both
// directions. A box turned the wrong way would differ over whole areas, so fewer than 120 of the
// 13,400 points may disagree.
TEST_F(Points, AMirroredTurnedLayerIsHitWhereItIsSeen) {
    view.Assign(TPXBitmap(400, 300, clWhite));
    AddPatch(clRed, Bounds(100, 100, 200, 100));
    Layer().SetRotate(30);
    for (const TFlipDir flip : {fdHorizontal, fdVertical}) {
        Layer().SetFlip(flip);
        const QImage shown = Shown();
        int wrong = 0;
        for (int y = 0; y < 300; y += 3)
            for (int x = 0; x < 400; x += 3)
                wrong += (QColor(shown.pixel(x, y)).green() < 100) != Layer().PointOverLayer(x, y, true, 0);
        EXPECT_LT(wrong, 120) << "only along the edges";
    }
}

TEST_F(Points, SmoothZoomingHoldsItsPoint) {
    view.Assign(*Pattern(1000, 800));
    int finished = 0;
    view.OnFinishSmoothTask = [&](TPixolanView&, TPXSmoothTask) { ++finished; };
    view.SetViewXY(200, 200);
    // The pixel of the picture at column 310 of the window, which the zoom is to hold in place.
    const int under = view.XScr2Bmp(310);
    for (const double zoom : {140.0, 200.0, 280.0, 400.0}) {
        // The handler counts all finished tasks, so the number before the start tells when this
        // one is done.
        const int before = finished;
        view.SetZoomSmooth(zoom, 310, 210);
        ASSERT_TRUE(WaitUntil([&] { return finished > before; }));
    }
    // The four zooms follow each other without a reset, so any drift would add up. One pixel is
    // allowed for all of them together.
    EXPECT_NEAR(view.XScr2Bmp(310), under, 1);
}

// The saved selection reaches to column 300, and the new picture has only 200 columns. The part
// beyond the edge must be gone for good.
TEST_F(Points, SelectionRestoredOnASmallerPictureHasNothingBeyondIt) {
    view.Select(100, 50, 300, 150);
    view.SaveSelection();
    view.Assign(TPXBitmap(200, 300, clWhite));
    ASSERT_TRUE(view.RestoreSelection(true, pxrsNone));
    EXPECT_EQ(Box(), (TRect{100, 50, 200, 150}));
    view.MoveSelection(0, 1, false);
    // The width is still 100 after the move. A part that was merely hidden could have come back
    // here.
    EXPECT_EQ(Box(), (TRect{100, 51, 200, 151}));
}

// The space bar switches to scrolling for as long as it is held. When the focus leaves, the
// release of the key goes to another widget, so the loss of the focus has to bring the former tool
// back.
TEST_F(Points, TheSpaceBarLetsGoWhenTheViewLosesTheFocus) {
    view.SetMouseInteractGeneral({miSelect, miSpaceBarToScroll});
    QKeyEvent press(QEvent::KeyPress, Qt::Key_Space, Qt::NoModifier, " ");
    QApplication::sendEvent(&view, &press);
    EXPECT_TRUE(view.MouseInteractGeneral().Has(miScroll));
    QFocusEvent away(QEvent::FocusOut);
    QApplication::sendEvent(&view, &away);
    EXPECT_TRUE(view.MouseInteractGeneral().Has(miSelect));
}
