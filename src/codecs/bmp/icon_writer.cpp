#include <cmath>
#include <cstring>
#include <map>

#include "bitmap/pxxBitmaps.h"
#include "codecs/bmp/icon.h"
#include "codecs/bmp/icon_directory.h"
#include "codecs/guard.h"
#include "codecs/indexed_picture.h"
#include "codecs/metadata_blocks.h"
#include "codecs/png/png.h"
#include "codecs/row_progress.h"
#include "foundation/definitions/pixel_formats.h"
#include "foundation/geometry/measuring.h"
#include "foundation/pxsettings.h"
#include "foundation/storage/bits.h"
#include "params/format_table.h"
#include "params/io_params.h"
#include "platform/text/text.h"
#include "processing/convert/color_reduction.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

namespace {

// The two kinds of icon differ in details of their entries.
enum class TIconContent : uint8_t { OnePictureInSizes, SeveralPictures };

// Writes an image of an icon as a bitmap: header, palette, colour rows and the mask of pixels that aren't
// opaque.
class TIconBitmapWriter {
public:
    TIconBitmapWriter(TStream& stream, TPXBitmap& image, int bitCount, TIconContent content);
    void Write(TIOParams& params);

private:
    void PreparePicture();
    void WriteHeader(const TIOParams& params);
    void FillRow(int y, uint8_t* row);
    void WriteMask();
    uint8_t AlphaAt(int x, int y) const { return fAlpha ? fAlpha->Scanline(y)[x] : 255; }

    TStream& fStream;
    TPXBitmap* fImage;
    std::shared_ptr<const TPXBitmap> fAlpha;
    int fBitCount;
    TIconContent fContent;
    std::unique_ptr<TPXBitmap> fCopy;
    std::unique_ptr<TIndexedPicture> fIndexed;
    bool fReservesBlack = false; // as entry 0
    std::vector<TRGB> fPalette;
    // The entry of pixels that aren't opaque. Their colour is combined bit by bit with what is behind the
    // icon, so any colour but black would show.
    uint8_t fBlack = 0;
};

}

TIconBitmapWriter::TIconBitmapWriter(TStream& stream, TPXBitmap& image, int bitCount, TIconContent content)
    : fStream(stream), fImage(&image), fAlpha(image.FittedAlphaChannel()), fBitCount(bitCount),
      fContent(content) {}

void TIconBitmapWriter::PreparePicture() {
    if (fBitCount == 1) {
        fPalette = {{0, 0, 0}, {255, 255, 255}};
        if (fImage->PixelFormat() != px1g) {
            TBilevelCopy copy = CreateBilevelCopy(*fImage, TBilevelFallback::BitmapDitherMethod);
            fPalette.assign(copy.Colors.begin(), copy.Colors.end());
            fCopy = std::move(copy.Bitmap);
        }
    } else if (fBitCount <= 8) {
        fReservesBlack = fContent == TIconContent::OnePictureInSizes && fImage->PixelFormat() != px8p;
        fIndexed = std::make_unique<TIndexedPicture>(*fImage, (1 << fBitCount) - fReservesBlack);
        fPalette = fIndexed->Palette();
        if (fReservesBlack)
            fPalette.insert(fPalette.begin(), TRGB{});
        fPalette.resize(size_t(1) << fBitCount);
    } else if (fImage->PixelFormat() != px24RGB) {
        fCopy = CopyTo24Bit(*fImage);
    }
    if (fCopy)
        fImage = fCopy.get();
    const auto brightness = [](TRGB color) { return color.r + color.g + color.b; };
    fBlack = uint8_t(std::ranges::min_element(fPalette, {}, brightness) - fPalette.begin());
}

void TIconBitmapWriter::WriteHeader(const TIOParams& params) {
    const int64_t width = fImage->Width(), height = fImage->Height();
    const int64_t rowBytes = height * CalcRowLength(width, fBitCount);
    int64_t imageSize = 0;
    if (fBitCount <= 8)
        imageSize = rowBytes + width * height / 8;
    else if (fBitCount == 24 && fContent == TIconContent::SeveralPictures)
        imageSize = rowBytes;

    fStream.WriteValue(uint32_t(40));
    fStream.WriteValue(int32_t(width));
    fStream.WriteValue(int32_t(height * 2)); // picture and mask
    fStream.WriteValue(uint16_t(1));
    fStream.WriteValue(uint16_t(fBitCount));
    fStream.WriteValue(uint32_t(0)); // not compressed
    fStream.WriteValue(uint32_t(imageSize));
    const double inchesPerMetre = HasDpiToWrite(params) ? 100 / 2.54 : 0;
    for (const double dpi : {params.ExactDpiX(), params.ExactDpiY()})
        fStream.WriteValue(int32_t(std::min<double>(std::nearbyint(dpi * inchesPerMetre), INT32_MAX)));
    fStream.WriteValue(uint64_t(0)); // colours used and important
    for (const TRGB& color : fPalette)
        fStream.WriteValue(TRGBA{color.b, color.g, color.r, 0});
}

