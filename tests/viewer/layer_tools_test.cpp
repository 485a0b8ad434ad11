// Tests drawing layers by hand, editing their points, and measuring.
#include <QClipboard>
#include <QFileDialog>
#include <QGuiApplication>
#include <QTemporaryDir>

#include "io/pixolanio.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "platform/controls/application.h"
#include "support/tool_driver.h"
#include "viewer/services/picture_files.h"
#include "viewer/tools/layer_creation.h"
#include "viewer/tools/layer_points.h"

using namespace pixolan;

namespace {

using TPoints = std::vector<TPoint>;

// Drives the view of TDrivenTool with mouse and keys and looks at the topmost layer. Layer 0 is
// the picture itself, so a view without further layers counts 1, and the first figure drawn gets
// index 1.
class LayerTools : public TDrivenTool {
protected:
    // Paints first and then takes the layer with the highest index. The cast is to a reference, so
    // a layer of another kind throws std::bad_cast and fails the test instead of yielding null.
    template <typename Kind>
    Kind& Top() {
        view.Repaint();
        return dynamic_cast<Kind&>(view.GetLayer(view.LayersCount() - 1));
    }
    // Gives the points of the topmost polyline in bitmap coordinates, turned into whole TPoints so
    // that tests can compare them with the places they clicked.
    TPoints Points() {
        TPoints points;
        for (const TDPoint& point : Top<TPXPolylineLayer>().GetPoints(pxpbBitmap))
            points.push_back(point.ToPoint());
        return points;
    }
    void Clicks(const TPoints& points) {
        for (const TPoint point : points)
            Click(point);
    }
};

}

// The drag runs up and to the left and ends outside the picture, so the new layer has to swap its
// corners as well as stop at the edge.
TEST_F(LayerTools, ADragMakesALayerThatOneUndoRemoves) {
    // Without loAutoPromptForImage the image tool opens no file dialog, which would block the
    // drag. loPreventOutOfBounds is what cuts the layer off at the picture's edge.
    view.SetLayerOptions(view.LayerOptions() - TPXLayerOptions{loAutoPromptForImage} +
                         TPXLayerOptions{loPreventOutOfBounds});
    for (const auto& [item, kind] : {std::pair{mlCreateShapeLayers, pxlkShape},
                                     {mlCreateTextLayers, pxlkText},
                                     {mlCreateImageLayers, pxlkImage},
                                     {mlCreatePolylineLayers, pxlkPolyline}}) {
        view.SetMouseInteractLayers({item});
        // From (250, 200) to (-50, 120): the left side is held at 0 instead of -50, and 120
        // becomes the top although it was reached last, which gives {0, 120, 250, 200}.
        Drag({{250, 200}, {-50, 120}});
        // Stops here if nothing was drawn, as the checks below would then look at the picture
        // instead of a new layer.
        ASSERT_EQ(view.LayersCount(), 2);
        EXPECT_EQ(Top<TPXLayer>().Kind(), kind);
        EXPECT_EQ(Top<TPXLayer>().LayerRect(), (TRect{0, 120, 250, 200})) << kind;
        view.Proc().Undo();
        EXPECT_EQ(view.LayersCount(), 1);
    }
}

// The box of a line also has room for its label and its end shapes.
TEST_F(LayerTools, ALineRunsAsItWasDragged) {
    view.SetMouseInteractLayers({mlCreateLineLayers});
    // Each property is tried with five ends: one in each diagonal direction from (150, 120) and
    // one straight to the right, where the line has no height.
    for (const char* property : {"PXLP_LineWidth=3", "PXLP_LineStartShape=1", "PXLP_IsRuler=True"})
        for (const TPoint end : {TPoint{250, 180}, {250, 60}, {50, 180}, {50, 60}, {250, 120}}) {
            // Assigning replaces the default of the previous round, so only one property is in
            // force at a time.
            view.LayerDefaults() = {property};
            Drag({{150, 120}, end});
            EXPECT_EQ(Top<TPXLineLayer>().LinePoint1(), (TPoint{150, 120})) << property;
            EXPECT_EQ(Top<TPXLineLayer>().LinePoint2(), end) << property;
            view.LayersClear(false);
        }
}

// Once the dragged layer is put back or removed, the remaining mouse events must neither move it,
// nor another layer, nor mark the picture as modified.
TEST_F(LayerTools, ADragEndsWhenItIsUndoneOrItsLayerGoes) {
    const std::function<void()> ends[] = {[&] { view.Proc().Undo(); }, [&] { view.LayersRemove(2); }};
    for (const auto& end : ends) {
        view.LayersClear(false);
        // The layer at x = 10 gets index 1 and the one at x = 200 gets index 2. The press at (225,
        // 125) hits the middle of the second.
        for (const int x : {10, 200})
            view.LayersAdd(pxsRectangle, Bounds(x, 100, 50, 50), clRed, 1, clRed);
        view.SetMouseInteractLayers({mlMoveLayers});
        // Leaves the drag's step as the only one, so that Undo() in the middle of the drag can't
        // take back the adding of a layer instead.
        view.Proc().ClearAllUndo();
        Press({225, 125});
        Move({235, 125});
        end();
        // Resets the flag after the drag has been ended, so that the check below sees only what
        // the later Move and Release do.
        view.SetModified(false);
        Move({245, 125});
        Release({245, 125});
        EXPECT_EQ(view.GetLayer(1).PosX(), 10);
        // Covers both endings: after the removal 2 layers are left, and after the undo the third
        // is back at 200.
        EXPECT_TRUE(view.LayersCount() == 2 || view.GetLayer(2).PosX() == 200);
        EXPECT_FALSE(view.Modified());
    }
}

// The figure must not leave a step of its own below the newer one, nor be undone together with it.
TEST_F(LayerTools, AFigureThatIsBeingDrawnLeavesNothingBelowWhatIsDoneMeanwhile) {
    for (const TPXMouseInteractLayerItem item : {mlCreateShapeLayers, mlCreateTextLayers}) {
        view.SetMouseInteractLayers({item});
        view.Proc().ClearAllUndo();
        // The undo steps are not cleared between the rounds. Each adds just the step of
        // Negative(), so the count goes to 1 and then 2; a step for the figure would make it
        // higher.
        for (const int expected : {1, 2}) {
            Press({50, 50});
            Move({150, 120});
            // Selects the picture, so that Negative() works on it and not on the half-drawn
            // figure.
            view.SetLayersCurrent(0);
            view.Proc().Negative();
            Release({150, 120});
            EXPECT_EQ(view.LayersCount(), 1);
            EXPECT_EQ(view.Proc().UndoCount(), expected);
        }
        Press({50, 50});
        Move({150, 120});
        // Takes back only the unfinished figure. Both steps of Negative() from the rounds above
        // remain, hence the count of 2 below.
        view.Proc().Undo();
        Release({150, 120});
        EXPECT_EQ(view.LayersCount(), 1);
        EXPECT_EQ(view.Proc().UndoCount(), 2);
    }
}

