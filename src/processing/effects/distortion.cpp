/*
 * Moves pixels by working backwards: for a place in the result it computes where the colour comes
 * from and fetches it there. The source must stay unchanged meanwhile, so the functions read from
 * a copy, or build the result apart and put it back at the end. The lens, the swirl and the radial
 * stretch take a single pixel and move a separate alpha channel the same way, while waves mix four
 * neighbours. The brush leaves its work to TPXWarper.
 */
#include "processing/effects/distortion.h"

#include <algorithm>
#include <cmath>

#include "bitmap/pixels/warp.h"
#include "processing/filters/hidden_colors.h"
#include "processing/geometry/mixing.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"

namespace pixolan {

namespace {

// Returns an alpha channel that is going to be moved with its image, or nullptr if there is none.
TPXBitmap* FitAlphaChannel(TPXBitmap& bitmap) {
    if (!bitmap.HasAlphaChannel() || bitmap.AlphaLocation() == iaRGBA)
        return nullptr;
    // Callers move its pixels along with the colours and call SyncFull on it at the end.
    bitmap.SyncAlphaChannel();
    return bitmap.AlphaChannel();
}

// Returns where a ray arrives that hits the lens at `offset` from its axis and `depth` above the image.
double LensRefract(double offset, double depth, double refraction) {
    // The ray comes parallel to the axis and meets a surface whose normal points along (offset,
    // depth). Its sine is divided by the refraction, and the resulting turn is followed down to
    // the image. An offset of 30 with a depth of 40 and a refraction of 1.5 arrives at about 20.6.
    // A negative depth turns the ray outwards instead, and a refraction of 1 changes nothing.
    const double distance = std::sqrt(offset * offset + depth * depth);
    if (distance == 0)
        return offset;
    const double sinIn = offset / distance, cosIn = std::abs(depth) / distance;
    const double sinOut = sinIn / std::abs(refraction),
                 cosOut = std::sqrt(std::max(1 - sinOut * sinOut, 0.0));
    const double cosTurn = cosIn * cosOut + sinIn * sinOut;
    return cosTurn > 0 ? offset - (sinIn * cosOut - cosIn * sinOut) / cosTurn * depth : offset;
}

// Two neighbours along an axis, and the weight of the second one.
struct TNeighbours {
    // Both indexes stay inside the axis, and for a length of 1 both are 0. A position of 3.25
    // gives 3, 4 and a share of 0.25.
    int First, Second;
    double Share;