void TIconBitmapWriter::FillRow(int y, uint8_t* row) {
    const int width = fImage->Width();
    if (fIndexed) {
        std::vector<uint8_t> indexes(static_cast<size_t>(width));
        fIndexed->GetRow(y, indexes.data());
        for (int x = 0; x < width; ++x)
            indexes[size_t(x)] = AlphaAt(x, y) == 255 ? uint8_t(indexes[size_t(x)] + fReservesBlack) : fBlack;
        if (fBitCount == 4)
            PackNibbles(indexes, row);
        else
            std::copy(indexes.begin(), indexes.end(), row);
    } else if (fBitCount == 32) {
        const TRGB* colors = fImage->Row<TRGB>(y);
        for (int x = 0; x < width; ++x)
            reinterpret_cast<TRGBA*>(row)[x] = {colors[x].b, colors[x].g, colors[x].r, AlphaAt(x, y)};
    } else {
        CopyPixels(fImage->Scanline(y), row, width, fBitCount);
        for (int x = 0; x < width; ++x)
            if (AlphaAt(x, y) != 255) {
                if (fBitCount == 1)
                    SetBufferBit(row, x, fBlack != 0);
                else
                    reinterpret_cast<TRGB*>(row)[x] = {};
            }
    }
}

void TIconBitmapWriter::WriteMask() {
    std::vector<uint8_t> row(size_t(CalcRowLength(fImage->Width(), 1)));
    for (int y = fImage->Height() - 1; y >= 0; --y) {
        for (int x = 0; x < fImage->Width(); ++x)
            SetBufferBit(row.data(), x, AlphaAt(x, y) != 255);
        fStream.WriteBuffer(row.data(), int64_t(row.size()));
    }
}

void TIconBitmapWriter::Write(TIOParams& params) {
    PreparePicture();
    params.FreeColorMap();
    if (fIndexed)
        params.InitColorMap(int(fPalette.size()), fPalette.data());
    WriteHeader(params);
    std::vector<uint8_t> row(size_t(CalcRowLength(fImage->Width(), fBitCount)));
    for (int y = fImage->Height() - 1; y >= 0; --y) {
        FillRow(y, row.data());
        fStream.WriteBuffer(row.data(), int64_t(row.size()));
    }
    WriteMask();
}

static TSize FitIcon(TSize size) {
    const int longest = FormatRow(ioICO).LongestSide;
    return std::max(size.Width, size.Height) <= longest ? size
                                                        : CalcProportionalFit(size, {longest, longest});
}

static void ResizeImage(TPXBitmap& image, TSize size) {
    if (image.IsSize(size.Width, size.Height))
        return;
    if (image.PixelFormat() == px8p)
        image.SetPixelFormat(px24RGB);
    image.Resample(size.Width, size.Height,
                   image.PixelFormat() == px1g ? rfNone : PXGlobalSettings().DefaultResampleFilter());
}

void FitToIcon(TPXBitmap& image) {
    ResizeImage(image, FitIcon({image.Width(), image.Height()}));
}

bool NeedsIconWithAlpha(const TPXBitmap& image, const TIOParams& params) {
    const TPXBitmap* alpha = image.AlphaChannelOpt();
    return alpha && !alpha->Full() && (params.SamplesPerPixel > 1 || HasPartialAlpha(image));
}

// ---- The directory ----

// A side of 256 or more is stored as 0; the image itself contains the right size.
static TIconDirectoryEntry DescribeImage(TSize size, int bitCount) {
    TIconDirectoryEntry entry = {};
    entry.Width = uint8_t(size.Width < 256 ? size.Width : 0);
    entry.Height = uint8_t(size.Height < 256 ? size.Height : 0);
    if (bitCount >= 24) {
        entry.Planes = 1;
        entry.BitCount = uint16_t(bitCount);
    } else {
        entry.ColorCount = uint8_t(std::min(1 << bitCount, 255));
    }
    return entry;
}

// `writeImage` writes the image with an index, and returns its entry. The position is added here, unless the
// entry has one.
static void WriteIcon(TStream& stream, size_t count, TProgressRec& progress,
                      const std::function<TIconDirectoryEntry(size_t)>& writeImage) {
    if (count < 1 || count > UINT16_MAX)
        throw EImageDataError("ICO", FormatTextDot("an icon can't have %d images", count));
    std::vector<TIconDirectoryEntry> entries(count);
    const int64_t start = stream.Position();
    auto writeDirectory = [&] {
        stream.WriteValue(TIconDirectoryHeader{0, itIcon, uint16_t(count)});
        stream.WriteBuffer(entries.data(), int64_t(count * sizeof(TIconDirectoryEntry)));
    };
    writeDirectory();
    TRowProgress images(progress, int64_t(count));
    int64_t end = stream.Position();
    for (size_t i = 0; i < count; ++i) {
        entries[i] = writeImage(i);
        if (entries[i].DataSize == 0) {
            entries[i].DataOffset = uint32_t(end - start);
            entries[i].DataSize = uint32_t(stream.Position() - end);
        }
        end = stream.Position();
        if (end - start > UINT32_MAX)
            throw EImageDataError("ICO", "offsets have no room for a file of more than 4 GB");
        if (!images.Advance())
            break;
    }
    stream.SetPosition(start);
    writeDirectory();
    stream.SetPosition(end);
}

