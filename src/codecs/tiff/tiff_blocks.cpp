#include <algorithm>
#include <cstring>

#include "bitmap/pxxBitmaps.h"
#include "codecs/bit_order.h"
#include "codecs/guard.h"
#include "codecs/tiff/tiff_pixels.h"
#include "codecs/tiff/tiff_rows.h"
#include "foundation/work/progress.h"
#include "params/io_params.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// Strips and tiles are the same but for their width.
class TBlockReader {
public:
    TBlockReader(TTIFFReaderContext& page, TPXBitmap& bitmap, TProgressRec& progress);
    void ReadAll();

private:
    QByteArray ReadData(size_t index, int rows);
    void ReadBlock(const TTIFFBlock& block, size_t index);
    void ReadChunky(const TTIFFBlock& block, const QByteArray& data);
    void ReadPlanes(const TTIFFBlock& block, size_t index);
    void ReadSubsampled(const TTIFFBlock& block, const QByteArray& data);
    bool FinishRow();
    void SkipRows(const TTIFFBlock& block, int from);

    TTIFFReaderContext& fPage;
    TPXBitmap& fBitmap;
    TProgressRec& fProgress;
    const std::vector<int64_t>& fOffsets;
    const std::vector<int64_t>& fByteCounts;
    int fBlockWidth;
    int fBlockRows;
    size_t fPerPlane; // blocks that make one plane
    bool fIsSubsampled;
    TTIFFPixelWriter fPixels;

    int64_t fRowsDone = 0;
    int64_t fRowsMissing = 0;
    int64_t fRowsTotal;
    int fPercent = -1;
};

bool HasTiles(const TTIFFReaderContext& page) {
    return page.IsTiled() && !page.TileOffsets.empty();
}

TBlockReader::TBlockReader(TTIFFReaderContext& page, TPXBitmap& bitmap, TProgressRec& progress)
    : fPage(page), fBitmap(bitmap), fProgress(progress),
      // Some tiled files have the tables of strips.
      fOffsets(HasTiles(page) ? page.TileOffsets : page.StripOffsets),
      fByteCounts(HasTiles(page) ? page.TileByteCounts : page.StripByteCounts),
      fBlockWidth(page.IsTiled() ? page.TileWidth : page.ImageWidth),
      fBlockRows(page.IsTiled() ? page.TileLength : page.RowsPerStrip),
      fIsSubsampled(page.PhotometricInterpretation == tpYCbCr && page.PlanarConfiguration == 1 &&
                    page.SamplesPerPixel == 3 && page.BitsPerSample == 8 && page.Compression != tcJPEG),
      fPixels(page, bitmap) {
    const size_t across = size_t((int64_t(page.ImageWidth) + fBlockWidth - 1) / fBlockWidth);
    const size_t down = size_t((int64_t(page.ImageHeight) + fBlockRows - 1) / fBlockRows);
    fPerPlane = across * down;
    fRowsTotal = int64_t(across) * page.ImageHeight;
    // Samples beyond the picture's own, and tiles beyond its edges, cost as much as pixels do.
    const double bytes =
        double(fPerPlane) * fBlockWidth * fBlockRows * page.SamplesPerPixel * page.BitsPerSample / 8;
    const double most = std::max(1e9, double(page.MainIFD.Stream->Size()) * 4096);
    if (bytes > most)
        throw EImageDataError("TIFF",
                              FormatTextDot("%.0f bytes of samples, at most %.0f can be real", bytes, most));
    if (fOffsets.empty())
        throw EImageDataError("TIFF", "the page has no pixel data");
    if (page.PlanarConfiguration == 2 && page.Compression == tcJPEG)
        throw EImageDataError("TIFF", "JPEG data in separate planes");
}

// The bytes of one block. Claims beyond what the rows could ever need are not followed.
QByteArray TBlockReader::ReadData(size_t index, int rows) {
    if (index >= fOffsets.size())
        return {};
    TStream& stream = *fPage.MainIFD.Stream;
    const int64_t offset = fOffsets[index];
    const int64_t left = stream.Size() - fPage.MainIFD.StreamBase - offset;
    if (offset < 0 || left <= 0)
        return {};

    const int planes = fPage.PlanarConfiguration == 2 ? 1 : fPage.SamplesPerPixel;
    const int64_t plainSize = (int64_t(fBlockWidth) * planes * fPage.BitsPerSample + 7) / 8 * rows;
    const int64_t most = std::min(left, 2 * plainSize + (fPage.Compression == tcJPEG ? 1 << 20 : 1024));
    int64_t size = index < fByteCounts.size() ? fByteCounts[index] : 0;
    if (size <= 0 || size > most)
        size = most;
    if (fPage.Compression == tcNone && !fIsSubsampled)
        size = std::min(plainSize, left);

    stream.SetPosition(fPage.MainIFD.StreamBase + offset);
    QByteArray data = stream.ReadBytes(size);
    if (fPage.FillOrder == 2 && fPage.Compression != tcJPEG)
        ReverseBits(data.data(), data.size());
    return data;
}

void TBlockReader::ReadAll() {
    const int wanted = fPage.IsTiled() ? fPage.Params->TIFF_GetTile : -1;
    if (wanted >= 0) {
        ReadBlock({0, 0, fBlockWidth, fBlockRows}, size_t(wanted));
    } else {
        size_t index = 0;
        for (int64_t row = 0; row < fPage.ImageHeight; row += fBlockRows)
            for (int64_t column = 0; column < fPage.ImageWidth; column += fBlockWidth) {
                if (fProgress.Aborting && *fProgress.Aborting)
                    return;
                ReadBlock({int(column), int(row), fBlockWidth,
                           int(std::min<int64_t>(fBlockRows, fPage.ImageHeight - row))},
                          index++);
            }
    }
    // A damaged file shows what it has. It only counts as unreadable when most of the picture is gone.
    if (fRowsMissing * 2 > fRowsDone)
        throw EImageDataError("TIFF", FormatTextDot("%d of %d rows are missing", fRowsMissing, fRowsDone));
}

