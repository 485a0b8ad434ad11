// Work that ends early must leave nothing behind: pictures, layers, undo steps and `Modified` are as before.
#include <gtest/gtest.h>

#include "bitmap/mask/mask.h"
#include "platform/files/streams.h"
#include "processing/pixolanproc.h"
#include "support/full_disk.h"
#include "support/missing_block.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

namespace {

// One piece of work that a test runs on a prepared view. `Run` takes the whole view, so that work
// on pixels and work on layers go through the same loops. `Name` appears in the traces and also
// serves as a key: `APictureThatIsWholeIsNotToBeSaved` picks its operations by it.
struct TOperation {
    const char* Name;
    std::function<void(TPixolanView&)> Run;
};

std::vector<TOperation> OnPixels() {
    std::vector<TOperation> operations;
    // Takes a plain function pointer, so the lambdas below must capture nothing. The wrapper asks
    // the view for its `Proc()` only when the operation runs, so one list serves many views.
    const auto add = [&](const char* name, void (*run)(TPixolanProc&)) {
        operations.push_back({name, [run](TPixolanView& view) { run(view.Proc()); }});
    };
    add("Negative", [](TPixolanProc& p) { p.Negative(); });
    add("GammaCorrect", [](TPixolanProc& p) { p.GammaCorrect(2, {pxcRed}); });
    add("Contrast", [](TPixolanProc& p) { p.Contrast(20); });
    add("HistAutoEqualize", [](TPixolanProc& p) { p.HistAutoEqualize(); });
    add("HSLvar", [](TPixolanProc& p) { p.HSLvar(10, 20, 30); });
    add("Colorize", [](TPixolanProc& p) { p.Colorize(90, 50, 1); });
    add("ConvertToGray", [](TPixolanProc& p) { p.ConvertToGray(); });
    add("ConvertTo", [](TPixolanProc& p) { p.ConvertTo(16, pxDithering); });
    add("ConvertToBWThreshold", [](TPixolanProc& p) { p.ConvertToBWThreshold(100); });
    add("SetTransparentColors", [](TPixolanProc& p) { p.SetTransparentColors(clBlack, clWhite, 9); });
    add("Blur", [](TPixolanProc& p) { p.Blur(3); });
    add("UnsharpMask", [](TPixolanProc& p) { p.UnsharpMask(3, 1, 0); });
    add("MedianFilter", [](TPixolanProc& p) { p.MedianFilter(3, 3, 0, 0, 1, 0, mfMedianFilter); });
    add("Maximum", [](TPixolanProc& p) { p.Maximum(2); });
    add("EdgeDetect_Sobel", [](TPixolanProc& p) { p.EdgeDetect_Sobel(); });
    add("Swirl", [](TPixolanProc& p) { p.Swirl(1); });
    add("Pixelize", [](TPixolanProc& p) { p.Pixelize(7, false); });
    add("AddSoftShadow", [](TPixolanProc& p) { p.AddSoftShadow(5, 4, 4); });
    add("Fill", [](TPixolanProc& p) { p.Fill(clRed, 0.5); });
    add("Rotate", [](TPixolanProc& p) { p.Rotate(17); });
    add("RotateAndCrop", [](TPixolanProc& p) { p.RotateAndCrop(17); });
    add("Flip", [](TPixolanProc& p) { p.Flip(fdHorizontal); });
    add("Crop", [](TPixolanProc& p) { p.Crop(10, 10, 90, 90); });
    add("Resample", [](TPixolanProc& p) { p.Resample(1.3, rfLanczos3); });
    add("MakeTile", [](TPixolanProc& p) { p.MakeTile(3, 2); });
    add("ImageResizeBorders", [](TPixolanProc& p) { p.ImageResizeBorders(9, 9, 9, 9); });
    return operations;
}

// Work that is started from the view and may touch several layers at once. `ForAll` runs this list
// twice, with the photograph and with the text as the current layer.
std::vector<TOperation> OnLayers() {
    return {
        {"LayersMerge", [](TPixolanView& v) { v.LayersMerge(TPXArrayOfInteger{}); }},
        {"LayersMergeAll", [](TPixolanView& v) { v.LayersMergeAll(false); }},
        {"LayersRemove", [](TPixolanView& v) { v.LayersRemove(0); }},
        {"LayersArrange", [](TPixolanView& v) { v.LayersArrange(0, 1, false); }},
        {"LayersAdd", [](TPixolanView& v) { v.LayersAdd(*v.GetLayer(0).Bitmap(), 5, 5); }},
        {"LayersCropBackground", [](TPixolanView& v) { v.LayersCropBackground(false, 255, true, true); }},
        {"LayersRotateAll", [](TPixolanView& v) { v.LayersRotateAll(30, false, true); }},
        {"LayersSizeAll", [](TPixolanView& v) { v.LayersSizeAll(1.5, 1.5, false, true, true); }},
        {"LayersRepositionAll", [](TPixolanView& v) { v.LayersRepositionAll(5, 5, false, false, false); }},
        {"LayersConvertToImageLayers", [](TPixolanView& v) { v.LayersConvertToImageLayers(pxliAll); }},
        {"LayersCreateFromAlpha", [](TPixolanView& v) { v.LayersCreateFromAlpha(); }},
        {"ChangeResolution", [](TPixolanView& v) { v.ChangeResolution(2 * v.DpiY(), rfLinear); }},
        {"LayersClear", [](TPixolanView& v) { v.LayersClear(true); }},
        {"CutToClipboard", [](TPixolanView& v) { v.Proc().CutToClipboard(pxcpLayer); }},
    };
}

// A snapshot taken before the work and again after it. Two snapshots are equal only if each field
// is, so a field added here is compared without further code.
struct TState {
    QStringList Layers;
    // Ids are kept instead of mere counts, so a step that was dropped and replaced by another one
    // shows up even though the number of steps is the same.
    std::vector<int> Undo, Redo; // the steps
    bool IsModified = false;

