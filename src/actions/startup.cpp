/*
 * Registers the offering of menus and toolbars as a start step.
 */
#include "foundation/startup.h"

#include "actions/pxxMenus.h"

namespace pixolan {

void AddActionsStartUp() {
    AddStartStep(TPXStartPlace::Others, OfferMenusAndToolbars, nullptr);
}

}