// The program saves its own step and then paints directly into the bitmap, both between the press
// and the release. A single undo must bring back the picture as it was before the drag.
TEST_F(LayerTools, AProgramThatPaintsWhileAPictureIsDraggedOutCanUndoThat) {
    view.SetMouseInteractLayers({mlCreateImageLayers});
    const QByteArray before = Hash();
    Press({50, 50});
    Move({150, 120});
    view.Proc().SaveUndo("Paint", pxuImage);
    Picture().FillRect(10, 10, 30, 30, clRed);
    view.Update();
    Release({150, 120});
    // Makes sure that the red square was really painted; otherwise the comparison after the undo
    // would prove nothing.
    ASSERT_NE(Hash(), before);
    view.Proc().Undo();
    EXPECT_EQ(Hash(), before);
}

TEST_F(LayerTools, AFigureThatIsGivenUpLeavesTheStepBeforeItAndWhatWasSelected) {
    view.LayersAdd(pxsRectangle, Bounds(200, 100, 50, 50), clRed, 1, clRed);
    view.SetLayersCurrent(0);
    // With room for one step only, a step saved for the figure would push out that of Negative(),
    // and giving up the figure couldn't bring it back.
    view.Proc().SetUndoLimit(1);
    view.Proc().Negative();
    // Undo() during the drag must give up the figure, as Escape does, and not take back
    // Negative().
    const std::function<void()> ways[] = {[&] { view.Proc().Undo(); }, [&] { Key(Qt::Key_Escape); }};
    for (const TPXMouseInteractLayerItem item : {mlCreateShapeLayers, mlClickCreateAngleLayers})
        for (const auto& giveUp : ways) {
            SCOPED_TRACE(testing::Message() << int(item) << ' ' << &giveUp - ways);
            view.SetMouseInteractLayers({item});
            Press({50, 50});
            Move({150, 120});
            // The picture, the rectangle and the figure. This shows that there is a figure to give
            // up.
            ASSERT_EQ(view.LayersCount(), 3);
            giveUp();
            Release({150, 120});
            EXPECT_EQ(view.LayersCount(), 2);
            // The picture was selected before the drag, so the selection has to return there and
            // not go to the rectangle, which is now the topmost layer.
            EXPECT_EQ(view.LayersCurrent(), 0);
            EXPECT_EQ(view.Proc().UndoCount(), 1);
        }
}

TEST_F(LayerTools, ADragGoesOnInAProgramThatKeepsNoSteps) {
    view.LayersAdd(pxsRectangle, Bounds(200, 100, 50, 50), clRed, 1, clRed);
    view.SetMouseInteractLayers({mlMoveLayers});
    // Throws away the undo steps at each change of the image, so also while the drag is going on.
    // The drag must not depend on finding its step again.
    view.OnImageChange = [](TPixolanView& changed) { changed.Proc().ClearAllUndo(); };
    Press({225, 125});
    Move({235, 125});
    Move({245, 125});
    Release({245, 125});
    // The mouse went from x = 225 to 245, so the layer goes from 200 to 220. Ending the drag after
    // the first change would leave it short of that.
    EXPECT_EQ(view.GetLayer(1).PosX(), 220);
}

// With moving and drawing tools both switched on, the layer under the mouse decides: a selected
// layer is moved, as is one of the kind that the tool makes; on another layer a new figure is
// drawn.
TEST_F(LayerTools, ADragMovesWhatIsSelectedOrOfItsKindAndDrawsOnAllElse) {
    constexpr TPXMouseInteractLayers Moving{mlMoveLayers, mlResizeLayers};
    TPXBitmap tile(200, 150, clTeal);
    // The tile covers x from 100 to 300 and y from 80 to 230, so the drag from (150, 120) begins
    // on it in each case.
    const int picture = view.LayersAdd(tile, 100, 80);
    const struct {
        TPXMouseInteractLayerItem Tool;
        bool IsSelected, Moves;
    } cases[] = {{mlCreateTextLayers, false, false},
                 {mlCreateShapeLayers, false, false},
                 {mlClickCreateLineLayers, false, false},
                 {mlCreateTextLayers, true, true},
                 {mlCreateImageLayers, false, true}};
    for (const auto& [tool, isSelected, moves] : cases) {
        SCOPED_TRACE(int(tool));
        view.SetMouseInteractLayers(Moving + TPXMouseInteractLayers{tool});
        // Selects either the tile or, with 0, the picture beneath it.
        view.SetLayersCurrentEx(isSelected ? picture : 0, true, true, true);
        Drag({{150, 120}, {200, 160}});
        // The drag goes 50 pixels to the right: a moved tile is at 150 and the count stays 2,
        // while a drawn figure leaves the tile at 100 and raises the count to 3.
        EXPECT_EQ(view.GetLayer(picture).PosX(), moves ? 150 : 100);
        EXPECT_EQ(view.LayersCount(), moves ? 2 : 3);
        // Takes back the move or the new figure, so that the next case starts with the tile at 100
        // and two layers again.
        view.Proc().Undo();
    }
}

