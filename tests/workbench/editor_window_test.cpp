// The window of the workbench, as a user operates it without a screen: mouse, keys, tools and panels.
#include <algorithm>
#include <set>

#include <QAbstractButton>
#include <QDockWidget>
#include <QMenuBar>
#include <QMessageBox>
#include <QProgressDialog>
#include <QPushButton>
#include <QRegularExpression>
#include <QScopeGuard>
#include <QSlider>
#include <QStatusBar>
#include <QThread>
#include <QToolBar>

#include "actions/menus/layout_table.h"
#include "actions/pxxToolbars.h"
#include "bitmap/shapes/shapes.h"
#include "codecs/failure_reasons.h"
#include "dialogs/hand.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/pxwords.h"
#include "layers/kinds/line_layer.h"
#include "params/io_params.h"
#include "pdf/pdf_viewer.h"
#include "processing/filters/convolution.h"
#include "support/test_data.h"
#include "viewer/brushes/brush_tool.h"
#include "viewer/brushes/clone_tool.h"
#include "viewer/brushes/retouch_tool.h"
#include "viewer/services/picture_files.h"
#include "workbench/open_editor.h"

using namespace pixolan;

// Plays a user's session against a real editor window and then reads the state of the window and
// its view. Most tests share a fixture that supplies the window, its view, a folder of pictures
// and a simulated hand for mouse and keys. The usual path is to set a tool or open a file, send
// input through the hand, let pending work run with Rest() or WaitUntil(), and compare zoom,
// pixels, selection or visible widgets. Order matters, since many steps start from the state that
// the step before has left. The last test builds its own window, because the replaced words must
// be in place before the window is created.
TEST_F(EditorWindow, TheMouseLooksCloselyAtAPhotograph) {
    const TPoint place{view.ClientWidth() / 3, view.ClientHeight() / 3};
    const double fitted = view.Zoom();
    TPoint pointed;
    // The first eight notches only enlarge the photograph. The picture point under the mouse is
    // noted then, and eight more notches may shift it by no more than 8 pixels.
    for (int notch = 0; notch < 16; ++notch) {
        if (notch == 8) // now the photograph is larger than the window
            pointed = PointAt(place);
        TurnWheel(place, 1);
    }
    EXPECT_GT(view.Zoom(), 2 * fitted);
    EXPECT_NEAR(PointAt(place).X, pointed.X, 8);
    EXPECT_NEAR(PointAt(place).Y, pointed.Y, 8);

    // Dragging the picture left and up moves the origin of the view the other way: from (200, 200)
    // to (150, 160) adds 50 to ViewX and 40 to ViewY.
    const TPoint before{view.ViewX(), view.ViewY()};
    hand.Drag({{200, 200}, {150, 160}});
    EXPECT_EQ(view.ViewX(), before.X + 50);
    EXPECT_EQ(view.ViewY(), before.Y + 40);
    // The middle button has to scroll even while a brush is active. The same way back restores the
    // origin, and the check of Modified() at the end shows that the brush has painted nothing.
    view.SetMouseInteractGeneral({miBrushTool});
    hand.Press({150, 160}, Qt::MiddleButton);
    hand.Move({200, 200});
    hand.Release({200, 200}, Qt::MiddleButton);
    EXPECT_EQ(view.ViewX(), before.X);
    EXPECT_EQ(view.ViewY(), before.Y);
    hand.Key(Qt::Key_Escape);
    const double zoomed = view.Zoom();
    TurnWheel(place, -1);
    EXPECT_LT(view.Zoom(), zoomed);
    // Double clicks switch between two zooms. From a zoom in between, the first one goes back to
    // the fitted size, the next to 100 percent, and the third to the fitted size again.
    for (const double expected : {fitted, 100.0, fitted}) {
        hand.DoubleClick(place);
        Rest();
        EXPECT_EQ(view.Zoom(), expected);
    }
    EXPECT_FALSE(view.Modified());
}

// The picture must keep more than a third of a window 600 wide (200 pixels) and more than a
// quarter of one 480 wide (120 pixels). Growing to 1400 in between must give back the exact width
// from the start, so that shrinking leaves no trace.
TEST_F(EditorWindow, APictureKeepsRoomInASmallerWindow) {
    const int before = view.width();
    window.resize(600, 1000);
    Rest();
    EXPECT_GT(view.width(), 600 / 3);
    window.resize(1400, 1000);
    Rest();
    EXPECT_EQ(view.width(), before);
    window.resize(480, 1000);
    Rest();
    EXPECT_GT(view.width(), 480 / 4);
}

