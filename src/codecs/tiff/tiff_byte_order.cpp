// Converts directories and pages from one byte order to the other.
#include <algorithm>
#include <atomic>
#include <mutex>

#include "codecs/coding/deflate.h"
#include "codecs/coding/pack_bits.h"
#include "codecs/guard.h"
#include "codecs/jobs.h"
#include "codecs/tiff/tiff_context.h"
#include "codecs/tiff/tiff_imagej.h"
#include "codecs/tiff/tiff_lzw.h"
#include "codecs/tiff/tiff_tree.h"
#include "foundation/tasks/thread_pool.h"

namespace pixolan {

void SwapByteOrder(TTIFFDirectory& directory, TTIFFTurnedValues& turned) {
    constexpr uint16_t IptcRecords = 33723, UserComment = 37510;
    const auto turn = [&](uint16_t type, const QByteArray& values) {
        auto& [before, after] = turned[{values.constData(), values.size(), type}];
        if (before.isEmpty()) {
            before = values;
            after = SwapTiffValues(type, values);
        }
        return after;
    };
    std::optional<TImageJItems> items = ReadImageJItems(directory);
    for (TTIFFEntry& entry : directory.Entries) {
        // These bytes are usually declared as numbers.
        if (entry.Tag != IptcRecords)
            entry.Values = turn(entry.Type, entry.Values);
        if (entry.Tag == UserComment && entry.Values.startsWith("UNICODE"))
            entry.Values = entry.Values.left(8) + SwapTiffValues(tdShort, entry.Values.mid(8));
        for (TTIFFChain& chain : entry.Chains)
            for (TTIFFDirectory& inner : chain)
                SwapByteOrder(inner, turned);
    }
    if (items) {
        SwapByteOrder(*items);
        PutImageJItems(directory, *items);
    }
}

namespace {

// Swaps the samples in the strips or tiles of one page.
class TSampleSwapper {
public:
    // `sampleType` is any type that has the size of a sample.
    TSampleSwapper(int64_t compression, uint16_t sampleType)
        : fCompression(compression), fSampleType(sampleType) {}

    // Returns false when the blocks hold more than a real page does.
    bool Swap(std::vector<TTIFFPiece>& pieces, int threads);

private:
    template <typename TDecoder>
    QByteArray ReadAll(TDecoder decoder);
    QByteArray Unpack(const QByteArray& packed);
    QByteArray Pack(const QByteArray& samples) const; // runs of bytes stay unpacked