TEST_F(LayerTools, WhatIsGivenUpLeavesNeitherLayerNorUndoStep) {
    view.LayersAdd(pxsEllipse, 10, 10, 30, 30);
    view.Proc().ClearAllUndo();
    view.SetMouseInteractLayers({mlCreateShapeLayers});
    // Only 4 pixels wide, which is too narrow to be kept. If a layer came of it, the counts of 2
    // below would be 3.
    Drag({{100, 100}, {104, 200}});
    // The first ending presses an arrow key before Escape, so nudging the unfinished figure must
    // not make it permanent. The third removes the figure by code, and the last switches its tool
    // off.
    const std::function<void()> endings[] = {
        [&] { Key(Qt::Key_Left), Key(Qt::Key_Escape); }, [&] { Key(Qt::Key_Delete); },
        [&] { view.LayersRemove(2), view.Proc().ClearAllUndo(); }, [&] { view.SetMouseInteractLayers({}); }};
    for (const auto& end : endings) {
        view.SetModified(false);
        Press({100, 100});
        Move({150, 150});
        EXPECT_EQ(view.InteractionState(), pxisCreatingLayer);
        end();
        // The button is still down after the ending; these events must not begin another figure or
        // revive the old one.
        Move({180, 180});
        Release({180, 180});
        EXPECT_EQ(view.LayersCount(), 2) << &end - endings;
        // The third ending is exempt: there the program itself removes a layer, which may count as
        // a change.
        EXPECT_TRUE(!view.Modified() || &end == &endings[2]) << &end - endings;
    }
    view.SetMouseInteractLayers({mlClickCreatePolylineLayers});
    Clicks({{100, 100}, {150, 100}, {150, 150}});
    // The right button gives up the polyline although it already has three points.
    Click({200, 200}, Qt::RightButton);
    EXPECT_EQ(view.LayersCount(), 2);
    // Nothing has cleared the steps since the last two endings and the polyline, so none of these
    // may have left one.
    EXPECT_EQ(view.Proc().UndoCount(), 0);
}

// If the figure was kept, the fax would get square pixels. For other functions, a position of -1 means that
// the view chooses one, but not here.
TEST_F(LayerTools, AFaxStaysOneWhenNothingIsKeptOfADragFromBesideIt) {
    view.SetCenter(true);
    // At 200 by 100 DPI a pixel is twice as high as wide. The picture is shown that way, so a
    // picture row takes two rows of the screen.
    view.Assign(*Pattern(100, 60));
    view.SetDPI(200, 100);
    // The place on the screen of the pixel diagonally outside the upper left corner. Centring
    // leaves room there to press the mouse.
    const TRect beside = view.RectBmp2Scr(Bounds(-1, -1, 1, 1));
    const TPoint start{beside.Left, beside.Top + 1};
    for (const bool isRuler : {true, false}) {
        SCOPED_TRACE(isRuler);
        view.SetMouseInteractGeneral(isRuler ? TPXMouseInteract{miMeasureRect} : TPXMouseInteract{});
        view.SetMouseInteractLayers(isRuler ? TPXMouseInteractLayers{}
                                            : TPXMouseInteractLayers{mlCreateTextLayers});
        view.SetModified(false);
        Press(start);
        Move({start.X + 40, start.Y + 40});
        // 40 by 40 pixels on the screen are 40 by 20 in the picture, because of the double height.
        // The position really is (-1, -1) and not one that the view has chosen.
        EXPECT_EQ(view.GetLayer(1).LayerRect(), Bounds(-1, -1, 40, 20));
        // A ruler goes by itself when the button is released; a text layer would be kept and has
        // to be given up first.
        if (!isRuler)
            Key(Qt::Key_Escape);
        Release({start.X + 40, start.Y + 40});
        EXPECT_EQ(view.LayersCount(), 1);
        EXPECT_TRUE(view.GetLayer(0).Bitmap()->IsSize(100, 60));
        EXPECT_FALSE(view.Modified());
    }
}

// An unreadable file leaves no layer and reports none as created. The bad file comes first, so the
// count goes from 1 to 1 and then to 2.
TEST_F(LayerTools, AnImageLayerNeedsAFileThatCanBeRead) {
    const QTemporaryDir folder;
    Pattern(60, 30)->SaveToFile(folder.filePath("good.png"));
    QFile bad(folder.filePath("bad.png"));
    // flush() puts the text on the disk while the QFile is still open, so that the view finds it
    // there.
    ASSERT_TRUE(bad.open(QIODevice::WriteOnly) && bad.write("no picture") > 0 && bad.flush());
    view.SetMouseInteractLayers({mlCreateImageLayers});
    for (const auto& [name, layers] : {std::pair{"bad.png", 1}, {"good.png", 2}}) {
        QTimer user;
        // The dialog is modal and holds up Drag() until it is closed, so the answer has to come
        // from a timer that runs in the dialog's own event loop. It fires again and again until
        // the dialog is the active window.
        QObject::connect(&user, &QTimer::timeout, [&, name = name] {
            if (auto* dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget())) {
                dialog->selectFile(folder.filePath(name));
                // done() is protected in QFileDialog but public in QDialog, hence the cast. Being
                // virtual, it still runs the version of the file dialog.
                static_cast<QDialog*>(dialog)->done(QDialog::Accepted);
            }
        });
        user.start(1);
        Drag({{100, 100}, {300, 280}});
        EXPECT_EQ(view.LayersCount(), layers);
        EXPECT_EQ(Heard(pxiLayerCreateEnacted), layers == 2);
    }
    // The drag spans 200 by 180, but the layer keeps the 2 to 1 shape of the file with its 60 by
    // 30 pixels.
    EXPECT_EQ(Top<TPXLayer>().Width(), 2 * Top<TPXLayer>().Height());
}

// Loading replaces the picture and its layers while the button is down. The file must become the
// picture, not the content of the image layer being dragged out, and the release must not add
// anything to it.
TEST_F(LayerTools, APictureThatIsLoadedDuringADragIsNotReadIntoWhatIsDrawn) {
    const QTemporaryDir folder;
    const QString file = folder.filePath("other.png");
    Pattern(60, 30)->SaveToFile(file);
    view.SetMouseInteractLayers({mlCreateImageLayers});
    Press({100, 100});
    Move({300, 280});
    ASSERT_EQ(view.LayersCount(), 2);
    EXPECT_TRUE(view.IO().LoadFromFile(file, false));
    Release({300, 280});
    EXPECT_EQ(view.LayersCount(), 1);
    EXPECT_TRUE(view.GetLayer(0).Bitmap()->IsSize(60, 30));
    EXPECT_FALSE(view.Modified());
}