TEST_F(EditorWindow, LongWorkShowsItselfAndCanBeCalledOff) {
    for (int figure = 0; figure < 3; ++figure)
        view.LayersAdd(pxsEllipse, TRect{100, 100, 900, 700}, clLime, 1, clBlue);
    view.SetLayersCurrent(0);
    // Adding the ellipses counts as a change, so the mark is cleared here. Otherwise Modified() in
    // run() would say nothing about the command.
    view.SetModified(false);
    bool isFirst = false, callsOff = false;
    int seen = 0;
    // The handler that was installed before is kept in show and still called, because it is the
    // one that displays the progress.
    view.SetOnProgress([&, show = view.OnProgress()](void* worker, int percent) {
        show(worker, percent);
        // Only the first report of each run sleeps. This stretches the work beyond a second, so
        // that there is time for the progress dialog to appear, which run() insists on.
        if (std::exchange(isFirst, false))
            QThread::msleep(1100);
    });
    const auto pressTurn = [&] { // before the progress appears
        // The shortcut event goes straight to the action, past Qt's own dispatch, which would hold
        // the key back while a modal dialog is open. The command itself has to refuse.
        for (QAction* command : window.findChildren<QAction*>())
            if (QShortcutEvent key(QKeySequence("Ctrl+L"), 0); command->shortcut() == key.key())
                QCoreApplication::sendEvent(command, &key);
    };
    QTimer user;
    // An interval of 0 lets this run whenever events are processed, also inside the work of a
    // command. That is the only chance to act as the user while Execute() has not returned.
    QObject::connect(&user, &QTimer::timeout, [&] {
        // An unexpected message would wait for an answer forever, so it is recorded as a failure
        // and dismissed.
        if (auto* error = qobject_cast<QMessageBox*>(QApplication::activeModalWidget())) {
            ADD_FAILURE() << error->text().toStdString();
            error->reject();
        }
        // The dialog is handled once per run: seen becomes 1 at the first sight and later ticks
        // return early. run() sets it back to 0.
        auto* progress = qobject_cast<QProgressDialog*>(QApplication::activeModalWidget());
        if (!progress || ++seen > 1)
            return;
        EXPECT_FALSE(window.close());
        EXPECT_FALSE(window.Open(folder.filePath("2.png"))) << "as a dropped file does";
        pressTurn();
        if (callsOff)
            progress->cancel();
    });
    user.start(0);
    const TPXBitmap before(*view.PXBitmap());
    // Execute() reports success even if the work is called off. What differs is the result: a
    // cancelled command leaves the bitmap, the modified mark and the undo list as they were, a
    // finished one changes all three.
    const auto run = [&](TBasePixolanViewAction&& command) {
        isFirst = true;
        seen = 0;
        command.SetPixolanView(&view);
        EXPECT_TRUE(command.Execute());
        EXPECT_GT(seen, 0);
        Rest();
        EXPECT_FALSE(QApplication::activeModalWidget());
        EXPECT_EQ(view.Modified(), !callsOff);
        EXPECT_EQ(view.PXBitmap()->Equals(before), callsOff);
        EXPECT_EQ(view.Proc().CanUndo(), !callsOff);
    };
    // Three cancelled commands follow each other without any cleaning up, since each must leave
    // the state that the next one starts from. The finished one comes last because it changes the
    // picture.
    callsOff = true;
    run(TPixolanViewLayersMergeAll());
    view.LayersSelectAll(true);
    run(TPixolanViewLayersMerge());
    // The picture itself and the three ellipses: the cancelled merges have removed none of them.
    EXPECT_EQ(view.LayersCount(), 4);
    run(TPixolanViewNegative());
    callsOff = false;
    run(TPixolanViewNegative());

    int saves = 0;
    // The former handler is called first, then the key is pressed in the middle of saving, just
    // before the file is written.
    view.OnIONotify = [&, told = view.OnIONotify](TPixolanIO& io, TPXIOWorkType event) {
        told(io, event);
        if (event == pxftBeforeSave && ++saves)
            pressTurn();
    };
    EXPECT_TRUE(SavePicture(view, folder.filePath("3.png")));
    EXPECT_GT(saves, 0);
    // A turn would swap the sides, so a picture that is still wider than high shows that the key
    // had no effect during the save.
    EXPECT_GT(view.PXBitmap()->Width(), view.PXBitmap()->Height());
}

