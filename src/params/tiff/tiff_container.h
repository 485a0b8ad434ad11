// The structure of TIFF files: header, chain of directories, entries with their values. TIFF pages, EXIF
// blocks and maker notes consist of it.
//
// Offsets count from the header's first byte, which is at `StreamBase` in the stream.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include <QByteArray>
#include <QString>

#include "platform/files/streams.h"

namespace pixolan {

// The header of a classic file.
struct TTIFFHeader {
    uint16_t Id;     // 0x4949 little-endian, 0x4D4D big-endian
    uint16_t Ver;    // 42
    uint32_t PosIFD; // the first directory
};
static_assert(sizeof(TTIFFHeader) == 8);

// An entry as a classic file stores it.
struct TTIFFTAG {
    uint16_t IdTag;
    uint16_t DataType;
    uint32_t DataNum; // number of values
    uint32_t DataPos; // the values themselves if they fit, else their offset
};
static_assert(sizeof(TTIFFTAG) == 12);

enum TTIFFDataType : uint16_t {
    tdByte = 1,
    tdAscii = 2,
    tdShort = 3,
    tdLong = 4,
    tdRational = 5,
    tdSByte = 6,
    tdUndefined = 7,
    tdSShort = 8,
    tdSLong = 9,
    tdSRational = 10,
    tdFloat = 11,
    tdDouble = 12,
    tdIFD = 13,
    tdLong8 = 16,
    tdSLong8 = 17,
    tdIFD8 = 18
};

int GetTiffDataTypeSize(uint16_t type); // bytes, 0 for an unknown type

struct TTIFFLayout {
    bool LittleEndian = true;
    bool IsBigTIFF = false;
    int DataPosSize = 4; // bytes of values that fit into an entry: 4, or 8 in BigTIFF
    int64_t FirstIFD = 0;
};

// Reads the header at the stream's position, or takes `providedHeader`. Returns nothing if the header isn't
// valid.
std::optional<TTIFFLayout> ReadTIFFHeader(TStream& stream, const TTIFFHeader* providedHeader = nullptr);

// The offsets of the pages of a file. Keeping this table between reads saves walking along the whole chain
// for each page.
struct TTIFFPageTable {
    int64_t StreamSize = 0;
    int64_t StreamBase = 0;
    std::vector<int64_t> Offsets;
};

// One directory and its values, which are read from the stream when they are asked for. Values that lie
// outside the stream read as absent.
class TPXTIFFIFDReader {
public:
    bool LittleEndian = true;
    TStream* Stream = nullptr; // not owned
    int64_t StreamBase = 0;
    bool IsBigTIFF = false;
    int DataPosSize = 4;

    void SetLayout(const TTIFFLayout& layout);

    // Follows the chain that begins at `offset`, loads directory number `imageIndex`, and counts all
    // directories. Returns false if there is no such directory.
    bool ReadIFD(int imageIndex, int64_t offset, int& imageCount);
    // Does the same with the table of an earlier call. The table is rebuilt if it doesn't fit the stream.
    bool ReadIFD(int imageIndex, int64_t offset, int& imageCount, TTIFFPageTable& pages);
    // Loads the directory at `offset` without following the chain.
    bool LoadIFD(int64_t offset);
    void Clear() { fEntries.clear(); }

    int NumTags() const { return int(fEntries.size()); }
    int FindTAG(uint16_t tag) const; // index of the first entry with this tag, -1 when there is none
    bool HasTag(uint16_t tag) const { return FindTAG(tag) >= 0; }
    uint16_t GetTagID(int index) const { return fEntries[size_t(index)].Tag; }
    uint16_t GetDataType(int index) const { return fEntries[size_t(index)].Type; }
    int64_t GetDataNum(int index) const { return fEntries[size_t(index)].Count; }
    int64_t GetDataLengthInBytes(int index) const;
    // Returns the offset of the values, or 0 if they are in the entry itself.
    int64_t GetDataPos(int index) const;

    // Returns all values in the byte order of the file.
    QByteArray GetRawValues(int index) const {
        return ReadValues(fEntries[size_t(index)], 0, GetDataLengthInBytes(index));
    }
    // Returns one value as raw bits, zero-extended. A rational has its numerator in the low half.
    int64_t GetItem(int index, int64_t item) const;

