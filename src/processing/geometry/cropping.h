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
// The size that it gets. Nothing for corners that enclose no pixel; cropping then leaves the bitmap alone.
std::optional<TSize> CalcStraightenedSize(const TPXBitmap& bitmap, std::span<const TDPoint, 4> corners);

// Where a picture begins on a larger or smaller canvas; negative where its beginning is cut off.
TPoint PlaceOnCanvas(const TPXBitmap& picture, TSize canvas, TPXHAlign horizAlign, TPXVAlign vertAlign);

// The box around the content of a uniform background. Right and bottom are negative when there is none.
TRect FindAutoCropBounds(const TPXBitmap& bitmap, TRGB background, int tolerance, double threshold);
// Moves the sides of the picture inwards until none runs through background. The whole picture when nothing
// would be left.
TRect FindInnerCropBounds(const TPXBitmap& bitmap, TRGB background, int tolerance, double threshold);

// Content by the profiles of rows and columns, for scans.
TRect FindBorderByProfiles(const TPXBitmap& bitmap, double borderRate);

// The columns and rows that hold an alpha above `maxAlpha`; right and bottom are negative when none does.
TRect GetAlphaBoundingRect(const TPXBitmap& bitmap, int maxAlpha);

}