TEST_F(EditorWindow, TheUsualKeySavesPicturesAndDocumentsUnderAnotherName) {
    QFile::copy(TestData("pdf/sample.pdf"), folder.filePath("book.pdf"));
    for (const char* name : {"2.png", "book.pdf"}) {
        window.GoTo(folder.filePath(name));
        // The dialog needs no treatment here, so the function is empty. Only the number of dialogs
        // counts, and it must be exactly one for each file.
        const hand::TInDialog<QDialog> question([](QDialog&) {});
        // The list is fetched again for each file, because the commands of the window change
        // between pictures and documents.
        const QList<QAction*> commands = window.actions();
        (*std::ranges::find(commands, QKeySequence("Ctrl+Shift+S"), &QAction::shortcut))->trigger();
        EXPECT_EQ(question.Count, 1) << name;
    }
    view.PdfViewer().SetEnabled(false);
}

TEST_F(EditorWindow, AnOpenMenuKeepsItsLettersAndKeys) {
    for (const QString& file : {folder.filePath("1.png"), TestData("gif/two_frames.gif")}) {
        window.GoTo(file);
        Rest();
        for (const QAction* title : window.menuBar()->actions()) {
            // Menus adapt their entries on this signal. Emitting it has the effect of opening the
            // menu without showing anything on a screen.
            emit title->menu()->aboutToShow();
            const auto texts = [&] {
                QStringList all;
                for (const QAction* item : title->menu()->actions())
                    all += item->text();
                return all;
            };
            const QStringList before = texts();
            // The update of all commands must not rewrite the entries of a menu that is already
            // open. The texts compared include the marked letters and any keys written after a
            // tab.
            TPXAction::UpdateAll();
            EXPECT_EQ(texts(), before) << file.toStdString();
        }
    }
}

// A user with only the mouse can't press Enter.
TEST_F(EditorWindow, APictureIsCroppedWithTheMouseAlone) {
    for (const bool byButton : {false, true}) {
        const int width = view.PXBitmap()->Width();
        view.SetMouseInteractGeneral({miCropTool});
        TPixolanViewCrop button;
        button.SetPixolanView(&view);
        // Nothing is marked yet, so the button has nothing to crop and must say so.
        EXPECT_FALSE(button.Execute());
        const TPoint middle{view.ClientWidth() / 2, view.ClientHeight() / 2};
        hand.Drag({{middle.X - 100, middle.Y - 80}, {middle.X + 100, middle.Y + 80}});
        Rest();
        // The labels are read before the crop, while the marked area still exists. Their text is
        // compared afterwards with the size that the picture really got.
        QStringList told;
        for (const QLabel* label : window.statusBar()->findChildren<QLabel*>())
            told += label->text();
        if (byButton)
            EXPECT_TRUE(button.Execute());
        else
            hand.DoubleClick(middle);
        EXPECT_LT(view.PXBitmap()->Width(), width / 2);
        EXPECT_TRUE(told.join('|').contains(
            QString("%1 x %2 selected").arg(view.PXBitmap()->Width()).arg(view.PXBitmap()->Height())));
        Rest();
        // A finished crop hands the mouse back to scrolling. The second pass therefore chooses the
        // tool again, and measures the width of the picture that is already cropped.
        EXPECT_TRUE(view.MouseInteractGeneral().Has(miScroll));
    }
}

TEST_F(EditorWindow, EnterClosesAPolygonAndEscapeGivesItUp) {
    view.SetMouseInteractGeneral({miSelectPolygon});
    // Escape comes first: a selection completed by Enter could otherwise still be there when the
    // check after Escape expects none. The tool is set only once, before the loop, because it has
    // to survive both keys.
    for (const Qt::Key key : {Qt::Key_Escape, Qt::Key_Return}) {
        for (const TPoint corner : {TPoint{200, 200}, {300, 200}, {300, 300}})
            hand.Click(corner);
        hand.Key(key);
        EXPECT_EQ(view.Selected(), key == Qt::Key_Return);
        EXPECT_EQ(view.InteractionState(), pxisNone);
        EXPECT_TRUE(view.MouseInteractGeneral().Has(miSelectPolygon)) << "for the next one";
    }
}