// Runs each kind of ruler with and without selected layers. The ruler is a layer while it is
// drawn, so layers, selection, undo steps and the modified flag all have to be as before once it
// is gone.
TEST_F(LayerTools, MeasuringTellsTheValueAndChangesNothing) {
    // Leaves a step to be counted, so that one lost through measuring would be noticed as well as
    // one added.
    view.Proc().Negative();
    double measured = 0;
    // Setting the units to pixels makes the results below independent of the resolution.
    view.OnMeasure = [&](TPixolanView&, TPXMeasureType, TPXLayer&, double value, TPXUnits& units) {
        measured = value;
        units = pxuPixels;
    };
    // The drag spans 120 by 90: its length is the root of 14400 + 8100 = 150, the rectangle 120 *
    // 90 = 10800 and the ellipse pi * 60 * 45 = 8482. The path adds 50 down to its 150. The angle
    // has its vertex at the second point, with arms to (100, 0) and (80, -80), which are 45
    // degrees apart.
    const std::tuple<TPXMouseInteractItem, std::function<void()>, double> cases[] = {
        {miMeasureLength,
         [&] {
             Drag({{100, 100}, {220, 190}});
         },
         150},
        {miMeasureRect,
         [&] {
             Drag({{100, 100}, {220, 190}});
         },
         10800},
        {miMeasureEllipse,
         [&] {
             Drag({{100, 100}, {220, 190}});
         },
         8482},
        {miMeasurePath,
         [&] {
             Clicks({{100, 100}, {220, 190}}), DoubleClick({220, 240});
         },
         200},
        {miMeasureAngle,
         [&] {
             Clicks({{200, 200}, {100, 200}, {180, 120}});
         },
         45}};
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAllowMultiSelect});
    for (int i = 0; i < 3; ++i)
        view.LayersAdd(pxsEllipse, 10, 10, 30, 30);
    view.Update();
    const int steps = view.Proc().UndoCount();
    for (const TPXArrayOfInteger& selected : {TPXArrayOfInteger{}, {1, 2}})
        for (const auto& [item, measure, expected] : cases) {
            SCOPED_TRACE(int(item));
            // The size of the list also serves as the index of the current layer: 0 with nothing
            // selected, otherwise 2, which is one of the two selected.
            view.SetLayersCurrent(int(selected.size()));
            view.LayersDeselectAll();
            view.SetLayersSelectedList(selected);
            view.SetModified(false);
            view.SetMouseInteractGeneral({item});
            measure();
            EXPECT_NEAR(measured, expected, 1);
            EXPECT_EQ(view.LayersCount(), 4);
            EXPECT_EQ(view.LayersSelectedList(), selected);
            EXPECT_EQ(view.LayersCurrent(), int(selected.size()));
            EXPECT_EQ(view.Proc().UndoCount(), steps);
            EXPECT_FALSE(view.Modified());
        }
}

// On the screen the arm goes 80 right and 80 down, which is 80 by 40 picture pixels. With their
// double height that is 45 degrees below the horizontal, so 315 counted counterclockwise. Plain
// pixel counts would give about 333.
TEST_F(LayerTools, AnAngleIsThatInThePictureWhosePixelsAreTwiceAsHighAsWide) {
    view.SetDPI(200, 100);
    view.SetMouseInteractGeneral({miMeasureAngle});
    Click({100, 100});
    Move({180, 180});
    EXPECT_EQ(view.InteractionHint(), "Angle: 315.0°");
}

TEST_F(LayerTools, NoUndoStepHoldsARuler) {
    // With this option changes made by code save undo steps too, so the deeds below do so while
    // the ruler is among the layers.
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByCode});
    // This makes the first step, the one at which the undoing below stops.
    view.LayersAdd(pxsRectangle, Bounds(10, 10, 50, 50), clRed, 1, clRed);
    // Gives the deed that pastes something to paste.
    view.Proc().CopyToClipboard(pxcpAuto);
    const std::function<void()> deeds[] = {
        [&] { view.Proc().CutToClipboard(pxcpAuto); },
        [&] { view.Proc().PasteFromClipboard(); },
        [&] { view.LayersAdd(pxsEllipse, Bounds(90, 90, 50, 50), clRed, 1, clRed); },
        [&] { view.LayersRemove(pxliSelected); },
        [&] { view.LayersMergeAll(true); },
        [&] {
            view.Proc().Undo();
            view.Proc().Redo();
        },
    };
    for (const TPXMouseInteractItem ruler : {miMeasureAngle, miMeasureRect})
        for (const auto& deed : deeds) {
            view.SetMouseInteractGeneral({ruler});
            Press({200, 200});
            Move({100, 120});
            // The picture, the rectangle and the ruler, so the deed really meets a ruler.
            ASSERT_EQ(view.LayersCount(), 3);
            deed();
            Release({100, 120});
            view.SetMouseInteractGeneral({});
            // Goes back to the state after the rectangle was added. A step that had been saved
            // with the ruler in it would bring it back and make the count 3 instead of 2.
            while (view.Proc().UndoCount() > 1)
                view.Proc().Undo();
            EXPECT_EQ(view.LayersCount(), 2) << ruler << ' ' << &deed - deeds;
        }
}

// Handlers that follow the selection are the first to be told about a new figure.
TEST_F(LayerTools, AFigureThatAHandlerRefusesAtOnceLeavesNothing) {
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByCode});
    SetExceptionViewer([](const QString& text) { EXPECT_EQ(text, "Refused"); });
    // A handler can refuse in two ways: by an exception, which must reach the exception viewer
    // with its text, or by cancelling the tools from within the notification.
    const std::function<void()> refusals[] = {[] { throw EPXException("Refused"); },
                                              [&] { view.CancelTools(); }};
    const std::pair<TPXMouseInteract, TPXMouseInteractLayers> modes[] = {{{miMeasureLength}, {}},
                                                                         {{miMeasureRect}, {}},
                                                                         {{}, {mlCreateShapeLayers}},
                                                                         {{}, {mlCreateLineLayers}}};
    for (const auto& mode : modes)
        for (const auto& refuse : refusals) {
            SCOPED_TRACE(testing::Message() << &mode - modes << ' ' << &refuse - refusals);
            view.SetMouseInteractGeneral(mode.first);
            view.SetMouseInteractLayers(mode.second);
            bool isAsked = false;
            view.OnLayerSelectionChange = [&](auto&&...) {
                // Refuses only the first time. Taking the figure away can change the selection
                // again, and that must go through.
                if (!std::exchange(isAsked, true))
                    refuse();
            };
            Press({200, 200});
            Move({100, 120});
            Key(Qt::Key_Escape);
            Release({100, 120});
            // Lets anything that was put off to the event loop happen before the checks.
            QCoreApplication::processEvents();
            EXPECT_TRUE(isAsked);
            EXPECT_EQ(view.LayersCount(), 1);
            EXPECT_FALSE(view.Proc().CanUndo());
        }
}

