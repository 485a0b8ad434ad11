#include "processing/effects/pencil_strokes.h"

#include <algorithm>
#include <cmath>

#include "foundation/pxxDefs.h"

namespace pixolan {

TPencilTexture::TPencilTexture(TSize size, const TPencil& pencil, unsigned seed)
    : fSize(size), fPencil(pencil), fTexels(size_t(size.Width) * size_t(size.Height)), fRandom(seed) {
    // On average, a line has fewer pixels than its length.
    constexpr double LengthPerPixel = 1.12;
    const double coverage = pencil.Antialiased ? LengthPerPixel * pencil.Thickness : 1;
    const double kept = std::max(1 - coverage * pencil.Alpha, 0.0);
    for (size_t level = 0; level < fDarkened.size(); ++level)
        fDarkened[level] = uint8_t(kept * double(level));
}

void TPencilTexture::DrawTexture(const THatching& hatching) {
    std::fill(fTexels.begin(), fTexels.end(), 255);
    // Each stroke takes at least one level, so more strokes than this over a pixel can't make it darker.
    constexpr double MostLayers = 1024;
    const auto area = double(fTexels.size());
    const double length = 0.2 * std::sqrt(area);
    const double layers = std::min(hatching.Density / fPencil.Thickness / fPencil.Alpha, MostLayers);
    // The edges of strokes that are much finer than a pixel are invisible, and there are thousands of these
    // strokes.
    const bool isThin = fPencil.Antialiased ? fPencil.Thickness <= 0.5 : fPencil.Thickness == 1;
    TDPoint halves[3]; // half a stroke to one side, straight on, and to the other side
    for (int side = -1; side <= 1; ++side) {
        const double angle = hatching.Angle + hatching.Spread * side / 2;
        halves[side + 1] = {std::cos(angle) * length / 2, std::sin(angle) * length / 2};
    }
    std::uniform_real_distribution<double> uniform;
    for (double strokes = area * layers / length; strokes >= 1; --strokes) {
        const auto [dx, dy] = halves[int(std::nearbyint(2 * uniform(fRandom) - 1)) + 1];
        const TDPoint center{uniform(fRandom) * fSize.Width, uniform(fRandom) * fSize.Height};
        const TPoint from{int(center.X - dx), int(center.Y - dy)}, to{int(center.X + dx), int(center.Y + dy)};
        if (isThin)
            DarkenLine(from, to);
        else
            DarkenWideLine(from, to);
    }
}

inline void TPencilTexture::DarkenTexel(int x, int y, double coverage) {
    if (x < 0 || y < 0 || x >= fSize.Width || y >= fSize.Height)
        return;
    uint8_t& texel = fTexels[size_t(y) * size_t(fSize.Width) + size_t(x)];
    texel = uint8_t(std::max(1 - coverage * fPencil.Alpha, 0.0) * texel);
}

// Draws a line that is one pixel wide. A finer stroke covers it only in part.
void TPencilTexture::DarkenLine(TPoint from, TPoint to) {
    const int64_t dx = std::abs(to.X - from.X), dy = std::abs(to.Y - from.Y);
    const int stepX = from.X < to.X ? 1 : -1, stepY = from.Y < to.Y ? 1 : -1;
    int64_t error = dx - dy;
    for (TPoint p = from;;) {
        if (p.X >= 0 && p.Y >= 0 && p.X < fSize.Width && p.Y < fSize.Height) {
            uint8_t& texel = fTexels[size_t(p.Y) * size_t(fSize.Width) + size_t(p.X)];
            texel = fDarkened[texel];
        }
        if (p == to)
            return;
        const int64_t twice = 2 * error;
        if (twice >= -dy) {
            error -= dy;
            p.X += stepX;
        }
        if (twice <= dx) {
            error += dx;
            p.Y += stepY;
        }
    }
}

// Follows the thin line, and goes sideways from each of its pixels. The error term of a pixel is its distance
// from the line times the line's length.
void TPencilTexture::DarkenWideLine(TPoint from, TPoint to) {
    const int64_t dx = std::abs(to.X - from.X), dy = std::abs(to.Y - from.Y);
    const int stepX = from.X < to.X ? 1 : -1, stepY = from.Y < to.Y ? 1 : -1;
    const double length = from == to ? 1 : std::hypot(dx, dy), perError = 1 / length;
    const double halfWidth = (std::min<double>(fPencil.Thickness, fSize.Width + fSize.Height) + 1) / 2;
    const auto reach = int64_t(std::ceil(length * halfWidth));
    const double most = std::min(fPencil.Thickness, 1.0); // a fine stroke covers a part of a pixel
    auto darken = [&](int x, int y, int64_t error) {
        DarkenTexel(x, y, std::clamp(halfWidth - double(std::abs(error)) * perError, 0.0, most));
    };

    int64_t error = dx - dy;
    for (TPoint p = from;;) {
        darken(p.X, p.Y, error - dx + dy);
        const int64_t before = error;
        int x = p.X;
        if (2 * before >= -dx) {
            int y = p.Y;
            for (int64_t aside = before + dy; aside < reach && (y != to.Y || dx > dy); aside += dx)
                darken(p.X, y += stepY, aside);
            if (p.X == to.X)
                return;
            error -= dy;
            p.X += stepX;
        }
        if (2 * before <= dy) {
            for (int64_t aside = dx - before; aside < reach && (x != to.X || dx < dy); aside += dy)
                darken(x += stepX, p.Y, aside);
            if (p.Y == to.Y)
                return;
            error += dx;
            p.Y += stepY;
        }
    }
}

}