TEST_F(EditorWindow, BrushesAreAsLargeAsThePictureNeedsThem) {
    TPXCursorToolInteraction* const brushes[] = {&view.BrushTool(), &view.CloneTool(), &view.RetouchTool()};
    // Brush sizes count in pixels of the picture, but a user sees them zoomed. At a zoom of 10
    // percent, a brush needs a size of 80 to appear 8 pixels wide.
    const auto isFitted = [&](const auto* brush) { return brush->BrushSize() * view.Zoom() / 100 >= 8; };
    EXPECT_TRUE(WaitUntil([&] {
        Rest(); // the window may not have been painted yet
        return std::ranges::all_of(brushes, isFitted);
    }));
    view.BrushTool().SetBrushSize(20);
    // The new picture is small, so the sizes are fitted again. The size set by hand stays at 20,
    // while the clone brush, which nobody has touched, must get smaller than that.
    view.Assign(TPXBitmap(300, 200, clWhite));
    Rest();
    EXPECT_EQ(view.BrushTool().BrushSize(), 20) << "as the user has chosen it";
    EXPECT_LT(view.CloneTool().BrushSize(), 20);
}

TEST_F(EditorWindow, ALargeBrushHidesAFaceInALargePhotograph) {
    constexpr int Eye = 40;
    TPXBitmap face(3000, 2000, clWhite);
    // A chessboard of black and white squares: the row at y = 0 starts with black at x = 0, the
    // row at y = 40 at x = 40, and the row at y = 80 at 0 again.
    for (int y = 0; y < face.Height(); y += Eye)
        for (int x = y % (2 * Eye); x < face.Width(); x += 2 * Eye)
            face.FillRect(x, y, x + Eye - 1, y + Eye - 1, clBlack);
    for (const TPXRetouchMode mode : {pxrmBlur, pxrmPixelize}) {
        // Each mode starts from the untouched board, so that the second one can't profit from the
        // first.
        view.Assign(face);
        Rest();
        view.RetouchTool().SetRetouchMode(mode);
        view.RetouchTool().SetBrushSize(400);
        view.SetMouseInteractGeneral({miRetouchTool});
        // The hand clicks in coordinates of the window, so the middle of the bitmap has to be
        // converted.
        hand.Click({view.XBmp2Scr(1500), view.YBmp2Scr(1000)});
        int darkest = 255, lightest = 0;
        // Row 1020 runs through the middle of the squares that start at y = 1000. From 1450 to
        // 1549 it crosses a black one (1480 to 1519) between two white ones, so the difference is
        // 255 before the brush and must be below 100 after it.
        for (int x = 1450; x < 1550; ++x) {
            const int shade = view.PXBitmap()->Pixels(x, 1020).g;
            darkest = std::min(darkest, shade);
            lightest = std::max(lightest, shade);
        }
        EXPECT_LT(lightest - darkest, 100) << int(mode);
    }
}

TEST_F(EditorWindow, RedEyesAreDarkenedWithoutAnythingElseThatIsRed) {
    // The command is looked up as the last entry of the fourth menu. The signal is sent each time,
    // so that the entry is brought up to date with the current selection.
    const auto command = [&] {
        QMenu& image = *window.menuBar()->actions().value(3)->menu();
        emit image.aboutToShow();
        return image.actions().back();
    };
    // Without a selection there is no place to search for eyes, so the command is disabled.
    EXPECT_FALSE(command()->isEnabled());
    view.Select(100, 100, 200, 200);
    // Pixels are read from the bitmap, hence the conversion of the point in the window.
    const TPoint eye = PointAt({150, 150});
    command()->trigger();
    EXPECT_LT(view.PXBitmap()->Pixels(eye.X, eye.Y).r, 100);
    // The rest of the picture is just as red, and it must stay so: only the marked part may be
    // darkened.
    EXPECT_EQ(Shown().r, 255);
    view.Proc().Undo();
    EXPECT_EQ(view.PXBitmap()->Pixels(eye.X, eye.Y).r, 255);
    view.SetModified(false);
}

TEST_F(EditorWindow, AButtonTakesUpTheToolThatWasChosenLastFromItsMenu) {
    const auto button = [&](int id) {
        for (const QToolBar* toolbar : window.findChildren<QToolBar*>())
            for (QAction* action : toolbar->actions())
                if (TCustomPixolanToolbar::ButtonID(*action) == id)
                    return action;
        throw std::logic_error("There is no such button");
    };
    TPixolanViewMouseSelectPolygon polygon;
    polygon.SetPixolanView(&view);
    polygon.Execute();
    Rest();
    EXPECT_TRUE(button(idSelect)->isChecked());
    EXPECT_TRUE(button(idSelect)->toolTip().startsWith(polygon.Hint()));
    // Escape puts the tool away but the button must remember it: one press on the button brings
    // the polygon back.
    hand.Key(Qt::Key_Escape);
    EXPECT_FALSE(view.MouseInteractGeneral().Has(miSelectPolygon));
    button(idSelect)->trigger();
    EXPECT_TRUE(view.MouseInteractGeneral().Has(miSelectPolygon));

    // Texts have a button of their own, so they don't count here.
    for (const TPXMouseInteractLayerItem other : {mlClickCreateLineLayers, mlCreateTextLayers}) {
        // Rest() comes before Escape, so that the window can notice each tool while it is active.
        // The text tool is chosen last, yet the button must return to the line.
        view.SetMouseInteractLayers({other});
        Rest();
        hand.Key(Qt::Key_Escape);
    }
    button(idAddLayers)->trigger();
    EXPECT_TRUE(view.MouseInteractLayers().Has(mlClickCreateLineLayers));
}

