#include "viewer/layers/word_room.h"

#include <algorithm>
#include <climits>
#include <cmath>

#include "foundation/geometry/measuring.h"
#include "layers/kinds/text_layer.h"
#include "layers/kinds/text_place.h"
#include "layers/model/layer_look.h"

namespace pixolan {

constexpr double UsualLine = 10; // letters, counted as if they were as wide as they are high

// Returns how long a line of the text, as it is rotated, can be in the picture.
static int LineAcrossPicture(const TPXTextLayer& text) {
    const std::optional<TRect> picture = CroppingRect(text.Owner()->GetLayer(0));
    if (!picture) // a drawing may have none
        return INT_MAX;
    const double angle = DegreesToRadians(text.Rotate());
    return int(std::min(picture->Width() / std::abs(std::cos(angle)),
                        picture->Height() / std::abs(std::sin(angle))));
}

static int LineOfLetters(TPXTextLayer& text, double letters) {
    return std::min(RoundCoordinate(letters * text.LetterHeight()), LineAcrossPicture(text));
}

static void FitBox(TPXTextLayer& text) {
    if (text.GrowsToAllSides())
        return text.SizeToText(/*enlargeOnly=*/true, /*lengthenOnly=*/true);
    if (text.AutoSize() && !text.KeepsLines()) // MaxWidth alone decides
        return;
    const int picture = LineAcrossPicture(text);
    // A line stays whole when its letters become larger. Their widths don't grow quite evenly, as they are
    // whole pixels.
    if (text.LineLimit() > 0 && text.LineLimit() != LineOfLetters(text, UsualLine))
        text.SetLineLimit(std::max(text.LineLimit(), LineOfLetters(text, 1.05 * UsualLine)));
    if (!text.AutoSize()) {
        constexpr int spare = 5;
        const int width = text.Width(), longest = std::max(text.LineLimit(), text.WidthForWords() + spare);
        text.SetWidth(std::max(width, std::min(longest, picture)));
        // The widths of letters are whole pixels, so they may be a little wider at another size.
        const int needed = int(text.SizeOfText(/*lengthenOnly=*/true).Width * 1.02) + spare;
        text.SetWidth(std::clamp(needed, width, text.Width()));
        text.SizeToText(/*enlargeOnly=*/true, /*lengthenOnly=*/true);
    } else if (text.LongestLine() > 0 && text.WordWrap()) { // the box follows
        text.SetLongestLine(std::max(text.LongestLine(), std::min(text.LongestWord(), picture)));
        text.SizeToText();
    }
}

void GrowWithWords(TPXTextLayer& text) {
    text.SetLineLimit(LineOfLetters(text, UsualLine));
}

void MakeRoomForWords(TPXTextLayer& text) {
    const TTextPlace place(text);
    FitBox(text);
    place.Restore(text);
}

}
