/*
 * Builds the popup menus of picture grids, folder grids and layer lists. The public functions
 * combine a table of entries with the allowed groups and the facts read from the grid, and pass
 * along the styles and columns that suit its kind. Build then installs the callback that fills the
 * submenus and starts the builder. The adopt callbacks tie new commands to the grid at hand, or in
 * a layer list to its attached view, so that a menu acts on the control it was opened for.
 */
#include <QMenu>

#include "actions/menus/menu_builder.h"
#include "actions/pxxActions.h"
#include "actions/pxxActionsFolder.h"
#include "actions/pxxActionsLayers.h"
#include "actions/pxxActionsMulti.h"
#include "actions/pxxMenus.h"
#include "multiview/pxxFolderMView.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// Stands in display order and not by number, which is fine because this table is not searched like
// the catalogue: 3013 comes between 4006 and 3006. The entries from 4000 up carry ifFolder, which
// FactsOf sets for a TPixolanFolderMView, so a plain grid does without them.
constexpr TEntry GridItems[] = {
    {3000, New<TPixolanMViewSelectAll>, 2083, imbSelect, {ifMultiSelect}},
    Separator,
    DropDown(3001, PXMsg_View, 2084, imbViewStyle),
    DropDown(3002, PXMsg_Columns, 2085, imbViewColumns, {ifColumns}),
    DropDown(3004, PXMsg_Sorting, 2086, imbSorting),
    Separator,
    {4000, New<TPXFolderMViewRefreshFileList>, 2094, imbFolderRefresh, {ifFolder}},
    Separator,
    {4001, New<TPXFolderMViewOpenParentFolder>, 2095, imbFolderOpen, {ifFolder}},
    {4002, New<TPXFolderMViewExecuteFolder, sevExplore>, 2113, imbFolderOpen, {ifFolder}},
    Separator,
    {4003, New<TPXFolderMViewCreateNewFolder>, 2088, imbFolderEdit, {ifFolder}},
    Separator,
    {4004, New<TPXFolderMViewExecuteFolder, sevProperties>, 2089, imbFolderProperties, {ifFolder}},
    Separator,
    {4005, New<TPXFolderMViewExecuteSelectedFile, sevDefault>, 2017, imbFileExecute, {ifFolder}},
    {4006, New<TPXFolderMViewExecuteSelectedFile, sevEdit>, 2082, imbFileExecute, {ifFolder}},
    {3013, New<TPixolanMViewViewImage>, 2109, imbImagePreview},
    Separator,
    {3006, New<TPixolanMViewRotateLeft>, 2034, imbImageRotate},
    {3007, New<TPixolanMViewRotateRight>, 2035, imbImageRotate},
    {3008, New<TPixolanMViewFlipHorizontal>, 2036, imbImageFlip},
    {3009, New<TPixolanMViewFlipVertical>, 2037, imbImageFlip},
    {3010, New<TPixolanMViewDoEditPreviews>, 2039, imbImageEditDialogPreview},
    {3011, New<TPixolanMViewDoAdjustPreviews>, 2042, imbImageImageColorPreview},
    {3012, New<TPixolanMViewDoEffectPreviews>, 2043, imbImageImageColorPreview},
    Separator,
    {4007, New<TPXFolderMViewCutSelectedFilesToClipboard>, 2011, imbFileClipboard, {ifFolder}},
    {4008, New<TPXFolderMViewCopySelectedFilesToClipboard>, 2012, imbFileClipboard, {ifFolder}},
    {4009, New<TPXFolderMViewPasteFilesFromClipboard>, 2013, imbFileClipboard, {ifFolder}},
    Separator,
    {4010, New<TPXFolderMViewMoveSelectedFilesToFolder>, 2090, imbFileEdit, {ifFolder}},
    {4011, New<TPXFolderMViewCopySelectedFilesToFolder>, 2091, imbFileEdit, {ifFolder}},
    {4012, New<TPXFolderMViewDeleteSelectedFilesFromFolder>, 2092, imbFileEdit, {ifFolder}},
    {4013, New<TPXFolderMViewRenameSelectedFile>, 2093, imbFileEdit, {ifFolder}},
    Separator,
    {4014, New<TPXFolderMViewExecuteSelectedFile, sevProperties>, 2089, imbFileProperties, {ifFolder}},
    Separator,
};

// Shares 3000 to 3002 with the table above, but 3000 creates a different command here and has no
// ifMultiSelect condition. The only fact this table uses is ifColumns.
constexpr TEntry LayerListItems[] = {
    {3000, New<TPixolanViewLayersSelectAll>, 2083, ilbSelect},
    Separator,
    DropDown(3001, PXMsg_View, 2084, ilbViewStyle),
    DropDown(3002, PXMsg_Columns, 2085, ilbViewColumns, {ifColumns}),
    DropDown(5000, PXMsg_NewLayer, 2033, ilbLayersEdit),
    {5001, New<TPixolanViewLayersMerge>, 2051, ilbLayersEdit},
    {5002, New<TPixolanViewLayersMergeAll>, 2081, ilbLayersEdit},
    {5003, New<TPixolanViewLayersMergeToBackground>, 2052, ilbLayersEditCurrent},
    {5004, New<TPixolanViewLayersRemoveCurrent>, 2053, ilbLayersEditCurrent},
    {5005, New<TPXLayerConvertToImageLayer>, 2055, ilbLayersEditCurrent},
    Separator,
    {5006, New<TPixolanViewLayersGroup>, 2056, ilbLayersGroup},
    {5007, New<TPixolanViewLayersUngroup>, 2057, ilbLayersGroup},
    Separator,
    {5008, New<TPXLayerRename>, 2093, ilbLayersRename},
    Separator,
    {5009, New<TPixolanViewLayersShowPropertiesDialog>, 2032, ilbLayersProps},
    Separator,
    {5010, New<TPixolanViewUndo>, 2015, ilbLayersUndo},
    {5011, New<TPixolanViewRedo>, 2016, ilbLayersUndo},
};

