// Turning, mirroring and cropping a JPEG picture by moving its blocks of coefficients.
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
enum class TJpegPacking : uint8_t { Usual, Optimal, Progressive }; // each takes less room, and more time

struct TJpegTransformOptions {
    TJpegTransform Transform = jtNone;
    bool GrayScale = false; // only the luminance stays
    TJpegCopyMarkers CopyMarkers = jcAll;
    TRect CutRect = {}; // for jtCrop; right and bottom included
    // Where blocks can't be moved without a loss, the pixels are, and coded as finely as they were.
    bool KeepsWholePicture = false;
    TJpegPacking Packing = TJpegPacking::Usual;
};

// 8 x 8 coefficients, row by row of frequencies.
using TJpegBlock = std::array<int16_t, 64>;
using TJpegBlockRows = std::span<TJpegBlock* const>;

// The transform as the EXIF orientation that asks for it, 1 for none.
int OrientationOf(TJpegTransform transform);

// Blocks move in whole units: the pixels in which every component has a whole number of them, 16 x 16 where
// colour has half the resolution. A mirror therefore loses the part unit at its far edge, and a crop grows to
// the units that it touches.
class TJpegBlockMover {
public:
    // Sizes are the source's, in pixels. Raises EImageDataError for a crop that begins outside the picture,
    // and for a mirror that would leave nothing of it.
    TJpegBlockMover(const TJpegTransformOptions& options, TSize picture, TSize unit);

    // Then this tells only sizes, and there is nothing to Move.
    bool NeedsPixels() const { return fNeedsPixels; }
    bool Transposes() const { return fTransposes; }
    // Of the result, in pixels and in units, part ones included.
    TSize Size() const { return fSize; }
    TSize Units() const;
    // Else the result needs blocks of its own.
    bool WorksInPlace() const { return fInPlace; }

    // One component, of which a unit of the result has `sampling` blocks. Both have whole units.
    void Move(TJpegBlockRows source, TJpegBlockRows target, TSize sampling) const;

private:
    void Crop(const TRect& rect);

    bool fTransposes, fMirrorsX, fMirrorsY; // in this order
    bool fInPlace;
    bool fNeedsPixels = false;
    TSize fSize;
    TSize fUnit; // of the result
    TPoint fFirstUnit = {};
};

}
