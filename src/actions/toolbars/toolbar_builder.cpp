/*
 * Fills a toolbar with buttons according to a plan and carries out the clicks on those that are
 * not plain commands. A rebuild frees the actions placed earlier, works from the end of the
 * toolbar to its start and collects the new actions in fPlaced, which enter the toolbar together
 * at the end. On the way, handlers may add or refuse buttons or even free the toolbar, which ends
 * the rebuild with EControlDestroyed. The callbacks of the buttons run long after that, so they
 * hold the toolbar and an ID, not the builder.
 */
#include "actions/toolbars/toolbar_builder.h"

#include <QAbstractItemView>
#include <QCursor>
#include <QMenu>
#include <QToolButton>
#include <QWidgetAction>

#include "actions/commands/action.h"
#include "actions/menus/button_icons.h"
#include "actions/menus/menu_builder.h"
#include "actions/pxxMenus.h"
#include "actions/toolbars/painted_box.h"
#include "actions/toolbars/special_controls.h"
#include "dialogs/forms/list_items.h"
#include "foundation/pxwords.h"
#include "platform/controls/application.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

constexpr int ButtonMargin = 6; // pixels by which a button is higher than its picture
constexpr TColor SampleShapeColor = 0x3539E5;
// The dynamic property that tells the actions of a rebuild from those that the program has added.
constexpr char PlacedMark[] = "placedByToolbar";

// These buttons open their menu wherever they are clicked, so they get neither a click handler nor
// the event filter.
bool OnlyDropsDown(int id) {
    return id == idArrangeLayers || id == idMoveLayers;
}

QString SelectingHelp() {
    return PXGlobalSettings().MsgLanguage_IfEnglish(
        QStringLiteral("\nHold down the Shift key to add to the existing selection"
                       "\nHold down the Alt key to lock the aspect ratio"),
        {});
}

// Whether the two halves of a button do different things.
bool StepsSize(int id) {
    return id == idBrushSize || id == idBorderStep || id == idLayerFontStep || id == idEditorFontStep;
}

QString SteppingHelp() {
    return PXGlobalSettings().MsgLanguage_IfEnglish(
        QStringLiteral("\nClick on the upper half to increase it, on the lower half to decrease it"
                       "\nHold down the Shift key to type a value"),
        {});
}

}

// An action without the mark gives 0. NotByToolbar must keep that value, or a rebuild would free
// the program's own actions.
TPlacedAs PlacedAs(const QAction& action) {
    return TPlacedAs(action.property(PlacedMark).toInt());
}

// The arguments are passed on as lvalues and not forwarded, so the shared handler sees what the
// toolbar's own handler has written, and the caller gets the final value. Throws if a handler has
// freed the toolbar, as no caller could go on with fBar.
template <typename Event, typename... Arguments>
void TToolbarBuilder::Ask(Event own, Event TPXGlobalSettings::*shared, Arguments&&... arguments) {
    const QPointer<QObject> alive(&fBar);
    if (own)
        own(&fBar, arguments...);
    if (alive)
        TellAllSettings(shared, &fBar, arguments...);
    if (!alive)
        throw EControlDestroyed();
}