    int64_t ReadInteger(uint16_t tag, int64_t item, int64_t otherwise) const;
    double ReadRational(uint16_t tag, int64_t item, double otherwise) const;  // may be negative
    double ReadURational(uint16_t tag, int64_t item, double otherwise) const; // never negative
    std::vector<int64_t> ReadArrayIntegers(uint16_t tag) const;
    // Returns as many bytes as the entry has values, whatever their type.
    QByteArray ReadRawData(uint16_t tag) const;
    // Returns the same bytes, in a temporary file if there are many. Returns nullptr if there is no such
    // entry.
    std::unique_ptr<TStream> ReadRawDataAsStream(uint16_t tag) const;
    // With `truncToEZ` the text ends at its first zero byte.
    QByteArray ReadString(uint16_t tag, bool truncToEZ) const;
    QString ReadWideString(uint16_t tag) const;

private:
    struct TEntry {
        uint16_t Tag;
        uint16_t Type;
        int64_t Count;
        bool IsInline;
        int64_t DataPos;               // offset of the values when they aren't inline
        std::array<uint8_t, 8> Inline; // the values as the file has them
    };

    int64_t ReadEntryCount(int64_t offset); // moves the stream to the first entry
    int64_t ReadLink();                     // offset of the next directory, -1 if the stream ends before
    void LoadEntries(int count);
    QByteArray ReadValues(const TEntry& entry, int64_t first, int64_t length) const;
    int64_t DecodeItem(uint16_t type, const char* data) const;

    std::vector<TEntry> fEntries;
};

// Collects the entries of one classic little-endian directory. Values that don't fit into an entry go to the
// output stream at once, at an even position. An incomplete write sets the abort flag.
class TPXTIFFIFDWriter {
public:
    explicit TPXTIFFIFDWriter(std::atomic<bool>& aborting) : fAborting(aborting) {}

    int Count() const { return int(fItems.size()); }
    TTIFFTAG& GetTag(int index) { return fItems[size_t(index)]; }
    void AddTag(uint16_t tag, uint16_t dataType, uint32_t dataNum, uint32_t dataPos);
    void ReorderTags(); // ascending, as the format requires

    // Where `onlyIfIn` is given, the entry is added only if that list has its tag.
    using TTagList = std::vector<uint16_t>;

    void WriteSingleLong(uint16_t tag, uint32_t value);
    void WriteSingleShort(uint16_t tag, uint16_t value, const TTagList* onlyIfIn = nullptr);
    void WriteSingleByte(uint16_t tag, uint8_t value);
    void WriteSingleUndefined(uint16_t tag, uint32_t value, const TTagList* onlyIfIn = nullptr);
    void WriteMiniString(uint16_t tag, const QByteArray& text);     // at most 4 bytes
    void WriteMiniByteString(uint16_t tag, const QByteArray& text); // at most 4 bytes

    void WriteSingleRational(TStream& stream, uint16_t tag, double value, const TTagList* onlyIfIn = nullptr);
    void WriteMultiRational(TStream& stream, uint16_t tag, std::span<const double> values);
    void WriteMultiShort(TStream& stream, uint16_t tag, std::span<const uint16_t> values);
    void WriteMultiLong(TStream& stream, uint16_t tag, std::span<const uint32_t> values);
    // Empty texts and blocks get no entry.
    void WriteString(TStream& stream, uint16_t tag, const QByteArray& text);
    void WriteWideString(TStream& stream, uint16_t tag, const QString& text);
    void WriteArrayOfByte(TStream& stream, uint16_t tag, uint16_t dataType, const QByteArray& bytes);
    void WriteStream(TStream& stream, uint16_t tag, uint16_t dataType, TStream* input);
    // Takes little-endian values of any type, as another directory has them.
    void WriteValues(TStream& stream, uint16_t tag, uint16_t dataType, const QByteArray& values);

    // Writes the directory itself at the next even position, without a link to another one. Returns that
    // position.
    uint32_t WriteDirectory(TStream& stream);

private:
    uint32_t WriteOutside(TStream& stream, const void* data, int64_t size);

    std::vector<TTIFFTAG> fItems;
    std::atomic<bool>& fAborting;
    // Values that several entries share are written once. This map finds them by their address and keeps them
    // alive, so that no other values can get the same address.
    std::map<std::pair<const char*, qsizetype>, std::pair<QByteArray, uint32_t>> fValues;
};

}
