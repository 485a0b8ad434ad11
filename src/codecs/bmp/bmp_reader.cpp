/*
 * Reads a bitmap file, or the same data without its 14-byte file header, from a stream.
 * BmpReadStream reads the headers, passes what they say to the TIOParams and stops there when no
 * bitmap is wanted. Otherwise it moves to the pixels and lets the JPEG reader, the PNG reader or
 * ReadBmpPixels fill the bitmap. After ReadBmpPixels it looks at the alpha values and drops them
 * if they are all 0 or all 255.
 */
#include <climits>

#include <QtEndian>

#include "bitmap/mask/mask.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/bmp/bmp.h"
#include "codecs/bmp/bmp_pixels.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/png/png.h"
#include "params/io_params.h"

namespace pixolan {

static void HeaderToParams(const TBmpHeader& header, TIOParams& params) {
    params.SetImageCount(1);
    params.BMP_Version = header.Version;
    if (header.Coding == bcNone || header.Coding == bcBitFields)
        params.BMP_Compression = ioBMP_UNCOMPRESSED;
    else if (header.Coding == bcRLE8 || header.Coding == bcRLE4)
        params.BMP_Compression = ioBMP_RLE;
    params.Width = params.OriginalWidth = int(header.Width);
    params.Height = params.OriginalHeight = int(std::min<int64_t>(header.Height, INT_MAX));
    params.SetFileDpi(std::max(header.DpiX, 0.0), std::max(header.DpiY, 0.0));
    // Drops the colours of an earlier picture, as this one may have no palette.
    params.FreeColorMap();
    if (!header.Palette.empty())
        params.InitColorMap(int(header.Palette.size()), header.Palette.data());
    // 16 bits a pixel count as 5 a sample; 1, 4 and 8 stay as they are, and 24 and 32 give 8.
    params.BitsPerSample = header.BitCount == 16 ? 5 : std::min(header.BitCount, 8);
    params.SamplesPerPixel = header.BitCount <= 8 ? 1 : header.BitCount == 32 ? 4 : 3;
}

// Reads a JPEG or PNG file inside a bitmap file. Returns false for other codings.
static bool ReadEmbedded(TStream& stream, TPXBitmap& bitmap, uint32_t coding, TProgressRec& progress) {
    // The embedded file gets parameters of its own, so the caller's keep what the bitmap header
    // said.
    TIOParams params;
    if (coding == bcJPEG)
        JpegReadStream(stream, &bitmap, params, progress);
    else if (coding == bcPNG)
        PngReadStream(stream, &bitmap, params, progress);
    return coding == bcJPEG || coding == bcPNG;
}

// Many programs leave the fourth byte at 0, although the picture is opaque.
static bool IsMeaningless(TPXMask& alpha) {
    alpha.SyncRect();
    return alpha.IsEmpty() || alpha.SyncFull();
}

// Does the same for pixels that have kept their fourth byte. Returns whether it is their alpha.
static bool SettleFourthByte(TPXBitmap& bitmap) {
    bool isAnyVisible = false, isAllOpaque = true;
    for (int y = 0; y < bitmap.Height(); ++y)
        for (const TRGBA& pixel : std::span(bitmap.Row<TRGBA>(y), size_t(bitmap.Width()))) {
            isAnyVisible |= pixel.a != 0;
            isAllOpaque &= pixel.a == 255;
        }
    bitmap.SetAlphaLocation(iaAlphaChannel);
    bitmap.RemoveAlphaChannel();
    // A single clear pixel among opaque ones is enough to keep the alpha, and so is a picture that
    // is 128 throughout.
    if (isAnyVisible && !isAllOpaque)
        bitmap.SetAlphaLocation(iaRGBA);
    return bitmap.AlphaLocation() == iaRGBA;
}

void BmpReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                   std::unique_ptr<TPXMask>* alphaMask, const TBmpSource& source) {
    RunCodec(progress, [&] {
        const int64_t start = stream.Position();
        uint32_t dataOffset = 0;
        if (!source.NoFileHeader && !params.IsResource) {
            const QByteArray fileHeader = ReadExactly(stream, 14, "BMP");
            if (!fileHeader.startsWith("BM"))
                throw EImageDataError("BMP", "the file doesn't begin with its signature");
            // Bytes 10 to 13 hold the distance from the file header to the pixels. With 0 the
            // stream stays where the headers end.
            dataOffset = qFromLittleEndian<uint32_t>(fileHeader.constData() + 10);
        }
        const TBmpHeader header = ReadBmpHeader(stream);
        HeaderToParams(header, params);
        if (!bitmap)
            return;
        if (dataOffset != 0)
            stream.SetPosition(start + dataOffset);
        // Needs the position set above, as the embedded file begins where the pixels would.
        // ReadBmpPixels would refuse these codings.
        if (ReadEmbedded(stream, *bitmap, header.Coding, progress))
            return;
        const TPXPixelFormat format = BmpPixelFormat(header, params.NativePixelFormat);
        // `source.Size` counts from the start, so the headers are taken off: 1000 bytes with the
        // pixels at 54 leave 946.
        const int64_t size = source.Size > 0 ? start + source.Size - stream.Position() : 0;
        // A px32RGB bitmap keeps the alpha in its pixels, so a separate mask is filled for px24RGB
        // alone.
        const bool hasAlpha = alphaMask && header.Alpha.Mask != 0 && format == px24RGB;
        if (hasAlpha && !*alphaMask)
            *alphaMask = std::make_unique<TPXMask>();
        ReadBmpPixels({stream, header, format, size, hasAlpha ? alphaMask->get() : nullptr}, *bitmap,
                      progress);
        // An empty pointer tells the caller that there is no alpha to apply.
        if (hasAlpha && IsMeaningless(**alphaMask))
            alphaMask->reset();
        if (format == px32RGB && SettleFourthByte(*bitmap))
            params.BMP_HandleTransparency = true;
    });
}

}
