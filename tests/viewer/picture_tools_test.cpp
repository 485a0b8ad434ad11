// Tests bending, turning and filling the picture by hand.
#include <QDeadlineTimer>

#include "support/tool_driver.h"
#include "support/waiting.h"
#include "viewer/brushes/brush_tool.h"
#include "viewer/tools/fill_tool.h"
#include "viewer/tools/rotate_tool.h"
#include "viewer/tools/transform_tool.h"

using namespace pixolan;

using PictureTools = TDrivenTool;

// A selection from (60, 60) to (240, 240) is pulled twice by its grip 1 with 4, 8 and 12 grips.
// Each count is also ended in its own way: Return for 4, Escape for 8 and a change of tool for 12.
TEST_F(PictureTools, ThePictureFollowsEachGripOfATransform) {
    TPXTransformToolInteraction& transform = view.TransformTool();
    view.SetMouseInteractGeneral({miTransformTool});
    const QByteArray before = Hash();
    for (const int count : {4, 8, 12}) {
        transform.SetGripCount(count);
        Drag({{60, 60}, {240, 240}});
        // The place of grip 1 is read from the tool once the selection exists, and all that
        // follows is reckoned from from.X, so the same lines serve all three counts.
        const TPoint from = transform.GetGripRect(1);
        // The second drag starts where the first one let go. It works only if the grip has
        // followed the mouse, and the pixels checked below must still be those that lay under the
        // grip before the first drag.
        Drag({from, {from.X + 5, 50}});
        Drag({{from.X + 5, 50}, {from.X + 10, 30}});
        // Red and green of the pattern tell where a pixel came from.
        EXPECT_EQ(Picture().Pixels(from.X + 10, 30).r, from.X) << count;
        EXPECT_EQ(Picture().Pixels(from.X + 10, 30).g, 60) << count;
        // The lower left corner of the selection is held by no grip that moves, so its pixel stays
        // in row 240.
        EXPECT_EQ(Picture().Pixels(60, 240).g, 240) << count;
        if (count == 12)
            view.SetMouseInteractGeneral({miSelect});
        else
            Key(count == 8 ? Qt::Key_Escape : Qt::Key_Return);
        // Return and the change of tool keep the warp, and a single undo takes back both drags.
        // Escape has already restored the picture, so there is no step to undo for 8 grips.
        if (count != 8) {
            EXPECT_NE(Hash(), before);
            view.Proc().Undo();
        }
        EXPECT_EQ(Hash(), before) << count;
    }
    view.SetMouseInteractGeneral({miTransformTool});
    // A frame of this shape is only 9 pixels wide, and the tool does not accept it as a selection.
    Drag({{60, 60}, {69, 240}});
    EXPECT_FALSE(transform.Selected());
}

// The corner moves from (60, 60) to (120, 120), a third of the way across the 180 pixels of the
// selection. Along a row the source column may then fall back by at most 1 from one pixel to the
// next, which leaves room for rounding. A larger fall would mean that the warp runs backwards
// there. The columns read stay below 256, so red doesn't wrap around.
TEST_F(PictureTools, ACornerPulledInwardsFoldsNothingOver) {
    view.SetMouseInteractGeneral({miTransformTool});
    for (const int count : {8, 12}) {
        view.TransformTool().SetGripCount(count);
        Drag({{60, 60}, {240, 240}});
        Drag({{60, 60}, {120, 120}});
        // Red is the column from which a pixel came.
        for (int y = 40; y < 240; y += 10)
            for (int x = 40; x < 230; ++x)
                ASSERT_GE(Picture().Pixels(x + 1, y).r + 1, Picture().Pixels(x, y).r)
                    << count << ": " << x << ' ' << y;
        // Escape brings the pattern back, so the next grip count starts from unbent columns.
        Key(Qt::Key_Escape);
    }
}

