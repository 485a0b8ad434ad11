/*
 * Drives the view, rich-text and hover toolbars through their real widgets and compares the row of
 * button numbers, the faces of the boxes and the state of the attached view. A toolbar reacts to
 * its view with a delay, so tests change the view, let the event loop run and then look at the
 * buttons. Several tests destroy a toolbar, view or window from inside a handler or an open
 * dialog, and use guarded pointers to see when an object is really gone. Code that must act during
 * a modal dialog is queued on a timer before the click, because the click returns after the dialog
 * has closed.
 */
#include "actions/pxxToolbars.h"

#include <QApplication>
#include <QColorDialog>
#include <QComboBox>
#include <QMouseEvent>
#include <QTabWidget>
#include <QTimer>

#include "actions/button_lists.h"
#include "actions/commands/action.h"
#include "actions/toolbars/painted_box.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/pxxRichEdit.h"
#include "support/printing.h"
#include "viewer/brushes/brush_tool.h"
#include "viewer/tools/fill_tool.h"

namespace pixolan {
namespace {

// The cast to a reference throws when the button is not a painted box, so a wrong number fails the
// test there and then.
TPaintedBox& BoxOf(const QToolBar& toolbar, int id) {
    return dynamic_cast<TPaintedBox&>(*toolbar.widgetForAction(&ActionOf(toolbar, id)));
}

// Clicks the box, runs `meanwhile` while the dialog is open, and chooses red.
void ChooseRed(TPaintedBox& box, const std::function<void()>& meanwhile) {
    // Has to be queued before the click, which blocks in the event loop of the dialog; that loop
    // then fires the timer. Capturing by reference is sound because the click does not return
    // before the dialog is closed.
    QTimer::singleShot(0, [&] {
        auto* dialog = qobject_cast<QColorDialog*>(QApplication::activeModalWidget());
        // Leaves this lambda alone when it fails; the test itself goes on.
        ASSERT_TRUE(dialog);
        meanwhile();
        dialog->setCurrentColor(Qt::red);
        dialog->accept();
    });
    box.click();
}

// Keeps the event loop running for at least ten milliseconds, so that work which the toolbars have
// put off with a shorter timer gets its turn.
void LetTimersRun() {
    bool over = false;
    QTimer::singleShot(10, [&] { over = true; });
    WaitUntil([&] { return over; });
}

// Puts a toolbar beside the view of the window and attaches it. The toolbar is made with new and
// gets its parent by being inserted into the rows, which is why a test may delete it early without
// a second deletion following.
class Toolbars : public TViewInWindow {
protected:
    TPixolanViewToolbar& bar = *new TPixolanViewToolbar;

