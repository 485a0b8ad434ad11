#include "processing/convert/color_reduction.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "bitmap/neurquant.h"
#include "platform/graphics/bitmap.h"
#include "processing/convert/nearest_colors.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "processing/rows/pixel_rows.h"
#include "processing/rows/row_conversion.h"
#include "processing/tone/tone.h"

namespace pixolan {

void QuantizeInPlace(TPXBitmap& bitmap, int colorCount, std::span<TRGB> palette,
                     const TPercentEvent& onPercent) {
    if (bitmap.PixelFormat() != px24RGB || bitmap.IsEmpty() || colorCount < 1)
        return;
    std::vector<TRGB> colors(static_cast<size_t>(colorCount));
    TPXQuantizer quantizer(bitmap, colors);
    std::copy_n(colors.begin(), std::min(colors.size(), palette.size()), palette.begin());

    // The quantizer is asked once for each run of equal pixels.
    TPercentReporter report(onPercent);
    for (int y = 0; y < bitmap.Height(); ++y) {
        TRGB* row = bitmap.Row<TRGB>(y);
        TRGB asked = row[0];
        TRGB answer = colors[size_t(std::max(0, quantizer.GetRGBIndex(asked)))];
        for (int x = 0; x < bitmap.Width(); ++x) {
            if (row[x] != asked) {
                asked = row[x];
                answer = colors[size_t(std::max(0, quantizer.GetRGBIndex(asked)))];
            }
            row[x] = answer;
        }
        report((y + 1) * (100 / (bitmap.Height() + 0.5)));
    }
}

void DitherToPalette(const TPXBitmap& source, TPXBitmap& target, int colorCount) {
    int width = source.Width(), height = source.Height();
    if (source.PixelFormat() != px24RGB || source.IsEmpty())
        return;
    std::vector<TRGB> palette(size_t(std::clamp(colorCount, 1, 256)));
    TPXQuantizer quantizer(source, palette);
    AllocateBitmap(target, width, height, px8p);
    target.SetPaletteUsed(int(palette.size()));
    target.SetPaletteEntries(palette);
    TNearestColors nearest(palette);

    // The errors go into copies of this row and the next one, and are cut to bytes at each step.
    std::vector<TRGB> current(source.Row<TRGB>(0), source.Row<TRGB>(0) + width), next;
    for (int y = 0; y < height; ++y) {
        bool last = y + 1 == height;
        if (!last)
            next.assign(source.Row<TRGB>(y + 1), source.Row<TRGB>(y + 1) + width);
        uint8_t* out = target.Scanline(y);
        for (int x = 0; x < width; ++x) {
            TRGB pixel = current[size_t(x)];
            int index = nearest(pixel);
            out[x] = uint8_t(index);
            TRGB entry = palette[size_t(index)];
            for (uint8_t TRGB::*channel : {&TRGB::r, &TRGB::g, &TRGB::b}) {
                int error = pixel.*channel - entry.*channel;
                auto add = [&](TRGB& to, int share) {
                    to.*channel = uint8_t(std::clamp(to.*channel + error * share / 16, 0, 255));
                };
                if (x + 1 < width)
                    add(current[size_t(x) + 1], 7);
                if (last)
                    continue;
                if (x > 0)
                    add(next[size_t(x) - 1], 3);
                add(next[size_t(x)], 5);
                if (x + 1 < width)
                    add(next[size_t(x) + 1], 1);
            }
        }
        std::swap(current, next);
    }
}

TBilevelCopy ConvertTwoColorTo1Bit(const TPXBitmap& bitmap) {
    if (bitmap.IsEmpty())
        return {};
    TBilevelCopy copy{std::make_unique<TPXBitmap>(), {}};
    AllocateBitmap(*copy.Bitmap, bitmap.Width(), bitmap.Height(), px1g);
    TColorRows rows(bitmap);
    size_t found = 0;
    for (int y = 0; y < bitmap.Height(); ++y) {
        const TRGB* row = rows[y];
        uint8_t* out = copy.Bitmap->Scanline(y);
        std::memset(out, 0, size_t(copy.Bitmap->RowLen()));
        for (int x = 0; x < bitmap.Width(); ++x) {
            if (found > 0 && row[x] == copy.Colors[0])
                continue;
            if (found < 2)
                copy.Colors[found++] = row[x];
            if (found == 1)
                continue;
            if (row[x] != copy.Colors[1])
                return {};
            SetBufferBit(out, x, true);
        }
    }
    if (found < 2)
        return {};
    const TPXGlobalSettings& settings = PXGlobalSettings();
    if (settings.RGBToGray(copy.Colors[1]) < settings.RGBToGray(copy.Colors[0])) {
        InvertBitmapBits(*copy.Bitmap);
        std::swap(copy.Colors[0], copy.Colors[1]);
    }
    return copy;
}

TBilevelCopy CreateBilevelCopy(const TPXBitmap& bitmap, TBilevelFallback fallback) {
    TBilevelCopy copy = ConvertTwoColorTo1Bit(bitmap);
    if (copy.Bitmap || bitmap.IsEmpty())
        return copy;
    copy = {std::make_unique<TPXBitmap>(), {TRGB{0, 0, 0}, TRGB{255, 255, 255}}};
    if (fallback == TBilevelFallback::BitmapDitherMethod) {
        copy.Bitmap->AssignEx(bitmap, false);
        copy.Bitmap->SetPixelFormat(px1g);
    } else {
        AllocateBitmap(*copy.Bitmap, bitmap.Width(), bitmap.Height(), px1g);
        copy.Bitmap->CopyAndConvertFormat(bitmap);
    }
    return copy;
}

bool HasPartialAlpha(const TPXBitmap& bitmap) {
    const TPXBitmap* alpha = bitmap.AlphaChannelOpt();
    if (!alpha || alpha->Full())
        return false;
    for (int y = 0; y < alpha->Height(); ++y) {
        const uint8_t* row = alpha->Scanline(y);
        if (std::any_of(row, row + alpha->Width(), [](uint8_t value) { return value != 0 && value != 255; }))
            return true;
    }
    return false;
}

bool HasTranslucentParts(const TPXBitmap& bitmap) {
    const TPXBitmap* alpha = bitmap.AlphaChannelOpt();
    if (!alpha || alpha->Full())
        return false;
    // Neither smooth edges nor small letters contain such a large square, even if they were resampled or
    // turned. Faint waves beside them don't count.
    constexpr int Side = 8, Faint = 16;
    std::vector<int> heights(size_t(alpha->Width())); // of the translucent runs that end in this row
    for (int y = 0; y < alpha->Height(); ++y) {
        const uint8_t* row = alpha->Scanline(y);
        int width = 0;
        for (int& height : heights) {
            const int value = *row++;
            height = value >= Faint && value <= 255 - Faint ? height + 1 : 0;
            width = height >= Side ? width + 1 : 0;
            if (width == Side)
                return true;
        }
    }
    return false;
}

void SetTBitmapGrayPalette(TBitmap& bitmap) {
    std::vector<TColor> palette;
    for (int i = 0; i < 256; ++i)
        palette.push_back(RGB(i, i, i));
    bitmap.SetPalette(std::move(palette));
}

bool IsGrayPaletteTBitmap(const TBitmap& bitmap) {
    return bitmap.HasGreyPalette();
}

}
