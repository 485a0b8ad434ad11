// Cutting out turned rectangles and quadrilaterals.
#include "processing/geometry/cropping.h"

#include <algorithm>
#include <cmath>

#include <QPolygonF>

#include "foundation/geometry/fitting.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/measuring.h"
#include "processing/geometry/mixing.h"
#include "processing/geometry/projective_map.h"
#include "processing/geometry/weighed_pixels.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"

namespace pixolan {

namespace {

// A place between four pixels, with the weights of the second column and the second row. At the picture's
// edge the last column or row is used twice, so that nothing black or transparent is mixed in.
struct TPlace {
    int Column, Row, NextColumn, NextRow;
    double Right, Below;

    // Expects a place above -1 and below the source's size, as ForEachPlace checks, so that Column
    // and Row are valid. At X = 9.25 in a width of 10, both columns are 9, and the weight of 0.25
    // makes no difference.
    TPlace(TDPoint place, TSize source)
        : Column(int(place.X)), Row(int(place.Y)), NextColumn(std::min(Column + 1, source.Width - 1)),
          NextRow(std::min(Row + 1, source.Height - 1)), Right(place.X - Column), Below(place.Y - Row) {
        // The conversion to int rounds towards zero, so -0.4 gives column 0 and a weight of -0.4.
        // Adding 1 brings the weight back between 0 and 1, here to 0.6.
        Right += Right < 0;
        Below += Below < 0;
    }

