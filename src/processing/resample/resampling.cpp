/*
 * Scales bitmaps to the size that the target already has, choosing a resampler from the filter and
 * the pixel formats. ResampleBitmap handles whole pictures: it copies them, hands those whose
 * alpha must weigh the colours to ResampleTranslucent, or scales the colours first and the alpha
 * channel after them. ResampleFiltered makes the choice for a single bitmap, and on the way may
 * give the target another format or read from a px24RGB copy. SharesOf makes a similar choice, but
 * returns the weights along one axis for code that mixes the pixels itself.
 */
#include "processing/resample/resampling.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "foundation/geometry/fitting.h"
#include "foundation/pxsettings.h"
#include "processing/geometry/mixing.h"
#include "processing/resample/resample_bilevel.h"
#include "processing/resample/resample_fast_linear.h"
#include "processing/resample/resample_footprint.h"
#include "processing/resample/resample_kernels.h"
#include "processing/resample/resample_taps.h"
#include "processing/resample/resample_translucent.h"
#include "processing/resample/resample_wic.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

namespace {

bool IsEmpty(const TPXBaseBitmap& bitmap) {
    return bitmap.GetWidth() < 1 || bitmap.GetHeight() < 1;
}

bool IsKernel(TResampleFilter filter) {
    return filter >= rfTriangle && filter <= rfLinear;
}

bool IsWIC(TResampleFilter filter) {
    return filter >= rfWICNearestNeighbor;
}

// Returns the filter for images that rfBilinear and rfBicubic don't take.
TResampleFilter DefaultFilter() {
    TResampleFilter filter = PXGlobalSettings().DefaultResampleFilter();
    // Anything but a kernel or projection filter becomes rfFastLinear, so ResampleFiltered can go
    // on with the result and needs no second fallback.
    return IsKernel(filter) || filter == rfProjectBW || filter == rfProjectWB ? filter : rfFastLinear;
}

void CopyPart(const TPXBaseBitmap& source, TPXBaseBitmap& target, const TRect& part) {
    // Pixels must fill whole bytes: px24RGB gives 3, but a 1-bit format would give 0 and nothing
    // would be copied. Both bitmaps need the same format and size, because one offset serves for
    // both.
    int bytes = source.GetBitCount() / 8;
    for (int y = part.Top; y < part.Bottom; ++y)
        std::memcpy(target.GetScanline(y) + int64_t(part.Left) * bytes,
                    ReadRow(source, y) + int64_t(part.Left) * bytes, size_t(part.Width()) * size_t(bytes));
}

void FastLinear(const TPXBaseBitmap& source, TPXBaseBitmap& target, const TRect& part,
                const TPercentEvent& onPercent = {}) {
    if (source.GetWidth() == target.GetWidth() && source.GetHeight() == target.GetHeight())
        CopyPart(source, target, part);
    else
        ResampleFastLinear(source, target, part, onPercent);
}

void FillFromSinglePixel(const TPXBaseBitmap& source, TPXBaseBitmap& target) {
    // Equal formats let the pixel be copied as it is, with the palette for px8p. Otherwise it has
    // to pass through a colour value, which needs a TPXBitmap on both sides.
    if (source.GetPixelFormat() == target.GetPixelFormat())
        return ResampleNearest(source, target);
    auto* from = dynamic_cast<const TPXBitmap*>(&source);
    auto* to = dynamic_cast<TPXBitmap*>(&target);
    if (from && to)
        to->Fill(from->Pixels(0, 0).ToColor());
}

// Returns a px24RGB copy for the filters, or nullptr if one of the two isn't a TPXBitmap: no other class can
// convert its format.
std::unique_ptr<TPXBitmap> ConvertFor24Bit(const TPXBaseBitmap& source, TPXBaseBitmap& target) {
    auto* from = dynamic_cast<const TPXBitmap*>(&source);
    auto* to = dynamic_cast<TPXBitmap*>(&target);
    if (!from || !to)
        return nullptr;
    return CopyTo24Bit(*from);
}

// Allocate gets the present size, so only the format changes. Call this before writing pixels, and
// write no 24-bit rows if it returns false.
bool Take24Bit(TPXBaseBitmap& target) {
    return target.GetPixelFormat() == px24RGB ||
           target.Allocate(target.GetWidth(), target.GetHeight(), px24RGB);
}

// Whether the filter keeps the pixel format. Otherwise the picture would become px24RGB.
bool KeepsFormat(TResampleFilter filter, TPXPixelFormat format) {
    // ResampleBitmap asks this before it scales. An opaque px48RGB picture with rfTriangle gets
    // false and is scaled by ResampleTranslucent, since ResampleFiltered would reduce it to 8 bits
    // per channel.
    const bool isFootprint = filter == rfBilinear || filter == rfBicubic;
    switch (format) {
    case px48RGB:
    case px32RGB:
        return isFootprint || IsWIC(filter);
    case pxCMYK:
        return IsWIC(filter);
    case pxCIELab:
        // ResampleFiltered turns pxCIELab into px24RGB even for the WIC filters, so no filter
        // keeps it there.
        return false;
    default:
        // This includes px1g and px8p, which are meant to become px24RGB when their pixels are
        // mixed.
        return true;
    }
}

void ResampleSingleChannel(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter,
                           const TRect& part) {
    // The last branch also takes the projection filters. So the alpha channel of a picture that is
    // projected to black and white is scaled linearly and keeps its intermediate values.
    if (filter == rfBilinear || filter == rfBicubic)
        ResampleFootprint(source, target, filter == rfBicubic, part);
    else if (IsWIC(filter))
        ResampleWithWIC(source, target, filter, part);
    else if (IsKernel(filter))
        ResampleWithKernel(source, target, filter, part);
    else
        FastLinear(source, target, part);
}

}

