/*
 * Provides two kinds of view on another bitmap, which take their pixels from it when they are
 * asked for. The turned view computes pixels one at a time in a callback, with tables that its
 * constructor prepares. The clipped view adds an offset and passes row requests on to the source.
 * Both copy the rendering settings once, during construction, so later changes to the source's
 * settings do not reach them. The constructors that take a unique_ptr delegate to those that take
 * a reference and then keep the source alive.
 */
#include "bitmap/pxxVirtualBitmaps.h"

#include <algorithm>
#include <cmath>

#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/geometry.h"

namespace pixolan {

// For a view that has the pixel format of its source, so the values need no conversion.
static void CopyRenderingSettings(const TPXBitmap& source, TPXBitmap& view) {
    view.SetContrast(source.Contrast());
    for (TPXChannel channel : {pxcRed, pxcGreen, pxcBlue})
        if (source.GetChannelOffset(channel) != 0)
            view.SetChannelOffset(channel, source.GetChannelOffset(channel));
    view.SetBlackValue(source.BlackValue());
    view.SetWhiteValue(source.WhiteValue());
}

// Gives a px24RGB view the settings that the source's format honours, in units of a byte.
static void ConvertRenderingSettings(const TPXBitmap& source, TPXBitmap& view) {
    TPXPixelFormat format = source.PixelFormat();
    // Number of source units in one byte step. A white value of 65535 in px16g becomes 65535 / 257
    // = 255, and 1.0 in px32f becomes 255 as well.
    double unit = format == px16g || format == px48RGB ? 257 : format == px32f ? 1 / 255.0 : 1;
    if (TPXPixelFormats{px24RGB, px32RGB, px48RGB}.Has(format)) {
        view.SetContrast(source.Contrast());
        // An offset that comes to 0 in byte units is left out: 100 in px48RGB is 100 / 257, about
        // 0.4.
        for (TPXChannel channel : {pxcRed, pxcGreen, pxcBlue})
            if (int offset = RoundCoordinate(source.GetChannelOffset(channel) / unit))
                view.SetChannelOffset(channel, offset);
    }
    if (TPXPixelFormats{px8g, px16g, px32f, px24RGB, px48RGB}.Has(format)) {
        view.SetBlackValue(source.BlackValue() / unit);
        view.SetWhiteValue(source.WhiteValue() / unit);
    }
}

// ---- Turned ----

TPXVirtualRotatedBitmap::TPXVirtualRotatedBitmap(std::unique_ptr<TPXBitmap> source, double rotation,
                                                 TColor background)
    : TPXVirtualRotatedBitmap(*source, rotation, background) {
    // Moving the pointer does not move the bitmap, so the reference that the delegated constructor
    // stored stays valid.
    fOwnedSource = std::move(source);
}

TPXVirtualRotatedBitmap::TPXVirtualRotatedBitmap(TPXBitmap& source, double rotation, TColor background)
    : fSource(source), fSourceWidth(source.Width()), fSourceHeight(source.Height()),
      fSourcePixelFormat(source.PixelFormat()), fBackgroundRGB(ColorToTRGB(background)),
      fBackgroundGray(uint8_t(background)) {
    double radians = rotation * M_PI / 180;
    double sine = std::sin(radians), cosine = std::cos(radians);
    // The centre lies between pixel indices when the size is even: 1.5 for a width of 4, but 2 for
    // a width of 5.
    const TDPoint middle{(fSourceWidth - 1) / 2.0, (fSourceHeight - 1) / 2.0};
    const auto [width, height] = CalcRotatedSizeInt(fSourceWidth, fSourceHeight, middle, rotation);
    SetIsAlpha(source.IsAlpha());
    MakeVirtual(width, height, source.IsAlpha() ? px8g : px24RGB, 8);
    // The callback holds `this`, so the view must stay at its address.
    SetOnRenderVirtualPixel(
        [this](TPXBitmap&, int x, int y, void* pixel) { RenderVirtualPixel(x, y, pixel); });
    ConvertRenderingSettings(source, *this);

    // The sum of a column's and a row's part is rounded once, when a pixel is read: parts rounded separately
    // would show some rows twice and skip their neighbours.
    double centerX = (width - 1) / 2.0, centerY = (height - 1) / 2.0;
    // Keeps 16 binary places: 1.5 becomes 98304.
    auto fixed = [](double value) { return int64_t(std::nearbyint(value * 65536)); };
    for (int x = 0; x < width; ++x) {
        // The half turns the later rounding down into rounding to the nearest pixel. It is in the
        // column's part alone, so that the sum contains it once.
        fArx1.push_back(fixed((x - centerX) * cosine + middle.X + 0.5));
        fArx2.push_back(fixed((x - centerX) * sine + middle.Y + 0.5));
    }
    for (int y = 0; y < height; ++y) {
        fAry1.push_back(fixed((y - centerY) * sine));
        fAry2.push_back(fixed((y - centerY) * cosine));
    }
}

void TPXVirtualRotatedBitmap::RenderVirtualPixel(int x, int y, void* pixel) const {
    // The shift rounds down for negative values too, so a point at -0.3 becomes -1 and counts as
    // outside, where a division would give 0. At 90 degrees the top row of the view reads the
    // right-most column of the source.
    int64_t sourceX = (fArx1[x] - fAry1[y]) >> 16, sourceY = (fArx2[x] + fAry2[y]) >> 16;
    bool isInside = sourceX >= 0 && sourceY >= 0 && sourceX < fSourceWidth && sourceY < fSourceHeight;
    // The type written must match the format chosen in the constructor: one byte for px8g, else a
    // TRGB. A px24RGB source with pixels of its own is read straight from its row, other colour
    // sources through Pixels.
    if (IsAlpha())
        *static_cast<uint8_t*>(pixel) =
            isInside ? fSource.Pixels_px8(int(sourceX), int(sourceY)) : fBackgroundGray;
    else if (!isInside)
        *static_cast<TRGB*>(pixel) = fBackgroundRGB;
    else if (fSourcePixelFormat == px24RGB && !fSource.IsVirtual())
        *static_cast<TRGB*>(pixel) = fSource.Row<TRGB>(int(sourceY))[sourceX];
    else
        *static_cast<TRGB*>(pixel) = fSource.Pixels(int(sourceX), int(sourceY));
}

// ---- Clipped ----

TPXVirtualClippedBitmap::TPXVirtualClippedBitmap(std::unique_ptr<TPXBitmap> source, const TRect& rect)
    : TPXVirtualClippedBitmap(*source, rect) {
    fOwnedSource = std::move(source);
}

TPXVirtualClippedBitmap::TPXVirtualClippedBitmap(TPXBitmap& source, const TRect& rect) : fSource(source) {
    // The limits must not fall below 0, because std::clamp requires an upper bound that is not
    // less than the lower one.
    int right = std::max(source.Width() - 1, 0), bottom = std::max(source.Height() - 1, 0);
    // With a source 100 wide, columns 90 to 120 become 90 to 99, a view of 10 columns. A rectangle
    // wholly to the right ends up as column 99 alone.
    fRect = {std::clamp(rect.Left, 0, right), std::clamp(rect.Top, 0, bottom),
             std::clamp(rect.Right, 0, right), std::clamp(rect.Bottom, 0, bottom)};
    SetIsAlpha(source.IsAlpha());
    MakeVirtual(fRect.Right - fRect.Left + 1, fRect.Bottom - fRect.Top + 1, source.PixelFormat(),
                source.BitAlignment());
    CopyRenderingSettings(source, *this);
}

uint8_t* TPXVirtualClippedBitmap::GetScanline(int row) {
    return GetSegment(row, 0, Width());
}

// `row` and `col` count from the corner of the rectangle and are not checked here. The pointer is
// the one that the source returns, so it stays valid for as long as the source's own would.
uint8_t* TPXVirtualClippedBitmap::GetSegment(int row, int col, int width) {
    return fSource.GetSegment(row + fRect.Top, col + fRect.Left, width);
}

// The view of the alpha channel is made on first use and then kept. It refers to the source's
// alpha channel, which must therefore stay in existence as long as this view is used.
TPXBitmap* TPXVirtualClippedBitmap::GetAlphaChannel() {
    if (!fAlphaView && fSource.AlphaChannel())
        fAlphaView = std::make_unique<TPXVirtualClippedBitmap>(*fSource.AlphaChannel(), fRect);
    return fAlphaView.get();
}

// Asks the source by its own optional call first, and goes on to GetAlphaChannel if that finds a
// channel.
TPXBitmap* TPXVirtualClippedBitmap::GetAlphaChannelOpt() {
    return fSource.AlphaChannelOpt() ? GetAlphaChannel() : nullptr;
}

}