void TToolbarBuilder::Rebuild() {
    // Actions that the program has added itself are kept.
    for (QAction* action : fBar.actions()) {
        if (PlacedAs(*action) == TPlacedAs::NotByToolbar)
            continue;
        // Qt would free the button some time later, and until then a screen reader would find it.
        QWidget* button = qobject_cast<QWidgetAction*>(action) ? nullptr : fBar.widgetForAction(action);
        // The button had to be looked up before this, as a removed action has none. A
        // QWidgetAction owns its widget, which is freed along with it.
        fBar.removeAction(action);
        delete button;
        delete action;
    }
    // Also runs if a handler raises, as the next rebuild frees only what is in the toolbar.
    const TControlScope end(fBar, [this] {
        // What is left in the toolbar belongs to the program, and the new actions go before it. If
        // nothing is left, value(0) is null and they are appended.
        fBar.insertActions(fBar.actions().value(0), fPlaced);
        for (QAction* action : std::as_const(fPlaced)) {
            // Buttons exist only once their actions are inserted, so they are set up here. Qt
            // gives a button whose action has a menu a separate arrow; InstantPopup removes that
            // division.
            auto* button = qobject_cast<QToolButton*>(fBar.widgetForAction(action));
            if (button && action->menu() && OnlyDropsDown(TCustomPixolanToolbar::ButtonID(*action)))
                button->setPopupMode(QToolButton::InstantPopup);
            else if (button)
                button->installEventFilter(&fBar);
        }
    });
    // Placed first and therefore at the far end, since Place puts each action before the earlier
    // ones. For the same reason the first layout ends up behind the others, and the buttons for ID
    // 0 come at the very start.
    PlaceCustomButtons(-1);
    for (const TLayout& layout : fPlan.Layouts) {
        for (auto entry = layout.Entries.rbegin(); entry != layout.Entries.rend(); ++entry)
            Add(layout, *entry);
        fSeparatorDue = true;
    }
    PlaceCustomButtons(0);
}

void TToolbarBuilder::Add(const TLayout& layout, const TEntry& entry) {
    const bool boxRefused = entry.Kind == TEntry::Box && !fPlan.Boxes;
    if (entry.Kind == TEntry::Separator)
        fSeparatorDue = true;
    // A box that the settings don't allow is replaced by its command, if it has one.
    if (entry.Kind == TEntry::Separator || !layout.Applies(entry) || (boxRefused && !entry.New))
        return;
    bool include = layout.Wants(entry);
    Ask(fBar.OnAddButton, &TPXGlobalSettings::OnAddToolbarButton, fPlan.ToolbarID, entry.ID, include);
    if (!include)
        return;
    if (entry.Kind == TEntry::Command || boxRefused) {
        TPXAction& command = *NewCommand(entry);
        Place(&command);
        if (layout.Facts.Has(ifPdf))
            PreferDocuments(command);
    } else if (entry.Kind == TEntry::DropDown) {
        Place(NewDropDown(entry));
    } else {
        Place(entry.Kind == TEntry::Box ? NewBox(entry) : NewShapeList(entry));
    }
    PlaceCustomButtons(entry.ID);
}

// A separator is only noted as due and is created with the next action, so none can stand at
// either end or next to another. With A, separator, B and B refused, fPlaced is still empty when A
// arrives, and the separator is dropped. The flag is cleared before the nested call, which would
// otherwise recurse without end.
void TToolbarBuilder::Place(QAction* action, TPlacedAs kind) {
    if (std::exchange(fSeparatorDue, false) && !fPlaced.isEmpty()) {
        auto* separator = new QAction(&fBar);
        separator->setSeparator(true);
        Place(separator);
    }
    action->setProperty(PlacedMark, int(kind));
    fPlaced.prepend(action);
}

// The new buttons stand directly before the button with this ID, which must already be placed. If
// a handler refuses that button, Add doesn't get here and its custom buttons are left out too.
void TToolbarBuilder::PlaceCustomButtons(int beforeID) {
    const auto ask = [this](int id, TPXCustomButton& button) {
        Ask(fBar.OnAddCustomButton, &TPXGlobalSettings::OnAddCustomToolbarButton, id, button);
    };
    for (const TPXCustomButton& custom : CustomButtonsBefore(beforeID, ask)) {
        auto* action = new QAction(fBar.Icon(custom.ImageID), custom.Caption, &fBar);
        action->setToolTip(custom.Hint);
        action->setData(custom.ID);
        WhenTriggered(*action, [&bar = fBar, action, id = custom.ID] { bar.DoButtonExecute(*action, id); });
        Place(action, TPlacedAs::Custom);
    }
}

// Commands

void TToolbarBuilder::Adopt(TCustomPixolanToolbar& bar, TPXAction& command) {
    // This is the control that was attached explicitly, not one that the toolbar has found by
    // itself.
    command.BindTo(bar.fControl);
    command.OnExecute = [&bar](TPXAction& action, bool& handled) {
        handled = bar.DoButtonExecute(action, action.Tag);
    };
    command.OnUpdate = [&bar](TPXAction& action, bool& handled) {
        handled = bar.DoButtonUpdate(action, action.Tag);
    };
    // After a command has run, a mode or a value that a toolbar shows may have changed.
    QObject::connect(&command, &QAction::triggered, [] { PXGlobalSettings().UpdateToolbars(false); });
}

