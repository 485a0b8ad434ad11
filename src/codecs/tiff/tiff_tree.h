// A TIFF file taken apart, so that it can be put together at other offsets. No picture is decoded.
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

#include "codecs/tiff/tiff_stack.h"
#include "params/tiff/tiff_bytes.h"

namespace pixolan {

// A strip, a tile or a table, and its place in the file from which it comes.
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
    int64_t OldPosition = 0; // of long values in the original file
    // If the values are offsets, one of these two contains what each of them points to.
    std::vector<TTIFFPiece> Pieces = {};
    std::vector<TTIFFChain> Chains = {};

    int64_t Count() const { return Values.size() / std::max(GetTiffDataTypeSize(Type), 1); }
    bool IsPointer() const { return !Pieces.empty() || !Chains.empty(); }
    // Returns a value of an integer type; 0 for other types, and past the last value.
    int64_t Integer(int64_t index, bool littleEndian) const;
    bool operator==(const TTIFFEntry&) const = default;
};

// Gives integers of 8 bytes the 4 bytes that programs expect in a classic file. Values that don't fit stay as
// they are, as some programs read them there, too.
void MakeClassic(TTIFFEntry& entry, bool littleEndian);

struct TTIFFDirectory {
    std::vector<TTIFFEntry> Entries;
    bool IsDamaged = false; // a part of it, or of a directory below it, couldn't be read

    int IndexOf(uint16_t tag) const; // -1 when there is none
    const TTIFFEntry* Find(uint16_t tag) const;
    // Returns the first value of an entry, or `otherwise` if there is no such entry.
    int64_t Integer(uint16_t tag, bool littleEndian, int64_t otherwise = 0) const;
    void Remove(uint16_t tag);
    // Replaces the entry with the same tag. The new one goes to the end.
    void Put(TTIFFEntry entry);
    bool operator==(const TTIFFDirectory&) const = default;
};

// Values whose byte order has been changed, with the old ones, by address, size and type of the old ones.
// Values that pages share stay shared.
using TTIFFTurnedValues =
    std::map<std::tuple<const char*, qsizetype, uint16_t>, std::pair<QByteArray, QByteArray>>;
// Changes the byte order of all values. Unknown bytes, such as those of a maker note, can't be changed.
void SwapByteOrder(TTIFFDirectory& directory, TTIFFTurnedValues& turned);
inline void SwapByteOrder(TTIFFDirectory& directory) {
    TTIFFTurnedValues turned;
    SwapByteOrder(directory, turned);
}
// Returns false for a page of a big-endian file that has maker notes, or samples of an unusual size or
// compression.
bool CanBeLittleEndian(const TTIFFDirectory& page);
// Converts such a page with its samples, which are compressed again without loss. Returns false when that
// can't be done; the page is unusable then.
bool MakeLittleEndian(TTIFFDirectory& page, TTIFFTurnedValues& turned);

struct TTIFFTree {
    bool LittleEndian = true;
    uint16_t Version = TiffVersion;
    bool IsOfBigTIFF = false; // the pages may need more than the 4 GB of the file that is written
    TTIFFChain Pages;
    bool IsCutOff = false; // the chain of pages breaks off
    // The first page's maker note is written at its old offset, as many notes contain offsets that nobody
    // knows.
    bool NotesStay = false;

    bool IsWhole() const;
};

// Offsets count from the header, which is the first byte of `source`. Pieces are read from `source` only when
// they are written. The entries of a BigTIFF become those of a classic file. Returns nothing when the byte
// order mark is missing. `onPage` receives the offset of each page.
std::optional<TTIFFTree> ReadTIFFTree(const std::shared_ptr<TStream>& source,
                                      const std::function<void(int64_t offset)>& onPage = {});

// Writes a file with these of the tree's pages at the stream's position, from which its offsets count.
// `onPage` receives the index of each finished page. Raises an exception when the stream fails or 4 GB aren't
// enough.
void WriteTIFFTree(TStream& stream, const TTIFFTree& tree, std::span<const TTIFFDirectory> pages,
                   const std::function<void(int index)>& onPage = {});
// Writes one directory in the same way, but without a header.
void WriteBareTIFFDirectory(TStream& stream, const TTIFFDirectory& directory, bool littleEndian);

// The positions of the parts that a file has got already. Parts that several pages share are written once.
struct TTIFFWrittenParts {
    // By their source stream, which may no longer exist, offset and size.
    std::map<std::weak_ptr<TStream>, std::map<std::pair<int64_t, int64_t>, uint32_t>, std::owner_less<>>
        Pieces;
    // By their address. The bytes are kept here, so that no others get the same address.
    std::map<std::pair<const char*, qsizetype>, std::pair<QByteArray, uint32_t>> Values;

    // The last long values of each tag. Every page gets its own copy, even of equal values, as programs that
    // change a single page expect that. But thousands of small pages mustn't make gigabytes of what they
    // shared.
    struct TLast {
        QByteArray Values;
        int64_t OldPosition = 0;
        uint32_t Position = 0;
    };
    std::map<uint16_t, TLast> Last;
    int64_t Repeated = 0; // bytes

    int PagesInAll = 1;                // the number that the file is to get
    int64_t BytesToCome = 0;           // of other pages that the file is to get
    std::vector<TTIFFPlaneForm> Forms; // from FormsOfTIFFPages, for pages that are to be like others

    // Returns the places that its pages had in the file of the first one, and -1 for those of other files.
    // Empty if they are the same as before.
    std::function<std::vector<int>()> OldPlaces = {};
};
// For a file that is being written, whose offsets count from the beginning of the stream. Returns the offset
// of the directory.
uint32_t WriteTIFFSubdirectory(TStream& stream, const TTIFFDirectory& directory, bool littleEndian,
                               TTIFFWrittenParts& written);
// Does the same for values that don't fit into their entry.
uint32_t WriteTIFFValues(TStream& stream, const TTIFFEntry& entry, TTIFFWrittenParts& written);

}