    bool operator==(const TState&) const = default;
};

// Flattens the layers into one list of strings, in layer order, so a missing, added or moved layer
// shifts the entries and the comparison fails. The selection is not asked for here; tests that
// care about it must check it themselves.
TState StateOf(TPixolanView& view) {
    TState state;
    for (int i = 0; i < view.LayersCount(); ++i) {
        TPXLayer& layer = view.GetLayer(i);
        QStringList properties;
        layer.GetProperties(properties);
        state.Layers << properties;
        // Only image layers add a hash of their pixels and their pixel format. The figure and the
        // text are compared by their properties alone.
        if (layer.Kind() == pxlkImage)
            state.Layers << layer.Bitmap()->GetHash(QCryptographicHash::Md5, 0, true)
                         << QString::number(layer.Bitmap()->PixelFormat());
    }
    state.Layers << QString::number(view.DpiX()) << QString::number(view.LayersCurrent());
    for (int i = 0; i < view.Proc().UndoCount(); ++i)
        state.Undo.push_back(view.Proc().GetUndoInfo(i).Id);
    for (int i = 0; i < view.Proc().RedoCount(); ++i)
        state.Redo.push_back(view.Proc().GetRedoInfo(i).Id);
    state.IsModified = view.Modified();
    return state;
}

struct TPhotograph : TPXBitmap {
    TPhotograph(int width, int height) : TPXBitmap(width, height, px24RGB) {
        GradientFill(clNavy, clYellow, gdVertical); // shows each row that was changed
        // The gradient runs from top to bottom and would look the same after mirroring left and
        // right. The green bar is off centre, at x 66 to 100 in a picture 200 wide, and so gives a
        // horizontal flip away.
        FillRect(width / 3, 0, width / 2, height - 1, clGreen);
    }
};

// Shows a photograph with a picture, a figure and a text on it, with one step to undo and one to redo. If
// `isModified`, a part is selected.
void Prepare(TPixolanView& view, bool hasUndo, bool isModified) {
    // Makes the photograph 200 x 150 and the tile 100 x 50 pixels. At 3 bytes a pixel that is
    // 90,000 and 15,000 bytes; the block sizes in the memory tests are to be read against these
    // numbers, so change them together.
    constexpr int size = 50;
    view.Assign(TPhotograph(4 * size, 3 * size));
    TPhotograph tile(2 * size, size);
    view.LayersAdd(tile, size / 4, size / 4);
    view.GetLayer(1).SetRotate(20);
    view.LayersAdd(pxsEllipse, Bounds(size, size, size, size), clNavy, 3, clAqua);
    view.LayersAdd(QStringLiteral("Words"), 14, clBlack, QString(), TFontStyles{}, size, size);
    // Adding layers may move the current one. The steps below are meant for the photograph, which
    // is layer 0.
    view.SetLayersCurrent(0);
    view.Update();
    view.Proc().SetUndoLimit(5);
    view.Proc().SetAutoUndo(true);
    // Two steps are recorded and the second is taken back: `Negative` stays as the step to undo
    // and `Flip` becomes the step to redo. Recording must be on for this, whatever `hasUndo` says.
    view.Proc().Negative();
    view.Proc().Flip(fdHorizontal);
    view.Proc().Undo();
    // Set only now, so that even a view that records no further steps has an undo and a redo step
    // that failed work could lose.
    view.Proc().SetAutoUndo(hasUndo);
    if (hasUndo)
        view.SetLayerOptions(view.LayerOptions() +
                             TPXLayerOptions{loAutoUndoChangesByCode, loAutoUndoChangesByUser});
    if (isModified)
        view.SelectEllipse(2 * size, size, 2 * size, size);
    // Must come last, since the preparation itself changes the picture and the flag.
    view.SetModified(isModified);
}

// Tells whether `work` threw. Objects that `work` declares, such as `TMissingBlock`, are destroyed
// before the handler is entered, so the caller compares states with memory and disk back to
// normal. Anything not derived from `std::exception` passes through and fails the test.
template <typename Work>
bool Fails(Work work) {
    try {
        work();
    } catch (const std::exception&) {
        return true;
    }
    return false;
}

// Runs `check` for each operation with undo on and off and with the view modified or not: 26
// operations on pixels and twice 14 on layers, times 4, make 216 runs. The minimum counts in the
// tests are to be seen against this number.
template <typename Check>
void ForAll(Check check) {
    // Layer indices that follow from the order in `Prepare`: photograph 0, tile 1, ellipse 2, text
    // 3.
    constexpr int photograph = 0, words = 3; // a text has no pixels
    // The first entry spells out `std::pair`, from which the element type is deduced; the braced
    // entries after it are converted to that type.
    for (const auto& [operations, current] :
         {std::pair{OnPixels(), photograph}, {OnLayers(), photograph}, {OnLayers(), words}})
        for (const TOperation& operation : operations)
            for (const bool hasUndo : {true, false})
                for (const bool isModified : {false, true}) {
                    SCOPED_TRACE(testing::Message() << operation.Name << (hasUndo ? ", undo" : "")
                                                    << (isModified ? ", modified" : ""));
                    // A new view for each run, so nothing that one operation leaves behind can
                    // reach the next.
                    TPixolanView view;
                    Prepare(view, hasUndo, isModified);
                    // `Prepare` has chosen the photograph for its own steps, so the layer under
                    // test is chosen after it.
                    view.SetLayersCurrent(current);
                    view.Update();
                    check(view, operation);
                }
}

}

