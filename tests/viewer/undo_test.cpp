// Tests undo and redo of everything that can be done to a picture and its layers.
#include <random>

#include <QTemporaryDir>

#include "bitmap/mask/mask.h"
#include "bitmap/metadata/dicom_tags.h"
#include "io/pixolanio.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/model/layer_look.h"
#include "platform/controls/application.h"
#include "platform/files/streams.h"
#include "processing/component/image_patch.h"
#include "processing/pixolanproc.h"
#include "support/view_driver.h"
#include "viewer/services/picture_files.h"
#include "viewer/tools/rotate_tool.h"

using namespace pixolan;

namespace {

// Checks undo by comparing snapshots of the view: Content() for what is stored, Selected() for the
// selection and Turns() for how the pictures lie. The constructor switches on the saving of steps,
// also for layers changed by code, and then marks the view as unmodified so that a test can watch
// that flag.
class UndoSteps : public TDrivenView {
protected:
    UndoSteps() {
        view.Proc().SetAutoUndo(true);
        // The long random test makes at most one step in each of its 500 rounds, so with this
        // limit none is pushed out and the number of a step stays its index in the list of states.
        view.Proc().SetUndoLimit(1000);
        view.Proc().SetUndoLocation(pxMemory);
        // Adds to the options that the view already has. Replacing them would switch off others on
        // which tests rely.
        view.SetLayerOptions(view.LayerOptions() +
                             TPXLayerOptions{loAllowMultiSelect, loAutoUndoChangesByCode});
        view.SetModified(false);
    }

    // Returns what a file would contain.
    QString Content() {
        QStringList lines;
        for (int i = 0; i < view.LayersCount(); ++i) {
            TPXLayer& layer = view.GetLayer(i);
            QStringList properties;
            layer.GetProperties(properties);
            // Selecting a layer isn't a change to the document. If this property stayed in, a mere
            // click would make Content() differ, and the comparisons with Modified() would fail.
            // Selected() covers the selection instead.
            properties.removeIf([](const QString& line) { return line.startsWith("PXLP_Selected="); });
            lines << properties.join(' ') << QString::number(layer.PosXD()) << QString::number(layer.PosYD())
                  << QString::number(layer.WidthD()) << QString::number(layer.HeightD());
            // The properties say nothing of pixels, so an image layer adds a hash of them. Without
            // it, an edit such as Negative could go unnoticed.
            if (layer.Kind() == pxlkImage)
                lines << layer.Bitmap()->GetHash(QCryptographicHash::Md5, 0, true);
        }
        return lines.join('\n');
    }
    // Returns how each picture lies compared with the one that was loaded.
    std::vector<TPXTurns> Turns() {
        std::vector<TPXTurns> turns;
        for (int i = 0; i < view.LayersCount(); ++i)
            if (view.GetLayer(i).Kind() == pxlkImage)
                turns.push_back(view.GetLayer(i).Bitmap()->Turns());
        return turns;
    }
    QString Selected() {
        QStringList layers;
        for (int i = 0; i < view.LayersCount(); ++i)
            if (view.GetLayer(i).Selected())
                layers << QString::number(i);
        TPXMask& mask = view.SelectionMask();
        // Takes the whole mask, row after row at its full row length, so that two selections with
        // the same bounds but different shapes give different hashes.
        const QByteArray bits(reinterpret_cast<const char*>(mask.Bits()), mask.RowLen() * mask.Height());
        return QStringLiteral("current %1, selected %2, part %3")
            .arg(view.LayersCurrent())
            .arg(layers.join(','))
            .arg(view.Selected() ? qHash(bits) : 0);
    }
    TPXTextLayer& AddText(const QString& words) {
        const int index = view.LayersAdd(words, 14, clBlack, QStringLiteral("Arial"), TFontStyles{}, 20, 20);
        return static_cast<TPXTextLayer&>(view.GetLayer(index));
    }
    void Type(const QString& letters) {
        // Qt's key codes for Latin letters equal their capitals, so 'a' is sent as the key 0x41
        // with the text "a". A text editor must be open. It is asked for again at each letter, as
        // a handler may close it between two of them.
        for (const QChar letter : letters)
            Key(Qt::Key(letter.toUpper().unicode()), letter, view.LayersTextEditor());
    }
};

}

TEST_F(UndoSteps, LayersThatAStepHasOnlyMovedNeedNoDrawingWhenItIsUndone) {
    view.Assign(TPXBitmap(70, 60, clWhite));
    view.SetLayersCaching(-1);
    TPXBitmap red(30, 20, clRed);
    const int photo = view.LayersAdd(red, 5, 5);
    const auto isDrawn = [&] {
        const TRect turned = CoveredRect(view.GetLayer(photo));
        // The cache is valid only for a certain size, so it is asked about with the size of the
        // box that the turned layer covers, not with the layer's own width and height.
        return view.GetLayer(photo).DrawCacheValid(photo, turned.Width(), turned.Height());
    };
    view.LayersSetProperties(photo, {"PXLP_Rotate=12", "PXLP_SoftShadowEnabled=1"});
    const int text = view.LayersAdd(pxlkText, 20, 20, 30, 20);
    view.Update();
    view.Repaint();
    // The cache must be filled before the move. Otherwise the last check of this test would say
    // nothing about Undo.
    ASSERT_TRUE(isDrawn());
    // One step is saved ahead of both moves, so a single Undo has to bring back two layers: the
    // text from 2 to 20 and the picture from 9 to 5.
    view.Proc().SaveUndo("Move", pxuLayer);
    view.GetLayer(text).SetPosX(2);
    view.GetLayer(photo).SetPosX(9);
    view.Update();
    view.Proc().Undo();
    EXPECT_EQ(view.GetLayer(text).PosX(), 20);
    EXPECT_EQ(view.GetLayer(photo).PosX(), 5);
    EXPECT_TRUE(isDrawn());
}

