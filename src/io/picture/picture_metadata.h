// What EXIF data and XMP packet say of the picture itself: its size, which side is up, and its thumbnail.
#pragma once

#include <cstddef>

namespace pixolan {

class TIOParams;
class TPXBitmap;

// The readers of JPEG, TIFF and camera files turn photographs upright themselves. This is for the others.
void TurnUprightAsWanted(TIOParams& params, TPXBitmap& picture);
// Of the pixels, and of an alpha channel that lets something through: what was erased keeps its colors.
size_t HashOfLook(const TPXBitmap& picture);
// Remembers the picture that was loaded with the metadata. The hash of its look.
size_t TieMetadataToPicture(TIOParams& params, const TPXBitmap& picture);
// Before a save: where that isn't the picture any more, the metadata becomes that of the present one.
void FitMetadataToPicture(TIOParams& params, TPXBitmap& picture);

}
