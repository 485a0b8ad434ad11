// The tables of a DVD: which titles and menus it has, and of which cells they are made.
#pragma once

#include <array>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include <QStringList>

#include "platform/video/media.h"

namespace pixolan {

inline constexpr int SectorSize = 2048;

// Reads a big-endian number of `count` bytes. Bytes outside the data are 0.
uint64_t DiscNumber(std::span<const uint8_t> data, int64_t offset, int count);

// Converts a time as discs write it. They count 30 frames to the second where 29.97 are shown, which makes
// 3.6 seconds too few in an hour.
TMediaTime TimeOfCode(int64_t seconds, int frames, TMediaTime frameTime);

struct TDiscCell {
    uint32_t FirstSector;
    uint32_t LastSector;
    TMediaTime Length;
    int StillSeconds; // 255: until the user acts
    int Command;      // from 1; 0: none
    int Angle;        // from 1, in a block of cells that show the same scene; 0: in no block
    bool IsInterleaved;
    bool RestartsClock;
};

// Cells that are played in order, and the commands around them.
struct TProgramChain {
    int Entry = -1; // the title or the kind of menu that begins here
    TMediaTime Length = 0;
    TMediaTime FrameTime = 0;
    int Next = 0, Previous = 0, Above = 0; // numbers of chains, from 1
    int StillSeconds = 0;
    std::array<uint16_t, 8> SoundStreams = {};
    std::array<uint32_t, 32> SubpictureStreams = {};
    std::array<uint32_t, 16> Palette = {}; // 0xRRGGBB
    std::vector<uint64_t> Before, After, CellCommands;
    std::vector<int> Programs; // the first cell of each, from 0
    std::vector<TDiscCell> Cells;
};

struct TDiscChapter {
    int Chain;   // from 1
    int Program; // from 1
};

// Set 0 belongs to the disc itself and has menus only.
struct TTitleSet {
    std::vector<TProgramChain> Menus;
    std::vector<TProgramChain> Chains;
    std::vector<std::vector<TDiscChapter>> Titles;
    bool HasWideMenus = false;
    bool HasWideTitles = false;
};

struct TDiscTitle {
    int Set;
    int NumberInSet;
    int Chapters;
};

class TDiscTables {
public:
    // `path` is the folder VIDEO_TS or the one above it.
    static std::optional<TDiscTables> Read(const QString& path);
    // Returns the path of the first mounted disc; empty when there is none.
    static QString FindMounted();

    // Reads the set on first use. It is empty when its file is missing.
    const TTitleSet& Set(int number);
    // Returns the files in the order in which their sectors are counted.
    QStringList FilmFiles(int set, bool menus) const;
    // A digest of the list of files and of the tables.
    uint64_t Identifier() const;

    int Volumes = 0, Volume = 0, Side = 0;
    TProgramChain FirstPlay;
    std::vector<TDiscTitle> Titles;

private:
    QByteArray ReadTable(int set) const;

    std::map<QString, QString> fFiles; // by upper-case name
    std::map<int, TTitleSet> fSets;
};

}
