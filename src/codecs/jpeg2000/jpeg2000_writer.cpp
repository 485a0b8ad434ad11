/*
 * Writes a bitmap as JPEG 2000, either as a bare code stream or as a file with metadata boxes.
 * J2kWriteStream first brings the pixels into a format that suits the colour space, then
 * ChooseEncoding settles components, tiles and compression from that picture. The engine asks for
 * samples through a callback, which FetchSamples answers straight from the bitmap. A file is
 * collected in memory, as its metadata are added to the finished bytes.
 */
#include <algorithm>
#include <span>

#include "bitmap/pxxBitmaps.h"
#include "codecs/guard.h"
#include "codecs/jpeg2000/jpeg2000.h"
#include "codecs/jpeg2000/jpeg2000_header.h"
#include "codecs/row_progress.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/thread_pool.h"
#include "params/io_params.h"

namespace pixolan {

// Keeps the bitmap's own format where the colour space allows it. BitsPerSample, with its limit of
// 16, counts only when a conversion is needed anyway.
static TPXPixelFormat WrittenFormat(TPXPixelFormat format, const TIOParams& params) {
    if (params.J2000_ColorSpace == ioJ2000_YCbCr)
        return px24RGB;
    const bool isGrey = params.J2000_ColorSpace == ioJ2000_GRAYLEV;
    if (isGrey ? format == px1g || format == px8g || format == px16g : format == px24RGB || format == px48RGB)
        return format;
    if (params.BitsPerSample > 16)
        throw EImageDataError("JPEG 2000", "samples of more than 16 bits can't be written");
    if (isGrey)
        return params.BitsPerSample == 1 ? px1g : params.BitsPerSample <= 8 ? px8g : px16g;
    return params.BitsPerSample <= 8 ? px24RGB : px48RGB;
}

// Returns an even side that leaves no sliver at the picture's edge, which would limit the number of
// resolutions.
static int TileSide(int pictureSide, int parts) {
    // Rounds up to an even number, so that samples shared by two pixels never reach across tiles.
    // With 1002 pixels and 4 parts, the side is 250 at first, which would leave 2 pixels; 252
    // leaves 246.
    int side = std::max((pictureSide / parts + 1) & ~1, 2);
    while (side < pictureSide && pictureSide % side > 0 && pictureSide % side < std::min(32, side / 2))
        side += 2;
    return side;
}

// Limits the memory that the engine needs: it holds a whole tile, with four bytes for each sample.
static void ChooseTiles(TJ2kEncoding& encoding) {
    const int64_t most = PXGlobalSettings().JPEG2000SliceMemoryThreshold();
    const auto bytesOf = [&](int parts) {
        return int64_t(encoding.Width / parts) * (encoding.Height / parts) *
               int64_t(encoding.Components.size()) * 4;
    };
    encoding.TileWidth = encoding.Width;
    encoding.TileHeight = encoding.Height;
    if (most < 1 || bytesOf(1) <= most)
        return;
    // Doubled, 127 parts are 254 in each direction, or 64516 tiles.
    constexpr int MostParts = 127; // a file has no more than 65535 tiles, and rounding may double the parts
    int parts = 2;
    // For 10000 x 10000 RGB pixels and a limit of 100000000 bytes, 3 parts need about 133 million
    // bytes and 4 need 75 million, so the tiles become 2500 x 2500.
    while (bytesOf(parts) >= most && parts < MostParts)
        ++parts;
    encoding.TileWidth = TileSide(encoding.Width, parts);
    encoding.TileHeight = TileSide(encoding.Height, parts);
}

// The engine's ratio includes the headers, and the boxes of a file, which would leave nothing for a small
// picture.
static double RatioWithHeaders(double ratio, const TJ2kEncoding& encoding) {
    // An RGB picture of 100 x 100 pixels with 8 bits per sample has 30000 bytes. A ratio of 50
    // leaves 600 bytes for it; with 250 more for the headers of a file, the engine gets a ratio of
    // about 35. A ratio of 0 stays 0.
    const double headers = encoding.Container == jkFile ? 250 : 150;
    double bytes = 0;
    for (const TJ2kSampleFormat& component : encoding.Components)
        bytes += double(encoding.Width) * encoding.Height * component.Precision / 8 /
                 (component.StepX * component.StepY);
    return ratio > 0 ? bytes / (bytes / ratio + headers) : 0;
}

static TJ2kEncoding ChooseEncoding(const TPXBitmap& bitmap, bool hasAlpha, const TIOParams& params,
                                   TJ2kContainer container) {
    TJ2kEncoding encoding{.Container = container, .Width = bitmap.Width(), .Height = bitmap.Height()};
    const int precision = bitmap.BitCount() / bitmap.ChannelCount();
    encoding.Components.assign(bitmap.ChannelCount(), {.Precision = precision});
    encoding.Colors = bitmap.ChannelCount() == 1 ? TJ2kEncoding::Grey : TJ2kEncoding::RGB;
    // Only colour differences can be subsampled, so subsampling implies YCbCr. In a bare code stream, readers
    // recognise them only as its second and its last component, thus not beside alpha.
    const bool maySubsample = container == jkFile || !hasAlpha;
    const int stepX = maySubsample && params.J2000_SubSamplingH == 2 ? 2 : 1;
    const int stepY = maySubsample && params.J2000_SubSamplingV == 2 ? 2 : 1;
    if (bitmap.PixelFormat() == px24RGB && (params.J2000_ColorSpace == ioJ2000_YCbCr || stepX * stepY > 1)) {
        encoding.Colors = TJ2kEncoding::YCbCr;
        encoding.Components[1] = encoding.Components[2] = {.StepX = stepX, .StepY = stepY};
    }
    // Alpha beside pixels of one bit still gets 8 bits.
    if (hasAlpha)
        encoding.Components.push_back({.Precision = std::max(precision, 8)});
    // Has to follow the components, whose number goes into the memory of a tile. The thread count
    // below needs the tiles in turn.
    ChooseTiles(encoding);

    // Black and white pictures are always lossless, as a loss would change whole pixels, such as thin lines
    // of a scan.
    encoding.IsLossy = (params.J2000_Rate < 1 || params.J2000_Quality < 100) && !bitmap.IsBlackAndWhite();
    if (encoding.IsLossy) {
        // A rate of 0.9 gives a ratio of 10, and a rate of 0 gives 100. At a rate of 1 the ratio
        // is 0, and the loss comes from the quality alone.
        encoding.Ratio = RatioWithHeaders(std::clamp(100 - params.J2000_Rate * 100, 0.0, 100.0), encoding);
        encoding.SignalToNoise = params.J2000_Quality < 100 ? std::max(params.J2000_Quality, 1.0) : 0;
    }
    encoding.ResolutionsFirst = params.J2000_ScalableBy == ioJ2000_Resolution;
    encoding.Threads = GetImageProcThreadCount(encoding.TileWidth, encoding.TileHeight);
    return encoding;
}

// Returns the mean of the pixels that share the sample.
static uint16_t YCbCrSample(const TPXBitmap& bitmap, int component, const TJ2kSampleFormat& format,
                            int column, int row) {
    static constexpr float Weights[3][4] = {{0.299f, 0.587f, 0.114f, 0},
                                            {-0.168736f, -0.331264f, 0.5f, 128},
                                            {0.5f, -0.418688f, -0.081312f, 128}};
    const auto& [red, green, blue, offset] = Weights[component];
    float sum = 0;
    for (int y = row * format.StepY; y < (row + 1) * format.StepY; ++y)
        for (int x = column * format.StepX; x < (column + 1) * format.StepX; ++x) {
            // Repeats the last column and row where a shared sample reaches over the edge: with 5
            // columns, the last sample covers columns 4 and 5, counted from 0, and takes column 4
            // twice.
            const TRGB pixel =
                bitmap.Row<TRGB>(std::min(y, bitmap.Height() - 1))[std::min(x, bitmap.Width() - 1)];
            sum += red * pixel.r + green * pixel.g + blue * pixel.b;
        }
    // Pure red needs the limit: its red difference is 127.5 + 128 + 0.5 = 256.
    return uint16_t(std::min(sum / float(format.StepX * format.StepY) + offset + 0.5f, 255.0f));
}

// The component after the bitmap's channels is alpha. `column` and `row` count samples of the
// component, which are fewer than the pixels when it is subsampled.
static void FetchSamples(const TPXBitmap& bitmap, const TPXBitmap* alpha, const TJ2kEncoding& encoding,
                         int component, int column, int row, std::span<uint16_t> samples) {
    const TJ2kSampleFormat& format = encoding.Components[component];
    const int channels = bitmap.ChannelCount();
    const auto each = [&](const auto& sampleAt) {
        for (int i = 0; i < int(samples.size()); ++i)
            samples[i] = uint16_t(sampleAt(column + i));
    };
    // Bytes are stored blue first but 16-bit words red first, so red is byte 2 of a pixel in
    // px24RGB and word 0 in px48RGB.
    const uint8_t* bytes = (component == channels ? *alpha : bitmap).Scanline(row);
    // 257 spreads 8 bits over the whole range of 16: 255 becomes 65535.
    if (component == channels)
        each([&](int x) { return bytes[x] * (format.Precision == 16 ? 257 : 1); });
    else if (encoding.Colors == TJ2kEncoding::YCbCr)
        each([&](int x) { return YCbCrSample(bitmap, component, format, x, row); });
    else if (format.Precision == 1)
        each([&](int x) { return bitmap.Pixels_px1g(x, row); });
    else if (format.Precision == 8)
        each([&](int x) { return bytes[x * channels + channels - 1 - component]; });
    else
        each([&, words = bitmap.Row<uint16_t>(row)](int x) { return words[x * channels + component]; });
}

void J2kWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                    TJ2kContainer container, TJ2kAlpha alphaUse) {
    RunCodec(progress, [&] {
        if (PXGlobalSettings().ActiveJPEG2000Engine(false) == pxenNone)
            throw EImageDataError("JPEG 2000", "its engine is switched off");
        // A bare code stream can't tell that its colours are YCbCr.
        if (container == jkCodestream && params.J2000_ColorSpace == ioJ2000_YCbCr)
            params.J2000_ColorSpace = ioJ2000_RGB;
        // The conversion works on a copy, so the caller's bitmap keeps its format.
        std::optional<TPXBitmap> converted;
        if (const TPXPixelFormat format = WrittenFormat(bitmap.PixelFormat(), params);
            format != bitmap.PixelFormat())
            converted.emplace(bitmap).SetPixelFormat(format);
        const TPXBitmap& picture = converted ? *converted : bitmap;
        const TPXBitmap* alpha = alphaUse == jaWithAlpha ? picture.AlphaChannelOpt() : nullptr;
        if (alpha && alpha->Full())
            alpha = nullptr; // some readers refuse alpha beside pixels of one bit

        const TJ2kEncoding encoding = ChooseEncoding(picture, alpha, params, container);
        TRowProgress pixels(progress,
                            int64_t(encoding.Width) * encoding.Height * int64_t(encoding.Components.size()));
        TMemoryStream file;
        Engine<IJpeg2000Engine>().Encode(
            container == jkFile ? file : stream, encoding,
            [&](int component, int column, int row, std::span<uint16_t> samples) {
                FetchSamples(picture, alpha, encoding, component, column, row, samples);
                // A subsampled sample counts for the pixels that it covers, so each component has
                // the same weight in the total.
                const TJ2kSampleFormat& format = encoding.Components[component];
                return pixels.Advance(int64_t(samples.size()) * format.StepX * format.StepY);
            });
        // Indexed by the encoding's colours, so the order has to be theirs.
        constexpr const char* Colors[] = {"GRAY", "RGB ", "YCbr"};
        if (container == jkFile)
            stream.WriteBytes(AddJ2kMetadata(file.Bytes(), params, Colors[encoding.Colors]));
    });
}

}