    Toolbars() {
        rows.insertWidget(0, &bar);
        bar.SetAttachedPixolanView(&view);
        bar.show();
    }
    // Waits until the toolbar has updated itself.
    void ExpectSoon(const std::string& ids) {
        // A wait that runs out is not reported here; the comparison below then fails and prints
        // both rows of numbers.
        WaitUntil([&] { return IDs(bar) == ids; });
        EXPECT_EQ(IDs(bar), ids);
    }
};

TEST_F(Toolbars, HaveTheButtonsOfTheirMode) {
    // The string has the button numbers in their order, with a bar where a separator stands.
    EXPECT_EQ(IDs(bar), "1000 1001 1002 | 1008 1009 1010 1011 | 1012 1013 1014 | 1015 1016 | "
                        "1020 1021 1022 1023 1024 1025 1026 | 1031 | "
                        "1035 1034 1039 1040 1036 1037 1042 1038 1041 1043 | 1044 1045");
    for (const QAction* action : bar.actions())
        EXPECT_TRUE(action->isSeparator() || !action->icon().isNull() || action->inherits("QWidgetAction"));
    // Both the mode and the width choose buttons, but the explicit list set further down replaces
    // what they chose.
    bar.SetButtonMode(pxvSelection);
    bar.SetWideToolbar(true);
    EXPECT_EQ(IDs(bar), "1012 1013 1014 | 1025 1026 | 1027 1029 1030 1032 1033");
    bar.SetButtons({ivbImageOpen, ivbLayersOpenSave});
    EXPECT_EQ(IDs(bar), "1000 | 2001 2002");

    bar.SetButtons(settings.ImageEditingToolbar().Buttons());
    // The buttons are chosen before the document arrives, so the same choice must now give the
    // page buttons and leave out those that do not suit a document.
    ShowDocument();
    ExpectSoon(
        "1000 1001 1002 | 1504 1502 1503 | 1008 1009 1010 1011 1510 1509 | 1012 1013 1014 | 1015 1500 | "
        "1508 1507 1506 1505 | 1020 1021");
    ActionOf(bar, 1502).trigger();
    EXPECT_EQ(view.PdfViewer().ViewRotation(), pxpr90Clockwise);
}

TEST_F(Toolbars, FollowTheKindOfTheSelectedLayer) {
    bar.SetButtons({ivbLayersFont, ivbLayersFontStyle, ivbLayersProps, ivbLayersSize});
    bar.setOrientation(Qt::Vertical);
    // Taken before a layer is selected and used as the measure for the kinds below.
    const int width = bar.sizeHint().width();
    for (const auto& [kind, ids] : std::vector<std::pair<TPXLayerKind, std::string>>{
             {pxlkShape, "2035 | 2024 2022"},
             {pxlkLine, "2025 2026 2027 2028 | 2036 2037 2038 2039 2045 2046 | 2024"},
             {pxlkPolyline, "2041 | 2024"},
             {pxlkAngle, "2025 2026 2027 2028 | 2042 2043 2044 | 2024"},
             {pxlkImage, "2040 | 2024 2022"},
             {pxlkText, "2025 2026 2027 2028 | 2029 2030 2031 | 2036 | 2023 2024"}}) {
        view.LayersAdd(kind);
        ExpectSoon(ids);
        EXPECT_EQ(bar.sizeHint().width(), width); // the picture beside the toolbar keeps its place
    }
    // The loop ends with the text kind and the new layer is the current one, so the cast holds.
    auto& text = static_cast<TPXTextLayer&>(*view.CurrentLayer());
    text.SetEnableFormatting(true);
    text.SetRichText(R"({\rtf1 \b bold})");
    view.Update();
    // Formatted text has its fonts inside the text, so the buttons for font and style, 2025 to
    // 2031, disappear although the layer is still the same.
    ExpectSoon("2036 | 2023 2024");
    EXPECT_EQ(bar.CurrentStateID(), FormattedTextKind);

    // Extra controls are forbidden just while the buttons are built. Number 2026, which a text
    // layer had above, is then left out, and 2028 must come with an icon.
    settings.SetToolbarsAllowExtraControls(false);
    bar.SetButtons({ivbLayersFont});
    bar.SetAutoHideButtons(false);
    settings.SetToolbarsAllowExtraControls(true);
    EXPECT_EQ(IDs(bar), "2025 2027 2028");
    EXPECT_FALSE(ActionOf(bar, 2028).icon().isNull());
}

TEST_F(Toolbars, LetTheProgramAddRemoveAndOverrule) {
    std::vector<int> executed;
    // The flag arrives with the toolbar's own decision. Combining it with && lets the handler take
    // 1010 away without forcing in a button that the toolbar had rejected.
    bar.OnAddButton = [](void*, int toolbarID, int id, bool& include) {
        include = toolbarID == 10001 && include && id != 1010;
    };
    // The handler is asked again before each button that it adds. Before 1009 it gives 30001,
    // before 30001 it gives 30002, and before 30002 it offers 30001 once more. That number is
    // already there, so the toolbar must stop, which leaves 30002 30001 1009.
    settings.OnAddCustomToolbarButton = [](void*, int before, TPXCustomButton& button) {
        if (before == 1009 || before >= 30000) // would go on for ever if it was allowed to
            button = {true, before == 30001 ? 30002 : 30001, "Mine", {}, 2000};
    };
    // Marking 1009 as handled replaces its command, so the zoom stays at 100 although the button
    // was triggered.
    bar.OnActionExecute = [&](void*, int id, bool& handled) {
        executed.push_back(id);
        handled = id == 1009;
    };
    bar.SetButtons({ivbImageZoom, ivbMouseSelect});
    EXPECT_EQ(IDs(bar), "1008 30002 30001 1009 1011 | 1016");
    ActionOf(bar, 30001).trigger();
    ActionOf(bar, 1009).trigger();
    EXPECT_EQ(view.Zoom(), 100);
    // Choosing from the menu is reported under the number of the button, 1016, and not under one
    // of its own.
    Opened(*ActionOf(bar, 1016).menu()).actions()[2]->trigger();
    EXPECT_EQ(executed, (std::vector{30001, 1009, 1016}));
    EXPECT_TRUE(view.MouseInteractGeneral().Has(miSelectLasso));
    // Brings the checked state up to date at once instead of waiting for the delayed update.
    TPXAction::UpdateAll();
    EXPECT_TRUE(ActionOf(bar, 1016).isChecked());
}

TEST_F(Toolbars, WorkOnTheirOwnViewWhereverTheFocusIs) {
    TPixolanView& other = AddView();
    other.show();
    other.setFocus();
    // The test would prove nothing if the other view had not really received the focus.
    ASSERT_TRUE(WaitUntil([&] { return other.hasFocus(); }));
    ActionOf(bar, 1009).trigger();
    Opened(*ActionOf(bar, 1016).menu()).actions()[1]->trigger();
    EXPECT_GT(view.Zoom(), 100);
    EXPECT_TRUE(view.MouseInteractGeneral().Has(miSelectCircle));
    EXPECT_EQ(other.Zoom(), 100);
    EXPECT_FALSE(other.MouseInteractGeneral().Has(miSelectCircle));
}

TEST_F(Toolbars, BoxesShowAndChangeTheirValues) {
    view.SetZoom(250);
    EXPECT_EQ(BoxOf(bar, 1008).Face().Text, "250%");
    BoxOf(bar, 1008).click();
    EXPECT_EQ(view.Zoom(), 100);
    // At 99.6 the click must act as it does at 100. It fits the picture, which takes the zoom
    // beyond 150, where a click at 250 went back to 100.
    view.SetZoom(99.6);
    BoxOf(bar, 1008).click();
    EXPECT_GT(view.Zoom(), 150) << "fitted";

    // Two numbers are packed into one, the second in the last four digits. 300010 holds 30 and 10
    // and is shown as 30/10, while 1500060 holds 150 and 60 and shows just the first.
    view.BrushTool().SetBrushSize(300010);
    EXPECT_EQ(BoxOf(bar, 1039).Face().Text, "30/10");
    view.BrushTool().SetBrushSize(1500060);
    EXPECT_EQ(BoxOf(bar, 1039).Face().Text, "150");
    EXPECT_EQ(view.FillTool().ColorFillValue, BoxOf(bar, 1034).Face().Color);
    // One choice of colour reaches both the brush and the fill tool.
    ChooseRed(BoxOf(bar, 1034), [] {});
    EXPECT_EQ(view.BrushTool().BrushColor, clRed);
    EXPECT_EQ(view.FillTool().ColorFillValue, clRed);

    view.LayersAdd(pxsEllipse, TRect{10, 10, 90, 60}, clNavy, 3, clAqua);
    view.CurrentLayer()->SetBorderWidth(0);
    bar.SetButtons({ivbLayersStyle});
    EXPECT_EQ(BoxOf(bar, 2014).Face().Text, "-");
    // A border of width 0 would not show its new colour, so choosing one also raises the width to
    // 1. Both changes together make a single step to undo.
    ChooseRed(BoxOf(bar, 2013), [] {});
    EXPECT_EQ(BoxOf(bar, 2013).Face().Color, clRed);
    EXPECT_EQ(BoxOf(bar, 2014).Face().Text, "1");
    EXPECT_EQ(view.Proc().UndoCount(), 1);

    // OK without an edit changes nothing.
    view.SetModified(false);
    QTimer::singleShot(0, [] { qobject_cast<QDialog*>(QApplication::activeModalWidget())->accept(); });
    BoxOf(bar, 2014).click();
    EXPECT_FALSE(view.Modified());
}

TEST_F(Toolbars, WhoSelectsOrMeasuresMovesNoLayer) {
    bar.SetButtons({ivbMouseSelect, ivbMouseMeasure});
    for (const auto& [id, mode] : {std::pair(1016, miSelect), {1017, miMeasureLength}}) {
        // Set anew for both modes, because the first command empties it.
        view.SetMouseInteractLayers({mlMoveLayers, mlResizeLayers});
        ActionOf(bar, id).trigger();
        EXPECT_TRUE(view.MouseInteractLayers().IsEmpty()) << id;
        // Compares the whole set, so a mode left over from before would fail as well.
        EXPECT_TRUE(view.MouseInteractGeneral() == TPXMouseInteract{mode}) << id;
    }
}

TEST_F(Toolbars, ChoosingAShapeIsAStepOfTheHistory) {
    view.LayersAdd(pxsEllipse, TRect{10, 10, 90, 60}, clNavy, 3, clAqua);
    bar.SetButtons({ivbLayersProps, ivbImageEditUndo});
    auto& list = dynamic_cast<QComboBox&>(*bar.GetButton(0));
    EXPECT_EQ(list.count(), 124);
    EXPECT_EQ(list.currentIndex(), pxsEllipse);
    // Chooses the shapes 10 to 44, which makes 35 steps, more than the 30 that the history menu
    // lists below.
    for (int shape = 10; shape < 45; ++shape)
        emit list.activated(shape);
    // Delivers what has been posted to the list, so that the last choice has arrived when the
    // shape is read.
    QApplication::sendPostedEvents(&list);
    const auto shape = [&] { return int(static_cast<TPXShapeLayer&>(view.GetLayer(1)).Shape()); };
    EXPECT_EQ(shape(), 44);
    EXPECT_FALSE(Opened(*ActionOf(bar, 1045).menu()).actions().front()->isEnabled());
    const QList<QAction*> history = Opened(*ActionOf(bar, 1044).menu()).actions();
    ASSERT_EQ(history.size(), 30);
    // The newest step comes first. The third entry therefore takes back 44, 43 and 42 and leaves
    // 41.
    history[2]->trigger();
    EXPECT_EQ(shape(), 41);
    EXPECT_TRUE(WaitUntil([&] { return list.currentIndex() == 41; }));

    // The view is destroyed by its own change handler in the middle of an undo. The command must
    // come through that, and the toolbar must let go of the view and drop the shape list while
    // keeping the two history buttons.
    view.OnImageChange = [&](auto&) { delete &view; };
    EXPECT_NO_THROW(history[0]->trigger());
    EXPECT_TRUE(WaitUntil([&] { return !bar.GetAttachedControl() && IDs(bar) == "1044 1045"; }));
}

TEST_F(Toolbars, KeepTheirButtonsWhileOneOfThemRuns) {
    // Asks for other buttons while a command of the present ones is running. The rebuild has to
    // wait for the command to end, or it would free the action that is being triggered.
    bar.OnActionExecute = [&](void*, int, bool&) { bar.SetButtons({ivbImageOpen}); };
    view.OnActionExecute = [&](TPXView&, QObject&, int) {
        // Gives a delayed rebuild the chance to come too early; 1009 must still be found
        // afterwards.
        LetTimersRun();
        EXPECT_NO_THROW(ActionOf(bar, 1009));
    };
    ActionOf(bar, 1009).trigger();
    EXPECT_GT(view.Zoom(), 100);
    ExpectSoon("1000");
}

TEST_F(Toolbars, MayGoWhileAClickedButtonsCommandRuns) {
    // The guarded pointer turns null when the button is destroyed, which shows the moment of its
    // deletion.
    const QPointer<QWidget> button = bar.widgetForAction(&ActionOf(bar, 1009));
    view.OnActionExecute = [&](TPXView&, QObject&, int) { delete &bar; };
    // The events go straight to the button, so that its own mouse handler is on the stack when the
    // toolbar is deleted. The button has to outlive that handler and is freed later from the event
    // loop, and the zoom still takes place.
    for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
        QMouseEvent event(type, QPointF(5, 5), QPointF(5, 5), Qt::LeftButton, {}, {});
        QApplication::sendEvent(button, &event);
    }
    EXPECT_TRUE(button) << "freed inside its own handler";
    EXPECT_TRUE(WaitUntil([&] { return !button; }));
    EXPECT_GT(view.Zoom(), 100);
}

TEST_F(Toolbars, MayGoInAnyOfTheirHandlers) {
    // The first round deletes the toolbar while its buttons are being added. The second adds 30001
    // instead and deletes the toolbar when the state of that button is asked for.
    for (const bool whileBuilding : {true, false}) {
        const QPointer doomed = new TPixolanViewToolbar(&window);
        doomed->OnAddCustomButton = [&](void*, int before, TPXCustomButton& button) {
            if (before == 1009 && whileBuilding)
                delete doomed;
            else if (before == 1009)
                button = {true, 30001, "Mine", {}};
        };
        doomed->OnActionUpdate = [&](void*, int id, bool&) {
            if (id == 30001)
                delete doomed;
        };
        doomed->UpdateButtons();
        EXPECT_FALSE(doomed);
    }
}

TEST_F(Toolbars, CancelTheirDialogWhenTheWindowGoes) {
    auto* other = new QWidget;
    auto& doomed = *new TPixolanViewToolbar(other);
    doomed.SetAttachedPixolanView(&view);
    other->show();
    other->activateWindow();
    ASSERT_TRUE(WaitUntil([&] { return other->isActiveWindow(); }));
    const TColor before = view.BrushTool().BrushColor;
    // Red is set in the dialog but not accepted. Deleting the window also deletes the toolbar and
    // the box whose click is still running, so the click must return without applying the colour.
    QTimer::singleShot(0, [&] {
        qobject_cast<QColorDialog*>(QApplication::activeModalWidget())->setCurrentColor(Qt::red);
        delete other;
    });
    BoxOf(doomed, 1034).click();
    EXPECT_EQ(view.BrushTool().BrushColor, before);
}

TEST_F(Toolbars, DoNotTakeTheProgramsNumbersForTheirOwn) {
    bar.OnAddCustomButton = [](void*, int before, TPXCustomButton& button) {
        // The first member says whether to add the button, so it is added just once, before 1000.
        // It carries a number that the library also uses, as does the action added below, and
        // neither may be disabled as if it were the library's.
        button = {before == 1000, idShape, "Mine", {}};
    };
    bar.addAction("Also mine")->setData(int(idAlignment));
    bar.SetButtons({ivbImageOpen});
    EXPECT_TRUE(ActionOf(bar, idShape).isEnabled());
    EXPECT_TRUE(ActionOf(bar, idAlignment).isEnabled());
}

TEST_F(Toolbars, ForTextFindTheirEditor) {
    auto& editor = *new TPXRichEdit;
    auto& text = *new TPXRichEditToolbar;
    rows.addWidget(&editor);
    rows.addWidget(&text);
    text.show();
    // Nobody attached the editor; the toolbar found it in the same window.
    EXPECT_EQ(text.GetAttachedControl(), &editor);
    EXPECT_EQ(IDs(text), "6005 6006 6007 6008 | 6009 6010 6011 | 6013 6015 6014 6016 | 6017 6018 | "
                         "6031 6032 6033 6034 | 6020 6021 6022 6023 | 6026 6027 6028 6029 6030 6038");
    text.SetWideToolbar(false);
    for (const TBiDiMode direction : {bdLeftToRight, bdRightToLeft}) {
        editor.SetBiDiMode(direction); // exchanges left and right alignment
        // The narrow toolbar has one button that steps through the four alignments, going from 3
        // back to 0. Four clicks make a full round, so the second direction starts where the first
        // did. The same number is the place of the alignment in the menu.
        for (int click = 0; click < 4; ++click) {
            const auto next = TPXParaAlignment((editor.Paragraph().Alignment() + 1) % 4);
            ActionOf(text, 6012).trigger();
            EXPECT_EQ(editor.Paragraph().Alignment(), next) << direction;
            EXPECT_TRUE(Opened(*ActionOf(text, 6012).menu()).actions()[next]->isChecked());
        }
    }
    editor.SelAttributes().SetSize(17);
    EXPECT_EQ(BoxOf(text, 6006).Face().Size, "17");
}

// From left to right, the arrows look the same in every language.
TEST_F(Toolbars, ArrowsPointToTheirPicturesInAnArabicWindow) {
    bar.SetButtons({ivbImageSeek});
    // Keyed by the horizontal position, so that walking through the map goes from left to right
    // whatever the order of the actions.
    const auto row = [&](Qt::LayoutDirection direction) {
        bar.setLayoutDirection(direction);
        bar.UpdateLanguage();
        // Places the buttons immediately; their positions would otherwise still be those of the
        // previous direction.
        bar.layout()->activate();
        std::map<int, std::pair<int, QImage>> buttons;
        for (QAction* action : bar.actions())
            buttons[bar.widgetForAction(action)->x()] = {TCustomPixolanToolbar::ButtonID(*action),
                                                         action->icon().pixmap(24).toImage()};
        return buttons;
    };
    const auto usual = row(Qt::LeftToRight), mirrored = row(Qt::RightToLeft);
    // Also catches two buttons at the same position, since one would replace the other in the map.
    ASSERT_EQ(usual.size(), 4);
    ASSERT_EQ(mirrored.size(), 4);
    auto last = mirrored.rbegin();
    // Mirroring reverses the commands but not the pictures. The leftmost button of the mirrored
    // row has the command that is usually rightmost, yet shows the picture that usually stands on
    // the left, so numbers are compared from opposite ends and images from the same end.
    for (auto first = usual.begin(), same = mirrored.begin(); first != usual.end(); ++first, ++same, ++last) {
        EXPECT_EQ(first->second.first, last->second.first);
        EXPECT_EQ(first->second.second, same->second.second);
    }
}

// Records when the hover toolbar is shown and hidden. Position events are left out, because tests
// compare the exact sequence and repositioning would add entries to it.
class HoverToolbars : public TViewInWindow {
protected:
    std::vector<TPXHoverToolbarEventType> events;

