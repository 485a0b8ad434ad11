/*
 * Decodes a PNG into a bitmap and copies its header fields and metadata to the parameters.
 * Metadata comes first, then the header, then the pixels, because later steps look at what earlier
 * ones set. The bitmap's format follows from the header and the wish for native samples, and
 * decides how rows are read. A quick route that inflates the whole picture is tried first; if it
 * declines, the row decoder goes on from the same stream position. Transparency ends up in a
 * separate 8-bit alpha channel.
 */
#include <algorithm>
#include <array>

#include "bitmap/pxxBitmaps.h"
#include "codecs/color_conversion.h"
#include "codecs/guard.h"
#include "codecs/metadata_blocks.h"
#include "codecs/png/png.h"
#include "codecs/png/png_engine.h"
#include "codecs/png/png_metadata.h"
#include "codecs/png/png_rows.h"
#include "codecs/row_progress.h"
#include "foundation/pxsettings.h"
#include "params/exif/resolution_unit.h"
#include "params/io_params.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

bool IsPNGStream(TStream& stream) {
    return PeekStream(stream, false, [&] { return stream.ReadBytes(4) == "\x89PNG"; });
}

bool HasFineTransparency(TStream& stream) try {
    // The signature takes 8 bytes, the length and type of the header chunk 8, and width and height
    // 4 each, so the depth is at byte 24. Widening a byte to 16 bits multiplies it by 257: 0x80
    // becomes 0x8080.
    constexpr int DepthAt = 24, ColorTypeAt = 25, Scale = 0xFFFF / 0xFF;
    const QByteArray start =
        PeekStream(stream, QByteArray(), [&] { return stream.ReadBytes(ColorTypeAt + 1); });
    if (!start.startsWith("\x89PNG") || start.size() <= ColorTypeAt || start[DepthAt] != 16 ||
        (start[ColorTypeAt] != pngGrayAlpha && start[ColorTypeAt] != pngRGBA))
        return false;
    TPngDecoder png(stream);
    const size_t samples = size_t(png.Header().Samples());
    std::vector<uint16_t> row(size_t(png.Header().Width) * samples);
    // An interlaced picture takes several passes. Pixels that a pass leaves alone hold zeros or
    // values that were checked before, so sharing one row is enough.
    for (int64_t rows = png.Start(TPngRows::Stored) * png.Header().Height; rows > 0; --rows) {
        png.ReadRow(reinterpret_cast<uint8_t*>(row.data()));
        // Alpha is the last sample of each pixel. A multiple of 257 has two equal bytes, so the
        // test works in either byte order.
        for (size_t alpha = samples - 1; alpha < row.size(); alpha += samples)
            if (row[alpha] % Scale != 0)
                return true;
    }
    return false;
} catch (const EImageDataError&) {
    return false;
}

// Whether the samples can be kept as they are, as in grey and palette pictures.
static bool KeepsSamples(const TPngHeader& header, const TIOParams& params) {
    return params.NativePixelFormat && header.BitDepth >= 8 &&
           (header.ColorType == pngGray || header.ColorType == pngPalette);
}

static bool IsBilevel(const TPngHeader& header) {
    return header.ColorType == pngGray && header.BitDepth == 1 && !header.HasAlpha;
}

static void HeaderToParams(const TPngHeader& header, TIOParams& params) {
    params.SetImageCount(1);
    params.Width = params.OriginalWidth = int(header.Width);
    params.Height = params.OriginalHeight = int(header.Height);
    params.BitsPerSample = header.ColorType == pngPalette ? 8 : header.BitDepth;
    params.SamplesPerPixel = header.Samples();
    constexpr double MetresPerInch = 0.0254;
    // Without a unit, the two numbers only give a ratio, so the factor 0 leaves no dpi. Otherwise
    // 2835 pixels per metre become 72.009 dpi.
    const double inch = header.HasPixelShape ? 0 : MetresPerInch;
    const double x = header.PixelsPerMetreX * inch, y = header.PixelsPerMetreY * inch, least = std::min(x, y);
    // Below this resolution, `SetFileDpi` would take the pixels for square.
    constexpr double LeastOfBoth = 1.5, LeastOnPaper = 50; // dpi
    // Example: 10 and 20 pixels per metre give 0.254 and 0.508 dpi. Both limits hold, so the dpi
    // become 0.254 both ways, and the exact pair is kept for the writer.
    const bool isOfMap = least > 0 && least < LeastOfBoth && std::max(x, y) < LeastOnPaper;
    isOfMap ? params.SetFileDpi(least, least) : params.SetFileDpi(x, y);
    params.PNG_PixelsPerMetre = isOfMap ? TDPoint(header.PixelsPerMetreX, header.PixelsPerMetreY) : TDPoint();
    // The numbers change places because more pixels per unit make each one narrower. A unit
    // already set by the metadata takes precedence, so ReadPngMetadata must run earlier.
    if (header.HasPixelShape && params.EXIF_ResolutionUnit == ruNone)
        SetPixelShape(params, TDPoint(header.PixelsPerMetreY, header.PixelsPerMetreX));
    params.FreeColorMap();
    if (header.ColorType == pngPalette)
        params.InitColorMap(int(header.Palette.size()), header.Palette.data());
    params.PNG_Interlaced = header.Interlaced;
    if (header.Background)
        params.PNG_Background = *header.Background;
}

