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

// Of a frame that is drawn on the window, in the screen's own pixels: as wide to the eye on every screen.
int FrameThickness(const QWidget& control);

// Collects the pixels of lines, four in one colour and four in the other, on from line to line. They cover
// what is below, so the next phase is simply drawn over the last.
class TDashedLines {
public:
    // Only what lies in `visible` is kept, and only that costs time.
    TDashedLines(const TRect& visible, int phase, int thickness)
        : fVisible(visible), fThickness(thickness), fCounter(int64_t(phase) * thickness) {}

    // Without the last pixel.
    void Add(TPoint from, TPoint to);
    void Draw(TCanvas& canvas, TColor color1, TColor color2) const;

private:
    TRect fVisible;
    int fThickness;
    int64_t fCounter;
    std::array<QPolygon, 2> fPixels;
};

}
