// Writes the pixels of a page.
#include <algorithm>

#include "bitmap/pxxBitmaps.h"
#include "codecs/coding/deflate.h"
#include "codecs/guard.h"
#include "codecs/jobs.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/jpeg/jpeg_markers.h"
#include "codecs/tiff/ccitt.h"
#include "codecs/tiff/tiff_lzw.h"
#include "codecs/tiff/tiff_page.h"
#include "foundation/tasks/progress.h"
#include "foundation/tasks/thread_pool.h"
#include "params/io_params.h"

namespace pixolan {

namespace {

// Packs runs of four and more equal bytes. Everything else goes into blocks of up to 128 bytes.
void AppendPackBits(QByteArray& packed, const uint8_t* row, int64_t count) {
    // A block starts with a signed byte: 0 to 127 announces one more plain bytes than its value,
    // -1 to -127 a run of 1 minus its value. The row 7 7 7 7 7 9 thus becomes -4 7 0 9. Shorter
    // runs would gain little and split the plain blocks around them.
    constexpr int64_t Longest = 128, ShortestRun = 4;
    auto appendPlain = [&](int64_t from, int64_t to) {
        for (; from < to; from += Longest) {
            const int64_t length = std::min(to - from, Longest);
            packed += char(length - 1);
            packed.append(reinterpret_cast<const char*>(row + from), length);
        }
    };
    // Where the bytes begin that aren't written yet. Short runs leave it in place and so join the
    // plain bytes.
    int64_t plain = 0;
    for (int64_t at = 0, length; at < count; at += length) {
        for (length = 1; length < Longest && at + length < count && row[at + length] == row[at];)
            ++length;
        if (length < ShortestRun)
            continue;
        appendPlain(plain, at);
        // At the longest run this is -127, so -128, which decoders skip, never appears.
        packed += char(1 - length);
        packed += char(row[at]);
        plain = at + length;
    }
    // Writes what follows the last run, or the whole row if there was none.
    appendPlain(plain, count);
}

// Makes one strip or tile after the other, on one thread.
class TStripEncoder {
public:
    // `rowDone` returns false to stop.
    TStripEncoder(const TTIFFWriterContext& page, const TIOParams& params, std::function<bool()> rowDone)
        : fPage(page), fParams(params), fRowDone(std::move(rowDone)),
          fRow(size_t(page.BytesOf(page.BlockWidth()))) {}

    // `left` is where a tile begins.
    QByteArray Encode(int firstRow, int rows, int left);

private:
    // Hands each finished row to `take`, which must use it at once, as the next row overwrites the
    // buffer. When fRowDone returns false, the block stays incomplete; this happens only when the
    // work is stopped.
    template <typename F>
    void ForEachRow(int firstRow, int rows, F&& take) {
        for (int y = firstRow; y < firstRow + rows && fRowDone(); ++y) {
            if (fPage.TileWidth > 0)
                GetRowOfTile(firstRow, y);
            else
                fPage.GetRow(y, fRow.data(), fScratch);
            // Works in place on the copy in fRow. The rows in fTileRows stay without predictor,
            // since the next tile starts its own prediction at its left edge.
            fPage.Predict(fRow, fScratch);
            take(fRow.data(), int64_t(fRow.size()));
        }
    }
    void GetRowOfTile(int firstRow, int y);
    void AppendPlain(QByteArray& strip, int firstRow, int rows);
    QByteArray EncodeDeflate(int firstRow, int rows);
    QByteArray EncodeCodes(int firstRow, int rows);