TEST(Unfinished, WorkThatAHandlerCallsOffLeavesNothing) {
    int calledOff = 0;
    ForAll([&](TPixolanView& view, const TOperation& operation) {
        const TState before = StateOf(view);
        int calls = 0;
        // Throws from 20 percent on, when the work is under way, but not at 100, when it has been
        // done.
        view.SetOnProgress([&](void*, int percent) {
            if (percent >= 20 && percent < 100)
                throw EPXException("Cancelled");
        });
        // The first call passes and the second throws, so one layer may already have been changed
        // when the work is called off and has to be put back.
        view.OnLayerMoveSize = [&](auto&&...) {
            if (++calls == 2)
                throw EPXException("Cancelled");
        };
        view.OnLayerNotifyEx = [](TPixolanView&, int, TPXLayerEvent event) {
            if (event == pxlBeforeRemove)
                throw EPXException("Cancelled");
        };
        // An operation that calls none of these handlers at a throwing moment runs to its end and
        // is not judged. The count below ensures that enough of them were really interrupted.
        if (!Fails([&] { operation.Run(view); }))
            return;
        ++calledOff;
        EXPECT_TRUE(StateOf(view) == before);
        // A task still set here would mean that the view believes the work is going on.
        EXPECT_EQ(view.ProgressTask(), pxtUnknown);
    });
    EXPECT_GT(calledOff, 80);
}

