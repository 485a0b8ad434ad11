#include <algorithm>
#include <cstring>
#include <mutex>

#include "bitmap/pxxBitmaps.h"
#include "codecs/coding/bit_order.h"
#include "codecs/color_conversion.h"
#include "codecs/guard.h"
#include "codecs/jobs.h"
#include "codecs/tiff/tiff_pixels.h"
#include "codecs/tiff/tiff_rows.h"
#include "foundation/tasks/progress.h"
#include "foundation/tasks/thread_pool.h"
#include "params/io_params.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// A strip or tile, or some rows of a strip that isn't compressed.
struct TBlock {
    size_t Index; // in the tables, for the first plane
    int Column;
    int Row;
    int Rows;        // those inside the image
    int SkippedRows; // of the strip, before these
};

// The objects that each thread has for itself.
struct TWorkplace {
    TWorkplace(const TTIFFReaderContext& page, TPXBitmap& bitmap) : Pixels(page, bitmap) {}

    TTIFFPixelWriter Pixels;
    std::vector<std::unique_ptr<TTIFFRowReader>> Planes;
    std::vector<QByteArray> Data;
    std::vector<uint8_t> Stored;
    std::vector<uint8_t> Samples;
    bool IsCaller = false;
};

// Reads strips and tiles, which only differ in their width.
class TBlockReader {
public:
    TBlockReader(TTIFFReaderContext& page, TPXBitmap& bitmap, TProgressRec& progress);
    int64_t ReadAll(); // returns the number of rows that are missing

private:
    void ChooseRowForm();
    int ThreadCount() const;
    std::unique_ptr<TWorkplace> NewWorkplace(int thread);
    TBlock BlockOf(int64_t job) const;
    void ReadData(size_t index, const TBlock& block, QByteArray& data);
    void ReadBlock(const TBlock& block, TWorkplace& place);
    bool JoinPlanes(TWorkplace& place) const;
    void ReadSubsampled(const TBlock& block, TWorkplace& place);
    bool FinishRow(const TWorkplace& place);
    void Clear(int column, int width, int row, int endRow);
    void LoseRows(const TBlock& block, int from);

    TTIFFReaderContext& fPage;
    TPXBitmap& fBitmap;
    TProgressRec& fProgress;
    const std::vector<int64_t>& fOffsets;
    const std::vector<int64_t>& fByteCounts;
    const int fBlockWidth;
    const int fBlockRows;
    const int64_t fAcross; // blocks
    const int64_t fDown;
    const int64_t fStreamSize;
    std::vector<int> fPlanes; // those that are needed; only one if the samples of a pixel are side by side
    size_t fPerPlane;         // blocks
    TTIFFRowForm fRowForm;
    int fPieceRows; // rows of a job
    int64_t fPiecesPerBlock = 1;

    std::mutex fStreamLock;
    int64_t fSpareBytes; // see ReadData
    std::atomic<int64_t> fRowsDone = 0;
    std::atomic<int64_t> fRowsMissing = 0;
    int fPercent = -1;
};

int64_t DivideUp(int64_t value, int64_t by) {
    return (value + by - 1) / by;
}

TBlockReader::TBlockReader(TTIFFReaderContext& page, TPXBitmap& bitmap, TProgressRec& progress)
    : fPage(page), fBitmap(bitmap), fProgress(progress), fOffsets(page.BlockOffsets()),
      fByteCounts(page.BlockByteCounts()), fBlockWidth(page.BlockWidth()), fBlockRows(page.BlockRows()),
      fAcross(DivideUp(page.ImageWidth, fBlockWidth)), fDown(DivideUp(page.ImageHeight, fBlockRows)),
      fStreamSize(page.MainIFD.Stream->Size() - page.MainIFD.StreamBase), fPlanes(page.NeededPlanes()),
      fPerPlane(page.IsOneTile() ? fOffsets.size() / size_t(page.HasPlanes() ? page.SamplesPerPixel : 1)
                                 : size_t(fAcross * fDown)),
      fPieceRows(fBlockRows), fSpareBytes(fStreamSize) {
    if (fOffsets.empty())
        throw EImageDataError("TIFF", "the page has no pixel data");
    if (page.HasPlanes() && page.BitsPerSample % 8 != 0)
        throw EImageDataError(
            "TIFF", FormatTextDot("separate planes of %d bits aren't supported", page.BitsPerSample));
    ChooseRowForm();

    // Samples beyond those of the picture, and tiles beyond its edges, cost as much as pixels do.
    const double bytes = double(fAcross * fDown) * double(fPlanes.size()) * double(fRowForm.BlockBytes());
    const double most = std::max(1.1e9, TIFFImageData(page).MostSampleBytes());
    if (bytes > most)
        throw EImageDataError(
            "TIFF", FormatTextDot("the samples take %.0f bytes, but at most %.0f are possible", bytes, most));

    // Uncompressed rows can be found without reading those before them.
    constexpr int64_t PieceBytes = 256 << 10;
    if (page.Compression == tcNone && !page.IsSubsampled() && !page.IsTiled()) {
        fPieceRows = int(std::clamp<int64_t>(PieceBytes / fRowForm.Bytes, 1, fBlockRows));
        fPiecesPerBlock = DivideUp(fBlockRows, fPieceRows);
    }
}

