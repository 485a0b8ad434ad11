/*
 * Reads a TIFF file into a tree of directories, entries, sub-directories and data pieces.
 * ReadTIFFTree takes byte order, version and first offset from the header, and a TTreeReader then
 * follows the chain of pages. For a directory it reads the entries, then the pieces behind offset
 * tags, then the sub-directories by recursion, and at last narrows 64-bit integers, an order on
 * which these steps depend. Values keep the byte order of the file, and the data of pieces stays
 * in the source. Damage is recorded in flags while the readable rest is kept, and a budget shared
 * by the whole tree, fSpare, limits the work.
 */
#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/tiff/tiff_context.h"
#include "codecs/tiff/tiff_tree.h"

namespace pixolan {

// An index out of range and a type without integers, such as a rational, give 0, so callers can't
// tell these from a stored 0.
int64_t TTIFFEntry::Integer(int64_t index, bool littleEndian) const {
    if (index < 0 || index >= Count())
        return 0;
    const char* value = Values.constData() + index * GetTiffDataTypeSize(Type);
    switch (Type) {
    case tdByte:
    case tdAscii:
    case tdUndefined:
        return uint8_t(*value);
    case tdSByte:
        return int8_t(*value);
    case tdShort:
        return TiffNumber<uint16_t>(value, littleEndian);
    case tdSShort:
        return TiffNumber<int16_t>(value, littleEndian);
    case tdLong:
    case tdIFD:
        return TiffNumber<uint32_t>(value, littleEndian);
    case tdSLong:
        return TiffNumber<int32_t>(value, littleEndian);
    case tdLong8:
    case tdSLong8:
    case tdIFD8:
        return TiffNumber<qint64>(value, littleEndian);
    default:
        return 0;
    }
}

int TTIFFDirectory::IndexOf(uint16_t tag) const {
    const auto found = std::ranges::find(Entries, tag, &TTIFFEntry::Tag);
    return found == Entries.end() ? -1 : int(found - Entries.begin());
}

const TTIFFEntry* TTIFFDirectory::Find(uint16_t tag) const {
    const int index = IndexOf(tag);
    return index < 0 ? nullptr : &Entries[size_t(index)];
}

int64_t TTIFFDirectory::Integer(uint16_t tag, bool littleEndian, int64_t otherwise) const {
    const TTIFFEntry* const entry = Find(tag);
    return entry ? entry->Integer(0, littleEndian) : otherwise;
}

void TTIFFDirectory::Remove(uint16_t tag) {
    std::erase_if(Entries, [=](const TTIFFEntry& entry) { return entry.Tag == tag; });
}

// Replaces all entries with this tag. The new one goes to the end, whatever its tag, and pointers
// into Entries may no longer be valid afterwards.
void TTIFFDirectory::Put(TTIFFEntry entry) {
    Remove(entry.Tag);
    Entries.push_back(std::move(entry));
}

static bool HasLongIntegers(uint16_t type) {
    return type == tdLong8 || type == tdSLong8 || type == tdIFD8;
}

// Narrows 64-bit integers to 32 bits, or leaves the entry untouched if a single value doesn't fit.
// 5,000,000,000 would become 705,032,704, which differs, so such an entry keeps its type.
void MakeClassic(TTIFFEntry& entry, bool littleEndian) {
    if (!HasLongIntegers(entry.Type))
        return;
    const bool isSigned = entry.Type == tdSLong8;
    QByteArray values;
    values.reserve(entry.Values.size() / 2);
    for (int64_t i = 0; i < entry.Count(); ++i) {
        const int64_t value = entry.IsPointer() ? 0 : entry.Integer(i, littleEndian); // offsets change
        if (isSigned ? int32_t(value) != value : uint32_t(value) != value)
            return;
        values += TiffBytes(uint32_t(value), littleEndian);
    }
    entry.Values = values;
    entry.Type = isSigned ? tdSLong : entry.Type == tdIFD8 ? tdIFD : tdLong;
}

bool TTIFFTree::IsWhole() const {
    return !IsCutOff && std::ranges::none_of(Pages, &TTIFFDirectory::IsDamaged);
}

namespace {

// Limits the recursion: a directory is read with up to 32 others above it, which makes 33 levels.
constexpr int DeepestNesting = 32;
constexpr uint16_t SubImagesTag = 330, HDPhotoVersion = 444;

class TTreeReader {
public:
    // The budget is computed from fSize, so fSize must stay declared before fSpare. A file of
    // 1,000,000 bytes gets 4,000,000 + 1,048,576 = 5,048,576.
    TTreeReader(const std::shared_ptr<TStream>& source, const TTIFFTree& tree)
        : fSource(source), fSize(source->Size()), fLittleEndian(tree.LittleEndian), fVersion(tree.Version),
          fIsBig(tree.IsOfBigTIFF), fSpare(4 * fSize + (1 << 20)) {}