// The handler throws before a layer is removed, which is how a program can protect its layers. For
// an unfinished figure or a ruler the exception is shown, but the layer goes all the same.
TEST_F(LayerTools, AFigureThatIsGivenUpGoesThoughAProgramProtectsItsLayers) {
    SetExceptionViewer([](const QString& text) { EXPECT_EQ(text, "Protected"); });
    view.OnLayerNotifyEx = [](TPixolanView&, int, TPXLayerEvent event) {
        if (event == pxlBeforeRemove)
            throw EPXException("Protected");
    };
    for (const bool isRuler : {false, true}) {
        view.SetMouseInteractGeneral(isRuler ? TPXMouseInteract{miMeasureRect} : TPXMouseInteract{});
        view.SetMouseInteractLayers(isRuler ? TPXMouseInteractLayers{}
                                            : TPXMouseInteractLayers{mlCreateShapeLayers});
        view.SetModified(false);
        Press({50, 50});
        Move({150, 120});
        Key(Qt::Key_Escape);
        Release({150, 120});
        QCoreApplication::processEvents();
        EXPECT_EQ(view.LayersCount(), 1);
        EXPECT_FALSE(view.Modified() || view.Proc().CanUndo());
    }
}

// What a handler has painted on the figure must not leave a step either.
TEST_F(LayerTools, AFigureThatIsGivenUpIsInNoStepOfThoseWhoHearOfIt) {
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByCode} -
                         TPXLayerOptions{loAutoPromptForImage});
    // Inserts at index 1, so beneath the figure, which thereby moves up. Whoever remembers the
    // figure by its index would then remove the text layer.
    const std::function<void()> add = [&] { view.LayersInsert(1, pxlkText, 5, 5, 50, 50); },
                                save = [&] { view.Proc().SaveUndo("Own", pxuObjectsAndLayers); },
                                paint = [&] { view.Proc().Negative(); };
    // Deed refers to one of the functions above and Steps is the number of undo steps that must be
    // left: one for what the handler added or saved itself, none for painting on the figure that
    // is gone.
    struct {
        TPXMouseInteractLayerItem Mode;
        TPXLayerEvent Event;
        const std::function<void()>& Deed;
        int Steps;
    } const cases[] = {
        {mlCreateShapeLayers, pxlBeforeRemove, add, 1},     {mlCreateShapeLayers, pxlBeforeRemove, save, 1},
        {mlClickCreateLineLayers, pxlBeforeRemove, add, 1}, {mlCreateShapeLayers, pxlCreating, add, 1},
        {mlClickCreateLineLayers, pxlNewLayer, add, 1},     {mlCreateImageLayers, pxlNewLayer, paint, 0}};
    for (const auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        view.SetMouseInteractLayers({each.Mode});
        int heard = 0, removed = 0;
        view.OnLayerNotifyEx = [&](TPixolanView&, int, TPXLayerEvent event) {
            removed += event == pxlRemoved;
            // Acts only on the first of these events, so that the deed can't call itself through
            // the events it causes.
            if (event == each.Event && ++heard == 1)
                each.Deed();
        };
        Press({50, 50});
        Move({150, 120});
        Key(Qt::Key_Escape);
        Release({150, 120});
        // The figure is announced once and removed once, even when the handler interferes.
        EXPECT_TRUE(heard == 1 && removed == 1);
        EXPECT_EQ(view.Proc().UndoCount(), each.Steps);
        // Takes back the handler's step, if there is one. The text must go and the figure must not
        // return, so only the picture is left.
        view.Proc().Undo();
        EXPECT_EQ(view.LayersCount(), 1);
    }
}

// Here the figures are finished, not given up, after a handler has added, merged, removed or
// undone something during the drawing. Undoing step by step must pass only through states without
// an unfinished figure or a ruler.
TEST_F(LayerTools, NoUndoStepIsLeftOfAFigureOnWhichHandlersHaveWorked) {
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByCode} -
                         TPXLayerOptions{loAutoPromptForImage});
    const std::function<void()> add = [&] { view.LayersInsert(1, pxlkText, 5, 5, 50, 50); },
                                merge = [&] { view.LayersMergeAll(true); },
                                refuse = [&] { view.LayersRemove(1); }, undo = [&] { view.Proc().Undo(); };
    struct {
        TPXMouseInteract General;
        TPXMouseInteractLayers Layers;
        const std::function<void()>& Deed;
        // The list begins with the count before the first undo. {3, 2, 1} is figure and text, one
        // of them, then the picture; a ruler is gone already, so {2, 1}. Merging gives {1, 1}, and
        // where the figure was removed or undone there is no step at all, so just {1}.
        std::vector<int> Undone; // number of layers after each undo
    } const cases[] = {{{}, {mlCreateShapeLayers}, add, {3, 2, 1}},
                       {{}, {mlCreateImageLayers}, add, {3, 2, 1}},
                       {{}, {mlDrawCreatePolylineLayers}, add, {3, 2, 1}},
                       {{miMeasureRect}, {}, add, {2, 1}},
                       {{miMeasureLength}, {}, add, {2, 1}},
                       {{}, {mlCreateShapeLayers}, merge, {1, 1}},
                       {{}, {mlCreateShapeLayers}, refuse, {1}},
                       {{}, {mlCreateShapeLayers}, undo, {1}}};
    for (const auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        view.SetMouseInteractGeneral(each.General);
        view.SetMouseInteractLayers(each.Layers);
        view.SetModified(false);
        int heard = 0;
        // Takes arguments of any kind because it serves both events: layers are met when they are
        // being created, rulers when their value is told.
        const auto hear = [&](auto&&...) {
            if (++heard == 1)
                each.Deed();
        };
        view.OnLayerNotifyEx = [&](TPixolanView&, int, TPXLayerEvent event) {
            if (event == pxlCreating)
                hear();
        };
        view.OnMeasure = hear;
        Drag({{50, 50}, {150, 120}, {100, 180}});
        std::vector<int> undone{view.LayersCount()};
        // Each pass undoes one step and then notes the number of layers, so the length of the list
        // checks the number of steps too.
        for (; view.Proc().CanUndo(); undone.push_back(view.LayersCount()))
            view.Proc().Undo();
        EXPECT_EQ(undone, each.Undone);
        EXPECT_FALSE(view.Modified());
    }

    view.OnLayerNotifyEx = nullptr;
    view.SetMouseInteractLayers({mlCreateShapeLayers});
    // Switches the tool off at the very moment at which an undo step is being saved. The figure
    // must then be gone rather than half finished.
    view.SetOnSaveUndo([&](auto&&...) { view.SetMouseInteractLayers({}); });
    Drag({{50, 50}, {150, 120}});
    EXPECT_EQ(view.LayersCount(), 1);
}

