// Tests painting, erasing, retouching and cloning by hand.
#include <QMenu>
#include <QTabletEvent>

#include "foundation/geometry/measuring.h"
#include "processing/filters/blur.h"
#include "support/tool_driver.h"
#include "viewer/brushes/brush_tool.h"
#include "viewer/brushes/clone_tool.h"
#include "viewer/brushes/retouch_tool.h"

using namespace pixolan;

namespace {

// Compares byte by byte, and so each channel by itself. Both images need the same size and format,
// as the length of the first is used for both.
int LargestDifference(const QImage& a, const QImage& b) {
    int largest = 0;
    for (qsizetype i = 0; i < a.sizeInBytes(); ++i)
        largest = std::max(largest, std::abs(a.constBits()[i] - b.constBits()[i]));
    return largest;
}

// Starts each test with the brush as the mouse's tool. The two references lead to the view's own
// tools, so what a test sets there holds for its next stroke.
class Brushes : public TDrivenTool {
protected:
    TPXBrushToolInteraction& brush = view.BrushTool();
    TPXRetouchToolInteraction& retouch = view.RetouchTool();

    Brushes() { view.SetMouseInteractGeneral({miBrushTool}); }

    // Sends what a graphics tablet would. A move has no button that caused it, and at a release no
    // button is held any more; end chooses between the tip and the eraser of the pen.
    void Pen(QEvent::Type type, TPoint at, double pressure,
             QPointingDevice::PointerType end = QPointingDevice::PointerType::Pen) {
        const QPointingDevice pen("pen", 1, QInputDevice::DeviceType::Stylus, end,
                                  QInputDevice::Capability::Pressure, 1, 2);
        QTabletEvent event(type, &pen, at.ToQt(), view.mapToGlobal(at.ToQt()), pressure, 0, 0, 0, 0, 0, {},
                           type == QEvent::TabletMove ? Qt::NoButton : Qt::LeftButton,
                           type == QEvent::TabletRelease ? Qt::NoButton : Qt::LeftButton);
        QApplication::sendEvent(&view, &event);
    }
    // Right and bottom are excluded: {110, 100, 200, 101} is one row of 90 pixels. Black is also
    // the colour that the tests expect from a brush they haven't coloured.
    int BlackIn(const TRect& area) {
        int count = 0;
        for (int y = area.Top; y < area.Bottom; ++y)
            for (int x = area.Left; x < area.Right; ++x)
                count += Picture().Pixels(x, y) == TRGB{};
        return count;
    }
};

}

TEST_F(Brushes, ARoundBrushCoversWhatARoundPenWouldAndIsUndoneInOneStep) {
    view.Assign(TPXBitmap(400, 300, clWhite));
    brush.SetBrushSize(30);
    brush.AntiAlias = false;
    Drag({{50, 50}, {350, 175}}); // 325 pixels long
    // The line is 325 long, since 300² + 125² = 325². Its band has 325 * 30 = 9750 pixels, and the
    // two half discs at the ends add pi * 15² = 707. The tolerance allows for the pixels along the
    // rim.
    EXPECT_NEAR(BlackIn({0, 0, 400, 300}), 325 * 30 + 707, 150);
    EXPECT_FALSE(Picture().HasAlphaChannel());
    EXPECT_EQ(view.Proc().UndoCount(), 1);
    view.Proc().Undo();
    EXPECT_EQ(BlackIn({0, 0, 400, 300}), 0);
}

TEST_F(Brushes, EveryFillPaintsNearItsLineAndNowhereElse) {
    brush.SetBrushSize(200012);
    brush.BrushImage().Allocate(16, 12, clRed);
    // With the two limits equal, the strength of a texture can't vary, so each of its pixels is
    // surely changed.
    brush.AlphaTextureMin = brush.AlphaTextureMax = 80;
    view.ChromaKeyOptions.Tolerance = 1;
    const auto before = Pattern(400, 300);
    // The loop runs over the enum's values, so a fill added between the first and the last is
    // tested too.
    for (int fill = pxbfSolid; fill <= pxbfSmartEraser; ++fill)
        for (const double angle : {0.0, 30.0}) {
            view.Assign(*before);
            brush.SetBrushFill(TPXBrushFill(fill));
            brush.SetBrushRotate(angle);
            Drag({{100, 100}, {200, 100}});
            // The line from 100 to 200 gets a margin of 13 pixels at its ends and 12 above and
            // below. Near must be well filled, to show that the fill paints at all, and far must
            // stay empty.
            int near = 0, far = 0;
            for (int y = 0; y < 300; ++y)
                for (int x = 0; x < 400; ++x)
                    if (Picture().Pixels(x, y) != before->Pixels(x, y) || Picture().Alpha(x, y) != 255)
                        ++(TRect{87, 88, 213, 112}.Contains({x, y}) ? near : far);
            EXPECT_GT(near, 100) << fill << " at " << angle;
            EXPECT_EQ(far, 0) << fill << " at " << angle;
            EXPECT_TRUE(brush.GetBrushPreview()->HasAlphaChannel()) << fill;
        }
}