TEST_F(EditorWindow, SmallToolbarsLeaveTheToolsOfTheWindowAlone) {
    window.activateWindow();
    ASSERT_TRUE(WaitUntil([&] { return view.hasFocus(); }));
    // Coordinates now count in pixels of the picture. At 50 percent, the corner (5, 5) is shown
    // less than 3 pixels from the corner of the view, which leaves no room for a toolbar above or
    // beside it.
    view.SelectionBase = pxsbBitmap;
    view.SetZoom(50);
    view.SetViewXY(0, 0);
    view.Select(5, 5, 1000, 1000);
    ASSERT_TRUE(WaitUntil([&] {
        window.activateWindow();
        return view.Toolbar() && view.Toolbar()->isVisible();
    }));
    // The toolbar reports its place on the screen, so the area of the view is converted to screen
    // coordinates as well. Its corner is used again below to shift handles and figures.
    const QRect area(view.mapToGlobal(QPoint()), view.size());
    EXPECT_TRUE(area.contains(view.Toolbar()->geometry()));

    view.Deselect();
    view.SetMouseInteractLayers({mlMoveLayers, mlResizeLayers, mlRotateLayers});
    const int line = view.LayersAddEx({.Kind = pxlkLine, .Width = 200, .Height = 200, .SelLayer = true});
    // The handle lies above the line, or below it. The toolbar appears below if there is no room above.
    for (const auto& [from, to] : {std::pair(TPoint{1200, 900}, TPoint{600, 800}),
                                   {TPoint{600, 20}, TPoint{1200, 120}},
                                   {TPoint{1200, 120}, TPoint{600, 20}}}) {
        // The cast holds because the layer was added as a line. The points are pixels of the
        // picture: at 50 percent, (1200, 900) is shown at (600, 450).
        static_cast<TPXLineLayer&>(view.GetLayer(line)).SetPoints(from.X, from.Y, to.X, to.Y, pxpbBitmap);
        // Being visible is not enough, since the toolbar may still be the one for the selection
        // that was just removed. The mode tells them apart.
        ASSERT_TRUE(WaitUntil([&] {
            window.activateWindow();
            return view.Toolbar()->isVisible() && view.Toolbar()->ButtonMode() == pxvLayerSelection;
        }));
        view.Toolbar()->Reposition();
        // The last grip is the handle in question. It is given relative to the view and has to be
        // shifted to the screen before it can be compared.
        const QRect handle = view.GetLayerGripRects(line).back().ToQt().translated(area.topLeft());
        EXPECT_FALSE(view.Toolbar()->geometry().intersects(handle)) << from.X << ", " << from.Y;
    }

    // The toolbar must not hide another selected figure either.
    for (const int top : {500, 600})
        view.LayersAdd(pxlkShape, 900, top, 200, 60);
    // Layer 0 is the picture and 1 the line, so the two shapes are 2 and 3. The upper one ends at
    // 560 and the lower one starts at 600: a gap of 40, where a toolbar placed just above the
    // current figure would run into the other.
    view.SetLayersSelectedList({2, 3});
    ASSERT_EQ(view.LayersCurrent(), 3);
    view.Toolbar()->Reposition();
    for (const int figure : {2, 3})
        EXPECT_FALSE(view.Toolbar()->geometry().intersects(
            view.GetLayer(figure).ClientAreaBox().ToQt().translated(area.topLeft())));
}

