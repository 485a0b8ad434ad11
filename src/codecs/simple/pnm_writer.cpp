/*
 * Writes a bitmap as a binary portable bitmap, graymap or pixmap. ChooseLayout picks one of five
 * layouts from the pixel format and the params, and CopyFor converts the bitmap if that layout
 * can't take it directly. PxmWriteStream then writes the header with its comments and lets FillRow
 * produce each row. FillRow handles just the combinations of format and layout that the other two
 * functions let through, so the three must be changed together.
 */
#include <QRegularExpression>

#include "bitmap/pxxBitmaps.h"
#include "codecs/color_conversion.h"
#include "codecs/guard.h"
#include "codecs/row_progress.h"
#include "codecs/simple/pnm.h"
#include "foundation/storage/bits.h"
#include "params/io_params.h"
#include "platform/text/text.h"
#include "processing/convert/color_reduction.h"
#include "processing/rows/row_conversion.h"
#include "processing/tone/tone.h"

namespace pixolan {

namespace {

// The functions below recognise a layout by its address, so pass references to the constants and
// don't copy them. The blanks in the texts separate the header's words, as in "P5 640 480 255".
struct TPnmLayout {
    const char* Magic;
    const char* Maximum;
    int BitCount;
};

constexpr TPnmLayout Bitmap{"P4 ", "", 1}, Graymap{"P5 ", " 255", 8}, WideGraymap{"P5 ", " 65535", 16},
    Pixmap{"P6 ", " 255", 24}, WidePixmap{"P6 ", " 65535", 48};

}

static const TPnmLayout& ChooseLayout(TPXPixelFormat format, const TIOParams& params) {
    auto asks = [&](int bits, int samples) {
        return params.BitsPerSample == bits && params.SamplesPerPixel == samples;
    };
    // The order decides: a px1g bitmap stays a bitmap whatever the params ask for, and 8 bits with
    // one sample give a graymap even from a colour picture.
    if (asks(1, 1) || format == px1g)
        return Bitmap;
    if (asks(8, 1))
        return Graymap;
    if (format == px16g)
        return WideGraymap;
    return asks(16, 3) || format == px48RGB ? WidePixmap : Pixmap;
}

// Each line becomes a comment of its own, as text after a line end would be read as the size of the picture.
static QByteArray CommentBlock(const QStringList& comments) {
    QByteArray block;
    for (const QString& comment : comments)
        for (const QString& line : comment.split(QRegularExpression("\r\n|\r|\n")))
            block += "\n# " + TextToAnsi(line) + '\n';
    return block;
}

// Returns nullptr when the bitmap can be written as it is.
static std::unique_ptr<TPXBitmap> CopyFor(const TPnmLayout& layout, const TPXBitmap& bitmap) {
    const TPXPixelFormat format = bitmap.PixelFormat();
    if (&layout == &Bitmap)
        return format == px1g ? nullptr
                              : CreateBilevelCopy(bitmap, TBilevelFallback::BitmapDitherMethod).Bitmap;
    // A 24-bit bitmap suits all the remaining layouts, as FillRow can reduce it to grey or widen
    // it. The other formats fit only the layout of their own kind.
    const bool isReady = format == px24RGB || (format == px48RGB && &layout == &WidePixmap) ||
                         (format == px16g && &layout == &WideGraymap) ||
                         (format == px8g && &layout == &Graymap);
    return isReady ? nullptr : CopyTo24Bit(bitmap);
}

static void FillRow(const TPnmLayout& layout, const TPXBitmap& image, int y, TIOParams& params,
                    std::span<uint8_t> row) {
    const uint8_t* source = image.Scanline(y);
    const int width = image.Width();
    if (&layout == &Bitmap) {
        CopyPixels(source, row.data(), width, 1);
        // The file stores black as a set bit, the bitmap white.
        InvertBytes(row.data(), int64_t(row.size()));
    } else if (image.PixelFormat() == px8g) {
        // Counts by the size of the row in the file, so padding at the end of a scanline isn't
        // copied.
        std::copy_n(source, row.size(), row.begin());
    } else if (&layout == &Graymap) {
        ConvertColorRow(source, pxcmsBGR, row.data(), pxcmsGray8, width, &params);
    } else if (&layout == &Pixmap) {
        CopySwapRedBlue24(source, row.data(), width);
    } else if (image.PixelFormat() == px48RGB || image.PixelFormat() == px16g) {
        std::copy_n(source, row.size(), row.begin());
        // The file wants the high byte of each sample first. The count is in words, not bytes.
        SwapWordBuffer(row.data(), std::ssize(row) / 2);
    } else {
        // Only 24-bit pixels for a wide pixmap are left. Writing each byte twice multiplies by
        // 257, so 128 becomes 32896 and 255 becomes exactly 65535.
        auto next = row.begin();
        for (const TRGB& pixel : std::span(image.Row<TRGB>(y), size_t(width)))
            for (uint8_t sample : {pixel.r, pixel.g, pixel.b})
                next = std::fill_n(next, 2, sample);
    }
}

void PxmWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress) {
    RunCodec(progress, [&] {
        CheckWrittenSize("PXM", bitmap);
        const TPnmLayout& layout = ChooseLayout(bitmap.PixelFormat(), params);
        // Owns the converted picture and must live as long as the reference below.
        const std::unique_ptr<TPXBitmap> copy = CopyFor(layout, bitmap);
        const TPXBitmap& image = copy ? *copy : bitmap;

        stream.WriteBytes(layout.Magic + CommentBlock(params.PXM_Comments) +
                          QByteArray::number(image.Width()) + ' ' + QByteArray::number(image.Height()) +
                          layout.Maximum + '\n');
        std::vector<uint8_t> row(size_t(CalcRowLength(image.Width(), layout.BitCount, 8)));
        TRowProgress rows(progress, image.Height());
        for (int y = 0; y < image.Height(); ++y) {
            FillRow(layout, image, y, params, row);
            stream.WriteBuffer(row.data(), int64_t(row.size()));
            if (!rows.Advance())
                return;
        }
    });
}

}
