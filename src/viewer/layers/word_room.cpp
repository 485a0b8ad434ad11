#include "viewer/layers/word_room.h"

#include <algorithm>
#include <cmath>

#include "layers/kinds/text_layer.h"
#include "layers/rich_text/formatted_text.h"

namespace pixolan {

void MakeRoomForWords(TPXTextLayer& text) {
    if (text.GrowsEvenly())
        return text.SizeToText(/*enlargeOnly=*/true, /*lengthenOnly=*/true);
    const TPXTextRoom room = text.FormattedTextRoom([](int) { return TSize(); });
    const int edges = text.IsFormatted() ? 4 : std::abs(text.Font()->Height()) / 2;
    const int picture = text.Owner()->GetLayer(0).Width();
    const int word = room.WrapWidth > 0 ? text.LongestWord() + edges : 0;
    if (!text.AutoSize()) {
        // A small box may be narrower than its borders.
        const int width = text.Width(), around = std::max(width - room.WrapWidth, 2 * room.Space.X);
        const double margins = text.HasFrame() ? 2 * text.HorzMargin() : 0; // they grow with the box
        // With a border, a formatted word needs a pixel more than it is wide.
        const int longest = std::max(text.MaxWidth(),
                                     int((word + around - margins * width) / std::max(1 - margins, 0.2)) + 1);
        text.SetWidth(std::max(width, std::min(longest, picture)));
        // The widths of letters are whole pixels, so they may be a little wider at another size.
        const int needed = int(text.SizeOfText(/*lengthenOnly=*/true).Width * 1.02) + 4;
        text.SetWidth(std::clamp(needed, width, text.Width()));
        text.SizeToText(/*enlargeOnly=*/true, /*lengthenOnly=*/true);
    } else if (text.KeepsLines() && text.MaxWidth() > 0) { // the box follows
        text.SetMaxWidth(std::max(text.MaxWidth(), std::min(word, picture - edges)));
        text.SizeToText();
    }
}

}
