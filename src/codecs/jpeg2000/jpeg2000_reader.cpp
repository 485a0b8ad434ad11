/*
 * Decodes a JPEG 2000 picture into a bitmap, in slices when the whole would take more memory than
 * the settings allow. The header is turned into parameters first, which fixes how often the
 * picture is halved and thus its size. For each slice, the engine reads the stream from the start
 * again, and its planes are scaled, converted to RGB and stored in parallel bands of rows. When
 * values are kept, scaling, colour conversion and alpha are left out.
 */
#include <cmath>

#include "bitmap/pxxBitmaps.h"
#include "codecs/color_conversion.h"
#include "codecs/guard.h"
#include "codecs/jpeg2000/jpeg2000.h"
#include "codecs/jpeg2000/jpeg2000_header.h"
#include "codecs/row_progress.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/thread_pool.h"
#include "params/io_params.h"

namespace pixolan {

namespace {

// Takes the smaller of the two ratios and rounds its logarithm down, so the halved picture still
// fills the box in both directions. For 6000 x 4000 pixels and a box of 1000 x 1000, the ratios
// are 6 and 4, which gives 2 halvings and 1500 x 1000 pixels.
int AutomaticReduction(const TJ2kHeader& header, const TIOParams& params) {
    if (params.LoadToWidth < 1 || params.LoadToHeight < 1)
        return 0;
    // For a portrait, the box is turned upright as well.
    const bool turn = header.Width < header.Height && params.LoadToHeight < params.LoadToWidth;
    const double ratio = std::min(double(turn ? header.Height : header.Width) / params.LoadToWidth,
                                  double(turn ? header.Width : header.Height) / params.LoadToHeight);
    return std::clamp(int(std::log2(ratio)), 0, 5);
}

// Returns how often the picture is halved.
int HeaderToParams(const TJ2kHeader& header, TIOParams& params) {
    params.SetImageCount(1);
    params.BitsPerSample = header.Components[0].Precision;
    params.SamplesPerPixel = int(header.Components.size()) - header.HasAlpha;
    params.SetFileDpi(0, 0);
    params.FreeColorMap();
    params.OriginalWidth = int(header.Width);
    params.OriginalHeight = int(header.Height);
    params.J2000_ColorSpace = header.Colors == TJ2kHeader::Grey    ? ioJ2000_GRAYLEV
                              : header.Colors == TJ2kHeader::YCbCr ? ioJ2000_YCbCr
                                                                   : ioJ2000_RGB;
    int reduction = params.J2000_Reduce == -1 ? AutomaticReduction(header, params) : params.J2000_Reduce;
    reduction = std::clamp(reduction, 0, header.Levels);
    // Keeps the shorter side from vanishing: 3 rows can be halved once, as 3 >> 2 is 0.
    while (std::min(header.Width, header.Height) >> reduction == 0)
        --reduction;
    params.Width = params.OriginalWidth >> reduction;
    params.Height = params.OriginalHeight >> reduction;
    return reduction;
}

class TJ2kReader {
public:
    // The order of the member declarations matters here: the start is noted before the header
    // moves the stream, and the size is taken from `params` after HeaderToParams has set it.
    TJ2kReader(TStream& stream, TIOParams& params, bool keepsValues)
        : fStream(stream), fStart(stream.Position()), fHeader(ReadJ2kHeader(stream)),
          fReduction(HeaderToParams(fHeader, params)), fWidth(params.Width), fHeight(params.Height),
          fKeepsValues(keepsValues) {}

    TPXPixelFormat PixelFormat() const {
        const int precision = fHeader.Components[0].Precision;
        if (fHeader.Colors != TJ2kHeader::Grey)
            return precision <= 8 ? px24RGB : px48RGB;
        return precision == 1 && !fKeepsValues ? px1g : precision <= 8 ? px8g : px16g;
    }

