// Sheets of paper that are covered with random pencil strokes.
#pragma once

#include <array>
#include <cstdint>
#include <random>
#include <vector>

#include "platform/geometry.h"

namespace pixolan {

struct TPencil {
    double Thickness = 1; // pixels, above 0
    double Alpha = 0.2;   // how much of the paper's light a stroke takes, above 0
    bool Antialiased = true;
};

struct THatching {
    double Angle = 0;   // radians
    double Spread = 0;  // strokes lie at Angle, or half of this to either side of it
    double Density = 0; // graphite on a pixel: the strokes times their alpha
};

// One byte per pixel: 255 is paper, and lower values are graphite.
class TPencilTexture {
public:
    TPencilTexture(TSize size, const TPencil& pencil, unsigned seed);

    // Draws on a fresh sheet.
    void DrawTexture(const THatching& hatching);
    const uint8_t* Row(int y) const { return fTexels.data() + int64_t(y) * fSize.Width; }

private:
    void DarkenTexel(int x, int y, double coverage);
    void DarkenLine(TPoint from, TPoint to);
    void DarkenWideLine(TPoint from, TPoint to);

    TSize fSize;
    TPencil fPencil;
    std::array<uint8_t, 256> fDarkened; // each level after a thin line has darkened it
    std::vector<uint8_t> fTexels;
    std::mt19937 fRandom;
};

}