void TBlockReader::ChooseRowForm() {
    const int samples = fPage.HasPlanes() ? 1 : fPage.SamplesPerPixel;
    fRowForm = {fBlockWidth, samples, (int64_t(fBlockWidth) * samples * fPage.BitsPerSample + 7) / 8,
                fBlockRows};
    if (fPage.IsSubsampled()) {
        const auto [h, v] = fPage.YCbCrSubSampling;
        if (h < 1 || h > 4 || v < 1 || v > 4)
            throw EImageDataError("TIFF",
                                  FormatTextDot("colours shared by %d x %d pixels aren't supported", h, v));
        // A predictor works on each row's share of the bytes as if they were pixels of three samples.
        const int64_t bytes = DivideUp(fBlockWidth, h) * (h * v + 2);
        const int shares = bytes % v == 0 ? v : 1;
        fRowForm.Bytes = bytes / shares;
        fRowForm.Count = DivideUp(fBlockRows, v) * shares;
    }
    constexpr int64_t LongestRow = 1 << 28;
    if (fRowForm.Bytes > LongestRow)
        throw EImageDataError(
            "TIFF", FormatTextDot("a row of %d bytes, at most %d are possible", fRowForm.Bytes, LongestRow));
}

int TBlockReader::ThreadCount() const {
    const bool tilesShareBytes = fAcross > 1 && int64_t(fBlockWidth) * fBitmap.BitCount() % 8 != 0;
    return tilesShareBytes || !IsColorConversionOurs()
               ? 1
               : GetImageProcThreadCount(fPage.ImageWidth, fPage.ImageHeight);
}

std::unique_ptr<TWorkplace> TBlockReader::NewWorkplace(int thread) {
    auto place = std::make_unique<TWorkplace>(fPage, fBitmap);
    for (size_t i = 0; i < fPlanes.size(); ++i)
        place->Planes.push_back(std::make_unique<TTIFFRowReader>(fPage, fRowForm));
    place->Data.resize(fPlanes.size());
    place->IsCaller = thread == 0;
    return place;
}

TBlock TBlockReader::BlockOf(int64_t job) const {
    const int64_t index = job / fPiecesPerBlock, skipped = job % fPiecesPerBlock * fPieceRows;
    const int64_t row = index / fAcross * fBlockRows + skipped;
    const int64_t rows = std::min({int64_t(fPieceRows), fBlockRows - skipped, fPage.ImageHeight - row});
    return {fPage.IsOneTile() ? size_t(fPage.Params->TIFF_GetTile) : size_t(index),
            int(index % fAcross * fBlockWidth), int(row), int(rows), int(skipped)};
}

int64_t TBlockReader::ReadAll() {
    const int64_t blocks = std::min(fAcross * fDown, int64_t(fOffsets.size()));
    std::vector<std::unique_ptr<TWorkplace>> places(static_cast<size_t>(ThreadCount()));
    // Small blocks, such as strips of a single row, are read in groups. Otherwise the threads would mostly
    // wait for each other.
    constexpr int64_t GroupBytes = 64 << 10;
    const int64_t pieces = blocks * fPiecesPerBlock,
                  perGroup = std::max<int64_t>(GroupBytes / (fRowForm.Bytes * fPieceRows), 1);
    RunJobs(int(places.size()), DivideUp(pieces, perGroup), [&](int thread, int64_t group) {
        std::unique_ptr<TWorkplace>& place = places[size_t(thread)];
        if (!place)
            place = NewWorkplace(thread);
        const int64_t end = std::min((group + 1) * perGroup, pieces);
        for (int64_t piece = group * perGroup; piece < end; ++piece) {
            if (const TBlock block = BlockOf(piece); block.Rows > 0)
                ReadBlock(block, *place);
            if (fProgress.Aborting && *fProgress.Aborting)
                return false;
        }
        return true;
    });
    if (fProgress.Aborting && *fProgress.Aborting)
        return 0;

    const int64_t total = fAcross * fPage.ImageHeight;
    if (blocks < fAcross * fDown) {
        const TBlock first = BlockOf(blocks * fPiecesPerBlock);
        const int below = int(std::min<int64_t>(int64_t(first.Row) + fBlockRows, fPage.ImageHeight));
        Clear(first.Column, fPage.ImageWidth, first.Row, below);
        Clear(0, fPage.ImageWidth, below, fPage.ImageHeight);
        fRowsMissing += total - fRowsDone;
    }
    // A damaged file is shown as far as it goes. It only counts as unreadable when most of the picture is
    // missing.
    if (fRowsMissing * 2 > total)
        throw EImageDataError("TIFF", FormatTextDot("%d of %d rows are missing", fRowsMissing.load(), total));
    NotifyProgressIfChanged(fProgress, 100, fPercent);
    return fRowsMissing;
}