// The warp throws while it is being set up. The selection made just before has to go with it, and
// neither an undo step nor the modified mark may stay behind.
TEST_F(PictureTools, AWarpThatIsRefusedLeavesNothing) {
    view.Assign(TPXBitmap(32'767, 20, clWhite)); // wider than the library allows
    // Clears the mark first, so that whatever Modified reports at the end comes from the refused
    // warp.
    view.SetModified(false);
    view.SetMouseInteractGeneral({miTransformTool});
    view.TransformTool().SetSelection(2, 2, 18, 18);
    EXPECT_ANY_THROW(view.TransformTool().SetGripRect(0, {5, 5}));
    EXPECT_FALSE(view.TransformTool().Selected() || view.Proc().CanUndo() || view.Modified());
}

// With FastPreview a drag shows a reduced draft of the turned picture. However the drag ends, the
// picture must be either the full turn by 30 degrees in the chosen quality or the untouched
// original, and the zoom must be the one set before.
TEST_F(PictureTools, NoDraftOfATurnOutlivesItsDrag) {
    const auto picture = Pattern(800, 600);
    TPXRotateToolInteraction& rotate = view.RotateTool();
    rotate.FastPreview = true;
    rotate.AntialiasMode = pxrBilinear;
    // The expected result is turned directly from the whole picture, with the same mode and
    // background as the tool uses. One pixel of mouse travel is one degree, so the way from 100 to
    // 130 gives the 30.
    TPXBitmap turned(*picture);
    turned.Rotate(30, pxrBilinear, view.Background());

    // Pairs a way to end the drag with the picture that must remain. Releasing the button and
    // leaving the tool finish the turn, while Escape and a newly assigned picture drop it.
    const std::pair<std::function<void()>, TPXBitmap*> endings[] = {
        {[] {}, &turned},
        {[&] { view.SetMouseInteractGeneral({}); }, &turned},
        {[&] {
             // Empties the record, so that Heard can find only a cancellation from this round. The
             // mouse moves on after Escape while its button is still down, and that must not start
             // the turn again.
             events.clear();
             Key(Qt::Key_Escape), Move({200, 250});
             EXPECT_TRUE(Heard(pxiRotateCanceled));
         },
         picture.get()},
        {[&] { view.Assign(*picture); }, picture.get()}};
    for (const bool sawPreview : {false, true})
        for (const auto& [end, expected] : endings) {
            // The round before may have left a turned picture, so each one starts from the pattern
            // again.
            view.Assign(*picture);
            view.SetZoom(25);
            view.SetMouseInteractGeneral({miRotateTool});
            Press({100, 250});
            Move({120, 250});
            // The full picture is 800 wide, and turned by 30 degrees it is about 800 * 0.87 + 600
            // * 0.5 = 993 wide. A width below 400 can therefore only be a draft.
            ASSERT_TRUE(!sawPreview || WaitUntil([&] { return Picture().Width() < 400; }));
            // The ending follows at once, so a draft on the screen still shows 20 degrees while
            // the mouse already asks for 30.
            Move({130, 250});
            end();
            Release({130, 250});
            EXPECT_TRUE(Picture().Equals(*expected)) << sawPreview << &end - &endings[0].first;
            EXPECT_EQ(view.Zoom(), 25);
            EXPECT_EQ(view.InteractionState(), pxisNone);
        }
    // Here the first press of a double click would begin a turn. The zoom takes over, and no turn
    // may stay open afterwards.
    view.SetMouseInteractGeneral({miRotateTool, miDblClickZoom});
    DoubleClick({100, 100});
    EXPECT_EQ(view.InteractionState(), pxisNone);
}

// Successive arrow keys add up to one pending turn. Twice Right is a half turn, which takes (0, 0)
// to (399, 299), and Up then flips it to (399, 0). One undo takes all three keys back.
TEST_F(PictureTools, ArrowKeysTurnAndFlipInOneUndoStep) {
    view.SetMouseInteractGeneral({miRotateTool});
    const auto before = Pattern(400, 300);
    for (const Qt::Key key : {Qt::Key_Right, Qt::Key_Right, Qt::Key_Up})
        Key(key);
    EXPECT_EQ(Picture().Pixels(399, 0), before->Pixels(0, 0));
    EXPECT_EQ(view.Proc().UndoCount(), 1);
    view.Proc().Undo();
    EXPECT_TRUE(Picture().Equals(*before));

    // A turn that is given up or cancelled must leave no trace.
    view.Select(20, 20, 50, 40);
    // The handler that throws is installed by the last ending, so the Right key sent before it
    // still works. SetRotation then fails on top of a turn that is already shown, and that earlier
    // quarter turn must vanish too.
    const std::function<void()> endings[] = {
        [&] { Key(Qt::Key_Escape); },
        [&] {
            view.SetOnProgress([](auto&&...) { throw EPXException("No"); });
            EXPECT_THROW(view.RotateTool().SetRotation(30), EPXException);
        }};
    for (const auto& end : endings) {
        Key(Qt::Key_Right);
        end();
        EXPECT_EQ(view.Proc().UndoCount(), 0);
        // The one step that can be redone is the turn undone above. A new step would normally
        // clear the redo list, so a turn that comes to nothing has to leave the list as it was.
        EXPECT_EQ(view.Proc().RedoCount(), 1);
        EXPECT_TRUE(Picture().Equals(*before));
        EXPECT_TRUE(view.Selected());
        EXPECT_EQ(view.RotateTool().Rotation(), 0);
    }
}

// The key arrives in the middle of the undo, when the old turn is just being taken back. A quarter
// turn of the restored 400 x 300 picture is 300 wide. Had the key been added to the old turn, a
// half turn of width 400 would result.
TEST_F(PictureTools, ATurnInAHandlerOfAnUndoBeginsAnew) {
    view.SetMouseInteractGeneral({miRotateTool});
    Key(Qt::Key_Right);
    view.OnImageChange = [&](TPixolanView&) {
        // Removes itself first, because the turn made in the next line changes the image as well
        // and would call the handler again.
        view.OnImageChange = {};
        Key(Qt::Key_Right);
    };
    view.Proc().Undo();
    EXPECT_EQ(Picture().Width(), 300);
    view.Proc().Undo();
    EXPECT_TRUE(Picture().Equals(*Pattern(400, 300)));
}

// Progress is refused from 20 percent on, in the middle of the work. The picture must come back
// whole with automatic undo switched on or off, so the tool can't count on a recorded step for it.
TEST_F(PictureTools, ATurnThatIsCalledOffLeavesNothing) {
    const auto before = Pattern(400, 300);
    view.SetOnProgress([](void*, int percent) {
        if (percent >= 20)
            throw EPXException("Cancelled");
    });
    for (const bool hasUndo : {false, true}) {
        view.Assign(*before);
        // Assigning the picture is itself a change, so the mark is cleared before the turn that is
        // to be judged.
        view.SetModified(false);
        view.Proc().SetAutoUndo(hasUndo);
        view.SetMouseInteractGeneral({miRotateTool});
        EXPECT_THROW(view.RotateTool().SetRotation(30), EPXException);
        EXPECT_TRUE(Picture().Equals(*before));
        EXPECT_FALSE(view.Proc().CanUndo() || view.Modified());
        EXPECT_EQ(view.RotateTool().Rotation(), 0);
    }
}

// The handler destroys the view while its rotate tool is still at work. The tool has to notice and
// stop with EControlDestroyed.
TEST_F(PictureTools, NothingGoesOnWhenAHandlerOfATurnClosesTheView) {
    view.SetMouseInteractGeneral({miRotateTool});
    // After this reset the reference view is dead, which is why nothing follows the assertion
    // below.
    view.OnImageChange = [&](TPixolanView&) { owned.reset(); };
    bool handled = false;
    // The method of the tool is called directly, so the exception reaches the assertion without
    // passing through event delivery.
    EXPECT_THROW(view.RotateTool().VirtualKey(VK_RIGHT, 0, true, handled), EControlDestroyed);
}

// A program may remove the layer before the turn has ended.
TEST_F(PictureTools, ALayerThatIsRemovedWhileThePictureTurnsComesBack) {
    // Changes made by code are to be recorded too, since the removal inside the progress handler
    // must be undoable for the layer to come back.
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByCode});
    view.LayersAdd(pxsEllipse, Bounds(10, 10, 50, 50), clRed, 1, clNone);
    view.SetLayersCurrent(0);
    // Adding the ellipse must not be among the steps, or the loop at the end would undo that as
    // well and leave only the picture.
    view.Proc().ClearAllUndo();
    int removed = 0;
    view.SetOnProgress([&](void*, int) {
        // Progress is reported several times in a turn, and the check keeps the handler from
        // removing a layer that is already gone.
        if (view.LayersCount() > 1) {
            view.LayersRemove(1);
            ++removed;
        }
    });
    view.SetMouseInteractGeneral({miRotateTool});
    Key(Qt::Key_Right);
    // Leaving the tool finishes the turn, so the undo list is complete before it is unwound.
    view.SetMouseInteractGeneral({});
    EXPECT_EQ(removed, 1);
    while (view.Proc().CanUndo())
        view.Proc().Undo();
    EXPECT_EQ(view.LayersCount(), 2);
}

