#include "actions/menus/menu_builder.h"
#include "actions/pxxActionsRichEdit.h"
#include "actions/pxxMenus.h"
#include "layers/pxxRichEdit.h"
#include "viewer/layers/plain_text_editor.h"

namespace pixolan {

namespace {

constexpr TEntry EditorItems[] = {
    {6026, New<TPXRichEditUndo>, 2015, irbRichEditUndo},
    {6027, New<TPXRichEditRedo>, 2016, irbRichEditUndo, {ifRich}},
    Separator,
    {6020, New<TPXRichEditCut>, 2011, irbRichEditClipboard},
    {6021, New<TPXRichEditCopy>, 2012, irbRichEditClipboard},
    {6022, New<TPXRichEditPaste>, 2013, irbRichEditClipboard},
    {6023, New<TPXRichEditPasteSpecial>, 2014, irbRichEditClipboard, {ifRich}},
    {6025, New<TPXRichEditDelete>, 2092, irbRichEditOther},
    {6024, New<TPXRichEditRemoveFormatting>, 2048, irbRichEditOther},
    Separator,
    {6000, New<TPXRichEditNewDocument>, 2096, irbRichEditNew, {ifRich}},
    Separator,
    {6001, New<TPXRichEditPromptToOpen>, 2017, irbRichEditOpen, {ifRich}},
    {6002, New<TPXRichEditSave>, 2018, irbRichEditSave, {ifRich}},
    {6003, New<TPXRichEditPromptToSave>, 2019, irbRichEditSave, {ifRich}},
    Separator,
    {6004, New<TPXRichEditPromptToPrint>, 2024, irbRichEditPrint, {ifRich}},
    Separator,
    {6009, New<TPXRichEditBold>, 2001, irbRichEditFontStyle, {ifRich}},
    {6010, New<TPXRichEditItalic>, 2002, irbRichEditFontStyle, {ifRich}},
    {6011, New<TPXRichEditUnderline>, 2003, irbRichEditFontStyle, {ifRich}},
    {6005, New<TPXRichEditSelectFont>, 2000, irbRichEditFont, {ifRich}},
    Separator,
    {6013, New<TPXRichEditAlignLeft>, 2005, irbRichEditAlignment, {ifRich}},
    {6014, New<TPXRichEditAlignRight>, 2006, irbRichEditAlignment, {ifRich}},
    {6015, New<TPXRichEditAlignCenter>, 2007, irbRichEditAlignment, {ifRich}},
    {6016, New<TPXRichEditAlignJustify>, 2008, irbRichEditAlignment, {ifRich}},
    Separator,
    {6017, New<TPXRichEditBullets>, 2009, irbRichEditBullets, {ifRich}},
    {6018, New<TPXRichEditNumbering>, 2010, irbRichEditBullets, {ifRich}},
    {6031, New<TPXRichEditInsertLink>, 2056, irbObjects},
    {6032, New<TPXRichEditInsertImage>, 2104, irbObjects},
    {6033, New<TPXRichEditInsertObjectDialog>, 2103, irbObjects},
    {6034, New<TPXRichEditObjectPropertiesDialog>, 2032, irbObjects},
    Separator,
    {6019, New<TPXRichEditSelectAll>, 2083, irbRichEditSelect},
    Separator,
    {6028, New<TPXRichEditFindDialog>, 2100, irbFindAndReplace},
    {6029, New<TPXRichEditFindNext>, 2101, irbFindAndReplace},
    {6030, New<TPXRichEditReplaceDialog>, 2102, irbFindAndReplace},
};

}

void BuildRichEditPopupMenu(QMenu& menu, QWidget& editor, TPXRichEditButtons buttons) {
    const bool rich = dynamic_cast<TPXRichEdit*>(&editor) != nullptr;
    if (rich || dynamic_cast<TPXEdit*>(&editor))
        TMenuBuilder{menu, editor, RichEditMenuID}.Build(
            {EditorItems, buttons, rich ? TFacts{ifRich} : TFacts{}});
    else
        ClearPopupMenu(menu);
}

}
