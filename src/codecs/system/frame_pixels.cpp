/*
 * Copies pictures between QImage frames and bitmaps, row by row. In both directions, a pixel
 * format is chosen first, the source is converted to the QImage format or bitmap format with
 * matching rows, and CopyRow then handles the remaining differences in layout. Alpha travels
 * separately, except in px32RGB, and is copied after the colours. Frames of two colours other than
 * black and white take a detour through px24RGB and IndexTwoColors. A conversion that yields no
 * image ends in std::bad_alloc.
 */
#include "codecs/system/frame_pixels.h"

#include <algorithm>
#include <cstring>

#include "bitmap/pxxBitmaps.h"
#include "codecs/guard.h"
#include "platform/memory.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

// The order matters in both directions: a 0 bit in px1g is black, and a 1 bit is white.
static const QList<QRgb> BlackAndWhite = {qRgb(0, 0, 0), qRgb(255, 255, 255)};

TPXPixelFormat PixelFormatOfFrame(QImage::Format format, bool isCMYK, bool native) {
    const QPixelFormat layout = QImage::toPixelFormat(format);
    // One bit per pixel is tested first, as it gives px1g even if `native` is false.
    if (layout.bitsPerPixel() == 1)
        return px1g;
    if (!native || format == QImage::Format_Indexed8)
        return px24RGB;
    if (isCMYK)
        return pxCMYK;
    if (layout.colorModel() == QPixelFormat::Grayscale)
        return layout.bitsPerPixel() == 8 ? px8g : px16g;
    // Anything deeper than 8 bits gets 16 bits per sample, and its alpha then needs the separate
    // channel.
    if (layout.redSize() > 8)
        return px48RGB;
    return layout.alphaUsage() == QPixelFormat::UsesAlpha ? px32RGB : px24RGB;
}

// Returns the format whose rows are like those of the bitmap, except for the fourth sample of RGBA64.
static QImage::Format FormatLike(TPXPixelFormat format) {
    switch (format) {
    case px1g:
        return QImage::Format_Mono;
    case px8g:
        return QImage::Format_Grayscale8;
    case px16g:
        return QImage::Format_Grayscale16;
    case px32RGB:
        return QImage::Format_ARGB32;
    case px48RGB:
        return QImage::Format_RGBA64;
    case pxCMYK:
        return QImage::Format_RGBX8888;
    default:
        return QImage::Format_BGR888;
    }
}

// Bitmaps store ink inverted.
static void CopyRow(const uint8_t* from, uint8_t* to, int width, TPXPixelFormat format, bool toBitmap) {
    // Here pixels have 6 bytes in the bitmap and 8 in the frame. The last two bytes in the frame
    // are skipped, so FrameOfBitmap must fill them beforehand.
    if (format == px48RGB)
        for (size_t x = 0; x < size_t(width); ++x)
            std::memcpy(to + x * (toBitmap ? 6 : 8), from + x * (toBitmap ? 8 : 6), 6);
    else if (format == pxCMYK)
        std::transform(from, from + size_t(width) * 4, to, [](uint8_t ink) { return uint8_t(~ink); });
    else
        CopyPixels(from, to, width, PixelFormatBitCount(format));
}

// QImage reports a failed allocation only by a null image, which later row access couldn't use.
static QImage Checked(QImage image) {
    if (image.isNull())
        throw std::bad_alloc();
    return image;
}

void IndexTwoColors(TPXBitmap& bitmap, TRGB first, TRGB second) {
    TPXBitmap indexed;
    AllocateImage(indexed, "Frame", bitmap.Width(), bitmap.Height(), px8p, {0, 0, ExpansionUnlimited});
    for (int y = 0; y < bitmap.Height(); ++y) {
        const TRGB* colors = bitmap.Row<TRGB>(y);
        // Every colour other than `first` becomes 1, so the picture must have no third colour. If
        // both are equal, all pixels become 0.
        std::transform(colors, colors + bitmap.Width(), indexed.Scanline(y),
                       [=](TRGB color) { return uint8_t(color != first); });
    }
    std::unique_ptr<TPXBitmap> alpha = bitmap.DetachAlphaChannel();
    bitmap.TakePixels(indexed);
    bitmap.SetPaletteEntries(std::vector<TRGB>{first, second});
    bitmap.ReplaceAlphaChannel(std::move(alpha));
}

