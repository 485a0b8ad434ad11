#include <algorithm>

#include "bitmap/pxxBitmaps.h"
#include "codecs/gif/gif.h"
#include "codecs/gif/gif_lzw.h"
#include "codecs/guard.h"
#include "codecs/indexed_picture.h"
#include "codecs/metadata_blocks.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"
#include "platform/text/text.h"
#include "processing/convert/color_reduction.h"
#include "processing/rows/bits.h"

namespace pixolan {

namespace {

struct TIndexes {
    int Bits = 8;
    std::vector<TRGB> Palette; // 2 to the power of Bits entries
    std::vector<uint8_t> Pixels;
    int TransparentIndex = -1;
};

}

// Ends early when the caller wants to stop, as this is half of the work for a large photograph.
static void StorePixels(TPXBitmap& bitmap, int colors, TIndexes& result, TProgressRec& progress) {
    TIndexedPicture picture(bitmap, colors);
    result.Palette = picture.Palette();
    const int width = bitmap.Width();
    result.Pixels.resize(size_t(width) * size_t(bitmap.Height()));
    int percent = 0;
    for (int y = 0; y < bitmap.Height(); ++y) {
        if (!NotifyProgressIfChanged(progress, int(int64_t(y) * 30 / bitmap.Height()), percent))
            return;
        picture.GetRow(y, result.Pixels.data() + int64_t(y) * width);
    }
}

static TIndexes ToIndexes(TPXBitmap& bitmap, int bits, TProgressRec& progress) {
    TIndexes result;
    result.Bits = std::clamp(bits, 1, 8);
    // px32RGB pictures have their alpha in the pixels.
    std::unique_ptr<TPXBitmap> copy;
    if (bitmap.PixelFormat() == px32RGB) {
        copy = std::make_unique<TPXBitmap>(bitmap);
        copy->SetPixelFormat(px24RGB);
    }
    TPXBitmap& source = copy ? *copy : bitmap;
    TPXBitmap* alpha = source.AlphaChannelOpt();
    if (!alpha || alpha->SyncFull()) {
        if (result.Bits == 1 && source.PixelFormat() != px1g) {
            TBilevelCopy bilevel = CreateBilevelCopy(source, TBilevelFallback::BitmapDitherMethod);
            StorePixels(*bilevel.Bitmap, 2, result, progress);
            result.Palette.assign(bilevel.Colors.begin(), bilevel.Colors.end());
        } else {
            StorePixels(source, 1 << result.Bits, result, progress);
        }
        return result;
    }

    // Transparent pixels take the last entry. Two colours and transparency need 2 bits.
    result.Bits = std::max(result.Bits, 2);
    result.TransparentIndex = (1 << result.Bits) - 1;
    StorePixels(source, result.TransparentIndex, result, progress);
    const auto opacity = source.FittedAlphaChannel();
    uint8_t* pixel = result.Pixels.data();
    for (int y = 0; y < source.Height(); ++y)
        for (int x = 0; x < source.Width(); ++x, ++pixel)
            if (opacity->Scanline(y)[x] != 255)
                *pixel = uint8_t(result.TransparentIndex);
    return result;
}

// Returns the entry of a colour that the parameters declare transparent. Only the exact colour counts, as a
// similar one would make holes in the picture.
static int TransparentIndex(const std::vector<TRGB>& palette, const TIOParams& params) {
    const auto entry = std::find(palette.begin(), palette.end(), params.GIF_TranspColor);
    return params.GIF_FlagTranspColor && entry != palette.end() ? int(entry - palette.begin()) : -1;
}

// Adds a transparent colour, as some programs clear a frame without one to the background colour, and whether
// a frame is to be cleared may only be known when the next one comes. An entry that no pixel uses is enough.
// Nothing is added if this frame and the others have one bit, so that all stay black and white.
static void AddTransparentEntry(TIndexes& picture, int bitsOfOthers) {
    std::vector<bool> isUsed(size_t(1) << picture.Bits);
    for (const uint8_t pixel : picture.Pixels)
        isUsed[pixel] = true;
    const auto unused = std::find(isUsed.begin(), isUsed.end(), false);
    if (unused == isUsed.end() && (picture.Bits == 8 || std::max(picture.Bits, bitsOfOthers) == 1))
        return;
    picture.TransparentIndex = int(unused - isUsed.begin());
    picture.Bits += unused == isUsed.end();
    picture.Palette.resize(size_t(1) << picture.Bits);
    // Some programs ignore a palette of 256 greys in order, and with it the transparent entry.
    if (picture.Bits == 8)
        picture.Palette[size_t(picture.TransparentIndex)] = picture.Palette[picture.TransparentIndex == 0];
}

static TIndexes PrepareFrame(TPXBitmap& bitmap, TIOParams& params, int bits, TProgressRec& progress,
                             int bitsOfOthers) {
    if (bitmap.IsEmpty() || bitmap.Width() > 0xFFFF || bitmap.Height() > 0xFFFF)
        throw EImageDataError(
            "GIF", FormatTextDot("the picture has %d x %d pixels, but each side must have 1 to 65,535",
                                 bitmap.Width(), bitmap.Height()));
    params.BitsPerSample = std::min(params.BitsPerSample, 8);
    TIndexes picture = ToIndexes(bitmap, bits, progress);
    if (bitmap.HasAlphaChannel() || picture.TransparentIndex >= 0)
        params.GIF_FlagTranspColor = picture.TransparentIndex >= 0;
    else
        picture.TransparentIndex = TransparentIndex(picture.Palette, params);
    if (bitsOfOthers > 0 && picture.TransparentIndex < 0)
        AddTransparentEntry(picture, bitsOfOthers);
    picture.Palette.resize(size_t(1) << picture.Bits);
    return picture;
}

static void WriteColorTable(TStream& stream, const TIndexes& picture) {
    for (const TRGB& color : picture.Palette)
        for (uint8_t value : {color.r, color.g, color.b})
            stream.WriteValue(value);
}

// The screen has room for the frame at its place.
static void WriteScreen(TStream& stream, const TPXBitmap& bitmap, const TIndexes& picture,
                        const TIOParams& params) {
    stream.WriteBytes("GIF89a");
    stream.WriteValue(uint16_t(std::min(params.GIF_XPos + bitmap.Width(), 0xFFFF)));
    stream.WriteValue(uint16_t(std::min(params.GIF_YPos + bitmap.Height(), 0xFFFF)));
    stream.WriteValue(uint8_t(0x80 | (picture.Bits - 1) << 4 | (picture.Bits - 1)));
    stream.WriteValue(uint8_t(FindNearestPaletteColor(picture.Palette, params.GIF_Background)));
    stream.WriteValue(uint8_t(0)); // square pixels
    WriteColorTable(stream, picture);
}

static void WriteGraphicControl(TStream& stream, const TIOParams& params, int transparentIndex) {
    stream.WriteBuffer("\x21\xF9\x04", 3);
    stream.WriteValue(uint8_t(params.GIF_Action << 2 | (transparentIndex >= 0)));
    stream.WriteValue(uint16_t(params.GIF_DelayTime));
    stream.WriteValue(uint8_t(std::max(transparentIndex, 0)));
    stream.WriteValue(uint8_t(0));
}

static void WriteImage(TStream& stream, const TPXBitmap& bitmap, const TIndexes& picture,
                       const TIOParams& params, bool hasOwnTable,
                       const std::function<bool(int percent)>& goesOn = {}) {
    stream.WriteValue(uint8_t(0x2C));
    for (int value : {params.GIF_XPos, params.GIF_YPos, bitmap.Width(), bitmap.Height()})
        stream.WriteValue(uint16_t(value));
    stream.WriteValue(
        uint8_t((params.GIF_Interlaced ? 0x40 : 0) | (hasOwnTable ? 0x80 | (picture.Bits - 1) : 0)));
    if (hasOwnTable)
        WriteColorTable(stream, picture);
    EncodeGIFLZW(stream, {bitmap.Width(), bitmap.Height(), params.GIF_Interlaced}, picture.Bits,
                 picture.Pixels.data(), goesOn);
}

// A block holds at most 255 bytes, and an empty one ends the comment. Many programs stop reading at a comment
// without text.
QByteArray EncodeGIFComments(const QStringList& comments) {
    if (comments.join("").isEmpty())
        return {};
    constexpr int MostBytes = 255;
    QByteArray block("\x21\xFE");
    for (QString line : comments)
        while (!line.isEmpty()) {
            qsizetype length = std::min<qsizetype>(line.size(), MostBytes);
            while (length > 1 && (TextToAnsi(line.left(length)).size() > MostBytes ||
                                  line.at(length - 1).isHighSurrogate()))
                length--;
            const QByteArray text = TextToAnsi(line.left(length));
            block += char(text.size()) + text;
            line.remove(0, length);
        }
    return block + '\0';
}

QByteArray EncodeGIFXmp(const QByteArray& packet) {
    if (packet.isEmpty() || packet.contains('\0')) // a zero would end the packet
        return {};
    QByteArray block = "\x21\xFF\x0B" + GifXmpName.toByteArray() + packet + '\1';
    for (int length = 255; length >= 0; --length)
        block += char(length);
    return block + '\0';
}

TGifFrameBlocks EncodeGIFFrame(TPXBitmap& bitmap, TIOParams& params, int bitsOfOthers) {
    const bool hasTooManyColors = params.BitsPerSample == 1 && bitmap.PixelFormat() != px1g &&
                                  !bitmap.IsEmpty() && !ConvertTwoColorTo1Bit(bitmap).Bitmap;
    TProgressRec silent{};
    const TIndexes picture =
        PrepareFrame(bitmap, params, hasTooManyColors ? 8 : params.BitsPerSample, silent, bitsOfOthers);
    TMemoryStream control, image;
    WriteGraphicControl(control, params, picture.TransparentIndex);
    WriteImage(image, bitmap, picture, params, true);
    return {control.Bytes(), image.Bytes()};
}

static void WriteFile(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                      int bitsOfOthers) {
    RunCodec(progress, [&] {
        if (!NotifyProgress(progress, 0))
            return;
        const TIndexes picture = PrepareFrame(bitmap, params, params.BitsPerSample, progress, bitsOfOthers);
        if (!NotifyProgress(progress, 30))
            return;
        WriteScreen(stream, bitmap, picture, params);
        WriteGraphicControl(stream, params, picture.TransparentIndex);
        if (!NotifyProgress(progress, 70))
            return;
        WriteImage(stream, bitmap, picture, params, false,
                   [&](int percent) { return NotifyProgress(progress, 70 + percent * 3 / 10); });
        stream.WriteBytes(EncodeGIFComments(params.GIF_Comments) + EncodeGIFXmp(WholeXmpPacket(params)));
        stream.WriteValue(uint8_t(0x3B));
        NotifyProgress(progress, 100);
    });
}

void GifWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress) {
    WriteFile(stream, bitmap, params, progress, 0);
}

void GifWriteFirstFrame(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress) {
    WriteFile(stream, bitmap, params, progress, 1);
}

}