    // Stops at the directories in `known`, and adds its own to these. Returns false when the chain breaks
    // off.
    bool ReadChain(int64_t offset, std::set<int64_t>& known, TTIFFChain& chain,
                   const std::function<void(int64_t)>& onPage = {});

private:
    bool Afford(int64_t bytes);
    // Subtracts because offset + size could overflow. In a file of 100 bytes, offset 90 with size
    // 10 fits and size 11 doesn't. Size 0 is accepted even at the very end.
    bool Holds(int64_t offset, int64_t size) const {
        return offset >= 0 && size >= 0 && size <= fSize && offset <= fSize - size;
    }
    // Counts of values, and offsets
    int NumberSize() const { return fIsBig ? 8 : 4; }
    int EntrySize() const { return 4 + 2 * NumberSize(); }
    int64_t NumberAt(const char* bytes) const {
        return fIsBig ? TiffNumber<qint64>(bytes, fLittleEndian) : TiffNumber<uint32_t>(bytes, fLittleEndian);
    }
    bool IsWide(const TTIFFEntry& entry) const {
        return fIsBig && (entry.Type == tdLong8 || entry.Type == tdIFD8);
    }
    QByteArray ReadAt(int64_t offset, int64_t size);
    int64_t ReadDirectory(int64_t offset, TTIFFDirectory& directory);
    bool ReadValues(const char* stored, TTIFFEntry& entry);
    bool ReadChains(TTIFFEntry& entry);
    bool ReadPieces(TTIFFDirectory& directory, uint16_t offsetsTag, uint16_t countsTag);
    int64_t ImpliedSize(const TTIFFDirectory& directory, uint16_t tag, int64_t index, int64_t offset);
    int64_t PlainBlockSize(const TTIFFDirectory& directory, int64_t index) const;

