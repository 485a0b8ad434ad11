/*
 * Checks the frame around the picture operations: undo and redo, the limits of a selection,
 * cancelling, and what a component is attached to. An operation works on a bitmap of its own and
 * writes it back on commit, while code that changes a picture directly must call SaveUndo first. A
 * fake document with several layers and a number per layer, its place, stands in for an editor;
 * its hash tells whether a state has really come back. Other tests make disk, memory or the undo
 * store run out, or throw from the progress handler, and then look at the picture and at both
 * lists.
 */
#include "bitmap/pxgdiplus.h"
#include "processing/pixolanproc.h"

#include "pictures.h"
#include "platform/controls/image_control.h"
#include "support/fake_view.h"
#include "support/full_disk.h"

namespace pixolan {

TEST(Undo, EditsOfSeveralLayersAndKindsComeBackOneByOneAndTogether) {
    // The fixed seed gives the same series of edits in each run, so a failure can be repeated.
    std::mt19937 random(4);
    TFakeDocument document;
    // The limit of 300 is above the 200 edits, so no step is dropped and the first state can be
    // reached again.
    auto proc = NewProc(document, 300);
    std::vector<QByteArray> states{document.Hash()};
    for (int i = 0; i < 200; ++i) {
        document.Current = int(random() % 3);
        switch (random() % 5) {
        case 0:
            proc->Flip(random() % 2 ? fdHorizontal : fdVertical);
            break;
        case 1:
            proc->ImageResize(10 + int(random() % 20), 10 + int(random() % 20), pxhCenter, pxvTop,
                              int(random() % 256), random() & 0xFFFFFF);
            break;
        case 2:
            // A step of this kind has to bring back the places of the layers, since the place that
            // changes may belong to a layer other than the current one.
            proc->SaveUndo("Move", pxuLayer);
            document.Places[random() % 3] = int(random());
            break;
        case 3:
            proc->SaveUndo("Draw", pxuImage);
            document.Layers[size_t(document.Current)].SetPixels(int(random() % 10), int(random() % 10),
                                                                {uint8_t(random()), 1, 2});
            break;
        case 4:
            // Both the place and the picture change here, so one step has to hold both.
            proc->SaveUndo("Crop", pxuFullLayer);
            document.Places[size_t(document.Current)] = int(random());
            document.Layers[size_t(document.Current)].Allocate(10 + int(random() % 9), 12, px24RGB, clRed);
            break;
        }
        // The list of states begins with the unchanged document, so it is one longer than the undo
        // list. After an edit that added a step, the two counts are equal until the new state is
        // stored.
        if (proc->UndoCount() == int(states.size()))
            states.push_back(document.Hash());
        else // the picture was resized to the same size
            ASSERT_EQ(document.Hash(), states.back());
    }
    int last = int(states.size()) - 1;
    ASSERT_GT(last, 190);
    // Steps must go back to the layer they came from, whichever layer is current when they are
    // undone.
    document.Current = 1;
    for (int at = last; at > 0; --at) {
        ASSERT_EQ(document.Hash(), states[size_t(at)]) << at;
        proc->Undo();
    }
    EXPECT_EQ(document.Hash(), states[0]);
    EXPECT_FALSE(proc->CanUndo());
    for (int at = 1; at <= last; ++at) {
        proc->Redo();
        ASSERT_EQ(document.Hash(), states[size_t(at)]) << at;
    }
    // Index 0 is the latest step, so UndoAt(n) takes back n + 1 steps. With last = 195,
    // UndoAt(144) takes back 145 and ends at state 50; RedoAt(99) then repeats 100 and ends at
    // 150.
    proc->UndoAt(last - 51);
    EXPECT_EQ(document.Hash(), states[50]);
    proc->RedoAt(99);
    EXPECT_EQ(document.Hash(), states[150]);
    EXPECT_EQ(proc->RedoCount(), last - 150);
}

TEST(Undo, LimitAndRefusedOperations) {
    TPXBitmap image(20, 10, clRed);
    TPixolanProc proc(image);
    proc.SetAutoUndo(true);
    proc.RotateAndCrop(10, pxrBilinear);
    EXPECT_EQ(proc.UndoCount(), 1);
    proc.Undo();
    EXPECT_TRUE(image.IsSize(20, 10)) << "one command is one step";

    // Leaves one step to redo and none to undo. An operation that wrongly saved a step would show
    // in one of the two counts below.
    proc.Flip(fdVertical);
    proc.Undo();
    image.SetPixelFormat(px8g);
    proc.SetAutoConvertFormat(false);
    EXPECT_EQ(proc.ConvertToBWThreshold(100), -1);
    proc.ConvertTo(2000, pxThreshold);
    // The last column and row are included, so this is the whole picture of 20 x 10 and nothing is
    // cut off.
    proc.Crop(0, 0, 19, 9);
    proc.SetAutoConvertFormat(true);
    // The four points lie on one line and enclose no area, as do the corners in the next call.
    proc.Crop(std::array<TDPoint, 4>{TDPoint(1, 1), TDPoint(3, 3), TDPoint(5, 5), TDPoint(8, 8)});
    proc.PerspectiveDraw(TPXBitmap(4, 4, clBlue), {1, 1, 3, 3, 5, 5, 8, 8});
    EXPECT_EQ(proc.UndoCount(), 0);
    EXPECT_EQ(proc.RedoCount(), 1) << "what does nothing leaves the history alone";

    // A negative limit acts like 0: the flip is carried out, but no step is kept.
    proc.SetUndoLimit(-5);
    proc.Flip(fdVertical);
    EXPECT_EQ(proc.UndoCount(), 0);
}

TEST(Undo, WhatHasBecomeTinyIsRedone) {
    for (const TSize size : {TSize{1, 10}, TSize{1, 1}}) {
        TPXBitmap image(20, 10, clRed);
        TPixolanProc proc(image);
        proc.SetAutoUndo(true);
        // Crop includes its right and bottom edges, hence the - 1.
        proc.Crop(0, 0, size.Width - 1, size.Height - 1);
        proc.Undo();
        EXPECT_TRUE(image.IsSize(20, 10));
        proc.Redo();
        EXPECT_TRUE(image.IsSize(size.Width, size.Height));
    }
}

#ifndef __SANITIZE_ADDRESS__
TEST(Undo, NeedsNoRoom) {
    for (const TPXUndoSource source : {pxuImage, pxuFullLayer}) {
        SCOPED_TRACE(int(source));
        TFakeDocument document;
        TPXBitmap& image = document.Layers[0];
        // The pixels take 6000 * 4000 * 3 = 72 million bytes, far more than the 8 MiB allowed
        // below. Undoing therefore can't rely on a second copy of the large picture, in memory or
        // on disk.
        image.Allocate(6000, 4000, px24RGB);
        image.GradientFill(clBlack, clWhite, gdHorizontal);
        const auto proc = NewProc(document, 1);
        const QByteArray large = document.Hash();
        proc->SaveUndo("Crop", source);
        image.Resize(300, 200);
        // Only a full layer step covers the place as well, so for a picture step the place must
        // stay as it was.
        document.Places[2] = source == pxuFullLayer ? 9 : 0;
        const QByteArray small = document.Hash();
        // The second round shows that the way back, stored while there was no room, is itself
        // complete.
        for (int i = 0; i < 2; ++i) {
            {
                // The limits end with this block, before the hash is calculated and the results
                // are compared.
                const TFullDisk disk(0);
                const TFullMemory memory(8 << 20);
                proc->Undo();
            }
            EXPECT_EQ(document.Hash(), large);
            EXPECT_EQ(proc->RedoCount(), 1);
            {
                const TFullDisk disk(0);
                const TFullMemory memory(8 << 20);
                proc->Redo();
            }
            EXPECT_EQ(document.Hash(), small);
            EXPECT_EQ(proc->UndoCount(), 1);
        }
    }
}
#endif

TEST(Undo, TakesNoOlderStepInPlaceOfOneThatHadNoRoom) {
    constexpr int Always = 1000;
    const struct {
        // After five changes and one undo, four steps are left and the place is 4. One failed save
        // still gives 4 + 1 = 5 steps. Two failures cost half of the four, so 2 + 1 = 3 remain. If
        // nothing can be saved, the list is empty.
        const char* Name;
        // Steps: the number that is left; Place: the state after undoing the last change
        int SavesWithoutRoom, Steps, Place;
    } cases[] = {{"the other place has room", 1, 5, 4},
                 {"half of the steps make room", 2, 3, 4},
                 {"there is none at all", Always, 0, 5}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Name);
        TFakeDocument document;
        const auto proc = NewProc(document, 10);
        const auto change = [&] {
            proc->SaveUndo(pxuLayer);
            ++document.Places[0];
        };
        for (int i = 0; i < 5; ++i)
            change();
        proc->Undo();
        document.SavesWithoutRoom = c.SavesWithoutRoom;
        change();
        EXPECT_EQ(proc->UndoCount(), c.Steps);
        EXPECT_FALSE(proc->CanRedo());
        document.SavesWithoutRoom = 0;
        // With an empty list this must do nothing, so the place stays 5. Taking an older step
        // instead would jump over the change that could not be saved.
        proc->Undo();
        EXPECT_EQ(document.Places[0], c.Place);
    }

