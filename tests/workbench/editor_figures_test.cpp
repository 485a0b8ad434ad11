// Figures, lines and pictures that the user puts on a picture, and groups of them.
#include <cmath>

#include <QClipboard>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QFileDialog>
#include <QLineEdit>
#include <QMenuBar>
#include <QMessageBox>
#include <QPushButton>
#include <QScopeGuard>
#include <QStatusBar>

#include "actions/pxxActions.h"
#include "actions/pxxActionsLayers.h"
#include "dialogs/hand.h"
#include "foundation/desktop/clipboard_files.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/pxsettings.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"
#include "params/io_params.h"
#include "viewer/layers/layer_turning.h"
#include "viewer/services/picture_files.h"
#include "viewer/tools/crop_tool.h"
#include "workbench/open_editor.h"

using namespace pixolan;

// Both halves use the same drag of 100 by 200 window pixels. Without Shift it would give a figure
// twice as high as wide, so equal sides can only come from the held key.
TEST_F(EditorWindow, ShiftKeepsTheProportionsOfFiguresAndFrames) {
    hand.held = Qt::ShiftModifier;
    TPixolanViewMouseCreateShapeLayers shapes;
    shapes.SetPixolanView(&view);
    shapes.Execute();
    hand.Drag({{200, 200}, {300, 400}});
    ASSERT_EQ(view.LayersCount(), 2);
    EXPECT_EQ(view.GetLayer(1).Width(), view.GetLayer(1).Height());
    // The new shape has to give way to the picture, and the tool for layers has to be cleared, or
    // the second drag would work on the shape instead of pulling out a crop frame.
    view.SetLayersCurrentEx(0, true, true, true);
    view.SetMouseInteractLayers({});
    view.SetMouseInteractGeneral({miCropTool});
    hand.Drag({{200, 200}, {300, 400}});
    const TRect frame = view.CropTool().GetBitmapPolygon();
    // A crop frame follows the proportions of the picture, not a square: 3000 by 2000 makes 1.5.
    // The tolerance leaves room for sides that are rounded to whole pixels.
    EXPECT_NEAR((frame.Width() + 1.0) / (frame.Height() + 1), 3000.0 / 2000, 0.02);
}

// The keyboard is given to the list of files before each command, because Delete pressed there
// would concern a file. Both adding a figure and bringing it back by undo must therefore move the
// focus to the view.
TEST_F(EditorWindow, AFigureFromTheMenuIsRemovedByDeleteAndNotTheFile) {
    window.Folder().setFocus();
    TPixolanViewShapeLayersAdd command;
    command.SetPixolanView(&view);
    ASSERT_TRUE(command.Execute());
    EXPECT_TRUE(view.hasFocus());
    hand.Key(Qt::Key_Delete);
    EXPECT_EQ(view.LayersCount(), 1);

    window.Folder().setFocus();
    TPixolanViewUndo undo;
    undo.SetPixolanView(&view);
    ASSERT_TRUE(undo.Execute());
    EXPECT_GT(view.LayersCurrent(), 0);
    EXPECT_TRUE(view.hasFocus()) << "the figure is back";
}

TEST_F(EditorWindow, APictureForAnEmptyWindowIsOpenedInItsSize) {
    window.ShowNothing();
    // Execute runs the dialog and returns after it is closed, so the answer has to be prepared
    // beforehand. The object stands in for the user as long as it lives.
    const hand::TInDialog<QFileDialog> user([&](QFileDialog& dialog) {
        dialog.findChild<QLineEdit*>("fileNameEdit")->setText(folder.filePath("2.png"));
        // QFileDialog makes accept protected while QDialog leaves it public, hence the call
        // through the base class.
        static_cast<QDialog&>(dialog).accept();
    });
    TPixolanViewImageLayersAdd command;
    command.SetPixolanView(&view);
    command.Execute();
    // With no open picture there is nothing to fit the new one into, so it has to keep its own
    // width of 3000 pixels.
    EXPECT_EQ(view.LayersRect(false, false).width, 3000);
}

// The text begins at (10, 10) in a picture of 100 by 100, which leaves 90 pixels to the right for
// 25 characters. The layer has to stay within the picture while they are typed, and also after the
// editing has ended.
TEST_F(EditorWindow, NoLineIsLongerThanASmallPicture) {
    view.Assign(TPXBitmap(100, 100, clWhite));
    view.SetMouseInteractLayers({mlCreateTextLayers});
    hand.Click({view.XBmp2Scr(10), view.YBmp2Scr(10)});
    ASSERT_GT(view.TextEditingLayer(), 0);
    // The layer is fetched while it is being edited, because its index comes from the editor,
    // which the Escape below closes.
    TPXLayer& text = view.GetLayer(view.TextEditingLayer());
    for (const QChar letter : QString("Pier seven of the harbour"))
        hand.Key(Qt::Key_A, QString(letter), view.LayersTextEditor());
    hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
    EXPECT_LE(text.LayerRect().Right, 100);
    EXPECT_LE(text.LayerRect().Bottom, 100);
}