// With no prompt the image layer is created without a picture. Undoing a later change must restore
// that emptiness and not fill the layer.
TEST_F(LayerTools, AnEmptySheetStaysSoWhenSomethingIsUndone) {
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByCode} -
                         TPXLayerOptions{loAutoPromptForImage});
    view.SetMouseInteractLayers({mlCreateImageLayers});
    Drag({{50, 50}, {150, 120}});
    // Saves a step of its own, so the undo takes back the opacity and leaves the layer in place.
    view.LayersSetProperties(1, "PXLP_Opacity", "0.5");
    view.Proc().Undo();
    EXPECT_TRUE(view.GetLayer(1).Bitmap()->IsEmpty());
}

// The ruler is the only layer above the picture, so these commands have nothing to work on. They
// end the measurement, but must leave neither a step nor a modified picture.
TEST_F(LayerTools, WhatFindsNothingButARulerChangesNothing) {
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByCode});
    const std::function<void()> deeds[] = {
        [&] { view.LayersMergeAll(true); }, [&] { view.LayersConvertToImageLayers(pxliSelected); },
        [&] { view.LayersRemove(pxliSelected); }, [&] { view.SetLayersCurrentEx(0, true, true, true); }};
    for (const TPXMouseInteractItem ruler : {miMeasurePath, miMeasureRect})
        for (const auto& deed : deeds) {
            SCOPED_TRACE(testing::Message() << ruler << ' ' << &deed - deeds);
            view.SetMouseInteractGeneral({ruler});
            view.SetModified(false);
            Press({200, 200});
            Move({100, 120});
            ASSERT_EQ(view.LayersCount(), 2);
            deed();
            EXPECT_EQ(view.LayersCount(), 1);
            EXPECT_FALSE(view.Modified() || view.Proc().CanUndo());
            // Ends the press for the next round; the checks have to hold while the button is still
            // down.
            Release({100, 120});
        }
}

// Giving up a measurement puts the selection back, but not if the program has chosen another layer
// in the meantime.
TEST_F(LayerTools, ALayerThatIsChosenDuringAMeasurementStaysChosen) {
    view.LayersAdd(pxsRectangle, Bounds(10, 10, 50, 50), clRed, 1, clRed);
    view.LayersAdd(pxsRectangle, Bounds(80, 10, 50, 50), clRed, 1, clRed);
    view.SetMouseInteractGeneral({miMeasurePath});
    Clicks({{200, 200}, {100, 120}});
    view.SetLayersCurrent(1);
    Key(Qt::Key_Escape);
    EXPECT_EQ(view.LayersCurrent(), 1);
}

// Ctrl+V would end the measurement if there were something to paste. With an empty clipboard it
// must neither throw nor disturb it.
TEST_F(LayerTools, AKeyWithNothingToPasteLeavesAMeasurementAlone) {
    QGuiApplication::clipboard()->clear();
    view.SetMouseInteractGeneral({miMeasurePath});
    Clicks({{100, 100}, {220, 190}});
    uint16_t key = 'V';
    EXPECT_NO_THROW(view.LayersProcessKeyDown(key, {ssCtrl}, true, true, true));
    EXPECT_EQ(view.InteractionState(), pxisMeasuring);
}

// Scrolling while the button is down must leave the first point on its pixel of the picture, not
// on its place on the screen.
TEST_F(LayerTools, AMeasurementBeginsAtItsPixelHoweverTheViewMoves) {
    view.Assign(*Pattern(1000, 700));
    double measured = 0;
    view.OnMeasure = [&](TPixolanView&, TPXMeasureType, TPXLayer&, double value, TPXUnits&) {
        measured = value;
    };
    for (const auto& [mode, expected] : {std::pair{miMeasureLength, 500}, {miMeasureRect, 300 * 400}}) {
        view.SetViewXY(0, 0);
        view.SetMouseInteractGeneral({mode});
        Press({50, 50});
        Move({100, 100});
        // After scrolling down by 200 the mouse at (350, 250) is over pixel (350, 450). From (50,
        // 50) that is 300 by 400, so the length is 500; without the scrolling it would be 300 by
        // 200.
        view.SetViewXY(0, 200);
        view.Repaint();
        Move({350, 250});
        EXPECT_NEAR(measured, expected, 0.5);
        Release({350, 250});
    }
}

TEST_F(LayerTools, LinesAnglesAndPolylinesAreDrawnPointByPoint) {
    view.SetMouseInteractLayers({mlClickCreateLineLayers});
    Clicks({{20, 20}, {120, 60}});
    EXPECT_EQ(Top<TPXLineLayer>().LinePoint2(), (TPoint{120, 60}));

    view.SetMouseInteractLayers({mlClickCreateAngleLayers});
    // The second click sets the vertex: one arm goes 100 to the right and the other 80 up, which
    // is a right angle.
    Clicks({{200, 200}, {100, 200}, {100, 120}});
    EXPECT_NEAR(Top<TPXAngleLayer>().SweepAngle(), 90, 0.1);

    view.SetMouseInteractLayers({mlClickCreatePolylineLayers});
    Clicks({{100, 100}, {200, 100}, {250, 150}});
    Move({200, 200});
    // Delete takes back the last point that was clicked, (250, 150), and the drawing goes on from
    // (200, 100).
    Key(Qt::Key_Delete);
    // The last click is only 2 pixels from the first point, so it closes the polyline instead of
    // adding a point.
    Clicks({{200, 200}, {102, 101}});
    EXPECT_EQ(Points(), (TPoints{{100, 100}, {200, 100}, {200, 200}}));
    EXPECT_TRUE(Top<TPXPolylineLayer>().PolylineClosed());

    Clicks({{10, 10}, {50, 10}});
    Move({90, 90});
    Key(Qt::Key_Return);
    EXPECT_EQ(Points(), (TPoints{{10, 10}, {50, 10}}))
        << "the point that was following the mouse is left out";

    view.SetMouseInteractLayers({mlDrawCreatePolylineLayers});
    Drag({{300, 100}, {340, 140}, {380, 140}});
    EXPECT_EQ(Points(), (TPoints{{300, 100}, {320, 120}, {340, 140}, {380, 140}}));
    // The picture and five figures: line, angle, closed polyline, open polyline and the freehand
    // one.
    EXPECT_EQ(view.LayersCount(), 6);
}

