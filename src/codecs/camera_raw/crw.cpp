// CRW files consist of heaps. A heap ends with the position of its directory, whose entries describe values
// and further heaps.
#include <QDateTime>
#include <QtEndian>

#include "bitmap/pxxBitmaps.h"
#include "codecs/camera_raw/camera_raw.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "foundation/desktop/file_names.h"
#include "foundation/tasks/progress.h"
#include "params/exif/maker_note.h"
#include "params/io_params.h"

namespace pixolan {

namespace {

// Describes one value or heap. Position counts from the start of the stream, not of the heap, and
// Tag has lost its two highest bits, which only tell where the value is stored.
struct TCrwEntry {
    uint16_t Tag;
    int64_t Position;
    int64_t Size;
};

class TCrwFile {
public:
    // Reads the whole tree of heaps at once. The header holds the byte order in 2 bytes, the
    // position of the root heap in 4 and the signature in 8. If it doesn't match, the list of
    // entries stays empty.
    explicit TCrwFile(TStream& stream) : fStream(stream) {
        const int64_t start = stream.Position();
        const QByteArray header = stream.ReadBytes(14);
        // At depends on this flag, so it must be set before the first number is read.
        fIsBigEndian = header.startsWith("MM");
        fIsValid = (fIsBigEndian || header.startsWith("II")) && header.mid(6) == "HEAPCCDR";
        if (fIsValid) {
            const int64_t root = start + At<uint32_t>(header, 2);
            // The header gives no length for the root heap, so it extends to the end of the
            // stream.
            ReadHeap(root, stream.Size() - root, 1);
        }
    }

    bool IsValid() const { return fIsValid; }
    // Returns the entries of all heaps, in the order of the file's directories.
    const std::vector<TCrwEntry>& Entries() const { return fEntries; }

    // Moves the position of the shared stream, so every reader has to seek for itself before it
    // reads.
    QByteArray Bytes(int64_t position, int64_t size) const {
        fStream.SetPosition(position);
        return fStream.ReadBytes(size);
    }

    // Returns 0 past the end of the bytes.
    template <typename T>
    T At(const QByteArray& bytes, size_t offset) const {
        if (offset + sizeof(T) > size_t(bytes.size()))
            return 0;
        return fIsBigEndian ? qFromBigEndian<T>(bytes.constData() + offset)
                            : qFromLittleEndian<T>(bytes.constData() + offset);
    }

    enum TChoice : uint8_t { Smallest, Largest };
    // Returns false when there is no JPEG picture.
    bool ReadJpeg(TChoice choice, TPXBitmap& bitmap, TProgressRec& progress) const {
        // Each candidate costs a call of the JPEG reader, so their number is limited. Entries with
        // other tags don't count, as the increment is reached only for the two picture tags.
        constexpr int MostCandidates = 16;
        std::optional<int64_t> chosen;
        int width = 0, height = 0, candidates = 0;
        for (const TCrwEntry& entry : fEntries) {
            if ((entry.Tag != 0x2007 && entry.Tag != 0x2008) || ++candidates > MostCandidates)
                continue;
            TSilentProgress silent;
            TIOParams params;
            fStream.SetPosition(entry.Position);
            JpegReadStream(fStream, nullptr, params, silent);
            // A candidate must win in both directions. After 160 by 120, a picture of 1536 by 1024
            // is taken as the largest, but one of 200 by 100 isn't.
            const bool isBetter = choice == Largest ? params.Width > width && params.Height > height
                                                    : params.Width < width && params.Height < height;
            // The first readable picture is taken without comparison. Otherwise nothing could be
            // smaller than the initial 0 by 0.
            if (!silent.HasFailed && (!chosen || isBetter)) {
                chosen = entry.Position;
                width = params.Width;
                height = params.Height;
            }
        }
        if (chosen) {
            // The chosen picture is read again, now with the caller's progress. The method returns
            // true even if this decoding fails, so callers must look at the progress too.
            TIOParams params;
            fStream.SetPosition(*chosen);
            JpegReadStream(fStream, &bitmap, params, progress);
        }
        return chosen.has_value();
    }

private:
    static bool IsHeap(uint16_t tag) {
        return std::ranges::count(std::array{0x2800, 0x2807, 0x3000, 0x3002, 0x3003, 0x3004, 0x300A, 0x300B},
                                  tag) > 0;
    }

    void ReadHeap(int64_t start, int64_t length, int depth) {
        // Heaps may contain each other, and so multiply.
        constexpr int Deepest = 32, MostInDirectory = 256, MostInFile = 4096, EntrySize = 10;
        // A heap needs at least the 4 bytes at its end that locate its directory, and it must lie
        // within the stream.
        if (depth > Deepest || length < 4 || start + length > fStream.Size())
            return;
        // Positions are relative to the start of their heap. The directory has a count of 2 bytes,
        // followed by entries of 10 bytes: the tag in 2, the size in 4 and the position in 4.
        const int64_t directory = start + At<uint32_t>(Bytes(start + length - 4, 4), 0);
        const int count = std::min<int>(At<uint16_t>(Bytes(directory, 2), 0), MostInDirectory);
        const QByteArray entries = Bytes(directory + 2, count * EntrySize);
        // Entries that are cut off are skipped. The limit for the file counts the entries of all
        // heaps together, since the recursion appends to the same list.
        for (int at = 0; at + EntrySize <= entries.size() && fEntries.size() < MostInFile; at += EntrySize) {
            const auto tag = At<uint16_t>(entries, at);
            // The value then occupies the 8 bytes after the tag. For example, 0x5029 >> 14 is 1,
            // so tag 0x1029 has its value inside the entry, and its size is 8.
            const bool isInEntry = tag >> 14 == 1;
            const TCrwEntry entry{uint16_t(tag & 0x3FFF),
                                  isInEntry ? directory + 2 + at + 2 : start + At<uint32_t>(entries, at + 6),
                                  isInEntry ? 8 : At<uint32_t>(entries, at + 2)};
            if (entry.Position >= fStream.Size())
                return;
            // Added before the heap is entered, so a heap stands in the list before its contents.
            fEntries.push_back(entry);
            if (IsHeap(entry.Tag))
                ReadHeap(entry.Position, entry.Size, depth + 1);
        }
    }

