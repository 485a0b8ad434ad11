// Enumerations and small records of the rich editor.
#pragma once

#include <QString>

#include "foundation/definitions/toolbar_events.h"
#include "foundation/pxxDefs.h"
#include "foundation/settings/settings_types.h"
#include "layers/rich_text/text_styles.h"

class QMenu;
class QMimeData;
class QWidget;

namespace pixolan {

class TPXRichEdit;

// clang-format off
enum TBiDiMode : uint8_t { bdLeftToRight, bdRightToLeft, bdRightToLeftNoAlign, bdRightToLeftReadingOnly };
enum TVerticalAlignment : uint8_t { taAlignTop, taAlignBottom, taVerticalCenter };
enum TPXSelectionType : uint8_t { slText, slObject, slMultiChar, slMultiObject };
using TPXSelectionTypes = TSet<TPXSelectionType>;
enum TPXSearchType : uint8_t { stWholeWord, stMatchCase, stBackward, stSetSelection };
using TPXSearchTypes = TSet<TPXSearchType>;
enum TPXUndoName : uint8_t { unUnknown, unTyping, unDelete, unDragDrop, unCut, unPaste };
enum TPXLanguageOption : uint8_t {
    rlAutoKeyboard, rlAutoFont, rlImeCancelComplete, rlImeAlwaysSendNotify, rlAutoFontSizeAdjust, rlUIFonts,
    rlNoImplicitLang, rlDualFont, rlNoKbdLidFixup, rlSpellChecking
};
using TPXLanguageOptions = TSet<TPXLanguageOption>;
enum TPXTextDropEffect : uint8_t { deCopy, deMove, deLink, deScroll };
using TPXDropEffects = TSet<TPXTextDropEffect>;
enum TCreateType : uint8_t { ctNewObject, ctFromFile, ctLinkToFile, ctFromData, ctLinkFromData };
// clang-format on

// `cpMax` is the first position after the range.
struct TCharRange {
    int cpMin = -1;
    int cpMax = -1;
    friend bool operator==(const TCharRange&, const TCharRange&) = default;
};

struct TCreateInfo {
    TCreateType CreateType = ctFromFile;
    bool ShowAsIcon = false;
    QString ClassName;
    QString FileName;
    const QMimeData* DataObject = nullptr; // borrowed; it names a file
};

// Sizes are pixels.
struct TPXTableProperties {
    int ColCount = 2;
    int RowCount = 2;
    int ColWidth = 100;
    int RowHeight = 0; // at least
    int BorderSize = 1;
    TColor BorderColor = clBlack;
    TAlignment TableAlignment = taLeftJustify;
    TVerticalAlignment CellVertAlign = taAlignTop;
    int CellMargin = 4;
    TColor BackgroundColor = clNone;
    int Indent = 0;
    friend bool operator==(const TPXTableProperties&, const TPXTableProperties&) = default;
};

// Raised if an object can't be created.
class EOleError : public EPXException {
public:
    using EPXException::EPXException;
};

// The commands that the editor uses. They are implemented in code that depends on the editor.
class IPXRichEditCommands {
public:
    // Returns a hidden window that is attached to `edit` and belongs to it.
    virtual QWidget* CreateHoverToolbar(TPXRichEdit& edit) = 0;
    virtual void FillPopupMenu(QMenu& menu, TPXRichEdit& edit, TPXRichEditButtons buttons) = 0;

protected:
    ~IPXRichEditCommands() = default;
};

// `commands` is borrowed. If it is null, there is no toolbar, and the menu has the usual commands of a
// text field.
void SetRichEditCommands(IPXRichEditCommands* commands);

}
