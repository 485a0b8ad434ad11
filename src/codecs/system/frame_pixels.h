// Between the frames of the system's codecs and bitmaps.
#pragma once

#include <QImage>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXBitmap;

// The pixel format of the bitmap for a frame. Without `native`: px1g or px24RGB.
TPXPixelFormat PixelFormatOfFrame(QImage::Format format, bool isCMYK, bool native);
// Alpha stays in the fourth byte of px32RGB; for all others it goes to the alpha channel.
void CopyFrameToBitmap(const QImage& frame, bool isCMYK, bool native, TPXBitmap& bitmap);
// A px24RGB picture of these two colours becomes px8p, with them as its first entries.
void IndexTwoColors(TPXBitmap& bitmap, TRGB first, TRGB second);

// One of the formats that frame engines take; pxCMYK gives ink in the bytes of RGBX8888.
QImage FrameOfBitmap(const TPXBitmap& bitmap);

}
