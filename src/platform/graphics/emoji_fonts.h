// For a letter that its font lacks, Qt looks through no more than 255 other fonts. The system names the font
// of coloured emoji last.
#pragma once

namespace pixolan {

// If more fonts are installed, makes Qt look into the emoji font early enough. Qt's own fields and labels
// need this, while `FontsOfJoinedWords` finds that font by itself. Must be called before other threads use
// fonts.
void KeepEmojiInReach();

}
