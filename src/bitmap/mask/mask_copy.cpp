/*
 * Copies the selected pixels of one image into another, blending them where the mask is soft. For
 * each copy, TRange finds the columns and rows that the mask and both images share, GetWeights
 * turns a mask row into weights from 0 to 256, and a mixer chosen by pixel format applies them.
 * CopyPXBitmapAlpha writes the shape of the mask into an alpha channel, whereas CopyThroughMask
 * blends the alpha of both images and weighs the colours by it.
 */
#include "bitmap/mask/mask_copy.h"

#include <algorithm>

#include "bitmap/mask/mask.h"
#include "bitmap/pixels/color_mixing.h"

namespace pixolan {

namespace {

// The weight of a fully selected pixel. Mask values run to 255, so GetWeights raises 255 to 256 to
// make the source replace the target exactly.
constexpr int Whole = 256;

// The columns (or rows) of a mask that are copied, and their places in both images.
struct TRange {
    int First, Last;
    int Source, Target; // where `First` is in the images

    TRange(int first, int last, int maskSize, int sourceSize, bool sourceIsBox, int targetSize,
           bool targetIsBox) {
        // The mask column that lies at column 0 of each image: the start of the box if the image
        // covers only the box, else 0.
        int sourceOrigin = sourceIsBox ? first : 0, targetOrigin = targetIsBox ? first : 0;
        First = std::max(first, 0);
        // The last column is cut to the mask and to both images. Take a box from 10 to 19 in a
        // wide mask, a source that is the box and a whole target 15 wide: the limits are 19 and
        // 14, so columns 10 to 14 are copied, with Source 0 and Target 10. The sums are 64-bit
        // because an origin near the int limit would overflow.
        Last = int(std::min({int64_t(last), int64_t(maskSize) - 1, int64_t(sourceOrigin) + sourceSize - 1,
                             int64_t(targetOrigin) + targetSize - 1}));
        Source = First - sourceOrigin;
        Target = First - targetOrigin;
    }
    int Count() const { return std::max(Last - First + 1, 0); }
};

// The steps are the numbers of samples in a pixel, of which the first `channels` are mixed.
template <int SourceStep, int TargetStep, typename Sample>
void MixPixels(const Sample* source, Sample* target, const std::vector<uint16_t>& weights, int channels) {
    // Divides instead of shifting so that the same code serves float samples. Going from 100 to
    // 200 with weight 128 gives 100 + 100 * 128 / 256 = 150.
    for (uint16_t weight : weights) {
        if (weight == Whole)
            std::copy_n(source, channels, target);
        else if (weight != 0)
            for (int i = 0; i < channels; ++i)
                target[i] = Sample(target[i] + (source[i] - target[i]) * weight / Whole);
        source += SourceStep;
        target += TargetStep;
    }
}

void MixGreys(const uint8_t* source, uint8_t* target, const std::vector<uint16_t>& weights) {
    // Needs no case for Whole, since a difference times 256 shifted by 8 is the difference itself.
    // The shift rounds down, so a step from 10 to 9 at weight 128 gives 9.
    for (uint16_t weight : weights) {
        *target = uint8_t(*target + ((*source - *target) * weight >> 8));
        ++source;
        ++target;
    }
}

// A pixel is taken whole from weight 128 up and otherwise left alone.
void CopyIndexes(const uint8_t* source, uint8_t* target, const std::vector<uint16_t>& weights) {
    // Two entries of a palette can't be mixed.
    for (size_t i = 0; i < weights.size(); ++i)
        if (weights[i] >= Whole / 2)
            target[i] = source[i];
}

// Turns the weights of an 8-bit mask into weights for the colours: a colour that is hidden in one of the
// images gets no weight.
void WeighByAlpha(TPXMask& mask, const TPXBitmap& sourceAlpha, const TPXBitmap& targetAlpha) {
    const TRange columns(mask.X1, mask.X2, mask.Width(), sourceAlpha.Width(), true, targetAlpha.Width(),
                         false);
    const TRange rows(mask.Y1, mask.Y2, mask.Height(), sourceAlpha.Height(), true, targetAlpha.Height(),
                      false);
    // Overwrites the mask's own bytes, so the caller passes a copy. It indexes one byte per pixel,
    // which only fits 8-bit masks.
    for (int i = 0; i < rows.Count(); ++i) {
        uint8_t* weights = mask.GetScanline(rows.First + i) + columns.First;
        const uint8_t* from = sourceAlpha.Scanline(rows.Source + i) + columns.Source;
        const uint8_t* to = targetAlpha.Scanline(rows.Target + i) + columns.Target;
        for (int x = 0; x < columns.Count(); ++x) {
            // The new weight is the source's share of the visible colour. At weight 128 over a
            // fully transparent target, `kept` is 0 and the result is 255, so no hidden colour
            // shines through. With both opaque the weight stays as it was, and with both hidden it
            // isn't touched.
            const int added = weights[x] * from[x], kept = (255 - weights[x]) * to[x];
            if (added + kept > 0)
                weights[x] = uint8_t((255 * added + (added + kept) / 2) / (added + kept));
        }
    }
}

void CopyBits(const uint8_t* source, int from, uint8_t* target, int to,
              const std::vector<uint16_t>& weights) {
    // Both positions count pixels from the start of the row, because the two may begin at
    // different bits within a byte.
    for (uint16_t weight : weights) {
        auto bit = uint8_t(0x80 >> (to % 8));
        if (weight >= Whole / 2)
            target[to / 8] =
                uint8_t(source[from / 8] << (from % 8) & 0x80 ? target[to / 8] | bit : target[to / 8] & ~bit);
        ++from;
        ++to;
    }
}

}

void TPXMask::GetWeights(int y, int x1, int x2, std::vector<uint16_t>& weights) const {
    // Row reads fBits without allocating, so callers must have checked that it isn't empty.
    const uint8_t* row = Row(y);
    weights.clear();
    for (int x = x1; x <= x2; ++x) {
        bool whole = fBitsPerPixel == 8 ? row[x] == 255 : row[x / 8] << (x % 8) & 0x80;
        weights.push_back(whole ? Whole : fBitsPerPixel == 8 ? row[x] : 0);
    }
}

void TPXMask::CopyBitmap(TBitmap& dest, const TBitmap& source, bool dstOnlyMask, bool srcOnlyMask) const {
    TPixelFormat format = source.PixelFormat();
    // Two images of different formats, or of a format other than these two, leave `dest`
    // unchanged.
    if (IsEmpty() || fBits.empty() || dest.PixelFormat() != format || (format != pf24bit && format != pf1bit))
        return;
    TRange columns(X1, X2, fWidth, source.Width(), srcOnlyMask, dest.Width(), dstOnlyMask);
    TRange rows(Y1, Y2, fHeight, source.Height(), srcOnlyMask, dest.Height(), dstOnlyMask);
    std::vector<uint16_t> weights;
    for (int i = 0; i < rows.Count() && columns.Count() > 0; ++i) {
        GetWeights(rows.First + i, columns.First, columns.Last, weights);
        const uint8_t* from = source.ScanLine(rows.Source + i);
        uint8_t* to = dest.ScanLine(rows.Target + i);
        if (format == pf24bit)
            MixPixels<3, 3>(from + columns.Source * 3, to + columns.Target * 3, weights, 3);
        else
            CopyBits(from, columns.Source, to, columns.Target, weights);
    }
}

void TPXMask::CopyPXBitmap(TPXBitmap& dest, const TPXBitmap& source, bool dstOnlyMask, bool srcOnlyMask,
                           bool useAlphaChannel) const {
    TPXPixelFormat from = source.PixelFormat(), to = dest.PixelFormat();
    if (IsEmpty() || fBits.empty())
        return;
    TRange columns(X1, X2, fWidth, source.Width(), srcOnlyMask, dest.Width(), dstOnlyMask);
    TRange rows(Y1, Y2, fHeight, source.Height(), srcOnlyMask, dest.Height(), dstOnlyMask);
    // The one pair of different formats that is accepted. For the others the loop below doesn't
    // run, though the alpha step at the end still can.
    bool addsAlphaByte = from == px24RGB && to == px32RGB;
    int sourceSize = PixelFormatBitCount(from) / 8, targetSize = PixelFormatBitCount(to) / 8;
    std::vector<uint16_t> weights;
    for (int i = 0; i < rows.Count() && columns.Count() > 0 && (from == to || addsAlphaByte); ++i) {
        GetWeights(rows.First + i, columns.First, columns.Last, weights);
        const uint8_t* row = source.Scanline(rows.Source + i);
        const uint8_t* pixels = row + int64_t(columns.Source) * sourceSize;
        uint8_t* target = dest.Scanline(rows.Target + i) + int64_t(columns.Target) * targetSize;
        // Handles formats whose samples are wider than a byte. The argument only carries the
        // sample type, so callers pass 0.
        auto mix = [&]<typename Sample, int Channels>(Sample) {
            MixPixels<Channels, Channels>(reinterpret_cast<const Sample*>(pixels),
                                          reinterpret_cast<Sample*>(target), weights, Channels);
        };
        switch (from) {
        case px1g:
            // Pixels smaller than a byte have no address of their own, so this case passes the row
            // starts and column numbers.
            CopyBits(row, columns.Source, dest.Scanline(rows.Target + i), columns.Target, weights);
            break;
        case px8p:
            CopyIndexes(pixels, target, weights);
            break;
        case px8g:
            MixGreys(pixels, target, weights);
            break;
        case px24RGB:
            if (addsAlphaByte)
                MixPixels<3, 4>(pixels, target, weights, 3);
            else
                MixPixels<3, 3>(pixels, target, weights, 3);
            break;
        case px32RGB: // a soft edge leaves the target's own alpha
            // A 1-bit mask has only the weights 0 and 256, so the fourth byte can be copied along
            // with the colours.
            MixPixels<4, 4>(pixels, target, weights, fBitsPerPixel == 1 ? 4 : 3);
            break;
        case pxCMYK:
        case pxCIELab:
            MixAsLight(from, pixels, target, weights);
            break;
        case px16g:
            mix.operator()<uint16_t, 1>(0);
            break;
        case px48RGB:
            mix.operator()<uint16_t, 3>(0);
            break;
        case px32f:
            mix.operator()<float, 1>(0);
            break;
        case pxNull:
            break;
        }
    }
    // The indexes just copied refer to the source's palette.
    if (from == px8p && to == px8p)
        source.CopyPaletteTo(dest);
    if (useAlphaChannel && (dest.HasAlphaChannel() || source.HasAlphaChannel()))
        CopyPXBitmapAlpha(dest, source, dstOnlyMask, srcOnlyMask);
}

void TPXMask::CopyPXBitmapAlpha(TPXBitmap& dest, const TPXBitmap& source, bool dstOnlyMask,
                                bool srcOnlyMask) const {
    TPXBitmap* target = dest.AlphaChannel();
    if (IsEmpty() || fBits.empty() || !target)
        return;
    TRange columns(X1, X2, fWidth, source.Width(), srcOnlyMask, target->Width(), dstOnlyMask);
    TRange rows(Y1, Y2, fHeight, source.Height(), srcOnlyMask, target->Height(), dstOnlyMask);
    const auto channel = source.FittedAlphaChannel();
    std::vector<uint16_t> weights;
    for (int i = 0; i < rows.Count() && columns.Count() > 0; ++i) {
        GetWeights(rows.First + i, columns.First, columns.Last, weights);
        const uint8_t* from = channel ? channel->Scanline(rows.Source + i) + columns.Source : nullptr;
        uint8_t* to = target->Scanline(rows.Target + i) + columns.Target;
        // The lower of the two values wins: alpha 200 under weight 128 gives 128, and under weight
        // 256 it stays 200. A source without alpha counts as 255, which also caps the weight of
        // 256 to fit a byte. The old alpha is replaced, not blended, so unselected pixels within
        // the box become 0.
        for (size_t x = 0; x < weights.size(); ++x)
            to[x] = uint8_t(std::min<int>(from ? from[x] : 255, weights[x]));
    }
    // Drops the flag without looking at the pixels, even if all of them came out as 255.
    target->SetFull(false);
}

// ---- The same as methods of the image ----

void TPXBitmap::CopyWithMask1(TPXBitmap& dest, TPXMask& sourceMask, std::optional<TColor> background) const {
    if (sourceMask.IsEmpty())
        return;
    TPXBitmap part(*this, sourceMask.Box());
    part.SetAlphaLocation(iaAlphaChannel);
    dest.AssignEx(part, false);
    // With a background, `dest` is filled with that colour first, and soft edges then blend into
    // it.
    if (background && !dest.Allocate(part.Width(), part.Height(), part.PixelFormat(), *background))
        return;
    if (!background)
        dest.AlphaChannel(); // only the alpha has the shape
    // Both images cover just the mask's box, hence the first two flags; the third writes the alpha
    // as well.
    sourceMask.CopyPXBitmap(dest, part, true, true, true);
    dest.HasAlphaChannel(true);
}

void TPXBitmap::CopyWithMask2(TPXBitmap& dest, TPXMask& destMask) const {
    CopyThroughMask(*this, dest, destMask);
}

void CopyThroughMask(const TPXBitmap& source, TPXBitmap& target, const TPXMask& mask) {
    if (mask.IsEmpty())
        return;
    const auto newAlpha = source.FittedAlphaChannel();
    const TPXBitmap* oldAlpha = target.AlphaChannelOpt();
    // With no transparency on either side the colours need no weighing and the alpha wouldn't
    // change, so a plain copy is enough. `source` covers the mask's box and `target` the whole
    // mask.
    if (!newAlpha || (newAlpha->Full() && (!oldAlpha || oldAlpha->Full())))
        return mask.CopyPXBitmap(target, source, false, true, false);
    TPXBitmap& alpha = *target.AlphaChannel();
    if (mask.BitsPerPixel() == 8) {
        // The weighing goes into a copy because the alpha below still needs the original weights.
        TPXMask ofColors;
        ofColors.Assign(&mask);
        WeighByAlpha(ofColors, *newAlpha, alpha);
        ofColors.CopyPXBitmap(target, source, false, true, false);
    } else {
        // Whole or zero weights replace a pixel or leave it, so there is no mixture in which a
        // hidden colour could show.
        mask.CopyPXBitmap(target, source, false, true, false);
    }
    // Has to follow the colours, whose weights depend on the target's old alpha.
    mask.CopyPXBitmap(alpha, *newAlpha, false, true, false);
    // Blending can make the alpha full or end that, and the shortcut above relies on Full in the
    // next call.
    alpha.SyncFull();
}

}