// Whatever the user does next, a polyline with enough points is completed with those that were
// clicked, and undoing takes it away as usual. The point that follows the mouse is dropped.
TEST_F(LayerTools, AFigureStaysWhenTheUserGoesOnBeforeItsLastClick) {
    const TPoints route{{20, 20}, {120, 20}, {120, 90}};
    // The third way adds a layer and removes it at once, so that the count below is the same for
    // each way.
    const std::pair<const char*, std::function<void()>> ways[] = {
        {"another tool", [&] { view.SetMouseInteractLayers({mlCreateTextLayers}); }},
        {"a picture's tool", [&] { view.SetMouseInteractGeneral({miCropTool}); }},
        {"another layer", [&] { view.LayersRemove(view.LayersAdd(pxsEllipse, 10, 10, 30, 30)); }},
        {"a command", [&] { view.SetLayersCurrent(0), view.Proc().Negative(); }},
        {"undo and redo", [&] { view.Proc().Undo(), view.Proc().Redo(); }}};
    for (const auto& [name, goOn] : ways) {
        SCOPED_TRACE(name);
        view.SetMouseInteractLayers({mlClickCreatePolylineLayers});
        view.SetModified(false);
        Clicks(route);
        Move({300, 5}); // the mouse moves to a button
        EXPECT_TRUE(view.Modified());
        goOn();
        view.SetMouseInteractLayers({});
        ASSERT_EQ(view.LayersCount(), 2);
        // Only the three clicked points are there; (300, 5), where the mouse was last, is not.
        EXPECT_EQ(Points(), route);
        while (view.Proc().CanUndo())
            view.Proc().Undo();
        EXPECT_EQ(view.LayersCount(), 1);
    }
    // After a single click there is only the point that follows the mouse, so this isn't a figure
    // yet: it doesn't count as a change and is dropped with the tool.
    for (const auto item : {mlClickCreateLineLayers, mlClickCreatePolylineLayers, mlClickCreateAngleLayers}) {
        view.SetMouseInteractLayers({item});
        view.SetModified(false);
        Click(route[0]);
        Move({300, 5});
        EXPECT_FALSE(view.Modified());
        view.SetMouseInteractLayers({});
        EXPECT_EQ(view.LayersCount(), 1) << "one point is no figure";
        EXPECT_FALSE(view.Modified() || view.Proc().CanUndo());
    }
}

TEST_F(LayerTools, APictureIsTurnedAndTurnedBackWhileSomebodyMeasuresOnIt) {
    view.SetMouseInteractGeneral({miMeasurePath});
    view.SetModified(false);
    // The plus signs turn the lambdas into plain function pointers. They need a common type to
    // stand in one list.
    for (const auto& step :
         {+[](TPixolanProc& proc) { proc.Rotate(90); }, +[](TPixolanProc& proc) { proc.Undo(); }}) {
        Clicks({{20, 20}, {120, 20}});
        Move({120, 80});
        step(view.Proc());
        EXPECT_EQ(view.LayersCount(), 1);
        // Turning leaves a step and a modified picture, and undoing it leaves neither. The ruler
        // must not blur this in either direction.
        EXPECT_EQ(view.Modified(), view.Proc().CanUndo());
    }
}

// The text is added by a menu, as the mouse is in use.
TEST_F(LayerTools, WhatIsAddedWhileAFigureIsDrawnCountsAsAChange) {
    for (const bool measures : {true, false}) {
        measures ? view.SetMouseInteractGeneral({miMeasurePath})
                 : view.SetMouseInteractLayers({mlClickCreatePolylineLayers});
        Clicks({{20, 20}, {120, 20}});
        view.SetModified(false);
        Move({120, 80});
        view.Update();
        view.LayersInsert(1, QStringLiteral("Rome"), 0, clNone, QString(), TFontStyles());
        view.Update();
        // Drops the figure or the ruler, which is not a change. The text inserted beneath it is
        // one and has to remain reported.
        view.LayerPointsTool().Cancel();
        view.Update();
        EXPECT_TRUE(view.Modified()) << measures;

        // A change that wasn't reported before the first click must not be forgotten.
        view.SetModified(false);
        // Moves the text without calling Update(), so the change is still unreported when the next
        // figure begins.
        view.GetLayer(1).SetPosX(123);
        Clicks({{20, 20}, {120, 20}});
        view.LayerPointsTool().Cancel();
        view.Update();
        EXPECT_TRUE(view.Modified()) << measures;
        view.LayersClear(false);
    }
}

TEST_F(LayerTools, AFileGetsTheFigureThatIsBeingDrawnAndNoMeasurement) {
    const QTemporaryDir folder;
    const TPoints route{{20, 20}, {120, 20}, {120, 90}};
    for (const bool measures : {true, false}) {
        measures ? view.SetMouseInteractGeneral({miMeasurePath})
                 : view.SetMouseInteractLayers({mlClickCreatePolylineLayers});
        view.SetModified(false);
        Clicks(route);
        Move({300, 5});
        // A polyline with its clicked points is part of the document even before it is finished; a
        // ruler isn't.
        EXPECT_EQ(view.Modified(), !measures);
        ASSERT_TRUE(SavePicture(view, folder.filePath("map.qzn")));
        // Changing the tool ends the drawing. The polyline stays, but as it was there when the
        // file was saved, the picture must not count as modified again.
        view.SetMouseInteractLayers({mlCreateTextLayers});
        EXPECT_FALSE(view.Modified());
        EXPECT_EQ(view.LayersCount(), measures ? 1 : 2);
    }
    EXPECT_EQ(Points(), route);
}

