/*
 * Reads and writes black and white WBMP pictures: four numbers of variable length (type, fixed
 * field, width, height), then rows of one bit per pixel, each filling whole bytes. The reader
 * stores the header's facts in the parameters before it touches the bitmap, so a caller without a
 * bitmap gets just those. The writer works on a copy, which CopyForFile brings to a size and pixel
 * format that the file can hold.
 */
#include "codecs/simple/wbmp.h"

#include "bitmap/pxxBitmaps.h"
#include "codecs/guard.h"
#include "codecs/row_progress.h"
#include "foundation/storage/bits.h"
#include "params/format_table.h"
#include "params/io_params.h"

namespace pixolan {

// Numbers come in groups of seven bits, the highest first. Every byte but the last has this bit set.
static constexpr int MoreFollows = 0x80;

static int ReadNumber(TStream& stream) {
    int number = 0;
    // Four groups make 28 bits at most, which an int holds. The bytes 0x81 0x00 give 1 << 7 | 0 =
    // 128.
    for (int i = 0, byte = MoreFollows; i < 4 && byte >= MoreFollows; ++i) {
        byte = stream.ReadValue<uint8_t>();
        number = number << 7 | byte % MoreFollows;
    }
    return number;
}

// The number must be below 16,384.
static void WriteNumber(TStream& stream, int number) {
    // 300 is written as 0x82 0x2C, since 300 = 2 * 128 + 44.
    if (number >= MoreFollows)
        stream.WriteValue(uint8_t(MoreFollows + (number >> 7)));
    stream.WriteValue(uint8_t(number % MoreFollows));
}

void WbmpReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress) {
    RunCodec(progress, [&] {
        constexpr int LongestSide = 10'000'000;
        // The declarations are evaluated from left to right, in the order of the file.
        const int type = ReadNumber(stream), fixedField = ReadNumber(stream);
        const int width = ReadNumber(stream), height = ReadNumber(stream);
        if (type != 0 || fixedField != 0 || std::min(width, height) < 1 ||
            std::max(width, height) > LongestSide)
            throw EImageDataError("WBMP", "the file doesn't begin with a valid header");
        // Set only after the header has passed the check, so a bad file leaves the parameters
        // alone.
        params.BitsPerSample = params.SamplesPerPixel = 1;
        params.Width = params.OriginalWidth = width;
        params.Height = params.OriginalHeight = height;
        params.UpdateDpi(dpiResetToDefault);
        params.SetImageCount(1);
        params.FreeColorMap();
        if (!bitmap)
            return;

        AllocateImage(*bitmap, "WBMP", width, height, px1g, {BytesLeft(stream), 1, ExpansionNone}, 0);
        const int64_t rowSize = CalcRowLength(width, 1, 8);
        TRowProgress rows(progress, height);
        for (int y = 0; y < height; ++y) {
            // The bits go straight into the bitmap without conversion; a short read means that the
            // file ended too early.
            if (stream.Read(bitmap->Scanline(y), rowSize) != rowSize)
                throw DataEndsInRow("WBMP", y, height);
            if (!rows.Advance())
                return;
        }
    });
}

// Returns a black and white copy, scaled down if it is too large for the format.
static std::unique_ptr<TPXBitmap> CopyForFile(const TPXBitmap& bitmap) {
    const int64_t longest = FormatRow(ioWBMP).LongestSide;
    auto copy = std::make_unique<TPXBitmap>(bitmap);
    if (const int longer = std::max(bitmap.Width(), bitmap.Height()); longer > longest) {
        // The 64-bit `longest` keeps the product from overflowing. A side that would shrink to
        // nothing stays 1.
        auto scaled = [=](int side) { return std::max(int(side * longest / longer), 1); };
        copy->Resample(scaled(bitmap.Width()), scaled(bitmap.Height()),
                       bitmap.PixelFormat() == px1g ? rfNone : rfFastLinear);
    }
    // Comes after the scaling, so that the filter still sees the original shades.
    copy->SetPixelFormat(px1g);
    return copy;
}

void WbmpWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams&, TProgressRec& progress) {
    RunCodec(progress, [&] {
        CheckWrittenSize("WBMP", bitmap);
        const std::unique_ptr<TPXBitmap> image = CopyForFile(bitmap);
        // The two zeros are the type and the fixed field that the reader insists on.
        for (int number : {0, 0, image->Width(), image->Height()})
            WriteNumber(stream, number);
        std::vector<uint8_t> row(size_t(CalcRowLength(image->Width(), 1, 8)));
        TRowProgress rows(progress, image->Height());
        for (int y = 0; y < image->Height(); ++y) {
            CopyPixels(image->Scanline(y), row.data(), image->Width(), 1);
            stream.WriteBuffer(row.data(), int64_t(row.size()));
            if (!rows.Advance())
                return;
        }
    });
}

}
