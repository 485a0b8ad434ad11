// Rotation that takes the nearest source pixel.

#include <cmath>
#include <cstring>
#include <numbers>
#include <vector>

#include "foundation/geometry/geometry.h"
#include "processing/geometry/mixing.h"
#include "processing/geometry/rotation.h"
#include "processing/geometry/turning.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

namespace {

// A half turn is a mirroring both ways, done in place because the size stays the same. One quarter
// is a counter-clockwise turn, zero leaves the bitmap alone, and any other count is taken as
// three, which a single clockwise turn does.
void TurnQuarters(TPXBitmap& bitmap, int quarters) {
    if (quarters == 2) {
        MirrorColumns(bitmap);
        MirrorRows(bitmap);
    } else if (quarters != 0) {
        TQuarter direction = quarters == 1 ? TQuarter::CounterClockwise : TQuarter::Clockwise;
        bitmap.TakePixels(*TurnedQuarter(bitmap, direction));
    }
}

// Keeps at least one pixel each way, since the size of a very thin picture can be cut to zero. The
// palette goes along because CopyTurned moves indices of px8p, not colours.
std::unique_ptr<TPXBitmap> NewTarget(const TPXBitmap& source, TSize size) {
    auto target = NewBitmap(std::max(1, size.Width), std::max(1, size.Height), source.PixelFormat());
    source.CopyPaletteTo(*target);
    return target;
}

// Calls copy(source row, source x, target row, target x) for each target pixel whose place in the source lies
// inside it. `placeOf(x, y)` returns that place.
template <typename TPlace, typename TCopy>
void CopyTurned(const TPXBitmap& source, TPXBitmap& target, const TPlace& placeOf, const TCopy& copy,
                const TPercentEvent& onPercent) {
    // Works back from the target to the source, so each target pixel is looked at once and no
    // holes appear. Pixels whose place lies outside keep what they had, which is why the callers
    // fill the target beforehand.
    int width = target.Width(), height = target.Height();
    TPercentReporter report(onPercent);
    RunRowsInBands(0, height, GetImageProcThreadCount(width, height), [&](int band, int first, int end) {
        for (int y = first; y < end; ++y) {
            uint8_t* out = target.Scanline(y);
            for (int x = 0; x < width; ++x) {
                TPoint place = placeOf(x, y);
                if (place.X >= 0 && place.X < source.Width() && place.Y >= 0 && place.Y < source.Height())
                    copy(source.Scanline(place.Y), place.X, out, x);
            }
            // Only the first band reports, and its share of the rows stands for the whole picture.
            if (band == 0)
                report.BitmapRow(y - first, end - first);
        }
    });
}

// Here x counts bits, not bytes, so CopyBytes can't do this.
void CopyBit(const uint8_t* from, int fromX, uint8_t* to, int toX) {
    SetBufferBit(to, toX, GetBufferBit(from, fromX));
}

template <int Bytes>
void CopyBytes(const uint8_t* from, int fromX, uint8_t* to, int toX) {
    // The offset is computed in 64 bits, so that x times the pixel size can't overflow an int.
    std::memcpy(to + int64_t(toX) * Bytes, from + int64_t(fromX) * Bytes, Bytes);
}

// Takes sine and cosine with four decimals and truncates every term, so that an image and its alpha channel
// match.
void RotateCut(TPXBitmap& bitmap, double angle, uint8_t background, const TPercentEvent& onPercent) {
    if (bitmap.IsEmpty() || !std::isfinite(angle))
        return;
    // A negative result means that the angle is no multiple of 90 degrees. The others are turned
    // exactly, without the cut sine and cosine.
    int quarters = QuarterTurnsOf(angle);
    if (quarters >= 0)
        return TurnQuarters(bitmap, quarters);
    double radians = angle * std::numbers::pi / 180;
    // For 20 degrees c is 0.9396 and s is 0.3420. A picture of 100 by 50 then gets 93.96 + 17.1,
    // cut to 111 columns, and 34.2 + 46.98, cut to 81 rows.
    double c = std::trunc(std::cos(radians) * 10000) / 10000;
    double s = std::trunc(std::sin(radians) * 10000) / 10000;
    int w = bitmap.Width(), h = bitmap.Height();
    auto target = NewTarget(
        bitmap, {int(std::fabs(w * c) + std::fabs(h * s)), int(std::fabs(w * s) + std::fabs(h * c))});
    // These are the middles between the first and the last pixel: 55 for 111 columns, 49.5 for
    // 100. The turn maps one middle onto the other.
    double targetX = target->Width() / 2.0 - 0.5, targetY = target->Height() / 2.0 - 0.5;
    double sourceX = w / 2.0 - 0.5, sourceY = h / 2.0 - 0.5;
    for (int y = 0; y < target->Height(); ++y)
        std::memset(target->Scanline(y), background, size_t(target->RowLen()));

    // A place is the sum of a part from the column and a part from the row. Both are computed once
    // and cut to whole numbers, so the inner loop only adds integers.
    std::vector<TPoint> columns, rows;
    for (int x = 0; x < target->Width(); ++x)
        columns.push_back({int((x - targetX) * c), int((x - targetX) * s)});
    for (int y = 0; y < target->Height(); ++y)
        rows.push_back({int(sourceX - (y - targetY) * s), int(sourceY + (y - targetY) * c)});
    auto place = [&](int x, int y) {
        return TPoint{columns[size_t(x)].X + rows[size_t(y)].X, columns[size_t(x)].Y + rows[size_t(y)].Y};
    };
    if (bitmap.PixelFormat() == px1g)
        CopyTurned(bitmap, *target, place, CopyBit, onPercent);
    else
        CopyTurned(bitmap, *target, place, CopyBytes<1>, onPercent);
    bitmap.TakePixels(*target);
}

}

