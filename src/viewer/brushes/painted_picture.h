// The picture under a brush, whatever its pixel format, as px24RGB with alpha.
#pragma once

#include <memory>

#include "processing/component/image_patch.h"

namespace pixolan {

// Rectangles leave out their right and bottom, and lie in the picture.
void ReadColors(const TPXBitmap& picture, TPoint start, int count, TRGB* colors);
void ReadAlpha(const TPXBitmap& picture, TPoint start, int count, uint8_t* alpha);
std::unique_ptr<TPXBitmap> ReadArea(const TPXBitmap& picture, const TRect& area);
// The same as it was before the stroke that has changed it.
std::unique_ptr<TPXBitmap> ReadAreaBefore(const TPXBitmap& picture, const TImagePatch& before,
                                          const TRect& area);

// Gives an area its new pixels, in place of all that the stroke has written there. Only those that differ
// from the picture's own are written: the others have every bit that they had. A palette gets new entries
// where it has room, and an opaque picture an alpha channel when it needs one. Pixels without an alpha keep
// the picture's.
void WriteArea(TPXBitmap& picture, TImagePatch& before, TPoint place, const TPXBitmap& pixels);

}
