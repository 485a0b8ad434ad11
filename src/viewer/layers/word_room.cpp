#include "viewer/layers/word_room.h"

#include <algorithm>
#include <cmath>

#include <QTextOption>

#include "bitmap/shapes/shapes.h"
#include "layers/kinds/text_layer.h"
#include "layers/rich_text/formatted_text.h"
#include "layers/rich_text/rich_text.h"

namespace pixolan {

static int LongestWord(TPXTextLayer& text) {
    TPXCharStyle plain;
    plain.SetFont(*text.Font());
    TPXRichText words;
    words.SetDefaultStyle(plain);
    words.SetRTFText(text.IsFormatted() ? text.RichText() : text.Text());
    QTextOption option = words.Document().defaultTextOption();
    option.setWrapMode(QTextOption::WordWrap);
    words.Document().setDefaultTextOption(option);
    return words.TextSize(1).Width;
}

void MakeRoomForWords(TPXTextLayer& text) {
    if (text.SizeAroundShortText())
        return text.SizeToText(/*enlargeOnly=*/true, /*lengthenOnly=*/true);
    const TPXTextRoom room = text.FormattedTextRoom([](int) { return TSize(); });
    const int edges = text.IsFormatted() ? 4 : std::abs(text.Font()->Height()) / 2;
    const int picture = text.Owner()->GetLayer(0).Width();
    const int word = room.WrapWidth > 0 ? LongestWord(text) + edges : 0;
    if (!text.AutoSize()) {
        const int frame = IsTextBox(text.BorderShape()) ? 0 : std::abs(text.Font()->Height());
        // A small box may be narrower than its borders.
        const int width = text.Width(), around = std::max(width - room.WrapWidth, 2 * room.Space.X);
        const int longest = std::max(text.MaxWidth(), word + frame + around);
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
