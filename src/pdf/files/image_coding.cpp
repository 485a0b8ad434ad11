/*
 * Turns a bitmap into the data, filter name and alpha samples of a PDF image. `CodePdfImage` first
 * calls itself with converted copies until the picture is in sRGB and has one bit or 24 bits per
 * pixel. It then takes the alpha samples, spreads colours into transparent pixels and picks a
 * compression that suits the pixel format. `ForEachRow` feeds the samples to the encoders, except
 * for JPEG, whose encoder gets a bitmap. The fax and LZW encoders report trouble through a shared
 * flag, which is checked after they have finished.
 */
#include "pdf/files/image_coding.h"

#include "bitmap/color_profile/color_matching.h"
#include "bitmap/metadata/meta_lists.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/row_progress.h"
#include "codecs/tiff/ccitt.h"
#include "codecs/tiff/tiff_lzw.h"
#include "foundation/storage/zlib_streams.h"
#include "foundation/text/encoders.h"
#include "params/io_params.h"

namespace pixolan {

namespace {

// Rounds up to whole bytes: 10 pixels take (10 + 7) / 8 = 2 bytes at one bit, and (240 + 7) / 8 =
// 30 at 24 bits.
int64_t RowBytes(const TPXBitmap& bitmap) {
    return (int64_t(bitmap.Width()) * bitmap.BitCount() + 7) / 8;
}

// Hands over each row in the order of the file's samples.
template <typename F>
void ForEachRow(const TPXBitmap& bitmap, TProgressRec& progress, F&& take) {
    // The same buffer serves for every row, so `take` must use the samples before it returns. It
    // may change them, as the bitmap isn't affected.
    std::vector<uint8_t> samples(size_t(RowBytes(bitmap)));
    TRowProgress rows(progress, bitmap.Height());
    for (int y = 0; y < bitmap.Height() && rows.Advance(); ++y) {
        CopyPixels(bitmap.Scanline(y), samples.data(), bitmap.Width(), bitmap.BitCount());
        // The bitmap has blue first, the file red: the bytes 10 20 30 become 30 20 10.
        if (bitmap.PixelFormat() == px24RGB)
            for (size_t i = 0; i < samples.size(); i += 3)
                std::swap(samples[i], samples[i + 2]);
        take(samples);
    }
}

void CodeJpeg(const TPXBitmap& bitmap, const TIOParams& params, TProgressRec& progress, TStream& coded) {
    // Writes three channels, as the page expects them, without the picture's metadata.
    TIOParams plain;
    plain.JPEG_Quality = params.JPEG_Quality;
    plain.JPEG_DCTMethod = params.JPEG_DCTMethod;
    plain.JPEG_OptimalHuffman = params.JPEG_OptimalHuffman;
    plain.JPEG_Smooth = params.JPEG_Smooth;
    plain.JPEG_CromaSubsampling = params.JPEG_CromaSubsampling;
    // Isn't taken from `params`, as another choice there could give a different number of
    // channels.
    plain.JPEG_ColorSpace = ioJPEG_YCbCr;
    TPXBitmap copy(bitmap);
    copy.RemoveAlphaChannel(); // otherwise the encoder would apply it, and the page's mask again
    JpegWriteStream(coded, copy, plain, progress);
}

// Returns false for photographs and most scans, in which neighbouring pixels are rarely identical.
bool HasPlainAreas(const TPXBitmap& bitmap) {
    // Reads rows 0, 16, 32 and so on as `TRGB`, so the bitmap must have 24 bits per pixel.
    constexpr int Step = 16; // some of the rows are enough
    int64_t alike = 0, different = 0;
    for (int y = 0; y < bitmap.Height(); y += Step) {
        const TRGB* const row = bitmap.Row<TRGB>(y);
        for (int x = 1; x < bitmap.Width(); ++x)
            ++(row[x] == row[x - 1] ? alike : different);
    }
    // A picture that is one pixel wide has no pairs, and counts as plain with 0 >= 0.
    return alike >= different;
}

// Gives up once the result has more than `most` bytes.
void Deflate(const TPXBitmap& bitmap, TProgressRec& progress, TStream& coded,
             int64_t most = std::numeric_limits<int64_t>::max()) {
    // The limit is checked before each row, so the result can exceed `most`. It then lacks rows
    // and must be thrown away; the caller recognizes this by the size.
    TDeflatingStream deflated(coded);
    ForEachRow(bitmap, progress, [&](const auto& row) {
        if (coded.Size() <= most)
            deflated.WriteBuffer(row.data(), std::ssize(row));
    });
    deflated.Finish();
}

// Viewers scale the colours without regard to the alpha channel, so the colours of transparent pixels would
// show as a fringe.
void SpreadColors(TPXBitmap& bitmap, const QByteArray& alpha) {
    // Each step carries the colours one pixel further. If only the first pixel of a single row of
    // six is visible, the second to the fifth take its colour in four steps, and the sixth keeps
    // its own.
    constexpr int reach = 4;
    const int width = bitmap.Width(), height = bitmap.Height();
    std::vector isNear(size_t(height), false); // rows that a colour can reach
    for (int y = 0; y < height; ++y) {
        const char* const row = alpha.constData() + int64_t(y) * width;
        // With a height of 12, a visible pixel in row 10 marks the rows 6 to 11. The other rows
        // are skipped in all steps.
        if (std::any_of(row, row + width, [](char value) { return value != 0; }))
            std::fill(isNear.begin() + std::max(y - reach, 0),
                      isNear.begin() + std::min(y + reach + 1, height), true);
    }
    // Any alpha value but 0 means that the pixel has a colour of its own, which is never replaced.
    std::vector<uint8_t> known(alpha.begin(), alpha.end()), before = known;
    for (int step = 0; step < reach; ++step) {
        // `before` is the state at the start of the step. If `known` were read instead, a colour
        // would run along a whole row in a single step.
        for (int y = 0; y < height; ++y)
            if (isNear[size_t(y)])
                std::copy_n(known.begin() + int64_t(y) * width, width, before.begin() + int64_t(y) * width);
        // The bounds are checked first, so the neighbour exists. A negative offset wraps around as
        // `size_t`, and the sum wraps back: at a width of 100, index 250 and `dy` -1 give 150.
        const auto take = [&](TRGB& pixel, size_t index, int x, int y, int dx, int dy) {
            if (x + dx < 0 || x + dx >= width || y + dy < 0 || y + dy >= height ||
                before[index + size_t(dy * width + dx)] == 0)
                return false;
            pixel = bitmap.Row<TRGB>(y + dy)[x + dx];
            return true;
        };
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width && isNear[size_t(y)]; ++x) {
                const size_t index = size_t(y) * size_t(width) + size_t(x);
                TRGB& pixel = bitmap.Row<TRGB>(y)[x];
                if (before[index] == 0)
                    known[index] = take(pixel, index, x, y, -1, 0) || take(pixel, index, x, y, 1, 0) ||
                                   take(pixel, index, x, y, 0, -1) || take(pixel, index, x, y, 0, 1);
            }
    }
}

// Returns nothing for an opaque picture.
QByteArray AlphaSamples(const TPXBitmap& bitmap) {
    // Has one byte per pixel and no gaps between rows, as `SpreadColors` finds a pixel at y *
    // width + x.
    const std::shared_ptr<const TPXBitmap> alpha = bitmap.FittedAlphaChannel();
    QByteArray samples;
    samples.reserve(alpha ? int64_t(alpha->Width()) * alpha->Height() : 0);
    for (int y = 0; alpha && y < alpha->Height(); ++y)
        samples.append(alpha->Row<char>(y), alpha->Width());
    return samples.count(char(255)) == samples.size() ? QByteArray() : samples;
}

}