TEST_F(Brushes, PixelsBesideAStrokeKeepEveryBit) {
    for (const TPXPixelFormat format : {px48RGB, px16g, px32f, pxCMYK, px32RGB, px8g, px8p, px1g}) {
        auto before = Pattern(400, 300);
        before->SetPixelFormat(format);
        // A picture with 16 bits per sample whose low bytes vary shows whether untouched pixels
        // went through 8 bits on the way. They would lose just these bytes.
        if (format == px48RGB || format == px16g)
            for (int y = 0; y < 300; ++y)
                before->Scanline(y)[before->BitCount() / 8 * 150] = uint8_t(y); // the low byte of a sample
        view.Assign(*before);
        brush.BrushColor = clWhite;
        Drag({{100, 100}, {200, 200}});
        ASSERT_EQ(Picture().PixelFormat(), format);
        // The palette of px8p is full, so the new colour becomes its nearest entry. The entries themselves
        // stay.
        EXPECT_GT(Picture().Pixels(150, 150).g, format == px8p ? 215 : 245) << format;
        // Compares the raw bytes, because Pixels returns 8 bits per channel and would hide a loss.
        // The part to the right of the stroke's upper half is untouched. For px1g the division
        // rounds down to byte 18, which begins with pixel 144.
        for (int y = 0; y < 140; ++y) {
            const int from = 150 * before->BitCount() / 8, to = 400 * before->BitCount() / 8;
            ASSERT_TRUE(std::equal(before->Scanline(y) + from, before->Scanline(y) + to,
                                   Picture().Scanline(y) + from))
                << format;
        }
    }
}

TEST_F(Brushes, UndoIsSavedOnlyOnceTheBrushTouchesThePicture) {
    view.Assign(*Pattern(100, 100));
    brush.SetBrushSize(41);
    for (const TPXPaintMode mode : {pxpmContinuous, pxpmDiscrete}) {
        view.Proc().ClearAllUndo();
        brush.PaintMode = mode;
        view.SetModified(false);
        const QByteArray before = Hash();
        Drag({{200, 50}, {250, 50}});
        // The brush reaches 20 pixels to each side, to 95 and so into the picture, which ends at
        // 99. But the corner pixel (99, 99) is 16 * 1.41 = 22.6 away, more than the radius of
        // 20.5.
        Click({115, 115}); // the brush's box touches the picture, its circle doesn't
        EXPECT_FALSE(view.Proc().CanUndo() || view.Modified());
        // Starts outside and comes in later. The step must be saved at that moment, once, and hold
        // the picture as it was before the first dab.
        Drag({{200, 50}, {50, 50}, {20, 20}});
        EXPECT_EQ(view.Proc().UndoCount(), 1);
        EXPECT_NE(Hash(), before);
        view.Proc().Undo();
        EXPECT_EQ(Hash(), before);
    }
}

TEST_F(Brushes, AStrokeComesIntoThePictureWhereTheMouseDoes) {
    view.Assign(TPXBitmap(100, 100, clWhite));
    brush.SetBrushSize(4);
    // The line to (50, 90) runs along y = x + 40, so it enters at the left edge at height 40. The
    // points checked below lie on it.
    brush.StartPainting(-1000, -960);
    brush.AddToPainting(50, 90);
    brush.AddToPainting(-1000, 50);
    brush.AddToPainting(50, -1000); // passes outside the corner
    brush.EndPainting();
    for (const int x : {2, 25, 48})
        EXPECT_EQ(Picture().Pixels(x, x + 40), TRGB{}) << x;
    // The last segment keeps to x + y = -950, far from the picture. Clamping its ends to the edges
    // instead of cutting the line would draw through this corner.
    EXPECT_EQ(BlackIn({0, 0, 36, 36}), 0);
}

TEST_F(Brushes, WhatAStrokeChangesBesideItsDabsIsUndoneToo) {
    retouch.SetRetouchMode(pxrmSwirl);
    retouch.SetBrushSize(20);
    const QByteArray before = Hash();
    // The centre runs 10 pixels to the left of the picture with a radius of 10, so the dabs hardly
    // touch it. The swirl changes pixels all the same, and the undo step has to contain them.
    retouch.StartPainting(-10, 20);
    retouch.AddToPainting(-10, 280);
    retouch.EndPainting();
    EXPECT_NE(Hash(), before);
    EXPECT_EQ(view.Proc().UndoCount(), 1);
    view.Proc().Undo();
    EXPECT_EQ(Hash(), before);

    // Undo also works while the stroke goes on.
    view.SetMouseInteractGeneral({miRetouchTool});
    // No EndPainting this time: the stroke is still open when it is undone.
    retouch.StartPainting(-10, 20);
    retouch.AddToPainting(-10, 280);
    view.Repaint();
    EXPECT_NE(Hash(), before);
    view.Proc().Undo();
    EXPECT_EQ(Hash(), before);
}

TEST_F(Brushes, AStrokeOnALayerGoesOnWhenTheViewIsZoomed) {
    view.SetLayersCurrent(view.LayersAdd(*Pattern(200, 150), 50, 50));
    view.Update();
    const QByteArray before = Hash();
    const TPoint start{100, 100}, end{200, 200};
    // Converted before the zoom changes, as the same place in the view is another pixel of the
    // layer afterwards. The end is converted after it for the same reason.
    const TPoint painted = view.CurrentLayer()->PixelAt(start);
    Press(start);
    Move({120, 100});
    // Brings the first part of the stroke into the layer, so that the zoom falls between two parts
    // that are already different in state.
    view.Repaint();
    view.SetZoom(200);
    EXPECT_EQ(view.InteractionState(), pxisBrushPainting);
    Move(end);
    Release(end);
    EXPECT_EQ(Picture().Pixels(painted.X, painted.Y), TRGB{});
    const TPoint last = view.CurrentLayer()->PixelAt(end);
    EXPECT_EQ(Picture().Pixels(last.X, last.Y), TRGB{});
    EXPECT_EQ(view.Proc().UndoCount(), 1);
    view.Proc().Undo();
    EXPECT_EQ(Hash(), before);
}