// Without native formats, 16-bit samples fall through to px24RGB, as KeepsSamples is false too.
// One-bit grey stays at one bit either way, unless a grey value is transparent.
static TPXPixelFormat BitmapFormat(const TPngHeader& header, const TIOParams& params) {
    if (params.NativePixelFormat && header.BitDepth == 16)
        return header.ColorType == pngRGB || header.ColorType == pngRGBA ? px48RGB : px16g;
    if (IsBilevel(header))
        return px1g;
    if (!KeepsSamples(header, params))
        return px24RGB;
    return header.ColorType == pngPalette ? px8p : px8g;
}

// Returns an alpha channel that is transparent where nothing is read, as when the file ends too early.
static TPXBitmap& AlphaOf(TPXBitmap& bitmap) {
    TPXBitmap* alpha = bitmap.AlphaChannel();
    if (!alpha)
        throw EPXException("Cannot load PNG into alpha channel");
    alpha->Fill(0);
    alpha->SetFull(false);
    return *alpha;
}

// Returns the alpha of a byte that is kept as it is.
static uint8_t AlphaOfSample(const TPngHeader& header, uint8_t sample) {
    if (header.ColorType != pngPalette)
        return sample == header.TransparentGray ? 0 : 255;
    // The list may be shorter than the palette. With 3 entries in it, sample 2 has its own alpha
    // and sample 3 gets 255.
    return sample < header.PaletteAlpha.size() ? uint8_t(header.PaletteAlpha[sample]) : 255;
}

// Reads straight into the bitmap, so both must lay out a row alike. Alpha is looked up per byte,
// which works because ReadPixels sends pictures with alpha here only if they have one byte per
// pixel. Each pass computes it anew, so the last one leaves the final values. Returns false when
// stopped.
static bool ReadRows(TPngDecoder& png, TPXBitmap& bitmap, TPngRows rows, TProgressRec& progress) {
    const TPngHeader& header = png.Header();
    TPXBitmap* const alpha = header.HasAlpha ? &AlphaOf(bitmap) : nullptr;
    const int passes = png.Start(rows);
    TRowProgress done(progress, int64_t(passes) * bitmap.Height());
    for (int pass = 0; pass < passes; ++pass)
        for (int y = 0; y < bitmap.Height(); ++y) {
            const uint8_t* samples = bitmap.Scanline(y);
            png.ReadRow(bitmap.Scanline(y));
            if (alpha)
                std::transform(samples, samples + bitmap.Width(), alpha->Scanline(y),
                               [&](uint8_t sample) { return AlphaOfSample(header, sample); });
            if (!done.Advance())
                return false;
        }
    return true;
}

// The alpha follows the samples of each pixel. Only 8 bits of it are kept.
template <typename Sample, int Samples>
static bool ReadRowsWithAlpha(TPngDecoder& png, TPXBitmap& bitmap, TProgressRec& progress) {
    constexpr int Scale = Sample(~0) / 255;
    using TPixel = std::array<Sample, Samples>;
    // Must match the decoder's row without gaps. All members have the same sample type, so no
    // padding arises.
    struct TAlphaPixel {
        TPixel Colors;
        Sample Alpha;
    };
    TPXBitmap& alpha = AlphaOf(bitmap);
    const int width = bitmap.Width();
    const int passes = png.Start(Scale == 1 ? TPngRows::Colors : TPngRows::StoredWithAlpha);
    std::vector<TAlphaPixel> row(static_cast<size_t>(width));
    TRowProgress done(progress, int64_t(passes) * bitmap.Height());
    for (int pass = 0; pass < passes; ++pass)
        for (int y = 0; y < bitmap.Height(); ++y) {
            TPixel* pixels = bitmap.Row<TPixel>(y);
            uint8_t* opacity = alpha.Scanline(y);
            // Later passes change only some pixels, and the buffer still holds another row, so the
            // earlier result goes back in first. This loses nothing more: opacity 156 becomes
            // 40092, which is rounded to 156 again.
            if (pass > 0)
                for (int x = 0; x < width; ++x)
                    row[size_t(x)] = {pixels[x], Sample(opacity[x] * Scale)};
            png.ReadRow(reinterpret_cast<uint8_t*>(row.data()));
            for (int x = 0; x < width; ++x) {
                pixels[x] = row[size_t(x)].Colors;
                // Rounds to the nearest: 40000 gives (40000 + 128) / 257 = 156. For bytes, the
                // scale is 1 and nothing changes.
                opacity[x] = uint8_t((row[size_t(x)].Alpha + Scale / 2) / Scale);
            }
            if (!done.Advance())
                return false;
        }
    return true;
}