void RotateBinaryNearest(TPXBitmap& bitmap, double angle, bool whiteBackground,
                         const TPercentEvent& onPercent) {
    // A byte of 0xFF sets eight white pixels at a time.
    if (bitmap.PixelFormat() == px1g)
        RotateCut(bitmap, angle, whiteBackground ? 0xFF : 0, onPercent);
}

// For px8p the background is an index into the palette, not a grey level.
void RotateGray8Nearest(TPXBitmap& bitmap, double angle, uint8_t background) {
    if (bitmap.PixelFormat() == px8g || bitmap.PixelFormat() == px8p)
        RotateCut(bitmap, angle, background, {});
}

void RotateBitmapResized(TPXBitmap& bitmap, double angle, TColor background, const TPercentEvent& onPercent) {
    if (bitmap.IsEmpty() || !std::isfinite(angle))
        return;
    int quarters = QuarterTurnsOf(angle);
    if (quarters >= 0)
        return TurnQuarters(bitmap, quarters);
    // Pictures with alpha get transparent corners.
    const bool hasAlpha =
        background == clNone || bitmap.HasAlphaChannel() || bitmap.AlphaLocation() == iaRGBA;
    // With alpha the corners get an alpha of 0, otherwise 255.
    const double sample = BackgroundSample(bitmap, background, hasAlpha ? 0 : 255);
    auto target = NewTarget(bitmap, CalcRotatedExtent(bitmap.Width(), bitmap.Height(), angle));
    target->Fill(sample);

    double radians = angle * std::numbers::pi / 180;
    double c = std::cos(radians), s = std::sin(radians);
    double targetX = (target->Width() - 1) / 2.0, targetY = (target->Height() - 1) / 2.0;
    double sourceX = (bitmap.Width() - 1) / 2.0, sourceY = (bitmap.Height() - 1) / 2.0;
    // Unlike RotateCut this rounds only once, after the whole sum, so a place is off by half a
    // pixel at most.
    auto place = [&](int x, int y) {
        return TPoint{RoundToEven((x - targetX) * c + sourceX - (y - targetY) * s),
                      RoundToEven((x - targetX) * s + sourceY + (y - targetY) * c)};
    };
    // Pixels are copied whole, so only their size matters, not what their samples mean.
    switch (bitmap.BitCount()) {
    case 1:
        CopyTurned(bitmap, *target, place, CopyBit, onPercent);
        break;
    case 8:
        CopyTurned(bitmap, *target, place, CopyBytes<1>, onPercent);
        break;
    case 16:
        CopyTurned(bitmap, *target, place, CopyBytes<2>, onPercent);
        break;
    case 24:
        CopyTurned(bitmap, *target, place, CopyBytes<3>, onPercent);
        break;
    case 32:
        CopyTurned(bitmap, *target, place, CopyBytes<4>, onPercent);
        break;
    case 48:
        CopyTurned(bitmap, *target, place, CopyBytes<6>, onPercent);
        break;
    }
    // Must come last, as CopyTurned still reads the old pixels of the bitmap.
    bitmap.TakePixels(*target);
}

}