// The program handles other events while it reports progress.
TEST_F(PictureTools, WhatIsDoneWhileThePictureTurnsIsNotLost) {
    const auto before = Pattern(400, 300);
    const TPXBitmap other(200, 100, clRed);
    const std::function<void()> changes[] = {[&] { view.Assign(other); }, [&] { view.Proc().Negative(); },
                                             [&] { view.Proc().Undo(); }};
    // A handler changes the picture at the moment the turn is ready to be put in place. The
    // handler's change wins, the turn is dropped, and a later Escape must not bring back the
    // picture from before the turn.
    for (const auto& change : changes) {
        view.Assign(*before);
        view.SetMouseInteractGeneral({miRotateTool});
        std::optional<TPXBitmap> changed;
        view.SetOnProgress([&](void*, int percent) {
            if (percent < 100 || changed)
                return;
            // Marks the handler as used before the change runs, because a change such as Negative
            // may report progress itself and would come back in here.
            changed.emplace();
            change();
            changed->Assign(Picture());
        });
        view.RotateTool().SetFlipped(true);
        // The flip was asked for but has given way to the handler's change, so the tool must not
        // claim that it is in force.
        EXPECT_EQ(view.RotateTool().Flipped(), false);
        view.SetOnProgress({});
        Key(Qt::Key_Escape);
        EXPECT_TRUE(changed && Picture().Equals(*changed)) << &change - changes;
        view.SetMouseInteractGeneral({});
    }
}