TEST_F(EditorWindow, KeysGiveUpAndGoOn) {
    view.SelectionBase = pxsbBitmap;
    hand.held = Qt::ControlModifier;
    hand.Key(Qt::Key_A);
    // Without this, the keys that follow would still be pressed together with Ctrl.
    hand.held = {};
    EXPECT_EQ(RectangleToRect(view.SelectedRect()), view.GetLayer(0).LayerRect());
    view.Select(0, 0, 500, 500);
    hand.Key(Qt::Key_Delete);
    EXPECT_EQ(Shown(), (TRGB{255, 255, 255})) << "the part that is marked";
    view.Proc().Undo();
    EXPECT_EQ(Shown(), TRGB{.r = 255});
    view.Select(0, 0, 500, 500);
    hand.Key(Qt::Key_Escape);
    EXPECT_FALSE(view.Selected());
    view.SetMouseInteractGeneral({miBrushTool});
    const QList<QAction*> commands = window.actions();
    (*std::ranges::find(commands, QKeySequence(Qt::Key_F11), &QAction::shortcut))->trigger();
    ASSERT_TRUE(window.isFullScreen());
    // Escape gives up one thing at a time: first the full screen, with the brush still active, and
    // only the next press puts the brush away.
    hand.Key(Qt::Key_Escape);
    EXPECT_FALSE(window.isFullScreen());
    EXPECT_TRUE(view.MouseInteractGeneral().Has(miBrushTool));
    hand.Key(Qt::Key_Escape);
    EXPECT_TRUE(view.MouseInteractGeneral().Has(miScroll));

    // The folder starts with a red picture and ends with a green one, so the colour tells which is
    // shown. Each pair of keys goes there and back, which leaves the red one for the next pair.
    for (const auto& [next, back] : {std::pair(Qt::Key_Right, Qt::Key_Left),
                                     {Qt::Key_End, Qt::Key_Home},
                                     {Qt::Key_Space, Qt::Key_Backspace}}) {
        hand.Key(next);
        EXPECT_TRUE(BecomesShown({.g = 255})) << next;
        hand.Key(back);
        EXPECT_TRUE(BecomesShown({.r = 255})) << back;
    }
    hand.Key(Qt::Key_End);
    EXPECT_TRUE(BecomesShown({.g = 255}));
    Rest();
    // With nothing selected in the folder, the key must still count from the picture that is
    // shown. As that is the last one, it stays, instead of starting over at the first.
    window.Folder().SetSelectedImage(-1); // like a click beside the pictures
    hand.Key(Qt::Key_Right);
    Rest();
    EXPECT_EQ(Shown(), TRGB{.g = 255}) << "the last one";
    hand.Key(Qt::Key_Home);
    EXPECT_TRUE(BecomesShown({.r = 255}));
    // In an enlarged photograph, the arrow keys scroll, whatever tool is active.
    view.SetMouseInteractGeneral({miRotateTool});
    view.SetZoom(100);
    // The key may move the view only: ViewX grows by at least 50, and the picture is still the red
    // one.
    const int before = view.ViewX();
    hand.Key(Qt::Key_Right);
    Rest();
    EXPECT_GE(view.ViewX(), before + 50);
    EXPECT_EQ(Shown(), TRGB{.r = 255});
    EXPECT_FALSE(view.Modified());
}

TEST_F(EditorWindow, TabLeadsToAllThatHasSomethingToShow) {
    const auto places = [](TEditorWindow& editor) {
        std::set<QWidget*> passed;
        // Tab is pressed until a widget gets the focus for the second time, as insert() then
        // returns false. The set holds every widget passed on the way.
        while (passed.insert(editor.focusWidget()).second)
            THand(*editor.focusWidget()).Key(Qt::Key_Tab);
        return passed;
    };
    TEditorWindow empty;
    // A folder is opened instead of a picture, so only the view and the list of pictures have
    // something to show. Any other stop would be an empty panel.
    empty.GoTo(folder.path());
    empty.show();
    const std::set<QWidget*> expected{&empty.View(), &empty.Folder()};
    for (int i = 0; i < 100 && places(empty) != expected; ++i) // the list of layers is filled later
        Rest();
    EXPECT_EQ(places(empty), expected);
    EXPECT_TRUE(places(window).contains(&view));
}