// Tests the filters in the same order as ResampleSingleChannel, so both treat a filter as the same
// kind. The new pixels run from `begin` to `end` - 1, and only the fast linear filter needs to
// know the axis.
TShares SharesOf(TResampleFilter filter, TImageAxis axis, int sourceLength, int targetLength, int begin,
                 int end) {
    if (filter == rfBilinear || filter == rfBicubic)
        return FootprintShares(filter == rfBicubic, sourceLength, targetLength, begin, end);
    if (IsWIC(filter))
        return WICShares(filter, sourceLength, targetLength, begin, end);
    if (IsKernel(filter))
        return KernelShares(filter, sourceLength, targetLength, begin, end);
    return FastLinearShares(axis, sourceLength, targetLength, begin, end);
}

void ResampleFiltered(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter,
                      const TRect* partOfTarget, const TPercentEvent& onPercent) {
    // This must come before NeededPart: for an empty target it would clamp to the range 0 to -1,
    // which std::clamp doesn't allow.
    if (IsEmpty(source) || IsEmpty(target))
        return;
    if (source.GetWidth() == 1 && source.GetHeight() == 1)
        return FillFromSinglePixel(source, target);
    TRect part = NeededPart(target, partOfTarget);
    TPXPixelFormat format = source.GetPixelFormat();
    if (filter == rfBilinear || filter == rfBicubic) {
        // A false result means that the footprint filter doesn't take these bitmaps. The steps
        // below then go on with the default filter, as if the caller had asked for it.
        if (ResampleFootprint(source, target, filter == rfBicubic, part, onPercent))
            return;
        filter = DefaultFilter();
    }
    // Only ResampleNearest copies without mixing; rfNone given to this function is treated as a
    // linear filter.
    if (filter == rfNone)
        filter = rfFastLinear;
    // Bits and palette indexes can't be averaged as numbers, so these formats pass through a
    // px24RGB copy. pxCIELab takes the same way.
    bool indexed = format == px1g || format == px8p || format == pxCIELab;
    // Picking single pixels is possible with palette indexes, too, so this comes before the
    // formats are separated. It needs equal formats, as the bytes are copied.
    if (filter == rfWICNearestNeighbor && format == target.GetPixelFormat())
        return ResampleNearest(source, target, onPercent);
    // WIC filters work in the source's own format, so the target is switched to it first. Its size
    // stays the same, and `part` remains valid.
    if (IsWIC(filter) && !indexed) {
        if (target.GetPixelFormat() == format ||
            target.Allocate(target.GetWidth(), target.GetHeight(), format))
            ResampleWithWIC(source, target, filter, part, onPercent);
        return;
    }
    // One channel is scaled directly. The way through px24RGB would cut px16g and px32f down to 8
    // bits.
    if (format == target.GetPixelFormat() && (format == px8g || format == px16g || format == px32f))
        return ResampleSingleChannel(source, target, filter, part);

    // Owns the converted pixels, and has to live until the end of the function because `colors`
    // refers to them.
    std::unique_ptr<TPXBitmap> copy;
    if (format != px24RGB) {
        copy = ConvertFor24Bit(source, target);
        if (!copy)
            return;
    }
    const TPXBaseBitmap& colors = copy ? *copy : source;
    // The projection filters write px1g, so they must leave before Take24Bit changes the target.
    if (filter == rfProjectBW || filter == rfProjectWB)
        return ProjectResample(colors, WholeStretch(colors, target), target, filter == rfProjectWB,
                               onPercent);
    if (!Take24Bit(target))
        return;
    // Only px1g, px8p and pxCIELab sources get here with a WIC filter; the others have returned
    // above.
    if (IsWIC(filter))
        ResampleWithWIC(colors, target, filter, part, onPercent);
    else if (filter == rfFastLinear)
        FastLinear(colors, target, part, onPercent);
    else
        ResampleWithKernel(colors, target, filter, part, onPercent);
}