TEST_F(Brushes, StrokesAreUndoneAmongStepsThatKeepTheWholePicture) {
    // states[i] is the picture after i steps. Strokes alternate with steps that change the whole
    // picture or its size, so both ways of storing a step must work side by side.
    std::vector<QByteArray> states{Hash()};
    const std::function<void()> steps[] = {[&] {
                                               Drag({{50, 50}, {350, 175}});
                                           },
                                           [&] { view.Proc().Negative(); },
                                           [&] {
                                               brush.PaintMode = pxpmDiscrete;
                                               Drag({{50, 50}, {60, 55}, {300, 50}});
                                           },
                                           [&] {
                                               brush.SetBrushFill(pxbfEraser); // adds an alpha channel
                                               Drag({{20, 20}, {60, 55}});
                                           },
                                           [&] { view.Proc().Resample(200, 150, rfNone); }};
    for (const auto& step : steps) {
        step();
        states.push_back(Hash());
        // A step that changed nothing would make the comparisons below pass without proving
        // anything.
        ASSERT_NE(states.back(), states[states.size() - 2]);
    }
    const size_t last = states.size() - 1;
    EXPECT_EQ(view.Proc().UndoCount(), int(last));
    // Counts down from last - 1 to 0, the state before the first step.
    for (size_t i = last; i-- > 0;) {
        view.Proc().Undo();
        EXPECT_EQ(Hash(), states[i]) << i;
    }
    for (size_t i = 1; i <= last; ++i) {
        view.Proc().Redo();
        EXPECT_EQ(Hash(), states[i]) << i;
    }
    // Index 0 is the newest step, so UndoAt(steps - 1) takes back that many at once. RedoAt counts
    // in the same way from the other side.
    for (int steps = 1; steps <= int(last); ++steps) {
        view.Proc().UndoAt(steps - 1);
        EXPECT_EQ(Hash(), states[last - size_t(steps)]) << steps << " at once";
        view.Proc().RedoAt(steps - 1);
        EXPECT_EQ(Hash(), states[last]) << steps << " at once";
    }
    // Three steps back, but with false the steps stay in the list, so the count is still that of
    // all of them.
    view.Proc().UndoAt(2, false);
    EXPECT_EQ(Hash(), states[last - 3]);
    EXPECT_EQ(view.Proc().UndoCount(), int(last));
}

TEST_F(Brushes, UndoBringsColoursBackWhosePlaceInAFullPaletteTheStrokeHasTaken) {
    // Fills all 256 entries: 255 greys and, at the end, a magenta that occurs in one square of 5 x
    // 5 pixels only. The stroke covers this square, so the entry becomes free for the brush's
    // lime.
    TPXBitmap picture(400, 300, px8p);
    picture.SetPaletteUsed(256);
    for (int i = 0; i < 256; ++i)
        picture.SetPalette(i, i < 255 ? TRGB{uint8_t(i), uint8_t(i), uint8_t(i)} : TRGB{255, 0, 255});
    for (int y = 0; y < 300; ++y)
        for (int x = 0; x < 400; ++x)
            picture.Scanline(y)[x] =
                TRect{200, 200, 205, 205}.Contains({x, y}) ? 255 : uint8_t((x + y) % 255);
    view.Assign(picture);
    const QByteArray before = Hash();
    brush.BrushColor = clLime;
    Press({203, 203});
    // Repainting between the moves puts the stroke into the picture in pieces. A later piece must
    // not save pixels whose palette entry the first one has already given away.
    for (const int place : {180, 140, 50}) {
        view.Repaint();
        Move({place, place});
    }
    Release({50, 50});
    view.Proc().Undo();
    EXPECT_EQ(Picture().Pixels(202, 202), (TRGB{255, 0, 255}));
    EXPECT_EQ(Hash(), before);
}

TEST_F(Brushes, UndoLeavesNoPatchesInAPictureThatWasChangedWithoutAStep) {
    // What may happen to the picture while automatic undo is off: a change of all pixels, another
    // size, a second stroke, or an undo that is followed by a change.
    const std::function<void()> changes[] = {
        [&] { view.Proc().Negative(); },
        [&] { view.Proc().Rotate(90); },
        [&] {
            Drag({{60, 40}, {300, 250}});
        },
        [&] {
            view.Proc().Undo(false);
            view.Proc().Negative();
        },
    };
    for (const auto& change : changes)
        for (const bool undone : {false, true}) {
            view.Assign(*Pattern(400, 300));
            view.Proc().ClearAllUndo();
            view.Proc().ClearAllRedo();
            const QByteArray before = Hash();
            Drag({{50, 50}, {150, 75}});
            const QByteArray painted = Hash();
            if (undone)
                view.Proc().Undo();
            // From here the change leaves no step, so the stroke's step no longer fits the
            // picture. Undo or redo must then bring the whole state back; pasting only the
            // stroke's area would leave a patch in a foreign picture.
            view.Proc().SetAutoUndo(false);
            change();
            view.Proc().SetAutoUndo(true);
            // Redo is tried when the stroke had been undone before the change, otherwise undo.
            // Both must give exactly the state that the step belongs to.
            undone ? view.Proc().Redo() : view.Proc().Undo();
            EXPECT_EQ(Hash(), undone ? painted : before) << &change - changes << undone;
        }
}

TEST_F(Brushes, AStrokeThatTheProgramHasWrittenOverIsNotUndoneInParts) {
    const QByteArray before = Hash();
    Drag({{50, 50}, {100, 75}});
    // Written directly into the bitmap, away from the stroke. Undo takes the stroke back and
    // leaves this square, which is red, as blue comes first in TRGB.
    Picture().FillRect(200, 200, 250, 250, clRed);
    view.Proc().Undo();
    EXPECT_EQ(BlackIn({50, 50, 100, 75}), 0);
    EXPECT_EQ(Picture().Pixels(220, 220), (TRGB{0, 0, 255}));
    view.Proc().Redo();
    // This rectangle covers part of the stroke. Now undo must leave all as it was written, not
    // restore the uncovered part alone, and the step is gone afterwards.
    Picture().FillRect(60, 10, 250, 250, clRed);
    const QByteArray written = Hash();
    view.Proc().Undo();
    EXPECT_EQ(Hash(), written);
    EXPECT_FALSE(view.Proc().CanUndo());
}