// A handler opens a red picture of 200 x 100 while the tool still holds the old one for
// cancelling. The ellipse is there so that a turn also reports a change of layers, which is the
// second case.
TEST_F(PictureTools, NoOldOneComesBackOverAPictureThatAHandlerOpens) {
    const TPXBitmap other(200, 100, clRed);
    view.LayersAdd(pxsEllipse, Bounds(10, 10, 50, 50), clRed, 1, clNone);
    view.SetLayersCurrent(0);
    struct TCase {
        TPXMouseInteractItem Tool;
        int ChangeSource; // the kind of change at which the handler acts
    };
    for (const auto& [tool, heard] :
         {TCase{miRotateTool, pxicProcessed}, {miRotateTool, pxicLayers}, {miTransformTool, pxicPixels}}) {
        view.Assign(*Pattern(400, 300));
        view.SetMouseInteractGeneral({tool});
        // Before C++20 a lambda can't capture a structured binding directly, so the value is
        // copied into source.
        view.OnImageChangeEx = [&, source = heard](TPixolanView&, int changeSource) {
            if (changeSource != source)
                return;
            // The handler goes first, as Assign reports changes of its own and would call it
            // again.
            view.OnImageChangeEx = {};
            view.Assign(other);
        };
        if (tool == miRotateTool) {
            Key(Qt::Key_Right);
        } else {
            view.TransformTool().SetSelection(50, 50, 150, 150);
            view.TransformTool().SetGripRect(0, {60, 60});
        }
        // Escape is the moment when a tool would put its saved original back, here over the newly
        // opened picture.
        Key(Qt::Key_Escape);
        EXPECT_TRUE(Picture().Equals(other)) << int(tool) << ' ' << heard;
    }
}

