#include "bitmap/pxxBitmaps.h"
#include "codecs/color_conversion.h"
#include "codecs/guard.h"
#include "codecs/png/png.h"
#include "codecs/png/png_engine.h"
#include "codecs/png/png_metadata.h"
#include "codecs/png/png_rows.h"
#include "codecs/row_progress.h"
#include "foundation/pxsettings.h"
#include "params/io_params.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

bool IsPNGStream(TStream& stream) {
    return PeekStream(stream, false, [&] { return stream.ReadBytes(4) == "\x89PNG"; });
}

// Grey and palette pictures, whose samples can be kept as they are.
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
    params.SetFileDpi(header.PixelsPerMetreX * MetresPerInch, header.PixelsPerMetreY * MetresPerInch);
    params.FreeColorMap();
    if (header.ColorType == pngPalette)
        params.InitColorMap(int(header.Palette.size()), header.Palette.data());
    params.PNG_Interlaced = header.Interlaced;
    if (header.Background)
        params.PNG_Background = *header.Background;
}

static TPXPixelFormat BitmapFormat(const TPngHeader& header, const TIOParams& params) {
    if (params.NativePixelFormat && header.ColorType == pngRGB && header.BitDepth == 16 && !header.HasAlpha)
        return px48RGB;
    if (IsBilevel(header))
        return px1g;
    if (!KeepsSamples(header, params))
        return px24RGB;
    return header.ColorType == pngPalette ? px8p : header.BitDepth == 16 ? px16g : px8g;
}

static TPXBitmap& AlphaOf(TPXBitmap& bitmap) {
    TPXBitmap* alpha = bitmap.AlphaChannel();
    if (!alpha)
        throw EPXException("Cannot load PNG into alpha channel");
    alpha->SetFull(false);
    return *alpha;
}

static bool ReadRows(TPngDecoder& png, TPXBitmap& bitmap, TPngRows rows, TProgressRec& progress) {
    const int passes = png.Start(rows);
    TRowProgress done(progress, int64_t(passes) * bitmap.Height());
    for (int pass = 0; pass < passes; ++pass)
        for (int y = 0; y < bitmap.Height(); ++y) {
            png.ReadRow(bitmap.Scanline(y));
            if (!done.Advance())
                return false;
        }
    return true;
}

static bool ReadRowsWithAlpha(TPngDecoder& png, TPXBitmap& bitmap, TProgressRec& progress) {
    TPXBitmap& alpha = AlphaOf(bitmap);
    const int width = bitmap.Width();
    const int passes = png.Start(TPngRows::Colors);
    std::vector<TRGBA> row(static_cast<size_t>(width));
    TRowProgress done(progress, int64_t(passes) * bitmap.Height());
    for (int pass = 0; pass < passes; ++pass)
        for (int y = 0; y < bitmap.Height(); ++y) {
            TRGB* colors = bitmap.Row<TRGB>(y);
            uint8_t* opacity = alpha.Scanline(y);
            if (pass > 0)
                for (int x = 0; x < width; ++x)
                    row[size_t(x)] = {colors[x].b, colors[x].g, colors[x].r, opacity[x]};
            png.ReadRow(reinterpret_cast<uint8_t*>(row.data()));
            for (int x = 0; x < width; ++x) {
                const TRGBA pixel = row[size_t(x)];
                colors[x] = {pixel.b, pixel.g, pixel.r};
                opacity[x] = pixel.a;
            }
            if (!done.Advance())
                return false;
        }
    return true;
}

// Transparency of samples that were kept as they are.
template <typename Sample, typename F>
static void FillAlpha(TPXBitmap& bitmap, F&& alphaOf) {
    TPXBitmap& alpha = AlphaOf(bitmap);
    for (int y = 0; y < bitmap.Height(); ++y) {
        const Sample* samples = bitmap.Row<Sample>(y);
        std::transform(samples, samples + bitmap.Width(), alpha.Scanline(y), alphaOf);
    }
}

static void ReadTransparency(const TPngHeader& header, TPXBitmap& bitmap) {
    auto ofEntry = [&](uint8_t index) -> uint8_t {
        return index < header.PaletteAlpha.size() ? uint8_t(header.PaletteAlpha[index]) : 255;
    };
    auto ofGray = [&](int gray) -> uint8_t { return gray == header.TransparentGray ? 0 : 255; };
    if (bitmap.PixelFormat() == px8p)
        FillAlpha<uint8_t>(bitmap, ofEntry);
    else if (bitmap.PixelFormat() == px16g)
        FillAlpha<uint16_t>(bitmap, ofGray);
    else
        FillAlpha<uint8_t>(bitmap, ofGray);
}

// The quick way, for the kinds that photographs and screenshots are. False when the file is of another.
static bool ReadWhole(TStream& stream, const TPngHeader& header, TPXBitmap& bitmap, TProgressRec& progress) {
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
    if (ReadWhole(stream, header, bitmap, progress))
        return;
    const bool keepsSamples = KeepsSamples(header, params) || bitmap.PixelFormat() == px48RGB;
    if (bitmap.PixelFormat() == px8p)
        bitmap.SetPaletteEntries(header.Palette);

    const bool isComplete =
        header.HasAlpha && !keepsSamples
            ? ReadRowsWithAlpha(png, bitmap, progress)
            : ReadRows(png, bitmap, keepsSamples || IsBilevel(header) ? TPngRows::Stored : TPngRows::Colors,
                       progress);
    if (header.HasAlpha && keepsSamples)
        ReadTransparency(header, bitmap);
    if (!isComplete)
        return;
    try {
        png.Finish();
    } catch (const EImageDataError&) {
        // The picture is complete, whatever follows it.
    }
}

void PngReadWhateverEngine(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress) {
    const int64_t dataBytes = BytesLeft(stream);
    ReadPngMetadata(stream, params);
    TPngDecoder png(stream);
    HeaderToParams(png.Header(), params);
    if (!bitmap)
        return;
    ReadPixels(stream, png, *bitmap, params, dataBytes, progress);
    ApplyInputProfile(*bitmap, params);
}

void PngReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress) {
    RunCodec(progress, [&] {
        if (PXGlobalSettings().ActivePNGEngine() == pxenNone)
            throw EImageDataError("PNG", "the settings name no engine");
        PngReadWhateverEngine(stream, bitmap, params, progress);
    });
}

}