TEST_F(EditorWindow, APictureThatWasCopiedAsAFileIsPastedUponTheOpenOne) {
    // The result is the number of layers after the paste: 1 is the open picture alone, so an
    // unchanged 1 means that nothing was pasted.
    const auto paste = [&](const QStringList& files) {
        CopyFilesToClipboard(files);
        TPixolanViewPasteFromClipboard command;
        command.SetPixolanView(&view);
        command.Execute();
        return view.LayersCount();
    };
    // Neither a folder nor a list of two files is pasted as a picture. Just the single file
    // further down adds a layer.
    EXPECT_EQ(paste({folder.path()}), 1);
    EXPECT_EQ(paste({folder.filePath("1.png"), folder.filePath("2.png")}), 1);
    view.Select(100, 100, 200, 200); // only pixels from the clipboard are fitted into a selection
    ASSERT_EQ(paste({folder.filePath("2.png")}), 2);
    EXPECT_FALSE(view.Selected());
    // The open picture is red and 2.png is green, so a full green channel proves that the layer
    // holds the file from the clipboard.
    EXPECT_EQ(view.GetLayer(1).Bitmap()->Pixels(0, 0).g, 255);
    view.Proc().Undo();
    EXPECT_EQ(view.LayersCount(), 1);
}

TEST_F(EditorWindow, APastedPictureIsNoLargerThanTheOpenOne) {
    // For a picture of 3000 by 2000, the width asks for a factor of 3000 / 6000 = 0.5 and the
    // height for 2000 / 3000 = 0.67. The smaller one wins, which gives 3000 by 1500.
    TPXBitmap large(6000, 3000, clBlue);
    ASSERT_TRUE(large.Write(folder.filePath("large.png")));
    // The same picture comes once as pixels and once as a file name, and both ways have to end in
    // the same rectangle.
    for (const bool asFile : {false, true}) {
        if (asFile)
            CopyFilesToClipboard({folder.filePath("large.png")});
        else
            large.CopyToClipboard(true, true, 96, 96);
        TPixolanViewPasteFromClipboard paste;
        paste.SetPixolanView(&view);
        paste.Execute();
        ASSERT_EQ(view.LayersCount(), 2);
        EXPECT_EQ(view.GetLayer(1).LayerRect(), (TRect{0, 0, 3000, 1500}));
        // One step of undo has to remove the layer together with its scaling. The next round also
        // relies on beginning with the picture alone.
        view.Proc().Undo();
        EXPECT_EQ(view.LayersCount(), 1);
    }
}

// Somebody who writes a manual pastes one screenshot after the other, and saves each of them.
TEST_F(EditorWindow, ACopiedPictureCanBecomeANewOne) {
    const QList<QAction*> commands = window.actions();
    // The command is found by its key, as the user would call it. The search gives a position in
    // the list, so the first star yields the pointer and the second the action itself.
    QAction& pasteNew = **std::ranges::find(commands, QKeySequence("Ctrl+Shift+V"), &QAction::shortcut);
    QGuiApplication::clipboard()->setText("Words");
    TPXAction::UpdateAll(); // as before every key
    EXPECT_FALSE(pasteNew.isEnabled());

    // The state of the command depends on the clipboard and is brought up to date by UpdateAll, so
    // it is refreshed again after the words have been replaced by a picture.
    TPXBitmap(200, 100, clBlue).CopyToClipboard(true, true, 96, 96);
    TPXAction::UpdateAll();
    // The first round replaces the open picture, the second keeps everything, and the third
    // replaces again. In the second, layer 0 is still the pasted picture of the first, so its
    // width is 200 whichever button is pressed.
    for (const bool mayDiscard : {true, false, true}) {
        const hand::TInDialog<QMessageBox> question([&](QMessageBox& box) {
            // The question may appear while somebody is still typing. A plain letter must not
            // press Discard, or the unsaved picture would be lost; the button is clicked on
            // purpose below.
            QKeyEvent typed(QEvent::KeyPress, Qt::Key_D, Qt::NoModifier, "d"); // of a file's name
            QApplication::sendEvent(&box, &typed);
            EXPECT_FALSE(box.button(QMessageBox::Discard)->isDown());
            box.button(mayDiscard ? QMessageBox::Discard : QMessageBox::Cancel)->click();
        });
        view.LayersAdd(pxlkText);
        view.SetModified(true);
        pasteNew.trigger();
        EXPECT_EQ(question.Count, 1);
        // Discard leaves the pasted picture alone. Cancel leaves the picture of the first round
        // plus the text that was added in this one, which makes 2.
        EXPECT_EQ(view.LayersCount(), mayDiscard ? 1 : 2);
        EXPECT_EQ(view.GetLayer(0).Width(), 200);
        EXPECT_EQ(window.Folder().ShownFile(), "");
        // A pasted picture exists in no file yet, so it counts as modified from the start. After
        // Cancel the old changes are still unsaved.
        EXPECT_TRUE(view.Modified());
    }
    view.LayersAdd(pxlkText);
    ASSERT_TRUE(view.Proc().CopyToClipboard(pxcpLayer));
    // No answer to a question is prepared here, so the picture is declared unmodified before the
    // command would ask about it.
    view.SetModified(false);
    pasteNew.trigger();
    EXPECT_EQ(view.LayersCount(), 1);
    EXPECT_GT(view.GetLayer(0).Width(), 1);
    // The proposed name is accepted untouched. The first save creates Untitled.png, so the picture
    // that is pasted next has to be offered a name that isn't taken.
    for (const char* proposed : {"Untitled.png", "Untitled (2).png"}) {
        const hand::TInDialog<QFileDialog> user(
            [](QFileDialog& dialog) { static_cast<QDialog&>(dialog).accept(); });
        TPixolanViewLayersPromptToSave save;
        save.SetPixolanView(&view);
        save.Execute();
        EXPECT_EQ(window.Folder().ShownFile(), folder.filePath(proposed));
        // The picture has just been saved, so no question stands in the way, and the next round
        // begins with a picture that has no name.
        pasteNew.trigger();
    }
    // The last paste has left an unsaved picture, about which the window would ask when it is
    // closed.
    view.SetModified(false);
}

