// Keys as the settings store them.
#pragma once

#include "foundation/pxxDefs.h"
#include "platform/controls/input.h"

namespace pixolan {

// Packs a key code and the Shift, Ctrl and Alt flags into one number; other states are dropped.
inline TShortCut ShortCutOf(uint16_t key, TShiftState shift) {
    return TShortCut(key | (shift.Has(ssShift) ? scShift : 0) | (shift.Has(ssCtrl) ? scCtrl : 0) |
                     (shift.Has(ssAlt) ? scAlt : 0));
}

}
