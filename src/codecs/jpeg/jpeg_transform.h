// Turns, mirrors and crops a JPEG picture by moving its blocks of coefficients.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "platform/geometry.h"

namespace pixolan {

enum TJpegTransform : uint8_t {
    jtNone,
    jtCrop,
    jtFlipHorizontal,
    jtFlipVertical,
    jtTranspose,
    jtTransverse,
    jtRotate90, // clockwise
    jtRotate180,
    jtRotate270
};
enum TJpegCopyMarkers : uint8_t { jcNone, jcComments, jcAll };
enum class TJpegPacking : uint8_t { Usual, Optimal, Progressive }; // each takes less room, but more time

struct TJpegTransformOptions {
    TJpegTransform Transform = jtNone;
    bool GrayScale = false; // keeps only the luminance
    TJpegCopyMarkers CopyMarkers = jcAll;
    TRect CutRect = {}; // for jtCrop; right and bottom included
    // If blocks can't be moved without a loss, the pixels are turned instead, and encoded as finely as they
    // were.
    bool KeepsWholePicture = false;
    TJpegPacking Packing = TJpegPacking::Usual;
};

// 8 x 8 coefficients, row by row of frequencies.
using TJpegBlock = std::array<int16_t, 64>;
using TJpegBlockRows = std::span<TJpegBlock* const>;

// Returns the EXIF orientation that asks for this transform, 1 for none.
int OrientationOf(TJpegTransform transform);

// Blocks move in whole units. A unit is the area in which every component has a whole number of blocks: 16 x
// 16 pixels when colour has half the resolution. A mirror therefore loses the partial unit at its far edge,
// and a crop grows to the units that it touches.
class TJpegBlockMover {
public:
    // The sizes are those of the source, in pixels. Raises EImageDataError for a crop that begins outside the
    // picture, and for a mirror that would leave nothing of it.
    TJpegBlockMover(const TJpegTransformOptions& options, TSize picture, TSize unit);

    // If true, this object only calculates sizes, and Move can't be used.
    bool NeedsPixels() const { return fNeedsPixels; }
    bool Transposes() const { return fTransposes; }
    // Return the size of the result in pixels, and in units, including partial ones.
    TSize Size() const { return fSize; }
    TSize Units() const;
    // Whether the blocks can be moved in place. Otherwise the result needs blocks of its own.
    bool WorksInPlace() const { return fInPlace; }

    // Moves one component, which has `sampling` blocks in a unit of the result. Source and target have whole
    // units.
    void Move(TJpegBlockRows source, TJpegBlockRows target, TSize sampling) const;

private:
    void Crop(const TRect& rect);

    bool fTransposes, fMirrorsX, fMirrorsY; // applied in this order
    bool fInPlace;
    bool fNeedsPixels = false;
    TSize fSize;
    TSize fUnit; // of the result
    TPoint fFirstUnit = {};
};

}