TEST_F(EditorWindow, WhatIsPastedWhileZoomedInLiesInSight) {
    // Four sources go through the same checks: pixels, words, a file and a layer. They are
    // functions because the clipboard has to be filled after the picture was opened anew, and the
    // last one also needs a layer in it.
    const std::function<void()> copies[] = {
        [&] { TPXBitmap(60, 40, clBlue).CopyToClipboard(true, true, 96, 96); },
        [&] { QGuiApplication::clipboard()->setText("Words"); },
        [&] {
            ASSERT_TRUE(TPXBitmap(60, 40, clBlue).Write(folder.filePath("stamp.png")));
            CopyFilesToClipboard({folder.filePath("stamp.png")});
        },
        [&] {
            // The copied layer stays in the picture near its upper left corner, so the number of
            // layers before the paste is 2 in this case. That is why the loop below counts anew
            // instead of assuming 1.
            view.SetLayersCurrentEx(view.LayersAdd(60, 40, px24RGB, 40, 40), true, true, true);
            view.Proc().CopyToClipboard(pxcpLayer);
        }};
    for (const auto& copy : copies) {
        SCOPED_TRACE(&copy - copies);
        // The first sight is the whole picture, the second a corner at the lower right that begins
        // at 2600, far from where a copied layer was.
        for (const TRect sight : {TRect{0, 0, 3000, 2000}, TRect{2600, 1700, 3000, 2000}}) {
            // Going to another file and back opens the picture afresh, without the layers and undo
            // steps of the round before.
            window.GoTo(folder.filePath("2.png"));
            window.GoTo(folder.filePath("1.png"));
            Rest();
            view.SetVisibleBitmapRect(sight);
            copy();
            std::vector<TRect> places;
            for (int round = 0; round < 2; ++round) {
                const int before = view.LayersCount();
                TPixolanViewPasteFromClipboard paste;
                paste.SetPixolanView(&view);
                paste.Execute();
                // Pasted words may still be open for writing. Ending that first settles the layer
                // before it is counted, measured and taken back.
                view.FinishEditing();
                ASSERT_EQ(view.LayersCount(), before + 1);
                places.push_back(view.GetLayer(before).LayerRect());
                // A rectangle that equals its intersection with the visible part lies completely
                // inside it.
                EXPECT_EQ(Intersection(places.back(), view.VisibleBitmapRect()), places.back());
                // With the whole picture in sight, the layer has to lie in its left part. With the
                // corner in sight, it can't, since everything visible begins far beyond 1000.
                EXPECT_EQ(places.back().Left < 1000, sight.Left == 0) << "it keeps its place";
                view.Proc().Undo();
                EXPECT_EQ(view.LayersCount(), before);
                // Redo has to bring the layer back to the place that was chosen for the view, not
                // to the place that came with the clipboard.
                view.Proc().Redo();
                ASSERT_EQ(view.LayersCount(), before + 1);
                EXPECT_EQ(view.GetLayer(before).LayerRect(), places.back());
            }
            // The first layer is still there when the second is pasted, so the second has to be
            // shifted, or it would hide the first.
            EXPECT_NE(places[0], places[1]);
            view.SetModified(false);
        }
    }
}

TEST_F(EditorWindow, TheNextArrowIsLikeTheOneBefore) {
    // Selecting the picture first matters, because the drag begins where the previous line lies
    // and would otherwise take hold of that one. The result is the line just drawn, which is
    // current after the drag.
    const auto draw = [&]() -> TPXLineLayer& {
        view.SetLayersCurrentEx(0, true, true, true);
        view.SetMouseInteractLayers({mlClickCreateLineLayers});
        hand.Drag({{300, 200}, {500, 300}});
        Rest();
        return static_cast<TPXLineLayer&>(*view.CurrentLayer());
    };
    draw().SetStartShape(pxesArrow);
    Rest();
    EXPECT_EQ(draw().StartShape(), pxesArrow);

    // This line may have come from a file. The user has only looked at it.
    const int other = view.LayersAddEx({.Kind = pxlkLine, .Width = 200, .Height = 200, .SelLayer = true});
    // The colour changes without any act of drawing by the user. The next line has to stay red as
    // the ones before, so being selected is not enough to make a line the model.
    view.GetLayer(other).SetBorderColor(clBlue);
    Rest();
    EXPECT_EQ(draw().BorderColor(), clRed);

    // A width of zero is the one value here that must not be carried over to the next line.
    draw().SetBorderWidth(0);
    Rest();
    EXPECT_GT(draw().BorderWidth(), 0) << "nobody would see it";

    TPXLineLayer& thick = draw();
    // The undo step has to be stored before the width changes, because it keeps the state to go
    // back to.
    view.Proc().SaveUndo("Thicker", pxuLayer);
    thick.SetBorderWidth(40);
    Rest();
    EXPECT_EQ(draw().BorderWidth(), 40);
    // Two steps are needed: the first takes away the line that was drawn last, the second takes
    // back the width of 40. After that the model has to be thinner too.
    view.Proc().Undo();
    Rest();
    view.Proc().Undo();
    Rest();
    EXPECT_LT(draw().BorderWidth(), 40) << "the user has taken it back";

    // When the file is opened again, it contains the same lines without the discarded changes.
    const QString drawing = folder.filePath("drawing.qzn");
    view.IO().SaveToFile(drawing, 0);
    // Clearing the mark of modification lets the file be opened again without a question, which
    // throws away what was changed since. Layer 1 is then selected, as by a user who looks at it.
    const auto open = [&]() -> TPXLayer& {
        view.SetModified(false);
        EXPECT_TRUE(window.Open(drawing));
        view.SetLayersCurrentEx(1, true, true, true);
        Rest();
        return *view.CurrentLayer();
    };
    open().SetBorderColor(clGreen);
    Rest();
    // The file still holds the old colour, so the line loses its green by this. That is no undo by
    // the user, so the next line has to be green all the same.
    open();
    EXPECT_EQ(draw().BorderColor(), clGreen);
}

