#include <algorithm>

#include "codecs/guard.h"
#include "codecs/tiff/tiff_description.h"
#include "codecs/tiff/tiff_tree.h"
#include "params/exif/maker_note.h"
#include "params/shifted_stream.h"

namespace pixolan {

namespace {

constexpr uint16_t JPEGStreamTag = 513, ExifTag = 34665, MakerNoteTag = 37500;

// Writes directories, each followed by what it points to.
class TTreeWriter {
public:
    // Offsets count from `base`.
    TTreeWriter(TStream& stream, int64_t base, bool littleEndian, TTIFFWrittenParts& written)
        : fStream(stream, base), fLittleEndian(littleEndian), fWritten(written) {}

    // Keeps the values of this entry at their old place, and writes everything else around them.
    void KeepPlaceOf(const TTIFFEntry& entry) {
        fKeptStart = entry.OldPosition;
        fKeptEnd = entry.OldPosition + entry.Values.size();
    }
    // The header points to the first page, which may begin after an entry that has kept its place.
    void WriteFile(uint16_t version, std::span<const TTIFFDirectory> pages,
                   const std::function<void(int)>& onPage) {
        fStream.WriteBytes(TiffHeaderBytes(fLittleEndian, version, 0));
        TTIFFTree stack{.LittleEndian = fLittleEndian};
        if (!pages.empty() && IsOfStackOfImageJ(pages[0])) {
            stack.Pages.assign(pages.begin(), pages.end());
            if (WritePlanes(stack.Pages))
                CountPlanes(stack);
            pages = stack.Pages;
        }
        const uint32_t first = WriteChain(pages, onPage);
        const int64_t end = fStream.Position();
        fStream.SetPosition(0);
        fStream.WriteBytes(TiffHeaderBytes(fLittleEndian, version, first));
        fStream.SetPosition(end);
    }
    // Returns the offset of the first directory, or 0 without one.
    uint32_t WriteChain(std::span<const TTIFFDirectory> chain, const std::function<void(int)>& onPage = {});
    uint32_t WriteValues(const TTIFFEntry& entry, const QByteArray& values);

private:
    uint32_t Here(int64_t bytesToCome = 0) const;
    uint32_t EvenPosition(int64_t bytesToCome);
    void SkipKeptPlace(int64_t bytesToCome);
    QByteArray WriteEntries(const TTIFFDirectory& directory);
    QByteArray WriteTargets(const TTIFFEntry& entry, const TTIFFDirectory& directory);
    uint32_t WritePiece(const TTIFFPiece& piece);
    bool WritePlanes(TTIFFChain& pages);