void ResampleGray8(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter,
                   const TRect* part) {
    if (!IsEmpty(source) && !IsEmpty(target))
        ResampleSingleChannel(source, target, filter, NeededPart(target, part));
}

void ResampleGray16(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter) {
    if (!IsEmpty(source) && !IsEmpty(target))
        ResampleSingleChannel(source, target, filter, WholeBitmap(target));
}

// A third of the samples is enough for a picture without colours.
static void ResampleInGrey(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter) {
    // Mixes the bits into one grey channel and then widens each row to three equal channels. The
    // rows of the target must already be px24RGB.
    const auto greys = NewBitmap(target.GetWidth(), target.GetHeight(), px8g);
    Resample1BitToGray8(source, WholeStretch(source, target), filter, *greys);
    for (int y = 0; y < greys->Height(); ++y)
        ConvertScanlineTo24Bit(*greys, y, target.GetScanline(y));
}

void Resample1BitBitmap(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter) {
    if (IsEmpty(source) || IsEmpty(target))
        return;
    // The caller has to set the target's format beforehand. rfWICNearestNeighbor mixes nothing and
    // therefore skips the grey detour; with a px24RGB target, ResampleFiltered converts the source
    // for it.
    if (filter == rfProjectBW || filter == rfProjectWB)
        ProjectResample(source, WholeStretch(source, target), target, filter == rfProjectWB);
    else if (IsWIC(filter) && MixesPixels(filter))
        ResampleInGrey(source, target, filter);
    else if (IsWIC(filter))
        ResampleFiltered(source, target, filter);
    else if (IsKernel(filter))
        ResampleWithKernel(source, target, filter, WholeBitmap(target));
    else
        ResampleLinear1BitToGray24(source, target);
}

