// Files that are turned as a whole. Nothing in them is coded anew, and what lies beside their picture, such
// as a phone's gain map or film, stays or turns along.
#pragma once

#include <QString>

namespace pixolan {

class TPixolanIO;
struct TPXTurns;

// JPEG, HEIF, AVIF and GIF files; False, and an unchanged file, for others, and where readers couldn't
// follow. With `isShownUpright` the file's own orientation counts as a turn that was done before. Raises
// EPlatformError.
bool TurnFile(const QString& fileName, const TPXTurns& turn, bool isShownUpright);

// The pixels of the component's picture have at most been turned since it was read from the file or written
// there, and the file can follow.
bool IsOnlyTurned(const QString& fileName, TPixolanIO& io);
// Then it is saved so, with what was set of its metadata.
void SaveByTurning(const QString& fileName, TPixolanIO& io);

}
