#include <bit>

#include <QIcon>
#include <QImage>
#include <QMimeDatabase>

#include "bitmap/mask/mask.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/bmp/bmp.h"
#include "codecs/bmp/bmp_pixels.h"
#include "codecs/bmp/icon.h"
#include "codecs/bmp/icon_directory.h"
#include "codecs/guard.h"
#include "codecs/png/png.h"
#include "foundation/storage/bits.h"
#include "params/io_params.h"
#include "platform/text/text.h"

namespace pixolan {

// ---- Recognising ----

// Returns the number of images, or -1 when the stream has no such directory.
static int CountImages(TStream& stream, TIconType type) {
    return PeekStream(stream, -1, [&] {
        TIconDirectoryHeader header;
        if (!stream.TryReadValue(header) || header.Reserved != 0 || header.Type != type || header.Count == 0)
            return -1;
        std::vector<TIconDirectoryEntry> entries(header.Count);
        ReadExactly(stream, entries.data(), int64_t(entries.size() * sizeof entries[0]), "ICO");
        int64_t end = sizeof header; // of the entry
        for (const TIconDirectoryEntry& entry : entries) {
            end += sizeof entry;
            if (entry.Reserved != 0 || entry.DataSize == 0 || entry.DataOffset < end)
                return -1;
        }
        return BytesLeft(stream) > 0 ? int(header.Count) : -1;
    });
}

bool IsICOStream(TStream& stream) {
    return CountImages(stream, itIcon) >= 0;
}

bool IsCURStream(TStream& stream) {
    return CountImages(stream, itCursor) >= 0;
}

int GetICOImageCount(TStream& stream) {
    return PeekStream(stream, 0, [&] { return int(stream.ReadValue<TIconDirectoryHeader>().Count); });
}

int GetCURImageCount(TStream& stream) {
    return CountImages(stream, itCursor);
}

// ---- Reading ----

namespace {

class TIconReader {
public:
    TIconReader(TStream& stream, TIOParams& params, TProgressRec& progress, TIconType type)
        : fStream(stream), fParams(params), fProgress(progress), fType(type) {}

    // Leaves the stream at the image.
    void FindImage();
    void ReadImage(TPXBitmap* bitmap, std::unique_ptr<TPXMask>* alphaMask);

private:
    void DescribeImages();
    void ReadPng(TPXBitmap* bitmap);
    TBmpHeader ReadHeader();
    TSize ImageSize(const TBmpHeader& header) const;
    std::vector<uint8_t> ReadTransparentBits(TSize size, int bitCount);
    void ApplyTransparentBits(const std::vector<uint8_t>& bits, int bitCount, TPXBitmap& bitmap,
                              TPXMask& alpha);

