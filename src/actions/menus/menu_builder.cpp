/*
 * Turns a table of entries into a filled popup menu. Build walks the layout in order, puts its
 * choices to the program's handlers, and makes commands, submenus and custom items as it goes. A
 * command from the table is created with the menu as its owner, then bound, and only then added,
 * since adding it also updates it. Handlers run in the middle of this and may free the menu or the
 * control, so each question ends with a check that both still exist.
 */
#include "actions/menus/menu_builder.h"

#include <QActionGroup>
#include <QMenu>
#include <QStyle>

#include "actions/menus/button_icons.h"
#include "actions/pxxActions.h"
#include "actions/pxxMenus.h"
#include "foundation/pxwords.h"
#include "platform/controls/application.h"

namespace pixolan {

namespace {

QIcon MenuIcon(const QMenu& menu, int imageID) {
    const int hue = PXGlobalSettings().PopupMenuImageHue();
    const int size = menu.style()->pixelMetric(QStyle::PM_SmallIconSize, nullptr, &menu);
    return hue == NoMenuImages ? QIcon() : ButtonIcon(ImageIndexOf(imageID), menu, size, hue);
}

// Raises EControlDestroyed if a handler has freed the menu or its control.
template <typename Event, typename... Arguments>
void Ask(const TMenuBuilder& builder, Event TPXGlobalSettings::*event, Arguments&&... arguments) {
    // The builder holds plain references, which can't show that their object is gone; these
    // pointers become null when it is. The check comes after all handlers have run.
    const QPointer<QObject> menu(&builder.Menu), control(&builder.Control);
    TellAllSettings(event, arguments...);
    if (!menu || !control)
        throw EControlDestroyed();
}

void AddCustomItems(const TMenuBuilder& builder, int beforeID) {
    QMenu& menu = builder.Menu;
    const auto ask = [&](int id, TPXCustomButton& button) {
        Ask(builder, &TPXGlobalSettings::OnAddCustomPopupMenuItem, &menu, id, button);
    };
    for (const TPXCustomButton& custom : CustomButtonsBefore(beforeID, ask)) {
        if (custom.Caption == u"-") {
            menu.addSeparator();
            continue;
        }
        QAction* item = menu.addAction(MenuIcon(menu, custom.ImageID), custom.Caption);
        item->setToolTip(custom.Hint);
        item->setData(custom.ID);
        // Copies the ID because `custom` ends with the loop. The item can be a plain pointer,
        // since the connection ends with it.
        WhenTriggered(*item, [item, id = custom.ID] {
            bool handled = false;
            TellAllSettings(&TPXGlobalSettings::OnToolbarButtonExecute, item, id, handled);
        });
        bool handled = false;
        Ask(builder, &TPXGlobalSettings::OnToolbarButtonUpdate, item, custom.ID, handled);
    }
}

TPXAction& AddAdopted(const TMenuBuilder& builder, QMenu& menu, TNewAction make, int id) {
    TPXAction& action = *make(&menu);
    // Set before binding, so that Adopt can already read the ID.
    action.Tag = id;
    builder.Bind(action);
    AddMenuItem(menu, action);
    return action;
}

void AddEntry(const TMenuBuilder& builder, const TEntry& entry) {
    QMenu& menu = builder.Menu;
    if (entry.Kind == TEntry::DropDown) {
        QMenu& submenu = *menu.addMenu(MenuIcon(menu, entry.Icon), LookupMsgWord(entry.Word));
        submenu.menuAction()->setData(entry.ID);
        builder.FillSubmenu ? builder.FillSubmenu(submenu, entry.ID) : builder.AddGroup(submenu, entry.ID);
        return;
    }
    AddCustomItems(builder, entry.ID);
    TPXAction& action = AddAdopted(builder, menu, entry.New, entry.ID);
    if (action.ActionType() == pxaButton)
        action.setIcon(MenuIcon(menu, entry.Icon));
}

}

void ClearPopupMenu(QMenu& menu) {
    menu.clear();
    // Clearing deletes actions that the menu owns, but a submenu is a child widget with its own
    // action. Without this line, old submenus would pile up with each rebuild.
    qDeleteAll(menu.findChildren<QMenu*>(Qt::FindDirectChildrenOnly));
}

// Prefers the first letters of words, which are the easiest to find.
static int FindFreeLetter(const QString& text, const QString& taken) {
    for (const bool onlyFirst : {true, false})
        for (int i = 0; i < text.size(); ++i)
            if (text[i].isLetterOrNumber() && !taken.contains(text[i], Qt::CaseInsensitive) &&
                (!onlyFirst || i == 0 || text[i - 1] == ' '))
                return i;
    return -1;
}

void UnderlineLetters(QMenu& menu) {
    const auto letterOf = [](const QAction& item) {
        return QKeySequence::mnemonic(item.text()).toString().right(1);
    };
    // Collects the existing letters of all items first, so that a new one can't clash with an item
    // further down. Each submenu has its own set.
    QString taken;
    for (const QAction* item : menu.actions())
        taken += letterOf(*item);
    for (QAction* item : menu.actions()) {
        if (item->menu())
            UnderlineLetters(*item->menu());
        const QString text = item->text();
        if (const int place = FindFreeLetter(text, taken); place >= 0 && letterOf(*item).isEmpty()) {
            item->setText(QString(text).insert(place, '&'));
            taken += text[place];
        }
    }
}

void WhenTriggered(QAction& action, std::function<void()> work) {
    QObject::connect(&action, &QAction::triggered, [work = std::move(work)] {
        try {
            work();
        } catch (...) {
            ReportCaughtException();
        }
    });
}

void AddMenuItem(QMenu& menu, TPXAction& action) {
    action.setShortcuts(QList<QKeySequence>());
    // The control's state determines which item is checked. The group of one item only makes its mark round.
    if (action.ActionType() == pxaRadioButton) {
        auto* group = new QActionGroup(&action);
        // A strictly exclusive group would not let a click switch off its checked item.
        group->setExclusionPolicy(QActionGroup::ExclusionPolicy::ExclusiveOptional);
        group->addAction(&action);
    }
    menu.addAction(&action);
    action.Update();
}

void TMenuBuilder::Bind(TPXAction& action) const {
    if (Adopt)
        Adopt(action);
    else
        action.BindTo(&Control);
}

void TMenuBuilder::AddCommand(QMenu& menu, TNewAction make, int id) const {
    AddAdopted(*this, menu, make, id);
}

void TMenuBuilder::AddGroup(QMenu& submenu, int id) const {
    AddDropDownActions(submenu, id, [this](TPXAction& action) { Bind(action); });
}

void TMenuBuilder::Build(const TLayout& layout) const {
    ClearPopupMenu(Menu);
    AddCustomItems(*this, 0);
    bool separated = true, askedForLast = false;
    for (const TEntry& entry : layout.Entries) {
        if (entry.Kind == TEntry::Separator) {
            // For A, separator, B, separator, C with B left out, the first separator is added and
            // sets the flag, B leaves it set, and the second separator is skipped. The flag starts
            // as true, which drops a separator at the top.
            if (!std::exchange(separated, true))
                Menu.addSeparator();
        } else if (entry.Kind == TEntry::CustomItems) {
            AddCustomItems(*this, entry.ID);
            askedForLast = true;
        } else if (layout.Applies(entry)) {
            bool include = layout.Wants(entry);
            // Handlers can change `include` either way, even for an entry whose group isn't
            // wanted. An entry that fails Applies is never offered to them.
            Ask(*this, &TPXGlobalSettings::OnAddPopupMenuItem, &Control, MenuID, entry.ID, include);
            if (include)
                AddEntry(*this, entry);
            separated = separated && !include;
        }
    }
    if (!askedForLast)
        AddCustomItems(*this, LastCustomItems.ID);
}

}
