// A DCX file consists of a signature, a table of offsets that ends with a zero, and complete PCX pictures.
#include <numeric>

#include "codecs/guard.h"
#include "codecs/simple/pcx.h"
#include "params/io_params.h"
#include "platform/text/text.h"

namespace pixolan {

static constexpr uint32_t DcxSignature = 0x3ADE68B1;
// Limits reading as well as writing: a longer table is cut off here, while DcxWritePages raises an
// exception.
static constexpr size_t MostPages = 1024;

// The stream is just after the signature.
static std::vector<uint32_t> DcxReadPageTable(TStream& stream) {
    std::vector<uint32_t> offsets;
    // A table that ends early, without its zero, is no error; the offsets read so far are kept.
    for (uint32_t offset; offsets.size() < MostPages && stream.TryReadValue(offset) && offset != 0;)
        offsets.push_back(offset);
    return offsets;
}

// Lengths aren't stored: a page ends where the next one in the file begins.
static std::vector<int64_t> DcxPageSizes(std::span<const uint32_t> offsets, int64_t fileSize) {
    // Only larger offsets can end a page, so the order of the table doesn't matter and equal pages
    // get equal sizes. Offsets 500, 100, 100 in a file of 900 bytes give 400, 400, 400.
    std::vector<int64_t> sizes;
    for (uint32_t offset : offsets) {
        int64_t end = fileSize;
        for (uint32_t other : offsets)
            if (other > offset)
                end = std::min<int64_t>(end, other);
        sizes.push_back(end - offset);
    }
    return sizes;
}

namespace {

// Offsets count from Start, not from the beginning of the stream, and Sizes has one entry for each
// of them.
struct TDcxPages {
    int64_t Start = 0; // of the container in its stream
    std::vector<uint32_t> Offsets;
    std::vector<int64_t> Sizes;

    int Count() const { return int(Offsets.size()); }
};

}

static TDcxPages FindPages(TStream& stream) {
    const int64_t start = stream.Position(), size = BytesLeft(stream);
    if (stream.ReadValue<uint32_t>() != DcxSignature)
        throw EImageDataError("DCX", "the file doesn't begin with its signature");
    const std::vector<uint32_t> offsets = DcxReadPageTable(stream);
    // Offsets below the size also make each page at least one byte long.
    if (std::any_of(offsets.begin(), offsets.end(), [=](uint32_t offset) { return offset >= size; }))
        throw EImageDataError("DCX", "a page lies behind the end of the file");
    const std::vector<int64_t> sizes = DcxPageSizes(offsets, size);
    // Equal pages may share their bytes. But a thousand of them would unfold to more pixels than fit into
    // memory.
    constexpr int64_t MostShared = 4;
    // In a file of 1000 bytes, the sizes may add up to 4000.
    if (std::accumulate(sizes.begin(), sizes.end(), int64_t(0)) > MostShared * size)
        throw EImageDataError("DCX", "the pages overlap");
    return {start, offsets, sizes};
}

bool DcxIsValid(TStream& stream) {
    // A failure gives -1, so a container without pages is still valid.
    return PeekStream(stream, false, [&] { return stream.ReadValue<uint32_t>() == DcxSignature; }) &&
           PeekStream(stream, -1, [&] { return FindPages(stream).Count(); }) >= 0;
}

int DcxPageCount(TStream& stream) {
    return PeekStream(stream, 0, [&] {
        // The signature is passed over unchecked, and the offsets aren't compared with the file
        // size.
        stream.ReadValue<uint32_t>();
        return int(DcxReadPageTable(stream).size());
    });
}

void DcxReadPage(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress) {
    RunCodec(progress, [&] {
        const TDcxPages pages = FindPages(stream);
        const int index = params.ImageIndex();
        params.SetImageCount(pages.Count());
        if (index < 0 || index >= pages.Count())
            throw EImageDataError(
                "DCX", FormatTextDot("there is no page %d, the file has %d", index + 1ll, pages.Count()));
        stream.SetPosition(pages.Start + pages.Offsets[size_t(index)]);
        PcxReadStream(stream, bitmap, params, progress, pages.Sizes[size_t(index)]);
        // PcxReadStream has had the same params in between, so the count is set again for the
        // container.
        params.SetImageCount(pages.Count());
    });
}

void DcxWritePages(TStream& stream, std::span<const QByteArray> pages, TProgressRec& progress) {
    RunCodec(progress, [&] {
        if (pages.size() > MostPages)
            throw EImageDataError("DCX", FormatTextDot("a file holds at most %d pages", MostPages));
        std::vector<uint32_t> head = {DcxSignature};
        // The first page follows the signature, the offsets and the closing zero: with 2 pages it
        // begins at (2 + 2) * 4 = 16.
        int64_t offset = int64_t((pages.size() + 2) * sizeof(uint32_t));
        for (const QByteArray& page : pages) {
            // Only the start of a page has to fit, so the last one may reach beyond this limit.
            if (offset > UINT32_MAX)
                throw EImageDataError("DCX", "offsets have no room for a file of more than 4 GB");
            head.push_back(uint32_t(offset));
            offset += page.size();
        }
        head.push_back(0);
        stream.WriteBuffer(head.data(), int64_t(head.size() * sizeof(uint32_t)));
        for (const QByteArray& page : pages)
            stream.WriteBytes(page);
    });
}

void DcxWritePage(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress) {
    RunCodec(progress, [&] {
        const TDcxPages pages = stream.Size() > 0 ? FindPages(stream) : TDcxPages{};
        TMemoryStream page;
        // The new page is encoded into memory first, so a failure here leaves the container as it
        // was.
        if (!RunCodec(progress, [&] { PcxWriteStream(page, bitmap, params, progress); }))
            return;
        std::vector<QByteArray> all;
        // The old pages are all read before writing starts, as their bytes are about to be
        // overwritten. Pages that shared bytes get a copy each.
        for (size_t old = 0; old < pages.Offsets.size(); ++old) {
            stream.SetPosition(pages.Start + pages.Offsets[old]);
            all.push_back(ReadExactly(stream, pages.Sizes[old], "DCX"));
        }
        all.insert(all.begin() + std::clamp(params.ImageIndex(), 0, pages.Count()), page.Bytes());
        stream.SetPosition(pages.Start);
        if (!RunCodec(progress, [&] { DcxWritePages(stream, all, progress); }))
            return;
        // Bytes between the old table and the first page aren't kept, so the new container can be
        // shorter than the old one, whose tail would remain.
        if (stream.Size() > stream.Position())
            stream.SetSize(stream.Position());
    });
}

}
