// Connected areas: the magic wand (magic_wand.cpp), outlines of masks (outlines.cpp), objects on a
// background (objects.cpp).
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "foundation/pxxDefs.h"
#include "platform/geometry.h"

namespace pixolan {

class TPXBitmap;
class TPXMask;

// A seed, and which pixels match it.
struct TWandSeed {
    TPoint Point;
    int Tolerance = 0;       // for each channel
    int SampleSize = 1;      // side of the square whose average is the reference colour
    bool MaxFilter = false;  // the eight neighbours of each pixel are taken, too
    bool CheckAlpha = false; // outlines only: the alpha must be within the tolerance, too
    bool SkipHidden = false; // fully transparent pixels match each other, whatever colours they hide
};

// Areas are connected across the sides of pixels, not their corners. A seed outside the image finds nothing.

// Returns the polygon around the area, clockwise along the outer edges of its pixels. Holes aren't traced.
std::vector<TPoint> MagicWandOutline(const TPXBitmap& bitmap, const TWandSeed& seed);
void MagicWandFloodMask(const TPXBitmap& bitmap, const TWandSeed& seed, TPXMask& mask, int value);
// Selects every matching pixel of the image, connected or not.
void SelectColorRangeMask(const TPXBitmap& bitmap, const TWandSeed& seed, TPXMask& mask, int value);

// Steps from cell to cell of a grid that is `Scale` times finer than the pixels. They are the characters from
// '0' (east) counter-clockwise to '7' (south-east).
class TPXChainCode {
public:
    explicit TPXChainCode(int scale) : fScale(scale) {}

    int Scale() const { return fScale; }
    const std::string& Code() const { return fCode; }
    void add(char code) { fCode += code; }
    // Returns the steps from pixel to pixel.
    TPXChainCode postProcess() const;

    static TPoint StepOf(char code);

private:
    int fScale;
    std::string fCode;
};

// Returns the corners of the outlines of a mask's set pixels, including holes, inside a rectangle that
// includes its right and bottom. The points are border pixels. They are traced on a grid that is `scale`
// times finer; a `scale` of 4 follows lines of a single pixel.
std::vector<std::vector<TPoint>> TraceMaskOutlines(const TPXMask& mask, const TRect& rect, int scale);

struct TObjectSearch {
    int Quality = 4;              // the scale of the tracing
    bool MergeCommonAreas = true; // merges boxes that overlap or touch; else only those inside another
    int MinSize = 10;             // compared with the longer side plus 1
    struct TRange {
        TRGB Begin, End;
    };
    // The background colours of a px24RGB image. Without them, and in other formats, light pixels are the
    // background.
    std::optional<TRange> Background;
};
// Returns the boxes of the objects, which include their right and bottom.
std::vector<TRect> FindObjectBoxes(const TPXBitmap& bitmap, const TObjectSearch& search);

}