// Whichever way the layers are merged, the ruler has to disappear without being painted into the
// picture, also when there is no other layer to merge.
TEST_F(LayerTools, LayersAreMergedWithoutTheMeasurementThatGoesOnAboveThem) {
    const std::function<void()> ways[] = {[&] { view.LayersMergeSelected(true); },
                                          [&] { view.LayersMergeAll(true); },
                                          [&] { view.LayersMergeAll(false); }};
    for (const auto& merge : ways)
        for (const bool hasLayer : {false, true}) {
            view.Assign(TPXBitmap(400, 300, clWhite));
            if (hasLayer)
                view.LayersAdd(pxsRectangle, TRect{10, 10, 50, 50}, clBlue, 0, clBlue);
            view.SetMouseInteractGeneral({miMeasurePath});
            Clicks({{20, 20}, {120, 20}});
            Move({120, 90});
            merge();
            ASSERT_EQ(view.LayersCount(), 1);
            // (30, 30) is inside the rectangle: merged blue has no red, while the untouched white
            // picture has 255.
            EXPECT_EQ(view.PXBitmap()->Pixels(30, 30).r, hasLayer ? 0 : 255);
            // (80, 20) is outside the rectangle but on the ruler's line from (20, 20) to (120,
            // 20). It must still be white.
            EXPECT_EQ(view.PXBitmap()->Pixels(80, 20).g, 255);
        }
}

TEST_F(LayerTools, EachEditOfPointsCanBeEscapedAndUndone) {
    const TPoints corners{{100, 100}, {200, 100}, {200, 200}};
    view.LayersAdd(std::span(corners), false, clBlack, 2, clNone);
    view.SetMouseInteractLayers({mlEditLayerPoints, mlMoveLayers});
    const TPoints before = Points();
    const TPoint second = before[1];
    // What is pressed on, with which key held, and the number of points that follows. Dragging a
    // corner keeps 3, dragging the middle of the first side inserts one, Ctrl on a corner removes
    // it, and Alt makes a curve of 32 points.
    const std::tuple<Qt::KeyboardModifier, TPoint, size_t> edits[] = {
        {Qt::NoModifier, second, 3},
        {Qt::NoModifier, {second.X - 50, second.Y}, 4},
        {Qt::ControlModifier, second, 2},
        {Qt::AltModifier, second, 32}};
    for (const auto& [key, from, count] : edits)
        for (const bool escapes : {true, false}) {
            // Leaves the edit as the only thing that could be undone, whatever the rounds before
            // have done.
            view.Proc().ClearAllUndo();
            view.SelectLayerByUser(1, {});
            view.Repaint();
            held = key;
            Press(from);
            Move({230, 60});
            // A second move must continue the same edit. If each move inserted or removed a point,
            // the counts would be wrong.
            Move({220, 70});
            held = {};
            EXPECT_EQ(Points().size(), count);
            EXPECT_NE(Points(), before);
            if (escapes)
                Key(Qt::Key_Escape);
            Release({220, 70});
            EXPECT_EQ(view.Proc().UndoCount(), escapes ? 0 : 1);
            // After Escape there is no step, so this does nothing and the points must be back
            // already; otherwise it is the undo that brings them back.
            view.Proc().Undo();
            EXPECT_EQ(Points(), before) << count << escapes;
        }
}

TEST_F(LayerTools, PointingAndClickingAtAPointChangeNothing) {
    const TPoints corners{{100, 100}, {200, 100}, {200, 200}};
    view.LayersAdd(std::span(corners), false, clBlack, 2, clNone);
    view.SetMouseInteractLayers({mlEditLayerPoints, mlMoveLayers});
    view.SelectLayerByUser(1, {});
    Drag({{200, 100}, {240, 60}});
    // Leaves one step to redo. Saving a new step would discard it, so RedoCount() at the end shows
    // that the clicks saved none.
    view.Proc().Undo();
    view.SelectLayerByUser(1, {});
    // Turns the layer, so that its drawn points no longer lie where its corners were given. A
    // click that rewrote the points could lose this angle.
    Top<TPXLayer>().SetRotate(30);
    view.Repaint();
    view.SetModified(false);
    const TPoint point = Top<TPXLayer>().GetDrawnPoints(1);
    Click(point);
    // Pressing a pixel beside the point still grabs it, but must not pull it to the mouse.
    Click({point.X - 1, point.Y});
    EXPECT_EQ(Top<TPXLayer>().Rotate(), 30);
    EXPECT_FALSE(view.Modified());
    EXPECT_EQ(view.Proc().UndoCount(), 0);
    EXPECT_EQ(view.Proc().RedoCount(), 1);
}

// The points may lie anywhere between the pixels, and between the steps in which files store them.
TEST_F(LayerTools, PointsComeBackExactly) {
    const TPoints corners{{20, 30}, {157, 240}, {353, 121}};
    const std::function<void()> add[] = {
        [&] { view.LayersAdd(std::span(corners), false, clBlack, 2, clNone); },
        [&] {
            view.LayersAdd(pxlkAngle, TRect{0, 0, 50, 50});
            Top<TPXAngleLayer>().SetPoints(corners, pxpbBitmap);
        }};
    view.SetMouseInteractLayers({mlEditLayerPoints, mlMoveLayers});
    for (const auto& each : add) {
        each();
        // Shifts the layer by a fraction of a pixel. If escaping or undoing rounded the points,
        // they would differ from those noted here.
        Top<TPXLayer>().SetPosXD(Top<TPXLayer>().PosXD() + 0.375);
        const TPXDPointArray before = Top<TPXLayer>().Outline().Points;
        for (const bool escapes : {true, false}) {
            view.Proc().ClearAllUndo();
            // The point itself is now 0.375 to the right of this, which is near enough to grab it.
            Press(corners[1]);
            Move({200, 200});
            Move({210, 190});
            EXPECT_NE(Top<TPXLayer>().Outline().Points, before);
            if (escapes)
                Key(Qt::Key_Escape);
            Release({210, 190});
            EXPECT_EQ(view.Proc().UndoCount(), escapes ? 0 : 1);
            view.Proc().Undo();
            EXPECT_EQ(Top<TPXLayer>().Outline().Points, before) << escapes;
        }
        // The layer of the next kind thereby gets index 1 and lies on the picture alone.
        view.LayersRemove(1);
    }
}

TEST_F(LayerTools, AltBendsALineWithoutMovingIt) {
    view.LayersAdd(TPoint{100, 150}, TPoint{300, 150}, clBlack, 3);
    view.SetMouseInteractLayers({mlEditLayerPoints, mlMoveLayers});
    view.Repaint();
    held = Qt::AltModifier;
    Drag({{200, 150}, {200, 100}});
    EXPECT_EQ(Top<TPXLineLayer>().Curve(), -2);
    EXPECT_EQ(Top<TPXLineLayer>().LinePoint1(), (TPoint{100, 150}));
}
