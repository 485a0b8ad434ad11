// A drawing in pencil strokes.
#pragma once

#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

struct TPencilSketch {
    bool GrayScale = false;
    int LevelSteps = 7;
    int MaxTextures = 50;
    int EdgeBlurAmount = 7;
    double EdgeAmount = 0.5;
    double LineThickness = 1.0;
    double DarkeningFactor = 0.95;
    double LineAlpha = 0.2;
    double LineDensity = 0.5;
    double Lightness = 1.8;
    bool AntialiasedLines = true;
};
void PencilSketchBitmap(TPXBitmap& bitmap, const TPencilSketch& sketch, const TPercentEvent& onPercent = {});

}