// Moving another layer, unlike opening a picture, doesn't touch the pixels being warped. The warp
// therefore stays active, and Escape can still restore the original.
TEST_F(PictureTools, AWarpGoesOnWhileAHandlerMovesACaption) {
    view.LayersAdd(pxsEllipse, Bounds(10, 10, 50, 50), clRed, 1, clNone);
    view.SetLayersCurrent(0);
    view.SetMouseInteractGeneral({miTransformTool});
    view.TransformTool().SetSelection(50, 50, 150, 150);
    view.OnImageChange = [&](TPixolanView&) {
        view.OnImageChange = {};
        view.GetLayer(1).SetBounds(20, 10, 50, 50);
        view.Update();
    };
    view.TransformTool().SetGripRect(0, {60, 60});
    EXPECT_TRUE(view.TransformTool().Selected());
    Key(Qt::Key_Escape);
    EXPECT_TRUE(Picture().Equals(*Pattern(400, 300)));
}

// The undo arrives while the button is down. The tool first has to complete the turn at the last
// position of the mouse as one step, and then that step is undone. Redo shows the difference: it
// must give the 30 degrees in full quality, even where the last draft showed 20.
TEST_F(PictureTools, AnUndoDuringADragTakesTheWholeTurnBack) {
    view.LayersAdd(pxsEllipse, Bounds(10, 10, 50, 50), clRed, 1, clNone);
    view.SetLayersCurrent(0);
    view.RotateTool().AntialiasMode = pxrBilinear;
    TPXBitmap turned(*Pattern(400, 300));
    turned.Rotate(30, pxrBilinear, view.Background());
    for (const bool sawPreview : {false, true}) {
        view.Proc().ClearAllUndo();
        view.Proc().SaveUndo(pxuImage); // an older step, which stays
        view.SetMouseInteractGeneral({miRotateTool});
        Press({100, 250});
        Move({120, 250});
        ASSERT_TRUE(!sawPreview || WaitUntil([&] { return Picture().Width() != 400; }));
        Move({130, 250}); // isn't shown yet
        view.Proc().Undo();
        Release({130, 250});
        EXPECT_TRUE(Picture().Equals(*Pattern(400, 300))) << sawPreview;
        // The older step saved above is all that is left, so the drag neither used it up nor left
        // a second one.
        EXPECT_EQ(view.Proc().UndoCount(), 1);
        view.Proc().Redo();
        EXPECT_TRUE(Picture().Equals(turned)) << sawPreview; // not a draft
        // Brings the unturned pattern back for the second round.
        view.Proc().Undo();
    }
}

TEST_F(PictureTools, ATurnThatGoesBackOrIsGivenUpIsNoStep) {
    // One undone step fills the redo list, and its survival proves below that the drag recorded
    // nothing.
    view.Proc().Negative();
    view.Proc().Undo();
    view.SetModified(false);
    for (const bool isShown : {false, true}) {
        view.SetMouseInteractGeneral({miRotateTool});
        Press({50, 50});
        Move({60, 50});
        // A drawn draft has recorded an undo step. When the mouse returns to its start, that step
        // has to be withdrawn again.
        ASSERT_TRUE(!isShown || WaitUntil([&] { return view.Proc().CanUndo(); }));
        Move({50, 50});
        // The condition holds after 100 ms and not before, so this wait just gives a pending draft
        // of the returned mouse time to be drawn.
        const QDeadlineTimer shown(100);
        WaitUntil([&] { return shown.hasExpired(); });
        Release({50, 50});
        EXPECT_FALSE(view.Modified() || view.Proc().CanUndo()) << isShown;
        EXPECT_TRUE(view.Proc().CanRedo()) << isShown;
    }
    // This handler takes back the step at the very moment it is saved. The turn loses its ground
    // and must end without a change.
    view.SetOnSaveUndo([](TPixolanProc& proc, TPXUndoSource) { proc.Undo(); });
    view.RotateTool().SetRotation(30);
    EXPECT_FALSE(view.Modified() || view.Proc().CanUndo());
}