    // Only references, so the page and the parameters must outlive the encoder.
    const TTIFFWriterContext& fPage;
    const TIOParams& fParams;
    std::function<bool()> fRowDone;
    int fLeft = 0;
    std::vector<uint8_t> fRow;
    std::vector<uint8_t> fScratch;
    std::vector<uint8_t> fTileRows; // in full width, as the tile on the right has the same ones
    // The image row at which fTileRows begins; -1 before the first tile.
    int fFirstTileRow = -1;
    // The uncompressed bytes of this block and of the one before, and the compressed result of the
    // latest.
    QByteArray fPlain, fLastPlain, fLast;
    std::unique_ptr<TDeflater> fDeflater;
};

// Tiles at the right and lower edges are filled up with zeros.
void TStripEncoder::GetRowOfTile(int firstRow, int y) {
    const size_t rowBytes = size_t(fPage.RowBytes()), left = size_t(fPage.BytesOf(fLeft));
    // Tiles side by side share their rows, so these are fetched only when a new row of tiles
    // begins. Rows below the picture remain 0 from the assignment.
    if (std::exchange(fFirstTileRow, firstRow) != firstRow) {
        const int height = fPage.Image().Height();
        fTileRows.assign(rowBytes * size_t(fPage.RowsPerStrip), 0);
        for (int row = 0; row < std::min(fPage.RowsPerStrip, height - firstRow); ++row)
            fPage.GetRow(firstRow + row, fTileRows.data() + rowBytes * size_t(row), fScratch);
    }
    // Clears what the previous row left, as the copy below may not reach the end. With one byte
    // per pixel, a picture 100 wide and tiles of 64, the second tile gets 36 bytes and keeps 28
    // zeros.
    std::ranges::fill(fRow, 0);
    std::copy_n(fTileRows.data() + rowBytes * size_t(y - firstRow) + left,
                std::min(fRow.size(), rowBytes - left), fRow.data());
}

QByteArray TStripEncoder::Encode(int firstRow, int rows, int left) {
    // Must be set before any row is made, because GetRowOfTile takes its columns from here. Strips
    // ignore it.
    fLeft = left;
    QByteArray strip;
    if (fPage.Compression == tcNone)
        AppendPlain(strip, firstRow, rows);
    else if (fPage.Compression == tcPackBits)
        ForEachRow(firstRow, rows,
                   [&](const uint8_t* row, int64_t count) { AppendPackBits(strip, row, count); });
    else
        strip = IsDeflate(fPage.Compression) ? EncodeDeflate(firstRow, rows) : EncodeCodes(firstRow, rows);
    return strip;
}

void TStripEncoder::AppendPlain(QByteArray& strip, int firstRow, int rows) {
    strip.reserve(rows * int64_t(fRow.size()));
    ForEachRow(firstRow, rows, [&](const uint8_t* row, int64_t count) {
        strip.append(reinterpret_cast<const char*>(row), count);
    });
}

QByteArray TStripEncoder::EncodeDeflate(int firstRow, int rows) {
    // Made at first use and kept for all blocks of this encoder. The settings 0 and 2 select
    // levels 1 and 9, any other value 6.
    if (!fDeflater)
        fDeflater = std::make_unique<TDeflater>(fParams.TIFF_ZIPCompression == 0   ? 1
                                                : fParams.TIFF_ZIPCompression == 2 ? 9
                                                                                   : 6);
    // Keeps the previous block for the comparison and reuses the older buffer for the new one.
    fPlain.swap(fLastPlain);
    fPlain.resize(0);
    AppendPlain(fPlain, firstRow, rows);
    // An identical block gets the previous result without compressing again. The check for an
    // empty result covers the first block.
    if (fPlain != fLastPlain || fLast.isEmpty()) // most of a large picture may be blank
        fLast = fDeflater->Compress(
            {reinterpret_cast<const uint8_t*>(fPlain.constData()), size_t(fPlain.size())});
    return fLast;
}

// Each block gets an encoder of its own, because readers decode every strip or tile from a fresh
// state. Finish must come before the bytes are taken, as it writes out what the encoder still
// holds.
QByteArray TStripEncoder::EncodeCodes(int firstRow, int rows) {
    TMemoryStream strip;
    std::atomic<bool> hasFailed = false;
    if (fPage.Compression == tcLZW) {
        TTIFFLZWEncoder encoder(strip, hasFailed);
        ForEachRow(firstRow, rows, [&](const uint8_t* row, int64_t count) { encoder.Write(row, count); });
        encoder.Finish();
    } else {
        // Whatever isn't LZW here is a fax coding. For Group 3, the lowest bit of the T4 options
        // selects the two-dimensional form.
        const TCCITTEncoder::TCoding coding = fPage.Compression == tcHuffman  ? TCCITTEncoder::MH
                                              : fPage.Compression == tcGroup4 ? TCCITTEncoder::Group4
                                              : fPage.T4Options & 1           ? TCCITTEncoder::Group3_2D
                                                                              : TCCITTEncoder::Group3_1D;
        TCCITTEncoder encoder(coding, fPage.BlockWidth(), strip, fPage.FillOrder, hasFailed);
        ForEachRow(firstRow, rows, [&](const uint8_t* row, int64_t) { encoder.WriteRow(row); });
        encoder.Finish();
    }
    // The encoders report failure through the flag alone, so it has to be checked before the bytes
    // are used.
    if (hasFailed)
        throw std::bad_alloc();
    return strip.Bytes();
}

struct TStrips {
    int Rows = 0; // of each strip or tile
    std::vector<uint32_t> Offsets;
    std::vector<uint32_t> ByteCounts;