    HoverToolbars() {
        view.OnHoverToolbar = [this](TPixolanView&, TPixolanViewHoverToolbar&,
                                     TPXHoverToolbarEventType event) {
            if (event != pxhtPosition)
                events.push_back(event);
        };
        view.SelectionBase = pxsbBitmap;
        view.SetAutoToolbars({pxvSelection, pxvLayerSelection});
        view.setFocus();
        WaitUntil([&] { return view.hasFocus(); });
    }
    bool Shows(TPXViewMode mode) {
        return WaitUntil([&] {
            // The screenless platform activates every window that it shows.
            window.activateWindow();
            return view.Toolbar() && view.Toolbar()->isVisible() && view.Toolbar()->ButtonMode() == mode;
        });
    }
};

TEST_F(HoverToolbars, StandAboveTheSelectionWhileThereIsOne) {
    EXPECT_FALSE(view.Toolbar());
    view.Select(50, 60, 250, 160);
    ASSERT_TRUE(Shows(pxvSelection));
    const QRect place = view.Toolbar()->geometry();
    // The middle of the upper edge of the selection: 50 and 250 give 150, at a height of 60. The
    // toolbar is centred there and ends four pixels above it.
    const TPoint middle = view.ClientToScreen({view.XBmp2Scr(150), view.YBmp2Scr(60)});
    EXPECT_NEAR(place.center().x(), middle.X, 2);
    EXPECT_EQ(place.y() + place.height(), middle.Y - 4);
    EXPECT_EQ(IDs(view.Toolbar()->Toolbar()), "1012 1013 1014 | 1025 1026 | 1031");
    EXPECT_TRUE(ActionOf(view.Toolbar()->Toolbar(), 1013).shortcut().isEmpty());

    // The narrower selection has its middle at 125, so the toolbar ought to move. It stays while
    // the mouse is over it and moves once the mouse has left.
    view.Select(50, 60, 200, 160);
    for (const bool underMouse : {true, false}) {
        view.Toolbar()->setAttribute(Qt::WA_UnderMouse, underMouse);
        view.Toolbar()->Reposition();
        EXPECT_EQ(view.Toolbar()->geometry() == place, underMouse);
    }

    view.Deselect();
    EXPECT_TRUE(WaitUntil([&] { return view.Toolbar()->isHidden(); }));
    // The second selection merely moved the toolbar, so there is one show and one hide.
    EXPECT_EQ(events, (std::vector{pxhtShow, pxhtHide}));

    settings.ImageEditingToolbar().SetWideToolbar(true);
    view.SetAutoToolbars({pxvEditing});
    EXPECT_TRUE(Shows(pxvEditing));
    // Number 1029 belongs to the wide set of buttons, so finding it shows that the setting reached
    // the hover toolbar.
    EXPECT_NO_THROW(ActionOf(view.Toolbar()->Toolbar(), 1029));
    settings.ImageEditingToolbar().SetWideToolbar(false);
}

TEST_F(HoverToolbars, WaitUntilALayerIsDrawnOverThePicture) {
    view.SetMouseInteractLayers({mlMoveLayers, mlCreateShapeLayers});
    // Uses one number for both coordinates, so the mouse moves along the diagonal of the picture.
    const auto mouse = [&](QEvent::Type type, int x, Qt::MouseButton button, Qt::MouseButtons held) {
        const QPointF place(view.XBmp2Scr(x), view.YBmp2Scr(x));
        QMouseEvent event(type, place, place, button, held, {});
        QApplication::sendEvent(&view, &event);
    };
    mouse(QEvent::MouseButtonPress, 20, Qt::LeftButton, Qt::LeftButton);
    mouse(QEvent::MouseMove, 90, Qt::NoButton, Qt::LeftButton);
    // The layer already exists while the mouse button is held. Even an explicit update must not
    // show the toolbar before the release, when the drawing is complete.
    ASSERT_EQ(view.LayersCount(), 2);
    view.UpdateAutoToolbar();
    EXPECT_FALSE(view.Toolbar());
    mouse(QEvent::MouseButtonRelease, 90, Qt::LeftButton, {});
    EXPECT_TRUE(Shows(pxvLayerSelection));
}

TEST_F(HoverToolbars, OfATextHideNoFieldOfItsDialog) {
    QDialog dialog;
    auto* tabs = new QTabWidget(&dialog);
    auto* editor = new TPXRichEdit;
    tabs->addTab(editor, "Text");
    tabs->resize(300, 100); // fields are below
    dialog.resize(300, 200);
    TPXRichEditHoverToolbar toolbar(editor);
    toolbar.SetAttachedRichEdit(editor);
    // The second place leaves about ten pixels under a dialog 200 high, too little for a toolbar,
    // so it has to find room elsewhere.
    for (const int y : {100, dialog.screen()->availableGeometry().bottom() - 210}) {
        dialog.move(100, y);
        dialog.show();
        toolbar.show();
        EXPECT_FALSE(toolbar.geometry().intersects(dialog.frameGeometry())) << y;
        toolbar.hide();
    }
}

TEST_F(HoverToolbars, OutlastWhateverChangesUnderTheirDialog) {
    view.LayersAdd(pxsEllipse, TRect{10, 10, 90, 60}, clNavy, 3, clAqua);
    ASSERT_TRUE(Shows(pxvLayerSelection));
    TPixolanViewToolbar& bar = view.Toolbar()->Toolbar();
    const QPointer<TPaintedBox> box = &BoxOf(bar, 2017);
    // While the dialog is open, the layer, the language and the attachment change, and each of
    // these could rebuild the toolbar. The box must survive because its click is still running;
    // the rebuild follows after the dialog.
    ChooseRed(*box, [&] {
        view.LayersAdd(pxlkText);
        settings.UpdateLanguage();
        bar.SetAttachedPixolanView(&view);
        LetTimersRun();
        EXPECT_TRUE(box);
    });
    // The colour goes to the layer that is current when the dialog closes, here the new text layer
    // and not the ellipse.
    EXPECT_EQ(view.CurrentLayer()->FillColor(), clRed);
    ASSERT_TRUE(Shows(pxvLayerSelection));
    EXPECT_TRUE(WaitUntil([&] { return bar.CurrentStateID() == pxlkText; }));
}

}

}