    // If there is no room to store the way back, redoing also makes undoing impossible.
    TFakeDocument document;
    const auto proc = NewProc(document, 10);
    for (const TPXUndoSource source : {pxuImage, pxuLayer}) {
        proc->SaveUndo(source);
        document.Places[0] = source;
    }
    proc->Undo();
    document.SavesWithoutRoom = Always;
    proc->Redo();
    EXPECT_EQ(document.Places[0], pxuLayer);
    // The older step is gone as well, because undoing it now would skip the change that was just
    // redone.
    EXPECT_FALSE(proc->CanUndo());
}

TEST(Undo, BringsARectangleBack) {
    TPXBitmap image(10, 10, clWhite);
    TPixolanProc proc(image);
    proc.SaveUndo();
    image.Fill(clBlack);
    // The corners may be given in any order and are both included, so this restores columns 2 to 6
    // and rows 3 to 7. The step stays in the list.
    proc.UndoRect(6, 7, 2, 3);
    EXPECT_EQ(image.Pixels(2, 3).ToColor(), clWhite);
    EXPECT_EQ(image.Pixels(6, 7).ToColor(), clWhite);
    EXPECT_EQ(image.Pixels(7, 7).ToColor(), clBlack);
    EXPECT_EQ(proc.UndoCount(), 1);
}