TEST_F(Brushes, AScratchIsFilledFromBesideItAndNotFromAlongIt) {
    constexpr int Height = 2500, Horizon = 1200; // the stroke is filled in several pieces
    // Red above the horizon and blue below it, with a white scratch 2 pixels wide down the middle.
    // Filling from the sides gives each row its own colour; filling along the scratch would carry
    // red into the blue.
    TPXBitmap scratched(60, Height, clRed);
    scratched.FillRect(0, Horizon, 60, Height, clBlue);
    scratched.FillRect(29, 0, 31, Height, clWhite);
    view.Assign(scratched);
    retouch.SetRetouchMode(pxrmPXVisionInpaint);
    retouch.SetBrushSize(20);
    // The second stroke starts above the picture, so its pieces are divided at other heights.
    for (const int start : {0, -100}) {
        retouch.StartPainting(30, start);
        retouch.AddToPainting(30, Height);
        retouch.EndPainting();
        // Rows within 30 pixels of the horizon are left out, as both colours may be drawn upon
        // there.
        for (int y = 0; y < Height; ++y)
            if (std::abs(y - Horizon) > 30) {
                const TRGB color = Picture().Pixels(30, y);
                ASSERT_GT(y < Horizon ? color.r : color.b, 250) << start << ' ' << y;
                ASSERT_LT(y < Horizon ? color.b : color.r, 5) << start << ' ' << y;
            }
        view.Proc().Undo();
        EXPECT_EQ(Hash(), scratched.GetHash(QCryptographicHash::Md5, 0, true));
    }
}

TEST_F(Brushes, EscapeEndsEveryKindOfStrokeAndLeavesThePicture) {
    view.ChromaKeyOptions.Tolerance = 1;
    // The set-ups build on each other: the third one switches to retouching, and the next two only
    // change its mode. So their order matters.
    const std::function<void()> setUps[] = {[] {},
                                            [&] { brush.SetBrushFill(pxbfSmartEraser); },
                                            [&] { view.SetMouseInteractGeneral({miRetouchTool}); },
                                            [&] { retouch.SetRetouchMode(pxrmWarp); },
                                            [&] { retouch.SetRetouchMode(pxrmPXVisionInpaint); },
                                            [&] {
                                                view.SetMouseInteractGeneral({miCloneTool});
                                                // Setting the offset spares the click that would
                                                // otherwise choose the source.
                                                view.CloneTool().SetSourceOffset({40, 40});
                                            }};
    for (const TPXPixelFormat format : {px24RGB, px8p}) {
        Picture().SetPixelFormat(format);
        view.SetMouseInteractGeneral({miBrushTool});
        for (const auto& setUp : setUps) {
            setUp();
            view.SetModified(false);
            const QByteArray before = Hash();
            // The view is compared as well as the picture, since a preview could remain on the
            // screen though the pixels are right.
            const QImage shown = Shown();
            Press({100, 100});
            Move({130, 110});
            // Shows that the stroke was visible, without which the checks after Escape would prove
            // nothing.
            EXPECT_NE(Shown(), shown) << &setUp - setUps;
            Key(Qt::Key_Escape);
            // The button is still down, but moving on and releasing must not begin a new stroke.
            Move({160, 150});
            Release({160, 150});
            EXPECT_EQ(Hash(), before) << &setUp - setUps;
            EXPECT_EQ(Shown(), shown) << &setUp - setUps;
            EXPECT_EQ(view.InteractionState(), pxisNone);
            EXPECT_EQ(view.Proc().UndoCount(), 0);
            EXPECT_FALSE(view.Modified()) << &setUp - setUps;
        }
    }
}

TEST_F(Brushes, UndoingWhileTheButtonIsDownEndsTheStroke) {
    const QByteArray before = Hash();
    for (const TPXPaintMode mode : {pxpmContinuous, pxpmDiscrete}) {
        brush.PaintMode = mode;
        Press({50, 50});
        for (const int x : {70, 90}) {
            Move({x, 50});
            // Lets pending updates run and then draws, so the stroke is really in the picture
            // before it is undone.
            QApplication::processEvents();
            view.Repaint();
            EXPECT_EQ(Picture().Pixels(x, 50), TRGB{}) << mode;
        }
        view.Proc().Undo();
        // The stroke has ended with the undo, so these two paint nothing and leave no step.
        Move({110, 60});
        Release({110, 60});
        EXPECT_EQ(Hash(), before) << mode;
        EXPECT_EQ(view.Proc().UndoCount(), 0) << mode;
    }
}

TEST_F(Brushes, RetouchingOnlyBesideThePictureLeavesNoStep) {
    view.Assign(*Pattern(100, 100));
    view.SetMouseInteractGeneral({miRetouchTool});
    retouch.SetBrushSize(41);
    for (const TPXRetouchMode mode : {pxrmBlur, pxrmMotionBlur}) {
        retouch.SetRetouchMode(mode);
        view.SetModified(false);
        Click({115, 115}); // the brush's box touches the picture, its circle doesn't
        EXPECT_FALSE(view.Proc().CanUndo() || view.Modified()) << int(mode);
        // With a radius of 20.5 the brush ends about 50 rows above the picture, so not even its
        // box touches it.
        retouch.StartPainting(50, -70); // far above the picture
        retouch.EndPainting();
        EXPECT_FALSE(view.Proc().CanUndo()) << int(mode);
        // Here (99, 99) is 6 * 1.41 = 8.5 away and lies within the circle. This shows that the
        // clicks above left no step because of their place and not because the tool was off.
        Click({105, 105});
        EXPECT_EQ(view.Proc().UndoCount(), 1) << int(mode);
        view.Proc().ClearAllUndo();
    }
}

