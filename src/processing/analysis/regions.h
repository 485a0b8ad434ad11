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

// The pixels that a seed stands for.
struct TWandSeed {
    TPoint Point;
    int Tolerance = 0;       // for each channel
    int SampleSize = 1;      // side of the square whose average is the reference colour
    bool MaxFilter = false;  // every pixel brings its eight neighbours along
    bool CheckAlpha = false; // outlines only: the alpha has to be within the tolerance too
    bool SkipHidden = false; // pixels that are fully transparent are alike, whatever colours they hide
};

// Areas are connected across the sides of pixels, not their corners. A seed outside the image finds nothing.

// The polygon around the area, clockwise along the outer edges of its pixels. Holes are not traced.
std::vector<TPoint> MagicWandOutline(const TPXBitmap& bitmap, const TWandSeed& seed);
void MagicWandFloodMask(const TPXBitmap& bitmap, const TWandSeed& seed, TPXMask& mask, int value);
// Every matching pixel of the image, connected or not.
void SelectColorRangeMask(const TPXBitmap& bitmap, const TWandSeed& seed, TPXMask& mask, int value);

// Steps from cell to cell of a grid that is `Scale` times finer than the pixels: the characters '0' (east) to
// '7' (south-east), counter-clockwise.
class TPXChainCode {
public:
    explicit TPXChainCode(int scale) : fScale(scale) {}

    int Scale() const { return fScale; }
    const std::string& Code() const { return fCode; }
    void add(char code) { fCode += code; }
    // The steps from pixel to pixel.
    TPXChainCode postProcess() const;

    static TPoint StepOf(char code);

private:
    int fScale;
    std::string fCode;
};

// The corners of the outlines of a mask's set pixels, holes too, inside a rectangle that includes its right
// and bottom. The points are border pixels. They are traced on a grid that is `scale` times finer; 4 follows
// lines of a single pixel.
std::vector<std::vector<TPoint>> TraceMaskOutlines(const TPXMask& mask, const TRect& rect, int scale);

struct TObjectSearch {
    int Quality = 4;              // the scale of the tracing
    bool MergeCommonAreas = true; // boxes that overlap or touch become one; else only one inside another goes
    int MinSize = 10;             // of the longer side, plus 1
    struct TRange {
        TRGB Begin, End;
    };
    // The colours of the background of a px24RGB image. Without them, and in other formats, it is what is
    // light.
    std::optional<TRange> Background;
};
// The boxes of the objects, with their right and bottom.
std::vector<TRect> FindObjectBoxes(const TPXBitmap& bitmap, const TObjectSearch& search);

}