// Simulates a long day's work. After each step, undoing goes back through all states to the first, and
// redoing to the last.
TEST_F(UndoSteps, EverythingComesBackAndReturns) {
    // The seed is fixed, so a failing round comes again when the same build is run again. Adding,
    // removing or reordering calls of below() changes all rounds that follow.
    std::mt19937 random(7);
    const auto below = [&](int limit) { return int(random() % unsigned(limit)); };
    const auto any = [&] { return below(view.LayersCount()); };
    // Gives boxes from 8 to 27 pixels wide and high. One that starts at 49 can end at 76 and so
    // reach beyond the picture, which is 70 pixels wide.
    const auto place = [&] { return Bounds(below(50), below(40), 8 + below(20), 8 + below(20)); };
    view.Assign(TPXBitmap(70, 60, clWhite));
    view.SetMouseInteractLayers({mlMoveLayers});
    view.SetModified(false);

    struct TState {
        QString Content;
        QString Selected;
        std::vector<TPXTurns> Turns;
    };
    std::vector<TState> states; // by the number of the step that follows
    TState before;
    // Takes the state to which the next undo must return. Each round calls it before its change,
    // and a change that first has to click or choose a tool calls it again just before the part
    // that can be undone.
    const auto begin = [&] { before = {Content(), Selected(), Turns()}; };
    // What the document held when it was last marked as unmodified. The view must report itself
    // modified exactly when its content differs from this.
    QString saved = Content();
    const auto onImage = [&](const std::function<void(TPixolanProc&)>& edit) {
        // The returned function outlives this call, so it keeps its own copy of edit. The check
        // for a valid picture is made when the change runs, since the current layer may be a
        // figure or a text by then.
        return [&, edit] {
            if (view.IsPXBitmapValid())
                edit(view.Proc());
        };
    };
    // Each entry may save one step at most. An entry that finds nothing to do, such as removing
    // when no layer is selected, must leave the content as it was if it saves none.
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"negative", onImage([](TPixolanProc& proc) { proc.Negative(); })},
        {"draw", onImage([&](TPixolanProc& proc) {
             // FillRect writes straight into the bitmap, so the step has to be saved first, while
             // the old pixels are still there.
             proc.SaveUndo("Draw", pxuImage);
             view.PXBitmap()->FillRect(2, 2, 5 + below(9), 6, TColor(below(0xFFFFFF)));
             view.Update();
         })},
        {"flip", onImage([](TPixolanProc& proc) { proc.Flip(fdHorizontal); })},
        {"crop", onImage([&](TPixolanProc& proc) {
             // Crops come up again and again in 500 rounds. The limit of 20 pixels keeps them from
             // wearing the picture down to nothing.
             if (view.PXBitmap()->Width() > 20 && view.PXBitmap()->Height() > 20)
                 proc.Crop(1, 2, view.PXBitmap()->Width() - 2, view.PXBitmap()->Height() - 1);
         })},
        {"grey", onImage([](TPixolanProc& proc) { proc.ConvertToGray(); })},
        {"rotate", onImage([](TPixolanProc& proc) { proc.Rotate(90); })},
        {"resample", onImage([&](TPixolanProc& proc) { proc.Resample(30 + below(50), 40, rfLinear); })},
        {"erase", onImage([](TPixolanProc& proc) { proc.CutToClipboard(pxcpSelection, true, true); })},
        {"add picture",
         [&] {
             TPXBitmap tile(10 + below(20), 12, TColor(below(0xFFFFFF)));
             view.LayersAdd(tile, below(40), below(40));
         }},
        {"add shape", [&] { view.LayersAdd(pxsEllipse, place(), clNavy, 3, clAqua); }},
        {"add line",
         [&] {
             view.LayersAdd(TPoint{below(40), 3}, TPoint{30, 40}, clRed, 4);
         }},
        {"add angle", [&] { view.LayersAdd(pxlkAngle, place()); }},
        {"add text", [&] { AddText("Words"); }},
        {"add mask", [&] { view.LayersAdd(TPixolanView::TGradientMask{}, 3, 3, 20, 20); }},
        {"layer of the selection", onImage([&](TPixolanProc&) { view.LayersCreateFromSelection(); })},
        {"remove", [&] { view.LayersRemove(pxliSelected); }},
        {"arrange", [&] { view.LayersArrange(any(), any(), false); }},
        {"group", [&] { view.LayersGroup(true); }},
        {"merge", [&] { view.LayersMergeSelected(below(2)); }},
        {"convert", [&] { view.LayersConvertToImageLayers(any()); }},
        {"turn", [&] { view.LayersRotateAll(below(90), true, false); }},
        {"size", [&] { view.LayersSizeAll(0.9 + 0.07 * below(4), 1.05, true, below(2), false); }},
        {"opacity", [&] { view.LayersSetProperties(any(), "Opacity", "0.5"); }},
        {"align", [&] { view.LayersAlign(TPXAlignLayers(below(14)), pxliSelected); }},
        {"crop to layers", [&] { view.LayersCropBackground(true, 255, false, true); }},
        {"nudge",
         [&] {
             Key(Qt::Key_F5); // ends the previous series of keys
             // Presses the key one to four times. The whole series must become a single step, or
             // the check on the number of steps fails.
             for (int i = below(4); i >= 0; --i)
                 Key(Qt::Key_Right);
         }},
        {"type",
         [&] {
             // The layer is chosen at random and may not be a text, in which case no editor opens
             // and nothing can be typed.
             view.LayersActivateTextEditor(any());
             if (view.LayersTextEditor())
                 Type("ab");
             // In about half of the cases the editor stays open, so that undo and redo also have
             // to cope with unfinished typing.
             if (below(2))
                 view.LayersCancelEditor(true);
         }},
        {"merge all", [&] { view.LayersMergeAll(below(2)); }},
        {"paste layers",
         [&] {
             // Pastes only if something has just been copied. Otherwise the clipboard might still
             // hold the layers of an earlier round.
             if (view.Proc().CopyToClipboard(pxcpLayer))
                 view.Proc().PasteFromClipboard(pxcpLayer);
         }},
        {"cut layers", [&] { view.Proc().CutToClipboard(pxcpLayer); }},
        {"drag a layer",
         [&] {
             const TPoint from{below(60), below(50)};
             // The click may choose another layer, which is no step of its own. The state is
             // therefore taken again after it, so that undoing the drag is compared with the
             // selection from which the drag began.
             Click(from);
             begin();
             Drag({from, {from.X + 9, from.Y + 4}});
         }},
        {"paint", onImage([&](TPixolanProc&) {
             view.SetMouseInteractGeneral({miBrushTool});
             // Choosing the brush comes before the snapshot, so whatever the change of mode does
             // isn't taken for a part of the stroke.
             begin();
             Drag({{below(60), below(50)}, {below(60), below(50)}});
             view.SetMouseInteractGeneral({});
             // Layers must be movable again, as later rounds drag them.
             view.SetMouseInteractLayers({mlMoveLayers});
         })},
        {"give up typing",
         [&] {
             view.LayersActivateTextEditor(any());
             if (view.LayersTextEditor())
                 Type("xy");
             view.LayersCancelEditor(false);
         }},
        {"save",
         [&] {
             // Stands for a save without writing a file. Typing is finished first, so that the
             // text counts as saved too. From here on, undoing to an earlier, different content
             // must make the view modified.
             view.LayersCancelEditor(true);
             view.SetModified(false);
             saved = Content();
         }},
    };
    const auto choose = [&] {
        // Changes the selection or the zoom before the snapshot is taken, so none of this may
        // count as a step. The value 6 has no case and leaves everything as it is.
        switch (below(7)) {
        case 0:
            view.SetLayersCurrent(any());
            break;
        case 1:
            view.LayersDeselectAll();
            break;
        case 2:
            view.SetLayersSelectedList({any(), any()});
            break;
        case 3:
            if (view.IsPXBitmapValid())
                view.Select(place());
            break;
        case 4:
            view.Deselect();
            break;
        case 5: // viewing changes nothing
            view.SetZoom(50 + below(150));
            view.grab();
            break;
        }
    };
    const auto expectState = [&](const TState& state, int at) {
        ASSERT_EQ(Content().toStdString(), state.Content.toStdString()) << "at step " << at;
        ASSERT_EQ(Selected().toStdString(), state.Selected.toStdString()) << "at step " << at;
        ASSERT_TRUE(Turns() == state.Turns) << "at step " << at;
        // The flag goes by content and not by the number of steps: undoing back to what was saved
        // clears it, and undoing beyond a save sets it.
        ASSERT_EQ(view.Modified(), state.Content != saved) << "at step " << at;
    };
    int made = 0;
    for (int round = 0; round < 500; ++round) {
        // Ends typing that the previous round may have left open. This has to come before the
        // snapshot and the count of steps, or its effects would be put down to the new change.
        view.LayersCancelEditor(true);
        choose();
        begin();
        const int steps = view.Proc().UndoCount();
        const auto& [name, change] = changes[below(std::size(changes))];
        SCOPED_TRACE(testing::Message() << "round " << round << ", " << name);
        change();
        const int count = view.Proc().UndoCount();
        ASSERT_LE(count, steps + 1) << "one change is one step";
        made += count - steps;
        // Keeps one state for each step that existed before the change. The state before the
        // change then goes to the index of the new step, so states[n] is what must be seen when n
        // steps are left to undo.
        states.resize(size_t(steps));
        if (count > steps)
            states.push_back(before);
        else
            ASSERT_EQ(Content().toStdString(), before.Content.toStdString()) << "unless nothing has changed";

        const TState end{Content(), Selected(), Turns()};
        // Every tenth round goes back to the first state, the others at most three steps. With 8
        // steps, stop is 5 and the loop visits the states 7, 6 and 5.
        const int stop = round % 10 == 0 ? 0 : std::max(count - 3, 0);
        for (int at = count - 1; at >= stop; --at) {
            view.Proc().Undo();
            // An ASSERT inside a lambda leaves only the lambda. This wrapper also ends the test,
            // so that one wrong state doesn't bring hundreds of failures that follow from it.
            ASSERT_NO_FATAL_FAILURE(expectState(states[size_t(at)], at));
        }
        // Goes the same way forward. With 8 steps and stop at 5, it compares with the states 6 and
        // 7, and at 8 with end, because states holds only what was there before each step.
        for (int at = stop + 1; at <= count; ++at) {
            view.Proc().Redo();
            ASSERT_NO_FATAL_FAILURE(expectState(at < count ? states[size_t(at)] : end, at));
        }
        ASSERT_FALSE(view.Proc().CanRedo());
        // Begins anew if there are many layers, or if nothing is left and the view saves no more steps.
        if (view.LayersCount() > 12 || (view.LayersCount() == 1 && view.PXBitmap()->Width() < 2)) {
            view.ResetState();
            view.Assign(TPXBitmap(70, 60, clWhite));
            view.SetMouseInteractLayers({mlMoveLayers});
            view.SetModified(false);
            // The new picture is the unmodified one now, so the content to compare with must be
            // taken anew, after the mode has been set.
            saved = Content();
            states.clear();
        }
    }
    // Guards against a run in which most changes find nothing to do and the test passes without
    // testing much. More than half of the 500 rounds must have saved a step.
    EXPECT_GT(made, 250);
}

