// Gives the controls, which are in lower folders, their menus and hover toolbars.
#include "actions/pxxMenus.h"
#include "actions/pxxToolbars.h"
#include "layers/pxxRichEdit.h"
#include "multiview/layer_mview.h"
#include "multiview/pxxFolderMView.h"
#include "viewer/layers/plain_text_editor.h"
#include "viewer/services/view_extensions.h"

namespace pixolan {

namespace {

// A mode not listed here gets the menu for viewing, so a new mode needs a case of its own to have
// another. The settings are read on each call, so a change to them shows the next time a menu is
// filled.
TPixolanViewButtons PopupMenuOf(TPXViewMode mode) {
    const TPXGlobalSettings& settings = PXGlobalSettings();
    switch (mode) {
    case pxvEditing:
        return settings.ImageEditingPopupMenu();
    case pxvLayerEditing:
        return settings.LayerEditingPopupMenu();
    case pxvSelection:
        return settings.ImageSelectionPopupMenu();
    case pxvLayerSelection:
        return settings.LayerSelectionPopupMenu();
    case pxvPdfViewing:
        return settings.PdfViewingPopupMenu();
    case pxvPdfEditing:
        return settings.PdfEditingPopupMenu();
    default:
        return settings.ImageViewingPopupMenu();
    }
}

// The grid's type chooses the pair of menus and the kind chooses within the pair: `pxmvSelection`
// takes the one for selections, any other kind the default. The ID is the number for that type
// plus the kind. A grid that is neither of layers nor of folders falls through to the general
// menus.
void FillGridMenu(QMenu& menu, TPXCustomMView& grid, TPXMViewMenu kind) {
    const TPXGlobalSettings& settings = PXGlobalSettings();
    const bool onImage = kind == pxmvSelection;
    if (dynamic_cast<TPixolanLayerMView*>(&grid))
        BuildLayerMViewPopupMenu(menu, grid,
                                 onImage ? settings.LayerMViewSelectionPopupMenu()
                                         : settings.LayerMViewDefaultPopupMenu(),
                                 LayerMViewMenuID + kind);
    else if (dynamic_cast<TPixolanFolderMView*>(&grid))
        BuildMViewPopupMenu(menu, grid,
                            onImage ? settings.FolderMViewSelectionPopupMenu()
                                    : settings.FolderMViewDefaultPopupMenu(),
                            FolderMViewMenuID + kind);
    else
        BuildMViewPopupMenu(menu, grid,
                            onImage ? settings.MViewSelectionPopupMenu() : settings.MViewDefaultPopupMenu(),
                            MViewMenuID + kind);
    // Comes last, as the letters can only be given to items that are already in the menu.
    UnderlineLetters(menu);
}

// Holds no state, so one object can serve all editors.
struct TRichEditCommands final : IPXRichEditCommands {
    QWidget* CreateHoverToolbar(TPXRichEdit& edit) override {
        auto* window = new TPXRichEditHoverToolbar(&edit, true);
        window->SetAttachedRichEdit(&edit);
        // Updates are released only after the editor has been attached, so the toolbar has its
        // editor by then.
        window->SetLockUpdate(false);
        return window;
    }
    void FillPopupMenu(QMenu& menu, TPXRichEdit& edit, TPXRichEditButtons buttons) override {
        BuildRichEditPopupMenu(menu, edit, buttons);
        UnderlineLetters(menu);
    }
};

}

// Only registers functions. The menus themselves are built later, when a control calls one of
// them.
void OfferMenusAndToolbars() {
    ViewExtensions().FillPopupMenu = [](TPixolanView& view, TPXViewMode mode, QMenu& menu) {
        BuildViewPopupMenu(menu, view, PopupMenuOf(mode), ViewMenuID + mode);
        UnderlineLetters(menu);
    };
    ViewExtensions().ShowHoverToolbar = TPixolanViewHoverToolbar::ShowFor;
    SetMViewMenuBuilder(FillGridMenu);
    TPXEdit::SetPopupBuilder([](QMenu& menu, TPXEdit& edit, TPXRichEditButtons buttons) {
        BuildRichEditPopupMenu(menu, edit, buttons);
        UnderlineLetters(menu);
    });
    // Static because only its address is handed over: a plain local variable would be gone when
    // this function returns. A second call passes the same object again.
    static TRichEditCommands commands;
    SetRichEditCommands(&commands);
}

}
