// Invisible characters that tell in which direction a text runs.
#pragma once

#include <QChar>

namespace pixolan {

// Text between these characters runs from right to left, whatever is around it.
inline constexpr QChar RightToLeftStart(0x202B), RightToLeftEnd(0x202C);
// Text between these characters is arranged on its own, in the direction of its first letter.
inline constexpr QChar IsolationStart(0x2068), IsolationEnd(0x2069);
// Letters that only have a direction. Between Arabic words, numbers and signs such as "3 × 4" and "Ctrl++"
// run from right to left, unless they are beside the first of these.
inline constexpr QChar LeftToRightMark(0x200E), RightToLeftMark(0x200F);

}
