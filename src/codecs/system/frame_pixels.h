// Conversions between the frames of the system's codecs and bitmaps.
#pragma once

#include <QImage>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXBitmap;

// Returns the pixel format of the bitmap for a frame. Without `native`, that is px1g or px24RGB.
TPXPixelFormat PixelFormatOfFrame(QImage::Format format, bool isCMYK, bool native);
// Alpha stays in the fourth byte of px32RGB; with all other formats it goes to the alpha channel.
void CopyFrameToBitmap(const QImage& frame, bool isCMYK, bool native, TPXBitmap& bitmap);
// Converts a px24RGB picture of these two colours to px8p, with them as its first entries.
void IndexTwoColors(TPXBitmap& bitmap, TRGB first, TRGB second);

// Returns a frame in one of the formats that frame engines take. For pxCMYK, the bytes of RGBX8888 contain
// ink.
QImage FrameOfBitmap(const TPXBitmap& bitmap);

}