    void Read(TPXBitmap& bitmap, TProgressRec& progress) {
        const int64_t dataSize = fStream.Size() - fStart;
        if (fKeepsValues && fHeader.Components[0].Precision > 16)
            throw EImageDataError("JPEG 2000", "measured values of more than 16 bits are not supported");
        // The engine decodes all components, and needs as much memory for single bits as for bytes.
        const int64_t components = int64_t(fHeader.Components.size());
        CheckImageSize("JPEG 2000", fHeader.Width, fHeader.Height * ((components + 2) / 3), px24RGB,
                       {dataSize, 0, ExpansionUnlimited});
        IJpeg2000Engine& engine = Engine<IJpeg2000Engine>();
        // Shows a file that is cut off as far as its data goes.
        if (const QByteArray completed = CompleteCutJ2kFile(fStream, fStart, fHeader); !completed.isEmpty())
            fCompleted.emplace(completed);

        TRowProgress rows(progress, fHeight);
        const int sliceHeight = SliceHeight();
        bool isWanted = true;
        for (int first = 0; first < fHeight && isWanted; first += sliceHeight) {
            const int end = std::min(first + sliceHeight, fHeight);
            const auto store = [&](std::span<const TJ2kPlane> planes) {
                // Allocates when the first planes arrive, so a file that the engine refuses
                // earlier leaves the bitmap as it was. With several slices, later rows stay
                // unwritten if decoding stops, so pxNoFill is passed only for a single one.
                if (first == 0)
                    AllocateImage(bitmap, "JPEG 2000", fWidth, fHeight, PixelFormat(),
                                  {dataSize, 0, ExpansionUnlimited}, end < fHeight ? 0 : pxNoFill);
                isWanted = StoreSlice(planes, first, end, bitmap, rows);
            };
            engine.Decode(StreamAtStart(), SliceDecoding(first, end), store, [&] { return rows.GoesOn(); });
        }
        if (HasAlpha())
            bitmap.AlphaChannel()->SyncFull();
        // Comes last, so that the rows which could be decoded are already in the bitmap.
        if (fCompleted)
            throw EImageDataError("JPEG 2000", "the file ends before the picture does");
    }

private:
    bool HasAlpha() const { return fHeader.HasAlpha && !fKeepsValues; }

    // Spreads the rows evenly instead of leaving a small last slice. With 1000 rows of 10000 bytes
    // and a limit of 3000000, 300 rows fit, which takes 4 slices, so each gets 250. A limit
    // smaller than a row still gives slices of one row, and a limit below 1 means none.
    int SliceHeight() const {
        const int64_t most = PXGlobalSettings().JPEG2000SliceMemoryThreshold();
        const int64_t rowBytes = int64_t(fWidth) * int64_t(fHeader.Components.size()) * 4;
        if (most < 1 || rowBytes * fHeight <= most)
            return fHeight;
        const int64_t slices = (fHeight - 1) / std::max<int64_t>(most / rowBytes, 1) + 1;
        return int((fHeight - 1) / slices + 1);
    }

    TStream& StreamAtStart() {
        TStream& stream = fCompleted ? *fCompleted : fStream;
        stream.SetPosition(fCompleted ? 0 : fStart);
        return stream;
    }

    // Translates rows of the halved picture into places on the file's grid, which has the full
    // resolution. Top and Bottom stay 0 when one slice covers the picture.
    TJ2kDecoding SliceDecoding(int first, int end) const {
        // All threads work on the same tile, and wait for each other at its end.
        const int threads = GetImageProcThreadCount(fHeader.TileWidth, fHeader.TileHeight);
        TJ2kDecoding decoding{fHeader.Container, fReduction, 0, 0, threads};
        if (end - first < fHeight) {
            // Some more rows above are needed for components whose samples are shared by several rows.
            int margin = 0;
            // With a StepY of 2, row 251 takes its sample from row 250, so a slice that begins at
            // 251 has to be decoded from 250 on.
            for (const TJ2kSampleFormat& component : fHeader.Components)
                margin = std::max(margin, component.StepY - 1);
            const int64_t top = Reduced(fHeader.Top);
            // Shifting back can lead outside the picture, through the margin or the rounding in
            // Reduced, hence the limits. With one halving, a picture at 0 and a margin of 1, the
            // slice from 250 to 500 gets a Top of 498 and a Bottom of 1000.
            decoding.Top = std::max((top + first - margin) << fReduction, fHeader.Top);
            decoding.Bottom = std::min((top + end) << fReduction, fHeader.Top + fHeader.Height);
        }
        return decoding;
    }

