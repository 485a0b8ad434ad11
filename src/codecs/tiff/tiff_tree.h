// A classic TIFF file taken apart, so that it can be put together at other offsets. No picture is decoded.
//
// tiff_tree_reader.cpp, tiff_tree_writer.cpp, tiff_byte_order.cpp
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <tuple>
#include <utility>
#include <vector>

#include "params/tiff/tiff_bytes.h"

namespace pixolan {

// A strip, a tile or a table, where it lies in the file that it came from.
struct TTIFFPiece {
    std::shared_ptr<TStream> Source;
    int64_t Offset = 0;
    int64_t Size = 0;

    bool operator==(const TTIFFPiece&) const = default;
};

struct TTIFFDirectory;
using TTIFFChain = std::vector<TTIFFDirectory>;

struct TTIFFEntry {
    uint16_t Tag = 0;
    uint16_t Type = 0;
    QByteArray Values = {};  // in the byte order of the file
    int64_t OldPosition = 0; // of long values in that file
    // Where the values are offsets, one of these two has what each of them points to.
    std::vector<TTIFFPiece> Pieces = {};
    std::vector<TTIFFChain> Chains = {};

    int64_t Count() const { return Values.size() / std::max(GetTiffDataTypeSize(Type), 1); }
    bool IsPointer() const { return !Pieces.empty() || !Chains.empty(); }
    // Of whole-number types; 0 for others and behind the last value.
    int64_t Integer(int64_t index, bool littleEndian) const;
    bool operator==(const TTIFFEntry&) const = default;
};

struct TTIFFDirectory {
    std::vector<TTIFFEntry> Entries;
    bool IsDamaged = false; // something of it, or of a directory that hangs on it, couldn't be read

    int IndexOf(uint16_t tag) const; // -1 when there is none
    const TTIFFEntry* Find(uint16_t tag) const;
    void Remove(uint16_t tag);
    // In place of the one with the same tag, at the end.
    void Put(TTIFFEntry entry);
    bool operator==(const TTIFFDirectory&) const = default;
};

// Values that have the other byte order by now, beside the old ones: by address, size and type of these. What
// pages share they go on sharing.
using TTIFFTurnedValues =
    std::map<std::tuple<const char*, qsizetype, uint16_t>, std::pair<QByteArray, QByteArray>>;
// Gives all values the other byte order. Bytes that nobody knows, as those of a maker note, can't be turned.
void SwapByteOrder(TTIFFDirectory& directory, TTIFFTurnedValues& turned);
inline void SwapByteOrder(TTIFFDirectory& directory) {
    TTIFFTurnedValues turned;
    SwapByteOrder(directory, turned);
}
// Not so of a page in a big-endian file that has maker notes, or samples of an unusual size or coding.
bool CanBeLittleEndian(const TTIFFDirectory& page);
// Turns such a page, with its samples: they are compressed as they were, without loss. False, and the page is
// of no use, where that can't be done.
bool MakeLittleEndian(TTIFFDirectory& page, TTIFFTurnedValues& turned);

struct TTIFFTree {
    bool LittleEndian = true;
    uint16_t Version = TiffVersion;
    TTIFFChain Pages;
    bool IsCutOff = false; // more pages were promised
    // The first page's maker note is written at the offset that it had: many hold others that nobody knows.
    bool NotesStay = false;

    bool IsWhole() const;
};

// Offsets count from the header, which is the first byte of `source`. Pieces are read from there when they
// are written. Nothing when the byte order mark is missing; no pages when the version is that of BigTIFF.
// `onPage` learns the offset of each.
std::optional<TTIFFTree> ReadTIFFTree(const std::shared_ptr<TStream>& source,
                                      const std::function<void(int64_t offset)>& onPage = {});

// Writes a file with these of the tree's pages at the stream's position, with offsets from there. `onPage`
// learns the index of each that is done. Raises when the stream fails or 4 GB aren't enough.
void WriteTIFFTree(TStream& stream, const TTIFFTree& tree, std::span<const TTIFFDirectory> pages,
                   const std::function<void(int index)>& onPage = {});
// The same for one directory without a header.
void WriteBareTIFFDirectory(TStream& stream, const TTIFFDirectory& directory, bool littleEndian);

// Where the parts of pages stand that a file has got already. What several of them share is written once.
struct TTIFFWrittenParts {
    // By their stream, which may be gone by now, offset and size.
    std::map<std::weak_ptr<TStream>, std::map<std::pair<int64_t, int64_t>, uint32_t>, std::owner_less<>>
        Pieces;
    // By their address. The bytes stay here, so that no others take it.
    std::map<std::pair<const char*, qsizetype>, std::pair<QByteArray, uint32_t>> Values;

    // By tag: the last long values. Each page has its own, also where they are equal: programs expect that
    // which change one page alone. But thousands of small pages don't make gigabytes of what they shared.
    struct TLast {
        QByteArray Values;
        int64_t OldPosition = 0;
        uint32_t Position = 0;
    };
    std::map<uint16_t, TLast> Last;
    int64_t Repeated = 0; // bytes

    int PagesInAll = 1; // that the file is to get
};
// For a file that is being written: offsets count from the beginning of the stream. Returns that of the
// directory.
uint32_t WriteTIFFSubdirectory(TStream& stream, const TTIFFDirectory& directory, bool littleEndian,
                               TTIFFWrittenParts& written);
// The same for values that don't fit into their entry.
uint32_t WriteTIFFValues(TStream& stream, const TTIFFEntry& entry, TTIFFWrittenParts& written);

}