// Runs the same change twice, once after a direct turn by 30 degrees and once in the middle of a
// drag to 30 degrees, and compares the results. A change that found the 20 degree draft would give
// another hash or another place for the caption.
TEST_F(PictureTools, WhatIsBegunDuringADragWorksOnTheWholeTurn) {
    view.RotateTool().AntialiasMode = pxrBilinear;
    const std::function<void()> changes[] = {
        [&] { view.Proc().Negative(); },
        [&] { view.LayersAdd(pxsEllipse, Bounds(50, 50, 50, 50), clLime, 1, clNone); },
        [&] { view.SetLayersCurrent(1); }, [&] { view.FinishEditing(); }};
    for (const auto& change : changes) {
        // Builds everything anew for each run, as the change and the turn both leave traces. The
        // button is released in both runs, also in the one that never pressed it, so that they
        // differ in nothing but the turn.
        const auto stateAfter = [&](const std::function<void()>& turn) {
            view.LayersClear(false);
            view.Assign(*Pattern(400, 300));
            view.LayersAdd(pxsEllipse, Bounds(10, 10, 50, 50), clRed, 1, clNone);
            view.SetLayersCurrent(0);
            view.SetMouseInteractGeneral({miRotateTool});
            turn();
            change();
            Release({130, 250});
            const TPXLayer& caption = view.GetLayer(1);
            return std::tuple(view.GetLayer(0).Bitmap()->GetHash(QCryptographicHash::Md5, 0, true),
                              caption.PosXD(), caption.PosYD(), view.LayersCount());
        };
        const auto expected = stateAfter([&] { view.RotateTool().SetRotation(30); });
        EXPECT_EQ(stateAfter([&] {
                      Press({100, 250});
                      Move({120, 250});
                      // Waits until a draft has replaced the picture. Otherwise the change would
                      // meet the original, and the harder case would go untested.
                      EXPECT_TRUE(WaitUntil([&] { return Picture().Width() != 400; }));
                      Move({130, 250});
                  }),
                  expected)
            << &change - changes;
    }
}

// The filter has already started when its save handler moves the mouse and lets a draft appear.
// Negative must still work on the complete turn, which the final width proves, since a reduced
// draft would have another one.
TEST_F(PictureTools, AFilterFindsNoDraftOfADragThatBeganWithIt) {
    view.SetMouseInteractGeneral({miRotateTool});
    view.RotateTool().FastPreview = true;
    view.SetZoom(40);
    TPXBitmap turned(*Pattern(400, 300));
    turned.Rotate(30, pxrNone, clWhite);
    Press({100, 250});
    view.Proc().OnSaveUndo = [&](TPixolanProc& proc, TPXUndoSource) {
        // The turn saves an undo step too, so the handler takes itself off before it moves the
        // mouse.
        proc.OnSaveUndo = {};
        Move({130, 250});
        EXPECT_TRUE(WaitUntil([&] { return Picture().Width() != 400; }));
    };
    view.Proc().Negative();
    Release({130, 250});
    EXPECT_EQ(Picture().Width(), turned.Width());
    // Goes straight back to the first picture, however many steps the turn and the filter have
    // made.
    view.Proc().UndoAt(view.Proc().UndoCount() - 1);
    EXPECT_TRUE(Picture().Equals(*Pattern(400, 300)));
}

// Moving the caption by code settles the drag at what is on the screen at that moment. The result
// is therefore a turn by 20 degrees, though the mouse has already reached 30, and the caption
// keeps its new place.
TEST_F(PictureTools, ACaptionThatIsMovedDuringADragStaysThere) {
    view.LayersAdd(pxsEllipse, Bounds(10, 10, 50, 50), clRed, 1, clNone);
    view.SetLayersCurrent(0);
    view.SetMouseInteractGeneral({miRotateTool});
    view.RotateTool().AntialiasMode = pxrBilinear;
    TPXBitmap turned(*Pattern(400, 300));
    turned.Rotate(20, pxrBilinear, view.Background());
    Press({100, 250});
    Move({120, 250});
    ASSERT_TRUE(WaitUntil([&] { return Picture().Width() != 400; }));
    Move({130, 250}); // isn't shown yet
    TPXLayer& caption = view.GetLayer(1);
    // Taken from the already turned state, so the new place is 5 pixels to the right of where the
    // draft has put the caption.
    const double x = caption.PosXD() + 5, y = caption.PosYD();
    caption.SetBounds(x, y, 50, 50);
    view.Update();
    Release({130, 250});
    EXPECT_EQ(caption.PosXD(), x);
    EXPECT_EQ(caption.PosYD(), y);
    EXPECT_TRUE(Picture().Equals(turned)) << "under it";
}