void TBlockReader::ReadBlock(const TTIFFBlock& block, size_t index) {
    if (fPage.PlanarConfiguration == 2 && fPage.SamplesPerPixel > 1) {
        ReadPlanes(block, index);
        return;
    }
    const QByteArray data = ReadData(index, fPage.IsTiled() ? fBlockRows : block.Rows);
    if (fPage.Compression == tcJPEG) {
        if (data.isEmpty())
            return SkipRows(block, 0);
        ReadTIFFJPEGBlock(fPage, fBitmap, block, data, fProgress);
        for (int row = 0; row < block.Rows; ++row)
            FinishRow();
    } else if (fIsSubsampled) {
        ReadSubsampled(block, data);
    } else {
        ReadChunky(block, data);
    }
}

bool TBlockReader::FinishRow() {
    fRowsDone++;
    return NotifyProgressIfChanged(fProgress, int(fRowsDone * 100 / fRowsTotal), fPercent);
}

// The data has ended: paper stays white, everything else black.
void TBlockReader::SkipRows(const TTIFFBlock& block, int from) {
    const int64_t bits = fBitmap.BitCount(), width = std::min(block.Width, fBitmap.Width() - block.Column);
    for (int y = from; y < block.Rows; ++y)
        std::memset(fBitmap.Scanline(block.Row + y) + block.Column * bits / 8, bits == 1 ? 0xFF : 0,
                    size_t((width * bits + 7) / 8));
    const int lost = block.Rows - std::max(from - 1, 0); // the row before broke off
    fRowsDone += lost;
    fRowsMissing += lost;
}

void TBlockReader::ReadChunky(const TTIFFBlock& block, const QByteArray& data) {
    TTIFFRowReader rows(fPage, data, block.Width, fPage.SamplesPerPixel);
    std::vector<uint8_t> row(size_t(rows.RowBytes()));
    for (int y = 0; y < block.Rows; ++y) {
        const bool isComplete = rows.NextRow(row.data());
        fPixels.WriteRow(row.data(), block.Width, block.Column, block.Row + y);
        if (!isComplete)
            return SkipRows(block, y + 1);
        if (!FinishRow())
            return;
    }
}

// The samples of a pixel are put side by side.
void TBlockReader::ReadPlanes(const TTIFFBlock& block, size_t index) {
    const size_t planes = size_t(fPage.SamplesPerPixel);
    const size_t bytes = size_t(fPage.BitsPerSample / 8);
    if (fPage.BitsPerSample % 8 != 0)
        throw EImageDataError("TIFF", FormatTextDot("separate planes of %d bits", fPage.BitsPerSample));

    std::vector<QByteArray> data(planes);
    std::vector<std::unique_ptr<TTIFFRowReader>> readers;
    for (size_t plane = 0; plane < planes; ++plane) {
        data[plane] = ReadData(index + plane * fPerPlane, fPage.IsTiled() ? fBlockRows : block.Rows);
        readers.push_back(std::make_unique<TTIFFRowReader>(fPage, data[plane], block.Width, 1));
    }
    std::vector<uint8_t> single(size_t(readers[0]->RowBytes())), row(single.size() * planes);
    for (int y = 0; y < block.Rows; ++y) {
        bool isComplete = true;
        for (size_t plane = 0; plane < planes; ++plane) {
            isComplete &= readers[plane]->NextRow(single.data());
            for (size_t x = 0; x < size_t(block.Width); ++x)
                std::copy_n(single.data() + x * bytes, bytes, row.data() + (x * planes + plane) * bytes);
        }
        fPixels.WriteRow(row.data(), block.Width, block.Column, block.Row + y);
        if (!isComplete)
            return SkipRows(block, y + 1);
        if (!FinishRow())
            return;
    }
}

// Some pixels of brightness, then the two colour differences that they share.
void TBlockReader::ReadSubsampled(const TTIFFBlock& block, const QByteArray& data) {
    const int h = fPage.YCbCrSubSampling[0], v = fPage.YCbCrSubSampling[1];
    if (h < 1 || h > 4 || v < 1 || v > 4)
        throw EImageDataError("TIFF", FormatTextDot("colours for %d x %d pixels each", h, v));
    const int unitBytes = h * v + 2, units = (block.Width + h - 1) / h;
    TTIFFRowReader rows(fPage, data, units * unitBytes, 1);
    std::vector<uint8_t> packed(size_t(rows.RowBytes())), row(size_t(units) * size_t(h) * 3);
    for (int top = 0; top < block.Rows; top += v) {
        const bool isComplete = rows.NextRow(packed.data());
        for (int y = 0; y < v && top + y < block.Rows; ++y) {
            uint8_t* pixel = row.data();
            for (const uint8_t* unit = packed.data(); unit < packed.data() + packed.size(); unit += unitBytes)
                for (int x = 0; x < h; ++x, pixel += 3) {
                    pixel[0] = unit[y * h + x];
                    pixel[1] = unit[h * v];
                    pixel[2] = unit[h * v + 1];
                }
            fPixels.WriteRow(row.data(), block.Width, block.Column, block.Row + top + y);
            if (!FinishRow())
                return;
        }
        if (!isComplete)
            return SkipRows(block, std::min(top + v, block.Rows));
    }
}

}

void ReadTIFFBlocks(TTIFFReaderContext& page, TPXBitmap& bitmap, TProgressRec& progress) {
    TBlockReader(page, bitmap, progress).ReadAll();
}

}
