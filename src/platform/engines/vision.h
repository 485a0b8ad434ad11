// The vision library, and its images.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include <QPointF>

#include "platform/engines/engine.h"

namespace pixolan {

// The type of a sample. A byte holds eight samples of one bit, the leftmost in the highest bit.
enum TVisionDepth : uint32_t { vdByte = 0, vdWord = 2, vdFloat = 5, vdBit = 0xA0000001 };

struct TVisionLayout {
    int Width = 0;
    int Height = 0;
    TVisionDepth Depth = vdByte;
    int Channels = 0;
};

// An image that the engine has made. Row 0 is the top one, and the first in memory.
class TPXVisionImage {
public:
    virtual ~TPXVisionImage() = default;

    virtual TVisionLayout Layout() const = 0;
    // Returns the number of bytes in a row that hold pixels.
    virtual int64_t RowLen() const = 0;
    virtual uint8_t* Row(int y) = 0;
    const uint8_t* Row(int y) const { return const_cast<TPXVisionImage*>(this)->Row(y); }

    int Resolution = 0;                           // dots per inch; 0: not known
    std::shared_ptr<TPXVisionImage> AlphaChannel; // may be null
};

// All methods raise std::bad_alloc, and EPlatformError when the library refuses something.
class IVisionEngine : public IEngine {
public:
    static constexpr TEngineName EngineName{"vision", "libopencv-photo-dev"};

    // Creates an image with pixels of its own, which are not initialised.
    virtual std::shared_ptr<TPXVisionImage> CreateImage(const TVisionLayout& layout) = 0;
    // Creates an image over rows of the caller, which are `rowStep` bytes apart and must outlive the image.
    virtual std::shared_ptr<TPXVisionImage> CreateImageOver(const TVisionLayout& layout, uint8_t* firstRow,
                                                            int64_t rowStep) = 0;

    // Each of the following methods makes a new image.

    // Bends the image so that each point of `from` moves to the matching point of `to`: four points by a
    // perspective, more by a spline. Uncovered pixels get the only pixel of `fill`, or without it the nearest
    // one of the border. Raises if a side is longer than 32,766 pixels.
    virtual std::shared_ptr<TPXVisionImage> Warp(const TPXVisionImage& image, std::span<const QPointF> from,
                                                 std::span<const QPointF> to, const TPXVisionImage* fill) = 0;
    // Replaces the pixels whose byte in `mask` isn't 0, and takes the new ones from those within `radius`.
    // Method 0 continues edges into the hole, 1 fills it from its rim inwards.
    virtual std::shared_ptr<TPXVisionImage> Inpaint(const TPXVisionImage& image, const TPXVisionImage& mask,
                                                    int radius, int method) = 0;
    // Averages patches of `patchSize` that look alike within windows of `windowSize`. The image must have
    // three bytes per pixel.
    virtual std::shared_ptr<TPXVisionImage> Denoise(const TPXVisionImage& image, double strength,
                                                    double colorStrength, int patchSize, int windowSize) = 0;
};

}