    double Mix(double v00, double v01, double v10, double v11) const {
        // The first digit is the column, the second the row, so v01 lies below v00. With Right
        // 0.25, Below 0.5 and the values 0, 100, 200 and 100, the columns give 50 and 150, and the
        // result is 75.
        return (1 - Right) * ((1 - Below) * v00 + Below * v01) + Right * ((1 - Below) * v10 + Below * v11);
    }
    TWeighedPixel Mix(TWeighedPixel v00, TWeighedPixel v01, TWeighedPixel v10, TWeighedPixel v11) const {
        TWeighedPixel mixed{{}, float(Mix(v00.Weight, v01.Weight, v10.Weight, v11.Weight))};
        for (int i = 0; i < 4; ++i)
            mixed.Colors[i] = float(Mix(v00.Colors[i], v01.Colors[i], v10.Colors[i], v11.Colors[i]));
        return mixed;
    }
};

// Calls `put(x, y, place)` for the pixels of the straightened picture. `place` is nullptr outside the source.
template <typename TPut>
void ForEachPlace(TSize source, TSize straight, const TProjectiveMap& map, TPut put) {
    ForEachRow({0, 0, straight.Width, straight.Height}, {}, [&](int y) {
        for (int x = 0; x < straight.Width; ++x) {
            // The map takes shares of the straightened picture, from 0 to just below 1. A width of
            // 4 asks for 0, 0.25, 0.5 and 0.75.
            const TDPoint from = map.Map(double(x) / straight.Width, double(y) / straight.Height);
            const bool isInside =
                from.X > -1 && from.Y > -1 && from.X < source.Width && from.Y < source.Height;
            // Coordinates that aren't numbers fail every comparison and so count as outside,
            // before TPlace could convert them to int.
            if (isInside) {
                const TPlace place(from, source);
                put(x, y, &place);
            } else {
                put(x, y, nullptr);
            }
        }
    });
}

void Straighten(TPXBitmap& bitmap, TSize size, const TProjectiveMap& map) {
    TPXBitmap straight;
    AllocateBitmap(straight, size.Width, size.Height, bitmap.PixelFormat());
    // Bytes per pixel. Each byte is mixed on its own, so this suits just formats whose samples are
    // single bytes.
    const int samples = bitmap.BitCount() / 8;
    const TSize source{bitmap.Width(), bitmap.Height()};
    ForEachPlace(source, size, map, [&](int x, int y, const TPlace* place) {
        uint8_t* out = straight.Scanline(y) + int64_t(x) * samples;
        if (!place) {
            std::fill_n(out, samples, 0);
            return;
        }
        const int64_t left = int64_t(place->Column) * samples, right = int64_t(place->NextColumn) * samples;
        const uint8_t* upper = bitmap.Scanline(place->Row);
        const uint8_t* lower = bitmap.Scanline(place->NextRow);
        constexpr double hair = 1e-9; // makes up for rounding in the mean of equal values
        // The conversion cuts off the fraction: without the hair, a mean of 199.99999999999997
        // from four samples of 200 would become 199.
        for (int i = 0; i < samples; ++i)
            out[i] = uint8_t(
                hair + place->Mix(upper[left + i], lower[left + i], upper[right + i], lower[right + i]));
    });
    // The old pixels are read up to here, which is why the result is built in a bitmap of its own.
    bitmap.TakePixels(straight);
}

void StraightenWeighed(TPXBitmap& bitmap, TSize size, const TProjectiveMap& map) {
    const TSize source{bitmap.Width(), bitmap.Height()};
    const auto alpha = bitmap.FittedAlphaChannel();
    MixInOnePass(bitmap, alpha.get(), bitmap, size, {}, [&](const auto& pixels) {
        ForEachPlace(source, size, map, [&](int x, int y, const TPlace* place) {
            const auto put = pixels.Writer(y);
            if (!place)
                return put(x, TWeighedPixel{});
            // The order must be that of Mix: down the first column, then down the second.
            put(x, place->Mix(pixels.Inside(place->Column, place->Row),
                              pixels.Inside(place->Column, place->NextRow),
                              pixels.Inside(place->NextColumn, place->Row),
                              pixels.Inside(place->NextColumn, place->NextRow)));
        });
    });
}

// Repeats the outermost pixels of the picture around it on the canvas.
void FillAround(TPXBitmap& canvas, const TRect& picture) {
    const int width = canvas.Width(), height = canvas.Height();
    // Each step copies the column that the step before has filled. From a left side of 3, column 3
    // goes to 2, 2 to 1 and 1 to 0. A side on the canvas's edge needs no step.
    for (int x = picture.Left; x > 0; --x)
        canvas.CopyRectTo(canvas, x, 0, x - 1, 0, 1, height, true);
    for (int x = picture.Right; x < width - 1; ++x)
        canvas.CopyRectTo(canvas, x, 0, x + 1, 0, 1, height, true);
    // The rows are copied over the whole width, including what the loops above have filled, and
    // this gives the corners their colour.
    for (int y = picture.Top; y > 0; --y)
        canvas.CopyRectTo(canvas, 0, y, 0, y - 1, width, 1, true);
    for (int y = picture.Bottom; y < height - 1; ++y)
        canvas.CopyRectTo(canvas, 0, y, 0, y + 1, width, 1, true);
}

}

TPoint PlaceOnCanvas(const TPXBitmap& picture, TSize canvas, TPXHAlign horizAlign, TPXVAlign vertAlign) {
    // With 11 pixels of room, the alignments 0, 1 and 2 give 0, 5 and 11. On a canvas that is 5
    // too small they give 0, -2 and -5, as the division rounds towards zero.
    const auto aligned = [](int room, int align) { return align == 0 ? 0 : align == 1 ? room / 2 : room; };
    return {aligned(canvas.Width - picture.Width(), horizAlign),
            aligned(canvas.Height - picture.Height(), vertAlign)};
}

void CropRotatedRect(TPXBitmap& bitmap, const TRect& rect, double rotation, TPXAntialiasMode mode) {
    std::array<TDPoint, 4> corners{TDPoint(rect.Left, rect.Top), TDPoint(rect.Right, rect.Top),
                                   TDPoint(rect.Right, rect.Bottom), TDPoint(rect.Left, rect.Bottom)};
    // Finds where the turned rectangle lies in the picture. Just the box around it is cut out and
    // turned back, which spares turning the whole picture.
    RotateDPoints(corners, {(double(rect.Left) + rect.Right) / 2, (double(rect.Top) + rect.Bottom) / 2},
                  rotation);
    TDRect bounds = GetDPointsBounds(corners);
    // Take some more pixels on every side, so that the corners are blended with their surroundings.
    constexpr int margin = 3;
    // Bounds from 10.4 to 20.2 become 7 to 24.
    const TRect box{int(std::floor(bounds.Left)) - margin, int(std::floor(bounds.Top)) - margin,
                    int(std::ceil(bounds.Right)) + margin, int(std::ceil(bounds.Bottom)) + margin};

    const int right = bitmap.Width() - 1, bottom = bitmap.Height() - 1;
    // The part of the box within the picture. For a box from -5 to 50 on a picture 40 wide, that
    // is 0 to 39.
    TRect inside{std::clamp(box.Left, 0, right), std::clamp(box.Top, 0, bottom),
                 std::clamp(box.Right, 0, right), std::clamp(box.Bottom, 0, bottom)};
    TPXBitmap cut(bitmap, inside);
    // The box is now given relative to the cut. In the same example it runs from -5 to 50, which
    // makes the cut 56 wide.
    cut.Crop({box.Left - inside.Left, box.Top - inside.Top, box.Right - inside.Left,
              box.Bottom - inside.Top}); // transparent where the box reaches beyond the picture
    // Corners that only touch the picture's edge must not become transparent.
    if (bounds.Left >= -0.5 && bounds.Top >= -0.5 && bounds.Right <= right + 0.5 &&
        bounds.Bottom <= bottom + 0.5) {
        // From here on, `inside` counts from the corner of the enlarged cut, so that a left side
        // of 0 becomes 5 if the box began at -5.
        inside.Offset(-box.Left, -box.Top);
        FillAround(cut, inside);
    }
    cut.Rotate(-rotation, mode, clWhite);
    // The box was laid around the rectangle's own centre, so the upright rectangle is now looked
    // for in the middle of the cut.
    cut.Crop(CenterRectCoordsInBox(rect, {0, 0, cut.Width() - 1, cut.Height() - 1}));
    bitmap.AssignImage(cut);
    bitmap.ReplaceAlphaChannel(cut.DetachAlphaChannel());
    bitmap.HasAlphaChannel(true);
    bitmap.SetTurns(cut.Turns());
}

std::optional<TSize> CalcStraightenedSize(const TPXBitmap& bitmap, std::span<const TDPoint, 4> corners) {
    // Of two opposite sides the longer one counts, so that the side that perspective shortens
    // doesn't cost resolution.
    double across = std::max(DPointDistance(corners[0], corners[1]), DPointDistance(corners[2], corners[3]));
    double down = std::max(DPointDistance(corners[1], corners[2]), DPointDistance(corners[3], corners[0]));
    // `down` is a divisor below, so it must not be 0.
    if (!TProjectiveMap::ToCorners(corners) || down == 0 || bitmap.IsEmpty())
        return {};
    double aspect = CalcPerspectiveRectAspect({corners[0], corners[1], corners[2], corners[3]},
                                              {bitmap.Width() / 2.0, bitmap.Height() / 2.0});
    // Corners that can't be those of a rectangle in perspective have no proportions of their own.
    if (!std::isfinite(aspect) || aspect < across / down / 20 || aspect > across / down * 20)
        aspect = across / down;
    // The proportions are reached by enlarging one direction, not by shrinking the other. With 400
    // across and 200 down, an aspect of 1.5 gives 400 by 266.7, and an aspect of 3 gives 600 by
    // 200, before the sizes become whole numbers.
    bool wide = across / down >= aspect;
    int width = TruncCoordinate(wide ? across : aspect * down);
    int height = TruncCoordinate(wide ? across / aspect : down);
    if (width < 1 || height < 1)
        return {};
    return TSize{width, height};
}

void CropQuadrilateral(TPXBitmap& bitmap, std::span<const TDPoint, 4> corners) {
    const std::optional<TSize> size = CalcStraightenedSize(bitmap, corners);
    if (!size)
        return;
    // There is a map for sure, as CalcStraightenedSize returns no size without one.
    const TProjectiveMap map = *TProjectiveMap::ToCorners(corners);
    const bool hasPlainBytes = TPXPixelFormats{px8g, px24RGB, pxCMYK, px32RGB}.Has(bitmap.PixelFormat());
    // Opaque pixels can be mixed byte by byte, with the alpha channel straightened separately by
    // the same map. Translucent ones go through weighed pixels, so that their opacity takes part
    // in the mixing.
    if (hasPlainBytes && !IsTranslucent(bitmap)) {
        Straighten(bitmap, *size, map);
        if (TPXBitmap* alpha = bitmap.AlphaChannelOpt()) {
            Straighten(*alpha, *size, map);
            alpha->SyncFull();
        }
    } else {
        StraightenWeighed(bitmap, *size, map);
    }
    // The direction of the side that becomes the upper one tells how the picture was turned.
    const double angle =
        RadiansToDegrees(std::atan2(corners[1].Y - corners[0].Y, corners[1].X - corners[0].X));
    TPXTurns turns = bitmap.Turns();
    // Rounds to whole quarter turns. As Y grows downwards, an upper side that ran down the picture
    // has 90 degrees and gives 1, one that ran upwards gives -1, and a slant of 10 degrees gives
    // 0.
    turns.Turn(int(std::lround(angle / 90)));
    QPolygonF outline;
    for (const TDPoint& corner : corners)
        outline << QPointF(corner.X, corner.Y);
    // Qt applies the left factor first: the corners go to the unit square, which is then scaled to
    // the new size. If Qt finds no such transform, Place isn't multiplied.
    if (QTransform toSquare; QTransform::quadToSquare(outline, toSquare))
        turns.Place *= toSquare * QTransform::fromScale(size->Width, size->Height);
    turns.PutOnCanvas({}, *size);
    bitmap.SetTurns(turns);
}

}
