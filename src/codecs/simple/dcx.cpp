// A DCX file is a signature, a table of offsets that a zero ends, and complete PCX pictures.
#include "codecs/guard.h"
#include "codecs/simple/pcx.h"
#include "params/io_params.h"
#include "platform/text/text.h"

namespace pixolan {

static constexpr uint32_t DcxSignature = 0x3ADE68B1;
static constexpr size_t MostPages = 1024;

// The stream stands behind the signature.
static std::vector<uint32_t> DcxReadPageTable(TStream& stream) {
    std::vector<uint32_t> offsets;
    for (uint32_t offset; offsets.size() < MostPages && stream.TryReadValue(offset) && offset != 0;)
        offsets.push_back(offset);
    return offsets;
}

// Lengths aren't stored: a page reaches up to the one that lies next in the file.
static std::vector<int64_t> DcxPageSizes(std::span<const uint32_t> offsets, int64_t fileSize) {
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
    if (std::any_of(offsets.begin(), offsets.end(), [=](uint32_t offset) { return offset >= size; }))
        throw EImageDataError("DCX", "a page lies behind the end of the file");
    return {start, offsets, DcxPageSizes(offsets, size)};
}

bool DcxIsValid(TStream& stream) {
    return PeekStream(stream, false, [&] { return stream.ReadValue<uint32_t>() == DcxSignature; }) &&
           PeekStream(stream, -1, [&] { return FindPages(stream).Count(); }) >= 0;
}

int DcxPageCount(TStream& stream) {
    return PeekStream(stream, 0, [&] {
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
        params.SetImageCount(pages.Count());
    });
}

// The container with the new page in it.
static QByteArray InsertPage(TStream& source, const TDcxPages& pages, int index, const QByteArray& page) {
    std::vector<uint32_t> table(pages.Offsets.size() + 2);
    const int64_t tableSize = int64_t(table.size() * sizeof(uint32_t));
    TMemoryStream result;
    result.WriteValue(DcxSignature);
    result.WriteBuffer(table.data(), tableSize);
    for (size_t place = 0, old = 0; place + 1 < table.size(); ++place) {
        if (result.Position() > UINT32_MAX)
            throw EImageDataError("DCX", "offsets have no room for a file of more than 4 GB");
        table[place] = uint32_t(result.Position());
        if (int(place) == index) {
            result.WriteBytes(page);
        } else {
            source.SetPosition(pages.Start + pages.Offsets[old]);
            result.CopyFrom(source, pages.Sizes[old++]);
        }
    }
    result.SetPosition(sizeof DcxSignature);
    result.WriteBuffer(table.data(), tableSize);
    return result.Bytes();
}

void DcxWritePage(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress) {
    RunCodec(progress, [&] {
        const TDcxPages pages = stream.Size() > 0 ? FindPages(stream) : TDcxPages{};
        if (pages.Offsets.size() >= MostPages)
            throw EImageDataError("DCX", FormatTextDot("a file holds at most %d pages", MostPages));
        TMemoryStream page;
        if (!RunCodec(progress, [&] { PcxWriteStream(page, bitmap, params, progress); }))
            return;
        const QByteArray container =
            InsertPage(stream, pages, std::clamp(params.ImageIndex(), 0, pages.Count()), page.Bytes());
        stream.SetPosition(pages.Start);
        stream.WriteBytes(container);
        if (stream.Size() > stream.Position())
            stream.SetSize(stream.Position());
    });
}

}
