/*
 * Tests the picture commands: which view a command works on, when it is enabled or checked, and
 * what it leaves in the view. The fixture places one view with a picture in a window, and tests
 * add further views, editors or dialogs to it where the choice of a target matters. Commands are
 * run by trigger, by Execute or by shortcut events sent straight to them. Their state is refreshed
 * either explicitly through UpdateAll or by letting the event loop rest. Tests that alter global
 * settings put them back before they end.
 */
#include <QClipboard>
#include <QColorDialog>
#include <QDockWidget>
#include <QEventLoop>
#include <QListWidget>
#include <QMenuBar>
#include <QShortcutEvent>
#include <QToolButton>
#include <QWindow>

#include "actions/command_fixture.h"
#include "actions/commands/action_list.h"
#include "actions/pxxActionsRichEdit.h"
#include "foundation/pxsettings.h"
#include "viewer/brushes/brush_tool.h"
#include "viewer/brushes/clone_tool.h"

namespace pixolan {

namespace {

class ViewCommands : public TCommandTest {
protected:
    ViewCommands() { ShowPicture(view); }

    // A control receives the focus only in a shown and active window, so the window comes first.
    void Focus(QWidget& control) {
        window.show();
        hand::Activate(window);
        control.show();
        control.setFocus();
    }

    // Lets the event loop run empty for about 25 milliseconds, so that commands can update
    // themselves as they do in an idle program. The timers belong to the loop and cannot fire
    // after it is gone.
    static void Rest() {
        QEventLoop loop;
        QTimer::singleShot(5, &loop, [&] { QTimer::singleShot(20, &loop, &QEventLoop::quit); });
        loop.exec();
    }