void ResampleNearest(const TPXBaseBitmap& source, TPXBaseBitmap& target, const TPercentEvent& onPercent) {
    if (IsEmpty(source) || IsEmpty(target) || source.GetPixelFormat() != target.GetPixelFormat())
        return;
    int width = target.GetWidth(), height = target.GetHeight();
    // Rounds down to the first source pixel of the block: 10 pixels reduced to 4 give the indexes
    // 0, 2, 5 and 7. The minimum keeps the index inside the source even if the product is rounded
    // up.
    auto sourceIndex = [](int index, int sourceLength, int targetLength) {
        return std::min(sourceLength - 1, int(double(sourceLength) / targetLength * index));
    };
    // The columns are the same for each row, so they are calculated once; the threads only read
    // them.
    std::vector<int> columns;
    for (int x = 0; x < width; ++x)
        columns.push_back(sourceIndex(x, source.GetWidth(), width));
    // The pixels are copied as indexes, which mean nothing without the palette they belong to.
    if (source.GetPixelFormat() == px8p)
        source.CopyPaletteTo(target);

    int bits = source.GetBitCount();
    auto copyRow = [&](const uint8_t* from, uint8_t* to) {
        // The size is a template argument, so that each memcpy has a constant length.
        auto copyPixels = [&]<int Bytes>() {
            for (int x : columns) {
                std::memcpy(to, from + int64_t(x) * Bytes, Bytes);
                to += Bytes;
            }
        };
        switch (bits) {
        case 1:
            for (int x = 0; x < width; x += 8) {
                int byte = 0;
                for (int i = 0; i < 8; ++i) {
                    // Past the end of the row the last column is repeated to fill the byte. With a
                    // width of 10, the second byte holds the new pixels 8 and 9, and then pixel 9
                    // six more times.
                    int column = columns[size_t(std::min(x + i, width - 1))];
                    // The highest bit is the leftmost pixel: column 11 lies in byte 1, and is
                    // shifted down by 7 - 3 = 4.
                    byte = byte << 1 | (from[column >> 3] >> (7 - (column & 7)) & 1);
                }
                *to++ = uint8_t(byte);
            }
            break;
        case 8:
            copyPixels.template operator()<1>();
            break;
        case 16:
            copyPixels.template operator()<2>();
            break;
        case 24:
            copyPixels.template operator()<3>();
            break;
        case 32:
            copyPixels.template operator()<4>();
            break;
        case 48:
            copyPixels.template operator()<6>();
            break;
        }
    };
    // Rounded up to whole bytes: 10 pixels of 1 bit take 2 bytes.
    int64_t rowBytes = (int64_t(width) * bits + 7) / 8;
    TPercentReporter report(onPercent);
    RunRowsInBands(0, height, GetImageProcThreadCount(width, height), [&](int band, int first, int end) {
        // Each band starts with no copied row. Its first row must not be taken from the row above,
        // which belongs to another thread and may not be written yet.
        int copied = -1;
        for (int y = first; y < end; ++y) {
            int row = sourceIndex(y, source.GetHeight(), height);
            // When enlarging, neighbouring rows often have the same source: 2 rows enlarged to 4
            // read 0, 0, 1, 1. The finished row above is then copied whole.
            if (row == copied)
                std::memcpy(target.GetScanline(y), target.GetScanline(y - 1), size_t(rowBytes));
            else
                copyRow(ReadRow(source, row), target.GetScanline(y));
            copied = row;
            // Only the first band reports, and stands for the progress of all, so the reporter is
            // never used by two threads at once. Its 10 rows would run from 0 to 85 percent.
            if (band == 0)
                report(100 / (end - first + 0.5) * (y - first));
        }
    });
}

// ResampleBitmap relies on this for transparency: pixels that are copied whole keep their own
// alpha, while mixed colours must be weighted by it.
bool MixesPixels(TResampleFilter filter) {
    return filter != rfNone && filter != rfWICNearestNeighbor && filter != rfProjectBW &&
           filter != rfProjectWB;
}