void CopyFrameToBitmap(const QImage& frame, bool isCMYK, bool native, TPXBitmap& bitmap) {
    // The order of black and white doesn't matter here, since inverting the bits can correct it.
    // Any other table, even one with a transparent black, would lose its colours in px1g.
    const bool isTwoColours =
        frame.depth() == 1 && !std::ranges::is_permutation(frame.colorTable(), BlackAndWhite);
    const TPXPixelFormat format = isCMYK         ? pxCMYK
                                  : isTwoColours ? px24RGB
                                                 : PixelFormatOfFrame(frame.format(), false, native);
    bitmap.RemoveAlphaChannel();
    AllocateImage(bitmap, "Frame", frame.width(), frame.height(), format,
                  {frame.sizeInBytes(), 0, ExpansionUnlimited});
    // Premultiplied colours must be divided by their alpha before it is dropped.
    const bool hasAlpha = frame.hasAlphaChannel();
    // px48RGB is left out because ARGB32 would cut its samples to 8 bits; the conversion to RGBA64
    // below divides by alpha itself.
    const QImage straight =
        hasAlpha && format != px48RGB ? Checked(frame.convertToFormat(QImage::Format_ARGB32)) : frame;
    // Saves a second copy of photographs.
    const bool swapsOnly = format == px24RGB && frame.format() == QImage::Format_RGB888;
    QImage pixels = swapsOnly ? frame : Checked(straight.convertToFormat(FormatLike(format)));
    // The table is white, black in this case, so a 0 bit means white until the bits are inverted.
    // The caller's frame isn't affected, as QImage detaches before it changes shared pixels.
    if (format == px1g && pixels.colorTable() != BlackAndWhite)
        pixels.invertPixels();
    for (int y = 0; y < frame.height(); ++y)
        if (swapsOnly)
            CopySwapRedBlue24(pixels.constScanLine(y), bitmap.Scanline(y), frame.width());
        else
            CopyRow(pixels.constScanLine(y), bitmap.Scanline(y), frame.width(), format, true);

    if (format == px32RGB) {
        bitmap.SetAlphaLocation(iaRGBA);
    } else if (hasAlpha) {
        // Taken from `straight`, as `pixels` may be in a format that has already lost its alpha.
        const QImage alpha = Checked(straight.convertToFormat(QImage::Format_Alpha8));
        for (int y = 0; y < frame.height(); ++y)
            std::memcpy(bitmap.AlphaChannel()->Scanline(y), alpha.constScanLine(y), size_t(frame.width()));
        bitmap.AlphaChannel()->SyncFull();
    }
    // The bytes were copied as ink, so the bitmap has to turn them into colours itself.
    if (isCMYK && !native)
        bitmap.SetPixelFormat(px24RGB);
    // The table may have fewer than two entries; such a frame stays px24RGB. Entries that differ
    // only in alpha both get index 0, and the alpha channel tells them apart.
    if (isTwoColours && native && frame.colorCount() == 2) {
        auto entry = [&](int index) {
            const QRgb color = frame.color(index);
            return TRGB{uint8_t(qBlue(color)), uint8_t(qGreen(color)), uint8_t(qRed(color))};
        };
        IndexTwoColors(bitmap, entry(0), entry(1));
    }
}

QImage FrameOfBitmap(const TPXBitmap& source) {
    // The conversions below change the bitmap, so they work on a copy.
    TPXBitmap bitmap(source);
    if (bitmap.AlphaLocation() == iaRGBA)
        bitmap.SynchronizeRGBA(true, true);
    const bool withAlpha = bitmap.HasAlphaChannel(true);
    // With alpha, the frame needs a fourth sample per pixel for it. Grey and ink have no such
    // format here and become px24RGB, as do palettes.
    const TPXPixelFormats kept =
        withAlpha ? TPXPixelFormats{px48RGB} : TPXPixelFormats{px1g, px8g, px16g, px48RGB, pxCMYK};
    if (!kept.Has(bitmap.PixelFormat()))
        bitmap.SetPixelFormat(px24RGB);

    const TPXPixelFormat format = bitmap.PixelFormat();
    const bool isOpaque48 = format == px48RGB && !withAlpha;
    QImage frame = Checked(
        QImage(bitmap.Width(), bitmap.Height(), isOpaque48 ? QImage::Format_RGBX64 : FormatLike(format)));
    PreferLargePages(frame.bits(), frame.sizeInBytes());
    if (format == px1g)
        frame.setColorTable(BlackAndWhite);
    else if (format == px48RGB)
        frame.fill(Qt::black);
    for (int y = 0; y < frame.height(); ++y)
        CopyRow(bitmap.Scanline(y), frame.scanLine(y), frame.width(), format, false);
    if (format == px24RGB)
        frame = Checked(
            std::move(frame).convertToFormat(withAlpha ? QImage::Format_RGBA8888 : QImage::Format_RGB888));
    // Repeating the byte scales 8 bits to 16: 128 becomes 32896, and 255 becomes 65535.
    const size_t sampleSize = format == px48RGB ? 2 : 1; // both bytes get the same value
    for (int y = 0; y < frame.height() && withAlpha; ++y) {
        const uint8_t* alpha = bitmap.AlphaChannel()->Scanline(y);
        uint8_t* row = frame.scanLine(y);
        // Both formats with alpha have four samples per pixel, alpha last: for x = 1, that is byte
        // 7 with 8 bits, and bytes 14 and 15 with 16.
        for (size_t x = 0; x < size_t(bitmap.Width()); ++x)
            std::fill_n(row + (x * 4 + 3) * sampleSize, sampleSize, alpha[x]);
    }
    return frame;
}

}
