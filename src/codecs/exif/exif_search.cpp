// Finds EXIF data in files whose own structure isn't known, mostly those of cameras.
#include "bitmap/pxxBitmaps.h"
#include "codecs/guard.h"
#include "codecs/metadata_blocks.h"
#include "codecs/tiff/tiff.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"
#include "params/tiff/tiff_bytes.h"
#include "platform/budget.h"

namespace pixolan {

static constexpr int HeaderSize = sizeof(TTIFFHeader);

// Returns the offset of the first directory if the bytes are a TIFF header, or what some cameras write
// instead; else -1.
static int64_t FirstDirectory(const char* header, int64_t streamSize) {
    if (header[0] != header[1] || (header[0] != 'I' && header[0] != 'M'))
        return -1;
    const auto magic = TiffNumber<uint16_t>(header + 2, header[0] == 'I');
    const int64_t offset = TiffNumber<uint32_t>(header + 4, header[0] == 'I');
    return (magic == TiffVersion || magic == 0x4F52 || magic == 0x5352) && offset < streamSize ? offset : -1;
}

// Returns the position of the first header that points to something like a directory, at `position` or a
// little after it, or -1.
static int64_t FindHeaderNear(TStream& stream, int64_t position, int64_t streamSize) {
    constexpr int Reach = 128, MostEntries = 8191;
    stream.SetPosition(position);
    const QByteArray bytes = stream.ReadBytes(Reach + HeaderSize - 1);
    for (qsizetype at = 0; at + HeaderSize <= bytes.size(); ++at) {
        const int64_t offset = FirstDirectory(bytes.constData() + at, streamSize);
        if (offset < 0)
            continue;
        for (int64_t origin : {int64_t(0), int64_t(position + at)}) {
            stream.SetPosition(origin + offset);
            const QByteArray count = stream.ReadBytes(2);
            const int entries =
                count.size() == 2 ? TiffNumber<uint16_t>(count.constData(), bytes[at] == 'I') : 0;
            if (entries >= 1 && entries <= MostEntries)
                return position + at;
        }
    }
    return -1;
}

int64_t FindExifInStream(TStream& stream) {
    return PeekStream<int64_t>(stream, -1, [&] {
        constexpr int64_t ChunkSize = 128 << 10;
        const int64_t start = stream.Position(), size = stream.Size();
        int64_t unnamed = FindHeaderNear(stream, start, size);
        if (unnamed >= 0)
            return unnamed;
        TBudget candidates(1000); // no camera's file has more than a few
        // Chunks overlap, so that no header is cut in two.
        for (int64_t position = start; position < size; position += ChunkSize) {
            stream.SetPosition(position);
            const QByteArray chunk = stream.ReadBytes(ChunkSize + HeaderSize - 1);
            for (qsizetype at = 0; at + HeaderSize <= chunk.size(); ++at) {
                const char* bytes = chunk.constData() + at;
                const bool isNamed = std::memcmp(bytes, "Exif", 5) == 0;
                if (!isNamed && FirstDirectory(bytes, size) < 0)
                    continue;
                if (!candidates.Take(1))
                    return unnamed;
                const int64_t found = FindHeaderNear(stream, position + at, size);
                if (found >= 0 && isNamed)
                    return found;
                if (found >= 0)
                    unnamed = found;
            }
        }
        return unnamed;
    });
}

bool ReadExifTiffBlock(TStream& stream, TIOParams& params, bool readXMP) {
    const int64_t start = stream.Position();
    // Returns false when the page can't be read.
    auto read = [&](int index, TPXBitmap* bitmap, TIOParams& page) {
        TSilentProgress progress;
        int pageCount = 0;
        page.SetImageIndex(index);
        TiffReadStream(stream, bitmap, page, progress, pageCount, nullptr,
                       {.OffsetsFromHere = true, .IsExifThumb = true, .IsEXIFData = true});
        stream.SetPosition(start);
        return !progress.HasFailed && (!bitmap || !bitmap->IsEmpty());
    };

    params.SetEXIF_Bitmap(nullptr);
    TIOParams block;
    if (!read(0, nullptr, block))
        return false;
    CopyExifFields(block, params, false);
    params.SetEXIF_Orientation(block.EXIF_Orientation());
    params.EXIF_HasEXIFData = true;
    if (readXMP)
        params.SetXMP_Info(block.XMP_Info());

    // The thumbnail is the smaller of the first two pages.
    std::unique_ptr<TPXBitmap> pages[2];
    const bool beginsWithPicture = block.Width > 0 || block.TIFF_Compression == ioTIFF_OLDJPEG;
    for (int index = beginsWithPicture ? 0 : 1; index < std::min(block.ImageCount(), 2); ++index) {
        TIOParams page;
        page.GetMetaData = page.TIFF_EnableAdjustOrientation = false;
        pages[index] = std::make_unique<TPXBitmap>();
        if (!read(index, pages[index].get(), page))
            pages[index].reset();
    }
    for (int index : {0, 1})
        if (auto& page = pages[index], &other = pages[1 - index];
            page && (!other || page->Width() < other->Width()) && !page->IsAllBlack()) {
            ApplyExifOrientation(*page, params.EXIF_Orientation());
            params.SetEXIF_Bitmap(std::move(page));
            break;
        }
    return true;
}

}
