// Creates the buttons of a toolbar according to its plan.
#pragma once

#include "actions/pxxToolbars.h"

namespace pixolan {

// Only standard buttons can be recognised by their IDs, as the program may give its own buttons any number.
enum class TPlacedAs : uint8_t { NotByToolbar, Standard, Custom };
TPlacedAs PlacedAs(const QAction& action);

// Goes through the tables from the end, so the program's events are called from right to left, and a button
// that the program adds is placed left of the one that the event was called for.
class TToolbarBuilder {
public:
    explicit TToolbarBuilder(TCustomPixolanToolbar& toolbar) : fBar(toolbar), fPlan(toolbar.fBuilt) {}
    // Raises EControlDestroyed if a handler frees the toolbar.
    void Rebuild();

private:
    void Add(const TLayout& layout, const TEntry& entry);
    void Place(QAction* action, TPlacedAs kind = TPlacedAs::Standard);
    void PlaceCustomButtons(int beforeID);
    TPXAction* NewCommand(const TEntry& entry);
    QAction* NewDropDown(const TEntry& entry);
    QAction* NewBox(const TEntry& entry);
    QAction* NewShapeList(const TEntry& entry);
    QAction* Hold(QWidget* widget, const TEntry& entry);
    QMenu* MenuOf(int id);

    // Static, as the buttons that call them outlive the builder.
    static void Adopt(TCustomPixolanToolbar& bar, TPXAction& command);
    static void FillMenu(TCustomPixolanToolbar& bar, QMenu& menu, int id);
    static void Click(TCustomPixolanToolbar& bar, QWidget& control, int id, bool askFirst);

    // Calls the toolbar's handler, then those of the settings.
    template <typename Event, typename... Arguments>
    void Ask(Event own, Event TPXGlobalSettings::*shared, Arguments&&... arguments);

    TCustomPixolanToolbar& fBar;
    const TCustomPixolanToolbar::TPlan& fPlan;
    QList<QAction*> fPlaced;
    bool fSeparatorDue = false;
};

}