TEST_F(EditorWindow, AShapeKeepsItsSizeWhenItIsTurned) {
    for (const TPXShape kind :
         {pxsRectangle, pxsEllipse, pxsStar5, pxsArrowRight, pxsTriangle, pxsShootingArrowNW}) {
        for (const int line : {1, 12}) {
            SCOPED_TRACE(testing::Message() << "shape " << int(kind) << ", line " << line);
            auto& shape = dynamic_cast<TPXShapeLayer&>(view.GetLayer(view.LayersAdd(pxlkShape)));
            shape.SetShape(kind);
            shape.SetBorderWidth(line);
            shape.SetBounds(1000, 800, 400, 100);
            // The length of the outline doesn't change when a figure is turned, while its box
            // does: 400 by 100 needs a box of about 354 by 354 at 45 degrees. So the length tells
            // whether the figure itself has shrunk or grown.
            const auto length = [&] {
                const TPXDPointArray points = shape.Outline().Points;
                double sum = 0;
                for (size_t i = 1; i < points.size(); ++i)
                    sum += std::hypot(points[i].X - points[i - 1].X, points[i].Y - points[i - 1].Y);
                return sum;
            };
            const double before = length();
            // Changing the angle and telling the view about it belong together. The length is
            // measured after the notification, when the layer has been fitted to the new angle.
            const auto turn = [&](double degrees) {
                shape.RotateByDelta(false, degrees);
                view.DoLayerNotify(shape.LayerIndex(), pxlRotating);
            };
            // The steps add up to 1, 30, 45, 90, 190, 240 and 300 degrees, so small turns, quarter
            // turns and slanted positions are all met, and errors would pile up.
            for (const double degrees : {1, 29, 15, 45, 100, 50, 60}) {
                turn(degrees);
                EXPECT_NEAR(length(), before, before / 50) << shape.Rotate();
            }
            // A copy keeps the same size when it is turned further.
            TPXLayer& copy = view.GetLayer(view.LayersInsert(view.LayersCount(), shape));
            copy.SetBorderWidth(line);
            view.DoLayerNotify(copy.LayerIndex(), pxlCreated);
            // The original stands at 300 degrees when it is copied. Another 60 make a full circle,
            // so the copy must be about 400 by 100 again, with more tolerance than the original
            // gets below.
            copy.RotateByDelta(false, 60);
            view.DoLayerNotify(copy.LayerIndex(), pxlRotating);
            EXPECT_NEAR(copy.Width(), 400, 20);
            EXPECT_NEAR(copy.Height(), 100, 10);
            EXPECT_FALSE(copy.AspectRatioLocked());
            // The copy goes before the original is turned on, and the original becomes current
            // again, as inserting and removing layers may have changed that.
            view.LayersRemove(copy.LayerIndex());
            view.SetLayersCurrentEx(shape.LayerIndex(), true, true, true);

            // 300 and 60 degrees close the circle, and the rectangle has to match exactly: a long
            // row of turns may leave no drift behind.
            turn(60);
            EXPECT_EQ(shape.LayerRect(), Bounds(1000, 800, 400, 100));
            EXPECT_FALSE(shape.AspectRatioLocked());

            // The shape also keeps its size if the whole picture was turned meanwhile.
            view.SetLayersCurrent(0);
            view.Proc().Rotate(90);
            view.SetLayersCurrentEx(shape.LayerIndex(), true, true, true);
            for (const double degrees : {30, 60, 90}) {
                turn(degrees);
                EXPECT_NEAR(length(), before, before / 50) << shape.Rotate();
            }
            // 30, 60, 90 and 180 make a full circle after the quarter turn of the picture. What
            // remains is that quarter turn, so the former height of 100 is now the width.
            turn(180);
            EXPECT_EQ(shape.Width(), 100);
            // The picture is turned back so that the next kind of shape begins in a picture of
            // 3000 by 2000 again.
            view.SetLayersCurrent(0);
            view.Proc().Rotate(-90);
        }
    }
}

TEST_F(EditorWindow, AShapeThatWasTurnedWithThePictureIsResizedAsTheHandWants) {
    TPXLayer& shape = view.GetLayer(view.LayersAdd(pxlkShape));
    shape.SetBounds(1000, 800, 400, 100);
    shape.SetRotate(90);
    view.DoLayerNotify(1, pxlRotating);
    // What the layer remembers about its turning is dropped here, so everything below has to work
    // from the visible state of the layer alone.
    shape.SetUserData({}); // like a copy
    view.SetModified(false);
    // Merely moving the mouse over the layer may rebuild what was dropped, but must not count as a
    // change.
    view.DoLayerNotify(1, pxlMouseOver);
    EXPECT_FALSE(view.Modified());

    view.SetLayersCurrentEx(0, true, true, true);
    // The direction is chosen so that the turn of the picture cancels the angle of the shape,
    // whichever sign it has. The rest needs a shape that stands at 0.
    view.Proc().Rotate(shape.Rotate() == 90 ? -90 : 90);
    view.SetLayersCurrentEx(1, true, true, true);
    ASSERT_EQ(shape.Rotate(), 0);
    // A new width is the will of the user. The size from before the turns must not come back and
    // undo it, nor may the height follow while the proportions are free.
    shape.SetWidth(600);
    view.DoLayerNotify(1, pxlResized);
    EXPECT_EQ(shape.Width(), 600);
    EXPECT_EQ(shape.Height(), 100);

    shape.SetAspectRatioLocked(true);
    view.DoLayerNotify(1, pxlEditedProps);
    // The proportions are read after the notification and compared after a quarter turn there and
    // back. Swapping the sides on the way must neither invert them nor open the lock.
    const double proportions = shape.OriginalAspectRatio();
    for (const int degrees : {90, 0}) {
        shape.SetRotate(degrees);
        view.DoLayerNotify(1, pxlRotating);
    }
    EXPECT_TRUE(shape.AspectRatioLocked());
    EXPECT_NEAR(shape.OriginalAspectRatio(), proportions, 0.01);
}

