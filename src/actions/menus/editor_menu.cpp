/*
 * Fills the popup menu of a text editor from one shared layout, with ifRich telling rich from
 * plain text, and clears the menu for any other widget.
 */
#include "actions/menus/catalogue.h"
#include "actions/menus/menu_builder.h"
#include "actions/pxxMenus.h"
#include "layers/pxxRichEdit.h"
#include "viewer/layers/plain_text_editor.h"

namespace pixolan {

void BuildRichEditPopupMenu(QMenu& menu, QWidget& editor, TPXRichEditButtons buttons) {
    const bool rich = dynamic_cast<TPXRichEdit*>(&editor) != nullptr;
    if (rich || dynamic_cast<TPXEdit*>(&editor))
        TMenuBuilder{menu, editor, RichEditMenuID}.Build(
            {EditorMenuEntries(), buttons, rich ? TFacts{ifRich} : TFacts{}});
    else
        ClearPopupMenu(menu);
}

}
