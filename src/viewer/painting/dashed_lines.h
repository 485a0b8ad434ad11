// Marching ants along straight lines.
#pragma once

#include <array>
#include <cstdint>

#include <QPolygon>
#include <QWidget>

#include "platform/geometry.h"
#include "platform/graphics/colors.h"

namespace pixolan {

class TCanvas;

// Returns the thickness of a frame on the window in the screen's own pixels. It looks the same on every
// screen.
int FrameThickness(const QWidget& control);

// Collects the pixels of dashed lines: four in one colour, four in the other, continued from line to line.
// The lines are opaque, so the next phase can be drawn straight over the last one.
class TDashedLines {
public:
    // Only pixels in `visible` are computed and kept.
    TDashedLines(const TRect& visible, int phase, int thickness)
        : fVisible(visible), fThickness(thickness), fCounter(int64_t(phase) * thickness) {}

    // Adds a line without its last pixel.
    void Add(TPoint from, TPoint to);
    void Draw(TCanvas& canvas, TColor color1, TColor color2) const;

private:
    TRect fVisible;
    int fThickness;
    int64_t fCounter;
    std::array<QPolygon, 2> fPixels;
};

}
