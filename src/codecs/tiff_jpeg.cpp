// JPEG data inside TIFF files: one datastream for each strip or tile, and the older way, in which the file
// only points to the pieces of one.
#include <algorithm>

#include <QtEndian>

#include "bitmap/icc.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/guard.h"
#include "codecs/jpeg.h"
#include "codecs/tiffcontext.h"
#include "params/ioparams.h"
#include "platform/text.h"

namespace pixolan {

// A block's own progress is no progress of the page.
static TProgressRec SilentProgress(const TProgressRec& progress) {
    TProgressRec silent;
    // Handing on Aborting lets a cancelled page also stop the decoding of a block; the other
    // fields keep their defaults.
    silent.Aborting = progress.Aborting;
    return silent;
}

// Decodes one strip or tile into a bitmap of its own, then copies the part that belongs to the
// page. Throws EImageDataError if nothing was decoded. The decompressor lives in the page, so that
// consecutive blocks can share it.
void ReadTIFFJPEGBlock(TTIFFReaderContext& page, TPXBitmap& bitmap, const TTIFFBlock& block,
                       const QByteArray& data, TProgressRec& progress) {
    const bool hasTables = !page.JPEGTables.isEmpty();
    TMemoryStream input(data), tables(page.JPEGTables);
    TJpegReadOptions options;
    options.TableStream = hasTables ? &tables : nullptr;
    // True until a block reaches the bottom of the page: with a height of 100, a block of 16 rows
    // at row 80 keeps the decompressor, one of 4 rows at row 96 doesn't.
    options.KeepDecompressor = block.Row + block.Rows < bitmap.Height();
    options.NativePixelFormat = page.Params->NativePixelFormat;
    options.InvertAdobeCMYK = !hasTables || page.PhotometricInterpretation == tpCMYK;
    options.RawYCbCr = hasTables && page.PhotometricInterpretation == tpRGB;

    // What the reader finds in a block doesn't describe the page.
    TIOParams blockParams;
    blockParams.GetMetaData = false;
    blockParams.NativePixelFormat = page.Params->NativePixelFormat;
    if (page.Params->InputICCProfile_Assigned())
        blockParams.InputICCProfile().Assign(page.Params->InputICCProfile());
    TPXBitmap decoded;
    TProgressRec silent = SilentProgress(progress);
    JpegReadStreamEx(input, &decoded, blockParams, silent, options, page.JPEGDecompressor);
    if (decoded.IsEmpty())
        throw EImageDataError("TIFF", "the JPEG data of a block can't be decoded");
    // The rows are copied as raw bytes below, so both bitmaps need the same pixel layout.
    if (decoded.PixelFormat() != bitmap.PixelFormat())
        decoded.SetPixelFormat(bitmap.PixelFormat());

    // Tiles at the right edge reach past the page: with a page width of 100, a tile of 64 at
    // column 64 gives only 36 pixels per row.
    const int width = std::min({decoded.Width(), block.Width, bitmap.Width() - block.Column});
    const int rows = std::min(decoded.Height(), block.Rows);
    const int pixelBytes = bitmap.BitCount() / 8;
    for (int y = 0; y < rows; ++y)
        std::copy_n(decoded.Scanline(y), int64_t(width) * pixelBytes,
                    bitmap.Scanline(block.Row + y) + int64_t(block.Column) * pixelBytes);
}

// ---- Old style ----

namespace {

constexpr uint8_t SOI = 0xD8, EOI = 0xD9, SOF0 = 0xC0, DHT = 0xC4, SOS = 0xDA, DQT = 0xDB;

void AppendSegment(QByteArray& jpeg, uint8_t marker, const QByteArray& data) {
    // The length counts its own two bytes but not the marker: 65 bytes of data give 67.
    const uint16_t length = qToBigEndian(uint16_t(data.size() + 2));
    jpeg += char(0xFF);
    jpeg += char(marker);
    jpeg.append(reinterpret_cast<const char*>(&length), 2);
    jpeg += data;
}

// Offsets count from StreamBase, not from the start of the stream. Data that runs past the end is
// cut short, and an offset outside the stream gives an empty array, so callers must expect fewer
// bytes than they asked for. Moves the stream's position.
QByteArray ReadAt(const TTIFFReaderContext& page, int64_t offset, int64_t count) {
    TStream& stream = *page.MainIFD.Stream;
    const int64_t left = stream.Size() - page.MainIFD.StreamBase - offset;
    if (offset < 0 || left <= 0 || count <= 0)
        return {};
    stream.SetPosition(page.MainIFD.StreamBase + offset);
    return stream.ReadBytes(std::min(count, left));
}

// Puts a datastream together from the tables that the tags point to.
QByteArray BuildTIFFJPEGStream(const TTIFFReaderContext& page) {
    // Each component needs one table of each kind, so the shortest list decides how many can be
    // described.
    const size_t components = std::min<size_t>({size_t(page.SamplesPerPixel), page.JPEGQTables.size(),
                                                page.JPEGDCTables.size(), page.JPEGACTables.size(), 4});
    if (components == 0)
        return {};
    QByteArray jpeg;
    jpeg += char(0xFF);
    jpeg += char(SOI);
    // The byte before the 64 values holds the table number; its upper half stays 0, which means
    // 8-bit values.
    for (size_t i = 0; i < components; ++i)
        AppendSegment(jpeg, DQT, char(i) + ReadAt(page, page.JPEGQTables[i], 64));

    const bool isSubsampled = page.PhotometricInterpretation == tpYCbCr && components == 3;
    QByteArray frame;
    // Sample precision, then height and width with the high byte first: a height of 600 is written
    // as 2 and 88.
    for (int value :
         {8, page.ImageHeight >> 8, page.ImageHeight, page.ImageWidth >> 8, page.ImageWidth, int(components)})
        frame += char(value);
    for (size_t i = 0; i < components; ++i) {
        // Horizontal sampling goes into the upper half of the byte, vertical into the lower: 2 and
        // 2 give 0x22. Only the brightness has more samples; the colour differences stay at 0x11.
        const int sampling =
            isSubsampled && i == 0 ? page.YCbCrSubSampling[0] << 4 | page.YCbCrSubSampling[1] : 0x11;
        frame += char(i + 1);
        frame += char(sampling);
        frame += char(i);
    }
    AppendSegment(jpeg, SOF0, frame);

    for (bool isAC : {false, true})
        for (size_t i = 0; i < components; ++i) {
            const int64_t offset = isAC ? page.JPEGACTables[i] : page.JPEGDCTables[i];
            const QByteArray counts = ReadAt(page, offset, 16);
            int symbols = 0;
            // The 16 counts tell how many codes there are of each length, so their sum is the
            // number of symbol bytes that follow. Without the cast, a count above 127 could be
            // added as a negative number.
            for (char count : counts)
                symbols += uint8_t(count);
            AppendSegment(jpeg, DHT, char(isAC << 4 | int(i)) + counts + ReadAt(page, offset + 16, symbols));
        }

    QByteArray scan(1, char(components));
    for (size_t i = 0; i < components; ++i) {
        scan += char(i + 1);
        // Each component uses the DC and AC tables with its own index, as numbered above: the
        // second one gets 0x11.
        scan += char(i << 4 | i);
    }
    // The length is given because the literal starts with a zero byte. The values select
    // coefficients 0 to 63 in a single pass, as a baseline scan requires.
    scan += QByteArray("\0\x3F\0", 3);
    AppendSegment(jpeg, SOS, scan);
    return jpeg;
}

bool StartsDatastream(const QByteArray& data) {
    return data.size() > 2 && uint8_t(data[0]) == 0xFF && uint8_t(data[1]) == SOI;
}

// All strips as one datastream. They follow each other with restart markers between them.
QByteArray JoinedStrips(const TTIFFReaderContext& page) {
    const std::vector<int64_t>& offsets = page.StripOffsets.empty() ? page.TileOffsets : page.StripOffsets;
    const std::vector<int64_t>& counts =
        page.StripOffsets.empty() ? page.TileByteCounts : page.StripByteCounts;
    // Serves as the count of a strip that has none, which ReadAt then cuts at the end of the
    // stream, and stops the loop when many entries point to the same data.
    const int64_t most = page.MainIFD.Stream->Size();
    QByteArray joined;
    for (size_t i = 0; i < offsets.size() && joined.size() < most; ++i) {
        QByteArray strip = ReadAt(page, offsets[i], i < counts.size() ? counts[i] : most);
        if (i > 0 && i < 1 + offsets.size() && joined.size() >= 2) {
            joined += char(0xFF);
            // The marker numbers run from 0 to 7 and start again: strip 1 follows 0xD0, strip 8
            // follows 0xD7 and strip 9 follows 0xD0.
            joined += char(0xD0 + (i - 1) % 8);
        }
        joined += strip;
    }
    return joined;
}

}

void ReadTIFFOldJPEG(TTIFFReaderContext& page, TPXBitmap& bitmap, TProgressRec& progress) {
    QByteArray strips = JoinedStrips(page), jpeg;
    const QByteArray interchange =
        page.JPEGInterchangeFormat > 0
            ? ReadAt(page, page.JPEGInterchangeFormat,
                     page.JPEGInterchangeFormatLength > 0 ? page.JPEGInterchangeFormatLength
                                                          : page.MainIFD.Stream->Size())
            : QByteArray();
    // Complete data in the strips comes first, then the datastream that the interchange tag points
    // to. Only if neither begins with a start marker are headers built from the table tags and put
    // before the bare strips.
    if (StartsDatastream(strips))
        jpeg = strips;
    else if (StartsDatastream(interchange))
        jpeg = interchange;
    else
        jpeg = BuildTIFFJPEGStream(page) + strips;
    jpeg += char(0xFF);
    jpeg += char(EOI);

    TMemoryStream input(jpeg);
    TIOParams jpegParams;
    jpegParams.GetMetaData = false;
    JpegReadStream(input, &bitmap, jpegParams, progress);
}

}