TEST_F(Brushes, TheBackgroundIsErasedWithinTheOutline) {
    brush.SetBrushFill(pxbfSmartEraser);
    for (const TPXCursorShape shape : {pxcsCircle, pxcsRectangle})
        for (const int size : {1, 2, 3, 10}) {
            view.Assign(TPXBitmap(100, 100, clLime));
            brush.SetBrushShape(shape);
            brush.SetBrushSize(size);
            Click({50, 50});
            // Starts inside out, so the first erased pixel sets all four sides. If none is erased,
            // the width is negative and the test fails.
            TRect erased{100, 100, 0, 0};
            for (int y = 0; y < 100; ++y)
                for (int x = 0; x < 100; ++x)
                    if (Picture().Alpha(x, y) == 0)
                        ExtendBoundsRect(erased, x, y);
            // The bounds end at the last erased pixel itself. A single pixel has a width of 0
            // here, hence the added 1.
            EXPECT_EQ(erased.Width() + 1, size) << int(shape);
            EXPECT_EQ(erased.Height() + 1, size) << int(shape);
        }
}

TEST_F(Brushes, AStrokeThatChangesNoPixelIsNoStep) {
    view.Assign(TPXBitmap(100, 100, clYellow));
    // Leaves one step to redo. A stroke that changes nothing must keep it, while a real one would
    // drop it.
    view.Proc().Negative();
    view.Proc().Undo();
    view.SetModified(false);
    const auto expectNothing = [&](int what) {
        EXPECT_FALSE(view.Proc().CanUndo() || view.Modified()) << what;
        EXPECT_EQ(view.Proc().RedoCount(), 1) << what;
    };
    brush.SetBrushFill(pxbfSmartEraser);
    brush.SetBrushSize(20);
    // With a radius of 10 the box begins at 99, but the corner pixel is 10 * 1.41 = 14.1 away.
    Click({109, 109}); // the brush's box touches the picture, its circle doesn't
    expectNothing(-1);
    view.SetMouseInteractGeneral({miRetouchTool});
    // On a picture of one colour these modes find the same colour wherever they look, so the
    // result equals what was there.
    for (const TPXRetouchMode mode : {pxrmSmudge, pxrmBlur, pxrmPXVisionInpaint, pxrmWarp}) {
        retouch.SetRetouchMode(mode);
        Drag({{50, 50}, {55, 52}});
        expectNothing(mode);
    }
}

TEST_F(Brushes, AStrokeThatIsUndoneWithStepsBeforeItLeavesNothingOnThePicture) {
    const QByteArray before = Hash();
    view.LayersAdd(pxsRectangle, Bounds(200, 100, 50, 50), clRed, 1, clRed);
    view.Proc().SaveUndo(pxuObjectsAndLayers); // the rectangle is the current layer in this step
    view.SetLayersCurrent(0);
    view.Proc().Negative();
    Press({50, 50});
    Move({90, 50});
    view.Repaint();
    // Takes back three steps at once: the open stroke, the negative and the saved objects. Nothing
    // of the stroke may be added when the button is released afterwards.
    view.Proc().UndoAt(2);
    Release({90, 50});
    // Asks layer 0 directly, as the undone step makes the rectangle the current layer again.
    EXPECT_EQ(view.GetLayer(0).Bitmap()->GetHash(QCryptographicHash::Md5, 0, true), before);
}

TEST_F(Brushes, ALayerThatGoesInTheMiddleOfAStrokeTakesNoStepOfThePictureAlong) {
    // With this option the layers that the test adds and removes leave steps, too.
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByCode});
    view.LayersAdd(pxsRectangle, Bounds(200, 100, 50, 50), clRed, 1, clRed);
    view.SetLayersCurrent(0);
    view.Proc().Negative();
    const QByteArray negative = Hash();
    Press({50, 50});
    Move({90, 50});
    // The removal makes a step while the stroke is open. The first undo brings the rectangle back,
    // and the second one takes the stroke away, but not the negative before it.
    view.LayersRemove(1);
    Move({90, 90});
    Release({90, 90});
    view.Proc().Undo();
    EXPECT_EQ(view.LayersCount(), 2);
    view.Proc().Undo();
    EXPECT_EQ(Hash(), negative);
}

TEST_F(Brushes, AStrokeThatIsGivenUpWhileItsStepIsSavedLeavesNoStep) {
    const QByteArray before = Hash();
    const std::function<void()> ways[] = {[&] {
                                              view.LayersAdd(pxsRectangle, Bounds(200, 100, 50, 50), clRed, 1,
                                                             clRed);
                                              view.SetLayersCurrent(0);
                                          },
                                          [&] { view.SetMouseInteractGeneral({miScroll}); }};
    for (const auto& giveUp : ways) {
        view.SetMouseInteractGeneral({miBrushTool});
        // Two negatives cancel each other out: the picture is as before, with two steps in the
        // list to count by.
        view.Proc().Negative();
        view.Proc().Negative();
        view.SetOnSaveUndo([&](auto&&...) {
            view.SetOnSaveUndo({});
            giveUp();
        });
        Drag({{50, 50}, {90, 50}});
        EXPECT_EQ(Hash(), before) << &giveUp - ways;
        // If the stroke had left a step, this undo would take that one and the picture would not
        // change. As it differs, the newest step is the second negative.
        view.Proc().Undo();
        EXPECT_NE(Hash(), before) << &giveUp - ways;
        view.Proc().Undo();
    }
}