TEST_F(EditorWindow, ACopyLooksLikeTheFigureThatItWasDraggedFrom) {
    TPXLayer& shape = view.GetLayer(view.LayersAdd(pxlkShape));
    shape.SetBounds(1000, 800, 400, 300);
    shape.SetFillColor(clNavy);
    shape.SetBorderWidth(1);
    TPixolanViewMouseEditLayers edit;
    edit.BindTo(&view);
    ASSERT_TRUE(edit.Execute());
    // The middle of the shape is (1000 + 400 / 2, 800 + 300 / 2) = (1200, 950) in the picture, and
    // the mouse needs it in window coordinates.
    const TPoint middle{view.XBmp2Scr(1200), view.YBmp2Scr(950)};
    THand hand(view);
    hand.held = Qt::ControlModifier;
    hand.Drag({middle, {middle.X + 90, middle.Y}});
    // The picture, the original and the copy make 3. The fill and the thin border were set by
    // hand, so the copy can't have them from being newly made.
    ASSERT_EQ(view.LayersCount(), 3);
    EXPECT_EQ(view.GetLayer(2).FillColor(), clNavy);
    EXPECT_EQ(view.GetLayer(2).BorderWidth(), 1);
}

TEST_F(EditorWindow, AFrameThatIsDraggedOverThePictureSelectsFiguresAndWholeGroups) {
    for (const int x : {300, 900, 1500})
        view.LayersAdd(pxlkShape, x, 300, 200, 200);
    // Layers 1 and 3 form a group around layer 2, which stays on its own between them.
    view.SetLayersSelectedList({1, 3});
    view.LayersGroup(true);
    view.SetMouseInteractGeneral({});
    view.SetMouseInteractLayers({mlMoveLayers, mlResizeLayers, mlRotateLayers});
    Rest();
    // The frame ends at height 400, in the middle of figures that reach from 300 to 500. Touching
    // a figure therefore has to be enough to select it.
    const auto frame = [&](int left, int right) {
        hand.Drag({{view.XBmp2Scr(left), view.YBmp2Scr(100)}, {view.XBmp2Scr(right), view.YBmp2Scr(400)}});
        return view.LayersSelectedList();
    };
    EXPECT_EQ(frame(700, 1000), (TPXArrayOfInteger{2}));
    // This frame meets the first figure alone. The third is selected because it belongs to the
    // same group, although it lies far outside.
    EXPECT_EQ(frame(100, 400), (TPXArrayOfInteger{1, 3}));
    EXPECT_EQ(frame(2000, 2500), TPXArrayOfInteger{});
    // The frame may begin on a figure that can't be moved.
    view.GetLayer(2).SetFillColor(clBlue);
    // A movable figure would be dragged away by a press inside it. A locked one lets the frame
    // begin there, and the frame then takes the locked figure, the third and, by the group, the
    // first.
    view.GetLayer(2).SetLocked(true);
    hand.Drag({{view.XBmp2Scr(1000), view.YBmp2Scr(350)}, {view.XBmp2Scr(1600), view.YBmp2Scr(450)}});
    EXPECT_EQ(view.LayersSelectedList(), (TPXArrayOfInteger{1, 2, 3}));
}

TEST_F(EditorWindow, WhoPicksFiguresOneByOneDoesNotMeanThePictureBelowThem) {
    for (const int x : {300, 900, 1500})
        view.LayersAdd(pxlkShape, x, 300, 200, 200);
    // The clicks below go to the middle of the figures, so these are filled to be hit there and
    // not only at their border.
    for (int i = 1; i < 4; ++i)
        view.GetLayer(i).SetFillColor(clBlue);
    view.SetLayersCurrentEx(0, true, true, true);
    view.SetMouseInteractGeneral({});
    view.SetMouseInteractLayers({mlMoveLayers, mlResizeLayers, mlRotateLayers});
    Rest();
    hand.held = Qt::ShiftModifier;
    for (const int x : {400, 1000, 2500}) // the last click misses
        hand.Click({view.XBmp2Scr(x), view.YBmp2Scr(400)});
    // The picture was current at first, but must not join the selection, and the click beside the
    // figures must not empty it. Otherwise Delete would act on something else.
    EXPECT_EQ(view.LayersSelectedList(), (TPXArrayOfInteger{1, 2}));
    hand.held = {};
    hand.Key(Qt::Key_Delete);
    // Two of three figures are gone, which leaves the picture and the third figure. That one has
    // moved up to index 1, as the clicks below expect.
    EXPECT_EQ(view.LayersCount(), 2);

    for (const char* when : {"at first", "after Escape, which ends the selection before the tool"}) {
        hand.Click({view.XBmp2Scr(1600), view.YBmp2Scr(400)});
        EXPECT_EQ(view.LayersCurrent(), 1) << when;
        hand.Key(Qt::Key_Escape);
        EXPECT_EQ(view.LayersCurrent(), 0);
    }
}

