/*
 * Decodes JPEG data of TIFF pages in two ways. For one datastream per block, Start prepares the
 * engine and ReadRow then hands out rows until it returns 0; the engine lives on between blocks,
 * along with the tables it has read. For the old style, the pieces are first joined in memory into
 * one datastream, in the order of headers, restart interval, scan header and strips, and the
 * general JPEG reader decodes the result.
 */
#include "codecs/tiff/tiff_jpeg.h"

#include <algorithm>

#include <QtEndian>

#include "bitmap/pxxBitmaps.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/jpeg/jpeg_markers.h"
#include "foundation/pxsettings.h"
#include "params/io_params.h"
#include "platform/text/text.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

void TTIFFJPEGDecoder::Start(const QByteArray& data, int samples) {
    if (PXGlobalSettings().ActiveJPEGEngine() == pxenNone)
        throw EImageDataError("JPEG", "no engine is selected in the settings");
    if (fPage.BitsPerSample != 8)
        throw EImageDataError("TIFF",
                              FormatTextDot("JPEG data with %d bits isn't supported", fPage.BitsPerSample));
    if (fEngine) {
        // The previous block may not have been read to its last row. The tables aren't read again
        // here, so the engine must be kept, not made anew.
        fEngine->Decomp_AbortDecompress();
    } else {
        fEngine = CreateNativeJPEG();
        fEngine->Decomp_CreateDecompress();
        if (!fPage.JPEGTables.isEmpty()) {
            fInput = std::make_unique<TMemoryStream>(fPage.JPEGTables);
            fEngine->Decomp_SetupReadStream(*fInput, nullptr);
            // Tables alone are a datastream without a picture, so none is required here, unlike
            // below.
            fEngine->Decomp_ReadHeader(false);
        }
    }
    // The bytes aren't copied, which is why the caller must keep them while rows are read.
    fInput = std::make_unique<TMemoryStream>(QByteArray::fromRawData(data.constData(), data.size()));
    fInput->SetPosition(std::max<int64_t>(FindJpegStart(*fInput), 0));
    fEngine->Decomp_SetupReadStream(*fInput, nullptr);
    fEngine->Decomp_ReadHeader(true);

    // Some writers round the size up to whole units of the coding. A single strip may be higher than the
    // picture.
    constexpr int64_t LargestUnit = 32;
    // With several tiles of 256 x 256, a JPEG up to 288 pixels wide passes, and a wider one is
    // refused.
    const int64_t width = fEngine->Decomp_GetImageWidth(), height = fEngine->Decomp_GetImageHeight();
    if (fPage.BlockOffsets().size() > 1 &&
        (width > fPage.BlockWidth() + LargestUnit || height > fPage.BlockRows() + LargestUnit))
        throw EImageDataError("TIFF", FormatTextDot("a JPEG of %d x %d pixels in a block of %d x %d", width,
                                                    height, fPage.BlockWidth(), fPage.BlockRows()));
    CheckImageSize("TIFF", width, height, px24RGB, {data.size(), 8, ExpansionJPEG});
    // The colours must be chosen after the header is read, as RowColors asks for those of the
    // datastream, and before decompression starts.
    fEngine->Decomp_SetOutColorSpace(RowColors(samples));
    fEngine->Decomp_StartDecompress();
    // The row buffer is sized by `samples`, so an engine that gives more components would write
    // past its end.
    if (fEngine->Decomp_GetOutputComponents() != samples)
        throw EImageDataError("TIFF", FormatTextDot("a JPEG of %d components for pixels of %d samples",
                                                    fEngine->Decomp_GetOutputComponents(), samples));
    fRow.resize(size_t(width) * size_t(samples));
}

// Choosing the datastream's own colour space as the output makes the engine convert nothing. This
// happens, for example, to an RGB page with shared tables, whose samples must not be taken for
// YCbCr.
PXJ_COLOR_SPACE TTIFFJPEGDecoder::RowColors(int samples) const {
    const PXJ_COLOR_SPACE guessed = fEngine->Decomp_GetJpegColorSpace();
    if (samples == 1)
        return PXJCS_GRAYSCALE;
    if (samples == 4 && fPage.PhotometricInterpretation == tpCMYK)
        return PXJCS_CMYK;
    // A datastream with its own tables is a whole JPEG file, whose own information on colours is the best.
    const bool isPicture = fPage.PhotometricInterpretation == tpRGB && fPage.JPEGTables.isEmpty();
    return samples == 3 && (isPicture || fPage.PhotometricInterpretation == tpYCbCr) ? PXJCS_RGB : guessed;
}