TEST_F(UndoSteps, BringAChangeBackWhateverIsDoneByThoseWhoHearOfIt) {
    // What a handler does at the moment when a step is saved, that is, in the middle of a change.
    // Each of these is combined with each of the changes below.
    const std::pair<const char*, std::function<void()>> deeds[] = {
        {"nothing", [] {}},
        {"undoes", [&] { view.Proc().Undo(); }},
        {"undoes and redoes",
         [&] {
             view.Proc().Undo();
             view.Proc().Redo();
         }},
        {"undoes and goes on",
         [&] {
             view.Proc().Undo();
             view.LayersAdd(pxsEllipse, TRect{2, 2, 20, 20}, clNavy, 2, clAqua);
         }},
        {"chooses another layer", [&] { view.SetLayersCurrent(view.LayersCurrent() == 1 ? 0 : 1); }},
        {"removes a layer", [&] { view.LayersRemove(1); }},
        {"ends the typing", [&] { view.LayersCancelEditor(true); }},
        {"refuses", [] { throw EPXException("Refused"); }},
    };
    // The tile covers the columns 15 to 54 and the rows 15 to 44. The first point lies on it and
    // the second outside, and the line starts at the third.
    constexpr TPoint onTile{30, 30}, beside{60, 50}, lineEnd{90, 10};
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"negative", [&] { view.Proc().Negative(); }},
        {"rotate", [&] { view.Proc().Rotate(30); }},
        {"merge", [&] { view.LayersMerge(1, 2, true); }},
        {"paint",
         [&] {
             view.SetMouseInteractGeneral({miBrushTool});
             Drag({onTile, beside});
             view.SetMouseInteractGeneral({});
         }},
        {"drag a layer",
         [&] {
             view.SetMouseInteractLayers({mlMoveLayers});
             Drag({onTile, beside});
             view.SetMouseInteractLayers({});
         }},
        {"click on a point",
         [&] {
             view.SetMouseInteractLayers({mlEditLayerPoints});
             Click(lineEnd);
             view.SetMouseInteractLayers({});
         }},
        {"type",
         [&] {
             view.LayersActivateTextEditor(2);
             Type("ab");
             view.LayersCancelEditor(true);
         }},
    };
    // A refusal arrives in one of two ways: thrown out of make() and caught there, or, from a
    // mouse handler, passed to this viewer when events are processed. In both cases nothing but
    // the test's own exception is expected.
    SetExceptionViewer([](const QString& text) { EXPECT_EQ(text, "Refused"); });
    for (const auto& [change, make] : changes)
        for (const auto& [deed, disturb] : deeds) {
            SCOPED_TRACE(testing::Message() << change << ", " << deed);
            // Must come first. The old handler refers to the isDone of the previous pass, which no
            // longer exists, and setting up the layers below saves steps that would call it.
            view.SetOnSaveUndo({});
            view.LayersClear(true);
            view.Assign(TPXBitmap(100, 80, clWhite));
            TPXBitmap tile(40, 30, clYellow);
            view.LayersAdd(tile, 15, 15);
            AddText("Words");
            view.LayersAdd(lineEnd, TPoint{80, 70}, clRed, 3);
            // Chooses the tile, so that the changes to a picture and the drag work on it and not
            // on the white background.
            view.SetLayersCurrentEx(1, true, true, true);
            view.Proc().Flip(fdVertical);
            view.Repaint();
            view.SetModified(false);
            const QString before = Content();
            const int steps = view.Proc().UndoCount();
            bool isDone = false;
            view.SetOnSaveUndo([&, disturb = disturb](auto&&...) {
                // The deed runs only once. Some deeds save steps themselves, such as the one that
                // adds an ellipse, and would otherwise call this handler again without end.
                if (!std::exchange(isDone, true))
                    disturb();
            });
            try {
                make();
            } catch (const EPXException&) {
            }
            QCoreApplication::processEvents(); // reports exceptions of the mouse handlers
            EXPECT_TRUE(isDone);
            // Whatever the handler did, a new step and a changed content must go together: there
            // is no step without a change and no change without a step.
            EXPECT_EQ(view.Proc().UndoCount() > steps, Content() != before);
            EXPECT_EQ(view.Modified(), Content() != before);
            while (view.Proc().UndoCount() > steps)
                view.Proc().Undo();
            // The loop above can only end with this number or fewer. This catches the case that
            // the handler's Undo has used up a step from before the change.
            EXPECT_EQ(view.Proc().UndoCount(), steps);
            EXPECT_EQ(Content().toStdString(), before.toStdString());
        }
}

TEST_F(UndoSteps, AreNeverMoreThanTheLimit) {
    AddText("Words");
    view.Proc().SetUndoLimit(1);
    bool isDone = false;
    // Typing saves a step, and from within that the handler adds a layer below the text being
    // edited, which calls for another step. Together they must still respect the limit of one.
    view.SetOnSaveUndo([&](auto&&...) {
        if (!std::exchange(isDone, true))
            view.LayersInsert(1, pxlkShape, 5, 5, 50, 50);
    });
    view.LayersActivateTextEditor(1);
    Type("a");
    EXPECT_TRUE(isDone);
    EXPECT_EQ(view.Proc().UndoCount(), 1);
}

TEST_F(UndoSteps, ColoursThatStandForGreysComeBack) {
    view.PXBitmap()->AssignColorMap(TPXArrayOfTRGB(256, TRGB{1, 2, 3}));
    view.LayersAdd(pxsEllipse, Bounds(5, 5, 20, 20), clNavy, 2, clYellow);
    // The ellipse was added while the picture had its map of 256 entries. The map is then cleared
    // on the bitmap itself, and Undo must bring it back although the step was about a layer.
    view.PXBitmap()->AssignColorMap({});
    view.Proc().Undo();
    EXPECT_EQ(view.GetLayer(0).Bitmap()->ColorMap().size(), 256);
}