TPXAction* TToolbarBuilder::NewCommand(const TEntry& entry) {
    TPXAction* command = entry.New(&fBar);
    command->Tag = entry.ID;
    command->ImageIndex = ImageIndexOf(entry.Icon);
    command->setIcon(fBar.Icon(entry.Icon));
    if (StepsSize(entry.ID))
        command->setToolTip(command->toolTip() + SteppingHelp());
    if (!fBar.fKeyboardShortcuts)
        command->setShortcuts(QList<QKeySequence>());
    // Only the menu is added here; a click beside the arrow still runs the command.
    if (fPlan.Histories && (entry.ID == idUndo || entry.ID == idRedo))
        command->setMenu(MenuOf(entry.ID));
    Adopt(fBar, *command);
    return command;
}

// Drop-down buttons

QAction* TToolbarBuilder::NewDropDown(const TEntry& entry) {
    const QString caption = LookupMsgWord(entry.Word) + (entry.ID == idSelect ? SelectingHelp() : QString());
    // Looks up the button at the time of the click, as it doesn't exist yet while the action is
    // being made.
    const auto click = [&bar = fBar, id = entry.ID](QAction* button) {
        Click(bar, *bar.widgetForAction(button), id, false);
    };
    QAction* action = nullptr;
    // A plain action that carries its ID as data, by which RefreshControls finds it and updates
    // its icon. The other drop-downs are commands that carry the ID in their tag, have no data and
    // are skipped there.
    if (entry.ID == idAlignment) {
        action = new QAction(&fBar);
        action->setData(entry.ID);
        QObject::connect(action, &QAction::triggered, [=] { click(action); });
    } else {
        auto* command = new TViewDropDown(&fBar);
        command->Tag = entry.ID;
        command->BindTo(fPlan.Control);
        if (!OnlyDropsDown(entry.ID))
            command->Click = [=] { click(command); };
        action = command;
    }
    action->setIcon(fBar.Icon(entry.Icon));
    action->setText(caption);
    action->setToolTip(caption);
    action->setMenu(MenuOf(entry.ID));
    return action;
}

// The toolbar keeps one menu for each ID and reuses it after a rebuild, since an action doesn't
// own its menu. The signals are therefore connected only when the menu is created; otherwise each
// rebuild would add another call of FillMenu.
QMenu* TToolbarBuilder::MenuOf(int id) {
    QMenu*& menu = fBar.fPopupMenus[id];
    if (!menu) {
        menu = new QMenu(&fBar);
        QObject::connect(menu, &QMenu::aboutToShow, [&bar = fBar, menu, id] { FillMenu(bar, *menu, id); });
        // Qt doesn't tell the button that the mouse has left it for its menu, so it would stay highlighted.
        QObject::connect(menu, &QMenu::aboutToHide, &fBar, [&bar = fBar] {
            for (QToolButton* button : bar.findChildren<QToolButton*>())
                if (button->underMouse() && !button->rect().contains(button->mapFromGlobal(QCursor::pos())))
                    button->setAttribute(Qt::WA_UnderMouse, false);
        });
    }
    return menu;
}

// The commands of a group are kept, as some remember the mode that they have replaced.
void TToolbarBuilder::FillMenu(TCustomPixolanToolbar& bar, QMenu& menu, int id) {
    if (FillSpecialMenu(id, menu, TServed(bar.GetAttachedControl())))
        return;
    if (menu.isEmpty())
        AddDropDownActions(menu, id, [&](TPXAction& command) { Adopt(bar, command); });
    // The menu may have been filled for another control, so its commands are bound again and
    // updated before they are shown.
    for (QAction* action : menu.actions()) {
        if (auto* command = dynamic_cast<TPXAction*>(action)) {
            command->BindTo(bar.fControl);
            command->Update();
        }
    }
}

// Boxes and the list of shapes

