// Files that are turned as a whole, or changed where nobody has opened them. Where that can be done without
// coding them anew, what lies beside their picture, such as a phone's gain map or film, stays or turns along.
#pragma once

#include <functional>

#include <QString>

namespace pixolan {

class TPixolanIO;
class TPixolanProc;
class TPXBitmap;
struct TPXTurns;

// As people turn a picture: it knows of it, and a fax's resolution and what is marked in it follow.
void TurnKnowingly(TPixolanProc& proc, const TPXTurns& turn);
// Whether nothing but that turn was done to the picture since it looked as `look` says (`HashOfLook`).
bool DiffersByTurn(const TPXBitmap& picture, const TPXTurns& turn, size_t look);

// What is refused when somebody opens a file, changes it and saves it back is refused here, too: these raise
// EPXException, with a sentence for people, and the file stays as it is.

// Hears of the progress. Where it answers False the work ends as if it had failed.
using TGoesOn = std::function<bool(int percent)>;

// All its pages or frames: whoever turns a fax in a folder has got it upside down. True when nothing had to
// be coded anew; then, with `isShownUpright`, the file's own orientation counts as a turn that was done
// before.
bool TurnFile(const QString& fileName, const TPXTurns& turn, bool isShownUpright, const TGoesOn& goesOn = {});
// A file that is gone is written anew. `jpegQuality` 0: the file's own.
void ChangeFile(const QString& fileName, const std::function<void(TPixolanIO&)>& change, int jpegQuality = 0,
                const TGoesOn& goesOn = {});
// With the reason why a file that holds more than one picture can't be changed.
[[noreturn]] void RefuseToChange(const QString& fileName);
// Several of them, which can be turned together.
bool HoldsPagesToTurn(const QString& fileName);

// The pixels of the component's picture have at most been turned since it was read from the file or written
// there, and the file can follow.
bool IsOnlyTurned(const QString& fileName, TPixolanIO& io);
// Then it is saved so, with what was set of its metadata.
void SaveByTurning(const QString& fileName, TPixolanIO& io);

}