TEST_F(UndoSteps, WordsAreInThePictureAsSoonAsTheyAreTyped) {
    for (const bool formatted : {false, true}) {
        SCOPED_TRACE(formatted);
        TPXTextLayer& layer = AddText("Old");
        if (formatted) {
            layer.SetEnableFormatting(true);
            layer.SetRichText(R"({\rtf1\fs20 Old})");
        }
        const int index = layer.LayerIndex();
        // Looks the layer up by its index each time, so that it reads whatever object stands there
        // after an undo or redo. A reference from before might not be that object.
        const auto text = [&] { return static_cast<TPXTextLayer&>(view.GetLayer(index)).Text(); };
        view.Update();
        view.SetModified(false);
        const QString before = Content();
        const int steps = view.Proc().UndoCount();

        view.LayersActivateTextEditor(index);
        EXPECT_FALSE(view.Modified());
        Type("er");
        EXPECT_EQ(text(), "Older");
        EXPECT_TRUE(view.Modified());
        // Giving up the typing must bring back the words, the unmodified state and the number of
        // steps, as if the editor had never been opened.
        view.LayersCancelEditor(false);
        EXPECT_EQ(Content().toStdString(), before.toStdString());
        EXPECT_FALSE(view.Modified());
        EXPECT_EQ(view.Proc().UndoCount(), steps);

        view.LayersActivateTextEditor(index);
        Type("er");
        // The editor is still open here. Undo must close it and take back both letters at once.
        view.Proc().Undo();
        EXPECT_EQ(view.TextEditingLayer(), -1);
        EXPECT_EQ(text(), "Old");
        view.Proc().Redo();
        EXPECT_EQ(text(), "Older");
        view.LayersActivateTextEditor(index);
        Type("s");
        // Removes the layer while its editor is open. The step of the removal must hold the words
        // as typed so far, so that Undo brings back "Olders" and not "Older".
        view.LayersRemove(index);
        view.Proc().Undo();
        EXPECT_EQ(text(), "Olders");
    }
}

TEST_F(UndoSteps, TheBoxOfATextGrowsWithIt) {
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAllowReturnsInPlainText});
    TPXTextLayer& layer = AddText("One");
    const TRect box = layer.LayerRect();
    view.LayersActivateTextEditor(1);
    Key(Qt::Key_Return, "\r", view.LayersTextEditor());
    Type("two");
    // A second line should nearly double the height. Half as much again is asked for, which leaves
    // room for the margins of the box.
    EXPECT_GE(layer.Height(), box.Height() * 3 / 2);
    EXPECT_EQ(layer.LayerRect().Left, box.Left);
    EXPECT_EQ(layer.LayerRect().Top, box.Top);
    view.LayersCancelEditor(false);
    // The box had grown along with the typing, so giving up the typing has to take back its size
    // as well as the words.
    EXPECT_EQ(layer.LayerRect(), box);

    // A line that has filled its box, as in a drawing, stays a single line.
    layer.SizeToText();
    const TRect line = layer.LayerRect();
    view.LayersActivateTextEditor(1);
    Type(" more word");
    EXPECT_GT(layer.Width(), line.Width() * 2);
    EXPECT_EQ(layer.Height(), line.Height());
}

TEST_F(UndoSteps, ATextThatWasDrawnAndLeftEmptyGoes) {
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoTextEditing});
    view.SetMouseInteractLayers({mlCreateTextLayers});
    // Types a letter, deletes it and clicks outside the drawn box. The text is empty at the end,
    // but it did change in between, unlike with the other two endings.
    const auto rubOut = [&] {
        Type("a");
        Key(Qt::Key_Backspace, {}, view.LayersTextEditor());
        Press({300, 200});
        Release({300, 200});
    };
    // Each way to leave an empty text, and whether a step that could be redone before is still
    // there afterwards. Typing a letter is a real change and drops it, while merely opening and
    // closing the editor must not.
    const struct {
        std::function<void()> End;
        bool KeepsRedo;
    } endings[] = {{[&] { Key(Qt::Key_Escape, {}, view.LayersTextEditor()); }, true},
                   {[&] { view.FinishEditing(); }, true}, // every save does this
                   {rubOut, false}};
    for (const bool isFormatted : {false, true}) {
        // The handler changes the new layer as an application might. A yellow box without words is
        // still an empty text and must go as well.
        view.OnNewLayer = [=](TPixolanView& owner, int layer, TPXLayerKind) {
            static_cast<TPXTextLayer&>(owner.GetLayer(layer)).SetEnableFormatting(isFormatted);
            owner.GetLayer(layer).SetFillColor(isFormatted ? clYellow : clNone);
        };
        for (const int dpiY : {200, 100}) // the picture must stay a fax
            for (const auto& ending : endings) {
                SCOPED_TRACE(testing::Message() << isFormatted << dpiY << " " << &ending - endings);
                view.SetDPI(200, dpiY);
                // Negative and Undo leave the picture as it was but put one step on the side of
                // redo, which the last check of this loop looks for.
                view.Proc().Negative();
                view.Proc().Undo();
                view.SetModified(false);
                // Drawing a text layer affects the selection, so one is made beforehand and must
                // be found unchanged after the layer has gone.
                view.Select(20, 20, 200, 100);
                const QString selected = Selected();
                Drag({{50, 50}, {150, 90}});
                ASSERT_EQ(view.TextEditingLayer(), 1);
                ending.End();
                EXPECT_EQ(Selected(), selected);
                EXPECT_EQ(view.LayersCount(), 1);
                // A layer makes the pixels of a fax square, which changes the size of the picture
                // and its resolution. Both must be back once the empty text has gone.
                EXPECT_TRUE(view.GetLayer(0).Bitmap()->IsSize(400, 300));
                EXPECT_EQ(view.DpiY(), dpiY);
                EXPECT_FALSE(view.Modified());
                EXPECT_FALSE(view.Proc().CanUndo());
                EXPECT_EQ(view.Proc().CanRedo(), ending.KeepsRedo);
            }
    }
    // For comparison, a text in which a letter was left stays when the user clicks elsewhere.
    Drag({{50, 50}, {150, 90}});
    Type("a");
    Press({300, 200});
    Release({300, 200});
    EXPECT_EQ(view.LayersCount(), 2);
    // If the user's changes save no steps, the newest step belongs to something else.
    view.SetLayerOptions(view.LayerOptions() - TPXLayerOptions{loAutoUndoChangesByUser});
    view.OnNewLayer = [](TPixolanView& owner, int layer, TPXLayerKind) {
        owner.GetLayer(layer).SetFillColor(clYellow);
    };
    // These run one after the other on the same view. If dropping the empty text simply undid the
    // newest step, it would take back the added text or the negative instead.
    const std::function<void()> earlier[] = {[&] { AddText("Another"); }, [&] { view.Proc().Negative(); },
                                             [&] { // saves no steps either
                                                 const TPXLayerOptions user{loAutoUndoChangesByUser};
                                                 view.SetLayerOptions(view.LayerOptions() + user);
                                                 view.Proc().SetUndoLimit(0);
                                             }};
    for (const auto& change : earlier) {
        change();
        const int steps = view.Proc().UndoCount();
        Drag({{50, 150}, {150, 190}});
        // The view holds the picture, the typed text and "Another", so the new text has the index
        // 3. Only the first entry adds a layer that stays, so this is true in all three passes.
        ASSERT_EQ(view.TextEditingLayer(), 3);
        view.FinishEditing();
        EXPECT_EQ(view.LayersCount(), 3);
        EXPECT_EQ(view.Proc().UndoCount(), steps);
    }
}

