/*
 * Tests the popup menus of views, editors and grids. A build function fills the fixture's one menu
 * from a set of buttons, and IDs turns the result into a string of item IDs with | for separators,
 * which is compared with the expected menu. The same menu is built again and again, so a build has
 * to replace what the one before it left. Handlers on the settings can add or drop items and hear
 * of clicks.
 */
#include "actions/pxxMenus.h"

#include <QApplication>
#include <QContextMenuEvent>
#include <QLineEdit>
#include <QPainter>
#include <QTimer>
#include <gmock/gmock.h>

#include "actions/button_lists.h"
#include "actions/menus/button_icons.h"
#include "actions/pxxActionsMulti.h"
#include "layers/pxxRichEdit.h"
#include "multiview/layer_mview.h"
#include "multiview/pxxFolderMView.h"
#include "viewer/layers/plain_text_editor.h"

namespace pixolan {
namespace {

class PopupMenus : public TViewInWindow {
protected:
    QMenu menu;

    std::string Built(TPixolanViewButtons buttons) {
        // The 77 is the menu ID that arrives as menuID in the settings' handler for popup items.
        BuildViewPopupMenu(menu, view, buttons, 77);
        return IDs(menu);
    }
};

TEST_F(PopupMenus, FollowWhatTheViewShows) {
    EXPECT_EQ(Built(settings.ImageEditingPopupMenu()),
              "1009 1010 1011 | 1012 1013 1014 | 1020 1021 1025 | 1044 1045 |");
    EXPECT_EQ(Built({ivbMouseSelect, ivbImagePrint}), "1016 | 1007");
    view.LayersAdd(TPoint{10, 10}, TPoint{90, 40}, clRed, 2);
    EXPECT_EQ(Built(settings.LayerSelectionPopupMenu()),
              "2012 2016 | 2036 2037 2038 2039 2045 2046 2047 | 2018 2019 | 2024 |");
    Built({ivbLayersMoveAndAlign});
    EXPECT_FALSE(ActionOf(menu, 2048).isEnabled()) << "a line can't go below the background";
    view.LayersAdd(pxlkShape);
    Built({ivbLayersMoveAndAlign});
    EXPECT_TRUE(ActionOf(menu, 2048).isEnabled());
    EXPECT_FALSE(ActionOf(menu, 2053).isEnabled());
    view.SetLayersCurrentEx(1, true, true, true);
    Built({ivbLayersMoveAndAlign});
    EXPECT_TRUE(ActionOf(menu, 2048).isEnabled()) << "it can come forward";

    // For a document the same buttons give other items: ivbMouseSelect, which gave 1016 for the
    // picture, now gives 1501.
    ShowDocument();
    EXPECT_EQ(Built(settings.PdfViewingPopupMenu()), "1009 1010 1011 1509 | 1511 1513 1512 1513 | 1007");
    EXPECT_EQ(ActionOf(menu, 1007).text(), "Print...");
    EXPECT_EQ(Built({ivbMouseSelect, ivbImageEditRotate, ivbImageEditOther, ivbLayersEdit}),
              "1501 | 1020 1021 1505 |");
}

TEST_F(PopupMenus, PicturesOfWhatIsDisabledStepBack) {
    for (const QColor ground : {QColor(240, 240, 240), QColor(40, 42, 44)}) {
        QWidget widget;
        widget.setPalette(QPalette(ground));
        const QIcon icon = ButtonIcon(ImageIndexOf(2017), widget, 24, 0);
        // Adds up how far the grey value of each of the 24 by 24 pixels lies from that of the
        // ground. A disabled icon must stay below 70 percent of the normal sum, on a light ground
        // and on a dark one alike.
        const auto contrast = [&](QIcon::Mode mode) {
            QImage shown(24, 24, QImage::Format_RGB32);
            shown.fill(ground);
            QPainter(&shown).drawPixmap(0, 0, icon.pixmap({24, 24}, mode));
            int sum = 0;
            for (int y = 0; y < 24; ++y)
                for (int x = 0; x < 24; ++x)
                    sum += std::abs(qGray(shown.pixel(x, y)) - qGray(ground.rgb()));
            return sum;
        };
        EXPECT_LT(contrast(QIcon::Disabled), 0.7 * contrast(QIcon::Normal)) << ground.lightness();
    }
}

TEST_F(PopupMenus, TellTheViewWhichCommandWasChosen) {
    std::vector<int> told;
    view.OnActionExecute = [&](TPXView&, QObject&, int id) { told.push_back(id); };
    Built({ivbImageZoom, ivbMouseMeasure});
    ActionOf(menu, 1009).trigger();
    for (QAction* measure : Opened(*ActionOf(menu, 1017).menu()).actions().first(2))
        measure->trigger();
    // The view is told the IDs of the commands, which differ from those of the items: item 1009
    // reports 22, and the first two in the submenu of 1017 report 184 and 185.
    EXPECT_THAT(told, testing::ElementsAre(22, 184, 185));
}

TEST_F(PopupMenus, UnderlineALetterForEachItem) {
    Built({ivbImageClipboard, ivbImageEditColors, ivbImageEditFlip, ivbMouseSelect, ivbImageEditUndo});
    QAction& own = *menu.addAction("Put it &Below");
    UnderlineLetters(menu);
    // A second run must not add further marks: letters already underlined stay, whether the
    // program set them or the first run did.
    UnderlineLetters(menu);
    TPXAction::UpdateAll(); // some commands update their texts
    EXPECT_EQ(own.text(), "Put it &Below");
    EXPECT_EQ(ActionOf(menu, 1012).text(), "&Cut");
    // Gives the key sequence of each item's letter, or an empty string for an item without one.
    // Letters need to be unique only within a menu, so the submenu is checked by itself.
    const auto keys = [](const QMenu& of) {
        QStringList letters;
        for (const QAction* item : of.actions())
            if (!item->isSeparator())
                letters += QKeySequence::mnemonic(item->text()).toString();
        return letters;
    };
    for (const QMenu* each : {&menu, ActionOf(menu, 1016).menu()}) {
        EXPECT_FALSE(keys(*each).contains(QString()));
        EXPECT_EQ(keys(*each).removeDuplicates(), 0);
    }
}

TEST_F(PopupMenus, TakeTheProgramsItemsAndLeaveItsActionsAlone) {
    // The view owns this action, not the menu. QPointer becomes null when its object is deleted,
    // so the check at the end shows that rebuilding the menu merely takes the action out.
    const QPointer<QAction> programs = new QAction(&view);
    menu.addAction(programs);
    settings.OnAddPopupMenuItem = [&](void*, int menuID, int id, bool& include) {
        include = menuID == 77 && include && id != 1013;
    };
    settings.OnAddCustomPopupMenuItem = [](void*, int before, TPXCustomButton& item) {
        if (before == 0 || before == 30000) // would go on for ever if it was allowed to
            item = {true, 30000, "First", {}};
        else if (before == 1014)
            item = {true, 30001, "-", {}};
    };
    int clicked = 0;
    settings.OnToolbarButtonExecute = [&](void*, int id, bool&) { clicked = id; };
    // Item 30000 shows once although the handler would offer it again, 1013 is missing, and the
    // caption "-" has become the separator before 1014.
    EXPECT_EQ(Built({ivbImageClipboard, ivbImageEditTools}),
              "30000 1012 | 1014 | 1035 1036 1037 1042 1038 1041 1043 |");
    ActionOf(menu, 30000).trigger();
    EXPECT_EQ(clicked, 30000);
    EXPECT_TRUE(ActionOf(menu, 1012).shortcut().isEmpty());

    settings.OnAddCustomPopupMenuItem = nullptr;
    EXPECT_EQ(Built({}), "");
    // The submenus of the former build must be deleted with their items, or they would pile up as
    // children of the menu.
    EXPECT_TRUE(menu.findChildren<QMenu*>().isEmpty());
    EXPECT_TRUE(programs);
}

TEST_F(PopupMenus, OfEditorsLeaveOutWhatPlainTextLacks) {
    TPXEdit plain;
    TPXRichEdit rich;
    QLineEdit other;
    BuildRichEditPopupMenu(menu, plain, settings.TextEditorPopupMenu());
    EXPECT_EQ(IDs(menu), "6026 | 6020 6021 6022 6025 6024 | 6019 |");
    plain.SetText("some words");
    ActionOf(menu, 6019).trigger();
    EXPECT_EQ(plain.textCursor().selectedText(), "some words");
    BuildRichEditPopupMenu(menu, rich, settings.RichEditorPopupMenu());
    EXPECT_EQ(IDs(menu), "6026 6027 | 6020 6021 6022 6023 | 6019 |");
    // A QLineEdit is neither of the two editors above, so its menu stays empty.
    BuildRichEditPopupMenu(menu, other, settings.RichEditorPopupMenu());
    EXPECT_EQ(IDs(menu), "");
}

TEST_F(PopupMenus, GoWithTheEditorThatShowsThem) {
    auto* edit = new TPXEdit(&window);
    // Runs once events are processed, while the menu is open, and deletes the editor under it. The
    // exchange sets the pointer to null, by which the wait below can tell that this has happened.
    QTimer::singleShot(0, edit, [&] {
        EXPECT_TRUE(QApplication::activePopupWidget());
        delete std::exchange(edit, nullptr);
    });
    QContextMenuEvent event(QContextMenuEvent::Mouse, {}, {});
    QApplication::sendEvent(edit->viewport(), &event);
    EXPECT_TRUE(WaitUntil([&] { return !edit; }));
    EXPECT_FALSE(QApplication::activePopupWidget());
}

TEST_F(PopupMenus, OfGridsOfferWhatTheirKindAndStyleAllow) {
    TPixolanMView grid;
    TPixolanFolderMView folder;
    grid.SetEnableMultiSelect(true);
    grid.AppendImage(TPXBitmap(20, 10, clRed));
    // The plain grid is offered the folder items too but leaves them out: none of the IDs from
    // 4005 on appears.
    BuildMViewPopupMenu(menu, grid,
                        settings.MViewSelectionPopupMenu() + settings.FolderMViewSelectionPopupMenu(), 0);
    EXPECT_EQ(IDs(menu), "3000 | 3006 3007 |");
    BuildMViewPopupMenu(menu, folder, settings.FolderMViewSelectionPopupMenu(), 0);
    EXPECT_EQ(IDs(menu), "4005 4006 | 3006 3007 | 4007 4008 4009 | 4014 |");
    EXPECT_TRUE(dynamic_cast<TPixolanMViewProcAction&>(ActionOf(menu, 3007)).AutoSaveChanges);

    BuildMViewPopupMenu(menu, grid, settings.MViewDefaultPopupMenu(), 0);
    EXPECT_EQ(IDs(menu), "3001 3004 |");
    ActionOf(menu, 3001).menu()->actions().back()->trigger();
    BuildMViewPopupMenu(menu, grid, settings.MViewDefaultPopupMenu(), 0);
    EXPECT_EQ(IDs(menu), "3001 3002 3004 |");
}

TEST_F(PopupMenus, OfALayerListWorkOnItsOwnViewOnly) {
    TPixolanView& second = AddView();
    view.LayersAdd(pxlkShape);
    second.LayersAdd(pxlkShape);
    // The focus goes to the view that the list is not attached to. A command that went by the
    // focus would remove the shape from this view, and the counts of 2 and 1 would be the other
    // way round.
    view.setFocus();
    ASSERT_TRUE(WaitUntil([&] { return view.hasFocus(); }));
    TPixolanLayerMView list(&window);
    BuildLayerMViewPopupMenu(menu, list, settings.LayerMViewSelectionPopupMenu(), 0);
    EXPECT_EQ(IDs(menu), "5003 5004 5005 | 5006 5007 | 5008 | 5009 |");
    EXPECT_FALSE(ActionOf(menu, 5004).isEnabled());

    list.SetAttachedPixolanView(&second);
    BuildLayerMViewPopupMenu(menu, list, {ilbLayersEdit, ilbLayersEditCurrent}, 0);
    ActionOf(menu, 5004).trigger();
    EXPECT_EQ(view.LayersCount(), 2);
    EXPECT_EQ(second.LayersCount(), 1);
    EXPECT_EQ(ActionOf(menu, 5000).menu()->actions().size(), 6);
}

TEST_F(PopupMenus, ComeUpByTheViewsMode) {
    int menuID = 0;
    settings.OnAddPopupMenuItem = [&](void*, int id, int, bool&) { menuID = id; };
    view.PopupMenus = {pxvViewing, pxvPdfViewing};
    const auto askByKey = [&] {
        QContextMenuEvent event(QContextMenuEvent::Keyboard, {}, {});
        QApplication::sendEvent(&view, &event);
        ASSERT_TRUE(QApplication::activePopupWidget());
        QApplication::activePopupWidget()->close();
    };
    askByKey();
    EXPECT_EQ(menuID, 11000);
    // The key opens the menu of the selected object, wherever it lies and whatever is in the middle of the
    // view.
    view.PopupMenus.Include(pxvLayerSelection);
    view.LayersAdd(pxlkShape, 5, 5, 20, 20);
    askByKey();
    EXPECT_EQ(menuID, 11004);
    // Takes the selected object away, so that the document alone decides which menu comes up.
    view.LayersRemove(1);
    ShowDocument();
    askByKey();
    EXPECT_EQ(menuID, 11005);
}

}

}
