// Cutting pictures, and finding what is worth keeping. All rectangles include their right and bottom.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "foundation/pxxDefs.h"
#include "platform/geometry.h"

namespace pixolan {

class TPXBitmap;
enum TPXHAlign : uint8_t;
enum TPXVAlign : uint8_t;

// Cuts out a rectangle that is turned by `rotation` degrees about its centre, and straightens it.
void CropRotatedRect(TPXBitmap& bitmap, const TRect& rect, double rotation, TPXAntialiasMode mode);

// Straightens a quadrilateral; the four points become the upper left, upper right, lower right and lower left
// corner.
void CropQuadrilateral(TPXBitmap& bitmap, std::span<const TDPoint, 4> corners);
// Returns the size of the straightened picture, or nothing for corners that enclose no pixel. Cropping then
// leaves the bitmap unchanged.
std::optional<TSize> CalcStraightenedSize(const TPXBitmap& bitmap, std::span<const TDPoint, 4> corners);

// Returns where a picture begins on a larger or smaller canvas; negative if its beginning is cut off.
TPoint PlaceOnCanvas(const TPXBitmap& picture, TSize canvas, TPXHAlign horizAlign, TPXVAlign vertAlign);

// Returns the box around the content on a uniform background. Right and bottom are negative if there is no
// content.
TRect FindAutoCropBounds(const TPXBitmap& bitmap, TRGB background, int tolerance, double threshold);
// Moves the sides of the picture inwards until none of them runs through background. Returns the whole
// picture if nothing would be left.
TRect FindInnerCropBounds(const TPXBitmap& bitmap, TRGB background, int tolerance, double threshold);

// Finds the content by the profiles of rows and columns, for scans.
TRect FindBorderByProfiles(const TPXBitmap& bitmap, double borderRate);

// Returns the box of all pixels with an alpha above `maxAlpha`. Right and bottom are negative if there are
// none.
TRect GetAlphaBoundingRect(const TPXBitmap& bitmap, int maxAlpha);

}