    // Appends at the stream's position and records where. The limit is checked before writing, so
    // both conversions to 32 bits keep their values.
    void Write(TStream& stream, const QByteArray& strip) {
        const int64_t position = stream.Position();
        if (position + strip.size() > UINT32_MAX)
            throw EImageDataError("TIFF", "the file would be longer than the 4 GB that its offsets reach");
        stream.WriteBytes(strip);
        Offsets.push_back(uint32_t(position));
        ByteCounts.push_back(uint32_t(strip.size()));
    }
};

TStrips WriteStrips(const TTIFFWriterContext& page, const TIOParams& params, TStream& stream,
                    TProgressRec& progress) {
    constexpr int64_t StripBytes = 512 << 10;
    const TPXBitmap& image = page.Image();
    const int height = image.Height();
    // The number of strips is held between 1 and the height, so a strip has at least one row.
    // Rounding down can add a strip: 1000 rows in 3 strips give 333 each, and a fourth with the
    // last row.
    const auto rowsOf = [&](int64_t strips) { return height / int(std::clamp<int64_t>(strips, 1, height)); };
    // Aims at about 512 KB per strip: 2000 rows of 3000 bytes make 11 strips by division, hence
    // 181 rows each and 12 strips in the end. A strip count in the parameters comes before the
    // page's own number of rows, and that before this usual one.
    const int usual = rowsOf(image.RowLen() * height / StripBytes),
              wanted = params.TIFF_StripCount > 0 ? rowsOf(params.TIFF_StripCount)
                       : page.RowsPerStrip > 0    ? page.RowsPerStrip
                                                  : usual;
    // Without compression, the strips lie one after the other and can count as one.
    const bool isOne = page.Compression == tcNone && wanted == height && page.TileWidth == 0;
    TStrips strips;
    // Even a single strip is made in pieces of the usual size, so that threads can share the work
    // and memory stays small.
    strips.Rows = isOne ? usual : wanted;
    // Both divisions round up, so a partly filled tile or strip at the edge counts too. The rows
    // of tiles are counted once per tile, as ForEachRow reports each of them.
    const int64_t across = (image.Width() - 1) / page.BlockWidth() + 1,
                  down = (int64_t(height) + strips.Rows - 1) / strips.Rows,
                  allRows = page.TileWidth > 0 ? across * down * strips.Rows : height;

    // Shared by the encoders of all threads. `percent` needs no such care, as only thread 0
    // touches it.
    std::atomic<int64_t> rowsDone = 0;
    int percent = -1;
    // One encoder per thread, since each has its own row buffers and its last block.
    std::vector<TStripEncoder> encoders;
    const int threads = page.CanWorkInParallel() ? GetImageProcThreadCount(image.Width(), height) : 1;
    for (int thread = 0; thread < threads; ++thread)
        encoders.emplace_back(page, params, [&, thread] {
            const int64_t done = rowsDone++;
            return thread == 0 ? NotifyProgressIfChanged(progress, int(done * 100 / allRows), percent)
                               : !*progress.Aborting;
        });
    RunJobsInOrder(
        threads, across * down,
        [&](int thread, int64_t block) {
            // Blocks are numbered from left to right, then downwards. With 2 tiles across and 64
            // rows each, block 5 starts at row 128 and at the second tile. Tiles always have all
            // their rows, while the last strip ends with the picture.
            const int firstRow = int(block / across * strips.Rows),
                      rows = page.TileWidth > 0 ? strips.Rows : std::min(strips.Rows, height - firstRow);
            return encoders[size_t(thread)].Encode(firstRow, rows, int(block % across) * page.BlockWidth());
        },
        [&](int64_t, const QByteArray& strip) {
            // Offsets are recorded in the order of these calls, so blocks must arrive by rising
            // number.
            strips.Write(stream, strip);
            return !*progress.Aborting;
        });
    // The pieces lie directly behind each other, so the first offset and the sum of all bytes
    // describe them as one strip.
    if (isOne) {
        strips.Rows = height;
        strips.Offsets.resize(1);
        strips.ByteCounts = {uint32_t(height * page.RowBytes())};
    }
    return strips;
}

// Returns what a strip or tile shows. Beyond the edges of the picture, its last pixels are repeated, as JPEG
// mixes neighbours.
std::unique_ptr<TPXBitmap> CutBlock(const TPXBitmap& image, int left, int top, int width, int height) {
    const int inside = std::min(width, image.Width() - left), rows = std::min(height, image.Height() - top);
    auto block = std::make_unique<TPXBitmap>();
    // The right and lower sides of the rectangle are inclusive, hence the -1.
    block->AssignRect(image, {left, top, left + inside - 1, top + rows - 1}, false);
    block->Resize(width, height);
    // Columns come first, only over the rows that exist. The rows below then copy the full width
    // and so fill the lower right corner as well.
    for (int x = inside; x < width; ++x)
        block->CopyRectTo(*block, inside - 1, 0, x, 0, 1, rows);
    for (int y = rows; y < height; ++y)
        block->CopyRectTo(*block, 0, rows - 1, 0, y, width, 1);
    return block;
}

// Writes a datastream for each strip or tile, usually one for the whole page. Readers of the old style are
// pointed to all of it and to its scan.
TStrips WriteJPEG(const TTIFFWriterContext& page, const TIOParams& params, TPXTIFFIFDWriter& directory,
                  TStream& stream, TProgressRec& progress) {
    // Starts from the defaults and takes over only what concerns TIFF, so other JPEG settings of
    // the caller have no effect here.
    TIOParams jpegParams;
    jpegParams.JPEG_Quality = params.TIFF_JPEGQuality;
    jpegParams.JPEG_ColorSpace = page.JPEGColorSpace;
    if (page.Compression == tcJPEG) // readers of the old style may only support the usual one
        jpegParams.JPEG_CromaSubsampling = params.JPEG_CromaSubsampling;
    TPXBitmap& image = page.Image();
    const int width = image.Width(), height = image.Height();
    TStrips strips;
    strips.Rows = page.RowsPerStrip > 0 ? page.RowsPerStrip : height;
    const bool isOne = page.TileWidth == 0 && strips.Rows == height;
    // Blocks report no progress of their own, which would run from start to end for each one, but
    // they still see the request to stop.
    TProgressRec unwatched = InitProgressRecNoEventPtr(progress.Aborting, false);
    QByteArray jpeg;
    int percent = -1;
    for (int top = 0; top < height; top += strips.Rows) {
        if (!NotifyProgressIfChanged(progress, int(int64_t(top) * 100 / height), percent))
            return strips;
        const int rows = page.TileWidth > 0 ? strips.Rows : std::min(strips.Rows, height - top);
        for (int left = 0; left < width; left += page.BlockWidth()) {
            // A page in one piece is encoded straight from the image, without a copy.
            const auto block = isOne ? nullptr : CutBlock(image, left, top, page.BlockWidth(), rows);
            TMemoryStream coded;
            JpegWriteStreamEx(coded, block ? *block : image, jpegParams, block ? unwatched : progress,
                              page.Compression == tcJPEG ? jiPlain : jiInverted);
            jpeg = coded.Bytes();
            strips.Write(stream, jpeg);
        }
    }
    // Tells readers the horizontal and vertical subsampling that the encoder was given: 1,1 for
    // none, 2,2 for high and 2,1 otherwise.
    if (const auto sampling = jpegParams.JPEG_CromaSubsampling; page.Photometric == tpYCbCr)
        directory.WriteMultiShort(stream, 530,
                                  std::array<uint16_t, 2>{uint16_t(sampling == ioJPEG_NONE ? 1 : 2),
                                                          uint16_t(sampling == ioJPEG_HIGH ? 2 : 1)});
    if (page.Compression == tcOldJPEG) {
        directory.WriteSingleShort(512, 1);
        // Tags 513 and 514 must be written before the strip is moved to the scan. For a datastream
        // of 5000 bytes at 1000 with its scan at 600, they say 1000 and 5000, and the strip
        // becomes 1600 and 4400.
        directory.WriteSingleLong(513, strips.Offsets[0]);
        directory.WriteSingleLong(514, strips.ByteCounts[0]);
        // If no scan is found, 0 leaves the strip at the start of the datastream.
        const auto scan = uint32_t(std::max<qsizetype>(FindJpegSegment(jpeg, jmSOS), 0));
        strips.Offsets[0] += scan;
        strips.ByteCounts[0] -= scan;
    }
    return strips;
}

}

void WriteTIFFPixels(const TTIFFWriterContext& page, const TIOParams& params, TPXTIFFIFDWriter& directory,
                     TStream& stream, TProgressRec& progress) {
    // Pixels are written before the tags, because offsets and byte counts are known only
    // afterwards.
    const TStrips strips = page.IsJPEG() ? WriteJPEG(page, params, directory, stream, progress)
                                         : WriteStrips(page, params, stream, progress);
    const bool isTiled = page.TileWidth > 0;
    if (isTiled)
        directory.WriteSingleLong(322, uint32_t(page.TileWidth));
    // Tiles and strips have separate tags for rows, offsets and byte counts; a page gets just one
    // of the two sets.
    directory.WriteSingleLong(isTiled ? 323 : 278, uint32_t(strips.Rows));
    directory.WriteMultiLong(stream, isTiled ? 324 : 273, strips.Offsets);
    directory.WriteMultiLong(stream, isTiled ? 325 : 279, strips.ByteCounts);
}

}