TEST_F(PictureTools, AKeyDuringATurnIsNotAddedToIt) {
    view.SetMouseInteractGeneral({miRotateTool});
    Key(Qt::Key_Up);
    bool isPressed = false;
    view.SetOnProgress([&](void*, int percent) {
        // The flag is read only when percent is 100, so earlier reports don't use it up. The key
        // is sent once, although the turn that it starts reports progress as well.
        if (percent == 100 && !std::exchange(isPressed, true))
            Key(Qt::Key_Right);
    });
    Key(Qt::Key_Right);
    EXPECT_EQ(view.RotateTool().Rotation(), 180);
    TPXBitmap turned(*Pattern(400, 300));
    // A vertical flip followed by a half turn equals a horizontal flip: (0, 0) goes to (0, 299)
    // and from there to (399, 0).
    turned.Flip(fdHorizontal);
    EXPECT_TRUE(Picture().Equals(turned));
}

// The mouse moves on and is released while the turn to 20 degrees is still being computed. The 30
// degrees must follow after it, and both together make one step.
TEST_F(PictureTools, ADragWaitsForTheTurnBefore) {
    const auto before = Pattern(400, 300);
    view.SetMouseInteractGeneral({miRotateTool});
    Press({100, 250});
    Move({120, 250});
    bool isReleased = false;
    view.SetOnProgress([&](void*, int percent) {
        if (percent == 100 || std::exchange(isReleased, true))
            return;
        Move({130, 250});
        // Gives a timer for the next draft time to run out, so that processEvents can deliver it
        // in the middle of the running turn.
        QThread::msleep(20);
        QCoreApplication::processEvents();
        Release({130, 250});
    });
    TPXBitmap turned(*before);
    turned.Rotate(30, pxrNone, view.Background());
    EXPECT_TRUE(WaitUntil([&] { return Picture().Equals(turned); }));
    EXPECT_EQ(view.Proc().UndoCount(), 1);
}

TEST_F(PictureTools, AFillStartsUnderTheMouseAlsoInASelection) {
    view.Assign(TPXBitmap(400, 300, clWhite));
    // The black line splits the selection into two white parts, which shows whether the fill stops
    // at a border of another colour.
    Picture().FillRect(200, 0, 201, 299, clBlack);
    view.SetMouseInteractGeneral({miColorFill});
    view.FillTool().ColorFillValue = clRed;
    view.Select(150, 100, 350, 200);
    view.Repaint();
    // Outside the selection a click fills nothing. The press ended by Escape and the right button
    // must not fill either, so the undo count is still 0 after all three.
    Click({50, 50});
    Press({160, 110});
    Key(Qt::Key_Escape);
    Release({160, 110});
    Click({160, 110}, Qt::RightButton); // opens a menu
    EXPECT_EQ(view.Proc().UndoCount(), 0);
    Click({160, 110});
    EXPECT_EQ(Picture().Pixels(190, 190).ToColor(), clRed);
    EXPECT_EQ(Picture().Pixels(210, 190).ToColor(), clWhite);
    // Column 140 is as white as the start of the fill and touches it, but it lies left of the
    // selection, which begins at 150.
    EXPECT_EQ(Picture().Pixels(140, 190).ToColor(), clWhite);

    // With Alt the fill makes pixels transparent instead of red. It starts right of the line, so
    // the red part on the left keeps its full alpha.
    held = Qt::AltModifier;
    Click({300, 110});
    EXPECT_EQ(Picture().Alpha(210, 190), 0);
    EXPECT_EQ(Picture().Alpha(190, 190), 255);
}

