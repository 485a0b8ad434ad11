// Turns pictures without coding them again. Other data in their file, such as a phone's gain map or film, is
// kept, and turned if necessary.
#pragma once

#include <functional>

#include <QString>

#include "foundation/definitions/file_types.h"

namespace pixolan {

class TPixolanIO;
class TPXBitmap;
class TStream;
struct TPXTurns;

// Turns a JPEG, HEIC or AVIF picture, or all frames of a GIF. Returns False when usual readers couldn't show
// the result. With `isShownUpright` the file's own orientation counts as a turn that was done before.
// `goesOn` is called where a large frame is read or written while few bytes go through the streams.
bool TurnStream(TIOFileType type, TStream& input, TStream& output, const TPXTurns& turn, bool isShownUpright,
                const std::function<bool()>& goesOn = {});

// Returns the turn that lies between two numbers of a picture (`PictureNumber`).
TPXTurns TurnBetween(int before, int now);
// Whether the picture only differs by that turn from how it looked before. `look` is the `HashOfLook` of that
// time.
bool DiffersByTurn(const TPXBitmap& picture, const TPXTurns& turn, size_t look);

// Whether the component's picture has at most been turned since it was read from the file or written there,
// and the file can be turned as well
bool IsOnlyTurned(const QString& fileName, TPixolanIO& io);
// The same for a frame of a GIF animation. All frames are turned with it.
bool IsAnimationTurned(TPixolanIO& io);
// Saves such a picture by turning the file, and writes the metadata that have changed.
void SaveByTurning(const QString& fileName, TPixolanIO& io);

}
