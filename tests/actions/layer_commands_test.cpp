/*
 * Tests the commands that add, arrange, convert, restyle and edit layers by triggering them as a
 * user would and then reading the result from the view. The commands act on the current or the
 * selected layers, so what is current or selected beforehand decides the outcome. The background
 * has index 0 and the first added layer index 1. Undo counts and the modified flag often serve to
 * tell a real change from a command that did nothing.
 */
#include <QColorDialog>
#include <QFontDialog>
#include <QScopeGuard>

#include "actions/command_fixture.h"
#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/pxxRichEdit.h"
#include "viewer/tools/layer_points.h"

namespace pixolan {

namespace {

class LayerCommands : public TCommandTest {
protected:
    LayerCommands() { ShowPicture(view); }

    // Triggers the adding command and takes the current layer as the new one, which holds because
    // a new layer becomes current. The cast to a reference throws std::bad_cast for another type,
    // so a wrong kind of layer ends the test at once.
    template <typename Layer, typename Command>
    Layer& Add() {
        For<Command>(view).trigger();
        return dynamic_cast<Layer&>(*view.CurrentLayer());
    }

    TPixolanView view;
};

}

TEST_F(LayerCommands, ANewLayerGoesAboveTheCurrentOneAndCanBeUndone) {
    // Kept to show at the end that adding a layer leaves the view's layer options as they were,
    // even when the command ends in an exception.
    const TPXLayerOptions options = view.LayerOptions();
    std::vector<int> created;
    view.OnLayerNotify = [&](TPixolanView&, int layer, TPXLayerEvent event) {
        if (event == pxlCreated)
            created.push_back(layer);
    };
    auto& text = For<TPixolanViewTextLayersAdd>(view);
    // The kind set here doesn't decide the result: the command still makes a text layer.
    text.SetLayerKind(pxlkLine);
    text.trigger();
    // With the background current, the shape goes in at index 1 and pushes the text up to 2. That
    // is why both creations are reported with index 1.
    view.SetLayersCurrent(0);
    For<TPixolanViewShapeLayersAdd>(view).trigger();
    EXPECT_EQ(view.GetLayer(1).Kind(), pxlkShape);
    EXPECT_EQ(view.GetLayer(2).Kind(), pxlkText);
    EXPECT_THAT(created, testing::ElementsAre(1, 1));

    Shell("echo broken > broken.png");
    Choose(For<TPixolanViewImageLayersAdd>(view), Path("broken.png"));
    EXPECT_EQ(Complaints(), QStringList{"The image could not be loaded."});
    EXPECT_EQ(view.LayersCount(), 3);
    EXPECT_EQ(view.Proc().UndoCount(), 2);

    view.OnLayerNotify = [](TPixolanView&, int, TPXLayerEvent) { throw EPXException("refused"); };
    EXPECT_THROW(text.Execute(), EPXException);
    EXPECT_TRUE(view.LayerOptions() == options);
}

TEST_F(LayerCommands, ThatFindNothingToDoAreNoChange) {
    TPXBitmap tile(20, 20, clLime);
    // Both tiles are 20 wide at x = 10, so their left edges, widths and middles along x (10 + 10 =
    // 20) agree already. Their middles along y, 15 and 50, differ, so the command for vertical
    // centers has to go by x to find nothing to do.
    view.LayersAdd(tile, 10, 5);
    view.LayersAdd(tile, 10, 40);
    view.SetLayersSelectedList({1, 2});
    // A change done and undone leaves one redo step, so the loop can also see whether a command
    // that changes nothing disturbs what can be redone.
    view.Proc().Negative();
    view.Proc().Undo();
    view.SetModified(false);
    const int steps = view.Proc().UndoCount();
    for (TPXAction* command : std::initializer_list<TPXAction*>{
             &For<TPXLayerConvertToImageLayer>(view), &For<TPixolanViewLayersAlignLeftEdges>(view),
             &For<TPixolanViewLayersAlignVerticalCenters>(view), &For<TPixolanViewLayersMatchWidth>(view)}) {
        SCOPED_TRACE(command->Caption().toStdString());
        command->Execute();
        EXPECT_FALSE(view.Modified());
        EXPECT_EQ(view.Proc().UndoCount(), steps);
        EXPECT_EQ(view.Proc().RedoCount(), 1);
    }
    // The conversion includes the rotation of the background.
    view.GetLayer(0).SetRotate(30);
    view.GetLayer(2).SetOpacity(0.5);
    view.LayersConvertToImageLayers(pxliAll, 1, true, true);
    EXPECT_EQ(view.GetLayer(0).Rotate(), 0);
    EXPECT_EQ(view.GetLayer(2).Opacity(), 1);
}

TEST_F(LayerCommands, SeveralLayersAreAlignedGroupedArrangedAndMerged) {
    view.LayersAdd(pxsRectangle, 10, 5, 20, 20);
    view.LayersAdd(pxsEllipse, 50, 40, 30, 20);
    auto& align = For<TPixolanViewLayersAlignLeftEdges>(view);
    auto& back = For<TPixolanViewLayersMoveSendBackward>(view);
    EXPECT_FALSE(align.Enabled() || For<TPixolanViewLayersMoveBringForward>(view).Enabled());
    // The ellipse changes places with the rectangle and is now at index 1, as its width of 30
    // proves. It can't go further back, because index 0 is the background.
    back.trigger();
    EXPECT_EQ(view.GetLayer(1).Width(), 30);
    EXPECT_FALSE(back.Enabled());

    view.SetLayersSelectedList({1, 2});
    view.Proc().ClearAllUndo();
    // The ellipse moves from x = 50 to the rectangle's 10. Then the rectangle, now at index 2,
    // grows from 20 to the ellipse's width of 30.
    align.Execute();
    For<TPixolanViewLayersMatchWidth>(view).trigger();
    EXPECT_EQ(view.GetLayer(1).PosX(), 10);
    EXPECT_EQ(view.GetLayer(2).Width(), 30);
    EXPECT_EQ(view.Proc().UndoCount(), 2);
    For<TPixolanViewLayersGroup>(view).trigger();
    EXPECT_TRUE(For<TPixolanViewLayersUngroup>(view).Enabled());
    For<TPixolanViewLayersMerge>(view).trigger();
    EXPECT_EQ(view.LayersCount(), 2);
    For<TPixolanViewLayersRemoveCurrent>(view).trigger();
    EXPECT_EQ(view.LayersCount(), 1);
    EXPECT_FALSE(For<TPixolanViewLayersRemoveCurrent>(view).Enabled());
}

// A measurement under way is a layer of the view, but the layer commands must not treat it as part
// of the picture. They make it go away and leave neither a modification nor an undo step.
TEST_F(LayerCommands, NoneIsMeantForARuler) {
    TPXLayerPointsInteraction& ruler = view.LayerPointsTool();
    const auto measure = [&] {
        view.SetMouseInteractGeneral({miMeasurePath});
        ruler.MouseDownExclusive(mbLeft, {}, 10, 10);
        ruler.MouseMoveExclusive({}, 60, 40, false);
        return view.LayersCount() == 2;
    };
    ASSERT_TRUE(measure());
    For<TPixolanViewZoomIn>(view).trigger();
    EXPECT_EQ(view.InteractionState(), pxisMeasuring);
    view.SetModified(false);
    const std::function<void()> commands[] = {[&] { For<TPixolanViewLayersMergeAll>(view).trigger(); },
                                              [&] { For<TPXLayerConvertToImageLayer>(view).trigger(); },
                                              [&] { For<TPixolanViewLayersCropBackground>(view).trigger(); },
                                              [&] { For<TPixolanViewLayersRemoveCurrent>(view).trigger(); }};
    // The loop variable has to be a reference: the messages subtract the start of the array from
    // its address to name the command by its position, from 0 to 3.
    for (const auto& command : commands) {
        command();
        EXPECT_EQ(view.LayersCount(), 1) << &command - commands;
        EXPECT_FALSE(view.Modified() || view.Proc().CanUndo()) << &command - commands;
        ASSERT_TRUE(measure());
    }
}

TEST_F(LayerCommands, ALineThatIsBentAndBentBackIsStraight) {
    auto& more = For<TPXLineLayerIncreaseCurve>(view);
    auto& less = For<TPXLineLayerDecreaseCurve>(view);
    EXPECT_FALSE(more.isVisible());
    const auto& line = Add<TPXLineLayer, TPixolanViewLineLayersAdd>();
    // One step adds 5. With the six that follow there are seven increases, and seven decreases
    // must lead back to exactly 0.
    more.Execute();
    EXPECT_EQ(line.Curve(), 5);
    for (int i = 0; i < 6; ++i)
        more.Execute();
    for (int i = 0; i < 7; ++i)
        less.Execute();
    EXPECT_EQ(line.Curve(), 0);
}

TEST_F(LayerCommands, PropertiesReachTheirLayers) {
    auto& line = Add<TPXLineLayer, TPixolanViewLineLayersAdd>();
    line.SetLabelText({});
    auto& end = For<TPXLineLayerEndShape>(view);
    // Starts from shape 8 to show the wrap: the next shape is 9, and the one after it is pxesNone.
    line.SetEndShape(TPXLineEndShape(8));
    end.trigger();
    EXPECT_EQ(line.EndShape(), 9);
    end.trigger();
    EXPECT_EQ(line.EndShape(), pxesNone);
    For<TPXLineLayerStartShape>(view).trigger();
    EXPECT_EQ(line.StartShape(), pxesArrow);
    line.SetLabelPosition(pxlpHide);
    Answer(For<TPXLayerEditText>(view), "far");
    EXPECT_FALSE(IsEnabled(end));
    For<TPXLineLayerShowLabel>(view).trigger();
    EXPECT_EQ(line.LabelPosition(), pxlpHide);

    const auto& polyline = Add<TPXPolylineLayer, TPixolanViewPolylineLayersAdd>();
    const bool closed = polyline.PolylineClosed();
    For<TPXPolylineLayerPolylineClosed>(view).trigger();
    EXPECT_NE(polyline.PolylineClosed(), closed);
    // The layer holds one flip direction at a time. A horizontal flip after the vertical one
    // replaces it, and a second horizontal flip leads back to none.
    For<TPXLayerFlipVert>(view).trigger();
    for (const TFlipDir expected : {fdHorizontal, fdNone}) {
        For<TPXLayerFlipHorz>(view).trigger();
        EXPECT_EQ(polyline.Flip(), expected);
    }

    auto& angle = Add<TPXAngleLayer, TPixolanViewAngleLayersAdd>();
    const double sweep = std::abs(angle.SweepAngle());
    For<TPXAngleLayerIncreaseAngle>(view).trigger();
    EXPECT_NEAR(std::abs(angle.SweepAngle()), sweep + 5, 1);
    view.ClearAll();
    EXPECT_FALSE(IsEnabled(For<TPXLayerFlipHorz>(view)));
    view.LayersAdd(pxsRectangle, 10, 5, 20, 20);
    view.SetLayersSelectedList({0, 1});
    EXPECT_TRUE(IsEnabled(For<TPXLayerFlipHorz>(view)));
}

TEST_F(LayerCommands, BorderAndFillTakeTurnsWithNone) {
    auto& layer = Add<TPXLayer, TPixolanViewShapeLayersAdd>();
    // With neither border nor fill, both commands have to ask for a color. A layer that has them
    // loses them instead, as the second pair of triggers shows after the dialog handler has gone.
    layer.SetBorderWidth(0);
    layer.SetFillColor(clNone);
    {
        const hand::TInDialog<QColorDialog> user([](QColorDialog& dialog) {
            dialog.setCurrentColor(QColor(1, 2, 3));
            dialog.accept();
        });
        For<TPXLayerBorder>(view).trigger();
        For<TPXLayerFill>(view).trigger();
    }
    // TColor keeps red in the lowest byte, so red 1, green 2 and blue 3 read as 0x030201.
    EXPECT_EQ(layer.BorderColor(), TColor(0x030201));
    EXPECT_EQ(layer.FillColor(), TColor(0x030201));
    Answer(For<TPXLayerBorderWidth>(view), "-3");
    EXPECT_EQ(layer.BorderWidth(), 2);
    For<TPXLayerBorder>(view).trigger();
    For<TPXLayerFill>(view).trigger();
    EXPECT_EQ(layer.BorderWidth(), 0);
    EXPECT_EQ(layer.FillColor(), clNone);
}

TEST_F(LayerCommands, ANewTextAsksForWordsInTheUsersLanguage) {
    SetCustomizedWord(msEnglish, PXMsg_DoubleClickToEditText, "Hier schreiben");
    // The customized words are global, so they must be cleared even if the test ends early, or
    // later tests would see them.
    const QScopeGuard english(ClearCustomizedWords);
    view.show();
    auto& text = Add<TPXTextLayer, TPixolanViewTextLayersAdd>();
    EXPECT_EQ(text.Text(), "Hier schreiben");
    // A layer may have been made in English.
    for (const char* old : {"Hier schreiben", "Double-click to edit text"}) {
        // Both the words now in use and the built-in English ones count as a prompt, which the
        // first typed letter replaces as a whole.
        text.SetText(old);
        view.LayersActivateTextEditor(1);
        QKeyEvent press(QEvent::KeyPress, Qt::Key_X, {}, "x");
        QApplication::sendEvent(view.LayersTextEditor(), &press);
        EXPECT_EQ(text.Text(), "x");
        view.LayersCancelEditor(true);
    }
}

TEST_F(LayerCommands, ATextIsWrittenWithoutMoreAdo) {
    // ASSERT_TRUE returns only from this lambda, so it keeps the key event from a missing editor
    // but does not end the test itself.
    const auto type = [&] {
        ASSERT_TRUE(view.LayersTextEditor());
        QKeyEvent press(QEvent::KeyPress, Qt::Key_X, {}, "x");
        QApplication::sendEvent(view.LayersTextEditor(), &press);
    };
    view.show();
    auto& waiting = Add<TPXTextLayer, TPixolanViewTextLayersAdd>();
    view.LayersActivateTextEditor(1);
    type();
    EXPECT_EQ(waiting.Text(), "x") << "in place of the words that ask for it";
    view.LayersCancelEditor(true);
    EXPECT_EQ(PXGlobalSettings().DefaultLayerText(), QString());

    For<TPixolanViewMouseCreateTextLayers>(view).trigger();
    const auto send = [&](QEvent::Type kind, QPointF at) {
        // Qt reports no button for a move, and its list of held buttons has the left one during
        // the drag and none at the release.
        const bool moves = kind == QEvent::MouseMove;
        QMouseEvent event(kind, at, view.mapToGlobal(at), moves ? Qt::NoButton : Qt::LeftButton,
                          kind == QEvent::MouseButtonRelease ? Qt::NoButton : Qt::LeftButton, {});
        QApplication::sendEvent(&view, &event);
    };
    view.SetLayersCurrent(0);
    // Hides the first text and clears the selection, so that the drag makes a new layer instead of
    // working on the old one.
    view.GetLayer(1).SetVisible(false);
    view.LayersDeselectAll();
    send(QEvent::MouseButtonPress, {20, 20});
    send(QEvent::MouseMove, {60, 40});
    send(QEvent::MouseMove, {90, 60});
    send(QEvent::MouseButtonRelease, {90, 60});
    type();
    EXPECT_EQ(dynamic_cast<TPXTextLayer&>(*view.CurrentLayer()).Text(), "x");
}

TEST_F(LayerCommands, WhileFormattedTextIsEditedTheFontCommandsChangeItsSelection) {
    auto& text = Add<TPXTextLayer, TPixolanViewTextLayersAdd>();
    text.SetEnableFormatting(true);
    view.show();
    For<TPXLayerEditText>(view).trigger();
    auto* editor = dynamic_cast<TPXRichEdit*>(view.LayersTextEditor());
    ASSERT_TRUE(editor);
    editor->SelectAll();
    const int steps = view.Proc().UndoCount();
    auto& bold = For<TPXLayerFontBold>(view);
    bold.trigger();
    Answer(For<TPXLayerFontSize>(view), "31");
    For<TPXLayerTextAlignRight>(view).trigger();
    EXPECT_TRUE(IsChecked(bold));
    EXPECT_EQ(editor->SelAttributes().Size(), 31);
    EXPECT_EQ(editor->Paragraph().Alignment(), paRightJustify);
    EXPECT_EQ(view.Proc().UndoCount(), steps + 1) << "all that is done in the editor is one step";
    EXPECT_FALSE(text.Font()->Style().Has(fsBold));
    For<TPXLayerEditText>(view).trigger();
    EXPECT_TRUE(text.IsFormatted());
}

// The undo notification comes between the decision to change a text and the change itself. Its
// handler here removes the layers, so a command that kept hold of the text layer from before would
// work on one that is gone. Only the background is left.
TEST_F(LayerCommands, WhoeverHearsOfTheStepMayRemoveTheTextThatIsToChange) {
    const std::function<void()> changes[] = {[&] { For<TPXLayerTextAlignRight>(view).trigger(); },
                                             [&] { For<TPXLayerFontColorSelect>(view).trigger(); }};
    const hand::TInDialog<QColorDialog> user([](QColorDialog& dialog) {
        dialog.setCurrentColor(Qt::green);
        dialog.accept();
    });
    for (const auto& change : changes) {
        // Starting from the left makes aligning to the right a real change, so that an undo step
        // is saved and the handler runs.
        Add<TPXTextLayer, TPixolanViewTextLayersAdd>().SetAlignment(pxjLeft);
        view.SetOnSaveUndo([&](auto&&...) {
            view.SetOnSaveUndo({});
            view.LayersClear(false);
        });
        change();
        EXPECT_EQ(view.LayersCount(), 1);
    }
    EXPECT_EQ(user.Count, 1);
}

TEST_F(LayerCommands, AnUndoStepIsSavedOnlyWhenSomethingChanges) {
    Add<TPXTextLayer, TPixolanViewTextLayersAdd>();
    auto& text = Add<TPXTextLayer, TPixolanViewTextLayersAdd>();
    text.SetAlignment(pxjLeft);
    view.Proc().ClearAllUndo();
    {
        const hand::TInDialog<> cancelling([](QDialog&) {});
        For<TPXLayerFontSelect>(view).trigger();
        For<TPXLayerFontColorSelect>(view).trigger();
        For<TPXLayerFontSize>(view).trigger();
        For<TPXLayerRename>(view).trigger();
        EXPECT_EQ(cancelling.Count, 4);
    }
    // The text is left-aligned already, and a name of blanks is no name, so neither command counts
    // as a change.
    For<TPXLayerTextAlignLeft>(view).trigger();
    Answer(For<TPXLayerRename>(view), "  ");
    EXPECT_EQ(view.Proc().UndoCount(), 0);

    Answer(For<TPXLayerRename>(view), " Title ");
    EXPECT_EQ(text.Name(), "Title");
    // Each command changes both texts in one step, so renaming, size and boldness together make 3
    // steps.
    view.SetLayersSelectedList({1, 2});
    Answer(For<TPXLayerFontSize>(view), "31");
    For<TPXLayerFontBold>(view).trigger();
    for (int index : {1, 2}) {
        EXPECT_EQ(view.GetLayer(index).Font()->Size(), 31);
        EXPECT_TRUE(view.GetLayer(index).Font()->Style().Has(fsBold));
    }
    EXPECT_EQ(view.Proc().UndoCount(), 3);

    const TColor fill = view.CurrentLayer()->FillColor();
    const hand::TInDialog<QColorDialog> user([](QColorDialog& dialog) {
        dialog.setCurrentColor(Qt::red);
        dialog.accept();
    });
    For<TPixolanViewPromptForColor>(view).trigger();
    EXPECT_EQ(view.CurrentLayer()->FillColor(), clRed);
    EXPECT_EQ(view.Proc().UndoCount(), 4);
    view.Proc().Undo();
    EXPECT_EQ(view.CurrentLayer()->FillColor(), fill);

    for (int index : {1, 2})
        view.GetLayer(index).SetSelected(false);
    view.Update();
    view.SetModified(false);
    For<TPixolanViewLayersMergeToBackground>(view).trigger();
    EXPECT_FALSE(view.Modified()) << "nothing is selected";
}

}