TEST(Operations, ChangeOnlyWhatIsSelected) {
    TFakeDocument document;
    document.Select({3, 4, 7, 9});
    auto proc = NewProc(document, 1);
    // The selection is given with its last column and row, but SelectedRect has the right and
    // bottom edges one further.
    EXPECT_EQ(proc->SelectedRect(), (TRect{3, 4, 8, 10}));
    {
        auto operation = proc->BeginImageProcessing({px24RGB}, QStringLiteral("Test"), 1);
        ASSERT_TRUE(operation);
        EXPECT_TRUE(operation.Bitmap().IsSize(5, 6));
        // The region counts from the corner of the operation's own bitmap, not from that of the
        // picture.
        EXPECT_EQ(operation.Region(), (TRect{0, 0, 5, 6}));
        operation.Bitmap().Fill(clRed);
        operation.Bitmap().AlphaFill(0);
        operation.Commit();
    }
    TPXBitmap& image = document.Layers[0];
    EXPECT_EQ(image.Pixels(3, 4).ToColor(), clRed);
    EXPECT_EQ(image.Pixels(7, 9).ToColor(), clRed);
    EXPECT_EQ(image.Pixels(8, 9).ToColor(), clWhite);
    EXPECT_EQ(image.Alpha(3, 4), 0);
    EXPECT_EQ(image.Alpha(2, 4), 255);

    // Making the picture opaque again is a change as well.
    auto operation = proc->BeginImageProcessing({px24RGB}, QStringLiteral("Test"), 1);
    operation.Bitmap().AlphaFill(255);
    operation.Commit();
    EXPECT_EQ(image.Alpha(3, 4), 255);
}