TEST(Unfinished, WorkWhoseStepAHandlerRefusesLeavesNothing) {
    int refused = 0;
    ForAll([&](TPixolanView& view, const TOperation& operation) {
        const TState before = StateOf(view);
        // Set after the snapshot and after `Prepare`, whose own steps must be recorded
        // undisturbed.
        view.SetOnSaveUndo([](auto&&...) { throw EPXException("Refused"); });
        if (!Fails([&] { operation.Run(view); }))
            return;
        ++refused;
        EXPECT_TRUE(StateOf(view) == before);
    });
    EXPECT_GT(refused, 80);
}

// The owner destroys the view from within its own progress handler. There is no state left to
// compare: the work has to return or throw `EControlDestroyed`, and any other exception fails the
// test.
TEST(Unfinished, WorkEndsWithItsView) {
    int closed = 0;
    for (const TOperation& operation : OnPixels())
        for (const bool hasUndo : {true, false}) {
            SCOPED_TRACE(operation.Name);
            auto view = std::make_unique<TPixolanView>();
            Prepare(*view, hasUndo, false);
            // `reset()` empties the pointer before it deletes the view, so a further call finds
            // null and does nothing. Nothing may follow it in the handler, whose closure can go
            // together with the view.
            view->SetOnProgress([&](void*, int percent) {
                if (percent >= 20)
                    view.reset();
            });
            try {
                operation.Run(*view);
            } catch (const EControlDestroyed&) {
            }
            // Adds 1 if the view is gone. There are 26 operations with 2 settings each, so more
            // than 40 of 52 runs must get that far.
            closed += !view;
        }
    EXPECT_GT(closed, 40);
}

// The user starts the work while another operation shows its progress.
TEST(Unfinished, WorkThatIsRefusedLeavesNothing) {
    int refused = 0;
    ForAll([&](TPixolanView& view, const TOperation& operation) {
        if (!view.IsPXBitmapValid()) // nothing to work on
            return;
        TState before;
        bool isRefused = false, isTried = false;
        view.SetOnProgress([&](void*, int percent) {
            // The percentage is tested first, so `isTried` is set only by a call that really goes
            // on. `std::exchange` sets it before the operation starts: progress shown by the inner
            // work enters this same handler and returns here instead of starting the operation
            // again.
            if (percent < 20 || percent == 100 || std::exchange(isTried, true))
                return;
            // Taken in the middle of the blur, because the refused operation must leave the view
            // as it found it at that moment, not as it was before the blur.
            before = StateOf(view);
            // The view may also accept the operation. Then the state may differ and is not
            // compared.
            isRefused = Fails([&] { operation.Run(view); });
            if (isRefused) {
                EXPECT_TRUE(StateOf(view) == before);
            }
        });
        const bool isBroken = Fails([&] { view.Proc().Blur(3); }); // its layer may have been removed
        // The blur may fail only if the inner operation was accepted. After a refusal it must run
        // to its end as if nothing had happened.
        EXPECT_TRUE(isTried && !(isBroken && isRefused));
        refused += isRefused;
    });
    EXPECT_GT(refused, 100);
}

// The owner would otherwise close the file without saving the change.
TEST(Unfinished, LayersThatWereClearedAreToBeSaved) {
    TPixolanView view;
    Prepare(view, false, false);
    // Removes the three layers above the photograph, which counts as a change. The second call
    // below finds nothing to remove and must leave the flag alone.
    view.LayersClear(false);
    EXPECT_TRUE(view.Modified());
    view.SetModified(false);
    view.LayersClear(false);
    EXPECT_FALSE(view.Modified()) << "there were none";
}