TEST_F(Brushes, APictureThatAHandlerChangesBetweenTwoDabsComesBack) {
    const QByteArray before = Hash();
    brush.PaintMode = pxpmDiscrete;
    int heard = 0;
    view.OnImageChange = [&](auto&&...) {
        // The counter lets only the first call invert the picture, so a change made in here can't
        // set off another.
        if (++heard == 1)
            view.Proc().Negative();
    };
    Drag({{50, 50}, {90, 50}, {130, 50}});
    ASSERT_GT(heard, 1);
    // How many steps the stroke and the handler make together is left open; undoing all of them
    // has to lead back to the start.
    while (view.Proc().CanUndo())
        view.Proc().Undo();
    EXPECT_EQ(Hash(), before);
}

TEST_F(Brushes, WhoChoosesAnotherSourceForCloningCanStillUndoTheLastStroke) {
    view.PXBitmap()->FillRect(0, 0, 50, 50, clRed);
    const QByteArray before = Hash();
    view.SetMouseInteractGeneral({miCloneTool});
    // The first click chooses the source, so the drag after it is the only stroke that paints.
    Click({20, 20});
    Drag({{100, 100}, {130, 100}});
    ASSERT_EQ(view.Proc().UndoCount(), 1);
    // Neither the press that Escape breaks off nor the click on a new source may add a step or
    // take the earlier one away.
    Press({200, 200});
    Key(Qt::Key_Escape);
    Release({200, 200});
    Click({20, 20});
    EXPECT_EQ(view.Proc().UndoCount(), 1);
    view.Proc().Undo();
    EXPECT_EQ(Hash(), before);
}

TEST_F(Brushes, AStrokeRightAfterAnotherIsNoDoubleClick) {
    view.OnLayerNotify = [](TPixolanView&, int, TPXLayerEvent) {};
    view.SetMouseInteractGeneral({miBrushTool, miDblClickZoom});
    Click({100, 100});
    // To the system this is the second press of a double click, which the other mode would answer
    // by zooming. The brush must win and draw the line.
    PressAgain({100, 100});
    Move({200, 100});
    Release({200, 100});
    EXPECT_EQ(BlackIn({110, 100, 200, 101}), 90);
    EXPECT_EQ(view.Zoom(), 100);
}

TEST_F(Brushes, AMoveComputesOnlyItsSurroundingsAlsoBetweenRulers) {
    // Replaces the effect by a note of the widest area it was asked to compute. The pixels
    // themselves stay unchanged.
    struct TWatched : TPXRetouchToolInteraction {
        using TPXRetouchToolInteraction::TPXRetouchToolInteraction;
        void ApplyToBrushedArea(TPXBitmap& bitmap) override { Widest = std::max(Widest, bitmap.Width()); }
        int Widest = 0;
    };
    // Switches the other tools off, so that the mouse reaches just the one added below.
    view.SetMouseInteractGeneral({});
    view.SetShowRulers({rdHorizontal, rdVertical});
    view.AutoCursors = false;
    // The cast is valid because Add returns the very object that was passed to it. The list owns
    // it from now on.
    auto& tool = static_cast<TWatched&>(view.InteractionList().Add(std::make_unique<TWatched>(view)));
    tool.SetEnabled(true);
    tool.SetBrushSize(10);
    for (const TPXRetouchMode mode : {pxrmBrightness, pxrmPencilSketch}) {
        tool.SetRetouchMode(mode);
        Press({50, 50});
        Move({380, 280});
        view.Repaint();
        // Forgets the first move, which spans 330 pixels. The next one is 3 pixels long, and a
        // width near 330 would show that the whole stroke is computed again.
        tool.Widest = 0;
        Move({383, 283});
        view.Repaint();
        EXPECT_GT(tool.Widest, 0) << mode;
        EXPECT_LT(tool.Widest, 200) << mode;
        Release({383, 283});
    }
}

TEST_F(Brushes, TheRightButtonErasesWithoutOpeningTheMenu) {
    QMenu menu;
    menu.addAction("Something");
    view.PopupMenu = &menu;
    brush.RightButtonEraser = enTrue;
    brush.EraserColor = clNone;
    // Kept to show that erasing with clNone changes the alpha only and leaves the colour below it.
    const TRGB color = Picture().Pixels(120, 100);
    Press({100, 100}, Qt::RightButton);
    Move({140, 100});
    Release({140, 100}, Qt::RightButton);
    EXPECT_EQ(Picture().Alpha(120, 100), 0);
    EXPECT_EQ(Picture().Pixels(120, 100), color);
    EXPECT_FALSE(Picture().AlphaChannel()->Full());
    EXPECT_FALSE(menu.isVisible());
}

TEST_F(Brushes, APenWidensTheStrokeAndItsOtherEndErases) {
    view.Assign(TPXBitmap(400, 300, clWhite));
    brush.SetBrushSize(40);
    brush.PenEffects = {.BrushSizeEnabled = enTrue, .OpacityEnabled = enFalse};
    Pen(QEvent::TabletPress, {50, 150}, 0.01);
    // The pressure grows evenly from 0 to 1 along the line, with a move every 3 pixels.
    for (int x = 53; x <= 350; x += 3)
        Pen(QEvent::TabletMove, {x, 150}, (x - 50) / 300.0);
    Pen(QEvent::TabletRelease, {350, 150}, 0);
    // The width runs from about a quarter of the brush to all of its 40 pixels: 12 are expected at
    // x = 80 and 36 at x = 320.
    for (int x = 80; x <= 320; x += 40)
        EXPECT_NEAR(BlackIn({x, 0, x + 1, 300}), 9 + (x - 50) / 10.0, 2) << x;

    Pen(QEvent::TabletPress, {20, 20}, 0.1);
    Pen(QEvent::TabletRelease, {20, 20}, 0);
    // The pressure belongs to the stroke. Once the pen is lifted, the size is that of the brush
    // again.
    EXPECT_EQ(brush.CurrentBrushSizeX(), 40);

    Pen(QEvent::TabletPress, {200, 150}, 1, QPointingDevice::PointerType::Eraser);
    Pen(QEvent::TabletRelease, {200, 150}, 0, QPointingDevice::PointerType::Eraser);
    EXPECT_EQ(Picture().Alpha(200, 150), 0);
}