TEST(Operations, EndWithTheirScope) {
    TPXBitmap image(10, 10, clWhite);
    TPixolanProc proc(image);
    try {
        auto operation = proc.BeginImageProcessing({}, QStringLiteral("Test"), 1);
        EXPECT_EQ(proc.ProgressTask(), pxtProcessing);
        // This is not an EPXException, so the task must be reset by leaving the scope and not by a
        // handler for one type of error.
        throw 1;
    } catch (int) {
    }
    EXPECT_EQ(proc.ProgressTask(), pxtUnknown);
    proc.SetAttachedPXBitmap(nullptr);
    EXPECT_THROW(proc.BeginImageAnalysis({}), EPXException);
    EXPECT_FALSE(proc.PrepareProcBitmap({}, false));
}

TEST(Attachment, SurvivesWhatItWasAttachedTo) {
    TPixolanProc proc;
    auto document = std::make_unique<TFakeDocument>();
    proc.AttachView(std::make_unique<TFakeView>(*document));
    EXPECT_EQ(proc.Background(), clBlue);
    // The announcement has to come while the document still exists; afterwards the component goes
    // on with a bitmap of its own.
    document->OnBitmapChange(true);
    document.reset();
    proc.ImageResize(5, 5, pxhLeft, pxvTop);
    EXPECT_TRUE(proc.AttachedPXBitmap()->IsSize(5, 5));

    auto control = std::make_unique<TImage>();
    control->Bitmap() = TBitmap(8, 6, pf24bit);
    proc.SetAttachedTImage(control.get());
    proc.Rotate(90);
    EXPECT_EQ(control->Bitmap().Width(), 6);
    // The drawing is written to the control when it ends.
    proc.AttachedPXBitmap()->PXCanvas().DrawLine(0, 0, 3, 3);
    control.reset();
    proc.ImageResize(7, 7, pxhLeft, pxvTop);
    EXPECT_TRUE(proc.AttachedPXBitmap()->IsSize(7, 7));
}

TEST(Operations, AConversionThatIsCancelledLeavesThePictureAndItsWindowOfValues) {
    for (const TPXPixelFormat format : {px8p, px1g}) {
        TPXBitmap image(4, 60, px8g, 100);
        image.SetWhiteValue(200);
        const TPXBitmap before(image);
        TPixolanProc proc(image);
        proc.OnProgress = [](void*, int) { throw EPXException("Cancelled"); };
        EXPECT_THROW(proc.ConvertTo(format, pxptFixedGray256, pxdtSolid), EPXException);
        EXPECT_TRUE(image.Equals(before) && image.WhiteValue() == 200);
        proc.OnProgress = {};
        proc.ConvertTo(format, pxptFixedGray256, pxdtSolid);
        // The window of values ends at 200, so 100 becomes 100 * 255 / 200 = 127.5, rounded to
        // 128, and with one bit that counts as white. The window is then used up, and both of its
        // ends are equal.
        EXPECT_EQ(image.Pixels(0, 0).g, format == px8p ? 128 : 255);
        EXPECT_EQ(image.BlackValue(), image.WhiteValue());
    }
}