// Reads the bytes of one block, as far as the file has them.
void TBlockReader::ReadData(size_t index, const TBlock& block, QByteArray& data) {
    data.resize(0);
    if (index >= fOffsets.size() || fOffsets[index] < 0 || fOffsets[index] >= fStreamSize)
        return;
    const int64_t offset = fOffsets[index] + block.SkippedRows * fRowForm.Bytes, left = fStreamSize - offset;
    if (left <= 0)
        return;
    int64_t size = index < fByteCounts.size() && fByteCounts[index] > 0 ? fByteCounts[index] : left;
    if (fPage.Compression == tcNone)
        size = fPage.IsSubsampled() ? fRowForm.BlockBytes() : block.Rows * fRowForm.Bytes;
    size = std::min(size, left);

    std::unique_lock lock(fStreamLock);
    // No compression makes a block much longer than this, but fill bytes may. Blocks that don't overlap can't
    // have more fill bytes than the file has bytes; overlapping ones would have the whole file read again and
    // again.
    const int64_t usual = 8 * fRowForm.BlockBytes() + 2048;
    size = std::min(size, usual + fSpareBytes);
    fSpareBytes -= std::max<int64_t>(size - usual, 0);
    data.resize(size);
    fPage.MainIFD.Stream->SetPosition(fPage.MainIFD.StreamBase + offset);
    data.resize(fPage.MainIFD.Stream->Read(data.data(), size));
    lock.unlock();
    if (fPage.FillOrder == 2 && fPage.Compression != tcJPEG)
        ReverseBits(data.data(), data.size());
}

void TBlockReader::ReadBlock(const TBlock& block, TWorkplace& place) {
    // Writers of maps omit empty blocks.
    if (block.Index < std::min(fOffsets.size(), fByteCounts.size()) && fOffsets[block.Index] == 0 &&
        fByteCounts[block.Index] == 0) {
        Clear(block.Column, fBlockWidth, block.Row, block.Row + block.Rows);
        fRowsDone += block.Rows;
        return;
    }
    for (size_t i = 0; i < fPlanes.size(); ++i) {
        ReadData(block.Index + size_t(fPlanes[i]) * fPerPlane, block, place.Data[i]);
        place.Planes[i]->Start(place.Data[i], std::min(fBlockWidth, fPage.ImageWidth - block.Column));
    }
    if (fPage.IsSubsampled())
        return ReadSubsampled(block, place);

    place.Samples.resize(size_t(fRowForm.Bytes) * fPlanes.size());
    for (int y = 0; y < block.Rows; ++y) {
        const bool isComplete =
            fPlanes.size() > 1 ? JoinPlanes(place) : place.Planes[0]->NextRow(place.Samples.data());
        place.Pixels.WriteRow(place.Samples.data(), fBlockWidth, block.Column, block.Row + y);
        if (!isComplete)
            return LoseRows(block, y);
        if (!FinishRow(place))
            return;
    }
}

// Reads the next row of each plane, and puts the samples of a pixel side by side.
bool TBlockReader::JoinPlanes(TWorkplace& place) const {
    const size_t planes = fPlanes.size(), bytes = size_t(fPage.BitsPerSample / 8);
    place.Stored.resize(size_t(fRowForm.Bytes));
    bool isComplete = true;
    for (size_t plane = 0; plane < planes; ++plane) {
        isComplete &= place.Planes[plane]->NextRow(place.Stored.data());
        const uint8_t* from = place.Stored.data();
        for (size_t byte = 0; byte < bytes; ++byte) {
            uint8_t* to = place.Samples.data() + plane * bytes + byte;
            for (size_t at = byte; at < size_t(fRowForm.Bytes); at += bytes, to += planes * bytes)
                *to = from[at];
        }
    }
    return isComplete;
}