// The file list has to stay first, because the menu for layers skips exactly one element.
constexpr TNewAction Styles[] = {New<TPixolanMViewStyleShowFileList>, New<TPixolanMViewStyleShowThumbs>,
                                 New<TPixolanMViewStyleShowLargeThumbs>, New<TPixolanMViewStyleShowDetails>,
                                 New<TPixolanMViewStyleShowColumns>};

constexpr TNewAction SortOrders[] = {New<TPixolanMViewSortByFilename>, New<TPixolanMViewSortByFileType>,
                                     New<TPixolanMViewSortByFileSize>, New<TPixolanMViewSortByCreateDate>,
                                     New<TPixolanMViewSortByEditDate>, New<TPixolanMViewSortByImageSize>};

// Makes one array per list of columns, with the column built into each function as a template
// argument, so a plain function pointer is enough to create the command. The arrays have static
// lifetime, which lets TSubmenus refer to them by span. At least one column is needed, since an
// array can't be empty.
template <TPXPixolanMViewDefaultText... Column>
constexpr TNewAction Columns[] = {New<TPixolanMViewShowColumn, Column>...};

// The contents of the submenus for one kind of grid.
struct TSubmenus {
    std::span<const TNewAction> Styles;
    std::span<const TNewAction> Columns;
    // Whether the style submenu ends with a separator and the command for showing text.
    bool WithShowText;
};

// The callback captures the builder, which is a local copy, and the offer by reference. It must
// therefore be set before the builder starts and must not be called after this function returns.
void Build(TMenuBuilder builder, const TLayout& layout, const TSubmenus& offer) {
    builder.FillSubmenu = [&](QMenu& submenu, int id) {
        const auto add = [&](std::span<const TNewAction> commands) {
            for (const TNewAction command : commands)
                builder.AddCommand(submenu, command, id);
        };
        // Styles, columns and sort orders come from the tables in this file; any other id is left
        // to AddGroup.
        if (id == idGridStyle)
            add(offer.Styles);
        else if (id == idGridColumns)
            add(offer.Columns);
        else if (id == idGridSorting)
            add(SortOrders);
        else
            builder.AddGroup(submenu, id);
        if (id == idGridStyle && offer.WithShowText) {
            submenu.addSeparator();
            builder.AddCommand(submenu, New<TPixolanMViewShowText>, id);
        }
    };
    builder.Build(layout);
}

// Reads the state of the grid at the moment the menu is built, so a change of style takes effect
// with the next build. A folder grid in column style with multiple selection gives all three
// facts.
TFacts FactsOf(TPXCustomMView& grid) {
    TFacts facts;
    if (grid.EnableMultiSelect())
        facts.Include(ifMultiSelect);
    if (grid.Style() == pxmsColumns)
        facts.Include(ifColumns);
    if (dynamic_cast<TPixolanFolderMView*>(&grid))
        facts.Include(ifFolder);
    return facts;
}

}

void BuildMViewPopupMenu(QMenu& menu, TPXCustomMView& grid, TPixolanMViewButtons buttons, int menuID) {
    // Binding comes first, then commands of the TPixolanMViewProcAction kind are set to save their
    // changes automatically. Other commands fail the cast and are just bound.
    const auto adopt = [&](TPXAction& action) {
        action.BindTo(&grid);
        if (auto* change = dynamic_cast<TPixolanMViewProcAction*>(&action))
            change->AutoSaveChanges = true;
    };
    Build({menu, grid, menuID, adopt}, {GridItems, buttons, FactsOf(grid)},
          {Styles,
           Columns<pxdtFilename, pxdtFilePath, pxdtImageDimensions, pxdtImageDimAndSize, pxdtFileSize,
                   pxdtFileCreateDate, pxdtFileEditDate, pxdtFileType>,
           buttons.Has(imbViewOther)});
}

void BuildLayerMViewPopupMenu(QMenu& menu, TPXCustomMView& list, TPixolanLayerMViewButtons buttons,
                              int menuID) {
    // Tries the list first and its attached view second, because the table mixes commands for
    // both. The view may be null and is tested before it is used. If neither accepts the command,
    // it stays in the menu but its update handler keeps it disabled.
    const auto adopt = [&](TPXAction& action) {
        if (action.BindTo(&list) || (list.AttachedPixolanView() && action.BindTo(list.AttachedPixolanView())))
            return;
        // An unbound command would find some other view.
        action.OnUpdate = [](TPXAction& orphan, bool& handled) {
            orphan.setEnabled(false);
            handled = true;
        };
    };
    // The first style, a list of files, doesn't suit layers.
    Build({menu, list, menuID, adopt}, {LayerListItems, buttons, FactsOf(list)},
          {std::span(Styles).subspan(1),
           Columns<pxdtLayerNameKind, pxdtLayerDescription, pxdtLayerKind, pxdtLayerSizeAndPos>,
           buttons.Has(ilbViewOther)});
}

}
