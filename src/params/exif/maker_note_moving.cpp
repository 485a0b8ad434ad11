#include "params/exif/maker_note_moving.h"

#include "params/tiff/tiff_bytes.h"

namespace pixolan {

namespace {

// Reads the old bytes and writes into a copy, so that a part to which two entries point is changed only once.
class TNoteMover {
public:
    TNoteMover(const QByteArray& note, const TMakerNoteLayout& layout, int64_t shift)
        : fOld(note), fNew(note), fLayout(layout), fShift(shift) {}

    QByteArray Move() {
        if (MoveDirectory(fLayout.Directory, true))
            MoveFooter();
        return fNew;
    }

private:
    bool Holds(int64_t at, int64_t size) const { return at >= 0 && at + size <= fOld.size(); }
    template <typename T>
    T Get(int64_t at) const {
        return TiffNumber<T>(fOld.constData() + at, fLayout.LittleEndian);
    }
    void Put(int64_t at, const QByteArray& bytes) { std::ranges::copy(bytes, fNew.begin() + at); }
    void PutOffset(int64_t at) {
        Put(at, TiffBytes(uint32_t(Get<uint32_t>(at) + fShift), fLayout.LittleEndian));
    }

    bool MoveDirectory(int64_t at, bool isMain);
    void MoveRicohDirectory(int64_t at);
    void MoveEntry(int64_t at, bool isMain);
    void MoveFooter();
    bool NamesDirectory(uint16_t tag) const;
    bool NamesPreview(uint16_t tag) const;