TEST_F(UndoSteps, AFaxOnWhichNothingIsKeptStaysOneAlsoWithoutUndo) {
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoTextEditing});
    // These tests have no dialogs, and a view treats a missing dialog as cancelled.
    const auto cancelDialog = [&] { view.LayersNewLayerDialog(pxlkShape, false, -1); };
    // Ways to begin something that needs square pixels and then leave it. The second clears all
    // steps in the middle, so the view can't rely on undo to get the old picture back.
    const std::function<void()> ways[] = {cancelDialog,
                                          [&] {
                                              view.OnNewLayer = [&](auto&&...) {
                                                  view.Proc().ClearAllUndo();
                                              };
                                              cancelDialog();
                                              view.OnNewLayer = {};
                                          },
                                          [&] {
                                              view.SetMouseInteractGeneral({});
                                              view.SetMouseInteractLayers({mlCreateTextLayers});
                                              Drag({{250, 50}, {350, 90}});
                                              Key(Qt::Key_Escape, {}, view.LayersTextEditor());
                                          },
                                          [&] {
                                              view.SetLayersCurrent(1);
                                              view.SetMouseInteractGeneral({miRotateTool});
                                              view.RotateTool().SetRotation(30);
                                              view.RotateTool().Cancel();
                                          }};
    TPXBitmap tile(60, 40, clRed);
    view.LayersAdd(tile, 100, 80);
    // Has to follow the adding of the tile. Adding a layer makes the pixels square, as the end of
    // this test shows, and the picture would no longer be a fax.
    view.SetDPI(204, 98);
    view.Proc().ClearAllUndo();
    view.SetModified(false);
    const QString before = Content();
    const TPXLayerOptions undo{loAutoUndoChangesByUser};
    for (const bool hasUndo : {false, true})
        for (const auto& way : ways) {
            SCOPED_TRACE(testing::Message() << hasUndo << " " << &way - ways);
            view.SetLayerOptions(hasUndo ? view.LayerOptions() + undo : view.LayerOptions() - undo);
            way();
            EXPECT_EQ(Content().toStdString(), before.toStdString());
            EXPECT_EQ(view.DpiY(), 98);
            EXPECT_FALSE(view.Modified());
            EXPECT_FALSE(view.Proc().CanUndo());
        }
    // A layer that a handler has added stays, and makes the pixels square.
    view.OnNewLayer = [&](TPixolanView&, int, TPXLayerKind kind) {
        // Adding the tile creates a layer too. It is an image and not a shape, so the handler
        // doesn't go on adding tiles if it is called for that one.
        if (kind == pxlkShape)
            view.LayersAdd(tile, 5, 5);
    };
    view.SetLayerOptions(view.LayerOptions() - TPXLayerOptions{loAutoUndoChangesByCode});
    cancelDialog();
    ASSERT_EQ(view.LayersCount(), 3);
    // The rows of the picture are doubled, and the resolution with them, from 98 to 196. The tile
    // must keep its own 60 by 40 pixels and not be stretched along with the picture.
    EXPECT_EQ(view.GetLayer(2).LayerRect(), Bounds(5, 5, 60, 40));
    EXPECT_EQ(view.DpiY(), 196);
}

TEST_F(UndoSteps, TheOldestGoWhenTheStepsHoldMoreThanTheyMay) {
    view.LayersRemove(1);
    view.Assign(TPXBitmap(1000, 1000, clWhite));
    // The bytes of one picture: 1000 by 1000 pixels of three bytes each.
    constexpr int step = 3'000'000;
    view.Proc().SetUndoRoom(3 * step);
    for (const TPXLocation place : {pxMemory, pxFile}) {
        view.Proc().ClearAllUndo();
        view.Proc().SetUndoLocation(place);
        for (int i = 0; i < 10; ++i)
            view.Proc().Negative();
        // Room for three pictures leaves four steps, as the newest is kept whatever its size. With
        // no room at all, one is left for the same reason.
        EXPECT_EQ(view.Proc().UndoCount(), 4);
    }
    view.Proc().SetUndoRoom(0);
    view.Proc().Negative();
    EXPECT_EQ(view.Proc().UndoCount(), 1) << "the last change can always be undone";
    view.Proc().Undo();
    EXPECT_EQ(view.PXBitmap()->Pixels(5, 5), (TRGB{255, 255, 255}));
}

TEST_F(UndoSteps, WhatIsCalledOffTakesNoOtherStepAlong) {
    view.Proc().SetUndoLimit(1);
    view.SetMouseInteractGeneral({miBrushTool});
    // Begins a stroke and gives it up with Escape while the button is down. The release that
    // follows must not finish the stroke after all.
    const auto beginAndGiveUp = [&] {
        Press({50, 50});
        Move({90, 70});
        Key(Qt::Key_Escape);
        Release({90, 70});
    };
    const QString white = Content();
    view.Proc().Negative();
    // With a limit of one, the step of the stroke takes the place of the negative's. When the
    // stroke is called off, the older step must return, or the Undo below would have nothing to
    // take back.
    beginAndGiveUp();
    view.Proc().Undo();
    EXPECT_EQ(Content(), white);
    EXPECT_FALSE(view.Modified());
    // Now the negative waits to be redone. A stroke that is begun and given up must not drop it.
    beginAndGiveUp();
    EXPECT_TRUE(view.Proc().CanRedo());
    view.Proc().Redo();
    EXPECT_NE(Content(), white);
}

// The palette is removed before the first row is turned, and must come back.
TEST_F(UndoSteps, ATurnThatAHandlerCallsOffLeavesAPictureBelowFiguresAsItWas) {
    view.GetLayer(0).Bitmap()->SetPixelFormat(px8p);
    view.LayersAdd(pxsRectangle, TRect{20, 20, 60, 50}, clBlue, 1, clBlue);
    view.SetLayersCurrent(0);
    const QString before = Content();
    const int steps = view.Proc().UndoCount();
    // Throws at the first report of progress, so the turn breaks off when it has only begun. The
    // pixel format, the content and the number of steps must all be as before.
    view.Proc().OnProgress = [](void*, int) { throw EPXException("Cancelled"); };
    EXPECT_THROW(view.Proc().Rotate(17), EPXException);
    EXPECT_EQ(view.GetLayer(0).Bitmap()->PixelFormat(), px8p);
    EXPECT_EQ(Content(), before);
    EXPECT_EQ(view.Proc().UndoCount(), steps);
}

// A handler is told that the picture has come back. It then closes the window or edits the picture.
TEST_F(UndoSteps, HandlersMayDoAnythingWhileAnOperationIsCalledOff) {
    for (const bool isAmongLayers : {false, true})
        for (const bool closes : {true, false}) {
            auto edited = std::make_unique<TPixolanView>();
            edited->Assign(TPXBitmap(80, 60, clRed));
            edited->Proc().SetAutoUndo(true);
            edited->Proc().SetUndoLimit(5);
            if (isAmongLayers)
                edited->LayersAdd(pxsRectangle, TRect{2, 2, 30, 30}, clBlue, 1, clBlue);
            edited->SetLayersCurrent(0);
            edited->Proc().OnProgress = [&](void*, int) {
                edited->Proc().OnProgress = {};
                // Is set only when the operation is about to fail, so the change it hears of is
                // the one that brings the picture back. It removes itself first, as Negative
                // reports a change too and would call it again.
                edited->OnImageChangeEx = [&](TPixolanView& view, int) {
                    view.OnImageChangeEx = {};
                    closes ? edited.reset() : view.Proc().Negative();
                };
                throw EPXException("Cancelled");
            };
            TPixolanProc& proc = edited->Proc();
            EXPECT_THROW(isAmongLayers ? proc.Rotate(17) : proc.Blur(3), EPXException);
            ASSERT_EQ(edited == nullptr, closes);
            // The reference proc was got from the view, so it must not be used once the view is
            // gone.
            if (closes)
                continue;
            // The only step is that of the handler's Negative. The operation that was called off
            // leaves none, and undoing once gives the red picture.
            EXPECT_EQ(proc.UndoCount(), 1);
            proc.Undo();
            EXPECT_TRUE(edited->GetLayer(0).Bitmap()->Equals(TPXBitmap(80, 60, clRed)));
        }
}