int64_t TTIFFJPEGDecoder::ReadRow(uint8_t* row, int64_t count) {
    uint8_t* decoded = fRow.data();
    if (fEngine->Decomp_GetOutputScanline() >= fEngine->Decomp_GetOutputHeight() ||
        fEngine->Decomp_ReadScanlines(&decoded, 1) == 0)
        return 0;
    // The coded row may be wider or narrower than the block. With 272 coded pixels of 3 samples,
    // the buffer has 816 bytes: a caller that wants 768 loses the padding, and one that wants 900
    // gets 816.
    count = std::min(count, int64_t(fRow.size()));
    if (fEngine->Decomp_GetOutColorSpace() == PXJCS_RGB)
        CopySwapRedBlue24(decoded, row, int(count / 3));
    else
        std::copy_n(decoded, count, row);
    return count;
}

// ---- Old style ----

namespace {

constexpr uint8_t SOI = 0xD8, SOF0 = 0xC0, DHT = 0xC4, SOS = 0xDA, DQT = 0xDB, DRI = 0xDD;

void AppendSegment(QByteArray& jpeg, uint8_t marker, const QByteArray& data) {
    // The length is big-endian and counts its own two bytes but not the marker: a table of 64
    // bytes with its number gives 67.
    const uint16_t length = qToBigEndian(uint16_t(data.size() + 2));
    jpeg += char(0xFF);
    jpeg += char(marker);
    jpeg.append(reinterpret_cast<const char*>(&length), 2);
    jpeg += data;
}

// Offsets count from the start of the TIFF data in the stream. A piece that passes the end is cut
// short, and one that lies outside is empty, so callers may get fewer bytes than they asked for.
// The stream's position changes.
QByteArray ReadAt(const TTIFFReaderContext& page, int64_t offset, int64_t count) {
    TStream& stream = *page.MainIFD.Stream;
    const int64_t left = stream.Size() - page.MainIFD.StreamBase - offset;
    if (offset < 0 || left <= 0 || count <= 0)
        return {};
    stream.SetPosition(page.MainIFD.StreamBase + offset);
    return stream.ReadBytes(std::min(count, left));
}

size_t ComponentCount(const TTIFFReaderContext& page) {
    // The smallest of these numbers keeps each index into the three lists of tables in range.
    return std::min<size_t>({size_t(page.SamplesPerPixel), page.JPEGQTables.size(), page.JPEGDCTables.size(),
                             page.JPEGACTables.size(), 4});
}

// Returns the headers, made from the tables that the tags point to.
QByteArray HeadersFromTags(const TTIFFReaderContext& page) {
    const size_t components = ComponentCount(page);
    QByteArray jpeg;
    jpeg += char(0xFF);
    jpeg += char(SOI);
    // The byte before the table holds its number, and zero in the upper half for values of 8 bits.
    for (size_t i = 0; i < components; ++i)
        AppendSegment(jpeg, DQT, char(i) + ReadAt(page, page.JPEGQTables[i], 64));

    const bool isSubsampled = page.PhotometricInterpretation == tpYCbCr && components == 3;
    QByteArray frame;
    // The cast to char keeps the low byte, so a height of 600 is written as 2 and 88.
    for (int value :
         {8, page.ImageHeight >> 8, page.ImageHeight, page.ImageWidth >> 8, page.ImageWidth, int(components)})
        frame += char(value);
    for (size_t i = 0; i < components; ++i) {
        // The two factors share a byte: 2 and 2 give 0x22 for the first component, while the
        // others have 0x11.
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
            // The 16 bytes tell how many codes there are of each length, and their sum is the
            // number of symbols that follow. They must be added as unsigned, as char may be
            // signed.
            const QByteArray counts = ReadAt(page, offset, 16);
            int symbols = 0;
            for (char count : counts)
                symbols += uint8_t(count);
            // The upper half of the first byte is 1 for AC tables, so the second AC table has
            // 0x11.
            AppendSegment(jpeg, DHT, char(isAC << 4 | int(i)) + counts + ReadAt(page, offset + 16, symbols));
        }

    return jpeg;
}

void AppendScanHeader(QByteArray& jpeg, size_t components) {
    QByteArray scan(1, char(components));
    for (size_t i = 0; i < components; ++i) {
        // The numbers must match those in the frame header. Component i uses the DC and AC tables
        // i.
        scan += char(i + 1);
        scan += char(i << 4 | i);
    }
    // The coefficients 0 to 63 in one pass. The explicit length is needed because the text starts
    // with a zero byte.
    scan += QByteArray("\0\x3F\0", 3);
    AppendSegment(jpeg, SOS, scan);
}

// Returns the number of blocks in a strip. Strips are coded independently, so restart markers must separate
// them in a single datastream.
int BlocksOfStrip(const TTIFFReaderContext& page, const QByteArray& headers) {
    // Counted from the marker, the sampling byte of the first component is at 11: after marker,
    // length, precision, height, width, component count and component number.
    const qsizetype frame = FindJpegSegment(headers, SOF0);
    if (frame < 0 || frame + 12 > headers.size())
        return 0;
    // The first component has the most samples.
    const int sampling = uint8_t(headers[frame + 11]);
    const int width = 8 * std::max(sampling >> 4, 1), height = 8 * std::max(sampling & 15, 1);
    // Both sides are rounded up to whole units. With sampling 0x22 a unit has 16 x 16 pixels, so a
    // width of 1000 and 16 rows give 63 * 1 blocks.
    return (page.ImageWidth + width - 1) / width * ((page.RowsPerStrip + height - 1) / height);
}

bool StartsWithMarker(const QByteArray& data, uint8_t marker) {
    return data.size() > 2 && uint8_t(data[0]) == 0xFF && uint8_t(data[1]) == marker;
}

// Returns the data of all strips, with restart markers between them.
QByteArray JoinedStrips(const TTIFFReaderContext& page) {
    const std::vector<int64_t>& offsets = page.StripOffsets.empty() ? page.TileOffsets : page.StripOffsets;
    const std::vector<int64_t>& counts =
        page.StripOffsets.empty() ? page.TileByteCounts : page.StripByteCounts;
    const int64_t most = page.MainIFD.Stream->Size();
    QByteArray joined;
    // Joining stops once the result is as long as the file, so damaged offsets that repeat can't
    // make it grow without end.
    for (size_t i = 0; i < offsets.size() && joined.size() < most; ++i) {
        if (i > 0) {
            joined += char(0xFF);
            // The markers run from D0 to D7 and start over: the second strip follows D0, the ninth
            // D7 and the tenth D0 again.
            joined += char(0xD0 + (i - 1) % 8);
        }
        // Without a byte count, the piece reaches to the end of the file.
        joined += ReadAt(page, offsets[i], i < counts.size() ? counts[i] : most);
    }
    return joined;
}

// Returns the pieces of the file as one datastream.
QByteArray JoinedDatastream(const TTIFFReaderContext& page) {
    const QByteArray strips = JoinedStrips(page);
    if (StartsWithMarker(strips, SOI))
        return strips;
    const int64_t length = page.JPEGInterchangeFormatLength;
    QByteArray jpeg =
        page.JPEGInterchangeFormat <= 0
            ? QByteArray()
            : ReadAt(page, page.JPEGInterchangeFormat, length > 0 ? length : page.MainIFD.Stream->Size());
    if (!StartsWithMarker(jpeg, SOI))
        jpeg = HeadersFromTags(page);
    // An end marker here would hide the strips that are appended. ReadTIFFOldJPEG adds one at the
    // very end.
    if (jpeg.endsWith("\xFF\xD9"))
        jpeg.chop(2);
    // Either this is the whole picture, or headers that end with that of the scan.
    QByteArray scanHeader;
    if (const qsizetype scan = FindJpegSegment(jpeg, SOS); scan >= 0) {
        scanHeader = jpeg.sliced(scan);
        // The scan header of three components has 2 + 12 bytes. If more follows, it is coded data,
        // and the datastream is already complete.
        if (scanHeader.size() < 4 ||
            scanHeader.size() > 2 + qFromBigEndian<uint16_t>(scanHeader.constData() + 2))
            return jpeg;
        jpeg.truncate(scan);
    }
    // The interval must come before the scan header, which was therefore cut off above and is put
    // back below. Without it, a decoder wouldn't expect the markers between the strips.
    if (const int blocks = BlocksOfStrip(page, jpeg); page.StripOffsets.size() > 1 && blocks > 0) {
        const uint16_t interval = qToBigEndian(uint16_t(blocks));
        AppendSegment(jpeg, DRI, QByteArray(reinterpret_cast<const char*>(&interval), 2));
    }
    // The strips bring their own scan header, so the one that was cut off is dropped.
    if (StartsWithMarker(strips, SOS))
        return jpeg + strips;
    if (scanHeader.isEmpty())
        AppendScanHeader(jpeg, ComponentCount(page));
    return jpeg + scanHeader + strips;
}

}

bool HasJPEGInEachStrip(const TTIFFReaderContext& page) {
    const std::vector<int64_t>& offsets = page.BlockOffsets();
    constexpr int Marker = 3;
    // A single block gives false, as JoinedDatastream returns a whole datastream unchanged. Three
    // bytes are read because StartsWithMarker needs more than the marker itself.
    return offsets.size() > 1 && std::ranges::all_of(offsets, [&](int64_t offset) {
               return StartsWithMarker(ReadAt(page, offset, Marker), SOI);
           });
}

void ReadTIFFOldJPEG(TTIFFReaderContext& page, TPXBitmap& bitmap, TProgressRec& progress, int longestSide) {
    // The strips may lack an end marker. If they have one, decoding ends there and the second
    // doesn't matter.
    const QByteArray jpeg = JoinedDatastream(page) + "\xFF\xD9";
    TMemoryStream input(jpeg);
    TIOParams jpegParams;
    jpegParams.GetMetaData = false;
    TJpegReadOptions options;
    options.ReadICC = options.FinishCMS = true;
    options.LongestSide = longestSide;
    JpegReadStreamEx(input, &bitmap, jpegParams, progress, options);
}

}