void ResampleTranslucent(const TPXBitmap& colors, const TPXBitmap* alpha, TPXBitmap& target,
                         TResampleFilter filter, const TRect* part, const TPercentEvent& onPercent) {
    const TSize size{target.Width(), target.Height()};
    const bool alphaInPixels = colors.AlphaLocation() == iaRGBA;
    // Weighing in one pass needs the alpha in the pixels, or px24RGB with a separate channel.
    // Everything else is split into channels by MixPixels below.
    if (!IsEmpty(colors) && !IsEmpty(target) &&
        (alphaInPixels || (alpha && colors.PixelFormat() == px24RGB))) {
        if (target.PixelFormat() != colors.PixelFormat())
            AllocateBitmap(target, size.Width, size.Height, colors.PixelFormat());
        target.SetAlphaLocation(colors.AlphaLocation());
        const TRect needed = NeededPart(target, part);
        // Alpha in the pixels takes precedence, so a separate channel is not passed on then.
        return ResampleWeighed(
            colors, alphaInPixels ? nullptr : alpha, target,
            SharesOf(filter, TImageAxis::Columns, colors.Width(), size.Width, needed.Left, needed.Right),
            SharesOf(filter, TImageAxis::Rows, colors.Height(), size.Height, needed.Top, needed.Bottom),
            needed, onPercent);
    }
    auto resample = [&](const TMixedChannel& channel) {
        // The samples are the source here and have the old size, so the result needs a bitmap of
        // its own, which then replaces them.
        const auto scaled = NewBitmap(size.Width, size.Height, px32f);
        ResampleFiltered(channel.Samples, *scaled, filter, part, channel.OnPercent);
        channel.Samples.TakePixels(*scaled);
    };
    MixPixels(colors, alpha, target, resample, {}, onPercent);
}

void ResampleBitmap(const TPXBitmap& source, TPXBitmap& target, TResampleFilter filter,
                    const TPercentEvent& onPercent) {
    if (source.Width() == target.Width() && source.Height() == target.Height()) {
        target.AssignEx(source);
        return;
    }
    bool hasAlpha = source.HasAlphaChannel();
    // A computed image provides one row at a time, but the filters read several, on several threads.
    if (source.IsVirtual() || (hasAlpha && source.AlphaChannelOpt()->IsVirtual()))
        return ResampleBitmap(TPXBitmap(source), target, filter, onPercent);
    // A black and white image can't hold the alpha of the fourth byte.
    if (source.AlphaLocation() == iaRGBA && (filter == rfProjectBW || filter == rfProjectWB))
        filter = rfWICFant;
    // Pictures also go this way if just their format would be lost. An opaque alpha channel needs
    // no weighing and is scaled separately below.
    if (MixesPixels(filter) && (IsTranslucent(source) || source.AlphaLocation() == iaRGBA ||
                                !KeepsFormat(filter, source.PixelFormat())))
        return ResampleTranslucent(source, source.FittedAlphaChannel().get(), target, filter, nullptr,
                                   onPercent);
    // iaRGBA gets here only with rfNone or rfWICNearestNeighbor, which copy the fourth byte along
    // with the colours.
    target.SetAlphaLocation(source.AlphaLocation());
    if (filter == rfNone) {
        // ResampleNearest does nothing if the formats differ, so for rfNone the caller must
        // allocate the target in the source's format.
        ResampleNearest(source, target, onPercent);
    } else if (source.PixelFormat() == px1g) {
        bool projected = filter == rfProjectBW || filter == rfProjectWB;
        if (!projected && !Take24Bit(target))
            return;
        Resample1BitBitmap(source, target, filter);
    } else {
        ResampleFiltered(source, target, filter, nullptr, onPercent);
    }
    if (!hasAlpha)
        return target.RemoveAlphaChannel(); // left by a former picture
    const TPXBitmap& alpha = *source.AlphaChannelOpt();
    TPXBitmap& targetAlpha = *target.AlphaChannel();
    // ResampleGray8 would mix the alpha values with rfNone, although the colours were copied
    // unmixed.
    if (filter == rfNone)
        ResampleNearest(alpha, targetAlpha);
    else
        ResampleGray8(alpha, targetAlpha, filter);
    targetAlpha.SetFull(alpha.Full());
}

