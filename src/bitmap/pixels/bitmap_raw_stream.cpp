// Images in the library's own raw form, with their rendering settings: for undo, layers and the clipboard.
//
// The form: "TPXBITMAPRAW", version, number and values of the palette's colours, width, height, format, Full,
// PaletteUsed, the black and white values, three channel offsets and whether they are enabled, contrast,
// alignment of the rows in bits; the rows from the top. Then 1 with the alpha channel's rows and its Full, or
// 0.
#include <algorithm>
#include <cmath>
#include <new>

#include "bitmap/pxxBitmaps.h"
#include "foundation/storage/bits.h"
#include "platform/files/streams.h"

namespace pixolan {

static constexpr char Title[] = "TPXBITMAPRAW";
// Leaves out the terminating zero, so 12 bytes are written and compared.
static constexpr int TitleSize = sizeof Title - 1;
// ReadRaw() skips one extra number in forms with a lower version.
static constexpr int32_t Version = 13610;
// Rows of the alpha channel have this alignment whatever fBitAlignment says.
static constexpr int AlphaAlignment = 32;

// An image with alpha in the fourth byte is stored with a channel.
static bool HasAlpha(const TPXBitmap& image) {
    return image.HasAlphaChannel() || image.AlphaLocation() == iaRGBA;
}

// The 72 bytes are the fixed fields: 12 for the title, 58 for the numbers and flags up to the row
// alignment without the version, which adds 4 less the 2 bytes of format and Full counted apart.
int64_t TPXBitmap::CalcRawSize() const {
    int64_t height = IsEmpty() ? 0 : Height(), width = Width();
    int64_t size = 72 + PaletteLength() * int64_t(sizeof(TRGB)) +
                   CalcRowLength(width, BitCount(), fBitAlignment) * height;
    return HasAlpha(*this) ? size + CalcRowLength(width, 8, AlphaAlignment) * height + 1 : size;
}

static void WriteRows(TStream& stream, const TPXBitmap& image, int bitAlignment) {
    // The buffer follows the alignment of the form, so the row length in the stream does not
    // depend on how the image lies in memory.
    std::vector<uint8_t> row(size_t(CalcRowLength(image.Width(), image.BitCount(), bitAlignment)));
    for (int y = 0; y < image.Height(); ++y) {
        CopyPixels(image.Scanline(y), row.data(), image.Width(), image.BitCount());
        stream.WriteBuffer(row.data(), int64_t(row.size()));
    }
}

int64_t TPXBitmap::SaveRawToStream(TStream& stream) const {
    // The form knows alpha only as a channel. A copy has its alpha moved there and is saved in
    // place of this image; its location is no longer iaRGBA, so the call does not repeat.
    if (AlphaLocation() == iaRGBA) {
        TPXBitmap withChannel(*this);
        withChannel.SetAlphaLocation(iaAlphaChannel);
        return withChannel.SaveRawToStream(stream);
    }
    int64_t start = stream.Position();
    // ReadRaw() reads the fields in this same order and with the same widths, and CalcRawSize()
    // counts them, so all three have to change together.
    stream.WriteBuffer(Title, TitleSize);
    stream.WriteValue(Version);
    stream.WriteValue(int32_t(PaletteLength()));
    stream.WriteBuffer(PaletteBuffer(), PaletteLength() * int64_t(sizeof(TRGB)));
    stream.WriteValue(int32_t(Width()));
    stream.WriteValue(int32_t(Height()));
    stream.WriteValue(uint8_t(PixelFormat()));
    stream.WriteValue(uint8_t(fFull));
    stream.WriteValue(int32_t(fPaletteUsed));
    stream.WriteValue(fBlackValue);
    stream.WriteValue(fWhiteValue);
    for (int offset : fChannelOffset)
        stream.WriteValue(int32_t(offset));
    stream.WriteValue(uint8_t(fEnableChannelOffset));
    stream.WriteValue(int32_t(fContrast));
    stream.WriteValue(int32_t(fBitAlignment));
    // Without rows the size is still written, and the channel is left without rows as well.
    const bool hasRows = !IsEmpty(); // an image can have a size before it has a format
    if (hasRows)
        WriteRows(stream, *this, fBitAlignment);
    stream.WriteValue(uint8_t(HasAlphaChannel()));
    if (auto channel = FittedAlphaChannel()) {
        if (hasRows)
            WriteRows(stream, *channel, AlphaAlignment);
        stream.WriteValue(uint8_t(channel->fFull));
    }
    return stream.Position() - start;
}

QByteArray TPXBitmap::SaveRawToBuffer() const {
    TMemoryStream stream;
    stream.SetSize(CalcRawSize());
    SaveRawToStream(stream);
    return stream.Bytes();
}

static void ReadRows(TStream& stream, TPXBitmap& image) {
    // Takes RowLen() bytes for each row, so the image must have the row length with which the rows
    // were written.
    for (int y = 0; y < image.Height(); ++y)
        stream.ReadBuffer(image.Scanline(y), image.RowLen());
}

// The sizes come from a file or from another program, so they are checked.
bool TPXBitmap::ReadRaw(TStream& stream, int64_t largestSize) {
    if (stream.ReadBytes(TitleSize) != Title)
        return false;
    auto version = stream.ReadValue<int32_t>();
    auto colors = stream.ReadValue<int32_t>();
    // The number of colours is checked before it is used as a size.
    if (version < 0 || colors < 0 || colors > 256)
        return false;
    TPXArrayOfTRGB palette;
    palette.resize(size_t(colors));
    stream.ReadBuffer(palette.data(), colors * int64_t(sizeof(TRGB)));
    auto width = stream.ReadValue<int32_t>();
    auto height = stream.ReadValue<int32_t>();
    auto format = stream.ReadValue<uint8_t>();
    auto isFull = stream.ReadValue<uint8_t>();
    // Members are overwritten from here on, although later checks can still fail. LoadRaw()
    // therefore calls this on a temporary image.
    fPaletteUsed = std::clamp(stream.ReadValue<int32_t>(), 0, 256);
    fBlackValue = stream.ReadValue<double>();
    fWhiteValue = stream.ReadValue<double>();
    for (int& offset : fChannelOffset)
        offset = std::clamp(stream.ReadValue<int32_t>(), -65535, 65535);
    if (version < Version)
        stream.ReadValue<int32_t>();
    fEnableChannelOffset = stream.ReadValue<uint8_t>() != 0;
    fContrast = std::clamp(stream.ReadValue<int32_t>(), -100, 100);
    auto bitAlignment = stream.ReadValue<int32_t>();
    // An alignment in whole bytes is required, and the black and white values may not be NaN or
    // infinite.
    if (width < 0 || height < 0 || format > px32RGB || bitAlignment < 8 || bitAlignment % 8 != 0 ||
        !std::isfinite(fBlackValue) || !std::isfinite(fWhiteValue))
        return false;

    // Must be set before the pixels are allocated, so that the rows in memory get the length they
    // have in the stream.
    fBitAlignment = bitAlignment;
    int64_t size;
    // The product may exceed 64 bits, which counts as failure. A size larger than the stream can
    // hold is refused before memory is requested: 100,000 x 100,000 pixels of 24 bits would need
    // 30 billion bytes. Size 0 is valid and allocates nothing.
    if (__builtin_mul_overflow(
            CalcRowLength(width, PixelFormatBitCount(TPXPixelFormat(format)), bitAlignment), int64_t(height),
            &size) ||
        size > largestSize || (size > 0 && !AllocatePixels(width, height, TPXPixelFormat(format))))
        return false;
    std::copy_n(palette.begin(), std::min(palette.size(), fRGBPalette.size()), fRGBPalette.begin());
    ReadRows(stream, *this);
    // The rows went straight into memory, so the flag comes from the stream.
    fFull = isFull != 0;
    if (stream.ReadValue<uint8_t>() != 0) {
        fAlphaChannel = CreateAsAlphaChannel(fWidth, fHeight);
        ReadRows(stream, *fAlphaChannel);
        fAlphaChannel->fFull = stream.ReadValue<uint8_t>() != 0;
    }
    return true;
}

bool TPXBitmap::LoadRawFromStream(TStream& stream) {
    // The pixels cannot take more than what remains of the stream, which gives the limit for
    // ReadRaw().
    return LoadRaw(stream, stream.Size() - stream.Position());
}

bool TPXBitmap::LoadRawFromBuffer(const QByteArray& buffer) {
    TMemoryStream stream(buffer);
    return LoadRaw(stream, buffer.size());
}

// Reads into a temporary image, so this one stays as it was if the data is wrong, ends early or
// needs too much memory; all three give false. The stream's position has moved by then.
bool TPXBitmap::LoadRaw(TStream& stream, int64_t largestSize) {
    TPXBitmap image;
    // Passed on before ReadRaw(), which allocates the pixels.
    image.fMinFileSize = fMinFileSize;
    try {
        if (!image.ReadRaw(stream, largestSize))
            return false;
    } catch (const EStreamError&) {
        return false;
    } catch (const std::bad_alloc&) {
        return false;
    }
    // These settings are not part of the raw form, so they are carried over from this image.
    image.fColorMap = fColorMap;
    image.fAdjustmentsMask = fAdjustmentsMask;
    image.fDefaultDitherMethod = fDefaultDitherMethod;
    // An image held in a TBitmap takes the result by assignment; otherwise the temporary image
    // hands itself over through SwitchTo().
    if (fLocation == pxTBitmap) {
        AssignEx(image, false);
    } else {
        CopyAttributes(image, {0, 0, image.Width(), image.Height()}, false);
        image.SwitchTo(*this);
    }
    // Comes last, so that taking over the loaded image does not count as a modification.
    fModified = false;
    return true;
}

}