// The single pixel of an empty view isn't a picture.
TEST_F(UndoSteps, AnEmptiedViewIsEmptyAgain) {
    // The second removal finds a view that is already empty and must save no step, which is why
    // one step is expected below.
    for (int i = 0; i < 2; ++i)
        view.LayersRemove(0);
    EXPECT_TRUE(view.IsEmpty());
    EXPECT_EQ(view.Proc().UndoCount(), 1);
    TPXBitmap picture(40, 40, clRed);
    view.Proc().SaveUndo(pxuImage);
    view.Assign(picture);
    // The steps are the removal and the new picture. Undoing twice goes from the red picture to
    // the empty view and on to the first picture, and redoing goes the same way back.
    view.Proc().Undo();
    EXPECT_TRUE(view.IsEmpty());
    view.Proc().Undo();
    EXPECT_FALSE(view.IsEmpty());
    view.Proc().Redo();
    EXPECT_TRUE(view.IsEmpty());
    view.Proc().Redo();
    EXPECT_FALSE(view.IsEmpty());
}

// Changing the mouse's mode crops transparent borders of turned layers, but never those of the picture
// itself.
TEST_F(UndoSteps, StepsFromBeforeAnAutomaticChangeStillFit) {
    TPXBitmap tile(40, 40, clRed);
    tile.AlphaChannel()->Fill(0.0);
    // Leaves 20 by 20 opaque pixels in a tile of 40 by 40. The picture below gets a transparent
    // border too, so that the test can tell whether only the turned layer is cropped.
    tile.AlphaChannel()->FillRect(0, 10, 19, 29, 255.0);
    view.GetLayer(0).Bitmap()->AlphaChannel()->Fill(0.0);
    view.GetLayer(0).Bitmap()->AlphaChannel()->FillRect(10, 10, 250, 250, 255.0);
    view.GetLayer(view.LayersAdd(tile, 20, 20)).SetRotate(90);
    view.Proc().ClearAllUndo();
    view.SetMouseInteractLayers({mlMoveLayers, mlRotateLayers});
    const QString before = Content();
    Drag({{40, 50}, {90, 90}});
    TPXBitmap shown, merged;
    // What is seen before the mode changes. Cropping a turned layer may change its box, but no
    // pixel of the merged picture may move.
    view.LayersSaveMergedTo(shown, false);
    // Allowing layers to be resized is what sets off the cropping. The tile shrinks to its 20
    // opaque columns, while the picture keeps all 400.
    view.SetMouseInteractLayers({mlMoveLayers, mlRotateLayers, mlResizeLayers});
    EXPECT_EQ(view.GetLayer(1).Width(), 20);
    EXPECT_EQ(view.GetLayer(0).Width(), 400);
    view.LayersSaveMergedTo(merged, false);
    EXPECT_TRUE(merged.Equals(shown));
    // The step of the drag was saved when the tile was 40 pixels wide. Undoing it now must bring
    // back the place as well as the uncropped tile.
    while (view.Proc().CanUndo())
        view.Proc().Undo();
    EXPECT_EQ(Content().toStdString(), before.toStdString());
}

TEST_F(UndoSteps, AStrokeOnAPictureThatIsGoneBlocksNoOtherStep) {
    const TPXBitmap before(*view.PXBitmap());
    view.Proc().Negative();
    const auto stroke = std::make_shared<TImagePatch>();
    // The step of a stroke is saved while its patch is still empty. The patch is filled afterwards
    // with the pixels that the stroke is going to cover.
    view.Proc().SaveUndoOfStroke("Stroke", 0, stroke);
    stroke->Keep(*view.PXBitmap(), TRect{0, 0, 9, 9});
    view.Assign(TPXBitmap(9, 5, clRed));
    // The patch belongs to a picture that has been replaced by a smaller one. A single Undo must
    // pass over it and take back the negative, and nothing may be left to undo.
    view.Proc().Undo();
    EXPECT_TRUE(view.PXBitmap()->Equals(before));
    EXPECT_FALSE(view.Proc().CanUndo());
}

// Saving, printing and viewing change nothing.
TEST_F(UndoSteps, WhatChangesNothingLeavesNoTrace) {
    AddText("Words");
    view.LayersAdd(pxsEllipse, TRect{60, 60, 90, 90}, clNavy, 3, clAqua);
    view.Update();
    view.SetModified(false);
    const QString selected = Selected();
    const int steps = view.Proc().UndoCount();
    TMemoryStream stream;
    const std::pair<const char*, std::function<void()>> deeds[] = {
        {"ungroup", [&] { view.LayersUngroup(false); }},
        {"save", [&] { view.IO().SaveToStream(stream, ioPNG); }},
        {"merge into a file", [&] { view.LayersSaveMergedTo(stream, ioPNG, false); }},
        {"zoom", [&] { view.ZoomIn(); }},
        {"drop caches", [&] { view.LayersCacheReset(0); }},
        {"draw", [&] {
             TPXBitmap drawn;
             view.LayersDrawTo(drawn, true);
         }}};
    for (const auto& [name, deed] : deeds) {
        deed();
        view.Update();
        EXPECT_FALSE(view.Modified()) << name;
        EXPECT_EQ(view.Proc().UndoCount(), steps) << name;
        EXPECT_EQ(Selected().toStdString(), selected.toStdString()) << name;
    }
    // Two documents differ if they differ in anything that a file stores of a layer.
    view.Proc().SaveUndo(QString(), pxuObjectsAndLayers, true, 0);
    // Changes the font object directly, so the view has to be told by ImageChange. Only the
    // underline differs from the saved state, and that must be enough for the view to count as
    // modified.
    view.GetLayer(1).Font()->SetStyle({fsUnderline});
    view.ImageChange(pxicLayers);
    view.ImageChange(pxicUndone);
    EXPECT_TRUE(view.Modified());
    view.Proc().Undo();
    EXPECT_FALSE(view.Modified());
    // Undo doesn't take back a change that has no step.
    for (const std::function<void()>& change :
         {std::function<void()>([&] { view.SetModified(true); }), {[&] { view.ImageChange(); }}}) {
        view.SetModified(false);
        // Provides a step for Undo to take back. The change that follows has none, so the view
        // must stay modified even though the grouping is undone.
        view.LayersGroup(false);
        change();
        view.Proc().Undo();
        EXPECT_TRUE(view.Modified());
    }
    view.SetModified(false);
    view.LayersArrange(1, 2, false);
    EXPECT_TRUE(view.Modified());
    view.SetModified(false);
    // Bringing the view up to date after a save must not count the earlier rearranging as a new
    // change.
    view.Update();
    EXPECT_FALSE(view.Modified());
}