    TStream& fStream;
    TIOParams& fParams;
    TProgressRec& fProgress;
    TIconType fType;
    TIconDirectoryEntry fEntry = {};
    int fCount = 1;
};

}

static int BitCountFor(const TIconDirectoryEntry& entry, TIconType type) {
    if (type == itIcon && entry.BitCount != 0)
        return entry.BitCount;
    return entry.ColorCount != 0 ? std::bit_width(unsigned(entry.ColorCount) - 1) : 24;
}

// The stream must be at the first entry.
void TIconReader::DescribeImages() {
    fParams.SetImageCount(fCount);
    if (fType == itCursor)
        return;
    fParams.ICO_Sizes = {};
    for (int i = 0; i < std::min(fCount, TIOFileForm::MostIconImages); ++i) {
        const auto entry = fStream.ReadValue<TIconDirectoryEntry>();
        if (entry.Reserved != 0 && entry.Width != entry.Height)
            throw EImageDataError("ICO", "the directory doesn't list icons");
        fParams.ICO_Sizes[size_t(i)] = entry.Size();
        fParams.ICO_BitCount[size_t(i)] = BitCountFor(entry, fType);
    }
}

void TIconReader::FindImage() {
    if (fParams.IsResource) {
        fParams.SetImageIndex(0);
        if (fType == itCursor) {
            fParams.CUR_XHotSpot = fStream.ReadValue<uint16_t>();
            fParams.CUR_YHotSpot = fStream.ReadValue<uint16_t>();
        }
        return;
    }
    const int64_t start = fStream.Position();
    fCount = fStream.ReadValue<TIconDirectoryHeader>().Count;
    const int64_t firstEntry = fStream.Position();
    DescribeImages();

    const int index = fType == itIcon ? fParams.ICO_ImageIndex() : fParams.CUR_ImageIndex();
    if (index < 0 || index >= fCount)
        throw EImageDataError("ICO",
                              FormatTextDot("there is no image %d, the file has %d", index + 1, fCount));
    fStream.SetPosition(firstEntry + index * int64_t(sizeof fEntry));
    fEntry = fStream.ReadValue<TIconDirectoryEntry>();
    if (fType == itCursor) {
        fParams.CUR_XHotSpot = fEntry.Planes;
        fParams.CUR_YHotSpot = fEntry.BitCount;
    }
    fStream.SetPosition(start + fEntry.DataOffset);
}

void TIconReader::ReadPng(TPXBitmap* bitmap) {
    PngReadStream(fStream, bitmap, fParams, fProgress);
    fParams.SetImageCount(fCount);
    if (fType == itIcon)
        fParams.ICO_Format = pxifPNG;
}

// The directory and the image's own header often contradict each other; the header is right. Its height
// counts picture and mask together, but some writers only count the picture.
TSize TIconReader::ImageSize(const TBmpHeader& header) const {
    if (header.Width <= 0 || header.Height < 2)
        return fEntry.Size();
    CheckImageSize("ICO", header.Width, header.Height, px32RGB, BytesLeft(fStream));
    const int64_t fullSize = 40 + int64_t(header.Palette.size()) * 4 +
                             CalcRowLength(header.Width, header.BitCount) * header.Height;
    const bool countsPictureOnly = fEntry.Height == header.Height && fEntry.DataSize >= fullSize;
    return {int(header.Width), int(countsPictureOnly ? header.Height : header.Height / 2)};
}

TBmpHeader TIconReader::ReadHeader() {
    TBmpHeader header = ReadBmpHeader(fStream, BitCountFor(fEntry, fType));
    const TSize size = ImageSize(header);
    header.Width = size.Width;
    header.Height = size.Height;
    if (fType == itIcon)
        fParams.ICO_Format = pxifICO;
    if (fParams.IsResource && fType == itIcon)
        fParams.ICO_Sizes[0] = size;

    fParams.UpdateDpi(std::max(header.DpiX, 0.0), std::max(header.DpiY, 0.0));
    fParams.Width = fParams.OriginalWidth = size.Width;
    fParams.Height = fParams.OriginalHeight = size.Height;
    const bool isIndexed = header.BitCount <= 8 || fType == itCursor;
    fParams.BitsPerSample = isIndexed ? header.BitCount : 8;
    fParams.SamplesPerPixel = isIndexed ? 1 : header.BitCount == 32 ? 4 : 3;
    fParams.FreeColorMap();
    if (!header.Palette.empty())
        fParams.InitColorMap(int(header.Palette.size()), header.Palette.data());
    return header;
}

// Returns one bit per pixel, set where the picture is transparent, with the bottom row first. Empty when the
// file has none.
std::vector<uint8_t> TIconReader::ReadTransparentBits(TSize size, int bitCount) {
    const int64_t count = CalcRowLength(size.Width, 1) * size.Height;
    const QByteArray bytes = fStream.ReadBytes(count);
    if (bytes.isEmpty() || (bytes.size() < count && bitCount > 8))
        return {};
    std::vector<uint8_t> bits(bytes.begin(), bytes.end());
    bits.resize(size_t(count));
    return bits;
}

void TIconReader::ApplyTransparentBits(const std::vector<uint8_t>& bits, int bitCount, TPXBitmap& bitmap,
                                       TPXMask& alpha) {
    const TRGB background = fType == itIcon ? fParams.ICO_Background : fParams.CUR_Background;
    const bool isWhite = background == TRGB{255, 255, 255};
    const int64_t rowSize = CalcRowLength(bitmap.Width(), 1);
    for (int y = 0; y < bitmap.Height(); ++y) {
        const uint8_t* row = bits.data() + (bitmap.Height() - 1 - y) * rowSize;
        for (int x = 0; x < bitmap.Width(); ++x) {
            if (!(row[x / 8] >> (7 - x % 8) & 1))
                continue;
            alpha.GetScanline(y)[x] = 0;
            // Transparent pixels with set bits invert what is behind them.
            if (bitmap.PixelFormat() == px1g)
                bitmap.SetPixels_px1g(x, y, bitmap.Pixels_px1g(x, y) != isWhite);
            else if (bitmap.PixelFormat() == px24RGB && bitCount <= 8)
                bitmap.Row<TRGB>(y)[x] = background;
        }
    }
}

void TIconReader::ReadImage(TPXBitmap* bitmap, std::unique_ptr<TPXMask>* alphaMask) {
    if (IsPNGStream(fStream)) {
        ReadPng(bitmap);
        return;
    }
    const TBmpHeader header = ReadHeader();
    if (!bitmap)
        return;
    // The alpha takes a byte per pixel, whatever the bitmap's format.
    CheckImageSize("ICO", header.Width, header.Height, px8g,
                   {BytesLeft(fStream), header.BitCount, ExpansionRunLength});
    const bool isNative = fType == itIcon && fParams.NativePixelFormat;
    const TPXPixelFormat format = header.BitCount == 32 ? px24RGB : BmpPixelFormat(header, isNative);
    auto alpha = std::make_unique<TPXMask>();
    ReadBmpPixels({fStream, header, format, 0, alpha.get()}, *bitmap, fProgress);

    alpha->SyncRect();
    if (header.BitCount != 32 || alpha->IsEmpty()) {
        alpha->Fill(255);
        const std::vector<uint8_t> bits =
            ReadTransparentBits({bitmap->Width(), bitmap->Height()}, header.BitCount);
        if (!bits.empty())
            ApplyTransparentBits(bits, header.BitCount, *bitmap, *alpha);
    }
    if (alphaMask && !alpha->SyncFull())
        *alphaMask = std::move(alpha);
}

void IcoReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                   std::unique_ptr<TPXMask>* alphaMask) {
    const bool isBitmapFile =
        !params.IsResource && PeekStream(stream, false, [&] { return stream.ReadBytes(2) == "BM"; });
    if (isBitmapFile) {
        BmpReadStream(stream, bitmap, params, progress, alphaMask);
        return;
    }
    RunCodec(progress, [&] {
        TIconReader reader(stream, params, progress, itIcon);
        reader.FindImage();
        reader.ReadImage(bitmap, alphaMask);
    });
}

void CurReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                   std::unique_ptr<TPXMask>* alphaMask) {
    RunCodec(progress, [&] {
        TIconReader reader(stream, params, progress, itCursor);
        reader.FindImage();
        reader.ReadImage(bitmap, alphaMask);
    });
}

bool LoadShellIconToBitmap(const QString& fileName, TPXBitmap& bitmap) {
    constexpr int Size = 32;
    const QMimeType type = QMimeDatabase().mimeTypeForFile(fileName);
    const QIcon icon = QIcon::fromTheme(type.iconName(), QIcon::fromTheme(type.genericIconName()));
    const QImage image = icon.pixmap(Size).toImage();
    if (image.isNull())
        return false;
    bitmap.AssignEx(image);
    return true;
}

}