TEST_F(Brushes, WhatIsShownPieceByPieceIsWhatEachEffectLeaves) {
    view.SetMouseInteractGeneral({miRetouchTool});
    retouch.SetBrushSize(30);
    for (int mode = pxrmSmudge; mode <= pxrmCustom; ++mode) {
        view.Assign(*Pattern(400, 300));
        retouch.SetRetouchMode(TPXRetouchMode(mode));
        const QByteArray before = Hash();
        Press({103, 104});
        for (int step = 1; step <= 3; ++step) {
            // Repainting after each move makes the effect come out in three pieces. The last move
            // ends at (52, 137), where the button is released, so the release adds no new part of
            // the way.
            Move({103 - 17 * step, 104 + 11 * step});
            view.Repaint();
        }
        const QImage preview = Shown();
        Release({52, 137});
        EXPECT_NE(Hash(), before) << mode;
        EXPECT_FALSE(Picture().HasAlphaChannel()) << mode;
        // A sketch is random, and these others get better when the stroke ends.
        if (mode != pxrmPencilSketch && mode != pxrmWarp && mode != pxrmPXVisionInpaint) {
            // Up to 2 levels of 255 may come from rounding. More would mean a visible jump when
            // the button is released.
            EXPECT_LE(LargestDifference(preview, Shown()), 2) << mode;
        }
    }
}

TEST_F(Brushes, BlurAndMosaicBelongToThePictureWhereverTheStrokeRuns) {
    view.SetMouseInteractGeneral({miRetouchTool});
    const auto blurred = Pattern(400, 300);
    // The whole picture is blurred once for comparison. A brushed pixel must equal it, so the tool
    // has to take the unchanged surroundings into account, even those outside the stroke.
    GaussianBlurBitmap(*blurred, retouch.BlurRadius);
    retouch.SetRetouchMode(pxrmBlur);
    Drag({{300, 100}, {103, 104}});
    EXPECT_EQ(Picture().Pixels(200, 100), blurred->Pixels(200, 100));

    // A long stroke is merged in several parts, all of which must be right.
    view.Assign(*Pattern(400, 300));
    Drag({{20, 10}, {300, 290}});
    // The stroke goes from (20, 10) to (300, 290), so its middle is at x = y + 10 in each row. A
    // seam between two parts would show up as a single wrong row.
    for (int y = 10; y <= 290; ++y)
        ASSERT_EQ(Picture().Pixels(y + 10, y), blurred->Pixels(y + 10, y)) << y;

    retouch.SetRetouchMode(pxrmPixelize);
    Drag({{303, 207}, {111, 207}});
    // The tiles are 10 pixels wide and counted from the picture's corner: 200 to 209 is one tile
    // and 210 begins the next. Tiles counted from the stroke's start at 303 would be divided
    // elsewhere.
    EXPECT_EQ(Picture().Pixels(200, 200), Picture().Pixels(209, 209));
    EXPECT_NE(Picture().Pixels(209, 209), Picture().Pixels(210, 209));
}

TEST_F(Brushes, CloningCopiesAtTheOffsetOfItsFirstStroke) {
    const auto before = Pattern(400, 300);
    TPXCloneToolInteraction& clone = view.CloneTool();
    view.SetBackground(clBlue);
    for (const bool clips : {false, true}) {
        view.Assign(*before);
        view.SetMouseInteractGeneral({miCloneTool});
        clone.ClipToBounds = clips;
        Click({50, 50});
        EXPECT_TRUE(Picture().Equals(*before));
        Drag({{250, 150}, {100, 150}});
        // The source (50, 50) minus the start (250, 150). The end at (230, 160) therefore shows
        // the pixel (30, 60).
        EXPECT_EQ(clone.SourceOffset(), (TPoint{-200, -100}));
        EXPECT_EQ(Picture().Pixels(230, 160), before->Pixels(30, 60));
        // The source of this pixel is (-80, 50), outside the picture. With clipping it stays as it
        // was, otherwise it gets the background, which is blue.
        EXPECT_EQ(Picture().Pixels(120, 150), (clips ? before->Pixels(120, 150) : TRGB{255, 0, 0}));
        // After undoing a stroke, the user paints it again from the same source.
        view.Proc().Undo();
        Drag({{250, 150}, {240, 150}});
        EXPECT_EQ(Picture().Pixels(230, 160), before->Pixels(30, 60));
        view.Proc().Crop(10, 10, 390, 290); // moves the source
        EXPECT_EQ(clone.SourceOffset(), TPoint());
    }
    // If there is nothing to copy, there is nothing to undo or to save.
    view.Assign(*before);
    view.SetModified(false);
    const int steps = view.Proc().UndoCount();
    // Moves the source wholly out of the picture. Clipping is still on from the last round of the
    // loop, so not even the background is copied.
    clone.SetSourceOffset({-1000, 0});
    Drag({{250, 150}, {100, 150}});
    EXPECT_TRUE(Picture().Equals(*before));
    EXPECT_FALSE(view.Modified());
    EXPECT_EQ(view.Proc().UndoCount(), steps);
}

