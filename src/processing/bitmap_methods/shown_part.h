// The part of a large picture that a window shows, with everything that is needed to paint it again.
#pragma once

#include <memory>
#include <tuple>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

struct TShownPart {
    TPXRectangle Place; // of the whole picture in the target
    TPXRectangle From;  // the whole picture
    TPXRectangle To;    // the visible part of `Place`; may be empty
    TResampleFilter Filter = rfNone;

    // Whether both parts have the same pixels, wherever they lie.
    bool HasPixelsOf(const TShownPart& other) const {
        const auto shape = [](const TShownPart& part) {
            return std::tuple(part.Place.width, part.Place.height, part.To.x - part.Place.x,
                              part.To.y - part.Place.y, part.To.width, part.To.height, part.Filter);
        };
        return From == other.From && shape(*this) == shape(other);
    }
};

// Returns the part of a picture of this size that is stretched over `place`.
TShownPart ShownPart(TSize picture, TSize target, const TPXRectangle& place, TResampleFilter filter);

// Returns pixels that, painted there, look like the picture. The picture is px24RGB and has no tone settings.
std::unique_ptr<TPXBitmap> PixelsShown(const TPXBitmap& picture, const TShownPart& part, bool enableAlpha);

}
