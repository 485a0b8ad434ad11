// Shadows, darkened surroundings and hint boxes around a picture.
#pragma once

#include <QString>

#include "bitmap/pxxBitmaps.h"
#include "platform/geometry.h"

namespace pixolan {

class TBitmap;
class TCanvas;

// Draws a soft shadow right of and below `image` into the pixels of the 24-bit bitmap.
void DrawCropShadow(TBitmap& bitmap, const TRect& image);
// Draws a soft shadow on all sides of `image`.
void DrawSoftShadowAround(TBitmap& bitmap, const TRect& image);
// Darkens `outer` outside `inner`, or nothing when `inner` is empty.
void ShadeOutsideRect(TCanvas& canvas, const TRect& outer, const TRect& inner);
// Returns a box for `text`, at least as wide as `sampleText`. The box lies below the point, and right of it,
// centred on it or left of it.
TRect ViewHintBox(const TCanvas& canvas, TPoint point, TPXHAlign alignment, const QString& text,
                  const QString& sampleText);
void DrawViewHintBox(TCanvas& canvas, const TRect& box, const QString& text);

}