void TToolbarBuilder::Click(TCustomPixolanToolbar& bar, QWidget& control, int id, bool askFirst) {
    const QPointer<QObject> alive(&control);
    // While this is held, UpdateButtons only postpones a rebuild, which would free the control in
    // the middle of its click.
    const TControlScope busy = bar.Busy();
    try {
        // The result is also true if a handler has freed the toolbar, so nothing after this may
        // touch it.
        if (askFirst && bar.DoButtonExecute(control, id))
            return;
        const int reported = ClickSpecialControl(id, control, TServed(bar.GetAttachedControl()));
        if (alive && reported != 0)
            bar.DoButtonExecute(control, reported);
        // Looked up again, as the handler above may have attached or destroyed a view.
        TPixolanView* view = alive && reported != 0 ? TServed(bar.GetAttachedControl()).View.data() : nullptr;
        if (view)
            view->Fire(view->OnActionExecute, *view, control, reported);
    } catch (const EControlDestroyed&) {
        // The view or the toolbar was destroyed by a handler, or while a dialog was open.
    } catch (...) {
        ReportCaughtException();
    }
    // The control lives inside the toolbar, so if it still exists, the toolbar does too.
    if (alive)
        bar.RefreshControls();
    PXGlobalSettings().UpdateToolbars(false);
}

QAction* TToolbarBuilder::Hold(QWidget* widget, const TEntry& entry) {
    const QString hint = LookupMsgWord(entry.Word);
    // The margin is not scaled: at a scaling of 1.5 the icons are 36 pixels high and the widget
    // 42.
    widget->setFixedSize(qRound(entry.Width * fBar.fScaling), fBar.iconSize().height() + ButtonMargin);
    widget->setToolTip(hint);
    widget->setAccessibleName(hint);
    // A click must not take the keyboard focus away from the view or the editor.
    widget->setFocusPolicy(Qt::NoFocus);
    auto* action = new QWidgetAction(&fBar);
    action->setDefaultWidget(widget);
    action->setData(entry.ID);
    return action;
}

QAction* TToolbarBuilder::NewBox(const TEntry& entry) {
    auto* box = new TPaintedBox(fBar.fScaling);
    box->Face = [&bar = fBar, box, id = entry.ID] {
        const bool handled = bar.DoButtonUpdate(*box, id);
        const TBoxFace face = FaceOfBox(id, TServed(bar.GetAttachedControl()));
        // If a handler has taken over the update, the view's value is not shown. A swatch remains
        // a swatch, with its other members at their defaults.
        return !handled ? face : face.Kind == TBoxFace::Swatch ? TBoxFace{TBoxFace::Swatch} : TBoxFace{};
    };
    QObject::connect(box, &QAbstractButton::clicked,
                     [&bar = fBar, box, id = entry.ID] { Click(bar, *box, id, true); });
    return Hold(box, entry);
}

QAction* TToolbarBuilder::NewShapeList(const TEntry& entry) {
    auto* list = new TPXOwnerDrawComboBox(fBar.iconSize().height());
    for (const TPXWording& name : ShapeNames())
        list->addItem(name.Text());
    list->setMaxVisibleItems(16);
    // The long names need more room than the closed list has.
    list->view()->setMinimumWidth(qRound(1.7 * entry.Width * fBar.fScaling));
    // The row number is used as the shape, so ShapeNames must follow the order of TPXShape.
    list->OnDrawItem = [](TCanvas& canvas, const TRect& rect, int index, bool enabled) {
        DrawShapeComboItem(canvas, rect, enabled, true, SampleShapeColor, TPXShape(index));
    };
    const auto choose = [&bar = fBar, list](int index) {
        // The call is queued, and a refresh may have changed the list since the choice. Click gets
        // the list but not the index, so the list must hold the choice again. This doesn't emit
        // activated, which is sent only for choices by the user.
        list->setCurrentIndex(index);
        Click(bar, *list, idShape, true);
    };
    // Queued, as the list accesses itself after its signal, and a handler may free the toolbar.
    QObject::connect(list, &QComboBox::activated, list, choose, Qt::QueuedConnection);
    return Hold(list, entry);
}

}