static bool ReadRowsWithAlpha(TPngDecoder& png, TPXBitmap& bitmap, TProgressRec& progress) {
    const TPXPixelFormat format = bitmap.PixelFormat();
    return format == px48RGB ? ReadRowsWithAlpha<uint16_t, 3>(png, bitmap, progress)
           : format == px16g ? ReadRowsWithAlpha<uint16_t, 1>(png, bitmap, progress)
                             : ReadRowsWithAlpha<uint8_t, 3>(png, bitmap, progress);
}

// The fast way, for the kinds of pictures that photographs and screenshots usually are. Returns false for
// other kinds.
static bool ReadWhole(TStream& stream, const TPngHeader& header, TPXBitmap& bitmap, TProgressRec& progress) {
    // A transparent colour in a grey or RGB picture has no alpha samples in the row, so such
    // pictures go the slow way. Read tests the depth and the interlacing.
    const bool isPlain = header.ColorType == pngRGBA || (!header.HasAlpha && header.ColorType != pngPalette);
    TPngWholeRows rows;
    if (!isPlain || !rows.Read(stream, header))
        return false;
    TPXBitmap* alpha = header.HasAlpha ? &AlphaOf(bitmap) : nullptr;
    const int width = bitmap.Width();
    TRowProgress done(progress, bitmap.Height());
    for (int y = 0; y < bitmap.Height(); ++y) {
        const uint8_t* samples = rows.NextRow();
        TRGB* colors = bitmap.Row<TRGB>(y);
        if (alpha) {
            uint8_t* opacity = alpha->Scanline(y);
            for (int x = 0; x < width; ++x, samples += 4) {
                colors[x] = {samples[2], samples[1], samples[0]};
                opacity[x] = samples[3];
            }
        } else if (header.ColorType == pngRGB) {
            CopySwapRedBlue24(samples, bitmap.Scanline(y), width);
        } else if (bitmap.PixelFormat() == px8g) {
            std::copy_n(samples, width, bitmap.Scanline(y));
        } else {
            std::transform(samples, samples + width, colors, [](uint8_t gray) {
                return TRGB{gray, gray, gray};
            });
        }
        // Stopping still leads to true, as false would make ReadPixels start again with the
        // decoder.
        if (!done.Advance())
            break;
    }
    return true;
}

static void ReadPixels(TStream& stream, TPngDecoder& png, TPXBitmap& bitmap, const TIOParams& params,
                       int64_t dataBytes, TProgressRec& progress) {
    const TPngHeader& header = png.Header();
    AllocateImage(bitmap, "PNG", header.Width, header.Height, BitmapFormat(header, params),
                  {dataBytes, header.Samples() * header.BitDepth, ExpansionDeflate});
    // On failure the stream is back where it was, so `png` can carry on from the first image data.
    if (ReadWhole(stream, header, bitmap, progress))
        return;
    const TPXPixelFormat format = bitmap.PixelFormat();
    const bool keepsBytes = format == px8p || format == px8g;
    if (format == px8p)
        bitmap.SetPaletteEntries(header.Palette);

    // Kept bytes get their alpha by lookup in ReadRows, as no alpha samples follow them. Other
    // pictures with alpha need a buffer to separate it from the colours.
    const bool isComplete =
        header.HasAlpha && !keepsBytes
            ? ReadRowsWithAlpha(png, bitmap, progress)
            : ReadRows(png, bitmap, format == px24RGB ? TPngRows::Colors : TPngRows::Stored, progress);
    if (!isComplete)
        return;
    try {
        png.Finish();
    } catch (const EImageDataError&) {
        // The picture is complete, whatever follows it.
    }
}

void PngReadWhateverEngine(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress) {
    // Must come before the decoder, which moves the stream.
    const int64_t dataBytes = BytesLeft(stream);
    ReadPngMetadata(stream, params);
    TPngDecoder png(stream);
    HeaderToParams(png.Header(), params);
    // Without a bitmap, only the parameters are filled.
    if (!bitmap)
        return;
    ReadPixels(stream, png, *bitmap, params, dataBytes, progress);
    ApplyInputProfile(*bitmap, params);
}

void PngReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress) {
    RunCodec(progress, [&] {
        if (PXGlobalSettings().ActivePNGEngine() == pxenNone)
            throw EImageDataError("PNG", "no engine is selected in the settings");
        PngReadWhateverEngine(stream, bitmap, params, progress);
    });
}

}
