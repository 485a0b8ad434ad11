// A drawing in pencil strokes.
#pragma once

#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

struct TPencilSketch {
    bool GrayScale = false;
    int LevelSteps = 7;     // of each channel; reduced while more than MaxTextures would be needed
    int MaxTextures = 50;   // one for each combination of levels in and next to the image's colours
    int EdgeBlurAmount = 7; // side of the window in which contours are found
    double EdgeAmount = 0.5;
    double LineThickness = 1.0;
    double DarkeningFactor = 0.95;
    double LineAlpha = 0.2;
    double LineDensity = 0.5;
    double Lightness = 1.8;
    bool AntialiasedLines = true;
    unsigned Seed = 0; // 0: other strokes on each call

    // Returns false for a pencil that leaves no mark. Raises EPXException for fewer than two levels.
    bool CanDraw() const;
};

// Takes px24RGB of at least 2 x 2 pixels. Other bitmaps stay unchanged.
void PencilSketchBitmap(TPXBitmap& bitmap, const TPencilSketch& sketch, const TPercentEvent& onPercent = {});

}