TEST_F(EditorWindow, AllFiguresAreChosenByAKeyAndMovedAndRemovedTogether) {
    for (const int x : {300, 900})
        view.GetLayer(view.LayersAdd(pxlkShape, x, 300, 200, 200)).SetFillColor(clBlue);
    hand.Key(Qt::Key_Escape); // makes the picture current, without a tool
    ASSERT_EQ(view.LayersCurrent(), 0);
    const auto selectAll = [&] {
        hand.held = Qt::ControlModifier;
        hand.Key(Qt::Key_A);
        hand.held = {};
    };
    // The same key means different things: with the tool for pixels it has to select the area of
    // the picture, and without a tool the figures.
    view.SetMouseInteractGeneral({miSelect}); // selects pixels, not layers
    selectAll();
    EXPECT_TRUE(view.Selected());
    EXPECT_EQ(RectangleToRect(view.SelectedRect()), view.GetLayer(0).LayerRect());
    // Both have to be ended, or the next Ctrl+A would select pixels again.
    for (int i = 0; i < 2; ++i) // ends the selection, then the tool
        hand.Key(Qt::Key_Escape);
    selectAll();
    EXPECT_EQ(view.LayersSelectedList(), (TPXArrayOfInteger{1, 2}));
    // The mouse takes hold of the second figure and moves it down by 500, from 300 to about 800.
    // The first has to come along, so both must be below 600.
    hand.Drag({{view.XBmp2Scr(1000), view.YBmp2Scr(400)}, {view.XBmp2Scr(1000), view.YBmp2Scr(900)}});
    for (const int figure : {1, 2})
        EXPECT_GT(view.GetLayer(figure).PosY(), 600);
    hand.Key(Qt::Key_Delete);
    EXPECT_EQ(view.LayersCount(), 1);
}

TEST_F(EditorWindow, FiguresAndTextsOfAGroupStayWhereTheyAreInIt) {
    TPXBitmap patch(100, 100, clBlue);
    view.LayersAdd(patch, 1000, 800);
    auto& triangle = static_cast<TPXShapeLayer&>(view.GetLayer(view.LayersAdd(pxlkShape)));
    triangle.SetShape(pxsTriangle);
    triangle.SetBounds(1400, 600, 400, 200);
    auto& text = static_cast<TPXTextLayer&>(view.GetLayer(view.LayersAdd(pxlkText)));
    text.SetText("i");
    text.SetBounds(1000, 1200, 800, 200);
    view.SetLayersSelectedList({1, 2, 3});
    view.LayersGroup(true);
    // Points are told from the middle of the patch, half of 100 from its corner. Between two
    // members of a group, a turn just rotates this offset, wherever the centre of the turn lies.
    const auto fromPatch = [&](TDPoint point) {
        const TPXLayer& first = view.GetLayer(1);
        return TDPoint(point.X - first.PosXD() - 50, point.Y - first.PosYD() - 50);
    };
    // These are the places before the turn. Both later checks are derived from them, so they have
    // to be taken before anything moves.
    const TDPoint corner = fromPatch(triangle.Outline().Points[0]), word = fromPatch(MiddleOfCaption(text));
    view.LayersRotateAll(45, true, false);
    view.DoLayerNotify(1, pxlRotated);
    const auto expectTurned = [](TDPoint now, TDPoint before, double tolerance) {
        // The offsets already start at the middle of the patch, so the expected place is a
        // rotation around the origin.
        const TDPoint turned = RotateDPointXY(before, {}, 45);
        EXPECT_NEAR(now.X, turned.X, tolerance);
        EXPECT_NEAR(now.Y, turned.Y, tolerance);
    };
    expectTurned(fromPatch(triangle.Outline().Points[0]), corner, 3);
    // The turned text is measured by its box, whose middle has to lie where the middle of the
    // caption has been carried.
    expectTurned(fromPatch(MiddleOfBox(text)), word, 1);

    view.LayersRotateAll(-45, true, false);
    view.DoLayerNotify(1, pxlRotated);
    const auto expectBack = [&] {
        // The patch is back at (1000, 800), so its middle is (1050, 850), and the caption has to
        // have its first offset from there.
        EXPECT_NEAR(MiddleOfCaption(text).X, 1050 + word.X, 2);
        EXPECT_NEAR(MiddleOfCaption(text).Y, 850 + word.Y, 2);
    };
    expectBack();
    // Turning the text alone, there and back, must not leave it at another place in the group.
    for (const int degrees : {45, 0}) { // turned alone, in its properties
        text.SetRotate(degrees);
        view.DoLayerNotify(3, pxlRotating);
    }
    expectBack();
}

TEST_F(EditorWindow, AShapeTurnsOnFromWhereItsPictureHasBroughtIt) {
    TPXLayer& shape = view.GetLayer(view.LayersAdd(pxlkShape));
    shape.SetBounds(1000, 800, 400, 100);
    TPXLayerRotateLeft left;
    TPXLayerRotateRight right;
    TPixolanViewRotateRight turnPicture;
    // Two turns of the picture make a half turn, which by itself doesn't swap width and height,
    // and the last left and right cancel each other. The swapped sides have to come from the first
    // two turns of the shape, continued correctly through those of the picture.
    for (TPXAction* turn :
         std::initializer_list<TPXAction*>{&left, &left, &turnPicture, &turnPicture, &left, &right}) {
        turn->BindTo(&view);
        ASSERT_TRUE(turn->Execute());
        view.SetLayersCurrentEx(1, true, true, true); // turning the picture has deselected the shape
    }
    EXPECT_NEAR(shape.Width(), 100, 1);
    EXPECT_NEAR(shape.Height(), 400, 1);
}