    // Places are rounded up, as on the grid of JPEG 2000: 5 halved once is 3. Sizes are rounded
    // down in HeaderToParams, so a plane can be one sample wider than fWidth.
    int64_t Reduced(int64_t place) const { return (place + (int64_t(1) << fReduction) - 1) >> fReduction; }

    bool StoreSlice(std::span<const TJ2kPlane> planes, int first, int end, TPXBitmap& bitmap,
                    TRowProgress& progress) {
        const int colors = fHeader.ColorCount();
        if (int(planes.size()) < colors + HasAlpha())
            throw EImageDataError("JPEG 2000", "components are missing");
        TPXBitmap* alpha = HasAlpha() ? bitmap.AlphaChannel() : nullptr;
        const int depth = bitmap.BitCount() / bitmap.ChannelCount();
        std::atomic<bool> isWanted = true;
        // The bands run in parallel, so each has rows of its own. Band 0 alone reports the
        // progress, and the atomic flag tells the others of a cancellation.
        RunInBands(fWidth, end - first, [&](int band, int firstRow, int endRow) {
            std::array<std::vector<int32_t>, 4> rows;
            for (int y = first + firstRow; y < first + endRow && isWanted; ++y) {
                for (int i = 0; i < colors; ++i)
                    FetchRow(planes[i], y, depth, rows[i]);
                if (!fKeepsValues)
                    ConvertToRGB(rows, depth);
                StoreRow(rows, bitmap, y);
                if (alpha) {
                    // Reuses the first row, which is free once StoreRow has copied it. Alpha gets
                    // 8 bits, whatever the depth of the colours.
                    FetchRow(planes[colors], y, 8, rows[0]);
                    std::copy(rows[0].begin(), rows[0].end(), alpha->Scanline(y));
                }
                if (band == 0 && !progress.Advance())
                    isWanted = false;
            }
            // Adds the rows of the other bands, so that a slice counts with its full height: if
            // band 0 has reported 63 of 250 rows, 187 remain.
            if (band == 0 && isWanted)
                isWanted = progress.Advance(end - first - endRow);
        });
        return isWanted;
    }

    // Fills `row` with a sample for each pixel, from 0 to the largest number of `depth` bits.
    void FetchRow(const TJ2kPlane& plane, int y, int depth, std::vector<int32_t>& row) const {
        const int64_t left = Reduced(fHeader.Left), top = Reduced(fHeader.Top);
        const int32_t* samples =
            plane.Samples +
            std::clamp<int64_t>((top + y) / plane.StepY - plane.Top, 0, plane.Height - 1) * plane.Width;
        if (plane.StepX == 1 && plane.Width >= fWidth) {
            row.assign(samples, samples + fWidth);
        } else {
            row.resize(fWidth);
            for (int x = 0; x < fWidth; ++x)
                row[x] =
                    samples[std::clamp<int64_t>((left + x) / plane.StepX - plane.Left, 0, plane.Width - 1)];
        }
        if (fKeepsValues || (plane.Precision == depth && !plane.IsSigned))
            return;
        // Maps the largest value to the largest, so 4095 of 12 bits becomes 65535 of 16. Signed
        // samples are moved up first: -128 of 8 bits becomes 0. The limit applies before 0.5 is
        // added for rounding, so the result can't exceed the depth.
        const int precision = std::clamp(plane.Precision, 1, 31);
        const double offset = plane.IsSigned ? std::ldexp(1, precision - 1) : 0;
        const double largest = (1 << depth) - 1, factor = largest / (std::ldexp(1, precision) - 1);
        for (int32_t& sample : row)
            sample = int32_t(std::clamp((sample + offset) * factor, 0.0, largest) + 0.5);
    }

