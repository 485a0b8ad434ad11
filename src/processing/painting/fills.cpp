// Solid, translucent and gradient fills in every pixel format.

#include <cstring>

#include "bitmap/mask/mask.h"
#include "bitmap/mask/mask_copy.h"
#include "bitmap/pxgdiplus.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/storage/bits.h"
#include "processing/convert/color_reduction.h"
#include "processing/geometry/mixing.h"
#include "processing/painting/painting.h"
#include "processing/rows/allocation.h"
#include "processing/rows/color_passes.h"

namespace pixolan {

namespace {

std::unique_ptr<TPXBitmap> CopyOfArea(const TPXBitmap& bitmap, const TRect& area) {
    auto piece = NewBitmap(area.Width(), area.Height(), bitmap.PixelFormat());
    bitmap.CopyPaletteTo(*piece);
    bitmap.CopyRectTo(*piece, area.Left, area.Top, 0, 0, area.Width(), area.Height());
    return piece;
}

// Clears pixels that are going to be painted over, so that they use no colours of the palette any more.
void LetGoOfPalette(TPXBitmap& bitmap, const TRect& area) {
    // The pixels get index 0, so that is the only entry the area still refers to.
    if (bitmap.PixelFormat() == px8p)
        for (int y = area.Top; y < area.Bottom; ++y)
            std::memset(bitmap.Scanline(y) + area.Left, 0, size_t(area.Width()));
}

// Lets `paint` work on the area in px24RGB, so that the rest of the bitmap isn't converted for it.
void PaintInColor(TPXBitmap& bitmap, const TRect& area, const std::function<void(TPXBitmap&)>& paint) {
    auto piece = CopyOfArea(bitmap, area);
    piece->SetPixelFormat(px24RGB);
    paint(*piece);
    // Only three of the four bytes are copied back, so that the fourth byte of each pixel keeps
    // its value.
    if (bitmap.PixelFormat() == px32RGB) {
        for (int y = 0; y < area.Height(); ++y)
            for (int x = 0; x < area.Width(); ++x)
                std::memcpy(bitmap.GetSegment(area.Top + y, area.Left + x, 1), piece->GetSegment(y, x, 1), 3);
        return;
    }
    // The piece already holds its own copy of the pixels, so the area can be cleared now. This has
    // to come before the matching, which can then reuse the palette entries that only this area
    // needed.
    LetGoOfPalette(bitmap, area);
    MatchPixelFormat(*piece, bitmap, true);
    piece->CopyRectTo(bitmap, 0, 0, area.Left, area.Top, area.Width(), area.Height());
}

void FillThroughMask(TPXBitmap& bitmap, const TPXMask& mask, const std::function<void(TPXBitmap&)>& fill) {
    if (mask.IsEmpty() || bitmap.IsEmpty())
        return;
    // The mask's X2 and Y2 are included in it, but a TRect ends before its right and bottom edges.
    // A mask from X1 = 2 to X2 = 5 needs a box 4 wide, with a right edge of 6.
    auto box = CopyOfArea(bitmap, {mask.X1, mask.Y1, mask.X2 + 1, mask.Y2 + 1});
    // The fill may cover the whole box, because the mask's shape is applied only when the box is
    // copied back.
    fill(*box);
    if (bitmap.PixelFormat() == px8p)
        MatchPixelFormat(*box, bitmap, true); // an entry of the box may have another colour in the bitmap
    CopyThroughMask(*box, bitmap, mask);
    bitmap.SetFull(false);
}

}

void FillRegion(TPXBitmap& bitmap, const TRect& region, TRGB color, const TPercentEvent& onPercent) {
    const TRect area = ClipToBitmap(region, bitmap);
    // ChangeColors returns true if it has done the work itself. The code below is for the formats
    // that it declines.
    if (area.IsEmpty() || ChangeColors(bitmap, area, onPercent, [color](TRGB& pixel) { pixel = color; }))
        return;
    const TPXPixelFormat format = bitmap.PixelFormat();
    // One pixel is made in the bitmap's format, the others are copies of it.
    TPXBitmap sample(1, 1, format == px8p ? px24RGB : format);
    if (format != px1g)
        sample.SetPixels(0, 0, color);
    // The old colours of the area must leave the palette before the new one looks for an entry in
    // it.
    LetGoOfPalette(bitmap, area);
    if (format == px8p)
        MatchPixelFormat(sample, bitmap, true);
    // The matching has changed the bitmap's format, so the sample and `format` are out of date.
    // The second call can't get here again, since only px8p bitmaps are matched.
    if (format != bitmap.PixelFormat()) // the palette was full
        return FillRegion(bitmap, region, color, onPercent);
    const bool isWhite = format == px1g && BackgroundSample(bitmap, color.ToColor()) != 0;
    // This is 0 for px1g, so `run` stays at the start of the row there, and FillBits gets the
    // area's edges as bit positions, the last one included.
    const size_t bytes = size_t(bitmap.BitCount() / 8);
    TPercentReporter report(onPercent);
    for (int y = area.Top; y < area.Bottom; ++y) {
        uint8_t* run = bitmap.Scanline(y) + size_t(area.Left) * bytes;
        // The samples are set one by one only in the top row of the area. Every later row is a
        // copy of that one, so the top row must be finished first.
        if (format == px1g)
            FillBits(run, area.Left, area.Right - 1, isWhite);
        else if (y > area.Top)
            std::memcpy(run, bitmap.Scanline(area.Top) + size_t(area.Left) * bytes,
                        size_t(area.Width()) * bytes);
        else
            for (size_t x = 0; x < size_t(area.Width()); ++x)
                std::memcpy(run + x * bytes, sample.Scanline(0), bytes);
        report.RegionRow(y, area);
    }
    bitmap.SetFull(false);
}

void BlendRegion(TPXBitmap& bitmap, const TRect& region, TRGB color, uint8_t alpha) {
    const TRect area = ClipToBitmap(region, bitmap);
    if (area.IsEmpty() || alpha == 0)
        return;
    // Each channel gets a table with the result for all 256 levels. Adding 127 rounds to the
    // nearest: for target 200, level 100 and alpha 64 the sum is 31900, and 32027 / 255 gives 125.
    // With alpha 255 the result is the target itself.
    auto towards = [alpha](int target) {
        return MakeByteTable(
            [=](int level) { return uint8_t((target * alpha + level * (255 - alpha) + 127) / 255); });
    };
    const TByteTable red = towards(color.r), green = towards(color.g), blue = towards(color.b);
    auto blend = [&](TRGB& c) { c = {blue[c.b], green[c.g], red[c.r]}; };
    // If the bitmap's format is declined, the same tables are applied to a px24RGB copy of the
    // area, which is then converted back.
    if (!ChangeColors(bitmap, area, {}, blend))
        PaintInColor(bitmap, area,
                     [&](TPXBitmap& piece) { ChangeColors(piece, WholeBitmap(piece), {}, blend); });
}

void GradientFillRegion(TPXBitmap& bitmap, const TRect& region, TColor start, TColor end,
                        TPXGDIPlusGradient direction) {
    // The gradient spans the clipped area, so the start and end colours lie at its edges even if
    // the region reaches beyond the bitmap.
    const TRect area = ClipToBitmap(region, bitmap);
    if (area.IsEmpty())
        return;
    const bool isStraight = direction == gpgHorizontal || direction == gpgVertical;
    const TPXGradientDir axis = direction == gpgHorizontal ? gdHorizontal : gdVertical;
    // In a bitmap with a single channel, its own gradients take samples instead of colours.
    if (isStraight && bitmap.ChannelCount() >= 3) {
        // The right and bottom edges are included here, hence the subtraction of 1.
        bitmap.GradientFillRect(area.Left, area.Top, area.Right - 1, area.Bottom - 1, start, end, axis);
        return;
    }
    // Bitmaps with fewer than three channels come here for every direction, the others only for
    // directions that are neither horizontal nor vertical.
    PaintInColor(bitmap, area, [&](TPXBitmap& piece) {
        if (isStraight)
            piece.GradientFill(start, end, axis);
        else // the canvas leaves out a column and a row
            piece.PXCanvas().GradientFillRect({0, 0, area.Width() + 1, area.Height() + 1}, start, end,
                                              direction);
    });
}

// The value goes to Fill as it is, without a conversion from a colour.
void ClearMasked(TPXBitmap& bitmap, const TPXMask& mask, double value) {
    FillThroughMask(bitmap, mask, [value](TPXBitmap& box) { box.Fill(value); });
}

void ClearMasked(TPXBitmap& bitmap, const TPXMask& mask, TRGB color) {
    FillThroughMask(bitmap, mask, [color](TPXBitmap& box) { FillRegion(box, WholeBitmap(box), color); });
}

void ClearMasked(TPXBitmap& bitmap, const TPXMask& mask, TRGB color, uint8_t alpha) {
    // Colour and alpha are both set in the box before anything returns to the bitmap, so one pass
    // through the mask is enough.
    FillThroughMask(bitmap, mask, [=](TPXBitmap& box) {
        FillRegion(box, WholeBitmap(box), color);
        box.AlphaChannel()->Fill(alpha);
        box.AlphaChannel()->SyncFull();
    });
}

}