TEST_F(UndoSteps, TheStepBehindASaveLeadsToWhatNoFileHolds) {
    const QTemporaryDir folder;
    const QString name = folder.filePath("photo.png"), copy = folder.filePath("copy.png");
    ASSERT_TRUE(TPXBitmap(9, 9, px24RGB).Write(name));
    // Saves over the opened file, then under another name, then over the opened file in the
    // background. In each case the last file written holds the negative.
    for (const auto& [written, async] : {std::pair(name, false), {copy, false}, {name, true}}) {
        ASSERT_TRUE(OpenPicture(view, {name}));
        view.Proc().Negative();
        view.Proc().Undo();
        // The file still holds the picture as it was opened, so undoing the negative leads back to
        // something saved. After the save below, the same Undo leads away from it.
        EXPECT_FALSE(view.Modified());
        view.Proc().Redo();
        view.IO().AsyncMode = async;
        view.IO().SaveToFile(written, 0);
        view.Proc().Undo();
        // The picture is undone while the file may still be being written. The flag is read only
        // after the writing has ended, since the end of a save must not mark the undone picture as
        // saved.
        view.IO().WaitThreads(false);
        view.IO().AsyncMode = false;
        EXPECT_TRUE(view.Modified()) << written.toStdString();
    }

    const QString layers = folder.filePath("layers.qzn"), drawing = folder.filePath("copy.svg");
    view.LayersAdd(pxsRectangle);
    ASSERT_TRUE(SavePicture(view, layers, false));
    view.SetLayersCurrent(0);
    view.Proc().Negative();
    // The drawing doesn't replace layers.qzn as the document's file. That one still holds the
    // state before the negative, so undoing leads to an unmodified view. Once it is overwritten
    // with the negative, the same Undo makes the view modified.
    ASSERT_TRUE(SavePicture(view, drawing, false));
    view.Proc().Undo();
    EXPECT_FALSE(view.Modified()) << "that was a copy";
    view.Proc().Redo();
    view.IO().SaveToFile(layers, 0);
    view.Proc().Undo();
    EXPECT_TRUE(view.Modified());
}

TEST_F(UndoSteps, TheStepBehindASaveThatHasFailedLeadsToWhatTheFileHolds) {
    const QTemporaryDir folder;
    const QString name = folder.filePath("photo.png");
    ASSERT_TRUE(TPXBitmap(9, 9, px24RGB).Write(name));
    ASSERT_TRUE(OpenPicture(view, {name}));
    view.Proc().Negative();
    // The folder doesn't exist, so nothing is written. The view must not take the negative for
    // saved, and the opened file still matches the state before it.
    EXPECT_FALSE(SavePicture(view, folder.filePath("none/photo.png"), false));
    EXPECT_TRUE(view.Modified());
    view.Proc().Undo();
    EXPECT_FALSE(view.Modified());
}

TEST_F(UndoSteps, AnXRayIsAsLargeAsItsPatientAfterEveryResize) {
    const QTemporaryDir folder;
    const QString name = folder.filePath("hand.dcm");
    TIOParams written;
    written.SetFileDpi(25.4 / 0.35, 25.4 / 0.5); // not whole numbers
    // In DICOM the distance between rows comes first and that between columns second. The hand is
    // thus 300 * 0.35 = 105 mm wide and 200 * 0.5 = 100 mm high.
    written.DICOM_Tags().SetTagString(0x0028, 0x0030, "0.5\\0.35");
    ASSERT_TRUE(TPXBitmap(300, 200, clGray).Write(name, &written));

    const auto millimetres = [](TIOParams& params, const TPXBitmap& picture) {
        return TDPoint(25.4 * picture.Width() / params.ExactDpiX(),
                       25.4 * picture.Height() / params.ExactDpiY());
    };
    // Compares the size in the open view first, then that in a saved copy read back from disk,
    // where a little more deviation is allowed.
    const auto expect = [&](TDPoint size) {
        const TDPoint seen = millimetres(view.IO().Params(), *view.GetLayer(0).Bitmap());
        EXPECT_NEAR(seen.X, size.X, 1e-6);
        EXPECT_NEAR(seen.Y, size.Y, 1e-6);
        TPXBitmap copy;
        TIOParams inFile;
        ASSERT_TRUE(SavePicture(view, folder.filePath("copy.dcm")) &&
                    copy.Read(folder.filePath("copy.dcm"), &inFile));
        const TDPoint stored = millimetres(inFile, copy);
        EXPECT_NEAR(stored.X, size.X, 1e-4);
        EXPECT_NEAR(stored.Y, size.Y, 1e-4);
    };
    const TDPoint upright(105, 100), across(100, 105);
    // Each size is the one expected after its change. Resampling alters the number of pixels but
    // not the millimetres, and only the quarter turn exchanges width and height.
    const struct {
        const char* Name;
        std::function<void()> Change;
        TDPoint Size;
    } steps[] = {{"resized", [&] { view.Proc().Resample(150, 150, rfLinear); }, upright},
                 {"hardly resized", [&] { view.Proc().Resample(151, 150, rfLinear); }, upright},
                 {"turned", [&] { view.Proc().Rotate(90); }, across},
                 {"resized lying", [&] { view.Proc().Resample(50, 400, rfLinear); }, across},
                 {"given another resolution", [&] { view.ChangeResolution(150, rfLinear); }, across},
                 {"tiny", [&] { view.Proc().Resample(2, 2, rfLinear); }, across}};
    for (const bool hasLayers : {false, true}) {
        ASSERT_TRUE(view.IO().LoadFromFile(name, true));
        view.Proc().ClearAllUndo();
        if (hasLayers) // a figure needs square pixels
            view.LayersAdd(pxsRectangle, TRect{20, 20, 90, 90}, clBlue, 1, clBlue);
        // The figure just added is not to be the one that is resized and turned.
        view.SetLayersCurrent(0);
        for (const auto& [what, change, size] : steps) {
            SCOPED_TRACE(what);
            change();
            if (QString(what) != "tiny") // too coarse to compare
                expect(size);
        }
        // Undoing the last change leads to the state after the one before it, so the loop starts
        // with the last entry but one. One more Undo then takes back the first change and gives
        // the picture as loaded.
        for (int i = int(std::size(steps)) - 2; i >= 0; --i) {
            SCOPED_TRACE(steps[i].Name);
            view.Proc().Undo();
            expect(steps[i].Size);
        }
        view.Proc().Undo();
        expect(upright);
        for (const auto& [what, change, size] : steps) {
            SCOPED_TRACE(what);
            view.Proc().Redo();
            if (QString(what) != "tiny")
                expect(size);
        }
        view.LayersClear(false);
    }
}

TEST_F(UndoSteps, APictureOfAMicroscopeIsAsLongAfterEveryResize) {
    constexpr double OfMicroscope = 25'400, OfPaper = 1200;
    for (const double dpi : {OfMicroscope, OfPaper}) {
        view.Assign(TPXBitmap(640, 512, clWhite));
        view.IO().Params().SetExactDpi(dpi, dpi);
        view.Proc().ClearAllUndo();
        const auto expect = [&](int width) {
            ASSERT_EQ(view.PXBitmap_Width(), width);
            // Under the microscope the length is kept: 640 pixels at 25400 dpi become 160 at 6350.
            // At the resolution of paper the number stays at 1200, and the picture gets smaller
            // instead.
            EXPECT_NEAR(view.ExactDpi().X, dpi == OfMicroscope ? dpi * width / 640 : dpi, 1e-6);
            if (dpi == OfMicroscope) {
                EXPECT_GT(view.IO().Params().InchesOf({960, 960}).width(), 1) << "it is printed as a speck";
            }
        };
        for (const int width : {160, 40, 320}) {
            view.Proc().Resample(width, -1, rfLinear);
            expect(width);
        }
        for (const int width : {40, 160, 640}) {
            view.Proc().Undo();
            expect(width);
        }
        // After the three undos the picture is 640 wide again, and the first change to be redone
        // is the one to 160.
        view.Proc().Redo();
        expect(160);
        // Resizes one side after the other, and undoes both at once.
        const double before = view.ExactDpi().X;
        // Only the width is given here and only the height in the second call, so two steps are
        // needed to halve the picture. In between, the pixels must still count as square.
        view.Proc().Resample(80, 0, rfLinear);
        EXPECT_EQ(view.PixelHeight(), 1) << "it was to be stretched";
        view.Proc().Resample(0, 64, rfLinear);
        expect(80);
        // Index 1 is the step before the newest, so both halves are taken back by this one call.
        view.Proc().UndoAt(1);
        expect(160);
        EXPECT_NEAR(view.ExactDpi().X, before, 1e-6);
    }
}

