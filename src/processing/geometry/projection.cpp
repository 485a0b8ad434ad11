/*
 * Draws pictures into a quadrilateral by walking over the target's pixels and looking up each one
 * in the source through the inverse of a projective map. A card in space is first reduced to four
 * whole-numbered corners by CalcProjectedCorners, and DrawProjectedCard then draws the picture
 * and, if wanted, its fading mirror image with DrawBitmapPerspective. Corners run from the upper
 * left clockwise through these steps. Drawing needs a px24RGB target and otherwise does nothing.
 */
#include "processing/geometry/projection.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "foundation/colors/compositing.h"
#include "processing/geometry/mixing.h"
#include "processing/geometry/projective_map.h"
#include "processing/rows/bands.h"
#include "processing/rows/pixel_rows.h"

namespace pixolan {

namespace {

// A corner level with the eye divides by zero in the projection. Such values become 0, and huge
// ones are limited so that the conversion to int stays defined.
int WholePlace(double value) {
    return std::isfinite(value) ? int(std::clamp(value, -1e6, 1e6)) : 0;
}

std::optional<TProjectiveMap> MapToCorners(const TPXQuadCoords& q) {
    return TProjectiveMap::ToCorners(std::array<TDPoint, 4>{TDPoint(q.x0, q.y0), TDPoint(q.x1, q.y1),
                                                            TDPoint(q.x2, q.y2), TDPoint(q.x3, q.y3)});
}

// Returns the alpha for a pixel in a row of the source, when the picture fades over its height. Blending
// limits the source's alpha, copying scales it.
int FadedAlpha(int sourceAlpha, int row, int height, bool towardsBottom, bool blends) {
    // At row 25 of 100, fading towards the bottom, a source alpha of 200 becomes 75 * 200 / 100 =
    // 150.
    if (!blends)
        return int(int64_t(towardsBottom ? height - row : row) * sourceAlpha / height);
    // For the same row, 63 of 255 have passed, so the limit is 192 and an alpha of 200 becomes
    // 192, while 100 stays 100.
    const int passed = int(int64_t(row) * 255 / height);
    return std::min(sourceAlpha, towardsBottom ? 255 - passed : passed);
}

}

bool EnclosesArea(const TPXQuadCoords& corners) {
    return MapToCorners(corners).has_value();
}

void DrawBitmapPerspective(const TPXBitmap& source, TPXBitmap& target, const TPXQuadCoords& q,
                           const TDrawnAlpha& alpha) {
    auto map = MapToCorners(q);
    if (!map || alpha.Transparency == 0 || source.IsEmpty() || target.PixelFormat() != px24RGB)
        return;
    if (source.PixelFormat() != px24RGB) {
        TPXBitmap copy(source);
        // px24RGB has no fourth byte, so the alpha must be in a channel before the format changes.
        copy.SetAlphaLocation(iaAlphaChannel);
        copy.SetPixelFormat(px24RGB);
        return DrawBitmapPerspective(copy, target, q, alpha);
    }
    if (alpha.Merge && IsTranslucent(target)) { // both alphas and both colours count
        // The picture is drawn alone on a transparent layer, with its alpha copied instead of
        // blended, and the layer is merged as a whole. Merge is off in the inner call, so it can't
        // get here again.
        TPXBitmap layer(target.Width(), target.Height(), clBlack, 0);
        TDrawnAlpha alone = alpha;
        alone.Merge = false;
        DrawBitmapPerspective(source, layer, q, alone);
        return target.MergeWithAlpha(layer, 0, 0);
    }
    TProjectiveMap back = map->Inverse();
    auto [minX, maxX] = std::minmax({q.x0, q.x1, q.x2, q.x3});
    auto [minY, maxY] = std::minmax({q.y0, q.y1, q.y2, q.y3});
    // The right and bottom edges are exclusive, so 1 is added to include the pixels at the
    // outermost corners.
    TRect area = ClipToBitmap({minX, minY, maxX + 1, maxY + 1}, target);

    int width = source.Width(), height = source.Height();
    const auto fitted = source.FittedAlphaChannel();
    const TPXBitmap* sourceAlpha = fitted.get();
    TPXBitmap* targetAlpha = alpha.Merge ? nullptr : target.AlphaChannel();
    bool fades = alpha.Min >= 0 && alpha.Max >= 0;
    bool towardsBottom = q.y0 < q.y3;
    for (int y = area.Top; y < area.Bottom; ++y) {
        TRGB* out = target.Row<TRGB>(y);
        for (int x = area.Left; x < area.Right; ++x) {
            TDPoint place = back.Map(x, y);
            // Adding 0.5 before the cut to int picks the nearest column: 0.25 of a width of 100
            // gives 25.5 and column 25.
            double sourceX = width * place.X + 0.5, sourceY = height * place.Y + 0.5;
            // Written as a negation so that NaN fails the test too and never becomes an index.
            if (!(sourceX >= 0 && sourceX < width && sourceY >= 0 && sourceY < height))
                continue;
            int column = int(sourceX), row = int(sourceY);
            TRGB color = source.Row<TRGB>(row)[column];
            const int own = sourceAlpha ? sourceAlpha->Scanline(row)[column] : 255;
            int opacity = std::min(alpha.Transparency, own);
            if (fades) {
                opacity = std::min(opacity, FadedAlpha(own, row, height, towardsBottom, alpha.Merge));
                // With limits of 20 and 200, an opacity of 10 is raised to 20 and 250 is lowered
                // to 200. If Max is below Min, Min wins.
                opacity = std::max(alpha.Min, std::min(opacity, std::max(alpha.Min, alpha.Max)));
            }
            if (targetAlpha) {
                out[x] = color;
                targetAlpha->Scanline(y)[x] = uint8_t(std::clamp(opacity, 0, 255));
            } else {
                out[x] = Mixed(out[x], color, std::clamp(opacity, 0, 255));
            }
        }
    }
    // IsTranslucent skips channels marked as full, so the mark has to go once lower alphas may be
    // in it.
    if (targetAlpha)
        targetAlpha->SetFull(false);
}

TPXQuadCoords CalcProjectedCorners(const TProjectedCard& card) {
    double turnX = card.RotateX * std::numbers::pi / 180, turnY = card.RotateY * std::numbers::pi / 180;
    // Turns a corner about the vertical axis, then the horizontal one, and scales it by its
    // distance. For a card 200 wide with RotateY 30, Depth 400 and no translation, the right edge
    // gets x = 86.6 and z = -50, so 400 / 350 enlarges it to about 98.9 from the centre. The
    // translation shifts the corner before the turn and is taken off at the end.
    auto corner = [&](double sideX, double sideY) {
        double x = sideX * card.Size.Width / 2 + card.Translation.X;
        double y = sideY * card.Size.Height / 2 + card.Translation.Y;
        double z = -std::sin(turnY) * x;
        x = std::cos(turnY) * x;
        double turnedY = std::cos(turnX) * y - std::sin(turnX) * z;
        z = std::sin(turnX) * y + std::cos(turnX) * z;
        double shrink = card.Depth / (card.Depth + z);
        return TPoint{WholePlace(card.Center.X + x * shrink - card.Translation.X),
                      WholePlace(card.Center.Y + turnedY * shrink - card.Translation.Y)};
    };
    TPoint a = corner(-1, -1), b = corner(1, -1), c = corner(1, 1), d = corner(-1, 1);
    return {a.X, a.Y, b.X, b.Y, c.X, c.Y, d.X, d.Y};
}

void DrawProjectedCard(const TPXBitmap& source, TPXBitmap& target, const TPXQuadCoords& q,
                       const TDrawnAlpha& alpha) {
    TDrawnAlpha plain = alpha;
    // Negative limits switch the fading off for the upright picture.
    plain.Min = plain.Max = -1;
    DrawBitmapPerspective(source, target, q, plain);
    if (alpha.Min < 0 || alpha.Max < 0)
        return;
    // The mirror image hangs from the lower edge. With y0 = 10 and y3 = 110, the source's upper
    // left goes to 210 and its lower left to 110. The swapped order also makes
    // DrawBitmapPerspective fade away from the shared edge.
    int left = std::abs(q.y3 - q.y0), right = std::abs(q.y2 - q.y1);
    DrawBitmapPerspective(source, target,
                          {q.x0, q.y3 + left, q.x1, q.y2 + right, q.x2, q.y1 + right, q.x3, q.y0 + left},
                          alpha);
}

TPXQuadCoords ProjectDrawBitmap(const TPXBitmap& source, TPXBitmap& target, const TProjectedCard& card,
                                const TDrawnAlpha& alpha) {
    TPXQuadCoords corners = CalcProjectedCorners(card);
    DrawProjectedCard(source, target, corners, alpha);
    return corners;
}

TProjectedCard FitCardToSource(const TPXBitmap& source, const TProjectedCard& card) {
    TProjectedCard fitted = card;
    if (!source.IsEmpty()) {
        // The smaller ratio fits both sides: a source of 400 x 200 in a card of 100 x 100 gets
        // 0.25 and becomes 100 x 50. Very thin pictures keep at least one pixel, and an empty
        // source leaves the card as it is, which avoids a division by zero.
        double scale =
            std::min(double(card.Size.Width) / source.Width(), double(card.Size.Height) / source.Height());
        fitted.Size = {std::clamp(RoundToEven(source.Width() * scale), 1, std::max(1, card.Size.Width)),
                       std::clamp(RoundToEven(source.Height() * scale), 1, std::max(1, card.Size.Height))};
    }
    return fitted;
}

TPXQuadCoords ProjectDrawFit(const TPXBitmap& source, TPXBitmap& target, const TProjectedCard& card,
                             const TDrawnAlpha& alpha) {
    return ProjectDrawBitmap(source, target, FitCardToSource(source, card), alpha);
}

}
