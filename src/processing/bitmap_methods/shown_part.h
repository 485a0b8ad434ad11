// What a window shows of a large picture: enough to paint it there once more.
#pragma once

#include <memory>
#include <tuple>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

struct TShownPart {
    TPXRectangle Place; // of the whole picture in the target
    TPXRectangle From;  // the pixels that a filter needs
    TPXRectangle To;    // what they become in the target, and a little beyond its edges; may be empty
    TResampleFilter Filter = rfNone;

    // The same pixels, wherever they lie.
    bool HasPixelsOf(const TShownPart& other) const {
        const auto shape = [](const TShownPart& part) {
            return std::tuple(part.Place.width, part.Place.height, part.To.x - part.Place.x,
                              part.To.y - part.Place.y, part.To.width, part.To.height, part.Filter);
        };
        return From == other.From && shape(*this) == shape(other);
    }
};

// Of a picture of this size that is stretched over `place`.
TShownPart ShownPart(TSize picture, TSize target, const TPXRectangle& place, TResampleFilter filter);

// Painted there, they look as the picture does, which is px24RGB without settings for its tones.
std::unique_ptr<TPXBitmap> PixelsShown(const TPXBitmap& picture, const TShownPart& part, bool enableAlpha);

}