TEST_F(UndoSteps, WhatWasMeasuredStaysAsLongWhenThePictureIsResized) {
    constexpr double OfMicroscope = 50'800.25; // slightly more than 2 pixels per micron
    constexpr double OfPaper = 300;
    const QTemporaryDir folder;
    const QString name = folder.filePath("cells.tif");
    for (const bool isRuler : {true, false})
        for (const bool hasExif : {false, true}) {
            const double dpi = isRuler ? OfMicroscope : OfPaper;
            view.LayersClear(false);
            view.Assign(TPXBitmap(301, 200, clWhite));
            TIOParams& params = view.IO().Params();
            params.SetExactDpi(dpi, dpi);
            params.EXIF_HasEXIFData = hasExif;
            TPXLayer& bar = view.GetLayer(view.LayersAdd(pxlkLine, 50, 100, 200, 1));
            bar.SetRulerUnits(pxuMicrons);
            bar.SetIsRuler(isRuler);
            view.SetLayersCurrent(0);
            view.Proc().ClearAllUndo();
            view.Update();
            const double length = bar.RulerValue(pxrLength);
            // At the microscope's resolution 200 pixels are about 100 microns. At 300 dpi they are
            // about 16933, which the factor dpi / OfMicroscope brings back to 100, so one check
            // serves both cases.
            ASSERT_NEAR(length * dpi / OfMicroscope, 100, 2);
            for (const auto& [width, height] : {std::pair(150, 100), {77, 51}, {602, 400}}) {
                view.Proc().Resample(width, height, rfLinear);
                // The resolution follows the size only if there is a ruler whose length must hold.
                // Without one it stays as it was.
                EXPECT_EQ(view.ExactDpi().X == dpi, !isRuler);
                if (isRuler) {
                    EXPECT_NEAR(bar.RulerValue(pxrLength), length, 1e-6);
                }
                TIOParams inFile;
                ASSERT_TRUE(SavePicture(view, name) && TPXBitmap().Read(name, &inFile));
                EXPECT_NEAR(inFile.ExactDpiX(), view.ExactDpi().X, 0.01);
            }
            view.Proc().Resample(602, 200, rfLinear);
            EXPECT_EQ(view.PixelHeight(), 1) << "it was to be stretched";
            // Four resizes have been made. Three undos lead back to 150 by 100, the redo to 77 by
            // 51, and the two undos after it to the original 301 by 200.
            for (int i = 0; i < 3; ++i)
                view.Proc().Undo();
            view.Proc().Redo();
            if (isRuler) {
                EXPECT_NEAR(bar.RulerValue(pxrLength), length, 1e-6);
            }
            view.Proc().Undo();
            view.Proc().Undo();
            EXPECT_NEAR(view.ExactDpi().X, dpi, 1e-6);
            EXPECT_NEAR(bar.RulerValue(pxrLength), length, 1e-6);
            view.ChangeResolution(int(dpi * 0.4), rfLinear);
            if (isRuler) {
                EXPECT_NEAR(view.GetLayer(1).RulerValue(pxrLength), length, 1e-6);
            }
            view.Proc().Undo();
            EXPECT_NEAR(view.ExactDpi().X, dpi, 1e-6);
        }
}

TEST_F(UndoSteps, TheResolutionComesBackAlsoWhereThePictureIsGone) {
    view.Assign(TPXBitmap(200, 150, clWhite));
    view.SetDPI(300, 300);
    view.LayersAdd(pxsRectangle, TRect{20, 20, 90, 90}, clBlue, 1, clBlue);
    // Takes away the picture itself, so the resolution now belongs to a view that holds nothing
    // but a figure.
    view.LayersRemove(0);
    view.Update();
    const QString before = Content();
    view.ChangeResolution(150, rfLinear);
    ASSERT_NE(Content(), before);
    view.Proc().Undo();
    EXPECT_EQ(Content(), before);
    EXPECT_EQ(view.DpiX(), 300);
    view.Proc().Redo();
    EXPECT_EQ(view.DpiX(), 150);
    // A step that didn't change the resolution must not restore it.
    view.LayersAdd(pxsRectangle, TRect{20, 20, 90, 90}, clRed, 1, clRed);
    // Comes after the step of the second rectangle was saved. Undo and redo of that step must both
    // leave the 200 alone and not return to the 150 from before.
    view.SetDPI(200, 200);
    view.Proc().Undo();
    EXPECT_EQ(view.DpiX(), 200);
    view.Proc().Redo();
    EXPECT_EQ(view.DpiX(), 200);
}

// The box of the figure is as before, but the proportions with which it is drawn aren't.
TEST_F(UndoSteps, ATurnedFigureThatWasPulledOutAndBackHasItsProportionsAgain) {
    view.Assign(TPXBitmap(300, 200, clWhite));
    view.LayersAdd(pxsEllipse, TRect{60, 50, 200, 120}, clNavy, 2, clAqua);
    view.GetLayer(1).SetRotate(30);
    view.GetLayer(1).SetAspectRatioLocked(true);
    view.SetLayersCurrent(1);
    view.SetMouseInteractGeneral({});
    view.SetMouseInteractLayers({mlResizeLayers});
    view.Update();
    view.SetModified(false);
    const double before = view.GetLayer(1).OriginalAspectRatio();
    // The grips are in the order of their constants, beginning with pxTopLeft, so the difference
    // gives the index of the one on the right side.
    const TRect grip = view.GetLayerGripRects(1)[pxRightSide - pxTopLeft];
    const TPoint side{(grip.Left + grip.Right) / 2, (grip.Top + grip.Bottom) / 2};
    Drag({side, {side.X + 40, side.Y}, side});
    // If dragging out and back left the proportions alone, there would be nothing to undo and the
    // checks below would prove nothing.
    ASSERT_NE(view.GetLayer(1).OriginalAspectRatio(), before);
    EXPECT_TRUE(view.Modified());
    view.Proc().Undo();
    EXPECT_EQ(view.GetLayer(1).OriginalAspectRatio(), before);
    EXPECT_FALSE(view.Modified());
}

// The room that the line needs at the corners depends on their angles.
TEST_F(UndoSteps, APathThatWasMadeNarrowerKeepsItsBox) {
    view.PXBitmap()->Allocate(200, 160, clWhite);
    auto& path = dynamic_cast<TPXPolylineLayer&>(view.GetLayer(view.LayersAdd(pxlkPolyline, 10, 10, 90, 90)));
    const TDPoint corners[] = {{20, 30}, {140, 30}, {120, 120}, {30, 100}};
    const TPXPointFormat formats[] = {{pxpaMoveTo}, {pxpaLineTo}, {pxpaLineTo}, {pxpaLineTo}};
    path.SetPoints(corners, formats, pxpbBitmap);
    path.SetAspectRatioLocked(false);
    // With the ratio unlocked, only the width changes. The corners span 120 columns, from 20 to
    // 140, and squeezing them sideways alters the angles between the lines.
    path.SetWidth(77);
    view.SetLayersCurrent(0);
    const QString before = Content();
    // Doubles both sides of the picture, and the path has to follow. Undo must restore the box of
    // the narrowed path as it was and not work it out again from the corners.
    view.Proc().Resample(400, 320, rfLinear);
    view.Proc().Undo();
    EXPECT_EQ(Content(), before);
}