namespace {

// A tool that paints by hand. The tests drag or click with it near the rim of a disc.
struct TPainter {
    const char* Name;
    bool ChangesAlpha; // if there is something to paint or to erase
    std::function<void(TPixolanView&)> Choose;
};

// Makes one entry for each fill and each retouching mode besides the other tools. The lambdas
// capture the number by value, since they are called after the loops have ended.
std::vector<TPainter> Painters() {
    std::vector<TPainter> painters{
        {"clone", true,
         [](TPixolanView& view) {
             view.SetMouseInteractGeneral({miCloneTool});
             view.CloneTool().SetBrushSize(20);
             // Takes its pixels from 25 to the left, which is inside the disc when the stroke is
             // near the right rim.
             view.CloneTool().SetSourceOffset({-25, 0});
         }},
        {"colour fill", true, [](TPixolanView& view) { view.SetMouseInteractGeneral({miColorFill}); }},
        {"alpha fill", true, [](TPixolanView& view) { view.SetMouseInteractGeneral({miAlphaFill}); }},
    };
    for (int fill = pxbfSolid; fill <= pxbfSmartEraser; ++fill)
        painters.push_back({"brush", true, [fill](TPixolanView& view) {
                                view.SetMouseInteractGeneral({miBrushTool});
                                view.BrushTool().BrushImage().Allocate(16, 12, clRed);
                                view.BrushTool().SetBrushFill(TPXBrushFill(fill));
                            }});
    for (int mode = pxrmSmudge; mode <= pxrmCustom; ++mode)
        painters.push_back({"retouch", mode == pxrmSmudge || mode == pxrmWarp, [mode](TPixolanView& view) {
                                view.SetMouseInteractGeneral({miRetouchTool});
                                view.RetouchTool().SetBrushSize(20);
                                view.RetouchTool().SetRetouchMode(TPXRetouchMode(mode));
                            }});
    return painters;
}

// Returns a light disc that is 100 pixels wide. The ground is opaque, or transparent with a hidden colour.
std::unique_ptr<TPXBitmap> Disc(TPXPixelFormat format, std::optional<TColor> hidden) {
    auto picture = std::make_unique<TPXBitmap>(200, 150, px24RGB, hidden.value_or(RGB(170, 180, 190)));
    for (int y = 0; y < 150; ++y)
        for (int x = 0; x < 200; ++x) {
            const bool inside = std::hypot(x - 100, y - 75) < 50;
            // The colours vary by up to 7, so the disc isn't uniform and an effect has something
            // to work on.
            if (inside)
                picture->SetPixels(x, y, {uint8_t(200 + x % 8), uint8_t(200 + y % 8), 210});
            if (hidden)
                picture->SetAlpha(x, y, inside ? 255 : 0);
        }
    // Converted at the end, when colours and alpha are complete, so that each format starts from
    // the same picture.
    picture->SetPixelFormat(format);
    return picture;
}

}

TEST_F(Brushes, KeepTheFormatAndWhateverTheyDontTouch) {
    for (const TPainter& painter : Painters())
        for (int format = px1g; format <= px32RGB; ++format)
            for (const bool transparent : {false, true}) {
                SCOPED_TRACE(testing::Message() << painter.Name << " " << &painter << ": format " << format
                                                << ", " << transparent);
                const auto before =
                    Disc(TPXPixelFormat(format), transparent ? std::optional(clBlack) : std::nullopt);
                // A second copy, because asking the first one for its alpha may give it a channel,
                // after which it would no longer be equal.
                const TPXBitmap unchanged(*before);
                view.Assign(*before);
                view.Proc().ClearAllUndo();
                painter.Choose(view);
                const bool fills = view.MouseInteractGeneral().Has(miColorFill) ||
                                   view.MouseInteractGeneral().Has(miAlphaFill);
                view.Repaint();
                const QImage shown = Shown();
                // This point is 40 pixels from the centre of the disc, whose radius is 50. The
                // move ends 52 away, so the stroke crosses the rim from the light side to the
                // ground.
                Press({140, 70});
                if (!fills)
                    Move({152, 74});
                view.Repaint();
                Release(fills ? TPoint{140, 70} : TPoint{152, 74});

                TPXBitmap painted(Picture()); // a copy, as reading alpha may add a channel
                ASSERT_EQ(painted.PixelFormat(), format);
                for (int y = 0; y < 150; ++y)
                    for (int x = 0; x < 200; ++x) {
                        // A fill may spread over the whole picture, so no pixel is out of its
                        // reach. The box for the others leaves more than 40 pixels around the
                        // stroke.
                        const bool near = fills || (x > 95 && x < 195 && y > 25 && y < 120);
                        ASSERT_TRUE(near || painted.Pixels(x, y) == before->Pixels(x, y)) << x << ", " << y;
                        ASSERT_TRUE((near && painter.ChangesAlpha) ||
                                    painted.Alpha(x, y) == before->Alpha(x, y))
                            << x << ", " << y;
                    }
                view.Proc().Undo();
                // Includes the format and the alpha channel, not just the visible colours.
                EXPECT_TRUE(Picture().Equals(unchanged));
                EXPECT_EQ(Shown(), shown);
            }
}

TEST_F(Brushes, NeverShowTheColoursUnderTransparentPixels) {
    for (const TPainter& painter : Painters()) {
        if (painter.Name != std::string("retouch"))
            continue;
        std::array<QImage, 2> results;
        for (size_t i = 0; i < 2; ++i) {
            // The two pictures look the same and differ only in the colour below their transparent
            // ground. An effect that mixed it in would give a darker or a lighter rim.
            view.Assign(*Disc(px24RGB, i == 0 ? clBlack : clWhite));
            painter.Choose(view);
            Drag({{140, 70}, {152, 74}});
            results[i] = Shown();
        }
        EXPECT_LE(LargestDifference(results[0], results[1]), 1) << view.RetouchTool().RetouchMode();
    }
}