    // Works in place, so the three samples of a YCbCr pixel must be read before the first is
    // replaced. Neither loop runs for grey and RGB. For CMYK of 8 bits, a cyan of 51 without black
    // gives a red of 204, and full black gives 0.
    void ConvertToRGB(std::array<std::vector<int32_t>, 4>& rows, int depth) const {
        const float largest = float((1 << depth) - 1), middle = float(1 << (depth - 1));
        const auto level = [&](float value) { return int32_t(std::clamp(value, 0.0f, largest) + 0.5f); };
        for (int x = 0; fHeader.Colors == TJ2kHeader::YCbCr && x < fWidth; ++x) {
            const float luma = rows[0][x], cb = rows[1][x] - middle, cr = rows[2][x] - middle;
            rows[0][x] = level(luma + 1.402f * cr);
            rows[1][x] = level(luma - 0.34414f * cb - 0.71414f * cr);
            rows[2][x] = level(luma + 1.772f * cb);
        }
        for (int x = 0; fHeader.Colors == TJ2kHeader::CMYK && x < fWidth; ++x)
            for (int i = 0; i < 3; ++i)
                rows[i][x] = level((largest - rows[i][x]) * (largest - rows[3][x]) / largest);
    }

    void StoreRow(const std::array<std::vector<int32_t>, 4>& rows, TPXBitmap& bitmap, int y) const {
        const int32_t *red = rows[0].data(), *green = rows[1].data(), *blue = rows[2].data();
        const int width = fWidth;
        uint8_t* bytes = bitmap.Scanline(y);
        switch (bitmap.PixelFormat()) {
        case px1g:
            // The bits are added with OR, so the bytes must start as 0. The leftmost pixel is the
            // highest bit: pixel 10 is bit 5 of byte 1.
            std::fill_n(bytes, (width + 7) / 8, 0);
            for (int x = 0; x < width; ++x)
                bytes[x / 8] |= (red[x] & 1) << (7 - x % 8);
            break;
        case px8g:
            std::copy_n(red, width, bytes);
            break;
        case px16g:
            std::copy_n(red, width, bitmap.Row<uint16_t>(y));
            break;
        case px24RGB:
            for (TRGB& pixel : std::span(bitmap.Row<TRGB>(y), width))
                pixel = {.b = uint8_t(*blue++), .g = uint8_t(*green++), .r = uint8_t(*red++)};
            break;
        default:
            for (TRGB48& pixel : std::span(bitmap.Row<TRGB48>(y), width))
                pixel = {uint16_t(*red++), uint16_t(*green++), uint16_t(*blue++)};
        }
    }

    TStream& fStream;
    int64_t fStart;
    TJ2kHeader fHeader;
    int fReduction;
    int fWidth, fHeight; // after the reduction
    bool fKeepsValues;
    std::optional<TMemoryStream> fCompleted;
};

void RequireEngine() {
    if (PXGlobalSettings().ActiveJPEG2000Engine(false) == pxenNone)
        throw EImageDataError("JPEG 2000", "its engine is switched off");
}

}

void J2kReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress) {
    RunCodec(progress, [&] {
        RequireEngine();
        const int64_t start = stream.Position();
        ReadJ2kMetadata(stream, params);
        stream.SetPosition(start);
        TJ2kReader reader(stream, params, false);
        if (!bitmap)
            return;
        // Pictures of 16 bits per channel are delivered as such only on request or into another
        // kind of bitmap. Otherwise they are read into a temporary bitmap and reduced to 8 bits.
        const TPXPixelFormat format = reader.PixelFormat();
        if (params.NativePixelFormat || bitmap->Location() != pxTBitmap ||
            (format != px16g && format != px48RGB)) {
            reader.Read(*bitmap, progress);
            ApplyInputProfile(*bitmap, params);
            return;
        }
        TPXBitmap deep;
        reader.Read(deep, progress);
        deep.SetPixelFormat(format == px16g ? px8g : px24RGB);
        bitmap->AssignEx(deep, false);
    });
}

// Delivers samples without scaling or colour conversion: a one-bit picture gives bytes of 0 and 1,
// YCbCr stays YCbCr, and no profile is applied.
bool J2kReadSamples(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress) {
    return RunCodec(progress, [&] {
        RequireEngine();
        TJ2kReader(stream, params, true).Read(bitmap, progress);
    });
}

}