TEST_F(EditorWindow, SpacePressedTwiceDoesNotSave) {
    // The unsaved change is what makes the window ask before it goes to the next picture. It turns
    // red into cyan, the colour expected at the end.
    view.Proc().Negative();
    bool wasAsked = false;
    // The question runs its own event loop, so the answer has to come from a timer that fires
    // inside it.
    QTimer::singleShot(500, &window, [&] {
        QWidget* question = QApplication::activeModalWidget();
        ASSERT_TRUE(wasAsked = question);
        // If no widget in the dialog has the focus, the key goes to the dialog itself.
        QWidget* focused = question->focusWidget() ? question->focusWidget() : question;
        THand(*focused).Key(Qt::Key_Space);
        // Space would press a focused button. The dialog must survive it, because a user who leafs
        // through pictures with Space has not meant to answer.
        EXPECT_TRUE(question->isVisible());
        THand(*question).Key(Qt::Key_Escape);
        EXPECT_FALSE(QApplication::activeModalWidget()) << "asked twice";
    });
    for (const Qt::Key key : {Qt::Key_Space, Qt::Key_Backspace, Qt::Key_Space}) // while the program is busy
        hand.Key(key);
    EXPECT_TRUE(WaitUntil([&] { return wasAsked; }));
    Rest();
    EXPECT_TRUE(view.Modified());
    // Still modified and still cyan: Escape has neither saved the change nor left the picture.
    EXPECT_EQ(Shown(), (TRGB{.b = 255, .g = 255}));
}

TEST_F(EditorWindow, WhatIsHiddenStaysHidden) {
    const QString arrangement = folder.filePath("window.ini");
    const auto start = [&] {
        auto next = std::make_unique<TEditorWindow>();
        // The file has to be known before the window is shown, so that it appears in the stored
        // arrangement.
        next->KeepArrangementIn(arrangement);
        next->show();
        return next;
    };
    // The parameter is generic, so the compiler needs the word template to read findChild as a
    // template.
    const auto tools = [](const auto& editor) { return editor->template findChild<QToolBar*>("Tools"); };
    {
        const auto first = start();
        EXPECT_TRUE(tools(first)->isVisible());
        // Only the window's own toolbars are hidden. Those inside panels are not direct children
        // and keep their state.
        for (QToolBar* toolbar : first->findChildren<QToolBar*>(Qt::FindDirectChildrenOnly))
            toolbar->hide();
        first->Folder().SetSortOrder(pxsbCreateDate);
        // Full screen hides the menu and panels as well. Closing in this state must not store that
        // as the user's choice, unlike the hidden toolbars and the sort order.
        for (const QAction* command : first->actions())
            if (command->shortcut() == QKeySequence(Qt::Key_F11)) // hides everything for a while
                const_cast<QAction*>(command)->trigger();
        first->close();
    }
    {
        const auto second = start();
        EXPECT_FALSE(second->isFullScreen());
        EXPECT_TRUE(second->menuBar()->isVisible());
        EXPECT_TRUE(second->Folder().isVisible());
        EXPECT_FALSE(tools(second)->isVisible());
        EXPECT_EQ(second->Folder().SortOrder(), pxsbCreateDate);
        // The keys of hidden tools still work. Those for documents only exist with a document.
        const auto hasKey = [&](const char* key) {
            const QList<QAction*> commands = second->actions();
            // Exactly one, because Qt treats a key that two active commands share as ambiguous and
            // triggers neither.
            return std::ranges::count(commands, QKeySequence(key), &QAction::shortcut) == 1;
        };
        EXPECT_TRUE(WaitUntil([&] { return hasKey("Ctrl+Z"); }));
        QFile::copy(TestData("pdf/sample.pdf"), folder.filePath("book.pdf"));
        second->GoTo(folder.filePath("book.pdf"));
        Rest();
        EXPECT_FALSE(hasKey("Ctrl+Z"));
        EXPECT_TRUE(hasKey("Ctrl+O"));
    }
    for (const QByteArray damage :
         {"", "\0\xff[[", "[General]\nparts=@ByteArray(\\0\\0\\0\\xff)\norder=200\n"}) {
        QFile file(arrangement);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(damage) == damage.size());
        // The file is closed first, so that its content is written before the next window reads
        // it.
        file.close();
        const auto next = start();
        // Unusable content must lead back to the usual state: visible tools, and the same sort
        // order as in the window of the fixture.
        EXPECT_TRUE(tools(next)->isVisible());
        EXPECT_EQ(next->Folder().SortOrder(), window.Folder().SortOrder());
    }
}

TEST_F(EditorWindow, TheEditorsOwnButtonsAreSeenOnADarkDesktop) {
    const auto lightness = [&] {
        const QList<QAction*> buttons = window.Folder().Toolbar().actions();
        const QImage icon = buttons[1]->icon().pixmap(16).toImage();
        // Only pixels that are more than half opaque count, so the transparent background doesn't
        // influence the average.
        int sum = 0, count = 0;
        for (int y = 0; y < icon.height(); ++y)
            for (int x = 0; x < icon.width(); ++x)
                if (const QRgb pixel = icon.pixel(x, y); qAlpha(pixel) > 128 && ++count)
                    sum += qGray(pixel);
        // An icon without such pixels gives 0 instead of a division by zero.
        return sum / std::max(count, 1);
    };
    const int before = lightness();
    QPalette dark = QApplication::palette();
    dark.setColor(QPalette::Window, QColor(30, 30, 30));
    // There is no Rest() before the next measurement, so the icons must be lighter as soon as the
    // palette is set.
    window.setPalette(dark);
    EXPECT_GT(lightness(), before + 50);
}