void ResampleBitmapInPlace(TPXBitmap& bitmap, TSize newSize, TResampleFilter filter,
                           const TPercentEvent& onPercent) {
    if (newSize.Width == bitmap.Width() && newSize.Height == bitmap.Height())
        return;
    TPXTurns turns = bitmap.Turns();
    // Must be calculated while `bitmap` still has its old size. The factors multiply: a width that
    // grew by 2 before and now goes from 200 to 50 has the growth 2 * 0.25 = 0.5.
    const TDPoint growth(double(newSize.Width) / bitmap.Width(), double(newSize.Height) / bitmap.Height());
    turns.Growth = {turns.Growth.X * growth.X, turns.Growth.Y * growth.Y};
    // Qt applies the left factor first, so the scaling comes after the placement so far.
    turns.Place *= QTransform::fromScale(growth.X, growth.Y);
    TPXBitmap resampled;
    resampled.SetMinFileSize(bitmap.MinFileSize());
    AllocateBitmap(resampled, newSize.Width, newSize.Height, bitmap.PixelFormat());
    // `bitmap` is only read up to here, so an exception leaves it as it was.
    ResampleBitmap(bitmap, resampled, filter, onPercent);
    if (std::unique_ptr<TPXBitmap> alpha = resampled.DetachAlphaChannel())
        bitmap.ReplaceAlphaChannel(std::move(alpha));
    bitmap.TakePixels(resampled);
    bitmap.SetTurns(turns);
}

// Filters that take the mean of the pixels below a new one, or one of them, would only undo a plain doubling.
// So these get another pair of filters.
void AntialiasBySupersampling(TPXBitmap& bitmap, TResampleFilter filter) {
    TPXBitmap twice;
    if (!twice.Allocate(bitmap.Width() * 2, bitmap.Height() * 2, bitmap.PixelFormat()))
        return;
    // Plain doubling turns a pixel of 200 into four of 200, whose mean is 200 again. rfWICLinear
    // blends neighbours while enlarging, so the reduction has something to smooth.
    const bool undoes = !IsKernel(filter) || filter == rfNearest;
    ResampleBitmap(bitmap, twice, undoes ? rfWICLinear : rfNone);
    ResampleBitmap(twice, bitmap, undoes ? rfBilinear : filter);
}

TSize CalcResampleSize(TSize requested, TSize original, bool maintainAspectRatio) {
    auto [width, height] = requested;
    if (width < 0 && height < 0)
        return requested;
    // Tested before the missing sides are filled in: only a request with two real sides can
    // contradict the aspect ratio.
    bool fit = maintainAspectRatio && width >= 1 && height >= 1;
    auto side = [](int asked, int originalSide, int64_t other, int originalOther) -> int {
        // An opposite side of 0 stands for the original one. For an original of 200 x 100, (-1,
        // 50) gives the width 50 * 200 / 100 = 100, and (-1, 0) gives 200. The product needs 64
        // bits.
        int64_t opposite = other == 0 ? originalOther : other;
        int64_t result = asked == -1  ? originalOther == 0 ? 0 : opposite * originalSide / originalOther
                         : asked == 0 ? originalSide
                                      : std::abs(int64_t(asked));
        return int(std::clamp<int64_t>(result, 1, INT32_MAX));
    };
    // The width comes first and is then used for the height: (0, -1) first becomes 200, and then
    // 200 * 100 / 200 = 100. Both sides can't be -1 here.
    width = side(width, original.Width, height, original.Height);
    height = side(height, original.Height, width, original.Width);
    if (!fit || original.Width < 1 || original.Height < 1)
        return {width, height};
    TSize fitted = CalcFitSize(original, {width, height}, false, true);
    // A very long picture could lose its short side: 1000 x 1 fitted into 10 x 10 still has to be
    // 1 pixel high.
    return {std::max(1, fitted.Width), std::max(1, fitted.Height)};
}

}