// At (50, 50) both the picture and the left half of the upper layer are transparent, so no visible
// pixel decides which layer is meant. The chosen layer gets the colour and stays chosen, also when
// it is the lower one.
TEST_F(PictureTools, AFillColorsTheChosenLayerWhereAllAreTransparent) {
    view.Assign(TPXBitmap(400, 300, clWhite));
    Picture().AlphaFill(0);
    TPXBitmap cutOut(400, 300, clLime);
    cutOut.AlphaFillRect(0, 0, 199, 299, 0);
    view.LayersAdd(cutOut, 0, 0);
    view.SetMouseInteractGeneral({miColorFill});
    view.FillTool().ColorFillValue = clRed;
    for (const int chosen : {1, 0}) {
        view.SetLayersCurrent(chosen);
        view.Repaint();
        Click({50, 50});
        for (const int layer : {0, 1}) {
            EXPECT_EQ(view.GetLayer(layer).Bitmap()->Alpha(50, 50), layer == chosen ? 255 : 0) << chosen;
            EXPECT_EQ(view.GetLayer(layer).Selected(), layer == chosen) << chosen;
        }
        // Makes the spot transparent in both layers again before the other one is chosen.
        view.Proc().Undo();
    }
}

TEST_F(PictureTools, AFillLeavesAHiddenLayer) {
    view.Assign(TPXBitmap(400, 300, clWhite));
    TPXBitmap above(400, 300, clLime);
    view.LayersAdd(above, 0, 0);
    view.SetMouseInteractGeneral({miColorFill});
    view.FillTool().ColorFillValue = clRed;
    // With alpha 0 all pixels are transparent, the case in which the chosen layer would be filled.
    // As that layer is hidden, the colour must go to the picture below here too.
    for (const uint8_t alpha : {255, 0}) {
        for (const int layer : {0, 1})
            view.GetLayer(layer).Bitmap()->AlphaFill(alpha);
        view.SetLayersCurrent(1);
        view.GetLayer(1).SetVisible(false);
        view.Repaint();
        Click({50, 50});
        EXPECT_EQ(view.GetLayer(0).Bitmap()->Pixels(50, 50).ToColor(), clRed) << int(alpha);
        EXPECT_EQ(view.GetLayer(1).Bitmap()->Pixels(50, 50).ToColor(), clLime) << int(alpha);
        view.Proc().Undo();
    }
}

// A mask can be chosen while it is invisible. Unlike an ordinary hidden layer it does receive the
// fill, and the picture below keeps its hash.
TEST_F(PictureTools, AFillColorsAMaskThatIsChosenAlone) {
    TPXBitmap mask(400, 300, clWhite);
    view.LayersAdd(mask, 0, 0);
    view.GetLayer(1).SetIsMask(true);
    view.GetLayer(1).SetVisible(false);
    view.SetLayersSelectedList({1});
    view.SetMouseInteractGeneral({miColorFill});
    view.FillTool().ColorFillValue = clBlack;
    const QByteArray before = view.GetLayer(0).Bitmap()->GetHash(QCryptographicHash::Md5, 0, true);
    Click({50, 50});
    EXPECT_EQ(view.GetLayer(1).Bitmap()->Pixels(50, 50).ToColor(), clBlack);
    EXPECT_EQ(view.GetLayer(0).Bitmap()->GetHash(QCryptographicHash::Md5, 0, true), before);
}

TEST_F(PictureTools, ThePickerReadsTheLayerUnderTheMouseAndHandsTheMouseBack) {
    TPXBitmap patch(20, 20, clLime);
    view.LayersAdd(patch, 300, 200);
    // The brush comes first so that it is the tool to which the picker returns.
    view.SetMouseInteractGeneral({miBrushTool});
    view.SetMouseInteractGeneral({miColorPicker});
    view.Repaint();
    Click({310, 210}, Qt::RightButton);
    // The patch under the mouse is lime. The brush is still black, so the right button has picked
    // nothing.
    EXPECT_EQ(view.BrushTool().BrushColor, clBlack);
    view.FillTool().ResetAfterColorSelect = true;
    // This point is beside the patch, so the colour must come from the picture itself.
    Click({250, 100});
    EXPECT_EQ(view.BrushTool().BrushColor, view.GetLayer(0).Bitmap()->Pixels(250, 100).ToColor());
    EXPECT_TRUE(view.BrushTool().Enabled());
}