static int BitCountOf(TPXSampleLayout layout) {
    if (layout.BitsPerSample == 8 && (layout.SamplesPerPixel == 3 || layout.SamplesPerPixel == 4))
        return 8 * layout.SamplesPerPixel;
    const bool isSmall =
        layout.SamplesPerPixel == 1 && (layout.BitsPerSample == 1 || layout.BitsPerSample == 4);
    return isSmall ? layout.BitsPerSample : 8;
}

static TIconDirectoryEntry WritePngImage(TStream& stream, TPXBitmap& image, TPXSampleLayout layout,
                                         const TProgressRec& progress) {
    TIOParams params;
    params.BitsPerSample = layout.BitsPerSample;
    params.SamplesPerPixel = layout.SamplesPerPixel;
    TProgressRec silent = InitProgressRecNoEventPtr(progress.Aborting, false);
    PngWriteStream(stream, image, params, silent);
    return DescribeImage({image.Width(), image.Height()},
                         std::clamp(layout.BitsPerSample * layout.SamplesPerPixel, 1, 32));
}

void IcoWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, std::span<const int> bitCounts,
                    std::span<const TSize> sizes, TProgressRec& progress) {
    RunCodec(progress, [&] {
        CheckWrittenSize("ICO", bitmap);
        params.FreeColorMap();
        if (bitmap.PixelFormat() == px1g)
            params.BitsPerSample = params.SamplesPerPixel = 1;
        WriteIcon(stream, sizes.size(), progress, [&](size_t i) {
            if (sizes[i].Width < 1 || sizes[i].Height < 1)
                throw EImageDataError("ICO", FormatTextDot("an icon can't have %d x %d pixels",
                                                           sizes[i].Width, sizes[i].Height));
            const TSize size = FitIcon(sizes[i]);
            TPXBitmap image(bitmap);
            ResizeImage(image, size);
            const int asked = i < bitCounts.size() ? bitCounts[i] : 0;
            const TPXSampleLayout layout = asked == 0
                                               ? TPXSampleLayout{params.BitsPerSample, params.SamplesPerPixel}
                                               : BitCountToSamples(asked == 15 ? 24 : asked, true);
            if (params.ICO_Format == pxifPNG)
                return WritePngImage(stream, image, layout, progress);
            TIconBitmapWriter(stream, image, BitCountOf(layout), TIconContent::OnePictureInSizes)
                .Write(params);
            return DescribeImage(size, BitCountOf(layout));
        });
    });
}

static TIconDirectoryEntry EntryOf(const QByteArray& file, int index) {
    constexpr size_t EntrySize = sizeof(TIconDirectoryEntry);
    TIconDirectoryEntry entry = {};
    if (const size_t at = sizeof(TIconDirectoryHeader) + size_t(index) * EntrySize;
        at + EntrySize <= size_t(file.size()))
        std::memcpy(&entry, file.constData() + at, EntrySize);
    return entry;
}

QByteArrayView StoredIconImage(const QByteArray& file, int index) {
    const TIconDirectoryEntry entry = EntryOf(file, index);
    return int64_t(entry.DataOffset) + entry.DataSize <= file.size()
               ? QByteArrayView(file).sliced(entry.DataOffset, entry.DataSize)
               : QByteArrayView();
}

void IcoWriteMultiStream(TStream& stream, const std::vector<TIconImage>& images, TProgressRec& progress) {
    const int64_t start = stream.Position();
    std::map<std::pair<const char*, qsizetype>, uint32_t> copies; // where the bytes of other files are now
    const auto copy = [&](const TIconImage& image) {
        const QByteArrayView bytes = StoredIconImage(*image.File, image.Index);
        const auto [place, isNew] =
            copies.try_emplace({bytes.data(), bytes.size()}, uint32_t(stream.Position() - start));
        if (isNew)
            stream.WriteBuffer(bytes.data(), bytes.size());
        TIconDirectoryEntry entry = EntryOf(*image.File, image.Index);
        entry.DataOffset = place->second;
        return entry;
    };
    RunCodec(progress, [&] {
        WriteIcon(stream, images.size(), progress, [&](size_t i) {
            if (images[i].File)
                return copy(images[i]);
            TPXBitmap& image = *images[i].Bitmap;
            TIOParams& params = *images[i].Params;
            CheckWrittenSize("ICO", image);
            FitToIcon(image);
            if (image.PixelFormat() == px1g) {
                params.BitsPerSample = params.SamplesPerPixel = 1;
            } else if (image.PixelFormat() != px8p && NeedsIconWithAlpha(image, params)) {
                params.BitsPerSample = 8;
                params.SamplesPerPixel = 4;
            }
            const int bitCount = BitCountOf({params.BitsPerSample, params.SamplesPerPixel});
            TIconBitmapWriter(stream, image, bitCount, TIconContent::SeveralPictures).Write(params);
            return DescribeImage({image.Width(), image.Height()}, bitCount);
        });
    });
}

}
