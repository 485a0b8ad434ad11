// Pictures that are turned without coding them anew. What lies beside them in their file, such as a phone's
// gain map or film, stays or turns along.
#pragma once

#include <functional>

#include <QString>

#include "foundation/definitions/file_types.h"

namespace pixolan {

class TPixolanIO;
class TPXBitmap;
class TStream;
struct TPXTurns;

// A JPEG, HEIC or AVIF picture, or all frames of a GIF. False where readers couldn't follow. With
// `isShownUpright` the file's own orientation counts as a turn that was done before. `goesOn` is asked where
// a large frame is read or written without many bytes going through the streams.
bool TurnStream(TIOFileType type, TStream& input, TStream& output, const TPXTurns& turn, bool isShownUpright,
                const std::function<bool()>& goesOn = {});

// What was done between two numbers of a picture (`PictureNumber`).
TPXTurns TurnBetween(int before, int now);
// Whether nothing but that turn was done to the picture since it looked as `look` says (`HashOfLook`).
bool DiffersByTurn(const TPXBitmap& picture, const TPXTurns& turn, size_t look);

// The pixels of the component's picture have at most been turned since it was read from the file or written
// there, and the file can follow.
bool IsOnlyTurned(const QString& fileName, TPixolanIO& io);
// Then it is saved so, with what was set of its metadata.
void SaveByTurning(const QString& fileName, TPixolanIO& io);

}