// Keeps one-bit pictures from JPEG and colours from the fax codings. Colours with `ioPDF_RLE` or
// `ioPDF_G3FAX2D` end up uncompressed.
static TIOPDFCompression SuitableCompression(TIOPDFCompression wanted, const TPXBitmap& bitmap) {
    if (bitmap.PixelFormat() == px1g)
        return wanted == ioPDF_JPEG ? ioPDF_G4FAX : wanted;
    if (wanted == ioPDF_G4FAX)
        return ioPDF_JPEG;
    const bool servesColors = wanted == ioPDF_JPEG || wanted == ioPDF_LZW || wanted == DeflatedPdfImage;
    return servesColors ? wanted : ioPDF_UNCOMPRESSED;
}

TPdfImage CodePdfImage(const TPXBitmap& picture, const TIOParams& params, TProgressRec& progress) {
    CheckWrittenSize("PDF", picture);
    // `InSRGB` hands back the picture itself if there is nothing to convert, which ends the
    // recursion.
    if (const auto seen = InSRGB(picture); seen.get() != &picture)
        return CodePdfImage(*seen, params, progress);
    if (picture.PixelFormat() != px1g && picture.PixelFormat() != px24RGB) {
        TPXBitmap converted(picture);
        // Must come before the change of format, as 24 bits leave no room for alpha values within
        // the pixels.
        converted.SetAlphaLocation(iaAlphaChannel);
        converted.SetPixelFormat(px24RGB);
        return CodePdfImage(converted, params, progress);
    }
    TPdfImage image{{picture.Width(), picture.Height()}, picture.PixelFormat() == px1g};
    image.Alpha = AlphaSamples(picture);
    std::optional<TPXBitmap> spread;
    if (!image.Alpha.isEmpty() && !image.Bilevel)
        SpreadColors(spread.emplace(picture), image.Alpha);
    const TPXBitmap& bitmap = spread ? *spread : picture;
    TMemoryStream coded;
    std::atomic<bool> failed = false;
    const TIOPDFCompression compression = SuitableCompression(params.PDF_Compression, bitmap);
    switch (compression) {
    case ioPDF_G4FAX:
    case ioPDF_G3FAX2D: {
        const bool group4 = compression == ioPDF_G4FAX;
        TCCITTEncoder encoder(group4 ? TCCITTEncoder::Group4 : TCCITTEncoder::Group3_2D, bitmap.Width(),
                              coded, 1, failed);
        // For the encoder, set bits are black.
        ForEachRow(bitmap, progress, [&](std::vector<uint8_t>& bits) {
            // Only the row buffer is inverted: 0xF0 becomes 0x0F.
            std::transform(bits.begin(), bits.end(), bits.begin(), std::bit_not<uint8_t>());
            encoder.WriteRow(bits.data());
        });
        encoder.Finish();
        image.Filter = "/CCITTFaxDecode";
        // Must agree with what the encoder wrote, as viewers rely on it: a negative K stands for
        // Group 4, a positive one for mixed Group 3.
        image.Parameters =
            QStringLiteral("<< %1 /Columns %2 /Rows %3 >>")
                .arg(QLatin1String(group4 ? "/K -1" : "/K 4 /EndOfLine true /EndOfBlock false"))
                .arg(bitmap.Width())
                .arg(bitmap.Height())
                .toLatin1();
        break;
    }
    case ioPDF_JPEG:
        CodeJpeg(bitmap, params, progress, coded);
        image.Filter = "/DCTDecode";
        // The default is a fax coding, which isn't meant for colours. With it, a picture keeps its exact
        // colours if that takes at most three times the space of JPEG, as with drawings. Photographs take far
        // more, so that trying it would only cost time.
        if (params.PDF_Compression == ioPDF_G4FAX && HasPlainAreas(bitmap)) {
            // After a JPEG of 40,000 bytes, up to 120,000 are accepted. An explicit choice of JPEG
            // doesn't get here, as the condition looks at the wanted compression, not at the
            // chosen one.
            const int64_t most = 3 * coded.Size();
            TMemoryStream lossless;
            Deflate(bitmap, progress, lossless, most);
            if (lossless.Size() <= most) {
                coded.Clear();
                coded.WriteBytes(lossless.Bytes());
                image.Filter = "/FlateDecode";
            }
        }
        break;
    case ioPDF_LZW: {
        TTIFFLZWEncoder encoder(coded, failed);
        ForEachRow(bitmap, progress, [&](const auto& row) { encoder.Write(row.data(), std::ssize(row)); });
        encoder.Finish();
        image.Filter = "/LZWDecode";
        break;
    }
    // Also prepares `ioPDF_RLE`, whose plain samples are packed after the switch.
    default:
        if (compression == DeflatedPdfImage) {
            Deflate(bitmap, progress, coded);
            image.Filter = "/FlateDecode";
            break;
        }
        coded.SetSize(RowBytes(bitmap) * bitmap.Height());
        ForEachRow(bitmap, progress,
                   [&](const auto& row) { coded.WriteBuffer(row.data(), std::ssize(row)); });
    }
    // Must precede the use of `coded`, which may be incomplete after a failure.
    if (failed)
        throw std::bad_alloc();
    image.Data = coded.Bytes();
    if (compression == ioPDF_RLE) {
        image.Data = PackBitsEncode({std::as_const(coded).Memory(), size_t(coded.Size())});
        image.Filter = "/RunLengthDecode";
    }
    return image;
}

}
