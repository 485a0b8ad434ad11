// Changing a file that nobody has opened. What is refused when somebody opens it, changes it and saves it
// back is refused here, too: these raise EPXException, with a sentence for people, and the file stays as it
// is.
#pragma once

#include <functional>

#include <QString>

namespace pixolan {

class TPixolanIO;
class TPixolanProc;
struct TPXTurns;

// Hears of the progress. Where it answers False the work ends as if it had failed.
using TGoesOn = std::function<bool(int percent)>;

// A file that is gone is written anew. `jpegQuality` 0: the file's own.
void ChangeFile(const QString& fileName, const std::function<void(TPixolanIO&)>& change, int jpegQuality = 0,
                const TGoesOn& goesOn = {});
// With the reason why a file that holds more than one picture can't be changed.
[[noreturn]] void RefuseToChange(const QString& fileName);

// All its pages or frames: whoever turns a fax in a folder has got it upside down. True when nothing had to
// be coded anew; then, with `isShownUpright`, the file's own orientation counts as a turn that was done
// before.
bool TurnFile(const QString& fileName, const TPXTurns& turn, bool isShownUpright, const TGoesOn& goesOn = {});
// Several of them, which can be turned together.
bool HoldsPagesToTurn(const QString& fileName);
// The same as the function without `goesOn` (file_formats.h). The frames that build on the deleted one are
// drawn anew, which takes seconds on a large screen.
bool DeleteGIFFrameFromFile(const QString& fileName, int index, const TGoesOn& goesOn);
// As people turn a picture: it knows of it, and a fax's resolution and what is marked in it follow.
void TurnKnowingly(TPixolanProc& proc, const TPXTurns& turn);

}