    const int64_t fCompression;
    const uint16_t fSampleType;
    std::mutex fSourceLock;
    std::atomic<int64_t> fRoom = UINT32_MAX; // for unpacked bytes
};

bool TSampleSwapper::Swap(std::vector<TTIFFPiece>& pieces, int threads) {
    RunJobs(threads, std::ssize(pieces), [&](int, int64_t job) {
        TTIFFPiece& piece = pieces[size_t(job)];
        if (piece.Size == 0)
            return true;
        std::unique_lock lock(fSourceLock);
        piece.Source->SetPosition(piece.Offset);
        const QByteArray packed = piece.Source->ReadBytes(piece.Size);
        lock.unlock();
        const QByteArray swapped = Pack(SwapTiffValues(fSampleType, Unpack(packed)));
        piece = {std::make_shared<TMemoryStream>(swapped), 0, swapped.size()};
        return fRoom > 0;
    });
    return fRoom > 0;
}

template <typename TDecoder>
QByteArray TSampleSwapper::ReadAll(TDecoder decoder) {
    constexpr int64_t Portion = 1 << 20;
    QByteArray bytes;
    for (int64_t got = Portion; got == Portion && fRoom > 0; fRoom -= got) {
        const int64_t size = bytes.size();
        bytes.resize(size + Portion);
        got = decoder.Read(reinterpret_cast<uint8_t*>(bytes.data()) + size, Portion);
        bytes.resize(size + got);
    }
    return bytes;
}

// The size of the result isn't known: if there is room left, everything has been unpacked.
QByteArray UnpackRuns(std::span<const uint8_t> packed) {
    for (size_t room = 2 * packed.size() + 1;; room *= 2) {
        QByteArray samples(qsizetype(room), Qt::Uninitialized);
        std::span left = packed;
        const int64_t size = DecodePackBits(left, {reinterpret_cast<uint8_t*>(samples.data()), room});
        if (size < samples.size())
            return samples.left(size);
    }
}

QByteArray TSampleSwapper::Unpack(const QByteArray& packed) {
    const auto* data = reinterpret_cast<const uint8_t*>(packed.constData());
    if (fCompression == tcLZW)
        return ReadAll(TTIFFLZWDecoder(data, packed.size()));
    if (IsDeflate(fCompression))
        return ReadAll(TInflater(data, packed.size()));
    const QByteArray samples =
        fCompression == tcPackBits ? UnpackRuns({data, size_t(packed.size())}) : packed;
    fRoom -= samples.size();
    return samples;
}

QByteArray TSampleSwapper::Pack(const QByteArray& samples) const {
    constexpr int UsualLevel = 6;
    const std::span bytes(reinterpret_cast<const uint8_t*>(samples.constData()), size_t(samples.size()));
    if (IsDeflate(fCompression))
        return TDeflater(UsualLevel).Compress(bytes);
    if (fCompression != tcLZW)
        return samples;
    TMemoryStream codes;
    std::atomic<bool> hasFailed = false;
    TTIFFLZWEncoder encoder(codes, hasFailed);
    encoder.Write(bytes.data(), samples.size());
    encoder.Finish();
    if (hasFailed)
        throw std::bad_alloc();
    return codes.Bytes();
}

constexpr uint16_t Compression = 259;

// Returns a value of a big-endian directory, for tags that are 1 when they are missing.
int64_t ValueOf(const TTIFFDirectory& directory, uint16_t tag) {
    return directory.Integer(tag, /*littleEndian=*/false, 1);
}

// Returns the number type that has the size of a big-endian page's samples; 0 if the samples are the same in
// any file, and nothing if their size or compression is unusual.
std::optional<uint16_t> SampleTypeToSwap(const TTIFFDirectory& page) {
    constexpr uint16_t BitsPerSample = 258, FillOrder = 266, Predictor = 317;
    constexpr int64_t FloatPredictor = 3;
    const int64_t bits = ValueOf(page, BitsPerSample), compression = ValueOf(page, Compression);
    const bool isPredictable = compression == tcLZW || IsDeflate(compression);
    // JPEG has an order of its own, and this predictor puts the highest bytes first in any file.
    if (bits <= 8 || compression == tcJPEG || compression == tcOldJPEG ||
        (isPredictable && ValueOf(page, Predictor) == FloatPredictor))
        return 0;
    const bool isPlain = compression == tcNone || compression == tcPackBits;
    const uint16_t type = bits == 16 ? tdShort : bits == 32 ? tdLong : bits == 64 ? tdDouble : 0;
    return type != 0 && (isPredictable || isPlain) && ValueOf(page, FillOrder) == 1 ? std::optional(type)
                                                                                    : std::nullopt;
}

// The differences that a predictor leaves are swapped in the same way as samples.
bool SwapSamples(TTIFFDirectory& page) {
    constexpr uint16_t Width = 256, Height = 257;
    constexpr std::pair<uint16_t, uint16_t> Tables[] = {{273, 279}, {324, 325}};
    const uint16_t type = SampleTypeToSwap(page).value_or(0);
    if (type == 0)
        return true;
    const int64_t compression = ValueOf(page, Compression);
    const int threads = GetImageProcThreadCount(int(ValueOf(page, Width)), int(ValueOf(page, Height)));
    TSampleSwapper swapper(compression, type);
    for (const auto& [offsets, counts] : Tables) {
        const int index = page.IndexOf(offsets);
        if (index < 0)
            continue;
        std::vector<TTIFFPiece>& pieces = page.Entries[size_t(index)].Pieces;
        if (!swapper.Swap(pieces, threads))
            return false;
        QByteArray sizes;
        for (const TTIFFPiece& piece : pieces)
            sizes += TiffBytes(uint32_t(piece.Size), false);
        page.Put({counts, tdLong, sizes});
    }
    if (compression == tcPackBits)
        page.Put({Compression, tdShort, TiffBytes(uint16_t(tcNone), false)});
    return true;
}

// Swaps the samples of a page and of all directories that belong to it.
bool SwapAllSamples(TTIFFDirectory& directory) {
    for (TTIFFEntry& entry : directory.Entries)
        for (TTIFFChain& chain : entry.Chains)
            if (!std::ranges::all_of(chain, SwapAllSamples))
                return false;
    return SwapSamples(directory);
}

}

// Refuses maker notes, as nobody knows which of their bytes are numbers.
bool CanBeLittleEndian(const TTIFFDirectory& page) {
    constexpr uint16_t MakerNote = 37500;
    return !page.Find(MakerNote) && SampleTypeToSwap(page) &&
           std::ranges::all_of(page.Entries, [](const TTIFFEntry& entry) {
               return std::ranges::all_of(entry.Chains, [](const TTIFFChain& chain) {
                   return std::ranges::all_of(chain, CanBeLittleEndian);
               });
           });
}

bool MakeLittleEndian(TTIFFDirectory& page, TTIFFTurnedValues& turned) {
    if (!CanBeLittleEndian(page) || !SwapAllSamples(page))
        return false;
    SwapByteOrder(page, turned);
    return true;
}

}