TEST_F(EditorWindow, ALineThatHasJustBeenDrawnCanBeTurned) {
    TPixolanViewMouseClickCreateLineLayers draw;
    draw.AllowEditing = true;
    draw.BindTo(&view);
    ASSERT_TRUE(draw.Execute());
    const int line = view.LayersAddEx({.Kind = pxlkLine, .Width = 200, .Height = 200, .SelLayer = true});
    TPixolanViewMouseEditLayers edit;
    edit.BindTo(&view);
    ASSERT_TRUE(edit.Execute());
    // The modes are compared as a whole: the mode for drawing has to be gone, and turning has to
    // be among those that replace it.
    EXPECT_EQ(view.MouseInteractLayers(),
              (TPXMouseInteractLayers{mlMoveLayers, mlResizeLayers, mlRotateLayers}));
    EXPECT_EQ(view.LayersCurrent(), line);
}

TEST_F(EditorWindow, NoDraftIsSavedWhileTheMouseTurnsThePicture) {
    view.SetMouseInteractGeneral({miRotateTool});
    hand.Press({100, 600});
    hand.Move({140, 600});
    // The turning changes the picture some time after the mouse has moved, so the save has to wait
    // until there is a change that it can meet.
    ASSERT_TRUE(WaitUntil([&] { return view.Modified(); }));
    TPixolanViewLayersSave save;
    save.SetPixolanView(&view);
    EXPECT_TRUE(save.Execute());
    ASSERT_TRUE(WaitUntil([&] { return !view.Modified(); }));
    // The button is released where the mouse already was. The picture was saved during the drag,
    // so the end of the drag must not change it once more.
    hand.Release({140, 600});
    EXPECT_FALSE(view.Modified()) << "it has become another one";
}

static void ChooseSetScale(TEditorWindow& window) {
    for (const QAction* title : window.menuBar()->actions()) {
        // Menus may fill themselves or update their commands just before they are shown, so the
        // signal is sent before the commands are searched.
        emit title->menu()->aboutToShow();
        for (QAction* item : title->menu()->actions())
            if (item->text().remove('&').startsWith("Set Scale"))
                return item->trigger();
    }
    FAIL() << "no such command";
}

// A picture of a microscope tells no resolution, but shows a scale bar.
TEST_F(EditorWindow, TheLengthOfAMeasuredLineGivesTheScale) {
    // The unit is a global setting that would reach other tests. It is read when the guard is made
    // and written back on every way out, also when an ASSERT ends the test early.
    const QScopeGuard restore(
        [unit = PXGlobalSettings().DefaultMeasureUnit()] { PXGlobalSettings().SetDefaultMeasureUnit(unit); });
    Put("3.png", clBlue);
    TIOParams untold;
    untold.UpdateDpi(dpiResetToDefault);
    // This picture differs in size from the others and is stored without a resolution of its own,
    // so it can't count as one of the same camera.
    ASSERT_TRUE(TPXBitmap(500, 400, clRed).Write(folder.filePath("other.png"), &untold));
    const auto told = [&] {
        Rest();
        return window.statusBar()->findChild<QLabel*>()->text().toStdString();
    };
    const auto measure = [&] { // 400 pixels of the window
        hand.Drag({{100, 100}, {500, 100}});
        return told();
    };
    ASSERT_TRUE(SavePicture(view, folder.filePath("copy.png"), false));
    ChooseSetScale(window);
    Rest();
    ASSERT_TRUE(view.MouseInteractGeneral().Has(miMeasureLength));
    {
        const hand::TInDialog<QDialog> user([](QDialog& form) {
            form.findChild<QDoubleSpinBox*>()->setValue(50);
            auto* units = form.findChild<QComboBox*>();
            // The unit is found by its value and not by its text or place in the list, so neither
            // translation nor order matters.
            units->setCurrentIndex(units->findData(int(pxuMicrons)));
            form.accept();
        });
        EXPECT_TRUE(QString::fromStdString(measure()).endsWith("Pixels = 50 Microns"));
        EXPECT_EQ(user.Count, 1);
        const QTemporaryDir elsewhere;
        ASSERT_TRUE(SavePicture(view, elsewhere.filePath("copy.png"), false));
        // A line has been measured by now, so the command can ask at once, without another drag.
        // Saving the picture elsewhere must not have taken the line away.
        ChooseSetScale(window);
        EXPECT_EQ(user.Count, 2);
    }
    EXPECT_EQ(measure(), "50 Microns");
    // Half as many pixels have to show the same length, so one pixel now stands for twice as much.
    // After fitting, 400 pixels of the window cover the same part of the picture and must again
    // tell 50.
    view.Proc().Resample(1500, 1000, rfNone);
    Rest();
    view.Fit(false);
    EXPECT_EQ(measure(), "50 Microns");
    view.Proc().Undo();
    view.SetModified(false);

    // The next picture of the same camera has the same scale, and any other has none.
    EXPECT_TRUE(window.Open(folder.filePath("3.png")));
    // The scale was not set in this picture, so the text names the file that it was taken from.
    EXPECT_EQ(measure(), "50 Microns (scale of copy.png)");
    EXPECT_TRUE(window.Open(folder.filePath("other.png")));
    EXPECT_EQ(told().find("Microns"), std::string::npos) << "that was measured in the picture before";
    EXPECT_TRUE(QString::fromStdString(measure()).endsWith("Pixels"));

    EXPECT_TRUE(window.Open(folder.filePath("copy.png")));
    EXPECT_EQ(measure(), "50 Microns");
    window.ShowNothing();
    // The size is the same as that of the measured pictures, but the picture comes from no file.
    // Size alone must not lend it a scale.
    QImage copied(3000, 2000, QImage::Format_RGB32);
    copied.fill(Qt::red);
    QGuiApplication::clipboard()->setImage(copied);
    TPixolanViewPasteFromClipboard paste;
    paste.SetPixolanView(&view);
    ASSERT_TRUE(paste.Execute());
    Rest();
    view.SetMouseInteractGeneral({miMeasureLength});
    EXPECT_TRUE(QString::fromStdString(measure()).endsWith("Pixels"));
    view.SetModified(false);
    EXPECT_TRUE(window.Open(folder.filePath("other.png")));

    // A figure is copied with its decimals, and an angle doesn't depend on where it was begun.
    auto& figure = *window.statusBar()->findChild<QLabel*>();
    hand.Drag({{100, 100}, {200, 170}});
    hand::Mouse(figure, QEvent::MouseButtonDblClick, {8, figure.height() / 2});
    // The drag goes 100 to the right and 70 down: the root of 10000 + 4900 is 122.07. A double
    // click usually ends a word at the point, so the decimals need this check.
    EXPECT_EQ(figure.selectedText(), "122.07");
    // The corner of the angle is at (200, 200), one arm is level and the other goes down by 100 on
    // 100, which makes 45 degrees. Begun from the other arm, it must not become 315.
    for (const auto& [from, to] : {std::pair(TPoint{300, 200}, TPoint{300, 300}), {{300, 300}, {300, 200}}}) {
        const auto draw = [&, from = from, to = to] {
            for (const TPoint point : {from, {200, 200}, to}) {
                // The mouse comes from five pixels aside, so that it really moves to the point
                // before it is pressed there.
                hand.Move({point.X + 5, point.Y});
                hand.Move(point);
                hand.Press(point);
                hand.Release(point);
            }
        };
        view.SetMouseInteractGeneral({miMeasureAngle});
        draw();
        EXPECT_EQ(figure.text(), "Angle: 45.0°");
        view.SetMouseInteractLayers({mlClickCreateAngleLayers});
        draw();
        EXPECT_NEAR(dynamic_cast<TPXAngleLayer&>(view.GetLayer(view.LayersCount() - 1)).SweepAngle(), 45,
                    0.1);
        // Without this, the clicks of the second round could meet the angle that was drawn in the
        // first.
        view.LayersClear(false);
    }
}