    TNeighbours(double position, int length)
        : First(int(std::clamp(position, 0.0, double(std::max(length - 2, 0))))),
          Second(std::min(First + 1, length - 1)), Share(position - std::floor(position)) {}
};

template <typename T>
void Interpolate(const TPXBitmap& source, const TNeighbours& x, const TNeighbours& y, int64_t samples,
                 T* out) {
    const T *upper = source.Row<T>(y.First), *lower = source.Row<T>(y.Second);
    // Mixes along x in both rows, then between the rows. Samples of a pixel lie side by side, so
    // with 3 samples the last one of pixel 5 is at 17.
    for (int64_t i = 0; i < samples; ++i) {
        const int64_t left = x.First * samples + i, right = x.Second * samples + i;
        const double above = upper[left] + (upper[right] - upper[left]) * x.Share;
        const double below = lower[left] + (lower[right] - lower[left]) * x.Share;
        out[i] = T(above + (below - above) * y.Share);
    }
}

}

void LensBitmap(TPXBitmap& bitmap, TPoint center, TSize size, double refraction,
                const TPercentEvent& onPercent) {
    // The negated test also rejects a refraction that is not a number.
    if (bitmap.PixelFormat() != px24RGB || bitmap.IsEmpty() || !(std::abs(refraction) >= 1))
        return;
    auto column = [last = bitmap.Width() - 1.0](double x) { return int(std::clamp(x, 0.0, last)); };
    auto row = [last = bitmap.Height() - 1.0](double y) { return int(std::clamp(y, 0.0, last)); };
    const double reachX = size.Width / 2, reachY = size.Height / 2;
    const TRect box{column(center.X - reachX), row(center.Y - reachY), column(center.X + reachX),
                    row(center.Y + reachY)};
    if (box.Width() < 1 || box.Height() < 1)
        return;

    TPXBitmap* alpha = FitAlphaChannel(bitmap);
    const auto lens = NewBitmap(box.Width(), box.Height(), px24RGB);
    TPXBitmap* lensAlpha = alpha ? lens->AlphaChannel() : nullptr;
    // The lens is half an ellipsoid over the box, as thick as its shorter half axis. A negative
    // refraction makes the depth negative, which is how the lens reduces.
    const double a = box.Width() / 2.0, b = box.Height() / 2.0,
                 thickness = std::copysign(std::min(a, b), refraction);
    ForEachRow(WholeBitmap(*lens), onPercent, [&](int j) {
        const double v = b - j - 0.5; // upwards
        for (int i = 0; i < box.Width(); ++i) {
            const double u = i - a + 0.5;
            // Stays as it is outside the ellipse, so the corners of the box are copied unchanged.
            TPoint from{box.Left + i, box.Top + j};
            if (v * v < b * b - b * b * u * u / (a * a)) {
                const double depth =
                    thickness * std::sqrt(std::max(1 - u * u / (a * a) - v * v / (b * b), 0.0));
                // Each axis is refracted by itself. A reducing lens can look beyond the box, so
                // the place is clamped to the image.
                from = {column(box.Left + std::trunc(LensRefract(u, depth, refraction) + a)),
                        row(box.Top + std::trunc(b - LensRefract(v, depth, refraction)))};
            }
            lens->Row<TRGB>(j)[i] = bitmap.Row<TRGB>(from.Y)[from.X];
            if (alpha)
                lensAlpha->Scanline(j)[i] = alpha->Scanline(from.Y)[from.X];
        }
    });
    lens->CopyRectTo(bitmap, 0, 0, box.Left, box.Top, box.Width(), box.Height(), true);
    if (alpha)
        alpha->SyncFull();
}

template <typename T>
static void DrawWaves(TPXBitmap& bitmap, const TWave& wave, const TPercentEvent& onPercent) {
    const auto source = CopyPixelsOf(bitmap);
    const int width = bitmap.Width(), height = bitmap.Height();
    const int64_t samples = bitmap.BitCount() / 8 / int(sizeof(T));
    const TDPoint center{(width - 1) / 2.0, (height - 1) / 2.0};
    // The rings have the proportions of the image.
    const TDPoint stretch{std::max(double(height) / width, 1.0), std::max(double(width) / height, 1.0)};

    // Rings are measured with stretched offsets, and the results are shrunk back. An image of 200
    // x 100 stretches y by 2, so its rings are twice as wide as high.
    auto sourceOf = [&](int x, int y) -> TDPoint {
        const double dx = (x - center.X) * stretch.X, dy = (y - center.Y) * stretch.Y;
        // Half a period per WaveLength, which makes it the way from a crest to a trough.
        const double sine =
            std::sin(wave.Phase * M_PI / 180 + M_PI * std::sqrt(dx * dx + dy * dy) / wave.WaveLength);
        // Both axes use the same sine, so pixels shift to and fro along one slanted direction.
        if (!wave.Reflective)
            return {x + sine * wave.Amplitude / stretch.X, y + sine * wave.Amplitude / stretch.Y};
        // The distance from the centre is scaled by 0 to Amplitude as the sine swings, so each
        // ring runs from the centre outwards.
        const double scale = std::abs(sine) * wave.Amplitude;
        return {center.X + dx * scale / stretch.X, center.Y + dy * scale / stretch.Y};
    };
    ForEachRow(WholeBitmap(bitmap), onPercent, [&](int y) {
        for (int x = 0; x < width; ++x) {
            const TDPoint from = sourceOf(x, y);
            const TNeighbours columns(from.X, width), rows(from.Y, height);
            Interpolate(*source, columns, rows, samples, bitmap.Row<T>(y) + x * samples);
        }
    });
}

void WaveBitmap(TPXBitmap& bitmap, const TWave& wave, const TPercentEvent& onPercent) {
    if (wave.Amplitude == 0 || wave.WaveLength == 0 || bitmap.IsEmpty() ||
        !TPXPixelFormats{px8g, px24RGB, pxCMYK, px32RGB}.Has(bitmap.PixelFormat()))
        return;
    if (!IsTranslucent(bitmap))
        return DrawWaves<uint8_t>(bitmap, wave, onPercent);
    auto draw = [&](const TMixedChannel& channel) {
        DrawWaves<float>(channel.Samples, wave, channel.OnPercent);
    };
    MixPixels(bitmap, draw, {}, onPercent);
}

void SwirlBitmap(TPXBitmap& bitmap, TDPoint center, double radius, double twists,
                 const TPercentEvent& onPercent) {
    if (bitmap.IsEmpty())
        return;
    // Happens before the checks below, so the format changes even if nothing is swirled.
    bitmap.SetPixelFormat(px24RGB);
    const auto width = float(bitmap.Width()), height = float(bitmap.Height());
    const float centerX = center.X == -1 ? width / 2 : float(center.X);
    const float centerY = center.Y == -1 ? height / 2 : float(center.Y);
    // The smallest distance to a border limits the circle: in 200 x 100, a centre at (30, 50)
    // allows 30 at most.
    const float reach =
        std::min({radius == -1 ? std::min(width, height) / 2 : float(radius), std::trunc(centerX),
                  width - std::trunc(centerX), std::trunc(centerY), height - std::trunc(centerY)});
    const auto fullTurn = float(twists * 2 * M_PI);
    if (!(reach > 0) || !std::isfinite(fullTurn) || !std::isfinite(centerX + centerY))
        return;

    const TRect area = ClipToBitmap({int(centerX - reach - 1), int(centerY - reach - 1),
                                     int(centerX + reach + 1), int(centerY + reach + 1)},
                                    bitmap);
    TPXBitmap* alpha = FitAlphaChannel(bitmap);
    const auto source = CopyPixelsOf(bitmap), sourceAlpha = alpha ? CopyPixelsOf(*alpha) : nullptr;
    ForEachRow(area, onPercent, [&](int y) {
        for (int x = area.Left; x < area.Right; ++x) {
            const float dx = float(x) - centerX, dy = float(y) - centerY,
                        distance = std::sqrt(dx * dx + dy * dy);
            // 1 at the centre and 0 on the circle, so the turn fades out towards the unchanged
            // surroundings. With one twist, a pixel halfway out is turned by 180 degrees.
            const float nearness = 1 - distance / reach;
            if (nearness <= 0)
                continue;
            const float angle = std::atan2(dy, dx) + fullTurn * nearness;
            const int fromX =
                std::clamp(RoundToEven(centerX + distance * std::cos(angle)), 0, source->Width() - 1);
            const int fromY =
                std::clamp(RoundToEven(centerY + distance * std::sin(angle)), 0, source->Height() - 1);
            bitmap.Row<TRGB>(y)[x] = source->Row<TRGB>(fromY)[fromX];
            if (alpha)
                alpha->Scanline(y)[x] = sourceAlpha->Scanline(fromY)[fromX];
        }
    });
    if (alpha)
        alpha->SyncFull();
}

void RadialStretchBitmap(TPXBitmap& bitmap, const TStretchCurve& red, const TStretchCurve& green,
                         const TStretchCurve& blue, const TPercentEvent& onPercent) {
    if (bitmap.PixelFormat() != px24RGB || bitmap.IsEmpty())
        return;
    TPXBitmap* alpha = FitAlphaChannel(bitmap);
    SpreadVisibleColors(bitmap); // the alpha follows one channel, the others come from elsewhere
    // Copied after SpreadVisibleColors, since the source has to contain its result.
    const auto source = CopyPixelsOf(bitmap), sourceAlpha = alpha ? CopyPixelsOf(*alpha) : nullptr;
    const int width = bitmap.Width(), height = bitmap.Height();
    const TPoint center{width / 2, height / 2};
    const double unit = std::min(width, height) / 2.0;
    // In the order of the bytes of a pixel.
    const TStretchCurve curves[] = {blue, green, red};
    const TRect whole = WholeBitmap(bitmap);

    ForEachRow(whole, onPercent, [&](int y) {
        uint8_t* out = bitmap.Scanline(y);
        for (int x = 0; x < width; ++x) {
            const double dx = x - center.X, dy = y - center.Y, r = std::sqrt(dx * dx + dy * dy) / unit;
            for (int channel = 0; channel < 3; ++channel) {
                const TStretchCurve& curve = curves[channel];
                // With D = 0.5 and the others 0, a pixel shows what lies half as far out, which
                // magnifies twice.
                const double factor = ((curve.A * r + curve.B) * r + curve.C) * r + curve.D;
                // Tested before rounding, because a huge product would overflow an int. One that
                // is not a number fails the test as well and counts as outside.
                const bool isNear = std::abs(dx * factor) <= width && std::abs(dy * factor) <= height;
                const TPoint from =
                    isNear ? TPoint{center.X + RoundToEven(dx * factor), center.Y + RoundToEven(dy * factor)}
                           : TPoint{-1, -1};
                const bool isInside = whole.Contains(from);
                *out++ = isInside ? source->Scanline(from.Y)[int64_t(from.X) * 3 + channel] : 0;
                if (alpha && channel == 0)
                    alpha->Scanline(y)[x] = isInside ? sourceAlpha->Scanline(from.Y)[from.X] : 0;
            }
        }
    });
    if (alpha)
        alpha->SyncFull();
}

void WarpBitmap(TPXBitmap& bitmap, TPoint origin, TPoint target, int brushSize) {
    if (bitmap.PixelFormat() != px24RGB && bitmap.PixelFormat() != px32RGB)
        return;
    TPXWarper warper(bitmap);
    warper.BeginWarp(origin, {brushSize, brushSize});
    warper.UpdateWarp(target);
    // The warped picture has its own size and position, so it is copied back to the place that the
    // warper names.
    const TPXBitmap& warped = warper.WarpedImage();
    const TPoint place = warper.WarpedImagePosition();
    warped.CopyRectTo(bitmap, 0, 0, place.X, place.Y, warped.Width(), warped.Height(), true);
}

}
