// Keeps the EXIF data and the XMP packet in agreement with the picture: its size, orientation and thumbnail.
#pragma once

#include <cstddef>

#include "platform/geometry.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;

// Turns a photograph upright. The readers of JPEG, TIFF and camera files do this themselves, so this is for
// the others.
void TurnUprightAsWanted(TIOParams& params, TPXBitmap& picture);
// Returns the hash of the pixels, and of the alpha channel if something is transparent: what was erased keeps
// its colours.
size_t HashOfLook(const TPXBitmap& picture);
// Remembers the picture that was loaded with the metadata. Returns the hash of its look.
size_t TieMetadataToPicture(TIOParams& params, const TPXBitmap& picture);
// Called before a save. If the picture isn't the remembered one any more, adapts the metadata to it.
void FitMetadataToPicture(TIOParams& params, TPXBitmap& picture);
// The same for a picture of which only a reduced one exists. `size` is that of the picture itself.
void FitMetadataToPicture(TIOParams& params, TPXBitmap& reduced, TSize size);

}
