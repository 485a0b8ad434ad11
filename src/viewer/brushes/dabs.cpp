/*
 * Makes the pixels of brush dabs and lays them into the overlay that holds a stroke.
 * CreateBrushShapeBitmap builds a dab that can be reused: colours first, then the shape as alpha,
 * then the turn; MergeDabIntoOverlay blends it in run by run. FillSpray and FillTexture write
 * random grain straight into the overlay, where the alpha left by earlier grain decides how much
 * more is added. Runs come back cut to what the overlay holds, so the code works from a run's own
 * start and count.
 */
#include "viewer/brushes/dabs.h"

#include <cmath>
#include <random>

#include <QPainter>

#include "bitmap/pxgdiplus.h"
#include "bitmap/pxxCanvasUtils.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/measuring.h"
#include "processing/rows/allocation.h"
#include "viewer/brushes/painted_picture.h"

namespace pixolan {

namespace {

// Draws the shape symmetric to the middle of the bitmap, which drawing on its canvas wouldn't do.
void DrawTipShape(TPXBitmap& alpha, const TBrushTip& tip) {
    const auto [width, height] = tip.Size;
    QImage coverage(width, height, QImage::Format_Alpha8);
    if (coverage.isNull())
        throw std::bad_alloc();
    coverage.fill(0);
    QPainter painter(&coverage);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(Qt::black);
    const QRectF box(0, 0, width, height);
    const double corner = std::min(width, height) / 3 / 2.0;
    // An ellipse one pixel thin would cover its pixels only in part and look faint.
    if (tip.Shape == pxcsRectangle || width == 1 || height == 1)
        painter.drawRect(box);
    else if (tip.Shape == pxcsRoundRect)
        painter.drawRoundedRect(box, corner, corner);
    else
        painter.drawEllipse(box);
    painter.end();
    const double opacity = std::clamp(tip.Opacity, 0.0, 1.0);
    for (int y = 0; y < height; ++y)
        std::transform(coverage.constScanLine(y), coverage.constScanLine(y) + width, alpha.Scanline(y),
                       [&](int covered) {
                           return uint8_t(RoundCoordinate(opacity * (tip.AntiAlias    ? covered
                                                                     : covered >= 128 ? 255
                                                                                      : 0)));
                       });
    alpha.SetFull(false);
}

// Returns a number from 0 to `range` - 1, or 0 when there is no choice.
int RandomBelow(int range) {
    thread_local std::minstd_rand generator(std::random_device{}());
    return range > 1 ? int(generator() % unsigned(range)) : 0;
}

// The denser the spray already is, the less is added.
uint8_t SprayedAlpha(int old, int least, int most) {
    // The gain shrinks with the square of the room left: with limits of 0 and 255, an old alpha of
    // 128 allows a gain of up to 64, and one of 255 none.
    const int gain = RoundCoordinate(double(most - least) * (256 - old) * (256 - old) / 65025);
    const int alpha = RandomBelow(gain + 1) + std::max(least, old);
    return uint8_t(std::min(alpha + (alpha == old && old > 0 && most > 0), 255));
}

uint8_t TexturedAlpha(int old, int least, int most) {
    // The old alpha divides the random part: 51 gives a damping of 20, so limits of 0 and 255 add
    // at most 13. The lower bound of 1 keeps an unpainted pixel from dividing by zero.
    const int damping = std::max(1, RoundCoordinate(old * 100 / 255.0));
    return uint8_t(
        std::min(RoundCoordinate(double(RandomBelow(most - least)) / damping) + std::max(least, old), 255));
}

}

std::pair<int, int> EllipseColumns(const TRect& box, int y) {
    // Dabs lie on whole pixels, which makes a slanted line wider. The slack makes up for that.
    constexpr double Slack = 0.25;
    // `y` must lie in the box, as the root below has no real value beyond it. In a box of 10 by
    // 10, the top row gets an inset of 3, which leaves columns 3 to 6, and the middle rows get all
    // 10.
    const double fromMiddle = (y - box.Top + 0.5 - box.Height() / 2.0) / (box.Height() / 2.0 - Slack);
    const double half = (box.Width() / 2.0 - Slack) * std::sqrt(1 - fromMiddle * fromMiddle);
    const int inset = std::min(int(box.Width() / 2.0 - half + 0.5), (box.Width() - 1) / 2);
    return {box.Left + inset, box.Right - inset};
}

std::unique_ptr<TPXBitmap> CreateBrushShapeBitmap(const TBrushTip& tip) {
    const TRect box{0, 0, tip.Size.Width, tip.Size.Height};
    auto dab = NewBitmap(box.Width(), box.Height(), px24RGB, ColorToRGB(tip.Color));
    if (tip.Color2 != clNone) {
        DrawBasicShapeOnCanvas(dab->PXCanvas(), box, {.Fill = {tip.Color, tip.Color2, tip.Gradient}}, 0,
                               false);
        dab = ReadArea(*dab, box); // a copy without the canvas
    }
    // Goes after the gradient, because ReadArea has replaced the bitmap together with its alpha
    // channel.
    DrawTipShape(*dab->AlphaChannel(), tip);
    if (tip.Angle != 0)
        dab->Rotate(tip.Angle, pxrNone, clWhite);
    return dab;
}

void FitDabTo(TPXBitmap& dab, TSize size) {
    if (!dab.IsSize(size.Width, size.Height))
        dab.Resize(size.Width, size.Height, clWhite, 0, pxhCenter, pxvCenter);
}

// The dab needs px24RGB pixels and an alpha channel. Except with Replace, the larger alpha wins,
// so overlapping dabs don't add up: 100 over 180 stays 180.
void MergeDabIntoOverlay(TStrokeOverlay& overlay, const TPXBitmap& dab, TPoint place, TDabMerging merging) {
    const TPXBitmap& dabAlpha = *dab.AlphaChannelOpt();
    overlay.ForEachRun(
        Bounds(place.X, place.Y, dab.Width(), dab.Height()), [&](const TStrokeOverlay::TRun run) {
            const int column = run.Start.X - place.X, row = run.Start.Y - place.Y;
            const TRGB* colors = dab.Row<TRGB>(row) + column;
            const uint8_t* alpha = dabAlpha.Scanline(row) + column;
            if (merging == TDabMerging::Replace) {
                std::copy_n(colors, run.Count, run.Colors);
                std::copy_n(alpha, run.Count, run.Alpha);
                return;
            }
            // Runs before the alpha is updated, as Paint has to see which pixels were still
            // unpainted. Those take the dab's colour whole. OverPicture mixes there too, so an
            // alpha of 64 brings in about a quarter of the new colour.
            for (int i = 0; merging != TDabMerging::Coverage && i < run.Count; ++i)
                if (alpha[i] != 0)
                    run.Colors[i] =
                        Mixed(run.Colors[i], colors[i],
                              merging == TDabMerging::Paint && run.Alpha[i] == 0 ? 255 : alpha[i]);
            for (int i = 0; i < run.Count; ++i)
                run.Alpha[i] = std::max(run.Alpha[i], alpha[i]);
        });
}

void FillSpray(TStrokeOverlay& overlay, const TRect& box, const TGrain& grain, double density,
               bool textured) {
    const int width = box.Width(), height = box.Height();
    const bool round = grain.Shape != pxcsRectangle && width > 1 && height > 1;
    const auto radius = [&](int side) {
        return side / 2.0 + (grain.Shape == pxcsRoundRect ? RoundCoordinate(0.03 * side) : 0);
    };
    // Many more points than pixels would change nothing.
    const double wanted = std::clamp(std::min(width, height) * density, 0.0, 16.0 * double(box.Area()));
    // Points that miss the shape are drawn again without being counted. Those that fall outside
    // the overlay do count, so a spray isn't denser where it is cut off.
    for (int left = RoundCoordinate(wanted) + 1; left > 0;) {
        const int x = RandomBelow(width), y = RandomBelow(height);
        if (round && std::hypot((x + 0.5 - width / 2.0) / radius(width),
                                (y + 0.5 - height / 2.0) / radius(height)) > 1)
            continue;
        --left;
        if (const TStrokeOverlay::TRun point = overlay.Run(box.Top + y, box.Left + x, box.Left + x + 1);
            point.Count > 0) {
            *point.Colors = grain.Color;
            *point.Alpha = textured ? SprayedAlpha(*point.Alpha, grain.AlphaMin, grain.AlphaMax)
                                    : uint8_t(grain.AlphaMax);
        }
    }
}

void FillTexture(TStrokeOverlay& overlay, const TRect& box, const TGrain& grain, bool centered) {
    const int width = box.Width(), height = box.Height();
    for (int row = 0; row < height; ++row) {
        const int chord = grain.Shape == pxcsCircle ? EllipseRowWidth(width, height, row) : width;
        const int left = box.Left + (width - chord) / 2;
        const TStrokeOverlay::TRun run = overlay.Run(box.Top + row, left, left + chord);
        for (int i = 0; i < run.Count; ++i) {
            // Distance is counted along columns plus rows. In a square box of 20 by 20, a pixel 10
            // away gets half the strength and the top left corner none, which leaves its old alpha
            // as it was.
            const int away = std::abs(run.Start.X + i - (left + chord / 2)) + std::abs(row - height / 2);
            const double strength = centered ? std::max(0.0, 1 - 2.0 * away / (width + height)) : 1;
            run.Colors[i] = grain.Color;
            run.Alpha[i] = TexturedAlpha(run.Alpha[i], RoundCoordinate(grain.AlphaMin * strength),
                                         RoundCoordinate(grain.AlphaMax * strength));
        }
    }
}

}