#ifdef PIXOLAN_MISSING_BLOCK
// Memory may run out at any moment.
TEST(Unfinished, WorkThatRunsOutOfMemoryLeavesNothing) {
    constexpr size_t smallest = 20'000; // a quarter of the photograph
    int failed = 0;
    // Each round moves the point at which memory runs out, so the work is interrupted at different
    // stages.
    for (int blocks = 0; blocks < 4; ++blocks)
        ForAll([&](TPixolanView& view, const TOperation& operation) {
            SCOPED_TRACE(blocks);
            const TState before = StateOf(view);
            // The shortage lasts only as long as this lambda. `StateOf` needs memory of its own
            // and must run outside it.
            const bool hasFailed = Fails([&] {
                const TMissingBlock memory(blocks, smallest);
                operation.Run(view);
            });
            if (!hasFailed)
                return;
            ++failed;
            EXPECT_TRUE(StateOf(view) == before);
        });
    EXPECT_GT(failed, 50);
}

// Either the old picture comes back, although there is no room for the selection, or the owner is told of a
// change.
TEST(Unfinished, APictureThatIsHalfDoneIsNeverTakenForTheOldOne) {
    bool isTooLittle = true;
    // Goes on with one more block each time until the reflection succeeds, so each earlier stage
    // of failure has been tried without knowing how many there are.
    for (int blocks = 0; isTooLittle; ++blocks) {
        SCOPED_TRACE(blocks);
        TPixolanView view;
        Prepare(view, false, false);
        view.PXBitmap()->AlphaChannel(); // a reflection adds an alpha channel, at first an opaque one
        view.SelectEllipse(90, 70, 60, 50);
        const TState before = StateOf(view);
        isTooLittle = Fails([&] {
            // With the disk full as well, the old picture cannot be put aside there when memory is
            // short.
            const TFullDisk disk(0);
            const TMissingBlock memory(blocks, 15'000, INT_MAX);
            view.Proc().Reflection(0, 200, 40);
        });
        // Also holds for the last round, in which the reflection succeeds and the view must report
        // a change.
        EXPECT_TRUE(view.Modified() || StateOf(view) == before);
    }
}

TEST(Unfinished, AnotherLayerIsChosenThoughTheSelectionHasNoRoomThere) {
    for (int blocks = 0; blocks < 6; ++blocks) {
        TPixolanView view;
        Prepare(view, false, false);
        TPhotograph other(500, 400);
        const int layer = view.LayersAdd(other, 0, 0);
        // The selection has to be made on the photograph first, so that choosing the larger layer
        // below has a selection to carry over.
        view.SetLayersCurrent(0);
        view.SelectEllipse(90, 70, 60, 50);
        // Here the shortage must not reach the caller: the choice of a layer succeeds, whatever
        // becomes of the selection.
        EXPECT_FALSE(Fails([&] {
            const TMissingBlock memory(blocks, 2'000, INT_MAX);
            view.SetLayersCurrent(layer);
        }));
        EXPECT_EQ(view.LayersCurrent(), layer);
        view.Proc().Negative();
        EXPECT_TRUE(view.Modified());
    }
}

// If there is no room, either nothing is selected or the former selection stays. The next selection must be
// right.
TEST(Unfinished, WhatHasNoRoomIsNotHalfSelected) {
    // A selection saved from a picture of 1500 x 900, to be loaded into one of 2000 x 1500, so the
    // sizes do not match.
    TMemoryStream smaller;
    {
        TPixolanView other;
        other.Assign(TPhotograph(1500, 900));
        other.SelectEllipse(60, 70, 60, 50);
        other.SaveSelectionToStream(smaller);
    }
    const TOperation operations[] = {
        {"Select", [](TPixolanView& v) { v.Select(20, 20, 90, 90); }},
        {"SelectColors", [](TPixolanView& v) { v.SelectColors(v.PXBitmap()->Pixels(700, 0)); }},
        {"MakeSelectionFeather", [](TPixolanView& v) { v.MakeSelectionFeather(5); }},
        {"LoadSelectionFromStream",
         [&](TPixolanView& v) {
             // The stream is shared by all runs and stands at its end after saving or loading, so
             // it is rewound each time.
             smaller.SetPosition(0);
             v.LoadSelectionFromStream(smaller);
         }},
    };
    int failed = 0;
    for (const TOperation& operation : operations)
        for (const bool hasSelection : {false, true})
            for (int blocks = 0; blocks < 6; ++blocks) {
                SCOPED_TRACE(testing::Message() << operation.Name << hasSelection << blocks);
                TPixolanView view;
                view.Assign(TPhotograph(2000, 1500));
                view.SelectionBase = pxsbBitmap;
                if (hasSelection)
                    view.Select(10, 10, 60, 50);
                failed += Fails([&] {
                    const TMissingBlock memory(blocks, 100'000, INT_MAX);
                    operation.Run(view);
                });
                // Whether or not the operation failed, the flag and the mask must agree.
                EXPECT_EQ(view.Selected(), !view.SelectionMask().IsEmpty());
                // Memory is available again. The corners (1700, 1000) and (1900, 1400) give a
                // rectangle 200 wide and 400 high. The earlier selections lie near the top left,
                // so any remains of them would make it larger.
                view.Select(1700, 1000, 1900, 1400);
                EXPECT_EQ(view.SelectedRect(), (TPXRectangle{1700, 1000, 200, 400}));
            }
    EXPECT_GT(failed, 8);
}

// The disk has room for the picture, but the memory has none for the selection.
TEST(Unfinished, APictureComesBackWithoutItsSelection) {
    for (const bool hasUndo : {false, true}) {
        SCOPED_TRACE(hasUndo);
        TPixolanView view;
        Prepare(view, hasUndo, false);
        view.SelectEllipse(90, 70, 60, 50);
        const TState before = StateOf(view);
        // Failure is required here, not just allowed. Unlike in the tests with `TFullDisk`, the
        // disk stays usable, so the picture has to come back.
        EXPECT_TRUE(Fails([&] {
            const TMissingBlock memory(0, 2'000, INT_MAX);
            view.Proc().AddSoftShadow(5, 4, 4);
        }));
        EXPECT_TRUE(StateOf(view) == before);
    }
}

// If nothing can keep the old picture, the owner must at least be told correctly whether there is a change.
TEST(Unfinished, APictureThatIsWholeIsNotToBeSaved) {
    for (const TOperation& operation : OnPixels()) {
        // Selects by the names given in `OnPixels`. If one is renamed there, it is silently
        // skipped here.
        if (!QStringList{"Resample", "Rotate", "UnsharpMask", "ConvertTo"}.contains(operation.Name))
            continue;
        SCOPED_TRACE(operation.Name);
        TPixolanView view;
        Prepare(view, false, false);
        const TState before = StateOf(view);
        EXPECT_TRUE(Fails([&] {
            const TFullDisk disk(0);
            const TMissingBlock memory(0, 20'000, INT_MAX);
            operation.Run(view);
        }));
        // The snapshot includes `IsModified`, which `Prepare` left false, so the view must neither
        // alter the picture nor report a change.
        EXPECT_TRUE(StateOf(view) == before);
    }
}
#endif

#ifndef __SANITIZE_ADDRESS__
// Neither memory nor disk can keep the old picture, and neither has room for the new one.
TEST(Unfinished, WorkThatHasNoRoomLeavesNothing) {
    // The results are far too large for the memory allowed below. `Resample` by 40 turns 200 x 150
    // into 8000 x 6000 pixels, or 144,000,000 bytes at 3 bytes each, against 16 << 20 =
    // 16,777,216.
    const TOperation operations[] = {
        {"Resample", [](TPixolanView& v) { v.Proc().Resample(40.0, rfLinear); }},
        {"ImageResizeBorders", [](TPixolanView& v) { v.Proc().ImageResizeBorders(0, 0, 9000, 9000); }},
        {"ChangeResolution", [](TPixolanView& v) { v.ChangeResolution(40 * v.DpiY(), rfLinear); }},
    };
    for (const TOperation& operation : operations)
        for (const bool hasUndo : {true, false}) {
            SCOPED_TRACE(testing::Message() << operation.Name << (hasUndo ? ", undo" : ""));
            TPixolanView view;
            Prepare(view, hasUndo, false);
            const TState before = StateOf(view);
            EXPECT_TRUE(Fails([&] {
                const TFullDisk disk(0);
                const TFullMemory memory(16 << 20);
                operation.Run(view);
            }));
            EXPECT_TRUE(StateOf(view) == before);
        }
}
#endif
