/*
 * Fills a view's popup menu from a table, with hooks that fit the commands and submenus to the
 * view's state.
 */
#include <QMenu>

#include "actions/menus/catalogue.h"
#include "actions/menus/menu_builder.h"
#include "actions/pxxActions.h"
#include "actions/pxxMenus.h"
#include "foundation/pxwords.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

bool SubmenuEnabled(TPixolanView& view, int id) {
    // Only a picture can take the place of the background.
    const int lowest = view.CurrentLayer()->Kind() == pxlkImage ? 0 : 1;
    // With two layers, a selection and layer 1 current, both 1 > 1 and 1 < 1 fail, so there is
    // nowhere to move. If layer 1 is an image, `lowest` is 0 and the submenu is enabled.
    if (id == idArrangeLayers)
        return view.LayersSelCount(true) > 0 &&
               (view.LayersCurrent() > lowest || view.LayersCurrent() < view.LayersCount() - 1);
    return id != idMoveLayers || view.LayersSelCount(true) > 1;
}

}

void BuildViewPopupMenu(QMenu& menu, TPixolanView& view, TPixolanViewButtons buttons, int menuID) {
    TMenuBuilder builder{menu, view, menuID};
    builder.Adopt = [&](TPXAction& action) {
        action.BindTo(&view);
        if (!view.IsPdfViewerEnabled())
            return;
        PreferDocuments(action);
        // A document is printed without a preview.
        if (dynamic_cast<TPixolanViewDoPrintPreviewDialog*>(&action))
            action.setText(LookupMsgWord(PXMsg_Print) + "...");
    };
    // Replaces the default filling, so it has to add the group itself. The group's commands pass
    // through Adopt as well.
    builder.FillSubmenu = [&](QMenu& submenu, int id) {
        builder.AddGroup(submenu, id);
        submenu.setEnabled(SubmenuEnabled(view, id));
    };
    builder.Build(LayoutForView(ViewMenuEntries(), &view, buttons));
}

}
