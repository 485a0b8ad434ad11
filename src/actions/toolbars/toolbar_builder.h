// Makes the buttons of a toolbar by its plan.
#pragma once

#include "actions/pxxToolbars.h"

namespace pixolan {

// Only a standard button is what its ID says: the program may give its own any number.
enum class TPlacedAs : uint8_t { NotByToolbar, Standard, Custom };
TPlacedAs PlacedAs(const QAction& action);

// It walks the tables from their end, so the program's events are asked from right to left, and a button of
// the program's stands left of the one that it was asked for.
class TToolbarBuilder {
public:
    explicit TToolbarBuilder(TCustomPixolanToolbar& toolbar) : fBar(toolbar), fPlan(toolbar.fBuilt) {}
    // Raises EControlDestroyed when a handler frees the toolbar.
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

    // For the buttons, which outlive the builder.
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