    const QByteArray& fOld;
    QByteArray fNew;
    const TMakerNoteLayout fLayout;
    const int64_t fShift;
};

// Whether the tag names a nested directory: equipment, camera settings, development, processing or focus.
bool TNoteMover::NamesDirectory(uint16_t tag) const {
    constexpr uint16_t Tags[] = {0x2010, 0x2020, 0x2030, 0x2031, 0x2040, 0x2050, 0x3000};
    return fOld.startsWith("OLYMP") && std::ranges::count(Tags, tag) > 0;
}

bool TNoteMover::NamesPreview(uint16_t tag) const {
    return tag == 4 && (fOld.startsWith("AOC") || fOld.startsWith("QVC"));
}

// Returns false if there is no directory at `at`.
bool TNoteMover::MoveDirectory(int64_t at, bool isMain) {
    const int count = Holds(at, 2) ? Get<uint16_t>(at) : 0;
    if (count > MostMakerNoteEntries)
        return false;
    std::vector<int64_t> entries;
    for (int i = 0; i < count && Holds(at + 2 + i * NoteEntrySize, NoteEntrySize); ++i)
        entries.push_back(at + 2 + i * NoteEntrySize);
    auto hasType = [&](int64_t entry) { return GetTiffDataTypeSize(Get<uint16_t>(entry + 2)) > 0; };
    if (std::ranges::count_if(entries, hasType) * 2 <= std::ssize(entries))
        return false;
    for (int64_t entry : entries)
        MoveEntry(entry, isMain);
    return true;
}

void TNoteMover::MoveEntry(int64_t at, bool isMain) {
    const TTIFFTAG entry = ReadTiffEntry(fOld.constData() + at, fLayout.LittleEndian);
    const int64_t size = TiffValueBytes(entry), field = at + 8, target = fLayout.Origin + entry.DataPos;
    constexpr int CountAndField = 8;
    if (size > 4 && !Holds(target, size))
        return Put(at + 4, QByteArray(CountAndField, '\0'));

    const bool isDirectory = isMain && size >= 4 &&
                             (entry.DataType == tdIFD || NamesDirectory(entry.IdTag)) &&
                             MoveDirectory(target, false);
    if (constexpr uint16_t RicohDirectory = 0x2001; isMain && entry.IdTag == RicohDirectory)
        MoveRicohDirectory(target);
    if (size > 4 || isDirectory || (isMain && size == 4 && NamesPreview(entry.IdTag) && Holds(target, 1)))
        PutOffset(field);
}

// Moves a title and the directory after it, which is always big-endian.
void TNoteMover::MoveRicohDirectory(int64_t at) {
    constexpr QByteArrayView Title = "[Ricoh Camera Info]";
    if (!Holds(at, Title.size()) || !QByteArrayView(fOld).sliced(at).startsWith(Title))
        return;
    const int64_t directory = at + Title.size() + 1;
    // Older cameras count offsets from the title; these stay valid at any place.
    for (int64_t entryAt = directory + 2; Holds(entryAt, NoteEntrySize); entryAt += NoteEntrySize) {
        const TTIFFTAG entry = ReadTiffEntry(fOld.constData() + entryAt, false);
        if (const int64_t size = TiffValueBytes(entry); size > 4) {
            if (!Holds(fLayout.Origin + entry.DataPos, size))
                return;
            break;
        }
    }
    const QByteArray present = fNew;
    TNoteMover inner(present, {fLayout.Directory, fLayout.Origin, false}, fShift);
    inner.MoveDirectory(directory, false);
    fNew = inner.fNew;
}

// Some notes end with a TIFF header that holds the note's own offset. Readers use it to detect a note that
// was moved without being adapted.
void TNoteMover::MoveFooter() {
    const int64_t at = fOld.size() - int64_t(sizeof(TTIFFHeader));
    if (fOld.mid(at) == TiffHeaderBytes(fLayout.LittleEndian, TiffVersion, uint32_t(-fLayout.Origin)))
        Put(at, TiffHeaderBytes(fLayout.LittleEndian, TiffVersion, uint32_t(fShift - fLayout.Origin)));
}

}

int64_t LikelyOrigin(const QByteArray& note, const TMakerNoteLayout& layout) {
    constexpr int LinkSize = 4;
    std::vector<std::pair<int64_t, int64_t>> values; // offsets and sizes
    const int count = TiffNumber<uint16_t>(note.constData() + layout.Directory, layout.LittleEndian);
    const int64_t end = layout.Directory + 2 + count * NoteEntrySize;
    for (int64_t at = layout.Directory + 2; at < end && at + NoteEntrySize <= note.size();
         at += NoteEntrySize) {
        const TTIFFTAG entry = ReadTiffEntry(note.constData() + at, layout.LittleEndian);
        if (const int64_t size = TiffValueBytes(entry); size > 4)
            values.emplace_back(entry.DataPos, size);
    }
    if (values.empty())
        return layout.Origin;
    const auto countInside = [&](int64_t origin) {
        return std::ranges::count_if(values, [&](const auto& value) {
            const int64_t at = origin + value.first;
            return at >= end && at + value.second <= note.size();
        });
    };
    // In most notes the values begin right after the directory, or after the 4-byte link that follows it.
    // An origin that puts them there is right, even if values at the end of the note are cut off.
    const int64_t first = std::ranges::min(values).first, behindLink = end + LinkSize - first,
                  behindTable = end - first;
    if (layout.Origin == behindLink || layout.Origin == behindTable)
        return layout.Origin;
    std::vector<int64_t> origins{layout.Origin};
    // Some notes have a footer that tells where they were.
    const int64_t footerAt = note.size() - int64_t(sizeof(TTIFFHeader));
    if (note.mid(footerAt, 4) == TiffHeaderBytes(layout.LittleEndian, TiffVersion, 0).left(4))
        origins.push_back(
            -int64_t(TiffNumber<uint32_t>(note.constData() + footerAt + 4, layout.LittleEndian)));
    origins.insert(origins.end(), {behindLink, behindTable});
    return *std::ranges::max_element(origins, {}, countInside);
}

QByteArray MoveMakerNote(const QByteArray& note, const TMakerNoteLayout& layout, int64_t shift) {
    return TNoteMover(note, layout, shift).Move();
}

}