// The operation is cancelled half-way, when some rows have already been changed.
TEST(Undo, AnOperationThatAHandlerCallsOffLeavesThePictureAndBothLists) {
    const std::pair<const char*, std::function<void(TPixolanProc&)>> operations[] = {
        {"transparent colour", [](TPixolanProc& proc) { proc.SetTransparentColors(clWhite, clWhite, 0); }},
        {"gamma", [](TPixolanProc& proc) { proc.GammaCorrect(2, {pxcRed}); }},
        {"blur", [](TPixolanProc& proc) { proc.Blur(3); }},
        {"swirl", [](TPixolanProc& proc) { proc.Swirl(1); }},
    };
    for (const auto& [name, work] : operations) {
        SCOPED_TRACE(name);
        // The white left half gives the transparent colour something to change, and the gradient
        // on the right does the same for the other operations.
        TPXBitmap image(40, 200, px24RGB);
        for (int y = 0; y < 200; ++y)
            for (int x = 0; x < 40; ++x)
                image.SetPixels(x, y, x < 20 ? TRGB{255, 255, 255} : TRGB{uint8_t(x * 3), 90, uint8_t(y)});
        TPixolanProc proc(image);
        proc.SetAutoUndo(true);
        proc.SetUndoLimit(2);
        // The limit keeps two of the three steps. After one undo each list holds one, so a step
        // wrongly added or a redo list wrongly emptied would be seen.
        for (int i = 0; i < 3; ++i)
            proc.Negative();
        proc.Undo();
        const TPXBitmap before(image);
        proc.OnProgress = [](void*, int percent) {
            if (percent >= 50)
                throw EPXException("Cancelled");
        };
        EXPECT_THROW(work(proc), EPXException);
        EXPECT_TRUE(image.Equals(before) && !image.HasAlphaChannel());
        EXPECT_EQ(proc.UndoCount(), 1);
        EXPECT_EQ(proc.RedoCount(), 1);
    }
}

TEST(Undo, AHandlerMayRestoreInItsPlace) {
    TPXBitmap image(4, 4, clWhite);
    TPixolanProc proc(image);
    proc.SetAutoUndo(true);
    proc.Negative();
    proc.OnUndoRedo = [](TPixolanProc&, bool isUndo, TPXUndoEntry& entry, bool& handled) {
        // A handled step is not restored by the component, so the picture stays black below, yet
        // the step still moves to the redo list.
        handled = isUndo && entry.Info.Operation == pxopNegative;
    };
    proc.Undo();
    EXPECT_EQ(image.Pixels(0, 0).ToColor(), clBlack);
    EXPECT_EQ(proc.RedoCount(), 1);
}

TEST(Attachment, ATBitmapRefusesFormatsItLacksAndFollowsAView) {
    TBitmap bitmap(8, 6, pf24bit);
    TPixolanProc proc(bitmap);
    for (TPXPixelFormat format : {px16g, pxCMYK, px48RGB})
        EXPECT_FALSE(proc.ConvertTo(format, pxptFixedBW, pxdtSolid)) << format;
    EXPECT_TRUE(proc.ConvertTo(px8g, pxptFixedBW, pxdtSolid));

    TFakeDocument document;
    document.Layers[0].SetAlpha(0, 0, 7);
    proc.AttachView(std::make_unique<TFakeView>(document));
    document.OnBitmapChange(false);
    // The bitmap takes the size of the layer as soon as the view reports a change, and follows it
    // again after the rotation.
    EXPECT_EQ(bitmap.Width(), 16);
    proc.OnProgress = [&](void* sender, int) { EXPECT_EQ(sender, &proc); };
    proc.Rotate(33);
    EXPECT_EQ(bitmap.Width(), document.Layers[0].Width());
    EXPECT_TRUE(document.Layers[0].HasAlphaChannel());
    // The document is declared after the component and so destroyed before it; the view that
    // refers to it must be detached first.
    proc.AttachView(nullptr);
}

}