// A unit consists of some pixels of brightness, then the two colour differences that they share.
void TBlockReader::ReadSubsampled(const TBlock& block, TWorkplace& place) {
    const auto [h, v] = fPage.YCbCrSubSampling;
    const size_t unitBytes = size_t(h * v + 2), units = size_t(DivideUp(fBlockWidth, h));
    place.Stored.resize(units * unitBytes);
    place.Samples.resize(units * size_t(h) * 3);
    for (int top = 0; top < block.Rows; top += v) {
        bool isComplete = true;
        for (size_t at = 0; at < place.Stored.size(); at += size_t(fRowForm.Bytes))
            isComplete &= place.Planes[0]->NextRow(place.Stored.data() + at);
        for (int y = 0; y < v && top + y < block.Rows; ++y) {
            uint8_t* pixel = place.Samples.data();
            const uint8_t* unit = place.Stored.data();
            for (size_t i = 0; i < units; ++i, unit += unitBytes)
                for (int x = 0; x < h; ++x, pixel += 3) {
                    pixel[0] = unit[y * h + x];
                    pixel[1] = unit[h * v];
                    pixel[2] = unit[h * v + 1];
                }
            place.Pixels.WriteRow(place.Samples.data(), fBlockWidth, block.Column, block.Row + top + y);
            if (!isComplete)
                return LoseRows(block, top);
            if (!FinishRow(place))
                return;
        }
    }
}

bool TBlockReader::FinishRow(const TWorkplace& place) {
    const int64_t done = ++fRowsDone;
    if (!place.IsCaller)
        return !fProgress.Aborting || !*fProgress.Aborting;
    return NotifyProgressIfChanged(fProgress, int(done * 100 / (fAcross * fPage.ImageHeight)), fPercent);
}

// Fills an area without data: paper becomes white, and everything else black.
void TBlockReader::Clear(int column, int width, int row, int endRow) {
    const int64_t bits = fBitmap.BitCount(), count = std::min(width, fBitmap.Width() - column);
    for (int y = row; y < endRow; ++y)
        std::memset(fBitmap.Scanline(y) + column * bits / 8, bits == 1 ? 0xFF : 0,
                    size_t((count * bits + 7) / 8));
}

// Clears the rest of a block whose data has ended inside row `from`.
void TBlockReader::LoseRows(const TBlock& block, int from) {
    Clear(block.Column, fBlockWidth, block.Row + from + 1, block.Row + block.Rows);
    fRowsDone += block.Rows - from;
    fRowsMissing += block.Rows - from;
}

// Whether blocks are left out, or several are the same one, as large empty areas are stored in these ways.
bool SparesBlocks(const TTIFFReaderContext& page) {
    std::vector<int64_t> offsets = page.BlockOffsets();
    if (int64_t(offsets.size()) <
        DivideUp(page.ImageWidth, page.BlockWidth()) * DivideUp(page.ImageHeight, page.BlockRows()))
        return false;
    std::ranges::sort(offsets);
    return std::ranges::adjacent_find(offsets) != offsets.end();
}

int64_t ExpansionOf(const TTIFFReaderContext& page) {
    constexpr int WidestFax = 1 << 18;
    switch (page.Compression) {
    case tcNone:
        return ExpansionNone;
    case tcHuffman:
    case tcGroup3:
    case tcGroup4:
        return std::min(page.BlockWidth(), WidestFax) + 8; // one bit for a row that is like the one above it
    case tcOldJPEG:
    case tcJPEG:
        return ExpansionJPEG;
    case tcPackBits:
        return ExpansionRunLength;
    case tcAdobeDeflate:
    case tcDeflate:
        return ExpansionDeflate;
    default:
        return ExpansionLZW;
    }
}

}

TImageData TIFFImageData(const TTIFFReaderContext& page) {
    const bool countsBrightness =
        page.IsSubsampled() || page.Compression == tcJPEG || page.Compression == tcOldJPEG;
    const int64_t samples = countsBrightness   ? 1
                            : page.HasPlanes() ? int64_t(page.NeededPlanes().size())
                                               : page.SamplesPerPixel;
    return {page.MainIFD.Stream->Size(), samples * page.BitsPerSample,
            SparesBlocks(page) ? ExpansionUnlimited : ExpansionOf(page)};
}

int64_t ReadTIFFBlocks(TTIFFReaderContext& page, TPXBitmap& bitmap, TProgressRec& progress) {
    return TBlockReader(page, bitmap, progress).ReadAll();
}

}
