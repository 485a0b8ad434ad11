// The picture under a brush, whatever its pixel format, as px24RGB with alpha.
#pragma once

#include <memory>

#include "processing/component/image_patch.h"

namespace pixolan {

// Rectangles exclude their right column and bottom row, and lie within the picture.
void ReadColors(const TPXBitmap& picture, TPoint start, int count, TRGB* colors);
void ReadAlpha(const TPXBitmap& picture, TPoint start, int count, uint8_t* alpha);
std::unique_ptr<TPXBitmap> ReadArea(const TPXBitmap& picture, const TRect& area);
// Reads an area as it was before the stroke that has changed the picture.
std::unique_ptr<TPXBitmap> ReadAreaBefore(const TPXBitmap& picture, const TImagePatch& before,
                                          const TRect& area);

// Writes new pixels into an area, in place of everything that the stroke has written there. Pixels that don't
// differ from the picture's own aren't written, so they keep every bit. A palette gets new entries while it
// has room, and an opaque picture gets an alpha channel when it needs one. Pixels without alpha keep the
// picture's. Doesn't call OnChanged.
void WriteArea(TPXBitmap& picture, TImagePatch& before, TPoint place, const TPXBitmap& pixels);

}