    TShiftedStream fStream;
    bool fLittleEndian;
    int64_t fKeptStart = 0, fKeptEnd = 0;
    TTIFFWrittenParts& fWritten;
};

uint32_t TTreeWriter::Here(int64_t bytesToCome) const {
    const int64_t position = fStream.Position();
    if (position + bytesToCome > UINT32_MAX)
        throw EImageDataError("TIFF", "the file would be longer than the 4 GB that its offsets reach");
    return uint32_t(position);
}

void TTreeWriter::SkipKeptPlace(int64_t bytesToCome) {
    const int64_t here = fStream.Position();
    if (here < fKeptEnd && here + bytesToCome > fKeptStart)
        fStream.SetPosition(fKeptEnd);
}

uint32_t TTreeWriter::EvenPosition(int64_t bytesToCome) {
    SkipKeptPlace(bytesToCome + 1);
    if (Here() % 2 != 0)
        fStream.WriteValue(uint8_t(0));
    return Here();
}

static int64_t TableSize(const TTIFFDirectory& directory) {
    return 2 + int64_t(directory.Entries.size() * sizeof(TTIFFTAG)) + 4;
}

uint32_t TTreeWriter::WriteChain(std::span<const TTIFFDirectory> chain,
                                 const std::function<void(int)>& onPage) {
    const uint32_t first = chain.empty() ? 0 : EvenPosition(TableSize(chain[0]));
    for (size_t i = 0; i < chain.size(); ++i) {
        const size_t count = chain[i].Entries.size();
        if (count > UINT16_MAX)
            throw EImageDataError("TIFF", "a directory has too many entries");
        const uint32_t start = Here();
        fStream.WriteBytes(QByteArray(TableSize(chain[i]), '\0'));
        const QByteArray entries = WriteEntries(chain[i]);
        const uint32_t next = i + 1 < chain.size() ? EvenPosition(TableSize(chain[i + 1])) : 0, end = Here();
        fStream.SetPosition(start);
        fStream.WriteBytes(TiffBytes(uint16_t(count), fLittleEndian) + entries +
                           TiffBytes(next, fLittleEndian));
        fStream.SetPosition(end);
        if (onPage)
            onPage(int(i));
    }
    return first;
}

// Writes the values that don't fit into the entries, and returns the entries.
QByteArray TTreeWriter::WriteEntries(const TTIFFDirectory& directory) {
    std::vector<const TTIFFEntry*> sorted;
    for (const TTIFFEntry& entry : directory.Entries)
        sorted.push_back(&entry);
    std::ranges::stable_sort(sorted, {}, &TTIFFEntry::Tag);
    QByteArray table;
    for (const TTIFFEntry* entry : sorted) {
        const QByteArray values = entry->IsPointer() ? WriteTargets(*entry, directory) : entry->Values;
        table += TiffBytes(entry->Tag, fLittleEndian) + TiffBytes(entry->Type, fLittleEndian) +
                 TiffBytes(uint32_t(entry->Count()), fLittleEndian);
        table += values.size() <= 4 ? values.leftJustified(4, '\0')
                                    : TiffBytes(WriteValues(*entry, values), fLittleEndian);
    }
    return table;
}

// Writes the data that an entry points to, and returns the new offsets. Strips and tables of old JPEG pages
// may lie inside the page's whole datastream.
QByteArray TTreeWriter::WriteTargets(const TTIFFEntry& entry, const TTIFFDirectory& directory) {
    const TTIFFEntry* jpeg = entry.Pieces.empty() ? nullptr : directory.Find(JPEGStreamTag);
    const TTIFFPiece whole = jpeg && !jpeg->Pieces.empty() ? jpeg->Pieces[0] : TTIFFPiece();
    QByteArray offsets;
    for (const TTIFFPiece& piece : entry.Pieces) {
        const int64_t inside = piece.Offset - whole.Offset;
        const bool isInside = piece.Size > 0 && piece.Source == whole.Source && inside >= 0 &&
                              inside + piece.Size <= whole.Size;
        offsets +=
            TiffBytes(isInside ? uint32_t(WritePiece(whole) + inside) : WritePiece(piece), fLittleEndian);
    }
    for (const TTIFFChain& chain : entry.Chains)
        offsets += TiffBytes(WriteChain(chain), fLittleEndian);
    return offsets;
}

uint32_t TTreeWriter::WritePiece(const TTIFFPiece& piece) {
    if (piece.Size == 0)
        return 0;
    const auto [known, isNew] = fWritten.Pieces[piece.Source].try_emplace({piece.Offset, piece.Size});
    if (isNew) {
        SkipKeptPlace(piece.Size);
        known->second = Here(piece.Size);
        piece.Source->SetPosition(piece.Offset);
        fStream.CopyFrom(*piece.Source, piece.Size);
    }
    return known->second;
}

// Writes the pixels of all pages one directly after the other. Otherwise, ImageJ doesn't show the labels of
// its slices, and stops at a page that shares its pixels with one before it. But it then also reads all pages
// like the first one. Returns false if something lies between them, or if pages still share their pixels.
bool TTreeWriter::WritePlanes(TTIFFChain& pages) {
    constexpr uint16_t StripOffsets = 273;
    // Shared pixels may take as much again as the whole file, plus this. Thousands of pages can share them.
    constexpr int64_t AlwaysRepeated = 256 << 20, LongestFile = 4'000'000'000, MemoryOfPiece = 256;
    int64_t end = fStream.Position(), repeated = 0;
    bool areTogether = true;
    for (TTIFFDirectory& page : pages) {
        const int index = page.IndexOf(StripOffsets);
        if (index < 0)
            continue;
        for (TTIFFPiece& strip : page.Entries[size_t(index)].Pieces) {
            int64_t place = WritePiece(strip);
            const int64_t file = strip.Source->Size(), more = repeated + strip.Size + MemoryOfPiece;
            if (place < end && more <= std::min(AlwaysRepeated + file, LongestFile - file)) {
                repeated = more;
                // With another owner, the stream counts as another source.
                strip.Source =
                    std::shared_ptr<TStream>(strip.Source.get(), [owner = strip.Source](TStream*) {});
                place = WritePiece(strip);
            }
            areTogether &= place == end;
            end += strip.Size;
        }
    }
    return areTogether;
}

uint32_t TTreeWriter::WriteValues(const TTIFFEntry& entry, const QByteArray& values) {
    std::pair<QByteArray, uint32_t> unshared;
    auto& [bytes, position] =
        entry.IsPointer() ? unshared : fWritten.Values[{values.constData(), values.size()}];
    if (position != 0)
        return position;
    bytes = values;
    const auto noteAt = [&](int64_t newPosition) {
        TMemoryStream note(values);
        TShiftedStream atOldPosition(note, -entry.OldPosition);
        TPXTagsHandlerRelocator(atOldPosition, entry.OldPosition, newPosition - entry.OldPosition,
                                fLittleEndian)
            .Relocate();
        return note.Bytes();
    };
    const bool isReadNote = entry.Tag == MakerNoteTag && entry.OldPosition != 0;
    if (isReadNote && entry.OldPosition == fKeptStart) {
        const int64_t end = fStream.Position();
        fStream.SetPosition(fKeptStart);
        fStream.WriteBytes(noteAt(fKeptStart));
        fStream.SetPosition(end);
        return position = uint32_t(fKeptStart);
    }
    // Repeated values may take as much as the rest of the file, plus this.
    constexpr int64_t AlwaysRepeated = 16 << 20;
    TTIFFWrittenParts::TLast& last = fWritten.Last[entry.Tag];
    if (last.Values == values && last.OldPosition == entry.OldPosition) {
        const int64_t repeated = fWritten.Repeated + values.size();
        if (repeated > AlwaysRepeated + fStream.Position() - fWritten.Repeated)
            return position = last.Position;
        fWritten.Repeated = repeated;
    }
    position = EvenPosition(values.size());
    last = {values, entry.OldPosition, position};
    fStream.WriteBytes(isReadNote ? noteAt(position) : values);
    return position;
}

}

// Returns the maker note in the EXIF directory of a page; nullptr when there is none, or when it fits into
// its entry.
static const TTIFFEntry* FindMakerNote(const TTIFFDirectory& page) {
    const TTIFFEntry* exif = page.Find(ExifTag);
    const bool hasDirectory = exif && !exif->Chains.empty() && !exif->Chains[0].empty();
    const TTIFFEntry* note = hasDirectory ? exif->Chains[0][0].Find(MakerNoteTag) : nullptr;
    return note && note->OldPosition >= int64_t(sizeof(TTIFFHeader)) ? note : nullptr;
}

void WriteTIFFTree(TStream& stream, const TTIFFTree& tree, std::span<const TTIFFDirectory> pages,
                   const std::function<void(int)>& onPage) {
    TTIFFWrittenParts written;
    TTreeWriter writer(stream, stream.Position(), tree.LittleEndian, written);
    if (const TTIFFEntry* note = tree.NotesStay && !pages.empty() ? FindMakerNote(pages[0]) : nullptr)
        writer.KeepPlaceOf(*note);
    writer.WriteFile(tree.Version, pages, onPage);
}

void WriteBareTIFFDirectory(TStream& stream, const TTIFFDirectory& directory, bool littleEndian) {
    TTIFFWrittenParts written;
    TTreeWriter(stream, stream.Position(), littleEndian, written).WriteChain({&directory, 1});
}

uint32_t WriteTIFFSubdirectory(TStream& stream, const TTIFFDirectory& directory, bool littleEndian,
                               TTIFFWrittenParts& written) {
    return TTreeWriter(stream, 0, littleEndian, written).WriteChain({&directory, 1});
}

uint32_t WriteTIFFValues(TStream& stream, const TTIFFEntry& entry, TTIFFWrittenParts& written) {
    return TTreeWriter(stream, 0, true, written).WriteValues(entry, entry.Values);
}

}
