// Changes files that aren't open. What would be refused if the user opened the file, changed it and saved it
// back is refused here, too: these functions raise EPXException with a sentence for the user, and leave the
// file as it is.
#pragma once

#include <functional>

#include <QString>

namespace pixolan {

class TPixolanIO;
class TPixolanProc;
struct TPXTurns;

// Called with the progress. When it returns False, the work ends as if it had failed.
using TGoesOn = std::function<bool(int percent)>;

// Changes a file, or writes it again if it is gone. With a `jpegQuality` of 0 the file keeps its own.
void ChangeFile(const QString& fileName, const std::function<void(TPixolanIO&)>& change, int jpegQuality = 0,
                const TGoesOn& goesOn = {});
// Raises with the reason why a file that holds more than one picture can't be changed.
[[noreturn]] void RefuseToChange(const QString& fileName);

// Turns all pages or frames of a file, as the whole of a fax may be upside down. Returns True when nothing
// had to be coded again; in that case, with `isShownUpright`, the file's own orientation counts as a turn
// that was done before.
bool TurnFile(const QString& fileName, const TPXTurns& turn, bool isShownUpright, const TGoesOn& goesOn = {});
// Whether the file has several pages or frames, which can be turned together
bool HoldsPagesToTurn(const QString& fileName);
// Does the same as the function without `goesOn` (file_formats.h). Frames that build on the deleted one are
// drawn again, which takes seconds on a large screen.
bool DeleteGIFFrameFromFile(const QString& fileName, int index, const TGoesOn& goesOn);
// Turns the picture as a user would: it remembers the turn, and the resolution of a fax and the marks in the
// picture follow.
void TurnKnowingly(TPixolanProc& proc, const TPXTurns& turn);

}
