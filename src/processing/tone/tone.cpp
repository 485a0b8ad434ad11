/*
 * Contrast and intensity are each turned into one level table per channel, and ApplyChannelTables
 * then carries the tables over the region. A negative tries three ways in turn: it rewrites the
 * palette of a palette bitmap, else it uses the shared colour pass, and what that pass refuses
 * goes row by row through a switch over the pixel format. The bitmap is changed in place, and
 * nothing is kept between calls.
 */
#include "processing/tone/tone.h"

#include <cmath>

#include "bitmap/color_profile/icc.h"
#include "foundation/colors/color_spaces.h"
#include "processing/tone/channel_tables.h"

namespace pixolan {

namespace {

void InvertChannels(TRGB& color, TPXChannels channels) {
    if (channels.Has(pxcRed))
        color.r = uint8_t(~color.r);
    if (channels.Has(pxcGreen))
        color.g = uint8_t(~color.g);
    if (channels.Has(pxcBlue))
        color.b = uint8_t(~color.b);
}

// Inverts the bits `first` to `end` - 1 of a row. The highest bit of a byte is its first pixel.
void InvertBits(uint8_t* row, int first, int end) {
    // The masks pick the wanted bits of the two outer bytes. Pixels 5 to 10 give 0x07 for the
    // first byte and 0xE0 for the last.
    auto maskFrom = [](int bit) { return 0xFF >> (bit & 7); };
    int firstByte = first >> 3, lastByte = (end - 1) >> 3;
    int lastMask = ~(0x7F >> ((end - 1) & 7));
    // If both ends lie in one byte, only the overlap of the masks may be flipped: pixels 2 to 4
    // give 0x3F & 0xF8 = 0x38. Two separate flips would cancel each other there.
    if (firstByte == lastByte) {
        row[firstByte] ^= uint8_t(maskFrom(first) & lastMask);
        return;
    }
    row[firstByte] ^= uint8_t(maskFrom(first));
    InvertBytes(row + firstByte + 1, lastByte - firstByte - 1);
    row[lastByte] ^= uint8_t(lastMask);
}

// Inverts `count` pixels from `x` on in a row, for formats that aren't plain red, green and blue.
void InvertRow(TPXBitmap& bitmap, int y, int x, int count, TPXChannels channels) {
    // The three grey formats and px32f have one value per pixel, so `channels` has no effect on
    // them.
    switch (bitmap.PixelFormat()) {
    case px1g:
        return InvertBits(bitmap.Row<uint8_t>(y), x, x + count);
    case px8g:
        return InvertBytes(bitmap.Row<uint8_t>(y) + x, count);
    case px16g:
        return InvertBytes(reinterpret_cast<uint8_t*>(bitmap.Row<uint16_t>(y) + x), int64_t(count) * 2);
    case px32f: {
        // The negative mirrors around 0.5 and isn't clamped, so 1.2 becomes -0.2 and a second pass
        // restores it, apart from rounding.
        float* value = bitmap.Row<float>(y) + x;
        for (int i = 0; i < count; ++i)
            value[i] = 1 - value[i];
        return;
    }
    case px48RGB: {
        TRGB48* pixel = bitmap.Row<TRGB48>(y) + x;
        for (int i = 0; i < count; ++i) {
            if (channels.Has(pxcRed))
                pixel[i].r = uint16_t(~pixel[i].r);
            if (channels.Has(pxcGreen))
                pixel[i].g = uint16_t(~pixel[i].g);
            if (channels.Has(pxcBlue))
                pixel[i].b = uint16_t(~pixel[i].b);
        }
        return;
    }
    case pxCMYK: {
        TCMYK* inks = bitmap.Row<TCMYK>(y) + x;
        // `channels` means red, green and blue, so the inks take a detour through a row of RGB
        // colours and are then overwritten.
        std::vector<TRGB> colors(static_cast<size_t>(count));
        ConvertCMYKRowToRGB(inks, colors.data(), count);
        for (TRGB& color : colors)
            InvertChannels(color, channels);
        return ConvertRGBRowToCMYK(colors.data(), inks, count);
    }
    case pxCIELab: {
        TCIELab* pixel = bitmap.Row<TCIELab>(y) + x;
        for (int i = 0; i < count; ++i) {
            TRGB color = CIELabToTRGB(pixel[i]);
            InvertChannels(color, channels);
            pixel[i] = TRGBToCIELab(color);
        }
        return;
    }
    default:
        return;
    }
}

}

// If all three are false the set is empty, which InvertBitmapColors takes for all channels.
TPXChannels ChannelSet(bool red, bool green, bool blue) {
    TPXChannels channels;
    if (red)
        channels.Include(pxcRed);
    if (green)
        channels.Include(pxcGreen);
    if (blue)
        channels.Include(pxcBlue);
    return channels;
}

void AdjustContrastBitmap(TPXBitmap& bitmap, const TRect& region, const TChannelValues& averages,
                          double contrast, const TPercentEvent& onPercent) {
    const double factor = ContrastFactor(contrast);
    // The average is the fixed point, and other levels move away from it by the factor. With an
    // average of 100 and a factor of 1.5, level 120 becomes 130, and level 10 becomes -35, which
    // is clamped to 0.
    auto table = [factor](int average) {
        return MakeByteTable(
            [=](int i) { return ClampByte(RoundCoordinate(average + (i - average) * factor)); });
    };
    const TByteTable red = table(averages.Red), green = table(averages.Green), blue = table(averages.Blue);
    // The tables go in the order of the bytes in a pixel, with blue first.
    ApplyChannelTables(bitmap, region, {blue, green, red}, onPercent);
}

void AdjustIntensityRGB(TPXBitmap& bitmap, const TRect& region, const TChannelValues& changes,
                        const TPercentEvent& onPercent) {
    auto table = [](int change) {
        // A change of 255 already drives every level to an end of the range. The limit also keeps
        // `i + change` from overflowing for huge values.
        change = ClampInt(change, -255, 255);
        return MakeByteTable([change](int i) { return ClampByte(i + change); });
    };
    const TByteTable red = table(changes.Red), green = table(changes.Green), blue = table(changes.Blue);
    ApplyChannelTables(bitmap, region, {blue, green, red}, onPercent);
}

void InvertBitmapColors(TPXBitmap& bitmap, const TRect& region, TPXChannels channels,
                        const TPercentEvent& onPercent) {
    constexpr TPXChannels all{pxcRed, pxcGreen, pxcBlue};
    if (channels.IsEmpty())
        channels = all;
    if (bitmap.PixelFormat() == px8p) {
        // Pixels inside and outside the region share the palette, so the whole picture changes and
        // `region` isn't used.
        for (int i = 0; i < bitmap.PaletteLength(); ++i) {
            TRGB color = bitmap.Palette(i);
            InvertChannels(color, channels);
            bitmap.SetPalette(i, color);
        }
        return;
    }
    // This form of the most common case can be vectorised by compilers.
    if (channels == all && ChangeColors(bitmap, region, onPercent, [](TRGB& c) {
            c = {uint8_t(~c.b), uint8_t(~c.g), uint8_t(~c.r)};
        }))
        return;
    // A false result must mean that no pixel was touched. Otherwise the next attempt would turn
    // the finished pixels back.
    if (ChangeColors(bitmap, region, onPercent, [channels](TRGB& c) { InvertChannels(c, channels); }))
        return;
    const TRect area = ClipToBitmap(region, bitmap);
    TPercentReporter report(onPercent);
    for (int y = area.Top; y < area.Bottom; ++y) {
        InvertRow(bitmap, y, area.Left, area.Width(), channels);
        report.RegionRow(y, area);
    }
}

void InvertBytes(uint8_t* bytes, int64_t count) {
    for (int64_t i = 0; i < count; ++i)
        bytes[i] = uint8_t(~bytes[i]);
}

void InvertBitmapBits(TPXBitmap& bitmap) {
    // The pixel format isn't looked at: whatever the bytes hold is inverted, be it levels or
    // palette indices.
    for (int y = 0; y < bitmap.Height(); ++y)
        InvertBytes(bitmap.Row<uint8_t>(y), bitmap.RowLen());
}

}
