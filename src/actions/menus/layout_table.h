// Toolbars and menus are tables of entries. Which entries appear depends on the groups that the program wants
// and on facts about the control.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <type_traits>
#include <vector>

#include "foundation/pxsettings.h"
#include "platform/events.h"

class QObject;

namespace pixolan {

class TPixolanView;
class TPXAction;

// Values of one of the enumerations of button groups.
struct TGroups {
    constexpr TGroups() = default;
    template <typename... Group>
    requires(std::is_enum_v<Group>&&...) constexpr TGroups(Group... groups)
        : Bits((0u | ... | (1u << groups))) {}
    template <typename Group, typename Stored>
    constexpr TGroups(TSet<Group, Stored> groups) : Bits(groups.ToBits()) {}

    constexpr bool Meets(TGroups other) const { return (Bits & other.Bits) != 0; }
    friend constexpr bool operator==(TGroups, TGroups) = default;

    uint32_t Bits = 0;
};

// clang-format off
enum TFact : uint8_t {
    // The kind of the selected layer, in the order of TPXLayerKind
    ifImageLayer, ifShape, ifLine, ifPolyline, ifText, ifAngle, ifPlainText,
    // The view. Turning a PDF document only affects the display, unless the groups allow changing the
    // document
    ifPicture, ifPdf, ifTurnsView, ifTurnsPicture, ifMultiSelect, ifNoImageOpen, ifNoImageSave,
    // The toolbar, the editor, the grid
    ifWide, ifNarrow, ifRich, ifFolder, ifColumns
};

// The IDs of the entries that are more than a command.
enum TEntryID {
    idZoom = 1008, idSelect = 1016, idMeasure = 1017, idAddLayers = 1019, idAdjustColors = 1031,
    idBrushColor = 1034, idBrush = 1039, idBrushSize = 1040, idRetouch = 1041, idUndo = 1044, idRedo = 1045,
    idPdfSelect = 1500, idPdfRotation = 1502,
    idNewLayer = 2003, idBorderColor = 2013, idBorderWidth = 2014, idBorderStep = 2015, idFillColor = 2017,
    idLayerFont = 2026, idLayerFontStep = 2027, idLayerFontColor = 2028, idShape = 2035,
    idArrangeLayers = 2048, idMoveLayers = 2053,
    idGridStyle = 3001, idGridColumns = 3002, idGridSorting = 3004, idLayerListNewLayer = 5000,
    idEditorFont = 6006, idEditorFontStep = 6007, idEditorFontColor = 6008, idAlignment = 6012
};
// clang-format on
using TFacts = TSet<TFact>;

inline constexpr TFacts LayerKindFacts{ifImageLayer, ifShape, ifLine,     ifPolyline,
                                       ifText,       ifAngle, ifPlainText};

using TNewAction = TPXAction* (*)(QObject* owner);

template <typename Action, auto... Arguments>
TPXAction* New(QObject* owner) {
    return new Action(owner, Arguments...);
}

struct TEntry {
    enum TKind : uint8_t { Command, Separator, DropDown, Box, ShapeList, CustomItems };

    int ID = 0;
    TNewAction New = nullptr; // for a box: its replacement if the settings allow no boxes
    int Icon = 0;
    TGroups Groups = {}; // one of them must be wanted; none: always
    TFacts When = {};    // one of them must hold; none: always
    TKind Kind = Command;
    TMsgLanguageWords Word = {};
    int Width = 0;
};

inline constexpr TEntry Separator{.Kind = TEntry::Separator};

// In a menu this becomes a submenu.
constexpr TEntry DropDown(int id, TMsgLanguageWords caption, int icon, TGroups groups, TFacts when = {}) {
    return {id, nullptr, icon, groups, when, TEntry::DropDown, caption};
}

// A table, with the groups and facts that select its entries.
struct TLayout {
    std::span<const TEntry> Entries;
    TGroups Groups;
    TFacts Facts;

    bool Applies(const TEntry& entry) const {
        return entry.When.IsEmpty() || !(entry.When * Facts).IsEmpty();
    }
    bool Wants(const TEntry& entry) const { return entry.Groups == TGroups() || entry.Groups.Meets(Groups); }

    friend bool operator==(const TLayout& a, const TLayout& b) {
        return a.Entries.data() == b.Entries.data() && a.Groups == b.Groups && a.Facts == b.Facts;
    }
};

// Leaves out the groups that don't apply to a document if the view shows one. The view may be null.
TLayout LayoutForView(std::span<const TEntry> entries, TPixolanView* view, TPixolanViewButtons buttons);

// Makes a file command for a view that shows a document propose documents.
void PreferDocuments(TPXAction& action);

// Calls the handler that each instance of the settings has for an event.
template <typename Event, typename... Arguments>
void TellAllSettings(Event TPXGlobalSettings::*event, Arguments&&... arguments) {
    for (const Event& handler : TPXGlobalSettings::HandlersOf(event))
        CallHandler(handler, arguments...);
}

// Returns the program's own buttons or items before the one with this ID, in the order in which `ask` gives
// them. `ask` is called again with each new ID, until it adds nothing or repeats an ID.
std::vector<TPXCustomButton> CustomButtonsBefore(int id,
                                                 const std::function<void(int, TPXCustomButton&)>& ask);

}
