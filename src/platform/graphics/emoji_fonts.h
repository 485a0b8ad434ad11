// For a letter that its font lacks, Qt looks through no more than 255 other fonts. The system names that of
// the coloured emoji last.
#pragma once

namespace pixolan {

// Lets each font be replaced by that of the emoji early enough, if more fonts are installed. Qt's own fields
// and labels need it, while `FontsOfJoinedWords` finds that font by itself. Must be called before other
// threads use fonts.
void KeepEmojiInReach();

}
