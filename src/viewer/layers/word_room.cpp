#include "viewer/layers/word_room.h"

#include <algorithm>
#include <climits>

#include "layers/kinds/text_layer.h"
#include "layers/model/layer_look.h"

namespace pixolan {

void MakeRoomForWords(TPXTextLayer& text) {
    if (text.GrowsToAllSides())
        return text.SizeToText(/*enlargeOnly=*/true, /*lengthenOnly=*/true);
    const std::optional<TRect> background = CroppingRect(text.Owner()->GetLayer(0));
    const int picture = background ? background->Width() : INT_MAX; // a drawing may have none
    if (!text.AutoSize()) {
        constexpr int spare = 5;
        const int width = text.Width(),
                  longest = std::max(std::abs(text.MaxWidth()), text.WidthForWords() + spare);
        text.SetWidth(std::max(width, std::min(longest, picture)));
        // The widths of letters are whole pixels, so they may be a little wider at another size.
        const int needed = int(text.SizeOfText(/*lengthenOnly=*/true).Width * 1.02) + spare;
        text.SetWidth(std::clamp(needed, width, text.Width()));
        text.SizeToText(/*enlargeOnly=*/true, /*lengthenOnly=*/true);
    } else if (text.KeepsLines() && text.MaxWidth() > 0 && text.WordWrap()) { // the box follows
        text.SetMaxWidth(std::max(text.MaxWidth(), std::min(text.LongestWord(), picture)));
        text.SizeToText();
    }
}

}
