/*
 * Turns the tables of a DVD into lists of chains, cells, chapters and titles. Raw bytes are
 * wrapped in spans, followed from offset to offset and read with DiscNumber, so a damaged or
 * truncated table yields zeros and empty lists instead of a read past its end. Read gathers the
 * files by name and parses the disc's own table, while Set parses the table of one title set on
 * first use and keeps the result. ReadTable supplies the bytes to both, and also to Identifier.
 */
#include "platform/disc/disc_tables.h"

#include <algorithm>

#include <QCryptographicHash>
#include <QDir>
#include <QtEndian>

#include "platform/files/disk_answers.h"
#include "platform/files/streams.h"

namespace pixolan {

namespace {

using TBytes = std::span<const uint8_t>;

constexpr int LargestTable = 8 << 20;
// Ceilings for counts that come from the disc, so that a wrong count cannot make a list grow
// without bound.
constexpr int MostSets = 99, MostTitles = 99, MostChapters = 999, MostChains = 4096, MostCommands = 128;

// The span points into the array and owns nothing, so the array must outlive every span cut from
// it.
TBytes BytesOf(const QByteArray& bytes) {
    return {reinterpret_cast<const uint8_t*>(bytes.constData()), size_t(bytes.size())};
}

// Meant for fields of one or two bytes. A four-byte number with its top bit set would come out
// negative.
int Small(TBytes data, int64_t offset, int count) {
    return int(DiscNumber(data, offset, count));
}

// Tables refer to each other by offsets, and 0 stands for none.
TBytes From(TBytes data, uint64_t offset) {
    // An empty result needs no test by callers: numbers read from it are 0, and CountIn finds no
    // entries in it.
    return offset > 0 && offset < data.size() ? data.subspan(offset) : TBytes();
}

// Pointers in a file's header count sectors from the start of that file: 3 leads to byte 6144.
TBytes TableAt(TBytes file, int pointer) {
    return From(file, DiscNumber(file, pointer, 4) * SectorSize);
}

// Returns the number of entries that the table claims, but not more than `most` or than its size allows.
int CountIn(TBytes table, int claimed, int most, int first, int entrySize) {
    // In 100 bytes, entries of 12 bytes from byte 8 fit 7 times, whatever the table claims. A
    // table shorter than `first` ends up at 0. `claimed` must not be negative, as std::clamp needs
    // a lower bound that is not above the upper one.
    return std::clamp(int((int64_t(table.size()) - first) / entrySize), 0, std::min(claimed, most));
}

// The top bits of a time's last byte give the frame rate.
TMediaTime FrameTimeAt(TBytes data, int64_t offset) {
    // Only the value 1 in the top two bits means 25 frames a second. Anything else, even a time
    // outside the data, counts as 30000/1001.
    return (Small(data, offset + 3, 1) >> 6 == 1 ? TRatio{25, 1} : TRatio{30000, 1001}).Period();
}

// Hours, minutes, seconds and frames, a digit in each half byte.
TMediaTime TimeAt(TBytes data, int64_t offset) {
    // The byte 0x59 gives 5 * 10 + 9 = 59. The mask 63 keeps the frame rate's bits out of the
    // number of frames.
    auto field = [&](int index, int mask) {
        const int digits = Small(data, offset + index, 1) & mask;
        return (digits >> 4) * 10 + (digits & 15);
    };
    return TimeOfCode((field(0, 255) * 60 + field(1, 255)) * 60 + field(2, 255), field(3, 63),
                      FrameTimeAt(data, offset));
}

// Luma runs from 16 to 235 and the colour differences are centred on 128, so Y 16 with neutral
// colour gives 0x000000 and Y 235 gives 0xFFFFFF. Some combinations fall outside the RGB range and
// must be clamped, or they would spill into the neighbouring byte.
uint32_t ColorOf(uint64_t yCrCb) {
    const double y = 1.164 * (int(yCrCb >> 16 & 255) - 16), cr = int(yCrCb >> 8 & 255) - 128,
                 cb = int(yCrCb & 255) - 128;
    auto level = [](double value) { return uint32_t(std::clamp(value + 0.5, 0.0, 255.0)); };
    return level(y + 1.596 * cr) << 16 | level(y - 0.813 * cr - 0.392 * cb) << 8 | level(y + 2.017 * cb);
}

void ReadCells(TBytes table, int claimed, TProgramChain& chain) {
    int angle = 0;
    for (int i = 0, count = CountIn(table, claimed, 255, 0, 24); i < count; ++i) {
        const TBytes cell = table.subspan(size_t(i) * 24);
        const bool isInAngleBlock = (cell[0] >> 4 & 3) == 1, isFirstOfBlock = cell[0] >> 6 == 1;
        // Cells of a block lie side by side, so counting up from its first cell numbers the
        // angles: a plain cell, a block of three and a plain cell give 0, 1, 2, 3, 0. The
        // navigator relies on this to find a block's limits.
        angle = !isInAngleBlock ? 0 : isFirstOfBlock ? 1 : angle + 1;
        chain.Cells.push_back({uint32_t(DiscNumber(cell, 8, 4)), uint32_t(DiscNumber(cell, 20, 4)),
                               TimeAt(cell, 4), cell[2], cell[3], angle, (cell[0] & 4) != 0,
                               (cell[0] & 2) != 0});
    }
}

TProgramChain ReadChain(TBytes data) {
    TProgramChain chain{.Length = TimeAt(data, 4),
                        .FrameTime = FrameTimeAt(data, 4),
                        .Next = Small(data, 0x9C, 2),
                        .Previous = Small(data, 0x9E, 2),
                        .Above = Small(data, 0xA0, 2),
                        .StillSeconds = Small(data, 0xA3, 1)};
    for (int i = 0; i < 8; ++i)
        chain.SoundStreams[size_t(i)] = uint16_t(Small(data, 0x0C + 2 * i, 2));
    for (int i = 0; i < 32; ++i)
        chain.SubpictureStreams[size_t(i)] = uint32_t(DiscNumber(data, 0x1C + 4 * i, 4));
    for (int i = 0; i < 16; ++i)
        chain.Palette[size_t(i)] = ColorOf(DiscNumber(data, 0xA4 + 4 * i, 4));

    // Three counts of two bytes stand at the start, and the commands follow from byte 8 without
    // gaps. `offset` therefore runs on through the lists: with 2 commands before and 3 after, the
    // second list begins at byte 24 and the cell commands at byte 48.
    const TBytes commands = From(data, DiscNumber(data, 0xE4, 2));
    int counter = 0, offset = 8;
    for (std::vector<uint64_t>* list : {&chain.Before, &chain.After, &chain.CellCommands})
        for (int n = CountIn(commands, Small(commands, 2 * counter++, 2), MostCommands, offset, 8); n > 0;
             --n, offset += 8)
            list->push_back(DiscNumber(commands, offset, 8));

    ReadCells(From(data, DiscNumber(data, 0xE8, 2)), Small(data, 3, 1), chain);
    const TBytes programs = From(data, DiscNumber(data, 0xE6, 2));
    // The disc counts cells from 1, Programs from 0. A 0 on the disc becomes the first cell
    // instead of -1.
    for (int i = 0, count = CountIn(programs, Small(data, 2, 1), 255, 0, 1); i < count; ++i)
        chain.Programs.push_back(std::max(programs[size_t(i)] - 1, 0));
    return chain;
}

std::vector<TProgramChain> ReadChains(TBytes table, int entryMask) {
    std::vector<TProgramChain> chains;
    for (int i = 0, count = CountIn(table, Small(table, 0, 2), MostChains, 8, 8); i < count; ++i) {
        // A chain is added even if its offset leads nowhere, because other tables name chains by
        // their position and a gap would shift the numbers.
        chains.push_back(ReadChain(From(table, DiscNumber(table, 12 + 8 * i, 4))));
        // The top bit marks a chain that can be entered from outside; the others keep -1. With the
        // mask 15, a category of 0x83 gives menu kind 3.
        if (const int category = Small(table, 8 + 8 * i, 1); category & 0x80)
            chains.back().Entry = category & entryMask;
    }
    return chains;
}

// Returns the menus in English, or else those in the first language.
std::vector<TProgramChain> ReadMenus(TBytes languages) {
    int chosen = 0;
    // Going backwards lets the first English entry win if there are several, and leaves 0 if there
    // is none.
    for (int i = CountIn(languages, Small(languages, 0, 2), 99, 8, 8) - 1; i >= 0; --i)
        if (Small(languages, 8 + 8 * i, 2) == ('e' << 8 | 'n'))
            chosen = i;
    return ReadChains(From(languages, DiscNumber(languages, 12 + 8 * chosen, 4)), 15);
}

std::vector<std::vector<TDiscChapter>> ReadChapters(TBytes table) {
    std::vector<std::vector<TDiscChapter>> titles(
        size_t(CountIn(table, Small(table, 0, 2), MostTitles, 8, 4)));
    for (int i = 0; i < int(titles.size()); ++i) {
        // A title's chapters end where the next title's begin. The last title uses the table's own
        // end, which names the last byte itself, hence the 1 added.
        const uint64_t end =
            i + 1 < int(titles.size()) ? DiscNumber(table, 12 + 4 * i, 4) : DiscNumber(table, 4, 4) + 1;
        std::vector<TDiscChapter>& chapters = titles[size_t(i)];
        for (uint64_t at = DiscNumber(table, 8 + 4 * i, 4);
             at + 4 <= std::min<uint64_t>(end, table.size()) && chapters.size() < MostChapters; at += 4)
            chapters.push_back({Small(table, int64_t(at), 2), Small(table, int64_t(at) + 2, 2)});
    }
    return titles;
}

// Returns the path unchanged when it holds no such folder, which FindMounted takes as the sign
// that a volume is no DVD. Name filters of QDir ignore case by default, so the name is used as the
// disc spells it.
QString FolderOfTables(const QString& path) {
    const QStringList inner = QDir(path).entryList({"VIDEO_TS"}, QDir::Dirs);
    return inner.isEmpty() ? path : path + '/' + inner.front();
}

// Set 1, part 0 and IFO give VTS_01_0.IFO. The part is ignored for set 0, and the names are in
// upper case like the keys of fFiles.
QString FileName(int set, int part, const char* extension) {
    return set == 0 ? QStringLiteral("VIDEO_TS.") + extension
                    : QStringLiteral("VTS_%1_%2.").arg(set, 2, 10, QChar('0')).arg(part) + extension;
}

}

// A number that lies even partly outside the data is 0 as a whole. The bytes 01 02 give 258.
uint64_t DiscNumber(std::span<const uint8_t> data, int64_t offset, int count) {
    uint64_t number = 0;
    if (offset >= 0 && offset + count <= int64_t(data.size()))
        for (uint8_t byte : data.subspan(size_t(offset), size_t(count)))
            number = number << 8 | byte;
    return number;
}

// Any frame time but 1/25 second is treated as 29.97 frames a second, where a counted second lasts
// 1.001 real ones: 3600 seconds become 3603.6.
TMediaTime TimeOfCode(int64_t seconds, int frames, TMediaTime frameTime) {
    return seconds * (frameTime == MediaSecond / 25 ? MediaSecond : MediaSecond * 1001 / 1000) +
           frames * frameTime;
}

QString TDiscTables::FindMounted() {
    for (const QStorageInfo& volume : MountedVolumes())
        if (FolderOfTables(volume.rootPath()) != volume.rootPath())
            return volume.rootPath();
    return {};
}

std::optional<TDiscTables> TDiscTables::Read(const QString& path) {
    if (path.isEmpty())
        return std::nullopt;
    TDiscTables disc;
    for (const QFileInfo& file :
         QDir(FolderOfTables(path)).entryInfoList({"*.IFO", "*.BUP", "*.VOB"}, QDir::Files))
        disc.fFiles[file.fileName().toUpper()] = file.filePath();
    const QByteArray bytes = disc.ReadTable(0);
    if (bytes.isEmpty())
        return std::nullopt;
    const TBytes file = BytesOf(bytes), titles = TableAt(file, 0xC4);
    disc.Volumes = Small(file, 0x26, 2);
    disc.Volume = Small(file, 0x28, 2);
    disc.Side = Small(file, 0x2A, 1);
    // This pointer counts bytes, not sectors, so it must not go through TableAt.
    disc.FirstPlay = ReadChain(From(file, DiscNumber(file, 0x84, 4)));
    for (int i = 0, count = CountIn(titles, Small(titles, 0, 2), MostTitles, 8, 12); i < count; ++i)
        disc.Titles.push_back(
            {Small(titles, 14 + 12 * i, 1), Small(titles, 15 + 12 * i, 1), Small(titles, 10 + 12 * i, 2)});
    return disc;
}

// Each table has a backup copy on the disc.
QByteArray TDiscTables::ReadTable(int set) const {
    for (const char* extension : {"IFO", "BUP"})
        if (const auto file = fFiles.find(FileName(set, 0, extension)); file != fFiles.end())
            try {
                // An error while reading is swallowed here so that the backup gets its turn, as it
                // does when the signature is wrong.
                const QByteArray bytes = TFileStream(file->second, fmOpenRead).ReadBytes(LargestTable);
                if (bytes.startsWith(set == 0 ? "DVDVIDEO-VMG" : "DVDVIDEO-VTS"))
                    return bytes;
            } catch (const EStreamError&) {
            }
    return {};
}

// The reference stays valid while other sets are added, since a std::map does not move its
// elements. The call may change fSets, so it belongs to the playing thread.
const TTitleSet& TDiscTables::Set(int number) {
    const auto [place, isNew] = fSets.try_emplace(number);
    TTitleSet& set = place->second;
    if (!isNew)
        return set;
    const QByteArray bytes = ReadTable(number);
    const TBytes file = BytesOf(bytes);
    auto isWide = [&](int attributes) { return (Small(file, attributes, 1) >> 2 & 3) == 3; };
    // The same position means different things: 0xC8 leads to the menus in the disc's own table,
    // but to the chapters in that of a title set.
    set.Menus = ReadMenus(TableAt(file, number == 0 ? 0xC8 : 0xD0));
    set.HasWideMenus = isWide(0x100);
    if (number != 0) {
        set.Titles = ReadChapters(TableAt(file, 0xC8));
        set.Chains = ReadChains(TableAt(file, 0xCC), 127);
        set.HasWideTitles = isWide(0x200);
    }
    return set;
}

QStringList TDiscTables::FilmFiles(int set, bool menus) const {
    QStringList files;
    for (int part = menus ? 0 : 1; part <= (menus ? 0 : 9); ++part) {
        const auto file = fFiles.find(FileName(set, part, "VOB"));
        // Sectors are counted through the files in a row, so a file behind a gap would be found at
        // the wrong sector.
        if (file == fFiles.end())
            break;
        files += file->second;
    }
    return files;
}

uint64_t TDiscTables::Identifier() const {
    QCryptographicHash digest(QCryptographicHash::Sha256);
    // The map is sorted, so the order in which the folder lists its files does not matter. Paths
    // are left out, so the place where the disc is mounted does not matter either.
    for (const auto& [name, path] : fFiles)
        digest.addData((name + ' ' + QString::number(QFileInfo(path).size()) + '\n').toUtf8());
    for (int set = 0; set <= MostSets; ++set)
        digest.addData(ReadTable(set));
    return qFromBigEndian<uint64_t>(digest.result().constData());
}

}