    // The stream isn't owned and must outlive this object, as values and pictures are read from it
    // later.
    TStream& fStream;
    bool fIsBigEndian = false;
    bool fIsValid = false;
    std::vector<TCrwEntry> fEntries;
};

// Records that later cameras store in the maker note of their EXIF block, with their tags there.
using TMakerRecords = std::vector<std::pair<uint16_t, QByteArray>>;

void TakeEntry(const TCrwFile& file, const TCrwEntry& entry, TIOParams& params, TMakerRecords& records) {
    // The size comes from the file and may be far larger than any field used here, so just the
    // beginning is read.
    constexpr int64_t Longest = 4096;
    const QByteArray data = file.Bytes(entry.Position, std::min(entry.Size, Longest));
    // Tags from 0x0800 to 0x0FFF hold texts that end with a zero byte. Splitting gives at least
    // one part even for empty data, so texts[0] exists in the cases below; a second part may be
    // missing, hence value(1).
    const QList<QByteArray> texts = entry.Tag >> 11 == 1 ? data.split('\0') : QList<QByteArray>();
    switch (entry.Tag) {
    case 0x0805:
        params.EXIF_ImageDescription = texts[0];
        break;
    case 0x080A:
        params.EXIF_Make = texts[0];
        params.EXIF_Model = texts.value(1);
        break;
    case 0x080B:
        params.EXIF_Software = texts[0];
        break;
    case 0x101C:
        params.EXIF_ISOSpeedRatings[0] = file.At<uint16_t>(data, 0);
        break;
    case 0x1029:
        // The number is stored in units of 1/32, so 1600 means a focal length of 50.
        params.SetEXIF_FocalLength(file.At<uint16_t>(data, 2) / 32.0);
        break;
    case 0x102A: // about the shot
        // The maker note consists of 16-bit words, so an odd last byte is dropped: 9 bytes become
        // 8.
        records.emplace_back(4, data.left(data.size() & ~1));
        break;
    case 0x102D: // the camera's settings
        records.emplace_back(1, data.left(data.size() & ~1));
        break;
    case 0x180E:
        params.SetEXIF_DateTime2(DateTimeToDays(QDateTime::fromSecsSinceEpoch(file.At<uint32_t>(data, 0))));
        break;
    case 0x1810:
        params.SetEXIF_ExifImageWidth(file.At<int32_t>(data, 0));
        params.SetEXIF_ExifImageHeight(file.At<int32_t>(data, 4));
        break;
    case 0x1818:
        // These floats are read without At and its test of the bounds. The second one ends at byte
        // 12.
        if (data.size() >= 12) {
            params.SetEXIF_ShutterSpeedValue(qFromLittleEndian<float>(data.constData() + 4));
            params.SetEXIF_ApertureValue(qFromLittleEndian<float>(data.constData() + 8));
        }
        break;
    }
}

// Writes a directory in the manner of TIFF: a count, 12 bytes for each record, and then the
// values.
void BuildMakerNote(const TMakerRecords& records, TPXTagsHandler& note) {
    constexpr uint16_t Words = 3;
    note.Clear();
    TMemoryStream& data = note.Data();
    data.WriteValue(uint16_t(records.size()));
    // The values begin right after the directory. With two records that is 2 + 12 * 2 = 26.
    auto offset = uint32_t(2 + 12 * records.size());
    for (const auto& [tag, values] : records) {
        data.WriteValue(tag);
        data.WriteValue(Words);
        data.WriteValue(uint32_t(values.size() / 2));
        data.WriteValue(offset);
        offset += values.size();
    }
    // The order must be the same as in the loop above, which has computed the offsets from it.
    for (const auto& [tag, values] : records)
        data.WriteBytes(values);
    note.Update();
}

}

void CrwReadMetadata(TStream& stream, TIOParams& params) {
    const TCrwFile file(stream);
    if (!file.IsValid())
        return;
    TMakerRecords records;
    for (const TCrwEntry& entry : file.Entries())
        TakeEntry(file, entry, params, records);
    // The records are collected from all entries first, because the offsets in the note depend on
    // their number.
    BuildMakerNote(records, params.EXIF_MakerNote());

    auto thumbnail = std::make_unique<TPXBitmap>();
    // A damaged thumbnail doesn't make the reading of the metadata fail; the caller just gets
    // none.
    TSilentProgress progress;
    const bool hasThumbnail = file.ReadJpeg(TCrwFile::Smallest, *thumbnail, progress) && !progress.HasFailed;
    params.SetEXIF_Bitmap(hasThumbnail ? std::move(thumbnail) : nullptr);
}

void CrwReadEmbeddedJpeg(TStream& stream, TPXBitmap& bitmap, TProgressRec& progress) {
    // The file is opened inside RunCodec, so errors in its heaps are handled like those of the
    // JPEG reader.
    RunCodec(progress, [&] { TCrwFile(stream).ReadJpeg(TCrwFile::Largest, bitmap, progress); });
}

}