// Otherwise, the labels on a map would tell pixels the next day, or the lengths of another map.
TEST_F(EditorWindow, ALayersFileKeepsItsScale) {
    const QScopeGuard restore(
        [unit = PXGlobalSettings().DefaultMeasureUnit()] { PXGlobalSettings().SetDefaultMeasureUnit(unit); });
    const QString map = folder.filePath("map.qzn");
    // The ruler is 1000 pixels of the picture long, so a scale of 2 means 2 km for 1000 pixels. It
    // is made current because the command for the scale takes its line from there.
    const auto addRuler = [&] {
        const int index = view.LayersAdd(pxlkLine);
        auto& ruler = dynamic_cast<TPXLineLayer&>(view.GetLayer(index));
        ruler.SetPoints(100, 100, 1100, 100, pxpbBitmap);
        ruler.SetIsRuler(true);
        ruler.SetRulerUnits(pxuKM);
        view.SetLayersCurrentEx(index, true, true, true);
    };
    const auto setScale = [&](double length) {
        const hand::TInDialog<QDialog> user([&](QDialog& form) {
            form.findChild<QDoubleSpinBox*>()->setValue(length);
            auto* units = form.findChild<QComboBox*>();
            units->setCurrentIndex(units->findData(int(pxuKM)));
            form.accept();
        });
        // A ruler is selected, so the dialog has to come at once and exactly once, without a line
        // being drawn first.
        ChooseSetScale(window);
        EXPECT_EQ(user.Count, 1);
    };
    const auto open = [&](const QString& name) {
        view.SetModified(false);
        EXPECT_TRUE(window.Open(name));
        Rest();
    };
    const auto save = [&] {
        EXPECT_TRUE(SavePicture(view, map, false));
        // The file may be finished later than the call returns, so nothing else is opened before
        // the picture counts as saved.
        EXPECT_TRUE(RestUntil([&] { return !view.Modified(); }));
    };
    const auto label = [&] { return view.GetLayer(1).RulerHint().toStdString(); };

    addRuler();
    setScale(2);
    save();
    open(folder.filePath("2.png"));
    addRuler();
    setScale(5);
    open(map);
    // 5 km were set last, but in another picture. The map has to tell its own 2 km from the file.
    EXPECT_EQ(label(), "2 KM");
    open(folder.filePath("2.png"));
    // The earlier ruler of this picture was discarded unsaved, while its scale was kept. A new
    // ruler is needed to make the scale visible.
    addRuler();
    EXPECT_EQ(label(), "5 KM");

    open(map);
    view.SetLayersCurrentEx(1, true, true, true);
    setScale(3);
    // The scale is stored in the file of layers, so changing it alone already has to count as a
    // change that wants saving.
    EXPECT_TRUE(view.Modified());
    view.SetLayersCurrentEx(0, true, true, true);
    // Half the size leaves the ruler with 500 pixels. The scale has to change with it, or the
    // label would tell 1.5 instead of 3 km.
    view.Proc().Resample(1500, 1000, rfNone);
    Rest();
    save();
    // Another picture is opened in between, so that the label comes from the stored file and not
    // from what the window still holds.
    open(folder.filePath("2.png"));
    open(map);
    EXPECT_EQ(label(), "3 KM");
}