TEST_F(EditorWindow, AnAnimationMovesUntilSomebodyWorksOnIt) {
    window.GoTo(TestData("gif/two_frames.gif"));
    const auto frame = [&] { return view.IO().Params().ImageIndex(); };
    // Frames count from 0. Reaching 1 without any input shows that the animation runs by itself.
    EXPECT_TRUE(WaitUntil([&] { return frame() == 1; }));
    window.OpenAgain();
    EXPECT_TRUE(WaitUntil([&] { return frame() == 0; }));
    // Choosing a tool counts as work: the animation must stop, and it must stand on the first
    // frame.
    view.SetMouseInteractGeneral({miSelect});
    EXPECT_TRUE(WaitUntil([&] { return !view.Playing(); }));
    EXPECT_EQ(frame(), 0);

    Rest(); // the slider shows the state of the window only then
    auto& frames = *window.statusBar()->findChild<QSlider*>();
    for (const auto& [action, shown] :
         {std::pair(QSlider::SliderToMaximum, 1), {QSlider::SliderToMinimum, 0}}) {
        // This moves the slider as a user does. The chosen frame must appear and stay, without the
        // animation starting again.
        frames.triggerAction(action);
        Rest();
        EXPECT_EQ(frame(), shown);
        EXPECT_FALSE(view.Playing());
    }
    view.SetPlaying(true);
    view.Proc().Negative();
    EXPECT_FALSE(view.Playing()); // it would go on if the frame was saved at once
}

// Every word is replaced, as by a file of translations.
TEST(EditorWords, NoneStayEnglish) {
    // The appended ~ marks each text that comes from the table of words. A text without it was
    // written directly into the code.
    for (int word = 0; word < PXMsg_Count; ++word)
        SetCustomizedWord(msEnglish, TMsgLanguageWords(word), LookupMsgWord(TMsgLanguageWords(word)) + '~');
    // The words apply to the whole program, so they are reset however the test ends. The guard is
    // declared before the window and therefore runs after the window is gone.
    const QScopeGuard restore(ClearCustomizedWords);
    TEditorWindow window;
    window.show();
    QStringList english;
    const auto look = [&](QString text) {
        // Whatever follows a tab in a menu is the key, such as Ctrl+O, and needs no translation.
        text = text.section('\t', 0, 0);
        // Three small letters in a row make a word. Short names and abbreviations in capitals,
        // like PNG, pass.
        if (text.contains(QRegularExpression("[a-z]{3}")) && !text.contains('~'))
            english += text;
    };
    // A named std::function lets the lambda call itself for submenus.
    const std::function<void(QMenu&)> lookInto = [&](QMenu& menu) {
        emit menu.aboutToShow();
        for (const QAction* item : menu.actions()) {
            look(item->text());
            if (item->menu())
                lookInto(*item->menu());
        }
    };
    for (const QAction* title : window.menuBar()->actions()) {
        look(title->text());
        lookInto(*title->menu());
    }
    for (const QDockWidget* panel : window.findChildren<QDockWidget*>())
        look(panel->windowTitle());
    for (const QToolBar* toolbar : window.findChildren<QToolBar*>()) {
        look(toolbar->windowTitle());
        for (const QAction* button : toolbar->actions())
            look(button->toolTip());
    }
    for (const QLabel* label : window.findChildren<QLabel*>())
        look(label->text());
    for (int shape = pxsEllipse; shape <= pxsPan; ++shape)
        look(GetShapeName(TPXShape(shape)));
    for (int filter = 0; filter < GetFilterPresetCount(); ++filter)
        look(GetFilterPresetName(filter));
    // The collector has to exist before the reason is reported, in order to receive it.
    const TFailureReasons reasons;
    ReportFailureReason("The file is empty");
    look(reasons.Texts.value(0));
    TIOParams tiff;
    tiff.FileType = ioTIFF;
    look(tiff.FileTypeStr());
    // All findings are joined, so that one failed run lists every text that is still English.
    EXPECT_EQ(english.join(" | "), "");
}