    std::shared_ptr<TStream> fSource;
    const int64_t fSize;
    const bool fLittleEndian;
    const uint16_t fVersion;
    const bool fIsBig;
    int64_t fSpare;             // see Afford
    std::vector<int64_t> fOpen; // the directories that lead to the present one
    // Data that is referred to twice is stored once, by offset and size.
    std::map<std::pair<int64_t, int64_t>, QByteArray> fValues;
    std::set<std::pair<int64_t, int64_t>> fPieces;
};

// Counts the bytes of all parts. In a real file the parts hardly overlap, so if they add up to a multiple of
// it, this returns false, and the rest counts as damaged.
bool TTreeReader::Afford(int64_t bytes) {
    // The bytes are deducted even when the answer is no, so once the budget is used up, later
    // requests fail too.
    fSpare -= bytes;
    return fSpare >= 0;
}

QByteArray TTreeReader::ReadAt(int64_t offset, int64_t size) {
    if (!Holds(offset, 0))
        return {};
    fSource->SetPosition(offset);
    return fSource->ReadBytes(size);
}

bool TTreeReader::ReadChain(int64_t offset, std::set<int64_t>& known, TTIFFChain& chain,
                            const std::function<void(int64_t)>& onPage) {
    // A link to a known offset ends the chain without counting as damage: pages at 8 and 200 that
    // link to each other give two pages and true. A directory joins the chain before it is read,
    // so a damaged one stays in it.
    for (; offset != 0 && known.insert(offset).second; offset = ReadDirectory(offset, chain.emplace_back())) {
        if (offset < int64_t(sizeof(TTIFFHeader)) || !Holds(offset, 2) || fSpare < 0)
            return false;
        if (onPage)
            onPage(offset);
    }
    return true;
}

// Returns the offset of the next directory, or -1 when the file ends before that.
int64_t TTreeReader::ReadDirectory(int64_t offset, TTIFFDirectory& directory) {
    const int headSize = fIsBig ? 8 : 2, linkSize = NumberSize();
    const QByteArray head = ReadAt(offset, headSize);
    const int64_t count = head.size() < headSize ? -1
                          : fIsBig               ? NumberAt(head.constData())
                                                 : TiffNumber<uint16_t>(head.constData(), fLittleEndian);
    const int64_t size = std::clamp<int64_t>(count, 0, UINT16_MAX) * EntrySize();
    // fOpen holds the directories above this one, so a directory that leads back to itself isn't
    // entered again. Afford comes last, so that one refused for another reason costs nothing.
    const bool mayRead = size > 0 && count <= UINT16_MAX && int(fOpen.size()) <= DeepestNesting &&
                         std::ranges::count(fOpen, offset) == 0 && Afford(headSize + size + linkSize);
    const QByteArray table = mayRead ? ReadAt(offset + headSize, size + linkSize) : QByteArray();
    // An empty directory is damage among the pages but accepted as a sub-directory. Complete
    // entries count as whole even if the link after them is cut off.
    bool isWhole = (mayRead && table.size() >= size) || (count == 0 && !fOpen.empty());

    const int64_t read = std::min<int64_t>(size, table.size());
    directory.Entries.reserve(size_t(read / EntrySize()));
    for (int64_t at = 0; at + EntrySize() <= read; at += EntrySize())
        if (TTIFFEntry entry; ReadValues(table.constData() + at, entry))
            directory.Entries.push_back(std::move(entry));
        else
            isWhole = false;

    constexpr std::pair<uint16_t, uint16_t> pairs[] = {{273, 279}, {324, 325},     {513, 514},
                                                       {288, 289}, {519, 0},       {520, 0},
                                                       {521, 0},   {48320, 48321}, {48322, 48323}};
    // The last two pairs apply only to HDPhotoVersion. `&=` doesn't short-circuit, so the other
    // pieces are still read after a failure.
    for (const auto& [offsets, counts] : pairs)
        if (offsets < 48320 || fVersion == HDPhotoVersion)
            isWhole &= ReadPieces(directory, offsets, counts);
    // Pieces come before sub-directories: ReadPieces turns strip offsets of type tdIFD into
    // tdLong, as ReadChains would otherwise take the strips for directories.
    fOpen.push_back(offset);
    for (TTIFFEntry& entry : directory.Entries)
        isWhole &= ReadChains(entry);
    fOpen.pop_back();
    // Narrowing has to wait until here, because the steps above still read 64-bit offsets, and
    // MakeClassic replaces those of pointers with zeros.
    for (TTIFFEntry& entry : directory.Entries)
        if (fIsBig && HasLongIntegers(entry.Type)) {
            if (Afford(entry.Values.size()))
                MakeClassic(entry, fLittleEndian);
            else
                isWhole = false;
        }

    // ReadPieces may have appended counts at the end. The sort is stable, so of repeated tags Find
    // still returns the one that came first.
    std::ranges::stable_sort(directory.Entries, {}, &TTIFFEntry::Tag);
    directory.IsDamaged = !isWhole;
    return table.size() == size + linkSize ? NumberAt(table.constData() + size) : -1;
}

bool TTreeReader::ReadValues(const char* stored, TTIFFEntry& entry) {
    const char* const values = stored + 4 + NumberSize();
    const int64_t count = NumberAt(stored + 4), place = NumberAt(values);
    entry = {TiffNumber<uint16_t>(stored, fLittleEndian), TiffNumber<uint16_t>(stored + 2, fLittleEndian)};
    // A value takes at least one byte, so a larger count can't be true. The limit also keeps the
    // product below from overflowing.
    if (count < 0 || count > fSize)
        return false;
    const int64_t size = count * GetTiffDataTypeSize(entry.Type);
    // Small values stand in the entry itself: two shorts fit into the 4 bytes of a classic entry,
    // three don't, and BigTIFF has room for four. A size of 0 with a count above 0 means a type of
    // unknown width.
    if (size <= NumberSize()) {
        entry.Values = QByteArray(values, size);
        return size > 0 || count == 0;
    }
    if (!Holds(place, size))
        return false;
    QByteArray& known = fValues[{place, size}];
    if (known.isEmpty() && Afford(size))
        known = ReadAt(place, size);
    entry.Values = known;
    entry.OldPosition = place;
    return known.size() == size;
}

bool TTreeReader::ReadChains(TTIFFEntry& entry) {
    constexpr uint16_t pointers[] = {SubImagesTag, 400, 34665, 34853, 40965};
    const bool isPointer = entry.Type == tdIFD || (IsWide(entry) && entry.Type == tdIFD8) ||
                           std::ranges::count(pointers, entry.Tag) > 0;
    if (entry.IsPointer() || !isPointer)
        return true;
    if ((GetTiffDataTypeSize(entry.Type) != 4 && !IsWide(entry)) || !Afford(entry.Values.size()))
        return false;
    std::vector<int64_t> offsets;
    for (int64_t i = 0; i < entry.Count(); ++i)
        offsets.push_back(entry.Integer(i, fLittleEndian));
    // Sub-images may be listed, or linked like pages, or both.
    std::set<int64_t> known(offsets.begin(), offsets.end());
    bool isWhole = true;
    // `known` starts with all listed offsets, so a chain stops before a directory that has its own
    // place in the list. If 100 and 200 are listed and 100 links to 200, the result is two chains
    // of one directory.
    for (int64_t offset : offsets) {
        // An offset of 0 gets an empty chain, which keeps chains and values aligned. WriteChain
        // turns it back into 0.
        TTIFFChain& chain = entry.Chains.emplace_back();
        if (offset == 0)
            continue;
        const int64_t next = ReadDirectory(offset, chain.emplace_back());
        if (entry.Tag == SubImagesTag)
            isWhole &= ReadChain(next, known, chain);
        isWhole &= std::ranges::none_of(chain, &TTIFFDirectory::IsDamaged);
    }
    return isWhole;
}

bool TTreeReader::ReadPieces(TTIFFDirectory& directory, uint16_t offsetsTag, uint16_t countsTag) {
    const int index = directory.IndexOf(offsetsTag);
    if (index < 0)
        return true;
    TTIFFEntry& offsets = directory.Entries[size_t(index)];
    const TTIFFEntry* counts = countsTag ? directory.Find(countsTag) : nullptr;
    if ((offsets.Type != tdShort && offsets.Type != tdLong && offsets.Type != tdIFD && !IsWide(offsets)) ||
        !Afford(offsets.Values.size()))
        return false;

    bool isWhole = true, wasCounted = true;
    QByteArray sizes, longOffsets;
    for (int64_t i = 0; i < offsets.Count(); ++i) {
        const int64_t offset = offsets.Integer(i, fLittleEndian);
        int64_t size = counts ? counts->Integer(i, fLittleEndian) : 0;
        if (size == 0 && offset != 0) {
            size = fSpare < 0 ? -1 : ImpliedSize(directory, offsetsTag, i, offset);
            wasCounted = false;
        } else if (offset != 0 && (offsetsTag == 273 || offsetsTag == 324)) {
            // Readers take whole rows of uncompressed pixels, whatever the count says.
            const int64_t read =
                fSpare < 0 ? 0 : std::min(ImpliedSize(directory, offsetsTag, i, offset), fSize - offset);
            // If the count says 1,000 bytes but the rows take 3,000, the piece gets 3,000 and the
            // counts are rewritten. For compressed data ImpliedSize gives -1, so the count stands.
            wasCounted &= read <= size;
            size = std::max(size, read);
        }
        if (!Holds(offset, size) || size > UINT32_MAX ||
            (fPieces.insert({offset, size}).second && !Afford(size))) {
            isWhole = false;
            // The piece is cut to what the file holds: at offset 900 of 1,000 bytes, a size of 300
            // becomes 100. It stays in the list, so pieces and offsets still match.
            size = fSpare < 0 ? 0 : std::clamp<int64_t>(size, 0, std::max<int64_t>(fSize - offset, 0));
        }
        offsets.Pieces.push_back({fSource, offset, size});
        longOffsets += TiffBytes(uint32_t(offset), fLittleEndian);
        sizes += TiffBytes(uint32_t(size), fLittleEndian);
    }
    offsets.Type = tdLong;
    offsets.Values = longOffsets;
    // Put must come last, as it moves entries and so invalidates `offsets` and `counts`.
    if (countsTag && !wasCounted)
        directory.Put({countsTag, tdLong, sizes});
    return isWhole;
}

// Returns the size of a piece for which the file has no count, or -1 when it can't be known.
int64_t TTreeReader::ImpliedSize(const TTIFFDirectory& directory, uint16_t tag, int64_t index,
                                 int64_t offset) {
    constexpr int QuantizationTable = 64, CodeLengths = 16;
    switch (tag) {
    case 273:
    case 324:
        // Finding tags takes longer in a large directory, so it is charged for each piece: 128
        // entries cost 2, fewer than 64 nothing.
        return Afford(int64_t(directory.Entries.size()) / 64) ? PlainBlockSize(directory, index) : -1;
    case 513: {
        if (index > 0 || !Holds(offset, 2))
            return -1;
        fSource->SetPosition(offset);
        const int64_t length = GetJpegStreamLength(*fSource);
        return Afford(length) ? length : -1;
    }
    case 519:
        return QuantizationTable;
    case 520:
    case 521: {
        // A Huffman table starts with 16 counts, one for each code length, followed by as many
        // symbols as they add up to. Counts that add up to 12 give 28 bytes.
        int64_t size = CodeLengths;
        for (char symbols : ReadAt(offset, CodeLengths))
            size += uint8_t(symbols);
        return size;
    }
    default:
        return -1;
    }
}

int64_t TTreeReader::PlainBlockSize(const TTIFFDirectory& directory, int64_t index) const {
    auto number = [&](uint16_t tag, int64_t otherwise, int item = 0) {
        const TTIFFEntry* entry = directory.Find(tag);
        const int64_t value = entry ? entry->Integer(item, fLittleEndian) : 0;
        return double(value > 0 ? value : otherwise);
    };
    if (number(259, tcNone) != double(tcNone))
        return -1;
    const bool hasPlanes = number(284, 1) == 2;
    const double height = number(257, 1);
    double width = number(322, int64_t(number(256, 0))), samples = hasPlanes ? 1 : number(277, 1),
           rows = number(323, 0);
    // The last strip may be shorter. 100 rows in strips of 30 make 4 strips, and index 3 has 100 -
    // 90 = 10 rows. The remainder starts anew with each colour plane, so index 7 has 10 rows too.
    if (rows == 0) {
        const double stripRows = std::min(number(278, UINT32_MAX), height);
        rows =
            std::min(stripRows, height - std::fmod(double(index), std::ceil(height / stripRows)) * stripRows);
    }
    // Subsampled pixels come in blocks of across * down luma and two chroma samples. 640 x 480
    // pixels at 2 x 2 and 8 bits make rows of 320 * 6 = 1,920 bytes, and 240 such rows take
    // 460,800.
    if (number(262, 0) == double(tpYCbCr) && !hasPlanes) {
        const double across = number(530, 2), down = number(530, 2, 1);
        width = std::ceil(width / across);
        rows = std::ceil(rows / down);
        samples = across * down + 2;
    }
    // Rows are padded to whole bytes: 10 pixels of 1 bit take 2. Doubles keep the product of large
    // values from overflowing before the range is checked.
    const double size = std::ceil(width * samples * number(258, 1) / 8) * rows;
    return size > 0 && size <= UINT32_MAX ? int64_t(size) : -1;
}

}

// Returns nothing only if the header is too short or names no byte order. Otherwise there is a
// tree, damaged or not, and IsWhole tells which.
std::optional<TTIFFTree> ReadTIFFTree(const std::shared_ptr<TStream>& source,
                                      const std::function<void(int64_t)>& onPage) {
    source->SetPosition(0);
    const QByteArray header = source->ReadBytes(sizeof(TTIFFHeader));
    if (header.size() != sizeof(TTIFFHeader) || (!header.startsWith("II") && !header.startsWith("MM")))
        return {};
    TTIFFTree tree;
    tree.LittleEndian = header[0] == 'I';
    tree.Version = TiffNumber<uint16_t>(header.constData() + 2, tree.LittleEndian);
    int64_t first = TiffNumber<uint32_t>(header.constData() + 4, tree.LittleEndian);
    // The tree then carries the classic version, and IsOfBigTIFF alone tells where it came from.
    // An incomplete offset becomes -1, which makes ReadChain fail and sets IsCutOff.
    if (tree.Version == BigTiffVersion) { // the size of offsets stands before the first one
        tree.IsOfBigTIFF = true;
        tree.Version = TiffVersion;
        const QByteArray offset = source->ReadBytes(8);
        first = offset.size() == 8 ? TiffNumber<qint64>(offset.constData(), tree.LittleEndian) : -1;
    }
    std::set<int64_t> known;
    tree.IsCutOff = !TTreeReader(source, tree).ReadChain(first, known, tree.Pages, onPage);
    return tree;
}

}