    QWidget window;
    // Declared after the window, and so destroyed before it. In the other order the window would
    // delete its child view, which is a member and not a heap object.
    TPixolanView view{&window};
};

}

TEST_F(ViewCommands, TheBoundViewComesBeforeTheFocusedOneAndThatBeforeTheFirst) {
    TPixolanView second(&window);
    QLineEdit field(&window);
    TPixolanViewZoomIn command(&window);
    Focus(second);
    EXPECT_EQ(command.FindTarget(), &second);
    Focus(field);
    // A line edit is no target for this command, so the first view of the window is taken. Once
    // that is disabled, the next one follows.
    EXPECT_EQ(command.FindTarget(), &view);
    view.setEnabled(false);
    EXPECT_EQ(command.FindTarget(), &second);
    view.setEnabled(true);

    Focus(second);
    // Binding to a control that the command cannot work on is refused and reported by the result.
    EXPECT_FALSE(command.BindTo(&field));
    command.SetPixolanView(&view);
    command.trigger();
    EXPECT_GT(view.Zoom(), 100);
    EXPECT_EQ(second.Zoom(), 100);
    // The focus is still in the second view, so the command is off for the one it is bound to.
    command.RequiresFocus = true;
    EXPECT_FALSE(IsEnabled(command));
    EXPECT_THROW(command.ExecuteTarget(&field), EPXException);

    const double zoom = view.Zoom();
    // In this mode the same call does not throw but runs on the bound view. The setting is global
    // and is switched back before the result is checked.
    PXGlobalSettings().SetEnableDLLMode(true);
    command.ExecuteTarget(&field);
    PXGlobalSettings().SetEnableDLLMode(false);
    EXPECT_GT(view.Zoom(), zoom);
}

TEST_F(ViewCommands, StateFollowsTheViewWhenTheProgramRests) {
    auto& crop = For<TPixolanViewCrop>(view);
    auto& paste = For<TPixolanViewPasteFromClipboard>(view);
    QApplication::clipboard()->setText("no picture");
    TPXAction::UpdateAll();
    EXPECT_FALSE(crop.Enabled() || paste.Enabled());
    view.SelectionBase = pxsbBitmap;
    view.Select(10, 10, 40, 30);
    For<TPixolanViewCopyToClipboard>(view).trigger();
    // The comma runs the event loop before each look at the states. UpdateAll is left out on
    // purpose here, since resting alone must bring the commands up to date.
    EXPECT_TRUE(WaitUntil([&] { return Rest(), crop.Enabled() && paste.Enabled(); }));
    crop.trigger();
    // The selection runs from 10 to 40, so the cropped picture is 30 wide, or 31 if the last
    // column counts.
    EXPECT_LT(view.PXBitmap_Width(), 32);
    EXPECT_FALSE(view.Selected() || crop.Enabled());

    auto& undo = For<TPixolanViewUndo>(view);
    undo.ShowUndoAction = true;
    // The caption names the step that would be undone and shrinks to the bare word when none is
    // left.
    undo.Update();
    EXPECT_EQ(undo.Caption(), "Undo " + view.Proc().UndoCaptions(0));
    undo.trigger();
    EXPECT_EQ(view.PXBitmap_Width(), 120);
    EXPECT_EQ(undo.Caption(), "Undo");
}

TEST_F(ViewCommands, ABlankLayerCountsAsAPictureOnceItIsPaintedOn) {
    view.LayersAdd(40, 30, px24RGB);
    view.SetModified(false);
    auto& negative = For<TPixolanViewNegative>(view);
    TPXAction::UpdateAll();
    EXPECT_FALSE(negative.Enabled());
    view.PXBitmap()->FillRect(1, 1, 5, 5, clRed);
    view.ImageChange(pxicProcessed);
    // Cleared again after painting, so the command cannot be enabled merely because the view
    // counts as modified.
    view.SetModified(false);
    TPXAction::UpdateAll();
    EXPECT_TRUE(negative.Enabled());
}

TEST_F(ViewCommands, AKeyThatIsPressedAsADialogOpensIsNoCommandOfTheWindowBelow) {
    TActionList::Instance();
    window.show();
    QDialog dialog(&window);
    dialog.setModal(true);
    // Qt asks with this event whether a key is wanted as plain input; accepting it keeps the key
    // from becoming a shortcut. The event starts out accepted and is therefore ignored first, so
    // that an accepted one afterwards means somebody took it.
    const auto isCommand = [](const QWidget& place) {
        QKeyEvent key(QEvent::ShortcutOverride, Qt::Key_R, Qt::ControlModifier);
        key.ignore();
        QApplication::sendEvent(place.windowHandle(), &key);
        return !key.isAccepted();
    };
    EXPECT_TRUE(isCommand(window));
    dialog.show();
    EXPECT_FALSE(isCommand(window));
    EXPECT_TRUE(isCommand(dialog));
    dialog.hide();
    EXPECT_TRUE(isCommand(window));
}

TEST_F(ViewCommands, OfCommandsWithOneKeyThatOfTheFocusedControlRuns) {
    QDockWidget panel(&window);
    TPXRichEdit edit(&window);
    edit.resize(300, 50);
    view.resize(300, 200);
    TPXRichEditPromptToOpen ofText(&window);
    TPixolanViewPromptToOpen inMenu(&window), inToolbar(&window);
    std::vector<TPXAction*> ran;
    for (TPXAction* command : std::vector<TPXAction*>{&inMenu, &inToolbar, &ofText}) {
        window.addAction(command);
        // Records the command and reports it as handled, so that no file dialog opens.
        command->OnExecute = [&](TPXAction& action, bool& handled) {
            ran.push_back(&action);
            handled = true;
        };
    }
    QMenuBar bar(&window); // has the focus after Escape in one of its menus
    QListWidget files(&window);
    for (QWidget* focused : std::vector<QWidget*>{&view, &edit, &bar, &files}) {
        Focus(*focused);
        TPXAction::UpdateAll();
        // The last argument marks the shortcut as ambiguous. The event goes to the toolbar's
        // command in each round, yet the focused control must decide which command runs.
        QShortcutEvent key(QKeySequence("Ctrl+O"), 0, true);
        QApplication::sendEvent(&inToolbar, &key);
    }
    // The view and the text get their own command, and of the two equal picture commands the first
    // one runs. The menu bar leaves the choice with the text, which had the focus just before.
    // From the file list the picture is meant, which at 300 by 200 is larger than the text at 300
    // by 50.
    EXPECT_THAT(ran, testing::ElementsAre(&inMenu, &ofText, &ofText, &inMenu));

    // A command that is off for the picture must not be applied to the text instead, although only the text's
    // command receives the key then.
    ran.clear();
    for (TPXAction* command : {&inMenu, &inToolbar})
        command->OnUpdate = [](TPXAction& action, bool& handled) {
            action.setEnabled(false);
            handled = true;
        };
    for (QWidget* focused : std::vector<QWidget*>{&view, &files, &edit}) {
        Focus(*focused);
        TPXAction::UpdateAll();
        QShortcutEvent key(QKeySequence("Ctrl+O"), 0);
        QApplication::sendEvent(&ofText, &key);
    }
    // The one entry comes from the last round, in which the text itself has the focus.
    EXPECT_THAT(ran, testing::ElementsAre(&ofText));

    // Neither is a text meant that is hidden or in a panel, even if it is larger than the picture.
    ran.clear();
    ofText.BindTo(&edit);
    // The first round hides the text in the window and the second shows it in the panel. At 600 by
    // 400 it exceeds the picture both times.
    for (QWidget* parent : std::vector<QWidget*>{&window, &panel}) {
        edit.setParent(parent);
        edit.setVisible(parent == &panel);
        edit.resize(600, 400);
        Focus(files);
        TPXAction::UpdateAll();
        QShortcutEvent key(QKeySequence("Ctrl+O"), 0);
        QApplication::sendEvent(&ofText, &key);
        EXPECT_THAT(ran, testing::IsEmpty());
    }
}

TEST_F(ViewCommands, CommandsWithoutOwnerChangeTheirLanguageToo) {
    // Without an owner the command cannot be reached through a window, so the change of language
    // has to find it in another way.
    TPixolanViewSprayTool spray;
    EXPECT_TRUE(spray.Hint().contains("\nHold down the Shift key"));
    TPXGlobalSettings& settings = PXGlobalSettings();
    const TMsgLanguage language = settings.MsgLanguage();
    settings.OnGetLanguageWord = [](TMsgLanguageWords, QString& word) { word = word.toUpper(); };
    settings.UpdateLanguage();
    EXPECT_EQ(spray.Caption(), "SPRAY CAN");
    // The words and captions are shared by the whole program, so the handler is removed and the
    // language applied again.
    settings.OnGetLanguageWord = {};
    settings.SetMsgLanguage(language);
    settings.UpdateLanguage();
}

TEST_F(ViewCommands, AViewMayGoWhileADialogOfItsCommandIsOpen) {
    auto doomed = std::make_unique<TPixolanView>();
    auto& command = For<TPixolanViewPromptForColor>(*doomed);
    const hand::TInDialog<QColorDialog> user([&](QColorDialog& dialog) {
        EXPECT_TRUE(command.IsRunning());
        // Destroys the view while its command is still waiting for the dialog. Accepting
        // afterwards must not touch the view.
        doomed.reset();
        dialog.accept();
    });
    command.trigger();
    // The checks above run inside the dialog; without this count they could be skipped unnoticed.
    EXPECT_EQ(user.Count, 1);
}

TEST_F(ViewCommands, ADocumentIsPrintedWhicheverLayerIsTheCurrentOne) {
    view.LayersAdd(TPoint{2, 2}, TPoint{20, 12}, clRed, 3);
    // A vector layer is current now, and printing must be enabled all the same.
    ASSERT_GT(view.LayersCurrent(), 0);
    auto& print = For<TPixolanViewDoPrintPreviewDialog>(view);
    ASSERT_TRUE(print.Enabled());
    const hand::TInDialog<QDialog> user([](QDialog& form) { form.reject(); });
    print.Execute();
    EXPECT_EQ(user.Count, 1);
}

TEST_F(ViewCommands, FittingCommandsShowWhatTheViewDoes) {
    Focus(view);
    auto& fit = For<TPixolanViewAutoFit>(view);
    auto& actual = For<TPixolanViewViewFullSize>(view);
    auto& width = For<TPixolanViewFitToWidth>(view);
    std::vector<int> told;
    view.OnActionExecute = [&](TPXView&, QObject&, int id) { told.push_back(id); };
    // A second click on the fitting command keeps it on. Fitting to the width is different: its
    // second click takes it back and returns the zoom to 100.
    for (int click = 0; click < 2; ++click) {
        fit.trigger();
        EXPECT_TRUE(fit.Checked() && !IsChecked(actual));
    }
    actual.trigger();
    EXPECT_TRUE(actual.Checked() && !IsChecked(fit));
    width.trigger();
    EXPECT_GT(view.Zoom(), 200);
    width.trigger();
    EXPECT_EQ(view.Zoom(), 100);
    // Repeated clicks are reported as well: two for 41, one for 24 and two for 43.
    EXPECT_THAT(told, testing::ElementsAre(41, 41, 24, 43, 43));
    view.setEnabled(false);
    EXPECT_FALSE(IsChecked(actual) || actual.Enabled());
}

TEST_F(ViewCommands, MouseModesKeepOnlyWhatGoesWithThem) {
    // The two sets of mouse modes before the command and the two expected after it.
    struct TCase {
        TPXAction& Command;
        TPXMouseInteract Before;
        TPXMouseInteractLayers LayersBefore;
        TPXMouseInteract After;
        TPXMouseInteractLayers LayersAfter;
    };
    const TPXMouseInteractLayers editing{mlMoveLayers, mlResizeLayers, mlRotateLayers};
    // A mode drops what it cannot share the mouse with and keeps the rest: the lasso replaces
    // miSelect but leaves miDblClickZoom. Triggering a mode that is already on leaves it. From the
    // lasso this leads to zooming and scrolling, from zooming and scrolling to nothing, and from
    // editing layers to scrolling with zoom on double click.
    const TCase cases[] = {
        {For<TPixolanViewMouseMeasureLength>(view),
         {miDblClickZoom},
         {mlMoveLayers, mlCreateTextLayers},
         {miDblClickZoom, miMeasureLength},
         {}},
        {For<TPixolanViewMouseZoomAndScroll>(view), {miSmoothZoom}, editing, {miZoom, miScroll}, {}},
        {For<TPixolanViewMouseZoomAndScroll>(view), {miZoom, miScroll}, {}, {}, {}},
        {For<TPixolanViewMouseSelectLasso>(view), {miSelectLasso}, {}, {miZoom, miScroll}, {}},
        {For<TPixolanViewMouseSelectLasso>(view),
         {miSelect, miDblClickZoom},
         {},
         {miSelectLasso, miDblClickZoom},
         {}},
        {For<TPixolanViewMouseEditLayers>(view), {miScroll, miDblClickZoom}, {}, {}, editing},
        {For<TPixolanViewMouseEditLayers>(view), {}, editing, {miScroll, miDblClickZoom}, {}},
        {For<TPixolanViewMouseCreateShapeLayers>(view),
         {},
         {mlMoveLayers, mlCreateTextLayers},
         {},
         {mlMoveLayers, mlCreateShapeLayers}},
        {For<TPixolanViewMouseClickCreateLineLayers>(view, true),
         {miSelect},
         {},
         {},
         {mlClickCreateLineLayers, mlEditLayerPoints}},
    };
    for (const TCase& each : cases) {
        SCOPED_TRACE(&each - cases);
        // Emptied first, so that the layer modes of the previous case cannot affect the general
        // ones set next.
        view.SetMouseInteractLayers({});
        view.SetMouseInteractGeneral(each.Before);
        view.SetMouseInteractLayers(each.LayersBefore);
        each.Command.trigger();
        EXPECT_EQ(view.MouseInteractGeneral().ToBits(), each.After.ToBits());
        EXPECT_EQ(view.MouseInteractLayers().ToBits(), each.LayersAfter.ToBits());
    }
}

TEST_F(ViewCommands, AToolGoesBackToTheModeItFoundButNeverToItsOwn) {
    auto& eraser = For<TPixolanViewEraserTool>(view);
    auto& brush = For<TPixolanViewBrushTool>(view);
    view.SetMouseInteractGeneral({miSelect});
    eraser.trigger();
    EXPECT_EQ(view.BrushTool().BrushFill(), pxbfEraser);
    EXPECT_TRUE(eraser.Checked() && !IsChecked(brush));
    eraser.trigger();
    EXPECT_TRUE(view.MouseInteractGeneral() == TPXMouseInteract{miSelect});
    // The brush takes over from the eraser, which works through the same brush tool. Going back to
    // the mode it found would leave that tool on, so the second click on the brush must lead out
    // of it.
    for (TPXAction* click : std::vector<TPXAction*>{&eraser, &brush, &brush})
        click->trigger();
    EXPECT_FALSE(view.MouseInteractGeneral().Has(miBrushTool));

    auto& rotate = For<TPixolanViewRotateTool>(view);
    rotate.ShowGuidelines = true;
    // Turns the rotate tool on, leaves it for selecting, then turns it on and off again. The grid
    // must end as it was at first; taking the tool's own guidelines for the earlier grid would
    // leave them on the picture.
    for (TPXAction* click :
         std::vector<TPXAction*>{&rotate, &For<TPixolanViewMouseSelect>(view), &rotate, &rotate})
        click->trigger();
    EXPECT_EQ(view.DisplayGridKind(), pxdgNone);
}

TEST_F(ViewCommands, TheHalvesOfTheButtonStepBothSidesOfTheBrush) {
    auto& size = For<TPixolanViewBrushSize>(view);
    QToolButton button(&window);
    button.resize(20, 20);
    Focus(button);
    view.BrushTool().SetBrushSize(20'0001);
    // In a button 20 high, 10 is the first row of the lower half and 9 the last of the upper one.
    // Down from 20 and 1 gives 19 and 1, because the second number does not fall to 0. Up from
    // there raises both, to 20 and 2.
    for (const auto& [y, expected] : {std::pair{10, 19'0001}, {9, 20'0002}}) {
        QCursor::setPos(button.mapToGlobal(QPoint(5, y)));
        size.Execute(&button);
        // Read from another tool than the one that was set, to show that the tools share the size.
        EXPECT_EQ(view.CloneTool().BrushSize(), expected);
    }
    // Text, zero and negative numbers are turned down and leave the size as it was.
    for (const char* nonsense : {"abc", "0", "-4"})
        Answer(size, nonsense);
    EXPECT_EQ(view.BrushTool().BrushSize(), 20'0002);
    view.SetModified(false);
    Answer(size, "7");
    // The size of a brush is no part of the picture, so changing it must not mark the view as
    // modified.
    EXPECT_FALSE(view.Modified());
    EXPECT_EQ(view.RetouchTool().BrushSize(), 7);
}

}
